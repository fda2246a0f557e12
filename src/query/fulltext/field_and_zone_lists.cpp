// The names behind '@', "ZONE:" and "ZONESPAN:".

#include "base/utf8_text.h"
#include "index/schema.h"
#include "query/fulltext/query_lexer.h"

// Yields 0 when no name starts at pText. The end is tested before each character is read, so pText
// may equal pEnd.
static int GetNameLength ( const char * pText, const char * pEnd )
{
	const char * p = pText;
	while ( p < pEnd && vexIsAlpha ( *p ) )
		p++;
	return int ( p - pText );
}

bool XQParseHelper_c::HandleFieldBlockStart ( const char *& pText )
{
	if ( *pText != '(' )
		return false;
	pText++;
	return true;
}

// Recognises nothing here, so ParseFields goes on to its own syntax. Where it returns true, pText
// must stand behind what was consumed, because the tokenizer continues from there.
bool XQParseHelper_c::HandleSpecialFields ( const char *&, FieldMask_t & )
{
	return false;
}

// False stops the parse. Without m_bStopOnInvalid an unknown field is only a warning and the mask
// stays as it was, so a list of unknown names ends with an empty mask.
bool XQParseHelper_c::AddField ( FieldMask_t & tFields, const char * sName, int iLength )
{
	const CVexString sField ( std::string_view ( sName, size_t ( iLength ) ) );
	if ( sField.IsEmpty () )
		return Error ( "empty field passed to AddField()" );
	const int iField = m_pSchema->GetFieldIndex ( sField.cstr () );
	if ( iField < 0 )
	{
		if ( m_bStopOnInvalid )
			return Error ( "no field '%s' found in schema", sField.cstr () );
		Warning ( "no field '%s' found in schema", sField.cstr () );
		return true;
	}
	if ( iField >= VEX_MAX_FIELDS )
		return Error ( " max %d fields allowed", VEX_MAX_FIELDS );
	tFields.Set ( iField );
	return true;
}

// Expects pText behind the '('. For "title,body)" the first round adds title and steps over the
// comma, the second adds body and returns with pText behind the ')'. An empty list is an error,
// since a name must come first.
bool XQParseHelper_c::ParseFieldList ( const char *& pText, const char * pEnd, FieldMask_t & tFields )
{
	while ( pText < pEnd )
	{
		const int iName = GetNameLength ( pText, pEnd );
		if ( !iName )
			return Error ( "error parsing field list: invalid field block operator syntax near '%s'", pText );
		const char * sName = pText;
		pText += iName;
		if ( pText == pEnd )
			break;
		if ( *pText != ',' && *pText != ')' )
			return Error ( "error parsing field list: invalid character '%.*s' in field block operator",
				vexUtf8CharBytes ( uint8_t ( *pText ) ), pText );
		if ( !AddField ( tFields, sName, iName ) )
			return false;
		if ( *pText++ == ')' )
			return true;
	}
	return !NeedTrailingSeparator () ||
		   Error ( "error parsing field list: missing closing ')' in field block operator" );
}

// Reads what follows '@': an optional '!', then '*', a list or a single name, then an optional
// "[N]". The tokenizer moves only when something was accepted; after an error or with bIgnore set
// it stays where it was.
bool XQParseHelper_c::ParseFields ( FieldMask_t & tFields, int & iMaxPos, bool & bIgnore )
{
	tFields.UnsetAll ();
	iMaxPos = 0;
	bIgnore = false;
	const char * pText = m_pTokenizer->GetBufferPtr ();
	const char * pEnd = m_pTokenizer->GetBufferEnd ();
	if ( pText >= pEnd )
		return true;

	const bool bNegate = *pText == '!';
	pText += bNegate;
	if ( pText < pEnd && *pText == '*' )
	{
		// The mask was cleared above, so its negation holds all fields.
		tFields.Negate ();
		m_pTokenizer->SetBufferPtr ( pText + 1 );
		return true;
	}
	if ( pText < pEnd && HandleSpecialFields ( pText, tFields ) )
	{
		m_pTokenizer->SetBufferPtr ( pText );
		return true;
	}
	if ( pText < pEnd && HandleFieldBlockStart ( pText ) )
	{
		if ( !ParseFieldList ( pText, pEnd, tFields ) )
			return false;
	}
	else
	{
		const int iName = GetNameLength ( pText, pEnd );
		bIgnore = !iName;
		if ( bIgnore )
			return true;
		if ( !AddField ( tFields, pText, iName ) )
			return false;
		pText += iName;
	}
	// Names are collected first and inverted at the end: "@!(a,b)" sets a and b, then turns the
	// mask into all fields but these two.
	if ( bNegate )
		tFields.Negate ();

	// Only a complete limit counts. "[50]" sets iMaxPos to 50, while "[]", "[5" and "[5x]" leave
	// it 0 and stay in the buffer as text.
	if ( pText < pEnd && *pText == '[' )
	{
		const char * p = pText + 1;
		int64_t iPos = 0;
		// Cutting to INT_MAX after each digit keeps the next multiplication within 64 bits,
		// however many digits there are.
		for ( ; p < pEnd && *p >= '0' && *p <= '9'; p++ )
			iPos = std::min ( iPos * 10 + ( *p - '0' ), int64_t ( INT_MAX ) );
		if ( p > pText + 1 && p < pEnd && *p == ']' )
		{
			iMaxPos = int ( iPos );
			pText = p + 1;
		}
	}
	m_pTokenizer->SetBufferPtr ( pText );
	return true;
}

// Names are compared in lower case, so "H1" and "h1" share one number. New names go to the end,
// which keeps numbers given earlier valid.
int XQParser_t::AddZoneName ( const char * sName, int iLength )
{
	CVexString sZone ( std::string_view ( sName, size_t ( iLength ) ) );
	sZone.ToLower ();
	vex::Vector_T<CVexString> & dZones = m_pParsed->m_dZones;
	for ( int i = 0; i < dZones.GetLength (); i++ )
		if ( dZones[i] == sZone )
			return i;
	dZones.Add ( std::move ( sZone ) );
	return int ( dZones.GetLength () ) - 1;
}

/// Returns the number of the new list, or -1 after an error.
int XQParser_t::ParseZone ( const char * pText )
{
	const char * pEnd = m_pTokenizer->GetBufferEnd ();
	vex::Vector_T<int> dZones;
	if ( pText < pEnd && *pText == '(' )
	{
		// Each round starts on the '(' or on a ',' and steps over it. For "(h1,h2)" the loop ends
		// on the ')', which is skipped after it.
		do
		{
			const char * sName = ++pText;
			const int iName = GetNameLength ( sName, pEnd );
			pText += iName;
			if ( pText >= pEnd )
			{
				Error ( "missing closing ')' in zone block operator" );
				return -1;
			}
			if ( !iName || ( *pText != ',' && *pText != ')' ) )
			{
				Error ( "unexpected character '%.*s' in zone block operator", vexUtf8CharBytes ( uint8_t ( *pText ) ),
					pText );
				return -1;
			}
			dZones.Add ( AddZoneName ( sName, iName ) );
		} while ( *pText == ',' );
		pText++;
	}
	else if ( const int iName = GetNameLength ( pText, pEnd ) )
	{
		dZones.Add ( AddZoneName ( pText, iName ) );
		pText += iName;
	}
	else
	{
		Error ( "internal error, unhandled case in ParseZone()" );
		return -1;
	}
	m_pTokenizer->SetBufferPtr ( pText );
	m_dZoneLists.Add ( std::move ( dZones ) );
	return int ( m_dZoneLists.GetLength () ) - 1;
}
