// Words in a row that stand in a document as in the query, when the query repeats words: a place of the document then
// stands for several of the query, and a run may go on from each of them. Without repeats there is one run at a time,
// which rankers count themselves.

#pragma once

#include "match/eval_node.h"
#include "text/word_hit.h"

struct WordRun_t
{
	uint32_t m_uExpDelta; ///< how far behind its place in the query a hit stands that goes on here
	uint32_t m_uStart;	  ///< the place of the first hit
	uint8_t m_uWords;
};

class WordRuns_c
{
public:
	/// The longest one that ends with this hit. The hits of a document come in the order of their places.
	WordRun_t Add ( const ExtHit_t & tHit )
	{
		const uint32_t uPos = tHit.m_uHitpos & ~HitPos::END_FLAG;
		if ( uPos > m_uPos )
		{
			m_dLast.SwapData ( m_dCurrent );
			m_dCurrent.Resize ( 0 );
			m_uPos = uPos;
		}
		const uint32_t uDelta = uPos - tHit.m_uQuerypos;
		WordRun_t tRun = { 0, uPos, 0 };
		for ( const WordRun_t & tLast : m_dLast )
			if ( tLast.m_uExpDelta == uDelta && tLast.m_uWords > tRun.m_uWords )
				tRun = tLast;
		tRun.m_uExpDelta = uDelta + tHit.m_uSpanlen - 1;
		tRun.m_uWords = uint8_t ( tRun.m_uWords + tHit.m_uWeight );
		return m_dCurrent.Add ( tRun );
	}
	void ForgetDoc ()
	{
		m_dLast.Resize ( 0 );
		m_dCurrent.Resize ( 0 );
		m_uPos = 0;
	}

private:
	uint32_t m_uPos = 0;
	vex::Vector_T<WordRun_t> m_dLast; ///< those that end at the last place before m_uPos that has a hit
	vex::Vector_T<WordRun_t> m_dCurrent;
};
