// A text in quotes finds itself: its phrase has the words where the index has them.

#include "index/schema.h"
#include "query/fulltext/query_parser.h"
#include "query/fulltext/query_rewrites.h"
#include "query/fulltext/query_tree.h"
#include "source/test_one_text_index.h"

namespace
{
std::string Quote ( const std::string & sText )
{
	std::string sQuoted = "\"";
	for ( char c : sText )
		sQuoted += ( strchr ( "\"\\^$=*?%", c ) ? "\\" : "" ) + std::string ( 1, c );
	return sQuoted + "\"";
}

/// Operators and modifiers, which are plain text in a document.
std::string AddSigns ( const std::string & sText, std::mt19937 & tRandom )
{
	static constexpr const char * SIGNS[] = { "\"", "\\", "^", "$", "=", "*", "!", "@", "(", ")", "|", "/2", "~3", "<<",
		" * ", " NEAR/2 ", " MAYBE ", "^2", "?", "%", ".", "...", "?!", ". The", ". (red)", ". (Red)", " A.", " Mr.",
		" (MRS.)", " x^y", " ke$ha" };
	std::string sResult;
	for ( char c : sText )
	{
		if ( c == ' ' && tRandom () % 3 == 0 )
			sResult += SIGNS[tRandom () % std::size ( SIGNS )];
		sResult += c;
	}
	return sResult;
}

/// The first word of the phrase that the index has elsewhere; "" when there is none.
std::string FindLost ( OneTextIndex_c & tIndex, const XQNode_t & tPhrase )
{
	for ( const XQKeyword_t & tWord : tPhrase.m_dWords )
	{
		const std::string sWord = tWord.m_sWord.scstr ();
		const std::set<std::string> dForms =
			sWord.find ( '\3' ) == sWord.npos ? tIndex.GetForms ( sWord ) : std::set{ tIndex.GetStored ( sWord ) };
		if ( std::none_of ( dForms.begin (), dForms.end (),
				 [&] ( const std::string & sForm )
				 { return tIndex.HasHit ( uint32_t ( tWord.m_iAtomPos ), sForm ); } ) )
			return sWord + "@" + std::to_string ( tWord.m_iAtomPos );
	}
	return "";
}
} // namespace

TEST_F ( WordPlaces, AQuotedTextFindsItself )
{
	std::mt19937 tRandom ( 14 );
	CVexSchema tSchema;
	tSchema.AddField ( "f0" );
	for ( int iSettings = 0; iSettings < 400; iSettings++ )
	{
		std::string sKeys = GetRandomKeys ( tRandom, tRandom () % 2 );
		// a word with a full stop, looked up alone, would end a sentence
		if ( tRandom () % 2 && sKeys.find ( "-, ." ) == sKeys.npos )
			sKeys += "index_sp = 1\nhtml_strip = 1\n";
		if ( tRandom () % 2 )
			sKeys += "min_infix_len = 2\n";
		const bool bBlended = sKeys.find ( "blend_chars" ) != sKeys.npos;
		OneTextIndex_c tIndex ( sKeys );
		for ( int i = 0; i < 20; i++ )
		{
			const std::string sText = AddSigns ( GetRandomText ( tRandom ), tRandom );
			SCOPED_TRACE ( sText + "\n" + sKeys );
			tIndex.Index ( sText );
			XQQuery_t tQuery;
			ASSERT_TRUE ( vexParseExtendedQuery ( tQuery, Quote ( sText ).c_str (), nullptr,
				&tIndex.GetQueryTokenizer (), &tSchema, &tIndex.GetDictionary (), tIndex.GetSettings () ) )
				<< tQuery.m_sParseError.scstr ();
			ASSERT_EQ ( "", FindLost ( tIndex, *tQuery.m_pRoot ) );
			std::set<uint32_t> dPlaces;
			for ( const XQKeyword_t & tWord : tQuery.m_pRoot->m_dWords )
				dPlaces.insert ( uint32_t ( tWord.m_iAtomPos ) );
			// the parts of blended words have places, but no keywords
			if ( bBlended )
				ASSERT_EQ ( dPlaces.empty (), tIndex.GetPlaces ().empty () );
			else
				ASSERT_EQ ( dPlaces, tIndex.GetPlaces () );

			vexTransformExtendedQuery ( &tQuery.m_pRoot, tIndex.GetSettings (), false, nullptr );
			ASSERT_EQ ( "", FindLost ( tIndex, *tQuery.m_pRoot ) );
		}
	}
}
