// What a tokenizer knows of every character: whether it belongs to words, what it is folded to, and its special roles.

#pragma once

#include "base/vector.h"
#include "text/plain_ascii.h"

#include <cstdint>

/// Codes m_iStart to m_iEnd are folded to as many codes from m_iRemapStart on.
struct CVexRemapRange
{
	int m_iStart = -1;
	int m_iEnd = -1;
	int m_iRemapStart = -1;

	bool operator<( const CVexRemapRange & rhs ) const { return m_iStart < rhs.m_iStart; }
};

/// An entry holds the folded code in its low 24 bits, 0 for a character outside words, and these flags.
enum CharFlags_e : uint32_t
{
	FLAG_CODEPOINT_MASK = 0x00FFFFFF,
	FLAG_CODEPOINT_SPECIAL = 0x01000000, ///< a token of its own
	FLAG_CODEPOINT_DUAL = 0x02000000,	 ///< special, and a word character too
	FLAG_CODEPOINT_NGRAM = 0x04000000,
	FLAG_CODEPOINT_BOUNDARY = 0x10000000,
	FLAG_CODEPOINT_IGNORE = 0x20000000,
	FLAG_CODEPOINT_BLEND = 0x40000000
};

class CVexLowercaser
{
public:
	static constexpr int MAX_CODE = 0x30000;

	CVexLowercaser () = default;
	~CVexLowercaser () { delete[] m_pData; }
	CVexLowercaser ( const CVexLowercaser & rhs ) { SetRemap ( &rhs ); }
	CVexLowercaser & operator= ( const CVexLowercaser & rhs )
	{
		if ( this != &rhs )
			SetRemap ( &rhs );
		return *this;
	}

	/// Forgets everything, flags included.
	void Reset ();
	void SetRemap ( const CVexLowercaser * pOther );
	/// Reads the other's memory from now on: it must outlive this table and stay as it is.
	void ShareRemap ( const CVexLowercaser & tOther );
	/// The entry of a character that is folded to iFolded from now on, with more flags; earlier flags stay.
	static uint32_t Remap ( uint32_t uEntry, int iFolded, uint32_t uFlags )
	{
		const bool bDual = ( uEntry & FLAG_CODEPOINT_MASK ) && ( uFlags & FLAG_CODEPOINT_SPECIAL );
		return ( uEntry & ~uint32_t ( FLAG_CODEPOINT_MASK ) ) | uint32_t ( iFolded ) | uFlags |
			   ( bDual ? uint32_t ( FLAG_CODEPOINT_DUAL ) : 0 );
	}
	/// Remaps all of them.
	void AddRemaps ( const vex::Vector_T<CVexRemapRange> & dRemaps, uint32_t uFlags );
	void AddSpecials ( const char * sSpecials );

	/// The whole entry, or the code itself where the table ends.
	int ToLower ( int iCode ) const
	{
		if ( uint32_t ( iCode ) >= uint32_t ( MAX_CODE ) )
			return iCode;
		const uint32_t * pChunk = m_pChunk[iCode >> CHUNK_BITS];
		return pChunk ? int ( pChunk[iCode & ( CHUNK_SIZE - 1 )] ) : 0;
	}
	/// For the tokenizer's innermost loop.
	const PlainAscii_c & GetPlainAscii () const { return m_tPlainAscii; }

	uint64_t GetFNV () const;
	/// The UTF-8 length of the largest folded code: 1 to 3.
	int GetMaxCodepointLength () const;

private:
	static constexpr int CHUNK_BITS = 8;
	static constexpr int CHUNK_SIZE = 1 << CHUNK_BITS;
	static constexpr int CHUNK_COUNT = MAX_CODE / CHUNK_SIZE;

	int m_iChunks = 0;
	uint32_t * m_pData = nullptr; ///< the present chunks in their order; null when they are another table's
	uint32_t * m_pChunk[CHUNK_COUNT] = {};
	PlainAscii_c m_tPlainAscii;

	void AddChunks ( const bool ( &dNeeded )[CHUNK_COUNT] );
	void FindPlainAscii ();
};
