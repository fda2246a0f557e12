/*
 * Builds the node for an operator token and evaluates arithmetic, comparisons and logic. The type
 * of a test is fixed when it is built: NewTest picks int, int64_t or float from eArgType, and
 * Expr_Test_T hands it to the Do of its OP. That Do gets the operand nodes and not their values,
 * which lets And_t and Or_t skip the second one and Compare_T choose how to read numbers. The
 * operands move into the new node; for an unknown token they stay where they are.
 */
#include "query/expr/operator_nodes.h"

#include "query/expr/arithmetic.h"
#include "query/expr/expr_grammar.h"

#include <cmath>

namespace
{
struct WholeMod_t
{
	// By -1 the remainder is 0 for every number, and answering at once avoids a % b for the lowest
	// one, whose quotient overflows. The sign follows a: -7 by 3 gives -1.
	template <typename T> static T Do ( T a, T b ) { return !b || b == -1 ? 0 : a % b; }
};
struct WholeAnd_t
{
	template <typename T> static T Do ( T a, T b ) { return a & b; }
};
struct WholeOr_t
{
	template <typename T> static T Do ( T a, T b ) { return a | b; }
};

class Expr_Div_c final : public Expr_Binary_c
{
public:
	using Expr_Binary_c::Expr_Binary_c;
	float Eval ( const CVexMatch & tMatch ) const override
	{
		// The divisor comes first: if it is 0, so is the result, and the dividend is not
		// evaluated. 7 by 2 gives 3.5; the division that cuts is WholeDiv_t among the numeric
		// functions.
		const float fSecond = m_pSecond->Eval ( tMatch );
		return fSecond == 0.0f ? 0.0f : m_pFirst->Eval ( tMatch ) / fSecond;
	}
};

/// 1 or 0, computed in one type whatever the caller asks for.
template <typename OP, typename T> class Expr_Test_T final : public Expr_Int_T<Expr_Binary_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		return OP::template Do<T> ( *m_pFirst, *m_pSecond, tMatch );
	}
};

template <typename COMP> struct Compare_T
{
	template <typename T> static bool Do ( const IVexExpr & a, const IVexExpr & b, const CVexMatch & tMatch )
	{
		// True for int64_t alone, as int and float take 4 bytes.
		if constexpr ( sizeof ( T ) == 8 )
		{
			// 64 bits are what numbers within JSON are compared in
			float fFirst;
			float fSecond;
			// GetNumber returns a whole number and fills a float. Whole numbers that differ decide
			// alone, so 16777216 and 16777217 are told apart although they round to the same
			// float.
			const T tFirst = a.GetNumber ( tMatch, fFirst );
			const T tSecond = b.GetNumber ( tMatch, fSecond );
			// For 2.5 < 2.7 both whole numbers are 2, so the floats have to settle it.
			return tFirst == tSecond ? COMP::Do ( fFirst, fSecond ) : COMP::Do ( tFirst, tSecond );
		}
		else
			return COMP::Do ( vexEvalAs<T> ( a, tMatch ), vexEvalAs<T> ( b, tMatch ) );
	}
};
struct Lt_t
{
	template <typename T> static bool Do ( T a, T b ) { return a < b; }
};
struct Gt_t
{
	template <typename T> static bool Do ( T a, T b ) { return a > b; }
};
struct Lte_t
{
	template <typename T> static bool Do ( T a, T b ) { return a <= b; }
};
struct Gte_t
{
	template <typename T> static bool Do ( T a, T b ) { return a >= b; }
};
struct Eq_t
{
	template <typename T> static bool Do ( T a, T b )
	{
		// Reached for int64_t tests too, when Compare_T turns to the floats.
		if constexpr ( std::is_same_v<T, float> )
			return vexIsSame ( a, b );
		else
			return a == b;
	}
};
struct Ne_t
{
	template <typename T> static bool Do ( T a, T b )
	{
		// Floats differ when they are more than 1e-6 apart, so 1 and 1.0000005 do not. The limit
		// is absolute: above 16, neighbouring floats are further apart than that, and any
		// difference counts. With NaN the result is false.
		if constexpr ( std::is_same_v<T, float> )
			return std::fabs ( double ( a - b ) ) > 1e-6;
		else
			return a != b;
	}
};
struct And_t
{
	template <typename T> static bool Do ( const IVexExpr & a, const IVexExpr & b, const CVexMatch & tMatch )
	{
		// Stops after a first operand of 0, leaving the second unevaluated. The signature matches
		// Do of Compare_T, so Expr_Test_T can take either.
		return vexEvalAs<T> ( a, tMatch ) != 0 && vexEvalAs<T> ( b, tMatch ) != 0;
	}
};
struct Or_t
{
	template <typename T> static bool Do ( const IVexExpr & a, const IVexExpr & b, const CVexMatch & tMatch )
	{
		// Stops after a first operand other than 0.
		return vexEvalAs<T> ( a, tMatch ) != 0 || vexEvalAs<T> ( b, tMatch ) != 0;
	}
};

template <typename T> class Expr_Not_T final : public Expr_Int_T<Expr_Unary_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	int IntEval ( const CVexMatch & tMatch ) const override { return !vexEvalAs<T> ( *m_pFirst, tMatch ); }
};

class Expr_Neg_c final : public Expr_Unary_c
{
public:
	using Expr_Unary_c::Expr_Unary_c;
	float Eval ( const CVexMatch & tMatch ) const override { return -m_pFirst->Eval ( tMatch ); }
	int IntEval ( const CVexMatch & tMatch ) const override { return Sub_t::Do ( 0, m_pFirst->IntEval ( tMatch ) ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		// T is given because the int 0 and an int64_t would not let it be deduced.
		return Sub_t::Do<int64_t> ( 0, m_pFirst->Int64Eval ( tMatch ) );
	}
};

// Takes a and b by reference but moves from them, so a caller must not use them afterwards.
template <typename NODE> ExprPtr_t NewBinary ( const char * sTag, ExprPtr_t & a, ExprPtr_t & b )
{
	return ExprPtr_t ( new NODE ( sTag, std::move ( a ), std::move ( b ) ) );
}

// dTags names the node for int, int64_t and float, in this order. Any type but the two integer
// ones is computed in float.
template <typename OP>
ExprPtr_t NewTest ( const char * const ( &dTags )[3], EVexAttr eArgType, ExprPtr_t & a, ExprPtr_t & b )
{
	switch ( eArgType )
	{
	case VEX_ATTR_INTEGER: return NewBinary<Expr_Test_T<OP, int>> ( dTags[0], a, b );
	case VEX_ATTR_BIGINT: return NewBinary<Expr_Test_T<OP, int64_t>> ( dTags[1], a, b );
	default: return NewBinary<Expr_Test_T<OP, float>> ( dTags[2], a, b );
	}
}
} // namespace

ExprPtr_t vexCreateOperator ( int iToken, EVexAttr eArgType, ExprPtr_t a, ExprPtr_t b )
{
	switch ( iToken )
	{
	case '+': return NewBinary<Expr_Arith_T<Add_t>> ( "Expr_Add_c", a, b );
	case '-': return NewBinary<Expr_Arith_T<Sub_t>> ( "Expr_Sub_c", a, b );
	case '*': return NewBinary<Expr_Arith_T<Mul_t>> ( "Expr_Mul_c", a, b );
	case '/': return NewBinary<Expr_Div_c> ( "Expr_Div_c", a, b );
	case '%': return NewBinary<Expr_Whole_T<WholeMod_t>> ( "Expr_Mod_c", a, b );
	case '&': return NewBinary<Expr_Whole_T<WholeAnd_t>> ( "Expr_BitAnd_c", a, b );
	case '|': return NewBinary<Expr_Whole_T<WholeOr_t>> ( "Expr_BitOr_c", a, b );
	case '<':
		return NewTest<Compare_T<Lt_t>> ( { "Expr_LtInt_c", "Expr_LtInt64_c", "Expr_LtFloat_c" }, eArgType, a, b );
	case '>':
		return NewTest<Compare_T<Gt_t>> ( { "Expr_GtInt_c", "Expr_GtInt64_c", "Expr_GtFloat_c" }, eArgType, a, b );
	case TOK_LTE:
		return NewTest<Compare_T<Lte_t>> ( { "Expr_LteInt_c", "Expr_LteInt64_c", "Expr_LteFloat_c" }, eArgType, a, b );
	case TOK_GTE:
		return NewTest<Compare_T<Gte_t>> ( { "Expr_GteInt_c", "Expr_GteInt64_c", "Expr_GteFloat_c" }, eArgType, a, b );
	case TOK_EQ:
		return NewTest<Compare_T<Eq_t>> ( { "Expr_EqInt_c", "Expr_EqInt64_c", "Expr_EqFloat_c" }, eArgType, a, b );
	case TOK_NE:
		return NewTest<Compare_T<Ne_t>> ( { "Expr_NeInt_c", "Expr_NeInt64_c", "Expr_NeFloat_c" }, eArgType, a, b );
	case TOK_AND: return NewTest<And_t> ( { "Expr_AndInt_c", "Expr_AndInt64_c", "Expr_AndFloat_c" }, eArgType, a, b );
	case TOK_OR: return NewTest<Or_t> ( { "Expr_OrInt_c", "Expr_OrInt64_c", "Expr_OrFloat_c" }, eArgType, a, b );
	// The unary operators use a alone and ignore b.
	case TOK_NEG: return ExprPtr_t ( new Expr_Neg_c ( "Expr_Neg_c", std::move ( a ) ) );
	case TOK_NOT:
		// Needs its own width: 4294967296 has 32 lower bits of 0, so cut to an int it would pass
		// for 0 and be negated to 1.
		if ( eArgType == VEX_ATTR_BIGINT )
			return ExprPtr_t ( new Expr_Not_T<int64_t> ( "Expr_NotInt64_c", std::move ( a ) ) );
		return ExprPtr_t ( new Expr_Not_T<int> ( "Expr_NotInt_c", std::move ( a ) ) );
	default: return {};
	}
}
