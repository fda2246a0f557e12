// One JSON object of a request. Every field is taken by its name; what nobody has taken is an error, so that a misspelt
// field never passes for a default.
//
//   Request_c tRequest ( pObject );
//   const CVexString sIndex = tRequest.Text ( "index" );
//   if ( !tRequest.Finish ( sError ) )
//       return false;

#pragma once

#include "base/json/json_tree.h"
#include "base/owned_string.h"
#include "base/vector.h"

#include <cstdint>

class Request_c
{
public:
	/// The object must outlive the request.
	explicit Request_c ( const cJSON * pObject );

	bool Has ( const char * sName ) const;
	// A missing field gives the default. A field of another type gives it too, and is the error of Finish().
	CVexString Text ( const char * sName, const char * sDefault = "" );
	int64_t Integer ( const char * sName, int64_t iDefault = 0 );
	int Int ( const char * sName, int iDefault = 0 );
	double Number ( const char * sName, double fDefault = 0.0 );
	bool Flag ( const char * sName, bool bDefault = false );
	/// Null when it is missing.
	const cJSON * List ( const char * sName );
	const cJSON * Object ( const char * sName );
	const cJSON * Any ( const char * sName );
	void Texts ( const char * sName, vex::Vector_T<CVexString> & dTexts );
	/// Signed and unsigned numbers, as they came.
	void Integers ( const char * sName, vex::Vector_T<int64_t> & dNumbers );

	/// False for a wrong type, an error that a caller noted, and an unknown field.
	[[nodiscard]] bool Finish ( CVexString & sError );
	/// The first one counts.
	void Fail ( const CVexString & sError );

private:
	const cJSON * m_pObject;
	vex::Vector_T<const cJSON *> m_dTaken;
	CVexString m_sError;

	const cJSON * Take ( const char * sName, bool ( *fnIsType ) ( const cJSON * ), const char * sType );
};

/// A document id or another number of 64 bits. False when it is none.
[[nodiscard]] bool IntegerOf ( const cJSON * pNode, int64_t & iValue );
/// Unsigned numbers above the signed ones keep their digits.
cJSON * UnsignedNode ( uint64_t uValue );
