// The lemmatizer dictionaries of this run, one for each language. They are loaded while indexes are set up and only
// read from then on.

#pragma once

#include "base/owned_string.h"

#include <cstdint>

class CLemmatizer;

enum EVexAotLang : int
{
	AOT_RU = 0,
	AOT_EN = 1,
	AOT_DE = 2,
	AOT_LENGTH = 3
};

/// Their codes: in the names of dictionary files, "ru.pak", and of settings, "lemmatize_ru".
constexpr const char * AOT_LANGUAGES[AOT_LENGTH] = { "ru", "en", "de" };

/// What the header of an index keeps of a dictionary, to notice a different one.
struct CVexAotDictinfo
{
	CVexString m_sName; ///< of the file, without its folders
	uint32_t m_uCRC32 = 0;
};

/// Bytes for the transition table of each dictionary loaded from now on.
void vexAotSetCacheSize ( int iCacheSize );
/// Loads the dictionary of a language, once a run: true at once when it has one.
[[nodiscard]] bool vexAotInit ( const CVexString & sPath, CVexString & sError, int iLang );
const CVexAotDictinfo & vexAotDictinfo ( int iLang );
/// Null until it is loaded.
const CLemmatizer * vexAotLemmatizer ( int iLang );
/// Unloads all of them.
void vexAotShutdown ();
