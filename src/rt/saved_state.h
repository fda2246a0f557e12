// What the writer and the readers of an index's files agree on.

#pragma once

#include "base/owned_string.h"

#include <cstdint>

constexpr uint32_t RT_META_MAGIC = 0x54525856; ///< "VXRT"
constexpr uint32_t RT_META_VERSION = 13;

/// Takes the lock of an index, and completes the change of its files that an earlier process left. The file is the
/// caller's to close; -1 when there is no lock.
[[nodiscard]] bool LockIndexFiles ( const CVexString & sBase, int & iLockFile, CVexString & sError );
