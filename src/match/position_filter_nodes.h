// Words that count only at some places of a document: at the start or end of a field, or in a zone.

#pragma once

#include "match/operand_list.h"
#include "match/term_nodes.h"

/// Documents in which the word stands where ACCEPT allows it. ACCEPT says so for each hit.
template <typename ACCEPT> class ExtTermPos_c final : public ExtCollecting_c
{
public:
	/// Takes over the word.
	ExtTermPos_c ( ExtTerm_c * pTerm, ACCEPT && fnAccept, const IVexQwordSetup & tSetup )
		: m_tTerm ( pTerm ), m_fnAccept ( std::move ( fnAccept ) )
	{
		m_iAtomPos = pTerm->m_iAtomPos;
		AllocDocinfo ( tSetup );
	}

	void Reset ( const IVexQwordSetup & tSetup ) override
	{
		m_tTerm.Reset ( tSetup );
		ForgetFound ();
	}
	void HintDocid ( uint64_t uMinID ) override { m_tTerm.Node ().HintDocid ( uMinID ); }
	int GetQwords ( ExtQwordsHash_t & hQwords ) override { return m_tTerm.Node ().GetQwords ( hQwords ); }
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override { m_tTerm.Node ().SetQwordsIDF ( hQwords ); }
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override
	{
		m_tTerm.Node ().GetTerms ( hQwords, dTerms );
	}
	int GetDocsCount () override { return m_tTerm.Node ().GetDocsCount (); }
	int GetHitsCount () override { return m_tTerm.Node ().GetHitsCount (); }
	uint64_t GetWordID () const override { return m_tTerm.Node ().GetWordID (); }
	void DebugDump ( int iLevel ) override { m_tTerm.Node ().DebugDump ( iLevel ); }

private:
	OperandReader_c m_tTerm;
	ACCEPT m_fnAccept;

	/// The document's weight stays that of all its occurrences.
	bool FindNext () override
	{
		const ExtDoc_t * pDoc = m_tTerm.GetDoc ();
		if ( !pDoc )
			return false;
		const int64_t iBefore = m_dFound.GetLength ();
		for ( const ExtHit_t * pHit = m_tTerm.GetHit (); pHit; m_tTerm.NextHit (), pHit = m_tTerm.GetHit () )
			if ( m_fnAccept ( *pHit ) )
				m_dFound.Add ( *pHit );
		if ( m_dFound.GetLength () > iBefore )
			AddDoc ( *pDoc );
		m_tTerm.NextDoc ();
		return true;
	}
};

/// Documents that have both operands in one span of a zone.
class ExtAndZonespan_c final : public ExtOperandList_c
{
public:
	/// Takes over both operands.
	ExtAndZonespan_c (
		ExtNode_i * pLeft, ExtNode_i * pRight, const TreeArgs_t & tArgs, const vex::Vector_T<int> & dZones );

	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtAndZonespan:", iLevel ); }

private:
	ZoneChecker_i * m_pZoneChecker;
	const vex::Vector_T<int> m_dZones;

	bool IsSameZonespan ( const ExtHit_t & tLeft, const ExtHit_t & tRight ) const;
	bool FindNext () override;
};
