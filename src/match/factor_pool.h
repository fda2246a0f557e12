// The packed factors of the documents that a search may still show, see vexlorudf.h.

#pragma once

#include "index/ranking_data.h"
#include "match/ranking_factors.h"

#include <memory>
#include <vector>

/// A document's factors stay until the batch after the next one starts, or for as long as somebody holds a reference.
class FactorPool_c
{
public:
	VexFactorHash_t m_dBuckets; ///< empty until the first document

	static int64_t GetMaxPackedLength ( const RankingFactors_c & tFactors );

	void Add ( RankingFactors_c & tFactors, uint64_t uDocid, int iCapacity );
	// Nothing happens for documents that are gone.
	void AddRef ( uint64_t uDocid );
	void Release ( uint64_t uDocid );
	/// Drops what nobody refers to.
	void Flush ();

private:
	int64_t m_iElementSize = 0; ///< the hash entry lies behind it
	vex::Vector_T<uint8_t *> m_dFree;
	vex::Vector_T<VexFactorHashEntry_t *> m_dUnused; ///< may be in use again, or listed twice
	std::vector<std::unique_ptr<uint8_t[]>> m_dBlocks;

	VexFactorHashEntry_t *& GetBucket ( uint64_t uDocid )
	{
		return m_dBuckets[int64_t ( uDocid % uint64_t ( m_dBuckets.GetLength () ) )];
	}
	VexFactorHashEntry_t * Find ( uint64_t uDocid );
	void AddBlock ( int64_t iSlots );
};
