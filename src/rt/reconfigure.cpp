/*
 * Tells whether new text settings would change what an index does with its documents, and builds
 * the tokenizer, dictionary and field filter for them. The settings are first settled against the
 * new dictionary, then compared with those in use, partly part by part and partly through one
 * hash. The parts depend on each other in turn: the dictionary is created with the tokenizer,
 * whose multiform filter then needs the dictionary's wordforms.
 */
#include "rt/reconfigure.h"

#include "base/checksum.h"
#include "base/log.h"
#include "rt/same_words.h"
#include "rt/string_vector_source.h"
#include "text/morphology/lemmatize_word.h"
#include "text/text_chain.h"

// Each value is hashed with the result so far as its seed, so the order of the calls counts as
// much as the values. A setting left out here must be compared on its own in CreateReconfigure, or
// a change of it alone passes for no change.
uint64_t vexGetSettingsFNV ( const CVexIndexSettings & tSettings )
{
	// One bit for each switch: HTML stripping with field lengths gives 2 | 8 = 10.
	const uint32_t uFlags = ( tSettings.m_bHtmlStrip ? 2 : 0 ) | ( tSettings.m_bIndexExactWords ? 4 : 0 ) |
							( tSettings.m_bIndexFieldLengths ? 8 : 0 ) | ( tSettings.m_bIndexSp ? 16 : 0 );
	uint64_t uHash = 0; // peers compare hashes that begin so
	auto fnNumber = [&] ( uint32_t uValue ) { uHash = vexFNV64 ( &uValue, sizeof ( uValue ), uHash ); };
	auto fnText = [&] ( const CVexString & sText ) { uHash = vexFNV64cont ( sText.cstr (), uHash ); };
	fnNumber ( uFlags );
	fnNumber ( tSettings.m_eHitFormat );
	fnText ( tSettings.m_sHtmlIndexAttrs );
	fnText ( tSettings.m_sHtmlRemoveElements );
	fnText ( tSettings.m_sIndexZones );
	fnNumber ( tSettings.m_eHitless );
	fnText ( tSettings.m_sHitlessFiles );
	fnNumber ( tSettings.m_eBigramIndex );
	fnText ( tSettings.m_sBigramFreqWords );
	fnNumber ( tSettings.m_uLemmatizeAllMask );
	fnNumber ( tSettings.m_eRlpMode );
	fnText ( tSettings.m_sRlpContext );
	fnText ( tSettings.m_sIndexTokenFilter );
	fnNumber ( uint32_t ( tSettings.m_iMinPrefixLen ) );
	fnNumber ( uint32_t ( tSettings.m_iMinInfixLen ) );
	fnNumber ( uint32_t ( tSettings.m_iMaxSubstringLen ) );
	fnNumber ( uint32_t ( tSettings.m_iPhraseBoundaryStep ) );
	fnNumber ( uint32_t ( tSettings.m_iOvershortStep ) );
	fnNumber ( uint32_t ( tSettings.m_iStopwordStep ) );
	return uHash;
}

void SettleSettings ( const CVexDict & tDict, CVexIndexSettings & tSettings )
{
	const CVexDictSettings & tDictSettings = tDict.GetSettings ();
	tSettings.m_bIndexExactWords = vexHasExactWords ( tSettings, tDict, true );
	if ( tDictSettings.m_bKeywordsDict )
		vexSettleSubstrings ( tSettings );
	// Replaces whatever mask the caller had: the morphology of the dictionary alone decides it.
	tSettings.m_uLemmatizeAllMask = vexParseMorphAot ( tDictSettings.m_sMorphology.cstr () );
}

bool CreateReconfigure ( const CVexIndex & tIndex, const CVexReconfigureSettings & tSettings,
	CVexReconfigureSetup & tSetup, CVexString & sError, bool bSameSchema )
{
	auto fnFail = [&] ( const char * sPart )
	{
		// The copy is needed because vexFail writes its message into the string that holds the
		// reason.
		const CVexString sReason = sError;
		vexFail ( sError, "'%s' failed to create %s, error '%s'", tIndex.GetName (), sPart, sReason.scstr () );
		// True stands for "nothing to apply"; the text in sError sets a failure apart from equal
		// settings.
		return true;
	};
	sError = nullptr;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tSettings.m_tTokenizer, nullptr, sError ) );
	if ( !pTokenizer )
		return fnFail ( "tokenizer" );
	CVexRefcountedPtr<CVexDict> pDict (
		vexCreateDictionaryCRC ( tSettings.m_tDict, nullptr, pTokenizer.Ptr (), tIndex.GetName (), false, sError ) );
	if ( !pDict )
		return fnFail ( "dictionary" );
	if ( !sError.IsEmpty () ) // as an unknown stemmer, which is skipped
		vexWarning ( "index '%s': %s", tIndex.GetName (), sError.scstr () );
	// A warning left here would look like a failure to a caller that gets true.
	sError = nullptr;
	pTokenizer = IVexTokenizer::CreateMultiformFilter ( pTokenizer.Ptr (), pDict->GetMultiWordforms () );
	CVexIndexSettings tNew = tSettings.m_tIndex;
	SettleSettings ( *pDict, tNew ); // otherwise the same ones would differ

	const bool bSameFilter = SameWords ( tIndex.GetFieldFilter (), tSettings.m_tFieldFilter );
	CVexRefcountedPtr<IVexFieldFilter> pFilter = CVexRefcountedPtr<IVexFieldFilter>::Share ( tIndex.GetFieldFilter () );
	if ( !bSameFilter )
	{
		// Without regular expressions it stays null, which takes the old filter away.
		pFilter = nullptr;
		if ( !tSettings.m_tFieldFilter.m_dRegexps.IsEmpty () )
		{
			CVexString sFilterError;
			pFilter = vexCreateRegexpFilter ( tSettings.m_tFieldFilter, sFilterError );
			// The message decides here, not the pointer, since null is also a valid result above.
			if ( !sFilterError.IsEmpty () )
			{
				sError = sFilterError;
				return fnFail ( "field filter" );
			}
		}
	}
	// Filled before the last checks, as the trial source below is made from it. So it may hold new
	// parts even when the result is true; the schema is left as it came.
	tSetup.m_tSettings = tNew;
	tSetup.m_pTokenizer = pTokenizer;
	tSetup.m_pDict = pDict;
	tSetup.m_pFieldFilter = pFilter;
	// what can't be read from a section shows here; every document would be refused
	if ( !vexCreateTextSource ( tSetup, "", sError ) )
		return true;
	// wordforms that were read anew may differ from those that the index has from its ".meta": it takes them
	return bSameSchema && bSameFilter && SameWords ( *pTokenizer, *tIndex.GetTokenizer () ) &&
		   pTokenizer->GetSettingsFNV () == tIndex.GetTokenizer ()->GetSettingsFNV () &&
		   SameWords ( *pDict, *tIndex.GetDictionary () ) &&
		   tNew.m_iEmbeddedLimit == tIndex.GetSettings ().m_iEmbeddedLimit && // the hash lacks it
		   vexGetSettingsFNV ( tNew ) == vexGetSettingsFNV ( tIndex.GetSettings () );
}
