// What every ranker does that walks a tree: it filters the tree's documents, makes matches of them, and knows the zones
// of the query. How a document is weighed is up to those that derive from it.

#pragma once

#include "index/index.h"
#include "match/posting_reader.h"
#include "match/query_cache_note.h"
#include "match/zone_spans.h"
#include "query/query_context.h"

#include <cstddef>
#include <memory>

#ifdef __SSE__
#include <xmmintrin.h>
#endif

class KilledDocs_c;
struct XQQuery_t;

/// Truncates; what no int holds, NaN too, becomes the least one.
inline int vexWeightToInt ( float fWeight )
{
#ifdef __SSE__
	return _mm_cvttss_si32 ( _mm_set_ss ( fWeight ) );
#else
	return fWeight >= -2147483648.0f && fWeight < 2147483648.0f ? int ( fWeight ) : INT_MIN;
#endif
}

/// Room for a batch of matches, which are made when they are needed first: most searches find few.
class MatchBuffer_c
{
public:
	MatchBuffer_c () {}
	~MatchBuffer_c () { std::destroy_n ( Begin (), m_iMade ); }
	MatchBuffer_c ( const MatchBuffer_c & ) = delete;
	MatchBuffer_c & operator= ( const MatchBuffer_c & ) = delete;

	CVexMatch * Begin () { return reinterpret_cast<CVexMatch *> ( m_dMemory ); }
	/// Before the first use of that many.
	void Make ( int iCount )
	{
		for ( ; m_iMade < iCount; m_iMade++ )
			new ( Begin () + m_iMade ) CVexMatch;
	}
	CVexMatch & operator[] ( int64_t i ) { return Begin ()[i]; }

private:
	int m_iMade = 0;
	alignas ( CVexMatch ) std::byte m_dMemory[IVexRanker::MAX_MATCHES * sizeof ( CVexMatch )];
};

class ExtRanker_c : public IVexRanker, public ZoneChecker_i, public ReusedMemory_c
{
public:
	static constexpr bool READS_HITS = true;

	// for those who weigh
	uint32_t m_uPayloadMask = 0; ///< bit i: field i holds values in place of positions
	int m_iQwords = 0;			 ///< distinct words
	int m_iMaxQpos = 0;			 ///< the greatest position of a word in the query

	/// For who weighs the hits of a document in whatever order they come: these are there sooner.
	void TakeAnyOrder ();

	/// The arguments are for the tree; the ranker itself knows the zones.
	ExtRanker_c ( const XQQuery_t & tQuery, const TreeArgs_t & tArgs, bool bSkipQCache );
	~ExtRanker_c () override;

	CVexMatch * GetMatchesBuffer () final { return m_dMatches.Begin (); }
	int GetMatches () final;
	void Reset ( const IVexQwordSetup & tSetup ) override;
	void FinalizeCache ( const IVexSchema & tSorterSchema ) final;
	/// What is noted for the query cache, which wants all matches with their weights; null when nothing is. It can
	/// become null behind any match.
	QcacheEntry_c * GetCacheEntry () const { return m_tNote.GetEntry (); }
	/// The cache must not keep it.
	void ForgetAnswer () { m_tNote.Forget (); }

	// Set-up, in this order. The hash has the words of the query and their weights.
	/// Returns the greatest position of a word in the query, -1 for none.
	int GetQwords ( ExtQwordsHash_t & hQwords ) { return m_pRoot ? m_pRoot->GetQwords ( hQwords ) : -1; }
	virtual void SetQwordsIDF ( const ExtQwordsHash_t & hQwords );
	/// Only for a query that repeats words.
	virtual void SetTermDupes ( const ExtQwordsHash_t &, int /* iMaxQpos */ ) {}
	/// False when the query can't be ranked like that.
	[[nodiscard]] virtual bool InitState ( const CVexQueryContext &, CVexString & /* sError */ ) { return true; }

	Answer_e IsInZone ( int iZone, const ExtHit_t & tHit, int * pSpan ) final
	{
		return m_tZones.Find ( iZone, tHit, pSpan );
	}

protected:
	std::unique_ptr<ExtNode_i> m_pRoot; ///< null for a query that matches nothing
	CVexQueryContext * m_pCtx;
	const int m_iZones;
	const bool m_bKeepZoneSpans; ///< somebody wants to see them
	SearchLimits_c & m_tLimits;

	/// Weighs up to MAX_MATCHES documents into the buffer and returns their number; 0 at the end.
	virtual int RankDocs () = 0;
	/// For the query cache: RankDocs() tells of every match once, in their order.
	void Remember ( const ExtDoc_t * pDocs, const int * pWeights, int iDocs );
	/// The matches in the buffer.
	void RememberMatches ( int iMatches );
	/// For who could leave some of a chunk out. False once nothing is noted; that may begin here.
	bool WantsAll ( const ExtDoc_t * pDocs );

	/// The next documents that pass the query's filters; null at the end.
	const ExtDoc_t * GetFilteredDocs ();
	/// Hits of these documents; null behind the last one.
	const ExtHit_t * GetHits ( const ExtDoc_t * pDocs );
	/// The places of words decide which documents match, as with a phrase: these take the time, not the weights.
	bool FindsHitsFirst () const;
	static int WeightOfWords ( float fWords ) { return vexWeightToInt ( ( 0.5f + fWords ) * 1000.0f ); }
	static int WeightOfWords ( const ExtDoc_t & tDoc ) { return WeightOfWords ( tDoc.m_fTFIDF ); }
	/// Makes the first places of the buffer ready for use.
	void MakeMatches ( int iCount ) { m_dMatches.Make ( iCount ); }
	/// Moves the match of a filtered document into place iMatch of the buffer. The caller weighs it.
	CVexMatch & TakeMatch ( const ExtDoc_t * pDoc, int iMatch )
	{
		if ( !m_bMatches )
		{
			CVexMatch & tMatch = m_dMatches[iMatch];
			if ( !tMatch.m_pDynamic && m_iDynamicRowitems ) [[unlikely]]
				tMatch.Reset ( m_iDynamicRowitems );
			tMatch.m_uDocID = pDoc->m_uDocid;
			tMatch.m_pStatic = m_bRows ? m_dRows[pDoc - m_dFiltered] : nullptr;
			return tMatch;
		}
		const int64_t iDoc = pDoc - m_dFiltered;
		m_dTaken[iDoc] = true;
		m_dMatches[iMatch].Swap ( m_dFilteredMatches[iDoc] );
		return m_dMatches[iMatch];
	}

private:
	const CVexIndex * m_pIndex;
	const int m_iInlineRowitems;
	const int m_iDynamicRowitems;
	ZoneSpans_c m_tZones;
	uint64_t m_uLastDocid = 0; ///< of the last chunk
	IdRun_t m_tIds = { 0, 0 }; ///< those that conditions may pass next
	uint64_t m_uReadDocid = 0; ///< the tree's last document, or the id behind which it was told to go on
	// how close its documents lie, where none were passed over
	uint64_t m_uIdsRead = 0;
	uint64_t m_uDocsRead = 0;
	// Blocks of rows are looked at once so many documents in turn were refused.
	int64_t m_iRefused = 0;
	int64_t m_iBlock = 0;		///< in which these began
	int64_t m_iBlocksAhead = 0; ///< how many may be passed over at once
	bool m_bTestChosen = false;
	// What is known of the documents that were handed on last; nothing, where no condition needs more than their ids.
	bool m_bRows = false;					 ///< their rows
	bool m_bMatches = false;				 ///< whole matches
	std::unique_ptr<KilledDocs_c> m_pKilled; ///< made when it is needed first
	int m_iFiltered = 0;
	bool m_dTaken[MAX_MATCHES];
	ExtDoc_t m_dFiltered[MAX_MATCHES];
	const uint32_t * m_dRows[MAX_MATCHES];
	// they get their rows when they are needed first
	CVexMatch m_tTest;
	MatchBuffer_c m_dMatches;
	MatchBuffer_c m_dFilteredMatches;
	QcacheNote_c m_tNote;
	bool m_bComplete = false; ///< all matches were handed out

	/// What a chunk costs and where it ends.
	void NoteChunk ( int iDocs, uint64_t uLastDocid );
	const ExtDoc_t * DropKilled ( const ExtDoc_t * pDocs );
	void ChooseTest ();
	bool SkipToIds ();
	bool SkipBlocks ();
	VecTraits_T<const ExtDoc_t> KeepIds ( VecTraits_T<const ExtDoc_t> dDocs );
	int AttachToFiltered ( VecTraits_T<const ExtDoc_t> dDocs );
	// These put documents that pass into m_dFiltered. False when the search has to stop.
	bool TestRows ( VecTraits_T<const ExtDoc_t> dDocs, int & iPassed );
	bool TestTogether ( VecTraits_T<const ExtDoc_t> dDocs, int & iPassed );
	bool TestMatches ( VecTraits_T<const ExtDoc_t> dDocs, int & iPassed );
	template <typename TEST> bool TestDocs ( VecTraits_T<const ExtDoc_t> dDocs, const TEST & fnTest );
	void FreeLeftMatches ();
	template <typename APPEND> void UpdateQcache ( int iMatches, uint64_t uLastDocid, const APPEND & fnAppend );
};

/// Weighs documents without a look at their hits, a chunk at a time.
class ExtRankerOfDocs_c : public ExtRanker_c
{
public:
	static constexpr bool READS_HITS = false;

	using ExtRanker_c::ExtRanker_c;

protected:
	/// Returns the number of documents.
	virtual int WeighDocs ( const ExtDoc_t * pDocs, int * pWeights ) const = 0;

private:
	// of the last chunk, and how far it was handed out
	const ExtDoc_t * m_pDocs = nullptr;
	int m_iDocs = 0;
	int m_iNext = 0;
	int m_dWeights[MAX_MATCHES];

	int RankDocs () final;
};

/// Every match weighs 1.
class ExtRanker_None_c final : public ExtRankerOfDocs_c
{
public:
	using ExtRankerOfDocs_c::ExtRankerOfDocs_c;

private:
	int WeighDocs ( const ExtDoc_t * pDocs, int * pWeights ) const override;
};

/// The weights of the fields that a document matches in, added up.
class FieldSums_c
{
public:
	void Init ( const CVexQueryContext & tCtx );
	uint32_t Get ( uint32_t uFields ) const
	{
		return uFields < std::size ( m_dKnown ) ? m_dKnown[uFields] : Sum ( uFields );
	}

private:
	int m_iWeights = 0;
	const int * m_pWeights = nullptr;
	uint32_t m_dKnown[16]; ///< of the first four fields, which is all that most indexes have

	uint32_t Sum ( uint32_t uFields ) const;
};

/// By the weights of the fields that match. With BM25 these are thousands, and the rarity of the words comes on top.
template <bool USE_BM25> class ExtRanker_WeightSum_c final : public ExtRankerOfDocs_c
{
public:
	using ExtRankerOfDocs_c::ExtRankerOfDocs_c;

	[[nodiscard]] bool InitState ( const CVexQueryContext & tCtx, CVexString & ) override
	{
		m_tSums.Init ( tCtx );
		return true;
	}

private:
	FieldSums_c m_tSums;

	int WeighDocs ( const ExtDoc_t * pDocs, int * pWeights ) const override;
};
