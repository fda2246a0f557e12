/*
 * Pins the byte layout of binary JSON and what the readers make of it. Many blobs come from the
 * text parser through ParseJson(), so those tests cover parser and reader together, while the
 * packing tests write through BsonHelper and compare bytes in hex. Where two functions do nearly
 * the same work, as in unescaping and in reading numbers, one table holds the results of both, so
 * a change that removes a difference shows up as a failure.
 */
#include "base/json/bson_reader.h"

#include "base/json/bson_to_text.h"
#include "base/json/bson_writer.h"
#include "base/json/test_json_text.h"

#include <cmath>
#include <random>

// Takes a blob from its first word on, not a value within it.
static std::string TextOf ( const uint8_t * pBlob )
{
	JsonEscapedBuilder_c tOut;
	vexJsonFormat ( tOut, pBlob );
	return { tOut.cstr (), size_t ( tOut.GetLength () ) };
}

// From 252 on the first byte is a prefix, so 252 itself already takes three bytes. The prefix is
// 249 plus the whole length: 70000 is 0x11170, takes 4 bytes and gives FD 70 11 01, low byte
// first.
TEST ( Bson, NumbersTakeAsFewBytesAsTheyCan )
{
	const struct
	{
		uint32_t uValue;
		const char * sHex;
	} dCases[] = { { 251, "FB" }, { 252, "FC FC 00" }, { 300, "FC 2C 01" }, { 65535, "FC FF FF" },
		{ 70000, "FD 70 11 01" }, { 0xFFFFFF, "FD FF FF FF" }, { 0x1000000, "FE 00 00 00 01" } };
	for ( const auto & tCase : dCases )
	{
		vex::Vector_T<uint8_t> dOut;
		BsonHelper ( dOut ).PackInt ( tCase.uValue );
		EXPECT_EQ ( tCase.sHex, HexText ( dOut ) );
		const uint8_t * p = dOut.Begin ();
		EXPECT_EQ ( tCase.uValue, vexJsonUnpackInt ( &p ) );
		EXPECT_EQ ( dOut.end (), p );
	}
	// The packer writes the number 255 as FC FF 00. A first byte of 255 is read as a number of one
	// byte, and the pointer stops at the 1.
	const uint8_t dUnwritten[] = { 255, 1 };
	const uint8_t * p = dUnwritten;
	EXPECT_EQ ( 255u, vexJsonUnpackInt ( &p ) );
	EXPECT_EQ ( 1, *p );
}

TEST ( Bson, MasksAreSums )
{
	// "a" has the bits 30 and 3. For "e" both are bit 26, which add up to bit 27; for the four
	// keys below both are bit 31, and the sum wraps to 0. A key with the mask 0 passes the mask
	// test of any object, so its look-up has to go through the entries.
	EXPECT_EQ ( 0x40000008u, vexJsonKeyMask ( "a", 1 ) );
	EXPECT_EQ ( 0x08000000u, vexJsonKeyMask ( "e", 1 ) );
	EXPECT_EQ ( 0x00000002u, vexJsonKeyMask ( "", 0 ) );
	for ( const char * sKey : { "glass", "Summary", "inquire", "91" } )
		EXPECT_EQ ( 0u, vexJsonKeyMask ( sKey, int ( strlen ( sKey ) ) ) );
}

TEST ( Bson, SizesMoveTheirContent )
{
	vex::Vector_T<uint8_t> dOut;
	BsonHelper tOut ( dOut );
	int iSize = tOut.ReserveSize ();
	for ( int i = 0; i < 252; i++ )
		dOut.Add ( uint8_t ( i ) );
	// 252 bytes need the prefix FC FC 00, which makes 3 + 252 = 255 in all. The content has to
	// follow it whole, from 00 01 to 251.
	tOut.PackSize ( iSize );
	ASSERT_EQ ( 255, dOut.GetLength () );
	EXPECT_EQ ( "FC FC 00 00 01", HexText ( { dOut.Begin (), 5 } ) );
	EXPECT_EQ ( 251, dOut.Last () );

	// 300 bytes of token, 200 of text: the prefix shrinks from three bytes to one
	dOut.Resize ( 0 );
	std::string sToken;
	for ( int i = 0; i < 100; i++ )
		sToken += "x\\n";
	// The returned pointer is expected at the text, behind the prefix. C8 is 200.
	EXPECT_EQ ( 'x', *tOut.PackStrUnescaped ( sToken.data (), 300 ) );
	ASSERT_EQ ( 201, dOut.GetLength () );
	EXPECT_EQ ( "C8 78 0A", HexText ( { dOut.Begin (), 3 } ) );
}

TEST ( Bson, UnescapesTokens )
{
	// sText is the result of JsonUnescape(), sOldText that of vexJsonUnescape(). The pair d83d,
	// de00 is one character to the first, 0x10000 + 0x3D * 0x400 + 0x200 = 0x1F600, but two of
	// three bytes each to the second. Half a pair loses just its backslash in the first. Quotes go
	// only where both ends have the same one.
	const struct
	{
		const char * sToken;
		const char * sText;
		const char * sOldText;
	} dCases[] = { { "\\u00e9", "\xC3\xA9", "\xC3\xA9" },
		{ "\"\\ud83d\\ude00\"", "\xF0\x9F\x98\x80", "\xED\xA0\xBD\xED\xB8\x80" },
		{ "\\ud83d", "ud83d", "\xED\xA0\xBD" }, { "\\ude00", "ude00", "\xED\xB8\x80" },
		{ "\\ud83d\\u0041", "ud83dA",
			"\xED\xA0\xBD"
			"A" },
		{ "\\u12g4", "u12g4", "u12g4" }, { "\\/\\q\\b\\f\\n\\r\\t", "/q\b\f\n\r\t", "/q\b\f\n\r\t" },
		{ "'x'", "x", "x" }, { "\"x\"", "x", "x" }, { "'x\"", "'x\"", "'x\"" }, { "'", "'", "'" },
		{ "x\\", "x", "x" } };
	for ( const auto & tCase : dCases )
	{
		char sOut[64];
		int iLength = int ( strlen ( tCase.sToken ) );
		EXPECT_EQ ( tCase.sText, std::string ( sOut, JsonUnescape ( sOut, tCase.sToken, iLength ) ) ) << tCase.sToken;
		// vexJsonUnescape() works in place and may move the start, so it gets a fresh copy and a
		// pointer of its own.
		strcpy ( sOut, tCase.sToken );
		char * sOld = sOut;
		int iOld = vexJsonUnescape ( &sOld, iLength );
		EXPECT_EQ ( tCase.sOldText, std::string ( sOld, iOld ) ) << tCase.sToken;
	}
}

TEST ( Bson, ReadsNumbersOutOfWholeTexts )
{
	// With these zeros in front, "1" makes 63 characters, which are still read, and "01" makes 64,
	// which are not.
	const std::string sZeros ( 62, '0' );
	// bOld tells whether the stricter function reads the text as well; where it is false, that one
	// has to refuse. 9223372036854775808 is one above INT64_MAX and is refused, not turned into a
	// double.
	const struct
	{
		std::string sText;
		const char * sNumber;
		bool bOld;
	} dCases[] = { { "12", "12", true }, { " 7", "7", true }, { "7 \t", "7", false }, { "1e3", "1000.0", true },
		{ "-1E3", "-1000.0", true }, { "+5", "5", false }, { "12 Main St", "", false }, { "12 3", "", false },
		{ "", "", false }, { " ", "", false }, { "+", "", false }, { ".", "", false }, { "0x10", "", false },
		{ "1,5", "", false }, { "1e999", "", false }, { "9223372036854775808", "", false },
		{ sZeros + "1", "1", false }, { sZeros + "01", "", false } };
	for ( const auto & tCase : dCases )
		for ( bool bOld : { false, true } )
		{
			EVexJsonType eType = VEX_JSON_NONE;
			int64_t iValue = 0;
			double fValue = 0.0;
			auto fnRead = bOld ? vexJsonStringToNumberOld : vexJsonStringToNumber;
			std::string sNumber;
			if ( fnRead ( tCase.sText.data (), int ( tCase.sText.size () ), eType, iValue, fValue ) )
				sNumber = eType == VEX_JSON_INT64 ? std::to_string ( iValue ) : vexFormat ( "%.1f", fValue ).scstr ();
			EXPECT_EQ ( bOld && !tCase.bOld ? "" : tCase.sNumber, sNumber ) << tCase.sText;
		}
}

TEST ( Bson, FindsValuesByKeyAndIndex )
{
	auto dBlob = ParseJson ( "{\"a\":1,\"s\":[\"ab\",\"c\"],\"m\":[{},[1.5,2.5],\"x\"],\"o\":{\"k\":-1},\"n\":null}" );
	const uint8_t * pRoot = dBlob.Begin ();
	ASSERT_EQ ( VEX_JSON_ROOT, vexJsonFindFirst ( &pRoot ) );
	EXPECT_EQ ( 5, vexJsonFieldLength ( VEX_JSON_ROOT, pRoot ) );
	// The byte left out is the extra zero of the text parser.
	EXPECT_EQ ( dBlob.GetLength () - 1, vexJsonNodeSize ( VEX_JSON_ROOT, pRoot ) );

	// Takes the pointer by reference, so a hit moves the caller's p to the value and a miss leaves
	// it in place.
	auto fnFind = [] ( EVexJsonType eType, const uint8_t *& p, const char * sKey )
	{
		JsonKey_t tKey ( sKey, int ( strlen ( sKey ) ) );
		return vexJsonFindByKey ( eType, &p, tKey.m_sKey.cstr (), tKey.m_iLength, tKey.m_uMask );
	};
	const uint8_t * p = pRoot;
	EXPECT_EQ ( VEX_JSON_END, fnFind ( VEX_JSON_ROOT, p, "b" ) );
	EXPECT_EQ ( pRoot, p );
	EXPECT_EQ ( VEX_JSON_INT32, fnFind ( VEX_JSON_ROOT, p, "a" ) );
	EXPECT_EQ ( 1, vexJsonLoad<int> ( p ) );
	// p is at a number by now, and a search by key or index within one finds nothing.
	EXPECT_EQ ( VEX_JSON_END, fnFind ( VEX_JSON_INT32, p, "a" ) );
	EXPECT_EQ ( VEX_JSON_END, vexJsonFindByIndex ( VEX_JSON_INT32, &p, 0 ) );

	p = pRoot;
	EXPECT_EQ ( VEX_JSON_OBJECT, fnFind ( VEX_JSON_ROOT, p, "o" ) );
	EXPECT_EQ ( 1, vexJsonFieldLength ( VEX_JSON_OBJECT, p ) );
	EXPECT_EQ ( VEX_JSON_INT32, fnFind ( VEX_JSON_OBJECT, p, "k" ) );
	EXPECT_EQ ( -1, vexJsonLoad<int> ( p ) );

	p = pRoot;
	ASSERT_EQ ( VEX_JSON_STRING_VECTOR, fnFind ( VEX_JSON_ROOT, p, "s" ) );
	// A copy, so that p stays at the vector and can show that the misses moved nothing.
	const uint8_t * pElement = p;
	EXPECT_EQ ( VEX_JSON_END, vexJsonFindByIndex ( VEX_JSON_STRING_VECTOR, &pElement, -1 ) );
	EXPECT_EQ ( VEX_JSON_END, vexJsonFindByIndex ( VEX_JSON_STRING_VECTOR, &pElement, 2 ) );
	EXPECT_EQ ( p, pElement );
	EXPECT_EQ ( VEX_JSON_STRING, vexJsonFindByIndex ( VEX_JSON_STRING_VECTOR, &pElement, 1 ) );
	EXPECT_EQ ( "01 63", HexText ( { pElement, 2 } ) );

	p = pRoot;
	ASSERT_EQ ( VEX_JSON_MIXED_VECTOR, fnFind ( VEX_JSON_ROOT, p, "m" ) );
	EXPECT_EQ ( 3, vexJsonFieldLength ( VEX_JSON_MIXED_VECTOR, p ) );
	// The copy keeps p at the array. Then p itself goes down two levels, to [1.5,2.5] and on to
	// 2.5, each time with the type found before.
	pElement = p;
	EXPECT_EQ ( VEX_JSON_STRING, vexJsonFindByIndex ( VEX_JSON_MIXED_VECTOR, &pElement, 2 ) );
	EXPECT_EQ ( VEX_JSON_DOUBLE_VECTOR, vexJsonFindByIndex ( VEX_JSON_MIXED_VECTOR, &p, 1 ) );
	EXPECT_EQ ( VEX_JSON_DOUBLE, vexJsonFindByIndex ( VEX_JSON_DOUBLE_VECTOR, &p, 1 ) );
	EXPECT_EQ ( 2.5, vexJsonLoad<double> ( p ) );

	// A stored size cannot be read without a pointer, while a fixed one does not need it.
	EXPECT_EQ ( -1, vexJsonNodeSize ( VEX_JSON_STRING, nullptr ) );
	EXPECT_EQ ( 4, vexJsonNodeSize ( VEX_JSON_INT32, nullptr ) );
}

TEST ( Bson, SplitsNamesIntoColumnAndPath )
{
	// An empty column is allowed, but a name without a path is not split. "j-k.a" fails at the
	// minus, which no column name may hold.
	const struct
	{
		const char * sName;
		const char * sParts;
	} dCases[] = { { "j.a.b", "j|a.b" }, { "j[1]", "j|[1]" }, { "j .a", "j|a" }, { ".a", "|a" }, { "j", "" },
		{ "j-k.a", "" }, { nullptr, "" } };
	for ( const auto & tCase : dCases )
	{
		CVexString sColumn, sPath;
		bool bSplit = vexJsonNameSplit ( tCase.sName, &sColumn, &sPath );
		EXPECT_EQ ( tCase.sParts, bSplit ? std::string ( sColumn.scstr () ) + "|" + sPath.scstr () : "" );
		// The verdict has to be the same when the caller wants neither part.
		EXPECT_EQ ( bSplit, vexJsonNameSplit ( tCase.sName, nullptr, nullptr ) );
	}
}

TEST ( Bson, PrintsWhatItRead )
{
	// Doubles are printed with six decimals, so 1e-7 comes out as 0.000000. 1e999 is beyond a
	// double and is printed as 1e999 again, since JSON has no word for infinity.
	const struct
	{
		const char * sText;
		const char * sPrinted;
	} dCases[] = { { "", "{}" }, { "{}", "{}" }, { "[]", "[]" }, { "[[]]", "[[]]" }, { "{\"a\":1}", "{\"a\":1}" },
		{ "{x:[1,'a',{}], y:{z:true}, \"q\\\"\":[False,null,{a:[[],1]}]}",
			"{\"x\":[1,\"a\",{}],\"y\":{\"z\":true},\"q\\\"\":[false,null,{\"a\":[[],1]}]}" },
		{ "[1.5,0.1,1e-7]", "[1.500000,0.100000,0.000000]" }, { "[-5,10000000000]", "[-5,10000000000]" },
		{ "{d:1e30,s:'a\\tb'}", "{\"d\":1000000000000000019884624838656.000000,\"s\":\"a\\tb\"}" },
		{ "[1e999,-1e999]", "[1e999,-1e999]" },
		{ "['\\t\\n\\\\/\x1b \xC3\xA9','\\u0000b','']", "[\"\\t\\n\\\\/\\u001b \xC3\xA9\",\"\\u0000b\",\"\"]" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sPrinted, TextOf ( ParseJson ( tCase.sText ).Begin () ) ) << tCase.sText;

	std::string sLargest = TextOf ( ParseJson ( "[1.7976931348623157e308]" ).Begin () );
	// Two brackets, 309 digits, and a point with six decimals. The number must also survive the
	// way back, read from behind the opening bracket.
	EXPECT_EQ ( 2 + 309 + 7, int ( sLargest.size () ) );
	EXPECT_EQ ( 1.7976931348623157e308, strtod ( sLargest.c_str () + 1, nullptr ) );
}

TEST ( Bson, PrintsRawValuesForSelectLists )
{
	auto dBlob = ParseJson ( "[\"a\\\"\\n\",true,false,null,[\"b\",true]]" );
	const uint8_t * pFirst = dBlob.Begin ();
	vexJsonFindFirst ( &pFirst );
	// The builder puts a bar between values. A null adds neither text nor bar, true and false
	// become 1 and 0, and a text has quotes only within the nested array.
	JsonEscapedBuilder_c tOut ( "|" );
	for ( int i = 0; i < 5; i++ )
	{
		const uint8_t * p = pFirst;
		EVexJsonType eType = vexJsonFindByIndex ( VEX_JSON_MIXED_VECTOR, &p, i );
		// The pointer returned is the end of the value, which for true, false and null is where it
		// began.
		EXPECT_EQ ( p + vexJsonNodeSize ( eType, p ), vexJsonFieldFormat ( tOut, p, eType, false ) );
	}
	tOut.AppendEscaped ( "x\ty", VEX_ESCAPE_BLANKS );
	// The flag leaves out the bar, so "z" follows "x y" directly, whose tab has become a blank.
	tOut.AppendEscaped ( "z", VEX_ESCAPE_QUOTED | VEX_ESCAPE_SKIP_COMMA );
	EXPECT_STREQ ( "a\"\n|1|0|[\"b\",true]|x y\"z\"", tOut.cstr () );
}
