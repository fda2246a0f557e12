// OR for rankers that look at no hits. Documents are not merged one by one: each operand adds its weights to an array
// over the next few thousand ids, which is then read in order.

#pragma once

#include "match/doc_window.h"
#include "match/operator_node.h"

#include <memory>
#include <vector>

class ExtOrWindow_c final : public ExtOperator_c
{
public:
	/// Takes over the operands. Their documents must have no attributes.
	ExtOrWindow_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * ) override;
	bool AddWords ( std::vector<ExtLeaf_c *> & dWords ) override { return AddAllWords ( dWords ); }
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtOrWindow", iLevel ); }

private:
	struct Operand_t
	{
		std::unique_ptr<ExtNode_i> m_pNode;
		const ExtDoc_t * m_pDoc = nullptr; ///< the next one in its chunk; null between two of them
	};
	std::vector<Operand_t> m_dOperands;

	struct Cell_t
	{
		float m_fWeight = -0.0f; ///< unlike 0, it leaves every number as it is
		uint32_t m_uFields = 0;
	};
	std::unique_ptr<DocWindow_T<Cell_t>> m_pWindow;
	/// The next document of each operand: apart from the operands, since all are looked at for each window. 0 when it
	/// is not known yet.
	std::vector<uint64_t> m_dNext;
	uint64_t m_uNext = 0; ///< the least of them

	ExtNode_i * GetOperand ( size_t uOperand ) const override
	{
		return uOperand < m_dOperands.size () ? m_dOperands[uOperand].m_pNode.get () : nullptr;
	}
	int TakeDocs ( int iFirst, int iWanted );
	void FillWindow ();
	uint64_t AddDocs ( Operand_t & tOperand );
};
