/*
 * Builds a sorter from a query and moves what it kept into a result. Factory_c works on its own
 * copy of the index schema: it adds the columns of the select list, then those of grouping, then
 * resolves the order of matches and, with groups, the order of groups and HAVING. Each step looks
 * up columns that earlier ones added, so their sequence matters, and the first failure leaves its
 * message in the settings and ends the work. At the end the sorter gets both comparator states and
 * takes over the schema. vexFlattenQueue is for after the search.
 */
#include "sort/sorter_factory.h"

#include "base/random.h"
#include "query/collation.h"
#include "query/expr/attribute_nodes.h"
#include "query/expr/build_expr.h"
#include "sort/group_by_setup.h"
#include "sort/group_sorters.h"
#include "sort/plain_queues.h"
#include "sort/sort_clause.h"
#include "sort/sort_key_columns.h"
#include "sort/update_queue.h"

namespace
{
/// 8 rows for each match must fit an int.
constexpr int MAX_MAX_MATCHES = INT32_MAX / 8;

// The count and the distinct count are recognized by their text, as they need not carry an
// aggregate function.
bool HasAggregates ( const vex::Vector_T<CVexQueryItem> & dItems )
{
	return std::any_of ( dItems.begin (), dItems.end (),
		[] ( const CVexQueryItem & tItem )
		{ return tItem.m_eAggrFunc != VEX_AGGR_NONE || tItem.m_sExpr == "count(*)" || tItem.m_sExpr == "@distinct"; } );
}

// Good for one Create: success gives the schema away, while after a failure the copy is freed
// along with the factory.
class Factory_c
{
public:
	explicit Factory_c ( VexQueueSettings_t & tSettings )
		: m_tSettings ( tSettings ), m_tQuery ( tSettings.m_tQuery ), m_pSchema ( new CVexRsetSchema )
	{
		*m_pSchema = tSettings.m_tSchema;
	}

	IVexMatchSorter * Create ()
	{
		if ( m_tQuery.m_iMaxMatches < 1 || m_tQuery.m_iMaxMatches > MAX_MAX_MATCHES )
		{
			(void)Fail ( "max_matches must be from 1 to %d (got %d)", MAX_MAX_MATCHES, m_tQuery.m_iMaxMatches );
			return nullptr;
		}
		if ( !SetupColumns () || !SetupGroups () || !SetupMatchOrder () || ( m_bGroups && !SetupGroupOrder () ) )
			return nullptr;

		// A plain head has a grouper, yet it gets an ordinary queue, and its order of matches
		// keeps the keys that read aggregates.
		const bool bGroupSorter = m_bGroups && !m_bPlainHead;
		IVexMatchSorter * pSorter = bGroupSorter
										? CreateGroupSorter ( m_eMatchFunc, m_eGroupFunc, m_tQuery.m_iMaxMatches,
											  m_tQuery.m_iGroupbyLimit, m_tGroup, IsNotified () )
										: CreateQueue ();
		if ( !pSorter )
		{
			(void)Fail ( "internal error: unhandled sorting mode (match-sort=%d, group=%d, group-sort=%d)",
				m_eMatchFunc, bGroupSorter, m_eGroupFunc );
			return nullptr;
		}

		// Both orders compare strings by the query's collation. This is set before the states are
		// handed over below.
		m_tMatchState.m_fnStrCmp = m_tGroupState.m_fnStrCmp = CmpFn ( m_tQuery.m_eCollation );
		pSorter->SetState ( m_tMatchState );
		pSorter->SetGroupState ( m_tGroupState );
		pSorter->SetSchema ( m_pSchema.Leak (), false );
		pSorter->m_bRandomize = m_bRandom;
		// A negative seed asks for a new random sequence; 0 and above give one that can be
		// repeated.
		if ( m_bRandom && m_tQuery.m_iRandSeed < 0 )
			vexAutoSrand ();
		else if ( m_bRandom )
			vexSrand ( uint32_t ( m_tQuery.m_iRandSeed ) );
		// These two are written on success only; a caller that got null finds them unchanged.
		m_tSettings.m_bZonespanlist = m_bZonespanlist;
		m_tSettings.m_uPackedFactorFlags = m_uPackedFactorFlags;
		return pSorter;
	}

private:
	VexQueueSettings_t & m_tSettings;
	const CVexQuery & m_tQuery;
	CVexScopedPtr<CVexRsetSchema> m_pSchema;
	bool m_bZonespanlist = false;
	uint32_t m_uPackedFactorFlags = 0;
	bool m_bHasCount = false;
	bool m_bHasGroupByExpr = false;

	CVexGroupSorterSettings m_tGroup;
	vex::Vector_T<int> m_dGroupColumns;
	bool m_bGroups = false;
	bool m_bPlainHead = false; ///< the first of several queries that differ in their groups keeps plain matches

	EVexSortFunc m_eMatchFunc = FUNC_REL_DESC;
	EVexSortFunc m_eGroupFunc = FUNC_REL_DESC;
	CVexMatchComparatorState m_tMatchState;
	CVexMatchComparatorState m_tGroupState;
	// Tells a plain queue whether its order reads attributes.
	bool m_bUsesAttrs = false;
	bool m_bRandom = false;

	template <typename... ARGS> bool Fail ( const char * sFormat, const ARGS &... tArgs )
	{
		return vexFail ( m_tSettings.m_sError, sFormat, tArgs... );
	}
	bool IsNotified () const { return m_uPackedFactorFlags & VEX_FACTOR_ENABLE; }

	bool SetupColumns ()
	{
		ResultColumnsContext_t tCtx = { m_tQuery, m_tSettings.m_tSchema, *m_pSchema, m_tSettings.m_sError };
		tCtx.m_pProfiler = m_tSettings.m_pProfiler;
		tCtx.m_pHook = m_tSettings.m_pHook;
		tCtx.m_pExtra = m_tSettings.m_pExtra;
		tCtx.m_bComputeItems = m_tSettings.m_bComputeItems;
		// The context collects the flags; they are copied to the members below once the columns
		// are made, since later steps and the caller need them.
		if ( !vexAddResultColumns ( tCtx ) )
			return false;
		m_bZonespanlist = tCtx.m_bZonespanlist;
		m_uPackedFactorFlags = tCtx.m_uPackedFactorFlags;
		m_bHasCount = tCtx.m_bHasCount;
		m_bHasGroupByExpr = tCtx.m_bHasGroupByExpr;
		return true;
	}

	bool SetupGroups ()
	{
		// Aggregates without GROUP BY, as in "select count(*)", make one implicit group of all
		// matches.
		const bool bImplicit = m_tQuery.m_sGroupBy.IsEmpty () && HasAggregates ( m_tQuery.m_dItems );
		// A facet head stays plain if the aggregates are in m_dItems but not in m_dRefItems.
		m_bPlainHead = bImplicit && m_tQuery.m_bFacetHead && !HasAggregates ( m_tQuery.m_dRefItems );
		if ( !SetupGroupBy ( m_tQuery, *m_pSchema, bImplicit, m_tGroup, m_dGroupColumns, m_tSettings.m_sError ) )
			return false;
		m_bGroups = bool ( m_tGroup.m_pGrouper );
		if ( m_bHasGroupByExpr && !m_bGroups )
			return Fail ( "GROUPBY() is allowed only in GROUP BY queries" );
		// This needs m_bGroups, which has just been set from the grouper.
		if ( !CheckHaving () )
			return false;

		// A schema may already come with the columns of grouping; then they are used as they are
		// and FindGroupColumns checks them.
		if ( m_bGroups && m_pSchema->GetAttrIndex ( "@groupby" ) < 0 )
			AddGroupColumns ();
		return FindGroupColumns ();
	}

	bool CheckHaving ()
	{
		const CVexFilterSettings * pHaving = m_tSettings.m_pAggrFilter;
		if ( !pHaving || pHaving->m_sAttrName.IsEmpty () )
			return true;
		if ( !m_bGroups )
			return Fail ( "can not use HAVING without GROUP BY" );
		const CVexString sColumn = vexLowerColumn ( pHaving->m_sAttrName.View () );
		if ( vexIsGroupbyMagic ( sColumn ) )
			return true;
		// An alias passes if it stands for an aggregate or one of the special grouping names. With
		// "max(price) as m, price as p", m can be filtered by and p can not.
		const CVexQueryItem * pItem = FindItem ( sColumn );
		if ( pItem && ( pItem->m_eAggrFunc != VEX_AGGR_NONE || vexIsGroupbyMagic ( pItem->m_sExpr ) ) )
			return true;
		return Fail ( "can not use HAVING with attribute not related to GROUP BY" );
	}

	const CVexQueryItem * FindItem ( const CVexString & sAlias ) const
	{
		for ( const CVexQueryItem & tItem : m_tQuery.m_dItems )
			if ( tItem.m_sAlias == sAlias )
				return &tItem;
		return nullptr;
	}

	void AddGroupColumns ()
	{
		auto fnAdd = [this] ( const char * sName, EVexAttr eType )
		{
			CVexColumnInfo tCol ( sName, eType );
			// The values come from the sorter, not from an expression run on a match.
			tCol.m_eStage = VEX_EVAL_SORTER;
			m_pSchema->AddAttr ( tCol, true );
		};
		// the keys of all facets have the same width
		const bool bWide = m_tGroup.m_bMva64 || m_tQuery.m_bFacetHead || m_tQuery.m_bFacet;
		fnAdd ( "@groupby", bWide ? VEX_ATTR_BIGINT : m_tGroup.m_pGrouper->GetResultType () );
		fnAdd ( "@count", VEX_ATTR_BIGINT );
		if ( m_tGroup.m_bDistinct )
			fnAdd ( "@distinct", VEX_ATTR_INTEGER );
		if ( m_tGroup.m_bJson )
			fnAdd ( "@groupbystr", VEX_ATTR_JSON_FIELD );
	}

	// Checks the grouping columns and hands their locators to the group settings. Without @groupby
	// the locators stay unset, but a query that asks for a count still fails if there is no
	// @count.
	bool FindGroupColumns ()
	{
		const CVexColumnInfo * pGroupby = m_pSchema->GetAttr ( "@groupby" );
		const CVexColumnInfo * pCount = m_pSchema->GetAttr ( "@count" );
		const CVexColumnInfo * pDistinct = m_pSchema->GetAttr ( "@distinct" );
		if ( pGroupby )
		{
			if ( !pGroupby->m_tLocator.m_bDynamic )
				return Fail ( "invalid schema: @groupby must be dynamic" );
			if ( !pCount )
				return Fail ( "invalid schema: missing @count" );
			if ( !pCount->m_tLocator.m_bDynamic )
				return Fail ( "invalid schema: @count must be dynamic" );
			if ( !m_tGroup.m_bDistinct && pDistinct )
				return Fail ( "invalid schema: unexpected @distinct" );
			if ( m_tGroup.m_bDistinct && !pDistinct )
				return Fail ( "invalid schema: missing @distinct" );
			if ( pDistinct && !pDistinct->m_tLocator.m_bDynamic )
				return Fail ( "invalid schema: @distinct must be dynamic" );
			m_tGroup.m_tLocGroupby = pGroupby->m_tLocator;
			m_tGroup.m_tLocCount = pCount->m_tLocator;
			if ( pDistinct )
				m_tGroup.m_tLocDistinct = pDistinct->m_tLocator;
			// This one is optional: AddGroupColumns makes it just for JSON keys.
			if ( const CVexColumnInfo * pText = m_pSchema->GetAttr ( "@groupbystr" ) )
				m_tGroup.m_tLocGroupbyStr = pText->m_tLocator;
		}
		if ( m_bHasCount && !pCount )
			return Fail ( "invalid schema: Count(*) or @count is queried, but not available in the schema" );
		return true;
	}

	// Relevance, random order and "@expr" return early, since they need no columns prepared here.
	// The other modes fill m_tMatchState and go on to the common end, which drops keys of groups
	// and sets up sort columns.
	bool SetupMatchOrder ()
	{
		switch ( m_tQuery.m_eSort )
		{
		case VEX_SORT_RELEVANCE: return true;

		case VEX_SORT_ATTR_DESC:
		case VEX_SORT_ATTR_ASC:
		case VEX_SORT_TIME_SEGMENTS:
		{
			const int iAttr = m_pSchema->GetAttrIndex ( vexLowerColumn ( m_tQuery.m_sSortBy.View () ).cstr () );
			if ( iAttr < 0 )
				return Fail ( "sort-by attribute '%s' not found", m_tQuery.m_sSortBy.scstr () );
			if ( !vexSetSortColumn (
					 *m_pSchema, iAttr, m_tQuery.m_sSortBy.cstr (), 0, m_tMatchState, m_tSettings.m_sError ) )
				return false;
			m_eMatchFunc = m_tQuery.m_eSort == VEX_SORT_ATTR_DESC  ? FUNC_ATTR_DESC
						   : m_tQuery.m_eSort == VEX_SORT_ATTR_ASC ? FUNC_ATTR_ASC
																   : FUNC_TIMESEGS;
			break;
		}

		case VEX_SORT_EXTENDED:
			switch ( vexParseSortClause (
				m_tQuery, m_tQuery.m_sSortBy.scstr (), *m_pSchema, m_eMatchFunc, m_tMatchState, m_tSettings.m_sError ) )
			{
			case SORT_CLAUSE_ERROR: return false;
			case SORT_CLAUSE_RANDOM:
				// Random order is an order by weight, with m_bRandomize set on the sorter in
				// Create.
				m_bRandom = true;
				m_eMatchFunc = FUNC_REL_DESC;
				return true;
			case SORT_CLAUSE_OK: FindWeightKeys (); break;
			}
			break;

		case VEX_SORT_EXPR:
			m_tMatchState.m_eKeypart[0] = VEX_KEYPART_INT;
			m_tMatchState.m_tLocator[0] = m_pSchema->GetAttr ( "@expr" )->m_tLocator;
			m_tMatchState.m_eKeypart[1] = VEX_KEYPART_ID;
			// Bit 0 makes key 0, the expression, descend. Key 1, the id, has its bit clear and
			// ascends, so equal values go by the smaller id first.
			m_tMatchState.m_uAttrDesc = 1;
			m_eMatchFunc = FUNC_EXPR;
			m_bUsesAttrs = true;
			return true;

		default: return Fail ( "unknown sorting mode %d", m_tQuery.m_eSort );
		}

		const bool bWithinGroups = m_bGroups && !m_bPlainHead;
		if ( bWithinGroups )
			DropKeysOfGroups ();
		SetupSortColumns ( m_tMatchState, bWithinGroups );
		// The test relies on the enum, where key parts that read attributes start at
		// VEX_KEYPART_INT. It comes after the setup of sort columns, which can change the key part
		// of an expression.
		for ( EVexSortKeyPart eKey : m_tMatchState.m_eKeypart )
			m_bUsesAttrs |= eKey >= VEX_KEYPART_INT;
		return true;
	}

	/// A column that shows the weight is the weight, by which a search leaves out light documents. But groups are
	/// sorted by the column: their matches may have random weights instead.
	void FindWeightKeys ()
	{
		for ( int i = 0; i < CVexMatchComparatorState::MAX_ATTRS; i++ )
		{
			const int iAttr = m_tMatchState.m_dAttrs[i];
			if ( iAttr < 0 )
				continue;
			const CVexColumnInfo & tCol = m_pSchema->GetAttr ( iAttr );
			// An aggregate over the weight, such as its maximum, belongs to a group and is not the
			// weight of a match.
			if ( !tCol.m_pExpr || tCol.m_eAggrFunc != VEX_AGGR_NONE || !vexIsWeightNode ( *tCol.m_pExpr ) )
				continue;
			m_tMatchState.m_eKeypart[i] = VEX_KEYPART_WEIGHT;
			m_tMatchState.m_tLocator[i] = {};
			// With -1 the later steps pass this key over, so no column is prepared for it.
			m_tMatchState.m_dAttrs[i] = -1;
		}
	}

	/// All matches of a group are equal in what it counts, sums up and computes from that. For a group of all the first
	/// document stands, in any order.
	void DropKeysOfGroups ()
	{
		for ( int i = 0; i < CVexMatchComparatorState::MAX_ATTRS; i++ )
		{
			// An expression is judged by what it reads, other keys by their attribute. A key with
			// neither, such as the weight, is kept unless the group is implicit.
			const bool bOfGroup = m_tMatchState.m_dIsExpr[i]
									  ? vexReadsAggregates ( *m_pSchema, *m_tMatchState.m_tSubExpr[i] )
									  : m_tMatchState.m_dAttrs[i] >= 0 &&
											vexIsOfGroup ( m_pSchema->GetAttr ( m_tMatchState.m_dAttrs[i] ) );
			if ( !bOfGroup && !m_tGroup.m_bImplicit )
				continue;
			// The key is blanked in place and the others keep their positions. The sub key has to
			// go too, or SetupSortRemap would still make a column for it.
			m_tMatchState.m_eKeypart[i] = VEX_KEYPART_NONE;
			m_tMatchState.m_dAttrs[i] = -1;
			m_tMatchState.m_tSubKeys[i] = {};
			m_tMatchState.m_tSubExpr[i] = nullptr;
			m_tMatchState.m_dIsExpr[i] = false;
		}
	}

	/// Has everything that an order reads computed before matches are sorted.
	void SetupSortColumns ( CVexMatchComparatorState & tState, bool bOfGroups )
	{
		vex::Vector_T<int> dColumns;
		for ( int i = 0; i < CVexMatchComparatorState::MAX_ATTRS; i++ )
		{
			if ( tState.m_dAttrs[i] >= 0 )
			{
				dColumns.Add ( tState.m_dAttrs[i] );
				AddExtra ( tState.m_dAttrs[i] );
			}
			// An expression adds the columns it reads to the list, so that they too are ready in
			// time.
			if ( tState.m_tSubExpr[i] )
				tState.m_tSubExpr[i]->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
		}
		// This has to come before SetupSortRemap, which replaces the attributes in the state by
		// the new columns.
		PullDependenciesToPresort ( *m_pSchema, dColumns, bOfGroups );
		SetupSortRemap ( *m_pSchema, tState, bOfGroups );
	}

	void AddExtra ( int iAttr )
	{
		if ( m_tSettings.m_pExtra )
			m_tSettings.m_pExtra->Add ( m_pSchema->GetAttr ( iAttr ).m_sName );
	}

	bool SetupGroupOrder ()
	{
		switch ( vexParseSortClause ( m_tQuery, m_tQuery.m_sGroupSortBy.scstr (), *m_pSchema, m_eGroupFunc,
			m_tGroupState, m_tSettings.m_sError ) )
		{
		case SORT_CLAUSE_ERROR: return false;
		case SORT_CLAUSE_RANDOM: return Fail ( "groups can not be sorted by @random" );
		case SORT_CLAUSE_OK: break;
		}
		if ( m_tGroup.m_bDistinct )
		{
			const int iDistinct =
				m_pSchema->GetAttrIndex ( vexLowerColumn ( m_tQuery.m_sGroupDistinct.View () ).cstr () );
			// Distinct values are gathered match by match, when a value computed from the whole
			// group is not known yet.
			if ( m_pSchema->GetAttr ( iDistinct ).m_bAggregates )
				return Fail ( "can not count the values of '%s', which is computed from whole groups",
					m_tQuery.m_sGroupDistinct.cstr () );
			m_dGroupColumns.Add ( iDistinct );
		}
		for ( int iColumn : m_dGroupColumns )
			AddExtra ( iColumn );
		// The group key and the distinct value are read from single matches, hence false here; the
		// order of groups below may read aggregates, hence true.
		PullDependenciesToPresort ( *m_pSchema, m_dGroupColumns, false );
		SetupSortColumns ( m_tGroupState, true );
		return SetupHaving ();
	}

	bool SetupHaving ()
	{
		const CVexFilterSettings * pHaving = m_tSettings.m_pAggrFilter;
		if ( !pHaving || pHaving->m_sAttrName.IsEmpty () )
			return true;
		CVexString sColumn = vexLowerColumn ( pHaving->m_sAttrName.View () );
		// An alias that is no column is replaced by its expression. With "count(*) as c" and no
		// column c, HAVING on c becomes "count(*)" and then "@count".
		if ( m_pSchema->GetAttrIndex ( sColumn.cstr () ) < 0 )
			if ( const CVexQueryItem * pItem = FindItem ( sColumn ) )
				sColumn = pItem->m_sExpr;
		if ( sColumn == "groupby()" )
			sColumn = "@groupby";
		else if ( sColumn == "count(*)" )
			sColumn = "@count";
		m_tGroup.m_tHaving = *pHaving;
		m_tGroup.m_sHavingAttr = sColumn;
		// the sorter makes the filter, once over this schema and once over that of the finished result
		const std::unique_ptr<IVexSchema> pFinished ( vexCreateStandaloneSchema ( WithoutExpressions () ) );
		const auto fnCanFilter = [&] ( const IVexSchema & tSchema )
		{
			// The filter is made as a trial and freed at once. If it can not be made, the query
			// fails here and not during the search.
			return std::unique_ptr<IVexFilter> (
					   vexCreateAggrFilter ( *pHaving, sColumn, tSchema, m_tSettings.m_sError ) ) != nullptr;
		};
		return fnCanFilter ( *m_pSchema ) && fnCanFilter ( *pFinished );
	}

	/// A schema that is made of this one leaves the expressions alone, which read the rows as they are now.
	CVexSchema WithoutExpressions () const
	{
		CVexSchema tSchema;
		for ( int i = 0; i < m_pSchema->GetAttrsCount (); i++ )
		{
			CVexColumnInfo tCol = m_pSchema->GetAttr ( i );
			tCol.m_pExpr = nullptr;
			tSchema.AddAttr ( tCol, true );
		}
		return tSchema;
	}

	IVexMatchSorter * CreateQueue ()
	{
		// Updating goes before collecting when both are set, and neither looks at the order of
		// matches.
		if ( m_tSettings.m_pUpdate )
			return new CVexUpdateQueue (
				m_tQuery.m_iMaxMatches, m_tSettings.m_pUpdate, m_tQuery.m_bIgnoreNonexistent, m_tQuery.m_bStrict );
		if ( m_tSettings.m_pCollection )
			return new CVexCollectQueue ( m_tSettings.m_pCollection );
		return CreatePlainQueue (
			m_eMatchFunc, m_tQuery.m_bSortKbuffer, m_tQuery.m_iMaxMatches, m_bUsesAttrs, IsNotified () );
	}
};
} // namespace

IVexMatchSorter * vexCreateQueue ( VexQueueSettings_t & tSettings )
{
	// An error left from an earlier use of the string must not look like one of this call.
	tSettings.m_sError = "";
	return Factory_c ( tSettings ).Create ();
}

int vexFlattenQueue ( IVexMatchSorter * pSorter, CVexQueryResult * pResult, int iTag )
{
	// No sorter and an empty one are treated alike: the result stays untouched.
	if ( !pSorter || !pSorter->GetLength () )
		return 0;
	auto fnResize = [pResult] ( int64_t iCount )
	{
		CVexFixedVector<CVexMatch> dMatches ( iCount );
		// Matches are swapped into the new array, not copied. The smaller of the two sizes bounds
		// the loop, so it serves for growing and shrinking.
		for ( int64_t i = std::min ( iCount, pResult->m_dMatches.GetLength () ) - 1; i >= 0; i-- )
			dMatches[i].Swap ( pResult->m_dMatches[i] );
		pResult->m_dMatches.SwapData ( dMatches );
	};
	const int64_t iBefore = pResult->m_dMatches.GetLength ();
	const int iRoom = pSorter->GetLength ();
	fnResize ( iBefore + iRoom );
	// The sorter may write fewer matches than it announced, and the unused tail is cut off. With
	// 10 matches before, room for 5 and 3 written, the array goes to 15, then to 13, and 3 is
	// returned.
	const int iWritten = pSorter->Flatten ( pResult->m_dMatches.Begin () + iBefore, iTag );
	if ( iWritten < iRoom )
		fnResize ( iBefore + iWritten );
	return iWritten;
}

bool vexHasExpressions ( const CVexQuery & tQuery, const CVexSchema & tSchema )
{
	return std::any_of ( tQuery.m_dItems.begin (), tQuery.m_dItems.end (),
		[&] ( const CVexQueryItem & tItem )
		{
			// A plain "price" that the index has is a column; "price as p" is not, as the alias
			// differs, and neither is an aggregate of price.
			const bool bColumn = tItem.m_eAggrFunc == VEX_AGGR_NONE && tItem.m_sAlias == tItem.m_sExpr &&
								 tSchema.GetAttrIndex ( tItem.m_sExpr.cstr () ) >= 0;
			return !bColumn && !( tItem.m_sExpr == "*" ) && !vexIsGroupbyMagic ( tItem.m_sExpr );
		} );
}
