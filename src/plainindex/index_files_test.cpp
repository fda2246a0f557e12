/*
 * Checks on real files in a temporary folder how index files are moved, deleted and locked.
 * WriteSet() gives all files of a set the same text, and List() puts names and contents into one
 * string, so comparing it before and after a call shows what was moved, changed or lost. The lock
 * tests fork, because the rival has to be another process.
 */
#include "plainindex/index_files.h"

#include "base/test_folder.h"
#include "plainindex/plain_index.h"

#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <unistd.h>

namespace
{
void WriteSet ( const TestFolder_c & tFolder, const std::string & sBase, const std::string & sText, uint32_t uVersion )
{
	// Follows the extension lists, so version 2 gets eight files too. Neither .mvp nor the lock
	// file is among them; tests that need these write them.
	for ( int i = 0; i < vexGetExtCount ( uVersion ); i++ )
		tFolder.Write ( sBase + vexGetExts ( VEX_EXT_TYPE_CUR, uVersion )[i], sText );
}

/// Names and contents of all files.
std::string List ( const TestFolder_c & tFolder )
{
	std::vector<std::string> dNames;
	for ( const auto & tEntry : std::filesystem::directory_iterator ( tFolder.Folder () ) )
		dNames.push_back ( tEntry.path ().filename () );
	// The iterator promises no order, and the strings are compared whole.
	std::sort ( dNames.begin (), dNames.end () );
	std::string sList;
	// With an error code, is_directory() returns false for a hidden file instead of throwing.
	std::error_code tHidden;
	for ( const std::string & sName : dNames )
	{
		const bool bFolder = std::filesystem::is_directory ( tFolder.Folder () + "/" + sName, tHidden );
		sList += sName + "=" + ( bFolder ? "" : tFolder.ReadText ( sName ) ) + " ";
	}
	return sList;
}
} // namespace

TEST ( IndexFiles, MovesTheFilesOfItsVersionAndReplacesAWholeSet )
{
	TestFolder_c tFolder;
	WriteSet ( tFolder, "a", "new", 2 );
	WriteSet ( tFolder, "b", "old", 2 );
	tFolder.Write ( "a.vxl", "lock" );
	// Version 2 has just .vex, .vxa, .vxi and .vxd. The four later files stay on both sides, and
	// so does the lock, which a rename of the set leaves out.
	IndexFiles_c tFiles ( 2, tFolder.Path ( "a" ) );
	ASSERT_TRUE ( tFiles.RenameBase ( tFolder.Path ( "b" ) ) ) << tFiles.ErrorMsg ().scstr ();
	EXPECT_EQ ( "a.vxk=new a.vxl=lock a.vxm=new a.vxp=new a.vxs=new "
				"b.vex=new b.vxa=new b.vxd=new b.vxi=new b.vxk=old b.vxm=old b.vxp=old b.vxs=old ",
		List ( tFolder ) );
}

TEST ( IndexFiles, AFailedMoveLeavesBothSetsWhole )
{
	TestFolder_c tFolder;
	WriteSet ( tFolder, "a", "new", 43 );
	WriteSet ( tFolder, "b", "old", 43 );
	// With version 0 no set is complete, and nothing may move.
	IndexFiles_c tUnread ( 0, tFolder.Path ( "a" ) );
	EXPECT_FALSE ( tUnread.HasAllFiles () );
	EXPECT_FALSE ( tUnread.RenameBase ( tFolder.Path ( "b" ) ) );
	EXPECT_TRUE ( tUnread.ErrorMsg ().Ends ( "a: the version of the files is not known" ) );
	// Set "a" has no .mvp, so a rename that succeeds would delete this one. After a failed one it
	// must still be there.
	tFolder.Write ( "b.mvp", "old lists" );
	unlink ( tFolder.Path ( "a.vxs" ).cstr () );
	std::string sBefore = List ( tFolder );
	IndexFiles_c tFiles ( 43, tFolder.Path ( "a" ) );
	EXPECT_FALSE ( tFiles.HasAllFiles () );
	EXPECT_FALSE ( tFiles.RenameBase ( tFolder.Path ( "b" ) ) );
	EXPECT_TRUE ( tFiles.ErrorMsg ().Ends ( "b.vxs failed: No such file or directory" ) );
	EXPECT_EQ ( sBefore, List ( tFolder ) );

	// a folder in the place of a file makes the last rename fail
	tFolder.Write ( "a.vxs", "new" );
	unlink ( tFolder.Path ( "b.vxe" ).cstr () );
	std::filesystem::create_directory ( tFolder.Folder () + "/b.vxe" );
	sBefore = List ( tFolder );
	EXPECT_FALSE ( tFiles.RenameBase ( tFolder.Path ( "b" ) ) );
	EXPECT_EQ ( sBefore, List ( tFolder ) );

	// lists that can't be read are not missing
	std::filesystem::remove ( tFolder.Folder () + "/b.vxe" );
	tFolder.Write ( "a.mvp", "new lists" );
	tFolder.Hide ( "a.mvp" );
	sBefore = List ( tFolder );
	EXPECT_FALSE ( tFiles.RenameBase ( tFolder.Path ( "b" ) ) );
	// The error shows that the move was tried. Taken as missing, the new lists would be left
	// behind and the rename would succeed.
	EXPECT_TRUE ( tFiles.ErrorMsg ().Ends ( "b.mvp failed: Too many levels of symbolic links" ) );
	EXPECT_EQ ( sBefore, List ( tFolder ) );
}

TEST ( IndexFiles, NoMixedSetHasAHeader )
{
	TestFolder_c tFolder;
	WriteSet ( tFolder, "a", "new", 43 );
	WriteSet ( tFolder, "b", "old", 43 );
	// The kernel queues the events in order, so they can be read after the rename. Without
	// blocking, an empty queue fails the test instead of hanging it.
	const int iWatch = inotify_init1 ( IN_NONBLOCK );
	ASSERT_GE ( inotify_add_watch ( iWatch, tFolder.Folder ().c_str (), IN_MOVE | IN_DELETE ), 0 );
	ASSERT_TRUE ( IndexFiles_c ( 43, tFolder.Path ( "a" ) ).RenameBase ( tFolder.Path ( "b" ) ) );

	alignas ( inotify_event ) char dEvents[16384];
	const ssize_t iRead = read ( iWatch, dEvents, sizeof ( dEvents ) );
	close ( iWatch );
	std::vector<std::string> dMoves; // of the files of "b"
	for ( const char * p = dEvents; p < dEvents + iRead; )
	{
		const inotify_event * pEvent = reinterpret_cast<const inotify_event *> ( p );
		const std::string sName = pEvent->name;
		// Leaves out the files of "a" and also b.mvp.
		if ( sName.starts_with ( "b.v" ) )
			dMoves.push_back ( ( pEvent->mask & IN_MOVED_TO ? "+" : "-" ) + sName );
		// Events differ in length: len counts the name with its padding.
		p += sizeof ( *pEvent ) + pEvent->len;
	}
	// Nine files arrive, and the old header leaves before them. The other eight are replaced by
	// the renames themselves, which report no deletion.
	ASSERT_EQ ( 10u, dMoves.size () );
	EXPECT_EQ ( "-b.vex", dMoves.front () );
	EXPECT_EQ ( "+b.vex", dMoves.back () );
}

TEST ( IndexFiles, AMoveTakesNoUpdatedListsOfTheOldSetAlong )
{
	TestFolder_c tFolder;
	WriteSet ( tFolder, "a", "new", 43 );
	tFolder.Write ( "b.mvp", "old lists" );
	ASSERT_TRUE ( IndexFiles_c ( 43, tFolder.Path ( "a" ) ).RenameBase ( tFolder.Path ( "b" ) ) );
	EXPECT_FALSE ( vexIsReadable ( tFolder.Path ( "b.mvp" ) ) );
}

TEST ( IndexFiles, RollbackMakesTheTargetEqual )
{
	TestFolder_c tFolder;
	tFolder.Write ( "a.old.vex", "1" );
	tFolder.Write ( "a.vex", "2" );
	// There is no a.old.mvp, so this one is deleted. Files missing on both sides are no failure.
	tFolder.Write ( "a.mvp", "2" );
	ASSERT_TRUE ( IndexFiles_c ( 43, tFolder.Path ( "a" ) ).RollbackSuff ( ".old", "" ) );
	EXPECT_EQ ( "a.vex=1 ", List ( tFolder ) );
}

TEST ( IndexFiles, ReadsTheVersionOfAHeader )
{
	const struct
	{
		std::string sHeader;
		// A case without a text expects the header to be accepted.
		const char * sError;
	} dCases[] = { { "VEXX\x2b", "" }, { "VEXX\x01", "" }, { std::string ( "VEXX\0", 5 ), "is v.0, binary is v.43" },
		{ "VEXX\x2c", "is v.44, binary is v.43" }, { "XXEV\x2b", "seems built on big-endian host." },
		{ "WHAT\x2b", "is invalid header file (too old index version?)" } };
	TestFolder_c tFolder;
	for ( const auto & tCase : dCases )
	{
		// The three zeros fill the version up to 32 bits, lowest byte first: 0x2b is read as 43
		// and 0x2c as 44.
		tFolder.Write ( "a.vex", tCase.sHeader + std::string ( 3, '\0' ) );
		IndexFiles_c tFiles ( 43, tFolder.Path ( "a" ) );
		EXPECT_EQ ( !*tCase.sError, tFiles.ReadVersion ( "" ) );
		EXPECT_TRUE ( strstr ( tFiles.ErrorMsg ().scstr (), tCase.sError ) ) << tFiles.ErrorMsg ().scstr ();
	}
}

TEST ( IndexFiles, DeletesOldSetsOnlyWhenToldTo )
{
	TestFolder_c tFolder;
	WriteSet ( tFolder, "a", "", 43 );
	// Another index whose name begins the same: deletion must go by exact names and not by prefix.
	tFolder.Write ( "ab.vex", "1" );
	std::string sBefore = List ( tFolder );
	vexUnlinkIndex ( tFolder.Path ( "a" ).cstr (), false );
	EXPECT_EQ ( sBefore, List ( tFolder ) );
	vexUnlinkIndex ( tFolder.Path ( "a" ).cstr (), true );
	EXPECT_EQ ( "ab.vex=1 ", List ( tFolder ) );

	// behind a header that stays the other files stay as well
	WriteSet ( tFolder, "c", "", 43 );
	std::filesystem::remove ( tFolder.Folder () + "/c.vex" );
	// Unlinking a folder fails with an error other than ENOENT, which makes Unlink() stop at the
	// header.
	std::filesystem::create_directory ( tFolder.Folder () + "/c.vex" );
	sBefore = List ( tFolder );
	EXPECT_FALSE ( IndexFiles_c ( 43, tFolder.Path ( "c" ) ).Unlink ( "" ) );
	EXPECT_EQ ( sBefore, List ( tFolder ) );
	std::filesystem::remove ( tFolder.Folder () + "/c.vex" );
	EXPECT_TRUE ( IndexFiles_c ( 43, tFolder.Path ( "c" ) ).Unlink ( "" ) );

	WriteSet ( tFolder, "a", "", 43 );
	vexSetUnlinkOld ( true );
	vexUnlinkIndex ( tFolder.Path ( "a" ).cstr (), false );
	// The setting is global and would reach into the tests that follow.
	vexSetUnlinkOld ( false );
	EXPECT_EQ ( "ab.vex=1 ", List ( tFolder ) );
}

TEST ( PlainIndex, LocksOthersOutAndTakesItsLockAlong )
{
	TestFolder_c tFolder;
	auto fnOtherCanLock = [&] ( const char * sName )
	{
		pid_t iChild = fork ();
		if ( !iChild )
		{
			CVexIndex_VLN tOther ( "other", tFolder.Path ( sName ).cstr () );
			// _exit() runs no destructors, so tOther doesn't clean up after a lock it got. 1 means
			// that it got the lock, 0 that it was kept out.
			_exit ( tOther.Lock () ? 1 : 0 );
		}
		int iStatus = 0;
		waitpid ( iChild, &iStatus, 0 );
		return WEXITSTATUS ( iStatus ) == 1;
	};
	{
		CVexIndex_VLN tIndex ( "test", tFolder.Path ( "a" ).cstr () );
		WriteSet ( tFolder, "a", "", 43 );
		ASSERT_TRUE ( tIndex.Lock () );
		EXPECT_TRUE ( tIndex.Lock () );
		EXPECT_FALSE ( fnOtherCanLock ( "a" ) );
		ASSERT_TRUE ( tIndex.Rename ( tFolder.Path ( "b" ).cstr () ) );
		EXPECT_FALSE ( fnOtherCanLock ( "b" ) );
	}
	// The index went at the end of the scope, and its lock file with it, under the new name.
	EXPECT_FALSE ( vexIsReadable ( tFolder.Path ( "b.vxl" ) ) );
	CVexIndex_VLN tLost ( "test", tFolder.Path ( "missing/a" ).cstr () );
	EXPECT_FALSE ( tLost.Lock () );
	EXPECT_TRUE ( strstr ( tLost.GetLastError ().scstr (), "failed to open " ) );
}

// Each deletes the lock file when it is done, while others may have it open already.
TEST ( PlainIndex, NeverLocksForTwoAtATime )
{
	TestFolder_c tFolder;
	const CVexString sOwner = tFolder.Path ( "owner" );
	std::vector<pid_t> dChildren;
	for ( int i = 0; i < 4; i++ )
	{
		// The parent goes on to the next fork; a child stays in the loop below and leaves by
		// _exit().
		dChildren.push_back ( fork () );
		if ( dChildren.back () )
			continue;
		for ( int iLocked = 0; iLocked < 2000; )
		{
			CVexIndex_VLN tIndex ( "test", tFolder.Path ( "a" ).cstr () );
			// Failed tries don't count: a child that ends with 0 has held the lock 2000 times.
			if ( !tIndex.Lock () )
				continue;
			// O_EXCL makes this fail while another child is between its open and its unlink. Both
			// happen while tIndex has the lock, so a failure means two owners at once.
			const int iFD = open ( sOwner.cstr (), O_CREAT | O_EXCL, 0600 );
			if ( iFD < 0 )
				_exit ( 1 );
			close ( iFD );
			unlink ( sOwner.cstr () );
			iLocked++;
		}
		_exit ( 0 );
	}
	for ( pid_t iChild : dChildren )
	{
		// A status of 0 is a normal exit with code 0; a crash or code 1 gives another value.
		int iStatus = -1;
		waitpid ( iChild, &iStatus, 0 );
		EXPECT_EQ ( 0, iStatus );
	}
}

TEST ( PlainIndex, JugglesOneFileAndPutsTheOldOneBack )
{
	TestFolder_c tFolder;
	CVexIndex_VLN tIndex ( "test", tFolder.Path ( "a" ).cstr () );
	CVexString sError;
	tFolder.Write ( "a.mvp.tmpnew", "1" );
	// A swap needs an old file, and there is none yet. The new one has to survive this for the
	// next call.
	EXPECT_FALSE ( tIndex.JuggleFile ( "mvp", sError, true ) );
	ASSERT_TRUE ( tIndex.JuggleFile ( "mvp", sError, false ) );
	EXPECT_EQ ( "a.mvp=1 ", List ( tFolder ) );
	for ( bool bNeedSwap : { false, true } )
	{
		// The .tmpnew file is used up, so both ways fail, and the old file must be in its place
		// afterwards.
		EXPECT_FALSE ( tIndex.JuggleFile ( "mvp", sError, bNeedSwap ) );
		EXPECT_TRUE ( strstr ( sError.cstr (), "a.mvp.tmpnew' to '" ) ) << sError.cstr ();
		EXPECT_EQ ( "a.mvp=1 ", List ( tFolder ) );
	}
}
