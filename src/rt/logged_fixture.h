// A live index with a write-ahead log, as a server starts and ends it.

#pragma once

#include "index/attr_update.h"
#include "rt/binlog_bytes.h"
#include "rt/binlog_replay.h"
#include "rt/live_fixture.h"
#include "rt/rt_module.h"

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

	void Start ( uint32_t uReplayFlags = 0 )
	{
		std::filesystem::create_directories ( LogFolder () );
		const CVexConfigSection & hServer = *vexGetSection ( m_tParser.m_tConfig, "lookupd" );
		vexRTInit ( hServer, true, nullptr );
		vexRTConfigure ( hServer, true );
		m_tLive.Open ();
		vexReplayBinlog (
			[this] ( const CVexString & sName ) { return sName == "rt" ? &m_tLive.Index () : nullptr; }, uReplayFlags );
	}
	/// A server that opens the index only to check it. The next one finds all as it was.
	void Check ()
	{
		m_tLive.m_bOnlyCheck = true;
		Start ();
		Stop ();
		m_tLive.m_bOnlyCheck = false;
	}
	void Stop ()
	{
		m_tLive.Close ();
		vexRTDone ();
	}
	/// The same, but with the files that a killed server leaves at this moment.
	void Kill ()
	{
		const TestFolder_c tKilled;
		const auto fnCopy = [] ( const std::string & sFrom, const std::string & sTo )
		{ std::filesystem::copy ( sFrom, sTo, std::filesystem::copy_options::recursive ); };
		fnCopy ( m_tLive.m_tFolder.Folder (), tKilled.Folder () );
		Stop ();
		std::filesystem::remove_all ( m_tLive.m_tFolder.Folder () );
		fnCopy ( tKilled.Folder (), m_tLive.m_tFolder.Folder () );
	}

private:
	CVexConfigParser m_tParser;
};

using Model_t = std::map<uint64_t, uint32_t>;

/// Says how many documents have the new value.
inline int UpdateGid ( LiveFixture_c & tLive, uint64_t uID, uint32_t uGid )
{
	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes.Add ( "gid" );
	tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
	tUpdate.m_dPool.Add ( uGid );
	tUpdate.m_dDocids.Add ( uID );
	tUpdate.m_dRows.Add ( nullptr );
	tUpdate.m_dRowOffset.Add ( 0 );
	return tLive.Index ().UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning );
}

/// One list for some documents, and its first value as "gid".
inline int UpdateCats ( LiveFixture_c & tLive, const std::vector<uint64_t> & dIds, const std::vector<uint32_t> & dCats )
{
	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes = { "gid", "cats" };
	tUpdate.m_dTypes = { VEX_ATTR_INTEGER, VEX_ATTR_UINT32SET };
	tUpdate.m_dPool = { dCats[0], uint32_t ( dCats.size () * 2 ) };
	for ( uint32_t uCat : dCats )
	{
		tUpdate.m_dPool.Add ( uCat );
		tUpdate.m_dPool.Add ( 0 );
	}
	for ( uint64_t uID : dIds )
	{
		tUpdate.m_dDocids.Add ( uID );
		tUpdate.m_dRows.Add ( nullptr );
		tUpdate.m_dRowOffset.Add ( 0 );
	}
	return tLive.Index ().UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning );
}

/// Documents with that value.
inline uint64_t CountWith ( LiveFixture_c & tLive, const char * sAttr, int64_t iValue )
{
	CVexQuery tQuery;
	tQuery.m_dFilters.Add ().m_sAttrName = sAttr;
	tQuery.m_dFilters.Last ().m_dValues.Add ( iValue );
	tQuery.m_iMaxMatches = 10000;
	const std::string sFound = tLive.Search ( tQuery );
	return uint64_t ( std::count ( sFound.begin (), sFound.end (), ' ' ) ) + !sFound.empty ();
}

/// Ids and the attribute of all documents, from memory and from chunks.
inline Model_t Contents ( LiveFixture_c & tLive )
{
	Model_t hContents;
	const std::vector<uint64_t> dIds = tLive.Ids ();
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	for ( uint64_t uID : dIds )
	{
		const uint32_t * pRow = nullptr;
		for ( const SegmentPtr_t & pSegment : tGuard.m_dRamSegs )
			if ( const uint32_t * pFound = pSegment->FindAliveRow ( uID ) )
				pRow = pFound;
		for ( int64_t i = tGuard.m_dDiskChunks.GetLength (); i-- && !pRow; )
			pRow = static_cast<const CVexIndex_VLN *> ( tGuard.m_dDiskChunks[i].get () )->FindDocinfo ( uID );
		EXPECT_TRUE ( hContents.emplace ( uID, pRow ? pRow[2] : 0 ).second ) << uID << " is there twice";
	}
	return hContents;
}

/// The records of a log, without its header.
inline std::vector<std::string> SplitRecords ( const std::string & sLog )
{
	std::vector<std::string> dRecords;
	for ( size_t uStart = BINLOG_HEADER; uStart < sLog.size (); uStart += dRecords.back ().size () )
		dRecords.push_back ( sLog.substr ( uStart, sLog.find ( "TXN!", uStart + 1 ) - uStart ) );
	return dRecords;
}

/// The same record with the time 1, and the checksum that belongs to it.
inline std::string AtTimeOne ( const std::string & sRecord )
{
	// marker, kind, number of the index; for a new index the length of its name and the name; number of the change
	const bool bNewIndex = sRecord[4] == BLOP_ADD_INDEX;
	const size_t uTime = bNewIndex ? 11 + size_t ( sRecord[6] ) : 7;
	size_t uAfter = uTime;
	while ( sRecord[uAfter++] & 0x80 )
		;
	BinlogRecord_c tRecord;
	tRecord.PutBytes ( sRecord.data (), int64_t ( uTime ) );
	tRecord.ZipOffset ( 1 );
	tRecord.PutBytes ( sRecord.data () + uAfter, int64_t ( sRecord.size () - 4 - uAfter ) );
	tRecord.PutCrc ( 0 );
	return { reinterpret_cast<const char *> ( tRecord.m_dBytes.Begin () ), size_t ( tRecord.m_dBytes.GetLength () ) };
}

/// All of them in hex, one a line.
inline std::string RecordsAtTimeOne ( const std::string & sLog )
{
	std::string sRecords;
	for ( const std::string & sRecord : SplitRecords ( sLog ) )
	{
		const std::string sAtOne = AtTimeOne ( sRecord );
		sRecords +=
			BinToHex ( { reinterpret_cast<const uint8_t *> ( sAtOne.data () ), int64_t ( sAtOne.size () ) } ).scstr () +
			std::string ( "\n" );
	}
	return sRecords;
}
