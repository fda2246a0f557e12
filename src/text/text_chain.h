// Everything between the texts of documents and the words of an index, as the index's section describes it.

#pragma once

#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/index_settings.h"
#include "text/tokenizer.h"

/// index_exact_words as it holds with this dictionary. Without morphology it changes nothing. Wildcards need it in a
/// dictionary of keywords, for stems lack the ends of words; in live indexes fields that morphology skips need it, too.
bool vexHasExactWords ( const CVexIndexSettings & tSettings, const CVexDict & tDict, bool bLive );

struct TextChain_t
{
	CVexIndexSettings m_tSettings;
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer; ///< the outermost of all filters
	CVexRefcountedPtr<CVexDict> m_pDict;		   ///< null without bDict
	CVexRefcountedPtr<IVexFieldFilter> m_pFieldFilter;
	bool m_bHtmlStrip = false;

	/// Dies of wrong settings. Without a dictionary the tokenizer gives plain words.
	TextChain_t ( const CVexConfigSection & hIndex, const char * sIndexName, bool bDict );

private:
	void CreateTokenizer ( const CVexConfigSection & hIndex, const char * sIndexName );
	void CreateDictionary ( const CVexDictSettings & tSettings, const char * sIndexName );
	void SettleExactWords ( const char * sIndexName );
	void CreateFilters ( const char * sIndexName );
	void EnableMarks ( const CVexConfigSection & hIndex, const char * sIndexName );
	void CreateFieldFilter ( const CVexConfigSection & hIndex, const char * sIndexName );
	void CheckHtmlStrip ( const CVexConfigSection & hIndex, const char * sIndexName );
};
