// The attribute rows of both indexes as one file, with the lists and texts that they point to.

#include "plainindex/merge/merge_index.h"

#include "index/attr_update.h"
#include "index/packed_attrs.h"
#include "query/filter.h"

/// The rows of one index that are still to come. The id is the highest of all behind the last one.
struct IndexMerge_c::RowCursor_t
{
	const RowTable_c & m_tRows;
	int64_t m_iRow = 0;

	const uint32_t * GetRow () const { return m_iRow < m_tRows.GetRows () ? m_tRows.GetRow ( m_iRow ) : nullptr; }
	uint64_t GetID () const { return GetRow () ? vexRowDocid ( GetRow () ) : UINT64_MAX; }
};

// Walks both row tables side by side in ascending order of ids and takes the lower row each time.
// With rows 1, 2 and 3 in the older index and 2 and 5 in the newer one, it takes 1, drops the
// older 2, then takes the newer 2, 3 and 5. m_dKilled must ascend too, since pKilled only moves
// forward.
bool IndexMerge_c::MergeRows ()
{
	AttrIndexBuilder_t tMinMax ( m_tSchema );
	// The rows of both before any is dropped: an upper bound for what the loop below can write.
	int64_t iTotal = m_tDst.m_tRows.GetRows () + m_tSrc.m_tRows.GetRows ();
	int64_t iMinMaxWords = tMinMax.GetMaxWords ( iTotal );
	if ( iMinMaxWords > INT_MAX )
		return vexFail ( m_sError, "attribute files over 128 GB are not supported (projected_minmax_size=%li)",
			long ( iMinMaxWords ) );
	if ( iTotal > INT_MAX )
		return vexFail ( m_sError, "indexes over 2B docs are not supported (projected_docs=%li)", long ( iTotal ) );
	CVexFixedVector<uint32_t> dMinMax ( iMinMaxWords );
	dMinMax.Fill ( 0 );
	tMinMax.Prepare ( dMinMax.Begin () );

	RowCursor_t tDst{ m_tDst.m_tRows };
	RowCursor_t tSrc{ m_tSrc.m_tRows };
	const uint64_t * pKilled = m_tOptions.m_dKilled.begin ();
	while ( tDst.GetRow () || tSrc.GetRow () )
	{
		if ( IsStopped () )
			return false;
		uint64_t uDst = tDst.GetID ();
		uint64_t uSrc = tSrc.GetID ();
		if ( tDst.GetRow () )
		{
			while ( pKilled < m_tOptions.m_dKilled.end () && *pKilled < uDst )
				pKilled++;
			bool bKilled = pKilled < m_tOptions.m_dKilled.end () && *pKilled == uDst;
			bool bDropped = bKilled || uDst == uSrc;
			// The filter comes last, as a killed or replaced row needs no look at its lists and
			// texts.
			if ( !bDropped && m_tOptions.m_pDstFilter )
			{
				if ( !CheckOffsets ( tDst.GetRow () ) )
					return false;
				bDropped = IsRejected ( tDst.GetRow () );
			}
			if ( bDropped )
			{
				// Notes only replaced and rejected ids, in the ascending order that MergeSide_c
				// needs.
				if ( !bKilled )
					m_dDropped.Add ( uDst );
				tDst.m_iRow++;
				continue;
			}
		}
		// A side that has run out has the id UINT64_MAX and loses this comparison. While the older
		// side has a row, equal ids do not get here, because that row was dropped above.
		bool bDst = uDst < uSrc;
		RowCursor_t & tTaken = bDst ? tDst : tSrc;
		if ( !TakeRow ( bDst ? m_tDst : m_tSrc, tTaken.GetRow (), tMinMax ) )
			return false;
		tTaken.m_iRow++;
	}

	if ( m_iRowsWritten >= INT_MAX )
		return vexFail (
			m_sError, "index over %d documents not supported (got %li documents)", INT_MAX, long ( m_iRowsWritten ) );
	// Without rows the file stays empty and gets no minima and maxima either.
	if ( !m_iRowsWritten )
		return true;
	tMinMax.FinishCollect ();
	m_tRows.PutBytes ( dMinMax.Begin (), tMinMax.GetWords () * int64_t ( sizeof ( uint32_t ) ) );
	return true;
}

bool IndexMerge_c::IsRejected ( const uint32_t * pRow ) const
{
	CVexMatch tMatch;
	tMatch.m_uDocID = vexRowDocid ( pRow );
	tMatch.m_pStatic = vexRowAttrs ( pRow );
	return !m_tOptions.m_pDstFilter->Eval ( tMatch );
}

/// The filter follows them, before TakeRow() proves the same of the rows that stay.
bool IndexMerge_c::CheckOffsets ( const uint32_t * pRow )
{
	const auto fnFail = [&] ( const char * sProblem )
	{ return vexFail ( m_sError, "broken index: %s, id=%lu", sProblem, (unsigned long)vexRowDocid ( pRow ) ); };
	const VecTraits_T<const uint32_t> dMva = m_tDst.GetMvaPool ();
	for ( int iAttr : m_tMvaAttrs.m_dAttrs )
	{
		const uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), m_tSchema.GetAttr ( iAttr ).m_tLocator );
		// Offset 0 stands for no list, so it passes even when the pool is empty.
		if ( uOffset >= uint64_t ( dMva.GetLength () ) && uOffset )
			return fnFail ( "mva offset out of bounds" );
		// A list is a word with its length and then that many words, and the last of them must lie
		// in the pool too. In a pool of 10 words, length 2 at offset 7 ends at word 9 and passes;
		// length 3 does not.
		if ( uOffset && uOffset + dMva[int64_t ( uOffset )] >= uint64_t ( dMva.GetLength () ) )
			return fnFail ( "mva list out of bounds" );
	}
	for ( int iAttr : m_dStringAttrs )
	{
		const uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), m_tSchema.GetAttr ( iAttr ).m_tLocator );
		VecTraits_T<const uint8_t> dValue;
		if ( uOffset && !vexGetPoolValue ( m_tDst.GetStringPool (), uOffset, dValue ) )
			return fnFail ( "string offset out of bounds" );
	}
	return true;
}

bool IndexMerge_c::TakeRow ( const CVexIndex_VLN & tIndex, const uint32_t * pRow, AttrIndexBuilder_t & tMinMax )
{
	// one look at the values, which may be updated meanwhile
	m_dRow.Resize ( m_tSchema.GetStride () );
	std::transform ( pRow, pRow + m_dRow.GetLength (), m_dRow.begin (), vexLoadRowWord );
	pRow = m_dRow.Begin ();
	// this also proves that the lists lie in their pool, so it comes before they are copied
	if ( !tMinMax.Collect ( pRow, tIndex.GetMvaPool (), m_sError, true ) )
		return false;
	// Rows come in ascending order, so the first has the lowest id. The base is one below it, so
	// that no row's id counted from it is 0.
	if ( !m_iRowsWritten++ )
		m_uMinDocid = vexRowDocid ( pRow ) - 1;
	int iFieldLens = m_tSchema.GetAttrId_FirstFieldLen ();
	for ( int i = 0; iFieldLens >= 0 && i < m_tSchema.GetFieldsCount (); i++ )
		m_dFieldLens[i] +=
			int64_t ( GetRowAttr ( vexRowAttrs ( pRow ), m_tSchema.GetAttr ( iFieldLens + i ).m_tLocator ) );

	// Changes the offsets in m_dRow to places in the new files, so the row can be written only
	// afterwards.
	if ( !CopyValues ( tIndex, m_dRow.begin () ) )
		return false;
	m_tRows.PutBytes ( m_dRow.Begin (), m_dRow.GetLengthBytes () );
	return true;
}

bool IndexMerge_c::CopyValues ( const CVexIndex_VLN & tIndex, uint32_t * pRow )
{
	uint32_t * pAttrs = vexRowAttrs ( pRow );
	bool bFirst = true;
	for ( int iAttr : m_tMvaAttrs.m_dAttrs )
	{
		const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
		uint64_t uOffset = GetRowAttr ( pAttrs, tLocator );
		if ( !uOffset )
			continue;
		// The id goes once before the first list of a row; a row without lists writes nothing. It
		// also keeps offset 0 free to mean no list.
		if ( std::exchange ( bFirst, false ) )
			m_tMva.PutOffset ( int64_t ( vexRowDocid ( pRow ) ) );
		const uint32_t * pList = tIndex.GetMvaPool ().Begin () + uOffset;
		// The position before the list is written becomes its offset. Three documents with one
		// list each, of 2, 1 and 1 items, get offsets 2, 7 and 11: two words for the id, then the
		// length and the items.
		vexSetRowAttr ( pAttrs, tLocator, uint64_t ( m_tMva.GetPos () ) / sizeof ( uint32_t ) );
		m_tMva.PutBytes ( pList, ( int64_t ( *pList ) + 1 ) * int64_t ( sizeof ( uint32_t ) ) );
	}
	for ( int iAttr : m_dStringAttrs )
	{
		const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
		uint64_t uOffset = GetRowAttr ( pAttrs, tLocator );
		if ( !uOffset )
			continue;
		VecTraits_T<const uint8_t> dValue;
		if ( !vexGetPoolValue ( tIndex.GetStringPool (), uOffset, dValue ) )
			return vexFail (
				m_sError, "broken index: string offset out of bounds, id=%lu", (unsigned long)vexRowDocid ( pRow ) );
		// An empty text takes no bytes and gets offset 0, the same as no text.
		vexSetRowAttr ( pAttrs, tLocator, dValue.IsEmpty () ? 0 : uint64_t ( m_tStrings.GetPos () ) );
		if ( dValue.IsEmpty () )
			continue;
		uint8_t dLength[3];
		m_tStrings.PutBytes ( dLength, vexPackStrlen ( dLength, int ( dValue.GetLength () ) ) );
		m_tStrings.PutBytes ( dValue.Begin (), dValue.GetLength () );
	}
	return CheckSizes ();
}

/// Rows refer to texts by 32-bit bytes, and to lists by 32-bit words.
bool IndexMerge_c::CheckSizes ()
{
	// The position is the end of the last text, which began lower, so exactly 4 GB still passes.
	// This runs after each row, so an offset that no longer fits in 32 bits stops the merge.
	if ( m_tStrings.GetPos () > int64_t ( 1 ) << 32 )
		return vexFail ( m_sError, "resulting .vxs file is over 4 GB" );
	return m_tMva.GetPos () <= int64_t ( 1 ) << 34 || vexFail ( m_sError, "resulting .vxm file is over 16 GB" );
}
