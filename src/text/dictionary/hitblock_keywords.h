// The words of one block of hits. A word's id is the CRC-32 of its text, or the next free number when another word of
// the block has it.

#pragma once

#include "base/vector.h"
#include "text/word_hit.h"

#include <memory>

/// Hands out texts from large pieces of memory.
class CVexTextPool
{
public:
	static constexpr int CHUNK = 1 << 20;

	/// Room for iLength bytes and a zero byte needs a new piece.
	bool NeedsChunk ( int iLength ) const { return m_iLeft < iLength + 1; }
	/// A copy closed by a zero byte.
	const uint8_t * Add ( const uint8_t * pText, int iLength );
	void Reset ();
	int64_t GetMemUse () const { return int64_t ( m_iChunks ) * CHUNK; }

private:
	vex::Vector_T<std::unique_ptr<uint8_t[]>> m_dChunks; ///< kept over a Reset()
	int m_iChunks = 0;									 ///< in use
	uint8_t * m_pNext = nullptr;
	int m_iLeft = 0;
};

class HitblockKeywords_c
{
public:
	HitblockKeywords_c ();

	/// The text has iLength bytes, and uCrc is its CRC-32. Gives a BlockWordID_t; the other functions need only its
	/// lower part.
	uint64_t GetID ( const uint8_t * pWord, int iLength, uint32_t uCrc );
	/// Ask for the memory that a following GetID() reads: first for a place in the table, then for the text there.
	void PrefetchSlot ( uint32_t uCrc ) const { __builtin_prefetch ( &m_dSlots[GetSlot ( uCrc )] ); }
	void PrefetchText ( uint32_t uCrc ) const { __builtin_prefetch ( m_dSlots[GetSlot ( uCrc )].m_sWord ); }
	const char * GetKeyword ( uint64_t uID ) const;
	/// Hits sorted by id come into the order of (CRC-32, text).
	void Patch ( CVexWordHit * pHits, int64_t iHits ) const;
	int GetMemUse () const;
	void Reset ();

private:
	/// Colliding words are few, so they are kept apart, sorted by their ids.
	struct Exception_t
	{
		uint64_t m_uID;
		uint32_t m_uCrc;
		const uint8_t * m_sWord;
	};
	/// One word in an open table, found by the lower part of its id.
	struct Slot_t
	{
		uint64_t m_uID;
		const uint8_t * m_sWord; ///< null for a free slot
	};

	vex::Vector_T<Slot_t> m_dSlots;
	int m_iUsed = 0;
	vex::Vector_T<Exception_t> m_dExceptions;
	CVexTextPool m_tTexts;

	int64_t GetSlot ( uint64_t uID ) const { return int64_t ( uID ) & ( m_dSlots.GetLength () - 1 ); }
	Slot_t * Find ( uint64_t uID ) const;
	uint64_t Insert ( Slot_t * pSlot, uint64_t uID, const uint8_t * pWord, int iLength );
	uint64_t Collide ( const Slot_t & tOther, const uint8_t * pWord, int iLength, uint32_t uCrc );
	void AddException ( const Exception_t & tException );
	void Grow ();
	void SetSlots ( int64_t iSlots );
};
