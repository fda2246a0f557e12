#include "base/utf8_text.h"
#include "source/sv_source.h"
#include "source/svpipe_source.h"

namespace
{
class CVexSource_CSV final : public CVexSource_BaseSV
{
public:
	CVexSource_CSV ( const char * sName, FILE * pPipe, char cDelimiter );

private:
	uint8_t m_uDelimiter;
	bool m_dSpecial[256] = {}; ///< outside quotes

	Row_e SplitColumns ( CVexString & sError ) override;
	Row_e FailAtEnd ( CVexString & sError ) override;
};

CVexSource_CSV::CVexSource_CSV ( const char * sName, FILE * pPipe, char cDelimiter )
	: CVexSource_BaseSV ( sName, pPipe ), m_uDelimiter ( uint8_t ( cDelimiter ) )
{
	for ( uint8_t uByte :
		{ uint8_t ( '\0' ), uint8_t ( '\n' ), uint8_t ( '\r' ), uint8_t ( '"' ), uint8_t ( '\\' ), m_uDelimiter } )
		m_dSpecial[uByte] = true;
}

/// Drops quotes on the way, and backslashes that protect something: what is kept moves up over them.
CVexSource_BaseSV::Row_e CVexSource_CSV::SplitColumns ( CVexString & sError )
{
	if ( !StartRow () )
		return EndOfData ( sError );
	int64_t iStart = 0;	   // of the column
	int64_t iOut = 0;	   // where the next byte of the column goes
	int64_t iScan = 0;	   // the next byte to look at
	int64_t iEscaped = -1; // the byte behind the last backslash
	int64_t iClosed = -1;  // the byte behind the quote that closed the last quoted part
	bool bInQuotes = false;
	bool bWasQuoted = false;
	bool bOnlySpace = true;
	while ( true )
	{
		uint8_t * pRow = GetRow ();
		const uint8_t * pText = pRow + iScan;
		const uint8_t * pEnd = pRow + GetRowBytes ();
		const uint8_t * pSpecial =
			bInQuotes ? std::find ( pText, pEnd, '"' )
					  : std::find_if ( pText, pEnd, [this] ( uint8_t uByte ) { return m_dSpecial[uByte]; } );
		if ( const int64_t iKept = pSpecial - pText )
		{
			bOnlySpace = bOnlySpace && std::all_of ( pText, pSpecial, vexIsSpace );
			if ( iOut != iScan )
				memmove ( pRow + iOut, pText, size_t ( iKept ) );
			iOut += iKept;
			iScan += iKept;
		}
		if ( pSpecial == pEnd )
		{
			if ( ReadMore () )
				continue;
			if ( bWasQuoted )
				*GetRow () = '"'; // blanks moved over it, but such a row is not empty
			return EndOfData ( sError );
		}

		const int64_t iAt = iScan++;
		const uint8_t uByte = pRow[iAt];
		if ( bInQuotes )
		{
			bInQuotes = false;
			iClosed = iScan;
		}
		else if ( uByte != m_uDelimiter && iAt == iEscaped )
		{
			pRow[iOut - 1] = uByte; // in place of the backslash
			bOnlySpace = false;
		}
		else if ( uByte == '"' && uByte != m_uDelimiter )
		{
			const bool bDoubled = iAt == iClosed;
			bInQuotes = bDoubled || ( bOnlySpace && !bWasQuoted );
			bWasQuoted |= bInQuotes;
			if ( bDoubled || !bInQuotes )
				pRow[iOut++] = uByte;
			bOnlySpace = false;
		}
		else if ( uByte == '\\' && uByte != m_uDelimiter )
		{
			pRow[iOut++] = uByte; // most are text
			iEscaped = iScan;
			bOnlySpace = false;
		}
		else
		{
			// of a line end of two bytes it protects only the first, so the row ends, and the backslash was text
			if ( uByte == '\n' && iAt == iEscaped + 1 && pRow[iOut - 1] == '\r' )
				pRow[iOut - 1] = '\\';
			AddColumn ( iStart, iOut - iStart );
			if ( uByte != m_uDelimiter )
				return FinishRow ( iScan, sError );
			iStart = iOut = iScan;
			bWasQuoted = false;
			bOnlySpace = true;
			iClosed = -1;
		}
	}
}

CVexSource_BaseSV::Row_e CVexSource_CSV::FailAtEnd ( CVexString & sError )
{
	// a quote that is never closed takes more than the last column
	if ( GetFound () + !m_iReadError >= GetColumns () )
		return CVexSource_BaseSV::FailAtEnd ( sError );
	vexFail ( sError, "source '%s': not all columns found (found=%d, total=%d, line=%d, docid=%lu, error='%s')",
		GetName (), GetFound (), GetColumns (), m_iLine, m_tCurrentDoc.m_uDocID, strerrorm ( m_iReadError ) );
	return Row_e::FAILED;
}

} // namespace

CVexSource * vexCreateSourceCSVpipe ( const CVexConfigSection & hSource, FILE * pPipe, const char * sName )
{
	const char * sDelimiter = hSource.GetStr ( "csvpipe_delimiter" );
	return SetupSource ( new CVexSource_CSV ( sName, pPipe, *sDelimiter ? *sDelimiter : ',' ), hSource, "csvpipe" );
}
