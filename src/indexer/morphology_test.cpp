// The morphology setting from the configuration to the words and positions of an index.

#include "indexer/test_program.h"
#include "plainindex/build/build_fixture.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"
#include "text/morphology/lemmatize_word.h"

#include <gtest/gtest.h>

namespace
{
/// Builds an index of the documents, with the lemmatizers of the test's folder.
std::string Index ( const TestProgram_c & tProgram, const std::string & sDocs, const std::string & sSettings )
{
	tProgram.Write ( "s.tsv", sDocs );
	// The program runs as a process of its own and learns the folder of the lemmatizers from its
	// configuration.
	tProgram.Configure (
		"tsvpipe_field = text", sSettings, "common {\nlemmatizer_base = " + tProgram.Folder () + "\n}" );
	return tProgram.Index ();
}

/// The dictionary of the index, each word with its documents and positions; a "=" marks exact forms.
std::string Words ( const TestFolder_c & tFolder )
{
	CVexIndex_VLN tIndex ( "i", tFolder.Path ( "i" ).cstr () );
	if ( !tIndex.Prealloc ( false ) )
		return tIndex.GetLastError ().scstr ();

	std::string sResult;
	std::istringstream tDict ( BuildTest_t::PrintedBy ( [&] ( FILE * fp ) { tIndex.DebugDumpDict ( fp ); } ) );
	std::string sLine;
	// The first line is a header, not a word.
	std::getline ( tDict, sLine );
	while ( std::getline ( tDict, sLine ) )
	{
		const std::string sWord = sLine.substr ( 0, sLine.find ( ',' ) );
		sResult += sResult.empty () ? "" : " ";
		// Exact forms are listed without positions, since the loop goes on before their hits are
		// read.
		if ( sWord[0] == MAGIC_WORD_HEAD_NONSTEMMED )
		{
			sResult += "=" + sWord.substr ( 1 );
			continue;
		}
		sResult += sWord;
		const std::string sHits =
			BuildTest_t::PrintedBy ( [&] ( FILE * fp ) { tIndex.DebugDumpHitlist ( fp, sWord.c_str (), false ); } );
		unsigned long uDocid;
		unsigned int uHit;
		// The step of one after a match keeps the search from finding the same "doc=" again. Only
		// the low 23 bits of a hit are its position, so document 1 with position 2 gives "@1.2".
		for ( size_t i = 0; ( i = sHits.find ( "doc=", i ) ) != sHits.npos; i++ )
			if ( sscanf ( sHits.c_str () + i, "doc=%lu, hit=%x", &uDocid, &uHit ) == 2 )
				sResult += "@" + std::to_string ( uDocid ) + "." + std::to_string ( uHit & 0x7FFFFF );
	}
	return sResult;
}
} // namespace

TEST ( Morphology, WordsOfAnIndex )
{
	TestProgram_c tProgram;
	for ( const std::string sLang : AOT_LANGUAGES )
		ASSERT_EQ ( 0, tProgram.Shell ( VEX_BINARY_DIR "/make_pak " + sLang +
										" " VEX_SOURCE_DIR "/src/text/morphology/testdata/lexicon-" + sLang + ".txt " +
										sLang + ".pak" ) );
	// Words opens the index in this process, which does not read the configuration, so the folder
	// is set here as well.
	g_sLemmatizerBase = tProgram.Folder ().c_str ();

	const char * sRussian = "1\tстали мыла\n";
	const char * sEnglish = "1\tcats of dogs\n2\tof leaves\n";
	tProgram.Write ( "forms", "~running > jog\nt-shirt > tee" );
	// Words that are too short still count as positions: "of" is dropped by min_word_len, yet
	// "dogs" stays at 3. "leaves" has two lemmas, and both get position 2. With "-" blended,
	// "t-shirt" gives its parts at 2 and 3, and the whole, turned into "tee", at 2.
	const struct
	{
		const char * sSettings;
		const char * sDocs;
		const char * sWords;
	} dCases[] = {
		{ "morphology = lemmatize_ru_all", sRussian, "мыло@1.2 мыть@1.2 сталь@1.1 стать@1.1" },
		{ "morphology = Lemmatize_RU_all\nindex_exact_words = 1", sRussian,
			"=мыла =стали мыло@1.2 мыть@1.2 сталь@1.1 стать@1.1" },
		{ "morphology = lemmatize_ru", sRussian, "мыло@1.2 сталь@1.1" },
		{ "morphology = lemmatize_en_all\nmin_word_len = 3", sEnglish, "cat@1.1 dog@1.3 leaf@2.2 leave@2.2" },
		{ "morphology = lemmatize_ru_all, stem_en\nblend_chars = -\nwordforms = forms", "1\trunning t-shirt\n",
			"jog@1.1 shirt@1.3 t@1.2 tee@1.2" },
	};
	for ( const auto & tCase : dCases )
	{
		// Only the status is compared, because an index without attributes also prints a warning.
		EXPECT_EQ ( "[0] ", Index ( tProgram, tCase.sDocs, tCase.sSettings ).substr ( 0, 4 ) );
		EXPECT_EQ ( tCase.sWords, Words ( tProgram ) ) << tCase.sSettings;
	}
	vexAotShutdown ();
}

TEST ( Morphology, NamesThatClashOrDoNotExist )
{
	// No .pak files are made in this folder, so lemmatize_en has nothing to open.
	TestProgram_c tProgram;
	EXPECT_EQ ( "[1] FATAL: index 'i': stem_en and lemmatize_en clash\n",
		Index ( tProgram, "1\tcats\n", "morphology = stem_en, lemmatize_en" ) );
	EXPECT_EQ ( "[1] FATAL: index 'i': failed to open " + tProgram.Folder () + "/en.pak: No such file or directory\n",
		Index ( tProgram, "1\tcats\n", "morphology = lemmatize_en" ) );
	EXPECT_EQ ( "[0] WARNING: index 'i': unknown stemmer foo; skipped\n"
				"WARNING: Attribute count is 0: switching to none docinfo\n",
		Index ( tProgram, "1\tcats\n", "morphology = stem_en, foo" ) );
	// The unknown name is skipped alone: stem_en still turns "cats" into "cat".
	EXPECT_EQ ( "cat@1.1", Words ( tProgram ) );
}
