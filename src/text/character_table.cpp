/*
 * Keeps the entries in chunks of 256 codes, where a null chunk reads as separators throughout. A
 * table either owns its chunks in one block or reads those of another table, and AddChunks turns
 * the second state into the first before an entry is written. Whoever changes entries calls
 * FindPlainAscii afterwards, so that the ASCII shortcut agrees with them.
 */
#include "text/character_table.h"

#include "base/checksum.h"

#include <cstring>

void CVexLowercaser::FindPlainAscii ()
{
	uint8_t dFolded[128];
	for ( int i = 0; i < 128; i++ )
	{
		int iEntry = ToLower ( i );
		// the ends of sentences are told by what a character is folded to
		bool bPlain = iEntry >= 0x20 && iEntry < 0x80 && iEntry != '.' && iEntry != '?' && iEntry != '!';
		// Any flag lifts an entry above 0x7F, so a flagged character gets 0 here, as the ends of
		// sentences do.
		dFolded[i] = !iEntry ? PlainAscii_c::SEPARATOR : bPlain ? uint8_t ( iEntry ) : 0;
	}
	m_tPlainAscii.Set ( dFolded );
}

void CVexLowercaser::Reset ()
{
	delete[] m_pData;
	m_iChunks = 1;
	m_pData = new uint32_t[CHUNK_SIZE]();
	memset ( m_pChunk, 0, sizeof ( m_pChunk ) );
	m_pChunk[0] = m_pData;
	FindPlainAscii ();
}

void CVexLowercaser::SetRemap ( const CVexLowercaser * pOther )
{
	if ( !pOther )
		return;
	ShareRemap ( *pOther );
	AddChunks ( {} );
}

void CVexLowercaser::ShareRemap ( const CVexLowercaser & tOther )
{
	// The own block goes first, so tOther must be a different table.
	delete[] m_pData;
	m_pData = nullptr;
	m_iChunks = 0;
	memcpy ( m_pChunk, tOther.m_pChunk, sizeof ( m_pChunk ) );
	m_tPlainAscii = tOther.m_tPlainAscii;
}

/// Owns all present chunks and the needed ones from now on. They lie in their order, so that equal tables hash alike.
void CVexLowercaser::AddChunks ( const bool ( &dNeeded )[CHUNK_COUNT] )
{
	int iChunks = 0;
	for ( int i = 0; i < CHUNK_COUNT; i++ )
		iChunks += dNeeded[i] || m_pChunk[i];
	// Present chunks count too, so an equal number means that none is missing and that the block
	// is owned already, or that there are no chunks. A sharing table has m_iChunks at 0 and goes
	// on to copy.
	if ( iChunks == m_iChunks )
		return;

	uint32_t * pData = new uint32_t[iChunks * CHUNK_SIZE]();
	uint32_t * pNext = pData;
	for ( int i = 0; i < CHUNK_COUNT; i++ )
	{
		if ( !dNeeded[i] && !m_pChunk[i] )
			continue;
		if ( m_pChunk[i] )
			memcpy ( pNext, m_pChunk[i], CHUNK_SIZE * sizeof ( uint32_t ) );
		m_pChunk[i] = pNext;
		pNext += CHUNK_SIZE;
	}
	// Freed only now, since the chunks copied above may lie in it.
	delete[] m_pData;
	m_pData = pData;
	m_iChunks = iChunks;
}

void CVexLowercaser::AddRemaps ( const vex::Vector_T<CVexRemapRange> & dRemaps, uint32_t uFlags )
{
	if ( dRemaps.IsEmpty () )
		return;

	bool dNeeded[CHUNK_COUNT] = {};
	// Codes must be below MAX_CODE to stay inside dNeeded. U+410..U+42F needs chunk 4 alone.
	for ( const CVexRemapRange & tRemap : dRemaps )
		for ( int i = tRemap.m_iStart >> CHUNK_BITS; i <= tRemap.m_iEnd >> CHUNK_BITS; i++ )
			dNeeded[i] = true;
	AddChunks ( dNeeded );

	for ( const CVexRemapRange & tRemap : dRemaps )
		for ( int iCode = tRemap.m_iStart; iCode <= tRemap.m_iEnd; iCode++ )
		{
			uint32_t & uEntry = m_pChunk[iCode >> CHUNK_BITS][iCode & ( CHUNK_SIZE - 1 )];
			// For 'C' in A..Z->a..z this is 0x61 + 0x43 - 0x41 = 0x63, 'c'.
			uEntry = Remap ( uEntry, tRemap.m_iRemapStart + iCode - tRemap.m_iStart, uFlags );
		}
	FindPlainAscii ();
}

// Remap makes a character dual only if it has a folded code by now, so word characters must be
// added before the specials.
void CVexLowercaser::AddSpecials ( const char * sSpecials )
{
	vex::Vector_T<CVexRemapRange> dRemaps;
	for ( ; *sSpecials; sSpecials++ )
		dRemaps.Add ( { *sSpecials, *sSpecials, *sSpecials } );
	AddRemaps ( dRemaps, FLAG_CODEPOINT_SPECIAL );
}

uint64_t CVexLowercaser::GetFNV () const
{
	return vexFNV64 ( m_pData, int64_t ( m_iChunks ) * CHUNK_SIZE * int64_t ( sizeof ( uint32_t ) ), VEX_FNV64_SEED );
}

int CVexLowercaser::GetMaxCodepointLength () const
{
	uint32_t uMax = 0;
	for ( const uint32_t * pChunk : m_pChunk )
		if ( pChunk )
			for ( int i = 0; i < CHUNK_SIZE; i++ )
				uMax = std::max ( uMax, pChunk[i] & FLAG_CODEPOINT_MASK );
	return uMax < 0x80 ? 1 : uMax < 0x800 ? 2 : 3;
}
