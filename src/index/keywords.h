// What an index tells about words: their counts, and words that are spelled alike.

#pragma once

#include "base/owned_string.h"

/// One word of a text that was cut into keywords.
struct CVexKeywordInfo
{
	CVexString m_sTokenized;  ///< as it stands in the text
	CVexString m_sNormalized; ///< as the dictionary has it
	int m_iDocs = 0;
	int m_iHits = 0;
	int m_iQpos = 0;		 ///< from 1
	bool m_bMorphed = false; ///< a lemma: FillKeywords() looks for it as it is
};

struct GetKeywordsSettings_t
{
	bool m_bStats = true; ///< look up documents and hits
	bool m_bFoldLemmas = false;
	bool m_bFoldBlended = false;
	bool m_bFoldWildcards = false;
	int m_iExpansionLimit = 0; ///< 0 for the index's own
};

struct SuggestArgs_t
{
	CVexString m_sText;			 ///< the mistyped word is its first one
	bool m_bUseLastWord = false; ///< or its last one
	int m_iLimit = 5;
	int m_iMaxEdits = 4;
	int m_iDeltaLen = 3;  ///< by how much lengths may differ; 0 for any
	int m_iQueueLen = 25; ///< candidates kept while searching
	int m_iRejectThr = 4; ///< gives up after that many queues of rejected candidates in a row
	bool m_bNonCharAllowed = false;
};
