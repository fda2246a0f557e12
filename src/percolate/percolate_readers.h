// How the tree of a stored query reads the documents that are matched: they lie in a segment, and what the dictionary
// says of the query's words was found out when the query was stored.

#pragma once

#include "match/posting_reader.h"
#include "percolate/parsed_query.h"
#include "rt/segment_wildcards.h"
#include "rt/snapshot.h"
#include "text/dictionary/query_dictionaries.h"

/// Answers for the words of one query at a time.
class PercolateDictProxy_c : public CVexDictTraits
{
public:
	using CVexDictTraits::CVexDictTraits;
	using CVexDictTraits::GetWordID;

	/// The terms must outlive the questions about them.
	void SetTerms ( const DictMap_t & tTerms ) { m_pTerms = &tTerms; }
	uint64_t GetWordID ( uint8_t * pWord ) override { return m_pTerms->GetTerm ( pWord, false ); }
	uint64_t GetWordIDNonStemmed ( uint8_t * pWord ) override { return m_pTerms->GetTerm ( pWord, true ); }

private:
	const DictMap_t * m_pTerms = nullptr;
};

/// The words that a keyword with wildcards stands for.
void vexFindWildcardWords ( const RtStreams_t & tStreams, const SegmentFormat_t & tFormat, const char * sWildcard,
	const WordFound_fn & fnFound );

/// What the keyword stands for: a word, or all words that match its wildcards. Their documents come as those of one
/// word.
class PercolateQword_t : public IVexQword
{
public:
	/// False when the segment has no such word. With morphology the format tells that words as written have a mark.
	/// Without bWildcards they are letters of a word.
	bool Setup ( const RtStreams_t & tStreams, const SegmentFormat_t & tFormat, bool bWildcards );

	const CVexMatch & GetNextDoc ( uint32_t * ) override;
	void SeekHitlist ( int64_t iPos ) override;
	uint32_t GetNextHit () override { return m_iNextHit < m_dHits.GetLength () ? m_dHits[m_iNextHit++] : 0; }

private:
	const RtStreams_t * m_pStreams = nullptr;
	vex::Vector_T<RtDoc_t> m_dDocs; ///< of all words, by ids
	int64_t m_iNextDoc = 0;
	vex::Vector_T<uint32_t> m_dHits; ///< of the document that was sought last
	int64_t m_iNextHit = 0;
	CVexMatch m_tMatch;

	void AddWord ( const RtWord_t & tWord );
};

class PercolateQwordSetup_c : public IVexQwordSetup
{
public:
	PercolateQwordSetup_c ( const RtStreams_t & tStreams, const SegmentFormat_t & tFormat, bool bWildcards )
		: m_tStreams ( tStreams ), m_tFormat ( tFormat ), m_bWildcards ( bWildcards )
	{
	}
	IVexQword * QwordSpawn ( const XQKeyword_t & tWord ) const override
	{
		IVexQword * pQword = new PercolateQword_t;
		pQword->m_bExcluded = tWord.m_bExcluded;
		return pQword;
	}
	bool QwordSetup ( IVexQword * pQword ) const override
	{
		return static_cast<PercolateQword_t *> ( pQword )->Setup ( m_tStreams, m_tFormat, m_bWildcards );
	}

private:
	const RtStreams_t & m_tStreams;
	const SegmentFormat_t m_tFormat;
	const bool m_bWildcards;
};
