/*
 * Turns a cJSON tree into JSON text by walking it recursively and appending to one buffer.
 * PrintValue() picks the form by node type, arrays and objects call it again for their children,
 * and all text ends up in Put(), which checks the space and asks Grow() for more. A false from
 * Put() travels up through the && chains and ends the walk. The public functions differ in who
 * owns the buffer: cJSON_PrintPreallocated() writes into the caller's, the others return a block
 * to be released with cJSON_free().
 */
#include "base/json/bson_to_text.h"
#include "base/json/json_tree.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace
{
class TreePrinter_c
{
public:
	/// Grows its buffer unless it is the caller's.
	TreePrinter_c ( char * sBuffer, int iSize, bool bGrows, bool bFormatted )
		: m_sBuffer ( sBuffer ), m_iSize ( iSize ), m_bGrows ( bGrows ), m_bFormatted ( bFormatted )
	{
	}

	/// False when the text does not fit or can't be printed.
	bool Print ( const cJSON * pNode )
	{
		// The length is given explicitly because a string_view made from "\0" alone would be empty
		// and the text would stay without its terminator.
		return pNode && m_sBuffer && PrintValue ( *pNode ) && Put ( std::string_view ( "\0", 1 ) );
	}
	char * GetBuffer () const { return m_sBuffer; }
	int GetLength () const { return m_iUsed; }

private:
	char * m_sBuffer;
	int m_iSize;
	int m_iUsed = 0;
	int m_iDepth = 0;
	const bool m_bGrows;
	const bool m_bFormatted;

	// Replaces the buffer by one of twice the needed size, so pointers taken from GetBuffer()
	// earlier become stale. On failure the old buffer stays in place for the caller to free.
	bool Grow ( size_t uMore );
	bool Put ( std::string_view sText )
	{
		// m_iUsed never exceeds m_iSize, so the difference can't turn into a huge size_t. A piece
		// that does not fit is not written at all.
		if ( sText.size () > size_t ( m_iSize - m_iUsed ) && !Grow ( sText.size () ) )
			return false;
		memcpy ( m_sBuffer + m_iUsed, sText.data (), sText.size () );
		m_iUsed += int ( sText.size () );
		return true;
	}
	bool Indent ( int iDepth )
	{
		bool bDone = true;
		for ( ; iDepth > 0 && bDone; iDepth-- )
			bDone = Put ( "\t" );
		return bDone;
	}
	bool PrintValue ( const cJSON & tNode );
	bool PrintNumber ( double fValue );
	bool PrintText ( const char * sText );
	bool PrintArray ( const cJSON & tNode );
	bool PrintObject ( const cJSON & tNode );
};

bool TreePrinter_c::Grow ( size_t uMore )
{
	size_t uNeeded = m_iUsed + uMore;
	if ( !m_bGrows || uNeeded > INT_MAX )
		return false;
	size_t uSize = std::min<size_t> ( uNeeded * 2, INT_MAX );
	char * sNew = static_cast<char *> ( cJSON_malloc ( uSize ) );
	if ( !sNew )
		return false;
	memcpy ( sNew, m_sBuffer, m_iUsed );
	cJSON_free ( m_sBuffer );
	m_sBuffer = sNew;
	m_iSize = int ( uSize );
	return true;
}

bool TreePrinter_c::PrintNumber ( double fValue )
{
	if ( !std::isfinite ( fValue ) )
		return Put ( "null" );
	char sNumber[32];
	// Fifteen digits keep 0.1 as "0.1"; where they don't read back as the same double, as with 1.0
	// / 3, seventeen do: 0.33333333333333331.
	snprintf ( sNumber, sizeof ( sNumber ), "%1.15g", fValue );
	if ( strtod ( sNumber, nullptr ) != fValue )
		snprintf ( sNumber, sizeof ( sNumber ), "%1.17g", fValue );
	return Put ( sNumber );
}

bool TreePrinter_c::PrintText ( const char * sText )
{
	bool bDone = Put ( "\"" );
	for ( ; sText && *sText && bDone; sText++ )
	{
		char sEscaped[8] = { *sText };
		if ( EscapeJsonString_t::IsEscapeChar ( *sText ) )
		{
			sEscaped[0] = '\\';
			sEscaped[1] = EscapeJsonString_t::GetEscapedChar ( *sText );
		}
		else if ( EscapeJsonString_t::IsNumbered ( *sText ) )
			snprintf ( sEscaped, sizeof ( sEscaped ), "\\u%04x", uint8_t ( *sText ) );
		bDone = Put ( sEscaped );
	}
	return bDone && Put ( "\"" );
}

bool TreePrinter_c::PrintArray ( const cJSON & tNode )
{
	// Arrays stay on one line, but they count as a level, so that an object inside one is indented
	// deeper than the array's own key.
	m_iDepth++;
	bool bDone = Put ( "[" );
	for ( const cJSON * pItem = tNode.m_pChild; pItem && bDone; pItem = pItem->m_pNext )
		bDone = PrintValue ( *pItem ) && ( !pItem->m_pNext || Put ( m_bFormatted ? ", " : "," ) );
	m_iDepth--;
	return bDone && Put ( "]" );
}

bool TreePrinter_c::PrintObject ( const cJSON & tNode )
{
	m_iDepth++;
	bool bDone = Put ( m_bFormatted ? "{\n" : "{" );
	for ( const cJSON * pItem = tNode.m_pChild; pItem && bDone; pItem = pItem->m_pNext )
		bDone = Indent ( m_bFormatted ? m_iDepth : 0 ) && PrintText ( pItem->m_sKey ) &&
				Put ( m_bFormatted ? ":\t" : ":" ) && PrintValue ( *pItem ) && Put ( pItem->m_pNext ? "," : "" ) &&
				Put ( m_bFormatted ? "\n" : "" );
	m_iDepth--;
	return bDone && Indent ( m_bFormatted ? m_iDepth : 0 ) && Put ( "}" );
}

bool TreePrinter_c::PrintValue ( const cJSON & tNode )
{
	switch ( tNode.Type () )
	{
	case cJSON_False: return Put ( "false" );
	case cJSON_True: return Put ( "true" );
	case cJSON_NULL: return Put ( "null" );
	case cJSON_Number: return PrintNumber ( tNode.m_fValue );
	case cJSON_Integer: return Put ( std::to_string ( tNode.m_iValue ) );
	case cJSON_String: return PrintText ( tNode.m_sValue );
	// Raw text goes out verbatim, without quotes or escapes; without a text the whole print fails.
	case cJSON_Raw: return tNode.m_sValue && Put ( tNode.m_sValue );
	case cJSON_Array: return PrintArray ( tNode );
	case cJSON_Object: return PrintObject ( tNode );
	default: return false;
	}
}
} // namespace

char * cJSON_PrintBuffered ( const cJSON * pNode, int iPrebuffer, bool bFormatted )
{
	if ( iPrebuffer < 0 )
		return nullptr;
	// At least one byte is requested, since malloc ( 0 ) may return null, which Print() would take
	// for a failure.
	char * sBuffer = static_cast<char *> ( cJSON_malloc ( std::max ( iPrebuffer, 1 ) ) );
	TreePrinter_c tPrinter ( sBuffer, iPrebuffer, true, bFormatted );
	if ( tPrinter.Print ( pNode ) )
		return tPrinter.GetBuffer ();
	// Asks the printer for the buffer, as Grow() may have freed the first one.
	cJSON_free ( tPrinter.GetBuffer () );
	return nullptr;
}

static char * Print ( const cJSON * pNode, bool bFormatted )
{
	static constexpr int FIRST_BUFFER = 256;
	char * sText = cJSON_PrintBuffered ( pNode, FIRST_BUFFER, bFormatted );
	if ( !sText )
		return nullptr;
	// callers keep the text: give back what it does not need
	size_t uSize = strlen ( sText ) + 1;
	char * sExact = static_cast<char *> ( cJSON_malloc ( uSize ) );
	if ( sExact )
		memcpy ( sExact, sText, uSize );
	cJSON_free ( sText );
	return sExact;
}

char * cJSON_Print ( const cJSON * pNode )
{
	return Print ( pNode, true );
}

char * cJSON_PrintUnformatted ( const cJSON * pNode )
{
	return Print ( pNode, false );
}

bool cJSON_PrintPreallocated ( const cJSON * pNode, char * sBuffer, int iLength, bool bFormatted )
{
	// A negative length would become a huge size_t in Put(). After a failure the buffer may hold
	// the beginning of the text without a terminator.
	return iLength >= 0 && TreePrinter_c ( sBuffer, iLength, false, bFormatted ).Print ( pNode );
}
