// Lists of frequent words, the shortest way from a source through the tokenizer to a result.

#include "indexer/test_program.h"

#include <gtest/gtest.h>

// Source t yields nothing. Index j has no other source, so its old list must stay; index i also
// reads s, so a list is written although the status is still 1.
TEST ( Stopwords, KeepsTheOldListWhenNoSourceCanBeRead )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta b\n" );
	tProgram.Write ( "out", "old\n" );
	const std::string sMissing = "source t { type = tsvpipe\ntsvpipe_command = exit 3\ntsvpipe_field = f\n}\nindex j : "
								 "i { path = j\nsource = t\n}";
	tProgram.Configure ( "tsvpipe_field = f", "source = t", sMissing );
	const std::string sError = "source 't': command exited with status 3 without output\n";

	EXPECT_EQ ( "[1] ERROR: index 'j': " + sError, tProgram.Index ( "j --buildstops out 5" ) );
	EXPECT_EQ ( "old\n", tProgram.ReadText ( "out" ) );
	// the words of the other source are worth writing
	EXPECT_EQ ( "[1] ERROR: index 'i': " + sError, tProgram.Index ( "i --buildstops out 5 --buildfreqs" ) );
	// Both counts are 1, so this order comes from the hash and the sort, not from the alphabet.
	EXPECT_EQ ( "b 1\na 1\n", tProgram.ReadText ( "out" ) );

	EXPECT_EQ (
		"[1] ERROR: index 'i': " + sError + "ERROR: index 'i': failed to write 'no/out': No such file or directory\n",
		tProgram.Index ( "i --buildstops no/out 5" ) );
	// A device is written directly, without a temporary file. So little text stays in the buffer,
	// and the error appears only at fclose().
	EXPECT_EQ (
		"[1] ERROR: index 'i': " + sError + "ERROR: index 'i': failed to write '/dev/full': No space left on device\n",
		tProgram.Index ( "i --buildstops /dev/full 5" ) );
}

TEST ( Stopwords, WritesThroughALink )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	tProgram.Configure ( "tsvpipe_field = f" );
	// Save() resolves the link and replaces lists/out; a rename onto the link itself would leave
	// the old list there.
	tProgram.Shell ( "mkdir lists && echo old >lists/out && ln -s lists/out out" );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--buildstops out 5 i" ) );
	EXPECT_EQ ( "a\n", tProgram.ReadText ( "lists/out" ) );
}

TEST ( Stopwords, HidesNoWordsThatAreNamedLikeMarks )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\t<h1>the</h1> end. The <p>\n" );
	tProgram.Configure ( "tsvpipe_field = f", "html_strip = 1\nindex_sp = 1\nindex_zones = h1" );
	ASSERT_EQ ( "[0] ", tProgram.Index ( "i --buildstops out 99" ) );
	// Marks carry a byte 3 before their name. The list must really contain one, or the second half
	// would prove nothing.
	ASSERT_NE ( std::string::npos, tProgram.ReadText ( "out" ).find ( "\3sentence\n" ) );

	tProgram.Write ( "s.tsv", "1\tthe h1 paragraph sentence\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none\nstopwords = out" );
	ASSERT_EQ ( "[0] ", tProgram.Index () );
	const std::string sWords = tProgram.ReadText ( "i.vxi" );
	for ( const char * sWord : { "h1", "paragraph", "sentence" } )
		EXPECT_NE ( std::string::npos, sWords.find ( sWord ) ) << sWord;
	// Shows that the list was in fact used as stopwords.
	EXPECT_EQ ( std::string::npos, sWords.find ( "the" ) );
}
