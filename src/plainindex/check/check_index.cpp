/*
 * Runs the whole check of an index and keeps the count of its failures. Run opens the files, then
 * goes through text files, dictionary, postings, rows, blocks and kill-list, the later ones only
 * where the index has rows or a version that calls for them. Every phase reports to the same
 * CheckReport_c and the run continues after a failure, so one pass can name several kinds of
 * damage. The dictionary is decoded word by word, and the checkpoints computed on the way are
 * compared with the loaded ones.
 */
#include "plainindex/check/check_index.h"

#include "base/saved_file.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <unistd.h>

static constexpr int MAX_REPORTED = 100;

void CheckReport_c::PrintFailure ( const char * sFmt, va_list tArgs )
{
	// Counts only what is printed. The callers raise m_iFails themselves, and Summary compares the
	// two counters.
	m_iReported++;
	fputs ( "FAILED, ", m_fp );
	vfprintf ( m_fp, sFmt, tArgs );
	fputc ( '\n', m_fp );
}

void CheckReport_c::Fail ( const char * sFmt, ... )
{
	// The count rises even when nothing is printed, so failure 101 and those after it still show
	// in the summary and in the result of Run.
	if ( ++m_iFails > MAX_REPORTED )
		return;
	va_list tArgs;
	va_start ( tArgs, sFmt );
	PrintFailure ( sFmt, tArgs );
	va_end ( tArgs );
	if ( m_iFails == MAX_REPORTED )
		Print ( "(threshold reached; suppressing further output)" );
}

void CheckReport_c::FailAlways ( const char * sFmt, ... )
{
	m_iFails++;
	va_list tArgs;
	va_start ( tArgs, sFmt );
	PrintFailure ( sFmt, tArgs );
	va_end ( tArgs );
}

void CheckReport_c::AddPrinted ( int iFails )
{
	// Both counters move together, so these failures do not look suppressed in the summary, though
	// they use up part of the threshold.
	m_iFails += iFails;
	m_iReported += iFails;
}

void CheckReport_c::Print ( const char * sLine )
{
	fprintf ( m_fp, "%s\n", sLine );
}

void CheckReport_c::Progress ( int64_t iDone, int64_t iTotal )
{
	// The carriage return lets each line overwrite the one before, which makes sense on a terminal
	// only.
	if ( iDone % 1000 || !isatty ( fileno ( m_fp ) ) )
		return;
	fprintf ( m_fp, "%li/%li\r", iDone, iTotal );
	// The line has no newline, so a line-buffered stream would hold it back.
	fflush ( m_fp );
}

void CheckReport_c::Summary ( int64_t iTime )
{
	if ( !m_iFails )
		fprintf ( m_fp, "check passed" );
	else if ( m_iFails == m_iReported )
		fprintf ( m_fp, "check FAILED, %li failures reported", m_iFails );
	else
		fprintf ( m_fp, "check FAILED, %d of %li failures reported", m_iReported, m_iFails );
	// The time is in microseconds and is cut to tenths, not rounded: 1234567 gives 1 and 12 % 10 =
	// 2, printed as 1.2.
	fprintf ( m_fp, ", %d.%d sec elapsed\n", int ( iTime / 1000000 ), int ( iTime / 100000 % 10 ) );
}

// Decides both whether OpenFiles opens the row files and whether Run checks them, so the two stay
// in step.
bool IndexCheck_c::HasRows () const
{
	return m_tIndex.m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN && m_tIndex.m_tRows.GetRows () > 0;
}

void IndexCheck_c::Open ( CVexAutoreader & tReader, const char * sExt, const char * sWhat )
{
	CVexString sError;
	if ( !tReader.Open ( m_tIndex.GetIndexFileName ( sExt ), sError ) )
		m_tReport.FailAlways ( "unable to open %s: %s", sWhat, sError.cstr () );
}

void IndexCheck_c::Open ( CVexMappedBuffer<uint8_t> & tFile, const char * sExt, const char * sWhat )
{
	CVexString sError;
	CVexAutofile tOpened;
	// Setup is tried only on a file that did open, so sError tells of the step that failed.
	if ( tOpened.Open ( m_tIndex.GetIndexFileName ( sExt ), O_RDONLY, sError ) < 0 || !tFile.Setup ( tOpened, sError ) )
		m_tReport.FailAlways ( "unable to open %s: %s", sWhat, sError.cstr () );
}

// Has to run before the phases that read these files. A file that cannot be opened is reported,
// and the phases still run.
void IndexCheck_c::OpenFiles ()
{
	Open ( m_tDict, "vxi", "dictionary" );
	Open ( m_tDoclists, "vxd", "doclist" );
	Open ( m_tHitlists, "vxp", "hitlist" );
	if ( m_tIndex.m_bHaveSkips )
		Open ( m_tSkiplists, "vxe", "skiplist" );
	if ( !HasRows () )
		return;
	m_tReport.Print ( "checking rows..." );
	Open ( m_tRows, "vxa", "attributes" );
	if ( m_tIndex.m_uVersion >= 17 )
		Open ( m_tStrings, "vxs", "strings" );
	if ( m_tIndex.m_uVersion >= 4 )
		Open ( m_tMva, "vxm", "MVA" );
}

// With bAlways the failure is printed even past the threshold; otherwise it may only be counted.
void IndexCheck_c::CheckTextFile ( const char * sWhat, const CVexString & sFile, bool bAlways )
{
	CVexSavedFile tInfo;
	CVexString sError;
	if ( FillSavedFileInfo ( tInfo, sFile, &sError ) )
		return;
	if ( bAlways )
		m_tReport.FailAlways ( "unable to open %s '%s': %s", sWhat, sFile.cstr (), sError.cstr () );
	else
		m_tReport.Fail ( "unable to open %s '%s': %s", sWhat, sFile.cstr (), sError.cstr () );
}

void IndexCheck_c::CheckTextFiles ()
{
	// The words are loaded only to see that they can be; the list itself is dropped.
	vex::Vector_T<uint64_t> dHitless;
	if ( !m_tIndex.LoadHitlessWords ( dHitless ) )
		m_tReport.FailAlways ( "unable to load hitless words: %s", m_tIndex.GetLastError ().cstr () );

	if ( const IVexTokenizer * pTokenizer = m_tIndex.GetTokenizer () )
		if ( !pTokenizer->GetSettings ().m_sExceptions.IsEmpty () )
			CheckTextFile ( "exceptions", pTokenizer->GetSettings ().m_sExceptions, true );
	const CVexDict * pDict = m_tIndex.GetDictionary ();
	if ( !pDict )
		return;
	vex::Vector_T<CVexString> dStopwords;
	vexSplit ( dStopwords, pDict->GetSettings ().m_sStopwords.cstr (), " \t\n\v\f\r," );
	// Separators that stand together, as in "a, b", can leave empty pieces, which name no file.
	for ( const CVexString & sFile : dStopwords )
		if ( !sFile.IsEmpty () )
			CheckTextFile ( "stopwords", sFile, false );
	for ( const CVexString & sFile : pDict->GetSettings ().m_dWordforms )
		CheckTextFile ( "wordforms", sFile, false );
}

// Compares a word with the one before it. A keywords dictionary is judged by its text and returns
// early, so only the other kind has its ids and offsets compared here.
void IndexCheck_c::CheckWord ( const ScannedWord_t & tWord, const ScannedWord_t & tLast )
{
	const int64_t iDocs = tWord.m_iDocs;
	const int64_t iHits = tWord.m_iHits;
	// a text without a position is no hit
	const bool bCounts = iDocs > 0 && iHits >= 0;
	if ( m_tIndex.m_tWordlist.IsWordDict () )
	{
		if ( tWord.m_bWrongDelta )
			m_tReport.Fail ( "wrong word-delta (pos=%li, word=%s, len=%d, begin=%d, delta=%d)", tWord.m_iPos,
				tLast.m_sWord, tLast.m_iWordLen, tWord.m_iShared, tWord.m_iNew );
		// An empty word is left out of the order test, and so is a word that follows a length of
		// zero, as there is nothing to compare it with.
		if ( !tWord.m_iWordLen )
			m_tReport.Fail ( "empty word in dictionary (pos=%li)", tWord.m_iPos );
		else if ( tLast.m_iWordLen &&
				  vexDictCmpStrictly ( tWord.m_sWord, tWord.m_iWordLen, tLast.m_sWord, tLast.m_iWordLen ) <= 0 )
			m_tReport.Fail (
				"word order decreased (pos=%li, word=%s, prev=%s)", tWord.m_iPos, tWord.m_sWord, tLast.m_sWord );
		if ( !bCounts )
			m_tReport.Fail (
				"invalid docs/hits (pos=%li, word=%s, docs=%li, hits=%li)", tWord.m_iPos, tWord.m_sWord, iDocs, iHits );
		return;
	}
	// Must rise strictly, so a repeated id fails too. The last id and doclist offset are 0 at the
	// start of a block, which means that order is tested within a block only.
	if ( tWord.m_uWordID <= tLast.m_uWordID )
		m_tReport.Fail (
			"wordid decreased (pos=%li, wordid=%lu, previd=%lu)", tWord.m_iPos, tWord.m_uWordID, tLast.m_uWordID );
	if ( tWord.m_iDoclistOffset <= tLast.m_iDoclistOffset )
		m_tReport.Fail ( "doclist offset decreased (pos=%li, wordid=%lu)", tWord.m_iPos, tWord.m_uWordID );
	if ( !bCounts )
		m_tReport.Fail ( "invalid docs/hits (pos=%li, wordid=%lu, docs=%li, hits=%li, hitless=%s)", tWord.m_iPos,
			tWord.m_uWordID, iDocs, iHits, tWord.m_bHitless ? "true" : "false" );
	// Zero means that the word has no skiplist. An offset equal to the last one passes.
	if ( tWord.m_iSkiplistOffset && tWord.m_iSkiplistOffset < tLast.m_iSkiplistOffset )
		m_tReport.Fail ( "descending skiplist pos (last=%d, cur=%d, wordid=%lu)", int ( tLast.m_iSkiplistOffset ),
			int ( tWord.m_iSkiplistOffset ), tWord.m_uWordID );
}

void IndexCheck_c::CheckDictionary ()
{
	m_tReport.Print ( "checking dictionary..." );
	const CWordlist & tWordlist = m_tIndex.m_tWordlist;
	const int iBlock = m_tIndex.m_uVersion < 21 ? 1024 : VEX_WORDLIST_CHECKPOINT;
	if ( tWordlist.IsWordDict () && m_tIndex.m_uVersion <= 20 )
		m_tReport.Fail ( "dictionary needed index version not less then 21 (readed=%d)", int ( m_tIndex.m_uVersion ) );

	vex::Vector_T<Checkpoint_t> dCheckpoints;
	DictScanner_c tScanner ( m_tDict, tWordlist, m_tIndex.m_tSettings.m_eHitless );
	// Refers to the word inside the scanner, which changes with each call of Next, so the previous
	// word has to be kept as a copy in tLast.
	const ScannedWord_t & tWord = tScanner.m_tWord;
	ScannedWord_t tLast;
	while ( !m_tIndex.m_bIsEmpty )
	{
		const DictScanner_c::Result_e eResult = tScanner.Next ();
		if ( eResult == DictScanner_c::END )
		{
			if ( m_tDict.GetPos () > tWordlist.GetWordsEnd () )
				m_tReport.Fail ( "reading past checkpoints" );
			break;
		}
		if ( eResult == DictScanner_c::CUT )
		{
			m_tReport.Fail ( "unexpected end of dictionary (pos=%li)", tWord.m_iPos );
			// The checkpoints gathered so far are incomplete, and comparing them would report
			// differences that only follow from the cut.
			return;
		}
		if ( eResult == DictScanner_c::BLOCK_END )
		{
			// A block may end after a full number of words, or anywhere if the words end there.
			// With 64 words a block, an end after word 64 is fine, and one after word 65 only at
			// the end of the words.
			if ( m_iWords % iBlock && m_tDict.GetPos () != tWordlist.GetWordsEnd () )
				m_tReport.Fail ( "unexpected checkpoint (pos=%li, word=%d, words=%d, expected=%d)", tWord.m_iPos,
					m_iWords, m_iWords % iBlock, iBlock );
			// Ids and doclist offsets begin again with each block. The text and the skiplist
			// offset stay, so their order is tested across blocks.
			tLast.m_uWordID = 0;
			tLast.m_iDoclistOffset = 0;
			continue;
		}
		CheckWord ( tWord, tLast );
		// The count is tested before it rises, so words 0, 64, 128 and so on, the first of each
		// block of 64, become checkpoints.
		if ( m_iWords++ % iBlock == 0 )
			dCheckpoints.Add ( { tWord.m_uWordID, tWord.m_sWord, tWord.m_iPos } );
		const int64_t iLastSkiplist = tLast.m_iSkiplistOffset;
		tLast = tWord;
		// Words without a skiplist must not hide a step back: with offsets 10, 0, 8 the last
		// offset stays 10, and the 8 is reported.
		if ( !tLast.m_iSkiplistOffset )
			tLast.m_iSkiplistOffset = iLastSkiplist;
	}
	CheckCheckpoints ( dCheckpoints );
}

void IndexCheck_c::CheckCheckpoints ( const vex::Vector_T<Checkpoint_t> & dCheckpoints )
{
	const CWordlist & tWordlist = m_tIndex.m_tWordlist;
	const auto & dLoaded = tWordlist.GetCheckpoints ();
	if ( dLoaded.GetLength () != dCheckpoints.GetLength () )
		m_tReport.Fail ( "checkpoint count mismatch (read=%d, calc=%d)", int ( dLoaded.GetLength () ),
			int ( dCheckpoints.GetLength () ) );
	// Stops at the shorter list. A difference in length has been reported above, and the common
	// part is still compared.
	for ( int i = 0; i < std::min ( dLoaded.GetLength (), dCheckpoints.GetLength () ); i++ )
	{
		const CVexWordlistCheckpoint & tLoaded = dLoaded[i];
		const Checkpoint_t & tCalc = dCheckpoints[i];
		const bool bOffset = tLoaded.m_iWordlistOffset == tCalc.m_iOffset;
		if ( !tWordlist.IsWordDict () )
		{
			if ( !bOffset || tLoaded.m_uWordID != tCalc.m_uWordID )
				m_tReport.Fail ( "checkpoint %d differs (readid=%lu, readpos=%li, calcid=%lu, calcpos=%li)", i,
					tLoaded.m_uWordID, tLoaded.m_iWordlistOffset, tCalc.m_uWordID, tCalc.m_iOffset );
		}
		else if ( !*tLoaded.m_sWord || tCalc.m_sWord.IsEmpty () )
			m_tReport.Fail ( "empty checkpoint %d (read_word=%s, read_len=%u, readpos=%li, calc_word=%s, calc_len=%u, "
							 "calcpos=%li)",
				i, tLoaded.m_sWord, unsigned ( strlen ( tLoaded.m_sWord ) ), tLoaded.m_iWordlistOffset,
				tCalc.m_sWord.scstr (), unsigned ( tCalc.m_sWord.Length () ), tCalc.m_iOffset );
		else if ( !bOffset || tCalc.m_sWord != tLoaded.m_sWord )
			m_tReport.Fail ( "checkpoint %d differs (read_word=%s, readpos=%li, calc_word=%s, calcpos=%li)", i,
				tLoaded.m_sWord, tLoaded.m_iWordlistOffset, tCalc.m_sWord.cstr (), tCalc.m_iOffset );
	}
}

void IndexCheck_c::CheckKillList ()
{
	m_tReport.Print ( "checking kill-list..." );
	CVexAutoreader tReader;
	CVexString sError;
	if ( !tReader.Open ( m_tIndex.GetIndexFileName ( "vxk" ), sError ) )
	{
		m_tReport.Fail ( "unable to open kill-list: %s", sError.cstr () );
		return;
	}
	uint64_t uLast = 0;
	// A remainder of fewer than eight bytes at the end is not read.
	for ( int i = 0; i < int ( tReader.GetFilesize () / int64_t ( sizeof ( uint64_t ) ) ); i++ )
	{
		const uint64_t uDocid = uint64_t ( tReader.GetOffset () );
		// Ids must rise strictly from above zero, so a duplicate or a zero fails as well.
		if ( uDocid <= uLast )
			m_tReport.Fail (
				"unsorted kill-list values (val[%d]=%d, val[%d]=%d)", i - 1, int ( uLast ), i, int ( uDocid ) );
		// Moves on after a failure too, so 5, 3, 4 gives one failure, not two.
		uLast = uDocid;
	}
}

int IndexCheck_c::Run ()
{
	const int64_t iStart = vexMicroTimer ();
	if ( !m_tIndex.m_bPassedAlloc )
		m_tReport.FailAlways ( "index not preread" );
	OpenFiles ();
	CheckTextFiles ();
	CheckDictionary ();
	CheckPostings ();
	if ( HasRows () )
	{
		CheckRows ();
		if ( m_tIndex.m_uVersion >= 20 )
			CheckBlocks ();
	}
	if ( m_tIndex.m_uVersion >= 10 )
		CheckKillList ();
	m_tReport.Summary ( vexMicroTimer () - iStart );
	// Capped before the cast, so a count too large for an int cannot turn into a small or negative
	// one.
	return int ( std::min<int64_t> ( m_tReport.GetFails (), 255 ) );
}

int CVexIndex_VLN::DebugCheck ( FILE * fp )
{
	// Each call makes a new checker, so counters and files start afresh when the same index is
	// checked again.
	return IndexCheck_c ( *this, fp ).Run ();
}
