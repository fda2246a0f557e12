// The leaves of a query at work: one word each, read from its posting list.

#pragma once

#include "base/bitvec.h"
#include "match/eval_node.h"
#include "match/posting_reader.h"

class ExtTerm_c : public ExtNode_i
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

	// For a node that joins words by itself. Their documents can't be read in any other way then.
	/// False when it takes more than the first fields of a document to tell whether the word counts there.
	bool CanJoin () const { return !m_bWideFields && !m_iStride; }
	/// The next documents, in the chunk of the word itself. None at the end.
	VecTraits_T<const ExtDoc_t> ReadChunk ( int iWanted )
	{
		ReturnDocsChunk ( ReadDocs ( m_dDocs, iWanted ) );
		return { m_dDocs, m_iDocs };
	}
	/// The next documents; 0 at the end, and when the search has to stop.
	int ReadDocs ( ExtDoc_t * pDocs, int iWanted );
	/// Of ascending documents, leaves those that have the word.
	int KeepDocs ( ExtDoc_t * pDocs, int iDocs, KeptDoc_t * pKept )
	{
		return m_pQword->KeepDocs ( pDocs, iDocs, m_dQueriedFields.m_dMask[0], m_fIDF, pKept );
	}
	bool IsAtEnd () const { return !m_pQword->m_iDocs; }
	/// The places of a document.
	void ReadHits ( uint64_t uHitlist, vex::Vector_T<uint32_t> & dHits );
	bool HasSameHits ( const ExtTerm_c & tOther ) const;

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
	float m_fIDF = 0.0f;

	bool IsInFields () const;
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
