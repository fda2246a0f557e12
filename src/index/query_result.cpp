/*
 * Sums up search counters, keeps word statistics under readable keywords, and frees what the
 * matches of a result own.
 */
#include "index/query_result.h"

#include "text/dictionary/dictionary.h"

#include <cstring>

void CVexQueryStats::Add ( const CVexQueryStats & tStats )
{
	m_iFetchedDocs += tStats.m_iFetchedDocs;
	m_iFetchedHits += tStats.m_iFetchedHits;
	m_iSkips += tStats.m_iSkips;
}

// The result refers to either argument, so both must outlive it. A pair is split at its marker and
// comes out as "first second" in quotes.
const CVexString & RemoveDictSpecials ( const CVexString & sWord, CVexString & sBuffer )
{
	const char * sBigram = strchr ( sWord.scstr (), MAGIC_WORD_BIGRAM );
	uint8_t uFirst = uint8_t ( *sWord.scstr () );
	if ( uFirst != MAGIC_WORD_HEAD && uFirst != MAGIC_WORD_HEAD_NONSTEMMED && !sBigram )
		return sWord;
	if ( uFirst == MAGIC_WORD_HEAD || uFirst == MAGIC_WORD_HEAD_NONSTEMMED )
		sBuffer = vexFormat ( "%c%s", uFirst == MAGIC_WORD_HEAD ? '*' : '=', sWord.cstr () + 1 );
	else
		sBuffer = vexFormat ( "\"%.*s %s\"", int ( sBigram - sWord.cstr () ), sWord.cstr (), sBigram + 1 );
	return sBuffer;
}

void CVexQueryResultMeta::AddStat ( const CVexString & sWord, int64_t iDocs, int64_t iHits )
{
	CVexString sBuffer;
	WordStat_t & tStat = m_hWordStats.AddUnique ( RemoveDictSpecials ( sWord, sBuffer ) );
	tStat.m_iDocs += iDocs;
	tStat.m_iHits += iHits;
}

CVexQueryResult::~CVexQueryResult ()
{
	// Runs before the members are destroyed, while the schema can still tell which attributes of a
	// match point to data.
	for ( CVexMatch & tMatch : m_dMatches )
		m_tSchema.FreeDataPtrs ( tMatch );
}
