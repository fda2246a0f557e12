// The write-ahead log: numbered files "binlog.001" and so on in a folder of their own, "binlog.meta" with the numbers
// that count, and a lock. A server makes it with vexRTInit() and vexRTConfigure(), opens its indexes, and calls
// vexReplayBinlog() before the first change.
//
// A file is "VXBL", its version, and records. Numbers are zipped as CVexWriter does, texts stand behind 4 bytes of
// length. Each record ends with a CRC-32 of all behind its marker:
//
//   a change   "TXN!", its kind, the number of the index in this file, the change, the time; what follows
//   new index  "TXN!", 3, its number, its name, the change, the time
//   summary    "TXN!", 4, for each index its name and the ranges of changes and times. A file that was closed ends
//              with it.

#pragma once

#include "base/config_parser.h"
#include "base/locks.h"
#include "index/binlog.h"

#include <atomic>
#include <functional>
#include <memory>

class BinlogReader_c;
class BinlogRecord_c;
class CVexIndex;

class RtBinlog_c : public IVexBinlog
{
public:
	RtBinlog_c () = default;
	~RtBinlog_c () override;

	/// Dies of a folder that can't be used. In test mode there is a log only with a path.
	void Configure ( const CVexConfigSection & hServer, bool bTestMode );
	/// Makes the changes that the indexes have not saved, and begins a new file. Dies of a damaged log, but a cut one
	/// ends where it was cut.
	void Replay ( const std::function<CVexIndex *( const CVexString & )> & fnFindIndex );
	/// To be called from time to time: gives the disk what was written up to a second ago.
	void DoAutoFlush ();

	bool BinlogCommit ( int64_t * pTID, const char * sIndexName, const RtSegment_t * pSegment,
		const vex::Vector_T<uint64_t> & dKilled, bool bKeywords ) override;
	bool BinlogUpdateAttributes ( int64_t * pTID, const char * sIndexName, const CVexAttrUpdate & tUpd ) override;
	void NotifyIndexFlush ( const char * sIndexName, int64_t iTID, bool bShutdown ) override;
	bool BinlogReconfigure ( int64_t * pTID, const char * sIndexName, const CVexReconfigureSetup & tSetup ) override;
	bool IsActive () override { return !m_bDisabled; }
	bool BinlogPqAdd ( int64_t * pTID, const char * sIndexName, const StoredQueryDesc_t & tStored ) override;
	bool BinlogPqDelete (
		int64_t * pTID, const char * sIndexName, const uint64_t * pQueries, int iCount, const char * sTags ) override;

private:
	enum Blop_e : int
	{
		BLOP_COMMIT = 1,
		BLOP_UPDATE_ATTRS = 2,
		BLOP_ADD_INDEX = 3,
		BLOP_ADD_CACHE = 4,
		BLOP_RECONFIGURE = 5,
		BLOP_PQ_ADD = 6,
		BLOP_PQ_DELETE = 7
	};
	/// What a file has of an index; its place in the list is its number there.
	struct IndexInfo_t
	{
		CVexString m_sName;
		int64_t m_iMinTID = INT64_MAX;
		int64_t m_iMaxTID = 0;
		int64_t m_iFlushedTID = 0;
		int64_t m_iMinTime = INT64_MAX;
		int64_t m_iMaxTime = 0;
		CVexIndex * m_pIndex = nullptr; ///< while changes are made again
	};
	struct File_t
	{
		int m_iNumber = 0;
		vex::Vector_T<IndexInfo_t> m_dIndexes;
	};

	CVexMutex m_tLock;
	bool m_bDisabled = true;
	bool m_bReplaying = true; ///< until it is done nothing is written or deleted
	CVexString m_sPath;
	int m_iFlushMode = 2;
	int64_t m_iMaxFileSize = 268435456;
	int m_iLockFile = -1;
	vex::Vector_T<File_t> m_dFiles; ///< the oldest first; records go to the last one
	int m_iFile = -1;
	int64_t m_iFileSize = 0;
	bool m_bUncut = false; ///< the file goes on behind its size, with what was refused
	int64_t m_iLastTime = 0;
	std::atomic<int64_t> m_iWritten{ 0 }; ///< counts all bytes of all files
	std::atomic<int64_t> m_iSynced{ 0 };
	int64_t m_tmNextFlush = 0;
	int64_t m_iReplayedRows = 0; ///< of one file

	CVexString FileName ( int iNumber ) const;
	void LoadMeta ();
	[[nodiscard]] bool SaveMeta ( const vex::Vector_T<File_t> & dFiles, CVexString & sError ) const;
	/// Begins a file behind those of the list, and lists them all. On false records go on to the old one.
	[[nodiscard]] bool OpenNewLog ( vex::Vector_T<File_t> dFiles, int iNumber, CVexString & sError );
	int64_t GetMaxTID ( const char * sIndexName ) const;
	[[nodiscard]] bool CutOff ( int iTries );
	[[nodiscard]] bool Append ( const vex::Vector_T<uint8_t> & dBytes );
	[[nodiscard]] bool WriteRecord (
		int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload );
	/// For changes that are counted even without a log.
	[[nodiscard]] bool WritePercolate (
		int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload );
	void WriteSummary ();

	// binlog_replay.cpp
	/// False when the file has no changes.
	bool ReplayFile ( File_t & tFile, const std::function<CVexIndex *( const CVexString & )> & fnFindIndex );
	bool ReplayRecord ( File_t & tFile, int iKind, BinlogReader_c & tReader,
		const std::function<CVexIndex *( const CVexString & )> & fnFindIndex );
	bool ReplayCommit ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader );
	bool ReplayUpdate ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader );
	bool ReplayReconfigure ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader );
	bool ReplayPqAdd ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader );
	bool ReplayPqDelete ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader );
};

/// Makes the log of the process. In test mode live indexes need no attributes, and there is a log only with
/// binlog_path.
void vexRTInit ( const CVexConfigSection & hServer, bool bTestMode, const CVexConfigSection * pCommon );
/// Reads the keys of the server's section. Before any index is opened.
void vexRTConfigure ( const CVexConfigSection & hServer, bool bTestMode );
/// Once all indexes are open. From then on live indexes may be changed.
void vexReplayBinlog ( const std::function<CVexIndex *( const CVexString & )> & fnFindIndex );
/// To be called from time to time.
void vexFlushBinlog ();
/// After the indexes are gone.
void vexRTDone ();
