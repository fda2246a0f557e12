/*
 * Merges two indexes into new files named after the destination, with "tmp" in their extensions.
 * CVexIndex_VLN::Merge loads both, warns of differing text settings and joins the filter settings
 * into one filter; vexMerge takes indexes that are ready and a list of ids to drop. Both end in
 * IndexMerge_c::Run, where MergeAll keeps a fixed order: compatibility, rows, the lowest document
 * id, postings, kill list, header. The first step that fails ends the merge, and the header comes
 * last because it needs the counts of the others.
 */
#include "plainindex/merge/merge_index.h"

#include "base/bitvec.h"
#include "base/open_hash.h"
#include "base/string_builder.h"
#include "base/utilities.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"
#include "plainindex/unfinished_set.h"
#include "query/filter_factory.h"
#include "query/fulltext/query_rewrites.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <memory>
#include <unistd.h>

namespace
{
/// Keeps the first answer for each document. Without rows each posting is judged by itself, and a condition that
/// changes its mind would tear documents apart.
class FirstAnswerFilter_c final : public IVexFilter
{
public:
	explicit FirstAnswerFilter_c ( IVexFilter * pFilter ) : m_pFilter ( pFilter ) {}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		const int64_t iDocid = int64_t ( tMatch.m_uDocID );
		if ( const bool * pAnswer = m_hAnswers.Find ( iDocid ) )
			return *pAnswer;
		return m_hAnswers.Acquire ( iDocid ) = m_pFilter->Eval ( tMatch );
	}

private:
	const std::unique_ptr<IVexFilter> m_pFilter;
	// Changed by a const Eval, so one filter must not serve several threads at once.
	mutable CVexHash<bool> m_hAnswers;
};

/// A query gets the words of the older index's settings.
void WarnOfOtherWords ( CVexIndex & tDst, CVexIndex & tSrc )
{
	StringBuilder_c tKeys ( ", " );
	const auto fnCompare = [&] ( const char * sKey, const auto & tOfDst, const auto & tOfSrc )
	{
		if ( !( tOfDst == tOfSrc ) )
			tKeys += sKey;
	};
	const auto fnCompareLists = [&] ( const char * sKey, const auto & dDst, const auto & dSrc, const auto & fnIsSame )
	{
		if ( !std::equal ( dDst.begin (), dDst.end (), dSrc.begin (), dSrc.end (), fnIsSame ) )
			tKeys += sKey;
	};
	// Both name and contents count: the same words in a file of another name are reported too.
	const auto fnIsSameFile = [] ( const CVexSavedFile & a, const CVexSavedFile & b )
	{ return a.m_sFilename == b.m_sFilename && a.HasSameContents ( b ); };
	// "none" and an empty setting mean the same and must not be reported as a difference.
	const auto fnMorphology = [] ( const CVexDictSettings & tDict )
	{ return tDict.m_sMorphology == "none" ? CVexString () : tDict.m_sMorphology; };
	// Without morphology the length counts as 1 whatever was set: lengths 1 and 4 raise no warning
	// when neither index has morphology.
	const auto fnMinStemmingLen = [&] ( const CVexDictSettings & tDict )
	{ return fnMorphology ( tDict ).IsEmpty () ? 1 : tDict.m_iMinStemmingLen; };

	const CVexTokenizerSettings & tDstText = tDst.GetTokenizer ()->GetSettings ();
	const CVexTokenizerSettings & tSrcText = tSrc.GetTokenizer ()->GetSettings ();
	fnCompare ( "charset_table", tDstText.m_sCharsetTable, tSrcText.m_sCharsetTable );
	fnCompare ( "ignore_chars", tDstText.m_sIgnoreChars, tSrcText.m_sIgnoreChars );
	fnCompare ( "blend_chars", tDstText.m_sBlendChars, tSrcText.m_sBlendChars );
	fnCompare ( "ngram_chars", tDstText.m_sNgramChars, tSrcText.m_sNgramChars );
	fnCompare ( "min_word_len", tDstText.m_iMinWordLen, tSrcText.m_iMinWordLen );
	fnCompare ( "exceptions",
		fnIsSameFile ( tDst.GetTokenizer ()->GetSynFileInfo (), tSrc.GetTokenizer ()->GetSynFileInfo () ), true );
	const CVexDictSettings & tDstDict = tDst.GetDictionary ()->GetSettings ();
	const CVexDictSettings & tSrcDict = tSrc.GetDictionary ()->GetSettings ();
	fnCompare ( "morphology", fnMorphology ( tDstDict ), fnMorphology ( tSrcDict ) );
	fnCompare ( "min_stemming_len", fnMinStemmingLen ( tDstDict ), fnMinStemmingLen ( tSrcDict ) );
	fnCompareLists ( "stopwords", tDst.GetDictionary ()->GetStopwordsFileInfos (),
		tSrc.GetDictionary ()->GetStopwordsFileInfos (), fnIsSameFile );
	fnCompareLists ( "wordforms", tDst.GetDictionary ()->GetWordformsFileInfos (),
		tSrc.GetDictionary ()->GetWordformsFileInfos (), fnIsSameFile );
	CVexFieldFilterSettings tDstFilter, tSrcFilter;
	tDst.GetFieldFilterSettings ( tDstFilter );
	tSrc.GetFieldFilterSettings ( tSrcFilter );
	fnCompareLists ( "regexp_filter", tDstFilter.m_dRegexps, tSrcFilter.m_dRegexps, std::equal_to<> () );
	fnCompare ( "index_exact_words", tDst.GetSettings ().m_bIndexExactWords, tSrc.GetSettings ().m_bIndexExactWords );
	if ( !tKeys.IsEmpty () )
		vexWarn ( "index '%s': '%s' was built with another %s; some of its documents may not be found", tDst.GetName (),
			tSrc.GetName (), tKeys.cstr () );
}
} // namespace

bool CVexIndex_VLN::Merge (
	CVexIndex * pSource, const vex::Vector_T<CVexFilterSettings> & dFilters, bool bMergeKillLists )
{
	CVexIndex_VLN & tSource = static_cast<CVexIndex_VLN &> ( *pSource );
	if ( !LoadForMerge () )
		return false;
	if ( !tSource.LoadForMerge () )
		return vexFail ( m_sLastError, "source index preload failed: %s", tSource.GetLastError ().scstr () );

	if ( !tSource.m_bIsEmpty )
		WarnOfOtherWords ( *this, tSource );

	MergeOptions_t tOptions;
	CreateFilterContext_t tFilterCtx;
	tFilterCtx.m_pSchema = &m_tSchema;
	// Schema and pools are those of this index because the filter becomes m_pDstFilter, for the
	// destination's documents.
	tFilterCtx.m_pMvaPool = m_tMva.Begin ();
	tFilterCtx.m_pStrings = m_tString.Begin ();
	tFilterCtx.m_bArenaProhibit = m_bArenaProhibit;
	std::unique_ptr<IVexFilter> pFilter;
	for ( const CVexFilterSettings & tSettings : dFilters )
	{
		// a filter that cannot be made filters nothing, and the warning says so
		CVexString sWarning;
		IVexFilter * pNext = vexCreateFilter ( tSettings, tFilterCtx, sWarning );
		if ( !pNext )
		{
			m_sLastWarning = sWarning;
			continue;
		}
		if ( m_tSettings.m_eDocinfo != VEX_DOCINFO_EXTERN && !vexHashFilterValue ( tSettings, m_tSchema ) )
			pNext = new FirstAnswerFilter_c ( pNext );
		// The join takes over what was collected so far, null in the first round, and hands back
		// the one filter to keep.
		pFilter.reset ( vexJoinFilters ( pFilter.release (), pNext ) );
	}
	// A bare pointer: pFilter has to live until Run returns.
	tOptions.m_pDstFilter = pFilter.get ();
	tOptions.m_bMergeKillLists = bMergeKillLists;
	// The source's kill list is handed on whatever bMergeKillLists says; that flag decides which
	// kill list the result carries.
	tOptions.m_dKilled.Append ( { tSource.GetKillList (), tSource.GetKillListSize () } );
	m_sLastError = nullptr;
	return IndexMerge_c ( *this, tSource, std::move ( tOptions ), m_tProgress, m_sLastError ).Run ();
}

bool CVexIndex_VLN::LoadForMerge ()
{
	// An index may be loaded yet hold no open doclist file, so both are tested. The memory and
	// preopen settings have to be made before Prealloc; Preread runs in either case.
	if ( !m_bPassedAlloc || m_tDoclistFile.GetFD () < 0 )
	{
		SetMemorySettings ( false, true, true );
		SetPreopen ( true );
		if ( !Prealloc ( false ) )
			return false;
	}
	Preread ();
	return true;
}

// Neither loads the indexes nor warns nor filters: the caller must have loaded both, and the ids
// to drop come from dKilled, not from the source's kill list.
bool vexMerge ( const CVexIndex * pDst, const CVexIndex * pSrc, const vex::Vector_T<uint64_t> & dKilled,
	CVexString & sError, CVexIndexProgress & tProgress, const std::atomic<int> * pStops, bool bSrcSettings )
{
	MergeOptions_t tOptions;
	tOptions.m_dKilled = dKilled;
	tOptions.m_bSrcSettings = bSrcSettings;
	tOptions.m_pStops = pStops;
	return IndexMerge_c ( static_cast<const CVexIndex_VLN &> ( *pDst ), static_cast<const CVexIndex_VLN &> ( *pSrc ),
		std::move ( tOptions ), tProgress, sError )
		.Run ();
}

// m_tMvaAttrs and m_dStringAttrs are made from m_tSchema, so the class has to declare it before
// them. The schema of the merge is the destination's even when the source's settings go into the
// header.
IndexMerge_c::IndexMerge_c ( const CVexIndex_VLN & tDst, const CVexIndex_VLN & tSrc, MergeOptions_t && tOptions,
	CVexIndexProgress & tProgress, CVexString & sError )
	: m_tDst ( tDst ), m_tSrc ( tSrc ), m_tSettingsIndex ( tOptions.m_bSrcSettings ? tSrc : tDst ),
	  m_tOptions ( std::move ( tOptions ) ), m_tProgress ( tProgress ), m_sError ( sError ),
	  m_tSchema ( tDst.GetMatchSchema () ), m_tMvaAttrs ( m_tSchema ), m_dStringAttrs ( vexStringAttrs ( m_tSchema ) ),
	  m_dFieldLens ( VEX_MAX_FIELDS )
{
	m_dFieldLens.Fill ( 0 );
	m_tOptions.m_dKilled.Uniq ();
}

// Without a counter only a shutdown stops the merge; with one, any value but zero does too. The
// counter is read anew at each call.
bool IndexMerge_c::IsStopped () const
{
	return vexGetShutdown () || ( m_tOptions.m_pStops && *m_tOptions.m_pStops );
}

// CheckCompatible lets the storage differ when an index is empty, so either side alone can be the
// one with rows.
bool IndexMerge_c::HasRows () const
{
	return m_tDst.GetSettings ().m_eDocinfo == VEX_DOCINFO_EXTERN ||
		   m_tSrc.GetSettings ().m_eDocinfo == VEX_DOCINFO_EXTERN;
}

CVexString IndexMerge_c::Path ( const char * sExt ) const
{
	return m_tDst.GetIndexFileName ( vexFormat ( "tmp.%s", sExt ).cstr () );
}

bool IndexMerge_c::CheckCompatible ()
{
	const CVexIndexSettings & tDst = m_tDst.GetSettings ();
	const CVexIndexSettings & tSrc = m_tSrc.GetSettings ();
	// columns that differ by their place alone have a message of their own
	const bool bOtherPlace = tDst.m_eDocinfo != tSrc.m_eDocinfo && !m_tDst.m_bIsEmpty && !m_tSrc.m_bIsEmpty;
	if ( !m_tDst.GetMatchSchema ().CompareTo ( m_tSrc.GetMatchSchema (), m_sError, !bOtherPlace ) )
		return false;
	if ( tDst.m_eHitless != tSrc.m_eHitless )
		return vexFail ( m_sError, "hitless settings must be the same on merged indices" );
	// Reached only if neither index is empty, hence the two zeros in the message.
	if ( bOtherPlace )
		return vexFail ( m_sError,
			"docinfo storage on non-empty indexes must be the same (dst docinfo %d, empty %d, src docinfo %d, empty %d",
			tDst.m_eDocinfo, 0, tSrc.m_eDocinfo, 0 );
	bool bDstWords = m_tDst.GetDictionary ()->GetSettings ().m_bKeywordsDict;
	bool bSrcWords = m_tSrc.GetDictionary ()->GetSettings ().m_bKeywordsDict;
	return bDstWords == bSrcWords ||
		   vexFail ( m_sError, "dictionary types must be the same (dst dict=%s, src dict=%s )",
			   bDstWords ? "keywords" : "crc", bSrcWords ? "keywords" : "crc" );
}

bool IndexMerge_c::Run ()
{
	UnfinishedSet_c tUnfinished;
	tUnfinished.Begin ( m_tDst.GetIndexFileName ( "tmp" ) );
	if ( !MergeAll () )
		return false;
	tUnfinished.Finish ();
	return true;
}

/// A query can join texts to documents that no source delivers.
bool IndexMerge_c::HasTextsBelowRows ( const CVexIndex_VLN & tIndex )
{
	// m_uMinDocid counts as one below the first document: with 9 and a first row of 10, 10 < 10 is
	// false; with 4, 5 < 10 tells of texts below the rows. This relies on the first row having the
	// lowest id.
	const RowTable_c & tRows = tIndex.m_tRows;
	return !tIndex.m_tWordlist.GetCheckpoints ().IsEmpty () &&
		   ( !tRows.GetRows () || tIndex.m_uMinDocid + 1 < vexRowDocid ( tRows.GetRow ( 0 ) ) );
}

bool IndexMerge_c::MergeAll ()
{
	if ( !CheckCompatible () || !m_tMva.OpenFile ( Path ( "vxm" ), m_sError ) ||
		 !m_tStrings.OpenFile ( Path ( "vxs" ), m_sError ) || !m_tRows.OpenFile ( Path ( "vxa" ), m_sError ) )
		return false;
	// Takes up offset 0, so that no string can begin there.
	m_tStrings.PutByte ( 0 );
	if ( HasRows () && !MergeRows () )
		return false;
	if ( !CheckSizes () || !m_tRows.CloseFile () || !m_tMva.CloseFile () || !m_tStrings.CloseFile () )
		return false;
	if ( !m_iRowsWritten )
		m_uMinDocid = std::min ( m_tDst.m_uMinDocid, m_tSrc.m_uMinDocid );
	// Texts can reach below the first row, and the header's lowest id has to cover them.
	for ( const CVexIndex_VLN * pIndex : { &m_tDst, &m_tSrc } )
		if ( HasTextsBelowRows ( *pIndex ) )
			m_uMinDocid = std::min ( m_uMinDocid, pIndex->m_uMinDocid );
	m_dDropped.Append ( m_tOptions.m_dKilled );
	m_dDropped.Uniq ();

	DictHeader_t tDictHeader;
	int iKilled = 0;
	// The last look at IsStopped comes just before the header, so a merge stopped by then gets
	// none.
	if ( IsStopped () || !MergePostings ( tDictHeader ) || !WriteKillList ( iKilled ) || IsStopped () ||
		 !WriteHeader ( tDictHeader, iKilled ) )
		return false;
	m_tProgress.Show ( true );
	return true;
}

bool IndexMerge_c::WriteKillList ( int & iKilled )
{
	vex::Vector_T<uint64_t> dKilled;
	// Without the option the list is empty, but its file is still written. With it, lists of 3, 5
	// and 5, 9 give 3, 5, 9 and iKilled is 3.
	if ( m_tOptions.m_bMergeKillLists )
		for ( const CVexIndex_VLN * pIndex : { &m_tSrc, &m_tDst } )
			dKilled.Append ( { pIndex->GetKillList (), pIndex->GetKillListSize () } );
	dKilled.Uniq ();
	iKilled = int ( dKilled.GetLength () );
	return vexWriteIds ( Path ( "vxk" ), dKilled, m_sError );
}

bool IndexMerge_c::WriteHeader ( const DictHeader_t & tDictHeader, int iKilled )
{
	BuildHeader_t tBuild ( m_tDst.GetStats () );
	// Assigns only the base part; the statistics copied from the destination stay.
	static_cast<DictHeader_t &> ( tBuild ) = tDictHeader;
	// Without rows the count is worked out: 100 and 20 documents with 5 passed over make 115. With
	// rows it is replaced by the number written.
	tBuild.m_iTotalDocuments += m_tSrc.GetStats ().m_iTotalDocuments - m_iPassedOver;
	tBuild.m_iTotalBytes += m_tSrc.GetStats ().m_iTotalBytes;
	if ( HasRows () )
		tBuild.m_iTotalDocuments = m_iRowsWritten;
	tBuild.m_pMinRow = m_tDst.m_dMinRow.Begin ();
	tBuild.m_uMinDocid = m_uMinDocid;
	tBuild.m_iKillListSize = iKilled;
	tBuild.m_iMinMaxIndex = m_iRowsWritten * m_tSchema.GetStride ();

	const CVexIndexSettings & tDst = m_tDst.GetSettings ();
	const CVexIndexSettings & tSrc = m_tSrc.GetSettings ();
	// A copy, since ForgetPairs must not change the settings of the index itself.
	CVexIndexSettings tSettings = m_tSettingsIndex.GetSettings ();
	// phrases would ask for pairs that some documents lack, or trust those of words that lie apart
	if ( tDst.m_eBigramIndex != tSrc.m_eBigramIndex || !( tDst.m_sBigramFreqWords == tSrc.m_sBigramFreqWords ) ||
		 vexHasGaps ( tDst, m_tDst.GetTokenizer ()->GetSettings () ) !=
			 vexHasGaps ( tSrc, m_tSrc.GetTokenizer ()->GetSettings () ) )
		tSettings.ForgetPairs ();
	// Takes pointers, so tSettings has to outlive the write. Schema, tokenizer, dictionary and
	// filter come from the same index as the settings, so that they fit together in the header.
	WriteHeader_t tWrite;
	tWrite.m_pSettings = &tSettings;
	tWrite.m_pSchema = &m_tSettingsIndex.GetMatchSchema ();
	tWrite.m_pTokenizer = m_tSettingsIndex.GetTokenizer ();
	tWrite.m_pDict = m_tSettingsIndex.GetDictionary ();
	tWrite.m_pFieldFilter = m_tSettingsIndex.GetFieldFilter ();
	tWrite.m_pFieldLens = m_dFieldLens.Begin ();
	// The set is finished only if the header was written, as && stops at the first failure.
	return IndexWriteHeaderFile ( tBuild, tWrite, Path ( "vex.tmpnew" ), m_sError ) &&
		   vexFinishFileSet ( m_tDst.GetIndexFileName ( "tmp" ), m_sError );
}
