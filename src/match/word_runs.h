// Words in a row that stand in a document as in the query, when the query repeats words: a place of the document then
// stands for several of the query, and a run may go on from each of them. Without repeats there is one run at a time,
// which rankers count themselves.

#pragma once

#include "match/eval_node.h"
#include "text/word_hit.h"

#include <algorithm>
#include <bit>

struct WordRun_t
{
	uint32_t m_uWords;
	uint32_t m_uStart; ///< the place of its first hit
};

class WordRuns_c
{
public:
	/// First of all, with the greatest place of a word in the query.
	void Init ( int iMaxQpos )
	{
		m_dWords.Resize ( int64_t ( std::bit_ceil ( uint32_t ( std::max ( iMaxQpos, 1 ) ) ) ) );
	}
	/// The longest one that ends with this hit. The hits of a document come in the order of their places.
	WordRun_t Add ( const ExtHit_t & tHit )
	{
		const uint32_t uPos = tHit.m_uHitpos & ~HitPos::END_FLAG;
		const uint32_t uDelta = uPos - tHit.m_uQuerypos;
		m_uPlace += uPos > m_uPos;
		m_uPos = std::max ( m_uPos, uPos );

		// whether a run goes on is anybody's guess, so there is no branch on it
		End_t & tWord = m_dWords[uDelta & uint32_t ( m_dWords.GetLength () - 1 )];
		const WordRun_t tLast = tWord.m_tRun;
		const bool bSamePlace = tWord.m_uPlace == m_uPlace; // several forms of a word may stand there
		const bool bGoesOn = ( tWord.m_uDelta == uDelta ) & ( tWord.m_uPlace + 1 >= m_uPlace );
		WordRun_t tRun = { bGoesOn ? tLast.m_uWords - bSamePlace : 0, bGoesOn ? tLast.m_uStart : uPos };
		if ( !m_dPhrases.IsEmpty () ) [[unlikely]]
			tRun = GoOnFromPhrase ( uDelta, tRun );
		tRun.m_uWords += tHit.m_uWeight;
		if ( tHit.m_uSpanlen != 1 || tHit.m_uWeight != 1 ) [[unlikely]]
			KeepPhrase ( uDelta + tHit.m_uSpanlen - 1, tRun );
		else
		{
			tWord.m_uPlace = m_uPlace;
			tWord.m_uDelta = uDelta;
			tWord.m_tRun.m_uWords = tRun.m_uWords;
			tWord.m_tRun.m_uStart = tRun.m_uStart;
		}
		return tRun;
	}
	void ForgetDoc ()
	{
		m_uPos = 0;
		m_uPlace++;
		m_dPhrases.Resize ( 0 );
	}

private:
	/// Where a run ends, and may go on at the next place.
	struct End_t
	{
		uint64_t m_uPlace = 0;
		uint32_t m_uDelta = 0; ///< how far the next hit has to stand behind its place in the query
		WordRun_t m_tRun = {};
	};
	uint32_t m_uPos = 0;
	uint64_t m_uPlace = 2;			 ///< counts those that have hits, and one more between two documents
	vex::Vector_T<End_t> m_dWords;	 ///< by the last bits of m_uDelta, which differ for all words of one place
	vex::Vector_T<End_t> m_dPhrases; ///< matches of several words, in the order of their places

	[[gnu::noinline]] void KeepPhrase ( uint32_t uDelta, WordRun_t tRun )
	{
		m_dPhrases.Add ( { m_uPlace, uDelta, tRun } );
	}
	[[gnu::noinline]] WordRun_t GoOnFromPhrase ( uint32_t uDelta, WordRun_t tRun ) const
	{
		for ( int64_t i = m_dPhrases.GetLength () - 1; i >= 0 && m_dPhrases[i].m_uPlace + 1 >= m_uPlace; i-- )
			if ( const End_t & tEnd = m_dPhrases[i];
				 tEnd.m_uPlace != m_uPlace && tEnd.m_uDelta == uDelta && tEnd.m_tRun.m_uWords > tRun.m_uWords )
				tRun = tEnd.m_tRun;
		return tRun;
	}
};
