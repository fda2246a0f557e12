/*
 * Runs queries over small postings held in memory and compares what the evaluation tree gives with
 * places written by hand, with a plain reading of the same text, or with the same query run
 * another way. Search takes a chunk of documents from the tree, then the hits of those documents,
 * then the next chunk, and folds it all into a map of strings that one comparison can judge. Many
 * tests draw their texts and queries from a generator with a constant seed, so that a failure
 * repeats. The chunk size and the switch of ExtAndWords_c are static and thus shared by the tests,
 * so whoever changes them has to put them back.
 */
#include "index/query_result.h"
#include "match/and_words_node.h"
#include "match/hit_marker.h"
#include "match/subtree_cache.h"
#include "match/test_memory_postings.h"
#include "match/test_plain_reader.h"
#include "match/test_random_query.h"
#include "query/fulltext/test_language.h"
#include "query/query_context.h"

#include <algorithm>
#include <random>

namespace
{
class EvalTree : public ::testing::Test
{
protected:
	// An ASSERT leaves a test at once, so the chunk size is put back here and not at the end of
	// the tests that change it.
	void TearDown () override { ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK; }
};

using Found_t = std::map<uint64_t, std::string>;

// A hit at position 1 of field 0 that spans 30 words, with query position 1 and weight 30, becomes
// "0.1:30q1w30 ". The space at the end parts it from the next hit.
std::string Print ( const ExtHit_t & tHit )
{
	return std::to_string ( HitPos::GetField ( tHit.m_uHitpos ) ) + "." +
		   std::to_string ( HitPos::GetPos ( tHit.m_uHitpos ) ) + ":" + std::to_string ( tHit.m_uMatchlen ) + "q" +
		   std::to_string ( tHit.m_uQuerypos ) + "w" + std::to_string ( tHit.m_uWeight ) + " ";
}

/// Gives each word a weight, which it has once in a query.
ExtNode_i * Weigh ( ExtNode_i * pRoot, float fTimes = 1.0f )
{
	ExtQwordsHash_t hQwords;
	pRoot->GetQwords ( hQwords );
	// The weight depends on the first letter and on how many entries there are: of three, the one
	// that begins with b gets 2/3 of fTimes. With fTimes at zero the weights drop out, and Search
	// can compare documents and hits to the letter.
	for ( auto & tEntry : hQwords )
		tEntry.m_tValue.m_fIDF = fTimes * float ( tEntry.m_tKey.cstr ()[0] - 'a' + 1 ) / float ( hQwords.GetLength () );
	pRoot->SetQwordsIDF ( hQwords );
	return pRoot;
}

/// As position:length.
std::string Mark ( const XQNode_t * pRoot, const MemoryPostings_c & tDocument )
{
	const std::unique_ptr<CVexHitMarker> pMarker ( CVexHitMarker::Create ( pRoot, tDocument ) );
	// "none" means that no marker could be made, whereas an empty string comes from a marker that
	// found nothing to mark. The tests tell the two apart.
	if ( !pMarker )
		return "none";
	vex::Vector_T<VexHitMark_t> dMarks;
	pMarker->Mark ( dMarks );
	std::string sPlaces;
	for ( const VexHitMark_t & tMark : dMarks )
		sPlaces += ( sPlaces.empty () ? "" : " " ) + std::to_string ( tMark.m_uPosition ) + ":" +
				   std::to_string ( tMark.m_uSpan );
	return sPlaces;
}

/// Every document with its weight and its hits. Of each chunk only those documents are asked for that pass the filter.
template <typename FILTER> Found_t Search ( ExtNode_i * pRoot, FILTER && fnPasses )
{
	// Takes the tree over and deletes it at the end. A null tree is allowed and finds nothing.
	std::unique_ptr<ExtNode_i> pOwned ( pRoot );
	Found_t hFound;
	uint64_t uLast = 0;
	while ( const ExtDoc_t * pDocs = pRoot ? pRoot->GetDocsChunk () : nullptr )
	{
		std::vector<ExtDoc_t> dWanted;
		// A chunk ends with DOCID_MAX and must hold at least one document before it. A tree that
		// has no more returns null, not an empty chunk.
		EXPECT_NE ( DOCID_MAX, pDocs->m_uDocid );
		for ( ; pDocs->m_uDocid != DOCID_MAX; pDocs++ )
		{
			// Numbers must rise strictly, also from one chunk to the next, because uLast lives
			// outside the loop over chunks.
			EXPECT_LT ( uLast, pDocs->m_uDocid );
			uLast = pDocs->m_uDocid;
			if ( !fnPasses ( uLast ) )
				continue;
			dWanted.push_back ( *pDocs );
			// Begins the entry of the document, to which its hits are appended below. Rounding to
			// ten-thousandths hides differences in the last bits of a weight.
			hFound[uLast] = std::to_string ( lroundf ( pDocs->m_fTFIDF * 10000 ) ) + " ";
		}
		// The hits are asked for with a list of our own, which may leave out documents of the
		// chunk. It needs the same end mark as a chunk, even when the filter has dropped all of
		// them.
		dWanted.push_back ( { DOCID_MAX, nullptr, 0, 0, 0.0f } );
		// The hits may come in several parts. A hit of a document that was not asked for makes
		// at() throw if the filter has dropped that document.
		while ( const ExtHit_t * pHits = pRoot->GetHitsChunk ( dWanted.data () ) )
			for ( ; pHits->m_uDocid != DOCID_MAX; pHits++ )
				hFound.at ( pHits->m_uDocid ) += Print ( *pHits );
		// Once the hits are used up, asking again for the same documents must give null again and
		// not start over.
		EXPECT_EQ ( nullptr, pRoot->GetHitsChunk ( dWanted.data () ) );
	}
	return hFound;
}

// Sets no IDF, so the weight of a document is expected as "0" and its entry begins with "0 ".
Found_t Search ( const MemoryPostings_c & tPostings, const std::string & sQuery )
{
	return Search (
		ExtNode_i::Create ( TreeBuilder_c::Build ( sQuery ).get (), { tPostings } ), [] ( uint64_t ) { return true; } );
}
} // namespace

TEST_F ( EvalTree, FindsThePlacesOfEachOperator )
{
	// The first text has a at 1, 3 and 6, b at 2, 5 and 7, c at 4 and 8. In the second the full
	// stop takes place 3, and the bar begins another field. Expected places don't name the
	// document, so the cases are made to match in one document each.
	MemoryPostings_c tPostings;
	tPostings.AddDoc ( 1, "a b a c b a b c" );
	tPostings.AddDoc ( 2, "s t . u s | x" );
	tPostings.AddDoc ( 3, "k l m n" );
	// Take "near/2 a c": a at 3 with c at 4 gives 3:2, c at 4 with a at 6 gives 4:3, a at 6 with c
	// at 8 gives 6:3. For "notnear/1 a b" the a at 3 stays although b stands just before it, since
	// here a b that follows counts. In the cases of "before" with an "or", the phrase l m n
	// reaches beyond m, so the single l has to be taken, in whichever order the two are given.
	const struct
	{
		const char * m_sQuery;
		const char * m_sPlaces; ///< position:length
	} dCases[] = {
		{ "(phrase a b)", "1:2 6:2" },
		{ "(phrase a b c)", "6:3" },
		{ "(proximity/1 a c)", "3:2" },
		{ "(proximity/3 a c)", "3:2 4:3 6:3" },
		{ "(near/2 a c)", "3:2 4:3 6:3" },
		{ "(near/1 a b c)", "1:4 5:4" },
		{ "(near/1 t (or s t))", "1:2" },
		{ "(near/1 (or s t) s)", "1:2" },
		{ "(near/5 (sentence s t) (sentence u s))", "2:3" },
		{ "(before a b c)", "1:1 2:1 4:1 6:1 7:1 8:1" },
		{ "(before k (or (phrase l m n) l) m)", "1:1 2:1 3:1" },
		{ "(before k (or l (phrase l m n)) m)", "1:1 2:1 3:1" },
		{ "(before (or (phrase k l m) k) l n)", "1:1 2:1 4:1" },
		{ "(before (near/4 k n) m)", "" },
		{ "(before (near/4 k m) n)", "1:3 4:1" },
		{ "(notnear/1 a b)", "3:1" },
		{ "^a", "1:1" },
		{ "c$", "8:1" },
		{ "^b", "" },
		{ "(quorum/2 a x c)", "1:1 3:1 4:1 6:1 8:1" },
		{ "(sentence s t)", "1:1 2:1" },
		{ "(sentence t u)", "" },
		{ "(andnot a (not c))", "" },
		{ "(maybe c x)", "4:1 8:1" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_sPlaces, Mark ( TreeBuilder_c::Build ( tCase.m_sQuery ).get (), tPostings ) )
			<< tCase.m_sQuery;
	EXPECT_EQ ( "", Mark ( nullptr, tPostings ) );
	// An operator with a single operand gets no marker here, while the null query above gets one
	// that marks nothing.
	EXPECT_EQ ( "none", Mark ( TreeBuilder_c::Build ( "(before a)" ).get (), tPostings ) );
}

/// Who marks a text doesn't know its zones, so a query marks the same within them.
TEST_F ( EvalTree, MarksWhatPeopleType )
{
	const Language_c tLanguage;
	MemoryPostings_c tDocument;
	// The full stop takes place 5, so the words after it are b at 6, a at 7, b at 8 and c at 9.
	// For "a << c" this gives 3 with 4 and 7 with 9, but not the a at 1.
	tDocument.AddDoc ( 1, "a b a c . b a b c" );
	const struct
	{
		const char * m_sQuery;
		const char * m_sPlaces;
	} dCases[] = {
		{ "a", "1:1 3:1 7:1" },
		{ "a c", "1:1 3:1 4:1 7:1 9:1" },
		{ "a | x", "1:1 3:1 7:1" },
		{ "c -x", "4:1 9:1" },
		{ "c !b", "" },
		{ "x | (c (a | x))", "1:1 3:1 4:1 7:1 9:1" },
		{ "\"a b\"", "1:2 7:2" },
		{ "\"b * c\"", "2:3" },
		{ "\"a c\"~1", "3:2" },
		{ "\"a x c\"/2", "1:1 3:1 4:1 7:1 9:1" },
		{ "\"a x c\"/1", "1:1 3:1 4:1 7:1 9:1" },
		{ "\"a b c\"/0.9", "1:1 2:1 3:1 4:1 6:1 7:1 8:1 9:1" },
		{ "a << c", "3:1 4:1 7:1 9:1" },
		{ "a NEAR/1 c", "3:2" },
		{ "\"a b\" NEAR/2 c", "1:4 7:3" },
		{ "a NOTNEAR/1 b", "3:1" },
		{ "c MAYBE b", "2:1 4:1 6:1 8:1 9:1" },
		{ "a SENTENCE c", "1:1 3:1 4:1 7:1 9:1" },
		{ "a PARAGRAPH c", "1:1 3:1 4:1 7:1 9:1" },
		{ "^a", "1:1" },
		{ "c$", "9:1" },
		{ "^a c$", "1:1 9:1" },
		{ "\"^a b\"", "1:2" },
		{ "a^5 c", "1:1 3:1 4:1 7:1 9:1" },
	};
	// Each limit is put around each query by way of %s, and none of them may change the expected
	// places.
	static constexpr const char * LIMITS[] = { "%s", "ZONE:h1 %s", "ZONE:(h1,th) %s", "ZONESPAN:h1 %s",
		"ZONESPAN:(h1,th) %s", "@title %s", "@(title,body) %s", "@!body %s", "@title[50] %s",
		"@title[50] (ZONESPAN:h1 %s)" };
	for ( const auto & tCase : dCases )
		for ( const char * sLimit : LIMITS )
		{
			const CVexString sQuery = vexFormat ( sLimit, tCase.m_sQuery );
			const auto pParsed = tLanguage.Parse ( sQuery.cstr () );
			// Without this check a query that fails to parse could pass unseen: Mark gives an
			// empty string for a null root, which is just what "c !b" expects.
			ASSERT_TRUE ( pParsed->m_pRoot ) << sQuery.cstr ();
			EXPECT_EQ ( tCase.m_sPlaces, Mark ( pParsed->m_pRoot, tDocument ) ) << sQuery.cstr ();
		}
}

TEST_F ( EvalTree, FindsTheSameForManyOperandsOfNear )
{
	// The two counts lie on both sides of VEX_MANY_OPERANDS, which is 32, so both ways of joining
	// operands are covered.
	for ( const auto & [iOperands, sMatch] :
		{ std::pair ( 30, "0 0.1:30q1w30 " ), std::pair ( 40, "0 0.1:40q1w40 " ) } )
	{
		MemoryPostings_c tPostings;
		std::string sQuery = "(near/1";
		std::string sText;
		for ( int i = 0; i < iOperands; i++ )
		{
			// Every third operand takes c or a, the others a or b. The text has no a, so it runs
			// "c b b c b b" and has just one word for each operand.
			sQuery += i % 3 ? " (or a b)" : " (or c a)";
			sText += i % 3 ? " b" : " c";
		}
		tPostings.AddDoc ( 1, sText );
		// Two words more must not change the match. The third document lacks the first word, which
		// leaves 29 words for 30 operands, so it must not be found.
		tPostings.AddDoc ( 2, sText + " c b" );
		tPostings.AddDoc ( 3, sText.substr ( 2 ) );
		EXPECT_EQ ( ( Found_t{ { 1, sMatch }, { 2, sMatch } } ), Search ( tPostings, sQuery + ")" ) );
	}
}

TEST_F ( EvalTree, WeighsProximityAlikeInEveryField )
{
	MemoryPostings_c tPostings;
	// without a schema a document needs its words in one of the first fields, too
	for ( int iField : { 1, 127, 128, 255 } )
		tPostings.AddDoc ( uint64_t ( iField ),
			"a x x x x b x x x x c x x x x d" + std::string ( size_t ( iField ), '|' ) + "c d a b" );
	// The number of a document is also that of the field where "c d a b" stands, as each bar
	// begins the next field. In the first field the words lie five places apart, too far for
	// proximity/1. For document 128 the one hit is thus "0 128.1:4q1w4 ".
	const Found_t hFound = Search ( tPostings, "(proximity/1 a b c d)" );
	EXPECT_EQ ( 4u, hFound.size () );
	for ( const auto & [uField, sHits] : hFound )
		EXPECT_EQ ( "0 " + std::to_string ( uField ) + ".1:4q1w4 ", sHits );
}

/// Places that no index has, unless it is damaged.
TEST_F ( EvalTree, ComesToAnEndAtImpossiblePlaces )
{
	for ( uint32_t uHit : { UINT32_MAX, HitPos::END_FLAG } )
	{
		MemoryPostings_c tPostings;
		// All three words get the same single place in document 1, so that operators which step
		// from one place to the next meet the extreme value at once.
		for ( const char * sWord : { "a", "b", "c" } )
			tPostings.m_hWords[sWord][1] = { uHit };
		// What matters is that Search returns at all. Whether the one document is found is left
		// open.
		for ( const char * sOp : { "sentence", "near/2", "before", "notnear/1", "phrase", "proximity/2", "quorum/2" } )
			EXPECT_GE ( 1u, Search ( tPostings, std::string ( "(" ) + sOp + " a b c)" ).size () ) << sOp;
	}
}

/// A damaged list may have a document whose number means that a list has ended. The others are found all the same.
TEST_F ( EvalTree, FindsTheOthersBesideADocumentThatLooksLikeTheEnd )
{
	std::mt19937 tRandom ( 86 );
	RandomQuery_c tMaker ( tRandom );
	for ( int i = 0; i < 5000; i++ )
	{
		MemoryPostings_c tPostings;
		for ( uint64_t uDocid = 1; uDocid <= 8; uDocid++ )
			tPostings.AddDoc ( uDocid, tMaker.Document () );
		const std::string sQuery = tMaker.Make ( 1 + i % 3 );
		// Odd rounds use chunks of one to five documents, even rounds the usual size.
		ExtNode_i::m_iMaxChunk = i % 2 ? 1 + i % 5 : ExtNode_i::MAX_CHUNK;
		const Found_t hFound = Search ( tPostings, sQuery );
		// Must come after the first search, whose result is what the damaged list has to give as
		// well.
		tPostings.AddDoc ( DOCID_MAX, tMaker.Document () );
		ASSERT_EQ ( hFound, Search ( tPostings, sQuery ) ) << sQuery;
	}
}

/// What a document gives must not depend on the documents around it, on the size of chunks, or on what a filter drops.
TEST_F ( EvalTree, FindsTheSameInChunksOfAnySize )
{
	std::mt19937 tRandom ( 17 );
	RandomQuery_c tMaker ( tRandom );
	for ( int iRound = 0; iRound < 60; iRound++ )
	{
		MemoryPostings_c tAll;
		std::vector<std::unique_ptr<MemoryPostings_c>> dSingle;
		// The same text goes into the common postings and into postings of its own, where no
		// neighbour can influence what the document gives.
		for ( uint64_t uDocid = 1; uDocid <= 30; uDocid++ )
		{
			const std::string sText = tMaker.Document ();
			tAll.AddDoc ( uDocid, sText );
			dSingle.push_back ( std::make_unique<MemoryPostings_c> () );
			dSingle.back ()->AddDoc ( uDocid, sText );
		}
		for ( int i = 0; i < 60; i++ )
		{
			const std::string sQuery = tMaker.Make ( 1 + i % 3 );
			ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
			Found_t hAlone;
			// Each of the postings holds a different document, so merge loses no entry.
			for ( const auto & pPostings : dSingle )
				hAlone.merge ( Search ( *pPostings, sQuery ) );
			for ( int iChunk : { ExtNode_i::MAX_CHUNK, 1, 4, 5, 7 } )
			{
				ExtNode_i::m_iMaxChunk = iChunk;
				ASSERT_EQ ( hAlone, Search ( tAll, sQuery ) ) << sQuery << " in chunks of " << iChunk;
				// The divisor is at least two, so the filter drops some documents, such as its own
				// multiples, but lets document 1 pass.
				const uint64_t uDropped = uint64_t ( 2 + tMaker.Below ( 4 ) );
				const auto fnPasses = [uDropped] ( uint64_t uDocid ) { return uDocid % uDropped != 0; };
				Found_t hPassing;
				for ( const auto & tFound : hAlone )
					if ( fnPasses ( tFound.first ) )
						hPassing.insert ( tFound );
				ASSERT_EQ ( hPassing,
					Search ( ExtNode_i::Create ( TreeBuilder_c::Build ( sQuery ).get (), { tAll } ), fnPasses ) )
					<< sQuery << " filtered, in chunks of " << iChunk;
			}
		}
	}
}

/// Whoever jumps ahead still gets the hits of the last chunk, and every document from the hint on.
TEST_F ( EvalTree, LosesNothingBehindAHint )
{
	std::mt19937 tRandom ( 23 );
	RandomQuery_c tMaker ( tRandom );
	CVexQuery tQuery;
	CVexQueryContext tCtx ( tQuery );
	int iFound = 0;
	int iPassed = 0;
	for ( int i = 0; i < 4000; i++ )
	{
		MemoryPostings_c tPostings;
		tPostings.m_pCtx = &tCtx;
		uint64_t uDocid = 0;
		// Most steps between numbers are small, but every twentieth document may lie thousands
		// further on. Hints thus land within a dense run as well as in a gap.
		for ( int iDoc = 0; iDoc < 60; iDoc++ )
			tPostings.AddDoc ( uDocid += uint64_t ( 1 + tMaker.Below ( iDoc % 20 ? 3 : 9000 ) ), tMaker.Document () );
		const std::string sQuery = tMaker.Make ( 1 + i % 3 );
		const auto pTree = TreeBuilder_c::Build ( sQuery );
		// Every fourth round builds the tree without hits. Then it isn't asked for them, and only
		// the numbers of the documents are compared.
		const bool bReadsHits = i % 4;
		ExtNode_i::m_iMaxChunk = 1 + tMaker.Below ( 12 );
		const Found_t hAll = Search ( tPostings, sQuery );
		const std::unique_ptr<ExtNode_i> pRoot (
			ExtNode_i::Create ( pTree.get (), { tPostings, nullptr, nullptr, nullptr, bReadsHits } ) );
		// From this number on the tree owes every document. Below it documents may be missing, or
		// turn up without meaning anything. tNext walks through hAll alongside the chunks.
		uint64_t uHint = 0;
		auto tNext = hAll.begin ();
		while ( const ExtDoc_t * pDocs = pRoot ? pRoot->GetDocsChunk () : nullptr )
		{
			std::vector<ExtDoc_t> dDocs;
			for ( ; pDocs->m_uDocid != DOCID_MAX; pDocs++ )
				dDocs.push_back ( *pDocs );
			dDocs.push_back ( *pDocs );
			// Relies on a chunk that isn't empty: the entry before the end mark is its last
			// document. Without a hint the tree still owes everything after that one.
			uint64_t uNext = dDocs[dDocs.size () - 2].m_uDocid + 1;
			// The hint is given before the hits of the current chunk are read, and those must
			// arrive in full nevertheless. That is why the documents have been copied first.
			if ( tMaker.Below ( 3 ) )
				pRoot->HintDocid ( uNext += uint64_t ( tMaker.Below ( tMaker.Below ( 2 ) ? 10 : 20000 ) ) );
			Found_t hFound;
			// The same beginning as Search gives an entry without IDF, so that the strings can be
			// compared with those in hAll.
			for ( size_t j = 0; j + 1 < dDocs.size (); j++ )
				hFound[dDocs[j].m_uDocid] = "0 ";
			while ( const ExtHit_t * pHits = bReadsHits ? pRoot->GetHitsChunk ( dDocs.data () ) : nullptr )
				for ( ; pHits->m_uDocid != DOCID_MAX; pHits++ )
					hFound.at ( pHits->m_uDocid ) += Print ( *pHits );
			for ( const auto & [uFound, sHits] : hFound )
			{
				if ( uFound < uHint )
					continue; // means nothing
				// Documents passed over must lie below the hint. Say 7 and 12 come next in hAll
				// and the chunk has 12: with a hint of 10 the 7 may be missing, with a hint of 7
				// it may not.
				for ( ; tNext != hAll.end () && tNext->first < uFound; ++tNext, iPassed++ )
					ASSERT_LT ( tNext->first, uHint ) << sQuery;
				ASSERT_TRUE ( tNext != hAll.end () && tNext->first == uFound ) << sQuery;
				if ( bReadsHits )
					ASSERT_EQ ( tNext->second, sHits ) << sQuery;
				++tNext;
				iFound++;
			}
			// Comes after the checks, as the chunk just read was made before this hint. The
			// maximum is needed because a chunk may end below an earlier hint, which still holds.
			uHint = std::max ( uHint, uNext );
		}
		// What the tree hasn't given by its end must lie below the last hint, too.
		for ( ; tNext != hAll.end (); ++tNext )
			ASSERT_LT ( tNext->first, uHint ) << sQuery;
	}
	// Guards against a test that proves nothing: enough documents must have been found, and enough
	// passed over.
	EXPECT_LT ( 10000, iFound );
	EXPECT_LT ( 10000, iPassed );
}

/// A chunk for each document takes longer than to read all of them, but not when few are wanted.
TEST_F ( EvalTree, ReadsFewDocumentsWhereFewAreWanted )
{
	MemoryPostings_c tPostings;
	// Odd documents have "a b", even ones "b a". Phrase and before therefore match half of them,
	// near and proximity all.
	for ( uint64_t uDocid = 1; uDocid <= 20000; uDocid++ )
		tPostings.AddDoc ( uDocid, uDocid % 2 ? "a b" : "b a" );
	for ( const char * sQuery : { "(phrase a b)", "(near/1 a b)", "(before a b)", "(proximity/1 a b)" } )
		for ( uint64_t uStep : { 1, 500 } )
		{
			// The parsed query is gone at the end of this statement, so the tree must not point
			// into it.
			const std::unique_ptr<ExtNode_i> pRoot (
				ExtNode_i::Create ( TreeBuilder_c::Build ( sQuery ).get (), { tPostings } ) );
			int iChunks = 0;
			int iDocs = 0;
			pRoot->HintDocid ( 1 );
			while ( const ExtDoc_t * pDocs = pRoot->GetDocsChunk () )
			{
				iChunks++;
				// Stops on the last document, not behind it, because the hint below counts from
				// there. The line after the loop adds that document.
				for ( ; pDocs[1].m_uDocid != DOCID_MAX; pDocs++ )
					iDocs++;
				iDocs++;
				pRoot->HintDocid ( pDocs->m_uDocid + uStep );
			}
			// With a step of 500 about 40 documents are wanted out of 20000, so 100 leaves some
			// room. With a step of 1 a chunk for each document would make at least 10000 chunks.
			EXPECT_GT ( 100, iChunks ) << sQuery << " for each document " << uStep;
			EXPECT_GT ( uStep == 1 ? 20001 : 100, iDocs ) << sQuery << " for each document " << uStep;
		}
}

TEST_F ( EvalTree, FindsWhatAPlainReadingFinds )
{
	std::mt19937 tRandom ( 5 );
	RandomQuery_c tMaker ( tRandom );
	int iJudged = 0, iPlaces = 0, iFound = 0;
	for ( int i = 0; i < 20000; i++ )
	{
		MemoryPostings_c tDocument;
		const std::string sText = tMaker.Document ();
		tDocument.AddDoc ( 1, sText );
		std::string sQuery = tMaker.Make ( 1 + i % 3 );
		// Forty operands are more than VEX_MANY_OPERANDS. The "and" repeats one query forty times,
		// as forty different ones would seldom all be found in one short text; "or" and "maybe"
		// get a new one each time.
		if ( i % 40 < 3 ) // many operands are joined in another way
		{
			std::string sMany = i % 40 ? ( i % 40 == 1 ? "(or" : "(maybe" ) : "(and";
			for ( int j = 0; j < 40; j++ )
				sMany += " " + ( i % 40 ? tMaker.Make ( 1 ) : sQuery );
			sQuery = sMany + ")";
		}
		const auto pTree = TreeBuilder_c::Build ( sQuery );
		PlainReader_c::Reading_t tExpected;
		try
		{
			tExpected = PlainReader_c ( tDocument ).Read ( *pTree );
		}
		catch ( const std::domain_error & )
		{
			// The plain reader throws for a query that it can't judge. Such a round counts neither
			// as judged nor as found.
			continue;
		}
		std::vector<PlainReader_c::Place_t> dFound;
		const std::unique_ptr<ExtNode_i> pRoot ( ExtNode_i::Create ( pTree.get (), { tDocument } ) );
		const ExtDoc_t * pDocs = pRoot->GetDocsChunk ();
		ASSERT_EQ ( tExpected.m_bFound, pDocs != nullptr ) << sQuery << " in " << sText;
		iJudged++;
		iFound += tExpected.m_bFound;
		// For some queries the plain reader knows whether the document is found, but not where.
		// Then the comparison ends here.
		if ( !pDocs || !tExpected.m_bPlaces )
			continue;
		while ( const ExtHit_t * pHit = pRoot->GetHitsChunk ( pDocs ) )
			for ( ; pHit->m_uDocid != DOCID_MAX; pHit++ )
				dFound.push_back ( { pHit->m_uHitpos & ~HitPos::END_FLAG, pHit->m_uMatchlen, pHit->m_uQuerypos } );
		// The order of the hits doesn't matter, but their number does: a place that is given twice
		// fails the test.
		std::sort ( dFound.begin (), dFound.end () );
		std::sort ( tExpected.m_dPlaces.begin (), tExpected.m_dPlaces.end () );
		ASSERT_TRUE ( tExpected.m_dPlaces == dFound ) << sQuery << " in " << sText;
		iPlaces++;
	}
	// most queries can be judged, and enough of them find something
	EXPECT_LT ( 10000, iJudged );
	EXPECT_LT ( 3000, iFound );
	EXPECT_LT ( 2500, iPlaces );
}

/// Phrases of plain words need not look at all hits, a word that the query repeats is read once, and long documents
/// come in parts.
TEST_F ( EvalTree, FindsTheSameInLongTextsOfFewWords )
{
	std::mt19937 tRandom ( 13 );
	RandomQuery_c tMaker ( tRandom );
	int iFound = 0;
	for ( int i = 0; i < 1500; i++ )
	{
		MemoryPostings_c tPostings;
		for ( uint64_t uDocid = 1; uDocid <= 4; uDocid++ )
		{
			std::string sText;
			// Mostly a, some b, and now and then the end of a field. So few different words make
			// for many places that overlap.
			for ( int iWord = 0; iWord < 80; iWord++ )
				sText += tMaker.Below ( 9 ) ? " a" : tMaker.Below ( 4 ) ? " b" : "|";
			tPostings.AddDoc ( uDocid, sText );
		}
		static const char * const dOps[] = { "(phrase", "(proximity/3", "(near/2" };
		std::string sQuery = dOps[i % 3];
		for ( int iWords = 2 + tMaker.Below ( 12 ); iWords > 0; iWords-- )
			sQuery += tMaker.Below ( 6 ) ? " a" : " b";
		ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
		// The expected result comes from the general way with the largest chunks, the other one
		// from ExtAndWords_c with chunks of 1 to 50.
		ExtAndWords_c::m_bEnabled = false;
		const Found_t hExpected = Search ( tPostings, sQuery + ")" );
		// Set back before the assertion, which may leave the test, since the switch is static.
		ExtAndWords_c::m_bEnabled = true;
		ExtNode_i::m_iMaxChunk = 1 + i % 50;
		ASSERT_EQ ( hExpected, Search ( tPostings, sQuery + ")" ) ) << sQuery;
		iFound += int ( hExpected.size () );
	}
	EXPECT_LT ( 3000, iFound );
}

/// What is cut short doesn't tell all that it would have excluded.
TEST_F ( EvalTree, FindsNothingMoreWhenTheTimeIsUp )
{
	std::mt19937 tRandom ( 3 );
	RandomQuery_c tMaker ( tRandom );
	int iStopped = 0;
	CVexQuery tQuery;
	tQuery.m_iMaxPredictedMsec = 1;
	for ( int i = 0; i < 3000; i++ )
	{
		MemoryPostings_c tPostings;
		for ( uint64_t uDocid = 1; uDocid <= 40; uDocid++ )
			tPostings.AddDoc ( uDocid, tMaker.Document () );
		// Both operators drop what their second operand finds. If that operand is cut short, a
		// document could slip through that belongs left out.
		const std::string sQuery = ( i % 2 ? "(andnot " : "(notnear/3 " ) + tMaker.Make ( i % 3 ) + " (or " +
								   tMaker.Make ( 1 ) + " " + tMaker.Make ( 1 ) + "))";
		ExtNode_i::m_iMaxChunk = 1 + tMaker.Below ( 12 );
		// Has to run before the limits are set, as it is the full result.
		const Found_t hAll = Search ( tPostings, sQuery );
		SearchLimits_c tLimits ( tQuery );
		// what is left is a fiftieth of it at most
		tLimits.ChargeMatches ( ( 1000000 - tMaker.Below ( 20000 ) ) / g_iPredictorCostMatch );
		tPostings.m_pLimits = &tLimits;
		for ( const auto & tFound : Search ( tPostings, sQuery ) )
			ASSERT_TRUE ( hAll.contains ( tFound.first ) ) << sQuery;
		iStopped += tLimits.IsStopped ();
	}
	EXPECT_LT ( 2000, iStopped );
}

/// Operators may copy what lies below them for much longer than words are read, whose documents fit into one chunk
/// here.
TEST_F ( EvalTree, EndsDeepQueriesInTime )
{
	MemoryPostings_c tPostings;
	std::string sText;
	for ( int i = 0; i < 3000; i++ )
		sText += " a b";
	for ( uint64_t uDocid = 1; uDocid <= 400; uDocid++ )
		tPostings.AddDoc ( uDocid, sText );
	CVexQuery tQuery;
	tQuery.m_uMaxQueryMsec = 200; // enough for the documents, not for their hits
	for ( const char * sOperator : { "maybe", "and" } )
	{
		std::string sQuery = "a";
		// Wraps the query once more in each round: "a" becomes "(maybe a (or b a))", then "(maybe
		// (maybe a (or b a)) (or b a))", 300 levels deep.
		for ( int i = 0; i < 300; i++ )
			sQuery.insert ( 0, std::string ( "(" ) + sOperator + " " ).append ( " (or b a))" );
		SearchLimits_c tLimits ( tQuery );
		tPostings.m_pLimits = &tLimits;
		const Found_t hFound = Search ( tPostings, sQuery );
		// A hit takes ten characters or more, so an entry of fewer than 20 has one hit at most,
		// where a whole document has thousands. The last entry is looked at only if all 400
		// documents are there, so the map isn't empty then.
		EXPECT_TRUE ( tLimits.IsStopped () ) << sOperator;
		// documents are missing, or the hits of the last one
		EXPECT_TRUE ( hFound.size () < 400 || hFound.rbegin ()->second.size () < 20 ) << sOperator;
	}
}

/// An AND or OR reads each of its operands once, also where it has many of them; with a predicted time it reads them
/// all.
TEST_F ( EvalTree, FindsTheSameInRepeatedOperands )
{
	std::mt19937 tRandom ( 41 );
	RandomQuery_c tMaker ( tRandom, { "a*", "b", "c", "d*" } );
	MemoryPostings_c tPostings;
	for ( uint64_t uDocid = 1; uDocid <= 60; uDocid++ )
		tPostings.AddDoc ( uDocid, tMaker.Document () );
	CVexQuery tQuery;
	tQuery.m_iMaxPredictedMsec = 1000000;
	const auto fnWeights = [] ( ExtNode_i & tRoot )
	{
		std::vector<std::pair<uint64_t, float>> dWeights;
		while ( const ExtDoc_t * pDoc = tRoot.GetDocsChunk () )
			for ( ; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
				dWeights.emplace_back ( pDoc->m_uDocid, pDoc->m_fTFIDF );
		return dWeights;
	};
	int iFound = 0;
	for ( int i = 0; i < 400; i++ )
	{
		// Below picks among the first 1 + i % 5 of these. With i % 5 at zero one operand is
		// repeated throughout, at four all five are mixed.
		const std::string dOperands[] = {
			tMaker.Make ( 1 ), "a*", "(or a* b)", "(and d* (or b c))", tMaker.Make ( 2 ) };
		std::string sQuery = i % 2 ? "(or" : "(and";
		// few operands may have many words, too
		for ( int j = i % 3 ? 40 : 12; j > 0; j-- )
			sQuery += " " + dOperands[tMaker.Below ( 1 + i % 5 )];
		const auto pTree = TreeBuilder_c::Build ( sQuery + ")" );
		ExtNode_i::m_iMaxChunk = 3 + i % 50;
		const auto fnPasses = [i] ( uint64_t uDocid ) { return uDocid % uint64_t ( 2 + i % 5 ) != 0; };

		SearchLimits_c tPredicted ( tQuery );
		tPostings.m_pLimits = &tPredicted;
		std::unique_ptr<ExtNode_i> pAll ( ExtNode_i::Create ( pTree.get (), { tPostings } ) );
		const Found_t hExpected =
			Search ( Weigh ( ExtNode_i::Create ( pTree.get (), { tPostings } ), 0.0f ), fnPasses );
		// Both trees that are to read every operand are used before the limits change in the next
		// line. That line also keeps tPostings, which outlives the round, from pointing to limits
		// that are gone.
		const auto dExpected = fnWeights ( *Weigh ( pAll.get () ) );
		tPostings.m_pLimits = &tPostings.m_tNoLimits;
		std::unique_ptr<ExtNode_i> pOnce ( ExtNode_i::Create ( pTree.get (), { tPostings } ) );
		const auto dWeights = fnWeights ( *Weigh ( pOnce.get () ) );
		ASSERT_EQ ( dExpected.size (), dWeights.size () ) << sQuery;
		for ( size_t j = 0; j < dWeights.size (); j++ )
		{
			ASSERT_EQ ( dExpected[j].first, dWeights[j].first ) << sQuery;
			// Sums of floats may differ in their last bits when operands are joined in another
			// order, hence the tolerance. Documents and hits are compared exactly further down,
			// with weights of zero.
			ASSERT_NEAR ( dExpected[j].second, dWeights[j].second, 0.001 ) << sQuery;
		}
		ExtNode_i * pAgain = Weigh ( ExtNode_i::Create ( pTree.get (), { tPostings } ), 0.0f );
		// Reads a chunk and then resets, so that anything the tree keeps from the first run would
		// show in the second.
		pAgain->GetDocsChunk ();
		pAgain->Reset ( tPostings );
		ASSERT_EQ ( hExpected, Search ( pAgain, fnPasses ) ) << sQuery;
		iFound += int ( hExpected.size () );
	}
	EXPECT_LT ( 4000, iFound );
}

/// The lists of wildcards are shared by all nodes of a tree, which starts anew for each part of a live index.
TEST_F ( EvalTree, FindsTheSameInSharedWildcards )
{
	std::mt19937 tRandom ( 29 );
	RandomQuery_c tMaker ( tRandom, { "a*", "b*", "a*", "c" } );
	MemoryPostings_c dParts[2];
	for ( uint64_t uDocid = 1; uDocid <= 120; uDocid++ )
		dParts[uDocid % 2].AddDoc ( uDocid, tMaker.Document () );
	const auto fnAll = [] ( uint64_t ) { return true; };
	for ( int i = 0; i < 1500; i++ )
	{
		const std::string sQuery = tMaker.Make ( 1 + i % 3 );
		const auto pTree = TreeBuilder_c::Build ( sQuery );
		ExtNode_i::m_iMaxChunk = 3 + i % 5;
		// Declared before the tree, which works on these lists until Search deletes it.
		MergedLists_t dMerged;
		TreeArgs_t tArgs{ dParts[0] };
		tArgs.m_pMerged = &dMerged;
		ExtNode_i * pShared = Weigh ( ExtNode_i::Create ( pTree.get (), tArgs ) );
		// The words have just two different wildcards, so more lists would mean that one isn't
		// shared.
		EXPECT_GE ( 2u, dMerged.size () );
		// Fills the lists from the even documents first. After the reset the tree must give what a
		// new one gives for the odd documents, with nothing left over.
		pShared->GetDocsChunk ();
		pShared->Reset ( dParts[1] );
		ASSERT_EQ (
			Search ( Weigh ( ExtNode_i::Create ( pTree.get (), { dParts[1] } ) ), fnAll ), Search ( pShared, fnAll ) )
			<< sQuery;
	}
}

/// A part that is kept for other queries gives what it gives alone, be it kept whole or too large for that.
TEST_F ( EvalTree, FindsTheSameInKeptParts )
{
	std::mt19937 tRandom ( 71 );
	RandomQuery_c tMaker ( tRandom, { "a*", "b", "c", "d*" } );
	MemoryPostings_c tPostings;
	for ( uint64_t uDocid = 1; uDocid <= 60; uDocid++ )
		tPostings.AddDoc ( uDocid, tMaker.Document () );
	CVexQuery tQuery;
	CVexQueryContext tCtx ( tQuery );
	tPostings.m_pCtx = &tCtx;
	const auto fnAll = [] ( uint64_t ) { return true; };
	for ( int i = 0; i < 1500; i++ )
	{
		// a wildcard may stand for a single word
		const std::string dParts[] = { i % 7 ? tMaker.Make ( 2 ) : "(or b)", tMaker.Make ( 2 ) };
		ExtNode_i::m_iMaxChunk = 3 + i % 5;
		// Every third round has the small limit of 1000, so that parts too large to be kept occur,
		// too.
		CVexQueryNodeCache tCache ( 2, i % 3 ? 1 << 20 : 1000, 1 << 20 );
		TreeArgs_t tArgs{ tPostings };
		tArgs.m_pNodeCache = &tCache;
		for ( int iFirst : { 0, 1 } )
		{
			static constexpr const char * JOINS[] = { "(and ", "(or ", "(near/9 " };
			// The join changes every three rounds, so each of the three meets both limits, which
			// depend on i % 3.
			const std::string sQuery = JOINS[i / 3 % 3] + dParts[iFirst] + " " + dParts[!iFirst] + ")";
			const auto pTree = TreeBuilder_c::Build ( sQuery );
			const Found_t hExpected = Search ( Weigh ( ExtNode_i::Create ( pTree.get (), { tPostings } ) ), fnAll );
			for ( XQNode_t * pChild : pTree->m_dChildren )
				pChild->m_iCounter = 2;
			// The order belongs to the part and not to its place in the query: dParts[1] is the
			// second child in the first pass and the first child in the second, and gets 1 both
			// times. dParts[0] is not given an order.
			pTree->m_dChildren[!iFirst]->m_iOrder = 1;
			MergedLists_t dMerged;
			tArgs.m_pMerged = &dMerged;
			ASSERT_EQ ( hExpected, Search ( Weigh ( ExtNode_i::Create ( pTree.get (), tArgs ) ), fnAll ) ) << sQuery;
		}
	}
}

/// Of a batch whose queries are parts of each other, each word is read once, and asked for a few times, not 2^28.
TEST_F ( EvalTree, ReadsNestedPartsOnce )
{
	constexpr int WORDS = 28;
	MemoryPostings_c tPostings;
	std::string sText = "a0";
	std::vector<std::string> dQueries = { "(or a0)" };
	for ( int i = 1; i < WORDS; i++ )
	{
		const std::string sWord = char ( 'a' + i % 5 ) + std::to_string ( i );
		sText += " " + sWord;
		// Each query wraps the one before: the third is "(or (and (or a0) b1) c2)". The text has
		// all the words, so each query finds the document.
		dQueries.push_back ( ( i % 2 ? "(and " : "(or " ) + dQueries.back () + " " + sWord + ")" );
	}
	tPostings.AddDoc ( 1, sText );
	CVexQuery tQuery;
	tQuery.m_iMaxPredictedMsec = 1000; // counts what is read
	CVexQueryContext tCtx ( tQuery );
	SearchLimits_c tLimits ( tQuery );
	tPostings.m_pCtx = &tCtx;
	CVexQueryNodeCache tCache ( WORDS, 1 << 20, 1 << 20 );
	TreeArgs_t tArgs{ tPostings };
	tArgs.m_pNodeCache = &tCache;
	const auto fnAll = [] ( uint64_t ) { return true; };
	for ( int i = WORDS - 1; i > 0; i-- )
	{
		const auto pTree = TreeBuilder_c::Build ( dQueries[size_t ( i )] );
		// The expected result is read without limits, so that tLimits counts just what the trees
		// with the cache read.
		tPostings.m_pLimits = &tPostings.m_tNoLimits;
		const Found_t hExpected = Search ( Weigh ( ExtNode_i::Create ( pTree.get (), { tPostings } ) ), fnAll );
		XQNode_t * pPart = pTree.get ();
		// Goes down through the first children, where the shorter queries lie. A part gets the
		// same order in each query that contains it, by which the cache can tell that it is the
		// same. The innermost "(or a0)" stays unmarked.
		for ( int iPart = i; iPart > 0; iPart--, pPart = pPart->m_dChildren[0] )
		{
			pPart->m_iCounter = WORDS;
			pPart->m_iOrder = iPart;
		}
		tPostings.m_pLimits = &tLimits;
		ASSERT_EQ ( hExpected, Search ( Weigh ( ExtNode_i::Create ( pTree.get (), tArgs ) ), fnAll ) ) << i;
	}
	CVexQueryResult tResult;
	tLimits.Report ( tResult );
	// One document for each of the 28 words. If each query read its own words, it would be 2 + 3 +
	// ... + 28 = 405.
	EXPECT_EQ ( WORDS, tResult.m_tStats.m_iFetchedDocs );
}
