/*
 * Finds the dictionary checkpoints whose words contain an infix. A caller first cuts the infix
 * with vexGetInfixLength to what a key can hold; vexLookupInfixCheckpoints then picks one block by
 * binary search and decodes its keys, each built on the one before, until one matches.
 */
#include "base/reader.h"
#include "base/utf8_text.h"
#include "text/dictionary/infix_builder.h"

#include <algorithm>

static constexpr int MAX_INFIX_BYTES = 20;

int vexGetInfixLength ( const char * sInfix, int iBytes, int iInfixCodepointBytes )
{
	if ( iInfixCodepointBytes == 1 )
		return std::min ( iBytes, MAX_INFIX_CHARS );
	// longer infixes than this were left out
	const int iRoom = iInfixCodepointBytes == 2 ? 12 : MAX_INFIX_BYTES;
	int iLength = 0;
	for ( int i = 0; i < MAX_INFIX_CHARS && iLength < iBytes; i++ )
	{
		int iChar = vexUtf8CharBytes ( uint8_t ( sInfix[iLength] ) );
		// Room is counted in bytes but only whole characters are taken: of six four-byte
		// characters, 24 bytes, at most five fit into 20.
		if ( iLength + iChar > std::min ( iRoom, iBytes ) )
			break;
		iLength += iChar;
	}
	return iLength;
}

/// The end of iChars characters from pStart on, inside the text.
static int SkipChars ( const uint8_t * pStart, int iLength, int iChars, bool bBytes )
{
	int i = 0;
	for ( ; iChars && i < iLength; iChars-- )
		i += bBytes ? 1 : vexUtf8CharBytes ( pStart[i] );
	// A last character whose bytes are cut off steps past the end: a two-byte one that starts at 4
	// of 5 gives 6, brought back to 5.
	return std::min ( i, iLength );
}

bool vexLookupInfixCheckpoints ( const char * sInfix, int iBytes, const uint8_t * pData, int64_t iSize,
	const vex::Vector_T<InfixBlock_t> & dInfixBlocks, int iInfixCodepointBytes, vex::Vector_T<uint32_t> & dCheckpoints )
{
	CVexString sKey ( std::string_view ( sInfix, size_t ( iBytes ) ) );
	// the last block that begins at or before the infix
	const InfixBlock_t * pBlock = std::upper_bound ( dInfixBlocks.begin (), dInfixBlocks.end (), sKey.scstr (),
		[] ( const char * sText, const InfixBlock_t & tBlock ) { return strcmp ( sText, tBlock.m_sInfix ) < 0; } );
	if ( pBlock == dInfixBlocks.begin () || pBlock[-1].m_iOffset >= iSize )
		return false;

	const bool bBytes = iInfixCodepointBytes == 1;
	const uint8_t * p = pData + pBlock[-1].m_iOffset;
	const uint8_t * pEnd = pData + iSize;
	uint8_t sFound[MAX_INFIX_BYTES + 4];
	int iFound = 0;
	while ( p < pEnd && *p )
	{
		// The high four bits count characters kept from the previous key, the low four those that
		// follow: 0x42 keeps four and reads two.
		int iPrefix = SkipChars ( sFound, iFound, *p >> 4, bBytes );
		int iRest = SkipChars ( p + 1, int ( std::min<int64_t> ( pEnd - p - 1, INT32_MAX ) ), *p & 15, bBytes );
		p++;
		if ( iPrefix + iRest > int ( sizeof ( sFound ) ) )
			return false;
		memcpy ( sFound + iPrefix, p, iRest );
		iFound = iPrefix + iRest;
		p += iRest;

		// Checked ahead because vexUnzipInt is given no end to stop at.
		if ( pEnd - p < 10 )
			return false;
		uint32_t uList = vexUnzipInt ( p );
		if ( uList > uint64_t ( pEnd - p ) )
			return false;
		const uint8_t * pListEnd = p + uList;
		if ( iFound == iBytes && !memcmp ( sFound, sInfix, iBytes ) )
		{
			// The list holds differences: 3, 2, 4 stand for checkpoints 3, 5 and 9.
			uint32_t uCheckpoint = 0;
			while ( p < pListEnd )
				dCheckpoints.Add ( uCheckpoint += vexUnzipInt ( p ) );
			return true;
		}
		p = pListEnd;
	}
	return false;
}
