// A search walks the tree of its query by recursion, so a tree may be no higher than the thread's stack allows.

#pragma once

#include "base/owned_string.h"

struct XQNode_t;

[[nodiscard]] bool vexCheckQueryHeight ( const XQNode_t * pRoot, CVexString & sError );
