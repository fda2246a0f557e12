// What nodes share that look at the places of any number of operands.

#pragma once

#include "match/operand_reader.h"

#include <vector>

class ExtOperandList_c : public ExtCollecting_c
{
public:
	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	int GetQwords ( ExtQwordsHash_t & hQwords ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override;
	uint64_t GetWordID () const override;

protected:
	std::vector<OperandReader_c> m_dOperands;

	/// Takes over the operand.
	void AddOperand ( ExtNode_i * pOperand ) { m_dOperands.emplace_back ( pOperand ); }
	/// Moves all operands to the next document that they have in common, the current one included. False at the end.
	bool FindCommonDoc ();
	void NextDocs ();
	void DebugDumpT ( const char * sName, int iLevel );
};
