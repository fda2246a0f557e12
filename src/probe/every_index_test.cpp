// What a search finds does not depend on the kind of index that its documents lie in.

#include "probe/test_probe.h"

#include <gtest/gtest.h>

namespace
{
/// "plain", "memory" with all documents in one transaction, and "mixed" with two chunks and two segments.
void BuildAll ( const TestProbe_c & tProbe )
{
	// Only document 3 lacks "red", and the gid is the id plus 4 except in document 6, where it is
	// 4. The range 4 to 6 therefore matches 1, 2 and 6, which lie at both ends of the table.
	const struct
	{
		int m_iID;
		const char * m_sTitle;
		int m_iGid;
	} dDocuments[] = { { 1, "red fox", 5 }, { 2, "red dog", 6 }, { 3, "blue fox", 7 }, { 4, "red red cat", 8 },
		{ 5, "green red fox", 9 }, { 6, "my color red", 4 } };
	// The filter has to treat documents and queries alike: "color" finds document 6 only if both
	// sides were rewritten to the same word.
	std::string sConfig = R"(
source s {
type = tsvpipe
tsvpipe_command = cat docs.tsv
tsvpipe_field = title
tsvpipe_attr_uint = gid
}
index plain {
source = s
path = plain
regexp_filter = colou?r => farbe
}
)";
	std::string sRows, sRequests;
	for ( const std::string & sIndex : { std::string ( "memory" ), std::string ( "mixed" ) } )
	{
		sConfig += "index " + sIndex + " {\ntype = rt\npath = " + sIndex +
				   "\nrt_field = title\nrt_attr_uint = gid\nregexp_filter = colou?r => farbe\n}\n";
		const auto fnDo = [&] ( const char * sWhat )
		{ sRequests += R"({"do":")" + std::string ( sWhat ) + R"(","index":")" + sIndex + "\"}\n"; };
		for ( const auto & tDoc : dDocuments )
		{
			sRequests += R"({"do":"insert","index":")" + sIndex + R"(","doc":{"id":)" + std::to_string ( tDoc.m_iID ) +
						 R"(,"title":")" + tDoc.m_sTitle + R"(","gid":)" + std::to_string ( tDoc.m_iGid ) + "}}\n";
			// In "mixed" each document is a transaction of its own. Chunks are cut after 2 and 4,
			// so 1 and 2 share a chunk, as do 3 and 4, while 5 and 6 stay in memory.
			if ( sIndex == "mixed" )
				fnDo ( "commit" );
			if ( sIndex == "mixed" && ( tDoc.m_iID == 2 || tDoc.m_iID == 4 ) )
				fnDo ( "chunk" );
		}
		// This is the one commit of "memory". For "mixed" nothing is left to commit here, since
		// document 6 already was.
		fnDo ( "commit" );
	}
	for ( const auto & tDoc : dDocuments )
		sRows += std::to_string ( tDoc.m_iID ) + "\t" + tDoc.m_sTitle + "\t" + std::to_string ( tDoc.m_iGid ) + "\n";
	tProbe.Write ( "x.conf", sConfig );
	tProbe.Write ( "docs.tsv", sRows );
	ASSERT_EQ ( "[0] ", tProbe.Index ( "plain" ) );
	ASSERT_EQ ( std::string::npos, tProbe.Ask ( sRequests ).find ( "error" ) );
}

/// The total, the ids in ascending order, and a warning.
std::string Summary ( const std::string & sAnswer )
{
	// Everything up to the first comma is the total, so an answer with two matches begins as
	// {"total":2 and the ids follow after spaces.
	std::string sSummary = sAnswer.substr ( 0, sAnswer.find ( ',' ) );
	std::vector<int> dIds;
	for ( size_t uAt = 0; ( uAt = sAnswer.find ( R"({"id":)", uAt ) ) != std::string::npos; )
		dIds.push_back ( atoi ( sAnswer.c_str () + ( uAt += 6 ) ) );
	// Sorted, since some searches ask for a random order.
	std::sort ( dIds.begin (), dIds.end () );
	for ( int iID : dIds )
		sSummary += " " + std::to_string ( iID );
	// The warning is taken to the end of the answer, closing brace included, which is why the
	// expected text has one too.
	const size_t uWarning = sAnswer.find ( R"("warning":)" );
	return uWarning == std::string::npos ? sSummary : sSummary + " " + sAnswer.substr ( uWarning );
}
} // namespace

TEST ( EveryIndex, AnswersAlike )
{
	const TestProbe_c tProbe;
	BuildAll ( tProbe );
	// With a cutoff of 4 and the filter on gid, document 6 must still be found. The red documents
	// are 1, 2, 4, 5 and 6, so a search that counted those the filter refuses would stop at 5.
	const struct
	{
		const char * m_sSearch;
		const char * m_sFound;
	} dCases[] = {
		{ R"("query":"red")", R"({"total":5 1 2 4 5 6)" },
		{ R"("query":"red","cutoff":1)", R"({"total":1 1)" },
		{ R"("query":"red","cutoff":4,"filters":[{"attr":"gid","range":[4,6]}])", R"({"total":3 1 2 6)" },
		{ R"("query":"","cutoff":4)", R"({"total":4 1 2 3 4)" },
		{ R"("query":"red","kill":[1,2])", R"({"total":3 4 5 6)" },
		{ R"("query":"","kill":[1,2])", R"({"total":4 3 4 5 6)" },
		{ R"("query":"red","sort":"@random","filters":[{"attr":"@weight","range":[1000,3000]}])",
			R"({"total":5 1 2 4 5 6)" },
		{ R"("query":"","sort":"@random","filters":[{"attr":"@weight","range":[1,1]}])", R"({"total":6 1 2 3 4 5 6)" },
		{ R"("query":"","cutoff":2,"reverse_scan":true)", R"({"total":2 5 6)" },
		{ R"("query":"","filters":[{"attr":"@id","values":[2,3,6,9]}])", R"({"total":3 2 3 6)" },
		{ R"("query":"red","select":"id,packedfactors() p")",
			R"({"total":5 1 2 4 5 6 "warning":"packedfactors() and bm25f() requires using an expression ranker"})" },
		{ R"("query":"color")", R"({"total":1 6)" },
	};
	const char * const dIndexes[] = { "plain", "memory", "mixed" };
	std::string sRequests;
	// The order of these loops is repeated below, where answers are matched to requests by
	// position alone.
	for ( const auto & tCase : dCases )
		for ( const char * sIndex : dIndexes )
			for ( bool bBatch : { false, true } )
				sRequests += R"({"index":")" + std::string ( sIndex ) +
							 ( bBatch ? R"(","do":"batch","searches":[{)" : R"(","do":"search",)" ) + tCase.m_sSearch +
							 ( bBatch ? R"(},{"query":"red dog","limit":0}]})" : "}" ) + "\n";
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( sRequests ) );
	ASSERT_EQ ( std::size ( dCases ) * std::size ( dIndexes ) * 2, dAnswers.size () ) << dAnswers.back ();
	const std::string * pAnswer = dAnswers.data ();
	for ( const auto & tCase : dCases )
		for ( const char * sIndex : dIndexes )
			for ( bool bBatch : { false, true } )
			{
				std::string sAnswer = *pAnswer++;
				if ( bBatch )
				{
					// The second search of a batch matches only document 2 and returns no rows, so
					// its start is a fixed text that marks where the first result ends.
					const size_t uFirst = strlen ( R"({"results":[)" );
					sAnswer = sAnswer.substr ( uFirst, sAnswer.find ( R"(,{"total":1,"matches":[])" ) - uFirst );
				}
				std::string sFound = Summary ( sAnswer );
				std::string sRight = tCase.m_sFound;
				// Only the total is compared then. The lower of the two sizes keeps a text without
				// a space whole, where resizing to npos would throw.
				if ( !strcmp ( sIndex, "mixed" ) && strstr ( tCase.m_sSearch, "cutoff" ) )
					// which ones come first is up to the index
					for ( std::string * pText : { &sFound, &sRight } )
						pText->resize ( std::min ( pText->find ( ' ' ), pText->size () ) );
				// a batch has no such lists
				if ( !bBatch || !strstr ( tCase.m_sSearch, "kill" ) )
					EXPECT_EQ ( sRight, sFound ) << sIndex << ( bBatch ? " in a batch: " : ": " ) << tCase.m_sSearch;
			}
}
