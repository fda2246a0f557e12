// What decides a full scan: conditions and computed values for each row. Each stands beside a bare loop or look-up.

#include "base/json/bson_reader.h"
#include "base/json/json_parser.h"
#include "base/random.h"
#include "index/expression.h"
#include "index/packed_attrs.h"
#include "query/expr/build_expr.h"
#include "query/filter_factory.h"
#include "query/value_conditions.h"

#include <benchmark/benchmark.h>
#include <memory>

namespace
{
// An even number, so exactly half of the rows have the key "price".
constexpr int ROWS = 100000;

/// Rows of 40 bytes: the id, four numbers, a float and two offsets; every second row has the JSON key "price".
struct Rows_t
{
	CVexSchema m_tSchema;
	std::vector<uint32_t> m_dRows;
	vex::Vector_T<uint8_t> m_dStrings;
	// Counted in 32-bit words, 10 for the 40 bytes, as Count() adds it to a pointer to such words.
	int m_iStride;

	Rows_t ()
	{
		// The order of the attributes has to match that of dValues below, which is read by the
		// same index.
		for ( const char * sName : { "a", "b", "c" } )
			m_tSchema.AddAttr ( { sName, VEX_ATTR_INTEGER }, false );
		m_tSchema.AddAttr ( { "ts", VEX_ATTR_TIMESTAMP }, false );
		m_tSchema.AddAttr ( { "f", VEX_ATTR_FLOAT }, false );
		m_tSchema.AddAttr ( { "j", VEX_ATTR_JSON }, false );
		m_tSchema.AddAttr ( { "big", VEX_ATTR_BIGINT }, false );
		m_iStride = m_tSchema.GetStride ();
		// Takes up offset 0, which would mean that a row has no JSON.
		m_dStrings.Add ( 0 );
		// A fixed seed gives the same rows in each run, so that results can be compared.
		vexSrand ( 1 );
		for ( int i = 0; i < ROWS; i++ )
		{
			std::vector<uint32_t> dRow ( size_t ( m_iStride ), 0 );
			dRow[0] = uint32_t ( i ) + 1;
			const std::string sJson = ( i % 2 ? "{\"name\":\"x\",\"price\":" : "{\"name\":\"x\",\"cost\":" ) +
									  std::to_string ( vexRand () % 1000 ) + ",\"tag\":5}";
			// Taken before anything is appended, so it points to the packed length, with the blob
			// right behind it.
			const uint32_t uOffset = uint32_t ( m_dStrings.GetLength () );
			vex::Vector_T<uint8_t> dBlob;
			CVexString sText ( sJson.c_str () ), sError;
			vexJsonParse ( dBlob, const_cast<char *> ( sText.cstr () ), false, false, sError );
			uint8_t dLength[3];
			m_dStrings.Append ( { dLength, vexPackStrlen ( dLength, int ( dBlob.GetLength () ) ) } );
			m_dStrings.Append ( { dBlob.Begin (), dBlob.GetLength () } );
			// The float goes in as its bits, since vexSetRowAttr() gets integers for all types.
			const uint64_t dValues[] = { vexRand () % 1000, vexRand () % 1000, vexRand () % 1000,
				1500000000 + vexRand () % 100000000, std::bit_cast<uint32_t> ( 1.5f ), uOffset, vexRand () };
			for ( int iAttr = 0; iAttr < m_tSchema.GetAttrsCount (); iAttr++ )
				vexSetRowAttr ( vexRowAttrs ( dRow.data () ), m_tSchema.GetAttr ( iAttr ).m_tLocator, dValues[iAttr] );
			m_dRows.insert ( m_dRows.end (), dRow.begin (), dRow.end () );
		}
	}
	static const Rows_t & Get ()
	{
		// Built by the first benchmark that asks and shared by the later ones.
		static const Rows_t tRows;
		return tRows;
	}
	// Times one pass over all rows for each iteration. The test is a template parameter, so the
	// compiler can inline it and the loop adds little of its own.
	template <typename PASSES> void Count ( benchmark::State & tState, PASSES && fnPasses ) const
	{
		for ( auto _ : tState )
		{
			int iPassed = 0;
			CVexMatch tMatch;
			for ( const uint32_t * pRow = m_dRows.data (); pRow < m_dRows.data () + m_dRows.size (); pRow += m_iStride )
			{
				tMatch.m_uDocID = vexRowDocid ( pRow );
				tMatch.m_pStatic = vexRowAttrs ( pRow );
				iPassed += fnPasses ( tMatch );
			}
			// Without a use of the sum the compiler could drop the whole loop.
			benchmark::DoNotOptimize ( iPassed );
		}
		// Makes the report show rows per second next to the time.
		tState.SetItemsProcessed ( tState.iterations () * ROWS );
	}
};

void BareLoop ( benchmark::State & tState )
{
	// Index 0 is the column "a", the first attribute behind the id. Of its values from 0 to 999,
	// the 401 from 100 to 500 pass.
	Rows_t::Get ().Count (
		tState, [] ( const CVexMatch & tMatch ) { return tMatch.m_pStatic[0] >= 100 && tMatch.m_pStatic[0] <= 500; } );
}

void Filter ( benchmark::State & tState, const char * sColumn )
{
	const Rows_t & tRows = Rows_t::Get ();
	// Declared before the filter and so destroyed after it, because a filter may go on using lists
	// in its settings.
	CVexFilterSettings tSettings;
	tSettings.m_sAttrName = sColumn;
	tSettings.m_eType = FILTER_INTRANGE;
	tSettings.m_iMinValue = 100;
	tSettings.m_iMaxValue = 500;
	CreateFilterContext_t tCtx;
	tCtx.m_pSchema = &tRows.m_tSchema;
	// The filter gets its pool from here, as nothing calls SetStringStorage() in this benchmark.
	tCtx.m_pStrings = tRows.m_dStrings.Begin ();
	CVexString sError;
	const std::unique_ptr<IVexFilter> pFilter ( vexCreateFilter ( tSettings, tCtx, sError ) );
	tRows.Count ( tState, [&] ( const CVexMatch & tMatch ) { return pFilter->Eval ( tMatch ); } );
}

void BareJsonKey ( benchmark::State & tState )
{
	const Rows_t & tRows = Rows_t::Get ();
	const CVexAttrLocator tLocator = tRows.m_tSchema.GetAttr ( "j" )->m_tLocator;
	// Computed once, outside of the timed loop.
	const uint32_t uMask = vexJsonKeyMask ( "price", 5 );
	tRows.Count ( tState,
		[&] ( const CVexMatch & tMatch )
		{
			const uint8_t * pBlob;
			vexUnpackStr ( tRows.m_dStrings.Begin () + tMatch.GetAttr ( tLocator ), &pBlob );
			// Looks for the key alone and compares no number, so this is the least that the filter
			// on "j.price" has to do.
			return vexJsonFindByKey ( VEX_JSON_ROOT, &pBlob, "price", 5, uMask ) != VEX_JSON_END;
		} );
}

/// Can any row of a block pass a long list of values?
void BlockOverList ( benchmark::State & tState )
{
	std::vector<int64_t> dValues;
	// Ascending multiples of 100, from 0 to 9999900.
	for ( int i = 0; i < 100000; i++ )
		dValues.push_back ( int64_t ( i ) * 100 );
	const ValueList_c tList ( { dValues.data (), int64_t ( dValues.size () ) } );
	int64_t iMin = 0;
	for ( auto _ : tState )
	{
		// The large step moves to a distant part of the list each time and wraps at its end. Some
		// spans hold a value and some don't: 77777 to 77827 has 77800, while 233331 to 233381, two
		// steps on, has none.
		iMin = ( iMin + 77777 ) % 10000000;
		benchmark::DoNotOptimize ( tList.HasBetween ( iMin, iMin + 50 ) );
	}
}

void ParseLongList ( benchmark::State & tState )
{
	std::string sExpr = "in(big";
	// Gives "in(big,1000000,1000007,..." with 100000 values in ascending order. The text is made
	// once, ahead of the timing.
	for ( int i = 0; i < 100000; i++ )
		sExpr += "," + std::to_string ( 1000000 + i * 7 );
	sExpr += ")";
	for ( auto _ : tState )
	{
		CVexString sError;
		// Goes away at the end of each iteration, so freeing the expression is timed along with
		// parsing.
		const CVexRefcountedPtr<IVexExpr> pExpr (
			vexExprParse ( sExpr.c_str (), Rows_t::Get ().m_tSchema, nullptr, nullptr, sError, nullptr ) );
		benchmark::DoNotOptimize ( pExpr.Ptr () );
	}
}
} // namespace

BENCHMARK ( BareLoop );
BENCHMARK_CAPTURE ( Filter, column, "a" );
// Set beside the filter on "a", this shows what computing a value adds to the same test.
BENCHMARK_CAPTURE ( Filter, expression, "a*b+c" );
BENCHMARK_CAPTURE ( Filter, day, "day(ts)" );
BENCHMARK ( BareJsonKey );
BENCHMARK_CAPTURE ( Filter, json, "j.price" );
BENCHMARK ( BlockOverList );
BENCHMARK ( ParseLongList )->Unit ( benchmark::kMicrosecond );
