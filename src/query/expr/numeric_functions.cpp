/*
 * Nodes for functions of numbers, and the factories that build them from a function code and its
 * argument nodes. A node asks the arguments it needs for their value of the current match as a
 * float, an int or an int64_t, and mostly leaves the arithmetic to a small struct with a static
 * Do. Functions of one fraction sit in a table that serves both vexCreateNumericFunction and
 * vexGetMathFunction, so a folded constant and a node give the same number. The factories move
 * nodes out of dArgs and rely on the caller for their number. Of these nodes, the random generator
 * alone keeps state between evaluations.
 */
#include "query/expr/numeric_functions.h"

#include "base/random.h"
#include "query/expr/arithmetic.h"

#include <algorithm>
#include <cmath>

namespace
{
/// By 0 gives 0; the lowest number by -1 wraps.
struct WholeDiv_t
{
	// The lowest number divided by -1 overflows, which is undefined in C++, so that divisor is
	// handled by a subtraction in Wrapping_T. Other quotients are cut towards zero: -7 by 2 gives
	// -3.
	template <typename T> static T Do ( T a, T b ) { return !b ? 0 : b == -1 ? T ( 0 - Wrapping_T<T> ( a ) ) : a / b; }
};
struct Min_t
{
	// With NaN on either side the comparison fails and b is returned; Max_t returns a in that
	// case.
	template <typename T> static T Do ( T a, T b ) { return a < b ? a : b; }
};
struct Max_t
{
	template <typename T> static T Do ( T a, T b ) { return b > a ? b : a; }
};

class Expr_Abs_c final : public Expr_Unary_c
{
public:
	using Expr_Unary_c::Expr_Unary_c;
	float Eval ( const CVexMatch & tMatch ) const override { return std::fabs ( m_pFirst->Eval ( tMatch ) ); }
	int IntEval ( const CVexMatch & tMatch ) const override { return Abs<int> ( tMatch ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return Abs<int64_t> ( tMatch ); }

private:
	// Integers take this path instead of the float one, as a float holds whole numbers exactly
	// only up to 2^24.
	template <typename T> T Abs ( const CVexMatch & tMatch ) const
	{
		const T tValue = vexEvalAs<T> ( *m_pFirst, tMatch );
		// T is spelled out because the literal 0 is an int, which would clash with an int64_t if T
		// were deduced.
		return tValue > 0 ? tValue : Sub_t::Do<T> ( 0, tValue );
	}
};

class Expr_Sint_c final : public Expr_Int_T<Expr_Unary_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	int IntEval ( const CVexMatch & tMatch ) const override { return m_pFirst->IntEval ( tMatch ); }
};

/// Reads a number within a JSON attribute without its fraction.
class Expr_Bigint_c final : public Expr_Unary_c
{
public:
	using Expr_Unary_c::Expr_Unary_c;
	float Eval ( const CVexMatch & tMatch ) const override { return float ( m_pFirst->Int64Eval ( tMatch ) ); }
	int IntEval ( const CVexMatch & tMatch ) const override { return m_pFirst->IntEval ( tMatch ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return m_pFirst->Int64Eval ( tMatch ); }
};

/// Computed in 64 bits before it is cut to 32.
class Expr_Cut_c final : public Expr_Unary_c
{
public:
	using Expr_Unary_c::Expr_Unary_c;
	float Eval ( const CVexMatch & tMatch ) const override { return m_pFirst->Eval ( tMatch ); }
	// Keeps the lower 32 bits of the finished result: 4294967301, which is 2^32 + 5, becomes 5.
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( m_pFirst->Int64Eval ( tMatch ) ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return m_pFirst->Int64Eval ( tMatch ); }
};

/// A function of fractions. Whole numbers come from cutting its result.
template <typename OP> class Expr_Math_T final : public Expr_Unary_c
{
public:
	using Expr_Unary_c::Expr_Unary_c;
	// Do has to stay a plain function from float to float, as MathEntry also stores its address
	// for constants.
	float Eval ( const CVexMatch & tMatch ) const override { return OP::Do ( m_pFirst->Eval ( tMatch ) ); }
};
struct Ceil_t
{
	static float Do ( float f ) { return std::ceil ( f ); }
};
struct Floor_t
{
	static float Do ( float f ) { return std::floor ( f ); }
};
struct Sin_t
{
	static float Do ( float f ) { return std::sin ( f ); }
};
struct Cos_t
{
	static float Do ( float f ) { return std::cos ( f ); }
};
struct Exp_t
{
	static float Do ( float f ) { return std::exp ( f ); }
};
struct Sqrt_t
{
	// The test fails for NaN too, so negative numbers, 0 and NaN all give 0.
	static float Do ( float f ) { return f > 0 ? std::sqrt ( f ) : 0.0f; }
};
struct Ln_t
{
	// Gives 0 where the logarithm would be minus infinity or NaN. Log2_t and Log10_t keep the same
	// rule.
	static float Do ( float f ) { return f > 0 ? std::log ( f ) : 0.0f; }
};
struct Log2_t
{
	// Changes the base by the factor 1 / ln 2: for 8, 2.0794 * 1.4427 gives 3.
	static float Do ( float f ) { return f > 0 ? float ( double ( std::log ( f ) ) * 1.4426950408889634 ) : 0.0f; }
};
struct Log10_t
{
	static float Do ( float f ) { return f > 0 ? float ( double ( std::log ( f ) ) * 0.4342944819032518 ) : 0.0f; }
};
struct Trunc_t
{
	// Has no entry in the table of functions; vexCreateTruncation builds its node.
	static float Do ( float f ) { return std::trunc ( f ); }
};

template <typename OP> class Expr_Math2_T final : public Expr_Binary_c
{
public:
	using Expr_Binary_c::Expr_Binary_c;
	float Eval ( const CVexMatch & tMatch ) const override
	{
		// Evaluated in a statement of its own, because C++ leaves the order of function arguments
		// open.
		const float fSecond = m_pSecond->Eval ( tMatch );
		return OP::Do ( m_pFirst->Eval ( tMatch ), fSecond );
	}
};
struct Pow_t
{
	static float Do ( float a, float b ) { return std::pow ( a, b ); }
};
struct Atan2_t
{
	static float Do ( float a, float b ) { return std::atan2 ( a, b ); }
};

class Expr_Fibonacci_c final : public Expr_Int_T<Expr_Unary_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	/// By doubling: F(2k) = F(k) ( 2 F(k+1) - F(k) ), F(2k+1) = F(k)^2 + F(k+1)^2.
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const int iArg = m_pFirst->IntEval ( tMatch );
		if ( iArg < 0 )
			return 0;
		// a and b are F(k) and F(k+1), where k is the number formed by the bits of iArg read so
		// far. Unsigned numbers wrap at 2^32, where a signed overflow would be undefined.
		uint32_t a = 0;
		uint32_t b = 1;
		// Starts at bit 30, as the sign bit is 0 here. Leading zeros leave the pair at 0 and 1.
		// For 5, binary 101, the pair becomes (1, 1), then (1, 2), then (5, 8), and a is the
		// result.
		for ( int iBit = 30; iBit >= 0; iBit-- )
		{
			const uint32_t uEven = a * ( 2 * b - a );
			const uint32_t uOdd = a * a + b * b;
			const bool bSet = iArg >> iBit & 1;
			a = bSet ? uOdd : uEven;
			b = bSet ? uEven + uOdd : uOdd;
		}
		// Exact up to F(46) = 1836311903. F(47) = 2971215073 no longer fits an int and comes out
		// as -1323752223.
		return int ( a );
	}
};

// A xorshift generator with a multiplied output. Eval is const but advances m_uState, so two
// threads must not evaluate one node at once.
class Expr_Rand_c final : public Expr_Unary_c
{
public:
	Expr_Rand_c ( ExprPtr_t pSeed, bool bConstSeed )
		: Expr_Unary_c ( "Expr_Rand_c", std::move ( pSeed ) ), m_bConstSeed ( bConstSeed )
	{
		vexAutoSrand ();
		// Two draws form the start state, the first one in the upper half. It is used when there
		// is no seed node; otherwise the first Eval replaces it.
		m_uState = uint64_t ( vexRand () ) << 32;
		m_uState += vexRand ();
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		constexpr uint64_t MULTIPLIER = 0x2545F4914F6CDD1DULL;
		if ( m_pFirst )
		{
			const uint64_t uSeed = uint64_t ( m_pFirst->Int64Eval ( tMatch ) );
			// Setting a constant seed each time would give every match the same number. With a
			// varying seed, equal seeds give equal numbers whatever came before.
			if ( !m_bConstSeed || m_bFirst )
				m_uState = uSeed;
			m_bFirst = false;
		}
		if ( !m_uState )
			m_uState = MULTIPLIER; // from 0 the generator never gets away
		// These three steps can be undone, so they never turn a state other than 0 into 0.
		m_uState ^= m_uState >> 12;
		m_uState ^= m_uState << 25;
		m_uState ^= m_uState >> 27;
		// The product wraps at 64 bits, and the factor is 2^-64, which brings it between 0 and 1.
		// Rounding to float can reach 1 itself.
		return float ( double ( m_uState * MULTIPLIER ) * 5.421010862427522e-20 );
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & bDisable ) override
	{
		// A cached result would repeat old random numbers.
		bDisable = true;
		return 0;
	}

private:
	bool m_bConstSeed;
	mutable bool m_bFirst = true;
	mutable uint64_t m_uState;
};

// Expr_Binary_c looks after the first two arguments, so each call that walks the tree has to be
// passed on to m_pThird here. It is used without a check and must not be null.
class ExprThreeway_c : public Expr_Binary_c
{
public:
	ExprThreeway_c ( const char * sTag, ExprPtr_t pFirst, ExprPtr_t pSecond, ExprPtr_t pThird )
		: Expr_Binary_c ( sTag, std::move ( pFirst ), std::move ( pSecond ) ), m_pThird ( std::move ( pThird ) )
	{
	}
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		Expr_Binary_c::FixupLocator ( pOldSchema, pNewSchema );
		m_pThird->FixupLocator ( pOldSchema, pNewSchema );
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		Expr_Binary_c::Command ( eCmd, pArg );
		m_pThird->Command ( eCmd, pArg );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		// Each hash feeds the next, so the order of the arguments counts. The tag goes in last and
		// separates functions that have the same arguments.
		uint64_t uHash = m_pFirst->GetHash ( tSchema, uPrevHash, bDisable );
		uHash = m_pSecond->GetHash ( tSchema, uHash, bDisable );
		uHash = m_pThird->GetHash ( tSchema, uHash, bDisable );
		return vexFNV64cont ( m_sTag, uHash );
	}

protected:
	ExprPtr_t m_pThird;
};

/// ( first * second ) OP third
template <typename OP> class Expr_MulThen_T final : public Expr_Numeric_T<ExprThreeway_c, Expr_MulThen_T<OP>>
{
public:
	using Expr_Numeric_T<ExprThreeway_c, Expr_MulThen_T>::Expr_Numeric_T;
	// All three values and both steps use the type T. For 2, 3 and 4 the result is 10 with Add_t
	// and 24 with Mul_t.
	template <typename T> T Do ( const CVexMatch & tMatch ) const
	{
		const T tFirst = vexEvalAs<T> ( *this->m_pFirst, tMatch );
		const T tProduct = Mul_t::Do ( tFirst, vexEvalAs<T> ( *this->m_pSecond, tMatch ) );
		return OP::Do ( tProduct, vexEvalAs<T> ( *this->m_pThird, tMatch ) );
	}
};

class Expr_If_c final : public Expr_Numeric_T<ExprThreeway_c, Expr_If_c>
{
public:
	using Expr_Numeric_T::Expr_Numeric_T;
	template <typename T> T Do ( const CVexMatch & tMatch ) const
	{
		// Only the chosen branch is evaluated. The condition is read in T as well.
		return vexEvalAs<T> ( vexEvalAs<T> ( *m_pFirst, tMatch ) != 0 ? *m_pSecond : *m_pThird, tMatch );
	}
};
} // namespace

/// A function that nodes and the folding of constants share.
struct MathEntry_t
{
	Func_e m_eFunc;
	const char * m_sTag;
	// The same Do that the node of m_fnNew calls.
	MathFunction_fn m_fnDo;
	ExprPtr_t ( *m_fnNew ) ( const char * sTag, std::vector<ExprPtr_t> & dArgs );
};

// Moves the node out of dArgs[0], so there must be at least one; New2 and New3 need two and three.
template <typename NODE> static ExprPtr_t New1 ( const char * sTag, std::vector<ExprPtr_t> & dArgs )
{
	return ExprPtr_t ( new NODE ( sTag, std::move ( dArgs[0] ) ) );
}
template <typename OP> static constexpr MathEntry_t MathEntry ( Func_e eFunc, const char * sTag )
{
	return { eFunc, sTag, OP::Do, New1<Expr_Math_T<OP>> };
}
static const MathEntry_t * FindMathEntry ( Func_e eFunc )
{
	// A further function of one fraction needs a line here and no case in
	// vexCreateNumericFunction.
	static constexpr MathEntry_t dEntries[] = {
		MathEntry<Ceil_t> ( FUNC_CEIL, "Expr_Ceil_c" ),
		MathEntry<Floor_t> ( FUNC_FLOOR, "Expr_Floor_c" ),
		MathEntry<Sin_t> ( FUNC_SIN, "Expr_Sin_c" ),
		MathEntry<Cos_t> ( FUNC_COS, "Expr_Cos_c" ),
		MathEntry<Ln_t> ( FUNC_LN, "Expr_Ln_c" ),
		MathEntry<Log2_t> ( FUNC_LOG2, "Expr_Log2_c" ),
		MathEntry<Log10_t> ( FUNC_LOG10, "Expr_Log10_c" ),
		MathEntry<Exp_t> ( FUNC_EXP, "Expr_Exp_c" ),
		MathEntry<Sqrt_t> ( FUNC_SQRT, "Expr_Sqrt_c" ),
	};
	const MathEntry_t * pEntry = std::ranges::find ( dEntries, eFunc, &MathEntry_t::m_eFunc );
	return pEntry == std::end ( dEntries ) ? nullptr : pEntry;
}

MathFunction_fn vexGetMathFunction ( Func_e eFunc )
{
	const MathEntry_t * pEntry = FindMathEntry ( eFunc );
	return pEntry ? pEntry->m_fnDo : nullptr;
}

template <typename NODE> static ExprPtr_t New2 ( const char * sTag, std::vector<ExprPtr_t> & dArgs )
{
	return ExprPtr_t ( new NODE ( sTag, std::move ( dArgs[0] ), std::move ( dArgs[1] ) ) );
}
template <typename NODE> static ExprPtr_t New3 ( const char * sTag, std::vector<ExprPtr_t> & dArgs )
{
	return ExprPtr_t ( new NODE ( sTag, std::move ( dArgs[0] ), std::move ( dArgs[1] ), std::move ( dArgs[2] ) ) );
}

ExprPtr_t vexCreateNumericFunction ( Func_e eFunc, std::vector<ExprPtr_t> & dArgs )
{
	if ( const MathEntry_t * pEntry = FindMathEntry ( eFunc ) )
		return pEntry->m_fnNew ( pEntry->m_sTag, dArgs );
	switch ( eFunc )
	{
	case FUNC_ABS: return New1<Expr_Abs_c> ( "Expr_Abs_c", dArgs );
	case FUNC_SINT: return New1<Expr_Sint_c> ( "Expr_Sint_c", dArgs );
	case FUNC_FIBONACCI: return New1<Expr_Fibonacci_c> ( "Expr_Fibonacci_c", dArgs );
	case FUNC_MIN: return New2<Expr_Arith_T<Min_t>> ( "Expr_Min_c", dArgs );
	case FUNC_MAX: return New2<Expr_Arith_T<Max_t>> ( "Expr_Max_c", dArgs );
	case FUNC_IDIV: return New2<Expr_Whole_T<WholeDiv_t>> ( "Expr_Idiv_c", dArgs );
	case FUNC_POW: return New2<Expr_Math2_T<Pow_t>> ( "Expr_Pow_c", dArgs );
	case FUNC_ATAN2: return New2<Expr_Math2_T<Atan2_t>> ( "Expr_Atan2_c", dArgs );
	case FUNC_IF: return New3<Expr_If_c> ( "Expr_If_c", dArgs );
	case FUNC_MADD: return New3<Expr_MulThen_T<Add_t>> ( "Expr_Madd_c", dArgs );
	case FUNC_MUL3: return New3<Expr_MulThen_T<Mul_t>> ( "Expr_Mul3_c", dArgs );
	// dArgs has not been touched on this path, so the caller still has its nodes.
	default: return {};
	}
}

ExprPtr_t vexCreateTruncation ( ExprPtr_t pArg )
{
	return ExprPtr_t ( new Expr_Math_T<Trunc_t> ( "Expr_Trunc_c", std::move ( pArg ) ) );
}

ExprPtr_t vexCreateBigint ( ExprPtr_t pArg )
{
	return ExprPtr_t ( new Expr_Bigint_c ( "Expr_Bigint_c", std::move ( pArg ) ) );
}

ExprPtr_t vexCreateCut ( ExprPtr_t pArg )
{
	return ExprPtr_t ( new Expr_Cut_c ( "Expr_Cut_c", std::move ( pArg ) ) );
}

ExprPtr_t vexCreateRand ( ExprPtr_t pSeed, bool bConstSeed )
{
	return ExprPtr_t ( new Expr_Rand_c ( std::move ( pSeed ), bConstSeed ) );
}
