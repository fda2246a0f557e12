// Blended tokens: a word like "at&t" is returned whole, in the variants that blend_mode asks for, and then in its
// parts.

#include "base/utf8_text.h"
#include "text/utf8_tokenizer.h"

#include <tuple>

template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::BlendAdjust ( const uint8_t * pPosition )
{
	if ( m_bBlended && !m_bNonBlended )
	{
		m_bBlended = false;
		if ( m_bBlendSkipPure )
		{
			m_pBlendStart = nullptr;
			return false;
		}
	}
	m_bNonBlended = false;

	if ( m_bBlended && m_pBlendStart )
	{
		// the parts are read again
		m_pCur = std::exchange ( m_pBlendStart, nullptr );
		m_pBlendEnd = pPosition;
		m_bBlendedPart = true;
		m_bBoundary = false;
	}
	else if ( pPosition >= m_pBlendEnd )
	{
		m_bBlendedPart = m_pTokenStart && m_pBlendEnd > m_pTokenStart;
		m_pBlendStart = m_pBlendEnd = nullptr;
	}
	return true;
}

/// Finds what there is to trim of the blended token in the accumulator, and which variants it gives.
template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::PrepareVariants ()
{
	m_iBlendNormalStart = m_iBlendNormalEnd = -1;
	const uint8_t * p = m_sAccum;
	while ( *p )
	{
		int iStart = int ( p - m_sAccum );
		if ( m_tLC.ToLower ( vexUTF8Decode ( p ) ) & FLAG_CODEPOINT_BLEND )
			continue;
		if ( m_iBlendNormalStart < 0 )
			m_iBlendNormalStart = iStart;
		m_iBlendNormalEnd = int ( p - m_sAccum );
	}

	// a variant that would be the whole token, or nothing, becomes the whole token
	const auto fnReplace = [this] ( uint8_t uOld, uint8_t uNew )
	{
		if ( m_uBlendVariantsPending & uOld )
			m_uBlendVariantsPending = uint8_t ( ( m_uBlendVariantsPending & ~uOld ) | uNew );
	};
	m_uBlendVariantsPending = m_uBlendVariants;
	if ( m_iBlendNormalStart < 0 )
		fnReplace ( BLEND_TRIM_BOTH | BLEND_TRIM_ALL, BLEND_TRIM_NONE );
	if ( m_iBlendNormalStart <= 0 )
		fnReplace ( BLEND_TRIM_HEAD, BLEND_TRIM_NONE );
	if ( m_iBlendNormalEnd <= 0 || !m_sAccum[m_iBlendNormalEnd] )
		fnReplace ( BLEND_TRIM_TAIL, BLEND_TRIM_NONE );

	m_bBlendAdd = true;
	memcpy ( m_sBlendAccum, m_sAccum, VEX_TOKEN_BUFFER );
}

/// The next variant of a blended token, or null. A fresh one always gives at least one. A query gets the first alone:
/// all documents with its text have that one.
template <bool IS_QUERY> uint8_t * CVexTokenizer_UTF8<IS_QUERY>::GetBlendedVariant ()
{
	if ( !m_bBlendAdd )
	{
		if ( m_uBlendVariants == BLEND_TRIM_NONE )
			return m_sAccum;
		PrepareVariants ();
	}

	for ( BlendVariant_e eVariant :
		{ BLEND_TRIM_NONE, BLEND_TRIM_ALL, BLEND_TRIM_BOTH, BLEND_TRIM_HEAD, BLEND_TRIM_TAIL } )
	{
		if ( !( m_uBlendVariantsPending & eVariant ) )
			continue;
		m_uBlendVariantsPending &= uint8_t ( ~eVariant );
		m_bBlendAdd = !IS_QUERY;
		m_bBlended = true;

		const bool bTrimHead = eVariant == BLEND_TRIM_BOTH || eVariant == BLEND_TRIM_HEAD;
		const bool bTrimTail = eVariant == BLEND_TRIM_BOTH || eVariant == BLEND_TRIM_TAIL;
		const uint8_t * p = m_sBlendAccum + ( bTrimHead ? m_iBlendNormalStart : 0 );
		const uint8_t * pEnd = m_sBlendAccum + ( bTrimTail ? m_iBlendNormalEnd : VEX_MAX_TOKEN_BYTES );
		uint8_t * pOut = m_sAccum;
		while ( p < pEnd && *p )
		{
			int iCode = vexUTF8Decode ( p );
			if ( eVariant != BLEND_TRIM_ALL || !( m_tLC.ToLower ( iCode ) & FLAG_CODEPOINT_BLEND ) )
				pOut += vexUTF8Encode ( pOut, iCode );
		}
		*pOut = '\0';
		return m_sAccum;
	}
	m_bBlendAdd = false;
	return nullptr;
}

/// The next token where there may be blended ones. It tells which tokens lie at the place of the one before.
template <bool IS_QUERY> uint8_t * CVexTokenizer_UTF8<IS_QUERY>::GetTokenOrPart ()
{
	const uint8_t * const pCur = m_pCur;
	const uint8_t * const pBlendEnd = m_pBlendEnd;
	const bool bVariants = m_bBlendAdd;
	uint8_t * sToken = DoGetToken<true> ();
	if ( !sToken )
		return nullptr;
	if ( bVariants && m_pCur == pCur )
	{
		m_bSharesPlace = true;
		return sToken;
	}

	const bool bPart = m_pTokenStart < pBlendEnd;
	if ( m_bBeforeParts )
	{
		// the whole token has the place of the first part, also of one that was too short
		if ( bPart )
			m_bSharesPlace = true;
		else if ( m_iOvershortCount )
			m_iOvershortCount--;
	}
	m_bBeforeParts = m_bBlended;
	m_bBlendedPart = m_bBlended || bPart;
	return sToken;
}

/// Reads as GetToken() does, and steps back from what is no part.
template <bool IS_QUERY> uint8_t * CVexTokenizer_UTF8<IS_QUERY>::GetBlendedPart ()
{
	const uint8_t * const pBlendEnd = m_pBlendEnd;
	if ( !pBlendEnd )
		return nullptr;
	const auto fnCopy = [] ( const auto &... tState ) { return std::make_tuple ( tState... ); };
	auto tToken = std::tie ( m_pTokenStart, m_pTokenEnd );
	auto tState = std::tie ( m_pCur, m_pBlendStart, m_pBlendEnd, m_bBeforeParts, m_bBoundary, m_bNonBlended,
		m_bTokenBoundary, m_iBoundaryOffset, m_bWasSpecial, m_bWasSynonym, m_bSharesPlace, m_bBlended, m_bBlendedPart,
		m_iOvershortCount, m_iLastTokenLen );
	const auto tTokenBefore = std::apply ( fnCopy, tToken );
	const auto tStateBefore = std::apply ( fnCopy, tState );

	// variants that are still to come stay so, also when a blended word follows, which has its own
	const bool bVariants = std::exchange ( m_bBlendAdd, false );
	auto tVariants = std::tie ( m_uBlendVariantsPending, m_iBlendNormalStart, m_iBlendNormalEnd );
	const auto tVariantsBefore = std::apply ( fnCopy, tVariants );
	uint8_t sBlendBefore[VEX_TOKEN_BUFFER];
	if ( bVariants )
		memcpy ( sBlendBefore, m_sBlendAccum, VEX_TOKEN_BUFFER );
	BeginToken ();
	uint8_t * sToken = GetTokenOrPart ();
	if ( !sToken || m_pTokenStart >= pBlendEnd )
	{
		sToken = nullptr;
		tState = tStateBefore;
	}
	tToken = tTokenBefore;
	m_bBlendAdd = bVariants;
	if ( bVariants )
	{
		tVariants = tVariantsBefore;
		memcpy ( m_sBlendAccum, sBlendBefore, VEX_TOKEN_BUFFER );
	}
	return sToken;
}

template bool CVexTokenizer_UTF8<false>::BlendAdjust ( const uint8_t * );
template bool CVexTokenizer_UTF8<true>::BlendAdjust ( const uint8_t * );
template uint8_t * CVexTokenizer_UTF8<false>::GetBlendedVariant ();
template uint8_t * CVexTokenizer_UTF8<true>::GetBlendedVariant ();
template uint8_t * CVexTokenizer_UTF8<false>::GetTokenOrPart ();
template uint8_t * CVexTokenizer_UTF8<true>::GetTokenOrPart ();
template uint8_t * CVexTokenizer_UTF8<false>::GetBlendedPart ();
template uint8_t * CVexTokenizer_UTF8<true>::GetBlendedPart ();
