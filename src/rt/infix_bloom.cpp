/*
 * Fills the filters of a segment from its words and looks parts of words up in them.
 * BuildSegmentInfixes() reads the packed words in order and sets the bits of each in the filters
 * of its block. ExtractInfixCheckpoints() sets those of the wanted part in an empty block and
 * names the blocks that have them all. Both go through BuildBloom(), because hash, group sizes and
 * filter size have to agree, or blocks that hold the part would be passed over. A named block may
 * still lack it, since different groups can share a bit.
 */
#include "rt/infix_bloom.h"

#include "base/checksum.h"
#include "rt/segment_codecs.h"
#include "text/dictionary/dictionary.h"

#include <algorithm>

/// Exceptions give words of more characters than the tokenizer's other words have.
static constexpr int MAX_CHARS = 130;

// Hashes each run of iGroup characters: "größe" has 7 bytes but 5 characters, so 4 pairs and 2
// groups of four. The result only tells whether there were enough characters, even if tBloom
// stopped the loop early.
template <typename TRAITS>
static bool BuildBloom_T (
	const uint8_t * sWord, int iLength, int iGroup, bool bUtf8, int iFilterWords, TRAITS & tBloom )
{
	if ( iLength < iGroup || iLength > MAX_CHARS )
		return false;
	int dOffsets[MAX_CHARS + 1];
	int iChars = 0;
	for ( int iPos = 0; iPos < iLength; iChars++ )
	{
		dOffsets[iChars] = iPos;
		const uint8_t uLead = sWord[iPos];
		iPos += !bUtf8 || uLead < 0xC0 ? 1 : uLead < 0xE0 ? 2 : uLead < 0xF0 ? 3 : 4;
	}
	// Not iPos, which a cut last character carries past the end; the hash would then read beyond
	// the text.
	dOffsets[iChars] = iLength;
	if ( iChars < iGroup )
		return false;
	for ( int i = 0; i + iGroup <= iChars; i++ )
	{
		const uint64_t uHash = vexFNV64 ( sWord + dOffsets[i], dOffsets[i + iGroup] - dOffsets[i], VEX_FNV64_SEED );
		// Bit 130 of the 512, for example, is bit 2 of word 2.
		const uint32_t uBit = ( uint32_t ( uHash >> 32 ) ^ uint32_t ( uHash ) ) % uint32_t ( iFilterWords * 64 );
		if ( !tBloom.Iterate ( int ( uBit / 64 ), uint64_t ( 1 ) << uBit % 64 ) )
			break;
	}
	return true;
}

bool BuildBloom (
	const uint8_t * sWord, int iLength, int iGroup, bool bUtf8, int iFilterWords, const BloomGenTraits_t & tBloom )
{
	return BuildBloom_T ( sWord, iLength, iGroup, bUtf8, iFilterWords, tBloom );
}

bool BuildBloom (
	const uint8_t * sWord, int iLength, int iGroup, bool bUtf8, int iFilterWords, BloomCheckTraits_t & tBloom )
{
	return BuildBloom_T ( sWord, iLength, iGroup, bUtf8, iFilterWords, tBloom );
}

void BuildSegmentInfixes ( RtStreams_t & tStreams, const SegmentFormat_t & tFormat )
{
	if ( !tFormat.m_bKeywords || !tFormat.m_iMinInfixLen )
		return;
	tStreams.m_dBloomWords.Resize ( ( tStreams.m_dCheckpointList.GetLength () + 1 ) * BLOOM_BLOCK_WORDS );
	tStreams.m_dBloomWords.Fill ( 0 );
	RtWordReader_t tReader ( tStreams, true, tFormat.m_iCheckpointStep );
	while ( const RtWord_t * pWord = tReader.UnzipWord () )
	{
		const uint8_t * sWord = pWord->m_sWord + 1;
		int iLength = pWord->m_sWord[0];
		// searches look for parts of words among those as written alone
		if ( tFormat.m_bExactForms && *sWord != MAGIC_WORD_HEAD_NONSTEMMED )
			continue;
		// A leading byte below 0x20 is a marker; left in, it would be hashed as a character.
		if ( *sWord < 0x20 )
		{
			sWord++;
			iLength--;
		}
		if ( tReader.GetBlock () > tStreams.m_dCheckpointList.GetLength () )
			break; // a damaged stream with too many words
		uint64_t * pBits = tStreams.m_dBloomWords.Begin () + tReader.GetBlock () * BLOOM_BLOCK_WORDS;
		BuildBloom ( sWord, iLength, 2, tFormat.m_bUtf8, BLOOM_PER_ENTRY_VALS_COUNT, BloomGenTraits_t{ pBits } );
		BuildBloom ( sWord, iLength, 4, tFormat.m_bUtf8, BLOOM_PER_ENTRY_VALS_COUNT,
			BloomGenTraits_t{ pBits + BLOOM_PER_ENTRY_VALS_COUNT } );
	}
}

bool ExtractInfixCheckpoints ( const char * sInfix, int iLength, int iMaxCharBytes, int64_t iCheckpoints,
	VecTraits_T<const uint64_t> dBlooms, vex::Vector_T<uint32_t> & dBlocks )
{
	if ( dBlooms.IsEmpty () )
		return false;
	uint64_t dWanted[BLOOM_BLOCK_WORDS] = {};
	const uint8_t * sText = reinterpret_cast<const uint8_t *> ( sInfix );
	const bool bUtf8 = iMaxCharBytes > 1;
	if ( !BuildBloom ( sText, iLength, 2, bUtf8, BLOOM_PER_ENTRY_VALS_COUNT, BloomGenTraits_t{ dWanted } ) )
		return false;
	// May fail for two or three characters. The second half then stays zero, which fits any block,
	// and the pairs alone decide.
	BuildBloom ( sText, iLength, 4, bUtf8, BLOOM_PER_ENTRY_VALS_COUNT,
		BloomGenTraits_t{ dWanted + BLOOM_PER_ENTRY_VALS_COUNT } );

	// The caller's list may already have blocks, so only those added here count for the result.
	const int64_t iBefore = dBlocks.GetLength ();
	const uint64_t * pBits = dBlooms.Begin ();
	for ( int64_t iBlock = 0; iBlock <= iCheckpoints; iBlock++, pBits += BLOOM_BLOCK_WORDS )
		if ( std::equal ( dWanted, dWanted + BLOOM_BLOCK_WORDS, pBits,
				 [] ( uint64_t uWanted, uint64_t uHas ) { return ( uWanted & ~uHas ) == 0; } ) )
			dBlocks.Add ( uint32_t ( iBlock ) );
	return dBlocks.GetLength () > iBefore;
}
