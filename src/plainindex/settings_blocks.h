// The settings of an index as blocks of its header, in the layout that every kind of index shares. Writers write the
// newest format; readers take the version of the file, and leave alone what an older format lacks.
//
// A file that the settings name is embedded when it fits the limit; otherwise readers compare it with its record and
// put what they notice into a text. No difference fails a load.

#pragma once

#include "base/saved_file.h"
#include "index/schema.h"
#include "text/index_settings.h"

class CVexDict;
class CVexReader;
class CVexWriter;
class IVexFieldFilter;
class IVexTokenizer;

void SaveIndexSettings ( CVexWriter & tWriter, const CVexIndexSettings & tSettings );
void LoadIndexSettings ( CVexIndexSettings & tSettings, CVexReader & tReader, uint32_t uVersion );

void SaveTokenizerSettings ( CVexWriter & tWriter, const IVexTokenizer & tTokenizer, int iEmbeddedLimit );
/// The error tells of a tokenizer type that is gone.
[[nodiscard]] bool LoadTokenizerSettings ( CVexReader & tReader, CVexTokenizerSettings & tSettings,
	CVexEmbeddedFiles & tEmbeddedFiles, uint32_t uVersion, CVexString & sNotice, CVexString & sError );

void SaveDictionarySettings ( CVexWriter & tWriter, const CVexDict & tDict, bool bForceWordDict, int iEmbeddedLimit );
void LoadDictionarySettings ( CVexReader & tReader, CVexDictSettings & tSettings, CVexEmbeddedFiles & tEmbeddedFiles,
	uint32_t uVersion, CVexString & sNotice );

/// Null for no filter.
void SaveFieldFilterSettings ( CVexWriter & tWriter, const IVexFieldFilter * pFieldFilter );
void LoadFieldFilterSettings ( CVexReader & tReader, CVexFieldFilterSettings & tSettings );

void WriteSchema ( CVexWriter & tWriter, const CVexSchema & tSchema );
/// The attributes are laid out anew, in the computed row when bDynamic.
void ReadSchema ( CVexReader & tReader, CVexSchema & tSchema, uint32_t uVersion, bool bDynamic );
