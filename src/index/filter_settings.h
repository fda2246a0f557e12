// One condition on an attribute, as plain data, and the trees that combine conditions with AND and OR.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <array>
#include <cstdint>
#include <limits>

/// A new one is compared and hashed in filter_settings.cpp, made into a filter by query/filter_factory.cpp, written
/// into logs by query/filter_text.cpp, and read from requests by probe/search_query.cpp.
enum FilterType_e : uint32_t
{
	FILTER_INTVALUES = 0,
	FILTER_INTRANGE = 1,
	FILTER_FLOATRANGE = 2,
	FILTER_STRING = 3,
	FILTER_NULL = 4,
	FILTER_USERVAR = 5, ///< the values of the variable that the first string names
	FILTER_STRINGLIST = 6,
	FILTER_EXPRESSION = 7 ///< the column name is the expression
};

enum MvaFunc_e : uint32_t
{
	MVA_FUNC_NONE = 0,
	MVA_FUNC_ANY = 1,
	MVA_FUNC_ALL = 2
};

struct CVexFilterSettings
{
	CVexString m_sAttrName;
	bool m_bExclude = false;
	bool m_bHasEqualMin = true; ///< the lower bound belongs to the range
	bool m_bHasEqualMax = true;
	bool m_bOpenLeft = false;
	bool m_bOpenRight = false;
	bool m_bIsNull = false;
	FilterType_e m_eType = FILTER_INTVALUES;
	MvaFunc_e m_eMvaFunc = MVA_FUNC_NONE;
	int64_t m_iMinValue = INT64_MIN;
	int64_t m_iMaxValue = INT64_MAX;
	float m_fMinValue = -std::numeric_limits<float>::infinity (); ///< of FILTER_FLOATRANGE, which has no others
	float m_fMaxValue = std::numeric_limits<float>::infinity ();
	vex::Vector_T<int64_t> m_dValues; ///< those that ascend need no copy
	vex::Vector_T<CVexString> m_dStrings;

	/// Ascending values that replace m_dValues and outlive every filter made from them.
	void SetExternalValues ( const int64_t * pValues, int iValues )
	{
		m_pValues = pValues;
		m_iValues = iValues;
	}
	VecTraits_T<const int64_t> GetValues () const
	{
		return m_pValues ? VecTraits_T<const int64_t> ( m_pValues, m_iValues )
						 : VecTraits_T<const int64_t> ( m_dValues.Begin (), m_dValues.GetLength () );
	}

	/// Tests for null and expressions equal nothing, not even themselves.
	bool operator== ( const CVexFilterSettings & rhs ) const;
	/// Of the condition; the column comes apart.
	uint64_t GetHash () const;

private:
	const int64_t * m_pValues = nullptr;
	int m_iValues = 0;

	std::array<bool, 5> GetBounds () const
	{
		return { m_bHasEqualMin, m_bHasEqualMax, m_bOpenLeft, m_bOpenRight, m_bIsNull };
	}
};

/// A leaf names a condition. An inner node combines two earlier items of its tree; the last item is the root.
struct FilterTreeItem_t
{
	int m_iLeft = -1;
	int m_iRight = -1;
	int m_iFilterItem = -1; ///< -1 for an inner node
	bool m_bOr = false;

	bool operator== ( const FilterTreeItem_t & rhs ) const = default;
	uint64_t GetHash () const;
};

/// Trees come from stored queries and from the log too, so this is to be asked before one is followed: every index is
/// in range, no item is reached twice, and the thread's stack is enough for the longest way down.
[[nodiscard]] bool vexIsFilterTreeSound (
	const vex::Vector_T<FilterTreeItem_t> & dTree, int64_t iFilters, CVexString & sError );
