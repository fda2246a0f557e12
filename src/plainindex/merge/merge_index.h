// Folds a newer plain index into an older one, without indexing any text again. The result is a new file set under the
// base path of the older index followed by ".tmp"; both inputs stay as they are.
//
// Where both have a document, the newer one's row and postings win. Documents of the older index can also be killed by
// id, or rejected by a filter.

#pragma once

#include "plainindex/minmax_index.h"
#include "plainindex/plain_index.h"
#include "plainindex/pool_attrs.h"

#include "base/writer.h"

#include <atomic>

class CVexHitBuilder;
class IVexFilter;
class MergeSide_c;
struct BuildHeader_t;

struct MergeOptions_t
{
	const IVexFilter * m_pDstFilter = nullptr; ///< documents of the older index must pass it
	vex::Vector_T<uint64_t> m_dKilled;		   ///< ids that the older index loses
	bool m_bMergeKillLists = false;
	bool m_bSrcSettings = false;				 ///< the header takes the newer index's settings
	const std::atomic<int> * m_pStops = nullptr; ///< asks to stop when it is not 0
};

class IndexMerge_c
{
public:
	/// Both must be loaded with SetPreopen(): their files may have other names by now, or none. The error stays empty
	/// when the merge was stopped.
	IndexMerge_c ( const CVexIndex_VLN & tDst, const CVexIndex_VLN & tSrc, MergeOptions_t && tOptions,
		CVexIndexProgress & tProgress, CVexString & sError );
	[[nodiscard]] bool Run ();

private:
	struct RowCursor_t;

	const CVexIndex_VLN & m_tDst;
	const CVexIndex_VLN & m_tSrc;
	const CVexIndex_VLN & m_tSettingsIndex;
	MergeOptions_t m_tOptions;
	CVexIndexProgress & m_tProgress;
	CVexString & m_sError;
	const CVexSchema & m_tSchema;
	const MvaAttrs_t m_tMvaAttrs;
	const vex::Vector_T<int> m_dStringAttrs;

	CVexWriter m_tRows;
	CVexWriter m_tMva;
	CVexWriter m_tStrings;
	vex::Vector_T<uint32_t> m_dRow;
	int64_t m_iRowsWritten = 0;
	uint64_t m_uMinDocid = 0;
	/// Documents whose postings the older index loses, ascending.
	vex::Vector_T<uint64_t> m_dDropped;
	int64_t m_iPassedOver = 0; ///< how many of them an index without rows had
	CVexFixedVector<int64_t> m_dFieldLens;

	bool MergeAll ();
	bool IsStopped () const;
	bool HasRows () const;
	static bool HasTextsBelowRows ( const CVexIndex_VLN & tIndex );
	CVexString Path ( const char * sExt ) const;
	bool CheckCompatible ();

	// merge_rows.cpp
	bool MergeRows ();
	bool IsRejected ( const uint32_t * pRow ) const;
	bool CheckOffsets ( const uint32_t * pRow );
	bool TakeRow ( const CVexIndex_VLN & tIndex, const uint32_t * pRow, AttrIndexBuilder_t & tMinMax );
	bool CopyValues ( const CVexIndex_VLN & tIndex, uint32_t * pRow );
	bool CheckSizes ();

	// merge_words.cpp
	bool MergePostings ( DictHeader_t & tDictHeader );
	bool MergeWords ( MergeSide_c & tDst, MergeSide_c & tSrc, CVexHitBuilder & tBuilder );
	bool MergeDocuments ( MergeSide_c * pDst, MergeSide_c * pSrc, bool bHitless, CVexHitBuilder & tBuilder );
	void MergeHits ( MergeSide_c & tDst, MergeSide_c & tSrc, uint64_t uDocID, CVexHitBuilder & tBuilder );

	bool WriteKillList ( int & iKilled );
	bool WriteHeader ( const DictHeader_t & tDictHeader, int iKilled );
};

/// For callers that have loaded both indexes with SetPreopen(); no filter, and the kill-lists are not merged.
[[nodiscard]] bool vexMerge ( const CVexIndex * pDst, const CVexIndex * pSrc, const vex::Vector_T<uint64_t> & dKilled,
	CVexString & sError, CVexIndexProgress & tProgress, const std::atomic<int> * pStops, bool bSrcSettings );
