// The attributes of a schema whose rows hold an offset into a pool, in the order in which index files list them.

#pragma once

#include "index/packed_attrs.h"

/// First the lists of 32-bit values, then those of 64-bit ones: stored records have their lists in this order.
struct MvaAttrs_t
{
	vex::Vector_T<int> m_dAttrs; ///< indexes in the schema
	int m_iNarrow = 0;			 ///< how many hold 32-bit values

	explicit MvaAttrs_t ( const CVexSchema & tSchema )
	{
		Collect ( tSchema, VEX_ATTR_UINT32SET );
		m_iNarrow = GetLength ();
		Collect ( tSchema, VEX_ATTR_INT64SET );
	}
	int GetLength () const { return int ( m_dAttrs.GetLength () ); }
	bool IsWide ( int i ) const { return i >= m_iNarrow; }

private:
	void Collect ( const CVexSchema & tSchema, EVexAttr eType )
	{
		for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
			if ( tSchema.GetAttr ( i ).m_eAttrType == eType )
				m_dAttrs.Add ( i );
	}
};

/// Texts and JSON values, in schema order.
inline vex::Vector_T<int> vexStringAttrs ( const CVexSchema & tSchema )
{
	vex::Vector_T<int> dAttrs;
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		EVexAttr eType = tSchema.GetAttr ( i ).m_eAttrType;
		if ( eType == VEX_ATTR_STRING || eType == VEX_ATTR_JSON )
			dAttrs.Add ( i );
	}
	return dAttrs;
}

/// Whether the offsets into a pool of so many words need the bit that marks updated lists. Then there are none.
constexpr bool vexIsArenaProhibited ( int64_t iPoolWords )
{
	return iPoolWords > INT32_MAX;
}
