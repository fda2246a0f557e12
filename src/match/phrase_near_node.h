// PHRASE, PROXIMITY and NEAR: documents that have all operands, at places that a matcher accepts.

#pragma once

#include "match/operand_reader.h"
#include "match/position_matchers.h"

class ExtNWayT : public ExtCollecting_c
{
public:
	/// Takes over the operands, in the order of the query.
	ExtNWayT ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, bool bPhrase );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override { m_tChain.Node ().HintDocid ( uMinID ); }
	int GetQwords ( ExtQwordsHash_t & hQwords ) override { return m_tChain.Node ().GetQwords ( hQwords ); }
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override { m_tChain.Node ().SetQwordsIDF ( hQwords ); }
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override
	{
		m_tChain.Node ().GetTerms ( hQwords, dTerms );
	}
	uint64_t GetWordID () const override { return m_tChain.Node ().GetWordID (); }

protected:
	OperandReader_c m_tChain; ///< AND over the operands, the rarest first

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

	void DebugDump ( int iLevel ) override
	{
		DebugDumpName ( FSM::NAME, iLevel );
		m_tChain.Node ().DebugDump ( iLevel + 1 );
	}

private:
	bool FindNext () override
	{
		const ExtDoc_t * pDoc = m_tChain.GetDoc ();
		if ( !pDoc )
			return false;
		const int64_t iBefore = m_dFound.GetLength ();
		FSM::FindMatches ( ReadHits (), m_dFound );
		if ( m_dFound.GetLength () > iBefore )
		{
			ExtDoc_t & tDoc = AddDoc ( *pDoc );
			tDoc.m_uHitlistOffset = UINT64_MAX;
			tDoc.m_uDocFields = 1u << ( HitPos::GetField ( m_dFound[iBefore].m_uHitpos ) & 31 );
		}
		m_tChain.NextDoc ();
		return true;
	}
};
