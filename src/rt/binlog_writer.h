// The write-ahead log: numbered files "binlog.001" and so on in a folder of their own, "binlog.meta" with the numbers
// that count, and a lock.
//
// A file is "VXBL", its version, and records. Numbers are zipped as CVexWriter does, texts stand behind 4 bytes of
// length. Each record ends with a CRC-32 of all behind its marker:
//
//   a change   "TXN!", its kind, the number of the index in this file, the change, the time; what follows
//   new index  "TXN!", 3, its number, its name, the change, the time
//   summary    "TXN!", 4, for each index its name and the ranges of changes and times. A file that was closed ends
//              with it.
//
// A file goes as soon as all its indexes have saved their changes, or need them no more. Most indexes tell their last
// saved change themselves. For plain indexes, whose files have no place for it, and for dropped ones "binlog.meta"
// does, behind the numbers of the files: name and last change that is no longer needed, as long as a file has older
// ones.

#pragma once

#include "base/config_parser.h"
#include "base/locks.h"
#include "index/binlog.h"
#include "rt/binlog_replay.h"

#include <atomic>

class BinlogRecord_c;

class RtBinlog_c : public IVexBinlog
{
public:
	RtBinlog_c () = default;
	~RtBinlog_c () override;

	/// Dies of a folder that can't be used. In test mode there is a log only with a path.
	void Configure ( const CVexConfigSection & hServer, bool bTestMode );
	/// Makes the changes that the indexes have not saved, and begins a new file. Dies of a damaged log, but a cut one
	/// ends where it was cut.
	void Replay ( const FindIndex_fn & fnFindIndex, uint32_t uFlags, const std::function<void ()> & fnProgress );
	/// To be called from time to time: gives the disk what was written up to a second ago.
	void DoAutoFlush ();

	bool BinlogCommit ( int64_t * pTID, const char * sIndexName, const RtSegment_t * pSegment,
		const vex::Vector_T<uint64_t> & dKilled, bool bKeywords ) override;
	bool BinlogUpdateAttributes ( int64_t * pTID, const char * sIndexName, const CVexAttrUpdate & tUpd ) override;
	void NotifyIndexFlush ( const char * sIndexName, int64_t iTID, bool bShutdown ) override;
	void ForgetChanges ( const char * sIndexName, int64_t iTID ) override;
	bool BinlogReconfigure ( int64_t * pTID, const char * sIndexName, const CVexReconfigureSetup & tSetup ) override;
	bool IsActive () override { return !m_bDisabled; }
	bool CatchUp ( CVexIndex & tIndex, CVexString & sError ) override;
	bool BinlogPqAdd ( int64_t * pTID, const char * sIndexName, const StoredQueryDesc_t & tStored ) override;
	bool BinlogPqDelete (
		int64_t * pTID, const char * sIndexName, const uint64_t * pQueries, int iCount, const char * sTags ) override;

private:
	struct Forgotten_t
	{
		CVexString m_sName;
		int64_t m_iTID = 0;
	};

	CVexMutex m_tLock;
	bool m_bDisabled = true;
	bool m_bReplaying = true; ///< until it is done nothing is written or deleted
	CVexString m_sPath;
	int m_iFlushMode = 2;
	int64_t m_iMaxFileSize = 268435456;
	int m_iLockFile = -1;
	vex::Vector_T<BinlogFileDesc_t> m_dFiles; ///< the oldest first; records go to the last one
	vex::Vector_T<Forgotten_t> m_dForgotten;  ///< up to which change nothing is needed, whatever the index says
	vex::Vector_T<CVexString> m_dMissing;	  ///< indexes that the replay did not find
	uint32_t m_uReplayFlags = 0;
	int m_iFile = -1;
	int64_t m_iFileSize = 0;
	bool m_bUncut = false; ///< the file goes on behind its size, with what was refused
	int64_t m_iLastTime = 0;
	std::atomic<int64_t> m_iWritten{ 0 }; ///< counts all bytes of all files
	std::atomic<int64_t> m_iSynced{ 0 };
	int64_t m_tmNextFlush = 0;

	CVexString FileName ( int iNumber ) const;
	void LoadMeta ();
	[[nodiscard]] bool SaveMeta ( const vex::Vector_T<BinlogFileDesc_t> & dFiles, CVexString & sError ) const;
	/// Begins a file behind those of the list, and lists them all. On false records go on to the old one.
	[[nodiscard]] bool OpenNewLog ( vex::Vector_T<BinlogFileDesc_t> dFiles, int iNumber, CVexString & sError );
	/// Whether what this thread reports comes from the log.
	bool IsReplaying () const;
	/// Of all changes that the log knows, so that new ones come behind them.
	int64_t GetMaxTID ( const char * sIndexName ) const;
	int64_t GetForgottenTID ( const CVexString & sIndexName ) const;
	/// False when no file has changes of the index.
	bool SetSaved ( const CVexString & sIndexName, int64_t iTID );
	/// At a shutdown no new file is begun.
	void RemoveSavedFiles ( bool bShutdown, bool bSaveMeta );
	void RemoveFiles ( const vex::Vector_T<BinlogFileDesc_t> & dFiles ) const;
	[[nodiscard]] bool CutOff ( int iTries );
	[[nodiscard]] bool Append ( const vex::Vector_T<uint8_t> & dBytes );
	[[nodiscard]] bool WriteRecord (
		int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload );
	/// For changes that are counted even without a log.
	[[nodiscard]] bool WritePercolate (
		int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload );
	void WriteSummary ();
};
