// What a search notes for the query cache while it runs. Only slow answers are kept there, and to note one takes as
// long as to find it: no match can be left out. So a note ends as soon as the search is on the way to be fast. Some get
// slow nevertheless, as where short texts stand before long ones: the next such search notes all.

#pragma once

#include "match/query_cache_entry.h"

class CVexIndex;
class CVexQueryContext;
class IVexSchema;

class QcacheNote_c
{
public:
	/// Before the search. Without it nothing is noted.
	void Begin ( int64_t iIndexId );
	/// The answer must not be kept.
	void Forget ();

	/// Null when no more is noted.
	QcacheEntry_c * GetEntry () const { return m_pEntry.Ptr (); }
	/// Before so many matches go into the entry, the last of which has this id. False when they need not.
	bool Takes ( int64_t iMatches, uint64_t uLastDocid, const CVexQueryContext & tCtx, const CVexIndex & tIndex )
	{
		if ( m_pEntry && m_iMatches + iMatches >= FEW )
			Review ( iMatches, uLastDocid, tCtx, tIndex );
		m_iMatches += iMatches;
		return bool ( m_pEntry );
	}
	/// The same for who could leave some of them out; they are not counted yet.
	void Review ( int64_t iMatches, uint64_t uLastDocid, const CVexQueryContext & tCtx, const CVexIndex & tIndex );
	/// Hands the answer to the cache, if it is whole and was slow.
	void Finish (
		bool bWhole, const CVexQueryContext & tCtx, const IVexSchema & tSorterSchema, const CVexIndex & tIndex );

private:
	/// Are noted sooner than the clock is read.
	static constexpr int64_t FEW = 32;

	CVexRefcountedPtr<QcacheEntry_c> m_pEntry;
	int64_t m_iStart = 0;		///< 0 when the answer must not be kept
	int64_t m_iMatches = 0;		///< that were noted
	bool m_bAll = false;		///< such a search was slow without a note
	int64_t m_iTooFewBytes = 0; ///< that the cache has, but the answer needs more

	bool CanEnd (
		int64_t iMatches, uint64_t uLastDocid, const CVexQueryContext & tCtx, const CVexIndex & tIndex ) const;
};
