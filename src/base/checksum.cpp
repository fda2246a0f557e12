#include "base/checksum.h"

#include <cstring>

// Row 0 is the standard table; row k holds the CRC of a byte followed by k zero bytes, so that eight bytes take eight
// independent look-ups instead of a chain.
using SlicedTable_t = std::array<std::array<uint32_t, 256>, 8>;

static constexpr SlicedTable_t MakeSlicedTable ()
{
	SlicedTable_t dTable{};
	for ( uint32_t i = 0; i < 256; i++ )
	{
		uint32_t uCrc = i;
		for ( int iBit = 0; iBit < 8; iBit++ )
			uCrc = ( uCrc >> 1 ) ^ ( uCrc & 1 ? 0xEDB88320u : 0 );
		dTable[0][i] = uCrc;
	}
	for ( int iRow = 1; iRow < 8; iRow++ )
		for ( int i = 0; i < 256; i++ )
			dTable[iRow][i] = ( dTable[iRow - 1][i] >> 8 ) ^ dTable[0][dTable[iRow - 1][i] & 0xFF];
	return dTable;
}

static constexpr SlicedTable_t SLICED = MakeSlicedTable ();
constinit const std::array<uint32_t, 256> g_dVexlorCRC32 = SLICED[0];

uint32_t vexCRC32 ( const void * pData, int64_t iLength, uint32_t uPrev )
{
	const uint8_t * p = static_cast<const uint8_t *> ( pData );
	uint32_t uCrc = ~uPrev;
	for ( ; iLength >= 8; iLength -= 8, p += 8 )
	{
		uint32_t uLow, uHigh;
		memcpy ( &uLow, p, 4 );
		memcpy ( &uHigh, p + 4, 4 );
		uLow ^= uCrc;
		uCrc = SLICED[7][uLow & 0xFF] ^ SLICED[6][( uLow >> 8 ) & 0xFF] ^ SLICED[5][( uLow >> 16 ) & 0xFF] ^
			   SLICED[4][uLow >> 24] ^ SLICED[3][uHigh & 0xFF] ^ SLICED[2][( uHigh >> 8 ) & 0xFF] ^
			   SLICED[1][( uHigh >> 16 ) & 0xFF] ^ SLICED[0][uHigh >> 24];
	}
	for ( ; iLength > 0; iLength-- )
		uCrc = ( uCrc >> 8 ) ^ SLICED[0][( uCrc ^ *p++ ) & 0xFF];
	return ~uCrc;
}

uint32_t vexCRC32 ( const char * sText )
{
	return sText ? vexCRC32 ( sText, int64_t ( strlen ( sText ) ) ) : 0;
}
