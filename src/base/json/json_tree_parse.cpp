/*
 * Reads JSON text into a tree by recursive descent, and strips white space and comments from text
 * in place. ParseValue() picks a reader by the first characters and is called again by
 * ParseItems() for nested values. The methods share m_pText, which moves over what was read; from
 * there the end or the place of a failure reaches the caller. A method that fails frees what it
 * has built.
 */
#include "base/json/json_tree.h"

#include "base/json/bson_writer.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

/// Where the last text of this thread failed; null when it did not.
static thread_local const char * t_sErrorPos = nullptr;

const char * cJSON_GetErrorPtr ()
{
	// Points into the caller's text, so it is valid as long as that text is.
	return t_sErrorPos;
}

namespace
{
class TreeParser_c
{
public:
	explicit TreeParser_c ( const char * sText ) : m_pText ( sText ) {}

	const char * m_pText; ///< what is to be read; after a failure, where it happened

	void SkipSpace ()
	{
		while ( *m_pText && uint8_t ( *m_pText ) <= ' ' )
			m_pText++;
	}
	/// Null on a failure.
	cJSON * ParseValue ();

private:
	// Bounds the recursion: 1000 nested lists are read, one more fails.
	static constexpr int MAX_DEPTH = 1000;
	int m_iDepth = 0;

	bool Skip ( const char * sWord )
	{
		size_t uLength = strlen ( sWord );
		if ( strncmp ( m_pText, sWord, uLength ) != 0 )
			return false;
		m_pText += uLength;
		return true;
	}
	cJSON * ParseNumber ();
	cJSON * ParseText ();
	cJSON * ParseList ( bool bObject );
	bool ParseItems ( cJSON * pList, bool bObject );
	char * ReadString ();
};

// White space must be skipped before. What follows a word is left to the caller: [nullx] fails at
// the x in ParseItems(), but cJSON_Parse() takes nullx as null.
cJSON * TreeParser_c::ParseValue ()
{
	if ( Skip ( "null" ) )
		return cJSON_CreateNull ();
	if ( Skip ( "false" ) )
		return cJSON_CreateFalse ();
	if ( Skip ( "true" ) )
	{
		cJSON * pNode = cJSON_CreateTrue ();
		if ( pNode )
			pNode->m_iValue = 1;
		return pNode;
	}
	char c = *m_pText;
	if ( c == '"' )
		return ParseText ();
	if ( c == '-' || ( c >= '0' && c <= '9' ) )
		return ParseNumber ();
	return c == '[' || c == '{' ? ParseList ( c == '{' ) : nullptr;
}

cJSON * TreeParser_c::ParseNumber ()
{
	char sNumber[64];
	// Keeps strtod() to characters of JSON numbers: of 0x10 it sees just the 0.
	int iLength = int ( std::min<size_t> ( strspn ( m_pText, "0123456789+-.eE" ), sizeof ( sNumber ) - 1 ) );
	memcpy ( sNumber, m_pText, iLength );
	sNumber[iLength] = '\0';

	char * pEnd = nullptr;
	double fValue = strtod ( sNumber, &pEnd );
	if ( pEnd == sNumber )
		return nullptr;
	errno = 0; // the double rounds up to the limit
	const int64_t iValue = strtoll ( sNumber, nullptr, 10 );
	// 9223372036854775807 becomes an Integer; one more sets ERANGE and becomes a Number, as do 1.0
	// and 1e2.
	const bool bInteger = !strpbrk ( sNumber, ".eE" ) && errno != ERANGE;
	m_pText += pEnd - sNumber;
	return bInteger ? cJSON_CreateInteger ( iValue ) : cJSON_CreateNumber ( fValue );
}

/// Reads a quoted text into memory of its own; null on a failure.
char * TreeParser_c::ReadString ()
{
	const char * pStart = m_pText;
	if ( *pStart != '"' )
		return nullptr;
	for ( m_pText++; *m_pText != '"'; m_pText++ )
	{
		// Steps over an escaped character, so \" does not end the text. The test for 0 follows, as
		// a backslash may come last.
		m_pText += *m_pText == '\\';
		if ( !*m_pText )
			return nullptr;
	}
	const char * pEnd = m_pText;

	// Checks the escapes before memory is taken. No 0 can turn up here, which strchr() would
	// accept.
	for ( m_pText = pStart + 1; m_pText < pEnd; )
	{
		if ( *m_pText++ != '\\' )
			continue;
		char cEscape = *m_pText++;
		if ( cEscape == 'u' ? vexJsonReadCodePoint ( m_pText, pEnd ) < 0 : !strchr ( "\"\\/bfnrt", cEscape ) )
			return nullptr;
	}

	// Counts both quotes: "ab" gets 4 bytes, for two characters and the 0.
	int iLength = int ( pEnd + 1 - pStart );
	char * sText = static_cast<char *> ( cJSON_malloc ( iLength ) );
	if ( !sText )
		return nullptr;
	sText[JsonUnescape ( sText, pStart, iLength )] = '\0';
	m_pText = pEnd + 1;
	return sText;
}

cJSON * TreeParser_c::ParseText ()
{
	char * sText = ReadString ();
	// Retyped below so that the node takes over sText, which cJSON_CreateString() would copy.
	cJSON * pNode = sText ? cJSON_CreateNull () : nullptr;
	if ( pNode )
	{
		pNode->m_uType = cJSON_String;
		pNode->m_sValue = sText;
	}
	else
		cJSON_free ( sText );
	return pNode;
}

cJSON * TreeParser_c::ParseList ( bool bObject )
{
	if ( m_iDepth == MAX_DEPTH )
		return nullptr;
	cJSON * pList = bObject ? cJSON_CreateObject () : cJSON_CreateArray ();
	m_iDepth++;
	bool bDone = pList && ParseItems ( pList, bObject );
	m_iDepth--;
	if ( bDone )
		return pList;
	cJSON_Delete ( pList );
	return nullptr;
}

/// Reads from the opening to the closing bracket.
bool TreeParser_c::ParseItems ( cJSON * pList, bool bObject )
{
	const char cClose = bObject ? '}' : ']';
	m_pText++;
	SkipSpace ();
	if ( *m_pText == cClose )
	{
		m_pText++;
		return true;
	}

	JsonAppender_c tItems ( pList );
	// Steps over the comma, after which an item must follow, so [1,] fails.
	for ( ;; m_pText++ )
	{
		SkipSpace ();
		char * sKey = nullptr;
		if ( bObject )
		{
			sKey = ReadString ();
			SkipSpace ();
			if ( !sKey || *m_pText != ':' )
			{
				cJSON_free ( sKey );
				return false;
			}
			m_pText++;
			SkipSpace ();
		}
		cJSON * pItem = ParseValue ();
		if ( !tItems.Add ( pItem ) )
		{
			cJSON_free ( sKey );
			return false;
		}
		// From here on the tree frees the key; the exits above had to do it themselves.
		pItem->m_sKey = sKey;

		SkipSpace ();
		if ( *m_pText == cClose )
		{
			m_pText++;
			return true;
		}
		if ( *m_pText != ',' )
			return false;
	}
}
} // namespace

cJSON * cJSON_Parse ( const char * sText )
{
	return cJSON_ParseWithOpts ( sText, nullptr, false );
}

cJSON * cJSON_ParseWithOpts ( const char * sText, const char ** ppEnd, bool bRequireEnd )
{
	t_sErrorPos = nullptr;
	if ( !sText )
		return nullptr;

	TreeParser_c tParser ( sText );
	if ( !strncmp ( sText, "\xEF\xBB\xBF", 3 ) && sText[3] )
		tParser.m_pText += 3;
	tParser.SkipSpace ();
	cJSON * pNode = tParser.ParseValue ();
	if ( pNode && bRequireEnd )
	{
		tParser.SkipSpace ();
		if ( *tParser.m_pText )
		{
			cJSON_Delete ( pNode );
			pNode = nullptr;
		}
	}
	if ( !pNode )
		t_sErrorPos = tParser.m_pText;
	// Set after a failure too, but not for a null sText.
	if ( ppEnd )
		*ppEnd = tParser.m_pText;
	return pNode;
}

void cJSON_Minify ( char * sText )
{
	if ( !sText )
		return;
	// Writes at most what was read, so pOut cannot overtake sText.
	char * pOut = sText;
	while ( *sText )
	{
		if ( sText[0] == '/' && sText[1] == '/' )
			sText += strcspn ( sText, "\n" );
		else if ( sText[0] == '/' && sText[1] == '*' )
		{
			char * pClose = strstr ( sText + 2, "*/" );
			sText = pClose ? pClose + 2 : sText + strlen ( sText );
		}
		else if ( uint8_t ( *sText ) <= ' ' )
			sText++;
		else if ( *sText == '"' )
		{
			// The body runs before the test, so the opening quote does not end the loop. A
			// backslash takes the next character along, unless that is the final 0.
			do
			{
				if ( *sText == '\\' && sText[1] )
					*pOut++ = *sText++;
				*pOut++ = *sText++;
			} while ( *sText && *sText != '"' );
			if ( *sText )
				*pOut++ = *sText++;
		}
		else
			*pOut++ = *sText++;
	}
	*pOut = '\0';
}
