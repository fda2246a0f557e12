/*
 * Merges one index into another while holding file locks, and puts the result where the server or
 * the next run finds it. DoMerge checks the paths and the pending MVA updates, creates both index
 * objects, takes the locks, lets LoadWaiting read a ".new" set in place of the live one, and
 * merges into ".tmp" files that are then renamed. The locks have to come before the loading and
 * last past the rename, which they do as locals of DoMerge. Errors that are found early are
 * printed and give false, but a merge that fails ends the process.
 */
#include "indexer/merge_indexes.h"

#include "base/file.h"
#include "base/format.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "index/index.h"
#include "indexer/index_locks.h"
#include "indexer/terminal_report.h"
#include "indexer/tool_settings.h"

#include <memory>

using IndexPtr_t = std::unique_ptr<CVexIndex>;

static IndexPtr_t OpenIndex ( const MergedIndex_t & tIndex, const CVexString & sPath )
{
	return IndexPtr_t ( vexCreateIndexPhrase ( tIndex.m_sName, sPath.cstr () ) );
}

/// Null after printing why.
static IndexPtr_t CreateConfigured ( const MergedIndex_t & tIndex )
{
	CVexString sError;
	IndexPtr_t pIndex = OpenIndex ( tIndex, tIndex.m_hSection.GetStr ( "path" ) );
	if ( vexFixupIndexSettings ( pIndex.get (), tIndex.m_hSection, sError ) )
		return pIndex;
	printf ( "ERROR: index '%s': %s\n", tIndex.m_sName, sError.cstr () );
	return nullptr;
}

// Both formats take the same two arguments, so one call serves them. It always returns false,
// which lets callers return its result directly.
static bool FailLocked ( const MergedIndex_t & tIndex, const IndexLocks_c & tLocks, const CVexString & sError )
{
	printf ( tLocks.IsTaken () ? "ERROR: index '%s' is already locked; lock: %s\n" : "ERROR: index '%s': %s\n",
		tIndex.m_sName, sError.cstr () );
	return false;
}

static CVexString HeaderOf ( const CVexString & sPath )
{
	return vexFormat ( "%s.vex", sPath.cstr () );
}

/// The server takes this set next, and the live one goes.
static CVexString GetWaiting ( const MergedIndex_t & tIndex )
{
	const CVexString sNew = vexFormat ( "%s.new", tIndex.m_hSection.GetStr ( "path" ) );
	// The header alone decides whether a set waits: for the path "i" this looks for "i.new.vex".
	// An empty string means that nothing waits.
	return IsMissing ( HeaderOf ( sNew ) ) ? CVexString () : sNew;
}

static bool CheckLists ( const MergedIndex_t & tIndex )
{
	if ( !HasMvaUpdated ( tIndex.m_hSection.GetStr ( "path" ) ) )
		return true;
	printf ( "ERROR: index '%s': merge prohibited due to updated MVA.\n", tIndex.m_sName );
	return false;
}

static bool CheckFiles ( const MergedIndex_t & tDst, const MergedIndex_t & tSrc )
{
	for ( const MergedIndex_t * pIndex : { &tDst, &tSrc } )
		if ( !pIndex->m_hSection.Exists ( "path" ) )
		{
			printf ( "ERROR: index '%s': key 'path' not found.\n", pIndex->m_sName );
			return false;
		}
	// Updated MVA of the live files matter only if those files are merged. With a waiting set the
	// check is put off, and LoadWaiting makes it if it has to fall back.
	for ( const MergedIndex_t * pIndex : { &tDst, &tSrc } )
		if ( GetWaiting ( *pIndex ).IsEmpty () && !CheckLists ( *pIndex ) )
			return false;
	return true;
}

/// Opens the set that waits for the server, if there is one. The merge opens what is not open by then.
static bool LoadWaiting ( CVexIndex & tIndex, const MergedIndex_t & tMerged )
{
	const CVexString sNew = GetWaiting ( tMerged );
	if ( sNew.IsEmpty () )
		return true;
	// a damaged set would stop merges for ever, but one that is only out of reach has documents that nothing else has
	CVexString sError;
	// The server may take the set between the two looks. A header that can't be read is an error
	// only if it is still there afterwards.
	if ( !vexIsReadable ( HeaderOf ( sNew ), &sError ) && !GetWaiting ( tMerged ).IsEmpty () )
	{
		printf ( "ERROR: index '%s': the server has not taken '%s' yet, and it can't be read: %s\n", tMerged.m_sName,
			sNew.cstr (), sError.cstr () );
		return false;
	}
	const CVexString sPath = tIndex.GetFilename ();
	tIndex.SetBase ( sNew.cstr () );
	tIndex.SetMemorySettings ( false, true, true );
	// Files have to be opened while the base names the waiting set. Once it is put back, an open
	// by name reaches the live files.
	tIndex.SetPreopen ( true );
	const bool bLoaded = tIndex.Prealloc ( false );
	// Restored on failure, too: the merge writes its ".tmp" files beside this base, and DoMerge
	// renames them from there.
	tIndex.SetBase ( sPath.cstr () );
	if ( bLoaded )
	{
		if ( !g_tTool.m_bQuiet )
			printf ( "index '%s': merging '%s', which the server has not taken yet\n", tMerged.m_sName, sNew.cstr () );
		return true;
	}
	if ( !GetWaiting ( tMerged ).IsEmpty () ) // else the server has just taken it
		vexWarn ( "index '%s': passing over '%s', which the server has not taken yet: %s", tMerged.m_sName,
			sNew.cstr (), tIndex.GetLastError ().cstr () );
	// The live files are merged after all, so the check that CheckFiles skipped is due now.
	return CheckLists ( tMerged );
}

static void MergeInto ( CVexIndex & tDst, CVexIndex & tSrc, const char * sDst, const char * sSrc,
	const vex::Vector_T<CVexFilterSettings> & dFilters, bool bMergeKillLists )
{
	tDst.SetProgressCallback ( ShowProgress );
	const int64_t iStart = vexMicroTimer ();
	if ( !tDst.Merge ( &tSrc, dFilters, bMergeKillLists ) )
		vexDie ( "failed to merge index '%s' into index '%s': %s", sSrc, sDst, tDst.GetLastError ().cstr () );
	if ( !tDst.GetLastWarning ().IsEmpty () )
		vexWarn ( "index '%s': %s", sDst, tDst.GetLastWarning ().cstr () );
	const int64_t iTime = vexMicroTimer () - iStart;
	// Microseconds are cut to milliseconds: 1234567 prints as 1.234.
	if ( !g_tTool.m_bQuiet )
		printf ( "merged in %d.%03d sec\n", int ( iTime / 1000000 ), int ( iTime % 1000000 / 1000 ) );
}

bool DoMerge ( const MergedIndex_t & tDst, const MergedIndex_t & tSrc,
	const vex::Vector_T<CVexFilterSettings> & dFilters, bool bMergeKillLists )
{
	if ( !g_tTool.m_bQuiet )
	{
		printf ( "merging index '%s' into index '%s'...\n", tSrc.m_sName, tDst.m_sName );
		fflush ( stdout );
	}
	if ( !CheckFiles ( tDst, tSrc ) )
		return false;
	IndexPtr_t pSrc = CreateConfigured ( tSrc );
	// A source that fails leaves this null as well, so one test covers both.
	IndexPtr_t pDst = pSrc ? CreateConfigured ( tDst ) : nullptr;
	if ( !pDst )
		return false;

	// A rotating build of the same index writes the same temporary files, so their lock is held until they are moved.
	// The live indexes are locked by the server when it runs.
	const CVexString sPath = tDst.m_hSection.GetStr ( "path" );
	const CVexString sTmp = vexFormat ( "%s.tmp", sPath.cstr () );
	CVexString sError;
	IndexLocks_c tSrcLocks ( tSrc.m_hSection.GetStr ( "path" ) );
	IndexLocks_c tDstLocks ( sPath );
	if ( !g_tTool.m_bRotate && !tSrcLocks.LockIndex ( sError ) )
		return FailLocked ( tSrc, tSrcLocks, sError );
	// The lock beside the live index is needed in both modes, the live lock only when the result
	// replaces the live files.
	if ( ( !g_tTool.m_bRotate && !tDstLocks.LockIndex ( sError ) ) || !tDstLocks.LockBeside ( sError ) )
		return FailLocked ( tDst, tDstLocks, sError );

	if ( !LoadWaiting ( *pSrc, tSrc ) || !LoadWaiting ( *pDst, tDst ) )
		return false;
	MergeInto ( *pDst, *pSrc, tDst.m_sName, tSrc.m_sName, dFilters, bMergeKillLists );
	pSrc->Dealloc ();
	pDst->Dealloc ();

	const CVexString sNew = vexFormat ( g_tTool.m_bRotate ? "%s.new" : "%s", sPath.cstr () );
	// its files are of today's format, whatever the older index had
	const IndexPtr_t pMerged = OpenIndex ( tDst, sTmp );
	if ( pMerged->Rename ( sNew.cstr () ) )
		return g_tTool.m_bRotate || tDstLocks.DropWaiting ( tDst.m_sName );
	printf ( "ERROR: index '%s': failed to rename '%s' to '%s': %s\n", tDst.m_sName, sTmp.cstr (), sNew.cstr (),
		pMerged->GetLastError ().cstr () );
	return false;
}
