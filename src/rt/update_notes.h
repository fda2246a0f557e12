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
	/// One document of an update. Only those that got their values count: others may be alive again in the files.
	void Add ( const std::shared_ptr<const CVexAttrUpdate> & pUpdate, int iDoc )
	{
		if ( m_dNotes.IsEmpty () || m_dNotes.Last ().m_pUpdate != pUpdate )
			m_dNotes.Add ().m_pUpdate = pUpdate;
		m_dNotes.Last ().m_dDocs.Add ( iDoc );
	}
	int64_t GetLength () const { return m_dNotes.GetLength (); }
	/// Those from that number on. The files have the values when it returns.
	[[nodiscard]] bool Repeat ( int64_t iFirst, CVexIndex & tChunk, CVexString & sError ) const
	{
		for ( int64_t i = iFirst; i < m_dNotes.GetLength (); i++ )
			for ( int iDoc : m_dNotes[i].m_dDocs )
			{
				CVexString sWarning; // a JSON value may have no place in a version of a document that is dead
				if ( tChunk.UpdateAttributes ( *m_dNotes[i].m_pUpdate, iDoc, sError, sWarning ) < 0 &&
					 sWarning.IsEmpty () )
					return false;
			}
		return iFirst == m_dNotes.GetLength () || tChunk.SaveAttributes ( sError );
	}

private:
	struct Note_t
	{
		std::shared_ptr<const CVexAttrUpdate> m_pUpdate; ///< not strict, and for any schema
		vex::Vector_T<int> m_dDocs;						 ///< numbers of its documents
	};

	UpdateNotes_c *& m_pPlace;
	CVexMutex & m_tLock;
	vex::Vector_T<Note_t> m_dNotes;
};
