// The rows of a group sorter: which are free, and which belong to which group.
//
// The rows of a group form a chain, the best match first. That row, the head, stands for the group and never changes
// its number.

#pragma once

#include "sort/group_hash.h"

#include <utility>

class GroupRows_c
{
public:
	explicit GroupRows_c ( int iRows ) { Grow ( iRows ); }

	/// When all rows are used. The new ones are used in their order, behind those that come free.
	void Grow ( int iRows );

	/// Frees all rows.
	void Clear ();
	int GetUsed () const { return m_iUsed; }
	bool IsFull () const { return m_iUsed == GetSize (); }
	VecTraits_T<const int> GetFree () const { return { m_dFree.Begin (), GetSize () - m_iUsed }; }

	/// In the order in which the groups came, or in which the caller has sorted them since.
	VecTraits_T<int> GetHeads () const { return { m_dHeads.Begin (), m_iHeads }; }
	/// Null for a group that there is not.
	const int * FindHead ( uint64_t uKey ) const { return m_hHeads.Find ( uKey ); }
	uint64_t GetKey ( int iHead ) const { return m_dKeys[iHead]; }
	int GetLength ( int iHead ) const { return m_dLength[iHead]; }
	int GetLast ( int iHead ) const { return m_dLast[iHead]; }
	/// -1 behind the last row.
	int GetNext ( int iRow ) const { return m_dNext[iRow]; }

	// Both take a free row and return it. There must be one.
	int OpenGroup ( uint64_t uKey );
	int InsertBehind ( int iRow, int iHead );
	/// Frees the last row of a group that has others, and returns it.
	int DropLast ( int iHead );
	/// Keeps the first groups with iRows rows in all; the last of them may lose its last rows. Calls fnDrop ( row ) for
	/// each row that goes.
	template <typename DROP> void Cut ( int iRows, DROP && fnDrop )
	{
		int iKept = 0;
		for ( int iHead : GetHeads () )
		{
			while ( m_dLength[iHead] > std::max ( iRows, 1 ) )
				fnDrop ( DropLast ( iHead ) );
			if ( iRows )
			{
				iKept++;
				iRows -= m_dLength[iHead];
				continue;
			}
			Free ( iHead );
			fnDrop ( iHead );
		}
		ForgetHeads ( iKept );
	}

private:
	CVexFixedHash<int> m_hHeads{ 0 }; ///< by key
	vex::Vector_T<int> m_dHeads;
	int m_iHeads = 0;
	vex::Vector_T<int> m_dFree; ///< all but the m_iUsed last
	int m_iUsed = 0;
	// by row; the last three of heads only
	vex::Vector_T<int> m_dNext;
	vex::Vector_T<int> m_dPrevious;
	vex::Vector_T<int> m_dLast;
	vex::Vector_T<int> m_dLength;
	vex::Vector_T<uint64_t> m_dKeys;

	int GetSize () const { return int ( m_dFree.GetLength () ); }
	int Take () { return m_dFree[GetSize () - ++m_iUsed]; }
	void Free ( int iRow ) { m_dFree[GetSize () - m_iUsed--] = iRow; }
	void FreeFrom ( int iRow );
	/// All but the first iKept.
	void ForgetHeads ( int iKept );
};
