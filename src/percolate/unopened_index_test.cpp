// Indexes that could not be opened. Servers keep their objects, and clients go on asking.

#include "index/attr_update.h"
#include "index/match_sorter.h"
#include "index/query.h"
#include "index/query_result.h"
#include "percolate/match_result.h"
#include "plainindex/build/build_fixture.h"
#include "query/suggest.h"
#include "rt/reconfigure.h"
#include "rt/stored_query.h"
#include "search/mark_text.h"
#include "sort/sorter_factory.h"

#include <memory>

namespace
{
// Create gives this name to the indexes of all three kinds, so one text fits them.
constexpr const char * REFUSED = "index 'i' is not loaded";

/// The error, "-" for a refusal without a text, or nothing.
std::string Tell ( bool bDone, const CVexString & sError )
{
	// Success wins over a text: a call that is done gives "" even if it left an error. A failure
	// gives its text, or "-" if that is empty.
	return bDone ? "" : sError.IsEmpty () ? "-" : sError.cstr ();
}

// Sends the same single query through MultiQueryEx or MultiQuery. The error comes from the result
// of the query, which is why the operations that call this leave their own error unnamed.
template <bool BATCH> std::string Search ( CVexIndex & tIndex, const char * sQuery )
{
	CVexSchema tSchema;
	const KillListVector dNone;
	CVexMultiQueryArgs tArgs ( dNone, 1 );
	tArgs.m_iSchemaVersion = tIndex.CopySchema ( RowsOf_e::MATCHES, tSchema );
	CVexQuery tQuery;
	tQuery.m_sQuery = sQuery;
	CVexQueryResult tResult;
	VexQueueSettings_t tSettings ( tQuery, tSchema, tResult.m_sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pOne = pSorter.get ();
	CVexQueryResult * pResult = &tResult;
	const bool bDone = BATCH ? tIndex.MultiQueryEx ( 1, &tQuery, &pResult, &pOne, tArgs )
							 : tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, tArgs );
	return Tell ( bDone, tResult.m_sError );
}

// One operation a row, with the answer of Tell that is expected from a live index, one of stored
// queries and a plain one. The lambdas capture nothing, so they convert to plain function
// pointers.
const struct
{
	const char * m_sName;
	std::string ( *m_fnDo ) ( CVexIndex & tIndex, CVexString & sError );
	const char * m_sLive;
	const char * m_sStored;
	const char * m_sPlain;
} OPERATIONS[] = {
	{ "search for words", [] ( CVexIndex & t, CVexString & ) { return Search<false> ( t, "red" ); }, REFUSED, REFUSED,
		"index not preread" },
	{ "search without words", [] ( CVexIndex & t, CVexString & ) { return Search<false> ( t, "" ); }, REFUSED, REFUSED,
		"index not preread" },
	{ "batch of searches", [] ( CVexIndex & t, CVexString & ) { return Search<true> ( t, "red" ); }, REFUSED, REFUSED,
		"index not preread" },
	{ "GetKeywords",
		[] ( CVexIndex & t, CVexString & sError )
		{
			vex::Vector_T<CVexKeywordInfo> dWords;
			// Asked first without a place for the error: the refusal must not depend on one. The
			// second call then fetches the text.
			EXPECT_FALSE ( t.GetKeywords ( dWords, "red", {}, nullptr ) );
			return Tell ( t.GetKeywords ( dWords, "red", {}, &sError ), sError );
		},
		REFUSED, "not implemented", "index not preread" },
	{ "FillKeywords",
		[] ( CVexIndex & t, CVexString & sError )
		{
			// One word, so that there is something to fill. The call takes no error, hence "-" for
			// its refusal.
			vex::Vector_T<CVexKeywordInfo> dWords ( 1 );
			return Tell ( t.FillKeywords ( dWords ), sError );
		},
		"-", "-", "-" },
	{ "GetSuggest",
		[] ( CVexIndex & t, CVexString & sError )
		{
			SuggestArgs_t tArgs;
			tArgs.m_sText = "redd";
			SuggestResult_t tResult;
			t.GetSuggest ( tArgs, tResult );
			// Finding nothing is the success here. The call has no error to report, so a
			// suggestion would show up as "-".
			return Tell ( tResult.m_dMatched.IsEmpty (), sError );
		},
		"", "", "" },
	{ "vexMarkText",
		[] ( CVexIndex & t, CVexString & sError )
		{
			std::vector<TextMark_t> dMarks;
			return Tell ( vexMarkText ( t, {}, "red", dMarks, sError ), sError );
		},
		REFUSED, REFUSED, REFUSED },
	{ "what it holds",
		[] ( CVexIndex & t, CVexString & sError )
		{
			// The status has only to come back without harm; its numbers aren't looked at. The
			// list of ids must succeed and be empty, and document 1 must be unknown, although the
			// plain index was built with it.
			CVexIndexStatus tStatus;
			t.GetStatus ( &tStatus );
			uint64_t * pIds = nullptr;
			int64_t iIds = 0;
			const bool bDone = t.BuildDocList ( &pIds, &iIds, &sError );
			return Tell ( bDone && !iIds && !t.HasDocid ( 1 ), sError );
		},
		"", "", "" },
	{ "UpdateAttributes",
		[] ( CVexIndex & t, CVexString & sError )
		{
			CVexAttrUpdate tUpdate;
			tUpdate.m_dAttributes = { "gid" };
			tUpdate.m_dTypes = { VEX_ATTR_INTEGER };
			tUpdate.m_dPool = { 7 };
			tUpdate.m_dDocids = { 1 };
			tUpdate.m_dRows = { nullptr };
			tUpdate.m_dRowOffset = { 0 };
			CVexString sWarning;
			// A negative number is the refusal; zero would count as done and give "".
			return Tell ( t.UpdateAttributes ( tUpdate, -1, sError, sWarning ) >= 0, sError );
		},
		REFUSED, "not implemented", REFUSED },
};

// What goes through IVexRtIndex, which a plain index doesn't have, hence two columns. The
// operations run in this order on one object, so each meets what the earlier ones left.
const struct
{
	const char * m_sName;
	std::string ( *m_fnDo ) ( IVexRtIndex & tIndex, CVexString & sError );
	const char * m_sLive;
	const char * m_sStored;
} LIVE_OPERATIONS[] = {
	{ "AddDocument",
		[] ( IVexRtIndex & t, CVexString & sError )
		{
			CVexSchema tSchema;
			RtValues_t tValues;
			tValues.m_iSchemaVersion = t.CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
			const uint32_t uRow = 0;
			CVexMatch tDoc;
			tDoc.m_uDocID = 1;
			tDoc.m_pStatic = &uRow;
			const VecTraits_T<const char> dField ( "red", 3 );
			CVexString sWarning;
			return Tell ( t.AddDocument ( { &dField, 1 }, tDoc, true, "", tValues, sError, sWarning ), sError );
		},
		REFUSED, REFUSED },
	{ "DeleteDocument",
		[] ( IVexRtIndex & t, CVexString & sError )
		{
			const uint64_t uID = 1;
			return Tell ( t.DeleteDocument ( { &uID, 1 }, sError ), sError );
		},
		REFUSED, "" }, // the second one forgets documents that wait to be matched, and there are none
	{ "Commit", [] ( IVexRtIndex & t, CVexString & sError ) { return Tell ( t.Commit ( nullptr, sError ), sError ); },
		REFUSED, "" },
	{ "RollBack",
		[] ( IVexRtIndex & t, CVexString & sError )
		{
			t.RollBack ();
			// After the additions and deletions above were refused and rolled back, no index may
			// be left as the current one.
			return Tell ( !vexGetCurrentIndexRT (), sError );
		},
		"", "" },
	{ "ForceRamFlush",
		[] ( IVexRtIndex & t, CVexString & sError )
		{
			// Gives no result to check, and has only to survive an index that isn't open.
			t.CheckRamFlush ();
			return Tell ( t.ForceRamFlush ( false, sError ), sError );
		},
		REFUSED, "" }, // the second one has no changes
	{ "ForceDiskChunk",
		[] ( IVexRtIndex & t, CVexString & sError ) { return Tell ( t.ForceDiskChunk ( sError ), sError ); }, REFUSED,
		"" },
	{ "Optimize", [] ( IVexRtIndex & t, CVexString & sError ) { return Tell ( t.Optimize ( sError ), sError ); },
		REFUSED, "" },
	{ "AddRemoveAttribute",
		[] ( IVexRtIndex & t, CVexString & sError )
		{ return Tell ( t.AddRemoveAttribute ( true, "new", VEX_ATTR_INTEGER, sError ), sError ); },
		REFUSED, "not implemented" },
	{ "AttachDiskIndex",
		[] ( IVexRtIndex & t, CVexString & sError )
		{ return Tell ( t.AttachDiskIndex ( CVexIndex_VLN ( "plain", "plain" ), sError ), sError ); },
		REFUSED, "not implemented" },
	{ "Truncate", [] ( IVexRtIndex & t, CVexString & sError ) { return Tell ( t.Truncate ( sError ), sError ); },
		REFUSED, REFUSED },
	{ "IsSameSettings",
		[] ( IVexRtIndex & t, CVexString & sError )
		{
			CVexReconfigureSetup tSetup;
			// The answer is true and there is an error as well. Tell would hide the text behind
			// the true, so it gets false to bring it out.
			EXPECT_TRUE ( t.IsSameSettings ( CVexReconfigureSettings (), tSetup, sError ) );
			return Tell ( false, sError );
		},
		REFUSED, REFUSED },
	{ "Reconfigure",
		[] ( IVexRtIndex & t, CVexString & sError )
		{ return Tell ( t.Reconfigure ( CVexReconfigureSetup (), sError ), sError ); },
		REFUSED, REFUSED },
	{ "its parts",
		[] ( IVexRtIndex & t, CVexString & sError )
		{ return Tell ( !t.GetDiskChunk ( 0 ) && !t.CloneIndexingTokenizer (), sError ); },
		"", "" },
};

// There is no column for the answer, since every operation here must give REFUSED.
const struct
{
	const char * m_sName;
	std::string ( *m_fnDo ) ( PercolateIndex_i & tIndex, CVexString & sError );
} STORED_OPERATIONS[] = {
	{ "Query", [] ( PercolateIndex_i & t, CVexString & sError ) { return Tell ( t.Query ( {}, sError ), sError ); } },
	{ "DeleteQueries",
		[] ( PercolateIndex_i & t, CVexString & sError )
		{
			const uint64_t uID = 1;
			// As with updates, a count from zero up is done and a negative one is a refusal.
			return Tell ( t.DeleteQueries ( { &uID, 1 }, sError ) >= 0, sError );
		} },
	{ "DeleteQueries by tags", [] ( PercolateIndex_i & t, CVexString & sError )
		{ return Tell ( t.DeleteQueries ( "a", sError ) >= 0, sError ); } },
	{ "MatchDocuments",
		[] ( PercolateIndex_i & t, CVexString & sError )
		{
			PercolateMatchResult_t tResult;
			return Tell ( t.MatchDocuments ( tResult, sError ), sError );
		} },
};

enum class Kind_e
{
	LIVE,
	STORED,
	PLAIN
};

// Makes the object without opening it. The schema goes to the live and the stored kind; a plain
// index gets just its name and path.
std::unique_ptr<CVexIndex> Create ( Kind_e eKind, const CVexString & sPath )
{
	CVexSchema tSchema ( "i" );
	tSchema.AddField ( "title" );
	tSchema.AddAttr ( CVexColumnInfo ( "gid", VEX_ATTR_INTEGER ), false );
	std::unique_ptr<CVexIndex> pIndex ( eKind == Kind_e::LIVE
											? vexCreateIndexRT ( tSchema, "i", 1 << 20, sPath.cstr (), true )
										: eKind == Kind_e::STORED ? CreateIndexPercolate ( tSchema, "i", sPath.cstr () )
																  : vexCreateIndexPhrase ( "i", sPath.cstr () ) );
	pIndex->Setup ( {} );
	return pIndex;
}

// A plain index gets the first table, a live one the first two, and one of stored queries all
// three. The early returns also keep the casts below valid, as each is reached only by kinds that
// have the interface.
void AskEverything ( Kind_e eKind, CVexIndex & tIndex )
{
	for ( const auto & tOperation : OPERATIONS )
	{
		// A fresh one for each operation, or the text of an earlier refusal could pass for the
		// answer of a later one and hide a "-".
		CVexString sError;
		EXPECT_EQ ( eKind == Kind_e::LIVE	  ? tOperation.m_sLive
					: eKind == Kind_e::STORED ? tOperation.m_sStored
											  : tOperation.m_sPlain,
			tOperation.m_fnDo ( tIndex, sError ) )
			<< tOperation.m_sName;
	}
	if ( eKind == Kind_e::PLAIN )
		return;
	for ( const auto & tOperation : LIVE_OPERATIONS )
	{
		CVexString sError;
		EXPECT_EQ ( eKind == Kind_e::LIVE ? tOperation.m_sLive : tOperation.m_sStored,
			tOperation.m_fnDo ( static_cast<IVexRtIndex &> ( tIndex ), sError ) )
			<< tOperation.m_sName;
	}
	if ( eKind == Kind_e::LIVE )
		return;
	for ( const auto & tOperation : STORED_OPERATIONS )
	{
		CVexString sError;
		EXPECT_EQ ( REFUSED, tOperation.m_fnDo ( static_cast<PercolateIndex_i &> ( tIndex ), sError ) )
			<< tOperation.m_sName;
	}
}
} // namespace

// For each kind, makes an index that opens, then cuts its header short so that opening must fail,
// and puts all questions to the object that remains.
TEST ( UnopenedIndex, RefusesWhatItCantAnswer )
{
	for ( Kind_e eKind : { Kind_e::LIVE, Kind_e::STORED, Kind_e::PLAIN } )
	{
		// Each kind has a folder of its own, as the files of all three are named after i.
		BuildTest_t tTest;
		const CVexString sPath = tTest.m_tFolder.Path ( "i" );
		CVexString sError;
		if ( eKind == Kind_e::PLAIN )
			ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tred\t5\n", "i" ) );
		else
		{
			// This object is gone at the end of the block, before the header is read and cut.
			const std::unique_ptr<CVexIndex> pNew = Create ( eKind, sPath );
			ASSERT_TRUE ( pNew->Prealloc ( false ) && vexFixupIndexSettings ( pNew.get (), {}, sError ) );
		}
		const char * sHeader = eKind == Kind_e::PLAIN ? "i.vex" : "i.meta";
		// Read once, so that each round cuts the whole header and not what the round before left.
		const std::string sWhole = tTest.m_tFolder.ReadText ( sHeader );
		// One byte is left, or all but the last: of 100 bytes, 1 and then 99. With and without the
		// fixup that makes four rounds for a kind.
		for ( size_t uLeft : { size_t ( 1 ), sWhole.size () - 1 } )
			for ( bool bFixup : { false, true } )
			{
				SCOPED_TRACE ( sHeader + std::to_string ( int ( eKind ) ) + " " + std::to_string ( uLeft ) );
				const std::string sCut = sWhole.substr ( 0, uLeft );
				tTest.m_tFolder.Write ( sHeader, sCut );
				std::unique_ptr<CVexIndex> pIndex = Create ( eKind, sPath );
				ASSERT_FALSE ( pIndex->Prealloc ( false ) );
				// A caller may go on to this step despite the failure. Its result is ignored, but
				// the answers afterwards must be the same as without it.
				if ( bFixup ) // as if nothing had happened
					(void)vexFixupIndexSettings ( pIndex.get (), {}, sError );
				AskEverything ( eKind, *pIndex );
				// Destroyed before the comparison, so that a header written by the destructor
				// would be noticed, too. An index that failed to open must leave its file as it
				// was, byte for byte.
				pIndex.reset ();
				EXPECT_EQ ( sCut, tTest.m_tFolder.ReadText ( sHeader ) );
			}
	}
}
