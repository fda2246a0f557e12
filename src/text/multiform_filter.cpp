// Applies the wordforms that replace several words or give several words. It reads as far ahead as the longest rule
// needs.

#include "text/dictionary/wordforms.h"
#include "text/lookahead_filter.h"

#include <strings.h>

namespace
{
const char * GetChars ( const uint8_t * sToken )
{
	return reinterpret_cast<const char *> ( sToken );
}

class CVexMultiformTokenizer final : public CVexLookaheadFilter
{
public:
	CVexMultiformTokenizer ( IVexTokenizer * pTokenizer, const CVexMultiformContainer * pContainer )
		: CVexLookaheadFilter ( pTokenizer ),
		  m_pContainer ( CVexRefcountedPtr<const CVexMultiformContainer>::Share ( pContainer ) )
	{
		m_dStored.Reserve ( pContainer->m_iMaxTokens + 6 );
	}

	void EnableTokenizedMultiformTracking () override { m_bTracking = true; }

	uint8_t * GetToken () override;

	uint8_t * GetTokenizedMultiform () override { return *m_sTokenized ? m_sTokenized : nullptr; }
	bool WasTokenMultiformDestination ( bool & bHead, int & iDestCount ) const override
	{
		if ( !m_pForm || std::max ( m_iDestination, 1 ) >= m_pForm->m_dNormalForm.GetLength () )
			return false;
		bHead = !m_iDestination;
		iDestCount = int ( m_pForm->m_dNormalForm.GetLength () );
		return true;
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
	const CVexMultiform * m_pForm = nullptr; ///< a rule whose destinations are being returned
	int m_iDestination = 0;					 ///< the one just returned
	bool m_bTracking = false;
	uint8_t m_sTokenized[VEX_TOKEN_BUFFER] = {}; ///< the source words of the rule just applied
	vex::Vector_T<int> m_dWords;				 ///< those that a rule may take now, in m_dStored

	void Forget () override
	{
		m_pForm = nullptr;
		CVexLookaheadFilter::Forget ();
	}
	static void Replace ( StoredToken_t & tToken, const CVexNormalForm & tForm )
	{
		vexCopyToken ( tToken.m_sToken, tForm.m_sForm.scstr () );
		tToken.m_iTokenLen = tForm.m_iLengthCP;
		tToken.m_tMarks.m_bFullStop = false;
	}
	void FindWords ( int iMaxTokens );
	void FindParts ();
	const CVexMultiform * FindForm ( const CVexMultiforms & tForms, bool bWhole ) const;
	void Track ( int iLast );
};

/// Finds the plain words from the current one on, as many as a rule may take, and reads ahead for them. A rule goes
/// neither across a blended word nor across the end of a phrase. Nothing is read behind a special character: to a query
/// it may be a quote, which changes how the text behind it is read. Only the sign of an exact word is passed over: the
/// index has the word of the rule in place of these, too.
void CVexMultiformTokenizer::FindWords ( int iMaxTokens )
{
	m_dWords.Add ( m_iCurrent );
	for ( int i = m_iCurrent + 1; m_dWords.GetLength () <= iMaxTokens && Reach ( i ); i++ )
	{
		const StoredToken_t & tNext = m_dStored[i];
		if ( !tNext.IsPlain () || tNext.m_bBoundary || ( tNext.m_bSpecial && *tNext.m_sToken != '=' ) )
			break;
		if ( !tNext.m_bSpecial )
			m_dWords.Add ( i );
	}
}

/// Reads the parts of the current blended word: none while another variant of it comes first. Of more parts than any
/// rule has words, which some texts have by the million, one is enough to know.
void CVexMultiformTokenizer::FindParts ()
{
	const int iMostParts = m_pContainer->m_iMaxTokens + 2;
	for ( int i = m_iCurrent + 1; m_dWords.GetLength () < iMostParts && Reach ( i ) && m_dStored[i].IsPart (); i++ )
		m_dWords.Add ( i );
}

/// The first rule that fits the words; with bWhole it must take all of them.
const CVexMultiform * CVexMultiformTokenizer::FindForm ( const CVexMultiforms & tForms, bool bWhole ) const
{
	const CVexMultiform * pFirst = nullptr;
	const int iWords = int ( m_dWords.GetLength () );
	uint64_t uKey = m_pContainer->GetKey ( tForms );
	for ( int iTokens = 0; iTokens < iWords && iTokens <= tForms.m_iMaxTokens; iTokens++ )
	{
		if ( iTokens )
			uKey = CVexMultiformContainer::AddToKey ( uKey, m_dStored[m_dWords[iTokens]].GetText () );
		if ( iTokens == 1 && !m_pContainer->MayGoOn ( uKey ) )
			break;
		if ( iTokens < tForms.m_iMinTokens || ( bWhole && iTokens + 1 != iWords ) )
			continue;
		const CVexMultiform * pForm = m_pContainer->Find ( tForms, uKey,
			[&] ( const CVexMultiform & tForm )
			{
				return std::equal ( tForm.m_dTokens.begin (), tForm.m_dTokens.end (), m_dWords.begin () + 1,
					m_dWords.begin () + 1 + iTokens,
					[&] ( const CVexString & sWanted, int iToken )
					{
						const char * sToken = m_dStored[iToken].GetText ();
						return *sToken == *sWanted.scstr () && !strcasecmp ( sToken, sWanted.scstr () );
					} );
			} );
		// the order of the rules counts
		if ( pForm && ( !pFirst || pForm < pFirst ) )
			pFirst = pForm;
	}
	return pFirst;
}

void CVexMultiformTokenizer::Track ( int iLast )
{
	CVexString sTokens = m_dStored[m_dWords[0]].GetText ();
	for ( int i = 1; i <= iLast; i++ )
		sTokens = vexFormat ( "%s %s", sTokens.cstr (), m_dStored[m_dWords[i]].GetText () );
	vexCopyToken ( m_sTokenized, sTokens.cstr () );
}

uint8_t * CVexMultiformTokenizer::GetToken ()
{
	if ( m_pForm )
	{
		if ( ++m_iDestination < m_pForm->m_dNormalForm.GetLength () )
		{
			// what lies before the source words counts once, with the first destination
			StoredToken_t & tToken = Current ();
			Replace ( tToken, m_pForm->m_dNormalForm[m_iDestination] );
			tToken.m_iOvershortCount = 0;
			tToken.m_bBoundary = tToken.m_bSharesPlace = false;
			return tToken.m_sToken;
		}
		m_pForm = nullptr;
	}

	*m_sTokenized = '\0';
	GoOn ();
	if ( !HasCurrent () )
	{
		uint8_t * sToken = m_pTokenizer->GetToken ();
		// most words begin no rule
		if ( !sToken || ( !m_pTokenizer->TokenIsBlended () &&
							( m_pTokenizer->TokenIsBlendedPart () || !m_pContainer->Find ( GetChars ( sToken ) ) ) ) )
			return sToken;
		Store ( sToken );
	}

	// a blended word is looked up by its parts
	const bool bBlended = Current ().m_bBlended;
	m_dWords.Resize ( 0 );
	if ( bBlended )
		FindParts ();
	if ( Current ().IsPart () || Current ().m_bSpecial || ( bBlended && m_dWords.IsEmpty () ) )
		return Current ().m_sToken;
	const CVexMultiforms * pForms = m_pContainer->Find ( m_dStored[m_iCurrent + bBlended].GetText () );
	if ( !pForms )
		return Current ().m_sToken;
	if ( !bBlended )
		FindWords ( pForms->m_iMaxTokens );
	const CVexMultiform * pForm = FindForm ( *pForms, bBlended );
	if ( !pForm )
		return Current ().m_sToken;

	const int iLast = int ( pForm->m_dTokens.GetLength () );
	if ( m_bTracking )
		Track ( iLast );
	if ( !bBlended )
	{
		// the replacement lies where the first source word does
		const StoredToken_t & tFirst = Current ();
		StoredToken_t & tLast = m_dStored[m_dWords[iLast]];
		tLast.m_pTokenStart = tFirst.m_pTokenStart;
		tLast.m_iOvershortCount = tFirst.m_iOvershortCount;
		tLast.m_bBoundary = tFirst.m_bBoundary;
		tLast.m_bSharesPlace = tFirst.m_bSharesPlace;
		tLast.m_tMarks.m_bFieldStart = tFirst.m_tMarks.m_bFieldStart;
		tLast.m_bSpecial = false;
		m_iCurrent = m_dWords[iLast];
		if ( pForm->m_dNormalForm.GetLength () > 1 )
		{
			m_pForm = pForm;
			m_iDestination = 0;
		}
	}
	Replace ( Current (), pForm->m_dNormalForm[0] );
	return Current ().m_sToken;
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
