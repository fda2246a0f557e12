// Reads the doclists of segments by the batch, where the processor can. 64 bytes at a time are looked at for the ends
// of numbers; which of them end a posting depends on whether it has a single hit.

#include "rt/segment_codecs.h"

#ifdef __x86_64__
#include "plainindex/number_shuffles.h"

#include <immintrin.h>

/// The first byte of a number is its lowest, and the fields are stored before the number of hits.
static constexpr auto g_dShuffles =
	vexMakeShuffles ( { 0, 2, 1, 3 }, [] ( int iBegin, int, int i ) { return iBegin + i; } );

/// The highest bits of 64 bytes.
AVX2 static uint64_t GetHighBits ( __m256i tLow, __m256i tHigh )
{
	return uint32_t ( _mm256_movemask_epi8 ( tLow ) ) | uint64_t ( uint32_t ( _mm256_movemask_epi8 ( tHigh ) ) ) << 32;
}

/// Returns the number of postings, and moves pStored behind them. Some are left: the last ones before pEnd, and those
/// with large numbers.
AVX2 static size_t ReadPostingsAvx2 (
	const uint8_t *& pStored, const uint8_t * pEnd, std::span<StoredPosting_t> dPostings )
{
	const __m256i tOne = _mm256_set1_epi8 ( 1 );
	const __m128i tSevenBits = _mm_set1_epi8 ( 0x7F );
	// each number has four groups of seven bits: first they are joined to pairs, then the pairs
	const __m128i tGroups = _mm_set1_epi16 ( int16_t ( 0x8001 ) );
	const __m128i tPairs = _mm_set1_epi32 ( 1 << 30 | 1 );
	const uint8_t * pData = pStored;
	StoredPosting_t * pPosting = dPostings.data ();
	StoredPosting_t * const pLast = pPosting + dPostings.size ();
	// the last posting of 64 bytes is read with what lies behind it
	while ( pPosting < pLast && pEnd - pData >= 64 + 8 )
	{
		const __m256i tLow = _mm256_loadu_si256 ( reinterpret_cast<const __m256i *> ( pData ) );
		const __m256i tHigh = _mm256_loadu_si256 ( reinterpret_cast<const __m256i *> ( pData + 32 ) );
		const uint64_t uGoOn = GetHighBits ( tLow, tHigh );
		const uint64_t uEnds = ~uGoOn;
		const uint64_t uOnes =
			GetHighBits ( _mm256_cmpeq_epi8 ( tLow, tOne ), _mm256_cmpeq_epi8 ( tHigh, tOne ) ) & ~( uGoOn << 1 );
		if ( uGoOn & uGoOn >> 1 & uGoOn >> 2 & uGoOn >> 3 ) [[unlikely]]
			break; // a number of five bytes and more
		uint64_t uBegin = 0;
		uint64_t uNext = uEnds;
		while ( pPosting < pLast )
		{
			// the ends from that of a number on
			const uint64_t uHits = _blsr_u64 ( _blsr_u64 ( uNext ) );
			const uint64_t uPlace = _blsr_u64 ( uHits );
			const uint64_t uField = _blsr_u64 ( uPlace );
			// anybody's guess, so this must not become a branch
			const uint64_t uLast = _blsi_u64 ( uHits ) & uOnes ? uField : uPlace;
			if ( !uLast || _tzcnt_u64 ( uPlace ) >= uBegin + 8 ) [[unlikely]]
				break;
			const Shuffle_t & tShuffle = g_dShuffles[uint8_t ( uEnds >> uBegin )];
			const __m128i tBytes = _mm_loadl_epi64 ( reinterpret_cast<const __m128i *> ( pData + uBegin ) );
			const __m128i tNumbers = _mm_shuffle_epi8 ( _mm_and_si128 ( tBytes, tSevenBits ),
				_mm_load_si128 ( reinterpret_cast<const __m128i *> ( &tShuffle ) ) );
			_mm_store_si128 ( reinterpret_cast<__m128i *> ( pPosting++ ),
				_mm_madd_epi16 ( _mm_maddubs_epi16 ( tGroups, tNumbers ), tPairs ) );
			uBegin = _tzcnt_u64 ( uLast ) + 1;
			uNext = _blsr_u64 ( uLast );
		}
		if ( !uBegin )
			break;
		pData += uBegin;
	}
	pStored = pData;
	return size_t ( pPosting - dPostings.data () );
}

static const bool g_bAvx2 = __builtin_cpu_supports ( "avx2" ) && __builtin_cpu_supports ( "bmi2" );

std::span<const StoredPosting_t> RtDocReader_t::ReadPostings ( std::span<StoredPosting_t> dPostings )
{
	if ( !g_bAvx2 || m_iAlone )
	{
		m_iAlone -= m_iAlone > 0;
		return {};
	}
	dPostings = dPostings.first ( std::min<size_t> ( dPostings.size (), m_uLeft ) );
	dPostings = dPostings.first ( ReadPostingsAvx2 ( m_pData, m_pEnd, dPostings ) );
	m_uLeft -= uint32_t ( dPostings.size () );
	m_iAlone = dPostings.empty () ? 15 : 0;
	return dPostings;
}

#else
std::span<const StoredPosting_t> RtDocReader_t::ReadPostings ( std::span<StoredPosting_t> )
{
	return {};
}
#endif
