/*
 * Checks splitting, mirror weights, detection of Chinese text and the random generator against
 * fixed expectations.
 */
#include "base/random.h"
#include "base/utilities.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
std::string Join ( const vex::Vector_T<CVexString> & dParts )
{
	std::string sAll;
	// The bar after each part keeps empty ones visible: no parts give "", one empty part gives
	// "|".
	for ( const CVexString & sPart : dParts )
		sAll += std::string ( sPart.scstr () ) + "|";
	return sAll;
}
} // namespace

TEST ( Utilities, SplitTexts )
{
	vex::Vector_T<CVexString> dWords;
	vexSplit ( dWords, "  min-infix, a_1;x " );
	// A null text adds nothing and leaves the earlier words in place.
	vexSplit ( dWords, nullptr );
	EXPECT_EQ ( "min-infix|a_1|x|", Join ( dWords ) );

	const struct
	{
		const char * m_sText;
		const char * m_sParts;
	} dCases[] = { { "a:b", "a|b|" }, { "a::b:", "a||b|" }, { ":", "|" }, { "", "" }, { "a;b", "a|b|" } };
	for ( const auto & tCase : dCases )
	{
		vex::Vector_T<CVexString> dParts;
		vexSplit ( dParts, tCase.m_sText, ":;" );
		EXPECT_EQ ( tCase.m_sParts, Join ( dParts ) ) << tCase.m_sText;
	}
}

TEST ( Utilities, ShareWeightsBySpeed )
{
	const struct
	{
		int64_t m_dTimers[3];
		float m_dWeights[3];
	} dCases[] = { { { 10, 20, 0 }, { 60, 30, 10 } }, { { 10, 0, 0 }, { 90, 5, 5 } }, { { 0, 0, 0 }, { 1, 2, 3 } },
		{ { 10, 30, 30 }, { 60, 20, 20 } } };
	for ( const auto & tCase : dCases )
	{
		CVexFixedVector<int64_t> dTimers ( 3 );
		CVexFixedVector<float> dWeights ( 3 );
		for ( int i = 0; i < 3; i++ )
		{
			dTimers[i] = tCase.m_dTimers[i];
			// Starting weights of 1, 2 and 3 show whether the case without a known time leaves
			// them untouched.
			dWeights[i] = float ( i + 1 );
		}
		// With 10, 30 and 30 no time is unknown, so the full 100 is shared: the reciprocals add up
		// to 1/6, which gives 60, 20 and 20.
		RebalanceWeights ( dTimers, dWeights );
		for ( int i = 0; i < 3; i++ )
			EXPECT_FLOAT_EQ ( tCase.m_dWeights[i], dWeights[i] ) << tCase.m_dTimers[0] << " " << i;
	}
}

TEST ( Utilities, DetectChinese )
{
	auto fnDetect = [] ( const std::string & sText, int iLength = -1 )
	{
		return vexDetectChinese (
			reinterpret_cast<const uint8_t *> ( sText.c_str () ), iLength < 0 ? int ( sText.size () ) : iLength );
	};
	EXPECT_TRUE ( fnDetect ( "abc \u4e2d" ) );
	// Four bytes cover only "abc ", so the Chinese character lies beyond the length.
	EXPECT_FALSE ( fnDetect ( "abc \u4e2d", 4 ) );
	EXPECT_FALSE ( fnDetect ( "abc \u0436" ) );
	EXPECT_FALSE ( vexDetectChinese ( nullptr, 0 ) );
}

TEST ( Random, RepeatsItselfForASeed )
{
	const struct
	{
		uint32_t m_uSeed;
		uint32_t m_dValues[3];
	} dCases[] = { { 0, { 0x562C640B, 0x959407E5, 0x56592FBA } }, { 12345, { 0x5E782B39, 0x17227A06, 0xA3F1A80F } } };
	for ( const auto & tCase : dCases )
	{
		// The values are pinned, so a changed sequence fails here even if it still repeats itself.
		vexSrand ( tCase.m_uSeed );
		for ( uint32_t uValue : tCase.m_dValues )
			EXPECT_EQ ( uValue, vexRand () ) << tCase.m_uSeed;
	}
}
