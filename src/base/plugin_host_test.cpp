/*
 * Runs the plugin functions against real shared libraries, which the fixture compiles into a
 * temporary folder. Tests create or acquire plugins, call the code behind them, and look at error
 * texts, the list and the saved statements. The registry belongs to the process and is not emptied
 * between tests, so a test that leaves plugins behind changes what later ones see.
 */
#include "base/format.h"
#include "base/plugin_host.h"
#include "base/test_folder.h"
#include "base/threads.h"
#include "base/writer.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
/// Compiles real libraries into the folder of plugins.
class PluginHost : public ::testing::Test
{
protected:
	// Made on first use and kept until the process ends, so that the suite's set-up and its tests
	// share one folder.
	static TestFolder_c & Folder ()
	{
		static TestFolder_c tFolder;
		return tFolder;
	}
	static void SetUpTestSuite () { vexPluginInit ( Folder ().Folder ().c_str () ); }

	// A failed ASSERT leaves only this function; the test itself goes on and fails at its next
	// step.
	static void Compile ( const std::string & sLib, const std::string & sSource )
	{
		ASSERT_TRUE ( Folder ().Compile ( sLib, sSource ) );
	}
	// Gives the text of the error, or an empty one for success, so that a table can hold both
	// outcomes. The return type matters to functions only.
	static std::string Create ( const char * sLib, PluginType_e eType, const char * sName )
	{
		CVexString sError;
		return vexPluginCreate ( sLib, eType, sName, VEX_ATTR_BIGINT, sError ) ? "" : sError.cstr ();
	}
	static int CallFunction ( const char * sName )
	{
		// The pointer takes over the reference that vexPluginGet() added and releases it after the
		// call. The plugin must exist, as it is used without a check.
		CVexRefcountedPtr<PluginDesc_c> pDesc ( vexPluginGet ( PLUGIN_FUNCTION, sName ) );
		// m_fnFunc has a placeholder type and must be cast back to the real signature before the
		// call.
		return reinterpret_cast<int ( * ) ()> ( static_cast<PluginUDF_c &> ( *pDesc ).m_fnFunc ) ();
	}
};
} // namespace

TEST_F ( PluginHost, SaysWhyAPluginCannotBeCreated )
{
	// Version 8 is one below the lowest accepted. The version function is named after the file
	// name up to its first dot, so my.filters.so exports my_ver().
	Compile ( "old.so", "int old_ver() { return 8; }" );
	Compile ( "my.filters.so", "int my_ver() { return 9; }" );
	Compile ( "nover.so", "int f() { return 1; }" );
	const struct
	{
		const char * m_sLib;
		PluginType_e m_eType;
		const char * m_sName;
		const char * m_sError;
	} dCases[] = {
		{ "../x.so", PLUGIN_FUNCTION, "f", "restricted character (path delimiter) in a library file name" },
		{ "old.so", PLUGIN_FUNCTION, "f",
			"library 'old.so' was compiled using an older version of vexlorudf; it needs to be recompiled" },
		{ "nover.so", PLUGIN_FUNCTION, "f",
			"symbol 'nover_ver' not found in 'nover.so': update your UDF implementation" },
		{ "my.filters.so", PLUGIN_INDEX_TOKEN_FILTER, "T", "symbol t_push_token() not found in my.filters.so" },
		{ "my.filters.so", PLUGIN_RANKER, "BM25", "bm25 is a reserved ranker name" },
		{ "my.filters.so", PLUGIN_QUERY_TOKEN_FILTER, "Any", "" },
		{ "my.filters.so", PLUGIN_QUERY_TOKEN_FILTER, "aNY", "plugin 'any' already exists" },
	};
	// The order of the cases counts: "Any" is created with success, and "aNY" then meets it,
	// because names are compared in lower case.
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_sError, Create ( tCase.m_sLib, tCase.m_eType, tCase.m_sName ) );

	CVexString sError;
	// The plugin is found by its name first, so Old.so is not opened at all. The message shows the
	// lower-cased key of the library.
	EXPECT_EQ ( nullptr, vexPluginAcquire ( "Old.so", PLUGIN_QUERY_TOKEN_FILTER, "any", sError ) );
	EXPECT_STREQ ( "unable to load plugin 'any' from 'old.so': it has already been loaded from library 'my.filters.so'",
		sError.cstr () );
	EXPECT_TRUE ( vexPluginDrop ( PLUGIN_QUERY_TOKEN_FILTER, "ANY", sError ) );
	// The first drop removed the plugin. This message repeats the name as the caller wrote it.
	EXPECT_FALSE ( vexPluginDrop ( PLUGIN_QUERY_TOKEN_FILTER, "ANY", sError ) );
	EXPECT_STREQ ( "plugin 'ANY' does not exist", sError.cstr () );
}

TEST_F ( PluginHost, ReloadsAllPluginsOfALibraryOrNone )
{
	// The version function keeps the capital letter, since it is derived from the file name as
	// given, not from the lower-cased key.
	Compile ( "Live.so", "int Live_ver() { return 9; } int one() { return 1; } int two() { return 2; }" );
	ASSERT_EQ ( "", Create ( "Live.so", PLUGIN_FUNCTION, "one" ) );
	ASSERT_EQ ( "", Create ( "Live.so", PLUGIN_FUNCTION, "two" ) );
	// Held across the reloads to show that a user of the old plugin is not disturbed.
	CVexRefcountedPtr<PluginDesc_c> pOld ( vexPluginGet ( PLUGIN_FUNCTION, "one" ) );

	CVexString sError;
	Compile ( "Live.so", "int Live_ver() { return 9; } int one() { return 11; }" );
	EXPECT_FALSE ( vexPluginReload ( "live.so", sError ) );
	EXPECT_STREQ ( "failed to import plugin two: symbol two() not found", sError.cstr () );
	// The new library does have one(), but as two() is missing, neither plugin was replaced.
	EXPECT_EQ ( 1, CallFunction ( "one" ) );

	Compile ( "Live.so", "int Live_ver() { return 9; } int one() { return 11; } int two() { return 22; }" );
	ASSERT_TRUE ( vexPluginReload ( "live.so", sError ) ) << sError.cstr ();
	EXPECT_EQ ( 11, CallFunction ( "one" ) );
	EXPECT_EQ ( 22, CallFunction ( "two" ) );
	// The old object still leads to the old code, because its reference keeps that library open.
	EXPECT_EQ ( 1, reinterpret_cast<int ( * ) ()> ( static_cast<PluginUDF_c &> ( *pOld ).m_fnFunc ) () );

	vex::Vector_T<PluginInfo_t> dList;
	vexPluginList ( dList );
	ASSERT_EQ ( 2, dList.GetLength () );
	EXPECT_STREQ ( "BIGINT", dList[0].m_sExtra.cstr () );
	// The registry's own reference is not counted, and pOld refers to the object that was
	// replaced, not to this one.
	EXPECT_EQ ( 0, dList[0].m_iUsers );

	CVexWriter tWriter;
	ASSERT_TRUE ( tWriter.OpenFile ( Folder ().Path ( "state" ), sError ) );
	vexPluginSaveState ( tWriter );
	ASSERT_TRUE ( tWriter.CloseFile () );
	// The statements name the file in its own case, although the reload above used the lower-cased
	// key.
	EXPECT_EQ ( "CREATE FUNCTION one RETURNS BIGINT SONAME 'Live.so';\n"
				"CREATE FUNCTION two RETURNS BIGINT SONAME 'Live.so';\n",
		Folder ().ReadText ( "state" ) );
}

TEST ( PluginSpec, HasALibraryANameAndOptions )
{
	const struct
	{
		const char * m_sSpec;
		int m_iParts;
	} dCases[] = { { "", 0 }, { "a.so", -1 }, { "a.so:f", 3 }, { "a.so:f:x=1", 3 }, { "a:b:c:d", -1 } };
	// The value -1 stands for a refused text. A text of two parts gives three, as empty options
	// are added.
	for ( const auto & tCase : dCases )
	{
		vex::Vector_T<CVexString> dParts;
		CVexString sError;
		bool bParsed = vexPluginParseSpec ( tCase.m_sSpec, dParts, sError );
		EXPECT_EQ ( tCase.m_iParts, bParsed ? int ( dParts.GetLength () ) : -1 ) << tCase.m_sSpec;
	}
}

TEST_F ( PluginHost, GivesAllFirstUsersTheSamePlugin )
{
	// The filter returns its token without the first byte, so the result shows that code from the
	// library really ran.
	Compile ( "shared.so", "int shared_ver() { return 9; } char * s_push_token ( void * u, char * t, int * e, int * d "
						   ") { return t + 1; }" );
	struct User_t
	{
		pthread_t m_tThread;
		CVexRefcountedPtr<PluginDesc_c> m_pDesc;
		CVexString m_sError;
	} dUsers[8];
	for ( User_t & tUser : dUsers )
		ASSERT_TRUE ( vexThreadCreate (
			&tUser.m_tThread,
			[] ( void * pUser )
			{
				User_t & tUser = *static_cast<User_t *> ( pUser );
				// Each thread writes only to its own element, and takes over one reference from
				// the call.
				tUser.m_pDesc = vexPluginAcquire ( "shared.so", PLUGIN_INDEX_TOKEN_FILTER, "s", tUser.m_sError );
			},
			&tUser ) );
	for ( User_t & tUser : dUsers )
	{
		// Joining comes before reading: only then are the thread's pointer and error text
		// complete.
		vexThreadJoin ( &tUser.m_tThread );
		ASSERT_TRUE ( tUser.m_pDesc ) << tUser.m_sError.scstr ();
		EXPECT_EQ ( dUsers[0].m_pDesc.Ptr (), tUser.m_pDesc.Ptr () );
	}
	CVexString sError;
	// The registry gives up its reference here, while those of the eight users remain and keep the
	// library loaded.
	EXPECT_TRUE ( vexPluginDrop ( PLUGIN_INDEX_TOKEN_FILTER, "s", sError ) );
	// still open for its users
	char sToken[] = "ab";
	const auto & tFilter = static_cast<PluginTokenFilter_c &> ( *dUsers[0].m_pDesc );
	EXPECT_STREQ ( "b", tFilter.m_fnPushToken ( nullptr, sToken, nullptr, nullptr ) );
	EXPECT_FALSE ( vexPluginExists ( PLUGIN_INDEX_TOKEN_FILTER, "s" ) );
}
