// A token in three machine words, to copy, compare and hash without a loop. Most tokens are that short.

#pragma once

#include <cstdint>
#include <cstring>

/// Up to 23 bytes, filled up with zeros.
struct ShortToken_t
{
	uint64_t m_dText[3];

	/// Reads the first 24 bytes of the token's buffer. False for a longer token.
	bool Set ( const uint8_t * sToken )
	{
		// no branches for the usual lengths, which nobody can predict
		const uint64_t uEnd0 = Load ( sToken, 0 );
		const uint64_t uEnd1 = Load ( sToken, 1 );
		m_dText[1] &= uEnd0 ? 0 : UINT64_MAX;
		m_dText[2] = 0;
		return uEnd0 | uEnd1 || Load ( sToken, 2 );
	}
	const uint8_t * GetText () const { return reinterpret_cast<const uint8_t *> ( m_dText ); }
	bool operator== ( const ShortToken_t & rhs ) const
	{
		return !( ( m_dText[0] ^ rhs.m_dText[0] ) | ( m_dText[1] ^ rhs.m_dText[1] ) | ( m_dText[2] ^ rhs.m_dText[2] ) );
	}
	uint64_t GetHash () const
	{
		return ( m_dText[0] ^ m_dText[2] ) * 0x9E3779B97F4A7C15 ^ m_dText[1] * 0xC2B2AE3D27D4EB4F;
	}

private:
	/// Returns 0 when all of these 8 bytes belong to the token.
	uint64_t Load ( const uint8_t * sToken, int i )
	{
		uint64_t uText;
		memcpy ( &uText, sToken + i * 8, sizeof ( uText ) );
		// the top bit of the first zero byte, and maybe of some behind it
		const uint64_t uZeros = ( uText - 0x0101010101010101 ) & ~uText & 0x8080808080808080;
		m_dText[i] = uText & uint64_t ( int64_t ( ( uZeros & -uZeros ) - 1 ) >> 7 );
		return uZeros;
	}
};
