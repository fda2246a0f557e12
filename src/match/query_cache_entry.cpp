/*
 * Packs the matches of one search into frames of up to 32. They gather in a work buffer that the
 * thread reuses, Pack() turns them into frames, and Finish() copies the frames into the entry and
 * gives the buffer back. Afterwards Append(), RankerReset() and Finish() must not be called, as
 * they need that buffer.
 */
#include "match/query_cache_entry.h"

#include "base/utf8_text.h"

#include <bit>
#include <span>

// places take two bytes at most, also when every match of a frame brings a new weight
static constexpr int MAX_PLACES = 65536 - QcacheEntry_c::FRAME_MATCHES - 1;
/// Bytes of frames that a thread keeps room for.
static constexpr int64_t MAX_SPARE = 1 << 20;

thread_local std::unique_ptr<QcacheEntry_c::Work_t> QcacheEntry_c::m_pSpareWork;

// Taking the spare buffer leaves the thread none, so a second entry filled meanwhile allocates its
// own.
QcacheEntry_c::QcacheEntry_c ( int64_t iIndexId )
	: m_iIndexId ( iIndexId ), m_iStartTime ( vexMicroTimer () ), m_pWork ( std::move ( m_pSpareWork ) )
{
	if ( !m_pWork )
		m_pWork = std::make_unique_for_overwrite<Work_t> ();
	// A reused buffer still has the frames of an earlier search.
	m_pWork->m_dFrames.Resize ( 0 );
}

QcacheEntry_c::~QcacheEntry_c ()
{
	FreeWork ();
}

void QcacheEntry_c::FreeWork ()
{
	// a finished entry has none; it may outlive the thread
	if ( !m_pWork )
		return;
	if ( m_pWork->m_dFrames.GetLimit () > MAX_SPARE )
		m_pWork->m_dFrames.Reset ();
	m_pSpareWork = std::move ( m_pWork );
}

uint32_t QcacheEntry_c::GetPlace ( uint32_t uWeight )
{
	if ( !m_hPlaces )
		m_hPlaces = std::make_unique<CVexHash<int>> ();
	if ( const int * pPlace = m_hPlaces->Find ( uWeight ) )
		return uint32_t ( *pPlace );
	const int iPlace = int ( m_dWeights.GetLength () );
	m_hPlaces->Add ( uWeight, iPlace );
	m_dWeights.Add ( uWeight );
	return uint32_t ( iPlace );
}

// In bytes: 255 takes 1 and 256 takes 2. The lowest bit is set so that 0 takes 1 as well.
static int GetWidth ( uint64_t uValue )
{
	return int ( std::bit_width ( uValue | 1 ) + 7 ) / 8;
}

void QcacheEntry_c::Pack ()
{
	for ( int i = 0; i < m_iPending; i += FRAME_MATCHES )
		PackFrame ( m_pWork->m_dIds + i, m_pWork->m_dWeights + i, std::min ( m_iPending - i, FRAME_MATCHES ) );
	m_iPending = 0;
}

void QcacheEntry_c::PackFrame ( uint64_t * pIds, uint32_t * pWeights, int iMatches )
{
	const bool bWhole = iMatches == FRAME_MATCHES;
	// At most 65503 weights are in the table here and a frame adds 32 at most, so the highest
	// place is 65534.
	const bool bPlaces = bWhole && m_dWeights.GetLength () <= MAX_PLACES;

	uint64_t uLast = m_uLastDocid;
	uint64_t uIds = 0;
	for ( int i = 0; i < iMatches; i++ )
	{
		// Stores the gap less 1: ids 5, 6 and 9 after 0 become 4, 0 and 2. Ids must ascend until
		// the next reset, or the gap wraps around and takes eight bytes.
		const uint64_t uDocid = std::exchange ( pIds[i], pIds[i] - uLast - 1 );
		uLast = uDocid;
		// The OR has the highest bit of the largest gap, which is all that the width depends on.
		uIds |= pIds[i];
	}
	if ( bPlaces )
		for ( uint32_t & uWeight : std::span ( pWeights, FRAME_MATCHES ) )
		{
			uint16_t & uGuess = m_dGuesses[uWeight * 0x9E3779B1u >> 24];
			// A wrong guess costs just a lookup in GetPlace(). Guesses start at 0, which is no
			// place while the table is empty.
			if ( m_dWeights.IsEmpty () || m_dWeights[uGuess] != uWeight ) [[unlikely]]
				uGuess = uint16_t ( GetPlace ( uWeight ) );
			uWeight = uGuess;
		}
	uint32_t uWeights = 0;
	for ( int i = 0; i < iMatches; i++ )
		uWeights |= pWeights[i];
	const int iIdWidth = GetWidth ( uIds );
	const int iWeightWidth = GetWidth ( uWeights );

	// Each value is written whole, and the next one over its unused bytes. Little-endian, as the machine has them.
	uint8_t dFrame[2 + ( FRAME_MATCHES + 1 ) * ( sizeof ( uint64_t ) + sizeof ( uint32_t ) )];
	// One byte for ids and two for places give the header 0 | 1 << 3 | 0x20 = 0x28. No header sets
	// 0x40, so RESET can't be mistaken for one.
	uint8_t * p = dFrame;
	*p++ = uint8_t (
		( iIdWidth - 1 ) | ( iWeightWidth - 1 ) << 3 | ( bPlaces ? WEIGHT_INDEX : 0 ) | ( bWhole ? 0 : PARTIAL ) );
	if ( !bWhole )
		*p++ = uint8_t ( iMatches );
	for ( int i = 0; i < iMatches; i++ )
	{
		memcpy ( p, &pIds[i], sizeof ( uint64_t ) );
		p += iIdWidth;
		memcpy ( p, &pWeights[i], sizeof ( uint32_t ) );
		p += iWeightWidth;
	}
	m_pWork->m_dFrames.Append ( { dFrame, p - dFrame } );
	// After a partial frame comes a RESET or the end, so its last id is not needed.
	if ( bWhole )
		m_uLastDocid = uLast;
}

void QcacheEntry_c::RankerReset ()
{
	// What is pending belongs before the RESET, with gaps that count from the old ids.
	Pack ();
	m_pWork->m_dFrames.Add ( RESET );
	m_uLastDocid = 0;
}

int QcacheEntry_c::GetMsec () const
{
	return int ( ( vexMicroTimer () - m_iStartTime + 500 ) / 1000 );
}

void QcacheEntry_c::Finish ()
{
	Pack ();
	m_dFrames.Append ( m_pWork->m_dFrames );
	FreeWork ();
	m_hPlaces.reset ();
	m_iQueryMsec = GetMsec ();
}

// The cache adds this when it takes an entry and subtracts it when it drops it, so the vectors
// must not change in between.
int64_t QcacheEntry_c::GetSize () const
{
	static constexpr int64_t OWN_SIZE = 192;
	int64_t iWords = int64_t ( sizeof ( Word_t ) ) * m_dWords.GetLimit ();
	for ( const Word_t & tWord : m_dWords )
		iWords += tWord.m_sWord.Length ();
	return OWN_SIZE + m_dFrames.GetLimit () + int64_t ( sizeof ( uint64_t ) ) * m_dFilters.GetLimit () +
		   int64_t ( sizeof ( uint32_t ) ) * m_dWeights.GetLimit () + iWords;
}
