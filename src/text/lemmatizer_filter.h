// Indexes every lemma of a word, not only one: the token filter behind lemmatize_ru_all and its kin.

#pragma once

#include "text/tokenizer.h"

class CVexDict;

/// Wraps a tokenizer in a filter for the languages of the mask: bit 0 Russian, 1 English, 2 German. Wordforms are
/// applied here to what has lemmas, and by the dictionary, as for a query, to all other words. The result has one
/// reference and takes none of the caller's; null for an empty mask.
IVexTokenizer * vexAotCreateFilter (
	IVexTokenizer * pTokenizer, CVexDict * pDict, bool bIndexExactWords, uint32_t uLangMask );
