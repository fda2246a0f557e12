// Chunks of documents without those that other indexes hide. Documents and lists both ascend, so each list is passed
// along once, a chunk at a time. For the documents of words; others ask KilledIds_c.

#pragma once

#include "index/query.h"
#include "match/eval_node.h"

#include <vector>

class KilledDocs_c
{
public:
	/// The lists must stay where they are.
	explicit KilledDocs_c ( const KillListVector & dLists );

	/// Documents ascend anew, as those of another segment.
	void Restart ();
	/// Of a chunk with the mark behind it. Returns the others: where they are, or copied into pOthers with a mark of
	/// their own. There may be none.
	VecTraits_T<const ExtDoc_t> Drop ( VecTraits_T<const ExtDoc_t> dDocs, ExtDoc_t * pOthers );

private:
	struct List_t
	{
		KillListTrait_t m_dIds;
		KillListTrait_t m_dNear; ///< from the first document of the chunk to its last

		void Seek ( uint64_t uFirst, uint64_t uLast );
	};
	std::vector<List_t> m_dLists;
	bool m_dKilled[ExtNode_i::MAX_CHUNK]; ///< of a chunk
	uint64_t m_dBits[512];				  ///< of the ids from its first document to its last

	VecTraits_T<const ExtDoc_t> DropClose ( VecTraits_T<const ExtDoc_t> dDocs, ExtDoc_t * pOthers );
	/// True when there are any.
	bool Mark ( VecTraits_T<const uint64_t> dIds, VecTraits_T<const ExtDoc_t> dDocs );
};
