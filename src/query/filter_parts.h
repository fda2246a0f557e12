// What filters are put together from: each part keeps one piece of a condition. Constructors take the pieces from the
// outermost part to the innermost one.

#pragma once

#include "index/packed_attrs.h"
#include "query/filter.h"
#include "query/value_conditions.h"

#include <utility>

template <typename BASE = IVexFilter> class IFilter_Attr : public BASE
{
public:
	template <typename... ARGS>
	explicit IFilter_Attr ( const CVexAttrLocator & tLocator, ARGS &&... tArgs )
		: BASE ( std::forward<ARGS> ( tArgs )... ), m_tLocator ( tLocator )
	{
	}

protected:
	const CVexAttrLocator m_tLocator;

	/// What is computed during a query is not in the rows of a block.
	bool IsKnownOfBlocks () const { return !m_tLocator.m_bDynamic; }
	/// From the row of a block, whose id comes first.
	uint64_t GetBlockAttr ( const uint32_t * pRow ) const { return GetRowAttr ( vexRowAttrs ( pRow ), m_tLocator ); }
};

/// Behind other conditions a filter may be asked for few rows: then it is not worth while to get the texts of all.
class AskedRows_c
{
public:
	void Count () const { m_iAsked++; }
	/// So many rows come next. True when it was asked for many of the last ones.
	bool Expect ( int64_t iRows ) const
	{
		m_bMany = std::exchange ( m_iAsked, 0 ) >= std::exchange ( m_iRows, iRows ) / 8;
		return m_bMany;
	}
	bool AreMany () const { return m_bMany; }

	/// For IVexFilter::ExpectRows(). Where texts lie side by side it is quicker to test one document after the other.
	bool ExpectTexts ( int64_t iRows ) const
	{
		constexpr uint32_t LOOK_AGAIN = 16;
		const bool bLook = !( m_uCalls++ % LOOK_AGAIN );
		m_bApart &= !bLook;
		return Expect ( iRows ) && ( bLook || m_bApart );
	}
	/// Whether the texts of these rows are worth calling. A cache line has so many of the units that places count.
	bool LieApart ( RowList_t dRows, const CVexAttrLocator & tLocator, int64_t iCacheLine ) const
	{
		if ( dRows.IsEmpty () || tLocator.m_bDynamic )
			return false;
		const uint64_t uFirst = GetRowAttr ( dRows[0], tLocator );
		const uint64_t uLast = GetRowAttr ( dRows.Last (), tLocator );
		const bool bApart = vexLieApart ( uFirst, uLast, dRows.GetLength (), iCacheLine );
		m_bApart |= bApart && uFirst && uLast; // empty ones have no place
		return bApart;
	}

private:
	mutable bool m_bMany = false;
	mutable int64_t m_iAsked = 0;
	mutable int64_t m_iRows = 0;
	mutable bool m_bApart = false; ///< some texts, when they were last looked at
	mutable uint32_t m_uCalls = 0;
};

class IFilter_Values : public IVexFilter
{
public:
	explicit IFilter_Values ( const CVexFilterSettings & tSettings ) : m_tValues ( tSettings.GetValues () ) {}

protected:
	const ValueList_c m_tValues;
};

class IFilter_Range : public IVexFilter
{
public:
	explicit IFilter_Range ( const CVexFilterSettings & tSettings )
		: m_iMinValue ( tSettings.m_iMinValue ), m_iMaxValue ( tSettings.m_iMaxValue )
	{
	}

protected:
	const int64_t m_iMinValue;
	const int64_t m_iMaxValue;
};

/// A range of fractions, from a condition of any kind with numbers.
class FilterFloatRange_c : public IVexFilter
{
public:
	explicit FilterFloatRange_c ( const CVexFilterSettings & tSettings )
	{
		const VecTraits_T<const int64_t> dValues = tSettings.GetValues ();
		const bool bValue = tSettings.m_eType == FILTER_INTVALUES && dValues.GetLength () == 1;
		if ( tSettings.m_eType == FILTER_FLOATRANGE )
		{
			m_fMinValue = tSettings.m_fMinValue;
			m_fMaxValue = tSettings.m_fMaxValue;
			return;
		}
		m_fMinValue = float ( bValue ? dValues[0] : tSettings.m_iMinValue );
		m_fMaxValue = float ( bValue ? dValues[0] : tSettings.m_iMaxValue );
	}

protected:
	float m_fMinValue;
	float m_fMaxValue;
};
