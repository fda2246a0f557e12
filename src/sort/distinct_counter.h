// COUNT(DISTINCT): which values each group has seen. A match that stands for a whole group already brings a count of
// its own, and the greatest count of a value holds.

#pragma once

#include "sort/group_hash.h"

#include <map>
#include <vector>

/// Different values. Most groups of a large search have one or two and are soon gone, some have millions.
class DistinctValues_c
{
public:
	/// True for a value that is new.
	bool Add ( int64_t iValue )
	{
		if ( !iValue )
			return !std::exchange ( m_bHasZero, true );
		if ( m_iUsed <= FEW )
		{
			for ( int64_t i = 0; i < m_iUsed; i++ )
				if ( m_dFew[i] == iValue )
					return false;
			if ( m_iUsed < FEW )
			{
				m_dFew[m_iUsed++] = iValue;
				return true;
			}
		}
		if ( ( m_iUsed + 1 ) * 3 > m_dSlots.GetLength () * 2 ) [[unlikely]]
			Grow ();
		int64_t & iSlot = Slot ( iValue );
		if ( iSlot )
			return false;
		iSlot = iValue;
		m_iUsed++;
		return true;
	}

private:
	static constexpr int64_t FEW = 3;

	int64_t m_dFew[FEW];			   ///< the first values
	CVexFixedVector<int64_t> m_dSlots; ///< all, once there are more: a power of two; a value stands at its place or
									   ///< behind it, 0 where there is none
	int64_t m_iUsed = 0;
	bool m_bHasZero = false;

	int64_t & Slot ( int64_t iValue ) const
	{
		const uint64_t uMask = uint64_t ( m_dSlots.GetLength () - 1 );
		for ( uint64_t uPlace = vexMixKey ( uint64_t ( iValue ) );; uPlace++ )
		{
			int64_t & iSlot = m_dSlots[int64_t ( uPlace & uMask )];
			if ( !iSlot || iSlot == iValue )
				return iSlot;
		}
	}
	void Grow ();
};

/// Groups are named by the rows that stand for them.
class CVexUniqounter
{
public:
	void Add ( int iRow, int64_t iValue, int iCount )
	{
		if ( iRow >= int ( m_dGroups.size () ) ) [[unlikely]]
			m_dGroups.resize ( size_t ( iRow ) + 1 );
		Group_t & tGroup = m_dGroups[size_t ( iRow )];
		const bool bNew = tGroup.m_tValues.Add ( iValue );
		if ( iCount == 1 && m_dCounts.empty () ) [[likely]]
			tGroup.m_iCount += bNew;
		else
			tGroup.m_iCount += TakeCount ( { iRow, iValue }, iCount, bNew );
	}
	/// The sum over the group's values.
	int64_t GetCount ( int iRow ) const { return m_dGroups[size_t ( iRow )].m_iCount; }

	/// The group is gone.
	void Forget ( int iRow );
	void Reset () { *this = CVexUniqounter (); }

private:
	struct Group_t
	{
		DistinctValues_c m_tValues;
		int64_t m_iCount = 0;
	};
	using Value_t = std::pair<int, int64_t>;

	std::vector<Group_t> m_dGroups;	  ///< by row
	std::map<Value_t, int> m_dCounts; ///< of values in rows; those that are missing count 1

	/// By how much the sum grows.
	int TakeCount ( const Value_t & tValue, int iCount, bool bNew );
};
