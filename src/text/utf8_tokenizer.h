// The tokenizers of UTF-8 text, for documents and for queries. One loop serves both, compiled apart with and without
// blended characters.

#pragma once

#include "text/exceptions_trie.h"
#include "text/tokenizer.h"

#include <memory>
#include <new>

/// Final, so that a loop over the concrete type has its questions about tokens inlined.
template <bool IS_QUERY> class CVexTokenizer_UTF8 final : public IVexTokenizer
{
public:
	/// The character table is empty: SetCaseFolding() fills it. Only an n-gram tokenizer heeds SetNgramChars().
	explicit CVexTokenizer_UTF8 ( bool bNgram = false ) : m_bNgram ( bNgram ) {}

	// Each query has a tokenizer for a moment. The thread keeps its memory for the next one: among the small pieces of
	// stored queries, which stay, each would leave a hole of 8 KB.
	static void * operator new ( size_t uSize, std::align_val_t eAlign );
	static void operator delete ( void * pBlock, std::align_val_t eAlign );

	bool SetCaseFolding ( const char * sConfig, CVexString & sError ) override;
	bool SetBlendChars ( const char * sConfig, CVexString & sError ) override;
	bool SetNgramChars ( const char * sConfig, CVexString & sError ) override;
	bool EnableSentenceIndexing ( CVexString & sError ) override;
	bool LoadSynonyms ( const char * sFilename, const CVexEmbeddedFiles * pFiles, CVexString & sError ) override;
	void WriteSynonyms ( CVexWriter & tWriter ) const override;

	void SetBuffer ( const uint8_t * pText, int iLength ) override;
	uint8_t * GetToken () override
	{
		BeginToken ();
		if constexpr ( !IS_QUERY )
			if ( uint8_t * sToken = TakePlainWord () )
				return sToken;
		return m_bHasBlend ? GetTokenOrPart () : DoGetToken<false> ();
	}
	/// For documents: takes the next words at once, as many as need no questions: each lies one place behind the one
	/// before it, with nothing skipped between them. Returns their number; GetToken() goes on behind them.
	int TakePlainWords ( ShortToken_t * pTokens, int iRoom )
	{
		if ( m_pExceptions || m_tSettings.m_iMinWordLen > 1 || IsInsideToken () )
			return 0;
		return m_tLC.GetPlainAscii ().TakeWords ( m_pCur, m_pBufferEnd, pTokens, iRoom );
	}
	void SetPhrase ( bool bPhrase ) override { m_bPhrase = bPhrase; }
	bool WasTokenMultiformDestination ( bool &, int & ) const override { return false; }
	uint8_t * GetBlendedPart () override;
	WordMarks_t GetMarks () const override;
	const char * GetTokenStart () const override { return reinterpret_cast<const char *> ( m_pTokenStart ); }
	const char * GetTokenEnd () const override { return reinterpret_cast<const char *> ( m_pTokenEnd ); }
	const char * GetBufferPtr () const override { return reinterpret_cast<const char *> ( m_pCur ); }
	const char * GetBufferEnd () const override { return reinterpret_cast<const char *> ( m_pBufferEnd ); }
	void SetBufferPtr ( const char * sNewPtr ) override;

	int GetCodepointLength ( int iCode ) const override;
	int GetMaxCodepointLength () const override { return m_tLC.GetMaxCodepointLength (); }
	IVexTokenizer * Clone ( EVexTokenizerClone eMode ) const override;
	uint64_t GetSettingsFNV () const override;

private:
	template <bool> friend class CVexTokenizer_UTF8;

	void BeginToken ()
	{
		m_bWasSpecial = m_bBlended = m_bTokenBoundary = m_bWasSynonym = m_bSharesPlace = false;
		m_iOvershortCount = 0;
	}
	/// A boundary and the end of a blended token are noticed at the next separator.
	bool IsInsideToken () const { return m_bBoundary || m_pBlendEnd || m_bBlendAdd; }
	/// The next token when it is a word of plain ASCII letters between plain separators. Most are, so this is inline.
	uint8_t * TakePlainWord ()
	{
		if ( IsInsideToken () )
			return nullptr;
		const uint8_t * p = m_pCur;
		while ( p < m_pBufferEnd && m_tLC.GetPlainAscii ().IsSeparator ( *p ) && !MayBeginException ( p ) )
			p++;
		m_pCur = p;
		if ( p < m_pBufferEnd && MayBeginException ( p ) )
			return nullptr;
		return m_pBufferEnd - p > PlainAscii_c::WINDOW ? TakeFromWindow ( p, p ) : TakeFromTail ( p );
	}
	/// The window holds the text from p on. That is no member here: each byte written could change a member, and the
	/// next word would wait for it (12 ns a word in place of 8).
	uint8_t * TakeFromWindow ( const uint8_t * p, const uint8_t * pWindow )
	{
		const PlainAscii_c & tPlain = m_tLC.GetPlainAscii ();
		const int iLength = tPlain.FoldWord ( pWindow, m_sAccum );
		if ( !tPlain.IsSeparator ( pWindow[iLength] ) || iLength < m_tSettings.m_iMinWordLen )
			return nullptr;
		m_sAccum[PlainAscii_c::WINDOW] = '\0'; // a shorter word has its zeros
		m_iLastTokenLen = iLength;
		m_pTokenStart = p;
		m_pTokenEnd = p + iLength;
		m_pCur = p + iLength + 1;
		m_bBlendedPart = false;
		return m_sAccum;
	}
	uint8_t * TakeFromTail ( const uint8_t * p );
	bool MayBeginException ( const uint8_t * p ) const { return m_pExceptions && m_pExceptions->GetFirst ( *p ) >= 0; }

	const uint8_t * m_pBuffer = nullptr;
	const uint8_t * m_pBufferEnd = nullptr;
	const uint8_t * m_pCur = nullptr;
	const uint8_t * m_pTokenStart = nullptr;
	const uint8_t * m_pTokenEnd = nullptr;
	alignas ( 2 * PlainAscii_c::WINDOW )
		uint8_t m_dTail[2 * PlainAscii_c::WINDOW] = {}; ///< the last window of the text, and zeros

	uint8_t m_sAccum[VEX_TOKEN_BUFFER] = {};
	uint8_t * m_pAccum = m_sAccum;
	int m_iAccum = 0; ///< code points in the accumulator

	uint8_t m_sBlendAccum[VEX_TOKEN_BUFFER]; ///< the blended token from which variants are cut
	int m_iBlendNormalStart = -1;			 ///< its first character that is not for blending
	int m_iBlendNormalEnd = -1;				 ///< the end of the last one
	bool m_bHasBlend = false;
	const uint8_t * m_pBlendStart = nullptr; ///< a blended token whose parts are still to come
	const uint8_t * m_pBlendEnd = nullptr;	 ///< the end of the one whose parts are coming
	bool m_bBeforeParts = false;			 ///< a blended token was returned, but none of its parts

	std::shared_ptr<const ExceptionsTrie_c> m_pExceptions; ///< clones have the same
	bool m_bNgram;

	// only for queries
	int m_dDocumentEntries[128] = {}; ///< of the character table, without the roles of queries
	bool m_bPhrase = false;
	const uint8_t * m_pOperatorEnd = nullptr; ///< of the last one

	template <bool IS_BLEND> uint8_t * DoGetToken ();
	template <bool IS_BLEND> uint8_t * TakeLetters ();
	template <bool IS_BLEND> uint8_t * TakeWord ( const uint8_t * pCur );
	uint8_t * TakeSpecial ( const uint8_t * pCur, int iCode );
	void DropShortWord ();
	int Decode ( const uint8_t *& pText ) const;
	int GetCodepoint ();
	void AccumCodepoint ( int iCode );
	void FlushAccum ();
	bool IsKept ( const uint8_t * pAccumEnd, const uint8_t * pEnd ) const;

	uint8_t * GetTokenOrPart ();
	bool BlendAdjust ( const uint8_t * pPosition );
	void PrepareVariants ();
	uint8_t * GetBlendedVariant ();

	static constexpr int SENTENCE_MARK = int ( FLAG_CODEPOINT_SPECIAL ) | MAGIC_CODE_SENTENCE;
	/// An entry without its role as a special character.
	static int GetPlainEntry ( int iCode )
	{
		const bool bPureSpecial = ( iCode & ~int ( FLAG_CODEPOINT_MASK ) ) == int ( FLAG_CODEPOINT_SPECIAL );
		return bPureSpecial ? 0 : iCode & ~int ( FLAG_CODEPOINT_SPECIAL | FLAG_CODEPOINT_DUAL );
	}
	int GetDocumentEntry ( int iCodepoint ) const
	{
		return size_t ( iCodepoint ) < std::size ( m_dDocumentEntries ) ? m_dDocumentEntries[iCodepoint]
																		: m_tLC.ToLower ( iCodepoint );
	}
	int CodepointArbitrationI ( int iCode, const uint8_t * pBehind, bool bEscaped = false ) const;
	/// What documents make of a character. The text goes on at pBehind.
	int GetTextEntry ( int iCodepoint, const uint8_t * pBehind, bool bEscaped ) const
	{
		int iEntry = GetDocumentEntry ( iCodepoint );
		if ( m_bDetectSentences && ( iEntry = CodepointArbitrationI ( iEntry, pBehind, bEscaped ) ) == SENTENCE_MARK )
			return iEntry;
		return GetPlainEntry ( iEntry );
	}
	bool CheckException ( const uint8_t * pStart, const uint8_t * pCur );

	// query_signs.cpp
	enum class Sign_e
	{
		TEXT,	   ///< what documents have
		OPERATOR,  ///< a token of its own
		WILDCARD,  ///< a letter of its word
		FIELD_END, ///< belongs to the word before it
		WEIGHT	   ///< so does this
	};
	const uint8_t * ReadWeight ( const uint8_t * pText, float * pWeight = nullptr ) const;
	Sign_e GetSign ( int iEntry, int iSign, const uint8_t * pSign ) const;
	int ReadSign ( int iCode, int iCodepoint, bool bEscaped, const uint8_t * pCur );
	int DecodeEscaped ( const uint8_t *& pText, bool * pEscaped = nullptr ) const;
	int GetBefore ( const uint8_t * pText ) const;
	int GetNext ( const uint8_t * pText ) const;
	bool IsLetter ( int iCodepoint ) const;
	bool BeginsWord ( int iEntry ) const;
	bool IsBeforeText ( const uint8_t * pText ) const;
	bool IsBeforeLetter ( const uint8_t * pText ) const;
	bool IsLastWord ( const uint8_t * pText ) const;
};
