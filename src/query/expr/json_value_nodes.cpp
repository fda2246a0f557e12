/*
 * Finds values inside JSON attributes and converts them to numbers and texts. Accessors start from
 * a blob in the string pool, from an earlier reference or from the current element of a loop,
 * follow their path and return a reference to what they reach. Converters resolve that reference
 * against the same pool and read the value in its stored type. The pool arrives through Command()
 * and must be set before evaluation; until then accessors return 0 and converters see no value. A
 * missing key or index ends the same way, as reference 0.
 */
#include "query/expr/json_nodes.h"

#include "base/json/bson_writer.h"
#include "query/expr/build_expr.h"
#include "text/common_settings.h"

#include <cmath>

namespace
{
/// A raw accessor.
class Expr_JsonColumn_c : public Expr_WithLocator_c
{
public:
	using Expr_WithLocator_c::Expr_WithLocator_c;
	// A reference carries its type above bit 32, which neither a float nor an int can hold, so
	// Int64Eval() is the one to call.
	float Eval ( const CVexMatch & ) const override { return 0; }
	int IntEval ( const CVexMatch & ) const override { return 0; }
	bool IsJson ( bool & bConverted ) const override
	{
		// Marks the result as a reference that still needs a converter; Expr_JsonFieldConv_c
		// answers true here.
		bConverted = false;
		return true;
	}
	// The command decides what pArg is, the pool or a list of rows. A prefetch that comes before
	// the pool does nothing.
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		Expr_WithLocator_c::Command ( eCmd, pArg );
		if ( eCmd == VEX_EXPR_SET_STRING_POOL )
			m_pStrings = static_cast<const uint8_t *> ( pArg );
		if ( eCmd == VEX_EXPR_PREFETCH && m_pStrings && m_eColumn == VEX_ATTR_JSON )
			Prefetch ( *static_cast<const RowList_t *> ( pArg ) );
	}

protected:
	const uint8_t * m_pStrings = nullptr;

	/// What was found in a blob.
	int64_t Refer ( const BsonNode_t & tNode, const uint8_t * pBlob ) const
	{
		// A failed search leaves no meaningful pointer, so m_iReach keeps its former value.
		if ( tNode.m_eType == VEX_JSON_END )
			return 0;
		// Remembered for the next prefetch, which expects the value at a similar depth in the
		// blobs of other rows.
		m_iReach = tNode.m_pValue - pBlob;
		return vexJsonRef ( tNode.m_eType, tNode.m_pValue, m_pStrings );
	}

private:
	mutable int64_t m_iReach = 0; ///< where the last value was found in its blob

	void Prefetch ( RowList_t dRows ) const
	{
		constexpr int64_t CACHE_LINE = 64;
		const auto fnPlace = [this] ( const uint32_t * pRow ) { return GetRowAttr ( pRow, m_tLocator ); };
		// Dynamic attributes lie in the match and not in the row, so they cannot be read from row
		// pointers. The offsets of the first and the last row show whether the blobs are spread
		// enough to make it worthwhile.
		if ( !dRows.IsEmpty () && !m_tLocator.m_bDynamic &&
			 vexLieApart ( fnPlace ( dRows[0] ), fnPlace ( dRows.Last () ), dRows.GetLength (), CACHE_LINE ) )
			vexPrefetchTexts ( m_pStrings, m_tLocator, dRows, m_iReach );
	}
};

// Follows a path of keys and indexes, which may themselves be expressions evaluated for each
// match.
class Expr_JsonField_c : public Expr_JsonColumn_c
{
public:
	Expr_JsonField_c ( const ExprLocatorTraits_t & tAttr, JsonPath_t tPath )
		: Expr_JsonColumn_c ( tAttr ), m_tPath ( std::move ( tPath ) )
	{
	}
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		const uint64_t uValue = tMatch.GetAttr ( m_tLocator );
		// values that matches own lie in no pool, so nothing can refer to them
		if ( !m_pStrings || !uValue || m_eColumn == VEX_ATTR_JSON_PTR || m_eColumn == VEX_ATTR_JSON_FIELD_PTR )
			return 0;
		// A plain offset fits in 32 bits. Higher bits hold a type, so the value is already a
		// reference and the walk starts right there.
		if ( uValue >> 32 )
			return Walk ( vexJsonDeref ( int64_t ( uValue ), m_pStrings ), tMatch );
		const uint8_t * pBlob;
		// An empty blob has no values.
		if ( !vexUnpackStr ( m_pStrings + uValue, &pBlob ) )
			return 0;
		// Has to be a statement of its own: the call may move pBlob, and a brace list is evaluated
		// from left to right, so inside it the old pointer would be taken.
		const EVexJsonType eType = vexJsonFindFirst ( &pBlob );
		return Walk ( { pBlob, eType }, tMatch );
	}
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		Expr_WithLocator_c::FixupLocator ( pOldSchema, pNewSchema );
		// Keys can read attributes too, and their locators change along with the schema.
		for ( ExprPtr_t & pKey : m_tPath.m_dKeys )
			pKey->FixupLocator ( pOldSchema, pNewSchema );
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		Expr_JsonColumn_c::Command ( eCmd, pArg );
		// A key taken from another JSON value needs the string pool as well.
		for ( ExprPtr_t & pKey : m_tPath.m_dKeys )
			pKey->Command ( eCmd, pArg );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		// The types decide how keys are applied, so they are hashed along with them.
		for ( EVexAttr eType : m_tPath.m_dTypes )
			uPrevHash = vexFNV64 ( &eType, sizeof ( eType ), uPrevHash );
		for ( ExprPtr_t & pKey : m_tPath.m_dKeys )
			uPrevHash = pKey->GetHash ( tSchema, uPrevHash, bDisable );
		return HashColumn ( "Expr_JsonField_c", tSchema, uPrevHash, bDisable );
	}

protected:
	// Takes one step for each key and stops at the first that finds nothing. For a[2] it looks up
	// "a", then index 2 in what that gave. An empty path refers to the starting value itself.
	int64_t Walk ( BsonNode_t tNode, const CVexMatch & tMatch ) const
	{
		// Step() moves the pointer in the node, so the start is kept to measure the reach.
		const uint8_t * pBlob = tNode.m_pValue;
		for ( size_t i = 0; i < m_tPath.m_dKeys.size () && tNode.m_eType != VEX_JSON_END; i++ )
			tNode.m_eType = Step ( tNode, *m_tPath.m_dKeys[i], m_tPath.m_dTypes[i], tMatch );
		return Refer ( tNode, pBlob );
	}

private:
	JsonPath_t m_tPath;

	// Moves the node's pointer to the value found and returns its type; the caller stores the
	// type.
	static EVexJsonType ByKey ( BsonNode_t & tNode, std::string_view sKey )
	{
		const int iLength = int ( sKey.size () );
		return vexJsonFindByKey (
			tNode.m_eType, &tNode.m_pValue, sKey.data (), iLength, vexJsonKeyMask ( sKey.data (), iLength ) );
	}

	// Applies one key according to its type: numbers are indexes, strings are names. Types not
	// handled here find nothing.
	EVexJsonType Step ( BsonNode_t & tNode, const IVexExpr & tKey, EVexAttr eType, const CVexMatch & tMatch ) const
	{
		switch ( eType )
		{
		case VEX_ATTR_INTEGER: return vexJsonFindByIndex ( tNode.m_eType, &tNode.m_pValue, tKey.IntEval ( tMatch ) );
		case VEX_ATTR_FLOAT:
			return vexJsonFindByIndex ( tNode.m_eType, &tNode.m_pValue, vexFloatToInt ( tKey.Eval ( tMatch ) ) );
		case VEX_ATTR_BIGINT:
			// Indexes are ints, so the upper half of a 64-bit key is dropped.
			return vexJsonFindByIndex ( tNode.m_eType, &tNode.m_pValue, int ( tKey.Int64Eval ( tMatch ) ) );
		// The temporary ExprText_c lives until the end of the full expression, so its view holds
		// throughout the search.
		case VEX_ATTR_STRING: return ByKey ( tNode, ExprText_c ( tKey, tMatch ).View () );
		case VEX_ATTR_JSON_FIELD: break;
		default: return VEX_JSON_END;
		}
		// another value of the document names the key
		const BsonNode_t tName = vexJsonDeref ( tKey.Int64Eval ( tMatch ), m_pStrings );
		// The type stored in the document decides here: with {"i": 2}, a key that refers to i acts
		// as index 2, while a string there would act as a name.
		switch ( tName.m_eType )
		{
		case VEX_JSON_INT32:
			return vexJsonFindByIndex ( tNode.m_eType, &tNode.m_pValue, vexJsonLoad<int32_t> ( tName.m_pValue ) );
		case VEX_JSON_INT64:
			return vexJsonFindByIndex (
				tNode.m_eType, &tNode.m_pValue, int ( vexJsonLoad<int64_t> ( tName.m_pValue ) ) );
		case VEX_JSON_DOUBLE:
			return vexJsonFindByIndex (
				tNode.m_eType, &tNode.m_pValue, vexFloatToInt ( vexJsonLoad<double> ( tName.m_pValue ) ) );
		case VEX_JSON_STRING: return ByKey ( tNode, vexJsonText ( tName.m_pValue ) );
		default: return VEX_JSON_END;
		}
	}
};

// The loop variable of Expr_ForIn_c: walks its path from the current element instead of from an
// attribute.
class Expr_Iterator_c final : public Expr_JsonField_c
{
public:
	// There is no column behind it, so it has nothing to prefetch.
	Expr_Iterator_c ( const int64_t * pElement, JsonPath_t tPath )
		: Expr_JsonField_c ( { {}, -1, VEX_ATTR_NONE }, std::move ( tPath ) ), m_pElement ( pElement )
	{
	}
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		// Read anew on each evaluation, because the loop changes the element between calls. 0
		// means that there is none.
		return m_pStrings && *m_pElement ? Walk ( vexJsonDeref ( *m_pElement, m_pStrings ), tMatch ) : 0;
	}

private:
	// Not owned: the loop node that holds the element must outlive this one.
	const int64_t * m_pElement;
};

// Looks up one constant key without a path to walk. The key's length and mask are kept in m_tKey,
// while ByKey() computes the mask on each step.
class Expr_JsonFastKey_c final : public Expr_JsonColumn_c
{
public:
	Expr_JsonFastKey_c ( const ExprLocatorTraits_t & tAttr, const CVexString & sKey )
		: Expr_JsonColumn_c ( tAttr ), m_tKey ( sKey.scstr (), sKey.Length () )
	{
	}
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		const uint64_t uOffset = tMatch.GetAttr ( m_tLocator );
		// Takes plain blob offsets alone; references, which Expr_JsonField_c also accepts, are not
		// resolved here.
		if ( !m_pStrings || !uOffset || m_eColumn != VEX_ATTR_JSON )
			return 0;
		const uint8_t * pBlob;
		if ( !vexUnpackStr ( m_pStrings + uint32_t ( uOffset ), &pBlob ) )
			return 0;
		// no bits: the top value is no object
		if ( !vexJsonLoadFixed<uint32_t> ( pBlob ) )
			return 0;
		// The search starts at the beginning of the blob, whose leading 32 bits belong to the root
		// object. It moves the node's pointer while pBlob stays, which gives Refer() the distance.
		BsonNode_t tNode = { pBlob, VEX_JSON_ROOT };
		tNode.m_eType = vexJsonFindByKey (
			VEX_JSON_ROOT, &tNode.m_pValue, m_tKey.m_sKey.cstr (), m_tKey.m_iLength, m_tKey.m_uMask );
		return Refer ( tNode, pBlob );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		const uint64_t uHash = vexFNV64 ( m_tKey.m_sKey.scstr (), m_tKey.m_iLength, uPrevHash );
		return HashColumn ( "Expr_JsonFastKey_c", tSchema, uHash, bDisable );
	}

private:
	JsonKey_t m_tKey;
};

class Expr_JsonFieldIsNull_c final : public Expr_Int_T<Expr_JsonFieldConv_c>
{
public:
	Expr_JsonFieldIsNull_c ( ExprPtr_t pArg, bool bIsNull )
		: Expr_Int_T ( std::move ( pArg ), "Expr_JsonFieldIsNull_c" ), m_bIsNull ( bIsNull )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const EVexJsonType eType = GetValue ( tMatch ).m_eType;
		// A missing value and a stored null count the same. With m_bIsNull false the comparison
		// turns the answer around.
		return ( eType == VEX_JSON_END || eType == VEX_JSON_NULL ) == m_bIsNull;
	}
	// The inherited version would return the text of the tested value instead of the answer.
	int StringEval ( const CVexMatch &, const uint8_t ** ppStr ) const override
	{
		*ppStr = nullptr;
		return 0;
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return HashOver ( tSchema, vexFNV64 ( &m_bIsNull, 1, uPrevHash ), bDisable );
	}

private:
	bool m_bIsNull;
};
} // namespace

void Expr_JsonFieldConv_c::Command ( EVexExprCommand eCmd, void * pArg )
{
	// Keeps the pool for GetValue() and then passes the command on, as the argument has to build
	// its references from the same pool.
	if ( eCmd == VEX_EXPR_SET_STRING_POOL )
		m_pStrings = static_cast<const uint8_t *> ( pArg );
	Expr_Unary_c::Command ( eCmd, pArg );
}

/// Calls with the number, in the type in which it is stored.
template <typename T, typename FUNC> static T ConvertNumber ( const BsonNode_t & tNode, FUNC fnConvert )
{
	switch ( tNode.m_eType )
	{
	// Widened to 64 bits, so the callbacks deal with two types, int64_t and double.
	case VEX_JSON_INT32: return fnConvert ( int64_t ( vexJsonLoad<int32_t> ( tNode.m_pValue ) ) );
	case VEX_JSON_INT64: return fnConvert ( vexJsonLoad<int64_t> ( tNode.m_pValue ) );
	case VEX_JSON_DOUBLE: return fnConvert ( vexJsonLoad<double> ( tNode.m_pValue ) );
	// True counts as 1. False, null, objects and arrays fall to the default and give 0.
	case VEX_JSON_TRUE: return fnConvert ( int64_t ( 1 ) );
	case VEX_JSON_STRING: break;
	default: return 0;
	}
	// Strings become numbers just when the setting allows it; otherwise, and for text that is no
	// number, the result is 0.
	if ( !g_bJsonAutoconvNumbers )
		return 0;
	const std::string_view sText = vexJsonText ( tNode.m_pValue );
	EVexJsonType eType;
	int64_t iValue;
	double fValue;
	if ( !vexJsonStringToNumber ( sText.data (), int ( sText.size () ), eType, iValue, fValue ) )
		return 0;
	// The type reported by the parser tells which of the two outputs to use.
	return eType == VEX_JSON_DOUBLE ? fnConvert ( fValue ) : fnConvert ( iValue );
}

float Expr_JsonFieldConv_c::Eval ( const CVexMatch & tMatch ) const
{
	// A float holds 24 bits of precision: 16777217 comes out as 16777216.
	return ConvertNumber<float> ( GetValue ( tMatch ), [] ( auto tValue ) { return float ( tValue ); } );
}

int Expr_JsonFieldConv_c::IntEval ( const CVexMatch & tMatch ) const
{
	return ConvertNumber<int> ( GetValue ( tMatch ),
		[] ( auto tValue )
		{
			// A plain cast of a double beyond the range of int is undefined, hence the helper. An
			// integer keeps its low 32 bits, so 4294967297 gives 1.
			if constexpr ( std::is_same_v<decltype ( tValue ), double> )
				return vexFloatToInt ( tValue );
			else
				return int ( tValue );
		} );
}

int64_t Expr_JsonFieldConv_c::Int64Eval ( const CVexMatch & tMatch ) const
{
	return ConvertNumber<int64_t> ( GetValue ( tMatch ),
		[] ( auto tValue )
		{
			if constexpr ( std::is_same_v<decltype ( tValue ), double> )
				return vexFloatToInt64 ( tValue );
			else
				return tValue;
		} );
}

// Writes fRest for doubles alone. The caller must clear it first, as vexJsonNumber() does.
int64_t vexJsonOtherNumber ( const BsonNode_t & tNode, float & fRest )
{
	return ConvertNumber<int64_t> ( tNode,
		[&] ( auto tValue )
		{
			if constexpr ( std::is_same_v<decltype ( tValue ), double> )
			{
				const int64_t iWhole = vexFloatToInt64 ( tValue );
				// Whole part and rest add up to the value: for 2.5 with a whole part of 2 the rest
				// is 0.5.
				fRest = float ( tValue - double ( iWhole ) );
				return iWhole;
			}
			else
				return tValue;
		} );
}

int64_t Expr_JsonFieldConv_c::GetNumber ( const CVexMatch & tMatch, float & fRest ) const
{
	return vexJsonNumber ( GetValue ( tMatch ), fRest );
}

int Expr_JsonFieldConv_c::StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const
{
	const BsonNode_t tNode = GetValue ( tMatch );
	*ppStr = nullptr;
	// Numbers are not turned into text here; they give a null pointer and length 0.
	if ( tNode.m_eType != VEX_JSON_STRING )
		return 0;
	const std::string_view sText = vexJsonText ( tNode.m_pValue );
	*ppStr = reinterpret_cast<const uint8_t *> ( sText.data () );
	// The pointer leads into the string pool, so the text belongs to the pool and its end is known
	// by this length.
	return int ( sText.size () );
}

// Returns a bare pointer to a new node, which the caller has to take over.
IVexExpr * vexJsonFieldConv ( IVexExpr * pExpr )
{
	return new Expr_JsonFieldConv_c ( ExprPtr_t::Share ( pExpr ) );
}

ExprPtr_t vexCreateJsonField ( const ExprLocatorTraits_t & tAttr, JsonPath_t tPath )
{
	return ExprPtr_t ( new Expr_JsonField_c ( tAttr, std::move ( tPath ) ) );
}

ExprPtr_t vexCreateJsonFastKey ( const ExprLocatorTraits_t & tAttr, const CVexString & sKey )
{
	return ExprPtr_t ( new Expr_JsonFastKey_c ( tAttr, sKey ) );
}

// pElement is read on each evaluation and must stay valid as long as the node.
ExprPtr_t vexCreateIterator ( const int64_t * pElement, JsonPath_t tPath )
{
	return ExprPtr_t ( new Expr_Iterator_c ( pElement, std::move ( tPath ) ) );
}

ExprPtr_t vexCreateJsonIsNull ( ExprPtr_t pArg, bool bIsNull )
{
	return ExprPtr_t ( new Expr_JsonFieldIsNull_c ( std::move ( pArg ), bIsNull ) );
}
