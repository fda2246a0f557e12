// AND of groups of words, as keywords with their synonyms and other forms make them: a document needs a word of each.
// The rarest group names documents by the chunk, and the words of all others only tell which of these they have. In a
// chain of ExtAnd_c each group would read on by itself, in the lists of all of its words.

#pragma once

#include "match/boolean_nodes.h"
#include "match/merged_hits.h"
#include "match/position_matchers.h"

class ExtAndGroups_c final : public ExtOperator_c
{
public:
	/// Tests turn it off.
	static inline bool m_bEnabled = true;

	/// Null when some operand is no group of words, and where the chain is faster or has to be charged for what it
	/// reads. Otherwise takes them over.
	static ExtAndGroups_c * Create ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtAndGroups:", iLevel ); }

private:
	using Docs_t = VecTraits_T<const ExtDoc_t>;
	struct Group_t
	{
		std::unique_ptr<ExtNode_i> m_pNode; ///< a word, or an OR of the words
		std::vector<ExtLeaf_c *> m_dWords;
		Docs_t m_dFound;					   ///< what it has of the documents that were asked about last
		std::unique_ptr<ExtDoc_t[]> m_dJoined; ///< the same, added up from several words

		int64_t CountPostings () const;
	};
	std::vector<Group_t> m_dGroups; ///< in the order of the query, which decides how weights are rounded
	std::vector<Group_t *> m_dByRarity;
	Docs_t m_dNamed; ///< in the chunk of the rarest group: those that no other one was asked about yet

	HitDoc_t m_tHitDoc;
	MergedHits_c m_tHits;

	ExtAndGroups_c ( std::vector<Group_t> dGroups, const TreeArgs_t & tArgs );
	ExtNode_i * GetOperand ( size_t uOperand ) const override
	{
		return uOperand < m_dGroups.size () ? m_dGroups[uOperand].m_pNode.get () : nullptr;
	}
	static bool IsFaster ( const std::vector<Group_t> & dGroups );
	void SortByRarity ();
	bool NameDocs ();
	static Docs_t FindDocs ( Group_t & tGroup, Docs_t dDocs );
	void OpenHits ( int iDoc );
};
