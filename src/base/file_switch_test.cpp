/*
 * Commits groups of renames and deletions in a scratch folder and checks that they take effect as
 * a whole or leave the folder as it was. Change_t makes a random change, lays out its files,
 * writes the list text by itself and replays the first steps of carrying it out, so that Finish()
 * can be started from every point at which a process may die. FilesOf() takes snapshots of names
 * and texts, which the tests compare before and after. What drops rights or mounts file systems
 * runs in a child process, and such tests skip themselves where the system doesn't allow it.
 */
#include "base/file_switch.h"

#include "base/checksum.h"
#include "base/test_folder.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sched.h>
#include <unistd.h>

namespace
{
using Files_t = std::map<std::string, std::string>;

/// One random change of files that begin with "a.", each holding its old name.
struct Change_t
{
	// Relative names and texts. A source holds "new " and the name of its target, so the text
	// shows which file ended up where.
	Files_t m_hBefore;
	std::vector<std::pair<std::string, std::string>> m_dMoves;
	std::vector<std::string> m_dDeletions;

	explicit Change_t ( std::mt19937 & tRandom )
	{
		// The last round always adds a move, so m_dMoves is never empty and DoSteps() may take its
		// last entry.
		for ( int i = 0; i < 6; i++ )
		{
			std::string sTo = "a." + std::to_string ( i );
			// About half of the names exist beforehand: deletions and moves must work with and
			// without a file there.
			if ( tRandom () % 2 )
				m_hBefore[sTo] = "old " + sTo;
			// 0 deletes, 1 moves and 2 leaves the name alone.
			unsigned uKind = tRandom () % 3;
			if ( !uKind )
				m_dDeletions.push_back ( sTo );
			if ( uKind == 1 || i == 5 )
			{
				// Odd numbers come from beside the list, as "a.new.3", even ones from another
				// folder, as "sub/b4.vxa". The extension is needed there, since MayMoveFrom()
				// refuses other files outside the folder of the list.
				std::string sFrom = i % 2 ? "a.new." + std::to_string ( i ) : "sub/b" + std::to_string ( i ) + ".vxa";
				// Happens only when the forced move of a.5 has drawn a deletion as well. The
				// target of a move must not be deleted.
				if ( !m_dDeletions.empty () && m_dDeletions.back () == sTo )
					m_dDeletions.pop_back ();
				m_dMoves.emplace_back ( sFrom, sTo );
				m_hBefore[sFrom] = "new " + sTo;
			}
		}
	}

	// Clears the folder first, so that each start from a step sees the same files, whatever the
	// previous one left.
	void Fill ( const TestFolder_c & tFolder ) const
	{
		for ( const auto & tEntry : std::filesystem::directory_iterator ( tFolder.Folder () ) )
			std::filesystem::remove_all ( tEntry );
		std::filesystem::create_directory ( tFolder.Folder () + "/sub" );
		for ( const auto & [sName, sText] : m_hBefore )
			tFolder.Write ( sName, sText );
	}
	/// The bytes that a killed process leaves.
	std::string List () const
	{
		// The order is that of WriteList(): all deletions, then each move as a pair of lines.
		std::string sList;
		for ( const std::string & sFile : m_dDeletions )
			sList += "-" + sFile + "\n";
		for ( const auto & [sFrom, sTo] : m_dMoves )
			sList += "<" + sFrom + "\n>" + sTo + "\n";
		return Sealed ( sList );
	}
	static std::string Sealed ( const std::string & sSteps )
	{
		// A dot, eight hex digits and a newline make the 10 bytes that ReadList() cuts off the
		// end.
		return sSteps + vexFormat ( ".%08x\n", vexCRC32 ( sSteps.c_str () ) ).scstr ();
	}
	/// The first steps of carrying the list out, as the process that was killed did them.
	size_t DoSteps ( const TestFolder_c & tFolder, size_t uSteps ) const
	{
		// Keeps to the order of CarryOut(): the last target goes first, then the deletions, then
		// the moves. If that order changes there, it must change here too.
		const std::filesystem::path tPath = tFolder.Folder ();
		size_t uDone = 0;
		auto fnRemove = [&] ( const std::string & sFile )
		{
			if ( uDone < uSteps )
				std::filesystem::remove ( tPath / sFile );
			// Counts skipped steps as well, so the result is the number of all steps, even when
			// uSteps is 0 and nothing is touched.
			uDone++;
		};
		fnRemove ( m_dMoves.back ().second );
		for ( const std::string & sFile : m_dDeletions )
			fnRemove ( sFile );
		for ( const auto & [sFrom, sTo] : m_dMoves )
			if ( uDone++ < uSteps )
				std::filesystem::rename ( tPath / sFrom, tPath / sTo );
		return uDone;
	}
};

Files_t FilesOf ( const TestFolder_c & tFolder )
{
	// Folders aren't recorded, so an empty "sub" makes no difference between snapshots.
	Files_t hFiles;
	for ( const auto & tEntry : std::filesystem::recursive_directory_iterator ( tFolder.Folder () ) )
		if ( tEntry.is_regular_file () )
		{
			std::string sName = std::filesystem::relative ( tEntry.path (), tFolder.Folder () );
			hFiles[sName] = tFolder.ReadText ( sName );
		}
	return hFiles;
}
} // namespace

TEST ( FileSwitch, IsFinishedFromEveryStep )
{
	TestFolder_c tFolder;
	// The fixed seed gives the same changes in each run, so a failing round can be repeated.
	std::mt19937 tRandom ( 12 );
	CVexString sError;
	for ( int iRound = 0; iRound < 10; iRound++ )
	{
		Change_t tChange ( tRandom );
		tChange.Fill ( tFolder );
		FileSwitch_c tSwitch ( tFolder.Path ( "a" ) );
		for ( const std::string & sFile : tChange.m_dDeletions )
			tSwitch.Delete ( tFolder.Path ( sFile ) );
		for ( const auto & [sFrom, sTo] : tChange.m_dMoves )
			tSwitch.Move ( tFolder.Path ( sFrom ), tFolder.Path ( sTo ) );
		ASSERT_TRUE ( tSwitch.Commit ( sError ) ) << sError.scstr ();
		// The result of the undisturbed commit is what every interrupted one has to reach.
		const Files_t hAfter = FilesOf ( tFolder );
		for ( const auto & [sFrom, sTo] : tChange.m_dMoves )
			EXPECT_EQ ( "new " + sTo, hAfter.at ( sTo ) );
		for ( const std::string & sFile : tChange.m_dDeletions )
			EXPECT_FALSE ( hAfter.contains ( sFile ) );

		// Two deletions and three moves, for example, give 1 + 2 + 3 = 6 steps.
		const size_t uSteps = tChange.DoSteps ( tFolder, 0 );
		// Runs up to uSteps itself: all steps are done then, but the list is still there.
		for ( size_t uDone = 0; uDone <= uSteps; uDone++ )
		{
			tChange.Fill ( tFolder );
			tFolder.Write ( "a.switch", tChange.List () );
			// A torn new list was never renamed into place, so Finish() has to remove it without
			// reading it.
			tFolder.Write ( "a.switch.new", "half a li" );
			tChange.DoSteps ( tFolder, uDone );
			// The second call finds no list and must succeed without changing anything.
			for ( int i = 0; i < 2; i++ )
			{
				ASSERT_TRUE ( FileSwitch_c::Finish ( tFolder.Path ( "a" ), sError ) ) << sError.scstr ();
				EXPECT_EQ ( hAfter, FilesOf ( tFolder ) ) << "round " << iRound << ", step " << uDone;
			}
		}
	}
}

TEST ( FileSwitch, RefusesListsOfOthers )
{
	TestFolder_c tFolder;
	const std::string sWhole = Change_t::Sealed ( "-a.1\n<a.new.2\n>a.2\n" );
	std::vector<std::string> dLists;
	// Every cut list is refused, by its length below 10 bytes and by its checksum from there on.
	for ( size_t i = 0; i < sWhole.size (); i++ )
		dLists.push_back ( sWhole.substr ( 0, i ) );
	// These checksums are right, so the steps themselves must be refused: "ab.1" doesn't begin
	// with "a.", "sub/secret" has no extension of an index, and "<a.new.2" alone is half a move.
	for ( const char * sSteps : { "-b.1\n", "-../a.1\n", "-sub/a.1\n", "-/etc/a.1\n", "-ab.1\n", "<a.new.2\n>b.2\n",
			  "<sub/secret\n>a.2\n", "<a.new.2\n", ">a.2\n", "<a.new.2\n-a.1\n", "?a.1\n", "-a.1" } )
		dLists.push_back ( Change_t::Sealed ( sSteps ) );
	// The named files exist, so that a step wrongly carried out would show in the snapshot.
	tFolder.Shell ( "mkdir sub; for f in a.1 a.2 ab.1 b.1 b.2 a.new.2 sub/a.1 sub/secret; do echo $f > $f; done" );
	for ( const std::string & sList : dLists )
	{
		tFolder.Write ( "a.switch", sList );
		const Files_t hBefore = FilesOf ( tFolder );
		CVexString sError;
		EXPECT_FALSE ( FileSwitch_c::Finish ( tFolder.Path ( "a" ), sError ) ) << sList;
		EXPECT_TRUE ( strstr ( sError.scstr (), "a.switch" ) );
		EXPECT_EQ ( hBefore, FilesOf ( tFolder ) ) << sList;
	}
}

TEST ( FileSwitch, ChangesNothingWhenItCantDoAll )
{
	TestFolder_c tFolder;
	tFolder.Shell ( "mkdir a.dir; for f in a.1 a.2 a.new.1 a.new.2 b.1 c.secret; do echo $f > $f; done" );
	const Files_t hBefore = FilesOf ( tFolder );
	// CheckMoves() has to find these before anything is written: b.1 is no file of "a", "missing"
	// can't be looked at, and a.dir is a folder.
	const struct
	{
		const char * m_sFrom;
		const char * m_sTo;
	} dCases[] = {
		{ "a.new.2", "b.1" }, { "missing", "a.2" }, { "a.new.2", "a.dir" }, { "/proc/self/stat.vxa", "a.2" } };
	for ( const auto & tCase : dCases )
	{
		FileSwitch_c tSwitch ( tFolder.Path ( "a" ) );
		// The deletion could succeed by itself. It also keeps Commit() from taking the short way
		// of a single rename.
		tSwitch.Delete ( tFolder.Path ( "a.1" ) );
		tSwitch.Move ( *tCase.m_sFrom == '/' ? CVexString ( tCase.m_sFrom ) : tFolder.Path ( tCase.m_sFrom ),
			tFolder.Path ( tCase.m_sTo ) );
		CVexString sError;
		EXPECT_FALSE ( tSwitch.Commit ( sError ) ) << tCase.m_sFrom;
		EXPECT_FALSE ( sError.IsEmpty () );
		EXPECT_EQ ( hBefore, FilesOf ( tFolder ) );
	}
}

TEST ( FileSwitch, ChangesNothingWhenAFileMayNotLeaveItsFolder )
{
	if ( geteuid () )
		GTEST_SKIP () << "needs files of another user";
	TestFolder_c tFolder;
	// The other user gets the main folder but not the two inside. He may not write to "locked"; he
	// may write to "sticky", but not take out a file of root.
	tFolder.Shell (
		"chown 65534 . && mkdir locked sticky && chmod 1777 sticky && touch a.1 locked/b.vxa sticky/b.vxa" );
	const Files_t hBefore = FilesOf ( tFolder );
	for ( const char * sFrom : { "locked/b.vxa", "sticky/b.vxa" } )
	{
		FileSwitch_c tSwitch ( tFolder.Path ( "a" ) );
		tSwitch.Delete ( tFolder.Path ( "a.1" ) );
		tSwitch.Move ( tFolder.Path ( sFrom ), tFolder.Path ( "a.2" ) );
		CVexString sError;
		// The rights can't be regained after setuid(), hence the child. It exits with 0 only when
		// setuid() worked and Commit() returned false.
		EXPECT_EXIT ( _exit ( setuid ( 65534 ) || tSwitch.Commit ( sError ) ), testing::ExitedWithCode ( 0 ), "" );
		EXPECT_EQ ( hBefore, FilesOf ( tFolder ) ) << sFrom;
	}
}

/// A link that leads to another disk has its own place in the folder.
TEST ( FileSwitch, MovesLinksWhereverTheyLead )
{
	TestFolder_c tFolder;
	tFolder.Shell ( "ln -s /proc/version a.new.1; echo new > a.new.2" );
	const std::string sLinked = tFolder.ReadText ( "a.new.1" );
	FileSwitch_c tSwitch ( tFolder.Path ( "a" ) );
	// Two moves make Commit() go by the list. CheckMoves() compares the folder's device and the
	// link's own mount, so the target in /proc doesn't count.
	tSwitch.Move ( tFolder.Path ( "a.new.1" ), tFolder.Path ( "a.1" ) );
	tSwitch.Move ( tFolder.Path ( "a.new.2" ), tFolder.Path ( "a.2" ) );
	CVexString sError;
	EXPECT_TRUE ( tSwitch.Commit ( sError ) ) << sError.scstr ();
	EXPECT_EQ ( sLinked, tFolder.ReadText ( "a.1" ) );
	EXPECT_EQ ( "new\n", tFolder.ReadText ( "a.2" ) );
}

/// On an overlay a file has the device of its layer, and its folder another.
TEST ( FileSwitch, MovesFilesWithinAnOverlayOnly )
{
	TestFolder_c tFolder;
	// a.new.2 lies in the lower layer and a.new.3 in the upper one. a.mount is in the right
	// folder, but another file is mounted over it.
	const std::string sMount = "mount --make-rprivate / && mkdir low up top && mount -t tmpfs low low && "
							   "mount -t tmpfs up up && mkdir up/files up/work low/sub && "
							   "for f in a.1 a.new.2 a.mount sub/b.vxa; do echo $f > low/$f; done && "
							   "mount -t overlay -o lowerdir=low,upperdir=up/files,workdir=up/work top top && "
							   "echo new > top/a.new.3 && echo up > up/b.vxa && mount --bind up/b.vxa top/a.mount";
	// A trial in a namespace of its own, whose mounts vanish with it. The bare folders are removed
	// so that mkdir works again later; s keeps the status of the mounts past rm.
	if ( tFolder.Shell ( "unshare --mount sh -c '" + sMount + "' 2>/dev/null; s=$?; rm -r low up top; exit $s" ) )
		GTEST_SKIP () << "may not mount an overlay";
	const auto fnMove = [&] ( const std::string & sFrom )
	{
		FileSwitch_c tSwitch ( tFolder.Path ( "top/a" ) );
		tSwitch.Delete ( tFolder.Path ( "top/a.1" ) );
		tSwitch.Move ( tFolder.Path ( sFrom ), tFolder.Path ( "top/a.2" ) );
		CVexString sError;
		return tSwitch.Commit ( sError );
	};
	const auto fnTry = [&]
	{
		// The child leaves the mounts of the parent alone, and its own end with it.
		ASSERT_FALSE ( unshare ( CLONE_NEWNS ) || tFolder.Shell ( sMount ) );
		// The first lies on another device. The second has the right folder, and only the
		// comparison of mounts finds it.
		for ( const char * sFrom : { "up/b.vxa", "top/a.mount" } )
		{
			const Files_t hBefore = FilesOf ( tFolder );
			EXPECT_FALSE ( fnMove ( sFrom ) ) << sFrom;
			EXPECT_EQ ( hBefore, FilesOf ( tFolder ) ) << sFrom;
		}
		// Each move replaces the a.2 of the one before, and a.1 is missing from the second on,
		// which a deletion allows.
		for ( const char * sFrom : { "top/a.new.2", "top/a.new.3", "top/sub/b.vxa" } )
		{
			const std::string sText = tFolder.ReadText ( sFrom );
			EXPECT_TRUE ( fnMove ( sFrom ) ) << sFrom;
			EXPECT_EQ ( sText, tFolder.ReadText ( "top/a.2" ) );
		}
	};
	// Failed expectations in the child don't reach the parent, so its exit code has to carry them.
	EXPECT_EXIT ( ( fnTry (), _exit ( HasFailure () ) ), testing::ExitedWithCode ( 0 ), "" );
}
