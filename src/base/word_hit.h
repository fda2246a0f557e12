// One occurrence of a word in a document, and the packing of its place.

#pragma once

#include <cstdint>

struct CVexWordHit
{
	uint64_t m_uDocID = UINT64_MAX;
	uint64_t m_uWordID = UINT64_MAX;
	uint32_t m_uWordPos = 0;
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
