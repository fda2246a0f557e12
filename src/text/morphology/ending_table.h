// Word endings and what to do about each, found by the last byte of a word.

#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

/// The text of one ending; the rules of a table begin with it.
struct WordEnding_t
{
	uint8_t m_dText[10] = {};
	uint8_t m_uLength = 0;
	uint8_t m_uMinWord = 0; ///< the shortest word that the rule is for, in bytes

	constexpr WordEnding_t () = default;
	constexpr WordEnding_t ( const char * sText )
	{
		for ( ; *sText; sText++ )
			m_dText[m_uLength++] = uint8_t ( *sText );
		m_uMinWord = m_uLength;
	}

	bool Ends ( const uint8_t * pWord, int iLength ) const
	{
		if ( iLength < m_uMinWord )
			return false;
		const uint8_t * pTail = pWord + iLength - m_uLength;
		// from the back, where endings differ
		for ( int i = m_uLength; i--; )
			if ( pTail[i] != m_dText[i] )
				return false;
		return true;
	}
};

template <typename RULE, size_t N> class EndingTable_T
{
public:
	/// Of several rules that fit a word, the first one counts.
	consteval explicit EndingTable_T ( const RULE ( &dRules )[N] )
	{
		size_t iRule = 0;
		for ( size_t iGroup = 0; iGroup < GROUPS; iGroup++ )
		{
			for ( const RULE & tRule : dRules )
				if ( Group ( tRule.m_tEnding.m_dText[tRule.m_tEnding.m_uLength - 1] ) == iGroup )
					m_dRules[iRule++] = tRule;
			m_dGroupEnds[iGroup + 1] = uint8_t ( iRule );
		}
	}

	/// The rule for a word of at least one byte, or null.
	const RULE * Find ( const uint8_t * pWord, int iLength ) const
	{
		const size_t iGroup = Group ( pWord[iLength - 1] );
		for ( size_t i = m_dGroupEnds[iGroup]; i < m_dGroupEnds[iGroup + 1]; i++ )
			if ( m_dRules[i].m_tEnding.Ends ( pWord, iLength ) )
				return &m_dRules[i];
		return nullptr;
	}

private:
	/// Enough to keep the letters of one alphabet apart, in ASCII and as the second byte of UTF-8.
	static constexpr size_t GROUPS = 64;
	std::array<RULE, N> m_dRules{};
	std::array<uint8_t, GROUPS + 1> m_dGroupEnds{};

	static constexpr size_t Group ( uint8_t uLast ) { return uLast % GROUPS; }
};

/// A table of the rules in braces.
template <typename RULE, size_t N> consteval EndingTable_T<RULE, N> MakeEndingTable ( const RULE ( &dRules )[N] )
{
	return EndingTable_T<RULE, N> ( dRules );
}
