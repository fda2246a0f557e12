#include "text/dictionary/dictionary.h"

#include "text/dictionary/crc_dictionary.h"
#include "text/dictionary/keywords_dictionary.h"

/// Morphology comes first: the ids of stopwords are made through it.
static CVexDict * SetupDictionary ( CVexTemplateDictTraits * pNew, const CVexDictSettings & tSettings,
	const CVexEmbeddedFiles * pFiles, const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile,
	CVexString & sError )
{
	CVexRefcountedPtr<CVexDict> pDict ( pNew );
	pDict->Setup ( tSettings );
	if ( pDict->SetMorphology ( tSettings.m_sMorphology.cstr (), sError ) == VEX_MORPH_ERROR )
		return nullptr;
	if ( pFiles && pFiles->m_bEmbeddedStopwords )
	{
		pDict->LoadStopwords ( pFiles->m_dStopwords );
		pNew->SetStopwordFiles ( pFiles->m_dStopwordFiles );
	}
	else
		pDict->LoadStopwords ( tSettings.m_sStopwords.cstr (), pTokenizer, bStripFile );
	pDict->LoadWordforms (
		tSettings.m_dWordforms, pFiles && pFiles->m_bEmbeddedWordforms ? pFiles : nullptr, pTokenizer, sIndex );
	return pDict.Leak ();
}

CVexDict * vexCreateDictionaryCRC ( const CVexDictSettings & tSettings, const CVexEmbeddedFiles * pFiles,
	const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile, CVexString & sError )
{
	return SetupDictionary ( new CVexDictCRC, tSettings, pFiles, pTokenizer, sIndex, bStripFile, sError );
}

CVexDict * vexCreateDictionaryKeywords ( const CVexDictSettings & tSettings, const CVexEmbeddedFiles * pFiles,
	const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile, CVexString & sError )
{
	return SetupDictionary ( new CVexDictKeywords, tSettings, pFiles, pTokenizer, sIndex, bStripFile, sError );
}

CVexDict * vexCreateDictionaryTemplate ( const CVexDictSettings & tSettings, const CVexEmbeddedFiles * pFiles,
	const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile, CVexString & sError )
{
	return SetupDictionary ( new CVexDictTemplate, tSettings, pFiles, pTokenizer, sIndex, bStripFile, sError );
}

CVexDict * GetStatelessDict ( CVexDict * pDict )
{
	if ( !pDict )
		return nullptr;
	if ( pDict->HasState () )
		return pDict->Clone ();
	pDict->AddRef ();
	return pDict;
}
