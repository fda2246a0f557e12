/*
 * Finds the words of a segment that a wildcard matches. A prefix gives the block to start from,
 * and the order of the words tells where to stop; an infix gives a list of blocks to look through.
 * Either way each candidate is then matched against the whole pattern.
 */
#include "rt/segment_wildcards.h"

#include "rt/infix_bloom.h"
#include "text/dictionary/word_pattern.h"

void vexFindPrefixedWords ( const RtStreams_t & tStreams, int iCheckpointStep, std::string_view sPrefix,
	const char * sWildcard, const WordFound_fn & fnFound, const MustEnd_fn & fnMustEnd )
{
	const WordPattern_c tPattern ( sWildcard );
	const int iSkip = !sPrefix.empty () && uint8_t ( sPrefix[0] ) < 0x20;
	RtWordReader_t tWords ( tStreams, true, iCheckpointStep );
	tWords.SeekToBlock ( tWords.FindBlock ( sPrefix, 0 ) );
	for ( int i = 1; const RtWord_t * pWord = tWords.UnzipWord (); i++ )
	{
		if ( i % 64 == 0 && fnMustEnd && fnMustEnd () )
			break;
		const std::string_view sBegin = pWord->GetText ().substr ( 0, sPrefix.size () );
		// Words ascend, so no later one can have the prefix: for "car", the word "ca" is lower and
		// goes on, "cat" ends it.
		if ( sBegin > sPrefix )
			break;
		if ( sBegin == sPrefix && tPattern.Matches ( pWord->GetText ().data () + iSkip ) )
			fnFound ( *pWord );
	}
}

void vexFindInfixedWords ( const RtStreams_t & tStreams, int iCheckpointStep, std::string_view sInfix,
	const char * sWildcard, bool bHasExactForms, bool bUtf8, const WordFound_fn & fnFound,
	const MustEnd_fn & fnMustEnd )
{
	vex::Vector_T<uint32_t> dBlocks;
	if ( !ExtractInfixCheckpoints ( sInfix.data (), int ( sInfix.size () ), bUtf8 ? 4 : 1,
			 tStreams.m_dCheckpointList.GetLength (), tStreams.m_dBloomWords, dBlocks ) )
		return;
	const WordPattern_c tPattern ( sWildcard );
	RtWordReader_t tWords ( tStreams, true, iCheckpointStep );
	for ( uint32_t uBlock : dBlocks )
	{
		if ( fnMustEnd && fnMustEnd () )
			break;
		tWords.SetBlock ( int ( uBlock ) );
		// Byte 0 is the length, so the mark of exact forms is at 1; the pattern lacks it and is
		// matched behind it.
		while ( const RtWord_t * pWord = tWords.UnzipWord () )
			if ( ( !bHasExactForms || pWord->m_sWord[1] == MAGIC_WORD_HEAD_NONSTEMMED ) &&
				 tPattern.Matches ( pWord->GetText ().data () + bHasExactForms ) )
				fnFound ( *pWord );
	}
}
