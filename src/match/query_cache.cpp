/*
 * Keeps the packed matches of slow searches within limits of size and age, and finds them again
 * for searches with the same key and at least the same conditions. A list holds the entries by
 * last use and a hash leads from keys to places in that list; both change together under one
 * mutex. Find() looks up the key, hashes the conditions unlocked, then looks again. Add() finishes
 * an entry, files it and makes room. The functions at the end pass calls on to one static cache.
 */
#include "match/query_cache.h"

#include "base/locks.h"
#include "base/utf8_text.h"
#include "match/query_cache_entry.h"
#include "match/query_cache_key.h"
#include "query/query_context.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <unordered_map>

namespace
{
class Qcache_c
{
public:
	// Every search asks for these, and most need nothing else: threads must not wait for each other.
	std::atomic<int64_t> m_iMaxBytes = QcacheStatus_t ().m_iMaxBytes;
	std::atomic<int> m_iThreshMsec = QcacheStatus_t ().m_iThreshMsec;
	// Changes under the mutex, but Find() reads it without: a search that just misses a new entry
	// simply runs.
	std::atomic<int> m_iCachedQueries = 0;

	void Setup ( int64_t iMaxBytes, int iThreshMsec, int iTtlSec );
	QcacheStatus_t GetStatus ()
	{
		CVexScopedLock<CVexMutex> tLock ( m_tMutex );
		// These three live in the atomics; the fields in m_tStatus are stale until copied here.
		m_tStatus.m_iMaxBytes = m_iMaxBytes;
		m_tStatus.m_iThreshMsec = m_iThreshMsec;
		m_tStatus.m_iCachedQueries = m_iCachedQueries;
		return m_tStatus;
	}
	CVexRefcountedPtr<QcacheEntry_c> Find (
		int64_t iIndexId, const CVexQueryContext & tCtx, const IVexSchema & tSchema, const CVexSchema & tIndexSchema );
	bool Add ( const CVexQueryContext & tCtx, QcacheEntry_c & tEntry, const IVexSchema & tSchema,
		const CVexSchema & tIndexSchema );
	void DeleteIndex ( int64_t iIndexId );

private:
	using Entries_t = std::list<CVexRefcountedPtr<QcacheEntry_c>>;
	using Keys_t = std::unordered_multimap<uint64_t, Entries_t::iterator>;

	CVexMutex m_tMutex; ///< for all that follows
	QcacheStatus_t m_tStatus;
	Entries_t m_dEntries; ///< the last used one first
	Keys_t m_hKeys;

	// Needs the mutex for the lifetime. With 60 seconds, entries whose search began over
	// 60,000,000 microseconds ago are too old.
	int64_t GetOldest () const { return vexMicroTimer () - int64_t ( m_tStatus.m_iTtlSec ) * 1000000; }
	Keys_t::iterator DeleteEntry ( Keys_t::iterator tKey );
	template <typename DOOMED> void DeleteIf ( DOOMED && fnDoomed );
	void EnforceSize ();
};
} // namespace

// The size is read before the list lets go of the entry, which may free it, and the key goes last
// because it leads to the list. Returns the next key, so that loops can go on.
Qcache_c::Keys_t::iterator Qcache_c::DeleteEntry ( Keys_t::iterator tKey )
{
	m_iCachedQueries--;
	m_tStatus.m_iUsedBytes -= ( *tKey->second )->GetSize ();
	m_dEntries.erase ( tKey->second );
	return m_hKeys.erase ( tKey );
}

template <typename DOOMED> void Qcache_c::DeleteIf ( DOOMED && fnDoomed )
{
	for ( auto tKey = m_hKeys.begin (); tKey != m_hKeys.end (); )
		tKey = fnDoomed ( **tKey->second ) ? DeleteEntry ( tKey ) : std::next ( tKey );
}

/// Keeps what fits, beginning with the last used entry.
void Qcache_c::EnforceSize ()
{
	int64_t iKept = 0;
	for ( auto tNext = m_dEntries.begin (); tNext != m_dEntries.end () && m_tStatus.m_iUsedBytes > m_iMaxBytes; )
	{
		// Steps on first, since DeleteEntry() makes the iterator of a dropped entry invalid.
		const auto tEntry = tNext++;
		const int64_t iSize = ( *tEntry )->GetSize ();
		// With a limit of 100 and sizes 60, 50 and 30, 60 stays and 50 goes, as 110 is too much.
		// Now 90 bytes are used, so the loop ends and 30 stays too.
		if ( iKept + iSize <= m_iMaxBytes )
		{
			iKept += iSize;
			continue;
		}
		auto tKey = m_hKeys.find ( ( *tEntry )->m_uKey );
		// Entries with other conditions may share the key. There is no check for the end: each
		// entry in the list must have its key in the hash.
		while ( tKey->second != tEntry )
			++tKey;
		DeleteEntry ( tKey );
	}
}

void Qcache_c::Setup ( int64_t iMaxBytes, int iThreshMsec, int iTtlSec )
{
	CVexScopedLock<CVexMutex> tLock ( m_tMutex );
	m_iMaxBytes = std::max<int64_t> ( iMaxBytes, 0 );
	m_iThreshMsec = std::max ( iThreshMsec, 0 );
	m_tStatus.m_iTtlSec = std::max ( iTtlSec, 1 );
	EnforceSize ();
	// Comes after the new limits are set, as both tests read them.
	DeleteIf ( [this, iOldest = GetOldest ()] ( const QcacheEntry_c & tEntry )
		{ return tEntry.m_iStartTime < iOldest || tEntry.m_iQueryMsec < m_iThreshMsec; } );
}

CVexRefcountedPtr<QcacheEntry_c> Qcache_c::Find (
	int64_t iIndexId, const CVexQueryContext & tCtx, const IVexSchema & tSchema, const CVexSchema & tIndexSchema )
{
	if ( !m_iCachedQueries )
		return {};
	const uint64_t uKey = QcacheGetKey ( iIndexId, tCtx.m_tQuery, tIndexSchema );
	{
		CVexScopedLock<CVexMutex> tLock ( m_tMutex );
		if ( !m_hKeys.contains ( uKey ) )
			return {};
	}
	// long lists of hidden documents take their time, so others must not wait for it
	vex::Vector_T<uint64_t> dFilters;
	if ( !CalcFilterHashes ( dFilters, tCtx, tSchema ) )
		return {};

	CVexScopedLock<CVexMutex> tLock ( m_tMutex );
	const int64_t iOldest = GetOldest ();
	// Begins anew, because the entries seen above may have gone while the lock was open.
	for ( auto tKey = m_hKeys.find ( uKey ); tKey != m_hKeys.end () && tKey->first == uKey; )
	{
		const auto tEntry = tKey->second;
		if ( ( *tEntry )->m_iStartTime < iOldest )
		{
			tKey = DeleteEntry ( tKey );
			continue;
		}
		const vex::Vector_T<uint64_t> & dHad = ( *tEntry )->m_dFilters;
		// Both lists ascend, as this needs. An entry with {5, 9} serves a search with {5, 7, 9},
		// but not one with {5, 7}.
		if ( std::includes ( dFilters.begin (), dFilters.end (), dHad.begin (), dHad.end () ) )
		{
			m_tStatus.m_uHits++;
			// Moves the node itself, so the iterator in m_hKeys stays valid.
			m_dEntries.splice ( m_dEntries.begin (), m_dEntries, tEntry );
			return *tEntry;
		}
		++tKey;
	}
	return {};
}

bool Qcache_c::Add (
	const CVexQueryContext & tCtx, QcacheEntry_c & tEntry, const IVexSchema & tSchema, const CVexSchema & tIndexSchema )
{
	if ( tEntry.GetMsec () < m_iThreshMsec )
		return false;
	// Must come before GetSize(), which counts the frames that are only now copied into the entry.
	tEntry.Finish ();
	tEntry.m_uKey = QcacheGetKey ( tEntry.m_iIndexId, tCtx.m_tQuery, tIndexSchema );
	if ( !tEntry.m_uKey || tEntry.GetSize () > m_iMaxBytes || !CalcFilterHashes ( tEntry.m_dFilters, tCtx, tSchema ) )
		return false;

	CVexScopedLock<CVexMutex> tLock ( m_tMutex );
	m_dEntries.push_front ( CVexRefcountedPtr<QcacheEntry_c>::Share ( &tEntry ) );
	m_hKeys.emplace ( tEntry.m_uKey, m_dEntries.begin () );
	m_iCachedQueries++;
	m_tStatus.m_iUsedBytes += tEntry.GetSize ();
	EnforceSize ();
	return true;
}

void Qcache_c::DeleteIndex ( int64_t iIndexId )
{
	CVexScopedLock<CVexMutex> tLock ( m_tMutex );
	// The index id is mixed into the key and can't be read back, so all entries are looked at.
	DeleteIf ( [iIndexId] ( const QcacheEntry_c & tEntry ) { return tEntry.m_iIndexId == iIndexId; } );
}

static Qcache_c g_tQcache;

void QcacheSetup ( int64_t iMaxBytes, int iThreshMsec, int iTtlSec )
{
	g_tQcache.Setup ( iMaxBytes, iThreshMsec, iTtlSec );
}

QcacheStatus_t QcacheGetStatus ()
{
	return g_tQcache.GetStatus ();
}

int64_t QcacheGetMaxBytes ()
{
	return g_tQcache.m_iMaxBytes;
}

int QcacheGetThreshMsec ()
{
	return g_tQcache.m_iThreshMsec;
}

QcacheEntry_c * QcacheFind (
	int64_t iIndexId, const CVexQueryContext & tCtx, const IVexSchema & tSchema, const CVexSchema & tIndexSchema )
{
	// The raw pointer carries the reference out; otherwise the temporary would release it on
	// return.
	return g_tQcache.Find ( iIndexId, tCtx, tSchema, tIndexSchema ).Leak ();
}

bool QcacheAdd (
	const CVexQueryContext & tCtx, QcacheEntry_c * pEntry, const IVexSchema & tSchema, const CVexSchema & tIndexSchema )
{
	return g_tQcache.Add ( tCtx, *pEntry, tSchema, tIndexSchema );
}

void QcacheDeleteIndex ( int64_t iIndexId )
{
	g_tQcache.DeleteIndex ( iIndexId );
}
