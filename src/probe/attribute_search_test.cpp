// Whole searches by attributes: conditions of every kind, and columns that are computed for conditions, order and
// result.

#include "base/json/json_object.h"
#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <sstream>

namespace
{
/// Over the index "i".
struct AttributeSearch_t
{
	const char * m_sRequest; ///< more fields of the search
	const char * m_sFound; ///< ids; each with the columns "a", "b", "@groupby" and "@distinct" where there are such; or
						   ///< the error
};

// Joins the matches with spaces, and each id with its columns by colons. Only columns that the
// answer has are added, so the places are not fixed: "1:1:3" is id, "@groupby" and "@distinct"
// where neither "a" nor "b" was selected. Texts keep their JSON quotes.
std::string Found ( const JsonObj_c & tAnswer )
{
	if ( tAnswer.HasItem ( "error" ) )
		return tAnswer.GetItem ( "error" ).SzVal ();
	const JsonObj_c tMatches = tAnswer.GetItem ( "matches" );
	std::string sFound;
	for ( int i = 0; i < tMatches.Size (); i++ )
	{
		sFound += ( i ? " " : "" ) + std::to_string ( tMatches[i].GetItem ( "id" ).IntVal () );
		for ( const char * sColumn : { "a", "b", "@groupby", "@distinct" } )
			if ( tMatches[i].HasItem ( sColumn ) )
				sFound += std::string ( ":" ) + tMatches[i].GetItem ( sColumn ).AsString ().scstr ();
	}
	return sFound;
}

// Sends the requests in one go, a line each, and reads the answers back by lines in the same
// order. EXPECT_EQ goes on after a mismatch, so one wrong case doesn't hide the others.
template <size_t CASES> void CheckSearches ( const TestProbe_c & tProbe, const AttributeSearch_t ( &dCases )[CASES] )
{
	std::string sRequests;
	// The comma before the further fields means that m_sRequest must not be empty.
	for ( const AttributeSearch_t & tCase : dCases )
		sRequests += R"({"do":"search","index":"i",)" + std::string ( tCase.m_sRequest ) + "}\n";
	std::istringstream tAnswers ( tProbe.Ask ( sRequests ) );
	for ( const AttributeSearch_t & tCase : dCases )
	{
		std::string sAnswer;
		std::getline ( tAnswers, sAnswer );
		EXPECT_EQ ( tCase.m_sFound, Found ( JsonObj_c ( sAnswer.c_str () ) ) ) << tCase.m_sRequest;
	}
}
} // namespace

// Document 2 has an empty text, an empty list and an empty JSON array, document 3 has JSON without
// "p" or "a", and the JSON of document 4 is itself an array, so missing and empty values meet
// conditions, orders and groups. The last gid makes sums leave 32 bits: 10 + 20 + 30 + 4294967295
// = 4294967355.
TEST ( AttributeSearch, FiltersAndComputes )
{
	// The 20.9 within JSON shows how numbers compare: the range 0 to 20 and the value 20 miss it,
	// the range 20 to 30 finds it, and bigint() cuts it to 20. In a tree, nodes name others by
	// number: 3 is "0 or 1", and 4 is "3 and 2". The gid 10 gives document 1, the price gives 3
	// and 4, and the id range drops 4. A node that names itself is malformed.
	const AttributeSearch_t dCases[] = {
		// texts
		{ R"("filters":[{"attr":"tag","string":"ALPHA"}])", "1" },
		{ R"("filters":[{"attr":"tag","string":"ALPHA","exclude":true}])", "2 3 4" },
		{ R"("filters":[{"attr":"tag","string":"ALPHA"}],"collation":"binary")", "" },
		{ R"("filters":[{"attr":"tag","strings":["alpha","A.B.C"]}])", "1 3" },
		{ R"("filters":[{"attr":"tag","strings":["b","up"],"mva":"any"}])", "3 4" },
		{ R"("filters":[{"attr":"tag","strings":["b","a"],"mva":"all"}])", "3" },
		{ R"("filters":[{"attr":"tag","null":true}])", "2" },
		{ R"("filters":[{"attr":"tag","null":false}])", "1 3 4" },
		// values within JSON, and lists
		{ R"("filters":[{"attr":"j.p","null":true}])", "3 4" },
		{ R"("filters":[{"attr":"j.p","null":false}])", "1 2" },
		{ R"("filters":[{"attr":"j.p","range":[0,15],"exclude":true}])", "2" },
		{ R"("filters":[{"attr":"j.p","range":[0,20]}])", "1" },
		{ R"("filters":[{"attr":"j.p","range":[20,30]}])", "2" },
		{ R"("filters":[{"attr":"j.p","values":[12,20]}])", "1" },
		{ R"("filters":[{"attr":"j.p>20","expr":true}])", "2" },
		{ R"("filters":[{"attr":"j.p=20","expr":true}])", "" },
		{ R"-("filters":[{"attr":"bigint(j.p)","range":[20,20]}])-", "2" },
		{ R"("filters":[{"attr":"cats","values":[3,5,9],"mva":"all"}])", "1 3" },
		{ R"("filters":[{"attr":"cats","range":[0,9],"mva":"all"}])", "1 3" },
		// numbers
		{ R"("filters":[{"attr":"price","values":[9]}])", "4" },
		{ R"("filters":[{"attr":"price","values":[1,9]}])", "unsupported filter type 'intvalues' on float column" },
		{ R"("filters":[{"attr":"gid","values":[]}])", "" },
		{ R"("filters":[{"attr":"@id","range":[null,2]}])", "1 2" },
		{ R"("select":"id, price*1e20 AS x","filters":[{"attr":"x","range":[3,null]}])", "1 2 3 4" },
		{ R"("overrides":[{"attr":"gid","values":{"1":100}}],"filters":[{"attr":"gid","range":[100,100]}])", "1" },
		{ R"("overrides":[{"attr":"tag","values":{"1":4000000000}}])", "attribute override: 'tag' is no number" },
		// trees
		{ R"("filters":[{"attr":"gid","values":[10]},{"attr":"price","range":[9,10]},{"attr":"@id","range":[0,3]}],)"
		  R"("tree":[{"filter":0},{"filter":1},{"filter":2},{"left":0,"right":1,"or":true},{"left":3,"right":2}])",
			"1 3" },
		{ R"("filters":[{"attr":"gid","values":[10]}],"tree":[{"left":0,"right":0}])", "malformed filter tree" },
		// what is computed in time for a condition
		{ R"("query":"red","ranker":"none","filters":[{"attr":"weight()*2","range":[2,2]}])", "1 2" },
		{ R"("query":"red","ranker":"none","select":"id, weight()*2 AS x","filters":[{"attr":"x+1","range":[3,3]}])",
			"1 2" },
		{ R"("select":"id, weight()+id AS x","filters":[{"attr":"x*2","range":[6,8]}])", "2 3" },
		{ R"("select":"*, weight()+id AS v","filters":[{"attr":"v","range":[3,3]}])", "2" },
		{ R"("select":"*, weight() AS v","filters":[{"attr":"v","range":[3,3]}])", "1 2 3 4" },
		{ R"("query":"red","ranker":"expr","ranker_expr":"bm25","select":"id, bm25f(1.2,0.75) AS v",)"
		  R"("filters":[{"attr":"v","float_range":[0.1,9]}])",
			"1 2" },
		{ R"("select":"id, price*2 AS x","filters":[{"attr":"x+1","range":[4,6]}])", "1 2" },
		{ R"("select":"id, j.p AS x","filters":[{"attr":"x+1","range":[10,14]}])", "1" },
		{ R"("select":"id, j.p AS x","filters":[{"attr":"x","expr":true}])", "1 2" },
		{ R"("select":"id, gid*2 AS x, gid*3 AS y","filters":[{"attr":"x+y","range":[50,100]}])", "1 2" },
		{ R"("select":"id, j.p AS x, x AS y","filters":[{"attr":"y","range":[0,15]}])", "1" },
		{ R"("select":"max(gid) AS m","filters":[{"attr":"m+1","range":[0,25]}])",
			"unsupported filter 'm+1' on aggregate column" },
		{ R"("select":"sum(gid) AS s, s*2 AS z, z+1 AS y","filters":[{"attr":"y","range":[0,25]}])",
			"unsupported filter 'y' on aggregate column" },
		{ R"("select":"sum(gid) AS s, s*2 AS z, max(z) AS m","group":"gid")",
			"can not aggregate 'z', which is computed from whole groups" },
		{ R"("select":"sum(gid) AS s, s*2 AS z","group":"gid","distinct":"z")",
			"can not count the values of 'z', which is computed from whole groups" },
		{ R"("query":"red","select":"packedfactors() AS f","sort":"f asc")", "order by ranking factors is undefined" },
		// orders by values within JSON
		{ R"-("sort":"(j.p) desc")-", "2 1 3 4" },
		{ R"-("sort":"j.a[length(cats)] desc")-", "1 2 3 4" },
		{ R"-("query":"fox|dog","sort":"((j.a[length(cats)])) desc")-", "1 2 3 4" },
		// groups
		{ R"-("group":"j.a[least(cats)-2]","group_sort":"@count asc","select":"id")-", "1:-5808614047758576592 2:0" },
		{ R"-("group":"j.a[least(cats)-2],j.p","group_func":6,"group_sort":"@id asc","select":"id")-",
			"1:-8240983235300778516 2:3096829924998577169 3:-3750763034362895579" },
		{ R"("select":"(price-2)*0 AS x","group":"x","distinct":"x")", "1:0:1" },
		{ R"("select":"count(*), j.a AS t","distinct":"t")", "1:1:3" },
		{ R"-("select":"count(*)","distinct":"cats")-", "1:1:4" },
		{ R"-("select":"count(*)","distinct":"j")-", "1:1:4" },
		{ R"("select":"sum(gid) AS a, sum(10-gid) AS b")", "1:4294967355:-4294967315:1" },
		{ R"("select":"gid-11 AS x, sum(x) AS a","filters":[{"attr":"gid","range":[0,30]}])", "1:27:1" },
		// columns
		{ R"("select":"to_string(gid) AS a, crc32(a) AS b","limit":1)", R"(1:"10":2707236321)" },
		{ R"("select":"in(tag,'','alpha') AS a")", "1:1 2:1 3:0 4:0" },
		{ R"("select":"interval(price,2,9) AS a, greatest(cats) AS b")", "1:0:5 2:1:0 3:2:9 4:2:10" },
		{ R"("select":"double(j.p)*2 AS a, substring_index(tag,'.',-2) AS b")",
			R"(1:24:"alpha" 2:41.8:"" 3:0:"b.c" 4:0:"7 up")" },
		{ R"("select":"price*2 AS a, a+1 AS b, 5 AS gid","sort":"b desc")", "3:19:20 4:18:19 2:5:6 1:3:4" },
	};
	TestProbe_c tProbe;
	tProbe.Write ( "s.tsv",
		"1\tred fox\t10\t1.5\t3,5\talpha\t{\"p\":12,\"a\":[1,5,3],\"s\":\"Red\"}\n"
		"2\tred dog\t20\t2.5\t\t\t{\"p\":20.9,\"a\":[]}\n3\tblue fox\t30\t9.5\t9\ta.b.c\t{\"q\":1}\n"
		"4\told dog\t4294967295\t9\t1,10\t7 up\t[1,2]\n" );
	tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid\ntsvpipe_attr_float = price\n"
					   "tsvpipe_attr_multi = cats\ntsvpipe_attr_string = tag\ntsvpipe_attr_json = j" );
	ASSERT_EQ ( "[0] ", tProbe.Index () );
	// Among the groups, "j.a[least(cats)-2]" reads element 3 - 2 = 1 of [1,5,3] for document 1,
	// which is 5; the others have no such value and share the key 0. "(price-2)*0" gives -0.0 for
	// the price 1.5 and 0.0 for 2.5, yet both belong to one group with one distinct value.
	CheckSearches ( tProbe, dCases );
}

/// What a column depends on is known from the one before it. Found out anew each time, this would take for ever.
TEST ( AttributeSearch, ComputesChainsOfColumns )
{
	TestProbe_c tProbe;
	tProbe.Write ( "s.tsv", "1\tred\t5\n2\tred\t7\n" );
	tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid" );
	ASSERT_EQ ( "[0] ", tProbe.Index () );
	// The JSON string stays open here; the two requests below close it after their last column.
	std::string sSelect = R"("select":"gid as c0)";
	// Each new column is the one before minus itself plus gid, so c1 to c60 equal gid. Each names
	// its predecessor twice: following the names afresh would double the work with each step, up
	// to 2^60 for c60.
	for ( int i = 0; i < 60; i++ )
	{
		const std::string sColumn = "c" + std::to_string ( i );
		sSelect += ", " + sColumn + "-" + sColumn + "+gid as c" + std::to_string ( i + 1 );
	}
	const std::string sGroups = sSelect + R"(, c60*2 as a","group":"gid","sort":"c60 desc")";
	const std::string sCondition = sSelect + R"(","filters":[{"attr":"c60","range":[7,9]}])";
	// Document 2 has gid 7, so it comes first with a = 14 and the key 7, and it alone meets the
	// range 7 to 9. The cases hold bare pointers into the two strings, which must outlive them.
	const AttributeSearch_t dCases[] = { { sGroups.c_str (), "2:14:7 1:10:5" }, { sCondition.c_str (), "2" } };
	CheckSearches ( tProbe, dCases );
}

/// Results of several servers are merged by these keys.
TEST ( AttributeSearch, GroupsByValuesWithinJson )
{
	// A number 5 and a list [5] get different keys. Document 1 has the key that the first test
	// also expects for a 5 within JSON; the lists of 2 and 3 go by the values in them, so both
	// belong to group 5. The repeated 5 in document 3 makes no further group.
	const AttributeSearch_t dCases[] = { { R"("group":"j.v","group_sort":"id asc","select":"id")",
		"1:-5808614047758576592 2:5 4:-3767978131740507390" } };
	TestProbe_c tProbe;
	tProbe.Write ( "s.tsv", "1\tx\t{\"v\":5}\n2\tx\t{\"v\":[5]}\n3\tx\t{\"v\":[5,5]}\n4\tx\t{\"v\":0.1}\n" );
	tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_json = j" );
	ASSERT_EQ ( "[0] ", tProbe.Index () );
	CheckSearches ( tProbe, dCases );
}

/// Times stand in texts and JSON too, and computed ones are floats.
TEST ( AttributeSearch, ReadsTimesOfAnyType )
{
	// Document 4 holds "red" twice and document 5 three times. Ages of 10000, 20000 and 30000
	// seconds count as one, so 4 leads these by weight and 3 comes before 2 as the newer; 1 is
	// younger, and 5 comes last despite its weight. A timestamp, a text, a JSON value and a
	// computed float have to give the same order.
	const AttributeSearch_t dCases[] = {
		// the newest first; of one age the heaviest, then the newest
		{ R"("query":"red","ranker":"wordcount","sort_mode":3,"sort_by":"ts")", "1 4 3 2 5" },
		{ R"("query":"red","ranker":"wordcount","sort_mode":3,"sort_by":"tag")", "1 4 3 2 5" },
		{ R"("query":"red","ranker":"wordcount","sort_mode":3,"sort_by":"t","select":"j.t as t")", "1 4 3 2 5" },
		{ R"("query":"red","ranker":"wordcount","sort_mode":3,"sort_by":"t","select":"ts+0.5 as t","sort_method":"kbuffer")",
			"1 4 3 2 5" },
		// 5 is of the first day of all
		{ R"("group":"ts","group_func":3,"filters":[{"attr":"@id","values":[5]}])", "5:1970" },
		{ R"("group":"t","group_func":3,"filters":[{"attr":"@id","values":[5]}],"select":"ts+43200.5 as t")",
			"5:1970" },
		{ R"("group":"tag","group_func":0)", "invalid group-by mode (mode=0)" },
		{ R"("group":"t","group_func":1,"select":"to_string(ts) as t")", "invalid group-by mode (mode=1)" },
		{ R"("group":"t","group_func":2,"select":"j.t as t")",
			"groupby: legacy groupby modes are not supported on JSON attributes" },
	};
	// Taken once, so the gaps between the first four rows don't depend on how long the setup
	// takes.
	const int64_t iNow = time ( nullptr );
	std::string sRows;
	const struct
	{
		const char * sTitle;
		// Seconds since 1970: 43200 is noon UTC on the first day, so the year is 1970 in zones up
		// to 12 hours either way. The case that adds 43200.5 reaches the second day, still in
		// 1970.
		int64_t iTime;
	} dRows[] = { { "red", iNow - 600 }, { "red", iNow - 20000 }, { "red", iNow - 10000 }, { "red red", iNow - 30000 },
		{ "red red red", 43200 } };
	for ( int i = 0; i < 5; i++ )
	{
		// The same seconds go into the timestamp, the text and the JSON, so one expected order
		// fits them.
		const std::string sTime = std::to_string ( dRows[i].iTime );
		sRows += std::to_string ( i + 1 ) + '\t' + dRows[i].sTitle + '\t' + sTime + '\t' + sTime + "\t{\"t\":" + sTime +
				 "}\n";
	}
	TestProbe_c tProbe;
	tProbe.Write ( "s.tsv", sRows );
	tProbe.Configure (
		"tsvpipe_field = title\ntsvpipe_attr_timestamp = ts\ntsvpipe_attr_string = tag\ntsvpipe_attr_json = j" );
	ASSERT_EQ ( "[0] ", tProbe.Index () );
	CheckSearches ( tProbe, dCases );
}

// Overridden values must reach the order, computed columns and conditions with inline attributes
// too.
TEST ( AttributeSearch, ReplacesAttributesThatLieBesideTheIds )
{
	TestProbe_c tProbe;
	tProbe.Write ( "s.tsv", "1\tred\t5\n2\tred\t7\n" );
	tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", "docinfo = inline" );
	tProbe.Index ();
	// Document 1 gets 9 for its stored 5, so it sorts before the 7 of document 2, which the stored
	// values would put first, and gid*2 becomes 18. The condition on 18 needs the override too, as
	// the stored values give 10 and 14.
	const AttributeSearch_t dCases[] = {
		{ R"("query":"red","select":"gid*2 as a","sort":"gid desc","overrides":[{"attr":"gid","values":{"1":9}}])",
			"1:18 2:14" },
		{ R"("query":"red","select":"gid*2 as a","filters":[{"attr":"a","range":[18,18]}],)"
		  R"("overrides":[{"attr":"gid","values":{"1":9}}])",
			"1:18" },
	};
	CheckSearches ( tProbe, dCases );
}
