/*
 * Feeds arbitrary bytes to Xmlpipe2Parser_c as a reader of a stream would: parse a chunk, take the
 * documents, continue while the parser is stopped. An error of the parser ends the run quietly,
 * while a failed Create or a field without its final zero byte aborts.
 */
#include "source/utf8_repair.h"
#include "source/xmlpipe2_parser.h"

#include <cstdio>
#include <cstdlib>

/// The first byte says where the stream is cut in two chunks and whether it is repaired.
extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	static const FILE * pQuiet = freopen ( "/dev/null", "w", stdout ); // warnings are many
	if ( !pQuiet || !uSize )
		return 0;
	const bool bRepair = *pData & 1;
	// The upper seven bits give 0 to 127, a share of the length in 128ths: with 128 bytes of
	// stream and a first byte of 128 the cut is at 64.
	const int64_t iCut = int64_t ( uSize - 1 ) * ( *pData >> 1 ) / 128;
	const int64_t iLength = int64_t ( uSize ) - 1;

	CVexSchema tSchema ( "s" );
	BadValues_c tBadIDs;
	BadValues_c tBadKills;
	Xmlpipe2Parser_c tParser ( tSchema, 100, tBadIDs, tBadKills, [] ( CVexString & ) { return true; } );
	CVexString sError;
	if ( !tParser.Create ( sError ) )
		abort ();
	vex::Vector_T<uint8_t> dChunk;
	for ( int64_t iPos = 0; iPos < iLength || dChunk.GetLength (); )
	{
		// a chunk of its own size, so that every byte beyond it is noticed
		const int64_t iEnd = iPos < iCut ? iCut : iLength;
		CVexFixedVector<uint8_t> dText ( dChunk.GetLength () + iEnd - iPos );
		std::copy ( dChunk.begin (), dChunk.end (), dText.begin () );
		std::copy ( pData + 1 + iPos, pData + 1 + iEnd, dText.begin () + dChunk.GetLength () );
		const int64_t iComplete =
			bRepair ? vexRepairUTF8 ( dText.Begin (), dText.GetLength (), iEnd == iLength ) : dText.GetLength ();
		if ( !tParser.Parse ( dText.Begin (), int ( iComplete ), iEnd == iLength, sError ) )
			return 0;
		// Bytes that the repair leaves over are put before the next chunk.
		dChunk.Resize ( 0 );
		dChunk.Append ( { dText.Begin () + iComplete, dText.GetLength () - iComplete } );
		iPos = iEnd;
		while ( true )
		{
			while ( const Xmlpipe2Parser_c::Document_t * pDocument = tParser.TakeDocument () )
				for ( const auto & dField : pDocument->m_dFields )
					if ( !dField.IsEmpty () && dField.Last () )
						abort ();
			if ( !tParser.IsStopped () )
				break;
			if ( !tParser.Continue ( sError ) )
				return 0;
		}
	}
	return 0;
}
