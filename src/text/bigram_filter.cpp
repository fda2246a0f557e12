// Adds pairs of neighbouring words as tokens: phrases of frequent words are then found without their long posting
// lists.

#include "base/checksum.h"
#include "text/dictionary/dictionary.h"
#include "text/token_filter.h"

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

/// The words a, b, c come out as a+b, a, b+c, b, c.
class CVexBigramTokenizer final : public CVexTokenFilter
{
public:
	CVexBigramTokenizer ( IVexTokenizer * pTokenizer, EVexBigram eMode, const FrequentWords_c & tFrequent )
		: CVexTokenFilter ( pTokenizer ), m_eMode ( eMode ), m_tFrequent ( tFrequent )
	{
	}

	void SetBuffer ( const uint8_t * pText, int iLength ) override
	{
		m_eState = READ;
		CVexTokenFilter::SetBuffer ( pText, iLength );
	}
	void SetBufferPtr ( const char * sNewPtr ) override
	{
		m_eState = READ;
		CVexTokenFilter::SetBufferPtr ( sNewPtr );
	}

	uint8_t * GetToken () override
	{
		if ( m_eState == PAIR )
		{
			m_eState = FIRST;
			m_dPair[m_iFirstLength] = '\0';
			return m_dPair;
		}

		uint8_t * sFirst = m_eState == FIRST ? m_sSecond : m_pTokenizer->GetToken ();
		m_eState = READ;
		if ( !sFirst || IsMark ( sFirst ) )
			return sFirst;
		const int iFirst = Length ( sFirst );
		if ( m_eMode != VEX_BIGRAM_ALL && !m_tFrequent.Contains ( sFirst, iFirst ) )
			return sFirst;

		m_iFirstLength = std::min ( iFirst, VEX_MAX_TOKEN_BYTES );
		memcpy ( m_dPair, sFirst, m_iFirstLength );
		m_dPair[m_iFirstLength] = '\0';
		m_sSecond = m_pTokenizer->GetToken ();
		if ( !m_sSecond )
			return m_dPair;

		const int iSecond = Length ( m_sSecond );
		m_eState = FIRST;
		if ( iFirst + iSecond <= MAX_PAIR_BYTES && !IsMark ( m_sSecond ) &&
			 ( m_eMode != VEX_BIGRAM_BOTHFREQ || m_tFrequent.Contains ( m_sSecond, iSecond ) ) )
		{
			m_eState = PAIR;
			m_dPair[iFirst] = MAGIC_WORD_BIGRAM;
			memcpy ( m_dPair + iFirst + 1, m_sSecond, iSecond + 1 );
		}
		return m_dPair;
	}

	/// A pair shares the position of its first word.
	bool TokenIsBlended () const override
	{
		return m_eState == PAIR || ( m_eState == READ && m_pTokenizer->TokenIsBlended () );
	}

	IVexTokenizer * Clone ( EVexTokenizerClone eMode ) const override
	{
		CVexRefcountedPtr<IVexTokenizer> pInner ( m_pTokenizer->Clone ( eMode ) );
		return new CVexBigramTokenizer ( pInner.Ptr (), m_eMode, m_tFrequent );
	}
	uint64_t GetSettingsFNV () const override { return m_tFrequent.Hash ( m_pTokenizer->GetSettingsFNV () ); }

private:
	enum State_e
	{
		READ,
		PAIR, ///< returned a pair; its first word comes next
		FIRST ///< returned a first word; the one read after it comes next
	};

	State_e m_eState = READ;
	uint8_t m_dPair[VEX_TOKEN_BUFFER]; ///< the first word, or the pair
	int m_iFirstLength = 0;
	uint8_t * m_sSecond = nullptr; ///< in the memory of the inner tokenizer, which stands still meanwhile
	EVexBigram m_eMode;
	FrequentWords_c m_tFrequent;

	static int Length ( const uint8_t * sToken )
	{
		return int ( strlen ( reinterpret_cast<const char *> ( sToken ) ) );
	}
	/// Marks of sentences, paragraphs and zones make no pairs, and a zone's name must still lie behind its mark.
	static bool IsMark ( const uint8_t * sToken ) { return *sToken < ' '; }
};
} // namespace

IVexTokenizer * IVexTokenizer::CreateBigramFilter (
	IVexTokenizer * pTokenizer, EVexBigram eBigram, const CVexString & sFreqWords, CVexString & sError )
{
	if ( eBigram == VEX_BIGRAM_NONE )
	{
		pTokenizer->AddRef ();
		return pTokenizer;
	}

	vex::Vector_T<CVexString> dWords;
	if ( eBigram != VEX_BIGRAM_ALL )
	{
		pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sFreqWords.scstr () ), sFreqWords.Length () );
		while ( const uint8_t * sToken = pTokenizer->GetToken () )
			dWords.Add ( reinterpret_cast<const char *> ( sToken ) );
		if ( dWords.IsEmpty () )
		{
			sError = "bigram_freq_words does not contain any valid words";
			return nullptr;
		}
	}
	return new CVexBigramTokenizer ( pTokenizer, eBigram, FrequentWords_c ( dWords ) );
}
