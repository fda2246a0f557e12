// Files that this process must not leave behind: locks, temporary files, the files of an unfinished index. Destructors
// delete them; but a fatal error and a signal run no destructors, so whoever makes such a file names it here first.

#pragma once

#include "base/owned_string.h"

#include <csignal>

/// Before the file exists, or while signals wait. A name may stand here several times.
void vexAddLeftover ( const CVexString & sPath );
/// Once the file is gone, or is here to stay.
void vexForgetLeftover ( const CVexString & sPath );
/// Deletes all of them. For the end of the process; a signal handler may call it.
void vexDeleteLeftovers ();

/// Holds back the signals that end the process, for a step that must not be cut in two.
class SignalsWait_c
{
public:
	SignalsWait_c ();
	~SignalsWait_c ();
	SignalsWait_c ( const SignalsWait_c & ) = delete;
	SignalsWait_c & operator= ( const SignalsWait_c & ) = delete;

private:
	sigset_t m_tOldMask;
};
