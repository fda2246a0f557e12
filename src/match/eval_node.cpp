/*
 * Supplies what nodes share: a small store of memory blocks for each thread, the empty state they
 * start in, room for attributes, and the guess whether a caller reads on or jumps. NoteHint()
 * makes that guess from the last chunk, and TakeLooks() uses it for the next.
 */
#include "match/eval_node.h"

#include "match/posting_reader.h"

#include <cstdio>
#include <new>

namespace
{
/// The memory of finished nodes, the last one first.
struct FreeBlocks_t
{
	static constexpr int MAX_BLOCKS = 32;
	struct Block_t
	{
		void * m_pMemory;
		size_t m_uBytes;
	};
	Block_t m_dBlocks[MAX_BLOCKS];
	int m_iBlocks = 0;

	~FreeBlocks_t ()
	{
		while ( m_iBlocks )
			::operator delete ( m_dBlocks[--m_iBlocks].m_pMemory, ReusedMemory_c::ALIGNMENT );
		m_iBlocks = MAX_BLOCKS; // takes nothing more
	}
};
thread_local FreeBlocks_t g_tFreeBlocks;
} // namespace

void * ReusedMemory_c::operator new ( size_t uBytes )
{
	FreeBlocks_t & tFree = g_tFreeBlocks;
	for ( int i = tFree.m_iBlocks; i-- > 0; )
		if ( tFree.m_dBlocks[i].m_uBytes == uBytes )
		{
			void * pMemory = tFree.m_dBlocks[i].m_pMemory;
			// The last block fills the gap, so the used entries stay together.
			tFree.m_dBlocks[i] = tFree.m_dBlocks[--tFree.m_iBlocks];
			return pMemory;
		}
	return ::operator new ( uBytes, ALIGNMENT );
}

// The virtual destructor of ExtNode_i makes uBytes the size of the real class, which operator new
// compares for an exact fit.
void ReusedMemory_c::operator delete ( void * pMemory, size_t uBytes )
{
	FreeBlocks_t & tFree = g_tFreeBlocks;
	if ( tFree.m_iBlocks < FreeBlocks_t::MAX_BLOCKS )
		tFree.m_dBlocks[tFree.m_iBlocks++] = { pMemory, uBytes };
	else
		::operator delete ( pMemory, ALIGNMENT );
}

ExtNode_i::ExtNode_i ( const IVexQwordSetup & tSetup ) : m_tLimits ( *tSetup.m_pLimits )
{
	// Until the first chunk is made, both arrays read as empty.
	m_dDocs[0].m_uDocid = DOCID_MAX;
	m_dHits[0].m_uDocid = DOCID_MAX;
}

void ExtNode_i::AllocDocinfo ( const IVexQwordSetup & tSetup )
{
	m_iStride = std::max ( tSetup.m_iInlineRowitems, 0 );
	m_dRows.reset ( m_iStride ? new uint32_t[int64_t ( m_iStride ) * ( MAX_CHUNK + 1 )] : nullptr );
}

void ExtNode_i::NoteHint ( uint64_t uMinID, float fMany )
{
	if ( !m_iDocs )
	{
		m_iLooks = 1;
		return;
	}
	// Five documents from 100 to 500 lie 100 apart on average. With fMany at 0.5 a gap of more
	// than 50 ids counts as a jump, so a hint of 552 cuts the next chunk to one look and 551 does
	// not.
	const uint64_t uLast = m_dDocs[m_iDocs - 1].m_uDocid;
	if ( m_iDocs > 1 )
		m_fDistance = float ( uLast - m_dDocs[0].m_uDocid ) / float ( m_iDocs - 1 );
	else
		m_fDistance *= 1.125f; // a single document tells nothing, and what is known gets old
	// what lies between would be read for nothing
	if ( uMinID > uLast && float ( uMinID - uLast - 1 ) > m_fDistance * fMany )
		m_iLooks = 1;
}

void ExtNode_i::PrintIndent ( int iLevel )
{
	printf ( "%*s", iLevel * 4, "" );
}

void ExtNode_i::DebugDumpName ( const char * sName, int iLevel )
{
	PrintIndent ( iLevel );
	printf ( "%s\n", sName );
}

void ExtNode_i::DebugDump ( int iLevel )
{
	DebugDumpName ( "ExtNode", iLevel );
}
