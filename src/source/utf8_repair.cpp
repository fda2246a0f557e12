/*
 * Checks, repairs and shortens UTF-8 text byte by byte. vexIsUTF8() compares bit masks of 16 bytes
 * at a time and looks at the shape of sequences only, while vexRepairUTF8() decodes each one and
 * judges its code as well. Repairs write blanks in place, so lengths and offsets stay as they
 * were. A caller that repairs a stream in pieces must put the part not yet complete in front of
 * the next piece.
 */
#include "source/utf8_repair.h"

#include "base/utf8_text.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

static constexpr size_t BLOCK = 16;

/// One bit for each byte of a block that is not below uLeast.
static uint32_t FindBytes ( const uint8_t * pBlock, uint8_t uLeast )
{
#ifdef __SSE2__
	const __m128i dBytes = _mm_loadu_si128 ( reinterpret_cast<const __m128i *> ( pBlock ) );
	// SSE2 compares bytes for order only as signed. The larger of a byte and uLeast equals the
	// byte just when the byte is not below uLeast.
	const __m128i dHigher = _mm_max_epu8 ( dBytes, _mm_set1_epi8 ( char ( uLeast ) ) );
	return uint32_t ( _mm_movemask_epi8 ( _mm_cmpeq_epi8 ( dHigher, dBytes ) ) );
#else
	uint32_t uFound = 0;
	for ( size_t i = 0; i < BLOCK; i++ )
		uFound |= uint32_t ( pBlock[i] >= uLeast ) << i;
	return uFound;
#endif
}

bool vexIsUTF8 ( std::string_view sText )
{
	uint32_t uDue = 0; // bytes that must go on with a character
	while ( true )
	{
		// A text of exactly 16 bytes still gets an empty last block. Its zeros, like those behind
		// a shorter rest, reveal a character that was cut, for they stand where a continuation is
		// due.
		const bool bLast = sText.size () < BLOCK;
		uint8_t dLast[BLOCK] = {};
		if ( bLast && !sText.empty () )
			memcpy ( dLast, sText.data (), sText.size () );
		const uint8_t * pBlock = bLast ? dLast : reinterpret_cast<const uint8_t *> ( sText.data () );

		const uint32_t uForeign = FindBytes ( pBlock, 0x80 );
		if ( uForeign | uDue )
		{
			const uint32_t uLeads = FindBytes ( pBlock, 0xC0 );
			// A lead byte asks for one, two or three bytes behind it. With 0xE2 as the last of a
			// block, bits 16 and 17 are set, and the shift below makes them the first two of the
			// next block.
			uDue |= uLeads << 1 | FindBytes ( pBlock, 0xE0 ) << 2 | FindBytes ( pBlock, 0xF0 ) << 3;
			// The left side holds the bytes from 0x80 to 0xBF. They must lie exactly where they
			// are due, so a stray one fails as a missing one does.
			if ( ( uForeign ^ uLeads ) != ( uDue & ( ( 1u << BLOCK ) - 1 ) ) )
				return false;
			uDue >>= BLOCK;
		}
		if ( bLast )
			return true;
		sText.remove_prefix ( BLOCK );
	}
}

bool vexIsXmlUTF8 ( std::string_view sStart )
{
	sStart = sStart.substr ( 0, sStart.find ( "?>" ) );
	// Without a declaration or an encoding in it the key is npos, the search for a quote finds
	// nothing, and the text counts as UTF-8, the default of XML.
	const size_t uKey = sStart.starts_with ( "<?xml" ) ? sStart.find ( "encoding" ) : std::string_view::npos;
	const size_t uQuote = sStart.find_first_of ( "'\"", uKey );
	if ( uQuote == std::string_view::npos )
		return true;
	const auto fnIs = [sName = sStart.substr ( uQuote + 1 )] ( std::string_view sEncoding ) {
		return sName.size () > sEncoding.size () &&
			   !strncasecmp ( sName.data (), sEncoding.data (), sEncoding.size () );
	};
	return fnIs ( "utf-8" ) || fnIs ( "us-ascii" );
}

static bool IsControl ( uint8_t uByte )
{
	// A tab counts as a control character here and becomes a blank; line ends stay.
	return uByte < 0x20 && uByte != '\r' && uByte != '\n';
}

void vexBlankControls ( uint8_t * pText, int64_t iLength )
{
	std::replace_if ( pText, pText + iLength, IsControl, uint8_t ( ' ' ) );
}

/// What a sequence of 2 to 4 bytes stands for is a character that XML may hold.
static bool IsValid ( int iCode, int iBytes )
{
	if ( iBytes == 4 )
		return iCode >= 0x10000 && iCode <= 0x10FFFF;
	const bool bSurrogate = iCode >= 0xD800 && iCode <= 0xDFFF;
	// Only three bytes need this test: two-byte forms that are too long begin with 0xC0 or 0xC1,
	// which the caller has already blanked, and four bytes have their own lower limit.
	const bool bOverlong = iBytes == 3 && iCode < 0x800;
	return !bSurrogate && !bOverlong && iCode < 0xFFF0;
}

int64_t vexRepairUTF8 ( uint8_t * pText, int64_t iLength, bool bLast )
{
	uint8_t * const pEnd = pText + iLength;
	for ( uint8_t * p = pText; p < pEnd; )
	{
		const uint8_t uLead = *p;
		if ( uLead < 0xC2 || uLead >= 0xF5 )
		{
			if ( uLead >= 0x80 || IsControl ( uLead ) )
				*p = ' ';
			p++;
			continue;
		}
		const int iBytes = uLead < 0xE0 ? 2 : uLead < 0xF0 ? 3 : 4;
		// The sequence may go on in the next piece, so it is left untouched and not counted as
		// complete.
		if ( pEnd - p < iBytes && !bLast )
			return p - pText;

		// Keeps the payload of the lead byte: 0x1F for two bytes, 0x0F for three, 0x07 for four.
		int iCode = uLead & ( 0xFF >> ( iBytes + 1 ) );
		int iRead = 1;
		for ( ; iRead < iBytes && p + iRead < pEnd && ( p[iRead] & 0xC0 ) == 0x80; iRead++ )
			iCode = iCode << 6 | ( p[iRead] & 0x3F );
		// Only the bytes read so far are blanked, and the one that broke the sequence is looked at
		// afresh. E2 82 41 becomes two blanks and an 'A'.
		if ( iRead < iBytes || !IsValid ( iCode, iBytes ) )
			memset ( p, ' ', size_t ( iRead ) );
		p += iRead;
	}
	return iLength;
}

int64_t vexGetWholeLength ( VecTraits_T<const uint8_t> dText )
{
	static constexpr int64_t MAX_NUMBER = 20; ///< of 64 bits; a longer run of digits is none

	const int64_t iLength = dText.GetLength ();
	int64_t iLast = iLength - 1;
	while ( iLast > 0 && iLength - iLast < 4 && ( dText[iLast] & 0xC0 ) == 0x80 )
		iLast--;
	// A number in front of the cut character is complete, as something else follows it. "12" and
	// the first byte of a two-byte letter therefore keep 2 bytes.
	if ( iLast >= 0 && iLength - iLast < vexUtf8CharBytes ( dText[iLast] ) )
		return iLast;

	// A minus counts as part of the number. "id 123" keeps 3 bytes, and a text of a few digits
	// alone keeps none.
	int64_t iNumber = iLength;
	while ( iNumber && ( ( dText[iNumber - 1] >= '0' && dText[iNumber - 1] <= '9' ) || dText[iNumber - 1] == '-' ) )
		iNumber--;
	return iLength - iNumber > MAX_NUMBER ? iLength : iNumber;
}
