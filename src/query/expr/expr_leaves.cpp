// The nodes that the grammar's rules add for constants, columns, names and lists.

#include "query/expr/expr_parser.h"

#include "query/expr/attribute_nodes.h"
#include "query/expr/expr_grammar.h"

// The returned index is what other nodes store as a child. Appending may move the whole vector, so
// a reference got from Node() before this call must not be used after it.
int ExprParser_t::Add ( const ExprNode_t & tNode )
{
	m_dNodes.push_back ( tNode );
	return int ( m_dNodes.size () ) - 1;
}

int ExprParser_t::AddNodeInt ( int64_t iValue )
{
	// A value that survives the cut to 32 bits is an INTEGER: 2147483647 is one, while 2147483648
	// would change and becomes a BIGINT.
	ExprNode_t tNode{ TOK_CONST_INT, iValue == int32_t ( iValue ) ? VEX_ATTR_INTEGER : VEX_ATTR_BIGINT };
	tNode.m_iConst = iValue;
	return Add ( tNode );
}

int ExprParser_t::AddNodeFloat ( float fValue )
{
	ExprNode_t tNode{ TOK_CONST_FLOAT, VEX_ATTR_FLOAT };
	tNode.m_fConst = fValue;
	return Add ( tNode );
}

int ExprParser_t::AddNodeDotNumber ( TextSpan_t tSpan )
{
	// The span of a TOK_DOT_NUMBER starts behind the dot, so strtod() begins one character
	// earlier: for .25 the span covers 25 and the result is 0.25.
	return AddNodeFloat ( float ( strtod ( m_sExpr + tSpan.m_iStart - 1, nullptr ) ) );
}

// The node keeps only the place of the text within m_sExpr. The escapes are still in it until
// GetUnescaped() is called with the span.
int ExprParser_t::AddNodeString ( int iToken, TextSpan_t tSpan )
{
	ExprNode_t tNode{ iToken, VEX_ATTR_STRING };
	tNode.m_tSpan = tSpan;
	return Add ( tNode );
}

CVexString ExprParser_t::GetUnescaped ( TextSpan_t tSpan ) const
{
	return SqlUnescape ( { m_sExpr + tSpan.m_iStart, size_t ( tSpan.m_iLength ) } );
}

int ExprParser_t::AddNodeAttr ( int iToken, int iAttr )
{
	ExprNode_t tNode{ iToken, VEX_ATTR_NONE };
	tNode.m_iAttr = iAttr;
	switch ( iToken )
	{
	case TOK_ATTR_FLOAT: tNode.m_eRetType = VEX_ATTR_FLOAT; break;
	case TOK_ATTR_MVA32: tNode.m_eRetType = VEX_ATTR_UINT32SET; break;
	case TOK_ATTR_MVA64: tNode.m_eRetType = VEX_ATTR_INT64SET; break;
	case TOK_ATTR_STRING: tNode.m_eRetType = VEX_ATTR_STRING; break;
	case TOK_ATTR_FACTORS: tNode.m_eRetType = VEX_ATTR_FACTORS; break;
	case TOK_ATTR_JSON: tNode.m_eRetType = VEX_ATTR_JSON_FIELD; break;
	default:
		// Tokens without a case of their own, such as TOK_ATTR_INT and TOK_ATTR_BITS, get their
		// type from the width of the column: 8 or 32 bits give INTEGER, 64 bits give BIGINT.
		tNode.m_eRetType =
			m_tSchema.GetAttr ( iAttr ).m_tLocator.m_iBitCount <= 32 ? VEX_ATTR_INTEGER : VEX_ATTR_BIGINT;
	}
	return Add ( tNode );
}

int ExprParser_t::AddNodeJsonField ( int iAttr, int iSubscript )
{
	int iNode = AddNodeAttr ( TOK_ATTR_JSON, iAttr );
	Node ( iNode ).m_iLeft = iSubscript;
	return iNode;
}

int ExprParser_t::AddNodeSpecial ( int iToken )
{
	return Add ( { iToken, VEX_ATTR_BIGINT } );
}

int ExprParser_t::AddNodeHookIdent ( int iId )
{
	// GetName() returns TOK_HOOK_IDENT only when a hook is set, which is why the pointer is used
	// here without a test.
	ExprNode_t tNode{ TOK_HOOK_IDENT, m_pHook->GetIdentType ( iId ) };
	tNode.m_iId = iId;
	return Add ( tNode );
}

int ExprParser_t::AddNodeUservar ( int iId )
{
	// The id is the position in m_dUservars that GetName() handed out.
	ExprNode_t tNode{ TOK_USERVAR, VEX_ATTR_NONE };
	tNode.m_iId = iId;
	return Add ( tNode );
}

int ExprParser_t::AddNodeIdent ( const char * sName, int iLeft )
{
	// A plain name counts as a JSON value until AddNodeOp() finds it beside a string. The node
	// stores the bare pointer, so the name must outlive it, as those from KeepName() do.
	ExprNode_t tNode{ TOK_IDENT, VEX_ATTR_JSON_FIELD };
	tNode.m_sName = sName;
	tNode.m_iLeft = iLeft;
	return Add ( tNode );
}

int ExprParser_t::AddNodeMapArg ( const char * sKey, const char * sValue, int64_t iValue )
{
	// m_dMaps owns the map and the node only points to it. The map has its own allocation, so the
	// pointer stays good when the vector grows.
	m_dMaps.push_back ( std::make_unique<MapArg_t> () );
	ExprNode_t tNode{ TOK_MAP_ARG, VEX_ATTR_MAPARG };
	tNode.m_pMap = m_dMaps.back ().get ();
	int iNode = Add ( tNode );
	AppendToMapArg ( iNode, sKey, sValue, iValue );
	return iNode;
}

void ExprParser_t::AppendToMapArg ( int iNode, const char * sKey, const char * sValue, int64_t iValue )
{
	CVexString sLower = sKey;
	sLower.ToLower ();
	// Keys are stored in lower case. With a text value the number is 0, and without one the text
	// pointer is null.
	Node ( iNode ).m_pMap->push_back ( { sLower, sValue, sValue ? 0 : int ( iValue ) } );
}

int ExprParser_t::AddNodeConstlist ()
{
	// Owned like the maps: the list stays where it is when m_dLists grows, and GetList() reaches
	// it through the node.
	m_dLists.push_back ( std::make_unique<ConstList_c> () );
	ExprNode_t tNode{ TOK_CONST_LIST, VEX_ATTR_NONE };
	tNode.m_pList = m_dLists.back ().get ();
	return Add ( tNode );
}
