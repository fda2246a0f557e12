#include "text/morphology/stem_ru.h"

#include <cstring>
#include <span>
#include <string_view>

using namespace std::literals;

namespace
{
/// An ending and how many letters go with it. A smaller number keeps the rest of the ending; 0 shields it from the
/// shorter endings behind it.
struct Ending_t
{
	std::string_view m_sText;
	int m_iRemove;
};

constexpr Ending_t DEAR[] = { { "чек", 3 }, { "чок", 3 }, { "нок", 3 }, { "чка", 3 }, { "нка", 3 }, { "чков", 4 },
	{ "нков", 4 }, { "чке", 3 }, { "нке", 3 }, { "чки", 3 }, { "нки", 3 }, { "чками", 5 }, { "нками", 5 },
	{ "чкой", 4 }, { "нкой", 4 }, { "чкам", 4 }, { "нкам", 4 }, { "чком", 4 }, { "нком", 4 }, { "чко", 3 },
	{ "нко", 3 }, { "чку", 3 }, { "нку", 3 }, { "чках", 4 }, { "нках", 4 }, { "чкою", 4 }, { "нкою", 4 } };

constexpr Ending_t ADJECTIVE[] = { { "ее", 2 }, { "ие", 2 }, { "ые", 2 }, { "ое", 2 }, { "ими", 3 }, { "ыми", 3 },
	{ "ей", 2 }, { "ий", 2 }, { "ый", 2 }, { "ой", 2 }, { "аем", 0 }, { "уем", 0 }, { "яем", 0 }, { "ем", 2 },
	{ "им", 2 }, { "ым", 2 }, { "ом", 2 }, { "его", 3 }, { "ого", 3 }, { "ему", 3 }, { "ому", 3 }, { "их", 2 },
	{ "ых", 2 }, { "ею", 2 }, { "ою", 2 }, { "ую", 2 }, { "юю", 2 }, { "ая", 2 }, { "яя", 2 } };

constexpr Ending_t PARTICIPLE[] = { { "анна", 2 }, { "енна", 2 }, { "янна", 2 }, { "яем", 2 }, { "анн", 1 },
	{ "енн", 1 }, { "янн", 1 }, { "анно", 2 }, { "енно", 2 }, { "янно", 2 }, { "анны", 2 }, { "енны", 2 },
	{ "янны", 2 }, { "авш", 2 }, { "ивш", 3 }, { "ывш", 3 }, { "явш", 2 }, { "ающ", 2 }, { "ащ", 1 }, { "яющ", 2 },
	{ "ящ", 1 }, { "ующ", 3 } };

constexpr Ending_t VERB[] = { { "ала", 3 }, { "ана", 3 }, { "яла", 3 }, { "яна", 3 }, { "ила", 3 }, { "ыла", 3 },
	{ "ена", 3 }, { "аете", 4 }, { "айте", 4 }, { "ьте", 3 }, { "уете", 4 }, { "яете", 4 }, { "яйте", 4 },
	{ "ейте", 4 }, { "уйте", 4 }, { "ите", 3 }, { "али", 3 }, { "яли", 3 }, { "или", 3 }, { "ыли", 3 }, { "ай", 2 },
	{ "яй", 2 }, { "ей", 2 }, { "уй", 2 }, { "ал", 2 }, { "ял", 2 }, { "ил", 2 }, { "ыл", 2 }, { "аем", 3 },
	{ "яем", 3 }, { "уем", 3 }, { "им", 2 }, { "ым", 2 }, { "ало", 3 }, { "ано", 3 }, { "яло", 3 }, { "яно", 3 },
	{ "ило", 3 }, { "ыло", 3 }, { "ено", 3 }, { "ает", 3 }, { "ают", 3 }, { "яет", 3 }, { "яют", 3 }, { "ят", 2 },
	{ "ует", 3 }, { "уют", 3 }, { "ит", 2 }, { "ыт", 2 }, { "аны", 3 }, { "яны", 3 }, { "ены", 3 }, { "аешь", 4 },
	{ "уешь", 4 }, { "яешь", 4 }, { "ать", 3 }, { "еть", 3 }, { "ить", 3 }, { "уть", 3 }, { "ыть", 3 }, { "ишь", 3 },
	{ "ять", 3 }, { "аю", 2 }, { "ую", 2 }, { "яю", 2 }, { "ю", 1 }, { "уя", 2 } };

constexpr Ending_t NOUN[] = { { "а", 1 }, { "ев", 2 }, { "ов", 2 }, { "ие", 2 }, { "ье", 2 }, { "е", 1 }, { "иями", 4 },
	{ "ями", 3 }, { "ами", 3 }, { "еи", 2 }, { "ии", 2 }, { "и", 1 }, { "ией", 3 }, { "ей", 2 }, { "ой", 2 },
	{ "ий", 2 }, { "иям", 3 }, { "ям", 2 }, { "ием", 3 }, { "ам", 2 }, { "ом", 2 }, { "о", 1 }, { "у", 1 }, { "ах", 2 },
	{ "иях", 3 }, { "ях", 2 }, { "ы", 1 }, { "ь", 1 }, { "ию", 2 }, { "ью", 2 }, { "ю", 1 }, { "ия", 2 }, { "ья", 2 },
	{ "я", 1 } };

/// A word whose positions count letters of two bytes, from its first vowel on.
class Word_c
{
public:
	Word_c ( const uint8_t * pText, int iLetters ) : m_pText ( pText ), m_iLetters ( iLetters ) {}

	int GetLength () const { return m_iLetters; }
	std::string_view At ( int i ) const { return { reinterpret_cast<const char *> ( m_pText ) + i * 2, 2 }; }
	/// The first iEnd letters end in the text.
	bool Ends ( int iEnd, std::string_view sText ) const
	{
		int iLength = int ( sText.size () );
		return iEnd * 2 >= iLength && !memcmp ( m_pText + iEnd * 2 - iLength, sText.data (), iLength );
	}
	/// Letters that the first ending found takes off the first iEnd letters.
	int Find ( std::span<const Ending_t> dEndings, int iEnd ) const
	{
		for ( const Ending_t & tEnding : dEndings )
			if ( Ends ( iEnd, tEnding.m_sText ) )
				return tEnding.m_iRemove;
		return 0;
	}
	int FindAdjectival ( int iEnd ) const
	{
		int iRemove = Find ( ADJECTIVE, iEnd );
		return iRemove ? iRemove + Find ( PARTICIPLE, iEnd - iRemove ) : 0;
	}

private:
	const uint8_t * m_pText;
	int m_iLetters;
};

bool IsVowel ( std::string_view sLetter )
{
	static constexpr std::string_view VOWELS = "аеёиоуыэюя";
	for ( size_t i = 0; i < VOWELS.size (); i += 2 )
		if ( VOWELS.substr ( i, 2 ) == sLetter )
			return true;
	return false;
}

bool IsGerundVowel ( std::string_view sLetter )
{
	return sLetter == "ы" || sLetter == "я" || sLetter == "и";
}

/// The letters of a perfective gerund's ending, its vowel included; 0 for other words.
int FindGerund ( const Word_c & tWord, const Word_c & tTail )
{
	int n = tTail.GetLength ();
	int iWord = tWord.GetLength ();
	if ( n >= 2 && tWord.Ends ( iWord, "в" ) )
	{
		std::string_view sBefore = tWord.At ( iWord - 2 );
		if ( IsGerundVowel ( sBefore ) )
			return 2;
		if ( sBefore == "а" )
			return tWord.Ends ( iWord, "авав" ) ? 4 : 2;
		return 0;
	}
	const auto fnVowelBefore = [&] ( int iLetters )
	{
		return iWord > iLetters &&
			   ( IsGerundVowel ( tWord.At ( iWord - iLetters - 1 ) ) || tWord.At ( iWord - iLetters - 1 ) == "а" );
	};
	if ( n >= 3 && tWord.Ends ( iWord, "вши" ) && fnVowelBefore ( 3 ) )
		return 4;
	if ( n >= 5 && tWord.Ends ( iWord, "вшись" ) && fnVowelBefore ( 5 ) )
		return 6;
	return 0;
}

/// The letters behind the first vowel that stay when the inflection is gone.
int CutInflection ( const Word_c & tWord, const Word_c & tTail )
{
	int n = tTail.GetLength ();
	if ( int iDear = tTail.Find ( DEAR, n ) )
		return n - iDear;
	if ( int iGerund = FindGerund ( tWord, tTail ) )
		return n - iGerund;
	if ( int iAdjectival = tTail.FindAdjectival ( n ) )
		return n - iAdjectival;
	if ( tTail.Ends ( n, "ся" ) || tTail.Ends ( n, "сь" ) )
	{
		n -= 2;
		if ( int iAdjectival = tTail.FindAdjectival ( n ) )
			return n - iAdjectival;
	}
	int iRemove = tTail.Find ( VERB, n );
	if ( iRemove && iRemove + 1 < n && tTail.Ends ( n - iRemove, "ов" ) )
		iRemove += 2;
	if ( !iRemove )
		iRemove = tTail.Find ( NOUN, n );
	return n - iRemove;
}
} // namespace

bool stem_ru_utf8 ( uint8_t * pWord, int iLength )
{
	if ( iLength & 1 )
		return false;
	const Word_c tWord ( pWord, iLength / 2 );
	int iVowel = 0;
	while ( iVowel < tWord.GetLength () && !IsVowel ( tWord.At ( iVowel ) ) )
		iVowel++;
	if ( iVowel == tWord.GetLength () )
		return false;

	const Word_c tTail ( pWord + ( iVowel + 1 ) * 2, tWord.GetLength () - iVowel - 1 );
	const auto fnRegion = [&] ( int i )
	{
		while ( i < tTail.GetLength () && IsVowel ( tTail.At ( i ) ) )
			i++;
		return i + 1;
	};
	int iR2 = fnRegion ( 0 );
	while ( iR2 < tTail.GetLength () && !IsVowel ( tTail.At ( iR2 ) ) )
		iR2++;
	iR2 = std::min ( fnRegion ( iR2 ), tTail.GetLength () );

	int iKept = CutInflection ( tWord, tTail );
	if ( iKept > 0 && ( tTail.Ends ( iKept, "и" ) || tTail.Ends ( iKept, "й" ) ) )
		iKept--;
	if ( iKept - iR2 >= 3 && tTail.Ends ( iKept, "ост" ) )
		iKept -= 3;
	else if ( iKept - iR2 >= 4 && tTail.Ends ( iKept, "ость" ) )
		iKept -= 4;
	if ( iKept > 2 && tTail.Ends ( iKept, "ейш" ) )
		iKept -= 3;
	else if ( iKept > 3 && tTail.Ends ( iKept, "ейше" ) )
		iKept -= 4;
	if ( iKept > 1 && tTail.Ends ( iKept, "нн" ) )
		iKept--;
	if ( iKept > 0 && tTail.Ends ( iKept, "ь" ) )
		iKept--;

	int iStem = ( iVowel + 1 + iKept ) * 2;
	pWord[iStem] = '\0';
	return iStem != iLength;
}
