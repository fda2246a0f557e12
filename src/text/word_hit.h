// One occurrence of a word in a document, and the packing of its place.

#pragma once

#include <cstdint>

struct CVexWordHit
{
	uint64_t m_uDocID = UINT64_MAX;
	uint64_t m_uWordID = UINT64_MAX;
	uint32_t m_uWordPos = 0;
};

/// How dict=keywords names the words of a block of hits. The upper bits count them from 1 on, so that whoever collects
/// hits finds a word without a search; the lower ones have the CRC-32 of the text, or the next free number when another
/// word has it.
struct BlockWordID_t
{
	static constexpr int CRC_BITS = 34;

	static constexpr uint64_t Create ( int64_t iNumber, uint64_t uCrcID )
	{
		return uint64_t ( iNumber ) << CRC_BITS | uCrcID;
	}
	static constexpr int64_t GetNumber ( uint64_t uID ) { return int64_t ( uID >> CRC_BITS ); }
	static constexpr uint64_t GetCrcID ( uint64_t uID ) { return uID & ( ( uint64_t ( 1 ) << CRC_BITS ) - 1 ); }
};

/// A position word holds the field in bits 24 to 31, the last-word-of-field flag in bit 23, and below it the position
/// in the field, which starts at 1.
namespace HitPos
{
constexpr uint32_t END_FLAG = 0x800000;
constexpr uint32_t MAX_POS = 0x7FFFFF;

constexpr uint32_t Create ( int iField, uint32_t uPos )
{
	return uint32_t ( iField ) << 24 | uPos;
}
constexpr int GetField ( uint32_t uHit )
{
	return int ( uHit >> 24 );
}
constexpr uint32_t GetPos ( uint32_t uHit )
{
	return uHit & MAX_POS;
}
constexpr bool IsEnd ( uint32_t uHit )
{
	return ( uHit & END_FLAG ) != 0;
}
} // namespace HitPos
