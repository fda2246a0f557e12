// Tells which documents of another word a plain index has for a word. Postings are decoded by the batch, and most of
// them are only passed over: of those just the ids and the lengths of the hitlists count.

#include "plainindex/disk_posting_reader.h"

/// In a hitlist position: its low half is the only hit itself.
static constexpr uint64_t INLINE_HIT = 1ull << 63;

template <bool INLINE_HITS, bool READS_HITS> uint64_t DiskIndexQwordTraits_c::SeekDoc ( uint64_t uFrom )
{
	const int64_t iBefore = m_rdDoclist.GetPos ();
	HintDocid ( uFrom );
	if ( m_rdDoclist.GetPos () != iBefore )
		m_tBatch.m_iNext = m_tBatch.m_iEnd = 0;

	int64_t & iHitlist = INLINE_HITS ? m_iHitPos : m_iHitlistPos;
	while ( true )
	{
		uint64_t uDocid = m_tDoc.m_uDocID;
		uint64_t uHitlist = uint64_t ( iHitlist );
		const StoredPosting_t * pPosting = m_tBatch.m_dPostings + m_tBatch.m_iNext;
		const StoredPosting_t * pEnd = m_tBatch.m_dPostings + m_tBatch.m_iEnd;
		if constexpr ( !READS_HITS )
			while ( pEnd - pPosting >= 4 )
			{
				const uint64_t uFourth =
					uDocid + pPosting[0].m_uGap + pPosting[1].m_uGap + pPosting[2].m_uGap + pPosting[3].m_uGap;
				if ( uFourth >= uFrom )
					break;
				uDocid = uFourth;
				pPosting += 4;
			}
		while ( pPosting < pEnd && uDocid < uFrom )
		{
			const auto & [uGap, dRest] = *pPosting++;
			uDocid += uGap;
			if constexpr ( !READS_HITS )
				continue;
			if constexpr ( INLINE_HITS )
				uHitlist += dRest[0] == 1 && m_bHasHitlist ? 0 : dRest[2];
			else
				uHitlist += dRest[0];
		}
		m_tBatch.m_iNext = int ( pPosting - m_tBatch.m_dPostings );
		m_tDoc.m_uDocID = uDocid;
		iHitlist = int64_t ( uHitlist );
		if ( uDocid >= uFrom )
		{
			const uint32_t * pRest = pPosting[-1].m_dRest;
			m_uMatchHits = pRest[INLINE_HITS ? 0 : 2];
			m_dQwordFields.m_dMask[0] = pRest[1];
			if constexpr ( INLINE_HITS )
			{
				m_iHitlistPos = iHitlist;
				if ( m_uMatchHits == 1 && m_bHasHitlist )
				{
					m_iHitlistPos = int64_t ( ( pRest[1] | pRest[2] << 23 ) | INLINE_HIT );
					m_dQwordFields.m_dMask[0] = pRest[2] < 64 ? 1u << ( pRest[2] >> 1 ) : 0;
				}
			}
			return uDocid;
		}

		const VecTraits_T<const uint8_t> dBytes = m_rdDoclist.GetBuffered ();
		const uint8_t * pData = dBytes.Begin ();
		m_tBatch.m_iNext = 0;
		m_tBatch.m_iEnd =
			g_tDoclistDecoder.m_fnReadPostings ( pData, dBytes.end (), std::span ( m_tBatch.m_dPostings ) );
		m_rdDoclist.PassBuffered ( pData - dBytes.Begin () );
		if ( m_tBatch.m_iEnd )
			continue;
		// large numbers, or the end of the buffer or of the list
		uDocid = GetNextDoc ( nullptr ).m_uDocID;
		if ( !uDocid || uDocid >= uFrom )
			return uDocid;
	}
}

template <bool INLINE_HITS>
int DiskIndexQwordTraits_c::KeepStoredDocs (
	ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept )
{
	if ( pKept )
		return KeepDocsT ( pDocs, iDocs, uFields, fIDF, pKept,
			[this] ( uint64_t uFrom ) { return SeekDoc<INLINE_HITS, true> ( uFrom ); } );
	return KeepDocsT ( pDocs, iDocs, uFields, fIDF, pKept,
		[this] ( uint64_t uFrom ) { return SeekDoc<INLINE_HITS, false> ( uFrom ); } );
}

template int DiskIndexQwordTraits_c::KeepStoredDocs<false> ( ExtDoc_t *, int, uint32_t, float, KeptDoc_t * );
template int DiskIndexQwordTraits_c::KeepStoredDocs<true> ( ExtDoc_t *, int, uint32_t, float, KeptDoc_t * );
