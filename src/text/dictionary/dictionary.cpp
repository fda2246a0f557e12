/*
 * Creates dictionaries and hands them out with one reference each. The three factories differ only
 * in the class they allocate; a shared set-up then applies settings, morphology, stopwords and
 * wordforms in that order. Existing dictionaries can be cloned into either kind, or lent to a
 * query.
 */
#include "text/dictionary/dictionary.h"

#include "text/dictionary/crc_dictionary.h"
#include "text/dictionary/keywords_dictionary.h"

#include <algorithm>

static vex::Vector_T<CVexSavedFile> GetStopwordInfos (
	const CVexEmbeddedFiles & tHeader, const vex::Vector_T<CVexSavedFile> & dRead )
{
	vex::Vector_T<CVexSavedFile> dInfos = dRead; // one for each name of the setting, as in the header
	// Stops at the shorter list: with three files read and two in the header, the third keeps the
	// info that was just read.
	for ( int64_t i = 0; i < std::min ( dInfos.GetLength (), tHeader.m_dStopwordFiles.GetLength () ); i++ )
		dInfos[i] = tHeader.GetInfo ( tHeader.m_dStopwordFiles[i], dRead[i] );
	return dInfos;
}

/// Morphology comes first: the ids of stopwords are made through it.
static CVexDict * SetupDictionary ( CVexTemplateDictTraits * pNew, const CVexDictSettings & tSettings,
	const CVexEmbeddedFiles * pFiles, const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile,
	CVexString & sError )
{
	// Owns the new object from here on, so the early return frees it. Leak at the end passes that
	// reference to the caller. A morphology warning does not stop the set-up.
	CVexRefcountedPtr<CVexDict> pDict ( pNew );
	pDict->Setup ( tSettings );
	if ( pDict->SetMorphology ( tSettings.m_sMorphology.cstr (), sError ) == VEX_MORPH_ERROR )
		return nullptr;
	// Embedded stopwords are ready-made ids and need neither files nor tokenizer. Otherwise the
	// files are read, and a header that is present then supplies the file infos.
	if ( pFiles && pFiles->m_bEmbeddedStopwords )
	{
		pDict->LoadStopwords ( pFiles->m_dStopwords );
		pNew->SetStopwordFiles ( pFiles->m_dStopwordFiles );
	}
	else
	{
		pDict->LoadStopwords ( tSettings.m_sStopwords.cstr (), pTokenizer, bStripFile );
		if ( pFiles )
			pNew->SetStopwordFiles ( GetStopwordInfos ( *pFiles, pDict->GetStopwordsFileInfos () ) );
	}
	pDict->LoadWordforms ( tSettings.m_dWordforms, pFiles, pTokenizer, sIndex );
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

CVexDict * vexCloneDictionary ( const CVexDict & tDict, bool bKeywords )
{
	// Valid only for dictionaries derived from CVexTemplateDictTraits, as those created here are;
	// the cast checks nothing at run time.
	const auto & tOld = static_cast<const CVexTemplateDictTraits &> ( tDict );
	return bKeywords ? tOld.CloneBase ( new CVexDictKeywords ) : tOld.CloneBase ( new CVexDictCRC );
}

CVexDict * GetStatelessDict ( CVexDict * pDict )
{
	if ( !pDict )
		return nullptr;
	// A dictionary with state is cloned, so that queries do not disturb each other; one without is
	// shared with an added reference. The caller releases the result in both cases.
	if ( pDict->HasState () )
		return pDict->Clone ();
	pDict->AddRef ();
	return pDict;
}
