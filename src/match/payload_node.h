// A wildcard whose rare words were merged into one list, which is read whole and put in order.

#pragma once

#include "match/eval_tree_factory.h"
#include "match/term_nodes.h"
#include "query/query_keyword.h"

struct ExtPayloadEntry_t
{
	uint64_t m_uDocid;
	uint32_t m_uHitpos;

	bool operator<( const ExtPayloadEntry_t & rhs ) const
	{
		return m_uDocid != rhs.m_uDocid ? m_uDocid < rhs.m_uDocid
										: ( m_uHitpos & ~HitPos::END_FLAG ) < ( rhs.m_uHitpos & ~HitPos::END_FLAG );
	}
};

/// A document of one or more of the words.
struct ExtPayloadDoc_t
{
	uint64_t m_uDocid;
	uint32_t m_uFields;
	uint32_t m_uHits;
};

class ExtPayload_c final : public ExtNode_i
{
public:
	/// The node has one word, with a payload.
	ExtPayload_c ( const XQNode_t & tNode, const TreeArgs_t & tArgs );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	int GetQwords ( ExtQwordsHash_t & hQwords ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override;
	bool GotHitless () override { return false; }
	int GetDocsCount () override { return m_iDocs; }
	uint64_t GetWordID () const override { return m_tDictWord.m_uID; }

private:
	vex::Vector_T<ExtPayloadDoc_t> m_dFound;
	vex::Vector_T<ExtPayloadEntry_t> m_dEntries; ///< empty when nobody asks for hits
	const bool m_bReadsHits;
	XQKeyword_t m_tWord;
	const DictWord_t m_tDictWord;
	float m_fIDF = -1.0f;
	int m_iDocs = 0;
	int m_iHits = 0;
	FieldMask_t m_dFields;
	const bool m_bWholeDocs; ///< where a hit stands matters only by its field, and the readers know all fields
	int64_t m_iNext = 0;	 ///< the first document of the next chunk
	int64_t m_iNextHit = 0;

	void Read ( const IVexQwordSetup & tSetup, bool bFirst );
	void ReadDoc ( IVexQword & tQword, uint64_t uDocid );
	void JoinDocs ();
};
