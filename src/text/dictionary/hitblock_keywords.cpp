/*
 * Keeps the distinct words of a block of hits and turns each into a number that sorts nearly by
 * CRC-32. GetID() looks in an open table by the lower part of the id, copies new texts into a pool
 * and notes words touched by a collision as exceptions. Once the hits are sorted by id, Patch()
 * uses these exceptions to bring them into their final order. Ids and texts hold until Reset(),
 * which empties all three but keeps their memory for the next block.
 */
#include "text/dictionary/hitblock_keywords.h"

#include "base/log.h"
#include "base/mapped_memory.h"

#include <algorithm>
#include <cstring>

// Must be a power of two: GetSlot() masks with the length less one, and Grow() only doubles.
static constexpr int FIRST_SLOTS = 1 << 16;
/// What a word beside its text counts towards the memory of a block.
static constexpr int ENTRY_MEMORY = 24;
static constexpr int ENTRY_CHUNK = 1 << 16;

const uint8_t * CVexTextPool::Add ( const uint8_t * pText, int iLength )
{
	// A text with its zero byte must fit into one piece, so iLength has to be below CHUNK. The
	// rest of the old piece stays unused.
	if ( NeedsChunk ( iLength ) )
	{
		// After a Reset() the earlier pieces are used again before a new one is allocated. Pieces
		// never move, so texts handed out stay where they are.
		if ( m_iChunks == m_dChunks.GetLength () )
			m_dChunks.Add ( std::unique_ptr<uint8_t[]> ( new uint8_t[CHUNK] ) );
		m_pNext = m_dChunks[m_iChunks++].get ();
		m_iLeft = CHUNK;
	}
	uint8_t * pCopy = m_pNext;
	memcpy ( pCopy, pText, iLength );
	pCopy[iLength] = '\0';
	m_pNext += iLength + 1;
	m_iLeft -= iLength + 1;
	return pCopy;
}

void CVexTextPool::Reset ()
{
	// With nothing left, even an empty text asks for a piece, so the null pointer is never written
	// to.
	m_iChunks = m_iLeft = 0;
	m_pNext = nullptr;
}

HitblockKeywords_c::HitblockKeywords_c ()
{
	Reset ();
}

void HitblockKeywords_c::Reset ()
{
	// A table that has grown keeps its size for the next block.
	SetSlots ( std::max<int64_t> ( m_dSlots.GetLength (), FIRST_SLOTS ) );
	m_iUsed = 0;
	m_dExceptions.Resize ( 0 );
	m_tTexts.Reset ();
}

int HitblockKeywords_c::GetMemUse () const
{
	// counted in the steps in which it grows: they decide when a block is written out
	int64_t iEntryChunks = ( m_iUsed + ENTRY_CHUNK - 1 ) / ENTRY_CHUNK;
	// One word already counts as a full step: 65536 * 24 bytes, and 1 << 20 for the first piece of
	// text, 2621440 together. Word 65537 adds the next step.
	return int ( iEntryChunks * ENTRY_CHUNK * ENTRY_MEMORY + m_tTexts.GetMemUse () );
}

/// The slot of the lower part of the id, or the free one where it belongs.
inline HitblockKeywords_c::Slot_t * HitblockKeywords_c::Find ( uint64_t uID ) const
{
	int64_t i = GetSlot ( uID );
	// The xor leaves zero in the lower part if both ids agree there; the upper part doesn't
	// matter. The walk wraps at the end of the table and stops because Insert() keeps a quarter of
	// the slots free.
	while ( m_dSlots[i].m_sWord && BlockWordID_t::GetCrcID ( m_dSlots[i].m_uID ^ uID ) )
		i = GetSlot ( uint64_t ( i ) + 1 );
	return &m_dSlots[i];
}

void HitblockKeywords_c::SetSlots ( int64_t iSlots )
{
	m_dSlots.Resize ( iSlots );
	vexAdviseHugePages ( m_dSlots.Begin (), m_dSlots.GetLengthBytes () );
	memset ( m_dSlots.Begin (), 0, m_dSlots.GetLengthBytes () );
}

void HitblockKeywords_c::Grow ()
{
	vex::Vector_T<Slot_t> dOld;
	dOld.SwapData ( m_dSlots );
	// The new table must be zeroed before Find() looks for free slots in it.
	SetSlots ( dOld.GetLength () * 2 );
	for ( const Slot_t & tSlot : dOld )
		if ( tSlot.m_sWord )
			*Find ( tSlot.m_uID ) = tSlot;
}

uint64_t HitblockKeywords_c::Insert ( Slot_t * pSlot, uint64_t uID, const uint8_t * pWord, int iLength )
{
	uID = BlockWordID_t::Create ( ++m_iUsed, uID );
	*pSlot = { uID, m_tTexts.Add ( pWord, iLength ) };
	// With 65536 slots the word 49153 makes the table grow. Slots move then, so pointers to them
	// are void after Insert().
	if ( m_iUsed * 4 > m_dSlots.GetLength () * 3 )
		Grow ();
	return uID;
}

/// The stored text ends with a zero byte, the word has none inside.
static bool IsSameWord ( const uint8_t * sStored, const uint8_t * pWord, int iLength )
{
	// The second test tells "run" from a stored "running". It reads within the stored text, since
	// the first iLength bytes have matched by then.
	return !strncmp ( (const char *)sStored, (const char *)pWord, iLength ) && !sStored[iLength];
}

uint64_t HitblockKeywords_c::GetID ( const uint8_t * pWord, int iLength, uint32_t uCrc )
{
	Slot_t * pSlot = Find ( uCrc );
	if ( !pSlot->m_sWord )
		return Insert ( pSlot, uCrc, pWord, iLength );
	if ( IsSameWord ( pSlot->m_sWord, pWord, iLength ) )
		return pSlot->m_uID;
	// The place may also be held by a word with another CRC-32 that an earlier collision moved
	// here.
	return Collide ( *pSlot, pWord, iLength, uCrc );
}

void HitblockKeywords_c::AddException ( const Exception_t & tException )
{
	Exception_t * pPlace = std::lower_bound ( m_dExceptions.begin (), m_dExceptions.end (), tException,
		[] ( const Exception_t & a, const Exception_t & b ) { return a.m_uID < b.m_uID; } );
	// A word noted before keeps its entry, and with it its true CRC-32.
	if ( pPlace == m_dExceptions.end () || pPlace->m_uID != tException.m_uID )
		m_dExceptions.Insert ( pPlace - m_dExceptions.begin (), tException );
}

uint64_t HitblockKeywords_c::Collide ( const Slot_t & tOther, const uint8_t * pWord, int iLength, uint32_t uCrc )
{
	// A word moved by an earlier collision is not at the place of its CRC-32, so it is looked for
	// here first, or it would get a second id.
	for ( const Exception_t & tException : m_dExceptions )
		if ( tException.m_uCrc == uCrc && IsSameWord ( tException.m_sWord, pWord, iLength ) )
			return Find ( tException.m_uID )->m_uID;

	// Every word between the crc and the free number is an exception too: their runs may have to change places.
	const auto fnCrcOf = [&] ( uint64_t uID )
	{
		for ( const Exception_t & tException : m_dExceptions )
			if ( tException.m_uID == uID )
				return tException.m_uCrc;
		// A word that is no exception sits at its own CRC-32.
		return uint32_t ( uID );
	};
	const uint64_t uOther = BlockWordID_t::GetCrcID ( tOther.m_uID );
	AddException ( { uOther, fnCrcOf ( uOther ), tOther.m_sWord } );
	// If A has 100, C has 101 and B comes with the CRC-32 100, then B gets 102, and all three
	// become exceptions.
	uint64_t uID = uint64_t ( uCrc ) + 1;
	Slot_t * pSlot;
	for ( ; ( pSlot = Find ( uID ) )->m_sWord; uID++ )
		AddException ( { uID, fnCrcOf ( uID ), pSlot->m_sWord } );
	const uint64_t uResult = Insert ( pSlot, uID, pWord, iLength );
	// Insert() may have moved the slots, so the text is looked up again.
	AddException ( { uID, uCrc, Find ( uID )->m_sWord } );
	return uResult;
}

const char * HitblockKeywords_c::GetKeyword ( uint64_t uID ) const
{
	const Slot_t * pSlot = Find ( uID );
	if ( pSlot->m_sWord )
		return reinterpret_cast<const char *> ( pSlot->m_sWord );
	vexWarning ( "hash missing value in operator [] (wordid=%li, hash=%d)", (long)uID, int ( uID & 0xFFFF ) );
	return "\x19oops";
}

// The hits must be sorted and carry only the lower part of the ids, for that is what the
// exceptions hold. Ids stay as they are, so afterwards they may no longer ascend.
void HitblockKeywords_c::Patch ( CVexWordHit * pHits, int64_t iHits ) const
{
	const auto fnLess = [] ( const Exception_t & a, const Exception_t & b )
	{
		if ( a.m_uCrc != b.m_uCrc )
			return a.m_uCrc < b.m_uCrc;
		return strcmp ( (const char *)a.m_sWord, (const char *)b.m_sWord ) < 0;
	};
	const auto fnFirstHit = [] ( CVexWordHit * pFrom, CVexWordHit * pTo, uint64_t uID )
	{
		return std::lower_bound (
			pFrom, pTo, uID, [] ( const CVexWordHit & tHit, uint64_t uID ) { return tHit.m_uWordID < uID; } );
	};

	for ( int64_t iFirst = 0, iEnd = 0; iFirst < m_dExceptions.GetLength (); iFirst = iEnd )
	{
		// words with consecutive numbers
		for ( iEnd = iFirst + 1;
			  iEnd < m_dExceptions.GetLength () && m_dExceptions[iEnd].m_uID == m_dExceptions[iEnd - 1].m_uID + 1; )
			iEnd++;
		const Exception_t * pFirst = &m_dExceptions[iFirst];
		const Exception_t * pEnd = pFirst + ( iEnd - iFirst );
		// Most often nothing has to move if the words already stand by CRC-32 and text.
		if ( std::is_sorted ( pFirst, pEnd, fnLess ) )
			continue;

		vex::Vector_T<Exception_t> dOrder;
		dOrder.Append ( { pFirst, iEnd - iFirst } );
		std::sort ( dOrder.begin (), dOrder.end (), fnLess );
		// Each number between the first and the last belongs to an exception, so this range holds
		// only hits that take part.
		CVexWordHit * pStart = fnFirstHit ( pHits, pHits + iHits, pFirst->m_uID );
		CVexWordHit * pStop = fnFirstHit ( pStart, pHits + iHits, pEnd[-1].m_uID + 1 );
		vex::Vector_T<CVexWordHit> dPatched;
		dPatched.Reserve ( pStop - pStart );
		for ( const Exception_t & tException : dOrder )
		{
			// Finds the run by halving, which works because the hits stay untouched until all runs
			// are copied. With texts "b" at 100 and "a" at 102, both of CRC-32 100, the runs come
			// out as 102, 100, 101.
			CVexWordHit * pRun = fnFirstHit ( pStart, pStop, tException.m_uID );
			CVexWordHit * pRunEnd = fnFirstHit ( pRun, pStop, tException.m_uID + 1 );
			dPatched.Append ( { pRun, pRunEnd - pRun } );
		}
		std::copy ( dPatched.begin (), dPatched.end (), pStart );
	}
}
