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

	/// Takes over the operands.
	ExtQuorum_c ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );

	void HintDocid ( uint64_t uMinID ) override;

private:
	vex::Vector_T<int> m_dCounts; ///< of each operand: how often the query has it
	int m_iThreshold;

	bool FindNext () override;
};
