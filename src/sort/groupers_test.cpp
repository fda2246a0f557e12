/*
 * Checks the group keys that groupers compute from bare values and from matches: texts by
 * collation, wide numbers under concurrent updates, joined columns and calendar periods. Text
 * values are places in POOL, so a grouper gets its pool before it is asked for a key. The calendar
 * cases change the process-wide time zone and the UTC switch, and put them back for the tests that
 * follow.
 */
#include "index/attr_update.h"
#include "index/match_sorter.h"
#include "query/local_calendar.h"
#include "sort/groupers.h"

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <gtest/gtest.h>
#include <thread>

namespace
{
/// Two strings behind one another, without a closing zero: "É", "Ab", "abc", "e".
constexpr uint8_t POOL[] = { 0, 2, 0xC3, 0x89, 2, 'A', 'b', 3, 'a', 'b', 'c', 1, 'e' };
// Places of the length bytes in POOL: at 7 lies 3, and the three bytes of "abc" follow. Place 0
// means no text.
constexpr int E_ACUTE = 1, AB = 4, ABC = 7, E = 11;

uint64_t GetKey ( CVexGrouper * pCreated, int64_t iValue )
{
	// Holds the new grouper for this one call and releases it on return, so a case can create its
	// grouper inline.
	const CVexRefcountedPtr<CVexGrouper> pGrouper ( pCreated );
	pGrouper->SetStringPool ( POOL );
	return pGrouper->KeyFromValue ( iValue );
}
} // namespace

TEST ( Groupers, HashTextsByTheirCollation )
{
	// É and e share a key where the collation folds accents, "Ab" gets different keys from the two
	// others, and no text gives 0.
	const struct
	{
		EVexCollation eCollation;
		int iText;
		uint64_t uKey;
	} dCases[] = { { VEX_COLLATION_UTF8_GENERAL_CI, E_ACUTE, 0x2beb1c6b7c308960 },
		{ VEX_COLLATION_UTF8_GENERAL_CI, E, 0x2beb1c6b7c308960 }, { VEX_COLLATION_BINARY, AB, 0x09084407b5a0b74a },
		{ VEX_COLLATION_LIBC_CI, AB, 0xa71bed7b7ba66346 }, { VEX_COLLATION_BINARY, 0, 0 } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.uKey, GetKey ( CreateGrouperString ( {}, VEX_ATTR_STRING, tCase.eCollation ), tCase.iText ) )
			<< tCase.iText;
}

/// Two values in turn: any other is half of each.
TEST ( Groupers, ReadAWideValueWholeWhileItIsUpdated )
{
	// The 64-bit value covers both words, so a read in two steps could mix an old half with a new
	// one.
	uint32_t dRow[2] = {};
	const CVexAttrLocator tLocator ( 0, 64, false );
	const CVexRefcountedPtr<CVexGrouper> pGrouper ( CreateGrouperAttr ( tLocator, VEX_ATTR_BIGINT ) );
	CVexMatchComparatorState tOrder;
	tOrder.m_tLocator[0] = tLocator;
	tOrder.PlaceKeys ();
	CVexMatch tMatch;
	tMatch.m_pStatic = dRow;
	std::atomic<bool> bDone{ false };
	std::thread tUpdates (
		[&]
		{
			for ( int i = 0; i < 5000000; i++ )
				vexUpdateRowAttr ( dRow, tLocator, i % 2 ? 0 : UINT64_MAX );
			bDone = true;
		} );
	int iHalf = 0;
	while ( !bDone )
	{
		uint64_t uKey;
		pGrouper->KeysFromMatches ( { &tMatch, 1 }, &uKey );
		// Adding 1 wraps UINT64_MAX to 0 and makes 1 of 0, so neither counts; a half such as
		// 0xFFFFFFFF becomes 0x100000000 and does.
		for ( uint64_t uRead : { uKey, pGrouper->KeyFromMatch ( tMatch ), tOrder.GetKey ( tMatch, 0 ) } )
			iHalf += uRead + 1 > 1;
	}
	tUpdates.join ();
	EXPECT_EQ ( 0, iHalf );
}

TEST ( Groupers, JoinSeveralColumns )
{
	CVexMatch tMatch;
	tMatch.Reset ( 2 );
	vex::Vector_T<GroupPart_t> dParts;
	dParts.Add ( { { 32, 32, true }, VEX_ATTR_INTEGER, {} } );
	dParts.Add ( { { 0, 32, true }, VEX_ATTR_STRING, {} } );
	// The values are set first because the locators are gone from dParts once it is moved into the
	// grouper.
	tMatch.SetAttr ( dParts[0].m_tLocator, 7 );
	tMatch.SetAttr ( dParts[1].m_tLocator, ABC );
	const CVexRefcountedPtr<CVexGrouper> pGrouper ( CreateGrouperMulti ( std::move ( dParts ), VEX_COLLATION_BINARY ) );
	pGrouper->SetStringPool ( POOL );
	EXPECT_EQ ( 0x00c26ef1cf1e5f86u, pGrouper->GetGroupby ( tMatch, 0 ) );
}

TEST ( Groupers, TellWhichColumnHasAText )
{
	vex::Vector_T<GroupPart_t> dParts;
	dParts.Add ( { { 0, 32, true }, VEX_ATTR_STRING, {} } );
	dParts.Add ( { { 32, 32, true }, VEX_ATTR_STRING, {} } );
	CVexMatch dMatches[2];
	for ( int i = 0; i < 2; i++ )
	{
		dMatches[i].Reset ( 2 );
		// Match i has its text in column i only; the other column stays 0, no text.
		dMatches[i].SetAttr ( dParts[i].m_tLocator, ABC );
	}
	const CVexRefcountedPtr<CVexGrouper> pGrouper ( CreateGrouperMulti ( std::move ( dParts ), VEX_COLLATION_BINARY ) );
	pGrouper->SetStringPool ( POOL );
	EXPECT_NE ( pGrouper->KeyFromMatch ( dMatches[0] ), pGrouper->KeyFromMatch ( dMatches[1] ) );
	// which is what other nodes see
	EXPECT_EQ ( pGrouper->GetGroupby ( dMatches[0], 0 ), pGrouper->GetGroupby ( dMatches[1], 0 ) );
}

TEST ( Groupers, TellDaysWeeksMonthsAndYears )
{
	// A week's key is the year times 1000 plus the day of the year, from 1, of its Sunday.
	// 951782400 is Tuesday, 29 February 2000; its Sunday is the 27th, day 58, hence 2000058. The
	// week of 1 January 2001 still belongs to 2000.
	const struct
	{
		EVexGroupFunc eFunc;
		int64_t iTime;
		uint64_t uKey;
	} dCases[] = { { VEX_GROUPBY_DAY, 0, 19700101 }, { VEX_GROUPBY_WEEK, 0, 1969362 }, { VEX_GROUPBY_MONTH, 0, 197001 },
		{ VEX_GROUPBY_YEAR, 0, 1970 }, { VEX_GROUPBY_WEEK, 951782400, 2000058 },
		{ VEX_GROUPBY_WEEK, 978220800, 2000366 }, { VEX_GROUPBY_WEEK, 978307200, 2000366 },
		{ VEX_GROUPBY_WEEK, 1104537600, 2004361 } };
	setGroupingInUtc ( true );
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.uKey, GetKey ( CreateGrouperDate ( {}, VEX_ATTR_TIMESTAMP, tCase.eFunc ), tCase.iTime ) )
			<< tCase.iTime;
	setGroupingInUtc ( false );

	// New York is five hours behind UTC in winter, so time 0 is still 31 December there, and 1970
	// begins at 18000.
	setenv ( "TZ", "America/New_York", 1 );
	tzset ();
	EXPECT_EQ ( 19691231u, GetKey ( CreateGrouperDate ( {}, VEX_ATTR_TIMESTAMP, VEX_GROUPBY_DAY ), 0 ) );
	// No key is expected for these extremes; the calls only have to return.
	for ( int64_t iTime : { INT64_MIN, INT64_MAX } )
		GetKey ( CreateGrouperDate ( {}, VEX_ATTR_BIGINT, VEX_GROUPBY_DAY ), iTime );
	EXPECT_EQ ( 1969u, GetKey ( CreateGrouperDate ( {}, VEX_ATTR_TIMESTAMP, VEX_GROUPBY_YEAR ), 17999 ) );
	EXPECT_EQ ( 1970u, GetKey ( CreateGrouperDate ( {}, VEX_ATTR_TIMESTAMP, VEX_GROUPBY_YEAR ), 18000 ) );
	unsetenv ( "TZ" );
	tzset ();
}
