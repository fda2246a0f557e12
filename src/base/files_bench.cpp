// The road of every posting: numbers into a writer and out of a reader.

#include "base/checksum.h"
#include "base/reader.h"
#include "base/test_folder.h"
#include "base/writer.h"

#include <benchmark/benchmark.h>
#include <random>

namespace
{
/// As in a doclist: most differences take one byte.
std::vector<uint32_t> MakeDeltas ()
{
	std::mt19937 tRandom ( 1 );
	// The mean is about 32, and some 98% of these stay below 128, the limit of one byte. One value
	// in 16 has up to 24 bits instead and mostly takes four bytes.
	std::geometric_distribution<uint32_t> tSmall ( 0.03 );
	std::vector<uint32_t> dValues ( 1 << 20 );
	for ( uint32_t & uValue : dValues )
		uValue = tRandom () % 16 ? tSmall ( tRandom ) : tRandom () >> 8;
	return dValues;
}
void WriteZipped ( const std::vector<uint32_t> & dValues, const CVexString & sPath, benchmark::State & tState )
{
	// Has to outlive the writer, which reports through it as late as CloseFile().
	CVexString sError;
	CVexWriter tWriter;
	if ( tWriter.OpenFile ( sPath, sError ) )
		for ( uint32_t uValue : dValues )
			tWriter.ZipInt ( uValue );
	if ( !tWriter.CloseFile () )
		tState.SkipWithError ( sError.cstr () );
}
} // namespace

static void ZipInts ( benchmark::State & tState )
{
	const std::vector<uint32_t> dValues = MakeDeltas ();
	TestFolder_c tFolder;
	// Opening and closing the file are part of the measured time.
	for ( auto _ : tState )
		WriteZipped ( dValues, tFolder.Path ( "zip" ), tState );
	tState.SetItemsProcessed ( tState.iterations () * int64_t ( dValues.size () ) );
}
BENCHMARK ( ZipInts );

static void UnzipInts ( benchmark::State & tState )
{
	const std::vector<uint32_t> dValues = MakeDeltas ();
	TestFolder_c tFolder;
	// Written once, outside the measured loop.
	WriteZipped ( dValues, tFolder.Path ( "zip" ), tState );
	CVexString sError;
	CVexAutoreader tReader;
	if ( !tReader.Open ( tFolder.Path ( "zip" ), sError ) )
		return tState.SkipWithError ( sError.cstr () );
	for ( auto _ : tState )
	{
		// Back to the start, since the previous round has read all values.
		tReader.SeekTo ( 0, 0 );
		// May wrap around, which is harmless for an unsigned sum: it only gives the values a use,
		// so that the reads can't be optimized away.
		uint32_t uSum = 0;
		for ( size_t i = 0; i < dValues.size (); i++ )
			uSum += tReader.UnzipInt ();
		benchmark::DoNotOptimize ( uSum );
	}
	tState.SetItemsProcessed ( tState.iterations () * int64_t ( dValues.size () ) );
}
BENCHMARK ( UnzipInts );

/// Words have a few bytes, files many.
static void Crc32 ( benchmark::State & tState )
{
	// The size comes from the Arg() values at the registration.
	std::vector<uint8_t> dData ( size_t ( tState.range ( 0 ) ), 'x' );
	for ( auto _ : tState )
		benchmark::DoNotOptimize ( vexCRC32 ( dData.data (), int64_t ( dData.size () ) ) );
	tState.SetBytesProcessed ( tState.iterations () * tState.range ( 0 ) );
}
BENCHMARK ( Crc32 )->Arg ( 6 )->Arg ( 16 )->Arg ( 65536 );
