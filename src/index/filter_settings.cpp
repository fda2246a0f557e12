#include "index/filter_settings.h"

#include "base/checksum.h"

template <typename T> static uint64_t HashOf ( const T & tValue, uint64_t uPrev )
{
	return vexFNV64 ( &tValue, sizeof ( tValue ), uPrev );
}

bool CVexFilterSettings::operator== ( const CVexFilterSettings & rhs ) const
{
	if ( m_sAttrName != rhs.m_sAttrName || m_bExclude != rhs.m_bExclude || m_eType != rhs.m_eType )
		return false;
	const auto fnSameList = [] ( const auto & dA, const auto & dB )
	{ return dA.GetLength () == dB.GetLength () && std::equal ( dA.begin (), dA.end (), dB.begin () ); };
	switch ( m_eType )
	{
	case FILTER_INTVALUES: return fnSameList ( m_dValues, rhs.m_dValues );
	case FILTER_INTRANGE: return m_iMinValue == rhs.m_iMinValue && m_iMaxValue == rhs.m_iMaxValue;
	case FILTER_FLOATRANGE: return m_fMinValue == rhs.m_fMinValue && m_fMaxValue == rhs.m_fMaxValue;
	case FILTER_STRING:
	case FILTER_USERVAR:
	case FILTER_STRINGLIST: return m_eMvaFunc == rhs.m_eMvaFunc && fnSameList ( m_dStrings, rhs.m_dStrings );
	default: return false;
	}
}

uint64_t CVexFilterSettings::GetHash () const
{
	uint64_t uHash = HashOf ( m_bExclude, HashOf ( m_eType, VEX_FNV64_SEED ) );
	switch ( m_eType )
	{
	case FILTER_INTVALUES:
		uHash = HashOf ( int ( m_dValues.GetLength () ), uHash );
		uHash = vexFNV64 ( m_dValues.Begin (), m_dValues.GetLengthBytes (), uHash );
		break;
	case FILTER_INTRANGE: uHash = HashOf ( m_iMaxValue, HashOf ( m_iMinValue, uHash ) ); break;
	case FILTER_FLOATRANGE: uHash = HashOf ( m_fMaxValue, HashOf ( m_fMinValue, uHash ) ); break;
	case FILTER_STRING:
	case FILTER_USERVAR:
	case FILTER_STRINGLIST:
		for ( const CVexString & sString : m_dStrings )
			uHash = vexFNV64cont ( sString.cstr (), uHash );
		if ( m_eMvaFunc != MVA_FUNC_NONE )
			uHash = HashOf ( m_eMvaFunc, uHash );
		break;
	default: break;
	}
	// these select other documents, so a cached answer must not serve for them
	const bool dFlags[] = { m_bHasEqualMin, m_bHasEqualMax, m_bOpenLeft, m_bOpenRight, m_bIsNull };
	const bool bUsual = m_bHasEqualMin && m_bHasEqualMax && !m_bOpenLeft && !m_bOpenRight && !m_bIsNull;
	return bUsual ? uHash : HashOf ( dFlags, uHash );
}

uint64_t FilterTreeItem_t::GetHash () const
{
	return HashOf ( m_bOr, HashOf ( m_iFilterItem, HashOf ( m_iRight, HashOf ( m_iLeft, VEX_FNV64_SEED ) ) ) );
}
