/*
 * Builds dictionaries from small files in a temporary folder and checks what they make of words,
 * rules and entries. Ids are compared with ids that a dictionary gives to plain bytes, so the
 * tables of cases hold texts and no hash values. DictTest_t carries the folder and both kinds of
 * settings; a test changes these and then calls Create(), which reads them anew. Rules of
 * wordforms are checked in the form in which a header stores them, and warnings by capturing the
 * standard output.
 */
#include "text/dictionary/query_dictionaries.h"

#include "base/reader.h"
#include "base/test_folder.h"
#include "base/writer.h"
#include "text/dictionary/wordforms.h"
#include "text/tokenizer.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <sys/resource.h>

namespace
{
using Dict_t = CVexRefcountedPtr<CVexDict>;
using Create_fn = decltype ( vexCreateDictionaryCRC ) *;

// State for one test. Tests change the settings between two calls of Create() to get dictionaries
// that differ in just that field.
struct DictTest_t
{
	TestFolder_c m_tFolder;
	CVexTokenizerSettings m_tTokenizer;
	CVexDictSettings m_tSettings;
	CVexString m_sError;

	Dict_t Create ( Create_fn fnCreate = vexCreateDictionaryKeywords, const CVexEmbeddedFiles * pFiles = nullptr )
	{
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( m_tTokenizer, nullptr, m_sError ) );
		// The index name "i" turns up again in the warnings that the wordforms tests expect.
		return Dict_t ( fnCreate ( m_tSettings, pFiles, pTokenizer.Ptr (), "i", false, m_sError ) );
	}
	/// The rules as an index header keeps them.
	std::vector<std::string> GetRules ( const Dict_t & pDict )
	{
		CVexWriter tWriter;
		EXPECT_TRUE ( tWriter.OpenFile ( m_tFolder.Path ( "rules" ), m_sError ) );
		pDict->WriteWordforms ( tWriter );
		EXPECT_TRUE ( tWriter.CloseFile () );
		// A count of four bytes comes first, then for each rule a length of four bytes and its
		// text. The file with the one rule "nj > nj" has 4 + 4 + 7 = 15 bytes: the text starts at
		// 8, and the next step leads to 15, the end.
		const std::string sBytes = m_tFolder.ReadText ( "rules" );
		std::vector<std::string> dRules;
		for ( size_t i = 4; i < sBytes.size (); i += 4 + dRules.back ().size () )
			dRules.push_back ( sBytes.substr ( i + 4, uint8_t ( sBytes[i] ) ) );
		// Just the lowest byte of the count and of each length is read, so this works for fewer
		// than 256 rules of fewer than 256 bytes.
		EXPECT_EQ ( size_t ( uint8_t ( sBytes[0] ) ), dRules.size () );
		return dRules;
	}
};

/// What the dictionary makes of a word, in a buffer as it must be.
template <typename FN> uint64_t Ask ( FN fnAsk, const std::string & sWord )
{
	// Dictionaries may rewrite the word in place, as the test of long words shows, so they get a
	// copy. The word and its zero byte must fit into VEX_WORD_BUFFER.
	uint8_t dBuffer[VEX_WORD_BUFFER];
	memcpy ( dBuffer, sWord.c_str (), sWord.size () + 1 );
	return fnAsk ( dBuffer );
}
uint64_t GetID ( CVexDict & tDict, const std::string & sWord )
{
	// Takes the way of a word in a text or query, with wordforms, stemming and stopwords.
	return Ask ( [&] ( uint8_t * pWord ) { return tDict.GetWordID ( pWord ); }, sWord );
}
/// Of exactly these bytes; 0 for none.
uint64_t GetPlainID ( CVexDict & tDict, const std::string & sWord )
{
	// With false the stopwords have no say: "the" has an id here even where it is listed. An empty
	// text stands for a dropped word, so the tables of cases can write "" where they expect 0.
	return sWord.empty () ? 0 : tDict.GetWordID ( (const uint8_t *)sWord.c_str (), int ( sWord.size () ), false );
}
long GetPeakMB ()
{
	rusage tUsage;
	getrusage ( RUSAGE_SELF, &tUsage );
	// Linux counts in kilobytes. The value is a peak and never falls, so only its growth between
	// two calls tells something.
	return tUsage.ru_maxrss / 1024;
}
} // namespace

TEST ( Dictionary, GivesAWordTheIdOfItsNormalForm )
{
	const struct
	{
		bool m_bUnstemmed;
		// In bytes or letters, "running" has 7: a minimum of 8 leaves it as it is, a minimum of 1
		// lets it become "run".
		int m_iMinStemmingLen;
		const char * m_sWord;
		const char * m_sNormal;
		// Null skips this check.
		const char * m_sMarked; ///< as a whole word beside its parts
	} dCases[] = {
		{ false, 1, "running", "run", "\1run\1" },
		{ false, 8, "running", "running", "\1running\1" },
		{ false, 1, "the", "", "" },
		// a stopword in any form, or just as it is listed
		{ false, 1, "walks", "", "" },
		{ true, 1, "walks", "walk", "\1walk\1" },
		{ true, 1, "walking", "", "" },
		{ true, 1, "jumps", "jump", "\1jump\1" },
		{ false, 1, "\2running", "\2running", nullptr },
	};
	DictTest_t tTest;
	tTest.m_tFolder.Write ( "stop", "The the" );
	// "walking" has the stem "walk", so "walks" is a stopword too unless the list is taken
	// unstemmed. Then "walking" alone is dropped, and "jumps" keeps the id of "jump" although that
	// is listed, because the word is looked up before it is stemmed.
	tTest.m_tFolder.Write ( "more", "walking\njump\n" );
	// Names of morphology count in capitals too.
	tTest.m_tSettings.m_sMorphology = "STEM_EN";
	// The blank entry between the commas must be passed over: two files are expected below, not
	// three.
	tTest.m_tSettings.m_sStopwords =
		vexFormat ( "%s, ,%s", tTest.m_tFolder.Path ( "stop" ).cstr (), tTest.m_tFolder.Path ( "more" ).cstr () );
	for ( Create_fn fnCreate : { vexCreateDictionaryCRC, vexCreateDictionaryKeywords, vexCreateDictionaryTemplate } )
		for ( const auto & tCase : dCases )
		{
			// Both settings must be in place before Create(), which hands them to the new
			// dictionary.
			tTest.m_tSettings.m_bStopwordsUnstemmed = tCase.m_bUnstemmed;
			tTest.m_tSettings.m_iMinStemmingLen = tCase.m_iMinStemmingLen;
			Dict_t pDict = tTest.Create ( fnCreate );
			EXPECT_EQ ( 2, pDict->GetStopwordsFileInfos ().GetLength () );
			EXPECT_EQ ( GetPlainID ( *pDict, tCase.m_sNormal ), GetID ( *pDict, tCase.m_sWord ) ) << tCase.m_sWord;
			// The word goes in with the leading marker only. The stem must come out between two
			// markers, so "\1running" has the id of "\1run\1".
			if ( tCase.m_sMarked )
				EXPECT_EQ ( GetPlainID ( *pDict, tCase.m_sMarked ),
					Ask ( [&] ( uint8_t * pWord ) { return pDict->GetWordIDWithMarkers ( pWord ); },
						std::string ( "\1" ) + tCase.m_sWord ) )
					<< tCase.m_sWord;
			const auto fnAsWritten = [&] ( uint8_t * pWord ) { return pDict->GetWordIDNonStemmed ( pWord ); };
			// The stopword is recognised behind the marker \2, whichever way the list is taken.
			EXPECT_EQ ( 0u, Ask ( fnAsWritten, "\2the" ) );
			EXPECT_EQ ( GetPlainID ( *pDict, "\2running" ), Ask ( fnAsWritten, "\2running" ) );
		}
}

// Live indexes and their disk chunks have dictionaries of two kinds and one list.
TEST ( Dictionary, KnowsTheStopwordsOfTheOtherKind )
{
	DictTest_t tTest;
	tTest.m_tFolder.Write ( "stop", "the of" );
	tTest.m_tSettings.m_sStopwords = tTest.m_tFolder.Path ( "stop" );
	for ( Create_fn fnCreate : { vexCreateDictionaryCRC, vexCreateDictionaryKeywords } )
		for ( bool bKeywords : { false, true } )
		{
			// The source is a temporary, and the test gives up its reference at the end of this
			// statement; the clone is used after that.
			const Dict_t pClone ( vexCloneDictionary ( *tTest.Create ( fnCreate ), bKeywords ) );
			for ( const char * sStopword : { "the", "of" } )
			{
				EXPECT_EQ ( 0u, GetID ( *pClone, sStopword ) );
				EXPECT_TRUE ( pClone->IsStopWord ( reinterpret_cast<const uint8_t *> ( sStopword ) ) );
			}
			EXPECT_EQ ( GetPlainID ( *pClone, "cat" ), GetID ( *pClone, "cat" ) );
			// Shows that the zeros above come from the list of stopwords and not from the word
			// itself.
			EXPECT_NE ( 0u, GetPlainID ( *pClone, "the" ) );
		}
}

// Servers of earlier versions look for the ids of a disk chunk alone.
TEST ( Dictionary, NotesStopwordsOfLiveIndexesForTheirChunks )
{
	DictTest_t tTest;
	tTest.m_tFolder.Write ( "stop", "the running" );
	tTest.m_tSettings.m_sStopwords = tTest.m_tFolder.Path ( "stop" );
	tTest.m_tSettings.m_sMorphology = "stem_en";
	// The live dictionary is of the CRC kind, but its settings announce keywords for the chunks.
	// That is the mix for which ids of both kinds are expected.
	tTest.m_tSettings.m_bKeywordsDict = true;
	const Dict_t pLive = tTest.Create ( vexCreateDictionaryCRC );
	const Dict_t pChunk = tTest.Create ( vexCreateDictionaryKeywords );
	CVexWriter tWriter;
	ASSERT_TRUE ( tWriter.OpenFile ( tTest.m_tFolder.Path ( "ids" ), tTest.m_sError ) );
	pLive->WriteStopwords ( tWriter );
	ASSERT_TRUE ( tWriter.CloseFile () );
	CVexAutoreader tReader;
	ASSERT_TRUE ( tReader.Open ( tTest.m_tFolder.Path ( "ids" ), tTest.m_sError ) );
	std::set<uint64_t> dIds;
	// A plain count comes first, then the ids as packed numbers. Each one is complete and not a
	// difference from the one before.
	for ( uint32_t uLeft = tReader.GetDword (); uLeft; uLeft-- )
		dIds.insert ( tReader.UnzipOffset () );
	std::set<uint64_t> dExpected;
	// "running" is listed but kept by its stem "run". Two stems in two kinds of dictionary make up
	// to four ids; the sets leave order and repeats out of the comparison.
	for ( const char * sStem : { "the", "run" } )
		for ( const Dict_t & pDict : { pLive, pChunk } )
			dExpected.insert ( GetPlainID ( *pDict, sStem ) );
	EXPECT_EQ ( dExpected, dIds );
}

TEST ( Dictionary, RemembersFilesThatItCantReadAgain )
{
	DictTest_t tTest;
	// One file serves as list of stopwords and as wordforms, so each case checks both kinds of
	// file record at once.
	const CVexString sFile = tTest.m_tFolder.Path ( "words" );
	tTest.m_tSettings.m_sStopwords = sFile;
	tTest.m_tSettings.m_dWordforms.Add ( sFile );
	CVexEmbeddedFiles tHeader;
	tTest.m_tFolder.Write ( "words", "went > go" );
	// Records the file with its first contents, as an index built at that time would have it. The
	// cases then change the file behind this record.
	ASSERT_TRUE ( FillSavedFileInfo ( tHeader.m_dStopwordFiles.Add (), sFile ) );
	tHeader.m_dWordformFiles = tHeader.m_dStopwordFiles;
	const struct
	{
		// Both texts have 9 bytes, so a changed file can't be told by its size.
		const char * m_sNow; ///< null for no file
		bool m_bLive;
		bool m_bRecorded;
		bool m_bLost;
	} dCases[] = { { "went > go", false, true, false }, { "went > go", true, true, false },
		{ "cat > dog", false, true, true }, { "cat > dog", true, false, false }, { nullptr, false, true, true },
		{ nullptr, true, true, true } };
	for ( const auto & tCase : dCases )
	{
		// The file goes first, so that a null case really finds none.
		std::filesystem::remove ( sFile.cstr () );
		if ( tCase.m_sNow )
			tTest.m_tFolder.Write ( "words", tCase.m_sNow );
		// This decides what happens to a changed file: a live index takes the new contents into
		// its record, another one keeps the old record and marks the file as lost. A file that is
		// gone keeps its record in both.
		tHeader.m_bLive = tCase.m_bLive;
		// Keeps messages about changed or absent files out of the test's output; their text is not
		// checked here.
		testing::internal::CaptureStdout ();
		const Dict_t pDict = tTest.Create ( vexCreateDictionaryCRC, &tHeader );
		testing::internal::GetCapturedStdout ();
		for ( const auto * pFiles : { &pDict->GetStopwordsFileInfos (), &pDict->GetWordformsFileInfos () } )
		{
			// Must stop the test on failure, since the first element is read next.
			ASSERT_EQ ( 1, pFiles->GetLength () );
			const CVexSavedFile & tFile = ( *pFiles )[0];
			EXPECT_EQ ( tCase.m_bRecorded, tFile.HasSameContents ( tHeader.m_dStopwordFiles[0] ) );
			EXPECT_EQ ( tCase.m_bLost, tFile.m_bLost );
		}
	}
}

// A search for a word must not find two neighbours.
TEST ( Dictionary, MakesNoWordOfAPair )
{
	// A fixed seed gives the same pairs in each run, so a failure can be repeated.
	std::mt19937 tRandom ( 1 );
	const auto fnWord = [&] ( std::initializer_list<const char *> dParts )
	{
		std::string sWord;
		// Starts at 0 to 3 and runs up to 4, which makes one to four parts: a start at 3 adds a
		// single one.
		for ( uint32_t i = tRandom () % 4; i < 4; i++ )
			sWord += dParts.begin ()[tRandom () % dParts.size ()];
		return sWord;
	};
	DictTest_t tTest;
	for ( const char * sMorphology : { "stem_en", "stem_ru", "stem_cz", "stem_ar", "soundex", "metaphone" } )
	{
		tTest.m_tSettings.m_sMorphology = sMorphology;
		Dict_t pDict = tTest.Create ();
		for ( int i = 0; i < 20000; i++ )
		{
			// Zeroed because copy() below adds no closing zero byte. The longest part has 8 bytes,
			// so a pair has at most 2 * 4 * 8 + 1 = 65.
			uint8_t dPair[VEX_WORD_BUFFER] = {};
			std::string sPair;
			for ( int iWord = 0; iWord < 2; iWord++ )
				sPair += ( iWord ? "\3" : "" ) +
						 ( i % 2 ? fnWord ( { "a", "c", "k", "x", "s", "ed", "ing", "e", "ly", "at", "ion" } )
								 : fnWord ( { "и", "в", "ами", "ь", "ется", "ů", "ách", "e", "ال", "و", "ات", "ة" } ) );
			sPair.copy ( reinterpret_cast<char *> ( dPair ), sPair.size () );
			pDict->ApplyStemmers ( dPair );
			// The byte between the two words must outlive the stemmer. If an ending were cut
			// across it, the pair would become a single word and share its id.
			ASSERT_TRUE ( strchr ( reinterpret_cast<char *> ( dPair ), MAGIC_WORD_BIGRAM ) ) << sMorphology << sPair;
		}
	}
}

// Only the second word of a pair loses its ending: "running\3foxes" becomes "running\3fox", and
// "running" stays. Stored pairs and queries have to agree on this, or the pair is not found.
TEST ( Dictionary, StemsPairsAsServersAskForThem )
{
	const struct
	{
		const char * m_sMorphology;
		const char * m_sPair;
		const char * m_sStored;
	} dCases[] = {
		{ "stem_en", "running\3foxes", "running\3fox" },
		{ "stem_cz", "velkou\3knihu", "velkou\3knih" },
		{ "stem_cz", "velkou\3es", "velkou\3es" },
		{ "metaphone", "quick\3fox", "quick\3fox" },
	};
	DictTest_t tTest;
	for ( const auto & tCase : dCases )
	{
		tTest.m_tSettings.m_sMorphology = tCase.m_sMorphology;
		uint8_t dPair[VEX_WORD_BUFFER];
		strcpy ( reinterpret_cast<char *> ( dPair ), tCase.m_sPair );
		// The result is written over the pair in the buffer.
		tTest.Create ()->ApplyStemmers ( dPair );
		EXPECT_STREQ ( tCase.m_sStored, reinterpret_cast<char *> ( dPair ) );
	}
}

// Many letters of three bytes without a blank between them, as in Thai, make words that an index cuts.
TEST ( Dictionary, LooksForLongWordsAsTheIndexHasThem )
{
	DictTest_t tTest;
	Dict_t pBuild = tTest.Create ();
	Dict_t pSearch = tTest.Create ();
	// Only the building dictionary has a block of hits. The searching one has none and must arrive
	// at the same text by itself.
	pBuild->HitblockBegin ();
	for ( int iBytes : { 125, 126, 127, 129 } )
	{
		// With the marker the words have 126, 127, 128 and 130 bytes, so the lengths lie on both
		// sides of the cut.
		const std::string sWord = "\2" + std::string ( size_t ( iBytes ), 'x' );
		const uint64_t uID = Ask ( [&] ( uint8_t * pWord ) { return pBuild->GetWordIDNonStemmed ( pWord ); }, sWord );
		uint8_t dSearched[VEX_WORD_BUFFER];
		memcpy ( dSearched, sWord.c_str (), sWord.size () + 1 );
		// The returned id is not needed: the call leaves in the buffer the text that it looks for,
		// cut if need be.
		pSearch->GetWordIDNonStemmed ( dSearched );
		EXPECT_STREQ ( pBuild->HitblockGetKeyword ( uID ), reinterpret_cast<char *> ( dSearched ) );
	}
}

// Groups take a shortcut for words seen before.
TEST ( Dictionary, GivesGroupsOfTokensTheSameIds )
{
	DictTest_t tTest;
	tTest.m_tFolder.Write ( "stop", "w7 w70 w700s" );
	tTest.m_tSettings.m_sStopwords = tTest.m_tFolder.Path ( "stop" );
	tTest.m_tSettings.m_sMorphology = "stem_en";
	for ( Create_fn fnCreate : { vexCreateDictionaryCRC, vexCreateDictionaryKeywords } )
	{
		// One dictionary gets the words singly, the other in groups, both in the same order. The
		// order matters for keywords, since an id there can depend on the words that came before
		// it in the block.
		Dict_t pOne = tTest.Create ( fnCreate );
		Dict_t pGroups = tTest.Create ( fnCreate );
		std::mt19937 tRandom ( 1 );
		pOne->HitblockBegin ();
		pGroups->HitblockBegin ();
		for ( int iGroup = 0; iGroup < 3000; iGroup++ )
		{
			// A new block numbers its words afresh, so an id that the shortcut remembers from the
			// old block would now be wrong. This checks that a reset clears it.
			if ( iGroup == 2000 && fnCreate == vexCreateDictionaryKeywords )
			{
				pOne->HitblockReset ();
				pGroups->HitblockReset ();
			}
			// From none up to a full group, so empty groups are tried as well.
			const int iTokens = int ( tRandom () % ( CVexDict::MAX_TOKENS + 1 ) );
			ShortToken_t dTokens[CVexDict::MAX_TOKENS];
			std::string dWords[CVexDict::MAX_TOKENS];
			for ( int i = 0; i < iTokens; i++ )
			{
				// more words than the shortcut has places for, of 2 to 23 bytes
				const uint32_t uWord = uint32_t ( tRandom () ) % ( iGroup % 2 ? 100 : 40000 );
				// The number sets the length too: 18 gives "w18s", since 18 % 17 is 1, and 40
				// gives "w40ssssss". Odd groups draw from 100 words and so repeat many, even ones
				// from 40000.
				dWords[i] = "w" + std::to_string ( uWord ) + std::string ( uWord % 17, 's' );
				uint8_t dBuffer[VEX_WORD_BUFFER];
				// The bytes behind the closing zero must not get into the token, or equal words
				// would look different.
				memset ( dBuffer, 'x', sizeof ( dBuffer ) );
				memcpy ( dBuffer, dWords[i].c_str (), dWords[i].size () + 1 );
				ASSERT_TRUE ( dTokens[i].Set ( dBuffer ) );
			}
			uint64_t dIDs[CVexDict::MAX_TOKENS];
			// The whole group goes in first; the other dictionary then gets the same words one by
			// one in the same order.
			pGroups->GetTokenIDs ( dTokens, iTokens, dIDs );
			for ( int i = 0; i < iTokens; i++ )
				ASSERT_EQ ( GetID ( *pOne, dWords[i] ), dIDs[i] ) << dWords[i];
		}
	}
	// 24 bytes are too many for a short token, so Set() refuses and leaves the word to the
	// ordinary way.
	uint8_t dLong[VEX_WORD_BUFFER] = "123456789012345678901234";
	EXPECT_FALSE ( ShortToken_t ().Set ( dLong ) );
}

TEST ( Dictionary, RefusesOffsetsThatItCannotKeep )
{
	// The largest offset that 32 bits hold, 4294967295, and the first one beyond.
	for ( int64_t iOffset : { int64_t ( UINT32_MAX ), int64_t ( UINT32_MAX ) + 1 } )
	{
		DictTest_t tTest;
		Dict_t pDict = tTest.Create ();
		CVexAutofile tTemp ( tTest.m_tFolder.Path ( "temp" ), O_RDWR | O_CREAT, tTest.m_sError );
		CVexAutofile tFile ( tTest.m_tFolder.Path ( "dict" ), O_RDWR | O_CREAT, tTest.m_sError );
		// Entries can come only between DictBegin() and DictEnd(), and both files have to stay
		// open until then.
		pDict->DictBegin ( tTemp, tFile, 0 );
		CVexDictEntry tEntry;
		tEntry.m_sKeyword = reinterpret_cast<const uint8_t *> ( "word" );
		tEntry.m_iDocs = tEntry.m_iHits = 129;
		tEntry.m_iSkiplistOffset = iOffset;
		pDict->DictEntry ( tEntry );
		DictHeader_t tHeader;
		// DictEntry() reports nothing, so an offset that is too large shows only here, as a failed
		// end.
		EXPECT_EQ ( iOffset <= UINT32_MAX, pDict->DictEnd ( &tHeader, 1 << 20, tTest.m_sError ) );
	}
}

// Each sorted block of words had a buffer of its own size: together they took what the limit was there to save.
TEST ( Dictionary, MergesManyBlocksWithLittleMemory )
{
	static constexpr int WORDS = 300000;
	DictTest_t tTest;
	const auto fnWrite = [&] ( int iMemory )
	{
		Dict_t pDict = tTest.Create ();
		// The second call uses the same names, so what the first one left must be cut off.
		CVexAutofile tTemp ( tTest.m_tFolder.Path ( "temp" ), O_RDWR | O_CREAT | O_TRUNC, tTest.m_sError );
		CVexAutofile tFile ( tTest.m_tFolder.Path ( "dict" ), O_RDWR | O_CREAT | O_TRUNC, tTest.m_sError );
		pDict->DictBegin ( tTemp, tFile, iMemory );
		// 126 bytes a word make 37.8 million bytes of text in all, far above the limit of 1 << 20
		// in the first call.
		std::string sWord ( 126, 'x' );
		for ( int64_t i = 0; i < WORDS; i++ )
		{
			// 7919 has no factor in common with 300000, so each number from 100000 to 399999 comes
			// once, in scattered order: i = 1 gives 107919, i = 38 gives 100922. The product
			// passes the range of int, hence the int64_t of i.
			sWord.replace ( 110, 6, std::to_string ( 100000 + i * 7919 % WORDS ) );
			CVexDictEntry tEntry;
			tEntry.m_sKeyword = reinterpret_cast<const uint8_t *> ( sWord.c_str () );
			tEntry.m_iDoclistOffset = i;
			tEntry.m_iDocs = tEntry.m_iHits = 1;
			pDict->DictEntry ( tEntry );
		}
		DictHeader_t tHeader;
		EXPECT_TRUE ( pDict->DictEnd ( &tHeader, iMemory, tTest.m_sError ) ) << tTest.m_sError.scstr ();
		// One checkpoint for each full run of words and one for the rest.
		EXPECT_EQ ( WORDS / VEX_WORDLIST_CHECKPOINT + 1, tHeader.m_iDictCheckpoints );
		return tTest.m_tFolder.ReadText ( "dict" );
	};
	// Has to come before the first dictionary is written. The call with much memory must follow
	// the check below, as it would raise the peak for good.
	[[maybe_unused]] const long iBefore = GetPeakMB ();
	const std::string sMerged = fnWrite ( 1 << 20 );
#ifndef VEX_SANITIZED // a sanitizer keeps what was freed
	EXPECT_GT ( 25, GetPeakMB () - iBefore ) << "MB";
#endif
	// The bytes of the file must not depend on the memory limit. A plain truth value keeps both
	// files out of the message on failure.
	EXPECT_TRUE ( sMerged == fnWrite ( 1 << 30 ) ) << "sorted at once";
}

TEST ( QueryDictionaries, LookWordsUpAsIndexesStoreThem )
{
	DictTest_t tTest;
	tTest.m_tSettings.m_sMorphology = "stem_en";
	tTest.m_tSettings.m_bKeywordsDict = false;
	Dict_t pDict = tTest.Create ( vexCreateDictionaryCRC );
	// All four wrap the same dictionary and differ in how they turn a query word into the stored
	// key.
	const Dict_t pStar ( new CVexDictStar ( pDict.Ptr () ) );
	const Dict_t pPrefixes ( new CVexDictStarV8 ( pDict.Ptr (), false ) );
	const Dict_t pInfixes ( new CVexDictStarV8 ( pDict.Ptr (), true ) );
	const Dict_t pExact ( new CVexDictExact ( pDict.Ptr () ) );
	const struct
	{
		// Refers to the variables above, so these must outlive the table.
		const Dict_t & m_pDict;
		const char * m_sWord;
		const char * m_sKey;
	} dCases[] = {
		{ pStar, "walks", "walk\1" },
		{ pStar, "walks*", "walks" },
		{ pPrefixes, "walks", "\1walk\1" },
		{ pPrefixes, "walks*", "walks" },
		{ pInfixes, "walks", "\1walk\1" },
		{ pInfixes, "walks*", "\1walks" },
		{ pInfixes, "*walks", "walks\1" },
		{ pInfixes, "*walks*", "walks" },
		{ pInfixes, "\2walks", "\2walks" },
		{ pInfixes, "*", "" },
		{ pInfixes, "", "" },
		{ pExact, "=walks", "\2walks" },
		{ pExact, "walks", "walk" },
		{ pExact, "", "" },
	};
	// A whole word is stemmed and gets the markers of its kind. A star leaves the word unstemmed
	// and drops the marker on its side: for infixes "walks*" looks for "\1walks", "*walks" for
	// "walks\1". A star alone looks for nothing and gives 0.
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( GetPlainID ( *pDict, tCase.m_sKey ), GetID ( *tCase.m_pDict, tCase.m_sWord ) ) << tCase.m_sWord;

	// lemmas are whole words too, which the other morphology has changed
	for ( const auto & [sWord, sKey] : { std::pair{ "walks", "\1walk\1" }, std::pair{ "\2walks", "\2walks" } } )
	{
		uint8_t sBuffer[VEX_WORD_BUFFER] = {};
		strcpy ( reinterpret_cast<char *> ( sBuffer ), sWord );
		// In spite of the name, the word is stemmed and marked on both sides here. Only the marker
		// \2 keeps it as it is.
		EXPECT_EQ ( GetPlainID ( *pDict, sKey ), pPrefixes->GetWordIDNonStemmed ( sBuffer ) ) << sWord;
	}
}

TEST ( Wordforms, TakesLinesOfAnyLength )
{
	DictTest_t tTest;
	std::string sLine = "aaa >";
	// 900 words of 5 bytes with their blank make a line of 4505 bytes, which a buffer of ordinary
	// size would split.
	for ( int i = 100; i < 1000; i++ )
		sLine += " w" + std::to_string ( i );
	tTest.m_tFolder.Write ( "forms", sLine );
	tTest.m_tSettings.m_dWordforms.Add ( tTest.m_tFolder.Path ( "forms" ) );
	Dict_t pDict = tTest.Create ();
	// Rules with several words on either side are found by their first source word.
	const CVexMultiforms * pForms = pDict->GetMultiWordforms ()->Find ( "aaa" );
	ASSERT_TRUE ( pForms );
	EXPECT_EQ ( 900, pForms->m_dForms[0].m_dNormalForm.GetLength () );
	EXPECT_STREQ ( "w999", pForms->m_dForms[0].m_dNormalForm.Last ().m_sForm.cstr () );
}

// Each line is a rule or a fault with the warnings it causes. Their order counts: later lines
// repeat or override earlier ones.
TEST ( Wordforms, ReadsEveryRuleAndNamesEveryFault )
{
	DictTest_t tTest;
	const struct
	{
		const char * m_sLine;
		const char * m_sWarnings; ///< FILE and LINE stand for both
	} dLines[] = {
		{ "walks > walk", "" },
		{ "walks => walk", "index 'i': duplicate wordform found ( 'LINE' ). Fix your wordforms file 'FILE'." },
		{ "Walks > go", "index 'i': duplicate wordform found - overridden ( current='LINE', old='walks > walk' ). Fix "
						"your wordforms file 'FILE'." },
		{ "~running > jog", "" },
		{ "# comment", "" },
		{ "", "index 'i': all source tokens are stopwords (wordform='LINE', file='FILE'). IGNORED." },
		{ "the > a", "index 'i': all source tokens are stopwords (wordform='LINE', file='FILE'). IGNORED." },
		{ "new york", "index 'i': no wordform separator found (wordform='LINE', file='FILE'). IGNORED." },
		{ "ny >", "index 'i': no destination token found (wordform='LINE', file='FILE'). IGNORED." },
		{ "ny > # x", "index 'i': misplaced comment (wordform='LINE', file='FILE'). IGNORED." },
		{ "the new york > the big apple",
			"index 'i': wordform contains stopwords (wordform='LINE'). Fix your wordforms file 'FILE'." },
		{ "new york > nyc", "index 'i': duplicate wordform found - overridden ( current='LINE', old='new york > big "
							"apple' ). Fix your wordforms file 'FILE'." },
		{ "~old town > center", "" },
		{ "c > d # e", "" },
		{ "at&t > att", "" },
		{ "bell > at&t", "invalid mapping (destination contains blended characters) (wordform='LINE'). Fix your "
						 "wordforms file 'FILE'." },
		{ "x > b&b c", "invalid mapping (destination contains blended characters) (wordform='LINE'). Fix your "
					   "wordforms file 'FILE'.\nblended characters are not allowed with multiple destination tokens "
					   "(wordform='LINE', file='FILE'). IGNORED." },
	};
	const std::string sFile = tTest.m_tFolder.Path ( "forms" ).cstr ();
	std::string sLines, sExpected;
	for ( const auto & tLine : dLines )
	{
		sLines += std::string ( tLine.m_sLine ) + "\n";
		// One line can cause several warnings, which stand here separated by line breaks.
		std::istringstream tWarnings ( tLine.m_sWarnings );
		for ( std::string sWarning; std::getline ( tWarnings, sWarning ); )
		{
			// Puts the real path and the rule in place of the two names, each once in a warning.
			// Both names have four letters, hence the 4 below.
			for ( const auto & [sName, sValue] : { std::pair ( "FILE", sFile ), { "LINE", tLine.m_sLine } } )
				if ( size_t i = sWarning.find ( sName ); i != std::string::npos )
					sWarning.replace ( i, 4, sValue );
			sExpected += "WARNING: " + sWarning + "\n";
		}
	}
	tTest.m_tFolder.Write ( "forms", sLines );
	tTest.m_tFolder.Write ( "later", "new jersey > nj\nnew york city > ny" );
	tTest.m_tFolder.Write ( "stop", "the" );
	tTest.m_tTokenizer.m_sBlendChars = "&";
	tTest.m_tSettings.m_sMorphology = "stem_en";
	tTest.m_tSettings.m_sStopwords = tTest.m_tFolder.Path ( "stop" );
	// The empty name must pass without a warning, while the absent file gets one.
	for ( const char * sName : { "forms", "", "later", "missing" } )
		tTest.m_tSettings.m_dWordforms.Add ( *sName ? tTest.m_tFolder.Path ( sName ) : CVexString () );
	testing::internal::CaptureStdout ();
	Dict_t pDict = tTest.Create ();
	const std::string sMissing =
		vexFormat ( "WARNING: index 'i': wordforms file '%s' not found\n", tTest.m_tFolder.Path ( "missing" ).cstr () )
			.cstr ();
	// The absent file is reported before any fault in a rule, although it is the last in the list.
	EXPECT_EQ ( sMissing + sExpected, testing::internal::GetCapturedStdout () );

	// of rules with the same first word, those of later files come first, then the longer ones
	const std::vector<std::string> dRules = { "walks > go", "~run > jog", "nyc > nyc", "at&t > att", "bell > at&t",
		"nj > nj", "ny > ny", "new york city > ny", "new jersey > nj", "new york > nyc", "~old town > center",
		"c  > d # e" };
	// "~running" is kept by its stem, "~run". The rules "nyc > nyc", "nj > nj" and "ny > ny" are
	// in no file: a single target word of a rule with several source words gets a rule to itself,
	// unless that rule begins with "~".
	EXPECT_EQ ( dRules, tTest.GetRules ( pDict ) );
	for ( const auto & [sWord, sNormal] : { std::pair ( "walks", "go" ), { "walking", "walk" }, { "runs", "jog" },
			  { "run", "jog" }, { "nyc", "nyc" }, { "bell", "at&t" } } )
		EXPECT_EQ ( GetPlainID ( *pDict, sNormal ), GetID ( *pDict, sWord ) ) << sWord;

	// an index that was built with them reads them back as they were
	CVexEmbeddedFiles tFiles;
	// Makes Create() take the rules from here instead of the files.
	tFiles.m_bEmbeddedWordforms = true;
	tFiles.m_dWordformFiles = pDict->GetWordformsFileInfos ();
	for ( const std::string & sRule : dRules )
		tFiles.m_dWordforms.Add ( sRule.c_str () );
	// Dictionaries share wordforms that were read alike. The old one must go first and the shared
	// ones after it, or the next Create() could get the rules from the files again.
	pDict = nullptr;
	vexShutdownWordforms ();
	testing::internal::CaptureStdout ();
	pDict = tTest.Create ( vexCreateDictionaryKeywords, &tFiles );
	testing::internal::GetCapturedStdout ();
	EXPECT_EQ ( dRules, tTest.GetRules ( pDict ) );

	// Now "walks" becomes neither "go" nor "walk".
	pDict->DisableWordforms ();
	EXPECT_EQ ( GetPlainID ( *pDict, "walks" ), GetID ( *pDict, "walks" ) ) << "known to the rules, so not stemmed";
}

TEST ( Wordforms, HeedEveryKindOfCharacterBesideBlendedOnes )
{
	DictTest_t tTest;
	// With one character to a token, "東京" becomes two source words and its rule is stored as "東
	// 京". The ignored apostrophe vanishes from "o'neil", while the blended "&" stays inside
	// "at&t".
	tTest.m_tTokenizer.m_iType = VEX_TOKENIZER_NGRAM;
	tTest.m_tTokenizer.m_iNgramLen = 1;
	tTest.m_tTokenizer.m_sCharsetTable = "a..z";
	tTest.m_tTokenizer.m_sNgramChars = "U+4E00..U+9FFF";
	tTest.m_tTokenizer.m_sIgnoreChars = "'";
	tTest.m_tTokenizer.m_sBlendChars = "&";
	tTest.m_tFolder.Write ( "forms", "o'neil > oneal\nat&t > att\n東京 > tokyo" );
	tTest.m_tSettings.m_dWordforms.Add ( tTest.m_tFolder.Path ( "forms" ) );
	const std::vector<std::string> dRules = { "oneil > oneal", "at&t > att", "tokyo > tokyo", "東 京 > tokyo" };
	EXPECT_EQ ( dRules, tTest.GetRules ( tTest.Create () ) );
}

// The tokenizer would change them, but an index header must give back what was read from the files.
TEST ( Wordforms, KeepWordsThatAreNoTokens )
{
	DictTest_t tTest;
	// Longer than the stem "use", which a second pass through the tokenizer would therefore drop.
	tTest.m_tTokenizer.m_iMinWordLen = 4;
	tTest.m_tTokenizer.m_sCharsetTable = "a..z, U+159";
	tTest.m_tTokenizer.m_sExceptions = tTest.m_tFolder.Path ( "exceptions" );
	tTest.m_tFolder.Write ( "exceptions", "AT & T => AT&T\nC++ => c-plus-plus\nNew York => new york\n" );
	tTest.m_tSettings.m_dWordforms.Add ( tTest.m_tFolder.Path ( "forms" ) );
	const struct
	{
		const char * m_sMorphology;
		const char * m_sRule;
		// "ř" has the two bytes C5 99, and the Czech stem ends between them, so the kept text is
		// no valid UTF-8. The exception "new york" is one token; \x1f stands for its blank, since
		// a plain blank parts the words of a rule.
		const char * m_sKept;
	} dCases[] = {
		{ "stem_en", "~used > knots", "~use > knots" },
		{ "stem_cz", "~přes > nade", "~p\xc5 > nade" },
		{ "", "bell > AT & T", "bell > AT&T" },
		{ "", "C++ > cplus", "c-plus-plus > cplus" },
		{ "", "bigapple > New York", "bigapple > new\x1fyork" },
	};
	for ( const auto & tCase : dCases )
	{
		tTest.m_tFolder.Write ( "forms", tCase.m_sRule );
		tTest.m_tSettings.m_sMorphology = tCase.m_sMorphology;
		Dict_t pDict = tTest.Create ();
		// First as read from the file, below as read from a header that holds the kept text: both
		// must give the same bytes.
		EXPECT_EQ ( std::vector<std::string>{ tCase.m_sKept }, tTest.GetRules ( pDict ) );

		CVexEmbeddedFiles tFiles;
		tFiles.m_bEmbeddedWordforms = true;
		tFiles.m_dWordformFiles = pDict->GetWordformsFileInfos ();
		tFiles.m_dWordforms.Add ( tCase.m_sKept );
		pDict = nullptr;
		vexShutdownWordforms ();
		pDict = tTest.Create ( vexCreateDictionaryKeywords, &tFiles );
		EXPECT_EQ ( std::vector<std::string>{ tCase.m_sKept }, tTest.GetRules ( pDict ) );
	}
}

TEST ( Wordforms, AreSharedByDictionariesThatReadThemAlike )
{
	DictTest_t tTest;
	tTest.m_tFolder.Write ( "forms", "~running > jog" );
	tTest.m_tSettings.m_dWordforms.Add ( tTest.m_tFolder.Path ( "forms" ) );
	tTest.m_tSettings.m_sMorphology = "stem_en";
	// Held to the end of the test, so that its wordforms stay in being for the later dictionaries
	// to share or not.
	const Dict_t pFirst = tTest.Create ();
	EXPECT_EQ ( pFirst->GetWordforms (), tTest.Create ()->GetWordforms () );
	Dict_t pClone ( pFirst->Clone () );
	EXPECT_EQ ( pFirst->GetSettingsFNV (), pClone->GetSettingsFNV () );
	// The clone has the rules and the morphology: "runs" becomes "run" and then "jog".
	EXPECT_EQ ( GetPlainID ( *pClone, "jog" ), GetID ( *pClone, "runs" ) );

	testing::internal::CaptureStdout ();
	// The stem on the left of a "~" rule depends on the morphology, so other morphology needs
	// wordforms of its own. Without any, the rule can't apply, and a warning says so.
	tTest.m_tSettings.m_sMorphology = "";
	EXPECT_NE ( pFirst->GetWordforms (), tTest.Create ()->GetWordforms () );
	EXPECT_EQ ( "WARNING: index 'i': wordforms contain post-morphology normal forms, but no morphology was specified\n",
		testing::internal::GetCapturedStdout () );

	testing::internal::CaptureStdout ();
	tTest.m_tSettings.m_sMorphology = "stem_en";
	// With the morphology back, only the tokenizer differs. That also prevents sharing, and here a
	// warning tells of it.
	tTest.m_tTokenizer.m_iMinWordLen = 2;
	EXPECT_NE ( pFirst->GetWordforms (), tTest.Create ()->GetWordforms () );
	EXPECT_NE ( std::string::npos, testing::internal::GetCapturedStdout ().find (
									   "is shared with index 'i', but tokenizer settings are different" ) );
}
