// Tells how a command of the configuration ended.

#pragma once

#include "base/owned_string.h"

#include <sys/wait.h>

/// Whether the status that pclose() returns is the command's own. The shell has others for one that it could not run or
/// that was killed.
inline bool vexEndedByItself ( int iStatus )
{
	static constexpr int FIRST_SHELL_STATUS = 126;
	return WIFEXITED ( iStatus ) && WEXITSTATUS ( iStatus ) < FIRST_SHELL_STATUS;
}

/// For a status that pclose() returns: "exited with status 1".
inline CVexString vexDescribeStatus ( int iStatus )
{
	return WIFSIGNALED ( iStatus ) ? vexFormat ( "was killed by signal %d", WTERMSIG ( iStatus ) )
								   : vexFormat ( "exited with status %d", WEXITSTATUS ( iStatus ) );
}
