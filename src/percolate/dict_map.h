// What the dictionary of the index says of the keywords of one query, asked once and not for each document.

#pragma once

#include "base/vector.h"

#include <cstdint>

class DictMap_t
{
public:
	void Add ( const char * sKeyword, uint64_t uWordID, const char * sTerm );
	/// Once it has all terms.
	void Shrink ()
	{
		m_dTerms.Shrink ();
		m_dTexts.Shrink ();
	}
	/// The form that documents are indexed with; null for a keyword that the dictionary drops.
	const char * FindTerm ( const char * sKeyword ) const
	{
		const DictTerm_t * pTerm = Find ( sKeyword );
		return pTerm ? m_dTexts.Begin () + pTerm->m_iOffset : nullptr;
	}
	/// Turns a keyword into the form that documents are indexed with, in a buffer of VEX_WORD_BUFFER bytes. A keyword
	/// that the dictionary drops stays as it is and has id 0.
	uint64_t GetTerm ( uint8_t * pWord ) const;

private:
	struct DictTerm_t
	{
		uint64_t m_uKeyword; ///< FNV hash
		uint64_t m_uWordID;
		int m_iOffset;
		int m_iLength;
	};
	vex::Vector_T<DictTerm_t> m_dTerms; ///< by keyword; queries have few, so a sorted list takes less than any hash
	vex::Vector_T<char> m_dTexts;		///< each with a zero byte

	const DictTerm_t * Find ( const char * sKeyword ) const;
};
