// The bytes of the write-ahead log in memory. binlog_records.h has what they mean.

#pragma once

#include "base/checksum.h"
#include "base/owned_string.h"
#include "base/reader.h"
#include "base/vector.h"
#include "base/writer.h"

#include <algorithm>
#include <bit>
#include <cstring>

constexpr uint32_t BINLOG_MAGIC = 0x4C425856;	   ///< "VXBL"
constexpr uint32_t BINLOG_META_MAGIC = 0x494C5856; ///< "VXLI"
constexpr uint32_t BINLOG_VERSION = 7;
constexpr uint32_t BINLOG_MARKER = 0x214E5854; ///< "TXN!"
constexpr int BINLOG_HEADER = 8;

class BinlogRecord_c
{
public:
	vex::Vector_T<uint8_t> m_dBytes;

	void PutBytes ( const void * pData, int64_t iBytes )
	{
		if ( iBytes )
			memcpy ( m_dBytes.AddN ( iBytes ), pData, size_t ( iBytes ) );
	}
	void PutDword ( uint32_t uValue ) { PutBytes ( &uValue, sizeof ( uValue ) ); }
	void Zip ( uint64_t uValue )
	{
		for ( int iShift = ( 64 - std::countl_zero ( uValue | 1 ) - 1 ) / 7 * 7; iShift; iShift -= 7 )
			m_dBytes.Add ( uint8_t ( uValue >> iShift | 0x80 ) );
		m_dBytes.Add ( uint8_t ( uValue & 0x7F ) );
	}
	void PutString ( const char * sText )
	{
		const uint32_t uLength = uint32_t ( sText ? strlen ( sText ) : 0 );
		PutDword ( uLength );
		PutBytes ( sText, uLength );
	}
	template <typename VECTOR> void PutVector ( const VECTOR & dValues )
	{
		Zip ( uint64_t ( dValues.GetLength () ) );
		PutBytes ( dValues.Begin (), dValues.GetLengthBytes () );
	}
	/// Of everything from a marker at iStart on.
	void PutCrc ( int64_t iStart )
	{
		const int64_t iFrom = iStart + int64_t ( sizeof ( BINLOG_MARKER ) );
		PutDword ( vexCRC32 ( m_dBytes.Begin () + iFrom, m_dBytes.GetLength () - iFrom ) );
	}
};

/// For blocks that other files have, too.
class BinlogBlockWriter_c : public CVexWriter
{
public:
	explicit BinlogBlockWriter_c ( BinlogRecord_c & tRecord ) : m_tRecord ( tRecord )
	{
		SetFile ( m_tNone, nullptr, m_sError );
	}
	~BinlogBlockWriter_c () override { Flush (); }
	void Flush () override { m_tRecord.PutBytes ( m_pBuffer, std::exchange ( m_iPoolUsed, 0 ) ); }

private:
	BinlogRecord_c & m_tRecord;
	CVexAutofile m_tNone;
	CVexString m_sError;
};

/// Reads a file that may end anywhere. What is missing reads as zeros and is noted.
class BinlogReader_c
{
public:
	explicit BinlogReader_c ( VecTraits_T<const uint8_t> dFile )
		: m_pStart ( dFile.begin () ), m_pData ( dFile.begin () ), m_pEnd ( dFile.end () )
	{
	}
	bool IsPastEnd () const { return m_bPastEnd; }
	int64_t GetPos () const { return m_pData - m_pStart; }
	int64_t GetBytesLeft () const { return m_pEnd - m_pData; }
	bool IsRestZero () const
	{
		return std::all_of ( m_pData, m_pEnd, [] ( uint8_t uByte ) { return !uByte; } );
	}
	bool HasMarkerBehind ( int64_t iPos ) const
	{
		return iPos < m_pEnd - m_pStart && memmem ( m_pStart + iPos + 1, size_t ( m_pEnd - m_pStart - iPos - 1 ),
											   &BINLOG_MARKER, sizeof ( BINLOG_MARKER ) );
	}
	void GetBytes ( void * pOut, int64_t iBytes )
	{
		if ( iBytes > GetBytesLeft () )
		{
			m_bPastEnd = true;
			m_pData = m_pEnd;
			memset ( pOut, 0, size_t ( iBytes ) );
			return;
		}
		if ( iBytes )
			memcpy ( pOut, m_pData, size_t ( iBytes ) );
		m_pData += iBytes;
	}
	uint32_t GetDword ()
	{
		uint32_t uValue;
		GetBytes ( &uValue, sizeof ( uValue ) );
		return uValue;
	}
	uint64_t Unzip ()
	{
		uint64_t uValue = 0;
		uint8_t uByte;
		do
		{
			m_bPastEnd |= m_pData == m_pEnd;
			uByte = m_pData == m_pEnd ? 0 : *m_pData++;
			uValue = uValue << 7 | ( uByte & 0x7F );
		} while ( uByte & 0x80 );
		return uValue;
	}
	CVexString GetString ()
	{
		const int64_t iLength = GetDword ();
		if ( !HasRoom ( uint64_t ( iLength ), 1 ) )
			return {};
		CVexString sText ( std::string_view ( reinterpret_cast<const char *> ( m_pData ), size_t ( iLength ) ) );
		m_pData += iLength;
		return sText;
	}
	/// Nothing is allocated for a count that the file can't hold.
	template <typename VECTOR> void GetVector ( VECTOR & dValues )
	{
		const uint64_t uCount = Unzip ();
		dValues.Resize ( 0 );
		if ( HasRoom ( uCount, sizeof ( dValues[0] ) ) && uCount )
			GetBytes ( dValues.AddN ( int64_t ( uCount ) ), int64_t ( uCount * sizeof ( dValues[0] ) ) );
	}
	/// For what CVexWriter wrote into the record.
	template <typename FN> void GetBlocks ( FN fnRead )
	{
		CVexReader tReader;
		tReader.SetMapping ( { m_pData, GetBytesLeft () }, "binlog" );
		fnRead ( tReader );
		m_bPastEnd |= tReader.IsEof () || tReader.IsError ();
		m_pData += tReader.GetPos ();
	}
	[[nodiscard]] bool HasRoom ( uint64_t uCount, uint64_t uBytesEach )
	{
		if ( uCount <= uint64_t ( GetBytesLeft () ) / uBytesEach )
			return true;
		m_bPastEnd = true;
		m_pData = m_pEnd;
		return false;
	}
	/// Of everything from there on, compared with the next dword.
	[[nodiscard]] bool CheckCrc ( int64_t iFrom )
	{
		const uint32_t uCrc = vexCRC32 ( m_pStart + iFrom, GetPos () - iFrom );
		return GetDword () == uCrc && !m_bPastEnd;
	}

private:
	const uint8_t * m_pStart;
	const uint8_t * m_pData;
	const uint8_t * m_pEnd;
	bool m_bPastEnd = false;
};
