/*
 * Merges the live rows and words of several segments in memory into the files of one disk chunk.
 * Rows and words each go through a heap of cursors, one cursor per segment, so that rows come out
 * by ascending id and each word once, with its documents from all segments in order. The rows have
 * to be written first: they set the smallest id, from which the word lists count their documents.
 * The kill list comes next, and the header last, as the earlier steps fill in its counts and
 * positions. The first step that fails ends the run.
 */
#include "rt/disk_chunk_writer.h"

#include "rt/field_lengths.h"

#include "base/io_throttle.h"
#include "base/writer.h"
#include "plainindex/index_header.h"
#include "plainindex/minmax_index.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/posting_writer.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/segment_codecs.h"

#include <algorithm>
#include <memory>

namespace
{
/// The words of one segment, and the documents of the current one.
struct WordCursor_t
{
	const RtSegment_t & m_tSegment;
	// The place of the segment in the saved state. It decides between cursors that are at the same
	// word.
	const int m_iOrder;
	const bool m_bKeywords;
	RtWordReader_t m_tWords;
	// Null once the segment has no more words; such a cursor must not be in the heap.
	const RtWord_t * m_pWord;
	RtDocReader_t m_tDocs;
	// Null before BeginWord(), and again after the last live document of the word.
	const RtDoc_t * m_pDoc = nullptr;

	// The first word is read at once, so that the cursor can be compared. The document reader gets
	// an empty word only to exist until BeginWord() replaces it.
	WordCursor_t ( const RtSegment_t & tSegment, int iOrder, const SegmentFormat_t & tFormat )
		: m_tSegment ( tSegment ), m_iOrder ( iOrder ), m_bKeywords ( tFormat.m_bKeywords ),
		  m_tWords ( *tSegment.m_pStreams, tFormat.m_bKeywords, tFormat.m_iCheckpointStep ),
		  m_pWord ( m_tWords.UnzipWord () ), m_tDocs ( *tSegment.m_pStreams, RtWord_t () )
	{
	}
	// Goes on to the next document that is still alive. The streams keep killed ones, so without
	// this check their hits would get into the chunk although WriteRows() leaves out their rows.
	void NextDoc ()
	{
		do
			m_pDoc = m_tDocs.UnzipDoc ();
		while ( m_pDoc && !m_tSegment.m_pKilledIds->m_dIds.IsEmpty () &&
				m_tSegment.m_pKilledIds->Contains ( m_pDoc->m_uDocumentId ) );
	}
	void BeginWord ()
	{
		// Needs a word that isn't null, and has to come before the word reader moves on, since the
		// current word tells where the documents are.
		m_tDocs = RtDocReader_t ( *m_tSegment.m_pStreams, *m_pWord );
		NextDoc ();
	}
};

// For heaps, which have the greatest at the top
bool WordComesLater ( const WordCursor_t * a, const WordCursor_t * b )
{
	const int iOrder = vexCompareRtWords ( *a->m_pWord, *b->m_pWord, a->m_bKeywords );
	// For equal words the cursor of the earlier segment leaves the heap first.
	return iOrder ? iOrder > 0 : a->m_iOrder > b->m_iOrder;
}
bool DocComesLater ( const WordCursor_t * a, const WordCursor_t * b )
{
	return a->m_pDoc->m_uDocumentId > b->m_pDoc->m_uDocumentId;
}

class ChunkWriter_c
{
public:
	// Keeps references to the state, the setup, the format and the error text, so all of them must
	// outlive the writer.
	ChunkWriter_c ( const CVexString & sBase, const RtSavedState_t & tState, const CVexReconfigureSetup & tSetup,
		const SegmentFormat_t & tFormat, CVexString & sError )
		: m_sBase ( sBase ), m_tState ( tState ), m_tSetup ( tSetup ), m_tFormat ( tFormat ),
		  m_tSchema ( tSetup.m_tSchema ), m_sError ( sError ), m_tMvaAttrs ( m_tSchema ),
		  m_dStringAttrs ( vexStringAttrs ( m_tSchema ) ), m_tHeader ( tState.m_tTotals ), m_tLengths ( m_tSchema )
	{
		m_tIndexSettings = tSetup.m_tSettings;
		// The setup may say otherwise, but this writer has one layout: rows in a file of their
		// own, hits inline and none left out.
		m_tIndexSettings.m_eDocinfo = VEX_DOCINFO_EXTERN;
		m_tIndexSettings.m_eHitFormat = VEX_HIT_FORMAT_INLINE;
		m_tIndexSettings.m_eHitless = VEX_HITLESS_NONE;
		m_tIndexSettings.m_iEmbeddedLimit = m_tIndexSettings.GetLiveEmbeddedLimit ();
	}
	bool Run () { return WriteRows () && WriteWords () && WriteKillList () && WriteHeader (); }

private:
	const CVexString m_sBase;
	const RtSavedState_t & m_tState;
	const CVexReconfigureSetup & m_tSetup;
	const SegmentFormat_t & m_tFormat;
	const CVexSchema & m_tSchema;
	CVexString & m_sError;
	const MvaAttrs_t m_tMvaAttrs;
	const vex::Vector_T<int> m_dStringAttrs;
	CVexIndexSettings m_tIndexSettings;
	// Starts with the totals of the saved state. WriteRows() replaces the document count by that
	// of the rows it writes.
	BuildHeader_t m_tHeader;
	FieldLengths_c m_tLengths;
	CVexWriter m_tRows;
	CVexWriter m_tMva;
	CVexWriter m_tStrings;

	CVexString Path ( const char * sExt ) const { return vexFormat ( "%s.%s", m_sBase.scstr (), sExt ); }
	bool WriteRows ();
	void CopyValues ( const RtRows_t & tFrom, uint32_t * pRow );
	CVexDict * CreateDict ();
	bool WriteWords ();
	void WriteWord ( vex::Vector_T<WordCursor_t *> & dCursors, CVexHitBuilder & tBuilder );
	bool WriteKillList ();
	bool WriteHeader ();
};
} // namespace

// Appends the lists and strings of a row to the files of the chunk and turns its offsets into the
// segment's pools into offsets into these files. The row must be a copy, as it is changed in
// place. Offset 0 means no value and stays as it is.
void ChunkWriter_c::CopyValues ( const RtRows_t & tFrom, uint32_t * pRow )
{
	uint32_t * pAttrs = vexRowAttrs ( pRow );
	bool bFirst = true;
	for ( int iAttr : m_tMvaAttrs.m_dAttrs )
	{
		const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
		const uint64_t uOffset = GetRowAttr ( pAttrs, tLocator );
		if ( !uOffset )
			continue;
		// The id goes ahead of the first list of a row only; a row without lists leaves nothing in
		// the file.
		if ( std::exchange ( bFirst, false ) )
			m_tMva.PutOffset ( int64_t ( vexRowDocid ( pRow ) ) );
		const uint32_t * pList = tFrom.m_dMvaPool.Begin () + uOffset;
		// Offsets count words, not bytes: a list that starts at byte 12 gets offset 3. The
		// position has to be taken before the list is written.
		vexSetRowAttr ( pAttrs, tLocator, uint64_t ( m_tMva.GetPos () ) / sizeof ( uint32_t ) );
		// The first word of a list tells how many follow, so one that starts with 4 takes 5 words,
		// or 20 bytes. The sum is made in 64 bits, where the greatest count can't wrap around to
		// 0.
		m_tMva.PutBytes ( pList, ( int64_t ( *pList ) + 1 ) * int64_t ( sizeof ( uint32_t ) ) );
	}
	for ( int iAttr : m_dStringAttrs )
	{
		const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
		const uint64_t uOffset = GetRowAttr ( pAttrs, tLocator );
		VecTraits_T<const uint8_t> dValue;
		if ( !uOffset )
			continue;
		const bool bValue = vexGetPoolValue ( tFrom.m_pTexts->m_dPool, uOffset, dValue ) && !dValue.IsEmpty ();
		// A value that is empty or can't be read becomes 0, the same as none.
		vexSetRowAttr ( pAttrs, tLocator, bValue ? uint64_t ( m_tStrings.GetPos () ) : 0 );
		if ( bValue )
		{
			const uint8_t * pValue = tFrom.m_pTexts->m_dPool.Begin () + uOffset;
			// Copies from the offset to the end of the value, with whatever precedes the value
			// itself. If the offset is 50 and the value lies in bytes 52 to 59, 10 bytes are
			// copied.
			m_tStrings.PutBytes ( pValue, dValue.end () - pValue );
		}
	}
}

bool ChunkWriter_c::WriteRows ()
{
	if ( !m_tRows.OpenFile ( Path ( "vxa" ), m_sError ) || !m_tMva.OpenFile ( Path ( "vxm" ), m_sError ) ||
		 !m_tStrings.OpenFile ( Path ( "vxs" ), m_sError ) )
		return false;
	// Fills the start of both files, so that no real value can get offset 0.
	m_tMva.PutDword ( 0 );
	m_tStrings.PutByte ( 0 );

	struct RowCursor_t
	{
		const RtRows_t * m_pRows;
		RtRowIterator_t m_tRows;
		const uint32_t * m_pRow;
	};
	vex::Vector_T<std::shared_ptr<RowCursor_t>> dCursors;
	int64_t iRows = 0;
	for ( const SegmentPtr_t & pSegment : m_tState.m_dSegments )
	{
		// Counts dead rows as well, which makes it an upper limit for the size of the min-max
		// index below.
		iRows += pSegment->m_pRows->m_iRowCount;
		auto pCursor = std::make_shared<RowCursor_t> ( RowCursor_t{ pSegment->m_pRows.Ptr (),
			RtRowIterator_t ( *pSegment->m_pRows, pSegment->m_pKilledIds->m_dIds ), nullptr } );
		pCursor->m_pRow = pCursor->m_tRows.GetNextAliveRow ();
		// A segment without live rows stays out, so each cursor in the heap has a row.
		if ( pCursor->m_pRow )
			dCursors.Add ( pCursor );
	}
	auto fnLater = [] ( const std::shared_ptr<RowCursor_t> & a, const std::shared_ptr<RowCursor_t> & b )
	{ return vexRowDocid ( a->m_pRow ) > vexRowDocid ( b->m_pRow ); };
	std::make_heap ( dCursors.begin (), dCursors.end (), fnLater );

	AttrIndexBuilder_t tMinMax ( m_tSchema );
	CVexFixedVector<uint32_t> dMinMax ( tMinMax.GetMaxWords ( iRows ) );
	dMinMax.Fill ( 0 );
	tMinMax.Prepare ( dMinMax.Begin () );
	vex::Vector_T<uint32_t> dRow;
	dRow.Resize ( m_tSchema.GetStride () );
	m_tHeader.m_iTotalDocuments = 0;
	while ( !dCursors.IsEmpty () )
	{
		std::pop_heap ( dCursors.begin (), dCursors.end (), fnLater );
		RowCursor_t & tCursor = *dCursors.Last ();
		// The first row has the smallest id. One less is stored, so that ids in the word lists
		// begin at 1: rows 100 and 105 give 99, and their documents become 1 and 6.
		if ( !m_tHeader.m_iTotalDocuments++ )
			m_tHeader.m_uMinDocid = vexRowDocid ( tCursor.m_pRow ) - 1;
		// this also proves that the lists lie in their pool
		if ( !tMinMax.Collect ( tCursor.m_pRow, tCursor.m_pRows->m_dMvaPool, m_sError, false ) )
			return false;
		m_tLengths.Add ( tCursor.m_pRow );
		// The segment's row is const and must keep its own offsets, so only the copy is changed.
		// Collect() above needs the original, whose offsets fit the segment's pool.
		std::copy_n ( tCursor.m_pRow, dRow.GetLength (), dRow.begin () );
		CopyValues ( *tCursor.m_pRows, dRow.Begin () );
		m_tRows.PutBytes ( dRow.Begin (), dRow.GetLengthBytes () );
		// The cursor is at the end of the vector, out of the heap, while its row changes. Then it
		// is pushed back or dropped.
		tCursor.m_pRow = tCursor.m_tRows.GetNextAliveRow ();
		if ( tCursor.m_pRow )
			std::push_heap ( dCursors.begin (), dCursors.end (), fnLater );
		else
			dCursors.Resize ( dCursors.GetLength () - 1 );
	}
	// Counted in words, too: 10 rows of 6 words put the min-max index at 60.
	m_tHeader.m_iMinMaxIndex = m_tRows.GetPos () / int64_t ( sizeof ( uint32_t ) );
	if ( m_tHeader.m_iTotalDocuments )
	{
		tMinMax.FinishCollect ();
		m_tRows.PutBytes ( dMinMax.Begin (), tMinMax.GetWords () * int64_t ( sizeof ( uint32_t ) ) );
	}
	if ( m_tStrings.GetPos () > MAX_CHUNK_TEXTS )
		return vexFail ( m_sError, "resulting .vxs file is over 4 GB" );
	return m_tRows.CloseFile () && m_tMva.CloseFile () && m_tStrings.CloseFile ();
}

/// The words come as they were stored, so the dictionary gets the morphology alone.
CVexDict * ChunkWriter_c::CreateDict ()
{
	CVexDictSettings tSettings;
	tSettings.m_sMorphology = m_tSetup.m_pDict->GetSettings ().m_sMorphology;
	tSettings.m_bKeywordsDict = m_tFormat.m_bKeywords;
	auto fnCreate = tSettings.m_bKeywordsDict ? vexCreateDictionaryKeywords : vexCreateDictionaryCRC;
	return fnCreate ( tSettings, nullptr, m_tSetup.m_pTokenizer.Ptr (), m_sBase.cstr (), false, m_sError );
}

/// The documents of the word that all cursors are at.
void ChunkWriter_c::WriteWord ( vex::Vector_T<WordCursor_t *> & dCursors, CVexHitBuilder & tBuilder )
{
	CVexAggregateHit tWord;
	// In a dictionary of keywords all words have the id 1, and the text tells them apart.
	tWord.m_uWordID = m_tFormat.m_bKeywords ? 1 : dCursors[0]->m_pWord->m_uWordKey;
	if ( m_tFormat.m_bKeywords )
		tWord.m_sKeyword = dCursors[0]->m_pWord->m_sWord + 1;
	tBuilder.SetWord ( tWord );
	// Goes backwards, so that an element moved into the gap has been looked at already. Segments
	// where all documents of the word are dead drop out here.
	for ( int64_t i = dCursors.GetLength (); i--; )
	{
		dCursors[i]->BeginWord ();
		if ( !dCursors[i]->m_pDoc )
			dCursors.RemoveFast ( i );
	}
	std::make_heap ( dCursors.begin (), dCursors.end (), DocComesLater );
	while ( !dCursors.IsEmpty () )
	{
		std::pop_heap ( dCursors.begin (), dCursors.end (), DocComesLater );
		WordCursor_t & tCursor = *dCursors.Last ();
		const uint64_t uDocID = tCursor.m_pDoc->m_uDocumentId - m_tHeader.m_uMinDocid;
		RtHitReader_t tHits ( *tCursor.m_tSegment.m_pStreams, *tCursor.m_pDoc );
		// A hit of 0 ends the list.
		while ( uint32_t uHit = tHits.UnzipHit () )
			tBuilder.AddHit ( uDocID, uHit, nullptr );
		tCursor.NextDoc ();
		if ( tCursor.m_pDoc )
			std::push_heap ( dCursors.begin (), dCursors.end (), DocComesLater );
		else
			dCursors.Resize ( dCursors.GetLength () - 1 );
	}
}

bool ChunkWriter_c::WriteWords ()
{
	static constexpr int MEMORY = 8388608;
	CVexRefcountedPtr<CVexDict> pDict ( CreateDict () );
	if ( !pDict )
		return false;
	CVexAutofile tTempDict ( Path ( "vxi.tmp" ), O_RDWR | O_CREAT | O_TRUNC, m_sError, true );
	CVexAutofile tDictFile;
	if ( tTempDict.GetFD () < 0 || tDictFile.Open ( Path ( "vxi" ), O_RDWR | O_CREAT | O_TRUNC, m_sError ) < 0 )
		return false;
	CVexHitBuilder tBuilder ( m_tIndexSettings, vexGetWriteBuffer (), pDict.Ptr (), m_sError );
	if ( !tBuilder.CreateIndexFiles ( Path ( "vxd" ), Path ( "vxp" ), Path ( "vxe" ) ) )
		return false;
	pDict->DictBegin ( tTempDict, tDictFile, MEMORY );

	vex::Vector_T<std::shared_ptr<WordCursor_t>> dAll;
	vex::Vector_T<WordCursor_t *> dHeap;
	for ( const SegmentPtr_t & pSegment : m_tState.m_dSegments )
	{
		// The length before the addition is the number of the segment: 0, 1, 2 and so on. The heap
		// has plain pointers, so this vector must keep the cursors until the end.
		dAll.Add ( std::make_shared<WordCursor_t> ( *pSegment, int ( dAll.GetLength () ), m_tFormat ) );
		if ( dAll.Last ()->m_pWord )
			dHeap.Add ( dAll.Last ().get () );
	}
	std::make_heap ( dHeap.begin (), dHeap.end (), WordComesLater );
	vex::Vector_T<WordCursor_t *> dSame, dDocs;
	while ( !dHeap.IsEmpty () )
	{
		if ( tBuilder.IsError () )
			return false;
		dSame.Resize ( 0 );
		// Takes all cursors that are at the smallest word. With "apple" in segments 0 and 1 and
		// "fig" in 2, the first round takes 0 and 1, and "fig" waits for the next.
		do
		{
			std::pop_heap ( dHeap.begin (), dHeap.end (), WordComesLater );
			dSame.Add ( dHeap.Pop () );
		} while (
			!dHeap.IsEmpty () && !vexCompareRtWords ( *dHeap[0]->m_pWord, *dSame[0]->m_pWord, m_tFormat.m_bKeywords ) );
		dDocs.Resize ( 0 );
		// WriteWord() empties the list it gets, but the same cursors are needed again to move on
		// to their next words.
		dDocs.Append ( dSame );
		WriteWord ( dDocs, tBuilder );
		for ( WordCursor_t * pCursor : dSame )
		{
			// Only now, after the documents are written: until then the comparison above and
			// BeginWord() need the current word.
			pCursor->m_pWord = pCursor->m_tWords.UnzipWord ();
			if ( !pCursor->m_pWord )
				continue;
			dHeap.Add ( pCursor );
			std::push_heap ( dHeap.begin (), dHeap.end (), WordComesLater );
		}
	}
	// shorter parts of words are found nowhere, so the header must not promise them
	return tBuilder.cidxDone (
		MEMORY, m_tIndexSettings.m_iMinInfixLen, m_tSetup.m_pTokenizer->GetMaxCodepointLength (), m_tHeader );
}

bool ChunkWriter_c::WriteKillList ()
{
	m_tHeader.m_iKillListSize = int ( m_tState.m_dChunkKills.GetLength () );
	return vexWriteIds ( Path ( "vxk" ), m_tState.m_dChunkKills, m_sError );
}

bool ChunkWriter_c::WriteHeader ()
{
	WriteHeader_t tWrite;
	tWrite.m_pSettings = &m_tIndexSettings;
	tWrite.m_pSchema = &m_tSchema;
	tWrite.m_pTokenizer = m_tSetup.m_pTokenizer.Ptr ();
	// The dictionary of the setup with its full settings, not the reduced one from CreateDict(),
	// which only served to write the words.
	tWrite.m_pDict = m_tSetup.m_pDict.Ptr ();
	tWrite.m_pFieldFilter = m_tSetup.m_pFieldFilter.Ptr ();
	tWrite.m_pFieldLens = m_tLengths.m_dSums.Begin ();
	tWrite.m_bWordDict = m_tFormat.m_bKeywords;
	return IndexWriteHeaderFile ( m_tHeader, tWrite, Path ( "vex" ), m_sError );
}

// Each chunk needs a writer of its own, as counts and length sums add up in it.
bool vexWriteDiskChunk ( const CVexString & sBase, const RtSavedState_t & tState, const CVexReconfigureSetup & tSetup,
	const SegmentFormat_t & tFormat, CVexString & sError )
{
	return ChunkWriter_c ( sBase, tState, tSetup, tFormat, sError ).Run ();
}
