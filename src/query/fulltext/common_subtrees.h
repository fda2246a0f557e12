// Finds subtrees that occur more than once in a batch of queries, so that they are evaluated once.

#pragma once

struct XQQuery_t;

/// Regroups operands so that shared ones become subtrees, and signs every node of a common subtree with its order
/// number and count. Returns the number of common subtrees. Queries without a tree are passed over.
int vexMarkCommonSubtrees ( int iQueries, const XQQuery_t * pQueries );
