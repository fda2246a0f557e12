/*
 * Keeps the terms of a query sorted by a hash of the keyword, with their texts joined in one
 * buffer. Add() fills both and Find() serves the two lookups, so a keyword must be asked for with
 * the flag that it was added with.
 */
#include "percolate/dict_map.h"

#include "base/checksum.h"
#include "query/query_keyword.h"
#include "text/dictionary/dictionary.h"

#include <algorithm>
#include <cstring>

uint64_t DictMap_t::GetKey ( const char * sKeyword, bool bMorphed )
{
	// The lowest bit of the hash gives way to the flag.
	return ( vexFNV64 ( sKeyword ) & ~uint64_t ( 1 ) ) | bMorphed;
}

void DictMap_t::Add ( const XQKeyword_t & tWord, uint64_t uWordID, const char * sTerm )
{
	const uint64_t uKeyword = GetKey ( tWord.m_sWord.cstr (), tWord.m_bMorphed );
	int64_t iPlace = 0;
	while ( iPlace < m_dTerms.GetLength () && m_dTerms[iPlace].m_uKeyword < uKeyword )
		iPlace++;
	const int iLength = std::min ( int ( strlen ( sTerm ) ), VEX_WORD_BUFFER - 1 );
	// The text begins where the buffer ends now: after "cat" alone the next offset is 4, since the
	// zero byte counts too.
	m_dTerms.Insert ( iPlace, { uKeyword, uWordID, int ( m_dTexts.GetLength () ), iLength } );
	m_dTexts.Append ( { sTerm, iLength } );
	m_dTexts.Add ( '\0' );
}

const DictMap_t::DictTerm_t * DictMap_t::Find ( const char * sKeyword, bool bMorphed ) const
{
	const uint64_t uKeyword = GetKey ( sKeyword, bMorphed );
	for ( const DictTerm_t & tTerm : m_dTerms )
		if ( tTerm.m_uKeyword >= uKeyword )
			return tTerm.m_uKeyword == uKeyword ? &tTerm : nullptr;
	return nullptr;
}

const char * DictMap_t::FindTerm ( const XQKeyword_t & tWord ) const
{
	const DictTerm_t * pTerm = Find ( tWord.m_sWord.scstr (), tWord.m_bMorphed );
	// Points into the buffer, so a later Add() may leave it dangling.
	return pTerm ? m_dTexts.Begin () + pTerm->m_iOffset : nullptr;
}

uint64_t DictMap_t::GetTerm ( uint8_t * pWord, bool bMorphed ) const
{
	const DictTerm_t * pTerm = Find ( reinterpret_cast<const char *> ( pWord ), bMorphed );
	if ( !pTerm )
		return 0;
	if ( pTerm->m_iLength )
		memcpy ( pWord, m_dTexts.Begin () + pTerm->m_iOffset, size_t ( pTerm->m_iLength ) );
	pWord[pTerm->m_iLength] = 0;
	return pTerm->m_uWordID;
}
