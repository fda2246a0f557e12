// Records in memory, with the numbers of segment streams.

#pragma once

#include "base/owned_string.h"
#include "rt/segment_codecs.h"

class MemoryWriter_c
{
public:
	explicit MemoryWriter_c ( vex::Vector_T<uint8_t> & dOut ) : m_dOut ( dOut ) {}

	void ZipOffset ( uint64_t uValue ) { vexZipLow ( m_dOut, uValue ); }
	void PutBytes ( const void * pData, int64_t iLength )
	{
		// Empty input must not reach memcpy, since its pointer may be null.
		if ( iLength )
			memcpy ( m_dOut.AddN ( iLength ), pData, size_t ( iLength ) );
	}

private:
	vex::Vector_T<uint8_t> & m_dOut;
};

/// What is missing reads as zeros and is noted.
class MemoryReader_c
{
public:
	explicit MemoryReader_c ( VecTraits_T<const uint8_t> dData ) : m_pData ( dData.begin () ), m_pEnd ( dData.end () )
	{
	}

	bool IsPastEnd () const { return m_bPastEnd; }
	int64_t GetBytesLeft () const { return m_pEnd - m_pData; }
	uint64_t UnzipOffset ()
	{
		const uint8_t * pStart = m_pData;
		const uint64_t uValue = vexUnzipLow ( m_pData, m_pEnd );
		// The number is missing when no byte was read, and cut when its last byte still has the
		// high bit: a lone 0x81 is noted, 0x01 is not. The first test also keeps m_pData[-1]
		// within the data.
		m_bPastEnd |= m_pData == pStart || m_pData[-1] >= 0x80;
		return uValue;
	}
	/// Null for length 0.
	CVexString GetString ()
	{
		uint32_t uLength = 0;
		if ( !HasRoom ( sizeof ( uLength ) ) )
			return {};
		memcpy ( &uLength, m_pData, sizeof ( uLength ) );
		m_pData += sizeof ( uLength );
		CVexString sText;
		// A length of 0 is not noted as missing data, but one that goes beyond the end is.
		if ( !uLength || !HasRoom ( uLength ) )
			return sText;
		sText.SetBinary ( reinterpret_cast<const char *> ( m_pData ), int ( uLength ) );
		m_pData += uLength;
		return sText;
	}

private:
	const uint8_t * m_pData;
	const uint8_t * m_pEnd;
	bool m_bPastEnd = false;

	bool HasRoom ( int64_t iBytes )
	{
		if ( iBytes <= GetBytesLeft () )
			return true;
		// Goes to the end, so that later reads don't take up the middle of a damaged record.
		m_pData = m_pEnd;
		m_bPastEnd = true;
		return false;
	}
};
