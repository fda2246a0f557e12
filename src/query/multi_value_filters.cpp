/*
 * Tests the list of numbers that a document has in one column against a set of values or a range.
 * Each filter loads the list through LoadMVA, from the pool that SetMVAStorage has set or from the
 * arena, and the element type decides whether it is read as 32-bit or 64-bit numbers. The tests
 * for ranges rely on ascending lists and look at no more than the decisive elements. Create picks
 * the class by the type of the settings and by ANY or ALL.
 */
#include "query/multi_value_filters.h"

#include "query/filter_parts.h"

namespace
{
template <typename T, typename BASE> class IFilter_MVA : public IFilter_Attr<BASE>
{
public:
	using IFilter_Attr<BASE>::IFilter_Attr;
	void SetMVAStorage ( const uint32_t * pMva, bool bArenaProhibit ) override
	{
		m_pMvaStorage = pMva;
		m_bArenaProhibit = bArenaProhibit;
	}
	bool ExpectRows ( int64_t iRows ) const override { return m_tAsked.ExpectTexts ( iRows ); }
	void PrefetchTexts ( RowList_t dRows ) const override
	{
		constexpr int64_t CACHE_LINE = 64 / sizeof ( uint32_t );
		// This only warms the cache, so it may be left out at any time without changing a result.
		// Lists in the arena are skipped, as their word is no offset into the pool.
		if ( m_tAsked.AreMany () && m_pMvaStorage && this->IsKnownOfBlocks () &&
			 m_tAsked.LieApart ( dRows, this->m_tLocator, CACHE_LINE ) )
			for ( const uint32_t * pRow : dRows )
				if ( const uint64_t uList = GetRowAttr ( pRow, this->m_tLocator );
					 !vexIsArenaList ( uList, m_bArenaProhibit ) )
					__builtin_prefetch ( m_pMvaStorage + uList );
	}

protected:
	MvaValues_T<T> LoadMVA ( const CVexMatch & tMatch ) const
	{
		// Loaded lists are counted here, and the same counter later tells ExpectRows and
		// PrefetchTexts whether fetching ahead pays.
		m_tAsked.Count ();
		return MvaValues_T<T> ( tMatch.GetAttrMVA ( this->m_tLocator, m_pMvaStorage, m_bArenaProhibit ) );
	}

private:
	const uint32_t * m_pMvaStorage = nullptr;
	bool m_bArenaProhibit = false;
	AskedRows_c m_tAsked;
};

template <typename T> class Filter_MVAValues_Any final : public IFilter_MVA<T, IFilter_Values>
{
public:
	using IFilter_MVA<T, IFilter_Values>::IFilter_MVA;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return this->m_tValues.HasAnyOf ( this->LoadMVA ( tMatch ) );
	}
};

template <typename T> class Filter_MVAValues_All final : public IFilter_MVA<T, IFilter_Values>
{
public:
	using IFilter_MVA<T, IFilter_Values>::IFilter_MVA;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		const MvaValues_T<T> tList = this->LoadMVA ( tMatch );
		for ( int64_t i = 0; i < tList.GetLength (); i++ )
			if ( !this->m_tValues.Has ( tList[i] ) )
				return false;
		// An empty list passes the loop without a miss, so it has to be refused here.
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
		// Finds the first value that satisfies the lower bound; if that one is too great, so are
		// those behind it. For 3, 7, 12 and a range from 5 to 9, iPos is 1 and 7 passes. With 6 as
		// the upper bound 7 fails, and 12 need not be tried.
		const int64_t iPos = vexCountFirst (
			tList, [this] ( int64_t iElement ) { return !TEST::IsAboveMin ( iElement, this->m_iMinValue ); } );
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
		// The ends of an ascending list enclose the rest. For a range from 5 to 9 the list 6, 8
		// passes, while 3, 7 fails at its first value. The length comes first, since an empty list
		// has no element 0.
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
	// The kind of bounds becomes a type here, so that Eval does not have to decide it again for
	// each document.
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
