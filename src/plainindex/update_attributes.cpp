// Changes values of attributes in the rows in memory. All checks and allocations come first, then the log, then the
// writes, which cannot fail.

#include "index/binlog.h"
#include "match/query_cache.h"
#include "plainindex/minmax_index.h"
#include "plainindex/plain_index.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/update_arena.h"
#include "plainindex/updated_attr.h"

#include <bit>

namespace
{
// One document to change. The pointers lead into the rows of the index and the pool of the update,
// so both must stay in place until WriteUpdate is done.
struct UpdatedRow_t
{
	uint32_t * m_pRow; ///< its document id first
	const uint32_t * m_pValues;
	// The row's lists follow from here in the order in which ForEachUpdatedValue visits them. With
	// two list columns the first row starts at 0 and the second at 2.
	int m_iFirstList; ///< in the lists of the update
};

/// The new lists, in the arena already. Until they are taken, they go with this object.
class NewLists_c
{
public:
	NewLists_c ( int iTag, bool bAccepted ) : m_iTag ( iTag ), m_bAccepted ( bAccepted ) {}
	~NewLists_c ()
	{
		for ( int iIndex : m_dIndexes )
			if ( iIndex >= 0 )
				g_tUpdateArena.TaggedFreeIndex ( m_iTag, iIndex );
	}
	// A copy would free the same lists a second time.
	NewLists_c ( const NewLists_c & ) = delete;
	NewLists_c & operator= ( const NewLists_c & ) = delete;

	int GetLength () const { return int ( m_dIndexes.GetLength () ); }
	bool Add ( EVexAttr eColumn, const uint32_t * pRow, const uint32_t * pValue )
	{
		vexGetUpdateList ( eColumn, pValue, m_dList );
		int iIndex = -1;
		// An empty list takes no room but still adds its -1 below, so that entries stay in step
		// with the values visited.
		if ( !m_dList.IsEmpty () )
		{
			m_bTooLong = !m_bAccepted && m_dList.GetLength () > MAX_UPDATED_LIST;
			if ( !m_bTooLong )
				iIndex = g_tUpdateArena.AddList ( m_iTag, pRow, m_dList.GetLength (), m_bAccepted );
			if ( iIndex < 0 )
				return false;
			memcpy (
				g_pMvaArena + iIndex + UPDATED_LIST_HEADER, m_dList.Begin (), size_t ( m_dList.GetLengthBytes () ) );
		}
		m_dIndexes.Add ( iIndex );
		return true;
	}
	/// Why the last one was not added; else there is no room.
	bool IsTooLong () const { return m_bTooLong; }
	// The caller owns the list from here on. The -1 left behind keeps the destructor from freeing
	// it.
	int Take ( int i ) { return std::exchange ( m_dIndexes[i], -1 ); }

private:
	const int m_iTag;
	const bool m_bAccepted;
	vex::Vector_T<int> m_dIndexes; ///< -1 for an empty list
	vex::Vector_T<uint32_t> m_dList;
	bool m_bTooLong = false;
};

/// Whether a column of this type orders a before b.
bool IsBelow ( EVexAttr eType, uint64_t a, uint64_t b )
{
	// Floats compare by value, since the bits of -1.0 make a larger unsigned integer than those of
	// 1.0. Other columns compare as signed 64-bit numbers.
	return eType == VEX_ATTR_FLOAT ? std::bit_cast<float> ( uint32_t ( a ) ) < std::bit_cast<float> ( uint32_t ( b ) )
								   : int64_t ( a ) < int64_t ( b );
}
} // namespace

void CVexIndex_VLN::WidenMinMax (
	const uint32_t * pRow, const CVexAttrLocator & tLocator, EVexAttr eType, uint64_t uMin, uint64_t uMax )
{
	if ( m_iMinMaxBlocks < 1 || !m_pMinMax )
		return;
	const int64_t iStride = m_tSchema.GetStride ();
	// The limits lie in the same memory as the rows, unless m_tMinMaxComputed holds them.
	uint32_t * pMinMax =
		m_tMinMaxComputed.IsEmpty () ? m_tAttr.GetWritePtr () + m_iMinMaxIndex : m_tMinMaxComputed.GetWritePtr ();
	const int64_t iBlock = ( pRow - m_tAttr.Begin () ) / iStride / VEX_MINMAX_BLOCK;
	// Each block has two rows of limits, minimum and then maximum, and the pair after the last
	// block covers the whole index. They are only widened: when 10 becomes 5 the minimum may drop,
	// but the maximum stays, since finding a smaller one would take a scan of the other rows.
	for ( int64_t iPair : { m_iMinMaxBlocks, iBlock } )
	{
		uint32_t * pMin = vexRowAttrs ( pMinMax + iPair * 2 * iStride );
		uint32_t * pMax = pMin + iStride;
		if ( IsBelow ( eType, uMin, GetRowAttr ( pMin, tLocator ) ) )
			vexUpdateRowAttr ( pMin, tLocator, uMin );
		if ( IsBelow ( eType, GetRowAttr ( pMax, tLocator ), uMax ) )
			vexUpdateRowAttr ( pMax, tLocator, uMax );
	}
}

void CVexIndex_VLN::ForgetCachedResults ()
{
	// also for searches that run: they file what they found under the old id
	QcacheDeleteIndex ( m_iIndexId );
	m_iIndexId = m_tIdGenerator.Inc ();
}

bool CVexIndex_VLN::CanUpdateLists ( const CVexString & sName, bool bAccepted, CVexString & sError ) const
{
	// An accepted update needs no limit, because the arena grants its lists without one.
	if ( !bAccepted && !g_tUpdateArena.HasLimit () )
		return vexFail ( sError, "MVA attribute '%s' can not be updated (MVA arena not initialized)", sName.scstr () );
	return !m_bArenaProhibit ||
		   vexFail ( sError, "MVA attribute '%s' can not be updated (already so many MVA %li, should be less %d)",
			   sName.scstr (), long ( m_tMva.GetLength () ), INT_MAX );
}

// Holds what WriteUpdate needs. If it is dropped before that, m_tLists gives the new lists back to
// the arena.
struct CVexIndex_VLN::CheckedUpdate_t
{
	vex::Vector_T<UpdatedAttr_t> m_dAttrs;
	vex::Vector_T<UpdatedRow_t> m_dRows;
	NewLists_c m_tLists;
};

// Returns the number of documents that the check counted, 0 if there is nothing to change, or -1
// with the reason in sError.
int CVexIndex_VLN::UpdateAttributes (
	const CVexAttrUpdate & tUpd, int iIndex, CVexString & sError, CVexString & sWarning )
{
	// Runs before the lock is taken, as the inner call takes it itself.
	if ( iIndex >= 0 )
		return UpdateAttributes ( vexGetOneOfUpdate ( tUpd, iIndex ), -1, sError, sWarning );
	auto fnFail = [&] ( const char * sText )
	{
		sError = sText;
		return -1;
	};
	if ( !CheckLoaded ( sError ) )
		return -1;
	if ( m_tSettings.m_eDocinfo != VEX_DOCINFO_EXTERN )
		return fnFail ( "docinfo=extern required for updates" );
	// Held from the search for rows to the last write, so that the row pointers and lists gathered
	// by CheckUpdate still fit when WriteUpdate uses them.
	const CVexScopedLock<CVexMutex> tLock ( m_tUpdateLock );
	if ( !m_tRows.GetRows () || m_tAttr.IsEmpty () || tUpd.m_dDocids.IsEmpty () )
		return 0;

	vex::Vector_T<int> dDocs;
	for ( int i = 0; i < tUpd.m_dDocids.GetLength (); i++ )
		dDocs.Add ( i );
	UpdateCheck_c tCheck ( tUpd );
	const std::shared_ptr<CheckedUpdate_t> pChecked = CheckUpdate ( tCheck, dDocs, sError );
	if ( !pChecked || !tCheck.Finish ( sError, sWarning ) )
		return -1;
	if ( !tCheck.GetDocs () )
		return 0;
	// If the log refuses, the rows are as before, and pChecked frees the new lists on return.
	if ( m_bBinlog && g_pBinlog && !g_pBinlog->BinlogUpdateAttributes ( &m_iTID, m_sIndexName.cstr (), tUpd ) )
		return fnFail ( "the update can not be written to the log" );
	WriteUpdate ( *pChecked );
	return tCheck.GetDocs ();
}

std::shared_ptr<CVexIndex_VLN::CheckedUpdate_t> CVexIndex_VLN::CheckUpdate (
	UpdateCheck_c & tCheck, vex::Vector_T<int> & dDocs, CVexString & sError )
{
	const CVexAttrUpdate & tUpd = tCheck.m_tUpd;
	std::shared_ptr<CheckedUpdate_t> pChecked ( new CheckedUpdate_t{ {}, {}, { m_iIndexTag, tUpd.m_bRepeated } } );
	vex::Vector_T<UpdatedAttr_t> & dAttrs = pChecked->m_dAttrs;
	dAttrs.Resize ( tUpd.m_dAttributes.GetLength () );
	for ( int i = 0; i < dAttrs.GetLength (); i++ )
	{
		const CVexString & sName = tUpd.m_dAttributes[i];
		if ( !vexFindUpdatedAttr ( m_tSchema, sName, tUpd.m_dTypes[i], tUpd.m_bIgnoreNonexistent, dAttrs[i], sError ) ||
			 ( vexIsMvaAttr ( dAttrs[i].m_eColumn ) && !CanUpdateLists ( sName, tUpd.m_bRepeated, sError ) ) ||
			 !vexCheckUpdatedType ( dAttrs[i], sName, sError ) )
			return nullptr;
	}

	// Counts the rows alone, since the limits of the blocks may follow them in the same memory.
	const int64_t iRowWords = m_tRows.GetRows () * m_tSchema.GetStride ();
	int64_t iLeft = 0;
	for ( int iDoc : dDocs )
	{
		const uint32_t * pFound = tUpd.m_dRows[iDoc] ? tUpd.m_dRows[iDoc] : FindDocinfo ( tUpd.m_dDocids[iDoc] );
		const int64_t iOffset = pFound ? pFound - m_tAttr.Begin () : -1;
		// Documents that are not found are passed over and do not fail the update: one for the ids
		// 2 and 99 changes 2 alone.
		if ( iOffset < 0 || iOffset >= iRowWords )
			continue;
		uint32_t * pRow = m_tAttr.GetWritePtr () + iOffset;
		bool bAny;
		if ( !tCheck.FindPlaces ( dAttrs, iDoc, m_tString.GetWritePtr (), pRow, bAny, sError ) )
			return nullptr;
		if ( !bAny )
			continue;
		// The 0 gives way to the real number in the loop over the lists below.
		pChecked->m_dRows.Add ( { pRow, tUpd.m_dPool.Begin () + tUpd.m_dRowOffset[iDoc], 0 } );
		// Packs dDocs in place. iLeft cannot overtake the loop, which has read at least as many
		// entries as were kept.
		dDocs[iLeft++] = iDoc;
	}
	dDocs.Resize ( iLeft );

	NewLists_c & tLists = pChecked->m_tLists;
	bool bRoom = true;
	// Lists are allocated only now that every document has passed its checks.
	for ( UpdatedRow_t & tRow : pChecked->m_dRows )
	{
		tRow.m_iFirstList = tLists.GetLength ();
		ForEachUpdatedValue ( dAttrs, tRow.m_pValues,
			[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
			{
				// After the first failure nothing more is added, so IsTooLong still speaks of the
				// list that failed.
				if ( vexIsMvaAttr ( tAttr.m_eColumn ) )
					bRoom = bRoom && tLists.Add ( tAttr.m_eColumn, tRow.m_pRow, pValue );
			} );
	}
	if ( bRoom )
		return pChecked;
	sError = tLists.IsTooLong () ? "an updated MVA list has at most 1019 values, or 509 of 64 bits"
								 : "out of pool memory on MVA update";
	return nullptr;
}

void CVexIndex_VLN::WriteUpdate ( CheckedUpdate_t & tChecked )
{
	for ( const UpdatedRow_t & tRow : tChecked.m_dRows )
	{
		uint32_t * pAttrs = vexRowAttrs ( tRow.m_pRow );
		int iList = tRow.m_iFirstList;
		ForEachUpdatedValue ( tChecked.m_dAttrs, tRow.m_pValues,
			[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
			{
				if ( tAttr.m_eColumn == VEX_ATTR_JSON )
				{
					if ( vexUpdateJsonValue ( tAttr, pValue, m_tString.GetWritePtr (), tRow.m_pRow, true ) )
						m_uAttrsStatus |= ATTRS_STRINGS_UPDATED;
				}
				else if ( vexIsMvaAttr ( tAttr.m_eColumn ) )
				{
					// iList finds the right list only because this walk visits the values in the
					// same order as the one in CheckUpdate that added them.
					SetUpdatedList (
						tRow.m_pRow, tAttr.m_tLocator, tAttr.m_eColumn, tChecked.m_tLists.Take ( iList++ ) );
					m_uAttrsStatus |= ATTRS_MVA_UPDATED;
				}
				else
				{
					vexUpdateRowAttr (
						pAttrs, tAttr.m_tLocator, vexGetUpdateBits ( tAttr.m_eColumn, tAttr.m_eValue, pValue ) );
					// Reads the value back, because a narrow column may keep fewer bits than were
					// given and the limits must cover what is stored.
					const uint64_t uStored = GetRowAttr ( pAttrs, tAttr.m_tLocator );
					WidenMinMax ( tRow.m_pRow, tAttr.m_tLocator, tAttr.m_eColumn, uStored, uStored );
					m_uAttrsStatus |= ATTRS_UPDATED;
				}
			} );
	}
	// Comes after the last write, so that results found halfway through the update are dropped
	// too.
	ForgetCachedResults ();
}

/// Puts a list of the arena into a row, -1 for an empty one, and frees the one that it replaces.
void CVexIndex_VLN::SetUpdatedList ( uint32_t * pRow, const CVexAttrLocator & tLocator, EVexAttr eColumn, int iIndex )
{
	// The row leads to the new list before the old one is freed. A reader that starts after the
	// freeing does not hold the old list back, so it must not find it in the row.
	const uint64_t uOld = GetRowAttr ( vexRowAttrs ( pRow ), tLocator );
	vexUpdateRowAttr ( vexRowAttrs ( pRow ), tLocator, vexArenaOffset ( iIndex ) );
	FreeUpdatedList ( uOld );
	if ( iIndex < 0 )
		return;
	const uint32_t * pList = g_pMvaArena + iIndex + 2;
	const uint32_t uWords = *pList++;
	const bool bWide = eColumn == VEX_ATTR_INT64SET;
	// The length counts words, and the values are sorted, so the first and the last are the
	// extremes. The list (8,9) in 64 bits has 4 words, and its last value starts at word 4 - 2 =
	// 2.
	const uint32_t * pLast = pList + uWords - ( bWide ? 2 : 1 );
	WidenMinMax ( pRow, tLocator, eColumn, bWide ? uint64_t ( vexGetWideValue ( pList ) ) : *pList,
		bWide ? uint64_t ( vexGetWideValue ( pLast ) ) : *pLast );
}
