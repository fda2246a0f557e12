// OR of plain words for rankers that look at hits, the quorum of such words, and that of two words for all rankers. It
// finds what a chain of ExtOr_c or an ExtQuorum_c finds. But each posting is looked at once, whatever the number of
// words, and hits are read of those documents alone that somebody asks for.

#pragma once

#include "match/doc_window.h"
#include "match/merged_hits.h"
#include "match/operator_node.h"
#include "match/position_matchers.h"
#include "match/term_nodes.h"

class FieldSums_c;

class ExtOrWords_c final : public ExtOperator_c
{
public:
	/// More are joined by halves.
	static constexpr int MAX_WORDS = 64;
	/// Tests turn it off.
	static inline bool m_bEnabled = true;

	/// Documents need so many of the operands, but not all; if more than one, these must be different words. Null when
	/// they are not all plain words, or have to be charged as other nodes would charge them. Otherwise takes them over.
	static ExtOrWords_c * Create ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, int iThreshold = 1 );

	/// From now on documents tell in m_uHitlistOffset what their fields weigh, added up for each place of the query
	/// whose words a field has. In whatever order words stand, proximity is no greater. The sums must stay where they
	/// are. Who asks for them learns the fields from nowhere else. bRepeats: the query is one that repeats words.
	void TellFieldSums ( const FieldSums_c & tSums, bool bRepeats );

	/// From now on the hits of a document come word by word: for who takes them in any order.
	void LeaveHitsUnmerged () { m_tHits.LeaveUnmerged (); }

	void Reset ( const IVexQwordSetup & tSetup ) override;
	void HintDocid ( uint64_t uMinID ) override;
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	bool AddWords ( std::vector<ExtLeaf_c *> & dWords ) override;
	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtOrWords", iLevel ); }

private:
	/// A small first chunk tells a ranker early which documents are too light. And whoever has just jumped far ahead
	/// may do so again.
	static constexpr int FEW = 32;

	/// What a word adds to the tally of a document.
	struct Tally_t
	{
		uint64_t m_uWord;
		const FieldSums_c * m_pFieldSums = nullptr; ///< null when nobody wants to know, or an earlier word tells
		uint32_t m_uPlaces = 1;						///< so many of the query have the word
		float m_fOnce = NAN; ///< what the word adds to the weight of a document that has it once, if that can be told

		uint64_t Get ( const ExtDoc_t & tDoc ) const;
	};
	struct Word_t
	{
		std::unique_ptr<ExtLeaf_c> m_pLeaf;
		const Word_t * m_pFirst;  ///< with the same documents and places: most often the word itself
		bool m_bShares = false;	  ///< that one reads for both
		bool m_bNamesDocs = true; ///< else that one does so for both
		Tally_t m_tTally;
		// in its chunk: the next document, and the mark behind the last one
		const ExtDoc_t * m_pDoc;
		const ExtDoc_t * m_pEnd;
		bool m_bLastChunk;

		void Start ();
	};
	const int m_iWords;
	std::unique_ptr<Word_t[]> m_dWords;
	// The tally of a document is a bit for each word that it has. Where words must be counted, or fields are summed
	// up, it is the number of its words in the upper part, and the sum in the lower one. Where several words stand at
	// the same places of the query, the upper part is the number of the last such group that was added up.
	const uint64_t m_uThreshold;
	uint64_t m_uTallyMask = UINT64_MAX; ///< the part of it that documents keep in m_uHitlistOffset
	uint64_t m_uMaybeWords = 0;			///< words that documents may have though no bit says so: none or all
	bool m_bGroups = false;				///< fields are summed up, and not every word has one place of its own

	uint64_t m_uNext = 0;	  ///< the least of the words' next documents
	uint64_t m_uEnd = 0;	  ///< from here on some word has documents that are in no chunk yet
	uint64_t m_uReadFrom = 0; ///< where the chunks began when they were read last
	int m_iRead = FEW;		  ///< so many documents of a word are read next

	struct Cell_t
	{
		float m_fWeight = -0.0f; ///< unlike 0, it leaves every number as it is
		uint32_t m_uFields = 0;	 ///< where there are groups, only those of the last one
		uint64_t m_uTally = 0;

		void Add ( const Tally_t & tTally, const ExtDoc_t & tDoc );
		void AddToGroup ( const Tally_t & tTally, const ExtDoc_t & tDoc );
	};
	std::unique_ptr<DocWindow_T<Cell_t>> m_pWindow; ///< made when it is needed first
	bool m_bUsesWindow = false;

	HitDoc_t m_tHitDoc;
	MergedHits_c m_tHits;

	ExtOrWords_c ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, int iThreshold );
	ExtNode_i * GetOperand ( size_t uOperand ) const override
	{
		return uOperand < size_t ( m_iWords ) ? m_dWords[uOperand].m_pLeaf.get () : nullptr;
	}
	/// Gives words without documents their next chunk. False when too few have any.
	bool ReadChunks ();
	bool IsDense () const;
	void FindFirsts ();
	void CountWords ();
	// Each moves documents from the chunks into that of this node, as far as all chunks go, and returns their number.
	int MergeTwo ();
	int MergeDocs ();
	int AddUpDocs ();
	int TakeDocs ( int iFirst );
	void OpenHits ( int iDoc );
};
