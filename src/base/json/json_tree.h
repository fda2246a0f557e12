// JSON as a tree of linked nodes: parsed from text or built by hand, changed, compared and printed. JsonObj_c
// (json_object.h) owns such a tree and is easier to use. The functions keep to names that many programs know.
//
// A node belongs to the array or object that it was added to, and whoever created it deletes it as long as there is
// none. Functions take null nodes; they then return null, 0 or false.

#pragma once

#include <cstddef>
#include <cstdint>

enum EVexTreeType : uint8_t
{
	cJSON_Invalid = 0, ///< not given a type yet
	cJSON_False = 1,
	cJSON_True = 2,
	cJSON_NULL = 3,
	cJSON_Number = 4, ///< a double
	cJSON_String = 5,
	cJSON_Array = 6,
	cJSON_Object = 7,
	cJSON_Raw = 8,	  ///< a text that is printed as it is
	cJSON_Integer = 9 ///< an exact signed 64-bit number
};

// Above the type.
constexpr uint32_t cJSON_IsReference = 0x100;	///< borrows its children and its text
constexpr uint32_t cJSON_StringIsConst = 0x200; ///< borrows its key

struct cJSON
{
	cJSON * m_pNext;
	cJSON * m_pPrev;
	cJSON * m_pChild;
	uint32_t m_uType; ///< the type in the low byte, flags above
	char * m_sValue;
	int64_t m_iValue; ///< of a Number: truncated, or the nearest limit
	double m_fValue;
	char * m_sKey; ///< of a member of an object

	EVexTreeType Type () const { return EVexTreeType ( m_uType & 0xFF ); }
};

struct cJSON_Hooks
{
	void * ( *m_fnAllocate ) ( size_t uSize );
	void ( *m_fnFree ) ( void * pData );
};

const char * cJSON_Version ();
/// For the whole process, before anything else here is used. A missing hook means the C library's.
void cJSON_InitHooks ( const cJSON_Hooks * pHooks );
void * cJSON_malloc ( size_t uSize );
void cJSON_free ( void * pData );

// Reading text. A failure gives null, and the place where it happened until the next text is read.
cJSON * cJSON_Parse ( const char * sText );
/// With bRequireEnd, only white space may follow the value. *ppEnd is where reading ended.
cJSON * cJSON_ParseWithOpts ( const char * sText, const char ** ppEnd, bool bRequireEnd );
const char * cJSON_GetErrorPtr ();
/// Removes white space and comments in place.
void cJSON_Minify ( char * sText );

// Printing. The caller frees the text with cJSON_free().
char * cJSON_Print ( const cJSON * pNode );
char * cJSON_PrintUnformatted ( const cJSON * pNode );
/// Starts with a buffer of the given size.
char * cJSON_PrintBuffered ( const cJSON * pNode, int iPrebuffer, bool bFormatted );
/// Prints into a buffer of the caller's; false when the text does not fit.
bool cJSON_PrintPreallocated ( const cJSON * pNode, char * sBuffer, int iLength, bool bFormatted );

/// Deletes the node, the siblings behind it and all below them.
void cJSON_Delete ( cJSON * pNode );
/// The copy has no siblings; with bRecurse it has copies of the children.
cJSON * cJSON_Duplicate ( const cJSON * pNode, bool bRecurse );
/// Numbers and integers are never equal. Members may stand in any order.
bool cJSON_Compare ( const cJSON * a, const cJSON * b, bool bCaseSensitive );

cJSON * cJSON_CreateNull ();
cJSON * cJSON_CreateTrue ();
cJSON * cJSON_CreateFalse ();
cJSON * cJSON_CreateBool ( bool bValue );
cJSON * cJSON_CreateNumber ( double fValue );
cJSON * cJSON_CreateInteger ( int64_t iValue );
cJSON * cJSON_CreateString ( const char * sText );
cJSON * cJSON_CreateRaw ( const char * sText );
cJSON * cJSON_CreateArray ();
cJSON * cJSON_CreateObject ();
cJSON * cJSON_CreateIntArray ( const int * pValues, int iCount );
cJSON * cJSON_CreateFloatArray ( const float * pValues, int iCount );
cJSON * cJSON_CreateDoubleArray ( const double * pValues, int iCount );
cJSON * cJSON_CreateStringArray ( const char ** pTexts, int iCount );
/// Sets both values of a number and returns the double.
double cJSON_SetNumberHelper ( cJSON * pNode, double fValue );

bool cJSON_IsInvalid ( const cJSON * pNode );
bool cJSON_IsFalse ( const cJSON * pNode );
bool cJSON_IsTrue ( const cJSON * pNode );
bool cJSON_IsBool ( const cJSON * pNode );
bool cJSON_IsNull ( const cJSON * pNode );
bool cJSON_IsNumber ( const cJSON * pNode );
bool cJSON_IsInteger ( const cJSON * pNode );
bool cJSON_IsNumeric ( const cJSON * pNode );
bool cJSON_IsString ( const cJSON * pNode );
bool cJSON_IsArray ( const cJSON * pNode );
bool cJSON_IsObject ( const cJSON * pNode );
bool cJSON_IsRaw ( const cJSON * pNode );

// Keys are compared without regard to the case of ASCII letters, unless the name says otherwise.
int cJSON_GetArraySize ( const cJSON * pNode );
cJSON * cJSON_GetArrayItem ( const cJSON * pNode, int iIndex );
cJSON * cJSON_GetObjectItem ( const cJSON * pNode, const char * sKey );
cJSON * cJSON_GetObjectItemCaseSensitive ( const cJSON * pNode, const char * sKey );
bool cJSON_HasObjectItem ( const cJSON * pNode, const char * sKey );

void cJSON_AddItemToArray ( cJSON * pNode, cJSON * pItem );
void cJSON_AddItemToObject ( cJSON * pNode, const char * sKey, cJSON * pItem );
/// Keeps the key itself, which must outlive the item.
void cJSON_AddItemToObjectCS ( cJSON * pNode, const char * sKey, cJSON * pItem );
/// The original stays where it is and must outlive the reference.
void cJSON_AddItemReferenceToArray ( cJSON * pNode, cJSON * pItem );
void cJSON_AddItemReferenceToObject ( cJSON * pNode, const char * sKey, cJSON * pItem );
/// An index past the end appends.
void cJSON_InsertItemInArray ( cJSON * pNode, int iIndex, cJSON * pItem );

/// The caller gets the item.
cJSON * cJSON_DetachItemViaPointer ( cJSON * pNode, cJSON * pItem );
cJSON * cJSON_DetachItemFromArray ( cJSON * pNode, int iIndex );
cJSON * cJSON_DetachItemFromObject ( cJSON * pNode, const char * sKey );
cJSON * cJSON_DetachItemFromObjectCaseSensitive ( cJSON * pNode, const char * sKey );
void cJSON_DeleteItemFromArray ( cJSON * pNode, int iIndex );
void cJSON_DeleteItemFromObject ( cJSON * pNode, const char * sKey );
void cJSON_DeleteItemFromObjectCaseSensitive ( cJSON * pNode, const char * sKey );

// The old item is deleted. When there is none, false or nothing, and the new item stays the caller's.
bool cJSON_ReplaceItemViaPointer ( cJSON * pNode, cJSON * pOld, cJSON * pItem );
void cJSON_ReplaceItemInArray ( cJSON * pNode, int iIndex, cJSON * pItem );
void cJSON_ReplaceItemInObject ( cJSON * pNode, const char * sKey, cJSON * pItem );
void cJSON_ReplaceItemInObjectCaseSensitive ( cJSON * pNode, const char * sKey, cJSON * pItem );

/// Appends many items without walking to the end for each.
class JsonAppender_c
{
public:
	/// The node has no children yet.
	explicit JsonAppender_c ( cJSON * pNode ) : m_pNode ( pNode ) {}
	/// False for a null item.
	bool Add ( cJSON * pItem );

private:
	cJSON * m_pNode;
	cJSON * m_pLast = nullptr;
};
