// Searches for words.

#include "plainindex/plain_index.h"

#include "index/query.h"
#include "index/query_result.h"
#include "plainindex/finish_matches.h"
#include "query/query_context.h"

bool CVexIndex_VLN::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	vex::Vector_T<IVexMatchSorter *> dSorters;
	for ( int i = 0; i < iSorters; i++ )
		if ( ppSorters[i] )
			dSorters.Add ( ppSorters[i] );
	if ( dSorters.IsEmpty () )
		return false;
	dSorters.Sort ( CmpPSortersByRandom_fn () );
	if ( pQuery->m_sQuery.IsEmpty () )
		return MultiScan ( *pQuery, *pResult, int ( dSorters.GetLength () ), dSorters.Begin (), tArgs );
	return vexFail ( pResult->m_sError, "searches for words are not available in this version" );
}

bool CVexIndex_VLN::MultiQueryEx ( int iQueries, const CVexQuery * pQueries, CVexQueryResult ** ppResults,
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

bool CVexIndex_VLN::EarlyReject ( CVexQueryContext * pCtx, CVexMatch & tMatch ) const
{
	if ( pCtx->m_bLookupFilter )
	{
		const uint32_t * pRow = FindDocinfo ( tMatch.m_uDocID );
		if ( !pRow && m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN )
		{
			pCtx->m_iBadRows++;
			return true;
		}
		CopyDocinfo ( *pCtx, tMatch, pRow );
	}
	pCtx->CalcFilter ( tMatch );
	if ( !pCtx->m_pFilter || pCtx->m_pFilter->Eval ( tMatch ) )
		return false;
	pCtx->FreeDataFilter ( tMatch );
	return true;
}
