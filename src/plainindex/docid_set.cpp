/*
 * Loads the ids of an attribute file into the store that Alloc() chooses, and tells whether an id
 * is among them. Init() takes the range from the first and last rows, makes room for it, then goes
 * back and adds the ids row by row. Contains() turns down ids outside the range before it looks
 * further.
 */
#include "plainindex/docid_set.h"

#include "base/reader.h"

#include <algorithm>

static uint64_t GetDocid ( CVexReader & tReader )
{
	// Two statements, so that the low half is certainly read first.
	uint64_t uLow = tReader.GetDword ();
	return uLow | uint64_t ( tReader.GetDword () ) << 32;
}

bool CVexDocidList::Alloc ( int64_t iRows, CVexString & sError )
{
	CVexString sAllocError;
	const uint64_t uWords = ( m_uMaxID - m_uMinID ) / 32 + 1;
	m_bArray = uint64_t ( iRows ) * sizeof ( uint64_t ) < uWords - 1;
	if ( m_bArray ? m_dDocid.Alloc ( iRows, sAllocError ) : m_tBits.Alloc ( m_uMinID, m_uMaxID, sAllocError ) )
		return true;
	return vexFail ( sError, "unable to allocate doc-id storage: %s", sAllocError.cstr () );
}

void CVexDocidList::Add ( int64_t iRow, uint64_t uDocid )
{
	if ( uDocid < m_uMinID || uDocid > m_uMaxID )
		return;
	if ( m_bArray )
		m_dDocid[iRow] = uDocid;
	else
		m_tBits.Add ( uDocid );
}

bool CVexDocidList::Init ( int iRowSize, int64_t iRows, CVexReader & tAttrs, CVexString & sError )
{
	if ( !iRows )
		return true;
	const int iAttrBytes = iRowSize * int ( sizeof ( uint32_t ) );
	tAttrs.SeekTo ( 0, 0 );
	const uint64_t uFirst = GetDocid ( tAttrs );
	// A row is an id and its attributes. With 3 attributes it has 20 bytes, and the tenth row
	// begins at 180.
	tAttrs.SeekTo ( ( iRows - 1 ) * ( iAttrBytes + int64_t ( sizeof ( uint64_t ) ) ), 0 );
	const uint64_t uLast = GetDocid ( tAttrs );
	tAttrs.SeekTo ( 0, 0 );
	// The range stays empty, from UINT64_MAX down to 0, so Contains() denies every id.
	if ( uLast < uFirst )
		return true;
	m_uMinID = uFirst;
	m_uMaxID = uLast;
	if ( !Alloc ( iRows, sError ) )
		return false;

	for ( int64_t i = 0; i < iRows && !tAttrs.IsError (); i++ )
	{
		Add ( i, GetDocid ( tAttrs ) );
		tAttrs.SkipBytes ( iAttrBytes );
	}
	if ( !tAttrs.IsError () )
		return true;
	vexFail ( sError, "unable to read attributes: %s", tAttrs.GetErrorMessage ().scstr () );
	tAttrs.ResetError ();
	return false;
}

bool CVexDocidList::Contains ( uint64_t uDocid ) const
{
	if ( uDocid < m_uMinID || uDocid > m_uMaxID )
		return false;
	if ( m_bArray )
		return std::binary_search ( m_dDocid.Begin (), m_dDocid.Begin () + m_dDocid.GetLength (), uDocid );
	return m_tBits.Has ( uDocid );
}
