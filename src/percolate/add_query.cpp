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
/// What every document that matches a part of a tree has.
struct Needs_t
{
	vex::Vector_T<uint64_t> m_dTerms;		///< hashes of words: all of them
	vex::Vector_T<CVexString> m_dFragments; ///< all of these parts of words
	vex::Vector_T<uint64_t> m_dAnyTerm;		///< at least one of these words, if any are named

	/// Where one of several operands is enough.
	void AddChoice ( vex::Vector_T<uint64_t> & dChoice )
	{
		if ( m_dAnyTerm.IsEmpty () || dChoice.GetLength () < m_dAnyTerm.GetLength () )
			m_dAnyTerm.SwapData ( dChoice );
	}
};

/// Reads the finished tree once for all documents to come.
class TermCollector_c
{
public:
	TermCollector_c ( StoredQuery_t & tQuery, QueryChain_t & tChain )
		: m_tQuery ( tQuery ), m_tDict ( *tChain.m_pDict ), m_bParts ( tChain.m_tIndex.IsStarDict () ),
		  m_bUtf8 ( tChain.m_bUtf8 )
	{
	}
	void Run ()
	{
		XQNode_t * pRoot = m_tQuery.m_tParsed.m_pRoot;
		if ( m_tQuery.m_tParsed.m_bEmpty || !pRoot )
			return;
		m_tQuery.m_bPlainAnd = true;
		AddTerms ( *pRoot );
		Needs_t tNeeds;
		AddNeeds ( *pRoot, tNeeds );
		for ( const CVexString & sFragment : tNeeds.m_dFragments )
			AddParts ( sFragment.View () );
		m_tQuery.m_dFragments.SwapData ( tNeeds.m_dFragments );
		m_tQuery.m_bAnyTerm =
			tNeeds.m_dTerms.IsEmpty () && m_tQuery.m_dFragments.IsEmpty () && !tNeeds.m_dAnyTerm.IsEmpty ();
		m_tQuery.m_dRejectTerms.SwapData ( m_tQuery.m_bAnyTerm ? tNeeds.m_dAnyTerm : tNeeds.m_dTerms );
		m_tQuery.m_dRejectTerms.Uniq ();
		m_tQuery.m_bPlainAnd &= m_tQuery.m_bTermsOnly && !m_tQuery.m_dRejectTerms.IsEmpty ();
	}

private:
	StoredQuery_t & m_tQuery;
	CVexDict & m_tDict;
	const bool m_bParts;
	const bool m_bUtf8;

	bool IsWild ( const XQKeyword_t & tWord ) const
	{
		return m_bParts && vexHasExpandableWildcards ( tWord.m_sWord.cstr () );
	}

	/// Words with wildcards are compared as they were typed, so no stemmer may touch them.
	void AddTerms ( XQNode_t & tNode )
	{
		const XQLimitSpec_t & tSpec = tNode.m_dSpec;
		m_tQuery.m_bPlainAnd &= tNode.GetOp () == VEX_QUERY_AND && tSpec.HasAllFields () && !tSpec.m_iFieldMaxPos &&
								tSpec.m_dZones.IsEmpty () && !tSpec.m_iZoneSpan;
		for ( XQKeyword_t & tWord : tNode.m_dWords )
		{
			const bool bWild = IsWild ( tWord );
			if ( bWild && tWord.m_sWord.Begins ( "=" ) )
				tWord.m_sWord = CVexString ( tWord.m_sWord.cstr () + 1 );
			m_tQuery.m_bPlainAnd &= !bWild && !tWord.m_bFieldStart && !tWord.m_bFieldEnd;
			if ( tWord.m_sWord.IsEmpty () || m_tQuery.m_tTerms.Contains ( tWord.m_sWord.cstr () ) )
				continue;
			uint8_t sTerm[VEX_WORD_BUFFER];
			if ( const uint64_t uWordID = GetTerm ( tWord, sTerm ) )
				m_tQuery.m_tTerms.Add ( tWord.m_sWord.cstr (), uWordID, reinterpret_cast<const char *> ( sTerm ) );
			else
				m_tQuery.m_bPlainAnd = false;
		}
		for ( XQNode_t * pChild : tNode.m_dChildren )
			AddTerms ( *pChild );
	}

	uint64_t GetTerm ( const XQKeyword_t & tWord, uint8_t * sTerm ) const
	{
		const int iLength = std::min ( tWord.m_sWord.Length (), VEX_WORD_BUFFER - 1 );
		memset ( sTerm, 0, VEX_WORD_BUFFER );
		memcpy ( sTerm, tWord.m_sWord.cstr (), size_t ( iLength ) );
		if ( IsWild ( tWord ) )
			return vexFNV64 ( sTerm, iLength, VEX_FNV64_SEED );
		const uint64_t uWordID = tWord.m_bMorphed ? m_tDict.GetWordIDNonStemmed ( sTerm ) : m_tDict.GetWordID ( sTerm );
		// longer words of documents are stored cut
		sTerm[VEX_MAX_KEYWORD] = '\0';
		return uWordID;
	}

	void AddNeeds ( const XQNode_t & tNode, Needs_t & tNeeds )
	{
		const XQOperator_e eOp = tNode.GetOp ();
		m_tQuery.m_bTermsOnly &= eOp == VEX_QUERY_AND || eOp == VEX_QUERY_ANDNOT;
		switch ( eOp )
		{
		case VEX_QUERY_NOT:
		case VEX_QUERY_NULL: return;
		case VEX_QUERY_OR:
		case VEX_QUERY_QUORUM: AddChoice ( tNode, tNeeds ); return;
		case VEX_QUERY_ANDNOT:
		case VEX_QUERY_MAYBE:
		case VEX_QUERY_NOTNEAR: AddNeeds ( *tNode.m_dChildren[0], tNeeds ); return;
		default:
			for ( const XQKeyword_t & tWord : tNode.m_dWords )
				AddWord ( tWord, tNeeds );
			for ( const XQNode_t * pChild : tNode.m_dChildren )
				AddNeeds ( *pChild, tNeeds );
		}
	}

	/// A match has one word out of those that the operands need, unless an operand can do without any.
	void AddChoice ( const XQNode_t & tNode, Needs_t & tNeeds )
	{
		vex::Vector_T<uint64_t> dChoice;
		bool bKnown = true;
		const auto fnAdd = [&] ( const Needs_t & tOperand )
		{
			if ( !tOperand.m_dTerms.IsEmpty () )
				dChoice.Add ( tOperand.m_dTerms[0] );
			else
				dChoice.Append ( tOperand.m_dAnyTerm );
			bKnown &= !tOperand.m_dTerms.IsEmpty () || !tOperand.m_dAnyTerm.IsEmpty ();
		};
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
		{
			Needs_t tOperand;
			AddWord ( tWord, tOperand );
			fnAdd ( tOperand );
		}
		for ( const XQNode_t * pChild : tNode.m_dChildren )
		{
			Needs_t tOperand;
			AddNeeds ( *pChild, tOperand );
			fnAdd ( tOperand );
		}
		if ( bKnown )
			tNeeds.AddChoice ( dChoice );
	}

	/// Apart, since its buffer would lie on the stack once for each level of a tree.
	[[gnu::noinline]] void AddWord ( const XQKeyword_t & tWord, Needs_t & tNeeds ) const
	{
		uint8_t sTerm[VEX_WORD_BUFFER];
		if ( tWord.m_sWord.IsEmpty () )
			return;
		if ( IsWild ( tWord ) )
			tNeeds.m_dFragments.Add ( CVexString ( vexLongestPlainPart ( tWord.m_sWord.cstr () ) ) );
		else if ( GetTerm ( tWord, sTerm ) )
			tNeeds.m_dTerms.Add ( vexFNV64 ( reinterpret_cast<const char *> ( sTerm ) ) );
	}

	void AddParts ( std::string_view sFragment )
	{
		vex::Vector_T<uint64_t> & dBloom = m_tQuery.m_dRejectBloom;
		if ( dBloom.IsEmpty () )
		{
			dBloom.Resize ( 2 * REJECT_FILTER_WORDS );
			dBloom.Fill ( 0 );
		}
		const uint8_t * pText = reinterpret_cast<const uint8_t *> ( sFragment.data () );
		for ( int i : { 0, 1 } )
			BuildBloom ( pText, int ( sFragment.size () ), i ? 4 : 2, m_bUtf8, REJECT_FILTER_WORDS,
				BloomGenTraits_t{ dBloom.Begin () + i * REJECT_FILTER_WORDS } );
	}
};

bool Parse ( StoredQuery_t & tQuery, QueryChain_t & tChain, CVexString & sError )
{
	// what is stored stays as it was given: filtered again at each start it would go on changing
	const StoredQueryDesc_t & tDesc = tQuery.m_tDesc;
	const std::unique_ptr<QueryParser_i> pParser ( g_fnParserFactory ( !tDesc.m_bQL ) );
	CVexQuery tText;
	tText.m_sQuery = tDesc.m_sQuery.scstr ();
	tText.m_pQueryParser = pParser.get ();
	IndexWords_t tWords{ tChain.m_tIndex, tChain.m_tSchema, *tChain.m_pDict };
	if ( !tDesc.m_bQL )
		tWords.m_pTokenizer = tChain.m_tIndex.GetJsonQueryTokenizer ();
	CVexQueryResult tResult;
	CVexScopedPayload dNone; // wildcards stay, since documents to come decide what they stand for
	XQQuery_t & tParsed = tQuery.m_tParsed;
	if ( !vexParseIndexQuery ( tText, tWords, tResult, dNone, tParsed ) )
		return vexFail ( sError, "%s", tResult.m_sError.scstr () );
	// as in searches: without a text all documents match, with one that has no words none
	if ( tParsed.m_bEmpty )
		tParsed.m_bEmpty = !tDesc.m_bQL || vexTrimSpaces ( tDesc.m_sQuery.View () ).empty ();
	return true;
}

/// Variables may get their values later.
bool NamesVariable ( const CVexFilterSettings & tFilter )
{
	// behind the start, where @id and @weight stand
	return tFilter.m_eType == FILTER_USERVAR || tFilter.m_sAttrName.View ().find ( '@', 1 ) != std::string_view::npos;
}

/// Conditions that can't be tested would fail at each match.
bool CheckFilters ( const StoredQuery_t & tQuery, const CVexSchema & tSchema, CVexString & sError )
{
	vex::Vector_T<CVexFilterSettings> dFilters;
	for ( const CVexFilterSettings & tFilter : tQuery.m_tDesc.m_dFilters )
		if ( !NamesVariable ( tFilter ) )
			dFilters.Add ( tFilter );
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &dFilters;
	tFilters.m_pSchema = &tSchema;
	tFilters.m_bScan = tQuery.m_tParsed.m_bEmpty;
	return vexCreateFilters ( tFilters, sError );
}
} // namespace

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
	for ( CVexFilterSettings & tFilter : pQuery->m_tDesc.m_dFilters )
	{
		// the query outlives the request, whose values these may be
		const VecTraits_T<const int64_t> dValues = tFilter.GetValues ();
		if ( dValues.Begin () == tFilter.m_dValues.Begin () )
			continue;
		tFilter.m_dValues.Reset ();
		tFilter.m_dValues.Append ( dValues );
		tFilter.SetExternalValues ( nullptr, 0 );
	}
	const bool bParsed = Parse ( *pQuery, tChain, sError );
	if ( !tArgs.m_bStored && ( !bParsed || !CheckFilters ( *pQuery, tChain.m_tSchema, sError ) ) )
		return nullptr;
	if ( bParsed )
		TermCollector_c ( *pQuery, tChain ).Run ();
	else
	{
		pQuery->m_bFailed = true;
		pQuery->m_tParsed.m_sParseError = sError;
		delete std::exchange ( pQuery->m_tParsed.m_pRoot, nullptr );
	}
	vexHashTags ( tArgs.m_sTags.View (), pQuery->m_dTagHashes );
	return pQuery.release ();
}
