// Documents on their way through a percolate index.

#include "base/utf8_text.h"
#include "percolate/match_documents.h"
#include "percolate/percolate_index.h"
#include "query/query_context.h"
#include "rt/snapshot.h"

// Binds the accumulator to this index and prepares it for the current settings. Null means that
// sError tells why. The callers here hold m_tListLock, so m_iSettingsVersion cannot change
// meanwhile.
RtAccum_t * PercolateIndex_c::AcquireAccum ( IVexRtAccum * pGiven, CVexString & sError )
{
	RtAccum_t & tAccum = RtAccum_t::Get ( pGiven );
	if ( !tAccum.Bind ( this, sError ) )
		return nullptr;
	if ( tAccum.SetupTexts ( { true, PERCOLATE_CHECKPOINT_STEP }, m_iSettingsVersion ) )
		return &tAccum;
	// Texts prepared under other settings cannot be used with the new ones, so the documents added
	// so far are dropped.
	tAccum.Cleanup ();
	vexFail ( sError, "index '%s' was changed since the first document was added", GetName () );
	return nullptr;
}

// Only gathers the texts in the accumulator; they are compared with the queries in MatchDocuments.
bool PercolateIndex_c::AddDocument ( VecTraits_T<const VecTraits_T<const char>> dFields, const CVexMatch & tDoc, bool,
	const CVexString &, const RtValues_t & tValues, CVexString & sError, CVexString & sWarning, IVexRtAccum * pGiven )
{
	// results name documents by 32 bits
	if ( !tDoc.m_uDocID || tDoc.m_uDocID > UINT32_MAX )
		return vexFail ( sError, "document id %lu is out of range", (unsigned long)tDoc.m_uDocID );
	const ReadLock_t tLock ( m_tListLock );
	if ( !CheckSchemaVersion ( tValues.m_iSchemaVersion, m_iSchemaVersion, sError ) )
		return false;
	RtAccum_t * pAccum = AcquireAccum ( pGiven, sError );
	return pAccum && AddTexts ( *pAccum, dFields, tDoc, true, "", tValues, sError, sWarning );
}

// The ids are ignored. Commit drops whatever has been accumulated.
bool PercolateIndex_c::DeleteDocument ( VecTraits_T<const uint64_t>, CVexString & sError, IVexRtAccum * pAccum )
{
	return Commit ( nullptr, sError, pAccum );
}

// Stores nothing: the accumulated documents are discarded, none count as killed, and the answer is
// always true.
bool PercolateIndex_c::Commit ( int * pKilled, CVexString &, IVexRtAccum * pAccum )
{
	if ( pKilled )
		*pKilled = 0;
	RollBack ( pAccum );
	return true;
}

void PercolateIndex_c::RollBack ( IVexRtAccum * pGiven )
{
	const ReadLock_t tLock ( m_tListLock );
	CVexString sError;
	// The error is not passed on; after a change of settings AcquireAccum has already cleaned up.
	if ( RtAccum_t * pAccum = AcquireAccum ( pGiven, sError ) )
		pAccum->Cleanup ();
}

bool PercolateIndex_c::MatchDocuments ( PercolateMatchResult_t & tResult, CVexString & sError, IVexRtAccum * pGiven )
{
	const int64_t tmStart = vexMicroTimer ();
	// held to the end: neither queries nor settings change meanwhile
	const ReadLock_t tLock ( m_tListLock );
	RtAccum_t * pAccum = AcquireAccum ( pGiven, sError );
	if ( !pAccum )
		return false;
	SegmentPtr_t pSegment;
	// Without queries there is nothing to compare with, so no segment is built.
	if ( m_tQueries.GetLength () )
		pSegment = pAccum->CreateSegment ();
	// The documents now live in the segment. Cleaning up before the early return leaves the
	// accumulator empty in either case.
	pAccum->Cleanup ();
	if ( !pSegment )
		return true;
	const int64_t tmSegment = vexMicroTimer () - tmStart;
	vexMatchDocuments ( { *this, m_tSchema, m_tQueries, m_iMaxCharBytes }, *pSegment, GetPercolateThreads (), tResult );
	// Added after matching, on top of the setup time already in tResult.
	if ( tResult.m_bVerbose )
		tResult.m_tmSetup += tmSegment;
	tResult.m_tmTotal = vexMicroTimer () - tmStart;
	return true;
}
