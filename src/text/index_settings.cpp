/*
 * Turns the section of an index in the configuration into the settings for the index, its
 * tokenizer, its dictionary and its field filter. vexConfIndex reads the plain numbers first,
 * because helpers that it calls later check them against other keys. Settings that contradict each
 * other fail there with a message in sError, while several unknown or outdated values only give a
 * warning. vexConfIndex and vexConfDictionary both take the morphology from GetMorphology, so they
 * see the same lower-case names.
 */
#include "text/index_settings.h"

#include "base/log.h"
#include "base/utilities.h"
#include "text/charset_parser.h"
#include "text/field_filter.h"
#include "text/morphology/lemmatize_word.h"

#include <cstdio>
#include <glob.h>

// An empty field list stands for all fields, and prefixes are asked about first. With
// min_prefix_len=3, prefix_fields=title and no infixes, title gives prefixes and content whole
// words. With bWordDict the lengths and lists do not matter.
EVexWordpart CVexSourceSettings::GetWordpart ( const char * sField, bool bWordDict ) const
{
	if ( bWordDict )
		return VEX_WORDPART_WHOLE;
	if ( m_iMinPrefixLen > 0 && ( m_dPrefixFields.IsEmpty () || m_dPrefixFields.Contains ( sField ) ) )
		return VEX_WORDPART_PREFIX;
	if ( m_iMinInfixLen > 0 && ( m_dInfixFields.IsEmpty () || m_dInfixFields.Contains ( sField ) ) )
		return VEX_WORDPART_INFIX;
	return VEX_WORDPART_WHOLE;
}

// ConfBigrams compares the setting with these names as well, so a change here changes what the
// configuration accepts.
const char * vexBigramName ( EVexBigram eBigram )
{
	switch ( eBigram )
	{
	case VEX_BIGRAM_ALL: return "all";
	case VEX_BIGRAM_FIRSTFREQ: return "first_freq";
	case VEX_BIGRAM_BOTHFREQ: return "both_freq";
	default: return "none";
	}
}

// Both lists go to lower case, so Title in one and title in the other are found to be the same
// field.
static void ReadFieldList ( const CVexConfigSection & hIndex, const char * sKey, vex::Vector_T<CVexString> & dFields )
{
	CVexString sFields ( hIndex.GetStr ( sKey ) );
	sFields.ToLower ();
	vexSplit ( dFields, sFields.cstr () );
}

static bool ConfSubstrings ( const CVexConfigSection & hIndex, CVexIndexSettings & tSettings, CVexString & sError )
{
	ReadFieldList ( hIndex, "prefix_fields", tSettings.m_dPrefixFields );
	ReadFieldList ( hIndex, "infix_fields", tSettings.m_dInfixFields );
	// A list whose length is 0 is dropped before the tests below, so it can not clash with the
	// other one: min_prefix_len=0 with title in both lists gives a warning, not an error.
	if ( !tSettings.m_iMinPrefixLen && !tSettings.m_dPrefixFields.IsEmpty () )
	{
		vexWarn ( "min_prefix_len=0, prefix_fields ignored" );
		tSettings.m_dPrefixFields.Reset ();
	}
	if ( !tSettings.m_iMinInfixLen && !tSettings.m_dInfixFields.IsEmpty () )
	{
		vexWarn ( "min_infix_len=0, infix_fields ignored" );
		tSettings.m_dInfixFields.Reset ();
	}
	// An empty list means all fields, which would take in those of the other list, so with both
	// lengths set both lists have to name their fields. min_prefix_len=3 and min_infix_len=2 with
	// infix_fields=title alone fail.
	if ( tSettings.m_iMinPrefixLen > 0 && tSettings.m_iMinInfixLen > 0 &&
		 ( tSettings.m_dPrefixFields.IsEmpty () || tSettings.m_dInfixFields.IsEmpty () ) )
		return vexFail ( sError, "prefixes and infixes can not both be enabled on all fields" );

	tSettings.m_dPrefixFields.Uniq ();
	tSettings.m_dInfixFields.Uniq ();
	for ( const CVexString & sField : tSettings.m_dPrefixFields )
		if ( tSettings.m_dInfixFields.Contains ( sField ) )
			return vexFail ( sError, "field '%s' marked both as prefix and infix", sField.scstr () );

	// 0 is no limit. A limit equal to the shortest substring passes; 4 against min_infix_len=5
	// fails.
	int iMax = tSettings.m_iMaxSubstringLen;
	if ( iMax && iMax < tSettings.m_iMinInfixLen )
		return vexFail ( sError, "max_substring_len=%d is less than min_infix_len=%d", iMax, tSettings.m_iMinInfixLen );
	if ( iMax && iMax < tSettings.m_iMinPrefixLen )
		return vexFail (
			sError, "max_substring_len=%d is less than min_prefix_len=%d", iMax, tSettings.m_iMinPrefixLen );

	// A missing dict counts as keywords here, so max_substring_len=8 without a dict key fails at
	// the end.
	CVexString sDict ( hIndex.GetStr ( "dict", "keywords" ) );
	if ( sDict != "keywords" )
		vexWarning ( "dict=crc deprecated, use dict=keywords instead" );
	if ( CVexString ( hIndex.GetStr ( "type" ) ) == "rt" &&
		 ( tSettings.m_iMinPrefixLen > 0 || tSettings.m_iMinInfixLen > 0 ) && sDict != "keywords" )
		return vexFail ( sError, "RT indexes support prefixes and infixes with only dict=keywords" );
	if ( sDict == "keywords" && iMax > 0 )
		return vexFail ( sError, "max_substring_len can not be used with dict=keywords" );
	return true;
}

// Unknown values keep the default with a warning. The one failure depends on m_bIndexFieldLengths,
// which the caller has to set before.
static bool ConfStorage ( const CVexConfigSection & hIndex, CVexIndexSettings & tSettings, CVexString & sError )
{
	tSettings.m_eDocinfo = VEX_DOCINFO_EXTERN;
	if ( hIndex.Exists ( "docinfo" ) )
	{
		CVexString sDocinfo ( hIndex.GetStr ( "docinfo" ) );
		if ( sDocinfo == "none" )
			tSettings.m_eDocinfo = VEX_DOCINFO_NONE;
		else if ( sDocinfo == "inline" )
			tSettings.m_eDocinfo = VEX_DOCINFO_INLINE;
		else if ( sDocinfo != "extern" )
			vexWarn ( "unknown docinfo=%s, defaulting to extern", sDocinfo.scstr () );
	}
	if ( tSettings.m_eDocinfo == VEX_DOCINFO_INLINE )
	{
		vexWarn ( "docinfo=inline is deprecated, use ondisk_attrs=1 instead" );
		if ( tSettings.m_bIndexFieldLengths )
			return vexFail ( sError, "index_field_lengths must be disabled for docinfo=inline" );
	}

	tSettings.m_eHitFormat = VEX_HIT_FORMAT_INLINE;
	if ( hIndex.Exists ( "hit_format" ) )
	{
		CVexString sFormat ( hIndex.GetStr ( "hit_format" ) );
		if ( sFormat == "plain" )
			tSettings.m_eHitFormat = VEX_HIT_FORMAT_PLAIN;
		else if ( sFormat != "inline" )
			vexWarn ( "unknown hit_format=%s, defaulting to inline", sFormat.scstr () );
	}

	if ( hIndex.Exists ( "hitless_words" ) )
	{
		CVexString sHitless ( hIndex.GetStr ( "hitless_words" ) );
		// Whatever is not exactly "all" is taken for names of files and kept as written. Without
		// the key both fields stay as they came in.
		tSettings.m_eHitless = sHitless == "all" ? VEX_HITLESS_ALL : VEX_HITLESS_SOME;
		if ( tSettings.m_eHitless == VEX_HITLESS_SOME )
			tSettings.m_sHitlessFiles = sHitless;
	}
	return true;
}

static bool ConfBigrams ( const CVexConfigSection & hIndex, CVexIndexSettings & tSettings, CVexString & sError )
{
	tSettings.m_eBigramIndex = VEX_BIGRAM_NONE;
	CVexString sMode ( hIndex.GetStr ( "bigram_index", "none" ) );
	if ( hIndex.Exists ( "bigram_index" ) )
	{
		CVexString sLower = sMode;
		sLower.ToLower ();
		// "none" is not among the modes tried, so writing it out is refused like an unknown name;
		// leaving the key out is what gives no bigrams.
		for ( EVexBigram eMode : { VEX_BIGRAM_ALL, VEX_BIGRAM_FIRSTFREQ, VEX_BIGRAM_BOTHFREQ } )
			if ( sLower == vexBigramName ( eMode ) )
				tSettings.m_eBigramIndex = eMode;
		if ( tSettings.m_eBigramIndex == VEX_BIGRAM_NONE )
			return vexFail (
				sError, "unknown bigram_index=%s (must be all, first_freq, or both_freq)", sLower.scstr () );
	}

	tSettings.m_sBigramFreqWords = hIndex.GetStr ( "bigram_freq_words" );
	tSettings.m_sBigramFreqWords.Trim ();
	bool bNeedsWords =
		tSettings.m_eBigramIndex == VEX_BIGRAM_FIRSTFREQ || tSettings.m_eBigramIndex == VEX_BIGRAM_BOTHFREQ;
	// Equal means a mismatch: first_freq needs words and has none, or all needs none and has some.
	if ( bNeedsWords == tSettings.m_sBigramFreqWords.IsEmpty () )
		return vexFail (
			sError, "bigram_index=%s, bigram_freq_words must%s be empty", sMode.scstr (), bNeedsWords ? " not" : "" );
	return true;
}

/// In lower case: later stages compare the names exactly.
static CVexString GetMorphology ( const CVexConfigSection & hIndex )
{
	CVexString sMorphology ( hIndex.GetStr ( "morphology" ) );
	sMorphology.ToLower ();
	return sMorphology;
}

static void ConfMorphology ( const CVexConfigSection & hIndex, CVexIndexSettings & tSettings )
{
	const CVexString sMorphology = GetMorphology ( hIndex );
	tSettings.m_uLemmatizeAllMask = vexParseMorphAot ( sMorphology.cstr () );

	vex::Vector_T<CVexString> dMorphs;
	vexSplit ( dMorphs, sMorphology.cstr () );
	// When both names are given rlp_chinese wins, as it is set last.
	bool bBatched = dMorphs.Contains ( "rlp_chinese_batched" );
	tSettings.m_eRlpMode = bBatched ? VEX_RLP_CHINESE_BATCHED : VEX_RLP_NONE;
	if ( dMorphs.Contains ( "rlp_chinese" ) )
	{
		if ( bBatched )
			vexWarn ( "both rlp_chinese and rlp_chinese_batched options specified; switching to "
					  "rlp_chinese" );
		tSettings.m_eRlpMode = VEX_RLP_CHINESE;
	}
}

// An infix length of 1 with no prefix length ends as 2 and 1. This belongs after vexConfIndex,
// which reads both lengths anew. Its check of substrings would also take the prefix length set
// here for prefixes on all fields, and refuse an index with infixes only.
void vexSettleSubstrings ( CVexIndexSettings & tSettings )
{
	if ( tSettings.m_iMinInfixLen == 1 )
	{
		vexWarning ( "min_infix_len must be greater than 1, changed to 2" );
		tSettings.m_iMinInfixLen = 2;
	}
	if ( !tSettings.m_iMinPrefixLen && tSettings.m_iMinInfixLen > 0 )
		tSettings.m_iMinPrefixLen = 1;
}

bool vexConfIndex ( const CVexConfigSection & hIndex, CVexIndexSettings & tSettings, CVexString & sError )
{
	// Negative lengths become 0, which turns them off. The numbers come first, as ConfSubstrings
	// and ConfStorage look at them.
	tSettings.m_iMinPrefixLen = std::max ( hIndex.GetInt ( "min_prefix_len" ), 0 );
	tSettings.m_iMinInfixLen = std::max ( hIndex.GetInt ( "min_infix_len" ), 0 );
	tSettings.m_iMaxSubstringLen = std::max ( hIndex.GetInt ( "max_substring_len" ), 0 );
	// May be -1, unlike the lengths above: -5 becomes -1.
	tSettings.m_iPhraseBoundaryStep = std::max ( hIndex.GetInt ( "phrase_boundary_step" ), -1 );
	tSettings.m_bIndexExactWords = hIndex.GetInt ( "index_exact_words" ) != 0;
	// The comparisons leave 0 or 1, so overshort_step=5 counts as 1.
	tSettings.m_iOvershortStep = hIndex.GetInt ( "overshort_step", 1 ) > 0;
	tSettings.m_iStopwordStep = hIndex.GetInt ( "stopword_step", 1 ) > 0;
	tSettings.m_iEmbeddedLimit = hIndex.GetSize ( "embedded_limit", 16384 );
	tSettings.m_bIndexFieldLengths = hIndex.GetInt ( "index_field_lengths" ) != 0;
	tSettings.m_sIndexTokenFilter = hIndex.GetStr ( "index_token_filter" );

	if ( !ConfSubstrings ( hIndex, tSettings, sError ) )
		return false;

	// Without html_strip the other two keys are not read, and all three fields keep what they
	// held.
	if ( hIndex.Exists ( "html_strip" ) )
	{
		tSettings.m_bHtmlStrip = hIndex.GetInt ( "html_strip" ) != 0;
		tSettings.m_sHtmlIndexAttrs = hIndex.GetStr ( "html_index_attrs" );
		tSettings.m_sHtmlRemoveElements = hIndex.GetStr ( "html_remove_elements" );
	}
	if ( !ConfStorage ( hIndex, tSettings, sError ) )
		return false;
	tSettings.m_bIndexSp = hIndex.GetInt ( "index_sp" ) != 0;
	tSettings.m_sIndexZones = hIndex.GetStr ( "index_zones" );
	if ( !ConfBigrams ( hIndex, tSettings, sError ) )
		return false;
	ConfMorphology ( hIndex, tSettings );
	tSettings.m_sRlpContext = hIndex.GetStr ( "rlp_context" );
	CVexString sWarning;
	if ( !vexRLPCheckConfig ( tSettings, sWarning ) )
		vexWarn ( "%s", sWarning.scstr () );
	return true;
}

void vexConfTokenizer ( const CVexConfigSection & hIndex, CVexTokenizerSettings & tSettings )
{
	tSettings.m_iNgramLen = std::max ( hIndex.GetInt ( "ngram_len" ), 0 );
	if ( hIndex.Exists ( "ngram_chars" ) )
	{
		// With ngram_len=1 the characters select the type for n-grams; with 0 the type stays as it
		// was.
		if ( tSettings.m_iNgramLen )
			tSettings.m_iType = VEX_TOKENIZER_NGRAM;
		else
			vexWarning ( "ngram_chars specified, but ngram_len=0; IGNORED" );
	}
	tSettings.m_sCharsetTable = hIndex.GetStr ( "charset_table" );
	for ( const CVexRemapRange & tLetter : vexFindMisfolded ( tSettings.m_sCharsetTable.scstr () ) )
		vexWarning ( "charset_table: U+%x becomes U+%x by an overlapping range; regexp_filter can change it",
			(unsigned)tLetter.m_iStart, (unsigned)tLetter.m_iRemapStart );
	tSettings.m_iMinWordLen = std::max ( hIndex.GetInt ( "min_word_len", 1 ), 1 );
	tSettings.m_sNgramChars = hIndex.GetStr ( "ngram_chars" );
	tSettings.m_sExceptions = hIndex.GetStr ( "exceptions" );
	tSettings.m_sIgnoreChars = hIndex.GetStr ( "ignore_chars" );
	tSettings.m_sBlendChars = hIndex.GetStr ( "blend_chars" );
	tSettings.m_sBlendMode = hIndex.GetStr ( "blend_mode" );
	// Read for a negative step too; only a step of 0 leaves the field alone.
	if ( hIndex.GetInt ( "phrase_boundary_step" ) )
		tSettings.m_sPhraseBoundary = hIndex.GetStr ( "phrase_boundary" );
}

/// Appends the files that a pattern names, sorted.
static void ExpandWordforms ( const char * sPattern, vex::Vector_T<CVexString> & dFiles )
{
	glob_t tGlob;
	vex::Vector_T<CVexString> dFound;
	// glob() returns 0 on success; no match is an error code and ends in the warning below.
	// GLOB_MARK puts a slash behind directories, by which they are left out.
	if ( !glob ( sPattern, GLOB_MARK | GLOB_NOSORT, nullptr, &tGlob ) )
		for ( size_t i = 0; i < tGlob.gl_pathc; i++ )
		{
			CVexString sPath ( tGlob.gl_pathv[i] );
			if ( !sPath.IsEmpty () && !sPath.Ends ( "/" ) )
				dFound.Add ( std::move ( sPath ) );
		}
	globfree ( &tGlob );
	if ( dFound.IsEmpty () )
		vexWarning ( "wordforms file '%s' not found", sPattern );
	// Each pattern's files are sorted by themselves, so the order of the patterns stays: b*.txt
	// before a*.txt gives the files with b first.
	dFound.Uniq ();
	dFiles.Append ( dFound );
}

void vexConfDictionary ( const CVexConfigSection & hIndex, CVexDictSettings & tSettings )
{
	tSettings.m_sMorphology = GetMorphology ( hIndex );
	tSettings.m_sMorphologySkipFields = hIndex.GetStr ( "morphology_skip_fields" );
	tSettings.m_sStopwords = hIndex.GetStr ( "stopwords" );
	tSettings.m_iMinStemmingLen = hIndex.GetInt ( "min_stemming_len", 1 );
	tSettings.m_bStopwordsUnstemmed = hIndex.GetInt ( "stopwords_unstemmed" ) != 0;
	// The key may occur more than once; its values hang together by m_pNext, and empty ones are
	// skipped.
	for ( const CVexVariant * pValue = hIndex ( "wordforms" ); pValue; pValue = pValue->m_pNext.get () )
		if ( !pValue->m_sValue.IsEmpty () )
			ExpandWordforms ( pValue->m_sValue.cstr (), tSettings.m_dWordforms );

	if ( !hIndex.Exists ( "dict" ) )
		return;
	CVexString sDict ( hIndex.GetStr ( "dict" ) );
	// Only crc turns the flag off. An unknown name counts as keywords and gives a warning.
	tSettings.m_bKeywordsDict = sDict != "crc";
	if ( !tSettings.m_bKeywordsDict )
		vexWarning ( "dict=crc deprecated, use dict=keywords instead" );
	else if ( sDict != "keywords" )
		vexWarn ( "unknown dict=%s, defaulting to keywords", sDict.scstr () );
}

// False means that there are no expressions, not that something failed. The old list is dropped
// first, so a second call does not add to it.
bool vexConfFieldFilter ( const CVexConfigSection & hIndex, CVexFieldFilterSettings & tSettings, CVexString & )
{
	tSettings.m_dRegexps.Reset ();
	for ( const CVexVariant * pValue = hIndex ( "regexp_filter" ); pValue; pValue = pValue->m_pNext.get () )
		tSettings.m_dRegexps.Add ( pValue->m_sValue );
	return !tSettings.m_dRegexps.IsEmpty ();
}
