/*
 * Turns index settings, tokenizer, dictionary, field filter and schema into consecutive header
 * fields and reads them back. Nothing in the stream marks where a field starts, so each writer and
 * its reader must agree on order and width, and one read too many or too few shifts all that
 * follows. Readers compare the version with the format that introduced a field; a skipped read
 * leaves the caller's value unless a fallback is assigned. Records of named files go through
 * ReadFileInfo, which looks at the disk only for contents that are not embedded. Lists go through
 * ReadList, which stops at the end of the data.
 */
#include "plainindex/settings_blocks.h"

#include "base/reader.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/tokenizer.h"

#include <cerrno>
#include <sys/stat.h>

/// A list whose length comes from the file: it ends where the data ends, so a damaged length costs no memory.
template <typename T, typename READ>
static void ReadList ( CVexReader & tReader, vex::Vector_T<T> & dList, READ fnRead )
{
	// Old items go first, which lets ReadSchema use one vector for the fields and then for the
	// attributes.
	dList.Reset ();
	// With a stored count of 1000000 and data for three items, the loop ends soon after the data
	// does. The check stands before an item, not after it, so an item that the end of the data
	// cuts short is still added.
	for ( uint32_t uLeft = tReader.GetDword (); uLeft && !tReader.IsEof () && !tReader.IsError (); uLeft-- )
		dList.Add ( fnRead () );
}

static void ReadStrings ( CVexReader & tReader, vex::Vector_T<CVexString> & dList )
{
	ReadList ( tReader, dList, [&] { return tReader.GetString (); } );
}

// The order and widths here are the format, and LoadIndexSettings reads the same sequence. A newer
// field may stand in the middle, as m_iMaxSubstringLen does, provided that the loader's version
// check stands at the same place.
void SaveIndexSettings ( CVexWriter & tWriter, const CVexIndexSettings & tSettings )
{
	tWriter.PutDword ( tSettings.m_iMinPrefixLen );
	tWriter.PutDword ( tSettings.m_iMinInfixLen );
	tWriter.PutDword ( tSettings.m_iMaxSubstringLen );
	tWriter.PutByte ( tSettings.m_bHtmlStrip );
	tWriter.PutString ( tSettings.m_sHtmlIndexAttrs );
	tWriter.PutString ( tSettings.m_sHtmlRemoveElements );
	tWriter.PutByte ( tSettings.m_bIndexExactWords );
	// These two enums take four bytes each, while the bigram and RLP modes below take one. The
	// loader reads the same widths.
	tWriter.PutDword ( tSettings.m_eHitless );
	tWriter.PutDword ( tSettings.m_eHitFormat );
	tWriter.PutByte ( tSettings.m_bIndexSp );
	tWriter.PutString ( tSettings.m_sIndexZones );
	tWriter.PutDword ( tSettings.m_iPhraseBoundaryStep );
	tWriter.PutDword ( tSettings.m_iStopwordStep );
	tWriter.PutDword ( tSettings.m_iOvershortStep );
	tWriter.PutDword ( tSettings.m_iEmbeddedLimit );
	tWriter.PutByte ( uint8_t ( tSettings.m_eBigramIndex ) );
	tWriter.PutString ( tSettings.m_sBigramFreqWords );
	tWriter.PutByte ( tSettings.m_bIndexFieldLengths );
	tWriter.PutByte ( uint8_t ( tSettings.m_eRlpMode ) );
	tWriter.PutString ( tSettings.m_sRlpContext );
	tWriter.PutString ( tSettings.m_sIndexTokenFilter );
}

/// Formats 6 and 7 know one length, and whether it is of prefixes or of infixes.
static void LoadOldSubstringSettings ( CVexIndexSettings & tSettings, CVexReader & tReader )
{
	// A byte of 1 and a length of 3 give prefixes of 3 and no infixes; a byte of 0 and the same
	// length give infixes of 3 and no prefixes. The other length is set to 0 rather than left as
	// it was.
	bool bPrefixes = tReader.GetByte () != 0;
	int iLength = int ( tReader.GetDword () );
	tSettings.m_iMinPrefixLen = bPrefixes ? iLength : 0;
	tSettings.m_iMinInfixLen = bPrefixes ? 0 : iLength;
}

void LoadIndexSettings ( CVexIndexSettings & tSettings, CVexReader & tReader, uint32_t uVersion )
{
	// Stands before the early returns, so that formats below 8 get the plain hit format too. From
	// 19 on the value comes from the file.
	if ( uVersion < 19 )
		tSettings.m_eHitFormat = VEX_HIT_FORMAT_PLAIN;
	// These formats have no such block, so not a byte may be consumed here.
	if ( uVersion < 6 )
		return;
	if ( uVersion < 8 )
		return LoadOldSubstringSettings ( tSettings, tReader );

	// From here on the checks follow the order of the stream, not of the versions: the field of
	// format 38 comes before those of format 9. Sorting the checks by version would read the wrong
	// bytes.
	tSettings.m_iMinPrefixLen = int ( tReader.GetDword () );
	tSettings.m_iMinInfixLen = int ( tReader.GetDword () );
	if ( uVersion >= 38 )
		tSettings.m_iMaxSubstringLen = int ( tReader.GetDword () );
	if ( uVersion >= 9 )
	{
		tSettings.m_bHtmlStrip = tReader.GetByte () != 0;
		tSettings.m_sHtmlIndexAttrs = tReader.GetString ();
		tSettings.m_sHtmlRemoveElements = tReader.GetString ();
	}
	if ( uVersion >= 12 )
		tSettings.m_bIndexExactWords = tReader.GetByte () != 0;
	if ( uVersion >= 18 )
		tSettings.m_eHitless = EVexHitless ( tReader.GetDword () );
	if ( uVersion >= 19 )
		tSettings.m_eHitFormat = EVexHitFormat ( tReader.GetDword () );
	if ( uVersion >= 21 )
		tSettings.m_bIndexSp = tReader.GetByte () != 0;
	if ( uVersion >= 22 )
	{
		// In formats 22 to 24 a stored "h" becomes "h*", which keeps the old matching. An empty
		// string stays empty instead of turning into a lone star.
		tSettings.m_sIndexZones = tReader.GetString ();
		// these formats matched zone names by their beginning
		if ( uVersion < 25 && !tSettings.m_sIndexZones.IsEmpty () )
			tSettings.m_sIndexZones = vexFormat ( "%s*", tSettings.m_sIndexZones.cstr () );
	}
	if ( uVersion >= 23 )
	{
		tSettings.m_iPhraseBoundaryStep = int ( tReader.GetDword () );
		tSettings.m_iStopwordStep = int ( tReader.GetDword () );
	}
	if ( uVersion >= 28 )
		tSettings.m_iOvershortStep = int ( tReader.GetDword () );
	if ( uVersion >= 30 )
		tSettings.m_iEmbeddedLimit = int ( tReader.GetDword () );
	if ( uVersion >= 32 )
	{
		tSettings.m_eBigramIndex = EVexBigram ( tReader.GetByte () );
		tSettings.m_sBigramFreqWords = tReader.GetString ();
	}
	if ( uVersion >= 35 )
		tSettings.m_bIndexFieldLengths = tReader.GetByte () != 0;
	if ( uVersion >= 39 )
	{
		tSettings.m_eRlpMode = EVexRlpMode ( tReader.GetByte () );
		tSettings.m_sRlpContext = tReader.GetString ();
	}
	if ( uVersion >= 41 )
		tSettings.m_sIndexTokenFilter = tReader.GetString ();
}

// Leaves out the name, which must already be in the stream: WriteFiles puts it there for each
// file, and SaveTokenizerSettings writes the exceptions setting just before. ReadFileInfo takes
// the name and the record together.
static void WriteFileInfo ( CVexWriter & tWriter, const CVexSavedFile & tInfo )
{
	tWriter.PutOffset ( tInfo.m_iSize );
	tWriter.PutOffset ( tInfo.m_iCTime );
	tWriter.PutOffset ( tInfo.m_iMTime );
	tWriter.PutDword ( tInfo.m_uCRC32 );
}

static void WriteFiles ( CVexWriter & tWriter, const vex::Vector_T<CVexSavedFile> & dFiles )
{
	tWriter.PutDword ( uint32_t ( dFiles.GetLength () ) );
	for ( const CVexSavedFile & tFile : dFiles )
	{
		tWriter.PutString ( tFile.m_sFilename );
		WriteFileInfo ( tWriter, tFile );
	}
}

/// True when all files together fit into the limit, and are known.
static bool IsEmbedded ( VecTraits_T<const CVexSavedFile> dFiles, int iLimit )
{
	// Summed in 64 bits and over the whole list, as the limit is for the files together: with a
	// limit of 1000, files of 600 and 400 bytes are embedded, and files of 600 and 401 are not.
	int64_t iTotal = 0;
	for ( const CVexSavedFile & tFile : dFiles )
	{
		// One lost file rules out the whole list, since a single flag in the header speaks for all
		// of its files.
		if ( tFile.m_bLost )
			return false;
		iTotal += tFile.m_iSize;
	}
	// A limit of zero or less turns embedding off, even for an empty list. With a positive limit
	// an empty list counts as embedded, its total being 0.
	return iLimit > 0 && iTotal <= iLimit;
}

/// What has changed about the file since its record was made goes to the notice.
static void CompareWithFile ( const CVexSavedFile & tInfo, bool bSharedStopwords, CVexString & sNotice )
{
	// A stopwords file is looked for under its recorded name first, and only when that is not
	// readable under the name that vexGetSharedStopwords gives. This is why the message for
	// stopwords tells both paths.
	CVexString sPath = tInfo.m_sFilename;
	if ( bSharedStopwords && !vexIsReadable ( sPath ) )
		sPath = vexGetSharedStopwords ( sPath );

	struct stat tStat;
	if ( stat ( sPath.scstr (), &tStat ) )
	{
		if ( bSharedStopwords )
			vexFail ( sNotice, "failed to stat either %s or %s: %s", tInfo.m_sFilename.scstr (), sPath.scstr (),
				strerrorm ( errno ) );
		else
			vexFail ( sNotice, "failed to stat %s: %s", sPath.scstr (), strerrorm ( errno ) );
		// Without the status there is no size to compare, so the checksum is not tried either.
		return;
	}
	// The times in the record are not compared, so a file that was copied or touched but has the
	// same contents gives no notice. The size is checked besides the checksum because different
	// contents can share a CRC32.
	uint32_t uCRC32 = 0;
	if ( !vexCalcFileCRC32 ( sPath.scstr (), uCRC32 ) )
		vexFail ( sNotice, "failed to calculate CRC32 for %s", sPath.scstr () );
	else if ( uCRC32 != tInfo.m_uCRC32 || tStat.st_size != tInfo.m_iSize )
		vexFail ( sNotice, "'%s' differs from the original", sPath.scstr () );
}

/// Name and record. The file is compared unless the header carries its contents.
static CVexSavedFile ReadFileInfo ( CVexReader & tReader, bool bEmbedded, bool bSharedStopwords, CVexString & sNotice )
{
	CVexSavedFile tInfo;
	tInfo.m_sFilename = tReader.GetString ();
	tInfo.m_iSize = tReader.GetOffset ();
	tInfo.m_iCTime = tReader.GetOffset ();
	tInfo.m_iMTime = tReader.GetOffset ();
	tInfo.m_uCRC32 = tReader.GetDword ();
	// The record has been consumed in full by now, so the reader's position does not depend on
	// this choice. An empty name means that there is no file to look at, and at the end of the
	// data the record may be incomplete.
	if ( !bEmbedded && !tInfo.m_sFilename.IsEmpty () && !tReader.IsEof () )
		CompareWithFile ( tInfo, bSharedStopwords, sNotice );
	return tInfo;
}

void SaveTokenizerSettings ( CVexWriter & tWriter, const IVexTokenizer & tTokenizer, int iEmbeddedLimit )
{
	const CVexTokenizerSettings & tSettings = tTokenizer.GetSettings ();
	const CVexSavedFile & tExceptions = tTokenizer.GetSynFileInfo ();
	// The one record is passed as a list of one, so exceptions obey the same rule as stopwords and
	// wordforms.
	bool bEmbed = IsEmbedded ( { &tExceptions, 1 }, iEmbeddedLimit );

	tWriter.PutByte ( uint8_t ( tSettings.m_iType ) );
	tWriter.PutString ( tSettings.m_sCharsetTable );
	tWriter.PutDword ( tSettings.m_iMinWordLen );
	// Tells the loader whether synonyms come next. The name and the record are written in both
	// cases.
	tWriter.PutByte ( bEmbed );
	if ( bEmbed )
		tTokenizer.WriteSynonyms ( tWriter );
	tWriter.PutString ( tSettings.m_sExceptions );
	WriteFileInfo ( tWriter, tExceptions );
	tWriter.PutString ( tSettings.m_sPhraseBoundary );
	tWriter.PutString ( tSettings.m_sIgnoreChars );
	tWriter.PutDword ( tSettings.m_iNgramLen );
	tWriter.PutString ( tSettings.m_sNgramChars );
	tWriter.PutString ( tSettings.m_sBlendChars );
	tWriter.PutString ( tSettings.m_sBlendMode );
}

bool LoadTokenizerSettings ( CVexReader & tReader, CVexTokenizerSettings & tSettings,
	CVexEmbeddedFiles & tEmbeddedFiles, uint32_t uVersion, CVexString & sNotice, CVexString & sError )
{
	// Success without reading: these formats have no tokenizer block, and the settings stay as the
	// caller made them.
	if ( uVersion < 9 )
		return true;

	tSettings.m_iType = tReader.GetByte ();
	// On failure the reader stands just behind the type byte, with the rest of the block unread,
	// so the caller cannot go on to the next block.
	if ( tSettings.m_iType != VEX_TOKENIZER_UTF8 && tSettings.m_iType != VEX_TOKENIZER_NGRAM )
		return vexFail ( sError, "can't load an old index with SBCS tokenizer" );

	tSettings.m_sCharsetTable = tReader.GetString ();
	// The cast makes stored values from 2147483648 up negative, so they end as 1 just as 0 does.
	tSettings.m_iMinWordLen = std::max ( int ( tReader.GetDword () ), 1 ); // 0 would find words without end
	// The version has to be tested first: before format 30 there is no flag byte, and the short
	// circuit keeps the reader from taking one that belongs to the file name.
	tEmbeddedFiles.m_bEmbeddedSynonyms = uVersion >= 30 && tReader.GetByte ();
	if ( tEmbeddedFiles.m_bEmbeddedSynonyms )
		ReadStrings ( tReader, tEmbeddedFiles.m_dSynonyms );
	tEmbeddedFiles.m_tSynonymFile = ReadFileInfo ( tReader, tEmbeddedFiles.m_bEmbeddedSynonyms, false, sNotice );
	tSettings.m_sExceptions = tEmbeddedFiles.m_tSynonymFile.m_sFilename;
	tSettings.m_sPhraseBoundary = tReader.GetString ();
	tSettings.m_sIgnoreChars = tReader.GetString ();
	tSettings.m_iNgramLen = int ( tReader.GetDword () );
	tSettings.m_sNgramChars = tReader.GetString ();
	if ( uVersion >= 15 )
		tSettings.m_sBlendChars = tReader.GetString ();
	if ( uVersion >= 24 )
		tSettings.m_sBlendMode = tReader.GetString ();
	return true;
}

void SaveDictionarySettings ( CVexWriter & tWriter, const CVexDict & tDict, bool bForceWordDict, int iEmbeddedLimit )
{
	const CVexDictSettings & tSettings = tDict.GetSettings ();
	tWriter.PutString ( tSettings.m_sMorphology );
	tWriter.PutString ( tSettings.m_sMorphologySkipFields );

	const vex::Vector_T<CVexSavedFile> & dStopwordFiles = tDict.GetStopwordsFileInfos ();
	bool bEmbed = IsEmbedded ( dStopwordFiles, iEmbeddedLimit );
	tWriter.PutByte ( bEmbed );
	if ( bEmbed )
		tDict.WriteStopwords ( tWriter );
	// The setting is stored besides the names of the files, so the loader takes it back directly.
	// Wordforms have no such string, and their setting is rebuilt from the file records.
	tWriter.PutString ( tSettings.m_sStopwords );
	WriteFiles ( tWriter, dStopwordFiles );

	const vex::Vector_T<CVexSavedFile> & dWordformFiles = tDict.GetWordformsFileInfos ();
	// Wordforms are measured on their own: with a limit of 100, stopwords of 80 bytes and
	// wordforms of 90 are both embedded.
	bEmbed = IsEmbedded ( dWordformFiles, iEmbeddedLimit );
	tWriter.PutByte ( bEmbed );
	if ( bEmbed )
		tDict.WriteWordforms ( tWriter );
	WriteFiles ( tWriter, dWordformFiles );

	tWriter.PutDword ( tSettings.m_iMinStemmingLen );
	// Forcing changes only what the file says; the dictionary keeps its own setting.
	tWriter.PutByte ( tSettings.m_bKeywordsDict || bForceWordDict );
	tWriter.PutByte ( tSettings.m_bStopwordsUnstemmed );
	tWriter.PutString ( tDict.GetMorphDataFingerprint () );
}

void LoadDictionarySettings ( CVexReader & tReader, CVexDictSettings & tSettings, CVexEmbeddedFiles & tEmbeddedFiles,
	uint32_t uVersion, CVexString & sNotice )
{
	if ( uVersion < 9 )
		return;

	tSettings.m_sMorphology = tReader.GetString ();
	if ( uVersion >= 43 )
		tSettings.m_sMorphologySkipFields = tReader.GetString ();

	tEmbeddedFiles.m_bEmbeddedStopwords = uVersion >= 30 && tReader.GetByte ();
	// Embedded stopwords are read as packed numbers, whereas embedded wordforms below are strings.
	if ( tEmbeddedFiles.m_bEmbeddedStopwords )
		ReadList ( tReader, tEmbeddedFiles.m_dStopwords, [&] { return tReader.UnzipOffset (); } );
	tSettings.m_sStopwords = tReader.GetString ();
	ReadList ( tReader, tEmbeddedFiles.m_dStopwordFiles,
		[&] { return ReadFileInfo ( tReader, tEmbeddedFiles.m_bEmbeddedStopwords, true, sNotice ); } );

	tEmbeddedFiles.m_bEmbeddedWordforms = uVersion >= 30 && tReader.GetByte ();
	if ( tEmbeddedFiles.m_bEmbeddedWordforms )
		ReadStrings ( tReader, tEmbeddedFiles.m_dWordforms );
	// Serves both layouts below. It looks at the embedded flag when called, so the flag must be
	// read before.
	auto fnWordforms = [&] { return ReadFileInfo ( tReader, tEmbeddedFiles.m_bEmbeddedWordforms, false, sNotice ); };
	// Emptied here because the branch for formats before 29 does not pass through ReadList. Those
	// formats have no count, just one name with its record, which is consumed even when the name
	// is empty.
	tEmbeddedFiles.m_dWordformFiles.Reset ();
	if ( uVersion >= 29 )
		ReadList ( tReader, tEmbeddedFiles.m_dWordformFiles, fnWordforms );
	else if ( CVexSavedFile tFile = fnWordforms (); !tFile.m_sFilename.IsEmpty () ) // there is one name in any case
		tEmbeddedFiles.m_dWordformFiles.Add ( std::move ( tFile ) );
	tSettings.m_dWordforms.Reset ();
	for ( const CVexSavedFile & tFile : tEmbeddedFiles.m_dWordformFiles )
		tSettings.m_dWordforms.Add ( tFile.m_sFilename );

	if ( uVersion >= 13 )
		tSettings.m_iMinStemmingLen = int ( tReader.GetDword () );
	// Not left alone for older formats but set to false. The warning below is for files that store
	// the choice, so formats before 21 get false silently.
	tSettings.m_bKeywordsDict = uVersion >= 21 && tReader.GetByte ();
	if ( uVersion >= 21 && !tSettings.m_bKeywordsDict )
		vexWarning ( "dict=crc deprecated, use dict=keywords instead" );
	if ( uVersion >= 36 )
		tSettings.m_bStopwordsUnstemmed = tReader.GetByte () != 0;
	if ( uVersion >= 37 )
		tSettings.m_sMorphFingerprint = tReader.GetString ();
}

void SaveFieldFilterSettings ( CVexWriter & tWriter, const IVexFieldFilter * pFieldFilter )
{
	// No filter and a filter without expressions give the same block: a count of 0 and nothing
	// after it.
	CVexFieldFilterSettings tSettings;
	if ( pFieldFilter )
		pFieldFilter->GetSettings ( tSettings );
	tWriter.PutDword ( uint32_t ( tSettings.m_dRegexps.GetLength () ) );
	if ( tSettings.m_dRegexps.IsEmpty () )
		return;
	for ( const CVexString & sRegexp : tSettings.m_dRegexps )
		tWriter.PutString ( sRegexp );
	tWriter.PutByte ( 1 ); // once told that the texts are UTF-8; readers expect it
}

void LoadFieldFilterSettings ( CVexReader & tReader, CVexFieldFilterSettings & tSettings )
{
	ReadStrings ( tReader, tSettings.m_dRegexps );
	// The extra byte exists only behind a list that is not empty, as the writer returns early
	// otherwise.
	if ( !tSettings.m_dRegexps.IsEmpty () )
		tReader.GetByte ();
}

static void WriteSchemaColumn ( CVexWriter & tWriter, const CVexColumnInfo & tCol )
{
	int iBitOffset = tCol.m_tLocator.m_iBitOffset;
	int iBitCount = tCol.m_tLocator.m_iBitCount;
	// Offset 64 with 32 bits is stored as word 2; offset 40, or a width of 8, gives UINT32_MAX. So
	// does an offset of -1, because -1 % 32 is -1.
	bool bWholeWords = iBitCount >= 32 && iBitOffset % 32 == 0;
	tWriter.PutString ( tCol.m_sName );
	tWriter.PutDword ( tCol.m_eAttrType );
	tWriter.PutDword ( bWholeWords ? uint32_t ( iBitOffset / 32 ) : UINT32_MAX );
	tWriter.PutDword ( uint32_t ( iBitOffset ) );
	tWriter.PutDword ( uint32_t ( iBitCount ) );
	tWriter.PutByte ( tCol.m_bPayload );
}

void WriteSchema ( CVexWriter & tWriter, const CVexSchema & tSchema )
{
	tWriter.PutDword ( uint32_t ( tSchema.GetFieldsCount () ) );
	for ( const CVexColumnInfo & tField : tSchema.GetFields () )
		WriteSchemaColumn ( tWriter, tField );
	tWriter.PutDword ( uint32_t ( tSchema.GetAttrsCount () ) );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		WriteSchemaColumn ( tWriter, tSchema.GetAttr ( i ) );
}

static CVexColumnInfo ReadSchemaColumn ( CVexReader & tReader, uint32_t uVersion )
{
	CVexColumnInfo tCol;
	tCol.m_sName = tReader.GetString ();
	if ( tCol.m_sName.IsEmpty () )
		tCol.m_sName = "@emptyname";
	tCol.m_sName.ToLower ();
	tCol.m_eAttrType = EVexAttr ( tReader.GetDword () );
	if ( uVersion >= 5 )
	{
		tReader.GetDword (); // the word of the row follows from the bit offset
		tCol.m_tLocator.m_iBitOffset = int ( tReader.GetDword () );
		// An unset width of -1 is written as UINT32_MAX and comes back as -1 through the cast. A
		// width of 64 is kept, and 65 becomes -1.
		tCol.m_tLocator.m_iBitCount = int ( tReader.GetDword () );
		// a damaged width must not decide how long a row is
		if ( tCol.m_tLocator.m_iBitCount > 64 )
			tCol.m_tLocator.m_iBitCount = -1;
	}
	if ( uVersion >= 16 )
		tCol.m_bPayload = tReader.GetByte () != 0;
	return tCol;
}

void ReadSchema ( CVexReader & tReader, CVexSchema & tSchema, uint32_t uVersion, bool bDynamic )
{
	vex::Vector_T<CVexColumnInfo> dColumns;
	auto fnColumn = [&] { return ReadSchemaColumn ( tReader, uVersion ); };
	tSchema.Reset ();
	ReadList ( tReader, dColumns, fnColumn );
	for ( const CVexColumnInfo & tField : dColumns )
		tSchema.AddField ( tField );
	// The attributes follow the fields with a count of their own. ReadList empties the vector
	// first, otherwise the fields would be added again as attributes.
	ReadList ( tReader, dColumns, fnColumn );
	for ( const CVexColumnInfo & tAttr : dColumns )
		tSchema.AddAttr ( tAttr, bDynamic );
}
