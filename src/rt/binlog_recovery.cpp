/*
 * Replays the listed log files into the indexes, all of them when the server starts and once more
 * for a single index that comes later. Start() and CatchUp() both run a BinlogReplay_c on each
 * file they take and differ in how an index is found by name: the one asks the server's function
 * and then the registered indexes, the other knows just its own index. Names that Start() does not
 * find are put on the missing list, from which CatchUp() takes them.
 */
#include "rt/binlog_recovery.h"

#include "base/log.h"
#include "index/index.h"
#include "rt/binlog_replay.h"

static thread_local bool t_bCatchingUp = false;

bool BinlogRecovery_c::IsRunning () const
{
	return m_bStarting || t_bCatchingUp;
}

void BinlogRecovery_c::Expect ( CVexIndex & tIndex )
{
	CVexString sReason;
	if ( !m_bExpecting || !( tIndex.IsRT () || tIndex.IsPQ () ) || !tIndex.CheckLoaded ( sReason ) )
		return;
	CVexScopedLock<CVexMutex> tLock ( m_tExpectedLock );
	vex::Vector_T<CVexIndex *> & dSame = m_hExpected.AddUnique ( tIndex.GetName () );
	if ( !dSame.Contains ( &tIndex ) )
		dSame.Add ( &tIndex );
}

// The list has bare pointers, so an index has to leave before it is destroyed. An emptied list
// stays under its name, which is why FindExpected() looks at its length too.
void BinlogRecovery_c::Leave ( CVexIndex & tIndex )
{
	CVexScopedLock<CVexMutex> tLock ( m_tExpectedLock );
	if ( vex::Vector_T<CVexIndex *> * pSame = m_hExpected ( tIndex.GetName () ) )
		pSame->RemoveValue ( &tIndex );
}

CVexIndex * BinlogRecovery_c::FindExpected ( const CVexString & sIndexName )
{
	CVexScopedLock<CVexMutex> tLock ( m_tExpectedLock );
	const vex::Vector_T<CVexIndex *> * pSame = m_hExpected ( sIndexName );
	return pSame && !pSame->IsEmpty () ? pSame->Last () : nullptr;
}

int64_t BinlogRecovery_c::Start (
	const FindIndex_fn & fnFindIndex, uint32_t uFlags, const std::function<void ()> & fnProgress )
{
	const int64_t tmStart = vexMicroTimer ();
	m_uFlags = uFlags;
	m_bExpecting = false; // whoever came later would lack what the first files have
	// Changes up to a forgotten number are passed over: with 3 forgotten and an index at 0, replay
	// begins at 4. BinlogReplay_c keeps a reference to this function, so it has to outlive
	// tReplay.
	const FindIndex_fn fnFind = [&] ( const CVexString & sName )
	{
		CVexIndex * pIndex = fnFindIndex ? fnFindIndex ( sName ) : nullptr;
		if ( CVexString sReason; !pIndex || !pIndex->CheckLoaded ( sReason ) )
			pIndex = FindExpected ( sName ); // without one the log keeps the changes until it can be opened
		if ( pIndex )
			pIndex->m_iTID = std::max ( pIndex->m_iTID, m_tFiles.GetForgottenTID ( sName ) );
		else
			SetMissing ( sName );
		return pIndex;
	};
	CVexString sError;
	if ( fnProgress )
		fnProgress ();
	int64_t iLastTime = 0;
	for ( BinlogFileDesc_t & tFile : m_tFiles.GetList () )
	{
		BinlogReplay_c tReplay ( tFile, m_tFiles.GetPath ( tFile.m_iNumber ), fnFind, uFlags );
		if ( !tReplay.Run ( sError ) )
			vexDie ( "%s", sError.scstr () );
		iLastTime = std::max ( iLastTime, tReplay.GetLastTime () );
		if ( fnProgress )
			fnProgress ();
	}
	const int64_t tmTook = vexMicroTimer () - tmStart;
	if ( !m_tFiles.GetList ().IsEmpty () )
		vexInfo ( "binlog: finished replaying total %d in %d.%03d sec", int ( m_tFiles.GetList ().GetLength () ),
			int ( tmTook / 1000000 ), int ( tmTook / 1000 % 1000 ) );
	m_tFiles.SetForgottenSaved ();
	for ( const CVexString & sName : m_dMissing )
		TellOfMissing ( sName );
	return iLastTime;
}

void BinlogRecovery_c::SetMissing ( const CVexString & sIndexName )
{
	if ( !IsMissing ( sIndexName ) )
		m_dMissing.Add ( sIndexName );
}

void BinlogRecovery_c::TellOfMissing ( const CVexString & sIndexName ) const
{
	BinlogIndexInfo_t tAll;
	for ( const BinlogFileDesc_t & tFile : m_tFiles.GetList () )
		if ( const int64_t iIndex = tFile.FindIndex ( sIndexName ); iIndex >= 0 )
		{
			const BinlogIndexInfo_t & tInfo = tFile.m_dIndexes[iIndex];
			tAll.m_iMinTID = std::min ( tAll.m_iMinTID, tInfo.m_iMinTID );
			tAll.m_iMaxTID = std::max ( tAll.m_iMaxTID, tInfo.m_iMaxTID );
			tAll.m_iFlushedTID = tInfo.m_iFlushedTID;
		}
	if ( tAll.m_iFlushedTID < tAll.m_iMaxTID )
		vexWarning ( "binlog: index %s: missing; tids %li to %li skipped! The log keeps them until the index is opened "
					 "and saves them. If it has left the configuration, put it back for one run of the server.",
			sIndexName.scstr (), long ( tAll.m_iMinTID ), long ( tAll.m_iMaxTID ) );
}

bool BinlogRecovery_c::CatchUp ( CVexIndex & tIndex, CVexString & sError )
{
	if ( !tIndex.CheckLoaded ( sError ) )
	{
		if ( !tIndex.GetLastError ().IsEmpty () ) // says why
			sError = tIndex.GetLastError ();
		return false;
	}
	const CVexString sName = tIndex.GetName ();
	// The replay raises m_iTID, but the files of the index have no more than what it came with, so
	// that number is kept for SetSaved().
	const int64_t iSaved = tIndex.m_iTID = std::max ( tIndex.m_iTID, m_tFiles.GetForgottenTID ( sName ) );
	const FindIndex_fn fnFind = [&] ( const CVexString & sSought ) { return sSought == sName ? &tIndex : nullptr; };
	bool bDone = true;
	t_bCatchingUp = true;
	for ( const BinlogFileDesc_t & tListed : m_tFiles.GetList () )
		if ( bDone && tListed.FindIndex ( sName ) >= 0 )
		{
			// A description for this run alone: ReadIndex() appends to it, and in the listed one,
			// which is filled already, number 0 would no longer be the expected next one.
			BinlogFileDesc_t tFile;
			bDone = BinlogReplay_c ( tFile, m_tFiles.GetPath ( tListed.m_iNumber ), fnFind, m_uFlags ).Run ( sError );
		}
	// Comes before the return on failure, or this thread's own changes would go on passing for
	// replayed ones.
	t_bCatchingUp = false;
	if ( !bDone )
		return false;
	m_dMissing.RemoveValue ( sName );
	m_tFiles.SetSaved ( sName, iSaved );
	return true;
}
