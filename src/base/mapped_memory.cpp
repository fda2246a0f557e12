/*
 * Fills typed arrays with memory taken straight from mmap, either anonymous or backed by a file,
 * and gives it back with munmap. Both buffer classes share the inherited pointer and element
 * count. Setting up starts with Reset, so a buffer holds one mapping at a time and loses its old
 * content even when the new attempt fails. Reset unlocks before it unmaps, because unlocking still
 * reads that pointer and count. PrereadMapping works on a buffer already filled.
 */
#include "base/mapped_memory.h"

#include "base/file.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <sys/mman.h>
#include <unistd.h>

uintptr_t vexPageSize ()
{
	static const uintptr_t uSize = uintptr_t ( sysconf ( _SC_PAGESIZE ) );
	return uSize;
}

void vexAdviseHugePages ( void * pMemory, int64_t iBytes )
{
	// madvise wants a start on a page boundary, and rounding inwards keeps the advice off
	// neighbouring data. With 4096-byte pages, 10000 bytes at address 5000 give 8192 to 12288, one
	// page. A block without a whole page gets no advice.
	const uintptr_t uPage = vexPageSize ();
	const uintptr_t uStart = ( reinterpret_cast<uintptr_t> ( pMemory ) + uPage - 1 ) & ~( uPage - 1 );
	const uintptr_t uEnd = ( reinterpret_cast<uintptr_t> ( pMemory ) + uintptr_t ( iBytes ) ) & ~( uPage - 1 );
	if ( uEnd > uStart )
		madvise ( reinterpret_cast<void *> ( uStart ), uEnd - uStart, MADV_HUGEPAGE );
}

void vexReadAhead ( const void * pMemory, int64_t iBytes )
{
	const uintptr_t uFrom = reinterpret_cast<uintptr_t> ( pMemory );
	// Rounds outwards, as the first bytes wanted may lie inside a page: 100 bytes at address 5000
	// become 1004 bytes from 4096.
	const uintptr_t uStart = uFrom & ~( vexPageSize () - 1 );
	madvise ( reinterpret_cast<void *> ( uStart ), uFrom + uintptr_t ( iBytes ) - uStart, MADV_WILLNEED );
}

template <typename T> bool CVexBufferTrait<T>::MemLock ( CVexString & sError )
{
	// A refused lock leaves the flag false, so MemUnlock won't try to undo it.
	m_bMemLocked = !mlock ( this->m_pData, size_t ( this->GetLengthBytes () ) );
	return m_bMemLocked || vexFail ( sError, "mlock() failed: %s", strerrorm ( errno ) );
}

template <typename T> void CVexBufferTrait<T>::MemUnlock ()
{
	// The flag is cleared along with the test, so Reset may call this whether or not the memory
	// was ever locked.
	if ( !std::exchange ( m_bMemLocked, false ) )
		return;
	if ( munlock ( this->m_pData, size_t ( this->GetLengthBytes () ) ) )
		vexWarn ( "munlock() failed: %s", strerrorm ( errno ) );
}

// A forked child has nothing mapped at these addresses and crashes if it touches them.
static void KeepPrivate ( void * pData, size_t uLength )
{
	madvise ( pData, uLength, MADV_DONTFORK );
	madvise ( pData, uLength, MADV_DONTDUMP );
}

/// The system has no other name for too many mappings, as thousands of open indexes need them.
static const char * GetMapError ()
{
	// Reads errno, so it has to run before another system call can change it.
	return errno == ENOMEM ? "Cannot allocate memory, or vm.max_map_count is reached" : strerrorm ( errno );
}

template <typename T> bool CVexLargeBuffer<T>::Alloc ( int64_t iCount, CVexString & sError )
{
	Reset ();
	int64_t iLength = iCount * int64_t ( sizeof ( T ) );
	// The kernel hands out zeroed pages, hence no clearing here. It refuses a length of 0, so a
	// count of 0 fails.
	void * pData = mmap ( nullptr, size_t ( iLength ), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0 );
	if ( pData == MAP_FAILED )
		return vexFail ( sError,
			iLength > INT_MAX ? "mmap() failed: %s (length=%li is over 2GB, impossible on some 32-bit systems)"
							  : "mmap() failed: %s (length=%li)",
			GetMapError (), (long)iLength );
	KeepPrivate ( pData, size_t ( iLength ) );
	this->m_pData = static_cast<T *> ( pData );
	this->m_iCount = iCount;
	return true;
}

template <typename T> void CVexLargeBuffer<T>::Reset ()
{
	this->MemUnlock ();
	if ( this->m_pData && munmap ( this->m_pData, size_t ( this->GetLengthBytes () ) ) )
		vexWarn ( "munmap() failed: %s", strerrorm ( errno ) );
	this->m_pData = nullptr;
	this->m_iCount = 0;
}

template <typename T> bool CVexMappedBuffer<T>::Setup ( const CVexString & sFile, CVexString & sError, bool bWrite )
{
	Reset ();
	// the mapping is private, so it may be written although the file may belong to another user
	int iFD = vexOpenFile ( sFile.scstr (), sError, false );
	const bool bMapped = iFD >= 0 && Map ( iFD, sFile.scstr (), sError, bWrite ? PROT_READ | PROT_WRITE : PROT_READ );
	// A mapping outlives its descriptor, so the file can be closed at once.
	SafeClose ( iFD );
	return bMapped;
}

template <typename T> bool CVexMappedBuffer<T>::Setup ( const CVexAutofile & tFile, CVexString & sError )
{
	Reset ();
	return Map ( tFile.GetFD (), tFile.GetFilename (), sError, PROT_READ );
}

template <typename T>
bool CVexMappedBuffer<T>::Map ( int iFD, const char * sFile, CVexString & sError, int iProtection )
{
	m_tFile = FileIdentity_c ( iFD );
	int64_t iSize = vexGetFileSize ( iFD, &sError );
	// mmap refuses a length of 0, so an empty file succeeds here without a mapping, while a
	// negative size is a failure.
	if ( iSize <= 0 )
		return !iSize;
	void * pData = mmap ( nullptr, size_t ( iSize ), iProtection, MAP_PRIVATE, iFD, 0 );
	if ( pData == MAP_FAILED )
	{
		vexFail ( sError, "failed to mmap file '%s': %s (length=%li)", sFile, GetMapError (), (long)iSize );
		// Takes back the identity stored above, so that a failed mapping doesn't claim a file.
		Reset ();
		return false;
	}
	KeepPrivate ( pData, size_t ( iSize ) );
	this->m_pData = static_cast<T *> ( pData );
	// The division drops an incomplete last element, so the byte size is kept apart for munmap. A
	// file of 4097 bytes read as uint32_t has 1024 elements, or 4096 bytes; unmapping only those
	// would leave the second page mapped.
	this->m_iCount = iSize / int64_t ( sizeof ( T ) );
	m_iMapped = iSize;
	return true;
}

template <typename T> void CVexMappedBuffer<T>::Reset ()
{
	this->MemUnlock ();
	if ( this->m_pData )
		munmap ( this->m_pData, size_t ( m_iMapped ) );
	this->m_pData = nullptr;
	this->m_iCount = m_iMapped = 0;
	m_tFile = FileIdentity_c ();
}

template <typename T>
uint8_t PrereadMapping (
	const char * sIndexName, const char * sFor, bool bMlock, bool bOnDisk, CVexBufferTrait<T> & tBuffer )
{
	if ( bOnDisk || tBuffer.IsEmpty () )
		return 0xFF;
	// Half of a 4096-byte page, so no page is stepped over. A buffer of 4097 bytes is read at 0,
	// 2048 and 4096, then once more at its last byte.
	static constexpr int STEP = 2048;
	// volatile makes the compiler keep reads whose only purpose is to bring the pages in.
	const volatile uint8_t * pData = reinterpret_cast<const volatile uint8_t *> ( tBuffer.Begin () );
	int64_t iLength = tBuffer.GetLengthBytes ();
	uint8_t uResult = 0xFF;
	for ( int64_t i = 0; i < iLength; i += STEP )
		uResult ^= pData[i];
	uResult ^= pData[iLength - 1];

	CVexString sError;
	// A failed lock is only logged: the data stays readable, though the system may evict it.
	if ( bMlock && !tBuffer.MemLock ( sError ) )
		vexWarning ( "index '%s': %s for %s", sIndexName, sError.scstr (), sFor );
	return uResult;
}

// The template bodies live in this source file, so a buffer of another element type won't link
// until it has a line below.
#define INSTANTIATE( T )                                                                                               \
	template class CVexBufferTrait<T>;                                                                                 \
	template class CVexLargeBuffer<T>;                                                                                 \
	template class CVexMappedBuffer<T>;                                                                                \
	template uint8_t PrereadMapping ( const char *, const char *, bool, bool, CVexBufferTrait<T> & )

INSTANTIATE ( uint8_t );
INSTANTIATE ( uint32_t );
INSTANTIATE ( int64_t );
INSTANTIATE ( uint64_t );
