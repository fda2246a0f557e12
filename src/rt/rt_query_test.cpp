/*
 * Fills small real-time indexes and compares the ids, weights and counts that searches return with
 * known ones. Documents go in through Add and are searched after Commit; ForceDiskChunk then moves
 * them from memory into a chunk, and two tests run the same queries on both sides of that call.
 * Where the fixture's Search is not enough, a test builds sorters from the index's internal
 * schema, lends them to MultiQuery as plain pointers and flattens them afterwards to read the
 * matches. The sorters therefore have to outlive the search.
 */
#include "index/keywords.h"
#include "index/query.h"
#include "rt/live_fixture.h"

#include <map>

TEST ( RtQuery, FindsWordsInMemory )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	// With true, document 2 replaces the one that AddAnimals made, while 4 is new. The commit
	// therefore reports one killed document and not two.
	ASSERT_TRUE ( tLive.Add ( { 2, "green dog" }, true ) && tLive.Add ( { 4, "red bird and red fox" } ) );
	ASSERT_EQ ( 1, tLive.Commit () );
	// In document 4 bird stands before fox, which is what the case with << asks for, and red
	// occurs twice but still gives one match. The empty query is a full scan and lists the live
	// documents.
	const struct
	{
		const char * m_sQuery;
		const char * m_sFound;
	} dCases[] = { { "red", "1 4" }, { "fox", "1 3 4" }, { "red fox", "1 4" }, { "\"blue fox\"", "3" },
		{ "fox -red", "3" }, { "^blue", "3" }, { "bird << fox", "4" }, { "dog | blue", "2 3" }, { "cat", "" },
		{ "", "1 2 3 4" } };
	for ( const auto & tCase : dCases )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = tCase.m_sQuery;
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = "@id asc";
		EXPECT_EQ ( tCase.m_sFound, tLive.Search ( tQuery ) ) << tCase.m_sQuery;
	}
}

TEST ( RtQuery, ScansMemoryAndChunks )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	// The animals go to disk here. Of what follows, only the new rows of 1 and 4 are in memory;
	// the replaced row of 1 and the deleted 3 remain in the chunk and must not be found there.
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	ASSERT_TRUE ( tLive.Add ( { 1, "green fox", 40 }, true ) && tLive.Add ( { 4, "red bird", 50 } ) );
	ASSERT_EQ ( 1, tLive.Commit () );
	ASSERT_EQ ( 1, tLive.Delete ( { 3 } ) );
	CVexQuery tQuery;
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "gid desc";
	// The live rows have gid 50 for document 4, 40 for 1 and 20 for 2. If the old row of 1 were
	// still found, a second 1 would stand at the end.
	EXPECT_EQ ( "4 1 2", tLive.Search ( tQuery ) );
	CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
	tFilter.m_sAttrName = "gid";
	tFilter.m_eType = FILTER_INTRANGE;
	// The range 15 to 45 keeps 40, which is in memory, and 20, which is in the chunk, and drops
	// 50.
	tFilter.m_iMinValue = 15;
	tFilter.m_iMaxValue = 45;
	EXPECT_EQ ( "1 2", tLive.Search ( tQuery ) );
}

TEST ( RtQuery, FindsTheSamePartsOfWordsInMemoryAndChunks )
{
	// U+F6 has to be in charset_table, or document 4 would have no word at all and the search for
	// it would prove nothing.
	LiveFixture_c tLive ( "min_infix_len = 1\ncharset_table = a..z, U+F6" );
	tLive.Open ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Add ( { 4, "\u00f6" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	// The first pass searches memory, and the save at its end puts the documents on disk for the
	// second. The save after the second pass finds nothing new in memory and still has to succeed.
	for ( const char * sPlace : { "memory", "chunk" } )
	{
		CVexQuery tQuery;
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = "@id asc";
		for ( const char * sTooShort : { "*x", "*\u00f6" } ) // two bytes are one character
		{
			tQuery.m_sQuery = sTooShort;
			EXPECT_EQ ( "", tLive.Search ( tQuery ) ) << sPlace;
			// FillKeywords has to agree with the search: a part that is too short counts no
			// documents, and yet the call succeeds.
			vex::Vector_T<CVexKeywordInfo> dCounts;
			dCounts.Add ().m_sTokenized = sTooShort;
			EXPECT_TRUE ( tLive.Index ().FillKeywords ( dCounts ) );
			EXPECT_EQ ( 0, dCounts[0].m_iDocs ) << sPlace;
		}
		tQuery.m_sQuery = "*ox";
		EXPECT_EQ ( "1 3", tLive.Search ( tQuery ) ) << sPlace;
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	}
}

namespace
{
/// One search for two sorters, as a server asks for several groupings at once. The first query is the one that runs.
struct SearchOfTwo_t
{
	// Owned here so that the matches can be read after the search; MultiQuery gets borrowed
	// pointers.
	std::unique_ptr<IVexMatchSorter> m_dSorters[2];

	// A search with an empty sError has to succeed; otherwise it has to fail with exactly that
	// text. The checks are EXPECT because ASSERT returns from its function in a way that a
	// constructor doesn't allow.
	SearchOfTwo_t ( LiveFixture_c & tLive, const CVexQuery ( &dQueries )[2], const char * sError = "" )
	{
		IVexMatchSorter * dBorrowed[2];
		const KillListVector dNone;
		CVexMultiQueryArgs tArgs ( dNone, 1 );
		for ( int i = 0; i < 2; i++ )
		{
			VexQueueSettings_t tSettings ( dQueries[i], tLive.Index ().GetInternalSchema (), tLive.m_sError );
			m_dSorters[i].reset ( vexCreateQueue ( tSettings ) );
			dBorrowed[i] = m_dSorters[i].get ();
			// One search serves both sorters, so it has to know the factor flags of each of them.
			tArgs.m_uPackedFactorFlags |= tSettings.m_uPackedFactorFlags;
		}
		CVexQueryResult tResult;
		EXPECT_EQ ( !*sError, tLive.Index ().MultiQuery ( dQueries, &tResult, 2, dBorrowed, tArgs ) );
		EXPECT_STREQ ( sError, tResult.m_sError.scstr () );
	}
	// tFound is given no schema that could free what the matches own, so each match is freed by
	// hand after its weight is copied.
	std::vector<int> Weights ( int iSorter )
	{
		CVexQueryResult tFound;
		vexFlattenQueue ( m_dSorters[iSorter].get (), &tFound, 0 );
		std::vector<int> dWeights;
		for ( CVexMatch & tMatch : tFound.m_dMatches )
		{
			dWeights.push_back ( tMatch.m_iWeight );
			m_dSorters[iSorter]->GetSchema ()->FreeDataPtrs ( tMatch );
		}
		return dWeights;
	}
};
} // namespace

TEST ( RtQuery, GivesEachSorterItsWeights )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	for ( const char * sPlace : { "memory", "chunk" } )
	{
		for ( const char * sText : { "red", "" } )
			for ( int iRandom : { 0, 1 } )
			{
				CVexQuery dQueries[2];
				for ( CVexQuery & tQuery : dQueries )
				{
					tQuery.m_sQuery = sText;
					tQuery.m_eRanker = VEX_RANK_FIELDMASK; // 1
					tQuery.m_eSort = VEX_SORT_EXTENDED;
					tQuery.m_sSortBy = "@weight desc";
				}
				// The random sorter is once the first and once the second, as its numbers must not
				// get into the weights of the other in either order.
				dQueries[iRandom].m_sSortBy = "@random";
				SearchOfTwo_t tSearch ( tLive, dQueries );
				// Each match weighs 1: red finds two animals and the scan finds three, so { 1, 1 }
				// or { 1, 1, 1 } is expected from the sorter by weight.
				const std::vector<int> dReal ( *sText ? 2 : 3, 1 );
				EXPECT_EQ ( dReal, tSearch.Weights ( 1 - iRandom ) ) << sPlace << " '" << sText << "' " << iRandom;
				EXPECT_NE ( dReal, tSearch.Weights ( iRandom ) ) << sPlace << " '" << sText << "' " << iRandom;
			}
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	}
}

/// The schema with the most columns is not always the widest.
TEST ( RtQuery, HasRoomForTheColumnsOfEverySorter )
{
	LiveFixture_c tLive ( "rt_attr_bool = flag\nrt_attr_bigint = big" );
	tLive.Open ();
	tLive.AddAnimals ();
	for ( const char * sText : { "fox", "" } )
	{
		CVexQuery dQueries[2];
		dQueries[0].m_sQuery = sText;
		dQueries[0].m_sGroupBy = "flag";
		dQueries[1].m_sGroupBy = "big";
		SearchOfTwo_t tSearch ( tLive, dQueries );
		// The three animals share one value in each of the two columns, so each sorter ends with a
		// single group.
		for ( const auto & pSorter : tSearch.m_dSorters )
			EXPECT_EQ ( 1, pSorter->GetLength () );
	}
}

/// Together the sorters may keep more matches than an int counts.
TEST ( RtQuery, RefusesToKeepFactorsOfTooManyMatches )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	CVexQuery dQueries[2];
	for ( CVexQuery & tQuery : dQueries )
	{
		tQuery.m_sQuery = "red";
		tQuery.m_eRanker = VEX_RANK_EXPR;
		tQuery.m_sRankerExpr = "sum(lcs)";
		tQuery.m_sGroupBy = "gid";
		// Only this limit is large. The index has three documents, so the refusal depends on what
		// the sorters might keep and not on what they would find.
		tQuery.m_iMaxMatches = INT32_MAX / 8;
		CVexQueryItem & tFactors = tQuery.m_dItems.Add ();
		tFactors.m_sExpr = "packedfactors()";
		tFactors.m_sAlias = "factors";
	}
	const SearchOfTwo_t tSearch ( tLive, dQueries, "ranking factors pool too big (253951 Mb), reduce max_matches" );
}

/// Two indexes that count in both weigh a document as one that has all documents does.
TEST ( RtQuery, WeighsWordsByTheCountsOfSeveralIndexes )
{
	class CountsOfBoth_c final : public IVexKeywordsStat
	{
	public:
		LiveFixture_c * m_pHalves = nullptr;
		// Both halves fill the same words, so the counts of the second one come on top of those of
		// the first.
		bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dWords ) const override
		{
			return m_pHalves[0].Index ().FillKeywords ( dWords ) && m_pHalves[1].Index ().FillKeywords ( dWords );
		}
	} tCounts;

	const char * const sKeys = "morphology = stem_en\nindex_exact_words = 1\nindex_field_lengths = 1";
	LiveFixture_c tAll ( sKeys );
	LiveFixture_c dHalves[2]{ LiveFixture_c ( sKeys ), LiveFixture_c ( sKeys ) };
	tCounts.m_pHalves = dHalves;
	for ( LiveFixture_c * pIndex : { &tAll, &dHalves[0], &dHalves[1] } )
		pIndex->Open ();
	const char * const dTexts[] = { "the hunt", "hunting owl at night", "owl", "hunting", "a hunting dog", "dog",
		"cat and dog", "cat", "one more cat", "bird" };
	const int iTexts = int ( std::size ( dTexts ) );
	// This gets the position in dTexts and not the document id: 0 to 3 go to the first half, 4 to
	// 9 to the second.
	const auto fnIsSecond = [] ( uint64_t uID ) { return uID > 3; };
	for ( int i = 0; i < iTexts; i++ )
		for ( LiveFixture_c * pIndex : { &tAll, &dHalves[fnIsSecond ( uint64_t ( i ) )] } )
		{
			ASSERT_TRUE ( pIndex->Add ( { uint64_t ( i ) + 1, dTexts[i] } ) );
			ASSERT_EQ ( 0, pIndex->Commit () );
			// Position 6 is document 7, so the second half has 5 to 7 on disk and 8 to 10 in
			// memory, and its counts have to cover both places.
			if ( i == 6 && pIndex != &tAll )
				ASSERT_TRUE ( pIndex->Index ().ForceDiskChunk ( pIndex->m_sError ) );
		}
	int64_t iDocs = 0;
	int64_t iWords = 0;
	for ( LiveFixture_c & tHalf : dHalves )
	{
		iDocs += tHalf.Index ().GetStats ().m_iTotalDocuments;
		iWords += *tHalf.Index ().GetFieldLens ();
	}

	// Sums the documents of each word over the halves, under the form that the index gives the
	// word. Without its backslashes the escaped query is the plain text HUNT.
	const auto fnCount = [&] ( std::string sPlain, VexStrHash_T<int64_t> & hDocs )
	{
		std::erase ( sPlain, '\\' );
		vex::Vector_T<CVexKeywordInfo> dWords;
		for ( LiveFixture_c & tHalf : dHalves )
		{
			EXPECT_TRUE ( tHalf.Index ().GetKeywords ( dWords, sPlain.c_str (), { .m_bStats = true }, nullptr ) );
			for ( const CVexKeywordInfo & tWord : dWords )
				hDocs.AddUnique ( tWord.m_sTokenized ) += tWord.m_iDocs;
		}
	};
	const auto fnSearch = [&] ( LiveFixture_c & tLive, const CVexQuery & tQuery, std::map<uint64_t, int> & hFound,
							  const VexStrHash_T<int64_t> * pCounted = nullptr )
	{
		const RtIndex_t & tIndex = tLive.Index ();
		CVexQueryResult tResult;
		VexQueueSettings_t tSettings ( tQuery, tIndex.GetInternalSchema (), tResult.m_sError );
		const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pOne = pSorter.get ();
		const KillListVector dNone;
		CVexMultiQueryArgs tArgs ( dNone, 1 );
		// A half gets the documents and words of both halves as totals. The counts of single words
		// come either ready made in pCounted or from tCounts, which asks both halves; tAll needs
		// neither.
		if ( &tLive != &tAll )
		{
			tArgs.m_pLocalDocs = pCounted;
			tArgs.m_pCounts = pCounted ? nullptr : &tCounts;
			tArgs.m_iTotalDocs = tArgs.m_iFieldLenDocs = iDocs;
			tArgs.m_pFieldLens = &iWords;
		}
		EXPECT_TRUE ( tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, tArgs ) ) << tResult.m_sError.scstr ();
		tResult.m_tSchema = *static_cast<const CVexSchema *> ( pOne->GetSchema () );
		vexFlattenQueue ( pOne, &tResult, 0 );
		// No document is in both halves, so one map can take the matches of the two searches one
		// after the other.
		for ( const CVexMatch & tMatch : tResult.m_dMatches )
			hFound[tMatch.m_uDocID] = tMatch.m_iWeight;
	};
	// Weights are whole numbers, so the factor 10000 keeps digits in which two results could
	// differ.
	for ( const char * sRanker : { "", "bm25a(1.2,0.75)*10000", "bm25f(1.2,0.75)*10000" } )
		for ( const char * sText : { "hunt", "hunting", "\\H\\U\\N\\T", "=hunting", "owl | dogs", "cat -one" } )
		{
			CVexQuery tQuery;
			tQuery.m_sQuery = sText;
			tQuery.m_sRankerExpr = sRanker;
			tQuery.m_eRanker = *sRanker ? VEX_RANK_EXPR : VEX_RANK_PROXIMITY_BM25;
			std::map<uint64_t, int> hExpected, hFound;
			fnSearch ( tAll, tQuery, hExpected );
			for ( LiveFixture_c & tHalf : dHalves )
				fnSearch ( tHalf, tQuery, hFound );
			EXPECT_FALSE ( hFound.empty () ) << sText;
			EXPECT_EQ ( hExpected, hFound ) << sText << " by " << sRanker;
			if ( *sText == '=' ) // a text has no exact words
				continue;
			VexStrHash_T<int64_t> hCounted;
			fnCount ( sText, hCounted );
			hFound.clear ();
			for ( LiveFixture_c & tHalf : dHalves )
				fnSearch ( tHalf, tQuery, hFound, &hCounted );
			EXPECT_EQ ( hExpected, hFound ) << sText << " by " << sRanker;
		}
}

TEST ( RtQuery, PredictsOneTimeForAllParts )
{
	constexpr int PART = 6000; ///< alone it would stay below a millisecond
	LiveFixture_c tLive;
	tLive.Open ();
	for ( uint64_t uID = 1; uID <= 4 * PART; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "fox" } ) );
		// Each 6000 documents become one part: the first three are saved as chunks and the fourth
		// stays in memory.
		if ( uID % PART )
			continue;
		ASSERT_EQ ( 0, tLive.Commit () );
		if ( uID < 4 * PART )
			ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	}
	CVexQuery tQuery;
	tQuery.m_sQuery = "fox";
	tQuery.m_iMaxPredictedMsec = 1;
	VexQueueSettings_t tSettings ( tQuery, tLive.Index ().GetInternalSchema (), tLive.m_sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pOne = pSorter.get ();
	CVexQueryResult tResult;
	const KillListVector dNone;
	ASSERT_TRUE ( tLive.Index ().MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dNone, 1 ) ) );
	EXPECT_STREQ ( "predicted query time exceeded max_predicted_time", tResult.m_sWarning.scstr () );
	EXPECT_TRUE ( tResult.m_bHasPrediction );
	// More than one part but less than two were read, so the time used in the first part counts in
	// the second as well. With a millisecond for each part, all 24000 documents would have been
	// read.
	EXPECT_LT ( PART, tResult.m_tStats.m_iFetchedDocs );
	EXPECT_GT ( 2 * PART, tResult.m_tStats.m_iFetchedDocs );
}
