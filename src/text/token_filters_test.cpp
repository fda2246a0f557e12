/*
 * Runs the filters for bigrams, multiforms and plugins over small texts and compares the tokens
 * they give with the expected ones. The helpers wrap a plain tokenizer in one filter, set a text,
 * ask for tokens until null comes and print them into one string, so that a case fits on a line.
 * Several cases run a second time on a clone, which must behave like the filter it was made from.
 * Other tests step through the tokens by hand, since the place in the text, the source words and
 * the skipped positions can be asked only about the latest token.
 */
#include "base/plugin_host.h"
#include "base/test_folder.h"
#include "text/dictionary/wordforms.h"
#include "text/tokenizer.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sstream>
#include <string>
#include <vector>

namespace
{
using Tokenizer_t = CVexRefcountedPtr<IVexTokenizer>;

/// The tokens of a text, a "*" behind each that shares its position with the next.
std::string Tokens ( const Tokenizer_t & pTokenizer, const std::string & sText )
{
	std::string sResult;
	// The tokenizer works on the caller's own bytes, as the pointers it gives for a token's start
	// show. The text has to live for as long as tokens are read.
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
	{
		std::string sPrinted = reinterpret_cast<const char *> ( sToken );
		// The byte 3 stands between the two words of a pair. It is printed as "+", so that "a\3b"
		// becomes "a+b" and can be told from two tokens.
		for ( char & c : sPrinted )
			c = c == 3 ? '+' : c;
		// TokenIsBlended speaks of the token just given, so it is asked before the next GetToken.
		sResult += ( sResult.empty () ? "" : " " ) + sPrinted + ( pTokenizer->TokenIsBlended () ? "*" : "" );
	}
	return sResult;
}

// A failure gives an empty pointer and a reason in sError. The reference in pInner ends with this
// call, so the new filter lives on the one it took for itself.
Tokenizer_t AddPairs ( Tokenizer_t pInner, EVexBigram eMode, const char * sWords, CVexString & sError )
{
	CVexIndexSettings tSettings;
	tSettings.m_eBigramIndex = eMode;
	tSettings.m_sBigramFreqWords = sWords;
	return Tokenizer_t ( IVexTokenizer::CreateBigramFilter ( pInner.Ptr (), tSettings, sError ) );
}

Tokenizer_t Bigrams ( EVexBigram eMode, const char * sWords )
{
	CVexString sError;
	Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
	// With both switched on, the marks of sentences and zones come out as tokens, and the filter
	// has to show that it does not pair words across them.
	EXPECT_TRUE ( pInner->EnableZoneIndexing ( sError ) && pInner->EnableSentenceIndexing ( sError ) );
	return AddPairs ( pInner, eMode, sWords, sError );
}
} // namespace

TEST ( BigramFilter, PairsNeighbours )
{
	// Forty letters, the separator and "a" make 42 bytes, and that pair is built. With "ab" it
	// would be 43 bytes, so no pair comes and both words stand alone.
	const std::string sLong ( 40, 'x' );
	const struct
	{
		// In "the cat of the hat" the words "the" and "of" are frequent. FIRSTFREQ pairs wherever
		// the first word is one of them, which gives three pairs; BOTHFREQ wants both, which
		// leaves only "of the". The pair comes before its first word and shares that word's
		// position.
		EVexBigram eMode;
		std::string sText;
		std::string sExpected;
	} dCases[] = {
		{ VEX_BIGRAM_NONE, "a b", "a b" },
		{ VEX_BIGRAM_ALL, "a b c", "a+b* a b+c* b c" },
		{ VEX_BIGRAM_ALL, sLong + " a bc", sLong + "+a* " + sLong + " a+bc* a bc" },
		{ VEX_BIGRAM_ALL, sLong + " ab", sLong + " ab" },
		{ VEX_BIGRAM_FIRSTFREQ, "the cat of the hat", "the+cat* the cat of+the* of the+hat* the hat" },
		{ VEX_BIGRAM_BOTHFREQ, "the cat of the hat", "the cat of+the* of the hat" },
		{ VEX_BIGRAM_ALL, "a b. C d", "a+b* a b \x02 c+d* c d" },
	};
	for ( const auto & tCase : dCases )
	{
		// The list mixes spaces and commas, and its "The" must match the "the" of the text. The
		// modes NONE and ALL give the same tokens whatever the list says.
		Tokenizer_t pFilter = Bigrams ( tCase.eMode, "The of, then to" );
		EXPECT_EQ ( tCase.sExpected, Tokens ( pFilter, tCase.sText ) );
		EXPECT_EQ ( tCase.sExpected, Tokens ( Tokenizer_t ( pFilter->Clone ( VEX_CLONE_INDEX ) ), tCase.sText ) );
	}
	// Both filters wrap equal tokenizers and use one mode, so the difference can come only from
	// the list of words.
	EXPECT_NE ( Bigrams ( VEX_BIGRAM_BOTHFREQ, "a" )->GetSettingsFNV (),
		Bigrams ( VEX_BIGRAM_BOTHFREQ, "b" )->GetSettingsFNV () );

	CVexString sError;
	Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
	// A list of nothing but separators is refused, for in this mode no word could ever start a
	// pair.
	EXPECT_FALSE ( AddPairs ( pInner, VEX_BIGRAM_FIRSTFREQ, " , ", sError ) );
	EXPECT_STREQ ( "bigram_freq_words does not contain any valid words", sError.cstr () );
	// The failed attempt must not leave a reference behind; only the one held by pInner remains.
	EXPECT_EQ ( 1, pInner->GetRefcount () );
}

TEST ( BigramFilter, LeavesTheNameBehindTheMarkOfAZone )
{
	Tokenizer_t pFilter = Bigrams ( VEX_BIGRAM_ALL, "" );
	// The bytes are "a" at 0, a space at 1, the mark at 2, "h1" at 3 and 4, the closing mark at 5
	// and a space at 6.
	const std::string sText = "a \4h1\4 b";
	pFilter->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	EXPECT_STREQ ( "a", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_STREQ ( "\4", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	// To see whether "a" has a neighbour, the filter has to look at the mark early. The name of
	// the zone must still be unread, because the caller takes it from the buffer.
	EXPECT_STREQ ( "h1\4 b", pFilter->GetBufferPtr () );
	// Jumps over the name and its closing mark. From offset 6 only " b" is left, so "h1" never
	// comes out as a word.
	pFilter->SetBufferPtr ( sText.data () + 6 );
	EXPECT_STREQ ( "b", reinterpret_cast<char *> ( pFilter->GetToken () ) );
}

namespace
{
/// "a b c > x" as a rule, as the loader of wordforms makes it.
void AddRule ( CVexMultiformContainer & tContainer, const char * sRule )
{
	// The first source word is the key under which the rule is filed, the others go to m_dTokens.
	// So "a b c > x" is filed under "a" with the tokens "b" and "c" and the normal form "x" of
	// length 1.
	CVexMultiform tForm;
	CVexString sFirst;
	bool bSource = true;
	std::istringstream tWords ( sRule );
	for ( std::string sWord; tWords >> sWord; )
		if ( sWord == ">" )
			bSource = false;
		else if ( !bSource )
			tForm.m_dNormalForm.Add ( { sWord.c_str (), int ( sWord.size () ) } );
		else if ( sFirst.IsEmpty () )
			sFirst = sWord.c_str ();
		else
			tForm.m_dTokens.Add ( sWord.c_str () );

	// Rules that begin with the same word, such as "a b c" and "a b", are added to what Acquire
	// gives for that word.
	tContainer.Add ( tContainer.Acquire ( sFirst ), std::move ( tForm ) );
}
} // namespace

TEST ( MultiformFilter, ReplacesWordsByWords )
{
	// No Sort is called here. The longer "a b c" is added before "a b", so that "a b c d" gives "x
	// d" and not "ab c d".
	CVexMultiformContainer tContainer;
	for ( const char * sRule :
		{ "a b c > x", "a b > ab", "new york > nyc", "u s > us of", "one > two words", "c At > cat" } )
		AddRule ( tContainer, sRule );
	CVexTokenizerSettings tSettings;
	// Both "@" and "&" are blended: "york&york" comes once as a whole, marked as sharing its
	// position, and then as its two parts.
	tSettings.m_sBlendChars = "@, &";
	CVexString sError;
	Tokenizer_t pInner ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
	Tokenizer_t pFilter ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), &tContainer ) );
	pFilter->EnableTokenizedMultiformTracking ();
	const struct
	{
		// In "a a b c" the first "a" starts no rule, but the second must still be tried. The rule
		// "c At" does not fit "c aT", since the text arrives in small letters while the rule keeps
		// its capital. A blended word is replaced only if a rule covers all its parts: "new@york"
		// becomes "nyc" and keeps its parts, but "new@york@city" stays, although "new york" fits
		// its beginning.
		std::string sText;
		std::string sExpected;
	} dCases[] = {
		{ "a b c d", "x d" },
		{ "a b d", "ab d" },
		{ "a a b c", "a x" },
		{ "a b", "ab" },
		{ "a", "a" },
		{ "u s a b", "us of ab" },
		{ "one one a", "two words two words a" },
		{ "c at c aT", "c at c at" },
		{ "new york&york new york", "new york&york* york york nyc" },
		{ "new@york city", "nyc* new york city" },
		{ "new@york@city new", "new@york@city* new york city new" },
		{ "a@b@c@new@york new york", "a@b@c@new@york* a b c new york nyc" },
	};
	for ( const auto & tCase : dCases )
	{
		EXPECT_EQ ( tCase.sExpected, Tokens ( pFilter, tCase.sText ) ) << tCase.sText;
		EXPECT_EQ ( tCase.sExpected, Tokens ( Tokenizer_t ( pFilter->Clone ( VEX_CLONE_INDEX ) ), tCase.sText ) );
	}

	// whatever was read ahead for a rule comes out in the end
	std::string sMany, sManyExpected;
	// Each round ends with "new", which makes the filter look for "york" and find the "a" of the
	// next round. That "a" must not be lost as the start of "a b". Four words go in per round and
	// three come out.
	for ( int i = 0; i < 500; i++ )
	{
		sMany += "a b a new ";
		sManyExpected += std::string ( i ? " " : "" ) + "ab a new";
	}
	EXPECT_EQ ( sManyExpected, Tokens ( pFilter, sMany ) );

	CVexMultiformContainer tOther;
	// The wrapped tokenizer is the same, so the hashes can differ only through the rules.
	EXPECT_NE ( pFilter->GetSettingsFNV (),
		Tokenizer_t ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), &tOther ) )->GetSettingsFNV () );
	// Without rules there is nothing to replace, and the tokenizer comes back without a filter
	// around it.
	EXPECT_EQ ( pInner.Ptr (), Tokenizer_t ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), nullptr ) ).Ptr () );
}

TEST ( MultiformFilter, AppliesTheFirstRuleThatFits )
{
	// The fixed seed repeats the same rounds from run to run, so a failure can be looked into.
	std::mt19937 tRandom ( 4 );
	const auto fnWords = [&] ( size_t uWords )
	{
		std::vector<std::string> dWords ( uWords );
		// With only three letters the rules often overlap and begin alike, which brings the order
		// of the rules into play.
		for ( std::string & sWord : dWords )
			sWord = char ( 'a' + tRandom () % 3 );
		return dWords;
	};
	for ( int iRound = 0; iRound < 100; iRound++ )
	{
		std::map<std::vector<std::string>, int> hFiles;
		// A rule has one to four source words and comes from file 0, 1 or 2. If the same words are
		// drawn again, emplace keeps the first file, so no two rules of a round have equal
		// sources.
		for ( int i = 0; i < 12; i++ )
			hFiles.emplace ( fnWords ( 1 + tRandom () % 4 ), int ( tRandom () % 3 ) );
		CVexMultiformContainer tContainer;
		for ( const auto & [dWords, iFile] : hFiles )
		{
			CVexMultiform tForm;
			tForm.m_iFileId = iFile;
			CVexString sResult ( "" );
			for ( const std::string & sWord : dWords )
				sResult = vexFormat ( "%s%s", sResult.cstr (), sWord.c_str () );
			// The result names its rule: the words "a b" from file 1 give "ab1". A wrong choice
			// between rules therefore shows in the output.
			tForm.m_dNormalForm.Add ( { vexFormat ( "%s%d", sResult.cstr (), iFile ), 1 } );
			for ( size_t i = 1; i < dWords.size (); i++ )
				tForm.m_dTokens.Add ( dWords[i].c_str () );
			tContainer.Add ( tContainer.Acquire ( dWords[0].c_str () ), std::move ( tForm ) );
		}
		// The rules went in by the order of the map. Only after this call does the first fitting
		// rule mean the one that the search below picks.
		tContainer.Sort ();

		const std::vector<std::string> dText = fnWords ( 60 );
		std::string sText, sExpected;
		for ( const std::string & sWord : dText )
			sText += sWord + " ";
		for ( auto pWord = dText.begin (); pWord < dText.end (); )
		{
			// of the last file, and there the longest
			const std::vector<std::string> * pBest = nullptr;
			// The room left in the text is tested first, or std::equal would read past its end.
			// The pairs compare the file before the length: one word from file 2 beats four words
			// from file 1.
			for ( const auto & [dWords, iFile] : hFiles )
				if ( dText.end () - pWord >= int ( dWords.size () ) &&
					 std::equal ( dWords.begin (), dWords.end (), pWord ) &&
					 ( !pBest || std::pair ( iFile, dWords.size () ) > std::pair ( hFiles[*pBest], pBest->size () ) ) )
					pBest = &dWords;
			sExpected += sExpected.empty () ? "" : " ";
			// Without a rule one word is copied as it is, so the loop moves on in either case.
			// With a rule all its source words are used up, and the next search starts behind
			// them.
			for ( size_t i = 0; i < ( pBest ? pBest->size () : 1 ); i++ )
				sExpected += *pWord++;
			if ( pBest )
				sExpected += std::to_string ( hFiles[*pBest] );
		}
		Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
		ASSERT_EQ ( sExpected,
			Tokens ( Tokenizer_t ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), &tContainer ) ), sText ) );
	}
}

TEST ( MultiformFilter, PassesThePartsOfAnyBlendedWord )
{
	CVexMultiformContainer tContainer;
	AddRule ( tContainer, "new york > nyc" );
	CVexTokenizerSettings tSettings;
	tSettings.m_sBlendChars = "@";
	CVexString sError;
	Tokenizer_t pInner ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
	Tokenizer_t pFilter ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), &tContainer ) );
	// The sizes run from the smallest blended word to one of 200 parts, whose text takes 399
	// bytes. No part may be lost, however many there are.
	for ( int iParts : { 2, 3, 4, 9, 200 } )
	{
		std::string sText = "a";
		for ( int i = 1; i < iParts; i++ )
			sText += "@a";
		// One letter for each part and one "@" between them: 9 parts give 17 bytes.
		const size_t uLength = sText.size ();
		sText += " new york";
		pFilter->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
		ASSERT_TRUE ( pFilter->GetToken () );
		// SkipBlended counts the parts while passing them. The start and end asked for afterwards
		// still cover the whole blended word, and the next token is the first one behind it.
		EXPECT_EQ ( iParts, pFilter->SkipBlended () );
		EXPECT_EQ ( sText.data (), pFilter->GetTokenStart () );
		EXPECT_EQ ( sText.data () + uLength, pFilter->GetTokenEnd () );
		EXPECT_STREQ ( "nyc", reinterpret_cast<const char *> ( pFilter->GetToken () ) );
		EXPECT_FALSE ( pFilter->GetToken () );
	}
}

TEST ( MultiformFilter, TellsWhereItsTokensComeFrom )
{
	CVexRefcountedPtr<CVexMultiformContainer> pContainer ( new CVexMultiformContainer );
	AddRule ( *pContainer, "new york city > big apple" );
	CVexString sError;
	Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
	ASSERT_TRUE ( pInner->EnableZoneIndexing ( sError ) );
	Tokenizer_t pFilter ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), pContainer.Ptr () ) );
	pContainer = nullptr; // the filter keeps the rules that it uses
	// Needed for GetTokenizedMultiform, which fnSource prints below.
	pFilter->EnableTokenizedMultiformTracking ();

	const std::string sText = "in New York City new \4h1\4 york";
	pFilter->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	bool bHead = false;
	int iCount = 0;
	const auto fnSource = [&]
	{
		// Ordinary words have no source words and give null, which must not reach std::string. The
		// part behind the bar is cut from the text itself and so keeps its capitals.
		const char * sTokenized = reinterpret_cast<const char *> ( pFilter->GetTokenizedMultiform () );
		return std::string ( sTokenized ? sTokenized : "none" ) + "|" +
			   std::string ( pFilter->GetTokenStart (), pFilter->GetTokenEnd () );
	};

	EXPECT_STREQ ( "in", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_EQ ( "none|in", fnSource () );
	EXPECT_FALSE ( pFilter->WasTokenMultiformDestination ( bHead, iCount ) );
	EXPECT_STREQ ( "big", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	// All tokens of one replacement point to the full source, from the start of "New" to the end
	// of "City". The length, however, is that of the new word, 3 for "big".
	EXPECT_EQ ( "new york city|New York City", fnSource () );
	EXPECT_EQ ( 3, pFilter->GetLastTokenLen () );
	// The operands run from left to right, so bHead and iCount are filled before they are read.
	// Both words of the result report the count 2, but only the first is the head.
	EXPECT_TRUE ( pFilter->WasTokenMultiformDestination ( bHead, iCount ) && bHead && iCount == 2 );
	EXPECT_STREQ ( "apple", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_TRUE ( pFilter->WasTokenMultiformDestination ( bHead, iCount ) && !bHead && iCount == 2 );
	// The mark stands between this "new" and the later "york", so no rule can join them.
	EXPECT_STREQ ( "new", reinterpret_cast<char *> ( pFilter->GetToken () ) );

	// the mark was read ahead; its place still is the one behind it
	EXPECT_STREQ ( "\4", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_STREQ ( "h1\4 york", pFilter->GetBufferPtr () );
	// Skips the two letters of the name and the closing mark.
	pFilter->SetBufferPtr ( pFilter->GetBufferPtr () + 3 );
	EXPECT_STREQ ( "york", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_EQ ( nullptr, pFilter->GetToken () );
}

namespace
{
// Puts the number of skipped positions before each token: "4far" means that four were left out
// before "far".
std::string WithSkipped ( const Tokenizer_t & pTokenizer, const std::string & sText )
{
	std::string sResult;
	// The number of the field is what the test plugin prints as its last token, which is why the
	// expected texts end in ":1".
	pTokenizer->BeginField ( 1 );
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
		sResult +=
			std::to_string ( pTokenizer->GetOvershortCount () ) + reinterpret_cast<const char *> ( sToken ) + " ";
	// asking again must not ring the plugin's end of the field twice
	EXPECT_EQ ( nullptr, pTokenizer->GetToken () );
	return sResult;
}
} // namespace

TEST ( PluginFilter, LetsAPluginRewriteTheTokens )
{
	TestFolder_c tFolder;
	// The plugins compiled below are named without a path, so their folder has to be known before
	// the first filter is created.
	vexPluginInit ( tFolder.Folder ().c_str () );
	// drops "drop", doubles "twice", skips positions before "far", says at "open" how many data there are, closes each
	// field with what it was told
	ASSERT_TRUE ( tFolder.Compile ( "full.so", R"(
		#include <stdio.h>
		#include <stdlib.h>
		#include <string.h>
		struct user { char text[300]; int extra; };
		static int open = 0;
		int full_ver ( void ) { return 9; }
		int all_init ( void ** user, int fields, const char ** names, const char * options, char * error )
		{
			if ( !strcmp ( options, "early" ) && !fields ) return 1;
			struct user * u = calloc ( 1, sizeof ( *u ) );
			sprintf ( u->text, "%s:%s", options, fields ? names[fields - 1] : "" );
			*user = u;
			open++;
			strcpy ( error, "told to fail" );
			return !strcmp ( options, "fail" ) && fields;
		}
		void all_deinit ( void * user ) { free ( user ); open--; }
		int all_begin_document ( void * user, const char * options, char * error )
		{
			strcpy ( error, "no such option" );
			return strcmp ( options, "good" ) != 0;
		}
		void all_begin_field ( void * user, int field ) { sprintf ( strchr ( ((struct user *)user)->text, ':' ) + 1, "%d", field ); }
		char * all_push_token ( void * user, char * token, int * extra, int * delta )
		{
			if ( !strcmp ( token, "drop" ) ) return 0;
			if ( !strcmp ( token, "far" ) ) *delta = 5;
			if ( !strcmp ( token, "open" ) ) sprintf ( token, "%d", open );
			if ( !strcmp ( token, "long" ) ) { static char text[400]; memset ( text, 'x', 399 ); return text; }
			*extra = ((struct user *)user)->extra = !strcmp ( token, "twice" );
			return token;
		}
		char * all_get_extra_token ( void * user, int * delta )
		{
			struct user * u = user;
			if ( !u->extra ) return 0;
			*delta = u->extra == 1 ? 0 : 1;
			char * text = u->extra == 1 ? "twice" : u->text;
			u->extra = 0;
			return text;
		}
		int all_end_field ( void * user ) { return ((struct user *)user)->extra = 2; }
	)" ) );
	// This one announces extra tokens but has no function that gives them, and none to set up or
	// free data either. The filter has to do without each of them.
	ASSERT_TRUE ( tFolder.Compile ( "small.so", R"(
		int small_ver ( void ) { return 9; }
		char * keep_push_token ( void * user, char * token, int * extra, int * delta ) { *extra = 1; return token; }
	)" ) );

	CVexString sError;
	Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
	// The parts are the library, the prefix of its function names and the options for its init.
	Tokenizer_t pFilter ( IVexTokenizer::CreatePluginFilter ( pInner.Ptr (), "full.so:all:opt", sError ) );
	ASSERT_TRUE ( pFilter ) << sError.scstr ();
	// wrapped in another filter, the plugin still hears of the fields
	Tokenizer_t pPairs = AddPairs ( pFilter, VEX_BIGRAM_FIRSTFREQ, "far", sError );
	vex::Vector_T<const char *> dFields;
	dFields.Add ( "title" );
	ASSERT_TRUE ( pPairs->SetFilterSchema ( dFields, sError ) );
	// A dropped word leaves no gap, so "twice" shows 0. Its copy has the step 0 and shows 0 too.
	// The step 5 of "far" means four skipped positions. The last token comes from the end of the
	// field.
	EXPECT_EQ ( "0a 0twice 0twice 4far 0opt:1 ", WithSkipped ( pFilter, "a drop twice drop far" ) );
	// The pair takes over the four skipped positions, and "far" itself then has none. The plugin's
	// closing token is paired like any other word.
	EXPECT_EQ ( "0a 4far\3opt:1 0far 0opt:1 ", WithSkipped ( pPairs, "a far" ) );
	// The clone needs data of its own from the plugin, ready for use without another call of
	// SetFilterSchema.
	EXPECT_EQ ( "0a 0opt:1 ", WithSkipped ( Tokenizer_t ( pFilter->Clone ( VEX_CLONE_INDEX ) ), "a" ) );
	// The plugin returns 399 letters, and only as many as the token buffer takes come out.
	EXPECT_EQ ( "0" + std::string ( 129, 'x' ) + " 0opt:1 ", WithSkipped ( pFilter, "long" ) );
	EXPECT_TRUE ( pPairs->SetFilterOptions ( "good", sError ) );
	EXPECT_FALSE ( pPairs->SetFilterOptions ( "bad", sError ) );
	EXPECT_STREQ ( "no such option", sError.cstr () );

	// The filter in pPairs still holds the first plugin, so that one's data live on for now.
	pFilter = IVexTokenizer::CreatePluginFilter ( pInner.Ptr (), "full.so:all:fail", sError );
	// Init passed without fields when the filter was created, and fails now that there is one.
	// From then on the words go by untouched, even "drop".
	EXPECT_FALSE ( pFilter->SetFilterSchema ( dFields, sError ) );
	EXPECT_STREQ ( "told to fail", sError.cstr () );
	EXPECT_EQ ( "0a 0drop ", WithSkipped ( pFilter, "a drop" ) );

	// one that needs fields gets no words before they are known
	pFilter = IVexTokenizer::CreatePluginFilter ( pInner.Ptr (), "full.so:all:early", sError );
	// Init refused to start without fields, yet the filter was created. Until the fields are known
	// it passes the words on as they are.
	EXPECT_EQ ( "0drop 0far ", WithSkipped ( pFilter, "drop far" ) );
	ASSERT_TRUE ( pFilter->SetFilterSchema ( dFields, sError ) );
	// Lets go of the filter for pairs and with it of the first plugin, whose data would otherwise
	// be counted as open.
	pPairs = pFilter;
	// The count is 1 only if the plugin's data were freed after the failed init, too.
	EXPECT_EQ ( "01 0early:1 ", WithSkipped ( pFilter, "drop open" ) ) << "the data of the others are gone";

	// a plugin may have nothing but its push_token
	pFilter = IVexTokenizer::CreatePluginFilter ( pInner.Ptr (), "small.so:keep", sError );
	ASSERT_TRUE ( pFilter ) << sError.scstr ();
	EXPECT_TRUE ( pFilter->SetFilterSchema ( dFields, sError ) && pFilter->SetFilterOptions ( "x", sError ) );
	EXPECT_EQ ( "0a 0b ", WithSkipped ( pFilter, "a b" ) );

	EXPECT_EQ ( pInner.Ptr (), Tokenizer_t ( IVexTokenizer::CreatePluginFilter ( pInner.Ptr (), "", sError ) ).Ptr () );
	// The function push_token is the one that a plugin cannot lack. The library is found here, but
	// the prefix has no such function in it.
	EXPECT_FALSE ( IVexTokenizer::CreatePluginFilter ( pInner.Ptr (), "small.so:none", sError ) );
	EXPECT_STREQ ( "INTERNAL ERROR: plugin small.so:none loaded ok but lookup fails, error: "
				   "symbol none_push_token() not found in small.so",
		sError.cstr () );
}
