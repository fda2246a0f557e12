/*
 * Turns a cJSON tree into one binary JSON blob. The base class does the writing and asks
 * CJsonHelper for the types, values, keys and neighbours of the nodes. Finding a type can also
 * store a number in the node, so it has to come before the value is read. A node without a
 * storable type clears a flag, and cJsonToBson() then empties the output. BsonContainer2_c goes
 * from text to tree to blob and keeps only the blob.
 */
#include "base/json/bson_from_tree.h"

#include "base/json/bson_tree_writer.h"

namespace
{
class CJsonHelper : public BsonTreeWriter_T<CJsonHelper, cJSON>
{
public:
	CJsonHelper ( vex::Vector_T<uint8_t> & dOut, bool bConvertNumbers, bool bLowercaseKeys )
		: BsonTreeWriter_T ( dOut ), m_bConvertNumbers ( bConvertNumbers ), m_bLowercaseKeys ( bLowercaseKeys )
	{
	}

	bool Write ( cJSON * pRoot )
	{
		// A blob starts with a zero word unless its top value is an object with entries, where the
		// mask of the keys takes this place.
		StoreInt ( 0 );
		if ( cJSON_IsObject ( pRoot ) )
			WriteRoot ( pRoot );
		else
			WriteNode ( pRoot );
		return m_bWritten;
	}

	// for the writer
	EVexJsonType GetType ( cJSON * pNode )
	{
		EVexJsonType eType = NumericFixup ( pNode );
		// Sticky: one node of type VEX_JSON_NONE fails the whole conversion, however many good
		// ones follow.
		m_bWritten &= eType != VEX_JSON_NONE;
		return eType;
	}
	static int64_t GetInt ( cJSON * pNode ) { return pNode->m_iValue; }
	static double GetDouble ( cJSON * pNode ) { return pNode->m_fValue; }
	void WriteText ( cJSON * pNode ) { PackStr ( pNode->m_sValue ); }
	uint32_t WriteKey ( cJSON * pNode );
	static int GetCount ( cJSON * pNode ) { return cJSON_GetArraySize ( pNode ); }
	static cJSON * GetFirst ( cJSON * pNode ) { return pNode->m_pChild; }
	static cJSON * GetNext ( cJSON * pNode ) { return pNode->m_pNext; }

private:
	const bool m_bConvertNumbers;
	const bool m_bLowercaseKeys;
	bool m_bWritten = true;

	EVexJsonType NumericFixup ( cJSON * pNode ) const;
};

EVexJsonType CJsonHelper::NumericFixup ( cJSON * pNode ) const
{
	EVexJsonType eType = VEX_JSON_NONE;
	switch ( pNode->Type () )
	{
	case cJSON_False: return VEX_JSON_FALSE;
	case cJSON_True: return VEX_JSON_TRUE;
	case cJSON_NULL: return VEX_JSON_NULL;
	case cJSON_Number: return VEX_JSON_DOUBLE;
	case cJSON_Array: return VEX_JSON_MIXED_VECTOR;
	case cJSON_Object: return VEX_JSON_OBJECT;
	case cJSON_Integer: eType = VEX_JSON_INT64; break;
	case cJSON_String:
		eType = VEX_JSON_STRING;
		// A text that reads as a number leaves its value in the node, where GetInt() or
		// GetDouble() picks it up. A null text stays a string.
		if ( m_bConvertNumbers && pNode->m_sValue )
			vexJsonStringToNumber (
				pNode->m_sValue, int ( strlen ( pNode->m_sValue ) ), eType, pNode->m_iValue, pNode->m_fValue );
		break;
	default: break;
	}
	// Parsed integers and converted texts both end here: 12 is stored in 4 bytes, 70000000000
	// keeps its 8.
	return eType == VEX_JSON_INT64 && vexJsonFitsInt32 ( pNode->m_iValue ) ? VEX_JSON_INT32 : eType;
}

uint32_t CJsonHelper::WriteKey ( cJSON * pNode )
{
	if ( m_bLowercaseKeys && pNode->m_sKey )
	{
		if ( pNode->m_uType & cJSON_StringIsConst )
		{
			// the key is somebody else's, perhaps a literal
			size_t uSize = strlen ( pNode->m_sKey ) + 1;
			// Comes from cJSON's own allocator, because without the flag the key is freed along
			// with the tree.
			pNode->m_sKey = static_cast<char *> ( memcpy ( cJSON_malloc ( uSize ), pNode->m_sKey, uSize ) );
			pNode->m_uType &= ~cJSON_StringIsConst;
		}
		for ( char * p = pNode->m_sKey; *p; p++ )
			*p = Mytolower ( *p );
	}
	// An offset, since PackStr() may move the buffer when it grows. The mask is then taken from
	// the key as written, which is what a look-up compares.
	int64_t iStart = m_dBson.GetLength ();
	PackStr ( pNode->m_sKey );
	const uint8_t * pKey = m_dBson.Begin () + iStart;
	int iKey = int ( vexJsonUnpackInt ( &pKey ) );
	return vexJsonKeyMask ( reinterpret_cast<const char *> ( pKey ), iKey );
}
} // namespace

namespace bson
{
bool cJsonToBson ( cJSON * pRoot, vex::Vector_T<uint8_t> & dOut, bool bConvertNumbers, bool bLowercaseKeys )
{
	dOut.Resize ( 0 );
	if ( pRoot && CJsonHelper ( dOut, bConvertNumbers, bLowercaseKeys ).Write ( pRoot ) )
		return true;
	// what was written has a type that no reader knows
	dOut.Resize ( 0 );
	return false;
}

bool JsonObjToBson ( JsonObj_c & tRoot, vex::Vector_T<uint8_t> & dOut, bool bConvertNumbers, bool bLowercaseKeys )
{
	return cJsonToBson ( tRoot.GetRoot (), dOut, bConvertNumbers, bLowercaseKeys );
}

BsonContainer2_c::BsonContainer2_c ( const char * sText, bool bConvertNumbers, bool bLowercaseKeys )
{
	JsonObj_c tRoot ( sText );
	m_dBson.Reserve ( int64_t ( strlen ( sText ) ) );
	// The node points into m_dBson, so it is taken only after the last byte is written.
	if ( JsonObjToBson ( tRoot, m_dBson, bConvertNumbers, bLowercaseKeys ) )
		m_tNode = Bson_c ( m_dBson ).GetNode ();
}
} // namespace bson
