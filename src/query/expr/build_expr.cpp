/*
 * Turns the text of an expression into a tree of nodes that compute its value. The entry functions
 * each make an ExprParser_t for one text; its Parse() runs the grammar, checks depth and types,
 * optimizes, and then has CreateTree() build the result from the leaves upwards. Parse nodes refer
 * to each other by index in m_dNodes, with a negative index for none, and m_dBuilt holds the built
 * counterpart of a node until its parent moves it out. Errors of the building step gather in
 * m_sCreateError, which is checked before a half-built result is used.
 */
#include "query/expr/build_expr.h"

#include "base/threads.h"
#include "query/collation.h"
#include "query/expr/expr_grammar.h"
#include "query/expr/expr_parser.h"
#include "query/expr/json_nodes.h"
#include "query/expr/numeric_functions.h"
#include "query/expr/operator_nodes.h"
#include "query/expr/string_functions.h"

#include <algorithm>
#include <cstdarg>
#include <ctime>
#include <strings.h>

IVexExpr * vexExprParse ( const char * sExpr, const IVexSchema & tSchema, EVexAttr * pAttrType, bool * pUsesWeight,
	CVexString & sError, CVexQueryProfile * pProfile, EVexCollation eCollation, IVexExprHook * pHook,
	bool * pZonespanlist, uint32_t * pPackedFactorsFlags, EVexEvalStage * pEvalStage )
{
	ExprParser_t tParser ( sExpr, tSchema, pHook, pProfile, eCollation );
	ExprPtr_t pResult = tParser.Parse ( pAttrType, pUsesWeight, sError );
	// These have to be read after Parse(), since the steps in it can still change them. They are
	// filled in even if parsing failed.
	if ( pZonespanlist )
		*pZonespanlist = tParser.m_bZonespanlist;
	if ( pPackedFactorsFlags )
		*pPackedFactorsFlags = tParser.m_uPackedFactorFlags;
	if ( pEvalStage )
		*pEvalStage = tParser.m_eEvalStage;
	// Gives up ownership: the caller has to release the result, which is null on an error.
	return pResult.Leak ();
}

IVexExpr * vexParseJsonPath ( const char * sPath, const IVexSchema & tSchema, CVexString & sError )
{
	ExprParser_t tParser ( sPath, tSchema, nullptr, nullptr, VEX_COLLATION_LIBC_CI );
	ExprPtr_t pPath = tParser.Parse ( nullptr, nullptr, sError );
	// The order matters: without a result m_iRoot may be negative, and IsFixedPath() uses it as an
	// index. A failed parse keeps the parser's own message.
	if ( !pPath || tParser.IsFixedPath () )
		return pPath.Leak ();
	(void)vexFail ( sError, "attribute '%s' not found", sPath );
	return nullptr;
}

// The clock is read once here, so whatever is built from m_iNow within one expression agrees on
// the time. The text is not copied and has to outlive the parser.
ExprParser_t::ExprParser_t ( const char * sExpr, const IVexSchema & tSchema, IVexExprHook * pHook,
	CVexQueryProfile * pProfile, EVexCollation eCollation )
	: m_sExpr ( sExpr ), m_pCur ( sExpr ), m_pLastTokenStart ( sExpr ), m_tSchema ( tSchema ), m_pHook ( pHook ),
	  m_pProfile ( pProfile ), m_eCollation ( eCollation ), m_iNow ( int ( time ( nullptr ) ) )
{
}

ExprParser_t::~ExprParser_t () = default;

ExprPtr_t ExprParser_t::Parse ( EVexAttr * pAttrType, bool * pUsesWeight, CVexString & sError )
{
	/// What a level of nesting takes at most while the value is computed.
	constexpr int64_t STACK_PER_LEVEL = 160;
	constexpr size_t ALWAYS_FINE = 100;

	const int iResult = yyexprparse ( this );
	// The grammar can fail without leaving a text. A message from the lexer goes before one from
	// the parser, and the general one is the last resort.
	if ( iResult || m_iRoot < 0 || !m_sLexerError.IsEmpty () || !m_sParserError.IsEmpty () )
	{
		sError = !m_sLexerError.IsEmpty () ? m_sLexerError : m_sParserError;
		if ( sError.IsEmpty () )
			sError = "general parsing error";
		return {};
	}

	// Taken before Optimize(), so the type reported to the caller does not depend on how the root
	// is rewritten.
	const EVexAttr eType = Node ( m_iRoot ).m_eRetType;
	// A tree of 100 nodes has at most 100 levels, or 16000 bytes, so its height is not worth
	// computing.
	if ( m_dNodes.size () > ALWAYS_FINE )
	{
		// With 20000 bytes in use and 1000 levels, the need is 20000 + 160000 = 180000 bytes, and
		// the message asks for 180000 / 1024 + 1 = 176K.
		const int64_t iNeed = vexGetStackUsed () + GetHeight () * STACK_PER_LEVEL;
		if ( iNeed >= g_iThreadStackSize )
		{
			vexFail ( sError, "query too complex, not enough stack (thread_stack=%dK or higher required)",
				int ( iNeed / 1024 + 1 ) );
			return {};
		}
	}

	if ( !CheckNesting ( sError ) )
		return {};
	Optimize ();
	if ( !CheckTypes ( sError ) )
		return {};

	ExprPtr_t pResult = CreateTree ();
	// The result is also null without an error when the root is a node that has no value of its
	// own, such as a list of constants.
	if ( !pResult )
		sError = m_sCreateError.IsEmpty () ? CVexString ( "empty expression" ) : m_sCreateError;

	if ( pAttrType )
		*pAttrType = eType;
	// Searches the tree as it is after Optimize(), so a weight that was optimized away does not
	// count.
	if ( pUsesWeight )
		*pUsesWeight = std::ranges::any_of (
			PostOrder ( m_iRoot ), [this] ( int i ) { return Node ( i ).m_iToken == TOK_WEIGHT; } );
	if ( m_pHook )
		CheckHookNodes ();
	return pResult;
}

// True for a JSON column with at least one key and no key that depends on the row: a subkey or a
// constant index passes, a column as an index does not. A bare column fails because it has nothing
// on its left.
bool ExprParser_t::IsFixedPath () const
{
	const auto fnIsKey = [this] ( int i )
	{
		const int iToken = m_dNodes[size_t ( i )].m_iToken;
		return iToken == ',' || iToken == TOK_SUBKEY || iToken == TOK_CONST_STRING || IsConst ( i );
	};
	const ExprNode_t & tRoot = m_dNodes[size_t ( m_iRoot )];
	return tRoot.m_iToken == TOK_ATTR_JSON && tRoot.m_iLeft >= 0 &&
		   std::ranges::all_of ( PostOrder ( tRoot.m_iLeft ), fnIsKey );
}

// Reports the hook's nodes in nested order: CheckEnter() before the arguments of a node,
// CheckExit() after them. An explicit stack takes the place of recursion, so deep expressions use
// no call stack here.
void ExprParser_t::CheckHookNodes ()
{
	std::vector<int> dStack{ m_iRoot };
	while ( !dStack.empty () )
	{
		const int i = dStack.back ();
		dStack.pop_back ();
		if ( i < 0 ) // the way back from a node
		{
			m_pHook->CheckExit ( Node ( ~i ).m_iId );
			continue;
		}
		const ExprNode_t & tNode = Node ( i );
		if ( tNode.m_iToken == TOK_HOOK_IDENT || tNode.m_iToken == TOK_HOOK_FUNC )
		{
			m_pHook->CheckEnter ( tNode.m_iId );
			// The complement marks the way back and is negative even for index 0, where it is -1.
			// It goes below both children, so it comes up when they are done.
			dStack.push_back ( ~i );
		}
		// Pushed first so that the left child is popped first and the arguments are visited in
		// order.
		if ( tNode.m_iRight >= 0 )
			dStack.push_back ( tNode.m_iRight );
		if ( tNode.m_iLeft >= 0 )
			dStack.push_back ( tNode.m_iLeft );
	}
}

bool ExprParser_t::CreateError ( const char * sFmt, ... )
{
	// Keeps the first message; errors that follow from it do not replace it.
	if ( m_sCreateError.IsEmpty () )
	{
		va_list tArgs;
		va_start ( tArgs, sFmt );
		m_sCreateError.SetSprintfVa ( sFmt, tArgs );
		va_end ( tArgs );
	}
	return false;
}

static bool IsLoop ( const ExprNode_t & tNode )
{
	return tNode.m_iToken == TOK_FUNC &&
		   ( tNode.m_iFunc == FUNC_ALL || tNode.m_iFunc == FUNC_ANY || tNode.m_iFunc == FUNC_INDEXOF );
}

// Limits how deeply loops and computed keys may be nested. It takes the deepest child for each of
// the two counts and then adds the node itself.
bool ExprParser_t::CheckNesting ( CVexString & sError ) const
{
	constexpr int MAX_LOOPS = 2;
	constexpr int MAX_KEYS = 5;
	struct Depth_t
	{
		int m_iLoops = 0;
		int m_iKeys = 0;
	};
	// One entry for each parse node. PostOrder() gives children before parents, so their depths
	// are final when the parent reads them.
	std::vector<Depth_t> dDepths ( m_dNodes.size () );
	const auto fnNode = [this] ( int i ) -> const ExprNode_t & { return m_dNodes[size_t ( i )]; };
	const auto fnComputed = [&] ( int iKey )
	{
		const int iToken = fnNode ( iKey ).m_iToken;
		return !IsConst ( iKey ) && iToken != TOK_CONST_STRING && iToken != TOK_SUBKEY;
	};
	for ( int i : PostOrder ( m_iRoot ) )
	{
		const ExprNode_t & tNode = fnNode ( i );
		const bool bLoop = IsLoop ( tNode );
		Depth_t & tDepth = dDepths[size_t ( i )];
		// the array of a loop hangs below its variable
		for ( int iChild : { tNode.m_iLeft, bLoop ? fnNode ( tNode.m_iRight ).m_iLeft : tNode.m_iRight } )
			if ( iChild >= 0 )
			{
				tDepth.m_iLoops = std::max ( tDepth.m_iLoops, dDepths[size_t ( iChild )].m_iLoops );
				tDepth.m_iKeys = std::max ( tDepth.m_iKeys, dDepths[size_t ( iChild )].m_iKeys );
			}
		// Added after the maximum: an ANY inside an ALL counts 1 and the ALL then 2, which is
		// allowed; one more loop around them gives 3.
		tDepth.m_iLoops += bLoop;
		// A path counts once, however many of its keys are computed. In a[b[c]] with a plain
		// column c, b counts 1 and a counts 2. Loop variables are still TOK_IDENT at this point,
		// as they are bound later in CreateTree().
		if ( tNode.m_iToken == TOK_ATTR_JSON || tNode.m_iToken == TOK_IDENT )
			tDepth.m_iKeys += std::ranges::any_of ( GatherArgs ( tNode.m_iLeft ), fnComputed );
	}
	const Depth_t & tRoot = dDepths[size_t ( m_iRoot )];
	if ( tRoot.m_iLoops > MAX_LOOPS )
		return vexFail ( sError, "too many loops within each other (at most %d)", MAX_LOOPS );
	return tRoot.m_iKeys <= MAX_KEYS ||
		   vexFail ( sError, "too many computed keys within each other (at most %d)", MAX_KEYS );
}

/// Joins each loop variable with the innermost loop of its name.
void ExprParser_t::BindLoopVariables ( const std::vector<int> & dOrder )
{
	// Inner loops come first in this order. Once they have turned a variable into TOK_ITERATOR, an
	// outer loop of the same name passes it by.
	for ( int iLoop : dOrder )
	{
		ExprNode_t & tLoop = Node ( iLoop );
		if ( !IsLoop ( tLoop ) )
			continue;
		// The loop object has to exist before its body is built, because the iterators in it ask
		// for its element. m_dBuilt owns it; the pointers in the parse nodes are borrowed.
		Expr_ForIn_c * pLoop = new Expr_ForIn_c ( tLoop.m_iFunc == FUNC_ALL, tLoop.m_iFunc == FUNC_INDEXOF );
		m_dBuilt[size_t ( iLoop )] = pLoop;

		// the select list puts names into lower case where it can
		const char * sName = Node ( tLoop.m_iRight ).m_sName;
		// Covers just the condition. The array hangs below the variable on the right, so a name in
		// it can belong only to an outer loop.
		for ( int i : PostOrder ( tLoop.m_iLeft ) )
		{
			ExprNode_t & tNode = Node ( i );
			if ( tNode.m_iToken != TOK_IDENT || strcasecmp ( tNode.m_sName, sName ) )
				continue;
			tNode.m_iToken = TOK_ITERATOR;
			tNode.m_pLoop = pLoop;
		}
		// From now on CreateNode() builds nothing for the variable itself.
		Node ( tLoop.m_iRight ).m_iToken = TOK_FOR;
	}
}

/// Comparisons have their own types; sums and products of lower halves are those of the whole.
static bool IsCut ( const ExprNode_t & tNode )
{
	if ( GetConversion ( tNode.m_eArgType, tNode.m_eRetType ) != Conversion_e::CUT_TO_32_BITS )
		return false;
	// A remainder needs the whole operand: 4294967299 % 10 is 9, but its lower half is 3 and would
	// give 3. For a sum the lower half is enough, so no cut is needed there.
	if ( tNode.m_iToken != TOK_FUNC )
		return tNode.m_iToken == '%';
	switch ( tNode.m_iFunc )
	{
	// These also depend on the upper half: the smaller of 4294967296 and 5 is 5, while the lower
	// halves are 0 and 5.
	case FUNC_UINT:
	case FUNC_IDIV:
	case FUNC_MIN:
	case FUNC_MAX:
	case FUNC_IF: return true;
	default: return false;
	}
}

ExprPtr_t ExprParser_t::CreateTree ()
{
	// Has to come before BindLoopVariables(), which already stores the loops here.
	m_dBuilt.resize ( m_dNodes.size () );
	const std::vector<int> dOrder = PostOrder ( m_iRoot );
	BindLoopVariables ( dOrder );
	// By the time a node is created, its children are in m_dBuilt for it to move out.
	for ( int i : dOrder )
	{
		ExprPtr_t pNode = CreateNode ( i );
		if ( !m_sCreateError.IsEmpty () )
			return {};
		m_dBuilt[size_t ( i )] = IsCut ( Node ( i ) ) ? vexCreateCut ( std::move ( pNode ) ) : std::move ( pNode );
	}
	return std::move ( m_dBuilt[size_t ( m_iRoot )] );
}

ExprLocatorTraits_t ExprParser_t::GetColumn ( int iAttr ) const
{
	const CVexColumnInfo & tCol = m_tSchema.GetAttr ( iAttr );
	return { tCol.m_tLocator, iAttr, tCol.m_eAttrType };
}

// Wraps a JSON value that is not converted yet and leaves other nodes alone. Null passes through,
// so callers have to check for it.
static ExprPtr_t Convert ( ExprPtr_t pExpr )
{
	bool bConverted = true;
	if ( pExpr && pExpr->IsJson ( bConverted ) && !bConverted )
		return ExprPtr_t ( new Expr_JsonFieldConv_c ( std::move ( pExpr ) ) );
	return pExpr;
}

// Moves the built node out, so it can be taken once. A negative index means that there is no
// operand, as on the right of a unary operator, and is no error.
ExprPtr_t ExprParser_t::TakeConverted ( int iNode )
{
	if ( iNode < 0 )
		return {};
	ExprPtr_t pExpr = Convert ( std::move ( m_dBuilt[size_t ( iNode )] ) );
	if ( !pExpr )
		CreateError ( "an argument has no value of its own" );
	return pExpr;
}

// Takes the arguments from iFirst on, but numbers them in errors by their place in the full list,
// counted from 1. The result can contain nulls after an error, so callers check m_sCreateError
// before they use it.
std::vector<ExprPtr_t> ExprParser_t::TakeArgs ( const std::vector<int> & dArgs, size_t iFirst, bool bConvert )
{
	std::vector<ExprPtr_t> dResult;
	for ( size_t i = iFirst; i < dArgs.size (); i++ )
	{
		ExprPtr_t & pBuilt = m_dBuilt[size_t ( dArgs[i] )];
		if ( !pBuilt )
			CreateError ( "argument %d has no value of its own", int ( i ) + 1 );
		dResult.push_back ( bConvert ? Convert ( std::move ( pBuilt ) ) : std::move ( pBuilt ) );
	}
	return dResult;
}

ExprPtr_t ExprParser_t::CreateNode ( int iNode )
{
	const ExprNode_t & tNode = Node ( iNode );
	auto fnPath = [&]
	{
		JsonPath_t tPath;
		const std::vector<int> dKeys = GatherArgs ( tNode.m_iLeft );
		// One type for each key, in the same order as the keys. The keys stay unconverted.
		for ( int iKey : dKeys )
			tPath.m_dTypes.push_back ( Node ( iKey ).m_eRetType );
		tPath.m_dKeys = TakeArgs ( dKeys, 0, false );
		return tPath;
	};

	switch ( tNode.m_iToken )
	{
	case TOK_CONST_INT: return vexCreateConst ( tNode.m_eRetType, tNode.m_iConst );
	case TOK_CONST_FLOAT: return vexCreateConst ( tNode.m_fConst );
	case TOK_CONST_STRING: return vexCreateConst ( GetUnescaped ( tNode.m_tSpan ) );
	case TOK_SUBKEY:
		return vexCreateConst (
			CVexString ( std::string_view ( m_sExpr + tNode.m_tSpan.m_iStart, size_t ( tNode.m_tSpan.m_iLength ) ) ) );
	case TOK_ATTR_INT:
	case TOK_ATTR_BITS:
	case TOK_ATTR_FLOAT:
	case TOK_ATTR_MVA32:
	case TOK_ATTR_MVA64:
	case TOK_ATTR_STRING:
	case TOK_ATTR_FACTORS: return vexCreateAttrNode ( GetColumn ( tNode.m_iAttr ) );
	case TOK_ATTR_SINT: return vexCreateAttrNode ( GetColumn ( tNode.m_iAttr ), true );
	case TOK_ATTR_JSON:
	{
		const ExprLocatorTraits_t tColumn = GetColumn ( tNode.m_iAttr );
		// The short way is for a single plain key of a column that is not dynamic. Several keys
		// are joined by a comma node, so they fail the test for TOK_SUBKEY and take the general
		// way.
		if ( tNode.m_iLeft >= 0 && Node ( tNode.m_iLeft ).m_iToken == TOK_SUBKEY && !tColumn.m_tLocator.m_bDynamic )
		{
			const TextSpan_t & tKey = Node ( tNode.m_iLeft ).m_tSpan;
			return vexCreateJsonFastKey (
				tColumn, CVexString ( std::string_view ( m_sExpr + tKey.m_iStart, size_t ( tKey.m_iLength ) ) ) );
		}
		return vexCreateJsonField ( tColumn, fnPath () );
	}
	case TOK_ITERATOR: return vexCreateIterator ( tNode.m_pLoop->GetElement (), fnPath () );
	case TOK_ID: return vexCreateIdNode ();
	case TOK_WEIGHT: return vexCreateWeightNode ();
	// A name that is still TOK_IDENT here was not bound by a loop around it.
	case TOK_IDENT: CreateError ( "unknown column: %s", tNode.m_sName ); return {};
	case TOK_IS_NULL:
	case TOK_IS_NOT_NULL:
		if ( Node ( tNode.m_iLeft ).m_eRetType == VEX_ATTR_JSON_FIELD )
			return vexCreateJsonIsNull (
				std::move ( m_dBuilt[size_t ( tNode.m_iLeft )] ), tNode.m_iToken == TOK_IS_NULL );
		// Other types are never null, so the test is a constant: 0 for IS NULL and 1 for IS NOT
		// NULL.
		return vexCreateConst ( VEX_ATTR_INTEGER, tNode.m_iToken == TOK_IS_NOT_NULL );
	case TOK_EQ:
	case TOK_NE: return CreateEquality ( tNode );
	case TOK_UDF: return CreateUdf ( tNode );
	case TOK_HOOK_IDENT: return ExprPtr_t ( m_pHook->CreateNode ( tNode.m_iId, nullptr, nullptr, m_sCreateError ) );
	case TOK_HOOK_FUNC:
	{
		const std::vector<int> dArgs = GatherArgs ( tNode.m_iLeft );
		// A map argument has no built node of its own, and TakeArgs() would report it as an error.
		// So it gets one here, for hooks alone.
		for ( int iArg : dArgs )
			if ( Node ( iArg ).m_iToken == TOK_MAP_ARG )
				m_dBuilt[size_t ( iArg )] = ExprPtr_t ( new Expr_MapArg_c ( *Node ( iArg ).m_pMap ) );
		ExprPtr_t pArgs ( new Expr_Arglist_c ( TakeArgs ( dArgs, 0, true ) ) );
		if ( !m_sCreateError.IsEmpty () )
			return {};
		// The hook gets the address of the evaluation stage and can change it; vexExprParse()
		// reports the outcome.
		return ExprPtr_t ( m_pHook->CreateNode ( tNode.m_iId, pArgs.Ptr (), &m_eEvalStage, m_sCreateError ) );
	}
	case TOK_FUNC: return CreateFunction ( iNode );

	// their parents read them from the parse tree
	case ',':
	case TOK_CONST_LIST:
	case TOK_USERVAR:
	case TOK_MAP_ARG:
	case TOK_FOR: return {};
	default: break;
	}

	ExprPtr_t pLeft = TakeConverted ( tNode.m_iLeft );
	ExprPtr_t pRight = TakeConverted ( tNode.m_iRight );
	if ( !m_sCreateError.IsEmpty () )
		return {};
	return vexCreateOperator ( tNode.m_iToken, tNode.m_eArgType, std::move ( pLeft ), std::move ( pRight ) );
}

// Chooses how = and <> compare: two JSON values, texts under the collation of the query, or plain
// operands through the general operator.
ExprPtr_t ExprParser_t::CreateEquality ( const ExprNode_t & tNode )
{
	auto fnText = [this] ( int i )
	{ return Node ( i ).m_eRetType == VEX_ATTR_STRING || Node ( i ).m_eRetType == VEX_ATTR_STRINGPTR; };
	auto fnJson = [this] ( int i ) { return Node ( i ).m_eRetType == VEX_ATTR_JSON_FIELD; };
	const bool bLeftText = fnText ( tNode.m_iLeft );
	const bool bRightText = fnText ( tNode.m_iRight );
	const bool bLeftJson = fnJson ( tNode.m_iLeft );
	const bool bRightJson = fnJson ( tNode.m_iRight );
	const bool bNot = tNode.m_iToken == TOK_NE;
	const VexStringCmp_fn fnCollation = CmpFn ( m_eCollation );
	// Has to come before TakeConverted(), which would wrap the JSON values and move them out of
	// m_dBuilt.
	if ( bLeftJson && bRightJson )
		return vexCreateJsonEq ( std::move ( m_dBuilt[size_t ( tNode.m_iLeft )] ),
			std::move ( m_dBuilt[size_t ( tNode.m_iRight )] ), fnCollation, bNot );

	ExprPtr_t pLeft = TakeConverted ( tNode.m_iLeft );
	ExprPtr_t pRight = TakeConverted ( tNode.m_iRight );
	if ( !m_sCreateError.IsEmpty () )
		return {};
	// A text on one side needs a text or a JSON value on the other. A text against a number goes
	// to the general operator.
	if ( ( bLeftText && ( bRightText || bRightJson ) ) || ( bLeftJson && bRightText ) )
		return vexCreateTextEq ( std::move ( pLeft ), std::move ( pRight ), fnCollation, bNot );
	return vexCreateOperator ( tNode.m_iToken, tNode.m_eArgType, std::move ( pLeft ), std::move ( pRight ) );
}
