#include "sort/match_conversion.h"

#include "base/json/bson_reader.h"
#include "index/packed_attrs.h"

MatchesToNewSchema_c::MatchesToNewSchema_c ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
	: m_pOldSchema ( pOldSchema ), m_pNewSchema ( pNewSchema )
{
	for ( int i = 0; i < pOldSchema->GetAttrsCount (); i++ )
		m_dNewIndexes.Add ( pNewSchema->GetAttrIndex ( pOldSchema->GetAttr ( i ).m_sName.cstr () ) );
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
	memcpy ( pOut, pPool + uOffset, iSize );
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
	tNew.Reset ( m_pNewSchema->GetDynamicSize () );
	for ( int i = 0; i < m_dNewIndexes.GetLength (); i++ )
	{
		if ( m_dNewIndexes[i] < 0 )
			continue;
		const CVexColumnInfo & tOld = m_pOldSchema->GetAttr ( i );
		const CVexColumnInfo & tCol = m_pNewSchema->GetAttr ( m_dNewIndexes[i] );
		uint64_t uValue = pMatch->GetAttr ( tOld.m_tLocator );
		if ( tOld.m_eAttrType != tCol.m_eAttrType )
		{
			const uint8_t * pPacked = nullptr;
			if ( tOld.m_eAttrType == VEX_ATTR_STRING || tOld.m_eAttrType == VEX_ATTR_JSON )
				pPacked = PackString ( uint32_t ( uValue ), pStrings );
			else if ( tOld.m_eAttrType == VEX_ATTR_JSON_FIELD )
				pPacked = PackJsonField ( uValue, pStrings );
			else if ( vexIsMvaAttr ( tOld.m_eAttrType ) )
				pPacked = PackMva ( pMatch->GetAttrMVA ( tOld.m_tLocator, pMvaPool, bArenaProhibit ) );
			uValue = reinterpret_cast<uint64_t> ( pPacked );
		}
		tNew.SetAttr ( tCol.m_tLocator, uValue );
	}
	for ( const VexStringSorterRemap_t & tRemap : m_dRemapStrings )
		tNew.SetAttr ( tRemap.m_tDst, tNew.GetAttr ( tRemap.m_tSrc ) );

	// blocks that the old row owned are the new row's now
	pMatch->m_pStatic = nullptr;
	std::swap ( pMatch->m_pDynamic, tNew.m_pDynamic );
}
