/*
 * Writes the doclists, hitlists and skiplists of one word after another, with one word and one
 * document open at a time. A document's id goes out as soon as it begins, its hit count, field
 * mask and hitlist distance only when the next one or the end of the word closes it. The word's
 * dictionary entry follows its last document, since only then are its counts and length known.
 * Merges use the copying methods, which put ready records into the same open word. Errors gather
 * in the writers and the dictionary, so callers ask IsError() or the result of cidxDone().
 */
#include "plainindex/posting_writer.h"

#include "text/dictionary/run_numbers.h"

CVexHitBuilder::CVexHitBuilder (
	const CVexIndexSettings & tSettings, int iBufferSize, CVexDict * pDict, CVexString & sError )
	: m_eHitFormat ( tSettings.m_eHitFormat ), m_eHitless ( tSettings.m_eHitless ), m_iBufferSize ( iBufferSize ),
	  m_pDict ( CVexRefcountedPtr<CVexDict>::Share ( pDict ) ), m_bWordDict ( pDict->GetSettings ().m_bKeywordsDict ),
	  m_sError ( sError )
{
	// The entry points to the builder's own buffer for good, so SetWord() only has to replace the
	// text there.
	m_tWord.m_sKeyword = m_sKeyword;
}

bool CVexHitBuilder::OpenOthers ( const CVexString & sDoclists, const CVexString & sSkiplists )
{
	m_tDoclists.SetBufferSize ( m_iBufferSize );
	if ( !m_tDoclists.OpenFile ( sDoclists, m_sError ) || !m_tSkiplists.OpenFile ( sSkiplists, m_sError ) )
		return false;
	// EndWords() relies on this byte: a doclist position of 1 tells it that no document was
	// written.
	m_tDoclists.PutByte ( 1 );
	m_tHitlists.PutByte ( 1 );
	m_tSkiplists.PutByte ( 1 );
	return true;
}

bool CVexHitBuilder::CreateIndexFiles (
	const CVexString & sDoclists, const CVexString & sHitlists, const CVexString & sSkiplists )
{
	m_tHitlists.SetBufferSize ( m_iBufferSize );
	return m_tHitlists.OpenFile ( sHitlists, m_sError ) && OpenOthers ( sDoclists, sSkiplists );
}

bool CVexHitBuilder::CreateIndexFiles ( const CVexString & sDoclists, CVexAutofile & tHitlists,
	const CVexString & sSkiplists, int64_t * pSharedOffset, int iHitBuffer )
{
	m_tHitlists.SetBufferSize ( iHitBuffer );
	m_tHitlists.SetFile ( tHitlists, pSharedOffset, m_sError );
	m_bInplace = true;
	return OpenOthers ( sDoclists, sSkiplists );
}

void CVexHitBuilder::SetMin ( const uint32_t * pRow, int iWords )
{
	m_dMinRow.Resize ( 0 );
	m_dMinRow.Append ( { pRow, iWords } );
	// As wide as the minimum row, so that AddWord() reads as many values per document as
	// BeginDocument() writes. Without this call both are empty and no attributes are read or
	// written.
	m_dRow.Resize ( iWords );
}

bool CVexHitBuilder::IsError () const
{
	return m_bSkiplistOverflow || m_pDict->DictIsError () || m_tDoclists.IsError () || m_tHitlists.IsError () ||
		   m_tSkiplists.IsError ();
}

void CVexHitBuilder::cidxHit ( const CVexAggregateHit & tHit, const uint32_t * pRow )
{
	if ( !tHit.m_uWordID )
		return EndWords ();
	SetWord ( tHit );
	if ( tHit.m_bAggregate )
		AddAggregate ( tHit, tHit.m_uDocID, pRow );
	else
		AddHit ( tHit.m_uDocID, tHit.m_uWordPos, pRow );
}

void CVexHitBuilder::SetWord ( const CVexAggregateHit & tHit )
{
	const char * sKeyword = reinterpret_cast<const char *> ( tHit.m_sKeyword );
	char * sOpen = reinterpret_cast<char *> ( m_sKeyword );
	// With a keyword dictionary equal ids don't suffice: the texts must match too, or two words
	// with one id would share a doclist.
	if ( tHit.m_uWordID == m_tWord.m_uWordID && ( !m_bWordDict || !strcmp ( sKeyword, sOpen ) ) )
		return;
	// Must come before the new id and text are stored, since the entry it hands to the dictionary
	// still needs the old ones. It also writes the end of the old doclist, behind which the new
	// one begins.
	EndWord ();
	m_tWord.m_uWordID = tHit.m_uWordID;
	m_tWord.m_iDoclistOffset = m_tDoclists.GetPos ();
	if ( m_bWordDict )
	{
		size_t uLength = strnlen ( sKeyword, sizeof ( m_sKeyword ) - 1 );
		memcpy ( sOpen, sKeyword, uLength );
		sOpen[uLength] = '\0';
	}
	m_bHitless = IsHitless ();
}

bool CVexHitBuilder::IsHitless () const
{
	if ( m_eHitless != VEX_HITLESS_SOME )
		return m_eHitless == VEX_HITLESS_ALL;
	// of words with the same checksum only the first has it as its id
	const char * sKeyword = reinterpret_cast<const char *> ( m_sKeyword );
	return m_dHitlessWords.BinarySearch ( m_bWordDict ? vexCRC32 ( sKeyword ) : m_tWord.m_uWordID );
}

/// A place counts once, wherever in the document or among the runs it comes again.
void CVexHitBuilder::CountHit ( uint64_t uDocID, uint32_t uWordPos, const uint32_t * pRow )
{
	if ( uDocID != m_uDocID )
	{
		BeginDocument ( uDocID, pRow );
		// Only after BeginDocument(), which clears it. It keeps EndDocument() from writing a
		// hitlist for hits that are merely counted.
		m_bHitsElsewhere = true;
		// The top bit leaves the count below it intact, so counting documents and finding block
		// borders go on as before.
		if ( m_eHitless == VEX_HITLESS_SOME )
			m_tWord.m_iDocs |= INT_MIN;
	}
	uWordPos |= HitPos::END_FLAG; // so none is 0
	if ( uWordPos == m_uPending )
		return;
	m_uPending = uWordPos;
	m_uDocHits++;
	m_uFields |= 1u << HitPos::GetField ( uWordPos ) % 32;
}

[[gnu::flatten]] int64_t CVexHitBuilder::AddWord (
	const CVexAggregateHit & tWord, VecTraits_T<const uint8_t> dDocuments, uint64_t uMinDocid )
{
	SetWord ( tWord );
	uint64_t uDocID = 0 - uMinDocid;
	for ( const uint8_t * pData = dDocuments.begin (); pData < dDocuments.end (); )
	{
		uDocID += vexGetVLB ( pData );
		for ( uint32_t & uAttr : m_dRow )
			uAttr = uint32_t ( vexGetVLB ( pData ) );
		if ( m_bHitless ) [[unlikely]]
		{
			uint32_t uWordPos = 0;
			while ( const uint32_t uNumber = uint32_t ( vexGetVLB ( pData ) ) )
			{
				uWordPos = vexUnpackPosition ( uNumber, uWordPos );
				CountHit ( uDocID, uWordPos, m_dRow.Begin () );
			}
			continue;
		}
		BeginDocument ( uDocID, m_dRow.Begin () );
		m_uPending = vexUnpackPosition ( uint32_t ( vexGetVLB ( pData ) ), 0 );
		if ( m_uPending == HitPos::END_FLAG ) [[unlikely]]
		{
			// no position, and no hit; there may be others behind it
			const uint32_t uDelta = uint32_t ( vexGetVLB ( pData ) );
			// A pending hit of 0 makes EndDocument() write an empty hitlist. The 0 just read was
			// also the end of this document's list, so the loop can go on with the next document.
			m_uPending = uDelta ? m_uPending + uDelta : 0;
			if ( !uDelta )
				continue;
		}
		m_uFields = GetFieldBit ( m_uPending );
		m_uDocHits = 1;
		while ( uint32_t uDelta = uint32_t ( vexGetVLB ( pData ) ) )
		{
			// Each hit is written only when the next is known. Of two hits the first goes out
			// here, and the second stays pending for EndDocument().
			const uint32_t uWordPos = m_uPending + uDelta;
			WritePending ( HitPos::GetField ( uWordPos ) );
			m_uPending = uWordPos;
			m_uFields |= GetFieldBit ( uWordPos );
			m_uDocHits++;
		}
	}
	// The last document is still open, so its hits aren't in the word's count yet, and EndWord()
	// sets that count back to 0.
	const int64_t iHits = int64_t ( m_tWord.m_iHits ) + m_uDocHits;
	EndWord ();
	return iHits;
}

void CVexHitBuilder::EndWord ()
{
	// An id of 0 means that the word has no document, so such a word gets no dictionary entry.
	if ( !m_uDocID )
		return;
	CloseDocument ();
	m_tDoclists.ZipInt ( 0 );
	WriteSkiplist ();
	m_tWord.m_iDoclistLength = m_tDoclists.GetPos () - m_tWord.m_iDoclistOffset;
	m_pDict->DictEntry ( m_tWord );
	m_tWord.m_iDocs = 0;
	m_tWord.m_iHits = 0;
	// Without this, a next word that starts in the same document would seem to continue it, and
	// BeginDocument() would not be called.
	m_uDocID = 0;
	m_iLastHitlist = 0;
}

void CVexHitBuilder::WriteSkiplist ()
{
	m_tWord.m_iSkiplistOffset = 0;
	// The 129th document adds the second entry; up to 128 there is only the one that isn't
	// written. If the base id goes from 1000 to 1200 and the offset from 5000 to 5700, the numbers
	// are 200 - 128 = 72 and 700 - 512 = 188.
	if ( m_tWord.m_iDocs > VEX_SKIPLIST_BLOCK )
	{
		m_tWord.m_iSkiplistOffset = m_tSkiplists.GetPos ();
		// a document takes at least 4 bytes of the doclist, and ids differ by at least 1
		for ( int64_t i = 1; i < m_dSkiplist.GetLength (); i++ )
		{
			const SkiplistEntry_t & tPrevious = m_dSkiplist[i - 1];
			const SkiplistEntry_t & tEntry = m_dSkiplist[i];
			// unsigned: places from a damaged index that is merged may differ by any number
			m_tSkiplists.ZipOffset ( tEntry.m_uBaseDocid - tPrevious.m_uBaseDocid - VEX_SKIPLIST_BLOCK );
			m_tSkiplists.ZipOffset (
				uint64_t ( tEntry.m_iOffset ) - uint64_t ( tPrevious.m_iOffset ) - 4 * VEX_SKIPLIST_BLOCK );
			m_tSkiplists.ZipOffset ( uint64_t ( tEntry.m_iBaseHitlistPos ) - uint64_t ( tPrevious.m_iBaseHitlistPos ) );
		}
	}
	m_dSkiplist.Resize ( 0 );
	// The flag makes the error appear once, though later words go over the limit as well.
	if ( m_bWordDict && m_tWord.m_iSkiplistOffset > int64_t ( UINT32_MAX ) && !m_bSkiplistOverflow )
	{
		vexFail ( m_sError, "too many skiplists (current index format allows up to 4 GB)" );
		m_bSkiplistOverflow = true;
	}
}

void CVexHitBuilder::EndWords ()
{
	if ( !m_tWord.m_uWordID )
		return;
	EndWord ();
	// Makes a second call do nothing, as when cidxDone() follows a caller that has ended the words
	// itself.
	m_tWord.m_uWordID = 0;
	// a merge can drop the documents of every word: no entries have no end
	if ( m_tDoclists.GetPos () > 1 )
		m_pDict->DictEndEntries ( m_tDoclists.GetPos () );
}

void CVexHitBuilder::BeginDocument ( uint64_t uDocID, const uint32_t * pRow )
{
	// First of all, because it appends the previous document's numbers to the doclist and counts
	// that document, which the block test below needs.
	CloseDocument ();
	// True for counts 0, 128, 256 and so on. The entry is taken before the new id is stored, so it
	// holds the id that the block's first distance counts from.
	if ( !( m_tWord.m_iDocs & ( VEX_SKIPLIST_BLOCK - 1 ) ) )
		m_dSkiplist.Add ( { m_uDocID, m_tDoclists.GetPos (), m_iLastHitlist } );
	m_tDoclists.ZipOffset ( uDocID - m_uDocID );
	if ( pRow )
		for ( int64_t i = 0; i < m_dMinRow.GetLength (); i++ )
			m_tDoclists.ZipInt ( pRow[i] - m_dMinRow[i] );

	m_uDocID = uDocID;
	m_bOpen = true;
	m_uDocHits = 0;
	m_uFields = 0;
	m_bHitsElsewhere = false;
	m_iHitlist = m_tHitlists.GetPos ();
	m_uWritten = 0;
	m_uPending = 0;
}

void CVexHitBuilder::AddAggregate ( const CVexAggregateHit & tHit, uint64_t uDocID, const uint32_t * pRow )
{
	if ( uDocID != m_uDocID )
		BeginDocument ( uDocID, pRow );
	m_bHitsElsewhere = true;
	m_uDocHits += tHit.GetAggrCount ();
	m_uFields |= tHit.m_dFieldMask.m_dMask[0];
	if ( m_eHitless == VEX_HITLESS_SOME )
		m_tWord.m_iDocs |= INT_MIN;
}

void CVexHitBuilder::CopyDocument ( uint64_t uDocID, uint32_t uHits, uint32_t uFields, int64_t iHitlist )
{
	BeginDocument ( uDocID, nullptr );
	m_bHitsElsewhere = true;
	m_uDocHits = uHits;
	m_uFields = uFields;
	// Replaces the place that BeginDocument() took from the writer's position.
	m_iHitlist = iHitlist;
}

void CVexHitBuilder::CopyBlocks ( CVexReader & tDoclists, VecTraits_T<const SkiplistEntry_t> dEntries, int iDocs )
{
	CloseDocument ();
	// Taken before anything is copied. With the reader at 700 and the writer at 300, an entry at
	// 1212 moves to 812; the unsigned sum wraps for such a negative shift.
	const uint64_t uShift = uint64_t ( m_tDoclists.GetPos () - tDoclists.GetPos () );
	for ( const SkiplistEntry_t & tEntry : dEntries )
	{
		if ( tEntry.m_iBaseHitlistPos )
			m_iLastHitlist = tEntry.m_iBaseHitlistPos;
		// the next document adds the last one
		if ( &tEntry < dEntries.end () - 1 )
			m_dSkiplist.Add (
				{ tEntry.m_uBaseDocid, int64_t ( uint64_t ( tEntry.m_iOffset ) + uShift ), m_iLastHitlist } );
	}
	const SkiplistEntry_t & tEnd = dEntries.Last ();
	// The bytes go over unchanged, so the distances in the first record must already fit the
	// document before it. The next document counts its own from the last entry's id.
	Copy ( tDoclists, tEnd.m_iOffset - tDoclists.GetPos (), m_tDoclists );
	m_uDocID = tEnd.m_uBaseDocid;
	m_tWord.m_iDocs += iDocs;
}

void CVexHitBuilder::Copy ( CVexReader & tReader, int64_t iBytes, CVexWriter & tWriter )
{
	const uint8_t * pData;
	while ( iBytes > 0 )
	{
		// The reader may give fewer bytes than asked for, hence the loop.
		const int iChunk = tReader.GetBytesZerocopy ( &pData, int ( std::min<int64_t> ( iBytes, INT_MAX ) ) );
		if ( !iChunk )
			return; // the reader keeps the error
		tWriter.PutBytes ( pData, iChunk );
		iBytes -= iChunk;
	}
}

void CVexHitBuilder::AddHits ( int64_t iHits )
{
	// ranking goes by frequency: a count that wrapped would make the commonest words the rarest
	m_tWord.m_iHits = int ( std::clamp<int64_t> ( m_tWord.m_iHits + iHits, 0, INT_MAX ) );
}

void CVexHitBuilder::EndDocument ()
{
	AddHits ( m_uDocHits );
	m_tWord.m_iDocs++;
	bool bInline = m_eHitFormat == VEX_HIT_FORMAT_INLINE;
	// The only hit is still pending, so nothing of it is in the hitlist file. The last hitlist
	// place stays too, and the next distance passes over this document.
	if ( bInline && m_uDocHits == 1 && !m_bHitsElsewhere )
	{
		m_tDoclists.ZipInt ( 1 );
		m_tDoclists.ZipInt ( m_uPending & HitPos::MAX_POS );
		m_tDoclists.ZipInt ( m_uPending >> 23 );
		return;
	}

	if ( !m_bHitsElsewhere )
	{
		// even without hits: a reader would take the next document's for its own
		if ( m_uPending )
			WritePending ( -1 );
		m_tHitlists.ZipInt ( 0 );
	}
	// Unsigned, since copied hitlists may lie before the previous one: from 500 to 300 the
	// difference wraps, and adding it wraps back.
	uint64_t uDelta = uint64_t ( m_iHitlist ) - uint64_t ( m_iLastHitlist );
	m_iLastHitlist = m_iHitlist;
	if ( bInline )
	{
		m_tDoclists.ZipInt ( m_uDocHits );
		m_tDoclists.ZipInt ( m_uFields );
		m_tDoclists.ZipOffset ( uDelta );
	}
	else
	{
		m_tDoclists.ZipOffset ( uDelta );
		m_tDoclists.ZipInt ( m_uFields );
		m_tDoclists.ZipInt ( m_uDocHits );
	}
}

bool CVexHitBuilder::cidxDone ( int iMemoryLimit, int & iMinInfixLen, int iMaxCodepointLength, DictHeader_t & tHeader )
{
	EndWords ();
	if ( iMinInfixLen > 0 && m_bWordDict )
	{
		tHeader.m_iInfixCodepointBytes = iMaxCodepointLength;
		if ( iMinInfixLen == 1 )
		{
			vexWarn ( "min_infix_len must be greater than 1, changed to 2" );
			iMinInfixLen = 2;
		}
	}
	if ( !m_pDict->DictEnd ( &tHeader, iMemoryLimit, m_sError ) )
		return false;
	// The overflow is tested last, so that it doesn't keep the files from being closed.
	return m_tDoclists.CloseFile () && m_tHitlists.CloseFile ( m_bInplace ) && m_tSkiplists.CloseFile () &&
		   !m_bSkiplistOverflow;
}
