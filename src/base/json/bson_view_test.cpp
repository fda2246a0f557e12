/*
 * Checks the views on binary JSON against tables of small documents: conversions, lookups by path,
 * iteration and copies of values as blobs, then the way from a cJSON tree to the same bytes.
 * Document_t parses a text and keeps its blob alive for the views taken from it, and JsonOf()
 * turns a node back into text so that results compare as strings. Byte layouts are compared as hex
 * text, which ties these tests to the exact storage format.
 */
#include "base/json/bson_from_tree.h"
#include "base/json/bson_reader.h"
#include "base/json/test_json_text.h"

#include <climits>

using namespace bson;

namespace
{
/// A parsed text that stays alive.
struct Document_t
{
	// Must be declared before m_tRoot: members are initialized in this order, and the root parses
	// this text's buffer.
	CVexString m_sText;
	BsonContainer_c m_tRoot;

	explicit Document_t ( const char * sText ) : m_sText ( sText ), m_tRoot ( const_cast<char *> ( m_sText.cstr () ) )
	{
	}
	// The result points into the blob of m_tRoot, so the document must outlive it. Messages about
	// a malformed path stay in m_tRoot, not in the result.
	Bson_c Child ( const char * sPath ) { return Bson_c ( m_tRoot.ChildByPath ( sPath ) ); }
};

std::string JsonOf ( const BsonNode_t & tNode )
{
	// A node without a value shows as "(none)", which differs from a stored null.
	CVexString sJson;
	return Bson_c ( tNode ).BsonToJson ( sJson ) ? sJson.scstr () : "(none)";
}
} // namespace

TEST ( BsonView, ConvertsValues )
{
	Document_t tDoc ( "{i:-3,b:10000000000,d:-1.9,h:1e30,t:true,f:false,n:null,s:'1.9',w:'12',x:'true',e:'',o:{}}" );
	// The texts show where the conversions part: '1.9' is 1 as an integer and 1.9 as a double, yet
	// false as a bool. The last case names a key that does not exist and expects zeros.
	const struct
	{
		const char * sName;
		int64_t iInt;
		double fDouble;
		bool bBool;
		const char * sString;
	} dCases[] = { { "i", -3, -3, true, "" }, { "b", 10000000000, 1e10, true, "" }, { "d", -1, -1.9, true, "" },
		{ "h", INT64_MAX, 1e30, true, "" }, { "t", 1, 1, true, "" }, { "f", 0, 0, false, "" }, { "n", 0, 0, false, "" },
		{ "s", 1, 1.9, false, "1.9" }, { "w", 12, 12, false, "12" }, { "x", 0, 0, false, "true" },
		{ "e", 0, 0, false, "" }, { "o", 0, 0, false, "" }, { "none", 0, 0, false, "" } };
	for ( const auto & tCase : dCases )
	{
		Bson_c tValue ( tDoc.Child ( tCase.sName ) );
		EXPECT_EQ ( tCase.iInt, tValue.Int () ) << tCase.sName;
		EXPECT_EQ ( tCase.fDouble, tValue.Double () ) << tCase.sName;
		EXPECT_EQ ( tCase.bBool, tValue.Bool () ) << tCase.sName;
		EXPECT_STREQ ( tCase.sString, tValue.String ().cstr () ) << tCase.sName;
	}

	// New views are taken because messages gather in the view itself, and the loop's views are
	// gone.
	Bson_c tWord = tDoc.Child ( "x" ), tEmpty = tDoc.Child ( "e" );
	tWord.Double ();
	tEmpty.Double ();
	EXPECT_STREQ ( "Error in conversion true to double", tWord.sError () );
	EXPECT_STREQ ( "empty string passed to float conversion", tEmpty.sError () );
	// A prefix must not match, and neither must the literal true, which is no text.
	EXPECT_TRUE ( tWord.StrEq ( "true" ) && !tWord.StrEq ( "tru" ) && !tDoc.Child ( "t" ).StrEq ( "true" ) );
}

TEST ( BsonView, FollowsPaths )
{
	Document_t tDoc ( "{x:[1,'a'],a:{b:[[5],[],{c:'deep'}]},v:[1.5],s:['p','q']}" );
	// Misses such as "x[2]" or "y" expect no message, unlike paths of a wrong form. A blank is
	// allowed after the opening bracket but not before the closing one.
	const struct
	{
		const char * sPath;
		const char * sJson;
		const char * sError;
	} dCases[] = { { "x[1]", "\"a\"", "" }, { "a.b[2].c", "\"deep\"", "" }, { "a.b[ 0][0]", "5", "" },
		{ "v[0]", "1.500000", "" }, { "s[1]", "\"q\"", "" }, { "x[2]", "(none)", "" }, { "x[-1]", "(none)", "" },
		{ "y", "(none)", "" }, { "x[99999999999]", "(none)", "" }, { "", "(none)", "" },
		{ "a..b", "(none)", "something wrong in parsing  member of a..b" },
		{ "x[]", "(none)", "Can't look by empty index! ]" },
		{ "x[ 1 ]", "(none)", "Can't convert index from string! 1 ]" },
		{ "x[b]", "(none)", "Can't convert index from string! b]" } };
	for ( const auto & tCase : dCases )
	{
		// A new view for each case, since messages are appended and would otherwise add up.
		Bson_c tRoot ( tDoc.m_tRoot.GetNode () );
		EXPECT_EQ ( tCase.sJson, JsonOf ( tRoot.ChildByPath ( tCase.sPath ) ) ) << tCase.sPath;
		EXPECT_STREQ ( tCase.sError, tRoot.sError () ) << tCase.sPath;
	}

	// The key "b" exists only inside "a", and a lookup by name does not descend.
	EXPECT_EQ ( "(none)", JsonOf ( tDoc.m_tRoot.ChildByName ( "b" ) ) );
	EXPECT_STREQ ( "No such member b", tDoc.m_tRoot.sError () );
	const char * const dIndexErrors[][2] = { { "x", "In mixed vector index 2 is ouf of bound (2)" },
		{ "v", "In POD vector index 2 is ouf of bound (1)" }, { "s", "In string vector index 2 is ouf of bound (2)" } };
	for ( auto [sName, sError] : dIndexErrors )
	{
		// Called directly on the array, ChildByIndex() leaves its message where it can be read;
		// ChildByPath() loses it with a temporary.
		Bson_c tArray = tDoc.Child ( sName );
		tArray.ChildByIndex ( 2 );
		EXPECT_STREQ ( sError, tArray.sError () );
	}
	// One match is enough, here the third key.
	EXPECT_TRUE ( tDoc.m_tRoot.HasAnyOf ( 3, "none", "b", "v" ) );
	EXPECT_FALSE ( tDoc.m_tRoot.HasAnyOf ( 2, "none", "b" ) );
}

TEST ( BsonView, WalksOverChildren )
{
	// Both columns differ for numeric vectors alone: the iterator shows their elements, ForEach()
	// visits none. Array elements have nothing before the "=".
	const struct
	{
		const char * sText;
		const char * sIterated;
		const char * sVisited;
	} dCases[] = { { "{a:1,b:[2]}", "a=1 b=[2] ", "a=1 b=[2] " }, { "[1,2]", "=1 =2 ", "" },
		{ "[1.5]", "=1.500000 ", "" }, { "[10000000000]", "=10000000000 ", "" },
		{ "[1,'a',{}]", "=1 =\"a\" ={} ", "=1 =\"a\" ={} " }, { "['x','y']", "=\"x\" =\"y\" ", "=\"x\" =\"y\" " },
		{ "[]", "", "" }, { "{}", "", "" } };
	for ( const auto & tCase : dCases )
	{
		Document_t tDoc ( tCase.sText );
		std::string sIterated, sVisited;
		auto fnShow = [] ( const CVexString & sName, const BsonNode_t & tChild )
		{ return std::string ( sName.scstr () ) + "=" + JsonOf ( tChild ) + " "; };
		for ( BsonIterator_c tChild ( tDoc.m_tRoot.GetNode () ); tChild.GetNode ().m_pValue; tChild.Next () )
			sIterated += fnShow ( tChild.GetName (), tChild.GetNode () );
		tDoc.m_tRoot.ForEach ( [&] ( CVexString sName, BsonNode_t tChild ) { sVisited += fnShow ( sName, tChild ); } );
		EXPECT_EQ ( tCase.sIterated, sIterated ) << tCase.sText;
		EXPECT_EQ ( tCase.sVisited, sVisited ) << tCase.sText;
	}

	int iCalls = 0;
	// The text among the numbers keeps this a mixed array; ForSome() would not visit a vector of
	// numbers.
	Document_t tDoc ( "[1,'a',2,3]" );
	// The first call returns 1 < 2 and goes on, the second 2 < 2 and stops, so two of the four
	// elements are visited.
	tDoc.m_tRoot.ForSome ( [&] ( BsonNode_t ) { return ++iCalls < 2; } );
	EXPECT_EQ ( 2, iCalls );
	// A single text is its own only child, and going on after the end must stay harmless.
	BsonIterator_c tScalar ( tDoc.m_tRoot.ChildByIndex ( 1 ) );
	EXPECT_EQ ( "\"a\"", JsonOf ( tScalar.GetNode () ) );
	EXPECT_FALSE ( tScalar.Next () );
	EXPECT_FALSE ( tScalar.Next () );
	EXPECT_FALSE ( BsonIterator_c ( BsonNode_t () ).Next () );
}

TEST ( BsonView, CopiesValuesOutAsBlobs )
{
	Document_t tDoc ( "{a:[1,2],o:{k:'v'},g:{glass:'x'},e:{},s:'x',m:[]}" );
	// An empty sHex marks values that can't be a blob of their own. The number a[0] counts as
	// empty all the same, while the text 's' does not.
	const struct
	{
		const char * sPath;
		const char * sHex;
		bool bEmpty;
	} dCases[] = { { "a", "00 00 00 00 06 02 01 00 00 00 02 00 00 00", false },
		{ "o", "00 00 80 20 04 01 6B 01 76 00", false }, { "g", "01 00 00 00 04 05 67 6C 61 73 73 01 78 00", false },
		{ "e", "00 00 00 00 00", true }, { "m", "00 00 00 00 09 01 00", true }, { "s", "", false },
		{ "a[0]", "", true } };
	for ( const auto & tCase : dCases )
	{
		Bson_c tValue = tDoc.Child ( tCase.sPath );
		// Has to be new for each case: a refused copy does not touch it, and the hex text is then
		// expected to be empty.
		vex::Vector_T<uint8_t> dBlob;
		EXPECT_EQ ( *tCase.sHex != 0, tValue.BsonToBson ( dBlob ) );
		EXPECT_EQ ( tCase.sHex, HexText ( dBlob ) ) << tCase.sPath;
		EXPECT_EQ ( tCase.bEmpty, tValue.IsEmpty () ) << tCase.sPath;
		// Reading the copy back must give the same JSON as the value in its first place.
		if ( !dBlob.IsEmpty () )
			EXPECT_EQ ( JsonOf ( tValue.GetNode () ), JsonOf ( Bson_c ( dBlob ).GetNode () ) );
	}
	vex::Vector_T<uint8_t> dRoot;
	EXPECT_TRUE ( tDoc.m_tRoot.BsonToBson ( dRoot ) );
	// The parser ends its blob with one more zero byte, which the copy leaves out.
	dRoot.Add ( 0 );
	EXPECT_EQ ( HexOfJson ( tDoc.m_sText.cstr () ), HexText ( dRoot ) );
}

TEST ( BsonView, ConvertsTrees )
{
	// Unlike BsonToBson(), a tree may have a lone number or text at the top. The last text is cut
	// short and must give no blob.
	const struct
	{
		const char * sText;
		const char * sHex;
	} dCases[] = { { "{\"a\":[1,2]}", "08 00 00 40 06 01 61 02 01 00 00 00 02 00 00 00 00" },
		{ "5", "00 00 00 00 01 05 00 00 00" }, { "\"x\"", "00 00 00 00 04 01 78" }, { "{}", "00 00 00 00 00" },
		{ "[]", "00 00 00 00 09 01 00" }, { "{\"glass\":\"x\"}", "01 00 00 00 04 05 67 6C 61 73 73 01 78 00" },
		{ "[1", "" } };
	for ( const auto & tCase : dCases )
	{
		JsonObj_c tTree ( tCase.sText );
		vex::Vector_T<uint8_t> dBlob;
		EXPECT_EQ ( *tCase.sHex != 0, JsonObjToBson ( tTree, dBlob ) );
		EXPECT_EQ ( tCase.sHex, HexText ( dBlob ) );
		// Of these texts, only the broken "[1" has '1' as its second character. The others contain
		// no blanks and come back unchanged.
		EXPECT_EQ (
			tCase.sText[1] == '1' ? "(none)" : tCase.sText, JsonOf ( BsonContainer2_c ( tCase.sText ).GetNode () ) );
	}

	// both roads lead to the same bytes, but for the parser's last one
	const char * sText =
		"{\"A\":[1,10000000000,\"7\",{\"b\":[]}],\"c\":[\"x\",\"y\"],\"D\":[\"1.5\",2e0],\"e\":[true,null]}";
	JsonObj_c tTree ( sText );
	vex::Vector_T<uint8_t> dBlob;
	// cJSON keeps the pointer to this constant key instead of a copy, so its characters must not
	// be changed in place.
	cJSON_AddItemToObjectCS ( tTree.GetRoot (), "LITERAL", cJSON_CreateNull () );
	ASSERT_TRUE ( JsonObjToBson ( tTree, dBlob, true, true ) );
	dBlob.Add ( 0 );
	// Drops the closing brace to add the same member to the text that the tree got by hand.
	std::string sParsed ( sText, strlen ( sText ) - 1 );
	sParsed += ",\"LITERAL\":null}";
	EXPECT_EQ ( HexOfJson ( sParsed.c_str (), true ), HexText ( dBlob ) );
	// The conversion also leaves the lowercase key in the tree, not just in the blob.
	EXPECT_STREQ ( "literal", tTree.GetItem ( "LITERAL" ).Name () );

	// A raw item makes the conversion fail, and the bytes left in dBlob from the success before
	// must be gone.
	cJSON_AddItemToArray ( tTree.GetRoot (), cJSON_CreateRaw ( "[1]" ) );
	EXPECT_FALSE ( JsonObjToBson ( tTree, dBlob ) );
	EXPECT_TRUE ( dBlob.IsEmpty () );
}
