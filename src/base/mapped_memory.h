// Large arrays outside the heap: anonymous memory and private mappings of index files. Neither reaches child processes
// or core dumps.

#pragma once

#include "base/file.h"
#include "base/owned_string.h"
#include "base/vector.h"

/// A power of two: 4096, and on some systems 16 or 64 KB.
uintptr_t vexPageSize ();

/// For memory not used yet that will be read here and there: with small pages, the way to each place costs a wait of
/// its own.
void vexAdviseHugePages ( void * pMemory, int64_t iBytes );

/// Asks the system to read exactly these pages of mapped files, and doesn't wait for them.
void vexReadAhead ( const void * pMemory, int64_t iBytes );

/// An array of mapped memory that may be locked in RAM.
template <typename T> class CVexBufferTrait : public VecTraits_T<T>
{
public:
	virtual ~CVexBufferTrait () = default;
	CVexBufferTrait () = default;
	CVexBufferTrait ( const CVexBufferTrait & ) = delete;
	CVexBufferTrait & operator= ( const CVexBufferTrait & ) = delete;
	virtual void Reset () = 0;

	T * GetWritePtr () const { return this->m_pData; }
	/// False, and an error text, when the system refuses.
	bool MemLock ( CVexString & sError );
	void MemUnlock ();

protected:
	bool m_bMemLocked = false;
};

template <typename T> class CVexLargeBuffer : public CVexBufferTrait<T>
{
public:
	~CVexLargeBuffer () override { CVexLargeBuffer::Reset (); }
	/// iCount zeroed elements.
	bool Alloc ( int64_t iCount, CVexString & sError );
	void Reset () override;
};

/// A whole file. Changes stay in memory.
template <typename T> class CVexMappedBuffer : public CVexBufferTrait<T>
{
public:
	~CVexMappedBuffer () override { CVexMappedBuffer::Reset (); }
	/// An empty file gives an empty array.
	bool Setup ( const CVexString & sFile, CVexString & sError, bool bWrite = false );
	/// The file that was opened, whatever its name leads to by now. It may be closed afterwards.
	bool Setup ( const CVexAutofile & tFile, CVexString & sError );
	void Reset () override;
	const FileIdentity_c & GetFile () const { return m_tFile; }

private:
	FileIdentity_c m_tFile; ///< itself closed: live indexes map many, and a process may have few open
	int64_t m_iMapped = 0;	///< bytes; the last element may be cut short

	bool Map ( int iFD, const char * sFile, CVexString & sError, int iProtection );
};

/// Touches every page once so that later reads find it in memory, and locks the pages when asked to. Nothing for data
/// that is to stay on disk.
template <typename T>
uint8_t PrereadMapping (
	const char * sIndexName, const char * sFor, bool bMlock, bool bOnDisk, CVexBufferTrait<T> & tBuffer );
