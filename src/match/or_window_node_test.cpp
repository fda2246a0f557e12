#include "match/or_window_node.h"

#include "match/test_memory_postings.h"

#include <algorithm>
#include <random>

namespace
{
class OrWindow : public ::testing::Test
{
protected:
	std::mt19937 m_tRandom{ 23 };

	void TearDown () override { ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK; }
	int Below ( int iLimit ) { return int ( m_tRandom () % uint32_t ( iLimit ) ); }

	/// Mostly alternatives, nested in any way. Some words are in no document, and some are repeated.
	std::string MakeQuery ( int iDepth )
	{
		if ( !iDepth || !Below ( 4 ) )
			return { char ( 'a' + Below ( 9 ) ) };
		static const char * const dOps[] = { "(or", "(or", "(or", "(and", "(maybe", "(andnot", "(phrase" };
		const int iOp = Below ( 7 );
		std::string sQuery = dOps[iOp];
		for ( int i = 2 + Below ( 4 ); i > 0; i-- )
			sQuery += " " + MakeQuery ( iOp < 6 ? iDepth - 1 : 0 );
		return sQuery + ")";
	}
	void LimitFields ( XQNode_t & tNode )
	{
		if ( !Below ( 3 ) )
			tNode.m_dSpec.m_dFieldMask.m_dMask[0] = uint32_t ( 1 + Below ( 7 ) );
		for ( XQNode_t * pChild : tNode.m_dChildren )
			LimitFields ( *pChild );
	}
};

/// Documents with their fields, and the weights beside them.
std::string FindDocs ( ExtNode_i & tRoot, std::vector<float> & dWeights )
{
	dWeights.clear ();
	// as the ranker does it; no two words weigh the same, and some less than nothing
	ExtQwordsHash_t hQwords;
	tRoot.GetQwords ( hQwords );
	for ( auto & tEntry : hQwords )
		tEntry.m_tValue.m_fIDF = 0.37f / float ( tEntry.m_tValue.m_iDocs + 1 ) - 0.01f;
	tRoot.SetQwordsIDF ( hQwords );
	std::string sFound;
	while ( const ExtDoc_t * pDoc = tRoot.GetDocsChunk () )
		for ( ; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
		{
			sFound += std::to_string ( pDoc->m_uDocid ) + ":" + std::to_string ( pDoc->m_uDocFields ) + " ";
			dWeights.push_back ( pDoc->m_fTFIDF );
		}
	return sFound;
}
} // namespace

/// To the last bit of the weights, unless there are so many operands that merging adds them in another order.
TEST_F ( OrWindow, FindsWhatMergingFinds )
{
	int iWindows = 0;
	for ( int iRound = 0; iRound < 60; iRound++ )
	{
		MemoryPostings_c tPostings;
		const uint64_t dGaps[] = { 1, 3, 100, 5000, 1ull << 40 };
		const uint64_t uGap = dGaps[iRound % 5];
		uint64_t uDocid = iRound % 3 ? 0 : DOCID_MAX - 1 - 400 * uGap;
		for ( int i = 0; i < 400; i++ )
		{
			uDocid += 1 + m_tRandom () % uGap;
			std::string sText;
			for ( int iWord = 1 + Below ( 12 ); iWord > 0; iWord-- )
				sText += Below ( 5 ) ? std::string ( " " ) + char ( 'a' + Below ( 1 + Below ( 8 ) ) ) : "|";
			tPostings.AddDoc ( uDocid, sText );
		}
		for ( int i = 0; i < 40; i++ )
		{
			const std::string sQuery = MakeQuery ( 1 + i % 4 );
			const auto pTree = TreeBuilder_c::Build ( sQuery );
			LimitFields ( *pTree );
			TreeArgs_t tArgs{ tPostings };
			const std::unique_ptr<ExtNode_i> pMerging ( ExtNode_i::Create ( pTree.get (), tArgs ) );
			std::vector<float> dExpected, dWeights;
			const std::string sExpected = FindDocs ( *pMerging, dExpected );
			const bool bMany = std::count ( sQuery.begin (), sQuery.end (), ' ' ) >= 32;

			tArgs.m_bReadsHits = false;
			const std::unique_ptr<ExtNode_i> pRoot ( ExtNode_i::Create ( pTree.get (), tArgs ) );
			iWindows += dynamic_cast<ExtOrWindow_c *> ( pRoot.get () ) != nullptr;
			for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 7 } )
			{
				ExtNode_i::m_iMaxChunk = iChunk;
				// the second run starts in the middle of the first one
				for ( int iRead = Below ( 3 ); iRead > 0; iRead-- )
					pRoot->GetDocsChunk ();
				pRoot->Reset ( tPostings );
				ASSERT_EQ ( sExpected, FindDocs ( *pRoot, dWeights ) ) << sQuery << " in chunks of " << iChunk;
				for ( size_t j = 0; j < dWeights.size (); j++ )
					ASSERT_NEAR ( dExpected[j], dWeights[j], bMany ? 1e-6 : 0 ) << sQuery;
				pRoot->Reset ( tPostings );
			}
			ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
		}
	}
	EXPECT_LT ( 500, iWindows );
}

/// Silence would be taken for a document without hits.
TEST_F ( OrWindow, HasNoHits )
{
	MemoryPostings_c tPostings;
	tPostings.AddDoc ( 1, "a b" );
	TreeArgs_t tArgs{ tPostings };
	tArgs.m_bReadsHits = false;
	const auto pTree = TreeBuilder_c::Build ( "(or a b c)" );
	const std::unique_ptr<ExtNode_i> pRoot ( ExtNode_i::Create ( pTree.get (), tArgs ) );
	const ExtDoc_t * pDocs = pRoot->GetDocsChunk ();
	ASSERT_TRUE ( pDocs );
	EXPECT_EXIT ( pRoot->GetHitsChunk ( pDocs ), testing::ExitedWithCode ( 1 ), "" );
}
