// Percentiles of a long stream in little memory. Values are merged into groups, small ones at both ends of the scale
// and larger ones in its middle, so that the extremes stay exact.

#pragma once

#include <cstddef>
#include <cstdint>
#include <map>

class TDigest_c
{
public:
	virtual ~TDigest_c () = default;
	virtual void Add ( double fValue, int64_t iWeight = 1 );
	/// The value at 0 to 100 percent; 0 when there are none.
	virtual double Percentile ( int iPercent ) const;

private:
	using Centroids_t = std::multimap<double, int64_t>; ///< the mean of each group, and its weight

	/// More groups than this are merged anew.
	static constexpr size_t MAX_CENTROIDS = 4000;
	/// The larger, the smaller the groups.
	static constexpr double COMPRESSION = 200.0;

	Centroids_t m_dCentroids;
	int64_t m_iCount = 0;

	/// The group that takes the value in; the end for none.
	Centroids_t::iterator FindGroup ( double fValue, int64_t iWeight );
	void Insert ( double fValue, int64_t iWeight );
	void Compress ();
};

/// The caller owns it.
TDigest_c * vexCreateTDigest ();
