// Fields whose texts come from queries of their own. Their rows belong to documents that were indexed before.

#include "source/sql_source.h"

static bool IsRanged ( const CVexColumnInfo & tField )
{
	return tField.m_eSrc == VEX_ATTRSRC_RANGEDQUERY || tField.m_eSrc == VEX_ATTRSRC_RANGEDMAINQUERY;
}

IVexHits * CVexSource_SQL::IterateJoinedHits ( CVexString & sError )
{
	if ( m_iJoinedHitField < 0 )
	{
		m_dAllIds.Uniq ();
		m_tState.m_bProcessingHits = false;
	}
	m_tHits.Resize ( 0 );
	while ( m_iJoinedHitField < m_tSchema.GetFieldsCount () )
	{
		if ( !m_tState.m_bProcessingHits )
		{
			sError = "";
			// before the first field no query has run
			if ( m_iJoinedHitField < 0 || !SqlFetchRow () )
			{
				if ( m_iJoinedHitField >= 0 && SqlIsError () )
					vexFail ( sError, "%s", SqlError () );
				else if ( RunNextJoinedQuery ( sError ) )
					continue;
				if ( !sError.IsEmpty () )
					return nullptr;
				break;
			}
			if ( !StartJoinedRow ( sError ) )
			{
				if ( !sError.IsEmpty () )
					return nullptr;
				continue;
			}
		}
		const int64_t iHits = m_tHits.GetLength ();
		BuildHits ( true );
		// the next row of the document goes on behind this one; a row without words leaves the place as it is
		if ( m_tHits.GetLength () > iHits )
			m_uJoinedHitPos = HitPos::GetPos ( m_tHits.Last ().m_uWordPos );
		if ( m_tState.m_bProcessingHits )
			return &m_tHits;
	}
	m_tCurrentDoc.m_uDocID = !m_tHits.IsEmpty ();
	return &m_tHits;
}

/// The next step of the current field, or the first query of the next one. False without an error text after the last.
bool CVexSource_SQL::RunNextJoinedQuery ( CVexString & sError )
{
	SqlDismissResult ();
	const bool bSameField = m_iJoinedHitField >= 0 && IsRanged ( m_tSchema.GetField ( m_iJoinedHitField ) ) &&
							RunQueryStep ( m_tSchema.GetField ( m_iJoinedHitField ).m_sQuery, sError );
	if ( !sError.IsEmpty () )
		return false;
	if ( !bSameField )
	{
		m_iJoinedHitField = m_iJoinedHitField < 0 ? m_iPlainFieldsLength : m_iJoinedHitField + 1;
		if ( m_iJoinedHitField == m_tSchema.GetFieldsCount () || !StartJoinedField ( sError ) )
			return false;
	}
	const CVexColumnInfo & tField = m_tSchema.GetField ( m_iJoinedHitField );
	const int iExpected = tField.m_bPayload ? 3 : 2;
	if ( SqlNumFields () != iExpected )
		return vexFail ( sError, "joined field '%s': query MUST return exactly %d columns, got %d",
			tField.m_sName.cstr (), iExpected, SqlNumFields () );
	m_iJoinedDocument = 0;
	m_uJoinedHitID = 0;
	m_uJoinedHitPos = 0;
	return true;
}

bool CVexSource_SQL::StartJoinedField ( CVexString & sError )
{
	const CVexColumnInfo & tField = m_tSchema.GetField ( m_iJoinedHitField );
	if ( !IsRanged ( tField ) )
		return SqlQuery ( tField.m_sQuery.scstr () ) || vexFail ( sError, "%s", SqlError () );
	const bool bMain = tField.m_eSrc == VEX_ATTRSRC_RANGEDMAINQUERY;
	const CVexString & sRange = bMain ? m_tParams.m_sQueryRange : tField.m_sQueryRange;
	const Range_e eRange = bMain ? Range_e::VALUES_OF_DOCUMENTS : Range_e::VALUES;
	const CVexString sPrefix = vexFormat ( "joined field '%s' ranged query: ", tField.m_sName.cstr () );
	return SetupRanges ( sRange, tField.m_sQuery, sPrefix.cstr (), eRange, sError ) &&
		   RunQueryStep ( tField.m_sQuery, sError );
}

/// Rows ascend, so the document is mostly a few places on: the distance doubles until it is passed.
bool CVexSource_SQL::FindJoinedDocument ( uint64_t uDocID )
{
	const int64_t iIds = m_dAllIds.GetLength ();
	int64_t iFrom = m_iJoinedDocument;
	int64_t iTo = iFrom;
	if ( iFrom >= iIds || uDocID < m_dAllIds[iFrom] )
		iFrom = 0;
	else
		for ( int64_t iStep = 1; iTo < iIds && m_dAllIds[iTo] < uDocID; iStep *= 2 )
		{
			iFrom = iTo;
			iTo += iStep;
		}
	iTo = std::min ( iTo + 1, iIds );
	const uint64_t * pFound = std::lower_bound ( m_dAllIds.begin () + iFrom, m_dAllIds.begin () + iTo, uDocID );
	if ( pFound == m_dAllIds.end () || *pFound != uDocID )
		return false;
	m_iJoinedDocument = pFound - m_dAllIds.begin ();
	return true;
}

bool CVexSource_SQL::StartJoinedRow ( CVexString & sError )
{
	const uint64_t uDocID = m_tBadIDs.ReadID ( SqlColumn ( 0 ) );
	if ( !FindJoinedDocument ( uDocID ) )
		return false;
	const CVexColumnInfo & tField = m_tSchema.GetField ( m_iJoinedHitField );
	if ( uDocID < m_uJoinedHitID )
		return vexFail (
			sError, "joined field '%s': query MUST return document IDs in ASC order", tField.m_sName.cstr () );
	if ( uDocID > m_uJoinedHitID )
		m_uJoinedHitPos = 0;
	m_tCurrentDoc.m_uDocID = m_uJoinedHitID = uDocID;

	m_dFields[0] = reinterpret_cast<uint8_t *> ( const_cast<char *> ( SqlColumn ( 1 ) ) );
	const int iLength = SqlColumnLength ( 1 );
	m_tState.Start ( m_iJoinedHitField, m_iJoinedHitField + 1, m_dFields.Begin (), &iLength );
	FilterFields ();
	uint32_t uPos = m_uJoinedHitPos;
	if ( tField.m_bPayload )
	{
		const char * sPos = SqlColumn ( 2 );
		uPos = sPos ? uint32_t ( strtoul ( sPos, nullptr, 10 ) ) : 0;
	}
	m_tState.m_iStartPos = int ( uPos & HitPos::MAX_POS );
	return true;
}
