// One parse of an expression: the lexer and the grammar make nodes, which are checked, simplified and then built into
// what computes the value. Nodes refer to each other by index, -1 for none. The arguments of a function hang together
// by comma nodes.
//
// An expression can be nested thousands of levels deep, so nothing here recurses over the tree.

#pragma once

#include "query/expr/build_expr.h"
#include "query/expr/const_list.h"
#include "query/expr/function_table.h"
#include "query/expr/node_bases.h"
#include "query/expr/user_function_nodes.h"

#include <memory>
#include <string_view>

struct TextSpan_t
{
	int m_iStart;
	int m_iLength;
};

/// What tokens and rules carry.
union ExprValue_t
{
	int64_t m_iInt;
	float m_fFloat;
	TextSpan_t m_tSpan;	  ///< quotes included
	int m_iAttr;		  ///< index in the schema
	int m_iId;			  ///< of a function, a user variable or a name of the hook
	const char * m_sName; ///< owned by the parser
	int m_iNode;
};

class Expr_ForIn_c;

struct ExprNode_t
{
	int m_iToken;
	EVexAttr m_eRetType;
	EVexAttr m_eArgType;
	int m_iAttr = -1;
	union
	{
		int64_t m_iConst = 0;
		float m_fConst;
		TextSpan_t m_tSpan;
		int m_iFunc;
		int m_iId;
		int m_iArgs;
		const char * m_sName;
		ConstList_c * m_pList;
		MapArg_t * m_pMap;
		Expr_ForIn_c * m_pLoop;
	};
	int m_iLeft = -1;
	int m_iRight = -1;

	ExprNode_t ( int iToken, EVexAttr eRetType, EVexAttr eArgType = VEX_ATTR_NONE )
		: m_iToken ( iToken ), m_eRetType ( eRetType ), m_eArgType ( eArgType )
	{
	}
};

/// What must stand between a value and a node that computes in a type of its own: nodes compute in the type that they
/// are asked for, and asked for less than they hold they would compute with parts of their operands.
enum class Conversion_e
{
	NONE,
	CUT_FRACTION,
	CUT_JSON_FRACTION, ///< of a number with up to 64 bits
	CUT_TO_32_BITS
};
constexpr Conversion_e GetConversion ( EVexAttr eValue, EVexAttr eWanted )
{
	if ( eWanted != VEX_ATTR_INTEGER && eWanted != VEX_ATTR_BIGINT )
		return Conversion_e::NONE;
	if ( eValue == VEX_ATTR_FLOAT )
		return Conversion_e::CUT_FRACTION;
	if ( eValue == VEX_ATTR_JSON_FIELD )
		return Conversion_e::CUT_JSON_FRACTION;
	return eValue == VEX_ATTR_BIGINT && eWanted == VEX_ATTR_INTEGER ? Conversion_e::CUT_TO_32_BITS : Conversion_e::NONE;
}

class ExprParser_t
{
public:
	ExprParser_t ( const char * sExpr, const IVexSchema & tSchema, IVexExprHook * pHook, CVexQueryProfile * pProfile,
		EVexCollation eCollation );
	~ExprParser_t ();

	/// Null with an error.
	ExprPtr_t Parse ( EVexAttr * pAttrType, bool * pUsesWeight, CVexString & sError );
	/// Whether the parsed expression is a path within a JSON attribute whose keys are all constants.
	bool IsFixedPath () const;

	// What the expression needs of the search
	bool m_bZonespanlist = false;
	uint32_t m_uPackedFactorFlags = 0;
	EVexEvalStage m_eEvalStage = VEX_EVAL_FINAL;

	// For the grammar. Adders return the index of the new node, or -1 after an error.
	int m_iRoot = -1;
	int GetToken ( ExprValue_t * pValue );
	void SyntaxError ( const char * sMessage );
	int AddNodeInt ( int64_t iValue );
	int AddNodeFloat ( float fValue );
	int AddNodeDotNumber ( TextSpan_t tSpan );
	int AddNodeString ( int iToken, TextSpan_t tSpan );
	int AddNodeAttr ( int iToken, int iAttr );
	int AddNodeJsonField ( int iAttr, int iSubscript );
	int AddNodeSpecial ( int iToken );
	int AddNodeHookIdent ( int iId );
	int AddNodeUservar ( int iId );
	int AddNodeIdent ( const char * sName, int iLeft );
	int AddNodeMapArg ( const char * sKey, const char * sValue, int64_t iValue );
	void AppendToMapArg ( int iNode, const char * sKey, const char * sValue, int64_t iValue );
	int AddNodeConstlist ();
	ConstList_c & GetList ( int iNode ) { return *m_dNodes[size_t ( iNode )].m_pList; }
	CVexString GetUnescaped ( TextSpan_t tSpan ) const;
	int AddNodeOp ( int iToken, int iLeft, int iRight );
	int AddNodeFunc0 ( int iFunc );
	int AddNodeFunc ( int iFunc, int iArgs );
	int AddNodeIn ( int iArg, int iSet );
	int AddNodeFor ( int iFunc, int iExpr, int iLoop );
	int AddNodeRemap ( int iCond, int iValue, int iKeys, int iValues );
	int AddNodeRand ( int iSeed );
	int AddNodePF ( int iFunc, int iArg );
	int AddNodeHookFunc ( int iId, int iArgs );
	int AddNodeUdf ( int iCall, int iArgs );

private:
	const char * m_sExpr;
	const char * m_pCur;
	const char * m_pLastTokenStart;
	const IVexSchema & m_tSchema;
	IVexExprHook * m_pHook;
	CVexQueryProfile * m_pProfile;
	EVexCollation m_eCollation;
	int m_iNow;

	CVexString m_sLexerError;
	CVexString m_sParserError;
	CVexString m_sCreateError;

	std::vector<ExprNode_t> m_dNodes;
	std::vector<CVexString> m_dUservars;
	std::vector<std::unique_ptr<CVexString>> m_dNames;
	std::vector<std::unique_ptr<ConstList_c>> m_dLists;
	std::vector<std::unique_ptr<MapArg_t>> m_dMaps;
	std::vector<std::unique_ptr<UdfCall_t>> m_dUdfCalls;

	// the lexer
	bool m_bInOptions = false; ///< between braces
	int LexerError ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	int GetNumber ( ExprValue_t * pValue );
	int GetText ( ExprValue_t * pValue );
	int GetAfterDot ( ExprValue_t * pValue );
	int GetName ( ExprValue_t * pValue );
	int ParseAttr ( int iAttr, const char * sName, ExprValue_t * pValue );
	const char * KeepName ( const char * sName );

	// type rules
	ExprNode_t & Node ( int i ) { return m_dNodes[size_t ( i )]; }
	int Add ( const ExprNode_t & tNode );
	int Fail ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	EVexAttr GetWidestRet ( int iLeft, int iRight );
	std::vector<int> GatherArgs ( int iNode ) const;
	bool CheckForConstSet ( const std::vector<int> & dArgs, size_t iFirst );
	bool CheckFuncArgs ( int iFunc, const std::vector<int> & dArgs );
	bool CheckPolygonArgs ( const char * sName, const std::vector<int> & dArgs );
	bool CheckTypes ( CVexString & sError );

	// simplification
	/// Below a node, children first.
	std::vector<int> PostOrder ( int iRoot ) const;
	int GetHeight () const;
	/// A loop within a loop takes as many times as long as the array has elements, and a key that is computed from
	/// another one is looked up again for each.
	bool CheckNesting ( CVexString & sError ) const;
	void Optimize ();
	void CanonizePass ( int iNode );
	void ConstantFoldPass ( int iNode );
	void FoldFunction ( ExprNode_t & tNode, const ExprNode_t & tArg );
	void VariousOptimizationsPass ( int iNode );
	bool IsConst ( int iNode ) const;
	float GetConstFloat ( int iNode ) const;

	// building
	std::vector<ExprPtr_t> m_dBuilt; ///< by node
	bool CreateError ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	void BindLoopVariables ( const std::vector<int> & dOrder );
	ExprPtr_t CreateTree ();
	ExprPtr_t CreateNode ( int iNode );
	ExprPtr_t CreateEquality ( const ExprNode_t & tNode );
	ExprPtr_t CreateFunction ( int iNode );
	ExprPtr_t CreateIn ( const ExprNode_t & tNode );
	ExprPtr_t CreateGeodist ( const std::vector<int> & dArgs );
	ExprPtr_t CreateExist ( const std::vector<int> & dArgs );
	ExprPtr_t CreateContains ( const std::vector<int> & dArgs );
	ExprPtr_t CreateLength ( int iArg );
	ExprPtr_t CreateAggregate ( int iArg, EVexAggrFunc eFunc );
	ExprPtr_t CreatePackedFactors ( const ExprNode_t & tNode );
	ExprPtr_t CreateBm25f ( const std::vector<int> & dArgs );
	ExprPtr_t CreateUdf ( const ExprNode_t & tNode );
	ExprPtr_t CreateRegex ( const std::vector<int> & dArgs );
	ExprPtr_t CreateSubstringIndex ( const std::vector<int> & dArgs );
	ExprLocatorTraits_t GetColumn ( int iAttr ) const;
	/// A built child, ready to be taken as a number or text.
	ExprPtr_t TakeConverted ( int iNode );
	std::vector<ExprPtr_t> TakeArgs ( const std::vector<int> & dArgs, size_t iFirst, bool bConvert );
	void CheckHookNodes ();
};
