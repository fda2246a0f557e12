// Lists the keywords of a text: as they stand there, as a dictionary has them, and how often documents have them. Each
// kind of index fills in what its dictionary tells of a word.

#pragma once

#include "base/refcount.h"
#include "index/keywords.h"
#include "query/fulltext/keyword_expansion.h"

class CVexDict;
class IVexTokenizer;

class IVexQueryFilter
{
public:
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer; ///< has the text already
	CVexDict * m_pDict = nullptr;
	const CVexIndexSettings * m_pSettings = nullptr;
	GetKeywordsSettings_t m_tFoldSettings;

	IVexQueryFilter ();
	virtual ~IVexQueryFilter ();
	void GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const ExpansionContext_t & tCtx );
	/// Adds to the counts of rows that are there already. Needs the dictionary alone.
	void FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords );

protected:
	/// Adds to the counts of the row. The word is the dictionary's, sWord is how it was asked for.
	virtual void AddCounts (
		CVexKeywordInfo & tRow, const CVexString & sWord, const char * sDictWord, uint64_t uWordID ) = 0;

private:
	/// Adds the row of a word, unless the dictionary drops it. The word becomes the dictionary's in place; its buffer
	/// has VEX_WORD_BUFFER bytes.
	void AddKeywordStats (
		uint8_t * sWord, const uint8_t * sTokenized, int iQpos, vex::Vector_T<CVexKeywordInfo> & dKeywords );
	void AddExpanded ( const char * sToken, int iQpos, const ExpansionContext_t & tCtx,
		vex::Vector_T<CVexKeywordInfo> & dKeywords ) const;
	void ExpandLemmas ( const vex::Vector_T<int> & dWildcards, vex::Vector_T<CVexKeywordInfo> & dKeywords );
};

/// For indexes without documents.
class CVexTemplateQueryFilter : public IVexQueryFilter
{
protected:
	void AddCounts ( CVexKeywordInfo &, const CVexString &, const char *, uint64_t ) override {}
};

/// Marks of the dictionary become what people can read; one of them is replaced.
void RemoveDictSpecials ( CVexString & sWord );
