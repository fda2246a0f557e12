// The program as people and their scripts use it: options, messages, exit statuses, files.

#include "indexer/test_program.h"
#include "source/utf8_repair.h"

#include <csignal>
#include <gtest/gtest.h>
#include <unistd.h>
#include <vector>

namespace
{
/// The source reads what the command prints.
void SetCommand ( const TestProgram_c & tProgram, const std::string & sCommand )
{
	// The source has one field and no attributes. The command is a line for the shell, so it may
	// hold several commands and an exit status.
	tProgram.Write ( "x.conf", "source s {\ntype = tsvpipe\ntsvpipe_command = " + sCommand +
								   "\ntsvpipe_field = title\n}\nindex i {\nsource = s\npath = i\n}\n" );
}

std::string Common ( const std::string & sKey )
{
	return "common {\n" + sKey + "\n}\n";
}
} // namespace

TEST ( Program, RefusesWhatItDoesNotUnderstand )
{
	TestProgram_c tProgram;
	const std::string sMalformed = "ERROR: malformed or unknown option near '";
	// The refused options lack an argument, have one that is no fitting number, come without the
	// --merge they belong to, or are written in capitals.
	const struct
	{
		const char * m_sArgs;
		std::string m_sOut;
	} dCases[] = {
		{ "", "ERROR: nothing to do.\n" },
		{ "--merge x", sMalformed + "--merge'.\n" },
		{ "--buildstops f 0 i", sMalformed + "--buildstops'.\n" },
		{ "--merge-dst-range a 1 2", sMalformed + "--merge-dst-range'.\n" },
		{ "--merge a b --merge-dst-range a 1 x", sMalformed + "--merge-dst-range'.\n" },
		{ "--CONFIG x.conf i", sMalformed + "--CONFIG'.\n" },
		{ "-c missing.conf i", "FATAL: config file 'missing.conf' does not exist or is not readable\n" },
	};
	for ( const auto & tCase : dCases )
	{
		// With --quiet the output is the message alone, so it can be compared as a whole.
		ProgramRun_t tRun = tProgram.Run ( std::string ( "--quiet " ) + tCase.m_sArgs );
		EXPECT_EQ ( tCase.m_sOut, tRun.m_sOut ) << tCase.m_sArgs;
		EXPECT_EQ ( 1, tRun.m_iStatus ) << tCase.m_sArgs;
	}
	// Asking for help is no error, while a call with nothing to do ends with 1.
	EXPECT_EQ ( 0, tProgram.Run ( "--quiet -h" ).m_iStatus );
	EXPECT_NE ( std::string::npos, tProgram.Run ( "" ).m_sOut.find ( "\nUsage: indexer [OPTIONS]" ) );
}

TEST ( Program, TellsInItsStatusWhetherIndexesWereBuilt )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\thello\t1\n" );
	tProgram.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", "",
		"index bad { source = none\n path = bad\n }\nindex rt { type = rt\n path = rt\n }\nindex i2 : i { path = i2\n "
		"}" );
	// An index whose only source is unknown gives two messages, one for the source and one for the
	// index.
	const std::string sBad = "ERROR: index 'bad': source 'none' not found.\n"
							 "ERROR: index 'bad': no valid sources configured; skipping.\n";
	EXPECT_EQ ( "[0] ", tProgram.Index ( "i" ) );
	// An unknown name is only a warning as long as some other index is built. When nothing is
	// built, as in the next call, the status is 1.
	EXPECT_EQ ( "[0] WARNING: no such index 'x', skipping.\n", tProgram.Index ( "i x" ) );
	EXPECT_EQ ( "[1] WARNING: no such index 'x', skipping.\n", tProgram.Index ( "x" ) );
	EXPECT_EQ ( "[1] WARNING: no such index 'x*', skipping.\n", tProgram.Index ( "'x*'" ) );
	// The "?" stands for one character, so the second pattern finds i2 and the status is 0
	// although the first finds nothing.
	EXPECT_EQ ( "[0] WARNING: no such index 'x*', skipping.\n", tProgram.Index ( "'x*' 'i?'" ) );
	// An index that was asked for by name and fails makes the status 1, even though i is built.
	// With --all, further down, the same failure leaves it at 0.
	EXPECT_EQ ( "[1] " + sBad, tProgram.Index ( "i bad" ) );
	EXPECT_EQ ( "[1] skipping non-plain index 'rt'...\n", tProgram.Index ( "i rt" ) );
	EXPECT_EQ ( "[0] " + sBad, tProgram.Index ( "--all" ) );
	// The file is removed so that its return proves that the pattern reached i2 as well as i.
	std::filesystem::remove ( tProgram.Path ( "i2.vex" ).cstr () );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "'i%'" ) );
	EXPECT_FALSE ( tProgram.ReadText ( "i2.vex" ).empty () );
}

TEST ( Program, KeepsTheOldIndexWhenACommandBreaksOff )
{
	TestProgram_c tProgram;
	SetCommand ( tProgram, "cat s.tsv" );
	tProgram.Write ( "s.tsv", "1\told\n2\told\n" );
	tProgram.Index ();
	tProgram.Shell ( "mkdir old && cp i.* old" );
	// The command prints the same complete rows as before and then fails, so nothing but its exit
	// status tells that something went wrong.
	SetCommand ( tProgram, "cat s.tsv; exit 2" );
	// The three ways of building: in place, beside the old index, and with the old attributes read
	// back.
	for ( const char * sArgs : { "i", "--rotate i", "--keep-attrs i" } )
	{
		const std::string sOut = tProgram.Index ( sArgs );
		EXPECT_TRUE ( sOut.starts_with ( "[1] " ) ) << sArgs;
		EXPECT_TRUE (
			sOut.ends_with ( "ERROR: index 'i': source 's': command exited with status 2 before it was done.\n" ) )
			<< sOut;
		// The pattern i.* also takes in new and temporary files, so diff reports leftovers as well
		// as changes. After a difference the folder "now" stays, and then the later passes fail
		// too, at mkdir.
		EXPECT_EQ ( 0, tProgram.Shell ( "mkdir now && cp i.* now && diff -r old now && rm -r now" ) ) << sArgs;
	}
}

TEST ( Program, StoresJsonAttributes )
{
	TestProgram_c tProgram;
	const std::string sError =
		"document 1, attribute j: JSON error: syntax error, unexpected '}', expecting TOK_IDENT or "
		"TOK_STRING near '}'";
	// A value that does not parse is by default a warning and stored as if there were none, with
	// the same bytes as null. With fail_index it ends the build, but null is valid JSON and
	// passes.
	const struct
	{
		std::string m_sJson;
		std::string m_sCommon;
		std::string m_sOut;
		std::string m_sTexts; ///< i.vxs
	} dCases[] = {
		{ "{\"a\":1}", "", "[0] ", "000d0800004001016101000000 0000" },
		{ "{\"a\":1,}", "", "[0] WARNING: " + sError + "\n", "00" },
		{ "{\"a\":1,}", Common ( "on_json_attr_error = fail_index" ), "[1] ERROR: index 'i': " + sError + ".\n", "" },
		{ " null", Common ( "on_json_attr_error = fail_index" ), "[0] ", "00" },
		{ "{\"glass\":\"x\"}", "", "[0] ", "000f010000000405676c6173730178 0000" },
		{ "{\"a\":\"12\",\"b\":\"12 Main St\"}", Common ( "json_autoconv_numbers = 1" ), "[0] ",
			"001b08800042010161 0c000000 0401620a3132204d61696e205374 0000" },
		{ "{\"AbC\":1}", Common ( "json_autoconv_keynames = lowercase" ), "[0] ",
			"000f06000000010361626301000000 0000" },
	};
	for ( const auto & tCase : dCases )
	{
		tProgram.Write ( "s.tsv", "1\thello world\t" + tCase.m_sJson + "\n" );
		tProgram.Configure ( "tsvpipe_field = title\ntsvpipe_attr_json = j", "", tCase.m_sCommon );
		EXPECT_EQ ( tCase.m_sOut, tProgram.Index () ) << tCase.m_sJson;
		std::string sTexts = tCase.m_sTexts;
		// The spaces in the expected bytes are there for the reader only.
		std::erase ( sTexts, ' ' );
		// The text is empty where the build fails, and then there is no new file to compare.
		if ( !sTexts.empty () )
			EXPECT_EQ ( sTexts, tProgram.Hex ( "i.vxs" ) ) << tCase.m_sJson;
	}
}

/// Messages show the beginning of a long text. Programs that read UTF-8 stop at half of a character.
TEST ( Program, EndsItsMessagesWithWholeCharacters )
{
	const TestProgram_c tProgram;
	// Each case puts the long text into another column: the number, the end of the id, the whole
	// id, and the JSON value.
	const struct
	{
		const char * m_sBegin; ///< of a row and of its end
		const char * m_sEnd;
		const char * m_sMessage;
	} dCases[] = {
		{ "1\t", "\t{}", "are no numbers that fit" },
		{ "1", "\t5\t{}", "column 'id': 1 value(s)" },
		{ "", "\t5\t{}", "invalid doc_id found" },
		{ "1\t5\t{\"a\":", "}", "JSON error" },
	};
	// This letter takes two bytes in UTF-8, so the text has 120, enough to be shortened in a
	// message.
	std::string sLetters;
	for ( int i = 0; i < 60; i++ )
		sLetters += "\u0436";
	// The "x" moves all letters by one byte. A cut after a fixed number of bytes that falls
	// between two letters in one pass splits a letter in the other.
	for ( const char * sBefore : { "", "x" } )
	{
		const std::string sText = sBefore + sLetters;
		tProgram.Configure ( "tsvpipe_attr_uint = n\ntsvpipe_attr_json = j\ntsvpipe_field = title" );
		for ( const auto & tCase : dCases )
		{
			tProgram.Write ( "s.tsv", tCase.m_sBegin + sText + tCase.m_sEnd + "\ttitle\n" );
			const std::string sOut = tProgram.Index ();
			// Without this check some other message, with no long text in it, could pass the test
			// for UTF-8.
			EXPECT_NE ( std::string::npos, sOut.find ( tCase.m_sMessage ) ) << sOut;
			EXPECT_TRUE ( vexIsUTF8 ( sOut ) ) << sOut;
		}
		// Messages about settings shorten their text too. The next pass begins with Configure
		// again, which takes this broken table away.
		tProgram.Configure ( "tsvpipe_field = title", "charset_table = a..z, b" + sText );
		const std::string sOut = tProgram.Index ();
		EXPECT_NE ( std::string::npos, sOut.find ( "syntax error near" ) ) << sOut;
		EXPECT_TRUE ( vexIsUTF8 ( sOut ) ) << sOut;
	}
}

TEST ( Program, ListsFrequentWords )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\tthe quick brown fox jumps over the lazy dog the fox\n" );
	tProgram.Configure ( "tsvpipe_field = title" );
	// The number is the most words to list, and --buildfreqs adds the count after each word.
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--buildstops out 100 --buildfreqs i" ) );
	EXPECT_EQ ( "the 3\nfox 2\njumps 1\nover 1\ndog 1\nbrown 1\nlazy 1\nquick 1\n", tProgram.ReadText ( "out" ) );

	// words of equal frequency have an order too: lists are compared from night to night
	std::string sRow = "1\t";
	// Makes w00 to w39, each once: for 23 the digits are 23/10 and 23%10, so "w23". All forty have
	// the same frequency, and only the order among equals is left to see.
	for ( int i = 0; i < 40; i++ )
		sRow += std::string ( "w" ) + char ( '0' + i / 10 ) + char ( '0' + i % 10 ) + " ";
	tProgram.Write ( "s.tsv", sRow + "\n" );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--buildstops out 40 i" ) );
	std::string sWords = tProgram.ReadText ( "out" );
	// Turns the lines into one, to compare them with a text on one line.
	std::replace ( sWords.begin (), sWords.end (), '\n', ' ' );
	EXPECT_EQ (
		"w16 w22 w37 w03 w05 w29 w31 w24 w08 w10 w09 w25 w11 w28 w04 w30 w36 w02 w17 w23 w18 w34 w00 w39 w15 w21 "
		"w27 w13 w06 w32 w07 w33 w26 w12 w14 w38 w20 w35 w19 w01 ",
		sWords );

	EXPECT_EQ ( "[1] ERROR: index 'i': failed to write 'none/out': No such file or directory\n",
		tProgram.Index ( "--buildstops none/out 5 i" ) );
	// a list in use is not replaced by nothing
	SetCommand ( tProgram, "exit 3" );
	// The build fails because the command prints nothing and exits with 3.
	EXPECT_EQ ( "[1] ", tProgram.Index ( "--buildstops out 5 i" ).substr ( 0, 4 ) );
	// The list of before is still there: 40 lines of 4 bytes, a "w", two digits and the end of the
	// line.
	EXPECT_EQ ( 40u * 4, tProgram.ReadText ( "out" ).size () );
}

TEST ( Program, KeepsAttributesIndexByIndex )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\thello\t5\n" );
	// Both indexes read the same source, but only i keeps its attributes inline.
	tProgram.Configure (
		"tsvpipe_field = title\ntsvpipe_attr_uint = gid", "docinfo = inline", "index b { source = s\n path = b\n }" );
	tProgram.Index ( "i b" );
	tProgram.Write ( "s.tsv", "1\thello\t9\n" );
	// The setting that i cannot follow must not be switched off for b, which comes after it in the
	// same run.
	EXPECT_NE (
		std::string::npos, tProgram.Index ( "--rotate --nohup --keep-attrs i b" )
							   .find ( "WARNING: index 'i': docinfo=inline: --keep-attrs has no effect, ignoring\n" ) );
	// The first 12 bytes of the row are the id in 8 and gid in 4, least byte first. So gid is 5,
	// from the old index, and not 9. With --nohup the new files still carry the .tmp name.
	EXPECT_EQ ( "010000000000000005000000", tProgram.Hex ( "b.tmp.vxa" ).substr ( 0, 24 ) );
}

TEST ( Program, KeepsNoLengthsOfOldTexts )
{
	TestProgram_c tProgram;
	tProgram.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", "index_field_lengths = 1" );
	tProgram.Write ( "s.tsv", "1\tone two three\t5\n" );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	tProgram.Write ( "s.tsv", "1\tone\t6\n" );
	// The text shrinks from three words to one and gid changes from 5 to 6.
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--keep-attrs i" ) );
	const std::string sRows = tProgram.ReadText ( "i.vxa" );
	// The id takes 8 bytes, gid 4 and the length of the title 4. The old gid of 5 is kept, but the
	// length is 1, of the new text. The size is given because the expected text holds zero bytes.
	EXPECT_EQ ( std::string ( "\1\0\0\0\0\0\0\0\5\0\0\0\1\0\0\0", 16 ), sRows.substr ( 0, 16 ) );
}

TEST ( Program, TellsTheServerOfNewIndexes )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\thello\t1\n" );
	tProgram.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", "", "lookupd {\npid_file = p\n}" );
	// A shell plays the server. It sets the trap before it writes its PID, so a HUP sent by anyone
	// who has read the file cannot kill it. The sleeps are short because a shell runs its trap
	// only after the current command has ended.
	const std::string sServer = "trap 'echo got >>signals' HUP; echo $$ >p; while :; do sleep 0.05; done";
	pid_t iServer = fork ();
	if ( !iServer )
	{
		// The shell writes its files "p" and "signals" to the current folder, which has to be that
		// of the program.
		if ( chdir ( tProgram.Folder ().c_str () ) )
			_exit ( 1 );
		execl ( "/bin/sh", "sh", "-c", sServer.c_str (), nullptr );
		// If exec fails, the child must end here, or it would go on with the test as a second
		// process.
		_exit ( 1 );
	}
	// Before the file has a PID, the program would find no server to signal.
	while ( tProgram.ReadText ( "p" ).empty () )
		usleep ( 10000 );

	EXPECT_EQ ( "[0] ", tProgram.Index ( "--rotate i" ) );
	EXPECT_FALSE ( tProgram.ReadText ( "i.new.vex" ).empty () );
	// For a server that gets the signal the files are renamed from .tmp to .new, and no temporary
	// ones may stay.
	for ( const auto & tEntry : std::filesystem::directory_iterator ( tProgram.Folder () ) )
		EXPECT_EQ ( std::string::npos, tEntry.path ().string ().find ( ".tmp." ) ) << tEntry.path ();
	// The signal is handled some time after the program has ended, so the test waits for its
	// trace.
	while ( tProgram.ReadText ( "signals" ).empty () )
		usleep ( 10000 );
	kill ( iServer, SIGKILL );
	// A killed child keeps its PID until it is waited for. Without this the program would still
	// find the process, and the warning below would not come.
	waitpid ( iServer, nullptr, 0 );
	// One line means one signal for the rotation.
	EXPECT_EQ ( "got\n", tProgram.ReadText ( "signals" ) );

	// The file "p" still names the dead process. Status 2 tells that the index was built but
	// nobody took it over.
	EXPECT_EQ (
		"[2] WARNING: no process found by PID " + std::to_string ( iServer ) + ".\nWARNING: indices NOT rotated.\n",
		tProgram.Index ( "--rotate i" ) );
	// With --nohup no signal is sent, so the dead process does not matter.
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--rotate --nohup i" ) );
}

TEST ( Program, ReportsItsCrash )
{
	TestProgram_c tProgram;
	// The parent of the command's shell is the program itself. The sleep keeps the command from
	// ending before the signal has done its work.
	SetCommand ( tProgram, "kill -SEGV $PPID; sleep 1" );
	ProgramRun_t tRun = tProgram.Run ( "--quiet -c x.conf i" );
	EXPECT_EQ ( 2, tRun.m_iStatus );
	// The report goes to the error stream. It names document 0 with no hits, since no row had been
	// read.
	for ( const char * sLine : { "*** Oops, indexer crashed!", "Current document: docid=0, hits=0\n",
			  "Trying system backtrace:\n", "-------------- backtrace ends here ---------------\n" } )
		EXPECT_NE ( std::string::npos, tRun.m_sErr.find ( sLine ) ) << sLine;
}

TEST ( Program, ReportsErrorsBeforeItIsKilled )
{
	TestProgram_c tProgram;
	// KILL cannot be caught, so output still waiting in a buffer would be lost.
	SetCommand ( tProgram, "kill -KILL $PPID; sleep 1" );
	tProgram.Write ( "x.conf", tProgram.ReadText ( "x.conf" ) + "index bad {\npath = bad\n}\n" );
	// The order matters: the message about "bad" must be out before the command of i kills the
	// program.
	const ProgramRun_t tRun = tProgram.Run ( "--quiet --config x.conf bad i" );
	// A process ended by a signal is reported as 128 plus its number, here 128+9.
	EXPECT_EQ ( 128 + SIGKILL, tRun.m_iStatus );
	EXPECT_EQ ( "ERROR: index 'bad': no valid sources configured; skipping.\n", tRun.m_sOut );
}

TEST ( Program, SaysWhatIsWrongWithASource )
{
	TestProgram_c tProgram;
	// The keys a database source must have; the cases add one more key to them. All fail while the
	// source is configured, so no database is needed.
	const std::string sSql = "type = pgsql\nsql_host = h\nsql_user = u\nsql_pass = p\nsql_db = d\nsql_query = q\n";
	const std::string sPrefix = "ERROR: source 's': ";
	// After "got" comes the rest of the setting from where reading stopped: "uint a form field" is
	// read up to "a" and leaves "form field". An empty query between two semicolons is refused
	// too. Names that differ only in case, as gid and GID, count as one. The unpack_zlib case
	// expects a program built without zlib.
	const struct
	{
		std::string m_sKeys;
		std::string m_sError;
	} dCases[] = {
		{ "type = mysql", sPrefix + "unknown type 'mysql'; skipping.\n" },
		{ "type = pgsql", "ERROR: key 'sql_host' not found in source 's'\n" },
		{ sSql + "sql_attr_uint = gid\nsql_attr_bigint = GID", "ERROR: duplicate attribute name: gid\n" },
		{ "type = csvpipe\ncsvpipe_command = true\ncsvpipe_attr_uint = a\ncsvpipe_attr_float = a",
			"ERROR: csvpipe: attribute a declared multiple times\n" },
		{ "type = xmlpipe2\nxmlpipe_command = true\nxmlpipe_attr_uint = a\nxmlpipe_attr_float = a",
			"ERROR: xmlpipe: attribute a declared multiple times\n" },
		{ sSql + "unpack_zlib = x", sPrefix + "unpack is not supported, rebuild with zlib\n" },
		{ sSql + "sql_attr_multi = uint", sPrefix + "unexpected end of line in sql_attr_multi.\n" },
		{ sSql + "sql_attr_multi = float a from field",
			sPrefix + "expected attr type ('uint' or 'timestamp' or 'bigint') in sql_attr_multi, got 'float a from "
					  "field'.\n" },
		{ sSql + "sql_attr_multi = uint a from ranged-query; SELECT 1",
			sPrefix + "unexpected end of line in sql_attr_multi.\n" },
		{ sSql + "sql_attr_multi = uint a from query SELECT 1",
			sPrefix + "expected ';' in sql_attr_multi, got 'SELECT 1'.\n" },
		{ sSql + "sql_joined_field = f from table; SELECT 1",
			sPrefix + "expected 'query' in sql_joined_field, got 'table; SELECT 1'.\n" },
		{ sSql + "sql_attr_multi = uint,a from field",
			sPrefix + "expected token in sql_attr_multi, got ',a from field'.\n" },
		{ sSql + "sql_attr_multi = uint , from field",
			sPrefix + "expected attr name in sql_attr_multi, got ', from field'.\n" },
		{ sSql + "sql_attr_multi = uint a form field",
			sPrefix + "expected 'from' keyword in sql_attr_multi, got 'form field'.\n" },
		{ sSql + "sql_attr_multi = uint a from fields",
			sPrefix + "expected value source type ('field', or 'query', or 'ranged-query', or 'ranged-main-query') in "
					  "sql_attr_multi, got 'fields'.\n" },
		{ sSql + "sql_attr_multi = uint a from query;;", sPrefix + "expected query in sql_attr_multi, got ';'.\n" },
		{ sSql + "sql_attr_multi = uint a from ranged-query; q;;",
			sPrefix + "expected range query in sql_attr_multi, got ';'.\n" },
		{ sSql + "sql_joined_field = ,f", sPrefix + "expected field name in sql_joined_field, got ',f'.\n" },
		{ sSql + "sql_joined_field = f,from query",
			sPrefix + "expected space in sql_joined_field, got ',from query'.\n" },
		{ sSql + "sql_joined_field = f form query",
			sPrefix + "expected 'from' in sql_joined_field, got 'form query'.\n" },
		{ sSql + "sql_joined_field = f from query SELECT 1",
			sPrefix + "expected ';' in sql_joined_field, got 'SELECT 1'.\n" },
		{ sSql + "sql_joined_field = f from query;;", sPrefix + "expected query in sql_joined_field, got ';'.\n" },
		{ sSql + "sql_joined_field = f from ranged-query; q;;",
			sPrefix + "expected range query in sql_joined_field, got ';'.\n" },
		{ sSql + "sql_joined_field =", sPrefix + "sql_joined_field must not be empty.\n" },
	};
	for ( const auto & tCase : dCases )
	{
		tProgram.Write ( "x.conf", "source s {\n" + tCase.m_sKeys + "\n}\nindex i {\nsource = s\npath = i\n}\n" );
		// The error of the source is followed by the same line about the index, and nothing is
		// built.
		EXPECT_EQ (
			"[1] " + tCase.m_sError + "ERROR: index 'i': failed to configure some of the sources, will not index.\n",
			tProgram.Index () );
	}
}

TEST ( Program, LearnsTheStatusOfCommandsWhateverItsCallerIgnores )
{
	TestProgram_c tProgram;
	// The attribute is there so that no warning about an index without attributes disturbs the
	// comparison of the output.
	tProgram.Write ( "x.conf", "source s {\ntype = xmlpipe2\nxmlpipe_command = true\nxmlpipe_field = f\n"
							   "xmlpipe_attr_uint = u\n}\nindex i {\nsource = s\npath = i\n}\n" );
	// An ignored CHLD passes on to the started program. The system then discards the status of
	// ended children, and waiting for the command would fail unless the program sets the signal
	// back.
	const ProgramRun_t tRun = tProgram.Run ( "--quiet --config x.conf i", "env --ignore-signal=CHLD" );
	EXPECT_EQ ( "", tRun.m_sOut );
	EXPECT_EQ ( 0, tRun.m_iStatus );
}

TEST ( Program, CommandsEndWithTheirReaderWhateverItsCallerIgnores )
{
	TestProgram_c tProgram;
	// The command prints rows such as "1,a". head leaves after two of them while seq still has far
	// more to write than a pipe holds, so seq is ended by PIPE, and pipefail makes its status that
	// of the command.
	tProgram.Write ( "x.conf", "source s {\ntype = csvpipe\ncsvpipe_field = f\n"
							   "csvpipe_command = bash -o pipefail -c 'seq -f %g,a 100000 | head -n 2'\n"
							   "}\nindex i {\nsource = s\npath = i\ndocinfo = none\n}\n" );
	// An ignored PIPE would be inherited down to seq, which would then report a failed write and
	// exit with another status.
	for ( const char * sBefore : { "", "env --ignore-signal=PIPE" } )
	{
		const ProgramRun_t tRun = tProgram.Run ( "--quiet --config x.conf i", sBefore );
		// The status is 128+13. It is a warning only: the index is built and the program ends with
		// 0.
		EXPECT_EQ ( "WARNING: source 's': command exited with status 141\n", tRun.m_sOut ) << sBefore;
		EXPECT_EQ ( 0, tRun.m_iStatus ) << sBefore;
	}
}

TEST ( Program, TakesUpTo256Fields )
{
	TestProgram_c tProgram;
	// The greatest number of fields that is allowed, and one more.
	for ( int iFields : { 256, 257 } )
	{
		std::string sRow = "1";
		std::string sDocument = "<vexlor:docset><vexlor:document id=\"1\">";
		for ( int i = 0; i < iFields; i++ )
		{
			sRow += "\tx";
			sDocument += "<f" + std::to_string ( i ) + ">x</f" + std::to_string ( i ) + ">";
		}
		tProgram.Write ( "s.tsvpipe", sRow + "\n" );
		// The row is changed in place, so the file with tabs has to be written before this.
		std::replace ( sRow.begin (), sRow.end (), '\t', ',' );
		tProgram.Write ( "s.csvpipe", sRow + "\n" );
		tProgram.Write ( "s.xmlpipe", sDocument + "</vexlor:document></vexlor:docset>" );
		for ( const std::string sType : { "tsvpipe", "csvpipe", "xmlpipe" } )
		{
			// The type is called xmlpipe2, but its keys begin with xmlpipe, as the name of its
			// data file does.
			std::string sSource = "type = " + sType + ( sType == "xmlpipe" ? "2\n" : "\n" );
			sSource += sType + "_command = cat s." + sType + "\n";
			for ( int i = 0; i < iFields; i++ )
				sSource += sType + "_field = f" + std::to_string ( i ) + "\n";
			// The lengths of the fields are stored as attributes, so the index has some and prints
			// no warning.
			tProgram.Write ( "x.conf",
				"source s {\n" + sSource + "}\nindex i {\nsource = s\npath = i\nindex_field_lengths = 1\n}\n" );
			EXPECT_EQ ( iFields == 256 ? "[0] " : "[1] ERROR: index 'i': too many fields (fields=257, max=256).\n",
				tProgram.Index () )
				<< sType;
		}
	}
}

TEST ( Program, SaysWhyATokenFilterDoesNotLoad )
{
	TestProgram_c tProgram;
	const std::string sPrefix =
		"[1] FATAL: index 'i': INTERNAL ERROR: plugin lib.so:t loaded ok but lookup fails, error: ";
	// The cases fail one step later each time by the settings: with no folder the library is not
	// used at all, with version 8 it is refused for its age, and with 9 it is accepted but lacks
	// the function.
	const struct
	{
		const char * m_sPluginDir;
		const char * m_sVersion;
		const char * m_sError;
	} dCases[] = {
		{ "", "9", "plugin support disabled (requires a valid plugin_dir)\n" },
		{ ".", "9", "symbol t_push_token() not found in lib.so\n" },
		{ ".", "8", "library 'lib.so' was compiled using an older version of vexlorudf; it needs to be recompiled\n" },
	};
	for ( const auto & tCase : dCases )
	{
		// The version is part of the code, so each case compiles the library again.
		ASSERT_TRUE (
			tProgram.Compile ( "lib.so", std::string ( "int lib_ver () { return " ) + tCase.m_sVersion + "; }" ) );
		tProgram.Configure ( "tsvpipe_field = title", "index_token_filter = lib.so:t",
			Common ( std::string ( "plugin_dir = " ) + tCase.m_sPluginDir ) );
		EXPECT_EQ ( sPrefix + tCase.m_sError, tProgram.Index () );
	}
}

TEST ( Program, BuildsWithATokenFilterThatNeedsFields )
{
	const std::string sFields = "tsvpipe_field = title\ntsvpipe_attr_uint = gid";
	TestProgram_c tProgram;
	// Stopwords and word forms are read in the same build. A filter started for them without any
	// fields would be refused by its own t_init.
	tProgram.Write ( "words.txt", "the\n" );
	tProgram.Write ( "forms.txt", "went > go\n" );
	tProgram.Write ( "s.tsv", "1\tthe fox went\t1\n" );
	// The filter returns each token as it came. t_init fails when there are no fields or when
	// options are given, and t_push_token writes to the memory from t_init, so a call without that
	// start would crash.
	ASSERT_TRUE ( tProgram.Compile ( "lib.so", R"(
		#include <stdlib.h>
		#include <string.h>
		int lib_ver ( void ) { return 9; }
		int t_init ( void ** user, int fields, const char ** names, const char * options, char * error )
		{
			strcpy ( error, "no good fields" );
			if ( !fields || *options ) return 1;
			*user = calloc ( 1, 1 );
			return 0;
		}
		char * t_push_token ( void * user, char * token, int * extra, int * delta ) { *(char *)user = 1; return token; }
		void t_deinit ( void * user ) { free ( user ); }
	)" ) );
	const std::string sFiles = "stopwords = words.txt\nwordforms = forms.txt\n";
	tProgram.Configure ( sFields, sFiles + "index_token_filter = lib.so:t", Common ( "plugin_dir = ." ) );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	// Kept in memory, because the next build writes to the same files.
	const std::string sDictionary = tProgram.ReadText ( "i.vxi" );
	tProgram.Configure ( sFields, sFiles );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	// A filter that changes no token must give the same dictionary as no filter.
	EXPECT_EQ ( tProgram.ReadText ( "i.vxi" ), sDictionary );
	// The part after the second colon is passed as options, which t_init refuses. The text it
	// wrote to its error buffer becomes the message of the program.
	tProgram.Configure ( sFields, sFiles + "index_token_filter = lib.so:t:x", Common ( "plugin_dir = ." ) );
	EXPECT_EQ ( "[1] ERROR: index 'i': no good fields.\n", tProgram.Index () );
}
