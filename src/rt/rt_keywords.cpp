// What a live index tells about words: counts and suggestions, from memory and from its disk chunks.

#include "index/keywords.h"
#include "query/keyword_list.h"
#include "rt/infix_bloom.h"
#include "rt/rt_index.h"
#include "rt/rt_posting_readers.h"
#include "text/dictionary/query_dictionaries.h"

#include <deque>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <vector>

namespace
{
// Hooks the memory segments of one guard into the shared keyword code: AddCounts is handed a
// dictionary word and looks it up in those segments. Disk chunks are left out here, and RtIndex_t
// asks them separately. Its users make it as a temporary, so the guard outlives it.
class CVexRtQueryFilter final : public IVexQueryFilter
{
public:
	explicit CVexRtQueryFilter ( const VexChunkGuard_t & tGuard )
		: IVexQueryFilter ( tGuard.GetSetup (), tGuard.GetSetup ().GetQueryDict ().Ptr () ), m_tSetup ( tGuard )
	{
	}

protected:
	void AddCounts ( CVexKeywordInfo & tRow, const char * sDictWord, uint64_t uWordID ) override
	{
		m_tQword.m_sDictWord = sDictWord;
		m_tQword.m_uWordID = uWordID;
		// The word and its id have to be in place before this call: the one m_tQword serves word
		// after word and would still stand for the previous one.
		m_tSetup.QwordSetup ( &m_tQword );
		tRow.m_iDocs += m_tQword.m_iDocs;
		tRow.m_iHits += m_tQword.m_iHits;
	}

private:
	const RtQwordSetup_t m_tSetup;
	RtQword_t m_tQword;
};

/// Where the block of a suggestion stands: the segment in the upper 8 bits, the block in the others.
constexpr int SEGMENT_SHIFT = 24;
constexpr int MAX_SEGMENTS = 1 << ( 32 - SEGMENT_SHIFT );
} // namespace

namespace
{
/// Makes one list of those of several dictionaries, ordered as one dictionary would have it.
class KeywordMerger_c
{
public:
	// Rows are one when the normalized word, the query position and the repetition agree, and
	// their counts are summed: apple 2 from memory and apple 1 from a chunk end as apple 3. It
	// takes one dictionary per call, as equal words of two lists joined in one would pass for
	// repetitions.
	void Add ( const vex::Vector_T<CVexKeywordInfo> & dKeywords )
	{
		std::unordered_map<Place_t, int, PlaceHash_t> hTimes; // blending may give the same word twice
		for ( const CVexKeywordInfo & tKeyword : dKeywords )
		{
			Place_t tPlace = { tKeyword.m_sNormalized.View (), tKeyword.m_iQpos };
			// The lookup key has time 0, so hTimes counts repetitions within this list alone. Two
			// equal rows get the times 0 and 1, and the second one of the next list meets the
			// second one here.
			tPlace.m_iTime = hTimes[tPlace]++;
			if ( const auto tFound = m_hRows.find ( tPlace ); tFound != m_hRows.end () )
			{
				CVexKeywordInfo & tInfo = tFound->second->m_tInfo;
				// Summed in 64 bits and capped: two counts of 2000000000 would overflow an int,
				// and give 2147483647 here.
				tInfo.m_iDocs = int ( std::min<int64_t> ( int64_t ( tInfo.m_iDocs ) + tKeyword.m_iDocs, INT_MAX ) );
				tInfo.m_iHits = int ( std::min<int64_t> ( int64_t ( tInfo.m_iHits ) + tKeyword.m_iHits, INT_MAX ) );
				continue;
			}
			Row_t & tRow = m_dRows.emplace_back ( Row_t{ tKeyword } );
			const CVexKeywordInfo & tInfo = tRow.m_tInfo;
			// The key views the string of the stored row, not that of dKeywords, which the caller
			// fills anew for the next chunk.
			m_hRows[{ tInfo.m_sNormalized.View (), tInfo.m_iQpos, tPlace.m_iTime }] = &tRow;
			// Words are numbered as they first appear: size() is taken before the insertion, so
			// the first gets 0, and a known word keeps its number.
			tRow.m_iWord =
				m_hWords.try_emplace ( { tInfo.m_sTokenized.View (), tInfo.m_iQpos }, m_hWords.size () ).first->second;
		}
	}
	// To be called once, after the last Add: the sort moves rows about, so the pointers and views
	// in the maps no longer fit, and the rows are then moved out.
	vex::Vector_T<CVexKeywordInfo> Merge ()
	{
		auto fnKey = [] ( const Row_t & tRow )
		{
			const bool bExpanded = vexHasExpandableWildcards ( tRow.m_tInfo.m_sTokenized.scstr () );
			// The position decides first, then the word of the text, and the alphabet only among
			// the words of a wildcard. Rows of a plain word share an empty key, so the stable sort
			// leaves them in the order in which they came.
			return std::make_tuple ( tRow.m_tInfo.m_iQpos, tRow.m_iWord,
				bExpanded ? tRow.m_tInfo.m_sNormalized.View () : std::string_view () );
		};
		std::stable_sort ( m_dRows.begin (), m_dRows.end (),
			[fnKey] ( const Row_t & a, const Row_t & b ) { return fnKey ( a ) < fnKey ( b ); } );

		// a wildcard stands for itself where a dictionary has no word for it; others may have some
		auto fnIsWord = [] ( const CVexKeywordInfo & tInfo )
		{ return tInfo.m_iDocs || !vexHasExpandableWildcards ( tInfo.m_sNormalized.scstr () ); };
		// If memory has nothing for "app*" but a chunk has apple, the row that repeats "app*" with
		// no documents is dropped. If no dictionary has a word, it stays.
		std::vector<bool> dHasWords ( m_hWords.size () );
		for ( const Row_t & tRow : m_dRows )
			if ( fnIsWord ( tRow.m_tInfo ) )
				dHasWords[tRow.m_iWord] = true;
		vex::Vector_T<CVexKeywordInfo> dMerged;
		for ( Row_t & tRow : m_dRows )
			if ( fnIsWord ( tRow.m_tInfo ) || !dHasWords[tRow.m_iWord] )
				dMerged.Add ( std::move ( tRow.m_tInfo ) );
		return dMerged;
	}

private:
	struct Row_t
	{
		CVexKeywordInfo m_tInfo;
		size_t m_iWord = 0; ///< of the text: the parts of a blended word share its place, and follow it
	};
	struct Place_t
	{
		std::string_view m_sWord;
		int m_iQpos;
		int m_iTime = 0;
		bool operator== ( const Place_t & ) const = default;
	};
	struct PlaceHash_t
	{
		size_t operator() ( const Place_t & tPlace ) const
		{
			return std::hash<std::string_view> () ( tPlace.m_sWord ) + size_t ( tPlace.m_iQpos ) * 1000003 +
				   size_t ( tPlace.m_iTime );
		}
	};
	std::deque<Row_t> m_dRows; ///< stay where they are until all are there: the others refer to them
	std::unordered_map<Place_t, Row_t *, PlaceHash_t> m_hRows;
	std::unordered_map<Place_t, size_t, PlaceHash_t> m_hWords;
};
} // namespace

CVexRefcountedPtr<CVexDict> LiveSetup_c::GetQueryDict () const
{
	return vexCreateQueryDict ( m_pDict.Ptr (), m_tSettings, m_bSubstrings );
}

ExpansionContext_t RtIndex_t::MakeExpansionContext ( const VexChunkGuard_t & tGuard ) const
{
	const LiveSetup_c & tSetup = tGuard.GetSetup ();
	ExpansionContext_t tContext;
	tContext.m_pWordlist = this;
	tContext.m_iMinPrefixLen = tSetup.GetSettings ().m_iMinPrefixLen;
	tContext.m_iMinInfixLen = tSetup.GetSettings ().m_iMinInfixLen;
	tContext.m_iExpansionLimit = tSetup.m_iExpansionLimit;
	tContext.m_bHasExactForms = tSetup.GetDictionary ()->HasMorphology () || tSetup.GetSettings ().m_bIndexExactWords;
	// The context only points to the guard, so it may be used no longer than the guard lives.
	tContext.m_pIndexData = &tGuard;
	return tContext;
}

bool RtIndex_t::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const
{
	if ( !IsLoaded () )
		return false;
	if ( !dKeywords.IsEmpty () )
		FillKeywords ( dKeywords, GetReaderChunks () );
	return true;
}

void RtIndex_t::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const VexChunkGuard_t & tGuard ) const
{
	CVexRtQueryFilter ( tGuard ).FillKeywords ( dKeywords );
	for ( const ChunkPtr_t & pChunk : tGuard.m_dDiskChunks )
		pChunk->FillKeywords ( dKeywords );
}

bool RtIndex_t::GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
	const GetKeywordsSettings_t & tSettings, CVexString * pError ) const
{
	CVexString sIgnored;
	if ( !CheckLoaded ( pError ? *pError : sIgnored ) )
		return false;
	DoGetKeywords ( dKeywords, sQuery, tSettings, GetReaderChunks (), pError );
	return true;
}

void RtIndex_t::DoGetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
	const GetKeywordsSettings_t & tSettings, const VexChunkGuard_t & tGuard, CVexString * pError ) const
{
	// which lemma is the most frequent one only the counts of all parts tell
	GetKeywordsSettings_t tOfParts = tSettings;
	tOfParts.m_bFoldLemmas = false;
	CVexRtQueryFilter ( tGuard ).GetKeywords ( dKeywords, sQuery, tOfParts, MakeExpansionContext ( tGuard ) );
	// Without statistics the chunks are not asked, and the rows are those of the memory part.
	if ( tSettings.m_bStats && !tGuard.m_dDiskChunks.IsEmpty () )
	{
		KeywordMerger_c tMerger;
		tMerger.Add ( dKeywords );
		for ( const ChunkPtr_t & pChunk : tGuard.m_dDiskChunks )
		{
			// From here on dKeywords is a mere buffer: the merger has rows of its own, and its
			// result replaces the last list.
			pChunk->GetKeywords ( dKeywords, sQuery, tOfParts, pError );
			tMerger.Add ( dKeywords );
		}
		dKeywords = tMerger.Merge ();
	}
	if ( tSettings.m_bFoldLemmas )
		vexFoldLemmas ( dKeywords );
}

// Memory is searched through the three methods below: SuffixGetChekpoints picks blocks,
// SetCheckpoint opens one and ReadNextWord steps through its words. The chunks then add to the
// same tRes, from the last to the first, and Flattern has to wait for all of them.
void RtIndex_t::GetSuggest ( const SuggestArgs_t & tArgs, SuggestResult_t & tRes ) const
{
	const VexChunkGuard_t tGuard = GetReaderChunks ();
	const LiveSetup_c & tSetup = tGuard.GetSetup ();
	tRes.m_bMergeWords = true;
	if ( !tGuard.m_dRamSegs.IsEmpty () && tSetup.m_tFormat.m_bKeywords &&
		 tRes.SetWord ( tArgs, *tSetup.GetQueryTokenizer () ) )
	{
		std::optional<RtWordReader_t> tReader;
		tRes.m_pWordReader = &tReader;
		tRes.m_pSegments = &tGuard;
		tRes.m_bHasExactDict = tSetup.GetSettings ().m_bIndexExactWords;
		vexGetSuggest ( *this, tSetup.GetTokenizer ()->GetMaxCodepointLength (), tArgs, tRes );
		// Both pointers lead to locals of this function and concern memory only, so they are
		// cleared before the chunks get the same tRes.
		tRes.m_pWordReader = nullptr;
		tRes.m_pSegments = nullptr;
	}
	for ( int64_t i = tGuard.m_dDiskChunks.GetLength () - 1; i >= 0; i-- )
		tGuard.m_dDiskChunks[i]->GetSuggest ( tArgs, tRes );
	tRes.Flattern ( tArgs.m_iLimit );
}

void RtIndex_t::SuffixGetChekpoints (
	const SuggestResult_t & tRes, const char * sSuffix, int iLen, vex::Vector_T<uint32_t> & dCheckpoints ) const
{
	const auto & tGuard = *static_cast<const VexChunkGuard_t *> ( tRes.m_pSegments );
	const auto & dSegments = tGuard.m_dRamSegs;
	const int iCharBytes = tGuard.GetSetup ().GetTokenizer ()->GetMaxCodepointLength ();
	// A segment number has 8 bits, so segments after the first 256 give no suggestions.
	for ( int i = 0; i < std::min<int64_t> ( dSegments.GetLength (), MAX_SEGMENTS ); i++ )
	{
		const RtStreams_t & tStreams = *dSegments[i]->m_pStreams;
		const int64_t iFirst = dCheckpoints.GetLength ();
		ExtractInfixCheckpoints (
			sSuffix, iLen, iCharBytes, tStreams.m_dCheckpointList.GetLength (), tStreams.m_dBloomWords, dCheckpoints );
		// Only the entries just added are marked. Block 5 of segment 3 becomes 0x03000005, which
		// SetCheckpoint takes apart again.
		for ( int64_t iAdded = iFirst; iAdded < dCheckpoints.GetLength (); iAdded++ )
			dCheckpoints[iAdded] |= uint32_t ( i ) << SEGMENT_SHIFT;
	}
}

void RtIndex_t::SetCheckpoint ( SuggestResult_t & tRes, uint32_t uCheckpoint ) const
{
	const auto & tGuard = *static_cast<const VexChunkGuard_t *> ( tRes.m_pSegments );
	auto & tReader = *static_cast<std::optional<RtWordReader_t> *> ( tRes.m_pWordReader );
	tReader.emplace ( *tGuard.m_dRamSegs[uCheckpoint >> SEGMENT_SHIFT]->m_pStreams, true,
		tGuard.GetSetup ().m_tFormat.m_iCheckpointStep );
	tReader->SetBlock ( int ( uCheckpoint & ( ( 1 << SEGMENT_SHIFT ) - 1 ) ) );
}

bool RtIndex_t::ReadNextWord ( SuggestResult_t & tRes, DictWord_t & tWord ) const
{
	// SetCheckpoint has to come first, as the optional holds no reader before it.
	const RtWord_t * pWord = ( *static_cast<std::optional<RtWordReader_t> *> ( tRes.m_pWordReader ) )->UnzipWord ();
	if ( !pWord )
		return false;
	// The first byte of a word is its length and the text follows: 5 and "apple" give the text
	// from the second byte on.
	tWord = { reinterpret_cast<const char *> ( pWord->m_sWord ) + 1, *pWord->m_sWord, int ( pWord->m_uDocCount ) };
	return true;
}
