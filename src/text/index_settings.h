// The settings of an index as four records, read from its configuration section and stored in its header.

#pragma once

#include "base/config_value.h"
#include "base/owned_string.h"
#include "base/vector.h"

#include <climits>

/// Which parts of a field's words are indexed.
enum EVexWordpart : int
{
	VEX_WORDPART_WHOLE = 0,
	VEX_WORDPART_PREFIX = 1,
	VEX_WORDPART_INFIX = 2
};

/// What an index asks of its data sources.
struct CVexSourceSettings
{
	int m_iMinPrefixLen = 0;	   ///< code points; 0 for no prefixes
	int m_iMinInfixLen = 0;		   ///< code points; 0 for no infixes
	int m_iMaxSubstringLen = 0;	   ///< 0 for no bound
	int m_iPhraseBoundaryStep = 0; ///< positions added at a phrase boundary
	bool m_bIndexExactWords = false;
	int m_iOvershortStep = 1; ///< positions that a word below the minimum length takes
	int m_iStopwordStep = 1;  ///< positions that a stopword takes
	bool m_bIndexSp = false;
	bool m_bIndexFieldLengths = false;
	vex::Vector_T<CVexString> m_dPrefixFields; ///< empty for all fields
	vex::Vector_T<CVexString> m_dInfixFields;  ///< empty for all fields

	/// A keywords dictionary finds parts of words by itself, so it always gets whole words.
	EVexWordpart GetWordpart ( const char * sField, bool bWordDict ) const;
};

enum EVexDocinfo : int
{
	VEX_DOCINFO_NONE = 0,
	VEX_DOCINFO_INLINE = 1,
	VEX_DOCINFO_EXTERN = 2
};
enum EVexHitFormat : int
{
	VEX_HIT_FORMAT_PLAIN = 0,
	VEX_HIT_FORMAT_INLINE = 1
};
enum EVexHitless : int
{
	VEX_HITLESS_NONE = 0,
	VEX_HITLESS_SOME = 1,
	VEX_HITLESS_ALL = 2
};
enum EVexBigram : int
{
	VEX_BIGRAM_NONE = 0,
	VEX_BIGRAM_ALL = 1,
	VEX_BIGRAM_FIRSTFREQ = 2,
	VEX_BIGRAM_BOTHFREQ = 3
};
/// As the configuration names it.
const char * vexBigramName ( EVexBigram eBigram );
enum EVexRlpMode : int
{
	VEX_RLP_NONE = 0,
	VEX_RLP_CHINESE = 1,
	VEX_RLP_CHINESE_BATCHED = 2
};

struct CVexIndexSettings : CVexSourceSettings
{
	EVexDocinfo m_eDocinfo = VEX_DOCINFO_NONE;
	EVexHitFormat m_eHitFormat = VEX_HIT_FORMAT_PLAIN;
	bool m_bHtmlStrip = false;
	CVexString m_sHtmlIndexAttrs;
	CVexString m_sHtmlRemoveElements;
	CVexString m_sIndexZones;
	EVexHitless m_eHitless = VEX_HITLESS_NONE;
	CVexString m_sHitlessFiles;
	bool m_bVerbose = false;  ///< report every duplicate document id; not stored
	int m_iEmbeddedLimit = 0; ///< external files up to this size are embedded in the header
	EVexBigram m_eBigramIndex = VEX_BIGRAM_NONE;
	CVexString m_sBigramFreqWords;
	vex::Vector_T<CVexString> m_dBigramFreqWords; ///< the same as sorted tokens; the plain index fills it
	uint32_t m_uLemmatizeAllMask = 0;			  ///< bit 0 Russian, 1 English, 2 German
	EVexRlpMode m_eRlpMode = VEX_RLP_NONE;
	CVexString m_sRlpContext;
	CVexString m_sIndexTokenFilter;

	/// Nothing builds a live index anew after an edit of its files, so it keeps copies of any size, if there are to be
	/// any.
	int GetLiveEmbeddedLimit () const { return m_iEmbeddedLimit ? INT_MAX : 0; }
	/// For an index that lacks pairs of some neighbours: phrases then look for each of their words.
	void ForgetPairs ()
	{
		m_eBigramIndex = VEX_BIGRAM_NONE;
		m_sBigramFreqWords = "";
		m_dBigramFreqWords.Reset ();
	}
};

enum EVexTokenizerType : int
{
	VEX_TOKENIZER_UTF8 = 2,
	VEX_TOKENIZER_NGRAM = 3
};

struct CVexTokenizerSettings
{
	int m_iType = VEX_TOKENIZER_UTF8;
	CVexString m_sCharsetTable;
	int m_iMinWordLen = 1;
	CVexString m_sExceptions; ///< file name
	CVexString m_sPhraseBoundary;
	CVexString m_sIgnoreChars;
	int m_iNgramLen = 0;
	CVexString m_sNgramChars;
	CVexString m_sBlendChars;
	CVexString m_sBlendMode;
};

struct CVexDictSettings
{
	CVexString m_sMorphology;
	CVexString m_sMorphologySkipFields;
	CVexString m_sStopwords;				///< file names
	vex::Vector_T<CVexString> m_dWordforms; ///< file names
	int m_iMinStemmingLen = 1;
	bool m_bKeywordsDict = true; ///< dict=keywords, not dict=crc
	bool m_bStopwordsUnstemmed = false;
	CVexString m_sMorphFingerprint;
};

struct CVexFieldFilterSettings
{
	vex::Vector_T<CVexString> m_dRegexps;
};

/// What a dictionary of words makes of the lengths: it finds no parts of one character, and prefixes where it finds
/// infixes.
void vexSettleSubstrings ( CVexIndexSettings & tSettings );

// From an index section. Warnings go to standard output.
[[nodiscard]] bool vexConfIndex (
	const CVexConfigSection & hIndex, CVexIndexSettings & tSettings, CVexString & sError );
void vexConfTokenizer ( const CVexConfigSection & hIndex, CVexTokenizerSettings & tSettings );
void vexConfDictionary ( const CVexConfigSection & hIndex, CVexDictSettings & tSettings );
/// True when there is at least one rule.
bool vexConfFieldFilter ( const CVexConfigSection & hIndex, CVexFieldFilterSettings & tSettings, CVexString & sError );
