// Values of attributes that are updated while files are being written from older ones. The new files get them.

#pragma once

#include "base/locks.h"
#include "base/open_hash.h"
#include "base/text_index.h"
#include "index/attr_update.h"

#include <memory>
#include <vector>

class CVexIndex;
class UpdateCheck_c;

/// The last value of each document and attribute.
class UpdatedValues_c
{
public:
	/// One document of an update that was checked, without the values that found no place.
	void Add ( const UpdateCheck_c & tCheck, int iDoc );
	/// A chunk that lacks an attribute by now gets the others.
	[[nodiscard]] bool Repeat ( CVexIndex & tChunk, CVexString & sError ) const;

private:
	/// One after the other, in the order of their updates: the number of the name, the type, and the words of the
	/// value.
	using Values_t = CVexFixedVector<uint32_t>;
	struct Docs_t : public CVexHash<Values_t>
	{
		Docs_t () : CVexHash ( 0 ) {}
	};
	CVexTextIndex m_tNames;
	std::vector<Docs_t> m_dDocs = std::vector<Docs_t> ( 256 ); ///< many small ones: updates wait while one grows

	struct Value_t;
	static Value_t ReadNext ( const uint32_t *& pValue );
	static void SetLast ( const Value_t & tNew, Values_t & dValues );
	[[nodiscard]] bool Repeat ( const Docs_t & hDocs, CVexIndex & tChunk, CVexString & sError ) const;
};

class UpdateNotes_c
{
public:
	/// Updates find it at that place as long as it lives. They hold the lock.
	UpdateNotes_c ( UpdateNotes_c *& pPlace, CVexMutex & tUpdateLock );
	~UpdateNotes_c ();
	UpdateNotes_c ( const UpdateNotes_c & ) = delete;
	UpdateNotes_c & operator= ( const UpdateNotes_c & ) = delete;

	/// Under the lock. Only documents that got their values count: others may be alive again in the files.
	UpdatedValues_c m_tValues;
	/// Gives the chunks all that has come so far, while updates go on. Few are left for the end, when they have to
	/// wait.
	[[nodiscard]] bool RepeatMost ( VecTraits_T<const std::shared_ptr<CVexIndex>> dChunks, CVexString & sError );
	/// The last ones, under the lock, when the files show the chunk already.
	void RepeatRest ( CVexIndex & tChunk ) const;

private:
	UpdateNotes_c *& m_pPlace;
	CVexMutex & m_tLock;
};
