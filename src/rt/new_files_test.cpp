// A server that takes the files of new builds, and is killed at any moment.

#include "plainindex/build/build_fixture.h"
#include "plainindex/index_files.h"
#include "plainindex/new_files.h"
#include "rt/logged_fixture.h"

#include <csignal>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

namespace
{
/// One document, whose value changes by updates and by builds.
class Server_c
{
public:
	explicit Server_c ( BuildTest_t & tTest ) : m_tTest ( tTest ), m_sPath ( tTest.m_tFolder.Path ( "t" ) )
	{
		const std::string sText = "lookupd\n{\nbinlog_path = " + tTest.m_tFolder.Folder () + "\n}\n";
		Check ( m_tParser.Parse ( "test.conf", sText.c_str () ) );
		const CVexConfigSection & hServer = *vexGetSection ( m_tParser.m_tConfig, "lookupd" );
		vexRTInit ( hServer, true, nullptr );
		vexRTConfigure ( hServer, true );
		CVexString sError;
		// The lock comes before anything reads the files, and the log is replayed only when the
		// index is open.
		Check ( vexLockFileSet ( m_sPath, m_iLock, sError ) ); // also completes what was left halfway
		const bool bOpen = Open ();
		vexReplayBinlog ( [&] ( const CVexString & ) { return bOpen ? m_pIndex.get () : nullptr; } );
		// Files that were built before a kill but not yet taken are taken here. A refusal is
		// ignored, and the old files stay in use.
		TakeNewFiles ();
	}
	/// For the files and the log it is like a kill.
	~Server_c ()
	{
		// The index goes before the lock on its files, and the log ends last. Nothing is saved
		// here, so updates since the last save are only in the log.
		m_pIndex.reset ();
		vexUnlockFileSet ( m_sPath, m_iLock );
		vexRTDone ();
	}
	void Update ( uint32_t uValue )
	{
		CVexAttrUpdate tUpdate;
		tUpdate.m_dAttributes.Add ( "gid" );
		tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
		tUpdate.m_dPool.Add ( uValue );
		tUpdate.m_dDocids.Add ( 1 );
		tUpdate.m_dRows.Add ( nullptr );
		tUpdate.m_dRowOffset.Add ( 0 );
		CVexString sError, sWarning;
		Check ( m_pIndex->UpdateAttributes ( tUpdate, -1, sError, sWarning ) == 1 );
	}
	void Save ()
	{
		CVexString sError;
		Check ( m_pIndex->SaveAttributes ( sError ) );
	}
	/// That the log writes its list and drops the files that nobody needs.
	void SaveAnother ()
	{
		int64_t iTID = 0;
		const uint64_t uQuery = 1;
		// Writes a change of another index to the log and at once reports it as saved, so this
		// index's own updates stay as they are.
		Check ( g_pBinlog->BinlogPqDelete ( &iTID, "other", &uQuery, 1, nullptr ) );
		g_pBinlog->NotifyIndexFlush ( "other", iTID );
	}
	void Build ( uint32_t uValue )
	{
		Check ( m_tTest.Build ( "title:field gid:uint", "1\tx\t" + std::to_string ( uValue ) + "\n", "t.new" ) );
	}
	/// Says why not.
	std::string TakeNewFiles ()
	{
		CVexString sError;
		bool bBuilding;
		const CVexSchema & tColumns = m_pIndex->GetMatchSchema ();
		// The taken files need a new index object. Opening it also catches up with the log, so
		// that updates made after the build are not lost.
		if ( vexTakeNewFiles ( *m_pIndex, tColumns.GetAttrsCount () ? &tColumns : nullptr, bBuilding, sError ) )
			Check ( Open () );
		return sError.scstr ();
	}
	// The attributes follow the id in the row, and gid is the first of them. Document 1 must
	// exist.
	uint32_t GetValue () const { return m_pIndex->FindDocinfo ( 1 )[ROW_ID_WORDS]; }

private:
	BuildTest_t & m_tTest;
	const CVexString m_sPath;
	CVexConfigParser m_tParser;
	int m_iLock = -1;
	std::unique_ptr<CVexIndex_VLN> m_pIndex;

	bool Open ()
	{
		CVexString sError;
		m_pIndex = std::make_unique<CVexIndex_VLN> ( "t", m_sPath.cstr () );
		return m_pIndex->Prealloc ( false ) && g_pBinlog->CatchUp ( *m_pIndex, sError );
	}
	static void Check ( bool bDone )
	{
		// Ends the process without destructors. In a forked server the parent sees an exit in
		// place of a signal, and its test fails.
		if ( !bDone )
			_exit ( 1 );
	}
};

/// Tells the value that it finds, then each new one before and after it is made.
[[noreturn]] void Serve ( BuildTest_t & tTest, int iPipe, uint32_t uSeed )
{
	const auto fnTell = [iPipe] ( uint32_t uValue )
	{
		// So few bytes go through a pipe in one piece, so a kill leaves no half value for the
		// reader.
		if ( write ( iPipe, &uValue, sizeof ( uValue ) ) != sizeof ( uValue ) )
			_exit ( 1 );
	};
	vexSetLogger ( nullptr );
	Server_c tServer ( tTest );
	std::mt19937 tRandom ( uSeed );
	uint32_t uValue = tServer.GetValue ();
	// The first message is the value found at the start. After it each value is sent twice, so
	// messages with odd numbers say begun and those with even numbers say done.
	for ( fnTell ( uValue++ );; uValue++ )
	{
		fnTell ( uValue );
		// 0 builds new files and takes them, 1 updates and saves, 2 leaves the update to the log
		// alone.
		const uint32_t uKind = tRandom () % 3;
		if ( uKind )
			tServer.Update ( uValue );
		else
			tServer.Build ( uValue );
		// Told before the new files are taken: a finished build must count even if the server dies
		// now, as the next one takes it at its start.
		fnTell ( uValue );
		if ( uKind == 0 )
			tServer.TakeNewFiles ();
		else if ( uKind == 1 )
			tServer.Save ();
		if ( tServer.GetValue () != uValue )
			_exit ( 1 );
	}
}
} // namespace

TEST ( NewFiles, KeepEveryNewerValueWhenTheServerIsKilled )
{
	BuildTest_t tTest;
	tTest.m_iMemory = 1 << 20;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tx\t1\n" ) );
	tTest.m_bSound = false; // no check in the server
	const char * sRounds = getenv ( "VEX_CRASH_ROUNDS" );
	const uint32_t uRounds = sRounds ? uint32_t ( atoi ( sRounds ) ) : 24;
	std::mt19937 tRandom ( 3 );
	// The last value known to be made, and the last one begun. After a kill either may be found,
	// but nothing older.
	uint32_t uDone = 1, uBegun = 1;
	for ( uint32_t uRound = 0; uRound < uRounds; uRound++ )
	{
		int dPipe[2];
		ASSERT_EQ ( 0, pipe ( dPipe ) );
		const pid_t iServer = fork ();
		if ( !iServer )
		{
			close ( dPipe[0] );
			Serve ( tTest, dPipe[1], uRound );
		}
		// The parent must close its writing end, or read would wait forever after the server's
		// death.
		close ( dPipe[1] );
		const uint32_t uKillAt = 1 + tRandom () % 8;
		uint32_t uValue;
		for ( uint32_t i = 0; read ( dPipe[0], &uValue, sizeof ( uValue ) ) == sizeof ( uValue ); i++ )
		{
			// The first message is checked against what the killed server of the round before had
			// told.
			if ( !i )
				EXPECT_TRUE ( uValue == uDone || uValue == uBegun ) << uValue << " in place of " << uDone;
			( i % 2 ? uBegun : uDone ) = uValue;
			if ( i + 1 == uKillAt )
			{
				// Waits up to 3 ms, so that the kill hits different moments within a step and not
				// just the one after a message. The loop then goes on to read what is still in the
				// pipe.
				usleep ( tRandom () % 3000 );
				kill ( iServer, SIGKILL );
			}
		}
		close ( dPipe[0] );
		int iStatus = 0;
		waitpid ( iServer, &iStatus, 0 );
		// A server that ended by itself, such as through a failed check, was not killed by a
		// signal and fails here.
		ASSERT_TRUE ( WIFSIGNALED ( iStatus ) ) << uRound;
		uBegun = std::max ( uBegun, uDone );
	}
}

TEST ( NewFiles, ThatCantBeTakenLeaveTheOldOnesAndTheirUpdates )
{
	// The columns of the new build, a shell command that spoils the taking, and a part of the
	// expected message. The first case spoils nothing: its build lacks gid.
	const struct
	{
		const char * m_sColumns;
		const char * m_sDamage;
		const char * m_sRefused;
	} dCases[] = {
		{ "title:field", "true", "t.new is not taken: attribute count mismatch" },
		{ "title:field gid:uint", ": >t.new.vxd", "t.new.vxd: the end of the file is missing" },
		{ "title:field gid:uint", "mv t.vxk away && mkdir t.vxk", "t.new.vxk to t.vxk failed: Is a directory" },
		{ "title:field gid:uint", "mkdir binlog.meta.new t.vxa.tmpnew",
			"t.new is not taken: the log can't be written; updated values can't be saved: " },
	};
	for ( const auto & tCase : dCases )
	{
		BuildTest_t tTest;
		const TestFolder_c & tFolder = tTest.m_tFolder;
		ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tx\t1\n" ) );
		{
			Server_c tServer ( tTest );
			tServer.Update ( 2 );
			ASSERT_TRUE ( tTest.Build ( tCase.m_sColumns, "1\tx\t3\n", "t.new" ) );
			ASSERT_EQ ( 0, tFolder.Shell ( tCase.m_sDamage ) );
			std::string sRefused = tServer.TakeNewFiles ();
			// The folder differs from run to run, so it is cut out of the message before the
			// comparison.
			for ( size_t uPlace; ( uPlace = sRefused.find ( tFolder.Folder () + "/" ) ) != std::string::npos; )
				sRefused.erase ( uPlace, tFolder.Folder ().size () + 1 );
			EXPECT_NE ( std::string::npos, sRefused.find ( tCase.m_sRefused ) ) << sRefused;
			EXPECT_EQ ( 2u, tServer.GetValue () );
			// Takes away what blocked the log, so that SaveAnother can write its list. In the
			// other cases there is nothing to remove.
			tFolder.Shell ( "rmdir binlog.meta.new t.vxa.tmpnew 2>/dev/null" );
			tServer.SaveAnother ();
		}
		// The refused files must go, or the next server would try them again. The second part puts
		// the file back that one case had moved away.
		tFolder.Shell ( "rm t.new.*; [ ! -e away ] || { rmdir t.vxk && mv away t.vxk; }" );
		EXPECT_EQ ( 2u, Server_c ( tTest ).GetValue () );
	}
}

TEST ( NewFiles, GetNoUpdatesOfFilesThatWereLost )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tx\t1\n" ) );
	// This server ends with the statement and saves nothing, so the value 2 is only in the log.
	Server_c ( tTest ).Update ( 2 );
	std::filesystem::remove ( tTest.m_tFolder.Folder () + "/t.vex" );
	{
		Server_c tServer ( tTest );
		tServer.Build ( 3 );
		EXPECT_EQ ( "", tServer.TakeNewFiles () );
		EXPECT_EQ ( 3u, tServer.GetValue () );
	}
	// Another start reads the log again, and the old update must not come over the new files then
	// either.
	EXPECT_EQ ( 3u, Server_c ( tTest ).GetValue () );
}
