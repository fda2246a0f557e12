// Adds pairs of neighbouring words as tokens: phrases of frequent words are then found without their long posting
// lists.

#include "base/checksum.h"
#include "base/utf8_text.h"
#include "text/dictionary/dictionary.h"
#include "text/lookahead_filter.h"

#include <string>
#include <string_view>

namespace
{
/// Longer pairs are not worth a keyword.
constexpr int MAX_PAIR_BYTES = 41;

/// Frequent words as runs of (length, text). Few words share a run.
class FrequentWords_c
{
public:
	explicit FrequentWords_c ( vex::Vector_T<CVexString> & dWords )
	{
		dWords.Uniq ();
		for ( const CVexString & sWord : dWords )
		{
			const std::string_view sText = std::string_view ( sWord.scstr () ).substr ( 0, 255 );
			if ( !sText.empty () )
				m_dRuns[GetRun ( sText )].append ( 1, char ( sText.size () ) ).append ( sText );
		}
	}

	bool Contains ( const uint8_t * sWord, int iLength ) const
	{
		const std::string_view sText ( reinterpret_cast<const char *> ( sWord ), size_t ( iLength ) );
		if ( sText.empty () )
			return false;
		const std::string & sRun = m_dRuns[GetRun ( sText )];
		for ( size_t i = 0; i < sRun.size (); i += 1 + uint8_t ( sRun[i] ) )
			if ( uint8_t ( sRun[i] ) == sText.size () && !memcmp ( &sRun[i + 1], sText.data (), sText.size () ) )
				return true;
		return false;
	}
	uint64_t Hash ( uint64_t uPrev ) const
	{
		for ( const std::string & sRun : m_dRuns )
			uPrev = vexFNV64 ( sRun.data (), int ( sRun.size () ), uPrev );
		return uPrev;
	}

private:
	std::string m_dRuns[256];

	static uint8_t GetRun ( std::string_view sText )
	{
		return uint8_t ( sText.front () + 5 * sText.back () + 37 * int ( sText.size () ) );
	}
};

/// The words a, b, c come out as a+b, a, b+c, b, c. A word makes a pair with each token at the next place: with a word,
/// or with a blended word and its first part. A blended word begins none; its parts do. Nor is there one where
/// something takes a place between the words.
class CVexBigramTokenizer final : public CVexLookaheadFilter
{
public:
	CVexBigramTokenizer (
		IVexTokenizer * pTokenizer, const CVexIndexSettings & tSettings, const FrequentWords_c & tFrequent )
		: CVexLookaheadFilter ( pTokenizer ), m_eMode ( tSettings.m_eBigramIndex ),
		  m_bShortWordsPart ( tSettings.m_iOvershortStep != 0 ),
		  m_bBoundariesPart ( tSettings.m_iPhraseBoundaryStep != 0 ), m_tFrequent ( tFrequent )
	{
	}
	CVexBigramTokenizer ( IVexTokenizer * pTokenizer, const CVexBigramTokenizer & tFrom )
		: CVexLookaheadFilter ( pTokenizer ), m_eMode ( tFrom.m_eMode ), m_bShortWordsPart ( tFrom.m_bShortWordsPart ),
		  m_bBoundariesPart ( tFrom.m_bBoundariesPart ), m_tFrequent ( tFrom.m_tFrequent )
	{
	}

	uint8_t * GetToken () override
	{
		if ( !m_iPartner )
		{
			AsWord ( nullptr );
			GoOn ();
			if ( !HasCurrent () )
			{
				uint8_t * sToken = m_pTokenizer->GetToken ();
				if ( !sToken || !BeginsPairs ( sToken, m_pTokenizer->TokenIsBlended () ) )
					return AsWord ( sToken );
				Store ( sToken );
			}
			else if ( !BeginsPairs ( Current ().m_sToken, Current ().m_bBlended ) )
				return AsWord ( Current ().m_sToken );
			m_iPartner = FindPartners ();
			m_iFirstLength = vexStrlen ( Current ().m_sToken );
			memcpy ( m_dPair, Current ().m_sToken, m_iFirstLength );
		}
		else
			m_bSharesPlace = true;

		for ( ; m_iPartner < m_iPartnersEnd; m_iPartner++ )
			if ( MakePair ( m_dStored[m_iPartner] ) )
			{
				m_iPartner++;
				m_iTokenMorph = MORPH_PAIR;
				return m_dPair;
			}
		const bool bBehindPair = m_bSharesPlace;
		uint8_t * sWord = AsWord ( Current ().m_sToken );
		m_bSharesPlace = bBehindPair;
		return sWord;
	}

	/// What lies before a word counts once, with its first pair.
	int GetOvershortCount () override { return m_bSharesPlace ? 0 : CVexLookaheadFilter::GetOvershortCount (); }
	bool GetBoundary () override { return !m_bSharesPlace && CVexLookaheadFilter::GetBoundary (); }
	bool TokenSharesPlace () const override { return m_bSharesPlace || CVexLookaheadFilter::TokenSharesPlace (); }
	bool TokenIsBlended () const override
	{
		return m_iTokenMorph == MORPH_PAIR || CVexLookaheadFilter::TokenIsBlended ();
	}

	IVexTokenizer * Clone ( EVexTokenizerClone eMode ) const override
	{
		CVexRefcountedPtr<IVexTokenizer> pInner ( m_pTokenizer->Clone ( eMode ) );
		return new CVexBigramTokenizer ( pInner.Ptr (), *this );
	}
	uint64_t GetSettingsFNV () const override { return m_tFrequent.Hash ( m_pTokenizer->GetSettingsFNV () ); }

private:
	uint8_t m_dPair[VEX_TOKEN_BUFFER]; ///< the first word, or the pair
	int m_iFirstLength = 0;
	int m_iPartner = 0; ///< the next token to pair with the current word; 0 when that word itself was returned
	int m_iPartnersEnd = 0;
	const EVexBigram m_eMode;
	const bool m_bShortWordsPart;
	const bool m_bBoundariesPart;
	const FrequentWords_c m_tFrequent;

	void Forget () override
	{
		AsWord ( nullptr );
		CVexLookaheadFilter::Forget ();
	}
	uint8_t * AsWord ( uint8_t * sToken )
	{
		m_iPartner = 0;
		m_iTokenMorph = MORPH_ORDINARY;
		m_bSharesPlace = false;
		return sToken;
	}
	/// Marks make no pairs, and a zone's name must still lie behind its mark.
	bool BeginsPairs ( const uint8_t * sToken, bool bBlended ) const
	{
		return !bBlended && *sToken >= ' ' &&
			   ( m_eMode == VEX_BIGRAM_ALL || m_tFrequent.Contains ( sToken, vexStrlen ( sToken ) ) );
	}
	bool IsNeighbour ( const StoredToken_t & tNext ) const
	{
		return !tNext.IsMark () && !( m_bShortWordsPart && tNext.m_iOvershortCount ) &&
			   !( m_bBoundariesPart && tNext.m_bBoundary );
	}
	/// Reads the tokens at the next place, up to m_iPartnersEnd, and returns the first.
	int FindPartners ()
	{
		int iFirst = m_iCurrent + 1;
		while ( Reach ( iFirst ) && m_dStored[iFirst].m_bSharesPlace )
			iFirst++;
		m_iPartnersEnd = iFirst;
		if ( iFirst < m_dStored.GetLength () && IsNeighbour ( m_dStored[iFirst] ) )
			do
				m_iPartnersEnd++;
			while ( Reach ( m_iPartnersEnd ) && m_dStored[m_iPartnersEnd].m_bSharesPlace );
		return iFirst;
	}
	bool MakePair ( const StoredToken_t & tSecond )
	{
		const int iLength = vexStrlen ( tSecond.m_sToken );
		if ( m_iFirstLength + iLength > MAX_PAIR_BYTES ||
			 ( m_eMode == VEX_BIGRAM_BOTHFREQ && !m_tFrequent.Contains ( tSecond.m_sToken, iLength ) ) )
			return false;
		m_dPair[m_iFirstLength] = MAGIC_WORD_BIGRAM;
		memcpy ( m_dPair + m_iFirstLength + 1, tSecond.m_sToken, iLength + 1 );
		return true;
	}
};
} // namespace

IVexTokenizer * IVexTokenizer::CreateBigramFilter (
	IVexTokenizer * pTokenizer, const CVexIndexSettings & tSettings, CVexString & sError )
{
	if ( tSettings.m_eBigramIndex == VEX_BIGRAM_NONE )
	{
		pTokenizer->AddRef ();
		return pTokenizer;
	}

	vex::Vector_T<CVexString> dWords;
	if ( tSettings.m_eBigramIndex != VEX_BIGRAM_ALL )
	{
		const CVexString & sFreqWords = tSettings.m_sBigramFreqWords;
		pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sFreqWords.scstr () ), sFreqWords.Length () );
		while ( const uint8_t * sToken = pTokenizer->GetToken () )
			dWords.Add ( reinterpret_cast<const char *> ( sToken ) );
		if ( dWords.IsEmpty () )
		{
			sError = "bigram_freq_words does not contain any valid words";
			return nullptr;
		}
	}
	return new CVexBigramTokenizer ( pTokenizer, tSettings, FrequentWords_c ( dWords ) );
}
