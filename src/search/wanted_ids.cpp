#include "search/wanted_ids.h"

#include "index/query.h"
#include "index/row_table.h"

#include <algorithm>
#include <functional>
#include <unordered_set>

WantedIds_c::WantedIds_c ( const CVexQuery & tQuery, const CVexMultiQueryArgs & tArgs )
	: m_bReverse ( tQuery.m_bReverseScan ),
	  m_bAsListed ( tQuery.m_dFilters.GetLength () == 1 && tQuery.m_dFilterTree.IsEmpty () &&
					tArgs.m_dKillList.IsEmpty () && tArgs.m_dDeadRows.IsEmpty () )
{
	if ( tQuery.m_dFilters.IsEmpty () )
		return; // nobody has looked whether the tree is sound
	if ( !tQuery.m_dFilterTree.IsEmpty () )
		AddRequired ( tQuery, int ( tQuery.m_dFilterTree.GetLength () ) - 1 );
	else
		for ( const CVexFilterSettings & tFilter : tQuery.m_dFilters )
			Add ( tFilter );
}

void WantedIds_c::AddRequired ( const CVexQuery & tQuery, int iNode )
{
	const FilterTreeItem_t & tNode = tQuery.m_dFilterTree[iNode];
	if ( tNode.m_iFilterItem >= 0 )
		Add ( tQuery.m_dFilters[tNode.m_iFilterItem] );
	else if ( !tNode.m_bOr )
	{
		AddRequired ( tQuery, tNode.m_iLeft );
		AddRequired ( tQuery, tNode.m_iRight );
	}
}

void WantedIds_c::Add ( const CVexFilterSettings & tFilter )
{
	if ( tFilter.m_eType == FILTER_INTVALUES && !tFilter.m_bExclude && tFilter.m_sAttrName == "@id" &&
		 ( !m_pIds || tFilter.GetValues ().GetLength () < m_pIds->GetValues ().GetLength () ) )
		m_pIds = &tFilter;
}

static int64_t CountBelow ( const RowTable_c & tRows, uint64_t uID )
{
	int64_t iFirst = 0;
	for ( int64_t iEnd = tRows.GetRows (); iFirst < iEnd; )
	{
		const int64_t iMiddle = iFirst + ( iEnd - iFirst ) / 2;
		if ( tRows.GetID ( iMiddle ) < uID )
			iFirst = iMiddle + 1;
		else
			iEnd = iMiddle;
	}
	return iFirst;
}

bool WantedIds_c::AreFew () const
{
	// of twice as many that lie close together, scans of small chunks take less time
	return m_pIds && m_pIds->GetValues ().GetLength () <= 128;
}

bool WantedIds_c::AreBetterFound ( const RowTable_c & tRows ) const
{
	if ( !m_pIds )
		return false;
	const VecTraits_T<const int64_t> dIds = m_pIds->GetValues ();
	const int64_t iIds = dIds.GetLength ();
	static constexpr int64_t FEW = 32; // are found sooner than it takes to tell
	if ( iIds <= FEW || ( m_bAsListed && ( m_bReverse || dIds[0] < 0 || !std::ranges::is_sorted ( dIds ) ) ) )
		return true;
	// a scan tests the rows from the least id to the greatest, each in a little less time than it takes to find one;
	// and it takes a while to pass over the others
	static constexpr int64_t ROWS_PASSED = 512;
	const auto [uLeast, uGreatest] = std::minmax ( { uint64_t ( dIds[0] ), uint64_t ( dIds.Last () ) } );
	return iIds + iIds / 4 <=
		   CountBelow ( tRows, uGreatest ) - CountBelow ( tRows, uLeast ) + tRows.GetRows () / ROWS_PASSED;
}

const vex::Vector_T<uint64_t> & WantedIds_c::Get ()
{
	if ( !m_dIds.IsEmpty () )
		return m_dIds;
	m_dIds.Reserve ( m_pIds->GetValues ().GetLength () );
	for ( const int64_t iID : m_pIds->GetValues () )
		m_dIds.Add ( uint64_t ( iID ) );
	if ( std::ranges::adjacent_find ( m_dIds, std::greater_equal () ) != m_dIds.end () )
		m_bAsListed ? DropRepeated () : m_dIds.Uniq ();
	if ( m_bReverse && !m_bAsListed )
		std::ranges::reverse ( m_dIds );
	return m_dIds;
}

void WantedIds_c::DropRepeated ()
{
	std::unordered_set<uint64_t> hSeen;
	int64_t iKept = 0;
	for ( const uint64_t uID : m_dIds )
		if ( hSeen.insert ( uID ).second )
			m_dIds[iKept++] = uID;
	m_dIds.Resize ( iKept );
}
