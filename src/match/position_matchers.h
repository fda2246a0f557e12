// Which places of a document match a phrase, a proximity or a NEAR operator. A matcher gets the hits of all operands,
// one document after the other, in the order of their places; of several hits at one place the last query position
// comes first, so that a hit which ends a match is seen before one that begins another.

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
	void ResetFSM () { m_dStates.Resize ( 0 ); }
	/// True when a match ends here; tTarget is the match.
	bool HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget );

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
};

/// All words within a window, in any order.
class FSMproximity
{
public:
	static constexpr const char * NAME = "ExtProximity";

	FSMproximity ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void ResetFSM ();
	bool HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget );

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
};

/// A chain of operands, each near the one before it.
class FSMmultinear
{
public:
	static constexpr const char * NAME = "ExtMultinear";

	FSMmultinear ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs );
	void ResetFSM ();
	bool HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget );

private:
	/// What is known of one hit of the chain.
	struct Link_t
	{
		uint32_t m_uPos = 0; ///< 0 for none
		uint32_t m_uLen = 0;
		uint32_t m_uSpan = 0;
		uint32_t m_uWeight = 0;
	};

	const int m_iNear;
	Link_t m_tPrelast; ///< only for two operands
	Link_t m_tLast;
	const int m_iOperands;
	uint32_t m_uWeight = 0; ///< of the chain
	uint32_t m_uStart = 0;	///< of the chain
	uint16_t m_uFirstNpos = 0;
	uint16_t m_uFirstQpos = UINT16_MAX;
	uint16_t m_uOtherQpos = 0; ///< of the other one of two operands, when both stand at the last place
	bool m_bBoth = false;
	vex::Vector_T<uint16_t> m_dNpos; ///< operands of the chain, ascending; unused for two
	vex::Vector_T<ExtHit_t> m_dRing; ///< their hits
	vex::Vector_T<int> m_dAtomPos;
	int m_iRing = 0;
	const bool m_bTwofer;
	const bool m_bQposMask;

	int RingTail () const { return int ( ( m_iRing + m_dNpos.GetLength () - 1 ) % m_iOperands ); }
	void Add2Ring ( const ExtHit_t & tHit )
	{
		if ( !m_bTwofer )
			m_dRing[RingTail ()] = tHit;
	}
	bool IsNear ( const Link_t & tLink, uint32_t uPos ) const
	{
		return uPos < tLink.m_uPos + tLink.m_uLen + uint32_t ( m_iNear );
	}
	void StartChain ( const ExtHit_t & tHit, uint32_t uPos );
	void ReturnToPrelast ();
	// False when the hit can't join the chain.
	bool JoinChain ( const ExtHit_t & tHit );
	bool JoinPair ( const ExtHit_t & tHit, uint32_t uPos );
	bool StandsAtLast ( const ExtHit_t & tHit );
	void FillQpos ( const ExtHit_t & tHit, ExtHit_t & tTarget ) const;
};
