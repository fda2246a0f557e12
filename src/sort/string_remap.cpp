/*
 * Pairs the locator of each text in the result with that of the sorter's column that points at it.
 */
#include "sort/string_remap.h"

#include <string_view>

bool vexSortGetStringRemap (
	const IVexSchema & tSorterSchema, const IVexSchema & tResultSchema, vex::Vector_T<VexStringSorterRemap_t> & dRemap )
{
	static constexpr std::string_view sPrefix = "@int_str2ptr_";
	dRemap.Reset ();
	for ( int i = 0; i < tSorterSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tCol = tSorterSchema.GetAttr ( i );
		if ( !tCol.m_sName.Begins ( sPrefix.data () ) || tCol.m_eAttrType == VEX_ATTR_STRINGPTR )
			continue;
		// Skips the 13 characters of the prefix, so "@int_str2ptr_name" looks for "name"; a text
		// that the result lacks gives no pair.
		if ( const CVexColumnInfo * pText = tResultSchema.GetAttr ( tCol.m_sName.cstr () + sPrefix.size () ) )
			dRemap.Add ( { pText->m_tLocator, tCol.m_tLocator } );
	}
	return !dRemap.IsEmpty ();
}
