// Opens a live index. What the files say holds over the set-up from the configuration.

#include "base/file.h"
#include "base/file_switch.h"
#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "plainindex/index_texts.h"
#include "plainindex/plain_index.h"
#include "rt/chunk_files.h"
#include "rt/hidden_docs.h"
#include "rt/infix_bloom.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/same_words.h"

#include <algorithm>
#include <climits>

namespace
{
/// Reads the parts of segments, each behind its length.
class PartReader_c
{
public:
	PartReader_c ( CVexReader & tReader, CVexString & sError )
		: m_tReader ( tReader ), m_iSize ( tReader.GetPos () + tReader.GetBytesLeft () ), m_sError ( sError )
	{
	}
	/// False for a length that the file can't hold.
	[[nodiscard]] bool GetLength ( const char * sPart, int64_t iMax, int64_t iBytesEach, int64_t & iLength )
	{
		// Read as signed, so that 2^31 or more turns negative and is refused. The elements must
		// also fit into the rest of the file: 1000 checkpoints of 16 bytes need 16000 bytes.
		// GetVector relies on this when it makes room before reading.
		iLength = int32_t ( m_tReader.GetDword () );
		iMax = std::min ( iMax, m_iSize );
		if ( iLength >= 0 && iLength < iMax && iLength * iBytesEach <= m_tReader.GetBytesLeft () )
			return true;
		return vexFail (
			m_sError, "broken index, %s length overflow (len=%d, max=%li)", sPart, int ( iLength ), long ( iMax ) );
	}
	template <typename VECTOR> [[nodiscard]] bool GetVector ( const char * sPart, int64_t iMax, VECTOR & dValues )
	{
		int64_t iLength;
		if ( !GetLength ( sPart, iMax, int64_t ( sizeof ( dValues[0] ) ), iLength ) )
			return false;
		dValues.Resize ( 0 );
		uint8_t * pOut = reinterpret_cast<uint8_t *> ( dValues.AddN ( iLength ) );
		for ( int64_t iLeft = dValues.GetLengthBytes (); iLeft; )
		{
			// The size of one read is an int, so large parts come in pieces of up to 1 GiB:
			// 300000000 ids of 8 bytes are 2400000000 bytes and take three.
			const int iPart = int ( std::min<int64_t> ( iLeft, 1 << 30 ) );
			m_tReader.GetBytes ( pOut, iPart );
			pOut += iPart;
			iLeft -= iPart;
		}
		return true;
	}

private:
	CVexReader & m_tReader;
	const int64_t m_iSize;
	CVexString & m_sError;
};

class DiskChunk_c : public CVexIndex_VLN
{
public:
	explicit DiskChunk_c ( const CVexString & sPath ) : CVexIndex_VLN ( sPath.cstr (), sPath.cstr () )
	{
		m_bBinlog = false;			// the live index logs updates for all its parts
		m_bKillListCounted = false; // it changes with the neighbours
	}
	void SetBase ( const char * sNewBase ) override { m_sIndexName = m_sFilename = sNewBase; }
};

constexpr int64_t MAX_LIST = 0x3FFFFFFF;
} // namespace

// Reads the fields in the order of the file, and uVersion decides which of them exist: one read
// too many or too few would shift all that follow. What it learns for later steps goes out through
// bRebuildInfixes, for LoadRamChunk, and dChunks, for LoadFiles.
bool RtIndex_t::LoadMeta ( CVexReader & tReader, RtContents_t & tNew, uint32_t & uVersion, bool & bRebuildInfixes,
	vex::Vector_T<int> & dChunks )
{
	const char * sPath = tReader.GetFilename ().scstr ();
	if ( tReader.GetDword () != RT_META_MAGIC )
		return vexFail ( m_sLastError, "invalid meta file %s", sPath );
	uVersion = tReader.GetDword ();
	if ( !uVersion || uVersion > RT_META_VERSION )
		return vexFail ( m_sLastError, "%s is v.%d, binary is v.%d", sPath, int ( uVersion ), int ( RT_META_VERSION ) );
	const int iChunks = int ( tReader.GetDword () );
	const int iFirstChunk = uVersion >= 6 ? int ( tReader.GetDword () ) : 0;
	tNew.m_tTotals.m_iTotalDocuments = tReader.GetDword ();
	tNew.m_tTotals.m_iTotalBytes = tReader.GetOffset ();
	if ( uVersion >= 2 )
		m_iTID = tReader.GetOffset ();
	if ( uVersion >= 4 )
	{
		if ( !LoadTexts ( tReader, m_bStripPath ) )
			return false;
		// The texts of the file replace those of the section, so what was derived from them is
		// taken again. The check below and the layout that LoadRamChunk expects both go by
		// m_bKeywords, which has to be right by now.
		m_iMaxCharBytes = m_pTokenizer->GetMaxCodepointLength ();
		m_bKeywords = m_pDict->GetSettings ().m_bKeywordsDict;
	}
	// older ones have numbers in place of words, and the first three take the dictionary of the section
	if ( uVersion < 5 && m_bKeywords )
		return vexFail ( m_sLastError, "%s is v.%d, which needs dict=crc", sPath, int ( uVersion ) );
	m_iCheckpointStep = uVersion >= 5 ? int ( tReader.GetDword () ) : 1024;
	if ( m_iCheckpointStep < 2 )
		return vexFail ( m_sLastError, "invalid meta file %s", sPath );
	if ( uVersion >= 7 )
	{
		tReader.GetDword (); // the bytes of the longest character: the tokenizer tells them, too
		const int iValues = tReader.GetByte ();
		const int iHashes = tReader.GetByte ();
		// A Bloom filter answers only to the numbers it was filled with. With others, LoadRamChunk
		// builds the filters anew from the words of each segment.
		bRebuildInfixes = iValues != BLOOM_PER_ENTRY_VALS_COUNT || iHashes != BLOOM_HASHES_COUNT;
		if ( bRebuildInfixes )
			vexWarning ( "infix definition changed (from len=%d, hashes=%d to len=%d, hashes=%d) - rebuilding...",
				BLOOM_PER_ENTRY_VALS_COUNT, BLOOM_HASHES_COUNT, iValues, iHashes );
	}
	if ( uVersion >= 11 && !LoadFieldFilter ( tReader, *this, true, m_sLastWarning, m_sLastError ) )
		return false;
	const int64_t iStored = uVersion >= 12 ? int ( tReader.GetDword () ) : 0;
	// Each stored number takes 4 bytes, so a count that the rest of the file can't hold is refused
	// before the list grows.
	if ( iChunks < 0 || iStored < 0 || iStored * int64_t ( sizeof ( uint32_t ) ) > tReader.GetBytesLeft () )
		return vexFail ( m_sLastError, "invalid meta file %s", sPath );
	for ( int64_t i = 0; i < iStored; i++ )
		dChunks.Add ( int ( tReader.GetDword () ) );
	if ( uVersion >= 13 )
		m_iFirstChunk = std::max ( iFirstChunk, 0 );
	else
	{
		// Here the numbers are consecutive: a first chunk 2 and three chunks give 2, 3 and 4. The
		// list that version 12 stores is read just to get past it.
		dChunks.Resize ( 0 );
		for ( int i = 0; i < iChunks && !tReader.IsEof (); i++ )
			dChunks.Add ( iFirstChunk + i );
	}
	// IsEof tells of a read beyond the end, not of a file that was read to its last byte.
	return ( !tReader.IsEof () && !tReader.IsError () ) ||
		   vexFail ( m_sLastError, "%s: unexpected end of file", sPath );
}

ChunkPtr_t RtIndex_t::LoadDiskChunk ( const CVexString & sPath, CVexString & sError ) const
{
	// under the lock of the live index: one of its own would make the chunk look like another index
	if ( !FileSwitch_c::Finish ( sPath, sError ) )
		return nullptr;
	ChunkPtr_t pChunk = std::make_shared<DiskChunk_c> ( sPath );
	pChunk->m_iExpandKeywords = m_iExpandKeywords;
	pChunk->m_iExpansionLimit = m_iExpansionLimit;
	pChunk->SetGlobalIDFPath ( m_sGlobalIDFPath );
	pChunk->SetMemorySettings ( m_bLockMemory, m_bAttrsOnDisk, m_bPoolsOnDisk );
	pChunk->SetPreopen ( true ); // chunks are merged as they were loaded
	if ( m_bCheckMode )
		pChunk->SetDebugCheck ();
	if ( !pChunk->Prealloc ( m_bStripPath ) )
	{
		vexFail ( sError, "disk chunk %s: prealloc failed: %s", sPath.scstr (), pChunk->GetLastError ().scstr () );
		return nullptr;
	}
	if ( !pChunk->GetLastWarning ().IsEmpty () )
		vexWarning ( "disk chunk %s: %s", sPath.scstr (), pChunk->GetLastWarning ().cstr () );
	if ( !m_bCheckMode )
		pChunk->Preread ();
	return pChunk;
}

// The cast is unchecked, so the chunk has to be a CVexIndex_VLN. A failure only warns and the
// chunk stays in use, while check mode leaves the files as they are.
void RtIndex_t::CountKills ( CVexIndex & tChunk ) const
{
	auto & tFiles = static_cast<CVexIndex_VLN &> ( tChunk );
	if ( m_bCheckMode || !tFiles.LacksKills () )
		return;
	CVexString sError;
	if ( tFiles.CountKillList ( sError ) )
		vexWarning ( "index '%s': the header of %s told of more killed documents than the %d that are listed, and was "
					 "corrected. Unless the chunk came by ATTACH, its list has lost the end.",
			GetName (), tChunk.GetFilename (), tChunk.GetKillListSize () );
	else
		vexWarning ( "index '%s': %s", GetName (), sError.scstr () );
}

bool RtIndex_t::KeepWords ( CVexIndex & tChunk, const CVexIndex & tKnown, CVexString & sError ) const
{
	auto & tFiles = static_cast<CVexIndex_VLN &> ( tChunk );
	if ( m_bCheckMode || !tFiles.LacksCopies () )
		return true;
	// A chunk may miss files that the index still has. If both treat words alike, clones of the
	// tokenizer and the dictionary of the index take the place of its own, so that EmbedFiles has
	// something whole to store. Otherwise the chunk keeps what it has, and EmbedFiles is tried all
	// the same.
	if ( vexHasLostFiles ( tChunk ) && tKnown.GetDictionary () && !vexHasLostFiles ( tKnown ) &&
		 SameWords ( *tChunk.GetTokenizer (), *tKnown.GetTokenizer () ) &&
		 SameWords ( *tChunk.GetDictionary (), *tKnown.GetDictionary () ) )
	{
		const CVexRefcountedPtr<CVexDict> pDict (
			vexCloneDictionary ( *tKnown.GetDictionary (), tChunk.GetDictionary ()->GetSettings ().m_bKeywordsDict ) );
		const CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tKnown.GetTokenizer ()->Clone ( VEX_CLONE_INDEX ) );
		tChunk.SetDictionary ( pDict.Ptr () );
		tChunk.SetTokenizer ( pTokenizer.Ptr () );
		tChunk.SetupQueryTokenizer ();
	}
	return tFiles.EmbedFiles ( sError );
}

// Commits the files of the index once more so that they hold copies of its texts. It uses m_tSaved
// and the published contents, so LoadFiles has to fill both before the call. A limit of 0 turns
// copies off, and with lost files there is nothing complete to copy.
bool RtIndex_t::KeepWords ( CVexString & sError ) const
{
	if ( m_bCheckMode || !m_bLacksCopies || !m_tSettings.m_iEmbeddedLimit || vexHasLostFiles ( *this ) )
		return true;
	FileSwitch_c tSwitch ( m_sFilename );
	return CommitFiles ( tSwitch, m_tSaved, m_pContents->m_dChunks, GetSetup (), sError );
}

bool RtIndex_t::LoadFiles ( bool bStripPath )
{
	m_bStripPath = bStripPath;
	m_tmLastSave = vexMicroTimer ();
	m_tSaved = {};
	// The contents are built aside and shown by Publish, after all parts are loaded. The
	// assignment below clears the set-up as well, so it is taken over by hand.
	ContentsChange_c tNew ( *this );
	*tNew = RtContents_t ();
	tNew->m_pSetup = m_pContents->m_pSetup;
	m_bNew = IsMissing ( Path ( "meta" ) );
	if ( m_bNew )
	{
		// If chunks up to number 4 lie there, new ones start at 5 and overwrite none. Without any,
		// the result is 0, which keeps the warning for real leftovers.
		m_iFirstChunk = vexFindLastChunk ( m_sFilename ) + 1;
		if ( m_iFirstChunk || !IsMissing ( Path ( "ram" ) ) )
			vexWarning (
				"index '%s': %s is missing, but not the other files of the index. It begins anew and leaves them as "
				"they are. To have their documents back, put the file back while no server runs.",
				GetName (), Path ( "meta" ).scstr () );
		CountFieldLens ( *tNew );
		tNew.Publish ();
		vexRemoveChunkLeftovers ( m_sFilename, {} );
		return true;
	}

	CVexAutoreader tReader;
	uint32_t uVersion = 0;
	bool bRebuildInfixes = false;
	vex::Vector_T<int> dChunks;
	if ( !tReader.Open ( Path ( "meta" ), m_sLastError ) ||
		 !LoadMeta ( tReader, *tNew, uVersion, bRebuildInfixes, dChunks ) )
		return false;
	for ( int iChunk : dChunks )
	{
		const CVexString sPath = vexFormat ( "%s.%d", m_sFilename.scstr (), iChunk );
		CVexString sError;
		// A chunk that can't be loaded ends the program, because going on without it would
		// silently lose its documents. Failures in the other files make this method return false.
		const ChunkPtr_t pChunk = LoadDiskChunk ( sPath, sError );
		if ( !pChunk )
			vexDie ( "%s", sError.scstr () );
		CountKills ( *pChunk );
		if ( !KeepWords ( *pChunk, *this, sError ) )
			vexWarning ( "index '%s': %s", GetName (), sError.scstr () );
		tNew->m_dChunks.Add ( pChunk );
		if ( !m_tSchema.CompareTo ( pChunk->GetMatchSchema (), m_sLastError ) )
			return false;
	}
	if ( !LoadKillList ( tNew->m_tChunkKills ) || !LoadRamChunk ( *tNew, uVersion, bRebuildInfixes ) )
		return false;
	tNew->m_dHidden = vexFindHidden ( tNew->m_dChunks );
	CountFieldLens ( *tNew );
	tNew.Publish ();
	m_tSaved.m_iTID = m_iTID;
	m_tSaved.m_tTotals = m_pContents->m_tTotals;
	m_tSaved.m_dChunkKills = m_pContents->m_tChunkKills.GetAll ();
	CVexString sError;
	// A commit raises ".meta" to the present version. Beside a ".ram" of version 9, that would
	// make LoadRamChunk look for field counts that are not there.
	if ( uVersion == RT_META_VERSION && !KeepWords ( sError ) ) // ".ram" has the version of ".meta"
		vexWarning ( "index '%s': %s", GetName (), sError.scstr () );
	// not before the chunks are open: that may complete a change of their files
	vexRemoveChunkLeftovers ( m_sFilename, dChunks );
	return true;
}

bool RtIndex_t::LoadKillList ( CVexKilllist & tKills )
{
	const CVexString sPath = Path ( "kill" );
	if ( IsMissing ( sPath ) )
		return true;
	CVexAutoreader tReader;
	if ( !tReader.Open ( sPath, m_sLastError ) )
		return false;
	vex::Vector_T<uint64_t> dIds;
	uint64_t uLast = 0;
	// The ids are stored as differences: 5, 3 and 10 stand for 5, 8 and 18. The loop also stops at
	// the end of the file, so a count that is too large leads to the error below and not to a long
	// list of wrong ids.
	for ( uint32_t uLeft = tReader.GetDword (); uLeft && !tReader.IsEof () && !tReader.IsError (); uLeft-- )
		dIds.Add ( uLast += tReader.UnzipOffset () );
	if ( tReader.IsEof () || tReader.IsError () )
		return vexFail ( m_sLastError, "%s: unexpected end of file", sPath.scstr () );
	tKills.Reset ( dIds );
	return true;
}

/// Old versions put zeros between the ids, in any order.
static void SetKilled ( RtSegment_t & tSegment, vex::Vector_T<uint64_t> & dIds )
{
	// Uniq sorts, so all zeros shrink to one at the front: 0, 7, 0, 3 becomes 0, 3, 7, and then 3,
	// 7.
	dIds.Uniq ();
	if ( !dIds.IsEmpty () && !dIds[0] )
		dIds.Remove ( 0 );
	tSegment.m_pKilledIds = new KlistRefcounted_t ( dIds );
}

/// A wrong number would make a commit drop documents.
static void CountLiveRows ( RtSegment_t & tSegment, int iSegment, CVexString & sFault )
{
	// A killed id counts only if this segment has a row for it: 10 rows with the kills 3 and 99,
	// where 99 is not among them, leave 9. A repeated id would be taken off twice, so SetKilled
	// has to come first.
	int iLive = tSegment.m_pRows->m_iRowCount;
	for ( uint64_t uID : tSegment.m_pKilledIds->m_dIds )
		iLive -= tSegment.m_pRows->FindRow ( uID ) != nullptr;
	// A mismatch does not stop the loading: it is noted in sFault, and the counted number replaces
	// the stored one.
	if ( iLive != tSegment.m_iLiveRowCount )
		vexFail ( sFault, "alive row count mismatch (segment=%d, expected=%d, current=%d)", iSegment, iLive,
			tSegment.m_iLiveRowCount );
	tSegment.m_iLiveRowCount = iLive;
}

bool RtIndex_t::LoadRamChunk ( RtContents_t & tNew, uint32_t uVersion, bool bRebuildInfixes )
{
	const CVexString sPath = Path ( "ram" );
	if ( IsMissing ( sPath ) )
		return true;
	CVexAutoreader tReader;
	if ( !tReader.Open ( sPath, m_sLastError ) )
		return false;
	PartReader_c tParts ( tReader, m_sLastError );
	if ( !tReader.GetDword () )
		return vexFail ( m_sLastError, "indexes with 32-bit docids are no longer supported" );
	const int64_t iSerial = tReader.GetDword ();
	int64_t iSegments;
	if ( !tParts.GetLength ( "ram-chunks", MAX_LIST, 1, iSegments ) )
		return false;
	const int iStride = m_tSchema.GetStride ();
	const SegmentFormat_t tFormat = GetSegmentFormat ();
	for ( ; iSegments; iSegments-- )
	{
		SegmentPtr_t pSegment ( new RtSegment_t ( int ( tReader.GetDword () ) ) );
		RtSegment_t & tSegment = *pSegment;
		RtStreams_t & tStreams = *tSegment.m_pStreams;
		RtRows_t & tRows = *tSegment.m_pRows;
		if ( !tParts.GetVector ( "ram-words", RT_MAX_STREAM, tStreams.m_dWordStream ) )
			return false;
		if ( m_bKeywords && !tParts.GetVector ( "ram-checkpoints", MAX_LIST, tStreams.m_dCheckpointText ) )
			return false;
		int64_t iCheckpoints;
		// Each entry is two numbers of 8 bytes: a place in the word stream and the key.
		if ( !tParts.GetLength ( "ram-checkpoints", MAX_LIST, 16, iCheckpoints ) )
			return false;
		bool bBroken = false;
		for ( ; iCheckpoints; iCheckpoints-- )
		{
			RtWordCheckpoint_t & tCheckpoint = tStreams.m_dCheckpointList.Add ();
			const int64_t iPos = tReader.GetOffset ();
			tCheckpoint.m_uWordKey = uint64_t ( tReader.GetOffset () );
			// With keywords the key is an offset into the checkpoint text, so it has bounds, too.
			// The unsigned comparison also catches negative positions, and what passes it fits the
			// int below.
			bBroken |=
				uint64_t ( iPos ) >= uint64_t ( tStreams.m_dWordStream.GetLength () ) ||
				( m_bKeywords && tCheckpoint.m_uWordKey >= uint64_t ( tStreams.m_dCheckpointText.GetLength () ) );
			tCheckpoint.m_iWordPos = int ( iPos );
		}
		if ( !tParts.GetVector ( "ram-doclist", RT_MAX_STREAM, tStreams.m_dDocStream ) ||
			 !tParts.GetVector ( "ram-hitlist", RT_MAX_STREAM, tStreams.m_dHitStream ) )
			return false;
		tRows.m_iRowCount = int ( tReader.GetDword () );
		tSegment.m_iLiveRowCount = int ( tReader.GetDword () );
		tRows.m_iStride = iStride;
		if ( !tParts.GetVector ( "ram-attributes", RT_MAX_STREAM, tRows.m_dRowData ) )
			return false;
		// The row data must fill the rows exactly: 3 rows with a stride of 4 need 12 values, and a
		// segment without rows is refused.
		bBroken |= tRows.m_iRowCount <= 0 || tRows.m_dRowData.GetLength () != int64_t ( tRows.m_iRowCount ) * iStride;
		// The text is a row of strings that end with zero. If the last one had no zero, reading it
		// would run past the buffer.
		bBroken |= !tStreams.m_dCheckpointText.IsEmpty () && tStreams.m_dCheckpointText.Last ();
		if ( bBroken )
			return vexFail ( m_sLastError, "broken index: %s", sPath.scstr () );
		// Version 8 alone has one more number here. Left unread, it would be taken for the length
		// of the kill list.
		if ( uVersion == 8 )
			tReader.GetDword ();
		vex::Vector_T<uint64_t> dKilled;
		if ( !tParts.GetVector ( "ram-killlist", uVersion > 8 ? INT_MAX : MAX_LIST, dKilled ) ||
			 !tParts.GetVector ( "ram-strings", RT_MAX_STREAM, tRows.m_pTexts->m_dPool ) ||
			 ( uVersion > 2 && !tParts.GetVector ( "ram-mva", RT_MAX_STREAM, tRows.m_dMvaPool ) ) ||
			 ( uVersion > 6 && !tParts.GetVector ( "ram-infixes", RT_MAX_STREAM, tStreams.m_dBloomWords ) ) )
			return false;
		if ( !tRows.FitsSchema ( m_tSchema ) )
			return vexFail ( m_sLastError, "broken index: %s", sPath.scstr () );
		SetKilled ( tSegment, dKilled );
		CountLiveRows ( tSegment, int ( tNew.m_dSegments.GetLength () ), m_sLoadFault );
		// versions 5 and 6 have none
		if ( bRebuildInfixes || tStreams.m_dBloomWords.GetLength () !=
									( tStreams.m_dCheckpointList.GetLength () + 1 ) * BLOOM_BLOCK_WORDS )
			BuildSegmentInfixes ( tStreams, tFormat );
		tNew.m_dSegments.Add ( pSegment );
	}
	if ( uVersion > 9 )
		for ( int64_t i = 0, iFields = tReader.GetDword (); i < iFields && !tReader.IsEof (); i++ )
			tReader.GetOffset (); // the words of each field: the rows tell them, too
	if ( tReader.IsEof () || tReader.IsError () )
		return vexFail ( m_sLastError, "%s: unexpected end of file", sPath.scstr () );
	// Bytes left over mean that the file does not have the layout that was assumed, so the
	// segments read from it are not accepted either.
	if ( tReader.GetBytesLeft () )
		return vexFail ( m_sLastError, "broken index: %s has more than its segments", sPath.scstr () );
	// other indexes may have come further
	int64_t iNow = RtSegment_t::m_iSegments;
	// The counter is shared by all indexes and may only grow: at 40, a stored 25 changes nothing,
	// while a stored 60 raises it. If another thread changes it in between, the exchange fails and
	// puts the new value into iNow, and the comparison is made again.
	while ( iNow < iSerial && !RtSegment_t::m_iSegments.compare_exchange_weak ( iNow, iSerial ) )
		;
	return true;
}

void RtIndex_t::PostSetup ()
{
	if ( !m_bPreallocated )
		return;
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		CVexIndex::PostSetup ();
		SetupTexts ();
		// The change starts from the present contents, so chunks and segments stay and just the
		// set-up is replaced. SetupTexts comes before, for MakeSetup to find the new texts.
		ContentsChange_c tNew ( *this );
		tNew->m_pSetup = MakeSetup ();
		tNew.Publish ();
	}
	// Called after the block has given back the update lock.
	CatchUp ();
}
