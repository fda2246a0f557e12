// From the text of an expression to what computes it.
//
//   EVexAttr eType;
//   bool bUsesWeight;
//   CVexRefcountedPtr<IVexExpr> pExpr (
//   	vexExprParse ( "price*2", tSchema, &eType, &bUsesWeight, sError, nullptr, VEX_COLLATION_LIBC_CI ) );

#pragma once

#include "base/attr_types.h"
#include "base/owned_string.h"
#include "base/vector.h"
#include "index/query_modes.h"

class CVexQueryProfile;
class IVexExpr;
class IVexSchema;

/// Names that mean something to one caller of the parser only, as the factors do to an expression ranker.
class IVexExprHook
{
public:
	virtual ~IVexExprHook () = default;
	/// An id, or -1.
	virtual int IsKnownIdent ( const char * sIdent ) = 0;
	virtual int IsKnownFunc ( const char * sFunc ) = 0;
	/// pLeft and pEvalStage are null for a name without arguments. The caller gets a new node; null sets the error. The
	/// hook holds references of its own to what it keeps of pLeft, the arguments.
	virtual IVexExpr * CreateNode ( int iId, IVexExpr * pLeft, EVexEvalStage * pEvalStage, CVexString & sError ) = 0;
	virtual EVexAttr GetIdentType ( int iId ) = 0;
	/// None refuses the arguments.
	virtual EVexAttr GetReturnType (
		int iId, const vex::Vector_T<EVexAttr> & dArgs, bool bAllConst, CVexString & sError ) = 0;
	/// Around the arguments of each of these names in the finished tree.
	virtual void CheckEnter ( int iId ) = 0;
	virtual void CheckExit ( int iId ) = 0;
};

/// What PACKEDFACTORS() and BM25F() want of the ranker.
enum PackedFactorFlags_e : uint32_t
{
	VEX_FACTOR_ENABLE = 1,
	VEX_FACTOR_CALC_ATC = 2,
	VEX_FACTOR_JSON_OUT = 4
};

/// The caller owns the result; null sets the error. Each of the pointers can be null.
IVexExpr * vexExprParse ( const char * sExpr, const IVexSchema & tSchema, EVexAttr * pAttrType, bool * pUsesWeight,
	CVexString & sError, CVexQueryProfile * pProfile, EVexCollation eCollation = VEX_COLLATION_LIBC_CI,
	IVexExprHook * pHook = nullptr, bool * pZonespanlist = nullptr, uint32_t * pPackedFactorsFlags = nullptr,
	EVexEvalStage * pEvalStage = nullptr );

/// A path to a value within a JSON attribute, with constant keys. Any other expression gives null and an error: an
/// update would write to the place that its value names, or repeat it elsewhere once a key that it reads has changed.
IVexExpr * vexParseJsonPath ( const char * sPath, const IVexSchema & tSchema, CVexString & sError );

/// What lets a value within a JSON attribute answer as a number and text. It holds a reference of its own.
IVexExpr * vexJsonFieldConv ( IVexExpr * pExpr );
