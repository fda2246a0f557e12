// Merging keeps of the older index what passes a condition, on a column or on any expression over them. A wrong "no" is
// a lost document.

#include "index/keywords.h"
#include "indexer/test_program.h"

#include <gtest/gtest.h>

namespace
{
/// The indexes "main", four documents with an attribute of each kind, and "delta" with document 9.
class MergeRangeTest : public testing::Test
{
protected:
	// Bytes in a row of main.vxa: the id takes 8, gid, ts and price 4 each, big 8, and cats, tag
	// and j 4 each, so 8+12+8+12. An attribute added in Build changes it.
	static constexpr int ROW = 40;
	TestProgram_c m_tProgram;

	// Call it once in a test: mkdir fails when the folder exists, and then no copy is made.
	void Build ( const std::string & sMoreRows = "", const std::string & sIndexKeys = "" ) const
	{
		m_tProgram.Write (
			"x.conf", "source main {\ntype = tsvpipe\ntsvpipe_command = cat main.tsv\ntsvpipe_field = title\n"
					  "tsvpipe_attr_uint = gid\ntsvpipe_attr_timestamp = ts\ntsvpipe_attr_float = price\n"
					  "tsvpipe_attr_bigint = big\ntsvpipe_attr_multi = cats\ntsvpipe_attr_string = tag\n"
					  "tsvpipe_attr_json = j\n}\nsource delta : main { tsvpipe_command = cat delta.tsv\n}\n"
					  "index main {\nsource = main\npath = main\n" +
						  sIndexKeys + "\n}\nindex delta : main {\nsource = delta\npath = delta\n}\n" );
		m_tProgram.Write (
			"main.tsv", "1\tred fox\t10\t1709210096\t1.5\t-5\t3,5\talpha\t{\"p\":12,\"a\":[1,5,3],\"s\":\"Red\"}\n"
						"2\tred dog\t20\t0\t2.5\t7\t\t\t{\"p\":20.9,\"a\":[]}\n"
						"3\tblue fox\t30\t0\t9.5\t-7\t9\ta.b.c\t{\"q\":1}\n"
						"4\told dog\t4294967295\t0\t9\t0\t1,10\t7 up\t[1,2]\n" +
							sMoreRows );
		// Its gid of 0 is outside a range such as 10 to 20, yet the document must stay: the range
		// judges the rows of main only.
		m_tProgram.Write ( "delta.tsv", "9\tnew\t0\t0\t0\t0\t\t\t{}\n" );
		ASSERT_EQ ( "[0] ", m_tProgram.Index ( "--all" ) );
		// A merge writes over main, so each merge starts from this copy.
		m_tProgram.Shell ( "mkdir built && cp main.* built" );
	}
	// The shell sees the expression in double quotes, so it may hold single quotes but no double
	// ones. The range stays outside them, to arrive as two arguments.
	std::string Merge ( const std::string & sExpr, const std::string & sRange ) const
	{
		m_tProgram.Shell ( "cp built/* ." );
		return m_tProgram.Index ( "--merge main delta --merge-dst-range \"" + sExpr + "\" " + sRange );
	}
	/// The ids of the rows.
	std::string Left () const
	{
		const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", m_tProgram.Path ( "main" ).cstr () ) );
		if ( !pIndex->Prealloc ( false ) )
			return pIndex->GetLastError ().scstr ();
		std::string sIDs;
		const std::vector<uint8_t> dRows = m_tProgram.Read ( "main.vxa" );
		// Takes the first byte of each row, the lowest one of the id, so the ids of a test must
		// differ in it.
		for ( int64_t i = 0; i < pIndex->GetStats ().m_iTotalDocuments; i++ )
			sIDs += ( i ? " " : "" ) + std::to_string ( dRows[size_t ( i * ROW )] );
		return sIDs;
	}
};
} // namespace

TEST_F ( MergeRangeTest, KeepsWhatPassesAnyExpression )
{
	Build ();
	// Some cases by hand: gid/4 is 2.5, 5 and 7.5 for documents 1 to 3, so 3 to 6 keeps document
	// 2. The comparison j.s='red' finds "Red" but in(j.s,'red') does not, as only the first
	// ignores case. AND binds before OR, so document 2 with its price of 2.5 fails the last case.
	const struct
	{
		const char * m_sExpr;
		const char * m_sRange;
		const char * m_sLeft;
	} dCases[] = {
		{ "gid", "10 20", "1 2 9" },
		{ "GID", "10 20", "1 2 9" },
		{ "price", "2 9", "2 4 9" },
		{ "big", "-6 0", "1 4 9" },
		{ "@id", "2 3", "2 3 9" },
		{ "cats", "4 9", "1 3 9" },
		{ "Cats", "4 9", "1 3 9" },
		{ "id", "2 3", "2 3 9" },
		{ "j.p", "0 15", "1 9" },
		{ "j[1]", "2 2", "4 9" },
		{ "length(cats)", "2 9", "1 4 9" },
		{ "gid/4", "3 6", "2 9" },
		{ "floor(big)", "-6 0", "1 4 9" },
		{ "big DIV 2", "-3 -2", "1 3 9" },
		{ "if(gid>15,1,2)", "1 1", "2 3 9" },
		{ "interval(gid,15,25)", "0 0", "1 4 9" },
		{ "bitdot(gid,10,20,30,40)", "60 60", "1 9" },
		{ "remap(gid,0,(10,20),(5,6))", "5 6", "1 2 9" },
		{ "in(cats,10,3)", "1 1", "1 4 9" },
		{ "length(to_string(cats))", "3 3", "1 9" },
		{ "length(substring_index(tag,'.',-2))", "3 3", "3 9" },
		{ "crc32(tag)", "3504355690 3504355690", "1 9" },
		{ "regex(tag,'^A')", "1 1", "1 3 9" },
		{ "j.s='red'", "1 1", "1 9" },
		{ "in(j.s,'red')", "1 1", "9" },
		{ "indexof(x>2 FOR x IN j.a)", "1 1", "1 9" },
		{ "yearmonthday(ts)", "20240229 20240229", "1 9" },
		{ "rand(id)*1000", "500 600", "2 9" },
		{ "contains(poly2d(0,0,4,0,0,4),price,price)", "1 1", "1 9" },
		{ "geodist(price,price,0,0,{in=deg,out=km})", "200 300", "1 9" },
		{ "integer(gid/4)", "3 6", "2 9" },
		{ "integer(gid*1.5)", "15 15", "1 9" },
		{ "floor((gid+31)/41)", "1 1", "1 2 3 9" },
		{ "1 + -j.p", "-19 -11", "1 2 9" },
		{ "exist('price',0)", "9 9", "3 4 9" },
		{ "exist('nosuch',5)", "5 5", "1 2 3 4 9" },
		{ "gid=10 OR gid=20 AND price>5", "1 1", "1 9" },
	};
	for ( const auto & tCase : dCases )
	{
		// No message may come: a warning would mean that the expression was not tested.
		EXPECT_EQ ( "[0] ", Merge ( tCase.m_sExpr, tCase.m_sRange ) ) << tCase.m_sExpr;
		EXPECT_EQ ( tCase.m_sLeft, Left () ) << tCase.m_sExpr;
	}
}

TEST_F ( MergeRangeTest, ReachesTheGreatestIds )
{
	Build ( "9223372036854775813\thashed\t0\t0\t0\t0\t\t\t{}\n" ); // 5 is its least byte
	// The hashed id is 2^63+5 and the upper bound 2^64-1. Taken as signed numbers both would be
	// negative, and the document would be lost.
	EXPECT_EQ ( "[0] ", Merge ( "@id", "3 18446744073709551615" ) );
	EXPECT_EQ ( "3 4 9 5", Left () );
}

TEST_F ( MergeRangeTest, LosesNothingToWhatItCannotTest )
{
	Build ();
	// A column alone, as cats, can be tested, but in parentheses it is an expression of a type
	// that cannot.
	const struct
	{
		const char * m_sExpr;
		const char * m_sWarning;
	} dCases[] = {
		{ "tag", "unsupported filter type 'intrange' on string column" },
		{ "Tag", "unsupported filter type 'intrange' on string column" },
		{ "j", "unsupported filter type 'intrange' on JSON column" },
		{ "@count", "unsupported filter column '@count'" },
		{ "(cats)", "this filter type on expressions is not implemented yet" },
		{ "length(substring_index(tag,'.',gid))", "no such filter attribute 'length(substring_index(tag,'.',gid))'" },
		{ "regex(tag,'[')", "no such filter attribute 'regex(tag,'[')'" },
		{ "gid*2+cats", "no such filter attribute 'gid*2+cats'" },
	};
	for ( const auto & tCase : dCases )
	{
		// Such a condition costs a warning, not the merge: the status is 0 and the rows of both
		// indexes stay.
		EXPECT_EQ (
			"[0] WARNING: index 'main': " + std::string ( tCase.m_sWarning ) + "\n", Merge ( tCase.m_sExpr, "1 5" ) );
		EXPECT_EQ ( "1 2 3 4 9", Left () ) << tCase.m_sExpr;
	}
}

TEST_F ( MergeRangeTest, EndsOnAbsurdAndDamagedRows )
{
	Build ( "5\tfar\t0\t0\t1e12\t0\t\t\t{}\n" );
	EXPECT_EQ ( "[0] ", Merge ( "geodist(price,price,0,0,{in=deg})", "0 1" ) );
	EXPECT_EQ ( "9", Left () );

	// the places of the list and of the JSON value of document 1
	const std::string sBuilt = m_tProgram.ReadText ( "built/main.vxa" );
	// Document 1 is the first row, so places in the row are places in the file: 8+4+4+4+8 gives 28
	// for cats, and two fields of 4 later comes j at 36.
	for ( const auto & [iOffset, sExpr, sProblem] :
		{ std::tuple ( 28, "cats", "mva offset" ), std::tuple ( 36, "j.p", "string offset" ) } )
	{
		std::string sDamaged = sBuilt;
		// With the least byte first this is 16777215, far past the end of such small files. The
		// length is given because the text holds a zero byte.
		m_tProgram.Write ( "built/main.vxa", sDamaged.replace ( size_t ( iOffset ), 4, "\xff\xff\xff\0", 4 ) );
		const std::string sResult = Merge ( sExpr, "4 9" );
		const std::string sEnd = "broken index: " + std::string ( sProblem ) + " out of bounds, id=1\n";
		EXPECT_TRUE ( sResult.starts_with ( "[1] " ) && sResult.ends_with ( sEnd ) ) << sResult;
		// A failed merge must leave the files of main as they were, so each is compared with its
		// copy.
		EXPECT_EQ ( 0, m_tProgram.Shell ( "for f in built/*; do cmp $f ${f#built/} || exit 1; done" ) );
	}
}

TEST_F ( MergeRangeTest, KeepsDocumentsWholeWhenTheConditionChangesItsMind )
{
	// without rows of attributes each posting is judged by itself
	const std::string sSource = "source s {\ntype = tsvpipe\ntsvpipe_command = cat s.tsv\ntsvpipe_field = f\n}\n";
	m_tProgram.Write ( "x.conf", sSource + "source t : s { tsvpipe_command = cat t.tsv\n}\n"
										   "index main { source = s\npath = main\ndocinfo = none\n}\n"
										   "index delta : main { source = t\npath = delta\n}\n" );
	std::string sRows;
	for ( int i = 1; i <= 40; i++ )
		sRows += std::to_string ( i ) + "\tone two three four\n";
	m_tProgram.Write ( "s.tsv", sRows );
	m_tProgram.Write ( "t.tsv", "99\tnew\n" );
	ASSERT_EQ ( "[0] ", m_tProgram.Index ( "--all" ) );
	// The range holds for about half of the calls. Asked anew for each posting, the condition
	// could keep a document for one word and drop it for another.
	ASSERT_EQ ( "[0] ", m_tProgram.Index ( "--merge main delta --merge-dst-range 'rand()*2' 1 2" ) );
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", m_tProgram.Path ( "main" ).cstr () ) );
	ASSERT_TRUE ( pIndex->Prealloc ( false ) );
	pIndex->Preread ();
	vex::Vector_T<CVexKeywordInfo> dWords;
	CVexString sError;
	GetKeywordsSettings_t tSettings;
	tSettings.m_bStats = true;
	ASSERT_TRUE ( pIndex->GetKeywords ( dWords, "one two three four", tSettings, &sError ) ) << sError.scstr ();
	ASSERT_EQ ( 4, dWords.GetLength () );
	// If all or none of the 40 documents stayed, equal counts would prove nothing.
	EXPECT_TRUE ( dWords[0].m_iDocs > 0 && dWords[0].m_iDocs < 40 ) << dWords[0].m_iDocs;
	// Each document of main has all four words and that of delta has none, so counts differ only
	// if a document was kept in part.
	for ( const CVexKeywordInfo & tWord : dWords )
		EXPECT_EQ ( dWords[0].m_iDocs, tWord.m_iDocs );
}
