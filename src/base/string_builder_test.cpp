/*
 * Checks the exact text that nested blocks, growth, moves and the folding of errors and warnings
 * produce, and how base names are cut from paths.
 */
#include "base/string_builder.h"

#include <gtest/gtest.h>
#include <string>

TEST ( StringBuilder, SeparatesItemsOfNestedBlocks )
{
	StringBuilder_c tOut ( ", ", "[", "]" );
	tOut += "a";
	// An empty item must not leave a second separator behind "a".
	tOut += "";
	{
		// The inner block counts as one item of the outer one, so a ", " goes before its "(".
		ScopedComma_c tInner ( tOut, "; ", "(", ")" );
		tOut += "b";
		tOut.Appendf ( "%d", 5 );
	}
	{
		ScopedComma_c tEmpty ( tOut, "; ", "(", ")" );
	}
	// The value after a name belongs to the same item and gets no separator.
	tOut.AppendName ( "n" );
	tOut += "c";
	tOut.FinishBlocks ();
	EXPECT_STREQ ( "[a, (b; 5), \"n\":c]", tOut.cstr () );
}

TEST ( StringBuilder, ClosesEmptyBlocksAsAsked )
{
	StringBuilder_c tKept ( ",", "[", "]" );
	tKept.FinishBlock ( false );
	EXPECT_STREQ ( "[]", tKept.cstr () );
	StringBuilder_c tDropped ( ",", "[", "]" );
	tDropped.FinishBlock ( true );
	EXPECT_STREQ ( "", tDropped.cstr () );
}

TEST ( StringBuilder, GrowsUnderEveryKindOfItem )
{
	std::string sLong ( 3000, 'x' );
	StringBuilder_c tOut ( "|" );
	tOut.Appendf ( "%s", sLong.c_str () );
	tOut.Sprintf ( "%s", sLong.c_str () );
	tOut += sLong.c_str ();
	EXPECT_EQ ( sLong + "|" + sLong + "|" + sLong, tOut.cstr () );

	CVexString sMoved;
	tOut.MoveTo ( sMoved );
	// Three items of 3000 characters and two separators make 9002.
	EXPECT_EQ ( 9002, sMoved.Length () );
	// With its own terminator the literal has five zero bytes, so the moved text must be followed
	// by that many.
	EXPECT_EQ ( 0, memcmp ( sMoved.cstr () + 9002, "\0\0\0\0", 5 ) );
	EXPECT_TRUE ( tOut.IsEmpty () );
}

TEST ( Warner, FoldsErrorsAndWarningsIntoOneText )
{
	const struct
	{
		const char *sError, *sWarning, *sAll;
	} dCases[] = { { "e1", "w1", "ERRORS: e1; WARNINGS: w1" }, { "e1", "", "ERRORS: e1" }, { "", "w1", "WARNINGS: w1" },
		{ "", "", "" } };
	for ( const auto & tCase : dCases )
	{
		Warner_c tWarner ( ", " );
		tWarner.Err ( "%s", tCase.sError );
		tWarner.Warn ( "%s", tCase.sWarning );
		CVexString sAll;
		tWarner.MoveAllTo ( sAll );
		EXPECT_STREQ ( tCase.sAll, sAll.scstr () );
	}
}

TEST ( GetBaseName, CutsFolders )
{
	EXPECT_STREQ ( "c", GetBaseName ( "/a/b/c" ) );
	EXPECT_STREQ ( "", GetBaseName ( "a/" ) );
	EXPECT_STREQ ( "c", GetBaseName ( "a\\c" ) );
	EXPECT_EQ ( nullptr, GetBaseName ( "" ) );
}
