// Where an index is larger than the memory, the texts of what was found lie anywhere on the disk. Copied one by one,
// each costs a wait of its own, and the system reads megabytes around it.

#pragma once

#include "base/vector.h"

class IVexMatchSorter;
struct ValuePools_t;

/// Brings the texts that the matches still have in the pools into memory, many at a time. Takes next to no time when
/// they are there. Pools as in MakeSortersStandalone().
void vexFetchTexts ( VecTraits_T<IVexMatchSorter *> dSorters, VecTraits_T<const ValuePools_t> dPools );
