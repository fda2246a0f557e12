// Numbers of the ".meta" file, for its writer and its reader.

#pragma once

#include <cstdint>

constexpr uint32_t RT_META_MAGIC = 0x54525856; ///< "VXRT"
constexpr uint32_t RT_META_VERSION = 13;
