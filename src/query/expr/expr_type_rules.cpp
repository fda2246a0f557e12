// The operators and functions that the grammar's rules add: each node knows the type of its value, and refuses
// arguments that make no sense.

#include "query/expr/expr_parser.h"

#include "query/expr/expr_grammar.h"

#include <cstdarg>

// Narrower than IsArithmeticAttrType(): time stamps, booleans and token counts do not count here.
static bool IsArgNumeric ( EVexAttr eType )
{
	return eType == VEX_ATTR_INTEGER || eType == VEX_ATTR_FLOAT || eType == VEX_ATTR_BIGINT;
}

static bool IsWhole ( EVexAttr eType )
{
	return eType == VEX_ATTR_INTEGER || eType == VEX_ATTR_BIGINT;
}

static bool IsMva ( EVexAttr eType )
{
	return eType == VEX_ATTR_UINT32SET || eType == VEX_ATTR_INT64SET;
}

// Keeps only the first message, as later errors may just follow from it. The -1 is what the adders
// return for a failed node, so they can return this call directly.
int ExprParser_t::Fail ( const char * sFmt, ... )
{
	if ( m_sParserError.IsEmpty () )
	{
		va_list tArgs;
		va_start ( tArgs, sFmt );
		m_sParserError.SetSprintfVa ( sFmt, tArgs );
		va_end ( tArgs );
	}
	return -1;
}

void ExprParser_t::SyntaxError ( const char * sMessage )
{
	Fail ( "Vexlor expr: %s near '%s'", sMessage, m_pLastTokenStart );
}

// A missing side counts as INTEGER and so leaves the type to the other one. INTEGER with BIGINT
// gives BIGINT, and a JSON value takes the type of the number beside it. The rest gives FLOAT,
// including two JSON values.
EVexAttr ExprParser_t::GetWidestRet ( int iLeft, int iRight )
{
	const EVexAttr eLeft = iLeft < 0 ? VEX_ATTR_INTEGER : Node ( iLeft ).m_eRetType;
	const EVexAttr eRight = iRight < 0 ? VEX_ATTR_INTEGER : Node ( iRight ).m_eRetType;
	if ( IsWhole ( eLeft ) && IsWhole ( eRight ) )
		return eLeft == VEX_ATTR_INTEGER && eRight == VEX_ATTR_INTEGER ? VEX_ATTR_INTEGER : VEX_ATTR_BIGINT;
	if ( eLeft == VEX_ATTR_JSON_FIELD && IsArgNumeric ( eRight ) )
		return eRight;
	if ( eRight == VEX_ATTR_JSON_FIELD && IsArgNumeric ( eLeft ) )
		return eLeft;
	return VEX_ATTR_FLOAT;
}

std::vector<int> ExprParser_t::GatherArgs ( int iNode ) const
{
	std::vector<int> dArgs;
	std::vector<int> dStack;
	// No node at all, -1, gives an empty list.
	if ( iNode >= 0 )
		dStack.push_back ( iNode );
	while ( !dStack.empty () )
	{
		const int i = dStack.back ();
		dStack.pop_back ();
		const ExprNode_t & tNode = m_dNodes[size_t ( i )];
		if ( tNode.m_iToken != ',' )
		{
			dArgs.push_back ( i );
			continue;
		}
		// The right side is pushed first so that the left one is taken first, which gives the
		// arguments in the order in which they were written.
		dStack.push_back ( tNode.m_iRight );
		dStack.push_back ( tNode.m_iLeft );
	}
	return dArgs;
}

// Maps pass as constants here, and a range without arguments gives true.
bool ExprParser_t::CheckForConstSet ( const std::vector<int> & dArgs, size_t iFirst )
{
	for ( size_t i = iFirst; i < dArgs.size (); i++ )
		if ( !IsConst ( dArgs[i] ) && Node ( dArgs[i] ).m_iToken != TOK_MAP_ARG )
			return false;
	return true;
}

// Sets two types: m_eArgType is what the operands are computed in and m_eRetType is what comes
// out. For a comparison of two BIGINT values these are BIGINT and INTEGER. Both children must have
// been added already, as their types decide.
int ExprParser_t::AddNodeOp ( int iToken, int iLeft, int iRight )
{
	ExprNode_t tNode{ iToken, VEX_ATTR_FLOAT };
	tNode.m_iLeft = iLeft;
	tNode.m_iRight = iRight;
	const EVexAttr eWidest = GetWidestRet ( iLeft, iRight );
	const auto fnJson = [this] ( int i ) { return i >= 0 && Node ( i ).m_eRetType == VEX_ATTR_JSON_FIELD; };

	switch ( iToken )
	{
	case TOK_NEG:
		tNode.m_eArgType = Node ( iLeft ).m_eRetType;
		// a value within a JSON attribute counts as a whole number, as for abs()
		tNode.m_eRetType = tNode.m_eArgType == VEX_ATTR_JSON_FIELD ? VEX_ATTR_BIGINT : tNode.m_eArgType;
		break;
	case TOK_NOT:
		tNode.m_eArgType = Node ( iLeft ).m_eRetType;
		tNode.m_eRetType = VEX_ATTR_INTEGER;
		if ( !IsWhole ( tNode.m_eArgType ) )
			return Fail ( "NOT argument must be integer" );
		break;
	// A division keeps the FLOAT that the node started with, even between whole numbers.
	case '/': break;
	case ',':
	{
		auto fnCount = [this] ( int i ) { return Node ( i ).m_iToken == ',' ? Node ( i ).m_iArgs : 1; };
		// Counts through nested commas: for ( a, b ), c the left side brings 2 and the right side
		// 1, so the node holds 3.
		tNode.m_iArgs = fnCount ( iLeft ) + fnCount ( iRight );
		tNode.m_eArgType = tNode.m_eRetType = eWidest;
		break;
	}
	case '*':
	case '+':
	case '-':
	case '%':
	case '&':
	case '|': tNode.m_eArgType = tNode.m_eRetType = eWidest; break;
	default:
		// two JSON values may need all of their 64 bits
		tNode.m_eArgType = fnJson ( iLeft ) && fnJson ( iRight ) ? VEX_ATTR_BIGINT : eWidest;
		tNode.m_eRetType = VEX_ATTR_INTEGER;
	}

	// A JSON value beside a whole number passes, since it takes that type. Two JSON values are
	// refused by these operators, because their widest type is FLOAT.
	if ( !IsWhole ( eWidest ) )
	{
		if ( iToken == TOK_AND || iToken == '&' )
			return Fail ( "AND arguments must be integer" );
		if ( iToken == TOK_OR || iToken == '|' )
			return Fail ( "OR arguments must be integer" );
		if ( iToken == '%' )
			return Fail ( "MOD arguments must be integer" );
	}

	// rather than cut an argument, compute in 64 bits
	auto fnFits = [this] ( int i )
	{
		if ( i < 0 )
			return true;
		// A comma node may have been widened itself, and only its argument type shows that.
		const EVexAttr eType = Node ( i ).m_iToken == ',' ? Node ( i ).m_eArgType : Node ( i ).m_eRetType;
		return GetConversion ( eType, VEX_ATTR_INTEGER ) == Conversion_e::NONE;
	};
	// For j.a + 1, with j.a a JSON value, the widest type is INTEGER, but the JSON value may hold
	// 64 bits. So the sum is computed as BIGINT, while its own type stays INTEGER.
	if ( tNode.m_eArgType == VEX_ATTR_INTEGER && ( !fnFits ( iLeft ) || !fnFits ( iRight ) ) )
		tNode.m_eArgType = VEX_ATTR_BIGINT;

	// a loop variable beside a text is a text
	if ( iToken != ',' && iLeft >= 0 && iRight >= 0 )
	{
		ExprNode_t & tLeft = Node ( iLeft );
		ExprNode_t & tRight = Node ( iRight );
		// This changes a child that was added earlier, and does so after the types of the new node
		// have been worked out.
		if ( tLeft.m_eRetType == VEX_ATTR_STRING && tRight.m_iToken == TOK_IDENT )
			tRight.m_eRetType = VEX_ATTR_STRING;
		else if ( tRight.m_eRetType == VEX_ATTR_STRING && tLeft.m_iToken == TOK_IDENT )
			tLeft.m_eRetType = VEX_ATTR_STRING;
	}
	return Add ( tNode );
}

int ExprParser_t::AddNodeFunc0 ( int iFunc )
{
	const FuncDesc_t & tFunc = g_dFuncs[iFunc];
	// Functions with a minimum of arguments have a negative count in the table and are refused
	// here as well.
	if ( tFunc.m_iArgs )
		return Fail ( "%s() called without args, %d args expected", tFunc.m_sName, tFunc.m_iArgs );
	ExprNode_t tNode{ TOK_FUNC, tFunc.m_eRet, VEX_ATTR_INTEGER };
	tNode.m_iFunc = iFunc;
	return Add ( tNode );
}

int ExprParser_t::AddNodeFunc ( int iFunc, int iArgs )
{
	const std::vector<int> dArgs = GatherArgs ( iArgs );
	// Count and types are checked before the node is made, so a refused call leaves no node
	// behind.
	if ( !CheckFuncArgs ( iFunc, dArgs ) )
		return -1;

	// For several arguments iArgs is a comma node, and its type is the widest of them all. For one
	// argument it is the argument itself.
	ExprNode_t tNode{ TOK_FUNC, g_dFuncs[iFunc].m_eRet, Node ( iArgs ).m_eRetType };
	tNode.m_iFunc = iFunc;
	tNode.m_iLeft = iArgs;
	switch ( iFunc )
	{
	case FUNC_ABS:
	case FUNC_MIN:
	case FUNC_MAX:
	case FUNC_IDIV:
	case FUNC_MADD:
	case FUNC_MUL3:
		// Only a single argument can arrive here as a JSON value, as in abs(), because a comma
		// node never has that type. With 1 and 2.5 as arguments, min() is a FLOAT.
		tNode.m_eRetType = tNode.m_eArgType == VEX_ATTR_JSON_FIELD ? VEX_ATTR_BIGINT : tNode.m_eArgType;
		break;
	case FUNC_BIGINT:
		// A float argument keeps its type, so the call gives a FLOAT in spite of its name.
		if ( tNode.m_eArgType == VEX_ATTR_FLOAT )
			tNode.m_eRetType = VEX_ATTR_FLOAT;
		break;
	case FUNC_IF:
	case FUNC_BITDOT: tNode.m_eRetType = tNode.m_eArgType; break;
	// The second argument decides the type, as the first one is a string.
	case FUNC_EXIST: tNode.m_eRetType = tNode.m_eArgType = Node ( dArgs[1] ).m_eRetType; break;
	case FUNC_LEAST:
	case FUNC_GREATEST:
		// Over a set of numbers the result is one element, so it has the type of the elements.
		if ( IsMva ( tNode.m_eArgType ) )
			tNode.m_eRetType = tNode.m_eArgType == VEX_ATTR_INT64SET ? VEX_ATTR_BIGINT : VEX_ATTR_INTEGER;
		break;
	default: break;
	}
	// The comma node may say INTEGER and still need 64 bits for a JSON argument. Without this step
	// min ( j.a, 1 ) would be computed in 32 bits.
	if ( tNode.m_eArgType == VEX_ATTR_INTEGER && Node ( iArgs ).m_iToken == ',' )
		tNode.m_eArgType = Node ( iArgs ).m_eArgType;
	return Add ( tNode );
}

bool ExprParser_t::CheckFuncArgs ( int iFunc, const std::vector<int> & dArgs )
{
	const char * sName = g_dFuncs[iFunc].m_sName;
	const int iWant = g_dFuncs[iFunc].m_iArgs;
	const int iArgs = int ( dArgs.size () );
	auto fnType = [&] ( int i ) { return Node ( dArgs[size_t ( i )] ).m_eRetType; };
	// Fail() returns -1, so this is false every time. That allows the form "condition || fnRefuse
	// ( ... )" below.
	auto fnRefuse = [this] ( auto... tArgs ) { return Fail ( tArgs... ) >= 0; };
	auto fnNumberOrJson = [&] ( int i )
	{ return IsArgNumeric ( fnType ( i ) ) || fnType ( i ) == VEX_ATTR_JSON_FIELD; };

	// Needs exactly three arguments whatever the table says, since the checks below read all
	// three.
	if ( iFunc == FUNC_SUBSTRING_INDEX && iArgs != 3 )
		return fnRefuse ( "%s() called with %d args, but 3 args expected", sName, iArgs );
	// A negative count in the table is a minimum: -2 accepts two arguments or more.
	if ( iWant < 0 && iArgs < -iWant )
		return fnRefuse ( "%s() called with %d args, at least %d args expected", sName, iArgs, -iWant );
	if ( iWant >= 0 && iArgs != iWant )
		return fnRefuse ( "%s() called with %d args, %d args expected", sName, iArgs, iWant );

	bool bString = false;
	bool bMva = false;
	for ( int i = 0; i < iArgs; i++ )
	{
		bString |= fnType ( i ) == VEX_ATTR_STRING;
		bMva |= IsMva ( fnType ( i ) );
	}
	// Only these functions may have a string anywhere among their arguments. Which position must
	// hold it is checked below, where it matters.
	const bool bTakesString = iFunc == FUNC_CRC32 || iFunc == FUNC_EXIST || iFunc == FUNC_POLY2D ||
							  iFunc == FUNC_GEOPOLY2D || iFunc == FUNC_REGEX || iFunc == FUNC_SUBSTRING_INDEX;
	if ( bString && !bTakesString )
		return fnRefuse ( "%s() arguments can not be string", sName );
	const bool bTakesMva =
		iFunc == FUNC_TO_STRING || iFunc == FUNC_LENGTH || iFunc == FUNC_LEAST || iFunc == FUNC_GREATEST;
	if ( bMva && !bTakesMva )
		return fnRefuse ( "%s() arguments can not be MVA", sName );

	switch ( iFunc )
	{
	case FUNC_SINT:
	case FUNC_FIBONACCI:
	case FUNC_DAY:
	case FUNC_MONTH:
	case FUNC_YEAR:
	case FUNC_YEARMONTH:
	case FUNC_YEARMONTHDAY:
	case FUNC_HOUR:
	case FUNC_MINUTE:
	// BIGINT is refused as well, and so is a JSON value: the argument must have exactly the 32-bit
	// type.
	case FUNC_SECOND: return fnType ( 0 ) == VEX_ATTR_INTEGER || fnRefuse ( "%s() argument must be integer", sName );
	case FUNC_BITDOT: return IsWhole ( fnType ( 0 ) ) || fnRefuse ( "first %s() argument must be integer", sName );
	case FUNC_GEODIST:
		// The table can state only a minimum for an open count, so the upper limit is tested here.
		// Four arguments pass at once, and a fifth must be a map.
		if ( iArgs > 5 )
			return fnRefuse ( "%s() called with %d args, at most 5 args expected", sName, iArgs );
		return iArgs < 5 || fnType ( 4 ) == VEX_ATTR_MAPARG || fnRefuse ( "%s() argument 5 must be map", sName );
	case FUNC_EXIST:
		// The second argument gives the node its type in AddNodeFunc(), so it has to be a number.
		if ( !IsArgNumeric ( fnType ( 1 ) ) )
			return fnRefuse ( "ill-formed %s", sName );
		return fnType ( 0 ) == VEX_ATTR_STRING || fnRefuse ( "first %s() argument must be string", sName );
	case FUNC_POLY2D:
	case FUNC_GEOPOLY2D: return CheckPolygonArgs ( sName, dArgs );
	case FUNC_CONTAINS:
		// The polygon must come from a function that returns one; a string with coordinates is not
		// taken directly.
		if ( fnType ( 0 ) != VEX_ATTR_POLY2D )
			return fnRefuse ( "%s", "1st CONTAINS() argument must be a 2D polygon (see POLY2D)" );
		return ( fnNumberOrJson ( 1 ) && fnNumberOrJson ( 2 ) ) ||
			   fnRefuse ( "%s", "2nd and 3rd CONTAINS() arguments must be numeric or JSON" );
	case FUNC_BM25F:
		if ( iArgs > 3 )
			return fnRefuse ( "%s() called with %d args, at most 3 args expected", sName, iArgs );
		if ( fnType ( 0 ) != VEX_ATTR_FLOAT || fnType ( 1 ) != VEX_ATTR_FLOAT )
			return fnRefuse ( "%s() arguments 1,2 must be numeric", sName );
		// The map is optional, so its type is tested only when there are three arguments.
		return iArgs < 3 || fnType ( 2 ) == VEX_ATTR_MAPARG || fnRefuse ( "%s() argument 3 must be map", sName );
	case FUNC_REGEX:
		// A name that is no column has the JSON type and therefore passes too.
		if ( fnType ( 0 ) != VEX_ATTR_STRING && fnType ( 0 ) != VEX_ATTR_STRINGPTR &&
			 fnType ( 0 ) != VEX_ATTR_JSON_FIELD )
			return fnRefuse ( "first %s() argument must be string or JSON.field", sName );
		return fnType ( 1 ) == VEX_ATTR_STRING || fnRefuse ( "second %s() argument must be string", sName );
	case FUNC_SUBSTRING_INDEX:
		if ( fnType ( 0 ) != VEX_ATTR_STRING && fnType ( 0 ) != VEX_ATTR_JSON_FIELD )
			return fnRefuse ( "%s() arguments 1 must be string or json", sName );
		if ( fnType ( 1 ) != VEX_ATTR_STRING )
			return fnRefuse ( "%s() arguments 2 must be string", sName );
		return fnType ( 2 ) == VEX_ATTR_INTEGER || fnRefuse ( "%s() arguments 3 must be numeric", sName );
	default: return true;
	}
}

bool ExprParser_t::CheckPolygonArgs ( const char * sName, const std::vector<int> & dArgs )
{
	auto fnRefuse = [this] ( auto... tArgs ) { return Fail ( tArgs... ) >= 0; };
	// A single argument must bring all the coordinates itself, as a text or a JSON value.
	if ( dArgs.size () == 1 )
	{
		const EVexAttr eType = Node ( dArgs[0] ).m_eRetType;
		return eType == VEX_ATTR_STRING || eType == VEX_ATTR_JSON_FIELD ||
			   fnRefuse ( "%s() argument must be a string or JSON field attribute", sName );
	}
	// Three points of two coordinates each are the least: 6 arguments pass, 7 fail the next test
	// because one point is incomplete, and 8 are four points.
	if ( dArgs.size () < 6 )
		return fnRefuse ( "bad %s() argument count, must be either 1 (string) or 6+ (x/y pairs list)", sName );
	if ( dArgs.size () % 2 )
		return fnRefuse ( "bad %s() argument count, must be even", sName );
	for ( size_t i = 0; i < dArgs.size (); i++ )
	{
		const EVexAttr eType = Node ( dArgs[i] ).m_eRetType;
		// The message counts arguments from 1, the loop from 0.
		if ( !IsArgNumeric ( eType ) && eType != VEX_ATTR_JSON_FIELD )
			return fnRefuse ( "%s() argument %d must be numeric or JSON field", sName, int ( i ) + 1 );
	}
	return true;
}

// The set hangs on the right instead of joining the left side by a comma node, so gathering the
// arguments from the left child gives only the value that is looked up.
int ExprParser_t::AddNodeIn ( int iArg, int iSet )
{
	ExprNode_t tNode{ TOK_FUNC, VEX_ATTR_INTEGER, Node ( iArg ).m_eRetType };
	tNode.m_iFunc = FUNC_IN;
	tNode.m_iLeft = iArg;
	tNode.m_iRight = iSet;
	return Add ( tNode );
}

// The expression is the left child and the loop the right one. The argument type is that of the
// expression, while the result type comes from the table alone.
int ExprParser_t::AddNodeFor ( int iFunc, int iExpr, int iLoop )
{
	ExprNode_t tNode{ TOK_FUNC, g_dFuncs[iFunc].m_eRet, Node ( iExpr ).m_eRetType };
	tNode.m_iFunc = iFunc;
	tNode.m_iLeft = iExpr;
	tNode.m_iRight = iLoop;
	return Add ( tNode );
}

int ExprParser_t::AddNodeRemap ( int iCond, int iValue, int iKeys, int iValues )
{
	const EVexAttr eCond = Node ( iCond ).m_eRetType;
	const EVexAttr eValue = Node ( iValue ).m_eRetType;
	const ConstList_c & tKeys = GetList ( iKeys );
	const ConstList_c & tValues = GetList ( iValues );
	// Plain names get their own message. The type test below would refuse them too, since they
	// count as JSON values.
	if ( Node ( iCond ).m_iToken == TOK_IDENT )
		return Fail ( "remap() incorrect first argument (not integer?)" );
	if ( Node ( iValue ).m_iToken == TOK_IDENT )
		return Fail ( "remap() incorrect second argument (not integer/float?)" );
	if ( !IsWhole ( eCond ) )
		return Fail ( "remap() first argument should result in integer value" );
	if ( !IsArgNumeric ( eValue ) )
		return Fail ( "remap() second argument should result in integer or float value" );
	// This also makes the next comparison sound: with at least one key, a list of values without
	// whole numbers cannot have the same length by both being empty.
	if ( tKeys.m_dInts.empty () )
		return Fail ( "remap() first constlist should consist of integer values" );
	// The list that matches in length tells the kind of the values. For the keys (1, 2) the values
	// (10, 20) need a whole second argument, and (0.5, 1.5) need a float one.
	if ( tValues.m_dInts.size () == tKeys.m_dInts.size () )
	{
		if ( eValue == VEX_ATTR_FLOAT )
			return Fail ( "remap() second argument results in float value and thus fourth argument should be a list of "
						  "floats" );
	}
	else if ( tValues.m_dFloats.size () != tKeys.m_dInts.size () )
		return Fail ( "remap() both constlists should have the same length" );
	else if ( eValue != VEX_ATTR_FLOAT )
		return Fail ( "remap() second argument results in integer value and thus fourth argument should be a list of "
					  "integers" );

	ExprNode_t tNode{ TOK_FUNC, eValue, eCond };
	tNode.m_iFunc = FUNC_REMAP;
	// Both child links are taken by the condition and the value, so the lists are not linked to
	// the node at all. Nothing may be added between them and this node.
	tNode.m_iLeft = iCond;
	tNode.m_iRight = iValue;
	return Add ( tNode ); // right behind its two lists, where the builder finds them
}

int ExprParser_t::AddNodeRand ( int iSeed )
{
	// Without a seed the index is -1, and the node is added without a child.
	if ( iSeed >= 0 )
	{
		if ( !IsArgNumeric ( Node ( iSeed ).m_eRetType ) )
			return Fail ( "rand() argument must be numeric" );
		// Several arguments arrive as one comma node whose type can be numeric, so the type test
		// above does not catch them and they have to be counted.
		const int iArgs = int ( GatherArgs ( iSeed ).size () );
		if ( iArgs > 1 )
			return Fail ( "rand() called with %d args, either 0 or 1 args expected", iArgs );
	}
	ExprNode_t tNode{ TOK_FUNC, VEX_ATTR_FLOAT, VEX_ATTR_INTEGER };
	tNode.m_iFunc = FUNC_RAND;
	tNode.m_iLeft = iSeed;
	return Add ( tNode );
}

int ExprParser_t::AddNodePF ( int iFunc, int iArg )
{
	// The map may be left out. If it is there, nothing but a map will do.
	if ( iArg >= 0 && Node ( iArg ).m_eRetType != VEX_ATTR_MAPARG )
		return Fail ( "%s() argument must be a map", g_dFuncs[iFunc].m_sName );
	ExprNode_t tNode{ TOK_FUNC, g_dFuncs[iFunc].m_eRet, VEX_ATTR_MAPARG };
	tNode.m_iFunc = iFunc;
	tNode.m_iLeft = iArg;
	return Add ( tNode );
}

int ExprParser_t::AddNodeHookFunc ( int iId, int iArgs )
{
	const std::vector<int> dArgs = GatherArgs ( iArgs );
	vex::Vector_T<EVexAttr> dTypes;
	for ( int iArg : dArgs )
		dTypes.Add ( Node ( iArg ).m_eRetType );
	// The hook decides on the type from the argument types and from whether all arguments are
	// constants or maps. It gets m_sParserError for its own message, so a refusal, VEX_ATTR_NONE,
	// returns without Fail().
	ExprNode_t tNode{ TOK_HOOK_FUNC,
		m_pHook->GetReturnType ( iId, dTypes, CheckForConstSet ( dArgs, 0 ), m_sParserError ),
		Node ( iArgs ).m_eRetType };
	if ( tNode.m_eRetType == VEX_ATTR_NONE )
		return -1;
	tNode.m_iId = iId;
	tNode.m_iLeft = iArgs;
	return Add ( tNode );
}

int ExprParser_t::AddNodeUdf ( int iCall, int iArgs )
{
	// GetName() created this object when it met the name, and iCall is its position in
	// m_dUdfCalls.
	UdfCall_t & tCall = *m_dUdfCalls[size_t ( iCall )];
	int iPos = 0;
	for ( int iArg : GatherArgs ( iArgs ) )
	{
		const EVexAttr eType = Node ( iArg ).m_eRetType;
		// Arguments are registered in the order in which they were written. The first type that
		// the call cannot take ends the parse.
		if ( !tCall.AddArg ( eType ) )
			return Fail ( "internal error: unmapped UDF argument type (arg=%d, type=%d)", iPos, int ( eType ) );
		iPos++;
	}
	CVexString sError;
	// Comes after the loop, when all argument types are known, and before GetRetType() is asked
	// for the type of the node.
	if ( !tCall.Init ( sError ) )
		return Fail ( "%s", sError.scstr () );

	ExprNode_t tNode{ TOK_UDF, tCall.GetRetType () };
	tNode.m_iId = iCall;
	tNode.m_iLeft = iArgs;
	return Add ( tNode );
}

// What may stand beside an arithmetic operator. JSON values are left out because CheckTypes() has
// a rule of its own for them.
static bool IsArithmeticAttrType ( EVexAttr eType )
{
	return IsArgNumeric ( eType ) || eType == VEX_ATTR_TIMESTAMP || eType == VEX_ATTR_BOOL ||
		   eType == VEX_ATTR_TOKENCOUNT;
}

// Walks the tree from the root and stops at the first operator whose operands do not fit. It looks
// only at the types stored in the nodes and adds none, so the references stay good.
bool ExprParser_t::CheckTypes ( CVexString & sError )
{
	static const char * sNumeric = "numeric operation applied to non-numeric operands";
	auto fnText = [] ( EVexAttr e )
	{ return e == VEX_ATTR_STRING || e == VEX_ATTR_STRINGPTR || e == VEX_ATTR_JSON_FIELD; };

	std::vector<int> dStack{ m_iRoot };
	while ( !dStack.empty () )
	{
		const ExprNode_t & tNode = Node ( dStack.back () );
		dStack.pop_back ();
		if ( tNode.m_iRight >= 0 )
			dStack.push_back ( tNode.m_iRight );
		if ( tNode.m_iLeft >= 0 )
			dStack.push_back ( tNode.m_iLeft );
		// Without a left child there is no operand to check.
		if ( tNode.m_iLeft < 0 )
			continue;
		const EVexAttr eLeft = Node ( tNode.m_iLeft ).m_eRetType;
		// The minus sign is the only operator with one operand that is checked here; NOT was
		// checked when it was added.
		if ( tNode.m_iToken == TOK_NEG && !IsArithmeticAttrType ( eLeft ) && eLeft != VEX_ATTR_JSON_FIELD )
			return vexFail ( sError, "%s", sNumeric );
		if ( tNode.m_iRight < 0 )
			continue;
		const EVexAttr eRight = Node ( tNode.m_iRight ).m_eRetType;
		switch ( tNode.m_iToken )
		{
		case '+':
		case '-':
		case '*':
		case '/':
		{
			const bool bLeft = IsArithmeticAttrType ( eLeft );
			const bool bRight = IsArithmeticAttrType ( eRight );
			// A JSON value needs a number on the other side to take its type from: j.a + 1 passes
			// and j.a + j.b does not. 1 + j.a + j.b passes again, because 1 + j.a is already an
			// INTEGER.
			if ( !( bLeft && bRight ) && !( bLeft && eRight == VEX_ATTR_JSON_FIELD ) &&
				 !( bRight && eLeft == VEX_ATTR_JSON_FIELD ) )
				return vexFail ( sError, "%s", sNumeric );
			break;
		}
		case TOK_EQ:
		case TOK_NE:
		case TOK_LTE:
		case TOK_GTE:
		case '<':
		case '>':
			if ( IsMva ( eLeft ) || IsMva ( eRight ) )
				return vexFail ( sError, "%s", sNumeric );
			// Both sides must be text or neither, but a JSON value may be compared with either
			// kind. This holds for equality only, not for the other comparisons.
			if ( tNode.m_iToken == TOK_EQ && fnText ( eLeft ) != fnText ( eRight ) && eLeft != VEX_ATTR_JSON_FIELD &&
				 eRight != VEX_ATTR_JSON_FIELD )
				return vexFail ( sError, "equal operation applied to part string operands" );
			break;
		default: break;
		}
	}
	return true;
}
