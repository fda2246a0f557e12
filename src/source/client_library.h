// The functions of a client library as a record of pointers, filled when the library is first needed.

#pragma once

#include "base/dynamic_library.h"

#include <cstddef>

/// The record holds one pointer for each name, in the same order. False when the library or a function is missing.
template <typename FUNCTIONS, size_t COUNT>
bool LoadFunctions ( CVexDynamicLibrary & tLibrary, FUNCTIONS & tFunctions, const char * const ( &dNames )[COUNT] )
{
	static_assert ( sizeof ( FUNCTIONS ) == COUNT * sizeof ( void * ) );
	const char * dLookup[COUNT];
	void ** dSlots[COUNT];
	for ( size_t i = 0; i < COUNT; i++ )
	{
		dLookup[i] = dNames[i];
		dSlots[i] = reinterpret_cast<void **> ( &tFunctions ) + i;
	}
	return tLibrary.LoadSymbols ( dLookup, dSlots, int ( COUNT ) );
}
