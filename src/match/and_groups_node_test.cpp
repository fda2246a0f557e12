/*
 * Compares ExtAndGroups_c with the chain on random documents and queries, each of them run with
 * the node turned off and then on. The seed is fixed, so a failure comes again. The switch and the
 * chunk size are static and shared with other tests: the last run of a pair leaves the node turned
 * on, and the chunk size is put back after each query.
 */
#include "match/and_groups_node.h"

#include "match/test_find_all.h"

#include <random>

/// To the last bit of the weights.
TEST ( AndGroups, FindsWhatAChainFinds )
{
	std::mt19937 tRandom ( 9 );
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	int iJoined = 0;
	size_t uFound = 0;
	for ( size_t uRound = 0; uRound < 40; uRound++ )
	{
		// parts of a live index, in which other words are rare
		MemoryPostings_c dParts[2];
		uint64_t uDocid = 0;
		for ( size_t i = 0; i < ( uRound % 4 ? 200 : 3000 ); i++ )
		{
			// Documents lie 1 or 2 apart in two rounds of three, and up to 1000 apart in the
			// third.
			uDocid += 1 + fnBelow ( uRound % 3 ? 2 : 1000 );
			std::string sText;
			for ( size_t uWords = fnBelow ( 12 ); uWords > 0; uWords-- )
			{
				// The inner limit is random too, which makes small numbers frequent. Odd documents
				// count from a upwards and even ones from t downwards, so a word that is frequent
				// in one part is rare in the other.
				const size_t uWord = fnBelow ( 1 + fnBelow ( 20 ) );
				sText += std::string ( fnBelow ( 5 ) ? " " : "|" ) + char ( i % 2 ? 'a' + uWord : 't' - uWord );
			}
			dParts[i % 2].AddDoc ( uDocid, sText );
		}
		for ( size_t i = 0; i < 20; i++ )
		{
			// some words are in no document, some in several groups
			const auto fnWord = [&]
			{ return std::string ( " " ) + char ( 'a' + fnBelow ( 21 ) ) + ( fnBelow ( 5 ) ? "" : "*" ); };
			std::string sQuery = "(and";
			for ( size_t uGroups = 2 + fnBelow ( 3 ); uGroups > 0; uGroups-- )
			{
				sQuery += fnBelow ( 4 ) ? " (or" : " (and";
				for ( size_t uWords = 1 + fnBelow ( 1 + fnBelow ( 20 ) ); uWords > 0; uWords-- )
					sQuery += fnWord ();
				sQuery += ")";
			}
			sQuery += ")";
			// asks for later and later documents
			if ( i % 4 == 0 )
				sQuery.insert ( 0, "(maybe" + fnWord () + " " ).append ( ")" );
			const auto pTree = TreeBuilder_c::Build ( sQuery );
			const bool bSwap = fnBelow ( 2 );
			for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 7 } )
			{
				ExtNode_i::m_iMaxChunk = iChunk;
				const auto fnFind = [&] ( bool bGroups )
				{
					ExtAndGroups_c::m_bEnabled = bGroups;
					ExtNode_i * pNode = ExtNode_i::Create ( pTree.get (), { dParts[bSwap] } );
					// Counts trees with the node at the root, so queries inside a "maybe" do not
					// add to it.
					iJoined += dynamic_cast<ExtAndGroups_c *> ( pNode ) != nullptr;
					// the next part begins in the middle of this one
					if ( const ExtDoc_t * pDocs = pNode->GetDocsChunk () )
						pNode->GetHitsChunk ( pDocs );
					pNode->Reset ( dParts[!bSwap] );
					return vexFindAll ( pNode, i % 3 == 0 );
				};
				const std::string sExpected = fnFind ( false );
				ASSERT_EQ ( sExpected, fnFind ( true ) ) << sQuery << " by " << iChunk;
				uFound += !sExpected.empty ();
			}
			ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
		}
	}
	// Without these two the test could pass by comparing chains with chains, or empty results.
	EXPECT_LT ( 500, iJoined );
	EXPECT_LT ( 500u, uFound );
}
