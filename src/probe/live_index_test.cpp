// Live indexes through the whole engine: no end of the server loses a change that it answered.

#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <map>

namespace
{
// The opening line of the section is missing, so that more keys can be put in front of these.
constexpr char CONFIG[] = R"(
type = rt
path = live
rt_field = title
rt_attr_uint = gid
rt_attr_multi = cats
}
source s {
type = tsvpipe
tsvpipe_command = printf '7\told fox\t70\t1,2\n8\told dog\t80\t\n'
tsvpipe_field = title
tsvpipe_attr_uint = gid
tsvpipe_attr_multi = cats
}
index main {
source = s
path = main
}
)";
constexpr char LIST[] = R"({"do":"search","index":"live","sort":"@id asc","limit":1000})";
constexpr char FIND[] = R"({"do":"search","index":"live","query":"fox","ranker":"none","sort":"@id asc"})";
constexpr char CHECK[] = R"({"do":"check","index":"live"})";

std::vector<std::string> Changes ()
{
	std::vector<std::string> dChanges;
	// Runs on through all calls of fnPut. Number 1 replaces document 2 and number 7 does so again,
	// so later versions have to displace earlier ones in memory and in chunks.
	int iNext = 1;
	const auto fnPut = [&] ( int iDocuments )
	{
		// The long titles soon fill log files of 4k, so that the log has to move on to new ones.
		for ( int i = 0; i < iDocuments; i++, iNext++ )
			dChanges.push_back ( R"({"do":"replace","index":"live","doc":{"id":)" + std::to_string ( iNext % 6 + 1 ) +
								 R"(,"title":"fox )" + std::string ( 300, char ( 'a' + iNext ) ) + R"(","gid":)" +
								 std::to_string ( iNext ) + R"(,"cats":[)" + std::to_string ( iNext ) + ",9]}}" );
		dChanges.push_back ( R"({"do":"commit","index":"live"})" );
	};
	const auto fnDo = [&] ( const char * sOperation, const char * sFields = "" )
	{ dChanges.push_back ( std::string ( "{\"do\":\"" ) + sOperation + R"(","index":"live")" + sFields + "}" ); };

	fnPut ( 3 );
	fnPut ( 2 );
	fnDo ( "update", R"(,"values":{"gid":{"2":1002,"3":1003}})" );
	fnDo ( "chunk" );
	fnPut ( 2 );
	// Document 4 lies in the chunk by now, while the update before met documents in memory.
	fnDo ( "update", R"(,"values":{"gid":{"4":1004}})" );
	fnDo ( "delete", R"(,"ids":[2])" );
	fnDo ( "commit" );
	fnDo ( "flush" );
	fnPut ( 2 );
	fnDo ( "chunk" );
	fnDo ( "optimize" );
	fnDo ( "add_attribute", R"(,"name":"stock","type":"uint")" );
	// Document 1 is in the merged chunk, as is 5, which the next transaction replaces while the
	// attribute exists.
	fnDo ( "update", R"(,"values":{"stock":{"1":11,"5":55}})" );
	fnPut ( 1 );
	fnDo ( "drop_attribute", R"(,"name":"stock")" );
	fnDo ( "update", R"(,"values":{"cats":{"4":[4,44]}})" );
	fnDo ( "attach", R"(,"from":"main")" );
	fnPut ( 2 );
	fnDo ( "reconfigure" );
	fnDo ( "truncate" );
	fnPut ( 2 );
	return dChanges;
}

std::string Joined ( const std::vector<std::string> & dLines, size_t uFrom = 0 )
{
	std::string sText;
	for ( ; uFrom < dLines.size (); uFrom++ )
		sText += dLines[uFrom] + "\n";
	return sText;
}
/// Changes of documents count once their transaction is committed.
bool IsPartOfTransaction ( const std::string & sChange )
{
	return sChange.find ( R"("doc":)" ) != std::string::npos || sChange.starts_with ( R"({"do":"delete")" );
}

bool IsUpdate ( const std::string & sChange )
{
	return sChange.starts_with ( R"({"do":"update")" );
}

/// Without a log nothing else reaches the disk.
bool IsSave ( const std::string & sChange )
{
	return !IsPartOfTransaction ( sChange ) && !IsUpdate ( sChange ) && !sChange.starts_with ( R"({"do":"commit")" );
}

using Lines_t = std::vector<std::string>;

Lines_t operator+ ( Lines_t dA, const Lines_t & dB )
{
	dA.insert ( dA.end (), dB.begin (), dB.end () );
	return dA;
}

/// What LIST and FIND answer, without the counts of words: they still have the dead versions of documents, which saves
/// and merges drop in their own time.
std::string StateOf ( const std::string & sList, const std::string & sFind )
{
	// An answer with an error has no "words" and stays whole, which Try () relies on to recognize
	// it.
	return sList + "\n" + sFind.substr ( 0, sFind.find ( R"("words")" ) ) + "\n";
}

/// The documents of the list by their ids.
std::map<int, std::string> RowsOf ( const std::string & sState )
{
	std::map<int, std::string> hRows;
	const size_t uList = sState.find ( '\n' );
	// The loop ends at the line break after the list, and also when nothing more is found, as npos
	// is not below it.
	for ( size_t uAt = 0; ( uAt = sState.find ( R"({"id":)", uAt ) ) < uList; )
	{
		const size_t uEnd = sState.find ( '}', uAt );
		hRows[atoi ( sState.c_str () + uAt + 6 )] = sState.substr ( uAt, uEnd - uAt );
		uAt = uEnd;
	}
	return hRows;
}

/// One server suffers the faults, and another one shows how the index has to look.
class FaultyServer_c
{
public:
	FaultyServer_c ( const std::string & sServer, bool bLogged ) : m_bLogged ( bLogged )
	{
		// Both probes start from the same files, which Renew () brings back. The configuration is
		// not among those saved, so the later one stays in force.
		for ( const TestProbe_c * pProbe : { &m_tProbe, &m_tSound } )
		{
			pProbe->Write ( "x.conf", std::string ( "index live {" ) + CONFIG );
			EXPECT_EQ ( "[0] ", pProbe->Index ( "main" ) );
			EXPECT_EQ ( "{}\n", pProbe->Ask ( R"({"do":"flush","index":"live"})" ) );
			EXPECT_EQ ( 0, pProbe->Shell ( "mkdir binlog saved && cp -r binlog live.* main.* saved" ) );
			// "reconfigure" has something to do, and searches show it
			pProbe->Write ( "x.conf", "index live {\nmin_word_len = 4" + std::string ( CONFIG ) + sServer );
		}
		EXPECT_TRUE ( m_tProbe.PrepareFaults () );
		// Two searches follow each change, so the answers come in threes.
		for ( const std::string & sChange : m_dChanges )
			m_sRequests += sChange + "\n" + LOOK;
		Renew ( m_tProbe );
		// Counted in a run without faults, which gives the range of calls at which one can be
		// placed.
		m_iCalls = m_tProbe.CountChanges ( m_sRequests );
	}
	/// That change files, when nothing happens.
	int GetCalls () const { return m_iCalls; }

	/// Sends all changes, looks at the index after each of them and after a new start, and sends what is missing.
	void Try ( const std::string & sFaults, int iFaultOfNextStart )
	{
		Renew ( m_tProbe );
		int iStatus;
		const Lines_t dAnswers =
			SplitLines ( m_tProbe.AskWithFaults ( m_sRequests, "FAIL_CALLS=changes " + sFaults, iStatus ) );
		const std::string sLog = m_tProbe.ReadText ( "log" );

		// Changes that took effect, and those of a transaction that is not committed yet.
		Lines_t dMade, dOpen;
		std::vector<size_t> dSaves{ 0 }; ///< how much was made then; refused ones may have come halfway
		std::string sRefused;
		size_t uNext = 0;
		// Counts only changes with all three answers. One that was answered without the searches
		// after it is treated as still on its way.
		for ( ; 3 * uNext + 2 < dAnswers.size (); uNext++ )
		{
			const std::string & sChange = m_dChanges[uNext];
			const bool bDone = !dAnswers[3 * uNext].starts_with ( R"({"error")" );
			if ( !bDone )
				sRefused += sChange.substr ( 0, 60 ) + " " + dAnswers[3 * uNext] + "\n";
			if ( bDone )
				dOpen.push_back ( sChange );
			// Nothing of it is visible before the commit, so there is no state to compare.
			if ( IsPartOfTransaction ( sChange ) )
				continue;
			if ( bDone )
				dMade = dMade + dOpen;
			// A save that worked rules out all earlier states. With a log, each answered change is
			// one. The list is filled again right below, so it is never empty.
			if ( bDone && ( IsSave ( sChange ) || m_bLogged ) )
				dSaves.clear ();
			// Without a log, a "chunk" that works leaves a single entry, 9. If the "flush" after
			// it is refused, 15 joins it, and the index may come back in either state.
			if ( IsSave ( sChange ) || m_bLogged )
				dSaves.push_back ( dMade.size () );
			// A refused commit takes its documents with it, so they are not expected later.
			dOpen.clear ();
			const std::string sNow = StateOf ( dAnswers[3 * uNext + 1], dAnswers[3 * uNext + 2] );
			EXPECT_TRUE ( sNow == After ( dMade ) || sNow.find ( R"({"error")" ) != std::string::npos )
				<< sFaults << " after " << sChange << "\n"
				<< sRefused << sLog << sNow << "not\n"
				<< After ( dMade );
		}
		// The first of these, if any, was on its way when the server ended.
		const Lines_t dLeft ( m_dChanges.begin () + long ( uNext ), m_dChanges.end () );
		const std::string sWhere = sFaults + ", " +
								   ( dLeft.empty () ? "ended" : "ended in " + dLeft[0].substr ( 0, 80 ) ) + "\n" +
								   sRefused + sLog;

		// The start that repairs the index is ended as well, and the one after it has to cope with
		// both.
		if ( iFaultOfNextStart )
		{
			bool bEnded;
			m_tProbe.AskAndEnd ( LOOK, iFaultOfNextStart, bEnded );
		}
		// Starts from the oldest state that is allowed, so it may send changes that the index
		// still has. The outcome must be the same.
		const Lines_t dUnsaved ( dMade.begin () + long ( dSaves[0] ), dMade.end () );
		const Lines_t dAgain = dUnsaved + dOpen + dLeft;
		// The state after the start and the check come first, then the repeated changes, then the
		// final state in the last two answers.
		const Lines_t dFound = SplitLines ( m_tProbe.Ask ( LOOK + CHECK + "\n" + Joined ( dAgain ) + LOOK ) );
		ASSERT_LE ( 5u, dFound.size () ) << sWhere << Joined ( dFound );
		const std::string sFound = StateOf ( dFound[0], dFound[1] );
		// what was on its way may have come through, or half of it when it saves twice
		bool bRight = !dLeft.empty () && sFound == After ( dMade + dOpen + Lines_t{ dLeft[0] } );
		// A regular end saves what was made, and a save that was cut off may have done so.
		if ( dLeft.empty () || IsSave ( dLeft[0] ) )
			dSaves.push_back ( dMade.size () );
		for ( size_t i = 0; i < dSaves.size () && !bRight; i++ )
			bRight = IsSaved ( sFound, dMade, dSaves[i] );
		EXPECT_TRUE ( bRight ) << sWhere << sFound << "\nnot\n" << After ( dMade );
		EXPECT_EQ ( 0u, dFound[2].find ( R"({"failures":0,)" ) ) << sWhere << dFound[2];
		// In the end the index must look as if the faults had never happened, apart from the
		// changes that were refused.
		EXPECT_EQ ( After ( dMade + dOpen + dLeft ), StateOf ( dFound[dFound.size () - 2], dFound.back () ) ) << sWhere;
		if ( sFaults.find ( "FAIL_COUNT" ) != std::string::npos )
			return; // files that could not be deleted may stay
		// No copies or temporary files of chunks may remain, and of the log only one numbered
		// file, the line that sed removes.
		m_tProbe.Shell ( "ls | grep -E '^live[.][0-9]+[.](copy[.]|tmp[.]|vxl)' >left; "
						 "ls binlog | grep -E '^binlog[.][0-9]+$' | sed 1d >>left" );
		EXPECT_EQ ( "", m_tProbe.ReadText ( "left" ) ) << sWhere;
	}

private:
	const std::string LOOK = std::string ( LIST ) + "\n" + FIND + "\n";
	const Lines_t m_dChanges = Changes ();
	const bool m_bLogged;
	const TestProbe_c m_tProbe;
	const TestProbe_c m_tSound;
	std::string m_sRequests;
	int m_iCalls = 0;
	// Keyed by the whole list of changes, as many attempts ask for the same states and each costs
	// a server run.
	std::map<Lines_t, std::string> m_hStates;

	static void Renew ( const TestProbe_c & tProbe )
	{
		EXPECT_EQ ( 0, tProbe.Shell ( "rm -rf binlog live.* main.* && cp -r saved/. ." ) );
	}
	/// The index after these changes.
	const std::string & After ( const Lines_t & dChanges )
	{
		std::string & sState = m_hStates[dChanges];
		// A state has at least its line breaks, so an empty one has not been made yet.
		if ( sState.empty () )
		{
			Renew ( m_tSound );
			const Lines_t dAnswers = SplitLines ( m_tSound.Ask ( Joined ( dChanges ) + LOOK ) );
			sState = StateOf ( dAnswers[dAnswers.size () - 2], dAnswers.back () );
		}
		return sState;
	}
	/// Without a log, values of attributes may be newer than the rest.
	bool IsSaved ( const std::string & sFound, const Lines_t & dMade, size_t uSaved )
	{
		Lines_t dChanges ( dMade.begin (), dMade.begin () + long ( uSaved ) );
		const std::string sSaved = After ( dChanges );
		// With a log there is no such freedom, and the state has to match exactly.
		if ( sFound == sSaved || m_bLogged )
			return sFound == sSaved;
		std::map<int, std::string> hLeft = RowsOf ( sFound );
		// Values may differ, but the set of documents must be that of the saved state.
		const std::map<int, std::string> hSaved = RowsOf ( sSaved );
		if ( !std::equal ( hLeft.begin (), hLeft.end (), hSaved.begin (), hSaved.end (),
				 [] ( const auto & tA, const auto & tB ) { return tA.first == tB.first; } ) )
			return false;
		// Takes out the rows that look exactly as in the given state. What remains at the end has
		// values that no state explains.
		auto fnDrop = [&hLeft] ( const std::string & sState )
		{
			for ( const auto & [iID, sRow] : RowsOf ( sState ) )
				if ( hLeft.count ( iID ) && hLeft[iID] == sRow )
					hLeft.erase ( iID );
		};
		fnDrop ( sSaved );
		// Each later update may have reached the disk on its own. If gid 1004 of document 4 did
		// while the rest stayed as saved, the state after that update accounts for the row.
		for ( ; uSaved < dMade.size (); uSaved++ )
		{
			dChanges.push_back ( dMade[uSaved] );
			if ( IsUpdate ( dMade[uSaved] ) )
				fnDrop ( After ( dChanges ) );
		}
		return hLeft.empty ();
	}
};

/// With a log and without one; some of the calls that change files, since all of them take minutes.
template <typename FN> void ForSomeCalls ( FN fnTry )
{
	const auto fnNumber = [] ( const char * sName, int iDefault )
	{ return getenv ( sName ) ? atoi ( getenv ( sName ) ) : iDefault; };
	// The small log files and the flush at each commit make for many calls that change files.
	for ( const char * sLog :
		{ "lookupd {\nbinlog_path = binlog\nbinlog_max_log_size = 4k\nbinlog_flush = 1\n}\n", "" } )
	{
		FaultyServer_c tServer ( sLog, *sLog != 0 );
		// Ensures that the default stride gives at least the calls 1, 132, 263 and 394.
		EXPECT_GT ( tServer.GetCalls (), 400 );
		for ( int iCall = fnNumber ( "VEX_CRASH_FIRST", 1 ); iCall <= tServer.GetCalls ();
			  iCall += fnNumber ( "VEX_CRASH_STRIDE", 131 ) )
			fnTry ( tServer, iCall );
	}
}
} // namespace

TEST ( LiveIndex, KeepsItsChangesAfterAnEndAtAnyStep )
{
	ForSomeCalls (
		[] ( FaultyServer_c & tServer, int iCall ) {
			// When the number of the call divides by ten, the next start is ended too, at a step
			// from 1 to 30: call 340 gives step 5.
			tServer.Try ( "FAIL_MODE=kill FAIL_AT=" + std::to_string ( iCall ), iCall % 10 ? 0 : 1 + iCall / 10 % 30 );
		} );
}

TEST ( LiveIndex, TellsTheTruthOnAFullDisk )
{
	ForSomeCalls (
		[] ( FaultyServer_c & tServer, int iCall )
		{
			// Once the server lives on after the failed calls and has to answer correctly, and
			// once it is ended as well.
			for ( const char * sThen : { "", " FAIL_THEN=kill" } )
				tServer.Try ( "FAIL_COUNT=20 FAIL_AT=" + std::to_string ( iCall ) + sThen, 0 );
		} );
}
