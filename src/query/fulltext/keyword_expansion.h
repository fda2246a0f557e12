// Widens the keywords of a query, in this order: alternatives that the index or the request asks for, lemmas, and the
// words of the dictionary that match wildcards. Each returns the new root of the subtree.

#pragma once

#include "query/expansion_source.h"

class CVexDict;
class CVexQueryResultMeta;
class SearchLimits_c;
struct XQNode_t;

/// What a request says of keyword expansion.
enum QueryOption_e : int
{
	QUERY_OPT_DEFAULT = 0, ///< as the index has it
	QUERY_OPT_DISABLED = 1,
	QUERY_OPT_ENABLED = 2,
	QUERY_OPT_MORPH_NONE = 3 ///< exact forms only
};

/// Bits.
enum KeywordExpansion_e : int
{
	KWE_EXACT = 1,	   ///< the exact form too
	KWE_STAR = 2,	   ///< words with the keyword inside, or at their beginning, too
	KWE_MORPH_NONE = 4 ///< the exact form only
};

/// The flags that hold for a search; iIndexFlags are the index's own.
int ExpandKeywords ( int iIndexFlags, QueryOption_e eOption, const CVexIndexSettings & tSettings );
XQNode_t * vexQueryExpandKeywords ( XQNode_t * pNode, const CVexIndexSettings & tSettings, int iFlags );

/// For indexes that store all lemmas of a word. Lemmas that the dictionary drops as stopwords are left out.
void TransformAotFilter ( XQNode_t * pNode, CVexDict & tDict, const CVexIndexSettings & tSettings );

struct ExpansionContext_t
{
	const IVexWordlist * m_pWordlist = nullptr;
	CVexQueryResultMeta * m_pResult = nullptr; ///< takes warnings and counts
	int m_iMinPrefixLen = 0;
	int m_iMinInfixLen = 0;
	int m_iExpansionLimit = 0;
	bool m_bHasExactForms = false; ///< the dictionary marks words as written
	bool m_bAllowPayload = false;
	EVexHitless m_eHitless = VEX_HITLESS_NONE;
	const void * m_pIndexData = nullptr;
	CVexScopedPayload * m_pPayloads = nullptr; ///< lives as long as the tree
	SearchLimits_c * m_pLimits = nullptr;	   ///< of the search, if it is one
	bool m_bExcludes = false;				   ///< the part of the tree that is looked at takes documents away
};

XQNode_t * vexExpandXQNode ( XQNode_t * pNode, ExpansionContext_t & tContext );
/// A wildcard and something else.
bool vexHasExpandableWildcards ( const char * sWord );
/// False when the word is too short for the index.
bool vexExpandGetWords ( const char * sWord, const ExpansionContext_t & tContext, IVexWordlist::Args_t & tArgs );
