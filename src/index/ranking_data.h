// What rankers keep of each document for the expressions that ask for it through IVexExtra.

#pragma once

#include "base/ordered_hash.h"
#include "index/match.h"
#include "index/schema.h"

/// Lies right behind the packed factors of its document.
struct VexFactorHashEntry_t
{
	uint64_t m_uDocID;
	int m_iRefCount;
	uint8_t * m_pPackedFactors;
	VexFactorHashEntry_t * m_pPrev;
	VexFactorHashEntry_t * m_pNext;
};
/// By document id modulo the number of buckets. EXTRA_GET_DATA_PACKEDFACTORS gives its address.
using VexFactorHash_t = CVexFixedVector<VexFactorHashEntry_t *>;

/// Factors as text, by document id. EXTRA_GET_DATA_RANKFACTORS gives its address.
using VexRankFactorsHash_t = CVexOrderedHash<CVexString, uint64_t, IdentityHash_fn, 256>;

/// For EXTRA_GET_DATA_RANKER_STATE the caller's pointer leads to a block of its own, which the ranker fills.
struct ExtraRankerState_t
{
	const IVexSchema * m_pSchema = nullptr;
	const int64_t * m_pFieldLens = nullptr; ///< total words of each field; can be null
	CVexAttrLocator m_tFieldLensLoc;		///< of the first of the fields' lengths in a document
	int64_t m_iTotalDocuments = 0;
	int m_iFields = 0;
	int m_iMaxQpos = 0;
};
