// How indexes that take single documents set up their texts, from what their ".meta" files say of them.

#pragma once

#include "text/tokenizer.h"

class CVexIndex;
class CVexReader;
class CVexSchema;

/// Schema, settings, tokenizer and dictionary, from a file whose version of these blocks comes first. What the file
/// says holds over the index's own settings.
[[nodiscard]] bool LoadTextProcessing ( CVexReader & tReader, CVexIndex & tIndex, CVexSchema & tSchema, bool bStripPath,
	CVexString & sWarning, CVexString & sError );
CVexRefcountedPtr<IVexTokenizer> CreateIndexingTokenizer ( const CVexIndex & tIndex );
