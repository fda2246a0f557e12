/*
 * Feeds arbitrary bytes to a document tokenizer and a query tokenizer, and aborts when a token
 * breaks the promises about its length and place. Both tokenizers come from Make() at the first
 * input and serve the later ones too, so what one text leaves behind can show up in the next.
 * SetBuffer() must come before the tokens of a text are read.
 */
#include "text/tokenizer.h"

#include "base/utf8_text.h"

#include <cstdlib>
#include <cstring>
#include <memory>

/// Blending, exceptions, boundaries, n-grams and marks at once, for documents and for queries.
static CVexRefcountedPtr<IVexTokenizer> Make ( EVexTokenizerClone eMode )
{
	CVexTokenizerSettings tSettings;
	tSettings.m_iType = VEX_TOKENIZER_NGRAM;
	tSettings.m_iMinWordLen = 2;
	tSettings.m_sNgramChars = "U+4E00..U+4FFF";
	tSettings.m_sPhraseBoundary = "U+2C";
	tSettings.m_sIgnoreChars = "U+AD";
	tSettings.m_sBlendChars = "@, &, U+2D";
	tSettings.m_sBlendMode = "trim_none, trim_head, trim_tail, trim_both, trim_all, skip_pure";
	tSettings.m_sExceptions = "embedded";
	CVexEmbeddedFiles tFiles;
	tFiles.m_bEmbeddedSynonyms = true;
	for ( const char * sLine : { "at & t => AT&T", "c++ => cplusplus", "c++ 11 => cpp", "-x => minus" } )
		tFiles.m_dSynonyms.Add ( sLine );
	CVexString sError;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tSettings, &tFiles, sError ) );
	if ( !pTokenizer || !pTokenizer->EnableSentenceIndexing ( sError ) || !pTokenizer->EnableZoneIndexing ( sError ) )
		abort ();
	pTokenizer = pTokenizer->Clone ( eMode );
	if ( eMode != VEX_CLONE_INDEX )
		vexSetupQueryTokenizer ( pTokenizer.Ptr (), true, true, false );
	return pTokenizer;
}

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	static const CVexRefcountedPtr<IVexTokenizer> dTokenizers[] = {
		Make ( VEX_CLONE_INDEX ), Make ( VEX_CLONE_QUERY ) };
	// a buffer of its own, so that every byte read beyond it is noticed
	std::unique_ptr<uint8_t[]> pText ( new uint8_t[uSize] );
	// An empty input may come with a null pointer, which memcpy() must not get even for no bytes.
	if ( uSize )
		memcpy ( pText.get (), pData, uSize );
	for ( const auto & pTokenizer : dTokenizers )
	{
		pTokenizer->SetBuffer ( pText.get (), int ( uSize ) );
		size_t uTokens = 0;
		while ( const uint8_t * sToken = pTokenizer->GetToken () )
		{
			const auto * pStart = reinterpret_cast<const uint8_t *> ( pTokenizer->GetTokenStart () );
			const auto * pEnd = reinterpret_cast<const uint8_t *> ( pTokenizer->GetTokenEnd () );
			// A token must be neither empty nor too long, and it must cover at least one byte
			// inside the text. The count stops a tokenizer that makes no headway: 10 bytes allow
			// 60 tokens, and the 61st aborts.
			if ( !*sToken || vexStrlen ( sToken ) > VEX_MAX_TOKEN_BYTES || pStart < pText.get () || pEnd <= pStart ||
				 pEnd > pText.get () + uSize || ++uTokens > 6 * uSize )
				abort ();
		}
	}
	return 0;
}
