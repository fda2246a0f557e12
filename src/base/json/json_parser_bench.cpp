/*
 * Times the parse of a small product text and the look-up of single keys in its binary form. Both
 * benchmarks prepare their input before the timed loop.
 */
#include "base/json/bson_reader.h"
#include "base/json/json_parser.h"

#include <benchmark/benchmark.h>
#include <string>

/// A product as shops store it.
static const char PRODUCT[] =
	"{\"name\":\"Espresso machine\",\"brand\":\"Lumen\",\"price\":249.9,\"stock\":17,\"tags\":[\"kitchen\",\"coffee\","
	"\"steel\"],\"sizes\":[23,31,40],\"vendor\":{\"id\":10000000077,\"city\":\"Turin\",\"rating\":4.5},\"active\":true,"
	"\"note\":\"two cups \\u00e0 la fois\",\"parent\":null}";

static void ParseProduct ( benchmark::State & tState )
{
	CVexString sText ( PRODUCT ), sError;
	vex::Vector_T<uint8_t> dBlob;
	for ( auto _ : tState )
	{
		// The parser appends, so the result of the last round has to go.
		dBlob.Resize ( 0 );
		// The parser writes to the text but restores it, so one copy serves all rounds.
		if ( !vexJsonParse ( dBlob, const_cast<char *> ( sText.cstr () ), false, false, sError ) )
			tState.SkipWithError ( sError.scstr () );
	}
	tState.SetBytesProcessed ( int64_t ( tState.iterations () * ( sizeof ( PRODUCT ) - 1 ) ) );
}
BENCHMARK ( ParseProduct );

/// The way of a filter: one prepared key, one look-up for each match.
static void FindKey ( benchmark::State & tState, const char * sKey )
{
	CVexString sText ( PRODUCT ), sError;
	vex::Vector_T<uint8_t> dBlob;
	vexJsonParse ( dBlob, const_cast<char *> ( sText.cstr () ), false, false, sError );
	JsonKey_t tKey ( sKey, int ( strlen ( sKey ) ) );
	for ( auto _ : tState )
	{
		// The search moves this pointer, so each round starts again from the front.
		const uint8_t * pValue = dBlob.Begin ();
		// Keeps the compiler from working out the look-up ahead of the loop.
		benchmark::DoNotOptimize ( pValue );
		EVexJsonType eType = vexJsonFindFirst ( &pValue );
		eType = vexJsonFindByKey ( eType, &pValue, tKey.m_sKey.cstr (), tKey.m_iLength, tKey.m_uMask );
		benchmark::DoNotOptimize ( eType );
	}
}
// The third member, the eighth, and a key the product does not have.
BENCHMARK_CAPTURE ( FindKey, Early, "price" );
BENCHMARK_CAPTURE ( FindKey, Late, "active" );
BENCHMARK_CAPTURE ( FindKey, Missing, "colour" );
