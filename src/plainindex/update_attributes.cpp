// Changes values of attributes in the rows in memory. All checks and allocations come first, then the log, then the
// writes, which cannot fail.

#include "base/json/bson_reader.h"
#include "index/attr_update.h"
#include "index/binlog.h"
#include "index/expression.h"
#include "index/json_update.h"
#include "match/query_cache.h"
#include "plainindex/minmax_index.h"
#include "plainindex/plain_index.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/update_arena.h"
#include "query/expr/build_expr.h"

#include <bit>

namespace
{
struct UpdatedAttr_t
{
	CVexAttrLocator m_tLocator;
	EVexAttr m_eColumn = VEX_ATTR_NONE; ///< none for an attribute that is passed over
	EVexAttr m_eValue = VEX_ATTR_NONE;
	CVexRefcountedPtr<IVexExpr> m_pJsonPath;
};

struct UpdatedRow_t
{
	uint32_t * m_pRow; ///< its document id first
	const uint32_t * m_pValues;
	int m_iFirstList; ///< in the lists of the update
};

/// Refuses names and types that cannot be updated.
class UpdateCheck_c
{
public:
	UpdateCheck_c ( const CVexSchema & tSchema, bool bArenaProhibit, int64_t iMvaWords, CVexString & sError )
		: m_tSchema ( tSchema ), m_bArenaProhibit ( bArenaProhibit ), m_iMvaWords ( iMvaWords ), m_sError ( sError )
	{
	}

	bool Resolve ( const CVexString & sName, EVexAttr eValue, bool bIgnoreNonexistent, UpdatedAttr_t & tAttr )
	{
		tAttr.m_eValue = eValue;
		const CVexColumnInfo * pColumn = m_tSchema.GetAttr ( sName.scstr () );
		if ( !pColumn )
		{
			CVexString sColumn;
			if ( vexJsonNameSplit ( sName.scstr (), &sColumn, nullptr ) )
				pColumn = m_tSchema.GetAttr ( sColumn.scstr () );
			if ( !pColumn || pColumn->m_eAttrType != VEX_ATTR_JSON )
				return bIgnoreNonexistent || vexFail ( m_sError, "attribute '%s' not found", sName.scstr () );
			if ( !ParsePath ( sName, tAttr ) )
				return false;
		}
		tAttr.m_tLocator = pColumn->m_tLocator;
		tAttr.m_eColumn = pColumn->m_eAttrType;
		return CheckTypes ( *pColumn, eValue );
	}

private:
	const CVexSchema & m_tSchema;
	const bool m_bArenaProhibit;
	const int64_t m_iMvaWords;
	CVexString & m_sError;

	bool ParsePath ( const CVexString & sName, UpdatedAttr_t & tAttr )
	{
		tAttr.m_pJsonPath = vexExprParse ( sName.scstr (), m_tSchema, nullptr, nullptr, m_sError, nullptr );
		return bool ( tAttr.m_pJsonPath );
	}

	bool CheckTypes ( const CVexColumnInfo & tColumn, EVexAttr eValue )
	{
		const char * sName = tColumn.m_sName.scstr ();
		switch ( tColumn.m_eAttrType )
		{
		case VEX_ATTR_INTEGER:
		case VEX_ATTR_TIMESTAMP:
		case VEX_ATTR_BOOL:
		case VEX_ATTR_FLOAT:
		case VEX_ATTR_BIGINT:
		case VEX_ATTR_JSON:
		case VEX_ATTR_UINT32SET:
		case VEX_ATTR_INT64SET: break;
		default:
			return vexFail ( m_sError,
				"attribute '%s' can not be updated (must be boolean, integer, bigint, float, timestamp, MVA or JSON)",
				sName );
		}
		const bool bMva = vexIsMvaAttr ( tColumn.m_eAttrType );
		if ( bMva && !g_pMvaArena )
			return vexFail ( m_sError, "MVA attribute '%s' can not be updated (MVA arena not initialized)", sName );
		if ( bMva && m_bArenaProhibit )
			return vexFail ( m_sError,
				"MVA attribute '%s' can not be updated (already so many MVA %li, should be less %d)", sName,
				long ( m_iMvaWords ), INT_MAX );
		if ( bMva != vexIsMvaAttr ( eValue ) )
			return vexFail ( m_sError, "attribute '%s' MVA flag mismatch", sName );
		if ( tColumn.m_eAttrType == VEX_ATTR_UINT32SET && eValue == VEX_ATTR_INT64SET )
			return vexFail ( m_sError, "attribute '%s' MVA bits (dst=%d, src=%d) mismatch", sName,
				int ( tColumn.m_eAttrType ), int ( eValue ) );
		return true;
	}
};

bool UpdateJson (
	const UpdatedAttr_t & tAttr, const uint32_t * pValue, uint8_t * pPool, const uint32_t * pRow, bool bUpdate )
{
	EVexJsonType eType = VEX_JSON_INT32;
	int64_t iValue = int64_t ( *pValue );
	if ( tAttr.m_eValue == VEX_ATTR_FLOAT )
	{
		eType = VEX_JSON_DOUBLE;
		iValue = std::bit_cast<int64_t> ( double ( std::bit_cast<float> ( *pValue ) ) );
	}
	else if ( tAttr.m_eValue == VEX_ATTR_BIGINT )
	{
		eType = VEX_JSON_INT64;
		iValue = vexGetWideValue ( pValue );
	}
	return vexJsonInplaceUpdate ( eType, iValue, tAttr.m_pJsonPath.Ptr (), pPool, pRow + 2, bUpdate );
}

/// Calls the function with every attribute and its value.
template <typename FN>
void ForEachValue ( const vex::Vector_T<UpdatedAttr_t> & dAttrs, const uint32_t * pValue, FN fnDo )
{
	for ( const UpdatedAttr_t & tAttr : dAttrs )
	{
		if ( tAttr.m_eColumn != VEX_ATTR_NONE )
			fnDo ( tAttr, pValue );
		pValue += vexGetUpdateWidth ( tAttr.m_eValue, pValue );
	}
}

/// The new lists, in the arena already. Until they are taken, they go with this object.
class NewLists_c
{
public:
	explicit NewLists_c ( int iTag ) : m_iTag ( iTag ) {}
	~NewLists_c ()
	{
		for ( int iIndex : m_dIndexes )
			if ( iIndex >= 0 )
				g_tUpdateArena.TaggedFreeIndex ( m_iTag, iIndex );
	}
	NewLists_c ( const NewLists_c & ) = delete;
	NewLists_c & operator= ( const NewLists_c & ) = delete;

	int GetLength () const { return int ( m_dIndexes.GetLength () ); }
	bool Add ( EVexAttr eColumn, const uint32_t * pRow, const uint32_t * pValue )
	{
		vexGetUpdateList ( eColumn, pValue, m_dList );
		int iIndex = -1;
		if ( !m_dList.IsEmpty () )
		{
			if ( m_dList.GetLength () <= MAX_UPDATED_LIST )
				iIndex = g_tUpdateArena.TaggedAlloc (
					m_iTag, int ( ( UPDATED_LIST_HEADER + m_dList.GetLength () ) * sizeof ( uint32_t ) ) );
			if ( iIndex < 0 )
				return false;
			uint32_t * pList = g_pMvaArena + iIndex;
			memcpy ( pList, pRow, 8 );
			pList[2] = uint32_t ( m_dList.GetLength () );
			memcpy ( pList + UPDATED_LIST_HEADER, m_dList.Begin (), size_t ( m_dList.GetLengthBytes () ) );
		}
		m_dIndexes.Add ( iIndex );
		return true;
	}
	int Take ( int i ) { return std::exchange ( m_dIndexes[i], -1 ); }

private:
	const int m_iTag;
	vex::Vector_T<int> m_dIndexes; ///< -1 for an empty list
	vex::Vector_T<uint32_t> m_dList;
};

/// Whether a column of this type orders a before b.
bool IsBelow ( EVexAttr eType, uint64_t a, uint64_t b )
{
	return eType == VEX_ATTR_FLOAT ? std::bit_cast<float> ( uint32_t ( a ) ) < std::bit_cast<float> ( uint32_t ( b ) )
								   : int64_t ( a ) < int64_t ( b );
}
} // namespace

void CVexIndex_VLN::WidenMinMax (
	const uint32_t * pRow, const CVexAttrLocator & tLocator, EVexAttr eType, uint64_t uMin, uint64_t uMax )
{
	if ( m_iMinMaxBlocks < 1 || !m_pMinMax )
		return;
	const int64_t iStride = m_tSchema.GetRowSize () + 2;
	uint32_t * pMinMax =
		m_tMinMaxComputed.IsEmpty () ? m_tAttr.GetWritePtr () + m_iMinMaxIndex : m_tMinMaxComputed.GetWritePtr ();
	const int64_t iBlock = ( pRow - m_tAttr.Begin () ) / iStride / VEX_MINMAX_BLOCK;
	for ( int64_t iPair : { m_iMinMaxBlocks, iBlock } )
	{
		uint32_t * pMin = pMinMax + iPair * 2 * iStride + 2;
		uint32_t * pMax = pMin + iStride;
		if ( IsBelow ( eType, uMin, GetRowAttr ( pMin, tLocator ) ) )
			vexSetRowAttr ( pMin, tLocator, uMin );
		if ( IsBelow ( eType, GetRowAttr ( pMax, tLocator ), uMax ) )
			vexSetRowAttr ( pMax, tLocator, uMax );
	}
}

void CVexIndex_VLN::ForgetCachedResults ()
{
	// also for searches that run: they file what they found under the old id
	QcacheDeleteIndex ( m_iIndexId );
	m_iIndexId = m_tIdGenerator.Inc ();
}

int CVexIndex_VLN::UpdateAttributes (
	const CVexAttrUpdate & tUpd, int iIndex, CVexString & sError, CVexString & sWarning )
{
	auto fnFail = [&] ( const char * sText )
	{
		sError = sText;
		return -1;
	};
	if ( m_tSettings.m_eDocinfo != VEX_DOCINFO_EXTERN )
		return fnFail ( "docinfo=extern required for updates" );
	if ( !m_tRows.GetRows () || m_tAttr.IsEmpty () || tUpd.m_dDocids.IsEmpty () )
		return 0;

	vex::Vector_T<UpdatedAttr_t> dAttrs ( tUpd.m_dAttributes.GetLength () );
	UpdateCheck_c tCheck ( m_tSchema, m_bArenaProhibit, m_tMva.GetLength (), sError );
	for ( int i = 0; i < dAttrs.GetLength (); i++ )
		if ( !tCheck.Resolve ( tUpd.m_dAttributes[i], tUpd.m_dTypes[i], tUpd.m_bIgnoreNonexistent, dAttrs[i] ) )
			return -1;

	vex::Vector_T<UpdatedRow_t> dRows;
	NewLists_c tLists ( m_iIndexTag );
	const int64_t iRowWords = m_tRows.GetRows () * ( m_tSchema.GetRowSize () + 2 );
	const int iEnd = iIndex < 0 ? int ( tUpd.m_dDocids.GetLength () ) : iIndex + 1;
	for ( int i = std::max ( iIndex, 0 ); i < iEnd; i++ )
	{
		const uint32_t * pRow = tUpd.m_dRows[i] ? tUpd.m_dRows[i] : FindDocinfo ( tUpd.m_dDocids[i] );
		const int64_t iOffset = pRow ? pRow - m_tAttr.Begin () : -1;
		if ( iOffset >= 0 && iOffset < iRowWords )
			dRows.Add ( { m_tAttr.GetWritePtr () + iOffset, tUpd.m_dPool.Begin () + tUpd.m_dRowOffset[i], 0 } );
	}
	if ( dRows.IsEmpty () )
		return 0;

	bool bRefused = false;
	if ( tUpd.m_bStrict )
		for ( const UpdatedRow_t & tRow : dRows )
			ForEachValue ( dAttrs, tRow.m_pValues,
				[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
				{
					if ( bRefused || tAttr.m_eColumn != VEX_ATTR_JSON ||
						 UpdateJson ( tAttr, pValue, m_tString.GetWritePtr (), tRow.m_pRow, false ) )
						return;
					bRefused = true;
					vexFail ( sError, "attribute '%s' can not be updated (not found or incompatible types)",
						tUpd.m_dAttributes[&tAttr - dAttrs.Begin ()].scstr () );
				} );
	if ( bRefused )
		return -1;

	bool bRoom = true;
	bool bAnyChange = false;
	int iRefused = 0;
	for ( UpdatedRow_t & tRow : dRows )
	{
		tRow.m_iFirstList = tLists.GetLength ();
		ForEachValue ( dAttrs, tRow.m_pValues,
			[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
			{
				if ( vexIsMvaAttr ( tAttr.m_eColumn ) )
					bRoom = bRoom && tLists.Add ( tAttr.m_eColumn, tRow.m_pRow, pValue );
				const bool bWritten = tAttr.m_eColumn != VEX_ATTR_JSON ||
									  UpdateJson ( tAttr, pValue, m_tString.GetWritePtr (), tRow.m_pRow, false );
				bAnyChange |= bWritten;
				iRefused += !bWritten;
			} );
	}
	if ( !bRoom )
		return fnFail ( "out of pool memory on MVA update" );
	if ( iRefused )
	{
		vexFail ( sWarning, "%d attribute(s) can not be updated (not found or incompatible types)", iRefused );
		if ( !bAnyChange )
			return fnFail ( sWarning.scstr () );
	}
	if ( !bAnyChange )
		return 0;
	if ( m_bBinlog && g_pBinlog && !g_pBinlog->BinlogUpdateAttributes ( &m_iTID, m_sIndexName.cstr (), tUpd ) )
		return fnFail ( "the update can not be written to the log" );

	int iUpdated = 0;
	for ( const UpdatedRow_t & tRow : dRows )
	{
		uint32_t * pAttrs = tRow.m_pRow + 2;
		int iList = tRow.m_iFirstList;
		bool bChanged = false;
		ForEachValue ( dAttrs, tRow.m_pValues,
			[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
			{
				if ( tAttr.m_eColumn == VEX_ATTR_JSON )
				{
					if ( !UpdateJson ( tAttr, pValue, m_tString.GetWritePtr (), tRow.m_pRow, true ) )
						return;
					m_uAttrsStatus |= ATTRS_STRINGS_UPDATED;
				}
				else if ( vexIsMvaAttr ( tAttr.m_eColumn ) )
				{
					SetUpdatedList ( tRow.m_pRow, tAttr.m_tLocator, tAttr.m_eColumn, tLists.Take ( iList++ ) );
					m_uAttrsStatus |= ATTRS_MVA_UPDATED;
				}
				else
				{
					vexSetRowAttr (
						pAttrs, tAttr.m_tLocator, vexGetUpdateBits ( tAttr.m_eColumn, tAttr.m_eValue, pValue ) );
					const uint64_t uStored = GetRowAttr ( pAttrs, tAttr.m_tLocator );
					WidenMinMax ( tRow.m_pRow, tAttr.m_tLocator, tAttr.m_eColumn, uStored, uStored );
					m_uAttrsStatus |= ATTRS_UPDATED;
				}
				bChanged = true;
			} );
		iUpdated += bChanged;
	}
	ForgetCachedResults ();
	return iUpdated;
}

/// Puts a list of the arena into a row, -1 for an empty one, and frees the one that it replaces.
void CVexIndex_VLN::SetUpdatedList ( uint32_t * pRow, const CVexAttrLocator & tLocator, EVexAttr eColumn, int iIndex )
{
	const uint32_t uOld = uint32_t ( GetRowAttr ( pRow + 2, tLocator ) );
	vexSetRowAttr ( pRow + 2, tLocator, iIndex < 0 ? 0 : uint32_t ( iIndex + 2 ) | MVA_ARENA_FLAG );
	if ( uOld & MVA_ARENA_FLAG )
		g_tUpdateArena.TaggedFreeIndex ( m_iIndexTag, int ( uOld & ~MVA_ARENA_FLAG ) - 2 );
	if ( iIndex < 0 )
		return;
	const uint32_t * pList = g_pMvaArena + iIndex + 2;
	const uint32_t uWords = *pList++;
	const bool bWide = eColumn == VEX_ATTR_INT64SET;
	const uint32_t * pLast = pList + uWords - ( bWide ? 2 : 1 );
	WidenMinMax ( pRow, tLocator, eColumn, bWide ? uint64_t ( vexGetWideValue ( pList ) ) : *pList,
		bWide ? uint64_t ( vexGetWideValue ( pLast ) ) : *pLast );
}
