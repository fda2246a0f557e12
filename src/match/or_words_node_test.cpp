/*
 * Runs random and hand-made queries over postings in memory and compares what vexFindAll prints
 * with ExtOrWords_c in the tree and without it. The greatest chunk and the switch for joining are
 * static, so tests that vary them set them before creating a node, and the fixture puts them back.
 * The last tests check what such a comparison cannot: hits left unmerged, and lists whose ids do
 * not ascend or come twice.
 */
#include "match/or_words_node.h"

#include "match/boolean_nodes.h"
#include "match/test_find_all.h"

#include <iterator>
#include <random>
#include <regex>

namespace
{
/// Without the weights where there are many words: these are added up in another order, which rounds them differently.
std::string ForCompare ( const std::string & sFound, size_t uWords )
{
	// Cuts a number between a space and a colon, so " 1500:" becomes ":"; all else is still
	// compared.
	return uWords < size_t ( VEX_MANY_OPERANDS ) ? sFound
												 : std::regex_replace ( sFound, std::regex ( " [0-9]+:" ), ":" );
}

class OrWords : public ::testing::Test
{
protected:
	// Googletest calls this after a failed ASSERT too, which leaves a test early; the static
	// values would otherwise carry over into the next test.
	void TearDown () override
	{
		ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
		ExtOrWords_c::m_bEnabled = true;
	}
};
} // namespace

/// To the last bit of the weights, unless there are many words.
TEST_F ( OrWords, FindsWhatOtherNodesFind )
{
	std::mt19937 tRandom ( 82 );
	// Yields 0 to uLimit - 1. The limit must not be 0, since the remainder would be undefined.
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	int iJoined = 0;
	for ( size_t uRound = 0; uRound < 60; uRound++ )
	{
		// from words of all documents to rare ones
		MemoryPostings_c tPostings;
		const uint64_t dGaps[] = { 1, 3, 100, 5000, 1ull << 40 };
		const uint64_t uGap = dGaps[uRound % 5];
		const size_t uDocs = uRound % 3 ? 100 : 3000;
		// Every fourth round ends close below DOCID_MAX. A step is at most uGap, so after uDocs
		// steps the id is at most DOCID_MAX - 1 and cannot be taken for the end of a chunk.
		uint64_t uDocid = uRound % 4 ? 0 : DOCID_MAX - 1 - uDocs * uGap;
		for ( size_t i = 0; i < uDocs; i++ )
		{
			uDocid += 1 + fnBelow ( uGap );
			std::string sText;
			// The limit of the letter is random too, which favours the first ones: 'a' can come
			// from all 20 limits, 't' only from the largest.
			for ( size_t uWords = fnBelow ( 9 ); uWords > 0; uWords-- )
				sText += std::string ( fnBelow ( 5 ) ? " " : "|" ) + char ( 'a' + fnBelow ( 1 + fnBelow ( 20 ) ) );
			tPostings.AddDoc ( uDocid, sText );
		}
		for ( size_t i = 0; i < 10; i++ )
		{
			// 'u' and those behind it are in no document, but may move the others far back
			std::string sWords = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-";
			std::shuffle ( sWords.begin (), sWords.end (), tRandom );
			// Odd queries get 2 to 5 words, queries 0 and 6 up to MAX_WORDS, the others up to 21.
			sWords.resize ( 2 + fnBelow ( i % 2 ? 4 : i % 3 ? 20 : ExtOrWords_c::MAX_WORDS - 1 ) );
			// The threshold lies between 2 and one less than the number of words, for 5 words from
			// 2 to 4, so it is neither a plain OR nor an AND. With two words no such number
			// exists, and fnBelow would get 0.
			const bool bQuorum = sWords.size () > 2 && fnBelow ( 2 );
			std::string sQuery = bQuorum ? "(quorum/" + std::to_string ( 2 + fnBelow ( sWords.size () - 2 ) ) : "(or";
			if ( !bQuorum && fnBelow ( 3 ) == 0 )
				sWords.back () = sWords.front ();
			for ( char cWord : sWords )
				sQuery += std::string ( " " ) + cWord;
			const auto pTree = TreeBuilder_c::Build ( sQuery + ")" );
			pTree->m_dSpec.m_dFieldMask.m_dMask[0] = fnBelow ( 4 ) ? UINT32_MAX : 2;
			for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 7 } )
			{
				ExtNode_i::m_iMaxChunk = iChunk;
				const auto fnFind = [&] ( bool bJoin )
				{
					ExtOrWords_c::m_bEnabled = bJoin;
					ExtNode_i * pNode = ExtNode_i::Create ( pTree.get (), { tPostings } );
					iJoined += dynamic_cast<ExtOrWords_c *> ( pNode ) != nullptr;
					// the second run starts in the middle of the first one
					if ( pNode->GetDocsChunk () )
						pNode->GetDocsChunk ();
					pNode->Reset ( tPostings );
					return vexFindAll ( pNode, i % 3 == 0 );
				};
				// Zero keeps the weights in the comparison for a quorum of any size.
				const size_t uWords = bQuorum ? 0 : sWords.size ();
				// The compiler may evaluate the two runs in either order. This does no harm, as
				// each sets the switch itself and draws no random numbers.
				ASSERT_EQ ( ForCompare ( fnFind ( false ), uWords ), ForCompare ( fnFind ( true ), uWords ) )
					<< sQuery << " by " << iChunk;
			}
		}
	}
	// One for each of 60 rounds, 10 queries and 3 chunk sizes: 60 * 10 * 3. A query for which the
	// joining node was not built would lower the sum, where the comparison alone would still pass.
	EXPECT_EQ ( 1800, iJoined );
}

/// More than one node takes.
TEST_F ( OrWords, AreJoinedByHalves )
{
	std::mt19937 tRandom ( 7 );
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	for ( size_t uWords : { 65, 100, 129, 600 } )
	{
		MemoryPostings_c tPostings;
		for ( uint64_t uDocid = 1; uDocid <= 300; uDocid++ )
		{
			std::string sText;
			for ( size_t u = fnBelow ( 9 ); u > 0; u-- )
				sText += std::string ( " " ) + char ( 'a' + fnBelow ( 7 ) );
			tPostings.AddDoc ( uDocid, sText );
		}
		std::string sMany = "(or";
		std::vector<std::unique_ptr<XQNode_t>> dWords;
		for ( size_t u = 0; u < uWords; u++ )
		{
			const std::string sWord ( 1, char ( 'a' + fnBelow ( 6 ) ) );
			dWords.push_back ( TreeBuilder_c::Build ( sWord ) );
			// A word built alone does not know its place in the long query, so it is set by hand,
			// counted from 1.
			dWords.back ()->m_dWords[0].m_iAtomPos = int ( u ) + 1;
			// as wildcards nest them
			sMany += u % 5 > 2 ? " (or " + sWord + ")" : " " + sWord;
		}
		const auto pMany = TreeBuilder_c::Build ( sMany + ")" );
		for ( bool bOneByOne : { false, true } )
		{
			// The reference is a chain of two-way ORs leaning to the left, so 65 words make 64
			// nodes.
			ExtNode_i * pChain = nullptr;
			for ( const auto & pWord : dWords )
			{
				ExtNode_i * pNode = ExtNode_i::Create ( pWord.get (), { tPostings } );
				pChain = pChain ? new ExtOr_c ( pChain, pNode, tPostings ) : pNode;
			}
			EXPECT_EQ ( ForCompare ( vexFindAll ( pChain, bOneByOne ), uWords ),
				ForCompare ( vexFindAll ( ExtNode_i::Create ( pMany.get (), { tPostings } ), bOneByOne ), uWords ) )
				<< uWords;
		}
	}
}

/// As where words are sought in several forms at once, most of which stand at the same places.
TEST_F ( OrWords, FindsEachFormOfAWord )
{
	std::mt19937 tRandom ( 87 );
	const auto fnBelow = [&] ( size_t uLimit ) { return size_t ( tRandom () % uLimit ); };
	for ( size_t uRound = 0; uRound < 300; uRound++ )
	{
		MemoryPostings_c tPostings;
		for ( uint64_t uDocid = 1; uDocid < 60; uDocid++ )
		{
			std::string sText;
			for ( size_t uWords = fnBelow ( 30 ); uWords > 0; uWords-- )
				sText += std::string ( fnBelow ( 9 ) ? " " : "|" ) + char ( 'a' + fnBelow ( 1 + fnBelow ( 5 ) ) );
			tPostings.AddDoc ( uDocid, sText );
		}
		// 'f' is 'a' as it was written, here and there in another form
		for ( const auto & [uDocid, dHits] : tPostings.m_hWords["a"] )
			for ( uint32_t uHit : dHits )
				if ( fnBelow ( 9 ) )
					tPostings.m_hWords["f"][uDocid].push_back ( uHit );
		std::string sQuery = "(or";
		std::vector<int> dPlaces;
		for ( size_t uForms = 2 + fnBelow ( uRound % 2 ? 4 : 20 ); uForms > 0; uForms-- )
		{
			const char cWord = char ( 'a' + fnBelow ( 6 ) );
			const int iPlace = 1 + int ( fnBelow ( 3 ) );
			// The same word is repeated up to six times at one place. Each word written into the
			// query adds one entry to dPlaces, so that entry i belongs to child i below; 60 is the
			// most for both.
			for ( size_t uTimes = 1 + fnBelow ( 6 ); uTimes > 0 && dPlaces.size () < 60; uTimes-- )
			{
				sQuery += std::string ( " " ) + cWord;
				dPlaces.push_back ( iPlace );
			}
		}
		const auto pTree = TreeBuilder_c::Build ( sQuery + ")" );
		for ( size_t i = 0; i < dPlaces.size (); i++ )
			pTree->m_dChildren[int64_t ( i )]->m_dWords[0].m_iAtomPos = dPlaces[i];
		for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 4, 7 } )
		{
			ExtNode_i::m_iMaxChunk = iChunk;
			const auto fnFind = [&] ( bool bJoin )
			{
				ExtOrWords_c::m_bEnabled = bJoin;
				return vexFindAll ( ExtNode_i::Create ( pTree.get (), { tPostings } ), false );
			};
			ASSERT_EQ (
				ForCompare ( fnFind ( false ), dPlaces.size () ), ForCompare ( fnFind ( true ), dPlaces.size () ) )
				<< sQuery << " by " << iChunk;
		}
	}
}

/// Nobody who only counts hits needs them in order.
TEST_F ( OrWords, HandsOutHitsWordByWord )
{
	MemoryPostings_c tPostings;
	tPostings.AddDoc ( 1, "a b a c b a" );
	tPostings.AddDoc ( 2, "b" );
	tPostings.AddDoc ( 3, "c b a|a c" );
	tPostings.AddDoc ( 4, "b c b c" );
	const auto pTree = TreeBuilder_c::Build ( "(or a a b c)" );
	pTree->m_dChildren[1]->m_dWords[0].m_iAtomPos = 1; // another form of the first one
	const auto fnFind = [&] ( bool bMerged )
	{
		auto * pNode = dynamic_cast<ExtOrWords_c *> ( ExtNode_i::Create ( pTree.get (), { tPostings } ) );
		if ( !bMerged )
			pNode->LeaveHitsUnmerged ();
		std::istringstream tFound ( vexFindAll ( pNode, false ) );
		std::vector<std::vector<std::string>> dFound;
		for ( std::string sDoc; std::getline ( tFound, sDoc ); )
		{
			std::istringstream tDoc ( sDoc );
			dFound.emplace_back ( std::istream_iterator<std::string> ( tDoc ), std::istream_iterator<std::string> () );
		}
		return dFound;
	};
	for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 4 } )
	{
		ExtNode_i::m_iMaxChunk = iChunk;
		auto dMerged = fnFind ( true );
		auto dByWord = fnFind ( false );
		// Words alternate in documents 1, 3 and 4, so order by place and order by word must
		// differ. Without this check the test would pass even if LeaveHitsUnmerged did nothing;
		// sorting then shows that no hit was lost or added.
		EXPECT_NE ( dMerged, dByWord );
		for ( auto * pFound : { &dMerged, &dByWord } )
			for ( auto & dDoc : *pFound )
				std::ranges::sort ( dDoc );
		EXPECT_EQ ( dMerged, dByWord ) << iChunk;
	}
}

/// Of a damaged list a part may be found, but the search must end.
TEST_F ( OrWords, EndsWhereDocumentsDoNotAscend )
{
	MemoryPostings_c tPostings;
	// DOCID_MAX is also the id that ends a chunk. Three documents have words of the query, but two
	// lines are expected.
	for ( const uint64_t uDocid : { uint64_t ( 1 ), DOCID_MAX } )
		tPostings.AddDoc ( uDocid, "a" );
	tPostings.AddDoc ( 5, "b c" );
	for ( const char * sQuery : { "(or a b)", "(or a b c)" } )
	{
		// The tree is a temporary, gone when this statement ends, so the node must not need it
		// during the search.
		ExtNode_i * pNode = ExtNode_i::Create ( TreeBuilder_c::Build ( sQuery ).get (), { tPostings } );
		ASSERT_TRUE ( dynamic_cast<ExtOrWords_c *> ( pNode ) );
		const std::string sFound = vexFindAll ( pNode, false );
		EXPECT_EQ ( 2, std::ranges::count ( sFound, '\n' ) ) << sFound;
	}
}

/// All words find the same documents, one of them twice.
TEST_F ( OrWords, EndsWhereListsRepeatDocuments )
{
	struct Postings_t : MemoryPostings_c
	{
		struct Reader_t : IVexQword
		{
			CVexMatch m_tDoc;
			// Taken from the back: 3, 5, 4, 5, then 0 for the end. Document 5 stands both before
			// and after 4, and three lines are expected from the four entries.
			std::vector<uint64_t> m_dLeft = { 5, 4, 5, 3 };
			bool m_bHit = false;

			const CVexMatch & GetNextDoc ( uint32_t * ) override
			{
				m_tDoc.m_uDocID = m_dLeft.empty () ? 0 : m_dLeft.back ();
				if ( !m_dLeft.empty () )
					m_dLeft.pop_back ();
				m_dQwordFields.Set ( 0 );
				m_uMatchHits = 1;
				return m_tDoc;
			}
			void SeekHitlist ( int64_t ) override { m_bHit = true; }
			uint32_t GetNextHit () override { return std::exchange ( m_bHit, false ) ? HitPos::Create ( 0, 1 ) : 0; }
		};
		IVexQword * QwordSpawn ( const XQKeyword_t & ) const override { return new Reader_t; }
		// Sets the count and reports success at once, as 4 is not zero.
		bool QwordSetup ( IVexQword * pQword ) const override { return ( pQword->m_iDocs = 4 ); }
	} tPostings;
	std::string sQuery = "(or";
	for ( int i = 0; i < 40; i++ )
		sQuery += " w" + std::to_string ( i );
	ExtNode_i * pNode = ExtNode_i::Create ( TreeBuilder_c::Build ( sQuery + ")" ).get (), { tPostings } );
	ASSERT_TRUE ( dynamic_cast<ExtOrWords_c *> ( pNode ) );
	const std::string sFound = vexFindAll ( pNode, false );
	EXPECT_EQ ( 3, std::ranges::count ( sFound, '\n' ) ) << sFound;
}
