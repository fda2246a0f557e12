/*
 * Hands out chunks for updated lists from one reserved range of addresses, so that an index stays
 * valid while the range grows. AddList() goes through TaggedAlloc(), which notes the list in a log
 * block of its tag; the blocks are chunks of the same arena. RawAlloc() picks a chunk from a
 * partly used page or gets new pages from TakePages(). A list freed alone leaves its log at once,
 * but its chunk waits in FreeUnread() until the readers that may know it are gone. The private
 * helpers expect m_tLock to be held; GetList() works without it.
 */
#include "plainindex/update_arena.h"

#include "base/log.h"
#include "base/sort.h"
#include "base/utf8_text.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sys/mman.h>
#include <sys/resource.h>

CVexArena g_tUpdateArena;

const char * vexArenaInit ( int iMaxBytes )
{
	return g_tUpdateArena.Init ( iMaxBytes ) ? nullptr : g_tUpdateArena.GetError ().cstr ();
}

CVexArena::CVexArena ()
{
	// Page 0 is a valid page, so -1 stands for a size without a partly used one.
	std::fill ( std::begin ( m_dPartlyUsed ), std::end ( m_dPartlyUsed ), -1 );
}

CVexArena::~CVexArena ()
{
	if ( !m_pBase )
		return;
	// Another arena must not withdraw the pointer that g_tUpdateArena has published.
	if ( g_pMvaArena == m_pBase )
	{
		g_iMvaArenaWords = 0;
		g_pMvaArena = nullptr;
	}
	munmap ( m_pBase, size_t ( m_iReserved ) );
}

uint32_t * CVexArena::Init ( int iMaxBytes )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	if ( !Reserve ( iMaxBytes ) )
		return nullptr;
	// 4097 bytes make 2 pages. With 0 a limit is set, but new updates get no page. A later call
	// changes just the limit and keeps the lists.
	m_iMaxPages = int ( ( int64_t ( iMaxBytes ) + PAGE_SIZE - 1 ) / PAGE_SIZE );
	return m_pBase;
}

/// Once: all addresses that a row can refer to. They cost nothing. A process that has few gets fewer, since it needs
/// them for its indexes, too.
bool CVexArena::Reserve ( int64_t iMinBytes )
{
	static constexpr uint64_t MAX_BYTES = uint64_t ( MVA_ARENA_FLAG ) * sizeof ( uint32_t );
	static constexpr int LIMITED_SHARE = 8;
	if ( m_pBase )
		return true;
	rlimit tLimit;
	// Without a readable limit the full range is taken. With 8 GB of address space it is 1 GB at
	// most, unless the caller needs more.
	const uint64_t uRoom = getrlimit ( RLIMIT_AS, &tLimit ) ? MAX_BYTES : tLimit.rlim_cur / LIMITED_SHARE;
	const int64_t iPages =
		( std::max ( int64_t ( std::min ( uRoom, MAX_BYTES ) ), iMinBytes ) + PAGE_SIZE - 1 ) / PAGE_SIZE;
	const int64_t iBytes = iPages * PAGE_SIZE;
	// The range can't be read or written until TakePages() opens its pages.
	void * pData = mmap ( nullptr, size_t ( iBytes ), PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0 );
	if ( pData == MAP_FAILED )
		return vexFail (
			m_sError, "alloc, error='mmap() failed: %s (length=%li)'", strerrorm ( errno ), long ( iBytes ) );
	madvise ( pData, size_t ( iBytes ), MADV_DONTDUMP );
	m_pBase = static_cast<uint32_t *> ( pData );
	m_iReserved = iBytes;
	// At first everything is a single free run.
	m_hFreePages.emplace ( 0, int ( iPages ) );
	if ( this == &g_tUpdateArena )
		g_pMvaArena = m_pBase;
	return true;
}

int CVexArena::TakePages ( int iPages, bool bAccepted )
{
	static constexpr int64_t STEP = 256;
	// Accepted lists pass this test but count as used, so they shrink what is left for new
	// updates.
	if ( !bAccepted && m_iUsedPages + iPages > m_iMaxPages )
		return -1;
	// The map is sorted by page, so the lowest run that is long enough wins and the opened part
	// stays short.
	const auto tRun = std::find_if (
		m_hFreePages.begin (), m_hFreePages.end (), [=] ( const auto & tFree ) { return tFree.second >= iPages; } );
	if ( tRun == m_hFreePages.end () )
		return -1;
	const auto [iPage, iFree] = *tRun;
	if ( iPage + iPages > m_dPages.GetLength () )
	{
		// Pages are opened in steps: the first one needed opens 256, which is 1 MB, but never more
		// than was reserved. A failure returns before anything has changed.
		const int64_t iEnd = std::min ( ( iPage + iPages + STEP - 1 ) / STEP * STEP, m_iReserved / PAGE_SIZE );
		if ( mprotect ( m_pBase, size_t ( iEnd * PAGE_SIZE ), PROT_READ | PROT_WRITE ) )
			return -1;
		// May move the descriptors, so a PageDesc_t reference from before this call is no longer
		// valid.
		m_dPages.Resize ( iEnd );
		if ( g_pMvaArena == m_pBase )
			g_iMvaArenaWords = iEnd * PAGE_SIZE / int64_t ( sizeof ( uint32_t ) );
	}
	// The rest goes back under its new first page: 3 pages from a run of 8 at page 10 leave 5 at
	// page 13.
	m_hFreePages.erase ( tRun );
	if ( iFree > iPages )
		m_hFreePages.emplace ( iPage + iPages, iFree - iPages );
	m_iUsedPages += iPages;
	return iPage;
}

void CVexArena::GiveBack ( int iPage, int iPages )
{
	m_iUsedPages -= iPages;
	// Neighbours are joined at both ends, or a long list could miss room that lies side by side.
	// With free runs of 3 at page 2 and 1 at page 9, returning pages 5 to 8 first makes 5 at page
	// 5, then 8 at page 2.
	auto tNext = m_hFreePages.lower_bound ( iPage );
	if ( tNext != m_hFreePages.end () && tNext->first == iPage + iPages )
	{
		iPages += tNext->second;
		tNext = m_hFreePages.erase ( tNext );
	}
	if ( tNext != m_hFreePages.begin () )
		if ( auto & [iBefore, iFree] = *std::prev ( tNext ); iBefore + iFree == iPage )
		{
			iFree += iPages;
			return;
		}
	m_hFreePages.emplace_hint ( tNext, iPage, iPages );
}

// The page must still have its size bits, since they tell whose first page to replace.
void CVexArena::Unlink ( int iPage )
{
	PageDesc_t & tPage = m_dPages[iPage];
	if ( tPage.m_iPrev >= 0 )
		m_dPages[tPage.m_iPrev].m_iNext = tPage.m_iNext;
	else
		m_dPartlyUsed[tPage.m_iSizeBits] = tPage.m_iNext;
	if ( tPage.m_iNext >= 0 )
		m_dPages[tPage.m_iNext].m_iPrev = tPage.m_iPrev;
}

void CVexArena::PushFront ( int iPage )
{
	PageDesc_t & tPage = m_dPages[iPage];
	int & iFirst = m_dPartlyUsed[tPage.m_iSizeBits];
	tPage.m_iPrev = -1;
	tPage.m_iNext = iFirst;
	if ( iFirst >= 0 )
		m_dPages[iFirst].m_iPrev = iPage;
	iFirst = iPage;
}

int CVexArena::RawAlloc ( int64_t iBytes, bool bAccepted )
{
	const int64_t iChunkBytes = iBytes + CHUNK_HEADER;
	if ( iBytes <= 0 || ( iChunkBytes > PAGE_SIZE && !bAccepted ) )
		return -1;
	// Taking off 1 keeps exact powers in their size: 24 bytes and the header fill a chunk of 32.
	// Longer chunks count as a whole page.
	const int iSizeBits = std::clamp ( vexLog2 ( uint64_t ( iChunkBytes ) - 1 ), MIN_BITS, PAGE_BITS );
	const int iChunks = PAGE_SIZE >> iSizeBits;
	// A chunk of a page or more fills its page at once and is never left in this list, so such a
	// request always takes fresh pages.
	if ( m_dPartlyUsed[iSizeBits] < 0 )
	{
		const int iPages = int ( ( iChunkBytes + PAGE_SIZE - 1 ) / PAGE_SIZE );
		const int iPage = TakePages ( iPages, bAccepted );
		if ( iPage < 0 )
			return -1;
		PageDesc_t & tPage = m_dPages[iPage];
		tPage.m_iSizeBits = iSizeBits;
		tPage.m_iPages = iPages;
		tPage.m_iUsed = 0;
		// bits without a chunk stay set
		for ( int i = 0; i < PAGE_BITMAP / 32; i++ )
			tPage.m_dBitmap[i] = i * 32 >= iChunks ? UINT32_MAX : 0;
		// With chunks of 1024 bytes bits 0 to 3 are free and the other 28 are set.
		if ( iChunks < 32 )
			tPage.m_dBitmap[0] = UINT32_MAX << iChunks;
		PushFront ( iPage );
	}

	int iPage = m_dPartlyUsed[iSizeBits];
	PageDesc_t & tPage = m_dPages[iPage];
	int iWord = 0;
	// Ends without a bound, because full pages are unlinked and a listed one has a clear bit.
	while ( tPage.m_dBitmap[iWord] == UINT32_MAX )
		iWord++;
	int iBit = std::countr_one ( tPage.m_dBitmap[iWord] );
	tPage.m_dBitmap[iWord] |= 1u << iBit;
	if ( ++tPage.m_iUsed == iChunks )
		Unlink ( iPage );

	int64_t iOffset = int64_t ( iPage ) * PAGE_SIZE + ( int64_t ( iWord * 32 + iBit ) << iSizeBits );
	// Counts words and points behind the header: chunk 3 of 32 bytes in page 2 starts at byte 8288
	// and gets index 2074.
	int iIndex = int ( ( iOffset + CHUNK_HEADER ) / 4 );
	m_pBase[iIndex - 2] = m_pBase[iIndex - 1] = uint32_t ( -1 );
	return iIndex;
}

void CVexArena::RawFree ( int iIndex )
{
	// Turns the index back into the byte: 2074 gives 8288 again. The -1 of an empty list gives -12
	// and is ignored.
	int64_t iOffset = int64_t ( iIndex ) * 4 - CHUNK_HEADER;
	int64_t iPage = iOffset / PAGE_SIZE;
	if ( iOffset < 0 || iPage >= m_dPages.GetLength () )
		return;
	PageDesc_t & tPage = m_dPages[iPage];
	int iChunk = int ( iOffset % PAGE_SIZE >> tPage.m_iSizeBits );
	uint32_t & uWord = tPage.m_dBitmap[iChunk / 32];
	uint32_t uBit = 1u << iChunk % 32;
	if ( !tPage.m_iSizeBits || !( uWord & uBit ) )
		return;

	uWord &= ~uBit;
	// A full page is in no list, so it goes back first. A page with a single chunk needs this,
	// too, as Unlink() below expects it to be linked.
	if ( tPage.m_iUsed-- == PAGE_SIZE >> tPage.m_iSizeBits )
		PushFront ( int ( iPage ) );
	if ( !tPage.m_iUsed )
	{
		Unlink ( int ( iPage ) );
		tPage.m_iSizeBits = 0;
		GiveBack ( int ( iPage ), tPage.m_iPages );
	}
}

void CVexArena::FreeUnread ()
{
	while ( true )
	{
		const int iNext = !( m_iTurn.load ( std::memory_order_relaxed ) & 1 );
		// Acquire pairs with the release in ~ArenaReader_c(): what the readers did is over before
		// their chunks are used again.
		if ( m_dLeft[iNext].load ( std::memory_order_acquire ) != m_iEarlierReaders )
			return;
		for ( int iIndex : m_dFreedEarlier )
			RawFree ( iIndex );
		m_dFreedEarlier.Resize ( 0 );
		if ( m_dFreed.IsEmpty () )
			return;
		// no row refers to these, so whoever comes from now on never sees them
		m_dFreedEarlier.SwapData ( m_dFreed );
		// Must come before the exchange, since readers of the new turn count themselves out here.
		m_dLeft[iNext].store ( 0, std::memory_order_relaxed );
		// Half of the old value is the number of readers that came. If 2 came and 1 has left, the
		// next round stops at 1 != 2; without readers it frees the lists at once.
		m_iEarlierReaders = m_iTurn.exchange ( iNext, std::memory_order_acq_rel ) / 2;
	}
}

// The pointer holds until a tag is inserted or removed.
CVexArena::TagDesc_t * CVexArena::FindTag ( int iTag )
{
	TagDesc_t * pTag = std::lower_bound ( m_dTags.begin (), m_dTags.end (), iTag,
		[] ( const TagDesc_t & tTag, int iFind ) { return tTag.m_iTag < iFind; } );
	return pTag < m_dTags.end () && pTag->m_iTag == iTag ? pTag : nullptr;
}

bool CVexArena::AddLog ( TagDesc_t & tTag, bool bAccepted )
{
	// Allocated before the chain is touched, so a failure leaves the tag as it was.
	int iLog = RawAlloc ( sizeof ( TagLog_t ), bAccepted );
	if ( iLog < 0 )
		return false;
	TagLog_t & tLog = GetLog ( iLog );
	tLog.m_iUsed = 0;
	tLog.m_iNewer = -1;
	tLog.m_iOlder = tTag.m_iLogHead;
	if ( tTag.m_iLogHead >= 0 )
		GetLog ( tTag.m_iLogHead ).m_iNewer = iLog;
	tTag.m_iLogHead = iLog;
	return true;
}

void CVexArena::RemoveLog ( TagDesc_t & tTag, int iLog )
{
	const TagLog_t & tLog = GetLog ( iLog );
	( tLog.m_iNewer >= 0 ? GetLog ( tLog.m_iNewer ).m_iOlder : tTag.m_iLogHead ) = tLog.m_iOlder;
	if ( tLog.m_iOlder >= 0 )
		GetLog ( tLog.m_iOlder ).m_iNewer = tLog.m_iNewer;
	RawFree ( iLog );
}

CVexArena::TagDesc_t * CVexArena::AddTag ( int iTag, bool bAccepted )
{
	TagDesc_t tTag = { iTag, 0, -1 };
	// A tag gets its first log block here, so TaggedAlloc() can read the newest one without a
	// test.
	if ( ( !bAccepted && m_dTags.GetLength () >= MAX_TAGS ) || !AddLog ( tTag, bAccepted ) )
		return nullptr;
	int64_t i = m_dTags.GetLength ();
	while ( i && m_dTags[i - 1].m_iTag > iTag )
		i--;
	m_dTags.Insert ( i, tTag );
	return m_dTags.Begin () + i;
}

int CVexArena::AddList ( int iTag, const uint32_t * pRow, int64_t iWords, bool bAccepted )
{
	// The longest new list has 3 + 1019 words, 4088 bytes, and fills a page exactly with the chunk
	// header.
	const int64_t iBytes = ( UPDATED_LIST_HEADER + iWords ) * int64_t ( sizeof ( uint32_t ) );
	const int iIndex = TaggedAlloc ( iTag, iBytes, bAccepted );
	if ( iIndex < 0 && bAccepted )
		vexDieRestart ( "out of memory (unable to allocate %li bytes for an updated list)", long ( iBytes ) );
	if ( iIndex < 0 )
		return -1;
	// No lock is needed here: the caller doesn't have the index yet, so no row refers to the list.
	// The values are left to the caller.
	memcpy ( m_pBase + iIndex, pRow, ROW_ID_WORDS * sizeof ( uint32_t ) );
	m_pBase[iIndex + ROW_ID_WORDS] = uint32_t ( iWords );
	return iIndex;
}

int CVexArena::TaggedAlloc ( int iTag, int64_t iBytes, bool bAccepted )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	if ( bAccepted ? !Reserve ( 0 ) : !HasLimit () )
		return -1;
	// Comes before the search for room, so that chunks nobody reads any more can serve this
	// request.
	FreeUnread ();
	TagDesc_t * pTag = FindTag ( iTag );
	if ( !pTag )
		pTag = AddTag ( iTag, bAccepted );
	// Room for the entry is made before the list, so no list can exist without one.
	if ( !pTag || ( GetLog ( pTag->m_iLogHead ).m_iUsed == LOG_ENTRIES && !AddLog ( *pTag, bAccepted ) ) )
		return -1;

	int iIndex = RawAlloc ( iBytes, bAccepted );
	if ( iIndex < 0 )
		return -1;
	// Lets TaggedFreeIndex() find the log block without walking the chain.
	m_pBase[iIndex - 2] = uint32_t ( pTag->m_iLogHead );
	m_pBase[iIndex - 1] = uint32_t ( iTag );
	TagLog_t & tLog = GetLog ( pTag->m_iLogHead );
	tLog.m_dEntries[tLog.m_iUsed++] = iIndex;
	pTag->m_iAllocs++;
	return iIndex;
}

void CVexArena::TaggedFreeIndex ( int iTag, int iIndex )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	TagDesc_t * pTag = FindTag ( iTag );
	if ( !pTag )
		return;

	// Read before the header is wiped and the chunk possibly freed. The index must belong to a
	// list of this tag that is still in use.
	int iLog = int ( m_pBase[iIndex - 2] );
	m_pBase[iIndex - 1] = m_pBase[iIndex - 2] = uint32_t ( -1 );
	m_dFreed.Add ( iIndex );
	FreeUnread ();

	TagLog_t & tLog = GetLog ( iLog );
	// The last entry fills the gap, so the order is lost: 7, 9, 4 without 7 becomes 4, 9.
	int * pEntry = std::find ( tLog.m_dEntries, tLog.m_dEntries + tLog.m_iUsed, iIndex );
	*pEntry = tLog.m_dEntries[--tLog.m_iUsed];
	if ( !tLog.m_iUsed )
		RemoveLog ( *pTag, iLog );
	if ( !--pTag->m_iAllocs )
		RemoveTag ( pTag );
}

bool CVexArena::GetList ( uint32_t uPlace, uint64_t uDocid, VecTraits_T<const uint32_t> & dList ) const
{
	const int64_t iWords = m_dPages.GetLength () * ( PAGE_SIZE / int ( sizeof ( uint32_t ) ) );
	// The place is that of the count, with the document id before it, so 2 is the lowest possible.
	if ( uPlace < UPDATED_LIST_HEADER - 1 || uPlace >= iWords )
		return false;
	const uint32_t * pCount = m_pBase + uPlace;
	// The count must leave the values inside the opened pages: with 262144 words and place 262140
	// it may be 3, not 4.
	if ( vexRowDocid ( pCount - ( UPDATED_LIST_HEADER - 1 ) ) != uDocid || *pCount >= iWords - uPlace )
		return false;
	dList = { pCount + 1, *pCount };
	return true;
}

bool CVexArena::HasLists ( int iTag )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	const TagDesc_t * pTag = FindTag ( iTag );
	// A tag may have no lists, when its first one found no room after AddTag().
	return pTag && pTag->m_iAllocs;
}

void CVexArena::TaggedFreeTag ( int iTag )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	TagDesc_t * pTag = FindTag ( iTag );
	if ( !pTag )
		return;
	// These chunks don't wait for readers, so nobody may still read lists of this tag. Those freed
	// singly before are no longer in the logs and aren't freed twice.
	for ( int iLog = pTag->m_iLogHead; iLog >= 0; iLog = GetLog ( iLog ).m_iOlder )
		for ( int i = 0; i < GetLog ( iLog ).m_iUsed; i++ )
			RawFree ( GetLog ( iLog ).m_dEntries[i] );
	RemoveTag ( pTag );
}

void CVexArena::RemoveTag ( TagDesc_t * pTag )
{
	for ( int iLog = pTag->m_iLogHead; iLog >= 0; )
	{
		// The link lies in the block itself, so it is read before the block is given up.
		const int iOlder = GetLog ( iLog ).m_iOlder;
		RawFree ( iLog );
		iLog = iOlder;
	}
	m_dTags.Remove ( pTag - m_dTags.Begin () );
}
