/*
 * Looks after the columns that belong to a group as a whole while the match that stands for it
 * changes. SetupBaseGrouper() runs for each schema: it moves the locators, then sorts the columns
 * into those the cloner keeps, those with an aggregate, those computed from aggregates and those
 * computed from the value of a group. Later calls walk these lists without a look at the schema. A
 * group goes from running to final form by FinalizeGroup() and then ComputeColumns(), and back by
 * UngroupGroup().
 */
#include "sort/group_sorter_base.h"

#include "base/log.h"
#include "index/packed_attrs.h"
#include "sort/sort_key_columns.h"

#include <algorithm>

void CVexGroupSorterSettings::FixupLocators ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
{
	for ( CVexAttrLocator * pLoc :
		{ &m_tLocGroupby, &m_tLocCount, &m_tLocDistinct, &m_tDistinctLoc, &m_tLocGroupbyStr } )
		vexFixupLocator ( *pLoc, pOldSchema, pNewSchema );
	// Compares with the locator just moved above, so the order matters. The type is read anew
	// because the column may have another one in the new schema, and values are read by it.
	for ( int i = 0; m_bDistinct && i < pNewSchema->GetAttrsCount (); i++ )
		if ( pNewSchema->GetAttr ( i ).m_tLocator == m_tDistinctLoc )
			m_eDistinctAttr = pNewSchema->GetAttr ( i ).m_eAttrType;
}

/// What lies in the pools of an index.
static bool IsPooled ( EVexAttr eType )
{
	return eType == VEX_ATTR_STRING || eType == VEX_ATTR_JSON || eType == VEX_ATTR_JSON_FIELD || vexIsMvaAttr ( eType );
}

static bool IsGroupColumn ( const CVexString & sName )
{
	return sName == "@groupby" || sName == "@count" || sName == "@distinct" || sName == "@groupbystr";
}

bool vexIsOfGroup ( const CVexColumnInfo & tCol )
{
	return tCol.m_eAggrFunc != VEX_AGGR_NONE || IsGroupColumn ( tCol.m_sName ) || tCol.m_bAggregates;
}

// The numbers are indexes into a schema, so callers must look them up in the one that the
// expression belongs to.
static vex::Vector_T<int> GetReadColumns ( IVexExpr & tExpr )
{
	vex::Vector_T<int> dColumns;
	tExpr.Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
	return dColumns;
}

bool vexReadsAggregates ( const IVexSchema & tSchema, IVexExpr & tExpr )
{
	return std::ranges::any_of (
		GetReadColumns ( tExpr ), [&] ( int iColumn ) { return vexIsOfGroup ( tSchema.GetAttr ( iColumn ) ); } );
}

bool vexIsComputedFromAggregates ( const IVexSchema & tSchema, const CVexColumnInfo & tCol )
{
	if ( !tCol.m_bAggregates || tCol.m_eStage != VEX_EVAL_FINAL ||
		 ( !vexIsNumberAttr ( tCol.m_eAttrType ) && tCol.m_eAttrType != VEX_ATTR_STRINGPTR ) )
		return false;
	// A packed text is accepted as input only when the column has an expression of its own; one
	// such column without it makes the whole answer false.
	return std::ranges::all_of ( GetReadColumns ( *tCol.m_pExpr ),
		[&] ( int iColumn )
		{
			const CVexColumnInfo & tRead = tSchema.GetAttr ( iColumn );
			const bool bOwnText = tRead.m_eAttrType == VEX_ATTR_STRINGPTR && tRead.m_pExpr;
			return vexIsNumberAttr ( tRead.m_eAttrType ) || IsPooled ( tRead.m_eAttrType ) || bOwnText;
		} );
}

// The texts of the spare match are reached through its dynamic part, so they are freed before it.
// The pointer is nulled as this runs again in the destructor.
void MatchCloner_t::Reset ()
{
	if ( m_pSchema )
		m_pSchema->FreeDataPtrs ( m_tSpare );
	delete[] m_tSpare.m_pDynamic;
	m_tSpare.m_pDynamic = nullptr;
	m_dPlain.clear ();
	m_dTexts.clear ();
}

void MatchCloner_t::SetSchema ( const IVexSchema * pSchema )
{
	// Must come before the new schema is stored, as the spare match still has the old layout. The
	// schema is not owned, and has to live until the next call or the destructor.
	Reset ();
	m_pSchema = pSchema;
}

// Works on a spare copy: the pushed match goes there, takes over the columns of the group, and
// changes places with it. The former best match stays in the spare until the next call or Reset().
void MatchCloner_t::Clone ( CVexMatch & tGroup, const CVexMatch & tPushed )
{
	m_pSchema->CloneMatch ( m_tSpare, tPushed );
	TakeGroupColumns ( m_tSpare, tGroup );
	m_tSpare.Swap ( tGroup );
}

void MatchCloner_t::TakeGroupColumns ( CVexMatch & tTo, CVexMatch & tFrom ) const
{
	for ( const CVexAttrLocator & tLoc : m_dPlain )
		tTo.SetAttr ( tLoc, tFrom.GetAttr ( tLoc ) );
	// Texts are exchanged, not copied, so that each block keeps one owner; with the same pointer
	// in both matches it would be freed twice.
	for ( const CVexAttrLocator & tLoc : m_dTexts )
	{
		const uint64_t uText = tTo.GetAttr ( tLoc );
		tTo.SetAttr ( tLoc, tFrom.GetAttr ( tLoc ) );
		tFrom.SetAttr ( tLoc, uText );
	}
}

void MatchCloner_t::Combine ( CVexMatch & tMember, const CVexMatch & tGroup ) const
{
	for ( const CVexAttrLocator & tLoc : m_dPlain )
		tMember.SetAttr ( tLoc, tGroup.GetAttr ( tLoc ) );
	// The member gets a block of its own, as both matches free theirs later. They must be two
	// different matches: the old text of the member is freed before that of the group is read.
	for ( const CVexAttrLocator & tLoc : m_dTexts )
	{
		vexDeallocatePacked ( reinterpret_cast<const uint8_t *> ( tMember.GetAttr ( tLoc ) ) );
		const uint8_t * pText;
		const int iLength = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tGroup.GetAttr ( tLoc ) ), &pText );
		tMember.SetAttr ( tLoc, reinterpret_cast<uint64_t> ( vexPackPtrAttr ( pText, iLength ) ) );
	}
}

void BaseGroupSorter_c::SetupBaseGrouper ( const IVexSchema * pOldSchema, const IVexSchema & tSchema )
{
	// First of all, since the locators are handed to the cloner, the aggregates and the filter
	// below.
	if ( pOldSchema )
		m_tGroup.FixupLocators ( pOldSchema, &tSchema );
	m_tCloner.SetSchema ( &tSchema );
	m_dAggregates.clear ();
	m_dAggregated.clear ();
	m_dComputed.clear ();
	m_bComputesFromPools = false;
	m_dValueTexts.clear ();

	m_tCloner.KeepColumn ( m_tGroup.m_tLocGroupby, false );
	m_tCloner.KeepColumn ( m_tGroup.m_tLocCount, false );
	if ( m_tGroup.m_bDistinct )
		m_tCloner.KeepColumn ( m_tGroup.m_tLocDistinct, false );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tCol = tSchema.GetAttr ( i );
		if ( vexIsComputedFromAggregates ( tSchema, tCol ) )
		{
			m_dComputed.push_back ( { tCol.m_tLocator, tCol.m_eAttrType, tCol.m_pExpr } );
			// One pooled input is enough to make the sorter remember the pools of each row.
			for ( int iColumn : GetReadColumns ( *tCol.m_pExpr ) )
				m_bComputesFromPools |= IsPooled ( tSchema.GetAttr ( iColumn ).m_eAttrType );
		}
		if ( tCol.m_eStage == VEX_EVAL_SORTER && tCol.m_pExpr )
			m_dValueTexts.push_back ( { tCol.m_tLocator, tCol.m_eAttrType, tCol.m_pExpr } );
		// The columns of the group itself are skipped, as the key and the counts were given to the
		// cloner above and are counted by the sorter.
		if ( tCol.m_eAggrFunc == VEX_AGGR_NONE || IsGroupColumn ( tCol.m_sName ) ||
			 vexIsSortStringInternal ( tCol.m_sName.scstr () ) )
			continue;
		if ( IAggrFunc * pAggregate = CreateAggregate ( tCol, m_tGroup.m_tLocCount ) )
			m_dAggregates.emplace_back ( pAggregate );
		// Kept even when there is no aggregate object for the column, or the next better match
		// would overwrite its value.
		m_tCloner.KeepColumn ( tCol.m_tLocator, tCol.m_eAggrFunc == VEX_AGGR_CAT );
		m_dAggregated.push_back ( tCol.m_tLocator );
	}

	m_pHaving.reset ();
	if ( m_tGroup.m_tHaving )
	{
		CVexString sError;
		m_pHaving.reset ( vexCreateAggrFilter ( *m_tGroup.m_tHaving, m_tGroup.m_sHavingAttr, tSchema, sError ) );
		// whoever made the settings has tried the condition over this schema
		if ( !m_pHaving )
			vexDie ( "can't filter groups any more: %s", sError.scstr () );
	}
}

// Tells the sorter whether groups must be finalized before the worst are cut. An order by "@count"
// alone needs no such step, as that column is in neither list.
bool BaseGroupSorter_c::HasFinalForm ( const CVexAttrLocator & tLoc ) const
{
	return std::find ( m_dAggregated.begin (), m_dAggregated.end (), tLoc ) != m_dAggregated.end () ||
		   std::any_of ( m_dComputed.begin (), m_dComputed.end (),
			   [&] ( const ComputedColumn_t & tCol ) { return tCol.m_tLocator == tLoc; } );
}

void BaseGroupSorter_c::FinalizeGroup ( CVexMatch & tGroup ) const
{
	for ( const auto & pAggregate : m_dAggregates )
		pAggregate->Finalize ( tGroup );
}

void BaseGroupSorter_c::UngroupGroup ( CVexMatch & tGroup ) const
{
	// Undoes FinalizeGroup(), so the two must take turns: a group finalized twice would, for one,
	// have its average divided again.
	for ( const auto & pAggregate : m_dAggregates )
		pAggregate->Ungroup ( tGroup );
}

// The expressions are shared by all rows, while rows can come from different indexes. So the pools
// of a row are bound before its columns are computed, and the current ones afterwards.
void BaseGroupSorter_c::BindPools ( const RowPools_t & tPools ) const
{
	ExprMvaPool_t tMva = tPools.m_tMva;
	for ( const ComputedColumn_t & tCol : m_dComputed )
	{
		tCol.m_pExpr->Command ( VEX_EXPR_SET_STRING_POOL, const_cast<uint8_t *> ( tPools.m_pStrings ) );
		tCol.m_pExpr->Command ( VEX_EXPR_SET_MVA_POOL, &tMva );
	}
}

void BaseGroupSorter_c::ComputeText ( CVexMatch & tMatch, const ComputedColumn_t & tCol )
{
	const uint8_t * pOld = reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tCol.m_tLocator ) );
	tMatch.SetAttr ( tCol.m_tLocator, reinterpret_cast<uint64_t> ( tCol.m_pExpr->StringEvalPacked ( tMatch ) ) );
	// Freed last, so that the column never points to a freed block while the expression reads the
	// match.
	vexDeallocatePacked ( pOld );
}

void BaseGroupSorter_c::ComputeColumns ( CVexMatch & tMatch ) const
{
	for ( const ComputedColumn_t & tCol : m_dComputed )
	{
		if ( tCol.m_eType == VEX_ATTR_FLOAT )
			tMatch.SetAttrFloat ( tCol.m_tLocator, tCol.m_pExpr->Eval ( tMatch ) );
		else if ( tCol.m_eType == VEX_ATTR_BIGINT )
			tMatch.SetAttr ( tCol.m_tLocator, uint64_t ( tCol.m_pExpr->Int64Eval ( tMatch ) ) );
		else if ( tCol.m_eType == VEX_ATTR_STRINGPTR )
			ComputeText ( tMatch, tCol );
		else
			tMatch.SetAttr ( tCol.m_tLocator, uint32_t ( tCol.m_pExpr->IntEval ( tMatch ) ) );
	}
}

void BaseGroupSorter_c::SetGroupValue ( CVexMatch & tGroup, int64_t iValue ) const
{
	if ( !m_tGroup.m_tLocGroupbyStr.m_bDynamic )
		return;
	// The value goes in before the texts, whose expressions are evaluated over this same match.
	tGroup.SetAttr ( m_tGroup.m_tLocGroupbyStr, uint64_t ( iValue ) );
	for ( const ComputedColumn_t & tCol : m_dValueTexts )
		ComputeText ( tGroup, tCol );
}

// Has to be called with the pool of the current index before its matches are pushed, as
// SetGroupValue() evaluates these expressions at once.
void BaseGroupSorter_c::SetValuePool ( const uint8_t * pStrings ) const
{
	for ( const ComputedColumn_t & tCol : m_dValueTexts )
		tCol.m_pExpr->Command ( VEX_EXPR_SET_STRING_POOL, const_cast<uint8_t *> ( pStrings ) );
}
