#include "match/many_or_node.h"

#include "match/boolean_nodes.h"
#include "match/test_memory_postings.h"
#include "match/test_random_query.h"

#include <bit>

namespace
{
/// All documents with their weights and hits; nobody asks for those of every third one.
std::string Find ( ExtNode_i * pNode, bool bOneByOne )
{
	const std::unique_ptr<ExtNode_i> pRoot ( pNode );
	ExtQwordsHash_t hQwords;
	pRoot->GetQwords ( hQwords );
	for ( auto & tEntry : hQwords )
		tEntry.m_tValue.m_fIDF = 0.37f / float ( tEntry.m_tValue.m_iDocs + 1 );
	pRoot->SetQwordsIDF ( hQwords );
	std::map<uint64_t, std::string> hFound;
	while ( const ExtDoc_t * pDoc = pRoot->GetDocsChunk () )
	{
		std::vector<ExtDoc_t> dWanted;
		for ( ; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
		{
			hFound[pDoc->m_uDocid] = "\n" + std::to_string ( pDoc->m_uDocid ) + " " +
									 std::to_string ( pDoc->m_uDocFields ) + " " +
									 std::to_string ( std::bit_cast<uint32_t> ( pDoc->m_fTFIDF ) ) + ":";
			if ( pDoc->m_uDocid % 3 )
				dWanted.push_back ( *pDoc );
		}
		const auto fnRead = [&] ( const ExtDoc_t * pWanted )
		{
			const ExtHit_t * pHit = pRoot->GetHitsChunk ( pWanted );
			for ( const ExtHit_t * p = pHit; p && p->m_uDocid != DOCID_MAX; p++ )
				hFound.at ( p->m_uDocid ) +=
					" " + std::to_string ( p->m_uHitpos ) + "q" + std::to_string ( p->m_uQuerypos );
			return pHit != nullptr;
		};
		if ( bOneByOne )
			for ( const ExtDoc_t & tWanted : dWanted )
			{
				// of some only the first hits
				const ExtDoc_t dOne[] = { tWanted, *pDoc };
				while ( fnRead ( dOne ) && tWanted.m_uDocid % 4 )
					;
			}
		else
		{
			dWanted.push_back ( *pDoc );
			while ( fnRead ( dWanted.data () ) )
				;
		}
	}
	std::string sFound;
	for ( const auto & tDoc : hFound )
		sFound += tDoc.second;
	return sFound;
}
} // namespace

/// To the last bit of the weights.
TEST ( ManyOr, FindsWhatAChainFinds )
{
	std::mt19937 tRandom ( 7 );
	RandomQuery_c tMaker ( tRandom );
	for ( int iRound = 0; iRound < 40; iRound++ )
	{
		// very many operands hand out their documents in small chunks
		const int iOperands = iRound % 20 ? ExtManyOr_c::MIN_OPERANDS : 600;
		MemoryPostings_c tPostings;
		for ( int iDoc = 0; iDoc < ( iRound % 20 ? 60 : 300 ); iDoc++ )
			tPostings.AddDoc ( uint64_t ( iDoc + 1 ), tMaker.Document () );
		std::string sMany = "(or";
		std::vector<std::unique_ptr<XQNode_t>> dWords;
		for ( int i = 0; i < iOperands; i++ )
		{
			// some are in no document
			const std::string sWord ( 1, char ( 'a' + tMaker.Below ( 6 ) ) );
			dWords.push_back ( TreeBuilder_c::Build ( sWord ) );
			dWords.back ()->m_dWords[0].m_iAtomPos = i + 1;
			// as wildcards nest them
			const bool bInner = i % 5 > 2;
			sMany += ( bInner ? " (or " : " " ) + sWord + ( bInner ? ")" : "" );
		}
		const auto pMany = TreeBuilder_c::Build ( sMany + ")" );
		const auto fnMakeChain = [&]
		{
			ExtNode_i * pChain = nullptr;
			for ( const auto & pWord : dWords )
			{
				ExtNode_i * pNode = ExtNode_i::Create ( pWord.get (), { tPostings } );
				pChain = pChain ? new ExtOr_c ( pChain, pNode, tPostings ) : pNode;
			}
			return pChain;
		};
		for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 4, 7 } )
		{
			ExtNode_i::m_iMaxChunk = iChunk;
			for ( bool bOneByOne : { false, true } )
				EXPECT_EQ ( Find ( fnMakeChain (), bOneByOne ),
					Find ( ExtNode_i::Create ( pMany.get (), { tPostings } ), bOneByOne ) )
					<< sMany << " by " << iChunk;
		}
		ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
	}
}
