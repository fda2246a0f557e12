// AND of plain words in one node: the rarest word names documents by the chunk, and each other word crosses out those
// that it lacks. It finds what a chain of ExtAnd_c finds, without filling chunks from frequent words for nothing.

#pragma once

#include "match/merged_hits.h"
#include "match/operator_node.h"
#include "match/position_matchers.h"
#include "match/term_nodes.h"

class ExtAndWords_c final : public ExtOperator_c
{
public:
	/// Tests turn it off.
	static inline bool m_bEnabled = true;

	/// Null when the operands are not all plain words, or have to be charged as the chain would charge them. Otherwise
	/// takes them over, the rarest one first. Numbers for the hits are optional.
	static ExtAndWords_c * Create (
		const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, const uint16_t * pNodepos = nullptr );
	/// Where the words of a document of the last chunk stand at the distances of the query: the places of its last
	/// word, which is at iLastPlace there. Each word must have a place of its own in the query.
	VecTraits_T<const uint32_t> FindPhrases ( const ExtDoc_t & tDoc, int iLastPlace );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtAndWords:", iLevel ); }

private:
	struct Word_t
	{
		std::unique_ptr<ExtTerm_c> m_pTerm;
		uint16_t m_uNodepos;
		KeptDoc_t m_dKept[MAX_CHUNK]; ///< of each document of the chunk: where its hits are
		// of the document whose hits are read
		vex::Vector_T<uint32_t> m_dHits;
		const vex::Vector_T<uint32_t> * m_pHits; ///< the same, or those of an earlier operand with the same word

		bool IsRepeated () const { return m_pHits != &m_dHits; }
	};
	int m_iWords;
	std::unique_ptr<Word_t[]> m_dWords;
	const bool m_bReadsHits; ///< somebody may ask for them
	vex::Vector_T<uint32_t> m_dPhrases;
	HitDoc_t m_tHitDoc;
	MergedHits_c m_tHits;

	ExtAndWords_c ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, const uint16_t * pNodepos );
	ExtNode_i * GetOperand ( size_t uOperand ) const override
	{
		return uOperand < size_t ( m_iWords ) ? m_dWords[uOperand].m_pTerm.get () : nullptr;
	}
	/// Looks at so many documents, and puts those that match into the chunk from a place on. Returns how many, and -1
	/// at the end.
	int FindDocs ( int iFirst, int iLooks );
	/// Moves what the words up to this one know of documents to the documents' new places.
	void FollowDocs ( int iWord, int iFirst, const KeptDoc_t * pKept, int iKept );
	/// A query may have the same word a thousand times, and a document a million times.
	void ShareHits ();
	void ReadHits ( Word_t & tWord, uint64_t uHitlist );
	void OpenHits ( int iDoc );
};
