#include "percolate/add_query.h"

#include "base/checksum.h"
#include "base/threads.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "base/wildcard.h"
#include "index/index.h"
#include "index/query.h"
#include "index/query_result.h"
#include "query/filter_factory.h"
#include "query/fulltext/query_parser.h"
#include "rt/infix_bloom.h"
#include "search/index_query.h"
#include "text/dictionary/query_dictionaries.h"
#include "text/tokenizer.h"

static PercolateQueryParserFactory_fn g_fnParserFactory = [] ( bool ) { return vexCreatePlainQueryParser (); };

void SetPercolateQueryParserFactory ( PercolateQueryParserFactory_fn fnFactory )
{
	g_fnParserFactory = fnFactory;
}

QueryChain_t::QueryChain_t ( const CVexIndex & tIndex, const CVexSchema & tSchema )
	: m_tIndex ( tIndex ), m_tSchema ( tSchema ), m_bUtf8 ( tIndex.GetTokenizer ()->GetMaxCodepointLength () > 1 ),
	  m_pDict ( vexCreateQueryDict ( tIndex.GetDictionary (), tIndex.GetSettings (), tIndex.IsStarDict () ) )
{
}

namespace
{
/// Asks the dictionary for the words of a tree, once for all documents to come.
class TermCollector_c
{
public:
	TermCollector_c ( DictMap_t & tTerms, QueryChain_t & tChain )
		: m_tTerms ( tTerms ), m_tDict ( *tChain.m_pDict ), m_bParts ( tChain.m_tIndex.IsStarDict () )
	{
	}
	void Add ( XQNode_t & tNode )
	{
		for ( XQKeyword_t & tWord : tNode.m_dWords )
			AddWord ( tWord );
		for ( XQNode_t * pChild : tNode.m_dChildren )
			Add ( *pChild );
	}

private:
	DictMap_t & m_tTerms;
	CVexDict & m_tDict;
	const bool m_bParts;

	/// Words with wildcards are compared as they were typed, so no stemmer may touch them. Apart, since the buffer
	/// would lie on the stack once for each level of a tree.
	[[gnu::noinline]] void AddWord ( XQKeyword_t & tWord )
	{
		const bool bWild = m_bParts && vexHasExpandableWildcards ( tWord.m_sWord.cstr () );
		if ( bWild && tWord.m_sWord.Begins ( "=" ) )
			tWord.m_sWord = CVexString ( tWord.m_sWord.cstr () + 1 );
		if ( tWord.m_sWord.IsEmpty () || m_tTerms.FindTerm ( tWord ) )
			return;
		uint8_t sTerm[VEX_WORD_BUFFER] = {};
		const int iLength = std::min ( tWord.m_sWord.Length (), VEX_WORD_BUFFER - 1 );
		memcpy ( sTerm, tWord.m_sWord.cstr (), size_t ( iLength ) );
		const uint64_t uWordID = bWild				? vexFNV64 ( sTerm, iLength, VEX_FNV64_SEED )
								 : tWord.m_bMorphed ? m_tDict.GetWordIDNonStemmed ( sTerm )
													: m_tDict.GetWordID ( sTerm );
		// longer words of documents are stored cut
		sTerm[VEX_MAX_KEYWORD] = '\0';
		if ( uWordID )
			m_tTerms.Add ( tWord, uWordID, reinterpret_cast<const char *> ( sTerm ) );
	}
};

/// As it is told to whoever asks for matches.
bool HasTermsOnly ( const XQNode_t & tNode )
{
	const auto & dChildren = tNode.m_dChildren;
	if ( tNode.GetOp () == VEX_QUERY_ANDNOT )
		return HasTermsOnly ( *dChildren[0] );
	return tNode.GetOp () == VEX_QUERY_AND && std::all_of ( dChildren.begin (), dChildren.end (),
												  [] ( const XQNode_t * p ) { return HasTermsOnly ( *p ); } );
}

bool Parse ( const StoredQueryDesc_t & tDesc, QueryChain_t & tChain, XQQuery_t & tParsed )
{
	// what is stored stays as it was given: filtered again at each start it would go on changing
	const std::unique_ptr<QueryParser_i> pParser ( g_fnParserFactory ( !tDesc.m_bQL ) );
	CVexQuery tText;
	tText.m_sQuery = tDesc.m_sQuery.scstr ();
	tText.m_pQueryParser = pParser.get ();
	IndexWords_t tWords{ tChain.m_tIndex, tChain.m_tSchema, *tChain.m_pDict };
	if ( !tDesc.m_bQL )
		tWords.m_pTokenizer = tChain.m_tIndex.GetJsonQueryTokenizer ();
	CVexQueryResult tResult;
	CVexScopedPayload dNone; // wildcards stay, since documents to come decide what they stand for
	if ( !vexParseIndexQuery ( tText, tWords, tResult, dNone, tParsed ) )
	{
		delete std::exchange ( tParsed.m_pRoot, nullptr );
		tParsed.m_sParseError = tResult.m_sError;
		return false;
	}
	// as in searches: without a text all documents match, with one that has no words none
	if ( tParsed.m_bEmpty )
		tParsed.m_bEmpty = !tDesc.m_bQL || vexTrimSpaces ( tDesc.m_sQuery.View () ).empty ();
	return true;
}

/// The query outlives the request.
void KeepFilters ( StoredQueryDesc_t & tDesc )
{
	for ( CVexFilterSettings & tFilter : tDesc.m_dFilters )
	{
		const VecTraits_T<const int64_t> dValues = tFilter.GetValues ();
		if ( dValues.Begin () != tFilter.m_dValues.Begin () )
		{
			tFilter.m_dValues.Reset ();
			tFilter.m_dValues.Append ( dValues );
			tFilter.SetExternalValues ( nullptr, 0 );
		}
		tFilter.m_dValues.Shrink ();
		tFilter.m_dStrings.Shrink ();
	}
	tDesc.m_dFilters.Shrink ();
	tDesc.m_dFilterTree.Shrink ();
}

/// A tree that is kept for all documents to come.
void Shrink ( XQNode_t & tNode )
{
	tNode.m_dWords.Shrink ();
	tNode.m_dChildren.Shrink ();
	for ( XQNode_t * pChild : tNode.m_dChildren )
		Shrink ( *pChild );
}

/// Variables may get their values later.
bool NamesVariable ( const CVexFilterSettings & tFilter )
{
	// behind the start, where @id and @weight stand
	return tFilter.m_eType == FILTER_USERVAR || tFilter.m_sAttrName.View ().find ( '@', 1 ) != std::string_view::npos;
}

/// Conditions that can't be tested would fail at each match.
bool CheckFilters ( const StoredQuery_t & tQuery, const CVexSchema & tSchema, bool & bWeight, CVexString & sError )
{
	vex::Vector_T<CVexFilterSettings> dFilters;
	for ( const CVexFilterSettings & tFilter : tQuery.m_tDesc.m_dFilters )
		if ( !NamesVariable ( tFilter ) )
			dFilters.Add ( tFilter );
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &dFilters;
	tFilters.m_pSchema = &tSchema;
	tFilters.m_bScan = tQuery.m_bNoText;
	const bool bCreated = vexCreateFilters ( tFilters, sError );
	bWeight = tFilters.m_bUsesWeight;
	return bCreated;
}
} // namespace

bool vexParseStoredQuery ( const StoredQueryDesc_t & tDesc, QueryChain_t & tChain, QueryTree_t & tTree )
{
	if ( !Parse ( tDesc, tChain, tTree.m_tParsed ) )
		return false;
	if ( tTree.m_tParsed.m_pRoot )
		TermCollector_c ( tTree.m_tTerms, tChain ).Add ( *tTree.m_tParsed.m_pRoot );
	return true;
}

StoredQuery_t * AddQuery ( const PercolateQueryArgs_t & tArgs, QueryChain_t & tChain, CVexString & sError )
{
	// later starts read it again, and all threads match it, whatever their callers have put on the stack
	static constexpr int SPARE_STACK = 32768;
	const StackReserve_c tReserve ( tArgs.m_bStored ? 0 : SPARE_STACK );
	if ( !tArgs.m_bStored && !tArgs.m_dFilterTree.IsEmpty () &&
		 !vexIsFilterTreeSound ( tArgs.m_dFilterTree, tArgs.m_dFilters.GetLength (), sError ) )
		return nullptr;
	auto pQuery = std::make_unique<StoredQuery_t> ();
	pQuery->m_tDesc = tArgs;
	KeepFilters ( pQuery->m_tDesc );

	auto pTree = std::make_unique<QueryTree_t> ();
	const XQQuery_t & tParsed = pTree->m_tParsed;
	pQuery->m_bFailed = !vexParseStoredQuery ( tArgs, tChain, *pTree );
	pQuery->m_bNoText = pQuery->m_bWordsDecide = tParsed.m_bEmpty && !pQuery->m_bFailed;
	CVexString sReason = tParsed.m_sParseError;
	bool bWeight = false;
	const bool bSound = !pQuery->m_bFailed && CheckFilters ( *pQuery, tChain.m_tSchema, bWeight, sReason );
	if ( pQuery->m_bFailed || ( !bSound && !tArgs.m_bStored ) )
		sError = sReason;
	if ( !bSound && !tArgs.m_bStored )
		return nullptr;
	if ( tParsed.m_pRoot && !pQuery->m_bNoText )
	{
		pQuery->m_bTermsOnly = HasTermsOnly ( *tParsed.m_pRoot );
		pQuery->m_bWordsDecide =
			pQuery->m_tWords.Set ( *tParsed.m_pRoot, pTree->m_tTerms, tChain.m_tIndex.IsStarDict () );
	}
	if ( !pQuery->m_bWordsDecide || bWeight )
	{
		if ( tParsed.m_pRoot )
			Shrink ( *tParsed.m_pRoot );
		pTree->m_tTerms.Shrink ();
		pQuery->m_pTree = std::move ( pTree );
	}

	vex::Vector_T<uint64_t> dTagHashes;
	vexHashTags ( tArgs.m_sTags.View (), dTagHashes );
	pQuery->m_dTagHashes.Reset ( dTagHashes.GetLength () );
	std::copy ( dTagHashes.begin (), dTagHashes.end (), pQuery->m_dTagHashes.begin () );
	return pQuery.release ();
}
