// Documents on their way into the accumulator of a transaction.

#include "rt/rt_index.h"
#include "rt/string_vector_source.h"
#include "text/lemmatizer_filter.h"

#include <memory>

RtAccum_t * RtIndex_t::AcquireAccum ( RtAccum_t * pAccum, CVexString & sError )
{
	thread_local std::unique_ptr<RtAccum_t> pOfThread;
	if ( !pAccum )
	{
		if ( !pOfThread )
			pOfThread = std::make_unique<RtAccum_t> ();
		pAccum = pOfThread.get ();
	}
	return pAccum->Bind ( this, m_iSettingsVersion, m_bKeywords, sError ) ? pAccum : nullptr;
}

bool RtIndex_t::CreateSource ( const CVexString & sTokenFilterOptions, RtAccum_t & tAccum, CVexString & sError )
{
	if ( !m_pIndexingTokenizer )
		return vexFail ( sError, "internal error: no indexing tokenizer available" );
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( CloneIndexingTokenizer () );
	if ( !m_tSettings.m_sIndexTokenFilter.IsEmpty () )
	{
		pTokenizer = IVexTokenizer::CreatePluginFilter ( pTokenizer.Ptr (), m_tSettings.m_sIndexTokenFilter, sError );
		if ( !pTokenizer || !pTokenizer->SetFilterSchema ( m_tSchema.GetFieldNames (), sError ) )
			return false;
		if ( !sTokenFilterOptions.IsEmpty () && !pTokenizer->SetFilterOptions ( sTokenFilterOptions.cstr (), sError ) )
			return false;
	}
	if ( m_tSettings.m_uLemmatizeAllMask )
		pTokenizer = vexAotCreateFilter (
			pTokenizer.Ptr (), tAccum.GetDict (), m_tSettings.m_bIndexExactWords, m_tSettings.m_uLemmatizeAllMask );
	if ( m_tSettings.m_bIndexSp && !pTokenizer->EnableSentenceIndexing ( sError ) )
		return false;
	if ( !m_tSettings.m_sIndexZones.IsEmpty () && !pTokenizer->EnableZoneIndexing ( sError ) )
		return false;

	auto pSource = std::make_unique<CVexSource_StringVector> ( m_tSchema );
	if ( m_tSettings.m_bHtmlStrip &&
		 !pSource->SetStripHTML ( m_tSettings.m_sHtmlIndexAttrs.cstr (), m_tSettings.m_sHtmlRemoveElements.cstr (),
			 m_tSettings.m_bIndexSp, m_tSettings.m_sIndexZones.cstr (), sError ) )
		return false;
	pSource->Setup ( m_tSettings );
	pSource->SetTokenizer ( pTokenizer.Ptr () );
	pSource->SetDict ( tAccum.GetDict () );
	if ( m_pFieldFilter )
	{
		CVexRefcountedPtr<IVexFieldFilter> pFilter ( m_pFieldFilter->Clone () );
		pSource->SetFieldFilter ( pFilter.Ptr () );
	}
	pSource->SetupFields ();
	if ( !pSource->SetupMorphFields ( sError ) )
		return false;
	tAccum.m_pSource = std::move ( pSource );
	return true;
}

bool RtIndex_t::AddDocument ( VecTraits_T<const VecTraits_T<const char>> dFields, const CVexMatch & tDoc, bool bReplace,
	const CVexString & sTokenFilterOptions, const RtValues_t & tValues, CVexString & sError, CVexString & sWarning,
	RtAccum_t * pAccum )
{
	if ( !tDoc.m_uDocID )
		return true;
	pAccum = AcquireAccum ( pAccum, sError );
	if ( !pAccum )
		return false;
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

bool RtIndex_t::DeleteDocument ( VecTraits_T<const uint64_t> dIds, CVexString & sError, RtAccum_t * pAccum )
{
	pAccum = AcquireAccum ( pAccum, sError );
	if ( !pAccum )
		return false;
	pAccum->DeleteDocuments ( dIds );
	return true;
}

void RtIndex_t::RollBack ( RtAccum_t * pAccum )
{
	CVexString sError;
	if ( RtAccum_t * pOwn = AcquireAccum ( pAccum, sError ) )
		pOwn->Cleanup ();
}
