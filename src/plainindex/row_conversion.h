// Copies rows from one schema to another. Columns are found by their names, wherever they lie.

#pragma once

#include "index/schema.h"

class RowConversion_c
{
public:
	RowConversion_c ( const CVexSchema & tOld, const CVexSchema & tNew )
		: m_iOldStride ( tOld.GetStride () ), m_dRow ( tNew.GetStride () )
	{
		for ( int i = 0; i < tOld.GetAttrsCount (); i++ )
			if ( const CVexColumnInfo * pNew = FindSame ( tOld.GetAttr ( i ), tNew ) )
				m_dAttrs.Add ( { tOld.GetAttr ( i ).m_tLocator, pNew->m_tLocator } );
	}
	/// The column of the other schema that takes the values of this one; null when there is none.
	static const CVexColumnInfo * FindSame ( const CVexColumnInfo & tAttr, const CVexSchema & tOther )
	{
		const CVexColumnInfo * pFound = tOther.GetAttr ( tAttr.m_sName.cstr () );
		const bool bSame = pFound && pFound->m_eAttrType == tAttr.m_eAttrType &&
						   pFound->m_tLocator.m_iBitCount == tAttr.m_tLocator.m_iBitCount;
		return bSame ? pFound : nullptr;
	}

	/// The row stays as it is until the next call. What the old schema lacks is 0.
	uint32_t * Convert ( const uint32_t * pRow )
	{
		m_dRow.Fill ( 0 );
		std::copy_n ( pRow, ROW_ID_WORDS, m_dRow.begin () );
		for ( const auto & [tOld, tNew] : m_dAttrs )
			vexSetRowAttr ( vexRowAttrs ( m_dRow.Begin () ), tNew, GetRowAttr ( vexRowAttrs ( pRow ), tOld ) );
		return m_dRow.Begin ();
	}
	int GetOldStride () const { return m_iOldStride; }
	int GetNewStride () const { return int ( m_dRow.GetLength () ); }

private:
	const int m_iOldStride;
	CVexFixedVector<uint32_t> m_dRow;
	vex::Vector_T<std::pair<CVexAttrLocator, CVexAttrLocator>> m_dAttrs;
};
