// A second form of a disk chunk, to be changed while searches and updates go on with the first one. Then it takes its
// place, once the updates that have come meanwhile are repeated.

#pragma once

#include "rt/chunk_files.h"
#include "rt/snapshot.h"

struct ChunkCopy_t
{
	const NewChunkFiles_c m_tFiles; ///< at first the same as those of the other one
	ChunkPtr_t m_pChunk;

	explicit ChunkCopy_t ( const CVexString & sBase ) : m_tFiles ( sBase ) {}
};
