/*
 * Strips arbitrary bytes twice, plainly and with a trace, and aborts when the two results differ
 * or the text has grown.
 */
#include "text/html_stripper.h"

#include <cstdlib>
#include <cstring>
#include <memory>

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	// Built once for all inputs: stripping is const, so no run affects the next.
	static const auto pStripper = []
	{
		auto pNew = std::make_unique<CVexHTMLStripper> ( true );
		CVexString sError;
		if ( !pNew->SetIndexedAttrs ( "img=alt; h1=title", sError ) || !pNew->SetRemovedElements ( "style", sError ) ||
			 !pNew->SetZones ( "h1, z*", sError ) )
			abort ();
		pNew->EnableParagraphs ();
		return pNew;
	}();
	// a buffer of its own, so that every byte beyond it is noticed
	std::unique_ptr<uint8_t[]> pText ( new uint8_t[uSize + 1] );
	if ( uSize )
		memcpy ( pText.get (), pData, uSize );
	pText[uSize] = '\0';
	const std::unique_ptr<uint8_t[]> pTraced ( new uint8_t[uSize + 1] );
	memcpy ( pTraced.get (), pText.get (), uSize + 1 );
	pStripper->Strip ( pText.get () );
	const size_t uLeft = pStripper->StripAndTrace ( pTraced.get () ).size ();
	// The byte behind the rest is compared too, so both texts must end at the same place.
	if ( uLeft > uSize || memcmp ( pTraced.get (), pText.get (), uLeft + 1 ) != 0 )
		abort ();
	return 0;
}
