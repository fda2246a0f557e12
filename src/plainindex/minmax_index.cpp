/*
 * Finds the smallest and greatest attribute values of each block of rows and of the whole index,
 * and stores them as pairs of rows in the index's own row layout. One builder does the work:
 * Prepare sets the output, Collect takes the rows one by one, and FinishCollect writes the last
 * block and then the total. The running ranges are shared state: they serve the current block, are
 * folded into the totals at each flush, and finally carry the totals to the output.
 * PrecomputeMinMax drives this over the rows of a loaded index.
 */
#include "plainindex/minmax_index.h"

#include "plainindex/plain_index.h"
#include "plainindex/pool_attrs.h"

#include <cfloat>

AttrIndexBuilder_t::AttrIndexBuilder_t ( const CVexSchema & tSchema ) : m_iStride ( tSchema.GetStride () )
{
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		// Attributes are grouped by how their values are read and compared; other types get no
		// range. With the start at 0, a block holding -5 and -3 is stored as -5 to 0.
		switch ( tAttr.m_eAttrType )
		{
		case VEX_ATTR_INTEGER:
		case VEX_ATTR_TIMESTAMP:
		case VEX_ATTR_BOOL:
		case VEX_ATTR_BIGINT:
		case VEX_ATTR_TOKENCOUNT:
			// the greatest value starts at 0 even where values can be negative: searches rely on no more than the range
			if ( tAttr.m_tLocator.m_iBitCount == 32 )
				m_dWords.Add ( { tAttr.m_tLocator, UINT32_MAX, 0 } );
			else
				m_dInts.Add ( { tAttr.m_tLocator, INT64_MAX, 0 } );
			break;
		// The start has to be -FLT_MAX, since FLT_MIN is a small positive number and would hide
		// negative values.
		case VEX_ATTR_FLOAT: m_dFloats.Add ( { tAttr.m_tLocator, FLT_MAX, -FLT_MAX } ); break;
		default: break;
		}
	}
	// Narrow lists come before wide ones here, and Collect tells them apart by index alone, so
	// this order must stay.
	MvaAttrs_t tMvaAttrs ( tSchema );
	m_iNarrowMvas = tMvaAttrs.m_iNarrow;
	for ( int i = 0; i < tMvaAttrs.GetLength (); i++ )
		m_dMvas.Add ( { tSchema.GetAttr ( tMvaAttrs.m_dAttrs[i] ).m_tLocator, INT64_MAX,
			tMvaAttrs.IsWide ( i ) ? INT64_MIN : 0 } );
}

template <typename FN> void AttrIndexBuilder_t::ForEachKind ( FN fnKind )
{
	fnKind ( m_dWords );
	fnKind ( m_dInts );
	fnKind ( m_dFloats );
	fnKind ( m_dMvas );
}

// The output needs room for a pair of rows per block and one more pair for the total.
void AttrIndexBuilder_t::Prepare ( uint32_t * pOut )
{
	m_pOut = m_pOutStart = pOut;
	m_iRows = 0;
	m_uTotalFirstID = 0;
	ForEachKind (
		[] ( auto & dRanges )
		{
			for ( auto & tRange : dRanges )
			{
				tRange.m_tMin = tRange.m_tTotalMin = tRange.m_tStartMin;
				tRange.m_tMax = tRange.m_tTotalMax = tRange.m_tStartMax;
			}
		} );
}

void AttrIndexBuilder_t::CollectNumbers ( const uint32_t * pRow )
{
	// A full block is flushed only when another row arrives, so no empty block follows when the
	// rows end exactly on a block's edge.
	if ( m_iRows == VEX_MINMAX_BLOCK )
		FlushBlock ();
	m_uLastID = vexRowDocid ( pRow );
	if ( !m_iRows++ )
		m_uFirstID = m_uLastID;
	// Zero stands for "not set yet", so the total keeps the id of the first row through all
	// flushes.
	if ( !m_uTotalFirstID )
		m_uTotalFirstID = m_uLastID;

	// A 32-bit attribute is read as a whole word: bit offset 64 is pAttrs[2].
	const uint32_t * pAttrs = vexRowAttrs ( pRow );
	for ( Range_T<uint32_t> & tRange : m_dWords )
		tRange.Add ( pAttrs[tRange.m_tLocator.m_iBitOffset >> 5] );
	for ( Range_T<int64_t> & tRange : m_dInts )
		tRange.Add ( int64_t ( GetRowAttr ( pAttrs, tRange.m_tLocator ) ) );
	for ( Range_T<float> & tRange : m_dFloats )
	{
		// written so that a value that is no number changes nothing
		float fValue = std::bit_cast<float> ( pAttrs[tRange.m_tLocator.m_iBitOffset >> 5] );
		if ( fValue < tRange.m_tMin )
			tRange.m_tMin = fValue;
		if ( fValue > tRange.m_tMax )
			tRange.m_tMax = fValue;
	}
}

// On failure the row's numbers have already been counted, so the caller has to give up the whole
// run.
bool AttrIndexBuilder_t::Collect (
	const uint32_t * pRow, VecTraits_T<const uint32_t> dPool, CVexString & sError, bool bCheckID )
{
	CollectNumbers ( pRow );
	auto fnFail = [&] ( const char * sProblem )
	{ return vexFail ( sError, "broken index: %s, id=%lu", sProblem, (unsigned long)vexRowDocid ( pRow ) ); };

	for ( int i = 0; i < m_dMvas.GetLength (); i++ )
	{
		Range_T<int64_t> & tRange = m_dMvas[i];
		uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), tRange.m_tLocator );
		// Offset 0 means that the row has no list, which leaves the range as it was.
		if ( !uOffset )
			continue;
		if ( uOffset >= uint64_t ( dPool.GetLength () ) )
			return fnFail ( "mva offset out of bounds" );
		const uint32_t * pList = dPool.Begin () + uOffset;
		// The document id lies in the two words before the first attribute's list, hence the
		// offset of at least 2. Later lists are not compared with an id.
		if ( !i && bCheckID && ( uOffset < 2 || vexRowDocid ( pList - 2 ) != vexRowDocid ( pRow ) ) )
			return fnFail ( "mva docid verification failed" );

		bool bWide = i >= m_iNarrowMvas;
		uint32_t uCount = *pList++;
		// The last value is at uOffset + uCount: in a pool of 10 words, offset 6 allows a count of
		// 3 but not 4. Wide values take two words each, so their count must be even.
		if ( uOffset + uCount >= uint64_t ( dPool.GetLength () ) || ( bWide && uCount % 2 ) )
			return fnFail ( "mva list out of bounds" );
		const uint32_t * pListEnd = pList + uCount;
		// Wide values have their low word first: words 5 and 1 make 4294967301.
		for ( ; pList < pListEnd; pList += bWide ? 2 : 1 )
			tRange.Add ( bWide ? int64_t ( pList[0] | uint64_t ( pList[1] ) << 32 ) : int64_t ( *pList ) );
	}
	return true;
}

/// The bits that a row has of a value.
static uint64_t ToRowValue ( uint32_t uValue )
{
	return uValue;
}
static uint64_t ToRowValue ( int64_t iValue )
{
	return uint64_t ( iValue );
}
static uint64_t ToRowValue ( float fValue )
{
	// The bit pattern is kept; a plain conversion would turn 1.5 into 1.
	return std::bit_cast<uint32_t> ( fValue );
}

// The row of minimums comes first and the row of maximums one stride later, with the first and
// last document ids in their id fields.
void AttrIndexBuilder_t::WritePair ( uint64_t uFirstID, uint64_t uLastID )
{
	uint32_t * pMin = m_pOut;
	uint32_t * pMax = m_pOut + m_iStride;
	m_pOut += 2 * m_iStride;
	memcpy ( pMin, &uFirstID, sizeof ( uFirstID ) );
	memcpy ( pMax, &uLastID, sizeof ( uLastID ) );
	ForEachKind (
		[=] ( auto & dRanges )
		{
			for ( auto & tRange : dRanges )
			{
				vexSetRowAttr ( vexRowAttrs ( pMin ), tRange.m_tLocator, ToRowValue ( tRange.m_tMin ) );
				vexSetRowAttr ( vexRowAttrs ( pMax ), tRange.m_tLocator, ToRowValue ( tRange.m_tMax ) );
			}
		} );
}

// The block has to be written before its ranges are reset, and folded into the totals in between.
void AttrIndexBuilder_t::FlushBlock ()
{
	WritePair ( m_uFirstID, m_uLastID );
	m_iRows = 0;
	ForEachKind (
		[] ( auto & dRanges )
		{
			for ( auto & tRange : dRanges )
			{
				tRange.m_tTotalMin = std::min ( tRange.m_tTotalMin, tRange.m_tMin );
				tRange.m_tTotalMax = std::max ( tRange.m_tTotalMax, tRange.m_tMax );
				tRange.m_tMin = tRange.m_tStartMin;
				tRange.m_tMax = tRange.m_tStartMax;
			}
		} );
}

void AttrIndexBuilder_t::FinishCollect ()
{
	if ( m_iRows )
		FlushBlock ();
	// WritePair reads only the running ranges, so the totals are moved there for the last pair.
	ForEachKind (
		[] ( auto & dRanges )
		{
			for ( auto & tRange : dRanges )
			{
				tRange.m_tMin = tRange.m_tTotalMin;
				tRange.m_tMax = tRange.m_tTotalMax;
			}
		} );
	WritePair ( m_uTotalFirstID, m_uLastID );
}

bool CVexIndex_VLN::PrecomputeMinMax ()
{
	int64_t iRows = m_tRows.GetRows ();
	if ( !iRows )
		return true;
	m_tProgress.m_ePhase = CVexIndexProgress::PHASE_PRECOMPUTE;
	m_tProgress.m_iDone = 0;

	AttrIndexBuilder_t tBuilder ( m_tSchema );
	if ( !m_tMinMaxComputed.Alloc ( tBuilder.GetMaxWords ( iRows ), m_sLastError ) )
		return false;
	m_iMinMaxIndex = 0;
	// Rounded up, so a partly filled block counts; the pair for the total does not.
	m_iMinMaxBlocks = ( iRows + VEX_MINMAX_BLOCK - 1 ) / VEX_MINMAX_BLOCK;
	m_pMinMax = m_tMinMaxComputed.Begin ();
	tBuilder.Prepare ( m_tMinMaxComputed.begin () );
	for ( int64_t i = 0; i < iRows; i++ )
	{
		if ( !tBuilder.Collect ( m_tRows.GetRow ( i ), m_tMva, m_sLastError, true ) )
			return false;
		// Progress is in thousandths and shown only when it changes: with 5000 rows, at every
		// fifth row.
		int iDone = int ( ( i + 1 ) * 1000 / iRows );
		if ( iDone == m_tProgress.m_iDone )
			continue;
		m_tProgress.m_iDone = iDone;
		m_tProgress.Show ( iDone == 1000 );
	}
	tBuilder.FinishCollect ();
	return true;
}
