// The morphological dictionary of one language, loaded from a ".pak" file: an automaton of all known forms, and one of
// reversed endings that predicts how unknown words are inflected.

#pragma once

#include "text/morphology/letter_automaton.h"

/// One form of a model of inflection. The first form of a model is the lemma's.
struct CMorphForm
{
	uint8_t m_iFlexLen = 0;
	uint8_t m_iPrefixLen = 0;
	uint8_t m_uPOS = 0;
	char m_sPrefix[4] = {};
	char m_sFlexia[24] = {};
};

/// How CreateLemma() writes a letter of the dictionary.
enum EMMITERS : int
{
	EMIT_1BYTE = 0,
	EMIT_UTF8RU = 1, ///< Windows-1251 as UTF-8
	EMIT_UTF8 = 2	 ///< Latin-1 as UTF-8
};

class CLemmatizer
{
public:
	/// Room for the interpretations of a word, their end, and the word as written.
	static constexpr int MAX_INFOS = CMorphAutomat::MAX_INTERPRETATIONS + 2;
	/// A word of up to 129 bytes and its zero.
	static constexpr int WORD_BUFFER = 130;

	explicit CLemmatizer ( int iLang ) : m_iLang ( iLang ) {}

	/// False for anything that a lookup could trip over.
	[[nodiscard]] bool LoadPak ( CVexReader & tReader, int iCacheSize );

	/// Fills in the interpretations, closed by AOT_END. The word is rewritten in the letters of the dictionary. True
	/// when it is known as it stands.
	bool LemmatizeWord ( uint8_t * pWord, uint32_t * pResults ) const;

	/// The lemma of an interpretation, in UTF-8. The other arguments come from LemmatizeWord().
	void GetLemma ( uint8_t * pOut, const uint8_t * pWord, int iLength, bool bFound, uint32_t uInterpretation ) const;

	const CMorphForm & GetForm ( uint32_t uInterpretation ) const
	{
		return m_dFlexiaModels[uInterpretation >> 18][( uInterpretation >> 9 ) & 0x1FF];
	}
	const CMorphForm & GetLemmaForm ( uint32_t uInterpretation ) const
	{
		return m_dFlexiaModels[uInterpretation >> 18][0];
	}

private:
	struct CPredictTuple
	{
		uint32_t m_uItemNo;
		uint32_t m_uLemmaNo;
		uint32_t m_uPartOfSpeech;
	};

	int m_iLang;
	uint8_t m_dUpper[256];
	CMorphAutomat m_tForms;
	vex::Vector_T<vex::Vector_T<CMorphForm>> m_dFlexiaModels;
	int m_dPrefixes[12]; ///< where the prefixes of each length begin in the blob; -1 for none
	CVexFixedVector<uint8_t> m_dPrefixBlob;
	CVexFixedVector<uint16_t> m_dLemmaFlexiaModel;
	vex::Vector_T<int> m_dModelFreq;
	CVexFixedVector<uint8_t> m_dNPSs;
	CMorphAutomat m_tPrediction;

	bool LoadAlphabet ( CVexReader & tReader );
	bool LoadModels ( CVexReader & tReader );
	bool LoadPrefixes ( CVexReader & tReader );
	bool LoadLemmas ( CVexReader & tReader );

	/// Drops interpretations without a form.
	void CheckInfos ( uint32_t * pInfos ) const;
	bool IsPrefix ( const uint8_t * pText, int iLength ) const;
	bool FindByPrefix ( const uint8_t * pWord, int iLength, uint32_t * pResults ) const;
	void PredictByDataBase ( const uint8_t * pWord, int iLength, uint32_t * pResults ) const;
	bool PredictFind ( const uint8_t * pWord, int iLength, vex::Vector_T<CPredictTuple> & dTuples ) const;
	void PredictFindRecursive (
		int iNode, uint8_t * pPath, int iDepth, int & iStepsLeft, vex::Vector_T<CPredictTuple> & dTuples ) const;
};

/// Builds the lemma of an interpretation from the word in the dictionary's letters; at most 129 bytes with their end.
template <int EMITTER>
void CreateLemma ( uint8_t * pOut, const uint8_t * pWord, int iLength, bool bFound, const CMorphForm & tLemmaForm,
	const CMorphForm & tForm );
