/*
 * Keeps a stream of weighted values as groups sorted by their mean. Add() passes a value to
 * Insert(), which merges it into the group that FindGroup() picks or starts a new one; when there
 * are too many groups, Compress() feeds them all through Insert() again. Percentile() walks the
 * groups in order and interpolates between their means. m_iCount has to equal the sum of all
 * weights, because both the room in a group and the ranks are computed from it.
 */
#include "base/percentile_digest.h"

#include "base/random.h"
#include "base/vector.h"

#include <cmath>
#include <limits>

TDigest_c::Centroids_t::iterator TDigest_c::FindGroup ( double fValue, int64_t iWeight )
{
	auto tStart = m_dCentroids.lower_bound ( fValue );
	if ( tStart == m_dCentroids.end () )
		tStart = m_dCentroids.begin ();
	else if ( tStart->first == fValue && tStart != m_dCentroids.begin () )
		--tStart;

	// the nearest groups: several when their means are equal, or as far below the value as above
	auto tFirst = tStart;
	auto tEnd = tStart;
	double fNearest = std::numeric_limits<double>::max ();
	for ( ; tEnd != m_dCentroids.end (); ++tEnd )
	{
		double fDistance = std::fabs ( tEnd->first - fValue );
		// Means ascend, so once the distance grows it cannot shrink again.
		if ( fDistance > fNearest )
			break;
		if ( fDistance < fNearest )
			tFirst = tEnd;
		fNearest = fDistance;
	}

	double fBefore = 0.0;
	for ( auto tGroup = m_dCentroids.begin (); tGroup != tFirst; ++tGroup )
		fBefore += double ( tGroup->second );

	auto tChosen = m_dCentroids.end ();
	int iEligible = 0;
	for ( auto tGroup = tFirst; tGroup != tEnd; ++tGroup )
	{
		double fGroup = double ( tGroup->second );
		// The group's middle as a share of all ranks. A single value has no ranks to divide by and
		// counts as the middle.
		double fQuantile = m_iCount == 1 ? 0.5 : ( ( fGroup - 1 ) * 0.5 + fBefore ) / double ( m_iCount - 1 );
		// With 1001 values, a group of one in the middle (quantile 0.5) has room for 5.005, so up
		// to five. At either end the quantile is 0 or 1 and the room 0, so the extreme values are
		// not merged.
		double fRoom = double ( m_iCount ) * 4 * fQuantile * ( 1 - fQuantile ) / COMPRESSION;
		// The second candidate replaces the first with a chance of 1/2, the third with 1/3, which
		// gives them equal chances. iEligible grows only for groups with room, since && stops
		// before it.
		if ( fRoom >= double ( iWeight + tGroup->second ) && 1.0 / ++iEligible > vexRand () / 4294967295.0 )
			tChosen = tGroup;
		fBefore += fGroup;
	}
	return tChosen;
}

void TDigest_c::Insert ( double fValue, int64_t iWeight )
{
	auto tGroup = FindGroup ( fValue, iWeight );
	m_iCount += iWeight;
	if ( tGroup == m_dCentroids.end () )
	{
		m_dCentroids.emplace ( fValue, iWeight );
		return;
	}
	// The mean is the key of the map and cannot be changed in place, so the pair is copied, erased
	// and put back. Mean 10 of weight 3 and a value of 20 give 12.5 of weight 4.
	auto [fMean, iOld] = *tGroup;
	m_dCentroids.erase ( tGroup );
	int64_t iNew = iOld + iWeight;
	m_dCentroids.emplace ( ( double ( iOld ) * fMean + double ( iWeight ) * fValue ) / double ( iNew ), iNew );
}

void TDigest_c::Add ( double fValue, int64_t iWeight )
{
	Insert ( fValue, iWeight );
	if ( m_dCentroids.size () > MAX_CENTROIDS )
		Compress ();
}

void TDigest_c::Compress ()
{
	VexTightVector_T<std::pair<double, int64_t>> dGroups;
	for ( const auto & tGroup : m_dCentroids )
		dGroups.Add ( tGroup );
	// Insert() counts the weights up again from 0. It is called instead of Add(), which could
	// start another Compress().
	m_dCentroids.clear ();
	m_iCount = 0;
	// in ascending order they would all be merged at the upper end
	while ( !dGroups.IsEmpty () )
	{
		int64_t i = vexRand () % dGroups.GetLength ();
		Insert ( dGroups[i].first, dGroups[i].second );
		dGroups.RemoveFast ( i );
	}
}

double TDigest_c::Percentile ( int iPercent ) const
{
	if ( m_dCentroids.empty () )
		return 0.0;
	double fRank = double ( m_iCount ) * ( iPercent / 100.0 );
	double fBefore = 0.0;
	auto tLast = std::prev ( m_dCentroids.end () );
	for ( auto tGroup = m_dCentroids.begin (); tGroup != tLast; ++tGroup )
	{
		double fGroup = double ( tGroup->second );
		if ( fRank < fBefore + fGroup )
		{
			if ( tGroup == m_dCentroids.begin () )
				return tGroup->first;
			// For 1 to 100 at 50 percent, rank 50 falls at the start of the group of 51. The slope
			// is (52 - 50) / 2 = 1, and 51 - 0.5 gives 50.5.
			double fSlope = ( std::next ( tGroup )->first - std::prev ( tGroup )->first ) * 0.5;
			return tGroup->first + ( ( fRank - fBefore ) / fGroup - 0.5 ) * fSlope;
		}
		fBefore += fGroup;
	}
	return tLast->first;
}

TDigest_c * vexCreateTDigest ()
{
	return new TDigest_c;
}
