/*
 * Loads a dictionary's wordforms, writes them out, hashes the settings that shape its words and
 * hands its parts to clones. Loading goes through vexGetWordforms(), which may return rules that
 * another dictionary has read, and a hash of stopwords, stemming settings and morphology is part
 * of that search. Those have to be set before LoadWordforms(), because the rules are read with
 * them.
 */
#include "text/dictionary/template_dictionary.h"

#include "base/checksum.h"
#include "base/log.h"
#include "base/writer.h"

bool CVexTemplateDictTraits::LoadWordforms ( const vex::Vector_T<CVexString> & dFiles,
	const CVexEmbeddedFiles * pHeader, const IVexTokenizer * pTokenizer, const char * sIndex )
{
	const bool bEmbedded = pHeader && pHeader->m_bEmbeddedWordforms;
	vex::Vector_T<CVexSavedFile> dFound;
	m_dWFFileInfos.Reset ();
	if ( bEmbedded )
		dFound = m_dWFFileInfos = pHeader->m_dWordformFiles;
	for ( int64_t i = 0; i < dFiles.GetLength () && !bEmbedded; i++ )
	{
		if ( dFiles[i].IsEmpty () )
			continue;
		CVexSavedFile tFile;
		if ( FillSavedFileInfo ( tFile, dFiles[i] ) )
			dFound.Add ( tFile );
		else
		{
			vexWarning ( "index '%s': wordforms file '%s' not found", sIndex, dFiles[i].cstr () );
			tFile = CVexSavedFile ();
		}
		// The position i counts empty names too, since dFiles and the header's list are matched by
		// position. Without a header entry, a file that was not found is left out: its cleared
		// info has no change time.
		if ( pHeader && i < pHeader->m_dWordformFiles.GetLength () )
			m_dWFFileInfos.Add ( pHeader->GetInfo ( pHeader->m_dWordformFiles[i], tFile ) );
		else if ( tFile.m_iCTime )
			m_dWFFileInfos.Add ( tFile );
	}
	if ( dFound.IsEmpty () )
		return false;

	m_pWordforms = vexGetWordforms ( dFound, bEmbedded ? &pHeader->m_dWordforms : nullptr, pTokenizer, *this,
		GetWordRulesFNV ( VEX_FNV64_SEED ), sIndex );
	for ( CVexSavedFile & tFile : m_dWFFileInfos )
		tFile.m_bLost |= pHeader && !m_pWordforms; // a file that could not be read
	if ( m_pWordforms && m_pWordforms->m_bHavePostMorphNF && m_dMorph.IsEmpty () )
		vexWarning (
			"index '%s': wordforms contain post-morphology normal forms, but no morphology was specified", sIndex );
	return m_pWordforms != nullptr;
}

void CVexTemplateDictTraits::WriteWordforms ( CVexWriter & tWriter ) const
{
	if ( m_pWordforms )
		m_pWordforms->Write ( tWriter );
	else
		tWriter.PutDword ( 0 );
}

uint64_t CVexTemplateDictTraits::GetWordRulesFNV ( uint64_t uHash ) const
{
	if ( m_pStopwords )
		uHash = vexFNV64 ( m_pStopwords->Begin (), m_pStopwords->GetLengthBytes (), uHash );
	uHash = vexFNV64 ( &m_tSettings.m_iMinStemmingLen, sizeof ( int ), uHash );
	// Keywords together with unstemmed stopwords give 1 | 4 = 5.
	uint32_t uFlags = ( m_tSettings.m_bKeywordsDict ? 1 : 0 ) | ( m_tSettings.m_bStopwordsUnstemmed ? 4 : 0 );
	uHash = vexFNV64 ( &uFlags, sizeof ( uFlags ), uHash );
	return vexFNV64 ( m_dMorph.Begin (), m_dMorph.GetLengthBytes (), uHash );
}

// The seed is a memory address, so the result has a meaning only within one run and must not be
// stored.
uint64_t CVexTemplateDictTraits::GetSettingsFNV () const
{
	// dictionaries that share their wordforms share the address
	return GetWordRulesFNV ( uint64_t ( reinterpret_cast<uintptr_t> ( m_pWordforms.get () ) ) );
}

CVexDict * CVexTemplateDictTraits::CloneBase ( CVexTemplateDictTraits * pDict ) const
{
	pDict->m_tSettings = m_tSettings;
	// Clones share stopwords and wordforms by pointer. Both are const, so loading others later
	// replaces the pointer here and leaves the clones as they are.
	pDict->m_pStopwords = m_pStopwords;
	pDict->m_dSWFileInfos = m_dSWFileInfos;
	pDict->m_dWFFileInfos = m_dWFFileInfos;
	pDict->m_pWordforms = m_pWordforms;
	pDict->m_dMorph = m_dMorph;
	pDict->m_sMorphFingerprint = m_sMorphFingerprint;
	return pDict;
}
