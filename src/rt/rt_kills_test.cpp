// Servers that are killed while one thread changes the index and another one saves and merges it.

#include "plainindex/update_arena.h"
#include "rt/logged_fixture.h"

#include <csignal>
#include <random>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace
{
constexpr uint64_t DOCUMENTS = 30;

/// What the server tells about itself, before and after each thing that it does.
struct Note_t
{
	// The first three are changes, told before they are made, and carry a value and two ids. The
	// others are marks without either.
	enum Kind_e : int
	{
		REPLACE,
		DELETE,
		UPDATE,
		DONE,
		SAVING,
		SAVED,
		FAILED
	} m_eKind;
	uint32_t m_uValue = 0;
	uint64_t m_dIds[2] = {};
};

// Mirrors what the index should do with a change: a replace adds missing documents, while an
// update passes over ids that are not there.
void Apply ( const Note_t & tChange, Model_t & hModel )
{
	for ( uint64_t uID : tChange.m_dIds )
		if ( tChange.m_eKind == Note_t::DELETE )
			hModel.erase ( uID );
		else if ( tChange.m_eKind == Note_t::REPLACE || hModel.contains ( uID ) )
			hModel[uID] = tChange.m_uValue;
}

bool Do ( const Note_t & tChange, LiveFixture_c & tLive, bool bLists )
{
	const uint32_t uValue = tChange.m_uValue;
	if ( tChange.m_eKind == Note_t::DELETE )
		return tLive.Delete ( { tChange.m_dIds[0], tChange.m_dIds[1] } ) >= 0;
	if ( tChange.m_eKind == Note_t::REPLACE )
	{
		// Both documents go into one commit, so a restart has to find both or neither, just as the
		// model takes a change as a whole.
		for ( uint64_t uID : tChange.m_dIds )
			if ( !tLive.Add ( { uID, "some words " + std::to_string ( uValue ), uValue, "", { uValue } }, true ) )
				return false;
		return tLive.Commit () >= 0;
	}
	if ( bLists )
		return UpdateCats ( tLive, { tChange.m_dIds[0], tChange.m_dIds[1] }, { uValue } ) >= 0;
	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes.Add ( "gid" );
	tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
	// One value in the pool serves both documents, which is why both rows have the offset 0.
	tUpdate.m_dPool.Add ( uValue );
	for ( uint64_t uID : tChange.m_dIds )
	{
		tUpdate.m_dDocids.Add ( uID );
		tUpdate.m_dRows.Add ( nullptr );
		tUpdate.m_dRowOffset.Add ( 0 );
	}
	return tLive.Index ().UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning ) >= 0;
}

/// Until it is killed. Without a seed it only starts.
[[noreturn]] void Serve ( LoggedFixture_c & tTest, int iPipe, uint32_t uSeed, bool bLists )
{
	const auto fnTell = [iPipe] ( const Note_t & tNote )
	{
		// A note takes 24 bytes, and POSIX writes at least 512 to a pipe in one piece, so notes of
		// the two threads do not mix. _exit ends the child without running the exit handlers
		// inherited from the test program.
		if ( write ( iPipe, &tNote, sizeof ( tNote ) ) != sizeof ( tNote ) )
			_exit ( 1 );
	};
	const auto fnCheck = [&] ( bool bDone, const CVexString & sError )
	{
		if ( bDone )
			return;
		fprintf ( stderr, "%s\n", sError.scstr () );
		fnTell ( { Note_t::FAILED } );
	};
	tTest.Start ();
	while ( !uSeed )
		pause ();
	LiveFixture_c & tLive = tTest.m_tLive;
	if ( bLists )
		vexArenaInit ( 1 << 20 );
	std::thread tSaves (
		[&]
		{
			// Each thread has a generator of its own, since std::mt19937 may not be shared without
			// a lock.
			std::mt19937 tRandom ( uSeed );
			for ( ;; )
			{
				CVexString sError;
				const uint32_t uSave = tRandom () % 4;
				fnTell ( { Note_t::SAVING } );
				fnCheck ( uSave == 0   ? tLive.Index ().ForceRamFlush ( false, sError )
						  : uSave == 1 ? tLive.Index ().ForceDiskChunk ( sError )
						  : uSave == 2 ? tLive.Index ().SaveAttributes ( sError )
									   : tLive.Index ().Optimize ( sError ) || bLists, // these may keep it from merging
					sError );
				if ( uSave != 2 ) // that one leaves documents alone
					fnTell ( { Note_t::SAVED } );
				usleep ( tRandom () % 2000 );
			}
		} );
	std::mt19937 tRandom ( uSeed + 1 );
	// Seeds start 10000 values apart, so that a value found after a restart tells which change
	// wrote it.
	for ( uint32_t uValue = uSeed * 10000;; uValue++ )
	{
		// 0 to 3 replace, 4 deletes, and 5 to 7 update. The second id is the next one, and 30 is
		// followed by 1.
		const uint32_t uKind = tRandom () % 8;
		const uint64_t uID = 1 + tRandom () % DOCUMENTS;
		const Note_t tChange{ uKind < 4	  ? Note_t::REPLACE
							  : uKind < 5 ? Note_t::DELETE
										  : Note_t::UPDATE,
			uValue, { uID, uID % DOCUMENTS + 1 } };
		// Told before the change and again after it, so that a kill leaves at most the last change
		// in doubt.
		fnTell ( tChange );
		fnCheck ( Do ( tChange, tLive, bLists ), tLive.m_sError );
		fnTell ( { Note_t::DONE } );
	}
}

/// Kills a server after that many notes and microseconds, and returns all that it told.
std::vector<Note_t> ServeAndKill (
	LoggedFixture_c & tTest, uint32_t uSeed, size_t uNotes, uint32_t uMicroseconds, bool bLists )
{
	int dPipe[2];
	EXPECT_EQ ( 0, pipe ( dPipe ) );
	const pid_t iServer = fork ();
	if ( !iServer )
	{
		close ( dPipe[0] );
		Serve ( tTest, dPipe[1], uSeed, bLists );
	}
	// The parent must give up its writing end, or read would not report the end of the pipe once
	// the server is dead, and the loop would wait forever.
	close ( dPipe[1] );
	std::vector<Note_t> dNotes;
	bool bKilled = false;
	for ( Note_t tNote;; )
	{
		// After the kill the loop reads on, because notes that are still in the pipe were told
		// before the server died.
		if ( !bKilled && dNotes.size () >= uNotes )
		{
			usleep ( uMicroseconds );
			kill ( iServer, SIGKILL );
			bKilled = true;
		}
		if ( read ( dPipe[0], &tNote, sizeof ( tNote ) ) != sizeof ( tNote ) )
			break;
		dNotes.push_back ( tNote );
	}
	close ( dPipe[0] );
	int iStatus = 0;
	waitpid ( iServer, &iStatus, 0 );
	EXPECT_TRUE ( WIFSIGNALED ( iStatus ) && WTERMSIG ( iStatus ) == SIGKILL ) << iStatus;
	return dNotes;
}

/// Whether these are the documents of the model after some of the changes, at least uFrom.
bool IsPrefix (
	const Model_t & hFound, Model_t hModel, const std::vector<Note_t> & dChanges, size_t uFrom, bool bNewerValues )
{
	// dModels[u] is the state after u changes, so with uFrom = 3 no state passes that lacks one of
	// the first three.
	std::vector<Model_t> dModels{ hModel };
	for ( const Note_t & tChange : dChanges )
	{
		Apply ( tChange, hModel );
		dModels.push_back ( hModel );
	}
	for ( size_t u = uFrom; u < dModels.size (); u++ )
	{
		if ( hFound == dModels[u] )
			return true;
		// Attributes can be saved apart from documents. So the ids must be those of state u, but
		// each value may be of u or of a later state: 10000 now and 10003 two changes later are
		// both fine. Equal sizes, with each found id in the model, make the sets of ids equal.
		bool bSame = bNewerValues && hFound.size () == dModels[u].size ();
		for ( const auto & tDocument : hFound )
			bSame = bSame && dModels[u].contains ( tDocument.first ) &&
					std::any_of ( dModels.begin () + long ( u ), dModels.end (),
						[&] ( const Model_t & hLater )
						{
							const auto tFound = hLater.find ( tDocument.first );
							return tFound != hLater.end () && tFound->second == tDocument.second;
						} );
		if ( bSame )
			return true;
	}
	return false;
}
} // namespace

TEST ( RtKills, TakeBackNothingThatAnotherThreadWasSaving )
{
	const char * sRounds = getenv ( "VEX_CRASH_ROUNDS" );
	const uint32_t uRounds = sRounds ? uint32_t ( atoi ( sRounds ) ) : 8;
	const struct
	{
		const char * m_sKeys;
		bool m_bLog;
		bool m_bKeepsAll;
		bool m_bLists; ///< are updated with the other value, and have no room but by right
	} dCases[] = { { "binlog_flush = 2\nbinlog_max_log_size = 4k", true, true, false },
		{ "binlog_flush = 1\nbinlog_max_log_size = 4k", true, true, false },
		{ "binlog_flush = 1\nbinlog_max_log_size = 4k", true, true, true }, { "binlog_flush = 0", true, false, false },
		{ "", false, false, false } };
	for ( const auto & tCase : dCases )
	{
		LoggedFixture_c tTest ( tCase.m_sKeys, tCase.m_bLog );
		LiveFixture_c & tLive = tTest.m_tLive;
		std::mt19937 tRandom ( 7 );
		Model_t hModel;
		for ( uint32_t uRound = 0; uRound < uRounds; uRound++ )
		{
			const std::vector<Note_t> dNotes =
				ServeAndKill ( tTest, uRound + 1, tRandom () % 300, tRandom () % 3000, tCase.m_bLists );
			std::vector<Note_t> dChanges;
			size_t uDone = 0, uSaving = 0, uSaved = 0;
			for ( const Note_t & tNote : dNotes )
				switch ( tNote.m_eKind )
				{
				case Note_t::DONE: uDone++; break;
				// A save surely holds only what was done when it began. With 5 changes done at
				// SAVING and 7 at SAVED, uSaved becomes 5.
				case Note_t::SAVING: uSaving = uDone; break;
				case Note_t::SAVED: uSaved = uSaving; break;
				case Note_t::FAILED: FAIL () << tCase.m_sKeys << " round " << uRound;
				default: dChanges.push_back ( tNote );
				}
			// the new start may end the same way
			if ( uRound % 4 == 3 )
				ServeAndKill ( tTest, 0, 0, tRandom () % 5000, false );

			tTest.Start ();
			const Model_t hFound = Contents ( tLive );
			// Where the log keeps all, each finished change has to be back. Elsewhere only those
			// before the last finished save are required, and values may be newer than their
			// documents.
			ASSERT_TRUE (
				IsPrefix ( hFound, hModel, dChanges, tCase.m_bKeepsAll ? uDone : uSaved, !tCase.m_bKeepsAll ) )
				<< tCase.m_sKeys << " round " << uRound;
			EXPECT_EQ ( int64_t ( hFound.size () ), tLive.Index ().GetStats ().m_iTotalDocuments );
			EXPECT_EQ ( 0, tLive.Index ().DebugCheck ( stdout ) );
			for ( const auto & tDocument : hFound )
				if ( tCase.m_bLists )
					EXPECT_EQ (
						CountWith ( tLive, "gid", tDocument.second ), CountWith ( tLive, "cats", tDocument.second ) )
						<< uRound;
			// The next round builds on what was found, not on what was told, since changes may
			// rightly have been lost.
			hModel = hFound;
			tTest.Stop ();
		}
	}
}
