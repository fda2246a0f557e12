// What operators and functions of numbers share.

#pragma once

#include "query/expr/node_bases.h"

#include <cmath>

/// Whole numbers wrap around; unsigned arithmetic does that without undefined results.
template <typename T> using Wrapping_T = std::conditional_t<sizeof ( T ) == 8, uint64_t, uint32_t>;

struct Add_t
{
	template <typename T> static T Do ( T a, T b )
	{
		if constexpr ( std::is_same_v<T, float> )
			return a + b;
		else
			return T ( Wrapping_T<T> ( a ) + Wrapping_T<T> ( b ) );
	}
};
struct Sub_t
{
	template <typename T> static T Do ( T a, T b )
	{
		if constexpr ( std::is_same_v<T, float> )
			return a - b;
		else
			return T ( Wrapping_T<T> ( a ) - Wrapping_T<T> ( b ) );
	}
};
struct Mul_t
{
	template <typename T> static T Do ( T a, T b )
	{
		if constexpr ( std::is_same_v<T, float> )
			return a * b;
		else
			return T ( Wrapping_T<T> ( a ) * Wrapping_T<T> ( b ) );
	}
};

/// As far as single precision can tell.
inline bool vexIsSame ( float a, float b )
{
	return a == b || std::fabs ( double ( a - b ) ) <= 1e-6;
}

/// Computes in the type that the caller asks for: NODE has the function template Do() for all of them.
template <typename BASE, typename NODE> class Expr_Numeric_T : public BASE
{
public:
	using BASE::BASE;
	float Eval ( const CVexMatch & tMatch ) const override { return GetNode ().template Do<float> ( tMatch ); }
	int IntEval ( const CVexMatch & tMatch ) const override { return GetNode ().template Do<int> ( tMatch ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return GetNode ().template Do<int64_t> ( tMatch ); }

private:
	const NODE & GetNode () const { return static_cast<const NODE &> ( *this ); }
};

template <typename OP> class Expr_Arith_T final : public Expr_Numeric_T<Expr_Binary_c, Expr_Arith_T<OP>>
{
public:
	using Expr_Numeric_T<Expr_Binary_c, Expr_Arith_T>::Expr_Numeric_T;
	template <typename T> T Do ( const CVexMatch & tMatch ) const
	{
		const T tSecond = vexEvalAs<T> ( *this->m_pSecond, tMatch );
		return OP::Do ( vexEvalAs<T> ( *this->m_pFirst, tMatch ), tSecond );
	}
};

/// Also where a fraction is wanted the operands stay whole numbers: in single precision they would lose low digits.
template <typename OP> class Expr_Whole_T final : public Expr_Numeric_T<Expr_Binary_c, Expr_Whole_T<OP>>
{
public:
	using Expr_Numeric_T<Expr_Binary_c, Expr_Whole_T>::Expr_Numeric_T;
	template <typename T> T Do ( const CVexMatch & tMatch ) const
	{
		using Whole_t = std::conditional_t<std::is_same_v<T, float>, int64_t, T>;
		const Whole_t tSecond = vexEvalAs<Whole_t> ( *this->m_pSecond, tMatch );
		return T ( OP::Do ( vexEvalAs<Whole_t> ( *this->m_pFirst, tMatch ), tSecond ) );
	}
};
