#include "rt/hidden_docs.h"

#include "plainindex/plain_index.h"

#include <algorithm>

/// The first place behind this one whose id is not below that one, which the id here is. Most are near.
template <typename FN> static int64_t SkipTo ( uint64_t uID, int64_t iPlace, int64_t iEnd, FN fnGetID )
{
	int64_t iStep = 1;
	for ( ; iStep < iEnd - iPlace && fnGetID ( iPlace + iStep ) < uID; iStep *= 2 )
		iPlace += iStep;
	iEnd = std::min ( iPlace + iStep, iEnd );
	while ( iEnd - iPlace > 1 )
	{
		const int64_t iMiddle = iPlace + ( iEnd - iPlace ) / 2;
		( fnGetID ( iMiddle ) < uID ? iPlace : iEnd ) = iMiddle;
	}
	return iEnd;
}

/// Those of some ids that have a row; both ascend.
static vex::Vector_T<uint64_t> FindOwn ( const RowTable_c & tRows, VecTraits_T<const uint64_t> dIds )
{
	vex::Vector_T<uint64_t> dOwn;
	for ( int64_t iRow = 0, i = 0; iRow < tRows.GetRows () && i < dIds.GetLength (); )
	{
		const uint64_t uRow = tRows.GetID ( iRow );
		const uint64_t uID = dIds[i];
		if ( uRow < uID )
			iRow = SkipTo ( uID, iRow, tRows.GetRows (), [&] ( int64_t iAt ) { return tRows.GetID ( iAt ); } );
		else if ( uID < uRow && iRow + 1 < tRows.GetRows () && tRows.GetID ( iRow + 1 ) <= uRow )
			iRow++; // a damaged id: it would pass over those of all documents behind it
		else if ( uID < uRow )
			i = SkipTo ( uRow, i, dIds.GetLength (), [&] ( int64_t iAt ) { return dIds[iAt]; } );
		else
		{
			dOwn.Add ( uID );
			iRow++;
			i++;
		}
	}
	return dOwn;
}

HiddenDocs_t vexFindHidden ( const ChunkList_t & dChunks, const HiddenDocs_t & dKnown )
{
	HiddenDocs_t dHidden = dKnown;
	dHidden.Resize ( dChunks.GetLength () );
	vex::Vector_T<uint64_t> dKilled; // by the later chunks that are not in the known lists
	for ( int64_t i = dChunks.GetLength (); i--; )
	{
		const auto & tChunk = static_cast<const CVexIndex_VLN &> ( *dChunks[i] );
		vex::Vector_T<uint64_t> dOwn = FindOwn ( tChunk.GetRows (), dKilled );
		if ( i >= dKnown.GetLength () )
		{
			dHidden[i] = new KlistRefcounted_t ( dOwn );
			dKilled = vexJoinIds ( dKilled, { tChunk.GetKillList (), tChunk.GetKillListSize () } );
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
		dHidden.Append ( FindOwn ( tRows, { dChunks[i]->GetKillList (), dChunks[i]->GetKillListSize () } ) );
	dHidden.Uniq ();
	return KlistPtr_t ( new KlistRefcounted_t ( dHidden ) );
}
