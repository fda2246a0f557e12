#include "text/morphology/stem_en.h"

#include <algorithm>
#include <cstring>
#include <string_view>

using namespace std::literals;

namespace
{
constexpr bool IsVowel ( uint8_t c )
{
	return c == 'a' || c == 'e' || c == 'i' || c == 'o' || c == 'u' || c == 'y';
}

constexpr bool IsLiEnding ( uint8_t c )
{
	return "cdeghkmnrt"sv.find ( char ( c ) ) != std::string_view::npos;
}

struct Rule_t
{
	std::string_view m_sSuffix;
	std::string_view m_sReplacement = {};
};

// Whole words that the rules would get wrong, and frequent ones that they need not see.
constexpr Rule_t WORDS[] = { { "skies", "sky" }, { "dying", "die" }, { "lying", "lie" }, { "tying", "tie" },
	{ "idly", "idl" }, { "gently", "gentl" }, { "singly", "singl" }, { "ugly", "ugli" }, { "only", "onli" },
	{ "early", "earli" }, { "innings", "inning" }, { "outings", "outing" }, { "cannings", "canning" }, { "sky", "sky" },
	{ "news", "news" }, { "howe", "howe" }, { "inning", "inning" }, { "outing", "outing" }, { "canning", "canning" },
	{ "proceed", "proceed" }, { "exceed", "exceed" }, { "succeed", "succeed" }, { "and", "and" }, { "the", "the" },
	{ "you", "you" }, { "for", "for" }, { "her", "her" }, { "she", "she" }, { "but", "but" }, { "had", "had" },
	{ "that", "that" }, { "with", "with" }, { "said", "said" }, { "from", "from" }, { "was", "wa" }, { "his", "hi" } };

// Longer suffixes stand before the shorter ones that they end in.
constexpr Rule_t STEP2[] = { { "ization", "ize" }, { "ational", "ate" }, { "fulness", "ful" }, { "ousness", "ous" },
	{ "iveness", "ive" }, { "tional", "tion" }, { "biliti", "ble" }, { "lessli", "less" }, { "entli", "ent" },
	{ "ation", "ate" }, { "alism", "al" }, { "aliti", "al" }, { "ousli", "ous" }, { "iviti", "ive" },
	{ "fulli", "ful" }, { "enci", "ence" }, { "anci", "ance" }, { "abli", "able" }, { "izer", "ize" },
	{ "ator", "ate" }, { "alli", "al" }, { "bli", "ble" }, { "ogi", "og" } };
constexpr Rule_t STEP3[] = { { "ational", "ate" }, { "tional", "tion" }, { "alize", "al" }, { "icate", "ic" },
	{ "iciti", "ic" }, { "ative" }, { "ical", "ic" }, { "ness" }, { "ful" } };
constexpr Rule_t STEP4[] = { { "ement" }, { "ance" }, { "ence" }, { "able" }, { "ible" }, { "ment" }, { "ant" },
	{ "ent" }, { "ism" }, { "ate" }, { "iti" }, { "ous" }, { "ive" }, { "ize" }, { "ion" }, { "al" }, { "er" },
	{ "ic" } };

/// Suffixes end in few letters: most words leave a step at the first look.
template <size_t N> constexpr uint32_t LastLetters ( const Rule_t ( &dRules )[N] )
{
	uint32_t uMask = 0;
	for ( const Rule_t & tRule : dRules )
		uMask |= 1u << ( tRule.m_sSuffix.back () - 'a' );
	return uMask;
}

class Stemmer_c
{
public:
	Stemmer_c ( uint8_t * pWord, int iLength ) : m_pWord ( pWord ), m_iLength ( iLength ) {}

	int Stem ()
	{
		bool bWroteY = MarkConsonantY ();
		FindRegions ();
		Step1a ();
		Step1b ();
		Step1c ();
		Step2 ();
		Step3 ();
		Step4 ();
		Step5 ();
		if ( bWroteY )
			std::replace ( m_pWord, m_pWord + m_iLength, uint8_t ( 'Y' ), uint8_t ( 'y' ) );
		return m_iLength;
	}

private:
	uint8_t * m_pWord;
	int m_iLength;
	int m_iR1 = 0;
	int m_iR2 = 0;

	uint8_t Last ( int i = 1 ) const { return i <= m_iLength ? m_pWord[m_iLength - i] : 0; }
	bool Ends ( std::string_view sSuffix ) const
	{
		int iSuffix = int ( sSuffix.size () );
		return m_iLength >= iSuffix && !memcmp ( m_pWord + m_iLength - iSuffix, sSuffix.data (), iSuffix );
	}
	bool InR1 ( int iSuffix ) const { return m_iLength - iSuffix >= m_iR1; }
	bool InR2 ( int iSuffix ) const { return m_iLength - iSuffix >= m_iR2; }
	void Replace ( int iSuffix, std::string_view sReplacement )
	{
		m_iLength -= iSuffix;
		memcpy ( m_pWord + m_iLength, sReplacement.data (), sReplacement.size () );
		m_iLength += int ( sReplacement.size () );
	}
	/// The rule of the longest suffix that the word has.
	template <size_t N> const Rule_t * FindRule ( const Rule_t ( &dRules )[N], uint32_t uLastLetters ) const
	{
		uint32_t uLetter = uint32_t ( Last () ) - 'a';
		if ( uLetter < 26 && ( uLastLetters >> uLetter & 1 ) )
			for ( const Rule_t & tRule : dRules )
				if ( Ends ( tRule.m_sSuffix ) )
					return &tRule;
		return nullptr;
	}

	bool MarkConsonantY ()
	{
		bool bWrote = false;
		for ( int i = 0; i < m_iLength; i++ )
			if ( m_pWord[i] == 'y' && ( !i || IsVowel ( m_pWord[i - 1] ) ) )
			{
				m_pWord[i] = 'Y';
				bWrote = true;
			}
		return bWrote;
	}
	int FindRegion ( int i ) const
	{
		while ( i < m_iLength && !IsVowel ( m_pWord[i] ) )
			i++;
		while ( i < m_iLength && IsVowel ( m_pWord[i] ) )
			i++;
		return std::min ( i + 1, m_iLength );
	}
	void FindRegions ()
	{
		m_iR1 = m_iLength >= 5 && !memcmp ( m_pWord, "gener", 5 ) ? 5 : FindRegion ( 0 );
		m_iR2 = FindRegion ( m_iR1 );
	}
	/// Of the first iLength letters.
	bool EndsInShortSyllable ( int iLength ) const
	{
		const uint8_t * pEnd = m_pWord + iLength;
		if ( iLength == 2 )
			return IsVowel ( pEnd[-2] ) && !IsVowel ( pEnd[-1] );
		return iLength > 2 && !IsVowel ( pEnd[-3] ) && IsVowel ( pEnd[-2] ) && !IsVowel ( pEnd[-1] ) &&
			   pEnd[-1] != 'w' && pEnd[-1] != 'x' && pEnd[-1] != 'Y';
	}

	void Step1a ()
	{
		if ( Ends ( "sses" ) )
			m_iLength -= 2;
		else if ( Ends ( "ied" ) || Ends ( "ies" ) )
			m_iLength -= m_iLength == 4 ? 1 : 2;
		else if ( Last () == 's' && !Ends ( "us" ) && !Ends ( "ss" ) )
			m_iLength--;
	}
	void Step1b ()
	{
		for ( std::string_view sSuffix : { "eedly"sv, "eed"sv } )
			if ( Ends ( sSuffix ) )
			{
				if ( InR1 ( int ( sSuffix.size () ) ) )
					Replace ( int ( sSuffix.size () ), "ee" );
				return;
			}
		int iSuffix = 0;
		for ( std::string_view sSuffix : { "ingly"sv, "edly"sv, "ing"sv, "ed"sv } )
			if ( Ends ( sSuffix ) )
			{
				iSuffix = int ( sSuffix.size () );
				break;
			}
		if ( !iSuffix || std::none_of ( m_pWord, m_pWord + m_iLength - iSuffix, IsVowel ) )
			return;
		m_iLength -= iSuffix;
		if ( Ends ( "at" ) || Ends ( "bl" ) || Ends ( "iz" ) )
			Replace ( 0, "e" );
		else if ( Last () == Last ( 2 ) && "bdfgmnprt"sv.find ( char ( Last () ) ) != std::string_view::npos )
			m_iLength--;
		else if ( m_iR1 >= m_iLength && EndsInShortSyllable ( m_iLength ) )
			Replace ( 0, "e" );
	}
	void Step1c ()
	{
		if ( m_iLength > 2 && ( Last () == 'y' || Last () == 'Y' ) && !IsVowel ( Last ( 2 ) ) )
			m_pWord[m_iLength - 1] = 'i';
	}
	void Step2 ()
	{
		if ( const Rule_t * pRule = FindRule ( STEP2, LastLetters ( STEP2 ) ) )
		{
			if ( InR1 ( int ( pRule->m_sSuffix.size () ) ) )
				Replace ( int ( pRule->m_sSuffix.size () ), pRule->m_sReplacement );
		}
		else if ( Ends ( "li" ) && InR1 ( 2 ) && IsLiEnding ( Last ( 3 ) ) )
			m_iLength -= 2;
	}
	void Step3 ()
	{
		const Rule_t * pRule = FindRule ( STEP3, LastLetters ( STEP3 ) );
		if ( pRule && InR1 ( int ( pRule->m_sSuffix.size () ) ) )
			Replace ( int ( pRule->m_sSuffix.size () ), pRule->m_sReplacement );
	}
	void Step4 ()
	{
		const Rule_t * pRule = FindRule ( STEP4, LastLetters ( STEP4 ) );
		if ( !pRule || !InR2 ( int ( pRule->m_sSuffix.size () ) ) )
			return;
		if ( pRule->m_sSuffix != "ion" || Last ( 4 ) == 's' || Last ( 4 ) == 't' )
			m_iLength -= int ( pRule->m_sSuffix.size () );
	}
	void Step5 ()
	{
		if ( Last () == 'e' )
		{
			if ( !InR2 ( 1 ) && !( InR1 ( 1 ) && !EndsInShortSyllable ( m_iLength - 1 ) ) )
				return;
			m_iLength--;
		}
		if ( Last () == 'l' && Last ( 2 ) == 'l' && InR2 ( 1 ) )
			m_iLength--;
	}
};
} // namespace

bool stem_en ( uint8_t * pWord, int iLength )
{
	if ( iLength < 3 )
		return false;
	std::string_view sWord ( reinterpret_cast<const char *> ( pWord ), size_t ( iLength ) );
	if ( iLength <= 8 )
		for ( const Rule_t & tWord : WORDS )
			if ( tWord.m_sSuffix == sWord )
			{
				bool bChanged = tWord.m_sSuffix != tWord.m_sReplacement;
				memcpy ( pWord, tWord.m_sReplacement.data (), tWord.m_sReplacement.size () );
				pWord[tWord.m_sReplacement.size ()] = '\0';
				return bChanged;
			}

	uint8_t cLast = pWord[iLength - 1];
	uint8_t cBeforeLast = pWord[iLength - 2];
	int iStem = Stemmer_c ( pWord, iLength ).Stem ();
	pWord[iStem] = '\0';
	// the rules touch no other letters of a word that keeps its length
	return iStem != iLength || pWord[iLength - 1] != cLast || pWord[iLength - 2] != cBeforeLast;
}
