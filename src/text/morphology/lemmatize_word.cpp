/*
 * Loads one dictionary for each language and brings words to their lemmas with it. vexAotInit has
 * to succeed for a language before its words are lemmatized, as the dictionary pointer is used
 * unchecked. Each word is first turned into one byte for each letter. From there one path,
 * ChooseLemma, puts a single lemma in place of the word, and the other, the vexAotLemmatize that
 * fills a vector, gathers them all. The functions for UTF-8 convert the result back with
 * WriteUtf8.
 */
#include "text/morphology/lemmatize_word.h"

#include "base/file.h"
#include "base/format.h"
#include "base/locks.h"
#include "base/reader.h"
#include "base/saved_file.h"
#include "base/string_builder.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "text/morphology/lemmatizer.h"

#include <algorithm>
#include <cstring>
#include <memory>

// In the order of AOT_RU, AOT_EN and AOT_DE, which index all the tables here.
const char * const AOT_LANGUAGES[AOT_LENGTH] = { "ru", "en", "de" };

static CVexMutex g_tLoadLock; ///< dictionaries are made on any thread
static std::unique_ptr<CLemmatizer> g_dLemmatizers[AOT_LENGTH];
static CVexAotDictinfo g_dDictinfos[AOT_LENGTH];
static int g_iCacheSize = 262144;

// A setting with "lemmatize_ru_all" and "lemmatize_de_all" gives 1 + 4 = 5; "lemmatize_ru" sets no
// bit.
uint32_t vexParseMorphAot ( const char * sMorphology )
{
	vex::Vector_T<CVexString> dMorphs;
	vexSplit ( dMorphs, sMorphology );
	uint32_t uMask = 0;
	for ( int i = 0; i < AOT_LENGTH; i++ )
		if ( dMorphs.Contains ( vexFormat ( "lemmatize_%s_all", AOT_LANGUAGES[i] ) ) )
			uMask |= 1u << i;
	return uMask;
}

void vexAotSetCacheSize ( int iCacheSize )
{
	// Read only while a dictionary loads; a negative size counts as 0.
	g_iCacheSize = std::max ( iCacheSize, 0 );
}

const CVexAotDictinfo & vexAotDictinfo ( int iLang )
{
	return g_dDictinfos[iLang];
}

// Ends the life of what vexAotGetLemmatizer returned. It takes no lock, so no thread may still be
// loading or lemmatizing. The names and checksums stay, and vexAotInit can load again.
void vexAotShutdown ()
{
	for ( auto & pLemmatizer : g_dLemmatizers )
		pLemmatizer.reset ();
}

const CLemmatizer & vexAotGetLemmatizer ( int iLang )
{
	return *g_dLemmatizers[iLang];
}

// The lock is held for the whole load, so a second thread waits and then finds the dictionary
// there. For a loaded language the file name is not looked at.
bool vexAotInit ( const CVexString & sDictFile, CVexString & sError, int iLang )
{
	const CVexScopedLock<CVexMutex> tLock ( g_tLoadLock );
	if ( g_dLemmatizers[iLang] )
		return true;
	CVexAutoreader tReader;
	if ( !tReader.Open ( sDictFile, sError ) )
		return false;
	auto pLemmatizer = std::make_unique<CLemmatizer> ( iLang );
	if ( !pLemmatizer->LoadPak ( tReader, g_iCacheSize ) )
	{
		// what the reader missed at the end of the file tells nobody that the rest is not there
		CVexString sReason = tReader.GetErrorMessage ();
		if ( sReason.IsEmpty () || !tReader.GetBytesLeft () )
			sReason = vexFormat ( "%s is cut off, damaged or of another version", sDictFile.scstr () );
		return vexFail ( sError, "failed to load lemmatizer dictionary: %s", sReason.scstr () );
	}

	CVexAotDictinfo & tInfo = g_dDictinfos[iLang];
	if ( !vexCalcFileCRC32 ( sDictFile.cstr (), tInfo.m_uCRC ) )
		return vexFail ( sError, "failed to crc32 lemmatizer dictionary %s", sDictFile.cstr () );
	tInfo.m_sName = GetBaseName ( sDictFile );
	// Set last, so that after a failure the language still counts as not loaded and can be tried
	// again.
	g_dLemmatizers[iLang] = std::move ( pLemmatizer );
	return true;
}

static bool IsAsciiLetter ( uint8_t uLetter )
{
	// Folds capitals to small letters. The neighbours stay outside: '@' becomes 0x60, '[' becomes
	// 0x7B.
	uLetter |= 0x20;
	return uLetter >= 'a' && uLetter <= 'z';
}

static bool IsRussianAlpha1251 ( uint8_t uLetter )
{
	// In Windows-1251 the letters from 0xC0 up are the alphabet without Ё and ё, which are 0xA8
	// and 0xB8.
	return uLetter >= 0xC0 || uLetter == 0xA8 || uLetter == 0xB8;
}

/// Also the letters of borrowed words.
static bool IsGermanAlpha1252 ( uint8_t uLetter )
{
	static constexpr char ACCENTED[] = "\xE2\xE4\xE7\xE8\xE9\xEA\xF1\xF4\xF6\xFB\xFC";
	// 0xDF, the ß, needs its own test: with bit 0x20 set it would turn into 0xFF.
	return IsAsciiLetter ( uLetter ) || uLetter == 0xB5 || uLetter == 0xDF ||
		   ( uLetter >= 0xC0 && strchr ( ACCENTED, char ( uLetter | 0x20 ) ) );
}

/// Frequent short words that other words inflect to; in Windows-1251.
static bool IsRuFreq ( const uint8_t * pLetters, int iLength )
{
	// The words stand one after another without separators, so the search moves by whole words.
	static constexpr char FREQ2[] = "\xE4\xEE\xE7\xE0\xE8\xE7\xE8\xF5\xED\xE0\xED\xE5\xEE\xE1\xEE\xF2\xEF\xEE\xF1\xEE"
									"\xF3\xEB\xF8\xF2";
	static constexpr char FREQ3[] = "\xE8\xEB\xE8\xE4\xEB\xFF\xEF\xF0\xE8\xE3\xEE\xE4\xE1\xE5\xE7\xF7\xF2\xEE";
	if ( iLength != 2 && iLength != 3 )
		return false;
	// The last letter is taken by the length, so for two letters the third byte just repeats the
	// second and is not compared.
	const char dLower[3] = {
		char ( pLetters[0] | 0x20 ), char ( pLetters[1] | 0x20 ), char ( pLetters[iLength - 1] | 0x20 ) };
	const char * pList = iLength == 2 ? FREQ2 : FREQ3;
	const char * pEnd = pList + ( iLength == 2 ? sizeof ( FREQ2 ) : sizeof ( FREQ3 ) ) - 1;
	for ( ; pList < pEnd; pList += iLength )
		if ( !memcmp ( pList, dLower, iLength ) )
			return true;
	return false;
}

/// The longest word that fits the buffers: plugins and exceptions give tokens of any length.
static constexpr int MAX_WORD = CLemmatizer::WORD_BUFFER - 1;

/// The word in one byte for each letter; 0 when a letter has none, and for a word that is too long.
static int Utf8ToWin1251 ( const uint8_t * pWord, uint8_t * pOut )
{
	uint8_t * pStart = pOut;
	// Each letter accepted has two bytes. A terminator in place of the second one fails the test
	// below, so the step cannot jump over the end.
	for ( ; *pWord; pWord += 2 )
	{
		if ( pOut - pStart == MAX_WORD )
			return 0;
		if ( ( pWord[0] != 0xD0 && pWord[0] != 0xD1 ) || ( pWord[1] & 0xC0 ) != 0x80 )
			return 0;
		// "я" is D1 8F: 0x11 << 6 | 0x0F is 0x44F, and 0x44F - 0x410 + 0xC0 gives 0xFF.
		int iCode = ( pWord[0] & 0x1F ) << 6 | ( pWord[1] & 0x3F );
		if ( iCode >= 0x410 && iCode <= 0x44F )
			*pOut++ = uint8_t ( iCode - 0x410 + 0xC0 );
		else if ( iCode == 0x401 || iCode == 0x451 )
			*pOut++ = iCode == 0x401 ? 0xA8 : 0xB8;
		else
			return 0;
	}
	*pOut = '\0';
	return int ( pOut - pStart );
}

// Accepts code points up to 0xFF, whose first byte is at most 0xC3. For "ä", C3 A4, the shift
// leaves 0xC0 in the low byte, and 0x24 from the second makes 0xE4. Returns 0 for other letters
// and for words that are too long.
static int Utf8ToLatin1 ( const uint8_t * pWord, uint8_t * pOut )
{
	uint8_t * pStart = pOut;
	while ( *pWord )
	{
		if ( pOut - pStart == MAX_WORD )
			return 0;
		if ( *pWord < 0x80 )
			*pOut++ = *pWord++;
		else if ( ( *pWord & 0xFC ) == 0xC0 && ( pWord[1] & 0xC0 ) == 0x80 )
		{
			*pOut++ = uint8_t ( *pWord << 6 | ( pWord[1] & 0x3F ) );
			pWord += 2;
		}
		else
			return 0;
	}
	*pOut = '\0';
	return int ( pOut - pStart );
}

// The output needs CLemmatizer::WORD_BUFFER bytes and means nothing when 0 is returned. Words of
// one letter are refused in each language, frequent short ones in Russian.
int vexAotGetLetters ( const uint8_t * pWord, uint8_t * pLetters, int iLang )
{
	int iLength;
	if ( iLang == AOT_RU )
	{
		iLength = Utf8ToWin1251 ( pWord, pLetters );
		return iLength > 1 && !IsRuFreq ( pLetters, iLength ) ? iLength : 0;
	}
	if ( iLang == AOT_DE )
	{
		iLength = Utf8ToLatin1 ( pWord, pLetters );
		return iLength > 1 && IsGermanAlpha1252 ( *pLetters ) ? iLength : 0;
	}
	iLength = vexStrlen ( pWord );
	if ( iLength < 2 || iLength > MAX_WORD || !IsAsciiLetter ( *pWord ) )
		return 0;
	memcpy ( pLetters, pWord, iLength + 1 );
	return iLength;
}

/// Puts one lemma in place of the letters. Forms that their dictionary marks yield to others, then the smaller lemma
/// wins.
static void ChooseLemma ( uint8_t * pLetters, int iLang )
{
	const CLemmatizer & tLemmatizer = *g_dLemmatizers[iLang];
	uint8_t dWord[CLemmatizer::WORD_BUFFER];
	uint8_t dLemma[CLemmatizer::WORD_BUFFER];
	uint32_t dInfos[CLemmatizer::MAX_INFOS];
	const int iLength = vexStrlen ( pLetters );
	// The functions for one-byte letters pass words on without a look at the upper limit; longer
	// ones stay.
	if ( iLength > MAX_WORD )
		return;
	// A copy, because pLetters receives the best lemma so far while further ones are still built
	// from the word.
	memcpy ( dWord, pLetters, iLength + 1 );
	bool bFound = tLemmatizer.LemmatizeWord ( dWord, dInfos );

	bool bMarked = false;
	for ( const uint32_t * p = dInfos; *p != AOT_END; p++ )
	{
		const CMorphForm & tForm = tLemmatizer.GetForm ( *p );
		CreateLemma<EMIT_1BYTE> ( dLemma, dWord, iLength, bFound, tLemmatizer.GetLemmaForm ( *p ), tForm );
		bool bMarkedForm = tForm.m_uPOS != 0;
		// The first lemma is always taken. After a marked "a", an unmarked "c" wins; a marked "b"
		// then changes nothing, but an unmarked "b" wins over "c". Without any lemma the word
		// stays.
		bool bBetter = p == dInfos || ( bMarked && !bMarkedForm ) ||
					   ( bMarked == bMarkedForm &&
						   strcmp ( reinterpret_cast<char *> ( dLemma ), reinterpret_cast<char *> ( pLetters ) ) < 0 );
		if ( !bBetter )
			continue;
		bMarked = bMarkedForm;
		strcpy ( reinterpret_cast<char *> ( pLetters ), reinterpret_cast<char *> ( dLemma ) );
	}
}

void vexAotLemmatizeRu1251 ( uint8_t * pWord )
{
	const int iLength = vexStrlen ( pWord );
	if ( iLength > 1 && IsRussianAlpha1251 ( *pWord ) && !IsRuFreq ( pWord, iLength ) )
		ChooseLemma ( pWord, AOT_RU );
}

void vexAotLemmatizeDe1252 ( uint8_t * pWord )
{
	if ( IsGermanAlpha1252 ( *pWord ) && pWord[1] )
		ChooseLemma ( pWord, AOT_DE );
}

void vexAotLemmatize ( uint8_t * pWord, int iLang )
{
	if ( IsAsciiLetter ( *pWord ) && pWord[1] )
		ChooseLemma ( pWord, iLang );
}

/// Letters of one byte as a word in UTF-8. A letter without a code point is dropped.
template <typename TO_CODE> static void WriteUtf8 ( uint8_t * pWord, const uint8_t * pLetters, TO_CODE && fnToCode )
{
	const uint8_t * pEnd = pWord + MAX_WORD;
	for ( ; *pLetters; pLetters++ )
	{
		const int iCode = fnToCode ( *pLetters );
		// Letters can double in size in UTF-8. A lemma that outgrows the limit is cut between
		// letters, with room kept for the terminator.
		if ( pEnd - pWord < ( iCode < 0x80 ? 1 : 2 ) )
			break;
		if ( iCode )
			pWord += vexUTF8Encode ( pWord, iCode );
	}
	*pWord = '\0';
}

// A word that converts is written back even when it got no lemma, so its capitals become small
// either way.
void vexAotLemmatizeRuUTF8 ( uint8_t * pWord )
{
	uint8_t dLetters[CLemmatizer::WORD_BUFFER];
	if ( !Utf8ToWin1251 ( pWord, dLetters ) )
		return;
	vexAotLemmatizeRu1251 ( dLetters );
	// Bit 0x20 folds the case: 0xC4 becomes 0xE4, and 0xE4 - 0xE0 + 0x430 is 0x434, "д". Both
	// forms of Ё become 0x451.
	WriteUtf8 ( pWord, dLetters,
		[] ( uint8_t u ) { return u >= 0xC0				   ? ( u | 0x20 ) - 0xE0 + 0x430
								  : u == 0xA8 || u == 0xB8 ? 0x451
														   : 0; } );
}

void vexAotLemmatizeDeUTF8 ( uint8_t * pWord )
{
	uint8_t dLetters[CLemmatizer::WORD_BUFFER];
	// The first letter is tested here too, or a word that cannot be lemmatized would still be
	// rewritten.
	if ( !Utf8ToLatin1 ( pWord, dLetters ) || !IsGermanAlpha1252 ( *dLetters ) )
		return;
	vexAotLemmatizeDe1252 ( dLetters );
	// Latin-1 bytes are their own code points, so only ASCII letters need the bit that makes them
	// small.
	WriteUtf8 ( pWord, dLetters, [] ( uint8_t u ) { return u < 0x80 ? u | 0x20 : u; } );
}

// Adds to what the vector holds. A word that vexAotGetLetters refuses leaves it untouched.
void vexAotLemmatize ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord, int iLang )
{
	uint8_t dLetters[CLemmatizer::WORD_BUFFER];
	uint8_t dLemma[CLemmatizer::WORD_BUFFER];
	uint32_t dInfos[CLemmatizer::MAX_INFOS];
	int iLength = vexAotGetLetters ( pWord, dLetters, iLang );
	if ( !iLength )
		return;
	bool bFound = g_dLemmatizers[iLang]->LemmatizeWord ( dLetters, dInfos );
	for ( const uint32_t * p = dInfos; *p != AOT_END; p++ )
	{
		g_dLemmatizers[iLang]->GetLemma ( dLemma, dLetters, iLength, bFound, *p );
		dLemmas.Add ( reinterpret_cast<char *> ( dLemma ) );
	}
	// Different forms can share a lemma. Without new lemmas the vector keeps its order and its
	// duplicates.
	if ( *dInfos != AOT_END )
		dLemmas.Uniq ();
}

void vexAotLemmatizeRu ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord )
{
	vexAotLemmatize ( dLemmas, pWord, AOT_RU );
}

void vexAotLemmatizeDe ( vex::Vector_T<CVexString> & dLemmas, const uint8_t * pWord )
{
	vexAotLemmatize ( dLemmas, pWord, AOT_DE );
}
