// Documents that have the left operand somewhere without the right one close behind it.

#pragma once

#include "match/operand_list.h"

class ExtNotNear_c final : public ExtOperandList_c
{
public:
	/// Takes over both operands.
	ExtNotNear_c ( ExtNode_i * pLeft, ExtNode_i * pRight, const IVexQwordSetup & tSetup, int iDistance );

	bool GotHitless () override { return m_dOperands[0].Node ().GotHitless () || m_dOperands[1].Node ().GotHitless (); }
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtNotNear_c:", iLevel ); }

private:
	const int m_iDistance;
	const SearchLimits_c & m_tLimits;

	bool FindNext () override;
};
