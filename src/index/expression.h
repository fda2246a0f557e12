// A computed value of a query, evaluated for one match at a time. A column of a schema keeps the expression that fills
// it.
//
//   pExpr->Command ( VEX_EXPR_SET_STRING_POOL, (void *)pPool );	// once an index
//   pExpr->Eval ( tMatch );										// for each match, in the flavour that is wanted
//
// One query thread owns a tree of them; nodes share their arguments by reference counts.

#pragma once

#include "base/attr_types.h"
#include "base/refcount.h"

#include <cstdint>

class CVexMatch;
class IVexSchema;

/// What an expression is told while it lives. Each command goes on to the arguments; most expressions ignore it.
enum EVexExprCommand
{
	VEX_EXPR_SET_MVA_POOL = 0,		 ///< const ExprMvaPool_t *
	VEX_EXPR_SET_STRING_POOL = 1,	 ///< the first byte of the index's string pool
	VEX_EXPR_SET_EXTRA_DATA = 2,	 ///< IVexExtra * of a search that starts
	VEX_EXPR_GET_DEPENDENT_COLS = 3, ///< vex::Vector_T<int> * that gets the schema index of each attribute that is read
	VEX_EXPR_GET_UDF = 4,			 ///< bool * that becomes true when a user function is called
	VEX_EXPR_PREFETCH = 5			 ///< const RowList_t *: these are asked for next, so texts can be on their way
};

struct ExprMvaPool_t
{
	const uint32_t * m_pPool = nullptr;
	int64_t m_iReserved = 0;
	bool m_bArenaProhibit = false;
};

/// Towards zero; what does not fit gives the nearest limit, and no number gives 0.
constexpr int32_t vexFloatToInt ( double fValue )
{
	if ( fValue != fValue )
		return 0;
	return fValue >= 0x1p31 ? INT32_MAX : fValue <= -0x1p31 ? INT32_MIN : int32_t ( fValue );
}
constexpr int64_t vexFloatToInt64 ( double fValue )
{
	if ( fValue != fValue )
		return 0;
	return fValue >= 0x1p63 ? INT64_MAX : fValue < -0x1p63 ? INT64_MIN : int64_t ( fValue );
}

class IVexExpr : public IVexRefcounted
{
public:
	virtual float Eval ( const CVexMatch & tMatch ) const = 0;
	virtual int IntEval ( const CVexMatch & tMatch ) const { return vexFloatToInt ( Eval ( tMatch ) ); }
	/// Of a value within a JSON attribute: its offset in the string pool and, from bit 32 on, its type; 0 for none.
	virtual int64_t Int64Eval ( const CVexMatch & tMatch ) const { return vexFloatToInt64 ( Eval ( tMatch ) ); }
	/// Int64Eval(), and what it cuts off a number within a JSON attribute, which comparisons must not lose.
	virtual int64_t GetNumber ( const CVexMatch & tMatch, float & fRest ) const
	{
		fRest = 0;
		return Int64Eval ( tMatch );
	}
	/// Returns the length. The caller frees the text with delete[] when IsDataPtrAttr() says so.
	virtual int StringEval ( const CVexMatch &, const uint8_t ** ppStr ) const
	{
		*ppStr = nullptr;
		return 0;
	}
	/// The text as a packed block that the caller owns; null for an empty one.
	const uint8_t * StringEvalPacked ( const CVexMatch & tMatch ) const;
	/// The length word of a list, its values behind it.
	virtual const uint32_t * MvaEval ( const CVexMatch & ) const { return nullptr; }
	/// Ranking factors, as bytes and as a packed block; owned like a text.
	virtual const uint32_t * FactorEval ( const CVexMatch & ) const { return nullptr; }
	virtual const uint8_t * FactorEvalPacked ( const CVexMatch & ) const { return nullptr; }

	virtual bool IsArglist () const { return false; }
	/// What StringEval() and FactorEval() return belongs to the caller.
	virtual bool IsDataPtrAttr () const { return false; }
	virtual IVexExpr * GetArg ( int ) const { return nullptr; }
	virtual int GetNumArgs () const { return 0; }

	/// Reads the attributes of the same names in the new schema from now on.
	virtual void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) = 0;
	virtual void Command ( EVexExprCommand, void * ) {}
	/// True for a value within a JSON attribute; bConverted tells whether it answers as a number and text already.
	virtual bool IsJson ( bool & /* bConverted */ ) const { return false; }

	/// Continues a hash over what decides the value. A value that changes by itself sets bDisable.
	virtual uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) = 0;
};

/// Continues a hash over a column that an expression reads; a computed one counts by what computes it.
uint64_t vexCalcExprDepHash ( const char * sTag, int iColumn, const CVexAttrLocator & tLocator,
	const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable );
