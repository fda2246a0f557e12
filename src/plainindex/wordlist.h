// Reads the dictionary of an index: words in blocks of 64, each block opened by a checkpoint. With dict=crc a word is
// its id, with dict=keywords its text.
//
//   const CVexWordlistCheckpoint * pCheckpoint = tWordlist.FindCheckpoint ( ... );
//   if ( pCheckpoint )
//       KeywordsBlockReader_c tBlock ( tWordlist.AcquireDict ( pCheckpoint ), ... );

#pragma once

#include "base/byte_cursor.h"
#include "base/mapped_memory.h"
#include "query/expansion_source.h"
#include "query/suggest.h"
#include "text/dictionary/dict_records.h"
#include "text/dictionary/infix_builder.h"

#include <span>

class CWordlist : public DictHeader_t, public IVexWordlist, public IVexWordlistSuggest
{
public:
	/// Maps the file. The numbers of the header must be in place.
	[[nodiscard]] bool Preread ( const CVexString & sPath, uint32_t uVersion, bool bWordDict, CVexString & sError );
	void Reset ();

	/// The block that can hold the word, or null. For a word that stands for all that begin with it, the first block
	/// that can hold one.
	const CVexWordlistCheckpoint * FindCheckpoint (
		const char * sWord, int iLength, uint64_t uWordID, bool bStarMode ) const;
	/// The entries of a block, up to the end of all blocks.
	std::span<const uint8_t> AcquireDict ( const CVexWordlistCheckpoint * pCheckpoint ) const;
	/// dict=crc: finds a word in its block.
	bool GetWord ( std::span<const uint8_t> dBlock, uint64_t uWordID, CVexDictEntry & tWord ) const;

	// Words for wildcards (dict_expansion.cpp)
	void GetPrefixedWords ( const char * sPrefix, int iLength, const char * sWildcard, Args_t & tArgs ) const override;
	void GetInfixedWords ( const char * sInfix, int iLength, const char * sWildcard, Args_t & tArgs ) const override;
	// and for suggestions; the result's word reader is a KeywordsBlockReader_c
	void SuffixGetChekpoints ( const SuggestResult_t & tRes, const char * sSuffix, int iLen,
		vex::Vector_T<uint32_t> & dCheckpoints ) const override;
	void SetCheckpoint ( SuggestResult_t & tRes, uint32_t uCheckpoint ) const override;
	bool ReadNextWord ( SuggestResult_t & tRes, DictWord_t & tWord ) const override;

	const CVexFixedVector<CVexWordlistCheckpoint> & GetCheckpoints () const { return m_dCheckpoints; }
	CVexMappedBuffer<uint8_t> & GetBuffer () { return m_tBuf; }
	const CVexMappedBuffer<uint8_t> & GetBuffer () const { return m_tBuf; }
	/// Where the blocks of words end in the file.
	int64_t GetWordsEnd () const { return m_iWordsEnd; }
	bool HasSkiplists () const { return m_bHaveSkips; }
	bool IsWordDict () const { return m_bWordDict; }

private:
	CVexMappedBuffer<uint8_t> m_tBuf;
	CVexFixedVector<CVexWordlistCheckpoint> m_dCheckpoints;
	vex::Vector_T<InfixBlock_t> m_dInfixBlocks;
	CVexFixedVector<char> m_dWords;		 ///< texts of the checkpoints
	CVexFixedVector<char> m_dInfixWords; ///< first infixes of the infix blocks
	int64_t m_iWordsEnd = 0;
	bool m_bHaveSkips = false;
	bool m_bWordDict = true;

	/// The file from a place on.
	std::span<const uint8_t> GetData ( int64_t iFrom, int64_t iTo ) const;
	/// The blocks, counted from 1, that have a word with this part.
	bool LookupInfix ( const char * sInfix, int iLength, vex::Vector_T<uint32_t> & dBlocks ) const;
	std::span<const uint8_t> AcquireBlock ( uint32_t uNumber ) const;
	bool ReadCheckpoints ( uint32_t uVersion );
	bool ReadKeywordCheckpoints ();
	bool ReadInfixBlocks ();
};

/// Walks one block of a keywords dictionary. The entry describes the current word.
class KeywordsBlockReader_c : public CVexDictEntry
{
public:
	KeywordsBlockReader_c ( std::span<const uint8_t> dBlock, bool bSkips );
	KeywordsBlockReader_c ( const KeywordsBlockReader_c & ) = delete;
	KeywordsBlockReader_c & operator= ( const KeywordsBlockReader_c & ) = delete;

	void Reset ( std::span<const uint8_t> dBlock );
	/// False at the end of the block, and where the data is damaged.
	bool UnpackWord ();

	const char * GetWord () const { return reinterpret_cast<const char *> ( m_sWord ); }
	int GetWordLen () const { return m_iLength; }

private:
	ByteCursor_c m_tBlock;
	int m_iLength = 0;
	bool m_bHaveSkips;
	uint8_t m_sWord[VEX_KEYWORD_BUFFER];
};

/// Order of two words by their bytes; the first says that a word equals all that begin with it.
int vexDictCmp ( const char * sA, int iA, const char * sB, int iB );
int vexDictCmpStrictly ( const char * sA, int iA, const char * sB, int iB );
