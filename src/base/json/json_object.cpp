/*
 * Wraps cJSON nodes in handles that either own their tree or borrow a node from another one.
 * Adding a value hands its node to the parent, while lookups return borrowed handles that must not
 * outlive the tree. The typed getters pass through GetTyped and put their complaint into sError.
 * The Fetch methods take an empty sError as success when no item came back, so callers must start
 * with an empty one.
 */
#include "base/json/json_object.h"

#include "base/json/bson_writer.h"

#include <algorithm>

JsonObj_c::JsonObj_c ( bool bArray ) : m_pRoot ( bArray ? cJSON_CreateArray () : cJSON_CreateObject () ) {}

JsonObj_c::JsonObj_c ( const char * sText ) : m_pRoot ( cJSON_Parse ( sText ) ) {}

JsonObj_c::~JsonObj_c ()
{
	if ( m_bOwner )
		cJSON_Delete ( m_pRoot );
}

JsonObj_c & JsonObj_c::operator= ( JsonObj_c && rhs ) noexcept
{
	// Without this, assigning a tree to itself would delete it and then keep the dead pointer.
	if ( this == &rhs )
		return *this;
	if ( m_bOwner )
		cJSON_Delete ( m_pRoot );
	m_bOwner = rhs.m_bOwner;
	// Leak empties rhs, so its destructor has no tree left to delete even though its owner flag
	// stays set.
	m_pRoot = rhs.Leak ();
	return *this;
}

cJSON * JsonObj_c::Leak ()
{
	// Clears the pointer but not m_bOwner, which AddItem still reads afterwards.
	return std::exchange ( m_pRoot, nullptr );
}

/// Takes over the node, also when there is nothing to add it to.
void JsonObj_c::AddNode ( const char * sName, cJSON * pNode )
{
	if ( !m_pRoot )
		cJSON_Delete ( pNode );
	else if ( sName )
		cJSON_AddItemToObject ( m_pRoot, sName, pNode );
	else
		cJSON_AddItemToArray ( m_pRoot, pNode );
}

void JsonObj_c::AddStr ( const char * sName, const char * sValue )
{
	AddNode ( sName, cJSON_CreateString ( sValue ) );
}

void JsonObj_c::AddNum ( const char * sName, int64_t iValue )
{
	double fValue = double ( iValue );
	// 9007199254740993 becomes 9007199254740992 as a double, so it is kept as an integer node. The
	// limit is tested first because INT64_MAX rounds up to 2^63, which cannot be cast back.
	bool bExact = fValue < 0x1p63 && int64_t ( fValue ) == iValue;
	AddNode ( sName, bExact ? cJSON_CreateNumber ( fValue ) : cJSON_CreateInteger ( iValue ) );
}

void JsonObj_c::AddBool ( const char * sName, bool bValue )
{
	AddNode ( sName, cJSON_CreateBool ( bValue ) );
}

void JsonObj_c::AddItem ( const char * sName, JsonObj_c & tChild )
{
	// a borrowed node stays in its own tree
	cJSON * pNode = tChild.Leak ();
	// An owned tree is moved in and a borrowed one is copied with all its children. The child
	// handle is empty afterwards in both cases.
	AddNode ( sName, tChild.m_bOwner ? pNode : cJSON_Duplicate ( pNode, true ) );
}

void JsonObj_c::AddItem ( JsonObj_c & tChild )
{
	// A null name makes AddNode append to an array, so this tree must be one.
	AddItem ( nullptr, tChild );
}

void JsonObj_c::DelItem ( const char * sName )
{
	// Handles borrowed from the deleted member must not be used after this.
	cJSON_DeleteItemFromObject ( m_pRoot, sName );
}

void JsonObj_c::CreateStr ( const CVexString & sValue )
{
	*this = JsonObj_c ( cJSON_CreateString ( sValue.scstr () ) );
}

JsonObj_c JsonObj_c::GetChild ( const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	JsonObj_c tChild = GetItem ( sName );
	if ( !tChild && !bIgnoreMissing )
		vexFail ( sError, "\"%s\" property missing", sName );
	return tChild;
}

JsonObj_c JsonObj_c::GetTyped ( const char * sName, bool ( *fnIsType ) ( const cJSON * ), const char * sType,
	CVexString & sError, bool bIgnoreMissing ) const
{
	JsonObj_c tChild = GetChild ( sName, sError, bIgnoreMissing );
	// A member of the wrong type is an error even with bIgnoreMissing, which excuses absence
	// alone.
	if ( tChild && !fnIsType ( tChild.m_pRoot ) )
	{
		vexFail ( sError, "\"%s\" property value should be %s", sName, sType );
		// Empties the handle so that the caller sees a failure; the node itself stays in its
		// parent.
		tChild.Leak ();
	}
	return tChild;
}

JsonObj_c JsonObj_c::GetIntItem ( const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	return GetTyped ( sName, cJSON_IsInteger, "an integer", sError, bIgnoreMissing );
}

JsonObj_c JsonObj_c::GetIntItem (
	const char * sName, const char * sOtherName, CVexString & sError, bool bIgnoreMissing ) const
{
	// The first name wins when both are there. When neither is, it is also the one used, so the
	// message names it.
	return GetIntItem ( HasItem ( sName ) || !HasItem ( sOtherName ) ? sName : sOtherName, sError, bIgnoreMissing );
}

JsonObj_c JsonObj_c::GetBoolItem ( const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	return GetTyped ( sName, cJSON_IsBool, "a boolean", sError, bIgnoreMissing );
}

JsonObj_c JsonObj_c::GetStrItem ( const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	JsonObj_c tChild = GetTyped ( sName, cJSON_IsString, "a string", sError, bIgnoreMissing );
	// An empty text is refused only where the member is required; with bIgnoreMissing it is
	// returned like any other.
	if ( tChild && !bIgnoreMissing && !*tChild.SzVal () )
	{
		vexFail ( sError, "\"%s\"property empty", sName );
		tChild.Leak ();
	}
	return tChild;
}

JsonObj_c JsonObj_c::GetObjItem ( const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	return GetTyped ( sName, cJSON_IsObject, "an object", sError, bIgnoreMissing );
}

JsonObj_c JsonObj_c::GetArrayItem ( const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	return GetTyped ( sName, cJSON_IsArray, "an array", sError, bIgnoreMissing );
}

bool JsonObj_c::FetchIntItem ( int & iValue, const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	JsonObj_c tItem = GetIntItem ( sName, sError, bIgnoreMissing );
	// A missing optional member leaves iValue as the caller set it and counts as success.
	if ( !tItem )
		return sError.IsEmpty ();
	// The type check also lets 64-bit integers through; 3000000000, for one, is refused here
	// instead of being cut.
	if ( !vexJsonFitsInt32 ( tItem.IntVal () ) )
		return vexFail ( sError, "\"%s\" property value should be an integer", sName );
	iValue = int ( tItem.IntVal () );
	return true;
}

bool JsonObj_c::FetchBoolItem ( bool & bValue, const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	JsonObj_c tItem = GetBoolItem ( sName, sError, bIgnoreMissing );
	if ( tItem )
		bValue = tItem.BoolVal ();
	return tItem || sError.IsEmpty ();
}

bool JsonObj_c::FetchStrItem ( CVexString & sValue, const char * sName, CVexString & sError, bool bIgnoreMissing ) const
{
	JsonObj_c tItem = GetStrItem ( sName, sError, bIgnoreMissing );
	if ( tItem )
		sValue = tItem.StrVal ();
	return tItem || sError.IsEmpty ();
}

bool JsonObj_c::GetError ( const char * sText, int iLength, CVexString & sError )
{
	static constexpr int BEFORE = 10;
	static constexpr int SHOWN = 20;
	const char * sFailed = GetErrorPtr ();
	if ( !sFailed )
		return false;
	// The failure pointer is turned into an offset, so sText must be the buffer that was parsed. A
	// failure at offset 4 gives -6, which is raised to 0; one at 25 shows the text from 15 on.
	int iStart = std::clamp ( int ( sFailed - sText ) - BEFORE, 0, iLength );
	vexFail ( sError, "JSON parse error at: %.*s", std::min ( iLength - iStart, SHOWN ), sText + iStart );
	return true;
}

CVexString JsonObj_c::AsString ( bool bFormatted ) const
{
	char * sText = bFormatted ? cJSON_Print ( m_pRoot ) : cJSON_PrintUnformatted ( m_pRoot );
	CVexString sResult ( sText ? sText : "" );
	// The text comes from the allocator that cJSON was set up with, so it has to be released
	// through cJSON as well.
	cJSON_free ( sText );
	return sResult;
}

JsonObj_c & JsonObj_c::operator++ ()
{
	// Meant for the borrowed handles of a loop: an owner would lose its root here. The last
	// sibling has a null successor, which equals end().
	m_pRoot = m_pRoot->m_pNext;
	return *this;
}

void vexInitCJson ()
{
	// The two functions must match, new[] with delete[]. A tree allocated before the switch would
	// be released by the wrong one.
	static const cJSON_Hooks tHooks = { [] ( size_t uSize ) -> void * { return new char[uSize]; },
		[] ( void * pData ) { delete[] static_cast<char *> ( pData ); } };
	cJSON_InitHooks ( &tHooks );
}
