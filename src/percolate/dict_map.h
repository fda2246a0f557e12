// What the dictionary of the index says of the keywords of one query, asked once and not for each document.

#pragma once

#include "base/vector.h"

#include <cstdint>

struct XQKeyword_t;

class DictMap_t
{
public:
	void Add ( const XQKeyword_t & tWord, uint64_t uWordID, const char * sTerm );
	/// Once it has all terms.
	void Shrink ()
	{
		m_dTerms.Shrink ();
		m_dTexts.Shrink ();
	}
	/// The form that documents are indexed with; null for a keyword that the dictionary drops.
	const char * FindTerm ( const XQKeyword_t & tWord ) const;
	/// Turns a keyword into the form that documents are indexed with, in a buffer of VEX_WORD_BUFFER bytes. A keyword
	/// that the dictionary drops stays as it is and has id 0. The flag is that of the keyword.
	uint64_t GetTerm ( uint8_t * pWord, bool bMorphed ) const;

private:
	struct DictTerm_t
	{
		uint64_t m_uKeyword; ///< see GetKey()
		uint64_t m_uWordID;
		int m_iOffset;
		int m_iLength;
	};
	vex::Vector_T<DictTerm_t> m_dTerms; ///< by keyword; queries have few, so a sorted list takes less than any hash
	vex::Vector_T<char> m_dTexts;		///< each with a zero byte

	/// What wordforms and lemmatizers give is final, while the same text as typed may have another form.
	static uint64_t GetKey ( const char * sKeyword, bool bMorphed );
	const DictTerm_t * Find ( const char * sKeyword, bool bMorphed ) const;
};
