/*
 * Checks the digest against percentiles known in advance: by hand for few values, by sorting for
 * many. The digest draws random numbers, so the large test seeds the generator first to be
 * repeatable.
 */
#include "base/percentile_digest.h"
#include "base/random.h"
#include "base/refcount.h"

#include <gtest/gtest.h>

#include <algorithm>

TEST ( TDigest, IsExactForFewValues )
{
	CVexScopedPtr<TDigest_c> pDigest ( vexCreateTDigest () );
	EXPECT_EQ ( 0.0, pDigest->Percentile ( 50 ) );
	pDigest->Add ( 7.5 );
	for ( int iPercent : { 0, 50, 100 } )
		EXPECT_EQ ( 7.5, pDigest->Percentile ( iPercent ) );

	TDigest_c tHundred;
	for ( int i = 1; i <= 100; i++ )
		tHundred.Add ( i );
	// With 100 values no group has room for a second one, so each is its own group. At 1 percent,
	// rank 1 is the start of the second group: 2 - 0.5 = 1.5. At 99 percent the walk reaches the
	// last group, whose mean is returned as it is.
	const std::pair<int, double> dCases[] = {
		{ 0, 1 }, { 1, 1.5 }, { 50, 50.5 }, { 95, 95.5 }, { 99, 100 }, { 100, 100 } };
	for ( auto [iPercent, fValue] : dCases )
		EXPECT_DOUBLE_EQ ( fValue, tHundred.Percentile ( iPercent ) ) << iPercent;
}

TEST ( TDigest, StaysCloseForManyValues )
{
	// times of queries: most are short, a few very long
	vexSrand ( 1 );
	TDigest_c tDigest;
	std::vector<double> dValues;
	for ( int i = 0; i < 100000; i++ )
	{
		// The small addend keeps the quotient finite when the random number is 0; the largest
		// value is a million.
		double fValue = 1.0 / ( 1e-6 + vexRand () / 4294967296.0 );
		dValues.push_back ( fValue );
		tDigest.Add ( fValue );
	}
	std::sort ( dValues.begin (), dValues.end () );
	for ( int iPercent : { 1, 10, 25, 50, 75, 90, 95, 99 } )
	{
		// as far off as one percent of the ranks
		double fLow = dValues[size_t ( std::max ( iPercent * 1000 - 500, 0 ) )];
		double fHigh = dValues[size_t ( iPercent * 1000 + 500 )];
		double fValue = tDigest.Percentile ( iPercent );
		EXPECT_TRUE ( fValue >= fLow && fValue <= fHigh ) << iPercent << ": " << fValue;
	}
}
