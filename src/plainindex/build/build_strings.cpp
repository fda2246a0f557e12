// Texts and JSON values: they came in the order of documents, and go to their file in the order of rows. Their file has
// a 0, then for each value its packed length and its bytes.

#include "plainindex/build/build_state.h"

#include "base/io_throttle.h"
#include "base/utf8_text.h"
#include "index/packed_attrs.h"

#include <cerrno>
#include <cstdio>

static bool ReadBlock ( const CVexAutofile & tFile, int64_t iFrom, void * pData, int64_t iBytes, CVexString & sError )
{
	if ( SeekOrWarn ( tFile.GetFD (), iFrom, "remap strings" ) &&
		 vexReadThrottled ( tFile.GetFD (), pData, iBytes ) == iBytes )
		return true;
	return vexFail ( sError, "failed to read %s", tFile.GetFilename () );
}

static bool WriteBlock (
	const CVexAutofile & tFile, int64_t iFrom, const void * pData, int64_t iBytes, CVexString & sError )
{
	if ( !SeekOrWarn ( tFile.GetFD (), iFrom, "remap strings" ) )
		return vexFail ( sError, "failed to seek in %s", tFile.GetFilename () );
	return vexWriteThrottled ( tFile.GetFD (), pData, iBytes, "remap strings", sError );
}

namespace
{
/// Offsets in a temporary file, a list for each block of texts. Each list is written from its beginning to its end, and
/// then read in the same way.
class OffsetLists_c
{
public:
	explicit OffsetLists_c ( CVexString & sError ) : m_sError ( sError ) {}

	[[nodiscard]] bool Open ( const CVexString & sPath )
	{
		return m_tFile.Open ( sPath, O_RDWR | O_CREAT | O_TRUNC, m_sError, true ) >= 0;
	}
	/// With room for so many offsets.
	void AddList ( int64_t iSize )
	{
		m_dLists.emplace_back ().m_iStart = m_iEnd;
		m_iEnd += iSize * int64_t ( sizeof ( uint32_t ) );
	}

	[[nodiscard]] bool Write ( int iList, uint32_t uOffset )
	{
		List_t & tList = m_dLists[size_t ( iList )];
		tList.m_dBuffer.Add ( uOffset );
		return tList.m_dBuffer.GetLength () < BUFFER || Flush ( tList );
	}
	/// Behind the last one that was written. All lists are read from their beginnings afterwards.
	[[nodiscard]] bool Rewind ()
	{
		for ( List_t & tList : m_dLists )
		{
			if ( !Flush ( tList ) )
				return false;
			tList.m_iSize = std::exchange ( tList.m_iDone, 0 );
		}
		return true;
	}
	[[nodiscard]] bool Read ( int iList, uint32_t & uOffset )
	{
		List_t & tList = m_dLists[size_t ( iList )];
		if ( tList.m_iNext == tList.m_dBuffer.GetLength () )
		{
			const int64_t iBytes = std::min ( tList.m_iSize - tList.m_iDone, BUFFER * int64_t ( sizeof ( uint32_t ) ) );
			tList.m_dBuffer.Resize ( iBytes / int64_t ( sizeof ( uint32_t ) ) );
			tList.m_iNext = 0;
			if ( !iBytes ||
				 !ReadBlock ( m_tFile, tList.m_iStart + tList.m_iDone, tList.m_dBuffer.Begin (), iBytes, m_sError ) )
				return false;
			tList.m_iDone += iBytes;
		}
		uOffset = tList.m_dBuffer[tList.m_iNext++];
		return true;
	}
	bool IsAtEnd ( int iList ) const
	{
		const List_t & tList = m_dLists[size_t ( iList )];
		return tList.m_iDone == tList.m_iSize && tList.m_iNext == tList.m_dBuffer.GetLength ();
	}

private:
	static constexpr int64_t BUFFER = 4096;

	/// Places and sizes are in bytes.
	struct List_t
	{
		int64_t m_iStart = 0;
		int64_t m_iSize = 0;
		int64_t m_iDone = 0; ///< written, or read
		vex::Vector_T<uint32_t> m_dBuffer;
		int64_t m_iNext = 0; ///< to be read from the buffer
	};

	CVexString & m_sError;
	CVexAutofile m_tFile;
	std::vector<List_t> m_dLists;
	int64_t m_iEnd = 0;

	bool Flush ( List_t & tList )
	{
		const int64_t iBytes = tList.m_dBuffer.GetLengthBytes ();
		if ( !WriteBlock ( m_tFile, tList.m_iStart + tList.m_iDone, tList.m_dBuffer.Begin (), iBytes, m_sError ) )
			return false;
		tList.m_iDone += iBytes;
		tList.m_dBuffer.Resize ( 0 );
		return true;
	}
};
} // namespace

bool IndexBuild_c::FinishStrings ()
{
	if ( !m_bStringsInOrder )
		return MoveStrings ();
	// Ids ascended and none came twice, as mostly: the temporary file is the final one, and the rows are right.
	const CVexString sPath = Path ( "vxs" );
	if ( ::rename ( m_tStringsFile.GetFilename (), sPath.scstr () ) )
		return vexFail ( m_sError, "failed to rename %s to %s: %s", m_tStringsFile.GetFilename (), sPath.scstr (),
			strerrorm ( errno ) );
	m_tStringsFile.Close (); // what it deletes is its old name
	return true;
}

int IndexBuild_c::GetStringBlock ( uint32_t uOffset ) const
{
	const StringBlock_t * pNext = std::upper_bound ( m_dStringBlocks.begin (), m_dStringBlocks.end (), uOffset,
		[] ( uint32_t uValue, const StringBlock_t & tBlock ) { return int64_t ( uValue ) < tBlock.m_iStart; } );
	return int ( pNext - m_dStringBlocks.begin () ) - 1;
}

/// Copies the values, block by block, each block in the order of rows, and puts their new places into the rows.
bool IndexBuild_c::MoveStrings ()
{
	OffsetLists_c tOld ( m_sError );
	OffsetLists_c tNew ( m_sError );
	if ( !tOld.Open ( Path ( "tmps.old" ) ) || !tNew.Open ( Path ( "tmps.new" ) ) )
		return false;
	for ( const StringBlock_t & tBlock : m_dStringBlocks )
	{
		tOld.AddList ( tBlock.m_iTexts );
		tNew.AddList ( tBlock.m_iTexts );
	}
	const auto fnCollect = [&] ( uint32_t uOffset ) { return tOld.Write ( GetStringBlock ( uOffset ), uOffset ); };
	if ( !ForEachString ( false, fnCollect ) || !tOld.Rewind () )
		return false;

	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "vxs" ), m_sError ) )
		return false;
	tWriter.PutByte ( 0 );
	CVexFixedVector<uint8_t> dBlock;
	for ( int i = 0; i < m_dStringBlocks.GetLength (); i++ )
	{
		const int64_t iStart = m_dStringBlocks[i].m_iStart;
		const int64_t iBytes =
			( i + 1 < m_dStringBlocks.GetLength () ? m_dStringBlocks[i + 1].m_iStart : m_tStrings.GetPos () ) - iStart;
		if ( dBlock.GetLength () < iBytes )
			dBlock.Reset ( iBytes );
		if ( !ReadBlock ( m_tStringsFile, iStart, dBlock.Begin (), iBytes, m_sError ) )
			return false;
		while ( !tOld.IsAtEnd ( i ) )
		{
			uint32_t uOffset = 0;
			if ( !tOld.Read ( i, uOffset ) )
				return false;
			const uint8_t * pPacked = dBlock.Begin () + ( uOffset - iStart );
			const uint8_t * pValue;
			int iLength = vexUnpackStr ( pPacked, &pValue );
			int64_t iPos = tWriter.GetPos ();
			if ( iPos > int64_t ( UINT32_MAX ) )
				return vexFail ( m_sError, "too many string attributes (current index format allows up to 4 GB)" );
			tWriter.PutBytes ( pPacked, pValue + iLength - pPacked );
			if ( !tNew.Write ( i, uint32_t ( iPos ) ) )
				return false;
		}
	}
	m_tStringsFile.Close ();
	return tWriter.CloseFile () && tNew.Rewind () &&
		   ForEachString (
			   true, [&] ( uint32_t & uOffset ) { return tNew.Read ( GetStringBlock ( uOffset ), uOffset ); } );
}

bool IndexBuild_c::ForEachString ( bool bChange, const std::function<bool ( uint32_t & )> & fnOffset )
{
	static constexpr int64_t CHUNK_WORDS = 1048576;
	const CVexAutofile & tFile = IsInplace () ? m_tRowsFile : m_tRowsOutput;
	vex::Vector_T<CVexAttrLocator> dLocators;
	for ( int iAttr : m_dStringAttrs )
		dLocators.Add ( m_tSchema.GetAttr ( iAttr ).m_tLocator );

	CVexFixedVector<uint32_t> dRows ( std::max<int64_t> ( CHUNK_WORDS / m_iStride, 1 ) * m_iStride );
	int64_t iPos = 0;
	for ( int64_t iLeft = m_iRowsWritten * m_iStride; iLeft > 0; )
	{
		int64_t iWords = std::min ( iLeft, dRows.GetLength () );
		int64_t iBytes = iWords * int64_t ( sizeof ( uint32_t ) );
		if ( !ReadBlock ( tFile, iPos, dRows.Begin (), iBytes, m_sError ) )
			return false;
		for ( uint32_t * pRow = dRows.begin (); pRow < dRows.begin () + iWords; pRow += m_iStride )
			for ( const CVexAttrLocator & tLocator : dLocators )
				if ( uint32_t uOffset = uint32_t ( GetRowAttr ( vexRowAttrs ( pRow ), tLocator ) ) )
				{
					if ( !fnOffset ( uOffset ) )
						return false;
					if ( bChange )
						vexSetRowAttr ( vexRowAttrs ( pRow ), tLocator, uOffset );
				}
		if ( bChange && !WriteBlock ( tFile, iPos, dRows.Begin (), iBytes, m_sError ) )
			return false;
		iPos += iBytes;
		iLeft -= iWords;
	}
	return true;
}
