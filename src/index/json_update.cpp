#include "index/json_update.h"

#include "base/json/bson_reader.h"
#include "base/json/bson_writer.h"
#include "index/expression.h"
#include "index/match.h"

#include <atomic>
#include <bit>
#include <cstring>
#include <thread>

// A seqlock: searches copy JSON without a lock, and again if a number was updated meanwhile. They look first how many
// updates are done, and behind the copy how many have begun. If that is the same number, the copy has all of each of
// these and nothing of any other: the fences show the beginning of an update to whoever sees a byte of it.
static std::atomic<uint32_t> g_uUpdatesBegun{ 0 };
static std::atomic<uint32_t> g_uUpdatesDone{ 0 };
// Where updates follow each other closely that would go on for ever, so new ones wait for a copy that has failed a few
// times. Nor do these wait for ever: it takes updates to make the next copy fail.
static std::atomic<int> g_iAwaitedCopies{ 0 };

template <typename T> static void UpdateNumber ( uint8_t * pNumber, T tValue )
{
	// the first write to a page of a mapped file copies it, which takes long: before the update begins
	for ( volatile uint8_t * pByte : { pNumber, pNumber + sizeof ( T ) - 1 } )
		*pByte = *pByte;
	while ( g_iAwaitedCopies.load ( std::memory_order_relaxed ) )
		std::this_thread::yield ();
	g_uUpdatesBegun.fetch_add ( 1, std::memory_order_relaxed );
	std::atomic_thread_fence ( std::memory_order_release );
	vexUpdateValue ( pNumber, tValue );
	g_uUpdatesDone.fetch_add ( 1, std::memory_order_release );
}

static bool TryToCopy ( uint8_t * pOut, const uint8_t * pJson, int iSize )
{
	for ( int i = 0; i < 3; i++ )
	{
		const uint32_t uDone = g_uUpdatesDone.load ( std::memory_order_acquire );
		memcpy ( pOut, pJson, size_t ( iSize ) );
		std::atomic_thread_fence ( std::memory_order_acquire );
		if ( g_uUpdatesBegun.load ( std::memory_order_relaxed ) == uDone )
			return true;
	}
	return false;
}

void vexCopyJson ( uint8_t * pOut, const uint8_t * pJson, int iSize )
{
	bool bCopied = TryToCopy ( pOut, pJson, iSize );
	while ( !bCopied )
	{
		g_iAwaitedCopies++;
		bCopied = TryToCopy ( pOut, pJson, iSize );
		g_iAwaitedCopies--;
		if ( !bCopied ) // a thread lost its processor in the middle of an update, and others need not wait for it
			std::this_thread::yield ();
	}
}

bool vexJsonInplaceUpdate (
	EVexJsonType eValue, int64_t iValue, IVexExpr * pLocator, uint8_t * pPool, const uint32_t * pRow, bool bUpdate )
{
	if ( !pLocator || !pPool )
		return false;
	CVexMatch tMatch;
	tMatch.m_pStatic = pRow;
	pLocator->Command ( VEX_EXPR_SET_STRING_POOL, pPool );
	uint64_t uFound = uint64_t ( pLocator->Int64Eval ( tMatch ) );
	uint8_t * pFound = pPool + uint32_t ( uFound );
	EVexJsonType eFound = EVexJsonType ( uFound >> 32 & 0xFF );

	bool bDouble = eValue == VEX_JSON_DOUBLE;
	double fValue = bDouble ? std::bit_cast<double> ( iValue ) : double ( iValue );
	if ( eFound == VEX_JSON_DOUBLE )
		iValue = std::bit_cast<int64_t> ( fValue );
	else if ( eFound != VEX_JSON_INT32 && eFound != VEX_JSON_INT64 )
		return false;
	else if ( bDouble )
	{
		// also false for no number
		if ( !( fValue >= -0x1p63 && fValue < 0x1p63 ) )
			return false;
		iValue = int64_t ( fValue );
	}
	if ( eFound == VEX_JSON_INT32 && !vexJsonFitsInt32 ( iValue ) )
		return false;
	if ( !bUpdate )
		return true;
	if ( eFound == VEX_JSON_INT32 )
		UpdateNumber ( pFound, int32_t ( iValue ) );
	else
		UpdateNumber ( pFound, iValue );
	return true;
}
