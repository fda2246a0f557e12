// Records in memory, with the numbers of segment streams.

#pragma once

#include "base/owned_string.h"
#include "rt/segment_codecs.h"

class MemoryWriter_c
{
public:
	explicit MemoryWriter_c ( vex::Vector_T<uint8_t> & dOut ) : m_dOut ( dOut ) {}

	void ZipInt ( uint32_t uValue ) { vexZipLow ( m_dOut, uValue ); }
	void ZipOffset ( uint64_t uValue ) { vexZipLow ( m_dOut, uValue ); }
	void PutBytes ( const void * pData, int64_t iLength )
	{
		if ( iLength )
			memcpy ( m_dOut.AddN ( iLength ), pData, size_t ( iLength ) );
	}
	/// The length in 4 bytes, then the text.
	void PutString ( const CVexString & sText )
	{
		const uint32_t uLength = uint32_t ( sText.Length () );
		PutBytes ( &uLength, sizeof ( uLength ) );
		PutBytes ( sText.cstr (), uLength );
	}

private:
	vex::Vector_T<uint8_t> & m_dOut;
};

/// What is missing reads as zeros.
class MemoryReader_c
{
public:
	explicit MemoryReader_c ( VecTraits_T<const uint8_t> dData ) : m_pData ( dData.begin () ), m_pEnd ( dData.end () )
	{
	}

	uint32_t UnzipInt () { return uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) ); }
	uint64_t UnzipOffset () { return vexUnzipLow ( m_pData, m_pEnd ); }
	/// Null for length 0.
	CVexString GetString ()
	{
		uint32_t uLength = 0;
		if ( m_pEnd - m_pData < int64_t ( sizeof ( uLength ) ) )
			m_pData = m_pEnd;
		else
		{
			memcpy ( &uLength, m_pData, sizeof ( uLength ) );
			m_pData += sizeof ( uLength );
		}
		CVexString sText;
		if ( uLength && int64_t ( uLength ) <= m_pEnd - m_pData )
			sText.SetBinary ( reinterpret_cast<const char *> ( m_pData ), int ( uLength ) );
		m_pData += std::min<int64_t> ( uLength, m_pEnd - m_pData );
		return sText;
	}
	int64_t GetBytesLeft () const { return m_pEnd - m_pData; }

private:
	const uint8_t * m_pData;
	const uint8_t * m_pEnd;
};
