/*
 * Rebuilds the tokenizer, dictionary and field filter of an index from saved settings and hands
 * them over to it. The tokenizer comes first: the dictionary is made with it, and the field filter
 * is set up from the settings of the tokenizer that the index then holds, so
 * LoadTokenizerAndDictionary has to succeed before LoadFieldFilter or vexHasLostFiles is called.
 * The loaders return false for what stops the load and put mere notices into sWarning.
 */
#include "plainindex/index_texts.h"

#include "base/reader.h"
#include "base/utf8_text.h"
#include "index/index.h"
#include "plainindex/settings_blocks.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"

#include <algorithm>

bool LoadTokenizerAndDictionary ( CVexReader & tReader, uint32_t uVersion, CVexIndex & tIndex, bool bLive,
	bool bStripPath, CVexEmbeddedFiles & tEmbeddedFiles, CVexString & sWarning, CVexString & sError )
{
	tEmbeddedFiles.m_bLive = bLive;
	CVexTokenizerSettings tTokenizerSettings;
	if ( !LoadTokenizerSettings ( tReader, tTokenizerSettings, tEmbeddedFiles, uVersion, sWarning, sError ) )
		return false;
	CVexDictSettings tDictSettings;
	LoadDictionarySettings ( tReader, tDictSettings, tEmbeddedFiles, uVersion, sWarning );
	// No result of LoadDictionarySettings is looked at, so a header cut short shows only in the
	// reader. The test has to come before anything is built from half-read settings.
	if ( tReader.IsEof () || tReader.IsError () )
		return vexFail ( sError, "%s: failed to parse header (unexpected eof)", tReader.GetFilename ().scstr () );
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
	auto fnCreateDict = tDictSettings.m_bKeywordsDict && !bLive ? vexCreateDictionaryKeywords : vexCreateDictionaryCRC;
	CVexString sDictError;
	CVexRefcountedPtr<CVexDict> pDict (
		fnCreateDict ( tDictSettings, &tEmbeddedFiles, pTokenizer.Ptr (), tIndex.GetName (), bStripPath, sDictError ) );
	if ( !pDict )
	{
		sError = bLive ? vexFormat ( "index '%s': %s", tIndex.GetName (), sDictError.scstr () ) : sDictError;
		return false;
	}
	// with an object, the text is only a notice: an error text here would stop a merge
	if ( !sDictError.IsEmpty () )
		sWarning = sDictError;
	// Other lemmatizer data can give other word forms than the indexed ones, yet the index still
	// loads and only a warning is left.
	if ( tDictSettings.m_sMorphFingerprint != pDict->GetMorphDataFingerprint () )
		vexFail ( sWarning, "different lemmatizer dictionaries (index='%s', current='%s')",
			tDictSettings.m_sMorphFingerprint.scstr (), pDict->GetMorphDataFingerprint ().scstr () );

	tIndex.SetDictionary ( pDict.Ptr () );
	// The forms of several words come from the dictionary, which itself needed the plain
	// tokenizer, so the wrapping cannot happen earlier. The index gets the wrapped one.
	pTokenizer = IVexTokenizer::CreateMultiformFilter ( pTokenizer.Ptr (), pDict->GetMultiWordforms () );
	tIndex.SetTokenizer ( pTokenizer.Ptr () );
	return true;
}

bool vexHasLostFiles ( const CVexIndex & tIndex )
{
	const auto fnLost = [] ( const CVexSavedFile & tFile ) { return tFile.m_bLost || tFile.m_bChanged; };
	const CVexDict & tDict = *tIndex.GetDictionary ();
	const auto & dStopwords = tDict.GetStopwordsFileInfos ();
	const auto & dWordforms = tDict.GetWordformsFileInfos ();
	// One lost or changed file is enough; an empty list counts as nothing lost.
	return fnLost ( tIndex.GetTokenizer ()->GetSynFileInfo () ) ||
		   std::any_of ( dStopwords.begin (), dStopwords.end (), fnLost ) ||
		   std::any_of ( dWordforms.begin (), dWordforms.end (), fnLost );
}

bool LoadFieldFilter (
	CVexReader & tReader, CVexIndex & tIndex, bool bLive, CVexString & sWarning, CVexString & sError )
{
	CVexFieldFilterSettings tSettings;
	LoadFieldFilterSettings ( tReader, tSettings );
	CVexRefcountedPtr<IVexFieldFilter> pFilter;
	if ( bLive || !tSettings.m_dRegexps.IsEmpty () )
		pFilter = vexCreateRegexpFilter ( tSettings, sWarning );
	if ( !vexSpawnRLPFilter (
			 pFilter, tIndex.GetSettings (), tIndex.GetTokenizer ()->GetSettings (), tIndex.GetName (), sError ) )
		return false;
	tIndex.SetFieldFilter ( pFilter.Ptr () );
	return true;
}

void SetupBigramWords ( CVexIndexSettings & tSettings, IVexTokenizer & tTokenizer )
{
	// Cleared before the mode is looked at, so that other bigram modes end with an empty list and
	// a second call does not add the words twice.
	tSettings.m_dBigramFreqWords.Reset ();
	if ( tSettings.m_eBigramIndex != VEX_BIGRAM_FIRSTFREQ && tSettings.m_eBigramIndex != VEX_BIGRAM_BOTHFREQ )
		return;
	const CVexString & sWords = tSettings.m_sBigramFreqWords;
	// The tokenizer cuts the list, so the words take the form that it gives to tokens. This
	// replaces its buffer: a text that it was in the middle of is lost.
	tTokenizer.SetBuffer ( reinterpret_cast<const uint8_t *> ( sWords.scstr () ), sWords.Length () );
	while ( const uint8_t * sToken = tTokenizer.GetToken () )
		tSettings.m_dBigramFreqWords.Add ( reinterpret_cast<const char *> ( sToken ) );
	tSettings.m_dBigramFreqWords.Sort ();
}
