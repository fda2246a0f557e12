// Live indexes for tests, made the way a server makes them.

#pragma once

#include "base/config_parser.h"
#include "base/test_folder.h"
#include "index/query.h"
#include "index/query_result.h"
#include "plainindex/plain_index.h"
#include "rt/rt_index.h"
#include "rt/rt_module.h"
#include "sort/sorter_factory.h"

#include <gtest/gtest.h>
#include <memory>

// Filled by position, as in { 1, "red fox", 10, "alpha", { 3, 5 } }, so a new member belongs at
// the end. What stands behind the title may be left out.
struct LiveDoc_t
{
	uint64_t m_uID;
	std::string m_sTitle;
	uint32_t m_uGid = 0;
	std::string m_sTag = {};
	std::vector<uint32_t> m_dCats = {};
	std::vector<uint8_t> m_dJson = {}; ///< for an index with such an attribute
};

class LiveFixture_c
{
public:
	// Declared ahead of m_pIndex, so it is destroyed after the index whose files lie in it.
	TestFolder_c m_tFolder;
	// from the next opening on
	bool m_bPoolsOnDisk = false;
	// Makes TryOpen() call SetDebugCheck(), which has to come before Prealloc().
	bool m_bOnlyCheck = false;
	// of the last call of this thread
	inline static thread_local CVexString m_sError;
	inline static thread_local CVexString m_sWarning;

	/// One field and four attributes, with more keys of the section.
	explicit LiveFixture_c ( const std::string & sKeys = "", int64_t iRamBudget = 128 << 20 )
		: m_iRamBudget ( iRamBudget )
	{
		const std::string sText = "index rt\n{\ntype = rt\npath = rt\nrt_field = title\nrt_attr_uint = gid\n"
								  "rt_attr_string = tag\nrt_attr_multi = cats\n" +
								  sKeys + "\ncharset_table = 0..9, a..z, A..Z->a..z\n}\n"; // the first one counts
		EXPECT_TRUE ( m_tParser.Parse ( "test.conf", sText.c_str () ) );
	}
	const CVexConfigSection & Section () { return *( *m_tParser.m_tConfig ( "index" ) ) ( "rt" ); }

	/// Null with the reason in m_sError.
	std::unique_ptr<RtIndex_t> TryOpen ()
	{
		// Schema and settings come from the section, then the object is made, loaded by Prealloc()
		// and finished by vexFixupIndexSettings(). A step that fails returns null, and an index
		// that exists by then is deleted with its pointer, which gives back the lock of the files.
		CVexSchema tSchema ( "rt" );
		CVexIndexSettings tSettings;
		CVexDictSettings tDict;
		vexConfDictionary ( Section (), tDict );
		if ( !vexRTSchemaConfigure ( Section (), tSchema, m_sError, false ) ||
			 !vexConfIndex ( Section (), tSettings, m_sError ) )
			return nullptr;
		// The length columns have to be in the schema before the constructor gets it.
		if ( tSettings.m_bIndexFieldLengths && !AddFieldLens ( tSchema, false, m_sError ) )
			return nullptr;
		std::unique_ptr<RtIndex_t> pIndex (
			new RtIndex_t ( tSchema, "rt", m_iRamBudget, m_tFolder.Path ( "rt" ).cstr (), tDict.m_bKeywordsDict ) );
		pIndex->Setup ( tSettings );
		pIndex->SetMemorySettings ( false, false, m_bPoolsOnDisk );
		if ( m_bOnlyCheck )
			pIndex->SetDebugCheck ();
		if ( !pIndex->Prealloc ( false ) )
		{
			// Copied now, since the return deletes the index that has the text.
			m_sError = pIndex->GetLastError ();
			return nullptr;
		}
		return vexFixupIndexSettings ( pIndex.get (), Section (), m_sError ) ? std::move ( pIndex ) : nullptr;
	}
	void Open ()
	{
		// The old object has to go first: while it holds the lock, Prealloc() of a second one on
		// the same files fails.
		m_pIndex.reset ();
		m_pIndex = TryOpen ();
		ASSERT_TRUE ( m_pIndex ) << m_sError.scstr ();
	}
	RtIndex_t & Index () { return *m_pIndex; }
	void Close () { m_pIndex.reset (); }

	bool Add ( const LiveDoc_t & tDoc, bool bReplace = false, IVexRtAccum * pAccum = nullptr )
	{
		CVexSchema tSchema;
		RtValues_t tValues;
		// Row and values are laid out by this copy of the schema; its version goes along to tell
		// which one it was.
		tValues.m_iSchemaVersion = m_pIndex->CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
		// All zeros at first. Only gid is written into it, as texts, JSON and lists travel in
		// tValues.
		std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
		vexSetRowAttr ( dRow.data (), tSchema.GetAttr ( "gid" )->m_tLocator, tDoc.m_uGid );
		CVexMatch tMatch;
		tMatch.m_uDocID = tDoc.m_uID;
		tMatch.m_pStatic = dRow.data ();
		// In the order of the attributes: first the tag, then the JSON value, which is added even
		// when it is empty. Both entries only point into tDoc, which outlives the call.
		tValues.m_dStrings.Add (
			{ reinterpret_cast<const uint8_t *> ( tDoc.m_sTag.data () ), int64_t ( tDoc.m_sTag.size () ) } );
		tValues.m_dStrings.Add ( { tDoc.m_dJson.data (), int64_t ( tDoc.m_dJson.size () ) } );
		// The number of values goes in front: { 3, 5 } becomes 2, 3, 5, and an empty list becomes
		// a single 0.
		tValues.m_dMvas.Add ( uint32_t ( tDoc.m_dCats.size () ) );
		for ( uint32_t uCat : tDoc.m_dCats )
			tValues.m_dMvas.Add ( uCat );
		const VecTraits_T<const char> dField ( tDoc.m_sTitle.data (), int64_t ( tDoc.m_sTitle.size () ) );
		return m_pIndex->AddDocument ( { &dField, 1 }, tMatch, bReplace, "", tValues, m_sError, m_sWarning, pAccum );
	}
	/// Of the deleted and replaced documents; -1 on failure.
	int Commit ( IVexRtAccum * pAccum = nullptr )
	{
		// A commit that killed nothing gives 0, so success is told by comparing with -1.
		int iKilled = 0;
		return m_pIndex->Commit ( &iKilled, m_sError, pAccum ) ? iKilled : -1;
	}
	int Delete ( std::vector<uint64_t> dIds )
	{
		// Commits at once, and with it whatever this thread has added without an accumulator since
		// its last commit.
		return m_pIndex->DeleteDocument ( { dIds.data (), int64_t ( dIds.size () ) }, m_sError ) ? Commit () : -1;
	}
	/// Three documents of one transaction.
	void AddAnimals ()
	{
		ASSERT_TRUE ( Add ( { 1, "red fox", 10, "alpha", { 3, 5 } } ) ) << m_sError.scstr ();
		ASSERT_TRUE ( Add ( { 2, "red dog", 20, "", {} } ) );
		ASSERT_TRUE ( Add ( { 3, "blue fox", 30, "gamma", { 9 } } ) );
		ASSERT_EQ ( 0, Commit () ) << m_sError.scstr ();
	}
	/// The ids that a search for everything finds, each as often as it is there.
	std::vector<uint64_t> Ids ();
	/// The ids in the order of the result, or the error. An update gets what is found, and the result is empty.
	std::string Search ( const CVexQuery & tQuery, CVexAttrUpdateEx * pUpdate = nullptr );

private:
	CVexConfigParser m_tParser;
	const int64_t m_iRamBudget;
	std::unique_ptr<RtIndex_t> m_pIndex;
};

// Works out from the parts themselves which documents are alive, without the search code, and on
// the way compares the hidden ids that the snapshot keeps for each chunk with the kill-lists they
// stand for.
inline std::vector<uint64_t> LiveFixture_c::Ids ()
{
	std::vector<uint64_t> dIds;
	// One snapshot for the whole walk, so that segments, chunks and hidden ids belong together.
	const VexChunkGuard_t tGuard = m_pIndex->GetReaderChunks ();
	const HiddenDocs_t & dHidden = tGuard.m_pContents->m_dHidden;
	for ( const SegmentPtr_t & pSegment : tGuard.m_dRamSegs )
		for ( int i = 0; i < pSegment->m_pRows->m_iRowCount; i++ )
			if ( const uint64_t uID = vexRowDocid ( pSegment->m_pRows->GetRow ( i ) ); pSegment->FindAliveRow ( uID ) )
				dIds.push_back ( uID );
	for ( int64_t iChunk = 0; iChunk < tGuard.m_dDiskChunks.GetLength (); iChunk++ )
	{
		uint64_t * pIds = nullptr;
		int64_t iIds = 0;
		CVexString sError;
		// Allocates the array, which is freed by delete[] below.
		EXPECT_TRUE ( tGuard.m_dDiskChunks[iChunk]->BuildDocList ( &pIds, &iIds, &sError ) ) << sError.scstr ();
		std::vector<uint64_t> dListed;
		for ( int64_t i = 0; i < iIds; i++ )
		{
			// A document of a chunk is dead if the snapshot's kills name it or if the kill-list of
			// a newer chunk does. The chunk's own list doesn't count, hence the start at iChunk +
			// 1.
			bool bKilled = tGuard.GetChunkKills ().Contains ( pIds[i] );
			bool bListed = false;
			for ( int64_t iNewer = iChunk + 1; iNewer < tGuard.m_dDiskChunks.GetLength (); iNewer++ )
			{
				const CVexIndex & tNewer = *tGuard.m_dDiskChunks[iNewer];
				// Needs kill-lists in ascending order.
				const bool bHides = std::binary_search (
					tNewer.GetKillList (), tNewer.GetKillList () + tNewer.GetKillListSize (), pIds[i] );
				bKilled |= bHides;
				// Only lists of chunks that m_dHidden reaches count here. With three chunks and
				// two entries, an id of chunk 0 that only chunk 2 kills is dead, but isn't
				// expected in m_dHidden[0].
				bListed |= bHides && iNewer < dHidden.GetLength ();
			}
			if ( !bKilled )
				dIds.push_back ( pIds[i] );
			if ( bListed )
				dListed.push_back ( pIds[i] );
		}
		delete[] pIds;
		if ( iChunk < dHidden.GetLength () ) // what searches take for these kill-lists
			EXPECT_EQ (
				dListed, std::vector<uint64_t> ( dHidden[iChunk]->m_dIds.begin (), dHidden[iChunk]->m_dIds.end () ) );
	}
	// Parts come in no order of ids. Duplicates are kept, so a document that is alive twice shows
	// up in a test.
	std::sort ( dIds.begin (), dIds.end () );
	return dIds;
}

inline std::string LiveFixture_c::Search ( const CVexQuery & tQuery, CVexAttrUpdateEx * pUpdate )
{
	CVexSchema tSchema;
	// The version is handed to MultiQuery() below, as the sorter is built over this copy.
	const int64_t iSchemaVersion = m_pIndex->CopySchema ( RowsOf_e::MATCHES, tSchema );
	CVexString sError; // several threads may search
	VexQueueSettings_t tSettings ( tQuery, tSchema, sError );
	// Has to be set before the sorter is created from these settings.
	tSettings.m_pUpdate = pUpdate;
	const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	if ( !pSorter )
		return sError.scstr ();
	IVexMatchSorter * pOne = pSorter.Ptr ();
	CVexQueryResult tResult;
	const KillListVector dNone;
	CVexMultiQueryArgs tArgs ( dNone, 1 );
	tArgs.m_iSchemaVersion = iSchemaVersion;
	if ( !m_pIndex->MultiQuery ( &tQuery, &tResult, 1, &pOne, tArgs ) )
		return tResult.m_sError.scstr ();
	// Matches are laid out by the sorter's schema, which may differ from the one copied above.
	tResult.m_tSchema = *static_cast<const CVexSchema *> ( pOne->GetSchema () );
	vexFlattenQueue ( pOne, &tResult, 0 );
	// Ids 3 and 1 in this order give "3 1"; no matches give an empty string.
	std::string sFound;
	for ( const CVexMatch & tMatch : tResult.m_dMatches )
		sFound += ( sFound.empty () ? "" : " " ) + std::to_string ( tMatch.m_uDocID );
	return sFound;
}

/// What versions 3 to 6 would have written in place of this ".meta", which has no disk chunks.
inline std::string MakeOldMeta ( std::string sMeta, char cVersion )
{
	constexpr size_t FIRST_CHUNK = 12; ///< place of the number that version 6 brought
	constexpr size_t CHECKPOINT_STEP = 4;
	constexpr size_t LATER_PARTS = 4 + 1 + 1 + 4 + 4;
	constexpr size_t COUNTS = 4 + 8 + 8;
	// The version as a number, not a digit: 3 and not '3'.
	sMeta[4] = cVersion;
	// Comes before the cut, so that the counts start at FIRST_CHUNK for the older versions.
	if ( cVersion < 6 )
		sMeta.erase ( FIRST_CHUNK, 4 );
	// Version 3 ends behind the counts, at 12 + 20 = 32 bytes. The others lose the 14 bytes of
	// LATER_PARTS at the end, and version 4 another 4, so 18.
	sMeta.resize (
		cVersion < 4 ? FIRST_CHUNK + COUNTS : sMeta.size () - LATER_PARTS - ( cVersion < 5 ? CHECKPOINT_STEP : 0 ) );
	return sMeta;
}
