#include "query/query_context.h"

#include "base/string_builder.h"
#include "index/packed_attrs.h"
#include "index/schema.h"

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

void CVexQueryContext::Calc ( CVexMatch & tMatch, const vex::Vector_T<CalcItem_t> & dItems )
{
	for ( const CalcItem_t & tItem : dItems )
		tMatch.SetAttr ( tItem.m_tLoc, Evaluate ( tItem, tMatch ) );
}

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
