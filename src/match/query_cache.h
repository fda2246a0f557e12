// The matches of slow queries, kept for the next time. Entries are filed under the id of an index's loaded state, and
// must go with it.

#pragma once

#include <cstdint>

/// Drops every entry of the index.
void QcacheDeleteIndex ( int64_t iIndexId );
