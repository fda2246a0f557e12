/*
 * Runs the parser on texts, files and the output of programs, and compares what it read or printed
 * with exact strings. Texts with a fixed result go through ParseText, which captures the standard
 * output and gives back the messages or, through Print, the whole configuration; so wording,
 * ordinals and the order of keys are checked together. Tests of files and programs first write
 * them into a TestFolder_c. Two tests hold the key tables against the manual and against
 * themselves, and the last one reads numbers and sizes from a parsed section. A changed message or
 * a new key needs a change here too.
 */
#include "base/config_generator.h"
#include "base/config_keys.h"
#include "base/config_parser.h"
#include "base/test_folder.h"

#include <gtest/gtest.h>
#include <map>
#include <regex>
#include <set>

namespace
{
/// A line for each section: its values in their order, with the ordinal of each.
std::string Print ( const CVexConfig & hConf )
{
	// Values are printed key by key, so ordinals can go out of order: sql_query_pre, type and
	// sql_query_pre again print as 0, 2 and then 1. This shows the chain of a key and also the
	// place of a value in its section.
	std::string sOut;
	for ( const auto & tType : hConf )
		for ( const auto & tSection : tType.m_tValue )
		{
			sOut += std::string ( tType.m_tKey.scstr () ) + " " + tSection.m_tKey.scstr () + ":";
			for ( const auto & tKey : tSection.m_tValue )
				for ( const CVexVariant * pValue = &tKey.m_tValue; pValue; pValue = pValue->m_pNext.get () )
					sOut +=
						vexFormat ( " %s%d=[%s]", tKey.m_tKey.scstr (), pValue->m_iOrdinal, pValue->m_sValue.cstr () )
							.scstr ();
			sOut += "\n";
		}
	return sOut;
}

/// Parses a text and returns what it printed, or without a message what it read.
std::string ParseText ( const std::string & sText )
{
	// Success with warnings gives the warnings and not the configuration, so a case that expects a
	// configuration also expects silence.
	CVexConfigParser tParser;
	testing::internal::CaptureStdout ();
	bool bOk = tParser.Parse ( "x.conf", sText.c_str () );
	std::string sPrinted = testing::internal::GetCapturedStdout ();
	// A failure must print an error and a success must not, whatever else was printed.
	EXPECT_EQ ( !bOk, sPrinted.find ( "ERROR: " ) != std::string::npos ) << sText;
	return sPrinted.empty () ? Print ( tParser.m_tConfig ) : sPrinted;
}
} // namespace

// A closing brace inside a value belongs to it, while a # starts a comment and blanks at the end
// go. A backslash makes a # part of the value. At the end of a line it joins the next one with its
// leading blanks: one blank before it and two after it leave three before the b. Before other
// characters it is kept.
TEST ( CVexConfigParser, ReadsSectionsAndValues )
{
	// In the case with a parent, section a used the ordinals 0 to 2, so the new values of b get 3
	// and 4 while the inherited type keeps 2. A section that names itself as its parent is empty,
	// and the end of the text may stand for the last closing brace.
	const struct
	{
		const char * sText;
		const char * sRead;
	} dCases[] = {
		{ "", "" },
		{ "index i { type=\n}", "index i: type0=[]\n" },
		{ "index i{path=/a}b # c\n\t}", "index i: path0=[/a}b]\n" },
		{ "index i {\r\n path \n # why\n = /a \t \r\n type=\n}", "index i: path0=[/a] type1=[]\n" },
		{ "indexer # one\n{ }\nindex i { PATH = 1\n path = 2\n}", "indexer indexer:\nindex i: PATH0=[1] path1=[2]\n" },
		{ "source s { sql_query = select \\#1, \\\\ \\\n  b \\x #2\n}",
			"source s: sql_query0=[select #1, \\\\   b \\x]\n" },
		{ "source s { sql_query_pre = a\n type = pgsql\n sql_query_pre = b\n}",
			"source s: sql_query_pre0=[a] sql_query_pre2=[b] type1=[pgsql]\n" },
		// a child replaces what it inherits, then adds
		{ "source a { sql_query_pre = a\n sql_query_pre = b\n type = x\n}\n"
		  "source b : a { sql_query_pre = c\n sql_query_pre = d\n}\nsource c : c { }",
			"source a: sql_query_pre0=[a] sql_query_pre1=[b] type2=[x]\n"
			"source b: sql_query_pre3=[c] sql_query_pre4=[d] type2=[x]\nsource c:\n" },
		{ "index i { type = distributed", "index i: type0=[distributed]\n" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sRead, ParseText ( tCase.sText ) ) << tCase.sText;
}

// An unknown key is noticed behind its name: in "source s { path = x" the name ends at column 15
// and the error says 16. An unknown section type like INDEX is refused when its first key comes,
// so the column lies behind that key.
TEST ( CVexConfigParser, NamesThePlaceOfAnError )
{
	// The longest token has 63 characters: s63 gets as far as the check of the section type, and
	// s64 fails at column 65. The last case has a line of 5 + 8186 characters and a newline, 8192
	// together, which is one too many.
	const std::string s63 ( 63, 'x' ), s64 ( 64, 'x' );
	const std::map<std::string, std::string> hCases = {
		{ "\xEF\xBB\xBFindex i { }", "invalid token in x.conf line 1 col 1" },
		{ "source s\n{\n\ttype = tsvpipe\n\tpathh = x\n}", "unknown key name 'pathh' in x.conf line 4 col 7" },
		{ "source s { path = x\n}", "unknown key name 'path' in x.conf line 1 col 16" },
		{ "INDEX i { path = x\n}", "unknown section type 'INDEX' in x.conf line 1 col 15" },
		{ "indices i { }", "invalid section type 'indices' in x.conf line 1 col 9" },
		{ "indexer main { }", "expected '{', got 'm' in x.conf line 1 col 9" },
		{ "index { }", "named section: expected name, got '{' in x.conf line 1 col 7" },
		{ "index i # c\n{ }", "named section: expected ':' or '{', got '#' in x.conf line 1 col 9" },
		{ "index i : { }", "named section: expected parent name, got '{' in x.conf line 1 col 11" },
		{ "index i : j { }",
			"inherited section 'i': parent doesn't exist (parent name='j', type='index') in x.conf line 1 col 13" },
		{ "indexer { }\nindexer { }", "section 'indexer' (type='indexer') already exists in x.conf line 2 col 9" },
		{ "index i { path /a\n}", "expected '=', got '/' in x.conf line 1 col 16" },
		{ "index i { = }", "section contents: expected token, got '=' in x.conf line 1 col 11" },
		{ s63 + "{", "invalid section type '" + s63 + "' in x.conf line 1 col 64" },
		{ s64 + " ", "token too long in x.conf line 1 col 65" },
		{ "index i {\npath=" + std::string ( 8186, 'x' ) + "\n}", "line too long in x.conf line 2 col 1" },
	};
	for ( const auto & [sText, sError] : hCases )
		EXPECT_EQ ( "ERROR: " + sError + ".\n", ParseText ( sText ) ) << sText;
}

TEST ( CVexConfigParser, LosesNothingOfALongValue )
{
	// A line here has 8189 letters, a backslash and a newline, 8191 characters, which is still
	// accepted. The letter goes from a to t, so a piece that was lost, doubled or moved shows in
	// the value. The text ends behind the last backslash, without a closing brace.
	std::string sValue, sText = "index i { charset_table = \\\n";
	for ( int i = 0; i < 20; i++ )
	{
		std::string sLine ( 8189, char ( 'a' + i ) );
		sValue += sLine;
		sText += sLine + "\\\n";
	}
	EXPECT_EQ ( "index i: charset_table0=[" + sValue + "]\n", ParseText ( sText ) );
}

TEST ( CVexConfigParser, TakesAsManyValuesOfAKeyAsThereAre )
{
	// The chain is built, copied for the child and destroyed. If one of these called itself for
	// each link, 300000 links could use up the stack.
	std::string sText = "index a {\n";
	for ( int i = 0; i < 300000; i++ )
		sText += "wordforms = x\n";
	CVexConfigParser tParser;
	ASSERT_TRUE ( tParser.Parse ( "x.conf", ( sText + "}\nindex b : a {\n}\n" ).c_str () ) );
	int iValues = 0;
	// Counting in the child shows that inheriting takes over the whole chain and not just its
	// head.
	const CVexConfigSection & hChild = *( *tParser.m_tConfig ( "index" ) ) ( "b" );
	for ( const CVexVariant * pValue = hChild ( "wordforms" ); pValue; pValue = pValue->m_pNext.get () )
		iValues++;
	EXPECT_EQ ( 300000, iValues );
}

TEST ( CVexConfigParser, LosesNoKeyBehindAZeroByte )
{
	TestFolder_c tFolder;
	// The length is given because a string made from the literal alone would end at the zero byte.
	// It has to be a file, as Parse takes a text as a C string, which would end there too.
	tFolder.Write ( "x.conf", std::string ( "index i {\n path = /a\0\n type = plain\n}", 37 ) );
	CVexConfigParser tParser;
	ASSERT_TRUE ( tParser.Parse ( tFolder.Path ( "x.conf" ).cstr () ) );
	EXPECT_EQ ( "index i: path0=[/a] type1=[plain]\n", Print ( tParser.m_tConfig ) );
}

TEST ( CVexConfigParser, ShowsFiveWarningsAndCountsTheRest )
{
	EXPECT_EQ (
		"WARNING: key 'charset_type' was permanently removed from configuration. Refer to documentation for details.\n"
		"WARNING: key 'max_substring_len' is deprecated in x.conf line 4; use 'dict=keywords' instead.\n"
		"WARNING: key 'hit_format' is deprecated in x.conf line 5; use 'default value' instead.\n"
		"WARNING: key 'path' is not multi-value; value in x.conf line 7 will be ignored.\n"
		"WARNING: key 'path' is not multi-value; value in x.conf line 8 will be ignored.\n"
		"WARNING: 2 more warnings skipped.\n",
		ParseText ( "index i\n{\ncharset_type = x\nmax_substring_len = 0\nhit_format = inline\npath = /a\npath = /b\n"
					"path = /c\ncharset_type = y\n}" ) );
	// the first value of a child only replaces the parent's
	EXPECT_EQ ( "WARNING: key 'path' is not multi-value; value in x.conf line 4 will be ignored.\n",
		ParseText ( "index a { path = /a\n}\nindex b : a { path = /b\npath = /c\n}" ) );
}

/// Names of keys are what stands between single backquotes, and nothing else does. A heading like "...: section common"
/// or "...: `index NAME`" tells where the keys below it belong.
TEST ( CVexConfigParser, HasEveryKeyInItsManual )
{
	// If the manual cannot be opened, no names are found and the comparison at the end fails.
	std::ifstream tFile ( VEX_SOURCE_DIR "/CONFIGURATION.md" );
	// A multiset keeps repeats, so a key that the manual names twice fails the comparison, where
	// each key counts once.
	std::multiset<std::string> dNamed;
	const std::regex tName ( "`([a-z_0-9]+)`" ), tHeading ( "## .*: (`|section )([a-z]+).*" );
	std::smatch tMatch;
	std::string sSection;
	for ( std::string sLine; std::getline ( tFile, sLine ); )
	{
		// A heading that tells no section clears the last one. The names below it are then checked
		// just by the comparison at the end.
		if ( sLine.starts_with ( "## " ) )
			sSection = std::regex_match ( sLine, tMatch, tHeading ) ? tMatch[2].str () : "";
		for ( std::sregex_iterator i ( sLine.begin (), sLine.end (), tName ), iEnd; i != iEnd; ++i )
		{
			const std::string sKey = ( *i )[1];
			dNamed.insert ( sKey );
			for ( const KeySection_t & tSection : vexGetKeySections () )
				if ( sSection == tSection.m_sType )
					EXPECT_TRUE ( tSection.Find ( sKey.c_str () ) ) << sKey << " in " << sSection;
		}
	}
	// A set, because a key can belong to several sections while the manual names it once. The
	// comparison works both ways: a removed or hidden key must not be in the manual, unless
	// another section has it openly.
	std::set<std::string> dKeys;
	for ( const KeySection_t & tSection : vexGetKeySections () )
		for ( const KeyDesc_t & tKey : tSection.m_dKeys )
			if ( !( tKey.m_iFlags & ( KEY_REMOVED | KEY_HIDDEN ) ) )
				dKeys.insert ( tKey.m_sKey );
	EXPECT_EQ ( std::multiset<std::string> ( dKeys.begin (), dKeys.end () ), dNamed );
}

TEST ( CVexConfigParser, KnowsEveryKeyOnce )
{
	// These counts have to follow the key tables. They catch a key that was added or dropped by
	// accident.
	std::string sCounts;
	for ( const KeySection_t & tSection : vexGetKeySections () )
	{
		sCounts += std::string ( tSection.m_sType ) + " " + std::to_string ( tSection.m_dKeys.size () ) + "\n";
		for ( const KeyDesc_t & tKey : tSection.m_dKeys )
		{
			// Comparing addresses finds a name that stands twice in a section, since Find can
			// return just one of the two records.
			EXPECT_EQ ( &tKey, tSection.Find ( tKey.m_sKey ) ) << tKey.m_sKey;
			// A deprecated key must have its m_sExtra, and other keys must have none.
			EXPECT_EQ ( !!( tKey.m_iFlags & KEY_DEPRECATED ), tKey.m_sExtra != nullptr ) << tKey.m_sKey;
		}
	}
	EXPECT_EQ ( "source 87\nindex 77\nindexer 11\nlookupd 75\ncommon 10\n", sCounts );
}

TEST ( CVexConfigParser, TakesWhatAProgramPrints )
{
	TestFolder_c tFolder;
	tFolder.Write ( "good", "index i { path = /a\n}\n" );
	tFolder.Write ( "bad", "index i {\n\tpath = /a\n\tpathh = /b\n}\n" );
	const std::string sFile = tFolder.Folder () + "/x.conf";
	// Here cat prints the file named in the first line and then x.conf itself, which it gets as
	// its last argument. The #! line is a comment to the parser, so index self follows index i in
	// the result.
	auto fnParse = [&] ( const std::string & sLine )
	{
		tFolder.Write ( "x.conf", "#!" + sLine + "\nindex self { }\n" );
		CVexConfigParser tParser;
		testing::internal::CaptureStdout ();
		// what waits in the parent's buffer must not come out of the child as well
		printf ( "waiting " );
		(void)tParser.Parse ( sFile.c_str () );
		return testing::internal::GetCapturedStdout () + Print ( tParser.m_tConfig );
	};
	// the program gets the name of the configuration file as its last argument
	EXPECT_EQ ( "waiting index i: path0=[/a]\nindex self:\n", fnParse ( " /bin/cat " + tFolder.Folder () + "/good " ) );
	// Parse, unlike ReParse, leaves what was read before the error, so the path is still there.
	EXPECT_EQ ( "waiting ERROR: unknown key name 'pathh' in " + sFile + " line 3 col 7.\n" +
					"ERROR: unknown key name 'pathh' in " + sFile + " line 3 col 1.\nindex i: path0=[/a]\n",
		fnParse ( "/bin/cat " + tFolder.Folder () + "/bad" ) );
	// A program that cannot be started is reported like one that ended with status 1.
	EXPECT_EQ ( "waiting ERROR: error executing '/no/such program' status = 1 in " + sFile + " line 1 col 1.\n",
		fnParse ( "/no/such program" ) );

	// The length 42 counts the zero byte and what follows it. Output of a program must get past
	// such a byte just as a file does.
	tFolder.Write ( "zero", std::string ( "index i {\n\tpath = /a\0\n\tmin_word_len = 2\n}\n", 42 ) );
	EXPECT_EQ ( "waiting index i: path0=[/a] min_word_len1=[2]\nindex self:\n",
		fnParse ( "/bin/cat " + tFolder.Folder () + "/zero" ) );

	// The shell sends itself SIGTERM, signal 15, and the message must tell this from an exit
	// status.
	tFolder.Write ( "die.sh", "kill -TERM $$\n" );
	EXPECT_EQ ( "waiting ERROR: error executing '/bin/sh " + tFolder.Folder () + "/die.sh', killed by signal 15 in " +
					sFile + " line 1 col 1.\n",
		fnParse ( "/bin/sh " + tFolder.Folder () + "/die.sh" ) );

	vex::Vector_T<char> dResult;
	CVexString sError;
	// The percent signs must reach printf unchanged, so the command may not be used as a format on
	// the way. The result is compared as a C string and therefore has to end with a zero.
	ASSERT_TRUE ( TryToExec ( "", "x", dResult, sError, "printf %s-%s a b" ) ) << sError.scstr ();
	EXPECT_STREQ ( "a-b", dResult.Begin () );
}

TEST ( CVexConfigParser, RefusesWhatItCannotReadToTheEnd )
{
	TestFolder_c tFolder;
	CVexConfigParser tParser;
	EXPECT_FALSE ( tParser.Parse ( tFolder.Path ( "missing" ).cstr () ) );
	testing::internal::CaptureStdout ();
	EXPECT_FALSE ( tParser.Parse ( tFolder.Folder ().c_str () ) );
	EXPECT_EQ ( "ERROR: read error: Is a directory in " + tFolder.Folder () + " line 0 col 1.\n",
		testing::internal::GetCapturedStdout () );
}

TEST ( CVexConfigParser, KeepsTheOldConfigurationWhenTheNewOneIsWrong )
{
	CVexConfigParser tParser;
	ASSERT_TRUE ( tParser.Parse ( "x.conf", "source s { sql_query_pre = a\nsql_query_pre = b\n}" ) );
	const std::string sOld = Print ( tParser.m_tConfig );
	testing::internal::CaptureStdout ();
	// The section before the stray question mark is complete, so the failure comes when something
	// new was already read. Nothing of that may stay.
	EXPECT_FALSE ( tParser.ReParse ( "x.conf", "index i { path = /a\n} ?" ) );
	testing::internal::GetCapturedStdout ();
	EXPECT_EQ ( sOld, Print ( tParser.m_tConfig ) );
	// A success replaces the old configuration and does not add to it, so source s is gone.
	EXPECT_TRUE ( tParser.ReParse ( "x.conf", "index i { }" ) );
	EXPECT_EQ ( "index i:\n", Print ( tParser.m_tConfig ) );
}

TEST ( CVexConfigSection, ReadsNumbersAndSizes )
{
	CVexConfigParser tParser;
	// The character right behind the digits decides about a size: 64kb counts as 64k, while the
	// blank in 1 M is wrong.
	ASSERT_TRUE ( tParser.Parse ( "x.conf", "indexer { mem_limit = 3G\nwrite_buffer = 1 M\nmax_iosize = -2k\n"
											"max_iops = 12ops\nmax_file_field_buffer =\nlemmatizer_cache = 64kb\n"
											"max_xmlpipe2_field = T\non_json_attr_error = 0.25x\n}" ) );
	const CVexConfigSection & hIndexer = *( *tParser.m_tConfig ( "indexer" ) ) ( "indexer" );
	testing::internal::CaptureStdout ();
	// 3G is 3 * 1073741824 = 3221225472. That fits into 64 bits, and GetSize cuts it to 2147483647
	// with a warning.
	EXPECT_EQ ( 3LL << 30, hIndexer.GetSize64 ( "mem_limit", 7 ) );
	EXPECT_EQ ( INT32_MAX, hIndexer.GetSize ( "mem_limit", 7 ) );
	EXPECT_EQ ( 7, hIndexer.GetSize ( "write_buffer", 7 ) );
	EXPECT_EQ ( -2048, hIndexer.GetSize ( "max_iosize", 7 ) );
	// An empty size gives the default silently, whereas the T without digits below gives it with a
	// warning.
	EXPECT_EQ ( 7, hIndexer.GetSize ( "max_file_field_buffer", 7 ) );
	EXPECT_EQ ( 65536, hIndexer.GetSize ( "lemmatizer_cache", 7 ) );
	EXPECT_EQ ( 7, hIndexer.GetSize ( "max_xmlpipe2_field", 7 ) );
	EXPECT_EQ ( 7, hIndexer.GetSize ( "missing", 7 ) );
	// The second call must return the same number without a second warning.
	for ( int i = 0; i < 2; i++ )
		EXPECT_EQ ( 12, hIndexer.GetInt ( "max_iops", 7 ) );
	// Text that is no number gives 0 here and not the default, which is for missing keys.
	EXPECT_EQ ( 0, hIndexer.GetInt ( "max_xmlpipe2_field", 7 ) );
	EXPECT_EQ ( 0.25f, hIndexer.GetFloat ( "on_json_attr_error", 7 ) );
	EXPECT_STREQ ( "", hIndexer.GetStr ( "max_file_field_buffer", "7" ) );
	EXPECT_EQ ( "WARNING: 'mem_limit = 3221225472' clamped to 2147483647(INT_MAX)\n"
				"WARNING: 'write_buffer = 1 M' parse error ' M'\n"
				"WARNING: 'max_xmlpipe2_field = T' parse error 'T'\n"
				"WARNING: 'max_iops = 12ops' is no number, taken as 12\n"
				"WARNING: 'max_xmlpipe2_field = T' is no number, taken as 0\n"
				"WARNING: 'on_json_attr_error = 0.25x' is no number, taken as 0.25\n",
		testing::internal::GetCapturedStdout () );
}
