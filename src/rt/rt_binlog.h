// The write-ahead log of a process: counts the changes of all indexes and writes each of them before it is made.
//
//   binlog_records.h   what there is to write, and how each change is made again
//   binlog_writer.h    puts records into the newest file
//   binlog_files.h     which files there are, what they look like, and when they go
//   binlog_recovery.h  gives indexes back what only the log has, file by file (binlog_replay.h)

#pragma once

#include "base/config_parser.h"
#include "base/locks.h"
#include "index/binlog.h"
#include "rt/binlog_files.h"
#include "rt/binlog_records.h"
#include "rt/binlog_recovery.h"
#include "rt/binlog_writer.h"

class RtBinlog_c : public IVexBinlog
{
public:
	RtBinlog_c () = default;
	~RtBinlog_c () override;

	/// Dies of a folder that can't be used. In test mode there is a log only with a path.
	void Configure ( const CVexConfigSection & hServer, bool bTestMode );
	/// Makes the changes that the indexes have not saved, and begins a new file. Dies of a damaged log.
	void Replay ( const FindIndex_fn & fnFindIndex, uint32_t uFlags, const std::function<void ()> & fnProgress );
	/// To be called from time to time: gives the disk what was written up to a second ago.
	void DoAutoFlush ();

	bool BinlogCommit ( int64_t * pTID, const char * sIndexName, const RtSegment_t * pSegment,
		const vex::Vector_T<uint64_t> & dKilled, bool bKeywords ) override;
	bool BinlogUpdateAttributes ( int64_t * pTID, const char * sIndexName, const CVexAttrUpdate & tUpd ) override;
	void NotifyIndexFlush ( const char * sIndexName, int64_t iTID ) override;
	bool ForgetChanges ( const char * sIndexName, int64_t iTID ) override;
	void DropIndex ( const CVexIndex & tIndex, bool bHadFiles ) override;
	void KeepChanges ( const char * sIndexName ) override;
	bool BinlogReconfigure ( int64_t * pTID, const char * sIndexName, const CVexReconfigureSetup & tSetup ) override;
	bool IsActive () override { return !m_bDisabled; }
	bool CatchUp ( CVexIndex & tIndex, CVexString & sError ) override;
	void Leave ( CVexIndex & tIndex ) override { m_tRecovery.Leave ( tIndex ); }
	bool BinlogPqAdd ( int64_t * pTID, const char * sIndexName, const StoredQueryDesc_t & tStored ) override;
	bool BinlogPqDelete (
		int64_t * pTID, const char * sIndexName, const uint64_t * pQueries, int iCount, const char * sTags ) override;

private:
	CVexMutex m_tLock; ///< from the end of the replay on, for all that follows
	bool m_bDisabled = true;
	int64_t m_iMaxFileSize = 268435456;
	BinlogFiles_c m_tFiles;
	BinlogWriter_c m_tWriter;
	BinlogRecovery_c m_tRecovery{ m_tFiles };
	int64_t m_iLastTime = 0;
	int64_t m_tmNextFlush = 0;
	vex::Vector_T<CVexString> m_dClosedUnsaved; ///< missing, but they have been open
	vex::Vector_T<CVexString> m_dUnlistedDrops; ///< a kill would bring their changes back

	/// Begins a file behind those of the list. On false records go on to the old one.
	[[nodiscard]] bool OpenNewLog ( const BinlogList_t & dFiles, int iNumber, CVexString & sError );
	bool RemoveSavedFiles ( bool bSaveMeta );
	/// Tries again. A full disk has room once the files of the dropped index are gone.
	void ListDrops ();
	[[nodiscard]] bool WriteRecord (
		int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload );
	/// For changes that are counted even without a log.
	[[nodiscard]] bool WritePercolate (
		int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload );
	void WriteSummary ();
};
