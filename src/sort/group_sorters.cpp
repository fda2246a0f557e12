/*
 * Builds the sorter for a grouped query from runtime settings. CreateGroupSorter looks up a
 * comparator for matches and a sort function for groups, packs both into the arguments and turns
 * the distinct and notify flags into template parameters of Create, which picks the class. A null
 * from either lookup or from Create reaches the caller as null.
 */
#include "sort/group_sorters.h"

#include "sort/implicit_group_sorter.h"
#include "sort/multi_value_grouping.h"

static CVexRefcountedPtr<const IVexMatchComparator> CreateComparator ( EVexSortFunc eFunc )
{
	auto fnNew = [] ( const IVexMatchComparator * pComp )
	{ return CVexRefcountedPtr<const IVexMatchComparator> ( pComp ); };
	switch ( eFunc )
	{
	case FUNC_REL_DESC: return fnNew ( new MatchRelevanceLt_fn );
	case FUNC_ATTR_DESC: return fnNew ( new MatchAttrLt_fn );
	case FUNC_ATTR_ASC: return fnNew ( new MatchAttrGt_fn );
	case FUNC_TIMESEGS: return fnNew ( new MatchTimeSegments_fn );
	case FUNC_GENERIC2: return fnNew ( new MatchGeneric2_fn );
	case FUNC_GENERIC3: return fnNew ( new MatchGeneric3_fn );
	case FUNC_GENERIC4: return fnNew ( new MatchGeneric4_fn );
	case FUNC_GENERIC5: return fnNew ( new MatchGeneric5_fn );
	case FUNC_EXPR: return fnNew ( new MatchExpr_fn );
	}
	return {};
}

static GroupSort_fn GetGroupSort ( EVexSortFunc eFunc )
{
	// Groups take only the generic orders: FUNC_EXPR, say, yields a comparator for matches above
	// but null here, which makes CreateGroupSorter return null.
	switch ( eFunc )
	{
	case FUNC_GENERIC2: return vexSortGroups<MatchGeneric2_fn>;
	case FUNC_GENERIC3: return vexSortGroups<MatchGeneric3_fn>;
	case FUNC_GENERIC4: return vexSortGroups<MatchGeneric4_fn>;
	case FUNC_GENERIC5: return vexSortGroups<MatchGeneric5_fn>;
	default: return nullptr;
	}
}

template <bool DISTINCT, bool NOTIFY> static IVexMatchSorter * Create ( const GroupSorterArgs_t & tArgs )
{
	const CVexGroupSorterSettings & tSettings = tArgs.m_tSettings;
	// The order of these tests decides when several flags are set: implicit wins over JSON, and
	// JSON over MVA. JSON groups hold one match each, so a larger count per group gives null.
	if ( tSettings.m_bImplicit )
		return new CVexImplicitGroupSorter<DISTINCT, NOTIFY> ( tArgs );
	if ( tSettings.m_bJson )
		return tArgs.m_iPerGroup > 1 ? nullptr : new CVexKBufferJsonGroupSorter<DISTINCT, NOTIFY> ( tArgs );
	if ( tSettings.m_bMVA )
		return new MvaGroupSorter_c<DISTINCT, NOTIFY> ( tArgs );
	return new CVexKBufferGroupSorter<DISTINCT, NOTIFY> ( tArgs );
}

IVexMatchSorter * CreateGroupSorter ( EVexSortFunc eMatchFunc, EVexSortFunc eGroupFunc, int iMaxMatches, int iPerGroup,
	const CVexGroupSorterSettings & tSettings, bool bNotify )
{
	const auto pMatchComp = CreateComparator ( eMatchFunc );
	const GroupSort_fn fnSortGroups = GetGroupSort ( eGroupFunc );
	if ( !pMatchComp || !fnSortGroups )
		return nullptr;
	// A count per group of 0 or less is taken as 1.
	const GroupSorterArgs_t tArgs = { *pMatchComp, fnSortGroups, iMaxMatches, tSettings, std::max ( iPerGroup, 1 ) };
	if ( tSettings.m_bDistinct )
		return bNotify ? Create<true, true> ( tArgs ) : Create<true, false> ( tArgs );
	return bNotify ? Create<false, true> ( tArgs ) : Create<false, false> ( tArgs );
}
