// Stopwords are kept as the ids that indexed text would get, so that one search among the ids tells them.

#include "base/checksum.h"
#include "base/file.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "base/writer.h"
#include "text/common_settings.h"
#include "text/dictionary/template_dictionary.h"
#include "text/tokenizer.h"

/// The file that a name stands for: as written, or among the shared stopword lists.
static CVexString FindStopwordFile ( const CVexString & sName, bool bStripFile )
{
	if ( vexIsReadable ( sName ) )
		return sName;
	CVexString sFile = sName;
	StripPath ( sFile );
	if ( bStripFile && vexIsReadable ( sFile ) )
		return sFile;
	return vexGetSharedStopwords ( sFile );
}

static bool ReadWhole ( const CVexString & sFile, vex::Vector_T<uint8_t> & dText )
{
	CVexString sError;
	CVexAutofile tFile;
	if ( tFile.Open ( sFile, O_RDONLY, sError ) < 0 )
	{
		vexWarning ( "failed to load stopwords from '%s'", sFile.scstr () );
		return false;
	}
	int64_t iSize = vexGetFileSize ( tFile.GetFD () );
	if ( iSize < 0 )
	{
		vexWarning ( "stopwords: failed to get file size for '%s'", sFile.scstr () );
		return false;
	}
	dText.Resize ( iSize );
	if ( iSize && !tFile.Read ( dText.Begin (), size_t ( iSize ), sError ) )
	{
		vexWarning ( "failed to load stopwords from '%s'", sFile.scstr () );
		return false;
	}
	return true;
}

/// Our own lists of frequent words name the marks of sentences, paragraphs and zones as well. The tokenizer would drop
/// the first byte of "\3sentence" and so hide a word that people search for.
static void BlankMarks ( vex::Vector_T<uint8_t> & dText )
{
	bool bMark = false;
	for ( uint8_t & uByte : dText )
	{
		if ( uByte == '\n' )
			bMark = false;
		else if ( uByte == MAGIC_CODE_PARAGRAPH || uByte == MAGIC_CODE_ZONE )
			bMark = true;
		if ( bMark )
			uByte = ' ';
	}
}

void CVexTemplateDictTraits::LoadStopwords ( const char * sFiles, const IVexTokenizer * pTokenizer, bool bStripFile )
{
	if ( !sFiles || !*sFiles )
		return;
	m_dSWFileInfos.Reset ();
	CVexRefcountedPtr<IVexTokenizer> pWords ( pTokenizer->Clone ( VEX_CLONE_INDEX ) );

	vex::Vector_T<CVexString> dNames;
	vexSplit ( dNames, sFiles, " \t\r\n," );
	vex::Vector_T<uint64_t> dStopwords;
	for ( const CVexString & sName : dNames )
	{
		if ( sName.IsEmpty () )
			continue;
		CVexString sFile = FindStopwordFile ( sName, bStripFile );
		CVexSavedFile tInfo;
		if ( !FillSavedFileInfo ( tInfo, sFile ) )
			tInfo = CVexSavedFile ();
		tInfo.m_sFilename = sName;
		m_dSWFileInfos.Add ( std::move ( tInfo ) );
		if ( !vexIsReadable ( sFile ) )
		{
			vexWarning ( "failed to load stopwords from either '%s' or '%s'%s", sName.cstr (), sFile.scstr (),
				bStripFile ? ", current work directory" : "" );
			continue;
		}

		vex::Vector_T<uint8_t> dText;
		if ( !ReadWhole ( sFile, dText ) )
			continue;
		BlankMarks ( dText );
		pWords->SetBuffer ( dText.Begin (), int ( dText.GetLength () ) );
		while ( const uint8_t * sToken = pWords->GetToken () )
		{
			uint8_t sWord[VEX_WORD_BUFFER];
			memcpy ( sWord, sToken, vexStrlen ( sToken ) + 1 );
			dStopwords.Add ( m_tSettings.m_bStopwordsUnstemmed ? GetWordIDNonStemmed ( sWord ) : GetWordID ( sWord ) );
			// A disk chunk gets the list of its live index, whose ids are longer. Earlier versions, to which people may
			// have to go back, look there for the ids of the chunk alone.
			if ( m_tSettings.m_bKeywordsDict )
				dStopwords.Add ( vexCRC32 ( sWord, vexStrlen ( sWord ) ) );
		}
	}
	dStopwords.Uniq ();
	if ( !dStopwords.IsEmpty () )
		SetStopwords ( std::move ( dStopwords ) );
}

void CVexTemplateDictTraits::LoadStopwords ( const vex::Vector_T<uint64_t> & dStopwords )
{
	SetStopwords ( vex::Vector_T<uint64_t> ( dStopwords ) );
}

void CVexTemplateDictTraits::SetStopwords ( vex::Vector_T<uint64_t> && dStopwords )
{
	m_pStopwords =
		dStopwords.IsEmpty () ? nullptr : std::make_shared<const vex::Vector_T<uint64_t>> ( std::move ( dStopwords ) );
}

void CVexTemplateDictTraits::WriteStopwords ( CVexWriter & tWriter ) const
{
	tWriter.PutDword ( m_pStopwords ? uint32_t ( m_pStopwords->GetLength () ) : 0 );
	if ( m_pStopwords )
		for ( uint64_t uID : *m_pStopwords )
			tWriter.ZipOffset ( uID );
}
