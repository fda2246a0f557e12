// What ORs of any number of operands share.

#pragma once

#include "match/operator_node.h"

#include <memory>
#include <vector>

class ExtLongOr_c : public ExtOperator_c
{
public:
	void Reset ( const IVexQwordSetup & tSetup ) override;
	bool AddWords ( std::vector<ExtLeaf_c *> & dWords ) final { return AddAllWords ( dWords ); }

protected:
	struct Operand_t
	{
		std::unique_ptr<ExtNode_i> m_pNode;
		const ExtDoc_t * m_pDoc = nullptr; ///< the next one in its chunk; null between two of them
	};
	std::vector<Operand_t> m_dOperands;

	/// Takes over the operands.
	ExtLongOr_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup );
	ExtNode_i * GetOperand ( size_t uOperand ) const final
	{
		return uOperand < m_dOperands.size () ? m_dOperands[uOperand].m_pNode.get () : nullptr;
	}
};
