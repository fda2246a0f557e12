// Takes over the files of a plain index as the newest disk chunk.

#include "base/file.h"
#include "base/file_switch.h"
#include "plainindex/index_texts.h"
#include "plainindex/plain_index.h"
#include "rt/chunk_files.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/same_words.h"

#include <algorithm>

namespace
{
void AppendDocs ( const CVexIndex & tIndex, vex::Vector_T<uint64_t> & dIds )
{
	uint64_t * pIds = nullptr;
	int64_t iIds = 0;
	CVexString sError;
	if ( tIndex.BuildDocList ( &pIds, &iIds, &sError ) ) // files that are open can't fail
		dIds.Append ( { pIds, iIds } );
	delete[] pIds;
}

/// The documents that an attached index replaces: those that are alive in the chunks. It takes long to look for all of
/// them, so this is done while transactions go on, and once more only for what these have changed.
class ReplacedDocs_c
{
public:
	ReplacedDocs_c ( const CVexIndex & tPlain, const RtContents_t & tContents )
		: m_iChunks ( tContents.m_dChunks.GetLength () )
	{
		AppendDocs ( tPlain, m_dCandidates );
		m_iAdded = m_dCandidates.GetLength ();
		m_dCandidates.Append ( { tPlain.GetKillList (), tPlain.GetKillListSize () } );
		m_dCandidates.Uniq ();
		m_dIds = FindAlive ( m_dCandidates, tContents );
	}
	/// There may be more chunks now, and the others are the same.
	void Update ( const RtContents_t & tContents )
	{
		vex::Vector_T<uint64_t> dKilled = tContents.m_tChunkKills.GetAll ();
		vex::Vector_T<uint64_t> dNew;
		for ( ; m_iChunks < tContents.m_dChunks.GetLength (); m_iChunks++ )
		{
			const CVexIndex & tChunk = *tContents.m_dChunks[m_iChunks];
			dKilled = vexJoinIds ( dKilled, { tChunk.GetKillList (), tChunk.GetKillListSize () } );
			AppendDocs ( tChunk, dNew );
		}
		dNew.Uniq ();
		m_dIds.Resize (
			std::set_difference ( m_dIds.begin (), m_dIds.end (), dKilled.begin (), dKilled.end (), m_dIds.begin () ) -
			m_dIds.begin () );
		dNew.Resize ( std::set_intersection (
						  dNew.begin (), dNew.end (), m_dCandidates.begin (), m_dCandidates.end (), dNew.begin () ) -
					  dNew.begin () );
		m_dIds = vexJoinIds ( m_dIds, FindAlive ( dNew, tContents ) );
	}
	/// Ascending.
	const vex::Vector_T<uint64_t> & GetIds () const { return m_dIds; }
	/// How many documents the index gains.
	int64_t GetAdded () const { return m_iAdded - m_dIds.GetLength (); }

private:
	int64_t m_iChunks;					   ///< that were there the last time
	vex::Vector_T<uint64_t> m_dCandidates; ///< the documents of the plain index, and what it kills
	vex::Vector_T<uint64_t> m_dIds;
	int64_t m_iAdded = 0;

	static vex::Vector_T<uint64_t> FindAlive ( VecTraits_T<const uint64_t> dIds, const RtContents_t & tContents )
	{
		vex::Vector_T<uint64_t> dAlive;
		int64_t iChunk;
		for ( uint64_t uID : dIds )
			if ( tContents.FindInChunks ( uID, iChunk ) )
				dAlive.Add ( uID );
		return dAlive;
	}
};
} // namespace

/// The dictionary of a built index is of another kind. Files that have changed since the build hold as they are now:
/// documents are still to come.
static CVexDict * CreateLiveDict ( const CVexIndex & tPlain, const IVexTokenizer * pTokenizer, const char * sIndex,
	bool bStripPath, CVexString & sError )
{
	const CVexDict & tDict = *tPlain.GetDictionary ();
	if ( tPlain.GetSettings ().m_iEmbeddedLimit && !vexHasLostFiles ( tPlain ) )
		return vexCloneDictionary ( tDict, false );
	for ( const vex::Vector_T<CVexSavedFile> * pFiles :
		{ &tDict.GetStopwordsFileInfos (), &tDict.GetWordformsFileInfos () } )
		for ( const CVexSavedFile & tFile : *pFiles )
			if ( !vexIsReadable ( tFile.m_sFilename, &sError ) )
				return nullptr;
	return vexCreateDictionaryCRC ( tDict.GetSettings (), nullptr, pTokenizer, sIndex, bStripPath, sError );
}

bool RtIndex_t::CheckAttach ( const CVexIndex & tPlain, bool bEmpty, CVexString & sError ) const
{
	const CVexIndexSettings & tSettings = tPlain.GetSettings ();
	if ( tSettings.m_iStopwordStep != 1 )
		return vexFail ( sError, "ATTACH currently requires stopword_step=1 in disk index (RT-side support not "
								 "implemented yet)" );
	if ( tSettings.m_eDocinfo != VEX_DOCINFO_EXTERN )
		return vexFail ( sError, "ATTACH currently requires docinfo=extern in disk index (RT-side support not "
								 "implemented yet)" );
	if ( !bEmpty && !SameWords ( *m_pTokenizer, *tPlain.GetTokenizer () ) )
		return vexFail ( sError, "ATTACH currently requires same tokenizer settings (RT-side support not implemented "
								 "yet)" );
	if ( !bEmpty && !SameWords ( *m_pDict, *tPlain.GetDictionary () ) )
		return vexFail ( sError, "ATTACH currently requires same dictionary settings (RT-side support not implemented "
								 "yet)" );
	CVexString sDifference;
	if ( !bEmpty && !m_tSchema.CompareTo ( tPlain.GetMatchSchema (), sDifference ) )
		return vexFail ( sError, "ATTACH currently requires same attributes declaration (RT-side support not "
								 "implemented yet)" );
	// files that lie on another disk, or that are gone, can't get a second name
	const CVexString sPath = GetNextChunkPath ( GetChunks (), sError );
	return !sPath.IsEmpty () && ChunkFiles_c ( tPlain.GetFilename () )
									.Link ( NewChunkFiles_c ( ChunkFiles_c ( sPath ).Path ( "copy" ) ), sError );
}

bool RtIndex_t::GetAttachedSetup ( const CVexIndex & tPlain, CVexReconfigureSetup & tSetup, CVexString & sError ) const
{
	tSetup.m_tSchema = tPlain.GetMatchSchema ();
	tSetup.m_tSettings = tPlain.GetSettings ();
	tSetup.m_pFieldFilter = CVexRefcountedPtr<IVexFieldFilter>::Share ( tPlain.GetFieldFilter () );
	// wordforms must be read as they are written, not as they change texts
	const CVexRefcountedPtr<IVexTokenizer> pWords ( tPlain.GetTokenizer ()->GetInnermost ().Clone ( VEX_CLONE_INDEX ) );
	CVexString sReason;
	tSetup.m_pDict = CreateLiveDict ( tPlain, pWords.Ptr (), GetName (), m_bStripPath, sReason );
	if ( !tSetup.m_pDict )
		return vexFail ( sError, "ATTACH failed, %s", sReason.scstr () );
	tSetup.m_pTokenizer = IVexTokenizer::CreateMultiformFilter ( pWords.Ptr (), tSetup.m_pDict->GetMultiWordforms () );
	return true;
}

bool RtIndex_t::AttachDiskIndex ( const CVexIndex & tPlain, CVexString & sError )
{
	const OptimizeStop_c tStop ( m_iOptimizeStops, m_tMaintenanceLock );
	if ( !CanSave ( sError ) || !tPlain.CheckLoaded ( sError ) )
		return false;
	ReplacedDocs_c tReplaced ( tPlain, *GetContents () );
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	// An empty index takes over schema and settings, so no document may come before that. In another one transactions
	// go on behind the checks: they change nothing of what these look at.
	const bool bEmpty = GetContents ()->m_dSegments.IsEmpty () && GetChunks ().IsEmpty ();
	CVexReconfigureSetup tSetup = GetSetup ();
	if ( !CheckAttach ( tPlain, bEmpty, sError ) || ( bEmpty && !GetAttachedSetup ( tPlain, tSetup, sError ) ) )
		return false;
	if ( !bEmpty )
	{
		tCommit.Unlock (); // for most of what takes long
		if ( !tPlain.SaveAttributes ( sError ) || !SaveDiskChunk ( sError ) || !SaveChunkAttrs ( sError ) )
			return false;
		tReplaced.Update ( *GetContents () );
		tCommit.Lock ();
	}
	if ( !tPlain.SaveAttributes ( sError ) || !SaveRest ( sError ) )
		return false;
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	if ( !SaveLastAttrs ( sError ) ) // the log forgets the updates that came before the new ".meta"
		return false;
	tReplaced.Update ( *m_pContents );

	// it is opened over second names first: once the files have moved nothing may fail
	const CVexString sPath = GetNextChunkPath ( m_pContents->m_dChunks, sError );
	if ( sPath.IsEmpty () )
		return false;
	const ChunkFiles_c tFiles ( sPath );
	const ChunkFiles_c tPlainFiles ( tPlain.GetFilename () );
	const NewChunkFiles_c tLinked ( tFiles.Path ( "copy" ) );
	tFiles.Remove ();
	// it also kills what the index had killed in all chunks: its own documents must not be hit
	if ( !tPlainFiles.Sync ( sError ) || !tPlainFiles.Link ( tLinked, sError ) ||
		 !tLinked.WriteKills ( vexJoinIds ( m_pContents->m_tChunkKills.GetAll (), tReplaced.GetIds () ), sError ) )
		return false;
	const ChunkPtr_t pChunk = LoadDiskChunk ( tLinked.GetBase (), sError );
	if ( !pChunk )
		return false;
	if ( !static_cast<CVexIndex_VLN &> ( *pChunk ).CountKillList ( sError ) ||
		 !KeepWords ( *pChunk, vexHasLostFiles ( tPlain ) ? *this : tPlain, sError ) )
		return false;
	pChunk->SetBase ( tFiles.GetBase ().cstr () );
	ContentsChange_c tNew ( *this );
	tNew->m_dChunks.Add ( pChunk );
	tNew->m_tChunkKills.Reset ( {} );
	tNew->m_tTotals.m_iTotalDocuments += tReplaced.GetAdded ();
	tNew->m_tTotals.m_iTotalBytes += tPlain.GetStats ().m_iTotalBytes;

	FileSwitch_c tSwitch ( m_sFilename );
	tSwitch.Delete ( Path ( "ram" ) );
	tSwitch.Delete ( Path ( "kill" ) );
	tPlainFiles.Move ( tFiles, tSwitch );
	for ( const char * sExt : { "vxk", "vex" } )
		tSwitch.Move ( tLinked.Path ( sExt ), tFiles.Path ( sExt ) );
	RtSavedState_t tState = TakeState ( *tNew );
	if ( !CommitFiles ( tSwitch, tState, tNew->m_dChunks, tSetup, sError ) )
		return false;

	if ( bEmpty )
		TakeOver ( tSetup, *tNew );
	CountFieldLens ( *tNew );
	tNew.Publish ();
	QcacheDeleteIndex ( m_iIndexId );
	Saved ( std::move ( tState ) );
	tUpdate.Unlock ();
	tCommit.Unlock ();
	ListHidden ();
	return true;
}
