/*
 * Tests the write-ahead log by what an index has after a restart. The tests make changes through a
 * live or a plain index, then stop or kill the fixture, or put other files into its folder, and
 * start it again on what is there. Several compare the log's bytes or its messages as well, and
 * some build a log out of the records of another one. The log is the global g_pBinlog, so fixtures
 * follow one another and are not alive side by side.
 */
#include "plainindex/build/build_fixture.h"
#include "plainindex/update_arena.h"
#include "rt/logged_fixture.h"
#include "rt/reconfigure.h"

#include <random>

TEST ( RtBinlog, BringsBackEveryAnsweredChange )
{
	// With so small a limit the 60 steps can cross from one log file into the next, so the replay
	// has to join them.
	LoggedFixture_c tTest ( "binlog_max_log_size = 2k" );
	LiveFixture_c & tLive = tTest.m_tLive;
	const TestFolder_c tCrashes;
	std::vector<Model_t> dModels;
	Model_t hModel;
	// The seed is fixed and the standard defines what this generator gives, so a failing step
	// fails again in the next run.
	std::mt19937 tRandom ( 5 );
	tTest.Start ();
	for ( uint32_t uStep = 0; uStep < 60; uStep++ )
	{
		const uint64_t uID = 1 + tRandom () % 25;
		switch ( tRandom () % 10 )
		{
		// Erasing from the model gives 1 or 0, which is also what deleting a present or an absent
		// document must give. The three cases below move documents between memory and disk, so the
		// model stays as it is.
		case 0: ASSERT_EQ ( int ( hModel.erase ( uID ) ), tLive.Delete ( { uID } ) ); break;
		case 1: ASSERT_TRUE ( tLive.Index ().ForceRamFlush ( false, tLive.m_sError ) ); break;
		case 2: ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ); break;
		case 3: ASSERT_TRUE ( tLive.Index ().Optimize ( tLive.m_sError ) ) << tLive.m_sError.scstr (); break;
		case 4:
		case 5:
			ASSERT_EQ ( int ( hModel.contains ( uID ) ), UpdateGid ( tLive, uID, 1000 + uStep ) );
			if ( hModel.contains ( uID ) )
				hModel[uID] = 1000 + uStep;
			break;
		// Four of ten steps come here. The second document has an id from 101 to 125, which no
		// delete or update draws, so there are always some that only another add replaces.
		default:
			ASSERT_TRUE ( tLive.Add ( { uID, "some words " + std::to_string ( uStep ), uStep }, true ) );
			ASSERT_TRUE ( tLive.Add ( { uID + 100, "more", uStep }, true ) );
			hModel[uID] = hModel[uID + 100] = uStep;
			ASSERT_GE ( tLive.Commit (), 0 );
		}
		ASSERT_EQ ( hModel, Contents ( tLive ) ) << uStep;
		// what a killed process leaves at this moment
		std::filesystem::copy ( tLive.m_tFolder.Folder (), tCrashes.Folder () + "/" + std::to_string ( uStep ),
			std::filesystem::copy_options::recursive );
		// The place in this list is the name of the copied folder, so both loops must count the
		// steps alike.
		dModels.push_back ( hModel );
	}
	tTest.Stop ();
	for ( size_t uStep = 0; uStep < dModels.size (); uStep++ )
	{
		std::filesystem::remove_all ( tLive.m_tFolder.Folder () );
		std::filesystem::copy ( tCrashes.Folder () + "/" + std::to_string ( uStep ), tLive.m_tFolder.Folder (),
			std::filesystem::copy_options::recursive );
		tTest.Start ();
		ASSERT_EQ ( dModels[uStep], Contents ( tLive ) ) << uStep;
		// The model has one entry for an id, so a document that came back twice would not show in
		// it. The total would give it away.
		ASSERT_EQ ( int64_t ( dModels[uStep].size () ), tLive.Index ().GetStats ().m_iTotalDocuments ) << uStep;
		tTest.Stop ();
	}
}

namespace
{
/// The longer a list, the greater the number behind it.
CVexAttrUpdate MakeUpdate ( const std::vector<uint32_t> & dIds )
{
	// Values lie in the order of the attributes: the number of words of the list, the list with
	// two words for each value, two words for the bigint and one for gid. Document 2 gives 4, 1,
	// 0, 2, 0, 2, 0, 200. For the ids 1, 2 and 3 the offsets are therefore 0, 6 and 14.
	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes = { "cats", "big", "gid" };
	tUpdate.m_dTypes = { VEX_ATTR_UINT32SET, VEX_ATTR_BIGINT, VEX_ATTR_INTEGER };
	for ( uint32_t uID : dIds )
	{
		tUpdate.m_dDocids.Add ( uID );
		tUpdate.m_dRows.Add ( nullptr );
		tUpdate.m_dRowOffset.Add ( int ( tUpdate.m_dPool.GetLength () ) );
		tUpdate.m_dPool.Add ( uID * 2 );
		for ( uint32_t uCat = 1; uCat <= uID; uCat++ )
			tUpdate.m_dPool.Append ( vex::Vector_T<uint32_t>{ uCat, 0 } );
		tUpdate.m_dPool.Append ( vex::Vector_T<uint32_t>{ uID, 0, uID * 100 } );
	}
	return tUpdate;
}

/// An index with three documents and a log, live or plain.
class UpdatedIndex_c
{
public:
	explicit UpdatedIndex_c ( bool bPlain ) : m_bPlain ( bPlain )
	{
		// The plain index is built before Start(), which opens its files. The live one gets its
		// documents after it, since they are commits that need a running log. Both then have gid
		// 10, 20 and 30.
		if ( bPlain )
			EXPECT_TRUE (
				m_tFiles.Build ( "title:field gid:uint cats:mva big:bigint", "1\tx\t10\n2\tx\t20\n3\tx\t30\n" ) );
		Start ();
		if ( !bPlain )
			m_tLog.m_tLive.AddAnimals ();
	}
	int Update ( const CVexAttrUpdate & tUpdate, int iDoc )
	{
		CVexString sError, sWarning;
		CVexIndex & tIndex = m_bPlain ? static_cast<CVexIndex &> ( *m_pPlain ) : m_tLog.m_tLive.Index ();
		return tIndex.UpdateAttributes ( tUpdate, iDoc, sError, sWarning );
	}
	Model_t GetGids ()
	{
		if ( !m_bPlain )
			return Contents ( m_tLog.m_tLive );
		Model_t hGids;
		// The attributes of a row follow its id, and gid is the first of them.
		for ( uint64_t uID : { 1, 2, 3 } )
			hGids[uID] = m_pPlain->FindDocinfo ( uID )[ROW_ID_WORDS];
		return hGids;
	}
	std::string GetLog () { return RecordsAtTimeOne ( m_tLog.m_tLive.m_tFolder.ReadText ( "log/binlog.001" ) ); }
	void KillAndStart ()
	{
		// The plain index goes first, while the log that it writes to is still there.
		m_pPlain.reset ();
		m_tLog.Kill ();
		Start ();
	}

private:
	const bool m_bPlain;
	BuildTest_t m_tFiles;
	// MakeUpdate() names an attribute "big", so the live index needs it as well.
	LoggedFixture_c m_tLog{ "", true, "rt_attr_bigint = big" };
	// Declared last and so destroyed first, before the log and the folder with its files.
	std::unique_ptr<CVexIndex_VLN> m_pPlain;

	void Start ()
	{
		m_tLog.Start ();
		if ( !m_bPlain )
			return;
		CVexString sError;
		m_pPlain = std::make_unique<CVexIndex_VLN> ( "plain", m_tFiles.m_tFolder.Path ( "t" ).cstr () );
		// Expect() takes only live and percolate indexes, so a plain one gets its changes by
		// CatchUp(). That refuses an index that is not loaded, so Prealloc() has to come first.
		ASSERT_TRUE ( m_pPlain->Prealloc ( false ) && g_pBinlog->CatchUp ( *m_pPlain, sError ) ) << sError.scstr ();
	}
};
} // namespace

TEST ( RtBinlog, HasOneDocumentOfABatchWhenNoOtherIsUpdated )
{
	ASSERT_EQ ( nullptr, vexArenaInit ( 1 << 20 ) );
	for ( bool bPlain : { false, true } )
	{
		std::string sLog;
		{
			// Two updates with one document each show what the log should hold. The block ends
			// this fixture before the next one begins.
			UpdatedIndex_c tAlone ( bPlain );
			EXPECT_EQ ( 1, tAlone.Update ( MakeUpdate ( { 3 } ), -1 ) );
			EXPECT_EQ ( 1, tAlone.Update ( MakeUpdate ( { 1 } ), -1 ) );
			sLog = tAlone.GetLog ();
		}
		UpdatedIndex_c tIndex ( bPlain );
		const CVexAttrUpdate tUpdate = MakeUpdate ( { 1, 2, 3 } );
		// Document 2 is in the batch, but is never the chosen one, so it keeps its 20.
		const Model_t hUpdated = { { 1, 100 }, { 2, 20 }, { 3, 300 } };
		// The second argument is a position in the batch counted from 0: 2 is document 3, and 0 is
		// document 1. Position 3 is behind the end, and the empty batch has no position 0, so
		// these two change nothing.
		EXPECT_EQ ( 1, tIndex.Update ( tUpdate, 2 ) );
		EXPECT_EQ ( 1, tIndex.Update ( tUpdate, 0 ) );
		EXPECT_EQ ( 0, tIndex.Update ( tUpdate, 3 ) );
		EXPECT_EQ ( 0, tIndex.Update ( {}, 0 ) );
		EXPECT_EQ ( hUpdated, tIndex.GetGids () ) << bPlain;
		// The same order as above, 3 before 1, gives the same text. A record that held the whole
		// batch, or one for the calls that changed nothing, would differ.
		EXPECT_EQ ( sLog, tIndex.GetLog () ) << bPlain;
		tIndex.KillAndStart ();
		EXPECT_EQ ( hUpdated, tIndex.GetGids () ) << bPlain;
	}
}

TEST ( RtBinlog, BringsBackPartsOfWords )
{
	LoggedFixture_c tTest ( "", true, "min_infix_len = 2" );
	tTest.Start ();
	tTest.m_tLive.AddAnimals ();
	tTest.Kill ();
	tTest.Start ();
	CVexQuery tQuery;
	// Finds "blue" in document 3, which takes parts of words and not just the whole words to be
	// there after the replay.
	tQuery.m_sQuery = "*lu*";
	EXPECT_EQ ( "3", tTest.m_tLive.Search ( tQuery ) );
}

TEST ( RtBinlog, BringsBackDocumentsAsTheyWereMade )
{
	const TestFolder_c tCrash;
	{
		LoggedFixture_c tTest ( "", true, "dict = crc" );
		// These words go into the log as this dictionary makes them, while the second fixture has
		// the default one. The copy is taken while the first one still runs.
		tTest.Start ();
		tTest.m_tLive.AddAnimals ();
		std::filesystem::copy (
			tTest.m_tLive.m_tFolder.Folder (), tCrash.Folder () + "/1", std::filesystem::copy_options::recursive );
	}
	// the section was edited before the next start
	LoggedFixture_c tTest;
	const std::string sFolder = tTest.m_tLive.m_tFolder.Folder ();
	std::filesystem::remove_all ( sFolder );
	std::filesystem::copy ( tCrash.Folder () + "/1", sFolder, std::filesystem::copy_options::recursive );
	tTest.Start ();
	CVexQuery tQuery;
	tQuery.m_sQuery = "blue fox";
	EXPECT_EQ ( "3", tTest.m_tLive.Search ( tQuery ) );
}

TEST ( RtBinlog, KeepsItsRecordsReadable )
{
	LoggedFixture_c tTest;
	tTest.Start ();
	tTest.m_tLive.AddAnimals ();
	// An index record for "rt" and the commit of three documents, with the times made equal so
	// that the text is the same in each run. Run() tells other formats by BINLOG_VERSION alone, so
	// bytes that change here need a new version.
	EXPECT_EQ ( "54584e210300020000007274"
				"0101447d4ab6\n"
				"54584e2101000101031d"
				"b0626c7565010100a0646f67010105a0666f78020208a0726564020210"
				"0027"
				"030101010002010182808004000101018280800400020101828080040001010101000101010100"
				"000f"
				"01000000000000000a0000000100000001000000"
				"0200000000000000140000000000000000000000"
				"03000000000000001e0000000700000004000000"
				"0d0005616c7068610567616d6d61"
				"06000000000200000003000000050000000100000009000000"
				"0003010000000000000002000000000000000300000000000000"
				"61ae8fca\n",
		RecordsAtTimeOne ( tTest.m_tLive.m_tFolder.ReadText ( "log/binlog.001" ) ) );
}

TEST ( RtBinlog, GoesOnWhereAnIndexTookThePlaceOfAnother )
{
	// A few records fill a file of this size, so the numbers have to go on from one file to the
	// next.
	LoggedFixture_c tTest ( "binlog_max_log_size = 200" );
	tTest.Start ();
	const uint64_t uQuery = 1;
	for ( int i = 0; i < 3; i++ )
	{
		// Each round stands for a new index of the same name that counts from 0 again. The log
		// goes on from its own last number: the first change of the second round gets 5, not 1.
		int64_t iTID = 0;
		for ( int iChange = 1; iChange <= 4; iChange++ )
		{
			ASSERT_TRUE ( g_pBinlog->BinlogPqDelete ( &iTID, "other", &uQuery, 1, nullptr ) );
			EXPECT_EQ ( 4 * i + iChange, iTID );
		}
	}
	tTest.Stop ();
	tTest.Start (); // dies of changes in another order
}

TEST ( RtBinlog, GivesNothingOfADroppedIndexToItsSuccessor )
{
	LoggedFixture_c tTest;
	LiveFixture_c & tLive = tTest.m_tLive;
	const TestFolder_c tKilled;
	const auto fnKeepLog = [&] ( const char * sName )
	{ std::filesystem::copy ( tTest.LogFolder (), tKilled.Folder () + "/" + sName ); };
	// all that is left of the index is what the log has
	const auto fnStartWith = [&] ( const char * sName )
	{
		// Stops first, so that nothing is written into the folder while it is replaced. Only the
		// log is put back, without any file of the index.
		tTest.Stop ();
		std::filesystem::remove_all ( tLive.m_tFolder.Folder () );
		std::filesystem::create_directories ( tLive.m_tFolder.Folder () );
		std::filesystem::copy ( tKilled.Folder () + "/" + sName, tTest.LogFolder () );
		tTest.Start ();
	};
	tTest.Start ();
	tLive.AddAnimals ();
	// the file stays for another index
	int64_t iTID = 0;
	const uint64_t uQuery = 1;
	ASSERT_TRUE ( g_pBinlog->BinlogPqDelete ( &iTID, "other", &uQuery, 1, nullptr ) );
	fnKeepLog ( "before" );
	g_pBinlog->ForgetChanges ( "rt", tLive.Index ().m_iTID );
	fnKeepLog ( "dropped" );
	// The counter-check: without ForgetChanges() the same log brings all three documents back.
	fnStartWith ( "before" );
	EXPECT_EQ ( 3u, tLive.Ids ().size () );
	// The log still has the records, but Start() raises the new index to the forgotten number, so
	// they are passed over.
	fnStartWith ( "dropped" );
	EXPECT_TRUE ( tLive.Ids ().empty () );

	// the successor's own changes are safe
	ASSERT_TRUE ( tLive.Add ( { 9, "red fox" } ) );
	// This change must get a number above the forgotten one, or the next start would pass over it
	// too.
	ASSERT_EQ ( 0, tLive.Commit () );
	fnKeepLog ( "successor" );
	fnStartWith ( "successor" );
	EXPECT_EQ ( std::vector<uint64_t>{ 9 }, tLive.Ids () );
}

TEST ( RtBinlog, GivesANewIndexNothingOfOneThatHasLostItsMeta )
{
	LoggedFixture_c tTest;
	LiveFixture_c & tLive = tTest.m_tLive;
	tTest.Start ();
	tLive.AddAnimals ();
	// Leaves something in each place: a disk chunk, a document in memory and a deleted one.
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) && tLive.Add ( { 4, "red fox" } ) );
	ASSERT_EQ ( 1, tLive.Delete ( { 2 } ) );
	tTest.Stop ();
	// Makes sure that there is a leftover which the new index could wrongly take up.
	ASSERT_FALSE ( tLive.m_tFolder.ReadText ( "rt.ram" ).empty () );
	ASSERT_TRUE ( std::filesystem::remove ( tLive.m_tFolder.Folder () + "/rt.meta" ) );
	tTest.Start ();
	EXPECT_TRUE ( tLive.Ids ().empty () );
	ASSERT_TRUE ( tLive.Add ( { 9, "red fox" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	// Document 9 has to come back from the log, and the changes from before the meta was lost must
	// not come with it.
	tTest.Kill ();
	tTest.Start ();
	EXPECT_EQ ( std::vector<uint64_t>{ 9 }, tLive.Ids () );
}

TEST ( RtBinlog, ReadsALogThatWasCutAnywhere )
{
	LoggedFixture_c tTest;
	LiveFixture_c & tLive = tTest.m_tLive;
	tTest.Start ();
	std::vector<size_t> dEnds;
	const std::string sName = "log/binlog.001";
	for ( uint64_t uID = 1; uID <= 3; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		// The length of the file after each commit, so a cut at or behind it leaves that commit
		// whole.
		dEnds.push_back ( tLive.m_tFolder.ReadText ( sName ).size () );
	}
	const std::string sLog = tLive.m_tFolder.ReadText ( sName );
	const std::string sMeta = tLive.m_tFolder.ReadText ( "log/binlog.meta" );
	// These are 21 bytes: the header of 8, the marker of 4, kind 3, number 0, the name "rt" behind
	// its length of 4 bytes, and the first change 1. The time comes next and differs between runs,
	// so the comparison ends before it.
	EXPECT_EQ ( "5658424c0700000054584e21030002000000727401", tLive.m_tFolder.Hex ( sName ).substr ( 0, 42 ) );
	tTest.Stop ();
	// Every cut is tried in the first 40 bytes, which hold the header and the index record. Behind
	// them a step of 7 is enough to hit different places of the commits.
	for ( size_t uCut = 0; uCut <= sLog.size (); uCut += uCut < 40 ? 1 : 7 )
		for ( const std::string & sRest : { std::string (), std::string ( 9, '\0' ) } )
		{
			std::filesystem::remove_all ( tLive.m_tFolder.Folder () );
			std::filesystem::create_directories ( tTest.LogFolder () );
			tLive.m_tFolder.Write ( sName, sLog.substr ( 0, uCut ) + sRest );
			tLive.m_tFolder.Write ( "log/binlog.meta", sMeta );
			if ( !sRest.empty () && uCut % 8 )
				continue; // whole records and a few others are enough
			tTest.Start ();
			// Counts the commits that the cut left whole. With ends at 100, 150 and 200, a cut at
			// 160 leaves two.
			size_t uWhole = 0;
			while ( uWhole < dEnds.size () && dEnds[uWhole] <= uCut )
				uWhole++;
			// zeros may be the end of a record
			if ( sRest.empty () )
				ASSERT_EQ ( uWhole, tLive.Ids ().size () ) << uCut;
			else
				ASSERT_GE ( tLive.Ids ().size (), uWhole ) << uCut;
			tTest.Stop ();
		}
}

TEST ( RtBinlog, DeletesOnlyFilesThatItHasDropped )
{
	for ( bool bListed : { true, false } )
	{
		LoggedFixture_c tTest;
		LiveFixture_c & tLive = tTest.m_tLive;
		for ( uint64_t uID = 1; uID <= 3; uID++ )
		{
			tTest.Start ();
			ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
			ASSERT_EQ ( 0, tLive.Commit () );
			tTest.Stop ();
		}
		const struct
		{
			// Of these, only the first has both a name that the log gives its files and the header
			// of one. It must be gone, and the others must stay even where just one of the two is
			// wrong.
			const char * m_sFile;
			bool m_bLeftover;
		} dFiles[] = { { "log/binlog.002", true }, { "log/binlog.001", false }, { "log/binlog.001.damaged", false },
			{ "log/binlog.002.damaged2", false }, { "log/binlog.2", false }, { "log/binlog.0002", false },
			{ "log/binlog.900", false }, { "log/binlog.old", false }, { "log/other.002", false } };
		// The length is given because the header has zero bytes, at which a plain C string would
		// end.
		const std::string sDropped = std::string ( "VXBL\7\0\0\0", BINLOG_HEADER ) + "text";
		for ( const auto & tFile : dFiles )
			tLive.m_tFolder.Write ( tFile.m_sFile, tFile.m_bLeftover ? sDropped : "text" );
		if ( !bListed )
			std::filesystem::remove ( tTest.LogFolder () + "/binlog.meta" );
		// The second start has to leave the other files alone too, after the first one has tidied
		// up.
		for ( int iStart = 0; iStart < 2; iStart++ )
		{
			tTest.Start ();
			for ( const auto & tFile : dFiles )
				EXPECT_EQ ( tFile.m_bLeftover, tLive.m_tFolder.ReadText ( tFile.m_sFile ).empty () ) << tFile.m_sFile;
			tTest.Stop ();
		}
	}
}

// Global because the logger in the test below captures nothing and still has to reach it.
static std::string g_sMessages;

TEST ( RtBinlog, TellsOfLogsThatDoNotAgreeWithThemselves )
{
	vexSetLogger (
		[] ( EVexLogLevel, const char * sFmt, va_list tArgs )
		{
			char sLine[1024];
			vsnprintf ( sLine, sizeof ( sLine ), sFmt, tArgs );
			g_sMessages += std::string ( sLine ) + "\n";
		} );
	LoggedFixture_c tTest;
	LiveFixture_c & tLive = tTest.m_tLive;
	const std::string sName = "log/binlog.001";
	tTest.Start ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Add ( { 9, "red fox" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_EQ ( 1, UpdateGid ( tLive, 9, 90 ) );
	const std::string sMeta = tLive.m_tFolder.ReadText ( "log/binlog.meta" );
	const std::string sLog = tLive.m_tFolder.ReadText ( sName );
	tTest.Stop ();
	const std::vector<std::string> dRecords = SplitRecords ( sLog );
	ASSERT_EQ ( 4u, dRecords.size () ); // the index, two commits, an update

	// Writes a log with the header, the index record and the first commit, followed by the given
	// records. The old meta goes with it, so that the file is a listed one.
	const auto fnWrite = [&] ( std::initializer_list<std::string> dNew )
	{
		std::filesystem::remove_all ( tLive.m_tFolder.Folder () );
		std::filesystem::create_directories ( tTest.LogFolder () );
		std::string sNew = sLog.substr ( 0, BINLOG_HEADER ) + dRecords[0] + dRecords[1];
		for ( const std::string & sRecord : dNew )
			sNew += sRecord;
		tLive.m_tFolder.Write ( sName, sNew );
		tLive.m_tFolder.Write ( "log/binlog.meta", sMeta );
		g_sMessages.clear ();
	};
	// The exit happens in a child process, so the test itself goes on. Only stderr is matched
	// there, so stdout is led into it before the start.
	const auto fnDies = [&] ( uint32_t uFlags, const char * sWhy )
	{ EXPECT_EXIT ( ( dup2 ( 2, 1 ), tTest.Start ( uFlags ) ), testing::ExitedWithCode ( 1 ), sWhy ); };

	// the clock was set back
	fnWrite ( { AtTimeOne ( dRecords[2] ) } );
	fnDies ( 0, "binlog: commit: descending time \\(index=rt, lasttime=" );
	tTest.Start ( REPLAY_BACK_IN_TIME );
	EXPECT_EQ ( 9u, tLive.Ids ().back () );
	EXPECT_NE ( std::string::npos,
		g_sMessages.find ( "binlog: commit: replaying txn despite descending time (index=rt, logtid=2, lasttime=" ) )
		<< g_sMessages;
	tTest.Stop ();
	fnWrite ( { dRecords[2], AtTimeOne ( dRecords[3] ) } );
	// The flag that let the commit through above does not help an update.
	fnDies ( REPLAY_BACK_IN_TIME, "binlog: update: descending time" );

	// records are missing before the summary
	BinlogRecord_c tSummary;
	// Built by hand in the order in which ReadSummary() reads it. It claims changes 1 to 3, while
	// the file that fnWrite() makes has the first commit alone.
	tSummary.PutDword ( BINLOG_MARKER );
	tSummary.ZipOffset ( BLOP_ADD_CACHE );
	tSummary.ZipOffset ( 1 );
	tSummary.PutString ( "rt" );
	for ( uint64_t uValue : { 1, 3, 0, 1, 1 } ) // changes, the saved one, times
		tSummary.ZipOffset ( uValue );
	tSummary.PutCrc ( 0 );
	const char * pSummary = reinterpret_cast<const char *> ( tSummary.m_dBytes.Begin () );
	fnWrite ( { std::string ( pSummary, size_t ( tSummary.m_dBytes.GetLength () ) ) } );
	tTest.Start ();
	EXPECT_NE (
		std::string::npos, g_sMessages.find ( "binlog: cache mismatch: index rt tid ranges mismatch (cached 1 to "
											  "3, replayed 1 to 1)" ) )
		<< g_sMessages;
	tTest.Stop ();

	// a listed file is missing
	fnWrite ( {} );
	// The meta still names this file, so its absence is an error unless the flag allows it.
	std::filesystem::remove ( tLive.m_tFolder.Folder () + "/" + sName );
	fnDies ( 0, "binlog: log open error: " );
	tTest.Start ( REPLAY_UNOPENED );
	EXPECT_NE ( std::string::npos, g_sMessages.find ( "binlog: log open error: " ) ) << g_sMessages;
	tTest.Stop ();
	// The logger is global, so later tests would go on writing into g_sMessages.
	vexSetLogger ( vexLogToStdout );
}

TEST ( RtBinlog, MakesNoRecordThatIsTooLong )
{
	// The array is allocated without being filled, and PutBytes() must refuse the length before it
	// reads a byte.
	const std::unique_ptr<uint8_t[]> pMany ( new uint8_t[BinlogRecord_c::MAX_BYTES] ); // never touched
	BinlogRecord_c tRecord;
	tRecord.PutDword ( 1 );
	tRecord.PutBytes ( pMany.get (), BinlogRecord_c::MAX_BYTES );
	EXPECT_TRUE ( tRecord.m_bTooLong );
	tRecord.PutDword ( 1 );
	// These are the four bytes of the first PutDword(). Once a record is too long, it takes
	// nothing more, not even what would fit.
	EXPECT_EQ ( 4, tRecord.m_dBytes.GetLength () );
}

TEST ( RtBinlog, HasNewSettingsThatNoOtherFileHas )
{
	LoggedFixture_c tTest;
	LiveFixture_c & tLive = tTest.m_tLive;
	tTest.Start ();
	const auto fnAdd = [&] ( uint64_t uID )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "x-ray" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
	};
	fnAdd ( 1 );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	// A folder where the new meta would be written makes each save fail, so the changed settings
	// are in the log and nowhere else.
	std::filesystem::create_directory ( tLive.m_tFolder.Folder () + "/rt.meta.new" ); // no save gets through now

	CVexReconfigureSettings tSettings;
	// U+2D is the hyphen, which now belongs to words. Document 1 was split into "x" and "ray"
	// before this, while document 2 keeps "x-ray" as one word.
	tSettings.m_tTokenizer.m_sCharsetTable = "a..z, U+2D";
	tSettings.m_tIndex = tLive.Index ().GetSettings ();
	tSettings.m_tDict = tLive.Index ().GetDictionary ()->GetSettings ();
	tSettings.m_tFieldFilter.m_dRegexps.Add ( "q => x" );
	CVexReconfigureSetup tSetup;
	// Fills tSetup as well, which Reconfigure() then takes.
	ASSERT_FALSE ( tLive.Index ().IsSameSettings ( tSettings, tSetup, tLive.m_sError ) );
	ASSERT_TRUE ( tLive.Index ().Reconfigure ( tSetup, tLive.m_sError ) ) << tLive.m_sError.scstr ();
	fnAdd ( 2 );

	tTest.Kill ();
	std::filesystem::remove ( tLive.m_tFolder.Folder () + "/rt.meta.new" );
	// the settings of the index, of the tokenizer, of the dictionary and of the field filter
	const auto fnZeros = [] ( size_t uBytes ) { return std::string ( 2 * uBytes, '0' ); };
	// Two digits stand for a byte. Texts have their length in four bytes before them: 0a000000 for
	// the ten characters of the charset table and 06000000 for the six of the regexp.
	const std::string sRecord = fnZeros ( 26 ) + "0100000000000000000000000001000000010000000040" + fnZeros ( 17 ) +
								"020a000000612e2e7a2c20552b324401" + fnZeros ( 82 ) +
								"01000000010000000000010000000600000071203d3e2078";
	EXPECT_NE ( std::string::npos, tLive.m_tFolder.Hex ( "log/binlog.002" ).find ( sRecord ) );
	tTest.Check ();
	// The first start has the settings from the log, and the second shows that they outlast that
	// run.
	for ( int i = 0; i < 2; i++ )
	{
		tTest.Start ();
		CVexQuery tQuery;
		tQuery.m_sQuery = "ray";
		EXPECT_EQ ( "1", tLive.Search ( tQuery ) );
		// The regexp turns q into x, so this looks for "x-ray". The backslash keeps the hyphen
		// from being read as an operator. Without the filter or the charset from the log, document
		// 2 would not be found.
		tQuery.m_sQuery = "q\\-ray";
		EXPECT_EQ ( "2", tLive.Search ( tQuery ) );
		tTest.Stop ();
	}
}
