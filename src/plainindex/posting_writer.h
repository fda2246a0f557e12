// Turns hits, sorted by word, document and position, into the posting files of an index, and hands each word to the
// dictionary. The order of calls:
//
//   CreateIndexFiles (), SetMin ()
//   SetWord () where a word begins, AddHit () or AddAggregate () for each hit, and EndWords ()
//   cidxDone ()
//
// All numbers are zipped integers. Each file begins with a byte of value 1, so no list lies at offset 0.
//
//   ".vxd", for each word its documents, each as the distance of its id to the previous one (from 0 on), then
//           (with inline attributes) their differences to the minimum row, then
//               plain hits:   distance of the hitlist, field mask, number of hits
//               inline hits:  number of hits, field mask, distance of the hitlist
//                             for a single hit: 1, its position, its field number twice and the end-of-field flag
//           and a 0 behind the last. Distances of hitlists count from the word's previous document that has one.
//   ".vxp", for each document its hits, each as the distance to the previous one (from 0 on), then a 0.
//   ".vxe", for words of more than 128 documents, for each 128th document the distances of document id (less 128),
//           place in the doclist (less 512) and hitlist; the first is left out, since the dictionary has it.

#pragma once

#include "base/reader.h"
#include "base/refcount.h"
#include "base/writer.h"
#include "match/skiplist.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/run_reader.h"
#include "text/index_settings.h"

class CVexHitBuilder
{
public:
	/// The error text must outlive the builder.
	CVexHitBuilder ( const CVexIndexSettings & tSettings, int iBufferSize, CVexDict * pDict, CVexString & sError );
	CVexHitBuilder ( const CVexHitBuilder & ) = delete;
	CVexHitBuilder & operator= ( const CVexHitBuilder & ) = delete;

	[[nodiscard]] bool CreateIndexFiles (
		const CVexString & sDoclists, const CVexString & sHitlists, const CVexString & sSkiplists );
	/// In place: the hitlists go to the beginning of the file that still holds the runs. The caller keeps what is
	/// unread out of the way.
	[[nodiscard]] bool CreateIndexFiles ( const CVexString & sDoclists, CVexAutofile & tHitlists,
		const CVexString & sSkiplists, int64_t * pSharedOffset, int iHitBuffer );
	/// With inline attributes: the row that the attributes of each document are stored relative to.
	void SetMin ( const uint32_t * pRow, int iWords );
	/// For a build where only some words have no hitlists: their ids or the checksums of their texts, ascending.
	void SetHitlessWords ( VecTraits_T<const uint64_t> dWords ) { m_dHitlessWords = dWords; }

	/// For callers that don't know where words begin; no build is one. Takes each hit, and at the end one with word id
	/// 0. The row is null unless attributes are inline.
	void cidxHit ( const CVexAggregateHit & tHit, const uint32_t * pRow );
	/// Ends the open word, unless it is the same.
	void SetWord ( const CVexAggregateHit & tHit );
	/// A whole word with its documents as runs of hits have them, and a 0 behind; their ids count from uMinDocid.
	/// Returns the number of hits.
	int64_t AddWord ( const CVexAggregateHit & tWord, VecTraits_T<const uint8_t> dDocuments, uint64_t uMinDocid );
	void AddHit ( uint64_t uDocID, uint32_t uWordPos, const uint32_t * pRow )
	{
		if ( m_bHitless ) [[unlikely]]
			return CountHit ( uDocID, uWordPos, pRow );
		if ( uDocID != m_uDocID )
			BeginDocument ( uDocID, pRow );
		// a position that comes again, and one that is none, add nothing
		uint32_t uPlain = uWordPos & ~HitPos::END_FLAG;
		if ( uPlain == ( m_uPending & ~HitPos::END_FLAG ) )
			return;
		if ( m_uPending )
			WritePending ( HitPos::GetField ( uPlain ) );
		m_uPending = uWordPos;
		m_uDocHits++;
		m_uFields |= GetFieldBit ( uPlain );
	}
	/// All hits of a document, as an older index has them. The document id may differ from that of the hit.
	void AddAggregate ( const CVexAggregateHit & tHit, uint64_t uDocID, const uint32_t * pRow );

	// Merges copy what stays as it is, from an index with the same formats and without inline attributes.
	/// A document whose hitlist gets the given place with CopyHitlists(), which may come later.
	void CopyDocument ( uint64_t uDocID, uint32_t uHits, uint32_t uFields, int64_t iHitlist );
	/// The documents between the reader's place and the last entry, which has the place in that file; so have the other
	/// entries, one for each block that begins in between. Ids and hitlists are those of the new files; a hitlist of 0
	/// stands for the last one so far.
	void CopyBlocks ( CVexReader & tDoclists, VecTraits_T<const SkiplistEntry_t> dEntries, int iDocs );
	void CopyHitlists ( CVexReader & tHitlists, int64_t iBytes ) { Copy ( tHitlists, iBytes, m_tHitlists ); }
	/// Of documents that CopyBlocks() could not count.
	void AddHits ( int64_t iHits );
	/// Afterwards GetHitlistPos() is the place of the next hitlist.
	void CloseDocument ()
	{
		if ( std::exchange ( m_bOpen, false ) )
			EndDocument ();
	}
	/// Of the open word.
	int GetDocs () const { return m_tWord.m_iDocs + m_bOpen; }

	void EndWords ();
	/// Completes and closes all files, the dictionary among them. A minimum infix length of 1 becomes 2.
	[[nodiscard]] bool cidxDone (
		int iMemoryLimit, int & iMinInfixLen, int iMaxCodepointLength, DictHeader_t & tHeader );

	bool IsError () const;
	int64_t GetHitlistPos () const { return m_tHitlists.GetPos (); }

private:
	const EVexHitFormat m_eHitFormat;
	const EVexHitless m_eHitless;
	const int m_iBufferSize;
	CVexRefcountedPtr<CVexDict> m_pDict;
	const bool m_bWordDict;
	CVexString & m_sError;
	CVexWriter m_tDoclists;
	CVexWriter m_tHitlists;
	CVexWriter m_tSkiplists;
	vex::Vector_T<uint32_t> m_dMinRow;
	vex::Vector_T<uint32_t> m_dRow; ///< of the document that AddWord() reads
	VecTraits_T<const uint64_t> m_dHitlessWords;

	bool m_bInplace = false;
	bool m_bSkiplistOverflow = false;

	// the open word
	CVexDictEntry m_tWord;
	uint8_t m_sKeyword[VEX_KEYWORD_BUFFER] = "";
	bool m_bHitless = false; ///< of its hits only the number and the fields are kept
	vex::Vector_T<SkiplistEntry_t> m_dSkiplist;
	int64_t m_iLastHitlist = 0; ///< of its last document that has one

	// the open document, or the last one
	uint64_t m_uDocID = 0;
	bool m_bOpen = false;
	uint32_t m_uDocHits = 0;
	uint32_t m_uFields = 0; ///< fields from 32 on have no bit
	bool m_bHitsElsewhere = false;
	int64_t m_iHitlist = 0; ///< where its hitlist begins
	uint32_t m_uWritten = 0;
	/// The last hit waits for the next one, which decides about its end-of-field flag; a single hit needs no hitlist.
	uint32_t m_uPending = 0;

	bool OpenOthers ( const CVexString & sDoclists, const CVexString & sSkiplists );
	void EndWord ();
	bool IsHitless () const;
	void CountHit ( uint64_t uDocID, uint32_t uWordPos, const uint32_t * pRow );
	void WriteSkiplist ();
	void BeginDocument ( uint64_t uDocID, const uint32_t * pRow );
	void EndDocument ();
	static void Copy ( CVexReader & tReader, int64_t iBytes, CVexWriter & tWriter );
	static uint32_t GetFieldBit ( uint32_t uWordPos )
	{
		return HitPos::GetField ( uWordPos ) < 32 ? 1u << HitPos::GetField ( uWordPos ) : 0;
	}
	/// Only the last hit of a field keeps its flag.
	void WritePending ( int iNextField )
	{
		uint32_t uHit = m_uPending;
		if ( HitPos::GetField ( uHit ) == iNextField )
			uHit &= ~HitPos::END_FLAG;
		m_tHitlists.ZipInt ( uHit - m_uWritten );
		m_uWritten = uHit;
	}
};
