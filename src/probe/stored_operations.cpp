// Stored queries, and the documents that they match.

#include "base/format.h"
#include "percolate/merge_answers.h"
#include "probe/document.h"
#include "probe/operations.h"
#include "probe/search_query.h"
#include "rt/stored_query.h"

#include <numeric>
#include <vector>

// Gives the live index behind a name, or null when it can't be opened or has no stored queries.
// IsPQ() must be tested before the cast, as static_cast itself checks nothing.
static PercolateIndex_i * OpenStored ( Engine_c & tEngine, const CVexString & sName, CVexString & sError )
{
	ServedIndex_t * pServed = tEngine.OpenToChange ( sName, sError );
	if ( !pServed )
		return nullptr;
	if ( pServed->m_pIndex->IsPQ () )
		return static_cast<PercolateIndex_i *> ( pServed->GetLive () );
	vexFail ( sError, "index '%s' has no stored queries", sName.cstr () );
	return nullptr;
}

// A refused request leaves pIndex null, and a null pIndex leaves pQuery null, so the one test
// before the commit catches a bad request, an index that isn't there and a query that can't be
// read.
static bool Store ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	PercolateQueryArgs_t tArgs;
	tArgs.m_uQueryID = uint64_t ( tRequest.Integer ( "id" ) );
	tArgs.m_sQuery = tRequest.Text ( "query" );
	tArgs.m_sTags = tRequest.Text ( "tags" );
	ReadFilters ( tRequest, tArgs.m_dFilters, tArgs.m_dFilterTree );
	PercolateIndex_i * pIndex = tRequest.Finish ( sError ) ? OpenStored ( tEngine, sName, sError ) : nullptr;
	StoredQuery_i * pQuery = pIndex ? pIndex->Query ( tArgs, sError ) : nullptr;
	uint64_t uID = 0;
	if ( !pQuery || !pIndex->CommitPercolate ( pQuery, sError, &uID ) )
		return false;
	// The commit says which id the query has; a request may come without one, so its own can't be
	// repeated here.
	cJSON_AddItemToObject ( tAnswer.GetRoot (), "id", UnsignedNode ( uID ) );
	return true;
}

/// The documents of a request, matched by one index. Their ids are their numbers.
static bool MatchIn ( PercolateIndex_i & tIndex, const cJSON * pDocs, CPqResult & tResult, CVexString & sError )
{
	// Counts from 1, as it is raised before Fill() gets it: the first document is 1.
	int64_t iDocs = 0;
	for ( const cJSON * pDoc = pDocs->m_pChild; pDoc; pDoc = pDoc->m_pNext )
	{
		Document_c tDoc;
		CVexString sWarning;
		if ( !tDoc.Fill ( pDoc, tIndex, sError, ++iDocs ) ||
			 !tIndex.AddDocument ( tDoc.m_dFields, tDoc.m_tMatch, true, "", tDoc.m_tValues, sError, sWarning ) )
		{
			// Documents before the bad one were added already and must not wait in the index for
			// the next request.
			tIndex.RollBack ();
			return false;
		}
		if ( !sWarning.IsEmpty () )
			tResult.m_dResult.m_sMessages.Warn ( sWarning );
	}
	// One entry more than documents, as their numbers begin at 1. Two documents give 0, 1, 2, so
	// that each number stands for itself when QueriesToJson() looks it up.
	tResult.m_dDocids.Reset ( iDocs + 1 );
	std::iota ( tResult.m_dDocids.begin (), tResult.m_dDocids.end (), 0 );
	tResult.m_dResult.m_bGetDocs = tResult.m_dResult.m_bGetQuery = true;
	return tIndex.MatchDocuments ( tResult.m_dResult, sError );
}

// All queries share one flat list, m_dDocs: for each a count, then that many numbers, in the order
// of m_dQueryDesc. With 1,1, 2,1,2 the first query has document 1 and the second has 1 and 2. iDoc
// runs on from query to query, so no part may be skipped.
static JsonObj_c QueriesToJson ( const CPqResult & tResult )
{
	JsonObj_c tQueries ( true );
	JsonAppender_c tAppender ( tQueries.GetRoot () );
	int64_t iDoc = 0;
	for ( const PercolateQueryDesc & tQuery : tResult.m_dResult.m_dQueryDesc )
	{
		JsonObj_c tItem;
		cJSON_AddItemToObject ( tItem.GetRoot (), "id", UnsignedNode ( tQuery.m_uQueryID ) );
		tItem.AddStr ( "query", tQuery.m_sQuery );
		if ( !tQuery.m_sTags.IsEmpty () )
			tItem.AddStr ( "tags", tQuery.m_sTags );
		if ( !tQuery.m_sFilters.IsEmpty () )
			tItem.AddStr ( "filters", tQuery.m_sFilters );
		JsonObj_c tDocs ( true );
		JsonAppender_c tDocAppender ( tDocs.GetRoot () );
		for ( uint32_t uLeft = tResult.m_dResult.m_dDocs[iDoc++]; uLeft; uLeft-- )
			tDocAppender.Add ( UnsignedNode ( tResult.m_dDocids[tResult.m_dResult.m_dDocs[iDoc++]] ) );
		tItem.AddItem ( "docs", tDocs );
		tAppender.Add ( tItem.Leak () );
	}
	return tQueries;
}

// Matches the same documents in each index in turn and merges the results. One index that fails
// makes the whole request fail.
static bool Percolate ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	vex::Vector_T<CVexString> dNames;
	const cJSON * pIndex = tRequest.Any ( "index" );
	if ( pIndex && cJSON_IsArray ( pIndex ) )
		tRequest.Texts ( "index", dNames );
	else
		dNames.Add ( tRequest.Text ( "index" ) );
	const cJSON * pDocs = tRequest.List ( "docs" );
	// This doesn't leave the function. Finish() has to refuse the request below, since MatchIn()
	// follows pDocs without a test.
	if ( !pDocs )
		tRequest.Fail ( "the field 'docs' is missing" );
	if ( !tRequest.Finish ( sError ) )
		return false;

	// Has its full size from the start: dAnswers keeps pointers to the elements, which growth
	// would move.
	std::vector<CPqResult> dResults ( size_t ( dNames.GetLength () ) );
	vex::Vector_T<CPqResult *> dAnswers;
	for ( const CVexString & sName : dNames )
	{
		CPqResult & tResult = dResults[size_t ( dAnswers.GetLength () )];
		PercolateIndex_i * pStored = OpenStored ( tEngine, sName, sError );
		if ( !pStored || !MatchIn ( *pStored, pDocs, tResult, sError ) )
			return false;
		dAnswers.Add ( &tResult );
	}
	CPqResult tMerged;
	if ( dAnswers.GetLength () > 1 )
		MergePqResults ( dAnswers, tMerged, false );
	// The result of a single index is used as it is, without a merge.
	CPqResult & tAll = dAnswers.GetLength () == 1 ? *dAnswers[0] : tMerged;
	JsonObj_c tQueries = QueriesToJson ( tAll );
	tAnswer.AddItem ( "queries", tQueries );
	CVexString sMessages;
	tAll.m_dResult.m_sMessages.MoveAllTo ( sMessages );
	if ( !sMessages.IsEmpty () )
		tAnswer.AddStr ( "warning", sMessages );
	return true;
}

// The table is static, so the span stays valid after the return.
std::span<const Operation_t> StoredOperations ()
{
	static constexpr Operation_t dOperations[] = {
		{ "store", Store },
		{ "percolate", Percolate },
	};
	return dOperations;
}
