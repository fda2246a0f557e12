/*
 * Runs queries on a small index of five documents, built on disk, and compares the printed
 * matches. IndexedDocuments_c builds and loads the index, then answers one query with one sorter,
 * or several queries in a single search. Shared checks work through its Search method, while
 * CompareAtOnce takes the results of single searches as the expected ones for a joint search.
 * Failed searches come back as their error text, so tests compare errors in the same way as
 * results.
 */
#include "base/plugin_host.h"
#include "plainindex/build/build_fixture.h"
#include "sort/test_search_cases.h"

namespace
{
class IndexedDocuments_c : public SearchedDocuments_i
{
public:
	IndexedDocuments_c ()
	{
		// Each title is "a", so a search for that word finds all five documents and the attributes
		// alone make the difference. The rows include edge cases: document 3 has no cats, the
		// price of document 4 is not a number, document 5 has neither kind nor tags, and one of
		// its keys holds a comma and letters outside ASCII.
		EXPECT_TRUE ( m_tTest.Build ( "title:field gid:uint price:float cats:mva name:string j:json",
			"1\ta\t1\t-2.5\t3,7\tpear-green\t{\"kind\":\"b\",\"n\":5,\"tags\":[\"x\",\"y\"]}\n"
			"2\ta\t2\t4\t7\tapple-red\t{\"kind\":\"a\",\"n\":50000000,\"tags\":[\"y\"]}\n"
			"3\ta\t1\t1.5\t\tpear-yellow\t{\"kind\":\"c\",\"n\":-1,\"flag\":true}\n"
			"4\ta\t2\tnan\t3\tfig\t{\"kind\":\"a\",\"n\":7,\"tags\":[\"x\",\"y\",\"x\"]}\n"
			"5\ta\t1\t-7\t7,9\tapple-green\t{\"n\":0,\"flag\":false,\"Größe, m\":1}\n" ) );
		// Opens the files that Build has just written, so it cannot move before it.
		m_pIndex = new CVexIndex_VLN ( "t", m_tTest.m_tFolder.Path ( "t" ).cstr () );
		EXPECT_TRUE ( m_pIndex->Prealloc ( false ) );
		m_pIndex->Preread ();
	}

	std::string Search ( const CVexQuery & tQuery, const std::vector<const char *> & dColumns = {},
		const CVexFilterSettings * pHaving = nullptr ) override
	{
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, m_pIndex->GetMatchSchema (), sError );
		tSettings.m_pAggrFilter = pHaving;
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		if ( !pSorter )
			return sError.scstr ();
		IVexMatchSorter * pOne = pSorter.Ptr ();
		CVexQueryResult tResult;
		const KillListVector dNoKillList;
		CVexMultiQueryArgs tArgs ( dNoKillList, 1 );
		// Taken after vexCreateQueue has had the settings. SearchAtOnce passes no such flags,
		// which is why the test of packed factors goes through Search.
		tArgs.m_uPackedFactorFlags = tSettings.m_uPackedFactorFlags;
		if ( !m_pIndex->MultiQuery ( &tQuery, &tResult, 1, &pOne, tArgs ) )
			return tResult.m_sError.scstr ();
		return Print ( *pSorter, dColumns );
	}

	/// What each sorter finds in one search, which has a sorter for each query; or the error alone.
	std::vector<std::string> SearchAtOnce (
		const std::vector<CVexQuery> & dQueries, const std::vector<const char *> & dColumns )
	{
		CVexString sError;
		std::vector<std::unique_ptr<IVexMatchSorter>> dSorters;
		std::vector<IVexMatchSorter *> dBorrowed;
		for ( const CVexQuery & tQuery : dQueries )
		{
			VexQueueSettings_t tSettings ( tQuery, m_pIndex->GetMatchSchema (), sError );
			// One vector owns the sorters, the other holds plain pointers in the order of the
			// queries, in the array form that MultiQuery takes. Growth of the first moves the
			// owners, not the sorters, so the pointers stay valid.
			dBorrowed.push_back ( dSorters.emplace_back ( vexCreateQueue ( tSettings ) ).get () );
		}
		CVexQueryResult tResult;
		const KillListVector dNoKillList;
		// Only the first query goes to the search, and its text and filters hold for all sorters.
		// The other queries count through their sorters alone.
		if ( !m_pIndex->MultiQuery ( &dQueries[0], &tResult, int ( dBorrowed.size () ), dBorrowed.data (),
				 CVexMultiQueryArgs ( dNoKillList, 1 ) ) )
			return { tResult.m_sError.scstr () };
		std::vector<std::string> dFound;
		for ( IVexMatchSorter * pSorter : dBorrowed )
			dFound.push_back ( Print ( *pSorter, dColumns ) );
		return dFound;
	}

private:
	// Declared before the index and so destroyed after it: the folder with the files outlives the
	// index that has them open.
	BuildTest_t m_tTest;
	CVexScopedPtr<CVexIndex_VLN> m_pIndex;
};
} // namespace

TEST ( SearchRows, SortsAndGroupsMatches )
{
	IndexedDocuments_c tDocuments;
	CheckOrders ( tDocuments );
	CheckGroups ( tDocuments );
	CheckHaving ( tDocuments );
	CheckReplacedColumns ( tDocuments );
}

/// Every two of the queries must find in one search what they find alone.
static void CompareAtOnce ( std::vector<CVexQuery> dQueries, const std::vector<const char *> & dColumns,
	const std::vector<CVexQueryItem> & dItems = {} )
{
	IndexedDocuments_c tDocuments;
	for ( const char * sText : { "", "a" } )
	{
		for ( CVexQuery & tQuery : dQueries )
		{
			tQuery.m_sQuery = sText;
			for ( const CVexQueryItem & tItem : dItems )
				tQuery.m_dItems.Add ( tItem );
		}
		// Takes ordered pairs, a query with itself included, so that each query is also the first
		// one, which leads the search. Twelve queries make 144 pairs for each text.
		for ( const CVexQuery & tFirst : dQueries )
			for ( const CVexQuery & tSecond : dQueries )
				EXPECT_EQ (
					( std::vector{ tDocuments.Search ( tFirst, dColumns ), tDocuments.Search ( tSecond, dColumns ) } ),
					tDocuments.SearchAtOnce ( { tFirst, tSecond }, dColumns ) )
					<< sText << &tFirst - &dQueries[0] << ' ' << &tSecond - &dQueries[0];
		// Takes the shared items off again, or the second text would add them twice. Items that a
		// query brought itself stand before them and remain.
		for ( CVexQuery & tQuery : dQueries )
			tQuery.m_dItems.Resize ( tQuery.m_dItems.GetLength () - int64_t ( dItems.size () ) );
	}
}

TEST ( SearchText, FillsSeveralSortersAtOnce )
{
	// The shared items make d the price less 1, and p the name up to the dash: "pear" for
	// documents 1 and 3, "apple" for 2 and 5, "fig" for 4.
	CompareAtOnce ( { Sorted ( VEX_SORT_RELEVANCE, "" ), Sorted ( VEX_SORT_EXTENDED, "id desc" ),
						Sorted ( VEX_SORT_ATTR_DESC, "d" ), Sorted ( VEX_SORT_EXTENDED, "name desc" ),
						Sorted ( VEX_SORT_EXTENDED, "abs(d) desc" ), Sorted ( VEX_SORT_EXPR, "gid*10+price" ),
						Grouped ( {}, "gid", "@groupby asc" ), Grouped ( {}, "p", "@count desc, id asc" ),
						Grouped ( {}, "cats", "@groupby asc" ), Grouped ( {}, "gid", "@count desc", 2 ),
						Grouped ( {}, "j.tags", "@groupby asc" ), Grouped ( {}, "gid", "@distinct desc", 1, "name" ) },
		{ "d", "p" }, { Item ( "price-1", "d" ), Item ( "SUBSTRING_INDEX(name,'-',1)", "p" ) } );
	// columns that are computed from groups
	CompareAtOnce (
		{ Grouped ( {}, "gid", "@groupby asc" ), Grouped ( {}, "gid", "b desc" ), Grouped ( {}, "gid", "s*3 desc" ),
			Grouped ( {}, "cats", "to_string(s) desc, @groupby asc" ), Grouped ( {}, "gid", "s*j.n desc, s*2 asc", 2 ),
			Grouped ( {}, "gid", "t asc" ), Grouped ( {}, nullptr, "@groupby asc" ) },
		{ "s", "b", "t" }, { Item ( "id", "s", VEX_AGGR_SUM ), Item ( "s*j.n", "b" ), Item ( "to_string(s)", "t" ) } );
	// of which one sorter needs them for each match; and a single group has no order
	CompareAtOnce ( { Grouped ( {}, nullptr, "@groupby asc" ), Grouped ( {}, "b", "@groupby asc" ),
						Sorted ( VEX_SORT_EXTENDED, "name asc" ), Sorted ( VEX_SORT_EXTENDED, "j.kind desc" ) },
		{ "s", "b" }, { Item ( "gid", "s", VEX_AGGR_AVG ), Item ( "s*2", "b" ) } );
	// the same name for other values, some of which are others each time
	const auto fnSelect = [] ( const char * sExpr )
	{
		// Each query calls its column v but computes it differently, so a sorter that took the v
		// of another would give a different result. The id settles ties.
		CVexQuery tQuery = Sorted ( VEX_SORT_EXTENDED, "v desc, id asc" );
		tQuery.m_dItems.Add ( Item ( sExpr, "v" ) );
		return tQuery;
	};
	// The clock is far past 5, so the first two queries yield gid and id. In the groups of gid 1
	// and 2 the sums are 3 and 4, the averages 1 and 2. No items are shared here, as each query
	// has its own v.
	CompareAtOnce (
		{ fnSelect ( "if(now()>5,gid,0)" ), fnSelect ( "if(now()>5,id,0)" ), fnSelect ( "gid" ),
			fnSelect ( "min_top_weight()" ), Grouped ( { Item ( "gid", "v", VEX_AGGR_SUM ) }, "gid", "@groupby asc" ),
			Grouped ( { Item ( "gid", "v", VEX_AGGR_AVG ) }, "gid", "@groupby asc" ) },
		{ "v" } );
}

TEST ( SearchText, KnowsOnlyItsOwnColumnsInConditions )
{
	IndexedDocuments_c tDocuments;
	// The index has no attribute y. This query filters by it without computing it; only the other
	// query has such a column.
	CVexQuery tOwn = Sorted ( VEX_SORT_EXTENDED, "id asc" );
	CVexFilterSettings & tFilter = tOwn.m_dFilters.Add ();
	tFilter.m_sAttrName = "y";
	tFilter.m_dValues.Add ( 2 );
	CVexQuery tOther = Grouped ( { Item ( "gid*2", "y" ) }, "y", "@groupby asc" );
	const std::string sError = "no such filter attribute 'y'";
	EXPECT_EQ ( sError, tDocuments.Search ( tOwn ) );
	EXPECT_EQ ( std::vector{ sError }, tDocuments.SearchAtOnce ( { tOwn, tOther }, {} ) );
	// Now the filter has a column to work on: gid*2 is 2 for documents 1, 3 and 5. The first
	// sorter lists them, and the second puts them into one group, printed as document 1.
	tOwn.m_dItems = tOther.m_dItems;
	EXPECT_EQ ( ( std::vector<std::string>{ "1 3 5", "1" } ), tDocuments.SearchAtOnce ( { tOwn, tOther }, {} ) );
}

TEST ( SearchText, HandsRankingFactorsToPlugins )
{
	TestFolder_c tFolder;
	// The plugin is registered below by its bare file name, so the folder has to be known before
	// that.
	vexPluginInit ( tFolder.Folder ().c_str () );
	// The function reads the same packed factors in two ways, unpacked into a structure and
	// directly through the getters, and prints both around a slash. The text is allocated with the
	// function that the caller hands in.
	ASSERT_TRUE ( tFolder.Compile ( "own.so", "#include \"" VEX_SOURCE_DIR "/src/index/vexlorudf.h\""
											  R"(
		#include <stdio.h>
		int own_ver () { return VEXLOR_UDF_VERSION; }
		char * own ( vexlor_udf_init * init, vexlor_udf_args * args, char * error )
		{
			const unsigned * packed = (const unsigned *)args->arg_values[0];
			const unsigned * field = vexlor_get_field_factors ( packed, 0 );
			char * text = (char *)args->fn_malloc ( 100 );
			vexlor_factors_t factors;
			vexlor_factors_init ( &factors );
			if ( vexlor_factors_unpack ( packed, &factors ) )
				sprintf ( text, "unreadable" );
			else
				sprintf ( text, "%d/%d,%d/%d,%d", factors.bm25, vexlor_get_doc_factor_int ( packed, 1 ),
					factors.fields[0].hit_count, vexlor_get_field_factor_int ( field, 1 ), factors.terms[0].tf );
			vexlor_factors_deinit ( &factors );
			return text;
		}
		)" ) );
	CVexString sError;
	ASSERT_TRUE ( vexPluginCreate ( "own.so", PLUGIN_FUNCTION, "own", VEX_ATTR_STRINGPTR, sError ) ) << sError.scstr ();
	IndexedDocuments_c tDocuments;
	CVexQuery tQuery = Sorted ( VEX_SORT_EXTENDED, "id asc" );
	tQuery.m_sQuery = "a";
	tQuery.m_eRanker = VEX_RANK_EXPR;
	tQuery.m_sRankerExpr = "bm25";
	// Five documents match, but two are kept, and the order by id makes them documents 1 and 2.
	tQuery.m_iMaxMatches = 2;
	CVexQueryItem & tItem = tQuery.m_dItems.Add ();
	tItem.m_sExpr = "own(packedfactors())";
	tItem.m_sAlias = "f";
	// Each row shows bm25 twice, the hits in the first field twice, and the tf of the first term.
	// The title holds the word once, hence the ones.
	EXPECT_EQ ( "1:295/295,1/1,1 2:295/295,1/1,1", tDocuments.Search ( tQuery, { "f" } ) );
}
