/*
 * Steps through the words of one index and the documents of each word, leaves out dropped and
 * rejected ones, and passes on the others either decoded or as copied bytes. Open() has to succeed
 * first and already reads the first word. Each word then takes BeginWord(), NextDoc() until it
 * returns false, EndWord() if documents were copied, and NextWord(). Copied documents learn their
 * new hitlist places at once, while the hitlists themselves wait for EndRun(). The running counts
 * include documents that were left out, because the skiplist and the dictionary count them too.
 */
#include "plainindex/merge/merge_side.h"

#include "base/seek_near.h"
#include "query/filter.h"

MergeSide_c::MergeSide_c (
	const CVexIndex_VLN & tIndex, VecTraits_T<const uint64_t> dDropped, const IVexFilter * pFilter )
	: m_tIndex ( tIndex ), m_dDropped ( dDropped ), m_pFilter ( pFilter ),
	  m_tMetDropped ( tIndex.GetSettings ().m_eDocinfo == VEX_DOCINFO_EXTERN ? 0 : int ( dDropped.GetLength () ) )
{
}

bool MergeSide_c::Open ( CVexString & sError )
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	// names may lead to newer files by now
	if ( !m_tDoclists.Setup ( m_tIndex.m_tDoclistFile, sError ) ||
		 !m_tHitlists.Setup ( m_tIndex.m_tHitlistFile, sError ) || !MarkDropped ( sError ) )
		return false;
	m_tDictReader.SetMapping ( m_tIndex.m_tWordlist.GetBuffer (), m_tIndex.GetIndexFileName ( "vxi" ).cstr () );
	m_tScanner = std::make_unique<DictScanner_c> ( m_tDictReader, m_tIndex.m_tWordlist, tSettings.m_eHitless );
	m_pQword = OpenPostings ();
	if ( tSettings.m_eDocinfo == VEX_DOCINFO_INLINE )
	{
		// The decoder writes the inline attributes of each document here, so the buffer needs its
		// full size before the first NextDoc().
		m_dRow.Reset ( m_tIndex.GetMatchSchema ().GetRowSize () );
		m_pQword->m_iInlineAttrs = int ( m_dRow.GetLength () );
		m_pQword->m_pInlineFixup = m_tIndex.m_dMinRow.Begin ();
	}
	else
		m_pAhead = std::make_unique<ListsAhead_c> (
			m_tIndex.m_tWordlist, tSettings.m_eHitless, OpenPostings (), m_tDoclists, m_tHitlists );
	// Rows 5 and 7 give 2 / 64 = 0, which is below 2 rows, so bits are used. Rows 5 and 1000 give
	// 995 / 64 = 15, and IsRejected() looks up each id in the rows.
	const RowTable_c & tRows = m_tIndex.m_tRows;
	const int64_t iRows = tRows.GetRows ();
	// A bit for each id answers fastest. With more than 64 a row the rows themselves do, without more memory.
	if ( m_pFilter && tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN && iRows &&
		 ( vexRowDocid ( tRows.GetRow ( iRows - 1 ) ) - vexRowDocid ( tRows.GetRow ( 0 ) ) ) / 64 < uint64_t ( iRows ) )
	{
		CVexReader tReader;
		tReader.SetMapping (
			{ reinterpret_cast<const uint8_t *> ( m_tIndex.m_tAttr.Begin () ), m_tIndex.m_tAttr.GetLengthBytes () },
			m_tIndex.GetIndexFileName ( "vxa" ).cstr () );
		if ( !m_tRowIDs.emplace ().Init ( m_tIndex.GetMatchSchema ().GetRowSize (), iRows, tReader, sError ) )
			return false;
	}
	return NextWord ( sError );
}

// Each call gives a reader with its own positions over the same mapped lists. Open() makes a
// second one for the look-ahead, so that it does not move the one that decodes.
std::unique_ptr<DiskIndexQwordTraits_c> MergeSide_c::OpenPostings ()
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	std::unique_ptr<DiskIndexQwordTraits_c> pQword (
		vexCreateDiskQword ( tSettings.m_eHitFormat == VEX_HIT_FORMAT_INLINE,
			tSettings.m_eDocinfo == VEX_DOCINFO_INLINE, false, false, false ) );
	// Lists of a built keywords dictionary lie in another order than its words: reads would take half of the time.
	pQword->m_rdDoclist.SetMapping ( m_tDoclists, m_tIndex.m_tDoclistFile.GetFilename () );
	pQword->m_rdHitlist.SetMapping ( m_tHitlists, m_tIndex.m_tHitlistFile.GetFilename () );
	pQword->m_uMinDocid = m_tIndex.m_uMinDocid;
	return pQword;
}

// The readers are checked before the dictionary moves on, so an error belongs to the word just
// read. The end of the dictionary is no failure: the result is true and HasWord() turns false.
bool MergeSide_c::NextWord ( CVexString & sError )
{
	if ( m_pAhead )
		m_pAhead->NextWord ();
	// what a cut file lacks reads as the end of the word before
	for ( const CVexReader * pReader : { &m_pQword->m_rdDoclist, &m_pQword->m_rdHitlist } )
		if ( pReader->IsError () || pReader->IsEof () )
			return vexFail ( sError, "broken index: %s: %s", pReader->GetFilename ().scstr (),
				pReader->IsError () ? pReader->GetErrorMessage ().scstr () : "unexpected eof" );

	DictScanner_c::Result_e eResult;
	do
		eResult = m_tScanner->Next ();
	while ( eResult == DictScanner_c::BLOCK_END );
	m_bWord = eResult == DictScanner_c::WORD;
	if ( eResult == DictScanner_c::CUT || ( m_bWord && GetWord ().m_bWrongDelta ) )
		return vexFail ( sError, "broken dictionary %s", m_tDictReader.GetFilename ().scstr () );
	if ( m_bWord )
		m_pQword->m_bHasHitlist = m_tIndex.GetSettings ().m_eHitless != VEX_HITLESS_ALL && !GetWord ().m_bHitless;
	return true;
}

// Orders by id, and by text among equal ids. A side without a word comes last. With both at their
// end the result is 1, so the caller must ask HasWord() first.
int MergeSide_c::CompareWord ( const MergeSide_c & tOther ) const
{
	if ( !m_bWord || !tOther.m_bWord )
		return m_bWord ? -1 : 1;
	const ScannedWord_t & a = GetWord ();
	const ScannedWord_t & b = tOther.GetWord ();
	if ( a.m_uWordID != b.m_uWordID )
		return a.m_uWordID < b.m_uWordID ? -1 : 1;
	return strcmp ( a.m_sWord, b.m_sWord );
}

void MergeSide_c::BeginWord ()
{
	const ScannedWord_t & tWord = GetWord ();
	// NextWord() set this flag for the word, and it has to outlast the reset of the decoder.
	bool bHasHitlist = m_pQword->m_bHasHitlist;
	m_pQword->ResetDecoderState ();
	m_pQword->m_bHasHitlist = bHasHitlist;
	m_pQword->m_rdDoclist.SeekTo ( tWord.m_iDoclistOffset, 0 );
	// The ids of each word start from the low end again, and so must the search in the list.
	m_pDropped = m_dDropped.begin ();

	m_iDocs = 0;
	m_iHits = 0;
	m_bSkips = m_bGap = false;
	m_iRunStart = 0;
	m_tBlock = { 0, tWord.m_iDoclistOffset, 0 };
	m_iBlock = 0;
	const VecTraits_T<const uint8_t> dSkiplists = m_tIndex.m_tSkiplists;
	// a count at its limit may stand for more, so what is copied could not be told from it
	if ( tWord.m_iSkiplistOffset <= 0 || tWord.m_iSkiplistOffset >= dSkiplists.GetLength () ||
		 tWord.m_iHits == INT_MAX || m_pFilter )
		return;
	m_tSkiplist = ByteCursor_c ( { dSkiplists.Begin () + tWord.m_iSkiplistOffset,
		size_t ( dSkiplists.GetLength () - tWord.m_iSkiplistOffset ) } );
	// Block 0 begins where the decoder already stands, so the first place to read is that of block
	// 1. After the early return above m_iBlock stays 0, and each document is decoded.
	m_iBlock = 1;
	NextBlock ();
}

/// Reads the place of block m_iBlock.
void MergeSide_c::NextBlock ()
{
	m_tBlock.ReadNext ( m_tSkiplist );
	// With blocks of 128 documents, a word with 256 has no block 2, as 2 * 128 is not below 256.
	if ( m_tSkiplist.IsEof () || int64_t ( m_iBlock ) * VEX_SKIPLIST_BLOCK >= GetWord ().m_iDocs )
		m_iBlock = 0;
}

bool MergeSide_c::MarkDropped ( CVexString & sError )
{
	static constexpr uint64_t MAX_BITS = 64; // for each entry: no more room than the list takes
	if ( m_dDropped.IsEmpty () )
		return true;
	const uint64_t uFirst = m_dDropped[0];
	const uint64_t uLast = m_dDropped.end ()[-1];
	// Two ids that are 630 apart give 630 / 64 = 9, not below 2 entries, so IsDropped() will
	// search the list. 100 ids over a span of 6300 give 98 and get their bits.
	if ( ( uLast - uFirst ) / MAX_BITS >= uint64_t ( m_dDropped.GetLength () ) )
		return true;
	if ( !m_tDroppedIDs.Alloc ( uFirst, uLast, sError ) )
		return false;
	for ( uint64_t uDocid : m_dDropped )
		m_tDroppedIDs.Add ( uDocid );
	return true;
}

void MergeSide_c::SeekDropped ()
{
	// ids ascend, so each search begins where the last one ended
	const uint64_t * const pFirst = m_dDropped.begin ();
	m_pDropped = pFirst + vexSeekNear ( m_pDropped - pFirst, m_dDropped.GetLength (),
							  [=, this] ( int64_t i ) { return pFirst[i] < m_uDocID; } );
}

bool MergeSide_c::IsDropped ()
{
	// The bits settle it alone, unless the document is dropped and such documents are counted:
	// then its place in the list is needed as well.
	if ( !m_tDroppedIDs.IsEmpty () )
		if ( const bool bDropped = m_tDroppedIDs.Has ( m_uDocID ); !bDropped || m_tMetDropped.IsEmpty () )
			return bDropped;
	SeekDropped ();
	const bool bDropped = m_pDropped < m_dDropped.end () && *m_pDropped == m_uDocID;
	// One bit for each entry, so a document counts once however many words it has.
	if ( bDropped && !m_tMetDropped.IsEmpty () )
		m_tMetDropped.SetBit ( int ( m_pDropped - m_dDropped.begin () ) );
	return bDropped;
}

bool MergeSide_c::IsRejected ()
{
	if ( !m_pFilter )
		return false;
	CVexMatch tMatch;
	tMatch.m_uDocID = m_uDocID;
	switch ( m_tIndex.GetSettings ().m_eDocinfo )
	{
	case VEX_DOCINFO_EXTERN:
		// the filter has seen all rows; a document without one can never pass it
		return !( m_tRowIDs ? m_tRowIDs->Contains ( m_uDocID ) : m_tIndex.HasDocid ( m_uDocID ) );
	case VEX_DOCINFO_INLINE: tMatch.m_pDynamic = m_dRow.Begin (); break;
	default: break;
	}
	bool bPasses = m_pFilter->Eval ( tMatch );
	tMatch.m_pDynamic = nullptr; // it stays ours
	// A hash, because the same document is rejected again with each of its words but must count
	// once.
	if ( !bPasses )
		m_hMetRejected.Acquire ( int64_t ( m_uDocID ) );
	return !bPasses;
}

bool MergeSide_c::NextDoc ()
{
	while ( true )
	{
		m_uDocID = m_pQword->GetNextDoc ( m_dRow.Begin () ).m_uDocID;
		if ( !m_uDocID )
			return false;
		// Counted before the check below: CopyBlocks() and EndWord() compare these with numbers of
		// the old list, where documents that are passed over still stand.
		m_iDocs++;
		m_iHits += m_pQword->m_uMatchHits;
		if ( ( m_dDropped.IsEmpty () || !IsDropped () ) && !IsRejected () )
			break;
		// A negative position is the only hit itself, so nothing is missing from the hitlists
		// then.
		m_bGap |= m_pQword->m_iHitlistPos >= 0;
	}
	m_pQword->SeekHitlist ( m_pQword->m_iHitlistPos );
	return true;
}

bool MergeSide_c::CopyDocuments ( CVexHitBuilder & tBuilder, uint64_t uMinDocid, uint64_t uBefore, CVexString & sError )
{
	const int64_t iHitlist = m_pQword->m_iHitlistPos;
	if ( iHitlist < 0 )
		tBuilder.AddHit ( m_uDocID - uMinDocid, uint32_t ( iHitlist ), nullptr ); // the only one
	else
	{
		// EndRun() copies all bytes from the first hitlist of a run to the end of its last. So a
		// run must end before a hitlist that was left out, and also where places do not ascend.
		if ( std::exchange ( m_bGap, false ) || iHitlist <= m_iRunLast )
			EndRun ( tBuilder );
		if ( !m_iRunStart )
		{
			// The document before must be complete, as the position read next fixes where the run
			// will lie. If a hitlist at 100 goes to 40, the shift is -60, wrapped around, and the
			// next one at 130 goes to 70.
			tBuilder.CloseDocument ();
			m_iRunStart = iHitlist;
			m_uRunShift = uint64_t ( tBuilder.GetHitlistPos () - iHitlist );
		}
		m_iRunLast = iHitlist;
		tBuilder.CopyDocument ( m_uDocID - uMinDocid, m_pQword->m_uMatchHits, m_pQword->m_dQwordFields.m_dMask[0],
			int64_t ( uint64_t ( iHitlist ) + m_uRunShift ) );
	}
	return CopyBlocks ( tBuilder, uMinDocid, uBefore, sError );
}

/// Blocks stay blocks only where as many documents stand before them as before.
bool MergeSide_c::CopyBlocks ( CVexHitBuilder & tBuilder, uint64_t uMinDocid, uint64_t uBefore, CVexString & sError )
{
	// Passes over blocks whose beginning the decoder has already left behind.
	while ( m_iBlock && int64_t ( m_iBlock ) * VEX_SKIPLIST_BLOCK < m_iDocs )
	{
		m_iBlock++;
		NextBlock ();
	}
	if ( !m_iBlock || m_iDocs != tBuilder.GetDocs () )
		return true;
	SeekDropped ();
	// Bytes may go over only up to the other side's next document or the next dropped one,
	// whichever is lower. The base id of an entry belongs to the last document before its block,
	// so the loop below compares that.
	if ( m_pDropped < m_dDropped.end () )
		uBefore = std::min ( uBefore, *m_pDropped );

	// The first hitlist behind the current document is stored as a distance to the one before, so that one must have
	// gone over last.
	const bool bRun = m_iRunStart && !m_bGap;
	int64_t & iBase = GetHitlistBase ();
	const uint64_t uOldMin = m_pQword->m_uMinDocid;
	int iDocs = m_iDocs;
	m_dBlocks.Resize ( 0 );
	SkiplistEntry_t tEnd;
	// Goes to the furthest block that fits. In a word of 300 documents without changes, in blocks
	// of 128, document 1 leads to the start of block 2: documents 2 to 256 go over as bytes, and
	// the last 44 are decoded.
	while ( m_iBlock && m_tBlock.m_uBaseDocid + uOldMin < uBefore && ( bRun || m_tBlock.m_iBaseHitlistPos == iBase ) )
	{
		tEnd = m_tBlock;
		iDocs = m_iBlock * VEX_SKIPLIST_BLOCK;
		m_dBlocks.Add ( { tEnd.m_uBaseDocid + uOldMin - uMinDocid, tEnd.m_iOffset,
			bRun ? int64_t ( uint64_t ( tEnd.m_iBaseHitlistPos ) + m_uRunShift ) : 0 } );
		m_iBlock++;
		NextBlock ();
	}
	if ( iDocs == m_iDocs )
		return true;
	// The entry comes from the index, so it must point ahead of the reader and into the doclists
	// before a length is taken from it.
	if ( tEnd.m_iOffset <= m_pQword->m_rdDoclist.GetPos () || tEnd.m_iOffset >= m_tDoclists.GetLength () ||
		 tEnd.m_iBaseHitlistPos < iBase )
		return vexFail ( sError, "broken index: wrong skiplist in %s", m_tIndex.GetIndexFileName ( "vxe" ).cstr () );
	tBuilder.CopyBlocks ( m_pQword->m_rdDoclist, m_dBlocks, iDocs - m_iDocs );
	// Leaves the decoder as if it had read the copied documents itself, since the next id and
	// hitlist are stored as distances from these values.
	m_pQword->m_tDoc.m_uDocID = uOldMin + tEnd.m_uBaseDocid;
	iBase = tEnd.m_iBaseHitlistPos;
	if ( bRun )
		m_iRunLast = iBase;
	m_iDocs = iDocs;
	m_bSkips = true;
	return true;
}

void MergeSide_c::EndRun ( CVexHitBuilder & tBuilder )
{
	if ( !m_iRunStart )
		return;
	CVexReader & tHitlists = m_pQword->m_rdHitlist;
	// Only the beginning of the last hitlist is known, so its end is found by reading up to the 0
	// that closes it.
	tHitlists.SeekTo ( m_iRunLast, 0 );
	while ( tHitlists.UnzipInt () )
		;
	const int64_t iEnd = tHitlists.GetPos ();
	tHitlists.SeekTo ( m_iRunStart, 0 );
	tBuilder.CopyHitlists ( tHitlists, iEnd - m_iRunStart );
	m_pQword->SeekHitlist ( m_pQword->m_iHitlistPos ); // the current document may still need it
	m_iRunStart = m_iRunLast = 0;
}

bool MergeSide_c::EndWord ( CVexHitBuilder & tBuilder, CVexString & sError )
{
	EndRun ( tBuilder );
	if ( !m_bSkips )
		return true;
	// Hits in copied blocks were not decoded, so they are what the dictionary counts beyond the
	// decoded ones. With 300 documents of 2 hits each, 45 of them decoded, that is 600 - 90 = 510.
	tBuilder.AddHits ( GetWord ().m_iHits - m_iHits );
	// NextDoc() must have reached the end of the list by now. A skiplist that led to a wrong place
	// then shows as a wrong count.
	return m_iDocs == GetWord ().m_iDocs ||
		   vexFail ( sError, "broken index: wrong skiplist in %s", m_tIndex.GetIndexFileName ( "vxe" ).cstr () );
}

// Where the word has hitlists, this reads all hits of the document to find their fields, so none
// are left for NextHit(). m_uWordPos carries the number of hits, not a position.
CVexAggregateHit MergeSide_c::GetAggregate ()
{
	CVexAggregateHit tHit;
	tHit.m_bAggregate = true;
	tHit.m_uWordPos = m_pQword->m_uMatchHits;
	tHit.m_dFieldMask = m_pQword->m_dQwordFields;
	// masks in the file end at field 31; for words without hitlists the higher fields count from 0 again
	if ( m_pQword->m_bHasHitlist )
		while ( uint32_t uHit = NextHit () )
			tHit.m_dFieldMask.Set ( HitPos::GetField ( uHit ) % 32 );
	return tHit;
}
