#include "text/dictionary/crc_dictionary.h"

/// The list of stopwords can be that of the other kind of dictionary: disk chunks have it from the live index, and a
/// live index from a plain one that it took over. The longer ids tell.
template <bool CRC32DICT, typename BASE>
uint64_t HashDict_T<CRC32DICT, BASE>::GetPlainID ( const uint8_t * pWord, int iLength ) const
{
	const uint64_t uID = vexHashWord<CRC32DICT> ( pWord, iLength );
	const vex::Vector_T<uint64_t> * pStopwords = this->GetStopwords ();
	if ( !pStopwords )
		return uID;
	const bool bOwnKind = ( pStopwords->Last () <= UINT32_MAX ) == CRC32DICT;
	const uint64_t uKey = bOwnKind ? uID : vexHashWord<!CRC32DICT> ( pWord, iLength );
	const bool bListed =
		uKey >= ( *pStopwords )[0] && uKey <= pStopwords->Last () && pStopwords->BinarySearch ( uKey ) != nullptr;
	return bListed ? 0 : uID;
}

template <bool CRC32DICT, typename BASE> uint64_t HashDict_T<CRC32DICT, BASE>::GetWordID ( uint8_t * pWord )
{
	if ( this->GetSettings ().m_bStopwordsUnstemmed )
	{
		if ( IsStopWord ( pWord ) )
			return 0;
		if ( *pWord >= 0x20 )
			this->ApplyStemmers ( pWord );
		return *pWord ? vexHashWord<CRC32DICT> ( pWord, vexStrlen ( pWord ) ) : 0;
	}
	if ( *pWord >= 0x20 )
		this->ApplyStemmers ( pWord );
	return *pWord ? GetPlainID ( pWord, vexStrlen ( pWord ) ) : 0;
}

template <bool CRC32DICT, typename BASE> uint64_t HashDict_T<CRC32DICT, BASE>::GetWordIDWithMarkers ( uint8_t * pWord )
{
	const bool bUnstemmed = this->GetSettings ().m_bStopwordsUnstemmed;
	bool bStopword = bUnstemmed && IsStopWord ( pWord + 1 );
	this->ApplyStemmers ( pWord + 1 );
	bStopword |= !bUnstemmed && IsStopWord ( pWord + 1 );
	int iLength = vexStrlen ( pWord );
	pWord[iLength++] = MAGIC_WORD_TAIL;
	pWord[iLength] = '\0';
	return bStopword ? 0 : vexHashWord<CRC32DICT> ( pWord, iLength );
}

template <bool CRC32DICT, typename BASE> uint64_t HashDict_T<CRC32DICT, BASE>::GetWordIDNonStemmed ( uint8_t * pWord )
{
	// the mark of an exact form does not hide a stopword
	return IsStopWord ( *pWord < 0x20 ? pWord + 1 : pWord ) ? 0 : vexHashWord<CRC32DICT> ( pWord, vexStrlen ( pWord ) );
}

template <bool CRC32DICT, typename BASE>
uint64_t HashDict_T<CRC32DICT, BASE>::GetWordID ( const uint8_t * pWord, int iLength, bool bFilterStops )
{
	return bFilterStops ? GetPlainID ( pWord, iLength ) : vexHashWord<CRC32DICT> ( pWord, iLength );
}

template class HashDict_T<false, CVexTemplateDictTraits>;
template class HashDict_T<false, CVexDiskDictTraits>;
template class HashDict_T<true, CVexDiskDictTraits>;

void CVexDictCRC::GetTokenIDs ( const ShortToken_t * pTokens, int iTokens, uint64_t * pIDs )
{
	if ( m_tCache.IsEmpty () )
	{
		CVexDict::GetTokenIDs ( pTokens, iTokens, pIDs );
		return;
	}
	for ( int i = 0; i < iTokens; i++ )
	{
		WordCache_c::Entry_t & tKnown = m_tCache.GetPlace ( pTokens[i] );
		if ( !( tKnown.m_tToken == pTokens[i] ) )
			tKnown = { pTokens[i], GetTokenID ( pTokens[i].GetText () ) };
		pIDs[i] = tKnown.m_uWordID;
	}
}

// The dictionary file of dict=crc: a byte of value 1, the words in blocks of 64, and for each block the id of its first
// word and its place, in 8 bytes each. A word has, zipped, its id and the place of its doclist, both as the distance to
// the word before it in the block, its documents and hits, and above 128 documents the place of its skiplist.

void CVexDiskDictTraits::DictBegin ( CVexAutofile &, CVexAutofile & tDict, int )
{
	m_wrDict.SetFile ( tDict, nullptr, m_sWriterError );
	m_wrDict.PutByte ( 1 );
}

void CVexDiskDictTraits::DictEntry ( const CVexDictEntry & tEntry )
{
	if ( m_iEntries % VEX_WORDLIST_CHECKPOINT == 0 )
	{
		if ( m_iEntries )
			DictEndEntries ( tEntry.m_iDoclistOffset );
		m_uLastWordID = 0;
		m_iLastDoclistPos = 0;
		m_dCheckpoints.Add ( { { tEntry.m_uWordID }, m_wrDict.GetPos () } );
	}
	m_wrDict.ZipOffset ( tEntry.m_uWordID - m_uLastWordID );
	m_wrDict.ZipOffset ( uint64_t ( tEntry.m_iDoclistOffset - m_iLastDoclistPos ) );
	m_wrDict.ZipInt ( uint32_t ( tEntry.m_iDocs ) );
	m_wrDict.ZipInt ( uint32_t ( tEntry.m_iHits ) );
	if ( tEntry.m_iDocs > VEX_SKIPLIST_BLOCK )
		m_wrDict.ZipOffset ( uint64_t ( tEntry.m_iSkiplistOffset ) );
	m_uLastWordID = tEntry.m_uWordID;
	m_iLastDoclistPos = tEntry.m_iDoclistOffset;
	m_iEntries++;
}

void CVexDiskDictTraits::DictEndEntries ( int64_t iDoclistOffset )
{
	// a difference of 0 ends a block; the length of its last doclist follows
	m_wrDict.ZipInt ( 0 );
	m_wrDict.ZipOffset ( uint64_t ( iDoclistOffset - m_iLastDoclistPos ) );
}

bool CVexDiskDictTraits::DictEnd ( DictHeader_t * pHeader, int, CVexString & sError )
{
	pHeader->m_iDictCheckpointsOffset = m_wrDict.GetPos ();
	pHeader->m_iDictCheckpoints = int ( m_dCheckpoints.GetLength () );
	for ( const CVexWordlistCheckpoint & tCheckpoint : m_dCheckpoints )
	{
		m_wrDict.PutOffset ( int64_t ( tCheckpoint.m_uWordID ) );
		m_wrDict.PutOffset ( tCheckpoint.m_iWordlistOffset );
	}
	return m_wrDict.CloseFile () || vexFail ( sError, "%s", m_sWriterError.scstr () );
}
