// A JSON tree (json_tree.h) with an owner, and typed getters that say in words what is missing or of the wrong type.
//
//   JsonObj_c tRoot ( sText );
//   int iPort = 0;
//   if ( !tRoot.FetchIntItem ( iPort, "port", sError ) )
//       return false;

#pragma once

#include "base/json/json_tree.h"
#include "base/owned_string.h"

class JsonObj_c
{
public:
	/// An empty object or array.
	explicit JsonObj_c ( bool bArray = false );
	explicit JsonObj_c ( cJSON * pRoot, bool bOwner = true ) : m_pRoot ( pRoot ), m_bOwner ( bOwner ) {}
	/// Empty when the text is no JSON, see GetError().
	explicit JsonObj_c ( const char * sText );
	JsonObj_c ( JsonObj_c && rhs ) noexcept : m_pRoot ( rhs.Leak () ), m_bOwner ( rhs.m_bOwner ) {}
	JsonObj_c & operator= ( JsonObj_c && rhs ) noexcept;
	~JsonObj_c ();

	explicit operator bool () const { return m_pRoot != nullptr; }
	bool Empty () const { return !m_pRoot; }
	cJSON * GetRoot () const { return m_pRoot; }
	/// The caller gets the tree.
	cJSON * Leak ();

	void AddStr ( const char * sName, const char * sValue );
	void AddStr ( const char * sName, const CVexString & sValue ) { AddStr ( sName, sValue.scstr () ); }
	/// A number, not an integer, unless a double would change the value.
	void AddNum ( const char * sName, int64_t iValue );
	void AddBool ( const char * sName, bool bValue );
	/// Moves the other tree in.
	void AddItem ( const char * sName, JsonObj_c & tChild );
	void AddItem ( JsonObj_c & tChild );
	void DelItem ( const char * sName );
	void CreateStr ( const CVexString & sValue );

	// Children borrow their nodes from this tree.
	int Size () const { return cJSON_GetArraySize ( m_pRoot ); }
	JsonObj_c operator[] ( int iIndex ) const { return Borrow ( cJSON_GetArrayItem ( m_pRoot, iIndex ) ); }
	JsonObj_c GetItem ( const char * sName ) const { return Borrow ( cJSON_GetObjectItem ( m_pRoot, sName ) ); }
	bool HasItem ( const char * sName ) const { return cJSON_HasObjectItem ( m_pRoot, sName ); }

	bool IsInt () const { return cJSON_IsInteger ( m_pRoot ); }
	bool IsDbl () const { return cJSON_IsNumber ( m_pRoot ); }
	bool IsNum () const { return cJSON_IsNumeric ( m_pRoot ); }
	bool IsBool () const { return cJSON_IsBool ( m_pRoot ); }
	bool IsObj () const { return cJSON_IsObject ( m_pRoot ); }
	bool IsStr () const { return cJSON_IsString ( m_pRoot ); }
	bool IsArray () const { return cJSON_IsArray ( m_pRoot ); }

	// Of a tree that is not empty.
	const char * Name () const { return m_pRoot->m_sKey; }
	int64_t IntVal () const { return m_pRoot->m_iValue; }
	bool BoolVal () const { return cJSON_IsTrue ( m_pRoot ); }
	float FltVal () const { return float ( m_pRoot->m_fValue ); }
	double DblVal () const { return m_pRoot->m_fValue; }
	const char * SzVal () const { return m_pRoot->m_sValue; }
	CVexString StrVal () const { return m_pRoot->m_sValue; }

	// A member, or an empty tree and the reason in sError. A missing one gives no reason with bIgnoreMissing.
	JsonObj_c GetChild ( const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;
	JsonObj_c GetIntItem ( const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;
	/// The first of two names that is there.
	JsonObj_c GetIntItem (
		const char * sName, const char * sOtherName, CVexString & sError, bool bIgnoreMissing = false ) const;
	JsonObj_c GetBoolItem ( const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;
	/// An empty text is as good as missing.
	JsonObj_c GetStrItem ( const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;
	JsonObj_c GetObjItem ( const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;
	JsonObj_c GetArrayItem ( const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;

	// Store a member's value; false when there is a reason in sError.
	bool FetchIntItem ( int & iValue, const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;
	bool FetchBoolItem ( bool & bValue, const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;
	bool FetchStrItem (
		CVexString & sValue, const char * sName, CVexString & sError, bool bIgnoreMissing = false ) const;

	/// Whether the last text was no JSON; the message shows the place.
	static bool GetError ( const char * sText, int iLength, CVexString & sError );
	static const char * GetErrorPtr () { return cJSON_GetErrorPtr (); }

	CVexString AsString ( bool bFormatted = false ) const;

	// for ( JsonObj_c tChild : tParent )
	JsonObj_c begin () const { return Borrow ( m_pRoot ? m_pRoot->m_pChild : nullptr ); }
	JsonObj_c end () const { return Borrow ( nullptr ); }
	JsonObj_c & operator++ ();
	JsonObj_c operator* () const { return Borrow ( m_pRoot ); }
	bool operator!= ( const JsonObj_c & rhs ) const { return m_pRoot != rhs.m_pRoot; }

private:
	cJSON * m_pRoot;
	bool m_bOwner = true;

	static JsonObj_c Borrow ( cJSON * pNode ) { return JsonObj_c ( pNode, false ); }
	void AddNode ( const char * sName, cJSON * pNode );
	JsonObj_c GetTyped ( const char * sName, bool ( *fnIsType ) ( const cJSON * ), const char * sType,
		CVexString & sError, bool bIgnoreMissing ) const;
};

/// Lets the trees use the memory functions of the engine. Before any tree is made.
void vexInitCJson ();
