// The morphology setting from the configuration to the words and positions of an index.

#include "base/common_settings.h"
#include "base/test_folder.h"
#include "plainindex/plain_index.h"
#include "text/dictionary/dictionary.h"
#include "text/morphology/pak_builder.h"

#include <gtest/gtest.h>

namespace
{
/// What the tool prints when it builds an index of documents.
std::string RunTool ( const TestFolder_c & tFolder, const std::string & sDocs, const std::string & sSettings )
{
	const std::string sFolder = tFolder.Folder ();
	tFolder.Write ( "docs", sDocs );
	tFolder.Write ( "conf", "common\n{\nlemmatizer_base = " + sFolder +
								"\n}\nsource s\n{\ntype = tsvpipe\ntsvpipe_command = cat " + sFolder +
								"/docs\ntsvpipe_field = text\n}\nindex i\n{\nsource = s\npath = " + sFolder + "/i\n" +
								sSettings + "\n}\n" );
	const int iStatus =
		system ( ( VEX_BINARY_DIR "/indexer -c " + sFolder + "/conf --all >" + sFolder + "/output" ).c_str () );
	return "exit " + std::to_string ( WEXITSTATUS ( iStatus ) ) + "\n" + tFolder.ReadText ( "output" );
}

/// The dictionary of the index, each word with its documents and positions; a "=" marks exact forms.
std::string Words ( const TestFolder_c & tFolder )
{
	CVexIndex_VLN tIndex ( "i", tFolder.Path ( "i" ).cstr () );
	if ( !tIndex.Prealloc ( false ) )
		return tIndex.GetLastError ().scstr ();
	FILE * fp = fopen ( tFolder.Path ( "dict" ).cstr (), "w" );
	tIndex.DebugDumpDict ( fp );
	fclose ( fp );

	std::string sResult;
	std::istringstream tDict ( tFolder.ReadText ( "dict" ) );
	std::string sLine;
	std::getline ( tDict, sLine );
	while ( std::getline ( tDict, sLine ) )
	{
		const std::string sWord = sLine.substr ( 0, sLine.find ( ',' ) );
		sResult += sResult.empty () ? "" : " ";
		if ( sWord[0] == MAGIC_WORD_HEAD_NONSTEMMED )
		{
			sResult += "=" + sWord.substr ( 1 );
			continue;
		}
		sResult += sWord;
		fp = fopen ( tFolder.Path ( "hits" ).cstr (), "w" );
		tIndex.DebugDumpHitlist ( fp, sWord.c_str (), false );
		fclose ( fp );
		const std::string sHits = tFolder.ReadText ( "hits" );
		unsigned long uDocid;
		unsigned int uHit;
		for ( size_t i = 0; ( i = sHits.find ( "doc=", i ) ) != sHits.npos; i++ )
			if ( sscanf ( sHits.c_str () + i, "doc=%lu, hit=%x", &uDocid, &uHit ) == 2 )
				sResult += "@" + std::to_string ( uDocid ) + "." + std::to_string ( uHit & 0x7FFFFF );
	}
	return sResult;
}
} // namespace

TEST ( Morphology, WordsOfAnIndex )
{
	TestFolder_c tFolder;
	for ( int iLang = 0; iLang < AOT_LENGTH; iLang++ )
		BuildPak ( iLang, ReadLexicon ( iLang ), tFolder.Path ( std::string ( AOT_LANGUAGES[iLang] ) + ".pak" ) );
	g_sLemmatizerBase = tFolder.Folder ().c_str ();

	const char * sRussian = "1\tстали мыла\n";
	const char * sEnglish = "1\tcats of dogs\n2\tof leaves\n";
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
	};
	for ( const auto & tCase : dCases )
	{
		EXPECT_EQ ( 0u, RunTool ( tFolder, tCase.sDocs, tCase.sSettings ).find ( "exit 0\n" ) );
		EXPECT_EQ ( tCase.sWords, Words ( tFolder ) ) << tCase.sSettings;
	}
	vexAotShutdown ();
}

TEST ( Morphology, NamesThatClashOrDoNotExist )
{
	TestFolder_c tFolder;
	std::string sOutput = RunTool ( tFolder, "1\tcats\n", "morphology = stem_en, lemmatize_en" );
	EXPECT_EQ ( 0u, sOutput.find ( "exit 1\n" ) );
	EXPECT_NE ( sOutput.npos, sOutput.find ( "\nFATAL: index 'i': stem_en and lemmatize_en clash\n" ) ) << sOutput;

	sOutput = RunTool ( tFolder, "1\tcats\n", "morphology = lemmatize_en" );
	EXPECT_EQ ( 0u, sOutput.find ( "exit 1\n" ) );
	EXPECT_NE ( sOutput.npos, sOutput.find ( "FATAL: index 'i': failed to open " + tFolder.Folder () + "/en.pak: " ) )
		<< sOutput;

	sOutput = RunTool ( tFolder, "1\tcats\n", "morphology = stem_en, foo" );
	EXPECT_EQ ( 0u, sOutput.find ( "exit 0\n" ) );
	EXPECT_NE ( sOutput.npos, sOutput.find ( "\nWARNING: index 'i': unknown stemmer foo; skipped\n" ) ) << sOutput;
	EXPECT_EQ ( "cat@1.1", Words ( tFolder ) );
}
