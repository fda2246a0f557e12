// Has the lists of the next words in the processor's cache before they are read: most words are rare, and waiting for
// the memory of each took a quarter of a merge.

#pragma once

#include "plainindex/dict_scanner.h"
#include "plainindex/disk_posting_reader.h"

#include <memory>
#include <optional>

class ListsAhead_c
{
public:
	/// The reader of postings is for nothing else.
	ListsAhead_c ( const CWordlist & tWordlist, EVexHitless eHitless, std::unique_ptr<DiskIndexQwordTraits_c> pQword,
		VecTraits_T<const uint8_t> dDoclists, VecTraits_T<const uint8_t> dHitlists );
	/// To call with each word.
	void NextWord ();

private:
	static constexpr int WORDS = 8; ///< from the dictionary to the doclists, and from there to the hitlists

	CVexReader m_tDictReader;
	std::optional<DictScanner_c> m_tScanner;
	std::unique_ptr<DiskIndexQwordTraits_c> m_pQword;
	const VecTraits_T<const uint8_t> m_dDoclists;
	const VecTraits_T<const uint8_t> m_dHitlists;
	int64_t m_dPlaces[WORDS] = {}; ///< of the last words' doclists
	int m_iNext = 0;
};
