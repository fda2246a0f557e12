// Tells of single documents whether other indexes hide them: for scans and whoever has ids. Words have whole chunks of
// documents, see KilledDocs_c.

#pragma once

#include "index/query.h"
#include "index/row_table.h"

#include <vector>

/// Remembers where in the lists the last id was sought: ids mostly come in one direction, so the next place is near.
class KilledIds_c
{
public:
	/// The ids of the lists must stay where they are; those of the last one all have rows.
	explicit KilledIds_c ( const KillListVector & dLists, const KillListTrait_t & dDeadRows = {} );

	bool IsEmpty () const { return m_dLists.empty (); }
	/// A single branch for most ids, which is only guessed wrong where one is hidden.
	bool Has ( uint64_t uID ) { return uID - m_uFirst >= m_uOthers && Seek ( uID ); }
	/// The number of rows that are hidden. There are some rows.
	int64_t CountAmong ( const RowTable_c & tRows );

private:
	struct List_t
	{
		KillListTrait_t m_dIds;
		const uint64_t * m_pNext; ///< the first one behind the last id
		bool m_bHaveRows;
	};
	std::vector<List_t> m_dLists;
	// No list has any of so many ids from this one on.
	uint64_t m_uFirst = 0;
	uint64_t m_uOthers = 0;

	bool Seek ( uint64_t uID );
};
