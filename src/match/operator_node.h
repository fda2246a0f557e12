// What all operators do alike: they hand on to their operands.

#pragma once

#include "match/eval_node.h"

class ExtOperator_c : public ExtNode_i
{
public:
	using ExtNode_i::ExtNode_i;

	int GetQwords ( ExtQwordsHash_t & hQwords ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override;
	bool GotHitless () override;
	uint64_t GetWordID () const override;

protected:
	/// Null behind the last one.
	virtual ExtNode_i * GetOperand ( size_t uOperand ) const = 0;
	/// How far behind it the query has the same operand again, for who takes it once. Ascending.
	virtual VecTraits_T<const int> GetRepeats ( size_t /* uOperand */ ) const { return {}; }
	/// AddWords() of an OR.
	bool AddAllWords ( std::vector<ExtLeaf_c *> & dWords ) const;
	void DebugDumpT ( const char * sName, int iLevel );

private:
	static int GetRepeatedQwords ( ExtNode_i & tOperand, VecTraits_T<const int> dRepeats, ExtQwordsHash_t & hQwords );
};
