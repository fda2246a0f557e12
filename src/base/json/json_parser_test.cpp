/*
 * Pins down the bytes, the messages and the limits of vexJsonParse(). Tables pair a text with the
 * blob expected for it in hex, or with the message. The last test has no fixed results: it writes
 * random tokens as two texts that differ in their white space and wants the same outcome from
 * both.
 */
#include "base/json/json_parser.h"

#include "base/json/test_json_text.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

TEST ( JsonParser, WritesTheStoredForm )
{
	// A blob is a four-byte mask of the keys, the data and a closing 0. For {"a":1} the data is
	// the type 01, the key as 01 61, the value 01 00 00 00 and a 0 that ends the object. In
	// {"x":[1,"a"]} the 09 behind the key is a size: 1 byte of count, 5 for the 1 and 3 for "a",
	// types included.
	const struct
	{
		// 2147483647 still has the 32-bit type 01, -2147483649 needs type 02 with eight bytes.
		// Integers beyond 64 bits stop at the nearest limit, while 1e999 becomes infinity.
		const char * sText;
		const char * sHex;
	} dCases[] = { { "", "00 00 00 00 00" }, { " # nothing", "00 00 00 00 00" }, { "{}", "00 00 00 00 00 00" },
		{ "{\"a\":1}", "08 00 00 40 01 01 61 01 00 00 00 00 00" },
		{ "[1,2]", "00 00 00 00 06 02 01 00 00 00 02 00 00 00 00" },
		{ "[\"ab\",\"c\"]", "00 00 00 00 05 06 02 02 61 62 01 63 00" },
		{ "{\"x\":[1,\"a\"]}", "08 00 40 00 09 01 78 09 02 01 01 00 00 00 04 01 61 00 00" },
		{ "{\"o\":{\"k\":\"v\"},\"n\":null}", "18 00 0C 00 0A 01 6F 0A 00 00 80 20 04 01 6B 01 76 00 0D 01 6E 00 00" },
		{ "[[]]", "00 00 00 00 09 04 01 09 01 00 00" },
		{ "[{},true,false,1.5]", "00 00 00 00 09 13 04 0A 05 00 00 00 00 00 0B 0C 03 00 00 00 00 00 00 F8 3F 00" },
		{ "{\"a\":10000000000}", "08 00 00 40 02 01 61 00 E4 0B 54 02 00 00 00 00 00" },
		{ "{\"a\":2147483647}", "08 00 00 40 01 01 61 FF FF FF 7F 00 00" },
		{ "{\"a\":-2147483649}", "08 00 00 40 02 01 61 FF FF FF 7F FF FF FF FF 00 00" },
		{ "{\"a\":99999999999999999999}", "08 00 00 40 02 01 61 FF FF FF FF FF FF FF 7F 00 00" },
		{ "{\"a\":-99999999999999999999}", "08 00 00 40 02 01 61 00 00 00 00 00 00 00 80 00 00" },
		{ "{\"a\":1e999}", "08 00 00 40 03 01 61 00 00 00 00 00 00 F0 7F 00 00" },
		{ "{\"a\":.}", "08 00 00 40 03 01 61 00 00 00 00 00 00 00 00 00 00" },
		{ "{\"a\":-.}", "08 00 00 40 03 01 61 00 00 00 00 00 00 00 00 00 00" },
		{ "{\"a\":-1.5E+0}", "08 00 00 40 03 01 61 00 00 00 00 00 00 F8 BF 00 00" },
		{ "{\"\":1}", "02 00 00 00 01 00 01 00 00 00 00 00" },
		{ "{a:TRUE//,b:1\n,'x':nUll}# end", "08 00 40 40 0B 01 61 0D 01 78 00 00" },
		{ "{\"e\":'\\'\\u00E9\\ud83d\\ude00\\ud83dx'}",
			"00 00 00 08 04 01 65 0D 27 C3 A9 F0 9F 98 80 75 64 38 33 64 78 00 00" },
		// the masks of these keys are 0, and a top object without a mask would read as an array
		{ "{\"glass\":\"x\"}", "01 00 00 00 04 05 67 6C 61 73 73 01 78 00 00" },
		{ "{\"x\":{\"glass\":\"x\"}}", "08 00 40 00 0A 01 78 0E 00 00 00 00 04 05 67 6C 61 73 73 01 78 00 00 00" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sHex, HexOfJson ( tCase.sText ) ) << tCase.sText;
}

TEST ( JsonParser, ConvertsNumbersAndKeysWhenToldTo )
{
	// A string is converted when it is a number as a whole: "12" becomes 0C 00 00 00, "12 Main St"
	// stays text. The array type follows the converted values, so ["1"," 7 "] gets 06 like [1,2].
	const struct
	{
		const char * sText;
		const char * sHex;
	} dCases[] = { { "{\"a\":\"12\",\"b\":\"12 Main St\"}",
					   "08 80 00 42 01 01 61 0C 00 00 00 04 01 62 0A 31 32 20 4D 61 69 6E 20 53 74 00 00" },
		{ "[\"1\",\" 7 \"]", "00 00 00 00 06 02 01 00 00 00 07 00 00 00 00" },
		{ "[\"1\",\"a\"]", "00 00 00 00 09 09 02 01 01 00 00 00 04 01 61 00" },
		{ "['1e3']", "00 00 00 00 08 01 00 00 00 00 00 40 8F 40 00" },
		{ "['0x10','1,5','']", "00 00 00 00 05 0B 03 04 30 78 31 30 03 31 2C 35 00 00" },
		{ "{\"AbC\":1}", "06 00 00 00 01 03 61 62 63 01 00 00 00 00 00" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sHex, HexOfJson ( tCase.sText, true ) ) << tCase.sText;
}

TEST ( JsonParser, NamesTheFault )
{
	// One level more than TakesWhatItsLimitsAllow gets through, here and in sObjects.
	const std::string sArrays ( 197, '[' ), sArraysEnd ( 197, ']' );
	std::string sObjects;
	for ( int i = 0; i < 66; i++ )
		sObjects += "{a:";
	// Each . is a number, 0x400000 of them in all. The words that the table adds behind them would
	// be a syntax error, so the size limit has to stop the parser first.
	std::string sMany ( "[" );
	while ( sMany.size () < 0x800001 )
		sMany += ".,";
	const struct
	{
		std::string sText;
		std::string sError;
	} dCases[] = { { "{\"a\":1,}", "syntax error, unexpected '}', expecting TOK_IDENT or TOK_STRING near '}'" },
		{ "{a:1 b:2}", "syntax error, unexpected TOK_IDENT, expecting '}' or ',' near 'b:2}'" },
		{ "[1,]", "syntax error, unexpected ']' near ']'" },
		{ "{\"a\":1", "syntax error, unexpected $end, expecting '}' or ',' near '1'" },
		{ "{,\"a\":1}", "unexpected ',' near '1}'" }, { "[,1]", "unexpected ',' near '1]'" },
		{ "5", "syntax error, unexpected TOK_INT, expecting $end near '5'" },
		{ "{\"a\":+1}", "syntax error, unexpected $undefined near '+1}'" },
		{ "{a:truex}", "syntax error, unexpected TOK_IDENT near 'truex}'" },
		{ "{true:1}", "syntax error, unexpected TOK_TRUE, expecting '}' or ',' near 'true:1}'" },
		{ "{} \xC3", "syntax error, unexpected $undefined, expecting $end near '\xC3'" },
		{ "['a", "syntax error, unexpected $undefined, expecting ']' or ',' near ''a'" },
		{ sArrays + sArraysEnd, "memory exhausted near '" + sArraysEnd.substr ( 0, 100 ) + "'" },
		{ sObjects + "1" + std::string ( 66, '}' ), "memory exhausted near '1" + std::string ( 66, '}' ) + "'" },
		{ "['" + std::string ( 0x3FFFF1, 'x' ) + "']", "data exceeds 0x400000 bytes" },
		{ sMany + "not read any more", "data exceeds 0x400000 bytes" } };
	for ( const auto & tCase : dCases )
	{
		vex::Vector_T<uint8_t> dBlob;
		CVexString sText ( tCase.sText.c_str () ), sError;
		// The parser takes writable text; the last check makes sure that it puts back whatever it
		// changed.
		EXPECT_FALSE ( vexJsonParse ( dBlob, const_cast<char *> ( sText.cstr () ), false, false, sError ) );
		EXPECT_EQ ( tCase.sError, sError.scstr () );
		EXPECT_EQ ( 0, dBlob.GetLimit () );
		EXPECT_EQ ( tCase.sText, sText.scstr () ) << "the text is whole again";
	}
}

TEST ( JsonParser, TakesWhatItsLimitsAllow )
{
	std::string sObjects;
	for ( int i = 0; i < 65; i++ )
		sObjects += "{a:";
	for ( const std::string & sText : { std::string ( 196, '[' ) + std::string ( 196, ']' ),
			  sObjects + "1" + std::string ( 65, '}' ), "['" + std::string ( 0x3FFFF0, 'x' ) + "']" } )
		EXPECT_GT ( ParseJson ( sText.c_str () ).GetLength (), 0 );

	// The byte behind the first 0 is x, so the text does not end in two zeros.
	char sSingleZero[] = "{}\0x";
	vex::Vector_T<uint8_t> dBlob;
	CVexString sError;
	EXPECT_FALSE ( vexJsonParse ( dBlob, sSingleZero, false, false, sError ) );
	EXPECT_STREQ (
		"internal error: input data passed to vexJsonParse() must be terminated with a double zero", sError.cstr () );
}

namespace
{
/// The tokens of random values, some of them out of place.
class RandomTokens_c
{
public:
	std::vector<std::string> m_dTokens;

	// Makes a well-formed list and, for about half of the seeds, overwrites one token. The two
	// brackets are there in any case, so the modulo is never by zero.
	explicit RandomTokens_c ( uint32_t uSeed ) : m_tRandom ( uSeed )
	{
		AddList ( 0 );
		if ( m_tRandom () % 2 )
			m_dTokens[m_tRandom () % m_dTokens.size ()] = Pick ( { "\"open", "'open\\", "1e", "12abc", ",", "]", "}",
				":", "+", "7.", "-", "/", "#c\n", "//c\n", "\xC3", "\"\\\n\"", "'" } );
	}

private:
	std::mt19937 m_tRandom;

	std::string Pick ( const std::vector<std::string> & dTokens ) { return dTokens[m_tRandom () % dTokens.size ()]; }
	void AddValue ( int iDepth )
	{
		// Lists stop at depth 4, so nesting stays far below the parser's limits.
		if ( iDepth < 5 && m_tRandom () % 3 == 0 )
			AddList ( iDepth );
		else
			m_dTokens.push_back ( Pick ( { "0", "12", "99999999999999999999", "-5", "1.5", "1e5", "true", "nUll",
				"\"a\\\"\"", "'b\\'\\u00e9'", "\"\"" } ) );
	}
	void AddList ( int iDepth )
	{
		bool bObject = m_tRandom () % 2;
		m_dTokens.push_back ( bObject ? "{" : "[" );
		// Counts down so that the last value, at an i of 1, gets no comma.
		for ( int i = m_tRandom () % 4; i; i-- )
		{
			if ( bObject )
			{
				m_dTokens.push_back ( Pick ( { "\"k\"", "'k\\n'", "key", "_1" } ) );
				m_dTokens.push_back ( ":" );
			}
			AddValue ( iDepth + 1 );
			if ( i > 1 )
				m_dTokens.push_back ( "," );
		}
		m_dTokens.push_back ( bObject ? "}" : "]" );
	}
};

/// The blob or the message, with blanks for tabs.
std::string ParseOrFail ( std::string sText )
{
	vex::Vector_T<uint8_t> dBlob;
	CVexString sCopy ( sText.c_str () ), sError;
	vexJsonParse ( dBlob, const_cast<char *> ( sCopy.cstr () ), false, false, sError );
	std::string sResult ( dBlob.begin (), dBlob.end () );
	sResult += sError.scstr ();
	// Messages quote the text, so the tabs of one variant would differ from the blanks of the
	// other.
	std::replace ( sResult.begin (), sResult.end (), '\t', ' ' );
	return sResult;
}
} // namespace

TEST ( JsonParser, ReadsPlainTokensAsItsRulesDo )
{
	// behind a tab, every token is left to the rules
	int iParsed = 0;
	for ( uint32_t uSeed = 0; uSeed < 20000; uSeed++ )
	{
		std::string sPlain, sByRules;
		for ( const std::string & sToken : RandomTokens_c ( uSeed ).m_dTokens )
		{
			sPlain += " " + sToken;
			sByRules += "\t" + sToken;
		}
		std::string sResult = ParseOrFail ( sPlain );
		ASSERT_EQ ( ParseOrFail ( sByRules ), sResult ) << sPlain;
		iParsed += sResult.find ( " near '" ) == std::string::npos;
	}
	// About half of the 20000 texts stay well-formed and some altered ones still parse, hence the
	// lower bound. The upper one asks for at least 5001 failures, so that messages are compared
	// too.
	EXPECT_GT ( iParsed, 10000 );
	EXPECT_LT ( iParsed, 15000 );
}
