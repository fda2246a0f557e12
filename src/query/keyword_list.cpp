/*
 * Lists the keywords that a text becomes in an index, with counts of documents and hits on
 * request. GetKeywords() filters and tokenizes the text, then passes each token either to
 * AddExpanded(), which looks up wildcards, or to AddForms(), which makes the word's forms and adds
 * their rows through AddWord(). These helpers read m_tSettings, which GetKeywords() sets before
 * the first token. vexFoldLemmas() can then join the forms of a word in one row. FillKeywords()
 * works apart from this and puts counts into rows that exist already.
 */
#include "query/keyword_list.h"

#include "index/index.h"
#include "query/fulltext/query_tree.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/tokenizer.h"

#include <algorithm>
#include <span>

IVexQueryFilter::IVexQueryFilter ( const CVexIndex & tIndex, CVexDict * pDict )
	: m_tIndex ( tIndex ), m_pDict ( CVexRefcountedPtr<CVexDict>::Share ( pDict ) )
{
}
IVexQueryFilter::~IVexQueryFilter () = default;

void RemoveDictSpecials ( CVexString & sWord )
{
	if ( sWord.IsEmpty () )
		return;
	// At most one mark is replaced, and a leading one is looked at first. A leading byte 2 before
	// run gives "=run", and a byte 3 between new and york gives "new york".
	std::string sText ( sWord.View () );
	if ( sText[0] == 1 )
		sText[0] = '*';
	else if ( sText[0] == 2 )
		sText[0] = '=';
	else if ( const size_t uPair = sText.find ( '\3' ); uPair != std::string::npos )
		sText[uPair] = ' ';
	else
		return;
	sWord = sText.c_str ();
}

static void CopyWord ( uint8_t ( &sWord )[VEX_WORD_BUFFER], const char * sText )
{
	// A longer text is cut without notice. The rest of the buffer is zeroed, so the word has an
	// end for the lookups that follow.
	const size_t uLength = strnlen ( sText, VEX_MAX_TOKEN_BYTES );
	memcpy ( sWord, sText, uLength );
	memset ( sWord + uLength, 0, sizeof ( sWord ) - uLength );
}

static int CapCount ( int64_t iCount )
{
	// Sums over many words can exceed an int: two counts of 2000000000 give 2147483647.
	return int ( std::min<int64_t> ( iCount, INT_MAX ) );
}

void IVexQueryFilter::AddExpanded (
	const char * sToken, int iQpos, const ExpansionContext_t & tCtx, vex::Vector_T<CVexKeywordInfo> & dKeywords ) const
{
	IVexWordlist::Args_t tArgs (
		false, tCtx.m_iExpansionLimit, tCtx.m_bHasExactForms, tCtx.m_eHitless, tCtx.m_pIndexData );
	const bool bFound = tCtx.m_pWordlist && vexExpandGetWords ( sToken, tCtx, tArgs );
	// One row stands for the wildcard itself when nothing was found or when rows are to be folded.
	// If run* finds runs in 3 documents and runner in 2, the row says 5, even if a document has
	// both words. Without a match the counts are 0.
	if ( !bFound || tArgs.m_dExpanded.IsEmpty () || m_tSettings.m_bFoldWildcards )
	{
		int64_t iDocs = 0;
		int64_t iHits = 0;
		for ( const VexExpanded_t & tWord : tArgs.m_dExpanded )
		{
			iDocs += tWord.m_iDocs;
			iHits += tWord.m_iHits;
		}
		dKeywords.Add ( { sToken, sToken, CapCount ( iDocs ), CapCount ( iHits ), iQpos } );
		return;
	}
	for ( int i = 0; i < tArgs.m_dExpanded.GetLength (); i++ )
	{
		CVexString sWord = tArgs.GetWordExpanded ( i );
		RemoveDictSpecials ( sWord );
		dKeywords.Add ( { sToken, sWord, tArgs.m_dExpanded[i].m_iDocs, tArgs.m_dExpanded[i].m_iHits, iQpos } );
	}
}

/// Reads the text as a document, but for the marks of wildcards and of exact words.
CVexRefcountedPtr<IVexTokenizer> IVexQueryFilter::CreateTokenizer () const
{
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( m_tIndex.GetTokenizer ()->Clone ( VEX_CLONE_INDEX ) );
	// For GetTokenizedMultiform(), from which GetKeywords() takes the text to show when a token
	// came from a multiform.
	pTokenizer->EnableTokenizedMultiformTracking ();
	if ( m_tIndex.IsStarDict () )
		pTokenizer->AddPlainChar ( '*' );
	if ( m_tIndex.GetSettings ().m_bIndexExactWords )
		pTokenizer->AddPlainChar ( '=' );
	return pTokenizer;
}

void IVexQueryFilter::GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sText,
	const GetKeywordsSettings_t & tSettings, ExpansionContext_t tCtx )
{
	// Cleared before the early return, so an empty text leaves no rows of an earlier call.
	dKeywords.Resize ( 0 );
	// The filtered text may lie in this buffer, so it has to live until the last token is read.
	vex::Vector_T<uint8_t> dFiltered;
	sText = vexFilterQueryText ( m_tIndex.GetFieldFilter (), sText, dFiltered );
	if ( !sText || !*sText )
		return;
	// A limit of 0 keeps the one in the context, which is a copy and thus changes for this call
	// only.
	if ( tSettings.m_iExpansionLimit )
		tCtx.m_iExpansionLimit = tSettings.m_iExpansionLimit;
	m_tSettings = tSettings;
	// dictionaries of numbers have parts of words as words of their own
	const bool bWordDict = m_pDict->GetSettings ().m_bKeywordsDict;
	// Without a dictionary of words or without wildcards in the index, a wildcard always stays one
	// row, whatever the caller asked for.
	m_tSettings.m_bFoldWildcards |= !bWordDict || !m_tIndex.IsStarDict ();
	// Folded rows need the expansion only for their sums. Without statistics the wildcard goes
	// through AddForms() like any other word.
	const bool bExpand = bWordDict && ( !m_tSettings.m_bFoldWildcards || m_tSettings.m_bStats );

	const CVexRefcountedPtr<IVexTokenizer> pTokenizer = CreateTokenizer ();
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText ), int ( strlen ( sText ) ) );
	int iQpos = 1;
	while ( const uint8_t * pToken = pTokenizer->GetToken () )
	{
		const char * sToken = reinterpret_cast<const char *> ( pToken );
		const uint8_t * pMultiform = pTokenizer->GetTokenizedMultiform ();
		if ( bExpand && vexHasExpandableWildcards ( sToken ) )
			AddExpanded ( sToken, iQpos, tCtx, dKeywords );
		else
			AddForms ( sToken, pMultiform ? reinterpret_cast<const char *> ( pMultiform ) : sToken, iQpos, dKeywords );
		// A blended token leaves the position to its first part: a-b stands at 1, then a at 1, b
		// at 2, and the next word at 3. When blended tokens are folded, the parts are skipped, and
		// a result of 2 from SkipBlended() also puts the next word at 3.
		if ( !pTokenizer->TokenIsBlended () )
			iQpos++;
		else if ( m_tSettings.m_bFoldBlended )
			iQpos += pTokenizer->SkipBlended ();
	}
	if ( tSettings.m_bFoldLemmas )
		vexFoldLemmas ( dKeywords );
}

void IVexQueryFilter::AddForms (
	const char * sToken, const char * sTokenized, int iQpos, vex::Vector_T<CVexKeywordInfo> & dKeywords )
{
	// A query node of one word lets the rewrite for queries make the forms here, too. Afterwards
	// they are either words of this node or children with one word each, so both are read below.
	XQNode_t tNode{ XQLimitSpec_t () };
	tNode.m_dWords.Add ().m_sWord = sToken;
	if ( m_tIndex.GetSettings ().m_uLemmatizeAllMask )
		TransformAotFilter ( &tNode, *m_pDict, m_tIndex.GetSettings () );
	// AddWord() may add nothing, so the length before it tells whether this token has rows to
	// rotate. Forms a, b and c end up as c, a, b.
	const int64_t iFirst = dKeywords.GetLength ();
	for ( const XQKeyword_t & tWord : tNode.m_dWords )
		AddWord ( tWord, sTokenized, iQpos, dKeywords );
	for ( const XQNode_t * pForm : tNode.m_dChildren )
		AddWord ( pForm->m_dWords[0], sTokenized, iQpos, dKeywords );
	// callers know the last lemma as the first row
	if ( dKeywords.GetLength () > iFirst )
		std::rotate ( dKeywords.begin () + iFirst, dKeywords.end () - 1, dKeywords.end () );
}

// Folds neighbouring rows only, and expects the forms of a token in the order that AddForms()
// leaves.
void vexFoldLemmas ( vex::Vector_T<CVexKeywordInfo> & dKeywords )
{
	vex::Vector_T<CVexKeywordInfo> dFolded;
	CVexKeywordInfo * pEnd;
	for ( CVexKeywordInfo * pFirst = dKeywords.begin (); pFirst != dKeywords.end (); pFirst = pEnd )
	{
		// blending may give the same word twice
		const bool bWildcard = vexHasExpandableWildcards ( pFirst->m_sTokenized.scstr () );
		// Tells where the group of pFirst ends. A wildcard's rows are never joined, and a second
		// row with the same normalized word starts a new group, so its counts are not added twice.
		const auto fnIsOther = [&] ( const CVexKeywordInfo & tRow )
		{
			return bWildcard || tRow.m_iQpos != pFirst->m_iQpos || !( tRow.m_sTokenized == pFirst->m_sTokenized ) ||
				   tRow.m_sNormalized == pFirst->m_sNormalized;
		};
		// Starting behind pFirst gives each group at least one row, so the outer loop always moves
		// on.
		pEnd = std::find_if ( pFirst + 1, dKeywords.end (), fnIsOther );
		int64_t iDocs = 0;
		int64_t iHits = 0;
		for ( const CVexKeywordInfo & tForm : std::span ( pFirst, pEnd ) )
		{
			iDocs += tForm.m_iDocs;
			iHits += tForm.m_iHits;
		}

		// the most frequent form stands for all
		std::rotate ( pFirst, pFirst + 1, pEnd ); // the last one came first
		// With equal hits the first one wins, which after the rotation is the earliest form.
		// Without statistics all hits are 0, so that form is also the one that stays.
		CVexKeywordInfo & tBest =
			*std::max_element ( pFirst, pEnd, [] ( const auto & a, const auto & b ) { return a.m_iHits < b.m_iHits; } );
		tBest.m_iDocs = CapCount ( iDocs );
		tBest.m_iHits = CapCount ( iHits );
		dFolded.Add ( std::move ( tBest ) );
	}
	dKeywords = std::move ( dFolded );
}

void IVexQueryFilter::AddWord (
	const XQKeyword_t & tWord, const char * sTokenized, int iQpos, vex::Vector_T<CVexKeywordInfo> & dKeywords )
{
	uint8_t sWord[VEX_WORD_BUFFER];
	CopyWord ( sWord, tWord.m_sWord.scstr () );
	// A morphed word is a finished form, and stemming it again could turn it into another word.
	// The lookup may rewrite sWord, so the row's text is taken from it only afterwards.
	const uint64_t uWordID = tWord.m_bMorphed ? m_pDict->GetWordIDNonStemmed ( sWord ) : m_pDict->GetWordID ( sWord );
	if ( !uWordID )
		return;
	// Cut only after the lookup, so the ID belongs to the whole word, not to the shortened one.
	sWord[VEX_MAX_KEYWORD] = '\0';
	const char * sDictWord = reinterpret_cast<const char *> ( sWord );
	// The marks are replaced in a copy, since AddCounts() needs the word as the dictionary has it.
	CVexString sNormalized = sDictWord;
	RemoveDictSpecials ( sNormalized );
	CVexKeywordInfo tRow = { sTokenized, sNormalized, 0, 0, iQpos };
	if ( m_tSettings.m_bStats )
		AddCounts ( tRow, sDictWord, uWordID );
	dKeywords.Add ( tRow );
}

void IVexQueryFilter::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords )
{
	for ( CVexKeywordInfo & tKeyword : dKeywords )
	{
		uint8_t sWord[VEX_WORD_BUFFER];
		// Starts again from the tokenized text, not from the normalized one, so the dictionary
		// does its own changes to the word once more.
		CopyWord ( sWord, tKeyword.m_sTokenized.scstr () );
		const uint64_t uWordID =
			tKeyword.m_bMorphed ? m_pDict->GetWordIDNonStemmed ( sWord ) : m_pDict->GetWordID ( sWord );
		sWord[VEX_MAX_KEYWORD] = '\0';
		// A row without an ID stays in the list with the counts it came with, so the caller's rows
		// keep their number and order.
		if ( uWordID )
			AddCounts ( tKeyword, reinterpret_cast<const char *> ( sWord ), uWordID );
	}
}
