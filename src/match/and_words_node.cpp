#include "match/and_words_node.h"

#include "text/word_hit.h"

#include <typeinfo>

ExtAndWords_c * ExtAndWords_c::Create (
	const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, const uint16_t * pNodepos )
{
	if ( !m_bEnabled || dOperands.GetLength () < 2 || dOperands.GetLength () > UINT16_MAX ||
		 tArgs.m_tSetup.m_pLimits->IsPredicted () )
		return nullptr;
	for ( const ExtNode_i * pOperand : dOperands )
		if ( typeid ( *pOperand ) != typeid ( ExtTerm_c ) || !static_cast<const ExtTerm_c *> ( pOperand )->CanJoin () )
			return nullptr;
	return new ExtAndWords_c ( dOperands, tArgs, pNodepos );
}

ExtAndWords_c::ExtAndWords_c ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, const uint16_t * pNodepos )
	: ExtOperator_c ( tArgs.m_tSetup ), m_iWords ( int ( dOperands.GetLength () ) ),
	  m_dWords ( new Word_t[size_t ( m_iWords )] ), m_bReadsHits ( tArgs.m_bReadsHits )
{
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	for ( int i = 0; i < m_iWords; i++ )
	{
		m_dWords[i].m_pTerm.reset ( static_cast<ExtTerm_c *> ( dOperands[i] ) );
		m_dWords[i].m_uNodepos = pNodepos ? pNodepos[i] : uint16_t ( 0 );
		if ( i )
			m_iAtomPos = vexJoinAtomPos ( *this, *dOperands[i] );
	}
}

void ExtAndWords_c::DemandPhrase ()
{
	vex::Vector_T<int> dPlaces;
	for ( int i = 0; i < m_iWords; i++ )
		dPlaces.Add ( m_dWords[i].m_pTerm->m_iAtomPos );
	dPlaces.Uniq ();
	m_iLastPlace = dPlaces.Last ();
	m_bPhrase = dPlaces.GetLength () == m_iWords;
}

void ExtAndWords_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( int i = 0; i < m_iWords; i++ )
		m_dWords[i].m_pTerm->Reset ( tSetup );
	m_dDocs[0].m_uDocid = DOCID_MAX;
	m_tHitDoc = {};
}

void ExtAndWords_c::FollowDocs ( int iWord, int iFirst, const KeptDoc_t * pKept, int iKept )
{
	// the first word's hits are named by the documents themselves
	for ( int i = 1; i <= iWord; i++ )
	{
		KeptDoc_t * pDocs = m_dWords[i].m_dKept + iFirst;
		for ( int iDoc = 0; iDoc < iKept; iDoc++ )
			pDocs[iDoc] = pDocs[pKept[iDoc].m_iFrom];
	}
}

void ExtAndWords_c::HintDocid ( uint64_t uMinID )
{
	NoteHint ( uMinID );
	m_dWords[0].m_pTerm->HintDocid ( uMinID );
}

int ExtAndWords_c::FindDocs ( int iFirst, int iLooks )
{
	for ( int i = 1; i < m_iWords; i++ )
		if ( m_dWords[i].m_pTerm->IsAtEnd () )
			return -1;
	int iDocs = m_dWords[0].m_pTerm->ReadDocs ( m_dDocs + iFirst, iLooks );
	if ( !iDocs )
		return -1;
	for ( int i = 1; i < m_iWords && iDocs; i++ )
	{
		KeptDoc_t * pKept = m_bReadsHits ? m_dWords[i].m_dKept + iFirst : nullptr;
		const int iKept = m_dWords[i].m_pTerm->KeepDocs ( m_dDocs + iFirst, iDocs, pKept );
		if ( pKept && iKept < iDocs )
			FollowDocs ( i - 1, iFirst, pKept, iKept );
		iDocs = iKept;
	}
	return m_bPhrase ? KeepPhrases ( iFirst, iDocs ) : iDocs;
}

const ExtDoc_t * ExtAndWords_c::GetDocsChunk ()
{
	m_tHitDoc = {};
	int iDocs = 0;
	int iEnough = 0;
	while ( iDocs <= iEnough )
	{
		const int iLooks = TakeLooks ();
		const int iFound = FindDocs ( iDocs, std::min ( iLooks, m_iMaxChunk - iDocs ) );
		if ( iFound < 0 )
			break;
		iDocs += iFound;
		// a whole chunk that is half full is not worth another look at a few documents
		iEnough = iLooks == ALL ? m_iMaxChunk / 2 : 0;
	}
	return ReturnDocsChunk ( iDocs );
}

void ExtAndWords_c::OpenHits ( int iDoc )
{
	m_tNextHits.Reset ();
	for ( int i = 0; i < m_iWords; i++ )
	{
		Word_t & tWord = m_dWords[i];
		tWord.m_dHits.Resize ( 0 );
		tWord.m_iHit = 0;
		tWord.m_pTerm->ReadHits ( i ? tWord.m_dKept[iDoc].m_uHitlist : m_dDocs[iDoc].m_uHitlistOffset, tWord.m_dHits );
		if ( m_iWords > FEW_WORDS && !tWord.m_dHits.IsEmpty () )
			m_tNextHits.Add ( GetHitKey ( i ) );
	}
}

bool ExtAndWords_c::HasPhrase ( int iDoc )
{
	// where the last word of the query would stand, for those hits of the rarest one that others agree with
	vex::Vector_T<uint32_t> & dEnds = m_dWords[0].m_dHits;
	for ( int i = 0; i < m_iWords; i++ )
	{
		Word_t & tWord = m_dWords[i];
		tWord.m_dHits.Resize ( 0 );
		tWord.m_pTerm->ReadHits ( i ? tWord.m_dKept[iDoc].m_uHitlist : m_dDocs[iDoc].m_uHitlistOffset, tWord.m_dHits );
		const uint32_t uDistance = uint32_t ( m_iLastPlace - tWord.m_pTerm->m_iAtomPos );
		int64_t iEnds = 0;
		int64_t iEnd = 0;
		for ( uint32_t uHit : tWord.m_dHits )
		{
			const uint32_t uEnd = ( uHit & ~HitPos::END_FLAG ) + uDistance;
			if ( i )
			{
				while ( iEnd < dEnds.GetLength () && dEnds[iEnd] < uEnd )
					iEnd++;
				if ( iEnd == dEnds.GetLength () )
					break;
				if ( dEnds[iEnd] != uEnd )
					continue;
			}
			dEnds[iEnds++] = uEnd;
		}
		dEnds.Resize ( iEnds );
		if ( !iEnds )
			return false;
	}
	return true;
}

int ExtAndWords_c::KeepPhrases ( int iFirst, int iDocs )
{
	int iKept = 0;
	for ( int iDoc = iFirst; iDoc < iFirst + iDocs && !m_tLimits.IsOverdue (); iDoc++ )
	{
		if ( !HasPhrase ( iDoc ) )
			continue;
		const int iTo = iFirst + iKept++;
		m_dDocs[iTo] = m_dDocs[iDoc];
		for ( int i = 1; i < m_iWords; i++ )
			m_dWords[i].m_dKept[iTo] = m_dWords[i].m_dKept[iDoc];
	}
	return iKept;
}

uint64_t ExtAndWords_c::GetHitKey ( int iWord ) const
{
	const Word_t & tWord = m_dWords[iWord];
	return uint64_t ( tWord.m_dHits[tWord.m_iHit] & ~HitPos::END_FLAG ) << 32 |
		   uint32_t ( uint16_t ( tWord.m_pTerm->m_iAtomPos ) ) << 16 | uint16_t ( iWord );
}

bool ExtAndWords_c::MergeManyHits ( uint64_t uDocid, int & iHits )
{
	while ( iHits < m_iMaxChunk )
	{
		if ( m_tNextHits.IsEmpty () )
			return true;
		const uint64_t uKey = m_tNextHits.Top ();
		const int iWord = uint16_t ( uKey );
		Word_t & tWord = m_dWords[iWord];
		m_dHits[iHits++] = {
			uDocid, tWord.m_dHits[tWord.m_iHit++], uint16_t ( uKey >> 16 ), tWord.m_uNodepos, 1, 1, 1, 0 };
		if ( tWord.m_iHit < tWord.m_dHits.GetLength () )
			m_tNextHits.ReplaceTop ( GetHitKey ( iWord ) );
		else
			m_tNextHits.RemoveTop ();
	}
	return false;
}

bool ExtAndWords_c::MergeHits ( uint64_t uDocid, int & iHits )
{
	if ( m_iWords > FEW_WORDS )
		return MergeManyHits ( uDocid, iHits );
	while ( iHits < m_iMaxChunk )
	{
		// the first place, there the first word of the query, and of the same words the first operand
		uint64_t uFirst = UINT64_MAX;
		Word_t * pFirst = nullptr;
		for ( int i = 0; i < m_iWords; i++ )
		{
			Word_t & tWord = m_dWords[i];
			if ( tWord.m_iHit == tWord.m_dHits.GetLength () )
				continue;
			const uint64_t uPlace = uint64_t ( tWord.m_dHits[tWord.m_iHit] & ~HitPos::END_FLAG ) << 16 |
									uint16_t ( tWord.m_pTerm->m_iAtomPos );
			if ( uPlace < uFirst )
			{
				uFirst = uPlace;
				pFirst = &tWord;
			}
		}
		if ( !pFirst )
			return true;
		m_dHits[iHits++] = {
			uDocid, pFirst->m_dHits[pFirst->m_iHit++], uint16_t ( uFirst ), pFirst->m_uNodepos, 1, 1, 1, 0 };
	}
	return false;
}

const ExtHit_t * ExtAndWords_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return ReadHitsChunk (
		pDocs, m_tHitDoc, [this] ( int iDoc ) { OpenHits ( iDoc ); },
		[this] ( uint64_t uDocid, int & iHits ) { return MergeHits ( uDocid, iHits ); } );
}
