// The matches of one search for words, packed: document ids and weights, nothing else. Besides them only what the
// result says of the words. One ranker fills an entry; after Finish() it never changes again and any number of searches
// replay it.

#pragma once

#include "base/open_hash.h"
#include "base/owned_string.h"
#include "base/refcount.h"
#include "base/vector.h"

#include <memory>

class QcacheEntry_c : public IVexRefcountedMT
{
public:
	static constexpr int FRAME_MATCHES = 32;

	// Bytes of the stream. RESET alone stands for a ranker that started anew: ids count from 0 again. All others are
	// the header of a frame. The first three bits have the width of an id, the next two that of a weight, both less 1.
	static constexpr uint8_t RESET = 0x40;
	static constexpr uint8_t PARTIAL = 0x80;	  ///< fewer matches than FRAME_MATCHES; the next byte has their number
	static constexpr uint8_t WEIGHT_INDEX = 0x20; ///< weights are places in the table of weights

	const int64_t m_iIndexId; ///< the loaded state of the index that was searched
	const int64_t m_iStartTime;
	int m_iQueryMsec = 0;
	// what the cache finds it by
	uint64_t m_uKey = 0;
	vex::Vector_T<uint64_t> m_dFilters; ///< ascending

	struct Word_t
	{
		CVexString m_sWord;
		int64_t m_iDocs;
		int64_t m_iHits;
	};
	vex::Vector_T<Word_t> m_dWords;

	explicit QcacheEntry_c ( int64_t iIndexId );
	~QcacheEntry_c () override;

	void Append ( uint64_t uDocid, uint32_t uWeight )
	{
		m_pWork->m_dIds[m_iPending] = uDocid;
		m_pWork->m_dWeights[m_iPending++] = uWeight;
		if ( m_iPending == Work_t::MATCHES )
			Pack ();
	}
	void RankerReset ();
	int64_t GetPackedBytes () const { return m_pWork->m_dFrames.GetLength (); }
	/// How long the search has taken so far.
	int GetMsec () const;
	void Finish ();

	// of a finished entry
	/// In bytes, with room that is not used.
	int64_t GetSize () const;
	const VexTightVector_T<uint8_t> & GetFrames () const { return m_dFrames; }
	const vex::Vector_T<uint32_t> & GetWeights () const { return m_dWeights; }

private:
	/// Matches as they come. Many searches fill an entry and few are kept, so most are never packed.
	struct Work_t
	{
		static constexpr int MATCHES = 1 << 16;

		uint64_t m_dIds[MATCHES];
		uint32_t m_dWeights[MATCHES];
		vex::Vector_T<uint8_t> m_dFrames;
	};
	/// Each thread keeps one for its next search: fresh memory would cost more than filling it.
	static thread_local std::unique_ptr<Work_t> m_pSpareWork;

	std::unique_ptr<Work_t> m_pWork; ///< only while the entry is filled
	int m_iPending = 0;				 ///< matches that are not packed yet
	VexTightVector_T<uint8_t> m_dFrames;
	vex::Vector_T<uint32_t> m_dWeights;		  ///< by their place
	std::unique_ptr<CVexHash<int>> m_hPlaces; ///< of each weight; only while the entry is filled
	uint16_t m_dGuesses[256] = {};			  ///< the place that each of a group of weights had last
	uint64_t m_uLastDocid = 0;				  ///< of the last whole frame

	void Pack ();
	/// Uses up the values.
	void PackFrame ( uint64_t * pIds, uint32_t * pWeights, int iMatches );
	void FreeWork ();
	uint32_t GetPlace ( uint32_t uWeight );
};
