// Documents on their way into the accumulator of a transaction.

#include "rt/rt_index.h"

// Null, with the reason, while the accumulator has changes of another index.
RtAccum_t * RtIndex_t::AcquireAccum ( IVexRtAccum * pGiven, CVexString & sError )
{
	RtAccum_t & tAccum = RtAccum_t::Get ( pGiven );
	return tAccum.Bind ( this, sError ) ? &tAccum : nullptr;
}

bool RtIndex_t::AddDocument ( VecTraits_T<const VecTraits_T<const char>> dFields, const CVexMatch & tDoc, bool bReplace,
	const CVexString & sTokenFilterOptions, const RtValues_t & tValues, CVexString & sError, CVexString & sWarning,
	IVexRtAccum * pGiven )
{
	// Id 0 counts as success, but nothing is added.
	if ( !tDoc.m_uDocID )
		return true;
	if ( tDoc.m_uDocID == UINT64_MAX ) // the end of the documents of a word
		return vexFail ( sError, "document id %lu is out of range", (unsigned long)tDoc.m_uDocID );
	// Held until the texts are added, so schema and settings can't change between the checks and
	// their use.
	const ReadLock_t tQuery ( m_tQueryLock );
	if ( !CheckSchemaVersion ( tValues.m_iSchemaVersion, m_iSchemaVersion, sError ) )
		return false;
	RtAccum_t * pAccum = AcquireAccum ( pGiven, sError );
	if ( !pAccum )
		return false;
	if ( !pAccum->SetupTexts ( GetSegmentFormat (), m_iSettingsVersion ) )
		return vexFail ( sError, "index '%s' was changed since the transaction began", GetName () );
	if ( !bReplace )
	{
		bool bKnown = false;
		const RtContentsPtr_t pContents = GetContents ();
		for ( const SegmentPtr_t & pSegment : pContents->m_dSegments )
			bKnown |= pSegment->FindAliveRow ( tDoc.m_uDocID ) != nullptr;
		// An id that this transaction has deleted is free again: delete 5, then insert 5 passes.
		// Two inserts of a new id pass here as well; GetSurvivors() keeps the first.
		if ( bKnown && !pAccum->IsDeleted ( tDoc.m_uDocID ) )
			return vexFail ( sError, "duplicate id '%lu'", (unsigned long)tDoc.m_uDocID );
	}
	return AddTexts ( *pAccum, dFields, tDoc, bReplace, sTokenFilterOptions, tValues, sError, sWarning );
}

// Needs only ids, so neither the schema nor the text setup is checked.
bool RtIndex_t::DeleteDocument ( VecTraits_T<const uint64_t> dIds, CVexString & sError, IVexRtAccum * pGiven )
{
	RtAccum_t * pAccum = AcquireAccum ( pGiven, sError );
	return pAccum && pAccum->DeleteDocuments ( dIds, sError );
}

void RtIndex_t::RollBack ( IVexRtAccum * pGiven )
{
	// The reason is dropped: if the accumulator has changes of another index, they stay and
	// nothing is rolled back.
	CVexString sError;
	if ( RtAccum_t * pAccum = AcquireAccum ( pGiven, sError ) )
		pAccum->Cleanup ();
}
