// Indexes every lemma of a word, not only one: the token filter behind lemmatize_ru_all and its kin.

#pragma once

#include "text/tokenizer.h"

class CVexDict;

/// Wraps a tokenizer in one filter for each bit of the mask: 0 Russian, 1 English, 2 German. The filters apply the
/// wordforms of the dictionary, which stops doing so itself. The result has one reference and takes none of the
/// caller's; null for an empty mask.
IVexTokenizer * vexAotCreateFilter (
	IVexTokenizer * pTokenizer, CVexDict * pDict, bool bIndexExactWords, uint32_t uLangMask );
