/*
 * Rewrites the words of a query into the keys that an index stored and asks the wrapped dictionary
 * for their ids. vexCreateQueryDict() puts the wrapper for exact words outermost, so "=" is
 * handled before stars and stemming. Id 0 means that there is nothing to look up. Words are
 * changed in the caller's buffer, which must be writable.
 */
#include "text/dictionary/query_dictionaries.h"

#include "text/index_settings.h"

#include <cstring>

/// The longest word that these look at.
static constexpr int MAX_KEY = 141;

static int GetLength ( const uint8_t * pWord )
{
	return int ( strnlen ( reinterpret_cast<const char *> ( pWord ), MAX_KEY ) );
}

uint64_t CVexDictStar::GetWordID ( uint8_t * pWord )
{
	bool bUnstemmed = m_pDict->GetSettings ().m_bStopwordsUnstemmed;
	if ( bUnstemmed && m_pDict->IsStopWord ( pWord ) )
		return 0;
	m_pDict->ApplyStemmers ( pWord );
	int iLength = GetLength ( pWord );
	if ( !iLength )
		return 0;

	// Room for the longest word, a mark and the zero.
	uint8_t sKey[MAX_KEY + 2];
	memcpy ( sKey, pWord, iLength );
	if ( sKey[iLength - 1] == '*' )
		iLength--;
	else
		sKey[iLength++] = MAGIC_WORD_TAIL;
	sKey[iLength] = '\0';
	return m_pDict->GetWordID ( sKey, iLength, !bUnstemmed );
}

uint64_t CVexDictStarV8::GetWordID ( uint8_t * pWord )
{
	int iLength = GetLength ( pWord );
	if ( !iLength )
		return 0;
	bool bHeadStar = *pWord == '*';
	// A lone "*" counts as a head star only, so that it isn't cut off twice.
	bool bTailStar = iLength > 1 && pWord[iLength - 1] == '*';
	bool bStem = !bHeadStar && !bTailStar;

	if ( *pWord >= 0x20 && bStem )
	{
		bool bUnstemmed = m_pDict->GetSettings ().m_bStopwordsUnstemmed;
		if ( bUnstemmed && m_pDict->IsStopWord ( pWord ) )
			return 0;
		m_pDict->ApplyStemmers ( pWord );
		if ( !*pWord || ( !bUnstemmed && m_pDict->IsStopWord ( pWord ) ) )
			return 0;
		// Stemming may have changed the length.
		iLength = GetLength ( pWord );
	}
	if ( iLength == 1 && *pWord == '*' )
		return 0;
	if ( *pWord < 0x20 )
		return m_pDict->GetWordID ( pWord, iLength, bStem );

	uint8_t sKey[MAX_KEY + 3];
	int iKey = 0;
	bool bWhole = !bTailStar;
	// With infixes "abc*" gets only the head mark, "*abc" only the tail mark and "*abc*" none.
	// Without infixes "abc*" gets none, because there a bare key is a prefix. "abc" gets both
	// either way.
	if ( m_bInfixes ? !bHeadStar : bWhole )
		sKey[iKey++] = MAGIC_WORD_HEAD;
	int iStart = bHeadStar ? 1 : 0;
	int iEnd = iLength - ( bTailStar ? 1 : 0 );
	if ( iStart == iEnd && m_pDict->GetSettings ().m_bKeywordsDict )
		return 0; // nothing but stars
	memcpy ( sKey + iKey, pWord + iStart, iEnd - iStart );
	iKey += iEnd - iStart;
	if ( bWhole )
		sKey[iKey++] = MAGIC_WORD_TAIL;
	sKey[iKey] = '\0';
	return m_pDict->GetWordID ( sKey, iKey, bStem );
}

uint64_t CVexDictStarV8::GetWordIDNonStemmed ( uint8_t * pWord )
{
	if ( *pWord < 0x20 || m_pDict->GetSettings ().m_bKeywordsDict )
		return m_pDict->GetWordIDNonStemmed ( pWord );
	// without the marks of a whole word this would be a part of longer ones; and marked words are always stemmed
	uint8_t sKey[MAX_KEY + 3];
	const int iLength = GetLength ( pWord );
	sKey[0] = MAGIC_WORD_HEAD;
	memcpy ( sKey + 1, pWord, iLength );
	sKey[iLength + 1] = '\0';
	return m_pDict->GetWordIDWithMarkers ( sKey );
}

uint64_t CVexDictExact::GetWordID ( uint8_t * pWord )
{
	if ( !*pWord )
		return 0;
	// "=" is not below 0x20, so without this swap the word would go the way of stemmed ones.
	if ( *pWord == '=' )
		*pWord = MAGIC_WORD_HEAD_NONSTEMMED;
	if ( *pWord == MAGIC_WORD_HEAD_NONSTEMMED && !pWord[1] && m_pDict->GetSettings ().m_bKeywordsDict )
		return 0;
	return *pWord < 0x20 ? m_pDict->GetWordIDNonStemmed ( pWord ) : m_pDict->GetWordID ( pWord );
}

CVexRefcountedPtr<CVexDict> vexCreateQueryDict (
	CVexDict * pDict, const CVexIndexSettings & tSettings, bool bWildcards )
{
	CVexRefcountedPtr<CVexDict> pQuery ( GetStatelessDict ( pDict ) );
	// The wrapper takes its own reference before pQuery drops the old one, so the inner dictionary
	// stays alive.
	if ( bWildcards )
		pQuery = new CVexDictStarV8 ( pQuery.Ptr (), tSettings.m_iMinInfixLen > 0 );
	if ( tSettings.m_bIndexExactWords )
		pQuery = new CVexDictExact ( pQuery.Ptr () );
	return pQuery;
}
