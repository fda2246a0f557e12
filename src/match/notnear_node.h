// Documents that have the left operand somewhere without the right one close behind it.

#pragma once

#include "match/collecting_node.h"

class ExtNotNear_c final : public ExtCollecting_c
{
public:
	/// Takes over both operands.
	ExtNotNear_c ( ExtNode_i * pLeft, ExtNode_i * pRight, const IVexQwordSetup & tSetup, int iDistance );

	bool GotHitless () override { return ExtOperator_c::GotHitless (); }
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtNotNear_c:", iLevel ); }

private:
	const int m_iDistance;

	bool FindNext () override;
};
