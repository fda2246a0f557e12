// The hits that several words have in one document, in the order in which operators hand them on: by place, at one
// place by that of the query, and of the same words the first operand.

#pragma once

#include "match/eval_node.h"
#include "match/merge_heap.h"

class MergedHits_c
{
public:
	/// For the next document.
	void Start () { m_dWords.clear (); }
	/// In the order of the operands. The hits must stay where they are until all were read.
	void Add ( VecTraits_T<const uint32_t> dHits, int iQuerypos, uint16_t uNodepos = 0 )
	{
		if ( !dHits.IsEmpty () )
			m_dWords.push_back ( { dHits.begin (), dHits.end (), uint16_t ( iQuerypos ), uNodepos } );
	}
	/// When all words are there.
	void Merge ()
	{
		if ( m_dWords.size () > 2 )
			MergeWords ();
	}
	/// Adds the next hits to those that pHits has already; false when there are iMax before the document ends.
	bool Read ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax )
	{
		if ( m_dWords.size () <= 2 )
			return ReadTwo ( uDocid, pHits, iHits, iMax );
		return m_dWords.size () > FEW_WORDS ? ReadMany ( uDocid, pHits, iHits, iMax )
											: ReadFew ( uDocid, pHits, iHits, iMax );
	}

private:
	/// Hits of more words are not kept: a query may have the same word a thousand times, and a document a million
	/// times.
	static constexpr size_t FEW_WORDS = 8;

	struct Word_t
	{
		const uint32_t * m_pNext;
		const uint32_t * m_pEnd;
		uint16_t m_uQuerypos;
		uint16_t m_uNodepos;
	};
	std::vector<Word_t> m_dWords;
	// of few words
	int m_iLongest = 0;				 ///< has the most hits
	std::vector<uint64_t> m_dOthers; ///< the hits of the others, behind a zero
	size_t m_uOther = 0;
	// of many
	MergeHeap_c<uint64_t> m_tNextHits;

	void MergeWords ();
	void AddToOthers ( int iWord );
	bool ReadTwo ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
	bool ReadFew ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
	bool ReadMany ( uint64_t uDocid, ExtHit_t * pHits, int & iHits, int iMax );
};
