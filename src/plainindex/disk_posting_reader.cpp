/*
 * Reads the documents and hits of query words from the lists of a disk index. The setup object
 * spawns a reader for a keyword, finds the word in the dictionary, binds the doclist and hitlist
 * readers and seeks to the first posting; documents then come singly or in batches, and each
 * carries the place of its hits. IDs and positions are stored as differences, so the running
 * values must move together with the doclist reader. A payload sends several doclists through the
 * same decoder, one after the other.
 */
#include "plainindex/disk_posting_reader.h"

#include "base/io_throttle.h"
#include "base/log.h"
#include "index/index.h"
#include "plainindex/doclist_decoder.h"
#include "plainindex/wordlist.h"
#include "text/word_hit.h"

#include <cstring>

DiskIndexQwordTraits_c::DiskIndexQwordTraits_c ( bool bUseMiniBuffer, bool bExcluded )
	: m_rdDoclist ( bUseMiniBuffer ? m_dDoclistBuf : nullptr, bUseMiniBuffer ? MINIBUFFER_LEN : 0 ),
	  m_rdHitlist ( bUseMiniBuffer ? m_dHitlistBuf : nullptr, bUseMiniBuffer ? MINIBUFFER_LEN : 0 )
{
	m_bExcluded = bExcluded;
}

// Prepares for a doclist from its start: the first delta counts from m_uMinDocid. The file readers
// keep their places, which lets a payload call this between two lists.
void DiskIndexQwordTraits_c::ResetDecoderState ()
{
	IVexQword::Reset ();
	m_iHitPos = 0;
	m_uInlineHit = 0;
	m_eHitState = HIT_LIST;
	m_uHitPosition = 0;
	m_tDoc.m_uDocID = m_uMinDocid;
	m_tBatch.m_iNext = m_tBatch.m_iEnd = 0;
}

void DiskIndexQwordTraits_c::Reset ()
{
	m_rdDoclist.Reset ();
	m_rdHitlist.Reset ();
	m_iInlineAttrs = 0;
	ResetDecoderState ();
}

bool DiskIndexQwordTraits_c::Setup ( const DiskIndexQwordSetup_c & tSetup )
{
	return tSetup.Setup ( *this );
}

// Skip entries hold the ID that the next delta is added to, relative to m_uMinDocid, hence the 1
// taken off. With a minimum of 100 and uFrom 500 the target is 399; an entry at 399 sets the ID to
// 499, and the next document is 500 at the earliest. The first test also keeps the subtraction
// from wrapping.
bool DiskIndexQwordTraits_c::SkipAhead ( uint64_t uFrom )
{
	if ( uFrom <= m_uMinDocid || !m_tSkiplist.SkipTo ( uFrom - m_uMinDocid - 1 ) ||
		 m_tSkiplist.GetEntry ().m_iOffset <= m_rdDoclist.GetPos () )
		return false;
	const SkiplistEntry_t & tEntry = m_tSkiplist.GetEntry ();
	// The ID and the hitlist position change along with the offset, because the deltas behind it
	// count from the entry's values.
	m_rdDoclist.SeekTo ( tEntry.m_iOffset, -1 );
	m_tDoc.m_uDocID = m_uMinDocid + tEntry.m_uBaseDocid;
	m_iHitlistPos = m_iHitPos = tEntry.m_iBaseHitlistPos;
	return true;
}

// A negative position is no place in the file but the hit itself, in its low 32 bits. GetNextHit
// returns it once and then a 0.
void DiskIndexQwordTraits_c::SeekHitlist ( int64_t iPos, bool bMove )
{
	m_eHitState = iPos < 0 ? HIT_INLINE : HIT_LIST;
	m_uInlineHit = uint32_t ( iPos );
	m_uHitPosition = 0;
	if ( iPos >= 0 && bMove )
		m_rdHitlist.SeekTo ( iPos, 0 );
}

void DiskIndexQwordTraits_c::ReadHits ( int64_t iPos, vex::Vector_T<uint32_t> & dHits )
{
	if ( iPos < 0 )
	{
		dHits.Add ( uint32_t ( iPos ) );
		return;
	}
	SeekHitlist ( iPos, true );
	constexpr int LONGEST = 10;
	// As long as 10 bytes are left, a number can be decoded without looking for the buffer's end.
	// Hits are added to those already in dHits.
	const VecTraits_T<const uint8_t> dBytes = m_rdHitlist.GetBuffered ();
	const uint8_t * pData = dBytes.Begin ();
	while ( dBytes.end () - pData >= LONGEST )
	{
		const uint8_t * pEnd = pData + LONGEST;
		// Seven bits a byte, the highest first: 0x81 0x02 gives 1 << 7 | 2 = 130.
		uint32_t uDelta = *pData & 0x7F;
		while ( *pData++ & 0x80 && pData < pEnd )
			uDelta = uDelta << 7 | ( *pData & 0x7F );
		m_uHitPosition += uDelta;
		// A sum that wraps to 0 ends the list as well, since 0 means the end to callers. The
		// reader is not moved past the list here; the next ReadHits seeks anyway.
		if ( !uDelta || !m_uHitPosition )
			return;
		dHits.Add ( m_uHitPosition );
	}
	m_rdHitlist.PassBuffered ( pData - dBytes.Begin () );
	// The rest may cross the buffer's end, so it is read number by number, going on from
	// m_uHitPosition.
	while ( const uint32_t uHit = DiskIndexQwordTraits_c::GetNextHit () )
		dHits.Add ( uHit );
}

uint32_t DiskIndexQwordTraits_c::GetNextHit ()
{
	switch ( m_eHitState )
	{
	case HIT_LIST:
	{
		uint32_t uDelta = m_rdHitlist.UnzipInt ();
		// Deltas 5, 3, 0 come out as 5, 8, 0, and the stored position is back at 0 for the next
		// list.
		return m_uHitPosition = uDelta ? m_uHitPosition + uDelta : 0;
	}
	case HIT_INLINE: m_eHitState = HIT_END; return m_uInlineHit;
	case HIT_END: m_eHitState = HIT_LIST; return 0;
	}
	vexDie ( "INTERNAL ERROR: impossible hit emitter state" );
}

template <bool INLINE_HITS, bool INLINE_DOCINFO, bool SEQUENTIAL_HITLIST>
const CVexMatch & DiskIndexQword_c<INLINE_HITS, INLINE_DOCINFO, SEQUENTIAL_HITLIST>::GetNextDoc (
	uint32_t * pInlineDocinfo )
{
	uint64_t uDelta = m_rdDoclist.UnzipOffset ();
	if ( !uDelta )
	{
		m_tDoc.m_uDocID = 0;
		return m_tDoc;
	}
	m_tDoc.m_uDocID += uDelta;
	m_bAllFieldsKnown = false;
	m_dQwordFields.UnsetAll ();
	if constexpr ( INLINE_DOCINFO )
		for ( int i = 0; i < m_iInlineAttrs; i++ )
			pInlineDocinfo[i] = m_rdDoclist.UnzipInt () + m_pInlineFixup[i];

	if constexpr ( !INLINE_HITS )
	{
		m_iHitlistPos += m_rdDoclist.UnzipOffset (); // unsigned: a damaged file may hold any distance
		m_dQwordFields.m_dMask[0] = m_rdDoclist.UnzipInt ();
		m_uMatchHits = m_rdDoclist.UnzipInt ();
		return m_tDoc;
	}
	m_uMatchHits = m_rdDoclist.UnzipInt ();
	// What this number means depends on the hits: the position of a single one, otherwise the mask
	// of fields.
	const uint32_t uFirst = m_rdDoclist.UnzipInt ();
	if ( m_uMatchHits == 1 && m_bHasHitlist )
	{
		// the position, then the field number twice and the flag of a field's end
		uint32_t uField = m_rdDoclist.UnzipInt ();
		// A uField of 7 is field 3 with the end flag: shifted by 23 it puts 3 at bit 24 and the
		// flag at bit 23, and 7 >> 1 gives the field for the mask.
		m_iHitlistPos = int64_t ( ( uFirst | uField << 23 ) | INLINE_HIT );
		m_dQwordFields.Set ( ( uField >> 1 ) & 0xFF );
		m_bAllFieldsKnown = true;
	}
	else
	{
		m_dQwordFields.m_dMask[0] = uFirst;
		// The sum is kept apart from m_iHitlistPos, which inline hits overwrite; the next real
		// offset counts from the last real one.
		m_iHitPos += m_rdDoclist.UnzipOffset ();
		m_iHitlistPos = m_iHitPos;
	}
	return m_tDoc;
}

template <bool INLINE_HITS>
[[gnu::noinline]] bool DiskIndexQwordTraits_c::ReadFarDocs (
	ExtDoc_t * pDocs, int & iDocs, int iWanted, const DocsWanted_t & tWanted )
{
	StoredPosting_t dPostings[128];
	uint64_t dDocids[std::size ( dPostings )];
	const VecTraits_T<const uint8_t> dBytes = m_rdDoclist.GetBuffered ();
	const uint8_t * pData = dBytes.Begin ();
	const int iPostings = g_tDoclistDecoder.m_fnReadFarPostings ( pData, dBytes.end (), m_tDoc.m_uDocID,
		{ dPostings, std::min<size_t> ( std::size ( dPostings ), iWanted - iDocs ) }, dDocids );
	if ( !iPostings )
		return false;
	m_rdDoclist.PassBuffered ( pData - dBytes.Begin () );
	// Taken from the last posting and not from the last document made, as fewer documents than
	// postings may come out and the next delta counts from here.
	m_tDoc.m_uDocID = dDocids[iPostings - 1];

	// the documents are numbered from 0 on first
	int64_t & iHitlist = INLINE_HITS ? m_iHitPos : m_iHitlistPos;
	// From UINT64_MAX a first step of 1 wraps to 0, so m_uDocid is an index into dDocids until the
	// last loop replaces it. With IDs 7 and 5000000000 the second document is made as 1 and ends
	// as 5000000000.
	DoclistPlace_t tPlace = { UINT64_MAX, iHitlist };
	ExtDoc_t * pDoc = pDocs + iDocs;
	iDocs += g_tDoclistDecoder.m_dMakeDocs[INLINE_HITS]( { dPostings, size_t ( iPostings ) }, tPlace, tWanted, pDoc );
	iHitlist = tPlace.m_iHitlist;
	for ( ; pDoc < pDocs + iDocs; pDoc++ )
		pDoc->m_uDocid = dDocids[pDoc->m_uDocid];
	return true;
}

template <bool INLINE_HITS, bool INLINE_DOCINFO, bool SEQUENTIAL_HITLIST>
int DiskIndexQword_c<INLINE_HITS, INLINE_DOCINFO, SEQUENTIAL_HITLIST>::ReadDocs (
	ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF )
{
	static const CVexMatch PAUSE;
	const auto & fnMakeDocs = g_tDoclistDecoder.m_dMakeDocs[INLINE_HITS];
	int64_t & iHitlist = INLINE_HITS ? m_iHitPos : m_iHitlistPos;
	int iDocs = 0;
	// Each round tries the bulk decoder, then the one for far documents, and last up to 16 single
	// steps, after which the bulk decoder gets another chance.
	while ( iDocs < iWanted )
	{
		if constexpr ( !INLINE_DOCINFO )
		{
			StoredPosting_t dPostings[128];
			const VecTraits_T<const uint8_t> dBytes = m_rdDoclist.GetBuffered ();
			const uint8_t * pData = dBytes.Begin ();
			const size_t uPostings = size_t ( g_tDoclistDecoder.m_fnReadPostings (
				pData, dBytes.end (), { dPostings, std::min<size_t> ( std::size ( dPostings ), iWanted - iDocs ) } ) );
			m_rdDoclist.PassBuffered ( pData - dBytes.Begin () );
			DoclistPlace_t tPlace = { m_tDoc.m_uDocID, iHitlist };
			iDocs += fnMakeDocs ( { dPostings, uPostings }, tPlace, { m_bHasHitlist, uFields, fIDF }, pDocs + iDocs );
			m_tDoc.m_uDocID = tPlace.m_uDocid;
			iHitlist = tPlace.m_iHitlist;
			// A zero byte is the end of the list, so the far decoder is not tried; the single step
			// below reads it and sets the ID to 0, which ends the loop.
			const bool bEnds = pData < dBytes.end () && !*pData; // most lists are short
			if ( uPostings ||
				 ( !bEnds && ReadFarDocs<INLINE_HITS> ( pDocs, iDocs, iWanted, { m_bHasHitlist, uFields, fIDF } ) ) )
				continue;
		}
		// what is hard to read rarely stands alone
		int iHard = 16;
		// PAUSE stops the batch like the end of a list, but m_tDoc keeps its ID, so the outer loop
		// goes on.
		iDocs += vexReadDocs ( *this, pDocs + iDocs, iWanted - iDocs, uFields, fIDF,
			[&] () -> const CVexMatch & { return iHard-- ? DiskIndexQword_c::GetNextDoc ( nullptr ) : PAUSE; } );
		if ( !m_tDoc.m_uDocID )
			break;
	}
	return iDocs;
}

template <bool INLINE_HITS, bool INLINE_DOCINFO>
static DiskIndexQwordTraits_c * Create ( bool bSequentialHitlist, bool bUseMiniBuffer, bool bExcluded )
{
	if ( bSequentialHitlist )
		return new DiskIndexQword_c<INLINE_HITS, INLINE_DOCINFO, true> ( bUseMiniBuffer, bExcluded );
	return new DiskIndexQword_c<INLINE_HITS, INLINE_DOCINFO, false> ( bUseMiniBuffer, bExcluded );
}

// Turns the flags into template arguments, so that the decoding of a document need not test them.
DiskIndexQwordTraits_c * vexCreateDiskQword (
	bool bInlineHits, bool bInlineDocinfo, bool bSequentialHitlist, bool bUseMiniBuffer, bool bExcluded )
{
	const auto fnCreate = bInlineHits ? (bInlineDocinfo ? Create<true, true> : Create<true, false>)
									  : ( bInlineDocinfo ? Create<false, true> : Create<false, false> );
	return fnCreate ( bSequentialHitlist, bUseMiniBuffer, bExcluded );
}

/// Doclist after doclist, so its documents ascend only within each.
template <bool INLINE_HITS> class DiskPayloadQword_c final : public DiskIndexQword_c<INLINE_HITS, false, false>
{
	using Base_t = DiskIndexQword_c<INLINE_HITS, false, false>;

public:
	DiskPayloadQword_c ( const DiskSubstringPayload_t & tPayload, bool bExcluded, const DiskIndexQwordSetup_c & tSetup )
		: Base_t ( true, bExcluded ), m_tPayload ( tPayload )
	{
		this->m_iDocs = tPayload.m_iTotalDocs;
		this->m_iHits = tPayload.m_iTotalHits;
		tSetup.BindReaders ( *this );
	}

	bool Setup ( const DiskIndexQwordSetup_c & ) override { return OpenNext (); }
	const CVexMatch & GetNextDoc ( uint32_t * pInlineDocinfo ) override
	{
		const CVexMatch & tMatch = Base_t::GetNextDoc ( pInlineDocinfo );
		if ( tMatch.m_uDocID || m_iNext >= m_tPayload.m_dDoclists.GetLength () )
			return tMatch;
		// The reset comes first, as the ended list left the ID at 0 and the next one counts from
		// m_uMinDocid. One read follows, which relies on each doclist holding a document.
		this->ResetDecoderState ();
		OpenNext ();
		return Base_t::GetNextDoc ( pInlineDocinfo );
	}
	int ReadDocs ( ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF ) override
	{
		// The ReadDocs of Base_t calls its own GetNextDoc by name and would stop at the end of the
		// first doclist.
		return IVexQword::ReadDocs ( pDocs, iWanted, uFields, fIDF );
	}

private:
	// Not owned, so the keyword's payload must outlive this reader.
	const DiskSubstringPayload_t & m_tPayload;
	int m_iNext = 0;

	bool OpenNext ()
	{
		if ( m_iNext >= m_tPayload.m_dDoclists.GetLength () )
			return false;
		const DiskSubstringPayload_t::Doclist_t & tDoclist = m_tPayload.m_dDoclists[m_iNext++];
		this->m_rdDoclist.SeekTo ( tDoclist.m_iOffset, tDoclist.m_iHint );
		return true;
	}
};

IVexQword * DiskIndexQwordSetup_c::QwordSpawn ( const XQKeyword_t & tWord ) const
{
	const bool bInlineHits = m_pIndex->GetSettings ().m_eHitFormat == VEX_HIT_FORMAT_INLINE;
	if ( !tWord.m_pPayload )
		return vexCreateDiskQword (
			bInlineHits, m_eDocinfo == VEX_DOCINFO_INLINE, false, tWord.m_bExpanded, tWord.m_bExcluded );
	// The cast is unchecked: the payload has to be the kind that DictEntryDiskPayload_t::Convert
	// makes. Its readers expect doclists without inline attributes.
	const auto & tPayload = static_cast<const DiskSubstringPayload_t &> ( *tWord.m_pPayload );
	if ( bInlineHits )
		return new DiskPayloadQword_c<true> ( tPayload, tWord.m_bExcluded, *this );
	return new DiskPayloadQword_c<false> ( tPayload, tWord.m_bExcluded, *this );
}

bool DiskIndexQwordSetup_c::QwordSetup ( IVexQword * pQword ) const
{
	auto & tQword = static_cast<DiskIndexQwordTraits_c &> ( *pQword );
	tQword.m_tDoc.Reset ( m_iDynamicRowitems );
	// Must precede Setup, which opens the doclist whose first delta is added to this ID.
	tQword.m_uMinDocid = tQword.m_tDoc.m_uDocID = m_uMinDocid;
	return tQword.Setup ( *this );
}

void DiskIndexQwordSetup_c::BindReaders ( DiskIndexQwordTraits_c & tQword ) const
{
	for ( bool bHits : { false, true } )
	{
		CVexReader & tReader = bHits ? tQword.m_rdHitlist : tQword.m_rdDoclist;
		if ( m_bMapped )
			tReader.SetMemory ( bHits ? m_dHitlists : m_dDoclists );
		else
		{
			tReader.SetBuffers ( vexGetReadBuffer (), vexGetReadUnhinted () );
			tReader.SetFile ( bHits ? m_tHitlist : m_tDoclist );
		}
		tReader.SetProfile ( m_pProfile, bHits ? VEX_QSTATE_READ_HITS : VEX_QSTATE_READ_DOCS );
	}
}

bool DiskIndexQwordSetup_c::FindWord ( const DiskIndexQwordTraits_c & tQword, CVexDictEntry & tEntry ) const
{
	const char * sWord = tQword.m_sDictWord.scstr ();
	const int iLength = tQword.m_sDictWord.Length ();
	const CVexWordlistCheckpoint * pCheckpoint = m_tWordlist.FindCheckpoint ( sWord, iLength, tQword.m_uWordID, false );
	if ( !pCheckpoint )
		return false;
	if ( !m_tWordlist.IsWordDict () )
		return m_tWordlist.GetWord ( m_tWordlist.AcquireDict ( pCheckpoint ), tQword.m_uWordID, tEntry );

	KeywordsBlockReader_c tBlock ( m_tWordlist.AcquireDict ( pCheckpoint ), m_tWordlist.HasSkiplists () );
	while ( tBlock.UnpackWord () )
	{
		int iCompared = vexDictCmpStrictly ( sWord, iLength, tBlock.GetWord (), tBlock.GetWordLen () );
		// Words ascend within the block, so the word can no longer follow.
		if ( iCompared < 0 )
			return false;
		if ( !iCompared )
		{
			tEntry = tBlock;
			return true;
		}
	}
	return false;
}

void DiskIndexQwordSetup_c::ReadSkiplist ( DiskIndexQwordTraits_c & tQword, const CVexDictEntry & tEntry ) const
{
	tQword.m_tSkiplist = {};
	// A marked word still has its negative count here and gets no skiplist, just as DictScanner_c
	// reads no offset for one. The unsigned comparison turns away negative offsets along with
	// those past the end.
	if ( m_dSkiplists.IsEmpty () || tEntry.m_iDocs <= VEX_SKIPLIST_BLOCK ||
		 uint64_t ( tEntry.m_iSkiplistOffset ) >= uint64_t ( m_dSkiplists.GetLength () ) )
		return;
	tQword.m_tSkiplist = { { m_dSkiplists.Begin () + tEntry.m_iSkiplistOffset, m_dSkiplists.end () },
		tEntry.m_iDoclistOffset, tQword.m_iDocs / VEX_SKIPLIST_BLOCK - 1 };
}

bool DiskIndexQwordSetup_c::Setup ( DiskIndexQwordTraits_c & tQword ) const
{
	const bool bInlineDocinfo = m_eDocinfo == VEX_DOCINFO_INLINE;
	tQword.m_iInlineAttrs = bInlineDocinfo ? m_iInlineRowitems : 0;
	tQword.m_pInlineFixup = bInlineDocinfo ? m_pMinRow : nullptr;
	tQword.m_iDocs = 0;
	tQword.m_iHits = 0;
	CVexDictEntry tEntry;
	if ( !FindWord ( tQword, tEntry ) )
		return false;

	const EVexHitless eHitless = m_pIndex->GetSettings ().m_eHitless;
	const bool bMarked = eHitless == VEX_HITLESS_SOME && tEntry.m_iDocs < 0;
	tQword.m_iDocs = eHitless == VEX_HITLESS_SOME ? tEntry.m_iDocs & INT32_MAX : tEntry.m_iDocs;
	tQword.m_iHits = tEntry.m_iHits;
	tQword.m_bHasHitlist = eHitless != VEX_HITLESS_ALL && !bMarked;
	// Without readers just the counts are wanted, and no documents can be read afterwards.
	if ( !m_bSetupReaders )
		return true;

	BindReaders ( tQword );
	ReadSkiplist ( tQword, tEntry );
	tQword.m_rdDoclist.SeekTo ( tEntry.m_iDoclistOffset, tEntry.m_iDoclistHint );
	return true;
}
