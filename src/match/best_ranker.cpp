#include "match/best_ranker.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

void ExtRankerOfBest_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	ExtRanker_T::SetQwordsIDF ( hQwords );
	double fGreatest = 0.0;
	for ( const auto & tEntry : hQwords )
	{
		// a word of more than half of all documents weighs less than nothing, and most so where it stands many times
		const float fIDF = tEntry.m_tValue.m_fIDF;
		m_dLeastOfWords.Add ( std::min ( fIDF, vexTermWeight ( 1, fIDF ) ) );
		fGreatest += fabsf ( fIDF );
	}
	m_bChooses = std::isfinite ( fGreatest );
	if ( !m_bChooses )
		return;
	m_dLeastOfWords.Sort ();
	double fSum = 0.0;
	for ( float & fLeast : m_dLeastOfWords )
		fLeast = float ( fSum += fLeast );
	// documents add up their words in another order, and each sum is rounded
	const double fRounded = fGreatest * FLT_EPSILON * double ( m_dLeastOfWords.GetLength () + 1 );
	float fLeastOfMore = INFINITY;
	for ( int64_t i = m_dLeastOfWords.GetLength (); i-- > 0; )
		m_dLeastOfWords[i] = fLeastOfMore = std::min ( float ( m_dLeastOfWords[i] - fRounded ), fLeastOfMore );
}

bool ExtRankerOfBest_c::InitState ( const CVexQueryContext & tCtx, CVexString & sError )
{
	m_tFieldSums.Init ( tCtx );
	for ( int i = 0; i < tCtx.m_iWeights; i++ )
		m_bChooses &= tCtx.m_dWeights[i] >= 0 && tCtx.m_dWeights[i] <= INT_MAX / 32; // or their sum may begin anew at 0
	m_bChooses &= m_pRoot && !m_pRoot->GotHitless ();
	return ExtRanker_T::InitState ( tCtx, sError );
}

inline bool ExtRankerOfBest_c::IsHeavyEnough ( const ExtDoc_t & tDoc ) const
{
	// a run is no longer than the number of words that the document has
	const int64_t iWeightOfWord = 1000 * int64_t ( m_tFieldSums.Get ( tDoc.m_uDocFields ) );
	int64_t iMissing = int64_t ( m_iLeastWeight ) - WeightOfWords ( tDoc );
	for ( const float fLeast : m_dLeastOfWords )
	{
		if ( iMissing <= 0 || fLeast > tDoc.m_fTFIDF )
			break;
		iMissing -= iWeightOfWord;
	}
	return iMissing <= 0;
}

const ExtDoc_t * ExtRankerOfBest_c::ChooseDocs ( const ExtDoc_t * pDocs )
{
	// the query cache wants all matches
	const bool bChooses = m_bChooses && m_iLeastWeight > INT_MIN && !GetCacheEntry ();
	m_iEnough = bChooses ? ENOUGH : MAX_MATCHES;
	if ( !bChooses )
		return pDocs;
	int iChosen = 0;
	const ExtDoc_t * pDoc = pDocs;
	for ( ; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
	{
		m_dChosen[iChosen].m_uDocid = pDoc->m_uDocid;
		iChosen += IsHeavyEnough ( *pDoc );
	}
	m_dChosen[iChosen].m_uDocid = DOCID_MAX;
	m_iLeftOut += pDoc - pDocs - iChosen;
	return iChosen ? m_dChosen : nullptr;
}
