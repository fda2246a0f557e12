// New values for attributes of documents, in memory and in disk chunks.

#include "index/binlog.h"
#include "plainindex/plain_index.h"
#include "plainindex/updated_attr.h"
#include "rt/merge_segments.h"
#include "rt/rt_index.h"
#include "rt/update_notes.h"

#include <algorithm>
#include <bit>
#include <optional>

namespace
{
/// Returns the place of the new list.
uint64_t UpdateList ( const UpdatedAttr_t & tAttr, const uint32_t * pValue, RtRows_t & tRows, uint32_t * pRow )
{
	vex::Vector_T<uint32_t> dList;
	vexGetUpdateList ( tAttr.m_eColumn, pValue, dList );
	// The row still holds the place of the old list here; the caller overwrites it with the one
	// returned.
	return tRows.ReplaceList ( GetRowAttr ( vexRowAttrs ( pRow ), tAttr.m_tLocator ), dList );
}

/// Writes all values that have a place. With lists, nobody else may read the rows yet.
void UpdateRow ( const vex::Vector_T<UpdatedAttr_t> & dAttrs, const uint32_t * pValues, RtRows_t & tRows, uint64_t uID )
{
	uint32_t * pRow = const_cast<uint32_t *> ( tRows.FindRow ( uID ) );
	ForEachUpdatedValue ( dAttrs, pValues,
		[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
		{
			if ( tAttr.m_eColumn == VEX_ATTR_JSON )
			{
				// The value is changed inside the shared pool, hence the lock. The row keeps its
				// place in the pool, so there is nothing to write to the row and the lambda
				// returns early.
				CVexScopedLock<CVexMutex> tJson ( tRows.m_pTexts->m_tJsonLock );
				vexUpdateJsonValue ( tAttr, pValue, tRows.m_pTexts->m_dPool.Begin (), pRow, true );
				return;
			}
			const uint64_t uValue = vexIsMvaAttr ( tAttr.m_eColumn )
										? UpdateList ( tAttr, pValue, tRows, pRow )
										: vexGetUpdateBits ( tAttr.m_eColumn, tAttr.m_eValue, pValue );
			vexUpdateRowAttr ( vexRowAttrs ( pRow ), tAttr.m_tLocator, uValue );
		} );
}
} // namespace

/// What goes where, once all of it is found sound.
struct RtIndex_t::Update_t
{
	// The segment is a place in m_dSegments, the document a place in the id list of the update.
	struct InMemory_t
	{
		int64_t m_iSegment;
		int m_iDoc;
	};
	// There is one for each disk chunk, at the same index. Without documents it stays empty and
	// m_pChecked null.
	struct InChunk_t
	{
		vex::Vector_T<int> m_dDocs;
		std::shared_ptr<CVexIndex_VLN::CheckedUpdate_t> m_pChecked;
	};
	// Only a reference: the update must outlive this object.
	const CVexAttrUpdate & m_tUpd;
	UpdateCheck_c m_tCheck;
	vex::Vector_T<UpdatedAttr_t> m_dAttrs;
	bool m_bLists = false;
	bool m_bJson = false;
	vex::Vector_T<InMemory_t> m_dInMemory;
	vex::Vector_T<InChunk_t> m_dInChunks;

	explicit Update_t ( const CVexAttrUpdate & tUpd ) : m_tUpd ( tUpd ), m_tCheck ( tUpd ) {}
	[[nodiscard]] bool FindAttrs ( const CVexSchema & tSchema, CVexString & sError );
};

// Fills m_dAttrs in the order of the request and notes whether lists or JSON are among them, which
// later decides what UpdateMemory() has to copy.
bool RtIndex_t::Update_t::FindAttrs ( const CVexSchema & tSchema, CVexString & sError )
{
	m_dAttrs.Resize ( m_tUpd.m_dAttributes.GetLength () );
	for ( int64_t i = 0; i < m_dAttrs.GetLength (); i++ )
	{
		const CVexString & sName = m_tUpd.m_dAttributes[i];
		if ( !vexFindUpdatedAttr (
				 tSchema, sName, m_tUpd.m_dTypes[i], m_tUpd.m_bIgnoreNonexistent, m_dAttrs[i], sError ) ||
			 !vexCheckUpdatedType ( m_dAttrs[i], sName, sError ) )
			return false;
		m_bLists |= vexIsMvaAttr ( m_dAttrs[i].m_eColumn );
		m_bJson |= m_dAttrs[i].m_eColumn == VEX_ATTR_JSON;
	}
	return true;
}

// Returns how many documents were found, or -1 with the reason. All checks come first, then the
// log, then the writes, so a refused update or a failed log leaves every value as it was. A
// negative iIndex means the whole update, otherwise just that one of it.
int RtIndex_t::UpdateAttributes ( const CVexAttrUpdate & tAll, int iIndex, CVexString & sError, CVexString & sWarning )
{
	CVexAttrUpdate tUpd = iIndex < 0 ? tAll : vexGetOneOfUpdate ( tAll, iIndex );
	if ( tUpd.m_dDocids.IsEmpty () )
		return 0;
	for ( int64_t i = 0; i < tUpd.m_dRows.GetLength (); i++ )
		if ( const uint32_t * pRow = std::exchange ( tUpd.m_dRows[i], nullptr ) )
			tUpd.m_dDocids[i] = vexRowDocid ( pRow ); // rows may have moved since the search that found them

	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	Update_t tFound ( tUpd );
	const UpdateCheck_c & tCheck = tFound.m_tCheck;
	// The order matters: CheckUpdate() needs the attributes that FindAttrs() has found, and
	// Finish() judges what CheckUpdate() has gathered.
	if ( !CanChange ( sError ) || !tFound.FindAttrs ( m_tSchema, sError ) || !CheckUpdate ( tFound, sError ) ||
		 !tCheck.Finish ( sError, sWarning ) )
		return -1;
	if ( !tCheck.GetDocs () )
		return 0;
	if ( g_pBinlog && !g_pBinlog->BinlogUpdateAttributes ( &m_iTID, GetName (), tUpd ) )
	{
		vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );
		return -1;
	}
	m_iChanges++;
	UpdateMemory ( tFound );
	UpdateChunks ( tFound );
	return tCheck.GetDocs ();
}

bool RtIndex_t::CheckUpdate ( Update_t & tUpdate, CVexString & sError )
{
	UpdateCheck_c & tCheck = tUpdate.m_tCheck;
	const vex::Vector_T<SegmentPtr_t> & dSegments = m_pContents->m_dSegments;
	tUpdate.m_dInChunks.Resize ( m_pContents->m_dChunks.GetLength () );
	int64_t iChunk;
	for ( int i = 0; i < tUpdate.m_tUpd.m_dDocids.GetLength (); i++ )
	{
		const uint64_t uID = tUpdate.m_tUpd.m_dDocids[i];
		const uint32_t * pRow = nullptr;
		int64_t iSegment = dSegments.GetLength ();
		// Goes from the last segment to the first and stops with iSegment at the hit. Of 3
		// segments it tries 2, then 1; if the row is in 1, iSegment stays 1. Disk chunks are asked
		// only when no segment has the document alive, and an id found nowhere is skipped.
		while ( !pRow && iSegment-- )
			pRow = dSegments[iSegment]->FindAliveRow ( uID );
		if ( pRow )
		{
			bool bAny;
			if ( !tCheck.FindPlaces ( tUpdate.m_dAttrs, i, dSegments[iSegment]->m_pRows->m_pTexts->m_dPool.Begin (),
					 pRow, bAny, sError ) )
				return false;
			// A row in which none of the values has a place needs no write.
			if ( bAny )
				tUpdate.m_dInMemory.Add ( { iSegment, i } );
		}
		else if ( m_pContents->FindInChunks ( uID, iChunk ) )
			tUpdate.m_dInChunks[iChunk].m_dDocs.Add ( i );
	}
	for ( int64_t i = 0; i < tUpdate.m_dInChunks.GetLength (); i++ )
		if ( Update_t::InChunk_t & tIn = tUpdate.m_dInChunks[i]; !tIn.m_dDocs.IsEmpty () )
		{
			// Each chunk checks all of its documents in one call. The result is kept for
			// WriteUpdate(), which runs only when every chunk has agreed.
			tIn.m_pChecked =
				static_cast<CVexIndex_VLN &> ( *m_pContents->m_dChunks[i] ).CheckUpdate ( tCheck, tIn.m_dDocs, sError );
			if ( !tIn.m_pChecked )
				return false;
		}
	return true;
}

/// Searches read rows as they are, so lists and a save need copies, which are shown when they are done.
void RtIndex_t::UpdateMemory ( Update_t & tUpdate )
{
	const vex::Vector_T<SegmentPtr_t> & dSegments = m_pContents->m_dSegments;
	std::optional<ContentsChange_c> tNew;
	const auto fnRows = [&] ( int64_t iSegment ) -> RtRows_t &
	{
		const SegmentPtr_t & pOld = dSegments[iSegment];
		RtRows_t & tOld = *pOld->m_pRows;
		const bool bNewTexts = tUpdate.m_bJson && tOld.m_pTexts->m_bSaving;
		// Plain values go straight into the shared rows if no save is reading them. JSON needs a
		// copy of the texts only while those are being saved.
		if ( !tUpdate.m_bLists && !tOld.m_bSaving && !bNewTexts )
			return tOld;
		if ( !tNew )
			tNew.emplace ( *this );
		SegmentPtr_t & pNew = ( *tNew )->m_dSegments[iSegment];
		// A segment is copied once: its second document finds a pointer that differs from the old
		// one and gets the same copy.
		if ( pNew.Ptr () != pOld.Ptr () )
			return *pNew->m_pRows;
		pNew = new RtSegment_t ( *pOld );
		pNew->m_pRows = new RtRows_t ( tOld );
		// The save goes on with the old rows; the flag came along with the copy and does not hold
		// for it.
		pNew->m_pRows->m_bSaving = false;
		pNew->m_pRows->DropUnusedLists ( m_tSchema );
		// Otherwise the new rows share their texts with the old ones.
		if ( bNewTexts )
			pNew->m_pRows->m_pTexts = new RtTexts_t ( *tOld.m_pTexts );
		return *pNew->m_pRows;
	};
	const CVexAttrUpdate & tUpd = tUpdate.m_tUpd;
	for ( const auto & [iSegment, iDoc] : tUpdate.m_dInMemory )
	{
		UpdateRow ( tUpdate.m_dAttrs, tUpd.m_dPool.Begin () + tUpd.m_dRowOffset[iDoc], fnRows ( iSegment ),
			tUpd.m_dDocids[iDoc] );
		if ( m_pUpdatedRows )
			m_pUpdatedRows->Add ( { iSegment, tUpd.m_dDocids[iDoc] } );
		if ( iSegment < m_iSavingSegments ) // the new chunk gets them as updates
			m_pSegmentNotes->m_tValues.Add ( tUpdate.m_tCheck, iDoc );
	}
	// Has to come last: dSegments refers to the contents that are replaced here, and searches
	// should see the copies only with all values in them.
	if ( tNew )
		tNew->Publish ();
}

void RtIndex_t::UpdateChunks ( Update_t & tUpdate )
{
	for ( int64_t i = 0; i < tUpdate.m_dInChunks.GetLength (); i++ )
	{
		const Update_t::InChunk_t & tIn = tUpdate.m_dInChunks[i];
		// Also keeps the null m_pChecked of such a chunk from being used below.
		if ( tIn.m_dDocs.IsEmpty () )
			continue;
		// UpdateMemory() may have published new contents since the check, but it replaces only
		// segments, so i still means the chunk that was checked.
		CVexIndex_VLN & tChunk = static_cast<CVexIndex_VLN &> ( *m_pContents->m_dChunks[i] );
		tChunk.WriteUpdate ( *tIn.m_pChecked );
		// Collects what has changed in chunks; Truncate() sets it back to 0.
		m_uDirtyAttrs |= tChunk.GetAttributeStatus ();
		for ( int iDoc : tIn.m_dDocs )
			if ( m_pChunkNotes )
				m_pChunkNotes->m_tValues.Add ( tUpdate.m_tCheck, iDoc );
	}
}
