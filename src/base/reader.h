// The buffered reader of what CVexWriter writes. It reads at positions of its own, so several readers can share a
// descriptor. Data that is missing reads as zeros: test IsError() after a structure is read, and IsEof() where a short
// file must not pass.

#pragma once

#include "base/bitvec.h"
#include "base/file.h"
#include "base/query_profile.h"

class CVexReader
{
public:
	/// Over a buffer of the caller's, or over one that the first read allocates.
	explicit CVexReader ( uint8_t * pBuffer = nullptr, int iSize = 0 );
	virtual ~CVexReader ();
	CVexReader ( const CVexReader & ) = delete;
	/// Reads the same file from the other's position.
	CVexReader & operator= ( const CVexReader & rhs );

	/// Sizes of the buffer and of reads without a hint; before the first read.
	void SetBuffers ( int iReadBuffer, int iReadUnhinted );
	void SetFile ( int iFD, const char * sName );
	void SetFile ( const CVexAutofile & tFile ) { SetFile ( tFile.GetFD (), tFile.GetFilename () ); }
	/// Before the first read: takes the data of a mapped file in place, for short reads here and there. The caller
	/// keeps it mapped. What the disk does not deliver is an error here, too.
	void SetMapping ( VecTraits_T<const uint8_t> dFile, const char * sName );
	/// Takes data in place without asking for it first: the way of files that stay mapped, like those of an open index.
	void SetMemory ( VecTraits_T<const uint8_t> dData );
	void Reset () { SetFile ( -1, "" ); }
	void SetProfile ( CVexQueryProfile * pProfile, int eState )
	{
		m_pProfile = pProfile;
		m_eProfileState = eState;
	}

	int64_t GetPos () const { return m_iPos + m_iBuffPos; }
	/// From the next byte to the end of the file.
	int64_t GetBytesLeft () const;
	/// The hint is the number of bytes that will be read from there; 0 for none, -1 for the rest of the last one.
	void SeekTo ( int64_t iPos, int iSizeHint );
	void SkipBytes ( int iCount );

	uint8_t GetByte ()
	{
		if ( m_iBuffPos >= m_iBuffUsed ) [[unlikely]]
			if ( !Refill () )
				return 0;
		return m_pBuff[m_iBuffPos++];
	}
	void GetBytes ( void * pData, int iSize );
	/// Up to iMax bytes where they lie in the buffer; 0 at the end.
	int GetBytesZerocopy ( const uint8_t ** ppData, int iMax );
	/// What the buffer holds at the moment, for a caller who reads it there and then tells how far.
	VecTraits_T<const uint8_t> GetBuffered () const { return { m_pBuff + m_iBuffPos, m_iBuffUsed - m_iBuffPos }; }
	void PassBuffered ( int64_t iBytes ) { m_iBuffPos += int ( iBytes ); }
	uint32_t GetDword ();
	int64_t GetOffset ();
	uint32_t UnzipInt () { return Unzip<uint32_t> (); }
	uint64_t UnzipOffset () { return Unzip<uint64_t> (); }
	/// Null for length 0, and with an error for a length that the file cannot hold.
	CVexString GetString ();
	/// Without its line end; what does not fit is dropped. -1 at the end of the file.
	int GetLine ( char * sBuffer, int iMax );
	/// Reads and compares.
	bool Tag ( const char * sTag );

	bool IsError () const { return m_bError; }
	/// Zeros were given for data beyond the end.
	bool IsEof () const { return m_bEof; }
	const CVexString & GetErrorMessage () const { return m_sError; }
	const CVexString & GetFilename () const { return m_sFilename; }
	void ResetError ();

protected:
	virtual void UpdateCache ();

	int m_iFD = -1;
	int64_t m_iPos = 0; ///< file position of the buffer
	int m_iBuffPos = 0;
	int m_iBuffUsed = 0;
	uint8_t * m_pBuff;
	int m_iSizeHint = 0;
	int m_iBufSize;
	bool m_bBufOwned = false;
	int m_iReadUnhinted;
	bool m_bError = false;
	bool m_bEof = false;
	CVexString m_sError;
	CVexString m_sFilename;

private:
	CVexQueryProfile * m_pProfile = nullptr;
	int m_eProfileState = VEX_QSTATE_IO;
	bool m_bMapped = false;
	bool m_bTrusted = false; ///< all of the mapping may be touched
	VecTraits_T<const uint8_t> m_dMapping;
	CVexBitvec m_tPresent; ///< pieces of the mapping that are known to be readable

	void EnterPiece ();
	/// False when nothing more can be read.
	bool Refill ();

	template <typename UINT> UINT Unzip ()
	{
		// ten bytes hold the longest number, so one test serves all of them
		if ( m_iBuffUsed - m_iBuffPos >= 10 ) [[likely]]
		{
			const uint8_t * p = m_pBuff + m_iBuffPos;
			const uint8_t * pEnd = p + 10;
			UINT uResult = *p & 0x7F;
			while ( *p++ & 0x80 )
			{
				if ( p == pEnd ) [[unlikely]]
					break;
				uResult = UINT ( uResult << 7 ) | ( *p & 0x7F );
			}
			m_iBuffPos = int ( p - m_pBuff );
			return uResult;
		}
		uint8_t uByte = GetByte ();
		UINT uResult = uByte & 0x7F;
		while ( uByte & 0x80 )
		{
			uByte = GetByte ();
			uResult = UINT ( uResult << 7 ) | ( uByte & 0x7F );
		}
		return uResult;
	}
};

/// A reader that owns its file.
class CVexAutoreader : public CVexReader
{
public:
	using CVexReader::CVexReader;
	~CVexAutoreader () override;

	bool Open ( const CVexString & sFilename, CVexString & sError );
	void Close ();
	int64_t GetFilesize () const;
};

/// Decode one value and advance past it. The caller guarantees that a whole value lies there.
template <typename INT> INT vexUnzip_T ( const uint8_t *& pData )
{
	INT uResult = *pData & 0x7F;
	while ( *pData++ & 0x80 )
		uResult = INT ( uResult << 7 ) | ( *pData & 0x7F );
	return uResult;
}
inline uint32_t vexUnzipInt ( const uint8_t *& pData )
{
	return vexUnzip_T<uint32_t> ( pData );
}
inline uint64_t vexUnzipOffset ( const uint8_t *& pData )
{
	return vexUnzip_T<uint64_t> ( pData );
}

/// The same over a mapped file.
class ThinMMapReader_c
{
public:
	explicit ThinMMapReader_c ( const uint8_t * pData ) : m_pData ( pData ) {}
	uint8_t GetByte () { return *m_pData++; }
	uint32_t UnzipInt () { return vexUnzipInt ( m_pData ); }
	uint64_t UnzipOffset () { return vexUnzipOffset ( m_pData ); }
	const uint8_t * GetPtr () const { return m_pData; }

private:
	const uint8_t * m_pData;
};
