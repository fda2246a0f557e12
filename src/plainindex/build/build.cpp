/*
 * Runs the build of a plain index from its sources to the finished set of files. Run chains the
 * steps, each of which returns false to stop the build, and a failed step normally leaves its
 * reason in m_sError. The first source supplies the schema, from which the memory budget and the
 * buffers follow; then come the lock, the temporary files, collecting, merging and at last the
 * header. Old files are removed before collecting when building in place, and otherwise only after
 * all sources have been read.
 */
#include "base/file.h"
#include "base/leftovers.h"
#include "base/utf8_text.h"
#include "plainindex/build/build_state.h"
#include "plainindex/index_files.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

int CVexIndex_VLN::Build ( const vex::Vector_T<CVexSource *> & dSources, int iMemoryLimit, int iWriteBuffer )
{
	return IndexBuild_c ( *this, dSources, iMemoryLimit, iWriteBuffer ).Run ();
}

static int CalcWriteBuffer ( int iWriteBuffer )
{
	// Bytes. Zero or less asks for the default of 1 MB, and smaller sizes are raised: 1000 becomes
	// 262144.
	static constexpr int DEFAULT = 1048576;
	static constexpr int MIN = 262144;
	return iWriteBuffer <= 0 ? DEFAULT : std::max ( iWriteBuffer, MIN );
}

IndexBuild_c::IndexBuild_c (
	CVexIndex_VLN & tIndex, const vex::Vector_T<CVexSource *> & dSources, int iMemoryLimit, int iWriteBuffer )
	: m_tIndex ( tIndex ), m_dSources ( dSources ), m_iMemoryLimit ( iMemoryLimit ),
	  m_iWriteBuffer ( CalcWriteBuffer ( iWriteBuffer ) ), m_tSettings ( tIndex.m_tSettings ),
	  m_tSchema ( tIndex.m_tSchema ), m_pDict ( tIndex.GetDictionary () ),
	  m_bWordDict ( m_pDict->GetSettings ().m_bKeywordsDict ), m_sError ( tIndex.m_sLastError ),
	  m_tProgress ( tIndex.m_tProgress ), m_tMvaAttrs ( m_tSchema )
{
}

IndexBuild_c::~IndexBuild_c () = default;

bool IndexBuild_c::Run ()
{
	m_sError = nullptr;
	if ( !m_tIndex.LoadHitlessWords ( m_dHitlessWords ) )
		return false;
	m_pDict->HitblockBegin ();
	for ( CVexSource * pSource : m_dSources )
	{
		pSource->SetDict ( m_pDict );
		pSource->Setup ( m_tSettings );
	}

	// The order matters: PrepareSchema needs the first source's schema, OpenFiles the budget made
	// from it, and BuildMVA may remove the old index only after CollectSources has succeeded. The
	// header comes last, when the counts it holds are known.
	const bool bDone = StartSource ( *m_dSources[0] ) && PrepareSchema () && OpenFiles () && CollectSources () &&
					   BuildMVA () && MergeRows () && FinishStrings () && WriteKillList () && MergePostings () &&
					   WriteHeader ();
	// Reached only if every step succeeded. After a failure, what RetireOldFiles began stays
	// unfinished.
	if ( bDone )
		m_tUnfinished.Finish ();
	return bDone;
}

// Used by Run for the first source and by CollectSources for each later one, just before it is
// read. UpdateSchema gets the build's own schema, so later sources are held against the same one.
bool IndexBuild_c::StartSource ( CVexSource & tSource )
{
	return tSource.Connect ( m_sError ) && tSource.IterateStart ( m_sError ) &&
		   tSource.UpdateSchema ( &m_tSchema, m_sError ) && tSource.SetupMorphFields ( m_sError );
}

bool IndexBuild_c::CheckJoined ( CVexSource & tSource )
{
	return !IsInline () || !tSource.HasJoinedFields () ||
		   vexFail ( m_sError, "got joined fields, but docinfo is 'inline' (fix your config file)" );
}

bool IndexBuild_c::CheckSchema ()
{
	if ( !m_tSchema.GetFieldsCount () )
		return vexFail ( m_sError, "No fields in schema - will not index" );
	bool bAttrs = m_tSchema.GetAttrsCount () > 0;
	// No attributes with another docinfo is only worth a warning, and the setting is corrected.
	// The opposite, attributes with docinfo 'none', stops the build further down, since the values
	// would have no place.
	if ( !bAttrs && m_tSettings.m_eDocinfo != VEX_DOCINFO_NONE )
	{
		vexWarning ( "Attribute count is 0: switching to none docinfo" );
		m_tSettings.m_eDocinfo = VEX_DOCINFO_NONE;
	}
	if ( !CheckJoined ( *m_dSources[0] ) )
		return false;
	if ( bAttrs && m_tSettings.m_eDocinfo == VEX_DOCINFO_NONE )
		return vexFail ( m_sError, "got attributes, but docinfo is 'none' (fix your config file)" );
	if ( m_tMvaAttrs.GetLength () && !IsExtern () )
		return vexFail ( m_sError, "multi-valued attributes require docinfo=extern (fix your config file)" );
	if ( !m_dStringAttrs.IsEmpty () && !IsExtern () )
		return vexFail ( m_sError, "string attributes require docinfo=extern (fix your config file)" );
	return true;
}

bool IndexBuild_c::PrepareSchema ()
{
	// The constructor made this from the schema as it was before the first source had its say, so
	// it has to be made anew.
	m_tMvaAttrs = MvaAttrs_t ( m_tSchema );
	m_dStringAttrs = vexStringAttrs ( m_tSchema );
	if ( !CheckSchema () || !m_tIndex.GetTokenizer ()->SetFilterSchema ( m_tSchema.GetFieldNames (), m_sError ) )
		return false;

	// Must be set before the budget, which divides by it.
	m_iStride = m_tSchema.GetStride ();
	m_tBudget = BuildBudget_t ( m_iMemoryLimit, m_iStride, m_tSettings.m_eDocinfo != VEX_DOCINFO_NONE,
		m_tMvaAttrs.GetLength () > 0, m_bWordDict );
	// With inline docinfo the attributes travel with each hit, so the pool is told the row size.
	// With extern docinfo they are collected as rows of their own, below.
	m_tHits.emplace ( m_pDict, IsInline () ? m_tSchema.GetRowSize () : 0, m_sError );
	if ( !m_tHits->Alloc ( m_tBudget.m_iHits * int64_t ( sizeof ( CVexWordHit ) ) ) )
		return false;
	if ( IsExtern () )
		m_tRows.emplace ( m_tBudget.m_iRows, m_iStride );

	return m_tIndex.m_sKeepAttrs.IsEmpty () ||
		   m_tKept.Load ( m_tIndex.m_sKeepAttrs, m_tIndex.m_dKeepAttrs, m_tSchema, m_sError );
}

// Shares out the memory limit: a sixteenth each for rows and multi-values, an eighth for the
// keywords dictionary, the rest for hits. With 128 MB, a stride of 4 and all of them in use, that
// is 524288 rows or 8 MB, another 8 MB, 16 MB, and 96 MB for hits. The stride counts 4-byte words.
BuildBudget_t::BuildBudget_t ( int iMemoryLimit, int iStride, bool bRows, bool bMva, bool bWordDict )
{
	static constexpr int MIN_ROWS = 65536;
	static constexpr int MIN_MVA_BYTES = 32768;
	static constexpr int MIN_DICT_BYTES = 4194304;
	static constexpr int MIN_HITS = 1048576;
	static constexpr int MIN_HIT_BYTES = MIN_HITS * int ( sizeof ( CVexWordHit ) );

	int iRowBytes = iStride * int ( sizeof ( uint32_t ) );
	if ( bRows )
		m_iRows = std::max ( MIN_ROWS, iMemoryLimit / 16 / iStride / 4 );
	int iMvaBytes = bMva ? std::max ( MIN_MVA_BYTES, iMemoryLimit / 16 ) : 0;
	m_iMvaEntries = iMvaBytes / int ( sizeof ( MvaEntry_t ) );
	m_iDictBytes = bWordDict ? std::max ( MIN_DICT_BYTES, iMemoryLimit / 8 ) : 0;

	// Can be negative, as the minimum shares are granted even when they exceed the limit; hence 64
	// bits.
	int64_t iRest = iMemoryLimit - int64_t ( m_iRows ) * iRowBytes - iMvaBytes - m_iDictBytes;
	if ( iRest >= MIN_HIT_BYTES )
	{
		m_iHits = iRest / int64_t ( sizeof ( CVexWordHit ) );
		m_iMergeMemory = int ( iRest );
		return;
	}
	// The sum of the other shares and the least that hits need. A limit that is too low is raised
	// with a warning and does not fail the build.
	int64_t iNeeded = iMemoryLimit + MIN_HIT_BYTES - iRest;
	vexWarn (
		"collect_hits: mem_limit=%d kb too low, increasing to %d kb", iMemoryLimit / 1024, int ( iNeeded / 1024 ) );
	m_iHits = MIN_HITS;
	m_iMergeMemory = int ( std::min<int64_t> ( iNeeded, INT_MAX ) );
}

bool IndexBuild_c::RetireOldFiles ()
{
	// the header is the first
	for ( const char * const * ppExt = vexGetExts ( VEX_EXT_TYPE_CUR, INDEX_FORMAT_VERSION ); *ppExt; ppExt++ )
	{
		// The list gives extensions with their dot, while Path wants them without.
		const CVexString sPath = Path ( *ppExt + 1 );
		struct stat tStat;
		// Something that is not a regular file, such as a device, is left in place.
		const bool bDevice = !::stat ( sPath.scstr (), &tStat ) && !S_ISREG ( tStat.st_mode );
		if ( !bDevice && ::unlink ( sPath.scstr () ) && errno != ENOENT )
			return vexFail ( m_sError, "failed to delete %s: %s", sPath.scstr (), strerrorm ( errno ) );
		// Called after a file is dealt with, so a failure on the very first one leaves the old
		// index untouched and nothing begun.
		m_tUnfinished.Begin ( m_tIndex.GetFilename () );
	}
	return true;
}

/// A file that another user owns must stop the build while the old index is still whole.
bool IndexBuild_c::CheckOldFiles ()
{
	// the header is made under another name
	for ( int i = VEX_EXT_VEX + 1; i < vexGetExtCount ( INDEX_FORMAT_VERSION ); i++ )
	{
		const CVexString sPath = Path ( vexGetExt ( VEX_EXT_TYPE_CUR, EVexExt ( i ) ) + 1 );
		// Opened for writing but neither created nor truncated, so the check changes nothing.
		// Deleting would not reveal a foreign owner, because it depends on the rights to the
		// folder.
		const int iFD = ::open ( sPath.scstr (), O_RDWR );
		if ( iFD >= 0 )
			::close ( iFD );
		else if ( errno != ENOENT )
			return vexFail ( m_sError, "failed to create %s: %s", sPath.scstr (), strerrorm ( errno ) );
	}
	return true;
}

/// A second build of the same index must change nothing before it is turned away.
static bool LockTemporaryFiles ( CVexAutofile & tFile, const CVexString & sPath, CVexString & sError )
{
	// until the lock is held the file may be another build's
	const SignalsWait_c tWait;
	// Has to be asked before Open, which creates the file.
	const bool bNew = IsMissing ( sPath );
	if ( tFile.Open ( sPath, O_RDWR | O_CREAT, sError ) < 0 )
		return false;
	const bool bLocked = vexLockEx ( tFile.GetFD (), false );
	// Only a temporary file may be removed afterwards. It becomes one if the lock is ours, or if
	// this call made the file and the lock failed for another reason than being taken.
	if ( bLocked || ( bNew && !vexIsLockTaken () ) )
		tFile.SetTemporary ();
	return bLocked || vexFail ( sError, "failed to lock '%s': another indexer running?", sPath.cstr () );
}

bool IndexBuild_c::OpenFiles ()
{
	// The lock comes before anything is truncated or deleted, and the check on old files while
	// they are all still there.
	if ( !LockTemporaryFiles ( m_tLockFile, Path ( "tmp0" ), m_sError ) || !CheckOldFiles () )
		return false;

	bool bInplace = IsInplace ();
	if ( bInplace && !RetireOldFiles () )
		return false;
	auto fnOpen = [&] ( CVexAutofile & tFile, const char * sExt, bool bTemporary )
	{ return tFile.Open ( Path ( sExt ), O_RDWR | O_CREAT | O_TRUNC, m_sError, bTemporary ) >= 0; };
	// In place, hits and rows are collected directly in the final files; otherwise both go to
	// temporary ones. Strings and multi-values use temporary files either way.
	if ( !fnOpen ( m_tHitsFile, bInplace ? "vxp" : "tmp1", !bInplace ) ||
		 !fnOpen ( m_tRowsFile, bInplace ? "vxa" : "tmp2", !bInplace ) || !fnOpen ( m_tStringsFile, "tmps", true ) ||
		 !m_tMvas.Open ( Path ( "tmp7" ), m_tBudget.m_iMvaEntries, m_sError ) )
		return false;
	m_tStrings.SetFile ( m_tStringsFile, nullptr, m_sStringsError );
	m_tStrings.PutByte ( 0 ); // no text lies at offset 0
	if ( !bInplace )
		return true;
	// Only building in place needs free room at the front of the two files, as the collected data
	// and the final data share them.
	return ReserveGap ( m_tHitsFile, m_iHitGap, m_tIndex.m_iHitGap, double ( m_tBudget.m_iHits ) ) &&
		   ReserveGap ( m_tRowsFile, m_iRowGap, m_tIndex.m_iDocinfoGap, double ( m_tBudget.m_iRows ) * m_iStride );
}

bool IndexBuild_c::ReserveGap ( CVexAutofile & tFile, int64_t & iGap, int iSetting, double fDefault )
{
	// A setting of 0 means four bytes for each hit or row word of the budget: 524288 rows with a
	// stride of 4 reserve 8 MB. A negative setting ends as 1.
	iGap = std::max<int64_t> ( iSetting ? iSetting : int64_t ( fDefault * 4.0 ), 1 );
	return SeekOrWarn ( tFile.GetFD (), iGap, "CVexIndex_VLN::Build" ) ||
		   vexFail ( m_sError, "failed to seek in %s", tFile.GetFilename () );
}

bool IndexBuild_c::WriteKillList ()
{
	m_tRowsOutput.Close ();
	// Several sources may name the same id.
	m_dKillList.Uniq ();
	return vexWriteIds ( Path ( "vxk" ), m_dKillList, m_sError );
}

bool IndexBuild_c::WriteHeader ()
{
	BuildHeader_t tBuild ( m_tIndex.m_tStats );
	static_cast<DictHeader_t &> ( tBuild ) = m_tDictHeader;
	tBuild.m_pMinRow = m_tIndex.m_dMinRow.Begin ();
	tBuild.m_uMinDocid = m_tIndex.m_uMinDocid;
	tBuild.m_iKillListSize = int ( m_dKillList.GetLength () );
	// Counted in 4-byte words, not rows: 1000 rows with a stride of 4 give 4000. The index object
	// gets the same value as the header.
	tBuild.m_iMinMaxIndex = m_iRowsWritten * m_iStride;
	tBuild.m_iTotalDups = m_iDuplicates;
	m_tIndex.m_iTotalDups = m_iDuplicates;
	m_tIndex.m_iMinMaxIndex = tBuild.m_iMinMaxIndex;

	WriteHeader_t tWrite;
	tWrite.m_pSettings = &m_tSettings;
	tWrite.m_pSchema = &m_tSchema;
	tWrite.m_pTokenizer = m_tIndex.GetTokenizer ();
	tWrite.m_pDict = m_pDict;
	tWrite.m_pFieldFilter = m_tIndex.GetFieldFilter ();
	tWrite.m_pFieldLens = m_tIndex.m_dFieldLens.Begin ();
	// Written under a temporary name, so that no header stands beside incomplete files;
	// vexFinishFileSet follows only if the writing succeeded.
	return IndexWriteHeaderFile ( tBuild, tWrite, Path ( "vex.tmpnew" ), m_sError ) &&
		   vexFinishFileSet ( m_tIndex.GetFilename (), m_sError );
}
