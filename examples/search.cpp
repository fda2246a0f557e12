// Searches an index that indexer has built, and prints the documents found: the id and a text that is stored, or
// what the select list asks for. SEARCHING.md tells what can be asked.
//
//   search build/demo/birds 'hunting mice'
//   search build/demo/birds 'tit | owl' select='name, wingspan/100' where='wingspan>20' order='wingspan desc'

#include "base/json/bson_to_text.h"
#include "index/index.h"
#include "index/packed_attrs.h"
#include "index/query.h"
#include "query/select_list.h"
#include "sort/sorter_factory.h"
#include "text/charset_parser.h"
#include "text/common_settings.h"

#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

// Turns the arguments into one CVexQuery, runs it on the index at PATH and prints a line for each
// match kept. SetOption() fills the query, ParseSelectList() has to follow it, and a sorter made
// from the query and the match schema collects what MultiQuery() finds. Then the result takes over
// the sorter's schema and matches, FindColumn() picks the columns and PrintValue() writes them by
// type. Errors and warnings go to stderr through Fail(), whose 1 is the exit code where main()
// returns it.
static int Fail ( const char * sWhat, const CVexString & sError )
{
	fprintf ( stderr, "%s: %s\n", sWhat, sError.scstr () );
	return 1;
}

static bool SetOption ( CVexQuery & tQuery, const std::string & sOption )
{
	// Only the first '=' splits, so a value may have its own: "where=wingspan>=20" gives the key
	// "where" and the value "wingspan>=20".
	const size_t iEqual = sOption.find ( '=' );
	const std::string sKey = sOption.substr ( 0, iEqual );
	const char * sValue = iEqual == std::string::npos ? "" : sOption.c_str () + iEqual + 1;
	if ( sKey == "select" )
		tQuery.m_sSelect = sValue;
	else if ( sKey == "where" )
	{
		// Each "where" adds one more filter, while a second "select" or "order" replaces the
		// first. For an expression m_sAttrName holds the whole condition, not the name of a
		// column.
		CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
		tFilter.m_eType = FILTER_EXPRESSION;
		tFilter.m_sAttrName = sValue;
	}
	else if ( sKey == "order" )
	{
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = sValue;
	}
	else if ( sKey == "group" )
		tQuery.m_sGroupBy = sValue;
	else if ( sKey == "groups" )
		tQuery.m_sGroupSortBy = sValue;
	else if ( sKey == "weight" )
	{
		const size_t iColon = sOption.find ( ':' );
		CVexNamedInt & tWeight = tQuery.m_dFieldWeights.Add ();
		// In "weight=title:5" the '=' is at 6 and the colon at 12, so 12 - 6 - 1 = 5 letters give
		// "title". Without a colon the length is huge, substr() cuts it at the end, and the weight
		// is 1.
		tWeight.m_sName = sOption.substr ( iEqual + 1, iColon - iEqual - 1 ).c_str ();
		tWeight.m_iValue = iColon == std::string::npos ? 1 : atoi ( sOption.c_str () + iColon + 1 );
	}
	else if ( sKey == "rank" )
	{
		tQuery.m_eRanker = VEX_RANK_EXPR;
		tQuery.m_sRankerExpr = sValue;
	}
	else if ( sKey == "lemmas" ) // lemmatizer_base of the configuration
		g_sLemmatizerBase = sValue;
	else
		return false;
	return true;
}

template <typename T> static void PrintList ( const uint8_t * pBytes, int iLength )
{
	// The length counts bytes, not values: 8 bytes of uint32_t are read at 0 and 4, and 3 and 7
	// come out as "3,7".
	for ( int i = 0; i < iLength; i += int ( sizeof ( T ) ) )
	{
		T tValue; // they lie at any address
		memcpy ( &tValue, pBytes + i, sizeof ( T ) );
		printf ( "%s%s", i ? "," : "  ", std::to_string ( tValue ).c_str () );
	}
}

static void PrintValue ( const CVexMatch & tMatch, const CVexColumnInfo & tColumn )
{
	const uint64_t uValue = tMatch.GetAttr ( tColumn.m_tLocator );
	const uint8_t * pBytes = nullptr;
	// For these types the 64 bits are an address, and unpacking gives the start and length of the
	// bytes there. For others they are the value itself, and the length stays 0.
	const int iLength = vexIsDataPtrAttr ( tColumn.m_eAttrType )
							? vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( uValue ), &pBytes )
							: 0;
	JsonEscapedBuilder_c tJson;
	switch ( tColumn.m_eAttrType )
	{
	case VEX_ATTR_STRINGPTR: printf ( "  %.*s", iLength, reinterpret_cast<const char *> ( pBytes ) ); break;
	case VEX_ATTR_FLOAT: printf ( "  %g", tMatch.GetAttrFloat ( tColumn.m_tLocator ) ); break;
	case VEX_ATTR_BIGINT: printf ( "  %lld", (long long)uValue ); break;
	case VEX_ATTR_JSON_PTR:
		if ( iLength )
			vexJsonFormat ( tJson, pBytes );
		printf ( "  %s", tJson.cstr () );
		break;
	case VEX_ATTR_JSON_FIELD_PTR:
		// The first byte is the type and the value begins behind it, so an empty one must not be
		// read.
		if ( iLength )
			vexJsonFieldFormat ( tJson, pBytes + 1, EVexJsonType ( *pBytes ) );
		printf ( "  %s", tJson.cstr () );
		break;
	case VEX_ATTR_UINT32SET_PTR: PrintList<uint32_t> ( pBytes, iLength ); break;
	case VEX_ATTR_INT64SET_PTR: PrintList<int64_t> ( pBytes, iLength ); break;
	default: printf ( "  %u", uint32_t ( uValue ) );
	}
}

/// Columns of the index keep their names, computed ones have that of the item. What groups have is named by the engine.
static const CVexColumnInfo * FindColumn ( const CVexSchema & tSchema, const CVexQueryItem & tItem )
{
	const bool bKey = tItem.m_sExpr == "groupby()";
	// The first name that the schema has wins: for a group key "@groupbystr" goes before
	// "@groupby", for other items the alias before the expression.
	for ( const char * sName : { bKey ? "@groupbystr" : tItem.m_sAlias.scstr (),
			  bKey ? "@groupby" : tItem.m_sExpr.scstr (), tItem.m_sExpr == "count(*)" ? "@count" : "" } )
		if ( const CVexColumnInfo * pColumn = tSchema.GetAttr ( sName ) )
			return pColumn;
	return nullptr;
}

int main ( int argc, char ** argv )
{
	CVexQuery tQuery;
	bool bUsage = argc < 3;
	// No option ends the loop early, but a single unknown key is enough for the usage message.
	for ( int i = 3; i < argc; i++ )
		bUsage |= !SetOption ( tQuery, argv[i] );
	if ( bUsage )
		return Fail ( "usage", "search PATH QUERY [select=... where=... order=... group=... groups=... rank=... "
							   "weight=FIELD:... lemmas=FOLDER]" );
	tQuery.m_sQuery = argv[2];

	// once; then any number of threads may search the index at the same time
	CVexString sError;
	if ( !vexInitCharsetAliasTable ( sError ) )
		return Fail ( "charset tables", sError );
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", argv[1] ) );
	if ( !pIndex->Prealloc ( false ) )
		return Fail ( argv[1], pIndex->GetLastError () );
	if ( !pIndex->GetLastWarning ().IsEmpty () ) // as of a file of words that has changed since
		Fail ( "warning", pIndex->GetLastWarning () );
	pIndex->Preread ();

	if ( !ParseSelectList ( sError, tQuery ) )
		return Fail ( "select", sError );
	VexQueueSettings_t tSettings ( tQuery, pIndex->GetMatchSchema (), sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	if ( !pSorter )
		return Fail ( "query", sError );
	IVexMatchSorter * pBest = pSorter.get ();
	const KillListVector dNoKillLists;
	CVexMultiQueryArgs tArgs ( dNoKillLists, 1 );
	tArgs.m_uPackedFactorFlags = tSettings.m_uPackedFactorFlags;
	CVexQueryResult tResult;
	if ( !pIndex->MultiQuery ( &tQuery, &tResult, 1, &pBest, tArgs ) )
		return Fail ( "query", tResult.m_sError );
	if ( !tResult.m_sWarning.IsEmpty () )
		Fail ( "warning", tResult.m_sWarning );

	printf ( "%lld found\n", (long long)pSorter->GetTotalCount () );
	tResult.m_tSchema = *pSorter->GetSchema (); // its matches own their texts
	vexFlattenQueue ( pSorter.get (), &tResult, 0 );
	// dColumns points into this schema, so it has to stay unchanged until the last row is printed.
	const CVexSchema & tSchema = tResult.m_tSchema;
	vex::Vector_T<const CVexColumnInfo *> dColumns;
	for ( const CVexQueryItem & tItem : tQuery.m_dItems )
		if ( const CVexColumnInfo * pColumn = FindColumn ( tSchema, tItem ) )
			dColumns.Add ( pColumn );
	// When no item gave a column, the first string column is shown; the condition ends the loop
	// once it is added. Without one, only ids are printed.
	for ( int i = 0; i < tSchema.GetAttrsCount () && dColumns.IsEmpty (); i++ )
		if ( tSchema.GetAttr ( i ).m_eAttrType == VEX_ATTR_STRINGPTR )
			dColumns.Add ( &tSchema.GetAttr ( i ) );
	for ( const CVexMatch & tMatch : tResult.m_dMatches )
	{
		printf ( "%6llu", (unsigned long long)tMatch.m_uDocID );
		for ( const CVexColumnInfo * pColumn : dColumns )
			PrintValue ( tMatch, *pColumn );
		printf ( "\n" );
	}
	return 0;
}
