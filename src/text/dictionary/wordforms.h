// Rules that replace words: one word by one word, in the dictionary, or several words, in the tokenizer's multiform
// filter. The rules of a set of files are read once and shared by every dictionary that would read them alike.

#pragma once

#include "base/refcount.h"
#include "base/saved_file.h"
#include "base/text_index.h"

#include <algorithm>
#include <bitset>
#include <climits>
#include <memory>
#include <string>
#include <unordered_map>

class CVexDict;
class CVexWriter;
class IVexTokenizer;

struct CVexNormalForm
{
	CVexString m_sForm;
	int m_iLengthCP = 0; ///< code points
};

/// One rule with several words on either side.
struct CVexMultiform
{
	int m_iFileId = -1; ///< -1 for a rule from an index header
	bool m_bAfterMorphology = false;
	vex::Vector_T<CVexNormalForm> m_dNormalForm;
	vex::Vector_T<CVexString> m_dTokens; ///< the source words after the first
};

/// The rules that begin with the same word.
struct CVexMultiforms
{
	int m_iMinTokens = 0; ///< of the words after the first
	int m_iMaxTokens = 0;
	vex::Vector_T<CVexMultiform> m_dForms; ///< in the order in which they are tried
};

/// Dictionaries and the filters made from them share it.
class CVexMultiformContainer : public IVexRefcountedMT
{
public:
	int m_iMaxTokens = 0;

	/// Null when no rule begins with the word.
	const CVexMultiforms * Find ( const char * sFirst ) const
	{
		if ( !m_tBeginnings[GetBeginning ( sFirst )] )
			return nullptr;
		const int i = m_tFirst.Find ( sFirst );
		return i >= 0 ? &m_dForms[i] : nullptr;
	}
	// The key of a rule grows with each of its source words. Their case does not count.
	uint64_t GetKey ( const CVexMultiforms & tForms ) const { return uint64_t ( &tForms - m_dForms.Begin () ); }
	static uint64_t AddToKey ( uint64_t uKey, const char * sWord )
	{
		static constexpr uint64_t FACTOR = 0x9E3779B97F4A7C15;
		for ( ; *sWord; sWord++ )
			uKey = ( uKey ^ uint8_t ( *sWord | 0x20 ) ) * FACTOR;
		return uKey * FACTOR;
	}
	/// False when no rule has the two words of the key.
	bool MayGoOn ( uint64_t uPairKey ) const { return m_tPairs[uPairKey >> PAIR_SHIFT]; }
	/// The first of these rules that has the key and fits, or null.
	template <typename FITS>
	const CVexMultiform * Find ( const CVexMultiforms & tForms, uint64_t uKey, FITS && fnFits ) const
	{
		int iFirst = INT_MAX;
		for ( auto [p, pEnd] = m_hRules.equal_range ( uKey ); p != pEnd; ++p )
			if ( const auto [iForms, iForm] = p->second;
				 iForm < iFirst && &tForms == &m_dForms[iForms] && fnFits ( tForms.m_dForms[iForm] ) )
				iFirst = iForm;
		return iFirst < INT_MAX ? &tForms.m_dForms[iFirst] : nullptr;
	}
	CVexMultiforms & Acquire ( const CVexString & sFirst );
	/// To the rules that Acquire() gave.
	void Add ( CVexMultiforms & tForms, CVexMultiform && tForm );
	/// Rules of later files come first, then longer ones.
	void Sort ();
	int GetLength () const { return m_tFirst.GetLength (); }
	const CVexString & GetFirst ( int i ) const { return m_tFirst[i]; }
	const CVexMultiforms & GetForms ( int i ) const { return m_dForms[i]; }

private:
	CVexTextIndex m_tFirst;
	vex::Vector_T<CVexMultiforms> m_dForms;

	struct Place_t
	{
		int m_iForms; ///< in m_dForms
		int m_iForm;  ///< in that one's list
	};
	std::unordered_multimap<uint64_t, Place_t> m_hRules; ///< by their keys

	// Most words of a text begin no rule, and most of the others are followed by a word that no rule has there.
	static constexpr int PAIR_SHIFT = 46;
	std::bitset<1 << 16> m_tBeginnings;				///< the first two bytes of the first words
	std::bitset<1 << ( 64 - PAIR_SHIFT )> m_tPairs; ///< the keys of the first two words

	static size_t GetBeginning ( const char * sWord )
	{
		return size_t ( uint8_t ( *sWord ) ) << 8 | ( *sWord ? uint8_t ( sWord[1] ) : 0 );
	}
	void AddPlace ( const CVexMultiforms & tForms, int iForm );
};

class CVexWordforms
{
public:
	struct Form_t
	{
		CVexString m_sTo;
		bool m_bAfterMorphology = false;
	};

	vex::Vector_T<CVexSavedFile> m_dFiles;
	uint64_t m_uTokenizerFNV = 0;
	uint64_t m_uDictFNV = 0; ///< of the morphology and the stopwords that the rules were read with
	CVexString m_sIndexName;
	bool m_bHavePostMorphNF = false;
	CVexRefcountedPtr<CVexMultiformContainer> m_pMultiWordforms;

	bool IsEqual ( const vex::Vector_T<CVexSavedFile> & dFiles ) const;
	/// Replaces the word when a rule of that stage fits it; with bOnlyCheck just tells.
	bool ToNormalForm ( uint8_t * pWord, bool bBefore, bool bOnlyCheck ) const;
	/// Null when the word is no source.
	Form_t * Find ( const char * sFrom )
	{
		int i = m_tFrom.Find ( sFrom );
		return i >= 0 ? &m_dForms[i] : nullptr;
	}
	void Add ( const CVexString & sFrom, const Form_t & tForm );

	/// As lines that vexReadWordforms() reads back.
	void Write ( CVexWriter & tWriter ) const;

private:
	CVexTextIndex m_tFrom;
	vex::Vector_T<Form_t> m_dForms;
};

/// Reads the rules of the files, or of the lines that an index header embeds. Null when a file cannot be read. The
/// dictionary tells stopwords and stems; its own wordforms are not used.
std::shared_ptr<CVexWordforms> vexReadWordforms ( const vex::Vector_T<CVexSavedFile> & dFiles,
	const vex::Vector_T<CVexString> * pEmbedded, const IVexTokenizer * pTokenizer, CVexDict & tDict,
	const char * sIndex );

/// The same, or the rules that another dictionary reads alike.
std::shared_ptr<const CVexWordforms> vexGetWordforms ( const vex::Vector_T<CVexSavedFile> & dFiles,
	const vex::Vector_T<CVexString> * pEmbedded, const IVexTokenizer * pTokenizer, CVexDict & tDict, uint64_t uDictFNV,
	const char * sIndex );

/// In an index header blanks part the words of a rule. Those inside a word, which exceptions can make, are kept there
/// as another byte.
constexpr char VEX_BLANK_OF_WORD = 0x1F;
inline CVexString vexExchangeChar ( const CVexString & sWord, char cOld, char cNew )
{
	std::string sResult = sWord.scstr ();
	std::replace ( sResult.begin (), sResult.end (), cOld, cNew );
	return sResult.c_str ();
}

/// Texts joined by blanks.
CVexString vexJoinTokens ( const vex::Vector_T<CVexString> & dTokens );
CVexString vexJoinTokens ( const vex::Vector_T<CVexNormalForm> & dForms );
