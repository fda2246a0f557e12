// The dictionary of one transaction with dict=keywords. A word's id is the place of its text, which is how the words of
// a segment get their texts back.

#pragma once

#include "base/utf8_text.h"
#include "text/dictionary/query_dictionaries.h"

/// For what a thread keeps from one transaction to the next: a large one gives its room back.
constexpr int64_t MAX_KEPT_BYTES = 4 << 20;
template <typename VECTOR> void vexEmpty ( VECTOR & dValues )
{
	dValues.Resize ( 0 );
	if ( dValues.GetLimit () * int64_t ( sizeof ( dValues[0] ) ) > MAX_KEPT_BYTES )
		dValues.Reset ();
}

class CRtDictKeywords : public CVexDictTraits
{
public:
	explicit CRtDictKeywords ( CVexDict * pDict ) : CVexDictTraits ( pDict ) { ResetKeywords (); }

	uint64_t GetWordID ( uint8_t * pWord ) override { return m_pDict->GetWordID ( pWord ) ? AddKeyword ( pWord ) : 0; }
	uint64_t GetWordIDWithMarkers ( uint8_t * pWord ) override
	{
		return m_pDict->GetWordIDWithMarkers ( pWord ) ? AddKeyword ( pWord ) : 0;
	}
	uint64_t GetWordIDNonStemmed ( uint8_t * pWord ) override
	{
		return m_pDict->GetWordIDNonStemmed ( pWord ) ? AddKeyword ( pWord ) : 0;
	}
	uint64_t GetWordID ( const uint8_t * pWord, int iLength, bool bFilterStops ) override
	{
		return m_pDict->GetWordID ( pWord, iLength, bFilterStops ) ? AddKeyword ( pWord, iLength ) : 0;
	}
	/// Tells stopwords where only the word as written is stored.
	void ApplyStemmers ( uint8_t * pWord ) const override { m_pDict->ApplyStemmers ( pWord ); }

	/// A length byte and the text; ids from 1 on.
	const uint8_t * GetKeyword ( uint64_t uID ) const { return m_dTexts.Begin () + uID; }
	/// The ids in the order of their first use.
	VecTraits_T<const uint32_t> GetWords () const { return m_dWords; }
	int64_t GetPackedLen () const { return m_dTexts.GetLength (); }
	void ResetKeywords ();
	/// Forgets the words that have come since GetPackedLen() was this.
	void CutBack ( int64_t iPackedLen );

	/// Moves the warning about words that were cut since the last call, if any.
	void GrabLastWarning ( CVexString & sWarning );

private:
	vex::Vector_T<uint8_t> m_dTexts;
	vex::Vector_T<uint32_t> m_dWords;
	vex::Vector_T<uint32_t> m_dBuckets; ///< ids, 0 for a free one; a power of two, at most half full
	CVexString m_sWarning;
	int m_iClipped = 0;

	uint64_t AddKeyword ( const uint8_t * pWord ) { return AddKeyword ( pWord, vexStrlen ( pWord ) ); }
	uint64_t AddKeyword ( const uint8_t * pWord, int iLength );
	uint32_t * FindBucket ( const uint8_t * pWord, int iLength );
	void FillBuckets ();
};
