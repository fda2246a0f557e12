/*
 * Compares two texts under a chosen collation and returns an int whose sign gives their order.
 * CmpFn() picks one of four comparers with the same signature, and they all start with
 * UnpackString(), so that the rest of each body works on a plain pointer and length whatever the
 * storage was. Three of them compare the common length and then let the shorter text come first;
 * the UTF-8 one walks both texts code point by code point.
 */
#include "query/collation.h"

#include "base/utf8_text.h"
#include "index/packed_attrs.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

void UnpackString ( const uint8_t *& pStr, int & iLen, StringSource_e eSource )
{
	// PLAIN matches neither branch, so the caller's length stands. A null STATIC pointer is not
	// unpacked and ends up as the empty text below.
	if ( pStr && eSource == StringSource_e::STATIC )
		iLen = vexUnpackStr ( pStr, &pStr );
	else if ( eSource == StringSource_e::PACKED )
		iLen = vexUnpackPtrAttr ( pStr, &pStr );
	if ( !pStr )
	{
		pStr = reinterpret_cast<const uint8_t *> ( "" );
		iLen = 0;
	}
}

static const char * Text ( const uint8_t * pStr )
{
	return reinterpret_cast<const char *> ( pStr );
}

int vexCollateBinary ( const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 )
{
	UnpackString ( pStr1, iLen1, eSource );
	UnpackString ( pStr2, iLen2, eSource );
	const int iRes = memcmp ( pStr1, pStr2, size_t ( std::min ( iLen1, iLen2 ) ) );
	// "ab" against "abc": two equal bytes, then 2 - 3 gives -1.
	return iRes ? iRes : iLen1 - iLen2;
}

int vexCollateLibcCI ( const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 )
{
	UnpackString ( pStr1, iLen1, eSource );
	UnpackString ( pStr2, iLen2, eSource );
	const int iRes = strncasecmp ( Text ( pStr1 ), Text ( pStr2 ), size_t ( std::min ( iLen1, iLen2 ) ) );
	return iRes ? iRes : iLen1 - iLen2;
}

int vexCollateLibcCS ( const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 )
{
	UnpackString ( pStr1, iLen1, eSource );
	UnpackString ( pStr2, iLen2, eSource );
	// strcoll() needs closing zeros. Only the common length is compared by the locale; stored orders rely on that.
	const size_t uCommon = size_t ( std::min ( iLen1, iLen2 ) );
	char dShort[2][1024];
	vex::Vector_T<char> dLong;
	char * pCopy1 = dShort[0];
	char * pCopy2 = dShort[1];
	// 1023 common bytes still fit with their zero. From 1024 on, one heap block holds both copies:
	// 2050 bytes, the second copy at 1025.
	if ( uCommon >= sizeof ( dShort[0] ) )
	{
		dLong.Resize ( 2 * int64_t ( uCommon + 1 ) );
		pCopy1 = dLong.Begin ();
		pCopy2 = pCopy1 + uCommon + 1;
	}
	memcpy ( pCopy1, pStr1, uCommon );
	memcpy ( pCopy2, pStr2, uCommon );
	pCopy1[uCommon] = pCopy2[uCommon] = '\0';
	const int iRes = strcoll ( pCopy1, pCopy2 );
	return iRes ? iRes : iLen1 - iLen2;
}

int vexUTF8DecodeWithin ( const uint8_t *& pText, const uint8_t * pEnd )
{
	static constexpr ptrdiff_t LONGEST = 4;
	// With four bytes left even the longest sequence ends in time, so only a shorter tail needs
	// the zero-filled copy.
	if ( *pText < 0x80 || pEnd - pText >= LONGEST )
		return vexUTF8Decode ( pText );
	uint8_t dTail[LONGEST] = {};
	memcpy ( dTail, pText, size_t ( pEnd - pText ) );
	const uint8_t * pTail = dTail;
	const int iCode = vexUTF8Decode ( pTail );
	pText += pTail - dTail;
	return iCode;
}

int vexCollateUtf8GeneralCI (
	const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 )
{
	UnpackString ( pStr1, iLen1, eSource );
	UnpackString ( pStr2, iLen2, eSource );
	const uint8_t * pEnd1 = pStr1 + iLen1;
	const uint8_t * pEnd2 = pStr2 + iLen2;
	while ( pStr1 < pEnd1 && pStr2 < pEnd2 )
	{
		const int iCode1 = vexUTF8DecodeWithin ( pStr1, pEnd1 );
		const int iCode2 = vexUTF8DecodeWithin ( pStr2, pEnd2 );
		// A zero ends the comparison, whatever follows it: two zeros are equal, otherwise the side
		// with the zero comes first.
		if ( !iCode1 || !iCode2 )
			return iCode1 == iCode2 ? 0 : iCode1 ? 1 : -1;
		if ( iCode1 == iCode2 )
			continue;
		const int iFold1 = FoldUtf8GeneralCI ( iCode1 );
		const int iFold2 = FoldUtf8GeneralCI ( iCode2 );
		if ( iFold1 != iFold2 )
			return iFold1 - iFold2;
	}
	return pStr1 < pEnd1 ? 1 : pStr2 < pEnd2 ? -1 : 0;
}

VexStringCmp_fn CmpFn ( EVexCollation eCollation )
{
	switch ( eCollation )
	{
	case VEX_COLLATION_LIBC_CI: return vexCollateLibcCI;
	case VEX_COLLATION_LIBC_CS: return vexCollateLibcCS;
	case VEX_COLLATION_UTF8_GENERAL_CI: return vexCollateUtf8GeneralCI;
	default: return vexCollateBinary;
	}
}
