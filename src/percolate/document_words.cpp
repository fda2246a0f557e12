/*
 * Turns the words of a segment into sets of documents, and into bit maps that answer faster but
 * may say yes wrongly. SegmentWords_t lists the terms of each block of 64 rows with a mask of the
 * rows, and DocumentWords_c makes a hash and a KeyMap_c of such a list. For wildcards the words
 * are read twice, since the map of their parts needs its size first.
 */
#include "percolate/document_words.h"

#include "rt/segment_codecs.h"

#include <algorithm>
#include <bit>

/// Of longer parts only the beginning counts.
static constexpr size_t PART_BYTES = 6;

uint32_t KeyMap_c::PartKey ( std::string_view sPart )
{
	// Cut as in AddParts(), or the key of a longer part would never be found.
	sPart = sPart.substr ( 0, PART_BYTES );
	return GetHighBits ( vexFNV64 ( sPart.data (), int64_t ( sPart.size () ), VEX_FNV64_SEED ) ) & ~1u;
}

void KeyMap_c::AddParts ( std::string_view sWord )
{
	// "abc" gives a, ab, abc, b, bc and c. FNV goes byte by byte, so each step yields the hash
	// that PartKey() takes of the whole part.
	for ( ; !sWord.empty (); sWord.remove_prefix ( 1 ) )
	{
		uint64_t uHash = VEX_FNV64_SEED;
		for ( char c : sWord.substr ( 0, PART_BYTES ) )
		{
			uHash = vexFNV64 ( &c, 1, uHash );
			Add ( GetHighBits ( uHash ) & ~1u );
		}
	}
}

KeyMap_c::KeyMap_c ( int64_t iKeys )
{
	// 64 bits a key let one query in a thousand pass that needs two other words
	const int iMapBits = std::clamp ( int ( std::bit_width ( uint64_t ( iKeys ) * 64 ) ), 6, 24 );
	// 100 keys ask for 6400 bits and get 8192, with a shift of 19; no keys still get 64.
	m_iShift = 32 - iMapBits;
	m_dBits.Resize ( ( 1 << iMapBits ) / 64 );
	m_dBits.Fill ( 0 );
	Add ( 0 );
}

DocumentWords_c::DocumentWords_c ( int iDocuments, VecTraits_T<const Term_t> dTerms )
	: m_iDocuments ( iDocuments ), m_hTerms ( int ( dTerms.GetLength () ) * 2 ), m_tKeys ( dTerms.GetLength () )
{
	for ( const Term_t & tTerm : dTerms )
	{
		m_hTerms.Acquire ( int64_t ( tTerm.m_uTerm ) ) |= tTerm.m_uDocuments;
		m_tKeys.Add ( KeyMap_c::TermKey ( tTerm.m_uTerm ) );
	}
}

static int64_t CountWords ( const RtSegment_t & tSegment, int iCheckpointStep )
{
	RtWordReader_t tReader ( *tSegment.m_pStreams, true, iCheckpointStep );
	int64_t iWords = 0;
	while ( tReader.UnzipWord () )
		iWords++;
	return iWords;
}

SegmentWords_t::SegmentWords_t ( const RtSegment_t & tSegment, int iCheckpointStep, bool bParts )
	: m_tParts ( bParts ? CountWords ( tSegment, iCheckpointStep ) * 16 : 0 )
{
	constexpr int BLOCK = DocumentWords_c::MAX_DOCUMENTS;
	const RowTable_c tRows = tSegment.m_pRows->GetTable ();
	const int iDocuments = tSegment.m_pRows->m_iRowCount;
	std::vector<vex::Vector_T<DocumentWords_c::Term_t>> dBlocks ( size_t ( iDocuments + BLOCK - 1 ) / BLOCK );
	RtWordReader_t tReader ( *tSegment.m_pStreams, true, iCheckpointStep );
	while ( const RtWord_t * pWord = tReader.UnzipWord () )
	{
		if ( bParts )
			m_tParts.AddParts ( pWord->GetText () );
		const uint64_t uTerm = vexHashTerm ( pWord->GetText () );
		int iLastBlock = -1;
		RtDocReader_t tDocs ( *tSegment.m_pStreams, *pWord );
		while ( const RtDoc_t * pDoc = tDocs.UnzipDoc () )
		{
			const int iRow = iDocuments > 1 ? int ( tRows.FindNumber ( pDoc->m_uDocumentId ) ) : 0;
			vex::Vector_T<DocumentWords_c::Term_t> & dTerms = dBlocks[size_t ( iRow / BLOCK )];
			// One entry for a word in each block: rows 3, 70 and 71 give bit 3 in the first and
			// bits 6 and 7 in the second. Should rows jump back to a block, the term comes twice
			// there, which DocumentWords_c joins.
			if ( std::exchange ( iLastBlock, iRow / BLOCK ) != iRow / BLOCK )
				dTerms.Add ( { uTerm, 0 } );
			dTerms.Last ().m_uDocuments |= uint64_t ( 1 ) << iRow % BLOCK;
		}
	}
	m_dBlocks.reserve ( dBlocks.size () );
	// The last block may be smaller: 130 documents make 64, 64 and 2.
	for ( const auto & dTerms : dBlocks )
		m_dBlocks.emplace_back ( std::min ( iDocuments - int ( m_dBlocks.size () ) * BLOCK, BLOCK ), dTerms );
}
