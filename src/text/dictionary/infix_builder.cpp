// In the file, infixes come by their bytes, in blocks of 64 with a 0 behind each. An infix has a byte with the number
// of characters that it shares with the one before it (upper half) and of the others (lower half), those others, and
// the distances between its checkpoints, behind their length in bytes. The table has the first infix and the place of
// each block.

#include "text/dictionary/infix_builder.h"

#include "base/checksum.h"
#include "base/mapped_memory.h"
#include "base/utf8_text.h"
#include "base/writer.h"

#include <algorithm>
#include <bit>

static constexpr int MAX_WORD_CHARS = 42;
static constexpr int INFIX_BLOCK = 64;
static constexpr int FIRST_SLOTS = 1 << 16;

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

	void Add ( uint32_t uValue )
	{
		if ( m_uCount && Begin ()[m_uCount - 1] == uValue )
			return;
		if ( m_uCount == m_uLimit )
		{
			uint32_t * pNew = new uint32_t[m_uLimit * 4];
			memcpy ( pNew, Begin (), m_uCount * sizeof ( uint32_t ) );
			if ( IsHeap () )
				delete[] m_pHeap;
			m_pHeap = pNew;
			m_uLimit *= 4;
		}
		const_cast<uint32_t *> ( Begin () )[m_uCount++] = uValue;
	}
	int GetLength () const { return int ( m_uCount ); }
	const uint32_t * Begin () const { return IsHeap () ? m_pHeap : m_dInline; }

private:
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
	InfixBuilder_c ()
	{
		SetSlots ( FIRST_SLOTS );
		m_dArena.Add ( InfixHashEntry_t () );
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
		int dStarts[SIZE == 2 ? 256 : MAX_WORD_CHARS + 1];
		int iChars = 0;
		for ( int i = 0; i < iLength && iChars < int ( std::size ( dStarts ) ) - 1; iChars++ )
		{
			dStarts[iChars] = i;
			int iBytes = SIZE == 2 || pWord[i] < 0x80 ? 1 : std::max ( std::countl_one ( pWord[i] ), 1 );
			if ( SIZE > 2 && iBytes > SIZE )
				return;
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
			AcquireEntry ( tFound ).m_tCheckpoints.Add ( uint32_t ( iCheckpoint ) );
	}

	void SaveEntries ( CVexWriter & tWriter ) override
	{
		tWriter.Tag ( "infix-entries" );
		vex::Vector_T<Sorted_t> dOrder;
		dOrder.Reserve ( m_dArena.GetLength () );
		for ( int i = 1; i < m_dArena.GetLength (); i++ )
			dOrder.Add ( { m_dArena[i].m_tKey.GetHead (), i } );
		std::sort ( dOrder.begin (), dOrder.end (),
			[this] ( const Sorted_t & a, const Sorted_t & b )
			{
				if ( SIZE == 2 || a.m_uHead != b.m_uHead )
					return a.m_uHead < b.m_uHead;
				return memcmp ( m_dArena[a.m_iEntry].m_tKey.m_dData + 2, m_dArena[b.m_iEntry].m_tKey.m_dData + 2,
						   ( SIZE - 2 ) * 4 ) < 0;
			} );

		static constexpr int AHEAD = 16;
		const Infix_t<SIZE> * pPrev = nullptr;
		for ( int i = 0; i < dOrder.GetLength (); i++ )
		{
			if ( i + AHEAD < dOrder.GetLength () )
				__builtin_prefetch ( &m_dArena[dOrder[i + AHEAD].m_iEntry] );
			const InfixHashEntry_t & tEntry = m_dArena[dOrder[i].m_iEntry];
			if ( i % INFIX_BLOCK == 0 )
			{
				if ( i )
					tWriter.PutByte ( 0 );
				pPrev = nullptr;
				m_dBlocks.Add ( { int ( m_dBlockWords.GetLength () ), uint32_t ( tWriter.GetPos () ) } );
				m_dBlockWords.Append ( { tEntry.m_tKey.Bytes (), tEntry.m_tKey.GetLength () } );
				m_dBlockWords.Add ( 0 );
			}
			SaveEntry ( tWriter, tEntry, pPrev );
			pPrev = &tEntry.m_tKey;
		}
		if ( !dOrder.IsEmpty () )
			tWriter.PutByte ( 0 );
		if ( tWriter.GetPos () > UINT32_MAX )
			vexDie ( "INTERNAL ERROR: dictionary size %li overflow at infix save", (long)tWriter.GetPos () );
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

	vex::Vector_T<Slot_t> m_dSlots;
	vex::Vector_T<InfixHashEntry_t> m_dArena;
	vex::Vector_T<Found_t> m_dFound; ///< of the word being added
	vex::Vector_T<Block_t> m_dBlocks;
	VexTightVector_T<uint8_t> m_dBlockWords;

	int64_t GetSlot ( uint64_t uHash ) const { return int64_t ( uHash ) & ( m_dSlots.GetLength () - 1 ); }
	void SetSlots ( int64_t iSlots )
	{
		vex::Vector_T<Slot_t> dOld;
		dOld.SwapData ( m_dSlots );
		m_dSlots.Resize ( iSlots );
		vexAdviseHugePages ( m_dSlots.Begin (), m_dSlots.GetLengthBytes () );
		memset ( m_dSlots.Begin (), 0, m_dSlots.GetLengthBytes () );
		for ( const Slot_t & tOld : dOld )
			if ( tOld.m_uEntry )
			{
				int64_t i = GetSlot ( tOld.m_uHash );
				while ( m_dSlots[i].m_uEntry )
					i = GetSlot ( uint64_t ( i ) + 1 );
				m_dSlots[i] = tOld;
			}
	}

	InfixHashEntry_t & AcquireEntry ( const Found_t & tFound )
	{
		int64_t i = GetSlot ( tFound.m_uHash );
		for ( ; m_dSlots[i].m_uEntry; i = GetSlot ( uint64_t ( i ) + 1 ) )
			if ( m_dSlots[i].m_uHash == tFound.m_uHash && m_dArena[m_dSlots[i].m_uEntry].m_tKey == tFound.m_tKey )
				return m_dArena[m_dSlots[i].m_uEntry];
		m_dSlots[i] = { tFound.m_uHash, uint32_t ( m_dArena.GetLength () ) };
		if ( m_dArena.GetLength () * 2 > m_dSlots.GetLength () )
			SetSlots ( m_dSlots.GetLength () * 2 );
		InfixHashEntry_t & tEntry = m_dArena.Add ( InfixHashEntry_t () );
		tEntry.m_tKey = tFound.m_tKey;
		return tEntry;
	}

	static void SaveEntry ( CVexWriter & tWriter, const InfixHashEntry_t & tEntry, const Infix_t<SIZE> * pPrev )
	{
		const uint8_t * pKey = tEntry.m_tKey.Bytes ();
		int iLength = tEntry.m_tKey.GetLength ();

		// the prefix shared with the entry before counts characters
		int iPrefix = 0, iPrefixBytes = 0, iChars = 0;
		bool bShared = pPrev != nullptr;
		for ( int i = 0; i < iLength; iChars++ )
		{
			int iBytes = SIZE == 2 ? 1 : std::min ( vexUtf8CharBytes ( pKey[i] ), iLength - i );
			bShared = bShared && !memcmp ( pKey + i, pPrev->Bytes () + i, iBytes );
			i += iBytes;
			if ( bShared )
			{
				iPrefix++;
				iPrefixBytes = i;
			}
		}
		tWriter.PutByte ( uint8_t ( iPrefix << 4 | ( iChars - iPrefix ) ) );
		tWriter.PutBytes ( pKey + iPrefixBytes, iLength - iPrefixBytes );

		const uint32_t * pCheckpoints = tEntry.m_tCheckpoints.Begin ();
		int iCheckpoints = tEntry.m_tCheckpoints.GetLength ();
		int iBytes = 0;
		for ( int i = 0; i < iCheckpoints; i++ )
			iBytes += GetZipLength ( pCheckpoints[i] - ( i ? pCheckpoints[i - 1] : 0 ) );
		tWriter.ZipInt ( uint32_t ( iBytes ) );
		for ( int i = 0; i < iCheckpoints; i++ )
			tWriter.ZipInt ( pCheckpoints[i] - ( i ? pCheckpoints[i - 1] : 0 ) );
	}
};
} // namespace

IVexInfixBuilder * vexCreateInfixBuilder ( int iCodepointBytes, CVexString & sError )
{
	sError = CVexString ();
	switch ( iCodepointBytes )
	{
	case 0: return nullptr;
	case 1: return new InfixBuilder_c<2>;
	case 2: return new InfixBuilder_c<3>;
	case 3: return new InfixBuilder_c<5>;
	default: vexFail ( sError, "unhandled max infix codepoint size %d", iCodepointBytes ); return nullptr;
	}
}
