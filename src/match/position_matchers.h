// Which places of a document match a phrase, a proximity or a NEAR operator. A matcher takes the hits that all operands
// have in a document, some at a time, and adds the matches that end there:
//
//   tMatcher.Start ();
//   for each part of the document
//       tMatcher.TakeHits ( dHits, tLimits, dFound );
//
// A part has no fewer hits than a chunk, unless it is the last one. Hits come in the order of their places, and those
// at one place together. There the last query position comes first, so that a hit which ends a match is seen before one
// that begins another. Matches are missing when the search is overdue.

#pragma once

#include "base/vector.h"
#include "match/eval_node.h"

#include <vector>

struct XQNode_t;

using ExtOperands_t = vex::Vector_T<ExtNode_i *>;

/// The words in their order and at their distances.
class FSMphrase
{
public:
	static constexpr const char * NAME = "ExtPhrase";

	FSMphrase ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void Start () { m_dStates.Resize ( 0 ); }
	void TakeHits ( VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound );

	/// Each operand has a place of its own in the query.
	bool HasOwnPlaces () const;
	int GetLastPlace () const { return m_dAtomPos.Last (); }
	/// Adds the matches when it is known where the last operand stands at its distance from all others.
	void TakeEnds ( uint64_t uDocid, VecTraits_T<const uint32_t> dEnds, vex::Vector_T<ExtHit_t> & dFound ) const;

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

	/// True when a match ends here.
	bool TakeHit ( const ExtHit_t & tHit, ExtHit_t & tMatch );
	ExtHit_t MakeMatch ( uint64_t uDocid, uint32_t uStart, uint32_t uEnd ) const;
};

/// All words within a window, in any order.
class FSMproximity
{
public:
	static constexpr const char * NAME = "ExtProximity";

	FSMproximity ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void Start ();
	void TakeHits ( VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound );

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

	bool TakeHit ( const ExtHit_t & tHit, ExtHit_t & tMatch );
};

/// A chain of operands, each near the one before it, in any order. A place of the document counts for one operand only.
/// Of more than two, words that are repeated hold the chain together.
class FSMmultinear
{
public:
	static constexpr const char * NAME = "ExtMultinear";

	FSMmultinear ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void Start ();
	void TakeHits ( VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound );

private:
	const uint64_t m_uNear;
	const bool m_bQposMask;
	vex::Vector_T<int> m_dAtomPos;

	// of two operands: of each the hit that reaches farthest, of those at earlier places
	ExtHit_t m_dBefore[2] = {};
	uint64_t m_dReach[2];

	// the chain of more than two
	struct Held_t
	{
		const ExtHit_t * m_pHit = nullptr;
		VecTraits_T<const ExtHit_t> m_dPlace; ///< all hits there
	};
	std::vector<Held_t> m_dHeld;	 ///< of each operand the hit that counts, null for none
	vex::Vector_T<ExtHit_t> m_dKept; ///< their places in earlier parts of the document
	uint64_t m_uReach = 0;			 ///< the first place that is too far behind the chain
	int m_iHeld = 0;
	int m_iFirst = 0; ///< the operand that stands first, and the last one
	int m_iLast = 0;
	uint32_t m_uStart = 0;
	bool m_bChoice = false; ///< some places could count for another operand

	/// On the way to an operand that is still missing.
	struct Step_t
	{
		Held_t m_tNew;
		int m_iFrom; ///< the step whose operand gives up this place for it; negative for a new place
	};
	vex::Vector_T<Step_t> m_dSteps;
	vex::Vector_T<uint8_t> m_dSeen; ///< operands that have a step

	static int GetOperand ( const ExtHit_t & tHit ) { return tHit.m_uNodepos - 1; }
	/// The first place that is too far behind a hit.
	uint64_t GetReach ( const ExtHit_t & tHit ) const;
	void TakePairs ( VecTraits_T<const ExtHit_t> dHits, vex::Vector_T<ExtHit_t> & dFound );
	/// True when a match ends here.
	bool TakePlace ( VecTraits_T<const ExtHit_t> dPlace, vex::Vector_T<ExtHit_t> & dFound );
	void KeepPlaces ();
	void Forget ();
	/// Lets a place count for an operand that the chain lacks, and returns its number; negative when it has all of
	/// them.
	int Hold ( VecTraits_T<const ExtHit_t> dPlace );
	int HoldByExchange ( VecTraits_T<const ExtHit_t> dPlace );
	void Repeat ( VecTraits_T<const ExtHit_t> dPlace );
	void FindFirst ();
	ExtHit_t MakeMatch ( const ExtHit_t & tLast ) const;
};
