/*
 * Checks vexMarkText() on small indexes made by fixtures. Mark() turns a call into one string with
 * each marked word in brackets, or into the text of the error, so that most tests compare strings.
 * They cover marking while another thread changes the index, random queries with and without a
 * wildcard, and the memory and time that large queries take.
 */
#include "search/mark_text.h"

#include "percolate/percolate_fixture.h"
#include "rt/live_fixture.h"
#include "rt/reconfigure.h"

#include <atomic>
#include <ctime>
#include <random>
#include <sys/resource.h>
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
	// From the last mark to the first, and the end of each before its start, since an insertion
	// moves all that lies behind it. With the mark 2 to 5, "a red" first becomes "a red]", then "a
	// [red]".
	for ( size_t i = dMarks.size (); i-- > 0; )
		sMarked.insert ( dMarks[i].m_uEnd, "]" ).insert ( dMarks[i].m_uStart, "[" );
	return sMarked;
}

/// So many words that all begin with "a".
std::string MakeText ( int iWords )
{
	std::string sText;
	for ( int i = 0; i < iWords; i++ )
		sText += "a" + std::to_string ( i ) + " ";
	return sText;
}
} // namespace

/// Several threads mark a text while the index changes some times.
template <typename CHANGE> static void MarkDuring ( const CVexIndex & tIndex, const CHANGE & fnChange )
{
	std::atomic<bool> bDone{ false };
	std::vector<std::thread> dThreads;
	for ( int i = 0; i < 3; i++ )
		dThreads.emplace_back (
			[&]
			{
				// A failed ASSERT_EQ only returns from this lambda: its thread ends, while the
				// others and the changes go on.
				while ( !bDone )
					ASSERT_EQ (
						"[red] dog, [red] [foxes]", Mark ( tIndex, "fox* \"red fox\" | red", "red dog, red foxes" ) );
			} );
	// The steps begin with true and end with false, so what the first of a pair adds, the second
	// takes away.
	for ( int i = 0; i < 30; i++ )
		fnChange ( i % 2 == 0 );
	// Must come before the joins, as the threads loop until they see it.
	bDone = true;
	for ( std::thread & tThread : dThreads )
		tThread.join ();
}

TEST ( MarkText, GoesOnWhileALiveIndexChanges )
{
	LiveFixture_c tLive ( "min_prefix_len = 1\nmorphology = stem_en" );
	tLive.Open ();
	tLive.AddAnimals ();
	MarkDuring ( tLive.Index (),
		[&] ( bool bAdd )
		{
			EXPECT_TRUE ( tLive.Index ().AddRemoveAttribute ( bAdd, "stock", VEX_ATTR_INTEGER, tLive.m_sError ) )
				<< tLive.m_sError.scstr ();
		} );

	PercolateFixture_c tStored ( "min_prefix_len = 1\nmorphology = stem_en" );
	tStored.Open ();
	CVexReconfigureSettings tSettings;
	tSettings.m_tSchema = tStored.Index ().GetInternalSchema ();
	tSettings.m_tIndex.m_iMinPrefixLen = 1;
	tSettings.m_tDict.m_sMorphology = "stem_en";
	// The stopword step goes back and forth between 1 and 0, so each call asks for other settings
	// than the one before. IsSameSettings() has to notice this, and only then does Reconfigure()
	// get the setup.
	MarkDuring ( tStored.Index (),
		[&] ( bool bStep )
		{
			CVexReconfigureSetup tSetup;
			tSettings.m_tIndex.m_iStopwordStep = bStep;
			EXPECT_TRUE ( !tStored.Index ().IsSameSettings ( tSettings, tSetup, tStored.m_sError ) &&
						  tStored.Index ().Reconfigure ( tSetup, tStored.m_sError ) )
				<< tStored.m_sError.scstr ();
		} );
}

/// Of most queries only their own words are kept, of one with a wildcard all of the text.
TEST ( MarkText, NeedsNoOtherWords )
{
	LiveFixture_c tLive ( "min_prefix_len = 3\nmorphology = stem_en\nindex_exact_words = 1\nblend_chars = -" );
	tLive.Open ();
	// The fixed seed gives the same texts and queries in each run, so a failure can be repeated.
	std::mt19937 tRandom ( 82 );
	static const char * const dWords[] = { "red", "reds", "fox", "foxes", "red-fox", "fox-red-fox", "an", "a-a" };
	static const char * const dForms[] = { "%s", "=%s", "%s$", "^=%s", "\"%s fox\"", "\"%s reds a\"~4", "\"%s a an\"/2",
		"(%s NEAR/3 fox)", "(%s << red)", "(a -%s)", "(fox MAYBE %s)" };
	const auto fnOneOf = [&] ( const auto & dAll ) { return dAll[tRandom () % std::size ( dAll )]; };
	int iMarked = 0;
	for ( int i = 0; i < 3000; i++ )
	{
		// Up to seven words, or none at all. About one in four is joined to the next by "-", which
		// blend_chars names, so longer chains than those of the list arise, too.
		std::string sText;
		for ( size_t uWords = tRandom () % 8; uWords; uWords-- )
			sText += std::string ( fnOneOf ( dWords ) ) + ( tRandom () % 4 ? " " : "-" );
		std::string sQuery;
		for ( size_t uParts = 1 + tRandom () % 3; uParts; uParts-- )
			sQuery += std::string ( vexFormat ( fnOneOf ( dForms ), fnOneOf ( dWords ) ).cstr () ) + " ";
		const std::string sMarked = Mark ( tLive.Index (), sQuery, sText );
		// No word of the texts begins with "absent", so the wildcard adds no mark of its own. It
		// only changes how much of the text is kept, and the marks must stay the same.
		ASSERT_EQ ( Mark ( tLive.Index (), sQuery + "absent*", sText ), sMarked ) << sQuery;
		iMarked += sMarked != sText;
	}
	// More than half of the texts must have changed, or the comparisons above would mostly be
	// between texts without marks.
	EXPECT_LT ( 1500, iMarked );
}

/// Each wildcard stands for all words, whose nodes would take gigabytes.
TEST ( MarkText, TakesLittleMemoryForManyWildcards )
{
	LiveFixture_c tLive ( "min_prefix_len = 1" );
	tLive.Open ();
	std::string sPhrase;
	for ( int i = 0; i < 1000; i++ )
		sPhrase += "a* ";
	// Six phrases of 1000 words that share their ends: the first takes 1000 words, each further
	// one 999 more, which makes 5995.
	constexpr int WORDS = 6 * 999 + 1; // a phrase may begin where the last one ends
	const std::string sText = MakeText ( WORDS );
	rusage tBefore;
	rusage tAfter;
	getrusage ( RUSAGE_SELF, &tBefore );
	const std::string sMarked = Mark ( tLive.Index (), "\"" + sPhrase + "\"", sText );
	getrusage ( RUSAGE_SELF, &tAfter );
	// Each word has to be marked, and each mark adds two brackets.
	EXPECT_EQ ( sText.size () + 2 * WORDS, sMarked.size () );
#ifndef VEX_SANITIZED
	// ru_maxrss is the peak of the process, so the difference is by how much this call raised it:
	// less than 40960 KB.
	EXPECT_GT ( 40 << 10, tAfter.ru_maxrss - tBefore.ru_maxrss ); // KB
#endif
}

TEST ( MarkText, EndsWithTheTimeOfTheQuery )
{
	LiveFixture_c tLive ( "min_prefix_len = 1" );
	tLive.Open ();
	CVexQuery tQuery;
	std::string sQuery;
	// 2000 phrases, whose second words repeat from "a0*" to "a99*".
	for ( int i = 0; i < 2000; i++ )
		sQuery += "\"a* a" + std::to_string ( i % 100 ) + "*\" ";
	tQuery.m_sQuery = sQuery.c_str ();
	tQuery.m_uMaxQueryMsec = 1;
	std::vector<TextMark_t> dMarks;
	CVexString sError;
	const std::string sText = MakeText ( 50000 );
	const clock_t iStart = clock ();
	// Running out of time is no error: the call still returns true, with the marks it has.
	EXPECT_TRUE ( vexMarkText ( tLive.Index (), tQuery, sText, dMarks, sError ) ) << sError.scstr ();
	// clock() counts the processor time of the process, so a busy machine that makes it wait
	// doesn't fail the test.
	EXPECT_GT ( 2 * CLOCKS_PER_SEC, clock () - iStart ); // all of it takes 5 s
}
