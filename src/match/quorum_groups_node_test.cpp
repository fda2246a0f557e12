/*
 * Compares two ways to run a quorum on random documents and queries: ExtQuorumGroups_c and, with
 * m_bEnabled off, ExtQuorum_c. Ids and weights are expected as the latter gives them, hits as an
 * OR of the same operands does. Each query runs with three chunk sizes, since chunk borders decide
 * when operands are read on.
 */
#include "match/quorum_groups_node.h"

#include "match/test_find_all.h"

#include <random>

/// To the last bit of the weights. A word that the query repeats stands at each of its places, as in an OR.
TEST ( QuorumGroups, FindsWhatAQuorumFinds )
{
	std::mt19937 tRandom ( 99 );
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	const auto fnByDocument = [] ( const std::string & sFound )
	{
		std::map<std::string, std::pair<std::string, std::string>> hDocs; // what it weighs, and its hits
		std::istringstream tFound ( sFound );
		for ( std::string sDoc; std::getline ( tFound, sDoc ); )
			if ( !sDoc.empty () )
				hDocs[sDoc.substr ( 0, sDoc.find ( ' ' ) )] = {
					sDoc.substr ( 0, sDoc.find ( ':' ) ), sDoc.substr ( sDoc.find ( ':' ) ) };
		return hDocs;
	};
	int iGroups = 0;
	size_t uFound = 0;
	for ( size_t uRound = 0; uRound < 60; uRound++ )
	{
		MemoryPostings_c tPostings;
		uint64_t uDocid = 0;
		for ( size_t i = 0; i < ( uRound % 4 ? 200 : 2000 ); i++ )
		{
			// Two rounds in three have gaps of 1 or 2, the third has gaps up to 1000, which makes
			// dense and sparse lists.
			uDocid += 1 + fnBelow ( uRound % 3 ? 2 : 1000 );
			std::string sText;
			// The nested draw favours the first letters, so that there are frequent and rare
			// words.
			for ( size_t uWords = fnBelow ( 12 ); uWords > 0; uWords-- )
				sText += std::string ( fnBelow ( 5 ) ? " " : "|" ) + char ( 'a' + fnBelow ( 1 + fnBelow ( 9 ) ) );
			tPostings.AddDoc ( uDocid, sText );
		}
		for ( size_t i = 0; i < 20; i++ )
		{
			const size_t uOperands = 3 + fnBelow ( 5 );
			std::string sQuery = "(or";
			for ( size_t j = 0; j < uOperands; j++ )
			{
				const char cWord = char ( 'a' + fnBelow ( 9 ) );
				sQuery += fnBelow ( 4 ) ? vexFormat ( " %c", cWord ).cstr ()
										: vexFormat ( " (or %c x%c)", cWord, cWord ).cstr ();
			}
			const auto pOr = TreeBuilder_c::Build ( sQuery + ")" );
			const auto pQuorum = TreeBuilder_c::Build ( sQuery + ")" );
			// Create() makes a group of several forms only when all of them share one position.
			for ( XQNode_t * pTree : { pOr.get (), pQuorum.get () } )
				for ( XQNode_t * pOperand : pTree->m_dChildren )
					if ( !pOperand->m_dChildren.IsEmpty () ) // both are forms of one word
						pOperand->m_dChildren[1]->m_dWords[0].m_iAtomPos =
							pOperand->m_dChildren[0]->m_dWords[0].m_iAtomPos;
			pQuorum->SetOp ( VEX_QUERY_QUORUM );
			pQuorum->m_bVirtuallyPlain = true;
			// From 2 to one less than the number of operands: 2, 3 or 4 for five of them.
			pQuorum->m_iOpArg = int ( 2 + fnBelow ( uOperands - 2 ) );
			for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 7 } )
			{
				ExtNode_i::m_iMaxChunk = iChunk;
				const auto fnFind = [&] ( const XQNode_t & tTree, bool bGroups )
				{
					ExtQuorumGroups_c::m_bEnabled = bGroups;
					ExtNode_i * pNode = ExtNode_i::Create ( &tTree, { tPostings } );
					iGroups += dynamic_cast<ExtQuorumGroups_c *> ( pNode ) != nullptr;
					// the second run starts in the middle of the first one
					if ( pNode->GetDocsChunk () )
						pNode->GetDocsChunk ();
					pNode->Reset ( tPostings );
					return fnByDocument ( vexFindAll ( pNode, i % 3 == 0 ) );
				};
				auto hExpected = fnFind ( *pQuorum, false );
				const auto hFound = fnFind ( *pQuorum, true );
				// The last run has bGroups set, which leaves the switch on for whatever runs
				// later.
				const auto hAny = fnFind ( *pOr, true );
				// An OR finds whatever the quorum finds, so at() must have the document.
				for ( auto & [sDocid, tDoc] : hExpected )
					tDoc.second = hAny.at ( sDocid ).second;
				ASSERT_EQ ( hExpected, hFound ) << sQuery << " by " << iChunk;
				uFound += hFound.size ();
			}
			ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
		}
	}
	// There are 60 * 20 * 3 = 3600 quorum runs with groups allowed. Unless many of them really use
	// groups, the comparison proves little.
	EXPECT_LT ( 1000, iGroups );
	EXPECT_LT ( 10000u, uFound );
}
