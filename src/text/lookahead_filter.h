// The base of token filters that look at the words behind the current one.

#pragma once

#include "text/token_filter.h"

/// A token with all that is known of it.
struct StoredToken_t
{
	uint8_t m_sToken[VEX_TOKEN_BUFFER];
	const char * m_pTokenStart;
	const char * m_pTokenEnd;
	const char * m_pBufferPtr;
	int m_iTokenLen;
	int m_iOvershortCount;
	bool m_bBoundary;
	bool m_bSpecial;
	bool m_bBlended;
	bool m_bBlendedPart;
	bool m_bSharesPlace;
	WordMarks_t m_tMarks;

	const char * GetText () const { return reinterpret_cast<const char *> ( m_sToken ); }
	bool IsPlain () const { return !m_bBlended && !m_bBlendedPart; }
	bool IsPart () const { return m_bBlendedPart && !m_bBlended; }
	/// Marks of sentences, paragraphs and zones.
	bool IsMark () const { return *m_sToken < ' '; }
};

/// Keeps the tokens read ahead. While there is a current one, the questions about a token are answered for it; else
/// they go to the inner tokenizer, whose token was returned as it is.
class CVexLookaheadFilter : public CVexTokenFilter
{
public:
	void SetBuffer ( const uint8_t * pText, int iLength ) override
	{
		CVexTokenFilter::SetBuffer ( pText, iLength );
		Forget ();
	}
	void SetBufferPtr ( const char * sNewPtr ) override
	{
		Forget ();
		CVexTokenFilter::SetBufferPtr ( sNewPtr );
	}

	int GetLastTokenLen () const override
	{
		return HasCurrent () ? Current ().m_iTokenLen : m_pTokenizer->GetLastTokenLen ();
	}
	bool GetBoundary () override { return HasCurrent () ? Current ().m_bBoundary : m_pTokenizer->GetBoundary (); }
	bool WasTokenSpecial () override
	{
		return HasCurrent () ? Current ().m_bSpecial : m_pTokenizer->WasTokenSpecial ();
	}
	int GetOvershortCount () override
	{
		return HasCurrent () ? Current ().m_iOvershortCount : m_pTokenizer->GetOvershortCount ();
	}
	bool TokenIsBlended () const override
	{
		return HasCurrent () ? Current ().m_bBlended : m_pTokenizer->TokenIsBlended ();
	}
	bool TokenIsBlendedPart () const override
	{
		return HasCurrent () ? Current ().m_bBlendedPart : m_pTokenizer->TokenIsBlendedPart ();
	}
	bool TokenSharesPlace () const override
	{
		return HasCurrent () ? Current ().m_bSharesPlace : m_pTokenizer->TokenSharesPlace ();
	}
	WordMarks_t GetMarks () const override { return HasCurrent () ? Current ().m_tMarks : m_pTokenizer->GetMarks (); }
	const char * GetTokenStart () const override
	{
		return HasCurrent () ? Current ().m_pTokenStart : m_pTokenizer->GetTokenStart ();
	}
	const char * GetTokenEnd () const override
	{
		return HasCurrent () ? Current ().m_pTokenEnd : m_pTokenizer->GetTokenEnd ();
	}
	const char * GetBufferPtr () const override
	{
		return HasCurrent () ? Current ().m_pBufferPtr : m_pTokenizer->GetBufferPtr ();
	}
	uint8_t * GetBlendedPart () override
	{
		if ( !HasCurrent () )
			return m_pTokenizer->GetBlendedPart ();
		if ( Current ().IsPlain () )
			return nullptr;
		if ( m_iCurrent + 1 == m_dStored.GetLength () )
		{
			const uint8_t * sPart = m_pTokenizer->GetBlendedPart ();
			if ( !sPart )
				return nullptr;
			Store ( sPart );
		}
		StoredToken_t & tNext = m_dStored[m_iCurrent + 1];
		if ( !tNext.IsPart () )
			return nullptr;
		tNext.m_pTokenStart = Current ().m_pTokenStart;
		tNext.m_pTokenEnd = Current ().m_pTokenEnd;
		m_iCurrent++;
		return tNext.m_sToken;
	}

protected:
	vex::Vector_T<StoredToken_t> m_dStored; ///< some that were returned, the current one, and those read ahead
	int m_iCurrent = 0;

	using CVexTokenFilter::CVexTokenFilter;

	bool HasCurrent () const { return m_iCurrent < m_dStored.GetLength (); }
	const StoredToken_t & Current () const { return m_dStored[m_iCurrent]; }
	StoredToken_t & Current () { return m_dStored[m_iCurrent]; }
	virtual void Forget ()
	{
		m_dStored.Resize ( 0 );
		m_iCurrent = 0;
	}

	/// Goes to the next stored token, or forgets them all when there is none.
	void GoOn ()
	{
		m_iCurrent++;
		if ( !HasCurrent () )
		{
			m_dStored.Resize ( 0 );
			m_iCurrent = 0;
		}
		else if ( m_iCurrent == MAX_PASSED )
		{
			std::copy ( m_dStored.begin () + m_iCurrent, m_dStored.end (), m_dStored.begin () );
			m_dStored.Resize ( m_dStored.GetLength () - m_iCurrent );
			m_iCurrent = 0;
		}
	}
	/// Keeps the token that the inner tokenizer has just returned.
	void Store ( const uint8_t * sToken )
	{
		StoredToken_t & tStored = m_dStored.Add ();
		vexCopyToken ( tStored.m_sToken, reinterpret_cast<const char *> ( sToken ) );
		tStored.m_pTokenStart = m_pTokenizer->GetTokenStart ();
		tStored.m_pTokenEnd = m_pTokenizer->GetTokenEnd ();
		tStored.m_pBufferPtr = m_pTokenizer->GetBufferPtr ();
		tStored.m_iTokenLen = m_pTokenizer->GetLastTokenLen ();
		tStored.m_iOvershortCount = m_pTokenizer->GetOvershortCount ();
		tStored.m_bBoundary = m_pTokenizer->GetBoundary ();
		tStored.m_bSpecial = m_pTokenizer->WasTokenSpecial ();
		tStored.m_bBlended = m_pTokenizer->TokenIsBlended ();
		tStored.m_bBlendedPart = m_pTokenizer->TokenIsBlendedPart ();
		tStored.m_bSharesPlace = m_pTokenizer->TokenSharesPlace ();
		tStored.m_tMarks = m_pTokenizer->GetMarks ();
	}
	/// True when there is an i-th stored token, which is read if need be. False at the end of the text.
	bool Reach ( int64_t i )
	{
		if ( i < m_dStored.GetLength () )
			return true;
		const uint8_t * sToken = m_pTokenizer->GetToken ();
		if ( sToken )
			Store ( sToken );
		return sToken != nullptr;
	}

private:
	/// So many tokens stay before the current one until they are dropped.
	static constexpr int MAX_PASSED = 64;
};
