/*
 * Finds the possible inflections of a word and turns each into a lemma. LoadPak() must succeed
 * before any lookup. LemmatizeWord() capitalizes the word in place and tries three ways in turn:
 * the whole word in the automaton of forms, what stands behind a dropped beginning, and a guess
 * from the ending. Each result packs a model number from bit 18 up and a form number from bit 9
 * up. GetLemma() takes the rewritten word, one result and the returned flag, and swaps the form's
 * ending for that of the model's form 0.
 */
#include "text/morphology/lemmatizer.h"

#include "base/reader.h"
#include "base/utf8_text.h"
#include "text/morphology/lemmatize_word.h"

#include <algorithm>
#include <cstring>
#include <string_view>

static constexpr uint8_t NPS_NO_PREFIXES = 255;
// Model numbers start at bit 18 of a 32-bit interpretation, which leaves them 14 bits: 0 to 16383.
static constexpr int MAX_MODELS = 1 << 14;
static constexpr int MAX_PREDICT_PATH = 128;
/// More than all endings of five letters below one of three; a damaged automaton could spell texts for ever.
static constexpr int MAX_PREDICT_STEPS = 1 << 17;
static constexpr int MAX_PARTS_OF_SPEECH = 32;
static constexpr int MIN_PREDICTED = 3;

/// A count that the rest of the file could hold.
static bool ReadCount ( CVexReader & tReader, int & iCount )
{
	uint32_t uCount = tReader.UnzipInt ();
	iCount = int ( uCount );
	// Each counted item takes at least one byte of the file, so this bounds what the callers
	// allocate. The unsigned value is compared because 0xFFFFFFFF would be -1 in iCount.
	return int64_t ( uCount ) <= tReader.GetBytesLeft ();
}

template <typename T> static bool ReadBytes ( CVexReader & tReader, CVexFixedVector<T> & dBytes )
{
	int iCount;
	if ( !ReadCount ( tReader, iCount ) )
		return false;
	dBytes.Reset ( iCount );
	tReader.GetBytes ( dBytes.Begin (), iCount );
	return true;
}

bool CLemmatizer::LoadAlphabet ( CVexReader & tReader )
{
	uint8_t dWith[CABCEncoder::MAX_ALPHABET];
	uint8_t dWithout[CABCEncoder::MAX_ALPHABET];
	uint32_t uSize = tReader.UnzipInt ();
	if ( uSize > CABCEncoder::MAX_ALPHABET )
		return false;
	tReader.GetBytes ( dWith, int ( uSize ) );
	tReader.GetBytes ( dWithout, int ( uSize ) );
	return m_tForms.InitAlphabet ( dWith, dWithout, int ( uSize ) ) &&
		   m_tPrediction.InitAlphabet ( dWith, dWithout, int ( uSize ) );
}

bool CLemmatizer::LoadModels ( CVexReader & tReader )
{
	int iModels;
	if ( !tReader.Tag ( "flexia-models" ) || !ReadCount ( tReader, iModels ) || iModels > MAX_MODELS )
		return false;
	for ( int i = 0; i < iModels; i++ )
	{
		int iForms;
		// A model needs its form 0, which GetLemmaForm() reads without looking at the length.
		if ( !ReadCount ( tReader, iForms ) || !iForms )
			return false;
		vex::Vector_T<CMorphForm> dForms;
		for ( int j = 0; j < iForms; j++ )
		{
			CMorphForm tForm;
			tForm.m_iFlexLen = tReader.GetByte ();
			// At most 23 letters pass, so the last byte of m_sFlexia stays zero.
			if ( tForm.m_iFlexLen >= sizeof ( tForm.m_sFlexia ) )
				return false;
			tReader.GetBytes ( tForm.m_sFlexia, tForm.m_iFlexLen );
			tForm.m_iPrefixLen = tReader.GetByte ();
			if ( tForm.m_iPrefixLen >= sizeof ( tForm.m_sPrefix ) )
				return false;
			tReader.GetBytes ( tForm.m_sPrefix, tForm.m_iPrefixLen );
			tForm.m_uPOS = tReader.GetByte ();
			dForms.Add ( tForm );
		}
		m_dFlexiaModels.Add ( std::move ( dForms ) );
	}
	return true;
}

bool CLemmatizer::LoadPrefixes ( CVexReader & tReader )
{
	if ( !tReader.Tag ( "prefixes" ) )
		return false;
	for ( int & iPrefix : m_dPrefixes )
		iPrefix = int ( tReader.UnzipInt () );
	if ( !ReadBytes ( tReader, m_dPrefixBlob ) )
		return false;
	for ( int iPrefix : m_dPrefixes )
		if ( iPrefix < -1 || iPrefix >= m_dPrefixBlob.GetLength () )
			return false;
	// Entries are a length byte and that many letters. Hopping over them has to land exactly on
	// the end: lengths 2 and 3 take 3 + 4 = 7 bytes, so a blob of 6 is refused.
	int64_t i = 0;
	while ( i < m_dPrefixBlob.GetLength () )
		i += 1 + m_dPrefixBlob[i];
	return i == m_dPrefixBlob.GetLength ();
}

// Gives each lemma its model and counts the lemmas per model, which later ranks the guesses. The
// models must be loaded already, as their number limits the values read here.
bool CLemmatizer::LoadLemmas ( CVexReader & tReader )
{
	int iLemmas;
	if ( !tReader.Tag ( "lemma-flexia-models" ) || !ReadCount ( tReader, iLemmas ) )
		return false;
	m_dLemmaFlexiaModel.Reset ( iLemmas );
	m_dModelFreq.Resize ( m_dFlexiaModels.GetLength () );
	m_dModelFreq.Fill ( 0 );
	for ( uint16_t & uModel : m_dLemmaFlexiaModel )
	{
		uint32_t uValue = tReader.UnzipInt ();
		if ( uValue >= m_dFlexiaModels.GetLength () )
			return false;
		uModel = uint16_t ( uValue );
		m_dModelFreq[uModel]++;
	}
	return tReader.Tag ( "nps-vector" ) && ReadBytes ( tReader, m_dNPSs ) &&
		   m_dNPSs.GetLength () == m_dFlexiaModels.GetLength ();
}

// Reads the sections in file order and stops at the first failure. The alphabet has to come before
// the automata, which check their letters against it. The prediction automaton gets no cache.
bool CLemmatizer::LoadPak ( CVexReader & tReader, int iCacheSize )
{
	if ( !tReader.Tag ( "vexlor-aot" ) || tReader.UnzipInt () != 1 )
		return false;
	if ( !tReader.Tag ( "alphabet-desc" ) || !LoadAlphabet ( tReader ) || !tReader.Tag ( "uc-table" ) )
		return false;
	tReader.GetBytes ( m_dUpper, sizeof ( m_dUpper ) );
	return tReader.Tag ( "forms-automaton" ) && m_tForms.LoadPak ( tReader, iCacheSize ) && LoadModels ( tReader ) &&
		   LoadPrefixes ( tReader ) && LoadLemmas ( tReader ) && tReader.Tag ( "prediction-automaton" ) &&
		   m_tPrediction.LoadPak ( tReader, 0 ) && tReader.Tag ( "eof" ) && !tReader.IsError () && !tReader.IsEof ();
}

// Compacts the list in place: pOut never overtakes pInfos, so nothing unread is overwritten. The
// model is checked first because the form is looked up in it.
void CLemmatizer::CheckInfos ( uint32_t * pInfos ) const
{
	uint32_t * pOut = pInfos;
	for ( ; *pInfos != AOT_END; pInfos++ )
		if ( ( *pInfos >> 18 ) < m_dFlexiaModels.GetLength () &&
			 ( ( *pInfos >> 9 ) & 0x1FF ) < m_dFlexiaModels[*pInfos >> 18].GetLength () )
			*pOut++ = *pInfos;
	*pOut = AOT_END;
}

bool CLemmatizer::IsPrefix ( const uint8_t * pText, int iLength ) const
{
	if ( !iLength )
		return true;
	if ( iLength >= int ( std::size ( m_dPrefixes ) ) || m_dPrefixes[iLength] < 0 )
		return false;
	// Prefixes of one length must stand together, since the scan ends at the first entry of
	// another length. The bound keeps the compared letters inside the blob.
	for ( int64_t i = m_dPrefixes[iLength]; i + iLength < m_dPrefixBlob.GetLength () && m_dPrefixBlob[i] == iLength;
		  i += iLength + 1 )
		if ( !memcmp ( &m_dPrefixBlob[i] + 1, pText, iLength ) )
			return true;
	return false;
}

/// A known word behind a prefix.
bool CLemmatizer::FindByPrefix ( const uint8_t * pWord, int iLength, uint32_t * pResults ) const
{
	*pResults = AOT_END;
	// Drops one more letter each round until the rest is a known form, and gives up when fewer
	// than four letters would remain.
	int iPrefix = 0;
	while ( *pResults == AOT_END )
	{
		if ( iLength - ++iPrefix < 4 )
			return false;
		m_tForms.GetInnerMorphInfos ( pWord + iPrefix, pResults );
		CheckInfos ( pResults );
	}
	// With "re" listed, "rewrote" passes although just five letters follow; "zzwrites" passes
	// through its six. One interpretation whose model takes no prefixes rejects the word, and the
	// caller then overwrites pResults with guesses.
	bool bAccepted = pWord[iPrefix - 1] == '-' || iLength - iPrefix > 5 || IsPrefix ( pWord, iPrefix );
	for ( const uint32_t * p = pResults; *p != AOT_END; p++ )
		bAccepted &= m_dNPSs[*p >> 18] != NPS_NO_PREFIXES;
	return bAccepted;
}

// False doesn't mean an empty list: words found behind a prefix and guesses return it too, and
// GetLemma() then compares prefix and ending before cutting them off. A letter that isn't accepted
// leaves the list empty and the word rewritten only up to there.
bool CLemmatizer::LemmatizeWord ( uint8_t * pWord, uint32_t * pResults ) const
{
	*pResults = AOT_END;
	uint8_t * pEnd = pWord;
	for ( ; *pEnd; pEnd++ )
	{
		*pEnd = m_dUpper[*pEnd];
		if ( m_iLang == AOT_RU ? *pEnd < 0xC0 || *pEnd > 0xDF : !m_tForms.HasLetter ( *pEnd ) )
			return false;
	}
	int iLength = int ( pEnd - pWord );

	m_tForms.GetInnerMorphInfos ( pWord, pResults );
	CheckInfos ( pResults );
	if ( *pResults != AOT_END )
		return true;
	if ( FindByPrefix ( pWord, iLength, pResults ) )
		return false;

	PredictByDataBase ( pWord, iLength, pResults );
	uint32_t * pOut = pResults;
	for ( const uint32_t * p = pResults; *p != AOT_END; p++ )
		if ( GetForm ( *p ).m_iFlexLen < iLength )
			*pOut++ = *p;
	*pOut = AOT_END;
	return false;
}

void CLemmatizer::PredictFindRecursive (
	int iNode, uint8_t * pPath, int iDepth, int & iStepsLeft, vex::Vector_T<CPredictTuple> & dTuples ) const
{
	if ( m_tPrediction.IsFinal ( iNode ) )
	{
		// "+", the part of speech, "+", the lemma, "+", the form
		uint32_t dNumbers[4] = {};
		// Letters before the first "+" continue the ending beyond what the word shares with it, so
		// the first piece is skipped. A missing piece counts as 0.
		const uint8_t * pStart = pPath;
		const uint8_t * pEnd = pPath + iDepth;
		for ( int i = 0; i < 4; i++ )
		{
			const uint8_t * pPlus = i < 3 ? std::find ( pStart, pEnd, CABCEncoder::ANNOT_CHAR ) : pEnd;
			if ( i )
				dNumbers[i] = m_tPrediction.DecodeFromAlphabet ( pStart, int ( pPlus - pStart ) );
			pStart = std::min ( pPlus + 1, pEnd );
		}
		dTuples.Add ( { dNumbers[3] & 0xFFFF, dNumbers[2], dNumbers[1] } );
	}
	if ( iDepth == MAX_PREDICT_PATH )
		return;
	for ( const CMorphAutomat::Relation_t & tRelation : m_tPrediction.GetRelations ( iNode ) )
	{
		// The budget is shared by the whole recursion, so once it is used up every pending loop
		// returns as well.
		if ( --iStepsLeft < 0 )
			return;
		pPath[iDepth] = tRelation.GetLetter ();
		PredictFindRecursive ( tRelation.GetNode (), pPath, iDepth + 1, iStepsLeft, dTuples );
	}
}

bool CLemmatizer::PredictFind ( const uint8_t * pWord, int iLength, vex::Vector_T<CPredictTuple> & dTuples ) const
{
	int iNode = 0;
	int iFound = 0;
	for ( ; iFound < iLength; iFound++ )
	{
		int iNext = m_tPrediction.NextNode ( iNode, pWord[iLength - 1 - iFound] );
		if ( iNext < 0 )
			break;
		iNode = iNext;
	}
	if ( iFound < MIN_PREDICTED )
		return false;
	uint8_t dPath[MAX_PREDICT_PATH + 1];
	int iStepsLeft = MAX_PREDICT_STEPS;
	PredictFindRecursive ( iNode, dPath, 0, iStepsLeft, dTuples );
	return true;
}

void CLemmatizer::PredictByDataBase ( const uint8_t * pWord, int iLength, uint32_t * pResults ) const
{
	vex::Vector_T<CPredictTuple> dTuples;
	// This can only fail for Russian, where LemmatizeWord() checks a range of codes instead of the
	// alphabet.
	if ( m_tForms.CheckABCWithoutAnnotator ( pWord ) )
		PredictFind ( pWord, iLength, dTuples );

	int iResults = 0;
	const auto fnGetInfo = [&] ( const CPredictTuple & tTuple )
	{
		if ( tTuple.m_uLemmaNo >= m_dLemmaFlexiaModel.GetLength () )
			return AOT_END;
		// The low nine bits stay 0 in a guess: model 3 and form 2 give 786432 + 1024 = 787456.
		uint32_t uModel = m_dLemmaFlexiaModel[tTuple.m_uLemmaNo];
		return tTuple.m_uItemNo < m_dFlexiaModels[uModel].GetLength () ? uModel << 18 | tTuple.m_uItemNo << 9 : AOT_END;
	};

	// the most frequent model for each part of speech
	int dPlaces[MAX_PARTS_OF_SPEECH];
	std::fill ( std::begin ( dPlaces ), std::end ( dPlaces ), -1 );
	for ( const CPredictTuple & tTuple : dTuples )
	{
		uint32_t uInfo = fnGetInfo ( tTuple );
		if ( uInfo == AOT_END || tTuple.m_uPartOfSpeech >= MAX_PARTS_OF_SPEECH )
			continue;
		int & iPlace = dPlaces[tTuple.m_uPartOfSpeech];
		if ( iPlace >= 0 )
		{
			// On equal counts the earlier guess stays.
			if ( m_dModelFreq[pResults[iPlace] >> 18] < m_dModelFreq[uInfo >> 18] )
				pResults[iPlace] = uInfo;
		}
		else if ( iResults < CMorphAutomat::MAX_INTERPRETATIONS - 1 )
		{
			// Stopping one short of MAX_INTERPRETATIONS leaves room for the default noun below.
			iPlace = iResults;
			pResults[iResults++] = uInfo;
		}
	}

	// without a noun the default ending is one more guess
	if ( dPlaces[0] < 0 )
	{
		// PredictFind() appends, so Last () belongs to the default ending when there is one. A
		// "zzwrote" whose ending is known from a verb only gets its noun here.
		PredictFind ( reinterpret_cast<const uint8_t *> ( "+++" ), 3, dTuples );
		uint32_t uInfo = dTuples.IsEmpty () ? AOT_END : fnGetInfo ( dTuples.Last () );
		if ( uInfo != AOT_END )
			pResults[iResults++] = uInfo;
	}
	pResults[iResults] = AOT_END;
}

/// Writes a letter in lower case.
template <int EMITTER> static uint8_t * EmitLetter ( uint8_t * pOut, uint8_t uLetter )
{
	// Bit 0x20 turns capitals into small letters in ASCII, in Latin-1 and for А to Я in
	// Windows-1251. К is 0xCA, becomes 0xEA and, moved up by 0x350, U+043A.
	int iLetter = uLetter | 0x20;
	if constexpr ( EMITTER == EMIT_UTF8RU )
		iLetter += 0x430 - 0xE0;
	if constexpr ( EMITTER == EMIT_UTF8 )
		iLetter = uLetter == 0xDF ? uLetter : iLetter; // ß has no capital
	if constexpr ( EMITTER != EMIT_1BYTE )
		return pOut + vexUTF8Encode ( pOut, iLetter );
	*pOut++ = uint8_t ( iLetter );
	return pOut;
}

// Cuts the prefix and ending of tForm off the word and puts the ending of tLemmaForm behind the
// stem: "ZIVES" with the endings "VES" and "FE" becomes "zife". Unless the word is known as it
// stands, each part is cut only when it matches; without the ending, the rest is written unchanged
// but for its case.
template <int EMITTER>
void CreateLemma ( uint8_t * pOut, const uint8_t * pWord, int iLength, bool bFound, const CMorphForm & tLemmaForm,
	const CMorphForm & tForm )
{
	static constexpr int MAX_LETTERS = 42;
	if ( iLength >= tForm.m_iPrefixLen && ( bFound || !memcmp ( pWord, tForm.m_sPrefix, tForm.m_iPrefixLen ) ) )
	{
		pWord += tForm.m_iPrefixLen;
		iLength -= tForm.m_iPrefixLen;
	}

	const uint8_t * pEnd = pOut + CLemmatizer::WORD_BUFFER - 1;
	const auto fnEmit = [&] ( std::string_view sLetters )
	{
		for ( char c : sLetters )
			if ( c != '-' && pEnd - pOut >= ( EMITTER == EMIT_1BYTE ? 1 : 2 ) )
				pOut = EmitLetter<EMITTER> ( pOut, uint8_t ( c ) );
	};
	std::string_view sStem ( reinterpret_cast<const char *> ( pWord ), size_t ( iLength ) );
	const std::string_view sFlexia ( tForm.m_sFlexia, tForm.m_iFlexLen );
	if ( iLength >= tForm.m_iFlexLen && ( bFound || sStem.ends_with ( sFlexia ) ) )
	{
		// Stem and new ending share 42 letters: a stem of 50 is cut to 42 and leaves no room for
		// an ending.
		sStem = sStem.substr ( 0, std::min ( iLength - tForm.m_iFlexLen, MAX_LETTERS ) );
		fnEmit ( sStem );
		fnEmit ( std::string_view ( tLemmaForm.m_sFlexia, tLemmaForm.m_iFlexLen )
					 .substr ( 0, MAX_LETTERS - sStem.size () ) );
	}
	else
		fnEmit ( sStem );
	*pOut = '\0';
}

void CLemmatizer::GetLemma (
	uint8_t * pOut, const uint8_t * pWord, int iLength, bool bFound, uint32_t uInterpretation ) const
{
	const CMorphForm & tLemmaForm = GetLemmaForm ( uInterpretation );
	const CMorphForm & tForm = GetForm ( uInterpretation );
	if ( m_iLang == AOT_RU )
		CreateLemma<EMIT_UTF8RU> ( pOut, pWord, iLength, bFound, tLemmaForm, tForm );
	else
		CreateLemma<EMIT_UTF8> ( pOut, pWord, iLength, bFound, tLemmaForm, tForm );
}

// The template's body is in this file, so users of the one-byte variant elsewhere need this
// instance to link.
template void CreateLemma<EMIT_1BYTE> ( uint8_t *, const uint8_t *, int, bool, const CMorphForm &, const CMorphForm & );
