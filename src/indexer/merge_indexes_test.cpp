// Merging as a nightly job does it: locks, the place of the result, and what stops it.

#include "base/file.h"
#include "index/index.h"
#include "indexer/index_locks.h"
#include "indexer/test_program.h"

#include <gtest/gtest.h>
#include <map>
#include <thread>

namespace
{
/// Two built indexes: "i" with the documents 1 and 2, "j" with 2 and 3.
class MergeTest : public testing::Test
{
protected:
	// Index() gives the exit status in brackets and then the output, so "[0] " stands for a run
	// that succeeded and printed nothing. Tests that need the progress lines use Run() without
	// --quiet.
	TestProgram_c m_tProgram;

	void SetUp () override
	{
		// Index j inherits the settings of i and differs in source and path. Each line of the data
		// files holds the document, the text of f and gid, parted by tabs.
		m_tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_uint = gid", "",
			"source t : s { tsvpipe_command = cat t.tsv\n}\nindex j : i { source = t\npath = j\n}" );
		m_tProgram.Write ( "s.tsv", "1\tapple pear\t5\n2\tapple\t50\n" );
		m_tProgram.Write ( "t.tsv", "2\tplum\t7\n3\tapple\t8\n" );
		ASSERT_EQ ( "[0] ", m_tProgram.Index ( "i j" ) );
	}
	/// Documents and their attribute.
	std::string Rows ( const std::string & sIndex ) const
	{
		const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", m_tProgram.Path ( sIndex ).cstr () ) );
		// The error text takes the place of the rows, so a failed load shows up in the comparison.
		if ( !pIndex->Prealloc ( false ) )
			return pIndex->GetLastError ().scstr ();
		std::string sOut;
		const std::vector<uint8_t> dRows = m_tProgram.Read ( sIndex + ".vxa" );
		// A row takes 12 bytes here, with the document at 0 and gid at 8. That holds for a single
		// uint attribute, and as one byte of each is read, tests must keep both values below 256.
		for ( int64_t i = 0; i < pIndex->GetStats ().m_iTotalDocuments; i++ )
			sOut += std::to_string ( dRows[i * 12] ) + "=" + std::to_string ( dRows[i * 12 + 8] ) + " ";
		return sOut;
	}
	// The lock lasts as long as the returned object, so a caller has to keep it in a variable.
	std::unique_ptr<CVexIndex> Lock ( const std::string & sIndex ) const
	{
		std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", m_tProgram.Path ( sIndex ).cstr () ) );
		EXPECT_TRUE ( pIndex->Lock () );
		return pIndex;
	}
};
} // namespace

TEST_F ( MergeTest, PutsTheResultInPlace )
{
	EXPECT_EQ ( "[0] ", m_tProgram.Index ( "--merge i j" ) );
	// Document 2 is in both indexes, and the row of the source replaces that of the destination:
	// 2=50 becomes 2=7.
	EXPECT_EQ ( "1=5 2=7 3=8 ", Rows ( "i" ) );
	EXPECT_EQ ( "2=7 3=8 ", Rows ( "j" ) );
	// The range filters the destination, where it keeps document 3 with gid 8. Index i then brings
	// 1=5, 2=7 and 3=8.
	EXPECT_EQ ( "[0] ", m_tProgram.Index ( "--merge j i --merge-dst-range gid 8 8" ) );
	EXPECT_EQ ( "1=5 2=7 3=8 ", Rows ( "j" ) );
	EXPECT_EQ ( "[0] WARNING: index 'i': no such filter attribute 'x'\n",
		m_tProgram.Index ( "--merge i j --merge-dst-range x 8 8" ) );
	EXPECT_EQ ( "1=5 2=7 3=8 ", Rows ( "i" ) );
}

TEST_F ( MergeTest, LeavesTheLiveIndexToTheServer )
{
	// the server holds the lock of every index that it serves
	const auto pServed = Lock ( "i" );
	// A rotating merge doesn't ask for the live lock, so it succeeds while another holds it. The
	// range drops 2=50 from i, and j supplies 2=7.
	EXPECT_EQ ( "[0] ", m_tProgram.Index ( "--rotate --nohup --merge i j --merge-dst-range gid 1 9" ) );
	EXPECT_EQ ( "1=5 2=50 ", Rows ( "i" ) );
	EXPECT_EQ ( "1=5 2=7 3=8 ", Rows ( "i.new" ) );
}

TEST_F ( MergeTest, TakesWhatWaitsForTheServer )
{
	m_tProgram.Write ( "s.tsv", "1\tapple\t6\n9\tplum\t9\n" );
	m_tProgram.Write ( "t.tsv", "4\tpear\t4\n" );
	// Without a 'lookupd' section no server is told, so the new sets stay under ".new" and the run
	// ends with status 2.
	const std::string sNotRotated =
		"[2] WARNING: 'lookupd' section not found in config file.\nWARNING: indices NOT rotated.\n";
	ASSERT_EQ ( sNotRotated, m_tProgram.Index ( "--rotate i j" ) );
	ASSERT_EQ ( "1=5 2=50 ", Rows ( "i" ) );
	EXPECT_EQ ( sNotRotated, m_tProgram.Index ( "--rotate --merge i j" ) );
	// Both inputs are waiting sets: 1=6 and 9=9 from i.new, 4=4 from j.new. A row 2=50 or 3=8
	// would show that live files were read.
	EXPECT_EQ ( "1=6 4=4 9=9 ", Rows ( "i.new" ) );
	EXPECT_NE (
		std::string::npos, m_tProgram.Run ( "--config x.conf --rotate --nohup --merge j i" )
							   .m_sOut.find ( "index 'i': merging 'i.new', which the server has not taken yet\n" ) );

	// one that can't be read is passed over, and replaced
	m_tProgram.Write ( "i.new.vex", "x" );
	EXPECT_EQ (
		"[0] WARNING: index 'i': passing over 'i.new', which the server has not taken yet: i.new.vex is invalid "
		"header file (too old index version?)\n",
		m_tProgram.Index ( "--rotate --nohup --merge i j" ) );
	// The live i gives 2=50. The other rows come from j.new, into which the previous run merged
	// 1=6, 4=4 and 9=9.
	EXPECT_EQ ( "1=6 2=50 4=4 9=9 ", Rows ( "i.new" ) );
}

TEST_F ( MergeTest, ChangesInPlaceAreNotUndoneByWhatWaited )
{
	// Plays the server's part halfway: a build with --nohup stays in i.tmp.*, and the shell
	// renames each file, such as i.tmp.vxa to i.new.vxa, without touching the live index.
	const auto fnWait = [&] ( const char * sRows )
	{
		m_tProgram.Write ( "s.tsv", sRows );
		ASSERT_EQ ( "[0] ", m_tProgram.Index ( "--rotate --nohup i" ) );
		ASSERT_EQ ( 0, m_tProgram.Shell ( "for f in i.tmp.*; do mv $f i.new.${f#i.tmp.}; done" ) );
	};
	fnWait ( "1\tapple\t6\n" );
	EXPECT_EQ ( "[0] ", m_tProgram.Index ( "--merge i j" ) );
	// The waiting set was the base of the merge, hence 1=6 and not 1=5. Its content is in the live
	// index now, so it can go.
	EXPECT_EQ ( "1=6 2=7 3=8 ", Rows ( "i" ) );
	EXPECT_FALSE ( std::filesystem::exists ( m_tProgram.Folder () + "/i.new.vex" ) );

	fnWait ( "1\tapple\t7\n" );
	m_tProgram.Write ( "s.tsv", "9\tplum\t9\n" );
	// A build in place makes the waiting 1=7 out of date and has to drop it. If it stayed, the
	// next merge would start from it, and 1=7 would turn up in place of 9=9.
	EXPECT_EQ ( "[0] ", m_tProgram.Index ( "i" ) );
	EXPECT_EQ ( "[0] ", m_tProgram.Index ( "--rotate --nohup --merge i j" ) );
	EXPECT_EQ ( "2=7 3=8 9=9 ", Rows ( "i.new" ) );

	// the lock stays with its owner
	CVexString sError;
	IndexLocks_c tLocks ( m_tProgram.Path ( "i" ) );
	ASSERT_TRUE ( tLocks.LockBeside ( sError ) );
	EXPECT_TRUE ( tLocks.DropWaiting ( "i" ) );
	EXPECT_FALSE ( std::filesystem::exists ( m_tProgram.Folder () + "/i.new.vex" ) );
	// DropWaiting removes the waiting files but must not release the lock, which tLocks still
	// holds in this process. Another build therefore fails on it.
	EXPECT_EQ ( 0u, m_tProgram.Index ( "--rotate i" ).find ( "[1] FATAL: failed to lock i.tmp.vxl" ) );
}

TEST_F ( MergeTest, TakesNoSetThatWaitsForMissing )
{
	m_tProgram.Write ( "s.tsv", "9\tplum\t9\n" );
	const auto fnWait = [&]
	{
		ASSERT_EQ ( "[0] ", m_tProgram.Index ( "--rotate --nohup i" ) );
		ASSERT_EQ ( 0, m_tProgram.Shell ( "for f in i.tmp.*; do mv $f i.new.${f#i.tmp.}; done" ) );
		// The name still exists but can't be opened, unlike a header that is missing or damaged.
		m_tProgram.Hide ( "i.new.vex" );
	};
	fnWait ();
	// Passing over this set would lose document 9, which is nowhere else, so the merge refuses and
	// leaves it alone.
	EXPECT_EQ ( "[1] ERROR: index 'i': the server has not taken 'i.new' yet, and it can't be read: i.new.vex "
				"unreadable: Too many levels of symbolic links\n",
		m_tProgram.Index ( "--rotate --nohup --merge i j" ) );
	m_tProgram.Show ( "i.new.vex" );
	EXPECT_EQ ( "9=9 ", Rows ( "i.new" ) );

	m_tProgram.Hide ( "i.new.vex" );
	// A full build in place needs nothing from the waiting set, so it may delete even one that it
	// can't read. Only the copy that Hide put aside is left for the shell to remove.
	EXPECT_EQ ( "[0] ", m_tProgram.Index () );
	EXPECT_EQ ( 0, m_tProgram.Shell ( "rm i.new.vex.away; test -z \"$( ls | grep new )\"" ) );

	// no user can delete a folder in this way
	fnWait ();
	ASSERT_EQ ( 0, m_tProgram.Shell ( "rm i.new.vex && mkdir i.new.vex" ) );
	for ( const char * sRun : { "i", "--merge i j" } )
	{
		const std::string sResult = m_tProgram.Index ( sRun );
		EXPECT_EQ ( 0u, sResult.find ( "[1] " ) );
		EXPECT_NE ( std::string::npos,
			sResult.find ( "ERROR: index 'i': the older 'i.new' still waits for the server, which will undo this "
						   "change: unlink i.new.vex failed: Is a directory\n" ) )
			<< sResult;
	}
	// The header couldn't be removed, and the data files beside it are kept.
	EXPECT_TRUE ( std::filesystem::exists ( m_tProgram.Folder () + "/i.new.vxa" ) );
}

TEST_F ( MergeTest, WaitsWhileAServerTakesASet )
{
	for ( const char * sRun : { "--rotate --nohup i", "--rotate --nohup --merge i j" } )
	{
		auto pLock = Lock ( "i.tmp" );
		// Half a second is short enough for the run to wait it out. The thread uses pLock by
		// reference, so it is joined before pLock goes out of scope.
		std::thread tServer ( [&] { vexSleepMsec ( 500 ), pLock.reset (); } );
		EXPECT_EQ ( "[0] ", m_tProgram.Index ( sRun ) );
		tServer.join ();
	}
}

TEST_F ( MergeTest, CompletesOlderChangesBeforeItWritesBeside )
{
	// a merge was killed when its list of moves had just appeared
	m_tProgram.Write ( "s.tsv", "9\tplum\t9\n" );
	ASSERT_EQ ( "[0] ", m_tProgram.Index ( "--rotate --nohup i" ) );
	// This fsync does nothing until i.switch exists and then kills the process with signal 9. The
	// merge thus stops after its list of moves is written and before they are complete.
	ASSERT_TRUE ( m_tProgram.Compile ( "end.so", R"(
		#include <signal.h>
		#include <unistd.h>
		int fsync ( int i ) { return access ( "i.switch", 0 ) ? 0 : kill ( getpid (), 9 ); })" ) );
	// A shell reports death by a signal as 128 plus its number, so 137 is signal 9.
	ASSERT_EQ ( 137,
		m_tProgram
			.Run ( "--quiet --config x.conf --merge i j", "ASAN_OPTIONS=verify_asan_link_order=0 LD_PRELOAD=./end.so" )
			.m_iStatus );
	m_tProgram.Hide ( "i.switch" );
	// While the list can't be read, a build must not start: it would overwrite the temporary files
	// that the list may still have to move.
	EXPECT_EQ ( "[1] FATAL: open i.switch failed: Too many levels of symbolic links, will not index.\n",
		m_tProgram.Index ( "--rotate --nohup i" ) );
	m_tProgram.Show ( "i.switch" );
	EXPECT_EQ ( "[0] ", m_tProgram.Index ( "--rotate --nohup i" ) );
	// The build finished the moves of the killed merge first, so the live index holds the merged
	// rows. Its own row 9=9 went to the temporary files.
	EXPECT_EQ ( "1=5 2=7 3=8 ", Rows ( "i" ) );
}

TEST_F ( MergeTest, RefusesWhatOthersUse )
{
	const std::string sLocked = " is already locked; lock: ";
	// The third lock is that of the temporary files, and its error names the index they belong to,
	// not "i.tmp".
	for ( const auto & [sLock, sName] : { std::pair ( "i", "i" ), std::pair ( "j", "j" ), std::pair ( "i.tmp", "i" ) } )
	{
		const auto pLock = Lock ( sLock );
		const std::string sResult = m_tProgram.Index ( "--merge i j" );
		EXPECT_EQ ( 0u, sResult.find ( std::string ( "[1] ERROR: index '" ) + sName + "'" + sLocked ) ) << sResult;
	}
	// a build that rotates writes the same temporary files
	const auto pLock = Lock ( "i.tmp" );
	EXPECT_EQ ( 0u, m_tProgram.Index ( "--rotate --nohup --merge i j" ).find ( "[1] ERROR: index 'i'" + sLocked ) );

	// The mere presence of this file counts as updated MVA. The lock on i.tmp is still held, yet
	// the message is about MVA, as the files are checked before locks are taken.
	m_tProgram.Write ( "j.mvp", "x" );
	EXPECT_EQ ( "[1] ERROR: index 'j': merge prohibited due to updated MVA.\n", m_tProgram.Index ( "--merge i j" ) );
	EXPECT_EQ ( "1=5 2=50 ", Rows ( "i" ) );
}

TEST_F ( MergeTest, CountsTheWordsThatAreLeft )
{
	m_tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_uint = gid", "index_field_lengths = 1",
		"source t : s { tsvpipe_command = cat t.tsv\n}\nindex j : i { source = t\npath = j\n}" );
	ASSERT_EQ ( "[0] ", m_tProgram.Index ( "i j" ) );
	ASSERT_EQ ( "[0] ", m_tProgram.Index ( "--merge i j" ) );
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", m_tProgram.Path ( "i" ).cstr () ) );
	ASSERT_TRUE ( pIndex->Prealloc ( false ) );
	// Document 2 of i, with its one word, is replaced. Adding up the lengths of both indexes would
	// give 3 + 2 = 5.
	EXPECT_EQ ( 4, *pIndex->GetFieldLens () ) << "apple pear, plum, apple";
}

TEST_F ( MergeTest, NamesIndexesInTheirNotices )
{
	m_tProgram.Write ( "w.txt", "plum > !\n" );
	m_tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_uint = gid", "wordforms = w.txt",
		"source t : s { tsvpipe_command = cat t.tsv\n}\nindex j : i { source = t\npath = j\n}" );
	m_tProgram.Index ( "i j" );
	// Both indexes use w.txt, j by inheritance, and the merge is expected to give one notice,
	// under the name of j.
	EXPECT_EQ ( "[0] WARNING: index 'j': no destination token found (wordform='plum > !', file='w.txt'). IGNORED.\n",
		m_tProgram.Index ( "--merge i j" ) );
}

TEST_F ( MergeTest, SaysThatTheWordsOfTheNewerIndexAreOthers )
{
	const std::string sColumns = "tsvpipe_field = f\ntsvpipe_attr_uint = gid";
	const auto fnMerge = [&] ( const char * sKeys, const char * sOtherKeys )
	{
		// Here j does not inherit from i, so sKeys applies to i alone and sOtherKeys to j alone.
		m_tProgram.Configure ( sColumns, sKeys,
			std::string ( "source t : s { tsvpipe_command = cat t.tsv\n}\nindex j { source = t\npath = j\n" ) +
				sOtherKeys + "\n}" );
		EXPECT_EQ ( "[0] ", m_tProgram.Index ( "i j" ) );
		return m_tProgram.Index ( "--merge i j" );
	};
	m_tProgram.Write ( "forms.txt", "red > blue\n" );
	m_tProgram.Write ( "stops.txt", "the\n" );
	EXPECT_EQ (
		"[0] WARNING: index 'i': 'j' was built with another morphology; some of its documents may not be found\n",
		fnMerge ( "morphology = stem_en", "" ) );
	// All the settings that differ are gathered into one warning, whichever side sets them.
	EXPECT_EQ ( "[0] WARNING: index 'i': 'j' was built with another charset_table, min_word_len, stopwords, wordforms, "
				"regexp_filter; some of its documents may not be found\n",
		fnMerge ( "charset_table = a..z\nregexp_filter = a => b", "min_word_len = 2\nstopwords = stops.txt\n"
																  "wordforms = forms.txt" ) );
	// No morphology and "none" are the same, and phrase_boundary doesn't count as a difference in
	// words.
	EXPECT_EQ ( "[0] ", fnMerge ( "morphology = none", "phrase_boundary = ." ) );
	// A minimum length for stemming matters only when something is stemmed. The next case sets a
	// stemmer in both, and the same key then brings the warning.
	EXPECT_EQ ( "[0] ", fnMerge ( "", "min_stemming_len = 5" ) );
	EXPECT_EQ (
		"[0] WARNING: index 'i': 'j' was built with another min_stemming_len; some of its documents may not be found\n",
		fnMerge ( "morphology = stem_en", "morphology = stem_en\nmin_stemming_len = 5" ) );
}

TEST_F ( MergeTest, SaysThatFilesOfWordsHaveChangedSinceTheOlderIndex )
{
	for ( const std::string sLimit : { "embedded_limit = 0\n", "" } )
	{
		m_tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_uint = gid",
			sLimit + "wordforms = forms.txt\nstopwords = stops.txt\nexceptions = exceptions.txt",
			"source t : s { tsvpipe_command = cat t.tsv\n}\nindex j : i { source = t\npath = j\n}" );
		m_tProgram.Write ( "forms.txt", "red > blue\n" );
		m_tProgram.Write ( "stops.txt", "the\n" );
		m_tProgram.Write ( "exceptions.txt", "a & b => ab\n" );
		ASSERT_EQ ( "[0] ", m_tProgram.Index ( "i" ) );
		// Moves the times of the files but not their content. The merge has to stay silent, so a
		// new time alone must not count as a change.
		m_tProgram.Shell ( "touch -d '1 hour ago' *.txt" );
		ASSERT_EQ ( "[0] ", m_tProgram.Index ( "j" ) );
		EXPECT_EQ ( "[0] ", m_tProgram.Index ( "--merge i j" ) ) << sLimit;

		// Now the content changes, and only j is built again, so i still stands for the older
		// words.
		m_tProgram.Shell (
			"echo 'c & d => cd' >>exceptions.txt; echo an >>stops.txt; echo 'cat > feline' >>forms.txt" );
		ASSERT_EQ ( "[0] ", m_tProgram.Index ( "j" ) );
		// without copies of its own the older one reads them anew, and its own documents may be lost, too
		EXPECT_EQ ( std::string ( "[0] WARNING: index 'i': 'j' was built with another exceptions, stopwords, "
								  "wordforms; some of its documents may not be found\n" ) +
						( sLimit.empty () ? "" : "WARNING: index 'i': 'forms.txt' differs from the original\n" ),
			m_tProgram.Index ( "--merge i j" ) );
	}
}

TEST_F ( MergeTest, CountsDocumentsWithoutAttributesOnce )
{
	m_tProgram.Write ( "t.xml", "<vexlor:docset><vexlor:document id=\"2\"><f>red fox</f></vexlor:document>"
								"<vexlor:killlist><id>2</id><id>9</id></vexlor:killlist></vexlor:docset>" );
	for ( const char * sDocinfo : { "none", "inline" } )
	{
		// With docinfo "none" there is nowhere to keep an attribute, so gid becomes a field in
		// both sources.
		const std::string sAttr = *sDocinfo == 'i' ? "_attr_uint = gid\n" : "_field = gid\n";
		m_tProgram.Configure ( "tsvpipe_field = f\ntsvpipe" + sAttr, "docinfo = " + std::string ( sDocinfo ),
			"source t { type = xmlpipe2\nxmlpipe_command = cat t.xml\nxmlpipe_field = f\nxmlpipe" + sAttr +
				"}\nindex j : i { source = t\npath = j\n}" );
		ASSERT_EQ ( 0, m_tProgram.Run ( "--config x.conf i j" ).m_iStatus );
		const auto fnCount = [&] ( const std::string & sArgs )
		{
			EXPECT_EQ ( 0, m_tProgram.Run ( "--config x.conf --merge i j " + sArgs ).m_iStatus );
			const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", m_tProgram.Path ( "i" ).cstr () ) );
			EXPECT_TRUE ( pIndex->Prealloc ( false ) );
			return pIndex->GetStats ().m_iTotalDocuments;
		};
		// Repeating the merge must not add document 2 again: the count stays at 2, for document 1
		// of i and document 2 of j.
		for ( int i = 0; i < 3; i++ )
			EXPECT_EQ ( 2, fnCount ( "" ) ) << sDocinfo;
		// The range drops document 1 from the destination, and document 2 comes from j, which
		// leaves one.
		EXPECT_EQ ( 1, fnCount ( "--merge-dst-range @id 2 9" ) ) << sDocinfo;
	}
}

TEST_F ( MergeTest, IsNotStoppedByNotices )
{
	m_tProgram.Write ( "exceptions.txt", "a & b => ab\n" );
	m_tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_uint = gid",
		"embedded_limit = 0\nexceptions = " + std::string ( m_tProgram.Path ( "exceptions.txt" ).cstr () ),
		"source t : s { tsvpipe_command = cat t.tsv\n}\nindex j : i { source = t\npath = j\n}" );
	ASSERT_EQ ( "[0] ", m_tProgram.Index ( "i j" ) );
	m_tProgram.Write ( "exceptions.txt", "a & b => ab\nc & d => cd\n" );
	// The file has changed since the build, and the indexes hold no copy of it. Notices may follow
	// the status, so only the status and the rows are fixed.
	const std::string sResult = m_tProgram.Index ( "--merge i j" );
	EXPECT_EQ ( 0u, sResult.find ( "[0] " ) ) << sResult;
	EXPECT_EQ ( "1=5 2=7 3=8 ", Rows ( "i" ) );
}

TEST_F ( MergeTest, LeavesTheIndexWholeWhereverTheDiskIsFull )
{
	std::string sRows;
	// 3001 is prime, so each of the 3000 documents gets a word of its own, in scattered order:
	// word1917 for 1, word833 for 2. This makes the files large enough for many limits.
	for ( int i = 1; i <= 3000; i++ )
		sRows += std::to_string ( i ) + "\tword" + std::to_string ( i * 7919 % 3001 ) + " common common\t7\n";
	m_tProgram.Write ( "s.tsv", sRows );
	ASSERT_EQ ( "[0] ", m_tProgram.Index () );
	std::map<std::string, std::string> hBefore;
	uintmax_t uLargest = 0;
	for ( const auto & tEntry : std::filesystem::directory_iterator ( m_tProgram.Folder () ) )
	{
		const std::string sName = tEntry.path ().filename ().string ();
		hBefore[sName] = m_tProgram.ReadText ( sName );
		// Only files of i count, as the largest of them bounds the limits to try.
		uLargest = std::max ( uLargest, sName.starts_with ( "i." ) ? tEntry.file_size () : 0 );
	}
	// The limit is in blocks of 512 bytes and grows by about half each time: 1, 2, 4, 7, 11, 17.
	// It stays below the largest file of i, so that a merge can't fit.
	for ( uintmax_t uBlocks = 1; uBlocks * 512 < uLargest; uBlocks += 1 + uBlocks / 2 )
	{
		// Going over a file size limit normally kills a process with SIGXFSZ. With that signal
		// ignored the write fails instead, much as on a full disk, and the merge has to report it.
		const ProgramRun_t tRun = m_tProgram.Run (
			"--quiet --config x.conf --merge i j", "trap '' XFSZ; ulimit -f " + std::to_string ( uBlocks ) + ";" );
		EXPECT_EQ ( 1, tRun.m_iStatus ) << uBlocks;
		EXPECT_NE ( std::string::npos, tRun.m_sOut.find ( "FATAL: failed to merge index 'j' into index 'i': " ) )
			<< tRun.m_sOut;
		for ( const auto & tEntry : std::filesystem::directory_iterator ( m_tProgram.Folder () ) )
		{
			const std::string sName = tEntry.path ().filename ().string ();
			// A file that was not there before fails this check as well, so a failed merge must
			// leave no temporary files behind.
			if ( !sName.ends_with ( ".vxl" ) ) // a lock ends with its process
				EXPECT_TRUE ( hBefore.count ( sName ) && hBefore[sName] == m_tProgram.ReadText ( sName ) )
					<< sName << " " << uBlocks;
		}
	}
}
