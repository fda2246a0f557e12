// All queries of an index: by their ids, and by the words of the documents that may match them.

#pragma once

#include "percolate/parsed_query.h"
#include "percolate/queries_by_word.h"

#include <memory>

struct StoredQueryKey_t
{
	uint64_t m_uQueryID = 0;
	StoredQuery_t * m_pQuery = nullptr; ///< owned by the list
};

class QueryList_c
{
public:
	QueryList_c () = default;
	~QueryList_c ();
	QueryList_c ( QueryList_c && rhs ) noexcept { Swap ( rhs ); }
	QueryList_c & operator= ( QueryList_c && ) = delete;
	void Swap ( QueryList_c & rhs ) noexcept;

	int64_t GetLength () const { return m_dQueries.GetLength (); }
	/// Their ids ascend.
	VecTraits_T<const StoredQueryKey_t> GetAll () const { return m_dQueries; }
	const QueriesByWord_c & GetByWord () const { return m_tByWord; }
	int GetTermsOnly () const { return m_iTermsOnly; }

	/// The place of the first query whose id is not below this one.
	int64_t FindPlace ( uint64_t uID ) const;
	bool Contains ( uint64_t uID ) const;
	uint64_t GetLastID () const { return m_dQueries.IsEmpty () ? 0 : m_dQueries.Last ().m_uQueryID; }

	/// A query with the same id goes.
	void Put ( std::unique_ptr<StoredQuery_t> pQuery );
	/// At ascending places.
	void RemoveAt ( VecTraits_T<const int64_t> dPlaces );

private:
	vex::Vector_T<StoredQueryKey_t> m_dQueries;
	QueriesByWord_c m_tByWord;
	int m_iTermsOnly = 0;
};
