// The script that makes full dictionaries from the word data of Debian packages.

#include "base/test_folder.h"
#include "text/morphology/lemmatize_word.h"

#include <gtest/gtest.h>
#include <sstream>

namespace
{
// The destructor unloads the dictionaries because vexAotInit returns at once for a language that
// already has one: the next test would otherwise get the words of an earlier one.
class MakeLemmatizer : public testing::Test
{
protected:
	TestFolder_c m_tFolder;

	~MakeLemmatizer () override { vexAotShutdown (); }

	// The variables stand before the command, so the shell sets them for this call alone. Errors
	// of the script land in the file "error", which the tests read back; sArgs may bring a
	// redirection of its own, as ">help" does.
	int Run ( const std::string & sArgs, const std::string & sVariables = "" ) const
	{
		return m_tFolder.Shell ( sVariables +
								 " MAKE_PAK=" VEX_BINARY_DIR "/make_pak " VEX_SOURCE_DIR "/scripts/make-lemmatizer " +
								 sArgs + " 2>error" );
	}
	/// Each of the words with the one lemma that replaces it, where that is another one than wanted.
	std::string FindWrong ( int iLang, const char * sWordsWithLemmas )
	{
		CVexString sError;
		const CVexString sPak = m_tFolder.Path ( std::string ( AOT_LANGUAGES[iLang] ) + ".pak" );
		// A dictionary that fails to load gives its error as the result, so the comparison with ""
		// fails and shows the reason.
		if ( !vexAotInit ( sPak, sError, iLang ) )
			return sError.scstr ();
		std::string sWrong;
		std::istringstream tWords ( sWordsWithLemmas );
		for ( std::string sWord, sLemma; tWords >> sWord >> sLemma; )
		{
			// The lemma overwrites the word, hence the copy. With the terminator a listed word may
			// take up to 130 bytes.
			uint8_t dWord[130];
			memcpy ( dWord, sWord.c_str (), sWord.size () + 1 );
			if ( iLang == AOT_RU )
				vexAotLemmatizeRuUTF8 ( dWord );
			else
				vexAotLemmatize ( dWord, iLang );
			// If "mice" stayed as it is, the result would get the line "mice mice".
			if ( sLemma != reinterpret_cast<char *> ( dWord ) )
				sWrong += sWord + " " + reinterpret_cast<char *> ( dWord ) + "\n";
		}
		return sWrong;
	}
};
} // namespace

TEST_F ( MakeLemmatizer, KnowsFrequentWords )
{
	// Without dictionaries nothing below could load, so a failure ends the test here and shows
	// what the script printed.
	ASSERT_EQ ( 0, Run ( "." ) ) << m_tFolder.ReadText ( "error" );
	EXPECT_EQ ( "", FindWrong ( AOT_EN, R"(
		cats cat  churches church  cities city  mice mouse  children child  feet foot  men man  policemen policeman
		wolves wolf  went go  gone go  saw see  does do  did do  was be  were be  had have  taken take  bought buy
		running run  stopped stop  tried try  making make  agreed agree  dying die  better good  bigger big
		happiest happy  books book  houses house  the the  this this  his his  us us  very very  said say
		thought think  written write  women woman  years year  companies company  quickly quickly  geese goose )" ) );
	EXPECT_EQ ( "", FindWrong ( AOT_RU, R"(
		книги книга  домов дом  людей человек  детей ребенок  лет год  времени время  меня я  ему он  нам мы
		шел идти  пришли прийти  был быть  будет быть  хочет хотеть  может мочь  могли мочь  ехал ехать
		этого этот  всех весь  двух два  больших большой  новая новый  красивые красивый  сказал сказать
		говорит говорить  думали думать  работает работать  писала писать  городе город  улицам улица
		окна окно  матери мать  друзья друг  словами слово  воды вода  рукой рука  жизни жизнь  страны страна
		моей мой  нашего наш  хорошо хорошо )" ) );
}

TEST_F ( MakeLemmatizer, ExplainsItselfAndMakesNothing )
{
	EXPECT_EQ ( 0, Run ( "--help >help" ) );
	EXPECT_NE ( std::string::npos, m_tFolder.ReadText ( "help" ).find ( "usage: make-lemmatizer FOLDER" ) );
	// The script takes a folder as its argument; this path would exist if it had made one from the
	// option.
	EXPECT_FALSE ( std::filesystem::exists ( m_tFolder.Path ( "--help" ).cstr () ) );
}

TEST_F ( MakeLemmatizer, NamesAMissingPackage )
{
	// The data folder is the test's own, which has no wordnet in it. The whole error text is
	// compared, so one more line in it fails the test.
	EXPECT_NE ( 0, Run ( ". en", "LEMMATIZER_DATA=." ) );
	EXPECT_EQ (
		"./wordnet/cntlist.rev is missing: install the package wordnet-base\n", m_tFolder.ReadText ( "error" ) );
	EXPECT_FALSE ( std::filesystem::exists ( m_tFolder.Path ( "en.pak" ).cstr () ) );
}
