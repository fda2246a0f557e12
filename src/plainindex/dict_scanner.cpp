/*
 * Decodes a dictionary file entry by entry into one record that is reused. A keyword shares its
 * beginning with the text before it, and in a dictionary of word IDs the IDs and doclist offsets
 * are running sums until a zero delta ends the block, so the entries have to be read in order from
 * the first.
 */
#include "plainindex/dict_scanner.h"

DictScanner_c::DictScanner_c ( CVexReader & tReader, const CWordlist & tWordlist, EVexHitless eHitless )
	: m_tReader ( tReader ), m_iEnd ( tWordlist.GetWordsEnd () ), m_bWordDict ( tWordlist.IsWordDict () ),
	  m_bSkips ( tWordlist.HasSkiplists () ), m_bSomeHitless ( eHitless == VEX_HITLESS_SOME )
{
	m_tReader.SeekTo ( 1, 0 );
}

void DictScanner_c::ReadKeyword ( uint8_t uFirst )
{
	// One byte can hold both lengths: 0xA3 means 2 + 1 = 3 new bytes after 3 shared ones. Without
	// the top bit a second byte gives the shared length.
	const bool bShort = ( uFirst & 0x80 ) != 0;
	m_tWord.m_iNew = bShort ? ( uFirst >> 4 & 7 ) + 1 : uFirst;
	m_tWord.m_iShared = bShort ? uFirst & 15 : m_tReader.GetByte ();
	m_tWord.m_bWrongDelta =
		m_tWord.m_iShared > m_tWord.m_iWordLen || m_tWord.m_iShared + m_tWord.m_iNew > VEX_KEYWORD_BUFFER - 2;
	if ( m_tWord.m_bWrongDelta )
	{
		// Passing over the new bytes keeps the reader in step with the fields that follow.
		m_tReader.SkipBytes ( m_tWord.m_iNew );
		return;
	}
	m_tReader.GetBytes ( m_tWord.m_sWord + m_tWord.m_iShared, m_tWord.m_iNew );
	m_tWord.m_iWordLen = m_tWord.m_iShared + m_tWord.m_iNew;
	m_tWord.m_sWord[m_tWord.m_iWordLen] = '\0';
}

DictScanner_c::Result_e DictScanner_c::Next ()
{
	m_tWord.m_iPos = m_tReader.GetPos ();
	if ( m_tWord.m_iPos >= m_iEnd )
		return END;
	const uint8_t uFirst = m_bWordDict ? m_tReader.GetByte () : 0;
	const uint64_t uDelta = m_bWordDict ? uFirst : m_tReader.UnzipOffset ();
	if ( m_tReader.IsEof () || m_tReader.IsError () )
		return CUT;
	if ( !uDelta )
	{
		m_tReader.UnzipOffset ();
		m_tWord.m_uWordID = 0;
		m_tWord.m_iDoclistOffset = 0;
		return BLOCK_END;
	}

	if ( m_bWordDict )
	{
		ReadKeyword ( uFirst );
		m_tWord.m_iDoclistOffset = 0;
	}
	else
		m_tWord.m_uWordID += uDelta;
	m_tWord.m_iDoclistOffset += m_tReader.UnzipOffset (); // unsigned, since damaged ones may wrap
	m_tWord.m_iDocs = int ( m_tReader.UnzipInt () );
	m_tWord.m_iHits = int ( m_tReader.UnzipInt () );
	// The mark is still in the count here, so a marked word is negative and is read without a hint
	// byte.
	if ( m_bWordDict && m_tWord.m_iDocs >= VEX_HINT_DOCS )
		m_tReader.GetByte ();
	m_tWord.m_bHitless = m_bSomeHitless && m_tWord.m_iDocs < 0;
	if ( m_tWord.m_bHitless )
		m_tWord.m_iDocs &= INT32_MAX;
	m_tWord.m_iSkiplistOffset = m_bSkips && !m_tWord.m_bHitless && m_tWord.m_iDocs > VEX_SKIPLIST_BLOCK
									? int64_t ( m_tReader.UnzipOffset () )
									: 0;
	return m_tReader.IsEof () || m_tReader.IsError () ? CUT : WORD;
}
