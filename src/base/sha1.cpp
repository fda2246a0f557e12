/*
 * Hashes a stream of bytes with SHA-1, 64 bytes at a time. Update() takes pieces of whatever
 * length: it carries an unfinished block in m_dBlock from call to call, and Transform() mixes each
 * full one into m_dState. Final() pads through Update() itself and then writes the state out in
 * big-endian order.
 */
#include "base/sha1.h"

#include <algorithm>
#include <bit>
#include <cstring>

void SHA1_c::Init ()
{
	static constexpr uint32_t dStart[] = { 0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0 };
	memcpy ( m_dState, dStart, sizeof ( m_dState ) );
	m_uBytes = 0;
}

/// 20 rounds with the same mixing of b, c and d.
template <typename MIX>
static inline void Rounds ( uint32_t ( &h )[5], uint32_t * pWords, int iFirst, uint32_t uConstant, const MIX & fnMix )
{
	for ( int i = iFirst; i < iFirst + 20; i++ )
	{
		// The 16 words form a ring: before its update, slot i & 15 still holds word i - 16. Round
		// 16 thus mixes slots 13, 8, 2 and 0.
		uint32_t & uWord = pWords[i & 15];
		if ( i >= 16 )
			uWord = std::rotl ( pWords[( i + 13 ) & 15] ^ pWords[( i + 8 ) & 15] ^ pWords[( i + 2 ) & 15] ^ uWord, 1 );
		uint32_t uNext = std::rotl ( h[0], 5 ) + fnMix ( h[1], h[2], h[3] ) + h[4] + uConstant + uWord;
		h[4] = h[3];
		h[3] = h[2];
		h[2] = std::rotl ( h[1], 30 );
		h[1] = h[0];
		h[0] = uNext;
	}
}

void SHA1_c::Transform ( const uint8_t * pBlock )
{
	uint32_t dWords[16];
	memcpy ( dWords, pBlock, BLOCK_SIZE );
	// SHA-1 works on big-endian words, which the swap yields on a little-endian machine.
	for ( uint32_t & uWord : dWords )
		uWord = __builtin_bswap32 ( uWord );

	uint32_t h[5];
	memcpy ( h, m_dState, sizeof ( h ) );
	auto fnParity = [] ( uint32_t b, uint32_t c, uint32_t d ) { return b ^ c ^ d; };
	Rounds ( h, dWords, 0, 0x5A827999, [] ( uint32_t b, uint32_t c, uint32_t d ) { return ( b & ( c ^ d ) ) ^ d; } );
	Rounds ( h, dWords, 20, 0x6ED9EBA1, fnParity );
	Rounds ( h, dWords, 40, 0x8F1BBCDC,
		[] ( uint32_t b, uint32_t c, uint32_t d ) { return ( b & c ) | ( d & ( b | c ) ); } );
	Rounds ( h, dWords, 60, 0xCA62C1D6, fnParity );
	for ( int i = 0; i < 5; i++ )
		m_dState[i] += h[i];
}

void SHA1_c::Update ( const void * pData, size_t uLength )
{
	const uint8_t * p = static_cast<const uint8_t *> ( pData );
	size_t uKept = m_uBytes % BLOCK_SIZE;
	m_uBytes += uLength;
	while ( uLength )
	{
		if ( !uKept && uLength >= BLOCK_SIZE )
		{
			Transform ( p );
			p += BLOCK_SIZE;
			uLength -= BLOCK_SIZE;
			continue;
		}
		size_t uTaken = std::min ( uLength, BLOCK_SIZE - uKept );
		memcpy ( m_dBlock + uKept, p, uTaken );
		p += uTaken;
		uLength -= uTaken;
		uKept += uTaken;
		if ( uKept == BLOCK_SIZE )
		{
			Transform ( m_dBlock );
			uKept = 0;
		}
	}
}

void SHA1_c::Final ( uint8_t ( &dDigest )[DIGEST_SIZE] )
{
	// a bit, zeros up to the last 8 bytes of a block, and there the length in bits
	uint64_t uBits = __builtin_bswap64 ( m_uBytes * 8 );
	static constexpr uint8_t dPadding[BLOCK_SIZE] = { 0x80 };
	// The bit length is taken before this, because Update() counts the padding too. After 55 bytes
	// this adds 1 + 64 % 64 = 1 byte, after 56 it adds 1 + 63 = 64; either way 8 bytes of the
	// block remain.
	Update ( dPadding, 1 + ( BLOCK_SIZE * 2 - 9 - m_uBytes % BLOCK_SIZE ) % BLOCK_SIZE );
	Update ( &uBits, sizeof ( uBits ) );
	for ( int i = 0; i < 5; i++ )
	{
		uint32_t uWord = __builtin_bswap32 ( m_dState[i] );
		memcpy ( dDigest + i * 4, &uWord, 4 );
	}
}
