#include "source/xmlpipe2_source.h"

#include "base/test_folder.h"
#include "source/test_read_source.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

namespace
{
// "Text" is a field and a string attribute at once, so its content shows up twice in the results.
// A document without a gid gets the default, 7.
const std::string SCHEMA = "<vexlor:schema><vexlor:field name=\"title\"/><vexlor:field name=\"Text\" attr=\"string\"/>"
						   "<vexlor:attr name=\"gid\" type=\"int\" bits=\"8\" default=\"7\"/>"
						   "<vexlor:attr name=\"tags\" type=\"multi\"/></vexlor:schema>";

// If the source cannot be created, the bare message is returned, without the "error: " that stands
// before failures while reading.
std::string ReadCommand ( const std::string & sCommand, const std::string & sKeys = "" )
{
	CVexConfigParser tParser;
	const CVexConfigSection & hSource = *ParseSection ( tParser, "type = xmlpipe2\n" + sKeys );
	CVexString sError;
	std::unique_ptr<CVexSource> pSource (
		vexCreateSourceXmlpipe2 ( hSource, popen ( sCommand.c_str (), "r" ), "s", 0, sError ) );
	SourceReader_c tReader;
	return pSource ? tReader.Read ( *pSource ) : sError.cstr ();
}

// The text goes through a file, so quotes and raw bytes need no escaping for the shell. The folder
// has to live until the command has been read.
std::string ReadXml ( const std::string & sXml, const std::string & sKeys = "" )
{
	TestFolder_c tFolder;
	tFolder.Write ( "xml", sXml );
	return ReadCommand ( "cat " + tFolder.Folder () + "/xml", sKeys );
}

std::string ReadDocset ( const std::string & sXml, const std::string & sKeys = "" )
{
	return ReadXml ( "<vexlor:docset>" + sXml + "</vexlor:docset>", sKeys );
}
} // namespace

// Two spellings of title fill the same field, one behind the other: x at position 1, y at 2. The
// largest 64-bit ID is skipped without ending the read, and the killed IDs come last although
// their list stands between documents.
TEST ( Xmlpipe2Source, Documents )
{
	// markup inside a value is dropped
	EXPECT_EQ ( "1 x@0.1 y@0.2$ b@1.1 old@1.2 one@1.3$ text='b <old> one' gid=5 tags=1,2\n"
				"2 a@0.1$ text='' gid=7 tags=\n"
				"3 z@0.1$ text='' gid=7 tags=\n"
				"killed 5\nkilled 6\n",
		ReadDocset ( SCHEMA + "\n<vexlor:document id=\"1\"><title>x</title><TITLE>y</TITLE><gid>5</gid>"
							  "<tags>1,2</tags><text>b <i>&lt;<b>old</b>></i> one</text></vexlor:document>"
							  "<vexlor:document id=\"2\"><title>a</title><other>b</other></vexlor:document>"
							  "<vexlor:killlist><id>5</id>\n<id> 6</id>\n</vexlor:killlist>"
							  "<vexlor:document id=\"18446744073709551615\"><title>q</title></vexlor:document>"
							  "<vexlor:document id=\"3\"><title>z</title></vexlor:document>" ) );
}

TEST ( Xmlpipe2Source, DocumentsKeepTheOrderOfTheStream )
{
	// of rows with the same id the index keeps the first, wherever a chunk ends
	std::string sXml;
	std::string sExpected;
	// 2500000 bytes span three chunks of 1048576, so the stream is cut at two places.
	for ( int i = 0; sXml.size () < 2500000; i++ )
	{
		// Works from left to right: i = 2 and 3 give 1 + 7 = 8, while 286 and 287 give 1 + 1001 %
		// 1000 = 2. IDs thus come in pairs and do not keep ascending, so a changed order would
		// show.
		const std::string sID = std::to_string ( 1 + i / 2 * 7 % 1000 );
		const std::string sText = std::to_string ( i ) + std::string ( i % 30, 'x' );
		sXml += "<vexlor:document id=\"" + sID + "\"><title>" + sText + "</title></vexlor:document>\n";
		sExpected += sID + " " + sText + "@0.1$\n";
	}
	EXPECT_TRUE ( sExpected == ReadDocset ( sXml, "xmlpipe_field = title" ) );
}

TEST ( Xmlpipe2Source, DocumentsMayComeFromEntities )
{
	// those before the entities shift the place where parsing stops
	for ( int iBefore = 0; iBefore < 16; iBefore++ )
	{
		int iID = 0;
		std::string sExpected;
		const auto fnDocuments = [&] ( int iCount )
		{
			std::string sXml;
			for ( int i = 0; i < iCount; i++ )
			{
				const std::string sID = std::to_string ( ++iID );
				sXml += "<vexlor:document id='" + sID + "'><title>a" + sID + "</title></vexlor:document>";
				sExpected += sID + " a" + sID + "@0.1$\n";
			}
			return sXml;
		};
		// Each call numbers its documents on from the last, so the calls must stand in the order
		// of the stream: inner is declared first but numbered behind the start of outer.
		const std::string sBefore = fnDocuments ( iBefore );
		const std::string sOuter = fnDocuments ( 3 ) + "&inner;";
		const std::string sInner = fnDocuments ( 17 );
		const std::string sEnd = fnDocuments ( 3 );
		const std::string sBehind = fnDocuments ( 20 );
		EXPECT_EQ (
			sExpected, ReadXml ( "<!DOCTYPE d [<!ENTITY inner \"" + sInner + "\"><!ENTITY outer \"" + sOuter + sEnd +
									 "\">]><vexlor:docset>" + sBefore + "&outer;" + sBehind + "</vexlor:docset>",
						   "xmlpipe_field = title" ) );
	}
}

// The entities auml and far lie in an element without a column and stay silent. In the title uuml
// is left out, which leaves "Mller" as one word.
TEST ( Xmlpipe2Source, TellsOfEntitiesThatItCannotKnow )
{
	// what is ignored needs no text
	testing::internal::CaptureStdout ();
	EXPECT_EQ ( "1 mller@0.1 co@0.2$\n2 x@0.1$\n",
		ReadXml (
			"<!DOCTYPE d SYSTEM 'd.dtd' [<!ENTITY % more SYSTEM 'more.dtd'><!ENTITY far SYSTEM 'far.xml'> %more;]>"
			"<vexlor:docset><vexlor:document id='1'><other>&auml;&far;</other><title>M&uuml;ller&nbsp; &amp; Co"
			"</title></vexlor:document><vexlor:document id='2'><title>x&ouml;</title></vexlor:document>"
			"</vexlor:docset>",
			"xmlpipe_field = title" ) );
	const std::string sPrinted = testing::internal::GetCapturedStdout ();
	EXPECT_NE (
		std::string::npos, sPrinted.find ( "\nWARNING: source 's': entity 'uuml' is left out, and so are others whose "
										   "text is unknown: declarations outside of the stream are not read "
										   "(line=1, pos=" ) )
		<< sPrinted;
	EXPECT_EQ ( 2, std::count ( sPrinted.begin (), sPrinted.end (), '\n' ) ) << sPrinted;
}

// 19999 documents of 200 fields make about 4 million texts. Were they all held at once, 16 bytes
// for each would already take 64 MB, beyond the limit of 40.
TEST ( Xmlpipe2Source, TakesTheMemoryOfFewDocuments )
{
	std::string sKeys;
	for ( int i = 0; i < 200; i++ )
		sKeys += "xmlpipe_field = f" + std::to_string ( i ) + "\n";
	std::string sXml;
	std::string sExpected;
	for ( int i = 1; i < 20000; i++ )
	{
		sXml += "<vexlor:document id=\"" + std::to_string ( i ) + "\"><f7>a</f7></vexlor:document>\n";
		sExpected += std::to_string ( i ) + " a@7.1$\n";
	}
	const auto fnPeak = []
	{
		rusage tUsage;
		getrusage ( RUSAGE_SELF, &tUsage );
		// Linux gives the peak in KB. It never falls, so the input is built before the first
		// measurement to keep it out of the difference.
		return tUsage.ru_maxrss / 1024;
	};
	const long iBefore = fnPeak ();
	EXPECT_TRUE ( sExpected == ReadDocset ( sXml, sKeys ) );
	EXPECT_GT ( 40, fnPeak () - iBefore ) << "MB";
}

// A string attribute keeps the first of its elements, here b and not c. Column names lose their
// case, so ISBN becomes isbn, and a and A collide.
TEST ( Xmlpipe2Source, ConfiguredSchema )
{
	EXPECT_EQ ( "1 a@0.1$ gid=3 note='b'\n",
		ReadDocset (
			"<vexlor:document id=\"1\"><title>a</title><note>b</note><note>c</note><gid>3</gid></vexlor:document>",
			"xmlpipe_field = title\nxmlpipe_attr_uint = gid:4\nxmlpipe_attr_string = note\n" ) );
	EXPECT_EQ ( "1 faust@0.1$ isbn=5 title='Faust'\n",
		ReadDocset ( "<vexlor:document id=\"1\"><Title>Faust</Title><ISBN>5</ISBN></vexlor:document>",
			"xmlpipe_field_string = Title\nxmlpipe_attr_uint = ISBN\n" ) );
	EXPECT_EQ (
		"attribute a declared multiple times", ReadDocset ( "", "xmlpipe_attr_uint = a\nxmlpipe_attr_bigint = A\n" ) );
	EXPECT_EQ ( "select is not a valid attribute name", ReadDocset ( "", "xmlpipe_attr_uint = select\n" ) );
}

TEST ( Xmlpipe2Source, ColumnsTakeTheElementOfTheirCase )
{
	const std::string sEmbedded =
		"<vexlor:schema><vexlor:field name=\"Title\"/><vexlor:attr name=\"title\" type=\"string\"/></vexlor:schema>";
	const std::string sConfigured = "xmlpipe_field = Title\nxmlpipe_attr_string = title\n";
	// An element goes to the column spelled exactly like it. Another spelling serves only a column
	// without an exact match: TITLE alone fills both, but with title beside it only the field. An
	// empty title is a match, too, and keeps the attribute empty.
	const struct
	{
		const char * m_sElements;
		const char * m_sResult;
	} dCases[] = {
		{ "<Title>Faust full</Title><title>short</title>", "faust@0.1 full@0.2$ title='short'" },
		{ "<title>short</title><Title>Faust</Title><Title>full</Title>", "faust@0.1 full@0.2$ title='short'" },
		{ "<Title>full</Title><title/>", "full@0.1$ title=''" },
		{ "<title>a</title>", "a@0.1$ title='a'" },
		{ "<Title>a</Title>", "a@0.1$ title='a'" },
		{ "<TITLE>a</TITLE>", "a@0.1$ title='a'" },
		{ "<TITLE>a</TITLE><title>b</title>", "a@0.1$ title='b'" },
	};
	for ( const auto & tCase : dCases )
	{
		const std::string sDocument =
			std::string ( "<vexlor:document id=\"1\">" ) + tCase.m_sElements + "</vexlor:document>";
		const std::string sResult = std::string ( "1 " ) + tCase.m_sResult + "\n";
		EXPECT_EQ ( sResult, ReadDocset ( sEmbedded + sDocument ) ) << tCase.m_sElements;
		EXPECT_EQ ( sResult, ReadDocset ( sDocument, sConfigured ) ) << tCase.m_sElements;
	}
}

TEST ( Xmlpipe2Source, TextBetweenIdsIsNoValue )
{
	EXPECT_EQ ( "1 x@0.1$ red@1.1$ text='red' gid=7 tags=\nkilled 5\n",
		ReadDocset ( SCHEMA + "<vexlor:killlist>\n<id>5</id>\n</vexlor:killlist>\n<vexlor:document id=\"1\">\n"
							  "<text>red</text>\n<title>x</title>\n</vexlor:document>\n" ) );
}

TEST ( Xmlpipe2Source, BrokenStreamsFailTheSource )
{
	const std::string sDocument = "<vexlor:document id=\"1\"><title>x</title></vexlor:document>";
	const struct
	{
		std::string m_sXml; ///< the '|' marks the place of the error
		const char * m_sError;
		// Stays 0 while document 1 is still open: in these errors the ID is that of the last
		// finished document.
		int m_iLastDocument = 0;
	} dCases[] = {
		{ "<vexlor:docset>|" + sDocument, "no schema configured, and no embedded schema found" },
		{ "<vexlor:docset>" + SCHEMA + sDocument + "|" + SCHEMA,
			"<vexlor:schema> is allowed immediately after <vexlor:docset> only", 1 },
		{ "<vexlor:docset>" + SCHEMA + "|<vexlor:document>", "attribute 'id' required in <vexlor:document>" },
		{ "<vexlor:docset>" + SCHEMA + "<vexlor:killlist>|<x/>", "only 'id' is allowed inside <vexlor:killlist>" },
		{ "<vexlor:docset>" + SCHEMA + "<vexlor:document id=\"1\">|" + sDocument,
			"malformed source, <vexlor:document> found inside <vexlor:document>" },
		{ "<vexlor:docset>" + SCHEMA + "<vexlor:document id=\"1\"><title>|" + sDocument + "<vexlor:killlist>" +
				std::string ( 65536, 'x' ),
			"malformed source, <vexlor:document> found inside <vexlor:document>" },
		{ "<vexlor:docset><vexlor:schema>|<vexlor:attr name=\"a\" type=\"x\"/></vexlor:schema>",
			"unknown column type 'x'" },
		{ "<vexlor:docset>" + SCHEMA + "<vexlor:document id=\"1\"><title></|x>", "XML parse error: mismatched tag" },
		{ "<vexlor:docset>" + SCHEMA + sDocument + "|", "XML parse error: no element found", 1 },
		{ "<!DOCTYPE d [<!ENTITY more SYSTEM 'more.xml'>]><vexlor:docset>" + SCHEMA + sDocument +
				"|&more;</vexlor:docset>",
			"the text of an entity lies outside of the stream, in 'more.xml'; let the command put it in, as 'xmllint "
			"--noent' does",
			1 },
	};
	// Taken by value, since erase removes the mark from the text. Each case lies on one line, so
	// the offset of the mark is the expected position.
	for ( auto tCase : dCases )
	{
		const size_t uPlace = tCase.m_sXml.find ( '|' );
		EXPECT_EQ ( std::string ( "error: source 's': " ) + tCase.m_sError + " (line=1, pos=" +
						std::to_string ( uPlace ) + ", docid=" + std::to_string ( tCase.m_iLastDocument ) + ")\n",
			ReadXml ( tCase.m_sXml.erase ( uPlace, 1 ) ) );
	}
}

TEST ( Xmlpipe2Source, NeedsAField )
{
	EXPECT_EQ ( "error: No fields in schema - will not index\n",
		ReadDocset ( "<vexlor:schema><vexlor:attr name=\"gid\"/></vexlor:schema><vexlor:document id=\"1\"/>" ) );
}

// The comment of 1100000 characters fills the first chunk, so Connect must go on parsing to find
// the schema. That schema also wins over the configured field, "other".
TEST ( Xmlpipe2Source, SchemaMayLieBehindTheFirstChunk )
{
	EXPECT_EQ ( "1 x@0.1$ red@1.1$ text='red' gid=7 tags=\n",
		ReadDocset ( "<!--" + std::string ( 1100000, '.' ) + "-->" + SCHEMA +
						 "<vexlor:document id=\"1\"><title>x</title><text>red</text></vexlor:document>",
			"xmlpipe_field = other" ) );
}

TEST ( Xmlpipe2Source, StreamsCutAtAChunkAreNotComplete )
{
	std::string sXml = "<vexlor:docset>" + SCHEMA + "<vexlor:document id=\"1\"><title>x</title></vexlor:document>\n";
	// Exactly one full chunk: the read gets all it asked for, and only the next one, with 0 bytes,
	// shows the end. The parser must still learn of it to notice the open root element.
	sXml.resize ( 1024 * 1024, ' ' );
	EXPECT_TRUE ( ReadXml ( sXml ).ends_with (
		"XML parse error: no element found (line=2, pos=" + std::to_string ( sXml.size () - sXml.find ( '\n' ) - 1 ) +
		", docid=1)\n" ) );
}

TEST ( Xmlpipe2Source, CountsWordsBesideTheSchemaOfTheStream )
{
	SourceReader_c tReader;
	tReader.m_tSettings.m_bIndexFieldLengths = true;
	CVexConfigParser tParser;
	const CVexConfigSection & hSource =
		*ParseSection ( tParser, "type = xmlpipe2\nxmlpipe_field = title\nxmlpipe_field = text" );
	CVexString sError;
	std::unique_ptr<CVexSource> pSource ( vexCreateSourceXmlpipe2 ( hSource,
		popen ( "echo '<vexlor:docset><vexlor:schema><vexlor:field name=\"title\"/><vexlor:attr name=\"price\"/>"
				"<vexlor:attr name=\"price\"/></vexlor:schema><vexlor:document id=\"1\"><title>a b c</title>"
				"<price>777</price></vexlor:document></vexlor:docset>'",
			"r" ),
		"s", 0, sError ) );
	testing::internal::CaptureStdout ();
	// The first of the two price columns gets 777, the other 0. There is no length for text,
	// because the configured fields give way to those in the stream.
	EXPECT_EQ ( "1 a@0.1 b@0.2 c@0.3$ price=777 price=0 title_len=3\n", tReader.Read ( *pSource ) );
	EXPECT_EQ ( "WARNING: source 's': both embedded and configured schemas found; using embedded (line=1, pos=15, "
				"docid=0)\nWARNING: source 's': two columns have the name 'price', which reaches only one of them\n",
		testing::internal::GetCapturedStdout () );
}

TEST ( Xmlpipe2Source, LongTextsAreCut )
{
	// what comes behind the limit is left out, even where it would fit again
	const std::string sLong = "<title>a\n" + std::string ( 65532, ' ' ) + "ёё\nc</title></vexlor:document>";
	testing::internal::CaptureStdout ();
	EXPECT_EQ ( "1 a@0.1$\n2 a@0.1$\n",
		ReadDocset (
			"<vexlor:document id=\"1\">" + sLong + "<vexlor:document id=\"2\">" + sLong, "xmlpipe_field = title" ) );
	EXPECT_EQ ( "WARNING: source 's': field/attribute 'title' length exceeds max length (line=2, pos=0, docid=1)\n",
		testing::internal::GetCapturedStdout () );

	// A word may be cut between characters, a number may not: with 6 bytes left, 1005773 is
	// dropped as a whole instead of becoming 100577. In the last case 100 would fit, but the
	// character reference behind it is a 5 that continues the number.
	const struct
	{
		int m_iRoom; ///< for the end of a long text
		const char * m_sEnd;
		const char * m_sWords;
		const char * m_sList;
	} dCases[] = {
		{ 3, "5\n6", " 5@0.2 6@0.3$", ",5,6" },
		{ 2, "5 6", " 5@0.2$", ",5" },
		{ 3, "ёё", " ё@0.2$", "" },
		// a part of a number would be another one
		{ 6, "1005773", "$", "" },
		{ 5, "100\n5773\n8", " 100@0.2$", ",100" },
		{ 3, "100&#53;773", "$", "" },
	};
	for ( const auto & tCase : dCases )
	{
		// One digit and 65534 - m_iRoom blanks: with a room of 3 that makes 65532 bytes, 3 short
		// of the limit of 65535.
		const std::string sText = "7" + std::string ( 65534 - tCase.m_iRoom, ' ' ) + tCase.m_sEnd;
		EXPECT_EQ ( std::string ( "1 7@0.1" ) + tCase.m_sWords + " tags=7" + tCase.m_sList + "\n",
			ReadDocset (
				"<vexlor:document id='1'><title>" + sText + "</title><tags>" + sText + "</tags></vexlor:document>",
				"xmlpipe_field = title\nxmlpipe_attr_multi = tags\n" ) )
			<< tCase.m_sEnd;
	}
}

// Connecting again must fail and not pass for an empty set, as the stream has nothing left to
// read.
TEST ( Xmlpipe2Source, StreamsAreReadOnce )
{
	CVexConfigParser tParser;
	const CVexConfigSection & hSource = *ParseSection ( tParser, "type = xmlpipe2\nxmlpipe_field = title\n" );
	CVexString sError;
	std::unique_ptr<CVexSource> pSource ( vexCreateSourceXmlpipe2 ( hSource, popen ( "true", "r" ), "s", 0, sError ) );
	EXPECT_EQ ( "", SourceReader_c ().Read ( *pSource ) );
	EXPECT_FALSE ( pSource->Connect ( sError ) );
	EXPECT_STREQ ( "source 's': its stream can be read only once, so no other source may have attributes from queries",
		sError.cstr () );
}

TEST ( Xmlpipe2Source, CommandsThatFail )
{
	EXPECT_EQ ( "error: source 's': command exited with status 3 without output\n", ReadCommand ( "exit 3" ) );
	EXPECT_EQ ( "", ReadCommand ( "true", "xmlpipe_field = title" ) );
	EXPECT_EQ ( "error: source 's': the output has no <vexlor:docset>\n",
		ReadCommand ( "echo '<error code=\"500\"/>'", "xmlpipe_field = title" ) );
	// a careless status is no failure
	testing::internal::CaptureStdout ();
	EXPECT_EQ ( "", ReadCommand ( "echo '<vexlor:docset/>'; exit 1", "xmlpipe_field = title" ) );
	// a reader that has seen enough ends its writer by SIGPIPE
	EXPECT_EQ ( "", ReadCommand ( "echo '<vexlor:docset/>'; kill -PIPE $$", "xmlpipe_field = title" ) );
	// A shell reports a child killed by signal 13 as 128 + 13 = 141, so this counts like the
	// signal itself.
	EXPECT_EQ ( "", ReadCommand ( "echo '<vexlor:docset/>'; exit 141", "xmlpipe_field = title" ) );
	EXPECT_EQ ( "WARNING: source 's': command exited with status 1\n"
				"WARNING: source 's': command was killed by signal 13\n"
				"WARNING: source 's': command exited with status 141\n",
		testing::internal::GetCapturedStdout () );
	// what was cut off looks like the whole
	for ( const auto & [sHow, sReason] :
		{ std::pair ( "kill $$", "was killed by signal 15" ), std::pair ( "exit 137", "exited with status 137" ),
			std::pair ( "no-such-command", "exited with status 127" ) } )
		EXPECT_EQ ( std::string ( "error: source 's': command " ) + sReason + " before it was done\n",
			ReadCommand ( std::string ( "echo '<vexlor:docset/>'; " ) + sHow, "xmlpipe_field = title" ) );
}

TEST ( Xmlpipe2Source, Encodings )
{
	const std::string sDocument = "<vexlor:document id=\"1\"><title>";
	const std::string sEnd = "</title></vexlor:document></vexlor:docset>";
	const struct
	{
		const char * m_sEncoding;
		const char * m_sSent;
		const char * m_sText;
	} dCases[] = {
		{ "windows-1251", "\xCF\xF0\xE8\xE2\xE5\xF2", "Привет" },
		{ "windows-1255", "\xF9\xEC\xE5\xED", "שלום" },
		{ "windows-1258", "\xF0\xEAm H\xE0", "đêm Hà" },
		{ "TCVN", "\xAE\xAAm H\xB5 N\xE9i", "đêm Hà Nội" },
	};
	for ( const auto & tCase : dCases )
	{
		const std::string sXml = "<?xml version=\"1.0\" encoding=\"" + std::string ( tCase.m_sEncoding ) +
								 "\"?><vexlor:docset>" + SCHEMA + "<vexlor:document id=\"1\"><text>" + tCase.m_sSent;
		const std::string sTextEnd = "</text></vexlor:document></vexlor:docset>";
		std::string sRead = ReadXml ( sXml + sTextEnd );
		EXPECT_NE ( std::string::npos, sRead.find ( "text='" + std::string ( tCase.m_sText ) + "' " ) ) << sRead;
		// In encodings other than UTF-8 only control characters are blanked, so the byte 1 becomes
		// the blank before the dot.
		sRead = ReadXml ( sXml + "\x01." + sTextEnd, "xmlpipe_fixup_utf8 = 1" );
		EXPECT_NE ( std::string::npos, sRead.find ( "text='" + std::string ( tCase.m_sText ) + " .' " ) ) << sRead;
	}
	for ( const char * sEncoding : { "GB2312", "Big5", "Shift_JIS", "EUC-JP" } )
		EXPECT_EQ ( "error: source 's': XML parse error: unknown encoding (line=1, pos=30, docid=0)\n",
			ReadXml ( "<?xml version=\"1.0\" encoding=\"" + std::string ( sEncoding ) + "\"?><vexlor:docset/>" ) );
	EXPECT_EQ ( "error: source 's': XML parse error: not well-formed (invalid token) (line=2, pos=1, docid=0)\n",
		ReadXml ( "<vexlor:docset>" + SCHEMA + sDocument + "\na\x01z" + sEnd ) );
	// Each broken sequence separates words: a control character, a byte that UTF-8 never uses, an
	// encoded surrogate and 2 bytes of a 3-byte character. The literals are split because b, c and
	// d are hex digits and would be taken into the escape before them.
	EXPECT_EQ (
		"1 a@0.1 b@0.2 ё@0.3 c@0.4 d@0.5$ text='' gid=7 tags=\n", ReadXml ( "<vexlor:docset>" + SCHEMA + sDocument +
																				"a\x01"
																				"b\xFFё\xED\xA0\x80"
																				"c\xE2\x82"
																				"d" +
																				sEnd,
																	  "xmlpipe_fixup_utf8 = 1" ) );
}

// With the repair off, the source passes cut characters on and the parser has to join them; with
// it on, the source holds them back itself.
TEST ( Xmlpipe2Source, ChunksMeetAnywhere )
{
	// characters of 2 to 4 bytes lie across the ends of the chunks in every way
	for ( int iShift = 0; iShift < 10; iShift++ )
		for ( const char * sFixup : { "0", "1" } )
		{
			// The pattern below has 3 + 2 + 4 + 1 = 10 bytes, so ten shifts bring the end of a
			// chunk to each place in it.
			std::string sXml = "<vexlor:docset>" + SCHEMA + std::string ( iShift, ' ' );
			int64_t iWords = 0;
			for ( int i = 1; sXml.size () < 2500000; i++ )
			{
				sXml += "<vexlor:document id=\"" + std::to_string ( i ) + "\"><text>";
				for ( int j = 0; j < 1000; j++, iWords++ )
					sXml += "€ё𐐨 ";
				sXml += "</text></vexlor:document>";
			}
			const std::string sResult =
				ReadXml ( sXml + "</vexlor:docset>", std::string ( "xmlpipe_fixup_utf8 = " ) + sFixup );
			EXPECT_EQ ( std::string::npos, sResult.find ( "error" ) );
			int64_t iFound = 0;
			// The blank behind the pattern limits the count to the text attribute, because the
			// words of a field are followed by "@".
			for ( size_t u = 0; ( u = sResult.find ( "€ё𐐨 ", u ) ) != std::string::npos; u++ )
				iFound++;
			EXPECT_EQ ( iWords, iFound );
		}
}
