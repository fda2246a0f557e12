// PHRASE, PROXIMITY and NEAR: documents that have all operands, at places that a matcher accepts.

#pragma once

#include "match/collecting_node.h"
#include "match/position_matchers.h"

class ExtNWayT : public ExtCollecting_c
{
public:
	/// Takes over the operands, in the order of the query.
	ExtNWayT ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, bool bPhrase );

protected:
	/// AND over the operands, the rarest first.
	OperandReader_c & Chain () { return m_dOperands[0]; }
	/// All hits of the current document, in the order that matchers need.
	const vex::Vector_T<ExtHit_t> & ReadHits ();

private:
	vex::Vector_T<ExtHit_t> m_dDocHits;
};

template <typename FSM> class ExtNWay_c final : public ExtNWayT, private FSM
{
public:
	ExtNWay_c ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs )
		: ExtNWayT ( dOperands, tArgs, std::is_same_v<FSM, FSMphrase> ), FSM ( dOperands, tNode, tArgs )
	{
	}

	void DebugDump ( int iLevel ) override { DebugDumpT ( FSM::NAME, iLevel ); }

private:
	bool FindNext () override
	{
		const ExtDoc_t * pDoc = Chain ().GetDoc ();
		if ( !pDoc )
			return false;
		const int64_t iBefore = m_dFound.GetLength ();
		FSM::FindMatches ( ReadHits (), m_tLimits, m_dFound );
		if ( m_dFound.GetLength () > iBefore )
		{
			ExtDoc_t & tDoc = AddDoc ( *pDoc );
			tDoc.m_uHitlistOffset = UINT64_MAX;
			tDoc.m_uDocFields = 1u << ( HitPos::GetField ( m_dFound[iBefore].m_uHitpos ) & 31 );
		}
		Chain ().NextDoc ();
		return true;
	}
};
