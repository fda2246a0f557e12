/*
 * Holds what all kinds of index share: the set-up objects, defaults for calls that not every kind
 * supports, and the completion of an index from its configuration section. vexFixupIndexSettings()
 * goes from the tokenizer to the dictionary, the query tokenizers, the markup settings, the field
 * filter and the exact forms, and then lets the write-ahead log catch up. Later steps read what
 * earlier ones have set, so their order matters.
 */
#include "index/index.h"

#include "base/file.h"
#include "base/log.h"
#include "index/binlog.h"
#include "index/query.h"
#include "index/query_result.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/text_chain.h"
#include "text/tokenizer.h"

// One counter for all indexes of the process, so two indexes with the same name still differ for
// the query cache.
CVexAtomic_T<int64_t> CVexIndex::m_tIdGenerator;

CVexIndex::CVexIndex ( const char * sIndexName, const char * sFilename )
	: m_iIndexId ( m_tIdGenerator.Inc () ), m_tSchema ( sFilename ), m_sIndexName ( sIndexName ),
	  m_sFilename ( sFilename )
{
}

CVexIndex::~CVexIndex ()
{
	QcacheDeleteIndex ( m_iIndexId );
}

// The new reference is taken before the old one is dropped, so the tokenizer that the index
// already holds may be passed as well.
void CVexIndex::SetTokenizer ( IVexTokenizer * pTokenizer )
{
	m_pTokenizer = CVexRefcountedPtr<IVexTokenizer>::Share ( pTokenizer );
}

void CVexIndex::SetDictionary ( CVexDict * pDict )
{
	m_pDict = CVexRefcountedPtr<CVexDict>::Share ( pDict );
}

void CVexIndex::SetFieldFilter ( IVexFieldFilter * pFilter )
{
	m_pFieldFilter = CVexRefcountedPtr<IVexFieldFilter>::Share ( pFilter );
}

// Tokenizers, dictionary and filter are shared, not cloned. The id, the base path, the cache sizes
// and the in-place settings stay those of this index.
void CVexIndex::ShareSetup ( const CVexIndex & tIndex )
{
	m_iExpandKeywords = tIndex.m_iExpandKeywords;
	m_iExpansionLimit = tIndex.m_iExpansionLimit;
	m_tSchema = tIndex.m_tSchema;
	m_tSettings = tIndex.m_tSettings;
	m_bStripperInited = tIndex.m_bStripperInited;
	m_pFieldFilter = tIndex.m_pFieldFilter;
	m_pTokenizer = tIndex.m_pTokenizer;
	m_pQueryTokenizer = tIndex.m_pQueryTokenizer;
	m_pQueryTokenizerJson = tIndex.m_pQueryTokenizerJson;
	m_pDict = tIndex.m_pDict;
	m_sIndexName = tIndex.m_sIndexName;
	m_sGlobalIDFPath = tIndex.m_sGlobalIDFPath;
}

// Needs the indexing tokenizer. Each kind of query gets its own clone, since the two are set up
// differently. If sentences can't be enabled, that is only a warning.
void CVexIndex::SetupQueryTokenizer ()
{
	for ( bool bJson : { false, true } )
	{
		CVexRefcountedPtr<IVexTokenizer> & pTokenizer = bJson ? m_pQueryTokenizerJson : m_pQueryTokenizer;
		pTokenizer = m_pTokenizer->Clone ( VEX_CLONE_QUERY );
		CVexString sError;
		if ( m_tSettings.m_bIndexSp && !pTokenizer->EnableSentenceIndexing ( sError ) )
			vexWarning ( "index '%s': %s", GetName (), sError.scstr () );
		vexSetupQueryTokenizer ( pTokenizer.Ptr (), IsStarDict (), m_tSettings.m_bIndexExactWords, bJson );
	}
}

void CVexIndex::SetCacheSize ( int iMaxCachedDocs, int iMaxCachedHits )
{
	m_iMaxCachedDocs = iMaxCachedDocs;
	m_iMaxCachedHits = iMaxCachedHits;
}

void CVexIndex::Setup ( const CVexIndexSettings & tSettings )
{
	// Settings given here count as complete, so vexFixupIndexSettings() will not read the markup
	// options from the configuration afterwards.
	m_bStripperInited = true;
	m_tSettings = tSettings;
}

// Has to follow Setup(), which overwrites all settings. With a keywords dictionary, a minimum
// infix length of 3 gives a minimum prefix length of 1; with other dictionaries it stays 0.
void CVexIndex::PostSetup ()
{
	if ( m_pDict && m_pDict->GetSettings ().m_bKeywordsDict )
		vexSettleSubstrings ( m_tSettings );
}

void CVexIndex::SetInplaceSettings ( int iHitGap, int iDocinfoGap, float fRelocFactor, float fWriteFactor )
{
	m_bInplaceSettings = true;
	m_iHitGap = iHitGap;
	m_iDocinfoGap = iDocinfoGap;
	m_fRelocFactor = fRelocFactor;
	m_fWriteFactor = fWriteFactor;
}

bool CVexIndex::CheckLoaded ( CVexString & sError ) const
{
	return IsLoaded () || vexFail ( sError, "index '%s' is not loaded", GetName () );
}

int64_t CVexIndex::CopySchema ( RowsOf_e, CVexSchema & tCopy ) const
{
	tCopy = GetMatchSchema ();
	return 0;
}

// Success here does not mean that there are ids: the list is null with a count of 0, which
// delete[] accepts.
bool CVexIndex::BuildDocList ( uint64_t ** ppDocList, int64_t * pCount, CVexString * ) const
{
	*ppDocList = nullptr;
	*pCount = 0;
	return true;
}

bool CVexIndex::ReplaceKillList ( const uint64_t *, int )
{
	return true;
}

// Runs the queries one by one, and a failure does not stop the rest. If the second of three fails,
// the result is true and only that one gets -1, so callers must look at each multiplier.
bool CVexIndex::MultiQueryEx ( int iQueries, const CVexQuery * pQueries, CVexQueryResult ** ppResults,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	bool bAny = false;
	for ( int i = 0; i < iQueries; i++ )
	{
		const bool bFound = MultiQuery ( pQueries + i, ppResults[i], 1, ppSorters + i, tArgs );
		if ( !bFound )
			ppResults[i]->m_iMultiplier = -1;
		bAny |= bFound;
	}
	return bAny;
}

void CVexIndex::GetFieldFilterSettings ( CVexFieldFilterSettings & tSettings )
{
	if ( m_pFieldFilter )
		m_pFieldFilter->GetSettings ( tSettings );
}

bool HasMvaUpdated ( const CVexString & sPath )
{
	return !IsMissing ( vexFormat ( "%s.mvp", sPath.cstr () ) );
}

static bool FixupTokenizerAndDictionary (
	CVexIndex * pIndex, const CVexConfigSection & hIndex, CVexString & sError, bool bStripPath )
{
	// Remembered now, because by the time the multiform filter is due the index has a tokenizer in
	// either case.
	const bool bNewTokenizer = !pIndex->GetTokenizer ();
	if ( bNewTokenizer )
	{
		CVexTokenizerSettings tSettings;
		vexConfTokenizer ( hIndex, tSettings );
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
		if ( !pTokenizer )
			return false;
		pIndex->SetTokenizer ( pTokenizer.Ptr () );
	}
	if ( !pIndex->GetDictionary () )
	{
		CVexDictSettings tSettings;
		vexConfDictionary ( hIndex, tSettings );
		// A dictionary may be created and still leave a message. Clearing the text before keeps an
		// old message out of the warning, and clearing it after success keeps the caller from
		// reading a warning as a failure.
		sError = nullptr;
		CVexRefcountedPtr<CVexDict> pDict ( vexCreateDictionaryCRC (
			tSettings, nullptr, pIndex->GetTokenizer (), pIndex->GetName (), bStripPath, sError ) );
		if ( !sError.IsEmpty () )
			vexWarning ( "index '%s': %s", pIndex->GetName (), sError.cstr () );
		if ( !pDict )
			return false;
		sError = nullptr;
		pIndex->SetDictionary ( pDict.Ptr () );
	}
	// The filter needs the multiple-word forms of the dictionary, which in turn needs a tokenizer:
	// hence the second step. The query tokenizers are cloned after it, so they include the filter.
	if ( bNewTokenizer )
	{
		CVexRefcountedPtr<IVexTokenizer> pFilter ( IVexTokenizer::CreateMultiformFilter (
			pIndex->GetTokenizer (), pIndex->GetDictionary ()->GetMultiWordforms () ) );
		pIndex->SetTokenizer ( pFilter.Ptr () );
	}
	pIndex->SetupQueryTokenizer ();
	return true;
}

// Problems only give a warning, and the index may end up without a filter. Reads the settings of
// the index and its tokenizer, so both must be in place.
static void FixupFieldFilter ( CVexIndex * pIndex, const CVexConfigSection & hIndex )
{
	CVexFieldFilterSettings tSettings;
	CVexRefcountedPtr<IVexFieldFilter> pFilter;
	CVexString sError;
	if ( vexConfFieldFilter ( hIndex, tSettings, sError ) )
		pFilter = vexCreateRegexpFilter ( tSettings, sError );
	vexSpawnRLPFilter (
		pFilter, pIndex->GetSettings (), pIndex->GetTokenizer ()->GetSettings (), pIndex->GetName (), sError );
	if ( !sError.IsEmpty () )
		vexWarning ( "index '%s': %s", pIndex->GetName (), sError.cstr () );
	pIndex->SetFieldFilter ( pFilter.Ptr () );
}

bool vexFixupIndexSettings (
	CVexIndex * pIndex, const CVexConfigSection & hIndex, CVexString & sError, bool bStripPath )
{
	if ( !FixupTokenizerAndDictionary ( pIndex, hIndex, sError, bStripPath ) )
		return false;

	CVexIndexSettings tSettings = pIndex->GetSettings ();
	if ( !pIndex->IsStripperInited () )
	{
		// Without html_strip the other two markup options are ignored, but zones are read in any
		// case.
		if ( hIndex.Exists ( "html_strip" ) )
		{
			tSettings.m_bHtmlStrip = hIndex.GetInt ( "html_strip" ) != 0;
			tSettings.m_sHtmlIndexAttrs = hIndex.GetStr ( "html_index_attrs" );
			tSettings.m_sHtmlRemoveElements = hIndex.GetStr ( "html_remove_elements" );
		}
		tSettings.m_sIndexZones = hIndex.GetStr ( "index_zones" );
		pIndex->Setup ( tSettings );
	}

	if ( !pIndex->GetFieldFilter () )
		FixupFieldFilter ( pIndex, hIndex );

	const bool bExact = vexHasExactWords ( tSettings, *pIndex->GetDictionary (), true );
	// the documents of a plain index are as its header says
	const bool bMayGetThem = pIndex->IsRT () || pIndex->IsPQ ();
	// Switching off is open to every kind, switching on only to those that still take documents.
	// If exact forms are called for and the setting is 0, a plain index keeps 0 and a live one
	// gets 1.
	if ( bExact != tSettings.m_bIndexExactWords && ( bMayGetThem || !bExact ) )
	{
		tSettings.m_bIndexExactWords = bExact;
		pIndex->Setup ( tSettings );
		vexWarn ( bExact ? "dict=keywords and prefixes and morphology enabled, forcing index_exact_words=1"
						 : "no morphology, index_exact_words=1 has no effect, ignoring" );
	}
	// Only after the last Setup(), which would undo what this settles.
	pIndex->PostSetup ();
	return !g_pBinlog || g_pBinlog->CatchUp ( *pIndex, sError );
}
