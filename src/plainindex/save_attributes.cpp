// Brings updated values to the disk. Files that belong together change together, so neither a failure nor a kill leaves
// rows that another file does not fit.

#include "plainindex/plain_index.h"

#include "base/file_switch.h"
#include "base/io_throttle.h"
#include "base/writer.h"
#include "index/binlog.h"

#include <unistd.h>

static const char * const SAVED_FILES[] = { "mvp", "vxs", "vxa" };

/// With its limits of blocks, which lie behind the rows: updates only widen them, so they fit rows that were written
/// before.
bool CVexIndex_VLN::WriteRows ( const CVexString & sPath, CVexMutex * pUpdateLock, CVexString & sError ) const
{
	constexpr int64_t PART = 1 << 18;
	CVexAutofile tFile;
	if ( tFile.Open ( sPath, O_RDWR | O_CREAT | O_TRUNC, sError ) < 0 )
		return false;
	const int64_t iStride = m_tSchema.GetStride ();
	const int64_t iPart = std::max<int64_t> ( PART / iStride, 1 ) * iStride; // a value must not be cut
	vex::Vector_T<uint32_t> dPart;
	for ( int64_t i = 0; i < m_tAttr.GetLength (); i += iPart )
	{
		dPart.Resize ( 0 );
		dPart.Append ( { m_tAttr.Begin () + i, std::min ( iPart, m_tAttr.GetLength () - i ) } );
		if ( pUpdateLock )
			pUpdateLock->Unlock ();
		const bool bWritten =
			vexWriteThrottled ( tFile.GetFD (), dPart.Begin (), dPart.GetLengthBytes (), "docinfo", sError );
		if ( pUpdateLock )
			pUpdateLock->Lock ();
		if ( !bWritten )
			return false;
	}
	return true;
}

bool CVexIndex_VLN::PrepareSave (
	FileSwitch_c & tSwitch, SaveState_t & tState, CVexString & sError, CVexMutex * pUpdateLock ) const
{
	tState = { m_uAttrsStatus.exchange ( 0 ), m_iTID };
	if ( !tState.m_uStatus || !m_tRows.GetRows () )
		return true;
	if ( !HasItsFiles ( sError ) )
		return false;
	vexLogDebug ( "index '%s' attrs (%d) saving...", m_sIndexName.scstr (), int ( tState.m_uStatus ) );
	auto fnNew = [this] ( const char * sExt ) { return vexFormat ( "%s.tmpnew", GetIndexFileName ( sExt ).scstr () ); };

	// rows and lists refer to each other, so both are written whenever one changed, and with lists updates have to wait
	bool bAnyList;
	const auto fnWriteRows = [&] ( CVexMutex * pLock )
	{
		return WritePersistentMVA ( fnNew ( "mvp" ), bAnyList, sError ) &&
			   WriteRows ( fnNew ( "vxa" ), bAnyList ? nullptr : pLock, sError );
	};
	if ( !fnWriteRows ( pUpdateLock ) )
		return false;
	// the first lists may have come meanwhile
	if ( !bAnyList && ( m_uAttrsStatus & ATTRS_MVA_UPDATED ) && !fnWriteRows ( nullptr ) )
		return false;
	if ( bAnyList )
		tSwitch.Move ( fnNew ( "mvp" ), GetIndexFileName ( "mvp" ) );
	else
		tSwitch.Delete ( GetIndexFileName ( "mvp" ) );
	if ( tState.m_uStatus & ATTRS_STRINGS_UPDATED )
	{
		CVexAutofile tFile;
		if ( tFile.Open ( fnNew ( "vxs" ), O_RDWR | O_CREAT | O_TRUNC, sError ) < 0 ||
			 !vexWriteThrottled ( tFile.GetFD (), m_tString.Begin (), m_tString.GetLengthBytes (), "strings", sError ) )
			return false;
		tSwitch.Move ( fnNew ( "vxs" ), GetIndexFileName ( "vxs" ) );
	}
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
	const bool bSaved = PrepareSave ( tSwitch, tState, sError, nullptr ) && tSwitch.Commit ( sError );
	FinishSave ( tState, bSaved );
	return bSaved;
}
