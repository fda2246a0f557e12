#include "match/best_ranker.h"

#include "match/or_words_node.h"
#include "match/quorum_groups_node.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <vector>

void ExtRankerOfBest_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	ExtRanker_T::SetQwordsIDF ( hQwords );
	struct Place_t
	{
		int m_iQueryPos;
		float m_fLeast;
		auto operator<=> ( const Place_t & ) const = default;
	};
	std::vector<Place_t> dPlaces;
	double fSum = 0.0;
	double fGreatest = 0.0;
	for ( const auto & tEntry : hQwords )
	{
		// what no match has would be the lightest word that each may have
		if ( !tEntry.m_tValue.m_iDocs || tEntry.m_tValue.m_bExcluded )
			continue;
		// a word of more than half of all documents weighs less than nothing, and most so where it stands many times
		const float fIDF = tEntry.m_tValue.m_fIDF;
		const std::vector<int> & dMorePlaces = tEntry.m_tValue.m_dMorePlaces;
		const double fTimes = double ( dMorePlaces.size () + 1 );
		fSum += std::min ( fIDF, 0.0f ) * fTimes;
		fGreatest += fabsf ( fIDF ) * fTimes;
		// a repeated word may add nothing where it counts for a place
		dPlaces.push_back ( { tEntry.m_tValue.m_iQueryPos,
			dMorePlaces.empty () ? std::max ( vexTermWeight ( 1, fIDF ), 0.0f ) : 0.0f } );
		for ( const int iPlace : dMorePlaces )
			dPlaces.push_back ( { iPlace, 0.0f } );
	}
	m_bChooses = std::isfinite ( fGreatest );
	if ( !m_bChooses )
		return;
	// documents add up their words in another order, and each sum is rounded
	fSum -= fGreatest * FLT_EPSILON * double ( dPlaces.size () + 1 );
	std::ranges::sort ( dPlaces );
	for ( size_t i = 0; i < dPlaces.size (); i++ )
		if ( !i || dPlaces[i].m_iQueryPos != dPlaces[i - 1].m_iQueryPos )
			m_dLeastOfPlaces.Add ( dPlaces[i].m_fLeast );
	m_dLeastOfPlaces.Sort ();
	for ( float & fLeast : m_dLeastOfPlaces )
		fLeast = float ( fSum += fLeast );
}

bool ExtRankerOfBest_c::InitState ( const CVexQueryContext & tCtx, CVexString & sError )
{
	m_tFieldSums.Init ( tCtx );
	for ( int i = 0; i < tCtx.m_iWeights; i++ )
		m_bChooses &= tCtx.m_dWeights[i] >= 0 && tCtx.m_dWeights[i] <= INT_MAX / 32; // or their sum may begin anew at 0
	m_bChooses &= m_pRoot && !m_pRoot->GotHitless ();
	if ( auto * pWords = dynamic_cast<ExtOrWords_c *> ( m_pRoot.get () ) )
	{
		pWords->TellFieldSums ( m_tFieldSums, m_tState.m_bRepeats );
		m_bKnowsWords = true;
	}
	if ( auto * pQuorum = dynamic_cast<ExtQuorumGroups_c *> ( m_pRoot.get () ) )
	{
		pQuorum->TellFieldSums ( m_tFieldSums );
		m_bKnowsWords = true;
	}
	return ExtRanker_T::InitState ( tCtx, sError );
}

bool ExtRankerOfBest_c::IsHeavyEnough ( uint32_t uFields, float fWords ) const
{
	// a run is no longer than the number of the query's places whose words the document has
	const int64_t iWeightOfPlace = 1000 * int64_t ( m_tFieldSums.Get ( uFields ) );
	int64_t iMissing = int64_t ( m_iLeastWeight ) - WeightOfWords ( fWords );
	for ( const float fLeast : m_dLeastOfPlaces )
	{
		if ( iMissing <= 0 || fLeast > fWords )
			break;
		iMissing -= iWeightOfPlace;
	}
	return iMissing <= 0;
}

/// Heavier words make a heavier document, until no int holds the sum.
float ExtRankerOfBest_c::FindLimit ( uint32_t uFields ) const
{
	// in the order of these numbers floats ascend
	const auto fnFloat = [] ( int iNumber )
	{ return std::bit_cast<float> ( iNumber < 0 ? iNumber ^ INT_MAX : iNumber ); };
	int iLow = std::bit_cast<int> ( -FLT_MAX ) ^ INT_MAX;
	int iHigh = std::bit_cast<int> ( 2000000.0f );
	while ( iLow < iHigh )
	{
		const int iMiddle = int ( ( int64_t ( iLow ) + iHigh ) >> 1 );
		if ( IsHeavyEnough ( uFields, fnFloat ( iMiddle ) ) )
			iHigh = iMiddle;
		else
			iLow = iMiddle + 1;
	}
	return fnFloat ( iLow );
}

inline bool ExtRankerOfBest_c::IsAboveLimit ( const ExtDoc_t & tDoc )
{
	Limit_t & tLimit = m_dLimits[tDoc.m_uDocFields % std::size ( m_dLimits )];
	if ( tLimit.m_uFields == tDoc.m_uDocFields && tLimit.m_iAsked == Limit_t::ENOUGH ) [[likely]]
		return tDoc.m_fTFIDF >= tLimit.m_fLeast;
	if ( tLimit.m_uFields != tDoc.m_uDocFields )
		tLimit = { tDoc.m_uDocFields };
	if ( ++tLimit.m_iAsked == Limit_t::ENOUGH )
		tLimit.m_fLeast = FindLimit ( tDoc.m_uDocFields );
	return IsHeavyEnough ( tDoc.m_uDocFields, tDoc.m_fTFIDF );
}

template <typename CHOOSE> int ExtRankerOfBest_c::ChooseDocs ( const ExtDoc_t * pDocs, const CHOOSE & fnChoose )
{
	int iChosen = 0;
	const ExtDoc_t * pDoc = pDocs;
	for ( ; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
	{
		m_dChosen[iChosen].m_uDocid = pDoc->m_uDocid;
		iChosen += fnChoose ( *pDoc );
	}
	m_dChosen[iChosen].m_uDocid = DOCID_MAX;
	m_iLeftOut += pDoc - pDocs - iChosen;
	return iChosen;
}

const ExtDoc_t * ExtRankerOfBest_c::ChooseDocs ( const ExtDoc_t * pDocs )
{
	// the query cache wants all matches
	if ( !m_bChooses || m_iLeastWeight == INT_MIN || WantsAll ( pDocs ) )
		return pDocs;
	int iChosen;
	if ( m_bKnowsWords )
		iChosen = ChooseDocs ( pDocs, [this] ( const ExtDoc_t & tDoc )
			{ return WeightOfWords ( tDoc.m_fTFIDF ) + 1000 * int64_t ( tDoc.m_uHitlistOffset ) >= m_iLeastWeight; } );
	else
	{
		if ( std::exchange ( m_iLimited, m_iLeastWeight ) != m_iLeastWeight )
			std::ranges::fill ( m_dLimits, Limit_t () );
		iChosen = ChooseDocs ( pDocs, [this] ( const ExtDoc_t & tDoc ) { return IsAboveLimit ( tDoc ); } );
	}
	return iChosen ? m_dChosen : nullptr;
}
