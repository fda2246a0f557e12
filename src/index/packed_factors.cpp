// Ranking factors as plugins read them. The packed form is a row of 32-bit words whose first one is its length in
// bytes; match/factor_pool.cpp writes the others, in the order in which they are read here.

#include "index/vexlorudf.h"

#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace
{
// Also sizes the masks in vexlor_factors_unpack(): 256 / 32 = 8 words, so the field count must be
// checked before they are filled.
constexpr int MAX_FIELDS = 256;
constexpr int MAX_QPOS = 2048;

/// Reads no word behind the stated length; what is missing is 0.
class WordReader_c
{
public:
	// The length counts its own word, so reading starts at word 1. Odd bytes are dropped: a length
	// of 27 gives 6 words.
	explicit WordReader_c ( const uint32_t * pWords )
		: m_pWords ( pWords ), m_uCount ( pWords[0] / sizeof ( uint32_t ) )
	{
	}
	uint32_t GetWord ()
	{
		// The position moves on even behind the end, so after a missing word IsAtEnd() stays
		// false.
		const uint32_t uPos = m_uPos++;
		return uPos < m_uCount ? m_pWords[uPos] : 0;
	}
	int GetInt () { return int ( GetWord () ); }
	float GetFloat () { return std::bit_cast<float> ( GetWord () ); }
	bool IsAtEnd () const { return m_uPos == m_uCount; }
	bool HasLeft ( uint64_t uWords ) const { return m_uPos + uWords <= m_uCount; }

private:
	const uint32_t * m_pWords;
	uint64_t m_uCount;
	uint64_t m_uPos = 1;
};
} // namespace

int vexlor_factors_init ( vexlor_factors_t * pFactors )
{
	if ( !pFactors )
		return 1;
	*pFactors = {};
	return 0;
}

// Deleting null is harmless, so this works right after vexlor_factors_init() and after an
// unpacking that stopped halfway. The struct itself stays with the caller.
int vexlor_factors_deinit ( vexlor_factors_t * pFactors )
{
	if ( !pFactors )
		return 1;
	delete[] pFactors->terms;
	delete[] pFactors->fields;
	delete[] pFactors->per_field_tf;
	return 0;
}

static void UnpackField ( WordReader_c & tReader, vexlor_field_factors_t & tField )
{
	tField.hit_count = tReader.GetInt ();
	// A field without hits is packed as this single word; reading on would take words of the next
	// record.
	if ( !tField.hit_count )
		return;
	tField.id = tReader.GetInt ();
	tField.lcs = tReader.GetInt ();
	tField.word_count = tReader.GetInt ();
	tField.tf_idf = tReader.GetFloat ();
	tField.min_idf = tReader.GetFloat ();
	tField.max_idf = tReader.GetFloat ();
	tField.sum_idf = tReader.GetFloat ();
	tField.min_hit_pos = tReader.GetInt ();
	tField.min_best_span_pos = tReader.GetInt ();
	tField.max_window_hits = tReader.GetInt ();
	tField.min_gaps = tReader.GetInt ();
	tField.atc = tReader.GetFloat ();
	tField.lccs = tReader.GetInt ();
	tField.wlccs = tReader.GetFloat ();
}

// Reads the row in one pass from front to back. When it returns 1, arrays made so far stay in
// pFactors for vexlor_factors_deinit() to free.
int vexlor_factors_unpack ( const unsigned int * pPacked, vexlor_factors_t * pFactors )
{
	if ( !pPacked || !pFactors || pFactors->fields || pFactors->terms )
		return 1;
	WordReader_c tReader ( pPacked );
	pFactors->bm25 = tReader.GetInt ();
	pFactors->bm25a = tReader.GetFloat ();
	pFactors->field_mask = tReader.GetWord ();
	pFactors->doc_word_count = tReader.GetInt ();
	const int iFields = pFactors->field_count = tReader.GetInt ();
	if ( iFields < 0 || iFields > MAX_FIELDS )
		return 1;

	uint32_t dExactHit[MAX_FIELDS / 32] = {};
	uint32_t dExactOrder[MAX_FIELDS / 32] = {};
	for ( uint32_t * pMask : { dExactHit, dExactOrder } )
		for ( int i = 0; i < ( iFields + 31 ) / 32; i++ )
			pMask[i] = tReader.GetWord ();
	if ( iFields )
		pFactors->fields = new vexlor_field_factors_t[std::size_t ( iFields )]();
	for ( int i = 0; i < iFields; i++ )
	{
		vexlor_field_factors_t & tField = pFactors->fields[i];
		// Stays for a field without hits, whose record holds no id.
		tField.id = i;
		UnpackField ( tReader, tField );
		if ( !tField.hit_count )
			continue;
		// Field 35 has bit 3 of word 1.
		tField.exact_hit = char ( dExactHit[i / 32] >> ( i % 32 ) & 1 );
		tField.exact_order = char ( dExactOrder[i / 32] >> ( i % 32 ) & 1 );
	}

	const int iQpos = pFactors->max_query_pos = tReader.GetInt ();
	if ( iQpos < 0 || iQpos > MAX_QPOS )
		return 1;
	if ( iQpos )
		pFactors->terms = new vexlor_term_factors_t[std::size_t ( iQpos )]();
	for ( int i = 0; i < iQpos; i++ )
	{
		vexlor_term_factors_t & tTerm = pFactors->terms[i];
		tTerm.counted = tReader.GetInt ();
		if ( !tTerm.counted )
			continue;
		tTerm.id = tReader.GetInt ();
		tTerm.tf = tReader.GetInt ();
		tTerm.idf = tReader.GetFloat ();
	}

	const uint32_t uCounts = tReader.GetWord ();
	// Each field has iQpos + 1 numbers: 3 positions and 2 fields make 8. The limits above keep the
	// product from overflowing, and a row cut short is refused before the copy.
	if ( uCounts != uint32_t ( iQpos + 1 ) * uint32_t ( iFields ) || !tReader.HasLeft ( uCounts ) )
		return 1;
	pFactors->per_field_tf = new int[uCounts];
	for ( uint32_t i = 0; i < uCounts; i++ )
		pFactors->per_field_tf[i] = tReader.GetInt ();
	// Fails on words left over as well as on missing ones, which were read as 0 until here.
	return tReader.IsAtEnd () ? 0 : 1;
}

// As many words as UnpackField() reads for a field with hits, the hit count included; both must
// change together.
constexpr int FIELD_WORDS = 15;
constexpr int TERM_WORDS = 4;

static const unsigned int * GetExactHits ( const unsigned int * pPacked )
{
	return pPacked + 6;
}

static const unsigned int * GetExactOrders ( const unsigned int * pPacked )
{
	// With 40 fields a mask takes (40 + 31) / 32 = 2 words, so this one starts at word 8 and the
	// fields at word 10.
	return GetExactHits ( pPacked ) + ( pPacked[5] + 31 ) / 32;
}

/// The record of a field; behind the last one stands the number of words.
static const unsigned int * SkipFields ( const unsigned int * pPacked, int iFields )
{
	const unsigned int * pField = GetExactOrders ( pPacked ) + ( pPacked[5] + 31 ) / 32;
	// Records differ in length, so they must be walked: hit counts of 2, 0 and 1 put the third
	// record 15 + 1 = 16 words behind the first.
	for ( int i = 0; i < iFields; i++ )
		pField += *pField ? FIELD_WORDS : 1;
	return pField;
}

// Returns a pointer into the row, not a copy; null also for a field without hits.
const unsigned int * vexlor_get_field_factors ( const unsigned int * pPacked, int iField )
{
	if ( !pPacked || iField < 0 || iField >= int ( pPacked[5] ) )
		return nullptr;
	const unsigned int * pField = SkipFields ( pPacked, iField );
	return pField[0] && int ( pField[1] ) == iField ? pField : nullptr;
}

const unsigned int * vexlor_get_term_factors ( const unsigned int * pPacked, int iPosition )
{
	if ( !pPacked || iPosition < 1 )
		return nullptr;
	const unsigned int * pTerm = SkipFields ( pPacked, int ( pPacked[5] ) );
	// Steps from the number of positions to the first term. Positions count from 1, so the loop
	// below passes iPosition - 1 records.
	if ( iPosition > int ( *pTerm++ ) )
		return nullptr;
	for ( int i = 1; i < iPosition; i++ )
		pTerm += *pTerm ? TERM_WORDS : 1;
	return pTerm[0] && int ( pTerm[1] ) == iPosition ? pTerm : nullptr;
}

int vexlor_get_doc_factor_int ( const unsigned int * pPacked, int iFactor )
{
	if ( !pPacked || iFactor < 1 || iFactor > 8 )
		return 0;
	if ( iFactor <= 5 )
		return int ( pPacked[iFactor] );
	// The number of positions stands behind the fields, so it takes a walk. Factors 7 and 8 give
	// just the first word of a mask; the pointer leads to the others.
	return int (
		iFactor == 6 ? *SkipFields ( pPacked, int ( pPacked[5] ) ) : *vexlor_get_doc_factor_ptr ( pPacked, iFactor ) );
}

float vexlor_get_doc_factor_float ( const unsigned int * pPacked, int iFactor )
{
	return pPacked && iFactor == 2 ? std::bit_cast<float> ( pPacked[2] ) : 0.0f;
}

const unsigned int * vexlor_get_doc_factor_ptr ( const unsigned int * pPacked, int iFactor )
{
	if ( !pPacked || ( iFactor != 7 && iFactor != 8 ) )
		return nullptr;
	return iFactor == 7 ? GetExactHits ( pPacked ) : GetExactOrders ( pPacked );
}

int vexlor_get_field_factor_int ( const unsigned int * pField, int iFactor )
{
	if ( !pField || iFactor < 1 || iFactor >= FIELD_WORDS )
		return 0;
	// Word 1 is the id, so factor 1 means the hit count in word 0; the other factors are word
	// numbers.
	return int ( pField[iFactor == 1 ? 0 : iFactor] );
}

float vexlor_get_field_factor_float ( const unsigned int * pField, int iFactor )
{
	// Takes the bits as they are, without converting the number; the 0 of a refused call becomes
	// 0.0f.
	return std::bit_cast<float> ( vexlor_get_field_factor_int ( pField, iFactor ) );
}

int vexlor_get_term_factor_int ( const unsigned int * pTerm, int iFactor )
{
	if ( !pTerm || iFactor < 1 || iFactor >= TERM_WORDS )
		return 0;
	return int ( pTerm[iFactor == 1 ? 0 : iFactor] );
}

float vexlor_get_term_factor_float ( const unsigned int * pTerm, int iFactor )
{
	return std::bit_cast<float> ( vexlor_get_term_factor_int ( pTerm, iFactor ) );
}
