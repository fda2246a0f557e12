/*
 * Turns the description of an index into the bytes of its header and back. The writer puts one
 * field after another, with no tags between them and in the newest format, and the reader takes
 * them in that order, so a change on one side needs the same change on the other. The reader also
 * knows older versions: a field is read only from the version that brought it in. Errors go to
 * m_sLastError, and a header that ends too early shows through the reader's end-of-file state, not
 * at the single reads.
 */
#include "plainindex/index_header.h"

#include "base/reader.h"
#include "base/saved_file.h"
#include "base/writer.h"
#include "plainindex/index_texts.h"
#include "plainindex/plain_index.h"
#include "plainindex/settings_blocks.h"
#include "text/dictionary/dictionary.h"
#include "text/morphology/lemmatize_word.h"
#include "text/tokenizer.h"

void IndexWriteHeader ( const BuildHeader_t & tBuild, const WriteHeader_t & tWrite, CVexWriter & tWriter )
{
	const CVexIndexSettings & tSettings = *tWrite.m_pSettings;
	const CVexSchema & tSchema = *tWrite.m_pSchema;

	tWriter.PutDword ( INDEX_MAGIC_HEADER );
	tWriter.PutDword ( INDEX_FORMAT_VERSION );
	tWriter.PutDword ( 1 ); // document ids have 64 bits
	tWriter.PutDword ( tSettings.m_eDocinfo );
	WriteSchema ( tWriter, tSchema );

	tWriter.PutOffset ( int64_t ( tBuild.m_uMinDocid ) );
	// LoadHeader() decides by the same docinfo whether a row follows, and takes its size from the
	// schema written above.
	if ( tSettings.m_eDocinfo == VEX_DOCINFO_INLINE )
		tWriter.PutBytes ( tBuild.m_pMinRow, tSchema.GetRowSize () * int64_t ( sizeof ( uint32_t ) ) );

	tWriter.PutOffset ( tBuild.m_iDictCheckpointsOffset );
	tWriter.PutDword ( tBuild.m_iDictCheckpoints );
	tWriter.PutByte ( uint8_t ( tBuild.m_iInfixCodepointBytes ) );
	tWriter.PutDword ( uint32_t ( tBuild.m_iInfixBlocksOffset ) );
	tWriter.PutDword ( tBuild.m_iInfixBlocksWordsSize );

	tWriter.PutDword ( uint32_t ( tBuild.m_iTotalDocuments ) );
	tWriter.PutOffset ( tBuild.m_iTotalBytes );
	tWriter.PutDword ( tBuild.m_iTotalDups );

	SaveIndexSettings ( tWriter, tSettings );
	SaveTokenizerSettings ( tWriter, *tWrite.m_pTokenizer, tSettings.m_iEmbeddedLimit );
	SaveDictionarySettings ( tWriter, *tWrite.m_pDict, tWrite.m_bWordDict, tSettings.m_iEmbeddedLimit );
	tWriter.PutDword ( tBuild.m_iKillListSize );
	tWriter.PutOffset ( tBuild.m_iMinMaxIndex );
	SaveFieldFilterSettings ( tWriter, tWrite.m_pFieldFilter );
	// No count goes with the lengths: the reader takes the number of fields from the schema and
	// expects 64 bits for each.
	if ( tSettings.m_bIndexFieldLengths )
		tWriter.PutBytes ( tWrite.m_pFieldLens, tSchema.GetFieldsCount () * int64_t ( sizeof ( int64_t ) ) );
}

bool IndexWriteHeaderFile (
	const BuildHeader_t & tBuild, const WriteHeader_t & tWrite, const CVexString & sName, CVexString & sError )
{
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( sName, sError ) )
		return false;
	IndexWriteHeader ( tBuild, tWrite, tWriter );
	// IndexWriteHeader() reports nothing, so a write that failed shows only in this result.
	return tWriter.CloseFile ();
}

const char * CheckFmtMagic ( uint32_t uMagic )
{
	if ( uMagic == INDEX_MAGIC_HEADER )
		return nullptr;
	// A swapped file gives 0x56455858 here, which is 0x58584556 with its bytes reversed.
	if ( __builtin_bswap32 ( uMagic ) == INDEX_MAGIC_HEADER )
		return "This instance is working on little-endian platform, but %s seems built on big-endian host.";
	return "%s is invalid header file (too old index version?)";
}

static bool FailOfEof ( const CVexReader & tReader, CVexString & sError )
{
	return vexFail ( sError, "%s: failed to parse header (unexpected eof)", tReader.GetFilename ().scstr () );
}

// Compares each attribute with those before it. A duplicate gives a warning and doesn't stop the
// load, so the result of vexFail() isn't used.
static void WarnOfDuplicateAttrs ( const CVexSchema & tSchema, CVexString & sWarning )
{
	for ( int i = 1; i < tSchema.GetAttrsCount (); i++ )
		for ( int j = 0; j < i; j++ )
			if ( tSchema.GetAttr ( i ).m_sName == tSchema.GetAttr ( j ).m_sName )
				vexFail ( sWarning, "duplicate attribute name: %s", tSchema.GetAttr ( i ).m_sName.scstr () );
}

// After a failure the members may be filled in part; Prealloc() calls Dealloc() before it tries
// again or gives up.
bool CVexIndex_VLN::LoadHeader (
	CVexReader & tReader, bool bStripPath, CVexEmbeddedFiles & tEmbeddedFiles, CVexString & sWarning )
{
	const char * szPath = tReader.GetFilename ().scstr ();
	if ( const char * sMessage = CheckFmtMagic ( tReader.GetDword () ) )
		return vexFail ( m_sLastError, sMessage, szPath );
	m_uVersion = tReader.GetDword ();
	if ( m_uVersion < INDEX_MIN_VERSION || m_uVersion > INDEX_FORMAT_VERSION )
		return vexFail (
			m_sLastError, "%s is v.%d, binary is v.%d", szPath, int ( m_uVersion ), int ( INDEX_FORMAT_VERSION ) );
	// A header that ends right after its version is refused here too, because a read past the end
	// gives zero.
	if ( !tReader.GetDword () )
		return vexFail ( m_sLastError, "'%s' indexes with 32-bit docids are no longer supported",
			GetIndexFileName ( "vex" ).scstr () );

	// The skiplist file exists from version 31 on; LoadFiles() asks for it only where this is set.
	m_bHaveSkips = m_uVersion > 30;
	m_tSettings.m_eDocinfo = EVexDocinfo ( tReader.GetDword () );
	bool bInline = m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE;
	ReadSchema ( tReader, m_tSchema, m_uVersion, bInline );
	// A schema that was cut must not get as far as the size of a row, which is taken from it
	// below.
	if ( tReader.IsEof () )
		return FailOfEof ( tReader, m_sLastError );
	const bool bHasAttrs = m_tSchema.GetAttrsCount () > 0;
	// The cast above accepts whatever number the file has, so its range is checked here. With
	// docinfo=none there is no place for attributes, so even one is refused.
	if ( m_tSettings.m_eDocinfo < VEX_DOCINFO_NONE || m_tSettings.m_eDocinfo > VEX_DOCINFO_EXTERN ||
		 ( m_tSettings.m_eDocinfo == VEX_DOCINFO_NONE && bHasAttrs ) )
		return vexFail ( m_sLastError, "%s: invalid header (docinfo=%d, attributes=%d)", szPath,
			int ( m_tSettings.m_eDocinfo ), m_tSchema.GetAttrsCount () );
	WarnOfDuplicateAttrs ( m_tSchema, sWarning );

	m_dMinRow.Resize ( m_tSchema.GetRowSize () );
	m_dMinRow.Fill ( 0 );
	m_uMinDocid = uint64_t ( tReader.GetOffset () );
	if ( bInline )
		tReader.GetBytes ( m_dMinRow.Begin (), int ( m_dMinRow.GetLengthBytes () ) );

	m_tWordlist.m_iDictCheckpointsOffset = tReader.GetOffset ();
	m_tWordlist.m_iDictCheckpoints = int ( tReader.GetDword () );
	// In a version 26 header the document count follows the checkpoint count directly, and these
	// three fields become 0.
	m_tWordlist.m_iInfixCodepointBytes = m_uVersion >= 27 ? tReader.GetByte () : 0;
	m_tWordlist.m_iInfixBlocksOffset = m_uVersion >= 27 ? tReader.GetDword () : 0;
	m_tWordlist.m_iInfixBlocksWordsSize = m_uVersion >= 34 ? int ( tReader.GetDword () ) : 0;

	m_tStats.m_iTotalDocuments = tReader.GetDword ();
	m_tStats.m_iTotalBytes = tReader.GetOffset ();
	m_iTotalDups = m_uVersion >= 40 ? int ( tReader.GetDword () ) : 0;

	LoadIndexSettings ( m_tSettings, tReader, m_uVersion );
	// Headers before version 9 have no tokenizer or dictionary settings, which is why LoadFiles()
	// tests m_pDict before it uses it.
	if ( m_uVersion < 9 )
		m_bStripperInited = false;
	else
	{
		if ( !LoadTokenizerAndDictionary (
				 tReader, m_uVersion, *this, false, bStripPath, tEmbeddedFiles, sWarning, m_sLastError ) )
			return false;
		// This and the next two steps work on the tokenizer and dictionary that were just loaded,
		// so they can't move up.
		SetupQueryTokenizer ();
		m_tSettings.m_uLemmatizeAllMask = vexParseMorphAot ( m_pDict->GetSettings ().m_sMorphology.cstr () );
		SetupBigramWords ( m_tSettings, *m_pTokenizer );
	}

	// Taken before the read, so that it is the place of the count itself.
	m_iKillListSizeAt = tReader.GetPos ();
	m_uKillListSize = m_uVersion >= 10 ? tReader.GetDword () : 0;
	// The offset grew from 32 to 64 bits with version 33. Versions below 20 have no block index,
	// and LoadFiles() has it computed.
	if ( m_uVersion >= 33 )
		m_iMinMaxIndex = tReader.GetOffset ();
	else if ( m_uVersion >= 20 )
		m_iMinMaxIndex = tReader.GetDword ();

	if ( m_uVersion >= 28 && !LoadFieldFilter ( tReader, *this, false, sWarning, m_sLastError ) )
		return false;

	m_dFieldLens.Fill ( 0 );
	if ( m_uVersion >= 35 && m_tSettings.m_bIndexFieldLengths )
		for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
		{
			// Read even where m_dFieldLens has no room for it, so a cut among the last lengths is
			// still noticed.
			int64_t iLength = tReader.GetOffset ();
			if ( i < m_dFieldLens.GetLength () )
				m_dFieldLens[i] = iLength;
		}

	// Covers the reads since the check behind the schema. A whole header ends exactly with its
	// last read, which doesn't count as the end of the file yet.
	return !tReader.IsEof () || FailOfEof ( tReader, m_sLastError );
}
