#include "text/morphology/stem_en.h"

#include "text/morphology/ending_table.h"

#include <bit>
#include <cstring>

// The Porter2 algorithm with departures, each marked below. They stay: a "better" stem would break every search for
// that word in the indexes that exist.

static_assert ( std::endian::native == std::endian::little );

namespace
{
constexpr auto VOWELS = []
{
	std::array<bool, 256> dVowels{};
	for ( char c : { 'a', 'e', 'i', 'o', 'u', 'y' } )
		dVowels[uint8_t ( c )] = true;
	return dVowels;
}();

struct Rule_t
{
	WordEnding_t m_tEnding;
	char m_sReplacement[5] = "";		 ///< never longer than the ending
	const char * m_sOnlyAfter = nullptr; ///< the letters that may stand before it; null for all
};

// Of two endings that fit one word, the longer stands first.

constexpr auto NOUN_ENDINGS = MakeEndingTable<Rule_t> ( {
	{ "ational", "ate" },
	{ "tional", "tion" },
	{ "enci", "ence" },
	{ "anci", "ance" },
	{ "abli", "able" },
	{ "bli", "ble" },
	{ "entli", "ent" },
	{ "izer", "ize" },
	{ "ization", "ize" },
	{ "ation", "ate" },
	{ "ator", "ate" },
	{ "alism", "al" },
	{ "aliti", "al" },
	{ "alli", "al" },
	{ "fulness", "ful" },
	{ "ousli", "ous" },
	{ "ousness", "ous" },
	{ "iveness", "ive" },
	{ "iviti", "ive" },
	{ "biliti", "ble" },
	{ "ogi", "og" }, // published: after an l
	{ "fulli", "ful" },
	{ "lessli", "less" },
	{ "li", "", "cdeghkmnrt" },
} );

constexpr auto ADJECTIVE_ENDINGS = MakeEndingTable<Rule_t> ( {
	{ "ational", "ate" }, { "tional", "tion" }, { "alize", "al" }, { "icate", "ic" }, { "iciti", "ic" },
	{ "ical", "ic" }, { "ful" }, { "ness" }, { "ative" }, // published: in R2
} );

constexpr auto LAST_ENDINGS = MakeEndingTable<Rule_t> ( {
	{ "al" },
	{ "ance" },
	{ "ence" },
	{ "er" },
	{ "ic" },
	{ "able" },
	{ "ible" },
	{ "ant" },
	{ "ement" },
	{ "ment" },
	{ "ent" },
	{ "ism" },
	{ "ate" },
	{ "iti" },
	{ "ous" },
	{ "ive" },
	{ "ize" },
	{ "ion", "", "st" },
} );

constexpr uint64_t WholeWord ( const char * sWord )
{
	uint64_t uWord = 0;
	for ( int i = 0; sWord[i]; i++ )
		uWord |= uint64_t ( uint8_t ( sWord[i] ) ) << ( 8 * i );
	return uWord;
}

/// The same of 3 to 8 bytes in memory, from two loads that overlap.
uint64_t WholeWord ( const uint8_t * pWord, int iLength )
{
	uint32_t uHead, uTail;
	memcpy ( &uHead, pWord, sizeof ( uHead ) );
	if ( iLength == 3 )
		return uHead; // with the zero byte behind the word
	memcpy ( &uTail, pWord + iLength - 4, sizeof ( uTail ) );
	return uHead | uint64_t ( uTail ) << ( 8 * ( iLength - 4 ) );
}

/// The stem of an exceptional word, or null. Among them are frequent words, to be done with them at once.
const char * FindException ( const uint8_t * pWord, int iLength )
{
	switch ( WholeWord ( pWord, iLength ) )
	{
	case WholeWord ( "skies" ): return "sky";
	case WholeWord ( "dying" ): return "die";
	case WholeWord ( "lying" ): return "lie";
	case WholeWord ( "tying" ): return "tie";
	case WholeWord ( "idly" ): return "idl";
	case WholeWord ( "gently" ): return "gentl";
	case WholeWord ( "singly" ): return "singl";
	case WholeWord ( "ugly" ): return "ugli";
	case WholeWord ( "only" ): return "onli";
	case WholeWord ( "early" ): return "earli";
	case WholeWord ( "innings" ): return "inning";
	case WholeWord ( "outings" ): return "outing";
	case WholeWord ( "cannings" ): return "canning";
	case WholeWord ( "was" ): return "wa";
	case WholeWord ( "his" ): return "hi";
	case WholeWord ( "sky" ):
	case WholeWord ( "news" ):
	case WholeWord ( "howe" ):
	case WholeWord ( "inning" ):
	case WholeWord ( "outing" ):
	case WholeWord ( "canning" ):
	case WholeWord ( "proceed" ):
	case WholeWord ( "exceed" ):
	case WholeWord ( "succeed" ):
	case WholeWord ( "and" ):
	case WholeWord ( "the" ):
	case WholeWord ( "you" ):
	case WholeWord ( "for" ):
	case WholeWord ( "her" ):
	case WholeWord ( "she" ):
	case WholeWord ( "but" ):
	case WholeWord ( "had" ):
	case WholeWord ( "that" ):
	case WholeWord ( "with" ):
	case WholeWord ( "said" ):
	case WholeWord ( "from" ): return "";
	default: return nullptr;
	}
}

/// Every step cuts or replaces the end of the word. None can restore what an earlier one changed.
class EnglishWord_c
{
public:
	EnglishWord_c ( uint8_t * pWord, int iLength ) : m_pWord ( pWord ), m_iLength ( iLength ) { FindRegions (); }

	bool Stem ()
	{
		CutPlural ();
		CutVerbEnding ();
		if ( m_iLength >= 3 && ( Last () == 'y' || Last () == 'Y' ) && !IsVowel ( m_iLength - 2 ) )
			ReplaceEnd ( 1, "i" );
		Apply ( NOUN_ENDINGS, m_iR1 );
		Apply ( ADJECTIVE_ENDINGS, m_iR1 );
		Apply ( LAST_ENDINGS, m_iR2 );
		CutFinalE ();
		RestoreY ();
		m_pWord[m_iLength] = '\0';
		return m_bChanged;
	}

private:
	uint8_t * m_pWord;
	int m_iLength;
	int m_iFirstVowel;
	int m_iR1; ///< where the region behind the first vowel and its consonant begins
	int m_iR2; ///< the same again inside R1
	int m_iMarkedY = 0;
	bool m_bChanged = false;

	bool IsVowel ( int i ) const { return VOWELS[m_pWord[i]]; }
	uint8_t Last ( int iBack = 1 ) const { return m_pWord[m_iLength - iBack]; }
	bool Ends ( const WordEnding_t & tEnding ) const { return tEnding.Ends ( m_pWord, m_iLength ); }

	void Cut ( int iBytes )
	{
		m_iLength -= iBytes;
		m_bChanged = true;
	}
	void ReplaceEnd ( int iBytes, const char * sReplacement )
	{
		Cut ( iBytes );
		while ( *sReplacement )
			m_pWord[m_iLength++] = uint8_t ( *sReplacement++ );
	}

	/// A y that acts as a consonant becomes Y on the way.
	void FindRegions ()
	{
		m_iFirstVowel = m_iR1 = m_iR2 = m_iLength;
		// "general" and "generous" must not meet; published: "commun" and "arsen" as well
		int iRegion = m_iLength >= 5 && !memcmp ( m_pWord, "gener", 5 ) ? -1 : 0;
		bool bAfterVowel = false;
		for ( int i = 0; i < m_iLength; i++ )
		{
			if ( m_pWord[i] == 'y' && ( bAfterVowel || !i ) )
			{
				m_pWord[i] = 'Y';
				m_iMarkedY++;
			}
			const bool bVowel = IsVowel ( i );
			if ( bVowel && m_iFirstVowel == m_iLength )
				m_iFirstVowel = i;
			if ( bAfterVowel && !bVowel && ++iRegion <= 2 )
				( iRegion == 2 ? m_iR2 : m_iR1 ) = i + 1;
			bAfterVowel = bVowel;
		}
	}

	/// Consonant, vowel, consonant: the syllable that takes a final e.
	bool EndsInShortSyllable ( int iLength ) const
	{
		if ( iLength < 2 || IsVowel ( iLength - 1 ) || !IsVowel ( iLength - 2 ) )
			return false;
		const uint8_t uLast = m_pWord[iLength - 1];
		return iLength == 2 || ( !IsVowel ( iLength - 3 ) && uLast != 'w' && uLast != 'x' && uLast != 'Y' );
	}

	void CutPlural ()
	{
		if ( Ends ( "ied" ) || Ends ( "ies" ) )
			Cut ( m_iLength == 4 ? 1 : 2 );
		else if ( Last () != 's' )
			return;
		else if ( Ends ( "sses" ) )
			Cut ( 2 );
		else if ( Last ( 2 ) != 's' && Last ( 2 ) != 'u' )
			Cut ( 1 ); // published: only behind a syllable, so "gas" and "this" keep it
	}

	void CutVerbEnding ()
	{
		int iCut = 0;
		switch ( Last () )
		{
		case 'd': iCut = Ends ( "ed" ) ? 2 : 0; break;
		case 'g': iCut = Ends ( "ing" ) ? 3 : 0; break;
		case 'y': iCut = Ends ( "edly" ) ? 4 : Ends ( "ingly" ) ? 5 : 0; break;
		default: break;
		}
		if ( !iCut )
			return;
		if ( Ends ( "eed" ) || Ends ( "eedly" ) )
		{
			// the first e belongs to the ending
			if ( m_iLength - iCut - 1 >= m_iR1 )
				Cut ( iCut - 1 );
			return;
		}
		if ( m_iFirstVowel >= m_iLength - iCut )
			return;
		Cut ( iCut );

		if ( Ends ( "at" ) || Ends ( "bl" ) || Ends ( "iz" ) )
			m_pWord[m_iLength++] = 'e';
		else if ( m_iLength >= 2 && Last () == Last ( 2 ) && strchr ( "bdfgmnprt", Last () ) )
			m_iLength--;
		else if ( m_iR1 >= m_iLength && EndsInShortSyllable ( m_iLength ) )
			m_pWord[m_iLength++] = 'e';
	}

	template <size_t N> void Apply ( const EndingTable_T<Rule_t, N> & tRules, int iRegion )
	{
		if ( m_iLength <= iRegion )
			return;
		const Rule_t * pRule = tRules.Find ( m_pWord, m_iLength );
		if ( !pRule )
			return;
		const int iEnding = pRule->m_tEnding.m_uLength;
		if ( m_iLength - iEnding < iRegion )
			return;
		if ( !pRule->m_sOnlyAfter || strchr ( pRule->m_sOnlyAfter, Last ( iEnding + 1 ) ) )
			ReplaceEnd ( iEnding, pRule->m_sReplacement );
	}

	void CutFinalE ()
	{
		if ( Last () == 'e' )
		{
			const int iStem = m_iLength - 1;
			if ( iStem < m_iR2 && ( iStem < m_iR1 || EndsInShortSyllable ( iStem ) ) )
				return;
			Cut ( 1 );
		}
		// published: not when an e went just now, so "gazelle" keeps both
		if ( m_iLength > m_iR2 && Last () == 'l' && Last ( 2 ) == 'l' )
			Cut ( 1 );
	}

	void RestoreY ()
	{
		if ( !m_iMarkedY )
			return;
		for ( int i = 0; i < m_iLength; i++ )
			if ( m_pWord[i] == 'Y' )
			{
				m_pWord[i] = 'y';
				m_iMarkedY--;
			}
		// a charset without case folding lets a capital in
		m_bChanged |= m_iMarkedY < 0;
	}
};
} // namespace

bool stem_en ( uint8_t * pWord, int iLength )
{
	if ( iLength < 3 )
		return false;
	if ( iLength <= 8 )
		if ( const char * sStem = FindException ( pWord, iLength ) )
		{
			if ( *sStem )
				memcpy ( pWord, sStem, strlen ( sStem ) + 1 );
			return *sStem;
		}
	return EnglishWord_c ( pWord, iLength ).Stem ();
}
