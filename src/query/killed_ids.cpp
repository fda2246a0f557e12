#include "query/killed_ids.h"

#include "base/seek_near.h"

#include <algorithm>
#include <utility>

KilledIds_c::KilledIds_c ( const KillListVector & dLists, const KillListTrait_t & dDeadRows )
{
	const auto fnAdd = [this] ( const KillListTrait_t & dIds, bool bHaveRows )
	{
		if ( !dIds.IsEmpty () )
			m_dLists.push_back ( { dIds, dIds.begin (), bHaveRows } );
	};
	for ( const KillListTrait_t & dIds : dLists )
		fnAdd ( dIds, false );
	fnAdd ( dDeadRows, true );
}

/// The first one that is not below an id, which is sought from this one on in both directions.
static const uint64_t * SeekFrom ( const uint64_t * pNext, const KillListTrait_t & dIds, uint64_t uID )
{
	if ( pNext < dIds.end () && *pNext < uID )
		return pNext + vexSeekNear ( 1, dIds.end () - pNext, [=] ( int64_t i ) { return pNext[i] < uID; } );
	return pNext - vexSeekNear ( 0, pNext - dIds.begin (), [=] ( int64_t i ) { return pNext[-1 - i] >= uID; } );
}

bool KilledIds_c::Seek ( uint64_t uID )
{
	bool bHas = false;
	uint64_t uFirst = 0;
	uint64_t uNext = UINT64_MAX; // no document has that id
	for ( List_t & tList : m_dLists )
	{
		const uint64_t * pNext = SeekFrom ( tList.m_pNext, tList.m_dIds, uID );
		if ( pNext < tList.m_dIds.end () && *pNext == uID )
		{
			bHas = true;
			pNext++;
		}
		tList.m_pNext = pNext;
		if ( pNext > tList.m_dIds.begin () )
			uFirst = std::max ( uFirst, pNext[-1] + 1 );
		if ( pNext < tList.m_dIds.end () )
			uNext = std::min ( uNext, *pNext );
	}
	m_uFirst = uFirst;
	m_uOthers = std::max ( uNext, uFirst ) - uFirst; // damaged lists don't ascend
	return bHas;
}

int64_t KilledIds_c::CountAmong ( const RowTable_c & tRows )
{
	if ( IsEmpty () )
		return 0;
	for ( List_t & tList : m_dLists )
		tList.m_pNext = SeekFrom ( tList.m_pNext, tList.m_dIds, tRows.GetID ( 0 ) );
	const uint64_t uEnd = std::min ( tRows.GetID ( tRows.GetRows () - 1 ), UINT64_MAX - 1 ) + 1;
	if ( List_t & tList = m_dLists[0]; m_dLists.size () == 1 && tList.m_bHaveRows )
	{
		const uint64_t * const pFirst = std::exchange ( tList.m_pNext, SeekFrom ( tList.m_pNext, tList.m_dIds, uEnd ) );
		return tList.m_pNext - pFirst;
	}
	int64_t iRow = 0;
	for ( int64_t iKilled = 0;; )
	{
		// several lists may have it
		uint64_t uID = uEnd;
		for ( const List_t & tList : m_dLists )
			if ( tList.m_pNext < tList.m_dIds.end () )
				uID = std::min ( uID, *tList.m_pNext );
		if ( uID == uEnd )
			return iKilled;
		bool bHasRow = false;
		for ( List_t & tList : m_dLists )
			if ( tList.m_pNext < tList.m_dIds.end () && *tList.m_pNext == uID )
			{
				tList.m_pNext++;
				bHasRow |= tList.m_bHaveRows;
			}
		if ( !bHasRow )
		{
			// lists may have many ids for each row: to seek each takes longer than to pass all rows
			while ( tRows.GetID ( iRow ) < uID )
				iRow++;
			bHasRow = tRows.GetID ( iRow ) == uID;
		}
		iKilled += bHasRow;
	}
}
