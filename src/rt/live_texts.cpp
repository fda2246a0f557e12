/*
 * Sets up an index from the blocks of a file, and makes the tokenizer that cuts the texts of new
 * documents. Loading reads schema, settings, tokenizer and dictionary in the order in which they
 * stand in the file, and hands the settings to the index last. The indexing tokenizer is a clone
 * of the index's own, so the index must have one by then.
 */
#include "rt/live_texts.h"

#include "base/log.h"
#include "base/reader.h"
#include "index/index.h"
#include "plainindex/index_header.h"
#include "plainindex/index_texts.h"
#include "plainindex/settings_blocks.h"
#include "text/dictionary/dictionary.h"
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
	ReadSchema ( tReader, tSchema, uFormat, false );
	LoadIndexSettings ( tSettings, tReader, uFormat );
	CVexEmbeddedFiles tEmbeddedFiles;
	// On failure tSchema is filled already, but Setup has not run.
	if ( !LoadTokenizerAndDictionary ( tReader, uFormat, tIndex, true, bStripPath, tEmbeddedFiles, sWarning, sError ) )
		return false;
	// The mask follows from the dictionary's morphology, so the dictionary must be loaded first.
	// It replaces whatever the settings held.
	tSettings.m_uLemmatizeAllMask = vexParseMorphAot ( tIndex.GetDictionary ()->GetSettings ().m_sMorphology.cstr () );
	if ( tSettings.m_uLemmatizeAllMask != uOldMask )
		vexWarning ( "index '%s': morphology option changed from config has no effect, ignoring", tIndex.GetName () );
	tIndex.Setup ( tSettings );
	return true;
}

CVexRefcountedPtr<IVexTokenizer> CreateIndexingTokenizer ( const CVexIndex & tIndex )
{
	const CVexIndexSettings & tSettings = tIndex.GetSettings ();
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tIndex.GetTokenizer ()->Clone ( VEX_CLONE_INDEX ) );
	if ( tSettings.m_eBigramIndex == VEX_BIGRAM_NONE )
		return pTokenizer;
	CVexString sError;
	// Without a filter the plain clone is returned; an error is only logged.
	if ( IVexTokenizer * pFilter = IVexTokenizer::CreateBigramFilter (
			 pTokenizer.Ptr (), tSettings.m_eBigramIndex, tSettings.m_sBigramFreqWords, sError ) )
		pTokenizer = pFilter;
	if ( !sError.IsEmpty () )
		vexWarning ( "index '%s': %s", tIndex.GetName (), sError.scstr () );
	return pTokenizer;
}
