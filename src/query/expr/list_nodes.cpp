/*
 * Builds and evaluates expression nodes that test a value or a multi-value column against a list,
 * place a value among bounds, add up weights by mask bits, or map keys to values. The vexCreate
 * functions at the end choose the node class, and ForType chooses the type it computes in.
 * Constant lists are converted once, when the node is built; for each match the node evaluates its
 * arguments or reads its column. Nodes that hold constants outside their argument nodes must mix
 * them into GetHash themselves, or different lists would hash alike.
 */
#include "query/expr/list_nodes.h"

#include "query/value_conditions.h"

#include <algorithm>

namespace
{
// Whole numbers come first and floats after them: m_dInts {1, 3} with m_dFloats {2.5} gives 1, 3,
// 2.5. The result suits membership tests, not uses where position counts.
template <typename T> vex::Vector_T<T> GetValues ( const ConstList_c & tList )
{
	vex::Vector_T<T> dValues;
	for ( int64_t iValue : tList.m_dInts )
		dValues.Add ( T ( iValue ) );
	for ( float fValue : tList.m_dFloats )
	{
		if constexpr ( std::is_same_v<T, float> )
			dValues.Add ( fValue );
		else if constexpr ( sizeof ( T ) == 8 )
			dValues.Add ( vexFloatToInt64 ( fValue ) );
		else
			dValues.Add ( vexFloatToInt ( fValue ) );
	}
	return dValues;
}

// The result so far seeds the hash of the next value, so the same values in another order hash
// differently. An empty list gives the bare seed.
template <typename LIST> uint64_t HashValues ( const LIST & dValues )
{
	uint64_t uHash = VEX_FNV64_SEED;
	for ( const auto & tValue : dValues )
		uHash = vexFNV64 ( &tValue, sizeof ( tValue ), uHash );
	return uHash;
}

/// Hashes the values of a node before its argument.
class Expr_ArgVsValues_c : public Expr_Int_T<Expr_Unary_c>
{
public:
	Expr_ArgVsValues_c ( const char * sTag, ExprPtr_t pArg, uint64_t uValueHash )
		: Expr_Int_T ( sTag, std::move ( pArg ) ), m_uValueHash ( uValueHash )
	{
	}
	// HashOver adds the argument and the tag to the mixed-in value hash. Without that mix, x IN
	// (1,2) and x IN (3,4) would hash alike.
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return HashOver ( tSchema, uPrevHash ^ m_uValueHash, bDisable );
	}

private:
	uint64_t m_uValueHash;
};

template <typename T> class Expr_In_c final : public Expr_ArgVsValues_c
{
public:
	// The base is initialised before m_dValues, so the hash is taken before dValues is moved away.
	// It also precedes the sort below: (1,2) and (2,1) accept the same values but hash
	// differently.
	Expr_In_c ( ExprPtr_t pArg, vex::Vector_T<T> dValues )
		: Expr_ArgVsValues_c ( "Expr_In_c", std::move ( pArg ), HashValues ( dValues ) ),
		  m_dValues ( std::move ( dValues ) )
	{
		std::sort ( m_dValues.begin (), m_dValues.end () );
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		return vexHasValue ( m_dValues, vexEvalAs<T> ( *m_pFirst, tMatch ) );
	}

private:
	vex::Vector_T<T> m_dValues;
};

// Compares as 64-bit integers whatever type the argument has. The set must not be null, as the
// constructor already reads it for the hash; the reference held here keeps it alive as long as the
// node.
class Expr_InUservar_c final : public Expr_ArgVsValues_c
{
public:
	Expr_InUservar_c ( ExprPtr_t pArg, CVexRefcountedPtr<UservarIntSet_c> pSet )
		: Expr_ArgVsValues_c ( "Expr_InUservar_c", std::move ( pArg ), HashValues ( *pSet ) ),
		  m_pSet ( std::move ( pSet ) )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		return vexHasValue ( *m_pSet, m_pFirst->Int64Eval ( tMatch ) );
	}

private:
	CVexRefcountedPtr<UservarIntSet_c> m_pSet;
};

/// For nodes that read a multi-value column themselves.
class Expr_OverMva_c : public IVexExpr
{
public:
	Expr_OverMva_c ( const char * sTag, const ExprLocatorTraits_t & tAttr, uint64_t uParamHash )
		: m_tColumn ( tAttr ), m_sTag ( sTag ), m_uParamHash ( uParamHash )
	{
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override { m_tColumn.HandleCommand ( eCmd, pArg ); }
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		m_tColumn.FixupLocator ( pOldSchema, pNewSchema );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		const uint64_t uHash = m_tColumn.HashFlag ( uPrevHash ) ^ m_uParamHash;
		return m_tColumn.HashColumn ( m_sTag, tSchema, uHash, bDisable );
	}

protected:
	MvaColumn_t m_tColumn;

private:
	// Only the pointer is stored, so the text must outlive the node, as a string literal does.
	const char * m_sTag;
	uint64_t m_uParamHash;
};

// The list is held as 64-bit values for both column widths; only the reading of the column's words
// differs.
class Expr_MVAIn_c final : public Expr_Int_T<Expr_OverMva_c>
{
public:
	Expr_MVAIn_c ( const ExprLocatorTraits_t & tAttr, vex::Vector_T<int64_t> dValues )
		: Expr_Int_T ( "Expr_MVAIn_c", tAttr, HashValues ( dValues ) ), m_dValues ( std::move ( dValues ) ),
		  m_tValues ( m_dValues )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const uint32_t * pList = m_tColumn.GetList ( tMatch );
		return m_tColumn.Is64 () ? m_tValues.HasAnyOf ( MvaValues_T<int64_t> ( pList ) )
								 : m_tValues.HasAnyOf ( MvaValues_T<uint32_t> ( pList ) );
	}

private:
	const vex::Vector_T<int64_t> m_dValues;
	// Built from m_dValues. Members are initialised in order of declaration, so this one has to
	// stay below it.
	const ValueList_c m_tValues;
};

// Reads one end of the stored list instead of scanning it: the first value for VEX_AGGR_MIN, the
// last for any other function. This relies on the values being stored in ascending order.
class Expr_MVAAggr_c final : public Expr_OverMva_c
{
public:
	Expr_MVAAggr_c ( const ExprLocatorTraits_t & tAttr, EVexAggrFunc eFunc )
		: Expr_OverMva_c ( "Expr_MVAAggr_c", tAttr, uint64_t ( eFunc ) ), m_eFunc ( eFunc )
	{
	}
	float Eval ( const CVexMatch & tMatch ) const override { return float ( Int64Eval ( tMatch ) ); }
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( Int64Eval ( tMatch ) ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		const VecTraits_T<const uint32_t> dWords = m_tColumn.GetWords ( tMatch );
		const int64_t iWords = m_tColumn.Is64 () ? 2 : 1;
		// Fewer words than one value needs count as an empty list, which gives 0; the pointers
		// below would otherwise leave the array.
		if ( dWords.GetLength () < iWords )
			return 0;
		// With 64-bit values and six words, the last value starts at word 6 - 2 = 4.
		const uint32_t * pValue = m_eFunc == VEX_AGGR_MIN ? dWords.begin () : dWords.end () - iWords;
		return iWords == 2 ? vexMva64 ( pValue ) : int64_t ( *pValue );
	}

private:
	EVexAggrFunc m_eFunc;
};

class Expr_MVALength_c final : public Expr_Int_T<Expr_OverMva_c>
{
public:
	explicit Expr_MVALength_c ( const ExprLocatorTraits_t & tAttr ) : Expr_Int_T ( "Expr_MVALength_c", tAttr, 0 ) {}
	// A 64-bit value takes two words, so six words are three such values or six 32-bit ones.
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		return int ( m_tColumn.GetWords ( tMatch ).GetLength () / ( m_tColumn.Is64 () ? 2 : 1 ) );
	}
};

// Counts the bounds before the first one greater than the value, or all of them if none is. With
// bounds 1, 5, 10 the value 0 gives 0, 5 gives 2 and 10 gives 3. Bounds after the deciding one are
// not evaluated.
template <typename T> class Expr_Interval_c final : public Expr_Int_T<Expr_Args_c>
{
public:
	explicit Expr_Interval_c ( std::vector<ExprPtr_t> dArgs ) : Expr_Int_T ( "Expr_Interval_c", std::move ( dArgs ) ) {}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const T tValue = vexEvalAs<T> ( *m_dArgs[0], tMatch );
		for ( size_t i = 1; i < m_dArgs.size (); i++ )
			if ( tValue < vexEvalAs<T> ( *m_dArgs[i], tMatch ) )
				return int ( i ) - 1;
		return int ( m_dArgs.size () ) - 1;
	}
};

template <typename T> class Expr_IntervalConst_c final : public Expr_ArgVsValues_c
{
public:
	Expr_IntervalConst_c ( ExprPtr_t pArg, std::vector<T> dBounds )
		: Expr_ArgVsValues_c ( "Expr_IntervalConst_c", std::move ( pArg ), HashValues ( dBounds ) ),
		  m_dBounds ( std::move ( dBounds ) )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const T tValue = vexEvalAs<T> ( *m_pFirst, tMatch );
		// A linear scan gives the same answer as Expr_Interval_c even for bounds that are not
		// ascending; a binary search might not.
		auto pBound = std::find_if ( m_dBounds.begin (), m_dBounds.end (), [=] ( T t ) { return tValue < t; } );
		return int ( pBound - m_dBounds.begin () );
	}

private:
	std::vector<T> m_dBounds;
};

// Adds the weights whose mask bit is set, the lowest bit belonging to the first weight. Mask 5
// (binary 101) with weights 10, 20, 30 gives 10 + 30 = 40.
template <typename T> class Expr_Bitdot_c final : public Expr_Args_c
{
public:
	explicit Expr_Bitdot_c ( std::vector<ExprPtr_t> dArgs ) : Expr_Args_c ( "Expr_Bitdot_c", std::move ( dArgs ) ) {}
	float Eval ( const CVexMatch & tMatch ) const override { return float ( Sum ( tMatch ) ); }
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		if constexpr ( std::is_same_v<T, float> )
			return vexFloatToInt ( Sum ( tMatch ) );
		else
			return int ( Sum ( tMatch ) );
	}
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		if constexpr ( std::is_same_v<T, float> )
			return vexFloatToInt64 ( Sum ( tMatch ) );
		else
			return Sum ( tMatch );
	}

private:
	// Integers are added as unsigned, where overflow wraps instead of being undefined. The inner
	// conditional swaps float for int because make_unsigned is instantiated even when its branch
	// is not chosen, and it rejects float.
	T Sum ( const CVexMatch & tMatch ) const
	{
		using Sum_t = std::conditional_t<std::is_same_v<T, float>, float,
			std::make_unsigned_t<std::conditional_t<std::is_same_v<T, float>, int, T>>>;
		int64_t iMask = m_dArgs[0]->Int64Eval ( tMatch );
		Sum_t tSum = 0;
		// A negative mask keeps its sign when shifted and never reaches 0, so the number of
		// weights ends the loop then. Mask bits beyond the last weight have no effect.
		for ( size_t i = 1; i < m_dArgs.size () && iMask; i++, iMask >>= 1 )
			if ( iMask & 1 )
				tSum += Sum_t ( vexEvalAs<T> ( *m_dArgs[i], tMatch ) );
		return T ( tSum );
	}
};

class Expr_Remap_c final : public Expr_Binary_c
{
public:
	Expr_Remap_c ( ExprPtr_t pCond, ExprPtr_t pDefault, const ConstList_c & tKeys, const ConstList_c & tValues )
		: Expr_Binary_c ( "Expr_Remap_c", std::move ( pCond ), std::move ( pDefault ) )
	{
		// One list supplies the values: with any float present, m_dFloats[i] belongs to key i,
		// otherwise m_dInts[i]. That list has to be at least as long as the keys.
		const bool bFloat = !tValues.m_dFloats.empty ();
		for ( size_t i = 0; i < tKeys.m_dInts.size (); i++ )
			m_dPairs.push_back (
				{ tKeys.m_dInts[i], bFloat ? vexFloatToInt64 ( tValues.m_dFloats[i] ) : tValues.m_dInts[i],
					bFloat ? tValues.m_dFloats[i] : float ( tValues.m_dInts[i] ) } );
		// of equal keys the first one counts
		std::stable_sort ( m_dPairs.begin (), m_dPairs.end () );
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		const Pair_t * pPair = Find ( tMatch );
		return pPair ? pPair->m_fValue : m_pSecond->Eval ( tMatch );
	}
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( Int64Eval ( tMatch ) ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		const Pair_t * pPair = Find ( tMatch );
		return pPair ? pPair->m_iValue : m_pSecond->Int64Eval ( tMatch );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		for ( const Pair_t & tPair : m_dPairs )
		{
			// Hashed field by field, since Pair_t may end in padding bytes whose content is not
			// defined, and these could make equal pairs hash differently.
			uPrevHash = vexFNV64 ( &tPair.m_iKey, sizeof ( tPair.m_iKey ), uPrevHash );
			uPrevHash = vexFNV64 ( &tPair.m_iValue, sizeof ( tPair.m_iValue ), uPrevHash );
			uPrevHash = vexFNV64 ( &tPair.m_fValue, sizeof ( tPair.m_fValue ), uPrevHash );
		}
		return Expr_Binary_c::GetHash ( tSchema, uPrevHash, bDisable );
	}

private:
	struct Pair_t
	{
		int64_t m_iKey;
		// Kept beside the float so that whole numbers stay exact: 16777217 as a float becomes
		// 16777216.
		int64_t m_iValue;
		float m_fValue;
		// Compares keys only; with the value included, the stable sort would no longer keep equal
		// keys in their given order.
		bool operator<( const Pair_t & rhs ) const { return m_iKey < rhs.m_iKey; }
	};
	std::vector<Pair_t> m_dPairs;

	// Gives null when no pair has the key, and the callers then evaluate the default. Keys 3, 1, 3
	// with values 10, 20, 30 sort to 1, 3, 3, and looking up 3 lands on the pair with 10.
	const Pair_t * Find ( const CVexMatch & tMatch ) const
	{
		const Pair_t tKey{ m_pFirst->Int64Eval ( tMatch ), 0, 0 };
		auto pPair = std::lower_bound ( m_dPairs.begin (), m_dPairs.end (), tKey );
		return pPair != m_dPairs.end () && pPair->m_iKey == tKey.m_iKey ? &*pPair : nullptr;
	}
};

/// Calls with a value of the type that an operation computes in.
template <typename FUNC> ExprPtr_t ForType ( EVexAttr eType, FUNC fnCreate )
{
	if ( eType == VEX_ATTR_INTEGER )
		return fnCreate ( int () );
	if ( eType == VEX_ATTR_BIGINT )
		return fnCreate ( int64_t () );
	// Any other type is computed as float. Just one of the calls is made, which is why callers may
	// move their arguments inside the function they pass.
	return fnCreate ( float () );
}
} // namespace

ExprPtr_t vexCreateIn ( ExprPtr_t pArg, EVexAttr eArgType, const InSet_t & tSet )
{
	// The user variable takes precedence; without one, m_pList must be set.
	if ( tSet.m_pUservar )
		return ExprPtr_t ( new Expr_InUservar_c ( std::move ( pArg ), tSet.m_pUservar ) );
	// Both sides are compared in the wider type, so an integer argument against a list with 2.5 is
	// evaluated as float.
	return ForType ( WidestNumericType ( eArgType, tSet.m_pList->m_eRetType ), [&]<typename T> ( T )
		{ return ExprPtr_t ( new Expr_In_c<T> ( std::move ( pArg ), GetValues<T> ( *tSet.m_pList ) ) ); } );
}

ExprPtr_t vexCreateMvaIn ( const ExprLocatorTraits_t & tAttr, const InSet_t & tSet )
{
	if ( !tSet.m_pUservar )
		return ExprPtr_t ( new Expr_MVAIn_c ( tAttr, GetValues<int64_t> ( *tSet.m_pList ) ) );
	vex::Vector_T<int64_t> dValues;
	// Copies the values, so unlike Expr_InUservar_c the node holds no reference to the shared set.
	dValues.Append ( *tSet.m_pUservar );
	return ExprPtr_t ( new Expr_MVAIn_c ( tAttr, std::move ( dValues ) ) );
}

ExprPtr_t vexCreateInterval ( std::vector<ExprPtr_t> dArgs, EVexAttr eType, bool bConstBounds )
{
	return ForType ( eType,
		[&]<typename T> ( T )
		{
			if ( !bConstBounds )
				return ExprPtr_t ( new Expr_Interval_c<T> ( std::move ( dArgs ) ) );
			std::vector<T> dBounds;
			// Constant bounds are evaluated here against an empty match, so bConstBounds may be
			// set only when no bound reads a row.
			for ( size_t i = 1; i < dArgs.size (); i++ )
				dBounds.push_back ( vexEvalAs<T> ( *dArgs[i], CVexMatch () ) );
			return ExprPtr_t ( new Expr_IntervalConst_c<T> ( std::move ( dArgs[0] ), std::move ( dBounds ) ) );
		} );
}

ExprPtr_t vexCreateBitdot ( std::vector<ExprPtr_t> dArgs, EVexAttr eType )
{
	return ForType (
		eType, [&]<typename T> ( T ) { return ExprPtr_t ( new Expr_Bitdot_c<T> ( std::move ( dArgs ) ) ); } );
}

// The keys and values are copied into the node's pairs, so neither list has to outlive this call.
ExprPtr_t vexCreateRemap ( ExprPtr_t pCond, ExprPtr_t pDefault, const ConstList_c & tKeys, const ConstList_c & tValues )
{
	return ExprPtr_t ( new Expr_Remap_c ( std::move ( pCond ), std::move ( pDefault ), tKeys, tValues ) );
}

ExprPtr_t vexCreateMvaAggregate ( const ExprLocatorTraits_t & tAttr, EVexAggrFunc eFunc )
{
	return ExprPtr_t ( new Expr_MVAAggr_c ( tAttr, eFunc ) );
}

ExprPtr_t vexCreateMvaLength ( const ExprLocatorTraits_t & tAttr )
{
	return ExprPtr_t ( new Expr_MVALength_c ( tAttr ) );
}
