#include "source/svpipe_source.h"

#include "base/test_folder.h"
#include "source/test_read_source.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
std::string ReadCommand ( const std::string & sKeys, const std::string & sCommand )
{
	CVexConfigParser tParser;
	// The keys alone choose the reader: any mention of "csvpipe" means CSV, everything else TSV.
	const bool bCSV = sKeys.find ( "csvpipe" ) != std::string::npos;
	const CVexConfigSection & hSource =
		*ParseSection ( tParser, ( bCSV ? "type = csvpipe\n" : "type = tsvpipe\n" ) + sKeys );
	FILE * pPipe = popen ( sCommand.c_str (), "r" );
	std::unique_ptr<CVexSource> pSource (
		( bCSV ? vexCreateSourceCSVpipe : vexCreateSourceTSVpipe ) ( hSource, pPipe, "s" ) );
	return pSource ? SourceReader_c ().Read ( *pSource ) : "not created";
}

std::string ReadRows ( const std::string & sKeys, const std::string & sRows )
{
	TestFolder_c tFolder;
	tFolder.Write ( "rows", sRows );
	return ReadCommand ( sKeys, "cat " + tFolder.Folder () + "/rows" );
}
} // namespace

TEST ( SvpipeSource, ColumnsFollowTheDeclarations )
{
	const char sKeys[] = "tsvpipe_field = title\ntsvpipe_attr_uint = Gid:4\ntsvpipe_attr_multi_64 = wide\n"
						 "tsvpipe_field = body\ntsvpipe_field_string = Author\ntsvpipe_attr_float = price\n"
						 "tsvpipe_attr_multi = tags\ntsvpipe_attr_json = j\n";
	// Columns follow the section, but attributes print in the order of the schema: price, the
	// sixth text, comes second. Gid:4 keeps four bits, so 21 is stored as 5. Author feeds both
	// field 2 and an attribute. The byte order mark and the blank lines between the rows leave no
	// trace.
	EXPECT_EQ ( "1 hello@0.1 world@0.2$ x@1.1$ bob@2.1$ gid=5 price=1.500000 tags=1,3,3,2 wide=-7,9 j='{\"a\":1}' "
				"author='Bob'\n"
				"2 gid=0 price=0.000000 tags= wide= j='' author=''\n",
		ReadRows ( sKeys, "\xEF\xBB\xBF"
						  "1\tHello world\t21\t-7;9\tx\tBob\t1.5\t1, 3;3 x2\t{\"a\":1}\n\r\n\n2\t\t\t\t\t\t\t\t\n" ) );
}

TEST ( SvpipeSource, BrokenRowsFailTheSource )
{
	// The line is the number of rows handed out before the bad one, and docid is the last good id.
	// A blank with a line end is a row with one column and fails, while blanks without one are
	// just the end of the data.
	const struct
	{
		const char * m_sRows;
		const char * m_sResult;
	} dCases[] = {
		{ "", "error: source 's': no rows\n" },
		{ "1\ta\n2\tb\tc\n",
			"1 a@0.1$\nerror: source 's': too many columns found (found=3, declared=2, line=1, docid=1)\n" },
		{ "1\ta\n2\n", "1 a@0.1$\nerror: source 's': not all columns found (found=1, total=2, line=1, docid=1)\n" },
		{ "1\ta\n\tb\n", "1 a@0.1$\nerror: source 's': no doc_id found (line=1)\n" },
		{ "0\ta\n", "error: source 's': invalid doc_id found: '0' (line=0)\n" },
		{ "1\ta\n2\tb", "1 a@0.1$\nerror: source 's': the last row has no line end (line=1, docid=1)\n" },
		{ "1\ta\n2", "1 a@0.1$\nerror: source 's': not all columns found (found=0, total=2, line=1, docid=1)\n" },
		{ "1\ta\n \n", "1 a@0.1$\nerror: source 's': not all columns found (found=1, total=2, line=1, docid=1)\n" },
		{ "1\ta\n  ", "1 a@0.1$\n" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_sResult, ReadRows ( "tsvpipe_field = title", tCase.m_sRows ) ) << tCase.m_sRows;
}

TEST ( SvpipeSource, CommandsThatBreakOff )
{
	// whole rows look like all of them, and of a cut one the command is to blame
	const std::string sBroken = "1 a@0.1$\nerror: source 's': command ";
	// The half row of the second command is blamed on its exit status, since EndOfData() asks for
	// the status before it judges the row. In the pipefail case, yes dies of SIGPIPE and bash
	// exits with 141, which is 128 + 13; the last command is killed by the signal itself.
	// FinishCommand() accepts both forms.
	const struct
	{
		std::string m_sCommand;
		std::string m_sResult;
	} dCases[] = {
		{ "echo '1,a'; exit 2", sBroken + "exited with status 2 before it was done\n" },
		{ "echo '1,a'; printf '2,\"b'; exit 1", sBroken + "exited with status 1 before it was done\n" },
		{ "echo '1,a'; kill $$", sBroken + "was killed by signal 15 before it was done\n" },
		{ "exit 1", "error: source 's': command exited with status 1 without output\n" },
		// not broken off: the reader has seen enough
		{ "bash -o pipefail -c \"yes '1,a' | head -n 2\"", "1 a@0.1$\n1 a@0.1$\n" },
		{ "echo '1,a'; kill -PIPE $$", "1 a@0.1$\n" },
	};
	for ( auto tCase : dCases )
	{
		EXPECT_EQ ( tCase.m_sResult, ReadCommand ( "csvpipe_field = title", tCase.m_sCommand ) ) << tCase.m_sCommand;
		// The loop copies each case, so the commas can be replaced for the TSV run without
		// changing the table. CSV has to be read first.
		std::replace ( tCase.m_sCommand.begin (), tCase.m_sCommand.end (), ',', '\t' );
		EXPECT_EQ ( tCase.m_sResult, ReadCommand ( "tsvpipe_field = title", tCase.m_sCommand ) ) << tCase.m_sCommand;
	}
}

TEST ( SvpipeSource, RowsBehindAZeroByteAreRead )
{
	// The length of 8 is needed because a plain C string would end at the zero byte. The literal
	// is split because "\02" would be read as one octal escape.
	EXPECT_EQ ( "1 a@0.1$\n2 b@0.1$\n", ReadRows ( "tsvpipe_field = title", std::string ( "1\ta\0"
																						  "2\tb\n",
																				8 ) ) );
}

TEST ( SvpipeSource, TellsOfTextsThatAreNoUTF8 )
{
	// behind a buffer of plain letters
	std::string sRows;
	// These rows take 322893 bytes, more than the 262144 of the first buffer, so the odd texts
	// below arrive with a later read.
	for ( int i = 1; i <= 3000; i++ )
		sRows += std::to_string ( i ) + "\t" + std::string ( 100, 'x' ) + "\tx\n";
	const struct
	{
		const char * m_sText;
		bool m_bWarns;
	} dCases[] = { { "m\xFCller", true }, { "abcdefg\xFC", true }, { "\xFC", true }, { "caf\xE9", true },
		{ "\x80 5", true },
		{ "\xC4rzte \xDC"
		  "ber",
			true },
		{ "plain", false }, { "müller", false }, { "äöü€ё𐐨", false }, { "a äöü€ё𐐨", false }, { "abcde𐐨", false },
		{ "ab ä cde€", false }, { "Привет, мир! Как дела?", false } };
	// The text under test is in the last column, which is the attribute in the first declaration
	// and the field in the second. Two rows carry it, but a single warning is expected, for
	// document 3001.
	for ( const auto & tCase : dCases )
		for ( const char * sDeclared :
			{ "tsvpipe_field = t\ntsvpipe_attr_string = s", "tsvpipe_attr_string = s\ntsvpipe_field = t" } )
		{
			testing::internal::CaptureStdout ();
			ReadRows ( sDeclared, sRows + "3001\tx\t" + tCase.m_sText + "\n3002\tx\t" + tCase.m_sText + "\n" );
			EXPECT_EQ ( tCase.m_bWarns
							? "WARNING: source 's': document 3001 has text in another encoding, but rows are read as "
							  "UTF-8; let the command convert them, as 'iconv -f WINDOWS-1252 -t UTF-8' does\n"
							: "",
				testing::internal::GetCapturedStdout () )
				<< tCase.m_sText;
		}
}

TEST ( SvpipeSource, RowsOutgrowTheBuffer )
{
	// rows of all lengths straddle the ends of the buffer, and one is larger than it
	std::string sRows;
	std::string sExpected;
	for ( int i = 1; i < 3000; i++ )
	{
		// Row 1500 has 700000 blanks, so the buffer must double twice, from 256 KB to 1 MB. The
		// letters at both ends show whether a row was cut or joined wrongly.
		const std::string sText ( i == 1500 ? 700000 : size_t ( i % 700 ) + 1, ' ' );
		sRows += std::to_string ( i ) + "\ta" + sText + "b\n";
		sExpected += std::to_string ( i ) + " a@0.1 b@0.2$\n";
	}
	EXPECT_EQ ( sExpected, ReadRows ( "tsvpipe_field = title", sRows ) );
	for ( char & cByte : sRows )
		cByte = cByte == '\t' ? ',' : cByte;
	EXPECT_EQ ( sExpected, ReadRows ( "csvpipe_field = title", sRows ) );
}

TEST ( SvpipeSource, CsvQuotesAndBackslashes )
{
	// Inside quotes a doubled quote is one quote and a backslash is plain text. Outside them a
	// backslash escapes a quote, a backslash or a line feed, but stays as it is before a letter or
	// the delimiter.
	const struct
	{
		const char * m_sValue;
		const char * m_sText;
	} dCases[] = {
		{ "\"a \"\"b\"\" c,d\"", "a \"b\" c,d" },
		{ " \"two\nlines\"", " two\nlines" },
		{ "e\\\"f", "e\"f" },
		{ "x\"y\"z", "x\"y\"z" },
		{ "\"q\"\"\"\"r\"", "q\"\"r" },
		{ "a\\\\b", "a\\b" },
		{ "\"c\\d\"", "c\\d" },
		{ "a\\\nb", "a\nb" },
		{ "\"\"", "" },
		{ "\"a\" b", "a b" },
		{ "C:\\temp\\new\\", "C:\\temp\\new\\" },
	};
	// The column "end" behind each value would shift if the value were cut in the wrong place.
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( std::string ( "1 v='" ) + tCase.m_sText + "' w='end'\n",
			ReadRows ( "csvpipe_attr_string = v\ncsvpipe_attr_string = w\ncsvpipe_field = f",
				std::string ( "1," ) + tCase.m_sValue + ",end,\n" ) );
	// Before "\r\n" a backslash is kept and the row still ends, unlike before a bare "\n" above.
	EXPECT_EQ ( "1 a@0.1$ v='C:\\temp\\'\n2 b@0.1$ v='\\'\n",
		ReadRows ( "csvpipe_field = f\ncsvpipe_attr_string = v", "1,a,C:\\temp\\\r\n2,b,\\\r\n" ) );
	EXPECT_EQ ( "1 b@0.1$ v='a,'\n",
		ReadRows ( "csvpipe_attr_string = v\ncsvpipe_field = f\ncsvpipe_delimiter = ;", "1;a,;b\n" ) );
	// The open quote swallows the second row up to the end of the data, so only the id was found.
	// In the next case the quote opens the id itself, hence found=0.
	EXPECT_EQ ( "error: source 's': not all columns found (found=1, total=3, line=0, docid=0, error='Success')\n",
		ReadRows ( "csvpipe_attr_string = v\ncsvpipe_field = f", "1,\"a,b\n2,c,d\n" ) );
	EXPECT_EQ ( "1 a@0.1$\nerror: source 's': not all columns found (found=0, total=2, line=1, docid=1)\n",
		ReadRows ( "csvpipe_field = f", "1,a\n\"\n" ) );
}

TEST ( SvpipeSource, NamesTextsThatAreNoNumbers )
{
	const std::string sKeys = "tsvpipe_field = t\ntsvpipe_attr_timestamp = added\ntsvpipe_attr_bool = ok\n"
							  "tsvpipe_attr_uint = user\ntsvpipe_attr_bigint = big\ntsvpipe_attr_float = f";
	testing::internal::CaptureStdout ();
	// Bad texts are stored as far as they can be read: 5000000000 less 2^32 is 705032704, the id
	// -5 becomes 2^64 - 5, and a bigint that is too large stops at 2^63 - 1.
	EXPECT_EQ ( "550 one@0.1$ user=705032704 added=2024 ok=1 f=1.500000 big=7\n"
				"6 x@0.1$ user=4294967295 added=12 ok=1 f=0.000000 big=-3\n"
				"7 x@0.1$ user=3 added=0 ok=0 f=2.000000 big=9223372036854775807\n"
				"18446744073709551611 x@0.1$ user=0 added=4294880896 ok=0 f=0.000000 big=0\n"
				"8 x@0.1$ user=0 added=4294880896 ok=0 f=0.000000 big=0\n",
		ReadRows ( sKeys, "550e8400-e29b\tone\t2024-05-01\ttrue\t5000000000\t7x\t1.5\n"
						  "6\tx\t 12.00 \tt\t-1\t-3\t\n"
						  "7\tx\t\tfalse\t3y\t99999999999999999999\t2,5\n"
						  "-5\tx\t-86400\t\t\t\t\n"
						  "8\tx\t4294880896\t\t\t\t\n" ) );
	std::string sWarnings;
	// The id comes first, then the attributes in the order of the schema, not of the columns. Each
	// warning has a count and the first text only: the 2 for the ids covers '550e8400-e29b' and
	// '-5'.
	for ( const char * sWarning :
		{ "'id': 2 # '550e8400-e29b', stored as 550", "'user': 2 # '5000000000' in document 550, stored as 705032704",
			"'added': 2 # '2024-05-01' in document 550, stored as 2024", "'f': 1 # '2,5' in document 7, stored as 2",
			"'big': 2 # '7x' in document 550, stored as 7" } )
		sWarnings += std::string ( "WARNING: source 's': column " ) + sWarning + "\n";
	// The loop ends because the phrase put in for "#" contains none itself.
	for ( size_t i; ( i = sWarnings.find ( '#' ) ) != sWarnings.npos; )
		sWarnings.replace ( i, 1, "value(s) are no numbers that fit, the first is" );
	EXPECT_EQ ( sWarnings, testing::internal::GetCapturedStdout () );
}

TEST ( SvpipeSource, NamesListsWithMoreThanNumbers )
{
	// The limits are those of the type: 4294967295 fits a multi and 4294967296 does not. A warning
	// tells how many numbers were stored, so "1.5" gives a list of 2 and "none" a list of 0.
	// "3-7;8" passes as a multi, but "3,4-5" is reported as a multi_64.
	const struct
	{
		const char * sText;
		const char * sStored; ///< null when the text holds only numbers that fit
		const char * sType = "multi";
	} dCases[] = { { "", nullptr }, { "3,7", nullptr }, { "{3, 7}", nullptr }, { "3-7;8", nullptr },
		{ "4294967295", nullptr }, { "4294967296", "a list of 1" }, { "-3", "a list of 1" }, { "1.5", "a list of 2" },
		{ "none", "a list of 0" }, { "3,x7", "a list of 2" },
		{ "9223372036854775807,-9223372036854775808", nullptr, "multi_64" },
		{ "9223372036854775808", "a list of 1", "multi_64" }, { "3,4-5", "a list of 2", "multi_64" } };
	for ( const auto & tCase : dCases )
	{
		testing::internal::CaptureStdout ();
		ReadRows ( std::string ( "tsvpipe_field = t\ntsvpipe_attr_" ) + tCase.sType + " = m",
			std::string ( "1\tx\t" ) + tCase.sText + "\n" );
		EXPECT_EQ ( tCase.sStored
						? std::string ( "WARNING: source 's': column 'm': 1 value(s) are no numbers that fit, "
										"the first is '" ) +
							  tCase.sText + "' in document 1, stored as " + tCase.sStored + "\n"
						: "",
			testing::internal::GetCapturedStdout () );
	}
}

TEST ( SvpipeSource, QuotedValuesComeBackWhole )
{
	// any value survives in quotes when its own quotes are doubled, wherever the buffer ends
	std::mt19937 tRandom ( 1 );
	// The fixed seed makes a failure repeatable. The rows come to roughly 600 KB, so the end of
	// the buffer falls inside rows more than once.
	std::string sRows;
	std::string sExpected;
	for ( int iRow = 1; iRow < 8000; iRow++ )
	{
		sRows += std::to_string ( iRow );
		sExpected += std::to_string ( iRow );
		for ( const char * sName : { "v", "w" } )
		{
			std::string sValue;
			for ( size_t i = tRandom () % 60; i; i-- )
				sValue += "ab \t,\"\\\n\r;"[tRandom () % 10];
			// The expected text takes the value before its quotes are doubled below.
			sExpected += std::string ( " " ) + sName + "='" + sValue + "'";
			// The step of 2 passes both the inserted quote and the original one, which moved to u
			// + 1; a step of 1 would find that one again without end.
			for ( size_t u = 0; ( u = sValue.find ( '"', u ) ) != std::string::npos; u += 2 )
				sValue.insert ( u, 1, '"' );
			sRows += ",\"" + sValue + "\"";
		}
		// The comma adds the third column, an empty text for the field f.
		sRows += ",\n";
		sExpected += "\n";
	}
	EXPECT_EQ ( sExpected, ReadRows ( "csvpipe_attr_string = v\ncsvpipe_attr_string = w\ncsvpipe_field = f", sRows ) );
}
