// Dictionaries that queries put around the dictionary of an index, to look words up the way it stored them.

#pragma once

#include "text/dictionary/dictionary.h"

/// Forwards to another dictionary. It writes nothing, has no state and no copies.
class CVexDictTraits : public CVexDict
{
public:
	/// Keeps a reference of its own.
	explicit CVexDictTraits ( CVexDict * pDict ) : m_pDict ( CVexRefcountedPtr<CVexDict>::Share ( pDict ) ) {}

	uint64_t GetWordID ( uint8_t * ) override { return 0; }
	uint64_t GetWordIDNonStemmed ( uint8_t * pWord ) override { return m_pDict->GetWordIDNonStemmed ( pWord ); }
	uint64_t GetWordID ( const uint8_t * pWord, int iLength, bool bFilterStops ) override
	{
		return m_pDict->GetWordID ( pWord, iLength, bFilterStops );
	}
	bool IsStopWord ( const uint8_t * pWord ) const override { return m_pDict->IsStopWord ( pWord ); }
	void LoadStopwords ( const char * sFiles, const IVexTokenizer * pTokenizer, bool bStripFile ) override
	{
		m_pDict->LoadStopwords ( sFiles, pTokenizer, bStripFile );
	}
	void LoadStopwords ( const vex::Vector_T<uint64_t> & dStopwords ) override
	{
		m_pDict->LoadStopwords ( dStopwords );
	}
	void WriteStopwords ( CVexWriter & tWriter ) const override { m_pDict->WriteStopwords ( tWriter ); }
	bool LoadWordforms ( const vex::Vector_T<CVexString> & dFiles, const CVexEmbeddedFiles * pHeader,
		const IVexTokenizer * pTokenizer, const char * sIndex ) override
	{
		return m_pDict->LoadWordforms ( dFiles, pHeader, pTokenizer, sIndex );
	}
	void WriteWordforms ( CVexWriter & tWriter ) const override { m_pDict->WriteWordforms ( tWriter ); }
	const CVexWordforms * GetWordforms () override { return m_pDict->GetWordforms (); }
	void DisableWordforms () override { m_pDict->DisableWordforms (); }
	EVexMorphResult SetMorphology ( const char * sMorph, CVexString & sError ) override
	{
		return m_pDict->SetMorphology ( sMorph, sError );
	}
	void Setup ( const CVexDictSettings & ) override {}
	const CVexDictSettings & GetSettings () const override { return m_pDict->GetSettings (); }
	const vex::Vector_T<CVexSavedFile> & GetStopwordsFileInfos () const override
	{
		return m_pDict->GetStopwordsFileInfos ();
	}
	const vex::Vector_T<CVexSavedFile> & GetWordformsFileInfos () const override
	{
		return m_pDict->GetWordformsFileInfos ();
	}
	const CVexMultiformContainer * GetMultiWordforms () const override { return m_pDict->GetMultiWordforms (); }
	uint64_t GetSettingsFNV () const override { return m_pDict->GetSettingsFNV (); }

protected:
	CVexRefcountedPtr<CVexDict> m_pDict;
};

/// Of old indexes with prefixes: "abc*" is a prefix, anything else a whole word.
class CVexDictStar : public CVexDictTraits
{
public:
	using CVexDictTraits::CVexDictTraits;
	using CVexDictTraits::GetWordID;
	uint64_t GetWordID ( uint8_t * pWord ) override;
};

/// Of indexes with prefixes or infixes.
class CVexDictStarV8 : public CVexDictStar
{
public:
	CVexDictStarV8 ( CVexDict * pDict, bool bInfixes ) : CVexDictStar ( pDict ), m_bInfixes ( bInfixes ) {}
	using CVexDictTraits::GetWordID;
	uint64_t GetWordID ( uint8_t * pWord ) override;
	uint64_t GetWordIDNonStemmed ( uint8_t * pWord ) override;

private:
	bool m_bInfixes;
};

/// "=word" is looked up as it stands.
class CVexDictExact : public CVexDictTraits
{
public:
	using CVexDictTraits::CVexDictTraits;
	using CVexDictTraits::GetWordID;
	uint64_t GetWordID ( uint8_t * pWord ) override;
};

/// The dictionary that queries ask about the words of an index: its own, with exact words as the settings have them.
CVexRefcountedPtr<CVexDict> vexCreateQueryDict (
	CVexDict * pDict, const CVexIndexSettings & tSettings, bool bWildcards );
