// What the dictionary of an index tells about words: counts come from their entries, never from their lists.

#include "plainindex/disk_posting_reader.h"
#include "plainindex/plain_index.h"
#include "query/keyword_list.h"
#include "query/suggest.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <memory>

namespace
{
// Adds up document and hit counts for the words that the base class hands over. One reader of
// postings serves them all and is set up anew for each word without readers of the lists, which is
// why a file that was never opened will do for the setup.
class CVexPlainQueryFilter final : public IVexQueryFilter
{
public:
	CVexPlainQueryFilter ( const CVexIndex_VLN & tIndex, CVexDict * pDict, const CWordlist & tWordlist )
		: IVexQueryFilter ( tIndex, pDict ), m_tSetup ( m_tNoFile, m_tNoFile, tWordlist, {} ),
		  m_pQword ( vexCreateDiskQword ( tIndex.GetSettings ().m_eHitFormat == VEX_HIT_FORMAT_INLINE,
			  tIndex.GetSettings ().m_eDocinfo == VEX_DOCINFO_INLINE, false, true, false ) )
	{
		m_tSetup.m_pIndex = &tIndex;
		m_tSetup.m_eDocinfo = tIndex.GetSettings ().m_eDocinfo;
		m_tSetup.m_bSetupReaders = false;
	}

protected:
	void AddCounts ( CVexKeywordInfo & tRow, const char * sDictWord, uint64_t uWordID ) override
	{
		m_pQword->Reset ();
		// Zeroed because the result of QwordSetup is not looked at: a word that it does not find
		// must add nothing, not the counts of the word before.
		m_pQword->m_iDocs = m_pQword->m_iHits = 0;
		m_pQword->m_sDictWord = sDictWord;
		m_pQword->m_uWordID = uWordID;
		m_tSetup.QwordSetup ( m_pQword.get () );
		// Sums, so a row that gathers two words with 3 and 5 documents shows 8 even if some
		// documents have both.
		tRow.m_iDocs += m_pQword->m_iDocs;
		tRow.m_iHits += m_pQword->m_iHits;
	}

private:
	// Declared ahead of m_tSetup, whose constructor takes it.
	const CVexAutofile m_tNoFile;
	DiskIndexQwordSetup_c m_tSetup;
	std::unique_ptr<DiskIndexQwordTraits_c> m_pQword;
};
} // namespace

bool CVexIndex_VLN::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const
{
	if ( !m_bPassedAlloc )
		return false;
	if ( dKeywords.IsEmpty () )
		return true;
	CVexPlainQueryFilter ( *this, GetQueryDict ().Ptr (), m_tWordlist ).FillKeywords ( dKeywords );
	return true;
}

bool CVexIndex_VLN::GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
	const GetKeywordsSettings_t & tSettings, CVexString * pError ) const
{
	if ( !m_bPassedAlloc )
	{
		// Rows of an earlier call must not pass for an answer.
		dKeywords.Resize ( 0 );
		if ( pError )
			*pError = "index not preread";
		return false;
	}
	CVexPlainQueryFilter tFilter ( *this, GetQueryDict ().Ptr (), m_tWordlist );
	tFilter.GetKeywords ( dKeywords, sQuery, tSettings, MakeExpansionContext () );
	return true;
}

void CVexIndex_VLN::GetSuggest ( const SuggestArgs_t & tArgs, SuggestResult_t & tRes ) const
{
	if ( m_tWordlist.GetBuffer ().IsEmpty () || m_tWordlist.GetCheckpoints ().IsEmpty () ||
		 !tRes.SetWord ( tArgs, *GetQueryTokenizer () ) )
		return;
	KeywordsBlockReader_c tReader ( {}, m_tWordlist.HasSkiplists () );
	tRes.m_pWordReader = &tReader;
	tRes.m_bHasExactDict = m_tSettings.m_bIndexExactWords;
	vexGetSuggest ( m_tWordlist, m_tWordlist.m_iInfixCodepointBytes, tArgs, tRes );
	// tReader ends with this function, while tRes goes back to the caller.
	tRes.m_pWordReader = nullptr;
}
