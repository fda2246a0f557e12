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
		m_dColumns.Add ( { tOld.m_tLocator, tNew.m_tLocator, tOld.m_eAttrType, tOld.m_eAttrType != tNew.m_eAttrType } );
	}
	vexSortGetStringRemap ( *pNewSchema, *pNewSchema, m_dRemapStrings );
}

static uint8_t * PackString ( uint32_t uOffset, const uint8_t * pPool )
{
	if ( !uOffset )
		return nullptr;
	const uint8_t * pText;
	int iLength = vexUnpackStr ( pPool + uOffset, &pText );
	return vexPackPtrAttr ( pText, iLength );
}

static uint8_t * PackJson ( uint32_t uOffset, const uint8_t * pPool )
{
	const uint8_t * pJson;
	const int iSize = uOffset ? vexUnpackStr ( pPool + uOffset, &pJson ) : 0;
	if ( !iSize )
		return nullptr;
	uint8_t * pOut;
	uint8_t * pPacked = vexPackPtrAttr ( iSize, &pOut );
	vexCopyJson ( pOut, pJson, iSize );
	return pPacked;
}

/// The type of a value within a JSON attribute comes before its bytes.
static uint8_t * PackJsonField ( uint64_t uValue, const uint8_t * pPool )
{
	const uint32_t uOffset = uint32_t ( uValue );
	const EVexJsonType eType = EVexJsonType ( uValue >> 32 & 0xFF );
	if ( !uOffset || eType == VEX_JSON_NULL )
		return nullptr;
	const int iSize = vexJsonNodeSize ( eType, pPool + uOffset );
	uint8_t * pOut;
	uint8_t * pPacked = vexPackPtrAttr ( iSize + 1, &pOut );
	*pOut++ = eType;
	vexCopyJson ( pOut, pPool + uOffset, iSize );
	return pPacked;
}

static uint8_t * PackMva ( const uint32_t * pMva )
{
	return pMva ? vexPackPtrAttr ( reinterpret_cast<const uint8_t *> ( pMva + 1 ), int ( *pMva * sizeof ( *pMva ) ) )
				: nullptr;
}

void MatchesToNewSchema_c::Process ( CVexMatch * pMatch )
{
	const uint32_t * pMvaPool = GetMVAPool ( pMatch );
	const uint8_t * pStrings = GetStringPool ( pMatch );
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
				pPacked = PackString ( uint32_t ( uValue ), pStrings );
			else if ( tColumn.m_eFrom == VEX_ATTR_JSON )
				pPacked = PackJson ( uint32_t ( uValue ), pStrings );
			else if ( tColumn.m_eFrom == VEX_ATTR_JSON_FIELD )
				pPacked = PackJsonField ( uValue, pStrings );
			else if ( vexIsMvaAttr ( tColumn.m_eFrom ) )
				pPacked = PackMva ( pMatch->GetAttrMVA ( tColumn.m_tFrom, pMvaPool, bArenaProhibit ) );
			uValue = reinterpret_cast<uint64_t> ( pPacked );
		}
		tNew.SetAttr ( tColumn.m_tTo, uValue );
	}
	for ( const VexStringSorterRemap_t & tRemap : m_dRemapStrings )
		tNew.SetAttr ( tRemap.m_tDst, tNew.GetAttr ( tRemap.m_tSrc ) );

	// blocks that the old row owned are the new row's now
	pMatch->m_pStatic = nullptr;
	std::swap ( pMatch->m_pDynamic, tNew.m_pDynamic );
}
