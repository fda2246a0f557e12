#include "match/query_cache_note.h"

#include "base/checksum.h"
#include "base/locks.h"
#include "base/utf8_text.h"
#include "index/index.h"
#include "match/query_cache.h"
#include "match/query_cache_key.h"
#include "query/query_context.h"

#include <algorithm>
#include <atomic>
#include <unordered_map>

namespace
{
/// Searches that took longer than the threshold without a note.
class SlowSearches_c
{
public:
	/// Then its next answer should be noted.
	bool Has ( const CVexQueryContext & tCtx, const CVexIndex & tIndex )
	{
		if ( !m_iSearches )
			return false;
		const uint64_t uWords = GetKey ( tCtx, tIndex );
		{
			CVexScopedLock<CVexMutex> tLock ( m_tMutex );
			if ( !m_hTooFewBytes.contains ( uWords ) )
				return false;
		}
		const uint64_t uSearch = AddConditions ( uWords, tCtx.m_tQuery );
		CVexScopedLock<CVexMutex> tLock ( m_tMutex );
		const auto tFound = m_hTooFewBytes.find ( uSearch );
		return tFound != m_hTooFewBytes.end () && tFound->second < QcacheGetMaxBytes ();
	}
	/// The answer needs more bytes than these.
	void Add ( const CVexQueryContext & tCtx, const CVexIndex & tIndex, int64_t iTooFewBytes )
	{
		const uint64_t uWords = GetKey ( tCtx, tIndex );
		if ( !uWords )
			return;
		const uint64_t uSearch = AddConditions ( uWords, tCtx.m_tQuery );
		CVexScopedLock<CVexMutex> tLock ( m_tMutex );
		if ( m_hTooFewBytes.size () >= MAX_SEARCHES )
			m_hTooFewBytes.clear ();
		m_hTooFewBytes[uWords];
		int64_t & iKnown = m_hTooFewBytes[uSearch];
		iKnown = std::max ( iKnown, iTooFewBytes );
		m_iSearches = int ( m_hTooFewBytes.size () );
	}
	void Delete ( const CVexQueryContext & tCtx, const CVexIndex & tIndex )
	{
		const uint64_t uSearch = AddConditions ( GetKey ( tCtx, tIndex ), tCtx.m_tQuery );
		CVexScopedLock<CVexMutex> tLock ( m_tMutex );
		m_hTooFewBytes.erase ( uSearch );
	}

private:
	static constexpr size_t MAX_SEARCHES = 1000;

	std::atomic<int> m_iSearches = 0; ///< most servers have none, and need no key of any search
	CVexMutex m_tMutex;
	/// By the words, so that most searches need not look at long lists of conditions; and by both.
	std::unordered_map<uint64_t, int64_t> m_hTooFewBytes;

	static uint64_t GetKey ( const CVexQueryContext & tCtx, const CVexIndex & tIndex )
	{
		return QcacheGetKey ( tIndex.GetIndexId (), tCtx.m_tQuery, tIndex.GetMatchSchema () );
	}
	/// What else the answer depends on, as hidden documents, hardly makes it faster.
	static uint64_t AddConditions ( uint64_t uKey, const CVexQuery & tQuery )
	{
		const auto fnAdd = [&uKey] ( uint64_t uHash ) { uKey = vexFNV64 ( &uHash, sizeof ( uHash ), uKey ); };
		fnAdd ( uint64_t ( tQuery.m_dFilters.GetLength () ) );
		for ( const CVexFilterSettings & tFilter : tQuery.m_dFilters )
		{
			uKey = vexFNV64cont ( tFilter.m_sAttrName.cstr (), uKey );
			fnAdd ( tFilter.GetHash () );
		}
		for ( const FilterTreeItem_t & tItem : tQuery.m_dFilterTree )
			fnAdd ( tItem.GetHash () );
		return uKey;
	}
};
} // namespace

static SlowSearches_c g_tSlowSearches;

/// In microseconds; the cache rounds to milliseconds.
static int64_t GetSlowTime ()
{
	return int64_t ( QcacheGetThreshMsec () ) * 1000 - 500;
}

void QcacheNote_c::Begin ( int64_t iIndexId )
{
	m_pEntry = new QcacheEntry_c ( iIndexId );
	m_iStart = m_pEntry->m_iStartTime;
}

void QcacheNote_c::Forget ()
{
	m_pEntry = nullptr;
	m_iStart = 0;
}

/// Whether the search is on the way to end before the threshold, or to need more bytes than there are.
bool QcacheNote_c::CanEnd (
	int64_t iMatches, uint64_t uLastDocid, const CVexQueryContext & tCtx, const CVexIndex & tIndex ) const
{
	const RowTable_c & tRows = tCtx.m_tRows.GetTable ();
	const int64_t iAll = tRows.GetRows () ? tRows.GetRows () : tIndex.GetStats ().m_iTotalDocuments;
	const auto fnParts = [iAll] ( int64_t iBehind )
	{ return double ( std::max ( iAll, iBehind ) ) / double ( std::max<int64_t> ( iBehind, 1 ) ); };
	const double fTime = double ( vexMicroTimer () - m_iStart );
	const double fSlow = double ( GetSlowTime () );
	// At least the matches lie behind. Without attributes no more is known, and often it is enough: a look at the rows
	// takes longer than many a search.
	double fParts = fnParts ( iMatches );
	if ( fTime * fParts < fSlow )
		return true;
	fParts = std::min ( fParts, fnParts ( tRows.FindNumber ( uLastDocid ) + 1 ) );
	if ( fTime * fParts < fSlow )
		return true;
	// all matches may stand at the beginning
	const int64_t iBytes = m_pEntry->GetPackedBytes ();
	return iBytes > QcacheGetMaxBytes () / 2 && double ( iBytes ) * fParts > double ( QcacheGetMaxBytes () );
}

void QcacheNote_c::Review (
	int64_t iMatches, uint64_t uLastDocid, const CVexQueryContext & tCtx, const CVexIndex & tIndex )
{
	if ( !m_bAll && CanEnd ( m_iMatches + iMatches, uLastDocid, tCtx, tIndex ) )
	{
		m_bAll = g_tSlowSearches.Has ( tCtx, tIndex );
		if ( !m_bAll )
			m_pEntry = nullptr;
	}
	if ( m_pEntry && m_pEntry->GetPackedBytes () > QcacheGetMaxBytes () )
	{
		m_iTooFewBytes = QcacheGetMaxBytes ();
		m_pEntry = nullptr;
	}
}

void QcacheNote_c::Finish (
	bool bWhole, const CVexQueryContext & tCtx, const IVexSchema & tSorterSchema, const CVexIndex & tIndex )
{
	if ( !m_iStart )
		return;
	const bool bSlow = bWhole && vexMicroTimer () - m_iStart >= GetSlowTime ();
	if ( bSlow && !( m_pEntry && QcacheAdd ( tCtx, m_pEntry.Ptr (), tSorterSchema, tIndex.GetMatchSchema () ) ) )
		g_tSlowSearches.Add ( tCtx, tIndex, m_pEntry ? QcacheGetMaxBytes () : m_iTooFewBytes );
	if ( !bSlow && m_bAll )
		g_tSlowSearches.Delete ( tCtx, tIndex );
	Forget ();
}
