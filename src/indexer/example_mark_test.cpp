/*
 * Marks words in texts with the mark program and compares the HTML it prints. One table drives it
 * all: a case with keys builds index i anew, the cases after it use the same index, and each sends
 * its text to the standard input of the program. The texts are not in the index, which holds a
 * single short row and serves for its settings and fields. The order of the cases therefore
 * matters, while the files of words written at the start serve them all.
 */
#include "indexer/test_program.h"

#include <gtest/gtest.h>

TEST ( ExampleMark, MarksWhatAQueryFinds )
{
	if ( !std::filesystem::exists ( VEX_BINARY_DIR "/mark" ) )
		GTEST_SKIP () << "left out where another project takes in the engine";
	const TestProgram_c tProgram;
	// Needed by the case with lemmatize_en_all, for which lemmatizer_base below names this folder.
	ASSERT_EQ ( 0, tProgram.Shell ( VEX_BINARY_DIR "/make_pak en " VEX_SOURCE_DIR
												   "/src/text/morphology/testdata/lexicon-en.txt en.pak >log" ) );
	tProgram.Write ( "s.tsv", "1\tx\ty\n" );
	// One rule with three words on the left and one with two on the right. A match of either has
	// to mark all words of the text that stand for it, as in "<b>Big Bad Wolf</b>".
	tProgram.Write ( "forms", "big bad wolf > canine\nbike > bicycle pump\n" );
	tProgram.Write ( "exceptions", "C++ => cplusplus\n" );
	tProgram.Write ( "stopwords", "the of" );
	const struct
	{
		// Empty is not the same as null: it builds an index without further keys, as the first
		// case must, since there is none before it.
		const char * m_sKeys; ///< null for the index before
		const char * m_sQuery;
		// May have bytes that are not valid UTF-8, such as \xff or a character cut off at the end.
		// They are expected back unchanged.
		const char * m_sText;
		// Outside the marks, <, > and & of the text come out as entities, even where it had markup
		// of its own, so an &amp; of the text becomes &amp;amp;. What is marked has to belong to a
		// match: for "a NEAR/2 b" in "a c b c c c a" the first a is two words from b, while the
		// last is four away and stays plain. For a query that fails, this is the message instead.
		const char * m_sHtml;
	} dCases[] = {
		{ "", "x", "<x y=\"x\">\r\nx & xx \xff x\xc3",
			"&lt;<b>x</b> y=&quot;<b>x</b>&quot;&gt;\r\n<b>x</b> &amp; xx \xff <b>x</b>\xc3" },
		{ nullptr, "x", "", "" },
		{ nullptr, "", "x", "x" },
		{ nullptr, "\"a b\"", "a b c a a b", "<b>a</b> <b>b</b> c a <b>a</b> <b>b</b>" },
		{ nullptr, "a NEAR/2 b", "a c b c c c a", "<b>a</b> c <b>b</b> c c c a" },
		{ nullptr, "a -b -(c d)", "a b c d", "<b>a</b> b c d" },
		// other fields may have the rest
		{ nullptr, "a b (c | \"a d\") @title d", "a d", "<b>a</b> <b>d</b>" },
		{ nullptr, "\"a b c\"/2", "a", "<b>a</b>" },
		{ nullptr, "^a | b$", "a b a b", "<b>a</b> b a <b>b</b>" },
		{ nullptr, "a (", "a", "query: syntax error, unexpected $end near ''\n" },
		{ nullptr, "-a", "a", "query: query error: query is non-computable (single NOT operator)\n" },

		{ "morphology = stem_en\nindex_exact_words = 1\nmin_infix_len = 2\nwordforms = forms\nexceptions = exceptions\n"
		  "stopwords = stopwords\nblend_chars = &\nbigram_index = all\nngram_len = 1\nngram_chars = U+3000..U+2FA1F",
			"run", "He runs, running to the runner", "He <b>runs</b>, <b>running</b> to the runner" },
		{ nullptr, "=run", "run runs", "<b>run</b> runs" },
		{ nullptr, "he << (runs -zz*)", "He runs to the runner", "<b>He</b> <b>runs</b> to the runner" },
		{ nullptr, "*unn* | \xc3\xa9*", "He runs, running", "He runs, <b>running</b>" },
		{ nullptr, "canine", "The Big Bad Wolf is bad", "The <b>Big Bad Wolf</b> is bad" },
		{ nullptr, "\"a bike\"", "a bike, a bicycle pump, a bicycle",
			"<b>a</b> <b>bike</b>, <b>a</b> <b>bicycle</b> <b>pump</b>, a bicycle" },
		{ nullptr, "C++", "C++ and C", "<b>C++</b> and C" },
		{ nullptr, "\"house of the cards\"", "the house of the cards, house cards",
			"the <b>house</b> of the <b>cards</b>, house cards" },
		{ nullptr, "at&t", "AT&T at t", "<b>AT&amp;T</b> at t" },
		{ nullptr, "at", "AT&T at t", "<b>AT</b>&amp;T <b>at</b> t" },
		{ nullptr, "\"中国\"", "我在中国人中", "我在<b>中国</b>人中" },

		// where the index strips markup, only what it leaves has words
		{ "html_strip = 1\nindex_sp = 1\nindex_zones = h1", "ZONE:h1 \"fox dog\" | amp SENTENCE fox",
			"<h1 class=fox>Fox &amp; <i>dog</i></h1> 1<2 & fox > <!dog>",
			"&lt;h1 class=fox&gt;<b>Fox</b> &amp;amp; &lt;i&gt;<b>dog</b>&lt;/i&gt;&lt;/h1&gt; 1&lt;2 &amp; fox &gt; "
			"&lt;!dog&gt;" },
		{ nullptr, "fox", "fox & fox; &fox <fox", "<b>fox</b> &amp; <b>fox</b>; &amp;<b>fox</b> &lt;fox" },
		{ nullptr, "heron", "<b>H</b>e&#114;on", "&lt;b&gt;<b>H</b>&lt;/b&gt;<b>e&amp;#114;on</b>" },
		{ nullptr, "rises", "AT&T rises; others", "AT&amp;T <b>rises</b>; others" },
		{ nullptr, "(a SENTENCE b) | (c PARAGRAPH d)", "A<p>b a \n b c<br>d.<h1>c",
			"A&lt;p&gt;<b>b</b> <b>a</b> \n <b>b</b> <b>c</b>&lt;br&gt;<b>d</b>.&lt;h1&gt;c" },
		{ nullptr, "fox", "<!-- <i>fox</i> --> fox <!-- > fox",
			"&lt;!-- &lt;i&gt;fox&lt;/i&gt; --&gt; <b>fox</b> &lt;!-- &gt; fox" },
		{ "html_strip = 1\nhtml_remove_elements = style\nhtml_index_attrs = img=alt\nwordforms = forms\n"
		  "charset_table = non_cjk",
			"m\xc3\xbcnchen owl", "<style>owl</style> M&uuml;nchen <img alt='an owl' onclick='if(a>owl)'>",
			"&lt;style&gt;owl&lt;/style&gt; <b>M&amp;uuml;nchen</b> &lt;img alt='an <b>owl</b>' "
			"onclick='if(a&gt;owl)'&gt;" },
		{ nullptr, "canine", "big  \n bad <i>wolf</i>", "<b>big  \n bad</b> &lt;i&gt;<b>wolf</b>&lt;/i&gt;" },

		{ "dict = crc\nmin_infix_len = 2\nmorphology = stem_en", "*ox* | dogs", "A fox, a dog",
			"A <b>fox</b>, a <b>dog</b>" },
		// too short for a wildcard, which must not be taken for a word and changed like one
		{ "morphology = metaphone\nmin_infix_len = 3", "*un*", "a new run", "a new run" },
		{ "morphology = lemmatize_en_all", "cat | mice", "Cats and a mouse", "<b>Cats</b> and a <b>mouse</b>" },
	};
	for ( const auto & tCase : dCases )
	{
		if ( tCase.m_sKeys )
		{
			// Two fields, so that a query can name one of them, as "@title d" does. The text may
			// be either, so words of a query that are missing from it do not keep the others from
			// being marked.
			tProgram.Configure ( "tsvpipe_field = title\ntsvpipe_field = body", tCase.m_sKeys,
				"common {\nlemmatizer_base = " + tProgram.Folder () + "\n}" );
			ASSERT_EQ ( 0, tProgram.Run ( "--quiet --config x.conf i" ).m_iStatus ) << tCase.m_sKeys;
		}
		// Sent through a file, since the shell would act on quotes, markup and line ends in a
		// command line.
		tProgram.Write ( "text", tCase.m_sText );
		const int iStatus =
			tProgram.Shell ( std::string ( VEX_BINARY_DIR "/mark i '" ) + tCase.m_sQuery + "' . <text >out 2>err" );
		// A failed run is judged by its error output, so one column of the table serves both
		// results and refusals.
		EXPECT_EQ ( tCase.m_sHtml, tProgram.ReadText ( iStatus ? "err" : "out" ) ) << tCase.m_sQuery;
	}
	// Without an index there are no settings to read the query by, so the run has to fail and name
	// the file it could not open.
	EXPECT_NE ( 0, tProgram.Shell ( VEX_BINARY_DIR "/mark nothing x <text >out 2>err" ) );
	EXPECT_EQ ( "nothing: failed to open nothing.vex: No such file or directory\n", tProgram.ReadText ( "err" ) );
}
