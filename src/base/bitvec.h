// Bit sets: one of any length, and the mask of full-text fields.

#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// m_pWords points either at m_dInline inside the object or at a heap array that the object owns,
// so copies go through Init instead of taking over the pointer.
class CVexBitvec
{
public:
	explicit CVexBitvec ( int iBits = 0 ) { Init ( iBits ); }
	~CVexBitvec () { FreeWords (); }
	// The default initializers have run by now, so Init finds the inline pointer and frees
	// nothing.
	CVexBitvec ( const CVexBitvec & rhs ) { *this = rhs; }
	CVexBitvec & operator= ( const CVexBitvec & rhs )
	{
		if ( this != &rhs )
		{
			// Gives both sides the same number of words. Without the check for self-assignment
			// this would clear the source before it is copied.
			Init ( rhs.m_iBits );
			memcpy ( m_pWords, rhs.m_pWords, GetWords () * sizeof ( uint32_t ) );
		}
		return *this;
	}

	/// Makes room for the bits, all clear. Up to 128 bits need no heap memory.
	void Init ( int iBits )
	{
		FreeWords ();
		// GetWords depends on this, so it is set before the allocation: 129 bits take ( 129 + 31 )
		// / 32 = 5 words on the heap, 128 fit the 4 inline ones.
		m_iBits = iBits;
		m_pWords = iBits > INLINE_BITS ? new uint32_t[GetWords ()] : m_dInline;
		Clear ();
	}
	void Clear () { memset ( m_pWords, 0, GetWords () * sizeof ( uint32_t ) ); }

	// Bit 37 is bit 5 of word 1. The caller keeps iBit below m_iBits.
	void SetBit ( int iBit ) { m_pWords[iBit >> 5] |= 1u << ( iBit & 31 ); }
	void ClearBit ( int iBit ) { m_pWords[iBit >> 5] &= ~( 1u << ( iBit & 31 ) ); }
	bool TestBit ( int iBit ) const { return ( m_pWords[iBit >> 5] >> ( iBit & 31 ) ) & 1; }
	int BitCount () const
	{
		int iCount = 0;
		for ( int i = 0; i < GetWords (); i++ )
			iCount += std::popcount ( m_pWords[i] );
		return iCount;
	}
	// Tells of a set without length, not of one whose bits are all clear.
	bool IsEmpty () const { return m_iBits == 0; }
	int GetBits () const { return m_iBits; }

private:
	static constexpr int INLINE_BITS = 128;

	uint32_t * m_pWords = m_dInline;
	uint32_t m_dInline[INLINE_BITS / 32];
	int m_iBits = 0;

	int GetWords () const { return ( m_iBits + 31 ) / 32; }
	void FreeWords ()
	{
		if ( m_pWords != m_dInline )
			delete[] m_pWords;
	}
};

constexpr int VEX_MAX_FIELDS = 256;

/// One bit for each full-text field.
struct FieldMask_t
{
	uint32_t m_dMask[VEX_MAX_FIELDS / 32] = {};

	void Set ( int iField ) { m_dMask[iField >> 5] |= 1u << ( iField & 31 ); }
	bool Test ( int iField ) const { return ( m_dMask[iField >> 5] >> ( iField & 31 ) ) & 1; }
	void UnsetAll () { memset ( m_dMask, 0, sizeof ( m_dMask ) ); }
	void Negate ()
	{
		for ( uint32_t & uWord : m_dMask )
			uWord = ~uWord;
	}
};
