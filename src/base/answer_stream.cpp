/*
 * Duplicates standard output before dup2 redirects it, so the returned stream keeps the original
 * target.
 */
#include "base/answer_stream.h"

#include <unistd.h>

FILE * vexTakeStdout ()
{
	FILE * fpAnswers = fdopen ( dup ( STDOUT_FILENO ), "w" );
	if ( !fpAnswers || dup2 ( STDERR_FILENO, STDOUT_FILENO ) < 0 )
		return nullptr;
	setvbuf ( stdout, nullptr, _IOLBF, 0 );
	return fpAnswers;
}
