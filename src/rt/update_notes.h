// Updates of attributes that come while files are being written from older values, to be repeated in the new files.

#pragma once

#include "base/locks.h"
#include "index/attr_update.h"
#include "index/index.h"

#include <memory>

class UpdateNotes_c
{
public:
	/// Updates find it at that place as long as it lives. They hold the lock.
	UpdateNotes_c ( UpdateNotes_c *& pPlace, CVexMutex & tUpdateLock ) : m_pPlace ( pPlace ), m_tLock ( tUpdateLock )
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tLock );
		m_pPlace = this;
	}
	~UpdateNotes_c ()
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tLock );
		m_pPlace = nullptr;
	}
	UpdateNotes_c ( const UpdateNotes_c & ) = delete;
	UpdateNotes_c & operator= ( const UpdateNotes_c & ) = delete;

	// Under the lock
	/// For each of its documents that matters, or once.
	void Add ( const std::shared_ptr<const CVexAttrUpdate> & pUpdate )
	{
		if ( m_dUpdates.IsEmpty () || m_dUpdates.Last () != pUpdate )
			m_dUpdates.Add ( pUpdate );
	}
	int64_t GetLength () const { return m_dUpdates.GetLength (); }
	/// Those from that number on. The files have the values when it returns.
	[[nodiscard]] bool Repeat ( int64_t iFirst, CVexIndex & tChunk, CVexString & sError ) const
	{
		for ( int64_t i = iFirst; i < m_dUpdates.GetLength (); i++ )
		{
			CVexString sWarning; // a JSON value may have no place in a version of a document that is dead
			if ( tChunk.UpdateAttributes ( *m_dUpdates[i], -1, sError, sWarning ) < 0 && sWarning.IsEmpty () )
				return false;
		}
		return iFirst == m_dUpdates.GetLength () || tChunk.SaveAttributes ( sError );
	}

private:
	UpdateNotes_c *& m_pPlace;
	CVexMutex & m_tLock;
	vex::Vector_T<std::shared_ptr<const CVexAttrUpdate>> m_dUpdates; ///< not strict, and for any schema
};
