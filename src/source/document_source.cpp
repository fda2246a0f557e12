/*
 * Takes rows from NextDocument and makes them ready for indexing. PrepareSchema must come first,
 * as it sets up the row that IterateDocument clears for a new document. IterateDocument then
 * resets the shared state, checks the files that fields name and runs the field filter, which
 * leaves the texts in m_tState. Column texts become attribute values of the current row, with
 * lists kept in m_dDocMva and strings in m_dDocStrings. Values that do not fit are still stored,
 * but are also gathered for a later warning.
 */
#include "source/document_source.h"

#include "base/file.h"
#include "base/number_text.h"
#include "base/utf8_text.h"
#include "source/utf8_repair.h"

#include <cmath>
#include <sys/stat.h>

CVexSource_Document::CVexSource_Document ( const char * sName ) : CVexSource ( sName ) {}
CVexSource_Document::~CVexSource_Document () = default;

// The lengths are copied, the array of texts is not: dFields must stay valid while the document is
// in use. Its index 0 belongs to iStartField. Without dFields the lengths stay empty.
void CVexSource_Document::CVexBuildHitsState_t::Start (
	int iStartField, int iEndField, uint8_t ** dFields, const int * dLengths )
{
	m_bProcessingHits = m_bDocumentDone = false;
	m_dFields = dFields;
	m_dFieldLengths.Resize ( 0 );
	if ( dFields )
		m_dFieldLengths.Append ( { dLengths, iEndField - iStartField } );
	m_iStartPos = 0;
	m_iField = m_iStartField = iStartField;
	m_iEndField = iEndField;
	m_dKeptHits.Resize ( 0 );
}

// True with a document ID of 0 means that there is no document to index; false means an error. The
// ID is tested first, so missing fields are an error only if the ID is not 0.
bool CVexSource_Document::IterateDocument ( CVexString & sError )
{
	m_tHits.Resize ( 0 );
	while ( true )
	{
		m_dDocMva.Resize ( 1 );
		// Word 0 is a filler, so that no list starts at offset 0 and an attribute value of 0 can
		// mean "no list".
		m_dDocMva[0] = 0;
		std::fill_n ( m_tCurrentDoc.m_pDynamic, m_tSchema.GetRowSize (), 0 );
		uint8_t ** dFields = NextDocument ( sError );
		if ( !m_tCurrentDoc.m_uDocID )
			return true;
		if ( !dFields )
			return false;
		m_tState.Start ( 0, m_iPlainFieldsLength, dFields, GetFieldLengths () );

		// With VEX_FILE_FIELD_IGNORE the files are not tried here. With neither that nor
		// VEX_FILE_FIELD_FAIL_INDEX, a bad file makes the loop go on to the next row, and the
		// skipped document is neither counted nor added to m_dAllIds.
		const uint8_t * sBadFile = m_eOnFileFieldError == VEX_FILE_FIELD_IGNORE ? nullptr : FindBadFile ();
		if ( !sBadFile )
			break;
		if ( m_eOnFileFieldError == VEX_FILE_FIELD_FAIL_INDEX )
			return vexFail ( sError, "error reading file field data (docid=%lu, filename=%s)", m_tCurrentDoc.m_uDocID,
				reinterpret_cast<const char *> ( sBadFile ) );
	}
	if ( HasJoinedFields () )
		m_dAllIds.Add ( m_tCurrentDoc.m_uDocID );
	FilterFields ();
	m_tStats.m_iTotalDocuments++;
	return true;
}

// Texts that point into these buffers must not be used after this call.
void CVexSource_Document::FreeBuffers ()
{
	m_tHits.Reset ();
	m_dFiltered.Reset ();
	m_dFileText.Reset ();
	m_dFilteredFile.Reset ();
}

// Works on a copy of the pointer array, so the array that came from NextDocument keeps its
// pointers. A field with a file name is passed over, since its text is a path; LoadFieldFile
// filters the content instead.
void CVexSource_Document::FilterFields ()
{
	if ( !m_pFieldFilter )
		return;
	const int iFields = m_tState.m_iEndField - m_tState.m_iStartField;
	// Both arrays get their size before the loop, as resizing them later could move what the
	// pointers and references taken there refer to.
	m_dFiltered.Resize ( iFields );
	m_dFilteredFields.Resize ( iFields );
	for ( int i = 0; i < iFields; i++ )
	{
		uint8_t *& sText = m_dFilteredFields[i] = m_tState.m_dFields[i];
		if ( !sText || m_tSchema.GetField ( m_tState.m_iStartField + i ).m_bFilename )
			continue;
		vex::Vector_T<uint8_t> & dFiltered = m_dFiltered[i];
		dFiltered.Resize ( 0 );
		int iLength = m_pFieldFilter->Apply ( sText, m_tState.m_dFieldLengths[i], dFiltered, false );
		// a text may change to nothing: the length does not tell whether it changed
		if ( dFiltered.IsEmpty () )
			continue;
		// sText refers to the slot in m_dFilteredFields, so this swaps the pointer for one into
		// m_dFiltered, which has to live as long as the document is read.
		sText = dFiltered.Begin ();
		m_tState.m_dFieldLengths[i] = iLength;
	}
	m_tState.m_dFields = m_dFilteredFields.Begin ();
}

bool CVexSource_Document::OpenFieldFile ( CVexAutofile & tFile, const uint8_t * sPath, int64_t & iSize ) const
{
	const char * sName = reinterpret_cast<const char *> ( sPath );
	struct stat tStat = {};
	if ( !stat ( sName, &tStat ) && S_ISFIFO ( tStat.st_mode ) ) // opening it would wait for a writer
	{
		vexWarning ( "docid=%lu: '%s' is a pipe, not a file", m_tCurrentDoc.m_uDocID, sName );
		return false;
	}
	CVexString sError;
	// iSize is set only if the file could be opened. A failed stat above is not reported there,
	// because opening then gives the error.
	if ( tFile.Open ( sName, O_RDONLY, sError ) < 0 || ( iSize = tFile.GetSize ( 0, sError ) ) < 0 )
	{
		vexWarning ( "docid=%lu: %s", m_tCurrentDoc.m_uDocID, sError.scstr () );
		return false;
	}
	// Leaves 16 bytes of the limit unused: with a limit of 1000, a file of 984 bytes passes and
	// one of 985 does not.
	if ( iSize + 16 <= m_iMaxFileBufferSize )
		return true;
	vexWarning ( "docid=%lu: file '%s' too big for a field (size=%li, max_file_field_buffer=%d)",
		m_tCurrentDoc.m_uDocID, sName, long ( iSize ), m_iMaxFileBufferSize );
	return false;
}

// Returns the path of the first file that can't be used, or null if there is none. An empty path
// counts as no file, not as a bad one.
const uint8_t * CVexSource_Document::FindBadFile () const
{
	for ( int i = 0; i < m_iPlainFieldsLength; i++ )
	{
		const uint8_t * sPath = m_tState.m_dFields[i];
		if ( !m_tSchema.GetField ( i ).m_bFilename || !sPath || !*sPath )
			continue;
		CVexAutofile tFile;
		int64_t iSize;
		if ( !OpenFieldFile ( tFile, sPath, iSize ) )
			return sPath;
		// a folder can be opened, but not read
		uint8_t uFirst;
		CVexString sError;
		if ( iSize && !tFile.Read ( &uFirst, 1, sError ) )
		{
			vexWarning ( "docid=%lu: read failed: %s", m_tCurrentDoc.m_uDocID, sError.scstr () );
			return sPath;
		}
	}
	return nullptr;
}

// The result points into m_dFileText or m_dFilteredFile, so the next call may overwrite it. Null
// stands for an empty file as well as for a failure, and iLength is then left as it was.
uint8_t * CVexSource_Document::LoadFieldFile ( const uint8_t * sPath, int & iLength )
{
	CVexAutofile tFile;
	int64_t iSize;
	if ( !OpenFieldFile ( tFile, sPath, iSize ) || !iSize )
		return nullptr;
	m_dFileText.Resize ( iSize + 1 );
	CVexString sError;
	if ( !tFile.Read ( m_dFileText.Begin (), size_t ( iSize ), sError ) )
	{
		vexWarning ( "docid=%lu: read failed: %s", m_tCurrentDoc.m_uDocID, sError.scstr () );
		return nullptr;
	}
	// vexStrlen needs this end, and a zero byte within the file ends the text early.
	m_dFileText[iSize] = '\0';
	uint8_t * sText = m_dFileText.Begin ();
	iLength = vexStrlen ( sText );
	if ( !m_pFieldFilter )
		return sText;
	int iFiltered = m_pFieldFilter->Apply ( sText, iLength, m_dFilteredFile, false );
	if ( m_dFilteredFile.IsEmpty () )
		return sText;
	iLength = iFiltered;
	return m_dFilteredFile.Begin ();
}

void CVexSource_Document::CheckEncoding ( std::string_view sText, const char * sAdvice )
{
	// Once a warning is out, the flag spares later texts the scan.
	if ( m_bWarnedOfEncoding || vexIsUTF8 ( sText ) ) [[likely]]
		return;
	m_bWarnedOfEncoding = true;
	vexWarn (
		"source '%s': document %lu has text in another encoding, but %s, as 'iconv -f WINDOWS-1252 -t UTF-8' does",
		GetName (), m_tCurrentDoc.m_uDocID, sAdvice );
}

// A null text gives 0 or an empty string and is no bad value. A text that does not fit still sets
// the attribute, and is then recorded with what was stored.
void CVexSource_Document::SetAttrFromText ( int iAttr, const char * sText )
{
	const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( iAttr );
	uint64_t uValue = 0;
	bool bFits = true;
	switch ( tAttr.m_eAttrType )
	{
	case VEX_ATTR_STRING:
	case VEX_ATTR_JSON: m_dDocStrings[iAttr] = sText ? sText : ""; break;
	case VEX_ATTR_TOKENCOUNT: break;
	case VEX_ATTR_FLOAT:
		if ( sText )
		{
			char * sEnd;
			const float fValue = float ( strtod ( sText, &sEnd ) );
			uValue = std::bit_cast<uint32_t> ( fValue );
			// "1e50" is a valid double but becomes infinite as a float, so it is reported.
			bFits = vexEndsNumber ( sEnd ) && !std::isinf ( fValue );
		}
		break;
	case VEX_ATTR_BIGINT: uValue = sText ? uint64_t ( vexTextToInt ( sText, bFits ) ) : 0; break;
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET:
		uValue = ParseFieldMVA ( m_dDocMva, sText, tAttr.m_eAttrType == VEX_ATTR_INT64SET, bFits );
		break;
	case VEX_ATTR_BOOL:
		if ( sText && ( !strcmp ( sText, "t" ) || !strcasecmp ( sText, "true" ) ) )
			uValue = 1;
		else if ( sText && strcmp ( sText, "f" ) != 0 && strcasecmp ( sText, "false" ) != 0 )
			uValue = uint32_t ( vexTextToUint ( sText, 1, bFits ) );
		break;
	default:
		// A null text gives 0, which keeps it from reaching vexIsNegative below.
		uValue = sText ? uint32_t ( vexTextToUint ( sText, tAttr.m_tLocator.m_iBitCount, bFits ) ) : 0;
		// a negative number reads back as the same, but a date before 1970 would be the newest
		if ( tAttr.m_eAttrType == VEX_ATTR_TIMESTAMP && uValue > INT32_MAX )
			bFits &= !vexIsNegative ( sText );
	}
	m_tCurrentDoc.SetAttr ( tAttr.m_tLocator, uValue );
	if ( bFits ) [[likely]]
		return;

	// StoredText reads the value back from the row, so this has to follow SetAttr.
	AddBadValue ( iAttr, sText, StoredText ( tAttr ) );
}

void CVexSource_Document::AddBadValue ( int iAttr, const char * sText, const CVexString & sStored )
{
	// Grows at the first bad value, so a source without one keeps no list.
	if ( m_dBadValues.GetLength () < m_tSchema.GetAttrsCount () )
		m_dBadValues.Resize ( m_tSchema.GetAttrsCount () );
	m_dBadValues[iAttr].Add ( sText, m_tCurrentDoc.m_uDocID, sStored );
}

CVexString CVexSource_Document::StoredText ( const CVexColumnInfo & tAttr ) const
{
	const uint64_t uValue = m_tCurrentDoc.GetAttr ( tAttr.m_tLocator );
	switch ( tAttr.m_eAttrType )
	{
	case VEX_ATTR_FLOAT: return vexFormat ( "%g", double ( m_tCurrentDoc.GetAttrFloat ( tAttr.m_tLocator ) ) );
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET:
	{
		// The word at the offset counts 32-bit words, and a 64-bit value takes two: a count of 4
		// is a list of 2.
		const int iWords = tAttr.m_eAttrType == VEX_ATTR_INT64SET ? 2 : 1;
		return vexFormat ( "a list of %d", uValue ? int ( m_dDocMva[int64_t ( uValue )] ) / iWords : 0 );
	}
	default: return vexFormat ( "%ld", int64_t ( uValue ) );
	}
}

void CVexSource_Document::WarnOfBadValues ()
{
	m_tBadIDs.Warn ( GetName (), "column 'id'" );
	for ( int i = 0; i < std::min<int64_t> ( m_dBadValues.GetLength (), m_tSchema.GetAttrsCount () ); i++ )
		m_dBadValues[i].Warn ( GetName (), vexFormat ( "column '%s'", m_tSchema.GetAttr ( i ).m_sName.scstr () ) );
	m_tBadKills.Warn ( GetName (), "kill-list" );
}

/// Whether a byte between the numbers of a list belongs to one that can't be stored: a letter, a sign or a decimal
/// point.
static bool SpoilsNumber ( const char * sText, const char * sList )
{
	const auto fnIsDigit = [] ( char c ) { return c >= '0' && c <= '9'; };
	// The first test keeps the look back within the list. In "1-5" the dash follows a digit and
	// separates, while in "-5" it is a sign; the point in "1.5" spoils the number, the one in "1.
	// 5" does not.
	const bool bBehindDigit = sText > sList && fnIsDigit ( sText[-1] );
	switch ( *sText )
	{
	case '-': return !bBehindDigit && fnIsDigit ( sText[1] );
	case '.': return bBehindDigit && fnIsDigit ( sText[1] );
	default: return isalpha ( uint8_t ( *sText ) ) || uint8_t ( *sText ) >= 0x80;
	}
}

// Appends a count and then the values, in the order of the text and with duplicates. With one word
// in dMva, "3,7" makes it 0, 2, 3, 7 and returns 1. dMva must not be empty on entry, or the offset
// would be 0, which means "no list".
uint32_t CVexSource_Document::ParseFieldMVA (
	vex::Vector_T<uint32_t> & dMva, const char * sText, bool b64bit, bool & bFits )
{
	/// A longer run of digits is no number, unless it ends the text.
	static constexpr int MAX_DIGITS = 64;

	if ( !sText )
		return 0;
	const char * sList = sText;
	const uint32_t uOffset = uint32_t ( dMva.GetLength () );
	dMva.Add ( 0 );
	while ( *sText )
	{
		const char * sStart = sText;
		while ( ( *sText >= '0' && *sText <= '9' ) || ( b64bit && *sText == '-' ) )
			sText++;
		if ( sText == sStart )
		{
			bFits &= !SpoilsNumber ( sText, sList );
			sText++;
			continue;
		}
		// Such a run is dropped whole, as sText already stands behind it.
		if ( *sText && sText - sStart >= MAX_DIGITS )
		{
			bFits = false;
			continue;
		}
		if ( b64bit )
		{
			char * sEnd;
			// strtoll reports overflow through errno alone, so an old value must be cleared. "5-6"
			// is one run here: parsing stops at the dash, 5 is stored and the text is marked as
			// not fitting.
			errno = 0;
			const int64_t iValue = strtoll ( sStart, &sEnd, 10 );
			bFits &= sEnd == sText && !errno;
			dMva.Add ( uint32_t ( iValue ) );
			dMva.Add ( uint32_t ( uint64_t ( iValue ) >> 32 ) );
		}
		else
		{
			const uint64_t uValue = strtoull ( sStart, nullptr, 10 );
			// A larger value keeps its low 32 bits: 4294967297 is stored as 1 and reported.
			bFits &= uValue <= UINT32_MAX;
			dMva.Add ( uint32_t ( uValue ) );
		}
	}
	const uint32_t uWords = uint32_t ( dMva.GetLength () ) - uOffset - 1;
	if ( !uWords )
	{
		// Takes back the count, so that a text without numbers leaves no trace in dMva.
		dMva.Resize ( uOffset );
		return 0;
	}
	dMva[uOffset] = uWords;
	return uOffset;
}

// Gives the place of the first word behind the count, and the count itself, still in 32-bit words.
// An index out of range gives an empty result, like an attribute without a list.
VexRange_t CVexSource_Document::IterateFieldMVAStart ( int iAttr )
{
	if ( iAttr < 0 || iAttr >= m_tSchema.GetAttrsCount () )
		return {};
	const int iOffset = int ( m_tCurrentDoc.GetAttr ( m_tSchema.GetAttr ( iAttr ).m_tLocator ) );
	return iOffset ? VexRange_t{ iOffset + 1, int ( m_dDocMva[iOffset] ) } : VexRange_t ();
}

/// A field may be an attribute, too. Of two fields, or two attributes, a name reaches one.
void CVexSource_Document::WarnOfTwins ()
{
	// m_dTwins remembers the names, so a name is reported once even if three columns share it or
	// the schema is prepared again.
	const auto fnWarn = [this] ( const CVexString & sName )
	{
		if ( m_dTwins.Contains ( sName ) )
			return;
		m_dTwins.Add ( sName );
		vexWarn (
			"source '%s': two columns have the name '%s', which reaches only one of them", GetName (), sName.scstr () );
	};
	// A lookup by name yields one index, so a column that is not found at its own index has a
	// twin.
	for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
		if ( m_tSchema.GetFieldIndex ( m_tSchema.GetField ( i ).m_sName.cstr () ) != i )
			fnWarn ( m_tSchema.GetField ( i ).m_sName );
	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
		if ( m_tSchema.GetAttrIndex ( m_tSchema.GetAttr ( i ).m_sName.cstr () ) != i )
			fnWarn ( m_tSchema.GetAttr ( i ).m_sName );
}

bool CVexSource_Document::PrepareSchema ( CVexString & sError )
{
	WarnOfTwins ();
	const bool bWordDict = m_pDict && m_pDict->GetSettings ().m_bKeywordsDict;
	for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
		m_tSchema.SetFieldWordpart ( i, GetWordpart ( m_tSchema.GetField ( i ).m_sName.cstr (), bWordDict ) );
	// Has to come before the row and m_dDocStrings are sized below, since it works on the schema
	// that gives both sizes.
	if ( m_bIndexFieldLengths && !AddFieldLens ( m_tSchema, false, sError ) )
		return false;

	// Clears the pointer along with the old row, so Reset does not meet freed memory.
	delete[] std::exchange ( m_tCurrentDoc.m_pDynamic, nullptr );
	m_tCurrentDoc.Reset ( m_tSchema.GetRowSize () );
	// the attributes are those of stored rows, and are read as such
	m_tCurrentDoc.m_pStatic = m_tCurrentDoc.m_pDynamic;
	m_dDocStrings.Resize ( m_tSchema.GetAttrsCount () );
	return true;
}

// Zero fields are an error, while exactly VEX_MAX_FIELDS are still allowed.
bool CVexSource_Document::CheckFieldCount ( CVexString & sError ) const
{
	if ( !m_tSchema.GetFieldsCount () )
		return vexFail ( sError, "No fields in schema - will not index" );
	return m_tSchema.GetFieldsCount () <= VEX_MAX_FIELDS ||
		   vexFail ( sError, "too many fields (fields=%d, max=%d)", m_tSchema.GetFieldsCount (), VEX_MAX_FIELDS );
}

void CVexSource_Document::WarnOfSkippedIDs ()
{
	if ( m_iSkippedZeroIds )
		vexWarn ( "source %s: skipped %d document(s) with zero/NULL ids", GetName (), m_iSkippedZeroIds );
	if ( m_iSkippedMaxIds )
		vexWarn ( "source %s: skipped %d document(s) with DOCID_MAX ids", GetName (), m_iSkippedMaxIds );
	// Starts the counts anew, so a second call does not repeat the warnings.
	m_iSkippedZeroIds = m_iSkippedMaxIds = 0;
}
