// COUNT(DISTINCT): which values each group has seen. A match that stands for a whole group already brings a count of
// its own, and the greatest count of a value holds.

#pragma once

#include "sort/group_hash.h"

#include <map>
#include <memory>
#include <vector>

/// Different values other than 0, which marks free slots.
template <typename VALUE> class ValueTable_T
{
public:
	/// True for a value that is new.
	bool Add ( VALUE tValue )
	{
		if ( ( m_iUsed + 1 ) * 3 > m_dSlots.GetLength () * 2 ) [[unlikely]]
			Grow ();
		VALUE & tSlot = Slot ( tValue );
		if ( tSlot )
			return false;
		tSlot = tValue;
		m_iUsed++;
		return true;
	}

private:
	CVexFixedVector<VALUE> m_dSlots; ///< a power of two; a value stands at its place or behind it
	int64_t m_iUsed = 0;

	VALUE & Slot ( VALUE tValue ) const
	{
		const uint64_t uMask = uint64_t ( m_dSlots.GetLength () - 1 );
		for ( uint64_t uPlace = vexMixKey ( uint64_t ( tValue ) );; uPlace++ )
		{
			VALUE & tSlot = m_dSlots[int64_t ( uPlace & uMask )];
			if ( !tSlot || tSlot == tValue )
				return tSlot;
		}
	}
	[[gnu::noinline]] void Grow ()
	{
		CVexFixedVector<VALUE> dOld ( std::max<int64_t> ( 16, m_dSlots.GetLength () * 2 ) );
		dOld.Fill ( 0 );
		dOld.SwapData ( m_dSlots );
		for ( VALUE tValue : dOld )
			if ( tValue )
				Slot ( tValue ) = tValue;
	}
};

/// Of one group. Most groups of a large search have one or two values and are soon gone, some have millions.
class DistinctValues_c
{
public:
	/// True for a value that is new.
	bool Add ( int64_t iValue )
	{
		if ( !iValue )
			return !std::exchange ( m_bHasZero, true );
		if ( m_iFew <= FEW )
		{
			for ( int i = 0; i < m_iFew; i++ )
				if ( m_dFew[i] == iValue )
					return false;
			if ( m_iFew < FEW )
			{
				m_dFew[m_iFew++] = iValue;
				return true;
			}
			for ( int64_t iFirst : m_dFew )
				AddToTable ( iFirst );
			m_iFew++;
		}
		return AddToTable ( iValue );
	}

private:
	static constexpr int FEW = 2; ///< most groups of many have no more, and need no table then

	int64_t m_dFew[FEW]; ///< the first values; once there are more, tables have all of them
	int m_iFew = 0;		 ///< FEW + 1 from then on
	bool m_bHasZero = false;
	ValueTable_T<uint32_t> m_tNarrow; ///< takes half of the memory, and most values fit
	std::unique_ptr<ValueTable_T<uint64_t>> m_pWide;

	bool AddToTable ( int64_t iValue )
	{
		const uint64_t uValue = uint64_t ( iValue );
		if ( uValue <= UINT32_MAX )
			return m_tNarrow.Add ( uint32_t ( uValue ) );
		if ( !m_pWide )
			m_pWide = std::make_unique<ValueTable_T<uint64_t>> ();
		return m_pWide->Add ( uValue );
	}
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
