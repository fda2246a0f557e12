// A parsed query as text, for people who want to see how it is understood.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

class CVexSchema;
struct XQNode_t;

CVexString vexXQNodeToStr ( const XQNode_t * pNode );
/// The argument of the operator; empty for none.
CVexString vexXQNodeGetExtraStr ( const XQNode_t * pNode );

/// One node a line.
CVexString vexExplainQuery (
	const XQNode_t * pNode, const CVexSchema & tSchema, const vex::Vector_T<CVexString> & dZones );
/// All in one line, without zones.
CVexString vexExplainQueryBrief ( const XQNode_t * pNode, const CVexSchema & tSchema );
