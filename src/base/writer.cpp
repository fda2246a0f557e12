/*
 * Collects writes in one heap buffer and sends it to the descriptor when it is full, so the
 * current place is the disk position plus the fill count. Bind() sets up both ways of opening, the
 * Put methods fill the buffer, Flush() empties it, and CloseFile() reports the outcome. A failed
 * write sets the error flag and keeps the first cause, while positions count on as though the
 * bytes had arrived.
 */
#include "base/writer.h"

#include "base/io_throttle.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <unistd.h>

/// Fill counts are 32-bit numbers.
static constexpr int MAX_BUFFER = 1 << 30;

CVexWriter::~CVexWriter ()
{
	// Whoever let the destructor close the file has reported success by now: a loss must at least leave a line.
	CVexString sError;
	if ( m_iFD >= 0 && !m_bError )
	{
		m_pError = &sError;
		if ( !CVexWriter::CloseFile () )
			vexWarning ( "%s", sError.scstr () );
	}
	// Still open here only after an earlier error; otherwise CloseFile() has set m_iFD to -1.
	if ( m_bOwnFile )
		SafeClose ( m_iFD );
	delete[] m_pBuffer;
}

void CVexWriter::SetBufferSize ( int iBufferSize )
{
	iBufferSize = std::clamp ( iBufferSize, MIN_BUFFER, MAX_BUFFER );
	if ( iBufferSize == m_iBufferSize )
		return;
	m_iBufferSize = iBufferSize;
	// Bind() allocates the new size. No file may be open here, because bytes not yet flushed go
	// with the old buffer.
	delete[] std::exchange ( m_pBuffer, nullptr );
}

void CVexWriter::Bind ( const char * sName, int iFD, bool bOwnFile, int64_t * pSharedOffset, CVexString & sError )
{
	m_sName = sName;
	m_iFD = iFD;
	m_bOwnFile = bOwnFile;
	m_pSharedOffset = pSharedOffset;
	m_pError = &sError;
	m_iDiskPos = 0;
	m_iPoolUsed = 0;
	// A buffer left from the file before is used again. Zip() needs at most 10 bytes for a 64-bit
	// number, which SPARE covers.
	if ( !m_pBuffer )
		m_pBuffer = new uint8_t[m_iBufferSize + SPARE];
}

bool CVexWriter::OpenFile ( const CVexString & sName, CVexString & sError )
{
	Bind ( sName.scstr (), ::open ( sName.scstr (), O_CREAT | O_RDWR | O_TRUNC, 0644 ), true, nullptr, sError );
	m_bError = m_iFD < 0;
	return !m_bError || vexFail ( sError, "failed to create %s: %s", sName.scstr (), strerrorm ( errno ) );
}

void CVexWriter::SetFile ( CVexAutofile & tFile, int64_t * pSharedOffset, CVexString & sError )
{
	Bind ( tFile.GetFilename (), tFile.GetFD (), false, pSharedOffset, sError );
	m_bError = false;
}

void CVexWriter::PutBytes ( const void * pData, int64_t iSize )
{
	const uint8_t * p = static_cast<const uint8_t *> ( pData );
	while ( iSize > 0 )
	{
		// A chunk never exceeds the buffer: at 262144 bytes, 600000 go as 262144, 262144 and
		// 75712.
		int iChunk = int ( std::min<int64_t> ( iSize, m_iBufferSize ) );
		if ( m_iPoolUsed + iChunk > m_iBufferSize )
			Flush ();
		memcpy ( m_pBuffer + m_iPoolUsed, p, iChunk );
		m_iPoolUsed += iChunk;
		p += iChunk;
		iSize -= iChunk;
	}
}

void CVexWriter::PutString ( const char * sText )
{
	// A null text becomes length 0, and PutBytes() then never touches the pointer.
	uint32_t uLength = sText ? uint32_t ( strlen ( sText ) ) : 0;
	PutDword ( uLength );
	PutBytes ( sText, uLength );
}

void CVexWriter::Tag ( const char * sText )
{
	PutBytes ( sText, int64_t ( strlen ( sText ) ) );
}

void CVexWriter::FlushSpare ()
{
	// Zip() starts with a fill of at most m_iBufferSize, so 1 to 10 bytes lie behind it. They move
	// to the front once the full buffer is out.
	int iSpare = m_iPoolUsed - m_iBufferSize;
	uint8_t dSpare[SPARE];
	memcpy ( dSpare, m_pBuffer + m_iBufferSize, iSpare );
	m_iPoolUsed = m_iBufferSize;
	Flush ();
	memcpy ( m_pBuffer, dSpare, iSpare );
	m_iPoolUsed = iSpare;
}

bool CVexWriter::MoveDescriptor ( int64_t iPos )
{
	if ( !SeekOrWarn ( m_iFD, iPos, "CVexWriter" ) )
	{
		if ( m_pError && !m_bError )
			vexFail ( *m_pError, "%s: write error: %s", m_sName.scstr (), strerrorm ( errno ) );
		m_bError = true;
		return false;
	}
	// Only after a move that worked, so the cell doesn't claim a place that the descriptor has not
	// reached.
	if ( m_pSharedOffset )
		*m_pSharedOffset = iPos;
	return true;
}

void CVexWriter::SeekTo ( int64_t iPos )
{
	// Still in the buffer, so shortening the fill is enough: with m_iDiskPos 1000 and 500 bytes
	// held, going to 1200 leaves 200.
	if ( iPos >= m_iDiskPos && iPos <= GetPos () )
	{
		m_iPoolUsed = int ( iPos - m_iDiskPos );
		return;
	}
	m_iPoolUsed = 0;
	m_iDiskPos = iPos;
	MoveDescriptor ( iPos );
}

void CVexWriter::Flush ()
{
	// an empty buffer still takes the descriptor back: CloseFile ( true ) cuts the file there
	if ( m_pSharedOffset && *m_pSharedOffset != m_iDiskPos && !MoveDescriptor ( m_iDiskPos ) )
	{
		// lost, as after a failed write: what is written next needs the room
		m_iDiskPos += m_iPoolUsed;
		m_iPoolUsed = 0;
		return;
	}

	CVexString sError;
	if ( !vexWriteThrottled ( m_iFD, m_pBuffer, m_iPoolUsed, m_sName.scstr (), sError ) )
	{
		// the first failure names the cause
		if ( m_pError && !m_bError )
			*m_pError = sError;
		m_bError = true;
	}
	m_iDiskPos += m_iPoolUsed;
	m_iPoolUsed = 0;
	if ( m_pSharedOffset )
		*m_pSharedOffset = m_iDiskPos;
}

bool CVexWriter::CloseFile ( bool bTruncate )
{
	// A second call, or one after a failed open, repeats the earlier result.
	if ( m_iFD < 0 )
		return !m_bError;
	Flush ();
	bool bDone = !bTruncate || vexTruncate ( m_iFD );
	// close() stands first in the condition so that it runs even when the cut has failed.
	if ( m_bOwnFile )
		bDone = !::close ( m_iFD ) && bDone;
	m_iFD = -1;
	if ( !bDone && !m_bError )
	{
		m_bError = true;
		if ( m_pError )
			vexFail ( *m_pError, "%s: write error: %s", m_sName.scstr (), strerrorm ( errno ) );
	}
	return !m_bError;
}

void CVexWriter::UnlinkFile ()
{
	if ( m_bOwnFile )
	{
		SafeClose ( m_iFD );
		::unlink ( m_sName.scstr () );
		m_sName = "";
	}
	m_iFD = -1;
	// Bytes not yet flushed are dropped. A file of the caller's stays open and keeps what was
	// flushed.
	m_iPoolUsed = 0;
	delete[] std::exchange ( m_pBuffer, nullptr );
}

bool vexWriteIds ( const CVexString & sName, VecTraits_T<const uint64_t> dIds, CVexString & sError )
{
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( sName, sError ) )
		return false;
	// Errors of this write show up in the result of CloseFile().
	tWriter.PutBytes ( dIds.Begin (), dIds.GetLengthBytes () );
	return tWriter.CloseFile ();
}
