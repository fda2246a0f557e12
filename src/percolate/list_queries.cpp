// Searches without a text list the stored queries. Their rows hold text, tags and conditions, made for each search.

#include "base/string_builder.h"
#include "index/packed_attrs.h"
#include "percolate/percolate_index.h"
#include "query/filter_text.h"
#include "query/fulltext/query_parser.h"
#include "rt/snapshot.h"
#include "search/index_search.h"

namespace
{
/// The columns of one listing.
class QueryRows_c final : public IVexMatchProcessor
{
public:
	// The schema has to be the one by which the matches are laid out, and it must have the three
	// columns.
	QueryRows_c ( const QueryList_c & tQueries, const IVexSchema & tSchema, int iTag )
		: m_tQueries ( tQueries ), m_tText ( tSchema.GetAttr ( "query" )->m_tLocator ),
		  m_tTags ( tSchema.GetAttr ( "tags" )->m_tLocator ), m_tFilters ( tSchema.GetAttr ( "filters" )->m_tLocator ),
		  m_iTag ( iTag )
	{
	}

	// Allocates a packed value for each of the three columns. The match holds them as bare
	// pointers, so each call needs a Free() before the match is filled again.
	void Fill ( const StoredQueryDesc_t & tDesc, CVexMatch & tMatch ) const;
	/// Sorters have copies.
	void Free ( CVexMatch & tMatch ) const
	{
		// The columns are set to 0 so that the match, which is used for the next row, keeps no
		// pointer to freed memory.
		for ( const CVexAttrLocator & tLocator : { m_tText, m_tTags, m_tFilters } )
		{
			vexDeallocatePacked ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tLocator ) ) );
			tMatch.SetAttr ( tLocator, 0 );
		}
	}

	/// Puts the flag of the query language behind the text of a row that is kept. While rows are chosen, computed and
	/// put in order, the text is all that counts.
	void Process ( CVexMatch * pMatch ) override;

private:
	const QueryList_c & m_tQueries;
	const CVexAttrLocator m_tText;
	const CVexAttrLocator m_tTags;
	const CVexAttrLocator m_tFilters;
	const int m_iTag;
};
} // namespace

void QueryRows_c::Fill ( const StoredQueryDesc_t & tDesc, CVexMatch & tMatch ) const
{
	auto fnSet = [&] ( const CVexAttrLocator & tLocator, const char * sText, int iLength )
	{
		const uint8_t * pPacked = vexPackPtrAttr ( reinterpret_cast<const uint8_t *> ( sText ), iLength );
		tMatch.SetAttr ( tLocator, reinterpret_cast<uint64_t> ( pPacked ) );
	};
	fnSet ( m_tText, tDesc.m_sQuery.cstr (), tDesc.m_sQuery.Length () );
	fnSet ( m_tTags, tDesc.m_sTags.cstr (), tDesc.m_sTags.Length () );
	// A query without conditions gets an empty text here, so that the column is filled anyway and
	// Free() can treat the three alike.
	StringBuilder_c sFilters;
	if ( !tDesc.m_dFilters.IsEmpty () )
		FormatFiltersQL (
			tDesc.m_dFilters, tDesc.m_dFilterTree.IsEmpty () ? nullptr : &tDesc.m_dFilterTree, sFilters, 5 );
	fnSet ( m_tFilters, sFilters.cstr (), sFilters.GetLength () );
}

void QueryRows_c::Process ( CVexMatch * pMatch )
{
	// Sorters may hold rows with other tags, whose ids mean nothing in this list of queries.
	if ( pMatch->m_iTag != m_iTag )
		return;
	const StoredQueryKey_t & tKey = m_tQueries.GetAll ()[m_tQueries.FindPlace ( pMatch->m_uDocID )];
	const uint8_t * pOld = reinterpret_cast<const uint8_t *> ( pMatch->GetAttr ( m_tText ) );
	const uint8_t * pText;
	const int iText = vexUnpackPtrAttr ( pOld, &pText );
	uint8_t * pTo;
	// Two bytes more than the text: "cat" becomes five bytes, the three letters, a zero and the
	// flag.
	const uint8_t * pNew = vexPackPtrAttr ( iText + 2, &pTo );
	if ( iText )
		memcpy ( pTo, pText, size_t ( iText ) );
	pTo[iText] = 0;
	pTo[iText + 1] = tKey.m_pQuery->m_tDesc.m_bQL;
	pMatch->SetAttr ( m_tText, reinterpret_cast<uint64_t> ( pNew ) );
	// Freed only now, since pText points into the old value until the copy is made.
	vexDeallocatePacked ( pOld );
}

bool PercolateIndex_c::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	if ( !CheckLoaded ( pResult->m_sError ) )
		return false;
	const int64_t tmStart = vexMicroTimer ();
	const vex::Vector_T<IVexMatchSorter *> dSorters = vexCollectSorters ( ppSorters, iSorters );
	// Only searches without a text go on from here. The others end with false and no message.
	if ( dSorters.IsEmpty () || !vexGetQueryParser ( *pQuery ).IsFullscan ( *pQuery ) )
		return false;
	SearchLimits_c tLimits ( *pQuery );
	const SearchPart_t tNoRows; // they are made one by one
	IndexSearch_c tSearch ( *this, *pQuery, *pResult, dSorters, tArgs, tLimits );

	// Held until the return: the loop reads descriptions in place, and Process() looks queries up
	// once more while the sorters finish.
	ReadLock_t tLock ( m_tListLock );
	if ( !CheckSchemaVersion ( tArgs.m_iSchemaVersion, m_iSchemaVersion, pResult->m_sError ) ||
		 !tSearch.Setup ( m_tMatchSchema, { &tNoRows, 1 }, tArgs.m_iTag ) || !tSearch.MultiScan () )
		return false;
	const VecTraits_T<const StoredQueryKey_t> dQueries = m_tQueries.GetAll ();
	// Takes the schema of the search, which exists only after Setup(), and not that of the index.
	QueryRows_c tRows ( m_tQueries, tSearch.GetSchema (), tArgs.m_iTag );
	CVexMatch tMatch;
	tSearch.PrepareMatch ( tMatch );
	bool bMore = true;
	const int64_t iQueries = dQueries.GetLength ();
	for ( int64_t i = 0; i < iQueries && bMore; i++ )
	{
		// With three queries a reverse scan takes places 2, 1 and 0.
		const StoredQueryDesc_t & tDesc = dQueries[pQuery->m_bReverseScan ? iQueries - 1 - i : i].m_pQuery->m_tDesc;
		tRows.Fill ( tDesc, tMatch );
		tMatch.m_uDocID = tDesc.m_uQueryID;
		tMatch.m_iWeight = tArgs.m_iIndexWeight;
		pResult->m_iProducedRows++;
		// The result is kept in bMore and not acted on at once, so that the values of the last row
		// are freed too.
		bMore = tSearch.Offer ( tMatch ) && !tLimits.MustStop ();
		tRows.Free ( tMatch );
	}
	tSearch.Finish ();
	// Comes after the last Offer(), when it is known which rows are kept, so the flag is added to
	// those alone.
	for ( IVexMatchSorter * pSorter : dSorters )
		pSorter->Finalize ( tRows, false );
	tLimits.Report ( *pResult );
	// Microseconds become whole milliseconds, 2500 giving 2, and are added to what the result
	// already has.
	pResult->m_iQueryTime += int ( ( vexMicroTimer () - tmStart ) / 1000 );
	return true;
}
