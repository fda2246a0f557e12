// Reads zipped numbers and texts from memory that came from a file and may be damaged: behind the end there are zeros,
// and a flag.

#pragma once

#include <cstdint>
#include <span>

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

	const uint8_t * GetPtr () const { return m_pCurrent; }
	uint64_t GetLeft () const { return uint64_t ( m_pEnd - m_pCurrent ); }
	/// Data was missing.
	bool IsEof () const { return m_bEof; }

private:
	const uint8_t * m_pCurrent = nullptr;
	const uint8_t * m_pEnd = nullptr;
	bool m_bEof = false;
};
