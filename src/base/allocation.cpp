// The process-wide allocation operators: they never return null. A build that cannot get its memory ends at once with
// status 2. Sanitizer builds keep the sanitizer's own operators.

#ifndef VEX_SANITIZED

#include "base/log.h"

#include <cstdlib>
#include <new>

static void * Allocate ( size_t uSize )
{
	// malloc(0) may give null, which would look like a failure
	void * pResult = malloc ( uSize ? uSize : 1 );
	if ( !pResult )
		vexDieRestart ( "out of memory (unable to allocate %lu bytes)", uSize );
	return pResult;
}

void * operator new ( size_t uSize )
{
	return Allocate ( uSize );
}
void * operator new[] ( size_t uSize )
{
	return Allocate ( uSize );
}
void operator delete ( void * pData ) noexcept
{
	free ( pData );
}
void operator delete[] ( void * pData ) noexcept
{
	free ( pData );
}
void operator delete ( void * pData, size_t ) noexcept
{
	free ( pData );
}
void operator delete[] ( void * pData, size_t ) noexcept
{
	free ( pData );
}

#endif
