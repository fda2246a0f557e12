// Looks up the words of a query, and the marks that an index has between words, and makes their readers.

#pragma once

#include "base/owned_string.h"

#include <cstdint>

class CVexDict;
class ExtTerm_c;
class IVexQword;
class IVexQwordSetup;
struct XQKeyword_t;

/// A word of a query as the dictionary of an index knows it.
struct DictWord_t
{
	CVexString m_sText;
	uint64_t m_uID = 0;
};
DictWord_t GetDictWord ( const XQKeyword_t & tWord, CVexDict & tDict );

/// A reader at the beginning of the word's documents. The caller owns it.
IVexQword * CreateQueryWord ( const XQKeyword_t & tWord, const IVexQwordSetup & tSetup, CVexDict * pDict );
/// Reads the places of a mark, such as MAGIC_WORD_SENTENCE. The caller owns it.
ExtTerm_c * CreateMarkTerm ( const char * sMark, const IVexQwordSetup & tSetup );
