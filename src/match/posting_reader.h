// Walks the documents of one word, and on demand the hits of the current document. Every kind of index has readers of
// its own, made and set up by its IVexQwordSetup.

#pragma once

#include "base/bitvec.h"
#include "base/refcount.h"
#include "base/vector.h"
#include "index/match.h"
#include "match/eval_node.h"
#include "query/query_keyword.h"
#include "text/dictionary/dictionary.h"

class CVexIndex;
class CVexQueryContext;
class SearchLimits_c;

/// A document that a word has as well.
struct KeptDoc_t
{
	uint64_t m_uHitlist;
	int m_iFrom; ///< its place among the documents that were asked about
};

class IVexQword
{
public:
	CVexString m_sWord;		///< as the query spells it
	CVexString m_sDictWord; ///< as the dictionary knows it
	uint64_t m_uWordID = 0;
	int m_iAtomPos = 0;
	float m_fBoost = 1.0f;
	bool m_bExpanded = false;
	bool m_bExcluded = false;
	bool m_bMorphed = false;

	// from the dictionary
	int m_iDocs = 0;
	int m_iHits = 0;
	bool m_bHasHitlist = true;

	// of the current document
	FieldMask_t m_dQwordFields;
	uint32_t m_uMatchHits = 0;
	int64_t m_iHitlistPos = 0;
	bool m_bAllFieldsKnown = false; ///< the mask is complete

	virtual ~IVexQword () = default;

	/// No document below this one is needed any more.
	virtual void HintDocid ( uint64_t ) {}
	/// The document's id is 0 at the end. The row gets attributes that lie in the doclist.
	virtual const CVexMatch & GetNextDoc ( uint32_t * pInlineDocinfo ) = 0;
	/// The next documents that have the word in one of these fields, as many as wanted unless the list ends; the fields
	/// are the first 32. Only for readers whose doclists hold no attributes.
	virtual int ReadDocs ( ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF );
	/// Leaves only those of ascending documents that have the word in one of these fields, adds its fields and weight
	/// to them and returns their number. Later calls go on with later documents. No other way to read documents may be
	/// taken in between. At the end of the list m_iDocs becomes 0. Without pKept nobody will read hits.
	virtual int KeepDocs ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept );
	virtual void SeekHitlist ( int64_t iPos ) = 0;
	/// 0 at the end.
	virtual uint32_t GetNextHit () = 0;
	virtual void CollectHitMask ();
	/// Adds the hits of a hitlist.
	virtual void ReadHits ( int64_t iPos, vex::Vector_T<uint32_t> & dHits );
	virtual void Reset ();

protected:
	uint64_t m_uKeepDocid = 0; ///< the document on which KeepDocs() stands

	template <typename SEEK>
	int KeepDocsT ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept, const SEEK & fnSeek );
};

/// What readers of words need, in the part of an index that is searched at the moment.
class IVexQwordSetup
{
public:
	CVexRefcountedPtr<CVexDict> m_pDict;
	const CVexIndex * m_pIndex = nullptr;
	int m_iInlineRowitems = 0;	///< of the attributes that lie in the posting lists
	int m_iDynamicRowitems = 0; ///< of a match
	CVexQueryContext * m_pCtx = nullptr;
	SearchLimits_c * m_pLimits = nullptr; ///< of the search; only readers that no tree gets do without

	virtual ~IVexQwordSetup () = default;
	/// The caller owns the reader.
	virtual IVexQword * QwordSpawn ( const XQKeyword_t & tWord ) const = 0;
	/// False when the word is not in the index.
	virtual bool QwordSetup ( IVexQword * pQword ) const = 0;
	/// Moves on to a part of the index. True when the ranker has to start anew over it.
	virtual bool SelectPart ( int /* iPart */ ) { return false; }
};

/// One loop for all readers. fnNext is the reader's own way to the next document, which it need not look up each time.
template <typename NEXT>
int vexReadDocs ( IVexQword & tQword, ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF, const NEXT & fnNext )
{
	int iDocs = 0;
	while ( iDocs < iWanted )
	{
		const uint64_t uDocid = fnNext ().m_uDocID;
		if ( !uDocid )
			break;
		if ( const uint32_t uFound = tQword.m_dQwordFields.m_dMask[0] & uFields )
			pDocs[iDocs++] = { uDocid, nullptr, uint64_t ( tQword.m_iHitlistPos ), uFound,
				vexTermWeight ( tQword.m_uMatchHits, fIDF ) };
	}
	return iDocs;
}

/// One loop for all readers. fnSeek moves the reader to its first document from a given one on, and returns 0 for none.
template <typename SEEK>
int IVexQword::KeepDocsT (
	ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept, const SEEK & fnSeek )
{
	int iKept = 0;
	for ( int i = 0; i < iDocs && m_iDocs; i++ )
	{
		const uint64_t uDocid = pDocs[i].m_uDocid;
		if ( m_uKeepDocid < uDocid )
		{
			m_uKeepDocid = fnSeek ( uDocid );
			if ( !m_uKeepDocid )
				m_iDocs = 0;
		}
		const uint32_t uFound = m_dQwordFields.m_dMask[0] & uFields;
		if ( m_uKeepDocid != uDocid || !uFound )
			continue;
		if ( pKept )
			pKept[iKept] = { uint64_t ( m_iHitlistPos ), i };
		ExtDoc_t & tDoc = pDocs[iKept++] = pDocs[i];
		tDoc.m_uDocFields |= uFound;
		tDoc.m_fTFIDF += vexTermWeight ( m_uMatchHits, fIDF );
	}
	return iKept;
}
