// What searches over words and over rows have in common: attribute rows for matches, the last pass over those that the
// sorters keep, and results that stand without the index.

#pragma once

#include "index/match_sorter.h"
#include "plainindex/plain_index.h"

class CVexQueryContext;
class CVexQueryResult;
class IVexRanker;

/// The schemas of all sorters but one.
void SorterSchemas (
	IVexMatchSorter * const * ppSorters, int iCount, int iSkip, vex::Vector_T<const IVexSchema *> & dSchemas );

/// Sorters that overwrite the weight with a random one come last, so that the others see the real one.
struct CmpPSortersByRandom_fn
{
	bool IsLess ( const IVexMatchSorter * a, const IVexMatchSorter * b ) const
	{
		return a->m_bRandomize < b->m_bRandomize;
	}
	bool operator() ( const IVexMatchSorter * a, const IVexMatchSorter * b ) const { return IsLess ( a, b ); }
};

/// The next matches for a sorter that needs only their ids and weights: those without a chance are just counted. The
/// last document so far is 0 at first, and the ids ascend from there.
int vexGetBestMatches ( IVexRanker & tRanker, IVexMatchSorter & tSorter, uint64_t & uLastDocid );

/// Completes the matches that a sorter keeps: attaches their rows, when an index is given, and computes what only
/// results need. A tag of -1 marks a match that still waits for it.
class VexFinalMatchCalc_t : public IVexMatchProcessor
{
public:
	int64_t m_iBadRows = 0;

	VexFinalMatchCalc_t ( const CVexIndex_VLN * pIndex, const CVexQueryContext & tCtx, int iTag )
		: m_pIndex ( pIndex ), m_tCtx ( tCtx ), m_iTag ( iTag )
	{
	}
	void Process ( CVexMatch * pMatch ) override;

private:
	const CVexIndex_VLN * m_pIndex;
	const CVexQueryContext & m_tCtx;
	const int m_iTag;
};

/// Copies what matches still read from the pools into the matches.
void MakeSortersStandalone ( IVexMatchSorter * const * ppSorters, int iCount, const uint32_t * pMvaPool,
	const uint8_t * pStrings, bool bArenaProhibit );

/// Runs the thread only when others leave time for it.
class ScopedThreadPriority_c
{
public:
	explicit ScopedThreadPriority_c ( bool bLowPriority );
	~ScopedThreadPriority_c ();
	ScopedThreadPriority_c ( const ScopedThreadPriority_c & ) = delete;
	ScopedThreadPriority_c & operator= ( const ScopedThreadPriority_c & ) = delete;

private:
	bool m_bRestore = false;
};
