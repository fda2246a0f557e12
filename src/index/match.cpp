/*
 * Keeps the dynamic row of a match and finds its multi-value lists in the pool or the arena. The
 * row is allocated once and then reused, so later calls must not ask for more words.
 */
#include "index/match.h"

#include <cstring>
#include <utility>

std::atomic<uint32_t *> g_pMvaArena{ nullptr };
std::atomic<int64_t> g_iMvaArenaWords{ 0 };

void CVexMatch::Reset ( int iDynamicWords )
{
	m_uDocID = 0;
	if ( !m_pDynamic && iDynamicWords > 0 )
		m_pDynamic = new uint32_t[iDynamicWords]();
}

void CVexMatch::Combine ( const CVexMatch & tSource, int iDynamicWords )
{
	bool bSelf = this == &tSource;
	if ( !bSelf )
	{
		m_uDocID = tSource.m_uDocID;
		m_iWeight = tSource.m_iWeight;
		m_pStatic = tSource.m_pStatic;
		m_iTag = tSource.m_iTag;
	}
	if ( iDynamicWords <= 0 )
		return;
	if ( !m_pDynamic )
		m_pDynamic = new uint32_t[iDynamicWords];
	// This copies addresses in the row too, not what they point to.
	if ( !bSelf )
		memcpy ( m_pDynamic, tSource.m_pDynamic, iDynamicWords * sizeof ( uint32_t ) );
}

const uint32_t * CVexMatch::GetAttrMVA (
	const CVexAttrLocator & tLoc, const uint32_t * pPool, bool bArenaProhibit ) const
{
	uint32_t uOffset = uint32_t ( GetAttr ( tLoc ) );
	// Offset 0 stands for no list.
	if ( !uOffset )
		return nullptr;
	// 0x80000005 means word 5 of the arena, but with bArenaProhibit it is a plain pool offset.
	return vexIsArenaList ( uOffset, bArenaProhibit ) ? g_pMvaArena + ( uOffset & ~MVA_ARENA_FLAG ) : pPool + uOffset;
}
