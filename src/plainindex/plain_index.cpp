/*
 * Manages the life of a plain index around its loaded files: their names and locks, switches that
 * stopped halfway, renaming, and the release of memory. File names are made from m_sFilename, so
 * Rename() changes it only after the files have moved. Updated lists live in an arena outside the
 * object and are freed by m_iIndexTag. Dealloc() releases the files and those lists and takes a
 * new index id, while the lock stays until Unlock() or the destructor.
 */
#include "plainindex/plain_index.h"

#include "base/bitvec.h"
#include "base/file_switch.h"
#include "base/utf8_text.h"
#include "match/query_cache.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"
#include "plainindex/update_arena.h"
#include "text/dictionary/query_dictionaries.h"

#include <cerrno>
#include <sys/stat.h>
#include <unistd.h>

std::atomic<int> CVexIndex_VLN::m_iIndexTagSeq = 0;

CVexIndex * vexCreateIndexPhrase ( const char * sIndexName, const char * sFilename )
{
	return new CVexIndex_VLN ( sIndexName, sFilename );
}

CVexIndex_VLN::CVexIndex_VLN ( const char * sIndexName, const char * sFilename )
	: CVexIndex ( sIndexName, sFilename ), m_uVersion ( INDEX_FORMAT_VERSION ), m_dFieldLens ( VEX_MAX_FIELDS )
{
	m_dFieldLens.Fill ( 0 );
}

CVexIndex_VLN::~CVexIndex_VLN ()
{
	// The arena outlives this object, so the members' own destructors would not free these lists.
	FreeUpdatedLists ();
	CVexIndex_VLN::Unlock ();
}

void CVexIndex_VLN::SetProgressCallback ( CVexIndexProgress::Callback_fn fnProgress )
{
	m_tProgress.m_fnProgress = std::move ( fnProgress );
}

void CVexIndex_VLN::SetKeepAttrs ( const CVexString & sPath, const vex::Vector_T<CVexString> & dAttrs )
{
	m_sKeepAttrs = sPath;
	m_dKeepAttrs = dAttrs;
}

void CVexIndex_VLN::SetMemorySettings ( bool bMlock, bool bOndiskAttrs, bool bOndiskPool )
{
	m_bMlock = bMlock;
	m_bOndiskAttrs = bOndiskAttrs;
	// Rows on disk bring the pools with them: bOndiskAttrs alone sets both.
	m_bOndiskPool = bOndiskAttrs || bOndiskPool;
}

CVexString CVexIndex_VLN::GetIndexFileName ( const char * sExt ) const
{
	return vexFormat ( "%s.%s", m_sFilename.scstr (), sExt );
}

bool CVexIndex_VLN::Lock ()
{
	vexLogDebug ( "Locking the index via file %s", GetIndexFileName ( "vxl" ).scstr () );
	return vexLockFileSet ( m_sFilename, m_iLockFD, m_sLastError );
}

// Tries for the lock as long as the list of moves exists, and completes the moves once it has it.
// If the list vanishes meanwhile, another process has done the work and the result is true.
// Otherwise it gives up after 50 waits of 100 ms, about 5 seconds.
bool CVexIndex_VLN::FinishSwitch ()
{
	static constexpr int WAIT_MSEC = 100;
	static constexpr int TRIES = 50;
	const CVexString sList = GetIndexFileName ( "switch" );
	// what waits for the server is changed by whoever has the lock of the files beside the index
	CVexString sLock = GetIndexFileName ( "vxl" );
	// For "t.new" the last four characters go and the lock is "t.tmp.vxl", of the same set that
	// vexTakeNewFiles() locks.
	if ( m_sFilename.Ends ( ".new" ) )
		sLock = vexFormat ( "%.*s.tmp.vxl", int ( m_sFilename.Length () - 4 ), m_sFilename.cstr () );
	for ( int i = 0; !IsMissing ( sList ); i++ )
	{
		int iLockFD = -1;
		bool bTaken;
		if ( RawFileLock ( sLock, iLockFD, m_sLastError, &bTaken ) )
		{
			const bool bDone = FileSwitch_c::Finish ( m_sFilename, m_sLastError );
			RawFileUnLock ( sLock, iLockFD );
			return bDone;
		}
		// bTaken tells a lock that another process holds from one that failed otherwise; in the
		// second case the reason from RawFileLock() is kept.
		if ( i == TRIES )
			return bTaken ? vexFail ( m_sLastError, "%s: another process is changing the index", sList.cstr () )
						  : false;
		vexSleepMsec ( WAIT_MSEC );
	}
	return true;
}

void CVexIndex_VLN::Unlock ()
{
	// A negative descriptor means that no lock is held, so the destructor can call this for an
	// index that was never locked.
	if ( m_iLockFD < 0 )
		return;
	vexLogDebug ( "Unlocking the index (lock %s)", GetIndexFileName ( "vxl" ).scstr () );
	vexUnlockFileSet ( m_sFilename, m_iLockFD );
}

bool CVexIndex_VLN::Rename ( const char * sNewBase )
{
	// With the same base there is nothing to move.
	if ( m_sFilename == sNewBase )
		return true;
	IndexFiles_c tFiles ( m_uVersion, m_sFilename );
	// The lock file follows the others, and the object takes the new base only when both steps
	// went well.
	if ( tFiles.RenameBase ( sNewBase ) && tFiles.RenameLock ( sNewBase, m_iLockFD ) )
	{
		SetBase ( sNewBase );
		return true;
	}
	m_sLastError = tFiles.ErrorMsg ();
	return false;
}

// Works by two renames: the current file steps aside as ".tmpold", then ".tmpnew" takes its name.
// If the second fails the first is undone, so a failure normally leaves the old file where it was.
bool CVexIndex_VLN::JuggleFile ( const char * sExt, CVexString & sError, bool bNeedSwap ) const
{
	CVexString sName = GetIndexFileName ( sExt );
	CVexString sNew = vexFormat ( "%s.tmpnew", sName.scstr () );
	CVexString sOld = vexFormat ( "%s.tmpold", sName.scstr () );
	auto fnFail = [&] ( const CVexString & sFrom, const CVexString & sTo, int iErrno ) {
		return vexFail ( sError, "rename '%s' to '%s' failed: %s", sFrom.scstr (), sTo.scstr (), strerrorm ( iErrno ) );
	};

	bool bHadOld = !vex::rename ( sName.scstr (), sOld.scstr () );
	// Without bNeedSwap the file may be a new one, and there is nothing to put aside or to bring
	// back.
	if ( !bHadOld && bNeedSwap )
		return fnFail ( sName, sOld, errno );
	if ( !vex::rename ( sNew.scstr (), sName.scstr () ) )
	{
		if ( bHadOld )
			::unlink ( sOld.scstr () );
		return true;
	}
	// Kept now, because the rename that brings the old file back can overwrite errno.
	int iErrno = errno;
	if ( bHadOld && vex::rename ( sOld.scstr (), sName.scstr () ) )
		return vexFail ( sError, "rollback rename to '%s' failed: %s; INDEX UNUSABLE; FIX FILE NAMES MANUALLY",
			sName.scstr (), strerrorm ( errno ) );
	return fnFail ( sNew, sName, iErrno );
}

bool CVexIndex_VLN::HasItsFiles ( CVexString & sError ) const
{
	// neither a save nor a change of the schema replaces the dictionary
	const CVexString sDict = GetIndexFileName ( "vxi" );
	return m_tWordlist.GetBuffer ().GetFile ().IsAt ( sDict.scstr () ) ||
		   vexFail ( sError, "index '%s' can't be changed: its files were replaced", m_sIndexName.scstr () );
}

bool CVexIndex_VLN::HasUpdatedLists () const
{
	return g_tUpdateArena.HasLists ( m_iIndexTag );
}

void CVexIndex_VLN::FreeUpdatedLists ()
{
	if ( m_iIndexTag >= 0 )
		g_tUpdateArena.TaggedFreeTag ( m_iIndexTag );
	// Makes a second call harmless, as when the destructor runs after Dealloc().
	m_iIndexTag = -1;
}

void CVexIndex_VLN::FreeUpdatedList ( uint64_t uOffset )
{
	// The offset in a row leads to the count, and the arena knows the list by an index two words
	// before it: offset 12 behind the flag frees index 10.
	if ( vexIsArenaList ( uOffset, m_bArenaProhibit ) )
		g_tUpdateArena.TaggedFreeIndex ( m_iIndexTag, int ( uOffset & ~MVA_ARENA_FLAG ) - 2 );
}

void CVexIndex_VLN::ReleaseFiles ()
{
	m_tDoclistFile.Close ();
	m_tHitlistFile.Close ();
	m_tDoclists.Reset ();
	m_tHitlists.Reset ();
	m_tRows = RowTable_c ();
	m_tRowBuckets.Reset ();
	m_tAttr.Reset ();
	m_tMva.Reset ();
	m_tString.Reset ();
	m_tKillList.Reset ();
	m_tSkiplists.Reset ();
	m_tWordlist.Reset ();
	// It points into the attribute file or into m_tMinMaxComputed, and both are released here.
	m_pMinMax = nullptr;
	m_iMinMaxBlocks = 0;
	m_iMinMaxIndex = 0;
	m_tMinMaxComputed.Reset ();
	m_bArenaProhibit = false;
}

void CVexIndex_VLN::Dealloc ()
{
	if ( !m_bPassedAlloc )
		return;
	ReleaseFiles ();
	m_tSettings.m_eDocinfo = VEX_DOCINFO_NONE;
	FreeUpdatedLists ();
	m_bPassedRead = false;
	m_bPassedAlloc = false;
	m_uAttrsStatus = 0;
	// what searches remember of the released state must not answer for the next one
	QcacheDeleteIndex ( m_iIndexId );
	m_iIndexId = m_tIdGenerator.Inc ();
}

const int64_t * CVexIndex_VLN::GetFieldLens () const
{
	// Null tells callers that the index has no lengths, although m_dFieldLens itself exists and is
	// filled with zeros at first.
	return m_tSettings.m_bIndexFieldLengths ? m_dFieldLens.Begin () : nullptr;
}

bool CVexIndex_VLN::IsStarDict () const
{
	// Infixes count from version 7 on. An index of version 6 with only a least infix length gives
	// false, and older ones always do.
	if ( m_uVersion >= 7 )
		return m_tSettings.m_iMinPrefixLen > 0 || m_tSettings.m_iMinInfixLen > 0;
	return m_uVersion == 6 && m_tSettings.m_iMinPrefixLen > 0;
}

void CVexIndex_VLN::SetupStarDict ( CVexRefcountedPtr<CVexDict> & pDict ) const
{
	if ( !IsStarDict () )
		return;
	// The dictionary in pDict becomes the inner one of the wrapper that replaces it, so the order
	// in which this and SetupExactDict() are called decides which wraps which.
	if ( m_uVersion >= 8 )
		pDict = new CVexDictStarV8 ( pDict.Ptr (), m_tSettings.m_iMinInfixLen > 0 );
	else
		pDict = new CVexDictStar ( pDict.Ptr () );
}

void CVexIndex_VLN::SetupExactDict ( CVexRefcountedPtr<CVexDict> & pDict ) const
{
	// In older formats the setting alone changes nothing.
	if ( m_uVersion >= 12 && m_tSettings.m_bIndexExactWords )
		pDict = new CVexDictExact ( pDict.Ptr () );
}

void CVexIndex_VLN::GetStatus ( CVexIndexStatus * pRes ) const
{
	if ( !pRes )
		return;
	pRes->m_iRamUse = int64_t ( sizeof ( *this ) ) + m_tWordlist.GetBuffer ().GetLengthBytes () +
					  m_tString.GetLengthBytes () + m_tSkiplists.GetLengthBytes () + m_dFieldLens.GetLengthBytes () +
					  m_tKillList.GetLengthBytes () + m_dMinRow.GetLengthBytes () + m_tRowBuckets.GetLengthBytes () +
					  m_tAttr.GetLengthBytes () + m_tMva.GetLengthBytes ();

	pRes->m_iDiskUse = 0;
	for ( int i = 0; i < vexGetExtCount ( m_uVersion ); i++ )
	{
		struct stat tStat;
		CVexString sPath = vexFormat ( "%s%s", m_sFilename.scstr (), vexGetExts ( VEX_EXT_TYPE_CUR, m_uVersion )[i] );
		// A file that the index does not have fails here and adds nothing to the sum.
		if ( !stat ( sPath.scstr (), &tStat ) )
			pRes->m_iDiskUse += tStat.st_size;
	}
}

bool CVexIndex_VLN::BuildDocList ( uint64_t ** ppDocList, int64_t * pCount, CVexString * ) const
{
	// Without loaded attribute rows there are no ids to list: the count is 0, the pointer null,
	// and the result still true. Otherwise the array comes from new[], and the caller has to free
	// it with delete[].
	int64_t iRows = m_tAttr.IsEmpty () ? 0 : m_tRows.GetRows ();
	*pCount = iRows;
	*ppDocList = iRows ? new uint64_t[iRows] : nullptr;
	for ( int64_t i = 0; i < iRows; i++ )
		( *ppDocList )[i] = vexRowDocid ( m_tRows.GetRow ( i ) );
	return true;
}
