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
/// Without regular expressions a live index gets a filter that changes nothing. Others get none, and take that of their
/// section.
[[nodiscard]] bool LoadFieldFilter (
	CVexReader & tReader, CVexIndex & tIndex, bool bLive, CVexString & sWarning, CVexString & sError );
/// Fills in the list of frequent words.
void SetupBigramWords ( CVexIndexSettings & tSettings, IVexTokenizer & tTokenizer );
