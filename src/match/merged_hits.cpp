/*
 * Merges the sorted hits of a document's words into the caller's buffer and can pause when that is
 * full. After Start, Add and Merge, Read is called until it returns true; how far each word got is
 * kept between the calls. Two words are merged directly. With three to eight, all but the longest
 * are merged beforehand into m_dOthers; with more, a heap holds one key for each word.
 */
#include "match/merged_hits.h"

#include "text/word_hit.h"

/// By which hits are sorted. The number is greater for later operands.
static uint64_t GetKey ( uint32_t uHitpos, uint16_t uQuerypos, uint32_t uNumber )
{
	// From the top: 32 bits of place, 16 of query position, 16 of number. The end flag is left
	// out, or it would take part in the order of places.
	return uint64_t ( uHitpos & ~HitPos::END_FLAG ) << 32 | uint32_t ( uQuerypos ) << 16 | uNumber;
}

/// Has all that is to be known of a hit.
static uint64_t GetFullKey ( uint32_t uHitpos, uint16_t uQuerypos, int iWord )
{
	// The lowest bit keeps the end flag: word 3 at an end has the number 7, and 7 >> 1 gives 3
	// again.
	return GetKey ( uHitpos, uQuerypos, uint32_t ( iWord << 1 | int ( HitPos::IsEnd ( uHitpos ) ) ) );
}

void MergedHits_c::MergeWords ()
{
	if ( m_dWords.size () > FEW_WORDS )
	{
		m_tNextHits.Reset ();
		for ( int i = 0; i < int ( m_dWords.size () ); i++ )
			m_tNextHits.Add ( GetKey ( *m_dWords[i].m_pNext, m_dWords[i].m_uQuerypos, uint32_t ( i ) ) );
		return;
	}
	m_iLongest = 0;
	// The longest is read where it is: of 2, 100 and 3 hits just 5 are copied. Among equals the
	// first is taken.
	for ( int i = 1; i < int ( m_dWords.size () ); i++ )
		if ( m_dWords[i].m_pEnd - m_dWords[i].m_pNext > m_dWords[m_iLongest].m_pEnd - m_dWords[m_iLongest].m_pNext )
			m_iLongest = i;
	// No key is less than this zero, so AddToOthers needs no check for the start of the old ones.
	m_dOthers.assign ( 1, 0 );
	m_uOther = 1;
	for ( int i = 0; i < int ( m_dWords.size () ); i++ )
		if ( i != m_iLongest )
			AddToOthers ( i );
}

/// From the last hit on, so that all find room. Whose hit comes next is anybody's guess, so there is no branch on it.
void MergedHits_c::AddToOthers ( int iWord )
{
	const Word_t & tWord = m_dWords[iWord];
	const size_t uOld = m_dOthers.size () - 1;
	m_dOthers.resize ( m_dOthers.size () + size_t ( tWord.m_pEnd - tWord.m_pNext ) );
	uint64_t * pPlace = &m_dOthers.back ();
	const uint64_t * pOld = &m_dOthers[uOld];
	const uint32_t * pHit = tWord.m_pEnd - 1;
	// With old keys 10 and 40 and new ones 20 and 50, first 50, then 40, then 20 are written from
	// the back, and 10 is already in its place.
	while ( pHit >= tWord.m_pNext )
	{
		const uint64_t uOldKey = *pOld;
		const uint64_t uKey = GetFullKey ( *pHit, tWord.m_uQuerypos, iWord );
		const bool bOld = uOldKey > uKey;
		*pPlace-- = bOld ? uOldKey : uKey;
		pOld -= bOld;
		pHit -= !bOld;
	}
}

/// Most documents have few hits of two words, for which nothing is worth preparing.
template <bool REPEATS> bool MergedHits_c::ReadTwo ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax )
{
	Word_t & tLeft = m_dWords[0];
	Word_t & tRight = m_dWords[1];
	const uint32_t uTie = tRight.m_uQuerypos < tLeft.m_uQuerypos; // then the right one comes first
	const uint32_t * pLeft = tLeft.m_pNext;
	const uint32_t * pRight = tRight.m_pNext;
	ExtHit_t * pTo = pHits + iHits;
	ExtHit_t * const pLast = GetLastPlace<REPEATS> ( pHits, iMax );
	while ( pTo <= pLast && pLeft < tLeft.m_pEnd && pRight < tRight.m_pEnd )
	{
		const uint32_t uLeft = *pLeft;
		const uint32_t uRight = *pRight;
		// At equal places uTie turns less into less or equal: 7 < 7 + 1 takes the right one, 7 < 7
		// + 0 the left.
		const bool bRight = ( uRight & ~HitPos::END_FLAG ) < ( uLeft & ~HitPos::END_FLAG ) + uTie;
		const Word_t & tWord = m_dWords[bRight];
		pTo = Write<REPEATS> (
			pTo, { uDocid, bRight ? uRight : uLeft, tWord.m_uQuerypos, tWord.m_uNodepos, 1, 1, 1, 0 }, tWord.m_iTimes );
		pLeft += !bRight;
		pRight += bRight;
	}
	// ReadWord goes on from m_pNext and iHits, so they are stored first. If the buffer is full, it
	// adds nothing and returns false.
	tLeft.m_pNext = pLeft;
	tRight.m_pNext = pRight;
	iHits = int ( pTo - pHits );
	return ReadWord<REPEATS> ( pLeft == tLeft.m_pEnd ? tRight : tLeft, uDocid, pHits, iHits, iMax );
}

template <bool REPEATS> bool MergedHits_c::ReadFew ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax )
{
	Word_t & tLongest = m_dWords[m_iLongest];
	const uint32_t * pHit = tLongest.m_pNext;
	const uint64_t * pOther = m_dOthers.data () + m_uOther;
	const uint64_t * const pOtherEnd = m_dOthers.data () + m_dOthers.size ();
	ExtHit_t * pTo = pHits + iHits;
	ExtHit_t * const pLast = GetLastPlace<REPEATS> ( pHits, iMax );
	const auto fnWrite = [&] ( uint64_t uKey )
	{
		const uint32_t uHitpos = uint32_t ( uKey >> 32 ) | ( uKey & 1 ? HitPos::END_FLAG : 0 );
		const Word_t & tWord = m_dWords[uint16_t ( uKey ) >> 1];
		pTo = Write<REPEATS> (
			pTo, { uDocid, uHitpos, uint16_t ( uKey >> 16 ), tWord.m_uNodepos, 1, 1, 1, 0 }, tWord.m_iTimes );
	};
	while ( pTo <= pLast && pHit < tLongest.m_pEnd && pOther < pOtherEnd )
	{
		const uint64_t uOther = *pOther;
		const uint64_t uKey = GetFullKey ( *pHit, tLongest.m_uQuerypos, m_iLongest );
		const bool bOther = uOther < uKey;
		fnWrite ( bOther ? uOther : uKey );
		pOther += bOther;
		pHit += !bOther;
	}
	if ( pHit == tLongest.m_pEnd )
		while ( pTo <= pLast && pOther < pOtherEnd )
			fnWrite ( *pOther++ );
	tLongest.m_pNext = pHit;
	m_uOther = size_t ( pOther - m_dOthers.data () );
	iHits = int ( pTo - pHits );
	// The rest of the longest may come only when the others are all written, or hits would be out
	// of order.
	return pOther == pOtherEnd && ReadWord<REPEATS> ( tLongest, uDocid, pHits, iHits, iMax );
}

template <bool REPEATS> bool MergedHits_c::ReadMany ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax )
{
	ExtHit_t * pTo = pHits + iHits;
	ExtHit_t * const pLast = GetLastPlace<REPEATS> ( pHits, iMax );
	while ( pTo <= pLast && !m_tNextHits.IsEmpty () )
	{
		const uint64_t uKey = m_tNextHits.Top ();
		Word_t & tWord = m_dWords[uint16_t ( uKey )];
		// The end flag comes with the hit itself, as the key lacks it.
		pTo = Write<REPEATS> (
			pTo, { uDocid, *tWord.m_pNext++, tWord.m_uQuerypos, tWord.m_uNodepos, 1, 1, 1, 0 }, tWord.m_iTimes );
		if ( tWord.m_pNext < tWord.m_pEnd )
			m_tNextHits.ReplaceTop ( GetKey ( *tWord.m_pNext, tWord.m_uQuerypos, uint16_t ( uKey ) ) );
		else
			m_tNextHits.RemoveTop ();
	}
	iHits = int ( pTo - pHits );
	return m_tNextHits.IsEmpty ();
}

template <bool REPEATS> bool MergedHits_c::ReadWords ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax )
{
	if ( !m_bMerges )
	{
		// A word that is used up is removed, so the next call continues with the one that didn't
		// fit.
		while ( !m_dWords.empty () && ReadWord<REPEATS> ( m_dWords.back (), uDocid, pHits, iHits, iMax ) )
			m_dWords.pop_back ();
		return m_dWords.empty ();
	}
	switch ( m_dWords.size () )
	{
	case 0: return true;
	case 1: return ReadWord<REPEATS> ( m_dWords[0], uDocid, pHits, iHits, iMax );
	case 2: return ReadTwo<REPEATS> ( uDocid, pHits, iHits, iMax );
	default:
		return m_dWords.size () > FEW_WORDS ? ReadMany<REPEATS> ( uDocid, pHits, iHits, iMax )
											: ReadFew<REPEATS> ( uDocid, pHits, iHits, iMax );
	}
}

// Read is inline in the header and needs both, while the bodies are just here.
template bool MergedHits_c::ReadWords<false> ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
template bool MergedHits_c::ReadWords<true> ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
