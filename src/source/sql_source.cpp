/*
 * Reads documents, multi-valued attributes and the kill list through the Sql calls of a driver.
 * Setup comes first, then Connect, then IterateStart, which runs the main query and builds the
 * schema from its columns; NextDocument follows until it returns null. The queries share one
 * current result and one range state, so each must be read to its end before the next starts.
 * PostIndex works on a connection of its own and needs the highest id that was fetched.
 */
#include "source/sql_source.h"

#include "base/number_text.h"

#include <cerrno>

static void RemoveEmpty ( vex::Vector_T<CVexString> & dTexts )
{
	dTexts.Resize ( std::remove_if (
						dTexts.begin (), dTexts.end (), [] ( const CVexString & sText ) { return sText.IsEmpty (); } ) -
					dTexts.begin () );
}

/// What the hook prints is dropped by its shell: a pipe that nobody reads would end it at its first line.
static bool RunHook ( const CVexString & sHook )
{
	// The line break puts the hook behind the exec, so all its commands are redirected. pclose
	// waits for the hook to end; true says only that its shell was started.
	FILE * pHook = popen ( vexFormat ( "exec >/dev/null\n%s", sHook.scstr () ).cstr (), "r" );
	if ( pHook )
		pclose ( pHook );
	return pHook != nullptr;
}

void CVexSource_SQL::Setup ( const CVexSourceParams_SQL & tParams, const char * sScheme )
{
	m_tParams = tParams;
	// Error messages number the queries that are left, so sql_query_pre[1] is the second one that
	// is not empty.
	RemoveEmpty ( m_tParams.m_dQueryPre );
	RemoveEmpty ( m_tParams.m_dQueryPost );
	RemoveEmpty ( m_tParams.m_dQueryPostIndex );
	// This text goes into messages, so stars stand in place of the password.
	m_sSqlDSN = vexFormat ( "%s://%s:***@%s:%d/%s", sScheme, m_tParams.m_sUser.scstr (), m_tParams.m_sHost.scstr (),
		m_tParams.m_iPort, m_tParams.m_sDB.scstr () );
	// Zero or less keeps the size that the source already has.
	if ( m_tParams.m_iMaxFileBufferSize > 0 )
		m_iMaxFileBufferSize = m_tParams.m_iMaxFileBufferSize;
	m_eOnFileFieldError = m_tParams.m_eOnFileFieldError;
}

bool CVexSource_SQL::Connect ( CVexString & sError )
{
	// A further call neither connects nor runs the hook again.
	if ( m_bSqlConnected )
		return true;
	if ( !SqlConnect () )
		return vexFail ( sError, "sql_connect: %s (DSN=%s)", SqlError (), m_sSqlDSN.cstr () );
	m_tHits.Reserve ( m_iMaxHits );
	// Set before the hook runs, so that Disconnect still closes the connection when the hook
	// fails.
	m_bSqlConnected = true;
	return m_tParams.m_sHookConnect.IsEmpty () || RunHook ( m_tParams.m_sHookConnect ) ||
		   vexFail ( sError, "hook_connect: runtime error %s when running external hook", strerrorm ( errno ) );
}

void CVexSource_SQL::Disconnect ()
{
	FreeBuffers ();
	WarnOfSkippedIDs ();
	WarnOfBadValues ();
	// The flag is cleared along with the test, so calling this twice does not close the connection
	// twice.
	if ( std::exchange ( m_bSqlConnected, false ) )
		SqlDisconnect ();
}

bool CVexSource_SQL::IterateStart ( CVexString & sError )
{
	// What an earlier pass has counted and collected must not leak into this one. The -1 stands
	// for "before the first joined field" and makes IterateJoinedHits begin there.
	m_iSkippedZeroIds = m_iSkippedMaxIds = 0;
	m_uMaxFetchedID = 0;
	m_dAllIds.Resize ( 0 );
	m_iJoinedHitField = -1;
	for ( int i = 0; i < m_tParams.m_dQueryPre.GetLength (); i++ )
	{
		if ( !SqlQuery ( m_tParams.m_dQueryPre[i].cstr () ) )
		{
			vexFail ( sError, "sql_query_pre[%d]: %s (DSN=%s)", i, SqlError (), m_sSqlDSN.cstr () );
			SqlDisconnect ();
			return false;
		}
		SqlDismissResult ();
	}

	// With this set, RunQueryStep returns false without an error, so NextDocument ends after the
	// single main query. SetupRanges clears it for a query in steps.
	m_bRangeDone = true;
	if ( !m_tParams.m_sQueryRange.IsEmpty () )
	{
		if ( !SetupRanges (
				 m_tParams.m_sQueryRange, m_tParams.m_sQuery, "sql_query_range: ", Range_e::DOCUMENTS, sError ) ||
			 !RunQueryStep ( m_tParams.m_sQuery, sError ) )
			return false;
	}
	else if ( !SqlQuery ( m_tParams.m_sQuery.scstr () ) )
		return vexFail ( sError, "sql_query: %s (DSN=%s)", SqlError (), m_sSqlDSN.cstr () );

	// Must follow the query, since the fields and attributes come from the columns of its result.
	if ( !SetupSchema ( sError ) )
		return false;
	if ( m_pDumpRows )
		DumpHeader ();
	return true;
}

bool CVexSource_SQL::SetupSchema ( CVexString & sError )
{
	m_tSchema.Reset ();
	m_iSqlFields = SqlNumFields ();
	// Runs parallel to m_dAttrs: AddColumn marks the attributes that have a column.
	vex::Vector_T<bool> dFound ( m_tParams.m_dAttrs.GetLength () );
	dFound.Fill ( false );
	// Column 0 is the document id and becomes neither field nor attribute.
	for ( int i = 1; i < m_iSqlFields; i++ )
		if ( !AddColumn ( i, dFound, sError ) )
			return false;

	vex::Vector_T<CVexColumnInfo> dKnown;
	for ( int i = 0; i < m_tParams.m_dAttrs.GetLength (); i++ )
	{
		CVexColumnInfo tAttr = m_tParams.m_dAttrs[i];
		if ( vexIsMvaAttr ( tAttr.m_eAttrType ) && tAttr.m_eSrc != VEX_ATTRSRC_FIELD )
		{
			// No column holds these values, so the index is the attribute's own place in the
			// schema. SetAttrs must skip such attributes, or it would read an unrelated column.
			tAttr.m_iIndex = m_tSchema.GetAttrsCount ();
			if ( !AddSchemaAttr ( tAttr, sError ) )
				return false;
		}
		else if ( !dFound[i] )
		{
			vexWarn ( "attribute '%s' not found - IGNORING", tAttr.m_sName.scstr () );
			continue;
		}
		dKnown.Add ( std::move ( tAttr ) );
	}
	// Attributes without a column are gone from the parameters for good, so a later IterateStart
	// no longer knows them.
	m_tParams.m_dAttrs = std::move ( dKnown );
	for ( const CVexString & sFileField : m_tParams.m_dFileFields )
		if ( m_tSchema.GetFieldIndex ( sFileField.scstr () ) < 0 )
			vexWarn ( "file field '%s' not found - IGNORING", sFileField.scstr () );

	// Has to be taken before the joined fields are added. With two text columns and one joined
	// field it is 2: NextDocument fills fields 0 and 1 from the row, and IterateJoinedHits begins
	// at field 2.
	m_iPlainFieldsLength = m_tSchema.GetFieldsCount ();
	AddJoinedFields ();
	// one more than there may be fields, so that a source without any has a list too
	m_dFields.Resize ( m_iPlainFieldsLength + 1 );
	m_dFieldLengths.Resize ( m_iPlainFieldsLength + 1 );
	return PrepareSchema ( sError ) && CheckFieldCount ( sError );
}

// A column that no attribute names becomes a field. One that is named becomes an attribute, and a
// field as well if it is marked as indexed. Letter case does not count, and the name is then
// spelled as in the configuration.
bool CVexSource_SQL::AddColumn ( int iColumn, vex::Vector_T<bool> & dFound, CVexString & sError )
{
	const char * sName = SqlFieldName ( iColumn );
	if ( !sName )
		return vexFail ( sError, "column number %d has no name", iColumn );
	CVexColumnInfo tColumn ( sName );
	for ( int i = 0; i < m_tParams.m_dAttrs.GetLength (); i++ )
	{
		const CVexColumnInfo & tAttr = m_tParams.m_dAttrs[i];
		if ( strcasecmp ( sName, tAttr.m_sName.scstr () ) )
			continue;
		if ( vexIsMvaAttr ( tAttr.m_eAttrType ) && tAttr.m_eSrc != VEX_ATTRSRC_FIELD )
			return vexFail ( sError, "multi-valued attribute '%s' of wrong source-type found in query; must be 'field'",
				tAttr.m_sName.cstr () );
		tColumn = tAttr;
		dFound[i] = true;
		break;
	}
	for ( const CVexString & sFileField : m_tParams.m_dFileFields )
		tColumn.m_bFilename |= !strcasecmp ( sName, sFileField.scstr () );
	tColumn.m_iIndex = iColumn;
	if ( tColumn.m_eAttrType == VEX_ATTR_NONE || tColumn.m_bIndexed )
		m_tSchema.AddField ( tColumn );
	return tColumn.m_eAttrType == VEX_ATTR_NONE || AddSchemaAttr ( tColumn, sError );
}

bool CVexSource_SQL::AddSchemaAttr ( const CVexColumnInfo & tAttr, CVexString & sError )
{
	if ( CVexSchema::IsReserved ( tAttr.m_sName.scstr () ) )
		return vexFail ( sError, "%s is not a valid attribute name", tAttr.m_sName.cstr () );
	m_tSchema.AddAttr ( tAttr, false );
	return true;
}

void CVexSource_SQL::AddJoinedFields ()
{
	for ( const CVexJoinedField & tJoined : m_tParams.m_dJoinedFields )
	{
		CVexColumnInfo tField ( tJoined.m_sName.scstr () );
		tField.m_sQuery = tJoined.m_sQuery;
		tField.m_sQueryRange = tJoined.m_sRangeQuery;
		tField.m_bPayload = tJoined.m_bPayload;
		// The text of a range query decides before the flag. ParseJoinedField gives one only to
		// "ranged-query", so a payload query ends up as a plain one.
		tField.m_eSrc = !tJoined.m_sRangeQuery.IsEmpty () ? VEX_ATTRSRC_RANGEDQUERY
						: tJoined.m_bRangedMain			  ? VEX_ATTRSRC_RANGEDMAINQUERY
														  : VEX_ATTRSRC_QUERY;
		m_tSchema.AddField ( tField );
	}
}

// Null means either the end or a failure: m_uDocID is then 0 at the end and 1 after an error, with
// the reason in sError.
uint8_t ** CVexSource_SQL::NextDocument ( CVexString & sError )
{
	do
	{
		// The end of a result may be only the end of a step. For ids 1 to 2500 and a step of 1000
		// the queries cover 1-1000, 1001-2000 and 2001-2500; a step without rows just leads to the
		// next.
		while ( !SqlFetchRow () )
		{
			const bool bBroken = SqlIsError ();
			if ( bBroken )
				vexFail ( sError, "sql_fetch_row: %s", SqlError () );
			else if ( RunQueryStep ( m_tParams.m_sQuery, sError ) )
				continue;
			else if ( sError.IsEmpty () && !m_uMaxFetchedID && !m_tBadIDs.IsEmpty () )
				vexFail ( sError, "source '%s': none of %d documents has an id, which the first column should be",
					GetName (), m_iSkippedZeroIds + m_iSkippedMaxIds );
			m_tCurrentDoc.m_uDocID = bBroken || !sError.IsEmpty ();
			// The post queries run only once all rows were read without an error.
			if ( !m_tCurrentDoc.m_uDocID )
				RunPostQueries ();
			return nullptr;
		}
		// An id that comes out as 0 sends the loop on to the next row.
		m_tCurrentDoc.m_uDocID = VerifyID ( m_tBadIDs.ReadID ( SqlColumn ( 0 ) ) );
		m_uMaxFetchedID = std::max ( m_uMaxFetchedID, m_tCurrentDoc.m_uDocID );
	} while ( !m_tCurrentDoc.m_uDocID );

	// Joined fields are left out, since they have no column in this result.
	for ( int i = 0; i < m_iPlainFieldsLength; i++ )
	{
		const int iColumn = m_tSchema.GetField ( i ).m_iIndex;
		// drivers hand out their own memory; markup is removed in place
		m_dFields[i] = reinterpret_cast<uint8_t *> ( const_cast<char *> ( SqlColumn ( iColumn ) ) );
		m_dFieldLengths[i] = SqlColumnLength ( iColumn );
	}
	SetAttrs ();
	// Done before the fields are handed out: their markup is later removed in the driver's own
	// memory, and the dump should show the row as it came.
	if ( m_pDumpRows )
		DumpRow ();
	return m_dFields.Begin ();
}

void CVexSource_SQL::SetAttrs ()
{
	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( i );
		const bool bFromQuery = vexIsMvaAttr ( tAttr.m_eAttrType ) && tAttr.m_eSrc != VEX_ATTRSRC_FIELD;
		if ( bFromQuery || tAttr.m_eAttrType == VEX_ATTR_TOKENCOUNT )
			continue;
		const char * sText = SqlColumn ( tAttr.m_iIndex );
		SetAttrFromText ( i, sText );
		// those of fields are checked when these are read
		const bool bText = tAttr.m_eAttrType == VEX_ATTR_STRING || tAttr.m_eAttrType == VEX_ATTR_JSON;
		if ( bText && !tAttr.m_bIndexed && !m_bKnownEncoding )
			CheckEncoding ( { sText, size_t ( SqlColumnLength ( tAttr.m_iIndex ) ) } );
	}
}

// The rows are read by now, so a failure is only a warning, but it ends the list: later queries
// may build on earlier ones.
void CVexSource_SQL::RunPostQueries ()
{
	SqlDismissResult ();
	for ( int i = 0; i < m_tParams.m_dQueryPost.GetLength (); i++ )
	{
		const char * sQuery = m_tParams.m_dQueryPost[i].cstr ();
		if ( !SqlQuery ( sQuery ) )
			return vexWarn ( "sql_query_post[%d]: error=%s, query=%s", i, SqlError (), sQuery );
		SqlDismissResult ();
	}
}

// Calls SqlConnect directly, so neither the flag of Connect nor hook_connect is involved. "$maxid"
// becomes the highest id that NextDocument has met; failures only warn.
void CVexSource_SQL::PostIndex ()
{
	if ( !m_tParams.m_dQueryPostIndex.IsEmpty () )
	{
		// Names the step under way, so that the one warning below fits both a failed connection
		// and a failed query.
		const char * sStep = "mysql_real_connect";
		bool bOk = SqlConnect ();
		if ( bOk )
			sStep = "sql_query_post_index";
		for ( int i = 0; bOk && i < m_tParams.m_dQueryPostIndex.GetLength (); i++ )
		{
			bOk = SqlQuery (
				SubstituteParams ( m_tParams.m_dQueryPostIndex[i], { { "$maxid", m_uMaxFetchedID } } ).scstr () );
			if ( bOk )
				SqlDismissResult ();
		}
		if ( !bOk )
			vexWarn ( "%s: %s (DSN=%s)", sStep, SqlError (), m_sSqlDSN.cstr () );
		SqlDisconnect ();
	}
	if ( !m_tParams.m_sHookPostIndex.IsEmpty () &&
		 !RunHook ( SubstituteParams ( m_tParams.m_sHookPostIndex, { { "$maxid", m_uMaxFetchedID } } ) ) )
		vexWarn ( "hook_post_index: runtime error %s when running external hook", strerrorm ( errno ) );
}

// False without an error text means that there is nothing to fetch, as for an attribute whose
// values stand in the main query. After true, IterateMultivaluedNext gives the values one at a
// time.
bool CVexSource_SQL::IterateMultivaluedStart ( int iAttr, CVexString & sError )
{
	if ( iAttr < 0 || iAttr >= m_tSchema.GetAttrsCount () )
		return false;
	const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( iAttr );
	if ( !vexIsMvaAttr ( tAttr.m_eAttrType ) )
		return false;
	m_iMultiAttr = iAttr;
	const char * sName = tAttr.m_sName.cstr ();
	const CVexString sPrefix = vexFormat ( "multi-valued attr '%s' ranged query: ", sName );
	// The range state is shared with the main query, so a plain query has to be marked as having
	// no further steps.
	m_bRangeDone = true;
	switch ( tAttr.m_eSrc )
	{
	case VEX_ATTRSRC_FIELD: return false;
	case VEX_ATTRSRC_QUERY:
		if ( !SqlQuery ( tAttr.m_sQuery.scstr () ) )
			return vexFail ( sError, "multi-valued attr '%s' query failed: %s", sName, SqlError () );
		break;
	case VEX_ATTRSRC_RANGEDQUERY:
	case VEX_ATTRSRC_RANGEDMAINQUERY:
	{
		const bool bMain = tAttr.m_eSrc == VEX_ATTRSRC_RANGEDMAINQUERY;
		if ( bMain && m_tParams.m_sQueryRange.IsEmpty () )
			return vexFail ( sError, "multi-valued attr '%s': empty main range query", sName );
		const CVexString & sRangeQuery = bMain ? m_tParams.m_sQueryRange : tAttr.m_sQueryRange;
		// VALUES_OF_DOCUMENTS widens the bounds to those the documents were read with, which the
		// range hook may have moved.
		const Range_e eRange = bMain ? Range_e::VALUES_OF_DOCUMENTS : Range_e::VALUES;
		if ( !SetupRanges ( sRangeQuery, tAttr.m_sQuery, sPrefix.cstr (), eRange, sError ) ||
			 !RunQueryStep ( tAttr.m_sQuery, sError ) )
			return false;
		break;
	}
	default:
		return vexFail ( sError, "INTERNAL ERROR: unknown multi-valued attr source type %d", int ( tAttr.m_eSrc ) );
	}
	// Kept for the message, as the result is dismissed before it is written.
	const int iColumns = SqlNumFields ();
	if ( iColumns == 2 )
		return true;
	SqlDismissResult ();
	return vexFail ( sError, "multi-valued attr '%s' query returned %d fields (expected 2)", sName, iColumns );
}

/// Nothing can be returned on failure, and an index that lacks values must not be taken for a good one.
bool CVexSource_SQL::IterateMultivaluedNext ()
{
	const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( m_iMultiAttr );
	while ( !SqlFetchRow () )
	{
		if ( SqlIsError () )
			vexDie ( "sql_fetch_row: %s", SqlError () );
		CVexString sError;
		if ( RunQueryStep ( tAttr.m_sQuery, sError ) )
			continue;
		if ( !sError.IsEmpty () )
			vexDie ( "%s", sError.cstr () );
		SqlDismissResult ();
		return false;
	}
	m_tCurrentDoc.m_uDocID = m_tBadIDs.ReadID ( SqlColumn ( 0 ) );
	const char * sValue = SqlColumn ( 1 );
	// Each row carries one value, so a document with three values takes three calls with the same
	// id.
	m_dDocMva.Resize ( 0 );
	const bool b64bit = tAttr.m_eAttrType == VEX_ATTR_INT64SET;
	// Stays true for null, which is stored as 0 and not reported as a bad value.
	bool bFits = true;
	uint64_t uValue = 0;
	if ( sValue )
		uValue =
			b64bit ? uint64_t ( vexTextToInt ( sValue, bFits ) ) : uint32_t ( vexTextToUint ( sValue, 32, bFits ) );
	// A 64-bit value takes two entries, the low half first: 5000000000 is stored as 705032704 and
	// 1.
	m_dDocMva.Add ( uint32_t ( uValue ) );
	if ( b64bit )
		m_dDocMva.Add ( uint32_t ( uValue >> 32 ) );
	if ( !bFits ) [[unlikely]]
		AddBadValue ( m_iMultiAttr, sValue, vexFormat ( "%ld", int64_t ( uValue ) ) );
	return true;
}

// False with an empty sError means that no kill list is configured.
bool CVexSource_SQL::IterateKillListStart ( CVexString & sError )
{
	sError = "";
	if ( m_tParams.m_sQueryKilllist.IsEmpty () )
		return false;
	return SqlQuery ( m_tParams.m_sQueryKilllist.cstr () ) ||
		   vexFail ( sError, "killlist query failed: %s", SqlError () );
}

bool CVexSource_SQL::IterateKillListNext ( uint64_t & uDocid )
{
	if ( SqlFetchRow () )
	{
		// Bad ids of the kill list are kept apart from those of documents, which NextDocument
		// consults when no row had an id.
		uDocid = m_tBadKills.ReadID ( SqlColumn ( 0 ) );
		return true;
	}
	// The result can only say "one more" or "end", and a list cut short would look complete, so an
	// error ends the program.
	if ( SqlIsError () )
		vexDie ( "sql_query_killlist: %s", SqlError () );
	SqlDismissResult ();
	return false;
}
