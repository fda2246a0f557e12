#include "query/value_filters.h"

#include "query/filter_parts.h"

namespace
{
class Filter_Values final : public IFilter_Values<IFilter_Attr<>>
{
public:
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return m_tValues.Has ( int64_t ( tMatch.GetAttr ( m_tLocator ) ) );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		return !IsKnownOfBlocks () ||
			   m_tValues.HasBetween ( int64_t ( GetBlockAttr ( pMin ) ), int64_t ( GetBlockAttr ( pMax ) ) );
	}
};

class Filter_SingleValue : public IFilter_Attr<>
{
public:
	void SetValues ( const int64_t * pValues, int ) override { m_iValue = *pValues; }
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return int64_t ( tMatch.GetAttr ( m_tLocator ) ) == m_iValue;
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		return !IsKnownOfBlocks () ||
			   ( int64_t ( GetBlockAttr ( pMin ) ) <= m_iValue && m_iValue <= int64_t ( GetBlockAttr ( pMax ) ) );
	}

protected:
	int64_t m_iValue = 0;
};

/// The most frequent filter of all: one word of the stored row.
class Filter_SingleValueStatic32 final : public Filter_SingleValue
{
public:
	void SetLocator ( const CVexAttrLocator & tLocator ) override
	{
		Filter_SingleValue::SetLocator ( tLocator );
		m_iWord = tLocator.m_iBitOffset / 32;
	}
	bool Eval ( const CVexMatch & tMatch ) const override { return int64_t ( tMatch.m_pStatic[m_iWord] ) == m_iValue; }

private:
	int m_iWord = 0;
};

class Filter_IdValues final : public IFilter_Values<>
{
public:
	Filter_IdValues () { m_bUsesAttrs = false; }
	bool Eval ( const CVexMatch & tMatch ) const override { return m_tValues.Has ( int64_t ( tMatch.m_uDocID ) ); }
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		return m_tValues.HasBetween ( vexRowDocid ( pMin ), vexRowDocid ( pMax ) );
	}
};

class Filter_WeightValues final : public IFilter_Values<>
{
public:
	Filter_WeightValues () { m_bUsesAttrs = false; }
	bool Eval ( const CVexMatch & tMatch ) const override { return m_tValues.Has ( tMatch.m_iWeight ); }
};

template <typename TEST> class Filter_Range final : public IFilter_Range<IFilter_Attr<>>
{
public:
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( int64_t ( tMatch.GetAttr ( m_tLocator ) ), m_iMinValue, m_iMaxValue );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		return !IsKnownOfBlocks () || TEST::HasBlock ( int64_t ( GetBlockAttr ( pMin ) ),
										  int64_t ( GetBlockAttr ( pMax ) ), m_iMinValue, m_iMaxValue );
	}
};

template <typename TEST> class Filter_FloatRange final : public IFilter_Attr<>
{
public:
	void SetRangeFloat ( float fMin, float fMax ) override
	{
		m_fMinValue = fMin;
		m_fMaxValue = fMax;
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( tMatch.GetAttrFloat ( m_tLocator ), m_fMinValue, m_fMaxValue );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		const auto fnFloat = [this] ( const uint32_t * pRow )
		{ return std::bit_cast<float> ( uint32_t ( GetBlockAttr ( pRow ) ) ); };
		return !IsKnownOfBlocks () || TEST::HasBlock ( fnFloat ( pMin ), fnFloat ( pMax ), m_fMinValue, m_fMaxValue );
	}

private:
	float m_fMinValue = 0.0f;
	float m_fMaxValue = 0.0f;
};

template <typename TEST> class Filter_IdRange final : public IFilter_Range<>
{
public:
	Filter_IdRange () { m_bUsesAttrs = false; }
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( tMatch.m_uDocID, uint64_t ( m_iMinValue ), uint64_t ( m_iMaxValue ) );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		return TEST::HasBlock (
			vexRowDocid ( pMin ), vexRowDocid ( pMax ), uint64_t ( m_iMinValue ), uint64_t ( m_iMaxValue ) );
	}
};

template <typename TEST> class Filter_WeightRange final : public IFilter_Range<>
{
public:
	Filter_WeightRange () { m_bUsesAttrs = false; }
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( int64_t ( tMatch.m_iWeight ), m_iMinValue, m_iMaxValue );
	}
};
} // namespace

IVexFilter * vexCreateIdFilter ( const CVexFilterSettings & tSettings )
{
	if ( tSettings.m_eType == FILTER_INTVALUES )
		return new Filter_IdValues;
	if ( tSettings.m_eType != FILTER_INTRANGE )
		return nullptr;
	return vexWithRange (
		tSettings, [] ( auto tTest ) -> IVexFilter * { return new Filter_IdRange<decltype ( tTest )>; } );
}

IVexFilter * vexCreateWeightFilter ( const CVexFilterSettings & tSettings )
{
	if ( tSettings.m_eType == FILTER_INTVALUES )
		return new Filter_WeightValues;
	if ( tSettings.m_eType != FILTER_INTRANGE )
		return nullptr;
	return vexWithRange (
		tSettings, [] ( auto tTest ) -> IVexFilter * { return new Filter_WeightRange<decltype ( tTest )>; } );
}

IVexFilter * vexCreateIntFilter ( const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator, bool bSingle )
{
	if ( tSettings.m_eType == FILTER_INTRANGE )
		return vexWithRange (
			tSettings, [] ( auto tTest ) -> IVexFilter * { return new Filter_Range<decltype ( tTest )>; } );
	if ( tSettings.m_eType != FILTER_INTVALUES )
		return nullptr;
	if ( !bSingle )
		return new Filter_Values;
	if ( !tLocator.m_bDynamic && tLocator.m_iBitCount == 32 && tLocator.m_iBitOffset % 32 == 0 )
		return new Filter_SingleValueStatic32;
	return new Filter_SingleValue;
}

IVexFilter * vexCreateFloatFilter ( const CVexFilterSettings & tSettings )
{
	return vexWithRange (
		tSettings, [] ( auto tTest ) -> IVexFilter * { return new Filter_FloatRange<decltype ( tTest )>; } );
}
