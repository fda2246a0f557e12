#include "match/payload_node.h"

#include "query/fulltext/query_tree.h"

ExtPayload_c::ExtPayload_c ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
	: m_tWord ( tNode.m_dWords[0] ), m_dFields ( tNode.m_dSpec.m_dFieldMask ),
	  m_iMaxFieldPos ( tNode.m_dSpec.m_iFieldMaxPos )
{
	m_iAtomPos = m_tWord.m_iAtomPos;
	uint8_t sBuffer[VEX_WORD_BUFFER] = {};
	const std::string_view sWord = m_tWord.m_sWord.View ();
	std::copy_n ( sWord.begin (), std::min<size_t> ( sWord.size (), 129 ), sBuffer );
	m_uWordID = tSetup.m_pDict->GetWordID ( sBuffer );
	m_sDictWord = reinterpret_cast<const char *> ( sBuffer );
	m_tLimits.Set ( tSetup );
	ReadEntries ( tSetup, true );
}

bool ExtPayload_c::Accepts ( uint32_t uHitpos ) const
{
	const int iPos = int ( HitPos::GetPos ( uHitpos ) );
	return m_dFields.Test ( HitPos::GetField ( uHitpos ) ) && ( !m_tWord.m_bFieldStart || iPos == 1 ) &&
		   ( !m_tWord.m_bFieldEnd || HitPos::IsEnd ( uHitpos ) ) && ( !m_iMaxFieldPos || iPos <= m_iMaxFieldPos );
}

void ExtPayload_c::ReadEntries ( const IVexQwordSetup & tSetup, bool bFirst )
{
	m_dEntries.Resize ( 0 );
	m_iNext = m_iNextHit = 0;
	std::unique_ptr<IVexQword> pQword ( tSetup.QwordSpawn ( m_tWord ) );
	pQword->m_sWord = m_tWord.m_sWord;
	pQword->m_sDictWord = m_sDictWord;
	pQword->m_uWordID = m_uWordID;
	pQword->m_bExpanded = true;
	const bool bFound = tSetup.QwordSetup ( pQword.get () );
	if ( bFirst )
	{
		m_iDocs = pQword->m_iDocs;
		m_iHits = pQword->m_iHits;
	}
	if ( !bFound )
		return;
	m_dEntries.Reserve ( std::max ( m_iDocs, m_iHits ) );
	while ( const uint64_t uDocid = pQword->GetNextDoc ( nullptr ).m_uDocID )
	{
		pQword->SeekHitlist ( pQword->m_iHitlistPos );
		while ( const uint32_t uHitpos = pQword->GetNextHit () )
			if ( Accepts ( uHitpos ) )
				m_dEntries.Add ( { uDocid, uHitpos } );
	}
	m_dEntries.Sort ();
	if ( !bFirst || m_dEntries.IsEmpty () )
		return;
	m_iDocs = 1;
	for ( int64_t i = 1; i < m_dEntries.GetLength (); i++ )
		m_iDocs += m_dEntries[i].m_uDocid != m_dEntries[i - 1].m_uDocid;
}

void ExtPayload_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_tLimits.Set ( tSetup );
	ReadEntries ( tSetup, false );
}

const ExtDoc_t * ExtPayload_c::GetDocsChunk ()
{
	m_iNextHit = m_iNext;
	if ( m_iNext >= m_dEntries.GetLength () || m_tLimits.MustStop () )
		return nullptr;
	int iDocs = 0;
	while ( iDocs < m_iMaxChunk && m_iNext < m_dEntries.GetLength () )
	{
		const int64_t iFirst = m_iNext;
		const uint64_t uDocid = m_dEntries[iFirst].m_uDocid;
		uint32_t uFields = 0;
		for ( ; m_iNext < m_dEntries.GetLength () && m_dEntries[m_iNext].m_uDocid == uDocid; m_iNext++ )
			uFields |= 1u << ( HitPos::GetField ( m_dEntries[m_iNext].m_uHitpos ) & 31 );
		m_dDocs[iDocs++] = { uDocid, nullptr, 0, uFields, vexTermWeight ( m_iNext - iFirst, m_fIDF ) };
	}
	return ReturnDocsChunk ( iDocs );
}

const ExtHit_t * ExtPayload_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	if ( !pDocs )
		return nullptr;
	int iHits = 0;
	for ( ; iHits < m_iMaxChunk && m_iNextHit < m_iNext; m_iNextHit++ )
	{
		const ExtPayloadEntry_t & tEntry = m_dEntries[m_iNextHit];
		while ( pDocs->m_uDocid < tEntry.m_uDocid )
			pDocs++;
		if ( pDocs->m_uDocid == DOCID_MAX )
			break;
		if ( pDocs->m_uDocid == tEntry.m_uDocid )
			m_dHits[iHits++] = { tEntry.m_uDocid, tEntry.m_uHitpos, uint16_t ( m_iAtomPos ), 0, 1, 1, 1, 0 };
	}
	return ReturnHitsChunk ( iHits );
}

int ExtPayload_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	ExtQword_t tQword;
	tQword.m_sWord = m_tWord.m_sWord;
	tQword.m_sDictWord = m_sDictWord;
	tQword.m_iDocs = m_iDocs;
	tQword.m_iHits = m_iHits;
	tQword.m_fBoost = m_tWord.m_fBoost;
	tQword.m_iQueryPos = m_iAtomPos;
	tQword.m_bExpanded = true;
	tQword.m_bExcluded = m_tWord.m_bExcluded;
	hQwords.Add ( tQword, m_tWord.m_sWord );
	return m_tWord.m_bExcluded || m_iAtomPos < 0 ? -1 : m_iAtomPos;
}

void ExtPayload_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	if ( m_fIDF < 0.0f )
		if ( const ExtQword_t * pQword = hQwords ( m_tWord.m_sWord ) )
			m_fIDF = pQword->m_fIDF;
}

void ExtPayload_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	if ( m_tWord.m_bExcluded )
		return;
	if ( const ExtQword_t * pQword = hQwords ( m_tWord.m_sWord ) )
		dTerms.Add ( { uint16_t ( pQword->m_iQueryPos ), uint16_t ( m_iAtomPos ) } );
}
