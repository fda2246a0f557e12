/*
 * Cuts a Russian word to its stem and only ever shortens it: the result is a count of letters to
 * keep, and stem_ru_utf8 writes a zero byte there. The constructor splits the word behind its
 * first vowel, and lengths are letters of two bytes from that point on. Stem lets CutInflection
 * take the inflection, trying the tables in a fixed order, and then trims suffixes that now stand
 * at the end. Each step works on what the one before left, so another order gives other stems.
 */
#include "text/morphology/stem_ru.h"

#include "text/morphology/ending_table.h"

#include <string_view>

using namespace std::string_view_literals;

namespace
{
struct Rule_t
{
	WordEnding_t m_tEnding;
	int m_iCut; ///< letters; 0 keeps shorter endings from being found
};

// Each table holds the endings by their last letter; of one letter's, the first that fits counts.

constexpr auto DIMINUTIVES =
	MakeEndingTable<Rule_t> ( { { "чек", 3 }, { "чок", 3 }, { "нок", 3 }, { "чка", 3 }, { "нка", 3 }, { "чков", 4 },
		{ "нков", 4 }, { "чке", 3 }, { "нке", 3 }, { "чки", 3 }, { "нки", 3 }, { "чками", 5 }, { "нками", 5 },
		{ "чкой", 4 }, { "нкой", 4 }, { "чкам", 4 }, { "нкам", 4 }, { "чком", 4 }, { "нком", 4 }, { "чко", 3 },
		{ "нко", 3 }, { "чку", 3 }, { "нку", 3 }, { "чках", 4 }, { "нках", 4 }, { "чкою", 4 }, { "нкою", 4 } } );

// A cut of 0 sends the word on to the verbs: in "делаем" the entry "аем" is found before "ем",
// Find gives 0, and VERBS then takes all three letters and leaves "дел".
constexpr auto ADJECTIVES =
	MakeEndingTable<Rule_t> ( { { "ее", 2 }, { "ие", 2 }, { "ые", 2 }, { "ое", 2 }, { "ими", 3 }, { "ыми", 3 },
		{ "ей", 2 }, { "ий", 2 }, { "ый", 2 }, { "ой", 2 }, { "аем", 0 }, { "уем", 0 }, { "яем", 0 }, { "ем", 2 },
		{ "им", 2 }, { "ым", 2 }, { "ом", 2 }, { "его", 3 }, { "ого", 3 }, { "ему", 3 }, { "ому", 3 }, { "их", 2 },
		{ "ых", 2 }, { "ею", 2 }, { "ою", 2 }, { "ую", 2 }, { "юю", 2 }, { "ая", 2 }, { "яя", 2 } } );

// Looked up in what an adjective ending leaves. A cut shorter than its ending keeps letters that
// only had to be there: "читающий" loses "ий", then two letters of "ающ", and "чита" stays.
constexpr auto PARTICIPLES = MakeEndingTable<Rule_t> ( { { "анна", 2 }, { "енна", 2 }, { "янна", 2 }, { "яем", 2 },
	{ "анн", 1 }, { "енн", 1 }, { "янн", 1 }, { "анно", 2 }, { "енно", 2 }, { "янно", 2 }, { "анны", 2 }, { "енны", 2 },
	{ "янны", 2 }, { "авш", 2 }, { "ивш", 3 }, { "ывш", 3 }, { "явш", 2 }, { "ающ", 2 }, { "ащ", 1 }, { "яющ", 2 },
	{ "ящ", 1 }, { "ующ", 3 } } );

constexpr auto VERBS = MakeEndingTable<Rule_t> ( { { "ала", 3 }, { "ана", 3 }, { "яла", 3 }, { "яна", 3 }, { "ила", 3 },
	{ "ыла", 3 }, { "ена", 3 }, { "аете", 4 }, { "айте", 4 }, { "ьте", 3 }, { "уете", 4 }, { "яете", 4 }, { "яйте", 4 },
	{ "ейте", 4 }, { "уйте", 4 }, { "ите", 3 }, { "али", 3 }, { "яли", 3 }, { "или", 3 }, { "ыли", 3 }, { "ай", 2 },
	{ "яй", 2 }, { "ей", 2 }, { "уй", 2 }, { "ал", 2 }, { "ял", 2 }, { "ил", 2 }, { "ыл", 2 }, { "аем", 3 },
	{ "яем", 3 }, { "уем", 3 }, { "им", 2 }, { "ым", 2 }, { "ало", 3 }, { "ано", 3 }, { "яло", 3 }, { "яно", 3 },
	{ "ило", 3 }, { "ыло", 3 }, { "ено", 3 }, { "ает", 3 }, { "ают", 3 }, { "яет", 3 }, { "яют", 3 }, { "ят", 2 },
	{ "ует", 3 }, { "уют", 3 }, { "ит", 2 }, { "ыт", 2 }, { "аны", 3 }, { "яны", 3 }, { "ены", 3 }, { "аешь", 4 },
	{ "уешь", 4 }, { "яешь", 4 }, { "ать", 3 }, { "еть", 3 }, { "ить", 3 }, { "уть", 3 }, { "ыть", 3 }, { "ишь", 3 },
	{ "ять", 3 }, { "аю", 2 }, { "ую", 2 }, { "яю", 2 }, { "ю", 1 }, { "уя", 2 } } );

constexpr auto NOUNS = MakeEndingTable<Rule_t> ( { { "а", 1 }, { "ев", 2 }, { "ов", 2 }, { "ие", 2 }, { "ье", 2 },
	{ "е", 1 }, { "иями", 4 }, { "ями", 3 }, { "ами", 3 }, { "еи", 2 }, { "ии", 2 }, { "и", 1 }, { "ией", 3 },
	{ "ей", 2 }, { "ой", 2 }, { "ий", 2 }, { "иям", 3 }, { "ям", 2 }, { "ием", 3 }, { "ам", 2 }, { "ом", 2 },
	{ "о", 1 }, { "у", 1 }, { "ах", 2 }, { "иях", 3 }, { "ях", 2 }, { "ы", 1 }, { "ь", 1 }, { "ию", 2 }, { "ью", 2 },
	{ "ю", 1 }, { "ия", 2 }, { "ья", 2 }, { "я", 1 } } );

/// A bit for the second byte of each, below either first byte of Cyrillic letters.
constexpr auto VOWELS = []
{
	std::array<uint64_t, 2> dVowels{};
	constexpr std::string_view LETTERS = "аеёиоуыэюя";
	// The first byte picks the word and the second the bit: "а" is D0 B0 and sets bit 48 of the
	// first, "ё" is D1 91 and sets bit 17 of the second.
	for ( size_t i = 0; i < LETTERS.size (); i += 2 )
		dVowels[uint8_t ( LETTERS[i] ) & 1] |= uint64_t ( 1 ) << ( uint8_t ( LETTERS[i + 1] ) & 0x3F );
	return dVowels;
}();

/// The word as letters of two bytes. Endings are only looked for behind its first vowel; all lengths count from there.
class RussianWord_c
{
public:
	RussianWord_c ( const uint8_t * pWord, int iLetters )
		: m_sWord ( reinterpret_cast<const char *> ( pWord ), size_t ( iLetters ) * 2 )
	{
		int iFirst = 0;
		while ( iFirst < iLetters && !IsVowel ( iFirst ) )
			iFirst++;
		// Without a vowel iFirst equals iLetters and m_iEnd becomes -1, on which Stem keeps the
		// whole word. An empty word goes the same way.
		m_iStart = iFirst + 1;
		m_iEnd = iLetters - m_iStart;
	}

	/// Letters of the word that stay.
	int Stem ()
	{
		if ( m_iEnd < 0 ) // no vowel
			return int ( m_sWord.size () / 2 );
		int iKeep = CutInflection ();
		// At 0 the word ends in its first vowel, which Ends would see as well: the test for more
		// than 0 keeps the и of "ми".
		if ( iKeep > 0 && ( Ends ( iKeep, "и" ) || Ends ( iKeep, "й" ) ) )
			iKeep--;
		// Measured on the uncut word. "молодость" has 6 letters left and a region at 3, so "ост"
		// goes and "молод" stays; "гость" has no second vowel, its region is its end, and "гост"
		// stays.
		const int iRegion = FindRegion ();
		if ( iKeep - iRegion >= 3 && Ends ( iKeep, "ост" ) )
			iKeep -= 3;
		else if ( iKeep - iRegion >= 4 && Ends ( iKeep, "ость" ) )
			iKeep -= 4;
		if ( iKeep > 2 && Ends ( iKeep, "ейш" ) )
			iKeep -= 3;
		else if ( iKeep > 3 && Ends ( iKeep, "ейше" ) )
			iKeep -= 4;
		if ( iKeep >= 2 && Ends ( iKeep, "нн" ) )
			iKeep--;
		// Last, because a cut above can bare a soft sign: "друзьями" loses "ями", then this one,
		// and gives "друз".
		if ( iKeep >= 1 && Ends ( iKeep, "ь" ) )
			iKeep--;
		return m_iStart + iKeep;
	}

private:
	std::string_view m_sWord;
	int m_iStart; ///< the letter behind the first vowel
	int m_iEnd;

	bool IsVowel ( int i ) const
	{
		const uint8_t uLead = uint8_t ( m_sWord[size_t ( i ) * 2] );
		const uint8_t uNext = uint8_t ( m_sWord[size_t ( i ) * 2 + 1] );
		return ( uLead & 0xFE ) == 0xD0 && ( uNext & 0xC0 ) == 0x80 && ( VOWELS[uLead & 1] >> ( uNext & 0x3F ) & 1 );
	}
	/// Of the word, cut after iLength letters behind the first vowel.
	bool Ends ( int iLength, std::string_view sEnding ) const
	{
		return m_sWord.substr ( 0, size_t ( m_iStart + iLength ) * 2 ).ends_with ( sEnding );
	}

	// Hands the table only the letters behind the first vowel, so no ending found here reaches
	// into it. 0 stands for no ending as well as for a rule that cuts nothing.
	template <size_t N> int Find ( const EndingTable_T<Rule_t, N> & tTable, int iLength ) const
	{
		if ( iLength <= 0 )
			return 0;
		const Rule_t * pRule =
			tTable.Find ( reinterpret_cast<const uint8_t *> ( m_sWord.data () ) + m_iStart * 2, iLength * 2 );
		return pRule ? pRule->m_iCut : 0;
	}
	int FindAdjective ( int iLength ) const
	{
		const int iCut = Find ( ADJECTIVES, iLength );
		return iCut ? iCut + Find ( PARTICIPLES, iLength - iCut ) : 0;
	}
	/// The ending of "having done", its vowel included.
	int FindGerund () const
	{
		if ( m_iEnd >= 2 && Ends ( m_iEnd, "в" ) )
		{
			// Ends looks at the whole word, so this ending may take in the first vowel: "давав"
			// has 3 letters behind it, loses 4 and keeps "д".
			if ( Ends ( m_iEnd, "авав" ) )
				return 4;
			return EndsBehindVowel ( "в" ) ? 2 : 0;
		}
		if ( m_iEnd >= 3 && EndsBehindVowel ( "вши" ) )
			return 4;
		return m_iEnd >= 5 && EndsBehindVowel ( "вшись" ) ? 6 : 0;
	}
	bool EndsBehindVowel ( std::string_view sEnding ) const
	{
		const int iBefore = m_iEnd - int ( sEnding.size () / 2 );
		return Ends ( m_iEnd, sEnding ) &&
			   ( Ends ( iBefore, "ы" ) || Ends ( iBefore, "я" ) || Ends ( iBefore, "а" ) || Ends ( iBefore, "и" ) );
	}

	/// What is left; -1 when the first vowel goes too.
	int CutInflection () const
	{
		if ( const int iCut = Find ( DIMINUTIVES, m_iEnd ) )
			return m_iEnd - iCut;
		if ( const int iCut = FindGerund () )
			return m_iEnd - iCut;
		if ( const int iCut = FindAdjective ( m_iEnd ) )
			return m_iEnd - iCut;

		int iEnd = m_iEnd;
		// The reflexive ending goes even when nothing is found before it. "училась" has 6 letters
		// behind its first vowel, 4 without "сь", and then loses "ила" to give "уч".
		if ( iEnd >= 2 && ( Ends ( iEnd, "ся" ) || Ends ( iEnd, "сь" ) ) )
		{
			iEnd -= 2;
			if ( const int iCut = FindAdjective ( iEnd ) )
				return iEnd - iCut;
		}
		int iCut = Find ( VERBS, iEnd );
		if ( !iCut )
			return iEnd - Find ( NOUNS, iEnd );
		// The test leaves at least two letters, so "ов" lies wholly behind the first vowel:
		// "рисовать" becomes "рис", while "ковать" has one letter left and becomes "ков".
		if ( iCut + 1 < iEnd && Ends ( iEnd - iCut, "ов" ) )
			iCut += 2;
		return iEnd - iCut;
	}

	/// Where the endings that form new words may begin: behind the second vowel and its consonant.
	int FindRegion () const
	{
		const int iLetters = m_iStart + m_iEnd;
		int iFound = 0;
		for ( int i = m_iStart; i < iLetters; i++ )
			if ( IsVowel ( i - 1 ) && !IsVowel ( i ) && ++iFound == 2 )
				return i + 1 - m_iStart;
		return m_iEnd;
	}
};
} // namespace

bool stem_ru_utf8 ( uint8_t * pWord, int iLength )
{
	if ( iLength % 2 )
		return false;
	const int iStem = RussianWord_c ( pWord, iLength / 2 ).Stem () * 2;
	pWord[iStem] = '\0';
	return iStem != iLength;
}
