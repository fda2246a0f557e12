// The streams of a segment. All numbers are in groups of 7 bits, the lowest first, bit 7 set on every byte but the
// last.
//
//   words      for dict=crc the distance of the id to the previous one; for dict=keywords what the text adds to the
//              previous one: a byte 0x80 + (added - 1) * 16 + shared for up to 8 added and 15 shared bytes, else both
//              numbers as bytes, then the added bytes. Behind it the numbers of documents and hits, and the distance of
//              the document list. A word at a checkpoint is written as if it were the first.
//   documents  the distance of the id to the previous one of the word, the field mask, the number of hits; then for a
//              single hit its lower 24 bits and its field, else where its hits begin
//   hits       for each document with several hits of a word, each as the distance to the previous one
//
// Readers stop at the end of a stream: those that were loaded from a damaged file read as zeros.

#pragma once

#include "plainindex/doclist_decoder.h"
#include "rt/segment.h"
#include "text/dictionary/run_numbers.h"

#include <algorithm>
#include <cstring>
#include <string_view>

/// One word. Its text is the reader's own, or the caller's.
struct RtWord_t
{
	uint64_t m_uWordKey = 0;		   ///< dict=crc
	const uint8_t * m_sWord = nullptr; ///< dict=keywords: a length byte, the text, and when read a zero byte
	uint32_t m_uDocCount = 0;
	uint32_t m_uHitCount = 0;
	uint32_t m_uDoclistPos = 0;

	std::string_view GetText () const { return { reinterpret_cast<const char *> ( m_sWord ) + 1, *m_sWord }; }
};

/// Negative, 0 or positive. Texts compare by their bytes, then by their length.
inline int vexCompareRtWords ( const RtWord_t & a, const RtWord_t & b, bool bKeywords )
{
	if ( !bKeywords )
		return a.m_uWordKey < b.m_uWordKey ? -1 : a.m_uWordKey > b.m_uWordKey;
	const int iOrder = memcmp ( a.m_sWord + 1, b.m_sWord + 1, std::min ( *a.m_sWord, *b.m_sWord ) );
	return iOrder ? iOrder : int ( *a.m_sWord ) - int ( *b.m_sWord );
}

struct RtDoc_t
{
	uint64_t m_uDocumentId = 0;
	uint32_t m_uFieldMask = 0; ///< fields from 32 on have no bit
	uint32_t m_uHitCount = 0;
	uint32_t m_uHitData = 0; ///< the only hit, or where the hits begin
};

template <typename VECTOR> void vexZipLow ( VECTOR & dOut, uint64_t uValue )
{
	uint8_t dBytes[16];
	const auto iBytes = vexPutVLB ( dBytes, uValue ) - dBytes;
	memcpy ( dOut.AddN ( iBytes ), dBytes, size_t ( iBytes ) );
}

inline void vexSkipLow ( const uint8_t *& pData, const uint8_t * pEnd )
{
	while ( pData < pEnd && *pData++ >= 0x80 )
		;
}

inline uint64_t vexUnzipLow ( const uint8_t *& pData, const uint8_t * pEnd )
{
	if ( pData < pEnd && *pData < 0x80 ) [[likely]]
		return *pData++;
	uint64_t uValue = 0;
	for ( int iShift = 0; pData < pEnd; iShift += 7 )
	{
		uint8_t uByte = *pData++;
		if ( iShift < 64 )
			uValue |= uint64_t ( uByte & 0x7F ) << iShift;
		if ( uByte < 0x80 )
			break;
	}
	return uValue;
}

class RtWordWriter_t
{
public:
	RtWordWriter_t ( RtStreams_t & tStreams, bool bKeywords, int iCheckpointStep )
		: m_tStreams ( tStreams ), m_bKeywords ( bKeywords ), m_iStep ( iCheckpointStep )
	{
	}
	/// Words come in ascending order.
	void ZipWord ( const RtWord_t & tWord );

private:
	RtStreams_t & m_tStreams;
	const bool m_bKeywords;
	const int m_iStep;
	int m_iWords = 0;
	uint64_t m_uLastKey = 0;
	uint32_t m_uLastDoclist = 0;
	uint8_t m_sLast[256] = "";

	void ZipText ( const uint8_t * sWord );
};

class RtWordReader_t
{
public:
	RtWordReader_t ( const RtStreams_t & tStreams, bool bKeywords, int iCheckpointStep )
		: m_tStreams ( tStreams ), m_bKeywords ( bKeywords ), m_iStep ( iCheckpointStep )
	{
		SeekToBlock ( 0 );
		m_pEnd = tStreams.m_dWordStream.end ();
	}
	/// The next word, which stays valid until the next call; null at the end.
	const RtWord_t * UnzipWord ();
	/// A word by its text, or with dict=crc by its id. Null when the segment lacks it. The result has no text.
	const RtWord_t * FindWord ( std::string_view sWord, uint64_t uWordID );
	/// The only block that can hold the first of the words from this one on.
	int FindBlock ( std::string_view sWord, uint64_t uWordID ) const;
	/// Reads only the words of one block from now on.
	void SetBlock ( int iBlock )
	{
		SeekToBlock ( iBlock );
		m_pEnd = iBlock < m_tStreams.m_dCheckpointList.GetLength () ? GetPosition ( iBlock + 1 )
																	: m_tStreams.m_dWordStream.end ();
	}
	/// From the beginning of the block to the end of the stream.
	void SeekToBlock ( int iBlock )
	{
		m_pData = GetPosition ( iBlock );
		m_iBlock = iBlock;
		m_iWords = iBlock ? 1 : 0;
		m_bAtCheckpoint = iBlock > 0;
		m_tWord = RtWord_t ();
		m_sWord[0] = m_sWord[1] = 0;
	}
	/// Of the word last returned: 0 before the first checkpoint.
	int GetBlock () const { return m_iBlock; }

private:
	const RtStreams_t & m_tStreams;
	const bool m_bKeywords;
	const int m_iStep;
	const uint8_t * m_pData = nullptr;
	const uint8_t * m_pEnd = nullptr;
	int m_iWords = 0;
	int m_iBlock = 0;
	bool m_bAtCheckpoint = false; ///< the next word opens the block that was sought
	RtWord_t m_tWord;
	uint8_t m_sWord[258] = "";

	const uint8_t * GetPosition ( int iBlock ) const
	{
		int64_t iPos = iBlock ? m_tStreams.m_dCheckpointList[iBlock - 1].m_iWordPos : 0;
		int64_t iLength = m_tStreams.m_dWordStream.GetLength ();
		return m_tStreams.m_dWordStream.Begin () + ( iPos < 0 || iPos > iLength ? iLength : iPos );
	}
	/// The beginning that the word shares with the one before, and what comes behind it. False at a damaged place.
	bool UnzipParts ( int & iShared, std::string_view & sAdded );
	bool UnzipText ();
	void UnzipNumbers ()
	{
		m_tWord.m_uDocCount = uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
		m_tWord.m_uHitCount = uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
		m_tWord.m_uDoclistPos += uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
	}
};

class RtDocWriter_t
{
public:
	explicit RtDocWriter_t ( RtStreams_t & tStreams ) : m_dDocs ( tStreams.m_dDocStream ) {}
	uint32_t BeginWord ()
	{
		m_uLastID = 0;
		return uint32_t ( m_dDocs.GetLength () );
	}
	void ZipDoc ( const RtDoc_t & tDoc )
	{
		// one test for room instead of five
		uint8_t dBytes[48];
		uint8_t * pOut = vexPutVLB ( dBytes, tDoc.m_uDocumentId - m_uLastID );
		m_uLastID = tDoc.m_uDocumentId;
		pOut = vexPutVLB ( pOut, tDoc.m_uFieldMask );
		pOut = vexPutVLB ( pOut, tDoc.m_uHitCount );
		if ( tDoc.m_uHitCount == 1 )
		{
			pOut = vexPutVLB ( pOut, tDoc.m_uHitData & 0xFFFFFF );
			pOut = vexPutVLB ( pOut, tDoc.m_uHitData >> 24 );
		}
		else
			pOut = vexPutVLB ( pOut, tDoc.m_uHitData );
		memcpy ( m_dDocs.AddN ( pOut - dBytes ), dBytes, size_t ( pOut - dBytes ) );
	}

private:
	VexTightVector_T<uint8_t> & m_dDocs;
	uint64_t m_uLastID = 0;
};

class RtDocReader_t
{
public:
	RtDocReader_t ( const RtStreams_t & tStreams, const RtWord_t & tWord )
		: m_pData ( tStreams.m_dDocStream.Begin () ), m_pEnd ( tStreams.m_dDocStream.end () ),
		  m_uLeft ( tWord.m_uDocCount )
	{
		m_pData = tWord.m_uDoclistPos < tStreams.m_dDocStream.GetLength () ? m_pData + tWord.m_uDoclistPos : m_pEnd;
	}
	/// The next document, which stays valid until the next call; null at the end.
	const RtDoc_t * UnzipDoc ()
	{
		if ( !m_uLeft || m_pData == m_pEnd )
			return nullptr;
		m_uLeft--;
		m_tDoc.m_uDocumentId += vexUnzipLow ( m_pData, m_pEnd );
		m_tDoc.m_uFieldMask = uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
		m_tDoc.m_uHitCount = uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
		m_tDoc.m_uHitData = uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
		if ( m_tDoc.m_uHitCount == 1 )
			m_tDoc.m_uHitData |= uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) << 24 );
		return &m_tDoc;
	}
	/// Reads many documents at once, as HITS_IN_SEGMENT has them, but leaves it to the caller to move the id. None when
	/// the next one has to be read alone, or at the end.
	std::span<const StoredPosting_t> ReadPostings ( std::span<StoredPosting_t> dPostings );
	uint64_t GetDocid () const { return m_tDoc.m_uDocumentId; }
	void SetDocid ( uint64_t uDocid ) { m_tDoc.m_uDocumentId = uDocid; }

private:
	const uint8_t * m_pData;
	const uint8_t * m_pEnd;
	uint32_t m_uLeft;
	int m_iAlone = 0; ///< documents to read alone: those with large numbers rarely come one at a time
	RtDoc_t m_tDoc;
};

class RtHitWriter_t
{
public:
	explicit RtHitWriter_t ( RtStreams_t & tStreams ) : m_dHits ( tStreams.m_dHitStream ) {}
	uint32_t BeginDocument ()
	{
		m_uLast = 0;
		return uint32_t ( m_dHits.GetLength () );
	}
	void ZipHit ( uint32_t uHit )
	{
		vexZipLow ( m_dHits, uint32_t ( uHit - m_uLast ) );
		m_uLast = uHit;
	}

private:
	VexTightVector_T<uint8_t> & m_dHits;
	uint32_t m_uLast = 0;
};

/// The hits of a document, a single one included.
class RtHitReader_t
{
public:
	RtHitReader_t () = default;
	RtHitReader_t ( const RtStreams_t & tStreams, const RtDoc_t & tDoc ) { Seek ( tStreams, tDoc ); }
	void Seek ( const RtStreams_t & tStreams, const RtDoc_t & tDoc )
	{
		m_uLeft = tDoc.m_uHitCount;
		m_uLast = 0;
		m_bSingle = m_uLeft == 1;
		if ( m_bSingle )
		{
			m_uLast = tDoc.m_uHitData;
			return;
		}
		m_pEnd = tStreams.m_dHitStream.end ();
		m_pData = tDoc.m_uHitData < tStreams.m_dHitStream.GetLength ()
					  ? tStreams.m_dHitStream.Begin () + tDoc.m_uHitData
					  : m_pEnd;
	}
	/// 0 at the end.
	uint32_t UnzipHit ()
	{
		if ( !m_uLeft )
			return 0;
		m_uLeft--;
		if ( m_bSingle )
			return m_uLast;
		if ( m_pData == m_pEnd )
			return m_uLeft = 0;
		return m_uLast += uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
	}
	/// Behind the last hit, where the next document's hits begin.
	const uint8_t * GetPosition () const { return m_pData; }

private:
	const uint8_t * m_pData = nullptr;
	const uint8_t * m_pEnd = nullptr;
	uint32_t m_uLeft = 0;
	uint32_t m_uLast = 0;
	bool m_bSingle = false;
};

/// The rows of a segment without those that a kill-list names.
class RtRowIterator_t
{
public:
	RtRowIterator_t ( const RtRows_t & tRows, VecTraits_T<const uint64_t> dKilled )
		: m_tRows ( tRows ), m_pKilled ( dKilled.begin () ), m_pKilledEnd ( dKilled.end () )
	{
	}
	/// Null at the end.
	const uint32_t * GetNextAliveRow ();

private:
	const RtRows_t & m_tRows;
	const uint64_t * m_pKilled;
	const uint64_t * m_pKilledEnd;
	int m_iRow = 0;
};
