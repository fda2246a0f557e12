/*
 * Builds indexes from the example configuration, or from small ones written on the spot, and
 * checks what the search program prints for them. Each test has its own TestProgram_c and works
 * through files in its folder: rows and settings go in, the indexer runs, and a shell command
 * leaves its output in a file that is compared as text. The indexer has to succeed before a search
 * means anything, so its status is checked first. The last test instead compares the words of
 * indexes that were filled from different kinds of sources.
 */
#include "base/config_parser.h"
#include "base/utf8_text.h"
#include "indexer/test_program.h"
#include "text/charset_parser.h"

#include <gtest/gtest.h>

#include <regex>

TEST ( ExampleFile, IsSearchedByTheExampleProgram )
{
	const TestProgram_c tProgram;
	BuildExample ( tProgram, "indexer.conf" );
	// A skip inside a helper returns only from the helper, so the test has to ask and leave by
	// itself.
	if ( IsSkipped () )
		return;
	const struct
	{
		const char * sQuery;
		const char * sPrinted;
	} dCases[] = {
		{ "hunting mice", "2 found\n     8  Tawny owl\n     9  Barn owl\n" },
		{ "penguin", "0 found\n" },
		{ "owl (", "query: syntax error, unexpected $end near ''\n" },
	};
	for ( const auto & tCase : dCases )
	{
		// The exit status is not looked at, because one of the cases is a query that fails. Its
		// message arrives in the same file as results would. The query stands in single quotes and
		// so can't contain one.
		tProgram.Shell ( std::string ( VEX_BINARY_DIR "/search build/demo/birds '" ) + tCase.sQuery + "' >out 2>&1" );
		EXPECT_EQ ( tCase.sPrinted, tProgram.ReadText ( "out" ) ) << tCase.sQuery;
	}
}

/// A program with windows takes that of its user, who may write 0,5.
TEST ( ExampleFile, IsSearchedAlikeInEveryLocale )
{
#ifdef VEX_SANITIZED
	GTEST_SKIP () << "sanitizers want to be the first library";
#endif
	const TestProgram_c tProgram;
	BuildExample ( tProgram, "indexer.conf" );
	if ( IsSkipped () )
		return;
	// Compiles the locale into the folder of the test, so the system need not have it installed.
	// LOCPATH below points there.
	if ( tProgram.Shell ( "localedef -i de_DE -f UTF-8 ./de_DE.UTF-8 2>/dev/null" ) )
		GTEST_SKIP () << "no sources of locales";
	// Loaded ahead of the program, this sets the locale before main starts. It aborts if the
	// locale can't be had, as the test would otherwise pass in the plain one and prove nothing.
	ASSERT_TRUE ( tProgram.Compile ( "locale.so", "#include <locale.h>\n#include <stdlib.h>\n"
												  "__attribute__((constructor)) void Start(void)\n"
												  "{ if (!setlocale(LC_ALL, \"\")) abort(); }\n" ) );
	// A fraction in each place that parses one: the quorum, the selected expression, the filter
	// and the ranking formula. Where a comma is the decimal sign, the C functions would stop
	// reading 0.6 at its point and get 0.
	const std::string sSearch = "LOCPATH=$PWD LC_ALL=de_DE.UTF-8 LD_PRELOAD=$PWD/locale.so " VEX_BINARY_DIR
								"/search build/demo/birds '\"tawny hunts swan\"/0.6' select='wingspan*0.5' "
								"where='wingspan>0.5' rank='0.5+bm25' >out 2>&1";
	tProgram.Shell ( sSearch );
	// Half of a wingspan of 99, and printed with a point as well.
	EXPECT_EQ ( "1 found\n     8  49.5\n", tProgram.ReadText ( "out" ) );
}

TEST ( ExampleFile, IsSearchedWithLemmatizersFromAnyFolder )
{
	const TestProgram_c tProgram;
	BuildExample ( tProgram, "indexer.conf" );
	if ( IsSkipped () )
		return;
	// Makes the lemmatizer's dictionary in the folder of the test, from the word list kept with
	// the sources.
	ASSERT_EQ ( 0, tProgram.Shell ( VEX_BINARY_DIR "/make_pak en " VEX_SOURCE_DIR
												   "/src/text/morphology/testdata/lexicon-en.txt en.pak >log" ) );
	tProgram.Write ( "s.tsv", "7\tcats\n" );
	tProgram.Configure ( "tsvpipe_field = text", "morphology = lemmatize_en",
		"common {\nlemmatizer_base = " + tProgram.Folder () + "\n}" );
	ASSERT_EQ ( 0, tProgram.Run ( "--quiet --config x.conf i" ).m_iStatus );
	// The same folder is given to the indexer by its full path and to the search as a dot, which
	// works because the shell runs in it. The row has "cats", so "cat" finds it only if the
	// lemmatizer is loaded.
	tProgram.Shell ( VEX_BINARY_DIR "/search i cat lemmas=. >out 2>&1" );
	EXPECT_EQ ( "1 found\n     7\n", tProgram.ReadText ( "out" ) );
}

TEST ( ExampleFile, TellsThatAFileOfWordsHasChanged )
{
	const TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "7\tcats\n" );
	tProgram.Write ( "forms", "cats > felines\n" );
	// With a limit of 0 the wordforms are not embedded in the index, so the search has to read the
	// file itself and can notice that it is another one.
	tProgram.Configure ( "tsvpipe_field = text", "wordforms = forms\nembedded_limit = 0" );
	ASSERT_EQ ( 0, tProgram.Run ( "--quiet --config x.conf i" ).m_iStatus );
	// The order matters, as the second edit lasts. A new time alone with the same content brings
	// no warning, while an added rule does.
	for ( const std::string sEdit : { "touch -d '1 hour ago' forms", "echo 'a > b' >>forms" } )
	{
		tProgram.Shell ( sEdit + "; " VEX_BINARY_DIR "/search i cats >out 2>&1" );
		// Tells the edits apart by their first letter: touch is to pass in silence. The row is
		// found in both cases, so the warning does not stop a search.
		EXPECT_EQ ( ( sEdit[0] == 't' ? "" : "warning: 'forms' differs from the original\n" ) +
						std::string ( "1 found\n     7\n" ),
			tProgram.ReadText ( "out" ) );
	}
}

/// An index prints its settings as a configuration, where "$dump" waits for a name.
static void ExpectFiltersReadAgain ( const TestProgram_c & tProgram )
{
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "i", tProgram.Path ( "i" ).cstr () ) );
	// The header is printed to a file because the parser below reads its configuration from one.
	FILE * fp = fopen ( tProgram.Path ( "printed" ).cstr (), "w" );
	pIndex->DebugDumpHeader ( fp, tProgram.Path ( "i.vex" ).cstr (), true );
	fclose ( fp );
	// The single quotes keep the shell from taking $dump for a variable, and to sed a dollar sign
	// that does not end the pattern is an ordinary character.
	tProgram.Shell ( "sed -i 's/$dump/i/' printed" );
	CVexConfigParser tParser;
	ASSERT_TRUE ( tParser.Parse ( tProgram.Path ( "printed" ).cstr () ) );
	CVexFieldFilterSettings tStored;
	CVexFieldFilterSettings tRead;
	pIndex->GetFieldFilterSettings ( tStored );
	CVexString sError;
	vexConfFieldFilter ( *( *tParser.m_tConfig ( "index" ) ) ( "i" ), tRead, sError );
	// Asserted, not just expected, because the loop below uses the count of one list to index
	// both.
	ASSERT_EQ ( tStored.m_dRegexps.GetLength (), tRead.m_dRegexps.GetLength () );
	for ( int i = 0; i < tStored.m_dRegexps.GetLength (); i++ )
		EXPECT_EQ ( vexTrimSpaces ( tStored.m_dRegexps[i].cstr () ), tRead.m_dRegexps[i].cstr () );
}

/// What people type finds what others wrote, by the keys that the example file has for all languages.
TEST ( ExampleFile, FindsWordsOfManyLanguages )
{
	const TestProgram_c tProgram;
	BuildExample ( tProgram, "indexer.conf" );
	if ( IsSkipped () )
		return;
	// The place in this list, counted from 1, is the number of the document. A text put in the
	// middle shifts the numbers that the queries below expect. Several rows hold the same words
	// written in different ways: 20 to 24 have the invisible joiners as characters, as named
	// entities, and as decimal and hexadecimal ones.
	const char * dTexts[] = {
		"IŞIK Łódź đường Straße Cœur Århus Þórður Əli COL·LECCIÓ",
		"οδός Երևան м\u02BCята майский Їжак",
		"لَهُۥ ٱللَّهِ",
		"اللّٰه مدرسة عـــلى",
		"الله ٣٥ کتاب",
		"\u095Bरूरी বা\u09DCি", // letters in one piece, and with their dot behind them
		"ज\u093Cरूरी বা\u09A1\u09BCি",
		"അവന\u0D4D\u200D ශ\u0DCA\u200Dරී ರಾಜ\u0CCD\u200Cಕುಮಾರ",
		"צה״ל שָׁלוֹם",
		"人々。iPhoneサーバー",
		"人の鯖（サバ）",
		"ＰＣ ﬁrst oﬃce trans\u00ADport",
		"ม้า",
		"มา",
		"stra&szlig;e c&oelig;ur &AElig;on &thorn;or col&middot;lecció ד&quot;ר",
		"צה”ל ב\"הארץ\" col.lecció",
		"stra&#223;e c&#339;ur &#198;on &#0254;or &#601;li οδό&#962; عل&#1740; &#1705;تاب &#1649;سم مدرس&#1577;",
		"stra&#xDF;e c&#x152;ur &#XE6;on &#x0de;or &#x18F;li οδό&#x3c2; عل&#x6CC; &#x6a9;تاب &#x671;سم مدرس&#x629;",
		"οδό&sigmaf;",
		"సాఫ్ట్\u200Cవేర్ അവന്\u200D",
		"సాఫ్ట్&zwnj;వేర్ അവന്&zwj;",
		"సాఫ్ట్&#8204;వేర్ അവന്&#8205;",
		"సాఫ్ట్&#x200c;వేర్ അവന്&#x200d;",
		"సాఫ్ట్&#X0200C;వేర్ അവന്&#X0200D;",
		"می&zwnj;خواهم",
	};
	// An empty list is a claim too. "маискии" must not find "майский", as й stays a letter of its
	// own, and "人" and "iphone" of row 10 are parted by a full stop, so they are not in one
	// sentence. The query "มา" finds row 14 but not 13, where a tone mark makes it another word.
	const struct
	{
		const char * sQuery;
		const char * sIds;
	} dCases[] = {
		{ "ışık isik", "1" },
		{ "lodz duong strasse coeur arhus", "1" },
		{ "thordur eli", "1" },
		{ "col·lecció", "1 15 16" },
		{ "ΟΔΟΣ երեւան м'ята майский їжак", "2" },
		{ "маискии", "" },
		{ "له", "3" },
		{ "الله", "3 4 5" },
		{ "ٱللَّهِ", "3 4 5" },
		{ "مدرسه علي", "4 17 18" },
		{ "كتاب 35", "5" },
		{ "\u095Bरूरी বা\u09DCি", "6 7" },
		{ "ज\u093Cरूरी বা\u09A1\u09BCি", "6 7" },
		{ "അവ\u0D7B ශ\u0DCAරී ರಾಜ\u0CCDಕುಮಾರ", "8" },
		{ "שלום", "9" },
		{ "\"צה\\\"ל\"", "9 16" }, // as servers write what was typed
		{ "הארץ", "16" },
		{ "\"人々\"", "10" },
		{ "人 SENTENCE iphone", "" },
		{ "iphone SENTENCE \"サーバー\"", "10" },
		{ "\"サバ\"", "11" },
		{ "pc first office transport", "12" },
		{ "\"มา\"", "14" },
		{ "straße cœur æon þor col·lecció ד״ר", "15" },
		{ "οδός", "2 17 18 19" },
		{ "straße cœur æon þor əli οδός علی کتاب ٱسم مدرسة", "17 18" },
		{ "strasse coeur aeon thor eli ΟΔΟΣ علي كتاب اسم مدرسه", "17 18" },
		{ "సాఫ్ట్\u200Cవేర్ അവന്\u200D", "20 21 22 23 24" },
		{ "సాఫ్ట్వేర్ അവ\u0D7B", "20 21 22 23 24" },
		{ "సాఫ్ట్&zwnj;వేర్ അവന്&#x200D;", "20 21 22 23 24" },
		{ "خواهم", "25" },
	};
	std::string sRows;
	int iID = 0;
	for ( const char * sText : dTexts )
		sRows += std::to_string ( ++iID ) + '\t' + sText + '\n';
	tProgram.Write ( "s.tsv", sRows );
	// Index i takes over the keys of many_languages. It adds index_sp, which SENTENCE needs, and
	// html_strip, for the rows with entities.
	tProgram.Write ( "x.conf", tProgram.ReadText ( "examples/indexer.conf" ) +
								   "source s {\ntype = tsvpipe\ntsvpipe_command = cat s.tsv\ntsvpipe_field = text\n}\n"
								   "index i : many_languages {\ntype = plain\nsource = s\npath = i\ndocinfo = none\n"
								   "index_sp = 1\nhtml_strip = 1\n}\n" );
	CVexString sError;
	ASSERT_TRUE ( vexInitCharsetAliasTable ( sError ) ); // to look into the index
	// The whole answer is compared, so a mere warning about one of the many keys fails the test as
	// well.
	ASSERT_EQ ( "[0] ", tProgram.Index () );
	for ( const auto & tCase : dCases )
	{
		// Goes through a file because queries contain quotes and backslashes, which the shell
		// would change in a command line but leaves alone in what a quoted substitution returns.
		tProgram.Write ( "query", tCase.sQuery );
		// Drops the line with the count and lets xargs join the numbers with spaces, so that no
		// match leaves an empty line.
		tProgram.Shell ( VEX_BINARY_DIR "/search i \"$(cat query)\" order='id asc' 2>&1 | tail -n +2 | xargs >out" );
		EXPECT_EQ ( std::string ( tCase.sIds ) + "\n", tProgram.ReadText ( "out" ) ) << tCase.sQuery;
	}
	ExpectFiltersReadAgain ( tProgram );
}

/// Every kind of source that the example file shows delivers the same birds.
TEST ( ExampleFile, GivesTheSameWordsFromEverySource )
{
	if ( !getenv ( "PGHOST" ) )
		GTEST_SKIP () << "run through ./check, which starts a PostgreSQL server";
	// a database driver forgets some of its memory, and is unloaded before anybody could tell whose it was
	setenv ( "ASAN_OPTIONS", "detect_leaks=0", 1 );
	const TestProgram_c tProgram;
	// The process number keeps runs at the same time from using one database.
	const std::string sDatabase = "birds" + std::to_string ( getpid () );
	ASSERT_EQ ( 0, tProgram.Shell ( "cp -r " VEX_SOURCE_DIR "/examples . && mkdir -p build/demo && createdb " +
									sDatabase + " && psql -q " + sDatabase + " -f examples/birds.sql" ) );
	// All four have to be set, though PGHOST alone decides whether the test runs.
	const std::string sHost = getenv ( "PGHOST" ), sPort = getenv ( "PGPORT" ), sUser = getenv ( "PGUSER" ),
					  sPassword = getenv ( "PGPASSWORD" );
	std::string sConfig = tProgram.ReadText ( "examples/indexer.conf" );
	const struct
	{
		// A dot does not match a line end, so each pattern replaces the rest of its line, wherever
		// in the file the key occurs. The pattern for ODBC starts inside a line and keeps what
		// stands before it.
		const char * sPattern;
		std::string sAddress;
	} dAddresses[] = {
		{ "sql_host +=.*", "sql_host = " + sHost + "\nsql_port = " + sPort },
		{ "sql_user +=.*", "sql_user = " + sUser },
		{ "sql_pass +=.*", "sql_pass = " + sPassword },
		{ "sql_db +=.*", "sql_db = " + sDatabase },
		{ "Server=.*",
			"Server=" + sHost + ";Port=" + sPort + ";Database=" + sDatabase + ";Uid=" + sUser + ";Pwd=" + sPassword },
	};
	for ( const auto & tAddress : dAddresses )
		sConfig = std::regex_replace ( sConfig, std::regex ( tAddress.sPattern ), tAddress.sAddress );
	tProgram.Write ( "x.conf", sConfig );

	EXPECT_EQ ( "[0] ", tProgram.Index ( "--all" ) );
	std::string sWords;
	// The words of the first index, with how often each occurs, become the measure for the others.
	for ( const char * sIndex : { "birds", "birds_pgsql", "birds_odbc", "birds_csv", "birds_xml", "birds_changed" } )
	{
		EXPECT_TRUE (
			std::filesystem::exists ( tProgram.Path ( std::string ( "build/demo/" ) + sIndex + ".vex" ).cstr () ) );
		EXPECT_EQ ( "[0] ", tProgram.Index ( std::string ( "--buildstops words 1000 --buildfreqs " ) + sIndex ) );
		if ( sWords.empty () )
			sWords = tProgram.ReadText ( "words" );
		EXPECT_EQ ( sWords, tProgram.ReadText ( "words" ) ) << sIndex;
	}
	// Files that are all empty would be equal too, so one word that the birds surely have is
	// looked for.
	EXPECT_NE ( std::string::npos, sWords.find ( "swallow" ) );
	// the way of a night
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--merge birds_pgsql birds_changed" ) );

	// a bird that changes during the build is not hidden in the large index before the small one has it
	ASSERT_EQ ( 0, tProgram.Shell ( "psql -q " + sDatabase +
									" -c 'CREATE EXTENSION dblink' -c \"UPDATE birds SET changed = '2001-01-01'\"" ) );
	const std::string sSection = "source birds_changed : birds_pgsql\n{\n";
	ASSERT_NE ( std::string::npos, sConfig.find ( sSection ) );
	// Puts the query right behind the opening brace of the section, whose exact text was asserted
	// above. Through dblink it runs on a connection of its own and so takes effect at once: bird 8
	// becomes new in the middle of the build, while the update before had made all birds old.
	sConfig.insert ( sConfig.find ( sSection ) + sSection.size (),
		"sql_query_post = SELECT dblink_exec ( 'host=" + sHost + " port=" + sPort + " user=" + sUser + " password=" +
			sPassword + " dbname=" + sDatabase + "', 'UPDATE birds SET changed = now() WHERE id = 8' )\n" );
	tProgram.Write ( "x.conf", sConfig );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "birds_changed" ) );
	// The list of documents to hide has to be empty, since bird 8 changed too late to be in this
	// index.
	EXPECT_EQ ( "", tProgram.ReadText ( "build/demo/birds_changed.vxk" ) );
	tProgram.Shell ( "dropdb " + sDatabase );
}
