// From calls of functions to the nodes that compute them.

#include "query/collation.h"
#include "query/expr/expr_grammar.h"
#include "query/expr/expr_parser.h"
#include "query/expr/geo_distance.h"
#include "query/expr/json_nodes.h"
#include "query/expr/numeric_functions.h"
#include "query/expr/polygon_nodes.h"
#include "query/expr/ranking_data_nodes.h"
#include "query/expr/string_functions.h"
#include "query/expr/time_functions.h"

/// For what computes in whole numbers.
static ExprPtr_t ToWhole ( ExprPtr_t pArg, EVexAttr eType )
{
	// Types that already hold whole numbers come back without a node around them, so a caller can
	// pass any argument through here at no cost per document.
	switch ( GetConversion ( eType, VEX_ATTR_BIGINT ) )
	{
	case Conversion_e::CUT_FRACTION: return vexCreateTruncation ( std::move ( pArg ) );
	case Conversion_e::CUT_JSON_FRACTION: return vexCreateBigint ( std::move ( pArg ) );
	default: return pArg;
	}
}

// Works in two steps. Functions that read the parse tree, or want an argument in its own form,
// return from the first switch; the rest share one TakeArgs() and go on to the second. A failure
// gives an empty pointer, with the reason in m_sCreateError.
ExprPtr_t ExprParser_t::CreateFunction ( int iNode )
{
	const ExprNode_t & tNode = Node ( iNode );
	const Func_e eFunc = Func_e ( tNode.m_iFunc );
	const std::vector<int> dArgs = GatherArgs ( tNode.m_iLeft );

	// these look at their arguments in the parse tree
	switch ( eFunc )
	{
	case FUNC_NOW: return vexCreateNow ( m_iNow );
	case FUNC_CURTIME: return vexCreateClock ( false, false );
	case FUNC_UTC_TIME: return vexCreateClock ( true, false );
	case FUNC_UTC_TIMESTAMP: return vexCreateClock ( true, true );
	case FUNC_IN: return CreateIn ( tNode );
	case FUNC_GEODIST: return CreateGeodist ( dArgs );
	case FUNC_EXIST: return CreateExist ( dArgs );
	case FUNC_CONTAINS: return CreateContains ( dArgs );
	case FUNC_POLY2D:
	case FUNC_GEOPOLY2D: return {}; // CONTAINS() reads them
	case FUNC_LENGTH: return CreateLength ( dArgs[0] );
	case FUNC_LEAST: return CreateAggregate ( dArgs[0], VEX_AGGR_MIN );
	case FUNC_GREATEST: return CreateAggregate ( dArgs[0], VEX_AGGR_MAX );
	case FUNC_REGEX: return CreateRegex ( dArgs );
	case FUNC_SUBSTRING_INDEX: return CreateSubstringIndex ( dArgs );
	case FUNC_PACKEDFACTORS:
	case FUNC_FACTORS: return CreatePackedFactors ( tNode );
	case FUNC_BM25F: return CreateBm25f ( dArgs );
	case FUNC_ZONESPANLIST:
		m_bZonespanlist = true;
		m_eEvalStage = VEX_EVAL_PRESORT;
		return vexCreateZonespanlist ();
	case FUNC_RANKFACTORS: m_eEvalStage = VEX_EVAL_PRESORT; return vexCreateRankFactors ();
	case FUNC_MIN_TOP_WEIGHT: m_eEvalStage = VEX_EVAL_PRESORT; return vexCreateMinTopWeight ();
	case FUNC_MIN_TOP_SORTVAL: m_eEvalStage = VEX_EVAL_PRESORT; return vexCreateMinTopSortval ();
	// The type passed along is that of the argument, since the type of this call is already the
	// text.
	case FUNC_TO_STRING:
	{
		std::vector<ExprPtr_t> dBuilt = TakeArgs ( dArgs, 0, false );
		return vexCreateToString ( std::move ( dBuilt[0] ), Node ( dArgs[0] ).m_eRetType );
	}
	case FUNC_ALL:
	case FUNC_ANY:
	case FUNC_INDEXOF:
	{
		// The left child of this node is the condition; the array hangs one level deeper, under
		// the right child.
		const int iArray = Node ( tNode.m_iRight ).m_iLeft;
		if ( Node ( iArray ).m_iToken != TOK_ATTR_JSON )
			return CreateError ( "%s() needs an array of a JSON attribute", g_dFuncs[eFunc].m_sName ), ExprPtr_t ();
		// The loop node already sits in the slot of this very call, so it is completed here rather
		// than created. The cast relies on that slot holding an Expr_ForIn_c for these three
		// functions.
		Expr_ForIn_c * pLoop = static_cast<Expr_ForIn_c *> ( m_dBuilt[size_t ( iNode )].Ptr () );
		pLoop->SetArray ( std::move ( m_dBuilt[size_t ( iArray )] ) );
		pLoop->SetCondition ( TakeConverted ( tNode.m_iLeft ) );
		// Returned as a copy of the reference, so the slot keeps the loop node too, unlike the
		// arguments that are moved out of theirs.
		return m_dBuilt[size_t ( iNode )];
	}
	default: break;
	}

	std::vector<ExprPtr_t> dBuilt = TakeArgs ( dArgs, 0, true );
	// TakeArgs() reports trouble through m_sCreateError only, so this has to come before any
	// element of dBuilt is used.
	if ( !m_sCreateError.IsEmpty () )
		return {};
	switch ( eFunc )
	{
	// Needs no node of its own: the argument itself becomes the result.
	case FUNC_DOUBLE: return std::move ( dBuilt[0] );
	case FUNC_BIGINT:
		// fractions stay what they are
		if ( tNode.m_eRetType == VEX_ATTR_FLOAT )
			return std::move ( dBuilt[0] );
		[[fallthrough]];
	case FUNC_INTEGER:
	case FUNC_UINT: return ToWhole ( std::move ( dBuilt[0] ), tNode.m_eArgType );
	case FUNC_CRC32: return vexCreateCrc32 ( std::move ( dBuilt[0] ) );
	// Each side is cut by its own type, as one can be a fraction while the other is whole.
	case FUNC_TIMEDIFF:
		return vexCreateTimeDiff ( ToWhole ( std::move ( dBuilt[0] ), Node ( dArgs[0] ).m_eRetType ),
			ToWhole ( std::move ( dBuilt[1] ), Node ( dArgs[1] ).m_eRetType ) );
	// The check for constants starts at argument 1, because argument 0 is the value to place and
	// the others are the bounds.
	case FUNC_INTERVAL:
		return vexCreateInterval ( std::move ( dBuilt ), tNode.m_eArgType, CheckForConstSet ( dArgs, 1 ) );
	case FUNC_BITDOT: return vexCreateBitdot ( std::move ( dBuilt ), tNode.m_eArgType );
	case FUNC_RAND:
		return vexCreateRand (
			dBuilt.empty () ? ExprPtr_t () : ToWhole ( std::move ( dBuilt[0] ), Node ( dArgs[0] ).m_eRetType ),
			IsConst ( tNode.m_iLeft ) );
	// The two constant lists have no link from the call: they are found as the two nodes right
	// before it. The parser must therefore add both lists immediately ahead of the REMAP() node,
	// first the one at iNode - 2, then the one at iNode - 1.
	case FUNC_REMAP:
		return vexCreateRemap (
			std::move ( dBuilt[0] ), TakeConverted ( tNode.m_iRight ), GetList ( iNode - 2 ), GetList ( iNode - 1 ) );
	// Only prepares the arguments; the node itself comes from vexCreateNumericFunction() at the
	// end.
	case FUNC_IDIV:
		for ( size_t i = 0; i < dBuilt.size (); i++ )
			dBuilt[i] = ToWhole ( std::move ( dBuilt[i] ), Node ( dArgs[i] ).m_eRetType );
		break;
	default: break;
	}
	// With one argument the function may be a part of a date. A null answer means that it is not,
	// and the argument, passed here without a move, is then used by the numeric function below.
	if ( ExprPtr_t pDate = dBuilt.size () == 1 ? vexCreateDatePart ( eFunc, dBuilt[0] ) : ExprPtr_t () )
		return pDate;
	return vexCreateNumericFunction ( eFunc, dBuilt );
}

// The set comes first, as either a user variable or a constant list, so one of the two pointers in
// tSet stays null. The kind of the left argument then picks the node, and the order of those
// checks decides which kinds may meet strings.
ExprPtr_t ExprParser_t::CreateIn ( const ExprNode_t & tNode )
{
	const ExprNode_t & tArg = Node ( tNode.m_iLeft );
	const ExprNode_t & tSetNode = Node ( tNode.m_iRight );
	InSet_t tSet;
	if ( tSetNode.m_iToken == TOK_USERVAR )
	{
		// The variable is looked up once, while the tree is built, and not for each document.
		const CVexString & sName = m_dUservars[size_t ( tSetNode.m_iId )];
		if ( !g_pUservarsHook )
			return CreateError ( "internal error: no uservars hook" ), ExprPtr_t ();
		tSet.m_pUservar = g_pUservarsHook ( sName );
		if ( !tSet.m_pUservar )
			return CreateError ( "undefined user variable '%s'", sName.scstr () ), ExprPtr_t ();
	}
	else if ( tSetNode.m_iToken == TOK_CONST_LIST )
		tSet.m_pList = tSetNode.m_pList;
	else
		return CreateError ( "IN() arguments must be constants (except the 1st one)" ), ExprPtr_t ();

	// False for a user variable as well, which has no list. A string attribute thus refuses a
	// variable, and m_pList can be used without a check below.
	const bool bTexts = tSet.m_pList && tSet.m_pList->m_bStrings;
	switch ( tArg.m_iToken )
	{
	case TOK_ATTR_STRING:
		if ( !bTexts )
			return CreateError ( "IN() on a string attribute takes strings" ), ExprPtr_t ();
		return vexCreateTextIn ( GetColumn ( tArg.m_iAttr ), tSet.m_pList->m_dStrings, CmpFn ( m_eCollation ) );
	// Comes before the refusal of strings, because a JSON value can be compared with strings and
	// with numbers.
	case TOK_ATTR_JSON:
	case TOK_ITERATOR: return vexCreateJsonIn ( std::move ( m_dBuilt[size_t ( tNode.m_iLeft )] ), tSet );
	default: break;
	}
	if ( bTexts )
		return CreateError ( "IN() takes strings only for string and JSON attributes" ), ExprPtr_t ();
	if ( tArg.m_iToken == TOK_ATTR_MVA32 || tArg.m_iToken == TOK_ATTR_MVA64 )
		return vexCreateMvaIn ( GetColumn ( tArg.m_iAttr ), tSet );
	// A constant list may hold fractions: (1, 2.5) is kept as the floats 1 and 2.5. For a user
	// variable the argument is made whole instead.
	ExprPtr_t pArg = TakeConverted ( tNode.m_iLeft );
	if ( pArg && tSet.m_pUservar )
		pArg = ToWhole ( std::move ( pArg ), tArg.m_eRetType );
	return pArg ? vexCreateIn ( std::move ( pArg ), tArg.m_eRetType, tSet ) : ExprPtr_t ();
}

// Defaults are radians, metres and the adaptive method. How many of the two points are constant
// decides between a ready number, a node with one fixed point and a node that computes all four
// coordinates.
ExprPtr_t ExprParser_t::CreateGeodist ( const std::vector<int> & dArgs )
{
	bool bDegrees = false;
	bool bHaversine = false;
	float fMetres = 1;
	if ( dArgs.size () > 4 )
		for ( const CVexNamedVariant & tOption : *Node ( dArgs[4] ).m_pMap )
		{
			// A value other than these two spellings selects radians, and if the key is repeated
			// the last one counts.
			if ( tOption.m_sKey == "in" )
				bDegrees = tOption.m_sValue == "deg" || tOption.m_sValue == "degrees";
			else if ( tOption.m_sKey == "out" )
				vexGeoDistanceUnit ( tOption.m_sValue.cstr (), fMetres );
			else if ( tOption.m_sKey == "method" )
				bHaversine = tOption.m_sValue == "haversine";
		}
	const Geodist_fn fnDistance = bHaversine ? ( bDegrees ? GeodistSphereDeg : GeodistSphereRad )
											 : ( bDegrees ? GeodistAdaptiveDeg : GeodistAdaptiveRad );
	// fMetres is the length of the output unit, so the distance is multiplied by its inverse: for
	// a unit of 1000 metres the factor is 0.001, and 5000 metres become 5.
	const float fFactor = 1.0f / fMetres;

	const bool bConst1 = IsConst ( dArgs[0] ) && IsConst ( dArgs[1] );
	const bool bConst2 = IsConst ( dArgs[2] ) && IsConst ( dArgs[3] );
	if ( bConst1 && bConst2 )
		return vexCreateConst ( fFactor * fnDistance ( GetConstFloat ( dArgs[0] ), GetConstFloat ( dArgs[1] ),
											  GetConstFloat ( dArgs[2] ), GetConstFloat ( dArgs[3] ) ) );
	// A point with one constant coordinate and one that varies counts as varying, so it ends up
	// here too.
	if ( !bConst1 && !bConst2 )
	{
		std::vector<ExprPtr_t> dPoints = TakeArgs ( { dArgs.begin (), dArgs.begin () + 4 }, 0, true );
		return m_sCreateError.IsEmpty () ? vexCreateGeodist ( fnDistance, fFactor, std::move ( dPoints ) )
										 : ExprPtr_t ();
	}
	// iPoint is where the varying point starts and iConst where the fixed one does. If the first
	// point is constant they are 2 and 0, otherwise 0 and 2, so both orders of arguments share one
	// node.
	const size_t iPoint = bConst1 ? 2 : 0;
	const size_t iConst = 2 - iPoint;
	std::vector<ExprPtr_t> dPoint = TakeArgs ( { dArgs[iPoint], dArgs[iPoint + 1] }, 0, true );
	if ( !m_sCreateError.IsEmpty () )
		return {};
	return vexCreateGeodistConst ( fnDistance, fFactor, std::move ( dPoint ), GetConstFloat ( dArgs[iConst] ),
		GetConstFloat ( dArgs[iConst + 1] ) );
}

// Decides while building whether the attribute exists: the result is a plain attribute node or the
// constant given as the second argument, with no test left for each document.
ExprPtr_t ExprParser_t::CreateExist ( const std::vector<int> & dArgs )
{
	if ( Node ( dArgs[0] ).m_iToken != TOK_CONST_STRING )
		return CreateError ( "first EXIST() argument must be valid string" ), ExprPtr_t ();
	const TextSpan_t & tSpan = Node ( dArgs[0] ).m_tSpan;
	// The span includes both quotes: 'gid' is 5 characters long, and skipping one and taking 5 - 2
	// leaves gid.
	std::string_view sName ( m_sExpr + tSpan.m_iStart + 1, size_t ( tSpan.m_iLength - 2 ) );
	const size_t iFirst = sName.find_first_not_of ( " '" );
	if ( iFirst == std::string_view::npos )
		return CreateError ( "first EXIST() argument must be valid string" ), ExprPtr_t ();
	// Trims blanks and single quotes at both ends. For "  gid " the first kept character is at 2
	// and the last at 4, which gives a length of 3.
	CVexString sColumn ( sName.substr ( iFirst, sName.find_last_not_of ( " '" ) + 1 - iFirst ) );
	vexColumnToLowercase ( const_cast<char *> ( sColumn.cstr () ) );

	const int iAttr = m_tSchema.GetAttrIndex ( sColumn.cstr () );
	if ( iAttr < 0 )
	{
		// The constant is demanded only when it is needed; if the attribute exists, the second
		// argument is ignored here.
		if ( !IsConst ( dArgs[1] ) )
			return CreateError ( "second EXIST() argument must be a constant" ), ExprPtr_t ();
		return std::move ( m_dBuilt[size_t ( dArgs[1] )] );
	}
	const ExprLocatorTraits_t tColumn = GetColumn ( iAttr );
	switch ( tColumn.m_eColumn )
	{
	case VEX_ATTR_INTEGER:
	case VEX_ATTR_TIMESTAMP:
	case VEX_ATTR_BOOL:
	case VEX_ATTR_BIGINT:
	case VEX_ATTR_TOKENCOUNT:
	case VEX_ATTR_FLOAT: return vexCreateAttrNode ( tColumn );
	default: return CreateError ( "MVA and STRING in EXIST() prohibited" ), ExprPtr_t ();
	}
}

// The polygon call builds to nothing itself, so its points are gathered from the parse tree
// through the first argument.
ExprPtr_t ExprParser_t::CreateContains ( const std::vector<int> & dArgs )
{
	ExprPtr_t pX = TakeConverted ( dArgs[1] );
	ExprPtr_t pY = TakeConverted ( dArgs[2] );
	const ExprNode_t & tPolygon = Node ( dArgs[0] );
	const bool bGeo = tPolygon.m_iFunc == FUNC_GEOPOLY2D;
	const std::vector<int> dPoints = GatherArgs ( tPolygon.m_iLeft );
	// A single argument is a polygon written as text, not a coordinate, so it does not count as a
	// constant set even if it is a constant.
	const bool bConst = dPoints.size () > 1 && CheckForConstSet ( dPoints, 0 );
	std::vector<ExprPtr_t> dBuilt = TakeArgs ( dPoints, 0, true );
	if ( !m_sCreateError.IsEmpty () )
		return {};

	if ( dPoints.size () == 1 )
		return vexCreateContainsText ( std::move ( pX ), std::move ( pY ), std::move ( dBuilt[0] ), bGeo );
	if ( !bConst )
		return vexCreateContains ( std::move ( pX ), std::move ( pY ), std::move ( dBuilt ) );
	Polygon_t dPolygon;
	// Reads the values from the parse tree, which still has them after TakeArgs() took the built
	// nodes.
	for ( int iPoint : dPoints )
		dPolygon.push_back ( GetConstFloat ( iPoint ) );
	if ( bGeo )
		DensifyGeoPolygon ( dPolygon );
	return vexCreateContainsConst ( std::move ( pX ), std::move ( pY ), std::move ( dPolygon ) );
}

// Lists are measured through their column, JSON values through their built node, and results of
// functions as text. A plain string attribute falls into the error.
ExprPtr_t ExprParser_t::CreateLength ( int iArg )
{
	const ExprNode_t & tArg = Node ( iArg );
	switch ( tArg.m_iToken )
	{
	case TOK_ATTR_MVA32:
	case TOK_ATTR_MVA64: return vexCreateMvaLength ( GetColumn ( tArg.m_iAttr ) );
	case TOK_ATTR_JSON:
	case TOK_ITERATOR: return vexCreateJsonLength ( std::move ( m_dBuilt[size_t ( iArg )] ) );
	case TOK_FUNC:
	case TOK_UDF:
		if ( ExprPtr_t pArg = TakeConverted ( iArg ) )
			return vexCreateStrLength ( std::move ( pArg ) );
		return {};
	default: return CreateError ( "LENGTH() argument must be MVA or JSON field" ), ExprPtr_t ();
	}
}

ExprPtr_t ExprParser_t::CreateAggregate ( int iArg, EVexAggrFunc eFunc )
{
	const ExprNode_t & tArg = Node ( iArg );
	switch ( tArg.m_iToken )
	{
	case TOK_ATTR_MVA32:
	case TOK_ATTR_MVA64: return vexCreateMvaAggregate ( GetColumn ( tArg.m_iAttr ), eFunc );
	case TOK_ATTR_JSON:
	case TOK_ITERATOR: return vexCreateJsonAggregate ( std::move ( m_dBuilt[size_t ( iArg )] ), eFunc );
	default:
		CreateError ( "%s() argument must be MVA or JSON field", eFunc == VEX_AGGR_MIN ? "LEAST" : "GREATEST" );
		return {};
	}
}

// The pattern has to be known while building. m_sCreateError goes along so that a pattern that
// cannot be used is reported like other errors.
ExprPtr_t ExprParser_t::CreateRegex ( const std::vector<int> & dArgs )
{
	if ( Node ( dArgs[1] ).m_iToken != TOK_CONST_STRING )
		return CreateError ( "REGEX() argument 2 must be a constant" ), ExprPtr_t ();
	ExprPtr_t pArg = TakeConverted ( dArgs[0] );
	return pArg ? vexCreateRegex ( std::move ( pArg ), GetUnescaped ( Node ( dArgs[1] ).m_tSpan ), m_sCreateError )
				: ExprPtr_t ();
}

ExprPtr_t ExprParser_t::CreateSubstringIndex ( const std::vector<int> & dArgs )
{
	if ( Node ( dArgs[1] ).m_iToken != TOK_CONST_STRING )
		return CreateError ( "SUBSTRING_INDEX() argument 2 must be a constant" ), ExprPtr_t ();
	if ( Node ( dArgs[2] ).m_iToken != TOK_CONST_INT )
		return CreateError ( "SUBSTRING_INDEX() argument 3 must be a constant" ), ExprPtr_t ();
	ExprPtr_t pArg = TakeConverted ( dArgs[0] );
	return pArg ? vexCreateSubstringIndex ( std::move ( pArg ), GetUnescaped ( Node ( dArgs[1] ).m_tSpan ),
					  int ( Node ( dArgs[2] ).m_iConst ) )
				: ExprPtr_t ();
}

// Without options the flags are 1 | 2 = 3; no_atc=1 brings them to 1, and json=1 on top of that to
// 5. Options set to 0 change nothing.
ExprPtr_t ExprParser_t::CreatePackedFactors ( const ExprNode_t & tNode )
{
	m_eEvalStage = VEX_EVAL_FINAL;
	uint32_t uFlags = VEX_FACTOR_ENABLE | VEX_FACTOR_CALC_ATC;
	if ( tNode.m_iLeft >= 0 )
		for ( const CVexNamedVariant & tOption : *Node ( tNode.m_iLeft ).m_pMap )
		{
			if ( tOption.m_sKey == "no_atc" && tOption.m_iValue > 0 )
				uFlags &= ~uint32_t ( VEX_FACTOR_CALC_ATC );
			else if ( tOption.m_sKey == "json" && tOption.m_iValue > 0 )
				uFlags |= VEX_FACTOR_JSON_OUT;
		}
	// Flags of several calls in one expression add up, so no_atc in one call does not stop the
	// calculation that another call asks for.
	m_uPackedFactorFlags |= uFlags;
	return vexCreatePackedFactors ();
}

ExprPtr_t ExprParser_t::CreateBm25f ( const std::vector<int> & dArgs )
{
	if ( !IsConst ( dArgs[0] ) || !IsConst ( dArgs[1] ) )
		return CreateError ( "BM25F() arguments 1,2 must be constants" ), ExprPtr_t ();
	// Asks for the factors without VEX_FACTOR_CALC_ATC, unlike PACKEDFACTORS() by default.
	m_uPackedFactorFlags |= VEX_FACTOR_ENABLE;
	return vexCreateBm25f ( GetConstFloat ( dArgs[0] ), GetConstFloat ( dArgs[1] ),
		dArgs.size () > 2 ? *Node ( dArgs[2] ).m_pMap : MapArg_t () );
}

// The call description is moved out of m_dUdfCalls, so a node can be built from it just once.
ExprPtr_t ExprParser_t::CreateUdf ( const ExprNode_t & tNode )
{
	std::vector<ExprPtr_t> dBuilt = TakeArgs ( GatherArgs ( tNode.m_iLeft ), 0, false );
	if ( !m_sCreateError.IsEmpty () )
		return {};
	ExprPtr_t pResult =
		vexCreateUdf ( std::move ( m_dUdfCalls[size_t ( tNode.m_iId )] ), std::move ( dBuilt ), m_pProfile );
	if ( !pResult )
		CreateError ( "internal error: unhandled type %d in CreateUdfNode()", int ( tNode.m_eRetType ) );
	return pResult;
}
