/*
 * Strips an Arabic word in its own buffer, in stages that depend on how many letters are left.
 * Marks go first, then one long prefix and one long suffix, then the forms of alef become one, and
 * words of four to seven letters lose single affixes or the letters of a pattern. Word_c holds the
 * caller's buffer and the current length, so each stage sees what the one before has left. After
 * the marks are gone, no stage takes a word below three letters.
 */
#include "text/morphology/stem_ar.h"

#include <cstring>
#include <span>
#include <string_view>

using namespace std::literals;

namespace
{
// Affixes of one length as one text.
constexpr std::string_view PREFIXES1 = "ابتسفلنوي";
constexpr std::string_view SUFFIXES1 = "اةتكنهي";
// The four letters here are two prefixes, "ال" and "لل". The length given to RemovePrefix or
// RemoveSuffix has to fit the table, as it alone tells where an entry ends.
constexpr std::string_view PREFIXES2 = "اللل";
constexpr std::string_view PREFIXES3 = "وللوالكالبالاستوبموبا";
constexpr std::string_view SUFFIXES2 = "وناتانينتنكمهننايا"
									   "هاتمكننيواماهموه";
constexpr std::string_view SUFFIXES3 = "تملهملتانتينكمل";

/// Letters that a word must have at certain places; they go, and the root stays. A letter "۲" stands for the letter at
/// place 2.
struct Pattern_t
{
	// A place of -1 is unused and ends the list. Places are listed in rising order, which
	// RemovePattern needs to correct them for letters already gone.
	struct Place_t
	{
		int m_iPlace = -1;
		std::string_view m_sLetter = {};
	} m_dPlaces[3];
};

// The first pattern that fits wins, so the order in these tables decides: a word of four letters
// with "م" at place 0 and "ا" at place 1, and no "ة" at its end, loses the "ا".
constexpr Pattern_t FOUR[] = { { { { 3, "ة" } } }, { { { 1, "ا" } } }, { { { 0, "م" } } }, { { { 2, "و" } } },
	{ { { 2, "ا" } } }, { { { 2, "ي" } } } };
constexpr Pattern_t FIVE[] = { { { { 0, "ت" }, { 2, "ا" } } }, { { { 0, "ا" }, { 2, "ت" } } },
	{ { { 0, "ا" }, { 3, "ا" } } }, { { { 0, "ا" }, { 2, "ا" } } }, { { { 2, "ا" }, { 4, "ة" } } },
	{ { { 3, "ا" }, { 4, "ن" } } }, { { { 2, "و" }, { 4, "ة" } } }, { { { 0, "ت" }, { 4, "ة" } } },
	{ { { 0, "ت" }, { 3, "ي" } } }, { { { 0, "م" }, { 4, "ة" } } }, { { { 0, "م" }, { 2, "ا" } } },
	{ { { 0, "م" }, { 3, "و" } } }, { { { 1, "ا" }, { 3, "و" } } }, { { { 1, "و" }, { 2, "ا" } } },
	{ { { 0, "م" }, { 3, "ا" } } }, { { { 0, "م" }, { 3, "ي" } } }, { { { 0, "ا" }, { 4, "ة" } } },
	{ { { 2, "ا" }, { 3, "ن" } } }, { { { 0, "م" }, { 1, "ن" } } }, { { { 0, "م" }, { 2, "ت" } } },
	{ { { 1, "ا" }, { 4, "ة" } } }, { { { 0, "ي" }, { 2, "ت" } } }, { { { 0, "ت" }, { 2, "ت" } } },
	{ { { 2, "ا" }, { 4, "ي" } } }, { { { 0, "ا" }, { 1, "ن" } } }, { { { 1, "ت" }, { 4, "و" } } },
	{ { { 0, "م" }, { 1, "ت" } } }, { { { 0, "ت" }, { 4, "ت" } } }, { { { 1, "ا" }, { 3, "ي" } } } };
constexpr Pattern_t FIVE_FALLBACK[] = {
	{ { { 0, "ت" } } }, { { { 0, "ا" } } }, { { { 0, "م" } } }, { { { 4, "ة" } } }, { { { 2, "ا" } } } };
// The fourth pattern takes "اعشوشب": "ا" is at place 0, "و" at place 3, and place 4 repeats the
// "ش" of place 2. These three go and "عشب" stays.
constexpr Pattern_t SIX[] = { { { { 0, "ا" }, { 1, "س" }, { 2, "ت" } } }, { { { 0, "م" }, { 3, "ا" }, { 5, "ة" } } },
	{ { { 0, "ا" }, { 2, "ت" }, { 4, "ا" } } }, { { { 0, "ا" }, { 3, "و" }, { 4, "۲" } } },
	{ { { 0, "م" }, { 1, "س" }, { 2, "ت" } } }, { { { 0, "م" }, { 2, "ا" }, { 4, "ي" } } } };
constexpr Pattern_t SIX_FALLBACK[] = { { { { 0, "ا" }, { 4, "ا" } } }, { { { 0, "م" }, { 1, "ت" } } } };

class Word_c
{
public:
	Word_c ( uint8_t * pText, int iLength ) : m_pText ( pText ), m_iLength ( iLength ) {}

	int GetLetters () const { return m_iLength / 2; }
	std::string_view At ( int i ) const { return { reinterpret_cast<const char *> ( m_pText ) + i * 2, 2 }; }
	void Replace ( int i, std::string_view sLetter ) { memcpy ( m_pText + i * 2, sLetter.data (), 2 ); }
	void Remove ( int i, int iLetters )
	{
		m_iLength -= iLetters * 2;
		// the last odd byte and the terminator move along
		memmove ( m_pText + i * 2, m_pText + ( i + iLetters ) * 2, m_iLength - i * 2 + 1 );
	}

	bool RemovePrefix ( std::string_view sPrefixes, int iLetters ) { return RemoveAffix ( sPrefixes, iLetters, 0 ); }
	bool RemoveSuffix ( std::string_view sSuffixes, int iLetters )
	{
		return RemoveAffix ( sSuffixes, iLetters, GetLetters () - iLetters );
	}
	bool RemovePattern ( std::span<const Pattern_t> dPatterns )
	{
		for ( const Pattern_t & tPattern : dPatterns )
		{
			if ( !Matches ( tPattern ) )
				continue;
			int iRemoved = 0;
			// Each removal shifts the later letters down by one. Places 0, 3 and 5 are therefore
			// removed at 0, 2 and 4 - 1 = 3.
			for ( const auto & tPlace : tPattern.m_dPlaces )
				if ( tPlace.m_iPlace >= 0 )
					Remove ( tPlace.m_iPlace - iRemoved++, 1 );
			return true;
		}
		return false;
	}

private:
	uint8_t * m_pText;
	int m_iLength; ///< bytes

	bool RemoveAffix ( std::string_view sAffixes, int iLetters, int iPlace )
	{
		// This also guards the suffixes: in a word with fewer letters than the suffix, iPlace is
		// negative.
		if ( GetLetters () < iLetters )
			return false;
		for ( size_t i = 0; i < sAffixes.size (); i += iLetters * 2 )
			if ( !memcmp ( m_pText + iPlace * 2, sAffixes.data () + i, iLetters * 2 ) )
			{
				Remove ( iPlace, iLetters );
				return true;
			}
		return false;
	}
	bool Matches ( const Pattern_t & tPattern ) const
	{
		static constexpr std::string_view DIGITS = "۰۱۲۳۴";
		for ( const auto & tPlace : tPattern.m_dPlaces )
		{
			if ( tPlace.m_iPlace < 0 )
				break;
			if ( tPlace.m_iPlace >= GetLetters () )
				return false;
			// The search gives a byte offset, and digits take two bytes: "۲" is found at 4, which
			// means place 2. Other letters are not found and are compared as they are.
			size_t uDigit = DIGITS.find ( tPlace.m_sLetter );
			if ( At ( tPlace.m_iPlace ) != ( uDigit == DIGITS.npos ? tPlace.m_sLetter : At ( int ( uDigit ) / 2 ) ) )
				return false;
		}
		return true;
	}
};

void StemFour ( Word_c & tWord )
{
	if ( !tWord.RemovePattern ( FOUR ) && !tWord.RemoveSuffix ( SUFFIXES1, 1 ) )
		tWord.RemovePrefix ( PREFIXES1, 1 );
}

void StemFive ( Word_c & tWord )
{
	if ( tWord.RemovePattern ( FIVE ) )
		return;
	// One letter goes at most, a suffix before a prefix, and the four that remain are tried again.
	// The fallback patterns get only words that neither table could shorten.
	if ( tWord.RemoveSuffix ( SUFFIXES1, 1 ) || tWord.RemovePrefix ( PREFIXES1, 1 ) )
		StemFour ( tWord );
	else
		tWord.RemovePattern ( FIVE_FALLBACK );
}

void StemSix ( Word_c & tWord )
{
	if ( tWord.RemovePattern ( SIX ) )
		return;
	if ( tWord.RemoveSuffix ( SUFFIXES1, 1 ) || tWord.RemovePrefix ( PREFIXES1, 1 ) )
		StemFive ( tWord );
	else
		tWord.RemovePattern ( SIX_FALLBACK );
}

void Normalise ( Word_c & tWord )
{
	for ( int i = 0; i < tWord.GetLetters (); )
	{
		std::string_view sLetter = tWord.At ( i );
		// Comparing the bytes of UTF-8 gives the order of the code points, so two comparisons
		// cover the whole range of marks.
		if ( ( sLetter >= "\u064B"sv && sLetter <= "\u0652"sv ) || sLetter == "\u0640" )
		{
			tWord.Remove ( i, 1 );
			// The next letter has moved to place i, so i stays; otherwise the second of two marks
			// in a row would be skipped.
			continue;
		}
		if ( sLetter == "ؤ" || sLetter == "ئ" || sLetter == "ء" )
			tWord.Replace ( i, "أ" );
		i++;
	}
}
} // namespace

bool stem_ar_utf8 ( uint8_t * pWord, int iLength )
{
	uint8_t dBefore[256];
	int iCompared = iLength < int ( sizeof ( dBefore ) ) ? iLength + 1 : int ( sizeof ( dBefore ) );
	memcpy ( dBefore, pWord, iCompared );

	Word_c tWord ( pWord, iLength );
	Normalise ( tWord );
	// Three letters go only from six or more and two only from exactly five, so at least three
	// remain. The suffixes below count again: eight letters without a prefix of three are five.
	if ( tWord.GetLetters () > 5 )
		tWord.RemovePrefix ( PREFIXES3, 3 );
	else if ( tWord.GetLetters () == 5 )
		tWord.RemovePrefix ( PREFIXES2, 2 );
	if ( tWord.GetLetters () > 5 )
		tWord.RemoveSuffix ( SUFFIXES3, 3 );
	else if ( tWord.GetLetters () == 5 )
		tWord.RemoveSuffix ( SUFFIXES2, 2 );
	// The longer affixes above contain only the bare "ا", so an "أ" did not count as part of them.
	// From here on it does, for single affixes and patterns, and so do the hamza letters that
	// Normalise made into "أ".
	for ( int i = 0; i < tWord.GetLetters (); i++ )
		if ( tWord.At ( i ) == "أ" || tWord.At ( i ) == "إ" || tWord.At ( i ) == "ٱ" )
			tWord.Replace ( i, "ا" );

	// A word that loses a letter here has six and goes on to StemSix; one that does not stays at
	// seven and is left alone.
	if ( tWord.GetLetters () == 7 && !tWord.RemoveSuffix ( SUFFIXES1, 1 ) )
		tWord.RemovePrefix ( PREFIXES1, 1 );
	switch ( tWord.GetLetters () )
	{
	case 4: StemFour ( tWord ); break;
	case 5: StemFive ( tWord ); break;
	case 6: StemSix ( tWord ); break;
	default: break;
	}
	return memcmp ( dBefore, pWord, iCompared ) != 0;
}
