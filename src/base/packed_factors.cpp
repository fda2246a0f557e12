// Ranking factors as plugins read them. The packed form is a row of 32-bit words whose first one is its length in
// bytes.

#include "base/vexlorudf.h"

#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace
{
constexpr int MAX_FIELDS = 256;
constexpr int MAX_QPOS = 2048;

/// Reads no word behind the stated length; what is missing is 0.
class WordReader_c
{
public:
	// The length is in bytes and counts its own word, so reading starts at word 1. A length of 10
	// gives two words; the odd bytes are ignored.
	explicit WordReader_c ( const uint32_t * pWords )
		: m_pWords ( pWords ), m_uCount ( pWords[0] / sizeof ( uint32_t ) )
	{
	}
	// The position moves on even behind the end. A row that is too short therefore yields zeros at
	// first and is found out by IsAtEnd() later.
	uint32_t GetWord ()
	{
		const uint32_t uPos = m_uPos++;
		return uPos < m_uCount ? m_pWords[uPos] : 0;
	}
	int GetInt () { return int ( GetWord () ); }
	float GetFloat () { return std::bit_cast<float> ( GetWord () ); }
	// Equality is meant: a short row has gone past the count, and one with words left over has not
	// reached it.
	bool IsAtEnd () const { return m_uPos == m_uCount; }
	bool HasLeft ( uint64_t uWords ) const { return m_uPos + uWords <= m_uCount; }

private:
	const uint32_t * m_pWords;
	uint64_t m_uCount;
	uint64_t m_uPos = 1;
};
} // namespace

// Has to come before vexlor_factors_unpack(), which refuses a struct whose fields or terms are
// already set.
int vexlor_factors_init ( vexlor_factors_t * pFactors )
{
	if ( !pFactors )
		return 1;
	*pFactors = {};
	return 0;
}

// Also takes a struct that was only initialised or unpacked in part, since delete[] ignores null.
// The pointers keep their old values, so initialise the struct again before using it further.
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
	// A field without hits is packed as this single 0. Its other members stay zero from the
	// allocation, except the id that the caller has set.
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

// Returns 0 for success. After a failure the arrays made so far stay in pFactors, so the caller
// has to run vexlor_factors_deinit() in that case too.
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
	// Checked before the masks are read, as they have room for MAX_FIELDS bits and no more.
	if ( iFields < 0 || iFields > MAX_FIELDS )
		return 1;

	uint32_t dExactHit[MAX_FIELDS / 32] = {};
	uint32_t dExactOrder[MAX_FIELDS / 32] = {};
	// The whole mask of exact hits comes first, then that of exact order. Each takes one word for
	// every 32 fields begun: 33 fields need two words.
	for ( uint32_t * pMask : { dExactHit, dExactOrder } )
		for ( int i = 0; i < ( iFields + 31 ) / 32; i++ )
			pMask[i] = tReader.GetWord ();
	if ( iFields )
		pFactors->fields = new vexlor_field_factors_t[std::size_t ( iFields )]();
	for ( int i = 0; i < iFields; i++ )
	{
		vexlor_field_factors_t & tField = pFactors->fields[i];
		tField.id = i;
		UnpackField ( tReader, tField );
		if ( !tField.hit_count )
			continue;
		// Field 37 is bit 5 of word 1. The shift binds tighter than the &, so one bit is left.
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
	// There is one row of counts more than there are query positions: 3 positions and 2 fields
	// give 8. With both limits checked above, the product fits into 32 bits. The words must really
	// be there before memory is taken for them.
	if ( uCounts != uint32_t ( iQpos + 1 ) * uint32_t ( iFields ) || !tReader.HasLeft ( uCounts ) )
		return 1;
	pFactors->per_field_tf = new int[uCounts];
	for ( uint32_t i = 0; i < uCounts; i++ )
		pFactors->per_field_tf[i] = tReader.GetInt ();
	return tReader.IsAtEnd () ? 0 : 1;
}
