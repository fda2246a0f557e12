// With index_field_lengths the attributes of each document tell how many words its fields have.

#pragma once

#include "index/schema.h"

/// Their sums for each field; zeros without this setting.
class FieldLengths_c
{
public:
	explicit FieldLengths_c ( const CVexSchema & tSchema )
	{
		m_dSums.Resize ( tSchema.GetFieldsCount () );
		m_dSums.Fill ( 0 );
		const int iFirst = tSchema.GetAttrId_FirstFieldLen ();
		for ( int i = 0; iFirst >= 0 && i < tSchema.GetFieldsCount (); i++ )
			m_dLocators.Add ( tSchema.GetAttr ( iFirst + i ).m_tLocator );
	}
	/// The document id comes first in a row.
	void Add ( const uint32_t * pRow ) { Count ( pRow, 1 ); }
	void Subtract ( const uint32_t * pRow ) { Count ( pRow, -1 ); }

	vex::Vector_T<int64_t> m_dSums;

private:
	vex::Vector_T<CVexAttrLocator> m_dLocators;

	void Count ( const uint32_t * pRow, int iSign )
	{
		for ( int64_t i = 0; i < m_dLocators.GetLength (); i++ )
			m_dSums[i] += iSign * int64_t ( GetRowAttr ( vexRowAttrs ( pRow ), m_dLocators[i] ) );
	}
};
