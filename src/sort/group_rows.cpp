/*
 * Keeps each group as a doubly linked chain in arrays indexed by row, so that adding or dropping a
 * row changes a few indexes, while a hash leads from key to head.
 */
#include "sort/group_rows.h"

void GroupRows_c::Grow ( int iRows )
{
	for ( vex::Vector_T<int> * pArray : { &m_dHeads, &m_dFree, &m_dNext, &m_dPrevious, &m_dLast, &m_dLength } )
		pArray->Resize ( iRows );
	m_dKeys.Resize ( iRows );
	FreeFrom ( m_iUsed );
	m_hHeads = CVexFixedHash<int> ( iRows );
	ForgetHeads ( m_iHeads );
}

void GroupRows_c::FreeFrom ( int iRow )
{
	m_iUsed = iRow;
	// Stored backwards, because Take reads from the end of the free part: with 4 rows and iRow 1
	// the array begins 3, 2, 1, and row 1 goes next.
	for ( int i = iRow; i < GetSize (); i++ )
		m_dFree[GetSize () - 1 - i] = i;
}

void GroupRows_c::Clear ()
{
	FreeFrom ( 0 );
	ForgetHeads ( 0 );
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
	// OpenGroup sets no m_dPrevious, so a head that is alone must not come here.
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
	// The hash cannot remove single keys, so it is emptied and refilled from the heads that stay.
	m_hHeads.Reset ();
	for ( int iHead : GetHeads () )
		m_hHeads.Add ( iHead, m_dKeys[iHead] );
}
