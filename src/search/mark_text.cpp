#include "search/mark_text.h"

#include "base/utf8_text.h"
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
#include "text/html_stripper.h"
#include "text/lemmatizer_filter.h"
#include "text/mark_words.h"
#include "text/tokenizer.h"
#include "text/word_positions.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <span>
#include <unordered_map>

namespace
{
struct Place_t
{
	uint32_t m_uHit;
	// the bytes of the text, without its markup
	uint32_t m_uStart;
	uint32_t m_uEnd;
};
/// Numbers of places, ascending.
using Places_t = std::vector<uint32_t>;

struct Reader_t final : IVexQword
{
	const std::vector<Place_t> & m_dAll;
	const Places_t * m_pPlaces = nullptr;
	size_t m_uNext = 0;
	uint32_t m_uLast = 0;
	bool m_bRead = false;
	CVexMatch m_tDoc;

	explicit Reader_t ( const std::vector<Place_t> & dAll ) : m_dAll ( dAll ) {}
	const CVexMatch & GetNextDoc ( uint32_t * ) override
	{
		m_tDoc.m_uDocID = std::exchange ( m_bRead, true ) ? 0 : 1;
		m_dQwordFields.Set ( 0 );
		m_uMatchHits = uint32_t ( m_iHits );
		return m_tDoc;
	}
	void SeekHitlist ( int64_t ) override
	{
		m_uNext = 0;
		m_uLast = 0;
	}
	uint32_t GetNextHit () override
	{
		// a wildcard may stand for several words at one place
		while ( m_uNext < m_pPlaces->size () )
		{
			const uint32_t uHit = m_dAll[( *m_pPlaces )[m_uNext++]].m_uHit;
			if ( HitPos::GetPos ( uHit ) != std::exchange ( m_uLast, HitPos::GetPos ( uHit ) ) )
				return uHit;
		}
		return 0;
	}
};

/// A text as the only document of an index.
///
///   Parse (), Expect ()    tell which words to keep: all of them would take most of the time
///   Read ()
///   Parse ()               again if it HasWildcards (), which stand for words of the text
///   Mark (), GetMarks ()
class TextIndex_c final : public IVexQwordSetup, public IVexWordlist
{
public:
	TextIndex_c ( const CVexIndex & tIndex, const CVexQuery & tQuery ) : m_tQuery ( tQuery ), m_tLimits ( tQuery )
	{
		tIndex.CopySetup ( m_tIndex );
		CVexIndexSettings tSettings = m_tIndex.GetSettings ();
		tSettings.ForgetPairs (); // each word of a phrase has a place of its own
		m_tIndex.Setup ( tSettings );
		// what it makes of a text can't be traced back, so neither the text nor the query goes through it
		m_tIndex.SetFieldFilter ( nullptr );
		const bool bWildcards = tSettings.m_iMinPrefixLen > 0 || tSettings.m_iMinInfixLen > 0;
		m_pDict = vexCreateQueryDict ( m_tIndex.GetDictionary (), tSettings, bWildcards );
		m_pLimits = &m_tLimits;
		m_bAsWritten = tSettings.m_bIndexExactWords || !m_pDict->GetSettings ().m_bKeywordsDict;
	}
	bool Parse ( XQQuery_t & tParsed, CVexString & sError ) const;
	bool HasWildcards () const { return m_bWildcards; }
	void Expect ( XQNode_t & tNode )
	{
		ForEachPart ( tNode, [this] ( const XQNode_t & tPart ) { delete CVexHitMarker::Create ( &tPart, *this ); } );
	}
	bool Read ( std::string sText, CVexString & sError );
	void Mark ( XQNode_t & tNode )
	{
		ForEachPart ( tNode, [this] ( const XQNode_t & tPart ) { MarkPart ( tPart ); } );
	}
	/// Of the text as it was given to Read().
	std::vector<TextMark_t> GetMarks ( const std::string & sText ) const;

	IVexQword * QwordSpawn ( const XQKeyword_t & ) const override { return new Reader_t ( m_dPlaces ); }
	bool QwordSetup ( IVexQword * pQword ) const override;
	void GetPrefixedWords ( const char *, int, const char * sWildcard, Args_t & tArgs ) const override;
	void GetInfixedWords ( const char * sInfix, int iLength, const char * sWildcard, Args_t & tArgs ) const override
	{
		GetPrefixedWords ( sInfix, iLength, sWildcard, tArgs );
	}

private:
	const CVexQuery & m_tQuery;
	CVexTokenizerIndex m_tIndex;
	mutable SearchLimits_c m_tLimits;
	bool m_bAsWritten;					 ///< wildcards stand for words as written, which are here, too
	std::vector<StrippedFrom_t> m_dFrom; ///< where the bytes of places lie in the text; empty when it has no markup
	std::vector<Place_t> m_dPlaces;
	bool m_bRead = false;			   ///< the text
	mutable bool m_bWildcards = false; ///< the query has some, so it may ask for any word
	mutable uint64_t m_uWanted = 0;	   ///< a bit for each word that it asks for: most others are known by theirs
	/// Those that the query asks for, or all.
	mutable std::unordered_map<std::string, Places_t> m_hWords;
	std::vector<std::pair<std::string, uint32_t>> m_dLastWords; ///< of the last place, or of all within a blended word
	/// The places of all words that match. A tree with a node for each of these words would take as much memory as the
	/// text for each wildcard.
	mutable std::unordered_map<std::string, Places_t> m_hWildcards;
	mutable std::vector<const Places_t *> m_dAsked; ///< the words of what is looked for
	std::vector<bool> m_dMarked;					///< for each place

	bool StripMarkup ( std::string & sText, CVexString & sError );
	/// At the last place.
	void AddWord ( std::string_view sWord );
	static uint64_t GetBit ( std::string_view sWord )
	{
		return uint64_t ( 1 ) << ( sWord.empty () ? 0 : ( sWord.size () * 8 + uint8_t ( sWord.back () ) ) & 63 );
	}
	template <typename FN> void ForEachPart ( XQNode_t & tNode, const FN & fnPart );
	void MarkPart ( const XQNode_t & tPart );
};

bool TextIndex_c::StripMarkup ( std::string & sText, CVexString & sError )
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	CVexHTMLStripper tStripper ( true );
	if ( !tStripper.Setup ( tSettings.m_sHtmlIndexAttrs.cstr (), tSettings.m_sHtmlRemoveElements.cstr (),
			 tSettings.m_bIndexSp, tSettings.m_sIndexZones.cstr (), sError ) )
		return false;
	m_dFrom = tStripper.StripAndTrace ( reinterpret_cast<uint8_t *> ( sText.data () ) );
	sText.resize ( m_dFrom.size () );
	return true;
}

/// Gives words the places that they have in documents.
bool TextIndex_c::Read ( std::string sText, CVexString & sError )
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	if ( sText.size () >= INT_MAX )
		return vexFail ( sError, "text too long" );
	if ( tSettings.m_bHtmlStrip && !StripMarkup ( sText, sError ) )
		return false;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( m_tIndex.GetTokenizer ()->Clone ( VEX_CLONE_INDEX ) );
	if ( tSettings.m_uLemmatizeAllMask )
		pTokenizer = vexAotCreateFilter ( pTokenizer.Ptr (), m_pDict.Ptr (), true, tSettings.m_uLemmatizeAllMask );
	if ( ( tSettings.m_bIndexSp && !pTokenizer->EnableSentenceIndexing ( sError ) ) ||
		 ( !tSettings.m_sIndexZones.IsEmpty () && !pTokenizer->EnableZoneIndexing ( sError ) ) )
		return false;

	m_bRead = true;
	WordPositions_c tPositions (
		0, tSettings.m_iStopwordStep, tSettings.m_iOvershortStep, tSettings.m_iPhraseBoundaryStep );
	size_t uLast = 0;	   // where the places of the last word begin, with its parts if it is a blended one
	bool bBlended = false; // it is
	std::string sWritten ( 1, char ( MAGIC_WORD_HEAD_NONSTEMMED ) );
	const auto fnAddPlace = [&] ( size_t uStart, size_t uEnd, bool bWhole )
	{
		const uint32_t uPos = tPositions.GetPos ();
		if ( ( bWhole || !bBlended ) && !m_dPlaces.empty () && m_dPlaces[uLast].m_uHit != uPos )
		{
			uLast = m_dPlaces.size ();
			m_dLastWords.clear ();
		}
		m_dPlaces.push_back ( { uPos, uint32_t ( uStart ), uint32_t ( uEnd ) } );
		tPositions.SetStored ();
	};
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = m_tLimits.IsOverdue ( 1 ) ? nullptr : pTokenizer->GetToken () )
	{
		tPositions.Take ( *pTokenizer );
		if ( *sToken >= MAGIC_CODE_SENTENCE && *sToken <= MAGIC_CODE_ZONE )
		{
			const uint8_t uMark = *sToken;
			fnAddPlace ( 0, 0, false );
			AddWord ( MAGIC_WORD_SENTENCE );
			if ( uMark != MAGIC_CODE_SENTENCE )
				AddWord ( MAGIC_WORD_PARAGRAPH );
			if ( uMark == MAGIC_CODE_ZONE )
				vexTakeZone ( *pTokenizer );
			continue;
		}

		const int iMorph = pTokenizer->GetTokenMorph ();
		sWritten.resize ( 1 );
		sWritten += reinterpret_cast<const char *> ( sToken );
		uint8_t dWord[VEX_WORD_BUFFER];
		memcpy ( dWord, sWritten.c_str () + 1, sWritten.size () );
		if ( !( iMorph == MORPH_LEMMA ? m_pDict->GetWordIDNonStemmed ( dWord ) : m_pDict->GetWordID ( dWord ) ) )
			continue; // a stopword
		bBlended = pTokenizer->TokenIsBlended () || ( bBlended && pTokenizer->TokenIsBlendedPart () );
		fnAddPlace ( size_t ( pTokenizer->GetTokenStart () - sText.data () ),
			size_t ( pTokenizer->GetTokenEnd () - sText.data () ), pTokenizer->TokenIsBlended () );
		if ( iMorph != MORPH_AS_WRITTEN )
			AddWord ( reinterpret_cast<const char *> ( dWord ) );
		if ( m_bAsWritten && iMorph != MORPH_LEMMA )
			AddWord ( sWritten );
	}
	// each of them ends the text, whether the query asks for it or not: it may share its place with one that does
	std::unordered_map<std::string_view, uint32_t> hLast;
	for ( const auto & [sWord, uPlace] : m_dLastWords )
	{
		const auto [tWord, bNew] = hLast.try_emplace ( sWord, uPlace );
		if ( !bNew && m_dPlaces[tWord->second].m_uHit != m_dPlaces[uPlace].m_uHit )
			tWord->second = uPlace;
	}
	for ( const auto & [sWord, uPlace] : hLast )
		m_dPlaces[uPlace].m_uHit |= HitPos::END_FLAG;
	m_dMarked.resize ( m_dPlaces.size () );
	return true;
}

void TextIndex_c::AddWord ( std::string_view sWord )
{
	sWord = sWord.substr ( 0, VEX_MAX_KEYWORD );
	const uint32_t uPlace = uint32_t ( m_dPlaces.size () - 1 );
	m_dLastWords.emplace_back ( sWord, uPlace );
	if ( !( m_uWanted & GetBit ( sWord ) ) )
		return;
	const std::string sKey ( sWord );
	if ( !m_bWildcards && !m_hWords.contains ( sKey ) )
		return;
	Places_t & dPlaces = m_hWords[sKey];
	if ( dPlaces.empty () || m_dPlaces[dPlaces.back ()].m_uHit != m_dPlaces[uPlace].m_uHit )
		dPlaces.push_back ( uPlace );
}

bool TextIndex_c::Parse ( XQQuery_t & tParsed, CVexString & sError ) const
{
	const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
	ExpansionContext_t tExpansion;
	tExpansion.m_pWordlist = this;
	tExpansion.m_iMinPrefixLen = tSettings.m_iMinPrefixLen;
	tExpansion.m_iMinInfixLen = tSettings.m_iMinInfixLen;
	tExpansion.m_bHasExactForms = m_bAsWritten;
	tExpansion.m_pLimits = &m_tLimits;
	IndexWords_t tWords{ m_tIndex, m_tIndex.GetMatchSchema (), *m_pDict };
	if ( tSettings.m_iMinPrefixLen > 0 || tSettings.m_iMinInfixLen > 0 )
		tWords.m_pExpansion = &tExpansion;
	CVexQueryResult tResult;
	CVexScopedPayload dNone;
	if ( !vexParseIndexQuery ( m_tQuery, tWords, tResult, dNone, tParsed ) )
		return vexFail ( sError, "%s", tResult.m_sError.scstr () );
	if ( tParsed.m_pRoot )
		tParsed.m_pRoot->ClearFieldMask ();
	return true;
}

void TextIndex_c::GetPrefixedWords ( const char *, int, const char * sWildcard, Args_t & tArgs ) const
{
	m_bWildcards = true;
	m_uWanted = UINT64_MAX;
	if ( !m_bRead )
		return;
	const std::string sKey = std::string ( sWildcard ).substr ( 0, VEX_MAX_KEYWORD );
	const auto [tEntry, bNew] = m_hWildcards.try_emplace ( sKey );
	Places_t & dAll = tEntry->second;
	if ( bNew )
	{
		const WordPattern_c tPattern ( sWildcard );
		for ( const auto & [sWord, dPlaces] : m_hWords )
			if ( ( sWord[0] == MAGIC_WORD_HEAD_NONSTEMMED ) == m_bAsWritten &&
				 tPattern.Matches ( sWord.c_str () + m_bAsWritten ) )
				dAll.insert ( dAll.end (), dPlaces.begin (), dPlaces.end () );
		std::ranges::sort ( dAll );
	}
	if ( !dAll.empty () )
		tArgs.AddExpanded (
			reinterpret_cast<const uint8_t *> ( sKey.data () ), int ( sKey.size () ), 1, int ( dAll.size () ) );
}

bool TextIndex_c::QwordSetup ( IVexQword * pQword ) const
{
	if ( !m_bRead )
	{
		// as if it were there, or the rest of a phrase might not be asked for
		const std::string sWord = pQword->m_sDictWord.scstr ();
		static_cast<Reader_t *> ( pQword )->m_pPlaces = &m_hWords[sWord];
		m_uWanted |= GetBit ( sWord );
		pQword->m_iDocs = pQword->m_iHits = 1;
		return true;
	}
	const auto & hWords = pQword->m_bExpanded ? m_hWildcards : m_hWords;
	const auto tWord = hWords.find ( pQword->m_sDictWord.scstr () );
	if ( tWord == hWords.end () || tWord->second.empty () )
		return false;
	m_dAsked.push_back ( &tWord->second );
	static_cast<Reader_t *> ( pQword )->m_pPlaces = &tWord->second;
	pQword->m_iDocs = 1;
	pQword->m_iHits = int ( tWord->second.size () );
	return true;
}

/// What the operands of most operators find may stand in different fields, so they are looked for one by one.
template <typename FN> void TextIndex_c::ForEachPart ( XQNode_t & tNode, const FN & fnPart )
{
	if ( m_tLimits.MustStop () )
		return;
	const XQOperator_e eOp = tNode.GetOp ();
	if ( eOp == VEX_QUERY_ANDNOT )
		return ForEachPart ( *tNode.m_dChildren[0], fnPart );
	if ( !tNode.m_dChildren.IsEmpty () && ( eOp == VEX_QUERY_AND || eOp == VEX_QUERY_OR || eOp == VEX_QUERY_MAYBE ) )
	{
		for ( XQNode_t * pChild : tNode.m_dChildren )
			ForEachPart ( *pChild, fnPart );
		return;
	}
	if ( eOp == VEX_QUERY_QUORUM )
	{
		tNode.m_iOpArg = 1;
		tNode.m_bPercentOp = false;
	}
	fnPart ( tNode );
}

void TextIndex_c::MarkPart ( const XQNode_t & tPart )
{
	m_dAsked.clear ();
	const std::unique_ptr<CVexHitMarker> pMarker ( CVexHitMarker::Create ( &tPart, *this ) );
	vex::Vector_T<VexHitMark_t> dFound;
	if ( pMarker )
		pMarker->Mark ( dFound );
	if ( m_tLimits.IsOverdue () )
		return; // what was found may be wrong
	dFound.Sort ( VexMemberFunctor_T ( &VexHitMark_t::m_uPosition ) );
	uint32_t uEnd = 0; // they may overlap
	for ( VexHitMark_t & tFound : dFound )
	{
		uEnd = std::max ( uEnd, tFound.m_uPosition + tFound.m_uSpan );
		tFound.m_uSpan = uEnd - tFound.m_uPosition;
	}
	// a match of NEAR has other words, too
	std::ranges::sort ( m_dAsked );
	m_dAsked.erase ( std::unique ( m_dAsked.begin (), m_dAsked.end () ), m_dAsked.end () );
	for ( const Places_t * pPlaces : m_dAsked )
		for ( const uint32_t uPlace : *pPlaces )
		{
			const uint32_t uPos = HitPos::GetPos ( m_dPlaces[uPlace].m_uHit );
			const VexHitMark_t * pBehind = std::upper_bound ( dFound.begin (), dFound.end (), uPos,
				[] ( uint32_t uPosition, const VexHitMark_t & tFound ) { return uPosition < tFound.m_uPosition; } );
			if ( pBehind > dFound.begin () && uPos < pBehind[-1].m_uPosition + pBehind[-1].m_uSpan )
				m_dMarked[uPlace] = true;
		}
}

/// The pieces of the text that the bytes of a word stand for: there may be tags between them.
void AddPieces ( const std::string & sText, std::span<const StrippedFrom_t> dWord, std::vector<TextMark_t> & dPieces )
{
	const size_t uFirst = dPieces.size ();
	for ( const StrippedFrom_t & tFrom : dWord )
	{
		if ( tFrom.m_uStart == tFrom.m_uEnd || vexIsSpace ( sText[tFrom.m_uStart] ) )
			continue;
		const size_t uEnd = dPieces.size () > uFirst ? dPieces.back ().m_uEnd : tFrom.m_uStart;
		const bool bApart = uEnd < tFrom.m_uStart && !std::all_of ( sText.begin () + int64_t ( uEnd ),
														 sText.begin () + tFrom.m_uStart, vexIsSpace );
		if ( bApart || dPieces.size () == uFirst )
			dPieces.push_back ( { tFrom.m_uStart, tFrom.m_uEnd } );
		else
			dPieces.back ().m_uEnd = tFrom.m_uEnd;
	}
}

std::vector<TextMark_t> TextIndex_c::GetMarks ( const std::string & sText ) const
{
	std::vector<TextMark_t> dPieces;
	for ( size_t i = 0; i < m_dPlaces.size (); i++ )
	{
		const auto [uHit, uStart, uEnd] = m_dPlaces[i];
		if ( !m_dMarked[i] || uStart == uEnd )
			continue;
		if ( m_dFrom.empty () )
			dPieces.push_back ( { uStart, uEnd } );
		else
			AddPieces ( sText, std::span ( m_dFrom ).subspan ( uStart, uEnd - uStart ), dPieces );
	}
	std::ranges::sort ( dPieces, {}, &TextMark_t::m_uStart );
	std::vector<TextMark_t> dMarks;
	for ( const TextMark_t & tPiece : dPieces )
		if ( !dMarks.empty () && tPiece.m_uStart <= dMarks.back ().m_uEnd )
			dMarks.back ().m_uEnd = std::max ( dMarks.back ().m_uEnd, tPiece.m_uEnd );
		else
			dMarks.push_back ( tPiece );
	return dMarks;
}
} // namespace

bool vexMarkText ( const CVexIndex & tIndex, const CVexQuery & tQuery, const std::string & sText,
	std::vector<TextMark_t> & dMarks, CVexString & sError )
{
	dMarks.clear ();
	if ( !tIndex.CheckLoaded ( sError ) )
		return false;
	TextIndex_c tText ( tIndex, tQuery );
	auto pParsed = std::make_unique<XQQuery_t> ();
	if ( !tText.Parse ( *pParsed, sError ) )
		return false;
	if ( pParsed->m_pRoot && !tText.HasWildcards () )
		tText.Expect ( *pParsed->m_pRoot );
	if ( !tText.Read ( sText, sError ) )
		return false;
	if ( tText.HasWildcards () )
	{
		pParsed = std::make_unique<XQQuery_t> ();
		if ( !tText.Parse ( *pParsed, sError ) )
			return false;
	}
	if ( pParsed->m_pRoot )
		tText.Mark ( *pParsed->m_pRoot );
	dMarks = tText.GetMarks ( sText );
	return true;
}
