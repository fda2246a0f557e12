/*
 * Cuts UTF-8 text into words with their case folded. SetBuffer() sets the text, and each call of
 * GetToken() first tries its short way for plain words of documents, then falls back on
 * DoGetToken(). That loop gets a code with role flags for each character: it appends letters to
 * the accumulator, closes a word at a separator with TakeWord() and gives special characters to
 * TakeSpecial(). The accumulator is used again for the next word, so a caller must be done with
 * one before it asks for another. Settings have an order: the character table first, then blended
 * characters and exceptions. Queries use a clone.
 */
#include "text/utf8_tokenizer.h"

#include "base/checksum.h"
#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "text/word_operators.h"

#include <pthread.h>

// Capitals fold to small letters. U+401 and U+451 are listed apart because they lie outside the
// two ranges before them.
static const char * const DEFAULT_CHARSET =
	"0..9, A..Z->a..z, _, a..z, U+410..U+42F->U+430..U+44F, U+430..U+44F, U+401->U+451, U+451";

/// A character is appended while so many bytes are used at most: the longest one still fits.
static constexpr int MAX_USED_BYTES = VEX_MAX_TOKEN_BYTES - 4;

/// Each thread keeps one block of memory under this key until it ends. No thread_local object owns it, since that would
/// need memory where the first block is kept, and end the process without any.
template <bool IS_QUERY> static pthread_key_t GetBlockKey ()
{
	// Made once, at the first call, even when threads race for it. Each of the two tokenizer types
	// has its own key, so a kept block always has the right size.
	static const pthread_key_t tKey = []
	{
		// Runs at the end of a thread that still keeps a block. The tokenizer in it was destroyed
		// before, so only memory is given back, with the alignment it was allocated with.
		const auto fnFree = [] ( void * pBlock )
		{ ::operator delete ( pBlock, std::align_val_t ( alignof ( CVexTokenizer_UTF8<IS_QUERY> ) ) ); };
		pthread_key_t tNew;
		if ( pthread_key_create ( &tNew, fnFree ) )
			vexDieRestart ( "no thread key is left" );
		return tNew;
	}();
	return tKey;
}

template <bool IS_QUERY> void * CVexTokenizer_UTF8<IS_QUERY>::operator new ( size_t uSize, std::align_val_t eAlign )
{
	const pthread_key_t tKey = GetBlockKey<IS_QUERY> ();
	void * pBlock = pthread_getspecific ( tKey );
	if ( !pBlock )
		return ::operator new ( uSize, eAlign );
	// The slot is emptied while its block is in use. Otherwise a second tokenizer of the same
	// thread would be built on top of the first.
	pthread_setspecific ( tKey, nullptr );
	return pBlock;
}

template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::operator delete ( void * pBlock, std::align_val_t eAlign )
{
	const pthread_key_t tKey = GetBlockKey<IS_QUERY> ();
	// The slot takes one block. Of two tokenizers deleted in a row, the first leaves its memory
	// here and the second frees its own, as happens too when the slot can't be set.
	if ( pthread_getspecific ( tKey ) || pthread_setspecific ( tKey, pBlock ) )
		::operator delete ( pBlock, eAlign );
}

template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::SetCaseFolding ( const char * sConfig, CVexString & sError )
{
	if ( m_pExceptions )
		return vexFail ( sError, "SetCaseFolding() must not be called after LoadSynonyms()" );
	// GetToken() goes without blending until SetBlendChars() succeeds again, so that call belongs
	// after this one.
	m_bHasBlend = false;
	return IVexTokenizer::SetCaseFolding ( sConfig, sError );
}

template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::SetBlendChars ( const char * sConfig, CVexString & sError )
{
	// The result is also the switch: a failed call turns off blending that an earlier one turned
	// on.
	return m_bHasBlend = IVexTokenizer::SetBlendChars ( sConfig, sError );
}

template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::SetNgramChars ( const char * sConfig, CVexString & sError )
{
	// Other tokenizers report success and leave the table alone. The special flag makes each such
	// character a token of its own, and the n-gram flag keeps TakeSpecial() from treating it as an
	// operator.
	return !m_bNgram ||
		   RemapCharacters ( sConfig, FLAG_CODEPOINT_NGRAM | FLAG_CODEPOINT_SPECIAL, "ngram", true, sError );
}

template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::EnableSentenceIndexing ( CVexString & sError )
{
	if constexpr ( !IS_QUERY )
		return IVexTokenizer::EnableSentenceIndexing ( sError );
	// The query's own table keeps its roles for these signs. Only the entries that tell what
	// documents make of them change, and GetTextEntry() reads those.
	for ( char c : { '.', '?', '!' } )
		m_dDocumentEntries[int ( c )] =
			int ( CVexLowercaser::Remap ( uint32_t ( m_dDocumentEntries[int ( c )] ), c, FLAG_CODEPOINT_SPECIAL ) );
	m_bDetectSentences = true;
	return true;
}

template <bool IS_QUERY>
bool CVexTokenizer_UTF8<IS_QUERY>::LoadSynonyms (
	const char * sFilename, const CVexEmbeddedFiles * pFiles, CVexString & sError )
{
	ExceptionsTrieGen_c tGenerator;
	const auto fnParse = [&] ( char * sLine, const char * sFrom, int iLine )
	{
		CVexString sReason;
		// A bad line costs a warning and no more: the lines around it still count.
		if ( !tGenerator.ParseLine ( sLine, sReason ) )
			vexWarning ( "%s line %d: %s", sFrom, iLine, sReason.scstr () );
	};

	if ( pFiles )
	{
		m_tSynFileInfo = pFiles->m_tSynonymFile;
		// The parser wants text it may write to, so it gets a copy, which lives until the call
		// returns.
		for ( int i = 0; i < pFiles->m_dSynonyms.GetLength (); i++ )
			fnParse ( const_cast<char *> ( CVexString ( pFiles->m_dSynonyms[i] ).scstr () ),
				pFiles->m_tSynonymFile.m_sFilename.scstr (), i );
	}
	else
	{
		// Without a name there is nothing to load, and exceptions loaded before stay.
		if ( !sFilename || !*sFilename )
			return true;
		FillSavedFileInfo ( m_tSynFileInfo, sFilename );
		CVexAutoreader tReader;
		if ( !tReader.Open ( sFilename, sError ) )
			return false;
		char sLine[1024];
		for ( int iLine = 1; tReader.GetLine ( sLine, sizeof ( sLine ) ) >= 0; iLine++ )
		{
			// some editors begin a file with a byte order mark, which no text would match
			const bool bMark = iLine == 1 && !strncmp ( sLine, "\xEF\xBB\xBF", 3 );
			fnParse ( sLine + ( bMark ? 3 : 0 ), sFilename, iLine );
		}
		// The loop ends in the same way at the end of the file and at a read error. This check
		// comes before Build(), so that half a list never replaces the former one.
		if ( tReader.IsError () )
			return vexFail ( sError, "%s", tReader.GetErrorMessage ().scstr () );
	}
	// Clones made earlier share the old trie and keep it alive.
	m_pExceptions = tGenerator.Build ();
	return true;
}

template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::WriteSynonyms ( CVexWriter & tWriter ) const
{
	// The count comes first, and after a count of 0 nothing follows.
	tWriter.PutDword ( m_pExceptions ? uint32_t ( m_pExceptions->GetCount () ) : 0 );
	if ( m_pExceptions )
		m_pExceptions->Export ( tWriter );
}

// The text is not copied, except for its last window, so it must outlive the reading.
template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::SetBuffer ( const uint8_t * pText, int iLength )
{
	m_pBuffer = m_pCur = pText;
	m_pBufferEnd = pText + iLength;
	// The second half of m_dTail stays zero, so a window that starts near the end of the text can
	// be read in full. A text shorter than a window is left to the common loop.
	if ( iLength >= PlainAscii_c::WINDOW )
		memcpy ( m_dTail, m_pBufferEnd - PlainAscii_c::WINDOW, PlainAscii_c::WINDOW );
	m_pTokenStart = m_pTokenEnd = m_pBlendStart = m_pBlendEnd = m_pOperatorEnd = nullptr;
	m_iOvershortCount = 0;
	m_bTokenBoundary = m_bBoundary = false;
	m_bNonBlended = m_bBlendAdd = m_bBeforeParts = false;
}

template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::SetBufferPtr ( const char * sNewPtr )
{
	// A position outside the text is moved to its nearer end. A word begun and parts still to come
	// are forgotten.
	m_pCur = std::clamp ( reinterpret_cast<const uint8_t *> ( sNewPtr ), m_pBuffer, m_pBufferEnd );
	m_iAccum = 0;
	m_pAccum = m_sAccum;
	m_pTokenStart = m_pTokenEnd = m_pBlendStart = m_pBlendEnd = nullptr;
	m_pOperatorEnd = m_pCur; // a parser goes on behind one
	m_bBoundary = m_bNonBlended = m_bBlendAdd = m_bBeforeParts = false;
}

template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::GetCodepointLength ( int iCode ) const
{
	// Expects the first byte of a character, not its code point: 0x41 gives 1, 0xD0 (binary
	// 11010000) gives 2 and 0xE2 gives 3.
	return iCode <= 0x7F ? 1 : std::countl_one ( uint8_t ( iCode ) );
}

template <bool IS_QUERY> uint64_t CVexTokenizer_UTF8<IS_QUERY>::GetSettingsFNV () const
{
	uint32_t uFlags = m_bHasBlend;
	return vexFNV64 ( &uFlags, sizeof ( uFlags ), IVexTokenizer::GetSettingsFNV () );
}

template <bool IS_QUERY> IVexTokenizer * CVexTokenizer_UTF8<IS_QUERY>::Clone ( EVexTokenizerClone eMode ) const
{
	// Works for both target types. The text and the position in it are not copied: a clone needs
	// SetBuffer() first.
	const auto fnCopy = [&] ( auto * pClone )
	{
		pClone->m_pExceptions = m_pExceptions;
		pClone->m_tSynFileInfo = m_tSynFileInfo;
		pClone->m_tSettings = m_tSettings;
		pClone->m_bHasBlend = m_bHasBlend;
		pClone->m_uBlendVariants = m_uBlendVariants;
		pClone->m_bBlendSkipPure = m_bBlendSkipPure;
		pClone->m_bDetectSentences = m_bDetectSentences;
		pClone->m_bShortTokenFilter = eMode != VEX_CLONE_INDEX;
		if ( eMode == VEX_CLONE_QUERY_LIGHT )
			pClone->m_tLC.ShareRemap ( m_tLC );
		else
			pClone->m_tLC.SetRemap ( &m_tLC );
		return pClone;
	};
	if ( eMode == VEX_CLONE_INDEX )
		return fnCopy ( new CVexTokenizer_UTF8<false> );
	auto * pClone = fnCopy ( new CVexTokenizer_UTF8<true> );
	// A query tokenizer's table may already hold query roles, so its saved entries are copied.
	// From a document tokenizer they are read off the table, before the backslash is added below.
	if constexpr ( IS_QUERY )
		std::copy ( std::begin ( m_dDocumentEntries ), std::end ( m_dDocumentEntries ), pClone->m_dDocumentEntries );
	else
		for ( int i = 0; i < int ( std::size ( m_dDocumentEntries ) ); i++ )
			pClone->m_dDocumentEntries[i] = m_tLC.ToLower ( i );
	if ( eMode == VEX_CLONE_QUERY )
		pClone->m_tLC.AddRemaps ( { { '\\', '\\', '\\' } }, FLAG_CODEPOINT_SPECIAL );
	return pClone;
}

/// Decodes one character. One that the buffer cuts short gives 0, and nothing behind the buffer is read.
template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::Decode ( const uint8_t *& pText ) const
{
	const int64_t iLeft = m_pBufferEnd - pText;
	if ( iLeft >= vexUtf8CharBytes ( *pText ) ) [[likely]]
		return vexUTF8Decode ( pText );

	// Zeros stand in for the missing bytes: a character of three bytes cut after E2 82 is decoded
	// from E2 82 00 00.
	uint8_t dTail[4] = {};
	memcpy ( dTail, pText, iLeft );
	const uint8_t * pTail = dTail;
	int iCode = vexUTF8Decode ( pTail );
	pText += pTail - dTail;
	return iCode;
}

/// The next valid character, or -1 at the end.
template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::GetCodepoint ()
{
	int iCode = -1;
	// Negative codes are invalid bytes, which are passed over. A zero byte gives 0 and so differs
	// from the end.
	while ( iCode < 0 && m_pCur < m_pBufferEnd )
		iCode = Decode ( m_pCur );
	return iCode;
}

template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::AccumCodepoint ( int iCode )
{
	// What exceeds the limits is dropped without notice. The loop still reads the word to its end,
	// so the token covers the whole of it in the text.
	if ( m_iAccum >= VEX_MAX_WORD_LEN || m_pAccum - m_sAccum > MAX_USED_BYTES )
		return;
	m_iAccum++;
	m_pAccum += vexUTF8Encode ( m_pAccum, iCode );
}

template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::FlushAccum ()
{
	m_iLastTokenLen = m_iAccum;
	m_iAccum = 0;
	*m_pAccum = '\0';
	// The bytes stay readable until the next word is written, but their end is lost. TakeWord()
	// saves it beforehand for IsKept().
	m_pAccum = m_sAccum;
}

/// Short words of a query count when they have a wildcard or are operators. The word ends at pEnd.
template <bool IS_QUERY>
bool CVexTokenizer_UTF8<IS_QUERY>::IsKept ( const uint8_t * pAccumEnd, const uint8_t * pEnd ) const
{
	if ( !m_iLastTokenLen || m_iLastTokenLen >= m_tSettings.m_iMinWordLen )
		return m_iLastTokenLen > 0;
	// With a minimum of 3, "a*" has a length of 2 and is kept here in a query. The length is above
	// 0, so a last byte exists.
	if ( m_bShortTokenFilter && ( *m_sAccum == '*' || pAccumEnd[-1] == '*' ) )
		return true;
	return IS_QUERY && !m_bPhrase && !m_bBlendedPart &&
		   vexFindWordOperator (
			   { GetTokenStart (), size_t ( m_pBufferEnd - m_pTokenStart ) }, size_t ( pEnd - m_pTokenStart ) );
}

template <bool IS_QUERY> void CVexTokenizer_UTF8<IS_QUERY>::DropShortWord ()
{
	// Only a word counts as skipped. A run of separators also gets here, with length 0, and must
	// not.
	if ( m_iLastTokenLen )
		m_iOvershortCount++;
	m_iLastTokenLen = 0;
	m_bBlended = m_bNonBlended = false;
	m_pTokenStart = nullptr;
}

/// The same where a window would reach beyond the text.
template <bool IS_QUERY> uint8_t * CVexTokenizer_UTF8<IS_QUERY>::TakeFromTail ( const uint8_t * p )
{
	const int64_t iLeft = m_pBufferEnd - p;
	if ( !iLeft || m_pBufferEnd - m_pBuffer < PlainAscii_c::WINDOW )
		return nullptr;
	// With 3 bytes left, the window starts 3 bytes before the middle of m_dTail: the rest of the
	// text, then zeros.
	uint8_t * sToken = TakeFromWindow ( p, m_dTail + PlainAscii_c::WINDOW - iLeft );
	// The step over the separator would pass the end when the word is the last thing in the text.
	m_pCur = std::min ( m_pCur, m_pBufferEnd );
	return sToken;
}

/// Takes letters that need no closer look, of one or two bytes each. Returns the word when it ends in a plain
/// separator; otherwise the common loop goes on where this one stopped.
template <bool IS_QUERY> template <bool IS_BLEND> inline uint8_t * CVexTokenizer_UTF8<IS_QUERY>::TakeLetters ()
{
	const PlainAscii_c & tPlain = m_tLC.GetPlainAscii ();
	const uint8_t * p = m_pCur;
	uint8_t * pOut = m_pAccum;
	// a character of two bytes may need them both
	int iRoom = std::min ( VEX_MAX_WORD_LEN - m_iAccum, ( MAX_USED_BYTES + 1 - int ( pOut - m_sAccum ) ) / 2 );
	for ( ; iRoom > 0 && p < m_pBufferEnd; iRoom-- )
	{
		if ( tPlain.IsLetter ( *p ) )
			*pOut++ = tPlain.Fold ( *p++ );
		else
		{
			// Only a well-formed pair passes: a lead byte from C2 to DF and a byte of the form
			// 10xxxxxx. D0 90 gives 0x10 << 6 | 0x10, which is U+410.
			if ( *p < 0xC2 || *p > 0xDF || m_pBufferEnd - p < 2 || ( p[1] & 0xC0 ) != 0x80 )
				break;
			const int iCode = m_tLC.ToLower ( ( *p & 0x1F ) << 6 | ( p[1] & 0x3F ) );
			// Flags lie above the bits of a code point, so these two comparisons turn away
			// separators, flagged codes and those that need three bytes.
			if ( iCode < '@' || iCode >= 0x800 )
				break;
			pOut += vexUTF8Encode ( pOut, iCode );
			p += 2;
		}
		m_iAccum++;
	}
	if ( p == m_pCur )
		return nullptr;

	// The accumulator may hold the beginning of the word already, when the common loop took a
	// character in its midst.
	if ( m_pAccum == m_sAccum )
		m_pTokenStart = m_pCur;
	m_pAccum = pOut;
	m_pCur = p;
	m_bBoundary = false;
	m_bNonBlended = true;
	// the end of a blended token is noticed at a separator
	if ( MayBeginException ( m_pTokenStart ) || ( IS_BLEND && ( m_bBlended || m_pBlendEnd ) ) || p == m_pBufferEnd ||
		 !tPlain.IsSeparator ( *p ) || m_iAccum < m_tSettings.m_iMinWordLen )
		return nullptr;
	FlushAccum ();
	m_pTokenEnd = p;
	m_pCur = p + 1;
	m_bBlendedPart = m_bNonBlended = false;
	return m_sAccum;
}

/// Closes the word before pCur. Null when there is none to return.
template <bool IS_QUERY>
template <bool IS_BLEND>
uint8_t * CVexTokenizer_UTF8<IS_QUERY>::TakeWord ( const uint8_t * pCur )
{
	// GetMarks() tells of a full stop that documents may lack
	const bool bStop = IS_QUERY && m_bDetectSentences && m_iAccum && m_pAccum[-1] == '.' && IsLastWord ( pCur );
	m_iAccum -= bStop;
	m_pAccum -= bStop;
	const uint8_t * pAccumEnd = m_pAccum;
	FlushAccum ();
	// Exceptions are tried before blending and the length check, so a listed word may be shorter
	// than the minimum.
	if ( m_pExceptions && CheckException ( m_pTokenStart ? m_pTokenStart : pCur, pCur ) )
		return m_sAccum;
	if constexpr ( IS_BLEND )
		if ( !BlendAdjust ( pCur ) )
		{
			m_pTokenStart = nullptr;
			return nullptr;
		}
	if ( !IsKept ( pAccumEnd, pCur ) )
	{
		DropShortWord ();
		return nullptr;
	}
	m_pTokenEnd = pCur;
	return IS_BLEND && m_bBlended ? GetBlendedVariant () : m_sAccum;
}

/// A special character is a token of its own.
template <bool IS_QUERY> uint8_t * CVexTokenizer_UTF8<IS_QUERY>::TakeSpecial ( const uint8_t * pCur, int iCode )
{
	// The accumulator must be empty: DoGetToken() returns or drops a word before it comes here.
	m_pTokenStart = pCur;
	m_pTokenEnd = m_pCur;
	AccumCodepoint ( iCode & FLAG_CODEPOINT_MASK );
	FlushAccum ();
	if ( m_pExceptions && CheckException ( pCur, pCur ) )
		return m_sAccum;
	m_bWasSpecial = !( iCode & FLAG_CODEPOINT_NGRAM );
	// A sentence mark is part of the text, so it doesn't move the end of the last operator.
	if ( m_bWasSpecial && *m_sAccum != MAGIC_CODE_SENTENCE )
		m_pOperatorEnd = m_pTokenEnd;
	BlendAdjust ( pCur );
	return m_sAccum;
}

template <bool IS_QUERY> template <bool IS_BLEND> uint8_t * CVexTokenizer_UTF8<IS_QUERY>::DoGetToken ()
{
	if constexpr ( IS_BLEND )
	{
		// Variants of a blended token still due come before any further text.
		if ( m_bBlendAdd )
			if ( uint8_t * sVariant = GetBlendedVariant () )
				return sVariant;
		if ( m_pCur >= m_pBlendEnd )
			m_pBlendEnd = nullptr; // the last part was an exception
		m_bBlendedPart = m_pBlendEnd != nullptr;
	}
	m_pTokenStart = nullptr;

	// a query counts text that can't give a token as a skipped word
	bool bGotNonToken = !IS_QUERY || m_bPhrase;
	bool bGotSoft = false;

	while ( true )
	{
		if constexpr ( !IS_QUERY )
			if ( uint8_t * sToken = TakeLetters<IS_BLEND> () )
				return sToken;

		const uint8_t * const pCur = m_pCur;
		int iCodepoint = GetCodepoint ();
		int iCode = m_tLC.ToLower ( iCodepoint );
		// The character behind a backslash is read in its place, and ReadSign() learns that it was
		// escaped.
		const bool bEscaped = IS_QUERY && iCodepoint == '\\';
		if constexpr ( IS_QUERY )
			if ( bEscaped )
			{
				iCodepoint = GetCodepoint ();
				iCode = m_tLC.ToLower ( iCodepoint );
			}

		if ( iCode < 0 )
		{
			uint8_t * sLast = TakeWord<IS_BLEND> ( pCur );
			if ( sLast || m_pCur >= m_pBufferEnd )
				return sLast;
			continue; // a blended word was too short, but an exception among its parts need not be
		}

		if constexpr ( IS_QUERY )
			iCode = ReadSign ( iCode, iCodepoint, bEscaped, pCur );
		else if ( m_bDetectSentences )
			iCode = CodepointArbitrationI ( iCode, m_pCur );

		// The word goes on as if the character weren't there, since neither the accumulator nor
		// the boundary is touched.
		if ( iCode & FLAG_CODEPOINT_IGNORE )
			continue;

		if constexpr ( IS_BLEND )
			if ( iCode & FLAG_CODEPOINT_BLEND )
			{
				// Blended text is read twice. With & blended, the first pass over "a&b" keeps it
				// whole and notes where it starts; in the second, & has the code 0 and parts a
				// from b.
				if ( m_pBlendEnd )
					iCode = 0; // it separates the parts
				else
				{
					m_bBlended = true;
					m_pBlendStart = m_iAccum ? m_pTokenStart : pCur;
				}
			}

		if constexpr ( IS_QUERY )
			if ( !bGotNonToken && !m_iAccum )
			{
				const bool bSpace = vexIsBlank ( iCodepoint );
				const bool bPunct = iCodepoint > ' ' && iCodepoint < 0x7F && !isalnum ( iCodepoint );
				// Takes two steps: a character that is no word, then a blank or an operator behind
				// it. In "§ cat", with no entry for §, the sign sets bGotSoft and the blank counts
				// one skipped word. More than one is never counted here per call.
				if ( !bGotSoft )
					bGotSoft = ( iCode & FLAG_CODEPOINT_BLEND ) || ( !iCode && !bSpace && !bPunct );
				else if ( bSpace || ( iCode & FLAG_CODEPOINT_SPECIAL ) )
				{
					m_iOvershortCount++;
					bGotNonToken = true;
				}
			}

		// a boundary counts only before a separator
		if ( m_bBoundary && !iCode )
		{
			m_bTokenBoundary = true;
			// One byte before the separator: in "a. b" the blank is at 2, so the boundary is at 1.
			m_iBoundaryOffset = int ( pCur - m_pBuffer ) - 1;
		}
		m_bBoundary = ( iCode & FLAG_CODEPOINT_BOUNDARY ) != 0;

		uint8_t * sToken = nullptr;
		if ( !iCode || m_bBoundary )
			sToken = TakeWord<IS_BLEND> ( pCur );
		else if ( iCode & FLAG_CODEPOINT_SPECIAL )
		{
			if ( m_iAccum )
			{
				// the word comes first, the character is read again
				m_pCur = pCur;
				// A short word dropped below is counted by DropShortWord(), so the character read
				// again must not add another.
				bGotNonToken = true;
				sToken = TakeWord<IS_BLEND> ( pCur );
			}
			else
				sToken = TakeSpecial ( pCur, iCode );
		}
		else
		{
			if constexpr ( IS_BLEND )
			{
				// A modifier at the start of a query word doesn't count as a character outside
				// blending.
				bool bModifier = IS_QUERY && !m_iAccum && vexIsModifier ( iCode & FLAG_CODEPOINT_MASK );
				m_bNonBlended |= !( iCode & FLAG_CODEPOINT_BLEND ) && !bModifier;
			}
			if ( !m_iAccum )
				m_pTokenStart = pCur;
			AccumCodepoint ( iCode & FLAG_CODEPOINT_MASK );
		}
		if ( sToken )
			return sToken;
	}
}

template class CVexTokenizer_UTF8<false>;
template class CVexTokenizer_UTF8<true>;
// Instantiating the class leaves out its member templates. The variant without blending comes in
// through GetToken(), this one has to be named for other units to link to it.
template uint8_t * CVexTokenizer_UTF8<false>::DoGetToken<true> ();
template uint8_t * CVexTokenizer_UTF8<true>::DoGetToken<true> ();

static IVexTokenizer * CreateTokenizer ( bool bNgram )
{
	// The caller owns the result. It is for documents; a tokenizer for queries comes from its
	// Clone().
	auto * pTokenizer = new CVexTokenizer_UTF8<false> ( bNgram );
	CVexString sError;
	pTokenizer->SetCaseFolding ( DEFAULT_CHARSET, sError );
	return pTokenizer;
}

IVexTokenizer * vexCreateUTF8Tokenizer ()
{
	return CreateTokenizer ( false );
}

IVexTokenizer * vexCreateUTF8NgramTokenizer ()
{
	return CreateTokenizer ( true );
}
