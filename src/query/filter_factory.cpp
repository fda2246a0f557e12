#include "query/filter_factory.h"

#include "base/format.h"
#include "query/value_filters.h"

#include <cstring>

static IVexFilter * ReportUnsupportedFilterType ( CVexString & sError, const char * sColumn, FilterType_e eType )
{
	static const char * const dNames[] = { "intvalues", "intrange", "floatrange", "string", "null" };
	CVexString sType =
		eType <= FILTER_NULL ? CVexString ( dNames[eType] ) : vexFormat ( "(filter-type-%d)", int ( eType ) );
	vexFail ( sError, "unsupported filter type '%s' on %s", sType.cstr (), sColumn );
	return nullptr;
}

/// The weight, or a column computed from it.
static bool IsWeightFilterColumn ( const char * sName, const IVexSchema & tSchema )
{
	if ( !strcmp ( sName, "@weight" ) )
		return true;
	const CVexColumnInfo * pAttr = tSchema.GetAttr ( sName );
	return pAttr && pAttr->m_bWeight;
}

/// Chooses the class; the caller sets it up.
static IVexFilter * CreateAttrFilter (
	const CVexFilterSettings & tSettings, const CVexColumnInfo & tAttr, CVexString & sError )
{
	const bool bSingle = tSettings.GetValues ().GetLength () == 1;
	IVexFilter * pFilter = nullptr;
	switch ( tAttr.m_eAttrType )
	{
	case VEX_ATTR_INTEGER:
	case VEX_ATTR_BIGINT:
	case VEX_ATTR_TOKENCOUNT: pFilter = vexCreateIntFilter ( tSettings, tAttr.m_tLocator, bSingle ); break;
	case VEX_ATTR_TIMESTAMP:
	case VEX_ATTR_BOOL: pFilter = vexCreateIntFilter ( tSettings, tAttr.m_tLocator, false ); break;
	case VEX_ATTR_FLOAT:
		if ( tSettings.m_eType == FILTER_INTRANGE || tSettings.m_eType == FILTER_FLOATRANGE ||
			 ( tSettings.m_eType == FILTER_INTVALUES && bSingle ) )
			pFilter = vexCreateFloatFilter ( tSettings );
		else
			return ReportUnsupportedFilterType ( sError, "float column", tSettings.m_eType );
		break;
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET: return ReportUnsupportedFilterType ( sError, "MVA column", tSettings.m_eType );
	default: vexFail ( sError, "no such filter attribute '%s'", tAttr.m_sName.scstr () ); return nullptr;
	}
	if ( !pFilter )
		return ReportUnsupportedFilterType ( sError, "int column", tSettings.m_eType );
	pFilter->SetLocator ( tAttr.m_tLocator );
	return pFilter;
}

static IVexFilter * CreateColumnFilter ( const CVexFilterSettings & tSettings, const char * sName,
	const IVexSchema & tSchema, bool bHaving, CVexString & sError )
{
	for ( const char * sGroup : { "@groupby", "@count", "@distinct" } )
		if ( !bHaving && !strcmp ( sName, sGroup ) )
		{
			vexFail ( sError, "unsupported filter column '%s'", sName );
			return nullptr;
		}
	if ( !strcmp ( sName, "@id" ) || !strcmp ( sName, "@weight" ) )
	{
		IVexFilter * pFilter = sName[1] == 'i' ? vexCreateIdFilter ( tSettings ) : vexCreateWeightFilter ( tSettings );
		return pFilter ? pFilter : ReportUnsupportedFilterType ( sError, sName, tSettings.m_eType );
	}
	const CVexColumnInfo * pAttr = tSettings.m_eType == FILTER_EXPRESSION ? nullptr : tSchema.GetAttr ( sName );
	if ( !pAttr )
	{
		vexFail ( sError, "no such filter attribute '%s'", sName );
		return nullptr;
	}
	if ( !bHaving && pAttr->m_eAggrFunc )
	{
		vexFail ( sError, "unsupported filter '%s' on aggregate column", sName );
		return nullptr;
	}
	return CreateAttrFilter ( tSettings, *pAttr, sError );
}

static IVexFilter * CreateSingleFilter ( const CVexFilterSettings & tSettings, const char * sName,
	const CreateFilterContext_t & tCtx, bool bHaving, CVexString & sError )
{
	IVexFilter * pFilter = CreateColumnFilter ( tSettings, sName, *tCtx.m_pSchema, bHaving, sError );
	if ( !pFilter )
		return nullptr;
	pFilter->SetMVAStorage ( tCtx.m_pMvaPool, tCtx.m_bArenaProhibit );
	pFilter->SetStringStorage ( tCtx.m_pStrings );

	const VecTraits_T<const int64_t> dValues = tSettings.GetValues ();
	pFilter->SetRange ( tSettings.m_iMinValue, tSettings.m_iMaxValue );
	if ( tSettings.m_eType == FILTER_FLOATRANGE )
		pFilter->SetRangeFloat ( tSettings.m_fMinValue, tSettings.m_fMaxValue );
	else if ( tSettings.m_eType == FILTER_INTVALUES && dValues.GetLength () == 1 )
		pFilter->SetRangeFloat ( float ( dValues[0] ), float ( dValues[0] ) );
	else
		pFilter->SetRangeFloat ( float ( tSettings.m_iMinValue ), float ( tSettings.m_iMaxValue ) );
	pFilter->SetRefString ( tSettings.m_dStrings.IsEmpty () ? nullptr : tSettings.m_dStrings.Begin (),
		int ( tSettings.m_dStrings.GetLength () ) );
	if ( !dValues.IsEmpty () )
		pFilter->SetValues ( dValues.Begin (), int ( dValues.GetLength () ) );
	return tSettings.m_bExclude ? vexCreateFilterNot ( pFilter ) : pFilter;
}

IVexFilter * vexCreateFilter (
	const CVexFilterSettings & tSettings, const CreateFilterContext_t & tCtx, CVexString & sError )
{
	return CreateSingleFilter ( tSettings, tSettings.m_sAttrName.scstr (), tCtx, false, sError );
}

IVexFilter * vexCreateAggrFilter ( const CVexFilterSettings & tSettings, const CVexString & sAttrName,
	const IVexSchema & tSchema, CVexString & sError )
{
	CreateFilterContext_t tCtx;
	tCtx.m_pSchema = &tSchema;
	return CreateSingleFilter ( tSettings, sAttrName.scstr (), tCtx, true, sError );
}

/// bWeight gets true when the node needs weights.
static IVexFilter * CreateFilterTreeNode (
	const CreateFilterContext_t & tCtx, int iNode, CVexString & sError, bool & bWeight )
{
	const FilterTreeItem_t & tNode = ( *tCtx.m_pFilterTree )[iNode];
	if ( tNode.m_iFilterItem >= 0 )
	{
		const CVexFilterSettings & tSettings = ( *tCtx.m_pFilters )[tNode.m_iFilterItem];
		if ( tSettings.m_sAttrName.IsEmpty () )
		{
			sError = "filter with empty name";
			return nullptr;
		}
		bWeight |= IsWeightFilterColumn ( tSettings.m_sAttrName.cstr (), *tCtx.m_pSchema );
		return vexCreateFilter ( tSettings, tCtx, sError );
	}
	std::unique_ptr<IVexFilter> pLeft ( CreateFilterTreeNode ( tCtx, tNode.m_iLeft, sError, bWeight ) );
	std::unique_ptr<IVexFilter> pRight ( CreateFilterTreeNode ( tCtx, tNode.m_iRight, sError, bWeight ) );
	if ( !pLeft || !pRight )
		return nullptr;
	return ( tNode.m_bOr ? vexCreateFilterOr : vexCreateFilterAnd ) ( pLeft.release (), pRight.release () );
}

bool vexCreateFilters ( CreateFilterContext_t & tCtx, CVexString & sError )
{
	const auto fnJoin = [&] ( IVexFilter * pFilter, bool bWeight )
	{
		std::unique_ptr<IVexFilter> & pTarget = bWeight ? tCtx.m_pWeightFilter : tCtx.m_pFilter;
		pTarget.reset ( vexJoinFilters ( pTarget.release (), pFilter ) );
	};
	const bool bFilters = tCtx.m_pFilters && !tCtx.m_pFilters->IsEmpty ();
	if ( bFilters && tCtx.m_pFilterTree && !tCtx.m_pFilterTree->IsEmpty () )
	{
		bool bWeight = false;
		IVexFilter * pRoot =
			CreateFilterTreeNode ( tCtx, int ( tCtx.m_pFilterTree->GetLength () ) - 1, sError, bWeight );
		if ( !pRoot )
			return false;
		fnJoin ( pRoot, bWeight && !tCtx.m_bScan );
	}
	else if ( bFilters )
		for ( const CVexFilterSettings & tSettings : *tCtx.m_pFilters )
		{
			const bool bWeight = IsWeightFilterColumn ( tSettings.m_sAttrName.scstr (), *tCtx.m_pSchema );
			if ( tSettings.m_sAttrName.IsEmpty () || ( bWeight && tCtx.m_bScan ) )
				continue;
			IVexFilter * pFilter = vexCreateFilter ( tSettings, tCtx, sError );
			if ( !pFilter )
				return false;
			fnJoin ( pFilter, bWeight );
		}
	if ( tCtx.m_pKillList && !tCtx.m_pKillList->IsEmpty () )
		fnJoin ( vexCreateFilter ( *tCtx.m_pKillList ), false );
	return true;
}
