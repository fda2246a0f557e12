// What ORs of any number of operands share.

#pragma once

#include "match/eval_node.h"

#include <memory>
#include <vector>

class ExtLongOr_c : public ExtNode_i
{
public:
	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	int GetQwords ( ExtQwordsHash_t & hQwords ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override;
	bool GotHitless () override;
	uint64_t GetWordID () const override;

protected:
	struct Operand_t
	{
		std::unique_ptr<ExtNode_i> m_pNode;
		const ExtDoc_t * m_pDoc = nullptr; ///< the next one in its chunk; null between two of them
	};
	std::vector<Operand_t> m_dOperands;

	/// Takes over the operands.
	explicit ExtLongOr_c ( const vex::Vector_T<ExtNode_i *> & dOperands );
	void DebugDumpT ( const char * sName, int iLevel );
};
