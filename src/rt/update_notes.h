// Values of attributes that are updated while files are being written from older ones. The new files get them.

#pragma once

#include "base/locks.h"
#include "index/attr_update.h"
#include "index/index.h"
#include "plainindex/updated_attr.h"

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

/// The last value of each document and attribute.
class UpdatedValues_c
{
public:
	/// One document of an update that was checked, without the values that found no place.
	void Add ( const UpdateCheck_c & tCheck, int iDoc )
	{
		const CVexAttrUpdate & tUpdate = tCheck.m_tUpd;
		std::vector<Value_t> & dValues = m_hDocs[tUpdate.m_dDocids[iDoc]];
		const uint32_t * pValue = tUpdate.m_dPool.Begin () + tUpdate.m_dRowOffset[iDoc];
		for ( int i = 0; i < tUpdate.m_dAttributes.GetLength (); i++ )
		{
			const Attr_t tAttr ( tUpdate.m_dAttributes[i].cstr (), tUpdate.m_dTypes[i] );
			const uint32_t * pEnd = pValue + vexGetUpdateWidth ( tAttr.second, pValue );
			if ( !tCheck.IsRefused ( iDoc, i ) )
			{
				std::erase_if ( dValues, [&] ( const Value_t & tOld ) { return tOld.m_tAttr.first == tAttr.first; } );
				dValues.push_back ( { tAttr, { pValue, pEnd } } );
			}
			pValue = pEnd;
		}
	}
	/// A chunk that lacks an attribute by now gets the others.
	[[nodiscard]] bool Repeat ( CVexIndex & tChunk, CVexString & sError ) const
	{
		// each document gets its values in their order: a place in JSON may have several names
		for ( size_t uRound = 0;; uRound++ )
		{
			std::map<Attr_t, CVexAttrUpdate> hUpdates;
			for ( const auto & [uDocid, dValues] : m_hDocs )
			{
				if ( uRound >= dValues.size () )
					continue;
				const Value_t & tValue = dValues[uRound];
				CVexAttrUpdate & tUpdate = hUpdates[tValue.m_tAttr];
				tUpdate.m_dDocids.Add ( uDocid );
				tUpdate.m_dRows.Add ( nullptr );
				tUpdate.m_dRowOffset.Add ( int ( tUpdate.m_dPool.GetLength () ) );
				tUpdate.m_dPool.Append ( { tValue.m_dWords.data (), int64_t ( tValue.m_dWords.size () ) } );
			}
			if ( hUpdates.empty () )
				return true;
			for ( auto & [tAttr, tUpdate] : hUpdates )
			{
				tUpdate.m_dAttributes.Add ( tAttr.first.c_str () );
				tUpdate.m_dTypes.Add ( tAttr.second );
				tUpdate.m_bIgnoreNonexistent = true;
				CVexString sWarning; // a JSON value may have no place in a version of a document that is dead
				if ( tChunk.UpdateAttributes ( tUpdate, -1, sError, sWarning ) < 0 && sWarning.IsEmpty () )
					return false;
			}
		}
	}

private:
	using Attr_t = std::pair<std::string, EVexAttr>; ///< with the type of the value
	struct Value_t
	{
		Attr_t m_tAttr;
		std::vector<uint32_t> m_dWords;
	};
	std::unordered_map<uint64_t, std::vector<Value_t>> m_hDocs; ///< the values of each in the order of their updates
};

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

	/// Under the lock. Only documents that got their values count: others may be alive again in the files.
	UpdatedValues_c m_tValues;
	/// What there is so far. Few are left for the end, when updates have to wait.
	UpdatedValues_c Take ()
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tLock );
		return std::exchange ( m_tValues, {} );
	}

private:
	UpdateNotes_c *& m_pPlace;
	CVexMutex & m_tLock;
};
