// Documents that have both operands in one sentence, or in one paragraph. Indexes mark the borders of these with words
// of their own.

#pragma once

#include "match/collecting_node.h"

class ExtUnit_c final : public ExtCollecting_c
{
public:
	/// Takes over all three.
	ExtUnit_c ( ExtNode_i * pFirst, ExtNode_i * pSecond, ExtNode_i * pBorders, const IVexQwordSetup & tSetup );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtSentence", iLevel ); }

private:
	OperandReader_c m_tBorders;

	bool FindNext () override;
	/// Adds the hits that share a unit with one of the other operand.
	void FilterHits ( bool bBorders );
};
