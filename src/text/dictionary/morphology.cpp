// From the names of the morphology setting to rewritten words.

#include "base/utf8_text.h"
#include "base/utilities.h"
#include "text/common_settings.h"
#include "text/dictionary/template_dictionary.h"
#include "text/morphology/double_metaphone.h"
#include "text/morphology/lemmatize_word.h"
#include "text/morphology/soundex.h"
#include "text/morphology/stem_ar.h"
#include "text/morphology/stem_cz.h"
#include "text/morphology/stem_en.h"
#include "text/morphology/stem_ru.h"

// Turns a morphology setting into the list of processors m_dMorph and runs that list over single
// words in place. SetMorphology() empties the list and hands the lowercase names one by one to
// InitMorph(), which adds ids through AddMorph() or leaves lemmatizers to InitLemmatizer(), which
// loads their dictionaries. An unknown name is a warning and the others still count, while a clash
// or a failed load stops at once and leaves the ids added so far. Later ApplyStemmers() tries
// wordforms, then StemById() with one id after another until one reports a change, so the order of
// the setting decides the result.
EVexMorphResult CVexTemplateDictTraits::SetMorphology ( const char * sMorph, CVexString & sError )
{
	m_dMorph.Reset ();
	if ( !sMorph )
		return VEX_MORPH_OK;
	CVexString sLower ( sMorph );
	sLower.ToLower ();
	vex::Vector_T<CVexString> dNames;
	vexSplit ( dNames, sLower.cstr (), " \t\r\n," );

	EVexMorphResult eResult = VEX_MORPH_OK;
	for ( const CVexString & sName : dNames )
	{
		EVexMorphResult eName = InitMorph ( sName, sError );
		if ( eName == VEX_MORPH_ERROR )
			return eName;
		// Keeps the worst result: a warning from one name outlasts the good names after it.
		eResult = std::max ( eResult, eName );
	}
	if ( eResult == VEX_MORPH_WARNING && sError.IsEmpty () )
		vexFail ( sError, "invalid morphology option %s; skipped", sLower.scstr () );
	return eResult;
}

// Keeps ids unique and in the order of their first mention: "stem_en, stem_enru" gives the English
// stemmer, then the Russian one.
void CVexTemplateDictTraits::AddMorph ( int iMorph )
{
	if ( !m_dMorph.Contains ( iMorph ) )
		m_dMorph.Add ( iMorph );
}

static EVexMorphResult Clash ( CVexString & sError, const char * sFirst, const char * sSecond )
{
	vexFail ( sError, "%s and %s clash", sFirst, sSecond );
	return VEX_MORPH_ERROR;
}

EVexMorphResult CVexTemplateDictTraits::InitMorph ( const CVexString & sMorph, CVexString & sError )
{
	if ( sMorph.IsEmpty () || sMorph == "none" )
		return VEX_MORPH_OK;

	// This sees only names that came earlier in the setting; InitLemmatizer() has the checks for
	// stemmers that came first.
	if ( sMorph == "stem_en" || sMorph == "stem_ru" )
	{
		int iLang = sMorph == "stem_en" ? AOT_EN : AOT_RU;
		if ( m_dMorph.Contains ( MORPH_LEMMATIZE + iLang ) )
			return Clash ( sError, sMorph.cstr (), vexFormat ( "lemmatize_%s", AOT_LANGUAGES[iLang] ).cstr () );
		if ( m_dMorph.Contains ( MORPH_LEMMATIZE_ALL + iLang ) )
			return Clash ( sError, sMorph.cstr (), vexFormat ( "lemmatize_%s_all", AOT_LANGUAGES[iLang] ).cstr () );
	}
	for ( int i = 0; i < AOT_LENGTH; i++ )
		for ( bool bAll : { false, true } )
			if ( sMorph == vexFormat ( bAll ? "lemmatize_%s_all" : "lemmatize_%s", AOT_LANGUAGES[i] ) )
				return InitLemmatizer ( sMorph, i, bAll, sError );

	// An id of -1 adds nothing: the rlp names are accepted but leave the list as it was.
	static const struct
	{
		const char * m_sName;
		int m_iFirst;
		int m_iSecond = -1;
	} dProcessors[] = { { "stem_en", MORPH_STEM_EN }, { "stem_ru", MORPH_STEM_RU }, { "stem_cz", MORPH_STEM_CZ },
		{ "stem_ar", MORPH_STEM_AR }, { "soundex", MORPH_SOUNDEX }, { "metaphone", MORPH_METAPHONE },
		{ "stem_enru", MORPH_STEM_EN, MORPH_STEM_RU }, { "rlp_chinese", -1 }, { "rlp_chinese_batched", -1 } };
	for ( const auto & tProcessor : dProcessors )
		if ( sMorph == tProcessor.m_sName )
		{
			for ( int iMorph : { tProcessor.m_iFirst, tProcessor.m_iSecond } )
				if ( iMorph >= 0 )
					AddMorph ( iMorph );
			return VEX_MORPH_OK;
		}

	vexFail ( sError, "unknown stemmer %s; skipped", sMorph.scstr () );
	return VEX_MORPH_WARNING;
}

EVexMorphResult CVexTemplateDictTraits::InitLemmatizer (
	const CVexString & sMorph, int iLang, bool bAll, CVexString & sError )
{
	// all lemmas beside English stems are accepted
	if ( iLang == AOT_RU && m_dMorph.Contains ( MORPH_STEM_RU ) )
		return Clash ( sError, "stem_ru", sMorph.cstr () );
	if ( iLang == AOT_EN && !bAll && m_dMorph.Contains ( MORPH_STEM_EN ) )
		return Clash ( sError, "stem_en", sMorph.cstr () );
	// Looks for the other form of the same language, since one list can't hold both the single
	// lemma and all lemmas.
	if ( m_dMorph.Contains ( ( bAll ? MORPH_LEMMATIZE : MORPH_LEMMATIZE_ALL ) + iLang ) )
		return Clash ( sError, vexFormat ( "lemmatize_%s", AOT_LANGUAGES[iLang] ).cstr (),
			vexFormat ( "lemmatize_%s_all", AOT_LANGUAGES[iLang] ).cstr () );

	CVexString sDictFile = vexFormat ( "%s/%s.pak", g_sLemmatizerBase.scstr (), AOT_LANGUAGES[iLang] );
	if ( !vexAotInit ( sDictFile, sError, iLang ) )
		return VEX_MORPH_ERROR;

	int iMorph = ( bAll ? MORPH_LEMMATIZE_ALL : MORPH_LEMMATIZE ) + iLang;
	// The fingerprint takes the name and checksum of a dictionary once, joined by semicolons, as
	// in "a:0000001f;b:00000002". This must come before AddMorph(), after which the id would look
	// like a repeat.
	if ( !bAll && !m_dMorph.Contains ( iMorph ) )
	{
		const CVexAotDictinfo & tInfo = vexAotDictinfo ( iLang );
		m_sMorphFingerprint = vexFormat ( m_sMorphFingerprint.IsEmpty () ? "%s%s:%08x" : "%s;%s:%08x",
			m_sMorphFingerprint.scstr (), tInfo.m_sName.scstr (), tInfo.m_uCRC );
	}
	AddMorph ( iMorph );
	return VEX_MORPH_OK;
}

/// The Russian stemmer knows letters of two bytes: it gets what follows the last ASCII character.
static bool StemRussianTail ( uint8_t * pWord, int iLength )
{
	// Three ASCII letters and three Cyrillic ones make 9 bytes: the tail starts at 3 and is 6
	// bytes long. A word that ends in ASCII has no tail and stays as it is.
	int iTail = iLength;
	while ( iTail && pWord[iTail - 1] >= 0x80 )
		iTail--;
	return iTail < iLength && stem_ru_utf8 ( pWord + iTail, iLength - iTail );
}

/// Servers ask for a pair as if it were one word, so it is stemmed like one. But some lose the mark between their
/// words, and searches for another word would find them: with metaphone all, with stem_cz those that end in this word.
static bool LosesPair ( const uint8_t * pWord, int iLength, int iMorph )
{
	static constexpr uint8_t CZECH_END[] = { MAGIC_WORD_BIGRAM, 'e', 's' };
	// The length must exceed 3, so that something stands before the mark.
	if ( iMorph == MORPH_STEM_CZ )
		return iLength > 3 && !memcmp ( pWord + iLength - 3, CZECH_END, 3 );
	return iMorph == MORPH_METAPHONE && memchr ( pWord, MAGIC_WORD_BIGRAM, size_t ( iLength ) );
}

// Rewrites the word in place. True makes ApplyStemmers() skip the remaining ids.
bool CVexTemplateDictTraits::StemById ( uint8_t * pWord, int iMorph ) const
{
	int iLength = vexStrlen ( pWord );
	if ( LosesPair ( pWord, iLength, iMorph ) )
		return false;
	switch ( iMorph )
	{
	case MORPH_STEM_EN: return stem_en ( pWord, iLength );
	case MORPH_STEM_RU: return StemRussianTail ( pWord, iLength );
	case MORPH_STEM_CZ: return stem_cz ( pWord, iLength );
	case MORPH_STEM_AR: return stem_ar_utf8 ( pWord, iLength );
	case MORPH_SOUNDEX: return stem_soundex ( pWord, iLength );
	case MORPH_METAPHONE: return stem_dmetaphone ( pWord, iLength );
	default: break;
	}
	// These ids leave the word untouched, and false gives the next id its turn. The ids of single
	// lemmas must stay below MORPH_LEMMATIZE_ALL for this test to work.
	if ( iMorph >= MORPH_LEMMATIZE_ALL )
		return false;

	// Whether a lemmatizer changed the word is found by comparing it with a copy. The copy
	// includes the closing zero, and both copy and comparison stop at the size of the buffer.
	uint8_t sBefore[VEX_WORD_BUFFER];
	memcpy ( sBefore, pWord, std::min ( iLength + 1, VEX_WORD_BUFFER ) );
	switch ( iMorph - MORPH_LEMMATIZE )
	{
	case AOT_RU: vexAotLemmatizeRuUTF8 ( pWord ); break;
	case AOT_EN: vexAotLemmatize ( pWord, AOT_EN ); break;
	default: vexAotLemmatizeDeUTF8 ( pWord );
	}
	return strncmp ( (const char *)sBefore, (const char *)pWord, sizeof ( sBefore ) ) != 0;
}

void CVexTemplateDictTraits::ApplyStemmers ( uint8_t * pWord ) const
{
	// A word replaced here is final: neither the stemmers nor the forms for after morphology see
	// it.
	if ( m_pWordforms && m_pWordforms->ToNormalForm ( pWord, true, m_bDisableWordforms ) )
		return;

	bool bLongEnough = true;
	// The minimum counts characters, not bytes: three Cyrillic letters take 6 bytes but count as
	// 3, so a minimum of 4 leaves them unstemmed.
	if ( m_tSettings.m_iMinStemmingLen > 1 && !m_dMorph.IsEmpty () )
	{
		int iCodepoints = 0;
		const uint8_t * p = pWord;
		// Zero ends the word; negative codes are passed over without being counted.
		while ( int iCode = vexUTF8Decode ( p ) )
			iCodepoints += iCode > 0;
		bLongEnough = iCodepoints >= m_tSettings.m_iMinStemmingLen;
	}
	if ( bLongEnough )
		for ( int iMorph : m_dMorph )
			if ( StemById ( pWord, iMorph ) )
				break;

	// Words that were too short or that no stemmer changed get here as well.
	if ( m_pWordforms && m_pWordforms->m_bHavePostMorphNF )
		m_pWordforms->ToNormalForm ( pWord, false, m_bDisableWordforms );
}
