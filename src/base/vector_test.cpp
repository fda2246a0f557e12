/*
 * Checks the growth sequences of both policies, the editing calls and that arrays can be given
 * their own elements while their storage moves.
 */
#include "base/owned_string.h"
#include "base/vector.h"

#include <gtest/gtest.h>

TEST ( Vector, GrowsByItsPolicy )
{
	const struct
	{
		int64_t iWant, iDefault, iTight;
	} dCases[] = { { 1, 8, 8 }, { 1025, 2048, 1228 }, { 1000000, 1048576, 1042532 },
		{ 100000000, 134217728, 119344256 }, { INT_MAX, INT_MAX, INT_MAX } };
	for ( const auto & tCase : dCases )
	{
		// Tight growth doubles to 1024 and then takes 1024 * 1.2 = 1228.8, cut to 1228; both
		// policies stop at INT_MAX.
		EXPECT_EQ ( tCase.iDefault, vex::DefaultRelimit::Relimit ( 0, tCase.iWant ) );
		EXPECT_EQ ( tCase.iTight, vex::TightRelimit::Relimit ( 0, tCase.iWant ) );
	}
	EXPECT_EXIT ( vex::TightRelimit::Relimit ( 8, int64_t ( INT_MAX ) + 1 ), testing::ExitedWithCode ( 1 ), "" );
}

TEST ( Vector, TakesItsOwnElements )
{
	vex::Vector_T<CVexString> dTexts;
	dTexts.Add ( "first" );
	// The ninth Add() outgrows the 8 slots while its argument still lies in the old storage.
	while ( dTexts.GetLength () < 9 )
		dTexts.Add ( dTexts[0] );
	// 9 + 9 exceeds the 16 slots, so the source moves during the call.
	dTexts.Append ( dTexts );
	EXPECT_EQ ( 18, dTexts.GetLength () );
	for ( const CVexString & sText : dTexts )
		EXPECT_STREQ ( "first", sText.cstr () );
}

TEST ( Vector, AppendsFromAnyAddress )
{
	struct Triple_t
	{
		int m_iA, m_iB, m_iC;
	};
	// elsewhere in memory, the distance to the array is rarely a whole number of elements
	vex::Vector_T<vex::Vector_T<Triple_t>> dOthers ( 100 );
	vex::Vector_T<Triple_t> dTriples;
	for ( int i = 0; i < dOthers.GetLength (); i++ )
	{
		dOthers[i].Add ( { i, i, i } );
		dTriples.Append ( dOthers[i] );
		ASSERT_EQ ( i, dTriples.Last ().m_iC );
	}
}

TEST ( Vector, EditsInPlace )
{
	vex::Vector_T<int> dData{ 3, 1, 3, 2, 1 };
	// The content goes 1 2 3, then 1 9 2 3, 9 2 3, 3 2 and at last 2.
	dData.Uniq ();
	dData.Insert ( 1, 9 );
	EXPECT_EQ ( 4, dData.GetLength () );
	EXPECT_EQ ( 9, dData[1] );
	dData.Remove ( 0 );
	dData.RemoveFast ( 0 );
	EXPECT_TRUE ( dData.RemoveValue ( 3 ) );
	EXPECT_FALSE ( dData.RemoveValue ( 3 ) );
	EXPECT_EQ ( 1, dData.GetLength () );
	EXPECT_EQ ( 2, dData.Last () );
	// An empty array has a null pointer, which Uniq() must accept.
	vex::Vector_T<int> ().Uniq ();
}

TEST ( Vector, GivesBackUnusedRoom )
{
	vex::Vector_T<CVexString> dTexts{ "first", "second" };
	dTexts.Shrink ();
	EXPECT_EQ ( 2, dTexts.GetLimit () );
	// Shrink() left no spare slot, so this Add() must grow and keep its argument before the old
	// storage is freed.
	dTexts.Add ( dTexts[0] );
	EXPECT_EQ ( 3, dTexts.GetLength () );
	EXPECT_STREQ ( "second", dTexts[1].cstr () );
	EXPECT_STREQ ( "first", dTexts[2].cstr () );
	dTexts.Resize ( 0 );
	dTexts.Shrink ();
	EXPECT_EQ ( 0, dTexts.GetLimit () );
}
