#include "text/morphology/stem_cz.h"

#include <cstring>
#include <span>
#include <string_view>

using namespace std::literals;

namespace
{
// The endings hold Windows-1250 bytes. Letters outside ASCII therefore never match UTF-8 text, and stored stems rely on
// it: written as letters of this file they would.
struct Ending_t
{
	int m_iMinLength; ///< the word must be longer
	std::string_view m_sText;
	int m_iRemove;
	bool m_bPalatalise;
};

constexpr Ending_t CASES[] = { { 7, "atech", 5, false },
	{ 6,
		"\xEC"
		"tem",
		3, true },
	{ 6, "at\xF9m", 4, false }, { 5, "ech", 2, true }, { 5, "ich", 2, true },
	{ 5,
		"\xED"
		"ch",
		2, true },
	{ 5, "\xE9ho", 2, true }, { 5, "\xECmi", 2, true }, { 5, "emi", 2, true }, { 5, "\xE9mu", 2, true },
	{ 5, "\xECte", 2, true }, { 5, "\xECti", 2, true }, { 5, "iho", 2, true }, { 5, "\xEDho", 2, true },
	{ 5, "\xEDmi", 2, true }, { 5, "imu", 2, true },
	{ 5,
		"\xE1"
		"ch",
		3, false },
	{ 5, "ata", 3, false }, { 5, "aty", 3, false },
	{ 5,
		"\xFD"
		"ch",
		3, false },
	{ 5, "ama", 3, false }, { 5, "ami", 3, false }, { 5, "ov\xE9", 3, false }, { 5, "ovi", 3, false },
	{ 5, "\xFDmi", 3, false }, { 4, "em", 1, true }, { 4, "es", 2, true }, { 4, "\xE9m", 2, true },
	{ 4, "\xEDm", 2, true }, { 4, "\xF9m", 2, false }, { 4, "at", 2, false }, { 4, "\xE1m", 2, false },
	{ 4, "os", 2, false }, { 4, "us", 2, false }, { 4, "\xFDm", 2, false }, { 4, "mi", 2, false },
	{ 4, "ou", 2, false }, { 3, "e", 0, true }, { 3, "i", 0, true }, { 3, "\xED", 0, true }, { 3, "\xEC", 0, true },
	{ 3, "u", 1, false }, { 3, "y", 1, false }, { 3, "\xF9", 1, false }, { 3, "a", 1, false }, { 3, "o", 1, false },
	{ 3, "\xE1", 1, false }, { 3, "\xE9", 1, false }, { 3, "\xFD", 1, false } };

constexpr Ending_t POSSESSIVES[] = { { 5, "ov", 2, false }, { 5, "\xF9v", 2, false }, { 5, "in", 1, true } };

constexpr struct
{
	std::string_view m_sFrom;
	std::string_view m_sTo;
} PALATALISATION[] = { { "ci", "k" }, { "ce", "k" }, { "\xE8i", "k" },
	{ "\xE8"
	  "e",
		"k" },
	{ "zi", "h" }, { "ze", "h" }, { "\x9Ei", "h" },
	{ "\x9E"
	  "e",
		"h" },
	{ "\xE8t\xEC", "ck" }, { "\xE8ti", "ck" }, { "\xE8t\xED", "ck" }, { "\x9At\xEC", "sk" }, { "\x9Ati", "sk" },
	{ "\x9At\xED", "sk" } };

bool Ends ( const uint8_t * pWord, int iLength, std::string_view sText )
{
	int iText = int ( sText.size () );
	return iLength >= iText && !memcmp ( pWord + iLength - iText, sText.data (), iText );
}

int Palatalise ( uint8_t * pWord, int iLength )
{
	for ( const auto & tRule : PALATALISATION )
		if ( Ends ( pWord, iLength, tRule.m_sFrom ) )
		{
			iLength -= int ( tRule.m_sFrom.size () );
			memcpy ( pWord + iLength, tRule.m_sTo.data (), tRule.m_sTo.size () );
			return iLength + int ( tRule.m_sTo.size () );
		}
	return iLength ? iLength - 1 : 0;
}

int RemoveEnding ( uint8_t * pWord, int iLength, std::span<const Ending_t> dEndings )
{
	for ( const Ending_t & tEnding : dEndings )
		if ( iLength > tEnding.m_iMinLength && Ends ( pWord, iLength, tEnding.m_sText ) )
		{
			iLength -= tEnding.m_iRemove;
			return tEnding.m_bPalatalise ? Palatalise ( pWord, iLength ) : iLength;
		}
	return iLength;
}
} // namespace

bool stem_cz ( uint8_t * pWord, int iLength )
{
	int iStem = RemoveEnding ( pWord, iLength, CASES );
	iStem = RemoveEnding ( pWord, iStem, POSSESSIVES );
	pWord[iStem] = '\0';
	return iStem != iLength;
}
