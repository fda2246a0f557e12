// The base of the tokenizers that wrap another one and change its tokens.

#pragma once

#include "base/whole_characters.h"
#include "text/tokenizer.h"

/// Passes on the set-up, the text and the place in it. What is asked about a token is answered for the filter's own
/// tokens: it is 0 and false unless the filter says more.
class CVexTokenFilter : public IVexTokenizer
{
public:
	// Without this override the base version would fill the m_tLC of the filter itself, and the
	// wrapped tokenizer would go on with its old characters. In a stack of filters the call goes
	// down level by level to a tokenizer that does the work itself.
	bool SetCaseFolding ( const char * sConfig, CVexString & sError ) override
	{
		return m_pTokenizer->SetCaseFolding ( sConfig, sError );
	}
	void AddPlainChar ( char c ) override { m_pTokenizer->AddPlainChar ( c ); }
	void AddSpecials ( const char * sSpecials ) override { m_pTokenizer->AddSpecials ( sSpecials ); }
	bool SetIgnoreChars ( const char * sIgnored, CVexString & sError ) override
	{
		return m_pTokenizer->SetIgnoreChars ( sIgnored, sError );
	}
	bool SetNgramChars ( const char * sConfig, CVexString & sError ) override
	{
		return m_pTokenizer->SetNgramChars ( sConfig, sError );
	}
	void SetNgramLen ( int iLen ) override { m_pTokenizer->SetNgramLen ( iLen ); }
	bool LoadSynonyms ( const char * sFilename, const CVexEmbeddedFiles * pFiles, CVexString & sError ) override
	{
		return m_pTokenizer->LoadSynonyms ( sFilename, pFiles, sError );
	}
	void WriteSynonyms ( CVexWriter & tWriter ) const override { m_pTokenizer->WriteSynonyms ( tWriter ); }
	bool SetBoundary ( const char * sConfig, CVexString & sError ) override
	{
		return m_pTokenizer->SetBoundary ( sConfig, sError );
	}
	void Setup ( const CVexTokenizerSettings & tSettings ) override { m_pTokenizer->Setup ( tSettings ); }
	const CVexTokenizerSettings & GetSettings () const override { return m_pTokenizer->GetSettings (); }
	const CVexSavedFile & GetSynFileInfo () const override { return m_pTokenizer->GetSynFileInfo (); }
	// The flag for sentences is set in the wrapped tokenizer as well, so it must not be looked for
	// in the filter's own members.
	bool EnableSentenceIndexing ( CVexString & sError ) override
	{
		return m_pTokenizer->EnableSentenceIndexing ( sError );
	}
	bool EnableZoneIndexing ( CVexString & sError ) override { return m_pTokenizer->EnableZoneIndexing ( sError ); }

	// A filter that holds tokens read ahead has to override this and drop them, or words of the
	// last text would come out in the next one.
	void SetBuffer ( const uint8_t * pText, int iLength ) override { m_pTokenizer->SetBuffer ( pText, iLength ); }
	// a plugin deep in a chain of filters must hear of the fields
	bool SetFilterSchema ( const vex::Vector_T<const char *> & dFields, CVexString & sError ) override
	{
		return m_pTokenizer->SetFilterSchema ( dFields, sError );
	}
	bool SetFilterOptions ( const char * sOptions, CVexString & sError ) override
	{
		return m_pTokenizer->SetFilterOptions ( sOptions, sError );
	}
	void BeginField ( int iField ) override { m_pTokenizer->BeginField ( iField ); }
	void SetPhrase ( bool bPhrase ) override { m_pTokenizer->SetPhrase ( bPhrase ); }
	uint8_t * GetToken () override { return m_pTokenizer->GetToken (); }

	bool WasTokenMultiformDestination ( bool & bHead, int & iDestCount ) const override
	{
		return m_pTokenizer->WasTokenMultiformDestination ( bHead, iDestCount );
	}
	WordMarks_t GetMarks () const override { return m_pTokenizer->GetMarks (); }
	bool TokenSharesPlace () const override { return m_pTokenizer->TokenSharesPlace (); }
	uint8_t * GetBlendedPart () override { return m_pTokenizer->GetBlendedPart (); }
	// This and the end of the token hold only while the filter has not read past the token it gave
	// out last. One that looks ahead must keep the places itself, for the wrapped tokenizer then
	// tells of a later token.
	const char * GetTokenStart () const override { return m_pTokenizer->GetTokenStart (); }
	const char * GetTokenEnd () const override { return m_pTokenizer->GetTokenEnd (); }
	const char * GetBufferPtr () const override { return m_pTokenizer->GetBufferPtr (); }
	const char * GetBufferEnd () const override { return m_pTokenizer->GetBufferEnd (); }
	// Moves only the wrapped tokenizer. Tokens that a filter has already taken from it would still
	// come from before the jump, so such a filter must forget them here.
	void SetBufferPtr ( const char * sNewPtr ) override { m_pTokenizer->SetBufferPtr ( sNewPtr ); }

	int GetCodepointLength ( int iCode ) const override { return m_pTokenizer->GetCodepointLength ( iCode ); }
	int GetMaxCodepointLength () const override { return m_pTokenizer->GetMaxCodepointLength (); }
	const IVexTokenizer & GetInnermost () const override { return m_pTokenizer->GetInnermost (); }
	// A filter with settings of its own has to mix them in. Otherwise two chains that cut the same
	// text differently would have equal hashes.
	uint64_t GetSettingsFNV () const override { return m_pTokenizer->GetSettingsFNV (); }

protected:
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;

	/// Keeps a reference of its own.
	explicit CVexTokenFilter ( IVexTokenizer * pTokenizer )
		: m_pTokenizer ( CVexRefcountedPtr<IVexTokenizer>::Share ( pTokenizer ) )
	{
	}
};

/// Copies as much of a token as a token buffer takes, whole characters only.
inline int vexCopyToken ( uint8_t ( &dBuffer )[VEX_TOKEN_BUFFER], const char * sToken )
{
	// One byte stays free for the closing zero. If a character of several bytes would cross the
	// limit, it is left out whole, so the copy can be shorter than the limit.
	const int iLength = vexCutLength ( sToken, VEX_TOKEN_BUFFER - 1 );
	memcpy ( dBuffer, sToken, size_t ( iLength ) );
	dBuffer[iLength] = '\0';
	return iLength;
}
