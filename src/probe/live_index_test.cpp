// Live indexes through the whole engine: no end of the server loses a change that it answered.

#include "probe/test_probe.h"

#include <gtest/gtest.h>

namespace
{
constexpr char CONFIG[] = R"(
index live {
type = rt
path = live
rt_field = title
rt_attr_uint = gid
rt_attr_multi = cats
}
source s {
type = tsvpipe
tsvpipe_command = printf '7\told fox\t70\t1,2\n8\told dog\t80\t\n'
tsvpipe_field = title
tsvpipe_attr_uint = gid
tsvpipe_attr_multi = cats
}
index main {
source = s
path = main
}
)";
constexpr char LOG[] = "lookupd {\nbinlog_path = binlog\nbinlog_max_log_size = 4k\n}\n";
constexpr char LIST[] = R"({"do":"search","index":"live","sort":"@id asc","limit":1000})";
constexpr char FIND[] = R"({"do":"search","index":"live","query":"fox","ranker":"none","sort":"@id asc"})";
constexpr char CHECK[] = R"({"do":"check","index":"live"})";

std::vector<std::string> Changes ()
{
	std::vector<std::string> dChanges;
	int iNext = 1;
	const auto fnPut = [&] ( int iDocuments )
	{
		for ( int i = 0; i < iDocuments; i++, iNext++ )
			dChanges.push_back ( R"({"do":"replace","index":"live","doc":{"id":)" + std::to_string ( iNext % 6 + 1 ) +
								 R"(,"title":"fox )" + std::string ( 300, char ( 'a' + iNext ) ) + R"(","gid":)" +
								 std::to_string ( iNext ) + R"(,"cats":[)" + std::to_string ( iNext ) + ",9]}}" );
		dChanges.push_back ( R"({"do":"commit","index":"live"})" );
	};
	const auto fnDo = [&] ( const char * sOperation, const char * sFields = "" )
	{ dChanges.push_back ( std::string ( "{\"do\":\"" ) + sOperation + R"(","index":"live")" + sFields + "}" ); };

	fnPut ( 3 );
	fnPut ( 2 );
	fnDo ( "update", R"(,"values":{"gid":{"2":1002,"3":1003}})" );
	fnDo ( "chunk" );
	fnPut ( 2 );
	fnDo ( "update", R"(,"values":{"gid":{"4":1004}})" );
	fnDo ( "delete", R"(,"ids":[2])" );
	fnDo ( "commit" );
	fnDo ( "flush" );
	fnPut ( 2 );
	fnDo ( "chunk" );
	fnDo ( "optimize" );
	fnDo ( "add_attribute", R"(,"name":"stock","type":"uint")" );
	fnDo ( "update", R"(,"values":{"stock":{"1":11,"5":55}})" );
	fnPut ( 1 );
	fnDo ( "drop_attribute", R"(,"name":"stock")" );
	fnDo ( "update", R"(,"values":{"cats":{"4":[4,44]}})" );
	fnDo ( "attach", R"(,"from":"main")" );
	fnPut ( 2 );
	fnDo ( "reconfigure" );
	fnDo ( "truncate" );
	fnPut ( 2 );
	return dChanges;
}

std::string Joined ( const std::vector<std::string> & dLines, size_t uFrom = 0 )
{
	std::string sText;
	for ( ; uFrom < dLines.size (); uFrom++ )
		sText += dLines[uFrom] + "\n";
	return sText;
}
} // namespace

TEST ( LiveIndex, KeepsItsChangesAfterAnEndAtAnyStep )
{
	const TestProbe_c tProbe;
	ASSERT_TRUE ( tProbe.PrepareFaults () );
	tProbe.Write ( "x.conf", CONFIG + std::string ( LOG ) );
	ASSERT_EQ ( "[0] ", tProbe.Index ( "main" ) );
	std::filesystem::create_directories ( tProbe.Folder () + "/binlog" );
	ASSERT_EQ ( 0, tProbe.Shell ( "mkdir saved && cp -r binlog main.* saved" ) );

	const std::vector<std::string> dChanges = Changes ();
	const std::string sLook = std::string ( LIST ) + "\n" + FIND + "\n";
	std::string sAll = sLook;
	for ( const std::string & sChange : dChanges )
		sAll += sChange + "\n" + sLook;
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( sAll ) );
	ASSERT_EQ ( 3 * dChanges.size () + 2, dAnswers.size () );
	const auto fnState = [&] ( size_t uChanges )
	{ return dAnswers[3 * uChanges] + "\n" + dAnswers[3 * uChanges + 1] + "\n"; };
	for ( size_t i = 0; i < dChanges.size (); i++ )
		EXPECT_EQ ( std::string::npos, dAnswers[3 * i + 2].find ( "error" ) )
			<< dChanges[i] << " " << dAnswers[3 * i + 2];

	const char * sStride = getenv ( "VEX_CRASH_STRIDE" );
	const int iStride = sStride ? atoi ( sStride ) : 37;
	int iStep = 1 - iStride;
	for ( bool bEnded = true; bEnded; )
	{
		iStep += iStride;
		ASSERT_LT ( iStep, 10000 );
		ASSERT_EQ ( 0, tProbe.Shell ( "rm -rf binlog live.* main.* && cp -r saved/. ." ) );
		const std::vector<std::string> dDone = SplitLines ( tProbe.AskAndEnd ( Joined ( dChanges ), iStep, bEnded ) );
		// what was not committed has to be sent again
		size_t uAgain = dDone.size ();
		while ( uAgain && !dChanges[uAgain - 1].starts_with ( R"({"do":"commit)" ) &&
				( dChanges[uAgain - 1].find ( R"("doc":)" ) != std::string::npos ||
					dChanges[uAgain - 1].find ( R"("ids":)" ) != std::string::npos ) )
			uAgain--;
		const std::vector<std::string> dFound =
			SplitLines ( tProbe.Ask ( sLook + CHECK + "\n" + Joined ( dChanges, uAgain ) + sLook ) );
		const std::string sStep =
			"step " + std::to_string ( iStep ) + " in " +
			( bEnded ? dChanges[std::min ( dDone.size (), dChanges.size () - 1 )].substr ( 0, 80 ) : "no change" ) +
			": ";
		ASSERT_LE ( 5u, dFound.size () ) << sStep << Joined ( dFound );
		const std::string sFound = dFound[0] + "\n" + dFound[1] + "\n";
		// what was on its way may have come through
		EXPECT_TRUE ( sFound == fnState ( dDone.size () ) ||
					  ( dDone.size () < dChanges.size () && sFound == fnState ( dDone.size () + 1 ) ) )
			<< sStep << sFound << "not\n"
			<< fnState ( dDone.size () );
		EXPECT_EQ ( 0u, dFound[2].find ( R"({"failures":0,)" ) ) << sStep << dFound[2];
		EXPECT_EQ ( fnState ( dChanges.size () ), Joined ( dFound, dFound.size () - 2 ) ) << sStep << Joined ( dFound );
	}
	EXPECT_GT ( iStep, 200 );
}
