// Tells for each disk chunk which of its own documents later ones hide. Most ids of their kill-lists never were in it,
// and a search would look each match up in all of these.

#pragma once

#include "rt/snapshot.h"

/// Lists for all chunks; those of the first ones may be known, up to what these hide in each other. Takes a while, so
/// not under the locks that commits wait for.
HiddenDocs_t vexFindHidden ( const ChunkList_t & dChunks, const HiddenDocs_t & dKnown = {} );
/// The list of one chunk that is new among older and later ones.
KlistPtr_t vexFindHiddenIn ( const ChunkList_t & dChunks, int64_t iChunk );
