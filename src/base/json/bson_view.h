// Binary JSON (bson_format.h) as objects: typed values, children by name, index and path, iteration. The views own
// nothing; a BsonContainer_c owns the blob that it parsed. What is not there is a node without a value (m_pValue is
// null).
//
//   bson::BsonContainer_c tDoc ( sText );
//   int64_t iFirst = bson::Int ( tDoc.ChildByPath ( "sizes[0]" ) );

#pragma once

#include "base/json/bson_format.h"
#include "base/string_builder.h"

#include <functional>

namespace bson
{
constexpr bool IsAssoc ( const BsonNode_t & tNode )
{
	return tNode.m_eType == VEX_JSON_OBJECT || tNode.m_eType == VEX_JSON_ROOT;
}
constexpr bool IsArray ( const BsonNode_t & tNode )
{
	return tNode.m_eType >= VEX_JSON_STRING_VECTOR && tNode.m_eType <= VEX_JSON_MIXED_VECTOR;
}
constexpr bool IsString ( const BsonNode_t & tNode )
{
	return tNode.m_eType == VEX_JSON_STRING;
}
constexpr bool IsNumericVector ( const BsonNode_t & tNode )
{
	return tNode.m_eType >= VEX_JSON_INT32_VECTOR && tNode.m_eType <= VEX_JSON_DOUBLE_VECTOR;
}
/// Stored in one run, which RawBlob() gives.
constexpr bool IsPODBlob ( const BsonNode_t & tNode )
{
	return IsString ( tNode ) || IsNumericVector ( tNode );
}
constexpr bool IsInt ( const BsonNode_t & tNode )
{
	return tNode.m_eType == VEX_JSON_INT32 || tNode.m_eType == VEX_JSON_INT64;
}
constexpr bool IsDouble ( const BsonNode_t & tNode )
{
	return tNode.m_eType == VEX_JSON_DOUBLE;
}
constexpr bool IsNumeric ( const BsonNode_t & tNode )
{
	return IsInt ( tNode ) || IsDouble ( tNode );
}

/// The bytes of a text, or the elements of a vector of numbers and their number.
std::pair<const uint8_t *, int> RawBlob ( const BsonNode_t & tNode );

// Numbers come out of texts too, and true is 1. Anything else gives 0, false or an empty text.
int64_t Int ( const BsonNode_t & tNode );
double Double ( const BsonNode_t & tNode );
/// A text is always false.
bool Bool ( const BsonNode_t & tNode );
CVexString String ( const BsonNode_t & tNode );

using Action_fn = std::function<void ( BsonNode_t tChild )>;
using NamedAction_fn = std::function<void ( CVexString sName, BsonNode_t tChild )>;
using CondAction_fn = std::function<bool ( BsonNode_t tChild )>;
using CondNamedAction_fn = std::function<bool ( CVexString sName, BsonNode_t tChild )>;

// Visit the children of objects, mixed arrays and arrays of texts; not the elements of numeric vectors. Array elements
// have an empty name. ForSome() ends after the first call that returns false.
void ForEach ( const BsonNode_t & tNode, Action_fn && fnAction );
void ForEach ( const BsonNode_t & tNode, NamedAction_fn && fnAction );
void ForSome ( const BsonNode_t & tNode, CondAction_fn && fnAction );
void ForSome ( const BsonNode_t & tNode, CondNamedAction_fn && fnAction );

/// One value and the messages of what failed on it.
class Bson_c
{
public:
	explicit Bson_c ( const BsonNode_t & tNode = {} ) : m_tNode ( tNode ) {}
	/// The top value of a blob.
	explicit Bson_c ( const VecTraits_T<uint8_t> & dBlob );

	const BsonNode_t & GetNode () const { return m_tNode; }
	/// Also true for numbers and literals.
	bool IsEmpty () const;
	int CountValues () const;

	/// The size of the value as a blob of its own; -1 for what can't be one.
	int StandaloneSize () const;
	bool BsonToBson ( uint8_t * pOut ) const;
	bool BsonToBson ( vex::Vector_T<uint8_t> & dOut ) const;
	bool BsonToJson ( CVexString & sOut ) const;

	bool StrEq ( const char * sText ) const;
	BsonNode_t ChildByName ( const char * sName );
	BsonNode_t ChildByIndex ( int iIndex );
	/// Like "a.b[2].c" or "[0]".
	BsonNode_t ChildByPath ( const char * sPath );
	/// Whether an object has one of iCount keys, given as texts.
	bool HasAnyOf ( int iCount, ... ) const;

	bool Bool () const { return bson::Bool ( m_tNode ); }
	int64_t Int () const { return bson::Int ( m_tNode ); }
	/// Reports a text that is no number.
	double Double ();
	CVexString String () const { return bson::String ( m_tNode ); }

	template <typename FN> void ForEach ( FN && fnAction ) const
	{
		bson::ForEach ( m_tNode, std::forward<FN> ( fnAction ) );
	}
	template <typename FN> void ForSome ( FN && fnAction ) const
	{
		bson::ForSome ( m_tNode, std::forward<FN> ( fnAction ) );
	}

	/// All messages so far, or the empty text.
	const char * sError () const { return m_sError.cstr (); }

protected:
	BsonNode_t m_tNode;
	StringBuilder_c m_sError;
};

/// Is its current child:
///
///   for ( bson::BsonIterator_c tChild ( tNode ); tChild.GetNode ().m_pValue; tChild.Next () )
///
/// A number or a literal is its own only child.
class BsonIterator_c : public Bson_c
{
public:
	explicit BsonIterator_c ( const BsonNode_t & tContainer );

	bool Next ();
	/// Ends the iteration; returns false.
	bool Finish ();
	/// The key; empty for array elements.
	const CVexString & GetName () const { return m_sName; }

private:
	const uint8_t * m_pNext;
	EVexJsonType m_eContainer;
	int m_iLeft = -1; ///< children not passed yet; -1 for objects
	CVexString m_sName;

	bool ReadChild ();
};

class BsonContainer_c : public Bson_c
{
public:
	/// Two zero bytes must follow the text, see vexJsonParse(). After a failure there is no value, but an error text.
	explicit BsonContainer_c ( char * sText, bool bConvertNumbers = false, bool bLowercaseKeys = false );

private:
	vex::Vector_T<uint8_t> m_dBson;
};
} // namespace bson
