#include "query/expr/expr_fixture.h"
#include "query/filter_factory.h"
#include "query/query_context.h"

#include <gtest/gtest.h>

#include <memory>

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
		tCtx.m_bScan = bScan;
		CVexString sError;
		const bool bCreated = vexCreateFilters ( tCtx, sError );
		m_sWarning = tCtx.m_sWarning.scstr ();
		if ( !bCreated )
			return sError.scstr ();
		std::string sPassed = tCtx.m_pWeightFilter ? "weight" : "";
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
	const struct
	{
		CVexFilterSettings m_tFilter;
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

	EXPECT_EQ ( "", Pass ( { String ( "tag", "ALPHA" ) }, VEX_COLLATION_BINARY ) );
	Pass ( { Range ( "cats", 4, 9 ) } );
	EXPECT_STREQ ( "suggest an explicit ANY()/ALL() around a filter on MVA column", m_sWarning.cstr () );
	Pass ( { Range ( "cats", 4, 9, MVA_FUNC_ANY ) } );
	EXPECT_STREQ ( "", m_sWarning.cstr () );
}

TEST_F ( FilterKinds, FollowsOnlySoundTrees )
{
	const vex::Vector_T<CVexFilterSettings> dFilters = {
		Values ( "gid", { 10 } ), Range ( "price", 9, 10 ), Range ( "@id", 0, 3 ) };
	const FilterTreeItem_t dLeaves[] = { { -1, -1, 0, false }, { -1, -1, 1, false }, { -1, -1, 2, false } };
	const auto fnPass = [&] ( std::initializer_list<FilterTreeItem_t> dInner )
	{
		vex::Vector_T<FilterTreeItem_t> dTree;
		dTree.Append ( { dLeaves, 3 } );
		for ( const FilterTreeItem_t & tItem : dInner )
			dTree.Add ( tItem );
		return Pass ( dFilters, VEX_COLLATION_LIBC_CI, dTree );
	};
	EXPECT_EQ ( "1 3", fnPass ( { { 0, 1, -1, true }, { 3, 2, -1, false } } ) );
	for ( const FilterTreeItem_t & tRoot : std::initializer_list<FilterTreeItem_t>{ { 3, 3, -1, false },
			  { 0, 0, -1, false }, { 0, 4, -1, false }, { 0, -1, -1, false }, { 0, 1, 3, false } } )
		EXPECT_EQ ( "malformed filter tree", fnPass ( { tRoot } ) );
}

TEST_F ( FilterKinds, WaitsForTheWeightOnlyWhereThereIsOne )
{
	for ( int i = 0; i < ExprDocuments_c::COUNT; i++ )
		m_tDocs.m_dMatches[i].m_iWeight = i;
	EXPECT_EQ ( "weight 2 3", Pass ( { Range ( "weight()*2", 2, 4 ) }, VEX_COLLATION_LIBC_CI, {}, false ) );
	EXPECT_EQ ( "2 3", Pass ( { Range ( "weight()*2", 2, 4 ) } ) );
}

TEST_F ( FilterKinds, TakesValuesFromUserVariables )
{
	const CVexFilterSettings tFilter = String ( "gid", "@some", FILTER_USERVAR );
	EXPECT_EQ ( "no global variables found", Pass ( { tFilter } ) );
	g_pUservarsHook = [] ( const CVexString & sName ) -> UservarIntSet_c *
	{
		if ( sName != "@some" )
			return nullptr;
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
		CreateFilterContext_t tCtx;
		tCtx.m_pFilters = &dFilters;
		tCtx.m_pSchema = &m_tDocs.m_tSchema;
		ASSERT_TRUE ( tSearch.CreateFilters ( tCtx, sError, sWarning ) );
	}
	g_pUservarsHook = nullptr;
	tSearch.SetMVAPool ( m_tDocs.m_dMva.Begin (), false );
	EXPECT_TRUE ( tSearch.m_pFilter->Eval ( m_tDocs.m_dMatches[2] ) );
	EXPECT_EQ ( 1, tSearch.m_dUserVals[0]->GetRefcount () );
	EXPECT_STREQ ( "suggest an explicit ANY()/ALL() around a filter on MVA column", sWarning.cstr () );
}
