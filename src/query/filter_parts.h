// What filters are put together from: each part keeps one piece of a filter's set-up.

#pragma once

#include "query/filter.h"
#include "query/value_conditions.h"

template <typename BASE = IVexFilter> class IFilter_Attr : public BASE
{
public:
	void SetLocator ( const CVexAttrLocator & tLocator ) override { m_tLocator = tLocator; }

protected:
	CVexAttrLocator m_tLocator;

	/// What is computed during a query is not in the rows of a block.
	bool IsKnownOfBlocks () const { return !m_tLocator.m_bDynamic; }
	/// From the row of a block, whose id comes first.
	uint64_t GetBlockAttr ( const uint32_t * pRow ) const { return GetRowAttr ( pRow + 2, m_tLocator ); }
};

template <typename BASE = IVexFilter> class IFilter_Values : public BASE
{
public:
	void SetValues ( const int64_t * pValues, int iValues ) override { m_tValues.Set ( pValues, iValues ); }

protected:
	ValueList_c m_tValues;
};

template <typename BASE = IVexFilter> class IFilter_Range : public BASE
{
public:
	void SetRange ( int64_t iMin, int64_t iMax ) override
	{
		m_iMinValue = iMin;
		m_iMaxValue = iMax;
	}

protected:
	int64_t m_iMinValue = 0;
	int64_t m_iMaxValue = 0;
};
