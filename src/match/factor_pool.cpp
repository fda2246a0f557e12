/*
 * Packs the ranking factors of documents into rows of 32-bit words and finds them by document id.
 * The same routine first measures the fullest possible row and then writes the real ones. The
 * first Add fixes that size and the number of buckets, so later documents must not need more. An
 * entry starts without references; AddRef and Release count them, and Flush unlinks entries that
 * have none and hands their slots to later calls of Add.
 */
#include "match/factor_pool.h"

/// In the order in which index/packed_factors.cpp reads them. Returns the number of words. Without WRITE it only counts
/// them, for a document that has all there can be.
template <bool WRITE> static int64_t Pack ( const RankingFactors_c & tFactors, uint32_t * pOut )
{
	// Word 0 is kept for the length in bytes, known only at the end.
	int64_t iWords = 1;
	// The cast of bits demands values of 4 bytes, which is why a bool is turned into an int first.
	const auto fnPut = [&]<typename... T> ( T... tValues )
	{
		if constexpr ( WRITE )
			( ( pOut[iWords++] = std::bit_cast<uint32_t> ( tValues ) ), ... );
		else
			iWords += sizeof...( tValues );
	};
	fnPut ( tFactors.m_iBM25, tFactors.m_fBM25A, tFactors.m_tMatched.m_dMask[0], tFactors.m_iDocWordCount,
		tFactors.m_iFields );
	for ( int FieldFactors_t::*pFlag : { &FieldFactors_t::m_bExactHit, &FieldFactors_t::m_bExactOrder } )
		for ( int iFirst = 0; iFirst < tFactors.m_iFields; iFirst += 32 )
		{
			uint32_t uMask = 0;
			for ( int i = iFirst; i < std::min ( iFirst + 32, tFactors.m_iFields ); i++ )
				uMask |= uint32_t ( tFactors.m_dFields[i].*pFlag ) << ( i - iFirst );
			fnPut ( uMask );
		}
	for ( int i = 0; i < tFactors.m_iFields; i++ )
	{
		const FieldFactors_t & tField = tFactors.m_dFields[i];
		fnPut ( tField.m_iHitCount );
		// A field without hits takes one word instead of 15, so readers must walk from field to
		// field.
		if ( !WRITE || tField.m_iHitCount )
			fnPut ( i, tField.m_iLcs, tField.m_iWordCount, tField.m_fTFIDF, tField.m_fMinIDF, tField.m_fMaxIDF,
				tField.m_fSumIDF, tField.m_iMinHitPos, tField.m_iMinBestSpanPos, tField.m_iMaxWindowHits,
				tField.m_iMinGaps, tField.m_fAtc, tField.m_iLccs, tField.m_fWlccs );
	}
	fnPut ( tFactors.m_iMaxQpos );
	// Query words count from 1.
	for ( int i = 1; i <= tFactors.m_iMaxQpos; i++ )
	{
		const bool bCounted = tFactors.IsCounted ( i );
		fnPut ( int ( bCounted ) );
		if ( !WRITE || bCounted )
			fnPut ( i, tFactors.m_dTf[i], tFactors.m_dIDF[i] );
	}
	fnPut ( int ( tFactors.m_dFieldTf.GetLength () ) );
	for ( int iTf : tFactors.m_dFieldTf )
		fnPut ( iTf );
	if constexpr ( WRITE )
		*pOut = uint32_t ( iWords * int64_t ( sizeof ( uint32_t ) ) );
	return iWords;
}

int64_t FactorPool_c::GetMaxPackedLength ( const RankingFactors_c & tFactors )
{
	return Pack<false> ( tFactors, nullptr ) * int64_t ( sizeof ( uint32_t ) );
}

/// What is there keeps its place: expressions and sorters point to it.
void FactorPool_c::AddBlock ( int64_t iSlots )
{
	// The entry needs the alignment of its pointers, and the factors end where it begins: so tells their length.
	const int64_t iAligned = ( m_iElementSize + 7 ) / 8 * 8;
	// For 164 bytes of factors the entry lies at 168 and the factors start at 4.
	const int64_t iSlotSize = iAligned + int64_t ( sizeof ( VexFactorHashEntry_t ) );
	m_dBlocks.emplace_back ( new uint8_t[size_t ( iSlots * iSlotSize )] );
	for ( int64_t i = iSlots - 1; i >= 0; i-- )
		m_dFree.Add ( m_dBlocks.back ().get () + i * iSlotSize + iAligned - m_iElementSize );
}

void FactorPool_c::Add ( RankingFactors_c & tFactors, uint64_t uDocid, int iCapacity )
{
	// The capacity counts only here and must be above zero, because GetBucket divides by it.
	if ( m_dBuckets.IsEmpty () )
	{
		m_iElementSize = GetMaxPackedLength ( tFactors );
		m_dBuckets.Reset ( iCapacity );
		m_dBuckets.Fill ( nullptr );
	}
	if ( m_dFree.IsEmpty () )
		AddBlock ( IVexRanker::MAX_MATCHES );
	uint8_t * pSlot = m_dFree.Last ();
	m_dFree.Resize ( m_dFree.GetLength () - 1 );
	// all of it may be shown: no old memory must be left
	memset ( pSlot, 0, size_t ( m_iElementSize ) );
	Pack<true> ( tFactors, reinterpret_cast<uint32_t *> ( pSlot ) );

	// A reference to the head of the chain, so that the new entry can be put in front.
	VexFactorHashEntry_t *& pBucket = GetBucket ( uDocid );
	auto * pEntry = new ( pSlot + m_iElementSize ) VexFactorHashEntry_t{ uDocid, 0, pSlot, nullptr, pBucket };
	if ( pBucket )
		pBucket->m_pPrev = pEntry;
	pBucket = pEntry;
	m_dUnused.Add ( pEntry );
}

VexFactorHashEntry_t * FactorPool_c::Find ( uint64_t uDocid )
{
	// Id 0 means no document. Without buckets there would be a division by zero.
	VexFactorHashEntry_t * pEntry = uDocid && !m_dBuckets.IsEmpty () ? GetBucket ( uDocid ) : nullptr;
	while ( pEntry && pEntry->m_uDocID != uDocid )
		pEntry = pEntry->m_pNext;
	return pEntry;
}

void FactorPool_c::AddRef ( uint64_t uDocid )
{
	if ( VexFactorHashEntry_t * pEntry = Find ( uDocid ) )
		pEntry->m_iRefCount++;
}

void FactorPool_c::Release ( uint64_t uDocid )
{
	VexFactorHashEntry_t * pEntry = Find ( uDocid );
	if ( pEntry && pEntry->m_iRefCount > 0 && !--pEntry->m_iRefCount )
		m_dUnused.Add ( pEntry );
}

void FactorPool_c::Flush ()
{
	for ( VexFactorHashEntry_t * pEntry : m_dUnused )
	{
		// Skips entries that got a new reference, and those already dropped through an earlier
		// listing.
		if ( pEntry->m_iRefCount || !pEntry->m_pPackedFactors )
			continue;
		( pEntry->m_pPrev ? pEntry->m_pPrev->m_pNext : GetBucket ( pEntry->m_uDocID ) ) = pEntry->m_pNext;
		if ( pEntry->m_pNext )
			pEntry->m_pNext->m_pPrev = pEntry->m_pPrev;
		// The null marks the entry as dropped; its memory stays readable until Add uses the slot
		// again.
		m_dFree.Add ( std::exchange ( pEntry->m_pPackedFactors, nullptr ) );
	}
	m_dUnused.Resize ( 0 );
}
