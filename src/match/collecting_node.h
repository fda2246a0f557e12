// What nodes share that look at the places of their operands' matches to decide whether a document matches: they find
// its hits before they hand it out. These are kept until the next chunk; the last document of a chunk always has all of
// its hits, however many they are.

#pragma once

#include "match/operand_reader.h"
#include "match/operator_node.h"

#include <vector>

class ExtCollecting_c : public ExtOperator_c
{
public:
	using ExtOperator_c::ExtOperator_c;

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () final;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) final;
	bool GotHitless () override { return false; }

protected:
	std::vector<OperandReader_c> m_dOperands;
	vex::Vector_T<ExtHit_t> m_dFound;

	/// Takes over the operand.
	void AddOperand ( ExtNode_i * pOperand ) { m_dOperands.emplace_back ( pOperand ); }
	ExtNode_i * GetOperand ( size_t uOperand ) const final
	{
		return uOperand < m_dOperands.size () ? &m_dOperands[uOperand].Node () : nullptr;
	}

	/// Looks at the next document that may match, and adds its hits and itself when it does. False at the end.
	virtual bool FindNext () = 0;
	ExtDoc_t & AddDoc ( const ExtDoc_t & tDoc ) { return CopyDoc ( m_iDocs++, tDoc ); }
	/// Moves all operands to the next document that they have in common, the current one included. False at the end.
	bool FindCommonDoc ();
	void NextDocs ();

private:
	int64_t m_iRead = 0;
};
