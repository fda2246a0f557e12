// The hits that several words have in one document, in the order in which operators hand them on: by place, at one
// place by that of the query, and of the same words the first operand.

#pragma once

#include "match/eval_node.h"
#include "match/merge_heap.h"

class MergedHits_c
{
public:
	/// From now on hits come word by word: for who takes those of a document in any order.
	void LeaveUnmerged () { m_bMerges = false; }

	/// For the next document.
	void Start ()
	{
		m_dWords.clear ();
		m_bRepeats = false;
	}
	/// In the order of the operands. The hits must stay where they are until all were read.
	void Add ( VecTraits_T<const uint32_t> dHits, int iQuerypos, uint16_t uNodepos = 0 )
	{
		if ( dHits.IsEmpty () )
			return;
		const Word_t tWord = { dHits.begin (), dHits.end (), uint16_t ( iQuerypos ), uNodepos, 1 };
		if ( !m_dWords.empty () && m_dWords.back ().m_uQuerypos == tWord.m_uQuerypos && IsRepeated ( tWord ) )
		{
			m_dWords.back ().m_iTimes++;
			m_bRepeats = true;
		}
		else
			m_dWords.push_back ( tWord );
	}
	/// When all words are there.
	void Merge ()
	{
		if ( m_bMerges && m_dWords.size () > 2 )
			MergeWords ();
	}
	/// Adds the next hits to those that pHits has already. False when the document has more than fit: there is room for
	/// iMax.
	bool Read ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax )
	{
		if ( m_bRepeats )
			return ReadWords<true> ( uDocid, pHits, iHits, iMax );
		// most documents have one word
		return m_dWords.size () == 1 ? ReadWord<false> ( m_dWords[0], uDocid, pHits, iHits, iMax )
									 : ReadWords<false> ( uDocid, pHits, iHits, iMax );
	}

private:
	/// Hits of more words are not kept: a query may have the same word a thousand times, and a document a million
	/// times.
	static constexpr size_t FEW_WORDS = 8;
	/// A chunk must have room for all of them.
	static constexpr int MAX_TIMES = 4;

	struct Word_t
	{
		const uint32_t * m_pNext;
		const uint32_t * m_pEnd;
		uint16_t m_uQuerypos;
		uint16_t m_uNodepos;
		int m_iTimes; ///< so many operands in a row have the same hits, as where a word is sought in several forms
	};
	std::vector<Word_t> m_dWords;
	bool m_bMerges = true;
	bool m_bRepeats = false; ///< some have them several times
	// of few words
	int m_iLongest = 0;				 ///< has the most hits
	std::vector<uint64_t> m_dOthers; ///< the hits of the others, behind a zero
	size_t m_uOther = 0;
	// of many
	MergeHeap_c<uint64_t> m_tNextHits;

	bool IsRepeated ( const Word_t & tNext ) const
	{
		const Word_t & tLast = m_dWords.back ();
		return tLast.m_iTimes < MAX_TIMES && ExtNode_i::m_iMaxChunk >= MAX_TIMES &&
			   tLast.m_uNodepos == tNext.m_uNodepos &&
			   std::equal ( tLast.m_pNext, tLast.m_pEnd, tNext.m_pNext, tNext.m_pEnd );
	}
	/// Returns where the next hit goes. All copies of one are written at once, so there must be room for the most.
	template <bool REPEATS> static ExtHit_t * Write ( ExtHit_t * pTo, const ExtHit_t & tHit, int iTimes )
	{
		*pTo = tHit;
		if constexpr ( !REPEATS )
			return pTo + 1;
		for ( int i = 1; i < MAX_TIMES; i++ ) // how many count is anybody's guess, so there is no branch on it
			pTo[i] = tHit;
		return pTo + iTimes;
	}
	template <bool REPEATS> static ExtHit_t * GetLastPlace ( ExtHit_t * pHits, int iMax )
	{
		return pHits + iMax - ( REPEATS ? MAX_TIMES : 1 );
	}
	/// What is left of a word when nothing is left of the others.
	template <bool REPEATS>
	static bool ReadWord ( Word_t & tWord, uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax )
	{
		const uint32_t * pHit = tWord.m_pNext;
		ExtHit_t * pTo = pHits + iHits;
		ExtHit_t * const pLast = GetLastPlace<REPEATS> ( pHits, iMax );
		while ( pHit < tWord.m_pEnd && pTo <= pLast )
			pTo = Write<REPEATS> (
				pTo, { uDocid, *pHit++, tWord.m_uQuerypos, tWord.m_uNodepos, 1, 1, 1, 0 }, tWord.m_iTimes );
		tWord.m_pNext = pHit;
		iHits = int ( pTo - pHits );
		return pHit == tWord.m_pEnd;
	}
	void MergeWords ();
	void AddToOthers ( int iWord );
	template <bool REPEATS> bool ReadWords ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
	template <bool REPEATS> bool ReadTwo ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
	template <bool REPEATS> bool ReadFew ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
	template <bool REPEATS> bool ReadMany ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
};
