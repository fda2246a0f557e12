// One parse of a JSON text: what the scanner and the grammar share. The grammar collects the members of a list in one
// array, linked by index; the value is written when its last bracket has come.

#pragma once

#include "base/json/bson_writer.h"
#include "base/string_builder.h"

struct JsonSpan_t
{
	int m_iStart;
	int m_iLength;
};

/// Without a constructor: the grammar's stack holds 200 of them, which would all be made for each text.
struct JsonNode_t
{
	union
	{
		int64_t m_iValue;
		double m_fValue;
		JsonSpan_t m_tToken; ///< in the text, quotes included
		JsonSpan_t m_tList;	 ///< the index of the first member and the number of members
	};
	JsonSpan_t m_tKey;	  ///< the token of a member's key
	int m_iNext;		  ///< in a list: the next member; of a list: its last member
	EVexJsonType m_eType; ///< a list is OBJECT or MIXED_VECTOR
};

class JsonParser_c : public BsonHelper
{
public:
	JsonParser_c ( vex::Vector_T<uint8_t> & dOut, const char * sText, bool bConvertNumbers, bool bLowercaseKeys,
		StringBuilder_c & sError )
		: BsonHelper ( dOut ), m_sText ( sText ), m_sLastToken ( sText ), m_sError ( sError ),
		  m_bConvertNumbers ( bConvertNumbers ), m_bLowercaseKeys ( bLowercaseKeys )
	{
	}
	bool Parse ( char * sText, size_t uLength );

	const char * const m_sText;
	const char * m_sLastToken; ///< errors are reported from here on
	void * m_pScanner = nullptr;
	StringBuilder_c & m_sError;

	/// The scanner gets the value of a token from here.
	JsonNode_t Token ( EVexJsonType eType, const char * sToken, int iLength );

	// The grammar collects values and writes the outermost one.
	static JsonNode_t EmptyList ( EVexJsonType eType );
	/// Makes numbers of texts, when that is wanted, and small integers narrow.
	void NumericFixup ( JsonNode_t & tValue ) const;
	void AddMember ( JsonNode_t & tList, JsonNode_t tValue );
	/// For a value behind a comma; false when there is none before it.
	bool AddNextMember ( JsonNode_t & tList, const JsonNode_t & tValue );
	void WriteRoot ( const JsonNode_t & tObject );
	void WriteNode ( const JsonNode_t & tNode );

private:
	vex::Vector_T<JsonNode_t> m_dNodes;
	const bool m_bConvertNumbers;
	const bool m_bLowercaseKeys;

	template <typename FN> void ForMembers ( const JsonNode_t & tList, FN && fnMember );
	EVexJsonType GetStoredType ( const JsonNode_t & tNode ) const;
	void WriteValue ( EVexJsonType eType, const JsonNode_t & tNode );
	uint32_t WriteEntries ( const JsonNode_t & tObject );
};

/// Adds a message and the text from the last token on.
void yyerror ( JsonParser_c * pParser, const char * sMessage );
