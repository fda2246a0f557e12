#include "search/mark_text.h"

#include "rt/live_fixture.h"

#include <atomic>
#include <thread>

namespace
{
/// The text with its marks in brackets, or the error.
std::string Mark ( const CVexIndex & tIndex, const std::string & sQuery, const std::string & sText )
{
	CVexQuery tQuery;
	tQuery.m_sQuery = sQuery.c_str ();
	std::vector<TextMark_t> dMarks;
	CVexString sError;
	if ( !vexMarkText ( tIndex, tQuery, sText, dMarks, sError ) )
		return sError.scstr ();
	std::string sMarked = sText;
	for ( size_t i = dMarks.size (); i-- > 0; )
		sMarked.insert ( dMarks[i].m_uEnd, "]" ).insert ( dMarks[i].m_uStart, "[" );
	return sMarked;
}
} // namespace

TEST ( MarkText, GoesOnWhileColumnsComeAndGo )
{
	LiveFixture_c tLive ( "min_prefix_len = 1\nmorphology = stem_en" );
	tLive.Open ();
	tLive.AddAnimals ();
	std::atomic<bool> bDone{ false };
	std::vector<std::thread> dThreads;
	for ( int i = 0; i < 3; i++ )
		dThreads.emplace_back (
			[&]
			{
				while ( !bDone )
					ASSERT_EQ ( "[red] dog, [red] [foxes]",
						Mark ( tLive.Index (), "fox* \"red fox\" | red", "red dog, red foxes" ) );
			} );
	for ( int i = 0; i < 30; i++ )
		EXPECT_TRUE ( tLive.Index ().AddRemoveAttribute ( i % 2 == 0, "stock", VEX_ATTR_INTEGER, tLive.m_sError ) )
			<< tLive.m_sError.scstr ();
	bDone = true;
	for ( std::thread & tThread : dThreads )
		tThread.join ();
}
