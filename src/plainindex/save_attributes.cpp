// Brings updated values to the disk. Files that belong together change together, so neither a failure nor a kill leaves
// rows that another file does not fit.

#include "plainindex/plain_index.h"

#include "base/file_switch.h"
#include "base/io_throttle.h"
#include "base/writer.h"
#include "index/binlog.h"
#include "index/packed_attrs.h"

#include <algorithm>
#include <unistd.h>

static const char * const SAVED_FILES[] = { "mvp", "vxs", "vxa" };
constexpr int64_t PART_BYTES = 1 << 22;

/// Lets updates go on while a part is written, if there is a lock that keeps them off. The function tells where the
/// next one ends, as no value may be cut.
template <typename FN>
VEX_UNPROVEN static bool WriteParts ( const CVexString & sPath, const char * sName, VecTraits_T<const uint8_t> dBytes,
	const FN & fnGetEnd, CVexMutex * pUpdateLock, CVexString & sError )
{
	CVexAutofile tFile;
	if ( tFile.Open ( sPath, O_RDWR | O_CREAT | O_TRUNC, sError ) < 0 )
		return false;
	vex::Vector_T<uint8_t> dPart;
	for ( const uint8_t * pNext = dBytes.begin (); pNext < dBytes.end (); pNext += dPart.GetLength () )
	{
		dPart.Resize ( 0 );
		dPart.Append ( { pNext, std::min ( fnGetEnd ( pNext ), dBytes.end () ) - pNext } );
		if ( pUpdateLock )
			pUpdateLock->Unlock ();
		const bool bWritten =
			vexWriteThrottled ( tFile.GetFD (), dPart.Begin (), dPart.GetLengthBytes (), sName, sError );
		if ( pUpdateLock )
			pUpdateLock->Lock ();
		if ( !bWritten )
			return false;
	}
	return true;
}

/// With its limits of blocks, which lie behind the rows: updates only widen them, so they fit rows that were written
/// before.
bool CVexIndex_VLN::WriteRows ( const CVexString & sPath, CVexMutex * pUpdateLock, CVexString & sError ) const
{
	const int64_t iRow = m_tSchema.GetStride () * int64_t ( sizeof ( uint32_t ) );
	const int64_t iPart = std::max<int64_t> ( PART_BYTES / iRow, 1 ) * iRow;
	return WriteParts (
		sPath, "docinfo", { reinterpret_cast<const uint8_t *> ( m_tAttr.Begin () ), m_tAttr.GetLengthBytes () },
		[=] ( const uint8_t * pPart ) { return pPart + iPart; }, pUpdateLock, sError );
}

bool CVexIndex_VLN::WriteTexts ( const CVexString & sPath, CVexMutex * pUpdateLock, CVexString & sError ) const
{
	constexpr int MAX_LENGTH_BYTES = 3;
	const auto fnGetEnd = [this] ( const uint8_t * pPart ) -> const uint8_t *
	{
		const uint8_t * pEnd = pPart;
		while ( pEnd - pPart < PART_BYTES )
		{
			if ( m_tString.end () - pEnd < MAX_LENGTH_BYTES )
				return m_tString.end ();
			const uint8_t * pText;
			const int iLength = vexUnpackStr ( pEnd, &pText );
			pEnd = pText + iLength;
		}
		return pEnd;
	};
	return WriteParts ( sPath, "strings", m_tString, fnGetEnd, pUpdateLock, sError );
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
		if ( !WriteTexts ( fnNew ( "vxs" ), pUpdateLock, sError ) )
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
