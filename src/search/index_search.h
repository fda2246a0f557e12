// One query over the parts of one index, which have their columns in common: a plain index is one part, the memory of a
// live index has many. In this order:
//
//   Setup ()                            the columns that are computed, and the parts
//   MultiScan ()                        without words: looks at the rows, or
//   CreateRanker (), MatchExtended ()   walks the posting lists
//   Finish ()                           completes what the sorters keep
//
// The index only says where its rows are, and reads its words. What concerns the whole search, as its limits and the
// time when matches have to stand without their index, is up to whoever runs it.

#pragma once

#include "index/index.h"
#include "index/match_sorter.h"
#include "index/search_limits.h"
#include "query/query_context.h"
#include "search/thread_priority.h"

#include <memory>
#include <vector>

class CVexQueryNodeCache;
class IVexQwordSetup;
class OutrankedDocs_c;
struct XQQuery_t;

/// Where values of matches lie that don't fit into their rows.
struct ValuePools_t
{
	const uint32_t * m_pMva = nullptr;
	const uint8_t * m_pStrings = nullptr;
	bool m_bArenaProhibit = false; ///< offsets of lists never lead into the memory of updated ones
	// Their sizes, if known: a damaged row may lead behind the end.
	int64_t m_iMvaWords = int64_t ( 1 ) << 33;
	int64_t m_iStringBytes = int64_t ( 1 ) << 33;

	VecTraits_T<const uint32_t> GetMva () const { return { m_pMva, m_pMva ? m_iMvaWords : 0 }; }
	VecTraits_T<const uint8_t> GetStrings () const { return { m_pStrings, m_pStrings ? m_iStringBytes : 0 }; }
};

/// The pools are by the tags of matches, or there is one for all.
inline const ValuePools_t & vexPoolsOf ( const CVexMatch & tMatch, VecTraits_T<const ValuePools_t> dPools )
{
	return dPools[dPools.GetLength () == 1 ? 0 : tMatch.m_iTag];
}

/// What a search reads of one part of an index, but for its words.
struct SearchPart_t
{
	RowTable_c m_tRows; ///< none where attributes lie in the posting lists
	ValuePools_t m_tPools;
	const uint32_t * m_pNoRow = nullptr; ///< attributes of zeros, for documents that have words but no row
	MinMaxBlocks_c m_tBlocks;
	VecTraits_T<const uint64_t> m_dKilled; ///< ids of dead rows, ascending; readers of words know them, too
};

/// A document without words, and the part that has it.
struct FoundRow_t
{
	int m_iPart;
	const uint32_t * m_pRow;
};

/// Those that are not null.
vex::Vector_T<IVexMatchSorter *> vexCollectSorters ( IVexMatchSorter ** ppSorters, int iSorters );
/// For the search of a whole index. False with the reason when they have matches of others that it can't go on with.
[[nodiscard]] bool vexTakeSorters ( VecTraits_T<IVexMatchSorter *> dSorters, bool bLive, CVexString & sError );
/// Copies what the matches still read from an index into the matches.
void MakeSortersStandalone ( VecTraits_T<IVexMatchSorter *> dSorters, VecTraits_T<const ValuePools_t> dPools );

class IndexSearch_c
{
public:
	/// All that is given outlives the search. The sorters are those of vexCollectSorters().
	IndexSearch_c ( const CVexIndex & tIndex, const CVexQuery & tQuery, CVexQueryResult & tResult,
		VecTraits_T<IVexMatchSorter *> dSorters, const CVexMultiQueryArgs & tArgs, SearchLimits_c & tLimits );

	CVexQueryContext & GetContext () { return m_tCtx; }
	/// Matches of the first part get the first tag, those of the others the next ones.
	[[nodiscard]] bool Setup ( const CVexSchema & tIndexSchema, VecTraits_T<const SearchPart_t> dParts, int iFirstTag );

	/// Of the matches.
	const IVexSchema & GetSchema () const { return *m_pSchema; }

	[[nodiscard]] bool MultiScan ();
	/// The same where no other documents can match. They are alive.
	[[nodiscard]] bool ScanFound ( VecTraits_T<const FoundRow_t> dRows );
	/// For rows that are made one by one, after a scan of the part that they belong to. False when enough were found.
	bool Offer ( CVexMatch & tMatch );
	/// Gives a match room for all computed columns.
	void PrepareMatch ( CVexMatch & tMatch ) const { tMatch.Reset ( m_iDynamicWords ); }

	/// The set-up has the dictionary, and gets what the search knows.
	[[nodiscard]] bool CreateRanker (
		const XQQuery_t & tParsed, IVexQwordSetup & tSetup, CVexQueryNodeCache * pNodeCache = nullptr );
	[[nodiscard]] bool MatchExtended ();

	void Finish ();

private:
	class VexFinalMatchCalc_t;
	class RowScan_c;
	/// The sorter of another query gets the columns that it needs, in rows of its own.
	struct OtherSorter_t
	{
		IVexMatchSorter & m_tSorter;
		const bool m_bBatches; ///< it gets many matches at once
		CVexQueryContext m_tCtx;
		CVexMatch m_dMatches[128];
		int64_t m_iMatches = 0;
		const CVexMatch * m_pMatch = nullptr; ///< the last one

		OtherSorter_t ( IVexMatchSorter & tSorter, const CVexQuery & tQuery, bool bBatches )
			: m_tSorter ( tSorter ), m_bBatches ( bBatches ), m_tCtx ( tQuery )
		{
		}
	};

	const CVexIndex & m_tIndex;
	const CVexQuery & m_tQuery;
	CVexQueryResult & m_tResult;
	const VecTraits_T<IVexMatchSorter *> m_dSorters;
	const CVexMultiQueryArgs & m_tArgs;
	SearchLimits_c & m_tLimits;
	const ScopedThreadPriority_c m_tPriority;
	CVexQueryContext m_tCtx;

	const CVexSchema * m_pIndexSchema = nullptr;
	const IVexSchema * m_pSchema = nullptr; ///< that of the query's own sorter, the first
	std::vector<std::unique_ptr<OtherSorter_t>> m_dOthers;
	const CVexMatch * m_pMatch = nullptr; ///< that is pushed to them
	bool m_bOthersCompute = false;		  ///< before they sort; else all sorters can take the same match
	int m_iDynamicWords = 0;			  ///< the most that a sorter copies of a match
	VecTraits_T<const SearchPart_t> m_dParts;
	int m_iFirstTag = 0;
	int m_iPart = -1; ///< that is searched
	IVexQwordSetup * m_pSetup = nullptr;
	std::unique_ptr<IVexRanker> m_pRanker;
	bool m_bLateRows = false;				  ///< only results need the rows of their documents
	OutrankedDocs_c * m_pOutranked = nullptr; ///< one of the filters, once there was use for it

	void SwitchState ( int eState ) const
	{
		if ( m_tResult.m_pProfile )
			m_tResult.m_pProfile->Switch ( eState );
	}
	/// That computes the columns of a sorter.
	CVexQueryContext & ContextOf ( int64_t iSorter )
	{
		return iSorter ? m_dOthers[size_t ( iSorter - 1 )]->m_tCtx : m_tCtx;
	}
	[[nodiscard]] bool CreateFilters ( bool bScan );
	[[nodiscard]] bool BeginScan ();
	void UsePools ( CVexQueryContext & tCtx, int iPart ) const;
	void SelectPart ( int iPart );
	/// False when no row of a block can pass. The number of blocks asks for all of them.
	bool CanMatchBlock ( const SearchPart_t & tPart, int64_t iBlock ) const;
	/// Nobody asks what became of a match, nor needs more than its row.
	bool IsPlain () const;
	/// Such matches, into all sorters.
	void PushAll ( VecTraits_T<CVexMatch> dMatches );
	/// Any match that passed its filters. False when enough were found.
	bool PushComputed ( CVexMatch & tMatch, int iTag );
	bool PushToOthers ( const CVexMatch & tMatch, int iTag );
	bool PushBatch ( OtherSorter_t & tOther );
	/// True when the match is new to the sorter.
	bool Push ( IVexMatchSorter & tSorter, CVexMatch & tMatch );
	int KeepWithRows ( VecTraits_T<CVexMatch> dMatches );
	void SetRow ( CVexMatch & tMatch, const uint32_t * pRow ) const
	{
		tMatch.m_uDocID = vexRowDocid ( pRow );
		tMatch.m_iWeight = m_tArgs.m_iIndexWeight;
		tMatch.m_pStatic = vexRowAttrs ( pRow );
	}
	bool HasBestLast () const;
	int64_t CountBeforeRefusals () const;
	void RefuseOutranked ( int64_t iMatches, uint64_t uLastDocid );
	bool BeginNextRun ();
	bool MatchPart ();
};
