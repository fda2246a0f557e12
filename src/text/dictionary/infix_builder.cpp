// In the file, infixes come by their bytes, in blocks of 64 with a 0 behind each. An infix has a byte with the number
// of characters that it shares with the one before it (upper half) and of the others (lower half), those others, and
// the distances between its checkpoints, behind their length in bytes. The table has the first infix and the place of
// each block.
//
// Words come in the order of the dictionary, and their infixes all over the place. They are collected in a table that
// stays in the processor's cache; a full one goes to a temporary file as a sorted run. An infix has its lists in the
// order of the runs.

#include "text/dictionary/infix_builder.h"

#include "base/checksum.h"
#include "base/sort.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "text/dictionary/run_reader.h"
#include "text/tokenizer.h"

#include <algorithm>
#include <bit>

static constexpr int INFIX_BLOCK = 64;
/// Half of them are used. Smaller and larger tables are slower.
static constexpr int SLOTS = 1 << 16;

namespace
{
/// An infix as machine words, zeros behind its last byte.
template <int SIZE> struct Infix_t
{
	uint32_t m_dData[SIZE] = {};

	bool operator== ( const Infix_t & rhs ) const
	{
		uint32_t uDifference = 0;
		for ( int i = 0; i < SIZE; i++ )
			uDifference |= m_dData[i] ^ rhs.m_dData[i];
		return !uDifference;
	}
	/// The first eight bytes as a number that sorts like them.
	uint64_t GetHead () const { return __builtin_bswap64 ( uint64_t ( m_dData[1] ) << 32 | m_dData[0] ); }
	int Compare ( const Infix_t & rhs ) const { return memcmp ( m_dData, rhs.m_dData, sizeof ( m_dData ) ); }
	uint8_t * Bytes () { return reinterpret_cast<uint8_t *> ( m_dData ); }
	const uint8_t * Bytes () const { return reinterpret_cast<const uint8_t *> ( m_dData ); }
	int GetLength () const { return int ( strnlen ( reinterpret_cast<const char *> ( m_dData ), SIZE * 4 ) ); }
};

/// Ascending numbers, up to two of them without memory of their own: most infixes are rare.
class InfixIntvec_c
{
public:
	InfixIntvec_c () = default;
	InfixIntvec_c ( InfixIntvec_c && rhs ) noexcept { *this = std::move ( rhs ); }
	InfixIntvec_c & operator= ( InfixIntvec_c && rhs ) noexcept
	{
		std::swap ( m_uCount, rhs.m_uCount );
		std::swap ( m_uLimit, rhs.m_uLimit );
		std::swap ( m_dInline, rhs.m_dInline );
		return *this;
	}
	~InfixIntvec_c ()
	{
		if ( IsHeap () )
			delete[] m_pHeap;
	}

	/// Returns the bytes that it takes more.
	int Add ( uint32_t uValue )
	{
		if ( m_uCount && Begin ()[m_uCount - 1] == uValue )
			return 0;
		int iBytes = 0;
		if ( m_uCount == m_uLimit )
		{
			iBytes = int ( m_uLimit * 4 * sizeof ( uint32_t ) );
			uint32_t * pNew = new uint32_t[m_uLimit * 4];
			memcpy ( pNew, Begin (), m_uCount * sizeof ( uint32_t ) );
			if ( IsHeap () )
				delete[] m_pHeap;
			m_pHeap = pNew;
			m_uLimit *= 4;
		}
		const_cast<uint32_t *> ( Begin () )[m_uCount++] = uValue;
		return iBytes;
	}
	operator VecTraits_T<const uint32_t> () const { return { Begin (), int64_t ( m_uCount ) }; }

private:
	const uint32_t * Begin () const { return IsHeap () ? m_pHeap : m_dInline; }

	static constexpr uint32_t INLINE = 2;

	uint32_t m_uCount = 0;
	uint32_t m_uLimit = INLINE;
	union
	{
		uint32_t m_dInline[INLINE] = {};
		uint32_t * m_pHeap;
	};

	bool IsHeap () const { return m_uLimit > INLINE; }
};

int GetZipLength ( uint32_t uValue )
{
	return ( std::bit_width ( uValue | 1 ) + 6 ) / 7;
}

template <int SIZE> class InfixBuilder_c final : public IVexInfixBuilder
{
public:
	explicit InfixBuilder_c ( const InfixOverflow_t & tOverflow ) : m_tOverflow ( tOverflow ), m_dSlots ( SLOTS )
	{
		m_dArena.Reserve ( SLOTS / 2 + 1 );
		Clear ();
	}

	void AddWord ( const uint8_t * pWord, int iLength, int iCheckpoint, bool bHasMorphology ) override
	{
		// with morphology only exact forms are searched by their parts
		if ( bHasMorphology && *pWord != 2 )
			return;
		if ( *pWord < 0x20 )
		{
			pWord++;
			iLength--;
		}

		// where each character begins
		int dStarts[SIZE == 2 ? 256 : VEX_MAX_WORD_LEN + 1];
		int iChars = 0;
		for ( int i = 0; i < iLength && iChars < int ( std::size ( dStarts ) ) - 1; iChars++ )
		{
			dStarts[iChars] = i;
			int iBytes = SIZE == 2 || pWord[i] < 0x80 ? 1 : std::max ( std::countl_one ( pWord[i] ), 1 );
			if ( SIZE > 2 && iBytes > SIZE )
				return;
			if ( i + iBytes > iLength )
			{
				// long words are cut by the byte; readers would take what follows a part of a letter for its rest
				iLength = i;
				break;
			}
			for ( i++; SIZE > 2 && iBytes > 1 && i < iLength && ( pWord[i] & 0xC0 ) == 0x80; )
				i++;
		}
		dStarts[iChars] = iLength;

		m_dFound.Resize ( 0 );
		for ( int iStart = 0; iStart < iChars - 1; iStart++ )
		{
			Infix_t<SIZE> tKey;
			uint32_t uHash = ~0u;
			int iFirst = dStarts[iStart];
			for ( int iEnd = iStart + 1; iEnd <= std::min ( iStart + MAX_INFIX_CHARS, iChars ); iEnd++ )
			{
				// a key that would not fit is left out, and searches stop before it
				if ( dStarts[iEnd] - iFirst > SIZE * 4 )
					break;
				for ( int i = dStarts[iEnd - 1]; i < dStarts[iEnd]; i++ )
				{
					tKey.Bytes ()[i - iFirst] = pWord[i];
					uHash = ( uHash >> 8 ) ^ g_dVexlorCRC32[( uHash ^ pWord[i] ) & 0xFF];
				}
				if ( iEnd > iStart + 1 )
				{
					m_dFound.Add ( { tKey, uHash } );
					__builtin_prefetch ( &m_dSlots[GetSlot ( uHash )] );
				}
			}
		}
		// infixes lie all over the memory: all of a word are asked for before the first is needed
		for ( const Found_t & tFound : m_dFound )
			__builtin_prefetch ( &m_dArena[m_dSlots[GetSlot ( tFound.m_uHash )].m_uEntry], 1 );
		for ( const Found_t & tFound : m_dFound )
			m_iListBytes += AcquireEntry ( tFound ).m_tCheckpoints.Add ( uint32_t ( iCheckpoint ) );
		if ( m_dArena.GetLength () + MAX_FOUND > SLOTS / 2 || m_iListBytes > m_tOverflow.m_iMemory )
			WriteRun ();
	}

	bool SaveEntries ( CVexWriter & tWriter, CVexString & sError ) override
	{
		tWriter.Tag ( "infix-entries" );
		if ( m_dRuns.IsEmpty () )
			ForEachEntry ( [&] ( const InfixHashEntry_t & tEntry )
				{ SaveEntry ( tWriter, tEntry.m_tKey, tEntry.m_tCheckpoints ); } );
		else
		{
			WriteRun ();
			m_tOverflow.m_tWriter.Flush ();
			if ( m_tOverflow.m_tWriter.IsError () || !MergeRuns ( tWriter ) )
				return vexFail ( sError, "infix read or write error in the temporary dictionary file" );
		}
		if ( m_iSaved )
			tWriter.PutByte ( 0 );
		if ( tWriter.GetPos () > UINT32_MAX )
			vexDie ( "INTERNAL ERROR: dictionary size %li overflow at infix save", (long)tWriter.GetPos () );
		return true;
	}

	int64_t SaveEntryBlocks ( CVexWriter & tWriter ) override
	{
		tWriter.Tag ( "infix-blocks" );
		int64_t iTable = tWriter.GetPos ();
		tWriter.ZipInt ( uint32_t ( m_dBlocks.GetLength () ) );
		for ( const Block_t & tBlock : m_dBlocks )
		{
			const char * sInfix = reinterpret_cast<const char *> ( &m_dBlockWords[tBlock.m_iWord] );
			tWriter.PutByte ( uint8_t ( strlen ( sInfix ) ) );
			tWriter.Tag ( sInfix );
			tWriter.ZipInt ( tBlock.m_uOffset );
		}
		return iTable;
	}

	int GetBlocksWordsSize () const override { return int ( m_dBlockWords.GetLength () ); }

private:
	struct InfixHashEntry_t
	{
		Infix_t<SIZE> m_tKey;
		InfixIntvec_c m_tCheckpoints;
	};
	struct Slot_t
	{
		uint32_t m_uHash;
		uint32_t m_uEntry; ///< 0 for a free slot: entry 0 is never used
	};
	struct Found_t
	{
		Infix_t<SIZE> m_tKey;
		uint32_t m_uHash;
	};
	struct Sorted_t
	{
		uint64_t m_uHead;
		int m_iEntry;
	};
	struct Block_t
	{
		int m_iWord;
		uint32_t m_uOffset;
	};

	/// A sorted run while it is read.
	struct Run_t
	{
		CVexBin m_tBin;
		Infix_t<SIZE> m_tKey;

		bool ReadKey () { return m_tBin.ReadBytes ( m_tKey.m_dData, sizeof ( m_tKey ) ) == CVexBin::BIN_READ_OK; }
	};
	/// Runs with the same infix come in their own order.
	struct ByKey_t
	{
		const Run_t * m_dRuns;
		bool IsLess ( int a, int b ) const
		{
			const int iOrder = m_dRuns[a].m_tKey.Compare ( m_dRuns[b].m_tKey );
			return iOrder ? iOrder < 0 : a < b;
		}
	};

	static constexpr int64_t MIN_BUFFER = 4096;
	static constexpr int64_t MAX_BUFFER = 65536;
	/// What one word can add.
	static constexpr int MAX_FOUND = 256 * MAX_INFIX_CHARS;

	const InfixOverflow_t m_tOverflow;
	CVexFixedVector<Slot_t> m_dSlots;
	vex::Vector_T<InfixHashEntry_t> m_dArena;
	int64_t m_iListBytes = 0;
	vex::Vector_T<int64_t> m_dRuns;	 ///< where each begins in the temporary file
	vex::Vector_T<Found_t> m_dFound; ///< of the word being added
	int64_t m_iSaved = 0;
	Infix_t<SIZE> m_tLast; ///< that was saved
	vex::Vector_T<Block_t> m_dBlocks;
	VexTightVector_T<uint8_t> m_dBlockWords;

	int64_t GetSlot ( uint64_t uHash ) const { return int64_t ( uHash ) & ( m_dSlots.GetLength () - 1 ); }
	void Clear ()
	{
		for ( InfixHashEntry_t & tEntry : m_dArena )
			tEntry = InfixHashEntry_t ();
		m_dArena.Resize ( 0 );
		m_dArena.Add ( InfixHashEntry_t () );
		m_dSlots.Fill ( { 0, 0 } );
		m_iListBytes = 0;
	}

	InfixHashEntry_t & AcquireEntry ( const Found_t & tFound )
	{
		int64_t i = GetSlot ( tFound.m_uHash );
		for ( ; m_dSlots[i].m_uEntry; i = GetSlot ( uint64_t ( i ) + 1 ) )
			if ( m_dSlots[i].m_uHash == tFound.m_uHash && m_dArena[m_dSlots[i].m_uEntry].m_tKey == tFound.m_tKey )
				return m_dArena[m_dSlots[i].m_uEntry];
		m_dSlots[i] = { tFound.m_uHash, uint32_t ( m_dArena.GetLength () ) };
		InfixHashEntry_t & tEntry = m_dArena.Add ( InfixHashEntry_t () );
		tEntry.m_tKey = tFound.m_tKey;
		return tEntry;
	}

	template <typename FN> void ForEachEntry ( FN fnEntry )
	{
		vex::Vector_T<Sorted_t> dOrder;
		dOrder.Reserve ( m_dArena.GetLength () );
		for ( int i = 1; i < m_dArena.GetLength (); i++ )
			dOrder.Add ( { m_dArena[i].m_tKey.GetHead (), i } );
		std::sort ( dOrder.begin (), dOrder.end (),
			[this] ( const Sorted_t & a, const Sorted_t & b )
			{
				if ( SIZE == 2 || a.m_uHead != b.m_uHead )
					return a.m_uHead < b.m_uHead;
				return m_dArena[a.m_iEntry].m_tKey.Compare ( m_dArena[b.m_iEntry].m_tKey ) < 0;
			} );
		for ( const Sorted_t & tSorted : dOrder )
			fnEntry ( m_dArena[tSorted.m_iEntry] );
	}

	/// An infix takes its machine words, the number of its checkpoints and the distances between them.
	void WriteRun ()
	{
		CVexWriter & tWriter = m_tOverflow.m_tWriter;
		m_dRuns.Add ( tWriter.GetPos () );
		ForEachEntry (
			[&] ( const InfixHashEntry_t & tEntry )
			{
				const VecTraits_T<const uint32_t> dCheckpoints = tEntry.m_tCheckpoints;
				tWriter.PutBytes ( tEntry.m_tKey.m_dData, sizeof ( tEntry.m_tKey ) );
				tWriter.ZipInt ( uint32_t ( dCheckpoints.GetLength () ) );
				uint32_t uLast = 0;
				for ( uint32_t uCheckpoint : dCheckpoints )
					tWriter.ZipInt ( uCheckpoint - std::exchange ( uLast, uCheckpoint ) );
			} );
		Clear ();
	}

	bool MergeRuns ( CVexWriter & tWriter )
	{
		const int iRuns = int ( m_dRuns.GetLength () );
		m_dRuns.Add ( m_tOverflow.m_tWriter.GetPos () );
		const int iBuffer = int ( std::clamp<int64_t> ( m_tOverflow.m_iMemory / iRuns, MIN_BUFFER, MAX_BUFFER ) );
		CVexFixedVector<Run_t> dRuns ( iRuns );
		CVexQueue<int, ByKey_t> tQueue ( iRuns, { dRuns.Begin () } );
		for ( int i = 0; i < iRuns; i++ )
		{
			CVexBin & tBin = dRuns[i].m_tBin;
			tBin.m_iFilePos = m_dRuns[i];
			tBin.m_iFileLeft = m_dRuns[i + 1] - m_dRuns[i];
			tBin.Init ( m_tOverflow.m_iFD, m_tOverflow.m_pOffset, iBuffer );
			if ( tBin.IsDone () )
				continue;
			if ( !dRuns[i].ReadKey () )
				return false;
			tQueue.Push ( i );
		}

		vex::Vector_T<uint32_t> dCheckpoints;
		Infix_t<SIZE> tKey;
		while ( tQueue.GetLength () )
		{
			const int iRun = tQueue.Root ();
			tQueue.Pop ();
			Run_t & tRun = dRuns[iRun];
			if ( !( tRun.m_tKey == tKey ) )
			{
				if ( !dCheckpoints.IsEmpty () )
					SaveEntry ( tWriter, tKey, dCheckpoints );
				dCheckpoints.Resize ( 0 );
				tKey = tRun.m_tKey;
			}
			uint32_t uCheckpoint = 0;
			for ( uint32_t i = tRun.m_tBin.UnzipInt (); i && !tRun.m_tBin.IsError (); i-- )
			{
				uCheckpoint += tRun.m_tBin.UnzipInt ();
				// a run may begin within a block of the dictionary
				if ( dCheckpoints.IsEmpty () || dCheckpoints.Last () != uCheckpoint )
					dCheckpoints.Add ( uCheckpoint );
			}
			if ( tRun.m_tBin.IsError () || ( !tRun.m_tBin.IsDone () && !tRun.ReadKey () ) )
				return false;
			if ( !tRun.m_tBin.IsDone () )
				tQueue.Push ( iRun );
		}
		if ( !dCheckpoints.IsEmpty () )
			SaveEntry ( tWriter, tKey, dCheckpoints );
		return true;
	}

	void SaveEntry ( CVexWriter & tWriter, const Infix_t<SIZE> & tKey, VecTraits_T<const uint32_t> dCheckpoints )
	{
		const uint8_t * pKey = tKey.Bytes ();
		int iLength = tKey.GetLength ();
		const bool bFirst = m_iSaved++ % INFIX_BLOCK == 0;
		if ( bFirst )
		{
			if ( m_iSaved > 1 )
				tWriter.PutByte ( 0 );
			m_dBlocks.Add ( { int ( m_dBlockWords.GetLength () ), uint32_t ( tWriter.GetPos () ) } );
			m_dBlockWords.Append ( { pKey, iLength } );
			m_dBlockWords.Add ( 0 );
		}

		// the prefix shared with the entry before counts characters
		int iPrefix = 0, iPrefixBytes = 0, iChars = 0;
		bool bShared = !bFirst;
		for ( int i = 0; i < iLength; iChars++ )
		{
			int iBytes = SIZE == 2 ? 1 : std::min ( vexUtf8CharBytes ( pKey[i] ), iLength - i );
			bShared = bShared && !memcmp ( pKey + i, m_tLast.Bytes () + i, iBytes );
			i += iBytes;
			if ( bShared )
			{
				iPrefix++;
				iPrefixBytes = i;
			}
		}
		tWriter.PutByte ( uint8_t ( iPrefix << 4 | ( iChars - iPrefix ) ) );
		tWriter.PutBytes ( pKey + iPrefixBytes, iLength - iPrefixBytes );

		int iBytes = 0;
		uint32_t uLast = 0;
		for ( uint32_t uCheckpoint : dCheckpoints )
			iBytes += GetZipLength ( uCheckpoint - std::exchange ( uLast, uCheckpoint ) );
		tWriter.ZipInt ( uint32_t ( iBytes ) );
		uLast = 0;
		for ( uint32_t uCheckpoint : dCheckpoints )
			tWriter.ZipInt ( uCheckpoint - std::exchange ( uLast, uCheckpoint ) );
		m_tLast = tKey;
	}
};
} // namespace

IVexInfixBuilder * vexCreateInfixBuilder ( int iCodepointBytes, const InfixOverflow_t & tOverflow, CVexString & sError )
{
	sError = CVexString ();
	switch ( iCodepointBytes )
	{
	case 0: return nullptr;
	case 1: return new InfixBuilder_c<2> ( tOverflow );
	case 2: return new InfixBuilder_c<3> ( tOverflow );
	case 3: return new InfixBuilder_c<5> ( tOverflow );
	default: vexFail ( sError, "unhandled max infix codepoint size %d", iCodepointBytes ); return nullptr;
	}
}
