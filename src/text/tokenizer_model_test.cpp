// The tokenizer's fast loop against a slow and obvious one.

#include "text/utf8_tokenizer.h"

#include <gtest/gtest.h>
#include <random>
#include <string>
#include <sys/mman.h>
#include <vector>

namespace
{
// Letters and blend characters make up words; anything else but an ignored character ends one.
enum Kind_e
{
	SEPARATOR,
	LETTER,
	BLEND,
	BOUNDARY,
	SPECIAL,
	IGNORED
};

struct Char_t
{
	const char * m_sText;
	const char * m_sFolded;
	Kind_e m_eKind;
};

// The order matters: the test draws from the first five alone, four letters and a blend character,
// to get long words without separators. The byte FF is no UTF-8 and is expected to vanish without
// parting the word around it.
const Char_t CHARS[] = { { "a", "a", LETTER }, { "B", "b", LETTER }, { "7", "7", LETTER }, { "Ж", "ж", LETTER },
	{ "@", "@", BLEND }, { "&", "&", BLEND }, { " ", "", SEPARATOR }, { "\n", "", SEPARATOR }, { "€", "", SEPARATOR },
	{ ".", "", BOUNDARY }, { "(", "(", SPECIAL }, { "'", "", IGNORED }, { "\xFF", "", IGNORED } };

using Word_t = std::vector<const Char_t *>;

/// What a word gives: at most 42 characters and a little over 125 bytes.
Word_t Limit ( const Word_t & dWord )
{
	// The bytes are compared before a character is added, so the last one may pass 125. With the
	// characters above, at most two bytes each, 42 characters are 84 bytes, and the count decides.
	Word_t dResult;
	size_t uBytes = 0;
	for ( const Char_t * pChar : dWord )
		if ( dResult.size () < 42 && uBytes <= 125 )
		{
			dResult.push_back ( pChar );
			uBytes += strlen ( pChar->m_sFolded );
		}
	return dResult;
}

std::string Fold ( const Word_t & dWord )
{
	std::string sResult;
	for ( const Char_t * pChar : dWord )
		sResult += pChar->m_sFolded;
	return sResult;
}

struct Settings_t
{
	int m_iMinWordLen;
	int m_iVariants;
	bool m_bSkipPure;
};

// The variants come in a fixed order: whole, without blend characters, trimmed on both sides, at
// the head, at the tail. With all five, &a@b@ gives &a@b@, ab, a@b, a@b@ and &a@b.
std::vector<std::string> Variants ( const Word_t & dWord, int iVariants )
{
	const auto fnIsLetter = [] ( const Char_t * pChar ) { return pChar->m_eKind == LETTER; };
	auto tFirst = std::find_if ( dWord.begin (), dWord.end (), fnIsLetter );
	auto tLast = std::find_if ( dWord.rbegin (), dWord.rend (), fnIsLetter ).base ();
	if ( tFirst == dWord.end () )
		return { Fold ( dWord ) }; // its letters were cut off

	std::vector<std::string> dResult;
	// A trim at one end that has nothing to cut yields the whole word, which is given once and
	// first: for a@, trim_head gives a@ here and nothing further down. trim_both is not merged in
	// this way, so with trim_none it gives a@b twice.
	bool bWhole = ( iVariants & BLEND_TRIM_NONE ) || ( ( iVariants & BLEND_TRIM_HEAD ) && tFirst == dWord.begin () ) ||
				  ( ( iVariants & BLEND_TRIM_TAIL ) && tLast == dWord.end () );
	if ( bWhole )
		dResult.push_back ( Fold ( dWord ) );
	if ( iVariants & BLEND_TRIM_ALL )
	{
		Word_t dLetters;
		std::copy_if ( dWord.begin (), dWord.end (), std::back_inserter ( dLetters ), fnIsLetter );
		dResult.push_back ( Fold ( dLetters ) );
	}
	if ( iVariants & BLEND_TRIM_BOTH )
		dResult.push_back ( Fold ( Word_t ( tFirst, tLast ) ) );
	if ( ( iVariants & BLEND_TRIM_HEAD ) && tFirst != dWord.begin () )
		dResult.push_back ( Fold ( Word_t ( tFirst, dWord.end () ) ) );
	if ( ( iVariants & BLEND_TRIM_TAIL ) && tLast != dWord.end () )
		dResult.push_back ( Fold ( Word_t ( dWord.begin (), tLast ) ) );
	return dResult;
}

// Writes a token as the count of short words before it, a full stop if a boundary came before, a
// mark and the text: with a shortest length of 2, "a bc" gives "1 bc". The marks are a blank for a
// plain word, * for a blended one, _ for its part and ! for a special character.
std::string Model ( const Word_t & dText, const Settings_t & tSettings )
{
	std::string sResult;
	int iOvershort = 0;
	bool bBoundary = false;
	const auto fnEmit = [&] ( const std::string & sToken, char cMark )
	{
		// A part shows 0, as GetOvershortCount() does, but still resets the count: short parts
		// before it are forgotten, while those behind the last long one count for the next word.
		sResult += std::to_string ( cMark == '_' ? 0 : iOvershort ) + ( bBoundary ? "." : "" ) + cMark + sToken + " ";
		iOvershort = 0;
		bBoundary = false;
	};
	const auto fnTry = [&] ( const Word_t & dWord, char cMark )
	{
		if ( int ( Limit ( dWord ).size () ) >= tSettings.m_iMinWordLen )
			for ( const std::string & sToken : cMark == '*' ? Variants ( Limit ( dWord ), tSettings.m_iVariants )
															: std::vector<std::string>{ Fold ( Limit ( dWord ) ) } )
				fnEmit ( sToken, cMark );
		else
			iOvershort++;
	};

	// Ignored characters go first, so that a'b is one word and a boundary still meets the
	// separator behind an apostrophe.
	Word_t dChars;
	for ( const Char_t * pChar : dText )
		if ( pChar->m_eKind != IGNORED )
			dChars.push_back ( pChar );
	for ( size_t i = 0; i < dChars.size (); i++ )
	{
		if ( dChars[i]->m_eKind == SPECIAL )
			fnEmit ( dChars[i]->m_sFolded, '!' );
		// A boundary needs a separator directly behind it: "a. b" marks b, while "a.b" merely
		// parts the words.
		if ( dChars[i]->m_eKind == SEPARATOR && i && dChars[i - 1]->m_eKind == BOUNDARY )
			bBoundary = true;

		Word_t dWord;
		for ( ; i < dChars.size () && ( dChars[i]->m_eKind == LETTER || dChars[i]->m_eKind == BLEND ); i++ )
			dWord.push_back ( dChars[i] );
		if ( dWord.empty () )
			continue;
		// The loop went one past the word; the step back lets the outer loop reach that character,
		// which may be a special one.
		i--;

		std::vector<Word_t> dParts ( 1 );
		for ( const Char_t * pChar : dWord )
			if ( pChar->m_eKind == BLEND )
				dParts.push_back ( {} );
			else
				dParts.back ().push_back ( pChar );
		bool bPure =
			std::all_of ( dParts.begin (), dParts.end (), [] ( const Word_t & dPart ) { return dPart.empty (); } );
		// A word without blend characters, or of nothing else, has no parts. A pure one that
		// skip_pure drops does not count as short either.
		if ( dParts.size () == 1 || bPure )
		{
			if ( !bPure || !tSettings.m_bSkipPure )
				fnTry ( dWord, ' ' );
			continue;
		}
		fnTry ( dWord, '*' );
		// With a shortest length of 2, "a@b cd" gives a@b and then finds both parts too short. One
		// of the two is taken back, so cd gets a count of 1. With a length of 4 the whole is short
		// too, and all three count.
		const bool bWhole = int ( Limit ( dWord ).size () ) >= tSettings.m_iMinWordLen;
		const size_t uBefore = sResult.size ();
		for ( const Word_t & dPart : dParts )
			if ( !dPart.empty () )
				fnTry ( dPart, '_' );
		// the whole word has the place of a part that was too short
		if ( bWhole && sResult.size () == uBefore )
			iOvershort--;
	}
	return sResult;
}

std::string Real ( IVexTokenizer * pTokenizer, const std::string & sText )
{
	std::string sResult;
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
	{
		char cMark = pTokenizer->TokenIsBlended ()		 ? '*'
					 : pTokenizer->TokenIsBlendedPart () ? '_'
					 : pTokenizer->WasTokenSpecial ()	 ? '!'
														 : ' ';
		sResult += std::to_string ( pTokenizer->GetOvershortCount () ) + ( pTokenizer->GetBoundary () ? "." : "" ) +
				   cMark + reinterpret_cast<const char *> ( sToken ) + " ";
	}
	return sResult;
}
} // namespace

TEST ( Tokenizer, AgreesWithThePlainModel )
{
	std::mt19937 tRandom ( 3 );
	for ( int i = 0; i < 20000; i++ )
	{
		// One to 31 is every choice of variants but none, since a blend_mode without a variant is
		// refused.
		Settings_t tSettings = { int ( 1 + tRandom () % 4 ), int ( 1 + tRandom () % 31 ), tRandom () % 2 == 0 };
		CVexTokenizerSettings tConfig;
		tConfig.m_iMinWordLen = tSettings.m_iMinWordLen;
		tConfig.m_sPhraseBoundary = "U+2E";
		tConfig.m_sIgnoreChars = "U+27";
		tConfig.m_sBlendChars = "@, &";
		std::string sMode = tSettings.m_bSkipPure ? "skip_pure" : "";
		const char * dModes[] = { " trim_none", " trim_head", " trim_tail", " trim_both", " trim_all" };
		for ( int iMode = 0; iMode < 5; iMode++ )
			if ( tSettings.m_iVariants >> iMode & 1 )
				sMode += dModes[iMode];
		tConfig.m_sBlendMode = sMode.c_str ();
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tConfig, nullptr, sError ) );
		ASSERT_TRUE ( pTokenizer ) << sError.scstr ();
		pTokenizer->AddSpecials ( "(" );

		// several texts, so that none leaves anything behind; some with few separators and long words
		for ( int iText = 0; iText < 3; iText++ )
		{
			// The choice of five has no separator, so up to 59 characters make one word and can
			// pass the limit of 42.
			size_t uChars = tRandom () % 2 ? std::size ( CHARS ) : 5;
			Word_t dText;
			std::string sText;
			for ( int iChars = int ( tRandom () % 60 ); iChars; iChars-- )
			{
				dText.push_back ( &CHARS[tRandom () % uChars] );
				sText += dText.back ()->m_sText;
			}
			ASSERT_EQ ( Model ( dText, tSettings ), Real ( pTokenizer.Ptr (), sText ) )
				<< sText << "\nmode" << sMode << ", min_word_len " << tSettings.m_iMinWordLen;
		}
	}
}

namespace
{
using Exceptions_t = std::vector<std::pair<std::string, std::string>>;

bool IsModelLetter ( char c )
{
	return c >= 'a' && c <= 'z';
}

/// Where the exception ends that begins at iStart, or 0: it must end beside a separator, and a blank of it stands for
/// any run of blanks.
size_t MatchException ( const std::string & sText, size_t uStart, const std::string & sFrom )
{
	size_t u = uStart;
	for ( char c : sFrom )
	{
		if ( u >= sText.size () || sText[u] != c )
			return 0;
		for ( u++; c == ' ' && u < sText.size () && sText[u] == ' '; )
			u++;
	}
	// One side of the end must be no letter: c+ matches in "c+a", but b does not in "ba". The
	// exception must not be empty, or u - 1 could lie before the text.
	bool bEnds = u == sText.size () || !IsModelLetter ( sText[u] ) || !IsModelLetter ( sText[u - 1] );
	return bEnds ? u : 0;
}

std::string ModelWithExceptions ( const std::string & sText, const Exceptions_t & dExceptions, size_t uMinWordLen )
{
	std::string sResult;
	for ( size_t u = 0; u < sText.size (); )
	{
		size_t uEnd = 0;
		std::string sToken;
		// The longest match wins, whatever the order of the rules: "c+ a" is plusa, while "c+ b"
		// falls back to c+. The replacement is exempt from the shortest length.
		for ( const auto & [sFrom, sTo] : dExceptions )
			if ( size_t uMatched = MatchException ( sText, u, sFrom ); uMatched > uEnd )
			{
				uEnd = uMatched;
				sToken = "=" + sTo;
			}
		if ( !uEnd )
		{
			for ( uEnd = u; uEnd < sText.size () && IsModelLetter ( sText[uEnd] ); )
				uEnd++;
			sToken = sText.substr ( u, uEnd - u );
			if ( sToken.size () < uMinWordLen )
				sToken = "";
			// So no exception can begin at that separator: "a$a" gives a twice, while "a $a" gives
			// a and dollar.
			uEnd++; // the separator goes with the word
		}
		sResult += sToken.empty () ? "" : sToken + " ";
		u = uEnd;
	}
	return sResult;
}

/// The tokens of a text, a "=" before each that an exception made.
std::string Words ( IVexTokenizer * pTokenizer, const std::string & sText )
{
	std::string sResult;
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
		sResult += ( pTokenizer->WasTokenSynonym () ? "=" : "" ) +
				   std::string ( reinterpret_cast<const char *> ( sToken ) ) + " ";
	return sResult;
}
} // namespace

TEST ( Tokenizer, AgreesWithAPlainSearchForExceptions )
{
	const Exceptions_t dExceptions = { { "c+", "plus" }, { "c+ a", "plusa" }, { "a & b", "and" }, { "a b", "ab" },
		{ "$a", "dollar" }, { "b", "bee" }, { "& b", "andb" }, { "aa b c", "long" }, { "a b+", "last" } };
	CVexEmbeddedFiles tFiles;
	tFiles.m_bEmbeddedSynonyms = true;
	for ( const auto & [sFrom, sTo] : dExceptions )
		tFiles.m_dSynonyms.Add ( ( sFrom + " => " + sTo ).c_str () );

	std::mt19937 tRandom ( 9 );
	for ( size_t uMinWordLen : { 1, 2 } )
	{
		CVexTokenizerSettings tSettings;
		tSettings.m_sExceptions = "embedded";
		tSettings.m_iMinWordLen = int ( uMinWordLen );
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tSettings, &tFiles, sError ) );
		ASSERT_TRUE ( pTokenizer ) << sError.scstr ();
		for ( int i = 0; i < 50000; i++ )
		{
			std::string sText;
			for ( int iChars = int ( tRandom () % 40 ); iChars; iChars-- )
				sText += "aabbccdd    +&$"[tRandom () % 15];
			ASSERT_EQ ( ModelWithExceptions ( sText, dExceptions, uMinWordLen ), Words ( pTokenizer.Ptr (), sText ) )
				<< "'" << sText << "'";
		}
	}
}

TEST ( Tokenizer, GivesAnEscapedQueryTheWordsOfTheDocument )
{
	CVexEmbeddedFiles tFiles;
	tFiles.m_bEmbeddedSynonyms = true;
	for ( const char * sRule : { "c++ => cpp", "a b => ab", "$a => dollar", "(c) => copyright", "a & b => and" } )
		tFiles.m_dSynonyms.Add ( sRule );
	std::mt19937 tRandom ( 4 );
	for ( const char * sBlendChars : { "", "&", "@, U+2D, U+21" } )
	{
		CVexTokenizerSettings tSettings;
		tSettings.m_sExceptions = "embedded";
		tSettings.m_sBlendChars = sBlendChars;
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tSettings, &tFiles, sError ) );
		ASSERT_TRUE ( pTokenizer ) << sError.scstr ();
		CVexRefcountedPtr<IVexTokenizer> pQuery ( pTokenizer->Clone ( VEX_CLONE_QUERY ) );
		vexSetupQueryTokenizer ( pQuery.Ptr (), false, false, false );
		for ( int i = 0; i < 20000; i++ )
		{
			std::string sText, sEscaped;
			for ( int iChars = int ( tRandom () % 20 ); iChars; iChars-- )
			{
				sText += "aaabbbccc    ++&$()@-!|"[tRandom () % 23];
				// Operators get a backslash: (c) is sent as \(c\) and must still be found as the
				// exception.
				sEscaped += strchr ( "()|-!@~\"/^$<", sText.back () ) ? "\\" : "";
				sEscaped += sText.back ();
			}
			ASSERT_EQ ( Words ( pTokenizer.Ptr (), sText ), Words ( pQuery.Ptr (), sEscaped ) )
				<< "'" << sText << "', blend_chars " << sBlendChars;
		}
	}
}

TEST ( Tokenizer, TakesWordsAtOnceAsOneByOne )
{
	// texts end where the memory ends
	static constexpr size_t PAGE = 4096;
	// The second page is made unreadable and each text ends right before it, so that a read past
	// the end faults at once. At most 59 pieces of up to 18 letters are 1062 bytes, which the
	// first page holds.
	void * pPages = mmap ( nullptr, 2 * PAGE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0 );
	ASSERT_NE ( MAP_FAILED, pPages );
	uint8_t * pEnd = static_cast<uint8_t *> ( pPages ) + PAGE;
	ASSERT_EQ ( 0, mprotect ( pEnd, PAGE, PROT_NONE ) );

	const struct
	{
		const char * m_sBlendChars;
		const char * m_sBoundary;
		int m_iMinWordLen;
		// Whether TakePlainWords() is expected to find much to take. Blend and boundary characters
		// beyond ASCII should not hinder it, but an ASCII one or a shortest length of 2 should.
		bool m_bAtOnce;
	} dCases[] = { { "", "", 1, true }, { "U+E9", "U+2026", 1, true }, { "&", ".", 1, false }, { "", "", 2, false } };
	const std::string dOthers[] = { "\xC3\xA9", "\xD0\x96", "\xE2\x80\xA6", "\xFF", "&", ".", std::string ( 1, '\0' ) };
	std::mt19937 tRandom ( 43 );
	for ( const auto & tCase : dCases )
	{
		CVexTokenizerSettings tSettings;
		tSettings.m_sBlendChars = tCase.m_sBlendChars;
		tSettings.m_iMinWordLen = tCase.m_iMinWordLen;
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
		auto & tTokenizer = dynamic_cast<CVexTokenizer_UTF8<false> &> ( *pTokenizer.Ptr () );
		ASSERT_TRUE ( tTokenizer.SetBoundary ( tCase.m_sBoundary, sError ) ) << sError.scstr ();
		int64_t iAtOnce = 0;
		for ( int i = 0; i < 20000; i++ )
		{
			std::string sText;
			const uint32_t uOthers = tRandom () % 30;
			for ( uint32_t uPieces = tRandom () % 60; uPieces; uPieces-- )
				if ( tRandom () % 100 < uOthers )
					sText += dOthers[tRandom () % std::size ( dOthers )];
				else if ( tRandom () % 2 )
					sText.append ( 1 + tRandom () % 3, " ,-"[tRandom () % 3] );
				else
					for ( uint32_t uLetters = tRandom () % ( tRandom () % 10 ? 8 : 19 ); uLetters; uLetters-- )
						sText += "azAZ059_"[tRandom () % 8];

			const auto fnRead = [&] ( int iRoom )
			{
				// std::copy() returns the end of what it wrote, which is pEnd; the size back from
				// there is the start.
				const uint8_t * pText =
					std::copy ( sText.begin (), sText.end (), pEnd - sText.size () ) - sText.size ();
				tTokenizer.SetBuffer ( pText, int ( sText.size () ) );
				std::vector<std::string> dWords;
				while ( true )
				{
					ShortToken_t dTokens[20];
					// No words taken does not mean the end of the text: GetToken() goes on from
					// there, and its null ends the loop. A room of 0 gives the reading one by one.
					const int iTokens = iRoom ? tTokenizer.TakePlainWords ( dTokens, iRoom ) : 0;
					for ( int iToken = 0; iToken < iTokens; iToken++ )
						dWords.push_back ( reinterpret_cast<const char *> ( dTokens[iToken].GetText () ) );
					iAtOnce += iTokens;
					const uint8_t * sToken = tTokenizer.GetToken ();
					if ( !sToken )
						return dWords;
					dWords.push_back ( reinterpret_cast<const char *> ( sToken ) );
					// Words taken at once are stored bare, so a word marked by a boundary, a count
					// or blending must not be among them. A plain word after a boundary reads "ab
					// 100".
					if ( tTokenizer.GetBoundary () || tTokenizer.GetOvershortCount () || tTokenizer.TokenIsBlended () )
						dWords.back () += " " + std::to_string ( tTokenizer.GetBoundary () ) +
										  std::to_string ( tTokenizer.GetOvershortCount () ) +
										  std::to_string ( tTokenizer.TokenIsBlended () );
				}
			};
			ASSERT_EQ ( fnRead ( 0 ), fnRead ( int ( 1 + tRandom () % 20 ) ) ) << "'" << sText << "'";
		}
#ifdef __SSE2__
		// Guards against comparing nothing: both ways of reading would also agree if no word were
		// ever taken at once.
		EXPECT_EQ ( tCase.m_bAtOnce, iAtOnce > 10000 ) << tCase.m_sBlendChars;
#endif
	}
	munmap ( pPages, 2 * PAGE );
}
