/*
 * Turns the text of one request into the tree for one index. The text is filtered and parsed, and
 * unless the parser reports a full scan, the tree is checked for its height, simplified, rewritten
 * for keywords and, given an expansion context, expanded. Each step takes the root that the step
 * before left in the parsed query, so their order matters. A failure leaves its reason in the
 * result.
 */
#include "search/index_query.h"

#include "base/query_profile.h"
#include "index/query.h"
#include "index/query_result.h"
#include "query/fulltext/query_height.h"
#include "query/fulltext/query_parser.h"
#include "query/fulltext/query_rewrites.h"
#include "query/fulltext/query_tree.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/tokenizer.h"

// Star expansion, morphology or wordforms each rule out pairs on their own. Otherwise the settings
// of index and tokenizer decide whether neighbours in the text may have positions that lie apart.
static Pairs_e GetPairs ( const CVexIndex & tIndex, int iExpandFlags )
{
	CVexDict * pDict = tIndex.GetDictionary ();
	// they are stored as written, so they would miss other forms
	if ( ( iExpandFlags & KWE_STAR ) || pDict->HasMorphology () || pDict->GetWordforms () )
		return Pairs_e::NONE;
	return vexHasGaps ( tIndex.GetSettings (), tIndex.GetTokenizer ()->GetSettings () ) ? Pairs_e::MAYBE_APART
																						: Pairs_e::NEIGHBOURS;
}

bool vexParseIndexQuery ( const CVexQuery & tQuery, const IndexWords_t & tWords, CVexQueryResult & tResult,
	CVexScopedPayload & dPayloads, XQQuery_t & tParsed )
{
	const CVexIndex & tIndex = tWords.m_tIndex;
	const CVexIndexSettings & tSettings = tIndex.GetSettings ();
	vex::Vector_T<uint8_t> dFiltered;
	// The buffer is declared in this scope because the filtered text may lie in it until the
	// parser is done.
	const char * sText = vexFilterQueryText ( tIndex.GetFieldFilter (), tQuery.m_sQuery.cstr (), dFiltered );
	const CVexScopedProfile tProfile ( tResult.m_pProfile, VEX_QSTATE_PARSE );
	const QueryParser_i & tParser = vexGetQueryParser ( tQuery );
	if ( !tParser.ParseQuery ( tParsed, sText, &tQuery, tWords.m_pTokenizer, tIndex.GetJsonQueryTokenizer (),
			 &tWords.m_tSchema, &tWords.m_tDict, tSettings ) )
		return vexFail ( tResult.m_sError, "%s", tParsed.m_sParseError.scstr () );
	if ( !tParsed.m_sParseWarning.IsEmpty () )
		tResult.m_sWarning = tParsed.m_sParseWarning;
	if ( tParser.IsFullscan ( tParsed ) )
		return true;
	// the rewrites walk the tree recursively, so a deep one must not get that far
	if ( !vexCheckQueryHeight ( tParsed.m_pRoot, tResult.m_sError ) )
		return false;

	const CVexScopedProfile tRewrites ( tResult.m_pProfile, VEX_QSTATE_TRANSFORMS );
	tParsed.m_bKeepZoneSpans = tQuery.m_bZSlist;
	const int iFlags =
		ExpandKeywords ( tIndex.m_iExpandKeywords, QueryOption_e ( tQuery.m_iExpandKeywords ), tSettings );
	vexTransformExtendedQuery (
		&tParsed.m_pRoot, tSettings, tQuery.m_bSimplify, tWords.m_pCounts, GetPairs ( tIndex, iFlags ) );
	if ( iFlags )
		tParsed.m_pRoot = vexQueryExpandKeywords ( tParsed.m_pRoot, tSettings, iFlags );
	if ( tSettings.m_uLemmatizeAllMask )
		TransformAotFilter ( tParsed.m_pRoot, tWords.m_tDict, tSettings );
	if ( tWords.m_pExpansion )
	{
		// A copy, since the caller's context is const, while the result and the payloads belong to
		// this request.
		ExpansionContext_t tContext = *tWords.m_pExpansion;
		tContext.m_pResult = &tResult;
		tContext.m_pPayloads = &dPayloads;
		tContext.m_bAllowPayload = tSettings.m_eDocinfo != VEX_DOCINFO_INLINE && !( tQuery.m_uDebugFlags & 1 );
		tParsed.m_pRoot = vexExpandXQNode ( tParsed.m_pRoot, tContext );
	}
	// Expansion can put a subtree in the place of one keyword, so a tree that passed the first
	// check may be too high now.
	return vexCheckQueryHeight ( tParsed.m_pRoot, tResult.m_sError );
}
