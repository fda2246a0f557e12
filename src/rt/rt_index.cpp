/*
 * Creates and closes the live index and answers questions about its state. The constructor
 * publishes contents that hold the set-up, and later readers take a counted reference to the
 * contents under the list lock, so a reader keeps one consistent state while changes publish
 * others. The destructor saves what is in memory, or has the log keep its changes where no file
 * has them. GetStatus() instead holds the update lock while it adds up segments and chunks.
 */
#include "rt/rt_index.h"

#include "base/bitvec.h"
#include "base/file.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "index/binlog.h"

RtIndex_t::RtIndex_t (
	const CVexSchema & tSchema, const char * sIndexName, int64_t iRamBudget, const char * sPath, bool bKeywords )
	: IVexRtIndex ( sIndexName, sPath ), m_iRamBudget ( iRamBudget ), m_bKeywords ( bKeywords )
{
	m_tSchema = tSchema;
	// a change of the schema must not wait until no document comes any more
	if ( !m_tQueryLock.Init ( true ) || !m_tListLock.Init () )
		vexDie ( "index '%s': no more locks", sIndexName );
	// Readers use m_pSetup of the contents without a check, so it must be there before the index
	// is handed out.
	ContentsChange_c tNew ( *this );
	tNew->m_pSetup = MakeSetup ();
	tNew.Publish ();
}

RtIndex_t::~RtIndex_t ()
{
	Leave ();
	const int64_t tmStart = vexMicroTimer ();
	const bool bSave = IsLoaded () && !m_bDropped && !m_bCheckMode;
	CVexString sError;
	if ( bSave && !ForceRamFlush ( false, sError ) )
	{
		vexWarning ( "rt: index %s: ramchunk save FAILED! (error=%s)", GetName (), sError.scstr () );
		// The changes didn't reach the files, so the log must not drop them.
		if ( g_pBinlog )
			g_pBinlog->KeepChanges ( GetName () );
	}
	if ( m_bCheckMode && IsLoaded () && !m_bDropped && g_pBinlog )
		g_pBinlog->KeepChanges ( GetName () ); // what the log gave it is in no file
	const int64_t tmTook = vexMicroTimer () - tmStart;
	// Saves that take less than a millisecond aren't worth a line. 1234567 microseconds are
	// printed as 1.234: whole seconds, then the remaining milliseconds.
	if ( bSave && tmTook > 999 )
		vexInfo ( "rt: index %s: ramchunk saved in %d.%03d sec", GetName (), int ( tmTook / 1000000 ),
			int ( tmTook / 1000 % 1000 ) );
}

std::shared_ptr<const LiveSetup_c> RtIndex_t::MakeSetup () const
{
	return std::make_shared<LiveSetup_c> ( *this, GetSegmentFormat (), m_iSchemaVersion );
}

VexChunkGuard_t RtIndex_t::GetReaderChunks () const
{
	return VexChunkGuard_t ( GetContents () );
}

int64_t RtIndex_t::CopySchema ( RowsOf_e, CVexSchema & tCopy ) const
{
	// Schema and version come from one reference, so they belong together even if the schema
	// changes meanwhile.
	const RtContentsPtr_t pContents = GetContents ();
	tCopy = pContents->m_pSetup->GetMatchSchema ();
	return pContents->m_pSetup->m_iSchemaVersion;
}

RtContentsPtr_t RtIndex_t::GetContents () const
{
	ReadLock_t tList ( m_tListLock );
	return m_pContents;
}

std::shared_ptr<const CVexIndex> RtIndex_t::GetDiskChunk ( int iChunk ) const
{
	const RtContentsPtr_t pContents = GetContents ();
	return iChunk >= 0 && iChunk < pContents->m_dChunks.GetLength () ? pContents->m_dChunks[iChunk] : nullptr;
}

IVexTokenizer * RtIndex_t::CloneIndexingTokenizer () const
{
	ReadLock_t tQuery ( m_tQueryLock );
	return m_pIndexingTokenizer ? m_pIndexingTokenizer->Clone ( VEX_CLONE_INDEX ) : nullptr;
}

// Both hold until the thread asks again.
const int64_t * RtIndex_t::GetFieldLens () const
{
	// The copy of this thread keeps the returned pointer valid after the contents are replaced.
	static thread_local vex::Vector_T<int64_t> dLens;
	dLens = GetContents ()->m_dFieldLens;
	return dLens.IsEmpty () ? nullptr : dLens.Begin ();
}

const CVexSourceStats & RtIndex_t::GetStats () const
{
	static thread_local CVexSourceStats tTotals;
	return tTotals = GetContents ()->m_tTotals;
}

void RtIndex_t::SetMemorySettings ( bool bMlock, bool bOndiskAttrs, bool bOndiskPool )
{
	m_bLockMemory = bMlock;
	m_bAttrsOnDisk = bOndiskAttrs;
	// Attributes on disk imply pools on disk, whatever the third argument says.
	m_bPoolsOnDisk = bOndiskAttrs || bOndiskPool;
}

void RtIndex_t::GetStatus ( CVexIndexStatus * pRes ) const
{
	if ( !pRes )
		return;
	*pRes = CVexIndexStatus ();
	// A negative size counts as 0, so it doesn't lessen the sum.
	for ( const char * sExt : { "meta", "kill", "ram" } )
		pRes->m_iDiskUse += std::max<int64_t> ( vexGetFileSize ( Path ( sExt ).scstr () ), 0 );
	FreeRetired ();
	// the sizes are those of the files that have the chunk's name now
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	for ( const SegmentPtr_t & pSegment : m_pContents->m_dSegments )
		pRes->m_iRamChunkSize += pSegment->GetUsedRam () + int64_t ( sizeof ( RtSegment_t ) );
	// Retired segments are told apart and not added to m_iRamUse.
	for ( const SegmentPtr_t & pSegment : m_dRetiredSegments )
		pRes->m_iRamRetired += pSegment->GetUsedRam ();
	pRes->m_iRamUse = pRes->m_iRamChunkSize + int64_t ( sizeof ( *this ) );
	for ( const ChunkPtr_t & pChunk : m_pContents->m_dChunks )
	{
		CVexIndexStatus tChunk;
		pChunk->GetStatus ( &tChunk );
		pRes->m_iRamUse += tChunk.m_iRamUse;
		pRes->m_iDiskUse += tChunk.m_iDiskUse;
	}
	pRes->m_iNumChunks = m_pContents->m_dChunks.GetLength ();
	pRes->m_iMemLimit = m_iRamBudget;
}

bool RtIndex_t::SaveAttributes ( CVexString & sError ) const
{
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	return CanSave ( sError ) && SaveChunkAttrs ( sError );
}

IVexRtIndex * vexCreateIndexRT (
	const CVexSchema & tSchema, const char * sIndexName, int64_t iRamBudget, const char * sPath, bool bKeywords )
{
	return new RtIndex_t ( tSchema, sIndexName, iRamBudget, sPath, bKeywords );
}
