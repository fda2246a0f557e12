// Lists the keywords of a text: as they stand there, as a dictionary has them, and how often documents have them. Each
// kind of index fills in what its dictionary tells of a word.

#pragma once

#include "base/refcount.h"
#include "index/keywords.h"
#include "query/fulltext/keyword_expansion.h"

class CVexDict;
class CVexIndex;
class IVexTokenizer;
struct XQKeyword_t;

class IVexQueryFilter
{
public:
	/// The dictionary is the one that searches in the index ask.
	IVexQueryFilter ( const CVexIndex & tIndex, CVexDict * pDict );
	virtual ~IVexQueryFilter ();
	/// The context has the index's limit of expansions; that of the request comes before it.
	void GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sText,
		const GetKeywordsSettings_t & tSettings, ExpansionContext_t tCtx );
	/// Adds to the counts of rows that are there already.
	void FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords );

protected:
	/// Adds to the counts of the row. The word is the dictionary's.
	virtual void AddCounts ( CVexKeywordInfo & tRow, const char * sDictWord, uint64_t uWordID ) = 0;

private:
	const CVexIndex & m_tIndex;
	const CVexRefcountedPtr<CVexDict> m_pDict;
	GetKeywordsSettings_t m_tSettings;

	CVexRefcountedPtr<IVexTokenizer> CreateTokenizer () const;
	void AddExpanded ( const char * sToken, int iQpos, const ExpansionContext_t & tCtx,
		vex::Vector_T<CVexKeywordInfo> & dKeywords ) const;
	/// Adds a row for each form of a token that searches look for.
	void AddForms (
		const char * sToken, const char * sTokenized, int iQpos, vex::Vector_T<CVexKeywordInfo> & dKeywords );
	/// Adds the row of a word, unless the dictionary drops it.
	void AddWord (
		const XQKeyword_t & tWord, const char * sTokenized, int iQpos, vex::Vector_T<CVexKeywordInfo> & dKeywords );
};

/// Makes one row of the lemmas of each word. Counts of several lists have to be summed up before.
void vexFoldLemmas ( vex::Vector_T<CVexKeywordInfo> & dKeywords );

/// For indexes without documents.
class CVexTemplateQueryFilter : public IVexQueryFilter
{
public:
	using IVexQueryFilter::IVexQueryFilter;

protected:
	void AddCounts ( CVexKeywordInfo &, const char *, uint64_t ) override {}
};

/// Marks of the dictionary become what people can read; one of them is replaced.
void RemoveDictSpecials ( CVexString & sWord );
