#include "text/dictionary/dict_records.h"

#include <algorithm>
#include <cstdint>

uint8_t vexDoclistHintPack ( int64_t iDocs, int64_t iLength )
{
	if ( iDocs < VEX_HINT_DOCS )
		return 0;
	// what a doclist takes beyond four bytes a document, in 64ths of a byte
	int64_t iExtra = std::clamp<int64_t> ( iLength - 4 * iDocs, 0, 4 * iDocs - 1 );
	int64_t iHint = std::min<int64_t> ( iExtra * 64 / iDocs, 255 );
	while ( iHint < 255 && iDocs * iHint / 64 < iExtra )
		iHint++;
	return uint8_t ( iHint );
}

uint32_t vexDoclistHintUnpack ( int64_t iDocs, uint8_t uHint )
{
	if ( iDocs < VEX_HINT_DOCS )
		return uint32_t ( 8 * iDocs );
	return uint32_t ( std::min<int64_t> ( 4 * iDocs + iDocs * uHint / 64, INT32_MAX ) );
}
