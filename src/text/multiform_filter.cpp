// Applies the wordforms that replace several words or give several words. It reads as far ahead as the longest rule
// needs.

#include "text/dictionary/wordforms.h"
#include "text/token_filter.h"

#include <strings.h>

namespace
{
/// So many tokens stay behind the current one before they are dropped.
constexpr int MAX_PASSED = 64;

/// A token of the inner tokenizer with all that is known of it.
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

	const char * GetText () const { return reinterpret_cast<const char *> ( m_sToken ); }
	bool IsPlain () const { return !m_bBlended && !m_bBlendedPart; }
	bool IsPart () const { return m_bBlendedPart && !m_bBlended; }
	void Replace ( const CVexNormalForm & tForm )
	{
		vexCopyToken ( m_sToken, tForm.m_sForm.scstr () );
		m_iTokenLen = tForm.m_iLengthCP;
	}
};

class CVexMultiformTokenizer final : public CVexTokenFilter
{
public:
	CVexMultiformTokenizer ( IVexTokenizer * pTokenizer, const CVexMultiformContainer * pContainer )
		: CVexTokenFilter ( pTokenizer ),
		  m_pContainer ( CVexRefcountedPtr<const CVexMultiformContainer>::Share ( pContainer ) )
	{
		m_dStored.Reserve ( pContainer->m_iMaxTokens + 6 );
	}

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
	void EnableTokenizedMultiformTracking () override { m_bTracking = true; }

	uint8_t * GetToken () override;

	int GetLastTokenLen () const override { return Ask ( &StoredToken_t::m_iTokenLen, m_iLastTokenLen ); }
	bool GetBoundary () override { return Ask ( &StoredToken_t::m_bBoundary, m_bTokenBoundary ); }
	bool WasTokenSpecial () override { return Ask ( &StoredToken_t::m_bSpecial, m_bWasSpecial ); }
	int GetOvershortCount () override { return Ask ( &StoredToken_t::m_iOvershortCount, m_iOvershortCount ); }
	bool TokenIsBlended () const override { return Ask ( &StoredToken_t::m_bBlended, m_bBlended ); }
	bool TokenIsBlendedPart () const override { return Ask ( &StoredToken_t::m_bBlendedPart, m_bBlendedPart ); }
	const char * GetTokenStart () const override
	{
		return Ask ( &StoredToken_t::m_pTokenStart, CVexTokenFilter::GetTokenStart () );
	}
	const char * GetTokenEnd () const override
	{
		return Ask ( &StoredToken_t::m_pTokenEnd, CVexTokenFilter::GetTokenEnd () );
	}
	const char * GetBufferPtr () const override
	{
		return Ask ( &StoredToken_t::m_pBufferPtr, CVexTokenFilter::GetBufferPtr () );
	}
	uint8_t * GetTokenizedMultiform () override { return *m_sTokenized ? m_sTokenized : nullptr; }
	bool WasTokenMultiformDestination ( bool & bHead, int & iDestCount ) const override
	{
		if ( !m_pForm || std::max ( m_iDestination, 1 ) >= m_pForm->m_dNormalForm.GetLength () )
			return false;
		bHead = !m_iDestination;
		iDestCount = int ( m_pForm->m_dNormalForm.GetLength () );
		return true;
	}
	int SkipBlended () override
	{
		int iSkipped = 0;
		if ( HasCurrent () && !m_dStored[m_iStart].IsPlain () )
			for ( ; m_iStart + 1 < m_dStored.GetLength () && m_dStored[m_iStart + 1].IsPart (); m_iStart++ )
				iSkipped++;
		return iSkipped;
	}

	IVexTokenizer * Clone ( EVexTokenizerClone eMode ) const override
	{
		CVexRefcountedPtr<IVexTokenizer> pInner ( m_pTokenizer->Clone ( eMode ) );
		return CreateMultiformFilter ( pInner.Ptr (), m_pContainer.Ptr () );
	}
	/// Filters are alike only when they share their rules.
	uint64_t GetSettingsFNV () const override
	{
		return CVexTokenFilter::GetSettingsFNV () ^ reinterpret_cast<uintptr_t> ( m_pContainer.Ptr () );
	}

private:
	CVexRefcountedPtr<const CVexMultiformContainer> m_pContainer;
	vex::Vector_T<StoredToken_t> m_dStored;	 ///< the token just returned and those read ahead
	int m_iStart = 0;						 ///< the one just returned
	const CVexMultiform * m_pForm = nullptr; ///< a rule whose destinations are being returned
	int m_iDestination = 0;					 ///< the one just returned
	bool m_bTracking = false;
	uint8_t m_sTokenized[VEX_TOKEN_BUFFER] = {}; ///< the source words of the rule just applied

	bool HasCurrent () const { return m_iStart < m_dStored.GetLength (); }
	/// What is known of the token just returned.
	template <typename T> T Ask ( T StoredToken_t::*pMember, T tWithoutToken ) const
	{
		return HasCurrent () ? m_dStored[m_iStart].*pMember : tWithoutToken;
	}
	void Forget ()
	{
		m_pForm = nullptr;
		m_dStored.Resize ( 0 );
		m_iStart = 0;
	}
	bool Store ();
	int CountWords ( int iMaxTokens );
	int CountParts () const;
	const CVexMultiform * FindForm ( const CVexMultiforms & tForms, int iWords, int iFirst, bool bWhole ) const;
	void Track ( int iFirst, int iLast );
};

/// Reads one more token. False at the end of the text.
bool CVexMultiformTokenizer::Store ()
{
	const uint8_t * sToken = m_pTokenizer->GetToken ();
	if ( !sToken )
		return false;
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
	return true;
}

/// Counts the plain words from the current one on, and reads ahead for them. A blended word ends the count, and is read
/// whole.
int CVexMultiformTokenizer::CountWords ( int iMaxTokens )
{
	int iWords = 1;
	bool bInBlended = false;
	for ( int i = m_iStart + 1; iWords <= iMaxTokens || bInBlended; i++ )
	{
		if ( i == m_dStored.GetLength () && !Store () )
			break;
		if ( !m_dStored[i].IsPlain () )
			bInBlended = true;
		else if ( bInBlended )
			break;
		else
			iWords++;
	}
	return iWords;
}

/// Counts the parts of the current blended word.
int CVexMultiformTokenizer::CountParts () const
{
	int iParts = 0;
	while ( m_iStart + 1 + iParts < m_dStored.GetLength () && m_dStored[m_iStart + 1 + iParts].IsPart () )
		iParts++;
	return iParts;
}

/// The first rule that fits the iWords words from iFirst on; with bWhole it must take all of them.
const CVexMultiform * CVexMultiformTokenizer::FindForm (
	const CVexMultiforms & tForms, int iWords, int iFirst, bool bWhole ) const
{
	// a rule for a single word needs none behind it
	if ( tForms.m_iMinTokens && iWords > 1 && !m_pContainer->MayGoOn ( tForms, m_dStored[iFirst + 1].GetText () ) )
		return nullptr;
	for ( const CVexMultiform & tForm : tForms.m_dForms )
	{
		const int iTokens = int ( tForm.m_dTokens.GetLength () );
		if ( iTokens >= iWords || ( bWhole && iTokens + 1 != iWords ) )
			continue;
		int i = 0;
		for ( ; i < iTokens; i++ )
		{
			const char * sToken = m_dStored[iFirst + 1 + i].GetText ();
			const char * sWanted = tForm.m_dTokens[i].scstr ();
			if ( *sToken != *sWanted || strcasecmp ( sToken, sWanted ) != 0 )
				break;
		}
		if ( i == iTokens )
			return &tForm;
	}
	return nullptr;
}

void CVexMultiformTokenizer::Track ( int iFirst, int iLast )
{
	CVexString sTokens = m_dStored[iFirst].GetText ();
	for ( int i = iFirst + 1; i <= iLast; i++ )
		sTokens = vexFormat ( "%s %s", sTokens.cstr (), m_dStored[i].GetText () );
	vexCopyToken ( m_sTokenized, sTokens.cstr () );
}

uint8_t * CVexMultiformTokenizer::GetToken ()
{
	if ( m_pForm )
	{
		if ( ++m_iDestination < m_pForm->m_dNormalForm.GetLength () )
		{
			m_dStored[m_iStart].Replace ( m_pForm->m_dNormalForm[m_iDestination] );
			return m_dStored[m_iStart].m_sToken;
		}
		m_pForm = nullptr;
	}

	*m_sTokenized = '\0';
	m_iStart++;
	if ( m_iStart == MAX_PASSED )
	{
		std::copy ( m_dStored.begin () + m_iStart, m_dStored.end (), m_dStored.begin () );
		m_dStored.Resize ( m_dStored.GetLength () - m_iStart );
		m_iStart = 0;
	}
	if ( m_iStart >= m_dStored.GetLength () )
	{
		Forget ();
		if ( !Store () )
			return nullptr;
		// a blended word is looked up by its parts
		while ( !m_dStored.Last ().IsPlain () && Store () )
			;
	}

	const bool bBlended = m_dStored[m_iStart].m_bBlended;
	const int iFirst = m_iStart + bBlended;
	if ( m_dStored[m_iStart].IsPart () || ( bBlended && !CountParts () ) )
		return m_dStored[m_iStart].m_sToken;
	const CVexMultiforms * pForms = m_pContainer->Find ( m_dStored[iFirst].GetText () );
	if ( !pForms )
		return m_dStored[m_iStart].m_sToken;
	const int iWords = bBlended ? CountParts () : CountWords ( pForms->m_iMaxTokens );
	const CVexMultiform * pForm = FindForm ( *pForms, iWords, iFirst, bBlended );
	if ( !pForm )
		return m_dStored[m_iStart].m_sToken;

	const int iLast = iFirst + int ( pForm->m_dTokens.GetLength () );
	if ( m_bTracking )
		Track ( iFirst, iLast );
	if ( !bBlended )
	{
		const char * pTokenStart = m_dStored[m_iStart].m_pTokenStart;
		m_iStart = iLast;
		StoredToken_t & tLast = m_dStored[m_iStart];
		tLast.m_pTokenStart = pTokenStart;
		tLast.m_bBoundary = tLast.m_bSpecial = tLast.m_bBlended = tLast.m_bBlendedPart = false;
		if ( pForm->m_dNormalForm.GetLength () > 1 )
		{
			m_pForm = pForm;
			m_iDestination = 0;
		}
	}
	m_dStored[m_iStart].Replace ( pForm->m_dNormalForm[0] );
	return m_dStored[m_iStart].m_sToken;
}
} // namespace

IVexTokenizer * IVexTokenizer::CreateMultiformFilter (
	IVexTokenizer * pTokenizer, const CVexMultiformContainer * pContainer )
{
	if ( pContainer )
		return new CVexMultiformTokenizer ( pTokenizer, pContainer );
	pTokenizer->AddRef ();
	return pTokenizer;
}
