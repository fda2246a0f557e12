/*
 * Tests lemmatization from end to end: a small lexicon in text form is built into a dictionary
 * file, loaded through vexAotInit() and queried through the public calls. One() checks the call
 * that replaces a word in place, All() the one that lists every lemma. Other tests cover the
 * limits of a dictionary, loading it twice, and files that are cut off or damaged. Loaded
 * dictionaries outlive a call, so tests that load several files for one language must shut down in
 * between.
 */
#include "base/checksum.h"
#include "base/test_folder.h"
#include "text/morphology/lemmatize_word.h"
#include "text/morphology/lemmatizer.h"

#include "text/morphology/test_lexicon.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
class Lemmatizer : public testing::Test
{
protected:
	TestFolder_c m_tFolder;
	CVexString m_sError;

	// A dictionary left loaded would make the next test's vexAotInit() succeed without reading its
	// own file.
	~Lemmatizer () override { vexAotShutdown (); }

	CVexString PakPath ( int iLang ) const { return m_tFolder.Path ( std::string ( AOT_LANGUAGES[iLang] ) + ".pak" ); }
	void Load ( int iLang, const std::string & sLexicon )
	{
		BuildPak ( iLang, sLexicon, PakPath ( iLang ) );
		ASSERT_TRUE ( vexAotInit ( PakPath ( iLang ), m_sError, iLang ) ) << m_sError.scstr ();
	}

	/// The one lemma that replaces a word.
	static std::string One ( int iLang, const std::string & sWord )
	{
		// Holds the word on the way in and the lemma on the way out, so sWord may have at most 129
		// bytes.
		uint8_t dWord[CLemmatizer::WORD_BUFFER];
		memcpy ( dWord, sWord.c_str (), sWord.size () + 1 );
		if ( iLang == AOT_RU )
			vexAotLemmatizeRuUTF8 ( dWord );
		else if ( iLang == AOT_DE )
			vexAotLemmatizeDeUTF8 ( dWord );
		else
			vexAotLemmatize ( dWord, iLang );
		return reinterpret_cast<char *> ( dWord );
	}
	static std::string All ( int iLang, const std::string & sWord )
	{
		vex::Vector_T<CVexString> dLemmas;
		const uint8_t * pWord = reinterpret_cast<const uint8_t *> ( sWord.c_str () );
		if ( iLang == AOT_RU )
			vexAotLemmatizeRu ( dLemmas, pWord );
		else if ( iLang == AOT_DE )
			vexAotLemmatizeDe ( dLemmas, pWord );
		else
			vexAotLemmatize ( dLemmas, pWord, iLang );
		std::string sLemmas;
		for ( const CVexString & sLemma : dLemmas )
			sLemmas += std::string ( sLemmas.empty () ? "" : " " ) + sLemma.cstr ();
		return sLemmas;
	}
};

/// The dictionaries know no ё.
std::string WithoutYo ( std::string sWord )
{
	// Both letters take two bytes in UTF-8, hence the 2.
	for ( size_t i; ( i = sWord.find ( "ё" ) ) != sWord.npos; )
		sWord.replace ( i, 2, "е" );
	return sWord;
}
} // namespace

// The lexicon itself says what each form comes from.
TEST_F ( Lemmatizer, KnowsEveryFormOfTheLexicon )
{
	// frequent words that are never lemmatized
	const std::set<std::string> hKept = { "их", "до", "за", "год", "для" };
	for ( int iLang = 0; iLang < AOT_LENGTH; iLang++ )
	{
		const std::string sLexicon = ReadLexicon ( iLang );
		Load ( iLang, sLexicon );
		std::map<std::string, std::set<std::string>> hLemmas;
		std::istringstream tLexicon ( sLexicon );
		for ( std::string sLine; std::getline ( tLexicon, sLine ); )
		{
			std::istringstream tLine ( sLine );
			std::string sKind, sLemma;
			tLine >> sKind >> sLemma;
			if ( sKind[0] == '#' )
				continue;
			// A line is a kind, a lemma and its other forms; "noun cat cats" files both "cat" and
			// "cats" under "cat". sForm is cleared before each read because a read at the end of
			// the line leaves the string as it was, and the loop would never end.
			for ( std::string sForm = sLemma; !sForm.empty (); sForm.clear (), tLine >> sForm )
				hLemmas[WithoutYo ( sForm )].insert ( WithoutYo ( sLemma ) );
		}
		// With an almost empty lexicon the loop below would pass without testing much.
		EXPECT_LT ( 700u, hLemmas.size () );

		for ( const auto & [sForm, dLemmas] : hLemmas )
		{
			if ( hKept.count ( sForm ) )
			{
				EXPECT_EQ ( "", All ( iLang, sForm ) );
				EXPECT_EQ ( sForm, One ( iLang, sForm ) );
				continue;
			}
			std::string sAll;
			// The set is sorted, so this expects All() to list the lemmas in byte order, without
			// duplicates.
			for ( const std::string & sLemma : dLemmas )
				sAll += ( sAll.empty () ? "" : " " ) + sLemma;
			EXPECT_EQ ( sAll, All ( iLang, sForm ) ) << sForm;
			// Of several lemmas, the smallest is expected to replace the word.
			std::string sOne = *dLemmas.begin ();
			// the single lemma loses its ß this way, on both sides of a search
			for ( size_t i; ( i = sOne.find ( "ß" ) ) != sOne.npos; )
				sOne.replace ( i, 2, "ÿ" );
			EXPECT_EQ ( sOne, One ( iLang, sForm ) ) << sForm;
		}
	}
}

TEST_F ( Lemmatizer, LeavesOtherWords )
{
	for ( int iLang = 0; iLang < AOT_LENGTH; iLang++ )
		Load ( iLang, ReadLexicon ( iLang ) );
	// Doubled below to 258 bytes. Only All() gets that, since One() copies into a buffer of 130.
	const std::string sLong ( 129, 'a' );
	const struct
	{
		int iLang;
		std::string sWord;
	} dCases[] = { { AOT_RU, "не" }, { AOT_RU, "что" }, { AOT_RU, "я" }, { AOT_RU, "cats" }, { AOT_RU, "xкниги" },
		{ AOT_RU, "книгі" }, { AOT_RU, "книги2" }, { AOT_RU, "книги\xD0" }, { AOT_EN, "a" }, { AOT_EN, "книги" },
		{ AOT_EN, "cats2" }, { AOT_EN, "2cats" }, { AOT_EN, "cät" }, { AOT_DE, "ő" }, { AOT_DE, "2häuser" },
		{ AOT_DE, "häuser\xC3" }, { AOT_DE, "語" } };
	for ( const auto & tCase : dCases )
	{
		EXPECT_EQ ( tCase.sWord, One ( tCase.iLang, tCase.sWord ) );
		EXPECT_EQ ( "", All ( tCase.iLang, tCase.sWord ) );
	}
	// Capitals alone don't keep a word from being lemmatized.
	EXPECT_EQ ( "книга", One ( AOT_RU, "КНИГИ" ) );
	// longer than any buffer
	for ( int iLang = 0; iLang < AOT_LENGTH; iLang++ )
		EXPECT_EQ ( "", All ( iLang, sLong + sLong ) );
}

// What stands behind an unknown beginning is looked up first, then the ending decides.
TEST_F ( Lemmatizer, GuessesUnknownWords )
{
	// "!" marks words that take no prefix, and the last line lists the prefixes. "zites" has too
	// few letters to be searched behind a prefix, so its ending decides; "bites" and "sites" share
	// it, and both guesses give "zite".
	Load ( AOT_EN, "verb write writes wrote\nverb bite bites bit\nnoun site sites\nnoun kite kites\nnoun wife wives\n"
				   "!verb be was\n!noun mine mines\nprefix un re\n" );
	const struct
	{
		const char * sWord;
		const char * sLemmas;
	} dCases[] = {
		{ "rewrote", "rewrite" },		  // a listed prefix
		{ "zzwrites", "zzwrite" },		  // any other needs more than five letters behind it
		{ "zzwrote", "zzwrite zzwrote" }, // so this is a guess, and a word without a noun's ending may be a noun
		{ "remines", "remine" },		  // "mines" takes no prefix, but its ending is known
		{ "zites", "zite" },			  // as a verb and as a noun
		{ "zives", "zife" },			  //
		{ "xyz", "xyz" },				  // no ending that is known
		{ "zbit", "zbit zbite" },		  //
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sLemmas, All ( AOT_EN, tCase.sWord ) ) << tCase.sWord;
	// at most 42 letters of stem and ending
	EXPECT_EQ ( std::string ( 42, 'z' ), One ( AOT_EN, std::string ( 50, 'z' ) + "sites" ) );
}

TEST_F ( Lemmatizer, ChoosesOneLemma )
{
	// "saw" is a lemma itself and a form of "see"; "saw" sorts first. By order "axe" would also
	// beat "axis", but the "?" puts it behind, though it is still listed among all lemmas.
	Load ( AOT_EN, "noun saw saws\nverb see saw\n?noun axe axes\nnoun axis axes\n" );
	EXPECT_EQ ( "saw", One ( AOT_EN, "saw" ) ) << "the smaller one";
	EXPECT_EQ ( "axis", One ( AOT_EN, "axes" ) ) << "the marked one yields";
	EXPECT_EQ ( "axe axis", All ( AOT_EN, "axes" ) );
}

TEST_F ( Lemmatizer, AddsToASortedList )
{
	Load ( AOT_EN, "noun cat cats\n" );
	vex::Vector_T<CVexString> dLemmas{ "dog", "cat", "dog" };
	// A word that can't be lemmatized leaves the list alone, even its duplicates. The next call
	// adds "cat" and leaves "cat" and "dog".
	vexAotLemmatize ( dLemmas, reinterpret_cast<const uint8_t *> ( "2" ), AOT_EN );
	EXPECT_EQ ( 3, dLemmas.GetLength () ) << "nothing added, nothing sorted";
	vexAotLemmatize ( dLemmas, reinterpret_cast<const uint8_t *> ( "cats" ), AOT_EN );
	ASSERT_EQ ( 2, dLemmas.GetLength () );
	EXPECT_STREQ ( "cat", dLemmas[0].cstr () );
}

TEST_F ( Lemmatizer, LoadsADictionaryOnce )
{
	Load ( AOT_EN, "noun cat cats\n" );
	const std::string sPak = m_tFolder.ReadText ( "en.pak" );
	EXPECT_STREQ ( "en.pak", vexAotDictinfo ( AOT_EN ).m_sName.cstr () );
	EXPECT_EQ ( vexCRC32 ( sPak.data (), int ( sPak.size () ) ), vexAotDictinfo ( AOT_EN ).m_uCRC );
	// The path doesn't exist, so success shows that a loaded language is not opened again.
	EXPECT_TRUE ( vexAotInit ( "/nowhere/en.pak", m_sError, AOT_EN ) );
	vexAotShutdown ();
	EXPECT_FALSE ( vexAotInit ( "/nowhere/en.pak", m_sError, AOT_EN ) );
	EXPECT_STREQ ( "failed to open /nowhere/en.pak: No such file or directory", m_sError.cstr () );

	// a folder's name may hold the other slash
	m_tFolder.Write ( "b\\de.pak", sPak );
	// The English file loads as German because nothing in it is tied to a language.
	ASSERT_TRUE ( vexAotInit ( m_tFolder.Path ( "b\\de.pak" ), m_sError, AOT_DE ) );
	EXPECT_STREQ ( "de.pak", vexAotDictinfo ( AOT_DE ).m_sName.cstr () );
}

TEST_F ( Lemmatizer, MakesNoDictionaryThatCantBeLoaded )
{
	// Three digits in base 26 behind the first letter give 17576 different words, enough for the
	// largest lexicon here. For 677 the digits are 1, 0 and 1: "xbab".
	const auto fnWord = [] ( char c, int i )
	{ return std::string ( 1, c ) + char ( 'a' + i % 26 ) + char ( 'a' + i / 26 % 26 ) + char ( 'a' + i / 676 ); };
	const auto fnMake = [&] ( int iLines, int iForms, const std::string & sBehind = "" )
	{
		std::string sLexicon;
		for ( int i = 0; i < iLines; i++ )
		{
			// The lemma starts with x and the other forms with y, so they share no stem and every
			// line needs a model of its own.
			sLexicon += "noun " + fnWord ( 'x', i );
			for ( int j = 1; j < iForms; j++ )
				sLexicon += ' ' + fnWord ( 'y', i + j );
			sLexicon += sBehind + '\n';
		}
		Load ( AOT_EN, sLexicon );
		vexAotShutdown ();
	};
	fnMake ( 16383, 2 ); // and one for words that are not in it
	// The limits, just reached: 512 forms fill the nine bits of a form number, and 4 + 19 = 23
	// letters are the longest ending that LoadModels() accepts.
	fnMake ( 1, 512, std::string ( 19, 'z' ) );
	// One beyond each limit ends the process with code 1, which EXPECT_EXIT catches in a child
	// process.
	EXPECT_EXIT ( fnMake ( 16384, 2 ), testing::ExitedWithCode ( 1 ), "" );
	EXPECT_EXIT ( fnMake ( 1, 513 ), testing::ExitedWithCode ( 1 ), "" );
	EXPECT_EXIT ( fnMake ( 1, 2, std::string ( 20, 'z' ) ), testing::ExitedWithCode ( 1 ), "" );
}

TEST_F ( Lemmatizer, RefusesDamagedDictionaries )
{
	Load ( AOT_EN, "noun cat cats\nverb go goes went\nprefix un\n" );
	vexAotShutdown ();
	const std::string sPak = m_tFolder.ReadText ( "en.pak" );
	const auto fnLoads = [&] ( const std::string & sBytes )
	{
		unlink ( PakPath ( AOT_EN ).cstr () ); // writing over a file can wait for the disk
		m_tFolder.Write ( "en.pak", sBytes );
		m_sError = "";
		const bool bLoaded = vexAotInit ( PakPath ( AOT_EN ), m_sError, AOT_EN );
		EXPECT_TRUE ( bLoaded || m_sError.Begins ( "failed to load lemmatizer dictionary: " ) ) << m_sError.scstr ();
		return bLoaded;
	};

	const CVexString sReason =
		vexFormat ( "failed to load lemmatizer dictionary: %s is cut off, damaged or of another version",
			PakPath ( AOT_EN ).cstr () );
	// Wherever the file is cut, even down to nothing, loading must fail with the same message.
	for ( size_t uLength = 0; uLength < sPak.size (); uLength++ )
	{
		ASSERT_FALSE ( fnLoads ( sPak.substr ( 0, uLength ) ) ) << uLength;
		EXPECT_STREQ ( sReason.cstr (), m_sError.cstr () ) << uLength;
	}

	std::string sOther = sPak;
	// The version stands right behind the tag, and LoadPak() accepts only 1.
	sOther[strlen ( "vexlor-aot" )] = 2;
	EXPECT_FALSE ( fnLoads ( sOther ) ) << "another version";
	EXPECT_STREQ ( sReason.cstr (), m_sError.cstr () );

	// whatever is loaded must be safe to ask
	std::mt19937 tRandom ( 11 );
	// The seed is fixed, so every run damages the same bytes.
	int iLoaded = 0;
	for ( int i = 0; i < 10000; i++ )
	{
		sOther = sPak;
		for ( size_t iDamages = 1 + tRandom () % 3; iDamages; iDamages-- )
			sOther[tRandom () % sOther.size ()] = char ( tRandom () );
		if ( !fnLoads ( sOther ) )
			continue;
		iLoaded++;
		for ( const char * sWord : { "cats", "went", "uncats", "goes", "zzzgoes", "x" } )
		{
			One ( AOT_EN, sWord );
			All ( AOT_EN, sWord );
		}
		// Otherwise the next fnLoads() would succeed without reading its damaged file.
		vexAotShutdown ();
	}
	// Enough damaged files have to load, or the lookups above would hardly be tested.
	EXPECT_LT ( 500, iLoaded );
	EXPECT_TRUE ( fnLoads ( sPak ) ) << "a failure leaves no trace";
}
