// The memory of updated multi-value lists, one for the process. Rows refer to a list by its place, so nothing ever
// moves: pages of 4096 bytes serve chunks of one size each, from 16 bytes to a whole page, and a longer list has pages
// of its own. Every list belongs to a tag, the number of its index.
//
// Only new updates have a limit. What was accepted finds room whenever it comes back, from the log or from files.

#pragma once

#include "base/locks.h"
#include "base/owned_string.h"
#include "base/vector.h"
#include "index/match.h"

#include <atomic>
#include <map>

/// What a row has of a list in the arena, by the index that TaggedAlloc() gave; 0 for an empty one, whose index is -1.
constexpr uint32_t vexArenaOffset ( int iIndex )
{
	return iIndex < 0 ? 0 : uint32_t ( iIndex + 2 ) | MVA_ARENA_FLAG;
}
/// Words before the values of an updated list: the document id and the count of the words that follow.
constexpr int UPDATED_LIST_HEADER = 3;
/// A new one has no more words than fit into a page.
constexpr int MAX_UPDATED_LIST = 1019;

class CVexArena
{
public:
	CVexArena ();
	~CVexArena ();

	/// Sets the limit of new updates, rounded up to pages. Returns the first word of the data, or null with GetError().
	uint32_t * Init ( int iMaxBytes );
	const CVexString & GetError () const { return m_sError; }
	bool HasLimit () const { return m_iMaxPages >= 0; }

	/// A list of the document whose row that is, with room for so many words behind its header. -1 when a new one finds
	/// no room; what was accepted ends the process, as any memory that can't be had.
	int AddList ( int iTag, const uint32_t * pRow, int64_t iWords, bool bAccepted );
	// A list is known by the index of its first word. -1 when there is no room, and for a new one before Init().
	int TaggedAlloc ( int iTag, int64_t iBytes, bool bAccepted = false );
	void TaggedFreeIndex ( int iTag, int iIndex );
	void TaggedFreeTag ( int iTag );
	bool HasLists ( int iTag );
	/// The words of a document's list, whose count lies at a place that may be wrong. False when none of its lists
	/// does.
	bool GetList ( uint32_t uPlace, uint64_t uDocid, VecTraits_T<const uint32_t> & dList ) const;
	/// Calls the function for every list of the tag, in no useful order. It must not call the arena.
	template <typename FN> void ExamineTag ( int iTag, FN fnTest );

private:
	friend class ArenaReader_c;

	static constexpr int PAGE_SIZE = 4096;
	static constexpr int PAGE_BITS = 12;
	static constexpr int MIN_BITS = 4; ///< chunks of 16 bytes
	static constexpr int PAGE_BITMAP = PAGE_SIZE >> MIN_BITS;
	static constexpr int MAX_TAGS = 1024; ///< for new updates
	static constexpr int LOG_ENTRIES = 29;
	static constexpr int CHUNK_HEADER = 8; ///< bytes: log block and tag of the list

	struct PageDesc_t
	{
		int m_iSizeBits = 0; ///< 0 for a free page, and behind the first one of a longer chunk
		int m_iPages;		 ///< of its chunk
		int m_iPrev;
		int m_iNext;
		int m_iUsed;
		uint32_t m_dBitmap[PAGE_BITMAP / 32];
	};
	struct TagDesc_t
	{
		int m_iTag;
		int m_iAllocs;
		int m_iLogHead;
	};
	/// Which lists a tag has; a chain with the newest block first. It goes both ways, as any block may be the next that
	/// all lists have left.
	struct TagLog_t
	{
		int m_iUsed;
		int m_iNewer; ///< -1 at the ends
		int m_iOlder;
		int m_dEntries[LOG_ENTRIES];
	};

	CVexMutex m_tLock;
	uint32_t * m_pBase = nullptr;
	int64_t m_iReserved = 0;			///< bytes of addresses; only the pages below have memory
	vex::Vector_T<PageDesc_t> m_dPages; ///< all that were ever needed
	std::map<int, int> m_hFreePages;	///< runs without a gap: the first page and their number
	int m_dPartlyUsed[PAGE_BITS + 1];	///< the first page of each size that has both used and free chunks
	int m_iUsedPages = 0;
	std::atomic<int> m_iMaxPages{ -1 }; ///< for new updates
	vex::Vector_T<TagDesc_t> m_dTags;	///< ascending
	CVexString m_sError;

	// Readers take no lock. They come in turns, so that the room of a freed list can wait for those who may know it.
	std::atomic<int64_t> m_iTurn{ 0 };	///< twice the readers that came in this turn; the last bit tells turns apart
	std::atomic<int64_t> m_dLeft[2]{};	///< readers of this turn and the one before that are gone
	int64_t m_iEarlierReaders = 0;		///< that came in the turn before
	vex::Vector_T<int> m_dFreed;		///< lists freed in this turn
	vex::Vector_T<int> m_dFreedEarlier; ///< only readers of the turn before may know them

	[[nodiscard]] bool Reserve ( int64_t iMinBytes );
	/// The first one of so many, -1 when there is no room.
	int TakePages ( int iPages, bool bAccepted );
	void GiveBack ( int iPage, int iPages );
	int RawAlloc ( int64_t iBytes, bool bAccepted );
	void RawFree ( int iIndex );
	/// The freed lists that nobody reads any more.
	void FreeUnread ();
	void Unlink ( int iPage );
	void PushFront ( int iPage );
	TagLog_t & GetLog ( int iIndex ) { return *reinterpret_cast<TagLog_t *> ( m_pBase + iIndex ); }
	TagDesc_t * FindTag ( int iTag );
	TagDesc_t * AddTag ( int iTag, bool bAccepted );
	/// A new newest block; false when there is no room.
	bool AddLog ( TagDesc_t & tTag, bool bAccepted );
	void RemoveLog ( TagDesc_t & tTag, int iLog );
	void RemoveTag ( TagDesc_t * pTag );
};

extern CVexArena g_tUpdateArena;

/// While it lives, single lists that are freed keep their values: for whoever reads rows while others update them.
class ArenaReader_c
{
public:
	explicit ArenaReader_c ( CVexArena & tArena = g_tUpdateArena )
		: m_tLeft ( tArena.m_dLeft[tArena.m_iTurn.fetch_add ( 2, std::memory_order_acquire ) & 1] )
	{
	}
	~ArenaReader_c () { m_tLeft.fetch_add ( 1, std::memory_order_release ); }
	ArenaReader_c ( const ArenaReader_c & ) = delete;
	ArenaReader_c & operator= ( const ArenaReader_c & ) = delete;

private:
	std::atomic<int64_t> & m_tLeft;
};

/// How much memory new lists may take in the process; until then updates of lists are refused. Returns an error text,
/// or null.
const char * vexArenaInit ( int iMaxBytes );

template <typename FN> void CVexArena::ExamineTag ( int iTag, FN fnTest )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	if ( const TagDesc_t * pTag = FindTag ( iTag ) )
		for ( int iLog = pTag->m_iLogHead; iLog >= 0; iLog = GetLog ( iLog ).m_iOlder )
			for ( int i = 0; i < GetLog ( iLog ).m_iUsed; i++ )
				fnTest ( GetLog ( iLog ).m_dEntries[i] );
}
