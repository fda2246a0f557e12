/*
 * Feeds arbitrary text to the JSON code and aborts when two ways to the same result disagree. Each
 * input is parsed to binary JSON twice, without and with conversion of numbers and lower-casing of
 * keys, and then read as a cJSON tree. Accepted binary values are walked, printed, parsed again
 * and compared.
 */
#include "base/json/bson_from_tree.h"
#include "base/json/bson_reader.h"
#include "base/json/bson_to_text.h"
#include "base/json/json_parser.h"

#include <cstdlib>
#include <string>

static void Check ( bool bHolds )
{
	// A plain abort also works in builds without assertions, and the fuzzer reports it as a crash.
	if ( !bHolds )
		abort ();
}

/// Each child must lie where the one before it ended, and be found there by its index or its key.
static void Walk ( const BsonNode_t & tNode, bool bFindKeys )
{
	int iChildren = 0;
	const uint8_t * pEnd = nullptr;
	bson::Bson_c tParent ( tNode );
	for ( bson::BsonIterator_c tChild ( tNode ); tChild.GetNode ().m_pValue; tChild.Next () )
	{
		const BsonNode_t & tValue = tChild.GetNode ();
		if ( bson::IsArray ( tNode ) )
			Check ( tParent.ChildByIndex ( iChildren ).m_pValue == tValue.m_pValue );
		else if ( bFindKeys )
		{
			// of equal keys the first is found
			BsonNode_t tFound = tParent.ChildByName ( tChild.GetName ().scstr () );
			// With {"a":1,"a":2} the second child finds the first one, which lies at a lower
			// address.
			Check ( tFound.m_pValue && tFound.m_pValue <= tValue.m_pValue );
		}
		pEnd = tValue.m_pValue + vexJsonNodeSize ( tValue.m_eType, tValue.m_pValue );
		iChildren++;
		if ( bson::IsAssoc ( tValue ) || bson::IsArray ( tValue ) )
			Walk ( tValue, bFindKeys );
	}
	Check ( iChildren == tParent.CountValues () );
	// The last child must end where its parent does, except that an object has one more byte
	// behind it. An empty container has no child to measure from.
	if ( pEnd )
		Check ( pEnd + bson::IsAssoc ( tNode ) == tNode.m_pValue + vexJsonNodeSize ( tNode.m_eType, tNode.m_pValue ) );
}

static std::string Print ( const vex::Vector_T<uint8_t> & dBlob )
{
	JsonEscapedBuilder_c tText;
	vexJsonFormat ( tText, dBlob.Begin () );
	return tText.cstr ();
}

static bool Parse ( const std::string & sText, bool bConvert, vex::Vector_T<uint8_t> & dBlob )
{
	CVexString sCopy ( sText.c_str () ), sError;
	bool bParsed = vexJsonParse ( dBlob, const_cast<char *> ( sCopy.cstr () ), bConvert, bConvert, sError );
	// Success must go with an empty message and a filled result, failure with the opposite. The
	// text must read as before, although the parser writes to it.
	Check ( bParsed == sError.IsEmpty () && bParsed != dBlob.IsEmpty () && sText == sCopy.cstr () );
	return bParsed;
}

static void CheckBlob ( const std::string & sText, bool bConvert )
{
	vex::Vector_T<uint8_t> dBlob;
	if ( !Parse ( sText, bConvert, dBlob ) )
		return;
	std::string sPrinted = Print ( dBlob );
	bson::Bson_c tRoot ( dBlob );
	// keys may hold zero bytes, which a name ends at
	if ( tRoot.GetNode ().m_eType )
	{
		Walk ( tRoot.GetNode (), sPrinted.find ( "\\u0000" ) == std::string::npos );
		Check ( tRoot.StandaloneSize () + 1 == dBlob.GetLength () );
	}
	vex::Vector_T<uint8_t> dAgain;
	// A number too large for a double is read as infinity, whose printed form is not parsed again.
	// Otherwise the printed text must be accepted and print the same a second time.
	if ( sPrinted.find ( "inf" ) == std::string::npos )
		Check ( Parse ( sPrinted, false, dAgain ) && Print ( dAgain ) == sPrinted );
}

static void CheckTree ( std::string sText )
{
	JsonObj_c tTree ( sText.c_str () );
	if ( tTree )
	{
		// the first print makes -0 of -0.0, which is the integer 0
		CVexString sPrinted = JsonObj_c ( tTree.AsString ( true ).cstr () ).AsString ( true );
		Check ( JsonObj_c ( sPrinted.cstr () ).AsString ( true ) == sPrinted );
		vex::Vector_T<uint8_t> dBlob;
		Check ( bson::JsonObjToBson ( tTree, dBlob, true, true ) );
		// The text is not compared; printing just has to get through the converted value.
		Print ( dBlob );
	}
	// Shortens the text in place, which is why sText is a copy. It runs on texts that are no JSON
	// as well.
	cJSON_Minify ( sText.data () );
}

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	// The input has no terminator, so it is copied first; c_str() then cuts it at its first zero
	// byte, where the parsers would stop too.
	const std::string sText ( std::string ( reinterpret_cast<const char *> ( pData ), uSize ).c_str () );
	CheckBlob ( sText, false );
	CheckBlob ( sText, true );
	CheckTree ( sText );
	return 0;
}
