// Texts of every kind become the same numbers through every source, and those that are no numbers are counted.

#include "base/test_folder.h"
#include "source/spawn_source.h"
#include "source/test_read_source.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <regex>
#include <set>
#include <sstream>
#include <unistd.h>

namespace
{
// This order is shared by the values in a TSV or CSV line, the columns of the database table and
// the counters in Expected_t::m_dBad.
const char * const COLUMNS[] = { "u", "big", "f", "ok" };
constexpr int DOCUMENTS = 3000;

// Joins none to three pieces, so the empty text comes up too, and so do numbers far beyond 64
// bits. No piece has a tab, a quote, a backslash or a character special to XML, so the test can
// write the texts without escaping them.
std::string RandomText ( std::mt19937 & tRandom )
{
	static const char * const dPieces[] = { "0", "1", "7", "42", "00", "999", "4294967295", "2147483648",
		"9223372036854775807", "-", "+", ".", ".0", ".5", " ", "x", "t", "true", "False", "e3", "," };
	std::string sText;
	for ( size_t i = tRandom () % 4; i; i-- )
		sText += dPieces[tRandom () % std::size ( dPieces )];
	return sText;
}

/// Whether the text is a whole number between the limits, or none at all.
bool IsWhole ( const std::string & sText, __int128 iMin, __int128 iMax )
{
	std::smatch tMatch;
	if ( !std::regex_match ( sText, tMatch, std::regex ( " *([-+]?)([0-9]+)([.]0*)? *|([.]0*)? *" ) ) )
		return false;
	// Without digits, as in ".0", group 2 is empty and the value stays 0. Three pieces can make 57
	// digits, more than __int128 holds; capped at 2^100, ten times the value still fits, and the
	// cap lies beyond the limits asked for.
	__int128 iValue = 0;
	for ( char c : tMatch[2].str () )
		iValue = std::min<__int128> ( iValue * 10 + ( c - '0' ), __int128 ( 1 ) << 100 );
	if ( tMatch[1] == "-" )
		iValue = -iValue;
	return iValue >= iMin && iValue <= iMax;
}

bool IsTruth ( const std::string & sText, bool & bTrue )
{
	// Only the whole text counts: "true" and "false" in any case, but "t" and "f" just in lower
	// case. bTrue means something only when the result is true.
	std::string sLow = sText;
	std::transform ( sLow.begin (), sLow.end (), sLow.begin (), tolower );
	bTrue = sText == "t" || sLow == "true";
	return bTrue || sText == "f" || sLow == "false";
}

/// One line a document, in any order, with its words and values in any order.
std::set<std::set<std::string>> Rows ( const std::string & sPrinted )
{
	std::set<std::set<std::string>> dRows;
	std::istringstream tLines ( sPrinted );
	for ( std::string sLine; std::getline ( tLines, sLine ); )
	{
		std::istringstream tLine ( sLine );
		dRows.emplace ( std::istream_iterator<std::string> ( tLine ), std::istream_iterator<std::string> () );
	}
	return dRows;
}

// Takes the expected values from the conversions of the C library, and counts for each column the
// texts that a source has to report. A text that is counted still has a value in its row.
struct Expected_t
{
	std::string m_sRows;
	int m_dBad[std::size ( COLUMNS )] = {};

	void Add ( int iDocument, const std::string & sText )
	{
		const char * s = sText.c_str ();
		bool bTrue;
		const bool bTruth = IsTruth ( sText, bTrue );
		// A negative number wraps, so "-42" becomes 4294967254. One beyond 64 bits stops at the
		// largest unsigned long, whose lower half is 4294967295.
		const uint32_t uValue = uint32_t ( strtoul ( s, nullptr, 10 ) );
		m_sRows += std::to_string ( iDocument ) + " w@0.1$ u=" + std::to_string ( uValue ) +
				   " big=" + std::to_string ( strtoll ( s, nullptr, 10 ) ) +
				   " f=" + std::to_string ( float ( strtod ( s, nullptr ) ) ) +
				   " ok=" + std::to_string ( bTruth ? bTrue : uValue & 1 ) + "\n";
		m_dBad[0] += !IsWhole ( sText, INT32_MIN, UINT32_MAX );
		m_dBad[1] += !IsWhole ( sText, INT64_MIN, INT64_MAX );
		// The form alone is not enough: "1e3999" looks like a number but becomes infinite. Nor is
		// the value: strtod() reads "0x7" as 7, while the pattern rejects it.
		m_dBad[2] += std::isinf ( float ( strtod ( s, nullptr ) ) ) ||
					 !std::regex_match (
						 sText, std::regex ( " *[-+]?([0-9]+([.][0-9]*)?|[.][0-9]+)(e[0-9]+)?([.]0*)? *|[.]? *" ) );
		m_dBad[3] += !bTruth && !IsWhole ( sText, -1, 1 );
	}
};
} // namespace

TEST ( NumberText, IsTheSameFromEverySource )
{
	const TestFolder_c tFolder;
	// The fixed seed gives the same texts in each run, so a failure can be repeated.
	std::mt19937 tRandom ( 7 );
	Expected_t tExpected;
	std::string sTsv, sCsv, sXml = "<vexlor:docset>";
	for ( int i = 1; i <= DOCUMENTS; i++ )
	{
		const std::string sText = RandomText ( tRandom );
		tExpected.Add ( i, sText );
		const std::string sID = std::to_string ( i );
		sTsv += sID + "\tw";
		sCsv += sID + ",w";
		sXml += "<vexlor:document id=\"" + sID + "\"><title>w</title>";
		// The same text goes into all four columns, so that each type meets it. CSV needs the
		// quotes because one of the pieces is a comma.
		for ( const char * sColumn : COLUMNS )
		{
			sTsv += "\t" + sText;
			sCsv += ",\"" + sText + "\"";
			sXml += std::string ( "<" ) + sColumn + ">" + sText + "</" + sColumn + ">";
		}
		sTsv += "\n";
		sCsv += "\n";
		sXml += "</vexlor:document>";
	}
	tFolder.Write ( "tsvpipe", sTsv );
	tFolder.Write ( "csvpipe", sCsv );
	tFolder.Write ( "xmlpipe", sXml + "</vexlor:docset>" );

	std::vector<std::pair<std::string, std::string>> dSources;
	for ( const std::string sPrefix : { "tsvpipe", "csvpipe", "xmlpipe" } )
		dSources.emplace_back ( sPrefix, "type = " + sPrefix + ( sPrefix == "xmlpipe" ? "2\n" : "\n" ) + sPrefix +
											 "_command = cat " + tFolder.Folder () + "/" + sPrefix + "\n" + sPrefix +
											 "_field = title\n" );
	const std::string sTable = "numbers" + std::to_string ( getpid () );
	if ( getenv ( "PGHOST" ) )
	{
		// The value columns are text, so the database keeps "x" or "1e3" as it is and leaves the
		// conversion to the source. The TSV file serves as it stands, since \copy splits at tabs
		// by default.
		ASSERT_EQ ( 0, tFolder.Shell ( "psql -q -c 'CREATE TABLE " + sTable +
									   " ( id int, title text, u text, big text, f text, ok text )' -c '\\copy " +
									   sTable + " FROM tsvpipe'" ) );
		dSources.emplace_back ( "sql",
			std::string ( "type = pgsql\nsql_host = " ) + getenv ( "PGHOST" ) + "\nsql_port = " + getenv ( "PGPORT" ) +
				"\nsql_user = " + getenv ( "PGUSER" ) + "\nsql_pass = " + getenv ( "PGPASSWORD" ) +
				"\nsql_db = " + getenv ( "PGDATABASE" ) + "\nsql_query = SELECT * FROM " + sTable + " ORDER BY id\n" );
	}
	const std::set<std::set<std::string>> dExpected = Rows ( tExpected.m_sRows );
	for ( const auto & [sPrefix, sKeys] : dSources )
	{
		CVexConfigParser tParser;
		std::unique_ptr<CVexSource> pSource ( SpawnSource (
			*ParseSection ( tParser, sKeys + sPrefix + "_attr_uint = u\n" + sPrefix + "_attr_bigint = big\n" + sPrefix +
										 "_attr_float = f\n" + sPrefix + "_attr_bool = ok\n" ),
			"s" ) );
		ASSERT_TRUE ( pSource );
		testing::internal::CaptureStdout ();
		SourceReader_c tReader;
		const std::set<std::set<std::string>> dRows = Rows ( tReader.Read ( *pSource ) );
		// The source is still alive here, so its warnings must come while it is read, not from its
		// destructor.
		const std::string sWarnings = testing::internal::GetCapturedStdout ();
		std::vector<std::set<std::string>> dWrong;
		// Keeps the rows that were not expected. If there are none and the sizes agree, no row is
		// missing either.
		std::set_difference (
			dRows.begin (), dRows.end (), dExpected.begin (), dExpected.end (), std::back_inserter ( dWrong ) );
		EXPECT_EQ ( dExpected.size (), dRows.size () ) << sPrefix;
		EXPECT_TRUE ( dWrong.empty () ) << sPrefix << ": " << testing::PrintToString ( dWrong.front () );
		// The colon before the number and the word after it keep a count of 12 from being found in
		// 112.
		for ( size_t i = 0; i < std::size ( COLUMNS ); i++ )
			EXPECT_NE ( std::string::npos, sWarnings.find ( "column '" + std::string ( COLUMNS[i] ) + "': " +
															std::to_string ( tExpected.m_dBad[i] ) + " value(s)" ) )
				<< sPrefix << " " << tExpected.m_dBad[i] << "\n"
				<< sWarnings;
	}
	if ( getenv ( "PGHOST" ) )
		tFolder.Shell ( "psql -q -c 'DROP TABLE " + sTable + "'" );
}
