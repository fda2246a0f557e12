/*
 * Keeps one global log pointer and one flag, both unset at start.
 */
#include "index/binlog.h"

IVexBinlog * g_pBinlog = nullptr;

volatile bool & RTChangesAllowed ()
{
	static volatile bool bAllowed = false;
	return bAllowed;
}
