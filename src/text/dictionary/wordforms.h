// Rules that replace words: one word by one word, in the dictionary, or several words, in the tokenizer's multiform
// filter. The rules of a set of files are read once and shared by every dictionary that would read them alike.

#pragma once

#include "base/refcount.h"
#include "base/saved_file.h"
#include "base/text_index.h"

#include <algorithm>
#include <bitset>
#include <memory>
#include <string>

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
	/// False when none of these rules has the word, in any case, in the second place.
	bool MayGoOn ( const CVexMultiforms & tForms, const char * sSecond ) const
	{
		return m_tPairs[GetPair ( tForms, sSecond )];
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

	// Most words of a text begin no rule, and most of the others are followed by a word that no rule has there.
	std::bitset<1 << 16> m_tBeginnings; ///< the first two bytes of the first words
	std::bitset<1 << 18> m_tPairs;		///< hashes of the first two words

	static size_t GetBeginning ( const char * sWord )
	{
		return size_t ( uint8_t ( *sWord ) ) << 8 | ( *sWord ? uint8_t ( sWord[1] ) : 0 );
	}
	size_t GetPair ( const CVexMultiforms & tForms, const char * sSecond ) const
	{
		uint32_t uHash = uint32_t ( &tForms - m_dForms.Begin () );
		for ( ; *sSecond; sSecond++ )
			uHash = ( uHash ^ uint8_t ( *sSecond | 0x20 ) ) * 0x9E3779B1;
		return uHash >> 14;
	}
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
