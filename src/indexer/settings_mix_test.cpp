// Settings meet each other in more ways than one can list: random mixes of them, with a fixed seed.

#include "indexer/test_program.h"
#include "text/charset_parser.h"
#include "text/dictionary/dictionary.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
using Choices_t = std::vector<const char *>;

/// Values that begin with "@" are files.
const std::vector<std::pair<const char *, Choices_t>> SETTINGS = {
	{ "bigram_index", { "all" } },
	{ "blend_chars", { "+, &, .", "-" } },
	{ "blend_mode", { "trim_none", "trim_both, skip_pure" } },
	{ "charset_table", { "non_cjk", "0..9, english, russian, _" } },
	{ "dict", { "crc" } },
	{ "embedded_limit", { "0", "3G" } },
	{ "exceptions", { "@exceptions" } },
	{ "hit_format", { "plain" } },
	{ "hitless_words", { "all", "@words" } },
	{ "html_strip", { "1" } },
	{ "index_exact_words", { "1" } },
	{ "index_field_lengths", { "1" } },
	{ "index_sp", { "1" } },
	{ "inplace_enable", { "1" } },
	{ "min_infix_len", { "1", "3", "100" } },
	{ "min_prefix_len", { "2" } },
	{ "min_word_len", { "3" } },
	{ "morphology", { "stem_enru", "soundex, stem_en", "metaphone" } },
	{ "ngram_chars", { "cjk\nngram_len = 1" } },
	{ "overshort_step", { "0" } },
	{ "phrase_boundary", { "., ?\nphrase_boundary_step = 100" } },
	{ "regexp_filter", { "(\\w+)ing => \\1" } },
	{ "stopwords", { "@words" } },
	{ "stopword_step", { "0" } },
	{ "wordforms", { "@forms" } },
};

// All draws come from one generator, so their order is part of the test: a new setting, value or
// word changes every mix after it.
class Mixer_c
{
public:
	std::string Settings ( const TestFolder_c & tFolder )
	{
		std::string sOut;
		for ( const auto & [sKey, dValues] : SETTINGS )
		{
			// Three of four settings are left out, so a mix holds about six of the 25.
			if ( Below ( 4 ) )
				continue;
			// For "@words" bFile is true and counts as 1 in substr(), which drops the mark; the
			// folder goes before the rest. A value with a line break inside brings a second
			// setting along, as ngram_len does for ngram_chars.
			const std::string sValue = dValues[Below ( dValues.size () )];
			const bool bFile = sValue[0] == '@';
			sOut += std::string ( sKey ) + " = " + ( bFile ? tFolder.Folder () + "/" : "" ) + sValue.substr ( bFile ) +
					"\n";
		}
		return sOut;
	}
	/// Document id, two fields, and attributes of all kinds.
	std::string Rows ()
	{
		std::string sOut;
		// Ids start at 1 to 3 and rise by 1 to 3, so they are unique within a file, while two
		// files are likely to share some, which gives the merge duplicates to settle. There are at
		// most 39 rows and perhaps none; then only the final line break is left.
		for ( uint64_t uId = 1 + Below ( 3 ), uRows = Below ( 40 ); uRows; uRows--, uId += 1 + Below ( 3 ) )
			sOut += std::to_string ( uId ) + "\t" + Text () + "\t" + Text () + "\t" + std::to_string ( Below ( 9 ) ) +
					"\t1 2,3\t" + Text () + "\t{\"a\":[1,2]}\n";
		return sOut + "\n";
	}

private:
	// The standard fixes the numbers of this generator for a given seed, so the raw output can be
	// repeated on every platform.
	std::mt19937 m_tRandom{ 1 };

	/// The distributions of the library differ from one to the next.
	size_t Below ( size_t uEnd ) { return m_tRandom () % uEnd; }
	// Up to 29 pieces, or none for an empty field. Many of them touch a setting: "the" is a
	// stopword, "mice" a word form, "AT&T" an exception, and the tags matter to html_strip.
	std::string Text ()
	{
		static const Choices_t dWords = { "apple", "Pears", "running", "mice", "the", "of", "U.S.A.", "c++", "AT&T",
			"foo-bar", "привет", "漢字かな", "naïve", "<b>bold</b>", "</p>", ".", "?", "_", "*" };
		std::string sOut;
		for ( size_t i = Below ( 30 ); i; i-- )
			sOut += std::string ( dWords[Below ( dWords.size () )] ) + " ";
		return sOut;
	}
};
} // namespace

TEST ( SettingsMix, GivesSoundIndexesThatCanBeMerged )
{
	CVexString sError;
	ASSERT_TRUE ( vexInitCharsetAliasTable ( sError ) );
	TestProgram_c tProgram;
	tProgram.Write ( "words", "the apple" );
	tProgram.Write ( "forms", "mice > mouse\nthe apple > fruit\nfoo bar => foobar baz\n" );
	tProgram.Write ( "exceptions", "AT&T => AT&T\nc++ => cplusplus\n" );
	Mixer_c tMixer;
	int iBuilt = 0;
	for ( int i = 0; i < 40; i++ )
	{
		const std::string sSettings = tMixer.Settings ( tProgram );
		// Prints the mix with any failure in this round, since the round number alone would say
		// little.
		SCOPED_TRACE ( sSettings );
		vexShutdownWordforms (); // else it warns that this round reads them with other settings
		// Index j inherits from i and changes only path and source, so both have the same settings
		// when they are merged.
		tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_field_string = g\ntsvpipe_attr_uint = u\ntsvpipe_attr_multi = "
							 "m\ntsvpipe_attr_string = t\ntsvpipe_attr_json = j",
			sSettings, "source t : s { tsvpipe_command = cat t.tsv\n}\nindex j : i { path = j\nsource = t\n}" );
		tProgram.Write ( "s.tsv", tMixer.Rows () );
		tProgram.Write ( "t.tsv", tMixer.Rows () );
		const std::string sBuild = tProgram.Index ( "i j" );
		// some settings exclude each other, and the program says so
		if ( sBuild.starts_with ( "[1]" ) && sBuild.find ( "FATAL: index 'i': " ) != std::string::npos )
			continue;
		iBuilt++;
		ASSERT_TRUE ( sBuild.starts_with ( "[0]" ) ) << sBuild;
		ASSERT_TRUE ( tProgram.IsSound ( "i" ) && tProgram.IsSound ( "j" ) );
		// The merge writes its result to i, which is why i is checked once more.
		const std::string sMerge = tProgram.Index ( "--merge i j" );
		ASSERT_TRUE ( sMerge.starts_with ( "[0]" ) ) << sMerge;
		ASSERT_TRUE ( tProgram.IsSound ( "i" ) );
	}
	// Refused mixes are skipped above, so without this bound the test would pass even if nearly
	// all were refused.
	EXPECT_GT ( iBuilt, 20 );
}
