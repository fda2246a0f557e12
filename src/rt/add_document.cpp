// Documents on their way into the accumulator of a transaction.

#include "rt/rt_index.h"
#include "rt/string_vector_source.h"

RtAccum_t * RtIndex_t::AcquireAccum ( IVexRtAccum * pGiven, CVexString & sError )
{
	RtAccum_t & tAccum = RtAccum_t::Get ( pGiven );
	return tAccum.Bind ( this, sError ) ? &tAccum : nullptr;
}

bool RtIndex_t::CreateSource ( const CVexString & sTokenFilterOptions, RtAccum_t & tAccum, CVexString & sError )
{
	if ( !m_pIndexingTokenizer )
		return vexFail ( sError, "internal error: no indexing tokenizer available" );
	tAccum.m_pSource =
		vexCreateTextSource ( *this, m_tSchema, *m_pIndexingTokenizer, sTokenFilterOptions, tAccum.GetDict (), sError );
	return tAccum.m_pSource != nullptr;
}

bool RtIndex_t::AddDocument ( VecTraits_T<const VecTraits_T<const char>> dFields, const CVexMatch & tDoc, bool bReplace,
	const CVexString & sTokenFilterOptions, const RtValues_t & tValues, CVexString & sError, CVexString & sWarning,
	IVexRtAccum * pGiven )
{
	if ( !tDoc.m_uDocID )
		return true;
	if ( tDoc.m_uDocID == UINT64_MAX ) // the end of the documents of a word
		return vexFail ( sError, "document id %lu is out of range", (unsigned long)tDoc.m_uDocID );
	const ReadLock_t tQuery ( m_tQueryLock );
	if ( !CheckSchemaVersion ( tValues.m_iSchemaVersion, sError ) )
		return false;
	RtAccum_t * pAccum = AcquireAccum ( pGiven, sError );
	if ( !pAccum )
		return false;
	if ( !pAccum->SetupTexts ( GetSegmentFormat (), m_iSettingsVersion ) )
		return vexFail ( sError, "index '%s' was changed since the transaction began", GetName () );
	if ( !bReplace )
	{
		bool bKnown = false;
		{
			ReadLock_t tLock ( m_tListLock );
			for ( const SegmentPtr_t & pSegment : m_dSegments )
				bKnown |= pSegment->FindAliveRow ( tDoc.m_uDocID ) != nullptr;
		}
		if ( bKnown && !pAccum->IsDeleted ( tDoc.m_uDocID ) )
			return vexFail ( sError, "duplicate id '%lu'", (unsigned long)tDoc.m_uDocID );
	}

	// options are for this document alone
	if ( !sTokenFilterOptions.IsEmpty () )
		pAccum->m_pSource.reset ();
	if ( !pAccum->m_pSource && !CreateSource ( sTokenFilterOptions, *pAccum, sError ) )
		return false;
	const int64_t iBytesBefore = pAccum->m_pSource->GetStats ().m_iTotalBytes;
	const IVexHits * pHits = pAccum->m_pSource->GetHits ( tDoc.m_uDocID, dFields, sError );
	if ( !pHits )
		return false;
	pAccum->GrabLastWarning ( sWarning );
	if ( !pAccum->AddDocument ( *pHits, tDoc, bReplace, m_tSchema, tValues, sError, sWarning ) )
		return false;
	pAccum->m_iTextBytes += pAccum->m_pSource->GetStats ().m_iTotalBytes - iBytesBefore;
	if ( !sTokenFilterOptions.IsEmpty () )
		pAccum->m_pSource.reset ();
	return true;
}

bool RtIndex_t::DeleteDocument ( VecTraits_T<const uint64_t> dIds, CVexString & sError, IVexRtAccum * pGiven )
{
	RtAccum_t * pAccum = AcquireAccum ( pGiven, sError );
	if ( !pAccum )
		return false;
	pAccum->DeleteDocuments ( dIds );
	return true;
}

void RtIndex_t::RollBack ( IVexRtAccum * pGiven )
{
	CVexString sError;
	if ( RtAccum_t * pAccum = AcquireAccum ( pGiven, sError ) )
		pAccum->Cleanup ();
}
