// What all real dictionaries share: settings, morphology, stopwords and wordforms.

#pragma once

#include "text/dictionary/dictionary.h"
#include "text/dictionary/wordforms.h"

/// Processors of the morphology setting, in stored fingerprints and hashes.
enum Morph_e : int
{
	MORPH_STEM_EN = 0,
	MORPH_STEM_RU = 1,
	MORPH_STEM_CZ = 2,
	MORPH_STEM_AR = 3,
	MORPH_SOUNDEX = 4,
	MORPH_METAPHONE = 5,
	MORPH_LEMMATIZE = 6,	 ///< and the language
	MORPH_LEMMATIZE_ALL = 9, ///< and the language; the lemmatizer's token filter does the work
};

class CVexTemplateDictTraits : public CVexDict
{
public:
	void ApplyStemmers ( uint8_t * pWord ) const override;

	void LoadStopwords ( const char * sFiles, const IVexTokenizer * pTokenizer, bool bStripFile ) override;
	void LoadStopwords ( const vex::Vector_T<uint64_t> & dStopwords ) override;
	/// Where stopwords came from that were loaded as ids.
	void SetStopwordFiles ( const vex::Vector_T<CVexSavedFile> & dFiles ) { m_dSWFileInfos = dFiles; }
	void WriteStopwords ( CVexWriter & tWriter ) const override;
	bool LoadWordforms ( const vex::Vector_T<CVexString> & dFiles, const CVexEmbeddedFiles * pHeader,
		const IVexTokenizer * pTokenizer, const char * sIndex ) override;
	void WriteWordforms ( CVexWriter & tWriter ) const override;
	const CVexWordforms * GetWordforms () override { return m_pWordforms.get (); }
	void DisableWordforms () override { m_bDisableWordforms = true; }
	EVexMorphResult SetMorphology ( const char * sMorph, CVexString & sError ) override;
	bool HasMorphology () const override { return !m_dMorph.IsEmpty (); }
	void Setup ( const CVexDictSettings & tSettings ) override { m_tSettings = tSettings; }
	const CVexDictSettings & GetSettings () const override { return m_tSettings; }
	const vex::Vector_T<CVexSavedFile> & GetStopwordsFileInfos () const override { return m_dSWFileInfos; }
	const vex::Vector_T<CVexSavedFile> & GetWordformsFileInfos () const override { return m_dWFFileInfos; }
	const CVexMultiformContainer * GetMultiWordforms () const override
	{
		return m_pWordforms ? m_pWordforms->m_pMultiWordforms.Ptr () : nullptr;
	}
	uint64_t GetSettingsFNV () const override;
	/// Gives a fresh dictionary, of any kind, everything of this one but its state.
	CVexDict * CloneBase ( CVexTemplateDictTraits * pDict ) const;

protected:
	/// Their ids, ascending; null when there are none.
	const vex::Vector_T<uint64_t> * GetStopwords () const { return m_pStopwords.get (); }

private:
	vex::Vector_T<int> m_dMorph;
	std::shared_ptr<const vex::Vector_T<uint64_t>> m_pStopwords;
	bool m_bDisableWordforms = false;
	std::shared_ptr<const CVexWordforms> m_pWordforms;
	vex::Vector_T<CVexSavedFile> m_dSWFileInfos;
	vex::Vector_T<CVexSavedFile> m_dWFFileInfos;
	CVexDictSettings m_tSettings;

	void SetStopwords ( vex::Vector_T<uint64_t> && dStopwords );
	/// Of what decides how a word is rewritten, wordforms aside.
	uint64_t GetWordRulesFNV ( uint64_t uSeed ) const;
	EVexMorphResult InitMorph ( const CVexString & sMorph, CVexString & sError );
	EVexMorphResult InitLemmatizer ( const CVexString & sMorph, int iLang, bool bAll, CVexString & sError );
	void AddMorph ( int iMorph );
	bool StemById ( uint8_t * pWord, int iMorph ) const;
};
