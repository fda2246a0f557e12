// Makes one answer of those that several percolate indexes give for the same documents.

#pragma once

#include "percolate/match_result.h"

struct CPqResult
{
	PercolateMatchResult_t m_dResult;
	/// The ids of the documents, whose numbers in the result count from 1. Entry 0 is no document.
	CVexFixedVector<uint64_t> m_dDocids;
};

/// The answers lose their queries. The indexes of a sharded request each know how many queries there are in all.
void MergePqResults ( VecTraits_T<CPqResult *> dAnswers, CPqResult & tMerged, bool bSharded );
