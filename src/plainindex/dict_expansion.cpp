/*
 * Finds the dictionary words a wildcard stands for and hands them to the search's arguments. A
 * prefix selects a run of neighbouring blocks, an infix a list of block numbers; both paths unpack
 * those blocks and pass matches to one collector. It parts them into words read separately and
 * rare ones whose doclists share a payload, and its Convert comes last, as it applies the limit
 * and sums the totals. The methods at the end serve suggestions from the same blocks.
 */
#include "plainindex/dict_expansion.h"

#include "base/radix_sort.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "plainindex/disk_posting_reader.h"
#include "plainindex/wordlist.h"
#include "text/dictionary/word_pattern.h"

/// Words are rare up to here; their lists are short enough to be read one after the other.
static constexpr int RARE_HITS = 256;
// Either bound makes a word rare for Add: 31 documents with 257 hits are enough, and so are 32
// documents with 256 hits.
static constexpr int RARE_DOCS = 31;

/// Frequent words first; rare ones are all alike.
template <typename T> struct ExpandedOrderDesc_T
{
	// Only hits decide who is rare here. The added one ranks a word with 1 document and 300 hits,
	// weight 2, above the rare ones at 1.
	static int64_t Weight ( const T & tWord ) { return tWord.m_iHits <= RARE_HITS ? 1 : int64_t ( tWord.m_iDocs ) + 1; }
	bool IsLess ( const T & a, const T & b ) const { return Weight ( a ) > Weight ( b ); }
};

// The limit caps the costly part alone. With 1000 words, 300 of them read on their own, and a
// limit of 100, this gives 1000 * 100 + 100 * 15000 = 1600000.
int64_t vexGuessReading ( int64_t iWords, int64_t iOwn, int iExpansionLimit )
{
	// most of it goes into memory that is used for the first time
	constexpr int64_t MERGED = 100;
	constexpr int64_t OWN = 15000;
	return iWords * MERGED + ( iExpansionLimit > 0 ? std::min<int64_t> ( iOwn, iExpansionLimit ) : iOwn ) * OWN;
}

DictEntryDiskPayload_t::DictEntryDiskPayload_t ( bool bPayload, EVexHitless eHitless )
	: m_bPayload ( bPayload ), m_eHitless ( eHitless )
{
	m_dWordExpand.Reserve ( 1000 );
	if ( bPayload )
		m_dWordPayload.Reserve ( 1000 );
	m_dWordBuf.Reserve ( 8096 );
}

void DictEntryDiskPayload_t::Add ( const CVexDictEntry & tWord, int iWordLen )
{
	// The top bit of the count marks a word without hitlists and makes it negative; 200 | INT_MIN
	// becomes 200 again below. Such a word stays out of the payload, whose entries keep an offset
	// and a hint but no mark.
	const bool bMarked = m_eHitless == VEX_HITLESS_SOME && tWord.m_iDocs < 0;
	const int iDocs = bMarked ? tWord.m_iDocs & INT_MAX : tWord.m_iDocs;
	if ( m_bPayload && m_eHitless != VEX_HITLESS_ALL && !bMarked &&
		 ( tWord.m_iHits <= RARE_HITS || iDocs <= RARE_DOCS ) )
	{
		m_dWordPayload.Add ( { iDocs, tWord.m_iHits, tWord.m_iDoclistOffset, tWord.m_iDoclistHint } );
		return;
	}
	// The offset is taken before the text goes in: after "apple" at 0 the next word starts at 6.
	// The length has to fit into its one byte.
	m_dWordExpand.Add ( { int ( m_dWordBuf.GetLength () ), iDocs, tWord.m_iHits } );
	m_dWordBuf.Add ( uint8_t ( iWordLen ) );
	m_dWordBuf.Append ( { tWord.m_sKeyword, iWordLen } );
}

template <typename T> static void LimitWords ( vex::Vector_T<T> & dWords, int iLimit )
{
	// Sorting happens only when words must go, so a list within the limit keeps its dictionary
	// order. Zero or less means no limit.
	if ( iLimit <= 0 || dWords.GetLength () <= iLimit )
		return;
	dWords.Sort ( ExpandedOrderDesc_T<T> () );
	dWords.Resize ( iLimit );
}

void DictEntryDiskPayload_t::Convert ( IVexWordlist::Args_t & tArgs )
{
	if ( ( m_dWordExpand.IsEmpty () && m_dWordPayload.IsEmpty () ) || tArgs.IsInVain () )
		return;
	int64_t iTotalDocs = 0;
	int64_t iTotalHits = 0;
	// Each list is cut on its own, so up to twice the limit can remain, and the totals count just
	// the words that are left.
	LimitWords ( m_dWordExpand, tArgs.m_iExpansionLimit );
	for ( const DiskExpandedEntry_t & tWord : m_dWordExpand )
	{
		const uint8_t * pWord = m_dWordBuf.Begin () + tWord.m_iNameOff;
		tArgs.AddExpanded ( pWord + 1, *pWord, tWord.m_iDocs, tWord.m_iHits );
		iTotalDocs += tWord.m_iDocs;
		iTotalHits += tWord.m_iHits;
	}
	LimitWords ( m_dWordPayload, tArgs.m_iExpansionLimit );
	for ( const DiskExpandedPayload_t & tWord : m_dWordPayload )
	{
		iTotalDocs += tWord.m_iDocs;
		iTotalHits += tWord.m_iHits;
	}
	tArgs.m_iTotalDocs = int ( std::min<int64_t> ( iTotalDocs, INT_MAX ) );
	tArgs.m_iTotalHits = int ( std::min<int64_t> ( iTotalHits, INT_MAX ) );
	if ( m_dWordPayload.IsEmpty () )
		return;

	// lists are read in the order of the file
	vexRadixSort<DiskExpandedPayload_t> (
		m_dWordPayload, [] ( const auto & tWord ) { return uint64_t ( tWord.m_iDoclistOffset ); } );
	DiskSubstringPayload_t * pPayload = new DiskSubstringPayload_t;
	tArgs.m_pPayload = pPayload;
	pPayload->m_iTotalDocs = tArgs.m_iTotalDocs;
	pPayload->m_iTotalHits = tArgs.m_iTotalHits;
	pPayload->m_dDoclists.Reset ( m_dWordPayload.GetLength () );
	for ( int i = 0; i < m_dWordPayload.GetLength (); i++ )
		pPayload->m_dDoclists[i] = { m_dWordPayload[i].m_iDoclistOffset, m_dWordPayload[i].m_iDoclistHint };
}

namespace
{
/// Tests the words of blocks against a pattern and collects those that match.
class WordCollector_c
{
public:
	WordCollector_c ( const char * sWildcard, const IVexWordlist::Args_t & tArgs )
		: m_tPattern ( sWildcard ), m_tFound ( tArgs.m_bPayload, tArgs.m_eHitless )
	{
	}
	void Test ( const KeywordsBlockReader_c & tWord, int iSkip )
	{
		if ( m_tPattern.Matches ( tWord.GetWord () + iSkip ) )
			m_tFound.Add ( tWord, tWord.GetWordLen () );
	}
	bool MustEnd ( IVexWordlist::Args_t & tArgs ) const
	{
		return vexInterrupted () || tArgs.MustEnd ( m_tFound.GuessReading ( tArgs.m_iExpansionLimit ) );
	}
	void Convert ( IVexWordlist::Args_t & tArgs ) { m_tFound.Convert ( tArgs ); }

private:
	const WordPattern_c m_tPattern;
	DictEntryDiskPayload_t m_tFound;
};
} // namespace

void CWordlist::GetPrefixedWords ( const char * sPrefix, int iLength, const char * sWildcard, Args_t & tArgs ) const
{
	if ( m_dCheckpoints.IsEmpty () || !m_bWordDict )
		return;
	WordCollector_c tMatcher ( sWildcard, tArgs );
	// A prefix may begin with a marker byte below 0x20, which the pattern is not matched against.
	// An empty prefix is not looked at.
	const int iSkip = iLength && uint8_t ( *sPrefix ) < 0x20;
	const CVexWordlistCheckpoint * pCheckpoint = FindCheckpoint ( sPrefix, iLength, 0, true );
	bool bMore = pCheckpoint != nullptr;
	while ( bMore && !tMatcher.MustEnd ( tArgs ) )
	{
		KeywordsBlockReader_c tBlock ( AcquireDict ( pCheckpoint ), m_bHaveSkips );
		while ( tBlock.UnpackWord () )
		{
			const int iCompared = vexDictCmp ( sPrefix, iLength, tBlock.GetWord (), tBlock.GetWordLen () );
			// Words ascend, so the rest of the block lies past the prefix too.
			if ( iCompared < 0 )
				break;
			if ( !iCompared && tBlock.GetWordLen () >= iLength )
				tMatcher.Test ( tBlock, iSkip );
		}
		pCheckpoint++;
		bMore = pCheckpoint < m_dCheckpoints.end () &&
				vexDictCmp ( sPrefix, iLength, pCheckpoint->m_sWord, int ( strlen ( pCheckpoint->m_sWord ) ) ) >= 0;
	}
	tMatcher.Convert ( tArgs );
}

void CWordlist::GetInfixedWords ( const char * sInfix, int iLength, const char * sWildcard, Args_t & tArgs ) const
{
	vex::Vector_T<uint32_t> dBlocks;
	if ( !LookupInfix ( sInfix, vexGetInfixLength ( sInfix, iLength, m_iInfixCodepointBytes ), dBlocks ) )
		return;
	WordCollector_c tMatcher ( sWildcard, tArgs );
	for ( uint32_t uBlock : dBlocks )
	{
		if ( tMatcher.MustEnd ( tArgs ) )
			break;
		KeywordsBlockReader_c tBlock ( AcquireBlock ( uBlock ), m_bHaveSkips );
		// With exact forms, just the words that begin with byte 2 are tested, and the flag passed
		// as iSkip counts as 1 and steps over that byte.
		while ( tBlock.UnpackWord () )
			if ( !tArgs.m_bHasExactForms || *tBlock.GetWord () == 2 )
				tMatcher.Test ( tBlock, tArgs.m_bHasExactForms );
	}
	tMatcher.Convert ( tArgs );
}

bool CWordlist::LookupInfix ( const char * sInfix, int iLength, vex::Vector_T<uint32_t> & dBlocks ) const
{
	return !m_tBuf.IsEmpty () && !m_dCheckpoints.IsEmpty () && m_bWordDict &&
		   vexLookupInfixCheckpoints (
			   sInfix, iLength, m_tBuf.Begin (), m_tBuf.GetLength (), m_dInfixBlocks, m_iInfixCodepointBytes, dBlocks );
}

// Block numbers count from 1. For 0 the unsigned subtraction wraps to 4294967295, which fails the
// comparison, so the result is an empty span, as it is for a number past the last checkpoint.
std::span<const uint8_t> CWordlist::AcquireBlock ( uint32_t uNumber ) const
{
	// the number comes from a file
	return uNumber - 1 < uint64_t ( m_dCheckpoints.GetLength () ) ? AcquireDict ( &m_dCheckpoints[uNumber - 1] )
																  : std::span<const uint8_t> ();
}

void CWordlist::SuffixGetChekpoints (
	const SuggestResult_t &, const char * sSuffix, int iLen, vex::Vector_T<uint32_t> & dCheckpoints ) const
{
	(void)LookupInfix ( sSuffix, iLen, dCheckpoints );
}

// Has to run before ReadNextWord. The cast is unchecked, so m_pWordReader must point to a
// KeywordsBlockReader_c.
void CWordlist::SetCheckpoint ( SuggestResult_t & tRes, uint32_t uCheckpoint ) const
{
	static_cast<KeywordsBlockReader_c *> ( tRes.m_pWordReader )->Reset ( AcquireBlock ( uCheckpoint ) );
}

bool CWordlist::ReadNextWord ( SuggestResult_t & tRes, DictWord_t & tWord ) const
{
	auto & tBlock = *static_cast<KeywordsBlockReader_c *> ( tRes.m_pWordReader );
	if ( !tBlock.UnpackWord () )
		return false;
	// the top bit marks a word without hitlists
	tWord = { tBlock.GetWord (), tBlock.GetWordLen (), tBlock.m_iDocs & INT_MAX };
	return true;
}
