// Every kind of sorter, with room for few matches and with room for all: what many cuts of its buffer leave must be the
// beginning of the whole answer.

#include "base/json/json_object.h"
#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <sstream>

namespace
{
constexpr int DOCUMENTS = 600;

/// Groups of every kind in an order that fills and cuts buffers again and again.
std::string Rows ()
{
	std::string sRows;
	for ( int i = 1; i <= DOCUMENTS; i++ )
	{
		const int iGroup = i * 37 % 101;
		const std::string sGroup = std::to_string ( iGroup );
		const std::string sNext = std::to_string ( iGroup + 1 );
		sRows += std::to_string ( i ) + "\tred" + ( i % 3 ? " red" : " fox" ) + "\t" + sGroup + "\t" +
				 std::to_string ( i * 7919 % 997 ) + ".5\t" + sGroup + "," + sNext + "\t500000000" +
				 std::to_string ( iGroup % 10 ) + "\tname" + sGroup + "\t" + std::to_string ( 1700000000 - i * 9999 ) +
				 "\t{\"k\":\"v" + sGroup + "\",\"tags\":[" + sGroup + "," + sNext + "]}\n";
	}
	return sRows;
}

/// The request for the five best, with the room that is given.
std::string Request ( const std::string & sKind, int iRoom )
{
	return R"-({"do":"search","index":"i","query":"red","ranker":"expr","ranker_expr":"sum(hit_count)","limit":5,)-" +
		   sKind + R"(,"max_matches":)" + std::to_string ( iRoom ) + "}\n";
}

/// Without the totals: groups that come back after a cut count again.
void CheckCuts ( const std::vector<std::string> & dKinds )
{
	TestProbe_c tProbe;
	tProbe.Write ( "s.tsv", Rows () );
	tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid\ntsvpipe_attr_float = price\n"
					   "tsvpipe_attr_multi = cats\ntsvpipe_attr_multi_64 = wide\ntsvpipe_attr_string = name\n"
					   "tsvpipe_attr_timestamp = ts\ntsvpipe_attr_json = j" );
	ASSERT_EQ ( "[0] ", tProbe.Index () );
	std::string sRequests;
	for ( const std::string & sKind : dKinds )
		sRequests += Request ( sKind, 5 ) + Request ( sKind, 10000 );
	std::istringstream tAnswers ( tProbe.Ask ( sRequests ) );
	for ( const std::string & sKind : dKinds )
	{
		std::string sCut, sWhole;
		std::getline ( tAnswers, sCut );
		std::getline ( tAnswers, sWhole );
		const JsonObj_c tWhole ( sWhole.c_str () );
		ASSERT_TRUE ( tWhole.HasItem ( "matches" ) ) << sKind << sWhole;
		EXPECT_LT ( 0, tWhole.GetItem ( "matches" ).Size () ) << sKind;
		EXPECT_STREQ ( tWhole.GetItem ( "matches" ).AsString ().cstr (),
			JsonObj_c ( sCut.c_str () ).GetItem ( "matches" ).AsString ().cstr () )
			<< sKind;
	}
}

/// With and without side data that is kept for each match.
const char * const SELECTS[] = { R"("select":"*, sum(gid) as s, price*2 as p")",
	R"("select":"*, sum(gid) as s, price*2 as p, packedfactors() as f")" };
} // namespace

TEST ( SorterClasses, KeepTheBestMatches )
{
	std::vector<std::string> dKinds;
	for ( const char * sSelect : { R"("select":"*, price*2 as p")", R"("select":"*, packedfactors() as f")" } )
		for ( const char * sMethod : { "pq", "kbuffer" } )
			for ( const char * sOrder :
				{ R"("sort":"weight() desc, id asc")", R"("sort":"price asc, id desc")",
					R"("sort":"gid desc, price asc, id asc")", R"("sort":"gid asc, name desc, price asc, id asc")",
					R"("sort":"name desc, gid asc, weight() desc, price asc, id asc")", R"("sort":"j.k desc, id asc")",
					R"("sort_mode":0)", R"("sort_mode":1,"sort_by":"price")", R"("sort_mode":2,"sort_by":"name")",
					R"("sort_mode":3,"sort_by":"ts")", R"("sort_mode":5,"sort_by":"price*gid")" } )
				dKinds.push_back ( std::string ( sSelect ) + R"(,"sort_method":")" + sMethod + R"(",)" + sOrder );
	CheckCuts ( dKinds );
}

TEST ( SorterClasses, KeepTheBestGroups )
{
	std::vector<std::string> dKinds;
	for ( const char * sSelect : SELECTS )
		for ( const char * sDistinct : { "", R"(,"distinct":"name")" } )
		{
			dKinds.push_back ( std::string ( sSelect ) + sDistinct ); // one group of all
			for ( const char * sColumn : { "gid", "name", "cats", "wide", "j.k", "j.tags" } )
				for ( int iPerGroup : { 1, 2 } )
					if ( iPerGroup == 1 || sColumn[0] != 'j' )
						dKinds.push_back ( std::string ( sSelect ) + sDistinct + R"(,"group":")" + sColumn +
										   R"(","group_sort":"@groupby desc","group_n":)" +
										   std::to_string ( iPerGroup ) );
		}
	CheckCuts ( dKinds );
}
