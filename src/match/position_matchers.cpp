#include "match/position_matchers.h"

#include "match/operand_reader.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>

/// A hit of several words tells which ones took part, for those who ask.
static uint32_t GetQposMask ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs )
{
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
	for ( int64_t i = m_dAtomPos.GetLength () - 2; i >= 0; i-- )
		m_dGaps[i] = m_dAtomPos[i + 1] == m_dAtomPos[i] ? m_dGaps[i + 1] : m_dAtomPos[i + 1] - m_dAtomPos[i];
}

bool FSMphrase::HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget )
{
	const uint32_t uPos = HitWithField ( tHit );
	const int iQuerypos = tHit.m_uQuerypos;
	const int iFirst = m_dAtomPos[0];

	// the first operand may be a choice of texts that begin at different places of the query
	if ( tHit.m_uNodepos == 1 )
		m_dStates.Add ( { 0, uPos + uint32_t ( m_dGaps[0] + iFirst - iQuerypos ), uPos } );

	for ( int64_t i = m_dStates.GetLength () - 1; i >= 0; i-- )
	{
		State_t & tState = m_dStates[i];
		if ( tState.m_uNextPos < uPos )
		{
			m_dStates.RemoveFast ( i );
			continue;
		}
		if ( tState.m_uNextPos != uPos || m_dAtomPos[tState.m_iOperand + 1] != iQuerypos )
			continue;
		if ( ++tState.m_iOperand < m_dAtomPos.GetLength () - 1 )
		{
			tState.m_uNextPos = uPos + uint32_t ( m_dGaps[tState.m_iOperand] );
			continue;
		}
		const int iSpan = m_dAtomPos.Last () - iFirst + 1;
		tTarget = { tHit.m_uDocid, tState.m_uStart, uint16_t ( iFirst ), 0, uint16_t ( iSpan ),
			uint16_t ( uPos - tState.m_uStart + 1 ), uint32_t ( m_dAtomPos.GetLength () ), m_uQposMask };
		m_dStates.Resize ( 0 );
		return true;
	}
	return false;
}

void FSMphrase::FindMatches (
	VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound )
{
	m_dStates.Resize ( 0 );
	FeedHits ( dHits, m_dAtomPos.GetLength (), tLimits, dFound,
		[this] ( const ExtHit_t & tHit, ExtHit_t & tMatch ) { return HitFSM ( tHit, tMatch ); } );
}

FSMproximity::FSMproximity ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs )
	: m_iMaxDistance ( tNode.m_iOpArg ), m_iOperands ( int ( dOperands.GetLength () ) ),
	  m_iMinAtomPos ( dOperands[0]->m_iAtomPos ),
	  m_iSpan ( std::max ( dOperands.Last ()->m_iAtomPos - m_iMinAtomPos, 0 ) ),
	  m_uQposMask ( GetQposMask ( dOperands, tArgs ) )
{
	m_dProx.Resize ( m_iSpan + 1 );
	ResetFSM ();
}

void FSMproximity::ResetFSM ()
{
	m_uExpPos = 0;
	m_iWords = 0;
	m_iLeftmost = -1;
	m_dProx.Fill ( EMPTY );
}

/// The words that stand in the order of the query next to another one.
static uint32_t CountOrdered ( VecTraits_T<int> dDeltas )
{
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

void FSMproximity::FindMatches (
	VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound )
{
	ResetFSM ();
	FeedHits ( dHits, m_iSpan + 1, tLimits, dFound,
		[this] ( const ExtHit_t & tHit, ExtHit_t & tMatch ) { return HitFSM ( tHit, tMatch ); } );
}

bool FSMproximity::HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget )
{
	const int iSlot = int ( tHit.m_uQuerypos ) - m_iMinAtomPos;
	const uint32_t uPos = HitWithField ( tHit );
	if ( iSlot < 0 || iSlot > m_iSpan )
		return false;
	if ( m_dProx[iSlot] == EMPTY )
		m_iWords++;
	m_dProx[iSlot] = uPos;

	if ( uPos >= m_uExpPos || iSlot == m_iLeftmost )
	{
		// the window moves on, and words that fell out of it are gone
		m_iLeftmost = iSlot;
		uint32_t uMin = uPos;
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
	tTarget = {
		tHit.m_uDocid, uStart, uint16_t ( m_iMinAtomPos ), 0, uLen, uLen, CountOrdered ( m_dDeltas ), m_uQposMask };

	m_dProx[m_iLeftmost] = EMPTY;
	m_iWords--;
	m_iLeftmost = -1;
	m_uExpPos = 0;
	return true;
}

FSMmultinear::FSMmultinear ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs )
	: m_uNear ( uint64_t ( std::max ( tNode.m_iOpArg, 0 ) ) ), m_bQposMask ( tArgs.m_bQposMask )
{
	for ( const ExtNode_i * pOperand : dOperands )
		m_dAtomPos.Add ( pOperand->m_iAtomPos );
	m_dHeld.Resize ( m_dAtomPos.GetLength () );
	m_dSeen.Resize ( m_dAtomPos.GetLength () );
}

inline uint64_t FSMmultinear::GetReach ( const ExtHit_t & tHit ) const
{
	return HitWithField ( tHit ) + tHit.m_uMatchlen + m_uNear;
}

void FSMmultinear::FindMatches (
	VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound )
{
	if ( m_dAtomPos.GetLength () == 2 )
		FindPairs ( dHits, dFound );
	else
		FindChains ( dHits, tLimits, dFound );
}

void FSMmultinear::FindPairs ( VecTraits_T<const ExtHit_t> dHits, vex::Vector_T<ExtHit_t> & dFound ) const
{
	// of each operand the hit that reaches farthest, of those at earlier places
	const ExtHit_t * dBefore[2] = {};
	uint64_t dReach[2] = {};
	const ExtHit_t * const pEnd = dHits.end ();
	for ( const ExtHit_t *pPlace = dHits.begin (), *pNext; pPlace < pEnd; pPlace = pNext )
	{
		const uint32_t uPlace = HitWithField ( *pPlace );
		bool bMatch = false;
		for ( pNext = pPlace; pNext < pEnd && HitWithField ( *pNext ) == uPlace; pNext++ )
		{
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
			if ( uReach < dReach[iOperand] )
				continue;
			dReach[iOperand] = uReach;
			dBefore[iOperand] = pHit;
		}
	}
}

void FSMmultinear::Forget ()
{
	m_dHeld.Fill ( nullptr );
	m_iHeld = 0;
	m_bChoice = false;
}

/// All places with no gap too wide between them are one chain, since repeated words hold it together. It matches as
/// soon as each operand has a place.
void FSMmultinear::FindChains (
	VecTraits_T<const ExtHit_t> dHits, SearchLimits_c & tLimits, vex::Vector_T<ExtHit_t> & dFound )
{
	m_dHits = dHits;
	Forget ();
	uint64_t uReach = 0;
	const ExtHit_t * const pEnd = dHits.end ();
	const int64_t iSteps = m_dHeld.GetLength ();
	for ( const ExtHit_t *pHit = dHits.begin (), *pNext; pHit < pEnd && !tLimits.IsOverdue ( iSteps ); pHit = pNext )
	{
		const uint32_t uPlace = HitWithField ( *pHit );
		if ( uPlace >= uReach )
		{
			Forget ();
			uReach = 0;
		}
		for ( pNext = pHit; pNext < pEnd && HitWithField ( *pNext ) == uPlace; pNext++ )
			uReach = std::max ( uReach, GetReach ( *pNext ) );

		const VecTraits_T<const ExtHit_t> dPlace ( pHit, pNext - pHit );
		const ExtHit_t * pLast = Hold ( dPlace );
		if ( !pLast )
		{
			Repeat ( dPlace );
			continue;
		}
		m_iLast = GetOperand ( *pLast );
		if ( ++m_iHeld == 1 )
		{
			m_iFirst = m_iLast;
			m_uStart = uPlace;
		}
		if ( m_iHeld < m_dHeld.GetLength () )
			continue;
		dFound.Add ( MakeMatch ( *pLast ) );
		uReach = 0;
		// another operand may begin the next chain here
		if ( dPlace.GetLength () > 1 )
			pNext = pHit;
	}
}

const ExtHit_t * FSMmultinear::Hold ( VecTraits_T<const ExtHit_t> dPlace )
{
	m_bChoice |= dPlace.GetLength () > 1;
	for ( int64_t i = dPlace.GetLength () - 1; i >= 0; i-- )
	{
		const ExtHit_t *& pHeld = m_dHeld[GetOperand ( dPlace[i] )];
		if ( !pHeld )
			return pHeld = &dPlace[i];
	}
	return m_bChoice ? HoldByExchange ( dPlace ) : nullptr;
}

/// Operands give up their places for others, until one is left for an operand that has none.
const ExtHit_t * FSMmultinear::HoldByExchange ( VecTraits_T<const ExtHit_t> dPlace )
{
	m_dSeen.Fill ( 0 );
	m_dSteps.Resize ( 0 );
	const auto fnAdd = [this] ( VecTraits_T<const ExtHit_t> dHits, int iFrom )
	{
		for ( const ExtHit_t & tHit : dHits )
			if ( !std::exchange ( m_dSeen[GetOperand ( tHit )], uint8_t ( 1 ) ) )
				m_dSteps.Add ( { &tHit, iFrom } );
	};
	fnAdd ( dPlace, -1 );
	for ( int i = 0; i < m_dSteps.GetLength (); i++ )
	{
		if ( const ExtHit_t * pHeld = m_dHeld[GetOperand ( *m_dSteps[i].m_pHit )] )
		{
			fnAdd ( GetHitsThere ( pHeld ), i );
			continue;
		}
		const ExtHit_t * pNew = nullptr;
		for ( int iStep = i; iStep >= 0; iStep = m_dSteps[iStep].m_iFrom )
		{
			pNew = m_dSteps[iStep].m_pHit;
			m_dHeld[GetOperand ( *pNew )] = pNew;
		}
		FindFirst ();
		return pNew;
	}
	return nullptr;
}

VecTraits_T<const ExtHit_t> FSMmultinear::GetHitsThere ( const ExtHit_t * pHit ) const
{
	const uint32_t uPlace = HitWithField ( *pHit );
	const ExtHit_t * pEnd = pHit + 1;
	while ( pHit > m_dHits.begin () && HitWithField ( pHit[-1] ) == uPlace )
		pHit--;
	while ( pEnd < m_dHits.end () && HitWithField ( *pEnd ) == uPlace )
		pEnd++;
	return { pHit, pEnd - pHit };
}

void FSMmultinear::FindFirst ()
{
	uint32_t uFirst = UINT32_MAX;
	for ( const ExtHit_t * pHeld : m_dHeld )
		if ( pHeld && HitWithField ( *pHeld ) < uFirst )
		{
			uFirst = HitWithField ( *pHeld );
			m_iFirst = GetOperand ( *pHeld );
		}
}

/// The first operand of the chain and the last one move on to where they are repeated, so that matches are short.
void FSMmultinear::Repeat ( VecTraits_T<const ExtHit_t> dPlace )
{
	for ( int iOperand : { m_iFirst, m_iLast } )
		for ( const ExtHit_t & tHit : dPlace )
		{
			if ( GetOperand ( tHit ) != iOperand )
				continue;
			const ExtHit_t * pBefore = std::exchange ( m_dHeld[iOperand], &tHit );
			if ( iOperand == m_iFirst )
			{
				m_uStart = HitWithField ( *pBefore );
				m_iLast = iOperand;
				FindFirst ();
			}
			return;
		}
}

ExtHit_t FSMmultinear::MakeMatch ( const ExtHit_t & tLast ) const
{
	ExtHit_t tMatch = { tLast.m_uDocid, m_uStart, UINT16_MAX, 0, uint16_t ( m_iHeld ),
		uint16_t ( HitWithField ( tLast ) + tLast.m_uMatchlen - m_uStart ), 0, 0 };
	for ( const ExtHit_t * pHeld : m_dHeld )
	{
		tMatch.m_uQuerypos = std::min ( tMatch.m_uQuerypos, pHeld->m_uQuerypos );
		tMatch.m_uWeight += pHeld->m_uWeight;
	}
	if ( m_bQposMask )
		for ( int iAtomPos : m_dAtomPos )
		{
			const int iBit = iAtomPos - tMatch.m_uQuerypos;
			if ( iBit > 0 && iBit < 32 )
				tMatch.m_uQposMask |= 1u << iBit;
		}
	return tMatch;
}
