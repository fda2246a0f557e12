// Takes the place of a dictionary to count the words of an index's sources, and writes the most frequent ones.

#pragma once

#include "indexer/move_to_front_hash.h"
#include "text/dictionary/dictionary.h"

class CVexStopwordBuilderDict final : public CVexDict
{
public:
	/// One word a line, the most frequent first.
	[[nodiscard]] bool Save ( const char * sOutput, int iTop, bool bFreqs, CVexString & sError ) const;

	// Every word has an id, so the sources hand over all of them.
	using CVexDict::GetWordID;
	uint64_t GetWordID ( uint8_t * pWord ) override;
	uint64_t GetWordID ( const uint8_t * pWord, int iLength, bool ) override;

	void LoadStopwords ( const char *, const IVexTokenizer *, bool ) override {}
	void LoadStopwords ( const vex::Vector_T<uint64_t> & ) override {}
	void WriteStopwords ( CVexWriter & ) const override {}
	bool LoadWordforms (
		const vex::Vector_T<CVexString> &, const CVexEmbeddedFiles *, const IVexTokenizer *, const char * ) override
	{
		return true;
	}
	void WriteWordforms ( CVexWriter & ) const override {}
	EVexMorphResult SetMorphology ( const char *, CVexString & ) override { return VEX_MORPH_OK; }
	void Setup ( const CVexDictSettings & tSettings ) override { m_tSettings = tSettings; }
	const CVexDictSettings & GetSettings () const override { return m_tSettings; }
	const vex::Vector_T<CVexSavedFile> & GetStopwordsFileInfos () const override { return m_dNoFiles; }
	const vex::Vector_T<CVexSavedFile> & GetWordformsFileInfos () const override { return m_dNoFiles; }
	const CVexMultiformContainer * GetMultiWordforms () const override { return nullptr; }
	bool IsStopWord ( const uint8_t * ) const override { return false; }
	uint64_t GetSettingsFNV () const override { return 0; }

private:
	CVexMTFHash<int64_t, 1 << 20> m_hWords;
	CVexDictSettings m_tSettings;
	vex::Vector_T<CVexSavedFile> m_dNoFiles;
};
