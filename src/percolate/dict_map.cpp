#include "percolate/dict_map.h"

#include "base/checksum.h"
#include "text/dictionary/dictionary.h"

#include <algorithm>
#include <cstring>

void DictMap_t::Add ( const char * sKeyword, uint64_t uWordID, const char * sTerm )
{
	const uint64_t uKeyword = vexFNV64 ( sKeyword );
	int64_t iPlace = 0;
	while ( iPlace < m_dTerms.GetLength () && m_dTerms[iPlace].m_uKeyword < uKeyword )
		iPlace++;
	const int iLength = std::min ( int ( strlen ( sTerm ) ), VEX_WORD_BUFFER - 1 );
	m_dTerms.Insert ( iPlace, { uKeyword, uWordID, int ( m_dTexts.GetLength () ), iLength } );
	m_dTexts.Append ( { sTerm, iLength } );
	m_dTexts.Add ( '\0' );
}

const DictMap_t::DictTerm_t * DictMap_t::Find ( const char * sKeyword ) const
{
	const uint64_t uKeyword = vexFNV64 ( sKeyword );
	for ( const DictTerm_t & tTerm : m_dTerms )
		if ( tTerm.m_uKeyword >= uKeyword )
			return tTerm.m_uKeyword == uKeyword ? &tTerm : nullptr;
	return nullptr;
}

uint64_t DictMap_t::GetTerm ( uint8_t * pWord ) const
{
	const DictTerm_t * pTerm = Find ( reinterpret_cast<const char *> ( pWord ) );
	if ( !pTerm )
		return 0;
	if ( pTerm->m_iLength )
		memcpy ( pWord, m_dTexts.Begin () + pTerm->m_iOffset, size_t ( pTerm->m_iLength ) );
	pWord[pTerm->m_iLength] = 0;
	return pTerm->m_uWordID;
}
