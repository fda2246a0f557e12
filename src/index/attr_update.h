// New values for attributes of documents.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"
#include "index/match.h"

class CVexIndex;

struct CVexAttrUpdate
{
	vex::Vector_T<CVexString> m_dAttributes;
	vex::Vector_T<EVexAttr> m_dTypes;
	/// One row after the other, each with its values in the order of the attributes. A bigint takes two words, the low
	/// one first; a list is its count of words and they.
	vex::Vector_T<uint32_t> m_dPool;
	vex::Vector_T<uint64_t> m_dDocids;
	vex::Vector_T<const uint32_t *> m_dRows; ///< null where the document is found by its id
	vex::Vector_T<int> m_dRowOffset;		 ///< where each row begins in the pool
	bool m_bIgnoreNonexistent = false;		 ///< pass over attributes that the index lacks
	bool m_bStrict = false;					 ///< fail unless every attribute can be updated
};

/// An update of whatever a query finds.
struct CVexAttrUpdateEx
{
	const CVexAttrUpdate * m_pUpdate = nullptr;
	CVexIndex * m_pIndex = nullptr;
	CVexString * m_pError = nullptr;
	CVexString * m_pWarning = nullptr;
	int m_iAffected = 0;
};
