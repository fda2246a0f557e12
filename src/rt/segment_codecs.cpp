/*
 * Packs the words of a segment into its word stream and finds them there again; it also walks the
 * rows that are not killed. Words must come in ascending order, since each is stored as its
 * difference from the one before. At a checkpoint the differences start over, so FindWord() can
 * pick a block by binary search and unpack only from there. Writer and reader count words alike
 * and must start over at the same ones.
 */
#include "rt/segment_codecs.h"

#include "base/attr_types.h"

#include <algorithm>

void RtWordWriter_t::ZipWord ( const RtWord_t & tWord )
{
	VexTightVector_T<uint8_t> & dWords = m_tStreams.m_dWordStream;
	if ( ++m_iWords == m_iStep )
	{
		RtWordCheckpoint_t & tCheckpoint = m_tStreams.m_dCheckpointList.Add ();
		tCheckpoint.m_uWordKey = tWord.m_uWordKey;
		tCheckpoint.m_iWordPos = int ( dWords.GetLength () );
		if ( m_bKeywords )
		{
			vex::Vector_T<uint8_t> & dTexts = m_tStreams.m_dCheckpointText;
			tCheckpoint.m_uWordKey = uint64_t ( dTexts.GetLength () );
			int iLength = tWord.m_sWord[0];
			uint8_t * pText = dTexts.AddN ( iLength + 1 );
			memcpy ( pText, tWord.m_sWord + 1, size_t ( iLength ) );
			pText[iLength] = 0;
		}
		m_iWords = 1;
		// With nothing to differ from, the word is stored whole, and reading can begin at it.
		m_uLastKey = 0;
		m_uLastDoclist = 0;
		m_sLast[0] = 0;
	}
	if ( m_bKeywords )
		ZipText ( tWord.m_sWord );
	else
		vexZipLow ( dWords, tWord.m_uWordKey - m_uLastKey );
	vexZipLow ( dWords, tWord.m_uDocCount );
	vexZipLow ( dWords, tWord.m_uHitCount );
	vexZipLow ( dWords, tWord.m_uDoclistPos - m_uLastDoclist );
	m_uLastKey = tWord.m_uWordKey;
	m_uLastDoclist = tWord.m_uDoclistPos;
}

void RtWordWriter_t::ZipText ( const uint8_t * sWord )
{
	VexTightVector_T<uint8_t> & dWords = m_tStreams.m_dWordStream;
	const int iLength = sWord[0];
	const int iMost = std::min<int> ( iLength, m_sLast[0] );
	int iShared = 0;
	while ( iShared < iMost && sWord[iShared + 1] == m_sLast[iShared + 1] )
		iShared++;
	const int iAdded = iLength - iShared;
	// After "index", "indent" shares 4 bytes and adds 2, which makes the single byte 0x94. The
	// longer form has its high bit clear, so it needs fewer than 128 added bytes; both need at
	// least one, which ascending words without duplicates ensure.
	if ( iShared <= 15 && iAdded <= 8 )
		dWords.Add ( uint8_t ( 0x80 + ( iAdded - 1 ) * 16 + iShared ) );
	else
	{
		dWords.Add ( uint8_t ( iAdded ) );
		dWords.Add ( uint8_t ( iShared ) );
	}
	memcpy ( dWords.AddN ( iAdded ), sWord + 1 + iShared, size_t ( iAdded ) );
	memcpy ( m_sLast, sWord, size_t ( iLength ) + 1 );
}

// Returns how many checkpoints are not behind the word, which is the number of its block: with
// checkpoints at "dog" and "mouse", "cat" is in block 0, "dog" in 1 and "zebra" in 2.
int RtWordReader_t::FindBlock ( std::string_view sWord, uint64_t uWordID ) const
{
	const vex::Vector_T<RtWordCheckpoint_t> & dBlocks = m_tStreams.m_dCheckpointList;
	auto fnBehind = [&] ( uint64_t uID, const RtWordCheckpoint_t & tBlock )
	{
		if ( !m_bKeywords )
			return uID < tBlock.m_uWordKey;
		// most differ at once, so their length is not worth a look
		const uint8_t * pFirst = m_tStreams.m_dCheckpointText.Begin () + tBlock.m_uWordKey;
		for ( char cByte : sWord )
			if ( const uint8_t uFirst = *pFirst++; uFirst != uint8_t ( cByte ) )
				return uint8_t ( cByte ) < uFirst;
		// The sought word is used up: it comes before a longer text that begins with it, but not
		// before an equal one.
		return *pFirst != 0;
	};
	return int ( std::upper_bound ( dBlocks.begin (), dBlocks.end (), uWordID, fnBehind ) - dBlocks.begin () );
}

inline bool RtWordReader_t::UnzipParts ( int & iShared, std::string_view & sAdded )
{
	int iAdded = *m_pData++;
	iShared = iAdded & 15;
	if ( iAdded & 0x80 )
		iAdded = ( iAdded - 0x80 ) / 16 + 1;
	else
		iShared = m_pData < m_pEnd ? *m_pData++ : 0;
	// A word that runs past the stream, or wouldn't fit a length of one byte, ends the reading for
	// good, as no later word could be told from the bytes.
	if ( iAdded > m_pEnd - m_pData || iShared + iAdded > 255 )
	{
		m_pData = m_pEnd;
		return false;
	}
	sAdded = { reinterpret_cast<const char *> ( m_pData ), size_t ( iAdded ) };
	m_pData += iAdded;
	return true;
}

const RtWord_t * RtWordReader_t::FindWord ( std::string_view sWord, uint64_t uWordID )
{
	if ( m_bKeywords ? sWord.empty () : !uWordID )
		return nullptr;
	SetBlock ( FindBlock ( sWord, uWordID ) );
	if ( !m_bKeywords )
	{
		while ( const RtWord_t * pWord = UnzipWord () )
			if ( pWord->m_uWordKey >= uWordID )
				return pWord->m_uWordKey == uWordID ? pWord : nullptr;
		return nullptr;
	}

	// Of most words their first byte is enough: one that shares more with the last word than the sought one does comes
	// before it, too.
	size_t uCommon = 0; // of the last word and the sought one
	// Sought "dot" among "do", "dog", "dogma", "dot": after "do" and "dog" uCommon is 2; "dogma"
	// shares 3 bytes with "dog" and is passed over unseen; "dot" shares 2, and its "t" completes
	// the match.
	while ( m_pData < m_pEnd )
	{
		int iShared;
		std::string_view sAdded;
		if ( !UnzipParts ( iShared, sAdded ) )
			return nullptr;
		// Even words that are passed over need this: positions of document lists are differences,
		// too.
		UnzipNumbers ();
		if ( size_t ( iShared ) > uCommon )
			continue;
		const std::string_view sRest = sWord.substr ( size_t ( iShared ) );
		const auto [pAdded, pRest] = std::mismatch ( sAdded.begin (), sAdded.end (), sRest.begin (), sRest.end () );
		// A word that goes on behind the sought one is greater, so the sought one is missing. On a
		// match the text of m_tWord is not unpacked here.
		if ( pRest == sRest.end () )
			return pAdded == sAdded.end () ? &m_tWord : nullptr;
		if ( pAdded != sAdded.end () && uint8_t ( *pAdded ) > uint8_t ( *pRest ) )
			return nullptr;
		uCommon = size_t ( pRest - sWord.begin () );
	}
	return nullptr;
}

const RtWord_t * RtWordReader_t::UnzipWord ()
{
	if ( m_pData >= m_pEnd )
		return nullptr;
	if ( m_bAtCheckpoint )
		m_bAtCheckpoint = false;
	else if ( ++m_iWords == m_iStep )
	{
		m_iWords = 1;
		m_iBlock++;
		m_tWord.m_uWordKey = 0;
		m_tWord.m_uDoclistPos = 0;
		m_sWord[0] = 0;
	}
	if ( !m_bKeywords )
		m_tWord.m_uWordKey += vexUnzipLow ( m_pData, m_pEnd );
	else if ( !UnzipText () )
		return nullptr;
	UnzipNumbers ();
	return &m_tWord;
}

bool RtWordReader_t::UnzipText ()
{
	int iShared;
	std::string_view sAdded;
	if ( !UnzipParts ( iShared, sAdded ) )
		return false;
	// The first iShared bytes are still there from the last word, so no word of a block may be
	// left out on this path.
	memcpy ( m_sWord + 1 + iShared, sAdded.data (), sAdded.size () );
	m_sWord[0] = uint8_t ( size_t ( iShared ) + sAdded.size () );
	m_sWord[1 + m_sWord[0]] = 0;
	m_tWord.m_sWord = m_sWord;
	return true;
}

const uint32_t * RtRowIterator_t::GetNextAliveRow ()
{
	while ( m_iRow < m_tRows.m_iRowCount )
	{
		const uint32_t * pRow = m_tRows.GetRow ( m_iRow++ );
		const uint64_t uID = vexRowDocid ( pRow );
		// Rows and killed ids both ascend, so one pass over each will do: with rows 3, 5, 8 and
		// killed 4, 5, row 3 is returned, 4 is passed, 5 is left out and 8 is returned.
		while ( m_pKilled != m_pKilledEnd && *m_pKilled < uID )
			m_pKilled++;
		if ( m_pKilled == m_pKilledEnd || *m_pKilled != uID )
			return pRow;
	}
	return nullptr;
}
