// A query tree as text, for people who want to see what became of a query.

#pragma once

#include "base/owned_string.h"

class CVexSchema;
struct XQNode_t;

/// The schema names the fields; without one they are numbers.
CVexString vexReconstructNode ( const XQNode_t * pNode, const CVexSchema * pSchema );
