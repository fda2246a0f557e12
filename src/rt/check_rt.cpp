/*
 * Reads an index's in-memory segments and disk chunks from end to end and reports every
 * inconsistency it meets, without changing the index. DebugCheck() goes through the segments with
 * one SegmentCheck_c each, then opens the chunks for their own check, and returns the number of
 * failures. Within a segment, CheckWords() follows the word stream, which leads into the document
 * stream, which leads into the hit stream; each position reached is compared with the stored
 * offset. CheckRows() then takes the attribute rows, gathering the places of strings and lists so
 * that clashes between rows can be found at the end. A fault is reported and reading goes on where
 * the next place is still known, and stops where it is not.
 */
#include "rt/check_rt.h"

#include "base/json/bson_check.h"
#include "base/utf8_text.h"
#include "plainindex/pool_attrs.h"
#include "rt/rt_index.h"
#include "rt/segment_codecs.h"

#include <algorithm>
#include <bit>

/// A place in a stream. Reading past its end is noted and gives zeros.
struct SegmentCheck_c::Stream_t
{
	const uint8_t * m_pStart;
	const uint8_t * m_pData;
	const uint8_t * m_pEnd;
	// Set by the first read at the end and not cleared by the stream, so a caller can read several
	// values and test once afterwards, before it uses them.
	bool m_bPastEnd = false;

	explicit Stream_t ( const VexTightVector_T<uint8_t> & dStream )
		: m_pStart ( dStream.Begin () ), m_pData ( dStream.Begin () ), m_pEnd ( dStream.end () )
	{
	}
	int64_t GetPos () const { return m_pData - m_pStart; }
	bool IsEnd () const { return m_pData == m_pEnd; }
	uint8_t GetByte ()
	{
		m_bPastEnd |= IsEnd ();
		// Zero has no continuation bit, so Unzip() ends at the end of the stream even when the
		// last number is cut short.
		return IsEnd () ? 0 : *m_pData++;
	}
	// Reads a number stored in groups of 7 bits, lowest first, where a set high bit means that
	// more follow. The bytes 0xAC 0x02 give 0x2C + (2 << 7) = 300.
	uint64_t Unzip ()
	{
		uint64_t uValue = 0;
		for ( int iShift = 0;; iShift += 7 )
		{
			const uint8_t uByte = GetByte ();
			// A shift by 64 or more is undefined in C++, so the bits of further bytes are dropped,
			// though the bytes are still consumed.
			if ( iShift < 64 )
				uValue |= uint64_t ( uByte & 0x7F ) << iShift;
			if ( uByte < 0x80 )
				return uValue;
		}
	}
};

// The word being read, carried from one word to the next because each is stored as a difference
// from the last: its text, its ID and its doclist offset. At a checkpoint CheckWords() resets all
// but the number.
struct SegmentCheck_c::Word_t
{
	int m_iNumber = 0;
	uint64_t m_uID = 0;
	uint8_t m_sText[260] = "";
	int m_iLength = 0;
	uint32_t m_uDoclist = 0;

	const char * GetText () const { return reinterpret_cast<const char *> ( m_sText ); }
};

// Rebuilds a word from the start it shares with the last one and the bytes added to it. Returns
// false only if the stream ends too early; other faults are reported and the stream is left behind
// the added bytes, where the word's counts begin.
bool SegmentCheck_c::CheckText ( Stream_t & tWords, Word_t & tWord )
{
	int iAdded = tWords.GetByte ();
	int iShared;
	// The short form packs both lengths in one byte: bits 4 to 6 hold the added length less one,
	// the low four bits the shared length. After "hello", 0x83 and then "p" share 3 and add 1,
	// which makes "help". The long form spends a byte on each.
	const bool bShort = ( iAdded & 0x80 ) != 0;
	if ( bShort )
	{
		iShared = iAdded & 15;
		iAdded = ( iAdded - 0x80 ) / 16 + 1;
	}
	else
		iShared = tWords.GetByte ();
	if ( tWords.m_bPastEnd || iAdded > tWords.m_pEnd - tWords.m_pData )
	{
		m_tReport.Fail ( "reading past wordlist end (segment=%d, word=%d)", m_iSegment, tWord.m_iNumber );
		return false;
	}
	const bool bTooLong = iShared > tWord.m_iLength || iShared + iAdded > 129;
	// The short form holds up to 8 added and 15 shared bytes, so a long form within these limits
	// is a fault too, though the word can still be rebuilt from it.
	if ( bTooLong || ( !bShort && iAdded <= 8 && iShared <= 15 ) )
		m_tReport.Fail ( "wrong word-delta (segment=%d, word=%d, last_word=%s, last_len=%d, match=%d, delta=%d)",
			m_iSegment, tWord.m_iNumber, tWord.GetText (), tWord.m_iLength, iShared, iAdded );
	// The last word's text stays as the base for the next one. Stepping over the added bytes keeps
	// the numbers behind them readable.
	if ( bTooLong )
	{
		tWords.m_pData += iAdded;
		return true;
	}
	// Copied before the next line overwrites the buffer, as the order check below needs both
	// words.
	const CVexString sLast = tWord.GetText ();
	memcpy ( tWord.m_sText + iShared, tWords.m_pData, size_t ( iAdded ) );
	tWords.m_pData += iAdded;
	tWord.m_iLength = iShared + iAdded;
	tWord.m_sText[tWord.m_iLength] = 0;
	if ( !tWord.m_iLength )
		m_tReport.Fail ( "empty word in word list (segment=%d, word=%d)", m_iSegment, tWord.m_iNumber );
	// A zero byte within the word makes strlen() stop before the computed length.
	if ( int ( strlen ( tWord.GetText () ) ) != tWord.m_iLength )
		m_tReport.Fail ( "word length mismatch (segment=%d, word=%d, read_word=%s, read_len=%d, calc_len=%d)",
			m_iSegment, tWord.m_iNumber, tWord.GetText (), int ( strlen ( tWord.GetText () ) ), tWord.m_iLength );
	// Equal words fail as well. Just after a checkpoint the last text is empty, so this test is
	// skipped and CheckWords() compares the two words instead.
	if ( tWord.m_iNumber && sLast.View () >= std::string_view ( tWord.GetText () ) && !sLast.IsEmpty () )
		m_tReport.Fail ( "word order decreased (segment=%d, word=%d, read_word=%s, last_word=%s)", m_iSegment,
			tWord.m_iNumber, tWord.GetText (), sLast.scstr () );
	return true;
}

// Tests the field of one hit, from a hitlist or embedded in the doclist, against the schema and
// the document's mask. The mask has 32 bits, so for a field from 32 on only the schema's limit can
// be tested.
void SegmentCheck_c::CheckPlace (
	const Word_t & tWord, uint64_t uDocID, uint32_t uMask, uint32_t uHit, const char * sWhere )
{
	const int iField = HitPos::GetField ( uHit );
	if ( iField >= m_tSchema.GetFieldsCount () )
		m_tReport.Fail ( "invalid field id in %s (segment=%d, word=%d, wordid=%lu, docid=%lu, field_id=%d, "
						 "total_fields=%d)",
			sWhere, m_iSegment, tWord.m_iNumber, tWord.m_uID, uDocID, iField, m_tSchema.GetFieldsCount () );
	else if ( iField < 32 && !( uMask >> iField & 1 ) )
		m_tReport.Fail ( "invalid field id: not in doclist mask (segment=%d, word=%d, wordid=%lu, docid=%lu, "
						 "field_id=%d, field_mask=%u)",
			m_iSegment, tWord.m_iNumber, tWord.m_uID, uDocID, iField, uMask );
}

// Follows one document's hitlist, where each hit is stored as its difference from the one before,
// starting from zero. The fields met are gathered in uSeen, which must equal the mask from the
// doclist: a bit without a hit is as wrong as a hit without a bit.
void SegmentCheck_c::CheckHits (
	const Word_t & tWord, uint64_t uDocID, uint32_t uMask, uint32_t uHits, Stream_t & tHits )
{
	uint32_t uHit = 0;
	uint32_t uSeen = 0;
	for ( ; uHits; uHits-- )
	{
		const uint32_t uLast = uHit;
		uHit += uint32_t ( tHits.Unzip () );
		if ( tHits.m_bPastEnd )
		{
			m_tReport.Fail ( "reading past hitlist end (segment=%d, word=%d, wordid=%lu, docid=%lu)", m_iSegment,
				tWord.m_iNumber, tWord.m_uID, uDocID );
			return;
		}
		CheckPlace ( tWord, uDocID, uMask, uHit, "a hitlist" );
		if ( HitPos::GetField ( uHit ) < 32 )
			uSeen |= 1u << HitPos::GetField ( uHit );
		// Positions are comparable only within one field, and the first hit has none before it.
		if ( !uLast || HitPos::GetField ( uLast ) != HitPos::GetField ( uHit ) )
			continue;
		if ( HitPos::GetPos ( uHit ) <= HitPos::GetPos ( uLast ) )
			m_tReport.Fail ( "hit position in field decreased (segment=%d, word=%d, wordid=%lu, docid=%lu, pos=%u, "
							 "last_pos=%u)",
				m_iSegment, tWord.m_iNumber, tWord.m_uID, uDocID, HitPos::GetPos ( uHit ), HitPos::GetPos ( uLast ) );
		// The end mark belongs to the last hit of a field, so a marked hit must not be followed by
		// another in the same field.
		if ( HitPos::IsEnd ( uLast ) )
			m_tReport.Fail ( "duplicate last-in-field hit found (segment=%d, word=%d, wordid=%lu, docid=%lu)",
				m_iSegment, tWord.m_iNumber, tWord.m_uID, uDocID );
	}
	if ( uSeen != uMask )
		m_tReport.Fail ( "wrong document field mask (segment=%d, word=%d, wordid=%lu, docid=%lu, mask=%u, "
						 "total_fields=%d)",
			m_iSegment, tWord.m_iNumber, tWord.m_uID, uDocID, uMask, m_tSchema.GetFieldsCount () );
}

// Follows one word's doclist and, through it, the hitlists. Returns false if the doclist ends too
// early, which stops the whole word check.
bool SegmentCheck_c::CheckDocs (
	const Word_t & tWord, uint32_t uDocs, uint32_t uHits, Stream_t & tDocs, Stream_t & tHits )
{
	uint64_t uDocID = 0;
	// In 64 bits the subtractions below cannot wrap round to zero by chance: fewer than 2^32
	// documents take fewer than 2^32 hits each. So zero at the end means that the documents' hits
	// add up to the word's count.
	uint64_t uHitsLeft = uHits;
	for ( ; uDocs; uDocs-- )
	{
		const uint64_t uDelta = tDocs.Unzip ();
		const uint32_t uMask = uint32_t ( tDocs.Unzip () );
		const uint32_t uDocHits = uint32_t ( tDocs.Unzip () );
		uint32_t uData = uint32_t ( tDocs.Unzip () );
		// A document with a single hit holds the hit itself in place of a hitlist offset, split in
		// two numbers: the second supplies the top 8 bits. Reading 5 and then 2 gives 0x02000005.
		if ( uDocHits == 1 )
			uData |= uint32_t ( tDocs.Unzip () << 24 );
		if ( tDocs.m_bPastEnd )
		{
			m_tReport.Fail ( "reading past doclist end (segment=%d, word=%d, read_wordid=%lu, read_word=%s, "
							 "doclist_offset=%u, doclist_size=%d)",
				m_iSegment, tWord.m_iNumber, tWord.m_uID, tWord.GetText (), tWord.m_uDoclist,
				int ( m_tStreams.m_dDocStream.GetLength () ) );
			return false;
		}
		// Catches a zero difference, which is a duplicate, as well as a sum that wraps past 64
		// bits.
		if ( uDocID + uDelta <= uDocID )
			m_tReport.Fail ( "docid decreased (segment=%d, word=%d, read_wordid=%lu, read_word=%s, docid=%lu, "
							 "prev_docid=%lu)",
				m_iSegment, tWord.m_iNumber, tWord.m_uID, tWord.GetText (), uDocID + uDelta, uDocID );
		uDocID += uDelta;
		if ( !m_tRows.FindRow ( uDocID ) )
			m_tReport.Fail ( "no attributes found (segment=%d, word=%d, wordid=%lu, docid=%lu)", m_iSegment,
				tWord.m_iNumber, tWord.m_uID, uDocID );
		uHitsLeft -= uDocHits;
		if ( uDocHits == 1 )
		{
			// fields from 32 on have no bit
			if ( std::popcount ( uMask ) != ( HitPos::GetField ( uData ) < 32 ) )
				m_tReport.Fail ( "embedded hit with multiple occurrences in a document found (segment=%d, word=%d, "
								 "wordid=%lu, docid=%lu)",
					m_iSegment, tWord.m_iNumber, tWord.m_uID, uDocID );
			CheckPlace ( tWord, uDocID, uMask, uData, "an embedded hit" );
			continue;
		}
		// Hitlists lie end to end in the order of the documents, so each should start where the
		// last one read has ended.
		if ( uData != tHits.GetPos () )
			m_tReport.Fail ( "unexpected hitlist offset (segment=%d, word=%d, wordid=%lu, docid=%lu, offset=%u, "
							 "expected_offset=%u)",
				m_iSegment, tWord.m_iNumber, tWord.m_uID, uDocID, uData, uint32_t ( tHits.GetPos () ) );
		// After a mismatch the stored offset is followed if it lies within the stream, so that the
		// hits are read from where the document says they are.
		if ( uData <= m_tStreams.m_dHitStream.GetLength () )
			tHits.m_pData = tHits.m_pStart + uData;
		CheckHits ( tWord, uDocID, uMask, uDocHits, tHits );
	}
	if ( uHitsLeft )
		m_tReport.Fail ( "invalid docs/hits (segment=%d, word=%d, read_wordid=%lu, read_word=%s, hits=%u)", m_iSegment,
			tWord.m_iNumber, tWord.m_uID, tWord.GetText (), uHits );
	return true;
}

// Checks one entry of the word stream and all that hangs on it. Returns false when the word stream
// or the doclist ends too early; a doclist offset out of range costs only this word, since the
// next entry can still be read.
bool SegmentCheck_c::CheckWord ( Stream_t & tWords, Stream_t & tDocs, Stream_t & tHits, Word_t & tWord )
{
	if ( m_tFormat.m_bKeywords )
	{
		if ( !CheckText ( tWords, tWord ) )
			return false;
	}
	else
	{
		const uint64_t uLast = tWord.m_uID;
		// IDs are stored as differences. At a checkpoint the base is zero, so the full ID is read
		// there.
		tWord.m_uID += tWords.Unzip ();
		if ( tWord.m_uID <= uLast )
			m_tReport.Fail ( "wordid decreased (segment=%d, word=%d, wordid=%lu, previd=%lu)", m_iSegment,
				tWord.m_iNumber, tWord.m_uID, uLast );
	}
	const uint32_t uDocs = uint32_t ( tWords.Unzip () );
	const uint32_t uHits = uint32_t ( tWords.Unzip () );
	// This is a difference too, added to the last word's offset, or to zero at a checkpoint.
	tWord.m_uDoclist += uint32_t ( tWords.Unzip () );
	if ( tWords.m_bPastEnd )
	{
		m_tReport.Fail ( "reading past wordlist end (segment=%d, word=%d)", m_iSegment, tWord.m_iNumber );
		return false;
	}
	// A listed word occurs in at least one document, and each document has at least one hit.
	if ( !uDocs || uHits < uDocs )
		m_tReport.Fail ( "invalid docs/hits (segment=%d, word=%d, read_wordid=%lu, read_word=%s, docs=%u, hits=%u)",
			m_iSegment, tWord.m_iNumber, tWord.m_uID, tWord.GetText (), uDocs, uHits );
	if ( tWord.m_uDoclist != tDocs.GetPos () )
		m_tReport.Fail ( "unexpected doclist offset (wordid=%lu(%s)(%d), doclist_offset=%u, expected_offset=%u)",
			tWord.m_uID, tWord.GetText (), tWord.m_iNumber, tWord.m_uDoclist, uint32_t ( tDocs.GetPos () ) );
	if ( tWord.m_uDoclist >= m_tStreams.m_dDocStream.GetLength () )
	{
		m_tReport.Fail ( "doclist offset pointing past doclist (segment=%d, word=%d, read_word=%s, doclist_offset=%u, "
						 "doclist_size=%d)",
			m_iSegment, tWord.m_iNumber, tWord.GetText (), tWord.m_uDoclist,
			int ( m_tStreams.m_dDocStream.GetLength () ) );
		return true;
	}
	// Goes by the stored offset even if it was unexpected, so the documents are read from where
	// the word says they are.
	tDocs.m_pData = tDocs.m_pStart + tWord.m_uDoclist;
	return CheckDocs ( tWord, uDocs, uHits, tDocs, tHits );
}

// Walks all words and notes where each checkpoint should be, for CheckCheckpoints() to compare
// with the stored ones. It has to come to the end for the leftover tests and that comparison to
// mean anything, so they are skipped if a word could not be read.
void SegmentCheck_c::CheckWords ()
{
	Stream_t tWords ( m_tStreams.m_dWordStream );
	Stream_t tDocs ( m_tStreams.m_dDocStream );
	Stream_t tHits ( m_tStreams.m_dHitStream );
	Word_t tWord;
	CVexString sLast;
	int iInBlock = 0;
	bool bWhole = true;
	for ( ; bWhole && !tWords.IsEnd (); tWord.m_iNumber++ )
	{
		// The word at a checkpoint counts as the first of the next block. With a step of 48, the
		// words numbered 47, 94 and 141 from zero are checkpoints, and word 0 has none.
		const bool bCheckpoint = ++iInBlock == m_tFormat.m_iCheckpointStep;
		const int64_t iStart = tWords.GetPos ();
		// The reset below clears the last word, but the order across the checkpoint is still to be
		// tested against it.
		const Word_t tBefore = tWord;
		if ( bCheckpoint )
		{
			iInBlock = 1;
			// Differences start anew here, so that reading can begin at a checkpoint without the
			// words before it. Only the running number goes on, for the messages.
			tWord = Word_t ();
			tWord.m_iNumber = tBefore.m_iNumber;
		}
		bWhole = CheckWord ( tWords, tDocs, tHits, tWord );
		if ( !bCheckpoint || !bWhole )
			continue;
		m_dWordStarts.Add ( iStart );
		m_dWordTexts.Add ( tWord.GetText () );
		m_dWordIds.Add ( tWord.m_uID );
		if ( m_tFormat.m_bKeywords ? strcmp ( tBefore.GetText (), tWord.GetText () ) >= 0
								   : tBefore.m_uID >= tWord.m_uID )
			m_tReport.Fail ( "word order decreased (segment=%d, word=%d, read_word=%s, last_word=%s)", m_iSegment,
				tWord.m_iNumber, tWord.GetText (), tBefore.GetText () );
	}
	if ( !bWhole )
		return;
	if ( !tDocs.IsEnd () )
		m_tReport.Fail ( "unused doclist entries found (segment=%d, doclist_size=%d)", m_iSegment,
			int ( m_tStreams.m_dDocStream.GetLength () ) );
	if ( !tHits.IsEnd () )
		m_tReport.Fail ( "unused hitlist entries found (segment=%d, hitlist_size=%d)", m_iSegment,
			int ( m_tStreams.m_dHitStream.GetLength () ) );
	CheckCheckpoints ();
}

// Compares the stored checkpoints with those found by CheckWords(), pair by pair up to the shorter
// list. A differing count is reported first, and then the common part is still compared.
void SegmentCheck_c::CheckCheckpoints ()
{
	const vex::Vector_T<RtWordCheckpoint_t> & dStored = m_tStreams.m_dCheckpointList;
	if ( dStored.GetLength () != m_dWordStarts.GetLength () )
		m_tReport.Fail ( "word checkpoint count mismatch (read=%d, calc=%d)", int ( dStored.GetLength () ),
			int ( m_dWordStarts.GetLength () ) );
	for ( int64_t i = 0; i < std::min ( dStored.GetLength (), m_dWordStarts.GetLength () ); i++ )
	{
		const RtWordCheckpoint_t & tStored = dStored[i];
		if ( !m_tFormat.m_bKeywords )
		{
			if ( tStored.m_uWordKey != m_dWordIds[i] || tStored.m_iWordPos != m_dWordStarts[i] )
				m_tReport.Fail ( "word checkpoint %d differs (segment=%d, readid=%lu, readpos=%d, calcid=%lu, "
								 "calcpos=%d)",
					int ( i ), m_iSegment, tStored.m_uWordKey, tStored.m_iWordPos, m_dWordIds[i],
					int ( m_dWordStarts[i] ) );
			continue;
		}
		// With keywords the stored key is an offset into the checkpoint text, not an ID, and is
		// tested against its length before it is followed.
		const bool bInside = tStored.m_uWordKey < uint64_t ( m_tStreams.m_dCheckpointText.GetLength () );
		const CVexString sStored (
			bInside ? reinterpret_cast<const char *> ( m_tStreams.m_dCheckpointText.Begin () + tStored.m_uWordKey )
					: "" );
		if ( !( sStored == m_dWordTexts[i] ) || tStored.m_iWordPos != m_dWordStarts[i] )
			m_tReport.Fail ( "word checkpoint %d differs (segment=%d, read_word=%s, readpos=%d, calc_word=%s, "
							 "calcpos=%d)",
				int ( i ), m_iSegment, sStored.scstr (), tStored.m_iWordPos, m_dWordTexts[i].scstr (),
				int ( m_dWordStarts[i] ) );
	}
}

// Checks the multi-value lists of one row. An offset leads to a count of 32-bit words and then the
// values; offset zero means no list. Lists that fit the pool are noted in m_dLists for
// CheckSharedPlaces().
void SegmentCheck_c::CheckLists ( int iRow, const uint32_t * pRow )
{
	const MvaAttrs_t tAttrs ( m_tSchema );
	const uint64_t uDocID = vexRowDocid ( pRow );
	const int64_t iPool = m_tRows.m_dMvaPool.GetLength ();
	for ( int i = 0; i < tAttrs.GetLength (); i++ )
	{
		const uint64_t uOffset =
			GetRowAttr ( vexRowAttrs ( pRow ), m_tSchema.GetAttr ( tAttrs.m_dAttrs[i] ).m_tLocator );
		if ( !uOffset )
			continue;
		if ( int64_t ( uOffset ) >= iPool )
		{
			m_tReport.Fail ( "MVA index out of bounds (segment=%d, row=%d, mvaattr=%d, docid=%lu, index=%lu)",
				m_iSegment, iRow, i, uDocID, uOffset );
			continue;
		}
		const uint32_t * pList = m_tRows.m_dMvaPool.Begin () + uOffset;
		const uint32_t uWords = *pList++;
		// The count is in words, not values: a list at 10 with count 4 fills words 10 to 14, so
		// the pool needs at least 15. Wide values take two words each, so their count must be
		// even.
		if ( int64_t ( uOffset ) + 1 + uWords > iPool || ( tAttrs.IsWide ( i ) && uWords % 2 ) )
		{
			m_tReport.Fail ( "MVA count out of bounds (segment=%d, row=%d, mvaattr=%d, docid=%lu, count=%u)",
				m_iSegment, iRow, i, uDocID, uWords );
			continue;
		}
		m_dLists.Add ( { uOffset, uOffset + 1 + uWords, iRow, i, false } );
		// Wide values are stored low word first and compared as signed 64-bit numbers; narrow ones
		// are compared as unsigned.
		auto fnValue = [&] ( uint32_t uValue )
		{
			return tAttrs.IsWide ( i ) ? int64_t ( pList[uValue * 2] | uint64_t ( pList[uValue * 2 + 1] ) << 32 )
									   : int64_t ( pList[uValue] );
		};
		// Values must rise strictly, so duplicates fail. With a count of 4 there are four narrow
		// values or two wide ones; lists of none or one have nothing to compare.
		for ( uint32_t uValue = 1; uValue < uWords >> tAttrs.IsWide ( i ); uValue++ )
			if ( fnValue ( uValue - 1 ) >= fnValue ( uValue ) )
				m_tReport.Fail ( "unsorted MVA values (segment=%d, row=%d, mvaattr=%d, docid=%lu, val[%u]=%li, "
								 "val[%u]=%li)",
					m_iSegment, iRow, i, uDocID, uValue - 1, fnValue ( uValue - 1 ), uValue, fnValue ( uValue ) );
	}
}

// Walks the text pool value by value and notes where each starts. The starts come out in rising
// order, which the binary search in CheckStrings() relies on. Offset 0 stands for no value, so the
// walk begins at 1. A value that does not fit ends it, as the next start cannot be known.
void SegmentCheck_c::FindTextStarts ()
{
	const VecTraits_T<const uint8_t> dPool = m_tRows.m_pTexts->m_dPool;
	for ( int64_t i = 1; i < dPool.GetLength (); )
	{
		VecTraits_T<const uint8_t> dText;
		if ( !vexGetPoolValue ( dPool, uint64_t ( i ), dText ) )
		{
			m_tReport.Fail (
				"string length out of bounds (segment=%d, offset=%li, len=%li)", m_iSegment, i, dText.GetLength () );
			return;
		}
		if ( dText.IsEmpty () )
			m_tReport.Fail ( "empty attribute string found (segment=%d, offset=%li)", m_iSegment, i );
		m_dTextStarts.Add ( uint64_t ( i ) );
		i = dText.end () - dPool.begin ();
	}
}

// Checks the string and JSON values of one row; FindTextStarts() must have run before. An offset
// must not only lie in the pool but also hit the start of a value, since one into the middle of a
// text could be read as some other length.
void SegmentCheck_c::CheckStrings ( int iRow, const uint32_t * pRow )
{
	int iNumber = -1;
	for ( int iAttr : vexStringAttrs ( m_tSchema ) )
	{
		iNumber++;
		const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( iAttr );
		const bool bJson = tAttr.m_eAttrType == VEX_ATTR_JSON;
		const uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), tAttr.m_tLocator );
		if ( !uOffset )
			continue;
		VecTraits_T<const uint8_t> dValue;
		CVexString sError;
		if ( !vexGetPoolValue ( m_tRows.m_pTexts->m_dPool, uOffset, dValue ) )
			m_tReport.Fail ( "string%s offset out of bounds (segment=%d, row=%d, stringattr=%d, docid=%lu, index=%lu)",
				bJson ? "(JSON)" : "", m_iSegment, iRow, iNumber, vexRowDocid ( pRow ), uOffset );
		else if ( !std::binary_search ( m_dTextStarts.begin (), m_dTextStarts.end (), uOffset ) )
			m_tReport.Fail ( "string%s offset is not a string start (segment=%d, row=%d, stringattr=%d, docid=%lu, "
							 "offset=%lu)",
				bJson ? "(JSON)" : "", m_iSegment, iRow, iNumber, vexRowDocid ( pRow ), uOffset );
		else
		{
			// One place is enough as the range: offsets that passed the test above are true
			// starts, so two values clash only if they start at the same one.
			m_dTexts.Add ( { uOffset, uOffset + 1, iRow, iNumber, bJson } );
			if ( bJson && !vexCheckBson ( dValue, sError ) )
				m_tReport.Fail ( "%s", sError.scstr () );
			// Only plain strings are held to this rule; JSON is binary and is left to
			// vexCheckBson().
			if ( !bJson && !dValue.IsEmpty () && memchr ( dValue.Begin (), 0, size_t ( dValue.GetLength () ) ) )
				m_tReport.Fail ( "embedded zero in a string (segment=%d, offset=%lu, string=%.*s)", m_iSegment, uOffset,
					int ( dValue.GetLength () ), reinterpret_cast<const char *> ( dValue.Begin () ) );
		}
	}
}

/// Updates and removed attributes leave gaps, and values in any order, but no two at one place.
void SegmentCheck_c::CheckSharedPlaces ()
{
	// Once sorted, a value that begins before its neighbour's exclusive end shares a place with
	// it. After a list over 10 to 15, one at 15 passes and one at 14 fails. The rows have to be
	// gone through first, because the clashing values may belong to any two of them.
	auto fnReport = [this] ( vex::Vector_T<PoolValue_t> & dValues, auto fnFail )
	{
		std::sort ( dValues.begin (), dValues.end () );
		for ( int64_t i = 1; i < dValues.GetLength (); i++ )
			if ( dValues[i].m_uBegin < dValues[i - 1].m_uEnd )
				fnFail ( dValues[i - 1], dValues[i], vexRowDocid ( m_tRows.GetRow ( dValues[i].m_iRow ) ) );
	};
	fnReport ( m_dTexts,
		[this] ( const PoolValue_t & tLast, const PoolValue_t & tText, uint64_t uDocID )
		{
			m_tReport.Fail ( "string%s offset decreased (segment=%d, row=%d, stringattr=%d, docid=%lu, offset=%lu, "
							 "last_offset=%lu)",
				tText.m_bJson ? "(JSON)" : "", m_iSegment, tText.m_iRow, tText.m_iNumber, uDocID, tText.m_uBegin,
				tLast.m_uBegin );
		} );
	fnReport ( m_dLists,
		[this] ( const PoolValue_t & tLast, const PoolValue_t & tList, uint64_t uDocID )
		{
			m_tReport.Fail ( "wrong MVA offset (segment=%d, row=%d, mvaattr=%d, docid=%lu, expected=%lu, got=%lu)",
				m_iSegment, tList.m_iRow, tList.m_iNumber, uDocID, tLast.m_uEnd, tList.m_uBegin );
		} );
}

// Checks the attribute rows, then the totals that depend on all of them.
void SegmentCheck_c::CheckRows ()
{
	const int iStride = m_tSchema.GetStride ();
	// Rows are found by the stride, so with a wrong size none of them could be read properly and
	// the check of rows ends here. The product is taken in 64 bits to keep it from overflowing.
	if ( m_tRows.m_iStride != iStride || m_tRows.m_dRowData.GetLength () != int64_t ( m_tRows.m_iRowCount ) * iStride )
	{
		m_tReport.Fail ( "rowitems count mismatch (segment=%d, expected=%d, current=%d)", m_iSegment,
			m_tRows.m_iRowCount * iStride, int ( m_tRows.m_dRowData.GetLength () ) );
		return;
	}
	vex::Vector_T<int> dFloats;
	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
		if ( m_tSchema.GetAttr ( i ).m_eAttrType == VEX_ATTR_FLOAT )
			dFloats.Add ( i );
	FindTextStarts ();
	uint64_t uLast = 0;
	int iKilled = 0;
	for ( int iRow = 0; iRow < m_tRows.m_iRowCount; iRow++ )
	{
		const uint32_t * pRow = m_tRows.GetRow ( iRow );
		const uint64_t uDocID = vexRowDocid ( pRow );
		// IDs must rise strictly from above zero, so a duplicate or a document ID of 0 fails too.
		if ( uDocID <= uLast )
			m_tReport.Fail ( "docid decreased in attributes (segment=%d, row=%d, docid=%lu, lastid=%lu)", m_iSegment,
				iRow, uDocID, uLast );
		uLast = uDocID;
		iKilled += m_tKilled.Contains ( uDocID );
		CheckLists ( iRow, pRow );
		CheckStrings ( iRow, pRow );
		for ( int iAttr : dFloats )
		{
			const uint32_t uRaw =
				uint32_t ( GetRowAttr ( vexRowAttrs ( pRow ), m_tSchema.GetAttr ( iAttr ).m_tLocator ) );
			if ( const char * sFault = GetFloatFault ( uRaw ) )
				m_tReport.Fail ( "float attribute %s (segment=%d, row=%d, attr=%d, id=%lu, raw=0x%x, value=%f)", sFault,
					m_iSegment, iRow, iAttr, uDocID, uRaw, std::bit_cast<float> ( uRaw ) );
		}
	}
	CheckSharedPlaces ();
	// Removed rows stay in the segment until then counted as killed: with 10 rows of which 3 are
	// in the kill list, the live count must be 7.
	if ( m_tRows.m_iRowCount - iKilled != m_iLiveRows )
		m_tReport.Fail ( "alive row count mismatch (segment=%d, expected=%d, current=%d)", m_iSegment,
			m_tRows.m_iRowCount - iKilled, m_iLiveRows );
	// Each entry of the kill list must name a row of this segment. Four entries with only 3 rows
	// found mean that one names none.
	if ( iKilled != m_tKilled.m_dIds.GetLength () )
		m_tReport.Fail ( "used killlist entries mismatch (segment=%d, klist_entries=%d, used_entries=%d)", m_iSegment,
			int ( m_tKilled.m_dIds.GetLength () ), iKilled );
}

void SegmentCheck_c::Check ()
{
	// A segment without rows is a fault in itself, and there is nothing further to check in it.
	if ( !m_tRows.m_iRowCount )
	{
		m_tReport.Fail ( "empty RT segment (segment=%d)", m_iSegment );
		return;
	}
	CheckWords ();
	CheckRows ();
}

// Checks the whole index, prints to fp as it goes and returns the number of failures. The
// maintenance lock is held to the end, while the other locks are taken only around the parts that
// need them.
int RtIndex_t::DebugCheck ( FILE * fp )
{
	const int64_t tmStart = vexMicroTimer ();
	CheckReport_c tReport ( fp );
	if ( m_iRamBudget <= 0 )
		tReport.Fail ( "wrong RAM limit (current=%li)", long ( m_iRamBudget ) );
	if ( !HasLock () )
		tReport.Fail ( "index lock file id < 0" );
	if ( m_iCheckpointStep != 1024 && m_iCheckpointStep != RT_CHECKPOINT_STEP )
		tReport.Fail ( "unexpected number of words per checkpoint (expected 1024 or 48, got %d)", m_iCheckpointStep );
	// chunks are opened by their names
	CVexScopedLock<CVexMutex> tMaintenance ( m_tMaintenanceLock );
	const RtContentsPtr_t pContents = GetContents ();
	{
		// Both locks end with this block, so neither is held during the long reading of segments
		// and chunks.
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock ); // updates count changes, too
		if ( !m_sLoadFault.IsEmpty () )
			tReport.Fail ( "%s", m_sLoadFault.scstr () );
		if ( m_iTID < 0 )
			tReport.Fail ( "index TID < 0 (current=%li)", long ( m_iTID ) );
		// What was saved cannot be ahead of the last transaction.
		if ( m_iTID < m_tSaved.m_iTID )
			tReport.Fail (
				"index TID < index saved TID (current=%li, saved=%li)", long ( m_iTID ), long ( m_tSaved.m_iTID ) );
	}
	const SegmentFormat_t tFormat = GetSegmentFormat ();
	for ( int i = 0; i < pContents->m_dSegments.GetLength (); i++ )
	{
		fprintf ( fp, "checking RT segment %d(%d)...\n", i, int ( pContents->m_dSegments.GetLength () ) );
		// Each segment gets a checker of its own, so the starts and places gathered from one do
		// not mix with those of the next; the report is shared by all.
		SegmentCheck_c ( *pContents->m_dSegments[i], i, m_tSchema, tFormat, tReport ).Check ();
	}
	for ( int i = 0; i < pContents->m_dChunks.GetLength (); i++ )
	{
		fprintf ( fp, "checking disk chunk %d(%d)...\n", i, int ( pContents->m_dChunks.GetLength () ) );
		// the check reads the files through an object of its own, and a save replaces some of them
		CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
		CVexScopedPtr<CVexIndex> pChunk (
			vexCreateIndexPhrase ( GetName (), pContents->m_dChunks[i]->GetFilename () ) );
		pChunk->SetDebugCheck ();
		// A chunk that cannot be opened is reported and the loop goes on to the next. Otherwise
		// the chunk prints its own faults to the same output, and its result is added to the
		// report.
		if ( !pChunk->Prealloc ( m_bStripPath ) )
			tReport.FailAlways ( "disk chunk %d: %s", i, pChunk->GetLastError ().scstr () );
		else
			tReport.AddPrinted ( pChunk->DebugCheck ( fp ) );
	}
	tReport.Summary ( vexMicroTimer () - tmStart );
	return int ( tReport.GetFails () );
}
