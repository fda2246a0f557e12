// For readers of postings that find the ends of many numbers at once: tables that bring the bytes of a posting's four
// numbers to their places by one instruction.

#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#define AVX2 __attribute__ ( ( target ( "avx2,bmi,bmi2" ) ) )

struct alignas ( 16 ) Shuffle_t
{
	uint8_t m_dFrom[4][4];
};

/// One for each set of bytes that end numbers; sets without four ends are not to be looked up. fnFrom gives the byte
/// that becomes byte i of a number from iBegin to iEnd, and one outside of it for none.
template <typename FROM>
consteval std::array<Shuffle_t, 256> vexMakeShuffles ( const std::array<int, 4> & dPlaces, const FROM & fnFrom )
{
	constexpr uint8_t NONE = 0x80;
	std::array<Shuffle_t, 256> dShuffles{};
	for ( uint32_t uEnds = 0; uEnds < dShuffles.size (); uEnds++ )
	{
		int iBegin = 0;
		for ( int iPlace : dPlaces )
		{
			const int iEnd = std::min ( iBegin + std::countr_zero ( uEnds >> iBegin ), 7 );
			for ( int i = 0; i < 4; i++ )
			{
				const int iFrom = fnFrom ( iBegin, iEnd, i );
				dShuffles[uEnds].m_dFrom[iPlace][i] = iFrom >= iBegin && iFrom <= iEnd ? uint8_t ( iFrom ) : NONE;
			}
			iBegin = iEnd + 1;
		}
	}
	return dShuffles;
}
