// Parts of an index as text, for people who look into one.

#include "plainindex/plain_index.h"

#include "base/log.h"
#include "base/reader.h"
#include "base/saved_file.h"
#include "base/utf8_text.h"
#include "plainindex/disk_posting_reader.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <cstdlib>
#include <cstring>

namespace
{
/// Writes "key = value" lines, leaving out what has its default.
class ConfigDump_c
{
public:
	// The file stays with the caller and is not closed here.
	explicit ConfigDump_c ( FILE * fp ) : m_fp ( fp ) {}

	// An empty text counts as the default and leaves no line.
	void Text ( const char * sKey, const CVexString & sValue )
	{
		if ( !sValue.IsEmpty () )
			fprintf ( m_fp, "\t%s = %s\n", sKey, sValue.cstr () );
	}
	// Flags come in as 0 or 1. A setting that is 1 by default must pass that: then 0 is written
	// and 1 is left out, where the usual default would do the opposite.
	void Number ( const char * sKey, int iValue, int iDefault = 0 )
	{
		if ( iValue != iDefault )
			fprintf ( m_fp, "\t%s = %d\n", sKey, iValue );
	}

private:
	FILE * m_fp;
};
} // namespace

// Writes the source section and opens the index section, so it must come before the functions that
// add index settings. The query names the fields first and then the attributes.
static void DumpSource ( FILE * fp, const CVexSchema & tSchema )
{
	fprintf ( fp, "\nsource $dump\n{\n\tsql_query = SELECT id \\\n" );
	for ( const CVexColumnInfo & tField : tSchema.GetFields () )
		fprintf ( fp, "\t, %s \\\n", tField.m_sName.cstr () );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		fprintf ( fp, "\t, %s \\\n", tSchema.GetAttr ( i ).m_sName.cstr () );
	fprintf ( fp, "\tFROM documents\n" );
	if ( tSchema.GetAttrsCount () )
		fprintf ( fp, "\n" );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		const char * sName = tAttr.m_sName.cstr ();
		// An integer of 32 bits at bit offset 64 fills a word and gets a plain line. One of 8 bits
		// is written as name:8, and it is tested before the general case, which would lose the
		// width.
		const bool bWholeWord = tAttr.m_tLocator.m_iBitCount == 32 && tAttr.m_tLocator.m_iBitOffset % 32 == 0;
		if ( vexIsMvaAttr ( tAttr.m_eAttrType ) )
			fprintf ( fp, "\tsql_attr_multi = %s %s from field\n",
				tAttr.m_eAttrType == VEX_ATTR_INT64SET ? "bigint" : "uint", sName );
		else if ( tAttr.m_eAttrType == VEX_ATTR_INTEGER && !bWholeWord )
			fprintf ( fp, "\tsql_attr_uint = %s:%d\n", sName, tAttr.m_tLocator.m_iBitCount );
		else if ( tAttr.m_eAttrType != VEX_ATTR_TOKENCOUNT )
			fprintf ( fp, "\t%s = %s\n", vexTypeDirective ( tAttr.m_eAttrType ), sName );
	}
	// The brace stays open for the settings that follow; DebugDumpHeader closes it.
	fprintf ( fp, "}\n\nindex $dump\n{\n\tsource = $dump\n\tpath = $dump\n" );
}

static void DumpIndexConfig ( FILE * fp, const CVexIndexSettings & tSettings )
{
	ConfigDump_c tDump ( fp );
	// Other kinds of docinfo leave no line.
	if ( tSettings.m_eDocinfo == VEX_DOCINFO_INLINE )
		fprintf ( fp, "\tdocinfo = inline\n" );
	tDump.Number ( "min_prefix_len", tSettings.m_iMinPrefixLen );
	tDump.Number ( "min_infix_len", tSettings.m_iMinInfixLen );
	tDump.Number ( "max_substring_len", tSettings.m_iMaxSubstringLen );
	tDump.Number ( "index_exact_words", tSettings.m_bIndexExactWords );
	tDump.Number ( "html_strip", tSettings.m_bHtmlStrip );
	tDump.Text ( "html_index_attrs", tSettings.m_sHtmlIndexAttrs );
	tDump.Text ( "html_remove_elements", tSettings.m_sHtmlRemoveElements );
	tDump.Text ( "index_zones", tSettings.m_sIndexZones );
	tDump.Number ( "index_field_lengths", tSettings.m_bIndexFieldLengths );
	tDump.Number ( "index_sp", tSettings.m_bIndexSp );
	tDump.Number ( "phrase_boundary_step", tSettings.m_iPhraseBoundaryStep );
	tDump.Number ( "stopword_step", tSettings.m_iStopwordStep, 1 );
	tDump.Number ( "overshort_step", tSettings.m_iOvershortStep, 1 );
	// Text writes any name that is not empty, so the unset value has to be held back here.
	if ( tSettings.m_eBigramIndex )
		tDump.Text ( "bigram_index", vexBigramName ( tSettings.m_eBigramIndex ) );
	tDump.Text ( "bigram_freq_words", tSettings.m_sBigramFreqWords );
	tDump.Text ( "rlp_context", tSettings.m_sRlpContext );
	tDump.Text ( "index_token_filter", tSettings.m_sIndexTokenFilter );
}

// Adds lines to the index section that DumpSource has opened, as DumpDictConfig does after it.
static void DumpTokenizerConfig ( FILE * fp, const CVexTokenizerSettings & tSettings )
{
	ConfigDump_c tDump ( fp );
	const bool bUtf8 = tSettings.m_iType == VEX_TOKENIZER_UTF8 || tSettings.m_iType == VEX_TOKENIZER_NGRAM;
	tDump.Text ( "charset_type", bUtf8 ? "utf-8" : "unknown tokenizer (deprecated sbcs?)" );
	tDump.Text ( "charset_table", tSettings.m_sCharsetTable );
	// Both 0 and 1 leave no line, which the single default of Number could not express; 3 gives
	// min_word_len = 3.
	if ( tSettings.m_iMinWordLen > 1 )
		tDump.Number ( "min_word_len", tSettings.m_iMinWordLen );
	// The length and the characters are written together or not at all.
	if ( tSettings.m_iNgramLen && !tSettings.m_sNgramChars.IsEmpty () )
		fprintf ( fp, "\tngram_len = %d\nngram_chars = %s\n", tSettings.m_iNgramLen, tSettings.m_sNgramChars.cstr () );
	tDump.Text ( "exceptions", tSettings.m_sExceptions );
	tDump.Text ( "phrase_boundary", tSettings.m_sPhraseBoundary );
	tDump.Text ( "ignore_chars", tSettings.m_sIgnoreChars );
	tDump.Text ( "blend_chars", tSettings.m_sBlendChars );
	tDump.Text ( "blend_mode", tSettings.m_sBlendMode );
}

static void DumpDictConfig ( FILE * fp, const CVexDictSettings & tSettings )
{
	ConfigDump_c tDump ( fp );
	if ( tSettings.m_bKeywordsDict )
		fprintf ( fp, "\tdict = keywords\n" );
	tDump.Text ( "morphology", tSettings.m_sMorphology );
	tDump.Text ( "stopwords", tSettings.m_sStopwords );
	// All files share one line, and each name brings its own leading space: wordforms = a.txt
	// b.txt.
	if ( !tSettings.m_dWordforms.IsEmpty () )
	{
		fprintf ( fp, "\twordforms =" );
		for ( const CVexString & sFile : tSettings.m_dWordforms )
			fprintf ( fp, " %s", sFile.cstr () );
		fprintf ( fp, "\n" );
	}
	// As with the word length, 0 and 1 both leave no line.
	if ( tSettings.m_iMinStemmingLen > 1 )
		tDump.Number ( "min_stemming_len", tSettings.m_iMinStemmingLen );
	tDump.Number ( "stopwords_unstemmed", tSettings.m_bStopwordsUnstemmed );
}

// Numbers fields and attributes from zero, each in schema order, the same numbers by which
// GetField and GetAttr find them.
static void ListSchema ( FILE * fp, const CVexSchema & tSchema )
{
	fprintf ( fp, "fields: %d\n", tSchema.GetFieldsCount () );
	for ( int i = 0; i < tSchema.GetFieldsCount (); i++ )
		fprintf ( fp, "  field %d: %s\n", i, tSchema.GetField ( i ).m_sName.cstr () );
	fprintf ( fp, "attrs: %d\n", tSchema.GetAttrsCount () );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		fprintf ( fp, "  attr %d: %s, %s", i, tAttr.m_sName.cstr (), vexTypeName ( tAttr.m_eAttrType ) );
		// The width is shown for integers that are narrower or wider than a word. The offset
		// counts bits from the first word behind the id: offset 70 is bit 6 of word 2.
		if ( tAttr.m_eAttrType == VEX_ATTR_INTEGER && tAttr.m_tLocator.m_iBitCount != 32 )
			fprintf ( fp, ", bits %d", tAttr.m_tLocator.m_iBitCount );
		fprintf ( fp, ", bitoff %d\n", tAttr.m_tLocator.m_iBitOffset );
	}
}

// Unlike the configuration form, this writes the defaults too, so the listings of two indexes have
// the same lines in the same order and can be compared. Flags appear as 0 or 1.
static void ListIndexSettings ( FILE * fp, const CVexIndexSettings & tSettings )
{
	fprintf ( fp, "min-prefix-len: %d\n", tSettings.m_iMinPrefixLen );
	fprintf ( fp, "min-infix-len: %d\n", tSettings.m_iMinInfixLen );
	fprintf ( fp, "max-substring-len: %d\n", tSettings.m_iMaxSubstringLen );
	fprintf ( fp, "exact-words: %d\n", tSettings.m_bIndexExactWords );
	fprintf ( fp, "html-strip: %d\n", tSettings.m_bHtmlStrip );
	fprintf ( fp, "html-index-attrs: %s\n", tSettings.m_sHtmlIndexAttrs.scstr () );
	fprintf ( fp, "html-remove-elements: %s\n", tSettings.m_sHtmlRemoveElements.scstr () );
	fprintf ( fp, "index-zones: %s\n", tSettings.m_sIndexZones.scstr () );
	fprintf ( fp, "index-field-lengths: %d\n", tSettings.m_bIndexFieldLengths );
	fprintf ( fp, "index-sp: %d\n", tSettings.m_bIndexSp );
	fprintf ( fp, "phrase-boundary-step: %d\n", tSettings.m_iPhraseBoundaryStep );
	fprintf ( fp, "stopword-step: %d\n", tSettings.m_iStopwordStep );
	fprintf ( fp, "overshort-step: %d\n", tSettings.m_iOvershortStep );
	fprintf ( fp, "bigram-index: %s\n", vexBigramName ( tSettings.m_eBigramIndex ) );
	fprintf ( fp, "bigram-freq-words: %s\n", tSettings.m_sBigramFreqWords.scstr () );
	fprintf ( fp, "rlp-context: %s\n", tSettings.m_sRlpContext.scstr () );
	fprintf ( fp, "index-token-filter: %s\n", tSettings.m_sIndexTokenFilter.scstr () );
}

// Gives the tokenizer's type as its bare number, where the configuration form turns it into a
// charset name.
static void ListTokenizer ( FILE * fp, const CVexTokenizerSettings & tSettings, const CVexEmbeddedFiles & tEmbedded )
{
	fprintf ( fp, "tokenizer-type: %d\n", tSettings.m_iType );
	fprintf ( fp, "tokenizer-case-folding: %s\n", tSettings.m_sCharsetTable.scstr () );
	fprintf ( fp, "tokenizer-min-word-len: %d\n", tSettings.m_iMinWordLen );
	fprintf ( fp, "tokenizer-ngram-chars: %s\n", tSettings.m_sNgramChars.scstr () );
	fprintf ( fp, "tokenizer-ngram-len: %d\n", tSettings.m_iNgramLen );
	fprintf ( fp, "tokenizer-exceptions: %s\n", tSettings.m_sExceptions.scstr () );
	fprintf ( fp, "tokenizer-phrase-boundary: %s\n", tSettings.m_sPhraseBoundary.scstr () );
	fprintf ( fp, "tokenizer-ignore-chars: %s\n", tSettings.m_sIgnoreChars.scstr () );
	fprintf ( fp, "tokenizer-blend-chars: %s\n", tSettings.m_sBlendChars.scstr () );
	fprintf ( fp, "tokenizer-blend-mode: %s\n", tSettings.m_sBlendMode.scstr () );
	fprintf ( fp, "dictionary-embedded-exceptions: %d\n", tEmbedded.m_bEmbeddedSynonyms );
	// What the structure calls synonyms are the exceptions of the tokenizer. Their texts are
	// listed if the header holds them; otherwise the flag above is all that is shown.
	if ( tEmbedded.m_bEmbeddedSynonyms )
		for ( int i = 0; i < tEmbedded.m_dSynonyms.GetLength (); i++ )
			fprintf ( fp, "\tdictionary-embedded-exception [%d]: %s\n", i, tEmbedded.m_dSynonyms[i].scstr () );
}

// Takes the names of files from the settings and the contents stored in the header from the
// embedded part, so both must come from the same load.
static void ListDictionary ( FILE * fp, const CVexDictSettings & tSettings, const CVexEmbeddedFiles & tEmbedded )
{
	fprintf ( fp, "dict: %s\n", tSettings.m_bKeywordsDict ? "keywords" : "crc" );
	fprintf ( fp, "dictionary-morphology: %s\n", tSettings.m_sMorphology.scstr () );
	fprintf ( fp, "dictionary-stopwords-file: %s\n", tSettings.m_sStopwords.scstr () );
	fprintf ( fp, "dictionary-embedded-stopwords: %d\n", tEmbedded.m_bEmbeddedStopwords );
	// Embedded stopwords are printed as numbers, not as text, unlike the embedded wordforms below.
	if ( tEmbedded.m_bEmbeddedStopwords )
		for ( int i = 0; i < tEmbedded.m_dStopwords.GetLength (); i++ )
			fprintf ( fp, "\tdictionary-embedded-stopword [%d]: %lu\n", i, tEmbedded.m_dStopwords[i] );
	// The file names are listed whether or not the wordforms are embedded.
	for ( int i = 0; i < tSettings.m_dWordforms.GetLength (); i++ )
		fprintf ( fp, "dictionary-wordform-file [%d]: %s\n", i, tSettings.m_dWordforms[i].scstr () );
	fprintf ( fp, "dictionary-embedded-wordforms: %d\n", tEmbedded.m_bEmbeddedWordforms );
	if ( tEmbedded.m_bEmbeddedWordforms )
		for ( int i = 0; i < tEmbedded.m_dWordforms.GetLength (); i++ )
			fprintf ( fp, "\tdictionary-embedded-wordform [%d]: %s\n", i, tEmbedded.m_dWordforms[i].scstr () );
	fprintf ( fp, "min-stemming-len: %d\n", tSettings.m_iMinStemmingLen );
	fprintf ( fp, "stopwords-unstemmed: %d\n", tSettings.m_bStopwordsUnstemmed );
}

// Loads the header into this index object and prints from its members, so the object's schema and
// settings are those of the named header afterwards. The result is either a configuration or a
// plain listing.
void CVexIndex_VLN::DebugDumpHeader ( FILE * fp, const char * sHeaderName, bool bConfig )
{
	CVexEmbeddedFiles tEmbedded;
	CVexString sWarning;
	CVexAutoreader tReader;
	// The header is loaded just if the file could be opened. The code below, here and in the other
	// dumps, counts on vexDie not returning.
	if ( !tReader.Open ( sHeaderName, m_sLastError ) || !LoadHeader ( tReader, false, tEmbedded, sWarning ) )
		vexDie ( "failed to load header: %s", m_sLastError.cstr () );
	if ( !sWarning.IsEmpty () )
		fprintf ( fp, "WARNING: %s\n", sWarning.cstr () );

	CVexFieldFilterSettings tFilterSettings;
	// Without filters the list of expressions stays empty and neither form writes a line for them.
	GetFieldFilterSettings ( tFilterSettings );
	if ( bConfig )
	{
		// Comes first because it opens the index section into which the following calls write.
		DumpSource ( fp, m_tSchema );
		DumpIndexConfig ( fp, m_tSettings );
		for ( const CVexString & sRegexp : tFilterSettings.m_dRegexps )
			fprintf ( fp, "\tregexp_filter = %s\n", sRegexp.cstr () );
		// An index may have no tokenizer or dictionary after loading, and then their settings are
		// left out.
		if ( m_pTokenizer )
			DumpTokenizerConfig ( fp, m_pTokenizer->GetSettings () );
		if ( m_pDict )
			DumpDictConfig ( fp, m_pDict->GetSettings () );
		fprintf ( fp, "}\n" );
		return;
	}

	// The value of the setting is the index here, so the names must keep the order of its values.
	static const char * const dDocinfos[] = { "none", "inline", "extern" };
	fprintf ( fp, "version: %d\nidbits: 64\n", int ( m_uVersion ) );
	// The cast turns a negative value into a very large one, so a single comparison sends it to
	// the unknown branch as well. With three names, 3 is the first value that goes there.
	if ( unsigned ( m_tSettings.m_eDocinfo ) < std::size ( dDocinfos ) )
		fprintf ( fp, "docinfo: %s\n", dDocinfos[m_tSettings.m_eDocinfo] );
	else
		fprintf ( fp, "docinfo: unknown (value=%d)\n", m_tSettings.m_eDocinfo );
	ListSchema ( fp, m_tSchema );
	fprintf ( fp, "total-documents: %li\ntotal-bytes: %li\ntotal-duplicates: %d\n", m_tStats.m_iTotalDocuments,
		m_tStats.m_iTotalBytes, m_iTotalDups );
	ListIndexSettings ( fp, m_tSettings );
	for ( const CVexString & sRegexp : tFilterSettings.m_dRegexps )
		fprintf ( fp, "regexp-filter: %s\n", sRegexp.cstr () );
	if ( m_pTokenizer )
		ListTokenizer ( fp, m_pTokenizer->GetSettings (), tEmbedded );
	if ( m_pDict )
		ListDictionary ( fp, m_pDict->GetSettings (), tEmbedded );
	fprintf ( fp, "killlist-size: %u\nmin-max-index: %li\n", 0u, m_iMinMaxIndex );
}

// Prints the id of each row and then those of the minimum and maximum rows, which lie behind the
// documents in the same array and have the same stride.
void CVexIndex_VLN::DebugDumpDocids ( FILE * fp )
{
	if ( m_tSettings.m_eDocinfo != VEX_DOCINFO_EXTERN )
		vexDie ( "docids dump only supported for docinfo=extern" );
	const int64_t iStride = m_tSchema.GetStride ();
	// Indexes up to version 19 are taken to have no such rows. Later ones have a pair for each
	// block and one more: 3 blocks give 8 rows.
	const int64_t iMinMaxRows = m_uVersion > 19 ? ( m_iMinMaxBlocks + 1 ) * 2 : 0;
	const int64_t iMinMaxWords = iMinMaxRows * iStride;
	// Worked out from the length of the loaded array. With 540 words, a stride of 5 and 8 minimum
	// and maximum rows, (540 - 40) / 5 gives 100 documents.
	const int64_t iRows = ( m_tAttr.GetLength () - iMinMaxWords ) / iStride;
	constexpr int64_t WORD = sizeof ( uint32_t );
	// The first number uses the row count kept by the index, while the row count printed next
	// comes from the array, so a difference between the two can be seen.
	fprintf ( fp, "docinfo-bytes: docinfo=%li, min-max=%li, total=%lu\n", m_tRows.GetRows () * iStride * WORD,
		iMinMaxWords * WORD, uint64_t ( m_tAttr.GetLengthBytes () ) );
	fprintf ( fp, "docinfo-stride: %d\ndocinfo-rows: %li\n", int ( iStride * WORD ), iRows );
	// The sizes above are still printed for an empty array, but there are no ids to read.
	if ( m_tAttr.IsEmpty () )
		return;
	for ( int64_t i = 0; i < iRows; i++ )
		fprintf ( fp, "%li. id=%lu\n", i + 1, vexRowDocid ( m_tAttr.Begin () + i * iStride ) );
	fprintf ( fp, "--- min-max=%li ---\n", iMinMaxWords );
	// Goes on where the document rows end: with 100 documents, the first of these is row 100.
	for ( int64_t i = 0; i < iMinMaxRows; i++ )
		fprintf ( fp, "id=%lu\n", vexRowDocid ( m_tAttr.Begin () + ( iRows + i ) * iStride ) );
}

// Writes one line for each keyword, in the order of the dictionary's blocks.
void CVexIndex_VLN::DebugDumpDict ( FILE * fp )
{
	if ( !m_tWordlist.IsWordDict () )
		vexDie ( "DebugDumpDict() only supports dict=keywords for now" );
	fprintf ( fp, "keyword,docs,hits,offset\n" );
	for ( const CVexWordlistCheckpoint & tCheckpoint : m_tWordlist.GetCheckpoints () )
	{
		// Every checkpoint leads to one block, which is unpacked from its start. The reader has to
		// know whether the index has skiplists to unpack the entries.
		KeywordsBlockReader_c tBlock ( m_tWordlist.AcquireDict ( &tCheckpoint ), m_bHaveSkips );
		while ( tBlock.UnpackWord () )
			fprintf (
				fp, "%s,%d,%d,%li\n", tBlock.GetWord (), tBlock.m_iDocs, tBlock.m_iHits, tBlock.m_iDoclistOffset );
	}
}

// Prints the hits of one keyword, given as text or, if the flag is set, as a decimal word id. Both
// ways lead to a word id, and from there the list is read through the same setup.
void CVexIndex_VLN::DebugDumpHitlist ( FILE * fp, const char * sKeyword, bool bID )
{
	uint8_t sWord[VEX_WORD_BUFFER] = "";
	uint64_t uWordID;
	if ( bID )
	{
		// The conversion gives 0 when there are no digits, so 0 is refused as an id. Reading stops
		// at the first other character, so 12ab counts as 12.
		uWordID = strtoull ( sKeyword, nullptr, 10 );
		if ( !uWordID )
			vexDie ( "failed to convert keyword=%s to id (must be integer)", sKeyword );
		fprintf ( fp, "wordid=%lu\n", uWordID );
	}
	else
	{
		// The keyword goes through the tokenizer of the index, so it is looked up in the form that
		// the tokenizer gives it. If it splits into several tokens, the first one is used.
		m_pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sKeyword ), int ( strlen ( sKeyword ) ) );
		const uint8_t * sToken = m_pTokenizer->GetToken ();
		if ( !sToken )
			vexDie ( "keyword=%s, no token (too short?)", sKeyword );
		// Copied with its ending zero, because the word is needed again for the dictionary lookup
		// after the tokenizer's result has served.
		memcpy ( sWord, sToken, vexStrlen ( sToken ) + 1 );
		uWordID = m_pDict->GetWordID ( sWord );
		if ( !uWordID )
			vexDie ( "keyword=%s, tok=%s, no wordid (stopped?)", sKeyword, sWord );
		fprintf ( fp, "keyword=%s, tok=%s, wordid=%lu\n", sKeyword, sWord, uWordID );
	}

	// Declared before the setup and the reader that use them, so they are closed after those are
	// gone.
	CVexAutofile tDoclist, tHitlist;
	if ( tDoclist.Open ( GetIndexFileName ( "vxd" ), O_RDONLY, m_sLastError ) < 0 )
		vexDie ( "failed to open doclist: %s", m_sLastError.cstr () );
	// Before version 3 the hitlists lie in the same file as the doclists.
	if ( tHitlist.Open ( GetIndexFileName ( m_uVersion >= 3 ? "vxp" : "vxd" ), O_RDONLY, m_sLastError ) < 0 )
		vexDie ( "failed to open hitlist: %s", m_sLastError.cstr () );

	DiskIndexQwordSetup_c tSetup ( tDoclist, tHitlist, m_tWordlist, m_tSkiplists );
	tSetup.m_pDict = m_pDict;
	tSetup.m_pIndex = this;
	tSetup.m_eDocinfo = m_tSettings.m_eDocinfo;
	tSetup.m_uMinDocid = m_uMinDocid;
	tSetup.m_pMinRow = m_dMinRow.Begin ();
	// With inline docinfo the attributes stand in the doclist between the documents. A wrong
	// number here would make the decoder take attribute values for document data.
	tSetup.m_iInlineRowitems = m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE ? m_tSchema.GetRowSize () : 0;
	// The empty keyword serves just to get a reader of the right kind; the word itself is filled
	// in below, before the setup looks it up. The pointer owns the reader.
	std::unique_ptr<IVexQword> pQword ( tSetup.QwordSpawn ( XQKeyword_t () ) );
	pQword->m_uWordID = uWordID;
	pQword->m_sWord = sKeyword;
	pQword->m_sDictWord = reinterpret_cast<char *> ( sWord );
	if ( !tSetup.QwordSetup ( pQword.get () ) )
		vexDie ( "failed to setup keyword" );

	// GetNextDoc can write inline attributes here, so it has room for a whole row although the
	// dump does not use them.
	CVexFixedVector<uint32_t> dRow ( m_tSchema.GetRowSize () );
	while ( uint64_t uDocid = pQword->GetNextDoc ( dRow.Begin () ).m_uDocID )
	{
		// Needed before the first hit of each document, or the reader would go on from where the
		// last document left it.
		pQword->SeekHitlist ( pQword->m_iHitlistPos );
		int iHits = 0;
		// A word without a hitlist gives 0 at once and ends up in the line for no hits.
		while ( uint32_t uHit = pQword->m_bHasHitlist ? pQword->GetNextHit () : 0 )
		{
			fprintf ( fp, "doc=%lu, hit=0x%08x\n", uDocid, uHit );
			iHits++;
		}
		// A negative position marks a hit that is kept inline. The mask takes the top bit off, so
		// a position with just that bit and the value 5 is printed as 5.
		if ( !iHits )
			fprintf ( fp, "doc=%lu, NO HITS, inline=%d, off=%lu\n", uDocid, pQword->m_iHitlistPos < 0,
				uint64_t ( pQword->m_iHitlistPos ) & INT64_MAX );
	}
}
