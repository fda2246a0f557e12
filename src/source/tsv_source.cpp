/*
 * Splits tab-separated rows from a pipe into columns. SplitColumns() begins a row, has
 * FindSeparator() look for the end of each column, hands the columns to AddColumn() and closes
 * with FinishRow(). When the buffer holds no further separator, ReadMore() is asked for more and
 * the scan goes on where it stopped. There is no quoting or escaping: a tab ends a column wherever
 * it stands.
 */
#include "source/sv_source.h"
#include "source/svpipe_source.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace
{
class CVexSource_TSV final : public CVexSource_BaseSV
{
public:
	CVexSource_TSV ( const char * sName, FILE * pPipe ) : CVexSource_BaseSV ( sName, pPipe ) {}

private:
	static const uint8_t * FindSeparator ( const uint8_t * p, const uint8_t * pEnd );
	Row_e SplitColumns ( CVexString & sError ) override;
};

/// The next tab, line end or zero byte. All four are below 14, and few other characters of a text are.
const uint8_t * CVexSource_TSV::FindSeparator ( const uint8_t * p, const uint8_t * pEnd )
{
	const auto fnIsSeparator = [] ( uint8_t uByte )
	{ return uByte == '\t' || uByte == '\n' || uByte == '\r' || !uByte; };
#ifdef __SSE2__
	const __m128i dHighest = _mm_set1_epi8 ( '\r' );
	// Whole blocks only, so that no load reaches beyond pEnd; up to 15 bytes are left to the plain
	// search at the end.
	for ( ; pEnd - p >= 16; p += 16 )
	{
		const __m128i dText = _mm_loadu_si128 ( reinterpret_cast<const __m128i *> ( p ) );
		// A byte that equals the smaller of itself and 13 is at most 13. Such bytes are only
		// candidates and are tested one by one, the lowest bit first, so the first separator wins.
		const __m128i dLow = _mm_cmpeq_epi8 ( _mm_min_epu8 ( dText, dHighest ), dText );
		for ( uint32_t uLow = uint32_t ( _mm_movemask_epi8 ( dLow ) ); uLow; uLow &= uLow - 1 )
			if ( fnIsSeparator ( p[__builtin_ctz ( uLow )] ) )
				return p + __builtin_ctz ( uLow );
	}
#endif
	return std::find_if ( p, pEnd, fnIsSeparator );
}

CVexSource_BaseSV::Row_e CVexSource_TSV::SplitColumns ( CVexString & sError )
{
	if ( !StartRow () )
		return EndOfData ( sError );
	int64_t iStart = 0;
	int64_t iScan = 0;
	while ( true )
	{
		// Fetched anew in each round, since reading more may move the buffer. For the same reason
		// both positions are kept as offsets from the start of the row.
		const uint8_t * pRow = GetRow ();
		iScan = FindSeparator ( pRow + iScan, pRow + GetRowBytes () ) - pRow;
		if ( iScan == GetRowBytes () )
		{
			if ( !ReadMore () )
				return EndOfData ( sError );
			continue;
		}
		const bool bRowEnds = pRow[iScan] != '\t';
		const int iFound = AddColumn ( iStart, iScan - iStart );
		iStart = ++iScan;
		// A finished row leaves here, so the check below sees only columns with a tab behind them.
		if ( bRowEnds )
			return FinishRow ( iScan, sError );
		if ( iFound < GetColumns () )
			continue;
		vexFail ( sError, "source '%s': too many columns found (found=%d, declared=%d, line=%d, docid=%lu)", GetName (),
			iFound + 1, GetColumns () + m_iAutoCount, m_iLine, m_tCurrentDoc.m_uDocID );
		return Row_e::FAILED;
	}
}

} // namespace

CVexSource * vexCreateSourceTSVpipe ( const CVexConfigSection & hSource, FILE * pPipe, const char * sName )
{
	return SetupSource ( new CVexSource_TSV ( sName, pPipe ), hSource, "tsvpipe" );
}
