// Cuts text into words. Set up once, then for each text:
//
//   pTokenizer->SetBuffer ( pText, iLength );
//   while ( uint8_t * sToken = pTokenizer->GetToken () )
//       ...
//
// The questions about a token (its length, blending, skipped words) are answered until the next GetToken(). Token
// filters are tokenizers that wrap another one.

#pragma once

#include "base/refcount.h"
#include "base/saved_file.h"
#include "text/character_table.h"
#include "text/index_settings.h"

class CVexMultiformContainer;
class CVexWriter;

/// The longest token: code points, bytes, and the buffer that holds it with its zero byte.
constexpr int VEX_MAX_WORD_LEN = 42;
constexpr int VEX_MAX_TOKEN_BYTES = 129;
constexpr int VEX_TOKEN_BUFFER = VEX_MAX_TOKEN_BYTES + 1;

/// Tokens of one byte that mark places in a text.
constexpr char MAGIC_CODE_SENTENCE = 2;
constexpr char MAGIC_CODE_PARAGRAPH = 3;
constexpr char MAGIC_CODE_ZONE = 4;

enum EVexTokenizerClone : int
{
	VEX_CLONE_INDEX = 0,
	VEX_CLONE_QUERY = 1,	  ///< the backslash is special
	VEX_CLONE_QUERY_LIGHT = 2 ///< shares the character table of its source, which must outlive it
};

/// What a lemmatizing filter tells hit generation about a token.
enum TokenMorph_e : int
{
	MORPH_ORDINARY = 0,
	MORPH_AS_WRITTEN = 1, ///< lemmas of the same word came before
	MORPH_LEMMA = 2,
	MORPH_PAIR = 3 ///< two neighbouring words; it lies at the place of the first
};

/// The variants of a blended token that are indexed.
enum BlendVariant_e : uint8_t
{
	BLEND_TRIM_NONE = 1,
	BLEND_TRIM_HEAD = 2,
	BLEND_TRIM_TAIL = 4,
	BLEND_TRIM_BOTH = 8,
	BLEND_TRIM_ALL = 16
};

/// What the signs around a word of a query say of it.
struct WordMarks_t
{
	bool m_bFieldStart = false; ///< '^' before it
	bool m_bFieldEnd = false;	///< '$' behind it
	bool m_bFullStop = false;	///< documents have it with a full stop, but for the ends of sentences
	float m_fBoost = 1.0f;		///< "^2" behind it
};

class IVexTokenizer : public IVexRefcountedMT
{
public:
	/// The tokenizer that the settings describe, or null with an error that names the setting.
	static IVexTokenizer * Create (
		const CVexTokenizerSettings & tSettings, const CVexEmbeddedFiles * pFiles, CVexString & sError );
	// Filters. Each takes a reference of its own on the tokenizer, and returns that same tokenizer with one more
	// reference when there is nothing to filter.
	static IVexTokenizer * CreateMultiformFilter (
		IVexTokenizer * pTokenizer, const CVexMultiformContainer * pContainer );
	static IVexTokenizer * CreateBigramFilter (
		IVexTokenizer * pTokenizer, const CVexIndexSettings & tSettings, CVexString & sError );
	static IVexTokenizer * CreatePluginFilter (
		IVexTokenizer * pTokenizer, const CVexString & sSpec, CVexString & sError );

	// Set-up. SetCaseFolding() comes first: it resets the character table.
	virtual bool SetCaseFolding ( const char * sConfig, CVexString & sError );
	virtual void AddPlainChar ( char c );
	virtual void AddSpecials ( const char * sSpecials );
	virtual bool SetIgnoreChars ( const char * sIgnored, CVexString & sError );
	virtual bool SetNgramChars ( const char *, CVexString & ) { return true; }
	virtual void SetNgramLen ( int ) {}
	/// Exceptions, from the file or from what an index header embeds.
	virtual bool LoadSynonyms ( const char * sFilename, const CVexEmbeddedFiles * pFiles, CVexString & sError ) = 0;
	virtual void WriteSynonyms ( CVexWriter & tWriter ) const = 0;
	virtual bool SetBoundary ( const char * sConfig, CVexString & sError );
	virtual bool SetBlendChars ( const char * sConfig, CVexString & sError );
	virtual bool SetBlendMode ( const char * sMode, CVexString & sError );
	virtual void Setup ( const CVexTokenizerSettings & tSettings ) { m_tSettings = tSettings; }
	virtual const CVexTokenizerSettings & GetSettings () const { return m_tSettings; }
	virtual const CVexSavedFile & GetSynFileInfo () const { return m_tSynFileInfo; }
	/// In queries, quoted text has the ends of sentences that documents have.
	virtual bool EnableSentenceIndexing ( CVexString & sError );
	virtual bool EnableZoneIndexing ( CVexString & sError );
	virtual void EnableTokenizedMultiformTracking () {}

	// One text
	virtual void SetBuffer ( const uint8_t * pText, int iLength ) = 0;
	/// The names of the fields, which stay valid during the call.
	virtual bool SetFilterSchema ( const vex::Vector_T<const char *> &, CVexString & ) { return true; }
	virtual bool SetFilterOptions ( const char *, CVexString & ) { return true; }
	virtual void BeginField ( int ) {}
	/// For a query, while a quoted phrase is read: most operators are text there.
	virtual void SetPhrase ( bool ) {}
	/// Null at the end. The token lies in the tokenizer's own memory: copy it before changing it.
	virtual uint8_t * GetToken () = 0;

	// The last token
	/// Code points, but bytes for an exception.
	virtual int GetLastTokenLen () const { return m_iLastTokenLen; }
	virtual bool GetBoundary () { return m_bTokenBoundary; }
	virtual int GetBoundaryOffset () { return m_iBoundaryOffset; }
	virtual bool WasTokenSpecial () { return m_bWasSpecial; }
	virtual bool WasTokenSynonym () const { return m_bWasSynonym; }
	/// Words that were too short, between the previous token and this one.
	virtual int GetOvershortCount () { return ( !m_bBlended && m_bBlendedPart ) ? 0 : m_iOvershortCount; }
	virtual WordMarks_t GetMarks () const { return {}; }
	virtual uint8_t * GetTokenizedMultiform () { return nullptr; }
	virtual bool WasTokenMultiformDestination ( bool & bHead, int & iDestCount ) const = 0;
	virtual bool TokenIsBlended () const { return m_bBlended; }
	virtual bool TokenIsBlendedPart () const { return m_bBlendedPart; }
	/// The token lies where the one before it does: another variant of a blended word or its first part, another lemma.
	/// Whoever counts places asks WordPositions_c.
	virtual bool TokenSharesPlace () const { return m_bSharesPlace; }
	/// The next part of the current blended word, or null. It is a token like those of GetToken(), but GetTokenStart()
	/// and GetTokenEnd() still tell where the whole word lies.
	virtual uint8_t * GetBlendedPart () { return nullptr; }
	/// Passes the parts of the current blended token and returns their number.
	int SkipBlended ()
	{
		int iParts = 0;
		while ( GetBlendedPart () )
			iParts++;
		return iParts;
	}
	int GetTokenMorph () const { return m_iTokenMorph; }

	virtual const char * GetTokenStart () const = 0;
	virtual const char * GetTokenEnd () const = 0;
	virtual const char * GetBufferPtr () const = 0;
	virtual const char * GetBufferEnd () const = 0;
	virtual void SetBufferPtr ( const char * sNewPtr ) = 0;

	virtual int GetCodepointLength ( int iCode ) const = 0;
	virtual int GetMaxCodepointLength () const = 0;
	virtual IVexTokenizer * Clone ( EVexTokenizerClone eMode ) const = 0;
	/// The one below all filters.
	virtual const IVexTokenizer & GetInnermost () const { return *this; }
	/// Equal settings give equal hashes.
	virtual uint64_t GetSettingsFNV () const;

protected:
	CVexLowercaser m_tLC;
	int m_iLastTokenLen = 0;
	bool m_bTokenBoundary = false;
	bool m_bBoundary = false;
	int m_iBoundaryOffset = 0;
	bool m_bWasSpecial = false;
	bool m_bWasSynonym = false;
	int m_iOvershortCount = 0;
	int m_iTokenMorph = MORPH_ORDINARY;
	bool m_bSharesPlace = false;
	bool m_bBlended = false;
	bool m_bNonBlended = false; ///< the blended token holds a character that is not for blending
	bool m_bBlendedPart = false;
	bool m_bBlendAdd = false; ///< variants of the blended token are still to come
	uint8_t m_uBlendVariants = BLEND_TRIM_NONE;
	uint8_t m_uBlendVariantsPending = 0;
	bool m_bBlendSkipPure = false;
	bool m_bShortTokenFilter = false;
	bool m_bDetectSentences = false;
	CVexTokenizerSettings m_tSettings;
	CVexSavedFile m_tSynFileInfo;

	virtual bool RemapCharacters (
		const char * sConfig, uint32_t uFlags, const char * sSource, bool bCanRemap, CVexString & sError );
	virtual bool AddSpecialsSPZ ( const char * sSpecials, const char * sDirective, CVexString & sError );
};

IVexTokenizer * vexCreateUTF8Tokenizer ();
IVexTokenizer * vexCreateUTF8NgramTokenizer ();
/// The characters of the query language, on a query clone.
void vexSetupQueryTokenizer ( IVexTokenizer * pTokenizer, bool bWildcards, bool bExact, bool bJson );
