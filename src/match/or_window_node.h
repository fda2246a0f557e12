// OR for rankers that look at no hits. Documents are not merged one by one: each operand adds its weights to an array
// over the next few thousand ids, which is then read in order.

#pragma once

#include "match/boolean_nodes.h"

class ExtOrWindow_c final : public ExtTwofer_c
{
public:
	/// Takes over both operands. Their documents must have no attributes.
	ExtOrWindow_c ( ExtNode_i * pLeft, ExtNode_i * pRight, const IVexQwordSetup & tSetup );
	~ExtOrWindow_c () override;

	void Reset ( const IVexQwordSetup & tSetup ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtOrWindow", iLevel ); }

private:
	class Window_c;
	struct Operand_t
	{
		ExtNode_i * m_pNode;
		ExtOrWindow_c * m_pInner; ///< the node when it is one of these
		const ExtDoc_t * m_pDoc = nullptr;
		uint64_t m_uNext = 0; ///< the next document; 0 when it is not known yet

		explicit Operand_t ( ExtNode_i * pNode );
		void AddTo ( Window_c & tWindow );
	};
	Operand_t m_tFirst;
	Operand_t m_tSecond;
	std::unique_ptr<Window_c> m_pWindow; ///< only the topmost of nested nodes needs one

	uint64_t GetNext () const { return std::min ( m_tFirst.m_uNext, m_tSecond.m_uNext ); }
	void AddTo ( Window_c & tWindow );
};
