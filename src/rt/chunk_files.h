// The files of a disk chunk, updated lists included, which change together.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

class FileSwitch_c;

/// Whether an index of its own lives at the path of a chunk, as "shop.1" beside "shop". Disk chunks are never locked.
bool vexIsOtherIndex ( const CVexString & sPath );

/// The greatest number of the disk chunks that lie there, listed or not; -1 for none.
int vexFindLastChunk ( const CVexString & sIndex );

class ChunkFiles_c
{
public:
	explicit ChunkFiles_c ( const CVexString & sBase ) : m_sBase ( sBase ) {}

	const CVexString & GetBase () const { return m_sBase; }
	/// The extension has no dot.
	CVexString Path ( const char * sExt ) const;
	/// The ids that the chunk hides in older ones; ascending and unique.
	[[nodiscard]] bool WriteKills ( VecTraits_T<const uint64_t> dIds, CVexString & sError ) const;

	// Steps of a change
	void Delete ( FileSwitch_c & tSwitch ) const;
	/// After Sync(), which takes long: transactions wait while files change. What lies there goes.
	void Move ( const ChunkFiles_c & tTo, FileSwitch_c & tSwitch ) const;

	// At once
	[[nodiscard]] bool Sync ( CVexString & sError ) const;
	/// Gives the files a second name each, for as long as the first one stays. Changes replace files, so they leave
	/// those of the other name alone.
	[[nodiscard]] bool Link ( const ChunkFiles_c & tTo, CVexString & sError ) const;
	/// Deletes the files with whatever a killed process left beside them: a list of a change to their values would be
	/// carried out on the next chunk of that name.
	void Remove () const;

private:
	CVexString m_sBase;
};

/// Deletes what a killed process was making of these disk chunks, of those that they replaced, and of an attached index
/// that was to be the next one. Nothing of another index: "live.2024.tmp.vxa" is how "live.2024" is built, if that is
/// no chunk. The caller has the lock of the live index.
void vexRemoveChunkLeftovers ( const CVexString & sIndex, VecTraits_T<const int> dChunks );

/// Files that no index lists yet. Those that nobody has moved to their place go with this object.
class NewChunkFiles_c : public ChunkFiles_c
{
public:
	explicit NewChunkFiles_c ( const CVexString & sBase ) : ChunkFiles_c ( sBase ) { Remove (); }
	~NewChunkFiles_c () { Remove (); }
	NewChunkFiles_c ( const NewChunkFiles_c & ) = delete;
	NewChunkFiles_c & operator= ( const NewChunkFiles_c & ) = delete;
};
