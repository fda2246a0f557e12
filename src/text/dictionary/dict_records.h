// What the dictionary writers (src/text/dictionary) and the dictionary reader of the plain index pass to others.

#pragma once

#include <cstdint>

/// One word and its posting lists.
struct CVexDictEntry
{
	uint64_t m_uWordID = 0;				  ///< dict=crc
	const uint8_t * m_sKeyword = nullptr; ///< dict=keywords
	int m_iDocs = 0;					  ///< bit 31 marks a word without hitlists
	int m_iHits = 0;
	int64_t m_iDoclistOffset = 0;
	int64_t m_iDoclistLength = 0;
	int64_t m_iSkiplistOffset = 0;
	int m_iDoclistHint = 0; ///< about how long the doclist is, for readers
};

/// The numbers by which the index header finds its way in the dictionary file.
struct DictHeader_t
{
	int m_iDictCheckpoints = 0;
	int64_t m_iDictCheckpointsOffset = 0;
	int m_iInfixCodepointBytes = 0; ///< 0 for no infixes
	int64_t m_iInfixBlocksOffset = 0;
	int m_iInfixBlocksWordsSize = 0;
};

/// Opens a block of dictionary entries.
struct CVexWordlistCheckpoint
{
	union
	{
		uint64_t m_uWordID;	  ///< dict=crc
		const char * m_sWord; ///< dict=keywords
	};
	int64_t m_iWordlistOffset;
};

constexpr int VEX_WORDLIST_CHECKPOINT = 64; ///< words in a block
constexpr int VEX_SKIPLIST_BLOCK = 128;		///< documents between two entries of a skiplist
constexpr int VEX_HINT_DOCS = 256;			///< words of so many documents have a hint byte
constexpr int VEX_KEYWORD_BUFFER = 130;		///< the longest stored keyword and its zero byte

/// Packs the length of a doclist into a byte; 0 for short ones.
uint8_t vexDoclistHintPack ( int64_t iDocs, int64_t iLength );
/// The length of a doclist from its document count and its hint.
uint32_t vexDoclistHintUnpack ( int64_t iDocs, uint8_t uHint );
