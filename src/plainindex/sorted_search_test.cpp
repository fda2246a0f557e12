#include "base/plugin_host.h"
#include "plainindex/build/build_fixture.h"
#include "sort/test_search_cases.h"

#include <set>

namespace
{
class IndexedDocuments_c : public SearchedDocuments_i
{
public:
	IndexedDocuments_c ()
	{
		EXPECT_TRUE ( m_tTest.Build ( "title:field gid:uint price:float cats:mva name:string j:json",
			"1\ta\t1\t-2.5\t3,7\tpear-green\t{\"kind\":\"b\",\"n\":5,\"tags\":[\"x\",\"y\"]}\n"
			"2\ta\t2\t4\t7\tapple-red\t{\"kind\":\"a\",\"n\":50000000,\"tags\":[\"y\"]}\n"
			"3\ta\t1\t1.5\t\tpear-yellow\t{\"kind\":\"c\",\"n\":-1,\"flag\":true}\n"
			"4\ta\t2\tnan\t3\tfig\t{\"kind\":\"a\",\"n\":7,\"tags\":[\"x\",\"y\",\"x\"]}\n"
			"5\ta\t1\t-7\t7,9\tapple-green\t{\"n\":0,\"flag\":false,\"Größe, m\":1}\n" ) );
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
		tArgs.m_uPackedFactorFlags = tSettings.m_uPackedFactorFlags;
		if ( !m_pIndex->MultiQuery ( &tQuery, &tResult, 1, &pOne, tArgs ) )
			return tResult.m_sError.scstr ();
		return Print ( *pSorter, dColumns );
	}

	struct AtOnce_t
	{
		std::vector<std::string> m_dFound; ///< by each sorter
		std::string m_sError;
		bool m_bCanMulti = true; ///< as the sorters say
	};

	/// One search, and a sorter for each query.
	AtOnce_t SearchAtOnce ( const std::vector<CVexQuery> & dQueries, const std::vector<const char *> & dColumns )
	{
		AtOnce_t tAtOnce;
		CVexString sError;
		std::vector<std::unique_ptr<IVexMatchSorter>> dSorters;
		std::vector<IVexMatchSorter *> dBorrowed;
		for ( const CVexQuery & tQuery : dQueries )
		{
			VexQueueSettings_t tSettings ( tQuery, m_pIndex->GetMatchSchema (), sError );
			dBorrowed.push_back ( dSorters.emplace_back ( vexCreateQueue ( tSettings ) ).get () );
			tAtOnce.m_bCanMulti &= dBorrowed.back ()->CanMulti ();
		}
		CVexQueryResult tResult;
		const KillListVector dNoKillList;
		if ( !m_pIndex->MultiQuery ( &dQueries[0], &tResult, int ( dBorrowed.size () ), dBorrowed.data (),
				 CVexMultiQueryArgs ( dNoKillList, 1 ) ) )
			tAtOnce.m_sError = tResult.m_sError.scstr ();
		else
			for ( IVexMatchSorter * pSorter : dBorrowed )
				tAtOnce.m_dFound.push_back ( Print ( *pSorter, dColumns ) );
		return tAtOnce;
	}

private:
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

/// Every two of the queries that one search can serve must find what they find alone. Says how often it could, and the
/// columns that kept others apart, with the end of the message.
static int CompareAtOnce ( std::vector<CVexQuery> dQueries, const std::vector<CVexQueryItem> & dItems,
	const std::vector<const char *> & dColumns, std::set<std::string> & dApart )
{
	IndexedDocuments_c tDocuments;
	int iTogether = 0;
	for ( const char * sText : { "", "a" } )
	{
		for ( CVexQuery & tQuery : dQueries )
		{
			tQuery.m_sQuery = sText;
			if ( dItems.empty () )
				continue;
			tQuery.m_dItems.Reset ();
			for ( const CVexQueryItem & tItem : dItems )
				tQuery.m_dItems.Add ( tItem );
		}
		for ( size_t i = 0; i < dQueries.size (); i++ )
			for ( size_t j = 0; j < dQueries.size (); j++ )
			{
				const auto tAtOnce = tDocuments.SearchAtOnce ( { dQueries[i], dQueries[j] }, dColumns );
				if ( tAtOnce.m_dFound.empty () )
				{
					EXPECT_FALSE ( !dItems.empty () && tAtOnce.m_bCanMulti ) << i << ' ' << j << tAtOnce.m_sError;
					dApart.insert ( tAtOnce.m_sError.substr ( tAtOnce.m_sError.find ( '\'' ) ) );
					continue;
				}
				iTogether++;
				EXPECT_EQ ( tDocuments.Search ( dQueries[i], dColumns ), tAtOnce.m_dFound[0] )
					<< sText << i << ' ' << j;
				EXPECT_EQ ( tDocuments.Search ( dQueries[j], dColumns ), tAtOnce.m_dFound[1] )
					<< sText << i << ' ' << j;
			}
	}
	return iTogether;
}

TEST ( SearchText, FillsSeveralSortersAtOnce )
{
	std::set<std::string> dApart;
	EXPECT_LT (
		200, CompareAtOnce (
				 { Sorted ( VEX_SORT_RELEVANCE, "" ), Sorted ( VEX_SORT_EXTENDED, "id desc" ),
					 Sorted ( VEX_SORT_ATTR_DESC, "d" ), Sorted ( VEX_SORT_EXTENDED, "name desc" ),
					 Sorted ( VEX_SORT_EXTENDED, "abs(d) desc" ), Sorted ( VEX_SORT_EXPR, "gid*10+price" ),
					 Grouped ( {}, "gid", "@groupby asc" ), Grouped ( {}, "p", "@count desc, id asc" ),
					 Grouped ( {}, "cats", "@groupby asc" ), Grouped ( {}, "gid", "@count desc", 2 ),
					 Grouped ( {}, "j.tags", "@groupby asc" ), Grouped ( {}, "gid", "@distinct desc", 1, "name" ) },
				 { Item ( "price-1", "d" ), Item ( "SUBSTRING_INDEX(name,'-',1)", "p" ) }, { "d", "p" }, dApart ) );
	// columns that are computed from groups
	EXPECT_LT ( 30, CompareAtOnce ( { Grouped ( {}, "gid", "@groupby asc" ), Grouped ( {}, "gid", "b desc" ),
										Grouped ( {}, "gid", "s*3 desc" ),
										Grouped ( {}, "cats", "to_string(s) desc, @groupby asc" ),
										Grouped ( {}, "gid", "s*j.n desc, s*2 asc", 2 ), Grouped ( {}, "gid", "t asc" ),
										Grouped ( {}, nullptr, "@groupby asc" ) },
						{ Item ( "id", "s", VEX_AGGR_SUM ), Item ( "s*j.n", "b" ), Item ( "to_string(s)", "t" ) },
						{ "s", "b", "t" }, dApart ) );
	// of which one sorter needs them for each match; and a single group has no order
	EXPECT_EQ (
		32, CompareAtOnce ( { Grouped ( {}, nullptr, "@groupby asc" ), Grouped ( {}, "b", "@groupby asc" ),
								Sorted ( VEX_SORT_EXTENDED, "name asc" ), Sorted ( VEX_SORT_EXTENDED, "j.kind desc" ) },
				{ Item ( "gid", "s", VEX_AGGR_AVG ), Item ( "s*2", "b" ) }, { "s", "b" }, dApart ) );
	const std::string sOwn = "': it needs a search of its own";
	EXPECT_EQ ( ( std::set<std::string>{ "'gid*10+price" + sOwn, "'abs(d)" + sOwn, "'name" + sOwn, "'s*3" + sOwn,
					"'s*j.n" + sOwn, "'to_string(s)" + sOwn } ),
		dApart );
}

/// A match has one row for all of them.
TEST ( SearchText, TellsWhichSorterNeedsASearchOfItsOwn )
{
	const auto fnSelect = [] ( CVexQuery tQuery, const char * sExpr, const char * sAlias )
	{
		tQuery.m_dItems.Add ( Item ( sExpr, sAlias ) );
		return tQuery;
	};
	std::set<std::string> dApart;
	EXPECT_LT ( 150,
		CompareAtOnce (
			{ Sorted ( VEX_SORT_EXTENDED, "gid desc" ), Sorted ( VEX_SORT_EXTENDED, "name asc" ),
				Sorted ( VEX_SORT_EXTENDED, "name asc, j.kind desc, j.n asc, price*2 desc" ),
				Sorted ( VEX_SORT_EXPR, "price" ), fnSelect ( Sorted ( VEX_SORT_EXTENDED, "id asc" ), "gid*3", "y" ),
				fnSelect ( Sorted ( VEX_SORT_EXTENDED, "gid asc" ), "gid*3", "gid" ),
				Grouped ( {}, "gid", "@groupby asc" ), Grouped ( {}, "j.kind", "@groupbystr asc" ),
				Grouped ( {}, "j.tags", "@count desc, @groupby asc" ),
				Grouped ( {}, "cats", "@distinct desc, @groupby asc", 2, "name" ),
				fnSelect ( Grouped ( {}, "gid", "@groupby asc" ), "gid*2", "y" ),
				fnSelect ( Grouped ( {}, "y", "@groupby asc" ), "gid*2", "y" ),
				fnSelect ( Grouped ( {}, "p", "@count desc, id asc" ), "SUBSTRING_INDEX(name,'-',1)", "p" ) },
			{}, {}, dApart ) );
	// the same name for other values
	const CVexQuery tAll = Sorted ( VEX_SORT_EXTENDED, "id asc" );
	EXPECT_EQ (
		8, CompareAtOnce ( { fnSelect ( tAll, "if(now()>5,gid,0)", "v" ), fnSelect ( tAll, "if(now()>5,id,0)", "v" ),
							   Grouped ( { Item ( "gid", "v", VEX_AGGR_SUM ) }, "gid", "@groupby asc" ),
							   Grouped ( { Item ( "gid", "v", VEX_AGGR_AVG ) }, "gid", "@groupby asc" ) },
			   {}, { "v" }, dApart ) );
	const std::string sOwn = "': it needs a search of its own";
	EXPECT_EQ ( ( std::set<std::string>{ "'gid" + sOwn, "'name" + sOwn, "'p" + sOwn, "'price" + sOwn, "'price*2" + sOwn,
					"'v" + sOwn, "'y" + sOwn } ),
		dApart );
}

TEST ( SearchText, KnowsOnlyItsOwnColumnsInConditions )
{
	IndexedDocuments_c tDocuments;
	CVexQuery tOwn = Sorted ( VEX_SORT_EXTENDED, "id asc" );
	CVexFilterSettings & tFilter = tOwn.m_dFilters.Add ();
	tFilter.m_sAttrName = "y";
	tFilter.m_dValues.Add ( 2 );
	CVexQuery tOther = Grouped ( { Item ( "gid*2", "y" ) }, "y", "@groupby asc" );
	const std::string sError = "no such filter attribute 'y'";
	EXPECT_EQ ( sError, tDocuments.Search ( tOwn ) );
	EXPECT_EQ ( sError, tDocuments.SearchAtOnce ( { tOwn, tOther }, {} ).m_sError );
	tOwn.m_dItems = tOther.m_dItems;
	const auto tAtOnce = tDocuments.SearchAtOnce ( { tOwn, tOther }, {} );
	EXPECT_EQ ( ( std::vector<std::string>{ "1 3 5", "1" } ), tAtOnce.m_dFound ) << tAtOnce.m_sError;
}

TEST ( SearchText, HandsRankingFactorsToPlugins )
{
	TestFolder_c tFolder;
	vexPluginInit ( tFolder.Folder ().c_str () );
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
	tQuery.m_iMaxMatches = 2;
	CVexQueryItem & tItem = tQuery.m_dItems.Add ();
	tItem.m_sExpr = "own(packedfactors())";
	tItem.m_sAlias = "f";
	EXPECT_EQ ( "1:295/295,1/1,1 2:295/295,1/1,1", tDocuments.Search ( tQuery, { "f" } ) );
}
