// What the text settings of an index make of a document, seen through the whole program.

#include "indexer/test_program.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <sstream>
#include <vector>

namespace
{
/// The words of the rows with their frequencies, in the order of their bytes.
std::string Words ( const TestProgram_c & tProgram )
{
	// Counts the words without building an index and leaves them in the file "out" of the test
	// folder. The comparison asks for status 0 and for no message at all, since Index puts the
	// output behind the brackets.
	EXPECT_EQ ( "[0] ", tProgram.Index ( "i --buildstops out 1000 --buildfreqs" ) );
	std::istringstream tLines ( tProgram.ReadText ( "out" ) );
	std::vector<std::string> dLines;
	for ( std::string sLine; std::getline ( tLines, sLine ); )
		dLines.push_back ( sLine );
	// Sorted anew, so that the expected lists do not depend on the order in which the program
	// writes the words.
	std::sort ( dLines.begin (), dLines.end () );
	std::string sResult;
	for ( const std::string & sLine : dLines )
		sResult += ( sResult.empty () ? "" : " | " ) + sLine;
	return sResult;
}
} // namespace

TEST ( TextChain, EverySettingReachesTheWords )
{
	TestProgram_c tProgram;
	// "C++ 11" begins like "C++", and the longer entry has to win. From "C++ C++ 11! C++11" the
	// second case expects cplusplus twice, cpp11 once and a separate 11, because the last one has
	// no blank before its number.
	tProgram.Write (
		"exceptions.txt", "AT & T => AT&T\nC++ => cplusplus\nC++ 11 => cpp11\nMS Windows => ms_windows\n" );
	// Five of these make a word of 50 letters, of which the first case expects the first 42 to be
	// kept.
	const std::string sTen = "abcdefghij";
	const struct
	{
		const char * sSettings;
		std::string sText;
		const char * sWords;
	} dCases[] = {
		{ "", "Hello HELLO, World_1 Ёлка ёлка ЕЛКА x2 don't naïve " + sTen + sTen + sTen + sTen + sTen,
			"abcdefghijabcdefghijabcdefghijabcdefghijab 1 | don 1 | hello 2 | na 1 | t 1 | ve 1 | world_1 1 | x2 1 | "
			"елка 1 | ёлка 2" },
		{ "exceptions = exceptions.txt", "AT  &  T and at & t; C++ C++ 11! C++11 MS   Windows ms windows C+",
			"11 1 | AT&T 1 | and 1 | at 1 | c 1 | cplusplus 2 | cpp11 1 | ms 1 | ms_windows 1 | t 1 | windows 1" },
		{ "blend_chars = @, &\nblend_mode = trim_none, trim_both, skip_pure", "& @at&t@ b",
			"@at&t@ 1 | at 1 | at&t 1 | b 1 | t 1" },
		{ "html_strip = 1\nindex_sp = 1",
			"<p>Dr. Smith went home. He slept. ok then. (so) he said. \"Yes\" 3.14 J. R. Lee!</p><p>What?! End.</p>",
			"\3paragraph 3 | \3sentence 9 | 14 1 | 3 1 | dr 1 | end 1 | he 2 | home 1 | j 1 | lee 1 | ok 1 | r 1 | "
			"said "
			"1 | slept 1 | smith 1 | so 1 | then 1 | went 1 | what 1 | yes 1" },
		{ "html_strip = 1\nhtml_index_attrs = img=alt\nhtml_remove_elements = style, script",
			"un<b>bro</b>ken x<td>cell</td>y &lt;b&gt; AT&amp;T &#65;&#x42; a&nbsp;b &copy x<!-- gone --> <img "
			"src=\"q.png\" ALT=\"red fox\">jumps<SCRIPT>var hidden=\"</b>\"</script>dog <3 tail<!-- rest",
			"3 1 | a 1 | ab 1 | at 1 | b 2 | cell 1 | copy 1 | dog 1 | fox 1 | jumps 1 | red 1 | t 1 | tail 1 | "
			"unbroken "
			"1 | x 2 | y 1" },
		{ "regexp_filter = \\d+ =>", "12345\n2\tabc 678", "abc 1" },
		{ "charset_table = english, russian\nngram_len = 1\nngram_chars = U+4E00..U+9FFF", "Ab 一丁 Ё 12",
			"ab 1 | ё 1 | 一 1 | 丁 1" },
	};
	for ( const auto & tCase : dCases )
	{
		// The text goes into the file as it is, so a case can hold more than one row. The one with
		// regexp_filter ends row 1 after 12345 and goes on with row 2, whose text is "abc 678".
		tProgram.Write ( "s.tsv", "1\t" + tCase.sText + "\n" );
		tProgram.Configure ( "tsvpipe_field = title", tCase.sSettings );
		EXPECT_EQ ( tCase.sWords, Words ( tProgram ) ) << tCase.sSettings;
	}
}

TEST ( TextChain, FiltersReachTheIndex )
{
	TestProgram_c tProgram;
	tProgram.Write ( "wordforms.txt", "new york > nyc\ninc. > company\nU.S. > america\n" );
	const struct
	{
		const char * sSettings;
		const char * sText;
		// In the third case the pair "the\3cat" comes right after "the", so what is looked for is
		// the rest, "\3cat".
		std::vector<std::string>
			dKeywords; // as the dictionary file has them, without what they share with the last one
	} dCases[] = {
		{ "phrase_boundary = U+2E\nphrase_boundary_step = -1", ". zeta omega delta", { "delta", "omega", "zeta" } },
		{ "html_strip = 1\nindex_zones = h1\nbigram_index = all", "<h1>alpha</h1> beta", { "alpha", "beta" } },
		{ "bigram_index = first_freq\nbigram_freq_words = the", "the cat", { "cat", "the", "\3cat" } },
		{ "wordforms = wordforms.txt", "in New York", { "in", "nyc" } },
		{ "wordforms = wordforms.txt\nhtml_strip = 1\nindex_sp = 1", "the inc was", { "company", "the", "was" } },
		{ "wordforms = wordforms.txt\nhtml_strip = 1\nindex_sp = 1\nblend_chars = .", "the U.S. army", { "america" } },
		// the pair has no code, which would be that of another word; each code here has its length in front
		{ "morphology = metaphone\nbigram_index = all", "quick fox", { "\xa0\x46KS", "\x90KK", "quick\3fox" } },
	};
	for ( const auto & tCase : dCases )
	{
		// The 0 at the end of the row is the value of g, the attribute declared after the field
		// below.
		tProgram.Write ( "s.tsv", std::string ( "1\t" ) + tCase.sText + "\t0\n" );
		tProgram.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = g", tCase.sSettings );
		// An index that was built but is damaged fails here too, since Index adds a line to the
		// output for one that is not sound.
		EXPECT_EQ ( "[0] ", tProgram.Index () );
		// Searches the raw bytes of the file, so it does not matter where in them a keyword
		// stands.
		for ( const std::string & sKeyword : tCase.dKeywords )
			EXPECT_NE ( std::string::npos, tProgram.ReadText ( "i.vxi" ).find ( sKeyword ) ) << sKeyword;
	}
}
