// Whole builds with the real program: what it prints, and the files that it leaves.

#include "indexer/test_program.h"

#include <csignal>
#include <gtest/gtest.h>

// The 14 bytes are those of the field texts alone: 11 for "hello world" and 3 for "bye", without
// ids, tabs and line ends.
TEST ( Build, ReportsWhatItDid )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\thello world\n2\tbye\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	const ProgramRun_t tRun = tProgram.Run ( "--config x.conf i" );
	EXPECT_EQ ( 0, tRun.m_iStatus );
	EXPECT_EQ ( "", tRun.m_sErr );
	for ( const char * sLine : { "using config file 'x.conf'...\nindexing index 'i'...\n", "collected 2 docs, 0.0 MB\n",
			  "sorted 0.0 Mhits, 100.0% done\n", "total 2 docs, 14 bytes\n", " reads, 0.0", " writes, 0.0" } )
		EXPECT_NE ( std::string::npos, tRun.m_sOut.find ( sLine ) ) << sLine << "is not in\n" << tRun.m_sOut;
	// another run must not find a lock left behind
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	// The lock file must be gone once the program has ended.
	EXPECT_FALSE ( std::filesystem::exists ( tProgram.Folder () + "/i.vxl" ) );
}

// A process started with its output closed gets descriptor 1 for the next file that it opens, so a
// printed message could end up inside an index file. The header of such a run must equal that of a
// normal one.
TEST ( Build, KeepsMessagesOutOfItsFilesWhenNobodyReadsThem )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\thello world\n2\tbye\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	EXPECT_EQ ( 0, tProgram.Run ( "--config x.conf i >&-" ).m_iStatus );
	const std::string sHeader = tProgram.ReadText ( "i.vex" );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	EXPECT_EQ ( tProgram.ReadText ( "i.vex" ), sHeader );
	// Without the old header, the comparison below can only succeed if the next run writes a new
	// one.
	std::filesystem::remove ( tProgram.Path ( "i.vex" ).cstr () );
	// The reader of the pipe ends at once and the pause gives it time to do so, so the program
	// prints into a broken pipe and still has to finish the index.
	tProgram.Shell ( "( sleep 0.1; " VEX_BINARY_DIR "/indexer --config x.conf i ) | true" );
	EXPECT_EQ ( tProgram.ReadText ( "i.vex" ), sHeader );
}

TEST ( Build, TurnsAwayFromALockedIndex )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none", "index j : i { path = j\n}" );
	// The test itself holds the lock of the index, as a server would.
	const std::unique_ptr<CVexIndex> pServed ( vexCreateIndexPhrase ( "", tProgram.Path ( "i" ).cstr () ) );
	ASSERT_TRUE ( pServed->Lock () );
	// Index i is locked while j is free, yet the run must end with the fatal error.
	const std::string sResult = tProgram.Index ( "--all" );
	EXPECT_EQ ( 0u, sResult.find ( "[1] FATAL: " ) ) << sResult;
	EXPECT_NE ( std::string::npos, sResult.find ( ", will not index. Try --rotate option.\n" ) ) << sResult;
	// With --rotate the new files go beside the locked ones, so the same lock is no obstacle.
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--rotate --nohup i" ) );
}

TEST ( Build, KeepsAttributesOfTheOldIndex )
{
	TestProgram_c tProgram;
	tProgram.Configure (
		"tsvpipe_field = f\ntsvpipe_attr_string = t\ntsvpipe_attr_json = j\ntsvpipe_attr_multi_64 = m" );
	const std::string sLast = "2\ta\tlast\t{}\t9\n"; // has to be whole
	tProgram.Write ( "s.tsv", "1\ta\told\t{\"old\":1}\t-1,5\n" + sLast );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	const std::string sTexts = tProgram.ReadText ( "i.vxs" );
	const std::string sLists = tProgram.ReadText ( "i.vxm" );
	// Document 1 gets a new text, JSON value and list. If the files of texts and lists stay the
	// same as before, the old values have won.
	tProgram.Write ( "s.tsv", "1\ta\tnew\t{\"new\":2}\t7\n" + sLast );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--keep-attrs i" ) );
	EXPECT_EQ ( sTexts, tProgram.ReadText ( "i.vxs" ) );
	EXPECT_EQ ( sLists, tProgram.ReadText ( "i.vxm" ) );

	// a row that points out of the texts
	std::string sRows = tProgram.ReadText ( "i.vxa" );
	// Byte 12 belongs to the place of a text within the row, which follows the 8 bytes of the id
	// and the 4 of the list.
	tProgram.Write ( "i.vxa", sRows.replace ( 12, 1, "\xff" ) );
	EXPECT_EQ ( "[0] WARNING: 'keep-attrs' index is damaged (values lost: 1)\n", tProgram.Index ( "--keep-attrs i" ) );
	// one whose list a server has changed, without the file of these
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	sRows = tProgram.ReadText ( "i.vxa" );
	// Bytes 8 to 11 tell where the list is, and this value sends the reader to the updated lists
	// in i.mvp, which does not exist. The length 4 is passed because the literal contains zero
	// bytes and would otherwise end at the first.
	tProgram.Write ( "i.vxa", sRows.replace ( 8, 4, "\1\0\0\x80", 4 ) );
	EXPECT_EQ ( "[0] WARNING: index 'keep-attrs': 1 updated MVA values are lost: i.mvp is missing\n",
		tProgram.Index ( "--keep-attrs i" ) );
	// The counterpart: without the option the new values do reach the files, so the equal files
	// above were no accident.
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	EXPECT_NE ( sTexts, tProgram.ReadText ( "i.vxs" ) );
	EXPECT_NE ( sLists, tProgram.ReadText ( "i.vxm" ) );
}

TEST ( Build, KeepsWhatAServerHasChanged )
{
	using namespace std::string_literals;
	TestProgram_c tProgram;
	tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_uint = n\ntsvpipe_attr_multi = m" );
	tProgram.Write ( "s.tsv", "1\ta a\t5\t1,2\n" );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	tProgram.Write ( "i.vxp", "\1" ); // the new index has all hits again
	// n is 777 now, and m has the list of the file of updated ones
	const std::string sRows = tProgram.ReadText ( "i.vxa" );
	// The id 1 takes 8 bytes, then n takes 4 with the low byte first: 0x09 and 0x03 make 0x309,
	// which is 777. The last 4 bytes refer to the list in i.mvp. The suffix s keeps the zero bytes
	// in the string.
	const std::string sUpdated = "\1\0\0\0\0\0\0\0\x09\x03\0\0\1\0\0\x80"s;
	tProgram.Write ( "i.vxa", sUpdated + sRows.substr ( sUpdated.size () ) );
	tProgram.Write ( "i.mvp", "\1\0\0\0\1\0\0\0\0\0\0\0\1\0\0\0\x37\0\0\0"s );
	// With --nohup the result stays under the .tmp names, so that old and new files can be
	// compared side by side.
	const ProgramRun_t tRun = tProgram.Run ( "--quiet --config x.conf --rotate --nohup --keep-attrs i" );
	EXPECT_EQ ( 0, tRun.m_iStatus ) << tRun.m_sOut;
	// The updated list, document 1 with the single value 0x37 or 55, now stands in the ordinary
	// file of lists in place of 1,2.
	EXPECT_EQ ( "\1\0\0\0\0\0\0\0\1\0\0\0\x37\0\0\0"s, tProgram.ReadText ( "i.tmp.vxm" ) );
	// Only the id and n are compared, since the reference to the list changes when the list moves
	// to another file.
	EXPECT_EQ ( sUpdated.substr ( 0, 12 ), tProgram.ReadText ( "i.tmp.vxa" ).substr ( 0, 12 ) );

	// these values are nowhere else, so an index that cannot be read ends the run before anything changes
	tProgram.Write ( "i.vxm", "" );
	tProgram.Write ( "i.vxd", "" );
	std::filesystem::remove ( tProgram.Folder () + "/i.vxs" );
	const std::string sResult = tProgram.Index ( "--keep-attrs i" );
	EXPECT_EQ ( 0u, sResult.find ( "[1] ERROR: index 'i': unable to load 'keep-attrs' index (error: '" ) ) << sResult;
	// The failed run must leave the old rows untouched, for they hold the only copy of the updated
	// values.
	EXPECT_EQ ( sUpdated, tProgram.ReadText ( "i.vxa" ).substr ( 0, sUpdated.size () ) );
}

// Source b names only h, which replaces both f and g, so a row of an id and one text suits it.
// Source s still wants the id and two fields: 3 columns, of which the row has 2.
TEST ( Build, ChildrenReplaceTheFieldsOfTheirParent )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\tapple apple pear\n" );
	tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_field = g", "docinfo = none",
		"source b : s { tsvpipe_field = h\n}\n"
		"index j : i { source = b\npath = j\n}" );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "j" ) );
	EXPECT_EQ ( "[1] ERROR: index 'i': source 's': not all columns found (found=2, total=3, line=0, docid=0).\n",
		tProgram.Index ( "i" ) );
	EXPECT_FALSE ( std::filesystem::exists ( tProgram.Folder () + "/i.vex" ) );
}

namespace
{
/// Enough documents for files of some size.
void WriteManyRows ( const TestProgram_c & tProgram, const char * sWord )
{
	std::string sRows;
	// 3001 is prime, so the numbers 1 to 3000 each occur once, in a scattered order: the first row
	// gets 7919 % 3001 = 1917. The shared word sWord is in all 3000 documents and so gets a long
	// list.
	for ( int i = 1; i <= 3000; i++ )
		sRows += std::to_string ( i ) + "\tword" + std::to_string ( i * 7919 % 3001 ) + " " + sWord + "\n";
	tProgram.Write ( "s.tsv", sRows );
}

/// Sizes below that of the largest file of an index, in the units of ulimit.
std::vector<std::string> SizeLimits ( const TestProgram_c & tProgram, const std::string & sIndex )
{
	uintmax_t uLargest = 0;
	for ( const auto & tEntry : std::filesystem::directory_iterator ( tProgram.Folder () ) )
		if ( tEntry.path ().filename ().string ().starts_with ( sIndex + "." ) )
			uLargest = std::max ( uLargest, tEntry.file_size () );
	// A small index would give too few limits to try, and the tests that loop over them would
	// prove little.
	EXPECT_GT ( uLargest, 8192u );
	std::vector<std::string> dLimits;
	// One unit is 512 bytes and the steps grow by about half: 1, 2, 4, 7, 11, 17. For a largest
	// file of 10000 bytes the last limit is 17, or 8704 bytes, as the next one, 26, would let it
	// fit.
	for ( uintmax_t uBlocks = 1; uBlocks * 512 < uLargest; uBlocks += 1 + uBlocks / 2 )
		dLimits.push_back ( "ulimit -f " + std::to_string ( uBlocks ) + ";" );
	return dLimits;
}
} // namespace

TEST ( Build, WorksWithinAnyMemorySettings )
{
	TestProgram_c tProgram;
	WriteManyRows ( tProgram, "common" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	ASSERT_EQ ( "[0] ", tProgram.Index () );
	// The document lists of a run with default settings serve as the reference for all cases.
	const std::string sDoclists = tProgram.ReadText ( "i.vxd" );
	// The size that the program chooses instead follows this text and is not compared.
	const std::string sTooLow = "WARNING: collect_hits: mem_limit=0 kb too low, increasing to ";
	const std::pair<const char *, std::string> dCases[] = { { "mem_limit = 0", sTooLow }, { "mem_limit = -1", sTooLow },
		{ "mem_limit = 3G", "WARNING: 'mem_limit = 3221225472' clamped to 2147483647(INT_MAX)\n" },
		{ "write_buffer = 3G", "WARNING: 'write_buffer = 3221225472' clamped to 2147483647(INT_MAX)\n" },
		{ "write_buffer = 0", "" }, { "max_iosize = 4096", "" } };
	for ( const auto & [sKey, sWarning] : dCases )
	{
		tProgram.Configure ( "tsvpipe_field = f", "docinfo = none", std::string ( "indexer {" ) + sKey + "\n}" );
		const std::string sResult = tProgram.Index ();
		// The 4 characters are those of "[0] ". A case without a warning checks just the exit
		// status here.
		EXPECT_EQ ( "[0] " + sWarning, sResult.substr ( 0, 4 + sWarning.size () ) ) << sResult;
		EXPECT_TRUE ( sDoclists == tProgram.ReadText ( "i.vxd" ) ) << sKey;
	}
}

TEST ( Build, KeepsEveryWordOfATextThatOutgrowsTheMemory )
{
	TestProgram_c tProgram;
	std::string sRow = "1\t";
	for ( int i = 0; i < 250000; i++ )
		sRow += "word" + std::to_string ( i ) + " ";
	tProgram.Write ( "s.tsv", sRow + "\n" );
	// Indexed by bEnough: the files built with 32M of memory come first, those with 1024M second.
	// They must be equal byte for byte.
	std::vector<std::string> dFiles[2];
	for ( bool bEnough : { false, true } )
	{
		tProgram.Configure ( "tsvpipe_field = f", "docinfo = none",
			std::string ( "indexer {\nmem_limit = " ) + ( bEnough ? "1024M" : "32M" ) + "\n}" );
		EXPECT_EQ ( "[0] ", tProgram.Index () );
		for ( const char * sFile : { "i.vxd", "i.vxp", "i.vxi" } )
			dFiles[bEnough].push_back ( tProgram.ReadText ( sFile ) );
	}
	EXPECT_TRUE ( dFiles[0] == dFiles[1] );
}

TEST ( Build, FailsWhereverTheDiskIsFull )
{
	TestProgram_c tProgram;
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	WriteManyRows ( tProgram, "common" );
	// This full run shows how large the files get, from which the limits are taken.
	ASSERT_EQ ( "[0] ", tProgram.Index () );
	for ( const std::string & sLimit : SizeLimits ( tProgram, "i" ) )
	{
		// with the signal ignored, a write beyond the limit fails as on a full disk
		const ProgramRun_t tRun = tProgram.Run ( "--quiet --config x.conf --rotate i", "trap '' XFSZ;" + sLimit );
		EXPECT_EQ ( 1, tRun.m_iStatus ) << sLimit;
		EXPECT_NE ( std::string::npos, tRun.m_sOut.find ( "ERROR: index 'i': " ) ) << sLimit << tRun.m_sOut;
		// The .new names are given only to a complete index, so a failed run must not leave this
		// header.
		EXPECT_FALSE ( std::filesystem::exists ( tProgram.Folder () + "/i.new.vex" ) ) << sLimit;
	}
}

// The output is compared whole: a writer that still tried its closed file would say so.
TEST ( Build, FailsForAnyFileThatCannotBeWritten )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\tb\t2\n" );
	tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_string = s\ntsvpipe_attr_multi = m" );
	const std::pair<const char *, const char *> dErrors[] = {
		{ "vxa", "sort_docinfo: write error: No space left on device" },
		{ "vxd", "i.vxd: write error: No space left on device" },
		{ "vxe", "i.vxe: write error: No space left on device" }, { "vxi", "dictionary write error (out of space?)" },
		{ "vxm", "i.vxm: write error: No space left on device" },
		{ "vxp", "i.vxp: write error: No space left on device" },
		{ "tmps", "i.tmps: write error: No space left on device" } };
	for ( const auto & [sExt, sError] : dErrors )
	{
		const std::string sFile = tProgram.Folder () + "/i." + sExt;
		std::filesystem::remove ( sFile );
		// /dev/full can be opened like any file, but each write to it fails for lack of space.
		// This makes exactly one file of the index fail at a time.
		std::filesystem::create_symlink ( "/dev/full", sFile );
		EXPECT_EQ ( std::string ( "[1] ERROR: index 'i': " ) + sError + ".\n", tProgram.Index () );
		EXPECT_FALSE ( std::filesystem::exists ( tProgram.Folder () + "/i.vex" ) );
		// Removes the link, so that the next case fails at its own file and not at this one.
		std::filesystem::remove ( sFile );
	}
}

TEST ( Build, KeepsTheOldHeaderWhenAFileCannotBeReplaced )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	ASSERT_EQ ( "[0] ", tProgram.Index () );
	const std::string sHeader = tProgram.ReadText ( "i.vex" );
	// stands for a file of another user, which would not stop root
	std::filesystem::remove ( tProgram.Folder () + "/i.vxi" );
	// A directory cannot be opened for writing, whoever runs the test.
	std::filesystem::create_directory ( tProgram.Folder () + "/i.vxi" );
	EXPECT_EQ ( "[1] ERROR: index 'i': failed to create i.vxi: Is a directory.\n", tProgram.Index () );
	EXPECT_EQ ( sHeader, tProgram.ReadText ( "i.vex" ) );
}

TEST ( Build, LeavesNoMixedIndexWhenItIsKilled )
{
	TestProgram_c tProgram;
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	int iStatus = -1;
	// The time until the kill grows by 30% each round, from 2 ms to 2.6 ms and so on, so the kills
	// hit ever later stages. The loop ends with the first run that is fast enough to finish.
	for ( double fSeconds = 0.002; iStatus; fSeconds *= 1.3 )
	{
		// Every round starts from a whole old index, so that the killed run is always one that
		// replaces files.
		WriteManyRows ( tProgram, "old" );
		ASSERT_EQ ( "[0] ", tProgram.Index () );
		WriteManyRows ( tProgram, "newer" );
		iStatus = tProgram
					  .Run ( "--quiet --config x.conf i",
						  "timeout --foreground --preserve-status -s KILL " + std::to_string ( fSeconds ) )
					  .m_iStatus;
		// A killed run gives 128 + 9 = 137; anything else but 0 is a failure of the program
		// itself.
		ASSERT_TRUE ( !iStatus || iStatus == 128 + SIGKILL ) << iStatus;
		// either an index is whole, or there is none
		if ( std::filesystem::exists ( tProgram.Folder () + "/i.vex" ) )
			ASSERT_TRUE ( tProgram.IsSound ( "i" ) ) << fSeconds;
	}
	EXPECT_TRUE ( tProgram.IsSound ( "i" ) );
}
