// The files of the write-ahead log: numbered ones "binlog.001" and so on in a folder of their own, "binlog.meta" with
// the numbers that count, and a lock.
//
// A file is "VXBL", its version, and records. Numbers are zipped as CVexWriter does, texts stand behind 4 bytes of
// length. Each record ends with a CRC-32 of all behind its marker:
//
//   a change   "TXN!", its kind, the number of the index in this file, the change, the time; what follows
//   new index  "TXN!", 3, its number, its name, the change, the time
//   summary    "TXN!", 4, for each index its name and the ranges of changes and times. A file that was closed ends
//              with it.
//
// Files behind the last one of the list count as well: then somebody has put an older list in the place of theirs.
//
// A file goes as soon as all its indexes have saved their changes, or need them no more. Most indexes tell their last
// saved change themselves. For plain indexes, whose files have no place for it, and for dropped ones "binlog.meta"
// does, behind the numbers of the files: name and last change that is no longer needed, as long as a file has older
// ones.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <algorithm>
#include <cstdint>

/// What a file has of an index; its place in the list is its number there.
struct BinlogIndexInfo_t
{
	CVexString m_sName;
	int64_t m_iMinTID = INT64_MAX;
	int64_t m_iMaxTID = 0;
	int64_t m_iFlushedTID = 0; ///< up to there nothing is needed any more
	int64_t m_iMinTime = INT64_MAX;
	int64_t m_iMaxTime = 0;

	bool HasUnsaved () const { return m_iFlushedTID < m_iMaxTID; }
	/// By a change that comes behind the others.
	void Widen ( int64_t iTID, int64_t iTime )
	{
		m_iMinTID = std::min ( m_iMinTID, iTID );
		m_iMaxTID = iTID;
		m_iMinTime = std::min ( m_iMinTime, iTime );
		m_iMaxTime = iTime;
	}
};

struct BinlogFileDesc_t
{
	int m_iNumber = 0;
	vex::Vector_T<BinlogIndexInfo_t> m_dIndexes;
	bool m_bDamaged = false; ///< more changes may lie in it than anybody can read

	/// Whether an index has not saved all its changes.
	bool IsNeeded () const;
	/// Its number; -1 when the file has no changes of it.
	int64_t FindIndex ( const CVexString & sName ) const;
};

using BinlogList_t = vex::Vector_T<BinlogFileDesc_t>;

/// For a file that is no longer needed but kept: with this end, and a number if there is such a file.
CVexString GetKeptName ( const CVexString & sFile, const char * sEnd );

class BinlogFiles_c
{
public:
	BinlogFiles_c () = default;
	/// Gives back the lock.
	~BinlogFiles_c ();
	BinlogFiles_c ( const BinlogFiles_c & ) = delete;
	BinlogFiles_c & operator= ( const BinlogFiles_c & ) = delete;

	/// Locks the folder and reads which files count. Dies of a folder that can't be used.
	void Open ( const CVexString & sFolder );
	CVexString GetPath ( int iNumber ) const;
	/// The oldest first; records go to the last one.
	BinlogList_t & GetList () { return m_dFiles; }
	BinlogList_t GetNeeded () const;

	/// From then on these files count, and the others go; damaged ones keep their bytes under GetKeptName(). On
	/// false nothing has changed.
	[[nodiscard]] bool Replace ( BinlogList_t dFiles, CVexString & sError );
	/// The same with a new file behind them, which it opens; -1 on failure.
	int Begin ( BinlogList_t dFiles, int iNumber, CVexString & sError );

	/// Deletes what a killed server has left. Once all files that count are read and listed.
	void RemoveLeftovers () const;

	/// Of all changes that the log knows, so that new ones come behind them.
	int64_t GetMaxTID ( const CVexString & sIndexName ) const;
	/// Whether a file has changes of the index that are in none of its own.
	bool HasUnsaved ( const CVexString & sIndexName ) const;
	/// False when no file has changes of the index.
	bool SetSaved ( const CVexString & sIndexName, int64_t iTID );
	/// The same for an index whose own files don't tell.
	bool Forget ( const CVexString & sIndexName, int64_t iTID );
	/// Takes that back, but for changes up to this one.
	void Remember ( const CVexString & sIndexName, int64_t iForgotten );
	int64_t GetForgottenTID ( const CVexString & sIndexName ) const;
	/// SetSaved() for all that were forgotten.
	void SetForgottenSaved ();

private:
	struct Forgotten_t
	{
		CVexString m_sName;
		int64_t m_iTID = 0;
	};

	CVexString m_sFolder;
	int m_iLockFile = -1;
	BinlogList_t m_dFiles;
	vex::Vector_T<Forgotten_t> m_dForgotten; ///< up to which change nothing is needed, whatever the index says

	void ReadList ();
	void AddNewerFiles ();
	/// The numbers of all that are there, listed or not; ascending.
	vex::Vector_T<int> FindLogs () const;
	[[nodiscard]] bool WriteList ( const CVexString & sPath, const BinlogList_t & dFiles, CVexString & sError ) const;
	void Remove ( int iNumber ) const;
};
