// A stored query as matching reads it: its tree, and what tells fast that a document can't match. Nothing of it changes
// once the query is in the list of its index, so that any number of threads read it.

#pragma once

#include "query/fulltext/query_tree.h"
#include "rt/stored_query.h"

#include <memory>

/// What the dictionary of the index says of the keywords of one query, asked once and not for each document.
class DictMap_t
{
public:
	void Add ( const char * sKeyword, uint64_t uWordID, const char * sTerm );
	bool Contains ( const char * sKeyword ) const { return Find ( sKeyword ) != nullptr; }
	/// Turns a keyword into the form that documents are indexed with, in a buffer of VEX_WORD_BUFFER bytes. A keyword
	/// that the dictionary drops stays as it is and has id 0.
	uint64_t GetTerm ( uint8_t * pWord ) const;

private:
	struct DictTerm_t
	{
		uint64_t m_uKeyword; ///< FNV hash
		uint64_t m_uWordID;
		int m_iOffset;
		int m_iLength;
	};
	vex::Vector_T<DictTerm_t> m_dTerms; ///< by keyword; queries have few, so a sorted list takes less than any hash
	vex::Vector_T<char> m_dTexts;

	const DictTerm_t * Find ( const char * sKeyword ) const;
};

/// Filters of this many 64-bit words: one with the pairs of characters, one with the groups of four.
constexpr int REJECT_FILTER_WORDS = 32;

/// An index keeps millions of them.
struct StoredQuery_t
{
	StoredQueryDesc_t m_tDesc;
	XQQuery_t m_tParsed; ///< empty when only conditions on attributes count
	DictMap_t m_tTerms;

	// Early rejection: what every document that matches has
	/// FNV hashes of the dictionary forms of words, ascending and unique; a document has all of them.
	vex::Vector_T<uint64_t> m_dRejectTerms;
	bool m_bAnyTerm = false; ///< or one of them is enough, and nothing else is known
	/// Of each keyword with wildcards the longest text between them, as typed.
	vex::Vector_T<CVexString> m_dFragments;
	/// Their pairs, then their groups of four: twice REJECT_FILTER_WORDS, or empty.
	vex::Vector_T<uint64_t> m_dRejectBloom;

	/// Its text can't be parsed any more, for the reason in m_tParsed. It stays until somebody deletes it or the
	/// settings of the index suit it again.
	bool m_bFailed = false;
	bool m_bTermsOnly = true; ///< no operator but AND and NOT; told to whoever asks for matches
	/// The tree asks for nothing but m_dRejectTerms, anywhere in a document.
	bool m_bPlainAnd = false;

	vex::Vector_T<uint64_t> m_dTagHashes; ///< ascending and unique
};

/// One entry of the list of an index.
struct StoredQueryKey_t
{
	uint64_t m_uQueryID = 0;
	StoredQuery_t * m_pQuery = nullptr; ///< owned by the list
	// The keys of the first and the last reject term, so that nearly all queries that don't match are known without a
	// look at them. The first is 0 for queries that have to be looked at: those that need no certain word.
	uint32_t m_uFirstTerm = 0;
	uint32_t m_uLastTerm = 0; ///< the lowest bits, which no key needs, are flags

	static constexpr uint32_t TERMS_ONLY = 1;
	static constexpr uint32_t ANY_TERM = 2; ///< there are two terms at most, and one of them is enough

	StoredQueryKey_t () = default;
	explicit StoredQueryKey_t ( StoredQuery_t * pQuery );
	static uint32_t TermKey ( uint64_t uHash ) { return uint32_t ( uHash >> 32 ) | 1; }
};

/// What matching needs of an index, which keeps all of it as it is until matching has ended.
struct MatchedIndex_t
{
	const CVexIndex & m_tIndex;						///< for rankers
	const CVexSchema & m_tSchema;					///< of the documents
	VecTraits_T<const StoredQueryKey_t> m_dQueries; ///< ids ascend
	int m_iMaxCharBytes;							///< more than 1: UTF-8
};
