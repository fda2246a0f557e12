// For orders that begin with a number of the row, as where the newest are wanted. A full sorter only counts most
// documents, however much they weigh: this condition refuses them before any place of a word is read, and counts them.

#pragma once

#include "index/match_sorter.h"
#include "index/minmax_blocks.h"
#include "index/row_table.h"
#include "query/filter.h"

#include <climits>
#include <utility>

class OutrankedDocs_c final : public IVexFilter
{
public:
	/// The sorter refuses documents whose rows lie between two.
	static bool Refuses ( IVexMatchSorter & tSorter, const uint32_t * pLeast, const uint32_t * pGreatest,
		int iLeastWeight = INT_MIN, int iGreatestWeight = INT_MAX );

	/// All documents pass until there is a run, and behind the last one.
	explicit OutrankedDocs_c ( IVexMatchSorter & tSorter ) : m_tSorter ( tSorter ) {}

	/// Begins with the last of the rows from one on, since these may be the best: with a run of so many, then longer
	/// ones before them. As soon as the sorter refuses the next row, it does so with most, and all that are left are
	/// one run.
	/// Documents without rows have their turn among the others, from uFirst on: orders by the id need no row.
	void Begin (
		const RowTable_c & tRows, const MinMaxBlocks_c & tBlocks, int64_t iFirst, uint64_t uFirst, int64_t iRows );
	/// Each run needs a walk of its own, from its start to its end: a document that is tested twice counts twice. False
	/// when there is none left.
	bool NextRun ();
	/// Lighter documents of the run would only be counted, too: weights decide once all that are kept have the best row
	/// there is, as with a flag that many share.
	int GetLeastWeight () const;
	/// Those that were refused since the last call.
	int64_t TakeCount () { return std::exchange ( m_iRefused, 0 ); }

	bool Eval ( const CVexMatch & tMatch ) const override;
	IdRun_t GetNextIds ( uint64_t uFrom ) const override;

private:
	IVexMatchSorter & m_tSorter;
	RowTable_c m_tRows;
	MinMaxBlocks_c m_tBlocks;
	int64_t m_iFirst = 0;
	uint64_t m_uFirst = 0;	 ///< the least id whose turn is to come
	int64_t m_iEnd = 0;		 ///< the rows from here on had their turn
	int64_t m_iRunRows = 0;	 ///< of the next run
	bool m_bRefuses = false; ///< there is a run
	IdRun_t m_tRun = { 0, DOCID_MAX };

	mutable int64_t m_iRefused = 0;
	// Where the last document lies. Most blocks are refused by one look at their values.
	mutable int64_t m_iBlock = 0;
	mutable uint64_t m_uBlockEnd = 0;
	mutable bool m_bBlockRefused = false;

	/// However much it weighs.
	bool Refuses ( const CVexMatch & tMatch ) const;
	void FindBlock ( uint64_t uDocid ) const;
};
