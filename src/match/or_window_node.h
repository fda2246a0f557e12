// OR for rankers that look at no hits. Documents are not merged one by one: each operand adds its weights to an array
// over the next few thousand ids, which is then read in order.

#pragma once

#include "match/doc_window.h"
#include "match/long_or_node.h"

class ExtOrWindow_c final : public ExtLongOr_c
{
public:
	/// Takes over the operands. Their documents must have no attributes.
	ExtOrWindow_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtOrWindow", iLevel ); }

private:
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

	int TakeDocs ( int iFirst, int iWanted );
	void FillWindow ();
	uint64_t AddDocs ( Operand_t & tOperand );
};
