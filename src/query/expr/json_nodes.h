// Values within JSON attributes. A raw accessor answers Int64Eval() with a reference: the offset in the string pool
// and, from bit 32 on, the type. What needs a number or a text goes through the converter.

#pragma once

#include "base/json/bson_reader.h"
#include "query/expr/attribute_nodes.h"
#include "query/expr/list_nodes.h"

/// 0 refers to nothing.
inline int64_t vexJsonRef ( EVexJsonType eType, const uint8_t * pValue, const uint8_t * pPool )
{
	return eType == VEX_JSON_END ? 0 : int64_t ( uint64_t ( eType ) << 32 | uint32_t ( pValue - pPool ) );
}
inline BsonNode_t vexJsonDeref ( int64_t iRef, const uint8_t * pPool )
{
	if ( !pPool || !iRef )
		return {};
	return { pPool + uint32_t ( iRef ), EVexJsonType ( iRef >> 32 & 0xFF ) };
}

inline std::string_view vexJsonText ( const uint8_t * pValue )
{
	const uint32_t uLength = vexJsonUnpackInt ( &pValue );
	return { reinterpret_cast<const char *> ( pValue ), uLength };
}

/// Of any type but 32 bits.
int64_t vexJsonOtherNumber ( const BsonNode_t & tNode, float & fRest );
/// What a value is as a number, 0 where it is none: the whole part, and the rest, which is more than a fraction for a
/// number that needs more than 64 bits.
inline int64_t vexJsonNumber ( const BsonNode_t & tNode, float & fRest )
{
	fRest = 0;
	if ( tNode.m_eType == VEX_JSON_INT32 ) [[likely]]
		return vexJsonLoad<int32_t> ( tNode.m_pValue );
	return vexJsonOtherNumber ( tNode, fRest );
}

/// The base of nodes that take what a raw accessor refers to.
class Expr_JsonFieldConv_c : public Expr_Unary_c
{
public:
	explicit Expr_JsonFieldConv_c ( ExprPtr_t pArg, const char * sTag = "Expr_JsonFieldConv_c" )
		: Expr_Unary_c ( sTag, std::move ( pArg ) )
	{
	}
	float Eval ( const CVexMatch & tMatch ) const override;
	int IntEval ( const CVexMatch & tMatch ) const override;
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override;
	int64_t GetNumber ( const CVexMatch & tMatch, float & fRest ) const override;
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override;
	bool IsJson ( bool & bConverted ) const override { return bConverted = true; }
	void Command ( EVexExprCommand eCmd, void * pArg ) override;

protected:
	const uint8_t * m_pStrings = nullptr;

	BsonNode_t GetValue ( const CVexMatch & tMatch ) const
	{
		return m_pStrings ? vexJsonDeref ( m_pFirst->Int64Eval ( tMatch ), m_pStrings ) : BsonNode_t ();
	}
};

/// ALL, ANY and INDEXOF: a condition over each element of an array.
class Expr_ForIn_c final : public Expr_Int_T<Expr_JsonFieldConv_c>
{
public:
	Expr_ForIn_c ( bool bStopOnFalse, bool bIndex );
	void SetArray ( ExprPtr_t pArray ) { m_pFirst = std::move ( pArray ); }
	void SetCondition ( ExprPtr_t pCondition ) { m_pCondition = std::move ( pCondition ); }
	/// The reference to the current element, which the loop variables of the condition read.
	const int64_t * GetElement () const { return &m_iElement; }

	int IntEval ( const CVexMatch & tMatch ) const override;
	void Command ( EVexExprCommand eCmd, void * pArg ) override;
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override;
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override;

private:
	ExprPtr_t m_pCondition;
	bool m_bStopOnFalse;
	bool m_bIndex;
	mutable int64_t m_iElement = 0;
};

/// A path of keys and indexes, and the types in which they are taken.
struct JsonPath_t
{
	std::vector<ExprPtr_t> m_dKeys;
	std::vector<EVexAttr> m_dTypes;
};

ExprPtr_t vexCreateJsonField ( const ExprLocatorTraits_t & tAttr, JsonPath_t tPath );
/// A key of the top object.
ExprPtr_t vexCreateJsonFastKey ( const ExprLocatorTraits_t & tAttr, const CVexString & sKey );
ExprPtr_t vexCreateIterator ( const int64_t * pElement, JsonPath_t tPath );
// each of these takes a raw accessor
ExprPtr_t vexCreateJsonIsNull ( ExprPtr_t pArg, bool bIsNull );
ExprPtr_t vexCreateJsonLength ( ExprPtr_t pArg );
ExprPtr_t vexCreateJsonAggregate ( ExprPtr_t pArg, EVexAggrFunc eFunc );
ExprPtr_t vexCreateJsonIn ( ExprPtr_t pArg, const InSet_t & tSet );
