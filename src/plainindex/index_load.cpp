// Opens the files of an index. Prealloc() maps them and reads little; Preread() brings them into memory, so that later
// searches don't wait for the disk.

#include "plainindex/plain_index.h"

#include "base/reader.h"
#include "base/saved_file.h"
#include "plainindex/dict_scanner.h"
#include "plainindex/index_files.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/update_arena.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

/// Attribute files from this size on get a table for the lookup of rows.
static constexpr int64_t DOCINFO_HASH_BYTES = 1 << 17;

/// While a server or another run puts a new set in place, files are missing for moments, and those that were opened
/// before it don't belong to the others.
bool CVexIndex_VLN::Prealloc ( bool bStripPath )
{
	// Five tries have four pauses between them, so at most 80 msec are spent asleep.
	static constexpr int TRIES = 5;
	static constexpr int WAIT_MSEC = 20;
	for ( int i = 1;; i++ )
	{
		Dealloc ();
		ReleaseFiles (); // also what a load that failed had opened
		// Clears what an earlier try reported, so that a load that succeeds in the end leaves no
		// error.
		m_sLastError = nullptr;
		if ( !FinishSwitch () )
			return false;
		// Declared here and not in LoadFiles(), because IsOneSet() needs the descriptor of the
		// header after that returns.
		CVexAutofile tHeader;
		const bool bLoaded = LoadFiles ( bStripPath, tHeader );
		// Must come before the files are closed below, as it takes their identities from the open
		// descriptors. It is also asked after a failed load, to tell a bad file from a set that is
		// being replaced.
		const bool bOneSet = IsOneSet ( tHeader );
		if ( !m_bKeepFilesOpen )
		{
			m_tDoclistFile.Close ();
			m_tHitlistFile.Close ();
		}
		if ( bLoaded && bOneSet )
			return true;
		// Another try helps only while files are missing or change. When the load failed on a
		// complete set that is still in place, the next one would read the same bytes.
		if ( i == TRIES || ( bOneSet && IndexFiles_c ( m_uVersion, m_sFilename ).HasAllFiles () ) )
		{
			Dealloc ();
			// If every file loaded but they belong to different sets, there is no message yet.
			// Otherwise the one from LoadFiles() stays.
			return bLoaded ? vexFail ( m_sLastError, "%s: the files keep changing", m_sFilename.scstr () ) : false;
		}
		vexSleepMsec ( WAIT_MSEC );
	}
}

// Compares each opened file with the one that its name leads to now. Files without a known
// identity are passed over, so a load that stopped halfway can be judged as well.
bool CVexIndex_VLN::IsOneSet ( const CVexAutofile & tHeader ) const
{
	const struct
	{
		const char * m_sExt;
		FileIdentity_c m_tFile;
	} dOpened[] = { { "vex", FileIdentity_c ( tHeader.GetFD () ) },
		{ "vxd", FileIdentity_c ( m_tDoclistFile.GetFD () ) },
		{ m_uVersion >= 3 ? "vxp" : "vxd", FileIdentity_c ( m_tHitlistFile.GetFD () ) },
		{ "vxi", m_tWordlist.GetBuffer ().GetFile () }, { "vxa", m_tAttr.GetFile () }, { "vxm", m_tMva.GetFile () },
		{ "vxs", m_tString.GetFile () }, { "vxk", m_tKillList.GetFile () }, { "vxe", m_tSkiplists.GetFile () } };
	for ( const auto & tOpened : dOpened )
		if ( tOpened.m_tFile.IsKnown () && !tOpened.m_tFile.IsAt ( GetIndexFileName ( tOpened.m_sExt ).scstr () ) )
			return false;
	return true;
}

/// Rows still refer to updated lists when their file was left behind, as by a copy of the others. They would show lists
/// of other documents.
static int ForgetUpdatedLists (
	const CVexSchema & tSchema, const RowTable_c & tRows, CVexMappedBuffer<uint32_t> & tAttr )
{
	vex::Vector_T<int> dWords; // of a row
	// A row starts with two words of document id, so an attribute at bit offset 0 is in word 2 and
	// one at bit offset 32 in word 3.
	for ( int iAttr : MvaAttrs_t ( tSchema ).m_dAttrs )
		dWords.Add ( 2 + tSchema.GetAttr ( iAttr ).m_tLocator.m_iBitOffset / 32 );
	int iLost = 0;
	for ( int64_t i = 0; !dWords.IsEmpty () && i < tRows.GetRows (); i++ )
		for ( int iWord : dWords )
			if ( const uint32_t * pOffset = tRows.GetRow ( i ) + iWord; vexIsArenaList ( *pOffset, false ) )
			{
				// Rows are given out for reading only. They lie in the memory of tAttr, so the
				// distance from its start is the index of the word to overwrite.
				tAttr.GetWritePtr ()[pOffset - tAttr.Begin ()] = 0;
				iLost++;
			}
	return iLost;
}

// The header comes first, because its version and settings decide which other files there must be
// and how they are read. On failure, files may stay open; Prealloc() releases them.
bool CVexIndex_VLN::LoadFiles ( bool bStripPath, CVexAutofile & tHeader )
{
	if ( tHeader.Open ( GetIndexFileName ( "vex" ), O_RDONLY, m_sLastError ) < 0 )
		return false;
	{
		CVexReader tReader;
		tReader.SetFile ( tHeader );
		CVexEmbeddedFiles tEmbeddedFiles;
		if ( !LoadHeader ( tReader, bStripPath, tEmbeddedFiles, m_sLastWarning ) )
			return false;
		m_bLacksCopies = tEmbeddedFiles.LacksCopies ();
	}

	auto fnReadable = [this] ( const char * sExt )
	{ return vexIsReadable ( GetIndexFileName ( sExt ), &m_sLastError ); };
	// Version 2 has no hitlist file of its own: the hitlists are in the doclist file, which is
	// then opened twice.
	const char * sHitlists = m_uVersion >= 3 ? "vxp" : "vxd";
	if ( !fnReadable ( "vxd" ) || !fnReadable ( sHitlists ) || ( m_bHaveSkips && !fnReadable ( "vxe" ) ) )
		return false;
	if ( m_tDoclistFile.Open ( GetIndexFileName ( "vxd" ), O_RDONLY, m_sLastError ) < 0 ||
		 m_tHitlistFile.Open ( GetIndexFileName ( sHitlists ), O_RDONLY, m_sLastError ) < 0 )
		return false;
	// With m_bDebugCheck the two files are opened but not set up as lists; the same goes for the
	// skiplists, the rows and the kill-list below.
	if ( !m_bDebugCheck && ( !m_tDoclists.Setup ( m_tDoclistFile, m_sLastError ) ||
							   !m_tHitlists.Setup ( m_tHitlistFile, m_sLastError ) ) )
		return false;

	bool bWordDict = m_pDict && m_pDict->GetSettings ().m_bKeywordsDict;
	if ( ( m_uVersion >= 3 && !fnReadable ( "vxi" ) ) ||
		 !m_tWordlist.Preread ( GetIndexFileName ( "vxi" ), m_uVersion, bWordDict, m_sLastError ) )
		return false;
	int64_t iDictSize = m_tWordlist.GetBuffer ().GetLength ();
	// A dictionary without words has at most one byte and no checkpoints. One byte with 3
	// checkpoints gives the warning, but the load goes on.
	if ( ( iDictSize <= 1 ) != ( m_tWordlist.m_iDictCheckpoints == 0 ) )
		vexWarning (
			"wordlist size mismatch (size=%zu, checkpoints=%d)", size_t ( iDictSize ), m_tWordlist.m_iDictCheckpoints );

	// Holds for an index without an attribute file. With docinfo=extern, LoadRows() sets it anew
	// from the size of that file.
	m_bIsEmpty = iDictSize < 2;
	if ( !m_bDebugCheck && m_bHaveSkips && !m_tSkiplists.Setup ( GetIndexFileName ( "vxe" ), m_sLastError ) )
		return false;
	if ( !m_bDebugCheck && !m_bOnlyRows && !CheckPostingEnds () )
		return false;
	if ( m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN && !LoadRows () )
		return false;
	if ( !m_bDebugCheck && m_uVersion >= 10 && !LoadKillList () )
		return false;
	m_bPassedAlloc = true;
	m_iIndexTag = ++m_iIndexTagSeq;
	// No rows are mapped in this mode, so there is nothing that the steps below could work on.
	if ( m_bDebugCheck )
		return true;

	const CVexString sLists = GetIndexFileName ( "mvp" );
	CVexAutoreader tLists;
	// Kept apart from m_sLastError, because most indexes may well lack this file and that is no
	// error.
	CVexString sError;
	const bool bUpdatedLists = tLists.Open ( sLists, sError );
	// A file that exists but can't be opened stops the load, since rows may refer to the lists in
	// it.
	if ( !bUpdatedLists && !IsMissing ( sLists ) )
	{
		m_sLastError = sError;
		return false;
	}
	if ( !bUpdatedLists && !m_bArenaProhibit )
		if ( const int iLost = ForgetUpdatedLists ( m_tSchema, m_tRows, m_tAttr ) )
			vexWarning ( "index '%s': %d updated MVA values are lost: %s is missing", m_sIndexName.scstr (), iLost,
				sLists.scstr () );
	bool bNoMinMax = m_uVersion < 20;
	// Without updated lists and with a stored block index nothing more is needed, and the data
	// stays unread until Preread() is called.
	if ( !bUpdatedLists && !bNoMinMax )
		return true;
	vexLogDebug ( "'%s' forced to read data at prealloc (persist MVA = %d, no min-max = %d)", m_sIndexName.scstr (),
		bUpdatedLists, bNoMinMax );
	// Sets m_bPassedRead, so a later call from outside returns at once.
	Preread ();
	vexLogDebug ( "Prereading .mvp" );
	return ( !bUpdatedLists || LoadPersistentMVA ( tLists, m_sLastError ) ) && ( !bNoMinMax || PrecomputeMinMax () );
}

bool CVexIndex_VLN::LoadKillList ()
{
	CVexAutofile tFile;
	if ( tFile.Open ( GetIndexFileName ( "vxk" ), O_RDONLY, m_sLastError ) < 0 ||
		 !m_tKillList.Setup ( tFile, m_sLastError ) )
		return false;
	// Three ids take 24 bytes. Of these, 20 leave a remainder of 4, and 16 make two whole ids,
	// which only the count from the header shows to be too few.
	const bool bCut = tFile.GetSize () % int64_t ( sizeof ( uint64_t ) ) ||
					  ( m_bKillListCounted && m_tKillList.GetLength () < m_uKillListSize );
	return !bCut || m_bOnlyRows || FailCut ( "vxk" );
}

bool CVexIndex_VLN::LoadRows ()
{
	CVexString sRows = GetIndexFileName ( "vxa" );
	CVexAutofile tFile;
	if ( tFile.Open ( sRows, O_RDONLY, m_sLastError ) < 0 )
		return false;
	int64_t iBytes = tFile.GetSize ();
	m_bIsEmpty = !iBytes;
	// For zero words LoadRowCounts() finds m_iMinMaxIndex behind the end and fails with its own
	// message.
	if ( m_bIsEmpty )
		return !m_iMinMaxIndex || LoadRowCounts ( 0 ); // a file that lost its rows is no index without documents
	if ( m_bDebugCheck )
		return LoadRowCounts ( iBytes / int64_t ( sizeof ( uint32_t ) ) );

	if ( !m_tAttr.Setup ( sRows, m_sLastError, true ) || !LoadRowCounts ( m_tAttr.GetLength () ) ||
		 !CheckRowsEnd ( iBytes ) )
		return false;
	// Only the memory is taken here; Preread() fills it from the rows. It must come after
	// LoadRowCounts(), which clears the table and sets the number of rows. A file of exactly
	// 131072 bytes gets no table yet.
	if ( iBytes > DOCINFO_HASH_BYTES && !m_tRowBuckets.Alloc ( m_tRows.GetRows (), m_sLastError ) )
		return false;
	if ( m_uVersion >= 4 && !m_tMva.Setup ( GetIndexFileName ( "vxm" ), m_sLastError ) )
		return false;
	m_bArenaProhibit = vexIsArenaProhibited ( m_tMva.GetLength () );
	if ( m_bArenaProhibit )
		vexWarning ( "MVA update disabled (loaded MVA %li, should be less %d)", long ( m_tMva.GetLength () ), INT_MAX );
	return ( m_uVersion < 17 || m_tString.Setup ( GetIndexFileName ( "vxs" ), m_sLastError, true ) ) &&
		   CheckPoolEnds ();
}

/// Divides the words of the attribute file between the rows and the block index behind them.
bool CVexIndex_VLN::LoadRowCounts ( int64_t iWords )
{
	int iStride = m_tSchema.GetStride ();
	// The block index starts where the rows end, so its offset is also the number of row words;
	// zero means that the file has rows only. With rows of 3 words, an offset of 6 and 18 words in
	// all, there are 6 / 3 = 2 rows and ( 18 - 6 ) / 3 / 2 - 1 = 1 block.
	int64_t iRowWords = m_iMinMaxIndex ? m_iMinMaxIndex : iWords;
	int64_t iRows = iRowWords / iStride;
	if ( iRows > INT_MAX - 1 )
		return vexFail (
			m_sLastError, "index over %d documents not supported (got %li documents)", INT_MAX, long ( iRows ) );
	// Catches a file that ends within its rows: with an offset of 6, a file of 2 words is refused.
	if ( iRowWords < 0 || iRowWords > iWords )
	{
		vexLogDebug ( "precomputed chunk size check mismatch (size=%li, real=%li, min-max=%li, count=%li)",
			long ( iWords ), long ( iRowWords ), long ( m_iMinMaxIndex ), long ( iRows ) );
		return vexFail ( m_sLastError, "precomputed chunk size check mismatch" );
	}
	// Buckets of an earlier load must not answer for the new rows, which keep a pointer to this
	// table.
	m_tRowBuckets.Clear ();
	m_tRows = RowTable_c ( m_tAttr.Begin (), iRows, iStride, &m_tRowBuckets );
	// one pair of rows is for the whole file
	m_iMinMaxBlocks = ( iWords - iRowWords ) / iStride / 2 - 1;
	// Stays null where the attribute file isn't mapped, as for a debug check.
	m_pMinMax = m_tAttr.IsEmpty () ? nullptr : m_tAttr.Begin () + iRowWords;
	return true;
}

void CVexIndex_VLN::Preread ()
{
	vexLogDebug ( "CVexIndex_VLN::Preread invoked '%s'", m_sIndexName.scstr () );
	if ( m_bPassedRead )
		return;

	// Collects what the single reads return; it serves only the log message at the end.
	uint8_t uTouched = 0;
	auto fnPreread = [&] ( const char * sFor, auto & tMapping, bool bOnDisk )
	{ uTouched ^= PrereadMapping ( m_sIndexName.scstr (), sFor, m_bMlock, bOnDisk, tMapping ); };
	const auto fnPrereadTexts = [&] { fnPreread ( "strings", m_tString, m_bOndiskPool ); };
	const auto fnPrereadAttributes = [&] { fnPreread ( "attributes", m_tAttr, m_bOndiskAttrs ); };
	// Where texts are larger than the memory, what is read before them is driven out again. Locked memory stays, but a
	// limit may leave no room for what comes last.
	m_bMlock ? fnPrereadAttributes () : fnPrereadTexts ();
	fnPreread ( "MVA", m_tMva, m_bOndiskPool );
	m_bMlock ? fnPrereadTexts () : fnPrereadAttributes ();
	fnPreread ( "kill-list", m_tKillList, m_bOndiskAttrs );
	fnPreread ( "skip-list", m_tSkiplists, false );
	fnPreread ( "dictionary", m_tWordlist.GetBuffer (), false );
	// The length is zero unless LoadRows() allocated the table. Building goes through the rows, so
	// it comes after they were read.
	if ( !m_tAttr.IsEmpty () && m_tRowBuckets.GetLengthBytes () )
	{
		vexLogDebug ( "Hashing docinfo" );
		m_tRowBuckets.Build ( m_tRows );
	}
	m_bPassedRead = true;
	vexLogDebug ( "Preread successfully finished, hash=%u", unsigned ( uTouched ) );
}

// Collects the ids of all words in the files that the settings name, without duplicates. It needs
// the tokenizer and the dictionary, so the header must be loaded.
bool CVexIndex_VLN::LoadHitlessWords ( vex::Vector_T<uint64_t> & dHitlessWords )
{
	std::string_view sFiles = m_tSettings.m_sHitlessFiles.View ();
	while ( true )
	{
		// Where only separators are left, the search finds nothing and gives the largest size_t;
		// std::min turns that into the rest of the text, and the loop ends. For "a.txt, b.txt" the
		// passes take "a.txt", then "b.txt", and the third finds nothing.
		sFiles.remove_prefix ( std::min ( sFiles.find_first_not_of ( " ," ), sFiles.size () ) );
		if ( sFiles.empty () )
			break;
		CVexString sFile ( sFiles.substr ( 0, sFiles.find_first_of ( " ," ) ) );
		sFiles.remove_prefix ( size_t ( sFile.Length () ) );

		CVexAutofile tFile;
		if ( tFile.Open ( sFile, O_RDONLY, m_sLastError ) < 0 )
			return false;
		int64_t iSize = tFile.GetSize ( 0, m_sLastError );
		// The tokenizer takes its length as an int. For a negative size the message is already in
		// m_sLastError.
		if ( iSize < 0 || iSize > INT_MAX )
			return iSize < 0 ? false : vexFail ( m_sLastError, "%s: file too large", sFile.scstr () );
		// One byte more than the file has, for the zero at the end.
		CVexFixedVector<uint8_t> dText ( iSize + 1 );
		if ( !tFile.Read ( dText.Begin (), size_t ( iSize ), m_sLastError ) )
			return false;
		dText[iSize] = '\0';

		m_pTokenizer->SetBuffer ( dText.Begin (), int ( iSize ) );
		while ( const uint8_t * sToken = m_pTokenizer->GetToken () )
		{
			// GetWordID() gets a copy, since the token itself is const.
			uint8_t sWord[VEX_WORD_BUFFER];
			strcpy ( reinterpret_cast<char *> ( sWord ), reinterpret_cast<const char *> ( sToken ) );
			dHitlessWords.Add ( m_pDict->GetWordID ( sWord ) );
		}
	}
	dHitlessWords.Uniq ();
	return true;
}
