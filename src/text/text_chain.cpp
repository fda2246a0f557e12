/*
 * Builds from an index's configuration what its text passes through: tokenizer, dictionary, token
 * filters and field filter. Each token filter wraps the tokenizer before it and takes its place in
 * m_pTokenizer, so the order of the calls in the constructor is the order of the chain. Settings
 * that cannot work end in vexDie, and the steps behind rely on it not to return; lesser trouble is
 * only a warning.
 */
#include "text/text_chain.h"

#include "base/log.h"
#include "text/lemmatizer_filter.h"

// Without morphology, exact words need both the setting and a file of wordforms. With it, the
// setting is enough, and a keywords dictionary with prefixes or infixes needs none:
// min_prefix_len=3 gives true there, but false with a CRC dictionary. Fields that skip morphology
// count only if bLive is set.
bool vexHasExactWords ( const CVexIndexSettings & tSettings, const CVexDict & tDict, bool bLive )
{
	if ( !tDict.HasMorphology () )
		return tSettings.m_bIndexExactWords && !tDict.GetWordformsFileInfos ().IsEmpty ();
	const CVexDictSettings & tDictSettings = tDict.GetSettings ();
	const bool bSkips = bLive && !tDictSettings.m_sMorphologySkipFields.IsEmpty ();
	return tSettings.m_bIndexExactWords ||
		   ( tDictSettings.m_bKeywordsDict && ( tSettings.m_iMinPrefixLen || tSettings.m_iMinInfixLen || bSkips ) );
}

TextChain_t::TextChain_t ( const CVexConfigSection & hIndex, const char * sIndexName, bool bDict )
{
	CVexString sError;
	if ( !vexConfIndex ( hIndex, m_tSettings, sError ) )
		vexDie ( "index '%s': %s", sIndexName, sError.cstr () );
	CVexDictSettings tDictSettings;
	vexConfDictionary ( hIndex, tDictSettings );
	CreateTokenizer ( hIndex, sIndexName );
	// Without a dictionary the tokenizer stays bare: even the plugin is added only in
	// CreateDictionary.
	if ( bDict )
	{
		CreateDictionary ( tDictSettings, sIndexName );
		// Needs the dictionary for its morphology and wordforms, and must come before
		// CreateFilters, which hands the settled value to the lemmatizer.
		SettleExactWords ( sIndexName );
		CreateFilters ( sIndexName );
	}
	// Called on the outermost filter, so it has to wait until the chain is complete.
	EnableMarks ( hIndex, sIndexName );
	CreateFieldFilter ( hIndex, sIndexName );
	CheckHtmlStrip ( hIndex, sIndexName );
}

void TextChain_t::CreateTokenizer ( const CVexConfigSection & hIndex, const char * sIndexName )
{
	CVexString sError;
	CVexTokenizerSettings tSettings;
	vexConfTokenizer ( hIndex, tSettings );
	m_pTokenizer = IVexTokenizer::Create ( tSettings, nullptr, sError );
	if ( !m_pTokenizer )
		vexDie ( "index '%s': %s", sIndexName, sError.cstr () );
}

void TextChain_t::CreateDictionary ( const CVexDictSettings & tSettings, const char * sIndexName )
{
	CVexString sError;
	if ( !m_tSettings.m_sIndexTokenFilter.IsEmpty () )
	{
		// Comes before the dictionary, which is given this tokenizer and so gets words as the
		// plugin leaves them.
		m_pTokenizer =
			IVexTokenizer::CreatePluginFilter ( m_pTokenizer.Ptr (), m_tSettings.m_sIndexTokenFilter, sError );
		if ( !m_pTokenizer )
			vexDie ( "index '%s': %s", sIndexName, sError.cstr () );
	}
	const auto fnCreate = tSettings.m_bKeywordsDict ? vexCreateDictionaryKeywords : vexCreateDictionaryCRC;
	m_pDict = fnCreate ( tSettings, nullptr, m_pTokenizer.Ptr (), sIndexName, false, sError );
	if ( !m_pDict )
		vexDie ( "index '%s': %s", sIndexName, sError.cstr () );
	// A dictionary can be created and still have something to report.
	if ( !sError.IsEmpty () )
		vexWarn ( "index '%s': %s", sIndexName, sError.cstr () );
}

void TextChain_t::SettleExactWords ( const char * sIndexName )
{
	const bool bExact = vexHasExactWords ( m_tSettings, *m_pDict, false );
	if ( bExact && !m_tSettings.m_bIndexExactWords )
		vexWarn (
			"index '%s': dict=keywords and prefixes and morphology enabled, forcing index_exact_words=1", sIndexName );
	if ( !bExact && m_tSettings.m_bIndexExactWords )
		vexWarn ( "index '%s': no morphology or wordforms, index_exact_words=1 has no effect, ignoring", sIndexName );
	// From here on the setting tells what the index really does, whatever was configured.
	m_tSettings.m_bIndexExactWords = bExact;
}

void TextChain_t::CreateFilters ( const char * sIndexName )
{
	CVexString sError;
	// Multiforms lie inside the bigram filter, so pairs are built from words already replaced. The
	// lemmatizer comes last and sees the results of both.
	m_pTokenizer = IVexTokenizer::CreateMultiformFilter ( m_pTokenizer.Ptr (), m_pDict->GetMultiWordforms () );
	m_pTokenizer = IVexTokenizer::CreateBigramFilter ( m_pTokenizer.Ptr (), m_tSettings, sError );
	if ( !m_pTokenizer )
		vexDie ( "index '%s': %s", sIndexName, sError.cstr () );
	if ( m_tSettings.m_uLemmatizeAllMask )
		m_pTokenizer = vexAotCreateFilter (
			m_pTokenizer.Ptr (), m_pDict.Ptr (), m_tSettings.m_bIndexExactWords, m_tSettings.m_uLemmatizeAllMask );
}

/// Only texts have sentences and zones. In a list of words, "U.S." would lose its last full stop.
void TextChain_t::EnableMarks ( const CVexConfigSection & hIndex, const char * sIndexName )
{
	CVexString sError;
	// The value of index_sp decides, but for index_zones it is enough to be there. What is not
	// configured is not enabled.
	if ( ( hIndex.GetInt ( "index_sp" ) && !m_pTokenizer->EnableSentenceIndexing ( sError ) ) ||
		 ( hIndex.Exists ( "index_zones" ) && !m_pTokenizer->EnableZoneIndexing ( sError ) ) )
		vexDie ( "index '%s': %s", sIndexName, sError.cstr () );
}

void TextChain_t::CreateFieldFilter ( const CVexConfigSection & hIndex, const char * sIndexName )
{
	CVexString sError;
	CVexFieldFilterSettings tSettings;
	// False with an empty sError means that no filter is configured. An error here does not stop
	// the index.
	if ( vexConfFieldFilter ( hIndex, tSettings, sError ) )
		m_pFieldFilter = vexCreateRegexpFilter ( tSettings, sError );
	if ( !sError.IsEmpty () )
		vexWarn ( "index '%s': %s", sIndexName, sError.cstr () );
}

void TextChain_t::CheckHtmlStrip ( const CVexConfigSection & hIndex, const char * sIndexName )
{
	m_bHtmlStrip = hIndex.GetInt ( "html_strip" ) != 0;
	if ( hIndex.Exists ( "html_strip" ) )
		return;
	// Only paragraphs depend on the stripper here, so this is a warning, while zones cannot do
	// without it.
	if ( hIndex.GetInt ( "index_sp" ) )
		vexWarning ( "index '%s': index_sp=1 requires html_strip=1 to index paragraphs", sIndexName );
	if ( hIndex.Exists ( "index_zones" ) )
		vexDie ( "index '%s': index_zones requires html_strip=1", sIndexName );
}
