/*
 * Codes the sound of a word in one pass from left to right and writes the code over the word.
 * stem_dmetaphone makes an Encoder_c, which copies the word in capitals and puts spaces behind it.
 * Encode walks the copy with m_iPos; for an ASCII letter it asks EncodeLetter, which adds to the
 * code and tells how many bytes were taken. The rules look at letters on both sides of m_iPos but
 * leave it to Encode to move it. The caller's word is written only once there is a code.
 */
#include "text/morphology/double_metaphone.h"

#include "base/utf8_text.h"

#include <initializer_list>

namespace
{
constexpr int MAX_WORD = 142;
// The code and its terminator are written over the word, so the caller's buffer needs 129 bytes
// even for a short word.
constexpr int MAX_CODE = 128;
constexpr int PADDING = 10;
constexpr int LETTER_C_CEDILLA = 0xC7;
constexpr int LETTER_N_TILDE = 0xD1;

// Made for one word: the position and the code are not reset. The length must not exceed MAX_WORD,
// as the constructor copies without a check.
class Encoder_c
{
public:
	Encoder_c ( const uint8_t * pWord, int iLength ) : m_iLength ( iLength ), m_iLast ( iLength - 1 )
	{
		for ( int i = 0; i < iLength; i++ )
			m_sWord[i] = char ( pWord[i] >= 'a' && pWord[i] <= 'z' ? pWord[i] - 'a' + 'A' : pWord[i] );
		// Spaces stand for the end of the word, so a rule can test for it like for a letter: in
		// "loch" the " " after "CH" fits and gives K.
		memset ( m_sWord + iLength, ' ', PADDING );
	}

	/// False for a letter that has no sound here.
	bool Encode ()
	{
		// The first letter is silent here, so "knight" and "night" both become "NT".
		if ( StartsWith ( { "GN", "KN", "PN", "WR", "PS" } ) )
			m_iPos = 1;
		if ( m_sWord[0] == 'X' )
		{
			Put ( "S" );
			m_iPos = 1;
		}
		while ( m_iPos < m_iLength )
		{
			const uint8_t * pStart = reinterpret_cast<const uint8_t *> ( m_sWord ) + m_iPos;
			const uint8_t * pNext = pStart;
			int iCode = vexUTF8Decode ( pNext );
			// Bytes that do not decode end the walk, and the code made so far still counts.
			if ( iCode < 0 )
				break;
			if ( iCode < 0x80 )
			{
				// The count is in bytes and can end inside a letter. In "scñ" EncodeS takes three
				// of four bytes; the loop below skips the last one, which could not be decoded
				// alone.
				m_iPos += EncodeLetter ( char ( iCode ) );
				// the last letter taken can be one of several bytes
				while ( m_iPos < m_iLength && ( m_sWord[m_iPos] & 0xC0 ) == 0x80 )
					m_iPos++;
				continue;
			}
			// Clearing bit 0x20 makes one test do for both cases, 0xE7 and 0xC7, since the
			// constructor raises ASCII letters only.
			if ( ( iCode & ~0x20 ) == LETTER_C_CEDILLA )
				Put ( "S" );
			else if ( ( iCode & ~0x20 ) == LETTER_N_TILDE )
				Put ( "N" );
			else
				return false;
			m_iPos += int ( pNext - pStart );
		}
		return true;
	}

	const char * GetCode () const { return m_sCode; }
	int GetCodeLength () const { return m_iCode; }

private:
	char m_sWord[MAX_WORD + PADDING];
	int m_iLength;
	int m_iLast;
	int m_iPos = 0;
	char m_sCode[MAX_CODE];
	int m_iCode = 0;

	void Put ( std::string_view sCode )
	{
		// What does not fit is dropped. A code can outgrow its word, as X alone gives "KS".
		for ( char c : sCode )
			if ( m_iCode < MAX_CODE )
				m_sCode[m_iCode++] = c;
	}

	char Get ( int iPos ) const { return iPos >= 0 && iPos < m_iLength + PADDING ? m_sWord[iPos] : '\0'; }
	char Next ( int i = 1 ) const { return Get ( m_iPos + i ); }
	// The test for zero is needed because strchr also finds the terminator, and Get returns zero
	// outside the word.
	static bool IsVowelLetter ( char c ) { return c && strchr ( "AEIOUY", c ); }
	bool IsVowel ( int iPos ) const { return IsVowelLetter ( Get ( iPos ) ); }
	bool Is ( int iPos, std::initializer_list<std::string_view> dTexts ) const
	{
		// Rules look back without checking the position first; before the start of the word
		// nothing fits.
		if ( iPos < 0 )
			return false;
		for ( std::string_view sText : dTexts )
			if ( iPos + int ( sText.size () ) <= m_iLength + PADDING &&
				 !memcmp ( m_sWord + iPos, sText.data (), sText.size () ) )
				return true;
		return false;
	}
	/// Relative to the current letter.
	bool At ( int iOffset, std::initializer_list<std::string_view> dTexts ) const
	{
		return Is ( m_iPos + iOffset, dTexts );
	}
	bool StartsWith ( std::initializer_list<std::string_view> dTexts ) const { return Is ( 0, dTexts ); }
	// The spaces are part of the test: "van" alone fits thanks to the padding, "vanity" does not.
	bool IsGermanicName () const { return StartsWith ( { "VAN ", "VON ", "SCH" } ); }
	bool IsSlavoGermanic () const
	{
		std::string_view sWord ( m_sWord, size_t ( m_iLength ) );
		return sWord.find ( 'W' ) != sWord.npos || sWord.find ( 'K' ) != sWord.npos ||
			   sWord.find ( "CZ" ) != sWord.npos;
	}
	/// The letters that a code covers, with a doubled one.
	int PutDoubled ( char cLetter, std::string_view sCode )
	{
		Put ( sCode );
		// An empty code still takes both letters of a pair.
		return Next () == cLetter ? 2 : 1;
	}
	int PutAnd ( std::string_view sCode, int iLetters )
	{
		Put ( sCode );
		return iLetters;
	}

	/// Returns how many letters were taken.
	int EncodeLetter ( char c )
	{
		switch ( c )
		{
		case 'A':
		case 'E':
		case 'I':
		case 'O':
		case 'U':
		// Vowels count only at the start, where all of them become A.
		case 'Y': return PutAnd ( m_iPos ? "" : "A", 1 );
		case 'B': return PutDoubled ( c, "P" );
		case 'C': return EncodeC ();
		case 'D': return EncodeD ();
		case 'F': return PutDoubled ( c, "F" );
		case 'G': return EncodeG ();
		case 'H':
			// kept at the start or between two vowels
			return ( !m_iPos || IsVowel ( m_iPos - 1 ) ) && IsVowel ( m_iPos + 1 ) ? PutAnd ( "H", 2 ) : 1;
		case 'J': return EncodeJ ();
		case 'K': return PutDoubled ( c, "K" );
		case 'L': return PutDoubled ( c, "L" );
		case 'M':
			Put ( "M" );
			// The B of a final "UMB" is taken along: "dumb" gives "TM". So is the B before "ER".
			return ( At ( -1, { "UMB" } ) && ( m_iPos + 1 == m_iLast || At ( 2, { "ER" } ) ) ) || Next () == 'M' ? 2
																												 : 1;
		case 'N': return PutDoubled ( c, "N" );
		case 'P':
			if ( Next () == 'H' )
				return PutAnd ( "F", 2 );
			return PutAnd ( "P", At ( 1, { "P", "B" } ) ? 2 : 1 );
		case 'Q': return PutDoubled ( c, "K" );
		case 'R':
		{
			// a French ending, but not "hochmeier"
			bool bSilent =
				m_iPos == m_iLast && !IsSlavoGermanic () && At ( -2, { "IE" } ) && !At ( -4, { "ME", "MA" } );
			return PutDoubled ( c, bSilent ? "" : "R" );
		}
		case 'S': return EncodeS ();
		case 'T': return EncodeT ();
		case 'V': return PutDoubled ( c, "F" );
		case 'W': return EncodeW ();
		case 'X':
			// silent in "breaux"
			if ( !( m_iPos == m_iLast && ( At ( -3, { "IAU", "EAU" } ) || At ( -2, { "AU", "OU" } ) ) ) )
				Put ( "KS" );
			return At ( 1, { "C", "X" } ) ? 2 : 1;
		case 'Z': return Next () == 'H' ? PutAnd ( "J", 2 ) : PutDoubled ( c, "S" );
		default: return 1;
		}
	}

	int EncodeC ()
	{
		// various Germanic
		if ( m_iPos > 1 && !IsVowel ( m_iPos - 2 ) && At ( -1, { "ACH" } ) && Next ( 2 ) != 'I' &&
			 ( Next ( 2 ) != 'E' || At ( -2, { "BACHER", "MACHER" } ) ) )
			return PutAnd ( "K", 2 );
		if ( !m_iPos && At ( 0, { "CAESAR" } ) )
			return PutAnd ( "S", 2 );
		if ( At ( 0, { "CHIA" } ) )
			return PutAnd ( "K", 2 );
		if ( At ( 0, { "CH" } ) )
			return EncodeCH ();
		if ( At ( 0, { "CZ" } ) && !At ( -2, { "WICZ" } ) )
			return PutAnd ( "S", 2 );
		if ( At ( 1, { "CIA" } ) )
			return PutAnd ( "X", 3 );
		// "accident" takes the hard way: A, then "KS" for "CCI", then T, N and T make "AKSTNT". A
		// word in "MCC" is left to the last lines.
		if ( At ( 0, { "CC" } ) && !( m_iPos == 1 && m_sWord[0] == 'M' ) )
		{
			// "bellocchio" but not "bacchus"
			if ( !At ( 2, { "I", "E", "H" } ) || At ( 2, { "HU" } ) )
				return PutAnd ( "K", 2 );
			bool bHard = ( m_iPos == 1 && m_sWord[0] == 'A' ) || At ( -1, { "UCCEE", "UCCES" } );
			return PutAnd ( bHard ? "KS" : "X", 3 );
		}
		if ( At ( 0, { "CK", "CG", "CQ" } ) )
			return PutAnd ( "K", 2 );
		if ( At ( 0, { "CI", "CE", "CY" } ) )
			return PutAnd ( "S", 2 );
		Put ( "K" );
		// The word can hold spaces: a C, the space and the C, Q or G behind it make one K.
		if ( At ( 1, { " C", " Q", " G" } ) )
			return 3;
		return At ( 1, { "C", "K", "Q" } ) && !At ( 1, { "CE", "CI" } ) ? 2 : 1;
	}

	int EncodeCH ()
	{
		if ( m_iPos > 0 && At ( 0, { "CHAE" } ) )
			return PutAnd ( "K", 2 );
		// Greek roots
		if ( !m_iPos && At ( 1, { "HARAC", "HARIS", "HOR", "HYM", "HIA", "HEM" } ) && !StartsWith ( { "CHORE" } ) )
			return PutAnd ( "K", 2 );
		// "architect" but not "arch"; "wachtler" but not "tichner"
		bool bHard = IsGermanicName () || At ( -2, { "ORCHES", "ARCHIT", "ORCHID" } ) || At ( 2, { "T", "S" } ) ||
					 ( ( !m_iPos || At ( -1, { "A", "O", "U", "E" } ) ) &&
						 At ( 2, { "L", "R", "N", "M", "B", "H", "F", "V", "W", " " } ) );
		return PutAnd ( bHard || ( m_iPos > 0 && StartsWith ( { "MC" } ) ) ? "K" : "X", 2 );
	}

	int EncodeD ()
	{
		// "edge" gives "AJ", "edgar" gives "ATKR".
		if ( At ( 0, { "DG" } ) )
			return At ( 2, { "I", "E", "Y" } ) ? PutAnd ( "J", 3 ) : PutAnd ( "TK", 2 );
		return PutAnd ( "T", At ( 0, { "DT", "DD" } ) ? 2 : 1 );
	}

	int EncodeG ()
	{
		if ( Next () == 'H' )
			return EncodeGH ();
		if ( Next () == 'N' )
		{
			bool bSlavoGermanic = IsSlavoGermanic ();
			if ( m_iPos == 1 && IsVowel ( 0 ) && !bSlavoGermanic )
				return PutAnd ( "KN", 2 );
			// not "cagney"
			return PutAnd ( !At ( 2, { "EY" } ) && !bSlavoGermanic ? "N" : "KN", 2 );
		}
		if ( At ( 1, { "LI" } ) && !IsSlavoGermanic () )
			return PutAnd ( "KL", 2 );
		if ( !m_iPos && At ( 1, { "Y", "ES", "EP", "EB", "EL", "EY", "IB", "IL", "IN", "IE", "EI", "ER" } ) )
			return PutAnd ( "K", 2 );
		// Must come before the soft G below, which would take these words too. "burger" gets its K
		// here and becomes "PRKR"; "danger" is excepted, goes on and becomes "TNJR".
		if ( At ( 1, { "ER", "Y" } ) && !StartsWith ( { "DANGER", "RANGER", "MANGER" } ) &&
			 !At ( -1, { "E", "I", "RGY", "OGY" } ) )
			return PutAnd ( "K", 2 );
		if ( At ( 1, { "E", "I", "Y" } ) || At ( -1, { "AGGI", "OGGI" } ) )
			return PutAnd ( IsGermanicName () || At ( 1, { "ET" } ) ? "K" : "J", 2 );
		return PutDoubled ( 'G', "K" );
	}

	int EncodeGH ()
	{
		// The order matters: once the consonant and the start are dealt with, the rules below can
		// count on a vowel before "GH".
		if ( m_iPos > 0 && !IsVowel ( m_iPos - 1 ) )
			return PutAnd ( "K", 2 );
		if ( !m_iPos )
			return PutAnd ( Next ( 2 ) == 'I' ? "J" : "K", 2 );
		// silent in "hugh", "bough", "broughton"
		if ( At ( -2, { "B", "H", "D" } ) || At ( -3, { "B", "H", "D" } ) || At ( -4, { "B", "H" } ) )
			return 2;
		// "laugh", "cough", "rough"
		if ( m_iPos > 2 && Next ( -1 ) == 'U' && At ( -3, { "C", "G", "L", "R", "T" } ) )
			return PutAnd ( "F", 2 );
		// Silent after I, as in "night".
		return PutAnd ( Next ( -1 ) != 'I' ? "K" : "", 2 );
	}

	int EncodeJ ()
	{
		bool bSan = StartsWith ( { "SAN " } );
		// H only when "jose" is the whole first word: "jose" gives "HS", "joseph" gives "JSF".
		if ( At ( 0, { "JOSE" } ) || bSan )
			return PutAnd ( ( !m_iPos && Next ( 4 ) == ' ' ) || bSan ? "H" : "J", 1 );
		bool bSpanish = IsVowel ( m_iPos - 1 ) && !IsSlavoGermanic () && ( Next () == 'A' || Next () == 'O' );
		if ( !m_iPos || bSpanish || m_iPos == m_iLast ||
			 ( !At ( 1, { "L", "T", "K", "S", "N", "M", "B", "Z" } ) && !At ( -1, { "S", "K", "L" } ) ) )
			Put ( "J" );
		return Next () == 'J' ? 2 : 1;
	}

	int EncodeS ()
	{
		// silent in "island", "carlisle"
		if ( At ( -1, { "ISL", "YSL" } ) )
			return 1;
		if ( !m_iPos && At ( 0, { "SUGAR" } ) )
			return PutAnd ( "X", 1 );
		if ( At ( 0, { "SH" } ) )
			return PutAnd ( At ( 1, { "HEIM", "HOEK", "HOLM", "HOLZ" } ) ? "S" : "X", 2 );
		if ( At ( 0, { "SIO", "SIA" } ) )
			return PutAnd ( "S", 3 );
		if ( At ( 1, { "Z" } ) )
			return PutAnd ( "S", 2 );
		if ( !m_iPos && At ( 1, { "M", "N", "L", "W" } ) )
			return PutAnd ( "S", 1 );
		if ( At ( 0, { "SC" } ) )
		{
			// "school" has the hard sound, other words in "SCH" get X.
			if ( Next ( 2 ) == 'H' )
				return PutAnd ( At ( 3, { "OO", "UY", "ED", "EM" } ) ? "SK" : "X", 3 );
			return PutAnd ( At ( 2, { "I", "E", "Y" } ) ? "S" : "SK", 3 );
		}
		// silent in "artois"
		if ( !( m_iPos == m_iLast && At ( -2, { "AI", "OI" } ) ) )
			Put ( "S" );
		return At ( 1, { "S", "Z" } ) ? 2 : 1;
	}

	int EncodeT ()
	{
		if ( At ( 0, { "TION", "TIA", "TCH" } ) )
			return PutAnd ( "X", 3 );
		// The digit 0 is the code of "th". Of "TTH" only two letters are taken; the H left over is
		// silent after a T, so "matthew" gives "M0". "thomas" has a plain T: "TMS".
		if ( At ( 0, { "TH", "TTH" } ) )
			return PutAnd ( At ( 2, { "OM", "AM" } ) || IsGermanicName () ? "T" : "0", 2 );
		return PutAnd ( "T", At ( 1, { "T", "D" } ) ? 2 : 1 );
	}

	int EncodeW ()
	{
		if ( At ( 0, { "WR" } ) )
			return PutAnd ( "R", 2 );
		// No return here: the A is added, then the rules below decide how much is taken. "water"
		// gives "ATR".
		if ( !m_iPos && ( IsVowel ( 1 ) || At ( 0, { "WH" } ) ) )
			Put ( "A" );
		if ( ( m_iPos == m_iLast && IsVowel ( m_iPos - 1 ) ) || At ( -1, { "EWSKI", "EWSKY", "OWSKI", "OWSKY" } ) ||
			 StartsWith ( { "SCH" } ) )
			return 1;
		// "horowitz" gives "HRTS"; any other W that gets here adds nothing more.
		return At ( 0, { "WICZ", "WITZ" } ) ? PutAnd ( "TS", 4 ) : 1;
	}
};
} // namespace

// Returns false and leaves the word alone when it is empty, too long, has a letter without a sound
// here, or yields no code, like "123".
bool stem_dmetaphone ( uint8_t * pWord, int iLength )
{
	if ( !iLength || iLength > MAX_WORD )
		return false;
	Encoder_c tEncoder ( pWord, iLength );
	int iCode = tEncoder.Encode () ? tEncoder.GetCodeLength () : 0;
	if ( !iCode )
		return false;
	// Compared before the copy, which would make both equal. The bytes are looked at only when the
	// lengths match.
	bool bChanged = iCode != iLength || memcmp ( pWord, tEncoder.GetCode (), iCode ) != 0;
	memcpy ( pWord, tEncoder.GetCode (), iCode );
	pWord[iCode] = '\0';
	return bChanged;
}
