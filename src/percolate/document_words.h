// The words of some documents, for a look at what stored queries ask for (word_condition.h).

#pragma once

#include "base/open_hash.h"
#include "percolate/word_condition.h"

#include <vector>

struct RtSegment_t;

/// A Bloom filter of one bit a key: tells fast of nearly all words that documents lack. 0 stands for no word, and they
/// always have it.
class KeyMap_c
{
public:
	/// Of a word; odd.
	static uint32_t TermKey ( uint64_t uTerm ) { return GetHighBits ( uTerm ) | 1; }
	/// Of the beginning of a text that lies anywhere within a word; even.
	static uint32_t PartKey ( std::string_view sPart );

	explicit KeyMap_c ( int64_t iKeys );
	void Add ( uint32_t uKey )
	{
		const uint32_t uBit = uKey >> m_iShift;
		m_dBits[uBit / 64] |= uint64_t ( 1 ) << uBit % 64;
	}
	void AddParts ( std::string_view sWord );
	bool Has ( uint32_t uKey ) const
	{
		const uint32_t uBit = uKey >> m_iShift;
		return m_dBits[uBit / 64] >> uBit % 64 & 1;
	}

private:
	int m_iShift;
	vex::Vector_T<uint64_t> m_dBits; ///< one for each value that the highest bits of a key can have

	static uint32_t GetHighBits ( uint64_t uHash )
	{
		// the last letters of a text count only in the lower half of its hash
		return uint32_t ( ( uHash * 0x9E3779B97F4A7C15 ) >> 32 );
	}
};

/// Up to 64 documents. Each word has a number whose bits are the documents that have it, so that the words which a
/// query asks for are joined in a few steps.
class DocumentWords_c
{
public:
	static constexpr int MAX_DOCUMENTS = 64;

	struct Term_t
	{
		uint64_t m_uTerm;
		uint64_t m_uDocuments;
	};
	/// A term may come several times.
	DocumentWords_c ( int iDocuments, VecTraits_T<const Term_t> dTerms );

	const KeyMap_c & GetKeys () const { return m_tKeys; }
	uint64_t GetAll () const { return ~uint64_t ( 0 ) >> ( MAX_DOCUMENTS - m_iDocuments ); }
	uint64_t Find ( uint64_t uTerm ) const
	{
		const uint64_t * pDocuments = m_hTerms.Find ( int64_t ( uTerm ) );
		return pDocuments ? *pDocuments : 0;
	}
	/// Calls fnVisit ( term ) for each word.
	template <typename VISIT> void ForEachTerm ( const VISIT & fnVisit ) const
	{
		m_hTerms.ForEach ( [&] ( int64_t iTerm, uint64_t ) { fnVisit ( uint64_t ( iTerm ) ); } );
	}

private:
	const int m_iDocuments;
	CVexHash<uint64_t> m_hTerms;
	KeyMap_c m_tKeys;
};

/// All documents of a segment, whose row 64 is the first one of the second block.
struct SegmentWords_t
{
	std::vector<DocumentWords_c> m_dBlocks;
	KeyMap_c m_tParts; ///< for wildcards, if they were asked for

	SegmentWords_t ( const RtSegment_t & tSegment, int iCheckpointStep, bool bParts );
};
