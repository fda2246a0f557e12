// Rankers that look at the hits of each document. STATE sees them one by one and turns them into the weight; it offers
//
//   bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & sError );
//   void Update ( const ExtHit_t & tHit );
//   int Finalize ( const CVexMatch & tMatch );	// the match weighs as much as its words; makes ready for the next one

#pragma once

#include "match/ranker.h"

template <typename STATE> class ExtRanker_T : public ExtRanker_c
{
public:
	using ExtRanker_c::ExtRanker_c;

	void Reset ( const IVexQwordSetup & tSetup ) override
	{
		ExtRanker_c::Reset ( tSetup );
		m_pDocs = nullptr;
		m_pHits = nullptr;
	}
	[[nodiscard]] bool InitState ( const CVexQueryContext & tCtx, CVexString & sError ) override
	{
		return m_tState.Init ( tCtx.m_iWeights, tCtx.m_dWeights, *this, sError );
	}

	bool GainsByConditions () const override { return !GetCacheEntry () && !FindsHitsFirst (); }

protected:
	STATE m_tState;

	/// Those of a chunk that are to be weighed; null for none.
	virtual const ExtDoc_t * ChooseDocs ( const ExtDoc_t * pDocs ) { return pDocs; }

	int RankDocs () override
	{
		const int iMatches = m_bKeepZoneSpans ? RankDocsT<true> () : RankDocsT<false> ();
		RememberMatches ( iMatches );
		return iMatches;
	}

private:
	const ExtDoc_t * m_pDocs = nullptr;	  ///< the last chunk
	const ExtDoc_t * m_pChosen = nullptr; ///< those whose hits are read
	const ExtHit_t * m_pHits = nullptr;	  ///< the first hit of the next document
	/// For each match, from the place that its tag names: a number of entries, then pairs of a zone and a span of it.
	vex::Vector_T<int> m_dZonespans;
	vex::Vector_T<int> m_dLastSpans; ///< of each zone, in the current document

	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override
	{
		if ( eType != EXTRA_GET_DATA_ZONESPANS )
			return m_tState.ExtraData ( eType, ppResult );
		*ppResult = &m_dZonespans;
		return true;
	}

	/// Documents may have no hits at all: those are passed over.
	bool NextChunk ()
	{
		do
		{
			m_pDocs = GetFilteredDocs ();
			m_pChosen = m_pDocs ? ChooseDocs ( m_pDocs ) : nullptr;
			m_pHits = m_pChosen ? GetHits ( m_pChosen ) : nullptr;
		} while ( m_pDocs && !m_pHits );
		return m_pHits != nullptr;
	}

	void StartZonespans ()
	{
		m_dZonespans.Add ( 0 );
		m_dLastSpans.Resize ( m_iZones );
		m_dLastSpans.Fill ( -1 );
	}
	void AddZonespans ( const ExtHit_t & tHit )
	{
		for ( int iZone = 0; iZone < m_iZones; iZone++ )
		{
			int iSpan = 0;
			if ( IsInZone ( iZone, tHit, &iSpan ) != INSIDE || iSpan == m_dLastSpans[iZone] )
				continue;
			m_dZonespans.Add ( iZone );
			m_dZonespans.Add ( iSpan );
			m_dLastSpans[iZone] = iSpan;
		}
	}

	template <bool ZONESPANS> int RankDocsT ()
	{
		if ( !m_pHits && !NextChunk () )
			return 0;
		int iHeader = 0;
		if constexpr ( ZONESPANS )
		{
			m_dZonespans.Resize ( 0 );
			StartZonespans ();
		}

		// The caller may have less use for others behind the chunk that brings so many. Asked more often it takes
		// longer than it saves, and the query cache wants all.
		const int iEnough = GetCacheEntry () ? MAX_MATCHES : 32;
		int iMatches = 0;
		const ExtDoc_t * pDoc = m_pDocs;
		while ( m_pHits && iMatches < MAX_MATCHES )
		{
			const uint64_t uDocid = m_pHits->m_uDocid;
			while ( pDoc->m_uDocid < uDocid )
				pDoc++;
			do
			{
				const ExtHit_t * pHit = m_pHits;
				for ( ; pHit->m_uDocid == uDocid; pHit++ )
				{
					m_tState.Update ( *pHit );
					if constexpr ( ZONESPANS )
						AddZonespans ( *pHit );
				}
				m_pHits = pHit->m_uDocid == DOCID_MAX ? GetHits ( m_pChosen ) : pHit;
			} while ( m_pHits && m_pHits->m_uDocid == uDocid );
			// it may have more of them
			if ( m_tLimits.IsOverdue () )
				break;

			MakeMatches ( iMatches + 1 );
			CVexMatch & tMatch = TakeMatch ( pDoc, iMatches++ );
			tMatch.m_iWeight = WeightOfWords ( *pDoc );
			tMatch.m_iWeight = m_tState.Finalize ( tMatch );
			if constexpr ( ZONESPANS )
			{
				m_dZonespans[iHeader] = int ( m_dZonespans.GetLength () ) - iHeader - 1;
				tMatch.m_iTag = iHeader;
				iHeader = int ( m_dZonespans.GetLength () );
				StartZonespans ();
			}
			if ( !m_pHits && iMatches < iEnough && NextChunk () )
				pDoc = m_pDocs;
		}
		return iMatches;
	}
};
