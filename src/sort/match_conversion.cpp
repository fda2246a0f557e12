/*
 * Rebuilds the row of a match for a schema whose values no longer point into an index. The
 * constructor pairs the columns of both schemas by name once, and Process() then uses these pairs
 * for each match. A column whose type changes has its pool value copied into a block by one of the
 * Pack functions, which return null for a missing or unusable value; other columns are copied as
 * they are.
 */
#include "sort/match_conversion.h"

#include "base/json/bson_reader.h"
#include "index/json_update.h"
#include "index/packed_attrs.h"

MatchesToNewSchema_c::MatchesToNewSchema_c ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
	: m_iDynamicWords ( pNewSchema->GetDynamicSize () )
{
	for ( int i = 0; i < pOldSchema->GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tOld = pOldSchema->GetAttr ( i );
		const int iNew = pNewSchema->GetAttrIndex ( tOld.m_sName.cstr () );
		if ( iNew < 0 )
			continue;
		const CVexColumnInfo & tNew = pNewSchema->GetAttr ( iNew );
		// A string column that becomes a pointer column differs in type and is packed. One that
		// held a pointer already keeps its type, so the pointer itself moves over.
		m_dColumns.Add ( { tOld.m_tLocator, tNew.m_tLocator, tOld.m_eAttrType, tOld.m_eAttrType != tNew.m_eAttrType } );
	}
	vexSortGetStringRemap ( *pNewSchema, *pNewSchema, m_dRemapStrings );
}

// What a damaged row names outside of the pools is empty.
using StringPool_t = VecTraits_T<const uint8_t>;

static uint8_t * PackString ( uint32_t uOffset, StringPool_t dPool )
{
	StringPool_t dText;
	return uOffset && vexGetPoolValue ( dPool, uOffset, dText )
			   ? vexPackPtrAttr ( dText.Begin (), int ( dText.GetLength () ) )
			   : nullptr;
}

static uint8_t * PackJson ( uint32_t uOffset, StringPool_t dPool )
{
	StringPool_t dJson;
	if ( !uOffset || !vexGetPoolValue ( dPool, uOffset, dJson ) || dJson.IsEmpty () )
		return nullptr;
	uint8_t * pOut;
	uint8_t * pPacked = vexPackPtrAttr ( int ( dJson.GetLength () ), &pOut );
	vexCopyJson ( pOut, dJson.Begin (), int ( dJson.GetLength () ) );
	return pPacked;
}

/// The type of a value within a JSON attribute comes before its bytes.
static uint8_t * PackJsonField ( uint64_t uValue, StringPool_t dPool )
{
	// The low 32 bits are the place in the pool, the next 8 the type.
	const uint32_t uOffset = uint32_t ( uValue );
	const EVexJsonType eType = EVexJsonType ( uValue >> 32 & 0xFF );
	// these take no bytes, so the place of the last one may be the end of the pool
	const bool bNoBytes = eType == VEX_JSON_TRUE || eType == VEX_JSON_FALSE;
	// In a pool of 9 bytes, true may lie at 9, as 9 < 9 + 1, but a 32-bit number may not.
	if ( !uOffset || uOffset >= dPool.GetLength () + bNoBytes || eType == VEX_JSON_NULL )
		return nullptr;
	const uint8_t * pValue = dPool.Begin () + uOffset;
	const int iSize = vexJsonNodeSize ( eType, pValue );
	// A 32-bit number at 6 of 9 bytes needs 4 and has 3, so it is refused.
	if ( iSize < 0 || iSize > dPool.end () - pValue )
		return nullptr;
	uint8_t * pOut;
	uint8_t * pPacked = vexPackPtrAttr ( iSize + 1, &pOut );
	*pOut++ = eType;
	vexCopyJson ( pOut, pValue, iSize );
	return pPacked;
}

static uint8_t * PackMva ( uint32_t uOffset, VecTraits_T<const uint32_t> dPool, bool bArenaProhibit )
{
	// A flagged offset counts from the start of the shared arena, so the pool is exchanged and the
	// flag removed before the lookup.
	if ( vexIsArenaList ( uOffset, bArenaProhibit ) )
	{
		dPool = { g_pMvaArena, g_iMvaArenaWords };
		uOffset &= ~MVA_ARENA_FLAG;
	}
	VecTraits_T<const uint32_t> dList;
	return uOffset && vexGetPoolList ( dPool, uOffset, dList )
			   ? vexPackPtrAttr (
					 reinterpret_cast<const uint8_t *> ( dList.Begin () ), int ( dList.GetLengthBytes () ) )
			   : nullptr;
}

void MatchesToNewSchema_c::Process ( CVexMatch * pMatch )
{
	const VecTraits_T<const uint32_t> dMva = GetMVAPool ( pMatch );
	const StringPool_t dStrings = GetStringPool ( pMatch );
	const bool bArenaProhibit = GetArenaProhibitFlag ( pMatch );

	// attributes that only the new schema has stay 0
	CVexMatch tNew;
	tNew.Reset ( m_iDynamicWords );
	for ( const Column_t & tColumn : m_dColumns )
	{
		uint64_t uValue = pMatch->GetAttr ( tColumn.m_tFrom );
		if ( tColumn.m_bPacked )
		{
			const uint8_t * pPacked = nullptr;
			if ( tColumn.m_eFrom == VEX_ATTR_STRING )
				pPacked = PackString ( uint32_t ( uValue ), dStrings );
			else if ( tColumn.m_eFrom == VEX_ATTR_JSON )
				pPacked = PackJson ( uint32_t ( uValue ), dStrings );
			else if ( tColumn.m_eFrom == VEX_ATTR_JSON_FIELD )
				pPacked = PackJsonField ( uValue, dStrings );
			else if ( vexIsMvaAttr ( tColumn.m_eFrom ) )
				pPacked = PackMva ( uint32_t ( uValue ), dMva, bArenaProhibit );
			// Null becomes 0, which is how the new row says that there is no value.
			uValue = reinterpret_cast<uint64_t> ( pPacked );
		}
		tNew.SetAttr ( tColumn.m_tTo, uValue );
	}
	// Has to follow the loop, since it copies pointers to blocks made there. Source and target
	// then share one block.
	for ( const VexStringSorterRemap_t & tRemap : m_dRemapStrings )
		tNew.SetAttr ( tRemap.m_tDst, tNew.GetAttr ( tRemap.m_tSrc ) );

	// blocks that the old row owned are the new row's now
	pMatch->m_pStatic = nullptr;
	// The old array goes to tNew, which frees it at the end of this call. Id, weight and tag of
	// the match stay untouched.
	std::swap ( pMatch->m_pDynamic, tNew.m_pDynamic );
}
