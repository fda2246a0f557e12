/*
 * Sums up the words of a segment once, so that many stored queries can be turned down at little
 * cost. The constructor collects the rows of each word, sorts the words by hash and sets a bit for
 * each in a map; for wildcards it adds Bloom filters of the parts of words. FindCandidates() asks
 * only the map, while Filter() goes on with the hashes themselves, the lists of rows and the
 * parts. Common_t carries the lists from FindLists() to FindCommon(), and the rows on to the
 * caller.
 */
#include "percolate/early_reject.h"

#include "base/checksum.h"
#include "rt/infix_bloom.h"
#include "rt/segment_codecs.h"

#include <algorithm>
#include <bit>

static constexpr int BLOOM_WORDS = 2 * REJECT_FILTER_WORDS;

// The first byte of a word is its length. Two filters lie one behind the other, for parts of
// length 2 and of length 4, and those of a query must be laid out alike for HasParts().
static void AddParts ( uint64_t * pBloom, const RtWord_t & tWord, bool bUtf8 )
{
	const uint8_t * sText = tWord.m_sWord + 1;
	BuildBloom ( sText, *tWord.m_sWord, 2, bUtf8, REJECT_FILTER_WORDS, BloomGenTraits_t{ pBloom } );
	BuildBloom (
		sText, *tWord.m_sWord, 4, bUtf8, REJECT_FILTER_WORDS, BloomGenTraits_t{ pBloom + REJECT_FILTER_WORDS } );
}

static void Join ( uint64_t * pBloom, const uint64_t * pParts )
{
	for ( int i = 0; i < BLOOM_WORDS; i++ )
		pBloom[i] |= pParts[i];
}

// Each bit sought must be set: 0110 sought in 0100 leaves 0010 missing. An empty list lacks
// nothing; a longer one than the filter would be read past its end.
static bool HasParts ( const uint64_t * pBloom, const vex::Vector_T<uint64_t> & dSought )
{
	uint64_t uMissing = 0;
	for ( int64_t i = 0; i < dSought.GetLength (); i++ )
		uMissing |= dSought[i] & ~pBloom[i];
	return !uMissing;
}

SegmentReject_t::SegmentReject_t ( const RtSegment_t & tSegment, int iCheckpointStep, bool bWildcards, bool bUtf8 )
	: m_iDocs ( tSegment.m_pRows->m_iRowCount )
{
	const RowTable_c tRows = tSegment.m_pRows->GetTable ();
	// The filter of the segment is already that of a single document.
	const int iDocBlooms = bWildcards && m_iDocs > 1 ? m_iDocs : 0;
	m_dBloom.Resize ( bWildcards ? BLOOM_WORDS : 0 );
	m_dBloom.Fill ( 0 );
	m_dDocBlooms.Resize ( int64_t ( iDocBlooms ) * BLOOM_WORDS );
	m_dDocBlooms.Fill ( 0 );

	struct Word_t
	{
		uint64_t m_uHash;
		int m_iFirst; ///< of its rows
		int m_iEnd;
		bool operator<( const Word_t & tOther ) const { return m_uHash < tOther.m_uHash; }
	};
	vex::Vector_T<Word_t> dWords;
	vex::Vector_T<int> dRows;
	RtWordReader_t tReader ( *tSegment.m_pStreams, true, iCheckpointStep );
	while ( const RtWord_t * pWord = tReader.UnzipWord () )
	{
		// Made once for each word, then joined into the filter of each document that has it.
		uint64_t dParts[BLOOM_WORDS] = {};
		if ( bWildcards )
		{
			AddParts ( dParts, *pWord, bUtf8 );
			Join ( m_dBloom.Begin (), dParts );
		}
		const int iFirst = int ( dRows.GetLength () );
		// A single document needs no rows: the lists stay empty and FindCommon() answers with row
		// 0.
		if ( m_iDocs > 1 )
		{
			RtDocReader_t tDocs ( *tSegment.m_pStreams, *pWord );
			while ( const RtDoc_t * pDoc = tDocs.UnzipDoc () )
			{
				const int iRow = int ( tRows.FindNumber ( pDoc->m_uDocumentId ) );
				dRows.Add ( iRow );
				if ( bWildcards )
					Join ( m_dDocBlooms.Begin () + int64_t ( iRow ) * BLOOM_WORDS, dParts );
			}
		}
		dWords.Add (
			{ vexFNV64 ( pWord->m_sWord + 1, *pWord->m_sWord, VEX_FNV64_SEED ), iFirst, int ( dRows.GetLength () ) } );
	}

	std::sort ( dWords.begin (), dWords.end () );
	m_dRows.Reserve ( dRows.GetLength () );
	for ( const Word_t & tWord : dWords )
	{
		const bool bSame = !m_dTerms.IsEmpty () && m_dTerms.Last () == tWord.m_uHash;
		if ( !bSame )
		{
			m_dTerms.Add ( tWord.m_uHash );
			m_dListStarts.Add ( int ( m_dRows.GetLength () ) );
		}
		// Rows are taken in the order in which the documents were read. That must be ascending,
		// since FindCommon() searches the lists by halves.
		m_dRows.Append ( { dRows.Begin () + tWord.m_iFirst, tWord.m_iEnd - tWord.m_iFirst } );
		if ( bSame )
		{
			// texts can be made to share a hash
			int * pStart = m_dRows.begin () + m_dListStarts.Last ();
			// Rows 1 and 4 of one text and 2 and 4 of the other become 1, 2, 4.
			std::sort ( pStart, m_dRows.end () );
			m_dRows.Resize ( std::unique ( pStart, m_dRows.end () ) - m_dRows.begin () );
		}
	}
	// Lets the last list find its end like the others: lists of 2 and 3 rows have the starts 0, 2
	// and 5.
	m_dListStarts.Add ( int ( m_dRows.GetLength () ) );

	// 64 bits a word let one query in a thousand pass that needs two other words
	const int iMapBits = std::clamp ( int ( std::bit_width ( uint64_t ( m_dTerms.GetLength () ) * 64 ) ), 13, 24 );
	// 1000 words ask for 64000 bits and get 65536, with a shift of 16.
	m_iKeyShift = 32 - iMapBits;
	m_dKeyMap.Resize ( ( 1 << iMapBits ) / 64 );
	m_dKeyMap.Fill ( 0 );
	for ( uint64_t uTerm : m_dTerms )
	{
		const uint32_t uBit = StoredQueryKey_t::TermKey ( uTerm ) >> m_iKeyShift;
		m_dKeyMap[uBit / 64] |= uint64_t ( 1 ) << uBit % 64;
	}
}

void SegmentReject_t::FindCandidates (
	VecTraits_T<const StoredQueryKey_t> dKeys, vex::Vector_T<const StoredQueryKey_t *> & dCandidates ) const
{
	// no branches: whether a frequent word is there can't be foreseen
	dCandidates.Resize ( dKeys.GetLength () );
	int64_t iCandidates = 0;
	for ( const StoredQueryKey_t & tKey : dKeys )
	{
		// Written for each key, but the count moves on only if the query may match; otherwise the
		// next key overwrites it.
		dCandidates[iCandidates] = &tKey;
		const uint64_t uFirst = HasKey ( tKey.m_uFirstTerm );
		const uint64_t uLast = HasKey ( tKey.m_uLastTerm );
		const uint64_t uAny = tKey.m_uLastTerm / StoredQueryKey_t::ANY_TERM;
		// A first key of 0 passes untested. Otherwise both keys must be there, or just one of them
		// if the quotient above is odd.
		iCandidates += int64_t ( ( tKey.m_uFirstTerm == 0 ) | ( uFirst & uLast ) | ( uAny & 1 & ( uFirst | uLast ) ) );
	}
	dCandidates.Resize ( iCandidates );
	// the queries lie all over the memory, which answers slowly, but many questions at once
	for ( const StoredQueryKey_t * pKey : dCandidates )
		__builtin_prefetch ( &pKey->m_pQuery->m_dRejectTerms );
	// A second pass, since it reads the vectors that the first one has asked for.
	for ( const StoredQueryKey_t * pKey : dCandidates )
		__builtin_prefetch ( pKey->m_pQuery->m_dRejectTerms.Begin () );
}

/// The lists of all terms, the shortest first; false when a word is in no document.
bool SegmentReject_t::FindLists ( VecTraits_T<const uint64_t> dTerms, Common_t & tCommon ) const
{
	tCommon.m_dLists.Resize ( 0 );
	const uint64_t * pTerm = m_dTerms.begin ();
	for ( uint64_t uTerm : dTerms )
	{
		// Goes on behind the last term found, so the terms must be ascending and unique: one that
		// came twice would count as missing.
		pTerm = std::lower_bound ( pTerm, static_cast<const uint64_t *> ( m_dTerms.end () ), uTerm );
		if ( pTerm == m_dTerms.end () || *pTerm != uTerm )
			return false;
		const int iStart = m_dListStarts[pTerm - m_dTerms.begin ()];
		const int iEnd = m_dListStarts[++pTerm - m_dTerms.begin ()];
		tCommon.m_dLists.Add ( { m_dRows.Begin () + iStart, iEnd - iStart } );
		// Only the first place matters, as FindCommon() walks that list and searches the others.
		if ( tCommon.m_dLists.Last ().GetLength () < tCommon.m_dLists[0].GetLength () )
			std::swap ( tCommon.m_dLists.Last (), tCommon.m_dLists[0] );
	}
	return true;
}

// Needs lists from a successful FindLists() with at least one term. Of the lists 2, 5 and 1, 2, 3
// row 2 remains.
bool SegmentReject_t::FindCommon ( Common_t & tCommon ) const
{
	tCommon.m_dRows.Resize ( 0 );
	if ( m_iDocs == 1 )
		tCommon.m_dRows.Add ( 0 );
	else
		for ( int iRow : tCommon.m_dLists[0] )
			if ( std::all_of ( tCommon.m_dLists.begin () + 1, tCommon.m_dLists.end (),
					 [iRow] ( const auto & dList )
					 { return std::binary_search ( dList.begin (), dList.end (), iRow ); } ) )
				tCommon.m_dRows.Add ( iRow );
	return !tCommon.m_dRows.IsEmpty ();
}

bool SegmentReject_t::HasAny ( VecTraits_T<const uint64_t> dTerms ) const
{
	return std::any_of ( dTerms.begin (), dTerms.end (),
		[this] ( uint64_t uTerm )
		{
			// The map settles most misses without a search, but a set bit may belong to another
			// word.
			return HasKey ( StoredQueryKey_t::TermKey ( uTerm ) ) &&
				   std::binary_search ( m_dTerms.begin (), m_dTerms.end (), uTerm );
		} );
}

bool SegmentReject_t::Filter ( const StoredQuery_t & tQuery, Common_t & tCommon ) const
{
	// One word is enough here. The rows in tCommon are still those of an earlier query.
	if ( tQuery.m_bAnyTerm )
		return !HasAny ( tQuery.m_dRejectTerms );
	const vex::Vector_T<uint64_t> & dParts = tQuery.m_dRejectBloom;
	// Needs a summary made with bWildcards. Passing proves little, as the parts may be spread over
	// several documents; hence the look at each one below.
	if ( !dParts.IsEmpty () && !HasParts ( m_dBloom.Begin (), dParts ) )
		return true;
	const bool bTerms = !tQuery.m_dRejectTerms.IsEmpty ();
	if ( bTerms && ( !FindLists ( tQuery.m_dRejectTerms, tCommon ) || !FindCommon ( tCommon ) ) )
		return true;
	if ( dParts.IsEmpty () || m_iDocs == 1 )
		return false;
	const auto fnHasParts = [&] ( int iRow )
	{ return HasParts ( m_dDocBlooms.Begin () + int64_t ( iRow ) * BLOOM_WORDS, dParts ); };
	// The rows stay as they are: some of them may lack the parts.
	if ( bTerms )
		return std::none_of ( tCommon.m_dRows.begin (), tCommon.m_dRows.end (), fnHasParts );
	for ( int iRow = 0; iRow < m_iDocs; iRow++ )
		if ( fnHasParts ( iRow ) )
			return false;
	return true;
}
