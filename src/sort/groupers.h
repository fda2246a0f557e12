// From a match to the 64-bit key of its group, and to what the column "@groupby" says of it.

#pragma once

#include "base/json/bson_format.h"
#include "index/expression.h"
#include "index/match.h"
#include "index/query_modes.h"
#include "index/schema.h"
#include "sort/group_hash.h"

/// Where the texts and lists of a match lie, which comes from one of several parts of a live index.
struct RowPools_t
{
	const uint8_t * m_pStrings = nullptr;
	ExprMvaPool_t m_tMva;

	/// The length word, the values behind it; null for no list.
	const uint32_t * GetList ( const CVexMatch & tMatch, const CVexAttrLocator & tLoc ) const
	{
		return m_tMva.m_pPool || g_pMvaArena ? tMatch.GetAttrMVA ( tLoc, m_tMva.m_pPool, m_tMva.m_bArenaProhibit )
											 : nullptr;
	}
};

class CVexGrouper : public IVexRefcounted
{
public:
	/// For one value of a list; 0 where keys come from whole matches.
	virtual uint64_t KeyFromValue ( int64_t ) const { return 0; }
	/// Different groups have different keys.
	virtual uint64_t KeyFromMatch ( const CVexMatch & tMatch ) const = 0;
	virtual void KeysFromMatches ( VecTraits_T<const CVexMatch> dMatches, uint64_t * pKeys ) const
	{
		for ( const CVexMatch & tMatch : dMatches )
			*pKeys++ = KeyFromMatch ( tMatch );
	}
	/// The column "@groupby" for a match with this key. Several groups may share a value, which stays as it is: other
	/// nodes merge their results by it.
	virtual uint64_t GetGroupby ( const CVexMatch &, uint64_t uKey ) const { return uKey; }
	virtual CVexAttrLocator GetLocator () const { return {}; }
	/// Of the column "@groupby".
	virtual EVexAttr GetResultType () const { return VEX_ATTR_BIGINT; }
	virtual void SetStringPool ( const uint8_t * ) {}
	virtual const uint8_t * GetStringPool () const { return nullptr; }
	/// For paths within a JSON attribute that take an index from a list.
	virtual void SetMvaPool ( ExprMvaPool_t ) {}
	virtual bool CanMulti () const { return true; }
};

/// One part of a key over several columns.
struct GroupPart_t
{
	CVexAttrLocator m_tLocator;
	EVexAttr m_eType = VEX_ATTR_NONE;
	CVexRefcountedPtr<IVexExpr> m_pJson; ///< a path in a JSON attribute
};

// The caller gets the only reference.

/// The value itself, or its day, week, month or year.
CVexGrouper * CreateGrouperAttr ( const CVexAttrLocator & tLoc, EVexAttr eType );
CVexGrouper * CreateGrouperDate ( const CVexAttrLocator & tLoc, EVexAttr eType, EVexGroupFunc eFunc );
/// Texts that the collation calls equal share a key.
CVexGrouper * CreateGrouperString ( const CVexAttrLocator & tLoc, EVexAttr eType, EVexCollation eCollation );
CVexGrouper * CreateGrouperMulti ( vex::Vector_T<GroupPart_t> dParts, EVexCollation eCollation );
/// Its key of a match is the place of the JSON value: type and offset. The expression may be null.
CVexGrouper * CreateGrouperJson ( const CVexAttrLocator & tLoc, IVexExpr * pExpr );

/// For JSON values that have no bytes of their own: none, true, false, and what is empty.
inline uint64_t vexKeyOfJsonType ( EVexJsonType eType )
{
	return vexMixKey ( eType );
}

/// One group of all matches.
CVexGrouper * CreateGrouperOne ();

/// Continues a hash over a number or text within a JSON attribute; other values add nothing.
uint64_t HashJsonValue ( EVexJsonType eType, const uint8_t * pValue, uint64_t uPrev );

/// What COUNT(DISTINCT) takes for the value of a match: the number itself, or a hash over what lies elsewhere.
int64_t CalcDistinctValue (
	const CVexMatch & tMatch, const CVexAttrLocator & tLoc, EVexAttr eType, const RowPools_t & tPools );
