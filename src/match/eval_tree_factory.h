// From a parsed query to the tree that answers it (see ExtNode_i::Create).

#pragma once

#include "match/posting_reader.h"

class ExtTerm_c;

/// From so many on, operands may be joined in another order than that of the query, or together. With fewer no weight
/// may change, not even in its last bit.
constexpr int VEX_MANY_OPERANDS = 32;

/// A word of a query as the dictionary of an index knows it.
struct DictWord_t
{
	CVexString m_sText;
	uint64_t m_uID = 0;
};
DictWord_t GetDictWord ( const XQKeyword_t & tWord, CVexDict & tDict );

/// A reader at the beginning of the word's documents. The caller owns it.
IVexQword * CreateQueryWord ( const XQKeyword_t & tWord, const IVexQwordSetup & tSetup, CVexDict * pDict );

// Indexes mark where sentences and paragraphs end. Each mark has a place of its own; a sentence also ends with its
// paragraph, and both where a zone begins or ends.
constexpr const char * SENTENCE_MARK = "\3sentence";
constexpr const char * PARAGRAPH_MARK = "\3paragraph";
/// Reads the places of a mark. The caller owns it.
ExtTerm_c * CreateMarkTerm ( const char * sMark, const IVexQwordSetup & tSetup );
