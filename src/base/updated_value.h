// Numbers that are read while others update them, as in the rows and JSON values of an index. Processors read and write
// a number at once unless it is split: by the end of a cache line on x86-64, elsewhere by any address that doesn't
// divide by its size. Then a reader looks again if there was an update meanwhile.

#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>

template <typename T> bool vexIsSplitValue ( const void * pValue )
{
#ifdef __x86_64__
	constexpr uintptr_t WHOLE = 64;
#else
	constexpr uintptr_t WHOLE = sizeof ( T );
#endif
	return ( reinterpret_cast<uintptr_t> ( pValue ) & ( WHOLE - 1 ) ) > WHOLE - sizeof ( T );
}

inline std::atomic<uint32_t> g_uSplitUpdatesBegun{ 0 };
inline std::atomic<uint32_t> g_uSplitUpdatesDone{ 0 };

/// Inline although it is rare: a call would make all that reads values save its registers.
template <typename T> T vexReadSplitValue ( const void * pValue )
{
	while ( true )
	{
		const uint32_t uDone = g_uSplitUpdatesDone.load ( std::memory_order_acquire );
		T tValue;
		memcpy ( &tValue, pValue, sizeof ( tValue ) );
		std::atomic_thread_fence ( std::memory_order_acquire );
		if ( g_uSplitUpdatesBegun.load ( std::memory_order_relaxed ) == uDone )
			return tValue;
	}
}

template <typename T> void vexUpdateValue ( void * pValue, T tValue )
{
	const bool bSplit = vexIsSplitValue<T> ( pValue );
	if ( bSplit )
	{
		g_uSplitUpdatesBegun.fetch_add ( 1, std::memory_order_relaxed );
		std::atomic_thread_fence ( std::memory_order_release );
	}
	memcpy ( pValue, &tValue, sizeof ( tValue ) );
	if ( bSplit )
		g_uSplitUpdatesDone.fetch_add ( 1, std::memory_order_release );
}
