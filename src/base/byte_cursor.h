// Reads numbers and texts from memory that came from a file or a peer and may be damaged: behind the end there are
// zeros, and a flag.

#pragma once

#include "base/owned_string.h"

#include <cstdint>
#include <span>
#include <string_view>

class ByteCursor_c
{
public:
	ByteCursor_c () = default;
	explicit ByteCursor_c ( std::span<const uint8_t> dData )
		: m_pCurrent ( dData.data () ), m_pEnd ( dData.data () + dData.size () )
	{
	}

	uint8_t GetByte ()
	{
		if ( m_pCurrent < m_pEnd ) [[likely]]
			return *m_pCurrent++;
		m_bEof = true;
		return 0;
	}
	/// Groups of 7 bits, the highest first, as CVexWriter zips numbers.
	uint32_t UnzipInt () { return uint32_t ( UnzipOffset () ); }
	uint64_t UnzipOffset ()
	{
		uint8_t uByte = GetByte ();
		uint64_t uResult = uByte & 0x7F;
		while ( uByte & 0x80 )
		{
			uByte = GetByte ();
			uResult = uResult << 7 | ( uByte & 0x7F );
		}
		return uResult;
	}
	/// The lowest first, as segments and peers have them.
	uint64_t UnzipLow ()
	{
		uint64_t uResult = 0;
		uint8_t uByte = 0x80;
		for ( int iShift = 0; uByte & 0x80; iShift += 7 )
		{
			uByte = GetByte ();
			if ( iShift < 64 )
				uResult |= uint64_t ( uByte & 0x7F ) << iShift;
		}
		return uResult;
	}
	/// Empty when there are not that many.
	std::span<const uint8_t> GetBytes ( uint64_t uCount )
	{
		if ( uCount > uint64_t ( m_pEnd - m_pCurrent ) )
		{
			m_bEof = true;
			m_pCurrent = m_pEnd;
			return {};
		}
		m_pCurrent += uCount;
		return { m_pCurrent - uCount, uCount };
	}
	/// A number as it lies in memory.
	template <typename INT> INT GetRaw ()
	{
		INT uResult = 0;
		auto dBytes = GetBytes ( sizeof ( INT ) );
		if ( !dBytes.empty () )
			__builtin_memcpy ( &uResult, dBytes.data (), sizeof ( INT ) );
		return uResult;
	}

	uint32_t GetDword () { return GetRaw<uint32_t> (); }
	/// Behind 4 bytes with its length; null for an empty one.
	CVexString GetString ()
	{
		const auto dText = GetBytes ( GetDword () );
		if ( dText.empty () )
			return {};
		return CVexString ( std::string_view ( reinterpret_cast<const char *> ( dText.data () ), dText.size () ) );
	}

	/// Behind a packed count. Nothing is allocated for one that the memory can't hold.
	template <typename VECTOR> void GetVector ( VECTOR & dValues )
	{
		const uint64_t uCount = UnzipOffset ();
		dValues.Resize ( 0 );
		if ( !HasRoom ( uCount, sizeof ( dValues[0] ) ) || !uCount )
			return;
		const auto dBytes = GetBytes ( uCount * sizeof ( dValues[0] ) );
		__builtin_memcpy ( dValues.AddN ( int64_t ( uCount ) ), dBytes.data (), dBytes.size () );
	}
	/// For a count that was read; when it can't be right, the rest is passed over.
	[[nodiscard]] bool HasRoom ( uint64_t uCount, uint64_t uBytesEach )
	{
		if ( uCount <= uint64_t ( GetBytesLeft () ) / uBytesEach )
			return true;
		m_bEof = true;
		m_pCurrent = m_pEnd;
		return false;
	}

	const uint8_t * GetPtr () const { return m_pCurrent; }
	int64_t GetBytesLeft () const { return m_pEnd - m_pCurrent; }
	/// Data was missing.
	bool IsEof () const { return m_bEof; }

private:
	const uint8_t * m_pCurrent = nullptr;
	const uint8_t * m_pEnd = nullptr;
	bool m_bEof = false;
};
