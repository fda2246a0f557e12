#include "plainindex/update_arena.h"

#include "base/sort.h"

#include <algorithm>

CVexArena g_tUpdateArena;

const char * vexArenaInit ( int iMaxBytes )
{
	if ( !g_pMvaArena )
		g_pMvaArena = g_tUpdateArena.ReInit ( iMaxBytes );
	return g_tUpdateArena.GetError ().cstr ();
}

CVexArena::~CVexArena ()
{
	if ( m_pBase && g_pMvaArena == m_pBase )
		g_pMvaArena = nullptr;
}

uint32_t * CVexArena::ReInit ( int iMaxBytes )
{
	m_tMemory.Reset ();
	m_dFreed.Reset ();
	m_dFreedEarlier.Reset ();
	m_iPages = 0;
	m_pBase = nullptr;
	m_sError = nullptr;
	return Init ( iMaxBytes );
}

uint32_t * CVexArena::Init ( int iMaxBytes )
{
	int iPages = int ( ( int64_t ( iMaxBytes ) + PAGE_SIZE - 1 ) / PAGE_SIZE );
	int64_t iBytes = iPages * int64_t ( PAGE_SIZE + sizeof ( PageDesc_t ) ) + ( 1 + NUM_SIZES + 1 ) * sizeof ( int ) +
					 MAX_TAGS * sizeof ( TagDesc_t );
	CVexString sError;
	if ( !m_tMemory.Alloc ( iBytes / int64_t ( sizeof ( uint32_t ) ), sError ) )
	{
		vexFail ( m_sError, "alloc, error='%s'", sError.scstr () );
		return nullptr;
	}

	m_iPages = iPages;
	m_pPages = reinterpret_cast<PageDesc_t *> ( m_tMemory.GetWritePtr () );
	m_pFreelists = reinterpret_cast<int *> ( m_pPages + m_iPages );
	m_pTagCount = m_pFreelists + 1 + NUM_SIZES;
	m_pTags = reinterpret_cast<TagDesc_t *> ( m_pTagCount + 1 );
	m_pBase = reinterpret_cast<uint32_t *> ( m_pTags + MAX_TAGS );

	for ( int i = 0; i < m_iPages; i++ )
	{
		m_pPages[i].m_iPrev = i - 1;
		m_pPages[i].m_iNext = i + 1 < m_iPages ? i + 1 : -1;
	}
	std::fill_n ( m_pFreelists, 1 + NUM_SIZES, -1 );
	if ( m_iPages )
		m_pFreelists[0] = 0;
	return m_pBase;
}

void CVexArena::Unlink ( int iPage )
{
	PageDesc_t & tPage = m_pPages[iPage];
	if ( tPage.m_iPrev >= 0 )
		m_pPages[tPage.m_iPrev].m_iNext = tPage.m_iNext;
	else
		m_pFreelists[ListOf ( tPage.m_iSizeBits )] = tPage.m_iNext;
	if ( tPage.m_iNext >= 0 )
		m_pPages[tPage.m_iNext].m_iPrev = tPage.m_iPrev;
	tPage.m_iPrev = tPage.m_iNext = -1;
}

void CVexArena::PushFront ( int iPage, int iList )
{
	int iNext = m_pFreelists[iList];
	m_pPages[iPage].m_iPrev = -1;
	m_pPages[iPage].m_iNext = iNext;
	if ( iNext >= 0 )
		m_pPages[iNext].m_iPrev = iPage;
	m_pFreelists[iList] = iPage;
}

int CVexArena::RawAlloc ( int iBytes )
{
	if ( iBytes <= 0 || iBytes > PAGE_SIZE - CHUNK_HEADER )
		return -1;
	int iSizeBits = std::max ( vexLog2 ( uint64_t ( iBytes ) + CHUNK_HEADER - 1 ), MIN_BITS );
	int iList = ListOf ( iSizeBits );
	int iChunks = PAGE_SIZE >> iSizeBits;
	if ( m_pFreelists[iList] < 0 )
	{
		int iPage = m_pFreelists[0];
		if ( iPage < 0 )
			return -1;
		Unlink ( iPage );
		PageDesc_t & tPage = m_pPages[iPage];
		tPage.m_iSizeBits = iSizeBits;
		tPage.m_iUsed = 0;
		// bits without a chunk stay set
		for ( int i = 0; i < PAGE_BITMAP / 32; i++ )
			tPage.m_dBitmap[i] = i * 32 >= iChunks ? UINT32_MAX : 0;
		if ( iChunks < 32 )
			tPage.m_dBitmap[0] = UINT32_MAX << iChunks;
		PushFront ( iPage, iList );
	}

	int iPage = m_pFreelists[iList];
	PageDesc_t & tPage = m_pPages[iPage];
	int iWord = 0;
	while ( tPage.m_dBitmap[iWord] == UINT32_MAX )
		iWord++;
	int iBit = std::countr_one ( tPage.m_dBitmap[iWord] );
	tPage.m_dBitmap[iWord] |= 1u << iBit;
	if ( ++tPage.m_iUsed == iChunks )
		Unlink ( iPage );

	int64_t iOffset = int64_t ( iPage ) * PAGE_SIZE + ( int64_t ( iWord * 32 + iBit ) << iSizeBits );
	int iIndex = int ( ( iOffset + CHUNK_HEADER ) / 4 );
	m_pBase[iIndex - 2] = m_pBase[iIndex - 1] = uint32_t ( -1 );
	return iIndex;
}

void CVexArena::RawFree ( int iIndex )
{
	int64_t iOffset = int64_t ( iIndex ) * 4 - CHUNK_HEADER;
	int64_t iPage = iOffset / PAGE_SIZE;
	if ( iOffset < 0 || iPage >= m_iPages )
		return;
	PageDesc_t & tPage = m_pPages[iPage];
	int iChunk = int ( iOffset % PAGE_SIZE >> tPage.m_iSizeBits );
	uint32_t & uWord = tPage.m_dBitmap[iChunk / 32];
	uint32_t uBit = 1u << iChunk % 32;
	if ( !tPage.m_iSizeBits || !( uWord & uBit ) )
		return;

	uWord &= ~uBit;
	if ( tPage.m_iUsed-- == PAGE_SIZE >> tPage.m_iSizeBits )
		PushFront ( int ( iPage ), ListOf ( tPage.m_iSizeBits ) );
	if ( !tPage.m_iUsed )
	{
		Unlink ( int ( iPage ) );
		tPage.m_iSizeBits = 0;
		PushFront ( int ( iPage ), 0 );
	}
}

void CVexArena::FreeUnread ()
{
	while ( true )
	{
		const int iNext = !( m_iTurn.load ( std::memory_order_relaxed ) & 1 );
		if ( m_dLeft[iNext].load ( std::memory_order_acquire ) != m_iEarlierReaders )
			return;
		for ( int iIndex : m_dFreedEarlier )
			RawFree ( iIndex );
		m_dFreedEarlier.Resize ( 0 );
		if ( m_dFreed.IsEmpty () )
			return;
		// no row refers to these, so whoever comes from now on never sees them
		m_dFreedEarlier.SwapData ( m_dFreed );
		m_dLeft[iNext].store ( 0, std::memory_order_relaxed );
		m_iEarlierReaders = m_iTurn.exchange ( iNext, std::memory_order_acq_rel ) / 2;
	}
}

CVexArena::TagDesc_t * CVexArena::FindTag ( int iTag )
{
	if ( !m_iPages )
		return nullptr;
	TagDesc_t * pEnd = m_pTags + *m_pTagCount;
	TagDesc_t * pTag = std::lower_bound (
		m_pTags, pEnd, iTag, [] ( const TagDesc_t & tTag, int iFind ) { return tTag.m_iTag < iFind; } );
	return pTag < pEnd && pTag->m_iTag == iTag ? pTag : nullptr;
}

bool CVexArena::AddLog ( TagDesc_t & tTag )
{
	int iLog = RawAlloc ( sizeof ( TagLog_t ) );
	if ( iLog < 0 )
		return false;
	GetLog ( iLog ).m_iUsed = 0;
	GetLog ( iLog ).m_iNext = tTag.m_iLogHead;
	tTag.m_iLogHead = iLog;
	return true;
}

CVexArena::TagDesc_t * CVexArena::AddTag ( int iTag )
{
	TagDesc_t tTag = { iTag, 0, -1 };
	if ( *m_pTagCount == MAX_TAGS || !AddLog ( tTag ) )
		return nullptr;
	TagDesc_t * pTag = m_pTags + ( *m_pTagCount )++;
	for ( ; pTag > m_pTags && pTag[-1].m_iTag > iTag; pTag-- )
		*pTag = pTag[-1];
	*pTag = tTag;
	return pTag;
}

int CVexArena::TaggedAlloc ( int iTag, int iBytes )
{
	if ( !m_iPages )
		return -1;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	FreeUnread ();
	TagDesc_t * pTag = FindTag ( iTag );
	if ( !pTag )
		pTag = AddTag ( iTag );
	if ( !pTag || ( GetLog ( pTag->m_iLogHead ).m_iUsed == LOG_ENTRIES && !AddLog ( *pTag ) ) )
		return -1;

	int iIndex = RawAlloc ( iBytes );
	if ( iIndex < 0 )
		return -1;
	m_pBase[iIndex - 2] = uint32_t ( pTag->m_iLogHead );
	m_pBase[iIndex - 1] = uint32_t ( iTag );
	TagLog_t & tLog = GetLog ( pTag->m_iLogHead );
	tLog.m_dEntries[tLog.m_iUsed++] = iIndex;
	pTag->m_iAllocs++;
	return iIndex;
}

void CVexArena::TaggedFreeIndex ( int iTag, int iIndex )
{
	if ( !m_iPages )
		return;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	TagDesc_t * pTag = FindTag ( iTag );
	if ( !pTag )
		return;

	int iLog = int ( m_pBase[iIndex - 2] );
	m_pBase[iIndex - 1] = m_pBase[iIndex - 2] = uint32_t ( -1 );
	m_dFreed.Add ( iIndex );
	FreeUnread ();

	TagLog_t & tLog = GetLog ( iLog );
	int * pEntry = std::find ( tLog.m_dEntries, tLog.m_dEntries + tLog.m_iUsed, iIndex );
	*pEntry = tLog.m_dEntries[--tLog.m_iUsed];
	if ( !tLog.m_iUsed )
	{
		int * pLink = &pTag->m_iLogHead;
		while ( *pLink != iLog )
			pLink = &GetLog ( *pLink ).m_iNext;
		*pLink = tLog.m_iNext;
		RawFree ( iLog );
	}
	if ( !--pTag->m_iAllocs )
		RemoveTag ( pTag );
}

bool CVexArena::GetList ( uint32_t uPlace, uint64_t uDocid, VecTraits_T<const uint32_t> & dList ) const
{
	const int64_t iWords = int64_t ( m_iPages ) * ( PAGE_SIZE / int ( sizeof ( uint32_t ) ) );
	if ( uPlace < UPDATED_LIST_HEADER - 1 || uPlace >= iWords )
		return false;
	const uint32_t * pCount = m_pBase + uPlace;
	if ( vexRowDocid ( pCount - ( UPDATED_LIST_HEADER - 1 ) ) != uDocid || *pCount >= iWords - uPlace )
		return false;
	dList = { pCount + 1, *pCount };
	return true;
}

void CVexArena::TaggedFreeTag ( int iTag )
{
	if ( !m_iPages )
		return;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	TagDesc_t * pTag = FindTag ( iTag );
	if ( !pTag )
		return;
	for ( int iLog = pTag->m_iLogHead; iLog >= 0; iLog = GetLog ( iLog ).m_iNext )
		for ( int i = 0; i < GetLog ( iLog ).m_iUsed; i++ )
			RawFree ( GetLog ( iLog ).m_dEntries[i] );
	RemoveTag ( pTag );
}

void CVexArena::RemoveTag ( TagDesc_t * pTag )
{
	for ( int iLog = pTag->m_iLogHead; iLog >= 0; )
	{
		int iNext = GetLog ( iLog ).m_iNext;
		RawFree ( iLog );
		iLog = iNext;
	}
	( *m_pTagCount )--;
	std::copy ( pTag + 1, m_pTags + *m_pTagCount + 1, pTag );
}
