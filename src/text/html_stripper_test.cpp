/*
 * Holds the stripper to tables of markup and the text that must be left of it, with one test for
 * its speed and one for the messages about bad settings. The cases of markup pass through Strip,
 * which strips a copy in place, lets CheckTrace hold the traced run against the same result, and
 * spells the marks in digits. CheckTrace needs the text as it was given, because the traced
 * offsets point into that.
 */
#include "text/html_entities.h"
#include "text/html_stripper.h"

#include <cstring>
#include <ctime>
#include <gtest/gtest.h>
#include <string>

/// Each byte that is left is the one of the text that it comes from, or stands for a character reference.
static void CheckTrace ( const CVexHTMLStripper & tStripper, const std::string & sText, const std::string & sStripped )
{
	std::string sTraced = sText;
	const std::vector<StrippedFrom_t> dFrom =
		tStripper.StripAndTrace ( reinterpret_cast<uint8_t *> ( sTraced.data () ) );
	ASSERT_EQ ( sStripped, sTraced.substr ( 0, dFrom.size () ) );
	uint32_t uBefore = 0;
	bool bZone = false; // within its name, which may have been written anew
	for ( size_t i = 0; i < dFrom.size (); i++ )
	{
		const auto [uStart, uEnd] = dFrom[i];
		// One zone mark opens the name and the next closes it. A tag cut off at the end of the
		// text leaves the flag set up to the last byte.
		bZone ^= sStripped[i] == 4;
		if ( uStart == uEnd )
		{
			EXPECT_TRUE ( bZone || uint8_t ( sStripped[i] ) <= ' ' ) << sText << ": " << i;
			continue;
		}
		// Sources may repeat but must not go back: &eacute; gives two bytes, and both come from
		// the whole reference.
		EXPECT_LE ( uBefore, uStart ) << sText << ": " << i;
		uBefore = uStart;
		if ( uEnd - uStart == 1 )
			EXPECT_EQ ( sText[uStart], sStripped[i] ) << sText << ": " << i;
		else
			EXPECT_TRUE ( sText[uStart] == '&' && sText[uEnd - 1] == ';' ) << sText << ": " << i;
	}
}

/// The stripped text, its marks as <3> and <4>.
static std::string Strip ( const CVexHTMLStripper & tStripper, std::string sText )
{
	const std::string sGiven = sText;
	tStripper.Strip ( reinterpret_cast<uint8_t *> ( sText.data () ) );
	// The string keeps its old length after stripping; c_str() cuts it at the new terminator.
	CheckTrace ( tStripper, sGiven, sText.c_str () );
	std::string sResult;
	for ( const char * p = sText.c_str (); *p; p++ )
		sResult += *p > 0 && *p < ' ' ? std::string ( "<" ) + char ( '0' + *p ) + ">" : std::string ( 1, *p );
	return sResult;
}

TEST ( HtmlStripper, LeavesTheText )
{
	CVexHTMLStripper tStripper ( true );
	CVexString sError;
	ASSERT_TRUE ( tStripper.SetIndexedAttrs ( "img=alt,title; A = href", sError ) );
	ASSERT_TRUE ( tStripper.SetRemovedElements ( "style, script", sError ) );
	// Longer than the 511 bytes in which a closing quote is looked for first, so the cases with it
	// reach the search through the rest of the text.
	const std::string sLong ( 600, 'x' );
	// Codes are taken modulo 0x110000, so &#x110041; gives 0x41, an A. A code below 32 leaves only
	// its semicolon; &#65 without a semicolon leaves nothing.
	const struct
	{
		std::string sText;
		std::string sExpected;
	} dCases[] = {
		{ "", "" },
		{ " <td>a", " a" },
		{ "un<b>bro</b>ken x<td>cell</td>y", "unbroken x cell y" },
		{ "a \t\r\n b\x03\x04 c", "a b c" },
		{ "&lt;b&gt; AT&amp;T &#65;&#x42; a&nbsp;b &apos;&eacute;&thetasym;", "<b> AT&T AB a b 'é\xCF\x91" },
		{ "&copy x &Amp; &; &#; &#65 &#31; &#x110041; &toolongname; & &", "&copy x &Amp; &; ; ; A &toolongname; & &" },
		{ "x<!-- a > b -->y<!DOCTYPE a \">\" b>z<?xml v > ?>w", "xyz ?>w" },
		{ "a <!-- gone", "a " },
		{ "a<?php echo", "a" },
		{ "1 < 2 <3 <- <", "1 < 2 <3 <- <" },
		{ "a <b never closed", "a " },
		{ "<img src=\"q.png\" ALT = \"red > fox\" title=tail>jumps", " red > fox tail jumps" },
		{ "<img alt='open>x <b>z", " open x z" },
		{ "Home<img alt=\"Sale &amp; &#82;ed\">Price", "Home Sale & Red Price" },
		{ "a<SCRIPT>var hidden=\"</b>\"</script>dog <style/>cat <script>rest", "a dog cat " },
		// the script holds its own closing tag: nothing more is lost than it ends
		{ "a<script>w('</script>')</script>b c", "a ') b c" },
		{ "a<!x", "a" },
		{ "a<div data-settings='{\"html\":\"<p>" + sLong + " it's</p>\"}' id=x>b", "a b" },
		{ "<img src=\"data:image/svg+xml,<svg xmlns='x'>" + sLong + "</svg>\"/>a", "a" },
		{ "<img title='" + sLong + " > end' alt=b>c", " " + sLong + " > end b c" },
		{ "<a id=\"x>link " + sLong + "<a id=\"y\">more", "link " + sLong + "more" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sExpected, Strip ( tStripper, tCase.sText ) ) << tCase.sText;
	tStripper.Strip ( nullptr );
}

/// Each value asks where it ends. With a look through the rest of the text for each of them, eight times the text would
/// take sixty times as long.
TEST ( HtmlStripper, ReadsLongTextsOfBrokenMarkupOnce )
{
	const CVexHTMLStripper tStripper ( true );
	// 520 bytes put the next quote beyond the near 511, so each value needs the far search. The
	// blank before each quote and the x behind it decide nothing there: the first search runs to
	// the end of the text, and its answer serves all later values.
	const std::string sWord ( 520, 'x' );
	for ( const std::string sTag : { "<a b= 'x>", "<!D \"x>" } )
	{
		const auto fnStrip = [&] ( int iTags )
		{
			std::string sText;
			std::string sExpected;
			for ( int i = 0; i < iTags; i++ )
			{
				sText += sTag + sWord;
				sExpected += sWord;
			}
			const clock_t iStart = clock ();
			tStripper.Strip ( reinterpret_cast<uint8_t *> ( sText.data () ) );
			const clock_t iTime = clock () - iStart;
			EXPECT_EQ ( 0, strcmp ( sExpected.c_str (), sText.c_str () ) ) << sTag;
			return iTime;
		};
		const clock_t iShort = fnStrip ( 5000 );
		// Linear work takes about 8 times as long for 8 times the tags, a search for each value
		// about 64 times; 30 lies between.
		EXPECT_GT ( 30 * iShort, fnStrip ( 40000 ) ) << sTag;
	}
}

TEST ( HtmlStripper, MarksParagraphsAndZones )
{
	CVexHTMLStripper tStripper ( true );
	CVexString sError;
	ASSERT_TRUE ( tStripper.SetIndexedAttrs ( "h1=title", sError ) );
	ASSERT_TRUE ( tStripper.SetRemovedElements ( "pre", sError ) );
	tStripper.EnableParagraphs ();
	ASSERT_TRUE ( tStripper.SetZones ( " H1 , sect*, b", sError ) );
	// h1 is a block and b is inline, but a zone comes first for both, so only zone marks are left.
	// pre is removed and still leaves its paragraph mark. In x<h1 the text ends before there is
	// room for the closing mark.
	const struct
	{
		const char * sText;
		const char * sExpected;
	} dCases[] = {
		{ "<p>one </p> <p> two</p>", "<3>one <3>two<3>" },
		{ "<P><H1>x</H1> y", "<4>h1<4>x<4>/h1<4>y" },
		{ "a<h1 title='a long title'>x</h1><p>y", "a a long title <4>h1<4>x<4>/h1<4>y" },
		{ "<sect>a<Section2>b<h2>c<br>d", "<4>sect<4>a<4>section2<4>b<3>c d" },
		{ "in<b>side</b>", "in<4>b<4>side<4>/b<4>" },
		{ "x<pre>gone</pre>y", "x<3>y" },
		{ "x<h1", "x<4>h1" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sExpected, Strip ( tStripper, tCase.sText ) ) << tCase.sText;
}

TEST ( HtmlStripper, NamesTheFaultInItsSettings )
{
	// One byte more than a name may have.
	const std::string sLong ( 256, 'x' );
	const struct
	{
		std::string sSpec;
		std::string sError;
	} dAttrs[] = {
		{ "img=alt; ;", "invalid character in tag name near ';'" },
		{ "img alt", "'=' expected near 'alt'" },
		{ "img=alt,,", "invalid character in attribute name near ','" },
		{ "img=alt title", "',' or ';' or end of line expected near 'title'" },
		{ sLong + "=a", "tag name too long near '=a'" },
		{ "a=" + sLong + ";", "attribute name too long near ';'" },
	};
	for ( const auto & tCase : dAttrs )
	{
		CVexString sError;
		// A new stripper for each case, since a failed call keeps the rules it had already added.
		EXPECT_FALSE ( CVexHTMLStripper ( true ).SetIndexedAttrs ( tCase.sSpec.c_str (), sError ) );
		EXPECT_EQ ( "SetIndexedAttrs(): " + tCase.sError, sError.scstr () );
	}
	CVexString sError;
	EXPECT_FALSE ( CVexHTMLStripper ( true ).SetZones ( "h1, 2x", sError ) );
	EXPECT_STREQ ( "unexpected char near '2x' in index_zones", sError.cstr () );
	EXPECT_FALSE ( CVexHTMLStripper ( true ).SetZones ( "h1 h2", sError ) );
	EXPECT_STREQ ( "unexpected char near 'h2' in index_zones", sError.cstr () );
	EXPECT_TRUE ( CVexHTMLStripper ( true ).SetZones ( nullptr, sError ) );
}
