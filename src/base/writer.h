// The one buffered writer of the engine. It never stops the program: an error sets a flag and fills the text given at
// opening, and later writes go on into the buffer. So write straight down, then
//
//   if ( !tWriter.CloseFile () )
//       return false;
//
// before any rename and before any success is reported. The destructor is no substitute: it can only warn.

#pragma once

#include "base/file.h"
#include "base/vector.h"

#include <bit>

class CVexWriter
{
public:
	CVexWriter () = default;
	virtual ~CVexWriter ();
	CVexWriter ( const CVexWriter & ) = delete;
	CVexWriter & operator= ( const CVexWriter & ) = delete;

	/// At least 256 KB; takes effect with the next file.
	void SetBufferSize ( int iBufferSize );
	/// Creates or truncates a file that the writer owns. The error text must outlive the writer.
	bool OpenFile ( const CVexString & sName, CVexString & sError );
	/// Writes into an open file of the caller's. Writers and readers that share its descriptor share a cell that holds
	/// the descriptor's position; each moves it to its own place first.
	void SetFile ( CVexAutofile & tFile, int64_t * pSharedOffset, CVexString & sError );

	void PutByte ( uint8_t uValue )
	{
		if ( m_iPoolUsed >= m_iBufferSize )
			Flush ();
		m_pBuffer[m_iPoolUsed++] = uValue;
	}
	void PutBytes ( const void * pData, int64_t iSize );
	void PutDword ( uint32_t uValue ) { PutBytes ( &uValue, sizeof ( uValue ) ); }
	void PutOffset ( int64_t iValue ) { PutBytes ( &iValue, sizeof ( iValue ) ); }
	/// The length as 4 bytes, then the text up to its first zero byte.
	void PutString ( const char * sText );
	void PutString ( const CVexString & sText ) { PutString ( sText.cstr () ); }
	/// The bytes of the text alone.
	void Tag ( const char * sText );
	/// Groups of 7 bits, the highest first, bit 7 set on every byte but the last.
	void ZipInt ( uint32_t uValue ) { Zip ( uValue ); }
	void ZipOffset ( uint64_t uValue ) { Zip ( uValue ); }

	/// Bytes written so far, those in the buffer included.
	int64_t GetPos () const { return m_iDiskPos + m_iPoolUsed; }
	/// Goes back to a place already written; what stood behind it is dropped.
	void SeekTo ( int64_t iPos );
	virtual void Flush ();
	/// Flushes, and with bTruncate cuts the file there. Returns whether all that was ever written has arrived.
	[[nodiscard]] bool CloseFile ( bool bTruncate = false );
	/// Closes and deletes an owned file.
	void UnlinkFile ();

	bool IsError () const { return m_bError; }
	const char * GetFilename () const { return m_sName.scstr (); }

protected:
	static constexpr int MIN_BUFFER = 262144;
	/// Spare bytes behind the buffer, so that a whole number can be written before its room is tested.
	static constexpr int SPARE = 16;

	CVexString m_sName;
	int64_t m_iDiskPos = 0; ///< where the buffer will go
	int m_iFD = -1;
	int m_iPoolUsed = 0;
	int m_iBufferSize = MIN_BUFFER;
	uint8_t * m_pBuffer = nullptr;
	bool m_bOwnFile = false;
	int64_t * m_pSharedOffset = nullptr;
	bool m_bError = false;
	CVexString * m_pError = nullptr;

private:
	void Bind ( const char * sName, int iFD, bool bOwnFile, int64_t * pSharedOffset, CVexString & sError );
	/// A failure sets the error flag.
	bool MoveDescriptor ( int64_t iPos );
	/// Flushes the full buffer and keeps what was written behind it.
	void FlushSpare ();

	template <typename UINT> void Zip ( UINT uValue )
	{
		// every posting passes here: the number goes straight into the buffer, and one test follows
		uint8_t * pOut = m_pBuffer + m_iPoolUsed;
		if ( uValue < 0x80 ) [[likely]]
			*pOut++ = uint8_t ( uValue );
		else
		{
			int iShift = ( std::bit_width ( uValue ) - 1 ) / 7 * 7;
			for ( ; iShift; iShift -= 7 )
				*pOut++ = uint8_t ( uValue >> iShift | 0x80 );
			*pOut++ = uint8_t ( uValue & 0x7F );
		}
		m_iPoolUsed = int ( pOut - m_pBuffer );
		if ( m_iPoolUsed > m_iBufferSize ) [[unlikely]]
			FlushSpare ();
	}
};

/// A file of nothing but these ids, 8 bytes each: what kill-lists are.
[[nodiscard]] bool vexWriteIds ( const CVexString & sName, VecTraits_T<const uint64_t> dIds, CVexString & sError );
