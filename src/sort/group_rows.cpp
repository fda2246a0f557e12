#include "sort/group_rows.h"

GroupRows_c::GroupRows_c ( int iRows )
	: m_hHeads ( iRows ), m_dHeads ( iRows ), m_dFree ( iRows ), m_dNext ( iRows ), m_dPrevious ( iRows ),
	  m_dLast ( iRows ), m_dLength ( iRows ), m_dKeys ( iRows )
{
	Clear ();
}

void GroupRows_c::Clear ()
{
	m_iUsed = m_iHeads = 0;
	m_hHeads.Reset ();
	for ( int i = 0; i < GetSize (); i++ )
		m_dFree[i] = GetSize () - 1 - i;
}

int GroupRows_c::OpenGroup ( uint64_t uKey )
{
	const int iHead = Take ();
	m_dHeads[m_iHeads++] = iHead;
	m_dNext[iHead] = -1;
	m_dLast[iHead] = iHead;
	m_dLength[iHead] = 1;
	m_dKeys[iHead] = uKey;
	m_hHeads.Add ( iHead, uKey );
	return iHead;
}

int GroupRows_c::InsertBehind ( int iRow, int iHead )
{
	const int iNew = Take ();
	const int iNext = std::exchange ( m_dNext[iRow], iNew );
	m_dNext[iNew] = iNext;
	m_dPrevious[iNew] = iRow;
	( iNext < 0 ? m_dLast[iHead] : m_dPrevious[iNext] ) = iNew;
	m_dLength[iHead]++;
	return iNew;
}

int GroupRows_c::DropLast ( int iHead )
{
	const int iRow = m_dLast[iHead];
	m_dLast[iHead] = m_dPrevious[iRow];
	m_dNext[m_dLast[iHead]] = -1;
	m_dLength[iHead]--;
	Free ( iRow );
	return iRow;
}

void GroupRows_c::ForgetHeads ( int iKept )
{
	m_iHeads = iKept;
	m_hHeads.Reset ();
	for ( int iHead : GetHeads () )
		m_hHeads.Add ( iHead, m_dKeys[iHead] );
}
