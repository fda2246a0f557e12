/*
 * Tests matches by a number: a column, the document id or the weight, against a list of values or
 * a range. The functions at the end choose the class by the settings; for ranges vexWithRange()
 * also picks the kind of bounds, which becomes part of the type. Eval() judges one match.
 * EvalBlock() may only refuse a block when no value between its least and greatest could pass, and
 * GetNextIds() lets the id filters name the ids worth looking at next.
 */
#include "query/value_filters.h"

#include "base/seek_near.h"
#include "query/filter_parts.h"

namespace
{
class Filter_Values final : public IFilter_Attr<IFilter_Values>
{
public:
	using IFilter_Attr::IFilter_Attr;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return m_tValues.Has ( int64_t ( tMatch.GetAttr ( m_tLocator ) ) );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		// Without known bounds for the column the block has to be kept, since nothing proves that
		// it lacks a match.
		return !IsKnownOfBlocks () ||
			   m_tValues.HasBetween ( int64_t ( GetBlockAttr ( pMin ) ), int64_t ( GetBlockAttr ( pMax ) ) );
	}
};

class Filter_SingleValue : public IFilter_Attr<>
{
public:
	Filter_SingleValue ( const CVexAttrLocator & tLocator, int64_t iValue )
		: IFilter_Attr ( tLocator ), m_iValue ( iValue )
	{
	}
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
	const int64_t m_iValue;
};

/// The most frequent filter of all: one word of the stored row.
class Filter_SingleValueStatic32 final : public Filter_SingleValue
{
public:
	// From bits to words: a column at bit 64 is word 2 of the row.
	Filter_SingleValueStatic32 ( const CVexAttrLocator & tLocator, int64_t iValue )
		: Filter_SingleValue ( tLocator, iValue ), m_iWord ( tLocator.m_iBitOffset / 32 )
	{
	}
	// Skips the locator's general way of reading. That holds only for a whole, aligned word of the
	// static row, which vexCreateIntFilter() makes sure of.
	bool Eval ( const CVexMatch & tMatch ) const override { return int64_t ( tMatch.m_pStatic[m_iWord] ) == m_iValue; }

private:
	const int m_iWord;
};

/// For one search, which asks on one thread.
class Filter_IdValues final : public IFilter_Values
{
public:
	explicit Filter_IdValues ( const CVexFilterSettings & tSettings )
		: IFilter_Values ( tSettings ),
		  m_iNegative ( vexCountFirst ( m_tValues, [] ( int64_t iValue ) { return iValue < 0; } ) )
	{
		// The id is part of the match itself, so no attributes have to be fetched for this filter.
		m_bUsesAttrs = false;
	}
	bool Eval ( const CVexMatch & tMatch ) const override { return m_tValues.Has ( int64_t ( tMatch.m_uDocID ) ); }
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		// Ids are unsigned, so HasBetween() looks at the negative values as a second part, behind
		// the others.
		return m_tValues.HasBetween ( vexRowDocid ( pMin ), vexRowDocid ( pMax ) );
	}
	// Gives the first listed id that is not below uFrom, as a run of one. With 5 and 9 listed, 6
	// leads to 9.
	IdRun_t GetNextIds ( uint64_t uFrom ) const override
	{
		// ids mostly ascend from call to call, so the next one is near
		const int64_t iFrom = m_iNext && GetID ( m_iNext - 1 ) >= uFrom ? 0 : m_iNext;
		// The search starts at the last place if the id before that is still below uFrom.
		// Otherwise the caller went back, and it starts at 0; without this an earlier id would be
		// missed.
		const int64_t iNext = m_iNext =
			vexSeekNear ( iFrom, m_tValues.GetLength (), [&] ( int64_t i ) { return GetID ( i ) < uFrom; } );
		// No listed id is left: DOCID_MAX marks the end.
		const uint64_t uNext = iNext < m_tValues.GetLength () ? GetID ( iNext ) : DOCID_MAX;
		return { uNext, uNext };
	}

private:
	const int64_t m_iNegative;	 ///< values: the greatest ids, which come first
	mutable int64_t m_iNext = 0; ///< among ascending ids: the first that was not below the last one asked for

	// The i-th id in unsigned order, though the values are sorted as signed ones. For -2, 3, 7
	// there is one negative value, so 0 and 1 give 3 and 7, and 2 gives -2, which is the id 2^64 -
	// 2.
	uint64_t GetID ( int64_t i ) const
	{
		const int64_t iPositive = m_tValues.GetLength () - m_iNegative;
		return uint64_t ( m_tValues[i < iPositive ? i + m_iNegative : i - iPositive] );
	}
};

class Filter_WeightValues final : public IFilter_Values
{
public:
	explicit Filter_WeightValues ( const CVexFilterSettings & tSettings ) : IFilter_Values ( tSettings )
	{
		m_bUsesAttrs = false;
	}
	bool Eval ( const CVexMatch & tMatch ) const override { return m_tValues.Has ( tMatch.m_iWeight ); }
};

// The kind of bounds is a template argument, so the test of a match doesn't have to look at the
// settings again.
template <typename TEST> class Filter_Range final : public IFilter_Attr<IFilter_Range>
{
public:
	using IFilter_Attr::IFilter_Attr;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( int64_t ( tMatch.GetAttr ( m_tLocator ) ), m_iMinValue, m_iMaxValue );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		// For a block from 10 to 20 and a range above 20, the greatest value fails an exclusive
		// bound but passes an inclusive one.
		return !IsKnownOfBlocks () || TEST::HasBlock ( int64_t ( GetBlockAttr ( pMin ) ),
										  int64_t ( GetBlockAttr ( pMax ) ), m_iMinValue, m_iMaxValue );
	}
};

template <typename TEST> class Filter_FloatRange final : public IFilter_Attr<FilterFloatRange_c>
{
public:
	using IFilter_Attr::IFilter_Attr;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( tMatch.GetAttrFloat ( m_tLocator ), m_fMinValue, m_fMaxValue );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		// The row has the bits of the float. They must be taken as they are, not converted:
		// 0x3F800000 is 1.0, not 1065353216.
		const auto fnFloat = [this] ( const uint32_t * pRow )
		{ return std::bit_cast<float> ( uint32_t ( GetBlockAttr ( pRow ) ) ); };
		return !IsKnownOfBlocks () || TEST::HasBlock ( fnFloat ( pMin ), fnFloat ( pMax ), m_fMinValue, m_fMaxValue );
	}
};

template <typename TEST> class Filter_IdRange final : public IFilter_Range
{
public:
	explicit Filter_IdRange ( const CVexFilterSettings & tSettings ) : IFilter_Range ( tSettings )
	{
		m_bUsesAttrs = false;
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// The bounds are stored as signed numbers but meant as ids: -1 is the greatest id here,
		// not one below 0.
		return TEST::Has ( tMatch.m_uDocID, uint64_t ( m_iMinValue ), uint64_t ( m_iMaxValue ) );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		return TEST::HasBlock (
			vexRowDocid ( pMin ), vexRowDocid ( pMax ), uint64_t ( m_iMinValue ), uint64_t ( m_iMaxValue ) );
	}
	/// With the bounds, even where these don't belong to the range.
	IdRun_t GetNextIds ( uint64_t uFrom ) const override
	{
		const uint64_t uMin = uint64_t ( m_iMinValue );
		const uint64_t uMax = uint64_t ( m_iMaxValue );
		// With an open left side the test is always true, and the stored minimum is not used.
		const uint64_t uFirst = TEST::IsAboveMin ( uFrom, uMin ) ? uFrom : uMin;
		// A start equal to the maximum still counts, even if the range excludes it; Eval() refuses
		// that id. For ids above 10 and up to 20, a start of 5 gives the run 10 to 20, and 21
		// gives the end mark.
		if ( !TEST::IsBelowMax ( uFirst, uMax ) && uFirst != uMax )
			return { DOCID_MAX, DOCID_MAX };
		// DOCID_MAX passes when the right side is open, and the run then has no other end.
		return { uFirst, TEST::IsBelowMax ( DOCID_MAX, uMax ) ? DOCID_MAX : uMax };
	}
};

template <typename TEST> class Filter_WeightRange final : public IFilter_Range
{
public:
	explicit Filter_WeightRange ( const CVexFilterSettings & tSettings ) : IFilter_Range ( tSettings )
	{
		m_bUsesAttrs = false;
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( int64_t ( tMatch.m_iWeight ), m_iMinValue, m_iMaxValue );
	}
};
} // namespace

IVexFilter * vexCreateIdFilter ( const CVexFilterSettings & tSettings )
{
	if ( tSettings.m_eType == FILTER_INTVALUES )
		return new Filter_IdValues ( tSettings );
	if ( tSettings.m_eType != FILTER_INTRANGE )
		return nullptr;
	// The lambda must name its return type: each kind of bounds makes another class, and the
	// branches of vexWithRange() need one common type.
	return vexWithRange ( tSettings,
		[&] ( auto tTest ) -> IVexFilter * { return new Filter_IdRange<decltype ( tTest )> ( tSettings ); } );
}

IVexFilter * vexCreateWeightFilter ( const CVexFilterSettings & tSettings )
{
	if ( tSettings.m_eType == FILTER_INTVALUES )
		return new Filter_WeightValues ( tSettings );
	if ( tSettings.m_eType != FILTER_INTRANGE )
		return nullptr;
	return vexWithRange ( tSettings,
		[&] ( auto tTest ) -> IVexFilter * { return new Filter_WeightRange<decltype ( tTest )> ( tSettings ); } );
}

IVexFilter * vexCreateIntFilter ( const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator, bool bSingle )
{
	if ( tSettings.m_eType == FILTER_INTRANGE )
		return vexWithRange ( tSettings,
			[&] ( auto tTest ) -> IVexFilter *
			{ return new Filter_Range<decltype ( tTest )> ( tLocator, tSettings ); } );
	if ( tSettings.m_eType != FILTER_INTVALUES )
		return nullptr;
	if ( !bSingle )
		return new Filter_Values ( tLocator, tSettings );
	// Relies on bSingle: the list must not be empty here.
	const int64_t iValue = tSettings.GetValues ()[0];
	if ( !tLocator.m_bDynamic && tLocator.m_iBitCount == 32 && tLocator.m_iBitOffset % 32 == 0 )
		return new Filter_SingleValueStatic32 ( tLocator, iValue );
	return new Filter_SingleValue ( tLocator, iValue );
}

IVexFilter * vexCreateFloatFilter ( const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator )
{
	// The type of the settings is not looked at, so the caller has to pass a range.
	return vexWithRange ( tSettings,
		[&] ( auto tTest ) -> IVexFilter *
		{ return new Filter_FloatRange<decltype ( tTest )> ( tLocator, tSettings ); } );
}
