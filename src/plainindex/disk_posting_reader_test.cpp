/*
 * Builds small indexes from made-up text and checks that the posting readers give back what went
 * in. A corpus writes the text rows and, at the same time, the postings that its words must have;
 * a loaded index hands out setups that connect readers with its files. Some tests walk a reader
 * posting by posting, with and without jumps. Others print what a query tree finds and compare it
 * with lists in memory, or with the same tree when ExtAndWords_c and ExtAndGroups_c are switched
 * off. The rest feed in damaged or disordered data and expect reading to stay in order.
 */
#include "plainindex/disk_posting_reader.h"

#include "match/and_groups_node.h"
#include "match/and_words_node.h"
#include "match/test_memory_postings.h"
#include "match/test_random_query.h"
#include "plainindex/build/build_fixture.h"
#include "text/word_hit.h"

#include <bit>
#include <map>
#include <random>
#include <regex>

namespace
{
// What one document must give for a word: its hits in the order of the hitlist, without the 0 that
// ends them.
struct Posting_t
{
	uint64_t m_uDocID;
	std::vector<uint32_t> m_dHits;
};
using Postings_t = std::vector<Posting_t>;

// An index loaded from the folder of a build, which makes reader setups for itself. A setup refers
// to the files, word list and limits held here, so it must not outlive this object.
class LoadedIndex_c : public CVexIndex_VLN
{
public:
	using CVexIndex_VLN::m_tWordlist;
	// The two files hide base class members of the same names, which hold the contents. That is
	// why GetSetup() has to qualify those.
	CVexAutofile m_tDoclists;
	CVexAutofile m_tHitlists;
	mutable SearchLimits_c m_tNoLimits;

	explicit LoadedIndex_c ( const BuildTest_t & tTest ) : CVexIndex_VLN ( "t", tTest.m_tFolder.Path ( "t" ).cstr () )
	{
		CVexString sError;
		// EXPECT and not ASSERT, because ASSERT returns from its function in a way that a
		// constructor does not allow.
		EXPECT_TRUE ( Prealloc ( false ) ) << GetLastError ().scstr ();
		EXPECT_LE ( 0, m_tDoclists.Open ( GetIndexFileName ( "vxd" ), O_RDONLY, sError ) );
		EXPECT_LE ( 0, m_tHitlists.Open ( GetIndexFileName ( "vxp" ), O_RDONLY, sError ) );
	}
	DiskIndexQwordSetup_c GetSetup () const
	{
		DiskIndexQwordSetup_c tSetup ( m_tDoclists, m_tHitlists, m_tWordlist, m_tSkiplists );
		// Both ways to the data are filled in: the open files above and the contents here.
		// m_bMapped stays false, so a test that wants the mapped way has to set it.
		tSetup.m_dDoclists = CVexIndex_VLN::m_tDoclists;
		tSetup.m_dHitlists = CVexIndex_VLN::m_tHitlists;
		tSetup.m_pDict = m_pDict;
		tSetup.m_pIndex = this;
		tSetup.m_pLimits = &m_tNoLimits;
		tSetup.m_eDocinfo = m_tSettings.m_eDocinfo;
		tSetup.m_pMinRow = m_dMinRow.Begin ();
		tSetup.m_uMinDocid = m_uMinDocid;
		if ( m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE )
			tSetup.m_iInlineRowitems = m_tSchema.GetRowSize ();
		return tSetup;
	}
};

/// Documents whose ids lie close together or far apart and often end in the same bits, and what each of their words
/// must give.
class Corpus_c
{
public:
	std::string m_sLines;
	// Postings of a word ascend by id, as the documents are added in that order.
	std::map<std::string, Postings_t> m_hWords;

	/// The second half may lie in the upper half of all ids, 1 << 50 and more apart.
	explicit Corpus_c ( bool bFar = false )
	{
		for ( uint64_t uDoc = 0; uDoc < 2000; uDoc++ )
		{
			// Blocks of 200 documents, 3 apart within a block. Document 199 has the id 600 and
			// document 200 has 16387, so gaps are either 3 or 15787.
			uint64_t uDocID = 3 + uDoc % 200 * 3 + ( uDoc / 200 << 14 );
			// Far ids grow by about 1 << 50 a document, more than a 32-bit gap can hold. The part
			// that varies is at most 6 << 40, too little to upset the order.
			if ( bFar && uDoc >= 1000 )
				uDocID = ( 1ull << 63 ) + ( uDoc << 50 ) + uDoc % 7 * ( 1ull << 40 );
			std::string sLine = std::to_string ( uDocID );
			for ( uint32_t uField = 0; uField < 2; uField++ )
			{
				sLine += '\t';
				const uint32_t uWords = 1 + m_tRandom () % 6;
				for ( uint32_t uPos = 1; uPos <= uWords; uPos++ )
				{
					static const char * const WORDS[] = { "all", "most", "most", "some", "few" };
					const uint32_t uWord = m_tRandom () % 400;
					// The title begins with "all", so that word is in each of the 2000 documents.
					// Elsewhere a draw of 0, one in 400, gives "few"; otherwise the remainder by 4
					// chooses, so that 5 gives "most", 7 "some" and 8 "all".
					const std::string sWord = uPos == 1 && !uField ? "all" : WORDS[uWord ? uWord % 4 : 4];
					sLine += sWord + " ";
					AddHit ( sWord, uDocID, HitPos::Create ( int ( uField ), uPos ), uPos == uWords );
				}
			}
			m_sLines += sLine + '\t' + std::to_string ( uDocID * 7 ) + '\n';
		}
	}

private:
	// The seed is fixed, so the words are the same in every run, and the same for near and far
	// ids.
	std::mt19937 m_tRandom{ 5 };

	void AddHit ( const std::string & sWord, uint64_t uDocID, uint32_t uHit, bool bEnd )
	{
		Postings_t & dPostings = m_hWords[sWord];
		// A word met again in the same document, in either field, adds a hit and no second
		// posting. A look at the last posting is enough, because one document is finished before
		// the next begins.
		if ( dPostings.empty () || dPostings.back ().m_uDocID != uDocID )
			dPostings.push_back ( { uDocID, {} } );
		dPostings.back ().m_dHits.push_back ( bEnd ? uHit | HitPos::END_FLAG : uHit );
	}
};

// Compares the document that the reader stands on with the expected one. A failed ASSERT leaves
// only this function, so callers ask HasFailure() and stop at the first bad posting.
void ExpectPosting ( const Posting_t & tExpected, DiskIndexQwordTraits_c & tQword, uint32_t uAttr, bool bInlineDocinfo )
{
	ASSERT_EQ ( tExpected.m_uDocID, tQword.m_tDoc.m_uDocID );
	// The corpus stores 7 times the id as the attribute. The largest near id, 148056, gives
	// 1036392, which fits the 32 bits of uAttr.
	if ( bInlineDocinfo )
		EXPECT_EQ ( tExpected.m_uDocID * 7, uAttr );
	std::vector<uint32_t> dHits;
	tQword.SeekHitlist ( tQword.m_iHitlistPos );
	while ( uint32_t uHit = tQword.GetNextHit () )
		dHits.push_back ( uHit );
	EXPECT_EQ ( tExpected.m_dHits, dHits ) << tExpected.m_uDocID;
	EXPECT_EQ ( dHits.size (), tQword.m_uMatchHits );
	// The mask of the reader must name exactly the fields of the hits just read: hits in fields 0
	// and 1 give 1 | 2 = 3.
	uint32_t uFields = 0;
	for ( uint32_t uHit : dHits )
		uFields |= 1u << HitPos::GetField ( uHit );
	EXPECT_EQ ( uFields, tQword.m_dQwordFields.m_dMask[0] );
}
} // namespace

TEST ( DiskPostingReader, ReadsEveryFormatAndSkipsAhead )
{
	vexSetLogger ( nullptr );
	const Corpus_c tCorpus;
	std::mt19937 tRandom ( 9 );
	// Each bit of the case number switches one thing: inline hits, inline attributes, hitlists in
	// sequence, the keywords dictionary, mapped files. The 32 cases are all combinations.
	for ( int iCase = 0; iCase < 32; iCase++ )
	{
		const bool bInlineHits = iCase & 1;
		const bool bInlineDocinfo = iCase & 2;
		const bool bSequential = iCase & 4;
		BuildTest_t tTest;
		tTest.m_tDictSettings.m_bKeywordsDict = iCase & 8;
		tTest.m_tSettings.m_eHitFormat = bInlineHits ? VEX_HIT_FORMAT_INLINE : VEX_HIT_FORMAT_PLAIN;
		tTest.m_tSettings.m_eDocinfo = bInlineDocinfo ? VEX_DOCINFO_INLINE : VEX_DOCINFO_EXTERN;
		ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", tCorpus.m_sLines ) ) << tTest.m_sError;
		const LoadedIndex_c tIndex ( tTest );
		DiskIndexQwordSetup_c tSetup = tIndex.GetSetup ();
		tSetup.m_bMapped = iCase & 16;

		for ( const auto & [sWord, dPostings] : tCorpus.m_hWords )
			for ( bool bSkip : { false, true } )
			{
				SCOPED_TRACE ( sWord + " in format " + std::to_string ( iCase ) );
				// The pass with bSkip also asks for the buffers inside the object and the other
				// pass does not, so both kinds are tried with each format.
				std::unique_ptr<DiskIndexQwordTraits_c> pQword (
					vexCreateDiskQword ( bInlineHits, bInlineDocinfo, bSequential, bSkip, false ) );
				pQword->m_sWord = pQword->m_sDictWord = sWord.c_str ();
				uint8_t sCopy[VEX_WORD_BUFFER];
				strcpy ( reinterpret_cast<char *> ( sCopy ), sWord.c_str () );
				pQword->m_uWordID = tIndex.GetDictionary ()->GetWordID ( sCopy );
				ASSERT_TRUE ( tSetup.QwordSetup ( pQword.get () ) );
				ASSERT_EQ ( int ( dPostings.size () ), pQword->m_iDocs );

				uint32_t uAttr = 0;
				bool bFirstList = true;
				for ( size_t i = 0; i < dPostings.size (); i++ )
				{
					// hitlists are read one after another, or found through the documents, but not both
					if ( bSkip && !bSequential && tRandom () % 8 == 0 )
					{
						// Up to 599 postings ahead, but not beyond the last one.
						const size_t uNext = std::min ( i + tRandom () % 600, dPostings.size () - 1 );
						// Ids lie at least 3 apart here, so a hint that is 0 to 2 too low is still
						// above the posting before the target.
						pQword->HintDocid ( dPostings[uNext].m_uDocID - tRandom () % 3 );
						size_t uRead = 0;
						// A hint may stop short of its target, so the postings up to there are
						// read and counted. At the end of a list the id is 0, which is below any
						// target, and only the ASSERT gets out of the loop then.
						for ( ; pQword->GetNextDoc ( &uAttr ).m_uDocID < dPostings[uNext].m_uDocID; uRead++ )
							ASSERT_NE ( 0u, pQword->m_tDoc.m_uDocID );
						// as far as doclists can be read by the batch
						EXPECT_GT ( tSetup.m_bMapped && !bInlineDocinfo ? 32u : 2 * 128u, uRead ) << "no jump";
						i = uNext;
					}
					else
						pQword->GetNextDoc ( &uAttr );
					// In sequence, SeekHitlist() does not move the reader, so it is placed once,
					// at the first real hitlist. A negative position is a hit kept in the doclist
					// itself; it fails the test before std::exchange() runs and so does not use up
					// bFirstList.
					if ( bSequential && pQword->m_iHitlistPos >= 0 && std::exchange ( bFirstList, false ) )
						pQword->m_rdHitlist.SeekTo ( pQword->m_iHitlistPos, 0 );
					ExpectPosting ( dPostings[i], *pQword, uAttr, bInlineDocinfo );
					if ( testing::Test::HasFailure () )
						return;
				}
				EXPECT_EQ ( 0u, pQword->GetNextDoc ( &uAttr ).m_uDocID );
			}

		// a word that the index lacks has nothing to be read
		const std::unique_ptr<DiskIndexQwordTraits_c> pQword (
			vexCreateDiskQword ( bInlineHits, bInlineDocinfo, bSequential, true, false ) );
		pQword->m_sWord = pQword->m_sDictWord = "missing";
		EXPECT_FALSE ( tSetup.QwordSetup ( pQword.get () ) );
		// Without postings the hint must return before it reads from the doclist, which the next
		// check confirms.
		pQword->HintDocid ( 1000 );
		EXPECT_FALSE ( pQword->m_rdDoclist.IsError () ) << iCase;
	}
	vexSetLogger ( vexLogToStdout );
}

TEST ( DiskPostingReader, ReadsManyWordsAsOne )
{
	const Corpus_c tCorpus;
	for ( EVexHitFormat eFormat : { VEX_HIT_FORMAT_PLAIN, VEX_HIT_FORMAT_INLINE } )
	{
		BuildTest_t tTest;
		tTest.m_tSettings.m_eHitFormat = eFormat;
		ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", tCorpus.m_sLines ) ) << tTest.m_sError;
		const LoadedIndex_c tIndex ( tTest );
		const DiskIndexQwordSetup_c tSetup = tIndex.GetSetup ();

		DiskSubstringPayload_t tPayload;
		tPayload.m_dDoclists.Reset ( 2 );
		Postings_t dExpected;
		KeywordsBlockReader_c tBlock (
			tIndex.m_tWordlist.AcquireDict ( &tIndex.m_tWordlist.GetCheckpoints ()[0] ), true );
		// Whatever order the dictionary has the two words in, the payload and the expected
		// postings both follow it.
		for ( int iWords = 0; tBlock.UnpackWord (); )
			for ( const char * sWord : { "few", "some" } )
				if ( !strcmp ( sWord, tBlock.GetWord () ) )
				{
					const Postings_t & dWord = tCorpus.m_hWords.at ( sWord );
					dExpected.insert ( dExpected.end (), dWord.begin (), dWord.end () );
					tPayload.m_dDoclists[iWords++] = { tBlock.m_iDoclistOffset, tBlock.m_iDoclistHint };
					tPayload.m_iTotalDocs += tBlock.m_iDocs;
					tPayload.m_iTotalHits += tBlock.m_iHits;
				}

		XQKeyword_t tKeyword;
		tKeyword.m_pPayload = &tPayload;
		std::unique_ptr<IVexQword> pQword ( tSetup.QwordSpawn ( tKeyword ) );
		// The count comes from the payload and is there as soon as the reader is spawned, before
		// its setup.
		EXPECT_EQ ( int ( dExpected.size () ), pQword->m_iDocs );
		ASSERT_TRUE ( tSetup.QwordSetup ( pQword.get () ) );
		// The lists are read one behind the other and not merged by id, so ids may start again
		// from low ones where the second word begins.
		for ( const Posting_t & tExpected : dExpected )
		{
			pQword->GetNextDoc ( nullptr );
			ExpectPosting ( tExpected, static_cast<DiskIndexQwordTraits_c &> ( *pQword ), 0, false );
			if ( testing::Test::HasFailure () )
				return;
		}
		EXPECT_EQ ( 0u, pQword->GetNextDoc ( nullptr ).m_uDocID );
	}
}

TEST ( DiskPostingReader, TakesNoSkiplistFromOutsideItsFile )
{
	vexSetLogger ( nullptr );
	std::string sLines;
	for ( int i = 1; i <= 300; i++ )
		sLines += std::to_string ( i ) + "\ta b c\n";
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = false;
	ASSERT_TRUE ( tTest.Build ( "title:field", sLines ) ) << tTest.m_sError;
	// the first word: 300 documents, 300 hits, and a skiplist at 1, which becomes a place far before the file; there
	// the block ends
	const size_t uCounts = tTest.m_tFolder.ReadText ( "t.vxi" ).find ( "\x82\x2c\x82\x2c\1" );
	// 300 is stored as 82 2C, which is 2 * 128 + 44. Two such counts take 4 bytes, and the place
	// of the skiplist comes right behind them.
	ASSERT_NE ( std::string::npos, uCounts );
	// Ten bytes make one number, a 1 followed by nine groups of seven zero bits: 1 << 63, which is
	// negative as a signed offset. The eleventh byte is the 0 that ends the block. The length is
	// spelled out because the string contains zeros.
	tTest.Poke ( "t.vxi", uCounts + 4, std::string ( "\x81\x80\x80\x80\x80\x80\x80\x80\x80\0\0", 11 ) );

	// Loaded only after the change, so that it reads the altered file.
	const LoadedIndex_c tIndex ( tTest );
	std::unique_ptr<DiskIndexQwordTraits_c> pQword ( vexCreateDiskQword ( true, false, false, false, false ) );
	pQword->m_uWordID = tIndex.m_tWordlist.GetCheckpoints ()[0].m_uWordID;
	ASSERT_TRUE ( tIndex.GetSetup ().QwordSetup ( pQword.get () ) );
	EXPECT_EQ ( 300, pQword->m_iDocs );
	// Any entry would qualify for the greatest id, so false means that the skiplist has none. The
	// doclist is still read from its first document.
	EXPECT_FALSE ( pQword->m_tSkiplist.SkipTo ( UINT64_MAX ) );
	EXPECT_EQ ( 1u, pQword->GetNextDoc ( nullptr ).m_uDocID );
	vexSetLogger ( vexLogToStdout );
}

// Runs a query to its end and returns all it found as text, so that two ways of running it can be
// compared as strings.
static std::string PrintFound ( const XQNode_t & tQuery, const TreeArgs_t & tArgs )
{
	std::unique_ptr<ExtNode_i> pRoot ( ExtNode_i::Create ( &tQuery, tArgs ) );
	if ( !pRoot )
		return "no tree";
	ExtQwordsHash_t hQwords;
	pRoot->GetQwords ( hQwords );
	float fIDF = 0.0f;
	// Each word gets an IDF of its own, 0.3, 0.6 and so on, so that a weight computed with that of
	// another word shows up.
	for ( auto & tEntry : hQwords )
		tEntry.m_tValue.m_fIDF = fIDF += 0.3f;
	pRoot->SetQwordsIDF ( hQwords );
	// chunks may end elsewhere
	std::string sFound;
	// Hits are collected apart from documents. In one string they would be mixed at places that
	// depend on where chunks end.
	std::string sHits;
	while ( const ExtDoc_t * pDocs = pRoot->GetDocsChunk () )
	{
		// DOCID_MAX closes a chunk. The weight is printed as its bits, so even a difference in
		// rounding counts.
		for ( const ExtDoc_t * pDoc = pDocs; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
			sFound += std::to_string ( pDoc->m_uDocid ) + ":" + std::to_string ( pDoc->m_uDocFields ) + ":" +
					  std::to_string ( std::bit_cast<uint32_t> ( pDoc->m_fTFIDF ) ) +
					  ( pDoc->m_pDocinfo ? "=" + std::to_string ( *pDoc->m_pDocinfo ) : "" ) + " ";
		// The hits of this chunk are fetched until there are no more, before the tree is asked for
		// further documents.
		while ( const ExtHit_t * pHit = tArgs.m_bReadsHits ? pRoot->GetHitsChunk ( pDocs ) : nullptr )
			for ( ; pHit->m_uDocid != DOCID_MAX; pHit++ )
				sHits += std::to_string ( pHit->m_uDocid ) + "." + std::to_string ( pHit->m_uHitpos ) + "q" +
						 std::to_string ( pHit->m_uQuerypos ) + "w" + std::to_string ( pHit->m_uWeight ) + " ";
	}
	return sFound + sHits;
}

/// Operators send readers ahead, and read hits of some documents only.
TEST ( DiskPostingReader, AnswersQueriesLikeListsInMemory )
{
	// Bit 0 of the case stands for inline hits, bit 1 for inline attributes, bit 2 for ids that
	// lie far apart.
	for ( int iCase = 0; iCase < 8; iCase++ )
	{
		const Corpus_c tCorpus ( iCase & 4 );
		MemoryPostings_c tMemory;
		for ( const auto & [sWord, dPostings] : tCorpus.m_hWords )
			for ( const Posting_t & tPosting : dPostings )
				tMemory.m_hWords[sWord][tPosting.m_uDocID] = tPosting.m_dHits;
		BuildTest_t tTest;
		tTest.m_tSettings.m_eHitFormat = iCase & 1 ? VEX_HIT_FORMAT_INLINE : VEX_HIT_FORMAT_PLAIN;
		tTest.m_tSettings.m_eDocinfo = iCase & 2 ? VEX_DOCINFO_INLINE : VEX_DOCINFO_EXTERN;
		ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", tCorpus.m_sLines ) ) << tTest.m_sError;
		const LoadedIndex_c tIndex ( tTest );
		for ( const char * sQuery : { "all", "(and few all)", "(and all most some)", "(or few (phrase most some))",
				  "(andnot all most)", "(near/2 some few)", "(maybe few (before all some))", "(quorum/2 few some most)",
				  "(and few (notnear/3 all most))", "(phrase some most)", "^most", "nothing" } )
		{
			const auto pQuery = TreeBuilder_c::Build ( sQuery );
			// only the index has attributes
			const std::string sFound = PrintFound ( *pQuery, { tIndex.GetSetup () } );
			EXPECT_EQ (
				PrintFound ( *pQuery, { tMemory } ), std::regex_replace ( sFound, std::regex ( "=[0-9]+" ), "" ) )
				<< sQuery << iCase;
		}
	}
}

// Narrows a tree at random: about one node in 4 gets a single field, one in 12 a greatest position
// of 2, and one word in 12 is marked as excluded or as a field start. It is done once for each
// query, before both runs, so they see the same limits.
static void LimitSomeWords ( XQNode_t & tNode, std::mt19937 & tRandom )
{
	for ( XQNode_t * pChild : tNode.m_dChildren )
		LimitSomeWords ( *pChild, tRandom );
	if ( !( tRandom () % 4 ) )
	{
		tNode.m_dSpec.m_dFieldMask.UnsetAll ();
		tNode.m_dSpec.m_dFieldMask.Set ( int ( tRandom () % 2 ) );
	}
	if ( !( tRandom () % 12 ) )
		tNode.m_dSpec.m_iFieldMaxPos = 2;
	for ( XQKeyword_t & tWord : tNode.m_dWords )
	{
		tWord.m_bExcluded = !( tRandom () % 12 );
		tWord.m_bFieldStart = !( tRandom () % 12 );
	}
}

/// Documents, hits and weights are those of the tree of two operands a node.
TEST ( DiskPostingReader, FindsTheSameWhenTheRarestWordLeads )
{
	std::mt19937 tRandom ( 3 );
	RandomQuery_c tMaker ( tRandom, { "all", "most", "some", "few", "nothing" } );
	for ( int iCase = 0; iCase < 8; iCase++ )
	{
		const Corpus_c tCorpus ( iCase & 4 );
		BuildTest_t tTest;
		tTest.m_tSettings.m_eHitFormat = iCase & 1 ? VEX_HIT_FORMAT_INLINE : VEX_HIT_FORMAT_PLAIN;
		tTest.m_tSettings.m_eDocinfo = iCase & 2 ? VEX_DOCINFO_INLINE : VEX_DOCINFO_EXTERN;
		ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", tCorpus.m_sLines ) ) << tTest.m_sError;
		const LoadedIndex_c tIndex ( tTest );
		int iFound = 0;
		for ( int i = 0; i < ( iCase & 2 ? 50 : 400 ); i++ )
		{
			std::string sQuery = tMaker.Make ( 1 + i % 3 );
			// Every eighth query is replaced by one of nine words or more, in turn a near and an
			// and: round 0 is a near, round 8 an and.
			if ( i % 8 == 0 )
			{
				// hits of many words are merged in another way than those of a few
				sQuery = i % 16 ? "(and" : "(near/3";
				for ( int iWords = 9 + tMaker.Below ( 6 ); iWords; iWords-- )
					sQuery += tMaker.Below ( 2 ) ? " all" : " most";
				sQuery += ")";
			}
			const auto pQuery = TreeBuilder_c::Build ( sQuery );
			LimitSomeWords ( *pQuery, tRandom );
			// The round before has left its own chunk size here, and the expected result is made
			// with the largest.
			ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
			const DiskIndexQwordSetup_c tSetup = tIndex.GetSetup ();
			TreeArgs_t tArgs{ tSetup };
			// About a third of the queries run without hits, so trees that give documents only are
			// compared too.
			tArgs.m_bReadsHits = tRandom () % 3;
			// The switches are static and apply to any tree made after them, so they are set anew
			// before each of the two runs.
			ExtAndWords_c::m_bEnabled = ExtAndGroups_c::m_bEnabled = false;
			const std::string sExpected = PrintFound ( *pQuery, tArgs );
			ExtAndWords_c::m_bEnabled = ExtAndGroups_c::m_bEnabled = true;
			// Odd rounds take tiny chunks, which makes operators stop and resume in the middle of
			// their operands often.
			ExtNode_i::m_iMaxChunk = i % 2 ? 1 + tMaker.Below ( 20 ) : 1 + tMaker.Below ( ExtNode_i::MAX_CHUNK );
			ASSERT_EQ ( sExpected, PrintFound ( *pQuery, tArgs ) )
				<< sQuery << " in chunks of " << ExtNode_i::m_iMaxChunk << iCase;
			// Counts the results that hold more than a few documents. More than 15 of 50 or 150 of
			// 400 must do so, lest the comparison pass on empty strings.
			iFound += sExpected.size () > 100;
		}
		EXPECT_LT ( iCase & 2 ? 15 : 150, iFound );
	}
	// Static as well, so it is put back for the tests that follow.
	ExtNode_i::m_iMaxChunk = ExtNode_i::MAX_CHUNK;
}

/// Damaged lists of one word ask another word's reader for that. Nobody checks an index before it is searched.
TEST ( DiskPostingReader, ComesToAnEndWhenWantedDocumentsDoNotAscend )
{
	const Corpus_c tCorpus;
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", tCorpus.m_sLines ) ) << tTest.m_sError;
	const LoadedIndex_c tIndex ( tTest );
	const DiskIndexQwordSetup_c tSetup = tIndex.GetSetup ();
	XQKeyword_t tKeyword;
	tKeyword.m_sWord = "all";
	std::unique_ptr<IVexQword> pQword ( tSetup.QwordSpawn ( tKeyword ) );
	pQword->m_sWord = pQword->m_sDictWord = "all";
	ASSERT_TRUE ( tSetup.QwordSetup ( pQword.get () ) );

	const Postings_t & dAll = tCorpus.m_hWords.at ( "all" );
	ExtDoc_t dWanted[40] = {};
	// Posting i has the id 3 + 3 * i. Entry 20 asks for posting 100, which is id 303, and entry 21
	// goes back to id 66.
	for ( size_t i = 0; i < std::size ( dWanted ); i++ )
		dWanted[i].m_uDocid = dAll[i == 20 ? 100 : i].m_uDocID;
	// A reader only moves forward. Entries 0 to 20 are found, and the 19 after them lie behind id
	// 303 and are lost. The field mask 3 admits both fields.
	EXPECT_EQ ( 21, pQword->KeepDocs ( dWanted, std::size ( dWanted ), 3, 1.0f, nullptr ) );
	EXPECT_EQ ( dAll[100].m_uDocID, dWanted[20].m_uDocid );
}
