// The two hashes of the engine: CRC-32 (IEEE, reflected) and FNV-1a of 64 bits. Both are stored in index files.

#pragma once

#include <array>
#include <cstdint>

/// The standard table of the polynomial 0xEDB88320.
extern const std::array<uint32_t, 256> g_dVexlorCRC32;

/// Continues from uPrev, the CRC of what came before, so that pieces give the CRC of the whole.
uint32_t vexCRC32 ( const void * pData, int64_t iLength, uint32_t uPrev = 0 );
/// The CRC of a text without its terminator; 0 for null.
uint32_t vexCRC32 ( const char * sText );

constexpr uint64_t VEX_FNV64_SEED = 0xCBF29CE484222325ULL;
constexpr uint64_t VEX_FNV64_PRIME = 0x100000001B3ULL;

inline uint64_t vexFNV64 ( const void * pData, int64_t iLength, uint64_t uPrev )
{
	const uint8_t * p = static_cast<const uint8_t *> ( pData );
	for ( const uint8_t * pEnd = p + iLength; p < pEnd; p++ )
		uPrev = ( uPrev ^ *p ) * VEX_FNV64_PRIME;
	return uPrev;
}

/// Continues over a text; null adds nothing.
inline uint64_t vexFNV64cont ( const char * sText, uint64_t uPrev )
{
	if ( sText )
		for ( ; *sText; sText++ )
			uPrev = ( uPrev ^ uint8_t ( *sText ) ) * VEX_FNV64_PRIME;
	return uPrev;
}

inline uint64_t vexFNV64 ( const char * sText )
{
	return vexFNV64cont ( sText, VEX_FNV64_SEED );
}
