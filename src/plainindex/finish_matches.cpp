/*
 * Takes matches from the ranker to results that no longer need the index. While a search runs, the
 * sorter's least weight goes to the ranker, which then only counts weaker matches. Those that are
 * kept get their attribute rows and late values once, with the tag as the mark. At last the
 * sorters' matches are converted to schemas of their own. Apart from that, a thread can be put
 * into the idle policy for as long as an object lives.
 */
#include "plainindex/finish_matches.h"

#include "index/ranker.h"
#include "query/query_context.h"
#include "sort/match_conversion.h"

#include <algorithm>
#include <pthread.h>
#include <sched.h>

// Null sorters are passed over, and with fewer than two nothing is added. The pointers are
// borrowed: MakeSortersStandalone deletes these schemas.
void SorterSchemas (
	IVexMatchSorter * const * ppSorters, int iCount, int iSkip, vex::Vector_T<const IVexSchema *> & dSchemas )
{
	if ( iCount < 2 )
		return;
	dSchemas.Reserve ( iCount - 1 );
	for ( int i = 0; i < iCount; i++ )
		if ( i != iSkip && ppSorters[i] )
			dSchemas.Add ( ppSorters[i]->GetSchema () );
}

void CVexIndex_VLN::CopyDocinfo ( const CVexQueryContext & tCtx, CVexMatch & tMatch, const uint32_t * pRow ) const
{
	if ( pRow )
		tCtx.AttachRow ( tMatch, pRow );
}

int vexGetBestMatches ( IVexRanker & tRanker, IVexMatchSorter & tSorter, uint64_t & uLastDocid )
{
	// Set anew before each batch, since the bound depends on what the sorter holds and on the last
	// id.
	tRanker.m_iLeastWeight = tSorter.GetLeastWeight ( uLastDocid );
	const int iMatches = tRanker.GetMatches ();
	// Taken and set to 0 in one step, or the next call would count the same matches again.
	tSorter.m_iTotal += std::exchange ( tRanker.m_iLeftOut, 0 );
	if ( iMatches > 0 )
		uLastDocid = tRanker.GetMatchesBuffer ()[iMatches - 1].m_uDocID;
	return iMatches;
}

void VexFinalMatchCalc_t::Process ( CVexMatch * pMatch )
{
	// A tag that is set means the work is done, so a second pass changes nothing.
	if ( pMatch->m_iTag >= 0 )
		return;
	if ( m_pIndex && m_pIndex->GetSettings ().m_eDocinfo == VEX_DOCINFO_EXTERN )
	{
		const uint32_t * pRow = m_pIndex->FindDocinfo ( pMatch->m_uDocID );
		m_iBadRows += !pRow;
		// a text may belong to a document without attributes; it is found, and its values are zeros
		if ( pRow )
			m_pIndex->CopyDocinfo ( m_tCtx, *pMatch, pRow );
		else
			pMatch->m_pStatic = m_pIndex->GetEmptyRow ();
	}
	// Runs after the row is attached, so that expressions can read its attributes.
	m_tCtx.CalcFinal ( *pMatch );
	pMatch->m_iTag = m_iTag;
}

namespace
{
// All matches come from one index, so each gets the same pools, whichever match is asked for. The
// pools must outlive the conversion.
class DiskMatchesToNewSchema_c final : public MatchesToNewSchema_c
{
public:
	DiskMatchesToNewSchema_c ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema, const uint32_t * pMvaPool,
		const uint8_t * pStrings, bool bArenaProhibit )
		: MatchesToNewSchema_c ( pOldSchema, pNewSchema ), m_pMvaPool ( pMvaPool ), m_pStrings ( pStrings ),
		  m_bArenaProhibit ( bArenaProhibit )
	{
	}

protected:
	const uint32_t * GetMVAPool ( const CVexMatch * ) override { return m_pMvaPool; }
	const uint8_t * GetStringPool ( const CVexMatch * ) override { return m_pStrings; }
	bool GetArenaProhibitFlag ( const CVexMatch * ) override { return m_bArenaProhibit; }

private:
	const uint32_t * m_pMvaPool;
	const uint8_t * m_pStrings;
	bool m_bArenaProhibit;
};
} // namespace

void MakeSortersStandalone ( IVexMatchSorter * const * ppSorters, int iCount, const uint32_t * pMvaPool,
	const uint8_t * pStrings, bool bArenaProhibit )
{
	for ( int i = 0; i < iCount; i++ )
	{
		if ( !ppSorters[i] )
			continue;
		const IVexSchema * pOldSchema = ppSorters[i]->GetSchema ();
		CVexSchema * pNewSchema = vexCreateStandaloneSchema ( *pOldSchema );
		DiskMatchesToNewSchema_c tConversion ( pOldSchema, pNewSchema, pMvaPool, pStrings, bArenaProhibit );
		ppSorters[i]->Finalize ( tConversion, false );
		ppSorters[i]->SetSchema ( pNewSchema, true );
		// Only now, as Finalize converts from the old schema and the sorter holds it until
		// SetSchema.
		delete pOldSchema;
	}
}

static bool SetPolicy ( int iPolicy )
{
	// Both policies used here demand a priority of 0. The call returns 0 on success, hence the
	// negation.
	sched_param tParam = {};
	return !pthread_setschedparam ( pthread_self (), iPolicy, &tParam );
}

/// An ordinary user may enter the idle policy but not always leave it. A thread of its own finds out.
static bool CanLeaveIdle ()
{
	bool bCan = false;
	pthread_t tThread;
	auto fnTry = [] ( void * pCan ) -> void *
	{
		*static_cast<bool *> ( pCan ) = SetPolicy ( SCHED_IDLE ) && SetPolicy ( SCHED_OTHER );
		return nullptr;
	};
	// The join also keeps bCan alive until the thread has written it. Without a thread the answer
	// stays false.
	if ( !pthread_create ( &tThread, nullptr, fnTry, &bCan ) )
		pthread_join ( tThread, nullptr );
	return bCan;
}

ScopedThreadPriority_c::ScopedThreadPriority_c ( bool bLowPriority )
{
	if ( !bLowPriority )
		return;
	// Tried once per process, at the first request. Where there is no way back, the thread keeps
	// its policy.
	static const bool bCanLeave = CanLeaveIdle ();
	m_bRestore = bCanLeave && SetPolicy ( SCHED_IDLE );
}

ScopedThreadPriority_c::~ScopedThreadPriority_c ()
{
	// Acts on the calling thread, so the object must end on the thread that made it.
	if ( m_bRestore )
		SetPolicy ( SCHED_OTHER );
}
