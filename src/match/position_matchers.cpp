/*
 * Finds matches by running over the hits of a document in ascending order while keeping a small
 * state between calls. FSMphrase keeps a list of begun phrases with the place each one expects
 * next, FSMproximity a window with the latest place of each query position, and FSMmultinear
 * either the best earlier hit of two operands or a chain with one place for each operand. That
 * state outlives a call of TakeHits(), so a match may cross from one part of the document into the
 * next, and Start() must clear it before another document.
 */
#include "match/position_matchers.h"

#include "match/operand_reader.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>
#include <functional>

/// A hit of several words tells which ones took part, for those who ask.
static uint32_t GetQposMask ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs )
{
	// Bits count the distance from the first operand, whose own bit 0 is not set by itself. Atom
	// positions 2, 3 and 5 set bits 1 and 3, which makes 10. Distances above 31 wrap around.
	uint32_t uMask = 0;
	if ( tArgs.m_bQposMask )
		for ( int64_t i = 1; i < dOperands.GetLength (); i++ )
			uMask |= 1u << ( ( dOperands[i]->m_iAtomPos - dOperands[0]->m_iAtomPos ) & 31 );
	return uMask;
}

/// For matchers that look at one hit after the other, which takes up to iSteps. fnHit says whether a match ends there.
template <typename HIT>
static void FeedHits ( VecTraits_T<const ExtHit_t> dHits, int64_t iSteps, SearchLimits_c & tLimits,
	vex::Vector_T<ExtHit_t> & dFound, const HIT & fnHit )
{
	// The limits are asked once per block rather than per hit, and are charged with the work of
	// the whole block. Matches found before the search became overdue stay in dFound.
	constexpr int64_t BLOCK = 256;
	ExtHit_t tMatch;
	const ExtHit_t * pHit = dHits.begin ();
	while ( pHit < dHits.end () )
	{
		const int64_t iHits = std::min ( dHits.end () - pHit, BLOCK );
		for ( const ExtHit_t * pEnd = pHit + iHits; pHit < pEnd; pHit++ )
			if ( fnHit ( *pHit, tMatch ) )
				dFound.Add ( tMatch );
		if ( tLimits.IsOverdue ( iHits * iSteps ) )
			break;
	}
}

FSMphrase::FSMphrase ( const ExtOperands_t & dOperands, const XQNode_t &, const TreeArgs_t & tArgs )
	: m_uQposMask ( GetQposMask ( dOperands, tArgs ) )
{
	for ( const ExtNode_i * pOperand : dOperands )
		m_dAtomPos.Add ( pOperand->m_iAtomPos );
	// of words at one place of the query the last one tells how far it is to the next
	m_dGaps.Resize ( m_dAtomPos.GetLength () );
	m_dGaps.Fill ( 0 );
	// Goes backwards so that the gap of the next operand is ready to be copied. Atom positions 1,
	// 2, 4 give the gaps 1, 2, 0, and 1, 1, 3 give 2, 2, 0.
	for ( int64_t i = m_dAtomPos.GetLength () - 2; i >= 0; i-- )
		m_dGaps[i] = m_dAtomPos[i + 1] == m_dAtomPos[i] ? m_dGaps[i + 1] : m_dAtomPos[i + 1] - m_dAtomPos[i];
}

bool FSMphrase::HasOwnPlaces () const
{
	// Looks for a neighbour that is not greater than the one before it, so true means strictly
	// ascending positions: 1, 2, 4 passes and 1, 1, 3 does not.
	return std::adjacent_find ( m_dAtomPos.begin (), m_dAtomPos.end (), std::greater_equal () ) == m_dAtomPos.end ();
}

ExtHit_t FSMphrase::MakeMatch ( uint64_t uDocid, uint32_t uStart, uint32_t uEnd ) const
{
	return { uDocid, uStart, uint16_t ( m_dAtomPos[0] ), 0, uint16_t ( m_dAtomPos.Last () - m_dAtomPos[0] + 1 ),
		uint16_t ( uEnd - uStart + 1 ), uint32_t ( m_dAtomPos.GetLength () ), m_uQposMask };
}

// For atom positions 1, 2, 4, a first hit at place 10 adds a state that expects 11. The hit at 11
// moves it on to expect 13, and the one at 13 completes a match from 10 to 13.
bool FSMphrase::TakeHit ( const ExtHit_t & tHit, ExtHit_t & tMatch )
{
	const uint32_t uPos = HitWithField ( tHit );
	// With atom positions 1 and 3, a first operand that hits with query position 2 at place 10 has
	// already covered one step of the gap, so the next word is expected at 11 and not at 12.
	const int iQuerypos = tHit.m_uQuerypos;

	// the first operand may be a choice of texts that begin at different places of the query
	if ( tHit.m_uNodepos == 1 )
		m_dStates.Add ( { 0, uPos + uint32_t ( m_dGaps[0] + m_dAtomPos[0] - iQuerypos ), uPos } );

	// Runs downwards so that a removal does not disturb the states that are still to be visited.
	for ( int64_t i = m_dStates.GetLength () - 1; i >= 0; i-- )
	{
		State_t & tState = m_dStates[i];
		// Hits ascend, so a place that has been passed can no longer be filled.
		if ( tState.m_uNextPos < uPos )
		{
			m_dStates.RemoveFast ( i );
			continue;
		}
		// Another query position at the expected place is no reason to give up the state, because
		// the right hit may still follow at that same place.
		if ( tState.m_uNextPos != uPos || m_dAtomPos[tState.m_iOperand + 1] != iQuerypos )
			continue;
		if ( ++tState.m_iOperand < m_dAtomPos.GetLength () - 1 )
		{
			tState.m_uNextPos = uPos + uint32_t ( m_dGaps[tState.m_iOperand] );
			continue;
		}
		tMatch = MakeMatch ( tHit.m_uDocid, tState.m_uStart, uPos );
		// Drops the other begun phrases too, so matches do not overlap by more than the end place.
		// A hit that begins a phrase there comes after this one and still gets its state.
		m_dStates.Resize ( 0 );
		return true;
	}
	return false;
}

void FSMphrase::TakeHits (
	VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound )
{
	FeedHits ( dHits, m_dAtomPos.GetLength (), tLimits, dFound,
		[this] ( const ExtHit_t & tHit, ExtHit_t & tMatch ) { return TakeHit ( tHit, tMatch ); } );
}

void FSMphrase::TakeEnds ( uint64_t uDocid, VecTraits_T<const uint32_t> dEnds, vex::Vector_T<ExtHit_t> & dFound ) const
{
	// Ends must ascend and lie at least this far into the numbering, or the subtraction below
	// would wrap. With a length of 2, the ends 5, 6 and 7 would start at 3, 4 and 5; the second is
	// skipped, since the first match lasts until 5.
	const uint32_t uLength = uint32_t ( m_dAtomPos.Last () - m_dAtomPos[0] );
	uint32_t uFree = 0; // a match may begin where the last one ends
	for ( uint32_t uEnd : dEnds )
		if ( uEnd - uLength >= uFree )
		{
			dFound.Add ( MakeMatch ( uDocid, uEnd - uLength, uEnd ) );
			uFree = uEnd;
		}
}

FSMproximity::FSMproximity ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs )
	: m_iMaxDistance ( tNode.m_iOpArg ), m_iOperands ( int ( dOperands.GetLength () ) ),
	  m_iMinAtomPos ( dOperands[0]->m_iAtomPos ),
	  m_iSpan ( std::max ( dOperands.Last ()->m_iAtomPos - m_iMinAtomPos, 0 ) ),
	  m_uQposMask ( GetQposMask ( dOperands, tArgs ) )
{
	m_dProx.Resize ( m_iSpan + 1 );
}

void FSMproximity::Start ()
{
	// An expected place of 0 sends the first hit through the window update, which sets m_iLeftmost
	// before it is used as an index.
	m_uExpPos = 0;
	m_iWords = 0;
	m_iLeftmost = -1;
	m_dProx.Fill ( EMPTY );
}

/// The words that stand in the order of the query next to another one.
static uint32_t CountOrdered ( VecTraits_T<int> dDeltas )
{
	// Equal deltas mean words at the same distances as in the query. Slots 0, 1 and 2 at places
	// 10, 11 and 15 have the deltas 10, 10 and 13, so the weight is 2. Without any equal pair it
	// is 1.
	dDeltas.Sort ();
	uint32_t uWeight = 0;
	for ( int64_t i = 0; i < dDeltas.GetLength (); )
	{
		int64_t iEnd = i + 1;
		while ( iEnd < dDeltas.GetLength () && dDeltas[iEnd] == dDeltas[i] )
			iEnd++;
		if ( iEnd - i > 1 )
			uWeight += uint32_t ( iEnd - i );
		i = iEnd;
	}
	return std::max ( uWeight, 1u );
}

void FSMproximity::TakeHits (
	VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound )
{
	FeedHits ( dHits, m_iSpan + 1, tLimits, dFound,
		[this] ( const ExtHit_t & tHit, ExtHit_t & tMatch ) { return TakeHit ( tHit, tMatch ); } );
}

bool FSMproximity::TakeHit ( const ExtHit_t & tHit, ExtHit_t & tMatch )
{
	const int iSlot = int ( tHit.m_uQuerypos ) - m_iMinAtomPos;
	const uint32_t uPos = HitWithField ( tHit );
	if ( iSlot < 0 || iSlot > m_iSpan )
		return false;
	// Only a slot that was empty adds a word; a repeated word just moves to its newer place.
	if ( m_dProx[iSlot] == EMPTY )
		m_iWords++;
	m_dProx[iSlot] = uPos;

	// The window needs an update only when the leftmost word may have dropped out of it or has
	// itself moved. Otherwise the leftmost place is still right.
	if ( uPos >= m_uExpPos || iSlot == m_iLeftmost )
	{
		// the window moves on, and words that fell out of it are gone
		m_iLeftmost = iSlot;
		uint32_t uMin = uPos;
		// Signed, because near the start the window reaches below 0. With a span of 1 and a
		// distance of 3, a hit at 14 drops a word at 10, while a hit at 13 keeps it.
		const int64_t iOldest = int64_t ( uPos ) - m_iSpan - m_iMaxDistance;
		for ( int i = 0; i <= m_iSpan; i++ )
		{
			if ( m_dProx[i] == EMPTY )
				continue;
			if ( int64_t ( m_dProx[i] ) <= iOldest )
			{
				m_dProx[i] = EMPTY;
				m_iWords--;
			}
			else if ( m_dProx[i] < uMin )
			{
				uMin = m_dProx[i];
				m_iLeftmost = i;
			}
		}
		// The first place at which the leftmost word would drop out, in agreement with iOldest: 10
		// + 3 + 1 = 14.
		m_uExpPos = uint32_t ( m_iMaxDistance + m_iSpan ) + uMin;
	}
	if ( m_iWords != m_iOperands )
		return false;

	const uint32_t uStart = m_dProx[m_iLeftmost];
	uint32_t uLast = 0;
	m_dDeltas.Resize ( 0 );
	for ( int i = 0; i <= m_iSpan; i++ )
		if ( m_dProx[i] != EMPTY )
		{
			m_dDeltas.Add ( int ( m_dProx[i] - uint32_t ( i ) ) );
			uLast = std::max ( uLast, m_dProx[i] );
		}
	const uint16_t uLen = uint16_t ( uLast - uStart + 1 );
	tMatch = {
		tHit.m_uDocid, uStart, uint16_t ( m_iMinAtomPos ), 0, uLen, uLen, CountOrdered ( m_dDeltas ), m_uQposMask };

	// Only the leftmost word is given up, so the others can serve the next match. After a match at
	// 10 and 11, the first word again at 12 matches with the one at 11.
	m_dProx[m_iLeftmost] = EMPTY;
	m_iWords--;
	m_iLeftmost = -1;
	// Forces the window update on the next hit, since m_iLeftmost is no valid index until then.
	m_uExpPos = 0;
	return true;
}

FSMmultinear::FSMmultinear ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs )
	: m_uNear ( uint64_t ( std::max ( tNode.m_iOpArg, 0 ) ) ), m_bQposMask ( tArgs.m_bQposMask )
{
	for ( const ExtNode_i * pOperand : dOperands )
		m_dAtomPos.Add ( pOperand->m_iAtomPos );
	// Leaves m_dHeld empty, by which TakeHits() recognizes that there are two operands.
	if ( m_dAtomPos.GetLength () == 2 )
		return;
	m_dHeld.resize ( size_t ( m_dAtomPos.GetLength () ) );
	m_dSeen.Resize ( m_dAtomPos.GetLength () );
}

inline uint64_t FSMmultinear::GetReach ( const ExtHit_t & tHit ) const
{
	// Computed in 64 bits so that a large distance does not wrap. A hit at 10 of length 1 with a
	// distance of 3 reaches 14: place 13 is near, 14 is too far.
	return HitWithField ( tHit ) + tHit.m_uMatchlen + m_uNear;
}

void FSMmultinear::Start ()
{
	m_dReach[0] = m_dReach[1] = 0;
	Forget ();
}

void FSMmultinear::TakeHits (
	VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound )
{
	if ( m_dHeld.empty () )
	{
		TakePairs ( dHits, dFound );
		return;
	}
	const ExtHit_t * const pEnd = dHits.end ();
	const int64_t iSteps = int64_t ( m_dHeld.size () );
	for ( const ExtHit_t *pHit = dHits.begin (), *pNext; pHit < pEnd && !tLimits.IsOverdue ( iSteps ); pHit = pNext )
	{
		// Hits at one place are handled together, because the place may count for only one of
		// their operands.
		for ( pNext = pHit + 1; pNext < pEnd && HitWithField ( *pNext ) == HitWithField ( *pHit ); )
			pNext++;
		const VecTraits_T<const ExtHit_t> dPlace ( pHit, pNext - pHit );
		// where a chain ends, another operand may begin the next one
		if ( TakePlace ( dPlace, dFound ) && dPlace.GetLength () > 1 )
			TakePlace ( dPlace, dFound );
	}
	// The held pointers lead into dHits, which the caller may reuse for the next part. A shorter
	// part is the last one and needs no copy.
	if ( dHits.GetLength () >= ExtNode_i::m_iMaxChunk )
		KeepPlaces ();
}

void FSMmultinear::TakePairs ( VecTraits_T<const ExtHit_t> dHits, vex::Vector_T<ExtHit_t> & dFound )
{
	const ExtHit_t * dBefore[2] = { &m_dBefore[0], &m_dBefore[1] };
	uint64_t dReach[2] = { m_dReach[0], m_dReach[1] };
	const ExtHit_t * const pEnd = dHits.end ();
	for ( const ExtHit_t *pPlace = dHits.begin (), *pNext; pPlace < pEnd; pPlace = pNext )
	{
		const uint32_t uPlace = HitWithField ( *pPlace );
		bool bMatch = false;
		for ( pNext = pPlace; pNext < pEnd && HitWithField ( *pNext ) == uPlace; pNext++ )
		{
			// Gives the other one of the operands 0 and 1. Its reach covers earlier places only,
			// as this place is entered after the loop, so two operands at one place do not match
			// each other.
			const int iOther = !GetOperand ( *pNext );
			if ( bMatch || uPlace >= dReach[iOther] )
				continue;
			bMatch = true;
			const ExtHit_t & tOther = *dBefore[iOther];
			const uint32_t uStart = HitWithField ( tOther );
			const auto [uFirst, uLast] = std::minmax ( { tOther.m_uQuerypos, pNext->m_uQuerypos } );
			dFound.Add ( { pNext->m_uDocid, uStart, uFirst, 0, 2, uint16_t ( uPlace + pNext->m_uMatchlen - uStart ),
				tOther.m_uWeight + pNext->m_uWeight, 1u << ( ( uLast - uFirst ) & 31 ) } );
		}
		// a match ends here, and what stands here may begin the next one
		if ( bMatch )
			dReach[0] = dReach[1] = 0;
		for ( const ExtHit_t * pHit = pPlace; pHit < pNext; pHit++ )
		{
			const int iOperand = GetOperand ( *pHit );
			const uint64_t uReach = GetReach ( *pHit );
			// A long hit may reach farther than a later short one: at 10 with length 5 and a
			// distance of 2 it reaches 17, a single word at 12 only 15. On a tie the later hit
			// wins, which makes the match shorter.
			if ( uReach < dReach[iOperand] )
				continue;
			dReach[iOperand] = uReach;
			dBefore[iOperand] = pHit;
		}
	}
	if ( dHits.GetLength () < ExtNode_i::m_iMaxChunk )
		return;
	// Each pointer leads into dHits or to its own element of m_dBefore, so neither copy can
	// overwrite what the other one needs.
	for ( int i : { 0, 1 } )
	{
		m_dBefore[i] = *dBefore[i];
		m_dReach[i] = dReach[i];
	}
}

/// The hits of this part will be gone.
void FSMmultinear::KeepPlaces ()
{
	// Copies all places before any pointer is changed, since growing the vector may move them. Old
	// places may themselves lie in m_dKept, which is therefore replaced last. Both loops must
	// visit the operands in the same order.
	vex::Vector_T<ExtHit_t> dKept;
	for ( const Held_t & tHeld : m_dHeld )
		if ( tHeld.m_pHit )
			dKept.Append ( tHeld.m_dPlace );
	const ExtHit_t * pPlace = dKept.begin ();
	for ( Held_t & tHeld : m_dHeld )
		if ( tHeld.m_pHit )
		{
			tHeld.m_pHit = pPlace + ( tHeld.m_pHit - tHeld.m_dPlace.begin () );
			tHeld.m_dPlace = { pPlace, tHeld.m_dPlace.GetLength () };
			pPlace = tHeld.m_dPlace.end ();
		}
	m_dKept = std::move ( dKept );
}

void FSMmultinear::Forget ()
{
	std::fill ( m_dHeld.begin (), m_dHeld.end (), Held_t () );
	m_uReach = 0;
	m_iHeld = 0;
	m_bChoice = false;
}

/// All places with no gap too wide between them are one chain, since repeated words hold it together. It matches as
/// soon as each operand has a place.
bool FSMmultinear::TakePlace ( VecTraits_T<const ExtHit_t> dPlace, vex::Vector_T<ExtHit_t> & dFound )
{
	const uint32_t uPlace = HitWithField ( dPlace[0] );
	// Also true after a match, which sets the reach to 0. The chain is thus cleared by the next
	// place and not by the match itself.
	if ( uPlace >= m_uReach )
		Forget ();
	// Grows even when the place ends up counting for no operand, which is how repeated words hold
	// the chain together.
	for ( const ExtHit_t & tHit : dPlace )
		m_uReach = std::max ( m_uReach, GetReach ( tHit ) );

	const int iLast = Hold ( dPlace );
	if ( iLast < 0 )
	{
		Repeat ( dPlace );
		return false;
	}
	m_iLast = iLast;
	if ( ++m_iHeld == 1 )
	{
		m_iFirst = m_iLast;
		m_uStart = uPlace;
	}
	if ( m_iHeld < int ( m_dHeld.size () ) )
		return false;
	dFound.Add ( MakeMatch ( *m_dHeld[size_t ( iLast )].m_pHit ) );
	m_uReach = 0;
	return true;
}

int FSMmultinear::Hold ( VecTraits_T<const ExtHit_t> dPlace )
{
	// Without a place shared by several operands there is nothing to exchange, and the search
	// below is spared.
	m_bChoice |= dPlace.GetLength () > 1;
	for ( int64_t i = dPlace.GetLength () - 1; i >= 0; i-- )
	{
		const int iOperand = GetOperand ( dPlace[i] );
		if ( m_dHeld[size_t ( iOperand )].m_pHit )
			continue;
		m_dHeld[size_t ( iOperand )] = { &dPlace[i], dPlace };
		return iOperand;
	}
	return m_bChoice ? HoldByExchange ( dPlace ) : -1;
}

/// Operands give up their places for others, until one is left for an operand that has none.
int FSMmultinear::HoldByExchange ( VecTraits_T<const ExtHit_t> dPlace )
{
	// A breadth-first search over operands, each entered once. Say operand 0 holds place 10, where
	// operand 1 also has a hit, and place 11 has operand 0 only. Step 0 gives 11 to operand 0,
	// step 1 gives 10 to operand 1, which had none, and so both are held.
	m_dSeen.Fill ( 0 );
	m_dSteps.Resize ( 0 );
	const auto fnAdd = [this] ( VecTraits_T<const ExtHit_t> dHits, int iFrom )
	{
		for ( const ExtHit_t & tHit : dHits )
			if ( !std::exchange ( m_dSeen[GetOperand ( tHit )], uint8_t ( 1 ) ) )
				m_dSteps.Add ( { { &tHit, dHits }, iFrom } );
	};
	fnAdd ( dPlace, -1 );
	// The list grows while it is walked, so steps are addressed by index and the length is read
	// anew each time.
	for ( int i = 0; i < m_dSteps.GetLength (); i++ )
	{
		const Held_t & tHeld = m_dHeld[size_t ( GetOperand ( *m_dSteps[i].m_tNew.m_pHit ) )];
		if ( tHeld.m_pHit )
		{
			fnAdd ( tHeld.m_dPlace, i );
			continue;
		}
		int iOperand = -1;
		// Walks back to the step of the new place and hands each operand its new hit. The last one
		// visited stands at the new place, so its number is returned as the end of the chain.
		for ( int iStep = i; iStep >= 0; iStep = m_dSteps[iStep].m_iFrom )
		{
			iOperand = GetOperand ( *m_dSteps[iStep].m_tNew.m_pHit );
			m_dHeld[size_t ( iOperand )] = m_dSteps[iStep].m_tNew;
		}
		// The chain keeps all its old places, but another operand may now stand at the first one.
		FindFirst ();
		return iOperand;
	}
	return -1;
}

void FSMmultinear::FindFirst ()
{
	uint32_t uFirst = UINT32_MAX;
	for ( const Held_t & tHeld : m_dHeld )
		if ( tHeld.m_pHit && HitWithField ( *tHeld.m_pHit ) < uFirst )
		{
			uFirst = HitWithField ( *tHeld.m_pHit );
			m_iFirst = GetOperand ( *tHeld.m_pHit );
		}
}

/// The first operand of the chain and the last one move on to where they are repeated, so that matches are short.
void FSMmultinear::Repeat ( VecTraits_T<const ExtHit_t> dPlace )
{
	// An operand in the middle of the chain is left where it is.
	for ( int iOperand : { m_iFirst, m_iLast } )
		for ( const ExtHit_t & tHit : dPlace )
		{
			if ( GetOperand ( tHit ) != iOperand )
				continue;
			const Held_t tBefore = std::exchange ( m_dHeld[size_t ( iOperand )], { &tHit, dPlace } );
			if ( iOperand == m_iFirst )
			{
				m_uStart = HitWithField ( *tBefore.m_pHit );
				m_iLast = iOperand;
				FindFirst ();
			}
			return;
		}
}

// Needs a hit for each operand, so it may be called only when the chain is complete. With m_uStart
// at 10 and a last hit at 15 of length 2, the match length is 7.
ExtHit_t FSMmultinear::MakeMatch ( const ExtHit_t & tLast ) const
{
	ExtHit_t tMatch = { tLast.m_uDocid, m_uStart, UINT16_MAX, 0, uint16_t ( m_iHeld ),
		uint16_t ( HitWithField ( tLast ) + tLast.m_uMatchlen - m_uStart ), 0, 0 };
	for ( const Held_t & tHeld : m_dHeld )
	{
		tMatch.m_uQuerypos = std::min ( tMatch.m_uQuerypos, tHeld.m_pHit->m_uQuerypos );
		tMatch.m_uWeight += tHeld.m_pHit->m_uWeight;
	}
	if ( m_bQposMask )
		for ( int iAtomPos : m_dAtomPos )
		{
			const int iBit = iAtomPos - tMatch.m_uQuerypos;
			// Leaves out the lowest query position itself, and positions too far away for the mask
			// are dropped rather than wrapped.
			if ( iBit > 0 && iBit < 32 )
				tMatch.m_uQposMask |= 1u << iBit;
		}
	return tMatch;
}
