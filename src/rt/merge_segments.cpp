/*
 * Joins two segments into a new one: first the living rows in the order of their ids, then the
 * words with their documents and hits, and last the infixes, which are built from the finished
 * words. Lists, texts and hits move to new pools, so each place that points to them is written
 * anew. The inputs are only read, but their values may change meanwhile. For that, rows noted as
 * updated are copied a second time over their first copies, once the merged segment exists.
 */
#include "rt/merge_segments.h"

#include "index/attr_update.h"
#include "index/packed_attrs.h"
#include "plainindex/pool_attrs.h"
#include "rt/infix_bloom.h"
#include "rt/segment_codecs.h"

#include <algorithm>

namespace
{
/// Copies rows with their values, which may be updated meanwhile.
class RowCopy_c
{
public:
	explicit RowCopy_c ( const CVexSchema & tSchema )
		: m_tSchema ( tSchema ), m_tMvaAttrs ( tSchema ), m_dStringAttrs ( vexStringAttrs ( tSchema ) )
	{
	}
	void Add ( const uint32_t * pRow, const RtRows_t & tFrom, RtRows_t & tTo ) const;
	/// Once more, over the first copy.
	void Repeat ( const uint32_t * pRow, const RtRows_t & tFrom, uint32_t * pCopy, RtRows_t & tTo );

private:
	const CVexSchema & m_tSchema;
	const MvaAttrs_t m_tMvaAttrs;
	const vex::Vector_T<int> m_dStringAttrs;
	// The row that Repeat is working on; kept between calls to save allocations.
	vex::Vector_T<uint32_t> m_dRow;
};

class SegmentMerge_c
{
public:
	SegmentMerge_c ( const RtSegment_t & tOld, const RtSegment_t & tNew, const SegmentFormat_t & tFormat )
		: m_tOld ( tOld ), m_tNew ( tNew ), m_tFormat ( tFormat ), m_pMerged ( new RtSegment_t ),
		  m_tWords ( *m_pMerged->m_pStreams, tFormat.m_bKeywords, tFormat.m_iCheckpointStep ),
		  m_tDocs ( *m_pMerged->m_pStreams )
	{
	}
	SegmentPtr_t Run ( const CVexSchema & tSchema );

private:
	const RtSegment_t & m_tOld;
	const RtSegment_t & m_tNew;
	const SegmentFormat_t & m_tFormat;
	// Must stand before the two writers: members are initialised in the order of declaration, and
	// both writers take its streams.
	SegmentPtr_t m_pMerged;
	RtWordWriter_t m_tWords;
	RtDocWriter_t m_tDocs;

	void MergeRows ( const CVexSchema & tSchema );
	void MergeWords ();
	void WriteWord ( const RtWord_t * pOld, const RtWord_t * pNew );
	bool CopyWord ( const RtStreams_t & tFrom, RtWord_t tWord );
	void CopyDoc ( const RtStreams_t & tFrom, RtDoc_t tDoc, RtWord_t & tWord );
	uint32_t CopyHits ( const RtStreams_t & tFrom, uint32_t uPlace, uint32_t uHits );
};
} // namespace

/// A text or JSON value behind its length.
static VecTraits_T<const uint8_t> GetStoredText ( const RtTexts_t & tTexts, uint64_t uPlace )
{
	// The pool gives the value without its length, but copies need both. So the result begins at
	// the place itself: a value of 5 bytes behind a length of 1 byte gives 6 bytes. Place 0 means
	// no value.
	VecTraits_T<const uint8_t> dValue;
	if ( !uPlace || !vexGetPoolValue ( tTexts.m_dPool, uPlace, dValue ) || dValue.IsEmpty () )
		return {};
	const uint8_t * pStored = tTexts.m_dPool.Begin () + uPlace;
	return { pStored, dValue.end () - pStored };
}

void RowCopy_c::Add ( const uint32_t * pRow, const RtRows_t & tFrom, RtRows_t & tTo ) const
{
	uint32_t * pCopy = tTo.m_dRowData.AddN ( tFrom.m_iStride );
	// Updates may write to the source row at this time, so it is read once, and all further steps
	// use the copy.
	std::transform ( pRow, pRow + tFrom.m_iStride, pCopy, vexLoadRowWord );
	tTo.TakeLists ( tFrom.m_dMvaPool, m_tMvaAttrs, m_tSchema, pCopy );
	tTo.m_iRowCount++;
	CVexScopedLock<CVexMutex> tJson ( tFrom.m_pTexts->m_tJsonLock );
	VexTightVector_T<uint8_t> & dPool = tTo.m_pTexts->m_dPool;
	for ( int iAttr : m_dStringAttrs )
	{
		const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
		const auto dText = GetStoredText ( *tFrom.m_pTexts, GetRowAttr ( vexRowAttrs ( pCopy ), tLocator ) );
		// The text is appended next, so the present length of the pool is its new place. This must
		// come before Append.
		vexSetRowAttr ( vexRowAttrs ( pCopy ), tLocator, dText.IsEmpty () ? 0 : uint64_t ( dPool.GetLength () ) );
		dPool.Append ( dText );
	}
}

// Builds the whole row in m_dRow and writes it over the copy at the end. Until then the copy still
// tells where its lists and texts lie in the merged pools.
void RowCopy_c::Repeat ( const uint32_t * pRow, const RtRows_t & tFrom, uint32_t * pCopy, RtRows_t & tTo )
{
	m_dRow.Resize ( tFrom.m_iStride );
	std::transform ( pRow, pRow + tFrom.m_iStride, m_dRow.begin (), vexLoadRowWord );
	uint32_t * pAttrs = vexRowAttrs ( m_dRow.begin () );
	for ( int iAttr : m_tMvaAttrs.m_dAttrs )
	{
		const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
		VecTraits_T<const uint32_t> dList;
		if ( vexGetPoolList ( tFrom.m_dMvaPool, GetRowAttr ( pAttrs, tLocator ), dList ) )
			vexSetRowAttr (
				pAttrs, tLocator, tTo.ReplaceList ( GetRowAttr ( vexRowAttrs ( pCopy ), tLocator ), dList ) );
	}
	CVexScopedLock<CVexMutex> tJson ( tFrom.m_pTexts->m_tJsonLock );
	for ( int iAttr : m_dStringAttrs )
	{
		// updates change no text, and no length of a JSON value
		const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
		const auto dText = GetStoredText ( *tFrom.m_pTexts, GetRowAttr ( pAttrs, tLocator ) );
		const uint64_t uPlace = GetRowAttr ( vexRowAttrs ( pCopy ), tLocator );
		// Written over the first copy in place, which works only because the length is the same.
		std::copy ( dText.begin (), dText.end (), tTo.m_pTexts->m_dPool.begin () + uPlace );
		// The row was read from the source and holds the place in the source's pool, so the merged
		// one is put back.
		vexSetRowAttr ( pAttrs, tLocator, uPlace );
	}
	std::copy ( m_dRow.begin (), m_dRow.end (), pCopy );
}

void SegmentMerge_c::MergeRows ( const CVexSchema & tSchema )
{
	const RowCopy_c tCopy ( tSchema );
	RtRows_t & tTo = *m_pMerged->m_pRows;
	tTo.m_iStride = m_tOld.m_pRows->m_iStride;
	// Only a first guess, as dead rows are left out; AddN makes more room when needed.
	tTo.m_dRowData.Reserve (
		std::max ( m_tOld.m_pRows->m_dRowData.GetLength (), m_tNew.m_pRows->m_dRowData.GetLength () ) );
	RtRowIterator_t tOldRows ( *m_tOld.m_pRows, m_tOld.m_pKilledIds->m_dIds );
	RtRowIterator_t tNewRows ( *m_tNew.m_pRows, m_tNew.m_pKilledIds->m_dIds );
	const uint32_t * pOld = tOldRows.GetNextAliveRow ();
	const uint32_t * pNew = tNewRows.GetNextAliveRow ();
	while ( pOld || pNew )
	{
		// For equal ids the row of the newer segment goes first, the same order as for documents
		// in WriteWord.
		const bool bOld = !pNew || ( pOld && vexRowDocid ( pOld ) < vexRowDocid ( pNew ) );
		const RtSegment_t & tFrom = bOld ? m_tOld : m_tNew;
		tCopy.Add ( bOld ? pOld : pNew, *tFrom.m_pRows, tTo );
		if ( bOld )
			pOld = tOldRows.GetNextAliveRow ();
		else
			pNew = tNewRows.GetNextAliveRow ();
	}
	// Dead rows were not copied, so all rows of the merged segment live.
	m_pMerged->m_iLiveRowCount = tTo.m_iRowCount;
}

/// Each document's hits count from 0, so their bytes stay as they are. Returns their new place.
uint32_t SegmentMerge_c::CopyHits ( const RtStreams_t & tFrom, uint32_t uPlace, uint32_t uHits )
{
	const uint8_t * pFrom = tFrom.m_dHitStream.Begin () + uPlace;
	const uint8_t * pEnd = pFrom;
	// A byte below 0x80 ends a number, so counting these bytes finds the end without decoding. For
	// 2 hits in the bytes 05 81 03 09 it stops behind 03. The end of the stream also stops it.
	for ( ; uHits && pEnd < tFrom.m_dHitStream.end (); pEnd++ )
		uHits -= *pEnd < 0x80;
	const uint32_t uNewPlace = uint32_t ( m_pMerged->m_pStreams->m_dHitStream.GetLength () );
	m_pMerged->m_pStreams->m_dHitStream.Append ( { pFrom, pEnd - pFrom } );
	return uNewPlace;
}

void SegmentMerge_c::CopyDoc ( const RtStreams_t & tFrom, RtDoc_t tDoc, RtWord_t & tWord )
{
	tWord.m_uDocCount++;
	tWord.m_uHitCount += tDoc.m_uHitCount;
	// With one hit the document holds the hit itself and no place in the hit stream, so there is
	// nothing to move.
	if ( tDoc.m_uHitCount != 1 )
		tDoc.m_uHitData = CopyHits ( tFrom, tDoc.m_uHitData, tDoc.m_uHitCount );
	m_tDocs.ZipDoc ( tDoc );
}

/// Most words stand in one of the segments only. When all of its documents live, their bytes stay, but for the places
/// of hits. False, with nothing written, for a word that reaches the end of the stream: it may be cut there.
bool SegmentMerge_c::CopyWord ( const RtStreams_t & tFrom, RtWord_t tWord )
{
	VexTightVector_T<uint8_t> & dDocs = m_pMerged->m_pStreams->m_dDocStream;
	// Both lengths are kept to take back what was written when the word turns out to reach the
	// end.
	const int64_t iDocsBefore = dDocs.GetLength ();
	const int64_t iHitsBefore = m_pMerged->m_pStreams->m_dHitStream.GetLength ();
	const uint8_t * const pEnd = tFrom.m_dDocStream.end ();
	if ( !tWord.m_uDocCount || tWord.m_uDoclistPos >= tFrom.m_dDocStream.GetLength () )
		return false;
	const uint8_t * pData = tFrom.m_dDocStream.Begin () + tWord.m_uDoclistPos;
	// Start of the bytes that are read but not yet written. They go out in one piece before each
	// place of hits, and once more behind the loop.
	const uint8_t * pCopied = pData;
	tWord.m_uDoclistPos = m_tDocs.BeginWord ();
	tWord.m_uHitCount = 0;
	for ( uint32_t uLeft = tWord.m_uDocCount; uLeft && pData < pEnd; uLeft-- )
	{
		vexSkipLow ( pData, pEnd ); // id
		vexSkipLow ( pData, pEnd ); // fields
		const uint32_t uHits = uint32_t ( vexUnzipLow ( pData, pEnd ) );
		tWord.m_uHitCount += uHits;
		if ( uHits == 1 )
		{
			vexSkipLow ( pData, pEnd );
			vexSkipLow ( pData, pEnd );
			continue;
		}
		// Writes all up to the old place, then the new place instead of it. If a document with 1
		// hit comes before one with 3, this takes the whole first document and the id, fields and
		// count of the second.
		dDocs.Append ( { pCopied, pData - pCopied } );
		const uint32_t uPlace = uint32_t ( vexUnzipLow ( pData, pEnd ) );
		if ( pData < pEnd )
			vexZipLow ( dDocs, CopyHits ( tFrom, uPlace, uHits ) );
		pCopied = pData;
	}
	// A whole list that ends exactly with the stream comes here too. WriteWord then goes through
	// it document by document, so it is not lost.
	if ( pData == pEnd )
	{
		dDocs.Resize ( iDocsBefore );
		m_pMerged->m_pStreams->m_dHitStream.Resize ( iHitsBefore );
		return false;
	}
	dDocs.Append ( { pCopied, pData - pCopied } );
	m_tWords.ZipWord ( tWord );
	return true;
}

/// The documents of one word, from the segments that have it.
void SegmentMerge_c::WriteWord ( const RtWord_t * pOld, const RtWord_t * pNew )
{
	// Bytes can be copied only if no document has to be left out, so one killed id in the segment
	// is enough to take the slower way.
	if ( !pOld || !pNew )
	{
		const RtSegment_t & tOnly = pOld ? m_tOld : m_tNew;
		if ( tOnly.m_pKilledIds->m_dIds.IsEmpty () && CopyWord ( *tOnly.m_pStreams, pOld ? *pOld : *pNew ) )
			return;
	}
	// An empty word stands in for the segment that lacks it, so the loop below serves one segment
	// as well as two.
	RtDocReader_t tOldDocs ( *m_tOld.m_pStreams, pOld ? *pOld : RtWord_t () );
	RtDocReader_t tNewDocs ( *m_tNew.m_pStreams, pNew ? *pNew : RtWord_t () );
	auto fnNext = [] ( RtDocReader_t & tDocs, const KlistRefcounted_t & tKilled )
	{
		const RtDoc_t * pDoc = tDocs.UnzipDoc ();
		while ( pDoc && !tKilled.m_dIds.IsEmpty () && tKilled.Contains ( pDoc->m_uDocumentId ) )
			pDoc = tDocs.UnzipDoc ();
		return pDoc;
	};
	RtWord_t tWord = pOld ? *pOld : *pNew;
	// Counted again in CopyDoc, because killed documents are dropped.
	tWord.m_uDocCount = tWord.m_uHitCount = 0;
	tWord.m_uDoclistPos = m_tDocs.BeginWord ();
	const RtDoc_t * pOldDoc = fnNext ( tOldDocs, *m_tOld.m_pKilledIds );
	const RtDoc_t * pNewDoc = fnNext ( tNewDocs, *m_tNew.m_pKilledIds );
	while ( pOldDoc || pNewDoc )
	{
		if ( !pNewDoc || ( pOldDoc && pOldDoc->m_uDocumentId < pNewDoc->m_uDocumentId ) )
		{
			CopyDoc ( *m_tOld.m_pStreams, *pOldDoc, tWord );
			pOldDoc = fnNext ( tOldDocs, *m_tOld.m_pKilledIds );
		}
		else
		{
			CopyDoc ( *m_tNew.m_pStreams, *pNewDoc, tWord );
			pNewDoc = fnNext ( tNewDocs, *m_tNew.m_pKilledIds );
		}
	}
	// A word whose documents are all dead is left out of the merged segment.
	if ( tWord.m_uDocCount )
		m_tWords.ZipWord ( tWord );
}

void SegmentMerge_c::MergeWords ()
{
	RtWordReader_t tOldWords ( *m_tOld.m_pStreams, m_tFormat.m_bKeywords, m_tFormat.m_iCheckpointStep );
	RtWordReader_t tNewWords ( *m_tNew.m_pStreams, m_tFormat.m_bKeywords, m_tFormat.m_iCheckpointStep );
	const RtWord_t * pOld = tOldWords.UnzipWord ();
	const RtWord_t * pNew = tNewWords.UnzipWord ();
	while ( pOld || pNew )
	{
		// Negative when only the old segment has the word next, positive when only the new one has
		// it, 0 when both do. Then both are written as one word, and both readers move on.
		const int iOrder = !pOld ? 1 : !pNew ? -1 : vexCompareRtWords ( *pOld, *pNew, m_tFormat.m_bKeywords );
		WriteWord ( iOrder <= 0 ? pOld : nullptr, iOrder >= 0 ? pNew : nullptr );
		if ( iOrder <= 0 )
			pOld = tOldWords.UnzipWord ();
		if ( iOrder >= 0 )
			pNew = tNewWords.UnzipWord ();
	}
}

SegmentPtr_t SegmentMerge_c::Run ( const CVexSchema & tSchema )
{
	MergeRows ( tSchema );
	// Without rows no word can have a document left, so the words are not even read.
	if ( !m_pMerged->m_iLiveRowCount )
		return {};
	MergeWords ();
	BuildSegmentInfixes ( *m_pMerged->m_pStreams, m_tFormat );
	return m_pMerged;
}

SegmentPtr_t vexMergeSegments (
	const RtSegment_t & tA, const RtSegment_t & tB, const CVexSchema & tSchema, const SegmentFormat_t & tFormat )
{
	// The lower serial number counts as old, whichever way the caller passes the two.
	const bool bAOld = tA.m_iSerial <= tB.m_iSerial;
	return SegmentMerge_c ( bAOld ? tA : tB, bAOld ? tB : tA, tFormat ).Run ( tSchema );
}

void vexRepeatUpdates ( VecTraits_T<const UpdatedRow_t> dUpdated, VecTraits_T<const SegmentPtr_t> dSegments,
	VecTraits_T<const SegmentPtr_t> dMerged, const CVexSchema & tSchema )
{
	RowCopy_c tCopy ( tSchema );
	for ( const auto & [iSegment, uID] : dUpdated )
		for ( const SegmentPtr_t & pMerged : dMerged )
			if ( const uint32_t * pRow = pMerged->m_pRows->FindRow ( uID ) )
			{
				const RtRows_t & tFrom = *dSegments[iSegment]->m_pRows;
				tCopy.Repeat ( tFrom.FindRow ( uID ), tFrom, const_cast<uint32_t *> ( pRow ), *pMerged->m_pRows );
			}
}
