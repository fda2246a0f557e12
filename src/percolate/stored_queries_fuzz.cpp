// The first byte tells whose bytes the rest is: a peer's query, a peer's deletion, or the file of an index.

#include "base/config_parser.h"
#include "base/test_folder.h"
#include "percolate/percolate_index.h"

#include <cstdlib>
#include <memory>

static void CheckQuery ( VecTraits_T<const uint8_t> dBytes )
{
	StoredQueryDesc_t tDesc, tSame;
	vex::Vector_T<uint8_t> dFirst, dSecond;
	if ( !LoadStoredQuery ( dBytes, tDesc ) )
		return;
	SaveStoredQuery ( tDesc, dFirst );
	if ( !LoadStoredQuery ( dFirst, tSame ) )
		abort ();
	SaveStoredQuery ( tSame, dSecond );
	if ( !std::equal ( dFirst.begin (), dFirst.end (), dSecond.begin (), dSecond.end () ) )
		abort ();
}

static void OpenFile ( const std::string & sMeta )
{
	static const TestFolder_c tFolder;
	tFolder.Write ( "i.meta", sMeta );
	CVexSchema tSchema;
	const std::unique_ptr<PercolateIndex_i> pIndex (
		CreateIndexPercolate ( tSchema, "i", tFolder.Path ( "i" ).cstr () ) );
	CVexString sError;
	if ( pIndex->Prealloc ( false ) )
		(void)vexFixupIndexSettings ( pIndex.get (), CVexConfigSection (), sError );
}

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	if ( !uSize )
		return 0;
	// memory of its own, so that every byte beyond it is noticed
	const std::vector<uint8_t> dRest ( pData + 1, pData + uSize );
	const VecTraits_T<const uint8_t> dBytes ( dRest.data (), int64_t ( dRest.size () ) );
	vex::Vector_T<uint64_t> dIds;
	CVexString sTags;
	switch ( *pData )
	{
	case 'q': CheckQuery ( dBytes ); break;
	case 'd': (void)LoadDeleteQuery ( dBytes, dIds, sTags ); break;
	case 'm': OpenFile ( { dRest.begin (), dRest.end () } ); break;
	}
	return 0;
}
