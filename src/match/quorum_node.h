// Documents that have at least some of the operands. A word that the query repeats is one operand that counts as often
// as it stands in the document, up to its number in the query.

#pragma once

#include "match/collecting_node.h"
#include "match/position_matchers.h"

class ExtQuorum_c final : public ExtCollecting_c
{
public:
	/// How many of the words a document needs.
	static int GetThreshold ( const XQNode_t & tNode, int iWords );

	/// Whether operands with the same words are spelled alike in the query, too: else only the first one has a place
	/// there. The later one loses its weight.
	static bool HaveSameTexts ( const ExtNode_i & tFirst, ExtNode_i & tLater );

	/// Takes over the operands.
	ExtQuorum_c ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );

	void HintDocid ( uint64_t uMinID ) override;

private:
	vex::Vector_T<int> m_dCounts;				///< of each operand: how often the query has it
	std::vector<vex::Vector_T<int>> m_dRepeats; ///< see GetRepeats()
	int m_iThreshold;

	VecTraits_T<const int> GetRepeats ( size_t uOperand ) const override { return m_dRepeats[uOperand]; }
	bool FindNext () override;
};
