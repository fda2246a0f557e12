/*
 * Carries a live index through its life: it locks the files, loads them, catches up with the log,
 * and at the end leaves or drops the index. Prealloc() comes first and CatchUp() later; only then
 * is the index loaded for all threads, and CanChange() and CanSave() refuse before that.
 * SaveTexts() and LoadTexts() write and read the set-up in the same order of parts. SetupTexts()
 * derives from it the tokenizer that AddTexts() uses to turn the fields of a document into hits
 * for the transaction.
 */
#include "rt/live_index_base.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "base/log.h"
#include "base/reader.h"
#include "base/writer.h"
#include "index/binlog.h"
#include "plainindex/index_header.h"
#include "plainindex/index_texts.h"
#include "plainindex/settings_blocks.h"
#include "rt/accumulator.h"
#include "rt/reconfigure.h"
#include "rt/string_vector_source.h"
#include "source/utf8_repair.h"
#include "text/dictionary/dictionary.h"
#include "text/morphology/lemmatize_word.h"
#include "text/tokenizer.h"

LiveIndexBase_c::~LiveIndexBase_c ()
{
	vexCloseLocked ( m_iLockFile );
}

void LiveIndexBase_c::Leave ()
{
	RtAccum_t::ReleaseIndex ( this );
	if ( g_pBinlog )
		g_pBinlog->Leave ( *this );
}

bool LiveIndexBase_c::LockFiles ()
{
	const CVexString sLock = Path ( "lock" );
	// A loaded index holds the lock itself, so a second Prealloc() is refused here, before it
	// could read the files over a working state.
	if ( m_bLoaded )
		return vexFail ( m_sLastError, "failed to lock %s: the index is open already", sLock.scstr () );
	if ( HasLock () ) // an earlier call has succeeded, but not the set-up behind it
		return true;
	// Cleared first, so that a failed try doesn't keep the answer of an earlier one; Drop() passes
	// it to the log.
	m_bHadFiles = false;
	m_iLockFile = vexOpenLocked ( sLock, m_sLastError );
	return m_bHadFiles = HasLock ();
}

bool LiveIndexBase_c::Prealloc ( bool bStripPath )
{
	if ( !LockFiles () )
		return false;
	m_iTID = 0; // a first try may have read another file
	// An unfinished change of the files is completed before they are read, and both happen under
	// the lock.
	m_bPreallocated = FileSwitch_c::Finish ( m_sFilename, m_sLastError ) && LoadFiles ( bStripPath );
	if ( !m_bPreallocated )
		vexCloseLocked ( m_iLockFile );
	return m_bPreallocated;
}

CVexString LiveIndexBase_c::Path ( const char * sExt ) const
{
	return vexFormat ( "%s.%s", m_sFilename.scstr (), sExt );
}

bool LiveIndexBase_c::CanChange ( CVexString & sError ) const
{
	// Asked first, so that a dropped index gives this reason whether it is loaded or not.
	if ( m_bDropped )
		return vexFail ( sError, "index '%s' was dropped", GetName () );
	return CheckLoaded ( sError );
}

bool LiveIndexBase_c::CanSave ( CVexString & sError ) const
{
	// vexFail() sets the reason and returns false, so the second half is false just in check mode.
	return CanChange ( sError ) &&
		   ( !m_bCheckMode || vexFail ( sError, "index '%s' was opened only to be checked", GetName () ) );
}

void LiveIndexBase_c::Drop ( const std::function<void ()> & fnStopSaves )
{
	// The order matters: saves stop first, then the log forgets the index, and the lock goes last.
	// Given back earlier, it would let a new index of the name log changes that DropIndex() is
	// still to remove.
	const auto fnDrop = [&]
	{
		fnStopSaves ();
		if ( g_pBinlog )
		{
			g_pBinlog->Leave ( *this );
			g_pBinlog->DropIndex ( *this, m_bHadFiles );
		}
		// searches may have this object for long, and the next index of the name must not wait for them
		vexCloseLocked ( m_iLockFile );
	};
	// A second caller that comes during the first call waits until that one is done.
	std::call_once ( m_tDropOnce, fnDrop ); // later the name is another one's
}

/// The index that this thread brings up to date. Other threads take the locks of log and index the other way round, so
/// for them it is not loaded yet.
static thread_local const LiveIndexBase_c * t_pCatchingUp = nullptr;

bool LiveIndexBase_c::IsLoaded () const
{
	return m_bLoaded || t_pCatchingUp == this;
}

void LiveIndexBase_c::CatchUp ()
{
	// While the log makes its changes, IsLoaded() is true for this thread alone, so that they pass
	// CanChange().
	t_pCatchingUp = this;
	// Without a log there is nothing to catch up with, and the index is loaded at once. A failure
	// clears m_bPreallocated too, so Prealloc() has to succeed again.
	m_bLoaded = m_bPreallocated = !g_pBinlog || g_pBinlog->CatchUp ( *this, m_sLastError );
	t_pCatchingUp = nullptr;
	if ( !m_bLoaded )
		vexCloseLocked ( m_iLockFile );
}

bool LiveIndexBase_c::CheckSchemaVersion ( int64_t iMade, int64_t iVersion, CVexString & sError ) const
{
	return iMade == iVersion || vexFail ( sError, "index '%s': the schema was changed meanwhile", GetName () );
}

CVexReconfigureSetup LiveIndexBase_c::GetSetup () const
{
	return { m_tSchema, m_tSettings, m_pTokenizer, m_pDict, m_pFieldFilter };
}

void LiveIndexBase_c::SetSetup ( const CVexReconfigureSetup & tSetup )
{
	CVexString sDifference;
	// Adds 1 if the schemas differ and 0 if not, so rows made over the old copy stay valid when
	// only settings change. It has to come before the assignment, which would make both equal.
	m_iSchemaVersion += !m_tSchema.CompareTo ( tSetup.m_tSchema, sDifference );
	m_tSchema = tSetup.m_tSchema;
	Setup ( tSetup.m_tSettings );
	m_pTokenizer = tSetup.m_pTokenizer;
	m_pDict = tSetup.m_pDict;
	m_pFieldFilter = tSetup.m_pFieldFilter;
}

void LiveIndexBase_c::SaveTexts ( CVexWriter & tWriter, const CVexReconfigureSetup & tSetup )
{
	const int iEmbeddedLimit = tSetup.m_tSettings.GetLiveEmbeddedLimit ();
	// LoadTexts() reads these parts in the same order, so a change here needs its counterpart
	// there and a new format version.
	tWriter.PutDword ( INDEX_FORMAT_VERSION );
	WriteSchema ( tWriter, tSetup.m_tSchema );
	SaveIndexSettings ( tWriter, tSetup.m_tSettings );
	SaveTokenizerSettings ( tWriter, *tSetup.m_pTokenizer, iEmbeddedLimit );
	SaveDictionarySettings ( tWriter, *tSetup.m_pDict, false, iEmbeddedLimit );
}

bool LiveIndexBase_c::LoadTexts ( CVexReader & tReader, bool bStripPath )
{
	const uint32_t uFormat = tReader.GetDword ();
	if ( uFormat < INDEX_MIN_VERSION || uFormat > INDEX_FORMAT_VERSION )
		return vexFail ( m_sLastError, "%s is v.%d, binary is v.%d", tReader.GetFilename ().scstr (), int ( uFormat ),
			int ( INDEX_FORMAT_VERSION ) );
	// A copy, as the old settings are still needed for the comparison of the masks below.
	CVexIndexSettings tSettings = m_tSettings;
	ReadSchema ( tReader, m_tSchema, uFormat, false );
	LoadIndexSettings ( tSettings, tReader, uFormat );
	CVexEmbeddedFiles tEmbeddedFiles;
	if ( !LoadTokenizerAndDictionary (
			 tReader, uFormat, *this, true, bStripPath, tEmbeddedFiles, m_sLastWarning, m_sLastError ) )
		return false;
	m_bLacksCopies = tEmbeddedFiles.LacksCopies ();
	// Derived from the morphology of the dictionary just loaded, so that mask and dictionary agree
	// even if the config names another one.
	tSettings.m_uLemmatizeAllMask = vexParseMorphAot ( m_pDict->GetSettings ().m_sMorphology.cstr () );
	if ( tSettings.m_uLemmatizeAllMask != m_tSettings.m_uLemmatizeAllMask )
		vexWarning ( "index '%s': morphology option changed from config has no effect, ignoring", GetName () );
	Setup ( tSettings );
	return true;
}

void LiveIndexBase_c::SetupTexts ()
{
	m_iMaxCharBytes = m_pTokenizer->GetMaxCodepointLength ();
	// Documents get a tokenizer of their own, which the bigram set-up may change while
	// m_pTokenizer stays as it was.
	m_pIndexingTokenizer = m_pTokenizer->Clone ( VEX_CLONE_INDEX );
	SetupBigramWords ( m_tSettings, *m_pIndexingTokenizer ); // others may be copying the first one
	if ( m_tSettings.m_eBigramIndex != VEX_BIGRAM_NONE )
	{
		CVexString sError;
		// The filter is put around the tokenizer and takes its place. If it can't be made, the
		// index goes on without bigrams and only warns.
		if ( IVexTokenizer * pFilter =
				 IVexTokenizer::CreateBigramFilter ( m_pIndexingTokenizer.Ptr (), m_tSettings, sError ) )
			m_pIndexingTokenizer = pFilter;
		if ( !sError.IsEmpty () )
			vexWarning ( "index '%s': %s", GetName (), sError.scstr () );
	}
	SetupQueryTokenizer ();
	m_iSettingsVersion++;
}

bool LiveIndexBase_c::AddTexts ( RtAccum_t & tAccum, VecTraits_T<const VecTraits_T<const char>> dFields,
	const CVexMatch & tDoc, bool bReplace, const CVexString & sTokenFilterOptions, const RtValues_t & tValues,
	CVexString & sError, CVexString & sWarning ) const
{
	if ( !m_pIndexingTokenizer )
		return vexFail ( sError, "internal error: no indexing tokenizer available" );
	int64_t iTextBytes = 0;
	for ( const VecTraits_T<const char> & dField : dFields )
	{
		iTextBytes += dField.GetLength ();
		// Not an error: the document is still added. With several such fields one warning remains,
		// as each overwrites the last.
		if ( !vexIsUTF8 ( { dField.Begin (), size_t ( dField.GetLength () ) } ) ) [[unlikely]]
			sWarning.SetSprintf (
				"document %lu has text in another encoding, but texts are read as UTF-8", tDoc.m_uDocID );
	}
	if ( !tAccum.HasRoom ( iTextBytes, sError ) ) // nor for its words, and these would take several times as much
		return false;
	// options are for this document alone
	std::unique_ptr<CVexSource_StringVector> pOwn;
	// Without options the source is made once and kept in the accumulator for the next documents.
	// With options it is made for this call and deleted at its end.
	std::unique_ptr<CVexSource_StringVector> & pSource = sTokenFilterOptions.IsEmpty () ? tAccum.m_pSource : pOwn;
	if ( !pSource )
	{
		CVexReconfigureSetup tSetup = GetSetup ();
		// The source cuts by the indexing tokenizer and takes word ids from the transaction's own
		// dictionary, in place of those of the index.
		tSetup.m_pTokenizer = m_pIndexingTokenizer;
		tSetup.m_pDict = CVexRefcountedPtr<CVexDict>::Share ( tAccum.GetDict () );
		pSource = vexCreateTextSource ( tSetup, sTokenFilterOptions, sError );
	}
	if ( !pSource )
		return false;
	// The source counts over all its documents, so the share of this one is a difference: 500
	// before and 530 after make 30.
	const int64_t iBytesBefore = pSource->GetStats ().m_iTotalBytes;
	const IVexHits * pHits = pSource->GetHits ( tDoc.m_uDocID, dFields, sError );
	if ( !pHits )
		return false;
	// Fetched behind GetHits(), which is what runs the words through the dictionary.
	tAccum.GrabLastWarning ( sWarning );
	if ( !tAccum.AddDocument ( *pHits, tDoc, bReplace, m_tSchema, tValues, sError, sWarning ) )
		return false;
	// Reached only when the document was added, so refused ones don't count.
	tAccum.m_iTextBytes += pSource->GetStats ().m_iTotalBytes - iBytesBefore;
	return true;
}
