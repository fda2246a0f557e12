/*
 * Joins sorted lists of ids, keeps the kill-list of the disk chunks, and looks up segments and
 * documents in the contents of a live index. New kills go to a short list, which is merged into
 * the long one when it grows past MAX_RECENT.
 */
#include "rt/snapshot.h"

#include "plainindex/plain_index.h"

#include <algorithm>

vex::Vector_T<uint64_t> vexJoinIds ( VecTraits_T<const uint64_t> dA, VecTraits_T<const uint64_t> dB )
{
	vex::Vector_T<uint64_t> dAll;
	// Room for the most that a union can have, then cut to what was written.
	dAll.Resize ( dA.GetLength () + dB.GetLength () );
	dAll.Resize ( std::set_union ( dA.begin (), dA.end (), dB.begin (), dB.end (), dAll.begin () ) - dAll.begin () );
	return dAll;
}

vex::Vector_T<uint64_t> CVexKilllist::GetAll () const
{
	return vexJoinIds ( m_pSorted->m_dIds, m_pRecent->m_dIds );
}

void CVexKilllist::Add ( VecTraits_T<const uint64_t> dIds )
{
	vex::Vector_T<uint64_t> dNew;
	for ( uint64_t uID : dIds )
		if ( !Contains ( uID ) )
			dNew.Add ( uID );
	// The loop only drops ids that were killed before; one that dIds names twice is still here
	// twice.
	dNew.Uniq ();
	m_pRecent = new KlistRefcounted_t ( *m_pRecent, dNew );
	if ( m_pRecent->m_dIds.GetLength () <= MAX_RECENT )
		return;
	m_pSorted = new KlistRefcounted_t ( *m_pSorted, m_pRecent->m_dIds );
	m_pRecent = new KlistRefcounted_t;
}

void CVexKilllist::Reset ( VecTraits_T<const uint64_t> dIds )
{
	vex::Vector_T<uint64_t> dSorted;
	dSorted.Append ( dIds );
	dSorted.Uniq ();
	m_pSorted = new KlistRefcounted_t ( dSorted );
	m_pRecent = new KlistRefcounted_t;
}

const SegmentPtr_t * RtContents_t::FindVersion ( const RtSegment_t & tSegment ) const
{
	const auto fnSame = [&] ( const SegmentPtr_t & pVersion )
	{ return pVersion->m_pStreams.Ptr () == tSegment.m_pStreams.Ptr (); };
	const SegmentPtr_t * pFound = std::find_if ( m_dSegments.begin (), m_dSegments.end (), fnSame );
	return pFound == m_dSegments.end () ? nullptr : pFound;
}

const uint32_t * RtContents_t::FindInChunks ( uint64_t uID, int64_t & iChunk ) const
{
	if ( m_tChunkKills.Contains ( uID ) )
		return nullptr;
	// From the newest chunk on: the first that has the id decides, even if its row is hidden.
	for ( iChunk = m_dChunks.GetLength (); iChunk--; )
	{
		const CVexIndex_VLN & tChunk = static_cast<const CVexIndex_VLN &> ( *m_dChunks[iChunk] );
		const bool bListed = iChunk < m_dHidden.GetLength ();
		if ( const uint32_t * pRow = tChunk.FindDocinfo ( uID ) )
			return bListed && m_dHidden[iChunk]->Contains ( uID ) ? nullptr : pRow;
		// The m_dHidden of older chunks has what this one hides. With 3 chunks and 2 lists, only
		// the kill-list of chunk 2 is searched.
		if ( bListed )
			continue;
		const uint64_t * pKilled = tChunk.GetKillList ();
		if ( std::binary_search ( pKilled, pKilled + tChunk.GetKillListSize (), uID ) )
			return nullptr;
	}
	return nullptr;
}
