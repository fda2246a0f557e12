/*
 * Scans the dictionary on its own, ahead of the merge, and prefetches lists. Each call works on
 * one slot of a ring: it decodes the first posting of the word stored there eight calls ago to
 * fetch its hits, then stores a new word.
 */
#include "plainindex/merge/lists_ahead.h"

/// False for a place that no list has.
static bool Fetch ( VecTraits_T<const uint8_t> dFile, int64_t iPlace )
{
	if ( iPlace <= 0 || iPlace >= dFile.GetLength () )
		return false;
	__builtin_prefetch ( dFile.Begin () + iPlace );
	return true;
}

ListsAhead_c::ListsAhead_c ( const CWordlist & tWordlist, EVexHitless eHitless,
	std::unique_ptr<DiskIndexQwordTraits_c> pQword, VecTraits_T<const uint8_t> dDoclists,
	VecTraits_T<const uint8_t> dHitlists )
	: m_pQword ( std::move ( pQword ) ), m_dDoclists ( dDoclists ), m_dHitlists ( dHitlists )
{
	m_tDictReader.SetMapping ( tWordlist.GetBuffer (), "" ); // who reads the words themselves tells of errors
	m_tScanner.emplace ( m_tDictReader, tWordlist, eHitless );
	// Eight calls fill the ring, eight more fetch the hits of those words; doclists are then 16
	// words ahead.
	for ( int i = 0; i < 2 * WORDS; i++ )
		NextWord ();
}

void ListsAhead_c::NextWord ()
{
	int64_t & iPlace = m_dPlaces[m_iNext];
	m_iNext = ( m_iNext + 1 ) % WORDS;
	if ( iPlace )
	{
		m_pQword->ResetDecoderState ();
		m_pQword->m_rdDoclist.SeekTo ( iPlace, 0 );
		m_pQword->GetNextDoc ( nullptr );
		Fetch ( m_dHitlists, m_pQword->m_iHitlistPos );
	}
	DictScanner_c::Result_e eResult;
	do
		eResult = m_tScanner->Next ();
	while ( eResult == DictScanner_c::BLOCK_END );
	iPlace = m_tScanner->m_tWord.m_iDoclistOffset;
	// Zero keeps the next round from decoding this slot.
	if ( eResult != DictScanner_c::WORD || !Fetch ( m_dDoclists, iPlace ) )
		iPlace = 0;
}
