/*
 * Tells whether a hit lies in a zone of the query, and in which span of it. Init makes one reader
 * for the start markers of each zone and one for the end markers. When Find is asked about a
 * document beyond those examined, Read moves both readers up to it and has the markers paired
 * field by field. The spans are kept for further questions until Forget drops them; the readers do
 * not go back, so a forgotten document looks as if it had no spans. Reset begins again with
 * another index setup.
 */
#include "match/zone_spans.h"

#include "index/index.h"
#include "match/term_nodes.h"
#include "match/word_readers.h"
#include "text/tokenizer.h"

#include <algorithm>

void ZoneSpans_c::Init ( const vex::Vector_T<CVexString> & dZones, const IVexQwordSetup & tSetup )
{
	if ( dZones.IsEmpty () )
		return;
	// a dictionary of hashes may spell words in its own way for queries; markers are those of the index
	CVexRefcountedPtr<CVexDict> pDict = tSetup.m_pDict;
	CVexDict * pIndexDict = tSetup.m_pIndex->GetDictionary ();
	if ( pIndexDict && !pIndexDict->GetSettings ().m_bKeywordsDict )
		pDict = GetStatelessDict ( pIndexDict );

	// A zone "h1" is marked by the code followed by "h1" where it starts, and by the code followed
	// by "/h1" where it ends.
	const auto fnCreate = [&] ( const char * sFormat, const CVexString & sZone )
	{
		XQKeyword_t tMarker;
		tMarker.m_sWord.SetSprintf ( sFormat, MAGIC_CODE_ZONE, sZone.scstr () );
		return new ExtTerm_c ( CreateQueryWord ( tMarker, tSetup, pDict.Ptr () ), tSetup );
	};
	// Find addresses zones by their index, so m_dZones must keep the order of dZones.
	for ( const CVexString & sZone : dZones )
	{
		ExtNode_i * pStarts = fnCreate ( "%c%s", sZone );
		m_dZones.emplace_back ( pStarts, fnCreate ( "%c/%s", sZone ) );
	}
}

void ZoneSpans_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( Zone_t & tZone : m_dZones )
	{
		tZone.m_tStarts.Reset ( tSetup );
		tZone.m_tEnds.Reset ( tSetup );
		// The readers begin anew, so documents have to be examined again; old entries would break
		// the ascending order that Find searches.
		tZone.m_uExamined = 0;
		tZone.m_dDocs.clear ();
	}
}

void ZoneSpans_c::Forget ( uint64_t uDocid )
{
	for ( Zone_t & tZone : m_dZones )
	{
		// Documents are kept in ascending order, so those to drop are a prefix that includes
		// uDocid itself.
		const auto tKept = std::find_if ( tZone.m_dDocs.begin (), tZone.m_dDocs.end (),
			[uDocid] ( const Doc_t & tDoc ) { return tDoc.m_uDocid > uDocid; } );
		tZone.m_dDocs.erase ( tZone.m_dDocs.begin (), tKept );
	}
}

/// Those of one field. Starts inside an open span are ignored, and so are ends outside of any. The last end before the
/// next span's start closes a span.
void ZoneSpans_c::PairMarkers (
	VecTraits_T<const uint32_t> dStarts, VecTraits_T<const uint32_t> dEnds, vex::Vector_T<Span_t> & dSpans )
{
	const auto fnAdd = [&dSpans] ( uint32_t uStart, uint32_t uEnd )
	{
		// A start and an end at the same position make no span.
		if ( uStart < uEnd )
			dSpans.Add ( { uStart, uEnd } );
	};
	if ( dStarts.IsEmpty () )
		return;
	// Ends before the first start belong to no span. If no end is left, nothing can be closed.
	int64_t iEnd = std::lower_bound ( dEnds.begin (), dEnds.end (), dStarts[0] ) - dEnds.begin ();
	if ( iEnd == dEnds.GetLength () )
		return;
	// With starts 2, 5, 20 and ends 8, 12, 25, start 5 is ignored because it comes before 8. Start
	// 20 closes the first span at 12, the last end up to there, and the result is 2 to 12 and 20
	// to 25.
	uint32_t uStart = dStarts[0];
	for ( uint32_t uNext : dStarts )
	{
		// The second condition passes over the first start itself, should an end stand at the same
		// position.
		if ( uNext < dEnds[iEnd] || uNext == uStart )
			continue;
		while ( iEnd + 1 < dEnds.GetLength () && dEnds[iEnd + 1] <= uNext )
			iEnd++;
		fnAdd ( uStart, dEnds[iEnd] );
		// The ends up to uNext are used up, so without a further one the span that begins there
		// stays unclosed and is not added.
		if ( ++iEnd == dEnds.GetLength () )
			return;
		uStart = uNext;
	}
	fnAdd ( uStart, dEnds.Last () );
}

// Needs ascending hits. The result is a view into dHits and is valid no longer than they are.
static VecTraits_T<const uint32_t> OfField ( VecTraits_T<const uint32_t> dHits, int iField )
{
	const uint32_t * pFirst = std::lower_bound ( dHits.begin (), dHits.end (), HitPos::Create ( iField, 0 ) );
	const uint32_t * pEnd = std::upper_bound ( pFirst, dHits.end (), HitPos::Create ( iField, HitPos::MAX_POS ) );
	return { pFirst, pEnd - pFirst };
}

// Also keeps the spans of documents on the way to uDocid. One that has both markers but no pair is
// kept without spans, and Find then answers OUTSIDE instead of NO_SPANS.
void ZoneSpans_c::Zone_t::Read ( uint64_t uDocid )
{
	const auto fnReadHits = [] ( OperandReader_c & tMarkers )
	{
		vex::Vector_T<uint32_t> dHits;
		for ( const ExtHit_t * pHit = tMarkers.GetHit (); pHit; tMarkers.NextHit (), pHit = tMarkers.GetHit () )
			dHits.Add ( HitWithField ( *pHit ) );
		return dHits;
	};
	while ( const ExtDoc_t * pStart = m_tStarts.GetDoc () )
	{
		if ( pStart->m_uDocid > uDocid )
			break;
		const ExtDoc_t * pEnd = m_tEnds.SkipTo ( pStart->m_uDocid );
		// No more end markers, so no later start can be closed either.
		if ( !pEnd )
			break;
		if ( pEnd->m_uDocid == pStart->m_uDocid )
		{
			Doc_t & tDoc = m_dDocs.emplace_back ();
			tDoc.m_uDocid = pStart->m_uDocid;
			const vex::Vector_T<uint32_t> dStarts = fnReadHits ( m_tStarts );
			const vex::Vector_T<uint32_t> dEnds = fnReadHits ( m_tEnds );
			// Each round handles the starts of one field and jumps past them: with three in field
			// 0 and one in field 1, i goes from 0 to 3 to 4.
			for ( int64_t i = 0; i < dStarts.GetLength (); )
			{
				const VecTraits_T<const uint32_t> dFieldStarts = OfField ( dStarts, HitPos::GetField ( dStarts[i] ) );
				PairMarkers ( dFieldStarts, OfField ( dEnds, HitPos::GetField ( dStarts[i] ) ), tDoc.m_dSpans );
				i += std::max<int64_t> ( dFieldStarts.GetLength (), 1 ); // 0 in a damaged index
			}
		}
		m_tStarts.NextDoc ();
	}
	// Set even if nothing was found, so that Find does not read again for the same document.
	m_uExamined = uDocid;
}

ZoneChecker_i::Answer_e ZoneSpans_c::Find ( int iZone, const ExtHit_t & tHit, int * pSpan )
{
	Zone_t & tZone = m_dZones[size_t ( iZone )];
	if ( tZone.m_uExamined < tHit.m_uDocid )
		tZone.Read ( tHit.m_uDocid );
	const auto tDoc = std::lower_bound ( tZone.m_dDocs.begin (), tZone.m_dDocs.end (), tHit.m_uDocid,
		[] ( const Doc_t & tOther, uint64_t uDocid ) { return tOther.m_uDocid < uDocid; } );
	if ( tDoc == tZone.m_dDocs.end () || tDoc->m_uDocid != tHit.m_uDocid )
		return ZoneChecker_i::NO_SPANS;

	const uint32_t uPos = HitWithField ( tHit );
	// The candidate is the last span that starts at or before the hit. With spans 2 to 12 and 20
	// to 25, position 12 is inside span 0 and 15 is outside. The index written to pSpan counts
	// through all fields of the document.
	const Span_t * pNext = std::upper_bound ( tDoc->m_dSpans.begin (), tDoc->m_dSpans.end (), uPos,
		[] ( uint32_t uValue, const Span_t & tSpan ) { return uValue < tSpan.m_uStart; } );
	if ( pNext == tDoc->m_dSpans.begin () || pNext[-1].m_uEnd < uPos )
		return ZoneChecker_i::OUTSIDE;
	if ( pSpan )
		*pSpan = int ( pNext - 1 - tDoc->m_dSpans.begin () );
	return ZoneChecker_i::INSIDE;
}
