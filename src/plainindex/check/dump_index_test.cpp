/*
 * Builds a three-document index through the build fixture and compares the text of the debug dumps
 * with what is expected, character for character. One test loads the index and dumps dictionary,
 * document ids and hits. The other two go through DumpHeader, which prints the header as a plain
 * listing or as a configuration. The index has to be built before a dump, and changed settings
 * show up only after another build.
 */
#include "plainindex/build/build_fixture.h"

namespace
{
struct DumpTest_t : BuildTest_t
{
	std::string DumpHeader ( bool bConfig ) const
	{
		// Each call makes a new index object and hands over the path of the header, so a dump
		// after a second BuildSample shows the rebuilt index.
		CVexIndex_VLN tIndex ( "t", m_tFolder.Path ( "t" ).cstr () );
		return PrintedBy (
			[&] ( FILE * fp ) { tIndex.DebugDumpHeader ( fp, m_tFolder.Path ( "t.vex" ).cstr (), bConfig ); } );
	}
	bool BuildSample ()
	{
		// The columns are tab-separated, with the id first and then the schema in order. The ids
		// leave a gap (1, 2, 5), the first row has no wide list and the last has neither list nor
		// tag, so empty values are built too.
		return Build ( "title:field gid:uint3 cats:mva wide:mva64 tag:string price:float",
			"1\tred fox\t1\t5,3,5\t\talpha\t1.5\n2\tgreen dog dog\t2\t7\t9\tbeta\t2\n5\tred\t3\t\t\t\t0\n" );
	}
};
} // namespace

TEST ( PlainIndexDump, ListsWordsDocumentsAndHits )
{
	DumpTest_t tTest;
	ASSERT_TRUE ( tTest.BuildSample () ) << tTest.m_sError;
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	// A row takes 28 bytes: two words of id and five of attributes. Three rows make 84 bytes, and
	// the min-max part of 112 holds four more: the least and greatest row of the single block, and
	// the same pair for the whole index. Hence ids 1 and 5 appear twice.
	EXPECT_EQ ( "keyword,docs,hits,offset\ndog,1,2,6\nfox,1,1,1\ngreen,1,1,11\nred,2,2,16\n"
				"docinfo-bytes: docinfo=84, min-max=112, total=196\ndocinfo-stride: 28\ndocinfo-rows: 3\n"
				"1. id=1\n2. id=2\n3. id=5\n--- min-max=28 ---\nid=1\nid=5\nid=1\nid=5\n"
				"keyword=Dog, tok=dog, wordid=2167159165\ndoc=2, hit=0x00000002\ndoc=2, hit=0x00800003\n",
		BuildTest_t::PrintedBy (
			[&] ( FILE * fp )
			{
				tIndex.DebugDumpDict ( fp );
				tIndex.DebugDumpDocids ( fp );
				tIndex.DebugDumpHitlist ( fp, "Dog", false );
			} ) );
}

TEST ( PlainIndexDump, ListsTheHeader )
{
	DumpTest_t tTest;
	ASSERT_TRUE ( tTest.BuildSample () ) << tTest.m_sError;
	// The total of 23 bytes is the length of the titles: 7 + 13 + 3. The last line counts in
	// words: three rows of seven words put the min-max rows at word 21.
	EXPECT_EQ ( "version: 43\nidbits: 64\ndocinfo: extern\nfields: 1\n  field 0: title\nattrs: 5\n"
				"  attr 0: gid, uint, bits 3, bitoff 0\n  attr 1: cats, mva, bitoff 32\n"
				"  attr 2: wide, mva64, bitoff 64\n  attr 3: tag, string, bitoff 96\n"
				"  attr 4: price, float, bitoff 128\ntotal-documents: 3\ntotal-bytes: 23\ntotal-duplicates: 0\n"
				"min-prefix-len: 0\nmin-infix-len: 0\nmax-substring-len: 0\nexact-words: 0\nhtml-strip: 0\n"
				"html-index-attrs: \nhtml-remove-elements: \nindex-zones: \nindex-field-lengths: 0\n"
				"index-sp: 0\nphrase-boundary-step: 0\nstopword-step: 1\novershort-step: 1\nbigram-index: none\n"
				"bigram-freq-words: \nrlp-context: \nindex-token-filter: \ntokenizer-type: 2\n"
				"tokenizer-case-folding: \ntokenizer-min-word-len: 1\ntokenizer-ngram-chars: \n"
				"tokenizer-ngram-len: 0\ntokenizer-exceptions: \ntokenizer-phrase-boundary: \n"
				"tokenizer-ignore-chars: \ntokenizer-blend-chars: \ntokenizer-blend-mode: \n"
				"dictionary-embedded-exceptions: 1\ndict: keywords\ndictionary-morphology: \n"
				"dictionary-stopwords-file: \ndictionary-embedded-stopwords: 1\n"
				"dictionary-embedded-wordforms: 1\nmin-stemming-len: 1\nstopwords-unstemmed: 0\n"
				"killlist-size: 0\nmin-max-index: 21\n",
		tTest.DumpHeader ( false ) );
}

TEST ( PlainIndexDump, WritesTheHeaderAsAConfiguration )
{
	DumpTest_t tTest;
	ASSERT_TRUE ( tTest.BuildSample () ) << tTest.m_sError;
	// Shared by both expectations below, because the second build changes settings but neither
	// schema nor documents.
	const std::string sSource =
		"\nsource $dump\n{\n\tsql_query = SELECT id \\\n\t, title \\\n\t, gid \\\n\t, cats \\\n"
		"\t, wide \\\n\t, tag \\\n\t, price \\\n\tFROM documents\n\n\tsql_attr_uint = gid:3\n"
		"\tsql_attr_multi = uint cats from field\n\tsql_attr_multi = bigint wide from field\n"
		"\tsql_attr_string = tag\n\tsql_attr_float = price\n}\n\nindex $dump\n{\n\tsource = $dump\n"
		"\tpath = $dump\n";
	EXPECT_EQ ( sSource + "\tcharset_type = utf-8\n\tdict = keywords\n}\n", tTest.DumpHeader ( true ) );

	// and all that is not at its default
	CVexIndexSettings & tSettings = tTest.m_tSettings;
	tSettings.m_iMinInfixLen = 2;
	tSettings.m_bIndexExactWords = tSettings.m_bHtmlStrip = tSettings.m_bIndexSp = true;
	tSettings.m_sHtmlIndexAttrs = "img=alt";
	tSettings.m_sHtmlRemoveElements = "style";
	tSettings.m_sIndexZones = "h*";
	tSettings.m_iPhraseBoundaryStep = 5;
	// Zero has to be written out here, since the steps are 1 when left alone, as the header
	// listing above shows.
	tSettings.m_iStopwordStep = tSettings.m_iOvershortStep = 0;
	tSettings.m_eBigramIndex = VEX_BIGRAM_FIRSTFREQ;
	tSettings.m_sBigramFreqWords = "the a";
	tTest.m_tDictSettings.m_iMinStemmingLen = 4;
	tTest.m_tDictSettings.m_sMorphology = "stem_en";
	tTest.m_tDictSettings.m_bStopwordsUnstemmed = true;
	ASSERT_TRUE ( tTest.BuildSample () ) << tTest.m_sError;
	EXPECT_EQ ( sSource +
					"\tmin_infix_len = 2\n\tindex_exact_words = 1\n\thtml_strip = 1\n\thtml_index_attrs = img=alt\n"
					"\thtml_remove_elements = style\n\tindex_zones = h*\n\tindex_sp = 1\n"
					"\tphrase_boundary_step = 5\n\tstopword_step = 0\n\tovershort_step = 0\n"
					"\tbigram_index = first_freq\n\tbigram_freq_words = the a\n\tcharset_type = utf-8\n"
					"\tdict = keywords\n\tmorphology = stem_en\n\tmin_stemming_len = 4\n\tstopwords_unstemmed = 1\n"
					"}\n",
		tTest.DumpHeader ( true ) );
}
