// Words of a dictionary that are spelled like a given one, for people who mistyped it. Candidates share three
// characters in a row with the word; the infix index of the dictionary tells where they stand.
//
//   SuggestArgs_t tArgs;
//   tArgs.m_sText = "hapiness";
//   SuggestResult_t tResult;
//   tIndex.GetSuggest ( tArgs, tResult );

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"
#include "index/keywords.h"

class IVexTokenizer;

struct SuggestWord_t
{
	int m_iNameOffset; ///< in the result's text buffer
	int m_iLen;
	int m_iDistance;
	int m_iDocs;
	uint32_t m_uNameHash; ///< only in results that merge equal words
};

struct SuggestResult_t
{
	vex::Vector_T<char> m_dBuf;				 ///< the texts of all candidates, each with a zero byte
	vex::Vector_T<SuggestWord_t> m_dMatched; ///< the best first
	bool m_bMergeWords = false;				 ///< several dictionaries may have the same word
	bool m_bHasExactDict = false;			 ///< only words with the mark of exact forms count

	// what the dictionary of the moment keeps here while it is read
	void * m_pWordReader = nullptr;
	const void * m_pSegments = nullptr;

	// the word
	CVexString m_sWord;
	int m_iLen = 0;
	vex::Vector_T<int> m_dCodepoints;
	bool m_bUtf8 = false;			 ///< some character has several bytes
	vex::Vector_T<char> m_dTrigrams; ///< each with a zero byte

	/// Takes the word from the text as an index with this tokenizer has it. False when it is too short for suggestions.
	bool SetWord ( const SuggestArgs_t & tArgs, const IVexTokenizer & tTokenizer );
	const char * GetText ( const SuggestWord_t & tWord ) const { return m_dBuf.Begin () + tWord.m_iNameOffset; }
	void Flattern ( int iLimit );
};

/// What suggestions need of a dictionary.
class IVexWordlistSuggest
{
public:
	struct DictWord_t
	{
		const char * m_sWord;
		int m_iLen;
		int m_iDocs;
	};

	virtual ~IVexWordlistSuggest () = default;
	/// Adds the numbers of the blocks that have a word with this part, ascending and from 1.
	virtual void SuffixGetChekpoints ( const SuggestResult_t & tRes, const char * sSuffix, int iLen,
		vex::Vector_T<uint32_t> & dCheckpoints ) const = 0;
	virtual void SetCheckpoint ( SuggestResult_t & tRes, uint32_t uCheckpoint ) const = 0;
	/// False at the end of the block.
	virtual bool ReadNextWord ( SuggestResult_t & tRes, DictWord_t & tWord ) const = 0;
};

/// For indexes: adds what one dictionary has. Only after SetWord() returned true.
void vexGetSuggest ( const IVexWordlistSuggest & tWordlist, int iInfixCodepointBytes, const SuggestArgs_t & tArgs,
	SuggestResult_t & tRes );

/// Every three characters in a row, each group followed by the separator and the last one by a zero byte.
void vexBuildNGrams ( const char * sWord, int iLen, char cSeparator, vex::Vector_T<char> & dNGrams );
/// How many characters have to be added, taken out or replaced.
int vexLevenshtein ( const char * sWord1, int iLen1, const char * sWord2, int iLen2 );
int vexLevenshtein ( const int * pWord1, int iLen1, const int * pWord2, int iLen2 );
