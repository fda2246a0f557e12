// Which places of a document match a phrase, a proximity or a NEAR operator. A matcher gets the hits that all operands
// have in a document, in the order of their places, and adds the matches; of several hits at one place the last query
// position comes first, so that a hit which ends a match is seen before one that begins another. Matches are missing
// when the search is overdue.

#pragma once

#include "base/vector.h"
#include "match/eval_node.h"

struct XQNode_t;

using ExtOperands_t = vex::Vector_T<ExtNode_i *>;

/// The words in their order and at their distances.
class FSMphrase
{
public:
	static constexpr const char * NAME = "ExtPhrase";

	FSMphrase ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void FindMatches ( VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound );

private:
	struct State_t
	{
		int m_iOperand;		 ///< the last one that was found
		uint32_t m_uNextPos; ///< where the next one must stand
		uint32_t m_uStart;
	};
	vex::Vector_T<int> m_dAtomPos;
	vex::Vector_T<int> m_dGaps; ///< from each word to the next one
	vex::Vector_T<State_t> m_dStates;
	uint32_t m_uQposMask;

	/// True when a match ends here; tTarget is the match.
	bool HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget );
};

/// All words within a window, in any order.
class FSMproximity
{
public:
	static constexpr const char * NAME = "ExtProximity";

	FSMproximity ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void FindMatches ( VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound );

private:
	static constexpr uint32_t EMPTY = UINT32_MAX;

	const int m_iMaxDistance;
	const int m_iOperands;
	const int m_iMinAtomPos;
	const int m_iSpan; ///< from the first word of the query to the last
	uint32_t m_uExpPos = 0;
	vex::Vector_T<uint32_t> m_dProx; ///< where each query position was seen last
	vex::Vector_T<int> m_dDeltas;
	int m_iWords = 0;
	int m_iLeftmost = -1;
	uint32_t m_uQposMask;

	void ResetFSM ();
	bool HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget );
};

/// A chain of operands, each near the one before it, in any order. A place of the document counts for one operand only.
/// Of more than two, words that are repeated hold the chain together.
class FSMmultinear
{
public:
	static constexpr const char * NAME = "ExtMultinear";

	FSMmultinear ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void FindMatches ( VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound );

private:
	const uint64_t m_uNear;
	const bool m_bQposMask;
	vex::Vector_T<int> m_dAtomPos;

	// the chain of more than two operands
	VecTraits_T<const ExtHit_t> m_dHits;
	vex::Vector_T<const ExtHit_t *> m_dHeld; ///< of each operand the hit that counts, null for none
	int m_iHeld = 0;
	int m_iFirst = 0; ///< the operand that stands first, and the last one
	int m_iLast = 0;
	uint32_t m_uStart = 0;
	bool m_bChoice = false; ///< some places could count for another operand

	/// On the way to an operand that is still missing.
	struct Step_t
	{
		const ExtHit_t * m_pHit;
		int m_iFrom; ///< the step whose operand gives up this place for it; negative for a new place
	};
	vex::Vector_T<Step_t> m_dSteps;
	vex::Vector_T<uint8_t> m_dSeen; ///< operands that have a step

	static int GetOperand ( const ExtHit_t & tHit ) { return tHit.m_uNodepos - 1; }
	/// The first place that is too far behind a hit.
	uint64_t GetReach ( const ExtHit_t & tHit ) const;
	void FindPairs ( VecTraits_T<const ExtHit_t> dHits, vex::Vector_T<ExtHit_t> & dFound ) const;
	void FindChains ( VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound );
	void Forget ();
	/// Lets a place count for an operand that the chain lacks, and returns its hit; null when it has all of them.
	const ExtHit_t * Hold ( VecTraits_T<const ExtHit_t> dPlace );
	const ExtHit_t * HoldByExchange ( VecTraits_T<const ExtHit_t> dPlace );
	void Repeat ( VecTraits_T<const ExtHit_t> dPlace );
	void FindFirst ();
	VecTraits_T<const ExtHit_t> GetHitsThere ( const ExtHit_t * pHit ) const;
	ExtHit_t MakeMatch ( const ExtHit_t & tLast ) const;
};
