/*
 * Changes the list of stored queries and keeps it in step with the settings that its texts were
 * parsed with. A query comes in two steps: Query() parses it under the read lock, and
 * CommitPercolate() puts it in under the write lock, parsing again if the settings changed in
 * between. Additions and deletions go to the write-ahead log, if there is one, before the list
 * changes, so a failed log write leaves the list as it was. Truncate() and Reconfigure() write a
 * new meta file instead and replace the list only once that is in place.
 */
#include "percolate/percolate_index.h"

#include "base/log.h"
#include "base/utilities.h"
#include "index/binlog.h"
#include "percolate/add_query.h"
#include "rt/reconfigure.h"
#include "rt/snapshot.h"

#include <algorithm>

static int g_iPercolateThreads = 1;

void SetPercolateThreads ( int iThreads )
{
	// Zero and negative numbers count as one thread, so readers can rely on at least 1.
	g_iPercolateThreads = std::max ( iThreads, 1 );
}

int GetPercolateThreads ()
{
	return g_iPercolateThreads;
}

/// It needs a field and an attribute.
static void FixPercolateSchema ( CVexSchema & tSchema )
{
	if ( !tSchema.GetFieldsCount () )
		tSchema.AddField ( "text" );
	if ( !tSchema.GetAttrsCount () )
		tSchema.AddAttr ( CVexColumnInfo ( "gid", VEX_ATTR_INTEGER ), false );
}

PercolateIndex_c::PercolateIndex_c ( const CVexSchema & tSchema, const char * sIndexName, const char * sPath )
	: PercolateIndex_i ( sIndexName, sPath )
{
	m_tSchema = tSchema;
	FixPercolateSchema ( m_tSchema );
	// changes must not wait until no documents are matched any more
	if ( !m_tListLock.Init ( true ) )
		vexDie ( "index '%s': no more locks", sIndexName );
}

PercolateIndex_c::~PercolateIndex_c ()
{
	Leave ();
	CVexString sError;
	if ( SaveMeta ( sError ) )
		return;
	vexWarning ( "percolate: index %s: %s", GetName (), sError.scstr () );
	// The save has failed, so changes after m_iSavedTID exist only in the log, which is told to
	// keep them.
	if ( g_pBinlog && m_iTID > m_iSavedTID )
		g_pBinlog->KeepChanges ( GetName () );
}

/// For a new tokenizer, dictionary, schema or new settings.
void PercolateIndex_c::SettleTexts ()
{
	// segments keep whole words with their texts, whatever the dictionary of other indexes would do
	CVexDictSettings tDictSettings = m_pDict->GetSettings ();
	tDictSettings.m_bKeywordsDict = true;
	m_pDict->Setup ( tDictSettings );
	SettleSettings ( *m_pDict, m_tSettings );
	SetupTexts ();

	// searches in texts ask for the fields of documents, the listing for the rest
	CVexSchema tMatchSchema;
	// Derived from m_tSchema, so this has to run again whenever that changes. Attributes of
	// documents are left out: a listing has the three text columns instead.
	for ( const CVexColumnInfo & tField : m_tSchema.GetFields () )
		tMatchSchema.AddField ( tField );
	for ( const char * sName : { "query", "tags", "filters" } )
		tMatchSchema.AddAttr ( CVexColumnInfo ( sName, VEX_ATTR_STRINGPTR ), true );
	m_tMatchSchema = std::move ( tMatchSchema );
}

int64_t PercolateIndex_c::CopySchema ( RowsOf_e eRows, CVexSchema & tCopy ) const
{
	ReadLock_t tLock ( m_tListLock );
	// Both layouts share one version, and it is read under the same lock as the copy, so the two
	// belong together.
	tCopy = eRows == RowsOf_e::DOCUMENTS ? m_tSchema : m_tMatchSchema;
	return m_iSchemaVersion;
}

void PercolateIndex_c::CopySetup ( CVexIndex & tCopy ) const
{
	ReadLock_t tLock ( m_tListLock );
	tCopy.ShareSetup ( *this );
}

QueryList_c PercolateIndex_c::ParseAll ( VecTraits_T<const StoredQueryDesc_t> dDescs ) const
{
	// Ids must rise strictly. Descriptions with the ids 0, 0, 5, 3 become queries 1, 2 and 5; the
	// last is dropped with a warning, as 3 is not above 5. The callers hold the list lock for
	// writing, so none is taken here.
	QueryList_c tQueries;
	QueryChain_t tChain ( *this, m_tSchema );
	for ( int64_t i = 0; i < dDescs.GetLength (); i++ )
	{
		CVexString sError;
		// Even a text that no longer parses must give an object here: it has m_bFailed set, keeps
		// its description and goes into the list below.
		std::unique_ptr<StoredQuery_t> pQuery ( AddQuery ( PercolateQueryArgs_t ( dDescs[i] ), tChain, sError ) );
		const uint64_t uLast = tQueries.GetLastID ();
		// the oldest files have no ids
		if ( !pQuery->m_tDesc.m_uQueryID )
			pQuery->m_tDesc.m_uQueryID = uLast + 1;
		const uint64_t uID = pQuery->m_tDesc.m_uQueryID;
		if ( pQuery->m_bFailed )
			vexWarning ( "index '%s': %d (id=%lu) query failed to load, ignoring it until it can be parsed again: %s",
				GetName (), int ( i ), (unsigned long)uID, sError.scstr () );
		if ( uID > uLast )
			tQueries.Put ( std::move ( pQuery ) );
		else
			vexWarning (
				"index '%s': %d (id=%lu) query failed to load, ignoring", GetName (), int ( i ), (unsigned long)uID );
	}
	return tQueries;
}

vex::Vector_T<StoredQueryDesc_t> PercolateIndex_c::GetDescs () const
{
	vex::Vector_T<StoredQueryDesc_t> dDescs;
	dDescs.Reserve ( m_tQueries.GetLength () );
	for ( const StoredQueryKey_t & tKey : m_tQueries.GetAll () )
		dDescs.Add ( tKey.m_pQuery->m_tDesc );
	return dDescs;
}

void PercolateIndex_c::PostSetup ()
{
	if ( !m_bPreallocated )
		return;
	CVexIndex::PostSetup ();
	{
		WriteLock_t tLock ( m_tListLock );
		SettleTexts ();
		// m_dLoaded is filled for the first pass and emptied below. Later calls take the
		// descriptions from the list itself, else it would be replaced by an empty one.
		if ( IsLoaded () ) // the settings may have changed since
			m_dLoaded = GetDescs ();
		ParseAll ( m_dLoaded ).Swap ( m_tQueries );
		m_dLoaded.Reset ();
	}
	CatchUp ();
	// The list lock is released by now: the save lock comes first in the order of locks.
	CVexScopedLock<CVexMutex> tSave ( m_tSaveLock );
	CVexString sError;
	if ( !m_bMetaExists && !SaveMeta ( sError ) )
		vexWarning ( "percolate: index %s: %s", GetName (), sError.scstr () );
}

namespace
{
/// On its way into the list.
struct NewQuery_t : public StoredQuery_i
{
	std::unique_ptr<StoredQuery_t> m_pQuery;
	bool m_bReplace;			///< an older query may lose its id to this one
	bool m_bStored;				///< it was accepted before
	bool m_bChooseID;			///< the id is only a guess
	int64_t m_iSettingsVersion; ///< of the index, when the text was parsed
};
} // namespace

// Leaves the list as it is, so a read lock is enough and queries can be parsed beside matching.
// The caller owns the result until it goes to CommitPercolate().
StoredQuery_i * PercolateIndex_c::Query ( const PercolateQueryArgs_t & tArgs, CVexString & sError ) const
{
	if ( !CheckLoaded ( sError ) )
		return nullptr;
	ReadLock_t tLock ( m_tListLock );
	QueryChain_t tChain ( *this, m_tSchema );
	auto pNew = std::make_unique<NewQuery_t> ();
	pNew->m_pQuery.reset ( AddQuery ( tArgs, tChain, sError ) );
	if ( !pNew->m_pQuery )
		return nullptr;
	uint64_t & uID = pNew->m_pQuery->m_tDesc.m_uQueryID;
	pNew->m_bReplace = tArgs.m_bReplace;
	pNew->m_bStored = tArgs.m_bStored;
	// Has to be noted before the guess below fills in uID, which refers to the same field.
	pNew->m_bChooseID = !uID;
	pNew->m_iSettingsVersion = m_iSettingsVersion;
	// Two calls on a list that ends with id 9 both guess 10; CommitPercolate() then gives out 10
	// and 11.
	if ( !uID )
		uID = m_tQueries.GetLastID () + 1;
	else if ( !tArgs.m_bReplace && m_tQueries.Contains ( uID ) )
	{
		vexFail ( sError, "duplicate id '%lu'", (unsigned long)uID );
		return nullptr;
	}
	return pNew.release ();
}

/// Everything happens under one hold of the lock, so that two adds never take the same id, and the log has the order of
/// the changes.
bool PercolateIndex_c::CommitPercolate ( StoredQuery_i * pQuery, CVexString & sError, uint64_t * pID )
{
	// Takes over the query on every path, failures included. It must come from Query(), as the
	// cast doesn't check its type.
	const std::unique_ptr<NewQuery_t> pNew ( static_cast<NewQuery_t *> ( pQuery ) );
	std::unique_ptr<StoredQuery_t> pStored = std::move ( pNew->m_pQuery );
	WriteLock_t tLock ( m_tListLock );
	// The settings changed since the text was parsed, so the parsed form no longer fits the index.
	// A text that was valid for the old settings can fail now, such as a search in a field that is
	// gone.
	if ( pNew->m_iSettingsVersion != m_iSettingsVersion )
	{
		QueryChain_t tChain ( *this, m_tSchema );
		PercolateQueryArgs_t tArgs ( pStored->m_tDesc );
		tArgs.m_bStored = pNew->m_bStored;
		pStored.reset ( AddQuery ( tArgs, tChain, sError ) );
		if ( !pStored )
			return false;
	}
	if ( m_bDropped )
		return CanSave ( sError );
	uint64_t & uID = pStored->m_tDesc.m_uQueryID;
	if ( pNew->m_bChooseID )
		uID = m_tQueries.GetLastID () + 1;
	// The highest id plus one wraps to 0 when 18446744073709551615 is taken.
	if ( !uID )
		return vexFail ( sError, "index '%s': no query id is left", GetName () );
	// Checked again, since another query may have taken the id after Query() looked.
	if ( !pNew->m_bReplace && m_tQueries.Contains ( uID ) )
		return vexFail ( sError, "duplicate id '%lu'", (unsigned long)uID );
	if ( !g_pBinlog )
		m_iTID++;
	else if ( !g_pBinlog->BinlogPqAdd ( &m_iTID, GetName (), pStored->m_tDesc ) )
		return vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );
	// Must be read before Put(), as uID refers into the query that is moved away.
	if ( pID )
		*pID = uID;
	m_tQueries.Put ( std::move ( pStored ) );
	return true;
}

int PercolateIndex_c::DeleteAt (
	const vex::Vector_T<int64_t> & dPlaces, VecTraits_T<const uint64_t> dIds, const char * sTags, CVexString & sError )
{
	if ( !CanSave ( sError ) )
		return -1;
	// No match is no change: nothing is logged and m_iTID stays.
	if ( dPlaces.IsEmpty () )
		return 0;
	if ( !g_pBinlog )
		m_iTID++;
	else if ( !g_pBinlog->BinlogPqDelete ( &m_iTID, GetName (), dIds.Begin (), int ( dIds.GetLength () ), sTags ) )
	{
		vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );
		return -1;
	}
	m_tQueries.RemoveAt ( dPlaces );
	return int ( dPlaces.GetLength () );
}

int PercolateIndex_c::DeleteQueries ( VecTraits_T<const uint64_t> dIds, CVexString & sError )
{
	WriteLock_t tLock ( m_tListLock );
	vex::Vector_T<int64_t> dPlaces;
	for ( uint64_t uID : dIds )
		if ( m_tQueries.Contains ( uID ) )
			dPlaces.Add ( m_tQueries.FindPlace ( uID ) );
	// RemoveAt() wants ascending places, each once. For the ids 7, 5, 5 with only 5 in the list,
	// one place remains and the answer is 1.
	dPlaces.Uniq ();
	return DeleteAt ( dPlaces, dIds, nullptr, sError );
}

int PercolateIndex_c::DeleteQueries ( const CVexString & sTags, CVexString & sError )
{
	vex::Vector_T<uint64_t> dTags;
	vexHashTags ( sTags.View (), dTags );
	WriteLock_t tLock ( m_tListLock );
	vex::Vector_T<int64_t> dPlaces;
	for ( int64_t i = 0; i < m_tQueries.GetLength (); i++ )
		for ( uint64_t uTag : m_tQueries.GetAll ()[i].m_pQuery->m_dTagHashes )
			if ( dTags.BinarySearch ( uTag ) )
			{
				dPlaces.Add ( i );
				break;
			}
	return DeleteAt ( dPlaces, {}, sTags.cstr (), sError );
}

void PercolateIndex_c::ProhibitSave ()
{
	Drop (
		[this]
		{
			// With both locks held, no save, match or change is under way when the flag is set.
			CVexScopedLock<CVexMutex> tSave ( m_tSaveLock );
			WriteLock_t tLock ( m_tListLock );
			m_bDropped = true;
		} );
}

bool PercolateIndex_c::AttachDiskIndex ( const CVexIndex &, CVexString & sError )
{
	return vexFail ( sError, "not implemented" );
}

IVexTokenizer * PercolateIndex_c::CloneIndexingTokenizer () const
{
	ReadLock_t tLock ( m_tListLock );
	return m_pIndexingTokenizer ? m_pIndexingTokenizer->Clone ( VEX_CLONE_INDEX ) : nullptr;
}

void PercolateIndex_c::GetStatus ( CVexIndexStatus * pRes ) const
{
	if ( pRes )
		*pRes = CVexIndexStatus ();
}

bool PercolateIndex_c::Truncate ( CVexString & sError )
{
	CVexScopedLock<CVexMutex> tSave ( m_tSaveLock );
	WriteLock_t tLock ( m_tListLock );
	if ( !CanSave ( sError ) )
		return false;
	// A file without queries replaces the old one before the list is emptied. If either step
	// fails, the queries stay in memory.
	if ( !WriteMeta ( {}, sError ) || !SwitchMeta ( m_iTID, sError ) )
		return false;
	QueryList_c ().Swap ( m_tQueries );
	return true;
}

bool PercolateIndex_c::IsSameSettings (
	const CVexReconfigureSettings & tSettings, CVexReconfigureSetup & tSetup, CVexString & sError ) const
{
	if ( !CheckLoaded ( sError ) )
		return true;
	ReadLock_t tLock ( m_tListLock );
	tSetup.m_tSchema = tSettings.m_tSchema;
	FixPercolateSchema ( tSetup.m_tSchema );
	CVexString sDifference;
	const bool bSameSchema = m_tSchema.CompareTo ( tSettings.m_tSchema, sDifference );
	CVexReconfigureSettings tNew = tSettings;
	// SettleTexts() forces this on the index, so settings that say otherwise would never compare
	// as equal.
	tNew.m_tDict.m_bKeywordsDict = true;
	return CreateReconfigure ( *this, tNew, tSetup, sError, bSameSchema );
}

bool PercolateIndex_c::Reconfigure ( const CVexReconfigureSetup & tSetup, CVexString & sError )
{
	CVexScopedLock<CVexMutex> tSave ( m_tSaveLock );
	WriteLock_t tLock ( m_tListLock );
	if ( !CanSave ( sError ) )
		return false;
	auto fnApply = [this] ( const CVexReconfigureSetup & tNew )
	{
		// SettleTexts() has to follow, as it derives the dictionary settings and the schema of the
		// listing from the new setup.
		SetSetup ( tNew );
		SettleTexts ();
	};
	const CVexReconfigureSetup tOld = GetSetup ();
	fnApply ( tSetup );
	// Parsing uses the settings of the index, so they are in force before it starts. The results
	// go to a separate list; m_tQueries stays valid for the old settings until the file is in
	// place, and on failure only the setup is put back.
	QueryList_c tQueries = ParseAll ( GetDescs () );
	const bool bSaved = WriteMeta ( tQueries.GetAll (), sError ) && SwitchMeta ( m_iTID, sError );
	if ( bSaved )
		m_tQueries.Swap ( tQueries );
	else
		fnApply ( tOld );
	return bSaved;
}

bool PercolateIndex_c::GetKeywords (
	vex::Vector_T<CVexKeywordInfo> &, const char *, const GetKeywordsSettings_t &, CVexString * pError ) const
{
	if ( pError )
		*pError = "not implemented";
	return false;
}

int PercolateIndex_c::UpdateAttributes ( const CVexAttrUpdate &, int, CVexString & sError, CVexString & )
{
	sError = "not implemented";
	return -1;
}

bool PercolateIndex_c::AddRemoveAttribute ( bool, const CVexString &, EVexAttr, CVexString & sError )
{
	return vexFail ( sError, "not implemented" );
}

PercolateIndex_i * CreateIndexPercolate ( const CVexSchema & tSchema, const char * sIndexName, const char * sPath )
{
	return new PercolateIndex_c ( tSchema, sIndexName, sPath );
}
