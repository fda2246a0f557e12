#include "query/multi_value_filters.h"

#include "query/filter_parts.h"

#include <cstring>

namespace
{
/// The ascending values of one document; T is their type in the pool.
template <typename T> class MvaValues_T
{
public:
	/// From the length word; null for no list.
	explicit MvaValues_T ( const uint32_t * pList )
	{
		if ( !pList )
			return;
		m_pValues = pList + 1;
		m_iValues = int ( *pList / WORDS );
	}
	int GetLength () const { return m_iValues; }
	int64_t operator[] ( int i ) const
	{
		T tValue;
		memcpy ( &tValue, m_pValues + int64_t ( i ) * WORDS, sizeof ( T ) );
		return int64_t ( tValue );
	}
	/// The first value from iFirst on for which the test is true; it is so for all behind it.
	template <typename FN> int Find ( int iFirst, FN && fnTest ) const
	{
		int iEnd = m_iValues;
		while ( iFirst < iEnd )
		{
			const int iMid = iFirst + ( iEnd - iFirst ) / 2;
			if ( fnTest ( ( *this )[iMid] ) )
				iEnd = iMid;
			else
				iFirst = iMid + 1;
		}
		return iFirst;
	}

private:
	static constexpr uint32_t WORDS = sizeof ( T ) / sizeof ( uint32_t );
	const uint32_t * m_pValues = nullptr;
	int m_iValues = 0;
};

template <typename T, typename BASE> class IFilter_MVA : public IFilter_Attr<BASE>
{
public:
	using IFilter_Attr<BASE>::IFilter_Attr;
	void SetMVAStorage ( const uint32_t * pMva, bool bArenaProhibit ) override
	{
		m_pMvaStorage = pMva;
		m_bArenaProhibit = bArenaProhibit;
	}

protected:
	MvaValues_T<T> LoadMVA ( const CVexMatch & tMatch ) const
	{
		return MvaValues_T<T> ( tMatch.GetAttrMVA ( this->m_tLocator, m_pMvaStorage, m_bArenaProhibit ) );
	}

private:
	const uint32_t * m_pMvaStorage = nullptr;
	bool m_bArenaProhibit = false;
};

template <typename T> class Filter_MVAValues_Any final : public IFilter_MVA<T, IFilter_Values>
{
public:
	using IFilter_MVA<T, IFilter_Values>::IFilter_MVA;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		const MvaValues_T<T> tList = this->LoadMVA ( tMatch );
		int iPos = 0;
		for ( int64_t iValue : this->m_tValues )
		{
			iPos = tList.Find ( iPos, [=] ( int64_t iElement ) { return iElement >= iValue; } );
			if ( iPos == tList.GetLength () )
				return false;
			if ( tList[iPos] == iValue )
				return true;
		}
		return false;
	}
};

template <typename T> class Filter_MVAValues_All final : public IFilter_MVA<T, IFilter_Values>
{
public:
	using IFilter_MVA<T, IFilter_Values>::IFilter_MVA;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		const MvaValues_T<T> tList = this->LoadMVA ( tMatch );
		for ( int i = 0; i < tList.GetLength (); i++ )
			if ( !this->m_tValues.Has ( tList[i] ) )
				return false;
		return tList.GetLength () > 0;
	}
};

template <typename T, typename TEST> class Filter_MVARange_Any final : public IFilter_MVA<T, IFilter_Range>
{
public:
	using IFilter_MVA<T, IFilter_Range>::IFilter_MVA;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		const MvaValues_T<T> tList = this->LoadMVA ( tMatch );
		const int iPos =
			tList.Find ( 0, [this] ( int64_t iElement ) { return TEST::IsAboveMin ( iElement, this->m_iMinValue ); } );
		return iPos < tList.GetLength () && TEST::IsBelowMax ( tList[iPos], this->m_iMaxValue );
	}
};

template <typename T, typename TEST> class Filter_MVARange_All final : public IFilter_MVA<T, IFilter_Range>
{
public:
	using IFilter_MVA<T, IFilter_Range>::IFilter_MVA;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		const MvaValues_T<T> tList = this->LoadMVA ( tMatch );
		return tList.GetLength () > 0 && TEST::IsAboveMin ( tList[0], this->m_iMinValue ) &&
			   TEST::IsBelowMax ( tList[tList.GetLength () - 1], this->m_iMaxValue );
	}
};

template <typename T> IVexFilter * Create ( const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator )
{
	const bool bAll = tSettings.m_eMvaFunc == MVA_FUNC_ALL;
	if ( tSettings.m_eType == FILTER_INTVALUES )
	{
		if ( bAll )
			return new Filter_MVAValues_All<T> ( tLocator, tSettings );
		return new Filter_MVAValues_Any<T> ( tLocator, tSettings );
	}
	if ( tSettings.m_eType != FILTER_INTRANGE )
		return nullptr;
	return vexWithRange ( tSettings,
		[&] ( auto tTest ) -> IVexFilter *
		{
			if ( bAll )
				return new Filter_MVARange_All<T, decltype ( tTest )> ( tLocator, tSettings );
			return new Filter_MVARange_Any<T, decltype ( tTest )> ( tLocator, tSettings );
		} );
}
} // namespace

IVexFilter * vexCreateMvaFilter (
	const CVexFilterSettings & tSettings, EVexAttr eType, const CVexAttrLocator & tLocator )
{
	return eType == VEX_ATTR_INT64SET ? Create<int64_t> ( tSettings, tLocator )
									  : Create<uint32_t> ( tSettings, tLocator );
}
