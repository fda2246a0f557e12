#include "query/filter.h"

#include <memory>

namespace
{
/// A range with its bounds as the settings have them: each may belong to it or not, or be missing.
template <typename T> class Range_T
{
public:
	Range_T ( const CVexFilterSettings & tSettings, T tMin, T tMax )
		: m_tMin ( tMin ), m_tMax ( tMax ), m_bHasMin ( tSettings.m_bHasEqualMin ),
		  m_bHasMax ( tSettings.m_bHasEqualMax ), m_bOpenLeft ( tSettings.m_bOpenLeft ),
		  m_bOpenRight ( tSettings.m_bOpenRight )
	{
	}
	bool Contains ( T tValue ) const
	{
		return ( m_bOpenLeft || tValue > m_tMin || ( m_bHasMin && tValue == m_tMin ) ) &&
			   ( m_bOpenRight || tValue < m_tMax || ( m_bHasMax && tValue == m_tMax ) );
	}

private:
	T m_tMin;
	T m_tMax;
	bool m_bHasMin;
	bool m_bHasMax;
	bool m_bOpenLeft;
	bool m_bOpenRight;
};

class Filter_Range final : public IVexFilter
{
public:
	Filter_Range ( const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator )
		: m_tRange ( tSettings, tSettings.m_iMinValue, tSettings.m_iMaxValue ), m_tLocator ( tLocator )
	{
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return m_tRange.Contains ( int64_t ( tMatch.GetAttr ( m_tLocator ) ) );
	}

private:
	Range_T<int64_t> m_tRange;
	CVexAttrLocator m_tLocator;
};

class Filter_FloatRange final : public IVexFilter
{
public:
	Filter_FloatRange ( const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator )
		: m_tRange ( tSettings, Bound ( tSettings, tSettings.m_fMinValue, tSettings.m_iMinValue ),
			  Bound ( tSettings, tSettings.m_fMaxValue, tSettings.m_iMaxValue ) ),
		  m_tLocator ( tLocator )
	{
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return m_tRange.Contains ( tMatch.GetAttrFloat ( m_tLocator ) );
	}

private:
	Range_T<float> m_tRange;
	CVexAttrLocator m_tLocator;

	static float Bound ( const CVexFilterSettings & tSettings, float fValue, int64_t iValue )
	{
		return tSettings.m_eType == FILTER_FLOATRANGE ? fValue : float ( iValue );
	}
};

class Filter_IdRange final : public IVexFilter
{
public:
	explicit Filter_IdRange ( const CVexFilterSettings & tSettings )
		: m_tRange ( tSettings, uint64_t ( tSettings.m_iMinValue ), uint64_t ( tSettings.m_iMaxValue ) )
	{
	}
	bool Eval ( const CVexMatch & tMatch ) const override { return m_tRange.Contains ( tMatch.m_uDocID ); }
	bool UsesAttrs () const override { return false; }

private:
	Range_T<uint64_t> m_tRange;
};

class Filter_And2 final : public IVexFilter
{
public:
	Filter_And2 ( IVexFilter * pFirst, IVexFilter * pSecond ) : m_pFirst ( pFirst ), m_pSecond ( pSecond ) {}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return m_pFirst->Eval ( tMatch ) && m_pSecond->Eval ( tMatch );
	}
	bool UsesAttrs () const override { return m_pFirst->UsesAttrs () || m_pSecond->UsesAttrs (); }

private:
	std::unique_ptr<IVexFilter> m_pFirst;
	std::unique_ptr<IVexFilter> m_pSecond;
};
} // namespace

IVexFilter * vexCreateFilter ( const CVexFilterSettings & tSettings, const IVexSchema & tSchema, CVexString & sError )
{
	const char * sName = tSettings.m_sAttrName.scstr ();
	bool bRange = tSettings.m_eType == FILTER_INTRANGE || tSettings.m_eType == FILTER_FLOATRANGE;
	const CVexColumnInfo * pAttr = tSchema.GetAttr ( sName );
	bool bID = !strcmp ( sName, "@id" );
	if ( !bID && !pAttr )
	{
		vexFail ( sError, "no such filter attribute '%s'", sName );
		return nullptr;
	}
	if ( bID && tSettings.m_eType == FILTER_INTRANGE )
		return new Filter_IdRange ( tSettings );
	if ( !bID && bRange )
		switch ( pAttr->m_eAttrType )
		{
		case VEX_ATTR_FLOAT: return new Filter_FloatRange ( tSettings, pAttr->m_tLocator );
		case VEX_ATTR_INTEGER:
		case VEX_ATTR_TIMESTAMP:
		case VEX_ATTR_BOOL:
		case VEX_ATTR_BIGINT:
		case VEX_ATTR_TOKENCOUNT:
			if ( tSettings.m_eType == FILTER_INTRANGE )
				return new Filter_Range ( tSettings, pAttr->m_tLocator );
			break;
		default: break;
		}
	vexFail ( sError, "unsupported filter on column '%s'", sName );
	return nullptr;
}

IVexFilter * vexJoinFilters ( IVexFilter * pFirst, IVexFilter * pSecond )
{
	if ( !pFirst || !pSecond )
		return pFirst ? pFirst : pSecond;
	return new Filter_And2 ( pFirst, pSecond );
}
