// A live index with a write-ahead log, as a server starts and ends it.

#pragma once

#include "rt/binlog_record.h"
#include "rt/binlog_writer.h"
#include "rt/live_fixture.h"

#include <map>

class LoggedFixture_c
{
public:
	LiveFixture_c m_tLive;

	/// With more keys of the server's section and of the index's.
	explicit LoggedFixture_c ( const std::string & sKeys = "", bool bLog = true, const std::string & sIndexKeys = "" )
		: m_tLive ( sIndexKeys )
	{
		const std::string sText =
			"lookupd\n{\n" + ( bLog ? "binlog_path = " + LogFolder () + "\n" : "" ) + sKeys + "\n}\n";
		EXPECT_TRUE ( m_tParser.Parse ( "test.conf", sText.c_str () ) );
	}
	~LoggedFixture_c () { Stop (); }
	std::string LogFolder () const { return m_tLive.m_tFolder.Folder () + "/log"; }

	void Start ()
	{
		std::filesystem::create_directories ( LogFolder () );
		const CVexConfigSection & hServer = *vexGetSection ( m_tParser.m_tConfig, "lookupd" );
		vexRTInit ( hServer, true, nullptr );
		vexRTConfigure ( hServer, true );
		m_tLive.Open ();
		vexReplayBinlog ( [this] ( const CVexString & sName ) { return sName == "rt" ? &m_tLive.Index () : nullptr; } );
	}
	void Stop ()
	{
		m_tLive.Close ();
		vexRTDone ();
	}

private:
	CVexConfigParser m_tParser;
};

using Model_t = std::map<uint64_t, uint32_t>;

/// Ids and the attribute of all documents, from memory and from chunks.
inline Model_t Contents ( LiveFixture_c & tLive )
{
	Model_t hContents;
	const std::vector<uint64_t> dIds = tLive.Ids ();
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	for ( uint64_t uID : dIds )
	{
		const uint32_t * pRow = nullptr;
		for ( const RtSegmentView_t & tView : tGuard.m_dRamSegs )
			if ( const uint32_t * pFound = tView.FindAliveRow ( uID ) )
				pRow = pFound;
		for ( int64_t i = tGuard.m_dDiskChunks.GetLength (); i-- && !pRow; )
			pRow = static_cast<const CVexIndex_VLN *> ( tGuard.m_dDiskChunks[i].get () )->FindDocinfo ( uID );
		EXPECT_TRUE ( hContents.emplace ( uID, pRow ? pRow[2] : 0 ).second ) << uID << " is there twice";
	}
	return hContents;
}

/// The records of a log in hex, one a line: each with the time 1, and the checksum that belongs to it.
inline std::string RecordsAtTimeOne ( const std::string & sLog )
{
	std::string sRecords;
	for ( size_t uStart = BINLOG_HEADER; uStart < sLog.size (); )
	{
		const size_t uEnd = std::min ( sLog.find ( "TXN!", uStart + 1 ), sLog.size () );
		// marker, kind, number of the index; for a new index the length of its name and the name; number of the change
		const bool bNewIndex = sLog[uStart + 4] == 3;
		const size_t uTime = uStart + ( bNewIndex ? 11 + size_t ( sLog[uStart + 6] ) : 7 );
		size_t uAfter = uTime;
		while ( sLog[uAfter++] & 0x80 )
			;
		BinlogRecord_c tRecord;
		tRecord.PutBytes ( sLog.data () + uStart, int64_t ( uTime - uStart ) );
		tRecord.Zip ( 1 );
		tRecord.PutBytes ( sLog.data () + uAfter, int64_t ( uEnd - 4 - uAfter ) );
		tRecord.PutCrc ( 0 );
		sRecords += BinToHex ( tRecord.m_dBytes ).scstr () + std::string ( "\n" );
		uStart = uEnd;
	}
	return sRecords;
}
