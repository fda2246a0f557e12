/*
 * Finds the stored queries whose word conditions hold for documents of a segment.
 * vexFindCandidates() cuts the segment into blocks of up to 64 documents, which threads take one
 * by one, each with a Finder_c of its own. That picks likely queries by the words of the block and
 * then runs the condition of each on sets of documents, where a bit is a document. What all
 * threads found is joined and sorted at the end.
 */
#include "percolate/find_candidates.h"

#include "percolate/document_words.h"
#include "percolate/match_threads.h"
#include "percolate/percolate_readers.h"

#include <algorithm>
#include <atomic>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace
{
/// Looks the words of queries up in documents.
class Finder_c
{
public:
	using Set_t = uint64_t; ///< of documents
	// Grows over all blocks that this finder takes, while the likely ones start anew with each.
	vex::Vector_T<Candidate_t> m_dFound;
	vex::Vector_T<const StoredQuery_t *> m_dLikely; ///< to match one of the current documents

	Finder_c ( const QueriesByWord_c & tQueries, const RtSegment_t & tSegment, const SegmentFormat_t & tFormat,
		const KeyMap_c & tParts )
		: m_tQueries ( tQueries ), m_tSegment ( tSegment ), m_tFormat ( tFormat ), m_tParts ( tParts )
	{
	}
	void Find ( const DocumentWords_c & tWords, int iFirstRow );

	Set_t All () const { return m_pWords->GetAll (); }
	Set_t Word ( uint64_t uTerm ) const { return m_pWords->Find ( uTerm ); }
	Set_t Wildcard ( const char * sText );
	Set_t And ( Set_t uLeft, Set_t uRight ) const { return uLeft & uRight; }
	Set_t Or ( Set_t uLeft, Set_t uRight ) const { return uLeft | uRight; }
	// The left side also clears the bits beyond the last document, which the inversion sets: 0111
	// without 0010 is 0101.
	Set_t AndNot ( Set_t uLeft, Set_t uRight ) const { return uLeft & ~uRight; }

private:
	const QueriesByWord_c & m_tQueries;
	const RtSegment_t & m_tSegment;
	const SegmentFormat_t m_tFormat;
	const KeyMap_c & m_tParts;
	const DocumentWords_c * m_pWords = nullptr;
	// Emptied for each block, since a query may match in several.
	std::unordered_set<const StoredQuery_t *> m_hSeen;				  ///< of those that lie in several lists
	// Kept from block to block, since the words are sought in the whole segment.
	std::unordered_map<uint64_t, std::vector<uint64_t>> m_hWildcards; ///< the words that they stand for

	// Odd keys are words of the block, even ones parts of words anywhere in the segment. Key 0 is
	// always there, so an entry can ask for less than two.
	int MayHave ( uint32_t uKey ) const { return ( uKey & 1 ? m_pWords->GetKeys () : m_tParts ).Has ( uKey ); }
	void AddLikely ( const QueriesByWord_c::List_t * pList );
};
} // namespace

void Finder_c::AddLikely ( const QueriesByWord_c::List_t * pList )
{
	if ( !pList )
		return;
	// no branches: whether a frequent word is there can't be foreseen
	const int64_t iBefore = m_dLikely.GetLength ();
	m_dLikely.Resize ( iBefore + pList->GetLength () );
	const StoredQuery_t ** ppLikely = m_dLikely.Begin () + iBefore;
	for ( const QueriesByWord_c::Entry_t & tEntry : *pList )
	{
		*ppLikely = tEntry.m_pQuery;
		// Moves on only if both keys are there; otherwise the next entry takes the same place.
		ppLikely += MayHave ( tEntry.m_dKeys[0] ) & MayHave ( tEntry.m_dKeys[1] );
	}
	m_dLikely.Resize ( ppLikely - m_dLikely.Begin () );
}

void Finder_c::Find ( const DocumentWords_c & tWords, int iFirstRow )
{
	m_pWords = &tWords;
	m_dLikely.Resize ( 0 );
	m_hSeen.clear ();
	tWords.ForEachTerm ( [this] ( uint64_t uTerm ) { AddLikely ( m_tQueries.Find ( uTerm ) ); } );
	// These are not listed under a word, so they are tried for each block.
	AddLikely ( m_tQueries.GetOthers () );

	// the queries lie all over the memory, which answers slowly, but many questions at once
	constexpr int64_t BLOCK = 256;
	for ( int64_t iFirst = 0; iFirst < m_dLikely.GetLength (); iFirst += BLOCK )
	{
		// Three passes over each block of queries: the first fetches the queries, the second what
		// their conditions need, and the third runs them.
		const VecTraits_T<const StoredQuery_t *> dBlock (
			m_dLikely.Begin () + iFirst, std::min ( BLOCK, m_dLikely.GetLength () - iFirst ) );
		for ( const StoredQuery_t * pQuery : dBlock )
		{
			__builtin_prefetch ( &pQuery->m_tWords );
			__builtin_prefetch ( &pQuery->m_tDesc.m_uQueryID );
		}
		for ( const StoredQuery_t * pQuery : dBlock )
			pQuery->m_tWords.Prefetch ();
		for ( const StoredQuery_t * pQuery : dBlock )
		{
			// The set is asked only for queries that several words can lead to, which would else
			// be found twice.
			if ( pQuery->m_bInSeveralLists && !m_hSeen.insert ( pQuery ).second )
				continue;
			// Bits count from the first row: bit 3 of the block that starts at row 128 is row 131.
			if ( const uint64_t uDocuments = pQuery->m_tWords.Run ( *this ) )
				m_dFound.Add ( { pQuery->m_tDesc.m_uQueryID, pQuery, iFirstRow, uDocuments } );
		}
	}
}

uint64_t Finder_c::Wildcard ( const char * sText )
{
	const auto [pTerms, bNew] = m_hWildcards.try_emplace ( vexFNV64 ( sText ) );
	std::vector<uint64_t> & dTerms = pTerms->second;
	// The segment is searched once for each text, and a text without any words is remembered too.
	if ( bNew )
		vexFindWildcardWords ( *m_tSegment.m_pStreams, m_tFormat, sText,
			[&dTerms] ( const RtWord_t & tWord ) { dTerms.push_back ( vexHashTerm ( tWord.GetText () ) ); } );
	uint64_t uDocuments = 0;
	// Words that this block lacks add nothing.
	for ( uint64_t uTerm : dTerms )
		uDocuments |= m_pWords->Find ( uTerm );
	return uDocuments;
}

KeptVector_T<Candidate_t> vexFindCandidates ( const QueryList_c & tQueries, const RtSegment_t & tSegment,
	const SegmentFormat_t & tFormat, bool bWildcards, int iThreads )
{
	const SegmentWords_t tWords ( tSegment, tFormat.m_iCheckpointStep, bWildcards );
	const std::vector<DocumentWords_c> & dBlocks = tWords.m_dBlocks;
	const int iBlocks = int ( dBlocks.size () );
	iThreads = vexCountThreads ( std::min ( iThreads, iBlocks ), iBlocks * tQueries.GetLength () / 32 );
	// Copies that share only what they read, so no locks are needed. They refer to tWords, which
	// must outlive them.
	std::vector<Finder_c> dFinders (
		size_t ( iThreads ), Finder_c ( tQueries.GetByWord (), tSegment, tFormat, tWords.m_tParts ) );
	// the first one works on this thread
	KeptVector_T<Candidate_t> dFound;
	KeptVector_T<const StoredQuery_t *> dLikely;
	// Lends its buffers to the first finder; the swap after the run brings them back with the
	// results.
	dFound.SwapData ( dFinders[0].m_dFound );
	dLikely.SwapData ( dFinders[0].m_dLikely );
	std::atomic<size_t> uNext{ 0 };
	vexRunThreads ( iThreads,
		[&] ( int iThread )
		{
			// The counter gives each block to one thread, and a slow block doesn't hold up the
			// others.
			for ( size_t i = uNext++; i < dBlocks.size (); i = uNext++ )
				dFinders[size_t ( iThread )].Find ( dBlocks[i], int ( i ) * DocumentWords_c::MAX_DOCUMENTS );
		} );

	dFound.SwapData ( dFinders[0].m_dFound );
	dLikely.SwapData ( dFinders[0].m_dLikely );
	int64_t iFound = dFound.GetLength ();
	// After the swap the first finder has only its empty vector again, so its results aren't added
	// twice.
	for ( const Finder_c & tFinder : dFinders )
		iFound += tFinder.m_dFound.GetLength ();
	dFound.Reserve ( iFound );
	for ( const Finder_c & tFinder : dFinders )
		dFound.Append ( tFinder.m_dFound );
	// Which thread took which block is chance; the sort hides it and puts the blocks of a query
	// side by side.
	std::sort ( dFound.begin (), dFound.end (),
		[] ( const Candidate_t & a, const Candidate_t & b )
		{ return a.m_uQueryID != b.m_uQueryID ? a.m_uQueryID < b.m_uQueryID : a.m_iFirstRow < b.m_iFirstRow; } );
	return dFound;
}
