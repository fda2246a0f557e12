/*
 * Gathers the words of the memory segments that a wildcard matches, and hands them to the
 * expansion arguments in the form that the collector of plain indexes gives. Both word searches
 * fill a DictEntryRtPayload_t segment by segment with Add(), ask MustEnd() on the way whether to
 * stop, and end with Convert(). That sums up a word's counts over the segments, lets
 * DictEntryDiskPayload_t choose, and turns its payload back into doclist positions for each
 * segment.
 */
#include "rt/rt_expansion.h"

#include "plainindex/dict_expansion.h"
#include "plainindex/disk_posting_reader.h"
#include "rt/rt_index.h"
#include "rt/segment_wildcards.h"

void DictEntryRtPayload_t::Add ( const RtWord_t & tWord, int iSegment )
{
	// The entry keeps the offset at which its name will begin, so it must be added before the name
	// makes m_dNames longer.
	m_dFound.Add ( { m_dNames.GetLength (), iSegment, tWord.m_uDocCount, tWord.m_uHitCount, tWord.m_uDoclistPos } );
	// Copies the length byte with the text: for "red" that is 4 bytes, and GetName() reads the
	// length from the first.
	m_dNames.Append ( { tWord.m_sWord, *tWord.m_sWord + 1 } );
}

bool DictEntryRtPayload_t::MustEnd ( IVexWordlist::Args_t & tArgs ) const
{
	// those of several segments are put in order by their texts, which takes eight times as long as merging does;
	// hardly any is frequent in one segment
	const int64_t iWords = m_dFound.GetLength ();
	return tArgs.MustEnd ( vexGuessReading ( iWords * 8, tArgs.m_bPayload ? 0 : iWords, tArgs.m_iExpansionLimit ) );
}

void DictEntryRtPayload_t::Convert ( IVexWordlist::Args_t & tArgs, int iSegments )
{
	if ( tArgs.IsInVain () )
		return;
	// The loop below sums up neighbours with equal names, so a word's entries from several
	// segments must stand together. A stable sort keeps them in the order of the segments.
	if ( iSegments > 1 )
		std::stable_sort ( m_dFound.begin (), m_dFound.end (),
			[this] ( const Entry_t & a, const Entry_t & b ) { return GetName ( a ) < GetName ( b ); } );

	// the collector of plain indexes decides what is rare; its payload tells where a word's entries are
	DictEntryDiskPayload_t tWords ( tArgs.m_bPayload, VEX_HITLESS_NONE );
	const int64_t iFound = m_dFound.GetLength ();
	for ( int64_t iFirst = 0, iEnd; iFirst < iFound; iFirst = iEnd )
	{
		const std::string_view sName = GetName ( m_dFound[iFirst] );
		int64_t iDocs = 0;
		int64_t iHits = 0;
		for ( iEnd = iFirst; iEnd < iFound && GetName ( m_dFound[iEnd] ) == sName; iEnd++ )
		{
			iDocs += m_dFound[iEnd].m_uDocs;
			iHits += m_dFound[iEnd].m_uHits;
		}
		CVexDictEntry tWord;
		tWord.m_sKeyword = reinterpret_cast<const uint8_t *> ( sName.data () );
		tWord.m_iDocs = int ( std::min<int64_t> ( iDocs, INT_MAX ) );
		tWord.m_iHits = int ( std::min<int64_t> ( iHits, INT_MAX ) );
		// Not a place in a doclist but in m_dFound: if "red" has entries 4 and 5, offset 4 and
		// hint 2 lead the loop at the end back to both.
		tWord.m_iDoclistOffset = iFirst;
		tWord.m_iDoclistHint = int ( iEnd - iFirst );
		tWords.Add ( tWord, int ( sName.size () ) );
	}
	tWords.Convert ( tArgs );
	if ( !tArgs.m_pPayload )
		return;

	const auto & tRare = static_cast<const DiskSubstringPayload_t &> ( *tArgs.m_pPayload );
	CVexScopedPtr<RtSubstringPayload_t> pPayload ( new RtSubstringPayload_t );
	pPayload->m_iTotalDocs = tRare.m_iTotalDocs;
	pPayload->m_iTotalHits = tRare.m_iTotalHits;
	pPayload->m_dSegments.Resize ( iSegments );
	for ( const DiskSubstringPayload_t::Doclist_t & tWord : tRare.m_dDoclists )
		for ( int64_t i = tWord.m_iOffset; i < tWord.m_iOffset + tWord.m_iHint; i++ )
			pPayload->m_dSegments[m_dFound[i].m_iSegment].Add ( { m_dFound[i].m_uDoclistPos, m_dFound[i].m_uDocs } );
	tArgs.m_pPayload = pPayload.Leak ();
}

void RtIndex_t::GetPrefixedWords ( const char * sPrefix, int iLength, const char * sWildcard, Args_t & tArgs ) const
{
	const auto & tGuard = *static_cast<const VexChunkGuard_t *> ( tArgs.m_pIndexData );
	const SegmentFormat_t & tFormat = tGuard.GetSetup ().m_tFormat;
	const auto & dSegments = tGuard.m_dRamSegs;
	DictEntryRtPayload_t tFound;
	// After a cut the later segments are skipped, but what was found so far is still converted.
	for ( int i = 0; i < dSegments.GetLength () && !tArgs.m_bCut; i++ )
		vexFindPrefixedWords (
			*dSegments[i]->m_pStreams, tFormat.m_iCheckpointStep, { sPrefix, size_t ( iLength ) }, sWildcard,
			[&] ( const RtWord_t & tWord ) { tFound.Add ( tWord, i ); }, [&] { return tFound.MustEnd ( tArgs ); } );
	tFound.Convert ( tArgs, int ( dSegments.GetLength () ) );
}

void RtIndex_t::GetInfixedWords ( const char * sInfix, int iLength, const char * sWildcard, Args_t & tArgs ) const
{
	const auto & tGuard = *static_cast<const VexChunkGuard_t *> ( tArgs.m_pIndexData );
	const SegmentFormat_t & tFormat = tGuard.GetSetup ().m_tFormat;
	const auto & dSegments = tGuard.m_dRamSegs;
	DictEntryRtPayload_t tFound;
	for ( int i = 0; i < dSegments.GetLength () && !tArgs.m_bCut; i++ )
		vexFindInfixedWords (
			*dSegments[i]->m_pStreams, tFormat.m_iCheckpointStep, { sInfix, size_t ( iLength ) }, sWildcard,
			tArgs.m_bHasExactForms, tFormat.m_bUtf8, [&] ( const RtWord_t & tWord ) { tFound.Add ( tWord, i ); },
			[&] { return tFound.MustEnd ( tArgs ); } );
	tFound.Convert ( tArgs, int ( dSegments.GetLength () ) );
}
