/*
 * Prepares what a query computes for each match and carries it out. SetupCalc sorts the computed
 * columns by stage, and CreateFilters and SetupOverrides add the conditions and replaced values;
 * pools must be set before expressions or filters read texts or lists. For each candidate
 * EarlyReject then brings in the attributes, computes the filter columns and asks the filter.
 * Values behind pointers belong to the match until FreeData releases them. Expressions learn of
 * pools, ranker and sorter through commands that go to the columns of all three stages.
 */
#include "query/query_context.h"

#include "base/string_builder.h"
#include "index/index.h"
#include "index/match_sorter.h"
#include "index/packed_attrs.h"
#include "index/schema.h"
#include "query/filter_factory.h"

#include <algorithm>

// Weights given by name take precedence: if there are any, those given by position are ignored.
// Fields that neither names start with 1. An unknown name only leads to a warning, and so does a
// field at or beyond VEX_MAX_FIELDS, which has no place in the array.
void CVexQueryContext::BindWeights ( const CVexQuery * pQuery, const CVexSchema & tSchema, CVexString & sWarning )
{
	m_iWeights = std::min ( tSchema.GetFieldsCount (), VEX_MAX_FIELDS );
	std::fill_n ( m_dWeights, VEX_MAX_FIELDS, 1 );
	if ( pQuery->m_dFieldWeights.IsEmpty () )
	{
		for ( int i = 0; i < std::min<int64_t> ( m_iWeights, pQuery->m_dWeights.GetLength () ); i++ )
			m_dWeights[i] = int ( pQuery->m_dWeights[i] );
		return;
	}
	StringBuilder_c sUnknown ( " " );
	for ( const CVexNamedInt & tWeight : pQuery->m_dFieldWeights )
	{
		const int iField = tSchema.GetFieldIndex ( tWeight.m_sName.scstr () );
		if ( iField >= 0 && iField < VEX_MAX_FIELDS )
			m_dWeights[iField] = tWeight.m_iValue;
		else
			sUnknown << tWeight.m_sName;
	}
	if ( !sUnknown.IsEmpty () )
		sWarning = vexFormat ( "Fields specified in field_weights option not found: [%s]", sUnknown.cstr () );
}

// Gives the bits that SetAttr stores. Results of 32 bits are widened without their sign, so an
// IntEval of -1 becomes 4294967295. Floats keep their bit pattern: 1.0 is stored as 0x3F800000.
// For packed data the word is an address, which FreeData later releases.
static uint64_t Evaluate ( const CVexQueryContext::CalcItem_t & tItem, const CVexMatch & tMatch )
{
	const IVexExpr & tExpr = *tItem.m_pExpr;
	switch ( tItem.m_eType )
	{
	case VEX_ATTR_INTEGER:
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET: return uint32_t ( tExpr.IntEval ( tMatch ) );
	case VEX_ATTR_BIGINT:
	case VEX_ATTR_JSON_FIELD: return uint64_t ( tExpr.Int64Eval ( tMatch ) );
	case VEX_ATTR_STRINGPTR: return reinterpret_cast<uint64_t> ( tExpr.StringEvalPacked ( tMatch ) );
	case VEX_ATTR_FACTORS:
	case VEX_ATTR_FACTORS_JSON: return reinterpret_cast<uint64_t> ( tExpr.FactorEvalPacked ( tMatch ) );
	default: return std::bit_cast<uint32_t> ( tExpr.Eval ( tMatch ) );
	}
}

// Each value is stored before the next one is computed, so an expression may read columns that
// stand before its own in the list. SetupCalc keeps the order of the schema for this; sorting the
// items otherwise could let them read stale values.
void CVexQueryContext::Calc ( CVexMatch & tMatch, const vex::Vector_T<CalcItem_t> & dItems )
{
	for ( const CalcItem_t & tItem : dItems )
		tMatch.SetAttr ( tItem.m_tLoc, Evaluate ( tItem, tMatch ) );
}

// Must get the same items that Calc has filled in, as any word of a pointer type is taken for an
// address. It is set to 0 afterwards, so that the match does not keep the address of freed memory.
void CVexQueryContext::FreeData ( CVexMatch & tMatch, const vex::Vector_T<CalcItem_t> & dItems )
{
	if ( !tMatch.m_pDynamic )
		return;
	for ( const CalcItem_t & tItem : dItems )
	{
		if ( !vexIsDataPtrAttr ( tItem.m_eType ) )
			continue;
		vexDeallocatePacked ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tItem.m_tLoc ) ) );
		tMatch.SetAttr ( tItem.m_tLoc, 0 );
	}
}

bool CVexQueryContext::SetupCalc ( CVexQueryResult * pResult, const IVexSchema & tInSchema, const CVexSchema & tSchema )
{
	m_dCalcFilter.Resize ( 0 );
	m_dCalcSort.Resize ( 0 );
	m_dCalcFinal.Resize ( 0 );
	m_bMakesTexts = false;
	// The incoming schema may have more columns than that of the index, but not fewer.
	if ( tInSchema.GetAttrsCount () < tSchema.GetAttrsCount () )
		return vexFail ( pResult->m_sError, "INTERNAL ERROR: incoming-schema mismatch (incount=%d, mycount=%d)",
			tInSchema.GetAttrsCount (), tSchema.GetAttrsCount () );

	for ( int i = 0; i < tInSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tCol = tInSchema.GetAttr ( i );
		vex::Vector_T<CalcItem_t> * pItems = nullptr;
		switch ( tCol.m_eStage )
		{
		// Columns of these stages are not computed by this context's lists, so they need no
		// expression.
		case VEX_EVAL_STATIC:
		case VEX_EVAL_OVERRIDE:
		case VEX_EVAL_SORTER:
		case VEX_EVAL_POSTLIMIT: continue;
		case VEX_EVAL_PREFILTER: pItems = &m_dCalcFilter; break;
		case VEX_EVAL_PRESORT: pItems = &m_dCalcSort; break;
		case VEX_EVAL_FINAL: pItems = &m_dCalcFinal; break;
		default: return vexFail ( pResult->m_sError, "INTERNAL ERROR: unhandled eval stage=%d", int ( tCol.m_eStage ) );
		}
		if ( !tCol.m_pExpr )
			return vexFail ( pResult->m_sError,
				"INTERNAL ERROR: incoming-schema expression missing evaluator (stage=%d, in=%s)", int ( tCol.m_eStage ),
				tCol.m_sName.scstr () );
		// Final columns don't count here: only data made before sorting sets the mark.
		m_bMakesTexts |= pItems != &m_dCalcFinal && tCol.IsDataPtr ();
		// The hash is what lets KnownValues_c replace an expression by a value of another context.
		// Data behind a pointer must not be shared in this way, or two matches would release the
		// same memory.
		const bool bShared = !tCol.m_bAggregates && !tCol.IsDataPtr ();
		pItems->Add ( { tCol.m_tLocator, tCol.m_eAttrType, tCol.m_pExpr, bShared ? tCol.m_uExprHash : 0 } );
	}
	return true;
}

// Does nothing without conditions and kill lists. Otherwise the results are moved out of tCtx,
// which therefore serves a single call. It has to run after SetupCalc, which would empty the lists
// that are rearranged here.
bool CVexQueryContext::CreateFilters ( CreateFilterContext_t & tCtx, CVexString & sError, CVexString & sWarning )
{
	const bool bFilters = tCtx.m_pFilters && !tCtx.m_pFilters->IsEmpty ();
	const bool bKillLists = tCtx.m_pKillList && !tCtx.m_pKillList->IsEmpty ();
	if ( !bFilters && !bKillLists )
		return true;
	if ( !vexCreateFilters ( tCtx, sError ) )
		return false;
	if ( !tCtx.m_sWarning.IsEmpty () )
		sWarning = tCtx.m_sWarning;
	if ( tCtx.m_bScan && tCtx.m_bUsesWeight )
	{
		// the filter reads columns that wait for the weight, which a scan knows from the start
		m_dCalcFilter.Append ( m_dCalcSort );
		m_dCalcSort.Resize ( 0 );
	}
	m_pFilter = std::move ( tCtx.m_pFilter );
	// The filter then has nothing but kill lists to ask.
	m_bOnlyKills = !bFilters;
	m_pWeightFilter = std::move ( tCtx.m_pWeightFilter );
	m_dUserVals = std::move ( tCtx.m_dUserVals );
	return true;
}

// Checks the replaced attributes against both schemas and notes where each is read and written.
// The two lists of locators get one entry for each override, in the order of the query, because
// Override uses one index for them and for the values.
bool CVexQueryContext::SetupOverrides ( const CVexQuery * pQuery, CVexQueryResult * pResult,
	const CVexSchema & tIndexSchema, const IVexSchema & tOutgoingSchema )
{
	m_pOverrides = nullptr;
	m_dOverrideIn.Resize ( 0 );
	m_dOverrideOut.Resize ( 0 );
	for ( const CVexAttrOverride & tOverride : pQuery->m_dOverrides )
	{
		const char * sName = tOverride.m_sAttr.scstr ();
		const CVexColumnInfo * pIn = tIndexSchema.GetAttr ( sName );
		if ( !pIn )
			return vexFail ( pResult->m_sError, "attribute override: unknown attribute name '%s'", sName );
		if ( pIn->m_eAttrType != tOverride.m_eAttrType )
			return vexFail ( pResult->m_sError, "attribute override: attribute '%s' type mismatch (index=%d, query=%d)",
				sName, int ( pIn->m_eAttrType ), int ( tOverride.m_eAttrType ) );
		// anything else is an address or a place in a pool, which no request can know
		if ( !vexIsNumberAttr ( pIn->m_eAttrType ) )
			return vexFail ( pResult->m_sError, "attribute override: '%s' is no number", sName );
		const CVexColumnInfo * pOut = tOutgoingSchema.GetAttr ( sName );
		if ( !pOut )
			return vexFail (
				pResult->m_sError, "attribute override: unknown attribute name '%s' in outgoing schema", sName );
		m_dOverrideIn.Add ( pIn->m_tLocator );
		// the sorter of another query shows the column as it is, or has another one of that name
		m_dOverrideOut.Add ( pOut->m_pExpr ? CVexAttrLocator () : pOut->m_tLocator );
	}
	// Only the address is kept, so the query has to outlive the use of its overrides.
	if ( !pQuery->m_dOverrides.IsEmpty () )
		m_pOverrides = &pQuery->m_dOverrides;
	// a column that only another query replaces would have no values at all
	for ( int i = 0; i < tOutgoingSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tCol = tOutgoingSchema.GetAttr ( i );
		// Columns are compared by address: the one found under the name must be this very column,
		// not another of the same name.
		const auto fnReplaces = [&] ( const CVexAttrOverride & tOverride )
		{ return tOutgoingSchema.GetAttr ( tOverride.m_sAttr.scstr () ) == &tCol; };
		if ( tCol.m_eStage == VEX_EVAL_OVERRIDE &&
			 std::none_of ( pQuery->m_dOverrides.begin (), pQuery->m_dOverrides.end (), fnReplaces ) )
			return vexFail ( pResult->m_sError, "attribute override: the query of the first sorter lacks that of '%s'",
				tCol.m_sName.scstr () );
	}
	return true;
}

// Needs m_pOverrides to be set. The values of an override must ascend by document id for the
// binary search. With values for 5 and 9, document 7 arrives at 9, which is not its own, and gets
// the value of its row instead.
void CVexQueryContext::Override ( CVexMatch & tMatch ) const
{
	for ( int i = 0; i < m_pOverrides->GetLength (); i++ )
	{
		if ( !m_dOverrideOut[i].m_bDynamic )
			continue;
		const auto & dValues = ( *m_pOverrides )[i].m_dValues;
		const auto * pValue = std::lower_bound ( dValues.begin (), dValues.end (), tMatch.m_uDocID,
			[] ( const auto & tValue, uint64_t uDocID ) { return tValue.first < uDocID; } );
		const bool bFound = pValue != dValues.end () && pValue->first == tMatch.m_uDocID;
		if ( bFound )
			tMatch.SetAttr ( m_dOverrideOut[i], pValue->second );
		else if ( !m_dOverrideIn[i].m_bDynamic )
			tMatch.SetAttr ( m_dOverrideOut[i], GetRowAttr ( tMatch.m_pStatic, m_dOverrideIn[i] ) );
	}
}

// Returns true if the match is to be dropped. The steps depend on each other: filter columns are
// computed from the attributes, and the filter reads both. What was computed for a dropped match
// is released here; for one that passes, it stays with the match.
bool CVexQueryContext::EarlyReject ( CVexMatch & tMatch )
{
	if ( !m_tRows.GetTable ().HasRows () )
		ReplaceAttrs ( tMatch ); // it came with its attributes
	else if ( m_bLookupFilter )
	{
		// A document without a row is counted and dropped before anything is computed, so nothing
		// has to be released.
		const uint32_t * pRow = m_tRows.Find ( tMatch.m_uDocID );
		if ( !pRow )
		{
			m_iBadRows++;
			return true;
		}
		CopyDocinfo ( tMatch, pRow );
	}
	CalcFilter ( tMatch );
	if ( !m_pFilter || m_pFilter->Eval ( tMatch ) )
		return false;
	FreeDataFilter ( tMatch );
	return true;
}

bool CVexIndex::EarlyReject ( CVexQueryContext * pCtx, CVexMatch & tMatch ) const
{
	return pCtx->EarlyReject ( tMatch );
}

void CVexQueryContext::ExprCommand ( EVexExprCommand eCmd, void * pArg )
{
	for ( const auto * pItems : { &m_dCalcFilter, &m_dCalcSort, &m_dCalcFinal } )
		for ( const CalcItem_t & tItem : *pItems )
			tItem.m_pExpr->Command ( eCmd, pArg );
}

// The filters are told separately, as commands reach only the expressions of columns. Either
// filter may be absent.
void CVexQueryContext::SetStringPool ( const uint8_t * pStrings )
{
	ExprCommand ( VEX_EXPR_SET_STRING_POOL, const_cast<uint8_t *> ( pStrings ) );
	for ( IVexFilter * pFilter : { m_pFilter.get (), m_pWeightFilter.get () } )
		if ( pFilter )
			pFilter->SetStringStorage ( pStrings );
}

void CVexQueryContext::SetMVAPool ( const uint32_t * pMva, bool bArenaProhibit )
{
	// This description lives only until the function returns, so receivers must copy what they
	// want to keep.
	ExprMvaPool_t tPool = { pMva, 0, bArenaProhibit };
	ExprCommand ( VEX_EXPR_SET_MVA_POOL, &tPool );
	for ( IVexFilter * pFilter : { m_pFilter.get (), m_pWeightFilter.get () } )
		if ( pFilter )
			pFilter->SetMVAStorage ( pMva, bArenaProhibit );
}

void CVexQueryContext::SetupExtraData ( IVexRanker * pRanker, IVexMatchSorter * pSorter )
{
	ContextExtra tExtra ( pRanker, pSorter );
	// The cast to the base comes before the pointer loses its type: a receiver that turns it back
	// into IVexExtra needs exactly that address.
	ExprCommand ( VEX_EXPR_SET_EXTRA_DATA, static_cast<IVexExtra *> ( &tExtra ) );
}

// Questions about the queue go to the sorter, others to the ranker. Without the one that is asked,
// the answer is false and ppResult stays as it was.
bool ContextExtra::ExtraDataImpl ( ExtraData_e eType, void ** ppResult )
{
	if ( eType != EXTRA_GET_QUEUE_WORST && eType != EXTRA_GET_QUEUE_SORTVAL )
		return m_pRanker && m_pRanker->ExtraData ( eType, ppResult );
	const CVexMatch * const * pWorst = m_pSorter ? m_pSorter->GetWorst () : nullptr;
	if ( !pWorst )
		return false;
	if ( eType == EXTRA_GET_QUEUE_WORST )
	{
		*ppResult = const_cast<const CVexMatch **> ( pWorst );
		return true;
	}
	// only the order by one computed float has a value that a row word tells
	const CVexMatchComparatorState & tState = m_pSorter->GetState ();
	const CVexAttrLocator & tLocator = tState.m_tLocator[0];
	// The key must be a whole, aligned word of the dynamic row, with the id as the only other key.
	// A locator at bit 96 gives word 3. That number is written as an int where the other answers
	// put a pointer, so the caller has to pass the address of an int.
	if ( tState.m_eKeypart[0] != VEX_KEYPART_FLOAT || !tLocator.m_bDynamic || tLocator.m_iBitCount != 32 ||
		 tLocator.m_iBitOffset % 32 || tState.m_eKeypart[1] != VEX_KEYPART_ID || tState.m_dAttrs[1] != -1 )
		return false;
	*reinterpret_cast<int *> ( ppResult ) = tLocator.m_iBitOffset / 32;
	return true;
}
