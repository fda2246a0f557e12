/*
 * Checks how charset definitions become folding tables. A definition is parsed into remap ranges,
 * the ranges are added to a lowercaser, and the tests look up folded codes or compare table
 * hashes. The alias names need their process-wide table, so the parser tests initialise it before
 * they use one. Other cases cover the letters that end up folded otherwise than written, and
 * tables that share memory.
 */
#include "text/charset_parser.h"

#include <gtest/gtest.h>
#include <map>
#include <set>
#include <string>
#include <vector>

// Gives the parser's message on failure and the ranges as hex "start-end>first target" on success,
// so one expected string serves both outcomes. A..Z->a..z reads "41-5a>61 ", with a blank after
// each range. It returns a value, which rules out ASSERT macros here, hence EXPECT.
static std::string Describe ( const char * sCharset )
{
	CVexString sError;
	EXPECT_TRUE ( vexInitCharsetAliasTable ( sError ) ) << sError.scstr ();
	CVexCharsetDefinitionParser tParser;
	vex::Vector_T<CVexRemapRange> dRanges;
	if ( !tParser.Parse ( sCharset, dRanges ) )
		return tParser.GetLastError ();
	std::string sResult;
	for ( const CVexRemapRange & tRange : dRanges )
		sResult += vexFormat ( "%x-%x>%x ", tRange.m_iStart, tRange.m_iEnd, tRange.m_iRemapStart ).cstr ();
	return sResult;
}

TEST ( CharsetParser, ReadsEveryFormAndNamesEveryFault )
{
	// Some results are less obvious. In a..d/2 each pair goes to its second letter, so a and b
	// both give 62. In "a..z, b->c" the overlap leaves one range and the remap of b is gone. An
	// explicit U+401->U+435 wins over the alias russian. A number too large for an int becomes
	// 7fffffff, and the text quoted in the last case is cut to 31 characters.
	const struct
	{
		const char * sCharset;
		const char * sExpected;
	} dCases[] = {
		{ "", "" },
		{ " 0..9, A..Z->a..z, _ ,U+e9->e,", "30-39>30 41-5a>61 5f-5f>5f e9-e9>65 " },
		{ "a..d/2", "61-61>62 62-62>62 63-63>64 64-64>64 " },
		{ "a..z, b->c", "61-7a>61 " },
		{ "a..c, d..f", "61-63>61 64-66>64 " },
		{ "english,russian", "41-5a>61 61-7a>61 401-401>451 410-42f>430 430-44f>430 451-451>451 " },
		{ "russian,U+401->U+435,U+451->U+435", "401-401>435 410-42f>430 430-44f>430 451-451>435 " },
		{ "english ,russian", "syntax error near 'nglish ,russian'" },
		{ "U+FFFFFFFFFF", "7fffffff-7fffffff>7fffffff " },
		{ "a,,b", "stray ',' not allowed, use 'U+002C' instead near ',b'" },
		{ "a..z/3", "expected end of line, ',' or '-><char>' near '/3'" },
		{ "a..z/2 b", "expected end of line or ',' near 'b'" },
		{ "U+41..U+5A->U+61..U+79", "dest range length must match src range length near ''" },
		{ "a..c->c..a", "dest range end less than dest range start near ''" },
		{ "a..c->d", "unexpected end of line near ''" },
		{ "a..c->d,", "expected '..' near ','" },
		{ "z..a", "range end less than range start near ''" },
		{ "a..", "unexpected end of line near ''" },
		{ "U+1F", "dest range (U+1f) below U+20, not allowed near ''" },
		{ "a, \xC3\xA9", "non-ASCII characters not allowed, use 'U+00AB' syntax near '\xC3\xA9'" },
		{ "ab0123456789012345678901234567890123456789", "syntax error near 'b012345678901234567890123456789'" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sExpected, Describe ( tCase.sCharset ) ) << tCase.sCharset;
}

TEST ( CharsetParser, AliasesFoldWholeScripts )
{
	CVexString sError;
	ASSERT_TRUE ( vexInitCharsetAliasTable ( sError ) );
	vex::Vector_T<CVexRemapRange> dRanges;
	ASSERT_TRUE ( vexParseCharset ( "cjk, non_cjk", dRanges ) );
	CVexLowercaser tTable;
	tTable.Reset ();
	tTable.AddRemaps ( dRanges, 0 );
	// Counts the codes that fold to something other than 0, which is what a code outside the
	// charset gives. The total below therefore moves as soon as an alias gains or loses a letter.
	int iLetters = 0;
	for ( int iCode = 0; iCode < CVexLowercaser::MAX_CODE; iCode++ )
	{
		int iFolded = tTable.ToLower ( iCode );
		iLetters += iFolded != 0;
		// Folding twice must equal folding once, or text that is already folded would stop
		// matching itself. The rule holds for 0 as well. ASSERT ends the test at the first bad
		// code instead of reporting thousands.
		ASSERT_EQ ( iFolded, tTable.ToLower ( iFolded ) ) << iCode;
	}
	EXPECT_EQ ( 84593 + 12639, iLetters );

	// Samples from several scripts: accented letters lose their accent (U+C0 gives a), variant
	// forms go to a base character (U+2F00 gives U+4E00), and some letters stay themselves. The
	// three zeros are codes that must not count as letters.
	const struct
	{
		int iCode;
		int iFolded;
	} dCases[] = { { 'A', 'a' }, { 0xC0, 'a' }, { 0xE9, 'e' }, { 0x139, 'l' }, { 0x391, 0x3B1 }, { 0x3AC, 0x3B1 },
		{ 0x410, 0x430 }, { 0x3074, 0x3072 }, { 0x3041, 0x3042 }, { 0x2F00, 0x4E00 }, { 0x317D, 0x1132 },
		{ 0xF91F, 0x862D }, { 0xFF67, 0x30A2 }, { 0xE33, 0xE33 }, { 0x2F800, 0x4E3D }, { 0x13A0, 0x13A0 }, { 0x21, 0 },
		{ 0xB5, 0 }, { 0x200D, 0 } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.iFolded, tTable.ToLower ( tCase.iCode ) ) << std::hex << tCase.iCode;
}

/// A capital that is folded to another letter than its small one would hide words from each other.
TEST ( CharsetParser, AliasesAgreeInAnyOrder )
{
	CVexString sError;
	ASSERT_TRUE ( vexInitCharsetAliasTable ( sError ) );
	// Builds a fresh table for each definition, so nothing carries over from the one before.
	const auto fnTable = [] ( const std::string & sCharset )
	{
		vex::Vector_T<CVexRemapRange> dRanges;
		EXPECT_TRUE ( vexParseCharset ( sCharset.c_str (), dRanges ) ) << sCharset;
		CVexLowercaser tTable;
		tTable.Reset ();
		tTable.AddRemaps ( dRanges, 0 );
		return tTable;
	};
	// Keyed by the set of names, not their order: "russian, cjk" and "cjk, russian" share an
	// entry.
	std::map<std::set<std::string>, uint64_t> hTables;
	// Must start sorted, since next_permutation stops after the last order in sequence and would
	// skip the ones before the start.
	std::vector<std::string> dNames = { "cjk", "english", "non_cjk", "russian" };
	do
	{
		std::string sCharset = "0..9";
		std::set<std::string> dUsed;
		for ( const std::string & sName : dNames )
		{
			sCharset += ", " + sName;
			dUsed.insert ( sName );
			const CVexLowercaser tTable = fnTable ( sCharset );
			// emplace leaves an existing entry alone, so this is the hash from the first order in
			// which the set was seen, and later orders are compared with it.
			const uint64_t uFirst = hTables.emplace ( dUsed, tTable.GetFNV () ).first->second;
			EXPECT_EQ ( uFirst, tTable.GetFNV () ) << sCharset;
			for ( int iCode = 0; iCode < CVexLowercaser::MAX_CODE; iCode++ )
				ASSERT_EQ ( tTable.ToLower ( iCode ), tTable.ToLower ( tTable.ToLower ( iCode ) ) )
					<< sCharset << ": " << iCode;
			EXPECT_TRUE ( vexFindMisfolded ( sCharset.c_str () ).IsEmpty () ) << sCharset;
		}
	} while ( std::next_permutation ( dNames.begin (), dNames.end () ) );
	// The prefixes of the 24 orders cover every non-empty subset of four names: 2^4 - 1 = 15.
	EXPECT_EQ ( 15u, hTables.size () );
	// Aliases influence each other: with non_cjk beside it, U+451 folds on to U+435, while russian
	// alone keeps it as the target of U+401.
	EXPECT_EQ ( 0x435, fnTable ( "russian, non_cjk" ).ToLower ( 0x451 ) );
	EXPECT_EQ ( 0x451, fnTable ( "russian" ).ToLower ( 0x401 ) );
	// what is written out changes what a name says
	EXPECT_EQ ( 0xE4, fnTable ( "non_cjk, U+C4->U+E4, U+E4" ).ToLower ( 0xC4 ) );
}

/// Ranges that overlap become one, and stored indexes hold words folded so. Who adds a letter has to hear of it.
TEST ( CharsetParser, TellsWhichLettersAreFoldedOtherwiseThanWritten )
{
	// Each entry is "code>what it really folds to". In "a..z, b->c" the letter b was meant to
	// become c but stays 62. A remap can also pull along a neighbour that nobody wrote: U+D1->U+F1
	// beside non_cjk reports d2>f2. A definition that does not parse yields an empty list.
	const struct
	{
		const char * sCharset;
		const char * sMisfolded;
	} dCases[] = {
		{ "0..9, A..Z->a..z, _, a..z, U+410..U+42F->U+430..U+44F, U+430..U+44F", "" },
		{ "a..z, b->c, d->e, U+E4", "62>62 " },
		{ "b->c, a..z", "62>62 " },
		{ "non_cjk, U+3C2->U+3C3", "3c2>3c2 " },
		{ "non_cjk, U+671->U+627", "672>628 " },
		{ "non_cjk, U+D1->U+F1, U+F1", "d2>f2 f2>f2 " },
		{ "non_cjk, U+C4->U+E4, U+E4", "" },
		{ " U+C4->U+E4,\tnon_cjk", "c4>61 " },
		{ "russian, non_cjk, U+900..U+963", "" },
		{ "a..z, b->c, d->U+7fffffff", "" }, // the tokenizer reports what is beyond its table
		{ "a..", "" },
	};
	CVexString sError;
	ASSERT_TRUE ( vexInitCharsetAliasTable ( sError ) );
	for ( const auto & tCase : dCases )
	{
		std::string sMisfolded;
		for ( const CVexRemapRange & tLetter : vexFindMisfolded ( tCase.sCharset ) )
			sMisfolded += vexFormat ( "%x>%x ", tLetter.m_iStart, tLetter.m_iRemapStart ).cstr ();
		EXPECT_EQ ( tCase.sMisfolded, sMisfolded ) << tCase.sCharset;
	}
}

TEST ( CVexLowercaser, HashesEqualTablesAlikeWhateverTheOrder )
{
	// Adds each code in a call of its own as a range of one that maps to itself, so the order of
	// the list is the order of insertion.
	const auto fnTable = [] ( std::initializer_list<int> dCodes )
	{
		CVexLowercaser tTable;
		tTable.Reset ();
		for ( int iCode : dCodes )
			tTable.AddRemaps ( { { iCode, iCode, iCode } }, 0 );
		return tTable;
	};
	CVexLowercaser tTable = fnTable ( { 'a', 0x2FFFF, 0x451 } );
	EXPECT_EQ ( fnTable ( { 0x451, 'a', 0x2FFFF } ).GetFNV (), tTable.GetFNV () );
	EXPECT_EQ ( 3, tTable.GetMaxCodepointLength () );
	// Codes beyond the table come back unchanged, unlike codes inside it that are no letters,
	// which give 0.
	EXPECT_EQ ( 0x30000, tTable.ToLower ( 0x30000 ) );
	EXPECT_EQ ( -1, tTable.ToLower ( -1 ) );

	// a table that reads another's memory copies it before it changes anything
	CVexLowercaser tShared;
	tShared.ShareRemap ( tTable );
	// The letter a is already in the table, so it gets the dual flag besides the special one; the
	// bracket was not, so it is special only. The source table must still give a plain a, and
	// U+451 must survive the copy.
	tShared.AddSpecials ( "a(" );
	EXPECT_EQ ( 'a', tTable.ToLower ( 'a' ) );
	EXPECT_EQ ( int ( 'a' | FLAG_CODEPOINT_SPECIAL | FLAG_CODEPOINT_DUAL ), tShared.ToLower ( 'a' ) );
	EXPECT_EQ ( int ( '(' | FLAG_CODEPOINT_SPECIAL ), tShared.ToLower ( '(' ) );
	EXPECT_EQ ( 0x451, tShared.ToLower ( 0x451 ) );
}
