/*
 * Shortens a Czech word in place by two passes of the same function: first a case ending, then a
 * possessive ending of what is left. Each pass looks up one rule by the end of the word and cuts
 * it. Where the rule says that the ending changed the consonant before it, a second table puts the
 * older consonant back. Only lengths pass between the steps; the terminator is written once, at
 * the end.
 */
#include "text/morphology/stem_cz.h"

#include "text/morphology/ending_table.h"

#include <cstring>
#include <string_view>

namespace
{
/// The tables compare single bytes of Windows-1250, while words are UTF-8. So the endings with accents never fit them,
/// and stored indexes rely on that.
consteval WordEnding_t Windows1250 ( const char * sText )
{
	struct Letter_t
	{
		std::string_view m_sUtf8;
		uint8_t m_uByte;
	};
	constexpr Letter_t LETTERS[] = { { "á", 0xE1 }, { "č", 0xE8 }, { "é", 0xE9 }, { "ě", 0xEC }, { "í", 0xED },
		{ "š", 0x9A }, { "ů", 0xF9 }, { "ý", 0xFD }, { "ž", 0x9E } };

	WordEnding_t tEnding;
	for ( std::string_view sRest = sText; !sRest.empty (); )
	{
		uint8_t uByte = uint8_t ( sRest[0] );
		size_t uLength = 1;
		for ( const Letter_t & tLetter : LETTERS )
			if ( sRest.starts_with ( tLetter.m_sUtf8 ) )
			{
				uByte = tLetter.m_uByte;
				uLength = 2;
			}
		// At compile time a throw is an error, so an ending with a letter that LETTERS lacks stops
		// the build.
		if ( uByte >= 0x80 && uLength == 1 )
			throw "a letter without a byte";
		tEnding.m_dText[tEnding.m_uLength++] = uByte;
		sRest.remove_prefix ( uLength );
	}
	tEnding.m_uMinWord = tEnding.m_uLength;
	return tEnding;
}

struct Rule_t
{
	WordEnding_t m_tEnding;
	// Bytes to cut at first. A palatalising rule leaves one letter of the ending, because PALATALS
	// needs it next to the consonant: "ich" cuts 2, so "vlcich" becomes "vlci".
	int m_iCut = 0;
	bool m_bPalatalise = false; ///< the sound before the ending has changed with it

	constexpr Rule_t () = default;
	/// For words longer than iLongerThan bytes.
	consteval Rule_t ( const char * sEnding, int iLongerThan, int iCut, bool bPalatalise )
		: m_tEnding ( Windows1250 ( sEnding ) ), m_iCut ( iCut ), m_bPalatalise ( bPalatalise )
	{
		// Replaces the minimum that Windows1250 took from the ending alone: "ech" with 5 needs
		// words of at least 6 bytes.
		m_tEnding.m_uMinWord = uint8_t ( iLongerThan + 1 );
	}
};

constexpr auto CASES = MakeEndingTable<Rule_t> ( { { "atech", 7, 5, false }, { "ětem", 6, 3, true },
	{ "atům", 6, 4, false }, { "ech", 5, 2, true }, { "ich", 5, 2, true }, { "ích", 5, 2, true }, { "ého", 5, 2, true },
	{ "ěmi", 5, 2, true }, { "emi", 5, 2, true }, { "ému", 5, 2, true }, { "ěte", 5, 2, true }, { "ěti", 5, 2, true },
	{ "iho", 5, 2, true }, { "ího", 5, 2, true }, { "ími", 5, 2, true }, { "imu", 5, 2, true }, { "ách", 5, 3, false },
	{ "ata", 5, 3, false }, { "aty", 5, 3, false }, { "ých", 5, 3, false }, { "ama", 5, 3, false },
	{ "ami", 5, 3, false }, { "ové", 5, 3, false }, { "ovi", 5, 3, false }, { "ými", 5, 3, false },
	{ "em", 4, 1, true }, { "es", 4, 2, true }, { "ém", 4, 2, true }, { "ím", 4, 2, true }, { "ům", 4, 2, false },
	{ "at", 4, 2, false }, { "ám", 4, 2, false }, { "os", 4, 2, false }, { "us", 4, 2, false }, { "ým", 4, 2, false },
	{ "mi", 4, 2, false }, { "ou", 4, 2, false }, { "e", 3, 0, true }, { "i", 3, 0, true }, { "í", 3, 0, true },
	{ "ě", 3, 0, true }, { "u", 3, 1, false }, { "y", 3, 1, false }, { "ů", 3, 1, false }, { "a", 3, 1, false },
	{ "o", 3, 1, false }, { "á", 3, 1, false }, { "é", 3, 1, false }, { "ý", 3, 1, false } } );

constexpr auto POSSESSIVES =
	MakeEndingTable<Rule_t> ( { { "ov", 5, 2, false }, { "ův", 5, 2, false }, { "in", 5, 1, true } } );

struct Palatal_t
{
	WordEnding_t m_tEnding;
	char m_sReplacement[3] = "";
};

// Each replacement is shorter than its ending, so writing it in place never runs past the old end.
// "praze" keeps its "e" under the rule for "e", fits "ze" here and becomes "prah".
constexpr auto PALATALS = MakeEndingTable<Palatal_t> ( { { Windows1250 ( "ci" ), "k" }, { Windows1250 ( "ce" ), "k" },
	{ Windows1250 ( "či" ), "k" }, { Windows1250 ( "če" ), "k" }, { Windows1250 ( "zi" ), "h" },
	{ Windows1250 ( "ze" ), "h" }, { Windows1250 ( "ži" ), "h" }, { Windows1250 ( "že" ), "h" },
	{ Windows1250 ( "čtě" ), "ck" }, { Windows1250 ( "čti" ), "ck" }, { Windows1250 ( "čtí" ), "ck" },
	{ Windows1250 ( "ště" ), "sk" }, { Windows1250 ( "šti" ), "sk" }, { Windows1250 ( "ští" ), "sk" } } );

/// Cuts the ending and returns the new length.
template <size_t N> int Cut ( const EndingTable_T<Rule_t, N> & tRules, uint8_t * pWord, int iLength )
{
	const Rule_t * pRule = iLength ? tRules.Find ( pWord, iLength ) : nullptr;
	if ( !pRule )
		return iLength;
	iLength -= pRule->m_iCut;
	if ( !pRule->m_bPalatalise )
		return iLength;
	const Palatal_t * pPalatal = PALATALS.Find ( pWord, iLength );
	// No consonant to restore, so just the letter that the rule had left goes: "hradech" is cut to
	// "hrade", then to "hrad".
	if ( !pPalatal )
		return iLength - 1;
	iLength -= pPalatal->m_tEnding.m_uLength;
	for ( const char * s = pPalatal->m_sReplacement; *s; s++ )
		pWord[iLength++] = uint8_t ( *s );
	return iLength;
}
} // namespace

bool stem_cz ( uint8_t * pWord, int iLength )
{
	// The case ending has to go first, as it hides the possessive one: "bratrovou" loses "ou", and
	// only then does "bratrov" end in "ov" and become "bratr".
	const int iStem = Cut ( POSSESSIVES, pWord, Cut ( CASES, pWord, iLength ) );
	pWord[iStem] = '\0';
	// Comparing lengths is enough, since each rule that applies makes the word shorter, even those
	// that cut 0 at first.
	return iStem != iLength;
}
