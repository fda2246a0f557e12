// How texts compare: string filters, string expressions and the order of matches follow the collation of their query.

#pragma once

#include "index/match_sorter.h"
#include "index/query_modes.h"
#include "query/fold_table.h"

/// Byte by byte.
int vexCollateBinary ( const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 );
/// Without regard to case, in the process's locale.
int vexCollateLibcCI ( const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 );
/// By the order of the process's locale.
int vexCollateLibcCS ( const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 );
/// Without regard to case and accents, in any locale.
int vexCollateUtf8GeneralCI (
	const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 );

VexStringCmp_fn CmpFn ( EVexCollation eCollation );

/// From a stored value to its text; a plain one stays as it is. A null pointer becomes an empty text.
void UnpackString ( const uint8_t *& pStr, int & iLen, StringSource_e eSource );

/// Decodes one code point before the end and advances past it. A sequence that the end cuts gives 0; -1 for bytes that
/// are no sequence. Stored strings have no closing zero, so vexUTF8Decode() alone could run into the next one.
int vexUTF8DecodeWithin ( const uint8_t *& pText, const uint8_t * pEnd );

/// What stands for a code point in the collation utf8_general_ci.
inline int FoldUtf8GeneralCI ( int iCode )
{
	if ( iCode < 0 || iCode > 0xFFFF )
		return iCode;
	const uint8_t uPage = g_tFoldTable.m_dPageOfBlock[iCode >> 8];
	return uPage == FoldTable_t::NO_PAGE ? iCode : g_tFoldTable.m_dPages[uPage][iCode & 0xFF];
}
