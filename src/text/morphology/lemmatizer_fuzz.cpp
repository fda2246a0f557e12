/*
 * Feeds arbitrary bytes to the dictionary loader and, when they are accepted, runs lookups and
 * builds a lemma from every interpretation, so that what LoadPak() lets through is also used.
 */
#include "base/reader.h"
#include "text/morphology/lemmatize_word.h"
#include "text/morphology/lemmatizer.h"

#include <cstdlib>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>

/// Loads the bytes as a dictionary of each language and looks some words up.
extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	const int iFD = memfd_create ( "pak", MFD_CLOEXEC );
	if ( iFD < 0 || write ( iFD, pData, uSize ) != ssize_t ( uSize ) )
		abort ();
	for ( int iLang = 0; iLang < AOT_LENGTH; iLang++ )
	{
		CVexReader tReader;
		tReader.SetFile ( iFD, "pak" );
		CLemmatizer tLemmatizer ( iLang );
		// LoadPak() doesn't look at the language, so bytes refused once needn't be tried for the
		// others.
		if ( !tLemmatizer.LoadPak ( tReader, 1000 ) )
			break;
		// The last two are Russian in Windows-1251, the encoding LemmatizeWord() expects.
		for ( const char * sWord : { "cats", "went", "uncats", "goes", "\xEA\xEE\xF2\xFB", "\xEC\xFB\xF8\xFC\xFF" } )
		{
			uint8_t dWord[CLemmatizer::WORD_BUFFER];
			uint8_t dLemma[CLemmatizer::WORD_BUFFER];
			uint32_t dInfos[CLemmatizer::MAX_INFOS];
			const int iLength = int ( strlen ( sWord ) );
			memcpy ( dWord, sWord, iLength + 1 );
			const bool bFound = tLemmatizer.LemmatizeWord ( dWord, dInfos );
			for ( const uint32_t * p = dInfos; *p != AOT_END; p++ )
				tLemmatizer.GetLemma ( dLemma, dWord, iLength, bFound, *p );
		}
	}
	close ( iFD );
	return 0;
}
