// Functions over arrays within JSON attributes, which they read where they lie.

#include "query/expr/json_nodes.h"

#include "query/ascending_lists.h"

#include <algorithm>
#include <cmath>

/// Calls for each element of an array until it answers false.
template <typename FUNC> static void ForEachElement ( const BsonNode_t & tArray, FUNC fnElement )
{
	const uint8_t * p = tArray.m_pValue;
	// Stays VEX_JSON_END for mixed arrays, which means that a type byte precedes each element.
	EVexJsonType eElement = VEX_JSON_END;
	switch ( tArray.m_eType )
	{
	case VEX_JSON_INT32_VECTOR: eElement = VEX_JSON_INT32; break;
	case VEX_JSON_INT64_VECTOR: eElement = VEX_JSON_INT64; break;
	case VEX_JSON_DOUBLE_VECTOR: eElement = VEX_JSON_DOUBLE; break;
	case VEX_JSON_STRING_VECTOR: eElement = VEX_JSON_STRING; break;
	case VEX_JSON_MIXED_VECTOR: break;
	// Anything but an array makes no calls, so callers keep their initial result.
	default: return;
	}
	// These two kinds store their size ahead of the element count. It must be skipped, or it would
	// be taken for the count.
	if ( tArray.m_eType == VEX_JSON_STRING_VECTOR || tArray.m_eType == VEX_JSON_MIXED_VECTOR )
		vexJsonUnpackInt ( &p ); // the size
	const int iCount = int ( vexJsonUnpackInt ( &p ) );
	for ( int i = 0; i < iCount; i++ )
	{
		const EVexJsonType eType = eElement == VEX_JSON_END ? EVexJsonType ( *p++ ) : eElement;
		if ( !fnElement ( i, BsonNode_t{ p, eType } ) )
			return;
		// Moves p behind the value. The callback received its own copy of the pointer, so it
		// cannot disturb the walk.
		vexJsonSkipNode ( eType, &p );
	}
}

// Leaves iValue as it was when the value is not an integer.
static bool GetInt ( const BsonNode_t & tNode, int64_t & iValue )
{
	if ( tNode.m_eType == VEX_JSON_INT32 )
		iValue = vexJsonLoad<int32_t> ( tNode.m_pValue );
	else if ( tNode.m_eType == VEX_JSON_INT64 )
		iValue = vexJsonLoad<int64_t> ( tNode.m_pValue );
	else
		return false;
	return true;
}

namespace
{
class Expr_JsonFieldLength_c final : public Expr_Int_T<Expr_JsonFieldConv_c>
{
public:
	explicit Expr_JsonFieldLength_c ( ExprPtr_t pArg ) : Expr_Int_T ( std::move ( pArg ), "Expr_JsonFieldLength_c" ) {}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		// Without a string pool or a value the pointer is null, and the length is 0.
		const BsonNode_t tNode = GetValue ( tMatch );
		return tNode.m_pValue ? vexJsonFieldLength ( tNode.m_eType, tNode.m_pValue ) : 0;
	}
};

// Finds the smallest or largest element. Fold() handles numbers and FoldTexts() arrays of strings;
// the evaluation methods convert what these find.
class Expr_JsonFieldAggr_c final : public Expr_JsonFieldConv_c
{
public:
	// Whatever is not VEX_AGGR_MIN works as a maximum.
	Expr_JsonFieldAggr_c ( ExprPtr_t pArg, EVexAggrFunc eFunc )
		: Expr_JsonFieldConv_c ( std::move ( pArg ), "Expr_JsonFieldAggr_c" ), m_bMin ( eFunc == VEX_AGGR_MIN )
	{
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		const Result_t tResult = Fold ( tMatch );
		return tResult.m_bWhole ? float ( tResult.m_iValue ) : float ( tResult.m_fValue );
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const Result_t tResult = Fold ( tMatch );
		return tResult.m_bWhole ? int ( tResult.m_iValue ) : vexFloatToInt ( tResult.m_fValue );
	}
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		const Result_t tResult = Fold ( tMatch );
		return tResult.m_bWhole ? tResult.m_iValue : vexFloatToInt64 ( tResult.m_fValue );
	}
	// The inherited version would convert the array itself, which gives 0, so this one goes past
	// it to the general one.
	int64_t GetNumber ( const CVexMatch & tMatch, float & fRest ) const override
	{
		return IVexExpr::GetNumber ( tMatch, fRest );
	}
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		*ppStr = nullptr;
		const BsonNode_t tArray = GetValue ( tMatch );
		if ( tArray.m_eType == VEX_JSON_STRING_VECTOR )
			return vexGiveText ( FoldTexts ( tArray ), ppStr );
		// Relies on the numeric and mixed array types lying together in the enum. Other values
		// have no text here.
		if ( tArray.m_eType < VEX_JSON_INT32_VECTOR || tArray.m_eType > VEX_JSON_MIXED_VECTOR )
			return 0;
		const Result_t tResult = Fold ( tMatch );
		// Fractions are narrowed to float first, which agrees with Eval(): 1234567.891 prints as
		// 1234567.875000.
		const CVexString sText = tResult.m_bWhole ? vexFormat ( "%ld", long ( tResult.m_iValue ) )
												  : vexFormat ( "%f", double ( float ( tResult.m_fValue ) ) );
		return vexGiveText ( sText.View (), ppStr );
	}
	bool IsDataPtrAttr () const override { return true; }
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		// Keeps the minimum and the maximum of the same array apart.
		return HashOver ( tSchema, vexFNV64 ( &m_bMin, 1, uPrevHash ), bDisable );
	}

private:
	struct Result_t
	{
		// Tells which of the two values below counts.
		bool m_bWhole = false;
		int64_t m_iValue = 0;
		double m_fValue = 0;
	};
	bool m_bMin;

	/// Arrays of whole numbers are compared as such, all others as fractions. Without a number the result is 0.
	Result_t Fold ( const CVexMatch & tMatch ) const
	{
		const BsonNode_t tArray = GetValue ( tMatch );
		Result_t tResult;
		// Integers beyond 2^53 would run together as doubles: 9007199254740993 would equal
		// 9007199254740992.
		tResult.m_bWhole = tArray.m_eType == VEX_JSON_INT32_VECTOR || tArray.m_eType == VEX_JSON_INT64_VECTOR;
		bool bFirst = true;
		ForEachElement ( tArray,
			[&] ( int, const BsonNode_t & tNode )
			{
				int64_t iValue = 0;
				const bool bInt = GetInt ( tNode, iValue );
				// Mixed arrays may hold other things, which are passed over. bFirst stays set, so
				// the first number still counts as the first.
				if ( !bInt && tNode.m_eType != VEX_JSON_DOUBLE )
					return true;
				const double fValue = bInt ? double ( iValue ) : vexJsonLoad<double> ( tNode.m_pValue );
				const bool bLess = tResult.m_bWhole ? iValue < tResult.m_iValue : fValue < tResult.m_fValue;
				// The first number is taken unseen, or the initial 0 would win the minimum of [4,
				// 6]. For a maximum m_bMin is false, so a number is taken when it is not less: in
				// [3, 7, 5] 7 replaces 3, and 5 is dropped.
				if ( bFirst || bLess == m_bMin )
				{
					tResult.m_iValue = iValue;
					tResult.m_fValue = fValue;
				}
				bFirst = false;
				return true;
			} );
		return tResult;
	}

	// Compares bytes, without a collation, so "Z" comes before "a". The result is a view into the
	// string pool, empty for an empty array.
	std::string_view FoldTexts ( const BsonNode_t & tArray ) const
	{
		std::string_view sResult;
		ForEachElement ( tArray,
			[&] ( int i, const BsonNode_t & tNode )
			{
				const std::string_view sText = vexJsonText ( tNode.m_pValue );
				// The first text is taken without a comparison, since the empty start would beat
				// the others in a minimum.
				if ( !i || ( m_bMin ? sText < sResult : sText > sResult ) )
					sResult = sText;
				return true;
			} );
		return sResult;
	}
};

// Tells whether a value, or at least one element of an array, is in a list. The list is copied and
// sorted on construction, so later changes to the set do not reach the node.
class Expr_JsonFieldIn_c final : public Expr_Int_T<Expr_JsonFieldConv_c>
{
public:
	Expr_JsonFieldIn_c ( ExprPtr_t pArg, const InSet_t & tSet )
		: Expr_Int_T ( std::move ( pArg ), "Expr_JsonFieldIn_c" )
	{
		// A user variable brings integers alone; the other two lists stay empty.
		if ( tSet.m_pUservar )
			m_dInts.assign ( tSet.m_pUservar->begin (), tSet.m_pUservar->end () );
		else
		{
			m_dInts = tSet.m_pList->m_dInts;
			m_dFloats = tSet.m_pList->m_dFloats;
			// Texts are kept as hashes. IsListed() must use the same function and seed, and equal
			// hashes count as equal texts.
			for ( const CVexString & sText : tSet.m_pList->m_dStrings )
				m_dTexts.push_back ( vexFNV64 ( sText.scstr (), sText.Length (), VEX_FNV64_SEED ) );
		}
		// The searches by halves need ascending order. It also makes lists that differ just in
		// their order hash alike.
		std::sort ( m_dInts.begin (), m_dInts.end () );
		std::sort ( m_dFloats.begin (), m_dFloats.end () );
		std::sort ( m_dTexts.begin (), m_dTexts.end () );
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const BsonNode_t tNode = GetValue ( tMatch );
		// A single value is looked up itself. The check relies on the array types being neighbours
		// in the enum.
		if ( tNode.m_eType < VEX_JSON_STRING_VECTOR || tNode.m_eType > VEX_JSON_MIXED_VECTOR )
			return IsListed ( tNode );
		bool bFound = false;
		ForEachElement ( tNode,
			[&] ( int, const BsonNode_t & tElement )
			{
				bFound = IsListed ( tElement );
				// The first hit ends the walk. An empty array finds nothing.
				return !bFound;
			} );
		return bFound;
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		auto fnHash = [&] ( const auto & dValues )
		{ uPrevHash = vexFNV64 ( dValues.data (), int64_t ( dValues.size () * sizeof ( dValues[0] ) ), uPrevHash ); };
		fnHash ( m_dInts );
		fnHash ( m_dFloats );
		fnHash ( m_dTexts );
		return HashOver ( tSchema, uPrevHash, bDisable );
	}

private:
	std::vector<int64_t> m_dInts;
	std::vector<float> m_dFloats;
	std::vector<uint64_t> m_dTexts; ///< hashes

	// The tolerance is needed because listed fractions are floats: 0.1 as a float differs from 0.1
	// as a double by about 1.5e-9.
	template <typename T> static bool HasNear ( const std::vector<T> & dValues, double fValue )
	{
		static constexpr double NEAR = 1e-6;
		static constexpr size_t FEW = 64; ///< are looked through faster than cut in halves
		const auto fnIsNear = [=] ( T tListed ) { return std::fabs ( fValue - double ( tListed ) ) <= NEAR; };
		if ( dValues.size () <= FEW )
			return std::any_of ( dValues.begin (), dValues.end (), fnIsNear );
		const VecTraits_T<const T> dAscending ( dValues.data (), int64_t ( dValues.size () ) );
		// Skips the values that lie too far below. The next one decides alone, since those after
		// it are no nearer from above. For 2.0000005 the value 1 is skipped, and 2 is within the
		// tolerance.
		const int64_t iPlace =
			vexCountFirst ( dAscending, [=] ( T tListed ) { return fValue - double ( tListed ) > NEAR; } );
		return iPlace < dAscending.GetLength () && fnIsNear ( dAscending[iPlace] );
	}

	bool IsListed ( const BsonNode_t & tNode ) const
	{
		if ( tNode.m_eType == VEX_JSON_STRING )
		{
			const std::string_view sText = vexJsonText ( tNode.m_pValue );
			const uint64_t uHash = vexFNV64 ( sText.data (), int64_t ( sText.size () ), VEX_FNV64_SEED );
			return std::binary_search ( m_dTexts.begin (), m_dTexts.end (), uHash );
		}
		int64_t iValue = 0;
		const bool bInt = GetInt ( tNode, iValue );
		// While no fractions are listed, integers are compared exactly, over their full 64 bits.
		if ( bInt && m_dFloats.empty () )
			return std::binary_search ( m_dInts.begin (), m_dInts.end (), iValue );
		// Booleans, nulls and objects are not in a list.
		if ( !bInt && tNode.m_eType != VEX_JSON_DOUBLE )
			return false;
		const double fValue = bInt ? double ( float ( iValue ) ) : vexJsonLoad<double> ( tNode.m_pValue );
		return HasNear ( m_dFloats, fValue ) || HasNear ( m_dInts, fValue );
	}
};
} // namespace

// The argument starts out null. SetArray() has to follow before evaluation, because GetValue()
// calls it as soon as a string pool is set.
Expr_ForIn_c::Expr_ForIn_c ( bool bStopOnFalse, bool bIndex )
	: Expr_Int_T ( ExprPtr_t (), "Expr_ForIn_c" ), m_bStopOnFalse ( bStopOnFalse ), m_bIndex ( bIndex )
{
}

// Runs the condition over the elements and returns the outcome of the last one tested, as a truth
// value or as its index. Without elements or a condition the result is 0, or -1 for an index.
int Expr_ForIn_c::IntEval ( const CVexMatch & tMatch ) const
{
	int iResult = m_bIndex ? -1 : 0;
	if ( !m_pCondition )
		return iResult;
	ForEachElement ( GetValue ( tMatch ),
		[&] ( int i, const BsonNode_t & tNode )
		{
			// Must precede the condition, whose loop variables read the element through the
			// pointer from GetElement(). Evaluation writes to the node, so two threads must not
			// share it.
			m_iElement = vexJsonRef ( tNode.m_eType, tNode.m_pValue, m_pStrings );
			const bool bTrue = m_pCondition->Eval ( tMatch ) != 0.0f;
			iResult = m_bIndex ? ( bTrue ? i : -1 ) : bTrue;
			// Goes on while the outcome settles nothing. Stopping on false, x > 1 over [5, 1, 7]
			// passes 5, fails at 1 and returns 0 without testing 7.
			return bTrue == m_bStopOnFalse;
		} );
	return iResult;
}

void Expr_ForIn_c::Command ( EVexExprCommand eCmd, void * pArg )
{
	Expr_JsonFieldConv_c::Command ( eCmd, pArg );
	// The condition needs the same string pool, as the element reference is an offset into it.
	if ( m_pCondition )
		m_pCondition->Command ( eCmd, pArg );
}

void Expr_ForIn_c::FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
{
	Expr_JsonFieldConv_c::FixupLocator ( pOldSchema, pNewSchema );
	if ( m_pCondition )
		m_pCondition->FixupLocator ( pOldSchema, pNewSchema );
}

uint64_t Expr_ForIn_c::GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable )
{
	// Distinguishes the kinds of loop: 1 stops on false, 0 stops on true, and 2 stops on true and
	// gives the index.
	const uint8_t uFlags = uint8_t ( m_bStopOnFalse | m_bIndex << 1 );
	uint64_t uHash = vexFNV64 ( &uFlags, 1, uPrevHash );
	if ( m_pCondition )
		uHash = m_pCondition->GetHash ( tSchema, uHash, bDisable );
	return HashOver ( tSchema, uHash, bDisable );
}

ExprPtr_t vexCreateJsonLength ( ExprPtr_t pArg )
{
	return ExprPtr_t ( new Expr_JsonFieldLength_c ( std::move ( pArg ) ) );
}

ExprPtr_t vexCreateJsonAggregate ( ExprPtr_t pArg, EVexAggrFunc eFunc )
{
	return ExprPtr_t ( new Expr_JsonFieldAggr_c ( std::move ( pArg ), eFunc ) );
}

// Needs a set with either a user variable or a list; the set may go once this returns.
ExprPtr_t vexCreateJsonIn ( ExprPtr_t pArg, const InSet_t & tSet )
{
	return ExprPtr_t ( new Expr_JsonFieldIn_c ( std::move ( pArg ), tSet ) );
}
