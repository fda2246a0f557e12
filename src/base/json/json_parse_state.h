// One parse of a JSON text: what the scanner and the grammar share. Every value, key and list is a node in one array.
// The grammar handles their indexes alone and links the members of a list; nothing is written before the last bracket
// of the outermost value has come.

#pragma once

#include "base/json/bson_tree_writer.h"
#include "base/string_builder.h"

struct JsonSpan_t
{
	int m_iStart;
	int m_iLength;
};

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
	int m_iNext;		  ///< the next member of the same list, -1 for none; of an open list: its last member
	EVexJsonType m_eType; ///< a list is OBJECT or MIXED_VECTOR
};

/// A binary value must fit into a string pool: this is the longest one there, and one byte more.
constexpr int VEX_JSON_MAX_BLOB = 0x400000;

class JsonParser_c : public BsonTreeWriter_T<JsonParser_c, const JsonNode_t>
{
public:
	JsonParser_c ( vex::Vector_T<uint8_t> & dOut, const char * sText, bool bConvertNumbers, bool bLowercaseKeys,
		StringBuilder_c & sError )
		: BsonTreeWriter_T ( dOut ), m_sText ( sText ), m_sLastToken ( sText ), m_sError ( sError ),
		  m_bConvertNumbers ( bConvertNumbers ), m_bLowercaseKeys ( bLowercaseKeys )
	{
	}
	bool Parse ( char * sText, size_t uLength );
	/// Each node takes a byte of the result at least.
	bool IsTooLong () const { return m_dNodes.GetLength () >= VEX_JSON_MAX_BLOB; }

	const char * const m_sText;
	const char * m_sLastToken; ///< errors are reported from here on
	void * m_pScanner = nullptr;
	StringBuilder_c & m_sError;

	// These return the index of a node.
	int AddToken ( EVexJsonType eType, const char * sToken, int iLength );
	int AddList ( EVexJsonType eType );
	/// Makes a number of a text that is one, when that is wanted.
	int NumericFixup ( int iValue );
	/// The first member of a list, with the token of its key in an object.
	int AddFirst ( EVexJsonType eList, int iValue, int iKey = -1 );
	/// A member behind a comma; -1 when there is none before it.
	int AddNext ( int iList, int iValue, int iKey = -1 );

	void WriteObject ( int iObject ) { WriteRoot ( &m_dNodes[iObject] ); }
	void WriteArray ( int iArray ) { WriteNode ( &m_dNodes[iArray] ); }

	// for the writer
	static EVexJsonType GetType ( const JsonNode_t * pNode ) { return pNode->m_eType; }
	static int64_t GetInt ( const JsonNode_t * pNode ) { return pNode->m_iValue; }
	static double GetDouble ( const JsonNode_t * pNode ) { return pNode->m_fValue; }
	void WriteText ( const JsonNode_t * pNode ) { PackToken ( pNode->m_tToken ); }
	uint32_t WriteKey ( const JsonNode_t * pNode );
	static int GetCount ( const JsonNode_t * pNode ) { return pNode->m_tList.m_iLength; }
	const JsonNode_t * GetFirst ( const JsonNode_t * pNode ) const { return GetNode ( pNode->m_tList.m_iStart ); }
	const JsonNode_t * GetNext ( const JsonNode_t * pNode ) const { return GetNode ( pNode->m_iNext ); }

private:
	vex::Vector_T<JsonNode_t> m_dNodes;
	const bool m_bConvertNumbers;
	const bool m_bLowercaseKeys;

	void Link ( JsonNode_t & tList, int iValue, int iKey );
	char * PackToken ( JsonSpan_t tToken ) { return PackStrUnescaped ( m_sText + tToken.m_iStart, tToken.m_iLength ); }
	/// Also null once the result is too long: it is refused in the end, whatever follows.
	const JsonNode_t * GetNode ( int iNode ) const
	{
		return iNode >= 0 && m_dBson.GetLength () < VEX_JSON_MAX_BLOB ? &m_dNodes[iNode] : nullptr;
	}
};

/// Adds a message and the text from the last token on.
void yyerror ( JsonParser_c * pParser, const char * sMessage );
