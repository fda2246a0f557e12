// Values against lists: IN, INTERVAL, BITDOT, REMAP, and what multi-value attributes offer.

#pragma once

#include "query/expr/attribute_nodes.h"
#include "query/expr/const_list.h"
#include "query/user_variables.h"

/// The values that IN compares with.
struct InSet_t
{
	const ConstList_c * m_pList = nullptr;		   ///< or
	CVexRefcountedPtr<UservarIntSet_c> m_pUservar; ///< shared with the server
};

/// eArgType is the type of the argument.
ExprPtr_t vexCreateIn ( ExprPtr_t pArg, EVexAttr eArgType, const InSet_t & tSet );
ExprPtr_t vexCreateMvaIn ( const ExprLocatorTraits_t & tAttr, const InSet_t & tSet );
/// dArgs: the value, then the bounds; eType is the widest type among them.
ExprPtr_t vexCreateInterval ( std::vector<ExprPtr_t> dArgs, EVexAttr eType, bool bConstBounds );
/// dArgs: the mask, then the weights.
ExprPtr_t vexCreateBitdot ( std::vector<ExprPtr_t> dArgs, EVexAttr eType );
ExprPtr_t vexCreateRemap (
	ExprPtr_t pCond, ExprPtr_t pDefault, const ConstList_c & tKeys, const ConstList_c & tValues );
ExprPtr_t vexCreateMvaAggregate ( const ExprLocatorTraits_t & tAttr, EVexAggrFunc eFunc );
ExprPtr_t vexCreateMvaLength ( const ExprLocatorTraits_t & tAttr );
