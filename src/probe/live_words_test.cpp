// The words of a live index are those of the time when its documents came, whatever becomes of the files that say what
// words are.

#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <regex>

namespace
{
struct Words_t
{
	const char * m_sKey;
	const char * m_sFile;
	const char * m_sEdited;
	const char * m_sText;
	const char * m_sQuery; ///< finds the text with each of the two, if it is asked with the same one
	const char * m_sMore;  ///< makes a file of many lines that no index built by default would copy
};
// In the first row the first file turns went into go, and the query cat went becomes cat go and
// matches. Read with the edited file it would be feline went and miss. The doubled escapes in the
// phrase leave \" for the JSON request.
constexpr Words_t WORDS[] = {
	{ "wordforms", "went > go", "cat > feline", "the cat went", "cat went", "w%s > x%s" },
	{ "stopwords", "the of", "the", "the cat of tree", "\\\"cat of tree\\\"", "stop%s" },
	{ "exceptions", "AT & T => att", "c++ => cplusplus", "use c++ here", "c++", "x+%s => y%s" },
};

std::string Write ( const Words_t & tWords, const char * sFirst, bool bLarge )
{
	// The & passes through regex_replace as it is, and sed puts the number of the line there: w%s
	// > x%s gives wz1 > xz1 up to wz2000 > xz2000. None of these words occurs in the texts.
	const std::string sMore = "seq 2000 | sed 's/.*/" +
							  std::regex_replace ( std::string ( tWords.m_sMore ), std::regex ( "%s" ), "z&" ) +
							  "/' >>words";
	return "echo '" + std::string ( sFirst ) + "' >words" + ( bLarge ? "; " + sMore : "" );
}

std::string Config ( const std::string & sKeys )
{
	return R"(
source s
{
	type = tsvpipe
	tsvpipe_command = cat docs
	tsvpipe_field = title
	tsvpipe_attr_uint = n
}
index main
{
	source = s
	path = main
	)" + sKeys +
		   R"(
}
index live
{
	type = rt
	path = live
	rt_field = title
	rt_attr_uint = n
	)" + sKeys +
		   R"(
}
lookupd
{
	binlog_path = .
}
)";
}

std::string Add ( int iID, const char * sText )
{
	return R"({"do":"insert","index":"live","doc":{"id":)" + std::to_string ( iID ) + R"(,"title":")" + sText +
		   "\"}}\n{\"do\":\"commit\",\"index\":\"live\"}\n";
}
std::string Find ( const char * sQuery )
{
	return R"({"do":"search","index":"live","sort":"@id asc","query":")" + std::string ( sQuery ) + "\"}\n";
}
std::string Do ( const char * sWhat )
{
	return "{\"do\":\"" + std::string ( sWhat ) + "\",\"index\":\"live\"}\n";
}

/// The documents of each search, or an error.
std::string Found ( const std::string & sAnswers )
{
	// The ids of a search run together and a space ends them: 1, 2 and 3 give "123 ", and nothing
	// found gives a lone space. Ids must therefore have one digit. An error is added whole, so
	// that a failed comparison shows it.
	std::string sFound;
	for ( const std::string & sAnswer : SplitLines ( sAnswers ) )
	{
		if ( sAnswer.find ( "\"error\"" ) != std::string::npos )
			sFound += sAnswer;
		if ( sAnswer.find ( "\"total\"" ) == std::string::npos )
			continue;
		static const std::regex tID ( "\"id\":([0-9]+)" );
		for ( std::sregex_iterator p ( sAnswer.begin (), sAnswer.end (), tID ); p != std::sregex_iterator (); ++p )
			sFound += ( *p )[1];
		sFound += ' ';
	}
	return sFound;
}

/// What versions before this one left: headers that only name the files. Indexes without copies are like them but for
/// the limit.
void MakeOld ( const TestProbe_c & tProbe, const char * sFile )
{
	// The length is given because the text holds zero bytes, at which a plain C string would end.
	// The limit in it is 0, so this finds only headers written with embedded_limit = 0.
	const std::string sSteps ( "\1\0\0\0\1\0\0\0\0\0\0\0", 12 ); // stopword_step, overshort_step, embedded_limit
	std::string sText = tProbe.ReadText ( sFile );
	const size_t uPlace = sText.find ( sSteps );
	ASSERT_NE ( std::string::npos, uPlace ) << sFile;
	// Byte 9 is the second of the little-endian embedded_limit, so 64 there means 64 * 256 =
	// 16384.
	sText[uPlace + 9] = 64; // 16 KB
	tProbe.Write ( sFile, sText );
}
} // namespace

TEST ( LiveWords, StayWhateverBecomesOfTheirFiles )
{
	for ( const Words_t & tWords : WORDS )
		for ( const bool bLarge : { false, true } )
			for ( const char * sDict : { "keywords", "crc" } )
			{
				const TestProbe_c tProbe;
				const std::string sFind = Find ( tWords.m_sQuery );
				tProbe.Write ( "x.conf", Config ( std::string ( tWords.m_sKey ) + " = words\ndict = " + sDict ) );
				ASSERT_EQ ( 0, tProbe.Shell ( Write ( tWords, tWords.m_sFile, bLarge ) ) );
				// Document 1 comes before the edit, the others after it. Each search must find
				// what came so far: 1 alone, then 1 to 3 both before and after optimize.
				std::string sFound =
					Found ( tProbe.AskInSteps ( { Add ( 1, tWords.m_sText ), Write ( tWords, tWords.m_sEdited, bLarge ),
						Do ( "chunk" ) + sFind + Add ( 2, tWords.m_sText ) + Do ( "chunk" ) +
							Add ( 3, tWords.m_sText ) + sFind + Do ( "optimize" ) + sFind } ) );
				// A new server starts with the edited file in place. It must still find 1 to 3,
				// and 4 must join them after reconfigure.
				sFound += Found ( tProbe.Ask ( sFind + Do ( "reconfigure" ) + Add ( 4, tWords.m_sText ) + sFind ) );
				tProbe.Shell ( "rm words" );
				sFound += Found ( tProbe.Ask ( Add ( 5, tWords.m_sText ) + Do ( "optimize" ) + sFind ) );
				EXPECT_EQ ( "1 123 123 123 1234 12345 ", sFound ) << tWords.m_sKey << ", " << sDict << ", " << bLarge;
			}
}

TEST ( LiveWords, StayWhenAPlainIndexWasAttached )
{
	for ( const Words_t & tWords : WORDS )
	{
		const TestProbe_c tProbe;
		const std::string sFind = Find ( tWords.m_sQuery );
		tProbe.Write ( "x.conf", Config ( std::string ( tWords.m_sKey ) + " = words" ) );
		// Document 1 comes through main and the others straight into live, so a search after the
		// edit finds them together only if the attach brought the words along.
		tProbe.Write ( "docs", std::string ( "1\t" ) + tWords.m_sText + "\t1\n" );
		ASSERT_EQ ( 0, tProbe.Shell ( Write ( tWords, tWords.m_sFile, true ) ) );
		ASSERT_EQ ( "[0] ", tProbe.Index ( "main" ) );
		const std::string sOpen = R"({"do":"status","index":"main"}
)";
		const std::string sAttach = R"({"do":"attach","index":"live","from":"main"}
)";
		std::string sFound = Found ( tProbe.AskInSteps (
			{ sOpen, Write ( tWords, tWords.m_sEdited, true ), sAttach + Add ( 2, tWords.m_sText ) + sFind } ) );
		sFound +=
			Found ( tProbe.Ask ( sFind + Add ( 3, tWords.m_sText ) + Do ( "chunk" ) + Do ( "optimize" ) + sFind ) );
		EXPECT_EQ ( "12 12 123 ", sFound ) << tWords.m_sKey;
	}
}

TEST ( LiveWords, ComeIntoOldFilesThatOnlyNameThem )
{
	for ( const Words_t & tWords : WORDS )
	{
		const TestProbe_c tProbe;
		const std::string sFind = Find ( tWords.m_sQuery );
		// With a limit of 0 the headers keep only the name of the file, and MakeOld() then has the
		// zero that it changes.
		tProbe.Write ( "x.conf", Config ( std::string ( tWords.m_sKey ) + " = words\nembedded_limit = 0" ) );
		ASSERT_EQ ( 0, tProbe.Shell ( Write ( tWords, tWords.m_sFile, true ) ) );
		tProbe.Ask ( Add ( 1, tWords.m_sText ) + Do ( "chunk" ) + Add ( 2, tWords.m_sText ) );
		MakeOld ( tProbe, "live.meta" );
		MakeOld ( tProbe, "live.0.vex" );
		std::string sFound;
		if ( strcmp ( tWords.m_sKey, "exceptions" ) ) // without these no index opens
		{
			// A start without the file must not settle on having no words. Document 3 has none of
			// the words of the queries, so it never shows in the results.
			tProbe.Shell ( "mv words away" );
			tProbe.Ask ( Add ( 3, "other" ) );
			tProbe.Shell ( "mv away words" );
		}
		// The file is back unchanged, so this start can still copy it. After the edit below, 1 and
		// 2 must be found as before.
		sFound += Found ( tProbe.Ask ( sFind ) );
		tProbe.Shell ( Write ( tWords, tWords.m_sEdited, true ) );
		sFound += Found ( tProbe.Ask ( sFind + Do ( "chunk" ) + Do ( "optimize" ) + sFind ) );
		EXPECT_EQ ( "12 12 12 ", sFound ) << tWords.m_sKey;
	}
}

// As all other settings of the section do.
TEST ( LiveWords, GetAFieldFilterWithTheNextReconfigure )
{
	const std::string sQueries = "index stored {\ntype = percolate\npath = stored\nrt_field = title\n";
	const std::string sFilter = "regexp_filter = red => blue";
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", Config ( "" ) + sQueries + "}\n" );
	tProbe.Ask ( Add ( 1, "red fox" ) + R"({"do":"store","index":"stored","id":7,"query":"blue"}
)" );
	tProbe.Write ( "x.conf", Config ( sFilter ) + sQueries + sFilter + "\n}\n" );
	const std::string sMatch = R"({"do":"percolate","index":"stored","docs":[{"title":"red fox"}]}
)";
	// No reconfigure goes to the index stored, so red fox is not turned into blue there and the
	// stored query does not match.
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask (
		sMatch + Find ( "red" ) + Do ( "reconfigure" ) + Add ( 2, "red fox" ) + Find ( "red" ) + Find ( "blue" ) ) );
	ASSERT_EQ ( 7u, dAnswers.size () );
	EXPECT_EQ ( R"({"queries":[]})", dAnswers[0] );
	// The query red finds 1 as it came and 2 through the filter, while blue finds only 2.
	EXPECT_EQ ( "1 12 2 ", Found ( dAnswers[1] + "\n" + dAnswers[5] + "\n" + dAnswers[6] ) );
}
