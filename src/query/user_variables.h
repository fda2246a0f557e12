// Lists of numbers that a server keeps under names like @blocked, for conditions with many values.

#pragma once

#include "base/owned_string.h"
#include "base/refcount.h"
#include "base/vector.h"

/// Ascending. Queries of several threads may share one.
class UservarIntSet_c : public vex::Vector_T<int64_t>, public IVexRefcountedMT
{
};

/// Finds a set by its lower-case name, '@' included; the caller gets a reference. Null for an unknown name. The program
/// that keeps such sets installs it.
using UservarsHook_fn = UservarIntSet_c * (*)( const CVexString & sName );
inline UservarsHook_fn g_pUservarsHook = nullptr;
