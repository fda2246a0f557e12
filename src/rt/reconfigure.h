// New settings for the texts of an index that goes on living.

#pragma once

#include "index/index.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/tokenizer.h"

struct CVexReconfigureSettings
{
	CVexSchema m_tSchema; ///< percolate indexes only: rows of documents can't change
	CVexTokenizerSettings m_tTokenizer;
	CVexDictSettings m_tDict;
	CVexIndexSettings m_tIndex;
	CVexFieldFilterSettings m_tFieldFilter;
};

/// What they become: all that says how an index makes rows and words of documents.
struct CVexReconfigureSetup
{
	CVexSchema m_tSchema;
	CVexIndexSettings m_tSettings;
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;
	CVexRefcountedPtr<CVexDict> m_pDict;
	CVexRefcountedPtr<IVexFieldFilter> m_pFieldFilter;
};

/// True when the index has these settings already, and also, with the reason, when they can't be used. Otherwise the
/// set-up, which comes with its schema, is filled. A new schema makes it a change in any case.
bool CreateReconfigure ( const CVexIndex & tIndex, const CVexReconfigureSettings & tSettings,
	CVexReconfigureSetup & tSetup, CVexString & sError, bool bSameSchema = true );
/// What opening an index makes of its settings.
void SettleSettings ( const CVexDict & tDict, CVexIndexSettings & tSettings );
/// Equal settings give equal hashes.
uint64_t vexGetSettingsFNV ( const CVexIndexSettings & tSettings );
