/*
 * Reads typed fields out of one JSON object and gathers what is wrong with them. The getters go
 * through Take, which remembers the node and notes a wrong type; as m_sError keeps the first
 * error, a caller can read all fields and check once. Finish has to come last, because it compares
 * the children of the object with the nodes taken so far.
 */
#include "probe/request.h"

#include "base/format.h"

#include <climits>
#include <cstring>

Request_c::Request_c ( const cJSON * pObject ) : m_pObject ( pObject )
{
	// The error noted here also keeps Finish from walking the children of something that is no
	// object.
	if ( !cJSON_IsObject ( pObject ) )
		Fail ( "an object is expected" );
}

void Request_c::Fail ( const CVexString & sError )
{
	if ( m_sError.IsEmpty () )
		m_sError = sError;
}

bool Request_c::Has ( const char * sName ) const
{
	return cJSON_GetObjectItemCaseSensitive ( m_pObject, sName );
}

const cJSON * Request_c::Take ( const char * sName, bool ( *fnIsType ) ( const cJSON * ), const char * sType )
{
	const cJSON * pNode = cJSON_GetObjectItemCaseSensitive ( m_pObject, sName );
	if ( !pNode )
		return nullptr;
	// Kept by node and not by name: of two fields with the same name the lookup gives the first,
	// and Finish reports the second as unknown.
	m_dTaken.Add ( pNode );
	if ( fnIsType ( pNode ) )
		return pNode;
	Fail ( vexFormat ( "field '%s' must be %s", sName, sType ) );
	return nullptr;
}

CVexString Request_c::Text ( const char * sName, const char * sDefault )
{
	const cJSON * pNode = Take ( sName, cJSON_IsString, "a text" );
	return pNode ? pNode->m_sValue : sDefault;
}

// Numbers from 2^63 up to 2^64 come back as the negative number with the same bits:
// 9223372036854775808 gives INT64_MIN. The upper limit is left out because it would not fit the
// cast to uint64_t. A number like 1.5 gives false and leaves iValue alone.
bool IntegerOf ( const cJSON * pNode, int64_t & iValue )
{
	if ( cJSON_IsInteger ( pNode ) )
		iValue = pNode->m_iValue;
	// the tree keeps unsigned numbers of 64 bits as their nearest double
	else if ( cJSON_IsNumber ( pNode ) && pNode->m_fValue >= 0x1p63 && pNode->m_fValue < 0x1p64 )
		iValue = int64_t ( uint64_t ( pNode->m_fValue ) );
	else
		return false;
	return true;
}

cJSON * UnsignedNode ( uint64_t uValue )
{
	if ( uValue <= INT64_MAX )
		return cJSON_CreateInteger ( int64_t ( uValue ) );
	// An integer node is signed and a double would round 18446744073709551615 up, so the digits go
	// in as raw text.
	return cJSON_CreateRaw ( vexFormat ( "%lu", uValue ).cstr () );
}

static bool IsWhole ( const cJSON * pNode )
{
	int64_t iValue;
	return IntegerOf ( pNode, iValue );
}

int64_t Request_c::Integer ( const char * sName, int64_t iDefault )
{
	int64_t iValue = iDefault;
	// IsWhole has already tried the same conversion, so this one cannot fail.
	if ( const cJSON * pNode = Take ( sName, IsWhole, "a whole number" ) )
		(void)IntegerOf ( pNode, iValue );
	return iValue;
}

int Request_c::Int ( const char * sName, int iDefault )
{
	const int64_t iValue = Integer ( sName, iDefault );
	if ( iValue >= INT_MIN && iValue <= INT_MAX )
		return int ( iValue );
	Fail ( vexFormat ( "field '%s' is out of range", sName ) );
	return iDefault;
}

double Request_c::Number ( const char * sName, double fDefault )
{
	const cJSON * pNode = Take ( sName, cJSON_IsNumeric, "a number" );
	return !pNode ? fDefault : cJSON_IsInteger ( pNode ) ? double ( pNode->m_iValue ) : pNode->m_fValue;
}

bool Request_c::Flag ( const char * sName, bool bDefault )
{
	const cJSON * pNode = Take ( sName, cJSON_IsBool, "true or false" );
	return pNode ? cJSON_IsTrue ( pNode ) : bDefault;
}

const cJSON * Request_c::List ( const char * sName )
{
	return Take ( sName, cJSON_IsArray, "a list" );
}

const cJSON * Request_c::Object ( const char * sName )
{
	return Take ( sName, cJSON_IsObject, "an object" );
}

// Takes a field of whatever type, so that Finish knows it; the caller has to check what it got.
const cJSON * Request_c::Any ( const char * sName )
{
	return Take (
		sName, [] ( const cJSON * ) { return true; }, "" );
}

void Request_c::Texts ( const char * sName, vex::Vector_T<CVexString> & dTexts )
{
	// A missing list adds nothing. Items of another type are left out and noted, so dTexts is
	// complete only if Finish succeeds.
	const cJSON * pList = List ( sName );
	for ( const cJSON * pItem = pList ? pList->m_pChild : nullptr; pItem; pItem = pItem->m_pNext )
		if ( cJSON_IsString ( pItem ) )
			dTexts.Add ( pItem->m_sValue );
		else
			Fail ( vexFormat ( "field '%s' must hold texts", sName ) );
}

void Request_c::Integers ( const char * sName, vex::Vector_T<int64_t> & dNumbers )
{
	const cJSON * pList = List ( sName );
	for ( const cJSON * pItem = pList ? pList->m_pChild : nullptr; pItem; pItem = pItem->m_pNext )
	{
		int64_t iValue;
		if ( IntegerOf ( pItem, iValue ) )
			dNumbers.Add ( iValue );
		else
			Fail ( vexFormat ( "field '%s' must hold whole numbers", sName ) );
	}
}

bool Request_c::Finish ( CVexString & sError )
{
	// The search for unknown fields runs only without an earlier error.
	if ( m_sError.IsEmpty () )
		for ( const cJSON * pField = m_pObject->m_pChild; pField; pField = pField->m_pNext )
			if ( !m_dTaken.Contains ( pField ) )
			{
				Fail ( vexFormat ( "unknown field '%s'", pField->m_sKey ) );
				break;
			}
	sError = m_sError;
	return m_sError.IsEmpty ();
}
