// What the grammar of select lists works with.

#pragma once

#include "base/owned_string.h"
#include "index/query_modes.h"

#include <string_view>

class CVexQuery;

/// A token or a part of the list: offsets in its text, the end exclusive.
struct SelectBounds_t
{
	int m_iStart = 0;
	int m_iEnd = 0;
};

struct SelectParser_t
{
	CVexString m_sParserError;
	const char * m_sLastToken;
	const char * const m_sStart;
	const char * m_sCurrent;
	CVexQuery & m_tQuery;

	SelectParser_t ( const char * sSelect, CVexQuery & tQuery )
		: m_sLastToken ( sSelect ), m_sStart ( sSelect ), m_sCurrent ( sSelect ), m_tQuery ( tQuery )
	{
	}

	/// 0 at the end.
	int GetToken ( SelectBounds_t * pBounds );
	void SyntaxError ( const char * sMessage );

	/// The item's alias is its own text, up to the closing bracket of an aggregate.
	void AddItem ( const SelectBounds_t & tExpr, EVexAggrFunc eAggr, const SelectBounds_t & tWhole );
	void AddItem ( const char * sExpr, const SelectBounds_t & tWhole );
	void AliasLastItem ( const SelectBounds_t & tAlias );
	void AddOption ( const SelectBounds_t & tName, const SelectBounds_t & tValue );

private:
	std::string_view Text ( const SelectBounds_t & tBounds ) const
	{
		return { m_sStart + tBounds.m_iStart, size_t ( tBounds.m_iEnd - tBounds.m_iStart ) };
	}
	bool IsTokenEqual ( const SelectBounds_t & tBounds, std::string_view sName ) const;
};
