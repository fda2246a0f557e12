// dict=keywords: the dictionary that keeps the text of every word, so that searches can use parts of words.

#pragma once

#include "text/dictionary/crc_dictionary.h"
#include "text/dictionary/hitblock_keywords.h"

class IVexInfixBuilder;

/// Writes each word as its difference to the one before it.
class CVexKeywordDeltaWriter
{
public:
	/// At the start of a block.
	void Reset () { m_iLast = 0; }
	void PutDelta ( CVexWriter & tWriter, const uint8_t * pWord, int iLength );

private:
	uint8_t m_sLast[256];
	int m_iLast = 0;
};

class CVexDictKeywords final : public HashDict_T<true, CVexDiskDictTraits>
{
	using Base_t = HashDict_T<true, CVexDiskDictTraits>;

public:
	uint64_t GetWordID ( uint8_t * pWord ) override;
	uint64_t GetTokenID ( const uint8_t * sToken ) override;
	void GetTokenIDs ( const ShortToken_t * pTokens, int iTokens, uint64_t * pIDs ) override;
	uint64_t GetWordIDWithMarkers ( uint8_t * pWord ) override;
	uint64_t GetWordIDNonStemmed ( uint8_t * pWord ) override;
	uint64_t GetWordID ( const uint8_t * pWord, int iLength, bool bFilterStops ) override;

	void HitblockBegin () override;
	void HitblockPatch ( CVexWordHit * pHits, int64_t iHits ) const override { m_pHitblock->Patch ( pHits, iHits ); }
	const char * HitblockGetKeyword ( uint64_t uID ) override { return m_pHitblock->GetKeyword ( uID ); }
	int HitblockGetMemUse () override { return m_pHitblock ? m_pHitblock->GetMemUse () : 0; }
	void HitblockReset () override
	{
		m_pHitblock->Reset ();
		ResetCaches ();
	}

	void DictBegin ( CVexAutofile & tTempDict, CVexAutofile & tDict, int iDictLimit ) override;
	void DictEntry ( const CVexDictEntry & tEntry ) override;
	void DictEndEntries ( int64_t ) override {}
	bool DictEnd ( DictHeader_t * pHeader, int iMemLimit, CVexString & sError ) override;

	CVexDict * Clone () const override { return CloneBase ( new CVexDictKeywords ); }

private:
	struct DictKeyword_t
	{
		const uint8_t * m_sKeyword;
		int64_t m_iDoclistOffset;
		int m_iDocs;
		int m_iHits;
		uint8_t m_uHint;
		uint32_t m_uSkiplistOffset;
	};
	/// Sorted entries in the temporary file.
	struct DictBlock_t
	{
		int64_t m_iPos;
		int64_t m_iLength;
	};
	class BlockReader_c;
	struct ByKeyword_t;
	struct Checkpoint_t;

	std::unique_ptr<HitblockKeywords_c> m_pHitblock; ///< only while a build collects hits
	WordCache_c m_tCache;							 ///< of the ids of its words
	WordCache_c m_tNonStemmed;						 ///< the same for words that are taken as they are

	vex::Vector_T<DictKeyword_t> m_dKeywords;
	CVexTextPool m_tKeywordTexts;
	int64_t m_iMemLimit = 0;
	int m_iTmpFD = -1;
	int64_t m_iTmpOffset = 0; ///< of the descriptor
	CVexWriter m_wrTmpDict;
	vex::Vector_T<DictBlock_t> m_dDictBlocks;
	bool m_bSkiplistsFit = true; ///< the file keeps their offsets in 32 bits

	void ResetCaches ()
	{
		m_tCache.Reset ();
		m_tNonStemmed.Reset ();
	}
	uint64_t GetHitblockID ( const uint8_t * pWord, int iLength, uint64_t uCrc );
	uint64_t GetKeywordID ( uint8_t * pWord, uint64_t uCrc );
	void DictFlush ();
	bool WriteKeywords ( DictHeader_t * pHeader, int iMemLimit, CVexString & sError );
	/// What follows the words and their infixes.
	void WriteTables (
		DictHeader_t & tHeader, const vex::Vector_T<Checkpoint_t> & dCheckpoints, IVexInfixBuilder * pInfixer );
};
