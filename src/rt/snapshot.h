// What a search sees of a live index. It stays as it was taken, whatever is changed meanwhile.

#pragma once

#include "base/locks.h"
#include "rt/segment.h"

#include <array>
#include <memory>

class CVexIndex;

struct ReadLock_t
{
	CVexRwlock & m_tLock;
	explicit ReadLock_t ( CVexRwlock & tLock ) : m_tLock ( tLock ) { m_tLock.ReadLock (); }
	~ReadLock_t () { m_tLock.Unlock (); }
	ReadLock_t ( const ReadLock_t & ) = delete;
	ReadLock_t & operator= ( const ReadLock_t & ) = delete;
};
struct WriteLock_t
{
	CVexRwlock & m_tLock;
	explicit WriteLock_t ( CVexRwlock & tLock ) : m_tLock ( tLock ) { m_tLock.WriteLock (); }
	~WriteLock_t () { m_tLock.Unlock (); }
	WriteLock_t ( const WriteLock_t & ) = delete;
	WriteLock_t & operator= ( const WriteLock_t & ) = delete;
};

/// A segment with the kill-list and the rows that belong to the snapshot. Use these, not those of the segment.
struct RtSegmentView_t
{
	SegmentPtr_t m_pSegment;
	KlistPtr_t m_pKilledIds;
	CVexRefcountedPtr<const RtRows_t> m_pRows;
	int m_iLiveRows = 0;

	RtSegmentView_t () = default;
	/// Under the index's list lock.
	explicit RtSegmentView_t ( const SegmentPtr_t & pSegment )
		: m_pSegment ( pSegment ), m_pKilledIds ( pSegment->m_pKilledIds ),
		  m_pRows ( CVexRefcountedPtr<const RtRows_t>::Share ( pSegment->m_pRows.Ptr () ) ),
		  m_iLiveRows ( pSegment->m_iLiveRowCount )
	{
	}
	const uint32_t * FindAliveRow ( uint64_t uID ) const
	{
		return m_pKilledIds->Contains ( uID ) ? nullptr : m_pRows->FindRow ( uID );
	}
	int64_t GetUsedRam () const { return m_pSegment->GetUsedRam ( *m_pRows ); }
};

/// The ids that are dead in all disk chunks. Few new ones lie apart, so that a commit need not copy a long list.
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

/// What searches see of an index. It is replaced with each change, so that a search counts only one reference.
struct RtMemory_t : public IVexRefcountedMT
{
	vex::Vector_T<RtSegmentView_t> m_dSegments;
	const ChunkList_t m_dChunks;
	const CVexKilllist m_tChunkKills; ///< applies to all disk chunks, and to no segment
	const int64_t m_iTotalDocs;
	const vex::Vector_T<int64_t> m_dFieldLens; ///< of these documents; empty without index_field_lengths

	/// Under the index's list lock.
	RtMemory_t ( const vex::Vector_T<SegmentPtr_t> & dSegments, const ChunkList_t & dChunks,
		const CVexKilllist & tChunkKills, int64_t iTotalDocs, const vex::Vector_T<int64_t> & dFieldLens )
		: m_dChunks ( dChunks ), m_tChunkKills ( tChunkKills ), m_iTotalDocs ( iTotalDocs ), m_dFieldLens ( dFieldLens )
	{
		m_dSegments.Reserve ( dSegments.GetLength () );
		for ( const SegmentPtr_t & pSegment : dSegments )
			m_dSegments.Add ( RtSegmentView_t ( pSegment ) );
	}
};
using RtMemoryPtr_t = CVexRefcountedPtr<const RtMemory_t>;

/// Take one with RtIndex_t::GetReaderChunks(). Until it goes, schema and settings stay as they are: don't keep it long,
/// and let it go on the thread that took it.
struct VexChunkGuard_t
{
	VecTraits_T<const RtSegmentView_t> m_dRamSegs;
	VecTraits_T<const ChunkPtr_t> m_dDiskChunks; ///< the oldest first

	VexChunkGuard_t ( CVexRwlock & tQueryLock, CVexRwlock & tListLock, const RtMemoryPtr_t & pMemory )
		: m_tLock ( tQueryLock )
	{
		ReadLock_t tList ( tListLock );
		m_pMemory = pMemory;
		m_dRamSegs = m_pMemory->m_dSegments;
		m_dDiskChunks = m_pMemory->m_dChunks;
	}
	const CVexKilllist & GetChunkKills () const { return m_pMemory->m_tChunkKills; }
	int64_t GetTotalDocs () const { return m_pMemory->m_iTotalDocs; }
	/// Can be null.
	const int64_t * GetFieldLens () const
	{
		return m_pMemory->m_dFieldLens.IsEmpty () ? nullptr : m_pMemory->m_dFieldLens.Begin ();
	}

private:
	RtMemoryPtr_t m_pMemory; ///< outlives the lock, as it may be the last to free segments and chunks
	ReadLock_t m_tLock;
};
