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

void DropWaiting ( const char * sIndexName, const CVexString & sPath, std::unique_ptr<CVexIndex> & pBeside )
{
	const CVexString sNew = vexFormat ( "%s.new", sPath.scstr () );
	if ( !vexIsReadable ( vexFormat ( "%s.vex", sNew.cstr () ) ) )
		return;
	CVexString sError;
	if ( !pBeside )
		pBeside = LockBeside ( sIndexName, sPath, sError );
	if ( pBeside ) // else whoever has the lock is about to replace the set
		vexUnlinkIndex ( sNew.cstr (), true );
}
