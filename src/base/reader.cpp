/*
 * Serves reads from a window of the file, which is either a buffer filled by vexPread() or a
 * stretch of a mapping used in place. m_iPos is where the window starts in the file, m_iBuffPos
 * the next byte in it and m_iBuffUsed its length. Once the window is used up, UpdateCache() places
 * a new one at the next unread byte. The source must be set before reading, and setting another
 * empties the window but keeps an earlier error until ResetError().
 */
#include "base/reader.h"

#include "base/io_throttle.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <climits>
#include <sys/mman.h>
#include <unistd.h>

static constexpr int DEFAULT_BUFFER = 262144;
static constexpr int DEFAULT_UNHINTED = 32768;
/// Of a mapping, what is asked for at once.
static constexpr int64_t PIECE = 1 << 20;

CVexReader::CVexReader ( uint8_t * pBuffer, int iSize )
	: m_pBuff ( pBuffer ), m_iBufSize ( iSize ), m_iReadUnhinted ( DEFAULT_UNHINTED )
{
}

CVexReader::~CVexReader ()
{
	if ( m_bBufOwned )
		delete[] m_pBuff;
}

CVexReader & CVexReader::operator= ( const CVexReader & rhs )
{
	if ( this == &rhs )
		return *this;
	// This empties the window, so SeekTo() only notes the position and the bytes are read anew
	// into this reader's own buffer.
	SetFile ( rhs.m_iFD, rhs.m_sFilename.cstr () );
	SeekTo ( rhs.GetPos (), rhs.m_iSizeHint );
	return *this;
}

void CVexReader::SetBuffers ( int iReadBuffer, int iReadUnhinted )
{
	// Once there is a buffer its size must stay, because it limits each read into it.
	if ( !m_pBuff )
		m_iBufSize = iReadBuffer;
	m_iReadUnhinted = iReadUnhinted;
}

void CVexReader::SetMapping ( VecTraits_T<const uint8_t> dFile, const char * sName )
{
	SetFile ( -1, sName );
	m_bMapped = true;
	m_dMapping = dFile;
	// One bit for each piece, with the last one cut short: 3.5 MB take bits 0 to 3.
	m_tPresent.Init ( int ( dFile.GetLength () / PIECE + 1 ) );
}

void CVexReader::SetMemory ( VecTraits_T<const uint8_t> dData )
{
	SetFile ( -1, nullptr );
	m_bMapped = m_bTrusted = true;
	m_dMapping = dData;
}

void CVexReader::SetFile ( int iFD, const char * sName )
{
	if ( std::exchange ( m_bMapped, false ) )
		m_pBuff = nullptr; // it pointed there
	m_bTrusted = false;
	m_iFD = iFD;
	m_iPos = 0;
	m_iBuffPos = m_iBuffUsed = 0;
	m_sFilename = sName;
}

void CVexReader::ResetError ()
{
	m_bError = m_bEof = false;
	m_sError = "";
}

void CVexReader::UpdateCache ()
{
	CVexScopedProfile tProfile ( m_pProfile, m_eProfileState );

	if ( m_bMapped )
		return EnterPiece ();
	if ( !m_pBuff )
	{
		if ( m_iBufSize <= 0 )
			m_iBufSize = DEFAULT_BUFFER;
		m_pBuff = new uint8_t[m_iBufSize];
		m_bBufOwned = true;
	}

	// The next unread byte. The old window may be used up in part only, as after a seek within it.
	int64_t iNewPos = m_iPos + std::min ( m_iBuffPos, m_iBuffUsed );
	if ( m_iSizeHint <= 0 )
		m_iSizeHint = m_iReadUnhinted > 0 ? m_iReadUnhinted : DEFAULT_UNHINTED;
	// A hint larger than the buffer is served in turns: with 600000 and a buffer of 262144, full
	// reads take 262144 twice, then 75712, and after that the unhinted size applies.
	int iReadLen = std::min ( m_iSizeHint, m_iBufSize );

	m_iBuffPos = 0;
	m_iBuffUsed = int ( vexPread ( m_iFD, m_pBuff, size_t ( iReadLen ), iNewPos ) );
	if ( m_iBuffUsed < 0 )
	{
		m_iBuffUsed = 0;
		m_bError = true;
		vexFail ( m_sError, "pread error in %s: pos=%li, len=%d, code=%d, msg=%s", m_sFilename.scstr (), (long)iNewPos,
			iReadLen, errno, strerrorm ( errno ) );
		return;
	}
	m_iSizeHint -= m_iBuffUsed;
	m_iPos = iNewPos;
}

void CVexReader::EnterPiece ()
{
	m_iPos += std::exchange ( m_iBuffPos, 0 );
	// Stays 0 for a position outside the mapping, which Refill() reports as the end.
	m_iBuffUsed = 0;
	// a damaged file may send us anywhere
	if ( m_iPos < 0 || m_iPos >= m_dMapping.GetLength () )
		return;
	if ( m_bTrusted )
	{
		m_pBuff = const_cast<uint8_t *> ( m_dMapping.Begin () ) + m_iPos;
		// The window's length is an int, so a larger mapping is passed through in steps of 1 GB.
		m_iBuffUsed = int ( std::min<int64_t> ( m_dMapping.GetLength () - m_iPos, 1 << 30 ) );
		return;
	}
	const int iPiece = int ( m_iPos / PIECE );
	uint8_t * pPiece = const_cast<uint8_t *> ( m_dMapping.Begin () ) + iPiece * PIECE;
	const int64_t iLength = std::min ( m_dMapping.GetLength () - iPiece * PIECE, PIECE );
	// Touching what a bad disk or a cut file lacks would end the process, so the system is asked first; one before
	// Linux 5.14 does not know the question.
	if ( !m_tPresent.TestBit ( iPiece ) && madvise ( pPiece, size_t ( iLength ), MADV_POPULATE_READ ) &&
		 errno == EFAULT )
	{
		m_bError = true;
		vexFail ( m_sError, "read error in %s: pos=%li, len=%li", m_sFilename.scstr (), long ( iPiece * PIECE ),
			(long)iLength );
		return;
	}
	// Also set when the system could not answer, so that a piece is not asked for again; one that
	// failed with EFAULT is.
	m_tPresent.SetBit ( iPiece );
	// The window starts at the position, not at the piece: 2500000 lies in piece 2, 402848 bytes
	// in, which leaves 645728 of a full piece.
	m_pBuff = pPiece + m_iPos % PIECE;
	m_iBuffUsed = int ( iLength - m_iPos % PIECE );
}

bool CVexReader::Refill ()
{
	UpdateCache ();
	// A failed read leaves no bytes either, so it sets this mark along with the error.
	if ( !m_iBuffUsed )
		m_bEof = true;
	return m_iBuffUsed > 0;
}

void CVexReader::SeekTo ( int64_t iPos, int iSizeHint )
{
	if ( iPos >= m_iPos && iPos < m_iPos + m_iBuffUsed )
	{
		// The bytes already here count towards the hint: with 500 bytes from 1000 on, a seek to
		// 1200 with a hint of 800 leaves 300 in the window and 500 to read.
		m_iBuffPos = int ( iPos - m_iPos );
		m_iSizeHint = iSizeHint - ( m_iBuffUsed - m_iBuffPos );
		return;
	}
	m_iPos = iPos;
	m_iBuffPos = m_iBuffUsed = 0;
	if ( iSizeHint != -1 )
		m_iSizeHint = iSizeHint;
	else if ( m_iSizeHint < 1 || m_iSizeHint == INT_MAX )
		m_iSizeHint = 0;
}

int64_t CVexReader::GetBytesLeft () const
{
	return ( m_bMapped ? m_dMapping.GetLength () : vexGetFileSize ( m_iFD ) ) - GetPos ();
}

void CVexReader::SkipBytes ( int iCount )
{
	SeekTo ( GetPos () + iCount, std::max ( m_iSizeHint - m_iBuffPos - iCount, 0 ) );
}

void CVexReader::GetBytes ( void * pData, int iSize )
{
	uint8_t * pOut = static_cast<uint8_t *> ( pData );
	while ( iSize > 0 )
	{
		int iChunk = std::min ( iSize, m_iBuffUsed - m_iBuffPos );
		if ( iChunk > 0 )
		{
			memcpy ( pOut, m_pBuff + m_iBuffPos, iChunk );
			m_iBuffPos += iChunk;
			pOut += iChunk;
			iSize -= iChunk;
			continue;
		}
		// Asks for the whole remainder at once; if the buffer is smaller, the loop comes back
		// here.
		m_iSizeHint = std::max ( m_iReadUnhinted, iSize );
		if ( !Refill () )
		{
			memset ( pOut, 0, iSize );
			return;
		}
	}
}

int CVexReader::GetBytesZerocopy ( const uint8_t ** ppData, int iMax )
{
	if ( m_iBuffPos >= m_iBuffUsed && !Refill () )
		return 0;
	// Fewer than iMax bytes do not mean the end, only that the window ends here. The pointer holds
	// until the window moves.
	int iChunk = std::min ( iMax, m_iBuffUsed - m_iBuffPos );
	*ppData = m_pBuff + m_iBuffPos;
	m_iBuffPos += iChunk;
	return iChunk;
}

uint32_t CVexReader::GetDword ()
{
	uint32_t uValue;
	GetBytes ( &uValue, sizeof ( uValue ) );
	return uValue;
}

int64_t CVexReader::GetOffset ()
{
	int64_t iValue;
	GetBytes ( &iValue, sizeof ( iValue ) );
	return iValue;
}

CVexString CVexReader::GetString ()
{
	// A length of 2^31 or more turns negative and is refused below. The size of the file is looked
	// up only if the window does not hold the whole string.
	int iLength = int ( GetDword () );
	if ( !iLength )
		return CVexString ();

	// a damaged length must not decide an allocation
	if ( iLength < 0 || ( iLength > m_iBuffUsed - m_iBuffPos && iLength > GetBytesLeft () ) )
	{
		m_bError = m_bEof = true;
		vexFail (
			m_sError, "bad string length in %s: pos=%li, len=%d", m_sFilename.scstr (), (long)GetPos (), iLength );
		return CVexString ();
	}
	CVexString sResult;
	GetBytes ( sResult.Reserve ( iLength ), iLength );
	return sResult;
}

int CVexReader::GetLine ( char * sBuffer, int iMax )
{
	int iLength = 0;
	while ( true )
	{
		if ( m_iBuffPos >= m_iBuffUsed )
		{
			// Not Refill(), so that running into the end of a text does not set the mark for
			// missing data.
			UpdateCache ();
			if ( m_iBuffUsed <= 0 )
			{
				sBuffer[iLength] = '\0';
				// A last line without a line end still counts; only when nothing was read is it
				// -1.
				return iLength ? iLength : -1;
			}
		}
		char c = char ( m_pBuff[m_iBuffPos] );
		// Keeps one byte for the terminator: with iMax 4, "abcdef" gives "abc".
		if ( c == '\r' || c == '\n' || iLength == iMax - 1 )
			break;
		sBuffer[iLength++] = c;
		m_iBuffPos++;
	}
	sBuffer[iLength] = '\0';

	// Passes over all up to and including the next '\n', be it a '\r' or the rest of a line that
	// was too long.
	while ( true )
	{
		if ( m_iBuffPos >= m_iBuffUsed )
		{
			UpdateCache ();
			if ( m_iBuffUsed <= 0 )
				return iLength;
		}
		if ( m_pBuff[m_iBuffPos++] == '\n' )
			return iLength;
	}
}

bool CVexReader::Tag ( const char * sTag )
{
	// After an earlier error nothing is read, and its message is kept.
	if ( m_bError )
		return false;
	char sFound[64];
	int iLength = int ( strlen ( sTag ) );
	GetBytes ( sFound, iLength );
	if ( !memcmp ( sFound, sTag, iLength ) )
		return true;
	m_bError = true;
	return vexFail ( m_sError, "expected tag %s was not found", sTag );
}

CVexAutoreader::~CVexAutoreader ()
{
	// The base class frees its buffer but leaves the descriptor open, so it is closed here.
	Close ();
}

bool CVexAutoreader::Open ( const CVexString & sFilename, CVexString & sError )
{
	Close ();
	int iFD = ::open ( sFilename.scstr (), O_RDONLY );
	if ( iFD < 0 )
		return vexFail ( sError, "failed to open %s: %s", sFilename.scstr (), strerrorm ( errno ) );
	SetFile ( iFD, sFilename.scstr () );
	return true;
}

void CVexAutoreader::Close ()
{
	SafeClose ( m_iFD );
}

int64_t CVexAutoreader::GetFilesize () const
{
	return vexGetFileSize ( m_iFD );
}
