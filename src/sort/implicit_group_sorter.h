// Aggregates without GROUP BY: all matches are one group, for which the smallest document id stands.

#pragma once

#include "sort/group_sorter.h"

class MatchDocidLt_fn : public MatchComparator_T<MatchDocidLt_fn>
{
public:
	static int64_t Rank ( const CVexMatch & tMatch, const CVexMatchComparatorState & )
	{
		// Turns the id's unsigned order round and into a signed one: id 1 gives INT64_MAX - 1 and
		// id 2 gives INT64_MAX - 2, so the smaller id ranks higher.
		return int64_t ( ~tMatch.m_uDocID ^ 1ull << 63 );
	}
	// Equal ranks mean equal ids here, so nothing is left to decide.
	static int64_t TieRank ( const CVexMatch &, const CVexMatchComparatorState & ) { return 0; }
	static bool IsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & )
	{
		return a.m_uDocID > b.m_uDocID;
	}
};

template <bool DISTINCT, bool NOTIFY>
class CVexImplicitGroupSorter final : public CVexKBufferGroupSorter<DISTINCT, NOTIFY>
{
public:
	explicit CVexImplicitGroupSorter ( const GroupSorterArgs_t & tArgs )
		: CVexImplicitGroupSorter ( tArgs, CVexRefcountedPtr<const IVexMatchComparator> ( new MatchDocidLt_fn ) )
	{
	}
	bool CanMulti () const override { return true; }

private:
	// The counted pointer is a parameter so that the comparator outlives the construction of the
	// base, which gets a plain reference to it.
	CVexImplicitGroupSorter (
		const GroupSorterArgs_t & tArgs, const CVexRefcountedPtr<const IVexMatchComparator> & pMatchComp )
		: CVexKBufferGroupSorter<DISTINCT, NOTIFY> ( { *pMatchComp, tArgs.m_fnSortGroups, 1, tArgs.m_tSettings } )
	{
		this->m_iMatchCapacity = 1;
	}
};
