/*
 * Compiles a small C library into a temporary folder, names it in a request and checks what its
 * filter does to the words of a query and their places. Two more parses must fail: one where the
 * filter refuses to start, one where the library is absent.
 */
#include "base/plugin_host.h"
#include "base/test_folder.h"
#include "index/query.h"
#include "query/fulltext/test_language.h"

#include <gtest/gtest.h>

TEST ( QueryPlugin, ChangesTheWordsOfAQuery )
{
	TestFolder_c tFolder;
	vexPluginInit ( tFolder.Folder ().c_str () );
	ASSERT_TRUE ( tFolder.Compile ( "words.so", R"(
		#include <stdlib.h>
		#include <string.h>
		int words_ver ( void ) { return 9; }
		int filter_init ( void ** user, int len, const char * options, char * error )
		{
			if ( !strcmp ( options, "fail" ) ) { memset ( error, 'e', 256 ); return 1; }
			*user = malloc ( len );
			return 0;
		}
		char * filter_push_token ( void * user, char * token, int * extra, const char * start, int len )
		{
			if ( !strcmp ( token, "end" ) ) return 0;
			if ( !strcmp ( token, "far" ) ) *extra = 3;
			if ( !strcmp ( token, "long" ) ) { static char text[400]; memset ( text, 'x', 399 ); return text; }
			if ( !strcmp ( token, "raw" ) ) { memcpy ( user, start, len ); ((char *)user)[len] = 0; return user; }
			return token;
		}
		void filter_pre_morph ( void * user, char * token, int * stopword )
		{
			*stopword = !strcmp ( token, "drop" );
			if ( !strcmp ( token, "fill" ) ) memset ( token, 'y', 141 );
		}
		int filter_post_morph ( void * user, char * token, int * stopword )
		{
			*stopword = !strcmp ( token, "late" );
			if ( strcmp ( token, "again" ) ) return 0;
			strcpy ( token, "the" );
			return 1;
		}
		void filter_deinit ( void * user ) { free ( user ); }
	)" ) );

	CVexQuery tQuery;
	tQuery.m_sQueryTokenFilterLib = "words.so";
	// The name is the prefix of the functions in the library, such as filter_init.
	tQuery.m_sQueryTokenFilterName = "filter";
	const Language_c tLanguage;
	// The filter returns 399 letters, of which 129 are kept.
	const std::string sLong = "a:1 " + std::string ( 129, 'x' ) + ":2 b:3";
	// far adds 3 to its place: 2 + 3 = 5, and b follows at 6. A null for end stops the reading.
	// Dropped words still use up their places, so b is at 3, c at 5 and d at 7; again goes because
	// it is turned into a stopword.
	const struct
	{
		const char * m_sQuery;
		const char * m_sWords;
	} dCases[] = {
		{ "a b", "a:1 b:2" },
		{ "a far b", "a:1 far:5 b:6" },
		{ "a end b", "a:1" },
		{ "a long b", sLong.c_str () },
		{ "a RAW b", "a:1 RAW:2 b:3" },
		{ "a drop b late c again d", "a:1 b:3 c:5 d:7" },
		{ "a fill b", "a:1 fill:2 b:3" },
	};
	for ( const auto & tCase : dCases )
	{
		const auto pQuery = tLanguage.Parse ( tCase.m_sQuery, &tQuery );
		ASSERT_TRUE ( pQuery->m_pRoot ) << pQuery->m_sParseError.scstr ();
		EXPECT_EQ ( tCase.m_sWords, Words ( pQuery->m_pRoot ) ) << tCase.m_sQuery;
	}

	tQuery.m_sQueryTokenFilterOpts = "fail";
	// The filter fills all 256 bytes and writes no closing zero, yet the error has to end there.
	EXPECT_EQ ( std::string ( 256, 'e' ), tLanguage.Parse ( "a", &tQuery )->m_sParseError.scstr () );
	tQuery.m_sQueryTokenFilterLib = "gone.so";
	EXPECT_FALSE ( tLanguage.Parse ( "a", &tQuery )->m_sParseError.IsEmpty () );
}
