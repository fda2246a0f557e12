// Simplifies a finished tree: constants move together and are computed once, and two operations become one.

#include "query/expr/expr_parser.h"

#include "query/expr/expr_grammar.h"
#include "query/expr/numeric_functions.h"

#include <cmath>

static bool IsAddSub ( int iToken )
{
	return iToken == '+' || iToken == '-';
}

static bool IsArith ( int iToken )
{
	return IsAddSub ( iToken ) || iToken == '*' || iToken == '/';
}

// Constants can be regrouped only within a family: + with -, or * with /.
static bool SameFamily ( int iToken1, int iToken2 )
{
	return IsArith ( iToken1 ) && IsArith ( iToken2 ) && IsAddSub ( iToken1 ) == IsAddSub ( iToken2 );
}

/// Multiplying by the reciprocal gives what dividing gives only for powers of two, and for 0, by which both give 0.
static bool GetReciprocal ( float fValue, float & fResult )
{
	fResult = fValue == 0.0f ? 0.0f : 1.0f / fValue;
	int iExponent;
	// frexp() gives a fraction of exactly 0.5 for a power of two: 8 is 0.5 * 2^4, and its
	// reciprocal 0.125 is exact, while 3 is 0.75 * 2^2 and is refused. isnormal() refuses a
	// reciprocal that became infinite or lost bits by being too small. fResult is only meant to be
	// used when the result is true.
	return fValue == 0.0f || ( std::fabs ( std::frexp ( fValue, &iExponent ) ) == 0.5f && std::isnormal ( fResult ) );
}

/// Dividing by 0 gives 0 either way.
static bool IsExactQuotient ( float a, float b )
{
	// The product of two floats fits a double without rounding, so the comparison is exact: 6 / 3
	// passes, 1 / 3 does not.
	return b == 0.0f || double ( a / b ) * double ( b ) == double ( a );
}

static EVexAttr TypeOfInt ( int64_t iValue )
{
	return iValue == int32_t ( iValue ) ? VEX_ATTR_INTEGER : VEX_ATTR_BIGINT;
}

/// Whole numbers wrap around.
static int64_t Compute ( int iToken, int64_t a, int64_t b )
{
	// Signed overflow would be undefined, so the work is done on unsigned numbers. Whatever is not
	// + or - is multiplied, so callers keep '/' away from here.
	const uint64_t uA = uint64_t ( a );
	const uint64_t uB = uint64_t ( b );
	return int64_t ( iToken == '+' ? uA + uB : iToken == '-' ? uA - uB : uA * uB );
}

static float Compute ( int iToken, float a, float b )
{
	switch ( iToken )
	{
	case '+': return a + b;
	case '-': return a - b;
	case '*': return a * b;
	default: return b == 0.0f ? 0.0f : a / b;
	}
}

// A missing child, -1, is no constant, so callers need not test for it first.
bool ExprParser_t::IsConst ( int iNode ) const
{
	if ( iNode < 0 )
		return false;
	const int iToken = m_dNodes[size_t ( iNode )].m_iToken;
	return iToken == TOK_CONST_INT || iToken == TOK_CONST_FLOAT;
}

// The node must be a constant, as the union is read by its token. A large whole number is rounded:
// 16777217 becomes 16777216.
float ExprParser_t::GetConstFloat ( int iNode ) const
{
	const ExprNode_t & tNode = m_dNodes[size_t ( iNode )];
	return tNode.m_iToken == TOK_CONST_INT ? float ( tNode.m_iConst ) : tNode.m_fConst;
}

// Collects each node before its children and the right side before the left, then reverses that:
// for a + b the result is a, b, +. The stack is a vector, so deep trees cannot exhaust the call
// stack.
std::vector<int> ExprParser_t::PostOrder ( int iRoot ) const
{
	std::vector<int> dOrder;
	std::vector<int> dStack{ iRoot };
	while ( !dStack.empty () )
	{
		const int i = dStack.back ();
		dStack.pop_back ();
		dOrder.push_back ( i );
		if ( m_dNodes[size_t ( i )].m_iLeft >= 0 )
			dStack.push_back ( m_dNodes[size_t ( i )].m_iLeft );
		if ( m_dNodes[size_t ( i )].m_iRight >= 0 )
			dStack.push_back ( m_dNodes[size_t ( i )].m_iRight );
	}
	return { dOrder.rbegin (), dOrder.rend () };
}

int ExprParser_t::GetHeight () const
{
	std::vector<int> dHeights ( m_dNodes.size () );
	auto fnHeight = [&] ( int i ) { return i < 0 ? 0 : dHeights[size_t ( i )]; };
	for ( int i : PostOrder ( m_iRoot ) )
	{
		const ExprNode_t & tNode = m_dNodes[size_t ( i )];
		// Children come first in the order, so their heights are known by now. A leaf has height
		// 1.
		dHeights[size_t ( i )] = 1 + std::max ( fnHeight ( tNode.m_iLeft ), fnHeight ( tNode.m_iRight ) );
	}
	return fnHeight ( m_iRoot );
}

void ExprParser_t::Optimize ()
{
	// A pass covers the whole tree before the next one starts: folding looks for constants on the
	// left, where the first pass puts them, and the last pass merges what could not be folded. The
	// order is computed anew for each pass, because the one before may have relinked nodes.
	for ( auto fnPass :
		{ &ExprParser_t::CanonizePass, &ExprParser_t::ConstantFoldPass, &ExprParser_t::VariousOptimizationsPass } )
		for ( int iNode : PostOrder ( m_iRoot ) )
			( this->*fnPass ) ( iNode );
}

void ExprParser_t::CanonizePass ( int iNode )
{
	ExprNode_t & tNode = Node ( iNode );
	if ( tNode.m_iToken == TOK_FUNC && ( tNode.m_iFunc == FUNC_CURRENT_USER || tNode.m_iFunc == FUNC_CONNECTION_ID ) )
	{
		// m_iConst lies in the same union as m_iFunc, so the function is forgotten from here on.
		tNode.m_iToken = TOK_CONST_INT;
		tNode.m_iConst = 0;
		return;
	}
	if ( !IsArith ( tNode.m_iToken ) )
		return;

	// a constant goes to the left
	if ( IsConst ( tNode.m_iRight ) && !IsConst ( tNode.m_iLeft ) )
	{
		ExprNode_t & tConst = Node ( tNode.m_iRight );
		float fReciprocal;
		if ( tNode.m_iToken == '/' )
		{
			// x / 4 becomes 0.25 * x, but x / 3 is left alone with its constant on the right,
			// since a third is not exact.
			if ( !GetReciprocal ( GetConstFloat ( tNode.m_iRight ), fReciprocal ) )
				return;
			tNode.m_iToken = '*';
			tConst.m_iToken = TOK_CONST_FLOAT;
			tConst.m_eRetType = VEX_ATTR_FLOAT;
			tConst.m_fConst = fReciprocal;
		}
		else if ( tNode.m_iToken == '-' )
		{
			// x - 5 becomes -5 + x. Only then may the sides be swapped below.
			tNode.m_iToken = '+';
			if ( tConst.m_iToken == TOK_CONST_INT )
			{
				tConst.m_iConst = Compute ( '-', int64_t ( 0 ), tConst.m_iConst );
				// The negated value may need another type: 2147483648 is a BIGINT, but -2147483648
				// fits an INTEGER.
				tConst.m_eRetType = TypeOfInt ( tConst.m_iConst );
			}
			else
				tConst.m_fConst = -tConst.m_fConst;
		}
		std::swap ( tNode.m_iLeft, tNode.m_iRight );
	}

	// and up: N = ( C op1 y ) op0 z. Not over a division: 100*53/100 is 53, but 100*(53/100) is a little less
	const int iLeft = tNode.m_iLeft;
	ExprNode_t & tLeft = Node ( iLeft );
	if ( !SameFamily ( tNode.m_iToken, tLeft.m_iToken ) || !IsConst ( tLeft.m_iLeft ) || tNode.m_iToken == '/' ||
		 tLeft.m_iToken == '/' )
		return;
	// N becomes C op1 ( y op z ), reusing the left node for y and z, so that C rises to where the
	// parent can find it.
	const int iConst = tLeft.m_iLeft;
	const int iY = tLeft.m_iRight;
	const int iZ = tNode.m_iRight;
	if ( Node ( iY ).m_eRetType == VEX_ATTR_JSON_FIELD && Node ( iZ ).m_eRetType == VEX_ATTR_JSON_FIELD )
		return; // the constant gives them their type
	const int iOp0 = tNode.m_iToken;
	tNode.m_iLeft = iConst;
	tNode.m_iRight = iLeft;
	tLeft.m_iLeft = iY;
	tLeft.m_iRight = iZ;
	tNode.m_iToken = tLeft.m_iToken;
	// Behind a minus the operator must flip: ( 5 - y ) + z is 5 - ( y - z ), and ( 5 - y ) - z is
	// 5 - ( y + z ).
	tLeft.m_iToken = tNode.m_iToken != '-' ? iOp0 : iOp0 == '+' ? '-' : '+';
	// what is computed without the constant has a type of its own
	tLeft.m_eArgType = tLeft.m_eRetType = GetWidestRet ( tLeft.m_iLeft, tLeft.m_iRight );
}

// Relies on children being visited first: in 2 * 3 + 4 the product is already the constant 6 when
// the sum is reached. The result is written into the node itself, so its parent keeps a valid
// index.
void ExprParser_t::ConstantFoldPass ( int iNode )
{
	ExprNode_t & tNode = Node ( iNode );
	const bool bLeftConst = IsConst ( tNode.m_iLeft );
	if ( !bLeftConst )
		return;
	ExprNode_t & tLeft = Node ( tNode.m_iLeft );
	const bool bLeftInt = tLeft.m_iToken == TOK_CONST_INT;

	if ( tNode.m_iToken == TOK_NEG || tNode.m_iToken == TOK_NOT )
	{
		const bool bNeg = tNode.m_iToken == TOK_NEG;
		if ( bLeftInt )
			tNode.m_iConst = bNeg ? Compute ( '-', int64_t ( 0 ), tLeft.m_iConst ) : !tLeft.m_iConst;
		else
			tNode.m_fConst = bNeg ? -tLeft.m_fConst : tLeft.m_fConst == 0.0f ? 1.0f : 0.0f;
		// The result is a constant of the same kind as the operand. The child is then unlinked, so
		// that later walks see a leaf.
		tNode.m_iToken = tLeft.m_iToken;
		tNode.m_iLeft = -1;
		return;
	}
	// m_iFunc may be read only after the token has been tested, as it shares its memory with other
	// fields. A single argument hangs directly on the left, without a comma node.
	if ( tNode.m_iToken == TOK_FUNC && g_dFuncs[tNode.m_iFunc].m_iArgs == 1 )
	{
		FoldFunction ( tNode, tLeft );
		return;
	}
	if ( !IsArith ( tNode.m_iToken ) )
		return;

	if ( IsConst ( tNode.m_iRight ) )
	{
		const ExprNode_t & tRight = Node ( tNode.m_iRight );
		// Division is done in floats even for two whole numbers: 7 / 2 gives 3.5.
		if ( bLeftInt && tRight.m_iToken == TOK_CONST_INT && tNode.m_iToken != '/' )
		{
			// The operator must be read before the token is overwritten.
			tNode.m_iConst = Compute ( tNode.m_iToken, tLeft.m_iConst, tRight.m_iConst );
			tNode.m_iToken = TOK_CONST_INT;
		}
		else
		{
			tNode.m_fConst =
				Compute ( tNode.m_iToken, GetConstFloat ( tNode.m_iLeft ), GetConstFloat ( tNode.m_iRight ) );
			tNode.m_iToken = TOK_CONST_FLOAT;
		}
		tNode.m_iLeft = tNode.m_iRight = -1;
		return;
	}

	// L op0 ( C op1 y )
	const ExprNode_t & tRight = Node ( tNode.m_iRight );
	if ( !SameFamily ( tNode.m_iToken, tRight.m_iToken ) || !IsConst ( tRight.m_iLeft ) )
		return;
	const ExprNode_t & tConst = Node ( tRight.m_iLeft );
	const int iOp0 = tNode.m_iToken;
	// 6 / ( 3 * y ) may become 2 / y, but 1 / ( 3 * y ) stays, since the rounded third would
	// change the result.
	if ( iOp0 == '/' && !IsExactQuotient ( GetConstFloat ( tNode.m_iLeft ), GetConstFloat ( tRight.m_iLeft ) ) )
		return;
	if ( bLeftInt && tConst.m_iToken == TOK_CONST_INT && iOp0 != '/' )
	{
		// The combined constant replaces L in place. Two whole numbers are combined in 64 bits, as
		// floats would lose digits.
		tLeft.m_iConst = Compute ( iOp0, tLeft.m_iConst, tConst.m_iConst );
		tLeft.m_eRetType = TypeOfInt ( tLeft.m_iConst );
	}
	else
	{
		tLeft.m_fConst = Compute ( iOp0, GetConstFloat ( tNode.m_iLeft ), GetConstFloat ( tRight.m_iLeft ) );
		tLeft.m_iToken = TOK_CONST_FLOAT;
		tLeft.m_eRetType = VEX_ATTR_FLOAT;
	}
	const bool bSame = iOp0 == tRight.m_iToken;
	// Equal operators cancel out: 10 - ( 4 - y ) is 6 + y and 8 / ( 4 / y ) is 2 * y. Different
	// ones leave the inverse: 10 + ( 4 - y ) is 14 - y and 2 * ( 3 / y ) is 6 / y.
	tNode.m_iToken = IsAddSub ( iOp0 ) ? ( bSame ? '+' : '-' ) : ( bSame ? '*' : '/' );
	tNode.m_iRight = tRight.m_iRight;
}

void ExprParser_t::FoldFunction ( ExprNode_t & tNode, const ExprNode_t & tArg )
{
	const bool bInt = tArg.m_iToken == TOK_CONST_INT;
	const float fArg = bInt ? float ( tArg.m_iConst ) : tArg.m_fConst;
	// Read before anything is written, since the result goes into the same union.
	const Func_e eFunc = Func_e ( tNode.m_iFunc );
	const MathFunction_fn fnMath = vexGetMathFunction ( eFunc );
	// A function without a math function is left as a call, except abs(), which is computed here.
	if ( !fnMath && eFunc != FUNC_ABS )
		return;
	tNode.m_iToken = TOK_CONST_INT;
	// The absolute value of a whole number avoids floats to keep all of its digits.
	if ( eFunc == FUNC_ABS && bInt )
		tNode.m_iConst = tArg.m_iConst < 0 ? Compute ( '-', int64_t ( 0 ), tArg.m_iConst ) : tArg.m_iConst;
	else if ( eFunc == FUNC_CEIL || eFunc == FUNC_FLOOR )
		tNode.m_iConst = vexFloatToInt64 ( fnMath ( fArg ) );
	else
	{
		tNode.m_fConst = fnMath ? fnMath ( fArg ) : std::fabs ( fArg );
		tNode.m_iToken = TOK_CONST_FLOAT;
	}
	tNode.m_iLeft = -1;
}

void ExprParser_t::VariousOptimizationsPass ( int iNode )
{
	ExprNode_t tNode = Node ( iNode ); // new nodes move the old ones
	if ( ( tNode.m_iToken == '+' || tNode.m_iToken == '*' ) && tNode.m_iRight >= 0 )
	{
		const bool bLeft = Node ( tNode.m_iLeft ).m_iToken == '*';
		if ( !bLeft && Node ( tNode.m_iRight ).m_iToken != '*' )
			return;
		// The product becomes the first two arguments and the other side the third: a * b + c
		// turns into FUNC_MADD and a * b * c into FUNC_MUL3. If both sides are products, the left
		// one is opened up and the right one stays a single argument.
		const int iMul = bLeft ? tNode.m_iLeft : tNode.m_iRight;
		const int iOther = bLeft ? tNode.m_iRight : tNode.m_iLeft;

		// what the type check refuses must still reach it as an operator
		auto fnNumber = [this] ( int i )
		{
			const EVexAttr eType = Node ( i ).m_eRetType;
			return eType <= VEX_ATTR_BIGINT || eType == VEX_ATTR_TOKENCOUNT || eType == VEX_ATTR_JSON_FIELD;
		};
		if ( !fnNumber ( Node ( iMul ).m_iLeft ) || !fnNumber ( Node ( iMul ).m_iRight ) || !fnNumber ( iOther ) )
			return;

		// The multiplication turns into the inner comma node, and the node added below is the
		// outer one, so GatherArgs() finds three arguments in order.
		Node ( iMul ).m_iToken = ',';
		Node ( iMul ).m_iArgs = 2;
		ExprNode_t tArgs{ ',', tNode.m_eRetType, tNode.m_eArgType };
		tArgs.m_iArgs = 3;
		tArgs.m_iLeft = iMul;
		tArgs.m_iRight = iOther;
		const int iArgs = Add ( tArgs );
		// Taken only after Add(), which may have moved the nodes.
		ExprNode_t & tFunc = Node ( iNode );
		tFunc.m_iFunc = tNode.m_iToken == '+' ? FUNC_MADD : FUNC_MUL3;
		tFunc.m_iToken = TOK_FUNC;
		tFunc.m_iLeft = iArgs;
		tFunc.m_iRight = -1;
		return;
	}
	float fReciprocal;
	// Catches divisors that became constant only by folding: in x / ( 2.0 * 4 ) the divisor is now
	// 8.0, and the node becomes x * 0.125.
	if ( tNode.m_iToken == '/' && Node ( tNode.m_iRight ).m_iToken == TOK_CONST_FLOAT &&
		 GetReciprocal ( Node ( tNode.m_iRight ).m_fConst, fReciprocal ) )
	{
		Node ( tNode.m_iRight ).m_fConst = fReciprocal;
		Node ( iNode ).m_iToken = '*';
	}
	else if ( tNode.m_iToken == TOK_FUNC && tNode.m_iFunc == FUNC_SINT )
	{
		const ExprNode_t & tAttr = Node ( tNode.m_iLeft );
		// Only a plain whole-number column can be replaced by a node that reads it as signed; for
		// other arguments the call remains.
		if ( tAttr.m_iToken != TOK_ATTR_INT && tAttr.m_iToken != TOK_ATTR_BITS )
			return;
		ExprNode_t & tSint = Node ( iNode );
		tSint.m_iToken = TOK_ATTR_SINT;
		tSint.m_iAttr = tAttr.m_iAttr;
		tSint.m_iLeft = -1;
	}
}
