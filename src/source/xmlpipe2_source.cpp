/*
 * Turns the XML output of a command into rows of fields and attributes plus a kill list, one chunk
 * at a time. NextDocument takes finished documents from the parser and calls ParseNext when there
 * are none; that either continues a stopped parser or has ParseNextChunk refill the buffer. The
 * schema may come from the configuration or from the stream, so Setup comes first, then Connect,
 * and IterateStart before the first document, since it sets the number of fields to hand out.
 */
#include "source/xmlpipe2_source.h"

#include "base/utf8_text.h"
#include "source/stream_schema.h"
#include "source/stream_source.h"
#include "source/utf8_repair.h"
#include "source/xmlpipe2_parser.h"

#include <cerrno>

namespace
{
class CVexSource_XMLPipe2 final : public CVexSource_Stream
{
public:
	CVexSource_XMLPipe2 ( const char * sName, FILE * pPipe, int iMaxFieldLen );
	bool Setup ( const CVexConfigSection & hSource, CVexString & sError );

	bool Connect ( CVexString & sError ) override;
	void Disconnect () override;
	bool HasAttrsConfigured () override { return m_tSchema.GetAttrsCount () > 0; }
	bool IterateStart ( CVexString & sError ) override;
	bool IterateKillListStart ( CVexString & sError ) override;
	bool IterateKillListNext ( uint64_t & uDocid ) override;

private:
	static constexpr int CHUNK = 1024 * 1024;
	static constexpr int MIN_FIELD_LEN = 64 * 1024;

	Xmlpipe2Parser_c m_tParser;
	bool m_bFixupUTF8 = false;
	bool m_bUTF8 = true; ///< what the stream is in
	vex::Vector_T<uint8_t> m_dBuffer;
	int64_t m_iKept = 0; ///< bytes of an incomplete character at the start of the buffer
	// Set by the first byte read and never reset, so at the end a false value means that the
	// command printed nothing.
	bool m_bParsing = false;
	bool m_bEnded = false;
	vex::Vector_T<uint8_t *> m_dFieldPtrs;
	vex::Vector_T<int> m_dDocFieldLengths;
	int64_t m_iKillListIterator = 0;

	// A stopped parser still has input to work on, so the end of the stream alone is not the end
	// of the documents.
	bool IsAtEnd () const { return m_bEnded && !m_tParser.IsStopped (); }
	bool ParseNext ( CVexString & sError );
	bool ParseNextChunk ( CVexString & sError );
	uint8_t ** NextDocument ( CVexString & sError ) override;
	const int * GetFieldLengths () const override { return m_dDocFieldLengths.Begin (); }
};

// Limits below 64 KB are raised: 0 becomes 65536.
CVexSource_XMLPipe2::CVexSource_XMLPipe2 ( const char * sName, FILE * pPipe, int iMaxFieldLen )
	: CVexSource_Stream ( sName, pPipe ),
	  m_tParser ( m_tSchema, std::max ( iMaxFieldLen, MIN_FIELD_LEN ), m_tBadIDs, m_tBadKills,
		  [this] ( CVexString & sError ) { return PrepareSchema ( sError ); } )
{
}

bool CVexSource_XMLPipe2::Setup ( const CVexConfigSection & hSource, CVexString & sError )
{
	m_bFixupUTF8 = hSource.GetInt ( "xmlpipe_fixup_utf8" ) != 0;
	for ( const auto & tKey : hSource )
	{
		const bool bField = tKey.m_tKey.Begins ( "xmlpipe_field" );
		// "xmlpipe_field_string" also begins with "xmlpipe_field", so its names are registered for
		// both a field and an attribute.
		const bool bAttr = tKey.m_tKey.Begins ( "xmlpipe_attr_" ) || tKey.m_tKey == "xmlpipe_field_string";
		// Repeated keys form a chain of values. Only the part before a colon is the name: "gid:4"
		// registers "gid".
		for ( const CVexVariant * pValue = &tKey.m_tValue; pValue; pValue = pValue->m_pNext.get () )
			m_tParser.AddSpelling (
				pValue->m_sValue.View ().substr ( 0, pValue->m_sValue.View ().find ( ':' ) ), bField, bAttr );
	}
	return vexConfigureStreamSchema (
		hSource, "xmlpipe", vexFormat ( "source '%s': ", GetName () ).cstr (), m_tSchema, sError );
}

/// The schema may be in the stream, which is therefore parsed up to its first document.
bool CVexSource_XMLPipe2::Connect ( CVexString & sError )
{
	m_dBuffer.Resize ( CHUNK );
	bool bOk = ConnectStream ( sError ) && m_tParser.Create ( sError ) && ParseNext ( sError );
	while ( bOk && !m_bEnded && !m_tParser.IsSchemaKnown () )
		bOk = ParseNext ( sError );
	return bOk;
}

void CVexSource_XMLPipe2::Disconnect ()
{
	WarnOfSkippedIDs ();
	CVexSource_Stream::Disconnect ();
	m_tParser.Free ();
	m_dBuffer.Reset ();
}

bool CVexSource_XMLPipe2::IterateStart ( CVexString & sError )
{
	m_iPlainFieldsLength = m_tSchema.GetFieldsCount ();
	return CheckFieldCount ( sError );
}

/// A few documents, or up to the end of a chunk.
bool CVexSource_XMLPipe2::ParseNext ( CVexString & sError )
{
	// A stopped parser first works off what it has, so that documents do not pile up; only then is
	// more read.
	if ( !( m_tParser.IsStopped () ? m_tParser.Continue ( sError ) : ParseNextChunk ( sError ) ) )
		return false;
	if ( !IsAtEnd () )
		return true;
	// A command may have nothing to say. An error page is well-formed, too, and must not pass for an empty set.
	return FinishCommand ( true, sError ) &&
		   ( !m_bParsing || m_tParser.HadDocset () ||
			   vexFail ( sError, "source '%s': the output has no <vexlor:docset>", GetName () ) );
}

bool CVexSource_XMLPipe2::ParseNextChunk ( CVexString & sError )
{
	const int64_t iWanted = m_dBuffer.GetLength () - m_iKept;
	const int64_t iRead = ReadStream ( m_dBuffer.Begin () + m_iKept, iWanted );
	if ( iRead < 0 )
		return vexFail ( sError, "source '%s': read error '%s'", GetName (), strerrorm ( errno ) );
	// A short read is the end. A stream of exactly 1048576 bytes thus ends with a second read,
	// which brings 0.
	m_bEnded = iRead < iWanted;
	if ( !m_bParsing )
		m_bUTF8 = vexIsXmlUTF8 ( { reinterpret_cast<const char *> ( m_dBuffer.Begin () ), size_t ( iRead ) } );
	m_bParsing |= iRead > 0;
	if ( !m_bParsing )
		return true;

	const int64_t iBytes = m_iKept + iRead;
	int64_t iComplete = iBytes;
	// A character cut by the end of the chunk is held back: of a 3-byte one with 2 bytes read,
	// these 2 are kept and the next read goes behind them.
	if ( m_bFixupUTF8 && m_bUTF8 )
		iComplete = vexRepairUTF8 ( m_dBuffer.Begin (), iBytes, m_bEnded );
	else if ( m_bFixupUTF8 )
		vexBlankControls ( m_dBuffer.Begin (), iBytes );
	if ( !m_tParser.Parse ( m_dBuffer.Begin (), int ( iComplete ), m_bEnded, sError ) )
		return false;
	m_iKept = iBytes - iComplete;
	memmove ( m_dBuffer.Begin (), m_dBuffer.Begin () + iComplete, size_t ( m_iKept ) );
	return true;
}

uint8_t ** CVexSource_XMLPipe2::NextDocument ( CVexString & sError )
{
	Xmlpipe2Parser_c::Document_t * pDocument;
	do
	{
		while ( !( pDocument = m_tParser.TakeDocument () ) )
		{
			// With a null result the ID tells two cases apart: 0 at the end of the documents, 1
			// after an error.
			m_tCurrentDoc.m_uDocID = !IsAtEnd ();
			if ( IsAtEnd () || !ParseNext ( sError ) )
				return nullptr;
		}
		m_tCurrentDoc.m_uDocID = VerifyID ( pDocument->m_uDocID );
	} while ( !m_tCurrentDoc.m_uDocID );

	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
	{
		// Lengths include a closing byte, so a length of 1 is an empty text and takes the default,
		// like an attribute beyond the end of the array.
		const bool bGiven = i < pDocument->m_dAttrs.GetLength () && pDocument->m_dAttrs[i].GetLength () > 1;
		SetAttrFromText (
			i, bGiven ? reinterpret_cast<char *> ( pDocument->m_dAttrs[i].Begin () ) : m_tParser.GetDefault ( i ) );
	}
	m_dFieldPtrs.Resize ( m_iPlainFieldsLength );
	m_dDocFieldLengths.Resize ( m_iPlainFieldsLength );
	for ( int i = 0; i < m_iPlainFieldsLength; i++ )
	{
		Xmlpipe2Parser_c::Text_t & dText = pDocument->m_dFields[i];
		m_dFieldPtrs[i] = dText.IsEmpty () ? nullptr : dText.Begin ();
		m_dDocFieldLengths[i] = dText.IsEmpty () ? 0 : int ( dText.GetLength () ) - 1;
	}
	return m_dFieldPtrs.Begin ();
}

// Kill lists may stand between documents, so the list is complete only after the last document has
// been read.
bool CVexSource_XMLPipe2::IterateKillListStart ( CVexString & )
{
	m_iKillListIterator = 0;
	return true;
}

bool CVexSource_XMLPipe2::IterateKillListNext ( uint64_t & uDocid )
{
	if ( m_iKillListIterator >= m_tParser.GetKillList ().GetLength () )
		return false;
	uDocid = m_tParser.GetKillList ()[m_iKillListIterator++];
	return true;
}
} // namespace

CVexSource * vexCreateSourceXmlpipe2 (
	const CVexConfigSection & hSource, FILE * pPipe, const char * sName, int iMaxFieldLen, CVexString & sError )
{
	auto pSource = std::make_unique<CVexSource_XMLPipe2> ( sName, pPipe, iMaxFieldLen );
	return pSource->Setup ( hSource, sError ) ? pSource.release () : nullptr;
}
