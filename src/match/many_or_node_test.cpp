/*
 * Results of one long OR are compared with those of a chain of ExtOr_c over the same words and
 * random documents. Each pair is read with four chunk sizes and in both ways of vexFindAll. Chunks
 * of 1 make the nodes stop and go on as often as can be.
 */
#include "match/many_or_node.h"

#include "match/boolean_nodes.h"
#include "match/or_words_node.h"
#include "match/test_find_all.h"
#include "match/test_random_query.h"

/// To the last bit of the weights.
TEST ( ManyOr, FindsWhatAChainFinds )
{
	ExtOrWords_c::m_bEnabled = false;
	std::mt19937 tRandom ( 7 );
	RandomQuery_c tMaker ( tRandom );
	// Rounds 0 and 20 have 600 operands, above the 512 from which ExtLongOr_c may make chunks
	// small.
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
			// Built alone, each word must be given the place that it has in the long query.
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
				EXPECT_EQ ( vexFindAll ( fnMakeChain (), bOneByOne ),
					vexFindAll ( ExtNode_i::Create ( pMany.get (), { tPostings } ), bOneByOne ) )
					<< sMany << " by " << iChunk;
		}
		// Static, so it would stay at 7 for other tests.
		ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
	}
	ExtOrWords_c::m_bEnabled = true;
}
