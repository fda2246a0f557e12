#include "base/json/json_tree.h"

#include <cstring>

static const cJSON * FindItem ( const cJSON * pNode, const char * sKey, bool bCaseSensitive )
{
	return bCaseSensitive ? cJSON_GetObjectItemCaseSensitive ( pNode, sKey ) : cJSON_GetObjectItem ( pNode, sKey );
}

/// Whether every member of a has an equal one in b.
static bool HasMembersOf ( const cJSON * a, const cJSON * b, bool bCaseSensitive )
{
	for ( const cJSON * pChild = a->m_pChild; pChild; pChild = pChild->m_pNext )
		if ( !cJSON_Compare ( pChild, FindItem ( b, pChild->m_sKey, bCaseSensitive ), bCaseSensitive ) )
			return false;
	return true;
}

/// The same the other way round, once it is known that b has the members of a: only repeated keys are left to compare.
/// Comparing all twice would take twice as long with each level.
static bool HasRepeatedMembersOf ( const cJSON * b, const cJSON * a, bool bCaseSensitive )
{
	for ( const cJSON * pChild = b->m_pChild; pChild; pChild = pChild->m_pNext )
	{
		const cJSON * pOther = FindItem ( a, pChild->m_sKey, bCaseSensitive );
		bool bFirst = FindItem ( b, pChild->m_sKey, bCaseSensitive ) == pChild;
		if ( bFirst ? !pOther : !cJSON_Compare ( pChild, pOther, bCaseSensitive ) )
			return false;
	}
	return true;
}

bool cJSON_Compare ( const cJSON * a, const cJSON * b, bool bCaseSensitive )
{
	if ( !a || !b || a->Type () != b->Type () || cJSON_IsInvalid ( a ) )
		return false;
	if ( a == b )
		return true;
	switch ( a->Type () )
	{
	case cJSON_False:
	case cJSON_True:
	case cJSON_NULL: return true;
	case cJSON_Number: return a->m_fValue == b->m_fValue;
	case cJSON_Integer: return a->m_iValue == b->m_iValue;
	case cJSON_String:
	case cJSON_Raw: return a->m_sValue && b->m_sValue && !strcmp ( a->m_sValue, b->m_sValue );
	case cJSON_Object: return HasMembersOf ( a, b, bCaseSensitive ) && HasRepeatedMembersOf ( b, a, bCaseSensitive );
	case cJSON_Array: break;
	default: return false;
	}
	const cJSON * pOther = b->m_pChild;
	for ( const cJSON * pChild = a->m_pChild; pChild; pChild = pChild->m_pNext )
	{
		if ( !cJSON_Compare ( pChild, pOther, bCaseSensitive ) )
			return false;
		pOther = pOther->m_pNext;
	}
	return !pOther;
}
