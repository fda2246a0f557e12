// Tells how a command of the configuration ended.

#pragma once

#include "base/owned_string.h"

#include <sys/wait.h>

/// For a status that pclose() returns: "exited with status 1".
inline CVexString vexDescribeStatus ( int iStatus )
{
	return WIFSIGNALED ( iStatus ) ? vexFormat ( "was killed by signal %d", WTERMSIG ( iStatus ) )
								   : vexFormat ( "exited with status %d", WEXITSTATUS ( iStatus ) );
}
