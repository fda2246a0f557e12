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
	bool ReadsTexts ( int64_t iRows ) const override
	{
		constexpr int LOOK_AGAIN = 16;
		const bool bLook = !( m_uCalls++ % LOOK_AGAIN );
		m_bApart &= !bLook;
		return m_tAsked.Expect ( iRows ) && ( bLook || m_bApart );
	}
	void PrefetchTexts ( RowList_t dRows ) const override
	{
		constexpr int64_t CACHE_LINE = 64 / sizeof ( uint32_t );
		const auto fnPlace = [&] ( const uint32_t * pRow ) { return GetRowAttr ( pRow, this->m_tLocator ); };
		if ( dRows.IsEmpty () || !m_tAsked.AreMany () || !m_pMvaStorage || !this->IsKnownOfBlocks () )
			return;
		// rows of ids with gaps are sooner found together
		m_bApart |= GetID ( dRows.Last () ) - GetID ( dRows[0] ) > uint64_t ( dRows.Last () - dRows[0] );
		if ( fnPlace ( dRows.Last () ) - fnPlace ( dRows[0] ) < uint64_t ( dRows.GetLength () * CACHE_LINE ) )
			return;
		m_bApart = true;
		for ( const uint32_t * pRow : dRows )
			if ( const uint64_t uList = fnPlace ( pRow ); !vexIsArenaList ( uList, m_bArenaProhibit ) )
				__builtin_prefetch ( m_pMvaStorage + uList );
	}

protected:
	MvaValues_T<T> LoadMVA ( const CVexMatch & tMatch ) const
	{
		m_tAsked.Count ();
		return MvaValues_T<T> ( tMatch.GetAttrMVA ( this->m_tLocator, m_pMvaStorage, m_bArenaProhibit ) );
	}

private:
	const uint32_t * m_pMvaStorage = nullptr;
	bool m_bArenaProhibit = false;
	AskedRows_c m_tAsked;
	/// Lists that lie side by side come from the memory without being called: then it is quicker to test one document
	/// after the other. This is how they lay when some were last looked at.
	mutable bool m_bApart = false;
	mutable uint32_t m_uCalls = 0;

	static uint64_t GetID ( const uint32_t * pAttrs ) { return vexRowDocid ( pAttrs - ROW_ID_WORDS ); }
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
