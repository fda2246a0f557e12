/*
 * Compares the lookups of RowTable_c and RowCursor_c with a plain binary search over the same ids,
 * which gives the expected answer. AllKinds() makes tables whose ids are spread in very different
 * ways, and most tests run over all of them, with and without built buckets. Each row carries its
 * own number as its attribute, so a test can tell from a returned pointer which row was found. Two
 * further tests damage a table on purpose and check that the harm stays small.
 */
#include "index/row_cursor.h"

#include <array>
#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <set>

namespace
{
/// Rows of one attribute, which is the number of the row.
struct Rows_t
{
	// Ascending and without duplicates, as they come from a set; Judge() needs that order.
	std::vector<uint64_t> m_dIds;
	std::vector<uint32_t> m_dRows;

	explicit Rows_t ( const std::set<uint64_t> & hIds ) : m_dIds ( hIds.begin (), hIds.end () )
	{
		// Three words a row, which is the stride in Table(): low half of the id, high half, number
		// of the row. So word 2 tells which row it is.
		for ( size_t i = 0; i < m_dIds.size (); i++ )
			m_dRows.insert ( m_dRows.end (), { uint32_t ( m_dIds[i] ), uint32_t ( m_dIds[i] >> 32 ), uint32_t ( i ) } );
	}
	// Only a view into m_dRows, so these rows must outlive the table and any cursor on it.
	RowTable_c Table ( const RowBuckets_c * pBuckets = nullptr ) const
	{
		return { m_dRows.data (), int64_t ( m_dIds.size () ), 3, pBuckets };
	}
	/// Its number, -1 for none.
	int64_t Judge ( uint64_t uDocid ) const
	{
		const auto pFound = std::lower_bound ( m_dIds.begin (), m_dIds.end (), uDocid );
		return pFound != m_dIds.end () && *pFound == uDocid ? pFound - m_dIds.begin () : -1;
	}
};

// Without bBuild there is room but no content, so IsBuilt() stays false and lookups must manage
// without buckets.
struct TestBuckets_t : RowBuckets_c
{
	TestBuckets_t ( const Rows_t & tRows, bool bBuild )
	{
		CVexString sError;
		// A constructor can't use ASSERT_TRUE, which returns from the function on failure.
		EXPECT_TRUE ( Alloc ( int64_t ( tRows.m_dIds.size () ), sError ) );
		if ( bBuild )
			Build ( tRows.Table () );
	}
};

std::vector<Rows_t> AllKinds ()
{
	// The fixed seed gives the same ids in each run, so a failure can be repeated.
	std::mt19937_64 tRandom ( 3 );
	constexpr int ROWS = 3000;
	// Ids stay between 1 and UINT64_MAX - 1, so tests can ask for the neighbours of any id without
	// wrapping. The hole is at 2007 and 2008: number 1999 gives 2006, number 2000 gives 2009. With
	// gaps, each number has 19 ids of its own, so none comes twice.
	const std::function<uint64_t ( int )> dNext[] = {
		[] ( int i ) { return uint64_t ( i ) + 1; },						 // dense
		[] ( int i ) { return uint64_t ( i ) + ( i < 2000 ? 7 : 9 ); },		 // but for a hole
		[&] ( int i ) { return uint64_t ( i ) * 19 + tRandom () % 19 + 1; }, // gaps
		[&] ( int i )
		{ return ( uint64_t ( i / 500 ) << 40 ) + uint64_t ( i % 500 ) * 3 + tRandom () % 3 + 1; }, // clusters
		[&] ( int ) { return ( tRandom () >> 2 ) + 1; },											// hashes
		[] ( int i ) { return i % 2 ? uint64_t ( i ) : UINT64_MAX - 1 - uint64_t ( i ); }, // both ends of the range
	};
	std::vector<Rows_t> dKinds;
	for ( const auto & fnNext : dNext )
	{
		// Puts hashes and the ids from both ends into ascending order, which tables require.
		std::set<uint64_t> hIds;
		for ( int i = 0; i < ROWS; i++ )
			hIds.insert ( fnNext ( i ) );
		dKinds.emplace_back ( hIds );
	}
	dKinds.emplace_back ( std::set<uint64_t>{ 5 } );
	dKinds.emplace_back ( std::set<uint64_t>{ 1, UINT64_MAX - 1 } );
	return dKinds;
}
} // namespace

TEST ( RowTable, FindsExactlyTheIdsThatAreThere )
{
	for ( const Rows_t & tRows : AllKinds () )
	{
		// The table gets its buckets while they are still empty. It keeps the pointer, so the
		// second pass sees them built without a new table.
		RowBuckets_c tBuckets;
		CVexString sError;
		ASSERT_TRUE ( tBuckets.Alloc ( int64_t ( tRows.m_dIds.size () ), sError ) );
		const RowTable_c tTable = tRows.Table ( &tBuckets );
		for ( bool bBuckets : { false, true } )
		{
			if ( bBuckets )
				tBuckets.Build ( tTable );
			for ( uint64_t uID : tRows.m_dIds )
				for ( uint64_t uFind : { uID - 1, uID, uID + 1 } )
					ASSERT_EQ ( tRows.Judge ( uFind ), tTable.FindNumber ( uFind ) ) << uFind;
			EXPECT_EQ ( nullptr, tTable.Find ( 0 ) );
			EXPECT_EQ ( nullptr, tTable.Find ( UINT64_MAX ) );
		}
	}
	// Neither a table without anything nor one whose rows are only counted may be read.
	EXPECT_EQ ( nullptr, RowTable_c ().Find ( 1 ) );
	EXPECT_EQ ( nullptr, RowTable_c ( nullptr, 5, 3 ).Find ( 1 ) );
}

/// As one wrong bit makes it, which must not hide all rows behind it.
TEST ( RowTable, LosesFewRowsToAWrongId )
{
	for ( uint64_t uGap : { 1, 7 } )
		for ( uint32_t uWrong : { 1u << 30, 0u } )
		{
			std::set<uint64_t> hIds;
			for ( uint64_t u = 1; u <= 3000; u++ )
				hIds.insert ( u * uGap << 32 );
			Rows_t tRows ( hIds );
			// Word 1 is the high half of the id of row 1500, which becomes far too large or 0.
			// m_dIds keeps the right id, so this row at least counts as lost.
			tRows.m_dRows[1500 * 3 + 1] = uWrong;
			const TestBuckets_t tBuckets ( tRows, true );
			const RowTable_c tTable = tRows.Table ( &tBuckets );
			RowCursor_c tCursor ( tTable );
			int iLost = 0, iLostByCursor = 0;
			for ( uint64_t uID : tRows.m_dIds )
			{
				iLost += !tTable.Find ( uID );
				iLostByCursor += !tCursor.Find ( uID );
			}
			EXPECT_LE ( iLost, 16 ) << uGap << " " << uWrong;
			EXPECT_LE ( iLostByCursor, 16 ) << uGap << " " << uWrong;
		}
}

TEST ( RowCursor, FindsRowsInAnyOrderOfIds )
{
	std::mt19937_64 tRandom ( 4 );
	for ( const Rows_t & tRows : AllKinds () )
		for ( unsigned uCase = 0; uCase < 6; uCase++ )
		{
			// Cases 0 and 1 visit each id, 2 and 3 skip up to 6, 4 and 5 up to 899; odd cases have
			// built buckets.
			const unsigned uSteps = std::array{ 1u, 7u, 900u }[uCase / 2];
			const TestBuckets_t tBuckets ( tRows, uCase % 2 );
			RowCursor_c tCursor ( tRows.Table ( &tBuckets ) );
			// ascending ones, of which some are absent, some lie before the first and behind the last; then from the
			// top
			for ( int iRound = 0; iRound < 3; iRound++ )
				for ( size_t i = 0; i < tRows.m_dIds.size (); i += 1 + tRandom () % uSteps )
					for ( uint64_t uFind : { tRows.m_dIds[i] - 1, tRows.m_dIds[i], tRows.m_dIds[i] + tRandom () % 2 } )
					{
						// The cursor remembers where it was, so the result may depend on all calls
						// before; that is why one cursor serves all rounds.
						const uint32_t * pRow = tCursor.Find ( uFind );
						ASSERT_EQ ( tRows.Judge ( uFind ), pRow ? int64_t ( pRow[2] ) : -1 ) << uFind;
					}
			for ( uint64_t uFar : { UINT64_MAX, uint64_t ( 0 ) } )
				EXPECT_EQ ( nullptr, tCursor.Find ( uFar ) );
		}
	EXPECT_EQ ( nullptr, RowCursor_c ().Find ( 1 ) );
}

TEST ( RowCursor, AttachesRowsUpToTheFirstIdWithout )
{
	std::mt19937_64 tRandom ( 5 );
	for ( const Rows_t & tRows : AllKinds () )
		for ( int iRound = 0; iRound < 20; iRound++ )
		{
			// Of four rounds, the last two have buckets, and the odd ones leave out up to 19 rows
			// between matches.
			const TestBuckets_t tBuckets ( tRows, iRound % 4 > 1 );
			RowCursor_c tCursor ( tRows.Table ( &tBuckets ) );
			std::vector<CVexMatch> dMatches ( tRows.m_dIds.size () );
			size_t uMatches = 0;
			// About one id in 1000 is raised by one. Among gaps it then mostly has no row; in the
			// dense table it is the next row's id, so two matches can ask for the same row.
			for ( size_t i = tRandom () % 50; i < tRows.m_dIds.size (); i += iRound % 2 ? 1 + tRandom () % 20 : 1 )
				dMatches[uMatches++].m_uDocID = tRows.m_dIds[i] + ( tRandom () % 1000 == 0 );
			for ( size_t uFrom = 0; uFrom < uMatches; )
			{
				const size_t uEnd = std::min<size_t> ( uMatches, uFrom + 512 );
				size_t uMissing = uFrom;
				while ( uMissing < uEnd && tRows.Judge ( dMatches[uMissing].m_uDocID ) >= 0 )
					uMissing++;
				ASSERT_EQ (
					int ( uMissing - uFrom ), tCursor.AttachNext ( { &dMatches[uFrom], int64_t ( uEnd - uFrom ) } ) );
				for ( ; uFrom < uMissing; uFrom++ )
					ASSERT_EQ ( tRows.Judge ( dMatches[uFrom].m_uDocID ), int64_t ( *dMatches[uFrom].m_pStatic ) );
				// Steps over the match without a row. When all had one, uFrom is at uEnd already.
				uFrom += uMissing < uEnd;
			}
		}
	CVexMatch tMatch;
	EXPECT_EQ ( 0, RowCursor_c ().AttachNext ( { &tMatch, 1 } ) );
}

TEST ( RowCursor, StaysWithinTheMatchesWhenADamagedTableRepeatsAnId )
{
	// every second row has a match, then each one; the last id comes many times
	constexpr uint32_t ROWS = 260;
	// The id of row 259, 3 * 260; the 50 rows behind it repeat it.
	constexpr uint32_t LAST = 780;
	std::vector<uint32_t> dRows;
	std::vector<CVexMatch> dMatches ( 151 );
	size_t uMatches = 0;
	for ( uint32_t i = 0; i < ROWS + 50; i++ )
	{
		const uint32_t uID = std::min ( 3 * ( i + 1 ), LAST );
		dRows.insert ( dRows.end (), { uID, 0, i } );
		if ( i < ROWS && ( i % 2 || i > 218 ) )
			dMatches[uMatches++].m_uDocID = uID;
	}
	// 130 odd rows up to 259, and the 20 even ones from 220 to 258.
	ASSERT_EQ ( 150, uMatches );
	// It asks for an id that has rows, so a cursor that runs past the given 150 would attach one
	// here.
	dMatches[uMatches].m_uDocID = LAST; // not given
	RowCursor_c tCursor ( { dRows.data (), ROWS + 50, 3 } );
	EXPECT_EQ ( 150, tCursor.AttachNext ( { dMatches.data (), 150 } ) );
	// Compares ids, not numbers of rows, since any row with the repeated id will do. m_pStatic
	// points behind the two words of the id.
	for ( size_t i = 0; i < uMatches; i++ )
		EXPECT_EQ ( dMatches[i].m_uDocID, vexRowDocid ( dMatches[i].m_pStatic - 2 ) );
	EXPECT_EQ ( nullptr, dMatches[uMatches].m_pStatic );
}
