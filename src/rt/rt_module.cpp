/*
 * Keeps the state that all live indexes of the process share, which is the log and three settings,
 * and turns the section of an index into a schema. The calls build on one another: vexRTInit()
 * creates the log, which vexRTConfigure() and vexReplayBinlog() then use without a test for null.
 * Changes are forbidden from the first of these until the replay has returned. vexFlushBinlog()
 * does nothing while there is no log, so it may also run after vexRTDone().
 */
#include "rt/rt_module.h"

#include "base/bitvec.h"
#include "base/utilities.h"
#include "index/schema.h"
#include "rt/rt_binlog.h"

#include <algorithm>
#include <cstdlib>
#include <sys/resource.h>
#include <utility>

static int64_t g_iFlushPeriod = 36000;
static bool g_bProgressiveMerge = true;
static bool g_bTestMode = false;

/// Each disk chunk keeps 8 files open, so the 1024 that a process may usually have are soon too few.
static void AllowManyFiles ()
{
	rlimit tFiles;
	if ( getrlimit ( RLIMIT_NOFILE, &tFiles ) )
		return;
	// A process may raise its soft limit up to the hard one without special rights. If it fails,
	// the old limit stays and nothing is reported.
	tFiles.rlim_cur = tFiles.rlim_max;
	setrlimit ( RLIMIT_NOFILE, &tFiles );
}

void vexRTInit ( const CVexConfigSection &, bool bTestMode, const CVexConfigSection * pCommon )
{
	RTChangesAllowed () = false;
	AllowManyFiles ();
	if ( bTestMode )
		vexRTSetTestMode ();
	g_pBinlog = new RtBinlog_c;
	if ( pCommon )
		vexSetProgressiveMerge ( pCommon->GetInt ( "progressive_merge", 1 ) != 0 );
}

void vexRTConfigure ( const CVexConfigSection & hServer, bool bTestMode )
{
	static_cast<RtBinlog_c *> ( g_pBinlog )->Configure ( hServer, bTestMode );
	// The present value is the default, so a missing key changes nothing. Smaller values are
	// raised to 10: a setting of 0 gives 10 seconds.
	g_iFlushPeriod = std::max<int64_t> ( hServer.GetInt ( "rt_flush_period", int ( g_iFlushPeriod ) ), 10 );
}

void vexReplayBinlog ( const FindIndex_fn & fnFindIndex, uint32_t uFlags, const std::function<void ()> & fnProgress )
{
	static_cast<RtBinlog_c *> ( g_pBinlog )->Replay ( fnFindIndex, uFlags, fnProgress );
	RTChangesAllowed () = true;
}

void vexFlushBinlog ()
{
	if ( g_pBinlog )
		static_cast<RtBinlog_c *> ( g_pBinlog )->DoAutoFlush ();
}

void vexRTDone ()
{
	// The pointer is null before the destructor runs, and a second call deletes null, which does
	// nothing.
	delete std::exchange ( g_pBinlog, nullptr );
}

int64_t GetRtFlushPeriod ()
{
	return g_iFlushPeriod;
}

bool vexGetProgressiveMerge ()
{
	return g_bProgressiveMerge;
}

void vexSetProgressiveMerge ( bool bProgressive )
{
	g_bProgressiveMerge = bProgressive;
}

void vexRTSetTestMode ()
{
	g_bTestMode = true;
}

/// "name" or, for an integer of fewer bits, "name:bits".
static CVexColumnInfo ParseAttr ( const char * sValue, EVexAttr eType, CVexString & sError )
{
	vex::Vector_T<CVexString> dParts;
	vexSplit ( dParts, sValue, ":" );
	CVexString sName = dParts.IsEmpty () ? CVexString ( "" ) : dParts[0];
	sName.ToLower ();
	CVexColumnInfo tAttr ( sName.cstr (), eType );
	if ( dParts.GetLength () < 2 )
		return tAttr;
	// Text that is no number gives 0, which the range check refuses. A bad count only leaves a
	// message in sError: "gid:40" still declares the attribute, with the width it was made with,
	// while "gid:12" gets 12 bits.
	const int iBits = atoi ( dParts[1].scstr () );
	if ( eType != VEX_ATTR_INTEGER )
		vexFail (
			sError, "attribute '%s': bitcount is only supported for integer types (bitcount ignored)", sName.scstr () );
	else if ( iBits < 1 || iBits > 32 )
		vexFail ( sError, "attribute '%s': invalid bitcount=%d (bitcount ignored)", sName.scstr (), iBits );
	else
		tAttr.m_tLocator.m_iBitCount = iBits;
	return tAttr;
}

// Fields go in first, because the attributes are checked against them for equal names. After a
// failure tSchema keeps what was added until then.
bool vexRTSchemaConfigure ( const CVexConfigSection & hIndex, CVexSchema & tSchema, CVexString & sError, bool bLenient )
{
	for ( const CVexVariant * pValue = hIndex ( "rt_field" ); pValue; pValue = pValue->m_pNext.get () )
	{
		CVexString sName = pValue->m_sValue;
		sName.ToLower ();
		tSchema.AddField ( sName.cstr () );
	}
	if ( !tSchema.GetFieldsCount () && !bLenient )
		return vexFail ( sError, "no fields configured (use rt_field directive)" );
	if ( tSchema.GetFieldsCount () > VEX_MAX_FIELDS )
		return vexFail ( sError, "too many fields (fields=%d, max=%d)", tSchema.GetFieldsCount (), VEX_MAX_FIELDS );

	// Attributes are added in the order of this table, not in that of the section: an rt_attr_uint
	// comes before an rt_attr_string wherever the two are declared.
	static constexpr struct
	{
		const char * m_sKey;
		EVexAttr m_eType;
	} dKeys[] = { { "rt_attr_uint", VEX_ATTR_INTEGER }, { "rt_attr_bigint", VEX_ATTR_BIGINT },
		{ "rt_attr_timestamp", VEX_ATTR_TIMESTAMP }, { "rt_attr_bool", VEX_ATTR_BOOL },
		{ "rt_attr_float", VEX_ATTR_FLOAT }, { "rt_attr_string", VEX_ATTR_STRING }, { "rt_attr_json", VEX_ATTR_JSON },
		{ "rt_attr_multi", VEX_ATTR_UINT32SET }, { "rt_attr_multi_64", VEX_ATTR_INT64SET } };
	for ( const auto & tKey : dKeys )
		for ( const CVexVariant * pValue = hIndex ( tKey.m_sKey ); pValue; pValue = pValue->m_pNext.get () )
		{
			const CVexColumnInfo tAttr = ParseAttr ( pValue->m_sValue.scstr (), tKey.m_eType, sError );
			// The lookup covers the attributes of earlier keys too, so one name can't be used with
			// two types.
			if ( tSchema.GetAttr ( tAttr.m_sName.cstr () ) )
				return vexFail ( sError, "duplicate attribute name: %s", tAttr.m_sName.cstr () );
			tSchema.AddAttr ( tAttr, false );
			// A string attribute may share its name with a field; other types may do so only in a
			// lenient call.
			if ( tKey.m_eType != VEX_ATTR_STRING && !bLenient && tSchema.GetFieldIndex ( tAttr.m_sName.cstr () ) >= 0 )
				return vexFail ( sError, "can not add attribute that shadows '%s' field", tAttr.m_sName.cstr () );
		}
	return tSchema.GetAttrsCount () || bLenient || g_bTestMode ||
		   vexFail ( sError, "no attribute configured (use rt_attr directive)" );
}
