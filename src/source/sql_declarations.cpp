// The values of sql_attr_multi and sql_joined_field, read word by word.

#include "base/utf8_text.h"
#include "source/sql_source_config.h"

#include <cstring>
#include <strings.h>

namespace
{
/// Reads one value from front to back. Only the first error is printed.
class DeclarationParser_c
{
public:
	// Keeps the pointers and copies nothing, so all three texts must outlive the parser. The key
	// and the source name serve the error messages only.
	DeclarationParser_c ( const char * sText, const char * sKey, const char * sSourceName )
		: m_pCur ( sText ), m_sKey ( sKey ), m_sSourceName ( sSourceName )
	{
	}

	bool IsOk () const { return m_bOk; }
	const char * GetRest () const { return m_pCur; }

	void SkipBlanks ()
	{
		// The cast matters: isspace is undefined for negative values, which bytes above 127 are
		// where char is signed. The terminating zero is no blank, so the loop stops there.
		while ( isspace ( uint8_t ( *m_pCur ) ) )
			m_pCur++;
	}
	// Demands at least one blank, unlike SkipBlanks. After a failure it still moves on, as parsing
	// runs to the end whatever happens.
	void Blanks ( const char * sExpected )
	{
		if ( !isspace ( uint8_t ( *m_pCur ) ) )
			Fail ( sExpected );
		SkipBlanks ();
	}
	// Empty when no letter stands here, which callers must check. The view points into the parsed
	// text. Keywords such as "ranged-query" match only if vexIsAlpha takes the hyphen for a
	// letter.
	std::string_view Token ()
	{
		const char * pStart = m_pCur;
		while ( vexIsAlpha ( *m_pCur ) )
			m_pCur++;
		return { pStart, size_t ( m_pCur - pStart ) };
	}
	/// In any letter case.
	bool Skip ( const char * sText )
	{
		// The comparison ends at the zero of a shorter rest, so nothing behind the text is read.
		// Without a match the place stays, and the caller can try another word there.
		size_t uLength = strlen ( sText );
		if ( strncasecmp ( m_pCur, sText, uLength ) )
			return false;
		m_pCur += uLength;
		return true;
	}
	void Expect ( const char * sText, const char * sExpected )
	{
		if ( !Skip ( sText ) )
			Fail ( sExpected );
	}
	/// Everything up to the next semicolon, as it stands.
	CVexString Query ( const char * sExpected )
	{
		// The semicolon itself is left for the next Expect, so no query can contain one. Blanks
		// around the query are kept.
		CVexString sQuery ( std::string_view ( m_pCur, strcspn ( m_pCur, ";" ) ) );
		if ( sQuery.IsEmpty () )
			Fail ( sExpected );
		m_pCur += sQuery.Length ();
		return sQuery;
	}
	void Fail ( const char * sExpected ) { Fail ( sExpected, m_pCur ); }
	// Parsing goes on after an error, and the flag keeps the errors that follow from being
	// printed. For "uint tag from" the missing blank is found at the end of the text, so
	// m_sEndError is printed if it is set.
	void Fail ( const char * sExpected, const char * sGot )
	{
		if ( m_bOk && !*sGot && m_sEndError )
			printf ( "ERROR: source '%s': %s in %s.\n", m_sSourceName, m_sEndError, m_sKey );
		else if ( m_bOk )
			printf ( "ERROR: source '%s': expected %s in %s, got '%s'.\n", m_sSourceName, sExpected, m_sKey, sGot );
		m_bOk = false;
	}

	const char * m_sEndError = nullptr; ///< in place of the other errors at the end of the value

private:
	const char * m_pCur;
	const char * m_sKey;
	const char * m_sSourceName;
	bool m_bOk = true;
};

// The value must not be 0, since FindKeyword returns that for an unknown word.
struct Keyword_t
{
	const char * m_sName;
	uint32_t m_uValue;
};

/// 0 for none of them.
template <int COUNT> uint32_t FindKeyword ( std::string_view sToken, const Keyword_t ( &dKeywords )[COUNT] )
{
	// The token has no terminating zero, so its size bounds the comparison. Without the check of
	// the lengths "time" would pass for "timestamp".
	for ( const Keyword_t & tKeyword : dKeywords )
		if ( sToken.size () == strlen ( tKeyword.m_sName ) &&
			 !strncasecmp ( sToken.data (), tKeyword.m_sName, sToken.size () ) )
			return tKeyword.m_uValue;
	return 0;
}
} // namespace

// Takes "uint tag from ranged-query; SELECT a, b ...; SELECT min, max ...": type, name, source,
// then the queries behind semicolons. tAttr is filled on the way, so after false its content must
// not be used.
bool ParseMultiAttr ( const char * sText, CVexColumnInfo & tAttr, const char * sSourceName )
{
	static constexpr Keyword_t dTypes[] = {
		{ "uint", VEX_ATTR_UINT32SET }, { "timestamp", VEX_ATTR_UINT32SET }, { "bigint", VEX_ATTR_INT64SET } };
	static constexpr Keyword_t dFrom[] = { { "from", 1 } };
	static constexpr Keyword_t dSources[] = { { "field", VEX_ATTRSRC_FIELD }, { "query", VEX_ATTRSRC_QUERY },
		{ "ranged-query", VEX_ATTRSRC_RANGEDQUERY }, { "ranged-main-query", VEX_ATTRSRC_RANGEDMAINQUERY } };

	DeclarationParser_c tParser ( sText, "sql_attr_multi", sSourceName );
	tParser.m_sEndError = "unexpected end of line";
	const auto fnKeyword = [&] ( const auto & dKeywords, const char * sExpected )
	{
		// Token moves on, so the start is kept for the error to show the wrong word and what
		// follows it.
		const char * sStart = tParser.GetRest ();
		uint32_t uValue = FindKeyword ( tParser.Token (), dKeywords );
		if ( !uValue )
			tParser.Fail ( sExpected, sStart );
		return uValue;
	};

	tParser.SkipBlanks ();
	tAttr.m_eAttrType = EVexAttr ( fnKeyword ( dTypes, "attr type ('uint' or 'timestamp' or 'bigint')" ) );
	tParser.Blanks ( "token" );
	tAttr.m_sName = CVexString ( tParser.Token () );
	if ( tAttr.m_sName.IsEmpty () )
		tParser.Fail ( "attr name" );
	tParser.Blanks ( "token" );
	fnKeyword ( dFrom, "'from' keyword" );
	tParser.Blanks ( "token" );
	tAttr.m_eSrc = EVexValueSource (
		fnKeyword ( dSources, "value source type ('field', or 'query', or 'ranged-query', or 'ranged-main-query')" ) );
	tParser.SkipBlanks ();
	// Values from a field need no query, so what stands behind the word is not looked at.
	if ( !tParser.IsOk () || tAttr.m_eSrc == VEX_ATTRSRC_FIELD )
		return tParser.IsOk ();

	tParser.Expect ( ";", "';'" );
	tAttr.m_sQuery = tParser.Query ( "query" );
	// "ranged-main-query" has no second query, as its bounds come from the main range query.
	if ( tAttr.m_eSrc == VEX_ATTRSRC_RANGEDQUERY )
	{
		tParser.Expect ( ";", "';'" );
		tAttr.m_sQueryRange = tParser.Query ( "range query" );
	}
	return tParser.IsOk ();
}

bool ParseJoinedField ( const char * sText, CVexJoinedField & tField, const char * sSourceName )
{
	if ( !*sText )
	{
		printf ( "ERROR: source '%s': sql_joined_field must not be empty.\n", sSourceName );
		return false;
	}
	DeclarationParser_c tParser ( sText, "sql_joined_field", sSourceName );
	tParser.SkipBlanks ();
	tField.m_sName = CVexString ( tParser.Token () );
	if ( tField.m_sName.IsEmpty () )
		tParser.Fail ( "field name" );
	tParser.Blanks ( "space" );
	tParser.Expect ( "from", "'from'" );
	tParser.Blanks ( "space" );

	bool bRanged = false;
	// Each Skip that fails leaves the place as it was, so the spellings are tried at the same
	// spot. None begins with another, so their order is free.
	if ( tParser.Skip ( "payload-query" ) )
		tField.m_bPayload = true;
	else if ( !tParser.Skip ( "query" ) )
	{
		bRanged = tParser.Skip ( "ranged-query" );
		tField.m_bRangedMain = !bRanged && tParser.Skip ( "ranged-main-query" );
		if ( !bRanged && !tField.m_bRangedMain )
			tParser.Fail ( "'query'" );
	}
	tParser.SkipBlanks ();
	tParser.Expect ( ";", "';'" );
	tField.m_sQuery = tParser.Query ( "query" );
	// No flag keeps bRanged: a range query that is not empty tells AddJoinedFields later. Query
	// fails on an empty one, so the two always agree after success.
	if ( bRanged )
	{
		tParser.Expect ( ";", "';'" );
		tField.m_sRangeQuery = tParser.Query ( "range query" );
	}
	return tParser.IsOk ();
}
