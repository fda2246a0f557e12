// Searches an index that indexer has built, and prints the documents found: the id and the first text that is stored.
//
//   search build/demo/birds 'hunting mice'

#include "index/index.h"
#include "index/packed_attrs.h"
#include "index/query.h"
#include "sort/sorter_factory.h"
#include "text/charset_parser.h"

#include <cstdio>
#include <memory>

static int Fail ( const char * sWhat, const CVexString & sError )
{
	fprintf ( stderr, "%s: %s\n", sWhat, sError.scstr () );
	return 1;
}

int main ( int argc, char ** argv )
{
	if ( argc != 3 )
		return Fail ( "usage", "search PATH QUERY" );

	// once; then any number of threads may search the index at the same time
	CVexString sError;
	if ( !vexInitCharsetAliasTable ( sError ) )
		return Fail ( "charset tables", sError );
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", argv[1] ) );
	if ( !pIndex->Prealloc ( false ) )
		return Fail ( argv[1], pIndex->GetLastError () );
	pIndex->Preread ();

	CVexQuery tQuery;
	tQuery.m_sQuery = argv[2];
	VexQueueSettings_t tSettings ( tQuery, pIndex->GetMatchSchema (), sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	if ( !pSorter )
		return Fail ( "query", sError );
	IVexMatchSorter * pBest = pSorter.get ();
	const KillListVector dNoKillLists;
	CVexQueryResult tResult;
	if ( !pIndex->MultiQuery ( &tQuery, &tResult, 1, &pBest, CVexMultiQueryArgs ( dNoKillLists, 1 ) ) )
		return Fail ( "query", tResult.m_sError );

	printf ( "%lld found\n", (long long)pSorter->GetTotalCount () );
	tResult.m_tSchema = *pSorter->GetSchema (); // its matches own their texts
	vexFlattenQueue ( pSorter.get (), &tResult, 0 );
	const CVexSchema & tSchema = tResult.m_tSchema;
	int iText = 0;
	while ( iText < tSchema.GetAttrsCount () && tSchema.GetAttr ( iText ).m_eAttrType != VEX_ATTR_STRINGPTR )
		iText++;
	for ( const CVexMatch & tMatch : tResult.m_dMatches )
	{
		const uint8_t * pText = nullptr;
		const int iLength = iText < tSchema.GetAttrsCount ()
								? vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> (
														 tMatch.GetAttr ( tSchema.GetAttr ( iText ).m_tLocator ) ),
									  &pText )
								: 0;
		printf (
			"%6llu  %.*s\n", (unsigned long long)tMatch.m_uDocID, iLength, reinterpret_cast<const char *> ( pText ) );
	}
	return 0;
}
