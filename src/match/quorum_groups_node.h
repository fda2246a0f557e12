// Quorum of groups of words, as keywords with their other forms make them, and of words that the query repeats. Unlike
// ExtQuorum_c it looks at no places to find documents.

#pragma once

#include "match/merged_hits.h"
#include "match/operator_node.h"
#include "match/position_matchers.h"
#include "match/term_nodes.h"

class FieldSums_c;

class ExtQuorumGroups_c final : public ExtOperator_c
{
public:
	/// Tests turn it off.
	static inline bool m_bEnabled = true;

	/// Null when some operand is no word and no group of its forms, when places alone tell how often a document has a
	/// repeated one, and where all that is read has to be charged. Otherwise takes them over.
	static ExtQuorumGroups_c * Create ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, int iThreshold );

	/// From now on documents tell in m_uHitlistOffset what their fields weigh, added up for each word that counts. In
	/// whatever order words stand, proximity is no greater. The sums must stay where they are.
	void TellFieldSums ( const FieldSums_c & tSums ) { m_pFieldSums = &tSums; }

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtQuorumGroups", iLevel ); }

private:
	struct Group_t
	{
		std::unique_ptr<ExtNode_i> m_pNode; ///< a word, or an OR of the words
		std::vector<ExtLeaf_c *> m_dWords;
		vex::Vector_T<int> m_dRepeats;	   ///< only of a single word
		float m_fWeight = 1.0f;			   ///< of a repeated word, whose documents tell how often they have it
		const ExtDoc_t * m_pDoc = nullptr; ///< the next one, or the mark behind the last one of the chunk
		bool m_bEnd = false;

		/// How many operands the next document has here.
		int Count () const;
	};
	std::vector<Group_t> m_dGroups; ///< in the order of the query, which decides how weights are rounded
	const int m_iThreshold;
	const FieldSums_c * m_pFieldSums = nullptr; ///< null when nobody wants to know
	HitDoc_t m_tHitDoc;
	MergedHits_c m_tHits;

	ExtQuorumGroups_c ( std::vector<Group_t> dGroups, const TreeArgs_t & tArgs, int iThreshold );
	ExtNode_i * GetOperand ( size_t uOperand ) const override
	{
		return uOperand < m_dGroups.size () ? m_dGroups[uOperand].m_pNode.get () : nullptr;
	}
	VecTraits_T<const int> GetRepeats ( size_t uOperand ) const override { return m_dGroups[uOperand].m_dRepeats; }
	void TellPlaces ();
	void OpenHits ( int iDoc );
};
