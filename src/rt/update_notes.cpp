#include "rt/update_notes.h"

#include "base/log.h"
#include "index/index.h"
#include "plainindex/updated_attr.h"

#include <algorithm>
#include <map>
#include <utility>

struct UpdatedValues_c::Value_t
{
	uint32_t m_uName;
	EVexAttr m_eType;
	VecTraits_T<const uint32_t> m_dWords;
};

void UpdatedValues_c::Add ( const UpdateCheck_c & tCheck, int iDoc )
{
	const CVexAttrUpdate & tUpdate = tCheck.m_tUpd;
	const uint64_t uDocid = tUpdate.m_dDocids[iDoc];
	Values_t & dValues = m_dDocs[uDocid * 0x9E3779B97F4A7C15u >> 56].Acquire ( int64_t ( uDocid ) );
	const uint32_t * pWords = tUpdate.m_dPool.Begin () + tUpdate.m_dRowOffset[iDoc];
	for ( int i = 0; i < tUpdate.m_dAttributes.GetLength (); i++ )
	{
		const EVexAttr eType = tUpdate.m_dTypes[i];
		const VecTraits_T<const uint32_t> dWords ( pWords, vexGetUpdateWidth ( eType, pWords ) );
		pWords = dWords.end ();
		if ( tCheck.IsRefused ( iDoc, i ) )
			continue;
		const CVexString & sName = tUpdate.m_dAttributes[i];
		const int iName = m_tNames.Find ( sName.scstr () );
		SetLast ( { uint32_t ( iName < 0 ? m_tNames.Add ( sName ) : iName ), eType, dWords }, dValues );
	}
}

/// Steps to the next one.
UpdatedValues_c::Value_t UpdatedValues_c::ReadNext ( const uint32_t *& pValue )
{
	const EVexAttr eType = EVexAttr ( pValue[1] );
	const Value_t tValue{ pValue[0], eType, { pValue + 2, vexGetUpdateWidth ( eType, pValue + 2 ) } };
	pValue = tValue.m_dWords.end ();
	return tValue;
}

void UpdatedValues_c::SetLast ( const Value_t & tNew, Values_t & dValues )
{
	vex::Vector_T<uint32_t> dNew;
	const auto fnAdd = [&] ( const Value_t & tValue )
	{
		dNew.Add ( tValue.m_uName );
		dNew.Add ( tValue.m_eType );
		dNew.Append ( tValue.m_dWords );
	};
	for ( const uint32_t * pOld = dValues.begin (); pOld != dValues.end (); )
		if ( const Value_t tOld = ReadNext ( pOld ); tOld.m_uName != tNew.m_uName )
			fnAdd ( tOld );
	fnAdd ( tNew );
	dValues.Reset ( dNew.GetLength () ); // no larger than needed: there may be one for each document of the index
	std::copy ( dNew.begin (), dNew.end (), dValues.begin () );
}

bool UpdatedValues_c::Repeat ( CVexIndex & tChunk, CVexString & sError ) const
{
	return std::all_of (
		m_dDocs.begin (), m_dDocs.end (), [&] ( const Docs_t & hDocs ) { return Repeat ( hDocs, tChunk, sError ); } );
}

bool UpdatedValues_c::Repeat ( const Docs_t & hDocs, CVexIndex & tChunk, CVexString & sError ) const
{
	struct Left_t
	{
		uint64_t m_uDocid;
		const uint32_t * m_pNext;
		const uint32_t * m_pEnd;
	};
	std::vector<Left_t> dLeft;
	hDocs.ForEach (
		[&] ( int64_t iDocid, const Values_t & dValues ) {
			dLeft.push_back ( { uint64_t ( iDocid ), dValues.begin (), dValues.end () } );
		} );
	// each document gets its values in their order: a place in JSON may have several names
	while ( !dLeft.empty () )
	{
		std::map<std::pair<uint32_t, EVexAttr>, CVexAttrUpdate> hUpdates;
		for ( Left_t & tDoc : dLeft )
		{
			const Value_t tValue = ReadNext ( tDoc.m_pNext );
			CVexAttrUpdate & tUpdate = hUpdates[{ tValue.m_uName, tValue.m_eType }];
			tUpdate.m_dDocids.Add ( tDoc.m_uDocid );
			tUpdate.m_dRows.Add ( nullptr );
			tUpdate.m_dRowOffset.Add ( int ( tUpdate.m_dPool.GetLength () ) );
			tUpdate.m_dPool.Append ( tValue.m_dWords );
		}
		for ( auto & [tAttr, tUpdate] : hUpdates )
		{
			tUpdate.m_dAttributes.Add ( m_tNames[int ( tAttr.first )] );
			tUpdate.m_dTypes.Add ( tAttr.second );
			tUpdate.m_bIgnoreNonexistent = tUpdate.m_bRepeated = true;
			CVexString sWarning; // a JSON value may have no place in a version of a document that is dead
			if ( tChunk.UpdateAttributes ( tUpdate, -1, sError, sWarning ) < 0 && sWarning.IsEmpty () )
				return false;
		}
		std::erase_if ( dLeft, [] ( const Left_t & tDoc ) { return tDoc.m_pNext == tDoc.m_pEnd; } );
	}
	return true;
}

UpdateNotes_c::UpdateNotes_c ( UpdateNotes_c *& pPlace, CVexMutex & tUpdateLock )
	: m_pPlace ( pPlace ), m_tLock ( tUpdateLock )
{
	CVexScopedLock<CVexMutex> tUpdate ( m_tLock );
	m_pPlace = this;
}

UpdateNotes_c::~UpdateNotes_c ()
{
	CVexScopedLock<CVexMutex> tUpdate ( m_tLock );
	m_pPlace = nullptr;
}

bool UpdateNotes_c::RepeatMost ( VecTraits_T<const std::shared_ptr<CVexIndex>> dChunks, CVexString & sError )
{
	// The first write to each page of a new chunk takes as long as a hundred others. With these behind it, each round
	// leaves a small part of its updates to the next one.
	for ( int iRound = 0; iRound < 4; iRound++ )
	{
		UpdatedValues_c tTaken;
		{
			CVexScopedLock<CVexMutex> tUpdate ( m_tLock );
			std::swap ( tTaken, m_tValues );
		}
		for ( const std::shared_ptr<CVexIndex> & pChunk : dChunks )
			if ( !tTaken.Repeat ( *pChunk, sError ) )
				return false;
	}
	return true;
}

void UpdateNotes_c::RepeatRest ( CVexIndex & tChunk ) const
{
	CVexString sError;
	if ( !m_tValues.Repeat ( tChunk, sError ) )
		vexDie ( "%s", sError.scstr () ); // the log has them
}
