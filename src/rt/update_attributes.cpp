// New values for attributes of documents, in memory and in disk chunks.

#include "base/log.h"
#include "index/binlog.h"
#include "plainindex/updated_attr.h"
#include "rt/rt_index.h"
#include "rt/update_notes.h"

#include <algorithm>
#include <bit>

namespace
{
/// Writes what it can; counts what does not fit.
bool UpdateRow ( const vex::Vector_T<UpdatedAttr_t> & dAttrs, const uint32_t * pValues, RtRows_t & tRows, uint64_t uID,
	int & iRefused )
{
	uint32_t * pRow = const_cast<uint32_t *> ( tRows.FindRow ( uID ) );
	vex::Vector_T<uint32_t> dList;
	bool bChanged = false;
	ForEachUpdatedValue ( dAttrs, pValues,
		[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
		{
			if ( tAttr.m_eColumn == VEX_ATTR_JSON )
			{
				const bool bDone = vexUpdateJsonValue ( tAttr, pValue, tRows.m_dStringPool.Begin (), pRow, true );
				bChanged |= bDone;
				iRefused += !bDone;
				return;
			}
			uint64_t uValue = 0;
			if ( vexIsMvaAttr ( tAttr.m_eColumn ) )
			{
				vexGetUpdateList ( tAttr.m_eColumn, pValue, dList );
				if ( !dList.IsEmpty () )
				{
					uValue = uint64_t ( tRows.m_dMvaPool.GetLength () );
					tRows.m_dMvaPool.Add ( uint32_t ( dList.GetLength () ) );
					tRows.m_dMvaPool.Append ( dList );
				}
			}
			else
				uValue = vexGetUpdateBits ( tAttr.m_eColumn, tAttr.m_eValue, pValue );
			vexUpdateRowAttr ( pRow + 2, tAttr.m_tLocator, uValue );
			bChanged = true;
		} );
	return bChanged;
}

/// The log gets what is updated, and no more.
CVexAttrUpdate OneOf ( const CVexAttrUpdate & tUpd, int iIndex )
{
	CVexAttrUpdate tOne = tUpd;
	tOne.m_dDocids = { tUpd.m_dDocids[iIndex] };
	tOne.m_dRows = { tUpd.m_dRows[iIndex] };
	tOne.m_dRowOffset = { tUpd.m_dRowOffset[iIndex] };
	return tOne;
}
} // namespace

int RtIndex_t::UpdateAttributes ( const CVexAttrUpdate & tAll, int iIndex, CVexString & sError, CVexString & sWarning )
{
	if ( tAll.m_dDocids.IsEmpty () )
		return 0;
	CVexAttrUpdate tUpd = iIndex < 0 ? tAll : OneOf ( tAll, iIndex );
	for ( int64_t i = 0; i < tUpd.m_dRows.GetLength (); i++ )
		if ( const uint32_t * pRow = std::exchange ( tUpd.m_dRows[i], nullptr ) )
			tUpd.m_dDocids[i] = vexRowDocid ( pRow ); // rows may have moved since the search that found them

	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	if ( m_bDropped && !CanSave ( sError ) )
		return -1;
	vex::Vector_T<UpdatedAttr_t> dAttrs ( tUpd.m_dAttributes.GetLength () );
	bool bLists = false;
	for ( int i = 0; i < dAttrs.GetLength (); i++ )
	{
		if ( !vexFindUpdatedAttr (
				 m_tSchema, tUpd.m_dAttributes[i], tUpd.m_dTypes[i], tUpd.m_bIgnoreNonexistent, dAttrs[i], sError ) ||
			 !vexCheckUpdatedType ( dAttrs[i], tUpd.m_dAttributes[i], sError ) )
			return -1;
		bLists |= vexIsMvaAttr ( dAttrs[i].m_eColumn );
	}

	// With the update lock the lists of segments can't change: it is held by whoever publishes new ones.
	auto fnFind = [this] ( uint64_t uID ) -> RtSegment_t *
	{
		for ( const SegmentPtr_t & pSegment : m_dSegments )
			if ( pSegment->FindAliveRow ( uID ) )
				return pSegment.Ptr ();
		return nullptr;
	};
	if ( tUpd.m_bStrict )
		for ( int64_t i = 0; i < tUpd.m_dDocids.GetLength (); i++ )
			if ( const RtSegment_t * pSegment = fnFind ( tUpd.m_dDocids[i] ) )
			{
				int iWrong = -1;
				ForEachUpdatedValue ( dAttrs, tUpd.m_dPool.Begin () + tUpd.m_dRowOffset[i],
					[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
					{
						if ( tAttr.m_eColumn == VEX_ATTR_JSON &&
							 !vexUpdateJsonValue ( tAttr, pValue, pSegment->m_pRows->m_dStringPool.Begin (),
								 pSegment->FindRow ( tUpd.m_dDocids[i] ), false ) )
							iWrong = int ( &tAttr - dAttrs.Begin () );
					} );
				if ( iWrong >= 0 )
				{
					vexFail ( sError, "attribute '%s' can not be updated (not found or incompatible types)",
						tUpd.m_dAttributes[iWrong].scstr () );
					return -1;
				}
			}

	if ( g_pBinlog && !g_pBinlog->BinlogUpdateAttributes ( &m_iTID, GetName (), tUpd ) )
	{
		vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );
		return -1;
	}
	m_iChanges++;
	m_bMvaUpdated |= bLists;
	std::shared_ptr<CVexAttrUpdate> pNoted;
	const auto fnNote = [&] ( UpdateNotes_c * pNotes, int64_t iDoc )
	{
		if ( !pNotes )
			return;
		if ( !pNoted )
		{
			pNoted = std::make_shared<CVexAttrUpdate> ( tUpd );
			pNoted->m_bIgnoreNonexistent = true;
			pNoted->m_bStrict = false;
		}
		pNotes->Add ( pNoted, int ( iDoc ) );
	};

	int iUpdated = 0;
	int iRefused = 0;
	vex::Vector_T<const RtSegment_t *> dCopied;
	for ( int64_t i = 0; i < tUpd.m_dDocids.GetLength (); i++ )
	{
		const uint64_t uID = tUpd.m_dDocids[i];
		if ( RtSegment_t * pSegment = fnFind ( uID ) )
		{
			// searches may read the old lists, so a new block with room for more takes over
			if ( pSegment->m_pRows->m_bSaving || ( bLists && !dCopied.Contains ( pSegment ) ) )
			{
				CVexRefcountedPtr<RtRows_t> pRows ( new RtRows_t ( *pSegment->m_pRows ) );
				pRows->m_bSaving = false;
				const ListChange_c tChange ( *this );
				pSegment->m_pRows = pRows;
				dCopied.Add ( pSegment );
			}
			iUpdated +=
				UpdateRow ( dAttrs, tUpd.m_dPool.Begin () + tUpd.m_dRowOffset[i], *pSegment->m_pRows, uID, iRefused );
			for ( int iSaving = 0; iSaving < m_iSavingSegments; iSaving++ )
				if ( m_dSegments[iSaving].Ptr () == pSegment )
					fnNote ( m_pSegmentNotes, i );
			continue;
		}
		if ( m_tChunkKills.Contains ( uID ) )
			continue;
		for ( int64_t iChunk = m_dDiskChunkList.GetLength (); iChunk--; )
		{
			CVexIndex & tChunk = *m_dDiskChunkList[iChunk];
			CVexString sChunkError;
			const int iDone = tChunk.UpdateAttributes ( tUpd, int ( i ), sChunkError, sWarning );
			if ( iDone < 0 )
				vexWarning ( "INTERNAL ERROR: index %s chunk %d update failure: %s", GetName (), int ( iChunk ),
					sChunkError.scstr () );
			m_uDirtyAttrs |= tChunk.GetAttributeStatus ();
			iUpdated += std::max ( iDone, 0 );
			if ( iDone > 0 )
				fnNote ( m_pChunkNotes, i );
			if ( iDone > 0 ||
				 std::binary_search ( tChunk.GetKillList (), tChunk.GetKillList () + tChunk.GetKillListSize (), uID ) )
				break;
		}
	}
	if ( iRefused )
	{
		vexFail ( sWarning, "%d attribute(s) can not be updated (not found or incompatible types)", iRefused );
		if ( !iUpdated )
		{
			sError = sWarning;
			return -1;
		}
	}
	return iUpdated;
}
