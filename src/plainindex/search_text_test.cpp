/*
 * Each test builds a small index from lines of text, searches it and compares what comes back,
 * printed as one string. SearchTest_c opens the built index and turns a query into that string: it
 * makes a sorter, runs the search, flattens the sorter into a result and prints ids, weights,
 * warnings and the number of bad rows. Larger tests use seeded random texts and ask the same
 * question in two ways, such as with and without a cache or with a full and a small queue, so that
 * one answer checks the other. Settings of the query cache belong to the whole process, so tests
 * that change them read them first and put them back at the end.
 */
#include "index/filter_fixture.h"
#include "index/keywords.h"
#include "index/packed_attrs.h"
#include "index/query.h"
#include "index/query_result.h"
#include "match/query_cache.h"
#include "plainindex/build/build_fixture.h"
#include "query/suggest.h"
#include "query/user_variables.h"
#include "search/index_search.h"
#include "sort/sorter_factory.h"

#include <algorithm>
#include <atomic>
#include <fcntl.h>
#include <random>
#include <thread>
#include <unistd.h>

namespace
{
// Opens the index that a BuildTest_t has left under the name "t" in its folder, so Build has to
// succeed before this is constructed. Errors come back in the same string as matches do, which
// lets a test compare failures and answers alike.
class SearchTest_c
{
public:
	CVexIndex_VLN m_tIndex;
	// Atomic because Find writes it and AnswersSeveralThreads calls Find, through Ids, from two
	// threads on one object. With several threads its value may be that of another thread's
	// search.
	std::atomic<int64_t> m_iTotal = 0; ///< of the last search

	explicit SearchTest_c ( const BuildTest_t & tTest ) : m_tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () )
	{
		// An EXPECT and not an ASSERT, since a fatal assertion returns from its function and
		// cannot be used in a constructor. A failed opening is therefore reported, but the test
		// goes on.
		EXPECT_TRUE ( m_tIndex.Prealloc ( false ) ) << m_tIndex.GetLastError ().scstr ();
		m_tIndex.Preread ();
	}
	/// Ids with weights, or the error. *pWords gets the words with their documents.
	std::string Find ( const CVexQuery & tQuery, bool bWeights = true, std::string * pWords = nullptr )
	{
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, m_tIndex.GetMatchSchema (), sError );
		CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		if ( !pSorter )
			return sError.scstr ();
		IVexMatchSorter * pOne = pSorter.Ptr ();
		CVexQueryResult tResult;
		if ( !m_tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( m_dNoKillLists, 1 ) ) )
			return tResult.m_sError.scstr ();
		// The total has to be taken before Print, which empties the sorter. It counts what
		// matched, not what was kept: with 4000 matches and a queue of 20 it is 4000.
		m_iTotal = pOne->GetTotalCount ();
		for ( const auto & tWord : tResult.m_hWordStats )
			if ( pWords )
				*pWords += tWord.m_tKey.cstr () + std::to_string ( tWord.m_tValue.m_iDocs ) + " ";
		return Print ( *pOne, tResult, bWeights );
	}
	/// The same for each query of a batch.
	std::vector<std::string> FindBatch ( const std::vector<CVexQuery> & dQueries )
	{
		// The borrowed pointers stay good while the vectors grow: a sorter lives on the heap
		// behind its unique_ptr, and dResults has its full size from the start, so the addresses
		// of its elements do not move.
		CVexString sError;
		std::vector<std::unique_ptr<IVexMatchSorter>> dSorters;
		std::vector<IVexMatchSorter *> dBorrowed;
		std::vector<CVexQueryResult> dResults ( dQueries.size () );
		std::vector<CVexQueryResult *> dResultPtrs;
		for ( size_t i = 0; i < dQueries.size (); i++ )
		{
			VexQueueSettings_t tSettings ( dQueries[i], m_tIndex.GetMatchSchema (), sError );
			dBorrowed.push_back ( dSorters.emplace_back ( vexCreateQueue ( tSettings ) ).get () );
			dResultPtrs.push_back ( &dResults[i] );
		}
		m_tIndex.MultiQueryEx ( int ( dQueries.size () ), dQueries.data (), dResultPtrs.data (), dBorrowed.data (),
			CVexMultiQueryArgs ( m_dNoKillLists, 1 ) );
		std::vector<std::string> dFound;
		// Failure is read from each result by itself, where a negative multiplier marks a query
		// that failed. One bad query thus yields its error text while its neighbours still print
		// their matches.
		for ( size_t i = 0; i < dQueries.size (); i++ )
			dFound.push_back ( dResults[i].m_iMultiplier < 0 ? dResults[i].m_sError.scstr ()
															 : Print ( *dBorrowed[i], dResults[i], true ) );
		return dFound;
	}
	// Sorts by id and leaves out the weights, so expected strings depend only on which documents
	// match and not on how they are ranked.
	std::string Ids ( const char * sQuery )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = sQuery;
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = "@id asc";
		return Find ( tQuery, false );
	}
	std::string Suggest ( const char * sWord ) const
	{
		SuggestResult_t tResult;
		SuggestArgs_t tArgs;
		tArgs.m_sText = sWord;
		m_tIndex.GetSuggest ( tArgs, tResult );
		// Gives the first suggestion only, or an empty string where there is none.
		return tResult.m_dMatched.IsEmpty () ? "" : tResult.GetText ( tResult.m_dMatched[0] );
	}
	// Prints for each keyword the form asked for, the form found, documents, hits and position in
	// the query. "app* apple 3 3 1, " says that app* at position 1 stands for apple, with 3 hits
	// in 3 documents.
	std::string Keywords ( const char * sText, int iLimit = 0 )
	{
		GetKeywordsSettings_t tSettings;
		tSettings.m_iExpansionLimit = iLimit;
		vex::Vector_T<CVexKeywordInfo> dKeywords;
		CVexString sError;
		if ( !m_tIndex.GetKeywords ( dKeywords, sText, tSettings, &sError ) )
			return sError.scstr ();
		std::string sFound;
		for ( const CVexKeywordInfo & tRow : dKeywords )
			sFound += vexFormat ( "%s %s %d %d %d, ", tRow.m_sTokenized.scstr (), tRow.m_sNormalized.scstr (),
				tRow.m_iDocs, tRow.m_iHits, tRow.m_iQpos )
						  .scstr ();
		return sFound;
	}

private:
	const KillListVector m_dNoKillLists;

	/// Empties the sorter.
	static std::string Print ( IVexMatchSorter & tSorter, CVexQueryResult & tResult, bool bWeights )
	{
		vexFlattenQueue ( &tSorter, &tResult, 0 );
		std::string sFound;
		for ( CVexMatch & tMatch : tResult.m_dMatches )
		{
			sFound += std::to_string ( tMatch.m_uDocID ) +
					  ( bWeights ? "=" + std::to_string ( tMatch.m_iWeight ) : "" ) + " ";
			// Flattened matches hold data of their own that the schema has to free. This comes
			// last in the loop because the match is not to be read afterwards.
			tSorter.GetSchema ()->FreeDataPtrs ( tMatch );
		}
		if ( !tResult.m_sWarning.IsEmpty () )
			sFound += tResult.m_sWarning.scstr ();
		return sFound + ( tResult.m_iBadRows ? "bad rows " + std::to_string ( tResult.m_iBadRows ) : "" );
	}
};

/// The column "name" of a match that stands without its index, and frees the match.
std::string TakeText ( const IVexMatchSorter & tSorter, CVexMatch & tMatch )
{
	const uint8_t * pText;
	const CVexAttrLocator & tName = tSorter.GetSchema ()->GetAttr ( "name" )->m_tLocator;
	const int iText = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tName ) ), &pText );
	std::string sText ( reinterpret_cast<const char *> ( pText ), size_t ( iText ) );
	tSorter.GetSchema ()->FreeDataPtrs ( tMatch );
	return sText;
}
} // namespace

TEST ( SearchText, FindsAndWeighsDocuments )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	std::string sLines = "1\tcat dog bird\tcat cat fish\t1\n2\tdog cat\tbird\t2\n3\tfish\tant cat dog bird cat dog\t1\n"
						 "4\tcat\tfish\t2\n5\tcat dog\tcat dog\t1\n6\tbird\tfish\t2\n";
	// Fourteen documents without cat or dog. They make cat a word of 5 documents in 20 instead of
	// 5 in 6, which matters to weights that depend on how rare a word is. Odd ids get gid 1 and
	// even ones gid 2.
	for ( int i = 7; i <= 20; i++ )
		sLines += std::to_string ( i ) + "\tant\tbee\t" + std::to_string ( 2 - i % 2 ) + "\n";
	ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", sLines ) );
	SearchTest_c tSearch ( tTest );
	// A few cases turn on one document. "cat << dog" leaves out 2, where dog stands first. NEAR/2
	// leaves out 2 as well, because its cat and bird are in different fields. The quorum of 2
	// leaves out 5, which has cat but neither fish nor bird.
	const struct
	{
		const char * sQuery;
		const char * sFound;
	} dCases[] = { { "\"cat dog\"", "1 3 5 " }, { "cat -dog", "4 " }, { "cat MAYBE dog", "1 2 3 4 5 " },
		{ "cat << dog", "1 3 5 " }, { "^cat", "1 4 5 " }, { "cat$", "2 4 " }, { "@title[1] dog", "2 " },
		{ "cat NEAR/2 bird", "1 3 " }, { "\"cat fish bird\"/2", "1 2 3 4 6 " }, { "nothing", "" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sFound, tSearch.Ids ( tCase.sQuery ) ) << tCase.sQuery;

	CVexQuery tQuery;
	tQuery.m_sQuery = "cat dog";
	tQuery.m_bNormalizedTFIDF = false;
	tQuery.m_dFieldWeights.Add ( { "title", 10 } );
	tQuery.m_dFieldWeights.Add ( { "body", 3 } );
	// The thousands are the longest run of query words in each field times the field's weight.
	// Document 5 has "cat dog" in both: 2*10+2*3=26. Document 1 has it in the title and only cat
	// in the body: 2*10+1*3=23. Document 2 has the words in the wrong order: 1*10=10. Document 3
	// has the run in the body alone: 2*3=6.
	EXPECT_EQ ( "5=26767 1=23744 2=10694 3=6767 ", tSearch.Find ( tQuery ) );
	CVexFilterSettings tFilter;
	tFilter.m_sAttrName = "gid";
	tFilter.m_dValues = { 1 };
	tQuery.m_dFilters.Add ( tFilter );
	EXPECT_EQ ( "5=26767 1=23744 3=6767 ", tSearch.Find ( tQuery ) );
	tQuery.m_iCutoff = 1;
	// The cutoff ends the search at the first match in the order of documents, so document 1 comes
	// back although 5 weighs more.
	EXPECT_EQ ( "1=23744 ", tSearch.Find ( tQuery ) );
	// the texts that the filter needs belong to the search
	CVexQueryItem & tText = tQuery.m_dItems.Add ();
	tText.m_sExpr = "to_string(gid)";
	tText.m_sAlias = "g";
	tQuery.m_dFilters[0].m_sAttrName = "g";
	tQuery.m_dFilters[0].m_eType = FILTER_STRING;
	tQuery.m_dFilters[0].m_dStrings.Add ( "1" );
	EXPECT_EQ ( "1=23744 ", tSearch.Find ( tQuery ) );
}

/// The rare words of a wildcard are read list after list, so the hits of a document come from here and there.
TEST ( SearchText, FindsMergedWordsAsIfEachWereSought )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	tTest.m_tSettings.m_iMinPrefixLen = 1;
	std::mt19937 tRandom ( 1 );
	std::string sLines;
	for ( int i = 1; i <= 400; i++ )
	{
		sLines += std::to_string ( i ) + "\t";
		for ( int iWord = 0; iWord < 8; iWord++ )
			sLines += ( tRandom () % 2 ? "a" : "b" ) + std::to_string ( tRandom () % 100 ) + " ";
		sLines += "\n";
	}
	ASSERT_TRUE ( tTest.Build ( "title:field", sLines ) );
	SearchTest_c tSearch ( tTest );
	for ( const char * sQuery : { "a*", "\"a* b* a*\"", "\"a1* b*\"~3", "a2* << b3*", "^a* b*$", "@title[2] a* b5*" } )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = sQuery;
		// This ranker depends on where the words stand, so hits that are merged in a wrong order
		// would show in the weights and not only in the matches.
		tQuery.m_eRanker = VEX_RANK_PROXIMITY;
		const std::string sFound = tSearch.Find ( tQuery );
		// Guards the comparison below, which two empty answers or two short errors would pass too.
		// The size is in characters, not in matches.
		EXPECT_LT ( 100u, sFound.size () ) << sQuery;
		tQuery.m_uDebugFlags = 1;
		EXPECT_EQ ( tSearch.Find ( tQuery ), sFound ) << sQuery;
	}
}

/// With a predicted time, documents of alternatives are merged one by one and rare words bring all their hits; without
/// one, some rankers need neither.
TEST ( SearchText, FindsTheSameWithoutHits )
{
	std::mt19937 tRandom ( 3 );
	const auto fnWords = [&]
	{
		std::string sWords;
		// From 0 to 11 words. The inner draw picks a range and the outer one a number below it, so
		// small numbers are common and large ones rare: ab0 and ab1 have long lists of documents,
		// ab70 a short one.
		for ( uint32_t i = tRandom () % 12; i > 0; i-- )
			sWords += " ab" + std::to_string ( tRandom () % ( 1 + tRandom () % 90 ) );
		return sWords;
	};
	std::string sLines;
	// The first 2000 ids grow by 1 to 3 and the last 1000 by 1 to 9999, so that lists have both
	// dense and sparse stretches.
	for ( uint32_t i = 1, uDocid = 0; i <= 3000; i++ )
		sLines += std::to_string ( uDocid += 1 + tRandom () % ( i > 2000 ? 9999 : 3 ) ) + "\t" + fnWords () + "\t" +
				  fnWords () + "\t1\n";
	// The three bits choose the format: 1 for inline hits, 2 for inline attributes, 4 for an index
	// without hits. Format 5, for example, has inline hits, external attributes and no positions.
	for ( int iFormat = 0; iFormat < 8; iFormat++ )
	{
		BuildTest_t tTest;
		tTest.m_tDictSettings.m_bKeywordsDict = true;
		tTest.m_tSettings.m_iMinPrefixLen = 1;
		tTest.m_tSettings.m_eHitFormat = iFormat & 1 ? VEX_HIT_FORMAT_INLINE : VEX_HIT_FORMAT_PLAIN;
		tTest.m_tSettings.m_eDocinfo = iFormat & 2 ? VEX_DOCINFO_INLINE : VEX_DOCINFO_EXTERN;
		tTest.m_tSettings.m_eHitless = iFormat & 4 ? VEX_HITLESS_ALL : VEX_HITLESS_NONE;
		ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", sLines ) );
		SearchTest_c tSearch ( tTest );
		for ( const char * sQuery : { "ab1 | ab2", "ab1 | ab2^3 | ab70 | ab1 | nothing", "ab*", "ab1* | ab7",
				  "@title ab2*", "@body[3] ab1*", "(ab1 | ab2 | ab3) (ab4* | ab5)", "(ab3* | ab40) -(ab1 | ab4)",
				  "ab0 MAYBE (ab1 | ab2)", "^ab1* | ab5$", "\"ab1 ab2\" | \"ab3 ab2*\" | ab60", "\"ab1 ab2 ab3\"/1" } )
			for ( EVexRankMode eRanker : { VEX_RANK_BM25, VEX_RANK_NONE, VEX_RANK_PROXIMITY_BM25 } )
			{
				CVexQuery tQuery;
				tQuery.m_sQuery = sQuery;
				tQuery.m_eRanker = eRanker;
				// More than the 3000 documents, so the queue drops nothing and the whole set is
				// compared.
				tQuery.m_iMaxMatches = 5000;
				const std::string sFound = tSearch.Find ( tQuery );
				// Large enough that the limit does not cut these searches short. It is here only
				// to choose the other way of reading.
				tQuery.m_iMaxPredictedMsec = 1000000;
				ASSERT_EQ ( tSearch.Find ( tQuery ), sFound ) << sQuery << " in format " << iFormat;
				ASSERT_LT ( 100u, sFound.size () ) << sQuery << " in format " << iFormat;
			}
	}
}

// Both queries repeat a part in two branches, so a node cache can serve the second branch from the
// first. The results must not depend on whether it has room, which is why the loop starts with a
// size of 0.
TEST ( SearchText, SharesCommonPartsOfAQuery )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint",
		"1\tcat dog bird\tcat cat fish\t1\n2\tdog cat\tbird\t2\n3\tfish\tant cat dog bird cat dog\t1\n"
		"4\tcat\tfish\t2\n5\tcat dog\tcat dog\t1\n" ) );
	SearchTest_c tSearch ( tTest );
	for ( int iCache : { 0, 1 << 20 } )
	{
		tSearch.m_tIndex.SetCacheSize ( iCache, iCache );
		// The words repeat but their fields differ, so the branches must not share their answers.
		// Titles give 1, 2 and 5 and bodies give 3 and 5; mixing up the fields would lose or add
		// documents.
		EXPECT_EQ ( "1 2 3 5 ", tSearch.Ids ( "(@title cat dog) | (@body cat dog)" ) ) << iCache;
		// The branches split the documents of the phrase by whether they have bird: 1 and 3 do, 5
		// does not. Together they must give back all that the phrase finds.
		EXPECT_EQ ( "1 3 5 ", tSearch.Ids ( "(\"cat dog\" bird) | (\"cat dog\" -bird)" ) ) << iCache;
	}
}

TEST ( SearchText, AnswersABatchAsEachOfItsQueriesAlone )
{
	std::mt19937 tRandom ( 7 );
	const char * const dWords[] = { "red", "fox", "dog", "blue", "cat", "bird" };
	// The smaller of two draws favours the first words: red comes up in 11 of 36 cases and bird in
	// 1 of 36. This gives lists of quite different lengths.
	const auto fnWord = [&] { return std::string ( dWords[std::min ( tRandom () % 6, tRandom () % 6 )] ); };
	std::string sLines;
	for ( int i = 1; i <= 200; i++ )
		sLines += std::to_string ( i ) + "\t" + fnWord () + " " + fnWord () + " " + fnWord () + "\t" +
				  std::to_string ( i % 5 ) + "\n";
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines ) );
	SearchTest_c tSearch ( tTest );
	for ( int iCache : { 0, 8000000 } )
		for ( int iRound = 0; iRound < 60; iRound++ )
		{
			tSearch.m_tIndex.SetCacheSize ( iCache, iCache );
			std::vector<CVexQuery> dQueries ( 1 + tRandom () % 6 );
			// One pair of words for the whole batch, so that several queries are likely to contain
			// the same part and have something to share.
			const std::string sShared = fnWord () + " " + fnWord ();
			for ( CVexQuery & tQuery : dQueries )
			{
				const std::string a = fnWord (), b = fnWord ();
				// Among the forms are an empty query, one that only excludes a word, and ones
				// whose quote or bracket stays open. Their outcome is compared like any other, so
				// a query that fails must neither spoil its neighbours nor take their answer.
				const std::string dForms[] = { "", a, a + " " + b, "(" + sShared + ") | " + a, sShared + " -" + b,
					"(" + sShared + ") " + a, "-" + a, "\"" + a, "(" + b, "\"" + sShared + "\" | " + b };
				tQuery.m_sQuery = dForms[tRandom () % std::size ( dForms )].c_str ();
			}
			// The queries run alone first, on the same index and with the same cache size, so
			// batching is all that differs.
			std::vector<std::string> dAlone;
			for ( const CVexQuery & tQuery : dQueries )
				dAlone.push_back ( tSearch.Find ( tQuery ) );
			ASSERT_EQ ( dAlone, tSearch.FindBatch ( dQueries ) ) << "cache " << iCache << ", round " << iRound;
		}
}

TEST ( SearchText, GivesZerosToDocumentsWithoutAttributes )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	// Set where joined texts name a document that has no row of attributes, as 7 here.
	tTest.m_bSound = false;
	TestSource_c tSource ( "title:field gid:uint", "1\tred\t5\n2\tdog\t6\n" );
	tSource.m_dJoined = { { 2, "blue" }, { 7, "blue" } };
	ASSERT_TRUE ( tTest.Build ( tSource ) );
	SearchTest_c tSearch ( tTest );
	CVexQuery tQuery;
	tQuery.m_sQuery = "blue";
	// Document 7 is found by its text, and its lack of a row is reported in the count of bad rows
	// instead of failing the search.
	EXPECT_EQ ( "2 7 bad rows 1", tSearch.Find ( tQuery, false ) );
	// a formula without attributes weighs them all the same
	tQuery.m_eRanker = VEX_RANK_EXPR;
	tQuery.m_sRankerExpr = "sum(lcs)";
	EXPECT_EQ ( "2=1 7=1 bad rows 1", tSearch.Find ( tQuery ) );
	tQuery.m_sRankerExpr = "sum(lcs)*gid";
	// Document 2 weighs 1*6=6. For document 7 the gid reads as 0, the weight becomes 1*0=0, and a
	// match without weight is not among the results.
	EXPECT_EQ ( "2=6 bad rows 1", tSearch.Find ( tQuery ) );
}

// Compares pairs of filters with a plain model of the documents kept in dDocs. All 36 ordered
// pairs are tried, since either filter may be tested first and so be the one that meets more
// documents. With bGaps the ids are squares plus one (1, 2, 5, 10), otherwise they have no gaps.
static void TestWhatLiesOutsideOfRows ( bool bGaps )
{
	const auto fnID = [=] ( size_t iDoc ) { return uint64_t ( bGaps ? iDoc * iDoc + 1 : iDoc + 1 ); };
	struct Doc_t
	{
		bool m_bFrequent, m_bRare;
		int m_iGid, m_iKey, m_iTag, m_iCat; ///< negative for none
	};
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	tTest.m_bSound = false;
	std::mt19937 tRandom ( 23 );
	const auto fnBelow = [&] ( int iLimit ) { return int ( tRandom () % unsigned ( iLimit ) ); };
	std::string sLines;
	std::vector<std::pair<uint64_t, std::string>> dJoined;
	std::vector<Doc_t> dDocs;
	for ( int i = 0; i < 3000; i++ )
	{
		// A braced list is evaluated from left to right, so the draws reach the fields in a fixed
		// order. Keys run from -1 to 7 and cats from -1 to 3, where -1 leaves the value out of the
		// source line.
		const Doc_t tDoc = { fnBelow ( 10 ) > 0, fnBelow ( 12 ) == 0, fnBelow ( 100 ), fnBelow ( 9 ) - 1, fnBelow ( 4 ),
			fnBelow ( 5 ) - 1 };
		const std::string sID = std::to_string ( fnID ( size_t ( i ) ) );
		// Holds for 12 of the 3000 documents: 99, 349 and so on up to 2849. They get only joined
		// text, with both words, so each query meets all of them.
		if ( i % 250 == 99 )
			dJoined.emplace_back ( fnID ( size_t ( i ) ), "frequent rare" );
		else
			sLines += sID + "\t" + ( tDoc.m_bFrequent ? "frequent " : "" ) + ( tDoc.m_bRare ? "rare" : "" ) + "\t" +
					  std::to_string ( tDoc.m_iGid ) + "\t{\"pad\":\"" +
					  std::string ( size_t ( fnBelow ( 300 ) ), 'x' ) + "\"" +
					  ( tDoc.m_iKey < 0 ? "" : ",\"key\":" + std::to_string ( tDoc.m_iKey ) ) + "}\ttag" +
					  std::to_string ( tDoc.m_iTag ) + "\t" +
					  ( tDoc.m_iCat < 0 ? "" : std::to_string ( tDoc.m_iCat ) + ",70" ) + "\n";
		// Documents without a row are recorded too, so that the place in dDocs stays the number
		// from which fnID makes the id.
		dDocs.push_back ( tDoc );
	}
	TestSource_c tSource ( "title:field gid:uint j:json tag:string cats:mva", sLines );
	tSource.m_dJoined = dJoined;
	ASSERT_TRUE ( tTest.Build ( tSource ) );
	SearchTest_c tSearch ( tTest );

	CVexFilterSettings tKeys, tTag, tCats, tExpr;
	tKeys.m_sAttrName = "j.key";
	tKeys.m_dValues = { 3, 4 };
	tTag.m_sAttrName = "tag";
	tTag.m_eType = FILTER_STRING;
	tTag.m_dStrings.Add ( "tag2" );
	tCats.m_sAttrName = "cats";
	tCats.m_dValues = { 1, 3 };
	// Any value of the list may match. Where there is a list it also holds 70, which no filter
	// wants, so a filter that asked for all values would find nothing.
	tCats.m_eMvaFunc = MVA_FUNC_ANY;
	tExpr.m_sAttrName = "j.key+gid>50";
	tExpr.m_eType = FILTER_EXPRESSION;
	const std::pair<CVexFilterSettings, bool ( * ) ( const Doc_t & )> dFilters[] = {
		{ tKeys, [] ( const Doc_t & t ) { return t.m_iKey == 3 || t.m_iKey == 4; } },
		{ RangeFilter ( "j.key", 2, 5 ), [] ( const Doc_t & t ) { return t.m_iKey >= 2 && t.m_iKey <= 5; } },
		{ tTag, [] ( const Doc_t & t ) { return t.m_iTag == 2; } },
		{ tCats, [] ( const Doc_t & t ) { return t.m_iCat == 1 || t.m_iCat == 3; } },
		{ tExpr, [] ( const Doc_t & t ) { return std::max ( t.m_iKey, 0 ) + t.m_iGid > 50; } },
		{ RangeFilter ( "gid", 0, 9 ), [] ( const Doc_t & t ) { return t.m_iGid < 10; } } };
	for ( const char * sQuery : { "frequent", "rare", "frequent | rare" } )
		for ( const auto & [tFirst, fnFirst] : dFilters )
			for ( const auto & [tSecond, fnSecond] : dFilters )
			{
				CVexQuery tQuery;
				tQuery.m_sQuery = sQuery;
				tQuery.m_eSort = VEX_SORT_EXTENDED;
				tQuery.m_sSortBy = "@id asc";
				tQuery.m_iMaxMatches = 3000;
				tQuery.m_dFilters = { tFirst, tSecond };
				std::string sExpected;
				// Documents without a row are left out whatever the filter, even with gid from 0
				// to 9, where a value read as 0 would have passed. They appear only in the count
				// of bad rows, once each: 12.
				for ( size_t i = 0; i < dDocs.size (); i++ )
					if ( i % 250 != 99 && fnFirst ( dDocs[i] ) && fnSecond ( dDocs[i] ) &&
						 ( ( dDocs[i].m_bFrequent && *sQuery == 'f' ) ||
							 ( dDocs[i].m_bRare && strstr ( sQuery, "rare" ) ) ) )
						sExpected += std::to_string ( fnID ( i ) ) + " ";
				ASSERT_EQ ( sExpected + "bad rows 12", tSearch.Find ( tQuery, false ) )
					<< sQuery << " " << tFirst.m_sAttrName.cstr () << " " << tSecond.m_sAttrName.cstr ();
			}
}

/// Their texts and lists are asked for many documents at a time, some of which have no attributes.
TEST ( SearchText, TestsWhatLiesOutsideOfRows )
{
	TestWhatLiesOutsideOfRows ( false );
	TestWhatLiesOutsideOfRows ( true );
}

TEST ( SearchText, ListsKeywords )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	tTest.m_tSettings.m_iMinInfixLen = 2;
	ASSERT_TRUE ( tTest.Build (
		"title:field gid:uint", "1\tapple\t1\n2\tapple maple\t1\n3\tapple maple ample apples apply\t1\n" ) );
	SearchTest_c tSearch ( tTest );
	// The wildcard takes one row per word it stands for, all at position 1. A word that is not in
	// the index still gets a row, with zeros, and keeps its position, so maple is at 3.
	EXPECT_EQ ( "app* apple 3 3 1, app* apples 1 1 1, app* apply 1 1 1, zzz zzz 0 0 2, maple maple 2 2 3, ",
		tSearch.Keywords ( "app* zzz maple" ) );
	EXPECT_EQ ( "1 2 3 ", tSearch.Ids ( "app*" ) );
	EXPECT_EQ ( "2 3 ", tSearch.Ids ( "*apl*" ) );
	// Only ample fits the first part: maple has an a between m and p. Document 2 is therefore not
	// found.
	EXPECT_EQ ( "3 ", tSearch.Ids ( "*mple | apply" ) );
}

/// What the cache remembers must never be another search's answer, or a part of one.
TEST ( SearchText, FindsTheSameWithCachedAnswers )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint",
		"1\tcat dog bird\tcat cat fish\t1\n2\tdog cat\tbird\t2\n3\tfish\tant cat dog bird cat dog\t1\n"
		"4\tcat\tfish\t2\n5\tcat dog\tcat dog\t1\n6\tbird\tfish\t2\n" ) );
	SearchTest_c tSearch ( tTest );
	const QcacheStatus_t tUsual = QcacheGetStatus ();
	// The arguments are the size, the least duration and the lifetime. With 0 milliseconds even
	// these tiny searches are kept, so the second of two equal ones can be a hit.
	QcacheSetup ( 16 << 20, 0, 60 );
	CVexQuery tQuery;
	tQuery.m_sQuery = "cat";
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "@id asc";
	// The second round only adds its filter and does not search, so the hits counted below come
	// from gid 1 alone.
	for ( int64_t iGid : { 1, 2 } )
	{
		CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
		tFilter = {};
		tFilter.m_sAttrName = "gid";
		tFilter.m_dValues = { iGid };
		if ( iGid == 1 )
			for ( int i = 0; i < 2; i++ )
				EXPECT_EQ ( "1 3 5 ", tSearch.Find ( tQuery, false ) );
	}
	const uint64_t uHits = QcacheGetStatus ().m_uHits;
	EXPECT_LT ( tUsual.m_uHits, uHits );
	// Both filters must hold and no document has two gids, so the answer is empty. It still counts
	// as a hit: what was kept for gid 1 contains all that the narrower query can find, and only
	// has to be filtered further.
	EXPECT_EQ ( "", tSearch.Find ( tQuery, false ) );
	EXPECT_EQ ( uHits + 1, QcacheGetStatus ().m_uHits );
	// The first two nodes are the two filters and the third joins them with OR. This asks for more
	// documents than the answer kept for gid 1 holds, so the cache must not serve it, and the
	// count of hits stays as it was.
	tQuery.m_dFilterTree = { { -1, -1, 0, false }, { -1, -1, 1, false }, { 0, 1, -1, true } };
	EXPECT_EQ ( "1 2 3 4 5 ", tSearch.Find ( tQuery, false ) );
	EXPECT_EQ ( uHits + 1, QcacheGetStatus ().m_uHits );

	// a condition counts by what computes its column, found out once for each column before it
	CVexQuery tChain;
	tChain.m_sQuery = "cat";
	// Searched without a filter first, so that there is a kept answer with which the filtered
	// query has to be compared.
	tSearch.Find ( tChain );
	// Each column names the one before it twice and equals gid, as c-c+gid does. Following every
	// mention anew from c59 would reach c0 2^59 times, so this ends in reasonable time only if
	// each column is worked out once.
	for ( int i = 0; i < 60; i++ )
	{
		CVexQueryItem & tItem = tChain.m_dItems.Add ();
		tItem.m_sExpr = i ? vexFormat ( "c%d-c%d+gid", i - 1, i - 1 ) : CVexString ( "gid*1" );
		tItem.m_sAlias = vexFormat ( "c%d", i );
	}
	CVexFilterSettings & tLast = tChain.m_dFilters.Add ();
	tLast = {};
	tLast.m_sAttrName = "c59";
	tLast.m_dValues = { 2 };
	EXPECT_EQ ( "2 4 ", tSearch.Find ( tChain, false ) );

	CVexQuery tWeighted;
	tWeighted.m_sQuery = "cat dog";
	const std::string sPlain = tSearch.Find ( tWeighted );
	tWeighted.m_dFieldWeights = { { "title", 10 }, { "body", 3 } };
	const std::string sWeighted = tSearch.Find ( tWeighted );
	// The weights must differ here, or the next line could not tell the right answer from one kept
	// for the plain query.
	EXPECT_NE ( sPlain, sWeighted );
	EXPECT_EQ ( sWeighted, tSearch.Find ( tWeighted ) );
	QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
}

/// A full queue spares the ranker most matches, but neither the count nor the cache.
TEST ( SearchText, FindsTheSameInASmallQueue )
{
	std::mt19937 tRandom ( 4 );
	std::string sLines;
	for ( int i = 1; i <= 4000; i++ )
	{
		sLines += std::to_string ( i );
		for ( int iField = 0; iField < 2; iField++ )
		{
			sLines += '\t';
			for ( uint32_t uWords = tRandom () % 9; uWords; uWords-- )
				sLines += std::array{ "cat ", "dog ", "cat ", "bird " }[tRandom () % 4];
		}
		sLines += '\t' + std::to_string ( tRandom () % 5 ) + '\n';
	}
	const QcacheStatus_t tUsual = QcacheGetStatus ();
	for ( int iFormat = 0; iFormat < 4; iFormat++ )
	{
		BuildTest_t tTest;
		tTest.m_tSettings.m_eHitFormat = iFormat & 1 ? VEX_HIT_FORMAT_INLINE : VEX_HIT_FORMAT_PLAIN;
		tTest.m_tSettings.m_eDocinfo = iFormat & 2 ? VEX_DOCINFO_INLINE : VEX_DOCINFO_EXTERN;
		ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", sLines ) );
		SearchTest_c tSearch ( tTest );
		for ( const char * sQuery : { "cat", "dog", "cat | bird", "@title bird", "cat dog" } )
			for ( EVexRankMode eRanker : { VEX_RANK_PROXIMITY_BM25, VEX_RANK_BM25, VEX_RANK_NONE, VEX_RANK_WORDCOUNT } )
				for ( bool bFilter : { false, true } )
				{
					CVexQuery tQuery;
					tQuery.m_sQuery = sQuery;
					tQuery.m_eRanker = eRanker;
					if ( bFilter )
					{
						tQuery.m_dFilters.Add ().m_sAttrName = "gid";
						tQuery.m_dFilters[0].m_dValues = { 1, 3 };
					}
					QcacheSetup ( 0, 0, 60 );
					tQuery.m_iMaxMatches = 4000;
					const std::string sAll = tSearch.Find ( tQuery );
					const int64_t iTotal = tSearch.m_iTotal;
					ASSERT_LT ( 500, iTotal );
					QcacheSetup ( 16 << 20, 0, 60 );
					// The order matters: 7 leaves its answer in the cache before 4000 asks for
					// more than that holds, and 3 then asks for less than is there.
					for ( int iQueue : { 7, 4000, 3 } )
					{
						tQuery.m_iMaxMatches = iQueue;
						const std::string sBest = tSearch.Find ( tQuery );
						// An empty string is the beginning of any other, so the count of spaces
						// below is needed to show that the queue was filled.
						EXPECT_EQ ( sAll.substr ( 0, sBest.size () ), sBest ) << sQuery << eRanker << iQueue;
						EXPECT_EQ (
							std::min<int64_t> ( iQueue, iTotal ), std::count ( sBest.begin (), sBest.end (), ' ' ) );
						EXPECT_EQ ( iTotal, tSearch.m_iTotal );
					}
				}
	}
	QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
}

/// The heavier a full queue's worst match, the fewer documents are weighed; those that other keys put first must be.
TEST ( SearchText, FindsTheSameInASmallQueueByAnyOrder )
{
	std::mt19937 tRandom ( 12 );
	std::string sLines;
	for ( int i = 1; i <= 6000; i++ )
	{
		sLines += std::to_string ( i ) + '\t';
		for ( uint32_t uWords = 1 + tRandom () % 7; uWords; uWords-- )
			sLines += std::array{ "cat ", "dog ", "bird ", "ant " }[tRandom () % 4];
		// Seven documents in a row share a day, and gid has five values, so the orders below meet
		// many ties that the next key has to settle.
		sLines += vexFormat ( "\t%d\t%d\n", int ( tRandom () % 5 ), i / 7 ).cstr ();
	}
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint day:uint", sLines ) );
	SearchTest_c tSearch ( tTest );
	for ( const char * sQuery : { "cat | dog | bird", "cat dog", "cat" } )
		for ( const char * sOrder :
			{ "@weight desc", "w desc, gid desc", "w desc, @id desc", "@weight desc, day asc", "day desc, w desc",
				"gid desc, w desc", "day asc, @weight asc", "gid desc, day desc, w desc", "@id desc" } )
			for ( const bool bFilter : { false, true } )
			{
				CVexQuery tQuery;
				tQuery.m_sQuery = sQuery;
				tQuery.m_eSort = VEX_SORT_EXTENDED;
				tQuery.m_sSortBy = sOrder;
				CVexQueryItem & tItem = tQuery.m_dItems.Add ();
				tItem.m_sExpr = "weight()";
				tItem.m_sAlias = "w";
				if ( bFilter )
				{
					tQuery.m_dFilters.Add ().m_sAttrName = "gid";
					tQuery.m_dFilters[0].m_dValues = { 1, 3 };
				}
				tQuery.m_iMaxMatches = 6000;
				const std::string sAll = tSearch.Find ( tQuery );
				const int64_t iTotal = tSearch.m_iTotal;
				// More than the largest small queue, so all three sizes overflow and have to turn
				// matches away.
				ASSERT_LT ( 700, iTotal );
				for ( const int iQueue : { 1, 20, 700 } )
				{
					tQuery.m_iMaxMatches = iQueue;
					const std::string sBest = tSearch.Find ( tQuery );
					EXPECT_EQ ( sAll.substr ( 0, sBest.size () ), sBest ) << sQuery << ", " << sOrder << ", " << iQueue;
					EXPECT_EQ ( iQueue, std::count ( sBest.begin (), sBest.end (), ' ' ) );
					EXPECT_EQ ( iTotal, tSearch.m_iTotal ) << sQuery << ", " << sOrder << ", " << iQueue;
				}
			}
}

/// Joined texts may be of documents that have no attributes. Orders by the id find them as well, however few are kept.
TEST ( SearchText, FindsDocumentsWithoutAttributesInASmallQueue )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	tTest.m_bSound = false;
	std::string sLines;
	std::vector<std::pair<uint64_t, std::string>> dJoined;
	// Every third document has joined text only, so its lack of a row must not push it out of a
	// queue that sorts by id.
	for ( int i = 1; i <= 4000; i++ )
		if ( i % 3 )
			sLines += std::to_string ( i ) + "\tcat dog\t5\n";
		else
			dJoined.emplace_back ( i, "cat" );
	TestSource_c tSource ( "title:field gid:uint", sLines );
	tSource.m_dJoined = dJoined;
	ASSERT_TRUE ( tTest.Build ( tSource ) );
	SearchTest_c tSearch ( tTest );
	for ( const char * sOrder : { "@id desc", "@id asc", "@id desc, @weight desc" } )
		for ( const char * sQuery : { "cat", "cat | dog" } )
		{
			CVexQuery tQuery;
			tQuery.m_sQuery = sQuery;
			tQuery.m_eSort = VEX_SORT_EXTENDED;
			tQuery.m_sSortBy = sOrder;
			tQuery.m_iMaxMatches = 4000;
			const std::string sAll = tSearch.Find ( tQuery, false );
			EXPECT_EQ ( 4000, tSearch.m_iTotal );
			tQuery.m_iMaxMatches = 20;
			const std::string sBest = tSearch.Find ( tQuery, false );
			// Cuts off the report of bad rows, whose number may depend on how many matches were
			// kept. Without such a report find gives npos and the whole string stays.
			const std::string sIDs = sBest.substr ( 0, sBest.find ( "bad" ) );
			EXPECT_EQ ( sAll.substr ( 0, sIDs.size () ), sIDs ) << sOrder << ", " << sQuery;
			EXPECT_EQ ( 20, std::count ( sIDs.begin (), sIDs.end (), ' ' ) );
			EXPECT_EQ ( 4000, tSearch.m_iTotal ) << sOrder << ", " << sQuery;
		}
}

/// A random order within groups gives their matches random weights, but a column has the real one.
TEST ( SearchText, SortsGroupsOfRandomMatchesByTheirWeight )
{
	std::string sLines;
	std::string sWords;
	// The words pile up: document i has cat i times and so weighs i by word count. With a gid of
	// its own it also makes a group of its own, and the groups sorted by w must run from 8 down to
	// 1 whatever the random order.
	for ( int i = 1; i <= 8; i++ )
		sLines += std::to_string ( i ) + '\t' + ( sWords += "cat " ) + '\t' + std::to_string ( i ) + '\n';
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines ) );
	CVexQuery tQuery;
	tQuery.m_sQuery = "cat";
	tQuery.m_eRanker = VEX_RANK_WORDCOUNT;
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "@random";
	tQuery.m_iRandSeed = 1;
	tQuery.m_eGroupFunc = VEX_GROUPBY_ATTR;
	tQuery.m_sGroupBy = "gid";
	tQuery.m_sGroupSortBy = "w desc";
	CVexQueryItem & tItem = tQuery.m_dItems.Add ();
	tItem.m_sExpr = "weight()";
	tItem.m_sAlias = "w";
	EXPECT_EQ ( "8 7 6 5 4 3 2 1 ", SearchTest_c ( tTest ).Find ( tQuery, false ) );
}

/// The first query of facets keeps plain matches, which have no count to sort by.
TEST ( SearchText, FindsTheFirstWhereAllCountTheSame )
{
	std::string sLines;
	for ( int i = 1; i <= 9000; i++ )
		sLines += std::to_string ( i ) + "\tcat dog\t1\n";
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines ) );
	CVexQuery tQuery;
	tQuery.m_sQuery = "cat dog";
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "@count desc";
	tQuery.m_iMaxMatches = 5;
	tQuery.m_bFacetHead = true;
	tQuery.m_dItems.Add ().m_sExpr = "count(*)";
	tQuery.m_dItems[0].m_sAlias = "c";
	// All matches tie on the count, so the order falls back on the id, and the first five must
	// survive although 8995 more follow them.
	EXPECT_EQ ( "1 2 3 4 5 ", SearchTest_c ( tTest ).Find ( tQuery, false ) );
}

/// Two searches that differ in anything at all: the second one must not get the answer of the first.
TEST ( SearchText, AnswersTheSecondOfAnyTwoSearchesRight )
{
	BuildTest_t tTest;
	std::string sLines;
	std::mt19937 tRandom ( 33 );
	const auto fnPick = [&tRandom] ( std::initializer_list<const char *> dTexts )
	{ return dTexts.begin ()[tRandom () % dTexts.size ()]; };
	for ( int i = 1; i <= 200; i++ )
	{
		const int iCat = int ( tRandom () % 5 );
		sLines += vexFormat ( "%d\t%s %s\t%d\t%d,%d\n", i, fnPick ( { "cat", "dog", "cat dog" } ),
			fnPick ( { "red", "blue cat", "" } ), int ( tRandom () % 9 ), iCat, iCat + int ( tRandom () % 9 ) )
					  .cstr ();
	}
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint cats:mva", sLines ) );
	SearchTest_c tSearch ( tTest );
	// Static because the hook is a plain function pointer: a lambda with captures would not
	// convert to it. Every lookup of @v gets the value that fnFind set last.
	static int64_t iVariable;
	g_pUservarsHook = [] ( const CVexString & ) -> UservarIntSet_c *
	{
		UservarIntSet_c * pValues = new UservarIntSet_c;
		pValues->Add ( iVariable );
		return pValues;
	};

	// The same query text can mean different things as @v changes: the first search runs with 1
	// and the second with 0, 1 or 2. The words and their documents are added to the string, so a
	// kept answer has to bring these along as well.
	const auto fnFind = [&] ( const CVexQuery & tQuery, int64_t iValue )
	{
		iVariable = iValue;
		std::string sWords;
		const std::string sFound = tSearch.Find ( tQuery, true, &sWords );
		return sFound + " " + sWords;
	};
	const auto fnRandomSearch = [&]
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = fnPick ( { "cat", "dog", "\"cat dog\"/5" } );
		tQuery.m_iMaxMatches = 300;
		if ( tRandom () % 2 )
		{
			tQuery.m_eRanker = VEX_RANK_EXPR;
			tQuery.m_sRankerExpr = fnPick ( { "in(gid,@v)*100+sum(lcs)", "sum(lcs*gid)", "sum(lcs)", "bm25+gid" } );
		}
		CVexQueryItem & tItem = tQuery.m_dItems.Add ();
		tItem.m_sExpr = fnPick ( { "gid*1", "9-gid", "gid*weight()", "in(gid,@v)" } );
		tItem.m_sAlias = "x";
		// From 0 to 2 filters. Some name the column x, whose formula is drawn above, so two
		// filters may read the same and still test different values.
		for ( int i = int ( tRandom () % 3 ); i; i-- )
		{
			CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
			tFilter = {};
			tFilter.m_sAttrName = fnPick ( { "cats", "x", "x+1", "gid+1", "in(gid,@v)" } );
			tFilter.m_eType = FILTER_INTRANGE;
			tFilter.m_eMvaFunc = tRandom () % 2 ? MVA_FUNC_ANY : MVA_FUNC_ALL;
			tFilter.m_iMinValue = int64_t ( tRandom () % 3 );
			tFilter.m_iMaxValue = 6;
		}
		return tQuery;
	};

	const QcacheStatus_t tUsual = QcacheGetStatus ();
	for ( int i = 0; i < 3000; i++ )
	{
		const CVexQuery tFirst = fnRandomSearch ();
		CVexQuery tSecond = fnRandomSearch ();
		// most pairs differ in one thing only
		if ( tRandom () % 4 )
			tSecond.m_sQuery = tFirst.m_sQuery;
		if ( tRandom () % 4 )
		{
			tSecond.m_eRanker = tFirst.m_eRanker;
			tSecond.m_sRankerExpr = tFirst.m_sRankerExpr;
		}
		if ( tRandom () % 2 )
			tSecond.m_dFilters = tFirst.m_dFilters;
		QcacheSetup ( 0, 0, 60 );
		const std::string sExpected = fnFind ( tSecond, i % 3 );
		QcacheSetup ( 16 << 20, 0, 60 );
		fnFind ( tFirst, 1 );
		EXPECT_EQ ( sExpected, fnFind ( tSecond, i % 3 ) )
			<< tFirst.m_sRankerExpr.scstr () << " " << tFirst.m_dItems[0].m_sExpr.cstr () << " "
			<< tSecond.m_sRankerExpr.scstr () << " " << tSecond.m_dItems[0].m_sExpr.cstr ();
	}
	// Shows that the cache did answer more than 300 times. If it had refused everything, the
	// comparisons above would have passed without testing it.
	EXPECT_LT ( tUsual.m_uHits + 300, QcacheGetStatus ().m_uHits );
	QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
	g_pUservarsHook = nullptr;
}

// The searches that stop early come first on purpose. Had one of their answers been kept, the
// first full search would get 8176 documents or a single one instead of 20000.
TEST ( SearchText, CachesOnlyWholeAnswers )
{
	BuildTest_t tTest;
	std::string sLines;
	for ( int i = 1; i <= 20000; i++ )
		sLines += std::to_string ( i ) + "\tred blue\t1\n";
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines ) );
	SearchTest_c tSearch ( tTest );
	CVexQuery tQuery;
	tQuery.m_sQuery = "red";
	tQuery.m_eRanker = VEX_RANK_NONE;
	// More than there are documents, so the queue is not what cuts an answer short.
	tQuery.m_iMaxMatches = 30000;
	const QcacheStatus_t tUsual = QcacheGetStatus ();
	QcacheSetup ( 16 << 20, 0, 60 );
	const auto fnCount = [&]
	{
		const std::string sFound = tSearch.Find ( tQuery );
		return std::count ( sFound.begin (), sFound.end (), '=' );
	};
	tQuery.m_iMaxPredictedMsec = 1;
	EXPECT_EQ ( 8176, fnCount () );
	tQuery.m_iMaxPredictedMsec = 0;
	tQuery.m_iCutoff = 1;
	EXPECT_EQ ( 1, fnCount () );
	tQuery.m_iCutoff = 0;
	for ( int i = 0; i < 2; i++ )
		EXPECT_EQ ( 20000, fnCount () );
	// One hit in all, by the second of the two full searches. The first found nothing to use and
	// left its whole answer.
	EXPECT_EQ ( tUsual.m_uHits + 1, QcacheGetStatus ().m_uHits );
	QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
}

TEST ( SearchText, WeighsByTheValuesOfPayloadFields )
{
	// Adds a payload field to the schema of the source. The joined words go there with 5 as their
	// position, and in such a field the position is read as the value that counts.
	struct PayloadSource_t : TestSource_c
	{
		PayloadSource_t () : TestSource_c ( "title:field gid:uint", "1\tred fox\t1\n2\tred dog\t1\n3\tblue\t1\n" )
		{
			CVexColumnInfo tTags ( "tags" );
			tTags.m_bPayload = true;
			m_tSchema.AddField ( tTags );
			m_dJoined = { { 1, "red" }, { 3, "red" } };
			m_uJoinedPos = 5;
		}
	} tSource;
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( tSource ) );
	SearchTest_c tSearch ( tTest );
	CVexQuery tQuery;
	tQuery.m_sQuery = "red";
	tQuery.m_dFieldWeights.Add ( { "tags", 2 } );
	// thousands: 1 for the title, twice the value for the tags
	EXPECT_EQ ( "1=11252 3=10319 2=1319 ", tSearch.Find ( tQuery ) );
}

TEST ( SearchText, AnswersSeveralThreads )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	tTest.m_tSettings.m_iMinInfixLen = 2;
	ASSERT_TRUE ( tTest.Build (
		"title:field gid:uint", "1\tred apple\t1\n2\tred maple fox\t2\n3\tblue apples\t3\n4\tred blue\t4\n" ) );
	SearchTest_c tSearch ( tTest );
	// A failed ASSERT leaves only this lambda, so the join below is reached in any case; a thread
	// destroyed before it is joined would end the program.
	const auto fnAsk = [&]
	{
		for ( int i = 0; i < 50; i++ )
		{
			ASSERT_EQ ( "1 2 4 ", tSearch.Ids ( "re* -\"blue apples\"" ) );
			// An empty query has no words to look up and takes all documents, which puts another
			// path of the search under two threads.
			ASSERT_EQ ( "1 2 3 4 ", tSearch.Ids ( "" ) );
			ASSERT_EQ ( "app* apple 1 1 1, app* apples 1 1 1, red red 3 3 2, ", tSearch.Keywords ( "app* red" ) );
			ASSERT_EQ ( "apple", tSearch.Suggest ( "aple" ) );
		}
	};
	std::thread tOther ( fnAsk );
	fnAsk ();
	tOther.join ();
}

/// Its matches read their texts in the index that was searched last.
TEST ( SearchText, RefusesASorterThatHasMatchesOfAnotherIndex )
{
	BuildTest_t tMain, tDelta;
	ASSERT_TRUE ( tMain.Build ( "title:field name:string", "1\tcat\tfirst\n" ) );
	ASSERT_TRUE ( tDelta.Build ( "title:field name:string", "2\tcat\tsecond\n" ) );
	// The elements are built in place. SearchTest_c has an atomic member and so cannot be copied.
	SearchTest_c dIndexes[2]{ SearchTest_c ( tMain ), SearchTest_c ( tDelta ) };
	// The first search leaves the matches either standalone or still tied to its index. In both
	// cases the second one, which asks for standalone matches, must be refused. The empty text
	// repeats this for a search without words.
	for ( bool bStandalone : { false, true } )
		for ( const char * sText : { "cat", "" } )
		{
			CVexQuery tQuery;
			tQuery.m_sQuery = sText;
			CVexQueryResult dResults[2];
			VexQueueSettings_t tSettings ( tQuery, dIndexes[0].m_tIndex.GetMatchSchema (), dResults[0].m_sError );
			const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
			IVexMatchSorter * pOne = pSorter.get ();
			const KillListVector dNone;
			CVexMultiQueryArgs tArgs ( dNone, 1 );
			tArgs.m_bModifySorterSchemas = bStandalone;
			EXPECT_TRUE ( dIndexes[0].m_tIndex.MultiQuery ( &tQuery, &dResults[0], 1, &pOne, tArgs ) );
			tArgs.m_bModifySorterSchemas = true;
			EXPECT_FALSE ( dIndexes[1].m_tIndex.MultiQuery ( &tQuery, &dResults[1], 1, &pOne, tArgs ) );
			EXPECT_STREQ (
				"the sorter has matches of another index: search each index with a sorter and a result of its "
				"own, and merge the results",
				dResults[1].m_sError.scstr () );
			// The refusal must leave the match of the first index where it was.
			EXPECT_EQ ( 1, pOne->GetLength () );
			if ( bStandalone )
				continue;

			// with tags the caller can tell whose texts they read
			tArgs.m_iTag = 1;
			tArgs.m_bModifySorterSchemas = false;
			EXPECT_TRUE ( dIndexes[1].m_tIndex.MultiQuery ( &tQuery, &dResults[1], 1, &pOne, tArgs ) );
			// The pools are in the order of the tags: the second index was searched with tag 1, so
			// its strings stand at place 1. Matches in the wrong order of pools would read each
			// other's texts.
			const ValuePools_t dPools[] = { { nullptr, dResults[0].m_pStrings }, { nullptr, dResults[1].m_pStrings } };
			// Has to come before the flattening, since TakeText expects matches that carry their
			// texts themselves, and both results must still be there to lend their strings.
			MakeSortersStandalone ( { &pOne, 1 }, { dPools, 2 } );
			vexFlattenQueue ( pOne, &dResults[0], 0 );
			std::string sNames;
			for ( CVexMatch & tMatch : dResults[0].m_dMatches )
				sNames += TakeText ( *pOne, tMatch ) + " ";
			EXPECT_EQ ( "first second ", sNames );
		}
}

// They are asked for at once, whether they end in the page where they begin or many pages behind it.
TEST ( SearchText, ShowsTextsThatAreNotInMemory )
{
	BuildTest_t tTest;
	std::string sLines;
	std::vector<std::string> dTexts;
	for ( int i = 1; i <= 200; i++ )
	{
		// From 0 to 35820 characters: every tenth text is empty, and 199 has the longest,
		// 9*199*20. The letter changes with the id, so a text taken from a neighbour shows.
		dTexts.emplace_back ( size_t ( i % 10 * i * 20 ), char ( 'a' + i % 26 ) );
		sLines += std::to_string ( i ) + "\tcat\t" + dTexts.back () + "\n";
	}
	ASSERT_TRUE ( tTest.Build ( "title:field name:string", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	tIndex.SetMemorySettings ( false, false, true );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	tIndex.Preread ();
	const int iFD = ::open ( tTest.m_tFolder.Path ( "t.vxs" ).cstr (), O_RDONLY );
	// Pages that are not yet written cannot be dropped from the page cache, so the sync has to
	// come before the advice. Both follow Preread, which could otherwise bring the texts back into
	// memory.
	EXPECT_EQ ( 0, fsync ( iFD ) );
	EXPECT_EQ ( 0, posix_fadvise ( iFD, 0, 0, POSIX_FADV_DONTNEED ) );
	::close ( iFD );

	CVexQuery tQuery;
	tQuery.m_sQuery = "cat";
	CVexQueryResult dResults[2];
	std::unique_ptr<IVexMatchSorter> dSorters[2];
	IVexMatchSorter * dBorrowed[2];
	for ( int i = 0; i < 2; i++ )
	{
		VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), dResults[i].m_sError );
		dSorters[i].reset ( vexCreateQueue ( tSettings ) );
		dBorrowed[i] = dSorters[i].get ();
	}
	const KillListVector dNone;
	// One query fills two sorters. Each has matches of its own, which are flattened into separate
	// results below, so the texts have to reach both of them.
	ASSERT_TRUE ( tIndex.MultiQuery ( &tQuery, &dResults[0], 2, dBorrowed, CVexMultiQueryArgs ( dNone, 1 ) ) );
	for ( int i = 0; i < 2; i++ )
	{
		vexFlattenQueue ( dBorrowed[i], &dResults[i], 0 );
		ASSERT_EQ ( std::ssize ( dTexts ), dResults[i].m_dMatches.GetLength () );
		for ( CVexMatch & tMatch : dResults[i].m_dMatches )
			EXPECT_EQ ( dTexts[tMatch.m_uDocID - 1], TakeText ( *dBorrowed[i], tMatch ) );
	}
}
