// Indexes whose files were damaged: what loading refuses, what the check finds, and that sound ones pass it.

#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
// The newline is a literal of its own, since inside the raw string a backslash and an n would
// remain two characters.
constexpr char CHECK[] = R"({"do":"check","index":"live"})"
						 "\n";

// The name and path "live" give the files that the tests damage, such as live.ram and live.0.vxa.
// Both tag and j count as string attributes in the messages of the check, as numbers 0 and 1.
void Configure ( const TestProbe_c & tProbe )
{
	tProbe.Write ( "x.conf", "index live {\ntype = rt\npath = live\nrt_field = title\nrt_attr_string = tag\n"
							 "rt_attr_json = j\nrt_attr_multi = cats\n}\n" );
}
} // namespace

TEST ( DamagedFiles, ChangesInMemoryFilesAreFound )
{
	TestProbe_c tProbe;
	Configure ( tProbe );
	ASSERT_EQ ( "{}\n{}\n{\"killed\":0}\n",
		tProbe.Ask (
			R"({"do":"insert","index":"live","doc":{"id":1,"title":"fox","tag":"alpha","j":{"a":"text"},"cats":[3,5]}}
{"do":"insert","index":"live","doc":{"id":2,"title":"fox","tag":"beta","j":{"a":"more"},"cats":[7]}}
{"do":"commit","index":"live"}
)" ) );
	const std::string sSound = tProbe.ReadText ( "live.ram" );
	// The cases below address bytes by their position, so a file of another size must stop the
	// test before they damage the wrong places.
	ASSERT_EQ ( 203u, sSound.size () );
	EXPECT_EQ ( 0u, tProbe.Ask ( CHECK ).find ( "{\"failures\":0," ) );
	// Each case sets one byte and names a part of the message it must cause. Setting byte 63 to 0,
	// for example, makes the count of live rows 0 where the two inserted documents make 2
	// expected.
	const struct
	{
		size_t uByte;
		int iValue;
		const char * sSays;
	} dCases[] = {
		{ 8, 0, "broken index: live.ram has more than its segments" },
		{ 63, 0, "alive row count mismatch (segment=0, expected=2, current=0)" },
		{ 79, 21, "string offset decreased (segment=0, row=1, stringattr=0, docid=2, offset=21, last_offset=21)" },
		{ 87, 4, "wrong MVA offset (segment=0, row=1, mvaattr=0, docid=2, expected=6, got=4)" },
		{ 90, 16, "broken index: live.ram" },
		{ 120, 6, "string(JSON) offset is not a string start (segment=0, row=0, stringattr=1, docid=1, offset=7)" },
		{ 131, 32, "incorrect type in JSON blob (type=32" },
		{ 134, 127, "JSON blob length mismatch (stored=13, actual=135)" },
	};
	for ( const auto & tCase : dCases )
	{
		// Every case starts from the sound file, so that damages don't add up.
		std::string sChanged = sSound;
		sChanged[tCase.uByte] = char ( tCase.iValue );
		tProbe.Write ( "live.ram", sChanged );
		const std::string sAnswer = tProbe.Ask ( CHECK );
		EXPECT_NE ( std::string::npos, sAnswer.find ( tCase.sSays ) ) << tCase.uByte << ": " << sAnswer;
	}

	// a wrong number of live documents must not cost them
	std::string sMiscounted = sSound;
	// The same damage as in the second case above, now followed by further work on the index
	// instead of a check alone.
	sMiscounted[63] = 0;
	tProbe.Write ( "live.ram", sMiscounted );
	const std::string sAnswers =
		tProbe.Ask ( R"({"do":"insert","index":"live","doc":{"id":3,"title":"fox","tag":"","j":{},"cats":[]}}
{"do":"commit","index":"live"}
{"do":"search","index":"live","query":"fox","limit":0}
{"do":"flush","index":"live"}
)" + std::string ( CHECK ) );
	// The count 3 for "fox" takes in the two documents from before the damage and the new one. The
	// flush comes before the check, which must then find nothing wrong.
	EXPECT_NE ( std::string::npos, sAnswers.find ( "\"words\":[[\"fox\",3,3]]" ) ) << sAnswers;
	EXPECT_NE ( std::string::npos, sAnswers.find ( "{\"failures\":0," ) ) << sAnswers;
}

TEST ( DamagedFiles, CountsTheFailuresOfChunks )
{
	TestProbe_c tProbe;
	Configure ( tProbe );
	ASSERT_EQ ( "{}\n{\"killed\":0}\n{}\n",
		tProbe.Ask ( R"({"do":"insert","index":"live","doc":{"id":1,"title":"red fox","tag":"a","j":{},"cats":[3,5]}}
{"do":"commit","index":"live"}
{"do":"chunk","index":"live"}
)" ) );
	std::string sRows = tProbe.ReadText ( "live.0.vxa" );
	sRows[0] = '\xff';
	tProbe.Write ( "live.0.vxa", sRows );
	const std::string sAnswer = tProbe.Ask ( CHECK );
	// Skips the start of the answer and reads the number after it; atoi stops at the comma.
	const int iFailures = atoi ( sAnswer.c_str () + strlen ( "{\"failures\":" ) );
	EXPECT_GT ( iFailures, 1 ) << sAnswer;
	EXPECT_EQ ( std::string::npos, sAnswer.find ( "disk chunk 0: " ) ) << sAnswer;
	const std::string sSummary = "check FAILED, " + std::to_string ( iFailures ) + " failures reported, ";
	// The first and the last place differ only if the summary occurs at least twice. If it is
	// absent, both searches give npos and the test fails as well.
	EXPECT_NE ( sAnswer.find ( sSummary ), sAnswer.rfind ( sSummary ) ) << "once for the chunk, once for all";
}

// Builds one long run of random changes, with a commit and a check after every third step, and
// sends it in a single call. Each check has to report no failures.
TEST ( DamagedFiles, ChangedIndexesStaySound )
{
	TestProbe_c tProbe;
	Configure ( tProbe );
	// The fixed seed makes a failing run repeatable.
	std::mt19937 tRandom ( 5 );
	const auto fnRandom = [&] ( int iBelow ) { return std::to_string ( tRandom () % unsigned ( iBelow ) ); };
	const auto fnList = [&]
	{
		// Gives zero to three numbers below 100. i counts down to 1, so the last number gets no
		// comma, and a count of zero gives "[]".
		std::string sList = "[";
		for ( unsigned i = tRandom () % 4; i; i-- )
			sList += fnRandom ( 100 ) + ( i > 1 ? "," : "" );
		return sList + "]";
	};
	const std::string sIndex = ",\"index\":\"live\"";
	std::string sRequests;
	int iChecks = 0;
	bool bAdded = false;
	for ( int i = 0; i < 400; i++ )
	{
		std::string sChange;
		switch ( tRandom () % 12 )
		{
		// A 1 is put after a number below 30, which gives ids such as 11 or 291. The range is
		// small, so deletes, updates and replaces often meet the same documents.
		case 0: sChange = "{\"do\":\"delete\"" + sIndex + ",\"ids\":[" + fnRandom ( 30 ) + "1]}"; break;
		case 1:
		case 2:
			sChange = "{\"do\":\"update\"" + sIndex + ",\"values\":{\"cats\":{\"" + fnRandom ( 30 ) +
					  "1\":" + fnList () + "}}}";
			break;
		case 3:
			sChange = "{\"do\":\"update\"" + sIndex + ",\"values\":{\"j.n\":{\"" + fnRandom ( 30 ) +
					  "1\":" + fnRandom ( 99 ) + "}}}";
			break;
		case 4:
			// Step 4 flushes, step 9 saves a chunk and step 6 optimizes. The last two need a step
			// divisible by 3, so a commit and a check follow them directly.
			sChange = std::string ( "{\"do\":\"" ) +
					  ( i % 3	  ? "flush"
						  : i % 2 ? "chunk"
								  : "optimize" ) +
					  "\"" + sIndex + "}";
			break;
		case 5:
			// Adds and drops the attribute by turns. bAdded follows the requests as they are
			// written, so none adds it twice or drops it while absent. On other steps this case
			// becomes a replace.
			if ( i % 4 == 0 )
			{
				sChange = bAdded ? "{\"do\":\"drop_attribute\"" + sIndex + ",\"name\":\"more\"}"
								 : "{\"do\":\"add_attribute\"" + sIndex + ",\"name\":\"more\",\"type\":\"multi\"}";
				bAdded = !bAdded;
				break;
			}
			[[fallthrough]];
		default:
			sChange = "{\"do\":\"replace\"" + sIndex + ",\"doc\":{\"id\":" + fnRandom ( 30 ) + "1,\"title\":\"fox " +
					  fnRandom ( 50 ) + "\",\"tag\":\"" + ( tRandom () % 4 ? "t" + fnRandom ( 1000 ) : "" ) +
					  "\",\"j\":{\"n\":" + fnRandom ( 99 ) + ",\"l\":" + fnList () +
					  ",\"o\":{\"x\":[\"a\",{}]}},\"cats\":" + fnList () + "}}";
		}
		sRequests += sChange + "\n";
		// Steps 0, 3, 6 and so on up to 399 pass here, which makes 134 checks.
		if ( i % 3 )
			continue;
		sRequests += "{\"do\":\"commit\"" + sIndex + "}\n" + CHECK;
		iChecks++;
	}
	int iSound = 0;
	for ( const std::string & sAnswer : SplitLines ( tProbe.Ask ( sRequests ) ) )
	{
		EXPECT_EQ ( std::string::npos, sAnswer.find ( "FAILED" ) ) << sAnswer;
		iSound += sAnswer.starts_with ( "{\"failures\":0," );
	}
	// Comparing the counts also catches a check that gave no proper answer, which the search for
	// "FAILED" would miss.
	EXPECT_EQ ( iChecks, iSound );
}
