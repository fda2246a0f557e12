/*
 * Builds, searches, changes and frees trees of linked JSON nodes. A node points to its first
 * child, and the children form a doubly linked list with no pointer to its end. Memory comes from
 * hooks that the whole process shares; they must stay the same while nodes are alive, since
 * cJSON_Delete() frees through them. Two flags above the type mark a borrowed key and borrowed
 * content, and copying and freeing go by them. Adding an item hands it to the tree, detaching
 * gives it back.
 */
#include "base/json/json_tree.h"

#include "base/json/bson_reader.h"
#include "base/json/bson_writer.h"

#include <cstdlib>
#include <cstring>
#include <new>

static cJSON_Hooks g_tHooks = { malloc, free };

const char * cJSON_Version ()
{
	return "1.6.0";
}

// The hooks fall back one by one. With just one of them set, the other is malloc or free, so the
// pair must still work on the same memory.
void cJSON_InitHooks ( const cJSON_Hooks * pHooks )
{
	g_tHooks.m_fnAllocate = pHooks && pHooks->m_fnAllocate ? pHooks->m_fnAllocate : malloc;
	g_tHooks.m_fnFree = pHooks && pHooks->m_fnFree ? pHooks->m_fnFree : free;
}

void * cJSON_malloc ( size_t uSize )
{
	return g_tHooks.m_fnAllocate ( uSize );
}

void cJSON_free ( void * pData )
{
	if ( pData )
		g_tHooks.m_fnFree ( pData );
}

static char * CopyText ( const char * sText )
{
	size_t uSize = strlen ( sText ) + 1;
	void * pCopy = cJSON_malloc ( uSize );
	return static_cast<char *> ( pCopy ? memcpy ( pCopy, sText, uSize ) : nullptr );
}

static cJSON * CreateNode ( EVexTreeType eType )
{
	void * pMemory = cJSON_malloc ( sizeof ( cJSON ) );
	if ( !pMemory )
		return nullptr;
	// The empty parentheses zero the fields; callers count on null links, key and text.
	cJSON * pNode = new ( pMemory ) cJSON ();
	pNode->m_uType = eType;
	return pNode;
}

// Clears the flag along with the key, or a key that the node owns later would not be freed.
static void FreeKey ( cJSON * pNode )
{
	if ( !( pNode->m_uType & cJSON_StringIsConst ) )
		cJSON_free ( pNode->m_sKey );
	pNode->m_sKey = nullptr;
	pNode->m_uType &= ~cJSON_StringIsConst;
}

// Loops over the siblings and recurses for the children, so the stack grows with the depth and not
// with the length of a list. To delete a single item, detach it first.
void cJSON_Delete ( cJSON * pNode )
{
	while ( pNode )
	{
		cJSON * pNext = pNode->m_pNext;
		// The children and the text of a reference belong to its original. The key is its own and
		// is freed below.
		if ( !( pNode->m_uType & cJSON_IsReference ) )
		{
			cJSON_Delete ( pNode->m_pChild );
			cJSON_free ( pNode->m_sValue );
		}
		FreeKey ( pNode );
		cJSON_free ( pNode );
		pNode = pNext;
	}
}

// The item's m_pNext is left alone, so it must be null. As null items are refused, callers can
// pass in the result of a create function unchecked.
bool JsonAppender_c::Add ( cJSON * pItem )
{
	if ( !pItem )
		return false;
	pItem->m_pPrev = m_pLast;
	( m_pLast ? m_pLast->m_pNext : m_pNode->m_pChild ) = pItem;
	m_pLast = pItem;
	return true;
}

// Takes the type without the reference flag, so the copy of a reference owns its text and
// children. A borrowed key is shared and must outlive the copy as well.
cJSON * cJSON_Duplicate ( const cJSON * pNode, bool bRecurse )
{
	cJSON * pCopy = pNode ? CreateNode ( pNode->Type () ) : nullptr;
	if ( !pCopy )
		return nullptr;
	pCopy->m_uType |= pNode->m_uType & cJSON_StringIsConst;
	pCopy->m_iValue = pNode->m_iValue;
	pCopy->m_fValue = pNode->m_fValue;
	if ( pNode->m_sKey )
		pCopy->m_sKey = pNode->m_uType & cJSON_StringIsConst ? pNode->m_sKey : CopyText ( pNode->m_sKey );
	if ( pNode->m_sValue )
		pCopy->m_sValue = CopyText ( pNode->m_sValue );
	// A key or text that the original has and the copy lacks means that memory ran out.
	bool bDone = !pCopy->m_sKey == !pNode->m_sKey && !pCopy->m_sValue == !pNode->m_sValue;

	JsonAppender_c tChildren ( pCopy );
	for ( const cJSON * pChild = bRecurse ? pNode->m_pChild : nullptr; pChild && bDone; pChild = pChild->m_pNext )
		bDone = tChildren.Add ( cJSON_Duplicate ( pChild, true ) );
	if ( bDone )
		return pCopy;
	cJSON_Delete ( pCopy );
	return nullptr;
}

cJSON * cJSON_CreateNull ()
{
	return CreateNode ( cJSON_NULL );
}

cJSON * cJSON_CreateTrue ()
{
	return CreateNode ( cJSON_True );
}

cJSON * cJSON_CreateFalse ()
{
	return CreateNode ( cJSON_False );
}

cJSON * cJSON_CreateBool ( bool bValue )
{
	return CreateNode ( bValue ? cJSON_True : cJSON_False );
}

cJSON * cJSON_CreateArray ()
{
	return CreateNode ( cJSON_Array );
}

cJSON * cJSON_CreateObject ()
{
	return CreateNode ( cJSON_Object );
}

// The type stays as it is. fValue comes back even for a null node, which is what
// cJSON_CreateNumber() passes on when it got no memory.
double cJSON_SetNumberHelper ( cJSON * pNode, double fValue )
{
	if ( pNode )
	{
		pNode->m_fValue = fValue;
		pNode->m_iValue = vexJsonDoubleToInt ( fValue );
	}
	return fValue;
}

cJSON * cJSON_CreateNumber ( double fValue )
{
	cJSON * pNode = CreateNode ( cJSON_Number );
	cJSON_SetNumberHelper ( pNode, fValue );
	return pNode;
}

cJSON * cJSON_CreateInteger ( int64_t iValue )
{
	cJSON * pNode = CreateNode ( cJSON_Integer );
	if ( pNode )
	{
		pNode->m_iValue = iValue;
		// Rounds beyond 2^53: 9007199254740993 gives 9007199254740992.0, while m_iValue stays
		// exact.
		pNode->m_fValue = double ( iValue );
	}
	return pNode;
}

static cJSON * CreateText ( EVexTreeType eType, const char * sText )
{
	cJSON * pNode = sText ? CreateNode ( eType ) : nullptr;
	if ( !pNode )
		return nullptr;
	pNode->m_sValue = CopyText ( sText );
	if ( pNode->m_sValue )
		return pNode;
	cJSON_Delete ( pNode );
	return nullptr;
}

cJSON * cJSON_CreateString ( const char * sText )
{
	return CreateText ( cJSON_String, sText );
}

cJSON * cJSON_CreateRaw ( const char * sText )
{
	return CreateText ( cJSON_Raw, sText );
}

// A null pointer or a negative count gives null, a count of 0 an empty array. One item that cannot
// be made, such as a null text, drops the whole array.
template <typename T, typename FN> static cJSON * CreateArrayOf ( const T * pValues, int iCount, FN && fnCreate )
{
	cJSON * pArray = pValues && iCount >= 0 ? cJSON_CreateArray () : nullptr;
	JsonAppender_c tItems ( pArray );
	for ( int i = 0; pArray && i < iCount; i++ )
		if ( !tItems.Add ( fnCreate ( pValues[i] ) ) )
		{
			cJSON_Delete ( pArray );
			return nullptr;
		}
	return pArray;
}

cJSON * cJSON_CreateIntArray ( const int * pValues, int iCount )
{
	// Makes Number nodes, whereas cJSON_Parse() reads [1] as an Integer, so cJSON_Compare() finds
	// the two arrays different.
	return CreateArrayOf ( pValues, iCount, cJSON_CreateNumber );
}

cJSON * cJSON_CreateFloatArray ( const float * pValues, int iCount )
{
	return CreateArrayOf ( pValues, iCount, cJSON_CreateNumber );
}

cJSON * cJSON_CreateDoubleArray ( const double * pValues, int iCount )
{
	return CreateArrayOf ( pValues, iCount, cJSON_CreateNumber );
}

cJSON * cJSON_CreateStringArray ( const char ** pTexts, int iCount )
{
	return CreateArrayOf ( pTexts, iCount, cJSON_CreateString );
}

// Type() masks the flags, so a reference has the type of its original.
static bool Is ( const cJSON * pNode, EVexTreeType eType )
{
	return pNode && pNode->Type () == eType;
}

bool cJSON_IsInvalid ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_Invalid );
}

bool cJSON_IsFalse ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_False );
}

bool cJSON_IsTrue ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_True );
}

bool cJSON_IsBool ( const cJSON * pNode )
{
	return cJSON_IsTrue ( pNode ) || cJSON_IsFalse ( pNode );
}

bool cJSON_IsNull ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_NULL );
}

bool cJSON_IsNumber ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_Number );
}

bool cJSON_IsInteger ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_Integer );
}

bool cJSON_IsNumeric ( const cJSON * pNode )
{
	return cJSON_IsNumber ( pNode ) || cJSON_IsInteger ( pNode );
}

bool cJSON_IsString ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_String );
}

bool cJSON_IsArray ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_Array );
}

bool cJSON_IsObject ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_Object );
}

bool cJSON_IsRaw ( const cJSON * pNode )
{
	return Is ( pNode, cJSON_Raw );
}

// Walks the list, as cJSON_GetArrayItem() does; to visit the items, follow m_pNext instead of
// counting indexes.
int cJSON_GetArraySize ( const cJSON * pNode )
{
	int iCount = 0;
	for ( const cJSON * pChild = pNode ? pNode->m_pChild : nullptr; pChild; pChild = pChild->m_pNext )
		iCount++;
	return iCount;
}

cJSON * cJSON_GetArrayItem ( const cJSON * pNode, int iIndex )
{
	cJSON * pChild = pNode && iIndex >= 0 ? pNode->m_pChild : nullptr;
	for ( ; pChild && iIndex; iIndex-- )
		pChild = pChild->m_pNext;
	return pChild;
}

// Without case, the loop stops on equal characters just when both texts end. "Ab" and "aBc" agree
// for two letters and stop at 0 and c, so they differ.
static bool SameText ( const char * a, const char * b, bool bCaseSensitive )
{
	if ( !bCaseSensitive )
		for ( ; *a && Mytolower ( *a ) == Mytolower ( *b ); a++ )
			b++;
	return bCaseSensitive ? !strcmp ( a, b ) : *a == *b;
}

// Passes over nodes without a key; of repeated keys the first one is found.
static cJSON * FindItem ( const cJSON * pNode, const char * sKey, bool bCaseSensitive )
{
	cJSON * pChild = pNode && sKey ? pNode->m_pChild : nullptr;
	while ( pChild && !( pChild->m_sKey && SameText ( pChild->m_sKey, sKey, bCaseSensitive ) ) )
		pChild = pChild->m_pNext;
	return pChild;
}

cJSON * cJSON_GetObjectItem ( const cJSON * pNode, const char * sKey )
{
	return FindItem ( pNode, sKey, false );
}

cJSON * cJSON_GetObjectItemCaseSensitive ( const cJSON * pNode, const char * sKey )
{
	return FindItem ( pNode, sKey, true );
}

bool cJSON_HasObjectItem ( const cJSON * pNode, const char * sKey )
{
	return cJSON_GetObjectItem ( pNode, sKey ) != nullptr;
}

/// Puts an item before another one, or at the end for null.
static void Link ( cJSON * pNode, cJSON * pBefore, cJSON * pItem )
{
	// Without pBefore this becomes the last child, or null in an empty list. The item must not be
	// in a list already, as its old neighbours would still point to it.
	cJSON * pPrev = pBefore ? pBefore->m_pPrev : pNode->m_pChild;
	while ( !pBefore && pPrev && pPrev->m_pNext )
		pPrev = pPrev->m_pNext;
	pItem->m_pPrev = pPrev;
	pItem->m_pNext = pBefore;
	( pPrev ? pPrev->m_pNext : pNode->m_pChild ) = pItem;
	if ( pBefore )
		pBefore->m_pPrev = pItem;
}

void cJSON_AddItemToArray ( cJSON * pNode, cJSON * pItem )
{
	if ( pNode && pItem )
		Link ( pNode, nullptr, pItem );
}

// On a failure the item keeps its old key, and the callers then leave the tree unchanged.
static bool SetKey ( cJSON * pItem, const char * sKey )
{
	// the new key may be the old one
	char * sCopy = CopyText ( sKey );
	if ( !sCopy )
		return false;
	FreeKey ( pItem );
	pItem->m_sKey = sCopy;
	return true;
}

void cJSON_AddItemToObject ( cJSON * pNode, const char * sKey, cJSON * pItem )
{
	if ( pNode && pItem && sKey && SetKey ( pItem, sKey ) )
		Link ( pNode, nullptr, pItem );
}

void cJSON_AddItemToObjectCS ( cJSON * pNode, const char * sKey, cJSON * pItem )
{
	if ( !pNode || !pItem || !sKey )
		return;
	// Freeing the very key that is being set would leave sKey dangling. FreeKey() has to run
	// before the flag is set, since it spares a flagged key.
	if ( pItem->m_sKey != sKey )
		FreeKey ( pItem );
	pItem->m_sKey = const_cast<char *> ( sKey );
	pItem->m_uType |= cJSON_StringIsConst;
	Link ( pNode, nullptr, pItem );
}

// Shares the text and the pointer to the first child. A reference to an empty array therefore
// stays empty when the original gets its first child later. The flag keeps cJSON_Delete() from
// freeing what is shared.
static cJSON * CreateReference ( const cJSON * pItem )
{
	cJSON * pNode = pItem ? CreateNode ( cJSON_Invalid ) : nullptr;
	if ( pNode )
	{
		*pNode = *pItem;
		pNode->m_uType = pItem->Type () | cJSON_IsReference;
		pNode->m_pNext = pNode->m_pPrev = nullptr;
		pNode->m_sKey = nullptr;
	}
	return pNode;
}

void cJSON_AddItemReferenceToArray ( cJSON * pNode, cJSON * pItem )
{
	if ( pNode )
		cJSON_AddItemToArray ( pNode, CreateReference ( pItem ) );
}

void cJSON_AddItemReferenceToObject ( cJSON * pNode, const char * sKey, cJSON * pItem )
{
	if ( pNode && sKey )
		cJSON_AddItemToObject ( pNode, sKey, CreateReference ( pItem ) );
}

void cJSON_InsertItemInArray ( cJSON * pNode, int iIndex, cJSON * pItem )
{
	// In a, b an index of 1 gives a, item, b. Index 5 finds nothing, and Link() then appends.
	if ( pNode && pItem && iIndex >= 0 )
		Link ( pNode, cJSON_GetArrayItem ( pNode, iIndex ), pItem );
}

// The item must be a child of pNode: without a previous sibling it is taken for the first one. Its
// links are cleared so that cJSON_Delete() does not go on to its former siblings.
cJSON * cJSON_DetachItemViaPointer ( cJSON * pNode, cJSON * pItem )
{
	if ( !pNode || !pItem )
		return nullptr;
	( pItem->m_pPrev ? pItem->m_pPrev->m_pNext : pNode->m_pChild ) = pItem->m_pNext;
	if ( pItem->m_pNext )
		pItem->m_pNext->m_pPrev = pItem->m_pPrev;
	pItem->m_pNext = pItem->m_pPrev = nullptr;
	return pItem;
}

cJSON * cJSON_DetachItemFromArray ( cJSON * pNode, int iIndex )
{
	return cJSON_DetachItemViaPointer ( pNode, cJSON_GetArrayItem ( pNode, iIndex ) );
}

cJSON * cJSON_DetachItemFromObject ( cJSON * pNode, const char * sKey )
{
	return cJSON_DetachItemViaPointer ( pNode, cJSON_GetObjectItem ( pNode, sKey ) );
}

cJSON * cJSON_DetachItemFromObjectCaseSensitive ( cJSON * pNode, const char * sKey )
{
	return cJSON_DetachItemViaPointer ( pNode, cJSON_GetObjectItemCaseSensitive ( pNode, sKey ) );
}

void cJSON_DeleteItemFromArray ( cJSON * pNode, int iIndex )
{
	cJSON_Delete ( cJSON_DetachItemFromArray ( pNode, iIndex ) );
}

void cJSON_DeleteItemFromObject ( cJSON * pNode, const char * sKey )
{
	cJSON_Delete ( cJSON_DetachItemFromObject ( pNode, sKey ) );
}

void cJSON_DeleteItemFromObjectCaseSensitive ( cJSON * pNode, const char * sKey )
{
	cJSON_Delete ( cJSON_DetachItemFromObjectCaseSensitive ( pNode, sKey ) );
}

bool cJSON_ReplaceItemViaPointer ( cJSON * pNode, cJSON * pOld, cJSON * pItem )
{
	if ( !pNode || !pOld || !pItem )
		return false;
	if ( pOld == pItem )
		return true;
	// The old item marks the place, so the new one goes in first: a, old, c becomes a, new, old, c
	// and then a, new, c.
	Link ( pNode, pOld, pItem );
	cJSON_Delete ( cJSON_DetachItemViaPointer ( pNode, pOld ) );
	return true;
}

void cJSON_ReplaceItemInArray ( cJSON * pNode, int iIndex, cJSON * pItem )
{
	cJSON_ReplaceItemViaPointer ( pNode, cJSON_GetArrayItem ( pNode, iIndex ), pItem );
}

// The key is copied before the old member is deleted, so sKey may be that member's own key. The
// new member takes the spelling of sKey, even where the search ignored case.
static void ReplaceMember ( cJSON * pNode, cJSON * pOld, const char * sKey, cJSON * pItem )
{
	if ( pOld && pItem && SetKey ( pItem, sKey ) )
		cJSON_ReplaceItemViaPointer ( pNode, pOld, pItem );
}

void cJSON_ReplaceItemInObject ( cJSON * pNode, const char * sKey, cJSON * pItem )
{
	ReplaceMember ( pNode, cJSON_GetObjectItem ( pNode, sKey ), sKey, pItem );
}

void cJSON_ReplaceItemInObjectCaseSensitive ( cJSON * pNode, const char * sKey, cJSON * pItem )
{
	ReplaceMember ( pNode, cJSON_GetObjectItemCaseSensitive ( pNode, sKey ), sKey, pItem );
}
