// Adds and removes attributes of a built index, and replaces its kill-list.

#include "plainindex/plain_index.h"

#include "base/file.h"
#include "base/file_hashes.h"
#include "base/file_switch.h"
#include "base/writer.h"
#include "plainindex/index_header.h"
#include "plainindex/index_texts.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/row_conversion.h"
#include "plainindex/update_arena.h"

#include <cstring>
#include <unistd.h>

namespace
{
/// New versions of files: written under names of their own, then moved as one, else deleted.
class NewFiles_c
{
public:
	explicit NewFiles_c ( const CVexIndex_VLN & tIndex ) : m_tIndex ( tIndex ), m_tSwitch ( tIndex.GetFilename () ) {}
	~NewFiles_c ()
	{
		// Has names left only when nothing was committed, so a failed change leaves no
		// half-written files behind.
		for ( const char * sExt : m_dExts )
			::unlink ( NewName ( sExt ).scstr () );
	}
	NewFiles_c ( const NewFiles_c & ) = delete;
	NewFiles_c & operator= ( const NewFiles_c & ) = delete;

	/// Where to write the file. The header comes last.
	CVexString Add ( const char * sExt )
	{
		m_dExts.Add ( sExt );
		// Only notes the move, since the caller has yet to write the file; it must be written and
		// closed before Commit.
		m_tSwitch.Move ( NewName ( sExt ), m_tIndex.GetIndexFileName ( sExt ) );
		return NewName ( sExt );
	}
	void Delete ( const char * sExt ) { m_tSwitch.Delete ( m_tIndex.GetIndexFileName ( sExt ) ); }
	[[nodiscard]] bool Commit ( CVexString & sError )
	{
		if ( !m_tSwitch.Commit ( sError ) )
			return false;
		m_dExts.Reset ();
		return true;
	}
	CVexString NewName ( const char * sExt ) const
	{
		return vexFormat ( "%s.tmpnew", m_tIndex.GetIndexFileName ( sExt ).scstr () );
	}

private:
	const CVexIndex_VLN & m_tIndex;
	FileSwitch_c m_tSwitch;
	vex::Vector_T<const char *> m_dExts;
};
} // namespace

// Writes what is in memory, but with the schema, kill-list size and place of the block limits
// given. No member changes here; callers take the new values over after their commit.
bool CVexIndex_VLN::WriteChangedHeader ( const CVexSchema & tSchema, int iKillList, int64_t iMinMaxIndex,
	const CVexString & sPath, CVexString & sError ) const
{
	// the header gets today's format: files that it does not fit would never open again
	if ( !m_bHaveSkips )
		return vexFail ( sError, "%s is v.%d, binary is v.%d", GetIndexFileName ( "vex" ).scstr (), int ( m_uVersion ),
			int ( INDEX_FORMAT_VERSION ) );
	// As long as the longer of the two rows, so that the copy fits after a removal too. With 5
	// words before and 6 after, the sixth stays 0.
	vex::Vector_T<uint32_t> dMinRow ( std::max<int64_t> ( tSchema.GetRowSize (), m_dMinRow.GetLength () ) );
	dMinRow.Fill ( 0 );
	std::copy ( m_dMinRow.begin (), m_dMinRow.end (), dMinRow.begin () );
	BuildHeader_t tBuild ( m_tStats );
	static_cast<DictHeader_t &> ( tBuild ) = m_tWordlist;
	tBuild.m_pMinRow = dMinRow.Begin ();
	tBuild.m_uMinDocid = m_uMinDocid;
	tBuild.m_iKillListSize = iKillList;
	tBuild.m_iMinMaxIndex = iMinMaxIndex;

	WriteHeader_t tWrite;
	tWrite.m_pSettings = &m_tSettings;
	tWrite.m_pSchema = &tSchema;
	tWrite.m_pTokenizer = m_pTokenizer.Ptr ();
	tWrite.m_pDict = m_pDict.Ptr ();
	tWrite.m_pFieldFilter = m_pFieldFilter.Ptr ();
	tWrite.m_pFieldLens = m_dFieldLens.Begin ();
	return IndexWriteHeaderFile ( tBuild, tWrite, sPath, sError );
}

namespace
{
/// Writes the pool of lists anew, without those of one attribute, and points rows at their new places.
class MvaPoolWriter_c
{
public:
	MvaPoolWriter_c ( const CVexSchema & tSchema, VecTraits_T<const uint32_t> dPool ) : m_dPool ( dPool )
	{
		// The new schema, as Add gets converted rows. A removed attribute is not in it, so nothing
		// copies its lists.
		for ( int iAttr : MvaAttrs_t ( tSchema ).m_dAttrs )
			m_dLocators.Add ( tSchema.GetAttr ( iAttr ).m_tLocator );
	}
	bool Open ( const CVexString & sPath, CVexString & sError )
	{
		m_pError = &sError;
		return m_tWriter.OpenFile ( sPath, sError );
	}
	/// The row has the new schema, and its lists are those of the old pool.
	bool Add ( uint32_t * pRow )
	{
		bool bAny = false;
		for ( const CVexAttrLocator & tLocator : m_dLocators )
		{
			const uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), tLocator );
			if ( !IsInPool ( uOffset ) )
				continue;
			// The offset is checked before the count is read there. In a pool of 10 words a list
			// at 7 may have 2 values, as 7 + 2 is the last word, 9; with 3 it would reach 10 and
			// fail.
			if ( uOffset >= uint64_t ( m_dPool.GetLength () ) ||
				 uOffset + m_dPool[int64_t ( uOffset )] >= uint64_t ( m_dPool.GetLength () ) )
				return vexFail (
					*m_pError, "broken index: mva offset out of bounds, id=%lu", (unsigned long)vexRowDocid ( pRow ) );
			// Lists that are there but empty don't count: a document with no others gets no
			// record, and their offsets become 0.
			bAny |= m_dPool[int64_t ( uOffset )] != 0;
		}
		// as a build does: a record for each document with any value, and all of its lists point there
		if ( bAny )
			m_tWriter.PutBytes ( pRow, 8 );
		for ( const CVexAttrLocator & tLocator : m_dLocators )
		{
			const uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), tLocator );
			const bool bInPool = IsInPool ( uOffset );
			// Positions count words. If a record starts at byte 40, its id takes words 10 and 11
			// and the first list is at 12; with 3 values behind its count, the next is at 16. An
			// attribute without a list points at a count of 0, while an updated list keeps its
			// place in the arena and a 0 fills its slot here.
			if ( bInPool || !uOffset )
				vexSetRowAttr ( vexRowAttrs ( pRow ), tLocator, bAny ? uint64_t ( m_tWriter.GetPos () / 4 ) : 0 );
			if ( bAny && bInPool )
				m_tWriter.PutBytes (
					&m_dPool[int64_t ( uOffset )], ( int64_t ( m_dPool[int64_t ( uOffset )] ) + 1 ) * 4 );
			else if ( bAny )
				m_tWriter.PutDword ( 0 );
		}
		return true;
	}
	bool Close () { return m_tWriter.CloseFile (); }

private:
	const VecTraits_T<const uint32_t> m_dPool;
	vex::Vector_T<CVexAttrLocator> m_dLocators;
	CVexWriter m_tWriter;
	CVexString * m_pError = nullptr;

	bool IsInPool ( uint64_t uOffset ) const
	{
		// 0 stands for no list. Updated lists lie in the arena, so their offsets must not be
		// looked up in the pool.
		return uOffset && !vexIsArenaList ( uOffset, vexIsArenaProhibited ( m_dPool.GetLength () ) );
	}
};
} // namespace

// Writes the changed files next to the old ones, moves them together and only then changes schema
// and rows in memory. A failure before the commit leaves the loaded ones in use.
bool CVexIndex_VLN::AddRemoveAttribute (
	bool bAddAttr, const CVexString & sAttrName, EVexAttr eAttrType, CVexString & sError )
{
	CVexSchema tSchema ( m_tSchema );
	if ( !vexAddRemoveAttr ( tSchema, bAddAttr, sAttrName, eAttrType, sError ) )
		return false;
	if ( m_tAttr.IsEmpty () )
		return vexFail ( sError, "index must have at least one attribute" );
	if ( !HasItsFiles ( sError ) )
		return false;
	// what the log still has of an attribute must not come back to another one of its name
	if ( !SaveAttributes ( sError ) )
		return false;

	// The place in the old schema. It matters for a removal alone: with bAddAttr neither of the
	// next two lines looks at it.
	const int iColumn = m_tSchema.GetAttrIndex ( vexLowerColumn ( sAttrName.View () ).scstr () );
	const bool bDropsLists = !bAddAttr && vexIsMvaAttr ( m_tSchema.GetAttr ( iColumn ).m_eAttrType );
	const CVexAttrLocator tDropped = bAddAttr ? CVexAttrLocator () : m_tSchema.GetAttr ( iColumn ).m_tLocator;

	// updated lists of the other attributes go with the rows that refer to them
	NewFiles_c tFiles ( *this );
	RowConversion_c tConversion ( m_tSchema, tSchema );
	const int64_t iRows = m_tRows.GetRows ();
	// In words: 1000 rows of 7 put the block limits at 7000, right behind the rows.
	const int64_t iMinMaxIndex = iRows * tConversion.GetNewStride ();
	MvaPoolWriter_c tPool ( tSchema, m_tMva );
	// When no lists are dropped, vxm stays as it is and the rows go on pointing into it.
	if ( bDropsLists && !tPool.Open ( tFiles.Add ( "vxm" ), sError ) )
		return false;
	HashCollection_c dHashes;
	WriterWithHash_c tWriter ( "vxa", &dHashes );
	tWriter.SetBufferSize ( 524288 );
	const CVexString sRows = tFiles.Add ( "vxa" );
	if ( !tWriter.OpenFile ( sRows, sError ) )
		return false;
	for ( int64_t i = 0; i < iRows && !tWriter.IsError (); i++ )
	{
		uint32_t * pRow = tConversion.Convert ( m_tRows.GetRow ( i ) );
		// Before the row is written, as Add changes the offsets in it.
		if ( bDropsLists && !tPool.Add ( pRow ) )
			return false;
		tWriter.PutBytes ( pRow, tConversion.GetNewStride () * 4 );
	}
	// The limits are laid out like rows, a pair for each block and one pair more: 3 blocks make 8
	// rows. Without m_pMinMax there are none to write.
	for ( int64_t i = 0; i < ( m_iMinMaxBlocks + 1 ) * 2 && m_pMinMax && !tWriter.IsError (); i++ )
		tWriter.PutBytes (
			tConversion.Convert ( m_pMinMax + i * tConversion.GetOldStride () ), tConversion.GetNewStride () * 4 );
	if ( !tWriter.CloseFile () )
		return vexFail ( sError, "error writing to %s", sRows.scstr () );
	if ( bDropsLists && !tPool.Close () )
		return false;

	bool bAnyList;
	// Whether there are lists shows only after writing, so the file joins the switch below, or the
	// old one is set to go. Lists of a removed column are left out; -1 names no column.
	if ( !WritePersistentMVA ( tFiles.NewName ( "mvp" ), bAnyList, sError, bDropsLists ? iColumn : -1 ) )
		return false;
	if ( bAnyList )
		tFiles.Add ( "mvp" );
	else
		tFiles.Delete ( "mvp" );
	if ( !WriteChangedHeader ( tSchema, GetKillListSize (), iMinMaxIndex, tFiles.Add ( "vex" ), sError ) ||
		 !tFiles.Commit ( sError ) )
		return false;

	// Needs the old rows and the old locator, so it comes before m_tAttr is mapped anew. It comes
	// after the commit, as a failed change goes on using these lists.
	for ( int64_t i = 0; i < iRows && bDropsLists; i++ )
		FreeUpdatedList ( GetRowAttr ( vexRowAttrs ( m_tRows.GetRow ( i ) ), tDropped ) );
	m_tRowsHash = dHashes.Last ();
	// the rows in memory still know where the other updated lists lie; what was just written has the same places
	m_uVersion = INDEX_FORMAT_VERSION;
	m_tSchema = tSchema;
	m_iMinMaxIndex = iMinMaxIndex;
	m_dMinRow.Resize ( m_tSchema.GetRowSize () );
	m_dMinRow.Fill ( 0 );
	m_tMinMaxComputed.Reset ();
	ForgetCachedResults ();
	if ( !m_tAttr.Setup ( GetIndexFileName ( "vxa" ), sError, true ) || !LoadRowCounts ( m_tAttr.GetLength () ) )
		return false;
	m_tRowBuckets.Build ( m_tRows );
	if ( bDropsLists && !m_tMva.Setup ( GetIndexFileName ( "vxm" ), sError ) )
		return false;
	PrereadMapping ( m_sIndexName.scstr (), "attributes", m_bMlock, m_bOndiskAttrs, m_tAttr );
	return true;
}

bool CVexIndex_VLN::EmbedFiles ( CVexString & sError )
{
	// Without m_bHaveSkips WriteChangedHeader would fail, so such an index is left as it is, and
	// that counts as success.
	if ( !m_bLacksCopies || !m_bHaveSkips || !m_tSettings.m_iEmbeddedLimit || vexHasLostFiles ( *this ) )
		return true;
	// Set before the header is written, as that takes m_tSettings.
	m_tSettings.m_iEmbeddedLimit = m_tSettings.GetLiveEmbeddedLimit ();
	NewFiles_c tFiles ( *this );
	if ( !WriteChangedHeader ( m_tSchema, GetKillListSize (), m_iMinMaxIndex, tFiles.Add ( "vex" ), sError ) ||
		 !tFiles.Commit ( sError ) )
		return false;
	m_uVersion = INDEX_FORMAT_VERSION;
	m_bLacksCopies = false;
	return true;
}

// Changes the count in a copy of the header file and keeps the other bytes, so unlike
// WriteChangedHeader it does not bring the file to another format, and m_uVersion stays.
bool CVexIndex_VLN::CountKillList ( CVexString & sError )
{
	const CVexString sHeader = GetIndexFileName ( "vex" );
	CVexAutofile tOld;
	if ( tOld.Open ( sHeader, O_RDONLY, sError ) < 0 )
		return false;
	vex::Vector_T<uint8_t> dHeader;
	dHeader.Resize ( tOld.GetSize () );
	if ( !tOld.Read ( dHeader.Begin (), size_t ( dHeader.GetLength () ), sError ) )
		return false;
	const uint32_t uKills = uint32_t ( m_tKillList.GetLength () );
	uint8_t * pKills = dHeader.Begin () + m_iKillListSizeAt;
	// The file must still hold the known count at that place, or it is not the header that was
	// loaded. The length is checked first, so the compare does not read past the end.
	if ( dHeader.end () - pKills < int64_t ( sizeof ( uKills ) ) ||
		 memcmp ( pKills, &m_uKillListSize, sizeof ( uKills ) ) )
		return vexFail ( sError, "%s has changed", sHeader.scstr () );
	memcpy ( pKills, &uKills, sizeof ( uKills ) );

	NewFiles_c tFiles ( *this );
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( tFiles.Add ( "vex" ), sError ) )
		return false;
	tWriter.PutBytes ( dHeader.Begin (), dHeader.GetLength () );
	if ( !tWriter.CloseFile () || !tFiles.Commit ( sError ) )
		return false;
	m_uKillListSize = uKills;
	return true;
}

bool CVexIndex_VLN::ReplaceKillList ( const uint64_t * pKillist, int iCount )
{
	if ( !HasItsFiles ( m_sLastError ) )
		return false;
	vex::Vector_T<uint64_t> dIds;
	dIds.Append ( { pKillist, iCount } );
	// Repeated ids go before the count is taken: 7, 7, 3 makes a file of 2 ids and a header that
	// says 2.
	dIds.Uniq ();
	NewFiles_c tFiles ( *this );
	if ( !vexWriteIds ( tFiles.Add ( "vxk" ), dIds, m_sLastError ) ||
		 !WriteChangedHeader (
			 m_tSchema, int ( dIds.GetLength () ), m_iMinMaxIndex, tFiles.Add ( "vex" ), m_sLastError ) ||
		 !tFiles.Commit ( m_sLastError ) )
		return false;
	m_uVersion = INDEX_FORMAT_VERSION;
	if ( !m_tKillList.Setup ( GetIndexFileName ( "vxk" ), m_sLastError ) )
		return false;
	PrereadMapping ( m_sIndexName.scstr (), "kill-list", m_bMlock, m_bOndiskAttrs, m_tKillList );
	return true;
}
