// Remembers what slow searches for words found, so that the same search, or one with more conditions, need not look
// again. One cache serves the whole process and every thread. Entries are filed under the id of an index's loaded
// state, and must go with it.
//
//   QcacheFind ()        before a search; QcacheRanker () hands out what was found
//   QcacheAdd ()         after one

#pragma once

#include "index/ranker.h"

#include <cstdint>

class CVexQueryContext;
class CVexSchema;
class IVexSchema;
class QcacheEntry_c;

struct QcacheStatus_t
{
	int64_t m_iMaxBytes = 16 << 20; ///< 0 turns the cache off
	int m_iThreshMsec = 3000;		///< searches that take less are not kept
	int m_iTtlSec = 60;
	int m_iCachedQueries = 0;
	int64_t m_iUsedBytes = 0;
	uint64_t m_uHits = 0;
};

/// Entries that the new limits don't allow are dropped.
void QcacheSetup ( int64_t iMaxBytes, int iThreshMsec, int iTtlSec );
QcacheStatus_t QcacheGetStatus ();
// These take no lock.
int64_t QcacheGetMaxBytes ();
int QcacheGetThreshMsec ();

// Only for searches that CanCacheQuery() lets pass. One schema is that of the sorter, whose columns conditions read;
// the other that of the index.
/// The caller owns a reference; null when nothing fits.
QcacheEntry_c * QcacheFind (
	int64_t iIndexId, const CVexQueryContext & tCtx, const IVexSchema & tSchema, const CVexSchema & tIndexSchema );
/// Nothing can be appended to the entry any more. The caller keeps its own reference. False when the cache doesn't take
/// it.
bool QcacheAdd ( const CVexQueryContext & tCtx, QcacheEntry_c * pEntry, const IVexSchema & tSchema,
	const CVexSchema & tIndexSchema );

/// Drops every entry of the index.
void QcacheDeleteIndex ( int64_t iIndexId );

/// Takes over the caller's reference. The conditions of the search are tested again: there may be more of them now.
IVexRanker * QcacheRanker ( QcacheEntry_c * pEntry, const IVexQwordSetup & tSetup );
