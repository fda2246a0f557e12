#include "rt/live_texts.h"

#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "index/index.h"
#include "plainindex/index_header.h"
#include "plainindex/settings_blocks.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/morphology/lemmatize_word.h"

bool LoadTextProcessing ( CVexReader & tReader, CVexIndex & tIndex, CVexSchema & tSchema, bool bStripPath,
	CVexString & sWarning, CVexString & sError )
{
	const uint32_t uFormat = tReader.GetDword ();
	if ( uFormat < INDEX_MIN_VERSION || uFormat > INDEX_FORMAT_VERSION )
		return vexFail ( sError, "%s is v.%d, binary is v.%d", tReader.GetFilename ().scstr (), int ( uFormat ),
			int ( INDEX_FORMAT_VERSION ) );
	CVexIndexSettings tSettings = tIndex.GetSettings ();
	const uint32_t uOldMask = tSettings.m_uLemmatizeAllMask;
	CVexEmbeddedFiles tEmbeddedFiles;
	CVexTokenizerSettings tTokenizerSettings;
	CVexDictSettings tDictSettings;
	CVexString sNotice;
	ReadSchema ( tReader, tSchema, uFormat, false );
	LoadIndexSettings ( tSettings, tReader, uFormat );
	if ( !LoadTokenizerSettings ( tReader, tTokenizerSettings, tEmbeddedFiles, uFormat, sNotice, sError ) )
		return false;
	LoadDictionarySettings ( tReader, tDictSettings, tEmbeddedFiles, uFormat, sNotice );
	if ( tReader.IsEof () || tReader.IsError () )
		return vexFail ( sError, "%s: unexpected end of file", tReader.GetFilename ().scstr () );
	tSettings.m_uLemmatizeAllMask = vexParseMorphAot ( tDictSettings.m_sMorphology.cstr () );
	if ( tSettings.m_uLemmatizeAllMask != uOldMask )
		vexWarning ( "index '%s': morphology option changed from config has no effect, ignoring", tIndex.GetName () );
	tIndex.Setup ( tSettings );
	if ( bStripPath )
	{
		StripPath ( tTokenizerSettings.m_sExceptions );
		for ( CVexString & sFile : tDictSettings.m_dWordforms )
			StripPath ( sFile );
	}

	CVexRefcountedPtr<IVexTokenizer> pTokenizer (
		IVexTokenizer::Create ( tTokenizerSettings, &tEmbeddedFiles, sError ) );
	if ( !pTokenizer )
		return false;
	CVexString sDictError;
	CVexRefcountedPtr<CVexDict> pDict ( vexCreateDictionaryCRC (
		tDictSettings, &tEmbeddedFiles, pTokenizer.Ptr (), tIndex.GetName (), bStripPath, sDictError ) );
	if ( !pDict )
		return vexFail ( sError, "index '%s': %s", tIndex.GetName (), sDictError.scstr () );
	for ( const CVexString * pText : { &sNotice, &sDictError } )
		if ( !pText->IsEmpty () )
			sWarning = *pText;
	tIndex.SetDictionary ( pDict.Ptr () );
	pTokenizer = IVexTokenizer::CreateMultiformFilter ( pTokenizer.Ptr (), pDict->GetMultiWordforms () );
	tIndex.SetTokenizer ( pTokenizer.Ptr () );
	return true;
}

bool LoadFieldFilter ( CVexReader & tReader, CVexIndex & tIndex, CVexString & sWarning, CVexString & sError )
{
	CVexFieldFilterSettings tSettings;
	LoadFieldFilterSettings ( tReader, tSettings );
	CVexRefcountedPtr<IVexFieldFilter> pFilter;
	if ( !tSettings.m_dRegexps.IsEmpty () )
		pFilter = vexCreateRegexpFilter ( tSettings, sWarning );
	if ( !vexSpawnRLPFilter (
			 pFilter, tIndex.GetSettings (), tIndex.GetTokenizer ()->GetSettings (), tIndex.GetName (), sError ) )
		return false;
	tIndex.SetFieldFilter ( pFilter.Ptr () );
	return true;
}

void SetupBigramWords ( CVexIndexSettings & tSettings, IVexTokenizer & tTokenizer )
{
	tSettings.m_dBigramFreqWords.Reset ();
	if ( tSettings.m_eBigramIndex != VEX_BIGRAM_FIRSTFREQ && tSettings.m_eBigramIndex != VEX_BIGRAM_BOTHFREQ )
		return;
	const CVexString & sWords = tSettings.m_sBigramFreqWords;
	tTokenizer.SetBuffer ( reinterpret_cast<const uint8_t *> ( sWords.scstr () ), sWords.Length () );
	while ( const uint8_t * sToken = tTokenizer.GetToken () )
		tSettings.m_dBigramFreqWords.Add ( reinterpret_cast<const char *> ( sToken ) );
	tSettings.m_dBigramFreqWords.Sort ();
}

CVexRefcountedPtr<IVexTokenizer> CreateIndexingTokenizer ( const CVexIndex & tIndex )
{
	const CVexIndexSettings & tSettings = tIndex.GetSettings ();
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tIndex.GetTokenizer ()->Clone ( VEX_CLONE_INDEX ) );
	if ( tSettings.m_eBigramIndex == VEX_BIGRAM_NONE )
		return pTokenizer;
	CVexString sError;
	if ( IVexTokenizer * pFilter = IVexTokenizer::CreateBigramFilter (
			 pTokenizer.Ptr (), tSettings.m_eBigramIndex, tSettings.m_sBigramFreqWords, sError ) )
		pTokenizer = pFilter;
	if ( !sError.IsEmpty () )
		vexWarning ( "index '%s': %s", tIndex.GetName (), sError.scstr () );
	return pTokenizer;
}
