// OR of many words for rankers that look at hits. Joined two by two, the hits of the first word would be copied once
// for each word behind it.

#pragma once

#include "match/long_or_node.h"
#include "match/merge_heap.h"

class ExtManyOr_c final : public ExtLongOr_c
{
public:
	/// From so many words on it is faster than a chain, also where a filter leaves few documents.
	static constexpr int MIN_OPERANDS = 16;

	/// Takes over the operands. Their hits must be sorted by place.
	ExtManyOr_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtManyOr", iLevel ); }

private:
	MergeHeap_c<std::pair<uint64_t, uint32_t>> m_tNextDocs; ///< the next document of each operand
	std::vector<uint32_t> m_dEnded; ///< operands that need their next chunk, once nobody asks for hits of the last one

	std::vector<uint32_t> m_dOwners; ///< the operands that have a document, for all documents of the chunk
	size_t m_dFirstOwner[MAX_CHUNK + 1];
	HitDoc_t m_tHitDoc;
	std::vector<ExtHit_t> m_dFound; ///< all hits of that document
	size_t m_uRead = 0;

	void FindHits ( int iDoc );
};
