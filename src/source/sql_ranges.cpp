// Queries in steps: a server may not be able to hand out all rows at once, or its other users would have to wait.

#include "base/file.h"
#include "base/utf8_text.h"
#include "source/build_position.h"
#include "source/command_status.h"
#include "source/sql_source.h"

#include <cerrno>
#include <string>

CVexString SubstituteParams (
	const CVexString & sText, std::initializer_list<std::pair<std::string_view, uint64_t>> dMacros )
{
	std::string sOut;
	for ( std::string_view sLeft = sText.View (); !sLeft.empty (); )
	{
		const auto * pMacro = std::find_if ( dMacros.begin (), dMacros.end (),
			[&] ( const auto & tMacro ) { return sLeft.starts_with ( tMacro.first ); } );
		const bool bMacro = pMacro != dMacros.end ();
		if ( bMacro )
			sOut += std::to_string ( pMacro->second );
		else
			sOut += sLeft[0];
		sLeft.remove_prefix ( bMacro ? pMacro->first.size () : 1 );
	}
	return CVexString ( std::string_view ( sOut ) );
}

bool CVexSource_SQL::SetupRanges ( const CVexString & sRangeQuery, const CVexString & sQuery, const char * sPrefix,
	Range_e eRange, CVexString & sError )
{
	static constexpr uint64_t MANY_STEPS = 1000000;

	const long iStep = long ( m_tParams.m_iRangeStep );
	if ( iStep < 1 )
		return vexFail ( sError, "sql_range_step=%li: must be non-zero positive", iStep );
	const auto fnWarnIf = [iStep] ( bool bSmall )
	{
		if ( bSmall )
			vexWarn ( "sql_range_step=%li: too small; might hurt indexing performance!", iStep );
	};
	const bool bSmall = iStep < 128;
	fnWarnIf ( bSmall );
	for ( const char * sMacro : { "$start", "$end" } )
		if ( !strstr ( sQuery.scstr (), sMacro ) )
			return vexFail ( sError, "%s: macro '%s' not found in match fetch query", sPrefix, sMacro );

	if ( !FetchRange ( sRangeQuery, sPrefix, sError ) )
		return false;
	SqlDismissResult ();
	if ( eRange == Range_e::DOCUMENTS )
	{
		if ( !m_tParams.m_sHookQueryRange.IsEmpty () && !RunQueryRangeHook ( sError ) )
			return false;
		m_uFirstDocument = m_uCurrentID;
		m_uLastDocument = m_uMaxID;
	}
	else if ( eRange == Range_e::VALUES_OF_DOCUMENTS )
	{
		// the hook may have widened the range
		m_uCurrentID = std::min ( m_uCurrentID, m_uFirstDocument );
		m_uMaxID = std::max ( m_uMaxID, m_uLastDocument );
	}
	// ids that are far apart, such as times, need as many queries as if all between them existed
	fnWarnIf ( !bSmall && ( m_uMaxID - m_uCurrentID ) / uint64_t ( iStep ) >= MANY_STEPS );
	m_bRangeDone = false;
	m_dStepColumns.Resize ( 0 );
	return true;
}

/// 0 for a text that is no number. The digits that begin "3e+15" or "1,000" would cut the range short.
static uint64_t ParseBound ( const char * sText )
{
	while ( vexIsSpace ( *sText ) )
		sText++;
	char * sEnd;
	errno = 0;
	const uint64_t uBound = strtoull ( sText, &sEnd, 10 );
	if ( *sEnd == '.' )
		sEnd += 1 + strspn ( sEnd + 1, "0123456789" );
	while ( vexIsSpace ( *sEnd ) )
		sEnd++;
	return *sEnd || *sText == '-' || errno ? 0 : uBound;
}

bool CVexSource_SQL::FetchRange ( const CVexString & sRangeQuery, const char * sPrefix, CVexString & sError )
{
	if ( !SqlQuery ( sRangeQuery.scstr () ) )
		return vexFail ( sError, "%s: range-query failed: %s (DSN=%s)", sPrefix, SqlError (), m_sSqlDSN.cstr () );
	if ( SqlNumFields () != 2 )
		return vexFail ( sError, "%s: expected 2 columns (min_id/max_id), got %d", sPrefix, SqlNumFields () );
	if ( !SqlFetchRow () )
		return vexFail ( sError, "%s: range-query fetch failed: %s (DSN=%s)", sPrefix, SqlError (), m_sSqlDSN.cstr () );

	const char * sMin = SqlColumn ( 0 );
	const char * sMax = SqlColumn ( 1 );
	const bool bEmptyTable = ( !sMin || !*sMin ) && ( !sMax || !*sMax );
	m_uCurrentID = bEmptyTable ? 1 : ParseBound ( sMin ? sMin : "" );
	m_uMaxID = bEmptyTable ? 1 : ParseBound ( sMax ? sMax : "" );
	sMin = sMin ? sMin : "(null)";
	sMax = sMax ? sMax : "(null)";
	if ( !m_uCurrentID )
		return vexFail ( sError, "sql_query_range: min_id='%s': must be positive 32/64-bit unsigned integer", sMin );
	if ( !m_uMaxID )
		return vexFail ( sError, "sql_query_range: max_id='%s': must be positive 32/64-bit unsigned integer", sMax );
	return m_uCurrentID <= m_uMaxID ||
		   vexFail ( sError, "sql_query_range: min_id='%s', max_id='%s': min_id must be less than max_id", sMin, sMax );
}

/// Reads the next number of the hook's output, and returns false when there is none. An output that ends before it
/// leaves the bound as it was.
static bool ReadBound ( const char *& sText, uint64_t & uBound )
{
	while ( vexIsSpace ( *sText ) )
		sText++;
	if ( !*sText )
		return false;
	for ( uBound = 0; *sText >= '0' && *sText <= '9'; sText++ )
		uBound = uBound * 10 + uint64_t ( *sText - '0' );
	if ( *sText == '.' )
		sText += 1 + strspn ( sText + 1, "0123456789" );
	// of "3e+15" or "1,000" the first digits would cut the range short
	if ( *sText == 'e' || *sText == 'E' || ( *sText == ',' && sText[1] >= '0' && sText[1] <= '9' ) )
		uBound = 0;
	return uBound != 0;
}

bool CVexSource_SQL::RunQueryRangeHook ( CVexString & sError )
{
	FILE * pHook = popen ( m_tParams.m_sHookQueryRange.cstr (), "r" );
	if ( !pHook )
		return vexFail ( sError, "hook_query_range: runtime error %s when running external hook", strerrorm ( errno ) );
	char sOutput[1025];
	sOutput[fread ( sOutput, 1, sizeof ( sOutput ) - 1, pHook )] = '\0';
	// a hook that says more must not fail because nobody reads it, but one that never ends must
	constexpr int MOST_OUTPUT = 1 << 24;
	for ( int i = 0; i < MOST_OUTPUT && fgetc ( pHook ) != EOF; i++ )
		;
	const int iStatus = pclose ( pHook );
	const char * sText = sOutput;
	const bool bTold = ReadBound ( sText, m_uCurrentID ) && ReadBound ( sText, m_uMaxID );
	if ( iStatus )
	{
		// What it had found until then would pass for the whole range. Behind that, any script may end carelessly.
		const CVexString sHow =
			vexFormat ( "hook_query_range: external hook %s", vexDescribeStatus ( iStatus ).cstr () );
		if ( !bTold || !vexEndedByItself ( iStatus ) )
			return vexFail ( sError, "%s", sHow.cstr () );
		vexWarn ( "%s", sHow.cstr () );
	}

	if ( !m_uCurrentID )
		return vexFail (
			sError, "hook_query_range: min_id=%lu: must be positive 32/64-bit unsigned integer", m_uCurrentID );
	if ( !m_uMaxID )
		return vexFail (
			sError, "hook_query_range: max_id=%lu: must be positive 32/64-bit unsigned integer", m_uMaxID );
	return m_uCurrentID <= m_uMaxID ||
		   vexFail ( sError, "hook_query_range: min_id=%lu, max_id=%lu: min_id must be less than max_id", m_uCurrentID,
			   m_uMaxID );
}

bool CVexSource_SQL::RunQueryStep ( const CVexString & sQuery, CVexString & sError )
{
	sError = "";
	if ( m_bRangeDone )
		return false;
	if ( m_tParams.m_iRangedThrottle > 0 )
		vexSleepMsec ( m_tParams.m_iRangedThrottle );

	// ids may be near the end of their range, so nothing is added before it is known to fit
	const uint64_t uStart = m_uCurrentID;
	const uint64_t uStep = uint64_t ( m_tParams.m_iRangeStep );
	m_bRangeDone = m_uMaxID - uStart < uStep;
	const uint64_t uEnd = m_bRangeDone ? m_uMaxID : uStart + uStep - 1;
	m_uCurrentID = uEnd + 1;
	g_iIndexerCurrentRangeMin = int64_t ( uStart );
	g_iIndexerCurrentRangeMax = int64_t ( uEnd );

	SqlDismissResult ();
	if ( !SqlQuery ( SubstituteParams ( sQuery, { { "$start", uStart }, { "$end", uEnd } } ).scstr () ) )
		return vexFail ( sError, "sql_range_query: %s (DSN=%s)", SqlError (), m_sSqlDSN.cstr () );
	return HasSameColumns ( uStart, uEnd ) || vexFail ( sError, "the columns have changed since the first step" );
}

/// Somebody may change the table between two steps of "SELECT *". Columns that are new at the end do no harm.
bool CVexSource_SQL::HasSameColumns ( uint64_t uStart, uint64_t uEnd )
{
	const int iColumns = SqlNumFields ();
	if ( m_dStepColumns.IsEmpty () )
	{
		for ( int i = 0; i < iColumns; i++ )
			m_dStepColumns.Add ( SqlFieldName ( i ) );
		return true;
	}
	if ( iColumns < m_dStepColumns.GetLength () )
		return false;
	for ( int i = 0; i < m_dStepColumns.GetLength (); i++ )
	{
		const CVexString sName ( SqlFieldName ( i ) );
		// some databases name an expression by its text, where the bounds of the step may stand
		const auto fnHas = [&] ( uint64_t uBound )
		{ return strstr ( sName.scstr (), std::to_string ( uBound ).c_str () ); };
		if ( !( sName == m_dStepColumns[i] ) && !fnHas ( uStart ) && !fnHas ( uEnd ) )
			return false;
	}
	return true;
}
