// Turns words into 64-bit ids, applying wordforms, morphology and stopwords on the way. While an index is built it also
// keeps the words of each block of hits, and writes the dictionary file:
//
//   HitblockBegin ();
//   for each full block of hits, sorted by word id:
//       HitblockPatch (); HitblockGetKeyword () for each id; HitblockReset ();
//   DictBegin (); DictEntry () for each word; DictEndEntries (); DictEnd ();

#pragma once

#include "base/refcount.h"
#include "base/saved_file.h"
#include "text/dictionary/dict_records.h"
#include "text/dictionary/short_token.h"
#include "text/index_settings.h"
#include "text/word_hit.h"

class CVexAutofile;
class CVexMultiformContainer;
class CVexWordforms;
class CVexWriter;
class IVexTokenizer;

/// Marks inside word buffers. A word that begins with one of them, or any byte below a blank, is never stemmed.
constexpr uint8_t MAGIC_WORD_HEAD = 1; ///< for prefix and infix search
constexpr uint8_t MAGIC_WORD_TAIL = 1;
constexpr uint8_t MAGIC_WORD_HEAD_NONSTEMMED = 2; ///< an exact form
constexpr uint8_t MAGIC_WORD_BIGRAM = 3;		  ///< between the two words of a pair

/// The buffer of every word that a dictionary may rewrite: a mark, the longest token, a tail mark and a zero byte.
constexpr int VEX_WORD_BUFFER = 1 + 129 + 1 + 1;
/// Bytes of a word, with its mark, that indexes keep as its text: the length of its new part must stay below 128.
/// Longer ones are cut, and searches cut them as well.
constexpr int VEX_MAX_KEYWORD = 126;

enum EVexMorphResult : int
{
	VEX_MORPH_OK = 0,
	VEX_MORPH_ERROR = 1,
	VEX_MORPH_WARNING = 2
};

class CVexDict : public IVexRefcountedMT
{
public:
	// Ids. 0 means no word: a stopword, or one that morphology emptied. The word is rewritten in place and needs a
	// buffer of VEX_WORD_BUFFER bytes, whatever its length.
	virtual uint64_t GetWordID ( uint8_t * pWord ) = 0;
	/// The same for a token in its tokenizer's buffer, which stays as it is.
	virtual uint64_t GetTokenID ( const uint8_t * sToken )
	{
		uint8_t sWord[VEX_WORD_BUFFER];
		__builtin_strcpy ( reinterpret_cast<char *> ( sWord ), reinterpret_cast<const char *> ( sToken ) );
		return GetWordID ( sWord );
	}
	/// The same for up to MAX_TOKENS tokens at once, in their order.
	static constexpr int MAX_TOKENS = 64;
	virtual void GetTokenIDs ( const ShortToken_t * pTokens, int iTokens, uint64_t * pIDs )
	{
		for ( int i = 0; i < iTokens; i++ )
			pIDs[i] = GetTokenID ( pTokens[i].GetText () );
	}
	virtual uint64_t GetWordIDWithMarkers ( uint8_t * pWord ) { return GetWordID ( pWord ); }
	virtual uint64_t GetWordIDNonStemmed ( uint8_t * pWord ) { return GetWordID ( pWord ); }
	/// Of the bytes as they are.
	virtual uint64_t GetWordID ( const uint8_t * pWord, int iLength, bool bFilterStops ) = 0;
	virtual void ApplyStemmers ( uint8_t * ) const {}
	virtual bool IsStopWord ( const uint8_t * pWord ) const = 0;

	// Set-up
	virtual void LoadStopwords ( const char * sFiles, const IVexTokenizer * pTokenizer, bool bStripFile ) = 0;
	virtual void LoadStopwords ( const vex::Vector_T<uint64_t> & dStopwords ) = 0;
	virtual void WriteStopwords ( CVexWriter & tWriter ) const = 0;
	/// Null for an index that has no header yet.
	virtual bool LoadWordforms ( const vex::Vector_T<CVexString> & dFiles, const CVexEmbeddedFiles * pHeader,
		const IVexTokenizer * pTokenizer, const char * sIndex ) = 0;
	virtual void WriteWordforms ( CVexWriter & tWriter ) const = 0;
	virtual const CVexWordforms * GetWordforms () { return nullptr; }
	virtual void DisableWordforms () {}
	virtual EVexMorphResult SetMorphology ( const char * sMorph, CVexString & sError ) = 0;
	virtual bool HasMorphology () const { return false; }
	virtual const CVexString & GetMorphDataFingerprint () const { return m_sMorphFingerprint; }
	virtual void Setup ( const CVexDictSettings & tSettings ) = 0;
	virtual const CVexDictSettings & GetSettings () const = 0;
	virtual const vex::Vector_T<CVexSavedFile> & GetStopwordsFileInfos () const = 0;
	virtual const vex::Vector_T<CVexSavedFile> & GetWordformsFileInfos () const = 0;
	virtual const CVexMultiformContainer * GetMultiWordforms () const = 0;

	// A block of hits
	virtual void HitblockBegin () {}
	/// Brings the words of a sorted block into the order of (CRC-32, text).
	virtual void HitblockPatch ( CVexWordHit *, int64_t /* iHits */ ) const {}
	virtual const char * HitblockGetKeyword ( uint64_t ) { return nullptr; }
	virtual int HitblockGetMemUse () { return 0; }
	virtual void HitblockReset () {} ///< ends the ids of its words, too

	// The dictionary file
	virtual void DictBegin ( CVexAutofile & /* tTempDict */, CVexAutofile & /* tDict */, int /* iDictLimit */ ) {}
	virtual void DictEntry ( const CVexDictEntry & ) {}
	virtual void DictEndEntries ( int64_t /* iDoclistOffset */ ) {}
	virtual bool DictEnd ( DictHeader_t *, int /* iMemLimit */, CVexString & ) { return true; }
	virtual bool DictIsError () const { return true; }

	virtual bool HasState () const { return false; }
	virtual CVexDict * Clone () const { return nullptr; }
	virtual uint64_t GetSettingsFNV () const = 0;

protected:
	CVexString m_sMorphFingerprint; ///< names the lemmatizer dictionaries in use
};

// Each returns a dictionary with one reference, or null with an error. A warning may come with a dictionary.
CVexDict * vexCreateDictionaryCRC ( const CVexDictSettings & tSettings, const CVexEmbeddedFiles * pFiles,
	const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile, CVexString & sError );
CVexDict * vexCreateDictionaryKeywords ( const CVexDictSettings & tSettings, const CVexEmbeddedFiles * pFiles,
	const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile, CVexString & sError );
CVexDict * vexCreateDictionaryTemplate ( const CVexDictSettings & tSettings, const CVexEmbeddedFiles * pFiles,
	const IVexTokenizer * pTokenizer, const char * sIndex, bool bStripFile, CVexString & sError );

/// The same words in a dictionary of the other kind, or of the same: that of an index, with one reference.
CVexDict * vexCloneDictionary ( const CVexDict & tDict, bool bKeywords );

/// The dictionary for one query's own use, with one reference for the caller.
CVexDict * GetStatelessDict ( CVexDict * pDict );
/// Frees the wordforms that no dictionary uses any more; at the end of a run.
void vexShutdownWordforms ();
