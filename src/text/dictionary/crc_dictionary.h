// Dictionaries that know words by a hash of their text. dict=crc stores nothing else of them.

#pragma once

#include "base/checksum.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "text/dictionary/template_dictionary.h"
#include "text/dictionary/word_cache.h"

template <bool CRC32DICT> uint64_t vexHashWord ( const uint8_t * pWord, int iLength )
{
	return CRC32DICT ? vexCRC32 ( pWord, iLength ) : vexFNV64 ( pWord, iLength, VEX_FNV64_SEED );
}

/// The rules by which a word gets its id, over the hash of 32 or 64 bits.
template <bool CRC32DICT, typename BASE> class HashDict_T : public BASE
{
public:
	using BASE::GetWordID;
	uint64_t GetWordID ( uint8_t * pWord ) override;
	uint64_t GetWordIDWithMarkers ( uint8_t * pWord ) override;
	uint64_t GetWordIDNonStemmed ( uint8_t * pWord ) override;
	uint64_t GetWordID ( const uint8_t * pWord, int iLength, bool bFilterStops ) override;
	bool IsStopWord ( const uint8_t * pWord ) const override { return !GetPlainID ( pWord, vexStrlen ( pWord ) ); }

private:
	/// Of the bytes as they are; 0 for a stopword.
	uint64_t GetPlainID ( const uint8_t * pWord, int iLength ) const;
};

/// Of an index without files.
class CVexDictTemplate final : public HashDict_T<false, CVexTemplateDictTraits>
{
public:
	CVexDict * Clone () const override { return CloneBase ( new CVexDictTemplate ); }
};

/// Writes the dictionary file of dict=crc: blocks of 64 entries, each entry the differences to the one before it, then
/// the table of the blocks.
class CVexDiskDictTraits : public CVexTemplateDictTraits
{
public:
	void DictBegin ( CVexAutofile & tTempDict, CVexAutofile & tDict, int iDictLimit ) override;
	void DictEntry ( const CVexDictEntry & tEntry ) override;
	void DictEndEntries ( int64_t iDoclistOffset ) override;
	bool DictEnd ( DictHeader_t * pHeader, int iMemLimit, CVexString & sError ) override;
	bool DictIsError () const override { return m_wrDict.IsError (); }

protected:
	CVexString m_sWriterError; // outlives the writer
	CVexWriter m_wrDict;

private:
	VexTightVector_T<CVexWordlistCheckpoint> m_dCheckpoints;
	int m_iEntries = 0;
	int64_t m_iLastDoclistPos = 0;
	uint64_t m_uLastWordID = 0;
};

class CVexDictCRC final : public HashDict_T<false, CVexDiskDictTraits>
{
public:
	void GetTokenIDs ( const ShortToken_t * pTokens, int iTokens, uint64_t * pIDs ) override;
	void HitblockBegin () override { m_tCache.Reset (); }
	CVexDict * Clone () const override { return CloneBase ( new CVexDictCRC ); }

private:
	WordCache_c m_tCache; ///< only while a build collects hits
};
