/*
 * Runs expat, loaded at run time, over a stream that comes in chunks, and gathers documents and
 * killed ids from its callbacks. Create has to come first; then Parse and Continue let expat call
 * StartElement, Characters and EndElement, which keep the place in the markup in flags and collect
 * text in m_dValue. A finished value goes to the columns of m_tDocument, and a finished document
 * to m_dParsed, which TakeDocument has to drain before parsing goes on. The first error stays in
 * m_sError, turns those three callbacks into no-ops and comes out of CheckParsed.
 */
#include "source/xmlpipe2_parser.h"

#include "base/log.h"
#include "base/utf8_text.h"
#include "source/client_library.h"
#include "source/utf8_repair.h"

#include <cerrno>
#include <expat.h>
#include <iconv.h>

namespace
{
// The members stand in the order of the names in InitDynamicExpat, where nothing but the place
// pairs a name with its pointer. A new function has to go to the same place in both.
struct Expat_t
{
	decltype ( &XML_ParserFree ) ParserFree;
	decltype ( &XML_Parse ) Parse;
	decltype ( &XML_StopParser ) StopParser;
	decltype ( &XML_ResumeParser ) ResumeParser;
	XML_Size ( *GetCurrentColumnNumber ) ( XML_Parser ); // newer headers warn of their names
	XML_Size ( *GetCurrentLineNumber ) ( XML_Parser );
	XML_Index ( *GetCurrentByteIndex ) ( XML_Parser );
	decltype ( &XML_GetErrorCode ) GetErrorCode;
	decltype ( &XML_ErrorString ) ErrorString;
	decltype ( &XML_ParserCreate ) ParserCreate;
	decltype ( &XML_SetUserData ) SetUserData;
	decltype ( &XML_SetElementHandler ) SetElementHandler;
	decltype ( &XML_SetCharacterDataHandler ) SetCharacterDataHandler;
	decltype ( &XML_SetUnknownEncodingHandler ) SetUnknownEncodingHandler;
	decltype ( &XML_SetExternalEntityRefHandler ) SetExternalEntityRefHandler;
	decltype ( &XML_SetSkippedEntityHandler ) SetSkippedEntityHandler;
};
Expat_t g_tExpat;

bool InitDynamicExpat ()
{
	// Static, so that the library stays loaded behind the pointers in g_tExpat for as long as
	// parsers may use them.
	static CVexDynamicLibrary tLibrary ( "libexpat.so.1" );
	return LoadFunctions ( tLibrary, g_tExpat,
		{ "XML_ParserFree", "XML_Parse", "XML_StopParser", "XML_ResumeParser", "XML_GetCurrentColumnNumber",
			"XML_GetCurrentLineNumber", "XML_GetCurrentByteIndex", "XML_GetErrorCode", "XML_ErrorString",
			"XML_ParserCreate", "XML_SetUserData", "XML_SetElementHandler", "XML_SetCharacterDataHandler",
			"XML_SetUnknownEncodingHandler", "XML_SetExternalEntityRefHandler", "XML_SetSkippedEntityHandler" } );
}

/// Tells expat what each byte of an encoding stands for. Only encodings of single bytes can be told.
int HandleUnknownEncoding ( void *, const char * sEncoding, XML_Encoding * pInfo )
{
	// the byte order is named, else a byte order mark would come first
	iconv_t pConversion = iconv_open ( "UTF-16BE", sEncoding );
	if ( pConversion == iconv_t ( -1 ) )
		return XML_STATUS_ERROR;
	bool bSingleBytes = true;
	// Each byte is converted by itself. In windows-1251 the byte 0xC0 gives 0x04 0x10, so its map
	// entry becomes 0x0410; a byte that can't be converted gets 0, a character that XML does not
	// allow.
	for ( int i = 0; i < 256; i++ )
	{
		errno = 0;
		char cByte = char ( i );
		char * pIn = &cByte;
		size_t uIn = 1;
		uint8_t dOut[4] = {};
		char * pOut = reinterpret_cast<char *> ( dOut );
		size_t uOut = sizeof ( dOut );
		// a letter that a sign may follow is kept back until a call without input
		const bool bConverted = iconv ( pConversion, &pIn, &uIn, &pOut, &uOut ) != size_t ( -1 ) &&
								iconv ( pConversion, nullptr, nullptr, &pOut, &uOut ) != size_t ( -1 );
		pInfo->map[i] = bConverted ? dOut[0] << 8 | dOut[1] : 0;
		// EINVAL says that the input ended inside a character. One such byte refuses the whole
		// encoding, while a byte that just has no meaning does not.
		bSingleBytes &= bConverted || errno != EINVAL; // the first byte of several
	}
	iconv_close ( pConversion );
	if ( !bSingleBytes )
		return XML_STATUS_ERROR;
	// Expat needs a convert function for negative map entries other than -1, and the entries made
	// above are 0 to 65535.
	pInfo->data = nullptr;
	pInfo->convert = nullptr;
	pInfo->release = nullptr;
	return XML_STATUS_OK;
}
} // namespace

// The order is that of TAGS in LookupXmlTag, which casts an index to this type. NONE has to stay
// last, as it also serves as the number of tags.
enum class Xmlpipe2Parser_c::Tag_e
{
	DOCSET,
	SCHEMA,
	FIELD,
	ATTR,
	DOCUMENT,
	KILLLIST,
	NONE
};

// The schema and both collections of bad values are kept by reference, so they have to outlive the
// parser.
Xmlpipe2Parser_c::Xmlpipe2Parser_c ( CVexSchema & tSchema, int iMaxValue, BadValues_c & tBadIDs,
	BadValues_c & tBadKills, std::function<bool ( CVexString & sError )> fnSchemaChanged )
	: m_tSchema ( tSchema ), m_iMaxValue ( iMaxValue ), m_tBadIDs ( tBadIDs ), m_tBadKills ( tBadKills ),
	  m_fnSchemaChanged ( std::move ( fnSchemaChanged ) )
{
}

void Xmlpipe2Parser_c::Free ()
{
	// The pointer is cleared along with the parser, so the destructor may call this again after an
	// explicit call.
	if ( m_pParser )
		g_tExpat.ParserFree ( std::exchange ( m_pParser, nullptr ) );
	m_tDocument = {};
	m_dParsed.Reset ();
	m_dValue.Reset ();
	m_dLent.Reset ();
}

// LookupElement reads the spellings when it first meets a name and keeps the answer, so they have
// to be here by then.
void Xmlpipe2Parser_c::AddSpelling ( std::string_view sName, bool bField, bool bAttr )
{
	if ( bField )
		m_dFieldSpellings.Add ( CVexString ( sName ) );
	if ( bAttr )
		m_dAttrSpellings.Add ( CVexString ( sName ) );
}

bool Xmlpipe2Parser_c::Create ( CVexString & sError )
{
	if ( !InitDynamicExpat () )
		return vexFail ( sError, "xmlpipe: failed to load libexpat library (tried libexpat.so.1)" );
	// With no encoding given, expat goes by the byte order mark or the XML declaration, and asks
	// HandleUnknownEncoding about names it does not know itself.
	m_pParser = g_tExpat.ParserCreate ( nullptr );
	if ( !m_pParser )
		return vexFail ( sError, "xmlpipe: failed to create XML parser" );
	// Expat hands this pointer back to the callbacks, so the object must not move while the parser
	// lives.
	g_tExpat.SetUserData ( m_pParser, this );
	g_tExpat.SetElementHandler (
		m_pParser,
		[] ( void * pSelf, const char * sName, const char ** dAttrs )
		{ static_cast<Xmlpipe2Parser_c *> ( pSelf )->StartElement ( sName, dAttrs ); },
		[] ( void * pSelf, const char * sName ) { static_cast<Xmlpipe2Parser_c *> ( pSelf )->EndElement ( sName ); } );
	g_tExpat.SetCharacterDataHandler ( m_pParser, [] ( void * pSelf, const char * sText, int iLength )
		{ static_cast<Xmlpipe2Parser_c *> ( pSelf )->Characters ( sText, iLength ); } );
	g_tExpat.SetUnknownEncodingHandler ( m_pParser, HandleUnknownEncoding, nullptr );
	// This handler gets the parser itself in place of the user data. XML_GetUserData is a macro
	// that reads the pointer out of the parser, so it needs no entry in Expat_t.
	g_tExpat.SetExternalEntityRefHandler ( m_pParser,
		[] ( XML_Parser pParser, const char *, const char *, const char * sAddress, const char * ) -> int
		{ return static_cast<Xmlpipe2Parser_c *> ( XML_GetUserData ( pParser ) )->ExternalEntity ( sAddress ); } );
	g_tExpat.SetSkippedEntityHandler ( m_pParser, [] ( void * pSelf, const char * sName, int iInDeclarations )
		{ static_cast<Xmlpipe2Parser_c *> ( pSelf )->SkippedEntity ( sName, iInDeclarations != 0 ); } );
	return true;
}

bool Xmlpipe2Parser_c::Parse ( const uint8_t * pText, int iLength, bool bFinal, CVexString & sError )
{
	return CheckParsed (
		g_tExpat.Parse ( m_pParser, reinterpret_cast<const char *> ( pText ), iLength, bFinal ), sError );
}

// Works only on a suspended parser, that is while IsStopped is true; expat answers anything else
// with an error.
bool Xmlpipe2Parser_c::Continue ( CVexString & sError )
{
	return CheckParsed ( g_tExpat.ResumeParser ( m_pParser ), sError );
}

bool Xmlpipe2Parser_c::CheckParsed ( int iStatus, CVexString & sError )
{
	m_bStopped = iStatus == XML_STATUS_SUSPENDED;
	// Our own error goes first. Error does not stop expat, so the status may be fine in spite of
	// it, or be a mere consequence, as after a refused external entity.
	if ( IsBroken () )
		return vexFail ( sError, "%s", m_sError.cstr () );
	if ( iStatus != XML_STATUS_ERROR )
		return true;
	return vexFail ( sError, "source '%s': XML parse error: %s (line=%d, pos=%d, docid=%lu)", m_tSchema.GetName (),
		g_tExpat.ErrorString ( g_tExpat.GetErrorCode ( m_pParser ) ), GetLine (), GetColumn (), m_uLastParsedID );
}

// With three parsed documents, three calls give entries 0 to 2; the fourth gives null and empties
// the array for the next batch. Without that last call new documents would pile up behind the
// taken ones.
Xmlpipe2Parser_c::Document_t * Xmlpipe2Parser_c::TakeDocument ()
{
	if ( m_iTaken < m_dParsed.GetLength () )
		return &m_dParsed[m_iTaken++];
	m_iTaken = 0;
	// texts take the memory of earlier ones, but not for good that of a large entity
	if ( m_dParsed.GetLimit () > MAX_PARSED )
		m_dParsed.Reset ();
	m_dParsed.Resize ( 0 );
	return nullptr;
}

// AddColumn alone fills the defaults, so a configured schema has none and gets null here.
const char * Xmlpipe2Parser_c::GetDefault ( int iAttr ) const
{
	return iAttr < m_dDefaultAttrs.GetLength () ? m_dDefaultAttrs[iAttr].cstr () : nullptr;
}

// The prefix with "attr" behind it stops at index 3, ATTR. With an unknown word behind it the loop
// runs up to 6, which is NONE, and the name is treated like that of a plain element.
Xmlpipe2Parser_c::Tag_e Xmlpipe2Parser_c::LookupXmlTag ( const char * sName )
{
	static constexpr std::string_view PREFIX = "vexlor:";
	static constexpr const char * TAGS[] = { "docset", "schema", "field", "attr", "document", "killlist" };
	if ( strncmp ( sName, PREFIX.data (), PREFIX.size () ) )
		return Tag_e::NONE;
	int iTag = 0;
	while ( iTag < int ( Tag_e::NONE ) && strcmp ( sName + PREFIX.size (), TAGS[iTag] ) )
		iTag++;
	return Tag_e ( iTag );
}

void Xmlpipe2Parser_c::StartElement ( const char * sName, const char ** dAttrs )
{
	if ( IsBroken () )
		return;
	// Whatever element starts uses up the flag, so a schema passes only as the very first element
	// in the first docset.
	const bool bFirst = std::exchange ( m_bFirstTagAfterDocset, false );
	switch ( LookupXmlTag ( sName ) )
	{
	case Tag_e::DOCSET:
		m_bInDocset = true;
		// a schema in a second one would change under the documents
		m_bFirstTagAfterDocset = !std::exchange ( m_bHadDocset, true );
		return;
	case Tag_e::SCHEMA:
		if ( !bFirst )
			return Error ( "<vexlor:schema> is allowed immediately after <vexlor:docset> only" );
		return StartSchema ();
	case Tag_e::FIELD:
		if ( !m_bInSchema )
			return Error ( "<vexlor:field> is allowed inside <vexlor:schema> only" );
		return AddSchemaField ( dAttrs );
	case Tag_e::ATTR:
		if ( !m_bInSchema )
			return Error ( "<vexlor:attr> is allowed inside <vexlor:schema> only" );
		return AddSchemaAttr ( dAttrs );
	case Tag_e::DOCUMENT: return StartDocument ( dAttrs );
	case Tag_e::KILLLIST:
		if ( !m_bInDocset || m_bInSchema || m_bInDocument )
			return Error ( "<vexlor:killlist> is not allowed inside <vexlor:schema> or <vexlor:document>" );
		m_bInKillList = true;
		return;
	case Tag_e::NONE: break;
	}

	if ( m_bInKillList )
	{
		// Markup inside an id is counted, so that its end tag is not taken for that of the id. Its
		// text still counts: 1, then a nested element with 2, reads as 12.
		if ( m_bInId )
			m_iElementDepth++;
		else if ( strcmp ( sName, "id" ) )
			Error ( "only 'id' is allowed inside <vexlor:killlist>" );
		else
		{
			m_bInId = true;
			m_dValue.Resize ( 0 );
		}
	}
	else if ( m_bInDocument )
		StartValue ( sName );
}

/// Texts take the memory of earlier ones. Long ones give it back, else each column would keep that of its longest.
void Xmlpipe2Parser_c::PrepareTexts ( vex::Vector_T<Text_t> & dTexts, int iCount )
{
	static constexpr int64_t MAX_KEPT = 4 * 1024 * 1024; ///< by all documents
	dTexts.Resize ( iCount );
	// 4 MB for 16 documents leave 262144 bytes for each. With 4 columns a text may thus keep up to
	// 65536 bytes of memory; a larger buffer is given back.
	for ( Text_t & dText : dTexts )
		if ( dText.GetLimit () * iCount > MAX_KEPT / MAX_PARSED )
			dText.Reset ();
		else
			dText.Resize ( 0 );
}

void Xmlpipe2Parser_c::StartDocument ( const char ** dAttrs )
{
	const char * sWhere = nullptr;
	if ( !m_bInDocset || m_bInSchema )
		sWhere = "<vexlor:schema>";
	else if ( m_bInKillList )
		sWhere = "<vexlor:killlist>";
	else if ( m_bInDocument )
		sWhere = "<vexlor:document>";
	if ( sWhere )
		return Error ( "malformed source, <vexlor:document> found inside %s", sWhere );
	if ( !m_tSchema.GetFieldsCount () && !m_tSchema.GetAttrsCount () )
		return Error ( "no schema configured, and no embedded schema found" );

	m_bInDocument = true;
	// EndElement compares this with the place of the end tag to see whether the document came out
	// of an entity.
	m_iDocumentStart = g_tExpat.GetCurrentByteIndex ( m_pParser );
	// After the swap in EndElement m_tDocument may hold texts of an earlier document. They have to
	// be emptied, as an empty text is what marks a column as not given.
	PrepareTexts ( m_tDocument.m_dFields, m_tSchema.GetFieldsCount () );
	PrepareTexts ( m_tDocument.m_dAttrs, m_tSchema.GetAttrsCount () );

	// Expat gives names and values by turns. Just the first pair is looked at, so the id has to
	// come before other attributes; an id that is read as 0 counts as missing.
	m_tDocument.m_uDocID = dAttrs[0] && !strcmp ( dAttrs[0], "id" ) ? m_tBadIDs.ReadID ( dAttrs[1] ) : 0;
	if ( !m_tDocument.m_uDocID )
		Error ( "attribute 'id' required in <vexlor:document>" );
}

/// Markup inside a value is dropped, its text is kept.
void Xmlpipe2Parser_c::StartValue ( const char * sName )
{
	// While m_pElement is set, a start tag is markup inside the value. The depth lets EndElement
	// tell its end from the end of the value.
	if ( m_pElement )
	{
		m_iElementDepth++;
		return;
	}
	// The reference points into m_dElements, which grows in LookupElement alone. That is not
	// called while a value is open, so m_pElement stays valid until EndValue clears it.
	Element_t & tElement = LookupElement ( sName );
	if ( tElement.m_iField < 0 && tElement.m_iAttr < 0 )
		m_bInIgnoredTag = true;
	else
		m_pElement = &tElement;
}

Xmlpipe2Parser_c::Element_t & Xmlpipe2Parser_c::LookupElement ( const char * sName )
{
	// documents repeat the order of their elements, so the next one is mostly next here too
	const int iElements = int ( m_dElements.GetLength () );
	// Tries the element behind the last one, and the first one again after the end: with title and
	// price known, price is tried after title and title after price. A wrong guess costs one
	// comparison before the search by name.
	m_iLastElement = m_iLastElement + 1 < iElements ? m_iLastElement + 1 : 0;
	if ( iElements && m_dElements[m_iLastElement].m_sName == sName )
		return m_dElements[m_iLastElement];
	m_iLastElement = m_tElementNames.Find ( sName );
	if ( m_iLastElement >= 0 )
		return m_dElements[m_iLastElement];
	// Each new name goes to both m_tElementNames and m_dElements, so an index from one is good for
	// the other.
	m_iLastElement = m_tElementNames.Add ( sName );
	CVexString sLower ( sName );
	sLower.ToLower ();
	// The columns found are kept for the whole stream. That holds because a schema can't start
	// once a document has been met.
	Element_t & tElement =
		m_dElements.Add ( { sName, m_tSchema.GetFieldIndex ( sName ), m_tSchema.GetAttrIndex ( sLower.cstr () ),
			m_dFieldSpellings.Contains ( sName ), m_dAttrSpellings.Contains ( sName ), false } );
	// Reached just once for a name, so an unknown element that comes in each document gives a
	// single warning.
	if ( tElement.m_iField < 0 && tElement.m_iAttr < 0 )
		vexWarn ( "%s", DecorateMessage ( "unknown field/attribute '%s'; ignored", sName ).cstr () );
	return tElement;
}

// The end of the 16th document suspends expat in a way that Continue can resume. When the end tag
// has the same byte index as the start tag, the document came from an entity and expat runs on, so
// m_dParsed can grow beyond 16.
void Xmlpipe2Parser_c::EndElement ( const char * sName )
{
	if ( IsBroken () )
		return;
	m_bInIgnoredTag = false;
	switch ( LookupXmlTag ( sName ) )
	{
	case Tag_e::DOCSET: m_bInDocset = false; return;
	case Tag_e::SCHEMA:
		// The callback completes the schema here, before a document can use it; if it fails, its
		// message becomes the error of the parse.
		if ( std::exchange ( m_bInSchema, false ) )
			if ( CVexString sError; !m_fnSchemaChanged ( sError ) )
				Error ( "%s", sError.cstr () );
		return;
	case Tag_e::DOCUMENT:
		m_bInDocument = false;
		// Has to come before the swap, since it writes to m_tDocument.
		UseLent ();
		m_uLastParsedID = m_tDocument.m_uDocID;
		// Swapping hands the texts over without a copy and gives m_tDocument the buffers of the
		// entry it replaces.
		std::swap ( m_tDocument, m_dParsed.Add () );
		// Stopped in an entity inside another one, expat 2.5 forgets the rest of the outer one. All that comes from an
		// entity has the place of its reference.
		if ( m_dParsed.GetLength () >= MAX_PARSED && g_tExpat.GetCurrentByteIndex ( m_pParser ) != m_iDocumentStart )
			g_tExpat.StopParser ( m_pParser, XML_TRUE );
		return;
	case Tag_e::KILLLIST: m_bInKillList = false; return;
	case Tag_e::FIELD:
	case Tag_e::ATTR:
	case Tag_e::NONE: break;
	}

	if ( m_iElementDepth )
		m_iElementDepth--;
	else if ( m_bInId )
	{
		// ReadID takes a string that ends in a zero byte. Ids share m_dValue with the values of
		// documents and so are cut at the same length.
		m_dValue.Add ( '\0' );
		m_dKillList.Add ( m_tBadKills.ReadID ( reinterpret_cast<char *> ( m_dValue.Begin () ) ) );
		m_dValue.Resize ( 0 );
		m_bInId = m_bCut = false;
	}
	else if ( m_bInDocument && m_pElement )
		EndValue ();
}

// Take a field spelt Title and an attribute spelt title, where both elements match both columns.
// Title goes straight to the field and is lent to the attribute, title the other way round. If
// both come, UseLent drops what was lent; if one is missing, its column takes the text of the
// other.
void Xmlpipe2Parser_c::EndValue ()
{
	// With this byte even an empty element gives a text of length 1, which differs from a column
	// that was not given.
	m_dValue.Add ( '\0' );
	const Element_t & tElement = *m_pElement;
	if ( tElement.m_iField >= 0 )
	{
		// texts of one field go together, however its elements are spelt
		if ( tElement.m_bOwnField || !tElement.m_bOwnAttr )
			AddToField ( tElement, m_dValue );
		else
			Lend ( false );
	}
	if ( tElement.m_iAttr >= 0 )
	{
		if ( tElement.m_bOwnAttr )
			SetAttr ( tElement, m_dValue );
		else
			Lend ( true );
	}
	m_dValue.Resize ( 0 );
	m_bCut = false;
	m_pElement = nullptr;
}

// "A" makes a blank, A and the zero byte. A following "B" turns that zero byte into a blank and is
// appended, which gives " A B" with one zero byte at the end.
void Xmlpipe2Parser_c::AddToField ( const Element_t & tElement, const Text_t & dText )
{
	Text_t & dField = m_tDocument.m_dFields[tElement.m_iField];
	if ( dField.IsEmpty () )
		dField.Add ( ' ' );
	else
		dField.Last () = ' ';
	dField.Append ( dText );
}

void Xmlpipe2Parser_c::SetAttr ( const Element_t & tElement, const Text_t & dText )
{
	Text_t & dAttr = m_tDocument.m_dAttrs[tElement.m_iAttr];
	// Length 1 is just the zero byte, so an empty first value gives way to a later one; otherwise
	// the first value stays.
	if ( dAttr.GetLength () > 1 )
		return vexWarn ( "duplicate attribute node <%s> - using first value", tElement.m_sName.cstr () );
	dAttr.Resize ( 0 );
	dAttr.Append ( dText );
}

void Xmlpipe2Parser_c::Lend ( bool bAttr )
{
	Lent_t & tLent = m_dLent.Add ();
	// An index and not a pointer, because later elements of the document may make m_dElements grow
	// and move.
	tLent.m_iElement = m_pElement - m_dElements.Begin ();
	tLent.m_bAttr = bAttr;
	tLent.m_dText.Resize ( 0 );
	tLent.m_dText.Append ( m_dValue );
}

/// Columns without an element of their own take what others lend.
void Xmlpipe2Parser_c::UseLent ()
{
	// What is needed is settled for all before a text is moved. In a single pass the first text
	// lent to a field would fill it, and a second one for the same field would be lost.
	for ( Lent_t & tLent : m_dLent )
	{
		const Element_t & tElement = m_dElements[tLent.m_iElement];
		tLent.m_bNeeded = tLent.m_bAttr ? m_tDocument.m_dAttrs[tElement.m_iAttr].IsEmpty ()
										: m_tDocument.m_dFields[tElement.m_iField].IsEmpty ();
	}
	// An attribute value that is not needed still goes to SetAttr if its element is no field's
	// own. There it is reported as a duplicate, or taken if the first one was empty.
	for ( const Lent_t & tLent : m_dLent )
	{
		const Element_t & tElement = m_dElements[tLent.m_iElement];
		if ( !tLent.m_bAttr && tLent.m_bNeeded )
			AddToField ( tElement, tLent.m_dText );
		// a value that has no other place is worth a warning
		else if ( tLent.m_bAttr && ( tLent.m_bNeeded || !tElement.m_bOwnField ) )
			SetAttr ( tElement, tLent.m_dText );
	}
	m_dLent.Resize ( 0 );
}

void Xmlpipe2Parser_c::Characters ( const char * sText, int iLength )
{
	if ( IsBroken () )
		return;
	if ( m_bInIgnoredTag )
		return;
	if ( !m_bInDocset )
		return UnexpectedCharacters ( sText, iLength, "outside of <vexlor:docset>" );
	if ( !m_bInSchema && !m_bInDocument && !m_bInKillList )
		return UnexpectedCharacters ( sText, iLength, "outside of <vexlor:schema> and <vexlor:document>" );
	// Expat may give one text in several pieces, so they are appended until the end tag comes.
	if ( m_pElement || m_bInId )
	{
		const VecTraits_T<const uint8_t> dText ( reinterpret_cast<const uint8_t *> ( sText ), iLength );
		// One byte is left for the final zero. With a limit of 100 and 90 bytes collected, a piece
		// of 9 fits and one of 10 goes to CutValue; after a cut, shorter pieces go there too and
		// are dropped.
		if ( m_dValue.GetLength () + iLength < m_iMaxValue && !m_bCut )
			m_dValue.Append ( dText );
		else
			CutValue ( dText );
	}
	else if ( !m_bInKillList )
		UnexpectedCharacters ( sText, iLength, m_bInDocument ? "inside <vexlor:document>" : "inside <vexlor:schema>" );
}

/// Nothing is fetched for a stream: it could name any file or address. Without the text documents may be missing.
bool Xmlpipe2Parser_c::ExternalEntity ( const char * sAddress )
{
	// The text of an ignored element is dropped anyway, so nothing is lost without the entity.
	if ( m_bInIgnoredTag )
		return true;
	Error (
		"the text of an entity lies outside of the stream, in '%s'; let the command put it in, as 'xmllint --noent' "
		"does",
		sAddress );
	// Makes expat end with an error of its own, but CheckParsed reports the one set above.
	return false;
}

void Xmlpipe2Parser_c::SkippedEntity ( const char * sName, bool bInDeclarations )
{
	// The flag is tested last, so an entity that is passed over for another reason does not use up
	// the single warning.
	if ( IsBroken () || m_bInIgnoredTag || bInDeclarations || std::exchange ( m_bSkippedEntity, true ) )
		return;
	vexWarn ( "%s", DecorateMessage ( "entity '%s' is left out, and so are others whose text is unknown: declarations "
									  "outside of the stream are not read",
						sName )
						.cstr () );
}

void Xmlpipe2Parser_c::UnexpectedCharacters ( const char * sText, int iLength, const char * sWhere )
{
	static constexpr int SHOWN = 64;
	// White space between tags is normal and passes silently. The text has no zero byte at its
	// end, hence the length in the format.
	if ( !std::all_of ( sText, sText + iLength, vexIsSpace ) )
		vexWarn ( "source '%s': unexpected string '%.*s' (line=%d, pos=%d) %s", m_tSchema.GetName (),
			std::min ( iLength, SHOWN ), sText, GetLine (), GetColumn (), sWhere );
}

/// Of a text that does not fit. What comes behind it might, but does not belong there.
void Xmlpipe2Parser_c::CutValue ( VecTraits_T<const uint8_t> dText )
{
	if ( std::exchange ( m_bCut, true ) )
		return;
	// With a limit of 100 and 90 bytes collected, 9 more are taken. The caller comes here first
	// with a piece of at least 10, so this does not read beyond it.
	m_dValue.Append ( { dText.Begin (), m_iMaxValue - 1 - m_dValue.GetLength () } );
	// Expat gives UTF-8, so the cut may fall inside a character of several bytes.
	m_dValue.Resize ( vexGetWholeLength ( m_dValue ) );
	WarnTooLong ();
}

void Xmlpipe2Parser_c::WarnTooLong ()
{
	// An id has no m_pElement and is cut without a warning. The flag stays with the element, so
	// each name warns once in a stream.
	if ( !m_pElement || std::exchange ( m_pElement->m_bTooLong, true ) )
		return;
	const CVexColumnInfo & tColumn = m_pElement->m_iField >= 0 ? m_tSchema.GetField ( m_pElement->m_iField )
															   : m_tSchema.GetAttr ( m_pElement->m_iAttr );
	vexWarn ( "source '%s': field/attribute '%s' length exceeds max length (line=%d, pos=%d, docid=%lu)",
		m_tSchema.GetName (), tColumn.m_sName.cstr (), GetLine (), GetColumn (), m_tDocument.m_uDocID );
}

void Xmlpipe2Parser_c::Error ( const char * sFmt, ... )
{
	if ( IsBroken () )
		return;
	va_list tArgs;
	va_start ( tArgs, sFmt );
	CVexString sMessage;
	sMessage.SetSprintfVa ( sFmt, tArgs );
	va_end ( tArgs );
	// The message may hold text from the stream, so it is passed as an argument and percent signs
	// in it are not read as a format.
	m_sError = DecorateMessage ( "%s", sMessage.cstr () );
}

// The docid is that of the last finished document: a fault inside document 5 that follows document
// 4 is shown with docid=4.
CVexString Xmlpipe2Parser_c::DecorateMessage ( const char * sFmt, ... ) const
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	CVexString sMessage;
	sMessage.SetSprintfVa ( sFmt, tArgs );
	va_end ( tArgs );
	return vexFormat ( "source '%s': %s (line=%d, pos=%d, docid=%lu)", m_tSchema.GetName (), sMessage.cstr (),
		GetLine (), GetColumn (), m_uLastParsedID );
}

int Xmlpipe2Parser_c::GetLine () const
{
	return int ( g_tExpat.GetCurrentLineNumber ( m_pParser ) );
}

// Expat counts columns from 0, but lines from 1.
int Xmlpipe2Parser_c::GetColumn () const
{
	return int ( g_tExpat.GetCurrentColumnNumber ( m_pParser ) );
}
