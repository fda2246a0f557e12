// What a search reports: its matches, and how it went.

#pragma once

#include "base/io_throttle.h"
#include "base/ordered_hash.h"
#include "index/schema.h"

class CVexQueryProfile;

struct CVexQueryStats
{
	int m_iFetchedDocs = 0;
	int m_iFetchedHits = 0;
	int m_iSkips = 0;

	/// Adds the three counters.
	void Add ( const CVexQueryStats & tStats );
};

class CVexQueryResultMeta
{
public:
	struct WordStat_t
	{
		int64_t m_iDocs = 0;
		int64_t m_iHits = 0;
	};

	int m_iQueryTime = 0; ///< milliseconds
	int64_t m_iCpuTime = 0;
	int m_iMultiplier = 1; ///< -1 for a failed query of a batch
	VexStrHash_T<WordStat_t> m_hWordStats;
	int m_iMatches = 0;
	int64_t m_iBadRows = 0;
	int64_t m_iProducedRows = 0;
	CVexIOStats m_tIOStats;
	CVexIOStats m_tAgentIOStats;
	CVexQueryStats m_tStats;
	bool m_bHasPrediction = false; ///< query statistics were added
	CVexString m_sError;
	CVexString m_sWarning;

	virtual ~CVexQueryResultMeta () = default;
	/// Adds to the keyword's counts; markers inside the keyword are shown as the query language writes them.
	void AddStat ( const CVexString & sWord, int64_t iDocs, int64_t iHits );
};

/// The word as the query language writes it, in place of markers: "*part", "=exact", "\"a pair\"". Returns the word
/// itself when it has none.
const CVexString & RemoveDictSpecials ( const CVexString & sWord, CVexString & sBuffer );

class CVexQueryResult : public CVexQueryResultMeta
{
public:
	int64_t m_iTotalMatches = 0; ///< searches leave it to the caller, who has it from GetTotalCount() of the sorter
	CVexFixedVector<CVexMatch> m_dMatches;
	CVexSchema m_tSchema;
	// pools of the index that answered
	const uint32_t * m_pMva = nullptr;
	const uint8_t * m_pStrings = nullptr;
	bool m_bArenaProhibit = false;
	CVexQueryProfile * m_pProfile = nullptr;

	~CVexQueryResult () override;
};
