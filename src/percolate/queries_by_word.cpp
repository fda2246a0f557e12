/*
 * Files each stored query under words of which a matching document must have at least one, so that
 * a document's words lead to the queries worth trying. Add and Remove both run the query's word
 * condition, Add through Needs_c to choose the lists and Remove through Terms_c to find them
 * again. The two must agree on when no word is needed, since such queries lie under NO_WORD. Lists
 * are kept in order of query ids, which the binary search in FindPlace relies on.
 */
#include "percolate/queries_by_word.h"

#include "base/wildcard.h"
#include "percolate/document_words.h"
#include "percolate/parsed_query.h"

#include <algorithm>
#include <vector>

/// Calculates what a match needs.
class QueriesByWord_c::Needs_c
{
public:
	struct Set_t
	{
		std::vector<uint64_t> m_dTerms; ///< one of these words; none when nobody knows
		size_t m_uQueries = 0;			///< in their lists
		std::vector<uint32_t> m_dKeys;	///< all of these
	};

	explicit Needs_c ( const QueriesByWord_c & tLists ) : m_tLists ( tLists ) {}

	Set_t All () const { return {}; }
	Set_t Word ( uint64_t uTerm ) const
	{
		const List_t * pList = m_tLists.Find ( uTerm );
		return { { uTerm }, pList ? size_t ( pList->GetLength () ) : 0, { KeyMap_c::TermKey ( uTerm ) } };
	}
	// The words are not known here, but the longest plain part still gives a key to check.
	Set_t Wildcard ( const char * sText ) const
	{
		return { {}, 0, { KeyMap_c::PartKey ( vexLongestPlainPart ( sText ) ) } };
	}
	// Either side's words would do, so the side with fewer queries wins: 500 on the left and 20 on
	// the right gives the right. A side without words loses to one that has them. The keys of both
	// sides hold in any case.
	Set_t And ( Set_t tLeft, Set_t tRight ) const
	{
		const bool bRight =
			tLeft.m_dTerms.empty () || ( !tRight.m_dTerms.empty () && tRight.m_uQueries < tLeft.m_uQueries );
		Set_t & tBest = bRight ? tRight : tLeft;
		const std::vector<uint32_t> & dOther = ( bRight ? tLeft : tRight ).m_dKeys;
		tBest.m_dKeys.insert ( tBest.m_dKeys.end (), dOther.begin (), dOther.end () );
		return std::move ( tBest );
	}
	// A match may come from either side, so the words of both are needed, and if one side has
	// none, nothing can be demanded. No key is sure to be present any more.
	Set_t Or ( Set_t tLeft, const Set_t & tRight ) const
	{
		if ( tLeft.m_dTerms.empty () || tRight.m_dTerms.empty () )
			return {};
		tLeft.m_dTerms.insert ( tLeft.m_dTerms.end (), tRight.m_dTerms.begin (), tRight.m_dTerms.end () );
		tLeft.m_uQueries += tRight.m_uQueries;
		tLeft.m_dKeys.clear ();
		return tLeft;
	}
	Set_t AndNot ( Set_t tLeft, const Set_t & ) const { return tLeft; }

private:
	const QueriesByWord_c & m_tLists;
};

/// Lists the words of a condition, and tells whether a match needs one of them.
class QueriesByWord_c::Terms_c
{
public:
	using Set_t = bool;
	// Holds words of all branches, not just those that Add chose: the choice in Needs_c::And hung
	// on list lengths that may have changed since.
	std::vector<uint64_t> m_dTerms;

	bool All () const { return false; }
	bool Word ( uint64_t uTerm )
	{
		m_dTerms.push_back ( uTerm );
		return true;
	}
	bool Wildcard ( const char * ) const { return false; }
	bool And ( bool bLeft, bool bRight ) const { return bLeft || bRight; }
	bool Or ( bool bLeft, bool bRight ) const { return bLeft && bRight; }
	bool AndNot ( bool bLeft, bool ) const { return bLeft; }
};

static QueriesByWord_c::Entry_t * FindPlace (
	QueriesByWord_c::Entry_t * pFirst, QueriesByWord_c::Entry_t * pEnd, const StoredQuery_t & tQuery )
{
	return std::lower_bound ( pFirst, pEnd, tQuery.m_tDesc.m_uQueryID,
		[] ( const QueriesByWord_c::Entry_t & tEntry, uint64_t uID )
		{ return tEntry.m_pQuery->m_tDesc.m_uQueryID < uID; } );
}

void QueriesByWord_c::Add ( StoredQuery_t & tQuery )
{
	Needs_c tNeeds ( *this );
	Needs_c::Set_t tNeeded = tQuery.m_tWords.Run ( tNeeds );
	std::vector<uint64_t> & dTerms = tNeeded.m_dTerms;
	std::sort ( dTerms.begin (), dTerms.end () );
	dTerms.erase ( std::unique ( dTerms.begin (), dTerms.end () ), dTerms.end () );
	if ( dTerms.empty () )
		dTerms.push_back ( NO_WORD );
	tQuery.m_bInSeveralLists = dTerms.size () > 1;
	for ( uint64_t uTerm : dTerms )
	{
		// Up to two keys besides the word's own, which says nothing new within its own list.
		// Places without a key stay 0.
		Entry_t tEntry{ &tQuery, { 0, 0 } };
		int iKeys = 0;
		for ( uint32_t uKey : tNeeded.m_dKeys )
			if ( uKey != KeyMap_c::TermKey ( uTerm ) && iKeys < 2 )
				tEntry.m_dKeys[iKeys++] = uKey;
		List_t & tList = m_hLists[uTerm];
		// most are the newest
		const bool bLast = tList.IsEmpty () || tList.Last ().m_pQuery->m_tDesc.m_uQueryID < tQuery.m_tDesc.m_uQueryID;
		tList.Insert (
			bLast ? tList.GetLength () : FindPlace ( tList.begin (), tList.end (), tQuery ) - tList.begin (), tEntry );
	}
}

// The queries must come in rising order of ids, because the search in each list only moves
// forward.
void QueriesByWord_c::Remove ( VecTraits_T<StoredQuery_t * const> dQueries )
{
	// each list is passed through once, however many of its queries go
	struct Listed_t
	{
		uint64_t m_uTerm;
		const StoredQuery_t * m_pQuery;
	};
	std::vector<Listed_t> dListed;
	Terms_c tTerms;
	for ( const StoredQuery_t * pQuery : dQueries )
	{
		tTerms.m_dTerms.clear ();
		// Even if some words were collected, as for one word or a wildcard, the query lies under
		// NO_WORD alone.
		if ( !pQuery->m_tWords.Run ( tTerms ) )
			tTerms.m_dTerms = { NO_WORD };
		for ( uint64_t uTerm : tTerms.m_dTerms )
			dListed.push_back ( { uTerm, pQuery } );
	}
	// A stable sort keeps the caller's order of queries within each word.
	std::stable_sort ( dListed.begin (), dListed.end (),
		[] ( const Listed_t & a, const Listed_t & b ) { return a.m_uTerm < b.m_uTerm; } );

	for ( auto pListed = dListed.begin (); pListed != dListed.end (); )
	{
		const uint64_t uTerm = pListed->m_uTerm;
		const auto tFound = m_hLists.find ( uTerm );
		// Lets the loop below step over the queries of a word that has no list.
		List_t tNone;
		List_t & tList = tFound == m_hLists.end () ? tNone : tFound->second;
		Entry_t * pFrom = tList.begin ();
		Entry_t * pKept = nullptr;
		for ( ; pListed != dListed.end () && pListed->m_uTerm == uTerm; pListed++ )
		{
			Entry_t * pEntry = FindPlace ( pFrom, tList.end (), *pListed->m_pQuery );
			// Expected for words that Add did not choose, and for a word that the condition names
			// twice.
			if ( pEntry == tList.end () || pEntry->m_pQuery != pListed->m_pQuery )
				continue;
			// Closes the gaps in one pass. To take B and D out of A B C D E, pKept starts at B; at
			// D, C moves to B's place; after the loop E follows it, and the length becomes 3.
			pKept = pKept ? std::move ( pFrom, pEntry, pKept ) : pEntry;
			pFrom = pEntry + 1;
		}
		if ( pKept )
			tList.Resize ( std::move ( pFrom, tList.end (), pKept ) - tList.begin () );
		if ( tList.IsEmpty () && tFound != m_hLists.end () )
			m_hLists.erase ( tFound );
	}
}
