// Blended tokens: a word like "at&t" is returned whole, in the variants that blend_mode asks for, and then in its
// parts.

#include "base/utf8_text.h"
#include "text/utf8_tokenizer.h"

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

/// The next variant of a blended token, or null. A fresh one always gives at least one.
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

template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::SkipBlended ()
{
	if ( !m_pBlendEnd )
		return 0;

	const uint8_t * pBufferEnd = std::exchange ( m_pBufferEnd, m_pBlendEnd );
	int iSkipped = 0;
	while ( m_pCur < m_pBufferEnd )
	{
		int iLength = 0;
		while ( true )
		{
			int iCode = GetCodepoint ();
			if ( iCode == '\\' )
				iCode = GetCodepoint ();
			int iEntry = m_tLC.ToLower ( iCode );
			if ( iEntry <= 0 || ( iEntry & FLAG_CODEPOINT_BLEND ) )
				break;
			iLength++;
		}
		if ( iLength && iLength >= m_tSettings.m_iMinWordLen )
			iSkipped++;
	}
	m_pBufferEnd = pBufferEnd;
	return iSkipped;
}

template bool CVexTokenizer_UTF8<false>::BlendAdjust ( const uint8_t * );
template bool CVexTokenizer_UTF8<true>::BlendAdjust ( const uint8_t * );
template uint8_t * CVexTokenizer_UTF8<false>::GetBlendedVariant ();
template uint8_t * CVexTokenizer_UTF8<true>::GetBlendedVariant ();
template int CVexTokenizer_UTF8<false>::SkipBlended ();
template int CVexTokenizer_UTF8<true>::SkipBlended ();
