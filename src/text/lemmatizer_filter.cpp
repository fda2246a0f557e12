#include "text/lemmatizer_filter.h"

#include "base/checksum.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/short_token.h"
#include "text/dictionary/wordforms.h"
#include "text/morphology/lemmatize_word.h"
#include "text/morphology/lemmatizer.h"
#include "text/token_filter.h"

namespace
{
/// Gives each lemma of a word as a token of its own, and then, for exact search, the word itself. They share one place.
class CVexAotTokenizer final : public CVexTokenFilter
{
public:
	CVexAotTokenizer ( IVexTokenizer * pTokenizer, const CVexRefcountedPtr<CVexDict> & pDict, bool bExactWords,
		uint32_t uLangMask, EVexTokenizerClone eMode )
		: CVexTokenFilter ( pTokenizer ), m_pDict ( pDict ), m_pWordforms ( pDict ? pDict->GetWordforms () : nullptr ),
		  m_bExactWords ( bExactWords ), m_uLangMask ( uLangMask ),
		  m_dKnown ( eMode == VEX_CLONE_INDEX ? 1 << KNOWN_BITS : 0 )
	{
	}

	void SetBuffer ( const uint8_t * pText, int iLength ) override
	{
		m_iForms = m_iNext = 0;
		CVexTokenFilter::SetBuffer ( pText, iLength );
	}
	void SetBufferPtr ( const char * sNewPtr ) override
	{
		m_iForms = m_iNext = 0;
		CVexTokenFilter::SetBufferPtr ( sNewPtr );
	}

	uint8_t * GetToken () override
	{
		if ( HasMoreForms () )
			return GetForm ();
		m_iForms = m_iNext = 0;
		uint8_t * sToken = m_pTokenizer->GetToken ();
		m_iTokenMorph = m_pTokenizer->GetTokenMorph ();
		if ( !sToken || m_iTokenMorph == MORPH_PAIR )
			return sToken;
		if ( m_pWordforms )
		{
			// a word that a rule has replaced is final
			vexCopyToken ( m_dForms[0], reinterpret_cast<char *> ( sToken ) );
			if ( m_pWordforms->ToNormalForm ( m_dForms[0], true, false ) )
			{
				m_iForms = 1;
				AddAsWritten ( sToken );
				return GetForm ();
			}
		}
		FindForms ( sToken );
		return m_iForms ? GetForm () : sToken;
	}

	bool TokenIsBlended () const override { return m_pTokenizer->TokenIsBlended (); }
	bool TokenIsBlendedPart () const override { return m_pTokenizer->TokenIsBlendedPart (); }
	int GetLastTokenLen () const override { return m_pTokenizer->GetLastTokenLen (); }
	bool WasTokenSpecial () override { return m_pTokenizer->WasTokenSpecial (); }
	bool TokenSharesPlace () const override { return m_iNext > 1 || m_pTokenizer->TokenSharesPlace (); }
	// what lies before a word counts once, with its first form
	int GetOvershortCount () override { return m_iNext > 1 ? 0 : m_pTokenizer->GetOvershortCount (); }
	bool GetBoundary () override { return m_iNext <= 1 && m_pTokenizer->GetBoundary (); }

	IVexTokenizer * Clone ( EVexTokenizerClone eMode ) const override
	{
		CVexRefcountedPtr<IVexTokenizer> pInner ( m_pTokenizer->Clone ( eMode ) );
		return new CVexAotTokenizer ( pInner.Ptr (), m_pDict, m_bExactWords, m_uLangMask, eMode );
	}
	uint64_t GetSettingsFNV () const override
	{
		const int iExactWords = m_bExactWords;
		return vexFNV64 ( &iExactWords, sizeof ( iExactWords ),
			CVexTokenFilter::GetSettingsFNV () ^ reinterpret_cast<uintptr_t> ( m_pWordforms ) );
	}

private:
	CVexRefcountedPtr<CVexDict> m_pDict; ///< owns the wordforms
	const CVexWordforms * m_pWordforms;	 ///< null for none
	bool m_bExactWords;
	uint32_t m_uLangMask;

	/// The lemmas of the current word in every language, and the word as written.
	uint8_t m_dForms[AOT_LENGTH * CMorphAutomat::MAX_INTERPRETATIONS + 1][VEX_TOKEN_BUFFER];
	int m_iForms = 0;
	int m_iNext = 0;

	/// The forms of frequent words, for a guess at an unknown word takes long. A word has one place, and the last one
	/// takes it. Queries have too few words for it.
	struct Known_t
	{
		ShortToken_t m_tWord = {};
		vex::Vector_T<char> m_dForms; ///< each closed by a zero byte
	};
	static constexpr int KNOWN_BITS = 14;
	CVexFixedVector<Known_t> m_dKnown;

	bool HasMoreForms () const { return m_iNext < m_iForms; }

	uint8_t * GetForm ()
	{
		const bool bAsWritten = m_bExactWords && m_iNext == m_iForms - 1;
		m_iTokenMorph = bAsWritten ? MORPH_AS_WRITTEN : MORPH_LEMMA;
		return m_dForms[m_iNext++];
	}

	void FindForms ( const uint8_t * sToken )
	{
		ShortToken_t tWord;
		if ( m_dKnown.IsEmpty () || !tWord.Set ( sToken ) )
			return FindLemmas ( sToken );
		Known_t & tKnown = m_dKnown[int64_t ( tWord.GetHash () >> ( 64 - KNOWN_BITS ) )];
		if ( tKnown.m_tWord == tWord )
		{
			for ( const char * p = tKnown.m_dForms.begin (); p < tKnown.m_dForms.end (); )
				p += vexCopyToken ( m_dForms[m_iForms++], p ) + 1;
			return;
		}
		FindLemmas ( sToken );
		tKnown.m_tWord = tWord;
		tKnown.m_dForms.Resize ( 0 );
		for ( int i = 0; i < m_iForms; i++ )
		{
			const char * sForm = reinterpret_cast<const char *> ( m_dForms[i] );
			tKnown.m_dForms.Append ( { sForm, int64_t ( strlen ( sForm ) ) + 1 } );
		}
	}

	void FindLemmas ( const uint8_t * sToken )
	{
		for ( int iLang = 0; iLang < AOT_LENGTH; iLang++ )
		{
			uint8_t dWord[CLemmatizer::WORD_BUFFER];
			uint32_t dInfos[CLemmatizer::MAX_INFOS];
			const int iWord = m_uLangMask >> iLang & 1 ? vexAotGetLetters ( sToken, dWord, iLang ) : 0;
			if ( !iWord )
				continue;
			const CLemmatizer & tLemmatizer = vexAotGetLemmatizer ( iLang );
			const bool bFound = tLemmatizer.LemmatizeWord ( dWord, dInfos );
			for ( const uint32_t * p = dInfos; *p != AOT_END; p++ )
			{
				uint8_t * sLemma = m_dForms[m_iForms++];
				tLemmatizer.GetLemma ( sLemma, dWord, iWord, bFound, *p );
				if ( m_pWordforms && m_pWordforms->m_bHavePostMorphNF )
					m_pWordforms->ToNormalForm ( sLemma, false, false );
			}
		}
		if ( m_iForms )
			AddAsWritten ( sToken );
	}

	void AddAsWritten ( const uint8_t * sToken )
	{
		if ( m_bExactWords )
			vexCopyToken ( m_dForms[m_iForms++], reinterpret_cast<const char *> ( sToken ) );
	}
};
} // namespace

IVexTokenizer * vexAotCreateFilter (
	IVexTokenizer * pTokenizer, CVexDict * pDict, bool bIndexExactWords, uint32_t uLangMask )
{
	uLangMask &= ( 1u << AOT_LENGTH ) - 1;
	if ( !uLangMask )
		return nullptr;
	return new CVexAotTokenizer (
		pTokenizer, CVexRefcountedPtr<CVexDict>::Share ( pDict ), bIndexExactWords, uLangMask, VEX_CLONE_INDEX );
}
