/*
 * Turns the JSON fields of a request into the engine's query and the settings kept beside it. The
 * constructor of SearchQuery_t leads through the work and leaves ranking, filters, order and
 * overrides to one helper each. None of them returns an error: a wrong field is noted with Fail
 * and reading goes on, so the caller has to ask Finish before it uses the query. Objects inside
 * the request are read through a Request_c of their own, whose error is passed on with the name of
 * the field in front.
 */
#include "probe/search_query.h"

#include "base/format.h"
#include "base/plugin_host.h"

#include <algorithm>
#include <string>

namespace
{
/// A name of a request and what it stands for.
struct NamedValue_t
{
	const char * m_sName;
	// An int, so that one kind of table serves different enums and also bool, as for
	// "sort_method".
	int m_iValue;
};
} // namespace

// A missing field gives the default without complaint; an unknown name also gives the default, but
// fails the request.
template <typename ENUM, size_t COUNT>
static ENUM TakeNamed (
	Request_c & tRequest, const char * sField, const NamedValue_t ( &dNames )[COUNT], ENUM eDefault )
{
	if ( !tRequest.Has ( sField ) )
		return eDefault;
	const CVexString sName = tRequest.Text ( sField );
	for ( const NamedValue_t & tName : dNames )
		if ( sName == tName.m_sName )
			return ENUM ( tName.m_iValue );
	tRequest.Fail ( vexFormat ( "unknown %s '%s'", sField, sName.scstr () ) );
	return eDefault;
}

/// Runs fnRead for each object of a list, and passes its errors on.
template <typename FN> static void ForEachObject ( Request_c & tRequest, const char * sField, FN fnRead )
{
	const cJSON * pList = tRequest.List ( sField );
	for ( const cJSON * pItem = pList ? pList->m_pChild : nullptr; pItem; pItem = pItem->m_pNext )
	{
		Request_c tItem ( pItem );
		fnRead ( tItem );
		CVexString sError;
		// Asked only after fnRead has taken the fields of the object. A faulty object does not
		// stop the loop, so those after it are read too.
		if ( !tItem.Finish ( sError ) )
			tRequest.Fail ( vexFormat ( "%s: %s", sField, sError.cstr () ) );
	}
}

/// Both ends of a range; null leaves one open.
static void ReadRange ( Request_c & tRequest, const char * sField, CVexFilterSettings & tFilter )
{
	const cJSON * pRange = tRequest.List ( sField );
	// The type of tFilter must be set before the call, because it decides between the float and
	// the integer bounds.
	if ( cJSON_GetArraySize ( pRange ) != 2 )
		return tRequest.Fail ( vexFormat ( "%s has a lower and an upper bound", sField ) );
	for ( bool bMax : { false, true } )
	{
		// The flag doubles as the index: false is element 0, the lower bound, and true is element
		// 1. So [3, null] as an integer range sets m_iMinValue to 3 and m_bOpenRight. A float
		// range also takes whole numbers, while an integer range takes what IntegerOf accepts.
		const cJSON * pBound = cJSON_GetArrayItem ( pRange, bMax );
		if ( cJSON_IsNull ( pBound ) )
			( bMax ? tFilter.m_bOpenRight : tFilter.m_bOpenLeft ) = true;
		else if ( tFilter.m_eType == FILTER_FLOATRANGE && cJSON_IsNumeric ( pBound ) )
			( bMax ? tFilter.m_fMaxValue : tFilter.m_fMinValue ) =
				cJSON_IsInteger ( pBound ) ? float ( pBound->m_iValue ) : float ( pBound->m_fValue );
		else if ( tFilter.m_eType == FILTER_FLOATRANGE ||
				  !IntegerOf ( pBound, bMax ? tFilter.m_iMaxValue : tFilter.m_iMinValue ) )
			tRequest.Fail ( vexFormat ( "%s has bounds of another type", sField ) );
	}
}

CVexFilterSettings ReadFilter ( Request_c & tRequest )
{
	CVexFilterSettings tFilter;
	tFilter.m_sAttrName = tRequest.Text ( "attr" );
	int iConditions = 0;
	// Counts the condition and sets its type in one step. With two conditions the later one would
	// win, but the count then fails the request.
	const auto fnHas = [&] ( const char * sField, FilterType_e eType )
	{
		if ( !tRequest.Has ( sField ) )
			return false;
		iConditions++;
		tFilter.m_eType = eType;
		return true;
	};
	if ( fnHas ( "values", FILTER_INTVALUES ) )
	{
		// A list such as [5, 3, 5] is kept as 3, 5.
		tRequest.Integers ( "values", tFilter.m_dValues );
		tFilter.m_dValues.Uniq ();
	}
	if ( fnHas ( "range", FILTER_INTRANGE ) )
		ReadRange ( tRequest, "range", tFilter );
	if ( fnHas ( "float_range", FILTER_FLOATRANGE ) )
		ReadRange ( tRequest, "float_range", tFilter );
	if ( fnHas ( "string", FILTER_STRING ) )
		tFilter.m_dStrings.Add ( tRequest.Text ( "string" ) );
	if ( fnHas ( "strings", FILTER_STRINGLIST ) )
		tRequest.Texts ( "strings", tFilter.m_dStrings );
	// Being present makes this a condition, so false is not the same as leaving the field out.
	if ( fnHas ( "null", FILTER_NULL ) )
		tFilter.m_bIsNull = tRequest.Flag ( "null" );
	if ( fnHas ( "uservar", FILTER_USERVAR ) )
		tFilter.m_dStrings.Add ( tRequest.Text ( "uservar" ) );
	// This condition has no value of its own, so the field can only be true.
	if ( fnHas ( "expr", FILTER_EXPRESSION ) && !tRequest.Flag ( "expr" ) )
		tRequest.Fail ( "expr is true or left out" );
	if ( iConditions != 1 )
		tRequest.Fail ( "a filter has one condition" );

	tFilter.m_bExclude = tRequest.Flag ( "exclude" );
	// Both bounds become strict at once; there is no way to ask for just one.
	if ( tRequest.Flag ( "exclusive" ) )
		tFilter.m_bHasEqualMin = tFilter.m_bHasEqualMax = false;
	static constexpr NamedValue_t dMva[] = { { "any", MVA_FUNC_ANY }, { "all", MVA_FUNC_ALL } };
	tFilter.m_eMvaFunc = TakeNamed ( tRequest, "mva", dMva, MVA_FUNC_NONE );
	return tFilter;
}

void ReadFilters (
	Request_c & tRequest, vex::Vector_T<CVexFilterSettings> & dFilters, vex::Vector_T<FilterTreeItem_t> & dTree )
{
	ForEachObject ( tRequest, "filters", [&] ( Request_c & tItem ) { dFilters.Add ( ReadFilter ( tItem ) ); } );
	ForEachObject ( tRequest, "tree",
		[&] ( Request_c & tItem )
		{
			FilterTreeItem_t tNode;
			// Positions in a list start at 0, so -1 stands for a link that is not given.
			tNode.m_iFilterItem = tItem.Int ( "filter", -1 );
			tNode.m_iLeft = tItem.Int ( "left", -1 );
			tNode.m_iRight = tItem.Int ( "right", -1 );
			tNode.m_bOr = tItem.Flag ( "or" );
			dTree.Add ( tNode );
		} );
}

static void ReadRanking ( Request_c & tRequest, CVexQuery & tQuery )
{
	const CVexString sRanker = tRequest.Text ( "ranker", "proximity_bm25" );
	// Goes through the names of the built-in rankers, which come before VEX_RANK_PLUGIN. Arriving
	// there means that none has matched, because a plugin is asked for by its own field.
	int iRanker = 0;
	while ( iRanker < VEX_RANK_PLUGIN && !( sRanker == vexGetRankerName ( EVexRankMode ( iRanker ) ) ) )
		iRanker++;
	if ( iRanker == VEX_RANK_PLUGIN )
		tRequest.Fail ( vexFormat ( "unknown ranker '%s'", sRanker.scstr () ) );
	tQuery.m_eRanker = EVexRankMode ( iRanker );
	tQuery.m_sRankerExpr = tRequest.Text ( "ranker_expr" );
	tQuery.m_sUDRankerOpts = tRequest.Text ( "ranker_options" );
	if ( tRequest.Has ( "ranker_plugin" ) )
	{
		vex::Vector_T<CVexString> dParts;
		CVexString sError;
		// The first part is the library and the second the name. A plugin that exists already is
		// not created again, so later requests can name it too. An empty sError here means that
		// the text was parsed but had too few parts.
		if ( !vexPluginParseSpec ( tRequest.Text ( "ranker_plugin" ), dParts, sError ) || dParts.GetLength () < 2 )
			tRequest.Fail ( sError.IsEmpty () ? "ranker_plugin is library:name" : sError );
		else if ( !vexPluginExists ( PLUGIN_RANKER, dParts[1].cstr () ) &&
				  !vexPluginCreate ( dParts[0].cstr (), PLUGIN_RANKER, dParts[1].cstr (), VEX_ATTR_NONE, sError ) )
			tRequest.Fail ( sError );
		else
		{
			// Replaces the ranker chosen by name above, so "ranker_plugin" wins over "ranker".
			tQuery.m_eRanker = VEX_RANK_PLUGIN;
			tQuery.m_sUDRanker = dParts[1];
		}
	}
	tQuery.m_bGlobalIDF = tRequest.Flag ( "global_idf" );
	tQuery.m_bPlainIDF = tRequest.Flag ( "plain_idf" );
	tQuery.m_bNormalizedTFIDF = tRequest.Flag ( "normalized_idf", true );

	const cJSON * pWeights = tRequest.Object ( "field_weights" );
	for ( const cJSON * pWeight = pWeights ? pWeights->m_pChild : nullptr; pWeight; pWeight = pWeight->m_pNext )
	{
		if ( !cJSON_IsInteger ( pWeight ) )
			tRequest.Fail ( "field_weights must be whole numbers" );
		tQuery.m_dFieldWeights.Add ( { pWeight->m_sKey, int ( pWeight->m_iValue ) } );
	}
}

static void ReadOrder ( Request_c & tRequest, CVexQuery & tQuery )
{
	if ( tRequest.Has ( "sort" ) )
	{
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = tRequest.Text ( "sort" );
	}
	// Read after "sort" and therefore stronger: if both are given, the numbered mode and "sort_by"
	// replace the order.
	if ( tRequest.Has ( "sort_mode" ) )
	{
		tQuery.m_eSort = EVexSortMode ( tRequest.Int ( "sort_mode" ) );
		tQuery.m_sSortBy = tRequest.Text ( "sort_by" );
	}
	static constexpr NamedValue_t dMethods[] = { { "pq", false }, { "kbuffer", true } };
	tQuery.m_bSortKbuffer = TakeNamed ( tRequest, "sort_method", dMethods, false );
	static constexpr NamedValue_t dCollations[] = { { "libc_ci", VEX_COLLATION_LIBC_CI },
		{ "libc_cs", VEX_COLLATION_LIBC_CS }, { "utf8_general_ci", VEX_COLLATION_UTF8_GENERAL_CI },
		{ "binary", VEX_COLLATION_BINARY } };
	tQuery.m_eCollation = TakeNamed ( tRequest, "collation", dCollations, VEX_COLLATION_LIBC_CI );
	tQuery.m_iRandSeed = tRequest.Integer ( "random_seed", -1 );

	tQuery.m_sGroupBy = tRequest.Text ( "group" );
	tQuery.m_eGroupFunc = EVexGroupFunc ( tRequest.Int ( "group_func", VEX_GROUPBY_ATTR ) );
	tQuery.m_sGroupSortBy = tRequest.Text ( "group_sort", "@groupby desc" );
	tQuery.m_iGroupbyLimit = tRequest.Int ( "group_n", 1 );
	tQuery.m_sGroupDistinct = tRequest.Text ( "distinct" );
}

static void ReadOverrides ( Request_c & tRequest, CVexQuery & tQuery )
{
	ForEachObject ( tRequest, "overrides",
		[&] ( Request_c & tItem )
		{
			// The reference points into m_dOverrides and stays valid because nothing is added to
			// that vector until this object is read.
			CVexAttrOverride & tOverride = tQuery.m_dOverrides.Add ();
			tOverride.m_sAttr = tItem.Text ( "attr" );
			const cJSON * pValues = tItem.Object ( "values" );
			for ( const cJSON * p = pValues ? pValues->m_pChild : nullptr; p; p = p->m_pNext )
			{
				int64_t iValue = 0;
				if ( !IntegerOf ( p, iValue ) )
					tItem.Fail ( "overrides are whole numbers" );
				// Keys in JSON are text, so the document number is parsed from it: {"4": 9} gives
				// document 4 the value 9. A negative value keeps its bits as an unsigned number.
				tOverride.m_dValues.Add ( { strtoull ( p->m_sKey, nullptr, 10 ), uint64_t ( iValue ) } );
			}
			// The keys arrive in the order of the request, so they are sorted here.
			std::sort ( tOverride.m_dValues.begin (), tOverride.m_dValues.end () );
		} );
}

SearchQuery_t::SearchQuery_t ( Request_c & tRequest )
{
	m_sIndex = tRequest.Text ( "index" );
	m_tQuery.m_sQuery = tRequest.Text ( "query" );
	m_tQuery.m_sSelect = tRequest.Text ( "select", "*" );
	ReadRanking ( tRequest, m_tQuery );
	ReadFilters ( tRequest, m_tQuery.m_dFilters, m_tQuery.m_dFilterTree );
	ReadOrder ( tRequest, m_tQuery );
	ReadOverrides ( tRequest, m_tQuery );
	if ( const cJSON * pHaving = tRequest.Object ( "having" ) )
	{
		Request_c tItem ( pHaving );
		// Read like any other filter, but kept apart from the query; CreateSorter lends it to the
		// queue settings.
		m_pHaving = std::make_unique<CVexFilterSettings> ( ReadFilter ( tItem ) );
		CVexString sError;
		if ( !tItem.Finish ( sError ) )
			tRequest.Fail ( vexFormat ( "having: %s", sError.cstr () ) );
	}

	m_tQuery.m_iOffset = tRequest.Int ( "offset" );
	// Search_c starts at this offset when it indexes the rows, so a negative one must not get past
	// Finish.
	if ( m_tQuery.m_iOffset < 0 )
		tRequest.Fail ( "field 'offset' is out of range" );
	// Without the field the value that CVexQuery starts with stays in force, as for "max_matches"
	// below.
	m_tQuery.m_iLimit = tRequest.Int ( "limit", m_tQuery.m_iLimit );
	m_tQuery.m_iMaxMatches = tRequest.Int ( "max_matches", m_tQuery.m_iMaxMatches );
	m_tQuery.m_iCutoff = tRequest.Int ( "cutoff" );
	m_tQuery.m_uMaxQueryMsec = uint32_t ( tRequest.Int ( "max_query_time" ) );
	m_tQuery.m_bSimplify = tRequest.Flag ( "simplify" );
	m_tQuery.m_iExpandKeywords = tRequest.Int ( "expand_keywords" );
	m_tQuery.m_bReverseScan = tRequest.Flag ( "reverse_scan" );
	m_tQuery.m_bLowPriority = tRequest.Flag ( "low_priority" );

	vex::Vector_T<int64_t> dKilled;
	tRequest.Integers ( "kill", dKilled );
	// Converted before Uniq so that the order is that of unsigned numbers: -1 would become the
	// largest value and come last.
	for ( int64_t iId : dKilled )
		m_dKilled.Add ( uint64_t ( iId ) );
	m_dKilled.Uniq ();
	m_iIndexWeight = tRequest.Int ( "index_weight", 1 );
	m_bLocalDF = tRequest.Flag ( "local_df" );
	m_bExplain = tRequest.Flag ( "explain" );
	m_bStats = tRequest.Flag ( "stats" );
	// the engine counts what it reads only for a query whose predicted time has a limit
	if ( m_bStats )
		m_tQuery.m_iMaxPredictedMsec = INT_MAX;
}
