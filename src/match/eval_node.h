// A full-text query at work. Each node of the tree hands out the documents that match its part of the query, and on
// demand the places where they match. Leaves read posting lists, operators join what their operands hand out, and a
// ranker sits on top. Everything flows in chunks:
//
//   while ( const ExtDoc_t * pDocs = pNode->GetDocsChunk () )
//     while ( const ExtHit_t * pHits = pNode->GetHitsChunk ( pDocs ) )
//       ...

#pragma once

#include "base/ordered_hash.h"
#include "base/seek_near.h"
#include "base/vector.h"
#include "index/match.h"
#include "index/ranker.h"
#include "index/search_limits.h"

#include <array>
#include <cmath>
#include <memory>
#include <new>
#include <vector>

class CVexQueryNodeCache;
class ExtLeaf_c;
class IVexQword;
class IVexQwordSetup;
class MergedList_c;
struct XQKeyword_t;
struct XQNode_t;

struct ExtDoc_t
{
	uint64_t m_uDocid; ///< DOCID_MAX behind the last one of a chunk
	/// The attributes, where the index keeps them in the posting lists. Owned by the node; valid until its next chunk.
	const uint32_t * m_pDocinfo;
	/// For the node that made the document: a leaf has the place of its hits there, an ExtOrWords_c a tally of its
	/// words, or with TellFieldSums() what their fields weigh.
	uint64_t m_uHitlistOffset;
	uint32_t m_uDocFields; ///< the first 32 fields
	float m_fTFIDF;
};

/// Ranker plugins get it as it is.
struct ExtHit_t
{
	uint64_t m_uDocid;
	uint32_t m_uHitpos; ///< see HitPos
	uint16_t m_uQuerypos;
	uint16_t m_uNodepos;  ///< number of the operand from which a phrase or NEAR got it, 0 for none
	uint16_t m_uSpanlen;  ///< words of the query that it covers
	uint16_t m_uMatchlen; ///< words of the document that it covers
	uint32_t m_uWeight;
	uint32_t m_uQposMask; ///< bit i: the word i places behind m_uQuerypos takes part
};
static_assert ( sizeof ( ExtDoc_t ) == 32 && sizeof ( ExtHit_t ) == 32 );

/// One distinct word of a query.
struct ExtQword_t
{
	CVexString m_sWord;
	CVexString m_sDictWord;
	int m_iDocs = 0;
	int m_iHits = 0;
	float m_fIDF = -1.0f; ///< multiplied by the boost; -1 until it is known
	float m_fBoost = 1.0f;
	int m_iQueryPos = -1;
	bool m_bExpanded = false;
	bool m_bExcluded = false;
	bool m_bMorphed = false;		///< a lemma
	std::vector<int> m_dMorePlaces; ///< where the query has the word again

	/// For a further place of the word. The first one in the query has the boost, in whatever order operands come.
	void AddPlace ( int iQueryPos, float fBoost )
	{
		m_dMorePlaces.push_back ( iQueryPos );
		if ( iQueryPos >= m_iQueryPos )
			return;
		std::swap ( m_dMorePlaces.back (), m_iQueryPos );
		m_fBoost = fBoost;
	}
};
struct QwordsHash_fn
{
	static uint32_t Hash ( const CVexString & sKey ) { return vexCRC32 ( sKey.cstr () ); }
};
using ExtQwordsHash_t = CVexOrderedHash<ExtQword_t, CVexString, QwordsHash_fn, 256>;

/// One occurrence of a word in a query that may repeat it.
struct TermPos_t
{
	uint16_t m_uQueryPos; ///< stands for all occurrences of the word
	uint16_t m_uAtomPos;
};

/// The ranker, as nodes that depend on zones see it.
class ZoneChecker_i
{
public:
	enum Answer_e : int
	{
		INSIDE = 0,
		OUTSIDE = 1,
		NO_SPANS = 2 ///< the document has no such zone
	};

	virtual ~ZoneChecker_i () = default;
	/// Documents must be asked about in ascending order.
	virtual Answer_e IsInZone ( int iZone, const ExtHit_t & tHit, int * pSpan ) = 0;
};

/// Of the wildcards of a query; see payload_node.h.
using MergedLists_t = std::vector<std::shared_ptr<MergedList_c>>;

/// What flows down the tree while it is made.
struct TreeArgs_t
{
	const IVexQwordSetup & m_tSetup;
	CVexString * m_pWarning = nullptr;			 ///< where warnings go; null for nowhere
	ZoneChecker_i * m_pZoneChecker = nullptr;	 ///< null when nobody knows the zones: every place counts as inside
	CVexQueryNodeCache * m_pNodeCache = nullptr; ///< of a batch
	bool m_bReadsHits = true;					 ///< whoever gets the next node may ask it for hits
	bool m_bQposMask = false;					 ///< matches of several words tell which of them took part
	MergedLists_t * m_pMerged = nullptr;		 ///< those that the tree has so far; null when it shares none
};

/// Nodes and rankers are large and live for one query, so each thread keeps the memory of a few for the next one.
class ReusedMemory_c
{
public:
	/// Of a cache line: documents that cross one take longer to write and read.
	static constexpr std::align_val_t ALIGNMENT{ 64 };

	static void * operator new ( size_t uBytes );
	static void operator delete ( void * pMemory, size_t uBytes );
};

class ExtNode_i : public ReusedMemory_c
{
public:
	static constexpr int MAX_CHUNK = 511;
	/// Documents or hits of one chunk; tests lower it.
	static inline int m_iMaxChunk = MAX_CHUNK;

	int m_iAtomPos = 0;

	// Each builds a part of the tree, or returns null when it can't; the reason is a warning.
	static ExtNode_i * Create ( const XQNode_t * pNode, const TreeArgs_t & tArgs );
	static ExtNode_i * Create ( const XQKeyword_t & tWord, const XQNode_t * pNode, const TreeArgs_t & tArgs );
	/// Takes over the reader.
	static ExtNode_i * Create (
		IVexQword * pQword, const XQKeyword_t & tWord, const XQNode_t * pNode, const TreeArgs_t & tArgs );

	virtual ~ExtNode_i () = default;
	ExtNode_i ( const ExtNode_i & ) = delete;
	ExtNode_i & operator= ( const ExtNode_i & ) = delete;

	/// Starts anew, perhaps over another segment of the index.
	virtual void Reset ( const IVexQwordSetup & tSetup ) = 0;
	/// No document below this one is needed any more: some may still come, but prove nothing. The last chunk and its
	/// hits stay as they are.
	virtual void HintDocid ( uint64_t uMinID ) = 0;
	/// Ascending documents, in a chunk and from chunk to chunk; null at the end.
	virtual const ExtDoc_t * GetDocsChunk () = 0;
	/// The next hits of the listed documents, document by document; null when there are no more. The list is ascending,
	/// ends with DOCID_MAX, and holds documents of the last chunk. A later list for the same chunk goes on behind it.
	virtual const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) = 0;
	/// Adds up what the words of a document of the last chunk weigh. The order decides how the sum is rounded.
	virtual float AddWeight ( float fSum, const ExtDoc_t & tDoc ) const { return fSum + tDoc.m_fTFIDF; }

	// Weights: words go up to the ranker, which sends back how rare each one is.
	/// Returns the greatest position of a word in the query, -1 for none.
	virtual int GetQwords ( ExtQwordsHash_t & hQwords ) = 0;
	virtual void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) = 0;
	virtual void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const = 0;

	/// True when places in documents are not to be had.
	virtual bool GotHitless () = 0;
	virtual int GetDocsCount () { return INT_MAX; }
	virtual int GetHitsCount () { return 0; }
	/// For a node that matches where any of some words does: adds these. False for any other, and when nobody else can
	/// join its words.
	virtual bool AddWords ( std::vector<ExtLeaf_c *> & ) { return false; }
	/// Equal for operands with the same words.
	virtual uint64_t GetWordID () const = 0;
	virtual void DebugDump ( int iLevel );
	virtual bool ExtraDataImpl ( ExtraData_e, void ** ) { return false; }

protected:
	// left as they are until they are filled: a query of a thousand words would touch 32 MB
	alignas ( sizeof ( ExtDoc_t ) ) ExtDoc_t m_dDocs[MAX_CHUNK + 1];
	ExtHit_t m_dHits[MAX_CHUNK + 1];
	int m_iDocs = 0;   ///< of the last chunk
	int m_iStride = 0; ///< attributes of a document, in 32-bit words
	std::unique_ptr<uint32_t[]> m_dRows;
	SearchLimits_c & m_tLimits;

	explicit ExtNode_i ( const IVexQwordSetup & tSetup );

	/// For a node that keeps attributes of its own.
	void AllocDocinfo ( const IVexQwordSetup & tSetup );
	uint32_t * GetRow ( int iDoc ) const { return m_dRows ? m_dRows.get () + int64_t ( iDoc ) * m_iStride : nullptr; }
	/// Into place iDoc of the chunk, with a copy of the attributes.
	ExtDoc_t & CopyDoc ( int iDoc, const ExtDoc_t & tDoc )
	{
		ExtDoc_t & tCopy = m_dDocs[iDoc] = tDoc;
		if ( tDoc.m_pDocinfo && m_iStride )
		{
			memcpy ( GetRow ( iDoc ), tDoc.m_pDocinfo, m_iStride * sizeof ( uint32_t ) );
			tCopy.m_pDocinfo = GetRow ( iDoc );
		}
		return tCopy;
	}
	// All that a node hands out goes through these, so here ends what takes too long.
	const ExtDoc_t * ReturnDocsChunk ( int iCount )
	{
		m_iDocs = m_tLimits.IsOverdue ( iCount + 1 ) ? 0 : iCount;
		m_dDocs[m_iDocs].m_uDocid = DOCID_MAX;
		return GetLastChunk ();
	}
	/// Null for one without documents. A damaged list may name one with the number of the mark, even as the first: then
	/// it has ended.
	const ExtDoc_t * GetLastChunk () const { return m_dDocs[0].m_uDocid == DOCID_MAX ? nullptr : m_dDocs; }
	const ExtHit_t * ReturnHitsChunk ( int iCount )
	{
		if ( m_tLimits.IsOverdue ( iCount + 1 ) )
			iCount = 0;
		m_dHits[iCount].m_uDocid = DOCID_MAX;
		return iCount ? m_dHits : nullptr;
	}
	// For nodes that take long to tell whether a document matches. Who jumps over many may want only the next one, so
	// they look at a single document there, and then at twice as many for each chunk.
	static constexpr int ALL = INT_MAX;
	/// fMany is what counts as many, in documents of the last chunk.
	void NoteHint ( uint64_t uMinID, float fMany = 0.5f );
	/// How many documents to look at for this chunk, unless none of them matches; ALL for a whole chunk.
	int TakeLooks () { return std::exchange ( m_iLooks, m_iLooks < MAX_CHUNK / 2 ? m_iLooks * 2 : ALL ); }

	/// The document of the last chunk whose hits are read now or next.
	struct HitDoc_t
	{
		int m_iDoc = 0;
		bool m_bOpen = false; ///< some hits may have been read
	};
	/// GetHitsChunk() of a node that has no hits before somebody asks for them. fnOpen gets the place of a document in
	/// the chunk; fnRead adds its next hits to m_dHits and their number to the one given, and returns false when some
	/// are left.
	template <typename OPEN, typename READ>
	const ExtHit_t * ReadHitsChunk ( const ExtDoc_t * pDocs, HitDoc_t & tDoc, const OPEN & fnOpen, const READ & fnRead )
	{
		if ( !pDocs )
			return nullptr;
		int iHits = 0;
		while ( iHits < m_iMaxChunk )
		{
			const uint64_t uDocid = m_dDocs[tDoc.m_iDoc].m_uDocid;
			while ( pDocs->m_uDocid < uDocid )
				pDocs++;
			if ( pDocs->m_uDocid == DOCID_MAX )
				break; // the next list goes on from here
			if ( pDocs->m_uDocid == uDocid )
			{
				if ( !tDoc.m_bOpen )
					fnOpen ( tDoc.m_iDoc );
				tDoc.m_bOpen = !fnRead ( uDocid, iHits );
				if ( tDoc.m_bOpen )
					break;
			}
			// most may be of no interest
			int iNext = tDoc.m_iDoc + 1;
			while ( m_dDocs[iNext].m_uDocid < pDocs->m_uDocid )
				iNext++;
			tDoc = { iNext };
		}
		return ReturnHitsChunk ( iHits );
	}
	static void PrintIndent ( int iLevel );
	void DebugDumpName ( const char * sName, int iLevel );

private:
	int m_iLooks = ALL;
	float m_fDistance = INFINITY; ///< between two documents, on average
};

/// The first document of a chunk from an id on; null for none.
inline const ExtDoc_t * vexSkipDocs ( const ExtDoc_t * pDoc, uint64_t uMinID )
{
	while ( pDoc && pDoc->m_uDocid < uMinID )
		pDoc++;
	return pDoc && pDoc->m_uDocid != DOCID_MAX ? pDoc : nullptr;
}

/// The same where many may lie before it. pEnd is the mark behind the last one, and is returned for none.
inline const ExtDoc_t * vexSkipFar ( const ExtDoc_t * pDoc, const ExtDoc_t * pEnd, uint64_t uMinID )
{
	return pDoc + vexSeekNear ( 0, pEnd - pDoc, [=] ( int64_t i ) { return pDoc[i].m_uDocid < uMinID; } );
}

/// Documents without fields or weight. Returns their number.
inline int vexCopyIds ( VecTraits_T<const ExtDoc_t> dDocs, ExtDoc_t * pCopies )
{
	int iDocs = 0;
	for ( const ExtDoc_t & tDoc : dDocs )
		pCopies[iDocs++] = { tDoc.m_uDocid, nullptr, 0, 0, -0.0f }; // unlike 0, it leaves every weight as it is
	return iDocs;
}

/// Where an operator over two operands stands in the query. 0 is no place, yet a left one stays.
inline int vexJoinAtomPos ( const ExtNode_i & tLeft, const ExtNode_i & tRight )
{
	return tLeft.m_iAtomPos && tRight.m_iAtomPos ? std::min ( tLeft.m_iAtomPos, tRight.m_iAtomPos ) : tLeft.m_iAtomPos;
}

/// Most documents have a word a few times, and a division takes longer than all else that is done for one.
constexpr int VEX_KNOWN_WEIGHTS = 64;
constexpr auto g_dTermWeights = []
{
	std::array<float, VEX_KNOWN_WEIGHTS> dWeights{};
	for ( int i = 0; i < VEX_KNOWN_WEIGHTS; i++ )
		dWeights[size_t ( i )] = float ( i ) / ( float ( i ) + 1.2f );
	return dWeights;
}();

inline float vexTermWeight ( int64_t iHits, float fIDF )
{
	if ( uint64_t ( iHits ) < VEX_KNOWN_WEIGHTS )
		return g_dTermWeights[size_t ( iHits )] * fIDF;
	const float fHits = float ( iHits );
	return fHits / ( fHits + 1.2f ) * fIDF;
}
