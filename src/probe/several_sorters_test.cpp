// One search fills several sorters, as for a page with a list and its facets. Each must find what it finds alone.

#include "probe/engine.h"
#include "probe/result_json.h"
#include "probe/search_query.h"
#include "probe/test_probe.h"
#include "query/fulltext/query_parser.h"
#include "query/select_list.h"
#include "sort/sorter_factory.h"

#include <deque>
#include <gtest/gtest.h>
#include <random>
#include <set>

namespace
{
using Texts_t = std::vector<std::string>;

/// What the sorter of each request finds, or the error alone. Words and conditions are those of the first.
Texts_t Search ( const CVexIndex & tIndex, const Texts_t & dRequests )
{
	// Shared by the sorters and declared before them, so it is destroyed after them.
	CVexSchema tSchema;
	const KillListVector dNoKillList;
	CVexMultiQueryArgs tArgs ( dNoKillList, 1 );
	tArgs.m_iSchemaVersion = tIndex.CopySchema ( RowsOf_e::MATCHES, tSchema );
	const std::unique_ptr<QueryParser_i> pParser ( vexCreatePlainQueryParser () );
	// A deque does not move its elements when it grows at the end, so the queries that earlier
	// sorters were created from keep their addresses.
	std::deque<SearchQuery_t> dSearches;
	std::vector<std::unique_ptr<IVexMatchSorter>> dSorters;
	// The engine takes a plain array of pointers; dSorters keeps the ownership.
	std::vector<IVexMatchSorter *> dBorrowed;
	for ( const std::string & sRequest : dRequests )
	{
		CVexString sError;
		const JsonObj_c tJson ( sRequest.c_str () );
		Request_c tRequest ( tJson.GetRoot () );
		CVexQuery & tQuery = dSearches.emplace_back ( tRequest ).m_tQuery;
		tQuery.m_pQueryParser = pParser.get ();
		EXPECT_TRUE ( tRequest.Finish ( sError ) && ParseSelectList ( sError, tQuery ) ) << sError.scstr () << sRequest;
		VexQueueSettings_t tSettings ( tQuery, tSchema, sError );
		dBorrowed.push_back ( dSorters.emplace_back ( vexCreateQueue ( tSettings ) ).get () );
		// The error alone is returned, so the result has one element instead of one for each
		// request.
		if ( !dBorrowed.back () )
			return { sError.scstr () };
		// The engine gets one set of flags for the whole call, so it has to cover what each sorter
		// needs.
		tArgs.m_uPackedFactorFlags |= tSettings.m_uPackedFactorFlags;
	}
	CVexQueryResult tResult;
	if ( !tIndex.MultiQuery ( &dSearches[0].m_tQuery, &tResult, int ( dBorrowed.size () ), dBorrowed.data (), tArgs ) )
		return { tResult.m_sError.scstr () };
	Texts_t dFound;
	for ( IVexMatchSorter * pSorter : dBorrowed )
	{
		// The total comes first and each row follows on a line of its own. Compare relies on this:
		// a newline means that at least one row was found.
		std::string & sFound = dFound.emplace_back ( std::to_string ( pSorter->GetTotalCount () ) );
		// A result for each sorter, as their select lists and thus their schemas differ.
		CVexQueryResult tEach;
		tEach.m_tSchema = *pSorter->GetSchema ();
		vexFlattenQueue ( pSorter, &tEach, 0 );
		for ( const CVexMatch & tMatch : tEach.m_dMatches )
			sFound += "\n" + std::string ( MatchToJson ( tMatch, tEach.m_tSchema ).AsString ().cstr () );
	}
	return dFound;
}

/// What the requests for an index are made of.
struct Choices_t
{
	Texts_t m_dQueries;
	Texts_t m_dColumns; ///< for orders and groups
	Texts_t m_dLists;	///< for groups
	/// Expressions and their names, which some share.
	std::vector<std::pair<std::string, std::string>> m_dComputed;
	// One entry may add several columns, and the later ones may use the names of the earlier ones.
	Texts_t m_dAggregates;
};

// Draws random sets of sorters and compares what they find in one search with what each finds in a
// search of its own. The index and the choices are only borrowed and must outlive the object.
class RandomSearches_c
{
public:
	RandomSearches_c ( const CVexIndex & tIndex, const Choices_t & tChoices )
		: m_tIndex ( tIndex ), m_tChoices ( tChoices )
	{
	}

	/// Returns how many sorters have found something.
	int Compare ()
	{
		// The requests are put together as text: this part opens the object and MakeSorter closes
		// it.
		const std::string sQuery = R"({"query":")" + Pick ( m_tChoices.m_dQueries ) + R"(",)";
		// The rest of a filter after its attribute. With 5 drawn and the attribute gid, fnFilter
		// gives "filters":[{"attr":"gid","range":[5,null]}] and a comma.
		const std::string sRange = R"(","range":[)" + std::to_string ( m_tRandom () % 12 ) + ",null]}],";
		Texts_t dTogether, dAlone;
		std::string sColumn, sName; // of the condition: only the first knows the name
		for ( uint32_t i = 0, uSorters = 1 + m_tRandom () % 6; i < uSorters; i++ )
		{
			const std::string sSorter = MakeSorter ( i ? nullptr : &sColumn, i ? nullptr : &sName );
			const auto fnFilter = [&] ( const std::string & sAttr )
			{ return sAttr.empty () ? "" : R"("filters":[{"attr":")" + sAttr + sRange; };
			// In the common search only the first request carries the condition, because its query
			// is the one that is run.
			dTogether.push_back ( sQuery + ( i ? "" : fnFilter ( sName ) ) + sSorter );
			// Alone, every request needs the condition itself. The others get the expression in
			// place of the name: if the first sorter calls gid*3 y, another may use y for gid+1,
			// and a filter on y would then mean something else.
			dAlone.push_back ( sQuery + fnFilter ( i ? sColumn : sName ) + sSorter );
		}
		const Texts_t dFound = Search ( m_tIndex, dTogether );
		// A failed search returns just its error, so the sizes differ as soon as there are several
		// sorters, and the message shows that error.
		EXPECT_EQ ( dTogether.size (), dFound.size () ) << dFound[0];
		int iFound = 0;
		// Limited by the shorter list, as dFound may hold only an error.
		for ( size_t i = 0; i < std::min ( dFound.size (), dAlone.size () ); i++ )
		{
			EXPECT_TRUE ( Search ( m_tIndex, { dAlone[i] } )[0] == dFound[i] ) << dTogether[0] << "\n" << dAlone[i];
			iFound += dFound[i].find ( '\n' ) != std::string::npos;
		}
		return iFound;
	}

private:
	const CVexIndex & m_tIndex;
	const Choices_t & m_tChoices;
	// A fixed seed, so a failure comes back with the same requests in the next run.
	std::mt19937 m_tRandom{ 68 };

	// The list must not be empty, as the remainder by zero is undefined. Lists that may be empty,
	// such as m_dLists, are therefore first joined to others.
	const std::string & Pick ( const Texts_t & dTexts ) { return dTexts[m_tRandom () % dTexts.size ()]; }

	// Returns the rest of a request, from the select list to the closing brace. The pointers are
	// null for all sorters but the first; there they receive an expression and its name for the
	// condition, or stay empty if none is chosen.
	std::string MakeSorter ( std::string * pColumn, std::string * pName )
	{
		std::string sSelect = "id";
		std::set<std::string> dNames;
		Texts_t dKeys = m_tChoices.m_dColumns;
		// Starts at one of the first four expressions and moves on by one to five, so a start of 2
		// and steps of 3 and 5 look at 2, 5 and 10.
		for ( size_t i = m_tRandom () % 4; i < m_tChoices.m_dComputed.size (); i += 1 + m_tRandom () % 5 )
		{
			const auto & [sExpr, sName] = m_tChoices.m_dComputed[i];
			// Several expressions share a name, and one select list takes only the first of them.
			if ( !dNames.insert ( sName ).second )
				continue;
			sSelect += ", " + sExpr + " as " + sName;
			dKeys.push_back ( sName );
			// a number whose expression says the same beside other names
			if ( pName && m_tRandom () % 3 == 0 && sExpr.find_first_of ( "'_-" ) == std::string::npos )
			{
				*pColumn = sExpr;
				*pName = sName;
			}
		}
		const bool bGroup = m_tRandom () % 2;
		if ( bGroup && m_tRandom () % 2 )
			sSelect += ", " + Pick ( m_tChoices.m_dAggregates );
		// A queue of 5 overflows easily, while 500 holds all of the 200 documents of the test that
		// uses this class.
		std::string sSorter = R"("select":")" + sSelect + R"(","max_matches":)" + ( m_tRandom () % 2 ? "5" : "500" ) +
							  R"(,"sort":")" + Pick ( dKeys ) + " desc, " + Pick ( dKeys ) + R"( asc")";
		if ( bGroup )
		{
			// The id at the end settles ties, so the order of groups does not depend on how the
			// rows arrived.
			sSorter += R"(,"group_sort":"@count desc, )" + Pick ( dKeys ) + R"( asc, id asc")";
			// Added only after the sort keys have been drawn, so a list can be grouped by but
			// never sorted by.
			dKeys.insert ( dKeys.end (), m_tChoices.m_dLists.begin (), m_tChoices.m_dLists.end () );
			const std::string & sGroup = Pick ( dKeys );
			const bool bSeveral = m_tRandom () % 4 == 0 && sGroup[0] != 'j'; // not of values of JSON
			// The quote that ends the group's name is part of both endings, as in
			// "group":"gid","group_n":2 and "group":"gid".
			sSorter += R"(,"group":")" + sGroup + ( bSeveral ? R"(","group_n":2)" : "\"" );
		}
		return sSorter + "}";
	}
};

/// The same documents in three indexes, and stored queries.
void Build ( const TestProbe_c & tProbe, int iDocs, const Texts_t & dTitles )
{
	const auto fnSource = [] ( const char * sName, const char * sCommand, const char * sMore )
	{
		return "source " + std::string ( sName ) + " {\ntype = tsvpipe\ntsvpipe_command = " + sCommand +
			   " docs.tsv\ntsvpipe_field = title\ntsvpipe_attr_uint = gid\ntsvpipe_attr_uint = "
			   "size\ntsvpipe_attr_float = price\n" +
			   sMore + "}\n";
	};
	std::string sConfig =
		fnSource ( "all", "cat", "tsvpipe_attr_string = name\ntsvpipe_attr_json = j\ntsvpipe_attr_multi = tags\n" ) +
		fnSource ( "numbers", "cut -f 1-5", "" );
	const std::string sPath = "path = " + tProbe.Folder () + "/";
	// The plain index has all columns. The inline one uses the source that cuts the file down to
	// its first five: id, title, gid, size and price.
	sConfig += "index plain {\nsource = all\n" + sPath + "plain\n}\n";
	sConfig += "index inline {\nsource = numbers\ndocinfo = inline\n" + sPath + "inline\n}\n";
	sConfig +=
		"index live {\ntype = rt\nrt_field = title\nrt_attr_uint = gid\nrt_attr_uint = size\nrt_attr_float = price\n"
		"rt_attr_string = name\nrt_attr_multi = tags\nrt_attr_json = j\n" +
		sPath + "live\n}\n";
	sConfig += "index stored {\ntype = percolate\nrt_field = title\n" + sPath + "stored\n}\n";
	std::string sRows, sRequests;
	std::mt19937 tRandom ( 4 );
	for ( int i = 1; i <= iDocs; i++ )
	{
		const std::string sID = std::to_string ( i );
		const std::string & sTitle = dTitles[tRandom () % dTitles.size ()];
		const std::string sGid = std::to_string ( tRandom () % 7 );
		const std::string sSize = std::to_string ( tRandom () % 4 );
		const std::string sPrice = std::to_string ( tRandom () % 9 ) + ".5";
		const std::string sName = std::array{ "ann lee", "bob", "ann", "", "zoe lee" }[tRandom () % 5];
		// The same text serves as a field of the table and, between brackets, as a JSON array, so
		// an empty one becomes [].
		const std::string sTags = std::array{ "", "3", "3,5", "8" }[tRandom () % 4];
		const std::string sJson = R"({"a":)" + std::to_string ( tRandom () % 5 ) + R"(,"s":"x)" + sGid + "\"}";
		// The order has to match the attributes in the configuration, with the tags last and
		// without a tab after them.
		for ( const std::string & sValue : { sID, sTitle, sGid, sSize, sPrice, sName, sJson } )
			sRows += sValue + "\t";
		sRows += sTags + "\n";
		sRequests += R"({"do":"insert","index":"live","doc":{"id":)" + sID + R"(,"title":")" + sTitle + R"(","gid":)" +
					 sGid + R"(,"size":)" + sSize + R"(,"price":)" + sPrice + R"(,"name":")" + sName + R"(","tags":[)" +
					 sTags + R"(],"j":)" + sJson + "}}\n";
		// Small commits spread the documents of the live index over many transactions.
		if ( i % 9 == 0 )
			sRequests += R"({"do":"commit","index":"live"})"
						 "\n";
		// With 200 documents this happens after 50 and after 100, so the later half is added after
		// the last chunk.
		if ( i == iDocs / 4 || i == iDocs / 2 )
			sRequests += R"({"do":"chunk","index":"live"})"
						 "\n";
		// Needed because the count need not be a multiple of 9: of 200 documents the last two
		// would otherwise stay uncommitted.
		if ( i == iDocs )
			sRequests += R"({"do":"commit","index":"live"})"
						 "\n";
		// Every title is also stored as a query, so this index has as many rows as the others.
		sRequests += R"({"do":"store","index":"stored","query":")" + sTitle + R"(","tags":")" + sName + "\"}\n";
	}
	tProbe.Write ( "x.conf", sConfig );
	tProbe.Write ( "docs.tsv", sRows );
	// A failed ASSERT only leaves Build, so the tests call it within ASSERT_NO_FATAL_FAILURE to
	// stop as well.
	ASSERT_EQ ( "[0] ", tProbe.Index ( "plain" ) );
	ASSERT_EQ ( "[0] WARNING: docinfo=inline is deprecated, use ondisk_attrs=1 instead\n", tProbe.Index ( "inline" ) );
	ASSERT_EQ ( std::string::npos, tProbe.Ask ( sRequests ).find ( "error" ) );
}
} // namespace

TEST ( SeveralSorters, FindWhatEachFindsAlone )
{
	const TestProbe_c tProbe;
	// The repeated title is drawn about twice as often as the other.
	ASSERT_NO_FATAL_FAILURE ( Build ( tProbe, 200, { "red", "red fox", "red fox" } ) );
	CVexConfigParser tParser;
	ASSERT_TRUE ( tParser.Parse ( tProbe.Path ( "x.conf" ).cstr () ) );
	Engine_c tEngine ( tParser.m_tConfig, tProbe.Path ( "x.conf" ).cstr () );

	// The names y and p stand for two expressions each, r and q name the same one, and size hides
	// a column, so sorters of one search can disagree about a name or share a value.
	const Choices_t tDocuments{ { "", "red", "fox", "red fox" }, { "gid", "size", "price", "name", "j.a", "j.s" },
		{ "tags" },
		{ { "gid*3", "y" }, { "gid+1", "y" }, { "price*2", "p" }, { "weight()+gid", "w" },
			{ "substring_index(name,' ',1)", "n" }, { "9-size", "size" }, { "regex(name,'lee')", "r" },
			{ "regex(name,'lee')", "q" }, { "length(tags)", "l" }, { "integer(j.a)", "a" }, { "to_string(gid)", "p" } },
		{ "sum(price) as s, s*2 as t", "avg(price) as s, s*2 as t", "max(gid) as s", "group_concat(gid) as s",
			"count(*)" } };
	// Only what the inline index has: no strings, no JSON and no lists.
	const Choices_t tNumbers{ { "red", "fox", "red fox" }, { "gid", "size", "price" }, {},
		{ { "gid*3", "y" }, { "gid+1", "y" }, { "price*2", "p" }, { "weight()+gid", "w" }, { "gid%3", "z" },
			{ "to_string(gid)", "p" }, { "gid*3", "q" } },
		{ "sum(price) as s, s*2 as t", "avg(price) as s, s*2 as t", "max(gid) as s", "count(*)" } };
	const Choices_t tStored{ { "" }, { "query", "tags" }, {},
		{ { "id*2", "y" }, { "id%5", "y" }, { "id%3", "z" }, { "substring_index(tags,' ',1)", "n" }, { "id%5", "q" },
			{ "regex(query,'fox')", "r" } },
		{ "sum(id) as s, s*2 as t", "avg(id) as s", "count(*)" } };

	for ( const auto & [sIndex, pChoices] : std::initializer_list<std::pair<const char *, const Choices_t *>>{
			  { "plain", &tDocuments }, { "inline", &tNumbers }, { "live", &tDocuments }, { "stored", &tStored } } )
	{
		CVexString sError;
		const ServedIndex_t * pServed = tEngine.Open ( sIndex, sError );
		ASSERT_TRUE ( pServed ) << sError.scstr ();
		// A new object starts from the same seed, so each index gets its own repeatable sequence.
		RandomSearches_c tSearches ( *pServed->m_pIndex, *pChoices );
		int iFound = 0;
		// Stops after the first search that differs, as the message already holds the requests
		// needed to repeat it.
		for ( int i = 0; i < 300 && !testing::Test::HasFailure (); i++ )
			iFound += tSearches.Compare ();
		// Two empty results are equal as well, so this makes sure that enough sorters had rows to
		// compare. 300 searches have one to six sorters each, about 1050 on average.
		EXPECT_LT ( 700, iFound ) << sIndex;
	}

	CVexString sError;
	const ServedIndex_t * pPlain = tEngine.Open ( "plain", sError );
	// The query of the first sorter runs for both, and it has no override for gid, so the second
	// sorter must be refused and not be given the stored values.
	EXPECT_EQ ( Texts_t{ "attribute override: the query of the first sorter lacks that of 'gid'" },
		Search ( *pPlain->m_pIndex, { "{}", R"({"overrides":[{"attr":"gid","values":{"4":9}}]})" } ) );
}

/// Of what one sorter alone would only count nobody reads the words, and its rows come in another order.
TEST ( SeveralSorters, SeeTheSameWeights )
{
	const TestProbe_c tProbe;
	ASSERT_NO_FATAL_FAILURE ( Build ( tProbe, 12000,
		{ "red", "fox red", "red fox", "old red fox", "owl red red old fox", "owl", "old owl", "fox old red owl" } ) );
	CVexConfigParser tParser;
	ASSERT_TRUE ( tParser.Parse ( tProbe.Path ( "x.conf" ).cstr () ) );
	Engine_c tEngine ( tParser.m_tConfig, tProbe.Path ( "x.conf" ).cstr () );
	for ( const char * sIndex : { "plain", "inline", "live" } )
	{
		CVexString sError;
		const ServedIndex_t * pServed = tEngine.Open ( sIndex, sError );
		ASSERT_TRUE ( pServed ) << sError.scstr ();
		// The phrase is escaped twice, once for C++ and once for JSON, so the query parser sees
		// red -"old red". Eight queries, four orders and four endings make 128 requests for each
		// index.
		for ( const char * sQuery : { "red | fox", "red fox", "red MAYBE (fox | owl)", "(red | owl) (old | fox)",
				  "red -owl", "red -\\\"old red\\\"", "red | fox | old | owl", "@title red old" } )
			for ( const char * sSort : { "gid desc", "id desc", "size asc, price desc", "gid desc, @weight asc" } )
				for ( const char * sMore :
					{ R"(,"max_matches":5)", R"(,"max_matches":200)",
						R"(,"max_matches":50,"select":"*, weight()*2 as w","filters":[{"attr":"size","range":[1,3]}])",
						R"(,"max_matches":50,"filters":[{"attr":"@weight","range":[1600,null]}])" } )
				{
					const std::string sRequest =
						R"({"query":")" + std::string ( sQuery ) + R"(","sort":")" + sSort + "\"" + sMore + "}";
					// The same request is given twice to get two sorters into one search; the
					// first must find what a single one finds, including weights, total and order.
					EXPECT_EQ ( Search ( *pServed->m_pIndex, { sRequest, sRequest } )[0],
						Search ( *pServed->m_pIndex, { sRequest } )[0] )
						<< sIndex << " " << sRequest;
				}
	}
}
