/*
 * Turns words into ids while hits are collected, and writes words as differences. The base class
 * hashes a word, and GetHitblockID () trades that checksum for an id from m_pHitblock; without
 * m_pHitblock the checksum itself is the id. Two caches keep the ids of short tokens, so they have
 * to be emptied whenever those ids lose their meaning.
 */
#include "text/dictionary/keywords_dictionary.h"

#include "base/log.h"
#include "base/utf8_text.h"

void CVexDictKeywords::HitblockBegin ()
{
	if ( !m_pHitblock )
		m_pHitblock = std::make_unique<HitblockKeywords_c> ();
	ResetCaches ();
}

uint64_t CVexDictKeywords::GetTokenID ( const uint8_t * sToken )
{
	ShortToken_t tToken;
	if ( !m_pHitblock || !tToken.Set ( sToken ) )
		return CVexDict::GetTokenID ( sToken );
	WordCache_c::Entry_t & tKnown = m_tCache.GetPlace ( tToken );
	if ( !( tKnown.m_tToken == tToken ) )
		tKnown = { tToken, CVexDict::GetTokenID ( sToken ) };
	return tKnown.m_uWordID;
}

void CVexDictKeywords::GetTokenIDs ( const ShortToken_t * pTokens, int iTokens, uint64_t * pIDs )
{
	if ( !m_pHitblock )
	{
		CVexDict::GetTokenIDs ( pTokens, iTokens, pIDs );
		return;
	}
	// Words lie all over the memory. Each step asks for what the next one reads, so that the group waits only once.
	WordCache_c::Entry_t * dPlaces[MAX_TOKENS];
	for ( int i = 0; i < iTokens; i++ )
	{
		dPlaces[i] = &m_tCache.GetPlace ( pTokens[i] );
		__builtin_prefetch ( dPlaces[i], 1 );
	}

	struct
	{
		int m_iToken;
		int m_iLength;
		uint32_t m_uCrc;
		uint8_t m_sWord[VEX_WORD_BUFFER];
	} dUnknown[MAX_TOKENS];
	int iUnknown = 0;
	// Every token is noted, but the count moves on only for a miss, so the next token overwrites a
	// hit. For hit, miss, hit, dUnknown[0] ends up with token 1 and the count is 1. All places are
	// read before any is refilled, as two tokens may share one.
	for ( int i = 0; i < iTokens; i++ )
	{
		pIDs[i] = dPlaces[i]->m_uWordID;
		dUnknown[iUnknown].m_iToken = i;
		iUnknown += !( dPlaces[i]->m_tToken == pTokens[i] );
	}
	for ( int i = 0; i < iUnknown; i++ )
	{
		auto & tWord = dUnknown[i];
		memcpy ( tWord.m_sWord, pTokens[tWord.m_iToken].GetText (), sizeof ( ShortToken_t ) );
		tWord.m_uCrc = uint32_t ( Base_t::GetWordID ( tWord.m_sWord ) );
		// Measured after hashing, which gets a writable copy and may change the text.
		tWord.m_iLength = vexStrlen ( tWord.m_sWord );
		m_pHitblock->PrefetchSlot ( tWord.m_uCrc );
	}
	for ( int i = 0; i < iUnknown; i++ )
		m_pHitblock->PrefetchText ( dUnknown[i].m_uCrc );
	for ( int i = 0; i < iUnknown; i++ )
	{
		const auto & tWord = dUnknown[i];
		pIDs[tWord.m_iToken] = GetHitblockID ( tWord.m_sWord, tWord.m_iLength, tWord.m_uCrc );
		*dPlaces[tWord.m_iToken] = { pTokens[tWord.m_iToken], pIDs[tWord.m_iToken] };
	}
}

uint64_t CVexDictKeywords::GetHitblockID ( const uint8_t * pWord, int iLength, uint64_t uCrc )
{
	if ( !uCrc || !m_pHitblock )
		return uCrc;
	if ( iLength <= VEX_MAX_KEYWORD ) [[likely]]
		return m_pHitblock->GetID ( pWord, iLength, uint32_t ( uCrc ) );

	vexWarning ( "word overrun buffer, clipped!!!\nclipped (len=%d, word='%.*s')\noriginal (len=%d, word='%.*s')",
		VEX_MAX_KEYWORD, VEX_MAX_KEYWORD, pWord, iLength, iLength, pWord );
	// The checksum has to match the clipped text, so that words with the same kept bytes share an
	// id.
	return m_pHitblock->GetID ( pWord, VEX_MAX_KEYWORD, vexCRC32 ( pWord, VEX_MAX_KEYWORD ) );
}

/// Searches find a word by the text that this leaves, so it is cut as in the index.
uint64_t CVexDictKeywords::GetKeywordID ( uint8_t * pWord, uint64_t uCrc )
{
	const int iLength = vexStrlen ( pWord );
	const uint64_t uID = GetHitblockID ( pWord, iLength, uCrc );
	if ( iLength > VEX_MAX_KEYWORD ) [[unlikely]]
		pWord[VEX_MAX_KEYWORD] = '\0';
	return uID;
}

uint64_t CVexDictKeywords::GetWordID ( uint8_t * pWord )
{
	return GetKeywordID ( pWord, Base_t::GetWordID ( pWord ) );
}

uint64_t CVexDictKeywords::GetWordIDWithMarkers ( uint8_t * pWord )
{
	return GetKeywordID ( pWord, Base_t::GetWordIDWithMarkers ( pWord ) );
}

uint64_t CVexDictKeywords::GetWordIDNonStemmed ( uint8_t * pWord )
{
	const auto fnGetID = [&] { return GetKeywordID ( pWord, Base_t::GetWordIDNonStemmed ( pWord ) ); };
	// The key is copied before fnGetID () can change pWord. The cache is separate because the same
	// text may have another id when stemmed.
	ShortToken_t tWord;
	if ( !m_pHitblock || !tWord.Set ( pWord ) )
		return fnGetID ();
	WordCache_c::Entry_t & tKnown = m_tNonStemmed.GetPlace ( tWord );
	if ( !( tKnown.m_tToken == tWord ) )
		tKnown = { tWord, fnGetID () };
	return tKnown.m_uWordID;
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
	// The short form packs both lengths into one byte with the top bit set: "carbon" after
	// "carpet" shares 3 bytes and adds 3, which gives 0x80 + 0x20 + 3 = 0xA3, then "bon". It needs
	// at least one new byte, since iDelta - 1 is stored.
	if ( iMatch <= 15 && iDelta <= 8 )
		tWriter.PutByte ( uint8_t ( 0x80 + ( ( iDelta - 1 ) << 4 ) + iMatch ) );
	else
	{
		tWriter.PutByte ( uint8_t ( iDelta ) );
		tWriter.PutByte ( uint8_t ( iMatch ) );
	}
	tWriter.PutBytes ( pWord + iMatch, iDelta );
	// The first iMatch bytes agree already, so replacing the rest is enough.
	memcpy ( m_sLast + iMatch, pWord + iMatch, iDelta );
	m_iLast = iLength;
}
