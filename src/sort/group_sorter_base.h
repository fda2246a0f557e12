// What a group has besides its best match: its key, its counts, its aggregates, and the columns computed from them.

#pragma once

#include "query/filter_factory.h"
#include "sort/aggregates.h"
#include "sort/groupers.h"

#include <memory>
#include <optional>
#include <vector>

/// How a query groups. Columns that it lacks have no locator.
struct CVexGroupSorterSettings
{
	CVexAttrLocator m_tLocGroupby;	  ///< "@groupby", the key
	CVexAttrLocator m_tLocCount;	  ///< "@count"
	CVexAttrLocator m_tLocDistinct;	  ///< "@distinct"
	CVexAttrLocator m_tDistinctLoc;	  ///< the attribute whose values are counted
	CVexAttrLocator m_tLocGroupbyStr; ///< "@groupbystr", the place of a JSON value
	EVexAttr m_eDistinctAttr = VEX_ATTR_NONE;
	bool m_bDistinct = false;
	bool m_bMVA = false; ///< one group for each value of a list
	bool m_bMva64 = false;
	CVexRefcountedPtr<CVexGrouper> m_pGrouper;
	bool m_bImplicit = false; ///< one group of all
	bool m_bJson = false;	  ///< one group for each element of a JSON array
	std::optional<CVexFilterSettings> m_tHaving;
	CVexString m_sHavingAttr; ///< the column that the condition reads

	void FixupLocators ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema );
};

/// A column that is the same for all matches of a group.
bool vexIsOfGroup ( const CVexColumnInfo & tCol );
/// The expression reads such columns.
bool vexReadsAggregates ( const IVexSchema & tSchema, IVexExpr & tExpr );
/// Besides aggregates the column reads only what matches have before they are sorted. The sorter keeps it up to date:
/// nobody else knows the value of a whole group.
bool vexIsComputedFromAggregates ( const IVexSchema & tSchema, const CVexColumnInfo & tCol );

/// Replaces the match that stands for a group, and leaves the group's columns.
class MatchCloner_t
{
public:
	~MatchCloner_t () { Reset (); }

	/// Forgets the columns and frees what is of the old schema's layout.
	void SetSchema ( const IVexSchema * pSchema );
	void KeepColumn ( const CVexAttrLocator & tLoc, bool bText ) { ( bText ? m_dTexts : m_dPlain ).push_back ( tLoc ); }

	void Clone ( CVexMatch & tGroup, const CVexMatch & tPushed );
	/// Takes the columns away from another match of the group.
	void TakeGroupColumns ( CVexMatch & tTo, CVexMatch & tFrom ) const;
	/// Gives a member copies of its group's columns.
	void Combine ( CVexMatch & tMember, const CVexMatch & tGroup ) const;

private:
	const IVexSchema * m_pSchema = nullptr;
	std::vector<CVexAttrLocator> m_dPlain;
	std::vector<CVexAttrLocator> m_dTexts; ///< packed blocks that the group owns
	CVexMatch m_tSpare;

	void Reset ();
};

class BaseGroupSorter_c
{
public:
	explicit BaseGroupSorter_c ( const CVexGroupSorterSettings & tSettings ) : m_tGroup ( tSettings ) {}

protected:
	CVexGroupSorterSettings m_tGroup;
	MatchCloner_t m_tCloner;
	std::vector<std::unique_ptr<IAggrFunc>> m_dAggregates;
	std::unique_ptr<IVexFilter> m_pHaving;
	bool m_bComputesFromPools = false; ///< ComputeColumns() needs BindPools() first

	/// Finds the columns in a new schema. The old one is null at first.
	void SetupBaseGrouper ( const IVexSchema * pOldSchema, const IVexSchema & tSchema );
	/// The column changes when a group takes its final form.
	bool HasFinalForm ( const CVexAttrLocator & tLoc ) const;

	void FinalizeGroup ( CVexMatch & tGroup ) const;
	void UngroupGroup ( CVexMatch & tGroup ) const;
	void BindPools ( const RowPools_t & tPools ) const;
	/// Brings the columns that are computed from aggregates up to date.
	void ComputeColumns ( CVexMatch & tMatch ) const;
	/// Takes the value in the string pool for what the group stands for, with the texts by which groups are sorted.
	void SetGroupValue ( CVexMatch & tGroup, int64_t iValue ) const;
	void SetValuePool ( const uint8_t * pStrings ) const;

private:
	struct ComputedColumn_t
	{
		CVexAttrLocator m_tLocator;
		EVexAttr m_eType;
		CVexRefcountedPtr<IVexExpr> m_pExpr;
	};
	std::vector<ComputedColumn_t> m_dComputed;
	std::vector<ComputedColumn_t> m_dValueTexts;
	std::vector<CVexAttrLocator> m_dAggregated;

	static void ComputeText ( CVexMatch & tMatch, const ComputedColumn_t & tCol );
};
