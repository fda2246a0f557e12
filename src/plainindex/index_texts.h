// How an index gets back the way in which its texts were cut into words, from what its header or its ".meta" says.

#pragma once

#include "text/tokenizer.h"

#include <cstdint>

class CVexIndex;
class CVexReader;
struct CVexEmbeddedFiles;
struct CVexIndexSettings;

/// Reads the settings of both and gives the index a tokenizer and a dictionary. Those of live indexes write no
/// dictionary files, so theirs is always of the small kind.
[[nodiscard]] bool LoadTokenizerAndDictionary ( CVexReader & tReader, uint32_t uVersion, CVexIndex & tIndex, bool bLive,
	bool bStripPath, CVexEmbeddedFiles & tEmbeddedFiles, CVexString & sWarning, CVexString & sError );
/// Whether files of words that the index has no copies of are no longer those that its documents were made with.
bool vexHasLostFiles ( const CVexIndex & tIndex );
/// Null in the index for a file without regular expressions.
[[nodiscard]] bool LoadFieldFilter (
	CVexReader & tReader, CVexIndex & tIndex, CVexString & sWarning, CVexString & sError );
/// Fills in the list of frequent words.
void SetupBigramWords ( CVexIndexSettings & tSettings, IVexTokenizer & tTokenizer );
