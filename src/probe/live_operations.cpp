// Live indexes: their transactions, and what saves and rebuilds them.

#include "base/format.h"
#include "probe/document.h"
#include "probe/operations.h"
#include "rt/reconfigure.h"
#include "rt/rt_module.h"
#include "rt/stored_query.h"

/// Null with the reason.
static IVexRtIndex * OpenLive (
	Engine_c & tEngine, Request_c & tRequest, const CVexString & sName, CVexString & sError, bool bOrStored = false )
{
	// Finish comes before the engine opens anything, so a caller must have read all its fields by
	// now, and a bad request leaves the index untouched.
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.OpenToChange ( sName, sError ) : nullptr;
	if ( !pServed )
		return nullptr;
	IVexRtIndex * pIndex = pServed->GetLive ();
	// An index for stored queries is not IsRT, and passes only if the caller sets bOrStored. A
	// plain one has no live index to give or fails here, and both end in the error below.
	if ( pIndex && ( bOrStored || pIndex->IsRT () ) )
		return pIndex;
	vexFail ( sError, "index '%s' is no live index", sName.cstr () );
	return nullptr;
}

// Insert and replace differ only in bReplace. Nothing is committed here; the client sends "commit"
// as a request of its own.
static bool AddDocument (
	Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, bool bReplace, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	const cJSON * pDoc = tRequest.Object ( "doc" );
	// There is no return here: the request goes on to OpenLive, which asks Finish before it opens
	// the index.
	if ( !pDoc )
		tRequest.Fail ( "the field 'doc' is missing" );
	IVexRtIndex * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	Document_c tDoc;
	CVexString sWarning;
	// The order matters. Fill needs the opened index to lay out the document, and AddDocument
	// takes the fields, the match and the values that Fill has set. The first failure ends the
	// chain with its reason in sError.
	if ( !pIndex || !tDoc.Fill ( pDoc, *pIndex, sError ) ||
		 !pIndex->AddDocument ( tDoc.m_dFields, tDoc.m_tMatch, bReplace, "", tDoc.m_tValues, sError, sWarning ) )
		return false;
	if ( !sWarning.IsEmpty () )
		tAnswer.AddStr ( "warning", sWarning );
	return true;
}

static bool Insert ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	return AddDocument ( tEngine, tRequest, tAnswer, false, sError );
}

static bool Replace ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	return AddDocument ( tEngine, tRequest, tAnswer, true, sError );
}

static bool Delete ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	vex::Vector_T<int64_t> dIds;
	tRequest.Integers ( "ids", dIds );
	// This is a view of dIds and no copy, so dIds must outlive it. Negative ids keep their bits:
	// -1 becomes 18446744073709551615.
	const VecTraits_T<const uint64_t> dUnsigned (
		reinterpret_cast<const uint64_t *> ( dIds.Begin () ), dIds.GetLength () );
	// Asked apart from the text, so that tags given as an empty text still count as given.
	const bool bTags = tRequest.Has ( "tags" );
	const CVexString sTags = tRequest.Text ( "tags" );
	IVexRtIndex * pIndex = OpenLive ( tEngine, tRequest, sName, sError, true );
	if ( !pIndex )
		return false;
	// Documents of a live index go by id alone, so tags are refused rather than ignored.
	if ( !pIndex->IsPQ () )
		return bTags ? vexFail ( sError, "only stored queries have tags" )
					 : pIndex->DeleteDocument ( dUnsigned, sError );
	// The cast holds because IsPQ was just found true.
	PercolateIndex_i & tStored = static_cast<PercolateIndex_i &> ( *pIndex );
	// Tags win over ids if both are given. Both calls return a number, of which only a negative
	// one is a failure; to delete nothing is a success.
	return ( bTags ? tStored.DeleteQueries ( sTags, sError ) : tStored.DeleteQueries ( dUnsigned, sError ) ) >= 0;
}

static bool Commit ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	IVexRtIndex * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	int iKilled = 0;
	// Stored queries are refused, as OpenLive is called without bOrStored. The count of killed
	// documents is answered only after a commit that succeeded.
	if ( !pIndex || !pIndex->Commit ( &iKilled, sError ) )
		return false;
	tAnswer.AddNum ( "killed", iKilled );
	return true;
}

/// The requests that need no more than the index.
template <typename FN>
static bool Maintain ( Engine_c & tEngine, Request_c & tRequest, CVexString & sError, bool bOrStored, FN fnMaintain )
{
	const CVexString sName = tRequest.Text ( "index" );
	IVexRtIndex * pIndex = OpenLive ( tEngine, tRequest, sName, sError, bOrStored );
	// If the index could not be opened, fnMaintain is not called and sError already holds the
	// reason.
	return pIndex && fnMaintain ( *pIndex );
}

static bool Rollback ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain ( tEngine, tRequest, sError, false,
		[] ( IVexRtIndex & tIndex )
		{
			// RollBack gives no result that is looked at here, but Maintain needs a bool.
			tIndex.RollBack ();
			return true;
		} );
}

static bool Flush ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	// Works for stored queries too, unlike "chunk" and "optimize", which pass false.
	return Maintain ( tEngine, tRequest, sError, true,
		[&] ( IVexRtIndex & tIndex ) { return tIndex.ForceRamFlush ( false, sError ); } );
}

static bool Chunk ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain (
		tEngine, tRequest, sError, false, [&] ( IVexRtIndex & tIndex ) { return tIndex.ForceDiskChunk ( sError ); } );
}

static bool Truncate ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain (
		tEngine, tRequest, sError, true, [&] ( IVexRtIndex & tIndex ) { return tIndex.Truncate ( sError ); } );
}

static bool Optimize ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain (
		tEngine, tRequest, sError, false, [&] ( IVexRtIndex & tIndex ) { return tIndex.Optimize ( sError ); } );
}

static bool Attach ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	const CVexString sFrom = tRequest.Text ( "from" );
	IVexRtIndex * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	// The source is opened only once the target is, so a null pFrom stands for either failure, and
	// sError tells which.
	ServedIndex_t * pFrom = pIndex ? tEngine.OpenToChange ( sFrom, sError ) : nullptr;
	if ( !pFrom )
		return false;
	// This also turns away a request that names the live index itself as its source.
	if ( pFrom->m_pIndex->IsRT () || pFrom->m_pIndex->IsPQ () )
		return vexFail ( sError, "index '%s' is no plain index", sFrom.cstr () );
	if ( !pIndex->AttachDiskIndex ( *pFrom->m_pIndex, sError ) )
		return false;
	// Closed only after the attach succeeded; after a failure the source stays open under its
	// name.
	tEngine.Close ( sFrom );
	return true;
}

/// What the configuration file says now.
static bool ReadSettings (
	const Engine_c & tEngine, const CVexString & sName, CVexReconfigureSettings & tSettings, CVexString & sError )
{
	// The file is parsed anew for each request, so edits made since the start count. The section
	// found below lies in this parser, which therefore has to live until the last setting is read.
	CVexConfigParser tParser;
	if ( !tParser.Parse ( tEngine.GetConfigFile ().cstr () ) )
		return vexFail ( sError, "cannot read '%s'", tEngine.GetConfigFile ().cstr () );
	const CVexConfigType * pIndexes = tParser.m_tConfig ( "index" );
	const CVexConfigSection * pSection = pIndexes ? ( *pIndexes ) ( sName ) : nullptr;
	if ( !pSection )
		return vexFail ( sError, "unknown index '%s'", sName.cstr () );
	vexConfTokenizer ( *pSection, tSettings.m_tTokenizer );
	vexConfDictionary ( *pSection, tSettings.m_tDict );
	vexConfFieldFilter ( *pSection, tSettings.m_tFieldFilter, sError );
	return vexRTSchemaConfigure ( *pSection, tSettings.m_tSchema, sError, true ) &&
		   vexConfIndex ( *pSection, tSettings.m_tIndex, sError );
}

static bool Reconfigure ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	const auto fnApply = [&] ( IVexRtIndex & tIndex )
	{
		CVexReconfigureSettings tSettings;
		CVexReconfigureSetup tSetup;
		if ( !ReadSettings ( tEngine, sName, tSettings, sError ) )
			return false;
		// Emptiness of sError is a result below, so text left over from reading the settings must
		// not remain.
		sError = nullptr;
		// Equal settings need no rebuilding and succeed unless the comparison left an error.
		// Otherwise it has filled tSetup, which Reconfigure applies.
		return tIndex.IsSameSettings ( tSettings, tSetup, sError ) ? sError.IsEmpty ()
																   : tIndex.Reconfigure ( tSetup, sError );
	};
	// Maintain opens the index first, so the file is not read for an index that cannot be opened.
	return Maintain ( tEngine, tRequest, sError, true, fnApply );
}

std::span<const Operation_t> LiveOperations ()
{
	// Static, because the returned span points into this table and outlives the call.
	static constexpr Operation_t dOperations[] = {
		{ "insert", Insert },
		{ "replace", Replace },
		{ "delete", Delete },
		{ "commit", Commit },
		{ "rollback", Rollback },
		{ "flush", Flush },
		{ "chunk", Chunk },
		{ "truncate", Truncate },
		{ "optimize", Optimize },
		{ "attach", Attach },
		{ "reconfigure", Reconfigure },
	};
	return dOperations;
}
