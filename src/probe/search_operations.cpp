/*
 * Answers the requests that search: a single search, a batch run in one engine call, a search
 * repeated for its times, and the naming of number lists that conditions refer to. Each request is
 * read completely and checked with Finish before an index is opened or a list is stored. Search_c
 * carries one search: construction copies the schema, CreateSorter prepares the query and the
 * sorter, the caller runs the engine, and Answer turns the result into JSON, so these steps have
 * to keep that order. RunSearch times one search, while Batch prepares several and hands them over
 * together.
 */
#include "base/format.h"
#include "base/query_profile.h"
#include "base/utf8_text.h"
#include "match/query_cache.h"
#include "match/query_explain.h"
#include "probe/operations.h"
#include "probe/result_json.h"
#include "probe/search_query.h"
#include "query/fulltext/query_parser.h"
#include "query/select_list.h"
#include "query/user_variables.h"
#include "sort/sorter_factory.h"

#include <algorithm>
#include <vector>

namespace
{
/// Keeps the tree of the query as it is evaluated.
class PlanProfile_c : public CVexQueryProfile
{
public:
	CVexString m_sPlan;
	void BuildResult ( XQNode_t * pRoot, const IVexSchema & tSchema, const vex::Vector_T<CVexString> & dZones ) override
	{
		// The cast is unchecked and relies on the engine passing a CVexSchema here.
		m_sPlan = vexExplainQuery ( pRoot, static_cast<const CVexSchema &> ( tSchema ), dZones );
	}
};

/// One search on its way through the engine, in the order in which a server takes the steps.
class Search_c
{
public:
	Search_c ( const CVexIndex & tIndex, SearchQuery_t & tSearch )
		: m_tSearch ( tSearch ), m_pParser ( vexCreatePlainQueryParser () ),
		  m_iSchemaVersion ( tIndex.CopySchema ( RowsOf_e::MATCHES, m_tSchema ) )
	{
		// The query only borrows the parser, which lives as long as this object. Repeat sends the
		// same SearchQuery_t through a new Search_c each round, and this line points it at the new
		// parser.
		m_tSearch.m_tQuery.m_pQueryParser = m_pParser.get ();
		if ( m_tSearch.m_bExplain )
			m_tResult.m_pProfile = &m_tProfile;
	}

	[[nodiscard]] bool CreateSorter ( CVexString & sError )
	{
		CVexQuery & tQuery = m_tSearch.m_tQuery;
		if ( !ParseSelectList ( sError, tQuery ) )
			return false;
		// A request gives no type for an override, so it comes from the schema; an override of an
		// unknown attribute stays as it was read.
		for ( CVexAttrOverride & tOverride : tQuery.m_dOverrides )
			if ( const CVexColumnInfo * pColumn = m_tSchema.GetAttr ( tOverride.m_sAttr.scstr () ) )
				tOverride.m_eAttrType = pColumn->m_eAttrType;
		VexQueueSettings_t tSettings ( tQuery, m_tSchema, sError );
		tSettings.m_pAggrFilter = m_tSearch.m_pHaving.get ();
		m_pSorter.reset ( vexCreateQueue ( tSettings ) );
		// Both settings are read back only after vexCreateQueue has had them; the flags go on to
		// the arguments of the engine call.
		tQuery.m_bZSlist = tSettings.m_bZonespanlist;
		m_uPackedFactorFlags = tSettings.m_uPackedFactorFlags;
		return m_pSorter != nullptr;
	}

	IVexMatchSorter * Sorter () const { return m_pSorter.get (); }
	CVexQueryResult & Result () { return m_tResult; }
	uint32_t PackedFactorFlags () const { return m_uPackedFactorFlags; }
	int64_t SchemaVersion () const { return m_iSchemaVersion; }

	JsonObj_c Answer ()
	{
		JsonObj_c tAnswer;
		tAnswer.AddNum ( "total", m_pSorter->GetTotalCount () );
		// The rows follow the layout of the sorter's schema, not that of the index, so Matches
		// needs this schema to read them.
		m_tResult.m_tSchema = *m_pSorter->GetSchema ();
		vexFlattenQueue ( m_pSorter.get (), &m_tResult, 0 );
		JsonObj_c tMatches = Matches ();
		tAnswer.AddItem ( "matches", tMatches );
		AddWords ( tAnswer );
		if ( !m_tResult.m_sWarning.IsEmpty () )
			tAnswer.AddStr ( "warning", m_tResult.m_sWarning );
		if ( m_tSearch.m_bExplain )
			tAnswer.AddStr ( "plan", m_tProfile.m_sPlan );
		return tAnswer;
	}
	void AddStats ( JsonObj_c & tAnswer, int64_t iMicroseconds ) const
	{
		JsonObj_c tFetched ( true );
		for ( int iCount :
			{ m_tResult.m_tStats.m_iFetchedDocs, m_tResult.m_tStats.m_iFetchedHits, m_tResult.m_tStats.m_iSkips } )
			tFetched.AddNum ( nullptr, iCount );
		tAnswer.AddItem ( "fetched", tFetched );
		// Divided as a double to keep the fraction: 1500 microseconds become 1.5.
		cJSON_AddItemToObject ( tAnswer.GetRoot (), "ms", cJSON_CreateNumber ( double ( iMicroseconds ) / 1000 ) );
	}

private:
	SearchQuery_t & m_tSearch;
	std::unique_ptr<QueryParser_i> m_pParser;
	CVexSchema m_tSchema; ///< of the index; outlives the sorter
	// Declared after m_tSchema because its initializer fills that schema; in the other order the
	// schema would be constructed after the copy.
	const int64_t m_iSchemaVersion;
	std::unique_ptr<IVexMatchSorter> m_pSorter;
	PlanProfile_c m_tProfile;
	CVexQueryResult m_tResult;
	uint32_t m_uPackedFactorFlags = 0;

	JsonObj_c Matches () const
	{
		JsonObj_c tMatches ( true );
		JsonAppender_c tAppender ( tMatches.GetRoot () );
		// Added in 64 bits, so a large offset and limit cannot overflow. With 30 rows, offset 20
		// and limit 20 the end is min(30, 40), which gives rows 20 to 29; an offset past the end
		// gives an empty list.
		const int64_t iEnd = std::min (
			m_tResult.m_dMatches.GetLength (), int64_t ( m_tSearch.m_tQuery.m_iOffset ) + m_tSearch.m_tQuery.m_iLimit );
		for ( int64_t i = m_tSearch.m_tQuery.m_iOffset; i < iEnd; i++ )
			tAppender.Add ( MatchToJson ( m_tResult.m_dMatches[i], m_tResult.m_tSchema ).Leak () );
		return tMatches;
	}
	void AddWords ( JsonObj_c & tAnswer )
	{
		JsonObj_c tWords ( true );
		for ( const auto & tWord : m_tResult.m_hWordStats )
		{
			JsonObj_c tRow ( true );
			tRow.AddStr ( nullptr, tWord.m_tKey );
			tRow.AddNum ( nullptr, tWord.m_tValue.m_iDocs );
			tRow.AddNum ( nullptr, tWord.m_tValue.m_iHits );
			tWords.AddItem ( tRow );
		}
		tAnswer.AddItem ( "words", tWords );
	}
};
} // namespace

// The entry points into tSearch.m_dKilled, so tSearch must outlive the list. Without killed
// documents the list has no entry at all.
static KillListVector KillListOf ( const SearchQuery_t & tSearch )
{
	KillListVector dKillList;
	if ( !tSearch.m_dKilled.IsEmpty () )
		dKillList.Add ( { tSearch.m_dKilled.Begin (), int ( tSearch.m_dKilled.GetLength () ) } );
	return dKillList;
}

/// The time is that of the search alone, in microseconds.
static bool RunSearch (
	const CVexIndex & tIndex, SearchQuery_t & tSearch, JsonObj_c & tAnswer, int64_t & iTime, CVexString & sError )
{
	Search_c tRun ( tIndex, tSearch );
	const KillListVector dKillList = KillListOf ( tSearch );
	// Copying the schema lies before the clock starts and building the answer after it stops;
	// creating the sorter is counted.
	const int64_t iStart = vexMicroTimer ();
	if ( !tRun.CreateSorter ( sError ) )
		return false;
	CVexMultiQueryArgs tArgs ( dKillList, tSearch.m_iIndexWeight );
	tArgs.m_uPackedFactorFlags = tRun.PackedFactorFlags ();
	tArgs.m_bLocalDF = tSearch.m_bLocalDF;
	tArgs.m_iSchemaVersion = tRun.SchemaVersion ();
	IVexMatchSorter * pSorter = tRun.Sorter ();
	const bool bFound = tIndex.MultiQuery ( &tSearch.m_tQuery, &tRun.Result (), 1, &pSorter, tArgs );
	iTime = vexMicroTimer () - iStart;
	if ( !bFound )
		return vexFail ( sError, "%s", tRun.Result ().m_sError.scstr () );
	tAnswer = tRun.Answer ();
	if ( tSearch.m_bStats )
		tRun.AddStats ( tAnswer, iTime );
	return true;
}

static bool Search ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	SearchQuery_t tSearch ( tRequest );
	// Finish comes after the constructor of SearchQuery_t has taken its fields, and a faulty
	// request opens no index.
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.Open ( tSearch.m_sIndex, sError ) : nullptr;
	int64_t iTime;
	return pServed && RunSearch ( *pServed->m_pIndex, tSearch, tAnswer, iTime, sError );
}

/// An answer that is remembered would be no measurement; what it takes to remember one is part of it.
static void ForgetAnswers ()
{
	const QcacheStatus_t tUsual = QcacheGetStatus ();
	// A size of zero leaves no room for remembered answers; the second call restores the usual
	// limits, so the timed run still pays for storing its own.
	QcacheSetup ( 0, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
	QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
}

/// One search many times over.
static bool Repeat ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	// At least one round, so that dTimes is never empty when its first, middle and last elements
	// are read below.
	const int iTimes = std::max ( tRequest.Int ( "times", 1 ), 1 );
	Request_c tInner ( tRequest.Object ( "search" ) );
	SearchQuery_t tSearch ( tInner );
	ServedIndex_t * pServed =
		tRequest.Finish ( sError ) && tInner.Finish ( sError ) ? tEngine.Open ( tSearch.m_sIndex, sError ) : nullptr;
	if ( !pServed )
		return false;
	std::vector<int64_t> dTimes ( size_t ( iTimes ), 0 );
	for ( int64_t & iTime : dTimes )
	{
		ForgetAnswers ();
		if ( !RunSearch ( *pServed->m_pIndex, tSearch, tAnswer, iTime, sError ) )
			return false;
	}
	std::sort ( dTimes.begin (), dTimes.end () );
	JsonObj_c tTimes ( true );
	// Shortest, middle and longest time. Four rounds of 5, 1, 9 and 3 ms are sorted to 1, 3, 5, 9
	// and give [1, 5, 9], as index 4 / 2 is the upper of the two middle ones.
	for ( int64_t iTime : { dTimes.front (), dTimes[dTimes.size () / 2], dTimes.back () } )
		cJSON_AddItemToArray ( tTimes.GetRoot (), cJSON_CreateNumber ( double ( iTime ) / 1000 ) );
	// The last round has left its own "ms" if statistics were asked for; the list takes its place.
	tAnswer.DelItem ( "ms" );
	tAnswer.AddItem ( "ms", tTimes );
	return true;
}

static bool Batch ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sIndex = tRequest.Text ( "index" );
	const cJSON * pSearches = tRequest.List ( "searches" );
	// Held by pointer, as each Search_c keeps a reference to its search.
	std::vector<std::unique_ptr<SearchQuery_t>> dSearches;
	for ( const cJSON * pItem = pSearches ? pSearches->m_pChild : nullptr; pItem; pItem = pItem->m_pNext )
	{
		Request_c tItem ( pItem );
		dSearches.push_back ( std::make_unique<SearchQuery_t> ( tItem ) );
		CVexString sItemError;
		if ( !tItem.Finish ( sItemError ) )
			tRequest.Fail ( sItemError );
	}
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.Open ( sIndex, sError ) : nullptr;
	if ( !pServed )
		return false;

	std::vector<std::unique_ptr<Search_c>> dRuns;
	std::vector<CVexQuery> dQueries;
	std::vector<CVexQueryResult *> dResults;
	std::vector<IVexMatchSorter *> dSorters;
	uint32_t uFactorFlags = 0;
	int64_t iSchemaVersion = 0;
	for ( const auto & pSearch : dSearches )
	{
		Search_c & tRun = *dRuns.emplace_back ( std::make_unique<Search_c> ( *pServed->m_pIndex, *pSearch ) );
		// A sorter that cannot be created fails the whole batch, whereas a search that fails in
		// the engine only puts an error in its own entry.
		if ( !tRun.CreateSorter ( sError ) )
			return false;
		uFactorFlags |= tRun.PackedFactorFlags ();
		iSchemaVersion = tRun.SchemaVersion ();
		// Copied only after CreateSorter, which still changes the query: the select list, the
		// types of overrides and the zonespan flag.
		dQueries.push_back ( pSearch->m_tQuery );
		dResults.push_back ( &tRun.Result () );
		dSorters.push_back ( tRun.Sorter () );
	}
	const KillListVector dNoKillList;
	CVexMultiQueryArgs tArgs ( dNoKillList, 1 );
	tArgs.m_uPackedFactorFlags = uFactorFlags;
	tArgs.m_iSchemaVersion = iSchemaVersion;
	// each result tells how its own search went
	(void)pServed->m_pIndex->MultiQueryEx (
		int ( dQueries.size () ), dQueries.data (), dResults.data (), dSorters.data (), tArgs );
	JsonObj_c tResults ( true );
	for ( const auto & pRun : dRuns )
	{
		JsonObj_c tResult;
		// A negative multiplier marks a search that failed, and then there are no rows to build an
		// answer from.
		if ( pRun->Result ().m_iMultiplier < 0 )
			tResult.AddStr ( "error", pRun->Result ().m_sError );
		else
			tResult = pRun->Answer ();
		tResults.AddItem ( tResult );
	}
	tAnswer.AddItem ( "results", tResults );
	return true;
}

/// The lists of numbers that conditions find by a name. They live as long as the program, like those of a server.
static VexStrHash_T<CVexRefcountedPtr<UservarIntSet_c>> & Variables ()
{
	static VexStrHash_T<CVexRefcountedPtr<UservarIntSet_c>> hVariables;
	return hVariables;
}

static UservarIntSet_c * FindVariable ( const CVexString & sName )
{
	CVexRefcountedPtr<UservarIntSet_c> * pFound = Variables () ( sName );
	// Share adds a reference and Leak hands it to the caller, so a set in use survives its name
	// being given a new one.
	return pFound ? CVexRefcountedPtr<UservarIntSet_c>::Share ( pFound->Ptr () ).Leak () : nullptr;
}

static bool Variable ( Engine_c &, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	CVexString sName = tRequest.Text ( "name" );
	// FindVariable looks a name up as it gets it, so names have to reach it in lower case.
	sName.ToLower ();
	CVexRefcountedPtr<UservarIntSet_c> pSet ( new UservarIntSet_c );
	tRequest.Integers ( "values", *pSet );
	pSet->Uniq ();
	if ( !tRequest.Finish ( sError ) )
		return false;
	g_pUservarsHook = FindVariable;
	// Reached only after Finish has succeeded, so a faulty request leaves an earlier list of that
	// name in place; a good one replaces it.
	Variables ().AddUnique ( sName ) = pSet;
	return true;
}

std::span<const Operation_t> SearchOperations ()
{
	static constexpr Operation_t dOperations[] = {
		{ "search", Search },
		{ "batch", Batch },
		{ "repeat", Repeat },
		{ "variable", Variable },
	};
	return dOperations;
}
