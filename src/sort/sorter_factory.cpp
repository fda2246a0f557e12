#include "sort/sorter_factory.h"

#include "index/result_schema.h"
#include "sort/plain_queues.h"
#include "sort/sort_clause.h"

static bool SetupMatchOrder ( const CVexQuery & tQuery, const IVexSchema & tSchema, EVexSortFunc & eFunc,
	CVexMatchComparatorState & tState, bool & bUsesAttrs, bool & bRandom, CVexString & sError )
{
	switch ( tQuery.m_eSort )
	{
	case VEX_SORT_RELEVANCE: eFunc = FUNC_REL_DESC; return true;

	case VEX_SORT_ATTR_DESC:
	case VEX_SORT_ATTR_ASC:
	case VEX_SORT_TIME_SEGMENTS:
	{
		const int iAttr = tSchema.GetAttrIndex ( tQuery.m_sSortBy.cstr () );
		if ( iAttr < 0 )
			return vexFail ( sError, "sort-by attribute '%s' not found", tQuery.m_sSortBy.scstr () );
		const CVexColumnInfo & tCol = tSchema.GetAttr ( iAttr );
		if ( vexIsMvaAttr ( tCol.m_eAttrType ) )
			return vexFail ( sError, "order by MVA is undefined" );
		tState.m_eKeypart[0] = Attr2Keypart ( tCol.m_eAttrType );
		tState.m_tLocator[0] = tCol.m_tLocator;
		tState.m_dAttrs[0] = iAttr;
		eFunc = EVexSortFunc ( FUNC_ATTR_DESC + ( int ( tQuery.m_eSort ) - int ( VEX_SORT_ATTR_DESC ) ) );
		bUsesAttrs = true;
		return true;
	}

	case VEX_SORT_EXTENDED:
		switch ( vexParseSortClause ( tQuery, tQuery.m_sSortBy.scstr (), tSchema, eFunc, tState, sError ) )
		{
		case SORT_CLAUSE_ERROR: return false;
		case SORT_CLAUSE_RANDOM:
			bRandom = true;
			eFunc = FUNC_REL_DESC;
			return true;
		case SORT_CLAUSE_OK:
			for ( EVexSortKeyPart eKey : tState.m_eKeypart )
				bUsesAttrs |= eKey >= VEX_KEYPART_INT;
			return true;
		}
		[[fallthrough]];

	default: return vexFail ( sError, "unknown sorting mode %d", tQuery.m_eSort );
	}
}

IVexMatchSorter * vexCreateQueue ( VexQueueSettings_t & tSettings )
{
	const CVexQuery & tQuery = tSettings.m_tQuery;
	CVexString & sError = tSettings.m_sError;
	sError = "";

	CVexScopedPtr<CVexRsetSchema> pSchema ( new CVexRsetSchema );
	*pSchema = tSettings.m_tSchema;

	EVexSortFunc eFunc = FUNC_REL_DESC;
	CVexMatchComparatorState tState;
	bool bUsesAttrs = false;
	bool bRandom = false;
	if ( !SetupMatchOrder ( tQuery, *pSchema, eFunc, tState, bUsesAttrs, bRandom, sError ) )
		return nullptr;
	for ( EVexSortKeyPart eKey : tState.m_eKeypart )
		if ( eKey >= VEX_KEYPART_STRING )
		{
			(void)vexFail ( sError, "sorting by texts is not possible yet" );
			return nullptr;
		}

	// 8 slots for each match must fit an int
	if ( tQuery.m_iMaxMatches < 1 || tQuery.m_iMaxMatches > 268435455 )
	{
		(void)vexFail ( sError, "max_matches must be from 1 to 268435455 (got %d)", tQuery.m_iMaxMatches );
		return nullptr;
	}
	IVexMatchSorter * pSorter =
		CreatePlainQueue ( eFunc, tQuery.m_bSortKbuffer, tQuery.m_iMaxMatches, bUsesAttrs, false );
	pSorter->SetState ( tState );
	pSorter->SetSchema ( pSchema.Leak (), false );
	pSorter->m_bRandomize = bRandom;
	return pSorter;
}

int vexFlattenQueue ( IVexMatchSorter * pSorter, CVexQueryResult * pResult, int iTag )
{
	if ( !pSorter || !pSorter->GetLength () )
		return 0;
	const int64_t iBefore = pResult->m_dMatches.GetLength ();
	auto fnResize = [&] ( int64_t iCount )
	{
		CVexFixedVector<CVexMatch> dMatches ( iCount );
		for ( int64_t i = std::min ( iCount, pResult->m_dMatches.GetLength () ) - 1; i >= 0; i-- )
			dMatches[i].Swap ( pResult->m_dMatches[i] );
		pResult->m_dMatches.SwapData ( dMatches );
	};
	const int iRoom = pSorter->GetLength ();
	fnResize ( iBefore + iRoom );
	const int iWritten = pSorter->Flatten ( pResult->m_dMatches.Begin () + iBefore, iTag );
	if ( iWritten < iRoom )
		fnResize ( iBefore + iWritten );
	return iWritten;
}
