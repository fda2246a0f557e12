// What an AND or OR has many times, as in "a* a* a*": one node for all of it, since each wildcard may stand for a
// thousand words, and a chain of operators would copy their hits again and again.

#pragma once

#include "match/boolean_nodes.h"

#include <vector>

struct XQNode_t;

/// Operands that differ in nothing but their place in the query, in its order. Most often it is only one.
struct EqualOperands_t
{
	std::vector<int> m_dOperands;  ///< their numbers
	std::vector<int> m_dDistances; ///< of each from the first one, in the query
};
/// Has every operand once. The operands' words come first.
std::vector<EqualOperands_t> vexFindEqualOperands ( const XQNode_t & tNode );

class ExtRepeated_c final : public ExtAnd_c
{
public:
	/// Takes over the nodes of the first operand and of the last one, which is not asked for hits: it has the weight of
	/// all but the first, as a word counts only once.
	ExtRepeated_c (
		ExtNode_i * pFirst, ExtNode_i * pLast, std::vector<int> && dDistances, const IVexQwordSetup & tSetup )
		: ExtAnd_c ( pFirst, pLast, tSetup ), m_dDistances ( std::move ( dDistances ) )
	{
	}

	void Reset ( const IVexQwordSetup & tSetup ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override;
	int GetDocsCount () override { return m_pLeft->GetDocsCount (); }
	uint64_t GetWordID () const override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtRepeated:", iLevel ); }

private:
	const std::vector<int> m_dDistances;
	HitDoc_t m_tHitDoc;
	std::vector<ExtHit_t> m_dFound; ///< all hits that the first operand has in that document
	// the next hit to hand out, and for which operand; those at one place of the document are repeated together
	size_t m_uPlace = 0; ///< the first hit there
	size_t m_uHit = 0;
	size_t m_uOperand = 0;

	void FindHits ( int iDoc );
	/// Adds hits to the chunk; false when it is full before the document ends.
	bool RepeatHits ( int & iHits );
};
