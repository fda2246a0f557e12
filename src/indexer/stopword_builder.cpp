/*
 * Counts each word that the tokenizer hands over for an id and later writes the most frequent ones
 * to a list. GetWordID() does the counting as a side effect, so Save() belongs after all sources
 * were read. A regular file is written under a temporary name and then renamed over the old list.
 */
#include "indexer/stopword_builder.h"

#include "base/file.h"
#include "base/leftovers.h"
#include "base/utf8_text.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

uint64_t CVexStopwordBuilderDict::GetWordID ( uint8_t * pWord )
{
	return GetWordID ( pWord, vexStrlen ( pWord ), false );
}

uint64_t CVexStopwordBuilderDict::GetWordID ( const uint8_t * pWord, int iLength, bool )
{
	m_hWords.Add ( pWord, iLength, 0 )++;
	return 1;
}

bool CVexStopwordBuilderDict::Save ( const char * sOutput, int iTop, bool bFreqs, CVexString & sError ) const
{
	struct Word_t
	{
		const char * m_sWord;
		int64_t m_iCount;
		// Reversed on purpose, so that Sort() puts the highest count first. Equal counts have no
		// promised order.
		bool operator<( const Word_t & rhs ) const { return m_iCount > rhs.m_iCount; }
	};
	vex::Vector_T<Word_t> dWords;
	m_hWords.ForEach ( [&] ( const char * sWord, int64_t iCount ) { dWords.Add ( { sWord, iCount } ); } );
	dWords.Sort ();

	// A list that people use stays until the new one is complete; but a pipe or a terminal can only be written.
	struct stat tStat;
	// A path that doesn't exist yet fails stat() and is treated like a regular file.
	const bool bReplace = stat ( sOutput, &tStat ) || S_ISREG ( tStat.st_mode );
	const std::unique_ptr<char, void ( * ) ( void * )> pLinked ( realpath ( sOutput, nullptr ), free );
	const CVexString sTarget ( bReplace && pLinked ? pLinked.get () : sOutput ); // else a link would be replaced
	const CVexString sWritten = vexFormat ( bReplace ? "%s.tmpnew" : "%s", sTarget.cstr () );
	// Registered before the file exists, so there is no moment when it could be left behind
	// unnoticed.
	if ( bReplace )
		vexAddLeftover ( sWritten );
	FILE * fp = fopen ( sWritten.cstr (), "w+" );
	bool bWritten = fp != nullptr;
	for ( int64_t i = 0; bWritten && i < std::min<int64_t> ( dWords.GetLength (), iTop ); i++ )
		bWritten = ( bFreqs ? fprintf ( fp, "%s %" PRId64 "\n", dWords[i].m_sWord, dWords[i].m_iCount )
							: fprintf ( fp, "%s\n", dWords[i].m_sWord ) ) > 0;
	// what is buffered can still fail
	if ( fp && fclose ( fp ) )
		bWritten = false;
	if ( bWritten && bReplace )
		bWritten = !vex::rename ( sWritten.cstr (), sTarget.cstr () );
	if ( !bWritten )
		sError = strerrorm ( errno );
	if ( bReplace && !bWritten )
		unlink ( sWritten.cstr () );
	if ( bReplace )
		vexForgetLeftover ( sWritten );
	return bWritten;
}
