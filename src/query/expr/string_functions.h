// Functions that take or give texts.

#pragma once

#include "index/match_sorter.h"
#include "query/expr/attribute_nodes.h"
#include "query/expr/list_nodes.h"

/// Reads the number at the start of a text that need not end in a zero byte.
double vexLeadingDouble ( std::string_view sText );
int64_t vexLeadingInt ( std::string_view sText );
/// Where the numeric characters at the end of a text begin.
const char * vexFindLastNumeric ( std::string_view sText );

/// Both as texts. bNot asks whether they differ.
ExprPtr_t vexCreateTextEq ( ExprPtr_t pFirst, ExprPtr_t pSecond, VexStringCmp_fn fnCollation, bool bNot );
/// Two raw JSON values: as texts when both are, else as numbers.
ExprPtr_t vexCreateJsonEq ( ExprPtr_t pFirst, ExprPtr_t pSecond, VexStringCmp_fn fnCollation, bool bNot );
ExprPtr_t vexCreateTextIn (
	const ExprLocatorTraits_t & tAttr, const std::vector<CVexString> & dValues, VexStringCmp_fn fnCollation );
ExprPtr_t vexCreateStrLength ( ExprPtr_t pArg );
ExprPtr_t vexCreateCrc32 ( ExprPtr_t pArg );
/// eType is the type of the argument; a JSON value comes raw.
ExprPtr_t vexCreateToString ( ExprPtr_t pArg, EVexAttr eType );
ExprPtr_t vexCreateSubstringIndex ( ExprPtr_t pArg, const CVexString & sDelimiter, int iCount );
/// Null with an error when the pattern is none.
ExprPtr_t vexCreateRegex ( ExprPtr_t pArg, const CVexString & sPattern, CVexString & sError );
