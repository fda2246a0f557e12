/*
 * Checks word cutting, blending, exceptions, sentence ends, query operators and the errors of bad
 * settings on short texts with known answers. Make() builds a tokenizer from settings, and
 * QueryClone() derives one for queries. Tokens() sets a text, reads it to the end and writes each
 * token with its marks, so that a whole answer is compared as one string. Questions asked after
 * Tokens() thus refer to the state at the end of the text. Tests that leave a text early call
 * SetBuffer() and GetToken() themselves.
 */
#include "base/test_folder.h"
#include "base/writer.h"
#include "text/tokenizer.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
using Tokenizer_t = CVexRefcountedPtr<IVexTokenizer>;

Tokenizer_t Make ( const CVexTokenizerSettings & tSettings )
{
	CVexString sError;
	Tokenizer_t pTokenizer ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
	EXPECT_TRUE ( pTokenizer ) << sError.scstr ();
	return pTokenizer;
}

Tokenizer_t QueryClone ( const Tokenizer_t & pTokenizer, bool bWildcards = false, bool bExact = false )
{
	Tokenizer_t pQuery ( pTokenizer->Clone ( VEX_CLONE_QUERY ) );
	vexSetupQueryTokenizer ( pQuery.Ptr (), bWildcards, bExact, false );
	return pQuery;
}

/// The tokens of a text, each behind its marks: "." after a boundary, "*" blended, "_" a part of a blended token, "!"
/// special, "=" an exception, and the number of skipped short words.
std::string Tokens ( const Tokenizer_t & pTokenizer, const std::string & sText )
{
	// A mark is written where it applies, in a fixed order: "1:.two" is the word two behind a
	// boundary, with one short word skipped.
	std::string sResult;
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
	{
		sResult += sResult.empty () ? "" : " ";
		if ( int iOvershort = pTokenizer->GetOvershortCount () )
			sResult += std::to_string ( iOvershort ) + ":";
		sResult += pTokenizer->GetBoundary () ? "." : "";
		sResult += pTokenizer->TokenIsBlended () ? "*" : pTokenizer->TokenIsBlendedPart () ? "_" : "";
		sResult += pTokenizer->WasTokenSpecial () ? "!" : "";
		sResult += pTokenizer->WasTokenSynonym () ? "=" : "";
		for ( const uint8_t * p = sToken; *p; p++ )
			sResult += *p < 0x20 ? std::string ( "<" ) + char ( '0' + *p ) + ">" : std::string ( 1, char ( *p ) );
	}
	return sResult;
}

std::string ErrorOf ( const CVexTokenizerSettings & tSettings )
{
	CVexString sError;
	EXPECT_FALSE ( Tokenizer_t ( IVexTokenizer::Create ( tSettings, nullptr, sError ) ) );
	return sError.scstr ();
}
} // namespace

TEST ( Tokenizer, CutsFoldsAndLimitsWords )
{
	std::string sTen = "abcdefghij";
	Tokenizer_t pTokenizer = Make ( {} );
	// The apostrophe and ï are not in the default table and part words. Fifty letters are cut to
	// 42, and the other eight do not start a second token.
	EXPECT_EQ ( "hello hello world_1 ёлка ёлка елка x2 don t na ve abcdefghijabcdefghijabcdefghijabcdefghijab",
		Tokens (
			pTokenizer, "Hello HELLO, World_1 Ёлка ёлка ЕЛКА x2 don't naïve " + sTen + sTen + sTen + sTen + sTen ) );
	EXPECT_EQ ( "a b c", Tokens ( pTokenizer, std::string ( "a\0b\xFF\xE2\x82 c\xD0", 8 ) ) );

	CVexTokenizerSettings tSettings;
	tSettings.m_sCharsetTable = "a..z, U+4E00..U+4EFF, U+10000..U+10FFF";
	pTokenizer = Make ( tSettings );
	std::string sThree, sFour;
	for ( int i = 0; i < 50; i++ )
	{
		sThree += "\xE4\xB8\x80";
		sFour += "\xF0\x90\x80\x80";
	}
	// With three bytes each, the limit of 42 characters comes first, at 126 bytes. With four, the
	// limit on bytes does: 32 characters are 128 bytes, and a 33rd would pass VEX_MAX_TOKEN_BYTES.
	EXPECT_EQ ( sThree.substr ( 0, 126 ), Tokens ( pTokenizer, sThree ) );
	EXPECT_EQ ( sFour.substr ( 0, 128 ), Tokens ( pTokenizer, sFour ) );
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sFour.data () ), int ( sFour.size () ) );
	pTokenizer->GetToken ();
	EXPECT_EQ ( 32, pTokenizer->GetLastTokenLen () );
}

TEST ( Tokenizer, CountsShortWordsAndMarksBoundaries )
{
	CVexTokenizerSettings tSettings;
	tSettings.m_iMinWordLen = 3;
	tSettings.m_sPhraseBoundary = "U+2E";
	tSettings.m_sIgnoreChars = "U+AD";
	Tokenizer_t pTokenizer = Make ( tSettings );
	EXPECT_EQ ( "2:def", Tokens ( pTokenizer, "a bc def" ) );
	EXPECT_EQ ( "one .two", Tokens ( pTokenizer, "one. two" ) );
	// The offset is that of the full stop in the text, and it can still be asked for after the
	// last token.
	EXPECT_EQ ( 3, pTokenizer->GetBoundaryOffset () );
	EXPECT_EQ ( "one two", Tokens ( pTokenizer, "one.two" ) );
	EXPECT_EQ ( "one 1:.two", Tokens ( pTokenizer, "one a. two ab" ) );
	// GetToken() has returned null by now, and the count tells of ab behind the last token.
	EXPECT_EQ ( 1, pTokenizer->GetOvershortCount () );
	EXPECT_EQ ( "hyphen", Tokens ( pTokenizer, "hy\xC2\xADphen\xC2\xAD" ) );
}

TEST ( Tokenizer, ReturnsBlendedTokensThenTheirParts )
{
	// With all five variants &a@b@ comes whole, as bare letters, trimmed on both sides, at the
	// head and at the tail, then as its parts a and b. A shortest length of 4 refuses a@b and its
	// two parts, which gives cdef a count of 3. For a part the count is 0, so bc shows none though
	// a was too short.
	const struct
	{
		const char * sMode;
		int iMinWordLen;
		const char * sText;
		const char * sExpected;
		const char * sInQuery; ///< the first variant
	} dCases[] = {
		{ "", 1, "a@b c", "*a@b _a _b c", "*a@b _a _b c" },
		{ "", 1, "& c", "& c", "& c" },
		{ "trim_none, trim_both, skip_pure", 1, "& &at&t@ b", "*&at&t@ *at&t _at _t b", "*&at&t@ _at _t b" },
		{ "trim_none;trim_head;trim_tail;trim_both;trim_all", 1, "&a@b@", "*&a@b@ *ab *a@b *a@b@ *&a@b _a _b",
			"*&a@b@ _a _b" },
		{ "trim_head, trim_tail", 1, "&a@b", "*&a@b *a@b _a _b", "*&a@b _a _b" },
		{ "trim_tail", 1, "a& b c&", "*a _a b *c _c", "*a _a b *c _c" },
		{ "trim_all", 1, "x & a&b& y", "x & *ab _a _b y", "x & *ab _a _b y" },
		{ "trim_all, skip_pure", 1, "a && &", "a", "a" },
		// the word behind a blended one that was too short is an ordinary one
		{ "", 4, "a@b cdef ghij", "3:cdef ghij", "3:cdef ghij" },
		{ "", 2, "a@bc", "*a@bc _bc", "*a@bc _bc" },
	};
	for ( const auto & tCase : dCases )
	{
		CVexTokenizerSettings tSettings;
		tSettings.m_sBlendChars = "@, &";
		tSettings.m_sBlendMode = tCase.sMode;
		tSettings.m_iMinWordLen = tCase.iMinWordLen;
		const Tokenizer_t pTokenizer = Make ( tSettings );
		EXPECT_EQ ( tCase.sExpected, Tokens ( pTokenizer, tCase.sText ) ) << tCase.sMode << ": " << tCase.sText;
		EXPECT_EQ ( tCase.sInQuery, Tokens ( QueryClone ( pTokenizer ), tCase.sText ) ) << tCase.sMode;
	}
}

TEST ( Tokenizer, ForgetsTheRestOfALeftText )
{
	CVexTokenizerSettings tSettings;
	tSettings.m_sBlendChars = "@";
	tSettings.m_sBlendMode = "trim_none, trim_all, skip_pure";
	Tokenizer_t pTokenizer = Make ( tSettings );
	const uint8_t sText[] = "a@b c";
	pTokenizer->SetBuffer ( sText, 5 );
	// The text is left with the variant ab and the parts a and b still to come; SetBuffer() must
	// drop them.
	pTokenizer->GetToken ();
	EXPECT_EQ ( "x", Tokens ( pTokenizer, "@ x" ) );
}

TEST ( Tokenizer, SkipsThePartsOfABlendedToken )
{
	CVexTokenizerSettings tSettings;
	tSettings.m_sBlendChars = "@";
	tSettings.m_iMinWordLen = 2;
	Tokenizer_t pTokenizer = Make ( tSettings );
	const uint8_t sText[] = "ab@c@de fg";
	pTokenizer->SetBuffer ( sText, 10 );
	pTokenizer->GetToken ();
	// Of the parts ab, c and de the middle one is too short and is not counted.
	EXPECT_EQ ( 2, pTokenizer->SkipBlended () );
	EXPECT_STREQ ( "fg", reinterpret_cast<char *> ( pTokenizer->GetToken () ) );
	EXPECT_FALSE ( pTokenizer->TokenIsBlendedPart () );
	EXPECT_EQ ( 0, pTokenizer->SkipBlended () );
}

TEST ( Tokenizer, KeepsTheVariantsOfABlendedTokenWhileItsPartsAreSkipped )
{
	CVexTokenizerSettings tSettings;
	tSettings.m_sBlendChars = "@";
	tSettings.m_sBlendMode = "trim_none, trim_all";
	Tokenizer_t pTokenizer = Make ( tSettings );
	const uint8_t sText[] = "ab@ c@de f";
	pTokenizer->SetBuffer ( sText, 10 );
	std::string sTokens;
	// The cap on the length ends the loop if the same variants come again and again.
	while ( const uint8_t * sToken = sTokens.size () < 100 ? pTokenizer->GetToken () : nullptr )
	{
		sTokens += reinterpret_cast<const char *> ( sToken ) + std::string ( " " );
		// Called after a variant while another is still pending: ab must follow ab@ before c@de
		// comes.
		pTokenizer->SkipBlended ();
	}
	EXPECT_EQ ( "ab@ ab c@de cde f ", sTokens );
}

TEST ( Tokenizer, TellsSentenceEndsFromOtherFullStops )
{
	Tokenizer_t pTokenizer = Make ( {} );
	CVexString sError;
	ASSERT_TRUE ( pTokenizer->EnableSentenceIndexing ( sError ) );
	ASSERT_TRUE ( pTokenizer->EnableZoneIndexing ( sError ) );
	// A full stop ends a sentence behind home, behind IT and at the end of the text, but not
	// behind Dr, J, MR or Mrs, before a small letter, or inside 3.14. The codes 3 and 4 in the
	// text come out as tokens of their own.
	const struct
	{
		const char * sText;
		const char * sExpected;
	} dCases[] = {
		{ "Dr. Smith went home. He slept.", "dr smith went home !<2> he slept !<2>" },
		{ "ok. then (so) etc. (and) on", "ok then so etc and on" },
		{ "J. R. Lee! MR. X? Mrs. Y MS. Z", "j r lee !<2> mr x !<2> mrs y ms z" },
		{ "3.14 v1.2, a.b_c IT. Now", "3 14 v1 2 a b_c it !<2> now" },
		{ "end.\x03next \x04h1\x04 x", "end !<2> !<3> next !<4> h1 !<4> x" },
		{ ".", "!<2>" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sExpected, Tokens ( pTokenizer, tCase.sText ) ) << tCase.sText;
}

TEST ( Tokenizer, ReplacesExceptionsWhereTheyEndAtASeparator )
{
	TestFolder_c tFolder;
	// The file starts with a byte order mark, which must not get into the first rule. Lines are
	// counted from 1, the empty sixth one included. Those from 6 to 12 give warnings and are left
	// out, while the others load. The 131 letters exceed VEX_MAX_TOKEN_BYTES, which is 129.
	tFolder.Write ( "exceptions.txt",
		"\xEF\xBB\xBF"
		"AT & T => AT&T\nC++ => cplusplus\nC++ 11 => cpp11\n MS   Windows => ms_windows\n$x => dollar\n"
		"\nno arrow\n => to\nfrom =>\nC++ => again\n" +
			std::string ( 131, 'a' ) + " => b\nb => " + std::string ( 131, 'a' ) + "\n" );
	CVexTokenizerSettings tSettings;
	tSettings.m_sExceptions = tFolder.Path ( "exceptions.txt" );
	tSettings.m_sBlendChars = "&";
	testing::internal::CaptureStdout ();
	Tokenizer_t pTokenizer = Make ( tSettings );
	std::string sWarnings = testing::internal::GetCapturedStdout ();
	std::string sExpected;
	const char * sFile = tSettings.m_sExceptions.cstr ();
	for ( const auto & [iLine, sReason] : { std::pair ( 6, "mapping token (=>) not found" ),
			  std::pair ( 7, "mapping token (=>) not found" ), std::pair ( 8, "empty map-from part" ),
			  std::pair ( 9, "empty map-to part" ), std::pair ( 10, "duplicate map-from part" ),
			  std::pair ( 11, "map-from part too long" ), std::pair ( 12, "map-to part too long" ) } )
		sExpected += vexFormat ( "WARNING: %s line %d: %s\n", sFile, iLine, sReason ).cstr ();
	EXPECT_EQ ( sExpected, sWarnings );

	// A run of blanks matches the single blank of a rule, and the case must agree, so "at & t"
	// stays three tokens. C++ is found in C++11 because the plus sign at its end is no letter, but
	// the rule for "C++ 11" needs the blank.
	EXPECT_EQ ( "=AT&T and at & t =cplusplus =cpp11 =cplusplus 11 =ms_windows ms windows c",
		Tokens ( pTokenizer, "AT  &  T and at & t; C++ C++ 11! C++11 MS   Windows ms windows C+" ) );
	EXPECT_EQ ( "a =dollar =AT&T x", Tokens ( pTokenizer, "a $x AT & T x" ) );

	// the embedded form, and back
	CVexString sError;
	CVexWriter tWriter;
	ASSERT_TRUE ( tWriter.OpenFile ( tFolder.Path ( "embedded" ), sError ) );
	pTokenizer->WriteSynonyms ( tWriter );
	ASSERT_TRUE ( tWriter.CloseFile () );
	// The written form is the number of rules, then for each its length and its line with the line
	// feed; numbers take four bytes, the lowest first. The rules come in the byte order of their
	// left sides, not in that of the file, which puts $x first.
	std::string sEmbedded ( "\x05\0\0\0", 4 );
	CVexEmbeddedFiles tFiles;
	tFiles.m_bEmbeddedSynonyms = true;
	for ( std::string sLine : { "$x => dollar\n", "AT & T => AT&T\n", "C++ => cplusplus\n", "C++ 11 => cpp11\n",
			  "MS Windows => ms_windows\n" } )
	{
		sEmbedded += std::string ( 1, char ( sLine.size () ) ) + std::string ( 3, '\0' ) + sLine;
		tFiles.m_dSynonyms.Add ( sLine.c_str () );
	}
	EXPECT_EQ ( sEmbedded, tFolder.ReadText ( "embedded" ) );
	// This file need not exist: the embedded lines are used in its place.
	tSettings.m_sExceptions = "gone.txt";
	pTokenizer = Tokenizer_t ( IVexTokenizer::Create ( tSettings, &tFiles, sError ) );
	EXPECT_EQ ( "=cpp11", Tokens ( pTokenizer, "C++  11" ) );
	// The backslashes of a query are not part of what a rule is compared with.
	EXPECT_EQ ( "=cpp11", Tokens ( QueryClone ( pTokenizer ), "C\\+\\+ 11" ) );
	EXPECT_EQ ( "a =dollar b", Tokens ( QueryClone ( pTokenizer ), "a \\$x b" ) );
	EXPECT_FALSE ( pTokenizer->SetCaseFolding ( "a..z", sError ) );
	EXPECT_STREQ ( "SetCaseFolding() must not be called after LoadSynonyms()", sError.cstr () );
}

TEST ( Tokenizer, AQuerySeesOperatorsWhereTheyStandAlone )
{
	CVexTokenizerSettings tSettings;
	// The minus and the slash are word characters here, so the cases show that a minus is an
	// operator before a word but a letter inside one.
	tSettings.m_sCharsetTable = "a..z, -, U+2F";
	tSettings.m_sBlendChars = "@";
	tSettings.m_iMinWordLen = 2;
	Tokenizer_t pPlain = QueryClone ( Make ( tSettings ) );
	Tokenizer_t pFull = QueryClone ( Make ( tSettings ), true, true );
	// A backslash turns the operator @ into a blend character; within a phrase it is one without
	// that. In "a@b(cd" the two short parts count as 1, as the whole word takes the place of one.
	// A lone euro sign counts as a skipped word, a lone comma does not.
	const struct
	{
		const Tokenizer_t & pTokenizer;
		bool bPhrase;
		const char * sText;
		const char * sExpected;
	} dCases[] = {
		{ pPlain, false, "(well-known | -bad)", "!( well-known !| !- bad !)" },
		{ pPlain, false, "@title me@home.org", "!@ title *me@home _me _home org" },
		{ pPlain, false, "\\@title \\(no) well\\-known", "*@title _title no !) well-known" },
		{ pPlain, true, "-bad (x) @me", "-bad 1:*@me _me" },
		{ pPlain, false, "us$a us$ ^go", "us 1:us .!^ go" },
		{ pPlain, false, "us^2 go^2nd ^ (us)$ ^- -^go", "us .go nd !( us !) !$ !^ 1:!- !^ go" },
		{ pPlain, true, "us * go * \"* a*go", "us * go * !\" * 1:go" },
		{ pFull, false, "=run a* *b c =a x% foo*bar", "!= run a* *b 1:!= 1:x% foo*bar" },
		{ pPlain, false, "a@b(cd", "*a@b 1:!( cd" },
		{ pPlain, false, "\xE2\x82\xAC xy", "1:xy" },
		{ pPlain, false, ", xy", "xy" },
	};
	for ( const auto & tCase : dCases )
	{
		tCase.pTokenizer->SetPhrase ( tCase.bPhrase );
		EXPECT_EQ ( tCase.sExpected, Tokens ( tCase.pTokenizer, tCase.sText ) ) << tCase.sText;
		// The light clone uses the character table of its source, which lives until the test ends.
		Tokenizer_t pLight ( tCase.pTokenizer->Clone ( VEX_CLONE_QUERY_LIGHT ) );
		pLight->SetPhrase ( tCase.bPhrase );
		EXPECT_EQ ( tCase.sExpected, Tokens ( pLight, tCase.sText ) ) << tCase.sText;
	}
}

TEST ( Tokenizer, CutsNgrams )
{
	CVexTokenizerSettings tSettings;
	tSettings.m_iType = VEX_TOKENIZER_NGRAM;
	tSettings.m_iNgramLen = 1;
	tSettings.m_sNgramChars = "U+4E00..U+4EFF";
	Tokenizer_t pTokenizer = Make ( tSettings );
	// The second round reads with an index clone, and the query clone below is made from a clone
	// of that clone.
	for ( int i = 0; i < 2; i++ )
	{
		EXPECT_EQ ( "ab 一 丁 cd", Tokens ( pTokenizer, "ab一丁cd" ) );
		pTokenizer = Tokenizer_t ( pTokenizer->Clone ( VEX_CLONE_INDEX ) );
	}
	EXPECT_EQ ( "ab 一 丁 cd", Tokens ( QueryClone ( pTokenizer ), "ab一丁cd" ) );
}

TEST ( Tokenizer, NamesTheSettingThatFails )
{
	const struct
	{
		// The one setting that a row spoils, so that the error must come from it.
		CVexString CVexTokenizerSettings::*pSetting;
		const char * sValue;
		const char * sError;
	} dCases[] = {
		{ &CVexTokenizerSettings::m_sCharsetTable, "z..a", "'charset_table': range end less than range start near ''" },
		{ &CVexTokenizerSettings::m_sExceptions, "/missing",
			"'synonyms': failed to open /missing: No such file or directory" },
		{ &CVexTokenizerSettings::m_sExceptions, "/",
			"'synonyms': pread error in /: pos=0, len=32768, code=21, msg=Is a directory" },
		{ &CVexTokenizerSettings::m_sPhraseBoundary, "a",
			"'phrase_boundary': phrase boundary characters must not be referenced anywhere else (code=U+61)" },
		{ &CVexTokenizerSettings::m_sPhraseBoundary, "U+2E->U+2C",
			"'phrase_boundary': phrase boundary characters must not be remapped (map-from=U+2e, map-to=U+2c)" },
		{ &CVexTokenizerSettings::m_sIgnoreChars, "U+AD, b",
			"'ignore_chars': ignored characters must not be referenced anywhere else (code=U+62)" },
		{ &CVexTokenizerSettings::m_sBlendChars, "U+2B->c",
			"'blend_chars': blend characters must not be referenced anywhere else (code=U+63)" },
		{ &CVexTokenizerSettings::m_sBlendChars, "U+30000",
			"'blend_chars': blend characters must not be referenced anywhere else (code=U+30000)" },
		{ &CVexTokenizerSettings::m_sBlendMode, "trim_none, trim_heads, x",
			"'blend_mode': unknown blend_mode option near 'trim_heads, x'" },
		{ &CVexTokenizerSettings::m_sBlendMode, "skip_pure",
			"'blend_mode': blend_mode must define at least one variant to index" },
		{ &CVexTokenizerSettings::m_sNgramChars, "d",
			"'ngram_chars': ngram characters must not be referenced anywhere else (code=U+64)" },
	};
	for ( const auto & tCase : dCases )
	{
		CVexTokenizerSettings tSettings;
		tSettings.m_iType = VEX_TOKENIZER_NGRAM;
		tSettings.*tCase.pSetting = tCase.sValue;
		EXPECT_EQ ( tCase.sError, ErrorOf ( tSettings ) );
	}
	CVexTokenizerSettings tSettings;
	tSettings.m_iType = 1;
	EXPECT_EQ ( "failed to create tokenizer (unknown charset type '1')", ErrorOf ( tSettings ) );

	tSettings = CVexTokenizerSettings ();
	// The full stop must stay free for sentence ends. The settings themselves are accepted, and
	// the clash shows when sentences are switched on.
	tSettings.m_sIgnoreChars = "U+2E";
	CVexString sError;
	EXPECT_FALSE ( Make ( tSettings )->EnableSentenceIndexing ( sError ) );
	EXPECT_STREQ ( "index_sp requires that character '.' is not in ngram_chars, phrase_boundary, or ignore_chars",
		sError.cstr () );
}

TEST ( Tokenizer, WarnsOfCodesOutsideTheTable )
{
	testing::internal::CaptureStdout ();
	CVexTokenizerSettings tSettings;
	// The first range is clamped to begin at U+21 and warns twice, as source and as target. The
	// target of a to c ends beyond U+2FFFF, so that whole range is dropped and abc gives no word.
	tSettings.m_sCharsetTable = "U+20..U+40, a..c->U+2FFFE..U+30000, e";
	Tokenizer_t pTokenizer = Make ( tSettings );
	EXPECT_EQ (
		"WARNING: wrong character mapping start specified: U+20, should be between U+21 and U+2ffff (inclusive); "
		"CLAMPED\n"
		"WARNING: wrong character remapping start specified: U+20, should be between U+21 and U+2ffff (inclusive); "
		"CLAMPED\n"
		"WARNING: wrong character remapping end specified: U+30000, should be between U+21 and U+2ffff (inclusive); "
		"IGNORED\n",
		testing::internal::GetCapturedStdout () );
	EXPECT_EQ ( "!@ e", Tokens ( pTokenizer, "!@ abc e" ) );
}

TEST ( Tokenizer, HashesItsSettings )
{
	CVexTokenizerSettings tSettings;
	Tokenizer_t pTokenizer = Make ( tSettings );
	EXPECT_EQ ( Make ( tSettings )->GetSettingsFNV (), pTokenizer->GetSettingsFNV () );
	// A query clone reads texts differently, so its hash must not pass for that of its source.
	EXPECT_NE (
		Tokenizer_t ( pTokenizer->Clone ( VEX_CLONE_QUERY_LIGHT ) )->GetSettingsFNV (), pTokenizer->GetSettingsFNV () );
	tSettings.m_iMinWordLen = 2;
	EXPECT_NE ( Make ( tSettings )->GetSettingsFNV (), pTokenizer->GetSettingsFNV () );
}
