/*
 * Collects the changes of one transaction on one index. Bind() ties the accumulator to the index,
 * SetupTexts() prepares the dictionary, and AddDocument() and DeleteDocuments() append rows, hits
 * and entries to m_dChanges, whose order decides which change of an id counts. Cleanup() drops all
 * this but keeps the dictionary for the next transaction. Each thread that uses Get() has an
 * accumulator of its own for callers that bring none, and a locked list of all accumulators lets
 * ReleaseIndex() reach those of other threads.
 */
#include "rt/accumulator.h"

#include "base/json/bson_reader.h"
#include "base/locks.h"
#include "base/plugin_host.h"
#include "index/index.h"
#include "index/packed_attrs.h"
#include "rt/string_vector_source.h"

#include <algorithm>
#include <malloc.h>

/// All accumulators of the process.
static CVexMutex g_tAccumLock;
static vex::Vector_T<RtAccum_t *> g_dAccums;

RtAccum_t::RtAccum_t () : m_pRows ( new RtRows_t )
{
	CVexScopedLock<CVexMutex> tLock ( g_tAccumLock );
	g_dAccums.Add ( this );
}

RtAccum_t::~RtAccum_t ()
{
	// Waits until a ReleaseIndex() on another thread is done with the list, which holds plain
	// pointers.
	CVexScopedLock<CVexMutex> tLock ( g_tAccumLock );
	g_dAccums.RemoveValue ( this );
}

RtAccum_t & RtAccum_t::Get ( IVexRtAccum * pAccum )
{
	// Made when a thread first comes here, even if the caller brings an accumulator, and destroyed
	// with the thread.
	thread_local RtAccum_t tAccum;
	return pAccum ? static_cast<RtAccum_t &> ( *pAccum ) : tAccum;
}

IVexRtIndex * vexGetCurrentIndexRT ()
{
	return RtAccum_t::Get ( nullptr ).GetIndex ();
}

std::unique_ptr<IVexRtAccum> IVexRtIndex::CreateAccum () const
{
	return std::make_unique<RtAccum_t> ();
}

// Changes not yet applied to this index are dropped, whichever thread collected them.
void RtAccum_t::ReleaseIndex ( const CVexIndex * pIndex )
{
	CVexScopedLock<CVexMutex> tLock ( g_tAccumLock );
	for ( RtAccum_t * pAccum : g_dAccums )
		if ( pAccum->m_pOwnerIndex == pIndex )
			pAccum->Cleanup ();
}

bool RtAccum_t::Bind ( IVexRtIndex * pIndex, CVexString & sError )
{
	if ( !pIndex->CheckLoaded ( sError ) )
		return false;
	// Has to come before the next test, or a transaction without changes would stay tied to its
	// first index.
	if ( m_pOwnerIndex && IsEmpty () )
		Cleanup (); // all that it got was refused
	if ( m_pOwnerIndex && m_pOwnerIndex != pIndex )
		return vexFail (
			sError, "current txn is working with another index ('%s')", m_pOwnerIndex.load ()->GetName () );
	m_pOwnerIndex = pIndex;
	return true;
}

// False when the transaction already has rows and the index or its settings changed since: all
// rows of a transaction need one format.
bool RtAccum_t::SetupTexts ( const SegmentFormat_t & tFormat, int64_t iSettingsVersion )
{
	const int64_t iIndexId = m_pOwnerIndex.load ()->GetIndexId ();
	const bool bSame = iIndexId == m_iIndexId && iSettingsVersion == m_iSettingsVersion;
	if ( m_pRows->m_iRowCount )
		return bSame;
	const int64_t iPluginChanges = vexPluginGetChanges ();
	// Cleanup() keeps the id and the versions, so transactions in a row on one index share a
	// dictionary until plugins or settings change.
	if ( bSame && iPluginChanges == m_iPluginChanges )
		return true;
	m_pSource.reset ();
	m_iPluginChanges = iPluginChanges;
	m_iIndexId = iIndexId;
	m_iSettingsVersion = iSettingsVersion;
	m_tFormat = tFormat;
	SetupDict ();
	return true;
}

void RtAccum_t::SetupDict ()
{
	m_pWorkDict = GetStatelessDict ( m_pOwnerIndex.load ()->GetDictionary () );
	m_pKeywordWrapper = nullptr;
	if ( !m_tFormat.m_bKeywords )
		return;
	// Both members then lead to the same object: one as the dictionary in use, the other for its
	// methods that deal with stored words. Null means that the format has no keywords.
	m_pKeywordWrapper = new CRtDictKeywords ( m_pWorkDict.Ptr () );
	m_pWorkDict = m_pKeywordWrapper;
}

void RtAccum_t::Cleanup ()
{
	m_pOwnerIndex = nullptr;
	m_iTextBytes = 0;
	vexEmpty ( m_dChanges );
	m_hDeleted = CVexHash<bool> ( 0 ); // a large one would take its time with each transaction
	m_iHashedChanges = 0;
	const int64_t iHits = m_dHitBuffer.GetLength ();
	const int64_t iRoom = m_dHitBuffer.GetLimit ();
	vexEmpty ( m_dHitBuffer );
	// vexEmpty() may keep the memory. No room now, where there was some before, means that it was
	// freed.
	const bool bGaveBack = !m_dHitBuffer.GetLimit () && iRoom;
	// Compared before m_iLargeRoom gets its new value, so that memory is trimmed only after a
	// buffer larger than the one remembered.
	const bool bGrown = bGaveBack && iRoom > m_iLargeRoom;
	// Remembers a size for the next large transaction: 400 hits in room for 1000 give 400, but 600
	// hits give 1000.
	if ( bGaveBack )
		m_iLargeRoom = iHits * 2 < iRoom ? iHits : iRoom;
	vexEmpty ( m_dHitEnds );
	if ( m_pSource && m_pSource->GetStats ().m_iTotalBytes > MAX_KEPT_BYTES )
		m_pSource.reset (); // it has the last text and its hits, which may be as large
	m_pRows = new RtRows_t;
	if ( m_pKeywordWrapper )
		m_pKeywordWrapper->ResetKeywords ();
	// If the first document of the next transaction is refused, its words are cut back to this
	// length.
	m_iWordBytes = 1;
	if ( bGrown )
		malloc_trim ( 0 ); // what it left on its way lies between other memory, and would stay with the process
}

void RtAccum_t::GrabLastWarning ( CVexString & sWarning )
{
	if ( m_pKeywordWrapper )
		m_pKeywordWrapper->GrabLastWarning ( sWarning );
}

/// A null alone is no value, as in a plain index.
static bool IsNullJson ( VecTraits_T<const uint8_t> dBlob )
{
	const uint8_t * pValue = dBlob.Begin ();
	// The length is tested first, so that a shorter blob is not parsed.
	return dBlob.GetLength () > 4 && vexJsonFindFirst ( &pValue ) == VEX_JSON_NULL;
}

/// As searches need them: ascending, each value once.
template <typename T> static void AddList ( VexTightVector_T<uint32_t> & dPool, VecTraits_T<const uint32_t> dWords )
{
	// Copied, as the words of a 64-bit list may not be aligned for such values.
	vex::Vector_T<T> dValues ( dWords.GetLengthBytes () / int64_t ( sizeof ( T ) ) );
	memcpy ( dValues.Begin (), dWords.Begin (), size_t ( dValues.GetLengthBytes () ) );
	dValues.Uniq ();
	const int64_t iWords = dValues.GetLengthBytes () / int64_t ( sizeof ( uint32_t ) );
	// The length counts words, not values: 7, 3, 7 becomes 2, 3, 7 in the pool, and one 64-bit
	// value has the length 2, too.
	dPool.Add ( uint32_t ( iWords ) );
	dPool.Append ( { reinterpret_cast<const uint32_t *> ( dValues.Begin () ), iWords } );
}

bool RtAccum_t::HasRoom ( int64_t iBytes, CVexString & sError ) const
{
	// The words of a document being added are in the wrapper already, so they count here and not
	// in iBytes.
	const int64_t iAll = iBytes + ( m_pKeywordWrapper ? m_pKeywordWrapper->GetPackedLen () : 0 ) +
						 m_dChanges.GetLengthBytes () + m_dHitBuffer.GetLengthBytes () +
						 m_pRows->m_dRowData.GetLengthBytes () + m_pRows->m_pTexts->m_dPool.GetLength () +
						 m_pRows->m_dMvaPool.GetLengthBytes ();
	return iAll <= m_iMaxBytes ||
		   vexFail ( sError, "transaction too long (%ld bytes, %ld at most)", long ( iAll ), long ( m_iMaxBytes ) );
}

// Changes nothing, so that a refused document leaves no half-written row.
bool RtAccum_t::CheckDocument ( VecTraits_T<const CVexWordHit> dHits, const CVexSchema & tSchema,
	const RtValues_t & tValues, CVexString & sError ) const
{
	int64_t iBytes = dHits.GetLengthBytes () + tSchema.GetStride () * int64_t ( sizeof ( uint32_t ) ) +
					 tValues.m_dMvas.GetLengthBytes () + int64_t ( sizeof ( Change_t ) );
	for ( int64_t i = 0, iString = 0; i < tSchema.GetAttrsCount () && iString < tValues.m_dStrings.GetLength (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( int ( i ) );
		if ( tAttr.m_eAttrType != VEX_ATTR_STRING && tAttr.m_eAttrType != VEX_ATTR_JSON )
			continue;
		const int64_t iLength = tValues.m_dStrings[iString++].GetLength ();
		// Only JSON is refused for its length; AddDocument() cuts a long string instead.
		if ( tAttr.m_eAttrType == VEX_ATTR_JSON && iLength > VEX_MAX_POOL_VALUE )
			return vexFail ( sError, "attribute '%s': value too long (%ld bytes, %d at most)", tAttr.m_sName.cstr (),
				long ( iLength ), VEX_MAX_POOL_VALUE );
		iBytes += std::min<int64_t> ( iLength, VEX_MAX_POOL_VALUE ) + 3; // behind its length
	}
	return HasRoom ( iBytes, sError );
}

bool RtAccum_t::AddDocument ( VecTraits_T<const CVexWordHit> dHits, const CVexMatch & tDoc, bool bReplace,
	const CVexSchema & tSchema, const RtValues_t & tValues, CVexString & sError, CVexString & sWarning )
{
	if ( !CheckDocument ( dHits, tSchema, tValues, sError ) )
	{
		// The document's words came into the wrapper before this call. They go back to the mark of
		// the last accepted document.
		if ( m_pKeywordWrapper )
			m_pKeywordWrapper->CutBack ( m_iWordBytes );
		return false;
	}
	const int iStride = tSchema.GetStride ();
	RtRows_t & tRows = *m_pRows;
	tRows.m_iStride = iStride;
	uint32_t * pRow = tRows.m_dRowData.AddN ( iStride );
	// The low half comes first: the id 2^32 + 5 is stored as 5, 1.
	pRow[0] = uint32_t ( tDoc.m_uDocID );
	pRow[1] = uint32_t ( tDoc.m_uDocID >> 32 );
	uint32_t * pAttrs = vexRowAttrs ( pRow );
	std::copy_n ( tDoc.m_pStatic, tSchema.GetRowSize (), pAttrs );

	int64_t iString = 0;
	// Each list has its number of words in front, in the order of the columns: 2, 7, 9, 0, 1, 4
	// means 7 and 9, then nothing, then 4.
	const uint32_t * pList = tValues.m_dMvas.begin ();
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		// Stays 0 for a column without a value.
		uint64_t uOffset = 0;
		if ( tAttr.m_eAttrType == VEX_ATTR_STRING || tAttr.m_eAttrType == VEX_ATTR_JSON )
		{
			VecTraits_T<const uint8_t> dValue;
			if ( iString < tValues.m_dStrings.GetLength () )
				dValue = tValues.m_dStrings[iString++];
			if ( dValue.GetLength () > VEX_MAX_POOL_VALUE )
			{
				dValue = { dValue.Begin (), VEX_MAX_POOL_VALUE };
				sWarning = "too long string attribute was truncated to 4MB";
			}
			if ( !dValue.IsEmpty () && !( tAttr.m_eAttrType == VEX_ATTR_JSON && IsNullJson ( dValue ) ) )
			{
				// Taken before the length is appended, so the offset leads to the length and not
				// to the text.
				uOffset = uint64_t ( tRows.m_pTexts->m_dPool.GetLength () );
				uint8_t dLength[3];
				tRows.m_pTexts->m_dPool.Append ( { dLength, vexPackStrlen ( dLength, int ( dValue.GetLength () ) ) } );
				tRows.m_pTexts->m_dPool.Append ( dValue );
			}
		}
		else if ( tAttr.m_eAttrType == VEX_ATTR_UINT32SET || tAttr.m_eAttrType == VEX_ATTR_INT64SET )
		{
			if ( pList < tValues.m_dMvas.end () )
			{
				const VecTraits_T<const uint32_t> dWords ( pList + 1, *pList );
				if ( !dWords.IsEmpty () )
				{
					uOffset = uint64_t ( tRows.m_dMvaPool.GetLength () );
					const auto fnAdd = tAttr.m_eAttrType == VEX_ATTR_INT64SET ? AddList<int64_t> : AddList<uint32_t>;
					fnAdd ( tRows.m_dMvaPool, dWords );
				}
				// An empty list moves on, too, past its length; otherwise the next column would
				// read it again.
				pList = dWords.end ();
			}
		}
		else
			continue;
		vexSetRowAttr ( pAttrs, tAttr.m_tLocator, uOffset );
	}

	const int iFieldLens = tSchema.GetAttrId_FirstFieldLen ();
	// Fields without hits get no length below, so all start from 0.
	if ( iFieldLens >= 0 )
		for ( int i = 0; i < tSchema.GetFieldsCount (); i++ )
			vexSetRowAttr ( pAttrs, tSchema.GetAttr ( iFieldLens + i ).m_tLocator, 0 );
	for ( int64_t i = 0; i < dHits.GetLength (); i++ )
	{
		const uint32_t uPos = dHits[i].m_uWordPos;
		const int iField = HitPos::GetField ( uPos );
		// The last hit of a field gives its length, so hits of one field must stand together with
		// ascending positions. Positions 1, 2 in field 0 and 5 in field 1 give the lengths 2 and
		// 5.
		if ( iFieldLens >= 0 &&
			 ( i + 1 == dHits.GetLength () || HitPos::GetField ( dHits[i + 1].m_uWordPos ) != iField ) )
			vexSetRowAttr ( pAttrs, tSchema.GetAttr ( iFieldLens + iField ).m_tLocator, HitPos::GetPos ( uPos ) );
	}
	if ( m_dHitBuffer.GetLengthBytes () > MAX_KEPT_BYTES / 8 )
		m_dHitBuffer.Reserve ( m_iLargeRoom ); // growing step by step there takes a third of the time
	m_dHitBuffer.Append ( dHits );
	// The hits of a row begin where those of the row before end.
	m_dHitEnds.Add ( m_dHitBuffer.GetLength () );
	m_dChanges.Add ( { tDoc.m_uDocID, bReplace ? Change_e::REPLACE : Change_e::INSERT, tRows.m_iRowCount++ } );
	// The mark moves only now, when the document is sure to stay.
	if ( m_pKeywordWrapper )
		m_iWordBytes = m_pKeywordWrapper->GetPackedLen ();
	return true;
}

// All ids or none: the room is tested before the first one is added. They get -1, as a deletion
// has no row.
bool RtAccum_t::DeleteDocuments ( VecTraits_T<const uint64_t> dIds, CVexString & sError )
{
	if ( !HasRoom ( dIds.GetLength () * int64_t ( sizeof ( Change_t ) ), sError ) )
		return false;
	for ( uint64_t uID : dIds )
		m_dChanges.Add ( { uID, Change_e::DELETE, -1 } );
	return true;
}

// Only changes since the last call go into the hash, and a later one replaces an earlier one.
// After an insert and a delete of 7 this is true; a replace of 7 makes it false again. Ids without
// changes give false.
bool RtAccum_t::IsDeleted ( uint64_t uID )
{
	for ( ; m_iHashedChanges < m_dChanges.GetLength (); m_iHashedChanges++ )
	{
		const Change_t & tChange = m_dChanges[m_iHashedChanges];
		m_hDeleted.Acquire ( int64_t ( tChange.m_uID ) ) = tChange.m_eKind == Change_e::DELETE;
	}
	const bool * pDeleted = m_hDeleted.Find ( int64_t ( uID ) );
	return pDeleted && *pDeleted;
}

// Includes the ids of inserted and replaced documents, not only deleted ones, each once.
vex::Vector_T<uint64_t> RtAccum_t::GetKilledIds () const
{
	vex::Vector_T<uint64_t> dIds;
	dIds.Reserve ( m_dChanges.GetLength () );
	for ( const Change_t & tChange : m_dChanges )
		dIds.Add ( tChange.m_uID );
	dIds.Uniq ();
	return dIds;
}
