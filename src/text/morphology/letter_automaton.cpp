/*
 * Stores words and the numbers attached to them in one automaton, and reads those numbers back.
 * InitAlphabet() must run before LoadPak(), which checks every relation against the alphabet. A
 * lookup follows the word letter by letter from node 0, passes the annotation character and then
 * walks all paths below; the letters of each path spell a number, which DecodeFromAlphabet()
 * computes.
 */
#include "text/morphology/letter_automaton.h"

#include "base/reader.h"

#include <cstring>

bool CABCEncoder::InitAlphabet ( const uint8_t * pWithAnnotator, const uint8_t * pWithoutAnnotator, int iSize )
{
	if ( iSize < 2 || iSize > MAX_ALPHABET )
		return false;
	m_iAlphabetSize = iSize;
	memset ( m_dWithAnnotator, -1, sizeof ( m_dWithAnnotator ) );
	memset ( m_dWithoutAnnotator, -1, sizeof ( m_dWithoutAnnotator ) );
	for ( int i = 0; i < iSize; i++ )
		m_dWithAnnotator[pWithAnnotator[i]] = int8_t ( i );
	// The second table has one letter less, as the annotation character is no digit; that is why
	// numbers are in base size - 1.
	for ( int i = 0; i < iSize - 1; i++ )
		m_dWithoutAnnotator[pWithoutAnnotator[i]] = int8_t ( i );
	return true;
}

// The lowest digit comes first: with 11 letters the base is 10, and the digits 3 and 2 give 3 + 2
// * 10 = 23.
uint32_t CABCEncoder::DecodeFromAlphabet ( const uint8_t * pLetters, int iCount ) const
{
	uint32_t uBase = 1;
	uint32_t uResult = 0;
	for ( int i = 0; i < iCount; i++ )
	{
		uResult += uint32_t ( m_dWithoutAnnotator[pLetters[i]] ) * uBase;
		uBase *= uint32_t ( m_iAlphabetSize - 1 );
	}
	return uResult;
}

bool CABCEncoder::CheckABCWithoutAnnotator ( const uint8_t * pWord ) const
{
	while ( *pWord && HasLetter ( *pWord ) )
		pWord++;
	return !*pWord;
}

template <typename T>
static bool ReadArray ( CVexReader & tReader, const char * sTag, CVexFixedVector<T> & dArray, int iSpare )
{
	if ( !tReader.Tag ( sTag ) )
		return false;
	int64_t iCount = tReader.UnzipInt ();
	int64_t iBytes = iCount * int64_t ( sizeof ( T ) );
	if ( iBytes > tReader.GetBytesLeft () )
		return false;
	dArray.Reset ( iCount + iSpare );
	tReader.GetBytes ( dArray.Begin (), int ( iBytes ) );
	return !tReader.IsError ();
}

bool CMorphAutomat::LoadPak ( CVexReader & tReader, int iCacheSize )
{
	if ( !ReadArray ( tReader, "automaton-nodes", m_dNodes, 1 ) ||
		 !ReadArray ( tReader, "automaton-relations", m_dRelations, 0 ) )
		return false;
	const int64_t iNodes = m_dNodes.GetLength () - 1;
	if ( !iNodes )
		return false;
	// The spare element closes the last node's relations, so each node's range ends where the next
	// one begins. That needs offsets that never fall, which the loop checks without the FINAL
	// flag.
	m_dNodes[iNodes] = uint32_t ( m_dRelations.GetLength () );
	for ( int64_t i = 0; i < iNodes; i++ )
		if ( ( m_dNodes[i] & ~FINAL ) > ( m_dNodes[i + 1] & ~FINAL ) )
			return false;
	// BuildChildrenCache() uses the letter's code as an index, so a letter outside the alphabet
	// would write to a wrong place.
	for ( const Relation_t & tRelation : m_dRelations )
		if ( tRelation.GetNode () >= iNodes || m_dWithAnnotator[tRelation.GetLetter ()] < 0 )
			return false;
	BuildChildrenCache ( iCacheSize );
	return true;
}

void CMorphAutomat::BuildChildrenCache ( int iCacheSize )
{
	// iCacheSize is in bytes. The first nodes get a row of MAX_ALPHABET ints each, as many as fit;
	// with 0 every step searches the relations.
	m_iCached = int ( std::min<int64_t> (
		m_dNodes.GetLength () - 1, std::max ( iCacheSize, 0 ) / int ( MAX_ALPHABET * sizeof ( int ) ) ) );
	m_dCache.Reset ( int64_t ( m_iCached ) * MAX_ALPHABET );
	m_dCache.Fill ( -1 );
	for ( int i = 0; i < m_iCached; i++ )
		for ( const Relation_t & tRelation : GetRelations ( i ) )
			m_dCache[i * MAX_ALPHABET + m_dWithAnnotator[tRelation.GetLetter ()]] = tRelation.GetNode ();
}

int CMorphAutomat::NextNode ( int iNode, uint8_t uLetter ) const
{
	if ( iNode < m_iCached )
		return m_dWithAnnotator[uLetter] < 0 ? -1 : m_dCache[iNode * MAX_ALPHABET + m_dWithAnnotator[uLetter]];
	for ( const Relation_t & tRelation : GetRelations ( iNode ) )
		if ( tRelation.GetLetter () == uLetter )
			return tRelation.GetNode ();
	return -1;
}

int CMorphAutomat::FindStringAndPassAnnotChar ( const uint8_t * pWord ) const
{
	int iNode = 0;
	for ( ; *pWord && iNode >= 0; pWord++ )
		iNode = NextNode ( iNode, *pWord );
	return iNode < 0 ? -1 : NextNode ( iNode, ANNOT_CHAR );
}

/// False when nothing more can be added.
bool CMorphAutomat::WalkInfos ( int iNode, int iDepth, Walk_t & tWalk ) const
{
	// A path this long without a final node is dropped, and the walk goes on with its neighbours.
	if ( iDepth == MAX_ANNOTATION )
		return true;
	for ( const Relation_t & tRelation : GetRelations ( iNode ) )
	{
		// every way leads to a number, unless the file is damaged
		if ( --tWalk.m_iStepsLeft < 0 )
			return false;
		tWalk.m_dPath[iDepth] = tRelation.GetLetter ();
		if ( !IsFinal ( tRelation.GetNode () ) )
		{
			if ( !WalkInfos ( tRelation.GetNode (), iDepth + 1, tWalk ) )
				return false;
			continue;
		}
		*tWalk.m_pInfos++ = DecodeFromAlphabet ( tWalk.m_dPath, iDepth + 1 );
		if ( --tWalk.m_iInfosLeft == 0 )
			return false;
	}
	return true;
}

void CMorphAutomat::GetInnerMorphInfos ( const uint8_t * pWord, uint32_t * pInfos ) const
{
	// The list is closed even when the word is missing or the walk was cut short, so callers can
	// rely on AOT_END.
	Walk_t tWalk;
	tWalk.m_pInfos = pInfos;
	const int iNode = FindStringAndPassAnnotChar ( pWord );
	if ( iNode >= 0 )
		WalkInfos ( iNode, 0, tWalk );
	*tWalk.m_pInfos = AOT_END;
}
