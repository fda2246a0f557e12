// The infix index of a keywords dictionary: for every part of 2 to 6 characters of its words, the blocks of the
// dictionary that hold such a word. A search for "*part*" then reads those blocks alone.
//
//   AddWord () for every word, in dictionary order; SaveEntries () behind the last one; SaveEntryBlocks () behind the
//   table of the dictionary's blocks.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <cstdint>

class CVexWriter;

/// Longer parts of words are found by their first characters.
constexpr int MAX_INFIX_CHARS = 6;

/// A temporary file for what does not fit into a builder's memory. Who else reads and writes it shares the cell with
/// the descriptor's place.
struct InfixOverflow_t
{
	CVexWriter & m_tWriter;
	int m_iFD;
	int64_t * m_pOffset;
	int64_t m_iMemory;
};

class IVexInfixBuilder
{
public:
	virtual ~IVexInfixBuilder () = default;
	/// The checkpoint counts from 1.
	virtual void AddWord ( const uint8_t * pWord, int iLength, int iCheckpoint, bool bHasMorphology ) = 0;
	[[nodiscard]] virtual bool SaveEntries ( CVexWriter & tWriter, CVexString & sError ) = 0;
	/// Returns the place of the table.
	virtual int64_t SaveEntryBlocks ( CVexWriter & tWriter ) = 0;
	/// The room that a reader needs for the first infixes of all blocks.
	virtual int GetBlocksWordsSize () const = 0;
};

/// By the longest UTF-8 sequence of the words, 1 to 3 bytes. Null for 0, and with an error for anything else.
IVexInfixBuilder * vexCreateInfixBuilder (
	int iCodepointBytes, const InfixOverflow_t & tOverflow, CVexString & sError );

/// One block of infixes, opened by its first one.
struct InfixBlock_t
{
	const char * m_sInfix;
	uint32_t m_iOffset;
};

/// How many bytes of an infix serve to look it up.
int vexGetInfixLength ( const char * sInfix, int iBytes, int iInfixCodepointBytes );
/// Adds the checkpoints of an infix, ascending; false when no word has it. Entries lie in the pData of iSize bytes.
bool vexLookupInfixCheckpoints ( const char * sInfix, int iBytes, const uint8_t * pData, int64_t iSize,
	const vex::Vector_T<InfixBlock_t> & dInfixBlocks, int iInfixCodepointBytes,
	vex::Vector_T<uint32_t> & dCheckpoints );
