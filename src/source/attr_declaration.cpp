/*
 * Turns a declaration such as "gid:8" into a column; a width that is refused gives a warning and
 * leaves the locator unchanged.
 */
#include "source/attr_declaration.h"

#include "base/log.h"

CVexColumnInfo vexParseAttr ( const CVexString & sValue, EVexAttr eType, const char * sWarnPrefix )
{
	const std::string_view sWhole = sValue.View ();
	const size_t uColon = sWhole.find ( ':' );
	CVexColumnInfo tAttr ( CVexString ( sWhole.substr ( 0, uColon ) ).cstr (), eType );
	// Without digits behind the colon strtol() gives 0, so "gid:" ends in the warning about an
	// invalid bitcount.
	if ( uColon != std::string_view::npos )
		vexSetBitCount ( tAttr, strtol ( sValue.cstr () + uColon + 1, nullptr, 10 ), sWarnPrefix );
	return tAttr;
}

void vexSetBitCount ( CVexColumnInfo & tAttr, int64_t iBits, const char * sWarnPrefix )
{
	// The type comes first: a float declared with 8 bits is told about its type.
	if ( tAttr.m_eAttrType != VEX_ATTR_INTEGER )
		vexWarn (
			"%sattribute '%s': bitcount is only supported for integer types", sWarnPrefix, tAttr.m_sName.scstr () );
	else if ( iBits < 1 || iBits > 32 )
		vexWarn ( "%sattribute '%s': invalid bitcount=%d (bitcount ignored)", sWarnPrefix, tAttr.m_sName.scstr (),
			int ( iBits ) );
	else
		tAttr.m_tLocator.m_iBitCount = int ( iBits );
}
