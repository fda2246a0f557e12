/*
 * Finds words of a dictionary that are spelt much like a given one. SetWord has to come first: it
 * takes a word from the user's text and cuts it into groups of three characters. vexGetSuggest
 * looks up which dictionary blocks have these groups, and SuggestMatchWords reads the blocks with
 * the most hits first, drops unlikely words by cheap tests and measures the others by edit
 * distance. Candidates_c keeps the best of them in m_dMatched, whose entries refer to their texts
 * by offsets in m_dBuf.
 */
#include "query/suggest.h"

#include "base/checksum.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "text/dictionary/dict_records.h"
#include "text/dictionary/infix_builder.h"
#include "text/tokenizer.h"

// pCodes needs room for iLen codes, since a character may take a single byte. A zero byte ends the
// text early.
static int DecodeUtf8 ( const char * sText, int iLen, int * pCodes )
{
	int iCodes = 0;
	const uint8_t * p = reinterpret_cast<const uint8_t *> ( sText );
	for ( const uint8_t * pEnd = p + iLen; p < pEnd && *p; )
		pCodes[iCodes++] = vexUTF8Decode ( p );
	return iCodes;
}

void vexBuildNGrams ( const char * sWord, int iLen, char cSeparator, vex::Vector_T<char> & dNGrams )
{
	vex::Vector_T<int> dStarts;
	for ( int i = 0; i < iLen; i += vexUtf8CharBytes ( uint8_t ( sWord[i] ) ) )
		dStarts.Add ( i );
	// Too short a word adds nothing; this also guarantees that there is a last separator to
	// overwrite below.
	if ( dStarts.GetLength () < 3 )
		return;
	// The end counts as one more start, so that the last group has a limit too: "word" has the
	// starts 0 to 4 and gives "wor" and "ord".
	dStarts.Add ( iLen );
	dNGrams.Reserve ( dNGrams.GetLength () + 3 * iLen );
	for ( int i = 0; i + 3 < dStarts.GetLength (); i++ )
	{
		dNGrams.Append ( { sWord + dStarts[i], dStarts[i + 3] - dStarts[i] } );
		dNGrams.Add ( cSeparator );
	}
	dNGrams.Last () = '\0';
}

bool SuggestResult_t::SetWord ( const SuggestArgs_t & tArgs, const IVexTokenizer & tTokenizer )
{
	m_sWord = nullptr;
	// Work is done on a clone, as setting a buffer would change the caller's tokenizer.
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tTokenizer.Clone ( VEX_CLONE_QUERY_LIGHT ) );
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( tArgs.m_sText.scstr () ), tArgs.m_sText.Length () );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
	{
		m_sWord = reinterpret_cast<const char *> ( sToken );
		if ( !tArgs.m_bUseLastWord )
			break;
		// The parts of a blended token are passed over, or the last word would be a part and not
		// the whole.
		if ( pTokenizer->TokenIsBlended () )
			pTokenizer->SkipBlended ();
	}
	m_iLen = m_sWord.Length ();
	// The byte length is the upper bound for decoding; the second call then shrinks the list to
	// the characters that were found.
	m_dCodepoints.Resize ( m_iLen );
	m_dCodepoints.Resize ( DecodeUtf8 ( m_sWord.scstr (), m_iLen, m_dCodepoints.Begin () ) );
	// Equal counts mean that each character is one byte, so the faster search on bytes can be
	// used.
	m_bUtf8 = m_dCodepoints.GetLength () != m_iLen;
	m_dTrigrams.Resize ( 0 );
	vexBuildNGrams ( m_sWord.scstr (), m_iLen, '\0', m_dTrigrams );
	return !m_dTrigrams.IsEmpty ();
}

void SuggestResult_t::Flattern ( int iLimit )
{
	m_dMatched.Resize ( std::min<int64_t> ( m_dMatched.GetLength (), std::max ( iLimit, 0 ) ) );
}

// Keeps a single row of the usual table. For "cat" and "cut" it goes from 0 1 2 3 through 1 0 1 2
// and 2 1 1 2 to 3 2 2 1, and the last entry, 1, is the distance.
template <typename T> static int Levenshtein ( const T * pWord1, int iLen1, const T * pWord2, int iLen2 )
{
	// for each beginning of the second word its distance from what was seen of the first one
	int dRow[VEX_KEYWORD_BUFFER + 1] = {};
	vex::Vector_T<int> dLong;
	int * pRow = dRow;
	if ( iLen2 > VEX_KEYWORD_BUFFER )
	{
		dLong.Resize ( iLen2 + 1 );
		pRow = dLong.Begin ();
	}
	for ( int j = 0; j <= iLen2; j++ )
		pRow[j] = j;
	for ( int i = 0; i < iLen1; i++ )
	{
		int iDiagonal = pRow[0];
		pRow[0] = i + 1;
		for ( int j = 0; j < iLen2; j++ )
		{
			const int iReplaced = iDiagonal + ( pWord1[i] != pWord2[j] );
			// The old value is saved before it is overwritten, as the next column needs it as its
			// diagonal.
			iDiagonal = pRow[j + 1];
			pRow[j + 1] = std::min ( iReplaced, std::min ( iDiagonal, pRow[j] ) + 1 );
		}
	}
	return pRow[iLen2];
}

int vexLevenshtein ( const char * sWord1, int iLen1, const char * sWord2, int iLen2 )
{
	return Levenshtein ( sWord1, iLen1, sWord2, iLen2 );
}
int vexLevenshtein ( const int * pWord1, int iLen1, const int * pWord2, int iLen2 )
{
	return Levenshtein ( pWord1, iLen1, pWord2, iLen2 );
}

namespace
{
/// Equal candidates come in the order of their texts, wherever they were found.
struct CmpSuggestOrder_fn
{
	// Start of the buffer that the offsets refer to; it has to stay in place while the list is
	// sorted.
	const char * m_pTexts;
	bool IsLess ( const SuggestWord_t & a, const SuggestWord_t & b ) const
	{
		if ( a.m_iDistance != b.m_iDistance )
			return a.m_iDistance < b.m_iDistance;
		return a.m_iDocs != b.m_iDocs ? a.m_iDocs > b.m_iDocs
									  : strcmp ( m_pTexts + a.m_iNameOffset, m_pTexts + b.m_iNameOffset ) < 0;
	}
};
struct CmpSuggestHash_fn
{
	// Among equal hashes the word found first leads, so MergeDocs keeps its entry.
	bool IsLess ( const SuggestWord_t & a, const SuggestWord_t & b ) const
	{
		return a.m_uNameHash != b.m_uNameHash ? a.m_uNameHash < b.m_uNameHash : a.m_iNameOffset < b.m_iNameOffset;
	}
};

struct CheckpointCount_t
{
	uint32_t m_uCheckpoint;
	int m_iCount;
};
struct CmpHistogram_fn
{
	bool IsLess ( const CheckpointCount_t & a, const CheckpointCount_t & b ) const
	{
		return a.m_iCount != b.m_iCount ? a.m_iCount > b.m_iCount : a.m_uCheckpoint < b.m_uCheckpoint;
	}
};

/// Groups of three characters. Nearly all candidates have none of them, and a table of bits tells most of these at
/// once.
template <typename CHAR> class TrigramSet_T
{
public:
	TrigramSet_T ( const CHAR * pWord, int iLen )
	{
		for ( int i = 0; i + 2 < iLen; i++ )
		{
			const uint64_t uKey = KeyOf ( pWord + i );
			m_dKeys.Add ( uKey );
			// The table has 64 times 64 bits: the upper part of the bit number picks the word, the
			// lower six bits the place in it.
			m_dBits[BitOf ( uKey ) >> 6] |= 1ull << ( BitOf ( uKey ) & 63 );
		}
	}
	bool HasAny ( const CHAR * pWord, int iLen ) const
	{
		for ( int i = 0; i + 2 < iLen; i++ )
		{
			const uint64_t uKey = KeyOf ( pWord + i );
			// Different groups can share a bit, so a set bit is confirmed in the list of keys; a
			// clear one settles the matter.
			if ( ( m_dBits[BitOf ( uKey ) >> 6] >> ( BitOf ( uKey ) & 63 ) & 1 ) && m_dKeys.Contains ( uKey ) )
				return true;
		}
		return false;
	}

private:
	uint64_t m_dBits[64] = {};
	vex::Vector_T<uint64_t> m_dKeys;

	static uint64_t KeyOf ( const CHAR * p )
	{
		using Unsigned_t = std::make_unsigned_t<CHAR>;
		// Characters get 21 bits each, enough for any Unicode code, so they do not overlap.
		// Without the unsigned type a negative char would spread its sign over the other two.
		return uint64_t ( Unsigned_t ( p[0] ) ) << 42 ^ uint64_t ( Unsigned_t ( p[1] ) ) << 21 ^ Unsigned_t ( p[2] );
	}
	// The top 12 bits of the product give a number from 0 to 4095.
	static uint32_t BitOf ( uint64_t uKey ) { return uint32_t ( uKey * 0x9E3779B97F4A7C15 >> 52 ); }
};

// Digits and signs below 'A' fail, as do those between 'Z' and 'a'. Everything above passes, so
// letters beyond ASCII need no table.
bool IsLetter ( int iCode )
{
	return iCode >= 0x41 && ( iCode < 0x5B || iCode > 0x60 );
}

/// Keeps the best candidates; their list is put in order only when it has doubled.
class Candidates_c
{
public:
	// The queue holds at least as many words as are asked for, and never fewer than one. The
	// product is taken in 64 bits, where it cannot overflow.
	Candidates_c ( const SuggestArgs_t & tArgs, SuggestResult_t & tRes )
		: m_tRes ( tRes ), m_iQueue ( std::max ( { tArgs.m_iQueueLen, tArgs.m_iLimit, 1 } ) ),
		  m_iMaxRejected ( int64_t ( tArgs.m_iRejectThr ) * m_iQueue )
	{
		tRes.m_dMatched.Reserve ( std::min ( m_iQueue, MAX_RESERVED ) * 2 );
	}

	void Add ( const IVexWordlistSuggest::DictWord_t & tWord, int iDistance )
	{
		vex::Vector_T<SuggestWord_t> & dMatched = m_tRes.m_dMatched;
		// Zero means that no worst candidate is known yet. New words go to the end of the list, so
		// the index stays right until the next sort.
		if ( m_iWorst )
		{
			const SuggestWord_t & tWorst = dMatched[m_iWorst];
			// a word that comes in parts may still have more documents than the worst one
			if ( iDistance > tWorst.m_iDistance ||
				 ( iDistance == tWorst.m_iDistance && tWord.m_iDocs <= tWorst.m_iDocs && !m_tRes.m_bMergeWords ) )
			{
				m_iRejected++;
				return;
			}
		}
		// The offset is the buffer's length before the text is appended, so this has to precede
		// the Append. The hash is needed for merging only.
		dMatched.Add ( { int ( m_tRes.m_dBuf.GetLength () ), tWord.m_iLen, iDistance, tWord.m_iDocs,
			m_tRes.m_bMergeWords ? vexCRC32 ( tWord.m_sWord, tWord.m_iLen ) : 0 } );
		m_tRes.m_dBuf.Append ( { tWord.m_sWord, tWord.m_iLen } );
		m_tRes.m_dBuf.Add ( '\0' );
		m_iRejected = 0;
		m_bSorted = false;
		// With a queue of 25 the 51st candidate starts a sort, and 26 are cut off unless merging
		// has shortened the list. Sorting at each word would cost far more.
		if ( dMatched.GetLength () <= int64_t ( m_iQueue ) * 2 )
			return;
		Sort ();
		if ( dMatched.GetLength () > m_iQueue )
		{
			m_iRejected += dMatched.GetLength () - m_iQueue;
			dMatched.Resize ( m_iQueue );
		}
		m_iWorst = dMatched.GetLength () - 1;
	}
	void Finish ()
	{
		if ( !m_bSorted )
			Sort ();
	}
	// With a threshold of 4 and a queue of 25 more than 100 rejections in a row end the search.
	// The first test matters for a negative threshold, which even a count of 0 would exceed.
	bool IsHopeless () const { return m_iRejected && m_iRejected > m_iMaxRejected; }

private:
	SuggestResult_t & m_tRes;
	static constexpr int MAX_RESERVED = 1000; ///< users may ask for any number
	const int m_iQueue;
	const int64_t m_iMaxRejected;
	int64_t m_iRejected = 0; ///< in a row
	int64_t m_iWorst = 0;
	bool m_bSorted = true;

	// Merging comes first, since the summed documents change the order.
	void Sort ()
	{
		if ( m_tRes.m_bMergeWords )
			MergeDocs ();
		m_tRes.m_dMatched.Sort ( CmpSuggestOrder_fn{ m_tRes.m_dBuf.Begin () } );
		m_bSorted = true;
	}
	void MergeDocs ()
	{
		vex::Vector_T<SuggestWord_t> & dMatched = m_tRes.m_dMatched;
		dMatched.Sort ( CmpSuggestHash_fn () );
		int64_t iKept = 0;
		// Entries of one hash are neighbours now and are folded into the first: 3 and 4 documents
		// become 7. The sum stops at INT_MAX.
		for ( int64_t i = 1; i < dMatched.GetLength (); i++ )
			if ( dMatched[i].m_uNameHash != dMatched[iKept].m_uNameHash )
				dMatched[++iKept] = dMatched[i];
			else
				dMatched[iKept].m_iDocs =
					int ( std::min<int64_t> ( int64_t ( dMatched[iKept].m_iDocs ) + dMatched[i].m_iDocs, INT_MAX ) );
		// The minimum matters for an empty list, where iKept + 1 would be 1.
		dMatched.Resize ( std::min ( iKept + 1, dMatched.GetLength () ) );
	}
};

/// Lengths, letters and a shared group of characters are looked at first: few words are left to be measured. For words
/// of one byte a character all of this works on the bytes.
template <bool SINGLE_BYTE>
void SuggestMatchWords ( const IVexWordlistSuggest & tWordlist, const vex::Vector_T<CheckpointCount_t> & dCheckpoints,
	const SuggestArgs_t & tArgs, SuggestResult_t & tRes )
{
	using Char_t = std::conditional_t<SINGLE_BYTE, char, int>;
	const Char_t * pWord;
	if constexpr ( SINGLE_BYTE )
		pWord = tRes.m_sWord.scstr ();
	else
		pWord = tRes.m_dCodepoints.Begin ();
	const int iWord = int ( tRes.m_dCodepoints.GetLength () );
	const int iDelta = tArgs.m_iDeltaLen;
	// Both limits are exclusive: for a word of 7 characters and a delta of 2 they are 5 and 9,
	// which leaves lengths 6 to 8. A delta of zero or less lifts the restriction.
	const int iAbove = iDelta > 0 ? std::max ( iWord - iDelta, 0 ) : 0;
	const int64_t iBelow = iDelta > 0 ? int64_t ( iWord ) + iDelta : INT_MAX;
	const TrigramSet_T<Char_t> tTrigrams ( pWord, iWord );
	Candidates_c tCandidates ( tArgs, tRes );
	int dCodes[VEX_KEYWORD_BUFFER];

	for ( const CheckpointCount_t & tCheckpoint : dCheckpoints )
	{
		tWordlist.SetCheckpoint ( tRes, tCheckpoint.m_uCheckpoint );
		IVexWordlistSuggest::DictWord_t tFound;
		while ( tWordlist.ReadNextWord ( tRes, tFound ) )
		{
			// marks of exact forms, zones and pairs of words are no part of a text
			const bool bExact = tFound.m_iLen && *tFound.m_sWord == 2;
			// Either the marked words or the unmarked ones are taken, as m_bHasExactDict says; the
			// mark is then cut off.
			if ( bExact != tRes.m_bHasExactDict )
				continue;
			tFound.m_sWord += bExact;
			tFound.m_iLen -= bExact;
			// Fewer than three bytes cannot hold a group, and the upper limit guarantees that
			// dCodes has room for every character.
			if ( tFound.m_iLen < 3 || tFound.m_iLen >= VEX_KEYWORD_BUFFER || uint8_t ( *tFound.m_sWord ) < 0x20 )
				continue;

			const Char_t * pFound;
			int iFound = tFound.m_iLen;
			if constexpr ( SINGLE_BYTE )
				pFound = tFound.m_sWord;
			else
			{
				iFound = DecodeUtf8 ( tFound.m_sWord, tFound.m_iLen, dCodes );
				pFound = dCodes;
			}
			if ( iFound <= iAbove || iFound >= iBelow || !tTrigrams.HasAny ( pFound, iFound ) )
				continue;
			bool bLetters = true;
			for ( int i = 0; i < iFound && bLetters; i++ )
			{
				// Bytes above 0x7F would be negative where char is signed, and would fail as
				// letters.
				const int iCode = SINGLE_BYTE ? int ( uint8_t ( pFound[i] ) ) : int ( pFound[i] );
				bLetters = tArgs.m_bNonCharAllowed ? iCode != 3 : IsLetter ( iCode );
			}
			if ( !bLetters )
				continue;
			const int iDistance = vexLevenshtein ( pWord, iWord, pFound, iFound );
			if ( iDistance <= tArgs.m_iMaxEdits )
				tCandidates.Add ( tFound, iDistance );
		}
		// Looked at between blocks only, so a block once begun is read to its end. What was found
		// until then is kept.
		if ( vexInterrupted () || tCandidates.IsHopeless () )
			break;
	}
	tCandidates.Finish ();
}
} // namespace

void vexGetSuggest ( const IVexWordlistSuggest & tWordlist, int iInfixCodepointBytes, const SuggestArgs_t & tArgs,
	SuggestResult_t & tRes )
{
	vex::Vector_T<uint32_t> dFound;
	const char * pEnd = tRes.m_dTrigrams.end ();
	// The groups lie one behind the other, each with its terminating zero, as SetWord had them
	// built.
	for ( const char * p = tRes.m_dTrigrams.begin (); p < pEnd; p += strlen ( p ) + 1 )
	{
		if ( vexInterrupted () )
			return;
		const int iLen = vexGetInfixLength ( p, int ( strlen ( p ) ), iInfixCodepointBytes );
		tWordlist.SuffixGetChekpoints ( tRes, p, iLen, dFound );
	}
	if ( dFound.IsEmpty () )
		return;

	// blocks that have most of the groups are read first
	dFound.Sort ();
	vex::Vector_T<CheckpointCount_t> dCheckpoints;
	// A block is listed once for each group that led to it, and its repeats are counted: 4 7 7 9
	// puts block 7 first with two hits, then 4 and 9 with one each.
	for ( uint32_t uCheckpoint : dFound )
	{
		if ( dCheckpoints.IsEmpty () || dCheckpoints.Last ().m_uCheckpoint != uCheckpoint )
			dCheckpoints.Add ( { uCheckpoint, 0 } );
		dCheckpoints.Last ().m_iCount++;
	}
	dCheckpoints.Sort ( CmpHistogram_fn () );
	if ( tRes.m_bUtf8 )
		SuggestMatchWords<false> ( tWordlist, dCheckpoints, tArgs, tRes );
	else
		SuggestMatchWords<true> ( tWordlist, dCheckpoints, tArgs, tRes );
	// a word that several dictionaries have may still move up
	if ( !tRes.m_bMergeWords && !vexInterrupted () )
		tRes.Flattern ( tArgs.m_iLimit );
}
