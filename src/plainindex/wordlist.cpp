/*
 * Maps a dictionary file and finds words in two steps: a binary search over the checkpoints picks
 * a block, then the block is decoded entry by entry. Preread must come first, as it loads the
 * checkpoints and, for keywords, the infix blocks, and settles m_iWordsEnd, which bounds the data
 * that AcquireDict hands out. GetWord decodes blocks of ids, KeywordsBlockReader_c blocks of
 * texts. Checkpoints and infix blocks point into text buffers of the CWordlist, so their texts
 * hold only until Reset.
 */
#include "plainindex/wordlist.h"

/// Stands between the words and the infixes.
static constexpr int64_t INFIX_ENTRIES_TAG = sizeof ( "infix-entries" ) - 1;

bool CWordlist::Preread ( const CVexString & sPath, uint32_t uVersion, bool bWordDict, CVexString & sError )
{
	m_bHaveSkips = uVersion > 30;
	m_bWordDict = bWordDict;
	m_iWordsEnd = m_iDictCheckpointsOffset;
	if ( !m_tBuf.Setup ( sPath, sError ) )
		return false;

	int64_t iMeta = m_tBuf.GetLength () - m_iDictCheckpointsOffset;
	if ( bWordDict && iMeta >= int64_t ( UINT32_MAX ) )
		return vexFail ( sError, "dictionary meta overflow: meta size=%li, total size=%li, meta offset=%li",
			long ( iMeta ), long ( m_tBuf.GetLength () ), long ( m_iDictCheckpointsOffset ) );
	if ( bWordDict ? ReadKeywordCheckpoints () && ReadInfixBlocks () : ReadCheckpoints ( uVersion ) )
		return true;
	return vexFail ( sError, "%s: failed to read dictionary (unexpected eof)", sPath.scstr () );
}

void CWordlist::Reset ()
{
	m_tBuf.Reset ();
	m_dCheckpoints.Reset ( 0 );
	m_dInfixBlocks.Reset ();
	m_dWords.Reset ( 0 );
	m_dInfixWords.Reset ( 0 );
}

std::span<const uint8_t> CWordlist::GetData ( int64_t iFrom, int64_t iTo ) const
{
	// INT64_MAX as iTo thus means the end of the file.
	iTo = std::min ( iTo, m_tBuf.GetLength () );
	if ( iFrom < 0 || iFrom >= iTo )
		return {};
	return { m_tBuf.Begin () + iFrom, size_t ( iTo - iFrom ) };
}

bool CWordlist::ReadCheckpoints ( uint32_t uVersion )
{
	bool bShort = uVersion <= 10; // these have offsets of 4 bytes
	ByteCursor_c tTable ( GetData ( m_iDictCheckpointsOffset, INT64_MAX ) );
	// An entry takes 8 bytes of id and 4 or 8 of offset. The count is checked before it sizes the
	// array, and in 64 bits so that the product can't overflow.
	if ( m_iDictCheckpoints < 0 || int64_t ( m_iDictCheckpoints ) * ( bShort ? 12 : 16 ) > tTable.GetBytesLeft () )
		return false;
	m_dCheckpoints.Reset ( m_iDictCheckpoints );
	for ( CVexWordlistCheckpoint & tCheckpoint : m_dCheckpoints )
	{
		tCheckpoint.m_uWordID = tTable.GetRaw<uint64_t> ();
		tCheckpoint.m_iWordlistOffset = bShort ? tTable.GetRaw<uint32_t> () : tTable.GetRaw<int64_t> ();
	}
	return true;
}

bool CWordlist::ReadKeywordCheckpoints ()
{
	// each takes its text and 12 bytes, so the texts with their zero bytes fit into what there is
	ByteCursor_c tTable ( GetData ( m_iDictCheckpointsOffset, INT64_MAX ) );
	if ( m_iDictCheckpoints < 0 || int64_t ( m_iDictCheckpoints ) * 12 > tTable.GetBytesLeft () )
		return false;
	m_dCheckpoints.Reset ( m_iDictCheckpoints );
	m_dWords.Reset ( tTable.GetBytesLeft () );
	char * pWord = m_dWords.Begin ();
	for ( CVexWordlistCheckpoint & tCheckpoint : m_dCheckpoints )
	{
		auto dWord = tTable.GetBytes ( tTable.GetRaw<uint32_t> () );
		tCheckpoint.m_sWord = pWord;
		pWord = std::copy ( dWord.begin (), dWord.end (), pWord );
		*pWord++ = '\0';
		tCheckpoint.m_iWordlistOffset = tTable.GetRaw<int64_t> ();
		if ( tTable.IsEof () )
			return false;
	}
	return true;
}

bool CWordlist::ReadInfixBlocks ()
{
	if ( !m_iInfixCodepointBytes || !m_iInfixBlocksOffset )
		return true;
	ByteCursor_c tTable ( GetData ( m_iInfixBlocksOffset, INT64_MAX ) );
	uint32_t uBlocks = tTable.UnzipInt ();
	if ( uBlocks > uint64_t ( tTable.GetBytesLeft () ) )
		return false;
	m_dInfixBlocks.Resize ( uBlocks );
	// An entry has at least one byte each for length and offset, so the texts with their zero
	// bytes fit.
	m_dInfixWords.Reset ( tTable.GetBytesLeft () );
	char * pWord = m_dInfixWords.Begin ();
	for ( InfixBlock_t & tBlock : m_dInfixBlocks )
	{
		auto dWord = tTable.GetBytes ( tTable.UnzipInt () );
		tBlock.m_sInfix = pWord;
		pWord = std::copy ( dWord.begin (), dWord.end (), pWord );
		*pWord++ = '\0';
		tBlock.m_iOffset = tTable.UnzipInt ();
		if ( tTable.IsEof () )
			return false;
	}
	// The tag of 13 bytes lies before the first infix block, or before the checkpoints if there
	// are no blocks: a first block at 1000 ends the words at 987.
	m_iWordsEnd = ( uBlocks ? int64_t ( m_dInfixBlocks[0].m_iOffset ) : m_iDictCheckpointsOffset ) - INFIX_ENTRIES_TAG;
	return true;
}

int vexDictCmp ( const char * sA, int iA, const char * sB, int iB )
{
	return memcmp ( sA, sB, size_t ( std::min ( iA, iB ) ) );
}

int vexDictCmpStrictly ( const char * sA, int iA, const char * sB, int iB )
{
	int iResult = vexDictCmp ( sA, iA, sB, iB );
	// "car" and "card" are equal over the shorter length, and 3 - 4 = -1 then puts the shorter
	// word first.
	return iResult ? iResult : iA - iB;
}

const CVexWordlistCheckpoint * CWordlist::FindCheckpoint (
	const char * sWord, int iLength, uint64_t uWordID, bool bStarMode ) const
{
	if ( m_dCheckpoints.IsEmpty () )
		return nullptr;
	auto fnCompare = [&] ( const CVexWordlistCheckpoint & tCheckpoint, bool bPrefix )
	{
		if ( !m_bWordDict )
			return uWordID < tCheckpoint.m_uWordID ? -1 : int ( uWordID > tCheckpoint.m_uWordID );
		int iOther = int ( strlen ( tCheckpoint.m_sWord ) );
		return bPrefix ? vexDictCmp ( sWord, iLength, tCheckpoint.m_sWord, iOther )
					   : vexDictCmpStrictly ( sWord, iLength, tCheckpoint.m_sWord, iOther );
	};

	const CVexWordlistCheckpoint * pFirst = m_dCheckpoints.begin ();
	// With a star, "ca" equals a first word "cat" and the first block is kept; strictly it would
	// lie below, and the result would be null.
	if ( fnCompare ( *pFirst, bStarMode ) < 0 )
		return nullptr;
	// the last block whose first word is not above the word
	const CVexWordlistCheckpoint * pEnd = m_dCheckpoints.end ();
	// The search is strict even with a star: for "ca" among "bar", "cab" and "cat" it ends at
	// "bar", whose block may hold the first words with "ca".
	while ( pEnd - pFirst > 1 )
	{
		const CVexWordlistCheckpoint * pMiddle = pFirst + ( pEnd - pFirst ) / 2;
		if ( fnCompare ( *pMiddle, false ) < 0 )
			pEnd = pMiddle;
		else
			pFirst = pMiddle;
	}
	return pFirst;
}

std::span<const uint8_t> CWordlist::AcquireDict ( const CVexWordlistCheckpoint * pCheckpoint ) const
{
	return GetData ( pCheckpoint->m_iWordlistOffset, m_iWordsEnd );
}

bool CWordlist::GetWord ( std::span<const uint8_t> dBlock, uint64_t uWordID, CVexDictEntry & tWord ) const
{
	ByteCursor_c tBlock ( dBlock );
	uint64_t uID = 0;
	int64_t iOffset = 0;
	// Ids are stored as differences and a zero ends the block: 5 and 7 stand for the ids 5 and 12.
	// As ids ascend, the search can stop at the first greater one.
	while ( uint64_t uDelta = tBlock.UnzipOffset () )
	{
		uID += uDelta;
		if ( uID > uWordID )
			return false;
		iOffset += tBlock.UnzipOffset ();
		int iDocs = int ( tBlock.UnzipInt () );
		int iHits = int ( tBlock.UnzipInt () );
		// Stored only for words with enough documents, and read even for words passed over, since
		// the next entry starts behind it.
		int64_t iSkiplist = m_bHaveSkips && iDocs > VEX_SKIPLIST_BLOCK ? int64_t ( tBlock.UnzipOffset () ) : 0;
		if ( uID != uWordID )
			continue;

		tWord.m_iDocs = iDocs;
		tWord.m_iHits = iHits;
		tWord.m_iDoclistOffset = iOffset;
		tWord.m_iSkiplistOffset = iSkiplist;
		// doclists lie in the order of words: the next one's distance is the length of this one
		tBlock.UnzipOffset ();
		tWord.m_iDoclistHint = int ( std::min<uint64_t> ( tBlock.UnzipOffset (), INT_MAX ) );
		return true;
	}
	return false;
}

KeywordsBlockReader_c::KeywordsBlockReader_c ( std::span<const uint8_t> dBlock, bool bSkips ) : m_bHaveSkips ( bSkips )
{
	// The inherited pointer refers to this object's own buffer, so a plain copy would point into
	// the reader it came from.
	m_sKeyword = m_sWord;
	Reset ( dBlock );
}

void KeywordsBlockReader_c::Reset ( std::span<const uint8_t> dBlock )
{
	m_tBlock = ByteCursor_c ( dBlock );
	m_iLength = 0;
	m_sWord[0] = '\0';
}

bool KeywordsBlockReader_c::UnpackWord ()
{
	// the length of the new end, then that of what the previous word lends
	int iNew = m_tBlock.GetByte ();
	if ( !iNew )
	{
		Reset ( {} );
		return false;
	}
	int iShared;
	if ( iNew & 0x80 )
	{
		// One byte packs both lengths: 0xA3 gives 3 shared and 2 + 1 = 3 new bytes, so "carpet"
		// after "card" stores only "pet".
		iShared = iNew & 15;
		iNew = ( iNew >> 4 & 7 ) + 1;
	}
	else
		iShared = m_tBlock.GetByte ();
	auto dNew = m_tBlock.GetBytes ( uint64_t ( iNew ) );
	// Checked before the copy: the previous word must be as long as what it lends, and the new one
	// must leave room for its zero byte. The first word of a block can share nothing, as Reset
	// sets the length to 0.
	if ( iShared > m_iLength || iShared + iNew >= VEX_KEYWORD_BUFFER || m_tBlock.IsEof () )
	{
		Reset ( {} );
		return false;
	}
	*std::copy ( dNew.begin (), dNew.end (), m_sWord + iShared ) = '\0';
	m_iLength = iShared + iNew;

	m_iDoclistOffset = int64_t ( m_tBlock.UnzipOffset () );
	m_iDocs = int ( m_tBlock.UnzipInt () );
	m_iHits = int ( m_tBlock.UnzipInt () );
	// The hint byte is there only from VEX_HINT_DOCS documents on; below that the hint is 8 for
	// each document.
	uint8_t uHint = m_iDocs >= VEX_HINT_DOCS ? m_tBlock.GetByte () : 0;
	// a word without hitlists has a count beyond all others, and any length
	m_iDoclistHint = m_iDocs >= 0 && m_iDocs < VEX_HINT_DOCS
						 ? 8 * m_iDocs
						 : int ( vexDoclistHintUnpack ( uint32_t ( m_iDocs ), uHint ) );
	m_iSkiplistOffset = m_bHaveSkips && m_iDocs > VEX_SKIPLIST_BLOCK ? m_tBlock.UnzipInt () : 0;
	return !m_tBlock.IsEof ();
}
