/*
 * Gives each different word an id, which is the offset of its length byte in one buffer of texts.
 * A hash table of these ids finds words that are already known, trying the next bucket when one is
 * taken by another word. The ids are also listed in the order they were added, from which the
 * table is filled again when it grows or the texts are cut back.
 */
#include "rt/keyword_blob_dict.h"

#include "base/checksum.h"

static constexpr int MIN_BUCKETS = 1024;

void CRtDictKeywords::ResetKeywords ()
{
	vexEmpty ( m_dTexts );
	m_dTexts.Add ( 0 ); // id 0 is no word
	// a small transaction clears what it used, not the room that a large one before it needed
	if ( ( m_dWords.GetLength () * 8 < m_dBuckets.GetLength () && m_dBuckets.GetLength () > MIN_BUCKETS ) ||
		 m_dBuckets.GetLengthBytes () > MAX_KEPT_BYTES )
		m_dBuckets.Reset ();
	if ( m_dBuckets.IsEmpty () )
		m_dBuckets.Resize ( MIN_BUCKETS );
	m_dBuckets.Fill ( 0 );
	vexEmpty ( m_dWords );
}

uint32_t * CRtDictKeywords::FindBucket ( const uint8_t * pWord, int iLength )
{
	// The mask needs a power of two, which 1024 and its doublings are.
	const uint64_t uMask = uint64_t ( m_dBuckets.GetLength () ) - 1;
	// Ends because at least half of the buckets are free.
	for ( uint64_t uBucket = vexFNV64 ( pWord, iLength, VEX_FNV64_SEED );; uBucket++ )
	{
		uint32_t * pBucket = &m_dBuckets[int64_t ( uBucket & uMask )];
		const uint8_t * sKnown = GetKeyword ( *pBucket );
		if ( !*pBucket || ( *sKnown == iLength && !memcmp ( sKnown + 1, pWord, size_t ( iLength ) ) ) )
			return pBucket;
	}
}

void CRtDictKeywords::CutBack ( int64_t iPackedLen )
{
	if ( iPackedLen == m_dTexts.GetLength () )
		return;
	m_dTexts.Resize ( iPackedLen );
	// Ids ascend, so those to drop are at the end.
	while ( !m_dWords.IsEmpty () && m_dWords.Last () >= iPackedLen )
		m_dWords.Pop ();
	// Clearing single buckets would break the search for words that had moved on past them.
	FillBuckets ();
}

void CRtDictKeywords::FillBuckets ()
{
	m_dBuckets.Fill ( 0 );
	for ( uint32_t uID : m_dWords )
		*FindBucket ( GetKeyword ( uID ) + 1, *GetKeyword ( uID ) ) = uID;
}

uint64_t CRtDictKeywords::AddKeyword ( const uint8_t * pWord, int iLength )
{
	if ( !iLength )
		return 0;
	if ( iLength > VEX_MAX_KEYWORD )
	{
		m_sWarning.SetSprintf ( m_iClipped++ ? "word overrun buffer, clipped!!! clipped='%.*s', length=%d(%d)"
											 : ", clipped='%.*s', length=%d(%d)",
			VEX_MAX_KEYWORD, reinterpret_cast<const char *> ( pWord ), VEX_MAX_KEYWORD, iLength );
		// Cut before the lookup, so long words with the same beginning share an id.
		iLength = VEX_MAX_KEYWORD;
	}
	uint32_t * pBucket = FindBucket ( pWord, iLength );
	if ( *pBucket )
		return *pBucket;
	if ( m_dTexts.GetLength () + iLength >= vex::MAX_ELEMENTS )
		return 0; // no transaction may have so many, so the document is refused
	const uint32_t uID = uint32_t ( m_dTexts.GetLength () );
	*pBucket = uID;
	uint8_t * pText = m_dTexts.AddN ( iLength + 1 );
	*pText = uint8_t ( iLength );
	memcpy ( pText + 1, pWord, size_t ( iLength ) );
	m_dWords.Add ( uID );
	// The 513th word makes 1024 buckets 2048. pBucket is stale after that, hence uID is returned.
	if ( m_dWords.GetLength () * 2 > m_dBuckets.GetLength () )
	{
		m_dBuckets.Resize ( m_dBuckets.GetLength () * 2 );
		FillBuckets ();
	}
	return uID;
}

void CRtDictKeywords::GrabLastWarning ( CVexString & sWarning )
{
	if ( m_iClipped )
		sWarning = m_sWarning;
	m_iClipped = 0;
}
