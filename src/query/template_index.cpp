/*
 * Cuts a query into keywords with nothing but the dictionary and settings of the index:
 * GetKeywords() wraps the dictionary for queries and leaves the work to a query filter.
 */
#include "query/template_index.h"

#include "query/keyword_list.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/query_dictionaries.h"
#include "text/tokenizer.h"

bool CVexTokenizerIndex::GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
	const GetKeywordsSettings_t & tSettings, CVexString * ) const
{
	// A null or empty query succeeds and leaves the list as it was.
	if ( !sQuery || !*sQuery )
		return true;
	const auto pDict = vexCreateQueryDict ( m_pDict.Ptr (), m_tSettings, IsStarDict () );
	// A copy, as the caller's settings are constant; counts are off even when the caller asks for
	// them.
	GetKeywordsSettings_t tWithoutStats = tSettings;
	tWithoutStats.m_bStats = false;
	tWithoutStats.m_bFoldWildcards = true;
	CVexTemplateQueryFilter ( *this, pDict.Ptr () ).GetKeywords ( dKeywords, sQuery, tWithoutStats, {} );
	return true;
}

CVexIndex * vexCreateIndexTemplate ()
{
	return new CVexTokenizerIndex;
}
