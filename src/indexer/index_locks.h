// The locks that a run takes before it writes.

#pragma once

#include "index/index.h"

#include <memory>

/// An object that only holds the lock, since a lock would move along with the files of its index. Null with the reason.
std::unique_ptr<CVexIndex> LockPath ( const char * sIndexName, const CVexString & sPath, CVexString & sError );
/// The lock of the files that are written beside the index at that path, as ".tmp". Changes of the index that an
/// earlier run left halfway are completed first: they may still need these files.
std::unique_ptr<CVexIndex> LockBeside ( const char * sIndexName, const CVexString & sPath, CVexString & sError );
/// Behind a change in place: deletes an older set that still waits for the server, which would undo the change. Takes
/// the lock beside the index unless the caller has it: a process that locks a file twice loses the lock with the first.
void DropWaiting ( const char * sIndexName, const CVexString & sPath, std::unique_ptr<CVexIndex> & pBeside );
