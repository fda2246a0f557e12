// What hands out the documents that match a full-text query, weighed, and the way in which expressions ask it for what
// it knows of them.

#pragma once

#include "base/vector.h"

#include <climits>
#include <cstdint>

class CVexMatch;
class IVexQwordSetup;
class IVexSchema;

/// What an expression, a ranker and a sorter ask of each other.
enum ExtraData_e : int
{
	EXTRA_GET_DATA_ZONESPANS = 0,
	EXTRA_GET_DATA_ZONESPANLIST = 1,
	EXTRA_GET_DATA_RANKFACTORS = 2,
	EXTRA_GET_DATA_PACKEDFACTORS = 3,
	EXTRA_GET_DATA_RANKER_STATE = 4,
	EXTRA_GET_QUEUE_WORST = 5,
	EXTRA_GET_QUEUE_SORTVAL = 6,
	EXTRA_SET_MVAPOOL = 7,
	EXTRA_SET_STRINGPOOL = 8,
	EXTRA_SET_MAXMATCHES = 9,
	EXTRA_SET_MATCHPUSHED = 10,
	EXTRA_SET_MATCHPOPPED = 11,
	EXTRA_SET_RANKER_PLUGIN = 12,	   ///< the plugin, with a reference
	EXTRA_SET_RANKER_PLUGIN_OPTS = 13, ///< a text
	EXTRA_GET_POOL_SIZE = 14
};

class IVexExtra
{
public:
	virtual ~IVexExtra () = default;
	/// False when the data is not to be had.
	bool ExtraData ( ExtraData_e eType, void ** ppResult ) { return ExtraDataImpl ( eType, ppResult ); }

private:
	virtual bool ExtraDataImpl ( ExtraData_e, void ** ) { return false; }
};

class IVexRanker : public IVexExtra
{
public:
	static constexpr int MAX_MATCHES = 512; ///< of one batch

	/// The caller's wish: matches that weigh less may be left out. They are counted.
	int m_iLeastWeight = INT_MIN;
	int64_t m_iLeftOut = 0;

	virtual CVexMatch * GetMatchesBuffer () = 0;
	/// Fills the buffer and returns the number of matches; 0 at the end.
	virtual int GetMatches () = 0;
	/// Starts anew over another segment of the index.
	virtual void Reset ( const IVexQwordSetup & tSetup ) = 0;

	/// Documents that a condition refuses need no weight, which takes longer than the condition. False also while the
	/// query cache notes all of them.
	virtual bool GainsByConditions () const { return false; }
	virtual bool IsCache () const { return false; }
	/// Documents are weighed by their attributes too, so the early filter must look these up.
	virtual bool ReadsAttributes () const { return false; }
	/// Offers what was found to the query cache.
	virtual void FinalizeCache ( const IVexSchema & ) {}
};
