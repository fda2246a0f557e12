/*
 * Puts the files of a finished build in the place of those of a served index. vexTakeNewFiles()
 * holds the lock of the ".tmp" set throughout: it completes a switch of the waiting files that
 * stopped halfway, looks for their .vex file, and hands over to TakeWaiting(). That one opens the
 * new files and compares the columns before it touches anything of the old index.
 */
#include "plainindex/new_files.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "index/binlog.h"
#include "index/index.h"
#include "plainindex/index_files.h"

#include <memory>

/// With the files beside the index locked.
static bool TakeWaiting (
	const CVexIndex & tServed, const CVexString & sWaiting, const CVexSchema * pColumns, CVexString & sError )
{
	const std::unique_ptr<CVexIndex> pNew ( vexCreateIndexPhrase ( tServed.GetName (), sWaiting.cstr () ) );
	CVexString sReason;
	if ( !pNew->Prealloc ( false ) )
		return vexFail ( sError, "%s", pNew->GetLastError ().scstr () );
	if ( pColumns && !pColumns->CompareTo ( pNew->GetMatchSchema (), sReason ) )
		return vexFail ( sError, "%s is not taken: %s", sWaiting.cstr (), sReason.scstr () );

	// In this order: whoever is killed in between takes the files at the next start.
	const bool bForgotten = !g_pBinlog || g_pBinlog->ForgetChanges ( tServed.GetName (), INT64_MAX );
	if ( bForgotten && pNew->Rename ( tServed.GetFilename () ) )
		return true;
	const CVexString sFailed = bForgotten ? pNew->GetLastError () : CVexString ( "the log can't be written" );
	// The log may have forgotten the updates by now. Then they exist only in memory, and unless
	// the old files get them a restart would lose them.
	if ( tServed.SaveAttributes ( sReason ) )
		return vexFail ( sError, "%s is not taken: %s", sWaiting.cstr (), sFailed.cstr () );
	return vexFail ( sError, "%s is not taken: %s; updated values can't be saved: %s", sWaiting.cstr (),
		sFailed.cstr (), sReason.scstr () );
}

bool vexTakeNewFiles ( const CVexIndex & tServed, const CVexSchema * pColumns, bool & bBuilding, CVexString & sError )
{
	const CVexString sWaiting = vexFormat ( "%s.new", tServed.GetFilename () );
	const CVexString sBeside = vexFormat ( "%s.tmp", tServed.GetFilename () );
	int iLock = -1;
	sError = nullptr;
	if ( !vexLockFileSet ( sBeside, iLock, sError, &bBuilding ) )
	{
		// A running build is no error, so the caller gets false with bBuilding set and no reason.
		if ( bBuilding )
			sError = nullptr;
		return false;
	}
	// When no .vex file waits this is false without a reason, unlike a failure of Finish() or
	// TakeWaiting().
	const bool bDone = FileSwitch_c::Finish ( sWaiting, sError ) &&
					   !IsMissing ( vexFormat ( "%s.vex", sWaiting.cstr () ) ) &&
					   TakeWaiting ( tServed, sWaiting, pColumns, sError );
	vexUnlockFileSet ( sBeside, iLock );
	return bDone;
}
