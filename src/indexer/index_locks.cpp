#include "indexer/index_locks.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "plainindex/index_files.h"

std::unique_ptr<CVexIndex> LockPath ( const char * sIndexName, const CVexString & sPath, CVexString & sError )
{
	std::unique_ptr<CVexIndex> pLock ( vexCreateIndexPhrase ( sIndexName, sPath.scstr () ) );
	if ( pLock->Lock () )
		return pLock;
	sError = pLock->GetLastError ();
	return nullptr;
}

std::unique_ptr<CVexIndex> LockBeside ( const char * sIndexName, const CVexString & sPath, CVexString & sError )
{
	std::unique_ptr<CVexIndex> pLock = LockPath ( sIndexName, vexFormat ( "%s.tmp", sPath.scstr () ), sError );
	if ( !pLock || !FileSwitch_c::Finish ( vexFormat ( "%s.new", sPath.scstr () ), sError ) )
		return nullptr;
	// Locking completes a change. Who has the lock already, a server or this run, has done so.
	CVexString sLocked;
	if ( vexIsReadable ( vexFormat ( "%s.switch", sPath.scstr () ) ) )
		LockPath ( sIndexName, sPath, sLocked );
	return pLock;
}

void DropWaiting ( const char * sIndexName, const CVexString & sPath )
{
	const CVexString sNew = vexFormat ( "%s.new", sPath.scstr () );
	CVexString sError;
	// whoever has the lock is about to replace the set
	if ( vexIsReadable ( vexFormat ( "%s.vex", sNew.cstr () ) ) && LockBeside ( sIndexName, sPath, sError ) )
		vexUnlinkIndex ( sNew.cstr (), true );
}
