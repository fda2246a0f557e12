// Threads of a known stack size that know where their stack begins, so that deep recursion can stop in time.

#pragma once

#include <cstdint>
#include <pthread.h>

/// Bytes of stack for threads to come; change it through vexSetMyStackSize().
extern int g_iThreadStackSize;

/// The first thread must be created before others run. At most 15 characters of the name are used. False with the
/// reason in errno.
[[nodiscard]] bool vexThreadCreate ( pthread_t * pThread, void ( *fnThread ) ( void * ), void * pArg,
	bool bDetached = false, const char * sName = nullptr );
bool vexThreadJoin ( pthread_t * pThread );
/// Calls back when the calling thread, made by vexThreadCreate(), has finished; the newest callback comes first.
bool vexThreadOnExit ( void ( *fnCleanup ) ( void * ), void * pArg );
/// The attributes of the next thread.
pthread_attr_t * vexThreadInit ( bool bDetached = false );
void vexSetMyStackSize ( int iStackSize );

// One value for each thread and key.
inline bool vexThreadKeyCreate ( pthread_key_t * pKey )
{
	return !pthread_key_create ( pKey, nullptr );
}
inline void vexThreadKeyDelete ( pthread_key_t tKey )
{
	pthread_key_delete ( tKey );
}
inline void * vexThreadGet ( pthread_key_t tKey )
{
	return pthread_getspecific ( tKey );
}
inline bool vexThreadSet ( pthread_key_t tKey, void * pValue )
{
	return !pthread_setspecific ( tKey, pValue );
}

/// Where the stack of the calling thread begins; null for the main thread and others not made by vexThreadCreate().
const void * vexMyStack ();
/// 0 where the beginning is not known.
int64_t vexGetStackUsed ();
/// While one lives, the calling thread counts as one that has used so many bytes more. What it finds to fit then fits
/// threads, too, that have less left.
class StackReserve_c
{
public:
	explicit StackReserve_c ( int iBytes );
	~StackReserve_c ();
	StackReserve_c ( const StackReserve_c & ) = delete;
	StackReserve_c & operator= ( const StackReserve_c & ) = delete;

private:
	const int m_iBytes;
};

/// The old thread library keeps return addresses elsewhere.
bool vexIsLtLib ();
int vexCpuThreadsCount ();
