// Reads one run of a temporary file that holds many, for merging them. All readers and writers of the file share its
// descriptor and a cell with the descriptor's place, so that each seeks only when another has moved it.

#pragma once

#include "base/bitvec.h"
#include "text/dictionary/dict_records.h"
#include "text/dictionary/run_numbers.h"
#include "text/index_settings.h"

#include <cstdint>
#include <memory>

/// A hit on its way to the posting lists. In a merge of indexes, that of a word without hitlists stands for all hits of
/// a document: the position is their number, and the mask has their fields.
struct CVexAggregateHit
{
	uint64_t m_uDocID = 0;
	uint64_t m_uWordID = 0;
	const uint8_t * m_sKeyword = nullptr; ///< dict=keywords
	uint32_t m_uWordPos = 0;
	FieldMask_t m_dFieldMask;
	bool m_bAggregate = false;

	uint32_t GetAggrCount () const { return m_uWordPos; }
};

class CVexBin
{
public:
	enum ReadResult_e : int
	{
		BIN_READ_OK = 0,
		BIN_READ_EOF = 1,
		BIN_READ_ERROR = 2,
		BIN_PRECACHE_OK = 3,
		BIN_PRECACHE_ERROR = 4
	};

	// the place of the run in the file; set both before the first read
	int64_t m_iFilePos = 0;
	int64_t m_iFileLeft = 0;

	/// What is read at once: it stays in the processor's cache until it is used. Only Precache() fills a larger buffer.
	static constexpr int MAX_READ = 1 << 20;

	/// With bWordDict runs of hits have the texts of words.
	explicit CVexBin ( bool bWordDict = false );

	/// The size of each run's buffer when that much memory serves them all. Warnings that it is little name the phase;
	/// without a name there are none.
	static int CalcBinSize ( int64_t iMemoryLimit, int iBlocks, const char * sPhase );
	void Init ( int iFD, int64_t * pSharedOffset, int iBufferSize );

	// Bytes, for runs of rows and of dictionary entries. A negative byte is the end or an error.
	int ReadByte ()
	{
		if ( m_iLeft <= 0 ) [[unlikely]]
			if ( int iResult = Refill () )
				return iResult;
		m_iLeft--;
		return *m_pCurrent++;
	}
	ReadResult_e ReadBytes ( void * pDest, int iBytes );
	/// Numbers as CVexWriter packs them.
	uint32_t UnzipInt () { return Unzip<uint32_t> (); }
	uint64_t UnzipOffset () { return Unzip<uint64_t> (); }

	/// The next hit, in a place that stays the same; word id 0 at the end. Inline attributes go to the row.
	const CVexAggregateHit & ReadHit ( int iRowItems = 0, uint32_t * pRowItems = nullptr )
	{
		// mostly another position of the same document, near the last one
		if ( m_eState == BIN_POS && m_iLeft > 0 && uint8_t ( *m_pCurrent - 1 ) < 0x7F ) [[likely]]
		{
			m_iLeft--;
			m_tHit.m_uWordPos += *m_pCurrent++;
			return m_tHit;
		}
		return ReadAnyHit ( iRowItems, pRowItems );
	}

	/// Hands out what follows the current hit, while it lies in the buffer and belongs to the same word and to
	/// documents before uEndDocID. ReadHit() goes on behind.
	template <typename FN> void ReadHits ( uint64_t uEndDocID, int iRowItems, uint32_t * pRowItems, FN fnHit )
	{
		if ( m_eState != BIN_POS || m_tHit.m_uDocID >= uEndDocID )
			return;
		// a position, and the id and the attributes of the next document
		const int iMaxRead = MAX_NUMBER * ( 2 + iRowItems );
		const uint8_t * pData = m_pCurrent;
		const uint8_t * pEnd = m_pCurrent + m_iLeft;
		uint64_t uDocID = m_tHit.m_uDocID;
		uint32_t uWordPos = m_tHit.m_uWordPos;
		while ( pEnd - pData >= iMaxRead )
		{
			if ( const uint32_t uNumber = uint32_t ( vexGetVLB ( pData ) ) )
			{
				uWordPos = vexUnpackPosition ( uNumber, uWordPos );
				fnHit ( uDocID, uWordPos );
				continue;
			}
			const uint64_t uDelta = vexGetVLB ( pData );
			if ( !uDelta )
			{
				m_eState = BIN_WORD;
				break;
			}
			uDocID += uDelta;
			uWordPos = 0;
			for ( int i = 0; i < iRowItems; i++ )
				pRowItems[i] = uint32_t ( vexGetVLB ( pData ) );
			if ( uDocID >= uEndDocID )
				break;
		}
		if ( !uWordPos )
			m_eState = BIN_FIRST_POS;
		m_tHit.m_uDocID = uDocID;
		m_tHit.m_uWordPos = uWordPos;
		m_iLeft = int ( pEnd - pData );
		m_pCurrent = pData;
	}

	/// Changes with every word of the run.
	int GetWordNo () const { return m_iWords; }

	/// Loads the rest of the run, so that its place in the file may be written over.
	ReadResult_e Precache ();

	bool IsEOF () const { return m_bDone || m_iFileLeft <= 0; }
	bool IsDone () const { return m_bDone || ( m_iFileLeft <= 0 && m_iLeft <= 0 ); }
	bool IsError () const { return m_bError; }

private:
	static constexpr int MAX_NUMBER = 10;

	/// What the next number of a run of hits is.
	enum State_e : int
	{
		BIN_POS = 0,
		BIN_DOC = 1,
		BIN_WORD = 2,
		BIN_FIRST_POS = 3 ///< of a document
	};

	int m_iBufferSize = 0;
	std::unique_ptr<uint8_t[]> m_dBuffer;
	const uint8_t * m_pCurrent = nullptr;
	int m_iLeft = 0; ///< unread bytes in the buffer
	bool m_bDone = false;
	State_e m_eState = BIN_POS;
	bool m_bWordDict;
	bool m_bError = false;
	CVexAggregateHit m_tHit;
	int m_iWords = 0;
	uint8_t m_sKeyword[VEX_KEYWORD_BUFFER];
	int m_iFD = -1;
	int64_t * m_pFilePos = nullptr;

	bool SeekToRun ( const char * sLabel );
	int Refill ();
	/// Numbers of runs of hits: the lowest 7 bits first.
	uint64_t ReadVLB ();
	const CVexAggregateHit & ReadAnyHit ( int iRowItems, uint32_t * pRowItems );

	template <typename UINT> UINT Unzip ()
	{
		int iByte = ReadByte ();
		UINT uResult = UINT ( iByte & 0x7F );
		while ( iByte > 0 && ( iByte & 0x80 ) )
		{
			iByte = ReadByte ();
			uResult = UINT ( uResult << 7 ) | UINT ( iByte < 0 ? 0 : iByte & 0x7F );
		}
		return uResult;
	}
};
