#include "percolate/word_condition.h"

#include "percolate/add_query.h"
#include "percolate/percolate_fixture.h"

namespace
{
/// Writes a condition as text.
struct ConditionText_t
{
	using Set_t = std::string;
	std::map<uint64_t, std::string> m_hWords;

	ConditionText_t ()
	{
		for ( const char * sWord : { "fox", "dog", "red", "hen", "cat", "owl" } )
			m_hWords[vexHashTerm ( sWord )] = sWord;
	}
	Set_t All () const { return "all"; }
	Set_t Word ( uint64_t uTerm ) { return m_hWords[uTerm]; }
	Set_t Wildcard ( const char * sText ) const { return sText; }
	Set_t And ( const Set_t & a, const Set_t & b ) const { return "(" + a + " & " + b + ")"; }
	Set_t Or ( const Set_t & a, const Set_t & b ) const { return "(" + a + " | " + b + ")"; }
	Set_t AndNot ( const Set_t & a, const Set_t & b ) const { return "(" + a + " - " + b + ")"; }
};
} // namespace

TEST ( WordCondition, KnowsWhatTheWordsOfADocumentTell )
{
	PercolateFixture_c tTest ( "min_infix_len = 2" );
	tTest.Open ();
	std::string sDeep = "fox";
	for ( int i = 0; i < 20; i++ )
		sDeep = "dog | (red " + sDeep + ")";
	const struct
	{
		std::string m_sQuery;
		std::string m_sCondition;
		bool m_bDecides; ///< whoever meets the condition matches
		bool m_bTermsOnly;
	} dCases[] = {
		{ "fox", "fox", true, true },
		{ "fox dog fox", "((fox & dog) & fox)", true, true },
		{ "fox -dog", "(fox - dog)", true, true },
		{ "fox -(dog | hen)", "(fox - (dog | hen))", true, true },
		{ "fox -(dog -hen)", "(fox - (dog - hen))", true, true },
		{ "fox -\"dog hen\"", "fox", false, true },
		{ "fox -^dog", "fox", false, true },
		{ "fox | dog", "(fox | dog)", true, false },
		{ "fox (dog | hen)", "(fox & (dog | hen))", true, false },
		{ "(fox | dog) (red | do*) hen", "(((fox | dog) & (red | do*)) & hen)", true, false },
		{ "fox | (red dog) | (cat -(owl hen))", "((fox | (red & dog)) | (cat - (owl & hen)))", true, false },
		{ "fox f?x", "(fox & f?x)", true, true },
		{ "unstoppable*", "unstoppable*", true, true },
		{ "fox MAYBE dog", "fox", true, false },
		{ "\"fox dog\"", "(fox & dog)", false, false },
		{ "\"fox dog\" | hen", "((fox & dog) | hen)", false, false },
		{ "\"fox dog hen\"/2", "((fox | dog) | hen)", false, false },
		{ "\"fox dog\"~5 << hen", "((fox & dog) & hen)", false, false },
		{ "fox NEAR/3 dog", "(fox & dog)", false, false },
		{ "fox NOTNEAR/3 dog", "fox", false, false },
		{ "^fox dog", "(fox & dog)", false, true },
		{ "@title[3] fox", "fox", false, true },
		{ "", "all", true, true },
		{ "...", "all", false, true },
		{ sDeep, "all", false, false },
	};
	QueryChain_t tChain ( tTest.Index (), tTest.Index ().GetInternalSchema () );
	for ( const auto & tCase : dCases )
	{
		PercolateQueryArgs_t tArgs = StoreArgs ( tCase.m_sQuery.c_str () );
		std::unique_ptr<StoredQuery_t> pQuery ( AddQuery ( tArgs, tChain, tTest.m_sError ) );
		ASSERT_TRUE ( pQuery ) << tCase.m_sQuery << ": " << tTest.m_sError.scstr ();
		ConditionText_t tText;
		EXPECT_EQ ( tCase.m_sCondition, pQuery->m_tWords.Run ( tText ) ) << tCase.m_sQuery;
		EXPECT_EQ ( tCase.m_bDecides, pQuery->m_bWordsDecide ) << tCase.m_sQuery;
		EXPECT_EQ ( tCase.m_bTermsOnly, pQuery->m_bTermsOnly ) << tCase.m_sQuery;
		EXPECT_EQ ( tCase.m_bDecides, !pQuery->m_pTree ) << tCase.m_sQuery;
		// weights come from the tree
		tArgs.m_dFilters.Add ( RangeFilter ( "@weight", 1500 ) );
		pQuery.reset ( AddQuery ( tArgs, tChain, tTest.m_sError ) );
		ASSERT_TRUE ( pQuery ) << tCase.m_sQuery << ": " << tTest.m_sError.scstr ();
		EXPECT_EQ ( tCase.m_sQuery.empty (), !pQuery->m_pTree ) << tCase.m_sQuery;
	}
}
