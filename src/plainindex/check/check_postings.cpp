/*
 * Walks the dictionary word by word and decodes every doclist and hitlist it can reach with one
 * shared reader, comparing the results with the dictionary's counts, the ids of the rows and the
 * stored skiplists. For a word, FindDoclist places the reader, CheckDoclist reads the documents
 * and hands each to CheckHits, and CheckSkiplist then compares the entries noted on the way.
 * Postings_t carries the running totals between these steps. The reader's position carries over
 * from one word to the next, so the steps must keep this order.
 */
#include "plainindex/check/check_index.h"

#include "plainindex/disk_posting_reader.h"
#include "text/word_hit.h"

/// The postings of one word while they are read.
struct IndexCheck_c::Postings_t
{
	const ScannedWord_t & m_tWord;
	const CVexDocidList & m_tDocids;
	DiskIndexQwordTraits_c & m_tQword;
	bool m_bHitless;
	bool m_bInlineHits;

	// Documents read so far, which also tells where a skiplist block begins.
	int m_iDocs = 0;
	int64_t m_iDocHits = 0;						  ///< as the doclist counts them
	int64_t m_iHits = 0;						  ///< as the hitlists hold them
	vex::Vector_T<SkiplistEntry_t> m_dSkiplist{}; ///< what it should be

	/// The hitlist that the next document's distance counts from.
	int64_t GetHitlistBase () const { return m_bInlineHits ? m_tQword.m_iHitPos : m_tQword.m_iHitlistPos; }
};

// Returns false, and so skips the word, just when the offset lies outside the file. An unexpected
// offset inside it is reported for dictionaries without keywords, but the word is still read.
bool IndexCheck_c::FindDoclist ( const ScannedWord_t & tWord, int iWord, CVexReader & tDoclists )
{
	const int64_t iPos = tDoclists.GetPos ();
	if ( iPos == tWord.m_iDoclistOffset )
		return true;
	// keywords come in another order than their doclists
	if ( !m_tIndex.m_tWordlist.IsWordDict () )
		m_tReport.Fail ( "unexpected doclist offset (wordid=%lu(%s)(%d), dictpos=%li, doclistpos=%li)", tWord.m_uWordID,
			tWord.m_sWord, iWord, tWord.m_iDoclistOffset, iPos );
	const int64_t iSize = m_tDoclists.GetLength ();
	if ( tWord.m_iDoclistOffset >= 0 && tWord.m_iDoclistOffset < iSize )
	{
		// Going to the dictionary's offset keeps damage in one doclist from spoiling the words
		// after it.
		tDoclists.SeekTo ( tWord.m_iDoclistOffset, 0 );
		return true;
	}
	m_tReport.Fail ( "unexpected doclist offset, off the file (wordid=%lu(%s)(%d), dictpos=%li, doclistsize=%li)",
		tWord.m_uWordID, tWord.m_sWord, iWord, tWord.m_iDoclistOffset, iSize );
	return false;
}

// Works on the document that GetNextDoc returned last, whose hit count, field mask and hitlist
// position are still in the reader. It must run before the next document is read.
void IndexCheck_c::CheckHits ( Postings_t & tPostings )
{
	DiskIndexQwordTraits_c & tQword = tPostings.m_tQword;
	const uint64_t uWordID = tPostings.m_tWord.m_uWordID;
	const char * sWord = tPostings.m_tWord.m_sWord;
	const uint64_t uDocid = tQword.m_tDoc.m_uDocID;

	FieldMask_t dFields;
	uint32_t uLast = 0;
	int iHits = 0;
	tQword.SeekHitlist ( tQword.m_iHitlistPos );
	// Zero ends a hitlist. A hitless word gets zero at once, so its hitlist is not read.
	while ( uint32_t uHit = tPostings.m_bHitless ? 0 : tQword.GetNextHit () )
	{
		if ( uHit <= uLast )
			m_tReport.Fail ( "hit entries sorting order decreased (wordid=%lu(%s), docid=%lu, hit=%u, last=%u)",
				uWordID, sWord, uDocid, uHit, uLast );
		const int iField = HitPos::GetField ( uHit );
		const int iLastField = HitPos::GetField ( uLast );
		if ( iField == iLastField )
		{
			// The packed hit also carries the field and the end mark, so a greater hit does not
			// yet prove a greater position.
			if ( HitPos::GetPos ( uHit ) <= HitPos::GetPos ( uLast ) )
				m_tReport.Fail ( "hit decreased (wordid=%lu(%s), docid=%lu, hit=%u, last=%u)", uWordID, sWord, uDocid,
					HitPos::GetPos ( uHit ), HitPos::GetPos ( uLast ) );
			// The end mark belongs to the last hit of a field, so no hit of the same field may
			// follow it.
			if ( HitPos::IsEnd ( uLast ) )
				m_tReport.Fail ( "multiple tail hits (wordid=%lu(%s), docid=%lu, hit=0x%x, last=0x%x)", uWordID, sWord,
					uDocid, uHit, uLast );
		}
		else if ( iField < iLastField )
			m_tReport.Fail ( "hit field decreased (wordid=%lu(%s), docid=%lu, hit field=%u, last field=%u)", uWordID,
				sWord, uDocid, unsigned ( iField ), unsigned ( iLastField ) );
		// Fields count from zero: a schema of 3 fields accepts 0, 1 and 2.
		if ( iField < m_tIndex.m_tSchema.GetFieldsCount () )
			dFields.Set ( iField );
		else
			m_tReport.Fail (
				"hit field out of schema (wordid=%lu(%s), docid=%lu, field=%d)", uWordID, sWord, uDocid, iField );
		iHits++;
		uLast = uHit;
	}
	tPostings.m_iHits += iHits;
	if ( tPostings.m_bHitless )
		return;

	if ( iHits != int ( tQword.m_uMatchHits ) )
		m_tReport.Fail ( "doc hit count mismatch (wordid=%lu(%s), docid=%lu, doclist=%d, hitlist=%d)", uWordID, sWord,
			uDocid, int ( tQword.m_uMatchHits ), iHits );
	// the doclist has no bits for the other fields
	if ( m_tIndex.m_tSchema.GetFieldsCount () > 32 )
		tQword.CollectHitMask ();
	// Compares the whole mask, so a field that is set on one side alone is found whichever side it
	// is.
	if ( memcmp ( dFields.m_dMask, tQword.m_dQwordFields.m_dMask, sizeof ( dFields.m_dMask ) ) )
		m_tReport.Fail ( "field mask mismatch (wordid=%lu(%s), docid=%lu)", uWordID, sWord, uDocid );
}

// Reads until GetNextDoc returns id 0. That leaves the reader behind the list, where FindDoclist
// looks first for the next word.
void IndexCheck_c::CheckDoclist ( Postings_t & tPostings )
{
	DiskIndexQwordTraits_c & tQword = tPostings.m_tQword;
	const uint64_t uWordID = tPostings.m_tWord.m_uWordID;
	const char * sWord = tPostings.m_tWord.m_sWord;
	const bool bExtern = m_tIndex.m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN;
	CVexFixedVector<uint32_t> dRow ( tQword.m_iInlineAttrs );
	uint64_t uLast = 0;
	while ( true )
	{
		// Noted before the next document is read, so the entry holds the state from which decoding
		// could go on. If the block were 4, entries would be noted before documents 1, 5 and 9.
		if ( m_tIndex.m_bHaveSkips && tPostings.m_iDocs % VEX_SKIPLIST_BLOCK == 0 )
			tPostings.m_dSkiplist.Add (
				{ tQword.m_tDoc.m_uDocID, tQword.m_rdDoclist.GetPos (), tPostings.GetHitlistBase () } );
		const uint64_t uDocid = tQword.GetNextDoc ( dRow.Begin () ).m_uDocID;
		if ( !uDocid )
			return;
		if ( bExtern && !tPostings.m_tDocids.Contains ( uDocid ) )
			m_tReport.Fail ( "row not found (wordid=%lu(%s), docid=%lu)", uWordID, sWord, uDocid );
		// Equal ids fail as well, so a document listed twice is reported.
		if ( uDocid <= uLast )
			m_tReport.Fail ( "docid decreased (wordid=%lu(%s), docid=%lu, lastid=%lu)", uWordID, sWord, uDocid, uLast );
		uLast = uDocid;
		tPostings.m_iDocs++;
		tPostings.m_iDocHits += tQword.m_uMatchHits;

		// Taken before CheckHits moves the reader: the hitlists lie one behind the other, so this
		// one should begin where the last one read ended. A negative position means that the hit
		// is inline and has no place in the file.
		const int64_t iExpected = tQword.m_rdHitlist.GetPos ();
		if ( !m_tIndex.m_tWordlist.IsWordDict () && !tPostings.m_bHitless && tQword.m_iHitlistPos >= 0 &&
			 tQword.m_iHitlistPos != iExpected )
			m_tReport.Fail ( "unexpected hitlist offset (wordid=%lu(%s), docid=%lu, expected=%li, actual=%li)", uWordID,
				sWord, uDocid, tQword.m_iHitlistPos, iExpected );
		CheckHits ( tPostings );
	}
}

// Stops at the first entry that differs, because later ones are read as distances from it and
// would differ too.
void IndexCheck_c::CheckSkiplist ( Postings_t & tPostings )
{
	const ScannedWord_t & tWord = tPostings.m_tWord;
	// May hold one entry too many. With a block of 4, 8 documents leave entries noted at 0, 4 and
	// 8, and the last has no document behind it; with 9 documents all three stay.
	vex::Vector_T<SkiplistEntry_t> & dExpected = tPostings.m_dSkiplist;
	const int64_t iSize = m_tSkiplists.GetFilesize ();
	if ( tWord.m_iSkiplistOffset < 1 || tWord.m_iSkiplistOffset > iSize )
	{
		m_tReport.Fail ( "invalid skiplist offset (wordid=%lu(%s), off=%d, max=%li)", tWord.m_uWordID, tWord.m_sWord,
			int ( tWord.m_iSkiplistOffset ), iSize );
		return;
	}
	// noted before the end of the doclist was known
	if ( tPostings.m_iDocs % VEX_SKIPLIST_BLOCK == 0 )
		dExpected.Pop ();

	m_tSkiplists.SeekTo ( tWord.m_iSkiplistOffset, 0 );
	// What ReadNext counts from. This first entry follows from the dictionary and is not stored,
	// so the comparison begins at index 1.
	SkiplistEntry_t tGot = { m_tIndex.m_uMinDocid, tWord.m_iDoclistOffset, 0 };
	for ( int i = 1; i < dExpected.GetLength (); i++ )
	{
		tGot.ReadNext ( m_tSkiplists );
		if ( m_tSkiplists.IsError () )
		{
			m_tReport.Fail ( "skiplist reading error (wordid=%lu(%s), exp=%d, got=%d, error='%s')", tWord.m_uWordID,
				tWord.m_sWord, i, int ( dExpected.GetLength () ), m_tSkiplists.GetErrorMessage ().scstr () );
			// The same reader serves the words that follow, which must not inherit this error.
			m_tSkiplists.ResetError ();
			return;
		}
		const SkiplistEntry_t & tExpected = dExpected[i];
		if ( tGot.m_uBaseDocid != tExpected.m_uBaseDocid || tGot.m_iOffset != tExpected.m_iOffset ||
			 tGot.m_iBaseHitlistPos != tExpected.m_iBaseHitlistPos )
		{
			m_tReport.Fail ( "skiplist entry %d mismatch (wordid=%lu(%s), exp={%lu, %li, %li}, got={%lu, %li, %li})", i,
				tWord.m_uWordID, tWord.m_sWord, tExpected.m_uBaseDocid, tExpected.m_iOffset,
				tExpected.m_iBaseHitlistPos, tGot.m_uBaseDocid, tGot.m_iOffset, tGot.m_iBaseHitlistPos );
			return;
		}
	}
}

void IndexCheck_c::CheckPostings ()
{
	m_tReport.Print ( "checking data..." );
	const CVexIndexSettings & tSettings = m_tIndex.m_tSettings;
	CVexDocidList tDocids;
	CVexString sError;
	if ( HasRows () &&
		 !tDocids.Init ( m_tIndex.m_tSchema.GetRowSize (), m_tIndex.m_tRows.GetRows (), m_tRows, sError ) )
		m_tReport.Fail ( "%s", sError.cstr () );

	const bool bInlineHits = tSettings.m_eHitFormat == VEX_HIT_FORMAT_INLINE;
	const bool bInlineDocinfo = tSettings.m_eDocinfo == VEX_DOCINFO_INLINE;
	// Most words are rare, so a reader and buffers for each of them would take most of the time.
	const std::unique_ptr<DiskIndexQwordTraits_c> pQword (
		vexCreateDiskQword ( bInlineHits, bInlineDocinfo, false, false, false ) );
	pQword->m_rdDoclist.SetMapping ( m_tDoclists, m_tIndex.GetIndexFileName ( "vxd" ).cstr () );
	pQword->m_rdHitlist.SetMapping ( m_tHitlists, m_tIndex.GetIndexFileName ( "vxp" ).cstr () );
	// The first lists begin at offset 1, and the offset checks compare the stored offsets with
	// where these readers stand.
	pQword->m_rdDoclist.SeekTo ( 1, 0 );
	pQword->m_rdHitlist.SeekTo ( 1, 0 );
	pQword->m_tDoc.Reset ( m_tIndex.m_tSchema.GetDynamicSize () );
	pQword->m_uMinDocid = m_tIndex.m_uMinDocid;
	// CheckDoclist sizes its row buffer by this number, so it must be set before the first word.
	pQword->m_iInlineAttrs = bInlineDocinfo ? m_tIndex.m_tSchema.GetDynamicSize () : 0;
	pQword->m_pInlineFixup = bInlineDocinfo ? m_tIndex.m_dMinRow.Begin () : nullptr;

	DictScanner_c tScanner ( m_tDict, m_tIndex.m_tWordlist, tSettings.m_eHitless );
	// Counts words, not dictionary blocks, and starts at 1 for the messages and the progress.
	for ( int iWord = 1;; )
	{
		const DictScanner_c::Result_e eResult = tScanner.Next ();
		if ( eResult == DictScanner_c::BLOCK_END )
			continue;
		if ( eResult != DictScanner_c::WORD )
			return;
		const ScannedWord_t & tWord = tScanner.m_tWord;
		if ( !FindDoclist ( tWord, iWord, pQword->m_rdDoclist ) )
		{
			iWord++;
			continue;
		}

		// The reader is shared, so without this the first document of a word would be decoded from
		// the state that the previous word left.
		pQword->ResetDecoderState ();
		const bool bHitless = tSettings.m_eHitless == VEX_HITLESS_ALL || tWord.m_bHitless;
		pQword->m_bHasHitlist = !bHitless;

		Postings_t tPostings{ tWord, tDocids, *pQword, bHitless, bInlineHits };
		CheckDoclist ( tPostings );
		if ( tPostings.m_iDocs != tWord.m_iDocs )
			m_tReport.Fail ( "doc count mismatch (wordid=%lu(%s), dict=%d, doclist=%d, hitless=%s)", tWord.m_uWordID,
				tWord.m_sWord, tWord.m_iDocs, tPostings.m_iDocs, bHitless ? "true" : "false" );
		// the dictionary counts no further than that
		const int iDocHits = int ( std::min<int64_t> ( tPostings.m_iDocHits, INT_MAX ) );
		const int iHits = int ( std::min<int64_t> ( tPostings.m_iHits, INT_MAX ) );
		if ( !bHitless && ( tWord.m_iHits != iDocHits || tWord.m_iHits != iHits ) )
			m_tReport.Fail ( "hit count mismatch (wordid=%lu(%s), dict=%d, doclist=%d, hitlist=%d)", tWord.m_uWordID,
				tWord.m_sWord, tWord.m_iHits, iDocHits, iHits );
		// A word that fits in one block has no skiplist. With exactly one block of documents, the
		// single entry noted after it would be dropped again.
		if ( m_tIndex.m_bHaveSkips && tPostings.m_iDocs > VEX_SKIPLIST_BLOCK && !bHitless )
			CheckSkiplist ( tPostings );

		m_tReport.Progress ( iWord++, m_iWords );
	}
}
