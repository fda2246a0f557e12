/*
 * Extends the schema of a result with the columns that a query computes, and decides at which
 * stage each is evaluated. Columns_c runs over one shared context: overrides, distance and sort
 * expression come first, then the select list, then the filters. Each step parses against the
 * schema that the earlier ones left, so their order matters. Hiding an index column shifts the
 * numbers of later ones, which is why the expressions are fixed up each time. Stages are moved
 * forward along the dependencies, as a column can't be computed before those it reads.
 */
#include "sort/result_columns.h"

#include "query/expr/build_expr.h"
#include "query/filter_factory.h"
#include "sort/geodist_key.h"
#include "sort/group_sorter_base.h"

#include <algorithm>

namespace
{
/// Columns that were added to a schema are its own, though it hands out constant ones only.
void SetStage ( CVexRsetSchema & tSchema, int iAttr, EVexEvalStage eStage )
{
	const_cast<CVexColumnInfo &> ( tSchema.GetAttr ( iAttr ) ).m_eStage = eStage;
}

/// These columns, and those that they are computed from.
vex::Vector_T<int> WithDependencies ( const IVexSchema & tSchema, vex::Vector_T<int> dColumns )
{
	// Duplicates go first, and the loop adds a column only when it is absent, so the list stays a
	// set and the loop ends. The length is read anew in each round, so added columns are followed
	// too: if 5 reads 4 and 4 reads 2, then {5} grows to {5, 4} and {5, 4, 2}.
	dColumns.Uniq ();
	for ( int i = 0; i < dColumns.GetLength (); i++ )
	{
		vex::Vector_T<int> dMore;
		if ( const auto & pExpr = tSchema.GetAttr ( dColumns[i] ).m_pExpr )
			pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dMore );
		for ( int iColumn : dMore )
			if ( !dColumns.Contains ( iColumn ) )
				dColumns.Add ( iColumn );
	}
	return dColumns;
}

/// The columns that an expression reads, and those that they are computed from.
vex::Vector_T<int> GetDependencies ( const IVexSchema & tSchema, IVexExpr & tExpr )
{
	vex::Vector_T<int> dColumns;
	tExpr.Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
	return WithDependencies ( tSchema, std::move ( dColumns ) );
}

// Moves columns to an earlier stage and never to a later one, so calls for several readers can
// follow each other in any order. This relies on the stages being numbered in the order in which
// they run.
void PullTo ( CVexRsetSchema & tSchema, const vex::Vector_T<int> & dColumns, EVexEvalStage eStage )
{
	for ( int iColumn : dColumns )
		if ( tSchema.GetAttr ( iColumn ).m_eStage > eStage )
			SetStage ( tSchema, iColumn, eStage );
}

/// Hides a column of the index. All later ones move, and expressions know them by their numbers.
void HideColumn ( CVexRsetSchema & tSchema, int iAttr, IVexExpr * pNewExpr )
{
	// The copy has to be taken before the removal, since FixupLocator translates from the old
	// layout to the new one. The new expression isn't part of the schema yet, so the loop misses
	// it and it gets a call of its own.
	const CVexRsetSchema tOld = tSchema;
	tSchema.RemoveStaticAttr ( iAttr );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		if ( const auto & pExpr = tSchema.GetAttr ( i ).m_pExpr )
			pExpr->FixupLocator ( &tOld, &tSchema );
	if ( pNewExpr )
		pNewExpr->FixupLocator ( &tOld, &tSchema );
}

/// Adds a computed column with all that follows from the earlier ones that it reads.
void AddComputedColumn ( CVexRsetSchema & tSchema, CVexColumnInfo & tCol )
{
	vex::Vector_T<int> dColumns;
	tCol.m_pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
	// Whatever reads a column that depends on the weight depends on it as well. Direct reads are
	// enough for columns added here, as they took over the flag of their own sources in the same
	// way.
	for ( int iColumn : dColumns )
		tCol.m_bWeight |= tSchema.GetAttr ( iColumn ).m_bWeight;
	// An aggregate itself isn't marked, just a plain expression over aggregates. AddComputed later
	// refuses to aggregate columns with this mark.
	tCol.m_bAggregates = tCol.m_eAggrFunc == VEX_AGGR_NONE && vexReadsAggregates ( tSchema, *tCol.m_pExpr );
	bool bChanges = false;
	const uint64_t uHash = tCol.m_pExpr->GetHash ( tSchema, VEX_FNV64_SEED, bChanges );
	tCol.m_uExprHash = bChanges ? 0 : uHash;
	tSchema.AddAttr ( tCol, true );
}

class Columns_c
{
public:
	explicit Columns_c ( ResultColumnsContext_t & tCtx ) : m_tCtx ( tCtx ) {}
	bool Run ()
	{
		if ( !AddOverrides () || !AddGeodist () || !AddSortExpr () )
			return false;
		if ( m_tCtx.m_bComputeItems )
			for ( int i = 0; i < m_tCtx.m_tQuery.m_dItems.GetLength (); i++ )
				if ( !AddItem ( i ) )
					return false;
		// Filters come last because they may name columns that the select list has just added.
		// When items aren't computed, they still pull whatever the schema has.
		for ( const CVexFilterSettings & tFilter : m_tCtx.m_tQuery.m_dFilters )
			PullForFilter ( tFilter );
		return true;
	}

private:
	ResultColumnsContext_t & m_tCtx;
	vex::StringSet m_hUsed;			///< names that a later alias must not have
	// Set by a "*" item and seen by the items after it: "price*2 as price, *" passes, while "*,
	// price*2 as price" fails, as price is in use by then.
	bool m_bAllColumnsUsed = false; ///< and those of all columns of the index

	template <typename... ARGS> bool Fail ( const char * sFormat, const ARGS &... tArgs )
	{
		return vexFail ( m_tCtx.m_sError, sFormat, tArgs... );
	}
	bool FailNonScalar ( const CVexQueryItem & tItem )
	{
		return Fail ( "can not aggregate non-scalar attribute '%s'", tItem.m_sExpr.scstr () );
	}
	void AddExtra ( const CVexString & sName )
	{
		if ( m_tCtx.m_pExtra )
			m_tCtx.m_pExtra->Add ( sName );
	}

	bool AddOverrides ()
	{
		for ( const CVexAttrOverride & tOverride : m_tCtx.m_tQuery.m_dOverrides )
		{
			const int iAttr = m_tCtx.m_tSchema.GetAttrIndex ( tOverride.m_sAttr.cstr () );
			if ( iAttr < 0 )
				return Fail ( "override attribute '%s' not found", tOverride.m_sAttr.scstr () );
			CVexColumnInfo tCol = m_tCtx.m_tSchema.GetAttr ( iAttr );
			// The column lives in the match already, as it does after an earlier override of the
			// same attribute, so a second one changes nothing here.
			if ( tCol.m_tLocator.m_bDynamic )
				continue;
			// The copy in tCol outlives the hidden column, which comes back at the end of the
			// schema as a dynamic one under the same name. Its number changes, so indexes taken
			// before this are stale.
			tCol.m_eStage = VEX_EVAL_OVERRIDE;
			HideColumn ( m_tCtx.m_tSchema, iAttr, nullptr );
			m_tCtx.m_tSchema.AddAttr ( tCol, true );
			AddExtra ( tCol.m_sName );
			m_hUsed.Add ( tCol.m_sName );
		}
		return true;
	}

	bool AddGeodist ()
	{
		if ( !m_tCtx.m_tQuery.m_bGeoAnchor || m_tCtx.m_tSchema.GetAttrIndex ( "@geodist" ) >= 0 )
			return true;
		CVexRefcountedPtr<ExprGeodist_t> pExpr ( new ExprGeodist_t );
		if ( !pExpr->Setup ( m_tCtx.m_tQuery, m_tCtx.m_tSchema, m_tCtx.m_sError ) )
			return false;
		CVexColumnInfo tCol ( "@geodist", VEX_ATTR_FLOAT );
		// Until here the smart pointer frees the expression when Setup fails. From here on the
		// column holds that reference.
		tCol.m_pExpr = pExpr.Leak ();
		// Early enough for a filter on the distance to read it.
		tCol.m_eStage = VEX_EVAL_PREFILTER;
		AddComputedColumn ( m_tCtx.m_tSchema, tCol );
		AddExtra ( tCol.m_sName );
		m_hUsed.Add ( tCol.m_sName );
		return true;
	}

	bool AddSortExpr ()
	{
		if ( m_tCtx.m_tQuery.m_eSort != VEX_SORT_EXPR || m_tCtx.m_tSchema.GetAttrIndex ( "@expr" ) >= 0 )
			return true;
		CVexColumnInfo tCol ( "@expr", VEX_ATTR_FLOAT );
		EVexAttr eType = VEX_ATTR_NONE;
		// Reports the type through eType, so the type can be looked at after the first parse.
		// Sorting by j.n finds a JSON field and parses again as double(j.n).
		const auto fnParse = [&] ( const CVexString & sExpr )
		{
			return vexExprParse ( sExpr.scstr (), m_tCtx.m_tSchema, &eType, &tCol.m_bWeight, m_tCtx.m_sError,
				m_tCtx.m_pProfiler, m_tCtx.m_tQuery.m_eCollation, nullptr, &m_tCtx.m_bZonespanlist );
		};
		tCol.m_pExpr = fnParse ( m_tCtx.m_tQuery.m_sSortBy );
		// a value within JSON is no number by itself
		if ( eType == VEX_ATTR_JSON_FIELD )
			tCol.m_pExpr = fnParse ( vexFormat ( "double(%s)", m_tCtx.m_tQuery.m_sSortBy.scstr () ) );
		if ( !tCol.m_pExpr )
			return false;
		// The order of matches depends on this value, so it can't wait for the final stage.
		tCol.m_eStage = VEX_EVAL_PRESORT;
		AddComputedColumn ( m_tCtx.m_tSchema, tCol );
		m_hUsed.Add ( tCol.m_sName );
		return true;
	}

	/// Nothing to compute: the result has such a column already, or gets it with the groups.
	bool IsPlain ( int iItem, bool & bPlain )
	{
		const CVexQueryItem & tItem = m_tCtx.m_tQuery.m_dItems[iItem];
		const CVexColumnInfo * pCol = m_tCtx.m_tIndexSchema.GetAttr ( tItem.m_sExpr.cstr () );
		const bool bText = pCol && ( pCol->m_eAttrType == VEX_ATTR_STRING || pCol->m_eAttrType == VEX_ATTR_STRINGPTR );
		const bool bAggregate = tItem.m_eAggrFunc != VEX_AGGR_NONE;
		// Fails before any parsing, since the type of the index column alone rules the aggregate
		// out.
		if ( bAggregate && pCol && ( bText || vexIsMvaAttr ( pCol->m_eAttrType ) ) )
			return FailNonScalar ( tItem );

		// With an index column gid, "gid" and "gid as gid" are plain, while "gid as g" and
		// "max(gid)" need a column of their own.
		bPlain = vexIsGroupbyMagic ( tItem.m_sExpr ) ||
				 ( pCol && !bAggregate && ( tItem.m_sAlias.IsEmpty () || tItem.m_sAlias == tItem.m_sExpr ) );
		// A text column under another alias is plain too, unless an earlier item has taken the
		// column's name as its alias. The expression could then mean that item's value and has to
		// be parsed.
		if ( !bPlain && bText && !bAggregate )
		{
			bPlain = true;
			for ( int i = 0; i < iItem; i++ )
				bPlain &= !( m_tCtx.m_tQuery.m_dItems[i].m_sAlias == tItem.m_sExpr );
		}
		return true;
	}

	bool AddItem ( int iItem )
	{
		const CVexQueryItem & tItem = m_tCtx.m_tQuery.m_dItems[iItem];
		const CVexString & sExpr = tItem.m_sExpr;
		if ( sExpr == "*" )
		{
			m_bAllColumnsUsed = true;
			return true;
		}
		if ( sExpr == "@count" || sExpr == "count(*)" )
			m_tCtx.m_bHasCount = true;
		else if ( vexIsGroupbyMagic ( sExpr ) )
			m_tCtx.m_bHasGroupByExpr = true;

		bool bPlain = false;
		if ( !IsPlain ( iItem, bPlain ) )
			return false;
		if ( !bPlain )
			return AddComputed ( tItem );
		if ( !tItem.m_sAlias.IsEmpty () )
			m_hUsed.Add ( tItem.m_sAlias );
		return true;
	}

	bool IsUsed ( const CVexString & sName ) const
	{
		return m_hUsed.Exists ( sName ) ||
			   ( m_bAllColumnsUsed && m_tCtx.m_tIndexSchema.GetAttrIndex ( sName.cstr () ) >= 0 );
	}

	bool AddComputed ( const CVexQueryItem & tItem )
	{
		CVexRsetSchema & tSchema = m_tCtx.m_tSchema;
		CVexColumnInfo tCol ( tItem.m_sAlias.cstr () );
		tCol.m_eAggrFunc = tItem.m_eAggrFunc;
		// A static column of the index may give way to an alias of the same name, as long as no
		// earlier item uses that name. A dynamic column is never replaced.
		const int iReplaced = tSchema.GetAttrIndex ( tItem.m_sAlias.cstr () );
		if ( iReplaced >= 0 && ( IsUsed ( tItem.m_sAlias ) || tSchema.GetAttr ( iReplaced ).m_tLocator.m_bDynamic ) )
			return Fail ( "alias '%s' must be unique (conflicts with another alias)", tItem.m_sAlias.cstr () );

		const bool bConcat = tItem.m_eAggrFunc == VEX_AGGR_CAT;
		// Concatenation works on text, so gid is parsed as TO_STRING(gid). The type checks for the
		// other aggregates are skipped for the same reason.
		const CVexString sText = vexFormat ( bConcat ? "TO_STRING(%s)" : "%s", tItem.m_sExpr.scstr () );
		CVexString sError;
		bool bZonespanlist = false;
		uint32_t uFactorFlags = 0;
		// The latest stage is the starting value, and the parser gets a pointer to it to ask for
		// another one.
		tCol.m_eStage = VEX_EVAL_FINAL;
		tCol.m_pExpr =
			vexExprParse ( sText.cstr (), tSchema, &tCol.m_eAttrType, &tCol.m_bWeight, sError, m_tCtx.m_pProfiler,
				m_tCtx.m_tQuery.m_eCollation, m_tCtx.m_pHook, &bZonespanlist, &uFactorFlags, &tCol.m_eStage );
		if ( !tCol.m_pExpr )
			return Fail ( "parse error: %s", sError.scstr () );
		// what comes from the ranker besides the weight is there no earlier
		tCol.m_bWeight |= uFactorFlags || tCol.m_eStage == VEX_EVAL_PRESORT;
		m_tCtx.m_bZonespanlist |= bZonespanlist;
		m_tCtx.m_uPackedFactorFlags |= uFactorFlags;
		// after the expression, which may read what it replaces
		if ( iReplaced >= 0 )
			HideColumn ( tSchema, iReplaced, tCol.m_pExpr.Ptr () );

		if ( tItem.m_eAggrFunc != VEX_AGGR_NONE && !bConcat &&
			 ( vexIsDataPtrAttr ( tCol.m_eAttrType ) || vexIsMvaAttr ( tCol.m_eAttrType ) ) )
			return FailNonScalar ( tItem );
		if ( tItem.m_eAggrFunc != VEX_AGGR_NONE && tCol.m_eAttrType == VEX_ATTR_JSON_FIELD )
			return Fail ( "ambiguous attribute type '%s', use INTEGER(), BIGINT() or DOUBLE() conversion functions",
				tItem.m_sExpr.scstr () );
		// The average of the integers 1 and 2 is 1.5, so the source type can't be kept.
		if ( tItem.m_eAggrFunc == VEX_AGGR_AVG )
			tCol.m_eAttrType = VEX_ATTR_FLOAT;
		if ( uFactorFlags & VEX_FACTOR_JSON_OUT )
			tCol.m_eAttrType = VEX_ATTR_FACTORS_JSON;
		if ( bConcat )
			tCol.m_eAttrType = VEX_ATTR_STRINGPTR;
		// room for a sum that runs as a double
		if ( tCol.m_eAttrType == VEX_ATTR_FLOAT &&
			 ( tItem.m_eAggrFunc == VEX_AGGR_AVG || tItem.m_eAggrFunc == VEX_AGGR_SUM ) )
			tCol.m_tLocator.m_iBitCount = 64;

		if ( tItem.m_eAggrFunc != VEX_AGGR_NONE )
		{
			// A sorter needs the value when a match is pushed, as it merges matches into groups
			// then. All that the expression reads is pulled to the same stage below.
			tCol.m_eStage = VEX_EVAL_PRESORT;
			const vex::Vector_T<int> dRead = GetDependencies ( tSchema, *tCol.m_pExpr );
			for ( int iColumn : dRead )
				if ( tSchema.GetAttr ( iColumn ).m_bAggregates )
					return Fail ( "can not aggregate '%s', which is computed from whole groups",
						tSchema.GetAttr ( iColumn ).m_sName.cstr () );
			// A sum of 32-bit numbers soon needs more bits, and a difference has a sign. But computed columns have lost
			// theirs, which only count in a sum that wraps around as they do.
			const auto fnComputed = [&] ( int iColumn )
			{ return tSchema.GetAttr ( iColumn ).m_pExpr.Ptr () != nullptr; };
			const bool bValueOfColumn = tItem.m_eAggrFunc != VEX_AGGR_SUM &&
										vexFindFilterColumn ( m_tCtx.m_tIndexSchema, tItem.m_sExpr ) != nullptr;
			// Two values of 3,000,000,000 add up to 6,000,000,000, beyond 32 bits, and gid - 5 is
			// -2 for a gid of 3. So sum(gid) and max(gid - 5) become BIGINT, while max(gid) keeps
			// its type, as does any aggregate that reads a computed column.
			if ( tCol.m_eAttrType == VEX_ATTR_INTEGER && !bValueOfColumn && std::ranges::none_of ( dRead, fnComputed ) )
				tCol.m_eAttrType = VEX_ATTR_BIGINT;
			PullTo ( tSchema, dRead, VEX_EVAL_PRESORT );
			AddExtra ( tCol.m_sName );
		}
		AddComputedColumn ( tSchema, tCol );
		m_hUsed.Add ( tItem.m_sAlias );
		return true;
	}

	/// A condition reads columns by their names or within an expression, and needs them computed in time.
	void PullForFilter ( const CVexFilterSettings & tFilter )
	{
		CVexRsetSchema & tSchema = m_tCtx.m_tSchema;
		const vex::Vector_T<int> dColumns = WithDependencies ( tSchema, vexGetFilterColumns ( tFilter, tSchema ) );
		// one on a value within a stored JSON column walks to it by itself
		const CVexColumnInfo * pColumn = vexFindFilterColumn ( tSchema, tFilter.m_sAttrName );
		const auto fnComputed = [&] ( int iColumn ) { return tSchema.GetAttr ( iColumn ).m_tLocator.m_bDynamic; };
		// If just one of the columns read is computed, the stages stay as they are. With a second
		// one, that value has to exist before the filter runs, so all are pulled below.
		if ( pColumn && pColumn->m_eAttrType == VEX_ATTR_JSON_FIELD && tFilter.m_eType != FILTER_EXPRESSION &&
			 std::ranges::count_if ( dColumns, fnComputed ) == 1 )
			return;
		// The weight isn't known before ranking, so one column that depends on it holds the whole
		// condition back until the presort stage.
		const bool bWeight =
			std::ranges::any_of ( dColumns, [&] ( int iColumn ) { return tSchema.GetAttr ( iColumn ).m_bWeight; } );
		PullTo ( tSchema, dColumns, bWeight ? VEX_EVAL_PRESORT : VEX_EVAL_PREFILTER );
	}
};
} // namespace

bool vexIsGroupbyMagic ( const CVexString & sExpr )
{
	return sExpr == "@groupby" || sExpr == "@count" || sExpr == "@distinct" || sExpr == "@groupbystr" ||
		   sExpr == "groupby()" || sExpr == "count(*)";
}

bool vexAddResultColumns ( ResultColumnsContext_t & tCtx )
{
	return Columns_c ( tCtx ).Run ();
}

void PullDependenciesToPresort ( CVexRsetSchema & tSchema, const vex::Vector_T<int> & dColumns, bool bOfGroups )
{
	for ( int iColumn : dColumns )
	{
		// A negative number stands for a key without a column and is skipped. Columns that are
		// computed by the presort stage need no work.
		if ( iColumn < 0 || tSchema.GetAttr ( iColumn ).m_eStage <= VEX_EVAL_PRESORT )
			continue;
		vex::Vector_T<int> dNeeded;
		if ( const auto & pExpr = tSchema.GetAttr ( iColumn ).m_pExpr )
			dNeeded = GetDependencies ( tSchema, *pExpr );
		// The column joins its own dependencies, so one loop moves them all. For an order of
		// groups, those computed from aggregates stay final, as their input isn't complete until
		// the groups are.
		dNeeded.Add ( iColumn );
		for ( int iNeeded : dNeeded )
			if ( tSchema.GetAttr ( iNeeded ).m_eStage == VEX_EVAL_FINAL &&
				 !( bOfGroups && vexIsComputedFromAggregates ( tSchema, tSchema.GetAttr ( iNeeded ) ) ) )
				SetStage ( tSchema, iNeeded, VEX_EVAL_PRESORT );
	}
}
