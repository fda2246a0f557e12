// Words to their dictionary forms, language by language: 0 Russian, 1 English, 2 German.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <cstdint>

class CLemmatizer;

constexpr int AOT_RU = 0;
constexpr int AOT_EN = 1;
constexpr int AOT_DE = 2;
constexpr int AOT_LENGTH = 3;
/// Their codes, which name the dictionary files.
extern const char * const AOT_LANGUAGES[AOT_LENGTH];

/// Of a morphology setting: bit i for "lemmatize_XX_all" of language i, compared exactly.
uint32_t vexParseMorphAot ( const char * sMorphology );

/// Loads the dictionary of a language, once a run.
[[nodiscard]] bool vexAotInit ( const CVexString & sDictFile, CVexString & sError, int iLang );
/// The memory of each dictionary's fast table; for dictionaries loaded afterwards.
void vexAotSetCacheSize ( int iCacheSize );
void vexAotShutdown ();

struct CVexAotDictinfo
{
	CVexString m_sName;
	uint32_t m_uCRC = 0;
};
const CVexAotDictinfo & vexAotDictinfo ( int iLang );

/// The word in one byte for each letter, as its dictionary wants it. 0 when the language does not lemmatize it.
int vexAotGetLetters ( const uint8_t * pWord, uint8_t * pLetters, int iLang );
/// Of a language whose dictionary is loaded.
const CLemmatizer & vexAotGetLemmatizer ( int iLang );

// One lemma in place of the word. A word that the language does not know stays. The buffer needs room for 129 bytes.
void vexAotLemmatizeRuUTF8 ( uint8_t * pWord );
void vexAotLemmatizeRu1251 ( uint8_t * pWord );
void vexAotLemmatizeDeUTF8 ( uint8_t * pWord );
void vexAotLemmatizeDe1252 ( uint8_t * pWord );
void vexAotLemmatize ( uint8_t * pWord, int iLang );

// All lemmas, sorted and unique together with what the vector held.
void vexAotLemmatizeRu ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord );
void vexAotLemmatizeDe ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord );
void vexAotLemmatize ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord, int iLang );
