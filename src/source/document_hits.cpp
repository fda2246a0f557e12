// Turns the fields of a document into hits, batch by batch.

#include "base/utf8_text.h"
#include "source/document_source.h"
#include "text/html_stripper.h"
#include "text/mark_words.h"
#include "text/utf8_tokenizer.h"

#include <typeinfo>

static bool IsMark ( uint8_t uByte )
{
	return uByte >= MAGIC_CODE_SENTENCE && uByte <= MAGIC_CODE_ZONE;
}

/// What is the same for every word of a field.
struct CVexSource_Document::FieldRules_t
{
	EVexWordpart m_eWordpart;
	bool m_bPayload;			///< all words share one position
	bool m_bPlain;				///< each word gives one hit
	bool m_bCanWait;			///< and positions don't depend on its id
	bool m_bInRow;				///< and each word has a position of its own
	bool m_bMarkers;			///< whole words are marked, to tell them from parts of words
	bool m_bExactWords;			///< each word is indexed as written, too
	bool m_bMorphology;			///< words are stemmed in this field
	bool m_bStopwordsUnstemmed; ///< stopwords are found before stemming
	int64_t m_iFullBatch;		///< a batch of this many hits has no room for every word
};

/// Plain words of one document whose ids are looked up together.
struct CVexSource_Document::WaitingWords_t
{
	int m_iWords = 0;
	bool m_bPairs = false; ///< there are pairs among them
	ShortToken_t m_dTokens[CVexDict::MAX_TOKENS];
	uint32_t m_dPositions[CVexDict::MAX_TOKENS];
};

/// Every form of a word but its substrings.
static constexpr int WHOLE_WORD_HITS = 6;

/// The most hits of one word of so many characters.
int CVexSource_Document::GetMaxHits ( EVexWordpart eWordpart, int iChars ) const
{
	if ( eWordpart == VEX_WORDPART_WHOLE )
		return WHOLE_WORD_HITS;
	if ( eWordpart == VEX_WORDPART_PREFIX )
		return 2 * std::max ( iChars + 1 - m_iMinPrefixLen, 0 ) + WHOLE_WORD_HITS;
	const int iStarts = std::max ( iChars + 1 - m_iMinInfixLen, 0 );
	return iStarts * ( iStarts + 1 ) / 2 + 2 * iStarts + WHOLE_WORD_HITS;
}

CVexSource_Document::FieldRules_t CVexSource_Document::GetFieldRules () const
{
	const CVexColumnInfo & tField = m_tSchema.GetField ( m_tState.m_iField );
	const CVexDictSettings & tDict = m_pDict->GetSettings ();
	FieldRules_t tRules;
	tRules.m_eWordpart = tField.m_eWordpart;
	tRules.m_bPayload = tField.m_bPayload;
	tRules.m_bMarkers = !tDict.m_bKeywordsDict && ( m_iMinPrefixLen > 0 || m_iMinInfixLen > 0 );
	tRules.m_bExactWords = m_bIndexExactWords;
	tRules.m_bMorphology = m_tMorphFields.IsEmpty () || m_tMorphFields.TestBit ( m_tState.m_iField );
	tRules.m_bStopwordsUnstemmed = tDict.m_bStopwordsUnstemmed;
	tRules.m_bPlain = tField.m_eWordpart == VEX_WORDPART_WHOLE && !tRules.m_bMarkers && !m_bIndexExactWords;
	tRules.m_bCanWait = tRules.m_bPlain && m_iStopwordStep == 1;
	tRules.m_bInRow = tRules.m_bCanWait && !tField.m_bPayload;

	tRules.m_iFullBatch = m_iMaxHits ? m_iMaxHits - GetMaxHits ( tField.m_eWordpart, VEX_MAX_TOKEN_BYTES ) : INT64_MAX;
	return tRules;
}

IVexHits * CVexSource_Document::IterateHits ( CVexString & )
{
	if ( m_tState.m_bDocumentDone )
		return nullptr;
	m_tHits.Resize ( 0 );
	AddKeptHits ();
	BuildHits ( false );
	return &m_tHits;
}

void CVexSource_Document::BuildHits ( bool bSkipEndMarker )
{
	for ( ; m_tState.m_iField < m_tState.m_iEndField; m_tState.m_iField++ )
	{
		if ( !m_tState.m_bProcessingHits && !StartField () )
			continue;
		// the usual tokenizer has its calls inlined
		using Plain_t = CVexTokenizer_UTF8<false>;
		IVexTokenizer & tTokenizer = *m_pTokenizer.Ptr ();
		if ( typeid ( tTokenizer ) == typeid ( Plain_t ) )
			BuildFieldHits ( static_cast<Plain_t &> ( tTokenizer ), GetFieldRules (), bSkipEndMarker );
		else
			BuildFieldHits ( tTokenizer, GetFieldRules (), bSkipEndMarker );
		if ( m_tState.m_bProcessingHits )
			return;
	}
	m_tState.m_bDocumentDone = true;
}

bool CVexSource_Document::StartField ()
{
	const int iText = m_tState.m_iField - m_tState.m_iStartField;
	uint8_t * sText = m_tState.m_dFields[iText];
	int iLength = m_tState.m_dFieldLengths[iText];
	if ( !sText || !*sText || iLength <= 0 )
		return false;
	const bool bFile = m_tSchema.GetField ( m_tState.m_iField ).m_bFilename;
	if ( bFile )
	{
		sText = LoadFieldFile ( sText, iLength );
		if ( !sText || iLength <= 0 )
			return false;
	}
	if ( bFile || !m_bKnownEncoding )
		CheckEncoding ( { reinterpret_cast<const char *> ( sText ), size_t ( iLength ) } );
	if ( m_pHtmlStripper )
	{
		m_pHtmlStripper->Strip ( sText );
		iLength = vexStrlen ( sText );
	}
	m_tStats.m_iTotalBytes += iLength;
	m_pTokenizer->BeginField ( m_tState.m_iField );
	m_pTokenizer->SetBuffer ( sText, iLength );
	m_tState.m_iBlendedStart = m_tState.m_iPairs = -1;
	m_tState.m_tPositions =
		WordPositions_c ( m_tState.m_iStartPos, m_iStopwordStep, m_iOvershortStep, m_iPhraseBoundaryStep );
	return true;
}

template <typename TOKENIZER>
void CVexSource_Document::BuildFieldHits ( TOKENIZER & tTokenizer, const FieldRules_t & tRules, bool bSkipEndMarker )
{
	const uint32_t uField = HitPos::Create ( m_tState.m_iField, 0 );
	WordPositions_c tPositions = m_tState.m_tPositions;
	int64_t iBlendedStart = m_tState.m_iBlendedStart;
	WaitingWords_t tWaiting;
	const auto fnAddWaiting = [&]
	{
		if ( AddHits ( tWaiting ) )
			iBlendedStart = -1;
	};
	m_tState.m_bProcessingHits = false;
	while ( true )
	{
		if ( tWaiting.m_iWords == CVexDict::MAX_TOKENS )
			fnAddWaiting ();
		if ( m_tHits.GetLength () + tWaiting.m_iWords >= tRules.m_iFullBatch ) [[unlikely]]
		{
			fnAddWaiting ();
			m_tState.m_bProcessingHits = true;
			m_tState.m_tPositions = tPositions;
			m_tState.m_iBlendedStart = iBlendedStart;
			if ( bSkipEndMarker )
				m_tState.m_iPairs = -1;
			else
				KeepLastWord ();
			return;
		}
		if constexpr ( std::is_same_v<TOKENIZER, CVexTokenizer_UTF8<false>> )
			if ( tRules.m_bInRow )
			{
				const int64_t iHits =
					std::min<int64_t> ( tRules.m_iFullBatch - m_tHits.GetLength (), CVexDict::MAX_TOKENS );
				const int iRoom = int ( iHits ) - tWaiting.m_iWords;
				const int iWords = tTokenizer.TakePlainWords ( tWaiting.m_dTokens + tWaiting.m_iWords, iRoom );
				for ( int i = 0; i < iWords; i++ )
				{
					tPositions.TakeNext ();
					tWaiting.m_dPositions[tWaiting.m_iWords++] = uField | tPositions.GetPos ();
				}
				if ( iWords == iRoom )
					continue;
			}
		const uint8_t * sToken = tTokenizer.GetToken ();
		if ( !sToken )
			break;
		const int iMorph = tTokenizer.GetTokenMorph ();
		const bool bPair = iMorph == MORPH_PAIR;
		const bool bBlended = tTokenizer.TokenIsBlended () && !bPair;
		const bool bBlendedPart = tTokenizer.TokenIsBlendedPart ();
		ShortToken_t tShort;
		const bool bCanWait = tRules.m_bCanWait && !bBlended && !bBlendedPart && *sToken >= 0x20 &&
							  iMorph != MORPH_LEMMA && tShort.Set ( sToken );
		if ( !bCanWait )
			fnAddWaiting ();

		if ( !tRules.m_bPayload )
			tPositions.Take ( tTokenizer );
		const uint32_t uPos = uField | tPositions.GetPos ();
		if ( bCanWait ) [[likely]]
		{
			tWaiting.m_dTokens[tWaiting.m_iWords] = tShort;
			tWaiting.m_dPositions[tWaiting.m_iWords] = uPos;
			tWaiting.m_iWords++;
			tWaiting.m_bPairs |= bPair;
			continue;
		}
		LeavePlace ( uPos );
		if ( IsMark ( *sToken ) )
		{
			AddMark ( tTokenizer, *sToken, uPos );
			tPositions.SetStored ();
			continue;
		}

		const int64_t iHits = m_tHits.GetLength ();
		bool bWord;
		if ( tRules.m_bPlain && iMorph != MORPH_LEMMA ) [[likely]]
		{
			const uint64_t uWord = m_pDict->GetTokenID ( sToken );
			m_tHits.AddHit ( m_tCurrentDoc.m_uDocID, uWord, uPos );
			bWord = uWord != 0;
		}
		else if ( tRules.m_eWordpart == VEX_WORDPART_WHOLE )
			bWord = AddWordForms ( sToken, iMorph, tRules, uPos );
		else
			bWord = AddSubstrings ( sToken, iMorph, tRules, uPos );

		if ( bWord && !bPair )
			tPositions.SetStored ();
		SettlePairs ( bPair, iHits );
		if ( CountSettledHits () <= iHits )
			continue;
		if ( bBlended )
			iBlendedStart = iHits;
		else if ( !bBlendedPart )
			iBlendedStart = -1;
	}
	fnAddWaiting ();
	LeavePlace ( UINT32_MAX );
	m_tState.m_iBlendedStart = iBlendedStart;
	if ( !bSkipEndMarker )
		MarkFieldEnd ();
}

/// Returns false when there were none but stopwords.
bool CVexSource_Document::AddHits ( WaitingWords_t & tWords )
{
	const int64_t iHits = CountSettledHits ();
	const bool bPairs = tWords.m_bPairs || m_tState.m_iPairs >= 0;
	uint64_t dIDs[CVexDict::MAX_TOKENS];
	m_pDict->GetTokenIDs ( tWords.m_dTokens, tWords.m_iWords, dIDs );
	for ( int i = 0; i < tWords.m_iWords; i++ )
	{
		if ( bPairs )
			LeavePlace ( tWords.m_dPositions[i] );
		const int64_t iBefore = m_tHits.GetLength ();
		m_tHits.AddHit ( m_tCurrentDoc.m_uDocID, dIDs[i], tWords.m_dPositions[i] );
		if ( bPairs )
			SettlePairs ( memchr ( tWords.m_dTokens[i].m_dText, MAGIC_WORD_BIGRAM, sizeof ( ShortToken_t ) ), iBefore );
	}
	tWords.m_iWords = 0;
	tWords.m_bPairs = false;
	return CountSettledHits () > iHits;
}

/// Pairs come before the word that they begin with. They go when it is a stopword: no search asks for them, and the
/// last hits of a field must be those of its last word.
void CVexSource_Document::LeavePlace ( uint32_t uNext )
{
	int64_t & iPairs = m_tState.m_iPairs;
	if ( iPairs < 0 || m_tHits[iPairs].m_uWordPos == uNext )
		return;
	m_tHits.Resize ( iPairs );
	iPairs = -1;
}

/// For a token that has its hits from iHits on.
void CVexSource_Document::SettlePairs ( bool bPair, int64_t iHits )
{
	if ( m_tHits.GetLength () == iHits )
		return;
	if ( !bPair )
		m_tState.m_iPairs = -1;
	else if ( m_tState.m_iPairs < 0 )
		m_tState.m_iPairs = iHits;
}

bool CVexSource_Document::AddWordForms (
	const uint8_t * sToken, int iMorph, const FieldRules_t & tRules, uint32_t uPos )
{
	const uint64_t uDocID = m_tCurrentDoc.m_uDocID;
	uint8_t sWord[VEX_WORD_BUFFER];
	uint8_t sExact[VEX_WORD_BUFFER];
	const int iLength = vexStrlen ( sToken );
	memcpy ( sWord + 1, sToken, iLength + 1 );
	if ( tRules.m_bMarkers )
	{
		sWord[0] = MAGIC_WORD_HEAD;
		m_tHits.AddHit ( uDocID, m_pDict->GetWordIDWithMarkers ( sWord ), uPos );
	}
	memcpy ( sWord, sToken, iLength + 1 );

	const bool bExact = tRules.m_bExactWords && iMorph != MORPH_LEMMA;
	if ( bExact )
	{
		sExact[0] = MAGIC_WORD_HEAD_NONSTEMMED;
		memcpy ( sExact + 1, sToken, iLength + 1 );
		if ( iMorph == MORPH_AS_WRITTEN || !tRules.m_bMorphology )
		{
			if ( !tRules.m_bStopwordsUnstemmed )
				m_pDict->ApplyStemmers ( sWord );
			if ( m_pDict->IsStopWord ( sWord ) )
				return false;
			m_tHits.AddHit ( uDocID, m_pDict->GetWordIDNonStemmed ( sExact ), uPos );
			return true;
		}
	}
	const uint64_t uWord =
		iMorph == MORPH_LEMMA ? m_pDict->GetWordIDNonStemmed ( sWord ) : m_pDict->GetTokenID ( sToken );
	if ( !uWord )
		return false;
	m_tHits.AddHit ( uDocID, uWord, uPos );
	if ( bExact )
		m_tHits.AddHit ( uDocID, m_pDict->GetWordIDNonStemmed ( sExact ), uPos );
	return true;
}

void CVexSource_Document::AddTextHit ( const uint8_t * pText, int iLength, bool bFilterStops, uint32_t uPos )
{
	m_tHits.AddHit ( m_tCurrentDoc.m_uDocID, m_pDict->GetWordID ( pText, iLength, bFilterStops ), uPos );
}

/// Only a dictionary that keeps no words needs this: every part that a search may ask for is a word of its own.
bool CVexSource_Document::AddSubstrings (
	const uint8_t * sToken, int iMorph, const FieldRules_t & tRules, uint32_t uPos )
{
	const uint64_t uDocID = m_tCurrentDoc.m_uDocID;
	const int iBytes = vexStrlen ( sToken );
	uint8_t sWord[VEX_WORD_BUFFER];
	uint64_t uExact = 0;
	if ( tRules.m_bExactWords && iMorph != MORPH_LEMMA )
	{
		sWord[0] = MAGIC_WORD_HEAD_NONSTEMMED;
		memcpy ( sWord + 1, sToken, iBytes + 1 );
		uExact = m_pDict->GetWordIDNonStemmed ( sWord );
	}
	sWord[0] = MAGIC_WORD_HEAD;
	memcpy ( sWord + 1, sToken, iBytes + 1 );
	const uint64_t uMarked = m_pDict->GetWordIDWithMarkers ( sWord );
	if ( !uMarked )
		return false;
	m_tHits.AddHit ( uDocID, uExact, uPos );
	m_tHits.AddHit ( uDocID, uMarked, uPos );
	if ( iMorph == MORPH_PAIR ) // the parts of its second word lie elsewhere
		return true;

	const int iStemmed = vexStrlen ( sWord ) - 2;
	if ( iStemmed != iBytes || memcmp ( sWord + 1, sToken, iBytes ) )
		AddTextHit ( sWord + 1, iStemmed, true, uPos );

	// the marked word again, unstemmed, and where its characters begin
	memcpy ( sWord + 1, sToken, iBytes );
	sWord[iBytes + 1] = MAGIC_WORD_TAIL;
	int dOffsets[VEX_MAX_TOKEN_BYTES + 1];
	int iChars = 0;
	for ( int i = 0; i < iBytes; i++ )
		if ( ( sToken[i] & 0xC0 ) != 0x80 )
			dOffsets[iChars++] = i + 1;
	dOffsets[iChars] = iBytes + 1;

	const bool bPrefix = tRules.m_eWordpart == VEX_WORDPART_PREFIX;
	const int iMin = bPrefix ? m_iMinPrefixLen : m_iMinInfixLen;
	if ( iChars < iMin )
	{
		memcpy ( sWord, sToken, iBytes + 1 );
		m_tHits.AddHit ( uDocID, m_pDict->GetWordID ( sWord ), uPos );
		return true;
	}
	for ( int iStart = 0; iStart <= ( bPrefix ? 0 : iChars - iMin ); iStart++ )
	{
		const int iMax = m_iMaxSubstringLen ? std::min ( iChars - iStart, m_iMaxSubstringLen ) : iChars - iStart;
		const uint8_t * pStart = sWord + dOffsets[iStart];
		for ( int iLen = iMin; iLen <= iMax; iLen++ )
		{
			const int iPart = dOffsets[iStart + iLen] - dOffsets[iStart];
			AddTextHit ( pStart, iPart, false, uPos );
			if ( m_iMinInfixLen > 0 && !iStart )
				AddTextHit ( pStart - 1, iPart + 1, false, uPos );
			if ( m_iMinInfixLen > 0 && iStart + iLen == iChars )
				AddTextHit ( pStart, iPart + 1, false, uPos );
		}
	}
	return true;
}

/// A paragraph ends a sentence, and so does a zone.
void CVexSource_Document::AddMark ( IVexTokenizer & tTokenizer, uint8_t uMark, uint32_t uPos )
{
	const auto fnAdd = [&] ( std::string_view sWord )
	{ AddTextHit ( reinterpret_cast<const uint8_t *> ( sWord.data () ), int ( sWord.size () ), true, uPos ); };

	fnAdd ( MAGIC_WORD_SENTENCE );
	if ( uMark == MAGIC_CODE_SENTENCE )
		return;
	fnAdd ( MAGIC_WORD_PARAGRAPH );
	if ( uMark != MAGIC_CODE_ZONE )
		return;
	if ( const std::string_view sZone = vexTakeZone ( tTokenizer ); !sZone.empty () )
		fnAdd ( sZone );
}

/// Where the last word of the current field begins among the hits: all hits at its place, or those of the whole blended
/// token that it belongs to.
int64_t CVexSource_Document::FindLastWord () const
{
	int64_t iFirst = CountSettledHits ();
	// a field without words leaves the end of the one before it last
	if ( !iFirst || HitPos::GetField ( m_tHits[iFirst - 1].m_uWordPos ) != m_tState.m_iField )
		return iFirst;
	uint32_t uPlace = m_tHits[iFirst - 1].m_uWordPos;
	if ( m_tState.m_iBlendedStart >= 0 )
		uPlace = std::min ( uPlace, m_tHits[m_tState.m_iBlendedStart].m_uWordPos );
	while ( iFirst && m_tHits[iFirst - 1].m_uWordPos >= uPlace )
		iFirst--;
	return iFirst;
}

/// The last word of a full batch begins the next one, for the field may end without another.
void CVexSource_Document::KeepLastWord ()
{
	int64_t iFirst = FindLastWord ();
	if ( !iFirst ) // marks without end behind a blended token
		iFirst = m_tHits.GetLength () - 1;
	for ( int64_t i = iFirst; i < m_tHits.GetLength (); i++ )
		m_tState.m_dKeptHits.Add ( { m_tHits[i], m_pDict->HitblockGetKeyword ( m_tHits[i].m_uWordID ) } );
	m_tHits.Resize ( iFirst );
	for ( int64_t * pHit : { &m_tState.m_iBlendedStart, &m_tState.m_iPairs } )
		if ( *pHit >= 0 )
			*pHit = std::max<int64_t> ( *pHit - iFirst, 0 );
}

void CVexSource_Document::AddKeptHits ()
{
	for ( const KeptHit_t & tKept : m_tState.m_dKeptHits )
	{
		const auto * pWord = reinterpret_cast<const uint8_t *> ( tKept.m_sWord.cstr () );
		if ( pWord )
			AddTextHit ( pWord, tKept.m_sWord.Length (), false, tKept.m_tHit.m_uWordPos );
		else
			m_tHits.Add ( tKept.m_tHit );
	}
	m_tState.m_dKeptHits.Resize ( 0 );
}

/// Where marks follow the last word, only they get the end flag: to servers of earlier versions a flagged word stands
/// behind them, so it would leave its sentence.
void CVexSource_Document::MarkFieldEnd ()
{
	const int64_t iFirst = FindLastWord ();
	if ( iFirst == m_tHits.GetLength () )
		return;
	const int iFirstLen = m_tSchema.GetAttrId_FirstFieldLen ();
	if ( iFirstLen >= 0 )
		m_tCurrentDoc.SetAttr ( m_tSchema.GetAttr ( iFirstLen + m_tState.m_iField ).m_tLocator,
			HitPos::GetPos ( m_tHits.Last ().m_uWordPos ) );
	for ( int64_t i = iFirst; i < m_tHits.GetLength (); i++ )
		m_tHits[i].m_uWordPos |= HitPos::END_FLAG;
}
