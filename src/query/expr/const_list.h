// Values in brackets and options in braces, as the parser collects them for one function.

#pragma once

#include "base/attr_types.h"
#include "base/owned_string.h"

#include <cstdint>
#include <vector>

/// The wider one of two types of numbers.
constexpr EVexAttr WidestNumericType ( EVexAttr a, EVexAttr b )
{
	if ( a == VEX_ATTR_FLOAT || b == VEX_ATTR_FLOAT )
		return VEX_ATTR_FLOAT;
	auto fnWide = [] ( EVexAttr e ) { return e == VEX_ATTR_BIGINT || e == VEX_ATTR_JSON_FIELD; };
	return fnWide ( a ) || fnWide ( b ) ? VEX_ATTR_BIGINT : VEX_ATTR_INTEGER;
}

/// Whole numbers until the first fraction comes, which makes all of them fractions; or texts.
class ConstList_c
{
public:
	std::vector<int64_t> m_dInts;
	std::vector<float> m_dFloats;
	std::vector<CVexString> m_dStrings; ///< without quotes and escapes
	EVexAttr m_eRetType = VEX_ATTR_INTEGER;
	bool m_bStrings = false;

	void Add ( int64_t iValue )
	{
		if ( m_eRetType == VEX_ATTR_FLOAT )
		{
			m_dFloats.push_back ( float ( iValue ) );
			return;
		}
		m_eRetType =
			WidestNumericType ( m_eRetType, iValue == int32_t ( iValue ) ? VEX_ATTR_INTEGER : VEX_ATTR_BIGINT );
		m_dInts.push_back ( iValue );
	}
	void Add ( float fValue )
	{
		if ( m_eRetType != VEX_ATTR_FLOAT )
		{
			m_dFloats.assign ( m_dInts.begin (), m_dInts.end () );
			m_dInts.clear ();
			m_eRetType = VEX_ATTR_FLOAT;
		}
		m_dFloats.push_back ( fValue );
	}
	void Add ( CVexString sValue )
	{
		m_bStrings = true;
		m_dStrings.push_back ( std::move ( sValue ) );
	}
};

struct CVexNamedVariant
{
	CVexString m_sKey;
	CVexString m_sValue; ///< null for a number
	int m_iValue = 0;
};
using MapArg_t = std::vector<CVexNamedVariant>;
