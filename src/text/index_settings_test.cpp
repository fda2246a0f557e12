#include "base/config_parser.h"
#include "base/test_folder.h"
#include "text/common_settings.h"
#include "text/index_settings.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace
{
/// The keys of an index section as a configuration.
class Index_c
{
public:
	explicit Index_c ( const std::string & sKeys )
	{
		testing::internal::CaptureStdout ();
		EXPECT_TRUE ( m_tParser.Parse ( "x.conf", ( "index i {" + sKeys + "\n}" ).c_str () ) );
		testing::internal::GetCapturedStdout ();
	}
	const CVexConfigSection & operator* () const { return *( *m_tParser.m_tConfig ( "index" ) ) ( "i" ); }

private:
	CVexConfigParser m_tParser;
};

/// What is printed, then the error.
std::string Messages ( const std::string & sKeys, CVexIndexSettings & tSettings )
{
	Index_c tIndex ( sKeys );
	CVexString sError;
	testing::internal::CaptureStdout ();
	bool bOk = vexConfIndex ( *tIndex, tSettings, sError );
	EXPECT_EQ ( bOk, sError.IsEmpty () ) << sKeys;
	return testing::internal::GetCapturedStdout () + sError.scstr ();
}

std::string Join ( const vex::Vector_T<CVexString> & dTexts )
{
	std::string sOut;
	for ( const CVexString & sText : dTexts )
		sOut += ( sOut.empty () ? "" : " " ) + std::string ( sText.scstr () );
	return sOut;
}
} // namespace

TEST ( vexConfIndex, SaysWhatIsWrong )
{
	const std::string sCrc = "WARNING: dict=crc deprecated, use dict=keywords instead\n";
	const std::string sInline = "WARNING: docinfo=inline is deprecated, use ondisk_attrs=1 instead\n";
	const struct
	{
		const char * sKeys;
		std::string sMessages;
	} dCases[] = {
		{ "", "" },
		{ "prefix_fields = a\ninfix_fields = b",
			"WARNING: min_prefix_len=0, prefix_fields ignored\nWARNING: min_infix_len=0, infix_fields ignored\n" },
		{ "min_prefix_len = 2\nmin_infix_len = 3\ninfix_fields = a",
			"prefixes and infixes can not both be enabled on all fields" },
		{ "min_prefix_len = 2\nmin_infix_len = 3\ninfix_fields = b, A\nprefix_fields = c, a",
			"field 'a' marked both as prefix and infix" },
		{ "min_infix_len = 3\nmax_substring_len = 2", "max_substring_len=2 is less than min_infix_len=3" },
		{ "min_prefix_len = 3\nmax_substring_len = 2", "max_substring_len=2 is less than min_prefix_len=3" },
		{ "max_substring_len = 10", "max_substring_len can not be used with dict=keywords" },
		{ "max_substring_len = 10\ndict = crc", sCrc },
		{ "type = rt\nmin_prefix_len = 1\ndict = crc",
			sCrc + "RT indexes support prefixes and infixes with only dict=keywords" },
		{ "docinfo = inline", sInline },
		{ "docinfo = inline\nindex_field_lengths = 1",
			sInline + "index_field_lengths must be disabled for docinfo=inline" },
		{ "docinfo = x\nhit_format = y", "WARNING: unknown docinfo=x, defaulting to extern\n"
										 "WARNING: unknown hit_format=y, defaulting to inline\n" },
		{ "bigram_index = Some", "unknown bigram_index=some (must be all, first_freq, or both_freq)" },
		{ "bigram_index = FIRST_FREQ", "bigram_index=FIRST_FREQ, bigram_freq_words must not be empty" },
		{ "bigram_index = all\nbigram_freq_words = a", "bigram_index=all, bigram_freq_words must be empty" },
		{ "bigram_freq_words = a", "bigram_index=none, bigram_freq_words must be empty" },
	};
	for ( const auto & tCase : dCases )
	{
		CVexIndexSettings tSettings;
		EXPECT_EQ ( tCase.sMessages, Messages ( tCase.sKeys, tSettings ) ) << tCase.sKeys;
	}
}

TEST ( vexConfIndex, FillsTheSettings )
{
	CVexIndexSettings tDefaults;
	EXPECT_EQ ( "", Messages ( "", tDefaults ) );
	EXPECT_EQ ( VEX_DOCINFO_EXTERN, tDefaults.m_eDocinfo );
	EXPECT_EQ ( VEX_HIT_FORMAT_INLINE, tDefaults.m_eHitFormat );
	EXPECT_EQ ( 16384, tDefaults.m_iEmbeddedLimit );
	EXPECT_EQ ( 1, tDefaults.m_iOvershortStep );

	CVexIndexSettings tSettings;
	EXPECT_EQ ( "", Messages ( "min_prefix_len = 2\nprefix_fields = Title,body, title\nphrase_boundary_step = -5\n"
							   "overshort_step = 0\nstopword_step = 7\nembedded_limit = 2k\nhitless_words = all\n"
							   "html_strip = 1\nhtml_remove_elements = style\ndocinfo = none\nindex_sp = 1\n"
							   "morphology = stem_en, Lemmatize_en_all, lemmatize_de_all\nbigram_index = Both_Freq\n"
							   "bigram_freq_words = \tthe, a ",
						tSettings ) );
	EXPECT_EQ ( "body title", Join ( tSettings.m_dPrefixFields ) );
	EXPECT_EQ ( -1, tSettings.m_iPhraseBoundaryStep );
	EXPECT_EQ ( 0, tSettings.m_iOvershortStep );
	EXPECT_EQ ( 1, tSettings.m_iStopwordStep );
	EXPECT_EQ ( 2048, tSettings.m_iEmbeddedLimit );
	EXPECT_EQ ( VEX_HITLESS_ALL, tSettings.m_eHitless );
	EXPECT_TRUE ( tSettings.m_bHtmlStrip && tSettings.m_bIndexSp );
	EXPECT_STREQ ( "style", tSettings.m_sHtmlRemoveElements.scstr () );
	EXPECT_EQ ( VEX_DOCINFO_NONE, tSettings.m_eDocinfo );
	EXPECT_EQ ( 6u, tSettings.m_uLemmatizeAllMask );
	EXPECT_EQ ( VEX_BIGRAM_BOTHFREQ, tSettings.m_eBigramIndex );
	EXPECT_STREQ ( "the, a", tSettings.m_sBigramFreqWords.scstr () );
}

TEST ( vexConfTokenizer, FillsTheSettings )
{
	const struct
	{
		const char * sKeys;
		int iType, iMinWordLen;
		const char * sBoundary;
		const char * sWarning;
	} dCases[] = {
		{ "", VEX_TOKENIZER_UTF8, 1, "", "" },
		{ "ngram_chars = cjk\nngram_len = 1\nmin_word_len = -3", VEX_TOKENIZER_NGRAM, 1, "", "" },
		{ "ngram_chars = cjk\nphrase_boundary = .", VEX_TOKENIZER_UTF8, 1, "",
			"WARNING: ngram_chars specified, but ngram_len=0; IGNORED\n" },
		{ "min_word_len = 3\nphrase_boundary = .\nphrase_boundary_step = 9", VEX_TOKENIZER_UTF8, 3, ".", "" },
		{ "charset_table = a..z, b->c", VEX_TOKENIZER_UTF8, 1, "",
			"WARNING: charset_table: U+62 becomes U+62 by an overlapping range; regexp_filter can change it\n" },
	};
	for ( const auto & tCase : dCases )
	{
		CVexTokenizerSettings tSettings;
		Index_c tIndex ( tCase.sKeys );
		testing::internal::CaptureStdout ();
		vexConfTokenizer ( *tIndex, tSettings );
		EXPECT_EQ ( tCase.sWarning, testing::internal::GetCapturedStdout () ) << tCase.sKeys;
		EXPECT_EQ ( tCase.iType, tSettings.m_iType ) << tCase.sKeys;
		EXPECT_EQ ( tCase.iMinWordLen, tSettings.m_iMinWordLen ) << tCase.sKeys;
		EXPECT_STREQ ( tCase.sBoundary, tSettings.m_sPhraseBoundary.scstr () ) << tCase.sKeys;
	}
}

TEST ( vexConfDictionary, FindsTheWordformsFiles )
{
	TestFolder_c tFolder;
	const std::string sFolder = tFolder.Folder () + "/";
	for ( const char * sName : { "b1.txt", "b2.txt", "a.txt" } )
		tFolder.Write ( sName, "" );
	std::filesystem::create_directory ( sFolder + "b3.txt" );

	Index_c tIndex ( "wordforms = " + sFolder + "b?.txt\nwordforms = " + sFolder +
					 "a.txt\nwordforms =\nwordforms = " + sFolder + "missing\ndict = crc" );
	CVexDictSettings tSettings;
	testing::internal::CaptureStdout ();
	vexConfDictionary ( *tIndex, tSettings );
	EXPECT_EQ ( "WARNING: wordforms file '" + sFolder +
					"missing' not found\n"
					"WARNING: dict=crc deprecated, use dict=keywords instead\n",
		testing::internal::GetCapturedStdout () );
	EXPECT_EQ ( sFolder + "b1.txt " + sFolder + "b2.txt " + sFolder + "a.txt", Join ( tSettings.m_dWordforms ) );
	EXPECT_FALSE ( tSettings.m_bKeywordsDict );
}

TEST ( vexConfigureCommon, SetsEverythingAnewWhenThereIsACommonSection )
{
	auto fnConfigure = [] ( const char * sText )
	{
		CVexConfigParser tParser;
		EXPECT_TRUE ( tParser.Parse ( "x.conf", sText ) );
		vexConfigureCommon ( tParser.m_tConfig );
		return vexFormat ( "%s %d%d%d", g_sLemmatizerBase.scstr (), g_bJsonStrict, g_bJsonAutoconvNumbers,
			g_bJsonKeynamesToLowercase );
	};
	const CVexString sOldBase = g_sLemmatizerBase;
	EXPECT_STREQ ( "/usr/share/orvendel 000", fnConfigure ( "indexer { }" ).scstr () );
	EXPECT_STREQ ( "/x 111", fnConfigure ( "common { lemmatizer_base = /x\non_json_attr_error = fail_index\n"
										   "json_autoconv_numbers = 1\njson_autoconv_keynames = lowercase\n}" )
								 .scstr () );
	EXPECT_STREQ ( "/x 111", fnConfigure ( "indexer { }" ).scstr () );
	EXPECT_STREQ ( " 000", fnConfigure ( "common { }" ).scstr () );
	g_sLemmatizerBase = sOldBase;
}

TEST ( vexCheckDuplicatePaths, RefusesTwoIndexesInOnePlace )
{
	auto fnCheck = [] ( const char * sText )
	{
		CVexConfigParser tParser;
		EXPECT_TRUE ( tParser.Parse ( "x.conf", sText ) );
		vexCheckDuplicatePaths ( tParser.m_tConfig );
	};
	fnCheck ( "index a { path = /x\n}\nindex b { path = /x/\n}\nindex c { }\nindex d { }" );
	// the message goes to standard output, which a death test does not see
	EXPECT_EXIT ( ( dup2 ( 2, 1 ), fnCheck ( "index a { path = /x\n}\nindex b : a { }" ) ),
		testing::ExitedWithCode ( 1 ), "FATAL: duplicate paths: index 'b' has the same path as 'a'" );
}
