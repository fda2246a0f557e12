// A chained hash with a fixed number of buckets that keeps its entries in the order of their first insertion and
// refuses duplicates. A few entries are looked through one by one: each search makes several such hashes.

#pragma once

#include "base/checksum.h"
#include "base/owned_string.h"

#include <memory>

/// The hash of text keys: their CRC-32. Null and the empty text are equal keys, so both give 0.
struct CVexStrHashFunc
{
	static uint32_t Hash ( const CVexString & sKey ) { return vexCRC32 ( sKey.cstr () ); }
	static uint32_t Hash ( const char * sKey ) { return vexCRC32 ( sKey ); }
};

struct IdentityHash_fn
{
	static uint64_t Hash ( uint64_t uKey ) { return uKey; }
};

template <typename T, typename KEY, typename HASH, int LENGTH> class CVexOrderedHash
{
	static_assert ( ( LENGTH & ( LENGTH - 1 ) ) == 0, "the bucket count must be a power of two" );

public:
	struct HashEntry_t
	{
		KEY m_tKey;
		T m_tValue{};
		HashEntry_t * m_pNextByHash = nullptr;
		HashEntry_t * m_pPrevByOrder = nullptr;
		HashEntry_t * m_pNextByOrder = nullptr;
	};

	CVexOrderedHash () = default;
	CVexOrderedHash ( const CVexOrderedHash & rhs ) { *this = rhs; }
	CVexOrderedHash ( CVexOrderedHash && rhs ) noexcept { Swap ( rhs ); }
	~CVexOrderedHash () { Reset (); }

	CVexOrderedHash & operator= ( const CVexOrderedHash & rhs )
	{
		if ( this == &rhs )
			return *this;
		Reset ();
		for ( const HashEntry_t & tEntry : rhs )
			Add ( tEntry.m_tValue, tEntry.m_tKey );
		return *this;
	}
	CVexOrderedHash & operator= ( CVexOrderedHash && rhs ) noexcept
	{
		Swap ( rhs );
		return *this;
	}

	/// False, and nothing changes, when the key exists.
	bool Add ( T tValue, const KEY & tKey )
	{
		int iLengthBefore = m_iLength;
		T & tSlot = AddUnique ( tKey );
		if ( m_iLength == iLengthBefore )
			return false;
		tSlot = std::move ( tValue );
		return true;
	}
	/// The value of the key, made new when there is none.
	T & AddUnique ( const KEY & tKey )
	{
		HashEntry_t * pEntry = FindByKey ( tKey );
		return ( pEntry ? pEntry : Append ( tKey ) )->m_tValue;
	}
	bool Delete ( const KEY & tKey )
	{
		HashEntry_t * pEntry = FindByKey ( tKey );
		if ( !pEntry )
			return false;
		if ( m_dBuckets )
			*Find ( tKey ) = pEntry->m_pNextByHash;
		if ( m_pIterator == pEntry )
			m_pIterator = pEntry->m_pPrevByOrder;
		( pEntry->m_pPrevByOrder ? pEntry->m_pPrevByOrder->m_pNextByOrder : m_pFirst ) = pEntry->m_pNextByOrder;
		( pEntry->m_pNextByOrder ? pEntry->m_pNextByOrder->m_pPrevByOrder : m_pLast ) = pEntry->m_pPrevByOrder;
		delete pEntry;
		m_iLength--;
		return true;
	}
	void Reset ()
	{
		for ( HashEntry_t * pEntry = m_pFirst; pEntry; )
			delete std::exchange ( pEntry, pEntry->m_pNextByOrder );
		m_dBuckets.reset ();
		m_pFirst = m_pLast = m_pIterator = nullptr;
		m_iLength = 0;
	}

	bool Exists ( const KEY & tKey ) const { return FindByKey ( tKey ) != nullptr; }
	/// The value of the key, or null.
	T * operator() ( const KEY & tKey ) const
	{
		HashEntry_t * pEntry = FindByKey ( tKey );
		return pEntry ? &pEntry->m_tValue : nullptr;
	}
	HashEntry_t * FindByKey ( const KEY & tKey ) const
	{
		if ( m_dBuckets )
			return *Find ( tKey );
		HashEntry_t * pEntry = m_pFirst;
		while ( pEntry && !( pEntry->m_tKey == tKey ) )
			pEntry = pEntry->m_pNextByOrder;
		return pEntry;
	}
	int GetLength () const { return m_iLength; }

	/// Steps through the entries in order while entries, the current one included, may be deleted.
	void IterateStart () { m_pIterator = nullptr; }
	bool IterateNext ()
	{
		m_pIterator = m_pIterator ? m_pIterator->m_pNextByOrder : m_pFirst;
		return m_pIterator != nullptr;
	}
	const KEY & IterateGetKey () const { return m_pIterator->m_tKey; }

	/// for ( auto & tEntry : hHash ) walks the entries in order.
	struct Iterator_t
	{
		HashEntry_t * m_pEntry;
		HashEntry_t & operator* () const { return *m_pEntry; }
		Iterator_t & operator++ ()
		{
			m_pEntry = m_pEntry->m_pNextByOrder;
			return *this;
		}
		bool operator!= ( const Iterator_t & rhs ) const { return m_pEntry != rhs.m_pEntry; }
	};
	Iterator_t begin () const { return { m_pFirst }; }
	Iterator_t end () const { return { nullptr }; }

private:
	static constexpr int MAX_WITHOUT_BUCKETS = 8;

	std::unique_ptr<HashEntry_t *[]> m_dBuckets; ///< null while there are few entries
	HashEntry_t * m_pFirst = nullptr;
	HashEntry_t * m_pLast = nullptr;
	int m_iLength = 0;
	HashEntry_t * m_pIterator = nullptr;

	/// The link that points at the key's entry, or the empty link at the end of its chain.
	HashEntry_t ** Find ( const KEY & tKey ) const
	{
		HashEntry_t ** ppLink = &m_dBuckets[HASH::Hash ( tKey ) & ( LENGTH - 1 )];
		while ( *ppLink && !( ( *ppLink )->m_tKey == tKey ) )
			ppLink = &( *ppLink )->m_pNextByHash;
		return ppLink;
	}
	HashEntry_t * Append ( const KEY & tKey )
	{
		HashEntry_t * pEntry = new HashEntry_t{ tKey };
		pEntry->m_pPrevByOrder = m_pLast;
		( m_pLast ? m_pLast->m_pNextByOrder : m_pFirst ) = pEntry;
		m_pLast = pEntry;
		m_iLength++;
		if ( m_dBuckets )
			*Find ( tKey ) = pEntry;
		else if ( m_iLength > MAX_WITHOUT_BUCKETS )
		{
			m_dBuckets.reset ( new HashEntry_t *[LENGTH]() );
			for ( HashEntry_t & tEntry : *this )
				*Find ( tEntry.m_tKey ) = &tEntry;
		}
		return pEntry;
	}
	void Swap ( CVexOrderedHash & rhs ) noexcept
	{
		std::swap ( m_dBuckets, rhs.m_dBuckets );
		std::swap ( m_pFirst, rhs.m_pFirst );
		std::swap ( m_pLast, rhs.m_pLast );
		std::swap ( m_iLength, rhs.m_iLength );
		std::swap ( m_pIterator, rhs.m_pIterator );
	}
};

template <typename T> using VexStrHash_T = CVexOrderedHash<T, CVexString, CVexStrHashFunc, 256>;
