/*
 * Chooses how the group key of a match is found, from the GROUP BY text and mode of a query.
 * SetupGroupBy takes one of four ways: one group for all, several columns, a path into JSON, or a
 * single column. Each way creates the grouper in tSettings, and all but the first add the schema
 * indexes they read to dColumns. The distinct attribute is settled last, independently of the way
 * taken. When the result is false, tSettings and dColumns may already be partly filled, so a
 * caller must not go on with them.
 */
#include "sort/group_by_setup.h"

#include "base/json/bson_reader.h"
#include "query/expr/build_expr.h"

#include <set>
#include <string>

/// A path within a JSON attribute. Anything else that has the look of one, "j.price*2", is refused.
static IVexExpr * ParseJsonPath (
	const char * sPath, const IVexSchema & tSchema, EVexCollation eCollation, CVexString & sError )
{
	EVexAttr eType = VEX_ATTR_NONE;
	// pExpr owns the parsed expression, so a refused one is released on return, while Leak passes
	// the reference on to the caller.
	CVexRefcountedPtr<IVexExpr> pExpr ( vexExprParse ( sPath, tSchema, &eType, nullptr, sError, nullptr, eCollation ) );
	if ( pExpr && eType == VEX_ATTR_JSON_FIELD )
		return pExpr.Leak ();
	// A failed parse is left to the parser to explain; a text that parses to something other than
	// a JSON field needs its message here.
	if ( pExpr )
		(void)vexFail ( sError, "group-by attribute '%s' not found", sPath );
	return nullptr;
}

static bool SetupMultiple ( const CVexQuery & tQuery, const IVexSchema & tSchema, CVexGroupSorterSettings & tSettings,
	vex::Vector_T<int> & dColumns, CVexString & sError )
{
	// the order in which a query names its columns must not change the keys
	std::set<std::string> dNames;
	for ( const char * sText = tQuery.m_sGroupBy.cstr (); *sText; )
	{
		sText += strspn ( sText, " " );
		const size_t iLength = strcspn ( sText, "," );
		// An empty name in front of a comma is kept and looked up like the others, whereas nothing
		// behind the last comma, as in "a,", adds no name.
		if ( iLength || sText[iLength] )
			dNames.emplace ( vexLowerColumn ( { sText, iLength } ).scstr () );
		sText += iLength + ( sText[iLength] ? 1 : 0 );
	}

	vex::Vector_T<GroupPart_t> dParts;
	// The set has sorted the names and dropped repeated ones, so "b, a" and "a,b,a" both give the
	// parts a and b.
	for ( const std::string & sName : dNames )
	{
		CVexString sColumn = sName.c_str ();
		CVexString sPath;
		const bool bPath = vexJsonNameSplit ( sName.c_str (), &sColumn, &sPath );
		int iAttr = tSchema.GetAttrIndex ( sColumn.cstr () );
		if ( iAttr < 0 )
			return vexFail ( sError, "group-by attribute '%s' not found", sColumn.scstr () );
		const CVexColumnInfo & tCol = tSchema.GetAttr ( iAttr );
		if ( vexIsMvaAttr ( tCol.m_eAttrType ) )
			return vexFail ( sError, "MVA values can't be used in multiple group-by" );
		if ( tCol.m_eAttrType == VEX_ATTR_JSON && !bPath )
			return vexFail ( sError, "JSON blob can't be used in multiple group-by" );
		// tPart refers into dParts, so it is good only until the next Add.
		GroupPart_t & tPart = dParts.Add ();
		tPart = { tCol.m_tLocator, tCol.m_eAttrType, {} };
		if ( bPath )
		{
			tPart.m_pJson = ParseJsonPath ( sName.c_str (), tSchema, VEX_COLLATION_LIBC_CI, sError );
			if ( !tPart.m_pJson )
				return false;
		}
		dColumns.Add ( iAttr );
	}
	tSettings.m_pGrouper = CreateGrouperMulti ( std::move ( dParts ), tQuery.m_eCollation );
	return true;
}

/// The column that GROUP BY names, itself or through an item of the select list.
static int FindGroupColumn ( const CVexQuery & tQuery, const IVexSchema & tSchema )
{
	const CVexString sColumn = vexLowerColumn ( tQuery.m_sGroupBy.View () );
	// The schema goes before the select list. With "price AS p" and no column p, GROUP BY p leads
	// to price; in the other direction, grouping by an item's expression leads to the column named
	// by its alias.
	const int iAttr = tSchema.GetAttrIndex ( sColumn.cstr () );
	if ( iAttr >= 0 )
		return iAttr;
	// The first item that matches decides, even if its other name is not in the schema and the
	// index comes out negative.
	for ( const CVexQueryItem & tItem : tQuery.m_dItems )
	{
		if ( tItem.m_sExpr == sColumn )
			return tSchema.GetAttrIndex ( tItem.m_sAlias.cstr () );
		if ( tItem.m_sAlias == sColumn )
			return tSchema.GetAttrIndex ( tItem.m_sExpr.cstr () );
	}
	return -1;
}

static bool FailMode ( const CVexQuery & tQuery, CVexString & sError )
{
	return vexFail ( sError, "invalid group-by mode (mode=%d)", tQuery.m_eGroupFunc );
}
static bool FailDateOfJson ( CVexString & sError )
{
	return vexFail ( sError, "groupby: legacy groupby modes are not supported on JSON attributes" );
}

static bool SetupColumn ( const CVexQuery & tQuery, const IVexSchema & tSchema, CVexGroupSorterSettings & tSettings,
	vex::Vector_T<int> & dColumns, CVexString & sError )
{
	const int iAttr = FindGroupColumn ( tQuery, tSchema );
	if ( iAttr < 0 )
		return vexFail ( sError, "group-by attribute '%s' not found", tQuery.m_sGroupBy.cstr () );
	const CVexColumnInfo & tCol = tSchema.GetAttr ( iAttr );
	const EVexAttr eType = tCol.m_eAttrType;
	switch ( tQuery.m_eGroupFunc )
	{
	case VEX_GROUPBY_DAY:
	case VEX_GROUPBY_WEEK:
	case VEX_GROUPBY_MONTH:
	case VEX_GROUPBY_YEAR:
		// Strings and JSON are refused, each with its own message. An MVA passes, and the flags
		// set after the switch mark it.
		if ( eType == VEX_ATTR_JSON || eType == VEX_ATTR_JSON_FIELD )
			return FailDateOfJson ( sError );
		if ( eType == VEX_ATTR_STRING || eType == VEX_ATTR_STRINGPTR )
			return FailMode ( tQuery, sError );
		tSettings.m_pGrouper = CreateGrouperDate ( tCol.m_tLocator, eType, tQuery.m_eGroupFunc );
		break;
	case VEX_GROUPBY_ATTR:
		if ( eType == VEX_ATTR_STRING || eType == VEX_ATTR_STRINGPTR )
			tSettings.m_pGrouper = CreateGrouperString ( tCol.m_tLocator, eType, tQuery.m_eCollation );
		else if ( eType == VEX_ATTR_JSON || eType == VEX_ATTR_JSON_FIELD )
		{
			// The grouper needs a reference of its own. An expression that belongs to the column
			// therefore gets one more, while ParseJsonPath returns one that is already the
			// caller's.
			IVexExpr * pExpr = tCol.m_pExpr.Ptr ();
			SafeAddRef ( pExpr );
			if ( !pExpr )
				pExpr = ParseJsonPath ( tCol.m_sName.cstr (), tSchema, tQuery.m_eCollation, sError );
			if ( !pExpr )
				return false;
			tSettings.m_pGrouper = CreateGrouperJson ( tCol.m_tLocator, pExpr );
			tSettings.m_bJson = true;
		}
		else if ( eType == VEX_ATTR_FACTORS || eType == VEX_ATTR_FACTORS_JSON )
			return vexFail ( sError, "can not group by ranking factors" );
		else
			tSettings.m_pGrouper = CreateGrouperAttr ( tCol.m_tLocator, eType );
		break;
	default: return FailMode ( tQuery, sError );
	}
	// Reached from the date modes as well as the plain one, so the flags describe the column
	// whichever grouper was made.
	tSettings.m_bMVA = vexIsMvaAttr ( eType );
	tSettings.m_bMva64 = eType == VEX_ATTR_INT64SET;
	dColumns.Add ( iAttr );
	return true;
}

static bool SetupPath ( const CVexQuery & tQuery, const CVexString & sColumn, const IVexSchema & tSchema,
	CVexGroupSorterSettings & tSettings, vex::Vector_T<int> & dColumns, CVexString & sError )
{
	const int iAttr = tSchema.GetAttrIndex ( sColumn.cstr () );
	if ( iAttr < 0 )
		return vexFail ( sError, "groupby: no such attribute '%s'", sColumn.scstr () );
	const CVexColumnInfo & tCol = tSchema.GetAttr ( iAttr );
	if ( tCol.m_eAttrType != VEX_ATTR_JSON && tCol.m_eAttrType != VEX_ATTR_JSON_PTR )
		return vexFail (
			sError, "groupby: attribute '%s' does not have subfields (must be sql_attr_json)", sColumn.scstr () );
	if ( tQuery.m_eGroupFunc != VEX_GROUPBY_ATTR )
		return FailDateOfJson ( sError );
	// The path is parsed from the text as the query has it; sColumn, split from the lowered text,
	// served to find and check the column.
	IVexExpr * pExpr = ParseJsonPath ( tQuery.m_sGroupBy.cstr (), tSchema, tQuery.m_eCollation, sError );
	if ( !pExpr )
		return false;
	tSettings.m_pGrouper = CreateGrouperJson ( tCol.m_tLocator, pExpr );
	tSettings.m_bJson = true;
	dColumns.Add ( iAttr );
	return true;
}

bool SetupGroupBy ( const CVexQuery & tQuery, const IVexSchema & tSchema, bool bImplicit,
	CVexGroupSorterSettings & tSettings, vex::Vector_T<int> & dColumns, CVexString & sError )
{
	const bool bGroupBy = !tQuery.m_sGroupBy.IsEmpty ();
	// Without any grouping the distinct attribute is not looked up either, so an unknown one
	// raises no error.
	if ( !bGroupBy && !bImplicit )
		return true;
	if ( tQuery.m_eGroupFunc == VEX_GROUPBY_ATTRPAIR )
		return vexFail ( sError, "VEX_GROUPBY_ATTRPAIR is not supported any more (just group on 'bigint' attribute)" );

	CVexString sColumn;
	CVexString sPath;
	if ( !bGroupBy )
	{
		// GROUP BY takes precedence over bImplicit, which counts only when the text is empty. No
		// column is read, so dColumns stays as it was.
		tSettings.m_bImplicit = true;
		tSettings.m_pGrouper = CreateGrouperOne ();
	}
	else if ( tQuery.m_eGroupFunc == VEX_GROUPBY_MULTIPLE )
	{
		// Must be tested before the path: SetupPath accepts no mode but VEX_GROUPBY_ATTR, so a
		// list that looks like a path would fail there.
		if ( !SetupMultiple ( tQuery, tSchema, tSettings, dColumns, sError ) )
			return false;
	}
	else if ( vexJsonNameSplit ( vexLowerColumn ( tQuery.m_sGroupBy.View () ).cstr (), &sColumn, &sPath ) )
	{
		// The condition above has filled sColumn with the name in front of the path.
		if ( !SetupPath ( tQuery, sColumn, tSchema, tSettings, dColumns, sError ) )
			return false;
	}
	else if ( !SetupColumn ( tQuery, tSchema, tSettings, dColumns, sError ) )
		return false;

	// Applies to the implicit group as well. The distinct column is recorded in tSettings alone,
	// not in dColumns.
	if ( tQuery.m_sGroupDistinct.IsEmpty () )
		return true;
	const int iDistinct = tSchema.GetAttrIndex ( vexLowerColumn ( tQuery.m_sGroupDistinct.View () ).cstr () );
	if ( iDistinct < 0 )
		return vexFail ( sError, "group-count-distinct attribute '%s' not found", tQuery.m_sGroupDistinct.cstr () );
	tSettings.m_tDistinctLoc = tSchema.GetAttr ( iDistinct ).m_tLocator;
	tSettings.m_eDistinctAttr = tSchema.GetAttr ( iDistinct ).m_eAttrType;
	tSettings.m_bDistinct = true;
	return true;
}
