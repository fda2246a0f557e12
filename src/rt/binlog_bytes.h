// The bytes of the write-ahead log in memory. binlog_records.h has what they mean.

#pragma once

#include "base/byte_cursor.h"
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
	/// With room for what comes before a change.
	static constexpr int64_t MAX_BYTES = vex::MAX_ELEMENTS - 256;

	vex::Vector_T<uint8_t> m_dBytes;
	bool m_bTooLong = false; ///< then bytes are missing

	void PutBytes ( const void * pData, int64_t iBytes )
	{
		m_bTooLong |= m_dBytes.GetLength () + iBytes > MAX_BYTES;
		if ( iBytes && !m_bTooLong )
			memcpy ( m_dBytes.AddN ( iBytes ), pData, size_t ( iBytes ) );
	}
	void PutDword ( uint32_t uValue ) { PutBytes ( &uValue, sizeof ( uValue ) ); }
	void ZipOffset ( uint64_t uValue )
	{
		uint8_t dZipped[10];
		int iBytes = 0;
		for ( int iShift = ( 64 - std::countl_zero ( uValue | 1 ) - 1 ) / 7 * 7; iShift; iShift -= 7 )
			dZipped[iBytes++] = uint8_t ( uValue >> iShift | 0x80 );
		dZipped[iBytes++] = uint8_t ( uValue & 0x7F );
		PutBytes ( dZipped, iBytes );
	}
	void PutString ( const char * sText )
	{
		const uint32_t uLength = uint32_t ( sText ? strlen ( sText ) : 0 );
		PutDword ( uLength );
		PutBytes ( sText, uLength );
	}
	template <typename VECTOR> void PutVector ( const VECTOR & dValues )
	{
		ZipOffset ( uint64_t ( dValues.GetLength () ) );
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

/// Reads a file that may end anywhere.
class BinlogReader_c : public ByteCursor_c
{
public:
	explicit BinlogReader_c ( VecTraits_T<const uint8_t> dFile )
		: ByteCursor_c ( std::span ( dFile.begin (), dFile.end () ) ), m_pStart ( dFile.begin () )
	{
	}
	int64_t GetPos () const { return GetPtr () - m_pStart; }
	bool IsRestZero () const
	{
		return std::all_of ( GetPtr (), GetPtr () + GetBytesLeft (), [] ( uint8_t uByte ) { return !uByte; } );
	}
	bool HasMarkerBehind ( int64_t iPos ) const
	{
		const int64_t iLeft = GetPos () + GetBytesLeft () - iPos - 1;
		return iLeft >= 0 && memmem ( m_pStart + iPos + 1, size_t ( iLeft ), &BINLOG_MARKER, sizeof ( BINLOG_MARKER ) );
	}
	/// For what CVexWriter wrote into the record.
	template <typename FN> void GetBlocks ( FN fnRead )
	{
		CVexReader tReader;
		tReader.SetMapping ( { GetPtr (), GetBytesLeft () }, "binlog" );
		fnRead ( tReader );
		const bool bWhole = !tReader.IsEof () && !tReader.IsError ();
		GetBytes ( bWhole ? uint64_t ( tReader.GetPos () ) : UINT64_MAX );
	}
	/// Of everything from there on, compared with the next dword.
	[[nodiscard]] bool CheckCrc ( int64_t iFrom )
	{
		const uint32_t uCrc = vexCRC32 ( m_pStart + iFrom, GetPos () - iFrom );
		return GetDword () == uCrc && !IsEof ();
	}

private:
	const uint8_t * m_pStart;
};
