/*
 * Turns the bytes of doclists into documents in two steps. A reading function unpacks postings
 * into rows of a gap and three numbers; a making function then adds up gaps and distances and
 * writes the documents whose fields are wanted. Near postings carry their gap in the row, while
 * for far ones the finished ids are handed over beside the rows. Readers move pData only past the
 * postings they count, so another reader can take over at that place. The AVX2 versions do the
 * common cases and call the plain ones for the rest.
 */
#include "plainindex/doclist_decoder.h"

#include "base/byte_cursor.h"
#include "match/eval_node.h"

#include <bit>

/// Four distances must fit an int.
static constexpr uint64_t MAX_DISTANCE = UINT32_MAX / 4;

/// Ids ascend, and the greatest number is none.
static bool IsAhead ( uint64_t uDocid, uint64_t uGap )
{
	// The new id must stay below DOCID_MAX. The subtraction asks this without the overflow that
	// adding the gap to the id could cause.
	return uGap && uGap < DOCID_MAX - uDocid;
}

/// All but the gap, which may be any, goes into the posting.
[[gnu::always_inline]] static inline bool ReadNumbers (
	const uint8_t *& pData, const uint8_t * pEnd, uint64_t & uGap, StoredPosting_t & tPosting )
{
	// Reads through a cursor of its own, so pData moves only once the whole posting is accepted.
	ByteCursor_c tData ( { pData, pEnd } );
	const uint64_t dNumbers[] = {
		tData.UnzipOffset (), tData.UnzipOffset (), tData.UnzipOffset (), tData.UnzipOffset () };
	// the field mask alone may take all 32 bits, and has one of the two places in the middle
	if ( dNumbers[1] > MAX_DISTANCE || dNumbers[2] > UINT32_MAX || dNumbers[3] > MAX_DISTANCE || tData.IsEof () )
		return false;
	uGap = dNumbers[0];
	// The gap of 1 is a filler. ReadPosting() puts the real one in its place; far postings keep
	// it, as their ids are passed separately.
	tPosting = { 1, { uint32_t ( dNumbers[1] ), uint32_t ( dNumbers[2] ), uint32_t ( dNumbers[3] ) } };
	pData = tData.GetPtr ();
	return true;
}

static bool ReadPosting ( const uint8_t *& pData, const uint8_t * pEnd, StoredPosting_t & tPosting )
{
	const uint8_t * pNext = pData;
	uint64_t uGap;
	// A gap of 0 is the end of the list, and one above MAX_DISTANCE is left for the far reader.
	// The row may be filled by then, but it is not counted.
	if ( !ReadNumbers ( pNext, pEnd, uGap, tPosting ) || !uGap || uGap > MAX_DISTANCE )
		return false;
	tPosting.m_uGap = uint32_t ( uGap );
	pData = pNext;
	return true;
}

static int ReadPostings ( const uint8_t *& pData, const uint8_t * pEnd, std::span<StoredPosting_t> dPostings )
{
	int iPostings = 0;
	for ( StoredPosting_t & tPosting : dPostings )
	{
		// When fewer than 4 bytes are left, this high bit remains and sends the posting the
		// careful way.
		uint32_t uBytes = 0x80;
		if ( pEnd - pData >= 4 )
			memcpy ( &uBytes, pData, sizeof ( uBytes ) );
		// nearly all postings of frequent words have one byte for each number
		if ( !( uBytes & 0x80808080 ) && *pData )
		{
			// The bytes 5 3 1 2 are a gap of 5 and the numbers 3, 1 and 2.
			tPosting = { pData[0], { pData[1], pData[2], pData[3] } };
			pData += 4;
		}
		else if ( !ReadPosting ( pData, pEnd, tPosting ) )
			break;
		iPostings++;
	}
	return iPostings;
}

/// Then, where ids lie close together again, the other way is faster.
static constexpr int MIN_FAR_POSTINGS = 16;

static int ReadFarPostings ( const uint8_t *& pData, const uint8_t * pEnd, uint64_t uDocid,
	std::span<StoredPosting_t> dPostings, uint64_t * pDocids )
{
	int iPostings = 0;
	for ( StoredPosting_t & tPosting : dPostings )
	{
		const uint8_t * pNext = pData;
		uint64_t uGap;
		if ( !ReadNumbers ( pNext, pEnd, uGap, tPosting ) || !IsAhead ( uDocid, uGap ) )
			break;
		pData = pNext;
		// The posting with the small gap is still taken before the loop ends, so the next reader
		// begins behind it.
		pDocids[iPostings++] = uDocid += uGap;
		if ( uGap <= MAX_DISTANCE && iPostings >= MIN_FAR_POSTINGS )
			break;
	}
	return iPostings;
}

/// Whether a document has a single hit is anybody's guess, so there are no branches on it.
template <StoredHits_e HITS>
static int MakeDocs ( std::span<const StoredPosting_t> dPostings, DoclistPlace_t & tPlace, const DocsWanted_t & tWanted,
	ExtDoc_t * pDocs )
{
	// Each document is written, but iDocs moves on only past a wanted one, and the next overwrites
	// the others. So pDocs needs room for as many documents as there are postings.
	int iDocs = 0;
	for ( const StoredPosting_t & tPosting : dPostings )
	{
		const auto & [uGap, dRest] = tPosting;
		// With hits apart, the numbers after the gap are distance, fields and hits; otherwise they
		// are hits, fields and distance.
		const uint32_t uHits = dRest[HITS == HITS_APART ? 2 : 0];
		uint32_t uFields = dRest[1];
		const uint32_t uDistance = dRest[HITS == HITS_APART ? 0 : 2];
		tPlace.m_uDocid += uGap;
		uint64_t uHitlist = uint64_t ( tPlace.m_iHitlist ) + uDistance;
		if constexpr ( HITS == HITS_IN_SEGMENT )
			uHitlist = vexGetSegmentHits ( tPosting );
		else if constexpr ( HITS == HITS_INLINE )
		{
			// All ones for a single hit and zero otherwise, to select between two results by
			// masks. When the word has no hitlist, a single hit is treated like several.
			const uint64_t uSingle = -uint64_t ( tWanted.m_bHasHitlist & ( uHits == 1 ) );
			// For a single hit the last two numbers are parts of the hit itself. With 5 and 3 the
			// hit is 5 | 3 << 23, the field number is 3 >> 1 = 1 and the mask becomes 2. From 64
			// on, the field number would exceed 31, and the mask is 0.
			const uint64_t uHit = INLINE_HIT | ( uFields | uDistance << 23 );
			const uint32_t uField = uint32_t ( uDistance < 64 ) << ( uDistance >> 1 & 31 );
			// What a single hit has here is no distance, so it is taken off again and the next
			// posting counts from the old place.
			tPlace.m_iHitlist = int64_t ( uHitlist - ( uDistance & uSingle ) );
			uHitlist = ( uHit & uSingle ) | ( uHitlist & ~uSingle );
			uFields = uint32_t ( ( uField & uSingle ) | ( uFields & ~uSingle ) );
		}
		else
			tPlace.m_iHitlist = int64_t ( uHitlist );
		uFields &= tWanted.m_uFields;
		pDocs[iDocs] = { tPlace.m_uDocid, nullptr, uHitlist, uFields, vexTermWeight ( uHits, tWanted.m_fIDF ) };
		iDocs += uFields != 0;
	}
	return iDocs;
}

const DoclistDecoder_t g_tPlainDoclistDecoder = {
	ReadPostings, ReadFarPostings, { MakeDocs<HITS_APART>, MakeDocs<HITS_INLINE>, MakeDocs<HITS_IN_SEGMENT> } };

#ifdef __x86_64__
#include "plainindex/number_shuffles.h"

#include <immintrin.h>

/// The last byte of a number is its lowest.
static constexpr auto g_dShuffles =
	vexMakeShuffles ( { 0, 1, 2, 3 }, [] ( int, int iEnd, int i ) { return iEnd - i; } );

/// One bit for each byte.
AVX2 static uint64_t GetHighBits ( __m256i tLow, __m256i tHigh )
{
	// The cast of the lower half matters: movemask gives a signed int, and if byte 31 had its bit
	// set, widening would fill the upper half with ones.
	return uint32_t ( _mm256_movemask_epi8 ( tLow ) ) | uint64_t ( uint32_t ( _mm256_movemask_epi8 ( tHigh ) ) ) << 32;
}

AVX2 static int ReadPostingsAvx2 ( const uint8_t *& pData, const uint8_t * pEnd, std::span<StoredPosting_t> dPostings )
{
	const __m128i tSevenBits = _mm_set1_epi8 ( 0x7F );
	const __m128i tGroups = _mm_set1_epi16 ( int16_t ( 0x8001 ) ); // the low seven bits once, the others 128 times
	StoredPosting_t * pPosting = dPostings.data ();
	StoredPosting_t * const pLast = pPosting + dPostings.size ();
	// the last posting of 64 bytes is read with what lies behind it
	while ( pPosting < pLast && pEnd - pData >= 64 + 8 )
	{
		const __m256i tLow = _mm256_loadu_si256 ( reinterpret_cast<const __m256i *> ( pData ) );
		const __m256i tHigh = _mm256_loadu_si256 ( reinterpret_cast<const __m256i *> ( pData + 32 ) );
		const uint64_t uGoOn = GetHighBits ( tLow, tHigh );
		const uint64_t uZeros = GetHighBits (
			_mm256_cmpeq_epi8 ( tLow, _mm256_setzero_si256 () ), _mm256_cmpeq_epi8 ( tHigh, _mm256_setzero_si256 () ) );
		const uint64_t uEnds = ~uGoOn;
		// If numbers end at bytes 0, 1, 2, 3, 5, 6, 7 and 8, this marks bytes 3 and 8, where
		// postings end.
		uint64_t uPostings = _pdep_u64 ( 0x8888888888888888, uEnds ); // each fourth end
		// A zero byte ends the list only where a posting would begin: at byte 0 or right behind a
		// marked byte. Elsewhere it is an ordinary number, such as a distance of 0.
		const uint64_t uListEnd = uZeros & ( uPostings << 1 | 1 );
		// The lowest bit less one is a mask of all below it, which keeps the postings before the
		// end of the list.
		uPostings &= uListEnd ? ( uListEnd & -uListEnd ) - 1 : ~0ull;
		if ( !uPostings || uGoOn & uGoOn >> 1 ) [[unlikely]]
		{
			// numbers of three bytes and more
			const int iRead = ReadPostings ( pData, pData + 64, { pPosting, pLast } );
			pPosting += iRead;
			// Either the list ends here, or ReadPostings() refuses the next posting, for instance
			// for its wide gap.
			if ( !iRead )
				break;
			continue;
		}
		uint32_t uBegin = 0;
		for ( ; uPostings && pPosting < pLast; uPostings = _blsr_u64 ( uPostings ) )
		{
			const __m128i tBytes = _mm_loadl_epi64 ( reinterpret_cast<const __m128i *> ( pData + uBegin ) );
			// Four numbers of one or two bytes take at most 8 bytes, so 8 bits that tell where
			// numbers end are enough to choose the shuffle.
			const auto & tShuffle = g_dShuffles[uint8_t ( uEnds >> uBegin )];
			const __m128i tNumbers =
				_mm_shuffle_epi8 ( tBytes, _mm_load_si128 ( reinterpret_cast<const __m128i *> ( &tShuffle ) ) );
			// The bytes 82 2C are turned round, lose their high bits and give 44 * 1 + 2 * 128 =
			// 300. This store requires the postings to be aligned to 16 bytes.
			_mm_store_si128 ( reinterpret_cast<__m128i *> ( pPosting++ ),
				_mm_maddubs_epi16 ( tGroups, _mm_and_si128 ( tNumbers, tSevenBits ) ) );
			uBegin = uint32_t ( _tzcnt_u64 ( uPostings ) ) + 1;
		}
		pData += uBegin;
	}
	// Fewer postings than asked for need not mean the end of the list: with less than 72 bytes
	// before pEnd, the rest is left unread.
	return int ( pPosting - dPostings.data () );
}

AVX2 static int ReadFarPostingsAvx2 ( const uint8_t *& pData, const uint8_t * pEnd, uint64_t uDocid,
	std::span<StoredPosting_t> dPostings, uint64_t * pDocids )
{
	const __m128i tSevenBits = _mm_set1_epi8 ( 0x7F );
	const __m128i tGroups = _mm_set1_epi16 ( int16_t ( 0x8001 ) );
	int iMax = int ( dPostings.size () );
	int iPostings = 0;
	while ( iPostings < iMax && pEnd - pData >= 64 + 8 && *pData ) // most lists are short, and end here
	{
		const auto * pHalves = reinterpret_cast<const __m256i *> ( pData );
		const uint64_t uGoOn = GetHighBits ( _mm256_loadu_si256 ( pHalves ), _mm256_loadu_si256 ( pHalves + 1 ) );
		const uint64_t uLong = uGoOn & uGoOn >> 1; // where numbers of three bytes and more begin
		uint32_t uBegin = 0;
		for ( uint64_t uEnds = _pdep_u64 ( 0x8888888888888888, ~uGoOn ); uEnds && iPostings < iMax;
			  uEnds = _blsr_u64 ( uEnds ) )
		{
			const uint32_t uGapBytes = uint32_t ( _tzcnt_u64 ( ~uGoOn >> uBegin ) ) + 1;
			const uint32_t uRest = uBegin + uGapBytes;
			const uint32_t uNext = uint32_t ( _tzcnt_u64 ( uEnds ) ) + 1;
			// The gap may take 8 bytes here, each of the other numbers 2. A posting beyond that
			// stops the loop, and the next round begins with it.
			if ( uGapBytes > 8 || _bzhi_u64 ( uLong, uNext ) >> uRest ) [[unlikely]]
				break;
			uint64_t uBytes;
			// The highest bits come first, so the bytes are swapped, shifted until only the gap is
			// left, and their groups of seven bits drawn together: 82 2C becomes 0x822C and then 2
			// << 7 | 44 = 300.
			memcpy ( &uBytes, pData + uBegin, sizeof ( uBytes ) );
			const uint64_t uGap =
				_pext_u64 ( __builtin_bswap64 ( uBytes ) >> ( 64 - 8 * uGapBytes ), 0x7F7F7F7F7F7F7F7F );
			// Catches the 0 that ends the list as well as an id that would grow too large.
			if ( !IsAhead ( uDocid, uGap ) )
				break;
			const __m128i tBytes = _mm_loadl_epi64 ( reinterpret_cast<const __m128i *> ( pData + uRest ) );
			const auto & tShuffle = g_dShuffles[uint8_t ( ~uGoOn >> uRest )];
			const __m128i tNumbers =
				_mm_shuffle_epi8 ( tBytes, _mm_load_si128 ( reinterpret_cast<const __m128i *> ( &tShuffle ) ) );
			// three numbers; what looks like a fourth one makes room for the gap
			const __m128i tRest =
				_mm_slli_si128 ( _mm_maddubs_epi16 ( tGroups, _mm_and_si128 ( tNumbers, tSevenBits ) ), 4 );
			_mm_store_si128 ( reinterpret_cast<__m128i *> ( &dPostings[size_t ( iPostings )] ),
				_mm_or_si128 ( tRest, _mm_set_epi32 ( 0, 0, 0, 1 ) ) );
			pDocids[iPostings++] = uDocid += uGap;
			uBegin = uNext;
			// Lowering the limit ends both loops.
			if ( uGap <= MAX_DISTANCE && iPostings >= MIN_FAR_POSTINGS )
				iMax = iPostings;
		}
		pData += uBegin;
		// Not even the first posting of this window was taken, so one goes the plain way. If that
		// refuses it too, the reading is over; without this step the loop would never move on.
		if ( !uBegin )
		{
			// a longer gap, or a number of three bytes
			const int iRead = ReadFarPostings (
				pData, pEnd, uDocid, dPostings.subspan ( size_t ( iPostings ), 1 ), pDocids + iPostings );
			if ( !iRead )
				break;
			uDocid = pDocids[iPostings++];
		}
	}
	return iPostings;
}

/// Each one becomes the sum of those up to it.
AVX2 static __m128i SumUp ( __m128i tValues )
{
	// 1, 2, 3, 4 become 1, 3, 5, 7 in this step and 1, 3, 6, 10 in the next.
	tValues = _mm_add_epi32 ( tValues, _mm_slli_si128 ( tValues, 4 ) );
	return _mm_add_epi32 ( tValues, _mm_slli_si128 ( tValues, 8 ) );
}

// Gives the same documents as MakeDocs(), four postings at a time, and leaves the last 0 to 3 to
// it. The rows are read with aligned loads.
template <StoredHits_e HITS>
AVX2 static int MakeDocsAvx2 ( std::span<const StoredPosting_t> dPostings, DoclistPlace_t & tPlace,
	const DocsWanted_t & tWanted, ExtDoc_t * pDocs )
{
	const __m128i tOne = _mm_set1_epi32 ( 1 );
	const __m256i tZero = _mm256_setzero_si256 ();
	__m256i tDocids = _mm256_set1_epi64x ( int64_t ( tPlace.m_uDocid ) );
	__m256i tHitlists = _mm256_set1_epi64x ( tPlace.m_iHitlist );
	ExtDoc_t * pDoc = pDocs;
	for ( ; dPostings.size () >= 4; dPostings = dPostings.subspan ( 4 ) )
	{
		// four postings become four columns
		const auto * pRows = reinterpret_cast<const __m128i *> ( dPostings.data () );
		const __m128i tLow01 = _mm_unpacklo_epi32 ( pRows[0], pRows[1] );
		const __m128i tLow23 = _mm_unpacklo_epi32 ( pRows[2], pRows[3] );
		const __m128i tHigh01 = _mm_unpackhi_epi32 ( pRows[0], pRows[1] );
		const __m128i tHigh23 = _mm_unpackhi_epi32 ( pRows[2], pRows[3] );
		const __m128i tGaps = _mm_unpacklo_epi64 ( tLow01, tLow23 );
		const __m128i tSecond = _mm_unpackhi_epi64 ( tLow01, tLow23 );
		__m128i tFields = _mm_unpacklo_epi64 ( tHigh01, tHigh23 );
		const __m128i tFourth = _mm_unpackhi_epi64 ( tHigh01, tHigh23 );
		const __m128i tHits = HITS == HITS_APART ? tFourth : tSecond;
		__m128i tDistances = HITS == HITS_APART ? tSecond : tFourth;

		// After id 100, gaps of 5, 1, 2 and 4 sum up to 5, 6, 8 and 12 and give 105, 106, 108 and
		// 112. The sums are made in 32 bits and widened afterwards, which is why MAX_DISTANCE is a
		// quarter of that range.
		tDocids = _mm256_add_epi64 ( tDocids, _mm256_cvtepu32_epi64 ( SumUp ( tGaps ) ) );
		__m256i tHitPlaces;
		if constexpr ( HITS == HITS_IN_SEGMENT )
		{
			// the number of a field is the exponent of its bit
			const __m128i tExponents = _mm_slli_epi32 ( _mm_castps_si128 ( _mm_cvtepi32_ps ( tFields ) ), 1 );
			// The mask 8 is 8.0 as a float, with an exponent of 127 + 3. Moved to the top byte,
			// stripped of the fraction and less 127, it leaves 3 << 24.
			const __m128i tField = _mm_sub_epi32 (
				_mm_andnot_si128 ( _mm_set1_epi32 ( 0xFFFFFF ), tExponents ), _mm_set1_epi32 ( 127 << 24 ) );
			const __m128i tHit = _mm_or_si128 ( tDistances, _mm_and_si128 ( tField, _mm_cmpeq_epi32 ( tHits, tOne ) ) );
			// The lower half of each place is the hit or distance, the upper half the number of
			// hits.
			tHitPlaces = _mm256_set_m128i ( _mm_unpackhi_epi32 ( tHit, tHits ), _mm_unpacklo_epi32 ( tHit, tHits ) );
		}
		else if constexpr ( HITS == HITS_INLINE )
		{
			const __m128i tSingle =
				_mm_and_si128 ( _mm_cmpeq_epi32 ( tHits, tOne ), _mm_set1_epi32 ( -int ( tWanted.m_bHasHitlist ) ) );
			const __m256i tHit = _mm256_or_si256 ( _mm256_set1_epi64x ( int64_t ( INLINE_HIT ) ),
				_mm256_cvtepu32_epi64 ( _mm_or_si128 ( tFields, _mm_slli_epi32 ( tDistances, 23 ) ) ) );
			// This shift gives 0 for counts above 31, which matches the test for 64 in MakeDocs().
			const __m128i tField = _mm_sllv_epi32 ( tOne, _mm_srli_epi32 ( tDistances, 1 ) );
			tFields = _mm_blendv_epi8 ( tFields, tField, tSingle );
			// Single hits add nothing to the running place in the hitlists.
			tDistances = _mm_andnot_si128 ( tSingle, tDistances );
			tHitlists = _mm256_add_epi64 ( tHitlists, _mm256_cvtepu32_epi64 ( SumUp ( tDistances ) ) );
			tHitPlaces = _mm256_blendv_epi8 ( tHitlists, tHit, _mm256_cvtepi32_epi64 ( tSingle ) );
		}
		else
			tHitPlaces = tHitlists = _mm256_add_epi64 ( tHitlists, _mm256_cvtepu32_epi64 ( SumUp ( tDistances ) ) );
		tFields = _mm_and_si128 ( tFields, _mm_set1_epi32 ( int ( tWanted.m_uFields ) ) );
		// as vexTermWeight() has it
		const __m128 tFloatHits = _mm_cvtepi32_ps ( tHits );
		// One hit gives 1 / 2.2 of the IDF. The division has to come first: another order could
		// round differently from the documents that MakeDocs() adds at the end.
		const __m128 tWeights = _mm_mul_ps ( _mm_div_ps ( tFloatHits, _mm_add_ps ( tFloatHits, _mm_set1_ps ( 1.2f ) ) ),
			_mm_set1_ps ( tWanted.m_fIDF ) );

		// and the columns four documents, each of which the next one covers unless it is wanted
		const __m256i tEnds = _mm256_set_m128i ( _mm_unpackhi_epi32 ( tFields, _mm_castps_si128 ( tWeights ) ),
			_mm_unpacklo_epi32 ( tFields, _mm_castps_si128 ( tWeights ) ) );
		// The zeros become the null attribute pointers.
		const __m256i tBegin02 = _mm256_unpacklo_epi64 ( tDocids, tZero );
		const __m256i tBegin13 = _mm256_unpackhi_epi64 ( tDocids, tZero );
		const __m256i tEnd02 = _mm256_unpacklo_epi64 ( tHitPlaces, tEnds );
		const __m256i tEnd13 = _mm256_unpackhi_epi64 ( tHitPlaces, tEnds );
		const int iUnwanted =
			_mm_movemask_ps ( _mm_castsi128_ps ( _mm_cmpeq_epi32 ( tFields, _mm_setzero_si128 () ) ) );
		// Each store writes a whole document of 32 bytes. 0x20 joins the lower halves, for
		// documents 0 and 1, and 0x31 the upper ones, for 2 and 3. If 0 and 2 are unwanted, 1 and
		// 3 end up side by side.
		_mm256_storeu_si256 (
			reinterpret_cast<__m256i *> ( pDoc ), _mm256_permute2x128_si256 ( tBegin02, tEnd02, 0x20 ) );
		pDoc += ~iUnwanted & 1;
		_mm256_storeu_si256 (
			reinterpret_cast<__m256i *> ( pDoc ), _mm256_permute2x128_si256 ( tBegin13, tEnd13, 0x20 ) );
		pDoc += ~iUnwanted >> 1 & 1;
		_mm256_storeu_si256 (
			reinterpret_cast<__m256i *> ( pDoc ), _mm256_permute2x128_si256 ( tBegin02, tEnd02, 0x31 ) );
		pDoc += ~iUnwanted >> 2 & 1;
		_mm256_storeu_si256 (
			reinterpret_cast<__m256i *> ( pDoc ), _mm256_permute2x128_si256 ( tBegin13, tEnd13, 0x31 ) );
		pDoc += ~iUnwanted >> 3 & 1;
		// Copies the last lane to all four, so the next postings count from the latest id.
		tDocids = _mm256_permute4x64_epi64 ( tDocids, 0xFF );
		tHitlists = _mm256_permute4x64_epi64 ( tHitlists, 0xFF );
	}
	// If there were fewer than four postings, the lanes still hold the place that was passed in.
	tPlace = { uint64_t ( _mm256_extract_epi64 ( tDocids, 0 ) ), _mm256_extract_epi64 ( tHitlists, 0 ) };
	// the compiler leaves it out here, and all that computes with floats afterwards would take three times as long
	_mm256_zeroupper ();
	return int ( pDoc - pDocs ) + MakeDocs<HITS> ( dPostings, tPlace, tWanted, pDoc );
}

// The makers stand in the same order as in the plain table, so callers can use either one.
static constexpr DoclistDecoder_t AVX2_DECODER = { ReadPostingsAvx2, ReadFarPostingsAvx2,
	{ MakeDocsAvx2<HITS_APART>, MakeDocsAvx2<HITS_INLINE>, MakeDocsAvx2<HITS_IN_SEGMENT> } };
// Chosen once, when the program starts. The readers need bmi2 besides avx2, for depositing and
// extracting bits.
const DoclistDecoder_t & g_tDoclistDecoder =
	__builtin_cpu_supports ( "avx2" ) && __builtin_cpu_supports ( "bmi2" ) ? AVX2_DECODER : g_tPlainDoclistDecoder;

#else
const DoclistDecoder_t & g_tDoclistDecoder = g_tPlainDoclistDecoder;
#endif
