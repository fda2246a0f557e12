/*
 * Turns the text of a query into a tree that can be searched. Parse sets up the text, a copy of
 * the tokenizer, the plugin and the lowest limit, then runs the grammar, which draws tokens from
 * the lexer and calls the actions here to join nodes. Values travel as XQToken_t, whose height and
 * flags say how a node may still be joined; the last one comes back in m_tRoot. FixupTree may run
 * only after the height has been checked against the stack.
 */
#include "query/fulltext/query_parser.h"

#include "base/threads.h"
#include "base/utf8_text.h"
#include "index/query.h"
#include "query/fulltext/query_grammar.h"
#include "query/fulltext/query_lexer.h"

#include <cmath>

static constexpr char RELAXED[] = "@@relaxed";

XQParser_t::~XQParser_t ()
{
	StopPlugin ();
}

bool XQParser_t::StartPlugin ( const CVexQuery * pQuery )
{
	// Without a filter there is nothing to start, which is no error.
	if ( !pQuery || pQuery->m_sQueryTokenFilterName.IsEmpty () )
		return true;
	m_pPlugin = static_cast<PluginQueryTokenFilter_c *> ( vexPluginAcquire ( pQuery->m_sQueryTokenFilterLib.cstr (),
		PLUGIN_QUERY_TOKEN_FILTER, pQuery->m_sQueryTokenFilterName.cstr (), m_pParsed->m_sParseError ) );
	if ( !m_pPlugin )
		return false;
	char sError[PluginQueryTokenFilter_c::ERROR_LEN + 1] = {};
	if ( !m_pPlugin->m_fnInit || !m_pPlugin->m_fnInit ( &m_pPluginData, PluginQueryTokenFilter_c::WORD_BUFFER,
									 pQuery->m_sQueryTokenFilterOpts.scstr (), sError ) )
		return true;
	// The plugin may have filled the buffer to its end, so the last byte is set again before the
	// text is read as a string.
	sError[PluginQueryTokenFilter_c::ERROR_LEN] = '\0';
	m_pParsed->m_sParseError = sError;
	// Letting go of the plugin here keeps StopPlugin from calling m_fnDeinit after a failed start.
	m_pPlugin = nullptr;
	return false;
}

// Runs at the end of the grammar and again in the destructor; the null pointer makes the second
// call do nothing. The plugin is let go only after m_fnDeinit, which still needs its code.
void XQParser_t::StopPlugin ()
{
	if ( m_pPlugin && m_pPlugin->m_fnDeinit )
		m_pPlugin->m_fnDeinit ( m_pPluginData );
	m_pPlugin = nullptr;
}

void XQParser_t::Cleanup ()
{
	XQParseHelper_c::Cleanup ();
	m_dLimits.Resize ( 0 );
}

bool XQParser_t::Parse ( XQQuery_t & tParsed, const char * sQuery, const CVexQuery * pQuery,
	const IVexTokenizer * pTokenizer, const CVexSchema * pSchema, CVexDict * pDict,
	const CVexIndexSettings & tSettings )
{
	// The parse sets a buffer and switches phrase mode, so it works on a copy and leaves the
	// caller's tokenizer as it was.
	m_pTokenizer = pTokenizer->Clone ( VEX_CLONE_QUERY_LIGHT );
	// The old tree goes first, so a parse that fails leaves a null root and not the result of an
	// earlier query.
	delete std::exchange ( tParsed.m_pRoot, nullptr );
	m_pParsed = &tParsed;
	m_pSchema = pSchema;
	m_pSettings = &tSettings;

	m_sText = sQuery ? sQuery : "";
	const char * pText = m_sText.cstr ();
	const size_t uRelaxed = strlen ( RELAXED );
	// The prefix counts only when no letter follows, so "@@relaxed cat" is cut to " cat", but
	// "@@relaxedcat" stays whole.
	if ( !strncmp ( pText, RELAXED, uRelaxed ) && !vexIsAlpha ( pText[uRelaxed] ) )
	{
		m_sText = CVexString ( pText + uRelaxed );
		m_bStopOnInvalid = false;
	}
	if ( !StartPlugin ( pQuery ) )
		return false;

	m_pDict = GetStatelessDict ( pDict );
	m_tPositions = WordPositions_c ( 0, tSettings.m_iStopwordStep, tSettings.m_iOvershortStep, 0 );
	// These pointers and the tokenizer's buffer point into m_sText, so they are set only after the
	// prefix has been cut off, and the text must not change while the grammar runs.
	m_pTextEnd = m_sText.cstr () + m_sText.Length ();
	m_pLastTokenStart = m_sText.cstr ();
	// The lowest limit has to be there before the first token, since the lexer copies Last for
	// brackets and reads it for words.
	m_dLimits.Add ( XQLimitSpec_t () );
	m_pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( m_sText.cstr () ), m_sText.Length () );

	const bool bParsed = !xqparse ( this );
	StopPlugin ();
	// An empty query is no failure: it drops any message and goes on to FixupTree. For others a
	// message alone is enough to fail, even when the grammar reached its end.
	if ( m_bEmpty )
		// whatever the grammar says of nothing
		tParsed.m_sParseError = nullptr;
	else if ( !bParsed || !tParsed.m_sParseError.IsEmpty () )
	{
		Cleanup ();
		return false;
	}

	// all that follows walks the tree by recursion
	const int64_t iStack = vexGetStackUsed () + int64_t ( m_tRoot.m_iHeight + 1 ) * XQ_LEVEL_STACK;
	// The height was counted while nodes were joined, so this check needs no recursion itself. A
	// single word has height 0 and counts as one level.
	if ( iStack > g_iThreadStackSize )
	{
		tParsed.m_sParseError = vexFormat ( "query too complex, not enough stack (thread_stack=%dK or higher required)",
			int ( ( iStack + 1023 ) / 1024 ) );
		Cleanup ();
		return false;
	}
	// The limits that hold at the end of the text go to the empty node that a query without words
	// gives.
	tParsed.m_pRoot = FixupTree ( m_tRoot.m_pNode, m_dLimits.Last () );
	return tParsed.m_pRoot != nullptr;
}

// The first message wins, so a more exact one from the lexer is not replaced by the grammar's. The
// quoted text runs from the last token read to the end of the query.
void XQParser_t::SyntaxError ( const char * sMessage )
{
	if ( m_pParsed->m_sParseError.IsEmpty () )
		m_pParsed->m_sParseError = vexFormat ( "%s near '%s'", sMessage, m_pLastTokenStart );
}

// Changes only the innermost open bracket. Words get their limits when the lexer reads them, so
// this must run before the next word is read.
void XQParser_t::SetFieldLimit ( int iLimit )
{
	m_dLimits.Last ().SetFieldSpec ( m_dFieldLimits[iLimit].m_tFields, m_dFieldLimits[iLimit].m_iMaxPos );
}

void XQParser_t::SetZoneVec ( int iList, bool bSpan )
{
	// A span of 0 means none, so list 0 gets the number 1.
	m_dLimits.Last ().SetZoneSpec ( m_dZoneLists[iList], bSpan ? iList + 1 : 0 );
}

// Joins the words of two nodes into the left one, which keeps its own limits. When one side is
// null, the other is the result.
XQNode_t * XQParser_t::AddKeyword ( XQNode_t * pLeft, XQNode_t * pRight )
{
	if ( !pLeft || !pRight )
		return pLeft ? pLeft : pRight;
	for ( XQKeyword_t & tWord : pRight->m_dWords )
		pLeft->m_dWords.Add ( std::move ( tWord ) );
	DropNode ( pRight );
	return pLeft;
}

XQToken_t XQParser_t::AddNot ( const XQToken_t & tNegated )
{
	XQToken_t tNot = {};
	tNot.m_pNode = SpawnNode ( m_dLimits.Last () );
	tNot.m_pNode->SetOp ( VEX_QUERY_NOT, tNegated.m_pNode );
	tNot.m_iHeight = tNegated.m_iHeight + 1;
	return tNot;
}

// For "a-b-c" the second call adds c to the AND of a and b, which gives one node with three
// children and a height of 1.
XQToken_t XQParser_t::AddPiece ( const XQToken_t & tWord, const XQToken_t & tPiece )
{
	XQToken_t tJoined = AddOp ( VEX_QUERY_AND, tWord, tPiece );
	tJoined.m_bPieces = true;
	return tJoined;
}

/// What is left of the word may be a single piece.
XQToken_t XQParser_t::TakeLastPiece ( XQToken_t & tWord )
{
	vex::Vector_T<XQNode_t *> & dPieces = tWord.m_pNode->m_dChildren;
	XQToken_t tLast = {};
	tLast.m_pNode = dPieces.Pop ();
	tLast.m_iHeight = tWord.m_iHeight - 1;
	// A single piece needs no AND above it. It is popped before the node is dropped, so that it
	// stays in use.
	if ( dPieces.GetLength () == 1 )
	{
		XQNode_t * pFirst = dPieces.Pop ();
		DropNode ( tWord.m_pNode );
		tWord = tLast;
		tWord.m_pNode = pFirst;
	}
	return tLast;
}

/// The first child of the right node becomes an operand, the others follow it as the node has them.
XQToken_t XQParser_t::AddChildren ( XQOperator_e eOp, const XQToken_t & tLeft, const XQToken_t & tRight, int iArg )
{
	const XQOperator_e eInside = tRight.m_pNode->GetOp ();
	vex::Vector_T<XQNode_t *> dChildren;
	// The children are taken out first, or they would be dropped with their node. "a NEAR/3 b-c"
	// then becomes an AND of NEAR(a, b) and c.
	dChildren.SwapData ( tRight.m_pNode->m_dChildren );
	DropNode ( tRight.m_pNode );
	XQToken_t tJoined = tLeft;
	XQToken_t tChild = {};
	tChild.m_iHeight = tRight.m_iHeight - 1;
	for ( XQNode_t * pChild : dChildren )
	{
		tChild.m_pNode = pChild;
		tJoined = AddOp ( eOp, tJoined, tChild, iArg );
		// Only the first child is joined by the new operator and its argument.
		eOp = eInside;
		iArg = 0;
	}
	return tJoined;
}

XQToken_t XQParser_t::AddOp ( XQOperator_e eOp, const XQToken_t & tLeft, const XQToken_t & tRight, int iArg )
{
	XQNode_t * pLeft = tLeft.m_pNode;
	XQNode_t * pRight = tRight.m_pNode;
	if ( !pLeft || !pRight )
		return pLeft ? tLeft : tRight;

	const bool bPlaces =
		eOp == VEX_QUERY_NEAR || eOp == VEX_QUERY_BEFORE || eOp == VEX_QUERY_SENTENCE || eOp == VEX_QUERY_PARAGRAPH;
	if ( tLeft.m_bPieces && ( bPlaces || eOp == VEX_QUERY_NOTNEAR ) )
	{
		XQToken_t tWord = tLeft;
		const XQToken_t tLast = TakeLastPiece ( tWord );
		// "a-b NEAR/3 c" becomes an AND of a and NEAR(b, c). It still counts as pieces, so another
		// NEAR/3 d goes into the same NEAR beside c.
		return AddPiece ( tWord, AddOp ( eOp, tLast, tRight, iArg ) );
	}
	// NOTNEAR is left out here, so "a NOTNEAR/3 b-c" keeps the whole of b-c as its right side.
	if ( tRight.m_bPieces && ( bPlaces || eOp == VEX_QUERY_AND ) )
	{
		XQToken_t tJoined = AddChildren ( eOp, tLeft, tRight, iArg );
		tJoined.m_bPieces = bPlaces;
		return tJoined;
	}
	// an order goes on in brackets
	if ( eOp == VEX_QUERY_BEFORE && pRight->GetOp () == eOp )
		return AddChildren ( eOp, tLeft, tRight, iArg );

	XQToken_t tJoined = {};
	// "a NEAR/3 b NEAR/3 c" makes one node with three children; with NEAR/4 at the end a new node
	// goes on top. Nodes of words have operators, too, so the children are checked first.
	if ( !pLeft->m_dChildren.IsEmpty () && pLeft->GetOp () == eOp && pLeft->m_iOpArg == iArg && !tLeft.m_bClosed )
	{
		pLeft->AddChild ( pRight );
		tJoined.m_pNode = pLeft;
		tJoined.m_iHeight = std::max ( tLeft.m_iHeight, tRight.m_iHeight + 1 );
		return tJoined;
	}
	const XQLimitSpec_t & tSpec = pRight->m_dSpec;
	// The new node takes the limits of its right side, or those of the left one if the right has
	// none.
	const bool bNoLimit =
		tSpec.HasNoFields () && !tSpec.m_iFieldMaxPos && tSpec.m_dZones.IsEmpty () && !tSpec.m_iZoneSpan;
	tJoined.m_pNode = SpawnNode ( bNoLimit ? pLeft->m_dSpec : tSpec );
	tJoined.m_pNode->SetOp ( eOp, pLeft, pRight );
	tJoined.m_pNode->m_iOpArg = iArg;
	tJoined.m_iHeight = std::max ( tLeft.m_iHeight, tRight.m_iHeight ) + 1;
	return tJoined;
}

/// Words in brackets that must lie in one span of a zone take none from outside.
XQToken_t XQParser_t::CloseBrackets ( XQToken_t tInside )
{
	const XQNode_t * pNode = tInside.m_pNode;
	tInside.m_bClosed |= pNode && pNode->GetOp () == VEX_QUERY_AND && pNode->m_dSpec.m_iZoneSpan;
	// Brackets make a word whole: in "(a-b) NEAR/3 c" the left side of NEAR is the AND of both
	// pieces, not b alone.
	tInside.m_bPieces = false;
	return tInside;
}

XQNode_t * XQParser_t::SetWordsOp ( XQNode_t * pNode, XQOperator_e eOp, int iArg, bool bPercent )
{
	if ( !pNode )
		return nullptr;
	pNode->SetOp ( eOp );
	pNode->m_iOpArg = iArg;
	pNode->m_bPercentOp = bPercent;
	return pNode;
}

int XQParser_t::GetPercentage ( const XQToken_t & tThreshold )
{
	// Rounding matters, as a float may lie just below its decimal: 0.29 times 100 gives
	// 28.99999917, which a plain cast would turn into 28.
	return int ( lround ( double ( tThreshold.m_fValue ) * 100.0 ) );
}

// Words without text stay as they are, so a stopword does not turn into a lone "=". A second call
// adds no second sign.
XQNode_t * XQParser_t::SetExact ( XQNode_t * pNode )
{
	if ( pNode )
		for ( XQKeyword_t & tWord : pNode->m_dWords )
			if ( !tWord.m_sWord.IsEmpty () && !tWord.m_sWord.Begins ( "=" ) )
				tWord.m_sWord = vexFormat ( "=%s", tWord.m_sWord.cstr () );
	return pNode;
}

bool vexParseExtendedQuery ( XQQuery_t & tOut, const char * sQuery, const CVexQuery * pQuery,
	const IVexTokenizer * pTokenizer, const CVexSchema * pSchema, CVexDict * pDict,
	const CVexIndexSettings & tSettings )
{
	XQParser_t tParser;
	const bool bParsed = tParser.Parse ( tOut, sQuery, pQuery, pTokenizer, pSchema, pDict, tSettings );
	const XQNode_t * pRoot = tOut.m_pRoot;
	// After a failure the root is null, so the flag is false; it is false, too, for the empty node
	// of a query without words.
	tOut.m_bSingleWord = pRoot && pRoot->m_dChildren.IsEmpty () && pRoot->m_dWords.GetLength () == 1;
	tOut.m_bEmpty = tParser.IsEmpty ();
	return bParsed;
}

namespace
{
class QueryParserPlain_c final : public QueryParser_i
{
public:
	bool IsFullscan ( const CVexQuery & tQuery ) const override { return tQuery.m_sQuery.IsEmpty (); }
	// Only the text decides on a full scan; a query that was parsed is not taken for one.
	bool IsFullscan ( const XQQuery_t & ) const override { return false; }
	bool ParseQuery ( XQQuery_t & tOut, const char * sQuery, const CVexQuery * pQuery,
		const IVexTokenizer * pQueryTokenizer, const IVexTokenizer *, const CVexSchema * pSchema, CVexDict * pDict,
		const CVexIndexSettings & tSettings ) const override
	{
		return vexParseExtendedQuery ( tOut, sQuery, pQuery, pQueryTokenizer, pSchema, pDict, tSettings );
	}
};
} // namespace

// The caller owns the new parser.
QueryParser_i * vexCreatePlainQueryParser ()
{
	return new QueryParserPlain_c;
}

// Queries without a parser of their own share one static instance, which has no state, so the
// caller must not delete the result.
const QueryParser_i & vexGetQueryParser ( const CVexQuery & tQuery )
{
	static const QueryParserPlain_c tPlain;
	return tQuery.m_pQueryParser ? *tQuery.m_pQueryParser : tPlain;
}
