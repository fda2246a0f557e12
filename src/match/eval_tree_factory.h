// From a parsed query to the tree that answers it (see ExtNode_i::Create).

#pragma once

#include "match/posting_reader.h"

/// A reader at the beginning of the word's documents. The caller owns it.
IVexQword * CreateQueryWord ( const XQKeyword_t & tWord, const IVexQwordSetup & tSetup, CVexDict * pDict );
