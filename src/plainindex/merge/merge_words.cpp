// The postings of both indexes, word by word, as one. Never more than the state of one word is in memory.

#include "plainindex/merge/merge_index.h"

#include "base/io_throttle.h"
#include "plainindex/build/hit_pool.h"
#include "plainindex/merge/merge_side.h"
#include "text/tokenizer.h"

// Words go through the builder into the clone's temporary dictionary file first. Only cidxDone,
// after both sides have run out of words, gets the header to fill. Any earlier failure returns
// false before that call.
bool IndexMerge_c::MergePostings ( DictHeader_t & tDictHeader )
{
	static constexpr int MEMORY = 8388608;
	CVexAutofile tTempDict ( Path ( "vxi.tmp" ), O_RDWR | O_CREAT | O_TRUNC, m_sError, true );
	CVexAutofile tDictFile;
	if ( tTempDict.GetFD () < 0 || tDictFile.Open ( Path ( "vxi" ), O_RDWR | O_CREAT | O_TRUNC, m_sError ) < 0 )
		return false;

	// DictBegin and the builder work on this clone, not on the dictionary that the settings index
	// holds.
	CVexRefcountedPtr<CVexDict> pDict ( m_tSettingsIndex.GetDictionary ()->Clone () );
	CVexHitBuilder tBuilder ( m_tSettingsIndex.GetSettings (), vexGetWriteBuffer (), pDict.Ptr (), m_sError );
	if ( !tBuilder.CreateIndexFiles ( Path ( "vxd" ), Path ( "vxp" ), Path ( "vxe" ) ) )
		return false;
	pDict->DictBegin ( tTempDict, tDictFile, MEMORY );
	if ( m_tDst.GetSettings ().m_eDocinfo == VEX_DOCINFO_INLINE )
		tBuilder.SetMin ( m_tDst.m_dMinRow.Begin (), int ( m_tDst.m_dMinRow.GetLength () ) );

	// Dropped documents and the filter concern the destination side alone; the source is read with
	// neither.
	MergeSide_c tDst ( m_tDst, m_dDropped, m_tOptions.m_pDstFilter );
	MergeSide_c tSrc ( m_tSrc, {}, nullptr );
	if ( !tDst.Open ( m_sError ) || !tSrc.Open ( m_sError ) || !MergeWords ( tDst, tSrc, tBuilder ) )
		return false;
	m_iPassedOver = tDst.GetPassedOver ();
	int iMinInfixLen = m_tSettingsIndex.GetSettings ().m_iMinInfixLen;
	return tBuilder.cidxDone (
		MEMORY, iMinInfixLen, m_tSettingsIndex.GetTokenizer ()->GetMaxCodepointLength (), tDictHeader );
}

// A two-way merge: it relies on both sides giving their words in the order that CompareWord uses.
// A stop request or a builder error ends it with false, checked once a word.
bool IndexMerge_c::MergeWords ( MergeSide_c & tDst, MergeSide_c & tSrc, CVexHitBuilder & tBuilder )
{
	static constexpr int SHOW_EVERY = 1000;
	m_tProgress.m_ePhase = CVexIndexProgress::PHASE_MERGE;
	m_tProgress.Show ( false );
	int iWords = 0;
	int iDiscarded = 0;
	while ( tDst.HasWord () || tSrc.HasWord () )
	{
		// Counts reach the progress in batches, and the rest after the loop: 2500 words add 1000,
		// 1000 and then 500.
		if ( iWords == SHOW_EVERY )
		{
			m_tProgress.m_iWords += std::exchange ( iWords, 0 );
			m_tProgress.Show ( false );
		}
		iWords++;
		if ( IsStopped () || tBuilder.IsError () )
			return false;

		// Negative means that the destination alone has this word, positive the source alone, and
		// zero both.
		int iOrder = tDst.CompareWord ( tSrc );
		MergeSide_c & tFirst = iOrder <= 0 ? tDst : tSrc;
		bool bHitless = tFirst.IsHitless ();
		// Hits cannot be joined when just one side has them, so the word becomes hitless for both.
		if ( !iOrder && bHitless != tSrc.IsHitless () )
		{
			bHitless = true;
			iDiscarded++;
		}
		CVexAggregateHit tWord;
		tWord.m_uWordID = tFirst.GetWord ().m_uWordID;
		tWord.m_sKeyword = reinterpret_cast<const uint8_t *> ( tFirst.GetWord ().m_sWord );
		if ( m_tDst.m_tWordlist.IsWordDict () )
			tWord.m_uWordID = 1; // the text tells words apart
		tBuilder.SetWord ( tWord );

		bool bDst = iOrder <= 0;
		bool bSrc = iOrder >= 0;
		for ( MergeSide_c * pSide : { bDst ? &tDst : nullptr, bSrc ? &tSrc : nullptr } )
			if ( pSide )
				pSide->BeginWord ();
		if ( !MergeDocuments ( bDst ? &tDst : nullptr, bSrc ? &tSrc : nullptr, bHitless, tBuilder ) )
			return false;
		// A side that did not have this word stays on its own, which is compared again in the next
		// round.
		if ( ( bDst && !tDst.NextWord ( m_sError ) ) || ( bSrc && !tSrc.NextWord ( m_sError ) ) )
			return false;
	}
	m_tProgress.m_iWords += iWords;
	m_tProgress.Show ( false );
	if ( iDiscarded )
		vexWarning ( "discarded hitlists for %u words", unsigned ( iDiscarded ) );
	return true;
}

/// The documents of one word, from the sides that have it.
bool IndexMerge_c::MergeDocuments ( MergeSide_c * pDst, MergeSide_c * pSrc, bool bHitless, CVexHitBuilder & tBuilder )
{
	const EVexHitFormat eFormat = m_tSettingsIndex.GetSettings ().m_eHitFormat;
	// Settled before the loop, while both pointers still tell which sides have the word. One side
	// in another hit format rules out copying for the whole word.
	const bool bCopy = !bHitless && ( !pDst || pDst->CanCopy ( eFormat ) ) && ( !pSrc || pSrc->CanCopy ( eFormat ) );
	// A side without further documents ends its word and its pointer becomes null, so the loop
	// then treats it as absent. False means that EndWord failed, not that documents ran out.
	const auto fnNext = [&] ( MergeSide_c *& pSide )
	{
		if ( !pSide || pSide->NextDoc () )
			return true;
		return std::exchange ( pSide, nullptr )->EndWord ( tBuilder, m_sError );
	};
	if ( !fnNext ( pDst ) || !fnNext ( pSrc ) )
		return false;
	while ( pDst || pSrc )
	{
		// With the destination at 5 and the source at 7 only bDst is set; at 7 and 7 both are.
		bool bDst = pDst && ( !pSrc || pDst->GetDocID () <= pSrc->GetDocID () );
		bool bSrc = pSrc && ( !pDst || pSrc->GetDocID () <= pDst->GetDocID () );
		MergeSide_c & tSide = bSrc ? *pSrc : *pDst; // the newer one's attributes win
		uint64_t uDocID = tSide.GetDocID ();
		// Document ids are written relative to m_uMinDocid and have to stay above zero: with a
		// minimum of 100, id 101 becomes 1, while 100 is refused. The test also keeps the unsigned
		// subtraction from wrapping.
		if ( uDocID <= m_uMinDocid )
			return vexFail (
				m_sError, "broken index: postings of a document without attributes, id=%lu", (unsigned long)uDocID );
		uDocID -= m_uMinDocid;

		// A run goes on only while one side alone supplies documents. It has to end before the
		// other side, or a merged document, writes to the builder.
		for ( MergeSide_c * pSide : { pDst, pSrc } )
			if ( pSide && ( pSide != &tSide || ( bDst && bSrc ) ) )
				pSide->EndRun ( tBuilder );
		if ( bHitless )
		{
			CVexAggregateHit tHit = tSide.GetAggregate ();
			// For a document on both sides m_uWordPos is summed and the field bits are united: 3
			// and 2 give 5, masks 1 and 6 give 7.
			if ( bDst && bSrc )
			{
				CVexAggregateHit tOther = pDst->GetAggregate ();
				tHit.m_uWordPos += tOther.m_uWordPos;
				tHit.m_dFieldMask.m_dMask[0] |= tOther.m_dFieldMask.m_dMask[0];
			}
			tBuilder.AddAggregate ( tHit, uDocID, tSide.GetRow () );
		}
		else if ( bDst && bSrc )
			MergeHits ( *pDst, *pSrc, uDocID, tBuilder );
		else if ( bCopy )
		{
			// The other side's current document is the limit, as that one may need merging: from
			// 5, with the other side at 20, the call gets 20. Without another side there is no
			// limit.
			const MergeSide_c * pOther = bDst ? pSrc : pDst;
			if ( !tSide.CopyDocuments ( tBuilder, m_uMinDocid, pOther ? pOther->GetDocID () : UINT64_MAX, m_sError ) )
				return false;
		}
		else
		{
			tBuilder.AddHit ( uDocID, 0, tSide.GetRow () ); // a text without a position has no hit
			while ( uint32_t uHit = tSide.NextHit () )
				tBuilder.AddHit ( uDocID, uHit, tSide.GetRow () );
		}

		if ( ( bDst && !fnNext ( pDst ) ) || ( bSrc && !fnNext ( pSrc ) ) )
			return false;
	}
	return true;
}

/// Both versions of a document, in the order that a build of both would give them.
void IndexMerge_c::MergeHits ( MergeSide_c & tDst, MergeSide_c & tSrc, uint64_t uDocID, CVexHitBuilder & tBuilder )
{
	// Hits compare by place, not by raw value. A side that has run out gives 0, which sorts last,
	// so the other is drained: places 3 and 9 against 5 come out as 3, 5, 9. On a tie the
	// destination goes first.
	auto fnPlace = [] ( uint32_t uHit ) { return uHit ? vexHitPlace ( uHit ) : UINT64_MAX; };
	uint32_t uDst = tDst.NextHit ();
	uint32_t uSrc = tSrc.NextHit ();
	tBuilder.AddHit ( uDocID, 0, tSrc.GetRow () );
	while ( uDst || uSrc )
	{
		bool bDst = fnPlace ( uDst ) <= fnPlace ( uSrc );
		tBuilder.AddHit ( uDocID, bDst ? uDst : uSrc, tSrc.GetRow () );
		( bDst ? uDst : uSrc ) = ( bDst ? tDst : tSrc ).NextHit ();
	}
}
