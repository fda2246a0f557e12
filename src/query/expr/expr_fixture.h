// Four documents with an attribute of each kind, and the values that expressions have for them.

#pragma once

#include "base/json/test_json_text.h"
#include "index/packed_attrs.h"
#include "query/expr/build_expr.h"
#include "query/expr/node_bases.h"

#include <string>

// The matches point into m_dRows, and offsets in the rows refer to the two pools, so an expression
// over these documents can be evaluated only while this object lives.
class ExprDocuments_c
{
public:
	static constexpr int COUNT = 4;
	CVexSchema m_tSchema;
	CVexMatch m_dMatches[COUNT];
	vex::Vector_T<uint8_t> m_dStrings;
	vex::Vector_T<uint32_t> m_dMva;

	ExprDocuments_c ()
	{
		// The order has to match that of dValues in Set(), which pairs values with attributes by
		// index.
		for ( const auto & [sName, eType] : std::initializer_list<std::pair<const char *, EVexAttr>>{
				  { "gid", VEX_ATTR_INTEGER }, { "ts", VEX_ATTR_TIMESTAMP }, { "price", VEX_ATTR_FLOAT },
				  { "big", VEX_ATTR_BIGINT }, { "cats", VEX_ATTR_UINT32SET }, { "tag", VEX_ATTR_STRING },
				  { "j", VEX_ATTR_JSON }, { "wide", VEX_ATTR_INT64SET } } )
			m_tSchema.AddAttr ( { sName, eType }, false );
		m_tSchema.AddField ( "title" );
		// Takes up offset 0 in both pools. AddBytes() returns 0 for an empty value, so no stored
		// value may start there.
		m_dStrings.Add ( 0 );
		m_dMva.Add ( 0 );
		Set ( 0, 10, 1709210096, 1.5f, -5, { 3, 5 }, "alpha", "{\"p\":12,\"a\":[1,5,3],\"s\":\"Red\"}" );
		Set ( 1, 20, 0, 2.5f, 7, {}, "", "{\"p\":20.9,\"a\":[]}" );
		Set ( 2, 30, 0, 9.5f, -7, { 9 }, "a.b.c", "{\"q\":1,\"ms\":1700000000123,\"next\":1700000000124}" );
		Set ( 3, 4294967295, 0, 9, 0, { 1, 10 }, "7 up", "[1,2]" );
	}

	/// The error, or the values of all documents.
	std::string Compute ( const char * sExpr, EVexCollation eCollation = VEX_COLLATION_LIBC_CI )
	{
		CVexString sError;
		EVexAttr eType = VEX_ATTR_NONE;
		ExprPtr_t pExpr ( vexExprParse ( sExpr, m_tSchema, &eType, nullptr, sError, nullptr, eCollation ) );
		if ( !pExpr )
			return sError.scstr ();
		// Has to come before the first evaluation, as rows hold only offsets for strings and
		// lists.
		SetPools ( *pExpr );
		std::string sResult;
		// The values are separated by blanks, with none before the first: "big" gives "-5 7 -7 0".
		for ( const CVexMatch & tMatch : m_dMatches )
			sResult += ( &tMatch == m_dMatches ? "" : " " ) + Print ( *pExpr, eType, tMatch );
		return sResult;
	}

	// Hands over the current start addresses, which a later append to a pool could make stale.
	void SetPools ( IVexExpr & tExpr )
	{
		ExprMvaPool_t tMva{ m_dMva.Begin () };
		tExpr.Command ( VEX_EXPR_SET_MVA_POOL, &tMva );
		tExpr.Command ( VEX_EXPR_SET_STRING_POOL, m_dStrings.Begin () );
	}

	static std::string Print ( const IVexExpr & tExpr, EVexAttr eType, const CVexMatch & tMatch )
	{
		char sText[64];
		switch ( eType )
		{
		case VEX_ATTR_INTEGER: return std::to_string ( tExpr.IntEval ( tMatch ) );
		case VEX_ATTR_BIGINT: return std::to_string ( tExpr.Int64Eval ( tMatch ) );
		// The quotes make an empty text visible as ''.
		case VEX_ATTR_STRINGPTR: return "'" + std::string ( ExprText_c ( tExpr, tMatch ).View () ) + "'";
		default: snprintf ( sText, sizeof ( sText ), "%g", double ( tExpr.Eval ( tMatch ) ) ); return sText;
		}
	}

private:
	std::vector<uint32_t> m_dRows[COUNT];

	// Stores a packed length followed by the bytes and returns the offset of the length. "alpha"
	// is the first text, so it gets offset 1.
	uint32_t AddBytes ( const void * pData, int iLength )
	{
		if ( !iLength )
			return 0;
		const uint32_t uOffset = uint32_t ( m_dStrings.GetLength () );
		uint8_t dLength[3];
		const int iBytes = vexPackStrlen ( dLength, iLength );
		m_dStrings.Append ( { dLength, iBytes } );
		m_dStrings.Append ( { static_cast<const uint8_t *> ( pData ), iLength } );
		return uOffset;
	}

	/// Also an empty one, as a build does beside one with values.
	uint32_t AddList ( const std::vector<uint32_t> & dWords )
	{
		// The count is in 32-bit words, not values: {3, 5} becomes 2, 3, 5 in the plain list and
		// 4, 3, 1, 5, 1 in the wide one.
		const uint32_t uOffset = uint32_t ( m_dMva.GetLength () );
		m_dMva.Add ( uint32_t ( dWords.size () ) );
		for ( uint32_t uWord : dWords )
			m_dMva.Add ( uWord );
		return uOffset;
	}

	void Set ( int i, uint32_t uGid, uint32_t uTime, float fPrice, int64_t iBig, std::vector<uint32_t> dCats,
		const char * sTag, const char * sJson )
	{
		// the wide list has the same values with bit 32 set
		const uint32_t uCats = AddList ( dCats );
		std::vector<uint32_t> dWide;
		// Low word first: 3 is stored as 3, 1 and reads as 4294967299.
		for ( uint32_t uCat : dCats )
			dWide.insert ( dWide.end (), { uCat, 1 } );
		const auto dBlob = ParseJson ( sJson );
		// Each value is given as raw bits. The braces evaluate from left to right, so the pools
		// fill in this order.
		const uint64_t dValues[] = { uGid, uTime, std::bit_cast<uint32_t> ( fPrice ), uint64_t ( iBig ), uCats,
			AddBytes ( sTag, int ( strlen ( sTag ) ) ), AddBytes ( dBlob.Begin (), int ( dBlob.GetLength () ) ),
			AddList ( dWide ) };
		m_dRows[i].resize ( size_t ( m_tSchema.GetStaticSize () ) );
		for ( int iAttr = 0; iAttr < m_tSchema.GetAttrsCount (); iAttr++ )
			vexSetRowAttr ( m_dRows[i].data (), m_tSchema.GetAttr ( iAttr ).m_tLocator, dValues[iAttr] );
		m_dMatches[i].m_uDocID = uint64_t ( i + 1 );
		m_dMatches[i].m_pStatic = m_dRows[i].data ();
	}
};
