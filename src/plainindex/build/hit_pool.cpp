/*
 * Gathers hits in one block of memory, as a compressed list for each word, until they are read in
 * the order of words or written to a file as a run. Alloc must come first. Add finds the word of
 * each hit, by its number or through a hash table, and AddHit lengthens that word's list, which
 * starts inside the Word_t and goes on in slices of growing size. ForEachWord sorts the words,
 * copies each list together, has it put in order if hits came out of order, and hands it to a
 * callback. WriteRun is such a reader, and empties the pool for the next run.
 */
#include "plainindex/build/hit_pool.h"

#include "base/checksum.h"
#include "base/io_throttle.h"
#include "source/source.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/run_numbers.h"

/// Data of the slices of a list, and the 4 bytes that lead to the next one. The last size goes on.
static constexpr int SLICE_SIZES[] = { 32, 48, 64, 96, 128, 192, 256, 384, 512, 768, 1024, 1536, 2048, 3072, 4096 };
static constexpr int LAST_SIZE = int ( std::size ( SLICE_SIZES ) ) - 1;
static constexpr int NEXT_BYTES = sizeof ( uint32_t );

HitPool_c::HitPool_c ( CVexDict * pDict, int iAttrs, CVexString & sError )
	: m_pDict ( pDict ), m_bWordDict ( pDict->GetSettings ().m_bKeywordsDict ), m_iAttrs ( iAttrs ), m_sError ( sError )
{
}

bool HitPool_c::Alloc ( int64_t iMaxBytes )
{
	// One batch goes beyond the limit, by what its hits need, and by a slice for each list that they lengthen. A new
	// slice is less than half as large as its word and the slices before it.
	m_iMaxBytes = iMaxBytes;
	// Half of the limit, but at most one slice of the largest size per hit: 32768 * 4096 bytes, or
	// 128 MB. A limit of 1 MB adds 512 KB, and one above 256 MB adds 128 MB.
	const int64_t iSlices = std::min ( iMaxBytes / 2, int64_t ( MAX_SOURCE_HITS ) * SLICE_SIZES[LAST_SIZE] );
	const int64_t iHitBytes = int64_t ( sizeof ( Word_t ) ) + SLICE_SIZES[0] + 3 * MAX_RECORD * ( 1 + m_iAttrs );
	// The + 1 covers word 0, which is never used because words are numbered from 1.
	const int64_t iBytes = iMaxBytes + iSlices + ( MAX_SOURCE_HITS + 1 ) * iHitBytes;
	if ( !m_dMemory.Alloc ( iBytes, m_sError ) )
		return false;
	// hits go to places all over this memory
	vexAdviseHugePages ( m_dMemory.GetWritePtr (), m_dMemory.GetLengthBytes () );
	m_pWords = reinterpret_cast<Word_t *> ( m_dMemory.GetWritePtr () );
	// Before Clear, which fills the table. With a keyword dictionary there is no table, as ids
	// carry the number of the word.
	if ( !m_bWordDict )
		GrowTable ( 16 );
	Clear ();
	return true;
}

// Leaves the memory as it is: a word is reset when it is started again.
void HitPool_c::Clear ()
{
	m_iWords = 0;
	m_iHits = 0;
	m_iSliceBytes = 0;
	m_dTable.Fill ( 0 );
}

// Makes a table of 2^iBits slots and enters the words anew; 16 bits give 65536 slots and a shift
// of 48.
void HitPool_c::GrowTable ( int iBits )
{
	m_iTableShift = 64 - iBits;
	m_dTable.Reset ( int64_t ( 1 ) << iBits );
	m_dTable.Fill ( 0 );
	// Numbers start at 1 since 0 marks a free slot.
	for ( uint32_t i = 1; i <= m_iWords; i++ )
	{
		uint32_t uSlot = GetSlot ( m_pWords[i].m_uWordID );
		// On a collision, the next free slot is taken. The mask wraps around at the end, and needs
		// a length that is a power of two.
		while ( m_dTable[uSlot] )
			uSlot = ( uSlot + 1 ) & uint32_t ( m_dTable.GetLength () - 1 );
		m_dTable[uSlot] = i;
	}
}

inline void HitPool_c::StartWord ( Word_t & tWord )
{
	tWord = Word_t ();
	// Points into the word itself, so a word must not be moved or copied to another place once it
	// is started.
	tWord.m_pWrite = tWord.m_dBegin;
	tWord.m_uLeft = sizeof ( tWord.m_dBegin );
}

// Finds the word, or starts it when a free slot shows that it is new.
inline HitPool_c::Word_t & HitPool_c::FindWord ( uint64_t uWordID )
{
	uint32_t uSlot = GetSlot ( uWordID );
	for ( uint32_t uWord; ( uWord = m_dTable[uSlot] ) != 0;
		  uSlot = ( uSlot + 1 ) & uint32_t ( m_dTable.GetLength () - 1 ) )
		if ( m_pWords[uWord].m_uWordID == uWordID )
			return m_pWords[uWord];

	// Keeps at least half of the slots free, so that searches are short and come to an end. 65536
	// slots grow with word 32769. The slot found before is no longer right then, so the search
	// starts again.
	if ( ( m_iWords + 1 ) * 2 > m_dTable.GetLength () )
	{
		GrowTable ( 64 - m_iTableShift + 1 );
		return FindWord ( uWordID );
	}
	m_dTable[uSlot] = uint32_t ( ++m_iWords );
	StartWord ( m_pWords[m_iWords] );
	m_pWords[m_iWords].m_uWordID = uWordID;
	return m_pWords[m_iWords];
}

inline HitPool_c::Word_t & HitPool_c::GetNumberedWord ( uint64_t uID )
{
	const int64_t iNumber = BlockWordID_t::GetNumber ( uID );
	// Numbers may skip ahead: if 2 words are started and 5 comes, 3 and 4 are started too. Those
	// without a hit are left out by SortWords.
	while ( m_iWords < iNumber )
		StartWord ( m_pWords[++m_iWords] );
	m_pWords[iNumber].m_uWordID = BlockWordID_t::GetCrcID ( uID );
	return m_pWords[iNumber];
}

bool HitPool_c::Add ( VecTraits_T<const CVexWordHit> dHits, const uint32_t * pAttrs )
{
	// Alloc set aside memory for one batch of this size, so a larger one might not fit.
	if ( dHits.GetLength () > MAX_SOURCE_HITS )
		return vexFail ( m_sError, "source gave too many hits at once (hits=%li, max=%d)", long ( dHits.GetLength () ),
			MAX_SOURCE_HITS );
	// Words lie all over the memory, so what leads to the next byte of each list is asked for in groups, step by step:
	// the place in the table, the word, the byte.
	static constexpr int64_t GROUP = 64;
	m_iHits += dHits.GetLength ();
	Word_t * dWords[GROUP];
	const CVexWordHit * pEnd = dHits.end ();
	for ( const CVexWordHit * pHit = dHits.begin (); pHit < pEnd; )
	{
		const int64_t iGroup = std::min ( pEnd - pHit, GROUP );
		if ( m_bWordDict )
		{
			// This may touch a word that is not started yet; a prefetch is a mere hint and reads
			// no value.
			for ( int64_t i = 0; i < iGroup; i++ )
				__builtin_prefetch ( &m_pWords[BlockWordID_t::GetNumber ( pHit[i].m_uWordID )], 1 );
			for ( int64_t i = 0; i < iGroup; i++ )
			{
				// The word must be started first, or m_pWrite would be whatever lay in the memory.
				dWords[i] = &GetNumberedWord ( pHit[i].m_uWordID );
				__builtin_prefetch ( dWords[i]->m_pWrite, 1 );
			}
		}
		else
		{
			for ( int64_t i = 0; i < iGroup; i++ )
				__builtin_prefetch ( &m_dTable[GetSlot ( pHit[i].m_uWordID )] );
			// The slot may hold another word after a collision, or 0. FindWord below does the real
			// search.
			for ( int64_t i = 0; i < iGroup; i++ )
				__builtin_prefetch ( &m_pWords[m_dTable[GetSlot ( pHit[i].m_uWordID )]], 1 );
			for ( int64_t i = 0; i < iGroup; i++ )
			{
				dWords[i] = &FindWord ( pHit[i].m_uWordID );
				__builtin_prefetch ( dWords[i]->m_pWrite, 1 );
			}
		}
		// The pointers still hold after the table has grown, because words stay where they are.
		for ( int64_t i = 0; i < iGroup; i++, pHit++ )
			AddHit ( *dWords[i], pHit->m_uDocID, pHit->m_uWordPos, pAttrs );
	}
	return true;
}

// Keeps the newest hit in m_uPending and writes it when the next one comes, since a hit at the
// same place may still add END_FLAG to it. A document is stored as id difference, attributes and
// position distances, with a zero after it.
inline void HitPool_c::AddHit ( Word_t & tWord, uint64_t uDocID, uint32_t uWordPos, const uint32_t * pAttrs )
{
	// a zero would end the document
	if ( !uWordPos ) [[unlikely]]
		uWordPos = HitPos::END_FLAG;
	const bool bSameDocument = uDocID == tWord.m_uDocID;
	const uint32_t uPlain = uWordPos & ~HitPos::END_FLAG;
	const uint32_t uPendingPlain = tWord.m_uPending & ~HitPos::END_FLAG;
	if ( bSameDocument && uPlain == uPendingPlain ) [[unlikely]]
	{
		// Two hits at place 5, one with END_FLAG, become a single hit with the flag.
		tWord.m_uPending |= uWordPos;
		return;
	}

	uint8_t dRecord[MAX_RECORD];
	// Writes straight into the slice if even the longest record fits, and otherwise into dRecord,
	// which Append can split over slices.
	uint8_t * const pStart = tWord.m_uLeft >= MAX_RECORD ? tWord.m_pWrite : dRecord;
	uint8_t * pOut = pStart;
	if ( tWord.m_uPending ) [[likely]]
		pOut = vexPutVLB ( pOut, vexPackPosition ( tWord.m_uPending, tWord.m_uWritten ) );
	if ( bSameDocument )
	{
		// Positions that fall don't stop anything here; the mark makes ForEachWord sort the list
		// later.
		tWord.m_bUnsorted |= uPlain < uPendingPlain;
		tWord.m_uWritten = tWord.m_uPending;
	}
	else
	{
		if ( tWord.m_uPending ) [[likely]]
			*pOut++ = 0;
		// Wraps around when the id is smaller than the last; FindDocuments undoes that by adding
		// it up.
		pOut = vexPutVLB ( pOut, uDocID - tWord.m_uDocID );
		tWord.m_bUnsorted |= uDocID < tWord.m_uDocID;
		tWord.m_uDocID = uDocID;
		// Distances start from 0 in each document, which lets SortDocuments move documents as they
		// are.
		tWord.m_uWritten = 0;
	}
	tWord.m_uPending = uWordPos;

	const int iBytes = int ( pOut - pStart );
	if ( pStart == dRecord )
		Append ( tWord, dRecord, iBytes );
	else
	{
		tWord.m_pWrite += iBytes;
		tWord.m_uLeft = uint16_t ( tWord.m_uLeft - iBytes );
	}
	// After the id and before the first position, which is still pending. pAttrs holds m_iAttrs
	// values, used for whichever documents this batch starts.
	if ( !bSameDocument )
		for ( int i = 0; i < m_iAttrs; i++ )
			Append ( tWord, dRecord, int ( vexPutVLB ( dRecord, pAttrs[i] ) - dRecord ) );
}

void HitPool_c::Append ( Word_t & tWord, const uint8_t * pData, int iBytes )
{
	while ( iBytes )
	{
		// A slice is added when a byte needs it, so a list may end with a full slice that leads
		// nowhere.
		if ( !tWord.m_uLeft )
			AddSlice ( tWord );
		int iChunk = std::min<int> ( iBytes, tWord.m_uLeft );
		memcpy ( tWord.m_pWrite, pData, size_t ( iChunk ) );
		tWord.m_pWrite += iChunk;
		tWord.m_uLeft = uint16_t ( tWord.m_uLeft - iChunk );
		pData += iChunk;
		iBytes -= iChunk;
	}
}

void HitPool_c::AddSlice ( Word_t & tWord )
{
	// The first slice has 32 bytes, 28 of them for data, and the second 48 with 44 for data.
	int iSize = SLICE_SIZES[std::min<int> ( tWord.m_uSlices, LAST_SIZE )];
	m_iSliceBytes += iSize;
	// Taken after the size is added, so it can't be 0, which stands for no slice.
	uint32_t uSlice = uint32_t ( m_iSliceBytes );
	// The slice before is full here, so m_pWrite is just where its 4 spare bytes start. The bytes
	// inside the word have no such room, and lead on through m_uFirstSlice.
	if ( tWord.m_uFirstSlice )
		memcpy ( tWord.m_pWrite, &uSlice, NEXT_BYTES );
	else
		tWord.m_uFirstSlice = uSlice;
	tWord.m_pWrite = GetSlice ( uSlice );
	tWord.m_uLeft = uint16_t ( iSize - NEXT_BYTES );
	tWord.m_uSlices = uint8_t ( std::min<int> ( tWord.m_uSlices + 1, LAST_SIZE ) );
}

// Walks the list in the order in which it was written: first the bytes inside the word, then the
// slices.
template <typename FN> void HitPool_c::ForEachSlice ( const Word_t & tWord, FN fnSlice ) const
{
	const uint8_t * pSlice = tWord.m_dBegin;
	int iSize = sizeof ( tWord.m_dBegin );
	uint32_t uNext = tWord.m_uFirstSlice;
	for ( int i = 0;; i++ )
	{
		// the last slice ends where the next byte would go
		if ( tWord.m_pWrite >= pSlice && tWord.m_pWrite <= pSlice + iSize )
			return fnSlice ( pSlice, tWord.m_pWrite - pSlice );
		fnSlice ( pSlice, iSize );
		// On the first turn uNext already has the first slice; later it is read from behind the
		// data.
		if ( i )
			memcpy ( &uNext, pSlice + iSize, NEXT_BYTES );
		pSlice = GetSlice ( uNext );
		iSize = SLICE_SIZES[std::min ( i, LAST_SIZE )] - NEXT_BYTES;
	}
}

vex::Vector_T<CVexWordHit> HitPool_c::SortWords () const
{
	// the dictionary may change the order of words whose texts have the same checksum; for it, each word is a hit
	vex::Vector_T<CVexWordHit> dWords;
	dWords.Reserve ( m_iWords );
	// Uses hit fields for other things: m_uDocID is the number of the word in m_pWords, by which
	// ForEachWord finds it again.
	for ( int64_t i = 1; i <= m_iWords; i++ )
		if ( m_pWords[i].m_uPending ) // a word may have got a number without a hit
			dWords.Add ( { uint64_t ( i ), m_pWords[i].m_uWordID, 0 } );
	std::sort ( dWords.begin (), dWords.end (),
		[] ( const CVexWordHit & a, const CVexWordHit & b ) { return a.m_uWordID < b.m_uWordID; } );
	m_pDict->HitblockPatch ( dWords.begin (), dWords.GetLength () );
	return dWords;
}

// Calls fnWord for each word that has hits, in sorted order, and stops when it returns false. The
// list that it gets lies in m_dList and is overwritten by the next word.
bool HitPool_c::ForEachWord ( const std::function<bool ( const WordList_t & )> & fnWord )
{
	// Words, their texts and their lists lie in the order in which they first came: what leads to them is asked for in
	// groups.
	static constexpr int64_t GROUP = 32;
	const char * dKeywords[GROUP] = {};
	const vex::Vector_T<CVexWordHit> dWords = SortWords ();
	for ( int64_t iFirst = 0; iFirst < dWords.GetLength (); iFirst += GROUP )
	{
		const int64_t iGroup = std::min ( dWords.GetLength () - iFirst, GROUP );
		for ( int64_t i = 0; i < iGroup; i++ )
			__builtin_prefetch ( &m_pWords[dWords[iFirst + i].m_uDocID] );
		for ( int64_t i = 0; i < iGroup; i++ )
		{
			// Asks with the id from dWords, which HitblockPatch may have changed, not with the one
			// in the word.
			if ( m_bWordDict )
				dKeywords[i] = m_pDict->HitblockGetKeyword ( dWords[iFirst + i].m_uWordID );
			__builtin_prefetch ( dKeywords[i] );
			__builtin_prefetch ( GetSlice ( m_pWords[dWords[iFirst + i].m_uDocID].m_uFirstSlice ) );
		}
		for ( int64_t i = 0; i < iGroup; i++ )
		{
			const Word_t & tWord = m_pWords[dWords[iFirst + i].m_uDocID];
			GatherList ( tWord );
			if ( tWord.m_bUnsorted )
				SortDocuments ();
			// Puts the zero that ends the last document, but gives a length without it: readers of
			// the list find it just behind the end.
			m_dList.Add ( 0 );
			if ( !fnWord ( { tWord.m_uWordID, dKeywords[i], { m_dList.Begin (), m_dList.GetLength () - 1 } } ) )
				return false;
		}
	}
	return true;
}

// Returns the number of bytes written, or -1 if a write failed.
int64_t HitPool_c::WriteRun ( int iFD )
{
	static constexpr int64_t BUFFER = 1048576;
	int64_t iWritten = 0;
	vex::Vector_T<uint8_t> dOut;
	dOut.Reserve ( BUFFER );
	auto fnFlush = [&]
	{
		iWritten += dOut.GetLength ();
		bool bDone = vexWriteThrottled ( iFD, dOut.Begin (), dOut.GetLength (), "raw_hits", m_sError );
		dOut.Resize ( 0 );
		return bDone;
	};

	uint64_t uPrevID = 0;
	auto fnWrite = [&] ( const WordList_t & tList )
	{
		// The list of the word before has no zeros at its end: one of these ends its last
		// document, the other its list. They are put ahead of the first word too.
		dOut.Add ( 0 );
		dOut.Add ( 0 );
		if ( m_bWordDict )
		{
			int64_t iLength = int64_t ( strlen ( tList.m_sKeyword ) );
			// The length has one byte, so keywords must be shorter than 256 bytes.
			dOut.Add ( uint8_t ( iLength ) );
			dOut.Append ( { reinterpret_cast<const uint8_t *> ( tList.m_sKeyword ), iLength } );
		}
		else
		{
			uint8_t dID[MAX_RECORD];
			// Words come sorted by id, which keeps the differences small.
			dOut.Append ( { dID, vexPutVLB ( dID, tList.m_uWordID - uPrevID ) - dID } );
			uPrevID = tList.m_uWordID;
		}
		dOut.Append ( tList.m_dDocuments );
		// Flushes once a megabyte is reached, so the buffer can go beyond it by one word.
		return dOut.GetLength () < BUFFER || fnFlush ();
	};
	if ( !ForEachWord ( fnWrite ) )
		return -1;
	// Two zeros as before a word, and a third in the place of the next length or id difference.
	for ( int i = 0; i < 3; i++ )
		dOut.Add ( 0 );
	// Everything left is in dOut by now, so the pool can be emptied before the last write.
	Clear ();
	return fnFlush () ? iWritten : -1;
}

void HitPool_c::GatherList ( const Word_t & tWord )
{
	m_dList.Resize ( 0 );
	ForEachSlice ( tWord, [&] ( const uint8_t * pData, int64_t iBytes ) { m_dList.Append ( { pData, iBytes } ); } );
	uint8_t dLast[MAX_RECORD];
	// Adds the pending hit to the copy alone. The word is unchanged and could still take more
	// hits. It must have a pending hit, which SortWords sees to.
	m_dList.Append ( { dLast, vexPutVLB ( dLast, vexPackPosition ( tWord.m_uPending, tWord.m_uWritten ) ) - dLast } );
}
