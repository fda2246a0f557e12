/*
 * Decides whether a bare number fits the values or the range of some settings. The factory takes
 * any type other than FILTER_INTVALUES for a range, so callers must pass only settings whose
 * bounds are filled in.
 */
#include "query/percolate_filter.h"

#include "query/value_conditions.h"

namespace
{
/// Without values everything passes.
class PercolateFilterValues_c final : public PercolateFilter_i
{
public:
	explicit PercolateFilterValues_c ( const CVexFilterSettings & tSettings ) : m_tValues ( tSettings.GetValues () ) {}
	// With the values 3 and 9, 9 passes and 4 does not.
	bool Eval ( int64_t iValue ) const override { return m_tValues.IsEmpty () || m_tValues.Has ( iValue ); }

private:
	ValueList_c m_tValues;
};

template <typename TEST> class PercolateFilterRange_c final : public PercolateFilter_i
{
public:
	explicit PercolateFilterRange_c ( const CVexFilterSettings & tSettings )
		: m_iMinValue ( tSettings.m_iMinValue ), m_iMaxValue ( tSettings.m_iMaxValue )
	{
	}
	bool Eval ( int64_t iValue ) const override { return TEST::Has ( iValue, m_iMinValue, m_iMaxValue ); }

private:
	const int64_t m_iMinValue;
	const int64_t m_iMaxValue;
};
} // namespace

PercolateFilter_i * CreatePercolateFilter ( const CVexFilterSettings * pSettings )
{
	if ( !pSettings )
		return nullptr;
	if ( pSettings->m_eType == FILTER_INTVALUES )
		return new PercolateFilterValues_c ( *pSettings );
	// The lambda gets an object only for its type, which chooses how the bounds are compared.
	return vexWithRange ( *pSettings,
		[=] ( auto tTest ) -> PercolateFilter_i *
		{ return new PercolateFilterRange_c<decltype ( tTest )> ( *pSettings ); } );
}
