#include "query/percolate_filter.h"

#include "query/value_conditions.h"

namespace
{
/// Without values everything passes.
class PercolateFilterValues_c final : public PercolateFilter_i
{
public:
	explicit PercolateFilterValues_c ( VecTraits_T<const int64_t> dValues )
	{
		m_tValues.Set ( dValues.Begin (), int ( dValues.GetLength () ) );
	}
	bool Eval ( int64_t iValue ) const override { return m_tValues.IsEmpty () || m_tValues.Has ( iValue ); }

private:
	ValueList_c m_tValues;
};

template <typename TEST> class PercolateFilterRange_c final : public PercolateFilter_i
{
public:
	void SetRange ( int64_t iMin, int64_t iMax ) override
	{
		m_iMinValue = iMin;
		m_iMaxValue = iMax;
	}
	bool Eval ( int64_t iValue ) const override { return TEST::Has ( iValue, m_iMinValue, m_iMaxValue ); }

private:
	int64_t m_iMinValue = 0;
	int64_t m_iMaxValue = 0;
};
} // namespace

PercolateFilter_i * CreatePercolateFilter ( const CVexFilterSettings * pSettings )
{
	if ( !pSettings )
		return nullptr;
	if ( pSettings->m_eType == FILTER_INTVALUES )
		return new PercolateFilterValues_c ( pSettings->GetValues () );
	PercolateFilter_i * pFilter = vexWithRange ( *pSettings,
		[] ( auto tTest ) -> PercolateFilter_i * { return new PercolateFilterRange_c<decltype ( tTest )>; } );
	pFilter->SetRange ( pSettings->m_iMinValue, pSettings->m_iMaxValue );
	return pFilter;
}
