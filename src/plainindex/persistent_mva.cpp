// Multi-value lists that were updated and saved. The file has the number of documents, their ids, and then for each of
// them the lists that its row marks with the top bit, each as a count and that many words.

#include "plainindex/plain_index.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/update_arena.h"

#include "base/reader.h"
#include "base/writer.h"

namespace
{
// A list that a row marks as updated, remembered from the pass over the rows until its values are
// in the arena and its offset can be written.
struct UpdatedList_t
{
	// Behind the document id; the start of the row is ROW_ID_WORDS before it.
	uint32_t * m_pAttrs;
	CVexAttrLocator m_tLocator;
	int m_iIndex; ///< in the arena; -1 for an empty list
};
} // namespace

// Nothing in the file names the attribute of a list. Lists are matched by order alone: documents
// as in the table of ids, and within each the attributes as MvaAttrs_t gives them.
// WritePersistentMVA() has to keep the same order.
bool CVexIndex_VLN::LoadPersistentMVA ( CVexAutoreader & tReader, CVexString & sError )
{
	if ( m_tSettings.m_eDocinfo != VEX_DOCINFO_EXTERN )
		return vexFail ( sError, "docinfo=extern required for updates" );
	if ( m_bArenaProhibit )
		return vexFail ( sError, "MVA update disabled (already so many MVA %li, should be less %d)",
			long ( m_tMva.GetLength () ), INT_MAX );

	auto fnDamaged = [&]
	{ return vexFail ( sError, "%s: damaged file of updated MVA values", GetIndexFileName ( "mvp" ).scstr () ); };
	uint32_t uDocs = tReader.GetDword ();
	// Each id takes 8 bytes, so a count whose ids alone exceed the file is refused before memory
	// is taken for them. Zero is damage too, since no file is written without documents.
	if ( !uDocs || int64_t ( uDocs ) * 8 > tReader.GetFilesize () )
		return fnDamaged ();
	vex::Vector_T<uint64_t> dDocs ( uDocs );
	tReader.GetBytes ( dDocs.Begin (), int ( dDocs.GetLengthBytes () ) );

	vex::Vector_T<UpdatedList_t> dLists;
	MvaAttrs_t tMvaAttrs ( m_tSchema );
	for ( uint64_t uDocid : dDocs )
	{
		const uint32_t * pRow = FindDocinfo ( uDocid );
		if ( !pRow )
			return fnDamaged ();
		// FindDocinfo() gives a read-only row; its distance from the start of the attributes leads
		// to the same row through the writable pointer.
		uint32_t * pAttrs = vexRowAttrs ( m_tAttr.GetWritePtr () + ( pRow - m_tAttr.Begin () ) );
		for ( int iAttr : tMvaAttrs.m_dAttrs )
		{
			const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
			if ( vexIsArenaList ( GetRowAttr ( pAttrs, tLocator ), m_bArenaProhibit ) )
				dLists.Add ( { pAttrs, tLocator, -1 } );
		}
	}

	// rows change only once every list has its place
	const int64_t iSize = tReader.GetFilesize ();
	bool bWhole = true;
	for ( UpdatedList_t & tList : dLists )
	{
		const int64_t iWords = tReader.GetDword ();
		const int64_t iBytes = iWords * int64_t ( sizeof ( uint32_t ) );
		// The length is checked before the arena is asked for room. A count of 1020 needs 4080
		// bytes, and is refused when fewer are left. INT_MAX is the limit because GetBytes() is
		// given an int.
		bWhole = bWhole && iBytes <= INT_MAX && iBytes <= iSize - tReader.GetPos ();
		// An empty list takes no room and keeps the index -1. After the first bad count nothing
		// more is added.
		if ( !iWords || !bWhole )
			continue;
		tList.m_iIndex = g_tUpdateArena.AddList ( m_iIndexTag, tList.m_pAttrs - ROW_ID_WORDS, iWords, true );
		tReader.GetBytes ( g_pMvaArena + tList.m_iIndex + UPDATED_LIST_HEADER, int ( iBytes ) );
	}
	if ( !bWhole || tReader.IsEof () || tReader.IsError () )
	{
		// Some lists may be in the arena already. They are freed by the tag of the index, while
		// the rows still have the offsets from the file.
		FreeUpdatedLists ();
		return fnDamaged ();
	}
	for ( const UpdatedList_t & tList : dLists )
		vexSetRowAttr ( tList.m_pAttrs, tList.m_tLocator, vexArenaOffset ( tList.m_iIndex ) );
	return true;
}

bool CVexIndex_VLN::WritePersistentMVA (
	const CVexString & sPath, bool & bAny, CVexString & sError, int iWithoutAttr ) const
{
	// by the rows, since their marks tell which lists a reader expects
	MvaAttrs_t tMvaAttrs ( m_tSchema );
	// The default of -1 is no attribute's number and removes nothing.
	tMvaAttrs.m_dAttrs.RemoveValue ( iWithoutAttr );
	const auto fnOffset = [this] ( const uint32_t * pRow, int iAttr )
	{ return GetRowAttr ( vexRowAttrs ( pRow ), m_tSchema.GetAttr ( iAttr ).m_tLocator ); };
	vex::Vector_T<const uint32_t *> dRows;
	for ( int64_t i = 0; tMvaAttrs.GetLength () && i < m_tRows.GetRows (); i++ )
		for ( int iAttr : tMvaAttrs.m_dAttrs )
			if ( vexIsArenaList ( fnOffset ( m_tRows.GetRow ( i ), iAttr ), m_bArenaProhibit ) )
			{
				dRows.Add ( m_tRows.GetRow ( i ) );
				// One marked list is enough: going on would add the row again for its next one,
				// and write its id and lists twice.
				break;
			}
	bAny = !dRows.IsEmpty ();
	// True with bAny false means that no file was made at sPath.
	if ( !bAny )
		return true;

	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( sPath, sError ) )
		return false;
	tWriter.PutDword ( uint32_t ( dRows.GetLength () ) );
	// A row begins with its document id, which takes 8 bytes.
	for ( const uint32_t * pRow : dRows )
		tWriter.PutBytes ( pRow, 8 );
	for ( const uint32_t * pRow : dRows )
		for ( int iAttr : tMvaAttrs.m_dAttrs )
		{
			const uint64_t uOffset = fnOffset ( pRow, iAttr );
			if ( !vexIsArenaList ( uOffset, m_bArenaProhibit ) )
				continue;
			// Without the flag the offset leads to the count, which is written together with the
			// values: a list of 3 takes ( 3 + 1 ) * 4 = 16 bytes.
			const uint32_t * pList = g_pMvaArena + ( uOffset & ~MVA_ARENA_FLAG );
			tWriter.PutBytes ( pList, ( int64_t ( *pList ) + 1 ) * 4 );
		}
	return tWriter.CloseFile ();
}
