/*
 * Runs queries over postings held in memory through vexCreateRanker and compares the documents and
 * weights found with expected ones, or with a second, simpler way to find them. Tests put
 * documents into the fixture, set its fields as switches, and call Search, which builds context,
 * limits, ranker and filters anew, drains the ranker batch by batch and writes the matches as
 * text. What a search tells besides is left in fields of the fixture until the next one. The query
 * cache is shared by the process, so its settings and answers outlast a search. Two tests of runs
 * feed hits straight into the ranking states instead, without index or query.
 */
#include "match/ranker_factory.h"

#include "base/plugin_host.h"
#include "base/test_folder.h"
#include "index/query_result.h"
#include "match/query_cache.h"
#include "match/query_cache_entry.h"
#include "match/query_explain.h"
#include "match/ranker.h"
#include "match/ranking_states.h"
#include "match/subtree_cache.h"
#include "match/test_memory_postings.h"
#include "query/filter_factory.h"
#include "query/fulltext/common_subtrees.h"
#include "query/fulltext/test_language.h"
#include "query/query_context.h"
#include "query/template_index.h"

#include <random>
#include <unistd.h>

namespace
{
// Gives tests a say in the totals of the index: NotesAnswersOnTheWayToBeSlow claims a million
// documents while it adds 2044.
struct CountedIndex_t : CVexTokenizerIndex
{
	CVexSourceStats m_tStats;
	const CVexSourceStats & GetStats () const override { return m_tStats; }
};

/// Searches documents in memory.
class Ranker : public ::testing::Test
{
protected:
	CountedIndex_t m_tIndex;
	MemoryPostings_c m_tPostings;
	CVexSchema m_tColumns;
	CVexQuery m_tQuery;
	CVexQueryResult m_tResult;
	int m_dWeights[2] = { 10, 3 };
	// Becomes the total of the context, from which words get their rarity. It isn't counted from
	// the postings, so a test that adds many documents has to set it when the BM25 part matters.
	int64_t m_iDocs = 20;
	int m_iLeastWeight = INT_MIN;
	// Matches that the last ranker passed over for being lighter than m_iLeastWeight; together
	// with those handed out they must make up the whole answer.
	int64_t m_iLeftOut = 0;
	bool m_bGains = false; ///< by conditions
	bool m_bWaits = false; ///< behind the first batch, until the time is up
	RowTable_c m_tRows;
	int m_iStartMsec = 0;		   ///< that pass before the first batch
	int m_iQuickBatches = INT_MAX; ///< behind them the query cache keeps any answer, however fast
	int m_iSlowBatches = INT_MAX;  ///< behind them it keeps none
	int64_t m_iNoted = 0;		   ///< matches of the last search that were noted for it
	// Search makes the filters of the context from these, not from m_tQuery.m_dFilters.
	vex::Vector_T<CVexFilterSettings> m_dFilters;

	void SetUp () override
	{
		m_tPostings.m_pIndex = &m_tIndex;
		m_tQuery.m_bNormalizedTFIDF = false;
	}
	// The settings of the query cache belong to the process, so a threshold from one test would
	// decide what the next one notes. A fresh status carries the usual values.
	void TearDown () override
	{
		const QcacheStatus_t tUsual;
		QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
	}
	void AddPets ()
	{
		// A bar starts the next field. Five of these documents have "cat" and four have "dog";
		// fourteen others without either fill up to the 20 that m_iDocs claims.
		const char * const dDocs[] = { "cat dog bird|cat cat fish", "dog cat|bird", "fish|ant cat dog bird cat dog",
			"cat|fish", "cat dog|cat dog", "bird|fish" };
		for ( int i = 0; i < 20; i++ )
			m_tPostings.AddDoc ( uint64_t ( i ) + 1, i < 6 ? dDocs[i] : "ant|bee" );
	}
	static int CountWords ( const XQNode_t * pNode )
	{
		int iWords = int ( pNode->m_dWords.GetLength () );
		for ( const XQNode_t * pChild : pNode->m_dChildren )
			iWords += CountWords ( pChild );
		return iWords;
	}
	template <typename FN> static void ForEachWord ( XQNode_t & tNode, const FN & fnWord )
	{
		for ( XQKeyword_t & tWord : tNode.m_dWords )
			fnWord ( tWord );
		for ( XQNode_t * pChild : tNode.m_dChildren )
			ForEachWord ( *pChild, fnWord );
	}
	/// "id:weight" of each match, or the error.
	std::string Search ( const std::string & sQuery, const vex::Vector_T<CVexString> & dZones = {} )
	{
		// Does by hand for a built tree what the other overload expects from a parser: it tells
		// whether there is just one word and, if zones are given, binds the root to the first of
		// them by its index.
		XQQuery_t tXQ;
		tXQ.m_pRoot = TreeBuilder_c::Build ( sQuery ).release ();
		tXQ.m_bSingleWord = CountWords ( tXQ.m_pRoot ) == 1;
		tXQ.m_dZones = dZones;
		if ( !dZones.IsEmpty () )
			tXQ.m_pRoot->m_dSpec.m_dZones.Add ( 0 );
		return Search ( tXQ );
	}
	// Leaves m_iNoted, m_bGains and m_iLeftOut behind for the test to look at. If no ranker can be
	// made they keep the values of the search before, and the error is returned in place of
	// matches.
	std::string Search ( const XQQuery_t & tXQ, CVexQueryNodeCache * pNodeCache = nullptr )
	{
		// Context and limits are declared ahead of the ranker, so they are destroyed after it, as
		// the ranker needs them to its end. The postings keep pointers to both, which each search
		// sets anew because they dangle once it returns.
		CVexQueryContext tCtx ( m_tQuery );
		tCtx.m_iTotalDocs = m_iDocs;
		tCtx.m_iWeights = 2;
		tCtx.m_tRows = RowCursor_c ( m_tRows );
		std::copy_n ( m_dWeights, 2, tCtx.m_dWeights );
		m_tPostings.m_pCtx = &tCtx;
		SearchLimits_c tLimits ( m_tQuery );
		m_tPostings.m_pLimits = &tLimits;
		std::unique_ptr<IVexRanker> pRanker (
			vexCreateRanker ( tXQ, &m_tQuery, &m_tResult, m_tPostings, tCtx, m_tColumns, pNodeCache ) );
		if ( !pRanker )
			return m_tResult.m_sError.cstr ();
		m_iNoted = 0;
		// The ranker exists already, so this time counts as spent on the search, and a test can
		// make a quick one look slow.
		usleep ( uint32_t ( m_iStartMsec ) * 1000 );
		pRanker->m_iLeastWeight = m_iLeastWeight;
		m_bGains = pRanker->GainsByConditions ();
		CreateFilterContext_t tFilters;
		tFilters.m_pFilters = &m_dFilters;
		tFilters.m_pSchema = &m_tColumns;
		EXPECT_TRUE ( tCtx.CreateFilters ( tFilters, m_tResult.m_sError, m_tResult.m_sWarning ) );
		std::string sFound;
		for ( int iBatch = 0;; iBatch++ )
		{
			// The threshold changes between batches, before the next one is asked for. With
			// m_iQuickBatches = 0 and m_iSlowBatches = 1, the first batch runs under a threshold
			// of 0 and the second under INT_MAX, so noting starts and is then given up.
			if ( iBatch == m_iQuickBatches || iBatch == m_iSlowBatches )
				SetThreshold ( iBatch == m_iQuickBatches ? 0 : INT_MAX );
			const int iMatches = pRanker->GetMatches ();
			if ( !iMatches )
				break;
			// A ranker that answers from the query cache is no ExtRanker_c, so IsCache must be
			// asked before the cast. The entry is looked for after the batch: one during which
			// noting was given up doesn't count.
			if ( !pRanker->IsCache () && static_cast<ExtRanker_c &> ( *pRanker ).GetCacheEntry () )
				m_iNoted += iMatches;
			for ( const CVexMatch & tMatch : VecTraits_T ( pRanker->GetMatchesBuffer (), iMatches ) )
				sFound += ( sFound.empty () ? "" : " " ) + std::to_string ( tMatch.m_uDocID ) + ":" +
						  std::to_string ( tMatch.m_iWeight );
			// Spins until the time limit strikes, so that it does so behind a batch that was found
			// in full.
			while ( m_bWaits && !tLimits.MustStop ( false ) )
				;
		}
		m_iLeftOut = pRanker->m_iLeftOut;
		tLimits.Report ( m_tResult );
		pRanker->FinalizeCache ( m_tColumns );
		return sFound;
	}
	// Changes the threshold alone; memory and lifetime stay as they are.
	static void SetThreshold ( int iMsec )
	{
		const QcacheStatus_t tNow = QcacheGetStatus ();
		QcacheSetup ( tNow.m_iMaxBytes, iMsec, tNow.m_iTtlSec );
	}
	// There is one colon in each "id:weight", so colons count matches.
	static int64_t Count ( const std::string & sFound ) { return std::count ( sFound.begin (), sFound.end (), ':' ); }
};
} // namespace

TEST_F ( Ranker, WeighsDocumentsInEachMode )
{
	AddPets ();
	// The fields weigh 10 and 3. Document 1 has a run of two words in the first field and of one
	// in the second: 2 * 10 + 1 * 3 = 23 by proximity, and 23744 with 744 from BM25 behind it. Its
	// word count is 2 * 10 + 2 * 3 = 26. For MATCHANY a run of two adds 26, the sum of weights
	// times two words: (2 + 26) * 10 + 1 * 3 = 283.
	const struct
	{
		EVexRankMode m_eMode;
		const char * m_sFound;
	} dCases[] = {
		{ VEX_RANK_PROXIMITY_BM25, "1:23744 2:10694 3:6767 5:26767" },
		{ VEX_RANK_BM25, "1:13744 2:10694 3:3767 5:13767" },
		{ VEX_RANK_NONE, "1:1 2:1 3:1 5:1" },
		{ VEX_RANK_WORDCOUNT, "1:26 2:20 3:12 5:26" },
		{ VEX_RANK_PROXIMITY, "1:23 2:10 3:6 5:26" },
		{ VEX_RANK_MATCHANY, "1:283 2:20 3:84 5:364" },
		{ VEX_RANK_FIELDMASK, "1:3 2:1 3:2 5:3" },
		{ VEX_RANK_VEX04, "1:118744 2:60694 3:24767 5:143767" },
	};
	for ( const auto & tCase : dCases )
	{
		m_tQuery.m_eRanker = tCase.m_eMode;
		EXPECT_EQ ( tCase.m_sFound, Search ( "(and cat dog)" ) ) << vexGetRankerName ( tCase.m_eMode );
	}
	EXPECT_EQ ( nullptr, m_tResult.m_sWarning.cstr () );

	// An unknown mode isn't an error: the ranker falls back to the first case of the table and
	// leaves a warning.
	m_tQuery.m_eRanker = EVexRankMode ( 11 );
	EXPECT_EQ ( dCases[0].m_sFound, Search ( "(and cat dog)" ) );
	EXPECT_STREQ ( "unknown ranking mode 11; using default", m_tResult.m_sWarning.cstr () );
}

TEST_F ( Ranker, WeighsWordsThatTheQueryRepeatsOrExcludes )
{
	AddPets ();
	m_dWeights[0] = m_dWeights[1] = 1;
	m_tQuery.m_eRanker = VEX_RANK_PROXIMITY_BM25;
	// Document 2 is "dog cat", which now fits the end of the query, so its run is 2 where "(and
	// cat dog)" gave 1. The last three digits are the same as in the table above: a word that
	// comes twice in the query counts once for BM25.
	EXPECT_EQ ( "1:3744 2:2694 3:2767 5:4767", Search ( "(and cat dog cat)" ) );
}

/// Operands are read in the order of their frequency, which must not decide how much a word weighs.
TEST_F ( Ranker, TakesTheBoostFromTheFirstPlaceOfAWord )
{
	m_tQuery.m_eRanker = VEX_RANK_BM25;
	m_iDocs = 400;
	std::string sWords;
	for ( int i = 0; i < 60; i++ )
	{
		sWords += " w" + std::to_string ( i );
		// Each text is the later half of the words so far, which gives the words different
		// frequencies and so mixes the order in which operands are read.
		m_tPostings.AddDoc ( uint64_t ( i ) + 100, sWords.substr ( sWords.size () / 2 ) );
	}
	for ( uint64_t uDocid = 1; uDocid <= 5; uDocid++ )
		m_tPostings.AddDoc ( uDocid, "a b" + sWords + " a" );

	const Language_c tLanguage;
	for ( int iWords : { 1, 30, 32, 59 } )
		for ( const char * sForm : { "%s%s %s", "-x %s%s b %s", "\"%s b\"%s %s", "\"%s%s %s\"~99", "%s | (%s %s)" } )
		{
			// Cuts the list before the word of that number: for 30 it holds w0 to w29, so the two
			// places of "a" are 30 words and more apart.
			const std::string sBetween = sWords.substr ( 0, sWords.find ( " w" + std::to_string ( iWords ) ) );
			const auto fnSearch = [&] ( const char * sFirst, const char * sLast )
			{ return Search ( *tLanguage.Parse ( vexFormat ( sForm, sFirst, sBetween.c_str (), sLast ).cstr () ) ); };
			EXPECT_EQ ( 5, Count ( fnSearch ( "a", "a" ) ) ) << sForm;
			// A boost at the second place must change nothing, while the next check shows that the
			// one at the first place holds even if the second has none.
			EXPECT_EQ ( fnSearch ( "a", "a" ), fnSearch ( "a", "a^5" ) ) << sForm << ", " << iWords << " words";
			EXPECT_EQ ( fnSearch ( "a^5", "a^5" ), fnSearch ( "a^5", "a" ) ) << sForm << ", " << iWords << " words";
		}
}

/// Queries that are asked together share parts, for which the operands of others may be regrouped.
TEST_F ( Ranker, WeighsWordsInABatchAsAlone )
{
	std::mt19937 tRandom ( 61 );
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	for ( uint64_t uDocid = 1; uDocid <= 80; uDocid++ )
	{
		// Of the ten letters three are "a" and two "b", so some words are common and others rare,
		// and operands get reordered by frequency.
		std::string sText;
		for ( size_t i = 1 + fnBelow ( 6 ); i; i-- )
			sText += std::string ( " " ) + "aaabbcdefg"[fnBelow ( 10 )];
		m_tPostings.AddDoc ( uDocid, sText );
	}
	m_iDocs = 200;
	m_tQuery.m_eRanker = VEX_RANK_BM25;
	const Language_c tLanguage;
	const char * const dOperands[] = {
		"a", "a^5", "b", "c", "d", "e", "\"a b\"", "(a | c)", "(b a^3)", "(c | \"b a\")", "(c -a)" };
	const char * const dOperators[] = { " | ", " ", " NEAR/9 " };
	int iShared = 0;
	for ( int i = 0; i < 3000; i++ )
	{
		std::string dQueries[3];
		XQQuery_t dParsed[3];
		for ( int j = 0; j < 3; j++ )
		{
			const auto fnOperand = [&] { return dOperands[fnBelow ( std::size ( dOperands ) )]; };
			dQueries[j] = std::string ( i % 3 == 1 ? "-x " : "" ) + fnOperand (); // "-x" puts the last one first
			for ( size_t k = 1 + fnBelow ( 4 ); k; k-- )
				dQueries[j] += std::string ( dOperators[i % 3] ) + fnOperand ();
			// Takes the tree out of the parsed query, which must not free it as well, since
			// dParsed owns it from here on.
			dParsed[j].m_pRoot = std::exchange ( tLanguage.Parse ( dQueries[j].c_str () )->m_pRoot, nullptr );
		}
		// Marks the shared parts in the trees themselves and may regroup operands. That is why the
		// search to compare with parses the text again and doesn't use dParsed.
		const int iCommon = vexMarkCommonSubtrees ( 3, dParsed );
		iShared += iCommon > 0;
		CVexQueryNodeCache tCache ( iCommon, 1 << 20, 1 << 20 );
		for ( int j = 0; j < 3; j++ )
			ASSERT_EQ ( Search ( *tLanguage.Parse ( dQueries[j].c_str () ) ), Search ( dParsed[j], &tCache ) )
				<< dQueries[j];
	}
	// Without enough batches that share a part the comparison would prove nothing about the cache.
	EXPECT_LT ( 1000, iShared );
}

/// The tree is led to the next id that may pass, which no operator may take for more than it is.
TEST_F ( Ranker, FindsDocumentsByTheirIds )
{
	std::mt19937 tRandom ( 17 );
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	constexpr uint64_t DOCS = 3000;
	for ( uint64_t uDocid = 1; uDocid <= DOCS; uDocid++ )
	{
		// Letters are drawn with falling frequency; a full stop ends a sentence and a bar ends a
		// field, for the operators that mind such borders.
		std::string sText;
		for ( size_t i = 1 + fnBelow ( 9 ); i; i-- )
			sText += { ' ', "aaaabbbccd.|"[fnBelow ( 12 )] };
		m_tPostings.AddDoc ( uDocid, sText );
	}
	m_iDocs = DOCS;
	const char * const dQueries[] = { "a", "d", "(and a b)", "(and (or a d) (or b c))", "(or a b)", "(or a (and b c))",
		"(or a b c d)", "(maybe (and a b) c)", "(maybe a (phrase b c))", "(andnot a b)", "(andnot (phrase a b) c)",
		"(before a b)", "(phrase a b)", "(proximity/3 a b c)", "(quorum/2 a b c)", "(near/3 a b)", "(notnear/2 a b)",
		"(sentence a b)", "(and ^a b$)", "(or a* (and b* c))" };
	int64_t iFound = 0;
	for ( const EVexRankMode eMode : { VEX_RANK_PROXIMITY_BM25, VEX_RANK_BM25, VEX_RANK_WORDCOUNT } )
		for ( const char * sQuery : dQueries )
			for ( int i = 0; i < 12; i++ )
			{
				m_tQuery.m_eRanker = eMode;
				m_dFilters.Reset ();
				// Searches without filters first. The expected answer is picked from this text,
				// weights included, so a filter may neither lose a document nor change what it
				// weighs.
				std::istringstream tAll ( Search ( sQuery ) );
				CVexFilterSettings & tFilter = m_dFilters.Add ();
				tFilter.m_sAttrName = "@id";
				const auto fnID = [&] { return int64_t ( 1 + fnBelow ( DOCS ) ); };
				// Two rounds of three filter by a list of ids, up to 9 of them in odd rounds and
				// up to 900 in even ones, unsorted and perhaps with duplicates. The third takes a
				// range at most 750 wide, which may reach beyond the last document.
				if ( i % 3 )
					for ( size_t uIds = 1 + fnBelow ( i % 2 ? 9 : 900 ); uIds; uIds-- )
						tFilter.m_dValues.Add ( fnID () );
				else
				{
					tFilter.m_eType = FILTER_INTRANGE;
					tFilter.m_iMinValue = fnID ();
					tFilter.m_iMaxValue = tFilter.m_iMinValue + fnID () / 4;
				}
				std::string sExpected;
				for ( std::string sMatch; tAll >> sMatch; )
				{
					// The conversion stops at the colon, which leaves the id.
					const int64_t iID = std::stoll ( sMatch );
					if ( i % 3 ? std::ranges::count ( tFilter.m_dValues, iID ) > 0
							   : iID >= tFilter.m_iMinValue && iID <= tFilter.m_iMaxValue )
						sExpected += ( sExpected.empty () ? "" : " " ) + sMatch;
				}
				ASSERT_EQ ( sExpected, Search ( sQuery ) ) << sQuery;
				iFound += Count ( sExpected );
			}
	EXPECT_LT ( 10000, iFound );
}

/// Documents are passed over by what they may weigh at most, which nothing that makes them heavier must exceed.
TEST_F ( Ranker, PassesOverOnlyWhatIsTooLight )
{
	std::mt19937 tRandom ( 79 );
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	// from words of all documents to rare ones, once or many times, and often in the order of queries
	std::string sWords = "abcdefgh";
	for ( uint64_t uDocid = 1; uDocid <= 600; uDocid++ )
	{
		// "a" passes the draw below in every run, as fnBelow ( 1 ) is 0; "b" does in two of three
		// and "h" in 2 of 15.
		std::string sText;
		for ( size_t uRuns = 1 + fnBelow ( 3 ); uRuns; uRuns-- )
			for ( char cWord : sWords )
				if ( fnBelow ( 2 * size_t ( cWord - 'a' ) + 1 ) < 2 )
					sText += std::string ( fnBelow ( 9 ) ? " " : "|" ) + cWord;
		m_tPostings.AddDoc ( uDocid, sText );
	}
	m_tPostings.AddDoc ( 601, "a b c d e f g h" ); // weighs no more than its words have to
	int64_t iPassed = 0;
	int64_t iNoted = 0;
	for ( int i = 0; i < 2000; i++ )
	{
		m_iDocs = 601 + int64_t ( fnBelow ( 300 ) );
		// An earlier round may have left the letters shuffled. Sorted and rotated by up to four
		// places, they make queries that start with a common word or a rarer one but mostly keep
		// the order of the texts.
		std::ranges::sort ( sWords );
		std::rotate ( sWords.begin (), sWords.begin () + int64_t ( fnBelow ( 5 ) ), sWords.end () );
		if ( i % 4 == 0 )
			std::shuffle ( sWords.begin (), sWords.end (), tRandom );
		std::string sQuery ( 1, sWords[0] );
		// A period shorter than the alphabet repeats words: with 2 the operands go on as a, b, a,
		// b.
		const size_t uPeriod = fnBelow ( 3 ) ? sWords.size () : 1 + fnBelow ( 3 ); // of words that come again
		const bool bQuorum = !fnBelow ( 4 );
		if ( bQuorum )
			sQuery =
				vexFormat ( "(quorum/2 %c %c %c %c)", sWords[0], sWords[6], sWords[7], sWords[fnBelow ( 8 )] ).cstr ();
		// The query grows outwards, as each operator is put in front of what is there: "a" becomes
		// "(or a b)", then "(and (or a b) c)". A quorum already brings several words and may stay
		// without an operator.
		for ( size_t j = 1, uWords = 2 - bQuorum + fnBelow ( 4 ); j < uWords; j++ )
		{
			const char * const dOps[] = { "(and ", "(or ", "(or ", "(maybe ", "(near/3 ", "(andnot " };
			const size_t uOp = fnBelow ( 6 );
			sQuery.insert ( 0, dOps[uOp] );
			sQuery += uOp == 5 ? " !" : " ";
			if ( !fnBelow ( 20 ) )
				sQuery += '^';
			sQuery += fnBelow ( 20 ) ? sWords[j % uPeriod] : 'z'; // which is in no document
			sQuery += fnBelow ( 5 ) ? ")" : "*)";
		}
		XQQuery_t tXQ;
		tXQ.m_pRoot = TreeBuilder_c::Build ( sQuery ).release ();
		// With 2 forms the places 1, 2, 3, 4 become 1, 1, 2, 2, so that two words can match at one
		// place of the query and add to the same step of a run.
		const int iForms = std::max ( 1, int ( fnBelow ( 4 ) ) ); // so many words stand at one place of the query
		ForEachWord (
			*tXQ.m_pRoot, [&] ( XQKeyword_t & tWord ) { tWord.m_iAtomPos = ( tWord.m_iAtomPos - 1 ) / iForms + 1; } );
		// Goes down the last children to the last word of the query, which alone gets an odd
		// boost. Negative, huge and infinite ones are among them because a bound on the weight has
		// to hold for those as well.
		XQNode_t * pLast = tXQ.m_pRoot;
		while ( !pLast->m_dChildren.IsEmpty () )
			pLast = pLast->m_dChildren.Last ();
		pLast->m_dWords.Last ().m_fBoost = std::array{ 1.0f, 0.1f, 7.0f, 100000.0f, -2.0f, INFINITY }[fnBelow ( 6 )];
		m_dWeights[0] = std::array{ 1, 1, 10, 0, -1, 1000000 }[fnBelow ( 6 )];
		m_tQuery.m_eRanker = i % 5 ? VEX_RANK_PROXIMITY_BM25 : VEX_RANK_MATCHANY;

		const auto fnSearch = [&]
		{
			std::istringstream tFound ( Search ( tXQ ) );
			// The key is the whole "id:weight", so a document that weighs something else in the
			// second search counts as missing from it.
			std::map<std::string, int> hFound;
			for ( std::string sMatch; tFound >> sMatch; )
				hFound[sMatch] = atoi ( sMatch.c_str () + sMatch.find ( ':' ) + 1 );
			return hFound;
		};
		m_iLeastWeight = INT_MIN;
		const std::map<std::string, int> hAll = fnSearch ();
		std::vector<int> dWeights;
		dWeights.reserve ( hAll.size () );
		for ( const auto & [sMatch, iWeight] : hAll )
			dWeights.push_back ( iWeight );
		std::ranges::sort ( dWeights, std::greater () );
		if ( dWeights.empty () )
			continue;
		// One of the twenty heaviest weights, so that most of a large answer is too light.
		m_iLeastWeight = dWeights[fnBelow ( std::min<size_t> ( dWeights.size (), 20 ) )];
		// Keys are sorted as text, and "601:" comes before "602", so the lower bound finds
		// document 601 if it matched at all. Its weight is a sharp test: what weighs exactly the
		// least must still be handed out.
		if ( const auto tLight = hAll.lower_bound ( "601:" ); i % 3 && tLight != hAll.end () && tLight->first < "602" )
			m_iLeastWeight = tLight->second;
		// or all of them are wanted at first, until the query cache has seen enough
		if ( !fnBelow ( 3 ) )
		{
			// The number tells the rounds apart for the query cache, which can't see that the tree
			// is another one.
			m_tQuery.m_sQuery = vexFormat ( "%d", i );
			m_iQuickBatches = 0;
			m_iSlowBatches = 1;
			// Smaller chunks spread the few hundred documents over more batches, so that there is
			// something left to pass over when noting ends.
			ExtNode_i::m_iMaxChunk = std::array{ 7, 40, ExtNode_i::MAX_CHUNK }[fnBelow ( 3 )];
		}
		const std::map<std::string, int> hBest = fnSearch ();
		// Set back ahead of the assertions, which leave the test when they fail. The chunk size is
		// static and would reach other tests.
		m_tQuery.m_sQuery = "";
		m_iQuickBatches = m_iSlowBatches = INT_MAX;
		ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
		iNoted += m_iNoted;
		// Every match is either handed out or counted as passed over. The loop below adds that
		// none of those missing was heavy enough; lighter ones may be handed out all the same.
		ASSERT_EQ ( std::ssize ( hAll ), std::ssize ( hBest ) + m_iLeftOut ) << sQuery;
		for ( const auto & [sMatch, iWeight] : hAll )
			ASSERT_TRUE ( iWeight < m_iLeastWeight || hBest.contains ( sMatch ) ) << sQuery << " " << sMatch;
		iPassed += m_iLeftOut;
	}
	// Both counts make sure that the rounds really passed over documents and really went through
	// the cache, or the checks above would hold for nothing.
	EXPECT_LT ( 50000, iPassed );
	EXPECT_LT ( 50000, iNoted );
}

/// What a phrase or a distance finds had its places read before any condition.
TEST_F ( Ranker, GainsByConditionsWherePlacesComeBehindThem )
{
	// While a cache entry is being written GainsByConditions is false for any tree, so the cache
	// gets no memory here and the shape of the query alone decides.
	QcacheSetup ( 0, 0, 0 ); // it notes all matches
	AddPets ();
	const std::pair<const char *, bool> dCases[] = { { "(and cat dog)", true }, { "(or cat dog)", true },
		{ "(or (phrase cat dog) fish)", true }, { "(phrase cat dog)", false }, { "(near/3 cat dog)", false } };
	for ( const auto & [sQuery, bGains] : dCases )
	{
		EXPECT_NE ( "", Search ( sQuery ) ) << sQuery;
		EXPECT_EQ ( bGains, m_bGains ) << sQuery;
	}
}

/// The query cache keeps slow answers only, and to note others takes as long as to find them.
TEST_F ( Ranker, NotesAnswersOnTheWayToBeSlow )
{
	// half of the documents stand in the first thousandth of all rows, the others in the last one
	static constexpr uint32_t ROWS = 1000000;
	// Two numbers a row: the id and an unused attribute.
	std::vector<uint32_t> dRows;
	for ( uint32_t uDocid = 1; uDocid <= ROWS; uDocid++ )
		dRows.insert ( dRows.end (), { uDocid, 0 } );
	for ( uint32_t i = 0; i < 1022; i++ )
	{
		m_tPostings.AddDoc ( i + 1, "red fox" );
		m_tPostings.AddDoc ( ROWS - i, "red fox" );
	}
	// In the fourth case the second 512 matches already end among the last rows, since only 1022
	// documents stand in front. Next to nothing lies ahead then, the forecast falls far below 15
	// seconds and noting stops with 512.
	const struct
	{
		int m_iStartMsec;
		int m_iThreshMsec;
		bool m_bRows;
		int m_iNoted;
	} dCases[] = {
		{ 0, INT_MAX, true, 0 },
		{ 0, 0, true, 2044 },
		{ 20, 20, true, 2044 },
		// the first 512 matches lie in a 2000th of all rows: the search would take 39 seconds
		{ 20, 15000, true, 512 },
		// without rows at least as many documents lie behind as match
		{ 20, 5000, false, 2044 },
	};
	// Takes the place of the rows where there are none: after all 2044 matches 20 ms still stretch
	// to 20 * 1000000 / 2044, some 9.8 seconds, above the threshold of 5, so the last case notes
	// to its end.
	m_tIndex.m_tStats.m_iTotalDocuments = ROWS;
	for ( const char * sQuery : { "red", "(or red fox)" } )
		for ( const auto & tCase : dCases )
		{
			// The number of the case keeps an answer that an earlier case left in the cache from
			// serving this one.
			m_tQuery.m_sQuery = vexFormat ( "%s %d", sQuery, int ( &tCase - dCases ) );
			m_tRows = tCase.m_bRows ? RowTable_c ( dRows.data (), ROWS, 2 ) : RowTable_c ();
			m_iStartMsec = tCase.m_iStartMsec;
			SetThreshold ( tCase.m_iThreshMsec );
			const std::string sFound = Search ( sQuery );
			EXPECT_EQ ( 2044, Count ( sFound ) );
			EXPECT_EQ ( tCase.m_iNoted, m_iNoted ) << m_tQuery.m_sQuery.cstr ();
			const uint64_t uHits = QcacheGetStatus ().m_uHits;
			EXPECT_EQ ( sFound, Search ( sQuery ) );
			// Noting isn't keeping: the last two cases note matches but finish far below their
			// thresholds, so the second search finds no answer in the cache and has to give the
			// same matches by itself.
			const bool bKept = tCase.m_iThreshMsec <= tCase.m_iStartMsec;
			EXPECT_EQ ( uHits + bKept, QcacheGetStatus ().m_uHits ) << m_tQuery.m_sQuery.cstr ();
		}
}

/// As where short texts stand before long ones.
TEST_F ( Ranker, NotesAllOnceASearchWasSlowWithoutANote )
{
	for ( uint64_t uDocid = 1; uDocid <= 2000; uDocid++ )
		m_tPostings.AddDoc ( uDocid, "red fox" );
	m_tQuery.m_sQuery = "red";
	// With 4 quick batches the threshold falls to 0 when the 2000 documents have been handed out,
	// so the search turns out slow too late to be noted.
	const auto fnSearch = [this] ( int iThreshMsec, int iQuickBatches )
	{
		SetThreshold ( iThreshMsec );
		m_iQuickBatches = iQuickBatches;
		EXPECT_EQ ( 2000, Count ( Search ( "red" ) ) );
		return m_iNoted;
	};
	EXPECT_EQ ( 0, fnSearch ( INT_MAX, 4 ) );
	// That the plain query was slow must not make this one be noted, although the text is the
	// same.
	m_tQuery.m_dFilters.Add ().m_sAttrName = "@id"; // another search
	EXPECT_EQ ( 0, fnSearch ( INT_MAX, INT_MAX ) );
	m_tQuery.m_dFilters.Reset ();
	// now it is fast, so the next one isn't noted
	EXPECT_EQ ( 2000, fnSearch ( INT_MAX, INT_MAX ) );
	// Slow again but not noted, as the search before was fast; the next one is noted from its
	// start and its answer is kept.
	EXPECT_EQ ( 0, fnSearch ( INT_MAX, 4 ) );
	EXPECT_EQ ( 2000, fnSearch ( INT_MAX, 4 ) );
	const uint64_t uHits = QcacheGetStatus ().m_uHits;
	// The threshold is 0 already, so setting it again drops nothing, and the answer comes from the
	// cache.
	EXPECT_EQ ( 0, fnSearch ( 0, INT_MAX ) );
	EXPECT_EQ ( uHits + 1, QcacheGetStatus ().m_uHits );
	// its answer is gone, as after a minute
	EXPECT_EQ ( 2000, fnSearch ( INT_MAX, 4 ) );

	// a part of an answer tells nothing
	m_tQuery.m_sQuery = "part";
	// Stops the search before it has seen all 20000 documents.
	m_tQuery.m_iMaxPredictedMsec = 1;
	for ( uint64_t uDocid = 2001; uDocid <= 20000; uDocid++ )
		m_tPostings.AddDoc ( uDocid, "red fox" );
	SetThreshold ( INT_MAX );
	for ( int i = 0; i < 2; i++ )
	{
		EXPECT_GT ( 20000, Count ( Search ( "red" ) ) );
		EXPECT_EQ ( 0, m_iNoted );
		// m_iQuickBatches is still 4 from the last call above, so the search itself has lowered
		// the threshold to 0.
		SetThreshold ( INT_MAX );
	}
}

TEST_F ( Ranker, NotesNoMoreThanTheCacheHolds )
{
	// a match takes two bytes, and 65,536 are packed at once
	static constexpr int64_t PACK = 65536;
	std::vector<uint32_t> dRows;
	for ( uint32_t uDocid = 1; uDocid <= 10 * PACK; uDocid++ )
		dRows.insert ( dRows.end (), { uDocid, 0 } );
	// Writes the postings directly, as texts for this many documents would take long. Ids rise, so
	// the end is the right hint for each.
	auto & hDocs = m_tPostings.m_hWords["red"];
	for ( uint64_t uDocid = 1; uDocid <= 3 * PACK; uDocid++ )
		hDocs.emplace_hint ( hDocs.end (), uDocid, MemoryPostings_c::Hits_t{ HitPos::Create ( 0, 1 ) } );
	m_tQuery.m_eRanker = VEX_RANK_NONE;
	// Three packs take 3 * 65536 * 2 = 393216 bytes, which fit into 500000 but not into 300000. A
	// 0 means that the answer came from the cache.
	const struct
	{
		int64_t m_iRows;
		int m_iMaxBytes;
		int64_t m_iNoted[3]; ///< when asked again and again
	} dCases[] = {
		{ 3 * PACK, 500000, { 3 * PACK, 0, 0 } },
		// looks as if there were ten times as many; the next time it is known that they are not
		{ 10 * PACK, 500000, { 2 * PACK, 3 * PACK, 0 } },
		{ 10 * PACK, 300000, { 2 * PACK, 3 * PACK, 2 * PACK } },
	};
	for ( const auto & tCase : dCases )
	{
		m_tQuery.m_sQuery = vexFormat ( "large %d", int ( &tCase - dCases ) );
		m_tRows = RowTable_c ( dRows.data (), tCase.m_iRows, 2 );
		QcacheSetup ( tCase.m_iMaxBytes, 0, 60 );
		for ( const int64_t iNoted : tCase.m_iNoted )
		{
			EXPECT_EQ ( 3 * PACK, Count ( Search ( "red" ) ) );
			// Noting stops between batches, so the count may miss the full pack by up to one of
			// them.
			EXPECT_NEAR ( double ( iNoted ), double ( m_iNoted ), IVexRanker::MAX_MATCHES )
				<< m_tQuery.m_sQuery.cstr ();
		}
	}
}

/// Any place of the document that has a repeated word can be the one that a run goes on from.
TEST_F ( Ranker, FindsTheLongestRunOfAQueryThatRepeatsWords )
{
	std::string sOthers;
	for ( int i = 0; i < 40; i++ )
		sOthers += "x ";
	std::string sBefore; // more words than a mask has bits
	for ( int i = 0; i < 70; i++ )
		sBefore += " | w" + std::to_string ( i );
	// The first field weighs 10, the second 3. In "or not x be" the "x" is no word of the query
	// and "be" stands as far behind "not" as in the query, so the run goes on over the gap: 3 * 10
	// = 30. In the sixth text "to be x x to be" makes a run of 4 in the same way.
	const struct
	{
		std::string m_sText;
		int m_iWeight;
	} dDocs[] = {
		{ "to be or not to be", 60 },
		{ "to be brief " + sOthers + "to be or not to be", 60 },
		{ "or not to be", 40 },
		{ "to be or to be or not", 40 },
		{ "to or be x or not x be", 30 },
		{ "be to | x to be x x to be", 10 + 3 * 4 },
		{ "not | to be or", 10 + 3 * 3 },
	};
	std::string sExpected;
	for ( const auto & tDoc : dDocs )
	{
		const int64_t iDoc = &tDoc - dDocs + 1;
		m_tPostings.AddDoc ( uint64_t ( iDoc ), tDoc.m_sText );
		sExpected += ( iDoc > 1 ? " " : "" ) + std::to_string ( iDoc ) + ":" + std::to_string ( tDoc.m_iWeight );
	}
	m_tQuery.m_eRanker = VEX_RANK_PROXIMITY;
	const Language_c tLanguage;
	const std::string sQuery = "to | be | or | not | to | be";
	// The added words are in no document; they only move the places of the query, which must not
	// change a weight.
	for ( const std::string & sSame : { sQuery, sQuery + sBefore, sBefore.substr ( 3 ) + " | " + sQuery } )
		EXPECT_EQ ( sExpected, Search ( *tLanguage.Parse ( sSame.c_str () ) ) ) << sSame;
}

/// Against each pair of places, and without repeats against the rule for such queries.
TEST ( RankingStates, FindTheLongestRun )
{
	std::mt19937 tRandom ( 99 );
	const auto fnBelow = [&] ( uint32_t uLimit ) { return tRandom () % uLimit; };
	// With 1 and 1000 the runs of both fields can be read from the sum: 4 in the first and 6 in
	// the second give 6004.
	const std::vector<int> dWeights = { 1, 1000 };
	RankerState_Proximity_fn<false, false> tPlain;
	RankerState_Proximity_fn<false, true> tDupes;
	tPlain.m_tWeights.Set ( 2, dWeights.data () );
	tDupes.m_tWeights.Set ( 2, dWeights.data () );
	tDupes.m_tRuns.Init ( 140 );
	int iLong = 0;
	for ( int i = 0; i < 20000; i++ )
	{
		// operands are words or phrases, each at its place of the query
		const bool bRepeats = i % 2;
		// Letters that are all different suit both states. With repeats they are drawn from four,
		// and then the rule of tPlain needn't give the longest run.
		std::string sLetters = "abcdefghijkl";
		std::shuffle ( sLetters.begin (), sLetters.end (), tRandom );
		if ( bRepeats )
			for ( char & cWord : sLetters )
				cWord = char ( 'a' + fnBelow ( 4 ) );
		struct Operand_t
		{
			std::string m_sWords;
			uint16_t m_uQpos;
		};
		std::vector<Operand_t> dOperands;
		uint32_t uQpos = 1 + fnBelow ( 3 ) * 60;
		for ( size_t uWord = 0, uWords = 1 + fnBelow ( 12 ); uWord < uWords; )
		{
			dOperands.push_back (
				{ sLetters.substr ( uWord, fnBelow ( 4 ) ? 1 : 1 + fnBelow ( 3 ) ), uint16_t ( uQpos ) } );
			uWord += dOperands.back ().m_sWords.size ();
			// One time in five a place of the query stays empty behind the operand.
			uQpos += uint32_t ( dOperands.back ().m_sWords.size () ) + !fnBelow ( 5 );
		}

		std::vector<ExtHit_t> dHits;
		for ( int iField = 0; iField < 2; iField++ )
		{
			std::string sText;
			// Joins pieces of the query, so that long runs are frequent; "x" is in no operand and
			// leaves a gap.
			while ( fnBelow ( 8 ) )
				sText += sLetters.substr ( fnBelow ( 12 ), 1 + fnBelow ( 6 ) ) + ( fnBelow ( 3 ) ? "" : "x" );
			for ( size_t uPos = 0; uPos < sText.size (); uPos++ )
			{
				// Hits of one place may come in any order, and the result must not depend on it.
				std::shuffle ( dOperands.begin (), dOperands.end (), tRandom );
				for ( const auto & [sWords, uFirst] : dOperands )
					if ( const auto uWords = uint16_t ( sWords.size () ); !sText.compare ( uPos, uWords, sWords ) )
						for ( int iForms = fnBelow ( 5 ) ? 1 : 2; iForms; iForms-- )
							dHits.push_back ( { 1, HitPos::Create ( iField, uint32_t ( uPos ) + 1 ), uFirst, 0, uWords,
								uWords, uWords, 0 } );
			}
		}

		uint32_t dLongest[2] = {};
		std::vector<uint32_t> dRuns;
		for ( const ExtHit_t & tHit : dHits )
		{
			// The nearest place before this hit that has any hit at all; a run can't skip it. Hits
			// are made in rising order, so the last one that is smaller is the nearest.
			uint32_t uLastPlace = 0;
			for ( const ExtHit_t & tBefore : dHits )
				if ( tBefore.m_uHitpos < tHit.m_uHitpos )
					uLastPlace = tBefore.m_uHitpos;
			// Takes the best run among the hits of that place from which the query goes on at the
			// same distance. For single words at places 5 and 8 of the text and 3 and 6 of the
			// query, 8 - 5 + 3 equals 6 + 1 - 1, so the run goes on.
			uint32_t uRun = 0;
			for ( size_t j = 0; j < dRuns.size (); j++ )
				if ( dHits[j].m_uHitpos == uLastPlace &&
					 tHit.m_uHitpos - uLastPlace + dHits[j].m_uQuerypos == tHit.m_uQuerypos + dHits[j].m_uSpanlen - 1u )
					uRun = std::max ( uRun, dRuns[j] );
			dRuns.push_back ( uRun + tHit.m_uWeight );
			uint32_t & uLongest = dLongest[HitPos::GetField ( tHit.m_uHitpos )];
			uLongest = std::max ( uLongest, dRuns.back () );
			iLong += bRepeats && dRuns.back () > 5;
		}
		for ( const ExtHit_t & tHit : dHits )
		{
			tPlain.Update ( tHit );
			tDupes.Update ( tHit );
		}
		const int iExpected = int ( dLongest[0] + 1000 * dLongest[1] );
		ASSERT_EQ ( iExpected, tDupes.Finalize ( CVexMatch () ) ) << i;
		// Also called when the result isn't compared, since Finalize makes the state ready for the
		// next round.
		const int iPlain = tPlain.Finalize ( CVexMatch () );
		if ( !bRepeats )
			ASSERT_EQ ( iExpected, iPlain ) << i;
	}
	EXPECT_LT ( 2000, iLong );
}

/// A run of words ends with its field, however far away the next one is.
TEST ( RankingStates, KeepRunsWithinAField )
{
	const std::vector<int> dWeights ( VEX_MAX_FIELDS, 1 );
	for ( int iField : { 1, 127, 128, 255 } )
	{
		RankerState_Proximity_fn<false, true> tState;
		tState.m_tWeights.Set ( VEX_MAX_FIELDS, dWeights.data () );
		tState.m_tRuns.Init ( 3 );
		// The query places go on from 2 to 3 over the border of the fields. The runs are 2 and 1,
		// in all 3; a run that went on would count 3 in the second field and give 5.
		for ( const auto & [iHitField, uPlace] :
			std::initializer_list<std::pair<int, uint16_t>>{ { 0, 1 }, { 0, 2 }, { iField, 3 } } )
			tState.Update ( { 1, HitPos::Create ( iHitField, uPlace ), uPlace, 0, 1, 1, 1, 0 } );
		EXPECT_EQ ( 3, tState.Finalize ( CVexMatch () ) ) << iField;
	}
}

/// What is not known to lack the excluded word must not be found.
TEST_F ( Ranker, FindsNothingWrongWhenTheTimeIsUp )
{
	for ( uint64_t uDocid = 1; uDocid <= 20000; uDocid++ )
		m_tPostings.AddDoc ( uDocid, "red blue" );
	m_tQuery.m_eRanker = VEX_RANK_NONE;
	m_tQuery.m_iMaxPredictedMsec = 1;
	// An exact number, because the predicted time comes from the work done and not from the clock.
	EXPECT_EQ ( 8176, Count ( Search ( "red" ) ) );
	EXPECT_STREQ ( "predicted query time exceeded max_predicted_time", m_tResult.m_sWarning.cstr () );
	// All documents have both words, so the right answer is empty. If the excluded word just ran
	// out when the time was up, the rest of "red" would be found.
	for ( const char * sQuery : { "(andnot red blue)", "(notnear/3 red blue)" } )
		EXPECT_EQ ( "", Search ( sQuery ) ) << sQuery;

	// what was found in time has its whole weight
	m_tQuery.m_eRanker = VEX_RANK_PROXIMITY_BM25;
	m_tQuery.m_iMaxPredictedMsec = 0;
	// Spaces on both ends let a match be looked up as a whole: " 1:5 " isn't found within " 11:5
	// ".
	const std::string sAll = " " + Search ( "(or red blue)" ) + " ";
	std::string sFound;
	m_bWaits = true;
	// Doubles the time until at least one batch gets through; m_bWaits then uses up the rest, so
	// few documents are found on any machine.
	for ( m_tQuery.m_uMaxQueryMsec = 50; sFound.empty (); m_tQuery.m_uMaxQueryMsec *= 2 )
		sFound = Search ( "(or red blue)" ); // a busy machine may not get to the first one
	EXPECT_STREQ ( "query time exceeded max_query_time", m_tResult.m_sWarning.cstr () );
	EXPECT_GT ( 1000, Count ( sFound ) );
	std::istringstream tFound ( sFound );
	for ( std::string sMatch; tFound >> sMatch; )
		ASSERT_NE ( std::string::npos, sAll.find ( " " + sMatch + " " ) ) << sMatch;
}

TEST_F ( Ranker, CountsEveryWordInManyDocuments )
{
	m_tQuery.m_eRanker = VEX_RANK_WORDCOUNT;
	m_dWeights[0] = 1;
	for ( uint64_t uDocid = 1; uDocid <= 2000; uDocid++ )
	{
		m_tPostings.AddDoc ( uDocid, "red fox red fox" );
		m_tPostings.AddDoc ( uDocid + 5000, "two two" );
	}
	// Each document has two pairs of two words, so all four hits count, also where the hits of a
	// document are split between two chunks.
	std::string sAll;
	for ( int i = 1; i <= 2000; i++ )
		sAll += ( i > 1 ? " " : "" ) + std::to_string ( i ) + ":4";
	EXPECT_EQ ( sAll, Search ( "(before red fox)" ) );
	EXPECT_EQ ( 2000, Count ( Search ( "(near/2 two two)" ) ) );

	// 1101 hits in one document, followed by nine short ones that must not get lost behind it: 10
	// in all.
	std::string sLong;
	for ( int i = 0; i < 1100; i++ )
		sLong += "sun ";
	m_tPostings.AddDoc ( 9001, sLong + "moon" );
	for ( uint64_t uDocid = 9002; uDocid < 9011; uDocid++ )
		m_tPostings.AddDoc ( uDocid, "sun sun moon" );
	EXPECT_EQ ( 10, Count ( Search ( "(quorum/2 sun sun moon)" ) ) );
}

TEST_F ( Ranker, KeepsToZones )
{
	m_tQuery.m_eRanker = VEX_RANK_WORDCOUNT;
	m_dWeights[0] = 1;
	for ( uint64_t uDocid = 1; uDocid <= 100; uDocid++ )
	{
		m_tPostings.AddDoc ( uDocid, "red red red red red red red" );
		// the seventh word stands behind the zone; every third document has none
		if ( uDocid % 3 )
		{
			// The borders of a zone are postings like those of words. It goes from place 1 to 6
			// with both ends inside, so six of the seven words count.
			m_tPostings.m_hWords["\4h1"][uDocid] = { HitPos::Create ( 0, 1 ) };
			m_tPostings.m_hWords["\4/h1"][uDocid] = { HitPos::Create ( 0, 6 ) };
		}
	}
	vex::Vector_T<CVexString> dZones;
	dZones.Add ( "h1" );
	std::string sExpected;
	for ( int i = 1; i <= 100; i++ )
		if ( i % 3 )
			sExpected += ( i > 1 ? " " : "" ) + std::to_string ( i ) + ":6";
	EXPECT_EQ ( sExpected, Search ( "red", dZones ) );
}

TEST_F ( Ranker, LetsAPluginWeigh )
{
	TestFolder_c tFolder;
	vexPluginInit ( tFolder.Folder ().c_str () );
	ASSERT_TRUE ( tFolder.Compile ( "rank.so", "#include \"" VEX_SOURCE_DIR "/src/index/vexlorudf.h\""
											   R"(
		#include <stdio.h>
		#include <stdlib.h>
		int rank_ver () { return VEXLOR_UDF_VERSION; }
		int sum_init ( void ** user, vexlor_ranker_init * init, char * error )
		{
			if ( !init->options ) { sprintf ( error, "no options for %d words", init->num_query_words ); return 1; }
			*user = calloc ( 1, sizeof ( int ) );
			*(int *)*user = atoi ( init->options );
			return 0;
		}
		void sum_update ( void * user, vexlor_ranker_hit * hit ) { *(int *)user += hit->query_pos * hit->weight; }
		unsigned sum_finalize ( void * user, int weight ) { return *(int *)user; }
		int sum_deinit ( void * user ) { *(int *)user = 0; free ( user ); return 0; }
		)" ) );
	CVexString sError;
	ASSERT_TRUE ( vexPluginCreate ( "rank.so", PLUGIN_RANKER, "sum", VEX_ATTR_NONE, sError ) ) << sError.scstr ();
	m_tPostings.AddDoc ( 1, "a b" );
	m_tPostings.AddDoc ( 2, "b a b" );
	m_tQuery.m_eRanker = VEX_RANK_PLUGIN;
	m_tQuery.m_sUDRanker = "sum";
	EXPECT_EQ ( "no options for 2 words", Search ( "(and a b)" ) );
	m_tQuery.m_sUDRankerOpts = "100";
	// The plugin starts with 100 and adds place times weight of each hit. It doesn't clear its sum
	// in between, so document 1 gets 100 + 1 + 2 = 103, and document 2 goes on from there: 103 + 2
	// + 1 + 2 = 108.
	EXPECT_EQ ( "1:103 2:108", Search ( "(and a b)" ) );
	m_tQuery.m_sUDRanker = "none";
	// An unknown plugin gives a warning and the default ranker, while one whose init fails, as
	// above, gives no ranker at all.
	Search ( "(and a b)" );
	EXPECT_STREQ ( "unknown ranker plugin 'none'; using default", m_tResult.m_sWarning.cstr () );
}

TEST ( QueryExplain, PrintsTheTree )
{
	CVexSchema tSchema;
	const auto pTree = TreeBuilder_c::Build ( "(and a b)" );
	EXPECT_STREQ ( "AND(\n  AND(KEYWORD(a, querypos=1)), \n  AND(KEYWORD(b, querypos=2)))",
		vexExplainQuery ( pTree.get (), tSchema, {} ).cstr () );
	// The brief form is the same text on one line: a space stands where the other breaks and
	// indents.
	EXPECT_STREQ ( "AND( AND(KEYWORD(a, querypos=1)),  AND(KEYWORD(b, querypos=2)))",
		vexExplainQueryBrief ( pTree.get (), tSchema ).cstr () );
	EXPECT_STREQ ( "PROXIMITY(distance=3, KEYWORD(a, querypos=1, field_start), KEYWORD(b, querypos=2))",
		vexExplainQueryBrief ( TreeBuilder_c::Build ( "(proximity/3 ^a b)" ).get (), tSchema ).cstr () );
}
