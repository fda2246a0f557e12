/*
 * Reads the posting list of one word and hands it out as chunks of documents and hits, limited to
 * the queried fields. GetQwords() registers the word and must run before reading, as the document
 * count it records turns 0 at the end of the list; SetQwordsIDF() then brings the weight.
 * Documents come through GetDocsChunk(), with their hits from CollectHits(), or through
 * ReadChunk() and FindDocs() for nodes that join leaves themselves. Where only the fields of a
 * word are known, a made-up hit stands for each.
 */
#include "match/term_nodes.h"

#include "index/index.h"
#include "text/word_hit.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <functional>
#include <numeric>

ExtTerm_c::ExtTerm_c (
	IVexQword * pQword, const FieldMask_t & dFields, const IVexQwordSetup & tSetup, bool bNotWeighted )
	: ExtLeaf_c ( tSetup ), m_pQword ( pQword ), m_dQueriedFields ( dFields ), m_pHitDoc ( m_dDocs ),
	  m_bNotWeighted ( bNotWeighted )
{
	uint32_t uBeyond = 0;
	uint32_t uInAll = dFields.m_dMask[0];
	for ( int i = 1; i < VEX_MAX_FIELDS / 32; i++ )
	{
		uBeyond |= dFields.m_dMask[i];
		uInAll &= dFields.m_dMask[i];
	}
	m_bAllFields = uInAll == UINT32_MAX;
	// Wide means that the first 32 bits of a document's field mask can't settle whether it
	// matches. A query in all fields also has bits beyond them, but with an index of 10 fields it
	// isn't wide.
	m_bWideFields = uBeyond && tSetup.m_pIndex && tSetup.m_pIndex->GetMatchSchema ().GetFieldsCount () > 32;
	m_iAtomPos = pQword->m_iAtomPos;
	AllocDocinfo ( tSetup );
}

static FieldMask_t AllFields ()
{
	FieldMask_t dFields;
	dFields.Negate ();
	return dFields;
}

ExtTerm_c::ExtTerm_c ( IVexQword * pQword, const IVexQwordSetup & tSetup )
	: ExtTerm_c ( pQword, AllFields (), tSetup, true )
{
}

void ExtTerm_c::Reset ( const IVexQwordSetup & tSetup )
{
	// The end mark keeps a later call for hits from using documents of the old chunk. The weight
	// is left as it is.
	m_dDocs[0].m_uDocid = DOCID_MAX;
	m_pHitDoc = m_dDocs;
	m_bInDoc = false;
	m_pQword->Reset ();
	tSetup.QwordSetup ( m_pQword.get () );
}

void ExtTerm_c::HintDocid ( uint64_t uMinID )
{
	m_pQword->HintDocid ( uMinID );
	m_tLimits.ChargeSkip ();
}

// Tests the first 32 fields, then the others only if they can matter. Field 35 is bit 3 of the
// second mask word, and modulo 32 it shows up as bit 3 of the first; so for lists without hits the
// queried words are folded into one before comparing.
bool ExtTerm_c::IsInFields () const
{
	const uint32_t uFirst = m_pQword->m_dQwordFields.m_dMask[0];
	if ( uFirst & m_dQueriedFields.m_dMask[0] )
		return true;
	if ( !m_bWideFields )
		return false;
	// lists without hits count fields modulo 32, so a document too many is better than one too few
	if ( !m_pQword->m_bHasHitlist )
		return !uFirst || ( uFirst & std::accumulate ( std::begin ( m_dQueriedFields.m_dMask ),
										 std::end ( m_dQueriedFields.m_dMask ), 0u, std::bit_or () ) );
	m_pQword->CollectHitMask ();
	for ( int i = 0; i < VEX_MAX_FIELDS / 32; i++ )
		if ( m_pQword->m_dQwordFields.m_dMask[i] & m_dQueriedFields.m_dMask[i] )
			return true;
	return false;
}

// Passes on only the first word of the field mask, so it is right only while CanJoin() holds.
int ExtTerm_c::ReadDocs ( ExtDoc_t * pDocs, int iWanted )
{
	if ( !m_pQword->m_iDocs || m_tLimits.MustStop () )
		return 0;
	const int iDocs = m_pQword->ReadDocs ( pDocs, iWanted, m_dQueriedFields.m_dMask[0], m_fIDF );
	// Fewer than wanted means that the list is at its end. The count doubles as the mark for that,
	// which IsAtEnd() and later calls test.
	if ( iDocs < iWanted )
		m_pQword->m_iDocs = 0;
	m_tLimits.ChargeDocs ( iDocs );
	return iDocs;
}

// Closes the gaps in place. Hits before iFrom were there before this document's and stay
// untouched.
void ExtTerm_c::DropOtherFields ( int64_t iFrom, vex::Vector_T<uint32_t> & dHits ) const
{
	int64_t iKept = iFrom;
	for ( int64_t i = iFrom; i < dHits.GetLength (); i++ )
		if ( m_dQueriedFields.Test ( HitPos::GetField ( dHits[i] ) ) )
			dHits[iKept++] = dHits[i];
	dHits.Resize ( iKept );
}

bool ExtTerm_c::HasSameHits ( const ExtLeaf_c & tOther ) const
{
	const auto * pOther = dynamic_cast<const ExtTerm_c *> ( &tOther );
	// The ID alone is not enough: it may be 0, a case that GetWordID() handles too.
	return pOther && m_pQword->m_uWordID == pOther->m_pQword->m_uWordID &&
		   m_pQword->m_sDictWord == pOther->m_pQword->m_sDictWord &&
		   std::ranges::equal ( m_dQueriedFields.m_dMask, pOther->m_dQueriedFields.m_dMask );
}

const ExtDoc_t * ExtTerm_c::GetDocsChunk ()
{
	m_pHitDoc = m_dDocs;
	m_bInDoc = false;
	m_dDocs[0].m_uDocid = DOCID_MAX;
	const int iWanted = std::min ( m_iChunk, m_iMaxChunk );
	// The fast way reads a whole chunk at once. Wide fields, or rows of attributes to fill, need
	// the loop below, which goes document by document.
	if ( CanJoin () )
	{
		ReadChunk ( iWanted );
		return GetLastChunk ();
	}
	if ( !m_pQword->m_iDocs || m_tLimits.MustStop () )
		return nullptr;

	int iDocs = 0;
	while ( iDocs < iWanted && m_pQword->m_iDocs )
	{
		uint32_t * pRow = GetRow ( iDocs );
		const uint64_t uDocid = m_pQword->GetNextDoc ( pRow ).m_uDocID;
		if ( !uDocid )
		{
			m_pQword->m_iDocs = 0;
			break;
		}
		// A rejected document doesn't advance iDocs, so the next one reuses its row. A match only
		// in fields above 31 leaves the stored mask at 0, which ExtTermHitless_c takes as its sign
		// for them.
		if ( IsInFields () )
			m_dDocs[iDocs++] = { uDocid, pRow, uint64_t ( m_pQword->m_iHitlistPos ),
				m_pQword->m_dQwordFields.m_dMask[0] & m_dQueriedFields.m_dMask[0],
				vexTermWeight ( m_pQword->m_uMatchHits, m_fIDF ) };
	}
	m_tLimits.ChargeDocs ( iDocs );
	return ReturnDocsChunk ( iDocs );
}

VecTraits_T<const ExtDoc_t> ExtTerm_c::FindDocs ( VecTraits_T<const ExtDoc_t> dDocs )
{
	KeptDoc_t dKept[MAX_CHUNK];
	const int iDocs = KeepDocs ( m_dDocs, vexCopyIds ( dDocs, m_dDocs ), dKept );
	// ReadPlaces() needs the hitlist position in the document itself, but KeepDocs() returns it
	// separately.
	for ( int i = 0; i < iDocs; i++ )
		m_dDocs[i].m_uHitlistOffset = dKept[i].m_uHitlist;
	return ReturnChunk ( iDocs );
}

// Walks the wanted documents and those of the last chunk side by side, both ascending. m_pHitDoc
// and m_bInDoc outlast the call, so when the chunk of hits is full, the next call goes on within
// the same document. With 2, 5 and 9 in the chunk and only 5 wanted, 2 is passed over, 5 is read,
// and a later list starts at 9.
template <typename OPEN, typename NEXT>
const ExtHit_t * ExtTerm_c::CollectHits ( const ExtDoc_t * pDocs, OPEN && fnOpen, NEXT && fnNext )
{
	if ( !pDocs )
		return nullptr;
	int iHits = 0;
	while ( iHits < m_iMaxChunk )
	{
		while ( pDocs->m_uDocid < m_pHitDoc->m_uDocid )
			pDocs++;
		// Serves for both ends: once m_pHitDoc is at its end mark, the loop above has run pDocs to
		// its own.
		if ( pDocs->m_uDocid == DOCID_MAX )
			break; // the next list goes on from here
		if ( m_pHitDoc->m_uDocid < pDocs->m_uDocid )
		{
			// nobody wants the rest of this one
			m_bInDoc = false;
			while ( m_pHitDoc->m_uDocid < pDocs->m_uDocid )
				m_pHitDoc++;
			continue;
		}
		// Opening a document again after a full chunk would repeat its first hits.
		if ( !m_bInDoc )
			fnOpen ( *m_pHitDoc );
		m_bInDoc = true;
		while ( iHits < m_iMaxChunk )
		{
			const uint32_t uHit = fnNext ();
			if ( !uHit )
			{
				m_bInDoc = false;
				m_pHitDoc++;
				break;
			}
			// A document that matches may still have the word in fields that were not asked for.
			if ( m_dQueriedFields.Test ( HitPos::GetField ( uHit ) ) )
				m_dHits[iHits++] = { m_pHitDoc->m_uDocid, uHit, uint16_t ( m_iAtomPos ), 0, 1, 1, 1, 0 };
		}
	}
	m_tLimits.ChargeHits ( iHits );
	return ReturnHitsChunk ( iHits );
}

const ExtHit_t * ExtTerm_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return CollectHits (
		pDocs, [this] ( const ExtDoc_t & tDoc ) { m_pQword->SeekHitlist ( int64_t ( tDoc.m_uHitlistOffset ) ); },
		[this] { return m_pQword->GetNextHit (); } );
}

const ExtHit_t * ExtTermHitless_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return CollectHits (
		pDocs,
		[this] ( const ExtDoc_t & tDoc )
		{
			m_uFieldsLeft = tDoc.m_uDocFields;
			m_bHighField = !m_uFieldsLeft;
		},
		[this] () -> uint32_t
		{
			// which one is not known, but a document without hits would be passed over
			if ( std::exchange ( m_bHighField, false ) )
				for ( int i = 32; i < VEX_MAX_FIELDS; i++ )
					if ( m_dQueriedFields.Test ( i ) )
						return HitPos::Create ( i, HitPos::MAX_POS );
			if ( !m_uFieldsLeft )
				return 0;
			const int iField = std::countr_zero ( m_uFieldsLeft );
			// Clears the lowest set bit: a mask of binary 1010 gives field 1, then field 3, then
			// the end.
			m_uFieldsLeft &= m_uFieldsLeft - 1;
			return HitPos::Create ( iField, HitPos::MAX_POS );
		} );
}

int ExtTerm_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	// 0 means no weight, as for a repeated word; -1 marks the place that waits for SetQwordsIDF().
	m_fIDF = 0.0f;
	ExtQword_t * pKnown = hQwords ( m_pQword->m_sWord );
	// an excluded word has no use for a weight: the first one that counts takes its place
	const bool bTakeOver = pKnown && pKnown->m_bExcluded && !m_pQword->m_bExcluded;
	if ( !m_bNotWeighted && ( !pKnown || bTakeOver ) )
	{
		m_fIDF = -1.0f;
		// Each value below is set anew, because the entry may still describe the excluded word.
		ExtQword_t & tQword = hQwords.AddUnique ( m_pQword->m_sWord );
		tQword.m_sWord = m_pQword->m_sWord;
		tQword.m_sDictWord = m_pQword->m_sDictWord;
		tQword.m_iDocs = m_pQword->m_iDocs;
		tQword.m_iHits = m_pQword->m_iHits;
		tQword.m_fIDF = -1.0f;
		tQword.m_fBoost = m_pQword->m_fBoost;
		tQword.m_iQueryPos = m_iAtomPos;
		tQword.m_bExpanded = m_pQword->m_bExpanded;
		tQword.m_bExcluded = m_pQword->m_bExcluded;
		tQword.m_bMorphed = m_pQword->m_bMorphed;
	}
	else if ( !m_bNotWeighted && !pKnown->m_bExcluded && !m_pQword->m_bExcluded )
		pKnown->AddPlace ( m_iAtomPos, m_pQword->m_fBoost );
	return m_pQword->m_bExcluded ? -1 : m_iAtomPos;
}

void ExtTerm_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	// Repeated places keep their 0 here, so that the word weighs only once in a document.
	if ( m_fIDF < 0.0f )
		if ( const ExtQword_t * pQword = hQwords ( m_pQword->m_sWord ) )
			m_fIDF = pQword->m_fIDF;
}

void ExtTerm_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	if ( m_bNotWeighted || m_pQword->m_bExcluded )
		return;
	// Pairs the position that the hash keeps for the word with this leaf's own, which ties a
	// repeated word to its entry.
	if ( const ExtQword_t * pQword = hQwords ( m_pQword->m_sWord ) )
		dTerms.Add ( { uint16_t ( pQword->m_iQueryPos ), uint16_t ( m_iAtomPos ) } );
}

uint64_t ExtTerm_c::GetWordID () const
{
	// Without an ID, a hash of the dictionary word tells words apart.
	return m_pQword->m_uWordID ? m_pQword->m_uWordID : vexFNV64cont ( m_pQword->m_sDictWord.cstr (), VEX_FNV64_SEED );
}

void ExtTerm_c::DebugDump ( int iLevel )
{
	PrintIndent ( iLevel );
	printf ( "ExtTerm: %s at: %d ", m_pQword->m_sWord.scstr (), m_pQword->m_iAtomPos );
	bool bAll = true;
	for ( uint32_t uMask : m_dQueriedFields.m_dMask )
		bAll &= uMask == UINT32_MAX;
	if ( bAll )
	{
		printf ( "(all)\n" );
		return;
	}
	// Only the first field gets this prefix: fields 0 and 3 print as "in: 0, 3".
	const char * sSeparator = "in: ";
	for ( int i = 0; i < VEX_MAX_FIELDS; i++ )
		if ( m_dQueriedFields.Test ( i ) )
		{
			printf ( "%s%d", sSeparator, i );
			sSeparator = ", ";
		}
	printf ( "\n" );
}
