// One search request, and what else reaches the search of one index. Plain data: whoever asks fills it and outlives the
// search.

#pragma once

#include "base/ordered_hash.h"
#include "base/owned_string.h"
#include "base/vector.h"
#include "index/filter_settings.h"
#include "index/match.h"
#include "index/query_modes.h"

#include <utility>

class IVexKeywordsStat;
class QueryParser_i;
class SearchLimits_c;

/// One item of a select list.
struct CVexQueryItem
{
	CVexString m_sExpr;
	CVexString m_sAlias;
	EVexAggrFunc m_eAggrFunc = VEX_AGGR_NONE;
};

/// Other values of an attribute, for this query alone.
struct CVexAttrOverride
{
	CVexString m_sAttr;
	EVexAttr m_eAttrType = VEX_ATTR_NONE;
	vex::Vector_T<std::pair<uint64_t, uint64_t>> m_dValues; ///< document id and value, by ascending id
};

struct CVexNamedInt
{
	CVexString m_sName;
	int m_iValue = 0;
};

class CVexQuery
{
public:
	// full text
	CVexString m_sQuery;
	/// All modes read the query language alike. To take a text as plain words, put a backslash before each of its
	/// signs and capital letters.
	EVexMatchMode m_eMode = VEX_MATCH_EXTENDED;
	const QueryParser_i * m_pQueryParser = nullptr; ///< null for the plain query language
	int m_iExpandKeywords = 0;						///< a mode of keyword expansion, 0 for the index's own
	bool m_bSimplify = false;						///< let the optimiser rewrite boolean queries
	uint32_t m_uDebugFlags = 0;						///< bit 0: don't merge rare words of a wildcard into one list
	CVexString m_sQueryTokenFilterLib;
	CVexString m_sQueryTokenFilterName;
	CVexString m_sQueryTokenFilterOpts;

	// ranking
	EVexRankMode m_eRanker = VEX_RANK_PROXIMITY_BM25;
	CVexString m_sRankerExpr;
	CVexString m_sUDRanker; ///< a plugin's name
	CVexString m_sUDRankerOpts;
	bool m_bGlobalIDF = false;
	bool m_bPlainIDF = false;		///< without the correction for frequent words
	bool m_bNormalizedTFIDF = true; ///< divide by the number of keywords
	bool m_bZSlist = false;			///< an expression reads the zone spans of documents, so they are kept
	vex::Vector_T<CVexNamedInt> m_dFieldWeights;
	vex::Vector_T<uint32_t> m_dWeights; ///< by field number; names win

	// which documents
	vex::Vector_T<CVexFilterSettings> m_dFilters;
	vex::Vector_T<FilterTreeItem_t> m_dFilterTree; ///< empty when all filters must pass
	vex::Vector_T<CVexAttrOverride> m_dOverrides;

	// columns
	CVexString m_sSelect = "*";
	vex::Vector_T<CVexQueryItem> m_dItems;	  ///< the parsed select list
	vex::Vector_T<CVexQueryItem> m_dRefItems; ///< of an outer query over this one

	// order
	EVexSortMode m_eSort = VEX_SORT_RELEVANCE;
	CVexString m_sSortBy;
	bool m_bSortKbuffer = false;
	int64_t m_iRandSeed = -1; ///< negative: from the clock
	EVexCollation m_eCollation = VEX_COLLATION_LIBC_CI;
	int m_iMaxMatches = 1000; ///< a sorter keeps so many, or so many groups
	// the page, for who asks: results have up to m_iMaxMatches matches from the first one on
	int m_iOffset = 0;
	int m_iLimit = 20;

	// groups
	CVexString m_sGroupBy; ///< empty for none
	EVexGroupFunc m_eGroupFunc = VEX_GROUPBY_ATTR;
	CVexString m_sGroupSortBy = "@groupby desc";
	int m_iGroupbyLimit = 1; ///< rows of each group
	CVexString m_sGroupDistinct;
	bool m_bFacetHead = false; ///< the first of several queries that differ only in their groups
	bool m_bFacet = false;

	// the distance from a point, as column "@geodist"
	bool m_bGeoAnchor = false;
	CVexString m_sGeoLatAttr;
	CVexString m_sGeoLongAttr;
	float m_fGeoLatitude = 0.0f; ///< radians
	float m_fGeoLongitude = 0.0f;

	// limits
	int m_iCutoff = 0;			  ///< stop after that many matches; 0 for none
	uint32_t m_uMaxQueryMsec = 0; ///< 0 for none
	int m_iMaxPredictedMsec = 0;
	bool m_bReverseScan = false;
	bool m_bLowPriority = false;

	// an update of all documents that match
	bool m_bIgnoreNonexistent = false;
	bool m_bStrict = false;
};

/// Ascending ids of documents that an index hides in others.
using KillListTrait_t = VecTraits_T<const uint64_t>;
using KillListVector = vex::Vector_T<KillListTrait_t>;

/// What the search of one index gets besides the query.
struct CVexMultiQueryArgs
{
	const KillListVector & m_dKillList; ///< of the indexes that are searched after this one
	KillListTrait_t m_dDeadRows{};		///< more of them for searches without words: all are documents of this index
	const int m_iIndexWeight;
	int m_iTag = 0;					   ///< given to every match
	uint32_t m_uPackedFactorFlags = 0; ///< bit 0: the select list asks for ranking factors
	bool m_bLocalDF = false;		   ///< words weigh the same in all parts of a live index
	/// Counts the documents of words; null for the index itself. The rarer a word, the more it weighs: weights of
	/// several indexes compare only when each search counts in all of them. m_iTotalDocs and what follows it are then
	/// sums as well.
	const IVexKeywordsStat * m_pCounts = nullptr;
	/// The same for whoever has counted already: documents by CVexKeywordInfo::m_sTokenized, of the query's text
	/// without its backslashes.
	const VexStrHash_T<int64_t> * m_pLocalDocs = nullptr;
	int64_t m_iTotalDocs = 0;				///< 0 for the index's own
	const int64_t * m_pFieldLens = nullptr; ///< total words of each field; null for the index's own
	int64_t m_iFieldLenDocs = 0;			///< the documents that have them
	/// At the end of the search matches stand without the index. For one sorter over a plain index and then a live one
	/// with the same columns, only the second search does so, and both get the same result. Others can share a sorter
	/// only when the caller does this himself, by the tags of matches: see MakeSortersStandalone().
	bool m_bModifySorterSchemas = true;
	int64_t m_iSchemaVersion = 0;		  ///< of the copy that the sorters were made over
	SearchLimits_c * m_pLimits = nullptr; ///< of the search that this one is a part of; null for the query's own

	CVexMultiQueryArgs ( const KillListVector & dKillList, int iIndexWeight )
		: m_dKillList ( dKillList ), m_iIndexWeight ( iIndexWeight )
	{
	}
	CVexMultiQueryArgs ( KillListVector &&, int ) = delete; ///< the list must live longer
};
