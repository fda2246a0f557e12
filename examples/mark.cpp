// Writes a text as HTML in which the words that a query finds stand out, for a page that shows what was found.
//
//   build/release/mark build/demo/birds 'hunting mice' <text.txt >text.html

#include "base/answer_stream.h"
#include "index/index.h"
#include "index/query.h"
#include "search/mark_text.h"
#include "text/charset_parser.h"
#include "text/common_settings.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

static int Fail ( const char * sWhat, const char * sError )
{
	fprintf ( stderr, "%s: %s\n", sWhat, sError );
	return 1;
}

static std::string Escape ( const std::string & sText )
{
	std::string sHtml;
	for ( const char c : sText )
		if ( c == '&' )
			sHtml += "&amp;";
		else if ( c == '<' )
			sHtml += "&lt;";
		else if ( c == '>' )
			sHtml += "&gt;";
		else if ( c == '"' )
			sHtml += "&quot;";
		else
			sHtml += c;
	return sHtml;
}

int main ( int argc, char ** argv )
{
	if ( argc < 3 || argc > 4 )
		return Fail ( "usage", "mark PATH QUERY [LEMMATIZERS] <TEXT" );
	if ( argc > 3 )
		g_sLemmatizerBase = argv[3]; // lemmatizer_base of the configuration

	// once; then any number of threads may mark texts at the same time
	FILE * fpHtml = vexTakeStdout ();
	CVexString sError;
	if ( !fpHtml || !vexInitCharsetAliasTable ( sError ) )
		return Fail ( "start", sError.scstr () );
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", argv[1] ) );
	if ( !pIndex->Prealloc ( false ) )
		return Fail ( argv[1], pIndex->GetLastError ().scstr () );

	CVexQuery tQuery;
	tQuery.m_sQuery = argv[2];
	std::string sText;
	char dBuffer[65536];
	while ( const size_t uRead = fread ( dBuffer, 1, sizeof ( dBuffer ), stdin ) )
		sText.append ( dBuffer, uRead );
	if ( ferror ( stdin ) )
		return Fail ( "input", strerror ( errno ) );
	std::vector<TextMark_t> dMarks;
	if ( !vexMarkText ( *pIndex, tQuery, sText, dMarks, sError ) )
		return Fail ( "query", sError.scstr () );

	std::string sHtml;
	size_t uDone = 0;
	for ( const auto & [uStart, uEnd] : dMarks )
	{
		sHtml += Escape ( sText.substr ( uDone, uStart - uDone ) );
		sHtml += "<b>" + Escape ( sText.substr ( uStart, uEnd - uStart ) ) + "</b>";
		uDone = uEnd;
	}
	sHtml += Escape ( sText.substr ( uDone ) );
	if ( fwrite ( sHtml.data (), 1, sHtml.size (), fpHtml ) != sHtml.size () || fclose ( fpHtml ) )
		return Fail ( "output", strerror ( errno ) );
	return 0;
}
