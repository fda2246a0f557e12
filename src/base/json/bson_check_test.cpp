/*
 * Tests both verdicts: blobs from the text parser must pass, cut ones must fail, and altered ones
 * must at least be walked without leaving their bytes. The last table holds exact messages, so a
 * new wording or layout has to be entered there too.
 */
#include "base/json/bson_check.h"

#include "base/json/test_json_text.h"

TEST ( BsonCheck, FindsWhatReadersWouldTrust )
{
	CVexString sError;
	for ( const char * sText : { "{}", "[]", "[1,2]", "{\"a\":\"text\"}",
			  "{\"a\":[1,\"x\",{\"b\":[\"y\",\"z\"],\"c\":null}],\"d\":1.5,\"e\":[70000000000,1],\"f\":[0.5],\"g\":"
			  "true}" } )
	{
		const vex::Vector_T<uint8_t> dBlob = ParseJson ( sText );
		EXPECT_TRUE ( vexCheckBson ( dBlob, sError ) ) << sText << ": " << sError.scstr ();
		// the last byte may be missing
		for ( int64_t i = 0; i + 1 < dBlob.GetLength (); i++ )
		{
			const std::vector<uint8_t> dCut ( dBlob.begin (), dBlob.begin () + i );
			EXPECT_FALSE ( vexCheckBson ( { dCut.data (), i }, sError ) ) << sText << " " << i;
		}
		// whatever is changed, the walk stays within the blob
		for ( int64_t i = 0; i < dBlob.GetLength (); i++ )
			for ( int iByte : { 0, 1, 9, 10, 127, 252, 253, 254, 255 } )
			{
				// An allocation of its own lets a memory checker notice a read behind the end. The
				// verdict is dropped, as another letter in a text leaves the blob sound.
				std::vector<uint8_t> dChanged ( dBlob.begin (), dBlob.end () );
				dChanged[size_t ( i )] = uint8_t ( iByte );
				(void)vexCheckBson ( { dChanged.data (), int64_t ( dChanged.size () ) }, sError );
			}
	}

	// Offsets count from the first byte of the mask: in the first case byte 4 is the type, 5 and 6
	// are the key and 7 is the length of the text. The inner object of the last case holds 4 + 1 +
	// 2 + 4 + 1 = 12 bytes, so 13 is one too many.
	const struct
	{
		const char * sText;
		int iByte;
		uint8_t uValue;
		const char * sError;
	} dCases[] = {
		{ "{\"a\":\"text\"}", 7, 127, "JSON blob length mismatch (stored=14, actual=135)" },
		{ "{\"a\":\"text\"}", 4, 32, "incorrect type in JSON blob (type=32" },
		{ "[\"a\",null]", 10, 0, "incorrect type in JSON blob (type=0" },
		// all behind the inner object would be lost
		{ "{\"a\":{\"b\":1},\"c\":2}", 7, 13, "JSON blob nested arrays/objects mismatch" },
	};
	for ( const auto & tCase : dCases )
	{
		vex::Vector_T<uint8_t> dBlob = ParseJson ( tCase.sText );
		dBlob[tCase.iByte] = tCase.uValue;
		EXPECT_FALSE ( vexCheckBson ( dBlob, sError ) ) << tCase.sText;
		EXPECT_STREQ ( tCase.sError, sError.scstr () );
	}
}
