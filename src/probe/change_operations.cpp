/*
 * Answers requests that check, describe or change an index held open by the engine.
 * ChangeOperations hands out a table that pairs each operation's name with its handler. The
 * handlers follow one course: read the arguments, let Finish confirm them, open the index, then
 * call it and fill the answer. The ones that write go through OpenToChange, which turns down an
 * index whose lock failed, while check and status need only Open. A false result means failure,
 * with sError as the place for the reason.
 */
#include "base/format.h"
#include "base/utf8_text.h"
#include "index/attr_update.h"
#include "index/schema.h"
#include "probe/operations.h"

#include <bit>
#include <cstdio>
#include <cstdlib>

namespace
{
/// Collects what the engine prints into a file.
class PrintedText_c
{
public:
	// Members are initialized in the order of their declaration, so m_fp has to stay last: the
	// initializers of m_sText and m_uSize must not run after open_memstream has been given their
	// addresses.
	PrintedText_c () : m_fp ( open_memstream ( &m_sText, &m_uSize ) ) {}
	// A copy would close the same stream and free the same buffer a second time.
	PrintedText_c ( const PrintedText_c & ) = delete;
	PrintedText_c & operator= ( const PrintedText_c & ) = delete;
	~PrintedText_c ()
	{
		// The stream is still open here only if Text was not called. It is closed before the
		// buffer is freed, because closing can still write to the buffer.
		if ( m_fp )
			fclose ( m_fp );
		free ( m_sText );
	}
	FILE * File () const { return m_fp; }
	// Closing the stream flushes it and settles m_sText, so nothing can be printed afterwards.
	// Call it once: it leaves m_fp null, and a second call would hand that null to fclose.
	CVexString Text ()
	{
		fclose ( m_fp );
		m_fp = nullptr;
		return m_sText;
	}

private:
	char * m_sText = nullptr;
	size_t m_uSize = 0;
	FILE * m_fp;
};
} // namespace

/// Checks the files as they lie on the disk, through an object of its own.
static bool Check ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	if ( !tRequest.Finish ( sError ) )
		return false;
	ServedIndex_t * pServed = tEngine.Open ( sName, sError );
	if ( !pServed )
		return false;

	PrintedText_c tText;
	CVexIndex * pChecked = pServed->m_pIndex.get ();
	// Owns the second object until the function ends. pChecked merely borrows it, so this has to
	// be declared outside the block below.
	std::unique_ptr<CVexIndex> pOnDisk;
	// A live or percolate index skips this block and is checked through the served object itself.
	if ( !pChecked->IsRT () && !pChecked->IsPQ () )
	{
		pOnDisk.reset ( vexCreateIndexPhrase ( sName.cstr (), pChecked->GetFilename () ) );
		pChecked = pOnDisk.get ();
		// Set before Prealloc, so that loading already runs in checking mode.
		pChecked->SetDebugCheck ();
		if ( !pChecked->Prealloc ( false ) )
			return vexFail ( sError, "%s", pChecked->GetLastError ().scstr () );
	}
	// The check has to print before Text closes the stream. Failures that it finds are an answer
	// and not an error, so a damaged index that could be loaded still ends in true.
	tAnswer.AddNum ( "failures", pChecked->DebugCheck ( tText.File () ) );
	tAnswer.AddStr ( "text", tText.Text () );
	return true;
}

static bool Status ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	// When Finish refuses the arguments, the index isn't opened at all, and the null pointer
	// stands for both kinds of failure.
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.Open ( sName, sError ) : nullptr;
	if ( !pServed )
		return false;
	const CVexIndex & tIndex = *pServed->m_pIndex;
	CVexIndexStatus tStatus;
	tIndex.GetStatus ( &tStatus );
	tAnswer.AddNum ( "documents", tIndex.GetStats ().m_iTotalDocuments );
	tAnswer.AddNum ( "bytes", tIndex.GetStats ().m_iTotalBytes );
	tAnswer.AddNum ( "killed", tIndex.GetKillListSize () );
	tAnswer.AddNum ( "ram", tStatus.m_iRamUse );
	tAnswer.AddNum ( "ram_retired", tStatus.m_iRamRetired );
	tAnswer.AddNum ( "disk", tStatus.m_iDiskUse );
	tAnswer.AddNum ( "ram_chunk", tStatus.m_iRamChunkSize );
	tAnswer.AddNum ( "chunks", tStatus.m_iNumChunks );
	tAnswer.AddNum ( "mem_limit", tStatus.m_iMemLimit );
	tAnswer.AddNum ( "tid", tIndex.m_iTID );
	return true;
}

// Appends a 64-bit number as two words, the low one first: 4294967301 gives 5 and then 1, and -1
// gives two words with all bits set.
static void AddWide ( int64_t iValue, vex::Vector_T<uint32_t> & dPool )
{
	dPool.Add ( uint32_t ( iValue ) );
	dPool.Add ( uint32_t ( uint64_t ( iValue ) >> 32 ) );
}

// Tells whether a value is an integer that fits 32 unsigned bits: 4294967295 does, while
// 4294967296, -1 and 2.5 don't.
static bool IsNarrow ( const cJSON * pValue )
{
	int64_t iValue;
	return IntegerOf ( pValue, iValue ) && iValue >= 0 && iValue <= UINT32_MAX;
}

/// The narrowest type that holds every value of an attribute, as a server takes it from a statement; none when they
/// don't fit together.
static EVexAttr TypeOf ( const cJSON * pValues )
{
	// iCount takes in lists and plain numbers alike, so comparing it with iLists shows a mixture:
	// {"1":[3],"2":5} has one list among two values and gets no type.
	int iLists = 0, iFractions = 0, iCount = 0;
	bool bNarrow = true;
	for ( const cJSON * pValue = pValues->m_pChild; pValue; pValue = pValue->m_pNext, iCount++ )
	{
		int64_t iValue;
		iLists += cJSON_IsArray ( pValue );
		iFractions += cJSON_IsNumeric ( pValue ) && !IntegerOf ( pValue, iValue );
		if ( !cJSON_IsArray ( pValue ) && !cJSON_IsNumeric ( pValue ) )
			return VEX_ATTR_NONE;
		if ( cJSON_IsNumeric ( pValue ) )
			bNarrow &= IsNarrow ( pValue );
		else
			for ( const cJSON * pItem = pValue->m_pChild; pItem; pItem = pItem->m_pNext )
				bNarrow &= IsNarrow ( pItem );
	}
	// Items that aren't integers merely make the list wide here; it is AddValue that refuses them.
	if ( iLists )
		return iLists != iCount ? VEX_ATTR_NONE : bNarrow ? VEX_ATTR_UINT32SET : VEX_ATTR_INT64SET;
	// A single fraction makes the whole attribute a float, whatever the width of the rest: 1 and
	// 2.5 give float, 1 and -1 give bigint, 1 and 2 give integer. An object without values ends
	// here as integer too.
	return iFractions ? VEX_ATTR_FLOAT : bNarrow ? VEX_ATTR_INTEGER : VEX_ATTR_BIGINT;
}

/// The words of a value as an update has them.
static bool AddValue ( const cJSON * pValue, EVexAttr eType, vex::Vector_T<uint32_t> & dPool )
{
	// Floats are handled first and stored as their 32 bits; a whole number among them is read from
	// m_iValue. Returns false for a value or list item that isn't an integer where one is needed,
	// possibly with words already in the pool.
	int64_t iValue = 0;
	if ( eType == VEX_ATTR_FLOAT )
		dPool.Add (
			std::bit_cast<uint32_t> ( float ( cJSON_IsInteger ( pValue ) ? pValue->m_iValue : pValue->m_fValue ) ) );
	else if ( cJSON_IsArray ( pValue ) )
	{
		// The length counts words, not numbers, and each number takes two words even when the type
		// is the narrow set: [3,5] becomes 4, 3, 0, 5, 0.
		dPool.Add ( uint32_t ( cJSON_GetArraySize ( pValue ) * 2 ) );
		for ( const cJSON * pItem = pValue->m_pChild; pItem; pItem = pItem->m_pNext )
		{
			if ( !IntegerOf ( pItem, iValue ) )
				return false;
			AddWide ( iValue, dPool );
		}
	}
	else if ( !IntegerOf ( pValue, iValue ) )
		return false;
	else if ( eType == VEX_ATTR_BIGINT )
		AddWide ( iValue, dPool );
	else
		dPool.Add ( uint32_t ( iValue ) );
	return true;
}

/// An update has the same attributes for each of its documents, so each attribute makes one of its own.
static bool UpdateOne ( CVexIndex & tIndex, const cJSON * pAttr, CVexAttrUpdate & tUpdate, int & iUpdated,
	CVexString & sError, CVexString & sWarning )
{
	const auto fnFail = [&] {
		return vexFail ( sError, "the values of '%s' must be numbers or lists of them, by document id", pAttr->m_sKey );
	};
	if ( !cJSON_IsObject ( pAttr ) )
		return fnFail ();
	// A missing type isn't refused at once. It can only come from an object with at least one
	// value, so the loop below is sure to meet it and fail.
	const EVexAttr eType = TypeOf ( pAttr );
	tUpdate.m_dAttributes.Add ( pAttr->m_sKey );
	vexColumnToLowercase ( const_cast<char *> ( tUpdate.m_dAttributes.Last ().cstr () ) );
	tUpdate.m_dTypes.Add ( eType );
	for ( const cJSON * pValue = pAttr->m_pChild; pValue; pValue = pValue->m_pNext )
	{
		char * pEnd;
		tUpdate.m_dDocids.Add ( strtoull ( pValue->m_sKey, &pEnd, 10 ) );
		tUpdate.m_dRows.Add ( nullptr );
		// Ids, rows and offsets grow in step, one entry for each document. The offset is the
		// pool's length before the value is added: after a first list [3,5], which takes five
		// words, the second document starts at 5.
		tUpdate.m_dRowOffset.Add ( int ( tUpdate.m_dPool.GetLength () ) );
		// The whole key has to be a number: "12x" leaves pEnd at the x, and an empty key leaves it
		// at the start.
		if ( eType == VEX_ATTR_NONE || *pEnd || pEnd == pValue->m_sKey || !AddValue ( pValue, eType, tUpdate.m_dPool ) )
			return fnFail ();
	}
	const int iDone = tIndex.UpdateAttributes ( tUpdate, -1, sError, sWarning );
	iUpdated += iDone < 0 ? 0 : iDone;
	return iDone >= 0;
}

static bool Update ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	const cJSON * pValues = tRequest.Object ( "values" );
	const bool bStrict = tRequest.Flag ( "strict" );
	const bool bIgnore = tRequest.Flag ( "ignore_nonexistent" );
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.OpenToChange ( sName, sError ) : nullptr;
	if ( !pServed )
		return false;
	int iUpdated = 0;
	CVexString sWarning;
	// Attributes are applied one after another, and nothing here takes back the earlier ones when
	// a later one fails. The counts are summed, so a document changed in two attributes can count
	// twice.
	for ( const cJSON * pAttr = pValues ? pValues->m_pChild : nullptr; pAttr; pAttr = pAttr->m_pNext )
	{
		CVexAttrUpdate tUpdate;
		tUpdate.m_bStrict = bStrict;
		tUpdate.m_bIgnoreNonexistent = bIgnore;
		if ( !UpdateOne ( *pServed->m_pIndex, pAttr, tUpdate, iUpdated, sError, sWarning ) )
			return false;
	}
	tAnswer.AddNum ( "updated", iUpdated );
	if ( !sWarning.IsEmpty () )
		tAnswer.AddStr ( "warning", sWarning );
	return true;
}

static bool Save ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.OpenToChange ( sName, sError ) : nullptr;
	return pServed && pServed->m_pIndex->SaveAttributes ( sError );
}

/// Types are named as in the keys of the configuration.
static EVexAttr AttrTypeByName ( const CVexString & sType )
{
	// A name that isn't in the table gives VEX_ATTR_NONE, which AddAttribute reports as an unknown
	// type.
	static constexpr struct
	{
		const char * m_sName;
		EVexAttr m_eType;
	} dTypes[] = { { "uint", VEX_ATTR_INTEGER }, { "timestamp", VEX_ATTR_TIMESTAMP }, { "bool", VEX_ATTR_BOOL },
		{ "float", VEX_ATTR_FLOAT }, { "bigint", VEX_ATTR_BIGINT }, { "string", VEX_ATTR_STRING },
		{ "json", VEX_ATTR_JSON }, { "multi", VEX_ATTR_UINT32SET }, { "multi_64", VEX_ATTR_INT64SET } };
	for ( const auto & tType : dTypes )
		if ( sType == tType.m_sName )
			return tType.m_eType;
	return VEX_ATTR_NONE;
}

static bool AddAttribute ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	CVexString sAttr = tRequest.Text ( "name" );
	const CVexString sType = tRequest.Text ( "type" );
	const EVexAttr eType = AttrTypeByName ( sType );
	// The failure is noted in the request instead of returned, so that Finish below reports it and
	// the index is never opened.
	if ( eType == VEX_ATTR_NONE )
		tRequest.Fail ( vexFormat ( "unknown type '%s'", sType.scstr () ) );
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.OpenToChange ( sName, sError ) : nullptr;
	// Lowered as UpdateOne does with its names, so the case used in a request makes no difference.
	sAttr.ToLower ();
	return pServed && pServed->m_pIndex->AddRemoveAttribute ( true, sAttr, eType, sError );
}

static bool DropAttribute ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	CVexString sAttr = tRequest.Text ( "name" );
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.OpenToChange ( sName, sError ) : nullptr;
	sAttr.ToLower ();
	// The flag false asks for removal, where no type is needed.
	return pServed && pServed->m_pIndex->AddRemoveAttribute ( false, sAttr, VEX_ATTR_NONE, sError );
}

static bool KillList ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c &, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	vex::Vector_T<int64_t> dIds;
	tRequest.Integers ( "ids", dIds );
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.OpenToChange ( sName, sError ) : nullptr;
	if ( !pServed )
		return false;
	CVexIndex & tIndex = *pServed->m_pIndex;
	// Ids are read as signed numbers and passed on as unsigned ones of the same width; the
	// language allows this access, and the bits stay as they are.
	if ( tIndex.ReplaceKillList ( reinterpret_cast<const uint64_t *> ( dIds.Begin () ), int ( dIds.GetLength () ) ) )
		return true;
	return vexFail ( sError, "%s", tIndex.GetLastError ().scstr () );
}

std::span<const Operation_t> ChangeOperations ()
{
	// The array is static because the returned span only points to it and is used after the call.
	static constexpr Operation_t dOperations[] = {
		{ "check", Check },
		{ "status", Status },
		{ "update", Update },
		{ "save", Save },
		{ "add_attribute", AddAttribute },
		{ "drop_attribute", DropAttribute },
		{ "kill_list", KillList },
	};
	return dOperations;
}
