// Values of attributes that are updated while files are being written from older ones. The new files get them.

#pragma once

#include "base/locks.h"
#include "index/attr_update.h"
#include "index/index.h"

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

/// The last value of each document and attribute.
class UpdatedValues_c
{
public:
	/// One document of an update.
	void Add ( const CVexAttrUpdate & tUpdate, int iDoc )
	{
		const uint32_t * pValue = tUpdate.m_dPool.Begin () + tUpdate.m_dRowOffset[iDoc];
		for ( int64_t i = 0; i < tUpdate.m_dAttributes.GetLength (); i++ )
		{
			const EVexAttr eType = tUpdate.m_dTypes[i];
			const uint32_t * pEnd = pValue + vexGetUpdateWidth ( eType, pValue );
			Value_t & tValue = m_hAttrs[tUpdate.m_dAttributes[i].cstr ()][tUpdate.m_dDocids[iDoc]];
			tValue.m_eType = eType;
			tValue.m_dWords.assign ( pValue, pEnd );
			pValue = pEnd;
		}
	}
	/// A chunk that lacks an attribute by now gets the others.
	[[nodiscard]] bool Repeat ( CVexIndex & tChunk, CVexString & sError ) const
	{
		for ( const auto & [sAttr, hValues] : m_hAttrs )
		{
			std::map<EVexAttr, CVexAttrUpdate> hUpdates;
			for ( const auto & [uDocid, tValue] : hValues )
			{
				CVexAttrUpdate & tUpdate = hUpdates[tValue.m_eType];
				tUpdate.m_dDocids.Add ( uDocid );
				tUpdate.m_dRows.Add ( nullptr );
				tUpdate.m_dRowOffset.Add ( int ( tUpdate.m_dPool.GetLength () ) );
				tUpdate.m_dPool.Append ( { tValue.m_dWords.data (), int64_t ( tValue.m_dWords.size () ) } );
			}
			for ( auto & [eType, tUpdate] : hUpdates )
			{
				tUpdate.m_dAttributes.Add ( sAttr.c_str () );
				tUpdate.m_dTypes.Add ( eType );
				tUpdate.m_bIgnoreNonexistent = true;
				CVexString sWarning; // a JSON value may have no place in a version of a document that is dead
				if ( tChunk.UpdateAttributes ( tUpdate, -1, sError, sWarning ) < 0 && sWarning.IsEmpty () )
					return false;
			}
		}
		return true;
	}

private:
	struct Value_t
	{
		EVexAttr m_eType = VEX_ATTR_NONE;
		std::vector<uint32_t> m_dWords;
	};
	std::map<std::string, std::unordered_map<uint64_t, Value_t>> m_hAttrs;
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
