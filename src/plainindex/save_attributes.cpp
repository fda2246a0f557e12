// Brings updated values to the disk. Files that belong together change together, so neither a failure nor a kill leaves
// rows that another file does not fit.

#include "plainindex/plain_index.h"

#include "base/file_switch.h"
#include "base/io_throttle.h"
#include "base/writer.h"
#include "index/binlog.h"

#include <unistd.h>

static const char * const SAVED_FILES[] = { "mvp", "vxs", "vxa" };

bool CVexIndex_VLN::PrepareSave ( FileSwitch_c & tSwitch, SaveState_t & tState, CVexString & sError ) const
{
	tState = { m_uAttrsStatus.exchange ( 0 ), m_iTID };
	if ( !tState.m_uStatus || !m_tRows.GetRows () )
		return true;
	if ( !HasItsFiles ( sError ) )
		return false;
	vexLogDebug ( "index '%s' attrs (%d) saving...", m_sIndexName.scstr (), int ( tState.m_uStatus ) );
	auto fnNew = [this] ( const char * sExt ) { return vexFormat ( "%s.tmpnew", GetIndexFileName ( sExt ).scstr () ); };
	auto fnWrite = [&] ( const char * sExt, const void * pData, int64_t iBytes, const char * sName )
	{
		CVexAutofile tFile;
		return tFile.Open ( fnNew ( sExt ), O_RDWR | O_CREAT | O_TRUNC, sError ) >= 0 &&
			   vexWriteThrottled ( tFile.GetFD (), pData, iBytes, sName, sError );
	};

	// rows and lists refer to each other, so both are written whenever one changed
	bool bAnyList;
	if ( !WritePersistentMVA ( fnNew ( "mvp" ), bAnyList, sError ) )
		return false;
	if ( bAnyList )
		tSwitch.Move ( fnNew ( "mvp" ), GetIndexFileName ( "mvp" ) );
	else
		tSwitch.Delete ( GetIndexFileName ( "mvp" ) );
	if ( tState.m_uStatus & ATTRS_STRINGS_UPDATED )
	{
		if ( !fnWrite ( "vxs", m_tString.Begin (), m_tString.GetLengthBytes (), "strings" ) )
			return false;
		tSwitch.Move ( fnNew ( "vxs" ), GetIndexFileName ( "vxs" ) );
	}
	if ( !fnWrite ( "vxa", m_tAttr.Begin (), m_tAttr.GetLengthBytes (), "docinfo" ) )
		return false;
	tSwitch.Move ( fnNew ( "vxa" ), GetIndexFileName ( "vxa" ) );
	return true;
}

void CVexIndex_VLN::FinishSave ( const SaveState_t & tState, bool bSaved ) const
{
	if ( !bSaved )
	{
		m_uAttrsStatus |= tState.m_uStatus;
		for ( const char * sExt : SAVED_FILES )
			::unlink ( vexFormat ( "%s.tmpnew", GetIndexFileName ( sExt ).scstr () ).scstr () );
		return;
	}
	if ( !tState.m_uStatus )
		return;
	if ( m_bBinlog && g_pBinlog )
		g_pBinlog->ForgetChanges ( m_sIndexName.cstr (), tState.m_iTID );
	vexLogDebug ( "index '%s' attrs (%d) saved", m_sIndexName.scstr (), int ( m_uAttrsStatus ) );
}

bool CVexIndex_VLN::SaveAttributes ( CVexString & sError ) const
{
	const CVexScopedLock<CVexMutex> tLock ( m_tUpdateLock );
	if ( !m_uAttrsStatus || !m_tRows.GetRows () )
		return true;
	FileSwitch_c tSwitch ( m_sFilename );
	SaveState_t tState;
	const bool bSaved = PrepareSave ( tSwitch, tState, sError ) && tSwitch.Commit ( sError );
	FinishSave ( tState, bSaved );
	return bSaved;
}
