/*
 * Plays a stored answer back as if a ranker had found it: packed frames are read in order, and
 * what passes the context's early rejection goes out through one match buffer. GetMatches() walks
 * the bytes and leaves frames to ReadFrame(); both move the same read position and last document
 * id. Reset() starts again at the first frame.
 */
#include "index/match.h"
#include "index/search_limits.h"
#include "match/posting_reader.h"
#include "match/query_cache.h"
#include "match/query_cache_entry.h"
#include "query/query_context.h"

namespace
{
/// Hands out the matches of an entry, a frame at a time.
class QcacheRanker_c final : public IVexRanker
{
public:
	QcacheRanker_c ( QcacheEntry_c * pEntry, const IVexQwordSetup & tSetup )
		: m_pEntry ( pEntry ), m_tLimits ( *tSetup.m_pLimits )
	{
		QcacheRanker_c::Reset ( tSetup );
	}

	CVexMatch * GetMatchesBuffer () override { return m_dMatches; }
	int GetMatches () override;
	void Reset ( const IVexQwordSetup & tSetup ) override;
	bool IsCache () const override { return true; }

private:
	const CVexRefcountedPtr<QcacheEntry_c> m_pEntry;
	SearchLimits_c & m_tLimits;
	CVexMatch m_dMatches[QcacheEntry_c::FRAME_MATCHES];
	CVexQueryContext * m_pCtx = nullptr;
	const uint8_t * m_pNext = nullptr;
	const uint8_t * m_pEnd = nullptr;
	uint64_t m_uLastDocid = 0;

	int ReadFrame ();
	uint64_t ReadValue ( int iWidth )
	{
		uint64_t uValue = 0;
		// Fills the low bytes first, so stored values are little-endian like the machine; the
		// bytes above iWidth stay zero.
		memcpy ( &uValue, m_pNext, size_t ( iWidth ) );
		m_pNext += iWidth;
		return uValue;
	}
};
} // namespace

void QcacheRanker_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_pCtx = tSetup.m_pCtx;
	m_pNext = m_pEntry->GetFrames ().Begin ();
	m_pEnd = m_pNext + m_pEntry->GetFrames ().GetLength ();
	m_uLastDocid = 0;
	for ( CVexMatch & tMatch : m_dMatches )
		tMatch.Reset ( tSetup.m_iDynamicRowitems );
}

/// Returns how many of its matches pass.
int QcacheRanker_c::ReadFrame ()
{
	// The lowest three bits hold the width of ids less one, the next two that of weights: 0x91
	// means ids of two bytes, weights of three, and a count byte behind the header.
	const uint8_t uHeader = *m_pNext++;
	const int iIdWidth = ( uHeader & 7 ) + 1;
	const int iWeightWidth = ( uHeader >> 3 & 3 ) + 1;
	const int iCount = uHeader & QcacheEntry_c::PARTIAL ? *m_pNext++ : QcacheEntry_c::FRAME_MATCHES;
	int iMatches = 0;
	for ( int i = 0; i < iCount; i++ )
	{
		CVexMatch & tMatch = m_dMatches[iMatches];
		m_uLastDocid += ReadValue ( iIdWidth ) + 1;
		const uint32_t uWeight = uint32_t ( ReadValue ( iWeightWidth ) );
		tMatch.m_uDocID = m_uLastDocid;
		tMatch.m_iWeight = int ( uHeader & QcacheEntry_c::WEIGHT_INDEX ? m_pEntry->GetWeights ()[uWeight] : uWeight );
		tMatch.m_pStatic = nullptr;
		// A rejected match leaves the index alone, so the next one overwrites it.
		iMatches += !m_pCtx->EarlyReject ( tMatch );
	}
	return iMatches;
}

int QcacheRanker_c::GetMatches ()
{
	int iMatches = 0;
	// All matches of a frame may be rejected. As zero tells the caller that nothing is left,
	// reading goes on until something passes.
	while ( !iMatches && m_pNext < m_pEnd && !m_tLimits.MustStop ( false ) )
		if ( *m_pNext == QcacheEntry_c::RESET )
		{
			m_pNext++;
			m_uLastDocid = 0;
		}
		else
			iMatches = ReadFrame ();
	return iMatches;
}

IVexRanker * QcacheRanker ( QcacheEntry_c * pEntry, const IVexQwordSetup & tSetup )
{
	return new QcacheRanker_c ( pEntry, tSetup );
}
