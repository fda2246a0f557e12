// The leaves of a query at work: one word each, read from its posting list.

#pragma once

#include "base/bitvec.h"
#include "match/eval_node.h"
#include "match/posting_reader.h"

/// A word, or the merged words of a wildcard. Nodes that join leaves by themselves need no more than what is here.
class ExtLeaf_c : public ExtNode_i
{
public:
	using ExtNode_i::ExtNode_i;

	/// False when it takes more than the first fields of a document to tell whether the word counts there.
	virtual bool CanJoin () const = 0;
	bool AddWords ( std::vector<ExtLeaf_c *> & dWords ) final
	{
		dWords.push_back ( this );
		return CanJoin () && !GotHitless ();
	}

	// Until Reset() documents come in one of two ways, each time as a chunk of the leaf's own.
	/// The next ones, up to so many; none at the end.
	virtual VecTraits_T<const ExtDoc_t> ReadChunk ( int iWanted ) = 0;
	/// Those of ascending documents that match. Later calls go on with later documents.
	virtual VecTraits_T<const ExtDoc_t> FindDocs ( VecTraits_T<const ExtDoc_t> dDocs ) = 0;

	VecTraits_T<const ExtDoc_t> GetChunk () const { return { m_dDocs, m_iDocs }; }

	/// Whether another leaf finds the same documents and places.
	virtual bool HasSameHits ( const ExtLeaf_c & tOther ) const = 0;
	float GetIDF () const { return m_fIDF; }
	/// False for a further place of a word in the query: it weighs only once.
	bool HasWeight () const { return m_fIDF != 0.0f; }

	/// Where the word stands in a document; nowhere when the last chunk lacks it. Documents must ascend. The places
	/// stay until another document is asked for.
	VecTraits_T<const uint32_t> FindPlaces ( uint64_t uDocid )
	{
		if ( m_pSame )
			return m_pSame->FindPlaces ( uDocid );
		if ( std::exchange ( m_uFound, uDocid ) == uDocid )
			return m_dPlaces;
		m_pNext = vexSkipFar ( m_pNext, m_dDocs + m_iDocs, uDocid );
		m_dPlaces.Resize ( 0 );
		if ( m_pNext->m_uDocid == uDocid )
			ReadPlaces ( *m_pNext, m_dPlaces );
		return m_dPlaces;
	}

	/// Until this leaf is asked for documents again, another one with the same hits reads them for both.
	void ShareHits ( ExtLeaf_c * pSame ) { m_pSame = pSame; }

protected:
	float m_fIDF = 0.0f;

	/// For a new chunk.
	VecTraits_T<const ExtDoc_t> ReturnChunk ( int iDocs )
	{
		ReturnDocsChunk ( iDocs );
		m_pNext = m_dDocs;
		m_uFound = DOCID_MAX;
		m_pSame = nullptr;
		return GetChunk ();
	}

private:
	const ExtDoc_t * m_pNext = m_dDocs; ///< whose places may be wanted
	uint64_t m_uFound = DOCID_MAX;		///< whose places are known
	vex::Vector_T<uint32_t> m_dPlaces;
	ExtLeaf_c * m_pSame = nullptr;

	virtual void ReadPlaces ( const ExtDoc_t & tDoc, vex::Vector_T<uint32_t> & dPlaces ) = 0;
};

class ExtTerm_c : public ExtLeaf_c
{
public:
	/// Takes over the reader. Only occurrences in these fields count.
	ExtTerm_c ( IVexQword * pQword, const FieldMask_t & dFields, const IVexQwordSetup & tSetup, bool bNotWeighted );
	/// A marker: in all fields, without a weight.
	ExtTerm_c ( IVexQword * pQword, const IVexQwordSetup & tSetup );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	int GetQwords ( ExtQwordsHash_t & hQwords ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override;
	bool GotHitless () override { return false; }

	/// For one of very many words, whose chunks would take most of the memory of a search.
	void MakeChunksSmall () { m_iChunk = SMALL_CHUNK; }

	bool CanJoin () const override { return !m_bWideFields && !m_iStride; }
	VecTraits_T<const ExtDoc_t> ReadChunk ( int iWanted ) override
	{
		return ReturnChunk ( ReadDocs ( m_dDocs, iWanted ) );
	}
	VecTraits_T<const ExtDoc_t> FindDocs ( VecTraits_T<const ExtDoc_t> dDocs ) override;

	// For who keeps the documents of several words together. They can't be read in any other way then.
	/// The next documents; 0 at the end, and when the search has to stop.
	int ReadDocs ( ExtDoc_t * pDocs, int iWanted );
	/// Of ascending documents, leaves those that have the word.
	int KeepDocs ( ExtDoc_t * pDocs, int iDocs, KeptDoc_t * pKept )
	{
		return m_pQword->KeepDocs ( pDocs, iDocs, m_dQueriedFields.m_dMask[0], m_fIDF, pKept );
	}
	bool IsAtEnd () const { return !m_pQword->m_iDocs; }
	/// The places of a document.
	void ReadHits ( uint64_t uHitlist, vex::Vector_T<uint32_t> & dHits )
	{
		const int64_t iBefore = dHits.GetLength ();
		m_pQword->ReadHits ( int64_t ( uHitlist ), dHits );
		m_tLimits.IsOverdue ( dHits.GetLength () - iBefore );
		if ( !m_bAllFields )
			DropOtherFields ( iBefore, dHits );
	}
	bool HasSameHits ( const ExtLeaf_c & tOther ) const override;
	bool IsInAllFields () const { return m_bAllFields; }
	/// From now on documents weigh as with a word of the weight 1, which tells how many places they have. Returns the
	/// weight that the word has.
	float TellPlaces () { return std::exchange ( m_fIDF, 1.0f ); }

	int GetDocsCount () override { return m_pQword->m_iDocs; }
	int GetHitsCount () override { return m_pQword->m_iHits; }
	uint64_t GetWordID () const override;
	void DebugDump ( int iLevel ) override;

protected:
	std::unique_ptr<IVexQword> m_pQword;
	FieldMask_t m_dQueriedFields;
	const ExtDoc_t * m_pHitDoc; ///< in the last chunk: the document whose hits are read now or next
	bool m_bInDoc = false;		///< its hits are being read

	/// Hits of the listed documents. fnOpen starts the hits of a document, fnNext gives one place after the other.
	template <typename OPEN, typename NEXT>
	const ExtHit_t * CollectHits ( const ExtDoc_t * pDocs, OPEN && fnOpen, NEXT && fnNext );

private:
	/// With the end mark half a page.
	static constexpr int SMALL_CHUNK = 63;

	int m_iChunk = MAX_CHUNK;
	bool m_bWideFields;
	bool m_bAllFields;
	bool m_bNotWeighted;

	void ReadPlaces ( const ExtDoc_t & tDoc, vex::Vector_T<uint32_t> & dPlaces ) override
	{
		ReadHits ( tDoc.m_uHitlistOffset, dPlaces );
	}
	bool IsInFields () const;
	void DropOtherFields ( int64_t iFrom, vex::Vector_T<uint32_t> & dHits ) const;
};

/// A word of which the index knows only the documents. It stands at the end of each of its fields.
class ExtTermHitless_c : public ExtTerm_c
{
public:
	using ExtTerm_c::ExtTerm_c;

	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	bool GotHitless () override { return true; }

private:
	// of the current document
	uint32_t m_uFieldsLeft = 0;
	bool m_bHighField = false; ///< its fields are above 31
};
