/*
 * Checks which documents pass the filters made from hand-written conditions, and which error comes
 * out when none can be made. Small helpers build the conditions, and the fixture's Pass() takes
 * them through vexCreateFilters() and gives ids or error as one string, so a case is a condition
 * and a text. A second test compares filters over lists with the same questions asked of std::set,
 * on random data packed by hand. The others cover filter trees, the split by weight and user
 * variables, which depend on a global hook that has to be put back to null.
 */
#include "query/expr/expr_fixture.h"
#include "query/filter_factory.h"
#include "query/query_context.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <set>

namespace
{
CVexFilterSettings Filter ( const char * sAttr, FilterType_e eType, MvaFunc_e eFunc = MVA_FUNC_NONE )
{
	CVexFilterSettings tFilter;
	tFilter.m_sAttrName = sAttr;
	tFilter.m_eType = eType;
	tFilter.m_eMvaFunc = eFunc;
	return tFilter;
}
CVexFilterSettings Range ( const char * sAttr, int64_t iMin, int64_t iMax, MvaFunc_e eFunc = MVA_FUNC_NONE )
{
	CVexFilterSettings tFilter = Filter ( sAttr, FILTER_INTRANGE, eFunc );
	tFilter.m_iMinValue = iMin;
	tFilter.m_iMaxValue = iMax;
	return tFilter;
}
CVexFilterSettings Values (
	const char * sAttr, std::initializer_list<int64_t> dValues, MvaFunc_e eFunc = MVA_FUNC_NONE )
{
	CVexFilterSettings tFilter = Filter ( sAttr, FILTER_INTVALUES, eFunc );
	tFilter.m_dValues = dValues;
	return tFilter;
}
CVexFilterSettings Strings ( const char * sAttr, std::initializer_list<CVexString> dStrings, MvaFunc_e eFunc )
{
	CVexFilterSettings tFilter = Filter ( sAttr, FILTER_STRINGLIST, eFunc );
	tFilter.m_dStrings = dStrings;
	return tFilter;
}
// The type can be replaced because a user variable is also given by one string, its name.
CVexFilterSettings String ( const char * sAttr, const char * sValue, FilterType_e eType = FILTER_STRING )
{
	CVexFilterSettings tFilter = Filter ( sAttr, eType );
	tFilter.m_dStrings.Add ( sValue );
	return tFilter;
}
CVexFilterSettings Null ( const char * sAttr, bool bIsNull )
{
	CVexFilterSettings tFilter = Filter ( sAttr, FILTER_NULL );
	tFilter.m_bIsNull = bIsNull;
	return tFilter;
}
// Works on its own copy, so a test can use a condition and its negation side by side.
CVexFilterSettings Not ( CVexFilterSettings tFilter )
{
	tFilter.m_bExclude = true;
	return tFilter;
}

class FilterKinds : public testing::Test
{
protected:
	ExprDocuments_c m_tDocs;

	/// The ids of the documents that pass, or the error.
	std::string Pass ( const vex::Vector_T<CVexFilterSettings> & dFilters,
		EVexCollation eCollation = VEX_COLLATION_LIBC_CI, const vex::Vector_T<FilterTreeItem_t> & dTree = {},
		bool bScan = true )
	{
		CreateFilterContext_t tCtx;
		tCtx.m_pFilters = &dFilters;
		tCtx.m_pFilterTree = &dTree;
		tCtx.m_pSchema = &m_tDocs.m_tSchema;
		tCtx.m_pMvaPool = m_tDocs.m_dMva.Begin ();
		tCtx.m_pStrings = m_tDocs.m_dStrings.Begin ();
		tCtx.m_eCollation = eCollation;
		// True unless a test says otherwise, so conditions on the weight land in the ordinary
		// filter too.
		tCtx.m_bScan = bScan;
		CVexString sError;
		const bool bCreated = vexCreateFilters ( tCtx, sError );
		// Taken before the result is looked at, so each call overwrites the warning of the one
		// before, even when it fails.
		m_sWarning = tCtx.m_sWarning.scstr ();
		if ( !bCreated )
			return sError.scstr ();
		// The word in front shows which of the two filters was made: "weight 2 3" against "2 3".
		std::string sPassed = tCtx.m_pWeightFilter ? "weight" : "";
		// Just one filter is evaluated. A test that mixes conditions with and without weight would
		// not see the ordinary ones, and at least one filter has to exist.
		const IVexFilter & tFilter = tCtx.m_pWeightFilter ? *tCtx.m_pWeightFilter : *tCtx.m_pFilter;
		for ( const CVexMatch & tMatch : m_tDocs.m_dMatches )
			if ( tFilter.Eval ( tMatch ) )
				sPassed += ( sPassed.empty () ? "" : " " ) + std::to_string ( tMatch.m_uDocID );
		return sPassed;
	}
	CVexString m_sWarning;
};
} // namespace

TEST_F ( FilterKinds, PassesTheRightDocuments )
{
	// Each row is checked on its own. For gid/4 the documents 1 and 2 give 10/4 = 2.5 and 20/4 =
	// 5. So 3..6 passes 2, and the list { 2, 5 } passes 2 as well but not 1, which shows that the
	// division keeps its fraction. Likewise j.p of document 2 lies between 20 and 21: the range
	// 20..20 misses it and 20..21 finds it.
	const struct
	{
		CVexFilterSettings m_tFilter;
		// Ids with a space between them, empty when no document passes, or the exact error text.
		const char * m_sResult;
	} dCases[] = {
		// lists of numbers; 1, 10 spans the range but has nothing in it
		{ Range ( "cats", 4, 9 ), "1 3" },
		{ Range ( "Cats", 4, 9, MVA_FUNC_ANY ), "1 3" },
		{ Range ( "cats", 0, 9, MVA_FUNC_ALL ), "1 3" },
		{ Range ( "cats", -1, 5000000000, MVA_FUNC_ALL ), "1 3 4" },
		{ Values ( "cats", { 2, 10 }, MVA_FUNC_ANY ), "4" },
		{ Values ( "cats", { 3, 5, 9 }, MVA_FUNC_ALL ), "1 3" },
		{ Not ( Values ( "cats", { 3, 5, 9 }, MVA_FUNC_ALL ) ), "2 4" },
		{ Filter ( "cats", FILTER_STRING ), "unsupported filter type 'string' on MVA column" },
		// texts
		{ String ( "tag", "ALPHA" ), "1" },
		{ Not ( String ( "tag", "ALPHA" ) ), "2 3 4" },
		{ Strings ( "tag", { "alpha", "A.B.C" }, MVA_FUNC_NONE ), "1 3" },
		{ Strings ( "tag", { "b", "up" }, MVA_FUNC_ANY ), "3 4" },
		{ Strings ( "tag", { "b", "a" }, MVA_FUNC_ALL ), "3" },
		{ Strings ( "tag", { "a" }, MvaFunc_e ( 3 ) ), "unsupported filter type '(filter-type-6)' on int column" },
		{ Null ( "tag", true ), "2" },
		{ Null ( "tag", false ), "1 3 4" },
		{ Range ( "Tag", 1, 5 ), "unsupported filter type 'intrange' on string column" },
		// values within JSON; a document without the key never passes
		{ Range ( "j.p", 0, 15 ), "1" },
		{ Not ( Range ( "j.p", 0, 15 ) ), "2" },
		{ Range ( "j.p", 20, 20 ), "" },
		{ Range ( "j.p", 20, 21 ), "2" },
		{ Range ( "j[1]", 2, 2 ), "4" },
		{ Values ( "j.p", { 12, 20 } ), "1" },
		{ Not ( Values ( "j.p", { 12, 20 } ) ), "2" },
		{ Values ( "j.a", { 0 } ), "1 2" },
		{ String ( "j.s", "red" ), "1" },
		{ Null ( "j.p", true ), "3 4" },
		{ Null ( "j.p", false ), "1 2" },
		{ Null ( "j", false ), "1 2 3 4" },
		{ Range ( "j", 1, 5 ), "unsupported filter type 'intrange' on JSON column" },
		// numbers and expressions
		{ Values ( "gid", {} ), "" },
		{ Values ( "price", { 9 } ), "4" },
		{ Values ( "price", { 1, 9 } ), "unsupported filter type 'intvalues' on float column" },
		{ Range ( "GID", 10, 20 ), "1 2" },
		{ Range ( "gid/4", 3, 6 ), "2" },
		{ Values ( "gid/4", { 2, 5 } ), "2" },
		{ Range ( "length(cats)", 2, 9 ), "1 4" },
		{ Range ( "(cats)", 4, 9 ), "this filter type on expressions is not implemented yet" },
		{ Range ( "substring_index(tag,'.',1)", 0, 9 ), "this filter type on expressions is not implemented yet" },
		{ String ( "substring_index(tag,'.',1)", "a" ), "3" },
		{ Null ( "gid+1", true ), "" },
		{ Filter ( "gid=10 OR gid=20 AND price>5", FILTER_EXPRESSION ), "1" },
		{ Filter ( "cats", FILTER_EXPRESSION ), "1 3 4" },
		{ Filter ( "to_string(gid)", FILTER_EXPRESSION ), "filter expression must evaluate to integer or float" },
		{ Range ( "gid*", 1, 2 ), "no such filter attribute 'gid*'" },
	};
	for ( size_t i = 0; i < std::size ( dCases ); i++ )
		EXPECT_EQ ( dCases[i].m_sResult, Pass ( { dCases[i].m_tFilter } ) )
			<< i << " " << dCases[i].m_tFilter.m_sAttrName.cstr ();

	// The same condition passes document 1 under the default collation, which ignores case.
	EXPECT_EQ ( "", Pass ( { String ( "tag", "ALPHA" ) }, VEX_COLLATION_BINARY ) );
	// Called for the warning alone; what passes has been checked in the table.
	Pass ( { Range ( "cats", 4, 9 ) } );
	EXPECT_STREQ ( "suggest an explicit ANY()/ALL() around a filter on MVA column", m_sWarning.cstr () );
	Pass ( { Range ( "cats", 4, 9, MVA_FUNC_ANY ) } );
	EXPECT_STREQ ( "", m_sWarning.cstr () );
}

// Values of documents and of conditions, few and many, in any order, against sets of them.
TEST ( FilterLists, PassWhatSetsHaveInCommon )
{
	using Set_t = std::set<int64_t>;
	// Three columns hold the same set of numbers: as 32-bit values, as 64-bit values and as words
	// in a text.
	CVexSchema tSchema;
	tSchema.AddAttr ( { "narrow", VEX_ATTR_UINT32SET }, false );
	tSchema.AddAttr ( { "wide", VEX_ATTR_INT64SET }, false );
	tSchema.AddAttr ( { "tags", VEX_ATTR_STRING }, false );
	// A fixed seed, so that a failure comes back on the next run.
	std::mt19937 tRandom ( 1 );
	int iPassed = 0;
	for ( int iRound = 0; iRound < 3000; iRound++ )
	{
		// A power of two from 2 to 4096. Small ranges make the two sets overlap often, large ones
		// seldom.
		const uint32_t uRange = 2u << tRandom () % 12;
		const auto fnSet = [&]
		{
			Set_t dSet;
			// Draws between 0 and 255 numbers, with small counts favoured. An empty set is common
			// on purpose, and repeated numbers fall together in the set.
			for ( uint32_t uLeft = tRandom () % ( 1u << tRandom () % 9 ); uLeft; uLeft-- )
				dSet.insert ( tRandom () % uRange );
			return dSet;
		};
		const Set_t dDocument = fnSet ();
		const Set_t dListed = fnSet ();

		// Lists are stored as a count followed by the values. The first word is a filler, since
		// offset 0 has to stay free to mean no list. The set { 3, 5 } gives 0, 2, 3, 5 and then,
		// for the wide column, 4, 3, 1, 5, 1, with uWide = 4.
		std::vector<uint32_t> dPool = { 0, uint32_t ( dDocument.size () ) };
		dPool.insert ( dPool.end (), dDocument.begin (), dDocument.end () );
		const uint32_t uWide = uint32_t ( dPool.size () );
		// The count is in 32-bit words, two for each wide value.
		dPool.push_back ( uint32_t ( dDocument.size () * 2 ) );
		std::string sTags;
		for ( int64_t iValue : dDocument )
		{
			// Low word first. The high word 1 puts wide values above 32 bits, so a filter that cut
			// them short would fail here: 3 becomes 4294967299.
			dPool.insert ( dPool.end (), { uint32_t ( iValue ), 1 } );
			sTags += std::to_string ( iValue ) + " ";
		}
		// Byte 0 is a filler for the same reason as in the pool. The packed length starts at byte
		// 1, the vector is cut to the bytes it took, and the text follows.
		std::vector<uint8_t> dStrings ( 4 );
		dStrings.resize ( size_t ( 1 + vexPackStrlen ( &dStrings[1], int ( sTags.size () ) ) ) );
		dStrings.insert ( dStrings.end (), sTags.begin (), sTags.end () );
		std::vector<uint32_t> dRow ( size_t ( tSchema.GetStaticSize () ) );
		const uint32_t dOffsets[] = { 1, uWide, 1 };
		// For an empty set all three offsets stay 0, which is how a row says that it has no value.
		for ( int i = 0; i < 3 && !dDocument.empty (); i++ )
			vexSetRowAttr ( dRow.data (), tSchema.GetAttr ( i ).m_tLocator, dOffsets[i] );
		CVexMatch tMatch;
		tMatch.m_pStatic = dRow.data ();

		const auto fnHas = [] ( const Set_t & dSet ) { return [&] ( int64_t i ) { return dSet.contains ( i ); }; };
		const bool bAny = std::ranges::any_of ( dDocument, fnHas ( dListed ) );
		// ALL over numbers asks whether every value of the document is listed, and a document
		// without values does not pass.
		const bool bAll = !dDocument.empty () && std::ranges::all_of ( dDocument, fnHas ( dListed ) );
		// ALL over words asks the other way round, whether the document has every listed word.
		// With { 3, 5 } in the document and { 3, 5, 9 } listed, bAll is true and bAllTags false.
		// An empty list passes here even with an empty document.
		const bool bAllTags = std::ranges::all_of ( dListed, fnHas ( dDocument ) );
		std::vector<int64_t> dValues ( dListed.begin (), dListed.end () );
		// Odd rounds shuffle the values and even ones leave them sorted, so the filters may not
		// rely on sorted input.
		if ( iRound % 2 )
			std::shuffle ( dValues.begin (), dValues.end (), tRandom );
		const auto fnFilter = [&] ( const char * sAttr, MvaFunc_e eFunc )
		{
			CVexFilterSettings tFilter = Values ( sAttr, {}, eFunc );
			// The first letter of the column decides: words for "tags", numbers moved up by 1 <<
			// 32 for "wide" to match the high word in the pool, plain numbers for "narrow".
			for ( int64_t iValue : dValues )
				if ( sAttr[0] == 't' )
					tFilter.m_dStrings.Add ( std::to_string ( iValue ).c_str () );
				else
					tFilter.m_dValues.Add ( iValue + ( sAttr[0] == 'w' ? 1ll << 32 : 0 ) );
			tFilter.m_eType = sAttr[0] == 't' ? FILTER_STRINGLIST : FILTER_INTVALUES;
			return tFilter;
		};
		// Asks the ANY question through an expression, such as in(narrow,3,5). With nothing listed
		// there is no such call to write, so the constant 0 stands for "passes nothing".
		const auto fnIn = [&] ( const char * sAttr )
		{
			std::string sExpr = "in(" + std::string ( sAttr );
			for ( int64_t iValue : dValues )
				sExpr += "," + std::to_string ( iValue + ( sAttr[0] == 'w' ? 1ll << 32 : 0 ) );
			return Filter ( dValues.empty () ? "0" : ( sExpr + ")" ).c_str (), FILTER_EXPRESSION );
		};
		// Made after the pool and the strings are complete, because it keeps raw pointers into
		// them.
		CreateFilterContext_t tCtx;
		tCtx.m_pSchema = &tSchema;
		tCtx.m_pMvaPool = dPool.data ();
		tCtx.m_pStrings = dStrings.data ();
		for ( const auto & [tFilter, bExpected] : std::initializer_list<std::pair<CVexFilterSettings, bool>>{
				  { fnFilter ( "narrow", MVA_FUNC_ANY ), bAny }, { fnFilter ( "wide", MVA_FUNC_ANY ), bAny },
				  { fnFilter ( "narrow", MVA_FUNC_ALL ), bAll }, { fnFilter ( "wide", MVA_FUNC_ALL ), bAll },
				  { fnFilter ( "tags", MVA_FUNC_ANY ), bAny }, { fnFilter ( "tags", MVA_FUNC_ALL ), bAllTags },
				  { fnIn ( "narrow" ), bAny }, { fnIn ( "wide" ), bAny } } )
			for ( const CVexFilterSettings & tOne : { tFilter, Not ( tFilter ) } )
			{
				CVexString sError;
				const std::unique_ptr<IVexFilter> pFilter ( vexCreateFilter ( tOne, tCtx, sError ) );
				ASSERT_TRUE ( pFilter ) << sError.scstr ();
				// A negated filter has to give the exact opposite, also for empty documents and
				// empty lists.
				ASSERT_EQ ( bExpected != tOne.m_bExclude, pFilter->Eval ( tMatch ) )
					<< iRound << " " << tOne.m_sAttrName.cstr () << " " << tOne.m_eMvaFunc;
			}
		iPassed += bAny;
	}
	// Guards the generator: if nearly all rounds passed or nearly all failed, the comparisons
	// above would prove little.
	EXPECT_GT ( iPassed, 500 );
	EXPECT_LT ( iPassed, 2500 );
}

TEST_F ( FilterKinds, FollowsOnlySoundTrees )
{
	const vex::Vector_T<CVexFilterSettings> dFilters = {
		Values ( "gid", { 10 } ), Range ( "price", 9, 10 ), Range ( "@id", 0, 3 ) };
	// The leaves take places 0 to 2 of the tree, so the first inner node of a test is number 3.
	// The members are left child, right child, filter number and whether the node is an OR.
	const FilterTreeItem_t dLeaves[] = { { -1, -1, 0, false }, { -1, -1, 1, false }, { -1, -1, 2, false } };
	const auto fnPass = [&] ( std::initializer_list<FilterTreeItem_t> dInner )
	{
		vex::Vector_T<FilterTreeItem_t> dTree;
		dTree.Append ( { dLeaves, 3 } );
		for ( const FilterTreeItem_t & tItem : dInner )
			dTree.Add ( tItem );
		return Pass ( dFilters, VEX_COLLATION_LIBC_CI, dTree );
	};
	// Node 3 is "gid is 10 or price in 9..10", which passes 1, 3 and 4. Node 4, the root, joins it
	// with "id in 0..3" and drops 4.
	EXPECT_EQ ( "1 3", fnPass ( { { 0, 1, -1, true }, { 3, 2, -1, false } } ) );
	// In turn: a node that is its own child, one child used twice, a child beyond the end, a right
	// child left out, and a node with children that also names a filter, whose number 3 is beyond
	// the three given.
	for ( const FilterTreeItem_t & tRoot : std::initializer_list<FilterTreeItem_t>{ { 3, 3, -1, false },
			  { 0, 0, -1, false }, { 0, 4, -1, false }, { 0, -1, -1, false }, { 0, 1, 3, false } } )
		EXPECT_EQ ( "malformed filter tree", fnPass ( { tRoot } ) );
}

TEST_F ( FilterKinds, WaitsForTheWeightOnlyWhereThereIsOne )
{
	// Documents 1 to 4 get the weights 0 to 3, doubled 0, 2, 4 and 6, so the range 2..4 passes 2
	// and 3.
	for ( int i = 0; i < ExprDocuments_c::COUNT; i++ )
		m_tDocs.m_dMatches[i].m_iWeight = i;
	EXPECT_EQ ( "weight 2 3", Pass ( { Range ( "weight()*2", 2, 4 ) }, VEX_COLLATION_LIBC_CI, {}, false ) );
	// Without words the condition is still evaluated, since weight()*2 is more than the bare
	// weight, but it does not wait in a filter of its own.
	EXPECT_EQ ( "2 3", Pass ( { Range ( "weight()*2", 2, 4 ) } ) );
}

TEST_F ( FilterKinds, TakesValuesFromUserVariables )
{
	const CVexFilterSettings tFilter = String ( "gid", "@some", FILTER_USERVAR );
	// Relies on the hook being null at the start, which is why this test resets it further down.
	EXPECT_EQ ( "no global variables found", Pass ( { tFilter } ) );
	g_pUservarsHook = [] ( const CVexString & sName ) -> UservarIntSet_c *
	{
		if ( sName != "@some" )
			return nullptr;
		// The new set goes to the caller with its one reference; the filter code takes that over
		// and frees it in the end.
		auto * pValues = new UservarIntSet_c;
		for ( int iValue : { 10, 30 } )
			pValues->Add ( iValue );
		return pValues;
	};
	EXPECT_EQ ( "1 3", Pass ( { tFilter } ) );
	EXPECT_EQ ( "undefined global variable '@none'", Pass ( { String ( "gid", "@none", FILTER_USERVAR ) } ) );

	// the context of a search keeps the values as long as the filters
	const vex::Vector_T<CVexFilterSettings> dFilters = { tFilter, Range ( "cats", 0, 9 ) };
	const CVexQuery tQuery;
	CVexQueryContext tSearch ( tQuery );
	CVexString sError, sWarning;
	{
		// The block ends the creation context before the filter is used, so the values survive
		// only if the search has taken them over.
		CreateFilterContext_t tCtx;
		tCtx.m_pFilters = &dFilters;
		tCtx.m_pSchema = &m_tDocs.m_tSchema;
		ASSERT_TRUE ( tSearch.CreateFilters ( tCtx, sError, sWarning ) );
	}
	// Puts the global back for other tests, and shows that the filter does not ask for the
	// variable again.
	g_pUservarsHook = nullptr;
	// The filters were made without a pool, so the condition on "cats" can be evaluated only after
	// this call.
	tSearch.SetMVAPool ( m_tDocs.m_dMva.Begin (), false );
	// Document 3 has gid 30, which is in the variable's set, and a cat within 0..9.
	EXPECT_TRUE ( tSearch.m_pFilter->Eval ( m_tDocs.m_dMatches[2] ) );
	// One reference is left, that of the search, now that the creation context is gone.
	EXPECT_EQ ( 1, tSearch.m_dUserVals[0]->GetRefcount () );
	EXPECT_STREQ ( "suggest an explicit ANY()/ALL() around a filter on MVA column", sWarning.cstr () );
}
