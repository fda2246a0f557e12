// A wildcard whose rare words were merged into one list, which is read whole and put in order. All places of a query
// that have the wildcard read the same list.

#pragma once

#include "match/term_nodes.h"
#include "match/word_readers.h"
#include "query/query_keyword.h"

struct ExtPayloadEntry_t
{
	uint64_t m_uDocid;
	uint32_t m_uHitpos;

	bool operator<( const ExtPayloadEntry_t & rhs ) const
	{
		if ( m_uDocid != rhs.m_uDocid )
			return m_uDocid < rhs.m_uDocid;
		const uint32_t uPlace = m_uHitpos & ~HitPos::END_FLAG;
		const uint32_t uOther = rhs.m_uHitpos & ~HitPos::END_FLAG;
		return uPlace != uOther ? uPlace < uOther : m_uHitpos > rhs.m_uHitpos;
	}
};

/// A document of one or more of the words.
struct ExtPayloadDoc_t
{
	uint64_t m_uDocid;
	uint32_t m_uFields;
	uint32_t m_uHits;
};

class MergedList_c
{
public:
	/// Of a node with one word, which has a payload. The documents are read at once, since their number decides how the
	/// tree is built.
	MergedList_c ( const XQNode_t & tNode, const TreeArgs_t & tArgs );
	/// Whether it has all that such a node reads.
	bool Serves ( const XQNode_t & tNode, bool bReadsHits ) const;

	/// The next one who asks gets what the set-up has then. Nobody may be halfway through other documents.
	void Reset ( const IVexQwordSetup & tSetup ) { m_pUnread = &tSetup; }
	/// In the order of their ids.
	const vex::Vector_T<ExtPayloadDoc_t> & GetDocs ()
	{
		if ( m_pUnread )
			Read ( *std::exchange ( m_pUnread, nullptr ), false );
		return m_dFound;
	}
	/// Of the same documents; may be empty when the node reads none.
	const vex::Vector_T<ExtPayloadEntry_t> & GetEntries () const { return m_dEntries; }

	// of what was read first
	int GetDocsCount () const { return m_iDocs; }
	int GetHitsCount () const { return m_iHits; }
	const DictWord_t & GetWord () const { return m_tDictWord; }

private:
	vex::Vector_T<ExtPayloadDoc_t> m_dFound;
	vex::Vector_T<ExtPayloadEntry_t> m_dEntries;
	const IVexQwordSetup * m_pUnread = nullptr; ///< null when all is read
	const XQKeyword_t m_tWord;
	const DictWord_t m_tDictWord;
	const FieldMask_t m_dFields;
	const bool m_bReadsHits;
	const bool m_bWholeDocs; ///< where a hit stands matters only by its field, and the readers know all fields
	int m_iDocs = 0;
	int m_iHits = 0;

	void Read ( const IVexQwordSetup & tSetup, bool bFirst );
	void ReadDoc ( IVexQword & tQword, uint64_t uDocid );
	void JoinDocs ();
	void JoinEntries ();
};

class ExtPayload_c final : public ExtLeaf_c
{
public:
	/// The node has one word, with a payload.
	ExtPayload_c ( const XQNode_t & tNode, const TreeArgs_t & tArgs );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override
	{
		ReadChunk ( m_iMaxChunk );
		return GetLastChunk ();
	}
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	bool CanJoin () const override { return true; }
	bool HasSameHits ( const ExtLeaf_c & tOther ) const override
	{
		const auto * pOther = dynamic_cast<const ExtPayload_c *> ( &tOther );
		return pOther && m_pList == pOther->m_pList;
	}
	VecTraits_T<const ExtDoc_t> ReadChunk ( int iWanted ) override;
	VecTraits_T<const ExtDoc_t> FindDocs ( VecTraits_T<const ExtDoc_t> dDocs ) override;
	int GetQwords ( ExtQwordsHash_t & hQwords ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override;
	bool GotHitless () override { return false; }
	int GetDocsCount () override { return m_pList->GetDocsCount (); }
	uint64_t GetWordID () const override { return m_pList->GetWord ().m_uID; }

private:
	const std::shared_ptr<MergedList_c> m_pList;
	const XQKeyword_t m_tWord;
	int64_t m_iNext = 0; ///< the first document of the next chunk
	int64_t m_iNextHit = 0;

	void ReadPlaces ( const ExtDoc_t & tDoc, vex::Vector_T<uint32_t> & dPlaces ) override;
	ExtDoc_t MakeDoc ( const ExtPayloadDoc_t & tDoc ) const
	{
		return { tDoc.m_uDocid, nullptr, 0, tDoc.m_uFields, vexTermWeight ( tDoc.m_uHits, m_fIDF ) };
	}
};
