/*
 * Collects hits in a pool, sorts them by word, document and position, and writes them as a compact
 * run of distances. Add() notes while copying whether the hits arrive in document and position
 * order, and Sort() uses that to choose between a radix sort by word alone and a full sort. The
 * note is about the order of arrival, so new hits after a Sort() need a Clear() first. The writer
 * needs sorted input, as it takes its distances from the hit before.
 */
#include "plainindex/hit_runs.h"

#include "base/io_throttle.h"
#include "indexer/source.h"
#include "text/dictionary/dictionary.h"

#include <array>

bool HitPool_c::Alloc ( int64_t iMaxHits, CVexString & sError )
{
	m_iMaxHits = iMaxHits;
	int64_t iRoom = iMaxHits + MAX_SOURCE_HITS;
	if ( !m_dMemory.Alloc ( 2 * iRoom * int64_t ( sizeof ( CVexWordHit ) ), sError ) )
		return false;
	m_pHits = reinterpret_cast<CVexWordHit *> ( m_dMemory.GetWritePtr () );
	m_pSpare = m_pHits + iRoom;
	Clear ();
	return true;
}

void HitPool_c::Clear ()
{
	m_iHits = 0;
	m_bAscending = true;
	m_uWordBits = 0;
}

// Checks no bounds: the caller asks IsFull() before each batch, and a batch has at most
// MAX_SOURCE_HITS hits. With a limit of 1000, a pool of 999 still takes a whole one.
void HitPool_c::Add ( VecTraits_T<const CVexWordHit> dHits )
{
	CVexWordHit * pOut = m_pHits + m_iHits;
	uint64_t uDocID = m_iHits ? pOut[-1].m_uDocID : 0;
	uint64_t uPlace = m_iHits ? CmpHit_fn::Place ( pOut[-1].m_uWordPos ) : 0;
	uint64_t uWordBits = 0;
	bool bAscending = true;
	for ( const CVexWordHit & tHit : dHits )
	{
		uint64_t uNextPlace = CmpHit_fn::Place ( tHit.m_uWordPos );
		// Equal places count as ascending. Place() is 10 for position 5 with the end flag and 11
		// without, so a flagged hit that arrives second makes this false and leads to the full
		// sort.
		bAscending &= tHit.m_uDocID > uDocID || ( tHit.m_uDocID == uDocID && uNextPlace >= uPlace );
		uDocID = tHit.m_uDocID;
		uPlace = uNextPlace;
		uWordBits |= tHit.m_uWordID;
		*pOut++ = tHit;
	}
	m_iHits += dHits.GetLength ();
	m_bAscending &= bAscending;
	m_uWordBits |= uWordBits;
}

VecTraits_T<CVexWordHit> HitPool_c::Sort ()
{
	// a stable sort by word alone keeps the rest of the order, in a fifth of the time
	if ( m_bAscending )
		SortByWord ();
	else
		std::sort ( m_pHits, m_pHits + m_iHits, CmpHit_fn () );
	return { m_pHits, m_iHits };
}

void HitPool_c::SortByWord ()
{
	static constexpr int DIGIT_BITS = 11;
	static constexpr int DIGITS = 1 << DIGIT_BITS;
	static constexpr int MAX_PASSES = ( 64 + DIGIT_BITS - 1 ) / DIGIT_BITS;
	// Digits above the highest bit seen in the word ids are zero and need no pass: ids of 22 bits
	// take two, ids of 64 bits six.
	int iPasses = ( vexLog2 ( m_uWordBits ) + DIGIT_BITS - 1 ) / DIGIT_BITS;

	std::array<std::array<uint32_t, DIGITS>, MAX_PASSES> dCounts;
	for ( int i = 0; i < iPasses; i++ )
		dCounts[i].fill ( 0 );
	for ( const CVexWordHit * pHit = m_pHits; pHit < m_pHits + m_iHits; pHit++ )
		for ( int i = 0; i < iPasses; i++ )
			dCounts[i][pHit->m_uWordID >> i * DIGIT_BITS & ( DIGITS - 1 )]++;

	for ( int i = 0; i < iPasses; i++ )
	{
		// Where each digit's range starts: counts of 3, 0 and 2 give the offsets 0, 3 and 3.
		std::array<CVexWordHit *, DIGITS> dOut;
		CVexWordHit * pOut = m_pSpare;
		for ( int iDigit = 0; iDigit < DIGITS; iDigit++ )
		{
			dOut[iDigit] = pOut;
			pOut += dCounts[i][iDigit];
		}
		// Reading forward keeps hits with equal digits in order; the result of earlier passes and
		// the order within a word depend on it.
		for ( const CVexWordHit * pHit = m_pHits; pHit < m_pHits + m_iHits; pHit++ )
			*dOut[pHit->m_uWordID >> i * DIGIT_BITS & ( DIGITS - 1 )]++ = *pHit;
		// After an odd number of passes the hits are in the other half. Both have the same room,
		// so Add() can go on in either after a Clear().
		std::swap ( m_pHits, m_pSpare );
	}
}

// Runs

static inline uint8_t * PutVLB ( uint8_t * pOut, uint64_t uValue )
{
	// 300 becomes 0xAC 0x02: the low seven bits with the continuation bit, then the rest. Zero is
	// a single 0 byte.
	while ( uValue >= 0x80 )
	{
		*pOut++ = uint8_t ( uValue | 0x80 );
		uValue >>= 7;
	}
	*pOut++ = uint8_t ( uValue );
	return pOut;
}

/// Zeros, a word, a document, a position, and an aggregate that was pending; attributes come on top.
static constexpr int MAX_RECORD = 192;
static constexpr int MAX_VLB32 = 5;

HitRunWriter_c::HitRunWriter_c ( EVexHitless eHitless, const vex::Vector_T<uint64_t> & dHitlessWords, CVexDict * pDict,
	int iBufferSize, CVexString & sError )
	: m_eHitless ( eHitless ), m_dHitlessWords ( dHitlessWords ), m_pDict ( pDict ),
	  m_bWordDict ( pDict->GetSettings ().m_bKeywordsDict ), m_dBuffer ( iBufferSize ), m_sError ( sError )
{
}

uint8_t * HitRunWriter_c::PutWord ( uint8_t * pOut, uint64_t uWordID, uint64_t uPrevID )
{
	if ( !m_bWordDict )
		return PutVLB ( pOut, uWordID - uPrevID );
	const char * sKeyword = m_pDict->HitblockGetKeyword ( uWordID );
	size_t uLength = strlen ( sKeyword );
	*pOut++ = uint8_t ( uLength );
	memcpy ( pOut, sKeyword, uLength );
	return pOut + uLength;
}

uint8_t * HitRunWriter_c::PutAttrs ( uint8_t * pOut, uint64_t uDocID, int iAttrs )
{
	const uint32_t * pRow = m_tRows.Find ( uDocID );
	if ( !pRow )
		vexDie ( "INTERNAL ERROR: failed to lookup attributes while saving collected hits" );
	for ( int i = 0; i < iAttrs; i++ )
		pOut = PutVLB ( pOut, pRow[2 + i] );
	return pOut;
}

int64_t HitRunWriter_c::cidxWriteRawVLB (
	int iFD, VecTraits_T<const CVexWordHit> dHits, const uint32_t * pRows, int iRows, int iStride )
{
	int iAttrs = pRows ? iStride - 2 : 0;
	if ( pRows )
	{
		m_tRows.SetRows ( pRows, iRows, iStride );
		if ( !m_tRows.GetHashBytes () && !m_tRows.AllocHash ( m_sError ) )
			return -1;
		m_tRows.BuildHash ();
	}
	int iMaxRecord = MAX_RECORD + MAX_VLB32 * iAttrs;
	if ( m_dBuffer.GetLength () < 2 * iMaxRecord )
		m_dBuffer.Reset ( 2 * iMaxRecord );

	uint8_t * pOut = m_dBuffer.begin ();
	// Room is checked only after a whole hit, so behind this point there must be space for one
	// more record or for the end of the run.
	const uint8_t * pFull = m_dBuffer.end () - iMaxRecord;
	int64_t iWritten = 0;
	auto fnFlush = [&]
	{
		int64_t iBytes = pOut - m_dBuffer.begin ();
		pOut = m_dBuffer.begin ();
		iWritten += iBytes;
		return vexWriteThrottled ( iFD, m_dBuffer.begin (), iBytes, "raw_hits", m_sError );
	};

	CVexWordHit tPrev{ 0, 0, 0 };
	bool bHitless = m_eHitless == VEX_HITLESS_ALL;
	uint32_t uAggrHits = 0;
	uint32_t uAggrFields = 0;
	auto fnPutAggregate = [&]
	{
		// Where only some words are without positions, three hits give 7 and a distance of 3 gives
		// 6: the lowest bit tells them apart.
		pOut = PutVLB ( pOut, m_eHitless == VEX_HITLESS_SOME ? uint64_t ( uAggrHits ) * 2 + 1 : uAggrHits );
		pOut = PutVLB ( pOut, uAggrFields );
		uAggrHits = 0;
		uAggrFields = 0;
	};

	for ( CVexWordHit tHit : dHits )
	{
		// a zero would end the document
		if ( !tHit.m_uWordPos )
			tHit.m_uWordPos = HitPos::END_FLAG;

		bool bNewWord = tHit.m_uWordID != tPrev.m_uWordID;
		if ( bNewWord || tHit.m_uDocID != tPrev.m_uDocID )
		{
			// A pending aggregate stands for the positions and their closing 0, so one zero less
			// follows it.
			bool bDocumentEnded = uAggrHits != 0;
			if ( bDocumentEnded )
				fnPutAggregate ();
			if ( bNewWord )
			{
				*pOut++ = 0;
				if ( !bDocumentEnded )
					*pOut++ = 0;
				pOut = PutWord ( pOut, tHit.m_uWordID, tPrev.m_uWordID );
				tPrev.m_uDocID = 0;
				if ( m_eHitless == VEX_HITLESS_SOME )
					bHitless = m_dHitlessWords.BinarySearch ( tHit.m_uWordID ) != nullptr;
			}
			else if ( !bDocumentEnded )
				*pOut++ = 0;
			pOut = PutVLB ( pOut, tHit.m_uDocID - tPrev.m_uDocID );
			if ( iAttrs )
				pOut = PutAttrs ( pOut, tHit.m_uDocID, iAttrs );
			tPrev.m_uWordPos = 0;
		}
		else if ( ( ( tHit.m_uWordPos ^ tPrev.m_uWordPos ) & ~HitPos::END_FLAG ) == 0 )
			continue; // the same place again

		if ( bHitless )
		{
			uAggrHits++;
			uAggrFields |= 1u << HitPos::GetField ( tHit.m_uWordPos ) % 32;
		}
		else
		{
			// A position without the end flag may follow a lower one that has it. The difference
			// can then wrap, but added modulo 2^32 it gives the position back. Doubling in 64 bits
			// keeps the top bit.
			uint64_t uDelta = uint32_t ( tHit.m_uWordPos - tPrev.m_uWordPos );
			pOut = PutVLB ( pOut, m_eHitless == VEX_HITLESS_SOME ? uDelta * 2 : uDelta );
		}
		tPrev = tHit;
		if ( pOut > pFull && !fnFlush () )
			return -1;
	}
	if ( uAggrHits )
		fnPutAggregate ();
	// No hits at all still give these three bytes, and a result of 3.
	for ( int i = 0; i < 3; i++ )
		*pOut++ = 0;
	return fnFlush () ? iWritten : -1;
}
