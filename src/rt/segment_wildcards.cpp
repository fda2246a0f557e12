#include "rt/segment_wildcards.h"

#include "base/utf8_text.h"
#include "base/wildcard.h"
#include "rt/infix_bloom.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

namespace
{
class WordMatcher_c
{
public:
	explicit WordMatcher_c ( const char * sWildcard ) : m_sWildcard ( sWildcard )
	{
		const std::string_view sPattern = sWildcard;
		const bool bAscii = std::all_of ( sPattern.begin (), sPattern.end (), [] ( char c ) { return c >= 0; } );
		if ( !bAscii && vexUTF8ToWideChar ( sWildcard, m_dPattern, VEX_MAX_WORD_LEN ) )
			m_pPattern = m_dPattern;
	}
	/// The mark of an exact form is no part of the pattern.
	bool Matches ( const RtWord_t & tWord, int iSkip ) const
	{
		// pairs of words have a mark between them; marks of zones, sentences and paragraphs begin with one
		const char * sText = reinterpret_cast<const char *> ( tWord.m_sWord ) + 1 + iSkip;
		return uint8_t ( *sText ) >= 0x20 && vexWildcardMatch ( sText, m_sWildcard, m_pPattern ) &&
			   !strchr ( sText, MAGIC_WORD_BIGRAM );
	}

private:
	const char * const m_sWildcard;
	int m_dPattern[VEX_MAX_WORD_LEN + 1];
	const int * m_pPattern = nullptr;
};
} // namespace

static std::string_view TextOf ( const RtWord_t & tWord )
{
	return { reinterpret_cast<const char *> ( tWord.m_sWord ) + 1, tWord.m_sWord[0] };
}

void vexFindPrefixedWords ( const RtSegment_t & tSegment, int iCheckpointStep, std::string_view sPrefix,
	const char * sWildcard, const WordFound_fn & fnFound )
{
	const WordMatcher_c tMatcher ( sWildcard );
	const int iSkip = !sPrefix.empty () && uint8_t ( sPrefix[0] ) < 0x20;
	RtWordReader_t tWords ( tSegment, true, iCheckpointStep );
	tWords.SeekToBlock ( tWords.FindBlock ( sPrefix, 0 ) );
	while ( const RtWord_t * pWord = tWords.UnzipWord () )
	{
		const std::string_view sBegin = TextOf ( *pWord ).substr ( 0, sPrefix.size () );
		if ( sBegin > sPrefix )
			break;
		if ( sBegin == sPrefix && tMatcher.Matches ( *pWord, iSkip ) )
			fnFound ( *pWord );
	}
}

void vexFindInfixedWords ( const RtSegment_t & tSegment, int iCheckpointStep, std::string_view sInfix,
	const char * sWildcard, bool bHasExactForms, bool bUtf8, const WordFound_fn & fnFound )
{
	vex::Vector_T<uint32_t> dBlocks;
	if ( !ExtractInfixCheckpoints ( sInfix.data (), int ( sInfix.size () ), bUtf8 ? 4 : 1,
			 tSegment.m_dCheckpointList.GetLength (), tSegment.m_dBloomWords, dBlocks ) )
		return;
	const WordMatcher_c tMatcher ( sWildcard );
	RtWordReader_t tWords ( tSegment, true, iCheckpointStep );
	for ( uint32_t uBlock : dBlocks )
	{
		tWords.SetBlock ( int ( uBlock ) );
		while ( const RtWord_t * pWord = tWords.UnzipWord () )
			if ( ( !bHasExactForms || pWord->m_sWord[1] == MAGIC_WORD_HEAD_NONSTEMMED ) &&
				 tMatcher.Matches ( *pWord, bHasExactForms ) )
				fnFound ( *pWord );
	}
}
