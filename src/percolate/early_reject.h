// A summary of the words of some documents. It tells for nearly every stored query that it can't match, and for most of
// the others which documents do.

#pragma once

#include "percolate/parsed_query.h"

struct RtSegment_t;

class SegmentReject_t
{
public:
	/// The documents that have all words of a query; reused from one query to the next.
	struct Common_t
	{
		vex::Vector_T<int> m_dRows; ///< ascending

	private:
		friend class SegmentReject_t;
		vex::Vector_T<VecTraits_T<const int>> m_dLists;
	};

	/// Wildcards need the parts of the words too.
	SegmentReject_t ( const RtSegment_t & tSegment, int iCheckpointStep, bool bWildcards, bool bUtf8 );

	/// Those of the queries that may match. The others, nearly all, need a word that is missing: that is known without
	/// a look at them.
	void FindCandidates (
		VecTraits_T<const StoredQueryKey_t> dKeys, vex::Vector_T<const StoredQueryKey_t *> & dCandidates ) const;
	/// True when the query can't match. Otherwise tCommon has the documents with all words that the query needs, if it
	/// needs certain ones.
	bool Filter ( const StoredQuery_t & tQuery, Common_t & tCommon ) const;

private:
	const int m_iDocs;
	vex::Vector_T<uint64_t> m_dTerms;  ///< FNV hashes of the words, ascending and unique
	vex::Vector_T<int> m_dListStarts;  ///< in the rows, and one more for the end
	vex::Vector_T<int> m_dRows;		   ///< of each word, ascending
	vex::Vector_T<uint64_t> m_dKeyMap; ///< a bit for each word, by the highest bits of its hash
	int m_iKeyShift = 0;
	vex::Vector_T<uint64_t> m_dBloom;	  ///< the parts of all words, laid out like those of a query; or empty
	vex::Vector_T<uint64_t> m_dDocBlooms; ///< the same for each of several documents

	uint64_t HasKey ( uint32_t uKey ) const
	{
		const uint32_t uBit = uKey >> m_iKeyShift;
		return m_dKeyMap[uBit / 64] >> uBit % 64 & 1;
	}
	bool HasAny ( VecTraits_T<const uint64_t> dTerms ) const;
	bool FindLists ( VecTraits_T<const uint64_t> dTerms, Common_t & tCommon ) const;
	bool FindCommon ( Common_t & tCommon ) const;
};
