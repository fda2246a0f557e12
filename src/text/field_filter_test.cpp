/*
 * Checks the regular expression filter through its public interface: the order of rules, the
 * handling of bad ones, the difference between an emptied and an unchanged text, and the error
 * messages. Make builds a filter from a list of rules, and Apply turns the buffer and length it
 * gets back into one string to compare.
 */
#include "text/field_filter.h"

#include <gtest/gtest.h>
#include <string>

using Filter_t = CVexRefcountedPtr<IVexFieldFilter>;

static Filter_t Make ( std::initializer_list<CVexString> dRules, CVexString & sError )
{
	CVexFieldFilterSettings tSettings;
	tSettings.m_dRegexps = dRules;
	return Filter_t ( vexCreateRegexpFilter ( tSettings, sError ) );
}

/// The filtered text, or "unchanged".
static std::string Apply ( const Filter_t & pFilter, const char * sText, int iLength = 0 )
{
	// Starts with stale bytes, so a filter that fails to clear the buffer does not pass as
	// "unchanged".
	vex::Vector_T<uint8_t> dOut{ 1, 2, 3 };
	int iOut = pFilter->Apply ( reinterpret_cast<const uint8_t *> ( sText ), iLength, dOut, false );
	if ( dOut.IsEmpty () )
		return iOut ? "a length without a text" : "unchanged";
	EXPECT_EQ ( iOut + 4, dOut.GetLength () );
	return reinterpret_cast<const char *> ( dOut.Begin () );
}

TEST ( FieldFilter, AppliesItsRulesInOrder )
{
	CVexString sError;
	// The first three rules are kept and the last four fail, each for a different reason; the
	// error expected below is that of the last.
	Filter_t pFilter = Make ( { "\\d+ => number", "  number=>word  ", "(\\w)-(\\w) => \\2\\1", "no arrow",
								  "a => b => c", "(a) => \\2", "x( => y" },
		sError );
	EXPECT_STREQ ( "\"x( => y\" is not a valid mapping: missing ): x(", sError.cstr () );

	CVexFieldFilterSettings tSettings;
	pFilter->GetSettings ( tSettings );
	std::string sRules;
	for ( const CVexString & sRule : tSettings.m_dRegexps )
		sRules += std::string ( sRule.scstr () ) + "|";
	EXPECT_EQ ( "\\d+ => number|number => word|(\\w)-(\\w) => \\2\\1|", sRules );

	Filter_t pClone ( pFilter->Clone () );
	for ( const Filter_t & pTested : { pFilter, pClone } )
	{
		// Each rule sees the result of the one before: 12 becomes "number", then "word", and x-y
		// becomes "yx".
		EXPECT_EQ ( "a word, yx", Apply ( pTested, "a 12, x-y" ) );
		// The length cuts the text to "12"; the whole of it would give "word word".
		EXPECT_EQ ( "word", Apply ( pTested, "12 3", 2 ) );
		EXPECT_EQ ( "unchanged", Apply ( pTested, "plain" ) );
		EXPECT_EQ ( "unchanged", Apply ( pTested, "" ) );
		EXPECT_EQ ( "unchanged", Apply ( pTested, nullptr ) );
	}
}

TEST ( FieldFilter, TellsAnEmptiedTextFromAnUnchangedOne )
{
	CVexString sError;
	Filter_t pFilter = Make ( { "\\d+ =>" }, sError );
	EXPECT_STREQ ( "", sError.scstr () );
	// The buffer holds just the four zeros here, so the helper returns an empty string.
	EXPECT_EQ ( "", Apply ( pFilter, "12345" ) );
	EXPECT_EQ ( "abc ", Apply ( pFilter, "abc 678" ) );
}

TEST ( FieldFilter, NamesTheFaultOfARule )
{
	const struct
	{
		const char * sRule;
		const char * sError;
	} dCases[] = { { "a", "mapping token (=>) not found" },
		{ "a => b => c", "mapping token (=>) found more than once" },
		{ "(a) => \\2",
			"\"(a) => \\2\" is not a valid mapping: Rewrite schema requests 2 matches, but the regexp only has "
			"1 parenthesized subexpressions." } };
	for ( const auto & tCase : dCases )
	{
		// Fresh for every case, so no message is left over from the one before.
		CVexString sError;
		Make ( { tCase.sRule }, sError );
		EXPECT_STREQ ( tCase.sError, sError.cstr () );
	}

	CVexIndexSettings tSettings;
	CVexString sError;
	EXPECT_TRUE ( vexRLPCheckConfig ( tSettings, sError ) );
	tSettings.m_eRlpMode = VEX_RLP_CHINESE;
	EXPECT_FALSE ( vexRLPCheckConfig ( tSettings, sError ) );
	EXPECT_EQ ( VEX_RLP_NONE, tSettings.m_eRlpMode );
}
