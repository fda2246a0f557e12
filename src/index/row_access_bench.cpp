// Attributes in the rows of documents, as filters and sorters read them and a build writes them.

#include "index/schema.h"

#include <benchmark/benchmark.h>

/// An attribute of 32, 64 and 1 bits.
static CVexSchema MakeSchema ()
{
	CVexSchema tSchema;
	for ( EVexAttr eType : { VEX_ATTR_INTEGER, VEX_ATTR_BIGINT, VEX_ATTR_BOOL } )
		tSchema.AddAttr ( CVexColumnInfo ( vexFormat ( "a%d", int ( eType ) ).cstr (), eType ), false );
	return tSchema;
}

// Calls fnAttr for each row of one table, with the attribute that the benchmark's argument picks
// by its index in MakeSchema().
template <typename FN> static void EachRow ( benchmark::State & tState, FN && fnAttr )
{
	static constexpr int ROWS = 1000;
	const CVexSchema tSchema = MakeSchema ();
	vex::Vector_T<uint32_t> dRows ( ROWS * tSchema.GetRowSize () );
	dRows.Fill ( 0x12345678 );
	const CVexAttrLocator tLoc = tSchema.GetAttr ( int ( tState.range ( 0 ) ) ).m_tLocator;
	for ( auto _ : tState )
		for ( int i = 0; i < ROWS; i++ )
			fnAttr ( dRows.Begin () + i * tSchema.GetRowSize (), tLoc, i );
	// Makes the reported rate one of rows, not of passes over the table.
	tState.SetItemsProcessed ( tState.iterations () * ROWS );
}

static void ReadRows ( benchmark::State & tState )
{
	// Without DoNotOptimize() the compiler could drop reads whose values nobody uses.
	EachRow ( tState, [] ( const uint32_t * pRow, const CVexAttrLocator & tLoc, int )
		{ benchmark::DoNotOptimize ( GetRowAttr ( pRow, tLoc ) ); } );
}
// One run for each of the three attributes; another type in MakeSchema() needs a wider range here
// and below.
BENCHMARK ( ReadRows )->DenseRange ( 0, 2 );

static void WriteRows ( benchmark::State & tState )
{
	// 0 and 1 fit even the attribute of a single bit.
	EachRow ( tState, [] ( uint32_t * pRow, const CVexAttrLocator & tLoc, int i )
		{ vexSetRowAttr ( pRow, tLoc, uint64_t ( i & 1 ) ); } );
}
BENCHMARK ( WriteRows )->DenseRange ( 0, 2 );
