/*
 * Gathers, hit by hit, the numbers that ranking formulas read about the current document. For a
 * query, SetQwords() comes first, then SetTermDupes() if it is used, then Start(), and StartDocs()
 * once the formula is built and its needs are known. For a document, hits go through the Update
 * methods and AddAtcHit(), FinishDoc() derives what needs all hits, and ForgetDoc() clears the
 * state for the next one. Several methods start over when a hit of another field comes, so the
 * hits of a field must arrive together and in order of position.
 */
#include "match/ranking_factors.h"

#include "index/index.h"
#include "query/query_context.h"

#include <cmath>

template <typename T> static void SetZeros ( vex::Vector_T<T> & dValues, int64_t iCount )
{
	dValues.Resize ( iCount );
	dValues.Fill ( T () );
}

void RankingFactors_c::SetQwords ( const ExtQwordsHash_t & hQwords, int iMaxQpos )
{
	m_iMaxQpos = std::max ( iMaxQpos, 0 );
	const int64_t iPlaces = m_iMaxQpos + 1;
	SetZeros ( m_dIDF, iPlaces );
	m_tPresent.Init ( int ( iPlaces ) );
	m_tHasDupe.Init ( int ( iPlaces ) );
	m_iQueryWordCount = 0;

	// all words that a wildcard stands for share one position, and the mean of their rarity
	vex::Vector_T<int> dWords;
	SetZeros ( dWords, iPlaces );
	for ( const auto & tEntry : hQwords )
	{
		const int iQpos = tEntry.m_tValue.m_iQueryPos;
		if ( tEntry.m_tValue.m_bExcluded || iQpos < 0 || iQpos > m_iMaxQpos )
			continue;
		// A position counts once as a query word. Two expansions at one position with IDFs of 0.2
		// and 0.4 make one word, whose IDF becomes 0.3 below.
		m_iQueryWordCount += !dWords[iQpos]++;
		m_tPresent.SetBit ( iQpos );
		m_dIDF[iQpos] += tEntry.m_tValue.m_fIDF;
	}
	m_dNextQpos.Resize ( iPlaces );
	m_dNextQpos.Fill ( NO_QPOS );
	uint16_t uNext = NO_QPOS;
	// Goes downwards so that each used position learns the next used one: with 1, 3 and 4 in use,
	// 1 gets 3, 3 gets 4, and 4 gets NO_QPOS.
	for ( int i = m_iMaxQpos; i >= 0; i-- )
	{
		if ( !dWords[i] )
			continue;
		m_dIDF[i] /= float ( dWords[i] );
		m_dNextQpos[i] = std::exchange ( uNext, uint16_t ( i ) );
	}
}

// Needs the arrays that SetQwords() sized, and has to run before Start(), which counts the present
// positions. If a term has atom position 3 and query position 1, both are marked, 3 leads to 1,
// and 3 takes over the IDF of 1 if its own is about zero.
void RankingFactors_c::SetTermDupes ( const vex::Vector_T<TermPos_t> & dTerms )
{
	m_tRuns.Init ( m_iMaxQpos );
	m_dFirstQpos.Resize ( m_iMaxQpos + 1 );
	m_dFirstQpos.Fill ( NO_QPOS );
	for ( const TermPos_t & tTerm : dTerms )
	{
		if ( tTerm.m_uAtomPos > m_iMaxQpos || tTerm.m_uQueryPos > m_iMaxQpos )
			continue;
		if ( tTerm.m_uAtomPos != tTerm.m_uQueryPos )
			for ( int iQpos : { tTerm.m_uAtomPos, tTerm.m_uQueryPos } )
			{
				m_tHasDupe.SetBit ( iQpos );
				m_tPresent.SetBit ( iQpos );
			}
		m_dFirstQpos[tTerm.m_uAtomPos] = tTerm.m_uQueryPos;
		if ( fabsf ( m_dIDF[tTerm.m_uAtomPos] ) <= 1e-6f )
			m_dIDF[tTerm.m_uAtomPos] = m_dIDF[tTerm.m_uQueryPos];
	}
}

void RankingFactors_c::Start ( const CVexQueryContext & tCtx, const CVexIndex & tIndex, int iQwords )
{
	m_iFields = tCtx.m_iWeights;
	m_iTotalDocs = tCtx.m_pFieldLens ? tCtx.m_iFieldLenDocs : tCtx.m_iTotalDocs;
	m_pFieldLens = tCtx.m_pFieldLens;
	const CVexSchema & tSchema = tIndex.GetMatchSchema ();
	// Runs backwards so that the first attribute of this type is the one that stays.
	for ( int i = tSchema.GetAttrsCount () - 1; i >= 0; i-- )
		if ( tSchema.GetAttr ( i ).m_eAttrType == VEX_ATTR_TOKENCOUNT )
			m_tFieldLensLoc = tSchema.GetAttr ( i ).m_tLocator;
	m_fAverageLength = GetAverageLength ( [] ( int ) { return 1; } );

	uint32_t uMaxLcs = 0; // large weights wrap around, as everywhere
	for ( int i = 0; i < m_iFields; i++ )
	{
		m_dFields[i].m_iUserWeight = tCtx.m_dWeights[i];
		// Weights of 2 and 1 with three words give 9.
		uMaxLcs += uint32_t ( tCtx.m_dWeights[i] ) * uint32_t ( iQwords );
	}
	m_iMaxLcs = int ( uMaxLcs );
	const int64_t iPlaces = m_iMaxQpos + 1;
	SetZeros ( m_dTf, iPlaces );
	SetZeros ( m_dFieldTf, iPlaces * m_iFields );
	SetZeros ( m_dLastCounted, iPlaces );
	SetZeros ( m_dGapCounts, iPlaces );
	SetZeros ( m_dCloseness, iPlaces );
	m_tAtcSeen.Init ( int ( iPlaces ) );
	m_dCounted.Resize ( 0 );
	for ( int i = 1; i <= m_iMaxQpos; i++ )
		if ( IsCounted ( i ) )
			m_dCounted.Add ( i );
	m_iPresent = m_tPresent.BitCount ();
}

// Has to follow the building of the formula, since CreateNode() would set the cleared bits again.
void RankingFactors_c::StartDocs ()
{
	// one word alone has neither gaps nor neighbours
	m_iGapTerms = m_dFirstQpos.IsEmpty () ? m_iMaxQpos : int ( m_dCounted.GetLength () );
	if ( m_iGapTerms < 2 )
		m_uNeeds &= ~uint32_t ( NEED_ATC | NEED_GAPS );
}

void RankingFactors_c::UpdateLcsDupes ( const ExtHit_t & tHit, FieldFactors_t & tField )
{
	// Only a longer run replaces the best one, so among equal runs the first gives the span
	// position.
	const WordRun_t tRun = m_tRuns.Add ( tHit );
	if ( uint8_t ( tRun.m_uWords ) <= tField.m_iLcs )
		return;
	tField.m_iLcs = uint8_t ( tRun.m_uWords );
	tField.m_iMinBestSpanPos = int ( HitPos::GetPos ( tRun.m_uStart ) );
}

/// The field is the query when it ends with the query's last word, and each word stands at the place that it has there.
void RankingFactors_c::UpdateExactHit ( const ExtHit_t & tHit, FieldFactors_t & tField )
{
	const int iQpos = tHit.m_uQuerypos;
	const int iField = HitPos::GetField ( tHit.m_uHitpos );
	if ( iQpos != int ( HitPos::GetPos ( tHit.m_uHitpos ) ) || iQpos > m_iMaxQpos )
		return;
	if ( std::exchange ( m_iAlignedField, iField ) != iField )
		m_iAligned = 0;
	// repeated words that are not folded have no place of their own
	if ( m_tPresent.TestBit ( iQpos ) )
		m_iAligned += std::exchange ( m_uLastAligned, tHit.m_uHitpos ) != tHit.m_uHitpos;
	// A query of three words needs three aligned hits and the end mark on the third; a fourth word
	// in the field would carry that mark instead.
	if ( HitPos::IsEnd ( tHit.m_uHitpos ) && iQpos == m_iMaxQpos && m_iAligned == m_iPresent )
		tField.m_bExactHit = 1;
}

void RankingFactors_c::UpdateExactOrder ( const ExtHit_t & tHit, FieldFactors_t & tField )
{
	const int iField = HitPos::GetField ( tHit.m_uHitpos );
	if ( std::exchange ( m_iOrderField, iField ) != iField )
		m_iOrderPos = m_iOrderCount = 0;
	// Other hits are passed over without starting again: for a query of three words, hits of 1, 3,
	// 2, 3 complete the order at the last one.
	if ( tHit.m_uQuerypos != m_iOrderPos + 1 )
		return;
	m_iOrderPos++;
	if ( ++m_iOrderCount == m_iQueryWordCount )
		tField.m_bExactOrder = 1;
}

void RankingFactors_c::UpdateFreq ( int iQpos, int iField )
{
	FieldFactors_t & tField = m_dFields[iField];
	const float fIDF = m_dIDF[iQpos];
	// The masks have 32 bits, so positions 1 and 33 share one, and the later of them adds nothing
	// to the IDF sum or the word count.
	const uint32_t uBit = 1u << ( iQpos & 31 );
	if ( !( tField.m_uWordMask & uBit ) )
		tField.m_fSumIDF += fIDF;
	tField.m_fMinIDF = std::min ( tField.m_fMinIDF, fIDF );
	tField.m_fMaxIDF = std::max ( tField.m_fMaxIDF, fIDF );
	tField.m_iHitCount++;
	tField.m_uWordMask |= uBit;
	m_uDocWordMask |= uBit;
	tField.m_fTFIDF += fIDF;
	m_dTf[iQpos]++;
	GetFieldTf ( iField, iQpos )++;
}

void RankingFactors_c::UpdateWindow ( uint32_t uPos, FieldFactors_t & tField )
{
	if ( m_iWindowSize < 2 )
	{
		tField.m_iMaxWindowHits = 1;
		return;
	}
	int64_t iGone = 0;
	// With a size of 3 and a hit at 10, the hit at 8 stays and the one at 7 goes. The sum is in 64
	// bits so that it cannot wrap around.
	while ( iGone < m_dWindow.GetLength () && uint64_t ( m_dWindow[iGone] ) + uint64_t ( m_iWindowSize ) <= uPos )
		iGone++;
	// a large window may reach into the field before
	while ( iGone < m_dWindow.GetLength () && HitPos::GetField ( m_dWindow[iGone] ) != HitPos::GetField ( uPos ) )
		iGone++;
	std::copy ( m_dWindow.begin () + iGone, m_dWindow.end (), m_dWindow.begin () );
	m_dWindow.Resize ( m_dWindow.GetLength () - iGone );
	m_dWindow.Add ( uPos );
	tField.m_iMaxWindowHits = std::max ( tField.m_iMaxWindowHits, int ( m_dWindow.GetLength () ) );
}

static int GetDistance ( uint32_t uFrom, uint32_t uTo )
{
	return int ( HitPos::GetPos ( uTo ) ) - int ( HitPos::GetPos ( uFrom ) );
}

// More words beat a smaller gap: after a pair with gap 0, a triple with gap 4 sets 4. For the same
// number of words the smaller gap wins.
void RankingFactors_c::UpdateGap ( FieldFactors_t & tField, int iWords, int iGap )
{
	if ( iWords < m_iGapBestWords || ( iWords == m_iGapBestWords && iGap >= tField.m_iMinGaps ) )
		return;
	tField.m_iMinGaps = iGap;
	m_iGapBestWords = iWords;
}

/// Two or three words need no more than the last hits of the others.
void RankingFactors_c::UpdateGaps ( int iQpos, uint32_t uHitpos, FieldFactors_t & tField )
{
	// Without this, distances would run across fields, and the word count reached in the old field
	// would block pairs in the new one.
	if ( !m_dGapWindow.IsEmpty () &&
		 HitPos::GetField ( m_dGapWindow.Last ().m_uHitpos ) != HitPos::GetField ( uHitpos ) )
	{
		m_dGapWindow.Resize ( 0 );
		m_dGapCounts.Fill ( 0 );
		m_iGapBestWords = 0;
	}
	const QposHit_t tNew = { iQpos, uHitpos };
	if ( m_iGapTerms > 3 )
		UpdateManyGaps ( iQpos, uHitpos, tField );
	else if ( m_dGapWindow.IsEmpty () )
		m_dGapWindow.Add ( tNew );
	else if ( m_dGapWindow.GetLength () == 1 )
	{
		QposHit_t & tOnly = m_dGapWindow[0];
		if ( tOnly.m_iQpos != iQpos )
		{
			// Counts the places in between: hits at 4 and 7 give 2.
			UpdateGap ( tField, 2, GetDistance ( tOnly.m_uHitpos, uHitpos ) - 1 );
			if ( m_iGapTerms == 3 )
			{
				m_dGapWindow.Add ( tNew );
				return;
			}
		}
		tOnly = tNew;
	}
	else
	{
		// These are the last hits of two different words, the older one first. A third word spans
		// all three: 3, 5 and 9 give 9 - 3 - 2 = 4. A repeat of the first word pairs with the
		// second, and a repeat of the second only moves it.
		QposHit_t & tFirst = m_dGapWindow[0];
		QposHit_t & tSecond = m_dGapWindow[1];
		if ( tFirst.m_iQpos == iQpos )
		{
			UpdateGap ( tField, 2, GetDistance ( tSecond.m_uHitpos, uHitpos ) - 1 );
			tFirst = tSecond;
		}
		else if ( tSecond.m_iQpos != iQpos )
		{
			UpdateGap ( tField, 3, GetDistance ( tFirst.m_uHitpos, uHitpos ) - 2 );
			tFirst = tSecond;
		}
		tSecond = tNew;
	}
}

/// The window is the shortest one that has all words met so far.
void RankingFactors_c::UpdateManyGaps ( int iQpos, uint32_t uHitpos, FieldFactors_t & tField )
{
	if ( !m_dGapWindow.IsEmpty () && m_dGapWindow.Last ().m_iQpos == iQpos )
	{
		m_dGapWindow.Last ().m_uHitpos = uHitpos;
		return;
	}
	m_dGapWindow.Add ( { iQpos, uHitpos } );
	// Here m_iGapBestWords is the number of different words in the window. A word's first hit
	// replaces the gap even if that grows, as more words are covered.
	if ( ++m_dGapCounts[iQpos] == 1 )
	{
		tField.m_iMinGaps = GetDistance ( m_dGapWindow[0].m_uHitpos, uHitpos ) - m_iGapBestWords;
		m_iGapBestWords++;
		return;
	}
	// Only this hit's word has gained a hit, so any other word at the front is still there just
	// once and must stay.
	if ( m_dGapWindow[0].m_iQpos != iQpos )
		return;
	int64_t iGone = 0;
	// Stops at a word's only hit at the latest, so the window cannot run empty. With words at 2,
	// 5, 6 and 9 the gap is 4; a repeat of the first at 10 drops the front and gives 10 - 5 - 4 +
	// 1 = 2.
	while ( m_dGapCounts[m_dGapWindow[iGone].m_iQpos] > 1 )
		m_dGapCounts[m_dGapWindow[iGone++].m_iQpos]--;
	std::copy ( m_dGapWindow.begin () + iGone, m_dGapWindow.end (), m_dGapWindow.begin () );
	m_dGapWindow.Resize ( m_dGapWindow.GetLength () - iGone );
	tField.m_iMinGaps =
		std::min ( tField.m_iMinGaps, GetDistance ( m_dGapWindow[0].m_uHitpos, uHitpos ) - m_iGapBestWords + 1 );
}

void RankingFactors_c::AddAtcHit ( const ExtHit_t & tHit )
{
	const int iField = HitPos::GetField ( tHit.m_uHitpos );
	// Weighing has to come before the oldest hits are dropped and before m_iAtcField changes, as
	// it uses both.
	if ( iField != m_iAtcField || m_iAtcCount == ATC_RING )
		UpdateAtc ( iField != m_iAtcField );
	m_iAtcField = iField;
	if ( m_iAtcCount == ATC_RING )
	{
		m_iAtcCount -= ATC_REACH;
		m_iAtcStart = ( m_iAtcStart + ATC_REACH ) % ATC_RING;
	}
	m_dAtcRing[( m_iAtcStart + m_iAtcCount++ ) % ATC_RING] = {
		int ( HitPos::GetPos ( tHit.m_uHitpos ) ), tHit.m_uQuerypos };
}

/// Weighs the hits of the ring that were not weighed yet; unless the field ends, only those that have all neighbours.
void RankingFactors_c::UpdateAtc ( bool bFlush )
{
	if ( !m_iAtcCount )
		return;
	// Indexes may run past the ring and are wrapped only on access, which keeps them comparable.
	// Skipping ATC_REACH hits after a partial round fits a ring of three reaches: two thirds were
	// weighed, and one of those was then dropped.
	const int iEnd = m_iAtcStart + ( bFlush ? m_iAtcCount : ATC_RING - ATC_REACH );
	for ( int i = m_iAtcStart + ( m_bAtcPartly ? ATC_REACH : 0 ); i < iEnd; i++ )
		m_dCloseness[m_dAtcRing[i % ATC_RING].m_uQpos] += GetCloseness ( i, -1 ) + GetCloseness ( i, 1 );
	m_bAtcPartly = true;
	if ( !bFlush )
		return;
	float fSum = 0;
	for ( int i = 0; i <= m_iMaxQpos; i++ )
		fSum += m_dIDF[i] * m_dCloseness[i];
	m_dCloseness.Fill ( 0 );
	m_dFields[m_iAtcField].m_fAtc = logf ( fSum + 1.0f );
	m_iAtcStart = m_iAtcCount = 0;
	m_bAtcPartly = false;
}

/// Against the nearest hit of each word on one side.
float RankingFactors_c::GetCloseness ( int iHit, int iStep )
{
	const AtcHit_t tHit = m_dAtcRing[iHit % ATC_RING];
	const int iFirst = std::max ( m_iAtcStart, iHit - ATC_REACH );
	const int iLast = std::min ( m_iAtcStart + m_iAtcCount - 1, iHit + ATC_REACH );
	m_tAtcSeen.Clear ();
	int iWords = 0;
	float fSum = 0;
	for ( int i = iHit + iStep; i >= iFirst && i <= iLast && iWords < m_iMaxQpos; i += iStep )
	{
		const AtcHit_t & tOther = m_dAtcRing[i % ATC_RING];
		// The distance is a divisor, so hits at the same place are skipped, without marking their
		// word as seen. At distance 2 an IDF of 0.4 adds about 0.12, or 0.03 if it is the same
		// word again.
		if ( m_tAtcSeen.TestBit ( tOther.m_uQpos ) || tOther.m_iPos == tHit.m_iPos )
			continue;
		const float fCloseness =
			m_dIDF[tOther.m_uQpos] / powf ( fabsf ( float ( tHit.m_iPos - tOther.m_iPos ) ), 1.75f );
		fSum += tOther.m_uQpos == tHit.m_uQpos ? fCloseness * 0.25f : fCloseness;
		m_tAtcSeen.SetBit ( tOther.m_uQpos );
		iWords++;
	}
	return fSum;
}

void RankingFactors_c::FinishDoc ( const CVexMatch & tMatch )
{
	// Takes the weight that the match arrives with, so this must run before another weight is
	// stored there.
	m_iBM25 = tMatch.m_iWeight;
	if ( Needs ( NEED_COUNTS ) )
	{
		ForEachField (
			[this] ( int iField )
			{
				FieldFactors_t & tField = m_dFields[iField];
				tField.m_iWordCount = std::popcount ( tField.m_uWordMask );
				if ( tField.m_fMaxIDF < tField.m_fMinIDF )
					tField.m_fMinIDF = tField.m_fMaxIDF = 0;
			} );
		m_iDocWordCount = std::popcount ( m_uDocWordMask );

		const float fLength = GetDocLength ( tMatch, [] ( int ) { return 1; } );
		const float fNorm = m_k1 * ( 1 - m_b + m_b * fLength / m_fAverageLength );
		m_fBM25A = 0;
		for ( int iQpos : m_dCounted )
			if ( const float fTf = float ( m_dTf[iQpos] ); fTf > 0 )
				m_fBM25A += fTf / ( fTf + fNorm ) * m_dIDF[iQpos];
		m_fBM25A += 0.5f;
	}
	// The last field has no later hit to close it. This also empties the ring, which ForgetDoc()
	// does not do.
	if ( Needs ( NEED_ATC ) )
		UpdateAtc ( true );
}

void RankingFactors_c::ForgetDoc ()
{
	const bool bCounts = Needs ( NEED_COUNTS | NEED_GAPS );
	const bool bOnlyLcs = !Needs ( ~uint32_t ( NEED_LCS ) );
	ForEachField (
		[=, this] ( int iField )
		{
			if ( bOnlyLcs )
			{
				FieldFactors_t & tField = m_dFields[iField];
				tField.m_iLcs = tField.m_iMinHitPos = tField.m_iMinBestSpanPos = 0;
				return;
			}
			// The user weight is set once for the query, in Start(), and has to survive the reset.
			const int iWeight = m_dFields[iField].m_iUserWeight;
			m_dFields[iField] = {};
			m_dFields[iField].m_iUserWeight = iWeight;
			if ( bCounts )
				std::fill_n ( &GetFieldTf ( iField, 0 ), m_iMaxQpos + 1, 0 );
		} );
	m_tMatched.UnsetAll ();
	m_iCurrentField = 0;
	m_uCurLcs = 0;
	m_bAnyPos = false;
	m_tRuns.ForgetDoc ();
	if ( bOnlyLcs )
		return;

	m_uDocWordMask = 0;
	m_dTf.Fill ( 0 );
	m_dLastCounted.Fill ( 0 );
	// No field has this number, so the next hit starts the counts over even if it is in the same
	// field as the last one.
	m_iAlignedField = m_iOrderField = -1;
	m_uLastAligned = 0;
	m_dWindow.Resize ( 0 );
	m_dGapWindow.Resize ( 0 );
	m_dGapCounts.Fill ( 0 );
	m_iGapBestWords = 0;
	m_uExpQpos = 0;
	m_uExpPos = 0;
	m_iCurLccs = 0;
	m_fCurWlccs = 0;
	m_iAtcField = 0;
}
