/*
 * Checks the matcher by a table of fixed cases and then by random patterns, whose verdicts are
 * compared with a short matcher that simply tries everything. Short and long patterns are both
 * made, since vexWildcardMatch() chooses its method by length and number of stars.
 */
#include "base/random.h"
#include "base/wildcard.h"

#include <gtest/gtest.h>
#include <string>

TEST ( Wildcard, MatchesWholeTexts )
{
	const std::string sLong ( 200, 'a' );
	const std::string sCyrillic = "\u0436";
	// 42 characters fill the whole decoded part of a non-ASCII text, so an x added behind them is
	// not seen.
	std::string s42;
	for ( int i = 0; i < 42; i++ )
		s42 += sCyrillic;
	const struct
	{
		std::string sPattern;
		std::string sText;
		bool bMatch;
	} dCases[] = { { "idx_*", "idx_main", true }, { "idx_*", "idx_", true }, { "idx_?", "idx_", false },
		{ "idx_%", "idx_", true }, { "idx_%", "idx_a", true }, { "idx_%", "idx_ab", false }, { "a\\*", "a*", true },
		{ "a\\*", "ab", false }, { "*\\b", "ab", false }, { "*\\b", "a\\b", true }, { "", "", false },
		{ "a", "", false }, { "*", "a", true }, { "a*b%c", "axxbc", true }, { "run%%", "run", true },
		{ "run%%", "runny", true }, { "run%*", "run", true }, { "*%n", "run", true }, { "*?*", "a", true },
		{ "a%\\*", "a*", true }, { "A", "a", false },
		// the whole text counts with many stars too, however long it is
		{ "x*a*b*c*d*e*f*g*h*i", "xabcdefghi", true }, { "x*a*b*c*d*e*f*g*h*i", "yxabcdefghi", false },
		{ "*a*a*a*a*a*a*a*a*a*a*a*b", sLong, false }, { "*a*a*a*a*a*a*a*a*a*a*a*b", sLong + "b", true },
		// of other than plain texts only the first 42 characters
		{ "*", sCyrillic, true }, { "?", sCyrillic, true }, { "a?c", "a" + sCyrillic + "c", true },
		{ "?*x", s42 + "x", false }, { std::string ( 42, '?' ), s42 + "x", true } };
	// "idx_%" fails on "idx_ab" because '%' takes the a and the b is left over.
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.bMatch, vexWildcardMatch ( tCase.sText.c_str (), tCase.sPattern.c_str () ) )
			<< tCase.sPattern << " " << tCase.sText;

	const int dCodes[] = { 0x436, '*', 0 };
	EXPECT_TRUE ( vexWildcardMatch ( s42.c_str (), "\u0436*", dCodes ) );
	EXPECT_FALSE ( vexWildcardMatch ( "plain", "\u0436*", dCodes ) );
}

TEST ( Wildcard, FindsTheLongestPlainPart )
{
	const struct
	{
		const char * sPattern;
		const char * sPart;
	} dCases[] = { { "ab*cd", "ab" }, { "*a?bcd%", "bcd" }, { "*", "" }, { "", "" }, { "word", "word" },
		{ "a**bc", "bc" },
		// by letters, not by bytes
		{ "*\u0436?ab*\u0436\u0436", "ab" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sPart, vexLongestPlainPart ( tCase.sPattern ) ) << tCase.sPattern;
}

namespace
{
bool MatchPlainly ( const char * s, const char * p )
{
	if ( !*p )
		return !*s;
	// Either a wildcard stands for nothing, or one character is taken; '*' then stays in place to
	// take more. A backslash has no special meaning here, so the random patterns contain none.
	bool bSkip = ( *p == '*' || *p == '%' ) && MatchPlainly ( s, p + 1 );
	bool bTake = *s && ( *p == '*' ? MatchPlainly ( s + 1, p )
								   : ( *p == '%' || *p == '?' || *p == *s ) && MatchPlainly ( s + 1, p + 1 ) );
	return bSkip || bTake;
}
} // namespace

TEST ( Wildcard, AgreesWithThePlainRules )
{
	// The fixed seed gives the same cases in each run.
	vexSrand ( 3 );
	int iMatches = 0;
	for ( int i = 0; i < 200000; i++ )
	{
		// At least one character on both sides: vexWildcardMatch() refuses empty texts, where the
		// plain rules would let "*" fit.
		std::string sText ( 1 + vexRand () % 8, 'a' );
		for ( char & c : sText )
			c = "ab"[vexRand () % 2];
		// Every tenth pattern may reach 24 characters, enough to pass the limits beyond which the
		// table is used; up to 8 characters always recurse.
		std::string sPattern ( 1 + vexRand () % ( i % 10 ? 8 : 24 ), 'a' );
		for ( char & c : sPattern )
			c = "abab*?%*"[vexRand () % 8];
		bool bMatch = MatchPlainly ( sText.c_str (), sPattern.c_str () );
		ASSERT_EQ ( bMatch, vexWildcardMatch ( sText.c_str (), sPattern.c_str () ) ) << sPattern << " " << sText;
		iMatches += bMatch;
	}
	// Agreement on mismatches alone would prove little.
	EXPECT_GT ( iMatches, 1000 );
}
