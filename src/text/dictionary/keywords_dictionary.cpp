#include "text/dictionary/keywords_dictionary.h"

#include "base/log.h"

/// Longer words are cut: the length of a word's new part must stay below 128.
static constexpr int MAX_KEYWORD = 126;

void CVexDictKeywords::HitblockBegin ()
{
	if ( !m_pHitblock )
		m_pHitblock = std::make_unique<HitblockKeywords_c> ();
	m_tCache.Reset ();
}

uint64_t CVexDictKeywords::GetTokenID ( const uint8_t * sToken )
{
	WordCache_c::Key_t tKey;
	if ( !m_pHitblock || !tKey.Set ( sToken ) )
		return CVexDict::GetTokenID ( sToken );
	WordCache_c::Entry_t & tKnown = m_tCache.GetPlace ( tKey );
	if ( !( tKnown.m_tKey == tKey ) )
		tKnown = { tKey, CVexDict::GetTokenID ( sToken ) };
	return tKnown.m_uWordID;
}

uint64_t CVexDictKeywords::GetHitblockID ( const uint8_t * pWord, int iLength, uint64_t uCrc )
{
	if ( !uCrc || !m_pHitblock )
		return uCrc;
	if ( iLength <= MAX_KEYWORD ) [[likely]]
		return m_pHitblock->GetID ( pWord, iLength, uint32_t ( uCrc ) );

	vexWarning ( "word overrun buffer, clipped!!!\nclipped (len=%d, word='%.*s')\noriginal (len=%d, word='%.*s')",
		MAX_KEYWORD, MAX_KEYWORD, pWord, iLength, iLength, pWord );
	return m_pHitblock->GetID ( pWord, MAX_KEYWORD, vexCRC32 ( pWord, MAX_KEYWORD ) );
}

static int GetLength ( const uint8_t * pWord )
{
	return int ( strlen ( reinterpret_cast<const char *> ( pWord ) ) );
}

uint64_t CVexDictKeywords::GetWordID ( uint8_t * pWord )
{
	uint64_t uCrc = Base_t::GetWordID ( pWord );
	return uCrc ? GetHitblockID ( pWord, GetLength ( pWord ), uCrc ) : 0;
}

uint64_t CVexDictKeywords::GetWordIDWithMarkers ( uint8_t * pWord )
{
	uint64_t uCrc = Base_t::GetWordIDWithMarkers ( pWord );
	return uCrc ? GetHitblockID ( pWord, GetLength ( pWord ), uCrc ) : 0;
}

uint64_t CVexDictKeywords::GetWordIDNonStemmed ( uint8_t * pWord )
{
	uint64_t uCrc = Base_t::GetWordIDNonStemmed ( pWord );
	return uCrc ? GetHitblockID ( pWord, GetLength ( pWord ), uCrc ) : 0;
}

uint64_t CVexDictKeywords::GetWordID ( const uint8_t * pWord, int iLength, bool bFilterStops )
{
	return GetHitblockID ( pWord, iLength, Base_t::GetWordID ( pWord, iLength, bFilterStops ) );
}

void CVexKeywordDeltaWriter::PutDelta ( CVexWriter & tWriter, const uint8_t * pWord, int iLength )
{
	int iMatch = 0;
	while ( iMatch < iLength && iMatch < m_iLast && pWord[iMatch] == m_sLast[iMatch] )
		iMatch++;
	int iDelta = iLength - iMatch;
	if ( iMatch <= 15 && iDelta <= 8 )
		tWriter.PutByte ( uint8_t ( 0x80 + ( ( iDelta - 1 ) << 4 ) + iMatch ) );
	else
	{
		tWriter.PutByte ( uint8_t ( iDelta ) );
		tWriter.PutByte ( uint8_t ( iMatch ) );
	}
	tWriter.PutBytes ( pWord + iMatch, iDelta );
	memcpy ( m_sLast + iMatch, pWord + iMatch, iDelta );
	m_iLast = iLength;
}
