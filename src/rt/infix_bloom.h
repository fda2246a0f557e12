// Tells which blocks of a segment's words can't hold a part of a word: for each block two filters of 512 bits, one with
// all pairs of characters, one with all groups of four.

#pragma once

#include "rt/segment.h"

constexpr int BLOOM_PER_ENTRY_VALS_COUNT = 8; ///< 64-bit words of a filter
constexpr int BLOOM_HASHES_COUNT = 2;		  ///< filters of a block
constexpr int BLOOM_BLOCK_WORDS = BLOOM_PER_ENTRY_VALS_COUNT * BLOOM_HASHES_COUNT;

/// Sets the bits of a text.
struct BloomGenTraits_t
{
	uint64_t * m_pBits;
	bool Iterate ( int iPos, uint64_t uMask ) const
	{
		m_pBits[iPos] |= uMask;
		return true;
	}
};
/// Tests them; a single clear one tells that the text is in none of the words.
struct BloomCheckTraits_t
{
	const uint64_t * m_pBits;
	bool m_bMayMatch = true;
	bool Iterate ( int iPos, uint64_t uMask ) { return m_bMayMatch = ( m_pBits[iPos] & uMask ) != 0; }
};

// False for a text of fewer than iGroup characters, which has no bits.
bool BuildBloom (
	const uint8_t * sWord, int iLength, int iGroup, bool bUtf8, int iFilterWords, const BloomGenTraits_t & tBloom );
bool BuildBloom (
	const uint8_t * sWord, int iLength, int iGroup, bool bUtf8, int iFilterWords, BloomCheckTraits_t & tBloom );

void BuildSegmentInfixes ( RtStreams_t & tStreams, const SegmentFormat_t & tFormat );

/// Adds the numbers of the blocks that may have a word with this part. Block 0 lies before the first checkpoint, the
/// others begin at theirs. False when there are none, which holds for every part of a single character.
bool ExtractInfixCheckpoints ( const char * sInfix, int iLength, int iMaxCharBytes, int64_t iCheckpoints,
	VecTraits_T<const uint64_t> dBlooms, vex::Vector_T<uint32_t> & dBlocks );
