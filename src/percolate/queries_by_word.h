// Stored queries by the words that documents must have to match them. A query lies in the list of one word that it
// needs, the one with the fewest queries so far, or in several lists where one of several words is enough. A document
// is looked up by its words, and nearly all queries are never looked at.

#pragma once

#include "base/vector.h"

#include <cstdint>
#include <unordered_map>

struct StoredQuery_t;

/// Most lists are short.
struct ShortRelimit_t
{
	static int64_t Relimit ( int64_t iLimit, int64_t iWant )
	{
		return iWant < 8 ? std::max ( 2 * iLimit, iWant ) : vex::DefaultRelimit::Relimit ( iLimit, iWant );
	}
};

class QueriesByWord_c
{
public:
	struct Entry_t
	{
		StoredQuery_t * m_pQuery;
		uint32_t m_dKeys[2]; ///< what else a match needs: see KeyMap_c
	};
	using List_t = vex::Vector_T<Entry_t, vex::DefaultCopy_T<Entry_t>, ShortRelimit_t>; ///< ids ascend

	void Add ( StoredQuery_t & tQuery );
	/// Their ids ascend.
	void Remove ( VecTraits_T<StoredQuery_t * const> dQueries );

	/// Null for no queries.
	const List_t * Find ( uint64_t uTerm ) const
	{
		const auto tFound = m_hLists.find ( uTerm );
		return tFound == m_hLists.end () ? nullptr : &tFound->second;
	}
	/// Those that need no certain word: to be looked at for every document.
	const List_t * GetOthers () const { return Find ( NO_WORD ); }

private:
	static constexpr uint64_t NO_WORD = 1; ///< no word has this number

	std::unordered_map<uint64_t, List_t> m_hLists; ///< none is empty

	class Needs_c;
	class Terms_c;
};
