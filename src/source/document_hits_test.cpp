/*
 * Runs short texts through a reader with chosen settings and checks the hits that come out. A
 * helper turns a list of texts into a document, one text to a field, and returns the hits as text.
 * Some tests compare that text with an expected one or with the result of a second read, others
 * look at the counters the reader keeps. Settings go into the reader before the read, and the
 * counters are taken after it.
 */
#include "base/test_folder.h"
#include "source/test_read_source.h"
#include "source/test_text_source.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
// The reader comes in by reference, so a caller can look at m_iHits or m_iMaxBatch after the call.
std::string ReadTexts ( std::vector<std::string> dTexts, SourceReader_c & tReader )
{
	TextSource_c tSource ( std::move ( dTexts ) );
	return tReader.Read ( tSource );
}
} // namespace

TEST ( DocumentHits, Positions )
{
	TestFolder_c tFolder;
	tFolder.Write ( "stops", "the" );
	const struct
	{
		const char * m_sWhat;
		std::vector<std::string> m_dTexts;
		// Runs after the stopwords are set, so a case starts from a reader that already drops
		// "the".
		std::function<void ( SourceReader_c & )> m_fnSet;
		const char * m_sResult;
	} dCases[] = {
		{ "plain", { "a b c", "", "d" }, [] ( auto & ) {}, "1 a@0.1 b@0.2 c@0.3$ d@2.1$\n" },
		{ "a stopword takes a place", { "a the b the" }, [] ( auto & ) {}, "1 a@0.1 b@0.3$\n" },
		{ "or none", { "a the b" }, [] ( auto & t ) { t.m_tSettings.m_iStopwordStep = 0; }, "1 a@0.1 b@0.2$\n" },
		{ "field lengths", { "a the b the", "the" }, [] ( auto & t ) { t.m_tSettings.m_bIndexFieldLengths = true; },
			"1 a@0.1 b@0.3$ f0_len=3 f1_len=0\n" },
		{ "exact words", { "running" },
			[] ( auto & t )
			{
				// The stem and the exact form, marked with \2, share position 1, so both carry the
				// end mark.
				t.m_tSettings.m_bIndexExactWords = true;
				t.m_tDict.m_sMorphology = "stem_en";
			},
			"1 run@0.1$ \\2running@0.1$\n" },
		{ "a field without morphology", { "running", "running" },
			[] ( auto & t )
			{
				t.m_tSettings.m_bIndexExactWords = true;
				t.m_tDict.m_sMorphology = "stem_en";
				// The name is found despite its case and the blanks around it. Field 1 then yields
				// the exact form but no stem.
				t.m_tDict.m_sMorphologySkipFields = " F1 ";
			},
			"1 run@0.1$ \\2running@0.1$ \\2running@1.1$\n" },
		{ "no such field", { "a" },
			[] ( auto & t )
			{
				t.m_tDict.m_sMorphology = "stem_en";
				// One text makes one field, so f0 is found and the error names f9 alone.
				t.m_tDict.m_sMorphologySkipFields = "f0, f9";
			},
			"error: morphology_skip_fields contains out of schema fields: f9\n" },
		{ "a blended token is the last word with all its parts", { "x a-b" },
			[] ( auto & t ) { t.m_tTokenizer.m_sBlendChars = "-"; }, "1 x@0.1 a-b@0.2$ a@0.2$ b@0.3$\n" },
		{ "a stopword begins no pair, not even at the end", { "a b the the" },
			[] ( auto & t ) { t.m_bPairs = t.m_tSettings.m_bIndexFieldLengths = true; },
			"1 a\\3b@0.1 a@0.1 b\\3the@0.2$ b@0.2$ f0_len=2\n" },
		{ "marks behind the last word end the field", { "a b\3" }, [] ( auto & t ) { t.m_bMarks = true; },
			"1 a@0.1 b@0.2 \\3sentence@0.3$ \\3paragraph@0.3$\n" },
		{ "boundaries count back to 0 and not beyond", { ". a . b" },
			[] ( auto & t )
			{
				t.m_tTokenizer.m_sPhraseBoundary = "U+2E";
				// The step of -1 cancels the step of 1 that a word takes, so a and b both land on
				// 0. As that is also the last position, both get the end mark.
				t.m_tSettings.m_iPhraseBoundaryStep = -1;
			},
			"1 a@0.0$ b@0.0$\n" },
		{ "positions end before the next field", { "a . b . c" },
			[] ( auto & t )
			{
				t.m_tTokenizer.m_sPhraseBoundary = "U+2E";
				// b lands at 1 + 8000000 + 1 = 8000002. c would come to 16000003 and is held at
				// 8388607, which is 2^23 - 1.
				t.m_tSettings.m_iPhraseBoundaryStep = 8000000;
			},
			"1 a@0.1 b@0.8000002 c@0.8388607$\n" },
	};
	for ( const auto & tCase : dCases )
	{
		SourceReader_c tReader;
		tReader.m_tDict.m_sStopwords = tFolder.Path ( "stops" );
		tCase.m_fnSet ( tReader );
		EXPECT_EQ ( tCase.m_sResult, ReadTexts ( tCase.m_dTexts, tReader ) ) << tCase.m_sWhat;
	}
}

TEST ( DocumentHits, FilteredFields )
{
	// a field that is emptied stays empty
	CVexFieldFilterSettings tSettings;
	// Digits are replaced by nothing: "12345" gives no hit, and "abc 678" leaves abc as the last
	// word of field 1.
	tSettings.m_dRegexps.Add ( "\\d+ =>" );
	CVexString sError;
	CVexRefcountedPtr<IVexFieldFilter> pFilter ( vexCreateRegexpFilter ( tSettings, sError ) );
	TextSource_c tSource ( { "12345", "abc 678", "x" } );
	tSource.SetFieldFilter ( pFilter.Ptr () );
	EXPECT_EQ ( "1 abc@1.1$ x@2.1$\n", SourceReader_c ().Read ( tSource ) );
}

TEST ( DocumentHits, BatchesTogetherAreOneBatch )
{
	TestFolder_c tFolder;
	tFolder.Write ( "stops", "the" );
	tFolder.Write ( "form", "the running" );
	tFolder.Write ( "stem", "the run" );
	// Called after the common settings, so its stopword file replaces "stops". The two files
	// differ in whether they list "running" or its stem "run".
	const auto fnParts = [&] ( SourceReader_c & t, const char * sStopwords )
	{
		t.m_tDict.m_bKeywordsDict = false;
		t.m_tDict.m_sMorphology = "stem_en";
		t.m_tDict.m_bStopwordsUnstemmed = true;
		t.m_tDict.m_sStopwords = tFolder.Path ( sStopwords );
		t.m_tSettings.m_iMinInfixLen = 1;
	};
	const struct
	{
		// The limit for the second of two reads. The first gets 0 and is not held to a limit.
		int m_iMaxHits;
		std::function<void ( SourceReader_c & )> m_fnSet;
	} dCases[] = {
		{ 250, [] ( auto & ) {} },
		{ 250,
			[] ( auto & t )
			{
				t.m_tSettings.m_bIndexExactWords = true;
				t.m_tSettings.m_iStopwordStep = 0;
				t.m_tDict.m_sMorphology = "stem_en";
			} },
		{ 16000,
			[] ( auto & t )
			{
				t.m_tDict.m_bKeywordsDict = false;
				t.m_tSettings.m_iMinInfixLen = 1;
			} },
		{ 250, [] ( auto & t ) { t.m_bPairs = true; } },
		{ 250,
			[] ( auto & t )
			{
				t.m_bPairs = true;
				t.m_tSettings.m_iStopwordStep = 0;
			} },
		{ 16000, [&] ( auto & t ) { fnParts ( t, "form" ); } },
		{ 16000, [&] ( auto & t ) { fnParts ( t, "stem" ); } },
	};
	static const char * const dWords[] = {
		"w", "running", "the", "the", "a-b-c", "-x", "--", ".", ",", "\3", "\4h1\4" };
	// A fixed seed gives the same texts on each run, so a failure can be repeated.
	std::mt19937 tRandom ( 1 );
	int iBatches = 0;
	for ( const auto & tCase : dCases )
		for ( int i = 0; i < 200; i++ )
		{
			std::vector<std::string> dTexts ( 3 );
			for ( std::string & sText : dTexts )
				for ( unsigned uWords = tRandom () % 300; uWords; uWords-- )
					sText += std::string ( dWords[tRandom () % std::size ( dWords )] ) + " ";
			std::string sResults[2];
			for ( int iMaxHits : { 0, tCase.m_iMaxHits } )
			{
				SourceReader_c tReader;
				tReader.m_tDict.m_sStopwords = tFolder.Path ( "stops" );
				tReader.m_tTokenizer.m_sBlendChars = "-";
				tReader.m_tTokenizer.m_sBlendMode = "trim_none, trim_head, trim_both";
				tReader.m_tTokenizer.m_sPhraseBoundary = "U+2C";
				tReader.m_tSettings.m_iPhraseBoundaryStep = 5;
				tReader.m_tSettings.m_bIndexFieldLengths = true;
				tReader.m_bMarks = true;
				tReader.m_bMemoryFills = true;
				// Comes last, so that a case can override the settings above.
				tCase.m_fnSet ( tReader );
				TextSource_c tSource ( dTexts, iMaxHits );
				// Index 0 takes the read with limit 0, index 1 the limited one. The two must match
				// wherever the batches were cut.
				sResults[iMaxHits > 0] = tReader.Read ( tSource );
				ASSERT_TRUE ( !iMaxHits || tReader.m_iMaxBatch <= iMaxHits );
				iBatches += tReader.m_iBatches;
			}
			ASSERT_EQ ( sResults[0], sResults[1] ) << dTexts[0] << "\n" << dTexts[1] << "\n" << dTexts[2];
		}
	EXPECT_GT ( iBatches, 2000 );
}

TEST ( DocumentHits, SubstringsNeverOutgrowABatch )
{
	// A word of 42 letters yields 944 hits: 861 infixes of 2 or more letters, 41 with the head
	// mark, 41 with the tail mark and the marked word. The last long word comes after 33 * 944 +
	// 182 * 4 = 31880 hits and brings them to 32824.
	std::string sText;
	for ( int i = 0; i < 33; i++ )
		sText += std::string ( 42, 'a' ) + " ";
	for ( int i = 0; i < 182; i++ )
		sText += "ab ";
	SourceReader_c tReader;
	tReader.m_tDict.m_bKeywordsDict = false;
	tReader.m_tSettings.m_iMinInfixLen = 2;
	tReader.m_bPrintHits = false;
	ReadTexts ( { sText + std::string ( 42, 'a' ) }, tReader );
	EXPECT_EQ ( 32824, tReader.m_iHits );
	EXPECT_LE ( tReader.m_iMaxBatch, MAX_SOURCE_HITS );

	// stopwords as written, whose stems are none, have parts
	TestFolder_c tFolder;
	tFolder.Write ( "stops", "ones" );
	// The same reader goes on, so the infix length of 2 still holds.
	tReader.m_tDict.m_sMorphology = "stem_en";
	tReader.m_tDict.m_bStopwordsUnstemmed = true;
	tReader.m_tDict.m_sStopwords = tFolder.Path ( "stops" );
	sText.clear ();
	for ( int i = 0; i < 10000; i++ )
		sText += "ones ";
	ReadTexts ( { sText }, tReader );
	EXPECT_LE ( tReader.m_iMaxBatch, MAX_SOURCE_HITS );
}

TEST ( DocumentHits, Substrings )
{
	const struct
	{
		const char * m_sWords;
		int m_iPrefix;
		// With n characters and a minimum of k, let m be n - k + 1. There are m * (m + 1) / 2
		// infixes, m hits with each of the two marks, and the marked word: "abc" with 2 gives 3 +
		// 2 + 2 + 1 = 8.
		int m_iInfix;
		int m_iHits;
	} dCases[] = {
		{ "index", 3, 0, 4 }, // the marked word and ind, inde, index
		{ "abc", 0, 2, 8 },	  // the marked word; ab, abc, bc; two with the head mark, two with the tail mark
		{ "ёлка", 0, 3, 8 },  // characters, not bytes
		{ "ab", 3, 0, 2 },	  // too short: the marked word and the word
		{ "ab cd", 0, 2, 9 }, // the marked pair and four for each word
	};
	for ( const auto & tCase : dCases )
	{
		SourceReader_c tReader;
		tReader.m_tDict.m_bKeywordsDict = false;
		tReader.m_tSettings.m_iMinPrefixLen = tCase.m_iPrefix;
		tReader.m_tSettings.m_iMinInfixLen = tCase.m_iInfix;
		tReader.m_bPrintHits = false;
		tReader.m_bPairs = true;
		ReadTexts ( { tCase.m_sWords }, tReader );
		EXPECT_EQ ( tCase.m_iHits, tReader.m_iHits ) << tCase.m_sWords;
	}
}
