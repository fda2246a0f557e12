// Turns an XML stream into documents:
//
//   <vexlor:docset>
//   <vexlor:schema><vexlor:field name="title"/><vexlor:attr name="price" type="float"/></vexlor:schema>
//   <vexlor:document id="1"><title>A title</title><price>1.5</price></vexlor:document>
//   <vexlor:killlist><id>2</id></vexlor:killlist>
//   </vexlor:docset>
//
// The schema may be configured instead. Parsing stops behind a few documents, so only these take memory; but those of
// an entity come all at once.

#pragma once

#include "base/text_index.h"
#include "index/schema.h"
#include "source/bad_values.h"

#include <functional>

struct XML_ParserStruct;

class Xmlpipe2Parser_c
{
public:
	/// A text that was not given is empty; any other ends in a zero byte.
	using Text_t = vex::Vector_T<uint8_t>;

	struct Document_t
	{
		uint64_t m_uDocID = 0;
		vex::Vector_T<Text_t> m_dFields; ///< each begins with a blank
		vex::Vector_T<Text_t> m_dAttrs;
	};

	/// An embedded schema replaces what the given one holds; then fnSchemaChanged completes it. Ids that are no numbers
	/// are noted.
	Xmlpipe2Parser_c ( CVexSchema & tSchema, int iMaxValue, BadValues_c & tBadIDs, BadValues_c & tBadKills,
		std::function<bool ( CVexString & sError )> fnSchemaChanged );
	~Xmlpipe2Parser_c () { Free (); }

	/// Tells how a column of the given schema is spelt there. The schema has all names in lower case, but of elements
	/// that differ in nothing else each column takes its own.
	void AddSpelling ( std::string_view sName, bool bField, bool bAttr );
	[[nodiscard]] bool Create ( CVexString & sError );
	/// Parses a few documents, or else the whole text, which is not needed any more then. Take those before first.
	[[nodiscard]] bool Parse ( const uint8_t * pText, int iLength, bool bFinal, CVexString & sError );
	/// Then the rest of the text has to be parsed before another one, again a few documents at a time.
	bool IsStopped () const { return m_bStopped; }
	[[nodiscard]] bool Continue ( CVexString & sError );
	/// What is parsed from here on can't change the schema.
	bool HadDocset () const { return m_bHadDocset; }
	bool IsSchemaKnown () const { return m_bHadDocset && !m_bFirstTagAfterDocset && !m_bInSchema; }

	/// In the order of the stream, valid until parsing goes on; null when all are taken.
	Document_t * TakeDocument ();
	/// Stays when the rest is freed.
	const vex::Vector_T<uint64_t> & GetKillList () const { return m_dKillList; }
	/// What the embedded schema gives for a missing value; null for nothing.
	const char * GetDefault ( int iAttr ) const;
	/// Ends the parsing and gives its memory back.
	void Free ();

private:
	/// An element of a document: what its text goes to, -1 each for nothing.
	struct Element_t
	{
		CVexString m_sName;
		int m_iField;
		int m_iAttr;
		bool m_bOwnField; ///< which is spelt like the element
		bool m_bOwnAttr;
		bool m_bTooLong; ///< warned about a text that did not fit
	};
	/// A value for a column that is spelt otherwise, whose own element may be still to come.
	struct Lent_t
	{
		int64_t m_iElement;
		bool m_bAttr; ///< not for the field
		bool m_bNeeded;
		Text_t m_dText;
	};
	enum class Tag_e;

	CVexSchema & m_tSchema;
	const int m_iMaxValue;
	BadValues_c & m_tBadIDs;
	BadValues_c & m_tBadKills;
	std::function<bool ( CVexString & sError )> m_fnSchemaChanged;
	XML_ParserStruct * m_pParser = nullptr;
	CVexString m_sError; ///< the first one

	bool m_bHadDocset = false;
	bool m_bInDocset = false;
	bool m_bInSchema = false;
	bool m_bInDocument = false;
	bool m_bInKillList = false;
	bool m_bInId = false;
	bool m_bInIgnoredTag = false;
	bool m_bFirstTagAfterDocset = false;
	bool m_bSkippedEntity = false; ///< warned about
	int m_iElementDepth = 0;	   ///< of markup inside a value

	/// Going back and forth between parsing and indexing for each one takes a fifth longer when they are short.
	static constexpr int MAX_PARSED = 16;
	Document_t m_tDocument; ///< that is being parsed
	int64_t m_iDocumentStart = 0;
	vex::Vector_T<Document_t> m_dParsed;
	int m_iTaken = 0;
	bool m_bStopped = false;
	uint64_t m_uLastParsedID = 0;
	vex::Vector_T<uint64_t> m_dKillList;
	vex::Vector_T<CVexString> m_dDefaultAttrs;
	vex::Vector_T<CVexString> m_dFieldSpellings;
	vex::Vector_T<CVexString> m_dAttrSpellings;

	vex::Vector_T<Element_t> m_dElements; ///< every name met so far
	CVexTextIndex m_tElementNames;		  ///< in the same order
	int m_iLastElement = -1;
	Element_t * m_pElement = nullptr; ///< whose value is read
	Text_t m_dValue;
	bool m_bCut = false;		   ///< the rest of the value is left out
	vex::Vector_T<Lent_t> m_dLent; ///< in the current document

	bool CheckParsed ( int iStatus, CVexString & sError );
	static void PrepareTexts ( vex::Vector_T<Text_t> & dTexts, int iCount );
	/// Behind an error, what comes would meet a state that no right text leads to.
	bool IsBroken () const { return !m_sError.IsEmpty (); }
	static Tag_e LookupXmlTag ( const char * sName );
	void StartElement ( const char * sName, const char ** dAttrs );
	void StartSchema ();
	void AddSchemaField ( const char ** dAttrs );
	void AddSchemaAttr ( const char ** dAttrs );
	void AddColumn ( CVexColumnInfo tAttr, const char * sDefault );
	void StartDocument ( const char ** dAttrs );
	void StartValue ( const char * sName );
	Element_t & LookupElement ( const char * sName );
	void EndElement ( const char * sName );
	void EndValue ();
	void AddToField ( const Element_t & tElement, const Text_t & dText );
	void SetAttr ( const Element_t & tElement, const Text_t & dText );
	void Lend ( bool bAttr );
	void UseLent ();
	void Characters ( const char * sText, int iLength );
	bool ExternalEntity ( const char * sAddress );
	void SkippedEntity ( const char * sName, bool bInDeclarations );
	void UnexpectedCharacters ( const char * sText, int iLength, const char * sWhere );
	void CutValue ( VecTraits_T<const uint8_t> dText );
	void WarnTooLong ();

	void Error ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	CVexString DecorateMessage ( const char * sFmt, ... ) const __attribute__ ( ( format ( printf, 2, 3 ) ) );
	int GetLine () const;
	int GetColumn () const;
};
