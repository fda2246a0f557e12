/*
 * Reads a pipe into one buffer, which grows to hold the longest row, and makes a document of each
 * row. Setup() works out what each column feeds; Connect(), IterateStart() and repeated calls of
 * NextDocument() follow. NextDocument() has SplitColumns() cut a row, then hands the texts on by
 * way of m_dRemap. Columns are kept as offsets from the start of the row, because ReadMore() moves
 * the row and may replace the buffer.
 */
#include "source/sv_source.h"

#include "base/whole_characters.h"
#include "source/stream_schema.h"

#include <cerrno>

bool CVexSource_BaseSV::Setup ( const CVexConfigSection & hSource, const char * sPrefix, CVexString & sError )
{
	if ( !vexConfigureStreamSchema ( hSource, sPrefix, "", m_tSchema, sError ) )
		return false;
	SetupColumns ( hSource, sPrefix );
	return true;
}

/// The columns follow the declarations of the section, whatever their keys.
void CVexSource_BaseSV::SetupColumns ( const CVexConfigSection & hSource, const char * sPrefix )
{
	m_dRemap.Add ();
	// Entry 0 is the id and feeds nothing else. A field that shares its name with an attribute
	// gets one column for both, so the second loop adds just the attributes without a field.
	for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
		m_dRemap.Add ( { m_tSchema.GetAttrIndex ( m_tSchema.GetField ( i ).m_sName.cstr () ), i } );
	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
		if ( m_tSchema.GetFieldIndex ( m_tSchema.GetAttr ( i ).m_sName.cstr () ) < 0 )
			m_dRemap.Add ( { i, -1 } );

	const CVexString sAttrKeys = vexFormat ( "%s_attr_", sPrefix );
	const CVexString sFieldKeys = vexFormat ( "%s_field", sPrefix );
	for ( const auto & tKey : hSource )
	{
		if ( !tKey.m_tKey.Begins ( sAttrKeys.cstr () ) && !tKey.m_tKey.Begins ( sFieldKeys.cstr () ) )
			continue;
		for ( const CVexVariant * pValue = &tKey.m_tValue; pValue; pValue = pValue->m_pNext.get () )
		{
			// The name ends at the colon: "Gid:4" is looked up as "gid". Without a colon, find()
			// gives npos and the whole value is taken.
			std::string_view sValue = pValue->m_sValue.View ();
			CVexString sName ( sValue.substr ( 0, sValue.find ( ':' ) ) );
			sName.ToLower ();
			const int iField = m_tSchema.GetFieldIndex ( sName.scstr () );
			const int iAttr = m_tSchema.GetAttrIndex ( sName.scstr () );
			for ( ColumnRemap_t & tColumn : m_dRemap )
				if ( ( iField >= 0 && tColumn.m_iField == iField ) || ( iAttr >= 0 && tColumn.m_iAttr == iAttr ) )
					tColumn.m_iTag = pValue->m_iOrdinal;
		}
	}
	// The id has to stay column 0, so sorting starts behind it. The tags bring back the order of
	// the section, which the schema lost by grouping the declarations by key.
	std::stable_sort ( m_dRemap.begin () + 1, m_dRemap.end () );
	m_dColumns.Resize ( m_dRemap.GetLength () );
	m_dFields.Resize ( m_tSchema.GetFieldsCount () );
	m_dFieldLengths.Resize ( m_tSchema.GetFieldsCount () );
}

bool CVexSource_BaseSV::Connect ( CVexString & sError )
{
	const int iAttrs = m_tSchema.GetAttrsCount ();
	if ( !ConnectStream ( sError ) )
		return false;
	// Counts the attributes that ConnectStream() added. m_dRemap dates from Setup(), so rows need
	// no columns for them.
	m_iAutoCount = m_tSchema.GetAttrsCount () - iAttrs;
	m_dBuf.Resize ( START_BUFFER );
	return true;
}

void CVexSource_BaseSV::Disconnect ()
{
	CVexSource_Stream::Disconnect ();
	m_dBuf.Reset ();
}

bool CVexSource_BaseSV::IterateStart ( CVexString & sError )
{
	static constexpr uint8_t BYTE_ORDER_MARK[] = { 0xEF, 0xBB, 0xBF };

	if ( !CheckFieldCount ( sError ) )
		return false;
	m_iPlainFieldsLength = m_tSchema.GetFieldsCount ();
	m_iLine = 0;
	m_iDataStart = m_iDocStart = m_iBufUsed = 0;
	if ( !ReadMore () )
	{
		if ( m_iReadError )
			return vexFail ( sError, "source '%s': read error '%s'", GetName (), strerrorm ( m_iReadError ) );
		// If the command failed, its message explains the lack of rows; "no rows" is left for one
		// that ended well.
		return FinishCommand ( false, sError ) && vexFail ( sError, "source '%s': no rows", GetName () );
	}
	// Blanks instead of the mark keep the offsets unchanged. ReadStream() goes on after short
	// reads, so the mark cannot be split here.
	if ( m_iBufUsed > 3 && !memcmp ( m_dBuf.Begin (), BYTE_ORDER_MARK, 3 ) )
		memset ( m_dBuf.Begin (), ' ', 3 );
	return true;
}

bool CVexSource_BaseSV::ReadMore ()
{
	// Moving the current row to the front makes room first. Only a row that fills the whole buffer
	// doubles it, from 256 KB to exactly 1 GB, where EFBIG ends the reading. ReadStream() is thus
	// asked for at least one byte, and 0 means the end of the stream.
	if ( m_iDocStart )
	{
		m_iBufUsed -= m_iDocStart;
		memmove ( m_dBuf.Begin (), GetRow (), size_t ( m_iBufUsed ) );
		m_iDocStart = 0;
	}
	else if ( m_iBufUsed == m_dBuf.GetLength () )
	{
		if ( m_iBufUsed == MAX_BUFFER )
		{
			m_iReadError = EFBIG;
			return false;
		}
		m_dBuf.Resize ( 2 * m_iBufUsed );
	}
	const int64_t iRead = ReadStream ( m_dBuf.Begin () + m_iBufUsed, m_dBuf.GetLength () - m_iBufUsed );
	if ( iRead < 0 )
		m_iReadError = errno;
	m_iBufUsed += std::max ( iRead, int64_t ( 0 ) );
	return iRead > 0;
}

bool CVexSource_BaseSV::StartRow ()
{
	m_iFound = 0;
	m_iDocStart = m_iDataStart;
	while ( true )
	{
		while ( GetRowBytes () && ( *GetRow () == '\n' || *GetRow () == '\r' || !*GetRow () ) )
			m_iDocStart++;
		if ( GetRowBytes () )
			return true;
		if ( !ReadMore () )
			return false;
	}
}

int CVexSource_BaseSV::AddColumn ( int64_t iStart, int64_t iLength )
{
	// The zero overwrites the byte behind the column, so the caller must have buffered that byte
	// and be done with it.
	GetRow ()[iStart + iLength] = '\0';
	if ( m_iFound < GetColumns () )
		m_dColumns[m_iFound] = { iStart, iLength };
	return ++m_iFound;
}

CVexSource_BaseSV::Row_e CVexSource_BaseSV::FinishRow ( int64_t iNext, CVexString & sError )
{
	m_iDataStart = m_iDocStart + iNext;
	if ( m_iFound == GetColumns () )
		return Row_e::COMPLETE;
	// The id of this row is not read yet: docid is that of the document before, or 0 on the first
	// row.
	vexFail ( sError, "source '%s': not all columns found (found=%d, total=%d, line=%d, docid=%lu)", GetName (),
		m_iFound, GetColumns (), m_iLine, m_tCurrentDoc.m_uDocID );
	return Row_e::FAILED;
}

/// Called when no more is read: a row without its end is incomplete.
CVexSource_BaseSV::Row_e CVexSource_BaseSV::EndOfData ( CVexString & sError )
{
	// a command that broke off is why its last row is not whole
	if ( !m_iReadError && !FinishCommand ( false, sError ) )
		return Row_e::FAILED;
	// A row with some columns cut lacks its line end. Trailing blanks are no row, but a lone "2"
	// goes to FinishRow(), which fails it with found=0.
	const uint8_t * pRow = GetRow ();
	if ( m_iReadError || m_iFound )
		return FailAtEnd ( sError );
	if ( std::all_of ( pRow, pRow + GetRowBytes (), vexIsSpace ) )
		return Row_e::END;
	return FinishRow ( GetRowBytes (), sError );
}

CVexSource_BaseSV::Row_e CVexSource_BaseSV::FailAtEnd ( CVexString & sError )
{
	if ( m_iReadError )
		vexFail ( sError, "source '%s': read error '%s' (line=%d, docid=%lu)", GetName (), strerrorm ( m_iReadError ),
			m_iLine, m_tCurrentDoc.m_uDocID );
	else
		vexFail ( sError, "source '%s': the last row has no line end (line=%d, docid=%lu)", GetName (), m_iLine,
			m_tCurrentDoc.m_uDocID );
	return Row_e::FAILED;
}

uint8_t ** CVexSource_BaseSV::NextDocument ( CVexString & sError )
{
	const Row_e eRow = SplitColumns ( sError );
	// Set after SplitColumns(), whose messages name the previous document. When null is returned,
	// 0 marks the end of the data and 1 a failure.
	m_tCurrentDoc.m_uDocID = eRow != Row_e::END;
	if ( eRow != Row_e::COMPLETE )
		return nullptr;

	const char * sRow = reinterpret_cast<const char *> ( GetRow () );
	if ( !m_dColumns[0].m_iLength )
	{
		vexFail ( sError, "source '%s': no doc_id found (line=%d)", GetName (), m_iLine );
		return nullptr;
	}
	const char * sID = sRow + m_dColumns[0].m_iStart;
	const uint64_t uDocID = m_tBadIDs.ReadID ( sID );
	if ( !uDocID )
	{
		vexFail ( sError, "source '%s': invalid doc_id found: '%.*s' (line=%d)", GetName (), vexCutLength ( sID, 64 ),
			sID, m_iLine );
		return nullptr;
	}
	m_tCurrentDoc.m_uDocID = uDocID;

	for ( int i = 1; i < GetColumns (); i++ )
	{
		const char * sText = sRow + m_dColumns[i].m_iStart;
		CheckEncoding (
			{ sText, size_t ( m_dColumns[i].m_iLength ) }, "rows are read as UTF-8; let the command convert them" );
		const int iField = m_dRemap[i].m_iField;
		if ( m_dRemap[i].m_iAttr >= 0 )
			SetAttrFromText ( m_dRemap[i].m_iAttr, sText );
		if ( iField < 0 )
			continue;
		// The pointer leads into m_dBuf, so it holds only until the next row is read. strlen()
		// ends the field at a zero byte inside the text, even if the column is longer.
		m_dFields[iField] = GetRow () + m_dColumns[i].m_iStart;
		m_dFieldLengths[iField] = int ( strlen ( sText ) );
	}
	m_iLine++;
	return m_dFields.Begin ();
}

CVexSource * SetupSource ( CVexSource_BaseSV * pSource, const CVexConfigSection & hSource, const char * sType )
{
	// Until Setup() succeeds the source is owned here, so a failure deletes it and its destructor
	// closes the pipe.
	std::unique_ptr<CVexSource_BaseSV> tOwner ( pSource );
	CVexString sError;
	if ( pSource->Setup ( hSource, sType, sError ) )
		return tOwner.release ();
	printf ( "ERROR: %s: %s\n", sType, sError.cstr () );
	return nullptr;
}
