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
		ResetFSM ();
		return true;
	}
	return false;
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
	: m_iNear ( tNode.m_iOpArg ), m_iOperands ( int ( dOperands.GetLength () ) ), m_bTwofer ( m_iOperands == 2 ),
	  m_bQposMask ( tArgs.m_bQposMask )
{
	for ( const ExtNode_i * pOperand : dOperands )
		m_dAtomPos.Add ( pOperand->m_iAtomPos );
	if ( !m_bTwofer )
		m_dRing.Resize ( m_iOperands );
}

void FSMmultinear::ResetFSM ()
{
	m_tPrelast.m_uPos = 0;
	m_tLast.m_uPos = 0;
	m_iRing = 0;
}

void FSMmultinear::StartChain ( const ExtHit_t & tHit, uint32_t uPos )
{
	m_tLast = { uPos, tHit.m_uMatchlen, tHit.m_uSpanlen, tHit.m_uWeight };
	m_uStart = uPos;
	m_uWeight = tHit.m_uWeight;
	m_uFirstQpos = tHit.m_uQuerypos;
	m_bBoth = false;
	if ( m_bTwofer )
		m_uFirstNpos = tHit.m_uNodepos;
}

void FSMmultinear::ReturnToPrelast ()
{
	m_uWeight = m_tPrelast.m_uWeight + m_uWeight - m_tLast.m_uWeight;
	m_uStart = m_tLast.m_uPos = m_tPrelast.m_uPos;
	m_tLast.m_uLen = m_tPrelast.m_uLen;
	m_tLast.m_uSpan = m_tPrelast.m_uSpan;
}

/// Another hit where the chain ends already. Returns true when the chain goes on from the hit before it.
bool FSMmultinear::StandsAtLast ( const ExtHit_t & tHit )
{
	const uint16_t uNpos = tHit.m_uNodepos;
	if ( m_bTwofer )
	{
		if ( uNpos < m_uFirstNpos )
		{
			// both operands stand here; the hit before may be near this one, else the next one may be near either
			if ( m_tPrelast.m_uPos && IsNear ( m_tPrelast, HitWithField ( tHit ) ) )
			{
				ReturnToPrelast ();
				return true;
			}
			m_bBoth = true;
			m_uOtherQpos = m_uFirstQpos;
			m_uFirstQpos = tHit.m_uQuerypos;
			m_uFirstNpos = uNpos;
			return false;
		}
	}
	else
	{
		ExtHit_t & tTail = m_dRing[RingTail ()];
		if ( uNpos < tTail.m_uNodepos )
		{
			if ( m_dNpos.Contains ( uNpos ) )
				return false;
			m_dNpos.RemoveValue ( tTail.m_uNodepos );
			m_dNpos.Add ( uNpos );
			m_dNpos.Sort ();
			tTail.m_uNodepos = uNpos;
			tTail.m_uQuerypos = tHit.m_uQuerypos;
			return false;
		}
	}
	if ( !m_tPrelast.m_uPos || tHit.m_uMatchlen <= m_tLast.m_uLen )
		return false;
	ReturnToPrelast ();
	return true;
}

bool FSMmultinear::JoinChain ( const ExtHit_t & tHit )
{
	const uint16_t uNpos = tHit.m_uNodepos;
	if ( m_dNpos.Contains ( uNpos ) )
	{
		// it takes the place of its operand's earlier hit when that is the first or the last one
		const ExtHit_t & tHead = m_dRing[m_iRing];
		const ExtHit_t & tTail = m_dRing[RingTail ()];
		if ( uNpos == tHead.m_uNodepos )
		{
			m_uWeight -= tHead.m_uWeight;
			m_uStart = HitWithField ( tHead );
			m_iRing = ( m_iRing + 1 ) % m_iOperands;
			return true;
		}
		if ( uNpos != tTail.m_uNodepos )
			return false;
		m_uWeight -= tTail.m_uWeight;
		return true;
	}
	m_dNpos.Add ( uNpos );
	m_dNpos.Sort ();
	m_uFirstQpos = std::min ( m_uFirstQpos, tHit.m_uQuerypos );
	return true;
}

bool FSMmultinear::JoinPair ( const ExtHit_t & tHit, uint32_t uPos )
{
	const uint32_t uEnd = m_uStart + m_tLast.m_uLen;
	if ( uPos < uEnd && uEnd < uPos + tHit.m_uMatchlen && m_tLast.m_uLen != tHit.m_uMatchlen )
	{
		StartChain ( tHit, uPos );
		return false;
	}
	if ( tHit.m_uNodepos != m_uFirstNpos )
		return true;
	if ( m_bBoth )
	{
		m_uFirstQpos = m_uOtherQpos;
		return true;
	}
	if ( uPos > m_tLast.m_uPos )
	{
		m_tPrelast = { m_tLast.m_uPos, m_tLast.m_uLen, m_tLast.m_uSpan, tHit.m_uWeight };
		StartChain ( tHit, uPos );
	}
	return false;
}

void FSMmultinear::FillQpos ( const ExtHit_t & tHit, ExtHit_t & tTarget ) const
{
	tTarget.m_uQuerypos = std::min ( m_uFirstQpos, tHit.m_uQuerypos );
	if ( m_bTwofer )
	{
		tTarget.m_uSpanlen = 2;
		tTarget.m_uQposMask = 1u << ( ( std::max ( m_uFirstQpos, tHit.m_uQuerypos ) - tTarget.m_uQuerypos ) & 31 );
		return;
	}
	tTarget.m_uSpanlen = uint16_t ( m_dNpos.GetLength () );
	if ( !m_bQposMask || tTarget.m_uSpanlen < 2 )
		return;
	for ( uint16_t uNpos : m_dNpos )
	{
		const int iBit = m_dAtomPos[uNpos - 1] - tTarget.m_uQuerypos;
		if ( iBit > 0 && iBit < 32 )
			tTarget.m_uQposMask |= 1u << iBit;
	}
}

bool FSMmultinear::HitFSM ( const ExtHit_t & tHit, ExtHit_t & tTarget )
{
	const uint32_t uPos = HitWithField ( tHit );
	// a damaged index may have hits at place 0, where no chain ends
	if ( m_tLast.m_uPos && uPos == m_tLast.m_uPos && !StandsAtLast ( tHit ) )
		return false;

	if ( !m_tLast.m_uPos || !IsNear ( m_tLast, uPos ) )
	{
		StartChain ( tHit, uPos );
		m_dNpos.Resize ( 0 );
		m_dNpos.Add ( tHit.m_uNodepos );
		Add2Ring ( tHit );
		return false;
	}

	if ( !( m_bTwofer ? JoinPair ( tHit, uPos ) : JoinChain ( tHit ) ) )
		return false;
	m_uWeight += tHit.m_uWeight;
	m_tLast.m_uLen = tHit.m_uMatchlen;
	m_tLast.m_uSpan = tHit.m_uSpanlen;
	Add2Ring ( tHit );
	if ( !m_bTwofer && m_dNpos.GetLength () != m_iOperands )
	{
		m_tLast.m_uPos = uPos;
		return false;
	}

	tTarget = { tHit.m_uDocid, m_uStart, 0, 0, 0, uint16_t ( m_tLast.m_uLen + uPos - m_uStart ), m_uWeight, 0 };
	FillQpos ( tHit, tTarget );
	m_tPrelast.m_uPos = 0;
	if ( m_bTwofer )
	{
		m_tLast.m_uPos = m_uStart = uPos;
		m_uWeight = tHit.m_uWeight;
		m_uFirstQpos = tHit.m_uQuerypos;
		m_uFirstNpos = tHit.m_uNodepos;
		m_bBoth = false;
	}
	else
		m_tLast.m_uPos = 0;
	return true;
}
