// The leaves of expressions: attributes of the match, its id and weight, and constants.

#pragma once

#include "base/json/bson_format.h"
#include "index/packed_attrs.h"
#include "query/expr/node_bases.h"

/// Of the attribute's own type: numbers, texts, lists and ranking factors. bSigned reads 32 bits as a signed number.
ExprPtr_t vexCreateAttrNode ( const ExprLocatorTraits_t & tAttr, bool bSigned = false );
ExprPtr_t vexCreateIdNode ();
ExprPtr_t vexCreateWeightNode ();
bool vexIsWeightNode ( const IVexExpr & tExpr );

/// By the type: integer, bigint or, for any other, float.
ExprPtr_t vexCreateConst ( EVexAttr eType, int64_t iValue );
ExprPtr_t vexCreateConst ( float fValue );
ExprPtr_t vexCreateConst ( const CVexString & sText );

/// The text between the quotes that a constant stands in, without its escapes.
CVexString SqlUnescape ( std::string_view sQuoted );

/// Reads the text of a string column, whether its rows point into the pool or own a packed copy.
class StringColumn_t : public ExprLocatorTraits_t
{
public:
	explicit StringColumn_t ( const ExprLocatorTraits_t & tAttr ) : ExprLocatorTraits_t ( tAttr ) {}
	void HandleCommand ( EVexExprCommand eCmd, void * pArg );
	int GetText ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const;

private:
	const uint8_t * m_pStrings = nullptr;
};

/// Reads the values of a multi-value column.
class MvaColumn_t : public ExprLocatorTraits_t
{
public:
	explicit MvaColumn_t ( const ExprLocatorTraits_t & tAttr ) : ExprLocatorTraits_t ( tAttr ) {}
	void HandleCommand ( EVexExprCommand eCmd, void * pArg );
	/// The length word and the values; null for no list. It holds until the next call.
	const uint32_t * GetList ( const CVexMatch & tMatch ) const;
	/// The words of the values.
	VecTraits_T<const uint32_t> GetWords ( const CVexMatch & tMatch ) const
	{
		const uint32_t * pList = GetList ( tMatch );
		return pList ? VecTraits_T<const uint32_t> ( pList + 1, *pList ) : VecTraits_T<const uint32_t> ();
	}
	bool Is64 () const { return m_eColumn == VEX_ATTR_INT64SET || m_eColumn == VEX_ATTR_INT64SET_PTR; }
	uint64_t HashFlag ( uint64_t uHash ) const { return vexFNV64 ( &m_bArenaProhibit, 1, uHash ); }

private:
	const uint32_t * m_pPool = nullptr;
	bool m_bArenaProhibit = false;
	mutable vex::Vector_T<uint32_t> m_dUnpacked;
};

/// Two words, the lower one first.
inline int64_t vexMva64 ( const uint32_t * pWords )
{
	return int64_t ( pWords[0] | uint64_t ( pWords[1] ) << 32 );
}
