// Searches a live index: first its disk chunks, the newest first, each as the plain index that it is, then the segments
// in memory. A match carries the number of the part that it came from: segments from 1 on, then chunks.

#include "base/random.h"
#include "base/utf8_text.h"
#include "index/match_sorter.h"
#include "index/query.h"
#include "index/query_result.h"
#include "match/ranker_factory.h"
#include "query/filter_factory.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_height.h"
#include "query/fulltext/query_parser.h"
#include "query/fulltext/query_rewrites.h"
#include "query/fulltext/query_tree.h"
#include "query/query_context.h"
#include "rt/rt_index.h"
#include "rt/rt_posting_readers.h"
#include "sort/match_conversion.h"
#include "text/dictionary/query_dictionaries.h"
#include "text/field_filter.h"

#include <algorithm>
#include <memory>

namespace
{
/// The values of the matches of all parts.
class LiveMatchesToNewSchema_c final : public MatchesToNewSchema_c
{
public:
	struct Pools_t
	{
		const uint32_t * m_pMva;
		const uint8_t * m_pStrings;
		bool m_bArenaProhibit;
	};
	LiveMatchesToNewSchema_c (
		const IVexSchema * pOldSchema, const IVexSchema * pNewSchema, const vex::Vector_T<Pools_t> & dPools )
		: MatchesToNewSchema_c ( pOldSchema, pNewSchema ), m_dPools ( dPools )
	{
	}

protected:
	const uint32_t * GetMVAPool ( const CVexMatch * pMatch ) override { return Of ( pMatch ).m_pMva; }
	const uint8_t * GetStringPool ( const CVexMatch * pMatch ) override { return Of ( pMatch ).m_pStrings; }
	bool GetArenaProhibitFlag ( const CVexMatch * pMatch ) override { return Of ( pMatch ).m_bArenaProhibit; }

private:
	const vex::Vector_T<Pools_t> & m_dPools; ///< by the tags of matches

	const Pools_t & Of ( const CVexMatch * pMatch ) const { return m_dPools[pMatch->m_iTag]; }
};

/// Computes what only results need, for the matches of one segment.
class FinalCalc_c : public IVexMatchProcessor
{
public:
	FinalCalc_c ( const CVexQueryContext & tCtx, int iTag ) : m_tCtx ( tCtx ), m_iTag ( iTag ) {}
	void Process ( CVexMatch * pMatch ) override
	{
		if ( pMatch->m_iTag == m_iTag )
			m_tCtx.CalcFinal ( *pMatch );
	}

private:
	const CVexQueryContext & m_tCtx;
	const int m_iTag;
};
} // namespace

/// The search of one query over one snapshot.
class LiveSearch_c
{
public:
	LiveSearch_c ( const RtIndex_t & tIndex, const CVexQuery & tQuery, CVexQueryResult & tResult,
		VecTraits_T<IVexMatchSorter *> dSorters, const CVexMultiQueryArgs & tArgs )
		: m_tIndex ( tIndex ), m_tQuery ( tQuery ), m_tResult ( tResult ), m_dSorters ( dSorters ), m_tArgs ( tArgs ),
		  m_tGuard ( tIndex.GetReaderChunks () ), m_tCtx ( tQuery ),
		  m_iCutoff ( tQuery.m_iCutoff > 0 ? tQuery.m_iCutoff : -1 )
	{
		if ( tQuery.m_uMaxQueryMsec )
			m_iDeadline = vexMicroTimer () + int64_t ( tQuery.m_uMaxQueryMsec ) * 1000;
	}
	[[nodiscard]] bool Run ();

private:
	const RtIndex_t & m_tIndex;
	const CVexQuery & m_tQuery;
	CVexQueryResult & m_tResult;
	const VecTraits_T<IVexMatchSorter *> m_dSorters;
	const CVexMultiQueryArgs & m_tArgs;
	const VexChunkGuard_t m_tGuard;
	CVexQueryContext m_tCtx;
	int m_iCutoff;
	int64_t m_iDeadline = 0;
	const IVexSchema * m_pSchema = nullptr; ///< that of the sorter with the most columns
	vex::Vector_T<LiveMatchesToNewSchema_c::Pools_t> m_dPools;

	int64_t GetTotalDocs () const
	{
		return m_tArgs.m_iTotalDocs ? m_tArgs.m_iTotalDocs : m_tIndex.GetStats ().m_iTotalDocuments;
	}
	bool IsLate ();
	bool SearchChunks ();
	bool SetupContext ();
	bool CreateFilters ( bool bScan );
	void SetPools ( const RtSegmentView_t & tView );
	bool PushMatch ( CVexMatch & tMatch, IVexRanker * pRanker );
	void ScanSegments ();
	bool SearchText ();
	void SearchSegments ( IVexRanker & tRanker, RtQwordSetup_t & tSetup );
	void Finish ( IVexRanker * pRanker );
};

bool LiveSearch_c::IsLate ()
{
	if ( !m_iDeadline || vexMicroTimer () < m_iDeadline )
		return false;
	m_tResult.m_sWarning = "query time exceeded max_query_time";
	return true;
}

bool LiveSearch_c::SearchChunks ()
{
	KillListVector dKilled;
	for ( const KlistRefcounted_t * pList : m_tGuard.m_tChunkKills.GetLists () )
		if ( !pList->m_dIds.IsEmpty () )
			dKilled.Add ( pList->m_dIds );
	const int iSegments = int ( m_tGuard.m_dRamSegs.GetLength () );
	for ( int i = int ( m_tGuard.m_dDiskChunks.GetLength () ) - 1; i >= 0; i-- )
	{
		const CVexIndex & tChunk = *m_tGuard.m_dDiskChunks[i];
		CVexQueryResult tResult;
		tResult.m_pProfile = m_tResult.m_pProfile;
		CVexMultiQueryArgs tArgs ( dKilled, m_tArgs.m_iIndexWeight );
		tArgs.m_iTag = iSegments + 1 + i;
		tArgs.m_uPackedFactorFlags = m_tArgs.m_uPackedFactorFlags;
		tArgs.m_bLocalDF = m_tArgs.m_bLocalDF;
		tArgs.m_pLocalDocs = m_tArgs.m_pLocalDocs;
		tArgs.m_iTotalDocs = GetTotalDocs ();
		tArgs.m_bModifySorterSchemas = false; // the next chunk needs them as they are
		if ( !tChunk.MultiQuery ( &m_tQuery, &tResult, int ( m_dSorters.GetLength () ), m_dSorters.Begin (), tArgs ) )
			return vexFail ( m_tResult.m_sError, "%s", tResult.m_sError.scstr () );
		const bool bFirst = !m_tResult.m_hWordStats.GetLength ();
		for ( const auto & tWord : tResult.m_hWordStats )
			if ( bFirst || m_tResult.m_hWordStats.Exists ( tWord.m_tKey ) )
				m_tResult.AddStat ( tWord.m_tKey, tWord.m_tValue.m_iDocs, tWord.m_tValue.m_iHits );
		m_dPools[tArgs.m_iTag] = { tResult.m_pMva, tResult.m_pStrings, tResult.m_bArenaProhibit };
		m_tResult.m_iTotalMatches += tResult.m_iTotalMatches;
		m_tResult.m_tStats.Add ( tResult.m_tStats );
		m_tResult.m_iBadRows += tResult.m_iBadRows;
		if ( !tResult.m_sWarning.IsEmpty () )
			m_tResult.m_sWarning = tResult.m_sWarning;
		if ( tChunk.GetKillListSize () )
			dKilled.Add ( { tChunk.GetKillList (), tChunk.GetKillListSize () } );
		if ( i && IsLate () )
			break;
	}
	return true;
}

bool LiveSearch_c::SetupContext ()
{
	const IVexMatchSorter * pLargest = m_dSorters[0];
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		if ( pSorter->GetSchema ()->GetAttrsCount () > pLargest->GetSchema ()->GetAttrsCount () )
			pLargest = pSorter;
	m_pSchema = pLargest->GetSchema ();
	vex::Vector_T<const IVexSchema *> dOthers;
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		if ( pSorter != pLargest )
			dOthers.Add ( pSorter->GetSchema () );
	if ( !m_tCtx.SetupCalc ( &m_tResult, *m_pSchema, m_tIndex.GetInternalSchema (), nullptr, false, dOthers ) )
		return false;
	m_tCtx.m_uPackedFactorFlags = m_tArgs.m_uPackedFactorFlags;
	m_tCtx.m_pLocalDocs = m_tArgs.m_pLocalDocs;
	m_tCtx.m_iTotalDocs = GetTotalDocs ();
	m_tCtx.m_bSkipQCache = true; // the segments change all the time
	return true;
}

bool LiveSearch_c::CreateFilters ( bool bScan )
{
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &m_tQuery.m_dFilters;
	tFilters.m_pFilterTree = &m_tQuery.m_dFilterTree;
	tFilters.m_pSchema = m_pSchema;
	tFilters.m_bScan = bScan;
	m_tCtx.m_bLookupFilter = !m_tQuery.m_dFilters.IsEmpty () || !m_tCtx.m_dCalcFilter.IsEmpty ();
	m_tCtx.m_bLookupSort = true;
	return m_tCtx.CreateFilters ( tFilters, m_tResult.m_sError, m_tResult.m_sWarning );
}

void LiveSearch_c::SetPools ( const RtSegmentView_t & tView )
{
	m_tCtx.m_pIndexData = &tView;
	m_tCtx.SetStringPool ( tView.m_pRows->m_dStringPool.Begin () );
	m_tCtx.SetMVAPool ( tView.m_pRows->m_dMvaPool.Begin (), false );
	for ( IVexMatchSorter * pSorter : m_dSorters )
	{
		pSorter->SetStringPool ( tView.m_pRows->m_dStringPool.Begin () );
		pSorter->SetMVAPool ( tView.m_pRows->m_dMvaPool.Begin (), false );
	}
}

/// False when enough were found.
bool LiveSearch_c::PushMatch ( CVexMatch & tMatch, IVexRanker * pRanker )
{
	bool bNew = false;
	for ( IVexMatchSorter * pSorter : m_dSorters )
	{
		bNew |= pSorter->Push ( tMatch );
		if ( pRanker && m_tCtx.m_uPackedFactorFlags & 1 )
		{
			pRanker->ExtraData ( EXTRA_SET_MATCHPUSHED, reinterpret_cast<void **> ( &pSorter->m_iJustPushed ) );
			pRanker->ExtraData ( EXTRA_SET_MATCHPOPPED, reinterpret_cast<void **> ( &pSorter->m_dJustPopped ) );
		}
	}
	return !bNew || m_iCutoff < 0 || --m_iCutoff;
}

void LiveSearch_c::ScanSegments ()
{
	CVexMatch tMatch;
	tMatch.Reset ( m_pSchema->GetDynamicSize () );
	const bool bRandomize = m_dSorters[0]->m_bRandomize;
	for ( int iSegment = 0; iSegment < m_tGuard.m_dRamSegs.GetLength (); iSegment++ )
	{
		const RtSegmentView_t & tView = m_tGuard.m_dRamSegs[iSegment];
		SetPools ( tView );
		RtRowIterator_t tRows ( *tView.m_pRows, tView.m_pKilledIds->m_dIds );
		while ( const uint32_t * pRow = tRows.GetNextAliveRow () )
		{
			m_tResult.m_tStats.m_iFetchedDocs++;
			tMatch.m_uDocID = vexRowDocid ( pRow );
			m_tCtx.AttachRow ( tMatch, pRow );
			tMatch.m_iWeight = m_tArgs.m_iIndexWeight;
			m_tCtx.CalcFilter ( tMatch );
			bool bMore = true;
			if ( !m_tCtx.m_pFilter || m_tCtx.m_pFilter->Eval ( tMatch ) )
			{
				if ( bRandomize )
					tMatch.m_iWeight = int ( ( vexRand () & 0xFFFF ) * uint32_t ( m_tArgs.m_iIndexWeight ) );
				m_tCtx.CalcSort ( tMatch );
				tMatch.m_iTag = iSegment + 1;
				bMore = PushMatch ( tMatch, nullptr );
				m_tCtx.FreeDataSort ( tMatch );
			}
			m_tCtx.FreeDataFilter ( tMatch );
			if ( !bMore )
				return;
		}
		if ( IsLate () )
			return;
	}
}

bool LiveSearch_c::SearchText ()
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	const CVexSchema & tSchema = m_tIndex.GetInternalSchema ();
	CVexRefcountedPtr<IVexTokenizer> dTokenizers[2];
	for ( bool bJson : { false, true } )
	{
		dTokenizers[bJson] = m_tIndex.GetTokenizer ()->Clone ( VEX_CLONE_QUERY );
		vexSetupQueryTokenizer (
			dTokenizers[bJson].Ptr (), m_tIndex.IsStarDict (), tSettings.m_bIndexExactWords, bJson );
	}
	const CVexRefcountedPtr<CVexDict> pDict = m_tIndex.GetQueryDict ( dTokenizers[0].Ptr (), true );

	m_tCtx.BindWeights ( &m_tQuery, tSchema, m_tResult.m_sWarning );
	vex::Vector_T<uint8_t> dFiltered;
	const char * sText = vexFilterQueryText ( m_tIndex.GetFieldFilter (), m_tQuery.m_sQuery.cstr (), dFiltered );
	std::unique_ptr<QueryParser_i> pOwnParser;
	const QueryParser_i * pParser = m_tQuery.m_pQueryParser;
	if ( !pParser )
	{
		pOwnParser.reset ( vexCreatePlainQueryParser () );
		pParser = pOwnParser.get ();
	}
	XQQuery_t tParsed;
	if ( !pParser->ParseQuery ( tParsed, sText, &m_tQuery, dTokenizers[0].Ptr (), dTokenizers[1].Ptr (), &tSchema,
			 pDict.Ptr (), tSettings ) )
		return vexFail ( m_tResult.m_sError, "%s", tParsed.m_sParseError.scstr () );
	if ( !tParsed.m_sParseWarning.IsEmpty () )
		m_tResult.m_sWarning = tParsed.m_sParseWarning;
	if ( pParser->IsFullscan ( tParsed ) )
	{
		if ( !CreateFilters ( true ) )
			return false;
		ScanSegments ();
		Finish ( nullptr );
		return true;
	}

	// the rewrites walk the tree recursively, so a deep one must not get that far
	if ( !vexCheckQueryHeight ( tParsed.m_pRoot, m_tResult.m_sError ) )
		return false;
	vexTransformExtendedQuery ( &tParsed.m_pRoot, tSettings, m_tQuery.m_bSimplify, &m_tIndex );
	if ( const int iFlags =
			 ExpandKeywords ( m_tIndex.m_iExpandKeywords, QueryOption_e ( m_tQuery.m_iExpandKeywords ), tSettings ) )
		tParsed.m_pRoot = vexQueryExpandKeywords ( tParsed.m_pRoot, tSettings, iFlags );
	if ( tSettings.m_uLemmatizeAllMask )
		TransformAotFilter ( tParsed.m_pRoot, *pDict, tSettings );
	CVexScopedPayload dPayloads;
	if ( m_tIndex.IsWordDict () && m_tIndex.IsStarDict () )
	{
		ExpansionContext_t tContext = m_tIndex.MakeExpansionContext ( m_tGuard );
		tContext.m_pResult = &m_tResult;
		tContext.m_pPayloads = &dPayloads;
		tContext.m_bAllowPayload = !( m_tQuery.m_uDebugFlags & 1 );
		tParsed.m_pRoot = vexExpandXQNode ( tParsed.m_pRoot, tContext );
		if ( !vexCheckQueryHeight ( tParsed.m_pRoot, m_tResult.m_sError ) )
			return false;
	}
	tParsed.m_bKeepZoneSpans = m_tQuery.m_bZSlist;

	RtQwordSetup_t tSetup ( m_tGuard, m_tIndex.GetSegmentFormat () );
	tSetup.m_pDict = pDict;
	tSetup.m_pIndex = &m_tIndex;
	tSetup.m_eDocinfo = VEX_DOCINFO_EXTERN;
	tSetup.m_iDynamicRowitems = m_pSchema->GetDynamicSize ();
	tSetup.m_iMaxTimer = m_iDeadline;
	tSetup.m_pWarning = &m_tResult.m_sWarning;
	tSetup.m_pCtx = &m_tCtx;
	tSetup.m_pStats = &m_tResult.m_tStats;
	const std::unique_ptr<IVexRanker> pRanker (
		vexCreateRanker ( tParsed, &m_tQuery, &m_tResult, tSetup, m_tCtx, *m_pSchema ) );
	if ( !pRanker )
		return false;
	m_tCtx.SetupExtraData ( pRanker.get (), m_dSorters.GetLength () == 1 ? m_dSorters[0] : nullptr );
	int iCapacity = 0;
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		iCapacity += pSorter->m_iMatchCapacity;
	pRanker->ExtraData ( EXTRA_SET_MAXMATCHES, reinterpret_cast<void **> ( &iCapacity ) );
	int64_t iPoolSize = 0;
	if ( pRanker->ExtraData ( EXTRA_GET_POOL_SIZE, reinterpret_cast<void **> ( &iPoolSize ) ) && iPoolSize > INT_MAX )
		return vexFail (
			m_tResult.m_sError, "ranking factors pool too big (%d Mb), reduce max_matches", int ( iPoolSize >> 20 ) );
	if ( !CreateFilters ( false ) )
		return false;
	SearchSegments ( *pRanker, tSetup );
	Finish ( pRanker.get () );
	return true;
}

void LiveSearch_c::SearchSegments ( IVexRanker & tRanker, RtQwordSetup_t & tSetup )
{
	const bool bRandomize = m_dSorters[0]->m_bRandomize;
	for ( int iSegment = 0; iSegment < m_tGuard.m_dRamSegs.GetLength (); iSegment++ )
	{
		const RtSegmentView_t & tView = m_tGuard.m_dRamSegs[iSegment];
		SetPools ( tView );
		tSetup.m_iSegment = iSegment;
		tRanker.Reset ( tSetup );
		ExprMvaPool_t tMva{ tView.m_pRows->m_dMvaPool.Begin (), 0, false };
		tRanker.ExtraData ( EXTRA_SET_MVAPOOL, reinterpret_cast<void **> ( &tMva ) );
		tRanker.ExtraData ( EXTRA_SET_STRINGPOOL,
			reinterpret_cast<void **> ( const_cast<uint8_t *> ( tView.m_pRows->m_dStringPool.Begin () ) ) );

		CVexMatch * pMatches = tRanker.GetMatchesBuffer ();
		while ( const int iMatches = tRanker.GetMatches () )
			for ( CVexMatch * pMatch = pMatches; pMatch < pMatches + iMatches; pMatch++ )
			{
				const uint32_t * pRow = tView.m_pRows->FindRow ( pMatch->m_uDocID );
				if ( !pRow )
				{
					m_tCtx.m_iBadRows++;
					continue;
				}
				m_tCtx.AttachRow ( *pMatch, pRow );
				pMatch->m_iWeight = int ( ( bRandomize ? vexRand () & 0xFFFF : uint32_t ( pMatch->m_iWeight ) ) *
										  uint32_t ( m_tArgs.m_iIndexWeight ) );
				m_tCtx.CalcSort ( *pMatch );
				bool bMore = true;
				if ( !m_tCtx.m_pWeightFilter || m_tCtx.m_pWeightFilter->Eval ( *pMatch ) )
				{
					pMatch->m_iTag = iSegment + 1;
					bMore = PushMatch ( *pMatch, &tRanker );
				}
				m_tCtx.FreeDataFilter ( *pMatch );
				m_tCtx.FreeDataSort ( *pMatch );
				if ( !bMore )
				{
					while ( ++pMatch < pMatches + iMatches )
						m_tCtx.FreeDataFilter ( *pMatch );
					return;
				}
			}
	}
}

/// Computes the last columns, which may need the ranker, and makes the matches stand without the index.
void LiveSearch_c::Finish ( IVexRanker * pRanker )
{
	if ( !m_tCtx.m_dCalcFinal.IsEmpty () )
		for ( int iSegment = 0; iSegment < m_tGuard.m_dRamSegs.GetLength (); iSegment++ )
		{
			SetPools ( m_tGuard.m_dRamSegs[iSegment] );
			FinalCalc_c tCalc ( m_tCtx, iSegment + 1 );
			for ( IVexMatchSorter * pSorter : m_dSorters )
				pSorter->Finalize ( tCalc, false );
		}
	if ( pRanker )
		pRanker->FinalizeCache ( *m_pSchema );
	for ( IVexMatchSorter * pSorter : m_dSorters )
	{
		const IVexSchema * pOldSchema = pSorter->GetSchema ();
		CVexSchema * pNewSchema = vexCreateStandaloneSchema ( *pOldSchema );
		LiveMatchesToNewSchema_c tConversion ( pOldSchema, pNewSchema, m_dPools );
		pSorter->Finalize ( tConversion, false );
		pSorter->SetSchema ( pNewSchema, true );
		delete pOldSchema;
	}
	m_tResult.m_iBadRows += m_tCtx.m_iBadRows;
}

bool LiveSearch_c::Run ()
{
	m_dPools.Resize ( 1 + m_tGuard.m_dRamSegs.GetLength () + m_tGuard.m_dDiskChunks.GetLength () );
	m_dPools.Fill ( { nullptr, nullptr, false } );
	for ( int i = 0; i < m_tGuard.m_dRamSegs.GetLength (); i++ )
	{
		const RtRows_t & tRows = *m_tGuard.m_dRamSegs[i].m_pRows;
		m_dPools[i + 1] = { tRows.m_dMvaPool.Begin (), tRows.m_dStringPool.Begin (), false };
	}
	if ( !SearchChunks () || !SetupContext () )
		return false;
	if ( !m_tCtx.SetupOverrides ( &m_tQuery, &m_tResult, m_tIndex.GetInternalSchema (), *m_pSchema ) )
		return false;
	if ( !m_tGuard.m_dRamSegs.IsEmpty () && !m_tQuery.m_sQuery.IsEmpty () )
		return SearchText ();
	if ( !m_tGuard.m_dRamSegs.IsEmpty () )
	{
		if ( !CreateFilters ( true ) )
			return false;
		ScanSegments ();
	}
	Finish ( nullptr );
	return true;
}

bool RtIndex_t::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	vex::Vector_T<IVexMatchSorter *> dSorters;
	for ( int i = 0; i < iSorters; i++ )
		if ( ppSorters[i] )
			dSorters.Add ( ppSorters[i] );
	pResult->m_iQueryTime = 0;
	if ( dSorters.IsEmpty () )
		return false;
	const int64_t tmStart = vexMicroTimer ();
	const bool bDone = LiveSearch_c ( *this, *pQuery, *pResult, dSorters, tArgs ).Run ();
	pResult->m_iQueryTime = int ( ( vexMicroTimer () - tmStart ) / 1000 );
	return bDone;
}

bool RtIndex_t::MultiQueryEx ( int iQueries, const CVexQuery * pQueries, CVexQueryResult ** ppResults,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	bool bAny = false;
	for ( int i = 0; i < iQueries; i++ )
	{
		const bool bFound = MultiQuery ( pQueries + i, ppResults[i], 1, ppSorters + i, tArgs );
		if ( !bFound )
			ppResults[i]->m_iMultiplier = -1;
		bAny |= bFound;
	}
	return bAny;
}

bool RtIndex_t::EarlyReject ( CVexQueryContext * pCtx, CVexMatch & tMatch ) const
{
	if ( pCtx->m_bLookupFilter || pCtx->m_bLookupSort )
	{
		const uint32_t * pRow =
			static_cast<const RtSegmentView_t *> ( pCtx->m_pIndexData )->m_pRows->FindRow ( tMatch.m_uDocID );
		if ( !pRow )
		{
			pCtx->m_iBadRows++;
			return true;
		}
		pCtx->AttachRow ( tMatch, pRow );
	}
	pCtx->CalcFilter ( tMatch );
	if ( !pCtx->m_pFilter || pCtx->m_pFilter->Eval ( tMatch ) )
		return false;
	pCtx->FreeDataFilter ( tMatch );
	return true;
}
