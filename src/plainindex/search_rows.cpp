// Searches without words: every row of attributes is looked at, but for blocks that cannot match.

#include "plainindex/plain_index.h"

#include "base/random.h"
#include "index/query.h"
#include "match/search_limits.h"
#include "plainindex/finish_matches.h"
#include "plainindex/minmax_index.h"
#include "query/filter_factory.h"
#include "query/query_context.h"

namespace
{
/// One scan: a work match that visits the rows, and where it is pushed.
class RowScan_c
{
public:
	// The random flag is read from the first sorter alone, so dSorters must not be empty.
	RowScan_c ( const CVexIndex_VLN & tIndex, const CVexQuery & tQuery, CVexQueryContext & tCtx,
		SearchLimits_c & tLimits, VecTraits_T<IVexMatchSorter *> dSorters, int iIndexWeight, int iTag )
		: m_tIndex ( tIndex ), m_tQuery ( tQuery ), m_tCtx ( tCtx ), m_tLimits ( tLimits ), m_dSorters ( dSorters ),
		  m_iIndexWeight ( iIndexWeight ), m_bRandomize ( dSorters[0]->m_bRandomize )
	{
		// One match serves the whole group of sorters, so its dynamic part must be as large as the
		// largest of their schemas needs.
		int iDynamic = 0;
		for ( const IVexMatchSorter * pSorter : dSorters )
			iDynamic = std::max ( iDynamic, pSorter->GetSchema ()->GetDynamicSize () );
		m_tMatch.Reset ( iDynamic );
		// No words are ranked here: unless weights are drawn at random, a row weighs what its
		// index weighs. Weight and tag are set once because the same match is refilled row after
		// row.
		m_tMatch.m_iWeight = iIndexWeight;
		m_tMatch.m_iTag = iTag;
	}

	/// Each value is looked up, also a repeated one.
	void ScanIds ( VecTraits_T<const int64_t> dIds )
	{
		for ( int64_t iId : dIds )
		{
			// Counted before the lookup, so an id without a row counts as read too: the ids 5, 7
			// and 999 in an index of 300 rows give two matches and a count of three.
			m_tLimits.CountRows ( 1 );
			const uint32_t * pRow = m_tIndex.FindDocinfo ( uint64_t ( iId ) );
			if ( !pRow )
				continue;
			m_tMatch.m_uDocID = uint64_t ( iId );
			m_tIndex.CopyDocinfo ( m_tCtx, m_tMatch, pRow );
			// The filter itself is not evaluated on this path. OnlyIds has made sure that the list
			// of ids is the sole condition, and finding the row answers it.
			m_tCtx.CalcFilter ( m_tMatch );
			PushComputed ();
		}
	}

	/// False when the scan is over.
	bool ScanBlock ( int64_t iFirst, int64_t iLast )
	{
		if ( m_bPlain )
		{
			// m_bPlain requires a query with neither cutoff nor time limit, so this path reports
			// that the scan goes on without asking for either.
			ScanPlain ( iFirst, iLast );
			return true;
		}
		const bool bReverse = m_tQuery.m_bReverseScan;
		bool bAccepted = false;
		// Both ends are inclusive. For rows 256 to 299 a reverse scan reads 299 first and 256
		// last.
		for ( int64_t i = 0; i <= iLast - iFirst; i++ )
		{
			const uint32_t * pRow = m_tIndex.GetRow ( bReverse ? iLast - i : iFirst + i );
			// Rows are counted one by one because the loop may be left early: a cutoff of 2
			// reached on the first two rows leaves a count of 2, not that of the block.
			m_tLimits.CountRows ( 1 );
			m_tMatch.m_uDocID = vexRowDocid ( pRow );
			m_tIndex.CopyDocinfo ( m_tCtx, m_tMatch, pRow );
			// Comes before Eval, since a condition may be on a computed value.
			m_tCtx.CalcFilter ( m_tMatch );
			if ( m_tCtx.m_pFilter && !m_tCtx.m_pFilter->Eval ( m_tMatch ) )
			{
				// A rejected row does not reach PushComputed, so what CalcFilter made for it has
				// to be freed here.
				m_tCtx.FreeDataFilter ( m_tMatch );
				continue;
			}
			bAccepted = true;
			if ( PushComputed () && !m_tLimits.CountMatch () )
				return false;
		}
		// a look at the clock costs more than most rows
		return !bAccepted || !m_tLimits.MustStop ();
	}

private:
	// m_bPlain below is initialized from m_tCtx and m_tQuery, and members are initialized in the
	// order of their declaration, so both must stay above it.
	const CVexIndex_VLN & m_tIndex;
	const CVexQuery & m_tQuery;
	CVexQueryContext & m_tCtx;
	SearchLimits_c & m_tLimits;
	const VecTraits_T<IVexMatchSorter *> m_dSorters;
	const int m_iIndexWeight;
	const bool m_bRandomize;
	CVexMatch m_tMatch;
	/// Nothing to do for a row but to filter and push it.
	const bool m_bPlain = m_tCtx.m_pFilter && !m_tCtx.m_pOverrides && !m_tQuery.m_iCutoff &&
						  !m_tQuery.m_uMaxQueryMsec && m_tCtx.m_dCalcFilter.IsEmpty () && m_tCtx.m_dCalcSort.IsEmpty ();

	void DrawWeight ()
	{
		// Multiplied as unsigned: 65535 times an index weight of 40000 is 2621400000, which an int
		// cannot hold, and signed overflow would be undefined.
		if ( m_bRandomize )
			m_tMatch.m_iWeight = int ( ( vexRand () & 0xFFFF ) * uint32_t ( m_iIndexWeight ) );
	}

	/// True when the match is new to a sorter. Frees what was computed for it.
	bool PushComputed ()
	{
		// Drawn first, so that the expressions of CalcSort and the sorters see the same weight.
		DrawWeight ();
		m_tCtx.CalcSort ( m_tMatch );
		bool bNew = false;
		// The results are joined with |= and not with ||, which would keep the match from the
		// remaining sorters once one had taken it as new.
		for ( IVexMatchSorter * pSorter : m_dSorters )
			bNew |= pSorter->Push ( m_tMatch );
		// Must wait until the last sorter has had the match, as they all read the same computed
		// data.
		m_tCtx.FreeDataFilter ( m_tMatch );
		m_tCtx.FreeDataSort ( m_tMatch );
		return bNew;
	}

	// The short way for m_bPlain. It relies on a filter being present and on there being no
	// overrides and no expressions, and neither copies rows nor frees anything.
	void ScanPlain ( int64_t iFirst, int64_t iLast )
	{
		const IVexFilter & tFilter = *m_tCtx.m_pFilter;
		// Nothing leaves the loop early, so the block can be counted at once.
		m_tLimits.CountRows ( iLast - iFirst + 1 );
		// A row is a document id of two 32-bit items, then the attributes. With 3 items of
		// attributes the next row begins 5 items further on.
		const int64_t iStride = m_tIndex.GetMatchSchema ().GetRowSize () + 2;
		const int64_t iStep = m_tQuery.m_bReverseScan ? -iStride : iStride;
		const uint32_t * pRow = m_tIndex.GetRow ( m_tQuery.m_bReverseScan ? iLast : iFirst );
		// i just counts the rows; the direction lies in the sign of iStep.
		for ( int64_t i = iFirst; i <= iLast; i++, pRow += iStep )
		{
			m_tMatch.m_uDocID = vexRowDocid ( pRow );
			// Points into the stored row instead of copying it, which will do as no override has
			// to change a value.
			m_tMatch.m_pStatic = pRow + 2;
			if ( !tFilter.Eval ( m_tMatch ) )
				continue;
			DrawWeight ();
			for ( IVexMatchSorter * pSorter : m_dSorters )
				pSorter->Push ( m_tMatch );
		}
	}
};

/// The ids asked for, when the query has no other condition.
const CVexFilterSettings * OnlyIds ( const CVexQuery & tQuery, const CVexMultiQueryArgs & tArgs )
{
	// A kill list or a filter tree has to be evaluated per row, which ScanIds does not do, so such
	// queries take the ordinary scan.
	if ( tQuery.m_dFilters.GetLength () != 1 || !tArgs.m_dKillList.IsEmpty () || !tQuery.m_dFilterTree.IsEmpty () )
		return nullptr;
	const CVexFilterSettings & tFilter = tQuery.m_dFilters[0];
	return tFilter.m_eType == FILTER_INTVALUES && !tFilter.m_bExclude && tFilter.m_sAttrName == "@id" ? &tFilter
																									  : nullptr;
}
} // namespace

// Used by scans and by text searches. Kill lists go in along with the conditions of the query. The
// pools are passed as bare pointers into the index, which must outlive the filters. On failure the
// message is in the result.
bool CVexIndex_VLN::CreateFilters ( const CVexQuery & tQuery, const CVexMultiQueryArgs & tArgs,
	const IVexSchema & tSchema, bool bScan, CVexQueryContext & tCtx, CVexQueryResult & tResult ) const
{
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &tQuery.m_dFilters;
	tFilters.m_pFilterTree = &tQuery.m_dFilterTree;
	tFilters.m_pKillList = &tArgs.m_dKillList;
	tFilters.m_pSchema = &tSchema;
	tFilters.m_pMvaPool = m_tMva.Begin ();
	tFilters.m_pStrings = m_tString.Begin ();
	tFilters.m_eCollation = tQuery.m_eCollation;
	tFilters.m_bScan = bScan;
	tFilters.m_bArenaProhibit = m_bArenaProhibit;
	return tCtx.CreateFilters ( tFilters, tResult.m_sError, tResult.m_sWarning );
}

// Hands out pointers into the index and no copies, so the index must stay loaded for as long as
// the matches of the result are read.
void CVexIndex_VLN::KeepPools ( CVexQueryResult & tResult ) const
{
	tResult.m_pMva = m_tMva.Begin ();
	tResult.m_pStrings = m_tString.Begin ();
	tResult.m_bArenaProhibit = m_bArenaProhibit;
}

// True means that the rows have to be looked at, and so is also the answer where no minimum and
// maximum are known. The number m_iMinMaxBlocks is valid: it stands for the index as a whole.
bool CVexIndex_VLN::CanMatchBlock ( const IVexFilter & tFilter, int64_t iBlock ) const
{
	if ( iBlock < 0 || iBlock > m_iMinMaxBlocks || !m_pMinMax )
		return true;
	const int64_t iStride = m_tSchema.GetRowSize () + 2;
	// A block has a row of minimums, then one of maximums. With a stride of 5, those of block 3
	// begin at items 30 and 35.
	const uint32_t * pMin = m_pMinMax + iBlock * 2 * iStride;
	return tFilter.EvalBlock ( pMin, pMin + iStride );
}

bool CVexIndex_VLN::MultiScan ( const CVexQuery & tQuery, CVexQueryResult & tResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	if ( !m_bPassedAlloc )
		return vexFail ( tResult.m_sError, "index not preread" );
	if ( m_tSettings.m_eDocinfo != VEX_DOCINFO_EXTERN || !m_tSchema.GetAttrsCount () )
		return vexFail ( tResult.m_sError, "fullscan requires extern docinfo" );
	SearchLimits_c tOwnLimits ( tQuery );
	// Limits passed in by the caller are shared with its other searches; without them the query
	// has its own.
	SearchLimits_c & tLimits = tArgs.m_pLimits ? *tArgs.m_pLimits : tOwnLimits;
	tResult.m_bHasPrediction |= tLimits.IsPredicted ();
	if ( tArgs.m_uPackedFactorFlags & 1 )
		tResult.m_sWarning = "packedfactors() will not work with a fullscan; you need to specify a query";
	if ( m_bIsEmpty || !m_tRows.GetRows () || m_tAttr.IsEmpty () )
		return true;

	const int64_t iStart = vexMicroTimer ();
	// Adds to the time already in the result, in whole milliseconds: 2999 microseconds add 2.
	auto fnAddTime = [&] { tResult.m_iQueryTime += int ( ( vexMicroTimer () - iStart ) / 1000 ); };
	ScopedThreadPriority_c tPriority ( tQuery.m_bLowPriority );

	// The context is set up for the schema with the most attributes, the first one if several are
	// equal. The others are passed along as dOtherSchemas.
	int iLargest = 0;
	for ( int i = 1; i < iSorters; i++ )
		if ( ppSorters[i]->GetSchema ()->GetAttrsCount () > ppSorters[iLargest]->GetSchema ()->GetAttrsCount () )
			iLargest = i;
	const IVexSchema & tSchema = *ppSorters[iLargest]->GetSchema ();
	vex::Vector_T<const IVexSchema *> dOtherSchemas;
	SorterSchemas ( ppSorters, iSorters, iLargest, dOtherSchemas );

	CVexQueryContext tCtx ( tQuery );
	if ( !tCtx.SetupCalc ( &tResult, tSchema, m_tSchema, m_tMva.Begin (), m_bArenaProhibit, dOtherSchemas ) )
		return false;
	tCtx.SetStringPool ( m_tString.Begin () );
	if ( !CreateFilters ( tQuery, tArgs, tSchema, true, tCtx, tResult ) )
		return false;
	// Asks about the index as a whole first. A filter on 400 to 500 where the values end at 300 is
	// answered without reading a row.
	if ( tCtx.m_pFilter && !CanMatchBlock ( *tCtx.m_pFilter, m_iMinMaxBlocks ) )
	{
		fnAddTime ();
		return true;
	}
	tCtx.m_bLookupFilter = false;
	tCtx.m_bLookupSort = true;
	for ( int i = 0; i < iSorters; i++ )
	{
		ppSorters[i]->SetMVAPool ( m_tMva.Begin (), m_bArenaProhibit );
		ppSorters[i]->SetStringPool ( m_tString.Begin () );
	}
	if ( !tCtx.SetupOverrides ( &tQuery, &tResult, m_tSchema, tSchema ) )
		return false;

	CVexQueryProfile * pProfile = tResult.m_pProfile;
	if ( pProfile )
		pProfile->Switch ( VEX_QSTATE_FULLSCAN );
	// Must come after the filters and overrides are set up, because the scan decides in its
	// constructor whether it is plain. While final expressions are outstanding the matches carry
	// the tag -1, and tFinal is given the real one.
	RowScan_c tScan ( *this, tQuery, tCtx, tLimits, { ppSorters, iSorters }, tArgs.m_iIndexWeight,
		tCtx.m_dCalcFinal.IsEmpty () ? tArgs.m_iTag : -1 );
	if ( const CVexFilterSettings * pIds = OnlyIds ( tQuery, tArgs ) )
		tScan.ScanIds ( pIds->GetValues () );
	else
	{
		const int64_t iRows = m_tRows.GetRows ();
		// Rounded up, so that a last block that is not full counts: 300 rows in blocks of 128 make
		// 3, the last with rows 256 to 299.
		const int64_t iBlocks = ( iRows + VEX_MINMAX_BLOCK - 1 ) / VEX_MINMAX_BLOCK;
		for ( int64_t i = 0; i < iBlocks; i++ )
		{
			// A reverse scan takes the blocks from the end, and ScanBlock does the same with the
			// rows in them.
			const int64_t iBlock = tQuery.m_bReverseScan ? iBlocks - 1 - i : i;
			// the last pair is that of the whole index
			if ( tCtx.m_pFilter && iBlock < m_iMinMaxBlocks && !CanMatchBlock ( *tCtx.m_pFilter, iBlock ) )
				continue;
			const int64_t iFirst = iBlock * VEX_MINMAX_BLOCK;
			if ( !tScan.ScanBlock ( iFirst, std::min ( iFirst + VEX_MINMAX_BLOCK, iRows ) - 1 ) )
				break;
		}
	}

	if ( pProfile )
		pProfile->Switch ( VEX_QSTATE_FINALIZE );
	if ( !tCtx.m_dCalcFinal.IsEmpty () )
	{
		VexFinalMatchCalc_t tFinal ( nullptr, tCtx, tArgs.m_iTag );
		for ( int i = 0; i < iSorters; i++ )
			ppSorters[i]->Finalize ( tFinal, false );
	}
	// Comes after Finalize, whose expressions were set up for the schemas as they were until now.
	if ( tArgs.m_bModifySorterSchemas )
	{
		if ( pProfile )
			pProfile->Switch ( VEX_QSTATE_STANDALONE );
		MakeSortersStandalone ( ppSorters, iSorters, m_tMva.Begin (), m_tString.Begin (), m_bArenaProhibit );
	}
	KeepPools ( tResult );
	tResult.m_iBadRows += tCtx.m_iBadRows;
	// Shared limits are left to the caller to report; reported here, they would be counted once
	// per search.
	if ( !tArgs.m_pLimits )
		tLimits.Report ( tResult );
	fnAddTime ();
	return true;
}
