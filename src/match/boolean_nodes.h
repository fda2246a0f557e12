// The operators over two operands: AND, OR, MAYBE and AND NOT. Longer lists of operands become chains of them.

#pragma once

#include "match/operator_node.h"

/// From so many on, operands may be joined in another order than that of the query, or together. With fewer no weight
/// may change, not even in its last bit.
constexpr int VEX_MANY_OPERANDS = 32;

/// The hits that one operand has for the documents of a list.
class HitStream_c
{
public:
	void Start ()
	{
		m_pHit = nullptr;
		m_bEnd = false;
	}
	/// The current hit; null behind the last one. The list must stay the same from Start() on.
	const ExtHit_t * Get ( ExtNode_i & tNode, const ExtDoc_t * pDocs )
	{
		if ( !m_bEnd && ( !m_pHit || m_pHit->m_uDocid == DOCID_MAX ) )
		{
			m_pHit = tNode.GetHitsChunk ( pDocs );
			m_bEnd = !m_pHit;
		}
		return m_pHit;
	}
	void Next () { m_pHit++; }

private:
	const ExtHit_t * m_pHit = nullptr;
	bool m_bEnd = false;
};

class ExtTwofer_c : public ExtOperator_c
{
public:
	/// Takes over both operands.
	ExtTwofer_c ( ExtNode_i * pLeft, ExtNode_i * pRight, const IVexQwordSetup & tSetup );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;

protected:
	std::unique_ptr<ExtNode_i> m_pLeft;
	std::unique_ptr<ExtNode_i> m_pRight;
	// in the operands' chunks; null between two of them
	const ExtDoc_t * m_pLeftDoc = nullptr;
	const ExtDoc_t * m_pRightDoc = nullptr;

	ExtNode_i * GetOperand ( size_t uOperand ) const final
	{
		return uOperand > 1 ? nullptr : ( uOperand ? m_pRight : m_pLeft ).get ();
	}
	/// Joins the hits of both operands in the order of their places. Either list may be empty.
	const ExtHit_t * MergeHits ( const ExtDoc_t * pLeftDocs, const ExtDoc_t * pRightDocs );
	/// True for the first call with a list; the hits start anew then.
	bool IsNewList ( const ExtDoc_t * pDocs );

	// stamped on the hits, unless they are 0
	uint16_t m_uLeftNodepos = 0;
	uint16_t m_uRightNodepos = 0;

private:
	HitStream_c m_tLeftHits;
	HitStream_c m_tRightHits;
	uint64_t m_uListDocid = 0; ///< the first document of the list whose hits are read
};

class ExtAnd_c : public ExtTwofer_c
{
public:
	using ExtTwofer_c::ExtTwofer_c;

	/// A phrase or NEAR wants to know which operand a hit comes from.
	void SetNodePos ( uint16_t uLeft, uint16_t uRight )
	{
		m_uLeftNodepos = uLeft;
		m_uRightNodepos = uRight;
	}
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtAnd:", iLevel ); }
};

/// An operand may know places in a document that it does not match, so each is asked for its own documents only.
class ExtOr_c : public ExtTwofer_c
{
public:
	using ExtTwofer_c::ExtTwofer_c;

	/// For the parts of a long OR that is no chain: weights will be those of one, to the last bit. To be called before
	/// the first document.
	void WeighAsChain () { m_dTaken = std::make_unique_for_overwrite<Taken_t[]> ( MAX_CHUNK ); }

	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	float AddWeight ( float fSum, const ExtDoc_t & tDoc ) const override;
	bool AddWords ( std::vector<ExtLeaf_c *> & dWords ) override { return AddAllWords ( dWords ); }
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtOr:", iLevel ); }

protected:
	enum Side_e : uint8_t
	{
		LEFT = 1,
		RIGHT = 2
	};
	uint8_t m_dSides[MAX_CHUNK]; ///< of each document of the chunk: who reported it
	int m_iListed = 0;			 ///< in the chunk: lists of documents whose hits are wanted have got so far

private:
	/// The operands' documents of which one was made; null for an operand without it.
	struct Taken_t
	{
		const ExtDoc_t * m_pLeft;
		const ExtDoc_t * m_pRight;
	};
	std::unique_ptr<Taken_t[]> m_dTaken; ///< by their places in the chunk; null unless it weighs as a chain

	ExtDoc_t m_dLeftWanted[MAX_CHUNK + 1];
	ExtDoc_t m_dRightWanted[MAX_CHUNK + 1];
};

/// The documents of the left operand; where the right one matches too, they weigh more.
class ExtMaybe_c final : public ExtOr_c
{
public:
	using ExtOr_c::ExtOr_c;

	void Reset ( const IVexQwordSetup & tSetup ) override;
	const ExtDoc_t * GetDocsChunk () override;
	bool AddWords ( std::vector<ExtLeaf_c *> & ) override { return false; }
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtMaybe:", iLevel ); }

private:
	bool m_bRightEnd = false;
};

class ExtAndNot_c final : public ExtTwofer_c
{
public:
	using ExtTwofer_c::ExtTwofer_c;

	void Reset ( const IVexQwordSetup & tSetup ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override { return m_pLeft->GetHitsChunk ( pDocs ); }
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtAndNot:", iLevel ); }

private:
	bool m_bPassThrough = false; ///< nothing is excluded any more
};
