// Tells which documents of another word a plain index has for a word. Postings are decoded by the batch, and most of
// them are only passed over: of those just the ids and the lengths of the hitlists count.

#include "plainindex/disk_posting_reader.h"

/// What the hitlist of the next posting counts from moves by this. Single hits come and go, so a branch would cost
/// more.
template <bool INLINE_HITS> static uint32_t GetHitlistStep ( const StoredPosting_t & tPosting, bool bHasHitlist )
{
	const uint32_t uGap = tPosting.GetHitlistGap<INLINE_HITS> ();
	return INLINE_HITS ? uGap * ( tPosting.GetHits<INLINE_HITS> () != 1 || !bHasHitlist ) : uGap;
}

template <bool INLINE_HITS> void DiskIndexQwordTraits_c::PassDocs ( uint64_t uMinID )
{
	int64_t & iHitlist = INLINE_HITS ? m_iHitPos : m_iHitlistPos;
	const uint8_t * pNext;
	m_rdDoclist.GetBytesZerocopy ( &pNext, 0 ); // fills an empty buffer
	const VecTraits_T<const uint8_t> dBytes = m_rdDoclist.GetBuffered ();
	pNext = dBytes.Begin ();
	while ( true )
	{
		StoredPosting_t dPostings[Batch_t::SIZE];
		const uint8_t * pData = pNext;
		const int iRead = g_tDoclistDecoder.m_fnReadPostings ( pData, dBytes.end (), std::span ( dPostings ) );
		int iPassed = 0;
		for ( ; iPassed < iRead && m_tDoc.m_uDocID + dPostings[iPassed].m_uGap < uMinID; iPassed++ )
		{
			m_tDoc.m_uDocID += dPostings[iPassed].m_uGap;
			iHitlist += GetHitlistStep<INLINE_HITS> ( dPostings[iPassed], m_bHasHitlist );
		}
		if ( iPassed && iPassed == iRead )
		{
			pNext = pData;
			continue;
		}
		// once more, for the place behind the last one that was passed
		if ( iPassed )
			g_tDoclistDecoder.m_fnReadPostings ( pNext, dBytes.end (), { dPostings, size_t ( iPassed ) } );
		break;
	}
	m_rdDoclist.PassBuffered ( pNext - dBytes.Begin () );
}

bool DiskIndexQwordTraits_c::FillBatch ()
{
	const VecTraits_T<const uint8_t> dBytes = m_rdDoclist.GetBuffered ();
	const uint8_t * pData = dBytes.Begin ();
	m_tBatch.m_iNext = 0;
	m_tBatch.m_iEnd = g_tDoclistDecoder.m_fnReadPostings ( pData, dBytes.end (), std::span ( m_tBatch.m_dPostings ) );
	m_tBatch.m_bFar = false;
	m_rdDoclist.PassBuffered ( pData - dBytes.Begin () );
	return m_tBatch.m_iEnd || FillFarBatch ();
}

[[gnu::noinline]] bool DiskIndexQwordTraits_c::FillFarBatch ()
{
	const VecTraits_T<const uint8_t> dBytes = m_rdDoclist.GetBuffered ();
	const uint8_t * pData = dBytes.Begin ();
	m_tBatch.m_iEnd = g_tDoclistDecoder.m_fnReadFarPostings (
		pData, dBytes.end (), m_tDoc.m_uDocID, std::span ( m_tBatch.m_dPostings ), m_tBatch.m_dFarDocids );
	m_tBatch.m_bFar = true;
	m_rdDoclist.PassBuffered ( pData - dBytes.Begin () );
	return m_tBatch.m_iEnd;
}

template <bool INLINE_HITS> void DiskIndexQwordTraits_c::StandOn ( const StoredPosting_t & tPosting, uint64_t uHitlist )
{
	m_iHitlistPos = int64_t ( uHitlist );
	m_uMatchHits = tPosting.GetHits<INLINE_HITS> ();
	m_dQwordFields.m_dMask[0] = tPosting.GetFields ();
	if ( INLINE_HITS && m_uMatchHits == 1 && m_bHasHitlist )
	{
		m_iHitlistPos = int64_t ( tPosting.GetHit () | INLINE_HIT );
		m_dQwordFields.m_dMask[0] = tPosting.GetHitField () < 32 ? 1u << tPosting.GetHitField () : 0;
	}
}

template <bool INLINE_HITS, bool READS_HITS, bool FAR>
inline bool DiskIndexQwordTraits_c::SeekInBatch ( uint64_t uFrom )
{
	int64_t & iHitlist = INLINE_HITS ? m_iHitPos : m_iHitlistPos;
	uint64_t uDocid = m_tDoc.m_uDocID;
	uint64_t uHitlist = uint64_t ( iHitlist );
	const StoredPosting_t * pPosting = m_tBatch.m_dPostings + m_tBatch.m_iNext;
	const StoredPosting_t * pEnd = m_tBatch.m_dPostings + m_tBatch.m_iEnd;
	if constexpr ( !READS_HITS && !FAR )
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
		if constexpr ( READS_HITS )
			uHitlist += GetHitlistStep<INLINE_HITS> ( *pPosting, m_bHasHitlist );
		uDocid = m_tBatch.GetDocid<FAR> ( pPosting++, uDocid );
	}
	m_tBatch.m_iNext = int ( pPosting - m_tBatch.m_dPostings );
	m_tDoc.m_uDocID = uDocid;
	iHitlist = int64_t ( uHitlist );
	if ( uDocid < uFrom )
		return false;
	StandOn<INLINE_HITS> ( pPosting[-1], uHitlist );
	return true;
}

template <bool INLINE_HITS, bool READS_HITS>
[[gnu::noinline]] bool DiskIndexQwordTraits_c::SeekInFarBatch ( uint64_t uFrom )
{
	return SeekInBatch<INLINE_HITS, READS_HITS, true> ( uFrom );
}

template <bool INLINE_HITS, bool READS_HITS> uint64_t DiskIndexQwordTraits_c::SeekDoc ( uint64_t uFrom )
{
	if ( SkipAhead ( uFrom ) )
		m_tBatch.m_iNext = m_tBatch.m_iEnd = 0;
	while ( true )
	{
		if ( m_tBatch.m_bFar ? SeekInFarBatch<INLINE_HITS, READS_HITS> ( uFrom )
							 : SeekInBatch<INLINE_HITS, READS_HITS, false> ( uFrom ) )
			return m_tDoc.m_uDocID;
		if ( FillBatch () )
			continue;
		// large numbers, or the end of the buffer or of the list
		const uint64_t uDocid = GetNextDoc ( nullptr ).m_uDocID;
		if ( !uDocid || uDocid >= uFrom )
			return uDocid;
	}
}

/// Finds the documents of a word that are wanted, when it has not many others between them. Whether a document is
/// wanted is anybody's guess, so there are no branches on it.
template <bool INLINE_HITS, bool READS_HITS> class DiskIndexQwordTraits_c::Sieve_T
{
public:
	Sieve_T ( DiskIndexQwordTraits_c & tQword, const ExtDoc_t * pDocs, int iDocs ) : m_tQword ( tQword )
	{
		memset ( m_dWanted, 0, sizeof ( m_dWanted ) );
		for ( int i = 0; i < iDocs; i++ )
		{
			m_dWanted[pDocs[i].m_uDocid % std::size ( m_dWanted )] = 1;
			m_uLast = std::max ( m_uLast, pDocs[i].m_uDocid ); // they ascend, unless the index is damaged
		}
	}

	/// As SeekDoc(), but passes over documents that are not wanted.
	uint64_t Seek ( uint64_t uFrom )
	{
		while ( true )
		{
			while ( m_iNext < m_iFound )
			{
				const Found_t & tFound = m_dFound[m_iNext++];
				if ( tFound.m_uDocid < uFrom )
					continue;
				m_tQword.StandOn<INLINE_HITS> ( *tFound.m_pPosting, tFound.m_uHitlist );
				return tFound.m_uDocid;
			}
			if ( m_tQword.m_tBatch.m_iNext < m_tQword.m_tBatch.m_iEnd || m_tQword.FillBatch () )
			{
				m_tQword.m_tBatch.m_bFar ? FindFarWanted () : FindWanted<false> ();
				continue;
			}
			m_iHitlist = int64_t ( m_uHitlist );
			const uint64_t uDocid = m_tQword.GetNextDoc ( nullptr ).m_uDocID;
			m_uHitlist = uint64_t ( m_iHitlist );
			if ( !uDocid || uDocid >= uFrom )
				return uDocid;
		}
	}

private:
	struct Found_t
	{
		uint64_t m_uDocid;
		uint64_t m_uHitlist;
		const StoredPosting_t * m_pPosting;
	};

	DiskIndexQwordTraits_c & m_tQword;
	int64_t & m_iHitlist = INLINE_HITS ? m_tQword.m_iHitPos : m_tQword.m_iHitlistPos;
	uint64_t m_uHitlist = uint64_t ( m_iHitlist ); ///< of the last posting read
	uint64_t m_uLast = 0;						   ///< of the wanted ones
	int m_iNext = 0;
	int m_iFound = 0;
	Found_t m_dFound[Batch_t::SIZE];
	uint8_t m_dWanted[1 << 14]; ///< by the last bits of the id, so a few others pass too

	[[gnu::noinline]] void FindFarWanted () { FindWanted<true> (); }
	/// In the batch, up to the first one that is not below the last wanted one.
	template <bool FAR> void FindWanted ()
	{
		Batch_t & tBatch = m_tQword.m_tBatch;
		const StoredPosting_t * pPosting = tBatch.m_dPostings + tBatch.m_iNext;
		const StoredPosting_t * pEnd = tBatch.m_dPostings + tBatch.m_iEnd;
		uint64_t uDocid = m_tQword.m_tDoc.m_uDocID;
		uint64_t uHitlist = m_uHitlist;
		int iFound = 0;
		while ( pPosting < pEnd && uDocid < m_uLast )
		{
			uDocid = tBatch.GetDocid<FAR> ( pPosting, uDocid );
			if constexpr ( READS_HITS )
				uHitlist += GetHitlistStep<INLINE_HITS> ( *pPosting, m_tQword.m_bHasHitlist );
			m_dFound[iFound] = { uDocid, uHitlist, pPosting++ };
			iFound += m_dWanted[uDocid % std::size ( m_dWanted )];
		}
		// whoever asks for the last one stands on the next one if it is missing
		if ( uDocid > m_uLast && ( !iFound || m_dFound[iFound - 1].m_uDocid != uDocid ) )
			iFound++;
		m_iNext = 0;
		m_iFound = iFound;
		tBatch.m_iNext = int ( pPosting - tBatch.m_dPostings );
		m_tQword.m_tDoc.m_uDocID = uDocid;
		m_uHitlist = uHitlist;
		m_iHitlist = int64_t ( uHitlist );
	}
};

template <bool INLINE_HITS, bool READS_HITS>
int DiskIndexQwordTraits_c::KeepStoredDocs (
	ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept )
{
	// reading on is as fast as jumping ahead up to some ten postings for each document; few documents are not worth it
	constexpr int NEAR = 10;
	constexpr int MIN_DOCS = 32;
	if ( iDocs >= MIN_DOCS )
	{
		// of many words most are rare
		if ( !m_iDocs || m_uKeepDocid > pDocs[iDocs - 1].m_uDocid )
			return 0;
		if ( SkipAhead ( pDocs[0].m_uDocid ) )
			m_tBatch.m_iNext = m_tBatch.m_iEnd = 0;
		if ( !m_tSkiplist.HasMoreUpTo ( iDocs * NEAR / VEX_SKIPLIST_BLOCK, pDocs[iDocs - 1].m_uDocid - m_uMinDocid ) )
		{
			Sieve_T<INLINE_HITS, READS_HITS> tSieve ( *this, pDocs, iDocs );
			return KeepDocsT (
				pDocs, iDocs, uFields, fIDF, pKept, [&tSieve] ( uint64_t uFrom ) { return tSieve.Seek ( uFrom ); } );
		}
	}
	return KeepDocsT ( pDocs, iDocs, uFields, fIDF, pKept,
		[this] ( uint64_t uFrom ) { return SeekDoc<INLINE_HITS, READS_HITS> ( uFrom ); } );
}

template <bool INLINE_HITS>
int DiskIndexQwordTraits_c::KeepStoredDocs (
	ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept )
{
	if ( pKept )
		return KeepStoredDocs<INLINE_HITS, true> ( pDocs, iDocs, uFields, fIDF, pKept );
	return KeepStoredDocs<INLINE_HITS, false> ( pDocs, iDocs, uFields, fIDF, pKept );
}

template void DiskIndexQwordTraits_c::PassDocs<false> ( uint64_t );
template void DiskIndexQwordTraits_c::PassDocs<true> ( uint64_t );
template int DiskIndexQwordTraits_c::KeepStoredDocs<false> ( ExtDoc_t *, int, uint32_t, float, KeptDoc_t * );
template int DiskIndexQwordTraits_c::KeepStoredDocs<true> ( ExtDoc_t *, int, uint32_t, float, KeptDoc_t * );
