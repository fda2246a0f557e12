/*
 * Checks the JSON tree from both sides: the cJSON functions that parse, print, change, compare and
 * minify it, and the JsonObj_c wrapper with its typed getters and ownership. Many tests are tables
 * of input and expected result, run in a loop that names the failing row. Trees are mostly
 * compared as printed text, so a fault in the printer shows up in tests of other functions too.
 */
#include "base/json/json_object.h"

#include <gtest/gtest.h>
#include <string>
#include <thread>

// A null result becomes "(none)", so that a table can expect a failure like any other text. The
// text is copied before cJSON_free() takes it.
static std::string Printed ( const cJSON * pNode, bool bFormatted = false )
{
	char * sText = bFormatted ? cJSON_Print ( pNode ) : cJSON_PrintUnformatted ( pNode );
	std::string sResult ( sText ? sText : "(none)" );
	cJSON_free ( sText );
	return sResult;
}

static std::string Reprinted ( const std::string & sText )
{
	// The temporary wrapper lives until the end of the full expression, so the tree still exists
	// while Printed() reads it.
	return Printed ( JsonObj_c ( sText.c_str () ).GetRoot () );
}

TEST ( JsonTree, PrintsWhatItParsed )
{
	// A thousand nested arrays must parse, and the row that wraps them in one more must fail: this
	// pins the nesting limit at 1000.
	const std::string sDeep = std::string ( 1000, '[' ) + std::string ( 1000, ']' );
	const struct
	{
		std::string sText;
		std::string sPrinted;
	} dCases[] = { { "\xEF\xBB\xBF {\"a\" : [ 1 ,-2.5,true ,false,null] } x", "{\"a\":[1,-2.5,true,false,null]}" },
		{ "[9007199254740993,1.0,1e2,0.1,0.33333333333333331]", "[9007199254740993,1,100,0.1,0.33333333333333331]" },
		{ "[9223372036854775807,-9223372036854775808,1e999]", "[9223372036854775807,-9223372036854775808,null]" },
		{ "\"\\\"\\\\\\/\\b\\f\\n\\r\\t\\u00e9\\ud83d\\ude00\x01\"",
			"\"\\\"\\\\/\\b\\f\\n\\r\\t\xC3\xA9\xF0\x9F\x98\x80\\u0001\"" },
		{ sDeep, sDeep }, { "[" + sDeep + "]", "(none)" }, { "[1,]", "(none)" }, { "{a:1}", "(none)" },
		{ "{\"a\" 1}", "(none)" }, { "{\"a\":}", "(none)" }, { "['a']", "(none)" }, { "[\"\\q\"]", "(none)" },
		{ "[\"\\ude00\"]", "(none)" }, { "[\"\\ud83d\"]", "(none)" }, { "[\"a", "(none)" }, { "[\"a\\", "(none)" },
		{ "[1-2]", "(none)" }, { "-", "(none)" }, { "TRUE", "(none)" }, { "", "(none)" }, { "[1 2]", "(none)" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sPrinted, Reprinted ( tCase.sText ) ) << tCase.sText;

	// The key "b" gets three tabs: one for the root, one for the array, one for the object in it.
	// An empty object still breaks its line.
	JsonObj_c tTree ( "{\"a\":[1,{\"b\":{}}],\"c\":\"d\"}" );
	EXPECT_EQ ( "{\n\t\"a\":\t[1, {\n\t\t\t\"b\":\t{\n\t\t\t}\n\t\t}],\n\t\"c\":\t\"d\"\n}",
		Printed ( tTree.GetRoot (), true ) );
}

TEST ( JsonTree, KeepsNumbersExact )
{
	// A fraction or an exponent makes a cJSON_Number, even for the whole 1E2. The integer view
	// cuts 1.9 to 1 and clamps -1e30 to INT64_MIN; the double view rounds 9007199254740993 to its
	// even neighbour.
	const struct
	{
		const char * sText;
		EVexTreeType eType;
		int64_t iValue;
		double fValue;
	} dCases[] = { { "1", cJSON_Integer, 1, 1.0 },
		{ "9007199254740993", cJSON_Integer, 9007199254740993, 9007199254740992.0 }, { "1.9", cJSON_Number, 1, 1.9 },
		{ "1E2", cJSON_Number, 100, 100.0 }, { "9223372036854775807", cJSON_Integer, INT64_MAX, 9223372036854775808.0 },
		{ "-1e30", cJSON_Number, INT64_MIN, -1e30 } };
	for ( const auto & tCase : dCases )
	{
		JsonObj_c tNode ( tCase.sText );
		// Asserts rather than expects, because the next line dereferences the root.
		ASSERT_TRUE ( tNode );
		EXPECT_EQ ( tCase.eType, tNode.GetRoot ()->Type () ) << tCase.sText;
		EXPECT_EQ ( tCase.iValue, tNode.IntVal () ) << tCase.sText;
		EXPECT_EQ ( tCase.fValue, tNode.DblVal () ) << tCase.sText;
	}
}

TEST ( JsonTree, TellsWhereAParseEnded )
{
	const char * sText = "{\"first\":1,\"second\":x,\"third\":3}";
	const char * pEnd = nullptr;
	EXPECT_EQ ( nullptr, cJSON_ParseWithOpts ( sText, &pEnd, false ) );
	// Offset 20 is the x, the first character that can't begin a value.
	EXPECT_EQ ( sText + 20, pEnd );
	// A successful parse in another thread must leave this thread's error position as it was.
	std::thread ( [] { cJSON_Delete ( cJSON_Parse ( "1" ) ); } ).join (); // has a place of its own
	EXPECT_EQ ( pEnd, cJSON_GetErrorPtr () );
	CVexString sError;
	EXPECT_TRUE ( JsonObj_c::GetError ( sText, int ( strlen ( sText ) ), sError ) );
	// The excerpt spans ten bytes before the error and ten from it on: offsets 10 to 29 of sText.
	EXPECT_STREQ ( "JSON parse error at: ,\"second\":x,\"third\":", sError.cstr () );

	// With the last argument true, text after the value is an error and pEnd points at it;
	// trailing spaces are skipped, as the next parse shows.
	EXPECT_EQ ( nullptr, cJSON_ParseWithOpts ( "[1] x", &pEnd, true ) );
	EXPECT_STREQ ( "x", pEnd );
	cJSON * pNode = cJSON_ParseWithOpts ( "[1] ", &pEnd, true );
	EXPECT_STREQ ( "", pEnd );
	EXPECT_FALSE ( JsonObj_c::GetError ( sText, 1, sError ) );
	cJSON_Delete ( pNode );
}

TEST ( JsonTree, ChangesArraysAndObjects )
{
	const int dInts[] = { 1, 2, 3 };
	JsonObj_c tArray ( cJSON_CreateIntArray ( dInts, 3 ) );
	cJSON * pArray = tArray.GetRoot ();
	EXPECT_TRUE ( cJSON_IsNumber ( cJSON_GetArrayItem ( pArray, 2 ) ) );
	cJSON_InsertItemInArray ( pArray, 1, cJSON_CreateString ( "x" ) );
	// An index past the end appends, while the insertion at 0 has to replace the head of the list.
	cJSON_InsertItemInArray ( pArray, 9, cJSON_CreateNull () );
	cJSON_InsertItemInArray ( pArray, 0, cJSON_CreateTrue () );
	EXPECT_EQ ( "[true,1,\"x\",2,3,null]", Printed ( pArray ) );
	cJSON_ReplaceItemInArray ( pArray, 5, cJSON_CreateRaw ( "{ }" ) );
	cJSON_ReplaceItemInArray ( pArray, 0, cJSON_CreateFalse () );
	cJSON_DeleteItemFromArray ( pArray, 2 );
	// Indexes outside the array, here -1 and 7, must change nothing.
	cJSON_DeleteItemFromArray ( pArray, -1 );
	cJSON_DeleteItemFromArray ( pArray, 7 );
	EXPECT_EQ ( "[false,1,2,3,{ }]", Printed ( pArray ) );
	// Checks the back links after all these changes: an item without m_pPrev has to be the first
	// child, and any other has to be the m_pNext of its predecessor.
	for ( const cJSON * p = pArray->m_pChild; p; p = p->m_pNext )
		EXPECT_EQ ( p, p->m_pPrev ? p->m_pPrev->m_pNext : pArray->m_pChild );

	JsonObj_c tObject;
	cJSON * pObject = tObject.GetRoot ();
	cJSON_AddItemToObject ( pObject, "Key", cJSON_CreateInteger ( -5 ) );
	cJSON_AddItemToObject ( pObject, "key", cJSON_CreateInteger ( 6 ) );
	cJSON_AddItemToObjectCS ( pObject, "cs", cJSON_CreateNumber ( 1.0 / 3 ) );
	// The array still belongs to tArray, so deleting "ref" below must not free its items.
	cJSON_AddItemReferenceToObject ( pObject, "ref", pArray );
	// "Key" and "key" live side by side; the lookup that ignores case returns the earlier one.
	EXPECT_EQ ( -5, cJSON_GetObjectItem ( pObject, "KEY" )->m_iValue );
	EXPECT_EQ ( 6, cJSON_GetObjectItemCaseSensitive ( pObject, "key" )->m_iValue );
	cJSON_ReplaceItemInObjectCaseSensitive ( pObject, "key", cJSON_CreateBool ( true ) );
	// Copied before the deletions below and printed after them, so the expected text also proves
	// that the copy does not depend on the original.
	JsonObj_c tCopy ( cJSON_Duplicate ( pObject, true ) );
	cJSON_DeleteItemFromObject ( pObject, "ref" );
	cJSON_Delete ( cJSON_DetachItemFromObjectCaseSensitive ( pObject, "Key" ) );
	EXPECT_EQ ( "{\"key\":true,\"cs\":0.33333333333333331}", Printed ( pObject ) );
	EXPECT_EQ ( "{\"Key\":-5,\"key\":true,\"cs\":0.33333333333333331,\"ref\":[false,1,2,3,{ }]}",
		Printed ( tCopy.GetRoot () ) );
	EXPECT_EQ ( "{}", Printed ( JsonObj_c ( cJSON_Duplicate ( pObject, false ) ).GetRoot () ) );

	EXPECT_EQ ( nullptr, cJSON_CreateIntArray ( dInts, -1 ) );
	EXPECT_EQ ( nullptr, cJSON_CreateStringArray ( nullptr, 1 ) );
	EXPECT_EQ ( 0, cJSON_GetArraySize ( nullptr ) );
	EXPECT_EQ ( nullptr, cJSON_GetObjectItem ( pObject, nullptr ) );
}

TEST ( JsonTree, ComparesByContent )
{
	// 1 and 1.0 differ because their node types do. Order of keys does not matter, but a repeated
	// key does: {"a":1} against {"a":1,"a":2} shows that looking up the left side's members in the
	// right one is not enough, as the second "a" would go unnoticed.
	const struct
	{
		const char * a;
		const char * b;
		bool bExact;
		bool bAnyCase;
	} dCases[] = { { "1", "1", true, true }, { "1", "1.0", false, false },
		{ "[1,\"a\",null]", "[1,\"a\",null]", true, true }, { "[1,2]", "[1]", false, false },
		{ "[1]", "[1,2]", false, false }, { "{\"a\":1,\"b\":{}}", "{\"b\":{},\"a\":1}", true, true },
		{ "{\"a\":1}", "{\"A\":1}", false, true }, { "{\"a\":1}", "{\"a\":1,\"b\":2}", false, false },
		{ "{\"a\":1}", "{\"a\":1,\"a\":2}", false, false }, { "{\"a\":1}", "{\"a\":1,\"a\":1}", true, true },
		{ "true", "false", false, false }, { "null", "null", true, true } };
	for ( const auto & tCase : dCases )
	{
		JsonObj_c a ( tCase.a ), b ( tCase.b );
		EXPECT_EQ ( tCase.bExact, cJSON_Compare ( a.GetRoot (), b.GetRoot (), true ) ) << tCase.a << tCase.b;
		EXPECT_EQ ( tCase.bExact, cJSON_Compare ( b.GetRoot (), a.GetRoot (), true ) ) << tCase.b << tCase.a;
		EXPECT_EQ ( tCase.bAnyCase, cJSON_Compare ( a.GetRoot (), b.GetRoot (), false ) ) << tCase.a << tCase.b;
	}
	std::string sDeep;
	// Comparing both ways anew at each level would take about 2^900 steps here. 900 levels stay
	// within the parser's limit.
	for ( int i = 0; i < 900; i++ )
		sDeep += "{\"a\":";
	sDeep += "1" + std::string ( 900, '}' );
	JsonObj_c a ( sDeep.c_str () ), b ( sDeep.c_str () );
	EXPECT_TRUE ( cJSON_Compare ( a.GetRoot (), b.GetRoot (), true ) ) << "the work must not double with each level";
}

TEST ( JsonTree, PrintsIntoGivenBuffers )
{
	JsonObj_c tTree ( "[1,\"abc\"]" );
	char sBuffer[10];
	// The text has nine characters and needs a tenth byte for its terminator, so sizes 0 to 9 fail
	// and 10 is just enough.
	for ( int iSize = 0; iSize < 10; iSize++ )
		EXPECT_FALSE ( cJSON_PrintPreallocated ( tTree.GetRoot (), sBuffer, iSize, false ) );
	char sEnough[11];
	EXPECT_TRUE ( cJSON_PrintPreallocated ( tTree.GetRoot (), sEnough, 10, false ) );
	EXPECT_STREQ ( "[1,\"abc\"]", sEnough );
	// Starts with no usable space, so the very first character forces the buffer to grow.
	char * sGrown = cJSON_PrintBuffered ( tTree.GetRoot (), 0, true );
	EXPECT_STREQ ( "[1, \"abc\"]", sGrown );
	cJSON_free ( sGrown );
}

TEST ( JsonTree, MinifiesInPlace )
{
	// Comment marks inside strings stay, even behind an escaped quote. An unclosed comment
	// swallows the rest, a single slash is kept, and a backslash at the very end must not lead the
	// scan past the terminator.
	const struct
	{
		const char * sText;
		const char * sMinified;
	} dCases[] = { { "{ \"a b\" : 1, // x\n \"c\\\" // \":2 /* y */ }", "{\"a b\":1,\"c\\\" // \":2}" },
		{ "[1 /* never closed", "[1" }, { "[1 // to the end", "[1" }, { "\"open \\", "\"open \\" },
		{ "\"\" \"\" /", "\"\"\"\"/" } };
	for ( const auto & tCase : dCases )
	{
		std::string sText ( tCase.sText );
		// Works on a copy since literals can't be written. The std::string keeps its old size,
		// hence the comparison by c_str().
		cJSON_Minify ( sText.data () );
		EXPECT_STREQ ( tCase.sMinified, sText.c_str () );
	}
}

TEST ( JsonObj, NamesWhatIsWrong )
{
	JsonObj_c tRoot ( "{\"i\":5,\"big\":5000000000,\"d\":1.5,\"s\":\"x\",\"e\":\"\",\"b\":true,\"o\":{},\"a\":[]}" );
	using Getter_fn = JsonObj_c ( JsonObj_c::* ) ( const char *, CVexString &, bool ) const;
	// bIgnoreMissing also lets an empty string pass, as the two "e" rows show, but a value of the
	// wrong type is reported regardless.
	const struct
	{
		Getter_fn fnGet;
		const char * sName;
		bool bIgnoreMissing;
		const char * sError;
	} dCases[] = { { &JsonObj_c::GetChild, "none", false, "\"none\" property missing" },
		{ &JsonObj_c::GetIntItem, "i", false, "" },
		{ &JsonObj_c::GetIntItem, "d", false, "\"d\" property value should be an integer" },
		{ &JsonObj_c::GetStrItem, "s", false, "" }, { &JsonObj_c::GetStrItem, "e", true, "" },
		{ &JsonObj_c::GetStrItem, "e", false, "\"e\"property empty" },
		{ &JsonObj_c::GetStrItem, "i", true, "\"i\" property value should be a string" },
		{ &JsonObj_c::GetObjItem, "a", false, "\"a\" property value should be an object" },
		{ &JsonObj_c::GetArrayItem, "o", false, "\"o\" property value should be an array" },
		{ &JsonObj_c::GetBoolItem, "s", false, "\"s\" property value should be a boolean" } };
	for ( const auto & tCase : dCases )
	{
		CVexString sError;
		// An empty message and a valid node must go together.
		EXPECT_EQ ( !*tCase.sError, bool ( ( tRoot.*tCase.fnGet ) ( tCase.sName, sError, tCase.bIgnoreMissing ) ) );
		EXPECT_STREQ ( tCase.sError, sError.scstr () );
	}

	int iValue = 0;
	bool bValue = false;
	CVexString sValue, sError;
	EXPECT_TRUE ( tRoot.FetchIntItem ( iValue, "i", sError ) && tRoot.FetchBoolItem ( bValue, "b", sError ) );
	// A missing name that may be missing counts as success and leaves iValue at 5.
	EXPECT_TRUE ( tRoot.FetchStrItem ( sValue, "s", sError ) && tRoot.FetchIntItem ( iValue, "none", sError, true ) );
	EXPECT_TRUE ( iValue == 5 && bValue && sValue == "x" && sError.IsEmpty () );
	// The second name is tried when the first is missing. A first name that exists with the wrong
	// type is an error instead, as the next call shows.
	EXPECT_EQ ( 5, tRoot.GetIntItem ( "none", "i", sError ).IntVal () );
	EXPECT_FALSE ( tRoot.GetIntItem ( "s", "i", sError ) );
	EXPECT_STREQ ( "\"s\" property value should be an integer", sError.cstr () );
	// 5000000000 does not fit an int and has to be refused, not cut.
	EXPECT_FALSE ( tRoot.FetchIntItem ( iValue, "big", sError ) );
	EXPECT_STREQ ( "\"big\" property value should be an integer", sError.cstr () );
}

TEST ( JsonObj, BuildsTrees )
{
	JsonObj_c tRoot, tList ( true ), tText;
	tRoot.AddNum ( "n", 5 );
	tRoot.AddNum ( "exact", 9007199254740993 );
	tRoot.AddNum ( "max", INT64_MAX );
	tRoot.AddBool ( "b", false );
	tText.CreateStr ( "t" );
	tList.AddItem ( tText );
	// Adding a node that its wrapper owns hands it to the tree and empties the wrapper. tBorrowed
	// below owns nothing, and "list" must survive being added again.
	EXPECT_TRUE ( tText.Empty () );
	tRoot.AddItem ( "list", tList );
	JsonObj_c tBorrowed = tRoot.GetItem ( "list" );
	tRoot.AddItem ( "again", tBorrowed );
	tRoot.AddStr ( "gone", "x" );
	tRoot.DelItem ( "GONE" );
	// AddNum() yields a node that is not IsInt(), yet 9007199254740993, which no double can hold,
	// must print exactly.
	EXPECT_TRUE ( !tRoot.GetItem ( "n" ).IsInt () && tRoot.GetItem ( "n" ).IsNum () );
	EXPECT_STREQ ( "{\"n\":5,\"exact\":9007199254740993,\"max\":9223372036854775807,\"b\":false,\"list\":[\"t\"],"
				   "\"again\":[\"t\"]}",
		tRoot.AsString ().cstr () );

	std::string sNames;
	for ( const JsonObj_c tChild : tRoot )
		sNames += std::string ( tChild.Name () ) + " ";
	EXPECT_EQ ( "n exact max b list again ", sNames );
	JsonObj_c tMoved ( std::move ( tRoot ) );
	EXPECT_TRUE ( tRoot.Empty () && tMoved.Size () == 6 );
	EXPECT_STREQ ( "", tRoot.AsString ().cstr () );
	// The moved-from wrapper has no tree; adding to it must do no harm.
	tRoot.AddNum ( "n", 1 );
}

TEST ( JsonObj, WorksWithTheEngineMemory )
{
	vexInitCJson ();
	EXPECT_STREQ ( "[1,2]", JsonObj_c ( "[1, 2]" ).AsString ().cstr () );
	// Puts cJSON back on malloc() and free() for the tests that follow. The temporary tree above
	// is gone by then, so its memory was released by the functions that allocated it.
	cJSON_InitHooks ( nullptr );
}
