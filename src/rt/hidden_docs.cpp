#include "rt/hidden_docs.h"

#include "base/seek_near.h"
#include "plainindex/docid_set.h"
#include "plainindex/plain_index.h"

#include <algorithm>

/// Those of some ids that have a row; both ascend.
static vex::Vector_T<uint64_t> FindOwn ( const RowTable_c & tRows, VecTraits_T<const uint64_t> dIds )
{
	vex::Vector_T<uint64_t> dOwn;
	for ( int64_t iRow = 0, i = 0; iRow < tRows.GetRows () && i < dIds.GetLength (); )
	{
		const uint64_t uRow = tRows.GetID ( iRow );
		const uint64_t uID = dIds[i];
		if ( uRow < uID )
			iRow =
				vexSeekNear ( iRow + 1, tRows.GetRows (), [&] ( int64_t iAt ) { return tRows.GetID ( iAt ) < uID; } );
		else if ( uID < uRow && iRow + 1 < tRows.GetRows () && tRows.GetID ( iRow + 1 ) <= uRow )
			iRow++; // a damaged id: it would pass over those of all documents behind it
		else if ( uID < uRow )
			i = vexSeekNear ( i + 1, dIds.GetLength (), [&] ( int64_t iAt ) { return dIds[iAt] < uRow; } );
		else
		{
			dOwn.Add ( uID );
			iRow++;
			i++;
		}
	}
	return dOwn;
}

static vex::Vector_T<uint64_t> FindOwn ( const RowTable_c & tRows, const IdBits_c & tIds )
{
	vex::Vector_T<uint64_t> dOwn;
	dOwn.Resize ( tRows.GetRows () );
	int64_t iOwn = 0;
	for ( int64_t iRow = 0; iRow < tRows.GetRows (); iRow++ )
	{
		dOwn[iOwn] = tRows.GetID ( iRow );
		iOwn += tIds.Has ( dOwn[iOwn] );
	}
	dOwn.Resize ( iOwn );
	if ( !std::is_sorted ( dOwn.begin (), dOwn.end () ) )
		dOwn.Uniq (); // a damaged id
	return dOwn;
}

static VecTraits_T<const uint64_t> GetKills ( const CVexIndex & tChunk )
{
	return { tChunk.GetKillList (), tChunk.GetKillListSize () };
}

/// Room for a bit for each id that these chunks kill, where that is quicker than to join their lists: if they kill many
/// of so many rows, and ids don't lie far apart.
static void AllocBits ( VecTraits_T<const ChunkPtr_t> dChunks, int64_t iRows, IdBits_c & tBits )
{
	constexpr int64_t MAX_ROWS = 16; // for each id; a bit takes a tenth of the time
	constexpr uint64_t MAX_BITS = 256;
	uint64_t uFirst = UINT64_MAX;
	uint64_t uLast = 0;
	int64_t iIds = 0;
	for ( const ChunkPtr_t & pChunk : dChunks )
		if ( const VecTraits_T<const uint64_t> dKills = GetKills ( *pChunk ); !dKills.IsEmpty () )
		{
			uFirst = std::min ( uFirst, dKills[0] );
			uLast = std::max ( uLast, dKills.Last () );
			iIds += dKills.GetLength ();
		}
	CVexString sError; // without bits it only takes longer
	if ( iIds * MAX_ROWS > iRows && uFirst < uLast && ( uLast - uFirst ) / MAX_BITS < uint64_t ( iIds ) )
		(void)tBits.Alloc ( uFirst, uLast, sError );
}

HiddenDocs_t vexFindHidden ( const ChunkList_t & dChunks, const HiddenDocs_t & dKnown )
{
	HiddenDocs_t dHidden = dKnown;
	const int64_t iKnown = dKnown.GetLength ();
	dHidden.Resize ( dChunks.GetLength () );
	int64_t iRows = 0;
	for ( const ChunkPtr_t & pChunk : dChunks )
		iRows += static_cast<const CVexIndex_VLN &> ( *pChunk ).GetRows ().GetRows ();
	// killed by the later chunks that are not in the known lists: one of the two
	IdBits_c tKilled;
	vex::Vector_T<uint64_t> dKilled;
	AllocBits ( { dChunks.begin () + iKnown, dChunks.GetLength () - iKnown }, iRows, tKilled );
	for ( int64_t i = dChunks.GetLength (); i--; )
	{
		const RowTable_c & tRows = static_cast<const CVexIndex_VLN &> ( *dChunks[i] ).GetRows ();
		vex::Vector_T<uint64_t> dOwn = tKilled.IsEmpty () ? FindOwn ( tRows, dKilled ) : FindOwn ( tRows, tKilled );
		if ( i >= iKnown )
		{
			dHidden[i] = new KlistRefcounted_t ( dOwn );
			if ( tKilled.IsEmpty () )
				dKilled = vexJoinIds ( dKilled, GetKills ( *dChunks[i] ) );
			else
				for ( uint64_t uID : GetKills ( *dChunks[i] ) )
					tKilled.Add ( uID );
			continue;
		}
		const KlistRefcounted_t & tOld = *dHidden[i];
		const auto fnOld = [&] ( uint64_t uID ) { return tOld.Contains ( uID ); };
		dOwn.Resize ( std::remove_if ( dOwn.begin (), dOwn.end (), fnOld ) - dOwn.begin () );
		if ( !dOwn.IsEmpty () )
			dHidden[i] = new KlistRefcounted_t ( tOld, dOwn );
	}
	return dHidden;
}

KlistPtr_t vexFindHiddenIn ( const ChunkList_t & dChunks, int64_t iChunk )
{
	const RowTable_c & tRows = static_cast<const CVexIndex_VLN &> ( *dChunks[iChunk] ).GetRows ();
	vex::Vector_T<uint64_t> dHidden;
	for ( int64_t i = iChunk + 1; i < dChunks.GetLength (); i++ )
		dHidden.Append ( FindOwn ( tRows, GetKills ( *dChunks[i] ) ) );
	dHidden.Uniq ();
	return KlistPtr_t ( new KlistRefcounted_t ( dHidden ) );
}
