// Brings words to their dictionary forms: "went" to "go". The dictionary of the language has to be loaded
// (loaded_lemmatizers.h).

#pragma once

#include "base/vector.h"
#include "text/morphology/loaded_lemmatizers.h"

#include <cstdint>

// Each replaces a word of iLength bytes and a zero byte by one lemma, in place, and returns whether it changed. The
// lemma can be longer than the word: the buffer needs VEX_WORD_BUFFER bytes. A word of another language stays.
bool vexAotLemmatizeRuUTF8 ( uint8_t * pWord, int iLength );
bool vexAotLemmatizeDeUTF8 ( uint8_t * pWord, int iLength );
/// For languages written in ASCII: English.
bool vexAotLemmatize ( uint8_t * pWord, int iLength, int iLang );

// Each adds all lemmas of a word to the array; when it adds any, the array gets sorted and loses its duplicates.
void vexAotLemmatizeRu ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord );
void vexAotLemmatizeDe ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord );
void vexAotLemmatize ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord, int iLang );
