// What a live index holds at one moment.

#pragma once

#include "base/locks.h"
#include "rt/live_setup.h"
#include "rt/segment.h"

#include <array>
#include <memory>

struct VEX_LOCKS ( scoped_lockable ) ReadLock_t
{
	CVexRwlock & m_tLock;
	explicit ReadLock_t ( CVexRwlock & tLock ) VEX_LOCKS ( acquire_shared_capability ( tLock ) ) : m_tLock ( tLock )
	{
		m_tLock.ReadLock ();
	}
	~ReadLock_t () VEX_LOCKS ( release_generic_capability () ) { m_tLock.Unlock (); }
	ReadLock_t ( const ReadLock_t & ) = delete;
	ReadLock_t & operator= ( const ReadLock_t & ) = delete;
};
struct VEX_LOCKS ( scoped_lockable ) WriteLock_t
{
	CVexRwlock & m_tLock;
	explicit WriteLock_t ( CVexRwlock & tLock ) VEX_LOCKS ( acquire_capability ( tLock ) ) : m_tLock ( tLock )
	{
		m_tLock.WriteLock ();
	}
	~WriteLock_t () VEX_LOCKS ( release_capability () ) { m_tLock.Unlock (); }
	WriteLock_t ( const WriteLock_t & ) = delete;
	WriteLock_t & operator= ( const WriteLock_t & ) = delete;
};

/// All of two lists; each is ascending and unique, and so is the result.
vex::Vector_T<uint64_t> vexJoinIds ( VecTraits_T<const uint64_t> dA, VecTraits_T<const uint64_t> dB );

/// The ids that are dead in all disk chunks, as edits add them; searches ask for them by KilledIds_c and KilledDocs_c.
/// Few new ones lie apart, so that a commit need not copy a long list: each id is in one of the two.
class CVexKilllist
{
public:
	CVexKilllist () { Reset ( {} ); }

	bool Contains ( uint64_t uID ) const { return m_pRecent->Contains ( uID ) || m_pSorted->Contains ( uID ); }
	/// Ascending and unique.
	vex::Vector_T<uint64_t> GetAll () const;
	/// The same in two parts, without copies.
	std::array<const KlistRefcounted_t *, 2> GetLists () const { return { m_pSorted.Ptr (), m_pRecent.Ptr () }; }
	bool IsEmpty () const { return m_pRecent->m_dIds.IsEmpty () && m_pSorted->m_dIds.IsEmpty (); }

	void Add ( VecTraits_T<const uint64_t> dIds );
	void Reset ( VecTraits_T<const uint64_t> dIds );

private:
	static constexpr int MAX_RECENT = 511;

	// both are replaced, never changed: copies of this object share them
	KlistPtr_t m_pSorted;
	KlistPtr_t m_pRecent;
};

/// Disk chunks, the oldest first. One that was replaced lives until the last search lets it go: its files are open, and
/// may have other names by then, or none.
using ChunkPtr_t = std::shared_ptr<CVexIndex>;
using ChunkList_t = vex::Vector_T<ChunkPtr_t>;
/// For each chunk, those of its own documents that later ones hide.
using HiddenDocs_t = vex::Vector_T<KlistPtr_t>;

/// All that a live index holds. It never changes once others can see it: RtIndex_t::ContentsChange_c puts another in
/// its place, and searches keep the one that they began with.
///
/// Whatever the kill-lists of the caller have is not found. Else a document of a segment is, unless the segment's
/// m_pKilledIds have it; and one of a chunk, unless m_tChunkKills have it, or the m_dHidden of its chunk, or the
/// kill-list of a later chunk that m_dHidden doesn't cover yet.
struct RtContents_t : public IVexRefcountedMT
{
	std::shared_ptr<const LiveSetup_c> m_pSetup; ///< of all that follows
	vex::Vector_T<SegmentPtr_t> m_dSegments;
	ChunkList_t m_dChunks;
	/// Of the first chunks, and only what these hide in each other. RtIndex_t::ListHidden() adds new ones a little
	/// later: until then searches read their kill-lists.
	HiddenDocs_t m_dHidden;
	CVexKilllist m_tChunkKills; ///< applies to all disk chunks, and to no segment
	CVexSourceStats m_tTotals;
	vex::Vector_T<int64_t> m_dFieldLens; ///< the words of each field in all documents; none without index_field_lengths

	/// The segment with the same documents, as it is here; null when there is none.
	const SegmentPtr_t * FindVersion ( const RtSegment_t & tSegment ) const;
	/// The row of a document that is alive in a disk chunk, and the number of this chunk; null when there is none.
	const uint32_t * FindInChunks ( uint64_t uID, int64_t & iChunk ) const;
	const int64_t * GetFieldLens () const { return m_dFieldLens.IsEmpty () ? nullptr : m_dFieldLens.Begin (); }
};
using RtContentsPtr_t = CVexRefcountedPtr<const RtContents_t>;

/// What a search reads; RtIndex_t::GetReaderChunks() gives one. It holds up nobody.
struct VexChunkGuard_t
{
	const RtContentsPtr_t m_pContents;
	const VecTraits_T<const SegmentPtr_t> m_dRamSegs;
	const VecTraits_T<const ChunkPtr_t> m_dDiskChunks; ///< the oldest first

	explicit VexChunkGuard_t ( const RtContentsPtr_t & pContents )
		: m_pContents ( pContents ), m_dRamSegs ( pContents->m_dSegments ), m_dDiskChunks ( pContents->m_dChunks )
	{
	}
	const LiveSetup_c & GetSetup () const { return *m_pContents->m_pSetup; }
	const CVexKilllist & GetChunkKills () const { return m_pContents->m_tChunkKills; }
	int64_t GetTotalDocs () const { return m_pContents->m_tTotals.m_iTotalDocuments; }
	const int64_t * GetFieldLens () const { return m_pContents->GetFieldLens (); }
};
