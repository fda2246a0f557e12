// Searches without a text list the stored queries. Their rows hold text, tags and conditions, made for each search.

#include "base/random.h"
#include "base/string_builder.h"
#include "base/utf8_text.h"
#include "index/match_sorter.h"
#include "index/packed_attrs.h"
#include "index/query.h"
#include "index/query_result.h"
#include "percolate/percolate_index.h"
#include "plainindex/finish_matches.h"
#include "query/filter_factory.h"
#include "query/filter_text.h"
#include "query/fulltext/query_parser.h"
#include "query/query_context.h"
#include "rt/snapshot.h"

#include <algorithm>

namespace
{
/// One listing into all sorters of a request.
class QueryList_c
{
public:
	QueryList_c ( const CVexQuery & tQuery, CVexQueryResult & tResult, VecTraits_T<IVexMatchSorter *> dSorters,
		const CVexMultiQueryArgs & tArgs )
		: m_tQuery ( tQuery ), m_tResult ( tResult ), m_dSorters ( dSorters ), m_tArgs ( tArgs ), m_tCtx ( tQuery )
	{
	}

	[[nodiscard]] bool Setup ( const CVexSchema & tMatchSchema );
	void Scan ( VecTraits_T<const StoredQueryKey_t> dQueries );
	void Finish ();

private:
	const CVexQuery & m_tQuery;
	CVexQueryResult & m_tResult;
	const VecTraits_T<IVexMatchSorter *> m_dSorters;
	const CVexMultiQueryArgs & m_tArgs;
	CVexQueryContext m_tCtx;
	const IVexSchema * m_pSchema = nullptr; ///< that of the sorter with the most columns
	CVexAttrLocator m_tText;
	CVexAttrLocator m_tTags;
	CVexAttrLocator m_tFilters;
	vex::Vector_T<uint64_t> m_dJsonQueries; ///< ids of those in the JSON form, ascending

	void FillRow ( const StoredQueryDesc_t & tDesc, CVexMatch & tMatch ) const;
	bool Push ( CVexMatch & tMatch );
};

/// Puts the flag of the query language behind the text of each row that is kept. While rows are chosen, computed and
/// put in order, the text is all that counts.
class FinalRow_c final : public VexFinalMatchCalc_t
{
public:
	FinalRow_c ( const CVexQueryContext & tCtx, int iTag, const CVexAttrLocator & tText,
		const vex::Vector_T<uint64_t> & dJsonQueries )
		: VexFinalMatchCalc_t ( nullptr, tCtx, iTag ), m_tText ( tText ), m_dJsonQueries ( dJsonQueries )
	{
	}
	void Process ( CVexMatch * pMatch ) override
	{
		if ( pMatch->m_iTag >= 0 )
			return;
		VexFinalMatchCalc_t::Process ( pMatch );
		const uint8_t * pOld = reinterpret_cast<const uint8_t *> ( pMatch->GetAttr ( m_tText ) );
		const uint8_t * pText;
		const int iText = vexUnpackPtrAttr ( pOld, &pText );
		uint8_t * pTo;
		const uint8_t * pNew = vexPackPtrAttr ( iText + 2, &pTo );
		if ( iText )
			memcpy ( pTo, pText, size_t ( iText ) );
		pTo[iText] = 0;
		pTo[iText + 1] = !std::binary_search ( m_dJsonQueries.begin (), m_dJsonQueries.end (), pMatch->m_uDocID );
		pMatch->SetAttr ( m_tText, reinterpret_cast<uint64_t> ( pNew ) );
		vexDeallocatePacked ( pOld );
	}

private:
	const CVexAttrLocator m_tText;
	const vex::Vector_T<uint64_t> & m_dJsonQueries;
};
} // namespace

bool QueryList_c::Setup ( const CVexSchema & tMatchSchema )
{
	if ( m_tQuery.m_iMaxPredictedMsec )
		m_tResult.m_bHasPrediction = true;
	if ( m_tArgs.m_uPackedFactorFlags & 1 )
		m_tResult.m_sWarning = "packedfactors() will not work with a fullscan; you need to specify a query";
	int iLargest = 0;
	for ( int i = 1; i < m_dSorters.GetLength (); i++ )
		if ( m_dSorters[i]->GetSchema ()->GetAttrsCount () > m_dSorters[iLargest]->GetSchema ()->GetAttrsCount () )
			iLargest = i;
	m_pSchema = m_dSorters[iLargest]->GetSchema ();
	vex::Vector_T<const IVexSchema *> dOthers;
	SorterSchemas ( m_dSorters.Begin (), int ( m_dSorters.GetLength () ), iLargest, dOthers );
	if ( !m_tCtx.SetupCalc ( &m_tResult, *m_pSchema, tMatchSchema, nullptr, false, dOthers ) )
		return false;
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &m_tQuery.m_dFilters;
	tFilters.m_pFilterTree = &m_tQuery.m_dFilterTree;
	tFilters.m_pSchema = m_pSchema;
	tFilters.m_eCollation = m_tQuery.m_eCollation;
	tFilters.m_bScan = true;
	if ( !m_tCtx.CreateFilters ( tFilters, m_tResult.m_sError, m_tResult.m_sWarning ) ||
		 !m_tCtx.SetupOverrides ( &m_tQuery, &m_tResult, tMatchSchema, *m_pSchema ) )
		return false;
	m_tText = m_pSchema->GetAttr ( "query" )->m_tLocator;
	m_tTags = m_pSchema->GetAttr ( "tags" )->m_tLocator;
	m_tFilters = m_pSchema->GetAttr ( "filters" )->m_tLocator;
	return true;
}

void QueryList_c::FillRow ( const StoredQueryDesc_t & tDesc, CVexMatch & tMatch ) const
{
	auto fnSet = [&] ( const CVexAttrLocator & tLocator, const uint8_t * pPacked )
	{ tMatch.SetAttr ( tLocator, reinterpret_cast<uint64_t> ( pPacked ) ); };
	auto fnPack = [] ( const char * sText, int iLength )
	{ return vexPackPtrAttr ( reinterpret_cast<const uint8_t *> ( sText ), iLength ); };

	fnSet ( m_tText, fnPack ( tDesc.m_sQuery.cstr (), tDesc.m_sQuery.Length () ) );
	fnSet ( m_tTags, fnPack ( tDesc.m_sTags.cstr (), tDesc.m_sTags.Length () ) );
	StringBuilder_c sFilters;
	if ( !tDesc.m_dFilters.IsEmpty () )
		FormatFiltersQL (
			tDesc.m_dFilters, tDesc.m_dFilterTree.IsEmpty () ? nullptr : &tDesc.m_dFilterTree, sFilters, 5 );
	fnSet ( m_tFilters, fnPack ( sFilters.cstr (), sFilters.GetLength () ) );
}

bool QueryList_c::Push ( CVexMatch & tMatch )
{
	bool bNew = false;
	for ( IVexMatchSorter * pSorter : m_dSorters )
		bNew |= pSorter->Push ( tMatch );
	return bNew;
}

void QueryList_c::Scan ( VecTraits_T<const StoredQueryKey_t> dQueries )
{
	const int64_t iDeadline =
		m_tQuery.m_uMaxQueryMsec ? vexMicroTimer () + int64_t ( m_tQuery.m_uMaxQueryMsec ) * 1000 : 0;
	int iCutoff = m_tQuery.m_iCutoff > 0 ? m_tQuery.m_iCutoff : -1;
	CVexMatch tMatch;
	tMatch.Reset ( m_pSchema->GetDynamicSize () );
	for ( const StoredQueryKey_t & tKey : dQueries )
	{
		FillRow ( tKey.m_pQuery->m_tDesc, tMatch );
		tMatch.m_uDocID = tKey.m_uQueryID;
		tMatch.m_iWeight = m_tArgs.m_iIndexWeight;
		tMatch.m_iTag = -1;
		if ( !tKey.m_pQuery->m_tDesc.m_bQL )
			m_dJsonQueries.Add ( tKey.m_uQueryID );
		m_tResult.m_iProducedRows++;
		m_tCtx.CalcFilter ( tMatch );
		bool bNew = false;
		if ( !m_tCtx.m_pFilter || m_tCtx.m_pFilter->Eval ( tMatch ) )
		{
			if ( m_dSorters[0]->m_bRandomize )
				tMatch.m_iWeight = int ( ( vexRand () & 0xFFFF ) * uint32_t ( m_tArgs.m_iIndexWeight ) );
			m_tCtx.CalcSort ( tMatch );
			bNew = Push ( tMatch );
			m_tCtx.FreeDataSort ( tMatch );
		}
		m_tCtx.FreeDataFilter ( tMatch );
		// sorters have copies
		for ( const CVexAttrLocator & tLocator : { m_tText, m_tTags, m_tFilters } )
			vexDeallocatePacked ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tLocator ) ) );
		if ( bNew && iCutoff > 0 && !--iCutoff )
			break;
		if ( iDeadline && vexMicroTimer () >= iDeadline )
		{
			m_tResult.m_sWarning = "query time exceeded max_query_time";
			break;
		}
	}
	memset ( tMatch.m_pDynamic, 0, size_t ( m_pSchema->GetDynamicSize () ) * sizeof ( uint32_t ) );
}

void QueryList_c::Finish ()
{
	FinalRow_c tFinal ( m_tCtx, m_tArgs.m_iTag, m_tText, m_dJsonQueries );
	for ( IVexMatchSorter * pSorter : m_dSorters )
		pSorter->Finalize ( tFinal, false );
	m_tResult.m_iBadRows += m_tCtx.m_iBadRows;
}

bool PercolateIndex_c::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	vex::Vector_T<IVexMatchSorter *> dSorters;
	for ( int i = 0; i < iSorters; i++ )
		if ( ppSorters[i] )
			dSorters.Add ( ppSorters[i] );
	if ( dSorters.IsEmpty () || !vexGetQueryParser ( *pQuery ).IsFullscan ( *pQuery ) )
		return false;
	dSorters.Sort ( CmpPSortersByRandom_fn () );

	const int64_t tmStart = vexMicroTimer ();
	QueryList_c tList ( *pQuery, *pResult, dSorters, tArgs );
	{
		ReadLock_t tLock ( m_tListLock );
		if ( !CheckSchemaVersion ( tArgs.m_iSchemaVersion, pResult->m_sError ) || !tList.Setup ( m_tMatchSchema ) )
			return false;
		CVexScopedProfile tProfile ( pResult->m_pProfile, VEX_QSTATE_FULLSCAN );
		tList.Scan ( m_dQueries );
	}
	CVexScopedProfile tProfile ( pResult->m_pProfile, VEX_QSTATE_FINALIZE );
	tList.Finish ();
	pResult->m_iQueryTime += int ( ( vexMicroTimer () - tmStart ) / 1000 );
	return true;
}
