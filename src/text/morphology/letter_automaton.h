// A dictionary of words as an automaton: each path from the root spells a word, then "+", then a number in letters.

#pragma once

#include "base/vector.h"

#include <cstdint>

class CVexReader;
class CVexString;

/// The letters of an automaton.
class CABCEncoder
{
public:
	static constexpr int MAX_ALPHABET = 54;
	static constexpr uint8_t ANNOT_CHAR = '+';

	/// The letters with the annotation character, and without it in the order of their digits.
	[[nodiscard]] bool InitAlphabet ( const uint8_t * pWithAnnotator, const uint8_t * pWithoutAnnotator, int iSize );
	/// The number that letters spell, the lowest digit first.
	uint32_t DecodeFromAlphabet ( const uint8_t * pLetters, int iCount ) const;
	bool CheckABCWithoutAnnotator ( const uint8_t * pWord ) const;
	bool HasLetter ( uint8_t uLetter ) const { return m_dWithoutAnnotator[uLetter] >= 0; }

protected:
	int m_iAlphabetSize = 0;
	int8_t m_dWithAnnotator[256];
	int8_t m_dWithoutAnnotator[256];
};

class CMorphAutomat : public CABCEncoder
{
public:
	/// The longest path behind "+".
	static constexpr int MAX_ANNOTATION = 32;
	/// Interpretations of one word.
	static constexpr int MAX_INTERPRETATIONS = 11;

	/// Everything a walk relies on is checked here: the file may be damaged, or not ours. The cache makes the steps
	/// from the first nodes one look each.
	[[nodiscard]] bool LoadPak ( CVexReader & tReader, int iCacheSize );
	/// -1 for none.
	int NextNode ( int iNode, uint8_t uLetter ) const;
	int FindStringAndPassAnnotChar ( const uint8_t * pWord ) const;
	/// The numbers behind the word, up to MAX_INTERPRETATIONS, closed by AOT_END.
	void GetInnerMorphInfos ( const uint8_t * pWord, uint32_t * pInfos ) const;

	bool IsFinal ( int iNode ) const { return ( m_dNodes[iNode] & FINAL ) != 0; }
	struct Relation_t
	{
		uint32_t m_uPacked;
		uint8_t GetLetter () const { return uint8_t ( m_uPacked >> 24 ); }
		int GetNode () const { return int ( m_uPacked & 0xFFFFFF ); }
	};
	VecTraits_T<const Relation_t> GetRelations ( int iNode ) const
	{
		int iFirst = int ( m_dNodes[iNode] & ~FINAL );
		return { m_dRelations.Begin () + iFirst, int64_t ( m_dNodes[iNode + 1] & ~FINAL ) - iFirst };
	}

private:
	static constexpr uint32_t FINAL = 0x80000000u;

	CVexFixedVector<uint32_t> m_dNodes; ///< the first relation of each, and one more entry with their number
	CVexFixedVector<Relation_t> m_dRelations;
	int m_iCached = 0;
	CVexFixedVector<int> m_dCache;

	void BuildChildrenCache ( int iCacheSize );
	struct Walk_t
	{
		uint8_t m_dPath[MAX_ANNOTATION];
		uint32_t * m_pInfos;
		int m_iInfosLeft = MAX_INTERPRETATIONS;
		int m_iStepsLeft = MAX_INTERPRETATIONS * MAX_ANNOTATION;
	};
	bool WalkInfos ( int iNode, int iDepth, Walk_t & tWalk ) const;
};

constexpr uint32_t AOT_END = 0xFFFFFFFFu;
