// The dictionary file of dict=keywords. Words come in the order of their hashes, the file wants them by their text:
// they are sorted in memory, written out in sorted blocks whenever that is full, and merged in the end.
//
// The file begins with a byte of value 1. Behind it, numbers are zipped unless their width is given:
//
//   words        in blocks of 64. A word has its text as PutDelta() shortens it, the place of its doclist, its
//   documents
//                and hits, a byte as hint from 256 documents on, and the place of its skiplist above 128. Two zeros end
//                a block.
//   infixes      with infixes only; see infix_builder.cpp
//   checkpoints  for each block its first word, behind its length in 4 bytes, and its place in 8 bytes
//   blocks of the infixes, and the numbers of the index header that lead through this file

#include "base/log.h"
#include "base/utf8_text.h"
#include "text/dictionary/infix_builder.h"
#include "text/dictionary/keywords_dictionary.h"
#include "text/dictionary/run_reader.h"

static constexpr int MIN_DICT_MEMORY = 3 << 20;
static constexpr int KEYWORD_CHUNK = 65536;
/// What a collected entry counts towards the limit.
static constexpr int KEYWORD_MEMORY = 32;

void CVexDictKeywords::DictBegin ( CVexAutofile & tTempDict, CVexAutofile & tDict, int iDictLimit )
{
	m_iTmpFD = tTempDict.GetFD ();
	m_iTmpOffset = 0;
	m_wrTmpDict.SetFile ( tTempDict, &m_iTmpOffset, m_sWriterError );
	m_wrDict.SetFile ( tDict, nullptr, m_sWriterError );
	m_wrDict.PutByte ( 1 );
	m_iMemLimit = std::max ( iDictLimit, MIN_DICT_MEMORY );
}

void CVexDictKeywords::DictEntry ( const CVexDictEntry & tEntry )
{
	if ( !tEntry.m_iDocs )
		return;
	int iLength = vexStrlen ( tEntry.m_sKeyword );

	// memory grows in chunks, and so does what is counted
	int64_t iChunks = ( m_dKeywords.GetLength () + KEYWORD_CHUNK - 1 ) / KEYWORD_CHUNK;
	int64_t iMemory = iChunks * KEYWORD_CHUNK * KEYWORD_MEMORY + m_tKeywordTexts.GetMemUse ();
	bool bNewChunk = m_dKeywords.GetLength () % KEYWORD_CHUNK == 0;
	if ( ( bNewChunk && iMemory + KEYWORD_CHUNK * KEYWORD_MEMORY > m_iMemLimit ) ||
		 ( m_tKeywordTexts.NeedsChunk ( iLength ) && iMemory + CVexTextPool::CHUNK > m_iMemLimit ) )
		DictFlush ();

	bool bSkiplist = tEntry.m_iDocs > VEX_SKIPLIST_BLOCK;
	m_bSkiplistsFit &= !bSkiplist || tEntry.m_iSkiplistOffset <= UINT32_MAX;
	m_dKeywords.Add ( { m_tKeywordTexts.Add ( tEntry.m_sKeyword, iLength ), tEntry.m_iDoclistOffset, tEntry.m_iDocs,
		tEntry.m_iHits, vexDoclistHintPack ( tEntry.m_iDocs, tEntry.m_iDoclistLength ),
		bSkiplist ? uint32_t ( tEntry.m_iSkiplistOffset ) : 0 } );
}

namespace
{
/// Most words differ in their first eight bytes, which compare as one number.
struct SortedKeyword_t
{
	uint64_t m_uHead;
	const uint8_t * m_sKeyword;
	int m_iEntry;

	bool operator<( const SortedKeyword_t & rhs ) const
	{
		if ( m_uHead != rhs.m_uHead )
			return m_uHead < rhs.m_uHead;
		return strcmp ( (const char *)m_sKeyword, (const char *)rhs.m_sKeyword ) < 0;
	}
};

uint64_t GetHead ( const uint8_t * sKeyword )
{
	uint64_t uHead = 0;
	for ( int i = 0; i < 8; i++ )
		uHead = uHead << 8 | ( *sKeyword ? *sKeyword++ : 0 );
	return uHead;
}
} // namespace

void CVexDictKeywords::DictFlush ()
{
	if ( m_dKeywords.IsEmpty () )
		return;
	vex::Vector_T<SortedKeyword_t> dOrder;
	dOrder.Reserve ( m_dKeywords.GetLength () );
	for ( int i = 0; i < m_dKeywords.GetLength (); i++ )
		dOrder.Add ( { GetHead ( m_dKeywords[i].m_sKeyword ), m_dKeywords[i].m_sKeyword, i } );
	std::sort ( dOrder.begin (), dOrder.end () );

	DictBlock_t tBlock{ m_wrTmpDict.GetPos (), 0 };
	static constexpr int64_t AHEAD = 16; // entries and texts lie all over the memory
	for ( const SortedKeyword_t & tSorted : dOrder )
	{
		const SortedKeyword_t & tLater = *std::min<const SortedKeyword_t *> ( &tSorted + AHEAD, &dOrder.Last () );
		__builtin_prefetch ( &m_dKeywords[tLater.m_iEntry] );
		__builtin_prefetch ( tLater.m_sKeyword );
		const DictKeyword_t & tWord = m_dKeywords[tSorted.m_iEntry];
		int iLength = vexStrlen ( tWord.m_sKeyword );
		m_wrTmpDict.PutByte ( uint8_t ( iLength ) );
		m_wrTmpDict.PutBytes ( tWord.m_sKeyword, iLength );
		m_wrTmpDict.ZipOffset ( uint64_t ( tWord.m_iDoclistOffset ) );
		m_wrTmpDict.ZipInt ( uint32_t ( tWord.m_iDocs ) );
		m_wrTmpDict.ZipInt ( uint32_t ( tWord.m_iHits ) );
		m_wrTmpDict.PutByte ( tWord.m_uHint );
		if ( tWord.m_iDocs > VEX_SKIPLIST_BLOCK )
			m_wrTmpDict.ZipInt ( tWord.m_uSkiplistOffset );
	}
	tBlock.m_iLength = m_wrTmpDict.GetPos () - tBlock.m_iPos;
	m_dDictBlocks.Add ( tBlock );
	m_dKeywords.Resize ( 0 );
	m_tKeywordTexts.Reset ();
}

/// The entries of one sorted block, one at a time.
class CVexDictKeywords::BlockReader_c
{
public:
	DictKeyword_t m_tEntry;
	int m_iLength = 0;

	void Init ( const DictBlock_t & tBlock, int iFD, int64_t * pSharedOffset, int iBufferSize )
	{
		m_tBin.m_iFilePos = tBlock.m_iPos;
		m_tBin.m_iFileLeft = tBlock.m_iLength;
		m_tBin.Init ( iFD, pSharedOffset, int ( std::min<int64_t> ( iBufferSize, tBlock.m_iLength + 16 ) ) );
		m_tEntry.m_sKeyword = m_sKeyword;
	}
	bool IsDone () const { return m_tBin.IsDone (); }
	[[nodiscard]] bool Read ()
	{
		m_iLength = m_tBin.ReadByte ();
		if ( m_iLength < 0 || m_iLength >= VEX_KEYWORD_BUFFER ||
			 m_tBin.ReadBytes ( m_sKeyword, m_iLength ) != CVexBin::BIN_READ_OK )
			return false;
		m_sKeyword[m_iLength] = '\0';
		m_tEntry.m_iDoclistOffset = int64_t ( m_tBin.UnzipOffset () );
		m_tEntry.m_iDocs = int ( m_tBin.UnzipInt () );
		m_tEntry.m_iHits = int ( m_tBin.UnzipInt () );
		m_tEntry.m_uHint = uint8_t ( m_tBin.ReadByte () );
		m_tEntry.m_uSkiplistOffset = m_tEntry.m_iDocs > VEX_SKIPLIST_BLOCK ? m_tBin.UnzipInt () : 0;
		return !m_tBin.IsError ();
	}

private:
	CVexBin m_tBin;
	uint8_t m_sKeyword[VEX_KEYWORD_BUFFER];
};

/// The first word of a block of the file.
struct CVexDictKeywords::Checkpoint_t
{
	CVexString m_sWord;
	int64_t m_iPos;
};

struct CVexDictKeywords::ByKeyword_t
{
	const BlockReader_c * m_dReaders;
	bool IsLess ( int a, int b ) const
	{
		return strcmp ( (const char *)m_dReaders[a].m_tEntry.m_sKeyword,
				   (const char *)m_dReaders[b].m_tEntry.m_sKeyword ) < 0;
	}
};

bool CVexDictKeywords::DictEnd ( DictHeader_t * pHeader, int iMemLimit, CVexString & sError )
{
	DictFlush ();
	m_wrTmpDict.Flush ();
	bool bDone = !m_wrTmpDict.IsError ();
	if ( !m_bSkiplistsFit )
		bDone = vexFail ( sError, "skiplists of over 4 GB do not fit the dictionary" );
	else if ( bDone && m_dDictBlocks.IsEmpty () )
	{
		pHeader->m_iDictCheckpoints = 0;
		pHeader->m_iDictCheckpointsOffset = m_wrDict.GetPos ();
	}
	else if ( bDone )
		bDone = WriteKeywords ( pHeader, iMemLimit, sError );
	const bool bTmpWritten = m_wrTmpDict.CloseFile ();
	if ( !m_wrDict.CloseFile () || !bTmpWritten )
		return vexFail ( sError, "dictionary write error (out of space?)" );
	return bDone;
}

bool CVexDictKeywords::WriteKeywords ( DictHeader_t * pHeader, int iMemLimit, CVexString & sError )
{
	CVexScopedPtr<IVexInfixBuilder> pInfixer ( vexCreateInfixBuilder (
		pHeader->m_iInfixCodepointBytes, { m_wrTmpDict, m_iTmpFD, &m_iTmpOffset, iMemLimit / 4 }, sError ) );
	if ( !sError.IsEmpty () )
		return false;

	const int iBlocks = int ( m_dDictBlocks.GetLength () );
	// no word about small buffers: they take no longer here, and not every caller's memory comes from mem_limit
	const int iBinSize = CVexBin::CalcBinSize ( iMemLimit, iBlocks, nullptr );
	CVexFixedVector<BlockReader_c> dReaders ( iBlocks );
	CVexQueue<int, ByKeyword_t> tQueue ( iBlocks, { dReaders.Begin () } );
	const auto fnRead = [&] ( int iBlock )
	{
		if ( !dReaders[iBlock].Read () )
			return vexFail ( sError, "entry read error in dictionary sort (bin %d of %d)", iBlock, iBlocks );
		tQueue.Push ( iBlock );
		return true;
	};
	for ( int i = 0; i < iBlocks; i++ )
	{
		dReaders[i].Init ( m_dDictBlocks[i], m_iTmpFD, &m_iTmpOffset, iBinSize );
		if ( !fnRead ( i ) )
			return false;
	}

	vex::Vector_T<Checkpoint_t> dCheckpoints;
	CVexKeywordDeltaWriter tDelta;
	const bool bHasMorphology = HasMorphology ();
	for ( int64_t iWords = 0; tQueue.GetLength (); iWords++ )
	{
		const int iBlock = tQueue.Root ();
		const DictKeyword_t & tWord = dReaders[iBlock].m_tEntry;
		const int iLength = dReaders[iBlock].m_iLength;
		if ( iWords % VEX_WORDLIST_CHECKPOINT == 0 )
		{
			if ( iWords )
			{
				m_wrDict.ZipInt ( 0 );
				m_wrDict.ZipInt ( 0 );
			}
			dCheckpoints.Add ( { (const char *)tWord.m_sKeyword, m_wrDict.GetPos () } );
			tDelta.Reset ();
		}
		tDelta.PutDelta ( m_wrDict, tWord.m_sKeyword, iLength );
		m_wrDict.ZipOffset ( uint64_t ( tWord.m_iDoclistOffset ) );
		m_wrDict.ZipInt ( uint32_t ( tWord.m_iDocs ) );
		m_wrDict.ZipInt ( uint32_t ( tWord.m_iHits ) );
		if ( tWord.m_iDocs >= VEX_HINT_DOCS )
			m_wrDict.PutByte ( tWord.m_uHint );
		if ( tWord.m_iDocs > VEX_SKIPLIST_BLOCK )
			m_wrDict.ZipInt ( tWord.m_uSkiplistOffset );
		if ( pInfixer )
			pInfixer->AddWord ( tWord.m_sKeyword, iLength, int ( dCheckpoints.GetLength () ), bHasMorphology );

		tQueue.Pop ();
		if ( !dReaders[iBlock].IsDone () && !fnRead ( iBlock ) )
			return false;
	}
	m_wrDict.ZipInt ( 0 );
	m_wrDict.ZipInt ( 0 );
	if ( pInfixer && !pInfixer->SaveEntries ( m_wrDict, sError ) )
		return false;
	WriteTables ( *pHeader, dCheckpoints, pInfixer.Ptr () );
	return true;
}

void CVexDictKeywords::WriteTables (
	DictHeader_t & tHeader, const vex::Vector_T<Checkpoint_t> & dCheckpoints, IVexInfixBuilder * pInfixer )
{
	tHeader.m_iDictCheckpoints = int ( dCheckpoints.GetLength () );
	tHeader.m_iDictCheckpointsOffset = m_wrDict.GetPos ();
	for ( const Checkpoint_t & tCheckpoint : dCheckpoints )
	{
		m_wrDict.PutString ( tCheckpoint.m_sWord );
		m_wrDict.PutOffset ( tCheckpoint.m_iPos );
	}
	if ( pInfixer )
	{
		tHeader.m_iInfixBlocksOffset = pInfixer->SaveEntryBlocks ( m_wrDict );
		tHeader.m_iInfixBlocksWordsSize = pInfixer->GetBlocksWordsSize ();
		if ( tHeader.m_iInfixBlocksOffset > UINT32_MAX )
			vexDie (
				"INTERNAL ERROR: dictionary size %li overflow at dictend save", (long)tHeader.m_iInfixBlocksOffset );
	}

	// the same numbers as in the index header, for whoever has the dictionary alone
	m_wrDict.Tag ( "dict-header" );
	m_wrDict.ZipInt ( uint32_t ( tHeader.m_iDictCheckpoints ) );
	m_wrDict.ZipOffset ( uint64_t ( tHeader.m_iDictCheckpointsOffset ) );
	m_wrDict.ZipInt ( uint32_t ( tHeader.m_iInfixCodepointBytes ) );
	m_wrDict.ZipInt ( uint32_t ( tHeader.m_iInfixBlocksOffset ) );
}
