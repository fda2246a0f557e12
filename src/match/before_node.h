// Documents that have all operands in the order of the query, within one field.

#pragma once

#include "match/collecting_node.h"
#include "match/merge_heap.h"
#include "match/position_matchers.h"

class ExtOrder_c final : public ExtCollecting_c
{
public:
	/// Takes over the operands.
	ExtOrder_c ( const ExtOperands_t & dOperands, const IVexQwordSetup & tSetup );

private:
	/// Hits of the first operands, one behind the other.
	struct Chain_t
	{
		vex::Vector_T<ExtHit_t> m_dHits;
		uint32_t m_uFrom = 0; ///< the last hit may stand here
		uint32_t m_uEnd = 0;  ///< and the next one here

		void Forget ();
		/// Of the next operand, or a better one of the last: what ends earlier leaves more room for the others.
		void Take ( const ExtHit_t & tHit, int iOperand );
	};
	Chain_t m_tChain;
	Chain_t m_tLater; ///< a shorter one that began later: once as long as the other, it is the better one

	MergeHeap_c<uint64_t> m_tNextHits; ///< places, and in the lower half the operands that have them

	static uint64_t GetKey ( const ExtHit_t & tHit, size_t uOperand )
	{
		return uint64_t ( HitWithField ( tHit ) ) << 32 | uOperand;
	}
	void ForgetChains ();
	bool FindMatches ();
	bool FindNext () override;
};
