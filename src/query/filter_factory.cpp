/*
 * Turns the conditions of a query into filter objects that test matches. Apart from a few names
 * that start with @, a condition's name is looked up as a column first, and parsed as an
 * expression when there is no such column. FilterBuilder_c makes one filter; FilterSet_c runs it
 * over a list of conditions or the leaves of a tree and joins the results into two groups, one
 * that can run before weights are known and one that has to wait for them. Failure travels up as
 * null or false, with the text in sError. Two further functions tell which columns a condition
 * reads and hash what it tests.
 */
#include "query/filter_factory.h"

#include "base/checksum.h"
#include "base/format.h"
#include "index/expression.h"
#include "query/expr/attribute_nodes.h"
#include "query/expr/build_expr.h"
#include "query/expression_filters.h"
#include "query/multi_value_filters.h"
#include "query/string_filters.h"
#include "query/value_filters.h"

#include <cstring>

// Gives back null in every case, so that a caller can report and leave with one return statement.
static IVexFilter * ReportUnsupportedFilterType ( CVexString & sError, const char * sColumn, FilterType_e eType )
{
	// The order has to follow FilterType_e from zero up to FILTER_NULL, because the type is the
	// index. Types above FILTER_NULL have no name here and are printed by number, such as
	// '(filter-type-6)'.
	static const char * const dNames[] = { "intvalues", "intrange", "floatrange", "string", "null" };
	CVexString sType =
		eType <= FILTER_NULL ? CVexString ( dNames[eType] ) : vexFormat ( "(filter-type-%d)", int ( eType ) );
	vexFail ( sError, "unsupported filter type '%s' on %s", sType.cstr (), sColumn );
	return nullptr;
}

const CVexColumnInfo * vexFindFilterColumn ( const IVexSchema & tSchema, const CVexString & sName )
{
	// The name is lowered before the lookup, so "Cats" finds the column "cats".
	const int iAttr = tSchema.GetAttrIndex ( vexLowerColumn ( sName.View () ).cstr () );
	return iAttr < 0 ? nullptr : &tSchema.GetAttr ( iAttr );
}

/// The weight, or a column computed from it.
static bool IsWeightFilterColumn ( const CVexString & sName, const IVexSchema & tSchema )
{
	if ( sName == "@weight" )
		return true;
	const CVexColumnInfo * pAttr = vexFindFilterColumn ( tSchema, sName );
	return pAttr && pAttr->m_bWeight;
}

/// The weight under any name. Without words all documents weigh the same, so conditions on it mean nothing.
static bool IsBareWeight ( const CVexString & sName, const IVexSchema & tSchema )
{
	// Narrower than the test above: a column counts when its expression is the weight node itself.
	// One computed as weight()*2 may carry m_bWeight and still is not bare, so its condition is
	// kept in a search without words.
	const CVexColumnInfo * pAttr = vexFindFilterColumn ( tSchema, sName );
	return sName == "@weight" || ( pAttr && pAttr->m_pExpr && vexIsWeightNode ( *pAttr->m_pExpr ) );
}

namespace
{
/// Makes one filter.
class FilterBuilder_c
{
public:
	// Set while an expression is parsed, so it has its final value only after Create() has
	// returned.
	bool m_bUsesWeight = false; ///< of the expression

	FilterBuilder_c ( const CVexFilterSettings & tSettings, const CVexString & sName,
		const CreateFilterContext_t & tCtx, CVexString & sError, CVexString & sWarning )
		: m_tSettings ( tSettings ), m_sName ( sName ), m_tCtx ( tCtx ), m_sError ( sError ), m_sWarning ( sWarning )
	{
	}

	// Exclusion is added as a wrapper around the finished filter, so the single filter kinds need
	// not know about it, except those that set m_bExcludes. The storage pointers go in before the
	// wrapping, straight to the inner filter.
	IVexFilter * Create ( bool bHaving )
	{
		std::unique_ptr<IVexFilter> pFilter ( CreateFilter ( bHaving ) );
		if ( !pFilter )
			return nullptr;
		pFilter->SetMVAStorage ( m_tCtx.m_pMvaPool, m_tCtx.m_bArenaProhibit );
		pFilter->SetStringStorage ( m_tCtx.m_pStrings );
		// Without the check of m_bExcludes a JSON condition would be turned round twice and pass
		// the wrong documents.
		const bool bExclude = m_tSettings.m_bExclude && !m_bExcludes;
		return bExclude ? vexCreateFilterNot ( pFilter.release () ) : pFilter.release ();
	}

private:
	const CVexFilterSettings & m_tSettings;
	const CVexString & m_sName;
	const CreateFilterContext_t & m_tCtx;
	CVexString & m_sError;
	CVexString & m_sWarning;
	bool m_bExcludes = false; ///< the filter turns its answer round itself

	IVexFilter * Unsupported ( const char * sColumn )
	{
		return ReportUnsupportedFilterType ( m_sError, sColumn, m_tSettings.m_eType );
	}

	IVexFilter * CreateFilter ( bool bHaving )
	{
		// These values belong to a group and do not exist while single matches are filtered. A
		// condition on groups goes past this and finds them as columns of its schema.
		if ( !bHaving && ( m_sName == "@groupby" || m_sName == "@count" || m_sName == "@distinct" ) )
		{
			vexFail ( m_sError, "unsupported filter column '%s'", m_sName.scstr () );
			return nullptr;
		}
		// Both names are handled before the schema is asked. A null from either maker means that
		// it does not know this type of condition.
		if ( m_sName == "@id" || m_sName == "@weight" )
		{
			IVexFilter * pFilter =
				m_sName == "@id" ? vexCreateIdFilter ( m_tSettings ) : vexCreateWeightFilter ( m_tSettings );
			return pFilter ? pFilter : Unsupported ( m_sName.cstr () );
		}
		// An expression condition skips the lookup even if its text is just a column name: "cats"
		// is then evaluated as an expression rather than tested as a list.
		const CVexColumnInfo * pAttr =
			m_tSettings.m_eType == FILTER_EXPRESSION ? nullptr : vexFindFilterColumn ( *m_tCtx.m_pSchema, m_sName );
		if ( !pAttr )
			return CreateExpressionFilter ( bHaving );
		if ( !bHaving && IsAggregate ( *pAttr ) )
			return FailOnAggregate ();
		return CreateAttrFilter ( *pAttr );
	}

	static bool IsAggregate ( const CVexColumnInfo & tCol )
	{
		return tCol.m_eAggrFunc != VEX_AGGR_NONE || tCol.m_bAggregates;
	}
	IVexFilter * FailOnAggregate ()
	{
		vexFail ( m_sError, "unsupported filter '%s' on aggregate column", m_sName.scstr () );
		return nullptr;
	}

	IVexFilter * CreateExpressionFilter ( bool bHaving )
	{
		EVexAttr eType = VEX_ATTR_NONE;
		CVexString sParseError;
		const CVexRefcountedPtr<IVexExpr> pExpr ( vexExprParse (
			m_sName.scstr (), *m_tCtx.m_pSchema, &eType, &m_bUsesWeight, sParseError, nullptr, m_tCtx.m_eCollation ) );
		if ( !pExpr.Ptr () )
		{
			// The parser's own message stays behind in sParseError; the user sees the name that is
			// neither a column nor a valid expression, such as 'gid*'.
			vexFail ( m_sError, "no such filter attribute '%s'", m_sName.scstr () );
			return nullptr;
		}
		vex::Vector_T<int> dColumns;
		// The columns inside the expression are held to the same rule as a plain column. Otherwise
		// an aggregate could be read through an expression before the groups are there.
		pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
		for ( int iColumn : dColumns )
		{
			const CVexColumnInfo & tCol = m_tCtx.m_pSchema->GetAttr ( iColumn );
			if ( !bHaving && IsAggregate ( tCol ) )
				return FailOnAggregate ();
			// The parser has already set the flag if it met the weight itself. This adds weights
			// that come in through a computed column.
			m_bUsesWeight |= tCol.m_bWeight;
		}
		if ( eType == VEX_ATTR_JSON || eType == VEX_ATTR_JSON_FIELD )
			return CreateForJson ( *pExpr, eType );
		return CreateExprFilter ( pExpr.Ptr (), m_tSettings, m_sError, m_tCtx.m_eCollation, eType );
	}

	IVexFilter * CreateForJson ( IVexExpr & tExpr, EVexAttr eType )
	{
		// A JSON filter handles m_bExclude itself, because a document without the key must fail
		// the condition and its negation alike. With p present in documents 1 and 2 only, "p in
		// 0..15" passes 1 and its negation passes 2, never 3 or 4. Null tests have a plain
		// opposite, so Create() wraps them.
		m_bExcludes = m_tSettings.m_eType != FILTER_NULL;
		return CreateJsonFilter ( &tExpr, m_tSettings, m_sError, m_tCtx.m_eCollation, eType );
	}

	// Picks the maker by column type. Where a type of condition does not fit, pFilter stays null
	// and sColumn supplies the wording for the error at the end.
	IVexFilter * CreateAttrFilter ( const CVexColumnInfo & tAttr )
	{
		const FilterType_e eType = m_tSettings.m_eType;
		const bool bSingle = m_tSettings.GetValues ().GetLength () == 1;
		IVexFilter * pFilter = nullptr;
		const char * sColumn = "int column";
		switch ( tAttr.m_eAttrType )
		{
		case VEX_ATTR_INTEGER:
		case VEX_ATTR_BIGINT:
		case VEX_ATTR_TOKENCOUNT: pFilter = vexCreateIntFilter ( m_tSettings, tAttr.m_tLocator, bSingle ); break;
		case VEX_ATTR_TIMESTAMP:
		case VEX_ATTR_BOOL: pFilter = vexCreateIntFilter ( m_tSettings, tAttr.m_tLocator, false ); break;
		case VEX_ATTR_FLOAT:
			sColumn = "float column";
			// A float column takes a list of numbers only when it holds exactly one: {9} works,
			// {1, 9} is reported as unsupported.
			if ( eType == FILTER_INTRANGE || eType == FILTER_FLOATRANGE || ( eType == FILTER_INTVALUES && bSingle ) )
				pFilter = vexCreateFloatFilter ( m_tSettings, tAttr.m_tLocator );
			break;
		case VEX_ATTR_UINT32SET:
		case VEX_ATTR_INT64SET:
			sColumn = "MVA column";
			pFilter = vexCreateMvaFilter ( m_tSettings, tAttr.m_eAttrType, tAttr.m_tLocator );
			// Without ANY or ALL it is unclear which of the two was meant, so the filter is made
			// all the same and the user gets a hint. A condition that failed leaves no warning
			// beside its error.
			if ( pFilter && m_tSettings.m_eMvaFunc == MVA_FUNC_NONE )
				m_sWarning = "suggest an explicit ANY()/ALL() around a filter on MVA column";
			break;
		case VEX_ATTR_STRING:
		case VEX_ATTR_STRINGPTR:
			if ( eType != FILTER_STRINGLIST )
				sColumn = "string column";
			pFilter = vexCreateStringFilter ( m_tSettings, tAttr.m_eAttrType, tAttr.m_tLocator, m_tCtx.m_eCollation );
			break;
		case VEX_ATTR_JSON_FIELD:
			// A field with an expression can be evaluated and compared. One without it is treated
			// like a whole JSON column, for which nothing but a null test is supported.
			if ( tAttr.m_pExpr.Ptr () )
				return CreateForJson ( *tAttr.m_pExpr.Ptr (), tAttr.m_eAttrType );
			[[fallthrough]];
		case VEX_ATTR_JSON:
		case VEX_ATTR_JSON_PTR:
		case VEX_ATTR_JSON_FIELD_PTR:
			sColumn = "JSON column";
			if ( eType == FILTER_NULL )
				pFilter = vexCreateJsonNullFilter ( tAttr.m_tLocator, m_tSettings.m_bIsNull );
			break;
		// No filter is made for these, so the result is the error below, whatever the type of
		// condition.
		case VEX_ATTR_UINT32SET_PTR:
		case VEX_ATTR_INT64SET_PTR: sColumn = "MVA column"; break;
		default: sColumn = "column without a number"; break;
		}
		return pFilter ? pFilter : Unsupported ( sColumn );
	}
};

/// Makes the filters of a query, of which some need the weight.
class FilterSet_c
{
public:
	FilterSet_c ( CreateFilterContext_t & tCtx, CVexString & sError ) : m_tCtx ( tCtx ), m_sError ( sError ) {}

	// The results are left in the context. If there are no conditions and no kill list, both
	// filters stay null and this still succeeds, so callers have to expect null.
	bool Create ()
	{
		if ( m_tCtx.m_pFilters && !m_tCtx.m_pFilters->IsEmpty () )
		{
			const bool bTree = m_tCtx.m_pFilterTree && !m_tCtx.m_pFilterTree->IsEmpty ();
			if ( !( bTree ? AddTree () : AddAll () ) )
				return false;
		}
		// The kill list is applied even to a query without conditions. It needs no weight, so it
		// always joins the filter that runs first.
		if ( m_tCtx.m_pKillList && !m_tCtx.m_pKillList->IsEmpty () )
			Join ( vexCreateFilter ( *m_tCtx.m_pKillList ), false );
		// This comes last, when both filters are complete. Optimize() may answer with another
		// object, so ownership is released to it and whatever it returns is owned from then on.
		for ( std::unique_ptr<IVexFilter> * pFilter : { &m_tCtx.m_pFilter, &m_tCtx.m_pWeightFilter } )
			if ( *pFilter )
				pFilter->reset ( pFilter->release ()->Optimize () );
		return true;
	}

private:
	CreateFilterContext_t & m_tCtx;
	CVexString & m_sError;

	/// In a search without words there are no weights to wait for.
	void Join ( IVexFilter * pFilter, bool bWeight )
	{
		// The flag is set in a search without words as well, although the filter then goes with
		// the ordinary ones.
		m_tCtx.m_bUsesWeight |= bWeight;
		std::unique_ptr<IVexFilter> & pTarget = bWeight && !m_tCtx.m_bScan ? m_tCtx.m_pWeightFilter : m_tCtx.m_pFilter;
		// The target is null for the first filter; after that, the old filter and the new one are
		// both handed to the joined one.
		pTarget.reset ( vexJoinFilters ( pTarget.release (), pFilter ) );
	}

	bool AddAll ()
	{
		for ( const CVexFilterSettings & tSettings : *m_tCtx.m_pFilters )
		{
			const CVexString & sName = tSettings.m_sAttrName;
			// Skipped conditions do not fail the query. In a tree this would leave a node without
			// a child, so there an empty name is an error.
			if ( sName.IsEmpty () || ( m_tCtx.m_bScan && IsBareWeight ( sName, *m_tCtx.m_pSchema ) ) )
				continue;
			// The name can only reveal a weight column. For an expression such as weight()*2 the
			// flag is raised inside CreateOne(), which is why Join() has to come afterwards.
			bool bWeight = IsWeightFilterColumn ( sName, *m_tCtx.m_pSchema );
			IVexFilter * pFilter = CreateOne ( tSettings, bWeight );
			if ( !pFilter )
				return false;
			Join ( pFilter, bWeight );
		}
		return true;
	}

	bool AddTree ()
	{
		const vex::Vector_T<FilterTreeItem_t> & dTree = *m_tCtx.m_pFilterTree;
		// The check has to come before the recursion below, which follows the child indexes
		// without looking at them again and would not end on a node that is its own child.
		if ( !vexIsFilterTreeSound ( dTree, m_tCtx.m_pFilters->GetLength (), m_sError ) )
			return false;
		bool bWeight = false;
		// The root is the last item. The tree becomes one filter, so a single leaf that needs the
		// weight makes the whole tree wait for it.
		IVexFilter * pRoot = CreateFilterTreeNode ( int ( dTree.GetLength () ) - 1, bWeight );
		if ( pRoot )
			Join ( pRoot, bWeight );
		return pRoot;
	}

	/// bWeight gets true when the node needs weights.
	IVexFilter * CreateFilterTreeNode ( int iNode, bool & bWeight )
	{
		const FilterTreeItem_t & tNode = ( *m_tCtx.m_pFilterTree )[iNode];
		if ( tNode.m_iFilterItem >= 0 )
		{
			const CVexFilterSettings & tSettings = ( *m_tCtx.m_pFilters )[tNode.m_iFilterItem];
			if ( tSettings.m_sAttrName.IsEmpty () )
			{
				m_sError = "filter with empty name";
				return nullptr;
			}
			bWeight |= IsWeightFilterColumn ( tSettings.m_sAttrName, *m_tCtx.m_pSchema );
			return CreateOne ( tSettings, bWeight );
		}
		// Both sides are built before either is checked, so when both fail the error text is that
		// of the right one. If one fails, the other is freed by its pointer.
		std::unique_ptr<IVexFilter> pLeft ( CreateFilterTreeNode ( tNode.m_iLeft, bWeight ) );
		std::unique_ptr<IVexFilter> pRight ( CreateFilterTreeNode ( tNode.m_iRight, bWeight ) );
		if ( !pLeft || !pRight )
			return nullptr;
		return ( tNode.m_bOr ? vexCreateFilterOr : vexCreateFilterAnd ) ( pLeft.release (), pRight.release () );
	}

	// Resolves a user variable into a plain list of integers first; other conditions go straight
	// to the builder.
	IVexFilter * CreateOne ( const CVexFilterSettings & tSettings, bool & bWeight )
	{
		if ( tSettings.m_eType != FILTER_USERVAR )
			return CreateBySettings ( tSettings, bWeight );

		// The variable's name is the one string of the condition. None or several count as no
		// name.
		const CVexString sVariable = tSettings.m_dStrings.GetLength () == 1 ? tSettings.m_dStrings[0] : CVexString ();
		if ( sVariable.IsEmpty () || !g_pUservarsHook )
		{
			m_sError = "no global variables found";
			return nullptr;
		}
		const CVexRefcountedPtr<UservarIntSet_c> pValues ( g_pUservarsHook ( sVariable ) );
		if ( !pValues.Ptr () )
		{
			vexFail ( m_sError, "undefined global variable '%s'", sVariable.cstr () );
			return nullptr;
		}
		// The settings below only point at the numbers of the set, and so may the filter. The
		// reference kept in the context holds them alive after this method returns, even if the
		// variable is changed meanwhile.
		m_tCtx.m_dUserVals.Add ( pValues );
		CVexFilterSettings tValues = tSettings;
		tValues.m_eType = FILTER_INTVALUES;
		tValues.m_dValues.Reset ();
		tValues.SetExternalValues ( pValues->Begin (), int ( pValues->GetLength () ) );
		return CreateBySettings ( tValues, bWeight );
	}

	IVexFilter * CreateBySettings ( const CVexFilterSettings & tSettings, bool & bWeight )
	{
		FilterBuilder_c tBuilder ( tSettings, tSettings.m_sAttrName, m_tCtx, m_sError, m_tCtx.m_sWarning );
		IVexFilter * pFilter = tBuilder.Create ( false );
		// Added to the flag, not assigned, since it may already be true from the column name or
		// from another node of the tree.
		bWeight |= tBuilder.m_bUsesWeight;
		return pFilter;
	}
};
} // namespace

IVexFilter * vexCreateFilter (
	const CVexFilterSettings & tSettings, const CreateFilterContext_t & tCtx, CVexString & sError )
{
	// There is no place for a warning in this call, so it is dropped. User variables are not
	// resolved on this path either.
	CVexString sWarning;
	return FilterBuilder_c ( tSettings, tSettings.m_sAttrName, tCtx, sError, sWarning ).Create ( false );
}

IVexFilter * vexCreateAggrFilter ( const CVexFilterSettings & tSettings, const CVexString & sAttrName,
	const IVexSchema & tSchema, CVexString & sError )
{
	// The name comes separately from the settings and replaces theirs. The context holds just the
	// schema: the MVA and string pools stay null and the collation is the default one.
	CreateFilterContext_t tCtx;
	tCtx.m_pSchema = &tSchema;
	return FilterBuilder_c ( tSettings, sAttrName, tCtx, sError, tCtx.m_sWarning ).Create ( true );
}

bool vexCreateFilters ( CreateFilterContext_t & tCtx, CVexString & sError )
{
	return FilterSet_c ( tCtx, sError ).Create ();
}

/// Null for a condition on a column, too.
static CVexRefcountedPtr<IVexExpr> ParseCondition ( const CVexFilterSettings & tSettings, const IVexSchema & tSchema )
{
	// Mirrors the choice made when the filter is created, so that columns and hash describe the
	// value that is really tested.
	if ( tSettings.m_eType != FILTER_EXPRESSION && vexFindFilterColumn ( tSchema, tSettings.m_sAttrName ) )
		return {};
	CVexString sError;
	// A parse error also ends up as null and its text is dropped; the callers then fall back to
	// the name.
	return CVexRefcountedPtr<IVexExpr> (
		vexExprParse ( tSettings.m_sAttrName.scstr (), tSchema, nullptr, nullptr, sError, nullptr ) );
}

vex::Vector_T<int> vexGetFilterColumns ( const CVexFilterSettings & tSettings, const IVexSchema & tSchema )
{
	vex::Vector_T<int> dColumns;
	if ( const auto pExpr = ParseCondition ( tSettings, tSchema ) )
		pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
	else if ( const CVexColumnInfo * pColumn = vexFindFilterColumn ( tSchema, tSettings.m_sAttrName ) )
		dColumns.Add ( tSchema.GetAttrIndex ( pColumn->m_sName.cstr () ) );
	return dColumns;
}

// Tries the parsed expression first, then the column, then the bare text of the name. Limits and
// values of the condition are not part of it, so "gid in 1..5" and "gid in 7..9" have the same
// hash.
uint64_t vexHashFilterValue ( const CVexFilterSettings & tSettings, const IVexSchema & tSchema )
{
	if ( const auto pExpr = ParseCondition ( tSettings, tSchema ) )
	{
		bool bChanges = false;
		const uint64_t uHash = pExpr->GetHash ( tSchema, VEX_FNV64_SEED, bChanges );
		return bChanges ? 0 : uHash;
	}
	const CVexColumnInfo * pColumn = vexFindFilterColumn ( tSchema, tSettings.m_sAttrName );
	if ( !pColumn )
		return vexFNV64 ( tSettings.m_sAttrName.scstr () );
	// A computed column is known by its expression, a stored one by its place in the row.
	return pColumn->m_pExpr ? pColumn->m_uExprHash : vexCalcLocatorHash ( pColumn->m_tLocator, VEX_FNV64_SEED );
}
