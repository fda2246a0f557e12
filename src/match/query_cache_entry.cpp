#include "match/query_cache_entry.h"

#include "base/utf8_text.h"

#include <bit>

// places take two bytes at most, also when every match of a frame brings a new weight
static constexpr int MAX_PLACES = 65536 - QcacheEntry_c::FRAME_MATCHES - 1;

/// Every search fills an entry and few are kept. Fresh memory would cost more than the packing.
static thread_local vex::Vector_T<uint8_t> g_dSpareWork;
static constexpr int64_t MAX_SPARE = 1 << 20;

QcacheEntry_c::QcacheEntry_c ( int64_t iIndexId ) : m_iIndexId ( iIndexId ), m_iStartTime ( vexMicroTimer () )
{
	m_dWork.SwapData ( g_dSpareWork );
	m_dWork.Resize ( 0 );
}

QcacheEntry_c::~QcacheEntry_c ()
{
	FreeWork ();
}

void QcacheEntry_c::FreeWork ()
{
	// a finished entry has none; it may outlive the thread
	if ( m_dWork.GetLimit () && m_dWork.GetLimit () <= MAX_SPARE )
		m_dWork.SwapData ( g_dSpareWork );
	m_dWork.Reset ();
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

static int GetWidth ( uint64_t uValue )
{
	return int ( std::bit_width ( uValue | 1 ) + 7 ) / 8;
}

void QcacheEntry_c::FlushFrame ()
{
	if ( !m_iPending )
		return;
	const bool bWhole = m_iPending == FRAME_MATCHES;
	const bool bPlaces = bWhole && m_dWeights.GetLength () <= MAX_PLACES;

	uint64_t uLast = m_uLastDocid;
	uint64_t uIds = 0;
	for ( int i = 0; i < m_iPending; i++ )
	{
		const uint64_t uDocid = std::exchange ( m_dIds[i], m_dIds[i] - uLast - 1 );
		uLast = uDocid;
		uIds |= m_dIds[i];
	}
	if ( bPlaces )
		for ( uint32_t & uWeight : m_dPendingWeights )
		{
			uint16_t & uGuess = m_dGuesses[uWeight * 0x9E3779B1u >> 24];
			if ( m_dWeights.IsEmpty () || m_dWeights[uGuess] != uWeight ) [[unlikely]]
				uGuess = uint16_t ( GetPlace ( uWeight ) );
			uWeight = uGuess;
		}
	uint32_t uWeights = 0;
	for ( int i = 0; i < m_iPending; i++ )
		uWeights |= m_dPendingWeights[i];
	const int iIdWidth = GetWidth ( uIds );
	const int iWeightWidth = GetWidth ( uWeights );

	// Each value is written whole, and the next one over its unused bytes. Little-endian, as the machine has them.
	uint8_t dFrame[2 + ( FRAME_MATCHES + 1 ) * ( sizeof ( uint64_t ) + sizeof ( uint32_t ) )];
	uint8_t * p = dFrame;
	*p++ = uint8_t (
		( iIdWidth - 1 ) | ( iWeightWidth - 1 ) << 3 | ( bPlaces ? WEIGHT_INDEX : 0 ) | ( bWhole ? 0 : PARTIAL ) );
	if ( !bWhole )
		*p++ = uint8_t ( m_iPending );
	for ( int i = 0; i < m_iPending; i++ )
	{
		memcpy ( p, &m_dIds[i], sizeof ( uint64_t ) );
		p += iIdWidth;
		memcpy ( p, &m_dPendingWeights[i], sizeof ( uint32_t ) );
		p += iWeightWidth;
	}
	m_dWork.Append ( { dFrame, p - dFrame } );
	if ( bWhole )
		m_uLastDocid = uLast;
	m_iPending = 0;
}

void QcacheEntry_c::RankerReset ()
{
	FlushFrame ();
	m_dWork.Add ( RESET );
	m_uLastDocid = 0;
}

int QcacheEntry_c::GetMsec () const
{
	return int ( ( vexMicroTimer () - m_iStartTime + 500 ) / 1000 );
}

void QcacheEntry_c::Finish ()
{
	FlushFrame ();
	m_dFrames.Append ( m_dWork );
	FreeWork ();
	m_hPlaces.reset ();
	m_iQueryMsec = GetMsec ();
}

int64_t QcacheEntry_c::GetSize () const
{
	static constexpr int64_t OWN_SIZE = 192;
	return OWN_SIZE + m_dFrames.GetLimit () + int64_t ( sizeof ( uint64_t ) ) * m_dFilters.GetLimit () +
		   int64_t ( sizeof ( uint32_t ) ) * m_dWeights.GetLimit ();
}
