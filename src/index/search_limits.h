// How far a search may go: all parts of an index and of the query's tree draw on the same limits. Whoever starts the
// search makes them, and at its end tells the user what was read and why there is no more.

#pragma once

#include "index/query_result.h"

class CVexQuery;

/// Nanoseconds that are charged against the predicted time of a query.
constexpr int g_iPredictorCostDoc = 64;
constexpr int g_iPredictorCostHit = 48;
constexpr int g_iPredictorCostSkip = 2048;
constexpr int g_iPredictorCostMatch = 64;

class SearchLimits_c
{
public:
	/// None.
	SearchLimits_c () = default;
	/// Those of the query. Its time begins now.
	explicit SearchLimits_c ( const CVexQuery & tQuery );
	SearchLimits_c ( const SearchLimits_c & ) = delete;
	SearchLimits_c & operator= ( const SearchLimits_c & ) = delete;

	// Queries of a batch wait for each other; that time doesn't count.
	void Pause ();
	void Resume ();

	/// Looks at the clock. True when the search has to stop, and from then on. What was paid for already needs no look
	/// at the budget.
	bool MustStop ( bool bBudget = true );
	/// Conditions take nanoseconds for a document, or a second: so many more may be tested until the next look at the
	/// clock. Each look, whoever takes it, adapts their number.
	int64_t GetUntilLook () const { return m_iPace - m_iTested; }
	void CountTested ( int64_t iDocs ) { m_iTested += iDocs; }
	/// Notes work that is done between two such looks, as with hits that pass through many operators. True when the
	/// search goes on for too long after its end. From then on nothing that is found counts, as it may be cut short.
	bool IsOverdue ( int64_t iSteps = 0 )
	{
		m_iSteps += iSteps;
		return m_bOverdue || ( m_iSteps >= STEPS && LookIfOverdue () );
	}
	/// The search ended before its documents did: what was read is not all there is.
	bool IsStopped () const { return m_sReason; }
	/// Neither documents nor words are missing: others may get the same answer.
	bool IsWhole () const { return !m_sReason && !m_bWordsMissing; }

	// Looking for the words of a wildcard, and for their documents, may take as long as a search. Both end early enough
	// for what comes next. Words that exclude documents are needed whole, so MustStop() is for them.
	bool IsTimed () const { return m_iDeadline != 0; }
	/// Before the words of each wildcard are sought. Then, with bRead, before the documents of each are read.
	void BeginWords ( bool bRead );
	/// Looks at the clock. True when there is no time for more: what was found will take so many nanoseconds.
	bool MustEndWords ( int64_t iNanos ) { return m_iDeadline && LookAtWords ( iNanos ); }
	/// The words of a part of the index are read. If they took longer than expected, the rest of the search does so,
	/// too.
	void BeginDocs ();

	bool HasCutoff () const { return m_iWanted >= 0; }
	/// Notes a match that is new to a sorter. False when enough were found.
	bool CountMatch () { return m_iWanted < 0 || ( m_iWanted && --m_iWanted ); }
	/// Enough were found.
	bool IsFull () const { return !m_iWanted; }

	/// The query has a predicted time. Then everything that is read is charged against it, in an order that must always
	/// be the same.
	bool IsPredicted () const { return m_bPredicted; }
	void ChargeDocs ( int64_t iDocs ) { Charge ( iDocs, g_iPredictorCostDoc, m_tStats.m_iFetchedDocs ); }
	void ChargeHits ( int64_t iHits ) { Charge ( iHits, g_iPredictorCostHit, m_tStats.m_iFetchedHits ); }
	void ChargeSkip () { Charge ( 1, g_iPredictorCostSkip, m_tStats.m_iSkips ); }
	void ChargeMatches ( int64_t iMatches ) { m_iNanoBudget -= iMatches * g_iPredictorCostMatch; }
	/// Rows that a scan looked at; they cost nothing.
	void CountRows ( int64_t iRows ) { m_tStats.m_iFetchedDocs += int ( iRows ); }

	/// At the end of the search: adds what was read, and warns when there would have been more.
	void Report ( CVexQueryResultMeta & tResult ) const;

private:
	static constexpr int64_t LOOK_EVERY = 20; ///< microseconds, while documents are tested
	/// As many as a chunk has, since whoever reads the next one looks at the clock anyway.
	static constexpr int64_t MAX_PACE = 512;
	static constexpr int64_t STEPS = 10000; ///< of some nanoseconds each: until the next look at the clock
	/// Microseconds for what was begun in time.
	static constexpr int64_t RESPITE = 50000;

	int64_t m_iDeadline = 0; ///< 0 for none
	int64_t m_iPaused = 0;	 ///< when
	int64_t m_iLastLook = 0;
	int64_t m_iTested = 0; ///< documents since then
	int64_t m_iPace = MAX_PACE;
	int64_t m_iSteps = 0;
	bool m_bOverdue = false;
	int64_t m_iNanoBudget = 0;
	int m_iWanted = -1; ///< matches until the cutoff; negative for all
	bool m_bPredicted = false;
	const char * m_sReason = nullptr;
	CVexQueryStats m_tStats;

	bool m_bWordsMissing = false;
	int64_t m_iForDocs = 0;		///< microseconds that words leave; 0 until the first wildcard of a part
	int64_t m_iLeastWords = 0;	///< each wildcard may go on until then, since others may need some of its words
	int64_t m_iNanos = 0;		///< for what was found
	int64_t m_iNanosBefore = 0; ///< and by wildcards before, while none is read

	bool IsTimeUp ();
	bool LookIfOverdue ();
	bool LookAtWords ( int64_t iNanos );
	void Charge ( int64_t iCount, int64_t iCost, int & iTotal )
	{
		if ( !m_bPredicted )
			return;
		iTotal += int ( iCount );
		m_iNanoBudget -= iCount * iCost;
	}
};
