/*
 * Splits texts, hashes their tags, recognises Chinese characters, weighs mirrors by their timers
 * and holds process-wide flags. Words and tags come from one shared scanner, so both have the same
 * bounds. The splitters append to their output, while the hasher empties its own first.
 */
#include "base/utilities.h"

#include "base/checksum.h"
#include "base/utf8_text.h"

#include <algorithm>

namespace
{
template <typename APPLY> void vexSplitApply ( std::string_view sText, const APPLY & fnApply )
{
	// Bytes from 128 up count as inside, so letters of several UTF-8 bytes stay in one word; the
	// mask works whether char is signed or not.
	const auto fnInside = [] ( char c ) { return vexIsAlpha ( c ) || ( c & 0x80 ); };
	for ( auto pStart = sText.begin (); pStart != sText.end (); )
	{
		const auto pEnd = std::find_if_not ( pStart, sText.end (), fnInside );
		if ( pEnd != pStart )
			fnApply ( std::string_view ( pStart, pEnd ) );
		pStart = std::find_if ( pEnd, sText.end (), fnInside );
	}
}
} // namespace

void vexSplit ( vex::Vector_T<CVexString> & dOut, const char * sText )
{
	if ( sText )
		vexSplitApply ( sText, [&] ( std::string_view sWord ) { dOut.Add ( CVexString ( sWord ) ); } );
}

void vexHashTags ( std::string_view sText, vex::Vector_T<uint64_t> & dHashes )
{
	dHashes.Resize ( 0 );
	vexSplitApply ( sText, [&] ( std::string_view sTag )
		{ dHashes.Add ( vexFNV64 ( sTag.data (), int64_t ( sTag.size () ), VEX_FNV64_SEED ) ); } );
	dHashes.Uniq ();
}

void vexSplit ( vex::Vector_T<CVexString> & dOut, const char * sText, const char * sDelimiters )
{
	if ( !sText )
		return;
	while ( *sText )
	{
		size_t uLength = strcspn ( sText, sDelimiters );
		dOut.Add ( CVexString ( std::string_view ( sText, uLength ) ) );
		sText += uLength;
		// A delimiter at the end adds no empty piece: "a::b:" gives "a", "" and "b".
		if ( *sText )
			sText++;
	}
}

bool vexIsChineseCode ( int iCode )
{
	static constexpr struct
	{
		int m_iFirst, m_iLast;
	} dRanges[] = { { 0x2E80, 0x2EF3 }, { 0x2F00, 0x2FD5 }, { 0x3000, 0x303F }, { 0x3105, 0x312D }, { 0x31C0, 0x31E3 },
		{ 0x3400, 0x4DB5 }, { 0x4E00, 0x9FFF }, { 0xF900, 0xFAD9 }, { 0xFF00, 0xFFEF }, { 0x20000, 0x2FA1D } };
	for ( const auto & tRange : dRanges )
		if ( iCode >= tRange.m_iFirst && iCode <= tRange.m_iLast )
			return true;
	return false;
}

bool vexDetectChinese ( const uint8_t * pText, int iLength )
{
	const uint8_t * pEnd = pText + iLength;
	// A broken sequence decodes to -1, which is in no range, and each call moves on by at least
	// one byte, so the loop ends.
	while ( pText && pText < pEnd )
		if ( vexIsChineseCode ( vexUTF8Decode ( pText ) ) )
			return true;
	return false;
}

void RebalanceWeights ( const CVexFixedVector<int64_t> & dTimers, CVexFixedVector<float> & dWeights )
{
	double fSum = 0.0;
	int iKnown = 0;
	for ( int64_t iTimer : dTimers )
		if ( iTimer > 0 )
		{
			fSum += 1.0 / double ( iTimer );
			iKnown++;
		}
	// Without a single known time the weights stay as they were.
	if ( !iKnown )
		return;

	// mirrors without a time share a tenth
	int iUnknown = int ( dTimers.GetLength () ) - iKnown;
	// Timers 10, 20 and 0 give fSum 0.15: the known ones get 0.1 * 90 / 0.15 = 60 and 30, the
	// unknown one 10.
	double fShare = iUnknown ? 90.0 : 100.0;
	for ( int i = 0; i < dTimers.GetLength (); i++ )
		dWeights[i] =
			float ( dTimers[i] > 0 ? 1.0 / double ( dTimers[i] ) * fShare / fSum : 10.0 / double ( iUnknown ) );
}

volatile bool & vexGetShutdown ()
{
	static volatile bool bShutdown = false;
	return bShutdown;
}

int & vexGetTFO ()
{
	static int iTFO = 0;
	return iTFO;
}

// Volatile, so that a polling loop reads it anew each time.
static volatile bool g_bInterrupted = false;

bool vexInterrupted ()
{
	return g_bInterrupted;
}

void vexInterruptNow ()
{
	g_bInterrupted = true;
}
