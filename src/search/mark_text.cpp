#include "search/mark_text.h"

#include "index/query.h"
#include "index/query_result.h"
#include "index/search_limits.h"
#include "match/hit_marker.h"
#include "match/posting_reader.h"
#include "query/fulltext/query_tree.h"
#include "query/template_index.h"
#include "search/index_query.h"
#include "text/dictionary/query_dictionaries.h"
#include "text/dictionary/word_pattern.h"
#include "text/lemmatizer_filter.h"
#include "text/mark_words.h"
#include "text/tokenizer.h"
#include "text/word_positions.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace
{
struct Place_t
{
	uint32_t m_uHit;
	TextMark_t m_tBytes;
};
using Places_t = std::vector<Place_t>;

struct Reader_t final : IVexQword
{
	const Places_t * m_pPlaces = nullptr;
	size_t m_uNext = 0;
	bool m_bRead = false;
	CVexMatch m_tDoc;

	const CVexMatch & GetNextDoc ( uint32_t * ) override
	{
		m_tDoc.m_uDocID = std::exchange ( m_bRead, true ) ? 0 : 1;
		m_dQwordFields.Set ( 0 );
		m_uMatchHits = uint32_t ( m_iHits );
		return m_tDoc;
	}
	void SeekHitlist ( int64_t ) override { m_uNext = 0; }
	uint32_t GetNextHit () override { return m_uNext < m_pPlaces->size () ? ( *m_pPlaces )[m_uNext++].m_uHit : 0; }
};

/// A text as the only document of an index.
class TextIndex_c final : public IVexQwordSetup, public IVexWordlist
{
public:
	explicit TextIndex_c ( const CVexIndex & tIndex )
	{
		tIndex.CopySetup ( m_tIndex );
		CVexIndexSettings tSettings = m_tIndex.GetSettings ();
		tSettings.ForgetPairs (); // each word of a phrase has a place of its own
		m_tIndex.Setup ( tSettings );
		// what it makes of a text can't be traced back, so neither the text nor the query goes through it
		m_tIndex.SetFieldFilter ( nullptr );
		const bool bWildcards = tSettings.m_iMinPrefixLen > 0 || tSettings.m_iMinInfixLen > 0;
		m_pDict = vexCreateQueryDict ( m_tIndex.GetDictionary (), tSettings, bWildcards );
		m_pLimits = &m_tNoLimits;
		m_bAsWritten = tSettings.m_bIndexExactWords || !m_pDict->GetSettings ().m_bKeywordsDict;
	}
	bool Read ( std::string sText, CVexString & sError );
	bool Parse ( const CVexQuery & tQuery, XQQuery_t & tParsed, CVexString & sError ) const;
	void Mark ( XQNode_t & tNode, std::vector<TextMark_t> & dMarks ) const;

	IVexQword * QwordSpawn ( const XQKeyword_t & ) const override { return new Reader_t; }
	bool QwordSetup ( IVexQword * pQword ) const override;
	void GetPrefixedWords ( const char *, int, const char * sWildcard, Args_t & tArgs ) const override;
	void GetInfixedWords ( const char * sInfix, int iLength, const char * sWildcard, Args_t & tArgs ) const override
	{
		GetPrefixedWords ( sInfix, iLength, sWildcard, tArgs );
	}

private:
	CVexTokenizerIndex m_tIndex;
	SearchLimits_c m_tNoLimits;
	bool m_bAsWritten; ///< wildcards stand for words as written, which are here, too
	std::unordered_map<std::string, Places_t> m_hWords;
	mutable std::vector<const Places_t *> m_dAsked; ///< the words of what is looked for

	void AddWord ( std::string_view sWord, const Place_t & tPlace )
	{
		Places_t & dPlaces = m_hWords[std::string ( sWord.substr ( 0, VEX_MAX_KEYWORD ) )];
		if ( dPlaces.empty () || dPlaces.back ().m_uHit != tPlace.m_uHit )
			dPlaces.push_back ( tPlace );
	}
};

/// Puts blanks in the place of markup: the rest stays where it is.
void BlankMarkup ( std::string & sText )
{
	constexpr size_t MAX_REFERENCE = 10;
	const char * sSigns = "<&";
	for ( size_t i = 0; ( i = sText.find_first_of ( sSigns, i ) ) != std::string::npos; i++ )
	{
		const bool bTag = sText[i] == '<';
		const char cNext = sText[i + 1];
		if ( !isalpha ( uint8_t ( cNext ) ) &&
			 std::string_view ( bTag ? "/!?" : "#" ).find ( cNext ) == std::string::npos )
			continue;
		size_t uEnd = bTag ? sText.find ( '>', i ) : i + sText.substr ( i, MAX_REFERENCE ).find ( ';' );
		if ( sText.compare ( i, 4, "<!--" ) == 0 ) // may have tags in it, and without an end takes all of the rest
			uEnd = std::min ( sText.find ( "-->", i + 4 ), sText.size () - 3 ) + 2;
		if ( bTag && uEnd == std::string::npos )
			sSigns = "&"; // no later one ends, either
		else if ( uEnd < sText.size () && uEnd > i )
			std::fill ( sText.begin () + int64_t ( i ), sText.begin () + int64_t ( uEnd ) + 1, ' ' );
	}
}

/// Gives words the places that they have in documents.
bool TextIndex_c::Read ( std::string sText, CVexString & sError )
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	if ( tSettings.m_bHtmlStrip )
		BlankMarkup ( sText );
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( m_tIndex.GetTokenizer ()->Clone ( VEX_CLONE_INDEX ) );
	if ( tSettings.m_uLemmatizeAllMask )
		pTokenizer = vexAotCreateFilter ( pTokenizer.Ptr (), m_pDict.Ptr (), true, tSettings.m_uLemmatizeAllMask );
	if ( tSettings.m_bIndexSp && !pTokenizer->EnableSentenceIndexing ( sError ) )
		return false;

	WordPositions_c tPositions (
		0, tSettings.m_iStopwordStep, tSettings.m_iOvershortStep, tSettings.m_iPhraseBoundaryStep );
	TextMark_t tLast{ 0, 0 }; // word, with its parts if it is a blended one
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
	{
		tPositions.Take ( *pTokenizer );
		Place_t tPlace{ tPositions.GetPos (), {} };
		if ( *sToken == MAGIC_CODE_SENTENCE || *sToken == MAGIC_CODE_PARAGRAPH )
		{
			tPositions.SetStored ();
			AddWord ( MAGIC_WORD_SENTENCE, tPlace );
			if ( *sToken == MAGIC_CODE_PARAGRAPH )
				AddWord ( MAGIC_WORD_PARAGRAPH, tPlace );
			continue;
		}

		const int iMorph = pTokenizer->GetTokenMorph ();
		const std::string sWritten = reinterpret_cast<const char *> ( sToken );
		uint8_t dWord[VEX_WORD_BUFFER];
		memcpy ( dWord, sWritten.c_str (), sWritten.size () + 1 );
		if ( !( iMorph == MORPH_LEMMA ? m_pDict->GetWordIDNonStemmed ( dWord ) : m_pDict->GetWordID ( dWord ) ) )
			continue; // a stopword
		tPositions.SetStored ();
		tPlace.m_tBytes = { size_t ( pTokenizer->GetTokenStart () - sText.data () ),
			size_t ( pTokenizer->GetTokenEnd () - sText.data () ) };
		if ( tPlace.m_tBytes.m_uStart >= tLast.m_uEnd )
			tLast = tPlace.m_tBytes;
		if ( iMorph != MORPH_AS_WRITTEN )
			AddWord ( reinterpret_cast<const char *> ( dWord ), tPlace );
		if ( m_bAsWritten && iMorph != MORPH_LEMMA )
			AddWord ( char ( MAGIC_WORD_HEAD_NONSTEMMED ) + sWritten, tPlace );
	}
	for ( auto & [sWord, dPlaces] : m_hWords )
		for ( size_t i = dPlaces.size (); i > 0 && dPlaces[i - 1].m_tBytes.m_uStart >= tLast.m_uStart; i-- )
			dPlaces[i - 1].m_uHit |= HitPos::END_FLAG;
	return true;
}

bool TextIndex_c::Parse ( const CVexQuery & tQuery, XQQuery_t & tParsed, CVexString & sError ) const
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	ExpansionContext_t tExpansion;
	tExpansion.m_pWordlist = this;
	tExpansion.m_iMinPrefixLen = tSettings.m_iMinPrefixLen;
	tExpansion.m_iMinInfixLen = tSettings.m_iMinInfixLen;
	tExpansion.m_bHasExactForms = m_bAsWritten;
	IndexWords_t tWords{ m_tIndex, m_tIndex.GetMatchSchema (), *m_pDict };
	if ( tSettings.m_iMinPrefixLen > 0 || tSettings.m_iMinInfixLen > 0 )
		tWords.m_pExpansion = &tExpansion;
	CVexQueryResult tResult;
	CVexScopedPayload dNone;
	return vexParseIndexQuery ( tQuery, tWords, tResult, dNone, tParsed ) ||
		   vexFail ( sError, "%s", tResult.m_sError.scstr () );
}

void TextIndex_c::GetPrefixedWords ( const char *, int, const char * sWildcard, Args_t & tArgs ) const
{
	const WordPattern_c tPattern ( sWildcard );
	for ( const auto & [sWord, dPlaces] : m_hWords )
		if ( ( sWord[0] == MAGIC_WORD_HEAD_NONSTEMMED ) == m_bAsWritten &&
			 tPattern.Matches ( sWord.c_str () + m_bAsWritten ) )
			tArgs.AddExpanded ( reinterpret_cast<const uint8_t *> ( sWord.data () ), int ( sWord.size () ), 1,
				int ( dPlaces.size () ) );
}

bool TextIndex_c::QwordSetup ( IVexQword * pQword ) const
{
	const auto tWord = m_hWords.find ( pQword->m_sDictWord.scstr () );
	if ( tWord == m_hWords.end () )
		return false;
	m_dAsked.push_back ( &tWord->second );
	static_cast<Reader_t *> ( pQword )->m_pPlaces = &tWord->second;
	pQword->m_iDocs = 1;
	pQword->m_iHits = int ( tWord->second.size () );
	return true;
}

/// What the operands of most operators find may stand in different fields, so they are looked for one by one.
void TextIndex_c::Mark ( XQNode_t & tNode, std::vector<TextMark_t> & dMarks ) const
{
	const XQOperator_e eOp = tNode.GetOp ();
	if ( eOp == VEX_QUERY_ANDNOT )
		return Mark ( *tNode.m_dChildren[0], dMarks );
	if ( !tNode.m_dChildren.IsEmpty () && ( eOp == VEX_QUERY_AND || eOp == VEX_QUERY_OR || eOp == VEX_QUERY_MAYBE ) )
	{
		for ( XQNode_t * pChild : tNode.m_dChildren )
			Mark ( *pChild, dMarks );
		return;
	}
	if ( eOp == VEX_QUERY_QUORUM )
	{
		tNode.m_iOpArg = 1;
		tNode.m_bPercentOp = false;
	}

	m_dAsked.clear ();
	const std::unique_ptr<CVexHitMarker> pMarker ( CVexHitMarker::Create ( &tNode, *this ) );
	vex::Vector_T<VexHitMark_t> dFound;
	if ( pMarker )
		pMarker->Mark ( dFound );
	dFound.Sort ( VexMemberFunctor_T ( &VexHitMark_t::m_uPosition ) );
	uint32_t uEnd = 0; // they may overlap
	for ( VexHitMark_t & tFound : dFound )
	{
		uEnd = std::max ( uEnd, tFound.m_uPosition + tFound.m_uSpan );
		tFound.m_uSpan = uEnd - tFound.m_uPosition;
	}
	// a match of NEAR has other words, too
	for ( const Places_t * pPlaces : m_dAsked )
		for ( const Place_t & tPlace : *pPlaces )
		{
			const uint32_t uPos = HitPos::GetPos ( tPlace.m_uHit );
			const VexHitMark_t * pBehind = std::upper_bound ( dFound.begin (), dFound.end (), uPos,
				[] ( uint32_t uPlace, const VexHitMark_t & tFound ) { return uPlace < tFound.m_uPosition; } );
			if ( pBehind > dFound.begin () && uPos < pBehind[-1].m_uPosition + pBehind[-1].m_uSpan )
				dMarks.push_back ( tPlace.m_tBytes );
		}
}
} // namespace

bool vexMarkText ( const CVexIndex & tIndex, const CVexQuery & tQuery, const std::string & sText,
	std::vector<TextMark_t> & dMarks, CVexString & sError )
{
	dMarks.clear ();
	TextIndex_c tText ( tIndex );
	XQQuery_t tParsed;
	if ( !tText.Read ( sText, sError ) || !tText.Parse ( tQuery, tParsed, sError ) )
		return false;
	if ( !tParsed.m_pRoot )
		return true;
	tParsed.m_pRoot->ClearFieldMask ();
	std::vector<TextMark_t> dFound;
	tText.Mark ( *tParsed.m_pRoot, dFound );
	std::ranges::sort ( dFound, {}, &TextMark_t::m_uStart );
	for ( const TextMark_t & tFound : dFound )
		if ( !dMarks.empty () && tFound.m_uStart <= dMarks.back ().m_uEnd )
			dMarks.back ().m_uEnd = std::max ( dMarks.back ().m_uEnd, tFound.m_uEnd );
		else if ( tFound.m_uStart < tFound.m_uEnd )
			dMarks.push_back ( tFound );
	return true;
}
