// Live indexes: their transactions, and what saves and rebuilds them.

#include "base/format.h"
#include "base/json/bson_from_tree.h"
#include "probe/operations.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"

#include <algorithm>
#include <bit>
#include <memory>

namespace
{
/// A document of a request as an index takes it.
class Document_c
{
public:
	CVexMatch m_tMatch;
	RtValues_t m_tValues;
	vex::Vector_T<VecTraits_T<const char>> m_dFields;

	/// Borrows the texts of the object.
	[[nodiscard]] bool Fill ( const cJSON * pDoc, const CVexSchema & tSchema, CVexString & sError );

private:
	vex::Vector_T<uint32_t> m_dRow;
	vex::Vector_T<std::unique_ptr<vex::Vector_T<uint8_t>>> m_dBlobs;

	bool SetValue ( const CVexColumnInfo & tAttr, const cJSON * pValue );
	bool AddList ( const CVexColumnInfo & tAttr, const cJSON * pValue );
};
} // namespace

/// Ascending and unique, as the engine stores lists.
bool Document_c::AddList ( const CVexColumnInfo & tAttr, const cJSON * pValue )
{
	vex::Vector_T<int64_t> dNumbers;
	if ( pValue && !cJSON_IsArray ( pValue ) )
		return false;
	for ( const cJSON * pItem = pValue ? pValue->m_pChild : nullptr; pItem; pItem = pItem->m_pNext )
		if ( !IntegerOf ( pItem, dNumbers.Add () ) )
			return false;
	dNumbers.Uniq ();
	const bool bWide = tAttr.m_eAttrType == VEX_ATTR_INT64SET;
	m_tValues.m_dMvas.Add ( uint32_t ( dNumbers.GetLength () << bWide ) );
	for ( int64_t iNumber : dNumbers )
	{
		m_tValues.m_dMvas.Add ( uint32_t ( iNumber ) );
		if ( bWide )
			m_tValues.m_dMvas.Add ( uint32_t ( uint64_t ( iNumber ) >> 32 ) );
	}
	return true;
}

bool Document_c::SetValue ( const CVexColumnInfo & tAttr, const cJSON * pValue )
{
	int64_t iValue = 0;
	switch ( tAttr.m_eAttrType )
	{
	case VEX_ATTR_STRING:
		if ( pValue && !cJSON_IsString ( pValue ) )
			return false;
		m_tValues.m_dStrings.Add ();
		if ( pValue )
			m_tValues.m_dStrings.Last () = {
				reinterpret_cast<const uint8_t *> ( pValue->m_sValue ), int64_t ( strlen ( pValue->m_sValue ) ) };
		return true;
	case VEX_ATTR_JSON:
		m_dBlobs.Add ( std::make_unique<vex::Vector_T<uint8_t>> () );
		if ( pValue && !bson::cJsonToBson ( const_cast<cJSON *> ( pValue ), *m_dBlobs.Last () ) )
			return false;
		m_tValues.m_dStrings.Add ( { m_dBlobs.Last ()->Begin (), m_dBlobs.Last ()->GetLength () } );
		return true;
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET: return AddList ( tAttr, pValue );
	case VEX_ATTR_TOKENCOUNT: return !pValue;
	case VEX_ATTR_FLOAT:
		if ( pValue && !cJSON_IsNumeric ( pValue ) )
			return false;
		if ( pValue )
			iValue = std::bit_cast<uint32_t> (
				float ( cJSON_IsInteger ( pValue ) ? double ( pValue->m_iValue ) : pValue->m_fValue ) );
		break;
	default:
		if ( pValue && !IntegerOf ( pValue, iValue ) )
			return false;
	}
	vexSetRowAttr ( m_dRow.Begin (), tAttr.m_tLocator, uint64_t ( iValue ) );
	return true;
}

bool Document_c::Fill ( const cJSON * pDoc, const CVexSchema & tSchema, CVexString & sError )
{
	auto fnFind = [pDoc] ( const CVexString & sName ) { return cJSON_GetObjectItem ( pDoc, sName.cstr () ); };
	for ( const cJSON * pItem = pDoc->m_pChild; pItem; pItem = pItem->m_pNext )
	{
		CVexString sName = pItem->m_sKey;
		sName.ToLower ();
		if ( sName != "id" && tSchema.GetFieldIndex ( sName.cstr () ) < 0 && !tSchema.GetAttr ( sName.cstr () ) )
			return vexFail ( sError, "unknown column '%s'", pItem->m_sKey );
	}
	int64_t iID = 0;
	const cJSON * pID = fnFind ( "id" );
	if ( !pID || !IntegerOf ( pID, iID ) )
		return vexFail ( sError, "a document needs an id" );
	m_tMatch.m_uDocID = uint64_t ( iID );
	for ( const CVexColumnInfo & tField : tSchema.GetFields () )
	{
		const cJSON * pText = fnFind ( tField.m_sName );
		if ( pText && !cJSON_IsString ( pText ) )
			return vexFail ( sError, "'%s' must be a text", tField.m_sName.cstr () );
		m_dFields.Add ();
		if ( pText )
			m_dFields.Last () = { pText->m_sValue, int64_t ( strlen ( pText->m_sValue ) ) };
	}
	m_dRow.Resize ( tSchema.GetRowSize () );
	m_dRow.Fill ( 0 );
	m_tMatch.m_pStatic = m_dRow.Begin ();
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		if ( !SetValue ( tAttr, fnFind ( tAttr.m_sName ) ) )
			return vexFail ( sError, "wrong value of '%s'", tAttr.m_sName.cstr () );
	}
	return true;
}

static RtIndex_t * OpenLive ( Engine_c & tEngine, Request_c & tRequest, const CVexString & sName, CVexString & sError )
{
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.OpenToChange ( sName, sError ) : nullptr;
	if ( !pServed )
		return nullptr;
	RtIndex_t * pIndex = dynamic_cast<RtIndex_t *> ( pServed->m_pIndex.get () );
	if ( !pIndex )
		vexFail ( sError, "index '%s' is no live index", sName.cstr () );
	return pIndex;
}

static bool AddDocument (
	Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, bool bReplace, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	const cJSON * pDoc = tRequest.Object ( "doc" );
	if ( !pDoc )
		tRequest.Fail ( "the field 'doc' is missing" );
	RtIndex_t * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	Document_c tDoc;
	CVexString sWarning;
	if ( !pIndex || !tDoc.Fill ( pDoc, pIndex->GetInternalSchema (), sError ) ||
		 !pIndex->AddDocument ( tDoc.m_dFields, tDoc.m_tMatch, bReplace, "", tDoc.m_tValues, sError, sWarning ) )
		return false;
	if ( !sWarning.IsEmpty () )
		tAnswer.AddStr ( "warning", sWarning );
	return true;
}

static bool Insert ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	return AddDocument ( tEngine, tRequest, tAnswer, false, sError );
}

static bool Replace ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	return AddDocument ( tEngine, tRequest, tAnswer, true, sError );
}

static bool Delete ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	vex::Vector_T<int64_t> dIds;
	tRequest.Integers ( "ids", dIds );
	RtIndex_t * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	return pIndex && pIndex->DeleteDocument (
						 { reinterpret_cast<const uint64_t *> ( dIds.Begin () ), dIds.GetLength () }, sError );
}

static bool Commit ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	RtIndex_t * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	int iKilled = 0;
	if ( !pIndex || !pIndex->Commit ( &iKilled, sError ) )
		return false;
	tAnswer.AddNum ( "killed", iKilled );
	return true;
}

/// The requests that need no more than the index.
template <typename FN>
static bool Maintain ( Engine_c & tEngine, Request_c & tRequest, CVexString & sError, FN fnMaintain )
{
	const CVexString sName = tRequest.Text ( "index" );
	RtIndex_t * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	return pIndex && fnMaintain ( *pIndex );
}

static bool Rollback ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain ( tEngine, tRequest, sError,
		[] ( RtIndex_t & tIndex )
		{
			tIndex.RollBack ();
			return true;
		} );
}

static bool Flush ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain (
		tEngine, tRequest, sError, [&] ( RtIndex_t & tIndex ) { return tIndex.ForceRamFlush ( false, sError ); } );
}

static bool Chunk ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain (
		tEngine, tRequest, sError, [&] ( RtIndex_t & tIndex ) { return tIndex.ForceDiskChunk ( sError ); } );
}

static bool Truncate ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain ( tEngine, tRequest, sError, [&] ( RtIndex_t & tIndex ) { return tIndex.Truncate ( sError ); } );
}

static bool Optimize ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	return Maintain ( tEngine, tRequest, sError, [&] ( RtIndex_t & tIndex ) { return tIndex.Optimize ( sError ); } );
}

static bool Attach ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	const CVexString sFrom = tRequest.Text ( "from" );
	RtIndex_t * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	ServedIndex_t * pFrom = pIndex ? tEngine.OpenToChange ( sFrom, sError ) : nullptr;
	if ( !pFrom )
		return false;
	if ( pFrom->m_pIndex->IsRT () || pFrom->m_pIndex->IsPQ () )
		return vexFail ( sError, "index '%s' is no plain index", sFrom.cstr () );
	if ( !pIndex->AttachDiskIndex ( *pFrom->m_pIndex, sError ) )
		return false;
	tEngine.Close ( sFrom );
	return true;
}

/// With what the configuration file says now.
static bool Reconfigure ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	RtIndex_t * pIndex = OpenLive ( tEngine, tRequest, sName, sError );
	if ( !pIndex )
		return false;
	CVexConfigParser tParser;
	if ( !tParser.Parse ( tEngine.GetConfigFile ().cstr () ) )
		return vexFail ( sError, "cannot read '%s'", tEngine.GetConfigFile ().cstr () );
	const CVexConfigType * pIndexes = tParser.m_tConfig ( "index" );
	const CVexConfigSection * pSection = pIndexes ? ( *pIndexes ) ( sName ) : nullptr;
	if ( !pSection )
		return vexFail ( sError, "unknown index '%s'", sName.cstr () );
	CVexReconfigureSettings tSettings;
	CVexReconfigureSetup tSetup;
	vexConfTokenizer ( *pSection, tSettings.m_tTokenizer );
	vexConfDictionary ( *pSection, tSettings.m_tDict );
	vexConfFieldFilter ( *pSection, tSettings.m_tFieldFilter, sError );
	if ( !vexConfIndex ( *pSection, tSettings.m_tIndex, sError ) )
		return false;
	return pIndex->IsSameSettings ( tSettings, tSetup, sError ) ? sError.IsEmpty ()
																: pIndex->Reconfigure ( tSetup, sError );
}

std::span<const Operation_t> LiveOperations ()
{
	static constexpr Operation_t dOperations[] = {
		{ "insert", Insert },
		{ "replace", Replace },
		{ "delete", Delete },
		{ "commit", Commit },
		{ "rollback", Rollback },
		{ "flush", Flush },
		{ "chunk", Chunk },
		{ "truncate", Truncate },
		{ "optimize", Optimize },
		{ "attach", Attach },
		{ "reconfigure", Reconfigure },
	};
	return dOperations;
}
