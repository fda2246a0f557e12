/*
 * Reads one run back from a shared temporary file through a buffer of its own, as plain bytes or
 * as hits. Refill(), ReadBytes() and Precache() fetch the data: each calls SeekToRun() first, then
 * advances both its own place and the shared one, so that readers can take turns. ReadAnyHit() is
 * a state machine over the numbers from ReadVLB(), in which a zero closes a level: positions, then
 * documents, then words. A failed read counts as a zero too, so IsError() must tell a broken run
 * from a finished one.
 */
#include "text/dictionary/run_reader.h"

#include "base/checksum.h"
#include "base/file.h"
#include "base/io_throttle.h"
#include "base/log.h"

#include <climits>
#include <cstring>

CVexBin::CVexBin ( bool bWordDict ) : m_bWordDict ( bWordDict )
{
	m_sKeyword[0] = '\0';
	// The text of a hit lies in this reader and is overwritten by the next word.
	m_tHit.m_sKeyword = bWordDict ? m_sKeyword : nullptr;
}

int CVexBin::CalcBinSize ( int64_t iMemoryLimit, int iBlocks, const char * sPhase )
{
	static constexpr int MIN_SIZE = 8192;
	static constexpr int GOOD_SIZE = 262144;
	if ( iBlocks <= 0 )
		return MIN_SIZE;

	// Rounds to the nearest multiple of 4096 and caps it to fit an int: 10000000 bytes for 100
	// blocks give 100000 each, which becomes 98304.
	const int64_t iShare = std::min<int64_t> ( ( iMemoryLimit / iBlocks + 2048 ) & ~int64_t ( 4095 ), INT_MAX & ~4095 );
	const int iSize = int ( std::max<int64_t> ( iShare, MIN_SIZE ) );
	if ( sPhase && iShare < MIN_SIZE )
		vexWarn ( "%s: mem_limit=%d kb extremely low, increasing to %d kb", sPhase, int ( iMemoryLimit / 1024 ),
			int ( int64_t ( iBlocks ) * MIN_SIZE / 1024 ) );
	if ( sPhase && iSize < GOOD_SIZE )
		vexWarn (
			"%s: merge_block_size=%d kb too low, increasing mem_limit may improve performance", sPhase, iSize / 1024 );
	return iSize;
}

void CVexBin::Init ( int iFD, int64_t * pSharedOffset, int iBufferSize )
{
	m_iFD = iFD;
	m_pFilePos = pSharedOffset;
	m_iBufferSize = iBufferSize;
	m_dBuffer.reset ( new uint8_t[iBufferSize] );
	m_pCurrent = m_dBuffer.get ();
	m_bError = false;
}

bool CVexBin::SeekToRun ( const char * sLabel )
{
	if ( *m_pFilePos == m_iFilePos )
		return true;
	if ( !SeekOrWarn ( m_iFD, m_iFilePos, sLabel ) )
	{
		m_bError = true;
		return false;
	}
	*m_pFilePos = m_iFilePos;
	return true;
}

int CVexBin::Refill ()
{
	if ( !SeekToRun ( "CVexBin::ReadBytes" ) )
		return -2;
	// The buffer is empty here, so it may be filled from its start.
	int iWant = int ( std::min<int64_t> ( { m_iBufferSize, m_iFileLeft, int64_t ( MAX_READ ) } ) );
	if ( iWant <= 0 )
	{
		// data ends with a marker that was read before: running out of it is a fault
		m_bDone = m_bError = true;
		return -1;
	}
	if ( vexReadThrottled ( m_iFD, m_dBuffer.get (), iWant ) != iWant )
	{
		m_bError = true;
		return -2;
	}
	m_iLeft = iWant;
	m_pCurrent = m_dBuffer.get ();
	m_iFilePos += iWant;
	*m_pFilePos += iWant;
	m_iFileLeft -= iWant;
	return 0;
}

CVexBin::ReadResult_e CVexBin::ReadBytes ( void * pDest, int iBytes )
{
	if ( m_bDone )
		return BIN_READ_EOF;
	if ( m_iLeft < iBytes )
	{
		if ( !SeekToRun ( "CVexBin::ReadBytes" ) )
			return BIN_READ_ERROR;
		// Unread bytes move to the front and new ones go behind them: with 100 left in a buffer of
		// 8192, up to 8092 are read. There is just one read, so iBytes must not exceed the buffer.
		int iWant = int ( std::min<int64_t> ( { m_iBufferSize - m_iLeft, m_iFileLeft, int64_t ( MAX_READ ) } ) );
		if ( iWant <= 0 )
		{
			m_bDone = m_bError = true;
			return BIN_READ_EOF;
		}
		memmove ( m_dBuffer.get (), m_pCurrent, m_iLeft );
		m_pCurrent = m_dBuffer.get ();
		if ( vexReadThrottled ( m_iFD, m_dBuffer.get () + m_iLeft, iWant ) != iWant )
		{
			m_bError = true;
			return BIN_READ_ERROR;
		}
		m_iLeft += iWant;
		m_iFilePos += iWant;
		*m_pFilePos += iWant;
		m_iFileLeft -= iWant;
		if ( m_iLeft < iBytes )
		{
			m_bError = true;
			return BIN_READ_ERROR;
		}
	}
	memcpy ( pDest, m_pCurrent, iBytes );
	m_pCurrent += iBytes;
	m_iLeft -= iBytes;
	return BIN_READ_OK;
}

CVexBin::ReadResult_e CVexBin::Precache ()
{
	// A rest that doesn't fit is no fault of the run: the error flag stays clear and reading can
	// go on in pieces.
	if ( m_iFileLeft > m_iBufferSize - m_iLeft )
		return BIN_PRECACHE_ERROR;
	if ( !m_iFileLeft )
		return BIN_PRECACHE_OK;
	if ( !SeekToRun ( "CVexBin::Precache" ) )
		return BIN_PRECACHE_ERROR;

	memmove ( m_dBuffer.get (), m_pCurrent, m_iLeft );
	m_pCurrent = m_dBuffer.get ();
	if ( vexReadThrottled ( m_iFD, m_dBuffer.get () + m_iLeft, m_iFileLeft ) != m_iFileLeft )
	{
		m_bError = true;
		return BIN_READ_ERROR;
	}
	m_iLeft += int ( m_iFileLeft );
	m_iFilePos += m_iFileLeft;
	*m_pFilePos += m_iFileLeft;
	m_iFileLeft = 0;
	return BIN_PRECACHE_OK;
}

inline uint64_t CVexBin::ReadVLB ()
{
	// With 10 bytes at hand no number can run past the buffer, so it is decoded without checks.
	// Otherwise ReadByte() refills in the middle of a number.
	if ( m_iLeft >= MAX_NUMBER ) [[likely]]
	{
		const uint8_t * p = m_pCurrent;
		const uint64_t uResult = vexGetVLB ( p );
		m_iLeft -= int ( p - m_pCurrent );
		m_pCurrent = p;
		return uResult;
	}
	uint64_t uResult = 0;
	int iByte;
	int iShift = 0;
	do
	{
		iByte = ReadByte ();
		if ( iByte < 0 )
			return 0;
		uResult |= uint64_t ( iByte & 0x7F ) << iShift;
		iShift += 7;
	} while ( iByte & 0x80 && iShift < 70 );
	return uResult;
}

const CVexAggregateHit & CVexBin::ReadAnyHit ( int iRowItems, uint32_t * pRowItems )
{
	// With word ids, the numbers 0 0 7 5 4 3 0 2 8 0 0 0 mean word 7 with document 5 at positions
	// 1 and 4 and document 7 at position 2, then the end. Reading starts in BIN_POS, hence the two
	// zeros in front.
	while ( !m_bDone )
	{
		uint64_t uValue = ReadVLB ();
		if ( !uValue )
		{
			if ( m_eState == BIN_WORD )
				m_bDone = true;
			else
				m_eState = m_eState == BIN_POS ? BIN_DOC : BIN_WORD;
			continue;
		}
		switch ( m_eState )
		{
		case BIN_POS:
		case BIN_FIRST_POS:
			m_eState = BIN_POS;
			m_tHit.m_uWordPos = vexUnpackPosition ( uint32_t ( uValue ), m_tHit.m_uWordPos );
			return m_tHit;

		case BIN_DOC:
			m_tHit.m_uDocID += uValue;
			m_tHit.m_uWordPos = 0;
			// Keeps the shortcut of ReadHit() away from the first position, which is packed
			// differently.
			m_eState = BIN_FIRST_POS;
			for ( int i = 0; i < iRowItems; i++ )
				pRowItems[i] = uint32_t ( ReadVLB () );
			break;

		case BIN_WORD:
			m_iWords++;
			if ( m_bWordDict )
			{
				// The length must leave room for the closing zero.
				if ( uValue >= sizeof ( m_sKeyword ) )
					vexDie ( "INTERNAL ERROR: corrupted keyword length (len=%lu, deltapos=%lu)", (unsigned long)uValue,
						(unsigned long)( m_iFilePos - m_iLeft ) );
				if ( ReadBytes ( m_sKeyword, int ( uValue ) ) != BIN_READ_OK )
				{
					m_bDone = true;
					break;
				}
				m_sKeyword[uValue] = '\0';
				m_tHit.m_uWordID = vexCRC32 ( m_sKeyword, int64_t ( uValue ) );
			}
			else
				m_tHit.m_uWordID += uValue;
			// The first document of a word is stored as its distance from 0.
			m_tHit.m_uDocID = 0;
			m_tHit.m_uWordPos = 0;
			m_eState = BIN_DOC;
			break;
		}
	}
	m_tHit.m_uWordID = 0;
	return m_tHit;
}
