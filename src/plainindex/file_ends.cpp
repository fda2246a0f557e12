// Tells whether a copy of the files broke off. Searches don't look where a file ends: they would find less, and say
// nothing.

#include "plainindex/plain_index.h"

#include "plainindex/dict_scanner.h"
#include "plainindex/disk_posting_reader.h"
#include "plainindex/minmax_index.h"
#include "plainindex/pool_attrs.h"

#include <memory>

bool CVexIndex_VLN::FailCut ( const char * sExt )
{
	return vexFail ( m_sLastError, "%s: the end of the file is missing", GetIndexFileName ( sExt ).scstr () );
}

/// The file ends with the limits of all rows, which are found from its end. How long it is follows from the rows.
bool CVexIndex_VLN::CheckRowsEnd ( int64_t iBytes )
{
	const int64_t iRows = m_tRows.GetRows ();
	int64_t iWords = iRows * m_tSchema.GetStride ();
	if ( m_iMinMaxIndex )
		iWords += AttrIndexBuilder_t ( m_tSchema ).GetMaxWords ( iRows );
	return iBytes == iWords * int64_t ( sizeof ( uint32_t ) ) || FailCut ( "vxa" );
}

/// Texts and lists lie in the order of the rows.
bool CVexIndex_VLN::CheckPoolEnds ()
{
	static constexpr int64_t LAST_ROWS = 1000;
	const int64_t iFirst = std::max<int64_t> ( m_tRows.GetRows () - LAST_ROWS, 0 );
	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( i );
		const bool bList = vexIsMvaAttr ( tAttr.m_eAttrType );
		if ( !bList && tAttr.m_eAttrType != VEX_ATTR_STRING && tAttr.m_eAttrType != VEX_ATTR_JSON )
			continue;
		uint64_t uOffset = 0;
		VecTraits_T<const uint32_t> dList;
		for ( int64_t iRow = m_tRows.GetRows () - 1; !uOffset && iRow >= iFirst; iRow-- )
		{
			uOffset = GetRowAttr ( vexRowAttrs ( m_tRows.GetRow ( iRow ) ), tAttr.m_tLocator );
			if ( bList && vexIsArenaList ( uOffset, m_bArenaProhibit ) )
				uOffset = 0; // an updated list lies elsewhere
		}
		VecTraits_T<const uint8_t> dValue;
		if ( uOffset &&
			 !( bList ? vexGetPoolList ( m_tMva, uOffset, dList ) : vexGetPoolValue ( m_tString, uOffset, dValue ) ) )
			return FailCut ( bList ? "vxm" : "vxs" );
	}
	return true;
}

/// Words of the whole dictionary tell, unless little is missing. Merges and live indexes write lists in its order, so
/// most of those that are asked stand near its end. Builds with dict=keywords go by checksums, so their last lists
/// belong to any words. And where one kind of words has no hitlists, as part numbers that stand once in a text, others
/// do.
bool CVexIndex_VLN::CheckPostingEnds ()
{
	static constexpr int64_t MAX_BLOCKS = 256;
	const auto & dCheckpoints = m_tWordlist.GetCheckpoints ();
	CVexReader tReader;
	tReader.SetMemory ( m_tWordlist.GetBuffer () );
	DictScanner_c tScanner ( tReader, m_tWordlist, m_tSettings.m_eHitless );
	const ScannedWord_t & tWord = tScanner.m_tWord;
	const bool bHitlists = m_uVersion >= 3 && m_tSettings.m_eHitless != VEX_HITLESS_ALL;
	const bool bInlineHits = m_tSettings.m_eHitFormat == VEX_HIT_FORMAT_INLINE;
	CVexDictEntry tLast; // the last word with hitlists
	const int64_t iBlocks = dCheckpoints.GetLength ();
	for ( int64_t i = std::min ( iBlocks, MAX_BLOCKS ); i--; )
	{
		const int64_t iFromEnd = std::max ( i, i * i * ( iBlocks - 1 ) / ( ( MAX_BLOCKS - 1 ) * ( MAX_BLOCKS - 1 ) ) );
		tReader.SeekTo ( dCheckpoints[iBlocks - 1 - iFromEnd].m_iWordlistOffset, 0 );
		while ( tScanner.Next () == DictScanner_c::WORD )
		{
			if ( tWord.m_iDoclistOffset >= m_tDoclists.GetLength () )
				return FailCut ( "vxd" );
			if ( !bHitlists || tWord.m_bHitless || tWord.m_iHits <= ( bInlineHits ? tWord.m_iDocs : 0 ) ||
				 tWord.m_iDoclistOffset <= tLast.m_iDoclistOffset )
				continue;
			tLast.m_iDoclistOffset = tWord.m_iDoclistOffset;
			tLast.m_iSkiplistOffset = tWord.m_iSkiplistOffset;
			tLast.m_iDocs = tWord.m_iDocs;
		}
	}
	return !tLast.m_iDoclistOffset || CheckHitlistEnd ( tLast );
}

bool CVexIndex_VLN::CheckHitlistEnd ( const CVexDictEntry & tWord )
{
	static constexpr int MAX_DOCS = 100000; // old formats can't skip, and a word may be in all documents
	const bool bInlineDocinfo = m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE;
	const std::unique_ptr<DiskIndexQwordTraits_c> pQword (
		vexCreateDiskQword ( m_tSettings.m_eHitFormat == VEX_HIT_FORMAT_INLINE, bInlineDocinfo, false, false, false ) );
	vex::Vector_T<uint32_t> dRow;
	dRow.Resize ( m_tSchema.GetRowSize () );
	pQword->m_iInlineAttrs = bInlineDocinfo ? int ( dRow.GetLength () ) : 0;
	pQword->m_pInlineFixup = m_dMinRow.Begin ();
	pQword->m_rdDoclist.SetMapping ( m_tDoclists, m_tDoclistFile.GetFilename () );
	pQword->m_rdHitlist.SetMapping ( m_tHitlists, m_tHitlistFile.GetFilename () );
	pQword->m_rdDoclist.SeekTo ( tWord.m_iDoclistOffset, 0 );
	if ( tWord.m_iSkiplistOffset > 0 && tWord.m_iSkiplistOffset < m_tSkiplists.GetLength () )
		pQword->m_tSkiplist = { { m_tSkiplists.Begin () + tWord.m_iSkiplistOffset, m_tSkiplists.end () },
			tWord.m_iDoclistOffset, tWord.m_iDocs / VEX_SKIPLIST_BLOCK - 1 };
	if ( pQword->m_tSkiplist.SkipTo ( DOCID_MAX ) )
	{
		const SkiplistEntry_t & tEntry = pQword->m_tSkiplist.GetEntry ();
		pQword->m_rdDoclist.SeekTo ( tEntry.m_iOffset, 0 );
		pQword->m_iHitlistPos = pQword->m_iHitPos = tEntry.m_iBaseHitlistPos;
	}

	int64_t iHitlist = pQword->m_iHitPos;
	for ( int i = 0; i < MAX_DOCS && pQword->GetNextDoc ( dRow.Begin () ).m_uDocID; i++ )
		if ( pQword->m_uMatchHits && pQword->m_iHitlistPos >= 0 ) // a single hit may lie in the doclist
			iHitlist = pQword->m_iHitlistPos;
	pQword->m_rdHitlist.SeekTo ( iHitlist, 0 );
	while ( iHitlist && pQword->m_rdHitlist.UnzipInt () )
		;
	for ( const CVexReader * pReader : { &pQword->m_rdDoclist, &pQword->m_rdHitlist } )
		if ( pReader->IsError () )
			return vexFail ( m_sLastError, "%s", pReader->GetErrorMessage ().scstr () );
		else if ( pReader->IsEof () )
			return FailCut ( pReader == &pQword->m_rdDoclist ? "vxd" : "vxp" );
	return true;
}
